#include "blnd/blend_api/src/plane_cut.hpp"

#include <algorithm>
#include <iterator>
#include <unordered_map>

#include "blnd/blend_api/conical_vertex_chamfer.hpp"
#include "blnd/blend_util_anno/blend_annotations.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/boolean/intersection_graph.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

void annotate(plane_cut const& cut, ENTITY_LIST const& faces) {
  if (!annotations.on()) return;
  if (cut.chamfered) {
    new BLEND_ANNO_EDGE(cut.chamfered, faces.first());
  } else if (corners_are_annotated()) {
    auto* const record = new BLEND_ANNO_VERTEX_CHAMFER(cut.replaced);
    for (FACE* face : faces.array<FACE>()) record->add_face(face);
  }
}

BODY* make_tool(ENTITY_LIST const& faces, BODY const* blank) {
  std::vector<FACE*> const members = faces.array<FACE>();
  BODY* const tool = make_sheet_body(members.front());
  for (std::size_t i = 1; i < members.size(); ++i) combine_bodies(tool, make_sheet_body(members[i]));
  place_like(tool, blank);
  return tool;
}

outcome check_new_face(plane_cut const& cut) {
  FACE* made = find_chamf_face(cut.blank, &cut.flat, cut.tool_faces.front());
  if (!made) return {};
  ENTITY_LIST markers;
  int clashes = 0;
  outcome const checked = api_check_list_ff_ints({&made, 1}, markers, clashes);
  if (clashes == 0) return checked;
  api_del_entity_list(markers);
  return outcome(cut.fills ? BL_CHAMF_CUT_BODY : BL_CHAMF_CUT_VOID);
}

// Filling a corner that is not hollow turns it inside out, and the plane may cut a curved face twice.
outcome check_result(plane_cut const& cut) {
  check_report const report = check_changes(cut.blank);
  if (report.ok()) return check_new_face(cut);
  if (!report.has(fault_kind::faces_intersect) && !report.has(fault_kind::shell_orientation))
    return outcome(BL_CHAMF_BAD_GRAPH);
  return outcome(cut.fills ? BL_CHAMF_CUT_BODY : BL_CHAMF_CUT_VOID);
}

void drop_loose_ends(std::vector<EDGE*>& edges) {
  for (bool dropped = true; dropped;) {
    std::unordered_map<VERTEX const*, int> valence;
    for (EDGE const* edge : edges) {
      ++valence[edge->start()];
      ++valence[edge->end()];
    }
    dropped =
        std::erase_if(edges, [&](EDGE const* edge) { return valence[edge->start()] < 2 || valence[edge->end()] < 2; });
  }
}

}  // namespace

bool keep_rings(BODY* graph, std::function<bool(EDGE const*)> const& test) {
  std::vector<EDGE*> found;
  for (WIRE const* wire : wires_of(graph)) std::ranges::copy_if(graph_edges_of(wire), std::back_inserter(found), test);
  drop_loose_ends(found);
  if (found.empty()) return false;
  ENTITY_LIST kept;
  for (EDGE* edge : found) kept.add(edge);
  keep_in_graph(graph, kept);
  return true;
}

bool keep_all_between(BODY* graph, std::span<FACE* const> faces, bool fills, std::span<EDGE* const> reached) {
  auto const is_between = [&](QELposition const& point) {
    return std::ranges::all_of(faces, [&](FACE const* face) {
      QELposition foot;
      face->geometry()->equation().point_perp(point, foot);
      double const height = dot(point - foot, sg_get_face_normal(face, foot));
      return (fills ? -height : height) < QELresabs;
    });
  };
  if (!keep_rings(graph, [&](EDGE const* edge) {
        return is_between(edge->start_pos()) && is_between(edge->end_pos()) &&
               is_between(coedge_mid_pos(edge->coedge()));
      }))
    return false;
  std::vector<VERTEX*> const corners = vertices_of(graph);
  return std::ranges::all_of(reached, [&](EDGE const* edge) {
    return std::ranges::any_of(corners, [&](VERTEX const* corner) {
      return closest_point_on_edge(edge, corner->position()).distance < QELresabs;
    });
  });
}

outcome cut_with_plane(plane_cut const& cut) {
  ENTITY_LIST faces;
  for (FACE* face : cut.tool_faces) faces.add(face);
  annotate(cut, faces);
  BODY* const tool = make_tool(faces, cut.blank);

  selective_boolean_scope const cutting;
  outcome result = api_boolean_start(tool, cut.blank);
  if (result.ok()) result = api_selectively_intersect(cut.tool_faces, cut.blank_faces);
  if (!result.ok()) return result;

  bool const usable = int_graph && int_graph->wire() && (!cut.prune || cut.prune(int_graph));
  if (usable) result = api_boolean_complete(cut.fills ? UNION : INTERSECTION);
  if (!usable || (cut.blame_graph && !result.ok())) {
    api_del_entity(tool);
    return chamfer_failure(BL_CHAMF_BAD_GRAPH, cut.culprit);
  }
  if (!result.ok()) return result;
  // A plane in the far face takes all away, but for any voids.
  if (!cut.fills && !find_chamf_face(cut.blank, &cut.flat, cut.tool_faces.front()))
    return chamfer_failure(BL_CHAMF_BAD_GRAPH, cut.culprit);
  return check_result(cut);
}

outcome chamfer_failure(int code, ENTITY* culprit) { return {code, new blend_error_info(culprit)}; }

bool face_out_of_body(plane& flat, VERTEX const* vertex, bool fills) {
  double const height = flat.signed_distance(vertex->position());
  if (std::abs(height) < QELresabs) return false;
  if ((height > 0.0) == fills) flat = plane(flat.root_point, -flat.normal);
  return true;
}

FACE* make_unbounded_face(plane const& flat) { return new FACE(nullptr, nullptr, make_surface(flat), FORWARD); }

std::vector<FACE*> faces_of_corner(VERTEX const* vertex) {
  auto const in_face = [](COEDGE const* coedge) { return coedge->face() != nullptr; };
  return std::ranges::all_of(coedges_leaving(vertex), in_face) ? faces_around(vertex) : std::vector<FACE*>();
}

}  // namespace qel
