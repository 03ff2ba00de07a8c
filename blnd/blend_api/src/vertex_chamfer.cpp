/*
 * Cuts off or fills the corner at a vertex with a plane through one point on each of three edges.
 * The input is checked first, then the points give the plane, and the cut is tried on the corner's
 * own faces and, if need be, on all faces near it. Both tries share one plane_cut and differ in
 * their faces and in how they prune the intersection graph down to the rings that count. The
 * helpers that turn a length along an edge into a parameter or a point also serve other callers.
 */
#include "blnd/blend_api/vertex_chamfer.hpp"

#include <algorithm>
#include <array>
#include <functional>
#include <iterator>
#include <unordered_map>

#include "blnd/blend_api/src/plane_cut.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/geomhusk.hpp"
#include "kernel/boolean/intersection_graph.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

struct measured_edge {
  EDGE* edge;
  double distance;
};
using corner_edges = std::array<measured_edge, 3>;

// Answers the first fault found, or 0. The order matters: the test for null edges has to come
// before those that look into the edges.
int first_fault(VERTEX const* vertex, corner_edges const& legs) {
  auto const any = [&](auto test) { return std::ranges::any_of(legs, test); };
  if (!is_solid_body(get_owner(vertex))) return BL_CHAMFER_NOT_IMPL;
  // Written as a negation so that a distance that is not a number fails as well.
  if (any([](measured_edge leg) { return !(leg.distance > QELresabs); })) return API_OFFSET_NOT_POSITIVE;
  if (any([](measured_edge leg) { return !leg.edge; })) return GEOMHUSK_NO_EDGES;
  if (any([&](measured_edge leg) { return leg.edge->start() != vertex && leg.edge->end() != vertex; }))
    return BL_CHAMF_EDGE_ERR;
  // An edge may be used up to its full length: on one of length 5 a distance of 5 passes and 5.1
  // does not.
  if (any([](measured_edge leg) { return leg.edge->length() < leg.distance - QELresabs; })) return BL_CHAMFER_TOO_BIG;
  return 0;
}

// Convexity can change along an edge, so it is asked at the end where the vertex is. One edge of
// another kind clears the flag; the outcome only tells whether the question could be answered.
outcome all_concave(VERTEX const* vertex, corner_edges const& legs, bool& concave) {
  concave = true;
  for (measured_edge const& leg : legs) {
    bl_ed_convexity kind = bl_ed_undefined;
    outcome const asked = api_edge_convexity_param(leg.edge, edge_param_at_vertex(vertex, leg.edge), kind);
    if (!asked.ok()) return asked;
    if (kind != bl_ed_concave && kind != bl_ed_concave_smooth) concave = false;
  }
  return {};
}

// Whether the plane crosses each face beside the vertex. One that does not narrow towards the vertex may lead away from
// the plane there, and meet it only on its far side; the chamfer would then take away all that stands on the face.
bool is_across_corner(plane const& flat, VERTEX const* vertex) {
  constexpr double least_sine = 1e-3;
  double const height = flat.signed_distance(vertex->position());
  return std::ranges::none_of(coedges_leaving(vertex), [&](COEDGE const* coedge) {
    // Both directions lead away from the vertex: the one along the edge that leaves it, and the
    // one back along the edge that arrives, hence the minus sign.
    QELvector const normal = coedge_start_norm(coedge), first = coedge_start_dir(coedge);
    QELvector const last = -coedge_end_dir(coedge->previous());
    // The sine of the angle of the face at the vertex, positive below 180 degrees. Such a corner
    // narrows towards the vertex and needs no further test.
    if (triple_product(first, last, normal) > least_sine) return false;
    // Points from the vertex into the face, halfway between its two edges. With the normal along
    // z, first along x and last along -x, it is 2y.
    QELvector const midway = cross(normal, first - last);
    // Equal signs mean that going into the face leads farther from the plane than the vertex
    // already is, so the plane does not cross the face here.
    return height * dot(flat.normal, midway) > 0.0;
  });
}

// Whether the point is one where the plane should cross an edge of the corner.
bool is_anchor(QELposition const& point, VERTEX const* vertex, corner_edges const& legs) {
  return std::ranges::any_of(edges_around(vertex), [&](EDGE const* edge) {
    if (!edge->geometry()) return false;
    QELposition foot;
    edge->geometry()->equation().point_perp(point, foot);
    if (distance(foot, point) > std::max(QELresabs, edge->get_tolerance())) return false;
    auto const leg = std::ranges::find(legs, edge, &measured_edge::edge);
    // Edges that are not among the three may be crossed at any distance. For a leg there is only
    // an upper limit, since a length measured along a curved edge leaves its point nearer to the
    // vertex than that in a straight line.
    return leg == legs.end() || distance(point, vertex->position()) - leg->distance < QELresabs;
  });
}

// To drop an edge may leave its neighbour loose, so the ends are counted afresh until a pass drops
// nothing. An open chain of three edges loses the outer two first and then the middle one. A
// closed edge counts twice at its only vertex and stays.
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

// The rings of the edges that pass the test.
std::vector<EDGE*> rings_in(BODY const* graph, std::function<bool(EDGE const*)> const& test) {
  std::vector<EDGE*> found;
  for (WIRE const* wire : wires_of(graph)) std::ranges::copy_if(graph_edges_of(wire), std::back_inserter(found), test);
  drop_loose_ends(found);
  return found;
}

// Without edges it answers false and leaves the graph as it is, so that an empty result counts as
// a failure and not as a cut.
bool keep_only(BODY* graph, std::vector<EDGE*> const& edges) {
  if (edges.empty()) return false;
  ENTITY_LIST kept;
  for (EDGE* edge : edges) kept.add(edge);
  keep_in_graph(graph, kept);
  return true;
}

// The plane has no bounds, so it may cut the corner's faces elsewhere too.
bool keep_ring_round_vertex(BODY* graph, VERTEX const* vertex, corner_edges const& legs) {
  return keep_only(graph, rings_in(graph, [&](EDGE const* edge) {
                     return is_anchor(edge->start_pos(), vertex, legs) && is_anchor(edge->end_pos(), vertex, legs);
                   }));
}

// What the plane cuts between the faces of the corner, if these are extended. That must reach the points on its edges.
bool keep_all_in_corner(BODY* graph, std::vector<FACE*> const& corner, bool fills,
                        std::array<QELposition, 3> const& points) {
  auto const is_inside = [&](QELposition const& point) {
    return std::ranges::all_of(corner, [&](FACE const* face) {
      QELposition foot;
      face->geometry()->equation().point_perp(point, foot);
      // The height over the face along its outward normal. Where material is taken away, the cut
      // runs below the faces; where it is added, above them. A point 2 below a face has height -2,
      // which passes in the first case and fails in the second.
      double const height = dot(point - foot, sg_get_face_normal(face, foot));
      return (fills ? -height : height) < QELresabs;
    });
  };
  // The middle is tested too, since a curved edge may have both ends inside and still bow out
  // between them.
  std::vector<EDGE*> const rings = rings_in(graph, [&](EDGE const* edge) {
    return is_inside(edge->start_pos()) && is_inside(edge->end_pos()) && is_inside(coedge_mid_pos(edge->coedge()));
  });
  auto const is_met = [&](QELposition const& point) {
    return std::ranges::any_of(rings, [&](EDGE const* edge) {
      return same_point(edge->start_pos(), point) || same_point(edge->end_pos(), point);
    });
  };
  // The graph is pruned only once all three points are known to be ends of edges in the rings.
  return std::ranges::all_of(points, is_met) && keep_only(graph, rings);
}

// All that the plane may cut near the corner, such as the wall of a hole.
std::vector<FACE*> faces_round_corner(VERTEX const* vertex, std::array<QELposition, 3> const& points) {
  // The diagonal of the box serves as the reach of the search, so this grows with the chamfer:
  // three perpendicular legs of 3 give about 5.2.
  QELbox region = get_vertex_box(vertex);
  for (QELposition const& point : points) region |= QELbox(point);
  return faces_near(get_owning_body(vertex), region, distance(region.low(), region.high()));
}

}  // namespace

// A vertex that is not at the start is taken to be at the end, so the caller must know that it is
// on the edge. On a closed edge the start wins.
double edge_param_at_vertex(VERTEX const* vertex, EDGE const* edge) {
  return vertex == edge->start() ? edge->start_param() : edge->end_param();
}

// A reversed edge has the negated parameters of its curve, so the sign is applied on the way in
// and again on the way out. On a line of unit speed, a reversed edge that starts at -8 asks the
// curve for length -3 from 8, gets 5 and answers -5, which is 3 further along the edge. The edge
// must have geometry, and the result is not held within its range.
double edge_param_from_vertex(VERTEX const* vertex, EDGE const* edge, double length) {
  double const sign = edge->sense() == REVERSED ? -1.0 : 1.0;
  double const inward = vertex == edge->start() ? length : -length;
  return sign * edge->geometry()->equation().length_param(sign * edge_param_at_vertex(vertex, edge), sign * inward);
}

// With straight set, the distance is measured through space from the vertex, otherwise along the
// edge. On a straight edge both are the same, and the intersection can be spared.
QELposition find_point_on_edge(VERTEX const* vertex, EDGE const* edge, double distance, bool straight) {
  if (!edge->geometry()) return vertex->position();
  curve const& path = edge->geometry()->equation();
  if (!straight || is_straight(&path)) return edge_param_pos(edge, edge_param_from_vertex(vertex, edge, distance));
  // The points at that distance are on a sphere about the vertex. If the edge does not reach it,
  // the vertex itself is the answer.
  curve_surf_list const hits =
      int_cur_sur(path, sphere(vertex->position(), distance), curve_bounds(edge->curve_range()));
  return hits ? hits->int_point : vertex->position();
}

outcome chamfer_vertex_with_edges(VERTEX* vertex, double offset1, EDGE* edge1, double offset2, EDGE* edge2,
                                  double offset3, EDGE* edge3, bool straight) {
  corner_edges const legs{{{edge1, std::abs(offset1)}, {edge2, std::abs(offset2)}, {edge3, std::abs(offset3)}}};
  if (int const fault = first_fault(vertex, legs)) return chamfer_failure(fault, vertex);

  plane_cut cut;
  cut.blank = get_owning_body(vertex);
  cut.replaced = vertex;
  cut.culprit = vertex;
  // A negative first offset fills the corner whatever its edges are. A positive one fills it only
  // if all three edges are concave there. The signs of the other two offsets have no effect, as
  // legs holds absolute values.
  cut.fills = true;
  if (offset1 > 0.0) {
    if (outcome const asked = all_concave(vertex, legs, cut.fills); !asked.ok()) return asked;
  }

  std::array<QELposition, 3> points;
  for (std::size_t i = 0; i < legs.size(); ++i)
    points[i] = find_point_on_edge(vertex, legs[i].edge, legs[i].distance, straight);
  QELvector const normal = cross(points[1] - points[0], points[2] - points[0]);
  // The length of the normal is twice the area of the triangle, so this catches points in one line
  // as well as points that coincide. Points at 1 along each of three axes give (1, 1, 1).
  if (normal.len() < QELresabs) return chamfer_failure(BL_CHAMF_3PTS_ALIGNED, vertex);
  cut.flat = plane(points[0], normal);
  if (!face_out_of_body(cut.flat, vertex, cut.fills)) return chamfer_failure(BL_CHAMF_VRTX_IN_PLANE, vertex);

  std::vector<FACE*> const corner = faces_of_corner(vertex);
  if (corner.empty()) return chamfer_failure(BL_CHAMFER_NOT_IMPL, vertex);
  if (!is_across_corner(cut.flat, vertex)) return chamfer_failure(BL_CHAMF_BAD_GRAPH, vertex);
  auto const cut_faces = [&](std::vector<FACE*> const& faces, std::function<bool(BODY*)> const& prune) {
    return bulletin_block([&] {
      cut.blank_faces = faces;
      // The plane is made into one face, which is entered once for each face of the blank.
      cut.tool_faces.assign(faces.size(), make_unbounded_face(cut.flat));
      cut.prune = prune;
      return cut_with_plane(cut);
    });
  };
  outcome const result = cut_faces(corner, [&](BODY* graph) { return keep_ring_round_vertex(graph, vertex, legs); });
  int const fault = result.error_number();
  // After these two faults a wider choice of faces is not tried. After others it is, and if that
  // fails too, the caller gets the fault of the first try.
  if (result.ok() || fault == BL_CHAMF_CUT_BODY || fault == BL_CHAMF_CUT_VOID) return result;
  // Something may meet the corner's faces there.
  outcome const across = cut_faces(faces_round_corner(vertex, points),
                                   [&](BODY* graph) { return keep_all_in_corner(graph, corner, cut.fills, points); });
  return across.ok() ? across : result;
}

}  // namespace qel
