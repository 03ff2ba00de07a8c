/*
 * Cuts a body with a plane, or fills it up to one, by a boolean that intersects only chosen faces.
 * In cut_with_plane a sheet is made as the tool, and the boolean runs in stages, so that the
 * caller's `prune` can work on the intersection graph before it is completed. The result is then
 * checked, and failures come back as outcomes for the caller to test. Callers set up the plane
 * with face_out_of_body and the tool's face with make_unbounded_face.
 */
#include "blnd/blend_api/src/plane_cut.hpp"

#include <algorithm>

#include "blnd/blend_api/conical_vertex_chamfer.hpp"
#include "blnd/blend_util_anno/blend_annotations.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

void annotate(VERTEX* vertex, ENTITY_LIST const& faces) {
  if (!annotations.on() || !corners_are_annotated()) return;
  auto* const record = new BLEND_ANNO_VERTEX_CHAMFER(vertex);
  for (FACE* face : faces.array<FACE>()) record->add_face(face);
}

// Needs at least one face, as the others are joined to the sheet of the first.
BODY* make_tool(ENTITY_LIST const& faces, BODY const* blank) {
  std::vector<FACE*> const members = faces.array<FACE>();
  BODY* const tool = make_sheet_body(members.front());
  for (std::size_t i = 1; i < members.size(); ++i) combine_bodies(tool, make_sheet_body(members[i]));
  place_like(tool, blank);
  return tool;
}

// If no new face is found, there is nothing to test, and that passes. The markers made for clashes
// are deleted, since only the code is handed on.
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
  // Crossing faces or a wrongly turned shell are laid to the plane, and any other fault to the
  // graph.
  check_report const report = check_changes(cut.blank);
  if (report.ok()) return check_new_face(cut);
  if (!report.has(fault_kind::faces_intersect) && !report.has(fault_kind::shell_orientation))
    return outcome(BL_CHAMF_BAD_GRAPH);
  return outcome(cut.fills ? BL_CHAMF_CUT_BODY : BL_CHAMF_CUT_VOID);
}

}  // namespace

outcome cut_with_plane(plane_cut const& cut) {
  ENTITY_LIST faces;
  // A caller may name the same face many times, as the planar chamfer does, but the tool needs it
  // once.
  for (FACE* face : cut.tool_faces) faces.add(face);
  // This comes before the boolean, which may remove the vertex.
  annotate(cut.replaced, faces);
  BODY* const tool = make_tool(faces, cut.blank);

  // Lives until the return, and so covers all stages of the boolean.
  selective_boolean_scope const cutting;
  outcome result = api_boolean_start(tool, cut.blank);
  if (result.ok()) result = api_selectively_intersect(cut.tool_faces, cut.blank_faces);
  if (!result.ok()) return result;

  // Without a wire the plane has met nothing. The boolean is then never completed, so the tool has
  // to be deleted here.
  bool const usable = int_graph && int_graph->wire() && (!cut.prune || cut.prune(int_graph));
  if (usable) result = api_boolean_complete(cut.fills ? UNION : INTERSECTION);
  if (!usable || (cut.blame_graph && !result.ok())) {
    api_del_entity(tool);
    return chamfer_failure(BL_CHAMF_BAD_GRAPH, cut.culprit);
  }
  // Unless `blame_graph` is set, a failure of the last stage keeps its own code.
  if (!result.ok()) return result;
  // A plane in the far face takes all away, but for any voids.
  if (!cut.fills && !find_chamf_face(cut.blank, &cut.flat, cut.tool_faces.front()))
    return chamfer_failure(BL_CHAMF_BAD_GRAPH, cut.culprit);
  return check_result(cut);
}

// The outcome takes over the new record, which names the culprit.
outcome chamfer_failure(int code, ENTITY* culprit) { return {code, new blend_error_info(culprit)}; }

// Turns the plane so that the vertex lies below it for a fill and above it for a cut. From a
// height of 2, a fill flips it to -2, and a cut leaves it. Gives false, with the plane unchanged,
// if the vertex lies in it within tolerance.
bool face_out_of_body(plane& flat, VERTEX const* vertex, bool fills) {
  double const height = flat.signed_distance(vertex->position());
  if (std::abs(height) < QELresabs) return false;
  if ((height > 0.0) == fills) flat = plane(flat.root_point, -flat.normal);
  return true;
}

// With no loop to bound it, the face covers the whole plane.
FACE* make_unbounded_face(plane const& flat) { return new FACE(nullptr, nullptr, make_surface(flat), FORWARD); }

// A coedge of a wire has no face. If one leaves the vertex, the result is empty rather than
// incomplete.
std::vector<FACE*> faces_of_corner(VERTEX const* vertex) {
  auto const in_face = [](COEDGE const* coedge) { return coedge->face() != nullptr; };
  return std::ranges::all_of(coedges_leaving(vertex), in_face) ? faces_around(vertex) : std::vector<FACE*>();
}

}  // namespace qel
