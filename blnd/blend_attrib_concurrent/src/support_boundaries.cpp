// How the ball rests on a support edge, and where it can go on to at the boundary of a support.
#include <algorithm>
#include <cmath>
#include <optional>

#include "blnd/blend_attrib_concurrent/blend_slice.hpp"
#include "blnd/blend_attrib_concurrent/src/support_boundaries.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The outward normal of the face; none where the point is not on its surface.
std::optional<QELvector> normal_at(FACE const* face, QELposition const& point) {
  if (!face || !face->geometry()) return std::nullopt;
  surface_foot const foot = face->geometry()->equation().find_foot(point);
  if (!same_point(foot.point, point)) return std::nullopt;
  return face->sense() == FORWARD ? foot.normal : -foot.normal;
}

FACE* face_of(COEDGE const* coedge) { return coedge ? coedge->face() : nullptr; }

// Takes the partner's face when the edge's first coedge lies on the given face, and the first
// coedge's face otherwise, even if the given face is on neither side. Null at a free edge, which
// has no partner.
FACE* face_across(EDGE const* edge, ENTITY const* face) {
  COEDGE const* const coedge = edge->coedge();
  if (!coedge) return nullptr;
  return coedge->face() == face ? face_of(coedge->partner()) : coedge->face();
}

// From the vertex along the edge.
QELunit_vector direction_from(VERTEX const* vertex, EDGE const* edge) {
  // Both results point away from the vertex, hence the minus at the end of the edge. An edge that
  // starts and ends at this vertex is judged by its start only.
  return edge->start() == vertex ? edge_start_dir(edge) : -edge_end_dir(edge);
}

// What decides between a ball that stays clear of a face of its edge, one that touches it, and one beyond it.
cb_edge_support_relation relation_over_face(double reach) {
  if (std::abs(reach) < QELresnor) return esr_tangent_face;
  return reach > 0.0 ? esr_past_face : esr_on_edge;
}

}  // namespace

EDGE* edge_straight_on(EDGE const* edge, VERTEX const* vertex) {
  QELunit_vector const back = direction_from(vertex, edge);
  for (EDGE* const other : edges_around(vertex)) {
    // Both directions lead away from the vertex, so an edge that runs straight on gives a product
    // of -1 and a sum of 0. One that turns off at a right angle gives 1 and is passed over. The
    // first match is taken.
    if (other != edge && std::abs(back % direction_from(vertex, other) + 1.0) < QELresabs) return other;
  }
  return nullptr;
}

// Measures where the centre lies over the faces beside the edge, picks the face or faces that
// matter from the convexity of the edge and of the blend, and looks for an end of the edge last.
cb_edge_support_relation blend_slice::get_edge_support_relation(int side) {
  EDGE const* const edge = supporting_edge(side)->edge();
  CVEC const& at = edge_evaluator(side);
  QELvector const to_centre = spine_pos - at.P();
  COEDGE const* const coedges[] = {edge->coedge(), edge->coedge() ? edge->coedge()->partner() : nullptr};
  if (!coedges[0]) sys_error(BL_INTERNAL_ERR);
  // How far the centre is over each face, across the blend, and how high above it.
  double over[2] = {-1.0, -1.0};
  // Without a second coedge its entries keep these values: a reach of -1 counts as clear of the
  // face, and a height of 0 as not above it.
  double height[2] = {};
  for (int i = 0; i < 2 && coedges[i]; ++i) {
    std::optional<QELvector> const normal = normal_at(coedges[i]->face(), at.P());
    if (!normal) return esr_invalid;
    // Normal times tangent points into the face on a forward coedge, and out of it on a reversed
    // one, so the sign turns it inwards.
    QELvector const into_face = (coedges[i]->sense() == FORWARD ? 1.0 : -1.0) * (*normal * at.T());
    QELvector const across = get_spine_dir() * *normal;
    // The spine may run either way along the edge, so the sign is chosen to make a positive reach
    // mean over the face. With normal z, edge and spine along x and the centre at (0, 0.5, 2) from
    // the contact, into_face is y, across is -y, and the reach is 0.5.
    over[i] = (across % into_face < 0.0 ? -1.0 : 1.0) * (to_centre % across);
    height[i] = attrib->offset_sign() * (to_centre % *normal);
  }

  bl_ed_convexity const kind = bl_edge_param_convex(edge, at.t());
  // The edge bends the other way from the blend, so both faces have a say in the result.
  bool const opposed = coedges[1] && ((kind == bl_ed_convex && attrib->convexity == blend_is_concave) ||
                                      (kind == bl_ed_concave && attrib->convexity == blend_is_convex));
  cb_edge_support_relation relation = esr_on_edge;
  if (opposed) {
    cb_edge_support_relation const each[] = {relation_over_face(over[0]), relation_over_face(over[1])};
    // Touching either face outranks being past one: reaches of 0 and 0.4 give esr_tangent_face,
    // and -0.2 and 0.4 give esr_past_face.
    relation = each[0] == esr_tangent_face || each[1] == esr_tangent_face ? esr_tangent_face
               : each[0] == esr_past_face || each[1] == esr_past_face     ? esr_past_face
                                                                          : esr_on_edge;
  } else {
    bool const above[] = {height[0] > 0.0, height[1] > 0.0};
    if (coedges[1] && !above[0] && !above[1]) return esr_invalid;
    // Only a face that has the centre above it counts, and of two such faces the one with the
    // greater height: 0.2 and 0.9 choose the second. Equal heights choose the first.
    bool const second = coedges[1] && above[1] && (!above[0] || height[0] < height[1]);
    relation = relation_over_face(over[second ? 1 : 0]);
  }
  bool const at_end = same_point(at.P(), edge->start_pos()) || same_point(at.P(), edge->end_pos());
  // An end of the edge is reported only for a ball clear of the faces. A tangent or passed face
  // keeps its own answer there too.
  return relation == esr_on_edge && at_end ? esr_at_vertex : relation;
}

bool is_suitable_support_edge(EDGE const* edge, ENTITY const* other) {
  if (!other) return false;
  if (auto const* const other_edge = entity_cast<EDGE>(other)) {
    for (VERTEX const* const vertex : {edge->start(), edge->end()}) {
      // Sharing a vertex is enough to refuse, so an edge is also refused against itself.
      if (vertex == other_edge->start() || vertex == other_edge->end()) return false;
    }
    return true;
  }
  if (!is_FACE(other)) return true;
  for (COEDGE const* const coedge : coedges_of(edge)) {
    for (COEDGE const* const neighbour : {coedge->next(), coedge->previous()}) {
      // The faces across the neighbouring coedges in the loop are those that meet this edge at its
      // ends.
      if (neighbour && face_of(neighbour->partner()) == other) return false;
    }
  }
  return true;
}

// A face that bends to the ball more tightly than it, along the blend or across it, cannot carry it.
bool blend_slice::fits_on(FACE const* face, int side) const {
  QELposition const& contact = get_spring_pos(side);
  surface_foot const foot = face->geometry()->equation().find_foot(contact, NULL_REF, {.curvatures = true});
  double const height = (spine_pos - contact) % foot.normal;
  return std::ranges::all_of(foot.curvatures.direction, [&](QELunit_vector const& way) {
    // Inside a sphere of radius 5 with an outward normal, a ball of radius 4 gives 1 - 4/5 = 0.2
    // and fits, while one of radius 6 gives -0.2 and does not. The face's sense is not needed,
    // since turning the normal round changes the sign of both factors. Equal radii pass.
    return 1.0 + height * (foot.curvatures.normal_change(way) % way) > -QELresabs;
  });
}

// Answers true when there is nothing to go on to, and false when next_support has been set.
bool blend_slice::continue_past_boundary(int side, EDGE* hit_edge, ENTITY*& next_support) {
  next_support = nullptr;
  if (support_type[side] == support_is_face) {
    next_support = beyond_face(side, hit_edge);
  } else if (support_type[side] == support_is_edge) {
    next_support = beyond_edge(side);
  }
  return !next_support;
}

ENTITY* blend_slice::beyond_face(int side, EDGE* hit_edge) const {
  if (!hit_edge || !hit_edge->geometry() || containment[side] != point_boundary_face) return nullptr;
  edge_foot const foot = closest_point_on_edge(hit_edge, get_spring_pos(side));
  bl_ed_convexity const kind = bl_edge_param_convex(hit_edge, foot.param);
  if (!is_smooth_convexity(kind)) {
    constexpr double least_alignment = 0.5;  // within 60 degrees
    if (!attrib->may_roll_onto_edges) return nullptr;
    QELunit_vector const tangent = edge_param_dir(hit_edge, foot.param);
    // The sense of the edge does not matter. At 45 degrees to the spring the product is 0.71 and
    // the edge will do; at 70 degrees it is 0.34 and it will not.
    bool const along = std::abs(tangent % normalise(get_spring_dir(side))) >= least_alignment;
    return along && is_suitable_support_edge(hit_edge, attrib->support(1 - side)->entity) ? hit_edge : nullptr;
  }
  FACE* const beyond = face_across(hit_edge, attrib->support(side)->entity);
  // Without geometry there is no curvature to test, so such a face is handed on as it is.
  if (!beyond || !beyond->geometry()) return beyond;
  return fits_on(beyond, side) ? beyond : nullptr;
}

ENTITY* blend_slice::beyond_edge(int side) {
  EDGE* const edge = supporting_edge(side)->edge();
  QELposition const& contact = get_spring_pos(side);
  switch (get_edge_support_relation(side)) {
    case esr_tangent_face: {
      // The face that the ball touches.
      FACE* const faces[] = {face_of(edge->coedge()), face_of(edge->coedge()->partner())};
      if (!faces[1]) return faces[0];
      QELvector const to_centre = spine_pos - contact;
      auto const squareness = [&](FACE const* face) { return std::abs(to_centre % sg_get_face_normal(face, contact)); };
      // The ball touches the face whose normal lies closest to the line from contact to centre,
      // which gives the larger product.
      return squareness(faces[0]) <= squareness(faces[1]) ? faces[1] : faces[0];
    }
    case esr_at_vertex:
      return edge_straight_on(edge, same_point(contact, edge->start_pos()) ? edge->start() : edge->end());
    default: return nullptr;
  }
}

}  // namespace qel
