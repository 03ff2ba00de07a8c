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

constexpr double disk_radius_per_diagonal = 50.0;

VERTEX* vertex_at(QELposition const& point, std::vector<FACE*> const& faces) {
  for (FACE const* face : faces) {
    for (VERTEX* vertex : vertices_of(face)) {
      if (same_point(vertex->position(), point)) return vertex;
    }
  }
  return nullptr;
}

bool is_closed(std::vector<EDGE*> const& edges) {
  return std::ranges::none_of(edges, [](EDGE const* edge) {
    COEDGE const* const coedge = edge->coedge();
    return coedge->next() == coedge->partner() || coedge->previous() == coedge->partner();
  });
}

bool keep_only(BODY* graph, std::vector<EDGE*> const& edges) {
  ENTITY_LIST kept;
  for (EDGE* edge : edges) kept.add(edge);
  keep_in_graph(graph, kept);
  return !edges.empty();
}

bool keep_nearest_ring(BODY* graph, QELposition const& point) {
  if (!graph->wire()->next()) return true;
  std::vector<EDGE*> nearest;
  double least = std::numeric_limits<double>::max();
  for (WIRE const* wire : wires_of(graph)) {
    std::vector<EDGE*> const edges = graph_edges_of(wire);
    if (!is_closed(edges)) continue;
    for (EDGE const* edge : edges) {
      if (!edge->geometry()) continue;
      double const gap = closest_point_on_edge(edge, point).distance;
      if (gap >= least) continue;
      least = gap;
      nearest = edges;
    }
  }
  return keep_only(graph, nearest);
}

// With the rims of holes through the flat.
bool keep_all_rings(BODY* graph) {
  std::vector<EDGE*> rings;
  for (WIRE const* wire : wires_of(graph)) {
    std::vector<EDGE*> const edges = graph_edges_of(wire);
    if (is_closed(edges)) std::ranges::copy(edges, std::back_inserter(rings));
  }
  return keep_only(graph, rings);
}

std::vector<FACE*> with_faces_beside(std::vector<FACE*> const& faces) {
  ENTITY_LIST all;
  for (FACE* face : faces) all.add(face);
  for (FACE const* face : faces) {
    for (COEDGE const* coedge : coedges_of(face)) {
      if (coedge->partner()) all.add(coedge->partner()->face());
    }
  }
  return all.array<FACE>();
}

bool crosses_any(BODY const* graph, std::vector<FACE*> const& faces) {
  for (WIRE const* wire : wires_of(graph)) {
    for (EDGE const* edge : graph_edges_of(wire)) {
      for (COEDGE const* coedge : coedges_of(edge)) {
        auto const* const record = find<ATTRIB_INTCOED>(coedge);
        if (record && std::ranges::count(faces, record->face()) > 0) return true;
      }
    }
  }
  return false;
}

}  // namespace

outcome make_flat_on_faces(QELposition const& point, double offset, QELunit_vector const* normal, FACE* const* faces,
                           int nface) {
  if (!faces) return outcome(BL_CHAMFER_NOT_IMPL);
  if (nface < 1) return API_VALUE_TOO_SMALL;
  if (!normal) return outcome(BL_CHAMFER_NOT_IMPL);
  if (!is_solid_body(get_owner(faces[0]))) return chamfer_failure(BL_CHAMFER_NOT_IMPL, faces[0]);
  if (!(std::abs(offset) > QELresabs)) return chamfer_failure(API_ZERO_OFFSET, faces[0]);

  plane_cut cut;
  cut.blank = get_owning_body(faces[0]);
  cut.fills = offset > 0.0;
  cut.flat = plane(point + offset * *normal, *normal);
  std::vector<FACE*> const given(faces, faces + nface);
  cut.replaced = vertex_at(point, given);
  cut.culprit = faces[0];
  cut.blame_graph = true;

  auto const cut_over = [&](std::vector<FACE*> const& crossed, std::function<bool(BODY*)> const& prune) {
    return bulletin_block([&] {
      QELbox box = get_face_box(faces[0]);
      for (FACE const* face : crossed) box |= get_face_box(face);
      double const radius = disk_radius_per_diagonal * distance(box.low(), box.high());
      bool const unbounded = radius < QELresabs;
      FACE* disk = nullptr;
      check_outcome(api_make_planar_disk(cut.flat.root_point, *normal, unbounded ? 1.0 : radius, disk, unbounded));
      cut.blank_faces = crossed;
      cut.tool_faces.assign(crossed.size(), disk);
      cut.prune = prune;
      return cut_with_plane(cut);
    });
  };
  auto const keep_nearest = [&](BODY* graph) { return keep_nearest_ring(graph, cut.flat.root_point); };
  outcome const result = cut_over(given, keep_nearest);
  if (cut.fills || result.error_number() != BL_CHAMF_BAD_GRAPH) return result;

  // The flat may run out over the faces beside these, but no farther.
  std::vector<FACE*> const all = with_faces_beside(given);
  for (bool const with_holes : {false, true}) {
    outcome const wider = cut_over(all, [&](BODY* graph) {
      return (with_holes ? keep_all_rings(graph) : keep_nearest(graph)) && crosses_any(graph, given);
    });
    if (wider.ok()) return wider;
  }
  return result;
}

}  // namespace qel
