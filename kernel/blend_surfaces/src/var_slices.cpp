// The slices and sections of a variable blend surface, and what is found by walking along them.
#include <algorithm>
#include <functional>

#include "kernel/base/errors.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/blend_surfaces/section_arc.hpp"
#include "kernel/blend_surfaces/src/section_shapes.hpp"
#include "kernel/blend_surfaces/src/slice_solver.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/numerics/false_position.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"

namespace qel {

namespace {

// Solves the cross slices of a blend surface at given values of v and builds from them sections,
// support curves, inversions and approximations. A slice holds the centre, the two contacts, the
// radii and as many derivatives as its level asks for, and a level of -1 marks one that failed.
// make_slice does the solving, and make_section turns a solved slice into a curve in u from the
// left contact to the right one. The searches along v step from slice to slice, often with the
// last one as the guess for the next. Slices must therefore be checked with made() or
// has_section() before they are evaluated across.
constexpr int spring_stations = 24;
constexpr int most_spring_spans = 250;  // Only a leap of the ball would take more.
// Both foot limits are distances moved by the centre, not steps in v, so they mean the same
// however fast the defining curve is run through.
constexpr double settled_foot = 1e-11;
constexpr double last_foot_step = 1e-7;  // The step after it would be lost in rounding.
constexpr double near_the_strip = 0.25;  // in u
constexpr double farthest_growth = 0.5;  // of a support, for its own range

vector_jet jet_of(pt_derivs const& point) { return {point.P.from_origin(), point.d[0], point.d[1]}; }

// Gathers value, first and second derivative of each quantity into jets, so that the circle can be
// differentiated along v. The radius comes from the left side alone, as a ball has the same one at
// both contacts.
ball_circle circle_of(v_bl_contacts const& slice, bool envelope, double sense) {
  real_jet const radius{slice.radius[blend_left], slice.radius_rate[blend_left][0], slice.radius_rate[blend_left][1]};
  vector_jet const velocity{slice.spine.d[0], slice.spine.d[1], slice.spine.d[2]};
  ball_circle circle{jet_of(slice.spine), radius, {}, {}, sense * velocity};
  for (blend_surface_side const side : both_blend_sides) {
    QELvector const* const towards = slice.towards[side];
    circle.ends[side] = {towards[0], towards[1], towards[2]};
  }
  if (!envelope) {
    // In the plane of the contacts, unless they are opposite or one.
    vector_jet const across = cross(circle.ends[blend_left], circle.ends[blend_right]);
    // Contacts that are opposite or coincide have no cross product to give a plane, so the axis
    // stays along the velocity. Otherwise the new axis is turned to agree with the old one, which
    // keeps the sense of the circle when the contacts change places around the centre.
    if (!across.value.is_zero(QELresabs))
      circle.axis = dot(across.value, circle.axis.value) < 0.0 ? -1.0 * across : across;
  } else {
    double const* const rate = slice.radius_rate[blend_left];
    // A unit direction n from the centre to an envelope meets n · velocity = -rate, which puts the
    // middle of the circle of directions at -rate / speed² times the velocity. With speed 2 and
    // rate 0.5 that is a length of 0.25 backwards. Its derivatives take the third rate of the
    // radius and the third derivative of the centre.
    circle.middle = (real_jet{-rate[0], -rate[1], -rate[2]} * reciprocal(dot(velocity, velocity))) * velocity;
  }
  return circle;
}

// Whether the plane with this normal runs along a direction rather than across it, as that of nearly opposite contacts
// does when the radius changes.
bool lies_along(QELvector const& normal, QELvector const& direction) {
  constexpr double least_cosine = 0.1;
  double const cosine = dot(normal, direction);
  // Squares spare both roots and ignore the sign of the normal. The limit of 0.1 means more than
  // about 84 degrees between normal and direction. If either vector is zero, both products are
  // zero and the answer is false.
  return cosine * cosine < least_cosine * least_cosine * normal.len_sq() * direction.len_sq();
}

// Uses |S'|³ / |S' × S''|. A circle of radius 2 run by its angle has both lengths 2 and a cross
// product of 4, so 8 / 4 = 2. The floor under the divisor gives a straight section a huge radius
// instead of a division by zero.
double radius_of_section(section_point const& at) {
  double const pace = at.Su.len();
  return pace * pace * pace / std::max(cross(at.Su, at.Suu).len(), QELresmch);
}

// Where the supports touch, the equations leave the centre free to first order.
bool is_pinched(v_bl_contacts const& slice) {
  constexpr double least_angle = 2e-5;
  // For unit directions this compares the squared sine of the angle between them, so contacts on
  // opposite sides of the centre count as pinched too.
  return cross(slice.towards[blend_left][0], slice.towards[blend_right][0]).len_sq() < least_angle * least_angle;
}

// Replaces the derivatives of a pinched slice by those of a slice a little to one side, while its
// points, directions and radii stay as solved. The side below is tried first, then the one above,
// and if neither can be used the slice keeps the rates it had.
void take_rates_from_beside(slice_definition const& definition, v_bl_contacts& slice, int ahead) {
  double const step = 1e-4 * std::min(definition.defining->param_range().length(), 1.0);
  for (double const shift : {-step, step}) {
    v_bl_contacts beside;
    beside.v = slice.v + shift;
    // The level is raised here and ahead is passed as 0, so the slice beside gets the extra
    // derivative as part of its own level.
    beside.level = slice.level + ahead;  // For the contacts' own derivatives.
    if (!solve_slice(definition, beside, 0, &slice, 0) || is_pinched(beside)) continue;
    std::ranges::copy(beside.spine.d, slice.spine.d);
    // With a second derivative at hand, the first is brought back from the shifted place. If it is
    // 2.0003 at a shift of 1e-4 and the second is 3, it becomes 2.0003 - 0.0003 = 2. The normal is
    // taken from the corrected value, so it has to follow.
    if (slice.level + ahead > 1) slice.spine.d[0] -= shift * beside.spine.d[1];
    slice.normal = normalise(slice.spine.d[0]);
    for (blend_surface_side const side : both_blend_sides) {
      std::ranges::copy(beside.contact[side].d, slice.contact[side].d);
      if (slice.level + ahead > 1) slice.contact[side].d[0] -= shift * beside.contact[side].d[1];
      // Entry 0 is the direction itself and belongs to this slice, so the copy starts at its
      // rates.
      std::copy_n(beside.towards[side] + 1, 2, slice.towards[side] + 1);
      std::ranges::copy(beside.radius_rate[side], slice.radius_rate[side]);
      slice.uv_rate[side] = beside.uv_rate[side];
    }
    return;
  }
}

// The slice at v of a surface that goes straight on from this slice.
v_bl_contacts carried_on(v_bl_contacts slice, double v) {
  double const step = v - slice.v;
  // Points move along their tangents, and the first derivative is the one that is kept, as a
  // straight continuation has no higher ones.
  auto const move = [step](pt_derivs& point) { point = {point.P + step * point.d[0], {point.d[0]}}; };
  slice.v = v;
  move(slice.spine);
  slice.reference += step * slice.along;
  for (blend_surface_side const side : both_blend_sides) {
    move(slice.contact[side]);
    QELvector* const towards = slice.towards[side];
    // A direction moved along its rate is no longer of unit length. Normalising it as a jet also
    // gives the derivatives that belong to the unit direction, so they replace the old ones
    // together with the value.
    vector_jet const there = unit(vector_jet{towards[0] + step * towards[1], towards[1], {}});
    std::ranges::copy(std::array{there.value, there.first, there.second}, towards);
    double* const rates = slice.radius_rate[side];
    // The radius goes on linearly: 2 with a rate of 0.1 becomes 2.3 after a step of 3. Its higher
    // rates are then cleared, while rates[0] stays.
    slice.radius[side] += step * rates[0];
    std::fill_n(rates + 1, pt_derivs::max_order - 1, 0.0);
    if (slice.svec[side].has_params()) slice.svec[side].overwrite(slice.svec[side].uv() + step * slice.uv_rate[side]);
  }
  return slice;
}

// Where the defining curve runs into an apex, a ball has no first direction to go, and one from across a ring leads
// back there. One that is half its size away knows the way.
bool solve_from_beside(slice_definition const& definition, v_bl_contacts& slice, double inwards, int side, int ahead) {
  constexpr double share = 0.5;
  var_radius const& law = *definition.radii[blend_left];
  double const size = std::abs(law.radius(law.turn_with_law(slice.v, definition.defining->natural_period())));
  double const speed = definition.defining->eval_deriv(slice.v).len();
  v_bl_contacts beside;
  // Dividing by the speed turns a distance into a step in v: a ball of size 2 on a curve of speed
  // 4 starts 0.25 away. The sign of inwards alone chooses the direction, and the floor keeps a
  // curve that stands still from dividing by zero.
  beside.v = slice.v + std::copysign(share * size / std::max(speed, QELresmch), inwards);
  beside.level = 1;
  // The slice beside is solved without a neighbour and then serves as the neighbour for the wanted
  // one. If it fails, the wanted slice is not tried again.
  return solve_slice(definition, beside, 0, nullptr, ahead) && solve_slice(definition, slice, side, &beside, ahead);
}

// A chain of edges may turn back on itself at a cusp, where one edge ends and the next sets out beside it. Each blend
// then ends as its own edge does.
int side_at_cusp(curve const& defining, QELinterval const& own, double v) {
  if (own.empty()) return 0;
  int const inwards = std::abs(v - own.start_pt()) <= QELresmch ? 1 : std::abs(v - own.end_pt()) <= QELresmch ? -1 : 0;
  if (inwards == 0) return 0;
  QELvector within[1], beyond[1];
  defining.evaluate(v, within, inwards);
  defining.evaluate(v, beyond, -inwards);
  return dot(within[0], beyond[0]) < 0.0 ? inwards : 0;
}

}  // namespace

// Holding one side releases the other, and the flag in each support is kept in step with its
// curve. The approximations were made for the former contacts, so they are dropped last.
void var_blend_spl_sur::hold_to(blend_surface_side side, curve const* held) {
  for (blend_surface_side const each : both_blend_sides) {
    held_to_[each] = each == side ? copy_curve(held) : nullptr;
    blend_support marked = support(each);
    marked.set_has_holdline(held_to_[each] != nullptr);
    set_support(each, std::move(marked));
  }
  reset_approximations();
}

// ---- Slices

void var_blend_spl_sur::make_slice(v_bl_contacts& slice, int side, v_bl_contacts const* neighbour) const {
  if (std::optional<double> const inside = last_before_ridge(slice.v)) {
    v_bl_contacts last;
    last.v = *inside;
    last.level = 1;
    // A neighbour that lies beyond the ridge was itself carried on, so it is no guess for a
    // solution inside.
    make_slice(last, side, neighbour && !last_before_ridge(neighbour->v) ? neighbour : nullptr);
    // The wanted level is saved before the carried slice overwrites it. It may be above the level
    // 1 solved here, because a straight continuation has no second derivatives to find.
    int const level = last.made() ? slice.level : -1;
    if (last.made()) slice = carried_on(last, slice.v);
    slice.level = level;
    return;
  }
  // A side chosen by the caller takes precedence over the one found at a cusp.
  if (side == 0) side = side_at_cusp(def_curve(), own_range_, slice.v);
  slice_definition const definition{{&left_support(), &right_support()},
                                    {held_to_[blend_left].get(), held_to_[blend_right].get()},
                                    {radii_[blend_left].get(), radii_[blend_right].get()},
                                    &def_curve(),
                                    loft_.get(),
                                    convex_,
                                    mirrored_,
                                    among_slices(slice.v)};
  // On an envelope the circle depends on the rate of the radius and the velocity of the centre, so
  // it needs one derivative more than the level of the slice.
  int const ahead = envelope_ ? 1 : 0;
  // Points towards the middle of the range, so that the second attempt starts inside it. Before a
  // range has been set, the range of the spine stands in.
  double const inwards = (v_range().empty() ? spine_range() : v_range()).mid_pt() - slice.v;
  if (!solve_slice(definition, slice, side, neighbour, ahead) &&
      !solve_from_beside(definition, slice, inwards, side, ahead))
    slice.level = -1;
  if (slice.made() && slice.level + ahead > 0 && is_pinched(slice)) take_rates_from_beside(definition, slice, ahead);
  for (blend_surface_side const each : both_blend_sides) {
    if (beside_[each]) slice.svec[each] = SVEC(beside_[each].get());
  }
}

// With a guess the slice is sought from it, which keeps a walk on the same solution. Without one
// it is taken from find_slice. Either way a failure comes back as a slice whose made() is false,
// not as an error.
v_bl_contacts var_blend_spl_sur::eval_springs(double v, int level, v_bl_contacts const* guess) const {
  v_bl_contacts slice;
  slice.v = v;
  slice.level = std::clamp(level, 0, 2);
  if (guess) {
    seek_slice(slice, 0, guess);
    return slice;
  }
  if (v_bl_contacts const* const found = find_slice(v, slice.level)) return *found;
  slice.level = -1;
  return slice;
}

v_bl_contacts var_blend_spl_sur::eval_section(double v, int level, int side) const {
  v_bl_contacts const* const found = find_slice(v, std::clamp(level, 0, 2), side);
  if (found) return *found;
  v_bl_contacts failed;
  failed.v = v;
  return failed;
}

bool var_blend_spl_sur::raise_level(v_bl_contacts& slice, int level) const {
  // The slice serves as its own guess if it was made. A failed attempt overwrites it, so a caller
  // that still needs the lower level must keep a copy.
  if (slice.level < level) slice = eval_springs(slice.v, level, slice.made() ? &slice : nullptr);
  return slice.made();
}

// Finds the slice whose contact on one side lies on another curve. Each round takes the nearest
// parameter on that curve, replaces both curves by their tangents there and moves v to where the
// two lines come closest.
v_bl_contacts var_blend_spl_sur::int_spring_curve(blend_surface_side side, curve const& other,
                                                  v_bl_contacts const* guess) const {
  constexpr int max_iterations = 40;
  double const start = guess ? guess->v : (v_range().empty() ? spine_range() : v_range()).mid_pt();
  v_bl_contacts slice = eval_springs(start, 1, guess);
  opt_ref<double const> near = NULL_REF;
  double t = 0.0;
  for (int i = 0; i < max_iterations && slice.made(); ++i) {
    t = other.param(slice.contact[side].P, near);
    // The last parameter guides the next search, so that on a curve that comes near twice the foot
    // does not change branches.
    near = t;
    QELvector tangent;
    QELposition const foot = other.evaluate(t, std::span(&tangent, 1));
    QELvector const& along = slice.contact[side].d[0];
    // To the nearest points of the two tangents.
    QELvector const gap = foot - slice.contact[side].P;
    double const aa = along.len_sq(), ab = dot(along, tangent), bb = tangent.len_sq();
    double const determinant = aa * bb - ab * ab;
    // The determinant is aa · bb times the squared sine of the angle between the tangents, so
    // nearly parallel ones end the search before the division. Written as a negation, the test
    // also stops on a value that is not a number.
    if (!(determinant > QELresnor * QELresnor * aa * bb)) break;
    // With along = (2, 0, 0), tangent = (0, 1, 0) and gap = (1, 3, 0), the determinant is 4 and
    // the step 2 · 1 / 4 = 0.5, which moves the contact by 1, the part of the gap that lies along
    // it.
    double const step = (dot(gap, along) * bb - dot(gap, tangent) * ab) / determinant;
    if (std::abs(step) * std::sqrt(aa) < QELresmch) return slice;
    slice = eval_springs(slice.v + step, 1, &slice);
  }
  // Reached with parallel tangents or after the last round as well. The slice still counts if its
  // contact is already on the curve.
  if (slice.made() && other.test_point_tol(slice.contact[side].P)) return slice;
  slice.level = -1;
  return slice;
}

bool var_blend_spl_sur::blend_too_big(v_bl_contacts const& slice) const {
  if (!has_section(slice)) return true;
  for (blend_surface_side const side : both_blend_sides) {
    // A fixed distance has no radius to compare, and a support that is not a surface has no
    // curvature.
    if (radius_law().type() == VAR_RAD_FIXED_DISTANCE || support(side).type() != blend_support_surface) continue;
    surf_princurv const bend = support(side).get_surface()->eval_prin_curv(slice.svec[side].uv());
    auto const passes_through = [&](double radius, double curvature) {
      // Offsetting a support by the radius passes its centre of curvature when 1 + radius ·
      // curvature turns negative. On a convex blend of radius 3 a curvature of 0.5 gives 1 - 1.5 =
      // -0.5, which is too big, while radius 1 gives 0.5 and fits.
      return 1.0 + (convex_ ? -radius : radius) * curvature < -QELresnor;
    };
    // The radius of an elliptical section varies along it, so its value at the contact is compared
    // with the curvature of the support in the direction in which the section leaves. A ball is
    // tested against both principal curvatures.
    if (radius_law().type() == VAR_RAD_ELLIPTICAL) {
      section_point const end = eval_across(slice, side == blend_left ? 0.0 : 1.0);
      if (passes_through(radius_of_section(end), bend.along(end.Su))) return true;
    } else if (std::ranges::any_of(bend.curvature, std::bind_front(passes_through, slice.radius[side]))) {
      return true;
    }
  }
  return folded(slice.v);
}

// Sections from the left contact to the right one turn with them.
std::vector<double> var_blend_spl_sur::ridges(QELinterval const& within, double least_angle) const {
  constexpr int stations = 32;
  constexpr double beside = 1e-6;  // of the range, as is this
  constexpr double at_an_end = 1e-4;
  double const narrowest = 10.0 * QELresabs;  // of the pieces on both sides
  constexpr double on_the_line = 1e-10;       // in the parameters of the support
  if (is_circular() || !within.finite()) return {};

  auto const normal_at = [&](double u, double v) {
    QELvector along[derivatives_up_to(1)];
    evaluate_exact({u, v}, 1, along, 0, 0);
    return cross(along[0], along[1]);
  };
  auto const turns_at = [&](double v) {
    double const step = beside * within.length();
    return std::ranges::any_of(std::array{0.0, 0.5, 1.0}, [&](double u) {
      QELvector const below = normal_at(u, v - step), above = normal_at(u, v + step);
      // The normals are not of unit length, so both lengths are on the right and the sine of the
      // angle is what is compared.
      return cross(below, above).len() > least_angle * below.len() * above.len();
    });
  };

  std::vector<double> found;
  for (blend_surface_side const side : both_blend_sides) {
    surface const* const on = support(side).get_surface();
    for (int const direction : {u_direction, v_direction}) {
      if (!on) continue;
      for (double const joint : on->discontinuities(direction, 2)) {
        auto const beyond_joint = [&](double v) {
          double const at = slice_at(v, 0).svec[side].uv()[direction];
          // On a closed support the contact is first moved by whole periods to the turn nearest
          // the joint. With a period of 10 and a joint at 9.5, a contact at 0.2 counts as 10.2 and
          // lies 0.7 beyond it.
          return nearest_periodic(at, on->natural_period(direction), joint) - joint;
        };
        double last_v = within.start_pt(), last = beyond_joint(last_v);
        for (int i = 1; i <= stations; ++i) {
          double const v = within.interpolate(double(i) / stations), now = beyond_joint(v);
          if (last * now < 0.0) found.push_back(bracketed_root(beyond_joint, last_v, last, v, now, on_the_line));
          last_v = v;
          last = now;
        }
      }
    }
  }
  std::erase_if(found, [&](double v) {
    double const speed = std::max(def_curve().eval_deriv(v).len(), QELresmch);
    // The negative tolerance shrinks the range. At a length of 50 at least 0.005 is left out at
    // each end, and more where the defining curve is so slow that this would be too short a
    // distance.
    return !within.contains(v, -std::max(at_an_end * within.length(), narrowest / speed)) || !turns_at(v);
  });
  // Roots are gathered by side, direction and joint, so they are not yet in order of v.
  std::ranges::sort(found);
  return found;
}

// last_before_ridge knows a ridge by an end that the legal range and the v range share exactly, so
// both are taken from the same part.
void var_blend_spl_sur::keep_between_ridges(QELinterval const& part) {
  set_legal_range(legal_range() & part);
  own_range_ &= part;
  set_v_range(part.start_pt(), part.end_pt());
  reset_approximations();
}

// Only there is it certain on which side of the ridge a contact is. The section of a ball hides a ridge.
std::optional<double> var_blend_spl_sur::last_before_ridge(double v) const {
  constexpr double clear_share = 1e-6;
  QELinterval const &range = v_range(), &legal = legal_range();
  if (is_circular() || !range.finite() || legal.infinite()) return std::nullopt;
  double const clear = clear_share * range.length();
  double const first = range.start_pt() + clear, last = range.end_pt() - clear;
  // A place short of the end by a millionth of the range is used instead of the end: on [0, 10]
  // that is 1e-5. An end that is not also the end of the legal range is no ridge, and slices
  // beyond it are solved as usual.
  if (v < first && legal.bounded_below() && legal.start_pt() == range.start_pt()) return first;
  if (v > last && legal.bounded_above() && legal.end_pt() == range.end_pt()) return last;
  return std::nullopt;
}

// ---- Sections

std::unique_ptr<section_curve const> var_blend_spl_sur::make_section(v_bl_contacts const& slice) const {
  if (is_circular()) {
    ball_circle const circle = circle_of(slice, envelope_, convex_ != mirrored_ ? 1.0 : -1.0);
    // Without derivatives, the slice has only the direction of the defining curve. While the ball stands still, that of
    // its derivative is noise.
    constexpr double still = 1e-5;
    bool const moves = slice.level > 0 && slice.spine.d[0].len() > still * slice.along.len();
    if (!envelope_ && moves && lies_along(circle.axis.value, slice.spine.d[0])) return nullptr;
    return std::make_unique<section_arc>(circle);
  }
  section_frame const frame(slice);
  bool const ellipse = radius_law().type() == VAR_RAD_ELLIPTICAL;
  switch (section_.form()) {
    case shape_chamfer: return make_section_line(frame);
    case shape_rounded_chamfer:
      return make_rounded_chamfer(frame, section_.left_value(), section_.right_value(), slice.along);
    case shape_thumbweights: return make_thumbweight_section(frame, section_.left_value(), section_.right_value());
    case shape_circular:
    case shape_elliptical:
      // With a fixed distance there is no radius to bend the section, so the round shapes become a
      // straight line.
      if (radius_law().type() == VAR_RAD_FIXED_DISTANCE) return make_section_line(frame);
      return make_section_conic(frame, ellipse);
    default: sys_error(VRBLN_BAD_SLICE);  // The shape of a curvature-continuous section is not defined.
  }
}

// Raises an error where there is no section, so callers that can go on without one have to ask
// has_section first, as march does.
section_point var_blend_spl_sur::eval_across(v_bl_contacts const& slice, double u) const {
  std::unique_ptr<section_curve const> const section = slice.made() ? make_section(slice) : nullptr;
  if (!section) sys_error(VRBLN_BAD_SLICE);
  return section->at(u);
}

// The pieces of a rounded chamfer are reported as joints from the second derivative on, so a
// request for order 1 finds none.
std::vector<double> var_blend_spl_sur::section_discontinuities(int order) const {
  if (order < 2 || section_.form() != shape_rounded_chamfer) return {};
  return rounded_chamfer_joints(section_.left_value(), section_.right_value());
}

// An empty section stands for failure, and cubic_bspline_srf turns it away because it has fewer
// than two points.
ratBez_section var_blend_spl_sur::get_section(v_bl_contacts const& slice) const {
  std::unique_ptr<section_curve const> const section = slice.made() ? make_section(slice) : nullptr;
  return section ? section->bezier() : ratBez_section();
}

bs3_curve_ptr var_blend_spl_sur::make_cross_curve(v_bl_contacts const& slice) const {
  constexpr int common_degree = 4;
  // Coinciding contacts leave no curve to build.
  if (!slice.made() || slice.left_pt() == slice.right_pt()) return nullptr;
  std::unique_ptr<section_curve const> const section = make_section(slice);
  if (!section) return nullptr;
  bs3_curve_ptr whole;
  for (ratBez_section const& piece : section->beziers()) {
    int const degree = piece.size() - 1;
    // These knots repeat each end as often as the degree, not once more: a piece of three points
    // has degree 2 and knots 0, 0, 1, 1.
    std::vector<double> knots(degree, 0.0);
    knots.insert(knots.end(), degree, 1.0);
    bs3_curve_ptr next =
        bs3_curve_from_ctrlpts(degree, /*closed=*/false, /*periodic=*/false, piece.points, piece.weights, knots);
    // Pieces may differ in degree and in having weights. They are brought to one form before they
    // are appended to each other.
    next->elevate_degree(common_degree);
    next->make_rational();
    if (whole) {
      whole->append(std::move(*next));
    } else {
      whole = std::move(next);
    }
  }
  return whole;
}

// An envelope needs a third derivative of its centre for a second one of its own, which spline supports give slowly.
int var_blend_spl_sur::exact_order() const {
  bool const parametric = std::ranges::any_of(both_blend_sides, [this](blend_surface_side side) {
    surface const* const geometry = support(side).get_surface();
    return geometry && geometry->parametric();
  });
  return envelope_ && parametric ? 1 : 2;
}

// ---- Inversion

// On an envelope the normal runs from the centre at the ball's own slant.
std::optional<double> var_blend_spl_sur::v_of_ball_under(QELposition const& point, double guess,
                                                         QELinterval const& within) const {
  constexpr int max_iterations = 20;
  double v = within.clamp(guess);
  double const longest = 0.25 * v_range().length();
  for (int i = 0; i < max_iterations; ++i) {
    v_bl_contacts const* const slice = find_slice(v, 1);
    if (!slice) return std::nullopt;
    QELvector const arm = point - slice->centre(), &velocity = slice->spine.d[0], &acceleration = slice->spine.d[1];
    double const reach = arm.len();
    if (reach < QELresmch) return std::nullopt;
    double const slope = envelope_ ? slice->radius_rate[blend_left][0] : 0.0;
    double const bend = envelope_ ? slice->radius_rate[blend_left][1] : 0.0;
    double const off = dot(arm, velocity) + slope * reach;
    // This is the derivative of off by v, where the arm changes by minus the velocity.
    double const stiffness =
        dot(arm, acceleration) - velocity.len_sq() + bend * reach - slope * dot(arm, velocity) / reach;
    // The stiffness is normally near -speed². On a path of radius 5 run by its angle, a point at
    // the centre of that circle gives 25 - 25 = 0: each v is equally near, and a step would be
    // meaningless.
    if (!(stiffness < -0.01 * velocity.len_sq())) return std::nullopt;
    double const step = std::clamp(-off / stiffness, -longest, longest);
    double const next = within.clamp(v + step);
    // Measured after clamping, so a search pushed against an end of the range stops there and
    // returns that end. Callers have to decide whether it is a true foot.
    double const moved = std::abs(next - v) * velocity.len();
    if (moved < settled_foot) return v;  // Its slice is at hand.
    if (moved < last_foot_step) return next;
    v = next;
  }
  return std::nullopt;
}

QELpar_pos var_blend_spl_sur::relax_to_foot(QELposition const& point, QELpar_pos const& guess,
                                            QELpar_box const& bounds) const {
  if (!envelope_) return blend_spl_sur::relax_to_foot(point, guess, bounds);
  std::optional<double> const known = v_of_ball_under(point, guess.v, bounds.v_range());
  if (known) {
    QELpar_pos const foot(section_at(*known, 1).u_towards(point, u_range().clamp(guess.u)), *known);
    // A foot outside the range in u is not clamped, since the nearest point within the bounds may
    // then lie at another v. The general search takes over.
    if (bounds.u_range() >> foot.u) return bounds.clamp(foot);
  }
  return blend_spl_sur::relax_to_foot(point, bounds.clamp(guess), bounds);
}

QELpar_pos var_blend_spl_sur::estimate_param(QELposition const& point, QELpar_box const& within) const {
  bool const ring = v_closure() == PERIODIC;
  double const turn = def_curve().natural_period();
  QELinterval const& along = within.v_range();
  double const near = reduce_to_range(along, turn, def_curve().foot_param(point));
  // On a ring the search may run across the seam, so it gets no bounds, and the result is brought
  // back afterwards: with a period of 10 and a range of [0, 10], 10.3 becomes 0.3.
  if (std::optional<double> found = v_of_ball_under(point, near, ring ? QELinterval(interval_infinite) : along)) {
    if (ring) found = reduce_to_range(along, turn, *found);
    section_curve const& section = section_at(*found, 1);
    QELpar_pos const foot(section.u_towards(point, within.u_range().mid_pt()), *found);
    // At an end of the range the true foot may be far away.
    bool const sure = along.contains(*found, -QELresnor) || distance(section.at(foot.u).P, point) < QELresfit;
    // A foot slightly off the strip is still good enough to clamp. On a range of [0, 1] in u, 1.2
    // becomes 1, while 1.4 is left to the general search.
    if (sure && within.u_range().contains(foot.u, near_the_strip)) return within.clamp(foot);
  }
  return blend_spl_sur::estimate_param(point, within);
}

// ---- Supports

std::unique_ptr<bs2_curve_def> var_blend_spl_sur::fit_spring(blend_surface_side side) const {
  surface const& on = *support(side).get_surface();
  // The turns of a closed support are counted from one station to the next.
  std::vector<QELpar_pos> stations;
  auto const uv_near = [&](v_bl_contacts const& slice, QELpar_pos const& reference) {
    QELpar_pos uv = slice.svec[side].uv();
    for (int const d : {u_direction, v_direction}) uv[d] = nearest_periodic(uv[d], on.natural_period(d), reference[d]);
    return uv;
  };
  for (int i = 0; i <= spring_stations; ++i) {
    v_bl_contacts const& slice = slice_at(v_range().interpolate(double(i) / spring_stations), 0);
    // The first station is its own reference, and each later one follows its predecessor. With a
    // period of 10, a contact at 9.8 followed by one at 0.1 is stored as 10.1.
    stations.push_back(uv_near(slice, stations.empty() ? slice.svec[side].uv() : stations.back()));
  }

  bspline_fit_request request;
  request.width = 2;
  request.seeds = {v_range().start_pt(), v_range().mid_pt(), v_range().end_pt()};
  request.breaks = discontinuities(v_direction, 1);
  request.tolerance = QELresfit;
  request.max_spans = most_spring_spans;
  request.sample = [&](double v, int v_side, double* rows) {
    double const place = spring_stations * (v - v_range().start_pt()) / v_range().length();
    v_bl_contacts const& slice = slice_at(v, 1, v_side);
    // The nearest station tells the turn: halfway along the range that is station 12 of 24.
    QELpar_pos const uv = uv_near(slice, stations[std::clamp(int(std::lround(place)), 0, spring_stations)]);
    double const values[] = {uv.u, uv.v, slice.uv_rate[side].du, slice.uv_rate[side].dv};
    std::ranges::copy(values, rows);
  };
  request.distance = [&](double const* exact, double const* fitted) {
    surface_derivs const at = on.eval_derivs({exact[0], exact[1]}, 1);
    // An error in the parameters is turned into a distance on the support by its tangents, so that
    // the tolerance holds in space however the surface is parametrised.
    return ((fitted[0] - exact[0]) * at.Su() + (fitted[1] - exact[1]) * at.Sv()).len();
  };
  auto path = std::make_unique<bs2_curve_def>(fit_bspline(request));
  path->set_form(v_closure());
  return path;
}

void var_blend_spl_sur::calculate_support_pcurves(list_of_contacts const& slices) {
  if (slices.count() < 2) return;
  // The range must be set first, because fit_spring takes its stations and seeds from it.
  set_v_range(slices.first()->v, slices.end()->v);
  for (blend_surface_side const side : both_blend_sides) {
    surface const* const geometry = support(side).get_surface();
    set_support_pcurve(side, geometry && geometry->parametric() ? fit_spring(side) : nullptr);
  }
}

void var_blend_spl_sur::set_support_pcurve(blend_surface_side side, std::unique_ptr<bs2_curve_def> spring) {
  blend_support fitted = support(side);
  fitted.set_bs2_curve(std::move(spring));
  set_support(side, std::move(fitted));
}

// Enlarges a parametric support so that it reaches the contacts along the given stretch. Places
// where no slice can be found are passed over, and a support that is already large enough is left
// alone.
void var_blend_spl_sur::extend_blend_support(blend_surface_side side, QELinterval const& along) {
  surface const* const geometry = support(side).get_surface();
  if (!geometry || !geometry->parametric() || !along.finite() || along.empty()) return;
  QELpar_box wanted = geometry->param_range();
  for (int i = 0; i <= spring_stations; ++i) {
    v_bl_contacts const* const slice = find_slice(along.interpolate(double(i) / spring_stations), 0);
    if (slice) wanted |= slice->svec[side].uv();
  }
  // Much farther out a spline is no longer like itself, and a ball that touches it there has gone astray.
  QELpar_box const held = geometry->param_range();
  for (int const d : {u_direction, v_direction}) {
    // At most half the length is added at each end: a range of [0, 10] can grow to [-5, 15], and a
    // contact at 18 is then not reached.
    wanted.range(d) &= enlarge_interval(held.range(d), farthest_growth * held.range(d).length());
  }
  if (held >> wanted) return;
  std::unique_ptr<surface> const grown = geometry->deep_copy();
  extend_surface(*grown, wanted);
  blend_support extended(*grown, support(side).get_bs2_curve());
  // The new support is built from surface and curve alone, so the mark of a holdline has to be
  // carried over.
  extended.set_has_holdline(support(side).has_holdline());
  // The old support is stored before it is replaced, as support(side) gives the new one
  // afterwards.
  outgrown_.push_back(support(side));
  set_support(side, std::move(extended));
}

// ---- Marching

bool march(var_blend_spl_sur const& blend, double tol, list_of_contacts& slices) {
  constexpr int max_slices = 4000;
  if (slices.count() < 2) return false;
  // Half way, the gap between the surface and the cubics through two slices.
  auto const middle_gap = [&](v_bl_contacts const& a, v_bl_contacts const& b, v_bl_contacts const& middle) {
    double worst = 0.0;
    for (double const u : {0.0, 0.5, 1.0}) {
      section_point const from = blend.eval_across(a, u), to = blend.eval_across(b, u);
      // The middle of a cubic with given ends and slopes is the mean of the ends plus an eighth of
      // the interval times the difference of the slopes. For ends at 0, slopes 1 and -1 and an
      // interval of 2 that is 0.5.
      QELposition const guess = from.P + 0.5 * (to.P - from.P) + 0.125 * (b.v - a.v) * (from.Sv - to.Sv);
      worst = std::max(worst, distance(blend.eval_across(middle, u).P, guess));
    }
    return worst;
  };
  double const shortest = QELresnor + 1e-6 * (slices.end()->v - slices.first()->v);
  for (v_bl_contacts& slice : slices.slices()) {
    // The cubics need Sv, so each slice must have a first derivative before the walk begins.
    if ((slice.level < 1 && !blend.raise_level(slice, 1)) || !blend.has_section(slice)) return false;
  }
  std::list<v_bl_contacts>& all = slices.slices();
  for (auto next = std::next(all.begin()); next != all.end();) {
    auto const here = std::prev(next);
    if (slices.count() > max_slices) return false;
    v_bl_contacts middle = blend.eval_springs(0.5 * (here->v + next->v), 1, &*here);
    if (!blend.has_section(middle)) return false;
    // When the gap is small enough the middle slice is dropped and the walk moves on. The negation
    // makes a gap that is not a number count as too large.
    if (!(middle_gap(*here, *next, middle) > tol)) {
      ++next;
    } else if (next->v - here->v <= shortest) {
      return false;  // The ball has jumped.
    } else {
      // next now stands at the middle slice, so the left half is tested before the right one.
      next = all.insert(next, std::move(middle));
    }
  }
  return true;
}

// Joins sections into a surface that is cubic in v and has their own degree across. There must be
// a parameter for each section, at least two sections, and the same number of points in each, or
// the result is null.
std::unique_ptr<bs3_surf_def> cubic_bspline_srf(std::span<ratBez_section const> sections,
                                                std::span<double const> params) {
  constexpr int width = 4;
  if (sections.size() < 2 || sections.size() != params.size() || sections[0].size() < 2) return nullptr;
  std::vector<double> values, rates;
  for (ratBez_section const& section : sections) {
    if (section.size() != sections[0].size()) return nullptr;
    for (int i = 0; i < section.size(); ++i) {
      double const weight = section.weights[i], weight_rate = section.weight_rates[i];
      QELvector const point = section.points[i].from_origin();
      // Points are multiplied by their weights before interpolation, so the rates follow the
      // product rule. A coordinate 3 with rate 1 and a weight 2 with rate 0.5 gives the value 6
      // and the rate 0.5 · 3 + 2 · 1 = 3.5.
      QELvector const scaled = weight * point, rate = weight_rate * point + weight * section.point_rates[i];
      values.insert(values.end(), {scaled.x(), scaled.y(), scaled.z(), weight});
      rates.insert(rates.end(), {rate.x(), rate.y(), rate.z(), weight_rate});
    }
  }
  int const degree = sections[0].size() - 1;
  std::vector<double> knots(degree + 1, 0.0);
  knots.insert(knots.end(), degree + 1, 1.0);
  // A whole section is interpolated as one long point: three control points of four numbers each
  // make a width of 12.
  return std::make_unique<bs3_surf_def>(spline_v, hermite_bspline(width * (degree + 1), params, values, rates), degree,
                                        std::move(knots), true);
}

}  // namespace qel
