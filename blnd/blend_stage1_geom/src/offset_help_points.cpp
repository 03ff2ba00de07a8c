/*
 * Turns the sections at the ends of a round into starting points for intersecting its two offset
 * supports. A section's intercepts are written into the intersection's single working value, which
 * is then solved in place, kept on the branch that runs the right way, brought within both
 * surfaces, compared with the section and added as an entry or exit point. Since that value is
 * shared, it holds whatever the last attempt left, and only a successful result should be read
 * from it. A separate routine finds a help point for a face blend from the middles of its sides.
 */
#include "blnd/blend_stage1_geom/src/offset_help_points.hpp"

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_geom/offset_terminators.hpp"
#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/ssi.hpp"
#include "kernel/model/blend_edit.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr int most_continuation_steps = 16;
constexpr int tolerant_attempt = 1;  // the value of bl_tol_hot

bool singular_at(surface const& sf, QELpar_pos const& uv) { return sf.singular_u(uv.u) || sf.singular_v(uv.v); }

// Needed after a contact has been moved by itself: writing both back at their own parameters makes
// the value be formed anew from the pair.
void reevaluate(SSI_FVAL& value) { value.overwrite_svecs(value.svec(0).base_uv(), value.svec(1).base_uv()); }

// With the option on, each contact starts under the centre that the other one implies.
bool prepare_start(SSI_FVAL& value) {
  // The sides are done in turn, so the second contact is relaxed towards the centre implied by the
  // first one as already moved.
  if (new_start_pt.on() && value.evaluated()) {
    for (int const side : {0, 1}) {
      SVEC const& other = value.svec(1 - side);
      value.svec(side).relax(other.P() + value.ssi().offset(1 - side) * other.N());
    }
    reevaluate(value);
  }
  return value.evaluated();
}

// Follows the branch out from the edge as the offsets grow, which keeps it from jumping to one that runs the other way.
bool continue_from_edge(SSI_FVAL& value, SSI_FVAL const& start, int steps) {
  SSI const& full = value.ssi();
  QELpar_pos uv[] = {start.svec(0).uv(), start.svec(1).uv()};
  // With four steps the offsets are 0.25, 0.5, 0.75 and 1 of the full ones, and each solution
  // starts the next. The caller's value is written only after the last step, so a failure leaves
  // it untouched.
  for (int step = 1; step <= steps; ++step) {
    double const share = static_cast<double>(step) / steps;
    SSI partial(full.bsf(0), full.bsf(1), full.box(), full.fit_tolerance(), full.tolerance(), share * full.offset(0),
                share * full.offset(1));
    SSI_FVAL& moving = partial.fval();
    moving.overwrite_svecs(uv[0], uv[1]);
    if (!prepare_start(moving) || !partial.nearpoint(moving) || dot(moving.T(), start.T()) < 0.0) return false;
    for (int const side : {0, 1}) uv[side] = moving.svec(side).uv();
  }
  value.overwrite_svecs(uv[0], uv[1]);
  return true;
}

void keep_direction(SSI_FVAL& value, SSI_FVAL const& start) {
  if (dot(value.T(), start.T()) >= 0.0) return;
  // Tries 2, 4, 8 and 16 steps until one succeeds. If none does, the value keeps the solution that
  // runs against the start.
  for (int steps = 2; steps <= most_continuation_steps && !continue_from_edge(value, start, steps);) steps *= 2;
}

bool in_bounds(SSI_FVAL const& value) {
  return !value.ssi().bsf(0)->out_of_bounds(value.svec(0), QELresabs) &&
         !value.ssi().bsf(1)->out_of_bounds(value.svec(1), QELresabs);
}

// Sets `on_curve` if it has to search again. False if the value cannot be had within both surfaces.
bool bring_into_bounds(SSI_FVAL& value, bool& on_curve) {
  if (in_bounds(value)) return true;
  if (pull_in_bounds(value.svec(0)) || pull_in_bounds(value.svec(1))) {
    reevaluate(value);
    on_curve = value.evaluated() && value.ssi().nearpoint(value);
    if (!on_curve) return false;
  }
  return in_bounds(value);
}

// The bound to which a parameter that is outside its range goes. Round a closed surface it may be the further one.
double bound_for(surface const& sf, QELposition const& point, QELpar_pos uv, int direction, QELinterval const& range) {
  // The caller has found the parameter to be outside the range, so not being below the start means
  // being past the end.
  double const violated = uv[direction] >= range.start_pt() + QELresnor ? range.end_pt() : range.start_pt();
  if (sf.natural_form(direction) == OPEN) return violated;
  double best = violated;
  double least = d3_large_value;
  for (double const bound : {range.end_pt(), range.start_pt()}) {
    uv[direction] = bound;
    surface_foot const foot = sf.find_foot(point, uv);
    // A bound counts only if the foot found from it lies in the range and the point is in the
    // tangent plane there. If neither bound qualifies, the one that was violated is used.
    bool const good = range >> foot.uv[direction] && std::abs(dot(point - foot.point, foot.normal)) < QELresnor;
    if (double const gap = distance(point, foot.point); good && gap < least) least = gap, best = bound;
  }
  return best;
}

// How far a contact is from the intercept or, on a tolerant coedge, from that coedge's own curve.
double miss_at(intercept const& end, QELposition const& contact) {
  QELposition target = end.pos;
  if (TCOEDGE const* const tolerant = entity_cast<TCOEDGE>(end.si_ent); tolerant && tolerant->get_3D_curve()) {
    // The coedge's own curve runs with the coedge, so on a reversed one the edge parameter changes
    // sign before it serves as a guess.
    double const guess = tolerant->sense() == REVERSED ? -end.edge_par : end.edge_par;
    tolerant->get_3D_curve()->equation().point_perp(contact, target, NULL_REF, guess);
  }
  return distance(contact, target);
}

// The miss that the kinks and gaps of the edges under a section would explain.
double tolerant_miss(segend const* section, double radius) {
  double angle = 0.0;
  double gap = 0.0;
  for (blend_side const side : {left_side, right_side}) {
    intercept const& end = section->side_intercept(side);
    if (end.si_rel != si_on_edge || !end.coedge()) continue;
    angle = std::max(angle, std::abs(compute_pt_cvty_info(end.coedge()->edge(), end.edge_par).angle()));
    gap = std::max(gap, end.coedge()->edge()->get_tolerance());
  }
  // The worse side counts for each term. With a radius of 10, a kink of 0.01 and a gap of 0.001,
  // the result is 0.15 + 0.002 = 0.152.
  return 1.5 * radius * angle + 2.0 * gap;
}

// At the apex of a cone, its surface tells nothing of the way in which the ball lies.
bool turn_towards_ball(surface const& sf, segend const& section, intercept& end) {
  if (!singular_at(sf, end.face_pars)) return true;
  if (!is_cone(&sf) || !section.spine_set) return false;
  // Only v is replaced, by that of the ball centre, so the intercept stays at the apex but gets a
  // definite direction. At other singular points, or without a spine position, the caller has to
  // do without the section.
  end.face_pars.v = sf.param(section.spine_pos).v;
  return true;
}

bool rejects_section(ATTRIB_CONST_ROUND* round, segend const* section, SSI_FVAL& value) {
  double const miss = std::max(miss_at(section->left_intercept, support_svec(value, round, left_side).P()),
                               miss_at(section->right_intercept, support_svec(value, round, right_side).P()));
  if (miss <= QELresabs) return false;
  if (between_own_faces(round)) return true;
  bool const tolerant = is_TCOEDGE(section->left_intercept.si_ent) || is_TCOEDGE(section->right_intercept.si_ent) ||
                        bl_tol_hot.count() == tolerant_attempt;
  return tolerant && miss < tolerant_miss(section, round->radius());
}

void move_to_intercept(SVEC& point, intercept const& end, surface const& sf) {
  bl_sided_par_pos uv = end.face_pars;
  // At a singular point many parameters give the same position, so those that belong to the edge
  // are taken instead.
  if (end.coedge() && singular_at(sf, uv)) uv = bl_get_face_pars(end.coedge(), end.edge_par, end.pos, uv);
  point.overwrite(uv, uv.u_side, uv.v_side);
}

}  // namespace

SVEC& support_svec(SSI_FVAL& value, ATTRIB_CONST_ROUND const* round, blend_side side) {
  // The order of the surfaces in the intersection depends on convexity: left is 0 on a convex
  // round and 1 on a concave one. Contacts should be reached through this function, not by a fixed
  // index.
  return value.svec((side == left_side) == round->convex() ? 0 : 1);
}

bool between_own_faces(ATTRIB_CONST_ROUND* round) {
  EDGE const* const edge = round->blended_edge();
  auto const own_face = [&](blend_side side) {
    COEDGE const* const coedge = side_coedge(edge, side);
    return coedge && coedge->face() == round->side_face(side);
  };
  return edge && own_face(left_side) && own_face(right_side);
}

surface_foot foot_beside_coedge(surface const& sf, QELposition const& point, COEDGE const* coedge, double t) {
  // A missing coedge or parameter curve gives an undefined pcurve, and the foot is then found
  // without a guess. With one, the guess picks the right foot where the surface has several.
  pcurve const image = coedge && coedge->geometry() ? coedge->geometry()->equation() : pcurve();
  return image.undefined() ? sf.find_foot(point) : sf.find_foot(point, image.eval_position(t));
}

void bl_overwrite_svecs(segend const* section, surface const& left_sf, surface const& right_sf, SVEC& left,
                        SVEC& right) {
  move_to_intercept(right, section->right_intercept, right_sf);
  move_to_intercept(left, section->left_intercept, left_sf);
}

HELP_POINT* add_segend_help_point(ATTRIB_CONST_ROUND* round, segend* section, blend_end end, SSI& ssi,
                                  HELP_POINT*& terminator, bool& rejected) {
  // Stays false on the other ways of returning null, so the caller can tell a section that gave no
  // point from one whose point was solved but missed the intercepts.
  rejected = false;
  if (!section) return nullptr;
  surface const& left_sf = *round->left_tw_surf();
  surface const& right_sf = *round->right_tw_surf();
  if (!section->set_left_incpt(end == at_start, left_sf) || !section->set_right_incpt(end == at_start, right_sf))
    return nullptr;
  SSI_FVAL& value = ssi.fval();
  auto const move_to_section = [&] {
    bl_overwrite_svecs(section, left_sf, right_sf, support_svec(value, round, left_side),
                       support_svec(value, round, right_side));
  };

  if (section->pointy_end()) {
    // A section that has shrunk to a point yields a terminator, not a help point, so the result is
    // null even on success. The caller's terminator changes only if one was added.
    move_to_section();
    if (HELP_POINT* const added = add_completed_terminator(ssi)) terminator = added;
    return nullptr;
  }
  if (section->left_intercept.pos == section->right_intercept.pos) return nullptr;
  if (blending_module_header.at_least(30)) {
    orvo_printf("\nSegend now:");
    section->debug(debug_file_ptr);
  }
  if (!turn_towards_ball(left_sf, *section, section->left_intercept) ||
      !turn_towards_ball(right_sf, *section, section->right_intercept)) {
    return nullptr;
  }
  move_to_section();
  if (!complete_help_point(value)) return nullptr;
  rejected = rejects_section(round, section, value);
  if (rejected) return nullptr;
  QEL_TRACE(blending_module_header, 30, "\nAdding segend entry/exit point at %g %g %g\n", value.P().x(), value.P().y(),
            value.P().z());
  return end == at_start ? ssi.add_entry_point(value) : ssi.add_exit_point(value);
}

SSI_FVAL* complete_help_point(SSI_FVAL& value) {
  reevaluate(value);
  // Copied before the contacts are moved, because its direction is the standard by which later
  // solutions are judged to run the right way.
  SSI_FVAL const start = value;
  if (prepare_start(value)) {
    // Set aside before the free search, so that the second attempt begins from the prepared start
    // and not from where the first one ended.
    SSI_FVAL spare = value;
    bool on_curve = value.ssi().nearpoint(value);
    if (on_curve) keep_direction(value, start);
    if (bring_into_bounds(value, on_curve) && on_curve) return &value;

    // The second attempt stays in the plane across the curve's estimated direction.
    on_curve = spare.relax(spare.P(), spare.T());
    if (on_curve) keep_direction(value = spare, start);
    if (!bring_into_bounds(value, on_curve)) {
      QEL_TRACE(blending_module_header, 40, "\n\tHelp point out of bounds");
      return nullptr;
    }
    if (on_curve) return &value;
  }
  QEL_TRACE(blending_module_header, 40, "\n\tCould not complete help point");
  return nullptr;
}

bool pull_in_bounds(SVEC& point) {
  QELpar_box const& box = point.bsf()->box();
  QELpar_pos uv = point.base_uv();
  if (box >> uv) return false;
  // Feet are sought on the surface without its limits, since the point to be brought back lies
  // outside them.
  std::unique_ptr<surface> const whole = point.sf().unsubset();
  for (int const direction : {u_direction, v_direction}) {
    QELinterval const& range = box.range(direction);
    if (!(range >> uv[direction])) uv[direction] = bound_for(*whole, point.P(), uv, direction, range);
  }
  point.overwrite(uv);
  return true;
}

// Of the pairs of opposite sides, the springs are the closer.
QELposition compute_lop_help_point(ATTRIB_CONST_ROUND* round) {
  FACE const* const face = entity_cast<FACE>(round->owner());
  std::vector<COEDGE*> const sides = coedges_of(face ? face->loop() : nullptr);
  if (sides.empty()) return round->def_plane().root_point;
  COEDGE const* chosen = sides.front();
  QELposition position = coedge_mid_pos(chosen);
  double least = d3_large_value;
  // Compares each side with the one two before it, so four sides give the pairs 2 with 0 and 3
  // with 1. On a strip 10 long and 2 wide, the long sides are 2 apart and win. With fewer than
  // three sides, the middle of the first is used.
  for (std::size_t i = 2; i < sides.size(); ++i) {
    QELposition const here = coedge_mid_pos(sides[i]);
    QELposition const opposite = coedge_mid_pos(sides[i - 2]);
    if (double const width = distance(here, opposite); width < least) {
      least = width;
      position = interpolate(0.5, here, opposite);
      chosen = sides[i];
    }
  }
  round->lop()->adjust_help_point(chosen, position, chosen->edge()->param_range().mid_pt());
  return position;
}

}  // namespace qel
