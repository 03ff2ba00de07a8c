/*
 * Makes a flat on a solid body by cutting it, or filling it up, to a plane at an offset from a
 * point. make_flat_on_faces describes the job in a plane_cut, and the helpers above it prune the
 * intersection graph to the rings that should bound the flat. The first try crosses only the given
 * faces and keeps the nearest ring. If a cut then fails with a bad graph, a second try crosses the
 * faces of the whole body, and has to pass stricter tests on its outline.
 */
#include "blnd/blend_api/flat_on_faces.hpp"

#include <algorithm>
#include <functional>
#include <iterator>
#include <limits>

#include "blnd/blend_api/src/plane_cut.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/boolean/intersection_graph.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// Times the diagonal of the box around the crossed faces: a diagonal of 2 gives a disk of radius
// 100, which reaches well past them.
constexpr double disk_radius_per_diagonal = 50.0;

// Null if the point is at no vertex of these faces, and then the cut has no vertex to replace.
VERTEX* vertex_at(QELposition const& point, std::vector<FACE*> const& faces) {
  for (FACE const* face : faces) {
    for (VERTEX* vertex : vertices_of(face)) {
      if (same_point(vertex->position(), point)) return vertex;
    }
  }
  return nullptr;
}

// At a loose end the way along the wire turns back, so that the next or previous coedge is the
// partner of the same edge.
bool is_closed(std::vector<EDGE*> const& edges) {
  return std::ranges::none_of(edges, [](EDGE const* edge) {
    COEDGE const* const coedge = edge->coedge();
    return coedge->next() == coedge->partner() || coedge->previous() == coedge->partner();
  });
}

using ring = std::vector<EDGE*>;

// Empty if the graph has no closed ring. Of rings at equal distance, the first one found stays.
ring nearest_ring(BODY const* graph, QELposition const& point) {
  ring nearest;
  double least = std::numeric_limits<double>::max();
  for (WIRE const* wire : wires_of(graph)) {
    ring const edges = graph_edges_of(wire);
    if (!is_closed(edges)) continue;
    for (EDGE const* edge : edges) {
      if (!edge->geometry()) continue;
      double const gap = closest_point_on_edge(edge, point).distance;
      if (gap >= least) continue;
      least = gap;
      nearest = edges;
    }
  }
  return nearest;
}

// False if there is nothing to keep, which is how a missing ring gets from nearest_ring to the
// caller.
bool keep_only(BODY* graph, ring const& edges) {
  ENTITY_LIST kept;
  for (EDGE* edge : edges) kept.add(edge);
  keep_in_graph(graph, kept);
  return !edges.empty();
}

// The graph must have a wire. If that is the only one, it is kept as it is, closed or not.
bool keep_nearest_ring(BODY* graph, QELposition const& point) {
  return !graph->wire()->next() || keep_only(graph, nearest_ring(graph, point));
}

// The margin lets a ring count as inside another although their boxes differ by rounding.
QELbox box_of(ring const& edges) {
  QELbox box;
  for (EDGE const* edge : edges) box |= get_edge_box(edge);
  return enlarge_box(box, QELresabs);
}

// The outline of the flat, of which the nearest ring may be a hole, with all its holes.
bool keep_outline(BODY* graph, QELposition const& point) {
  ring outline = nearest_ring(graph, point);
  std::vector<ring> rings;
  for (WIRE const* wire : wires_of(graph)) {
    ring edges = graph_edges_of(wire);
    if (!is_closed(edges)) continue;
    // Moves outwards from ring to ring. If the nearest is a hole 2 wide within a ring 10 wide, the
    // outer one becomes the outline, and both are kept below. A ring that lies beside them is
    // dropped.
    if (box_of(edges) >> box_of(outline)) outline = edges;
    rings.push_back(std::move(edges));
  }
  ring kept;
  for (ring const& each : rings) {
    if (box_of(outline) >> box_of(each)) std::ranges::copy(each, std::back_inserter(kept));
  }
  return keep_only(graph, kept);
}

// Whether the plane crosses one of the faces, and nothing that stands out beyond them.
bool lies_behind(BODY const* graph, std::vector<FACE*> const& faces) {
  // Measured against the whole surface of each face, not just the part within its edges. A point
  // on the surface gives 0 and passes, while one that stands out along the normal by QELresabs or
  // more fails.
  auto const is_behind = [&](QELposition const& point) {
    return std::ranges::all_of(faces, [&](FACE const* face) {
      QELposition foot;
      face->geometry()->equation().point_perp(point, foot);
      return dot(point - foot, sg_get_face_normal(face, foot)) < QELresabs;
    });
  };
  bool crosses = false;
  for (WIRE const* wire : wires_of(graph)) {
    for (EDGE const* edge : graph_edges_of(wire)) {
      if (!is_behind(edge->start_pos()) || !is_behind(coedge_mid_pos(edge->coedge()))) return false;
      for (COEDGE const* coedge : coedges_of(edge)) {
        // The record names the face that this piece of the graph came from. A graph that runs only
        // over other faces has nothing to do with the request.
        auto const* const record = find<ATTRIB_INTCOED>(coedge);
        crosses = crosses || (record && std::ranges::count(faces, record->face()) > 0);
      }
    }
  }
  return crosses;
}

}  // namespace

outcome make_flat_on_faces(QELposition const& point, double offset, QELunit_vector const* normal, FACE* const* faces,
                           int nface) {
  if (!faces) return outcome(BL_CHAMFER_NOT_IMPL);
  if (nface < 1) return API_VALUE_TOO_SMALL;
  if (!normal) return outcome(BL_CHAMFER_NOT_IMPL);
  if (!is_solid_body(get_owner(faces[0]))) return chamfer_failure(BL_CHAMFER_NOT_IMPL, faces[0]);
  // Written as a negation so that an offset that is not a number is refused, too.
  if (!(std::abs(offset) > QELresabs)) return chamfer_failure(API_ZERO_OFFSET, faces[0]);

  plane_cut cut;
  cut.blank = get_owning_body(faces[0]);
  cut.fills = offset > 0.0;
  // The sign of the offset decides the side: from a point at height 10 with an upward normal, -2
  // puts the plane at 8 and cuts, while 2 puts it at 12 and fills.
  cut.flat = plane(point + offset * *normal, *normal);
  std::vector<FACE*> const given(faces, faces + nface);
  cut.replaced = vertex_at(point, given);
  cut.culprit = faces[0];
  cut.blame_graph = true;

  // Both tries share `cut`, so the faces and the pruning are set anew in each. The bulletin block
  // undoes a failed try, including its disk.
  auto const cut_over = [&](std::vector<FACE*> const& crossed, std::function<bool(BODY*)> const& prune) {
    return bulletin_block([&] {
      QELbox box = get_face_box(faces[0]);
      for (FACE const* face : crossed) box |= get_face_box(face);
      double const radius = disk_radius_per_diagonal * distance(box.low(), box.high());
      // A box with hardly any extent gives no usable radius, so the disk is asked for as
      // unbounded, with 1.0 as a nominal radius.
      bool const unbounded = radius < QELresabs;
      FACE* disk = nullptr;
      check_outcome(api_make_planar_disk(cut.flat.root_point, *normal, unbounded ? 1.0 : radius, disk, unbounded));
      cut.blank_faces = crossed;
      // The two lists go in pairs, so the one disk is repeated for each crossed face.
      cut.tool_faces.assign(crossed.size(), disk);
      cut.prune = prune;
      return cut_with_plane(cut);
    });
  };
  auto const keep_nearest = [&](BODY* graph) { return keep_nearest_ring(graph, cut.flat.root_point); };
  outcome const result = cut_over(given, keep_nearest);
  // Filling never gets a second try, nor does a cut that failed for another reason than its graph.
  if (cut.fills || result.error_number() != BL_CHAMF_BAD_GRAPH) return result;

  // It may run out over other faces, such as the ends of a shaft.
  outcome const wider = cut_over(faces_of(cut.blank), [&](BODY* graph) {
    // The order matters: lies_behind judges only the edges that keep_outline has left in the
    // graph.
    return keep_outline(graph, cut.flat.root_point) && lies_behind(graph, given);
  });
  if (wider.ok()) return wider;
  // If both tries fail, the error of the first is reported, as it concerns the faces that were
  // asked for.
  return result;
}

}  // namespace qel
