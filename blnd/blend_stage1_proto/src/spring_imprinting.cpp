/*
 * Builds the support records on which the two springs of a blend are imprinted, and starts the
 * imprinting. make_support_faces chooses a face for either side, fills both records through
 * set_spring_info and chains the right one behind the left. imprint_support then takes one record
 * at a time, notes touches of the blended edge before imprinting, and goes on to look for wings at
 * open ends. The left spring is negated when it is stored, so that both stored springs run with
 * the blended edge; the end tests rely on that.
 */
#include "blnd/blend_stage1_proto/spring_imprinting.hpp"

#include <string_view>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_stage1_proto/src/winged_intercepts.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_edge_face_records.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// The sections are asked before the attribute, the start one first; the caller tests the result
// for null.
FACE* support_face_for(ATTRIB_FFBLEND* att, segend const* start, segend const* end, blend_side side) {
  if (FACE* face = face_from_segend(start, side == left_side)) return face;
  if (FACE* face = face_from_segend(end, side == left_side)) return face;
  return att->side_face(side);
}

// A point has no range of its own, so it borrows that of the other spring, negated because the two
// run opposite ways: [2, 5] there becomes [-5, -2] here.
std::unique_ptr<bl_point_curve> point_spring(point_cur const& spring, point_cur const& other_spring) {
  curve const* other = other_spring.is_curve() ? other_spring.cur() : nullptr;
  return std::make_unique<bl_point_curve>(spring.pos(), other ? -other->param_range() : QELinterval(),
                                          other && other->periodic(), QELresabs);
}

// A spring can touch its own edge only at a pointy end, where intersecting the two would be ill-conditioned.
void record_touches_of_own_edge(support_face& support, EDGE* edge) {
  support.imprint_face = new FACE;
  new ATTRIB_EFINT(edge, support.imprint_face, nullptr, edge->start_param(), edge->end_param());
  // A periodic blend has no ends where spring and edge could touch, so the bare record is enough.
  if (periodic_blend(&support)) return;

  curve const& spring = *support.point_curve->cur();
  // Listed in the order met along the edge: at its start the spring goes from beyond to along, at
  // its end from along to beyond. The reversed support swaps the two.
  curve_surf_rel const beyond = support.reversed ? curve_in : curve_out;
  curve_surf_rel const along = support.reversed ? curve_out : curve_in;
  if (same_point(spring.eval_position(spring.param_range().start_pt()), edge->start_pos())) {
    cap_add_efint(edge, /*at_start=*/true, support.imprint_face, beyond, along);
  }
  if (same_point(spring.eval_position(spring.param_range().end_pt()), edge->end_pos())) {
    cap_add_efint(edge, /*at_start=*/false, support.imprint_face, along, beyond);
  }
}

// Without the option every end may have a wing. With it, the preference must not be "max" and the
// stop angle must lie below QELresnor.
bool may_have_wing(ATTRIB_FFBLEND const* att, blend_end end) {
  return !wings_give_way_to_caps() ||
         (std::string_view(cap_preference.string()) != "max" && stop_angle_at(*att, end) < QELresnor);
}

}  // namespace

bool edge_lies_between(EDGE const* edge, FACE const* left, FACE const* right) {
  COEDGE const* forward = side_coedge(edge, left_side);
  return forward && forward->partner() && forward->face() == left && forward->partner()->face() == right;
}

std::unique_ptr<support_face> make_support_faces(ATTRIB_FFBLEND* att, ffblend_geom const* geom, segend const* start,
                                                 segend const* end) {
  point_cur const& left_spring = geom->left_spring;
  point_cur const& right_spring = geom->right_spring;
  // One point is allowed, since the other spring still gives a curve; two leave nothing to
  // imprint.
  if (left_spring.is_point() && right_spring.is_point()) return nullptr;
  FACE* left_face = support_face_for(att, start, end, left_side);
  FACE* right_face = support_face_for(att, start, end, right_side);
  if (!left_face || !right_face || left_spring.kind() == pc_impossible || right_spring.kind() == pc_impossible) {
    return nullptr;
  }

  auto left = std::make_unique<support_face>(att, left_face);
  auto right = std::make_unique<support_face>(att, right_face);
  set_spring_info(left.get(), left_spring, true, right_spring);
  set_spring_info(right.get(), right_spring, false, left_spring);
  left->set_next(std::move(right));
  return left;
}

void set_spring_info(support_face* support, point_cur const& spring, bool reversed, point_cur const& other_spring) {
  support->reversed = reversed;
  // Cleared first, or a spring without a second pcurve would keep the one set earlier.
  support->pp_pcur.reset();
  if (spring.is_curve()) {
    support->point_curve =
        std::make_unique<bl_point_curve>(copy_pcurve(spring.bl_pcur()), spring.cur()->make_copy(), nullptr, QELresabs);
    if (spring.other_pcur()) support->pp_pcur = std::make_unique<bl_pp_pcur>(copy_pcurve(spring.other_pcur()), nullptr);
  } else {
    support->point_curve = point_spring(spring, other_spring);
  }
  if (!reversed) return;
  support->point_curve->negate();
  if (support->pp_pcur) support->pp_pcur->negate();
}

void imprint_support(support_face* support, ATTRIB_FFBLEND* att, blend_side side, bl_end_condition start_cond,
                     bl_end_condition end_cond, support_face* other_support) {
  EDGE* edge = att->blended_edge();
  curve const* spring = support->point_curve->cur();
  if (edge && is_intcurve(spring) && edge_lies_between(edge, att->left_face(), att->right_face())) {
    record_touches_of_own_edge(*support, edge);
  }
  support->imprint();
  imprint_far_faces(support, att, side, start_cond, end_cond, other_support);
}

void imprint_far_faces(support_face* support, ATTRIB_FFBLEND* att, blend_side side, bl_end_condition start_cond,
                       bl_end_condition end_cond, support_face* other_support) {
  if (!att->blended_edge() || !support->point_curve->cur()) return;
  for (blend_end const end : {at_start, at_end}) {
    if ((end == at_start ? start_cond : end_cond) == bl_end_open && may_have_wing(att, end)) {
      find_winged_intercept(support, att, side, end, other_support);
    }
  }
}

std::unique_ptr<bl_point_curve> make_spine_point_curve(ffblend_geom const* geom) {
  if (!geom || (geom->blend_surf && SUR_is_parametric_blend(*geom->blend_surf))) return nullptr;
  if (geom->spine.is_curve()) {
    return std::make_unique<bl_point_curve>(std::unique_ptr<pcurve>(), geom->spine.cur()->make_copy(), nullptr,
                                            QELresabs);
  }
  if (!geom->spine.is_point()) return nullptr;
  // When either spring is not a curve the range is [-pi, pi] and periodic; with two curves it is
  // the open half turn [0, pi].
  bool const whole_turn = !geom->left_spring.is_curve() || !geom->right_spring.is_curve();
  return std::make_unique<bl_point_curve>(geom->spine.pos(), QELinterval(whole_turn ? -QEL_PI : 0.0, QEL_PI),
                                          whole_turn, QELresabs);
}

}  // namespace qel
