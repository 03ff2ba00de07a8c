/*
 * Finds a centre from which a ball can start rolling between two faces, and judges whether a blend
 * between two faces is concave or convex. Both tasks look first for an edge that the faces share,
 * and fall back on nearest points or nearest corners when there is none. A guessed centre goes
 * through settle, which may move it, and it is returned only once settle accepts it. When no guess
 * is accepted, the failure is reported as an error.
 */
#include "blnd/blend_stage1_geom_entent/help_position.hpp"

#include <algorithm>
#include <optional>

#include "blnd/blend_stage1_geom_entent/src/ball_supports.hpp"
#include "blnd/blend_stage1_geom_entent/src/centre_surfaces.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/geometry/bounded_curve.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/intersect/curve_curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/entity_distance.hpp"

namespace qel {

namespace {

// In the order in which they are tried.
constexpr double edge_samples[] = {0.5, 0.0, 1.0, 0.2, 0.4, 0.6, 0.8};

// Both stay null when no pair was found, so callers need to test just one of them.
struct vertex_pair {
  VERTEX* first = nullptr;
  VERTEX* second = nullptr;
};

vertex_pair find_closest_verts(FACE const* first, FACE const* second) {
  vertex_pair nearest;
  double least = QELresabs / QELresnor;
  for (VERTEX* a : vertices_of(first)) {
    for (VERTEX* b : vertices_of(second)) {
      double const gap = distance_sq(a->position(), b->position());
      // An equal gap keeps the earlier pair, so ties depend on the order in which the faces list
      // their vertices.
      if (gap >= least) continue;
      least = gap;
      nearest = {a, b};
    }
  }
  return nearest;
}

// A little way from a point where the face touches another, towards the rest of the face.
std::optional<QELposition> step_into_face(FACE const* face, QELposition const& from, double radius) {
  constexpr double step = 0.1;  // of the radius
  // Where the point is in the middle of the overlap, the overlap gives no direction, so the box
  // grows until it is cut unevenly by the face's box. With a radius of 5 it reaches 5, 10, 20, 40
  // and then 80, but the step taken stays 0.5.
  for (double const radii : {1.0, 2.0, 4.0, 8.0, 16.0}) {
    QELbox const nearby = get_face_box(face) & enlarge_box(QELbox(from), radii * radius);
    if (!nearby.empty() && !same_point(nearby.mid(), from))
      return from + step * radius * normalise(nearby.mid() - from);
  }
  // No box gave a direction; the caller then settles for convex.
  return {};
}

// Where the planes that touch the offset faces at the two vertices meet, nearest to these.
QELposition between_offset_planes(QELposition const& first, QELunit_vector const& first_normal,
                                  QELposition const& second, QELunit_vector const& second_normal, double height) {
  QELposition const a = first + height * first_normal, b = second + height * second_normal;
  QELvector const line = cross(first_normal, second_normal);
  // Parallel planes share no line, so the point halfway between the raised positions has to do.
  if (line.is_zero(QELresnor)) return interpolate(0.5, a, b);
  QELunit_vector const direction = normalise(line);
  QELvector const within_first = cross(direction, first_normal);
  // Walks from a within the first plane until the second is reached. Take height 1, (0,0,0) with
  // normal (0,0,1) and (5,2,5) with normal (-1,0,0): a is (0,0,1), b is (4,2,5) and root becomes
  // (4,0,1).
  QELposition const root = a + dot(b - a, second_normal) / dot(within_first, second_normal) * within_first;
  // Slides along the common line to the place beside the middle of the two vertices. In the same
  // example the middle is (2.5,1,2.5), so the result is (4,1,1).
  return root + dot(interpolate(0.5, first, second) - root, direction) * direction;
}

// An edge, seen from the vertex that it leaves.
struct leaving_edge {
  EDGE* edge;
  VERTEX const* from;

  // Turns a length into an edge parameter by its share of the whole, which is exact only where the
  // parameter runs evenly. On an edge of length 10 that ends at the vertex, a length of 4 gives
  // the place 0.6 of the way through the range. Longer lengths stop at the far end.
  double at(double length) const {
    double const share = std::min(length / edge->length(), 1.0);
    return edge->param_range().interpolate(edge->start() == from ? share : 1.0 - share);
  }
  QELvector direction(double length) const {
    QELunit_vector const along = edge_param_dir(edge, at(length));
    return edge->start() == from ? along : -along;
  }
};

// Projected into the profile, and moved to where the ball's centre is.
std::unique_ptr<curve> centres_in_profile(leaving_edge const& outline, QELposition const& root,
                                          QELunit_vector const& across, QELvector const& to_centre) {
  std::unique_ptr<curve> const path = outline.edge->geometry()->trans_curve(NULL_REF, outline.edge->sense());
  bounded_curve const whole(path.get(), outline.edge->start_param(), outline.edge->end_param());
  std::unique_ptr<bounded_curve> const flat = whole.project_to_plane(root, across);
  if (!flat) return nullptr;
  QELvector const side = cross(flat->get_curve().eval_direction(outline.at(0.0)), across);
  // The direction of to_centre serves only to choose the side of the curve; its length is the
  // distance to move.
  double const distance = dot(side, to_centre) < 0.0 ? -to_centre.len() : to_centre.len();
  return sg_offset_planar_curve(flat->get_curve(), flat->range(), distance, across);
}

// For two corners that an edge joins, with a pair of edges that leave them side by side, as round a chamfer: the
// profile square to that pair shows both faces as curves, and the centre is where those meet when moved by the radius.
std::optional<QELposition> meeting_in_profile(vertex_pair const& corners, QELvector const& from_first,
                                              QELvector const& from_second) {
  constexpr double side_by_side = 0.707;
  std::vector<EDGE*> at_first = edges_around(corners.first), at_second = edges_around(corners.second);
  // With exactly three edges at each corner, two remain once the joining edge is gone, so that
  // index 1 - i below is the other one.
  if (at_first.size() != 3 || at_second.size() != 3) return {};
  auto const shared = std::ranges::find_first_of(at_first, at_second);
  if (shared == at_first.end()) return {};
  EDGE* const joining = *shared;
  std::erase(at_first, joining);
  std::erase(at_second, joining);

  for (int i : {0, 1}) {
    for (int j : {0, 1}) {
      leaving_edge const a{at_first[i], corners.first}, b{at_second[j], corners.second};
      double const length = std::min(a.edge->length(), b.edge->length());
      // The directions are compared at the corners and again at the length of the shorter edge, so
      // edges that start together but bend apart are passed over.
      if (length < QELresabs || dot(a.direction(0.0), b.direction(0.0)) <= side_by_side ||
          dot(a.direction(length), b.direction(length)) <= side_by_side)
        continue;
      EDGE const* const shorter = a.edge->length() <= b.edge->length() ? a.edge : b.edge;
      QELposition const root = edge_mid_pos(shorter);
      QELunit_vector const across = normalise(a.direction(0.0) + b.direction(0.0));
      // The other edge at each corner is the outline of its face in the profile.
      std::unique_ptr<curve> const first =
          centres_in_profile({at_first[1 - i], corners.first}, root, across, from_first);
      std::unique_ptr<curve> const second =
          centres_in_profile({at_second[1 - j], corners.second}, root, across, from_second);
      // The first pair that runs side by side decides. If its profile fails, the remaining pairs
      // are not tried and the caller uses the offset planes.
      if (!first || !second) return {};
      curve_curve_list const meeting = int_cur_cur(*first, *second, QELbox::everywhere(), 0.1 * from_first.len());
      if (!meeting) return {};
      return meeting->int_point;
    }
  }
  return {};
}

}  // namespace

// Gives the first edge in the order of the first face's coedges, or null. Coedges without a
// partner are passed over.
EDGE* find_common_edge(FACE const* first, FACE const* second) {
  for (COEDGE const* coedge : coedges_of(first)) {
    if (coedge->partner() && coedge->partner()->face() == second) return coedge->edge();
  }
  return nullptr;
}

// A shared edge is judged at its middle, and whatever is not one of the three concave kinds counts
// as convex. Without one, the nearest points of the faces are raised along their normals and then
// lowered, to see which brings them closer.
bl_convexity get_ff_bl_convexity(FACE* first, FACE* second, double radius) {
  if (EDGE const* const common = find_common_edge(first, second)) {
    bl_ed_convexity const kind = bl_edge_mid_convex(common);
    bool const concave = kind == bl_ed_concave || kind == bl_ed_concave_smooth || kind == bl_ed_concave_cusp;
    return concave ? bl_concave : bl_convex;
  }
  QELposition a, b;
  double gap;
  if (!api_entity_entity_distance(first, second, a, b, gap).ok()) return bl_convex;
  QELvector const rise = radius * (sg_get_face_normal(second, b) - sg_get_face_normal(first, a));
  // Touching faces give the same point twice, which leaves no direction to compare, so one point
  // is moved into its face. The rise keeps the normals from the place of contact.
  if (gap < QELresabs) {
    std::optional<QELposition> const beside = step_into_face(first, a, radius);
    if (!beside) return bl_convex;
    a = *beside;
  }
  // Facing planes 2 apart with radius 1 have b - a = (0,0,2) and rise = (0,0,-2). The raised
  // points meet while the lowered ones are 4 apart, so this is concave. A tie is concave too.
  return (b - a + rise).len_sq() <= (b - a - rise).len_sq() ? bl_concave : bl_convex;
}

QELposition get_help_position(ATT_BL_ENT_ENT& blend, double radius, support_face* first, support_face* second) {
  ball_problem const problem(blend, radius, first, second);
  centre_surfaces crossing(problem);
  auto const normal = [](support_face* support, QELposition const& at) {
    return sg_get_face_normal(support->face(), at);
  };

  if (EDGE const* const common = find_common_edge(first->face(), second->face())) {
    for (double const share : edge_samples) {
      QELposition const at = edge_param_pos(common, common->param_range().interpolate(share));
      QELvector const away = normal(first, at) + normal(second, at);
      // Opposite normals cancel out and show no way to go from this sample.
      if (away.is_zero(QELresnor)) continue;
      // This is a first guess along the bisector. Between planes at right angles and with height
      // 1, it lies 1 from the edge while the offset planes meet 1.414 from it, and settle has to
      // make up the difference.
      QELposition candidate = at + problem.height * normalise(away);
      if (crossing.settle(candidate)) return candidate;
    }
    tvx_sys_error(TVX_HLP_PT_CALC_FAILED);
  }

  vertex_pair const nearest = find_closest_verts(first->face(), second->face());
  if (!nearest.first) tvx_sys_error(TVX_ENT_WITH_NO_VERTS);
  QELposition const a = nearest.first->position(), b = nearest.second->position();
  QELunit_vector const first_normal = normal(first, a), second_normal = normal(second, b);
  // The profile is preferred because it follows the curved outlines of the faces, while the planes
  // know only the normals at the two corners.
  QELposition candidate = meeting_in_profile(nearest, problem.height * first_normal, problem.height * second_normal)
                              .value_or(between_offset_planes(a, first_normal, b, second_normal, problem.height));
  if (!crossing.settle(candidate)) tvx_sys_error(TVX_HLP_PT_CALC_FAILED);
  return candidate;
}

}  // namespace qel
