/*
 * Sets up the problem of a ball rolling on two supports and reports its failures. Each support is
 * sorted into face, edge or vertex, and that kind then indexes the error tables. The start comes
 * from the earmark or else the help position, and it also sets the attitude of the box that bounds
 * the search. Once a surface is found, orient_supports writes sides and edge directions back into
 * the support records.
 */
#include "blnd/blend_stage1_geom_entent/src/ball_supports.hpp"

#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_stage1_support/support_vertex.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

namespace {

// By the kinds of the supports.
constexpr tvx_message start_codes[3][3] = {{TVX_BAD_FF_START_PT, TVX_BAD_EF_START_PT, TVX_BAD_VF_START_PT},
                                           {TVX_BAD_EF_START_PT, TVX_BAD_EE_START_PT, TVX_BAD_VE_START_PT},
                                           {TVX_BAD_VF_START_PT, TVX_BAD_VE_START_PT, TVX_GEOM_NOT_IMPL_VV}};
// Symmetric, like the table above, so the order of the supports does not change the error.
constexpr tvx_message geometry_codes[3][3] = {{TVX_NO_GEOM_FF, TVX_NO_GEOM_EF, TVX_NO_GEOM_VF},
                                              {TVX_NO_GEOM_EF, TVX_NO_GEOM_EE, TVX_NO_GEOM_VE},
                                              {TVX_NO_GEOM_VF, TVX_NO_GEOM_VE, TVX_GEOM_NOT_IMPL_VV}};

// The sides of the region run with the supports near the start, so that the attitude of the body has no say in how far
// the ball rolls.
QELtransf upright_at(std::array<ball_support, 2> const& supports, QELposition const& start) {
  std::vector<QELvector> directions, gaps;
  for (ball_support const& support : supports) {
    if (support.face) {
      directions.push_back(support.face->find_foot(start).normal);
    } else if (support.edge) {
      double const foot = support.edge->foot_param(start);
      directions.push_back(support.edge->eval_direction(foot));
      gaps.push_back(start - support.edge->eval_position(foot));
    } else {
      gaps.push_back(start - support.vertex);
    }
  }
  // Gaps come last, so they count only where normals and edge directions give no two that differ.
  // Each support has added at least one vector, so directions[0] exists even for two vertices.
  directions.insert(directions.end(), gaps.begin(), gaps.end());
  for (std::size_t i = 1; i < directions.size(); ++i) {
    if (!cross(normalise(directions[0]), normalise(directions[i])).is_zero(QELresabs))
      return upright_along(directions[0], directions[i]);
  }
  // With all of them parallel, the box keeps the axes of the model.
  return {};
}

turned_box reach_of(std::array<ball_support, 2> const& supports, double radius,
                    std::optional<QELposition> const& start) {
  QELtransf const upright = start ? upright_at(supports, *start) : QELtransf();
  auto const box = [&](ball_support const& support) { return get_turned_box(support.record->entity, upright); };
  return {upright, enlarge_box(box(supports[0]) | box(supports[1]), radius)};
}

}  // namespace

ball_support::ball_support(support_entity* on) : record(on) {
  if (is_FACE(on->entity)) {
    kind = ball_on_face;
    face = static_cast<support_face*>(on)->sf();
  } else if (is_EDGE(on->entity) || is_COEDGE(on->entity)) {
    kind = ball_on_edge;
    edge = static_cast<support_edge*>(on)->crv();
  } else {
    // Whatever is not a face, edge or coedge is taken for a vertex; the casts rely on the record's
    // class matching its entity.
    kind = ball_on_vertex;
    vertex = static_cast<support_vertex*>(on)->pos();
  }
}

int no_geometry_between(ball_support const& first, ball_support const& second) {
  return geometry_codes[first.kind][second.kind];
}

// The region is worked out from supports and start, so both must stay declared before it in the
// class. A radius of 2 gives a height of -2 for a convex blend and 2 otherwise.
ball_problem::ball_problem(ATT_BL_ENT_ENT& att, double ball_radius, support_entity* first, support_entity* second)
    : blend(att),
      supports{ball_support(first), ball_support(second)},
      radius(ball_radius),
      height(att.convex() ? -ball_radius : ball_radius),
      start(att.earmark() ? std::optional(att.earmark()->cross_spine_pos) : att.help_pos()),
      region(reach_of(supports, ball_radius, start)) {}

void ball_problem::fail(int code) const { bl_sys_error(code, blend.blended_ent()); }

void ball_problem::fail_start() const {
  // Does not return, so the start codes are reached only without an earmark.
  if (blend.earmark()) fail_geometry();
  fail(start_codes[supports[0].kind][supports[1].kind]);
}

void ball_problem::fail_geometry() const { fail(no_geometry_between(supports[0], supports[1])); }

void orient_supports(ball_problem const& problem, std::array<QELposition, 2> const& contacts, QELposition const& centre,
                     QELvector const& along) {
  QELvector const inwards = centre - interpolate(0.5, contacts[0], contacts[1]);
  QELvector const outward_normal = problem.blend.convex() ? -inwards : inwards;
  // Contacts (1,0,0) and (0,1,0) about a centre at the origin give a convex blend the outward
  // normal (0.5,0.5,0). Along (0,0,1) the product is 1, so the first support is on the left.
  bool const first_on_left = triple_product(outward_normal, along, contacts[0] - contacts[1]) > 0.0;
  for (int i : {0, 1}) {
    ball_support const& support = problem.supports[i];
    // Exactly one of the two supports ends up reversed, the one on the left.
    support.record->reversed = (i == 0) == first_on_left;
    if (support.kind != ball_on_edge) continue;
    bool const with = dot(support.edge->point_direction(contacts[i]), along) > 0.0;
    static_cast<support_edge*>(support.record)->direction = with ? edge_runs_along : edge_runs_against;
  }
}

}  // namespace qel
