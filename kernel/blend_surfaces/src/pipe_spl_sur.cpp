/*
 * A tube of constant radius round a spine, or a strip of one, as a surface: v is the spine's
 * parameter and u the angle round the section, scaled by `angle_per_u_`. The constructors lay down
 * a curve of directions that marks angle zero along the spine. `evaluate_exact` builds the
 * section's frame from the spine's tangent and that direction, and `u_towards` undoes it, so the
 * two must agree on axes and signs. Finding parameters thus comes down to finding a foot on the
 * spine and reading off the angle.
 */
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"

#include "kernel/base/maths.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/blend_surfaces/jet.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"

namespace qel {

namespace {

subtype_registration const registration("pipesur", &pipe_spl_sur::restore);

constexpr int least_stations = 16;
constexpr int most_stations = 1024;
constexpr double greatest_turn = 0.15;  // of the spine between stations
constexpr double strip_margin = 0.01;   // radians beyond each boundary curve
constexpr int search_samples = 32;

// Evenly spaced parameters, close enough for a frame to be carried from each to the next.
std::vector<double> stations_along(curve const& spine, QELinterval const& range) {
  // Starts again with twice as many steps until no two neighbouring tangents differ by more than
  // the limit, or the cap is reached. On a full circle 16 steps differ by 0.39, 32 by 0.196 and 64
  // by 0.098, so 64 steps are used, with 65 stations.
  for (int count = least_stations;; count *= 2) {
    std::vector<double> stations{range.start_pt()};
    QELunit_vector before = spine.eval_direction(range.start_pt());
    double turn = 0.0;
    for (int i = 1; i <= count; ++i) {
      stations.push_back(range.interpolate(static_cast<double>(i) / count));
      QELunit_vector const tangent = spine.eval_direction(stations.back());
      turn = std::max(turn, (tangent - std::exchange(before, tangent)).len());
    }
    if (turn <= greatest_turn || count >= most_stations) return stations;
  }
}

std::shared_ptr<bs3_curve_def const> curve_of_directions(std::vector<double> const& stations,
                                                         std::vector<QELvector> directions, bool periodic) {
  // Makes the ends agree exactly, so that rounding leaves no gap in the periodic fit.
  if (periodic) directions.back() = directions.front();
  std::vector<double> rows;
  for (QELvector const& direction : directions) rows.insert(rows.end(), {direction.x(), direction.y(), direction.z()});
  return std::make_shared<bs3_curve_def>(interpolating_bspline(3, stations, rows, {}, {}, periodic),
                                         periodic ? PERIODIC : OPEN);
}

// A direction carried along without twisting; round a ring, with the least twist that closes it.
std::vector<QELvector> carried_directions(curve const& spine, std::vector<double> const& stations) {
  std::vector<QELunit_vector> tangents;
  for (double const v : stations) tangents.push_back(spine.eval_direction(v));
  std::vector<QELvector> directions{any_perpendicular(tangents.front())};
  for (std::size_t i = 1; i < stations.size(); ++i) {
    // Taking away the part along the new tangent turns the direction no more than the spine itself
    // turns. The short steps between stations keep what is left well away from zero.
    directions.push_back(normalise(perpendicular_part(directions.back(), tangents[i])));
  }
  if (!spine.periodic()) return directions;
  // Once round a ring, the carried direction need not meet the first one. The gap is brought to at
  // most half a turn either way, which is the least twist that closes it.
  double const twist =
      nearest_periodic(angle_between(directions.back(), directions.front(), tangents.front()), QEL_TWO_PI, 0.0);
  for (std::size_t i = 1; i < stations.size(); ++i) {
    // The first station gets none of the twist and the last all of it. A gap of 0.8 over 64 steps
    // adds 0.0125 at each.
    double const angle = twist * static_cast<double>(i) / static_cast<double>(stations.size() - 1);
    directions[i] = std::cos(angle) * directions[i] + std::sin(angle) * cross(tangents[i], directions[i]);
  }
  return directions;
}

}  // namespace

pipe_spl_sur::pipe_spl_sur(double radius, curve const& spine, curve const& left, curve const& right,
                           bs2_curve_ptr& left_pcur, bs2_curve_ptr& right_pcur)
    : radius_(radius) {
  set_spine(spine, spine.param_range());
  std::vector<double> const stations = stations_along(spine, v_range());
  std::vector<QELvector> directions;
  for (double const v : stations) {
    QELposition const centre = spine.eval_position(v);
    // Angle zero points from the spine to the nearest place on the left curve, so that curve lies
    // near u = 0.
    directions.push_back(normalise(left.eval_position(left.param(centre)) - centre));
  }
  zero_direction_ = curve_of_directions(stations, std::move(directions), spine.periodic());

  // A full turn for the time being, with u = 0 a quarter turn from its start. `image_of` works on
  // a copy of this surface, so spine, directions and a range must be set before it is called. The
  // range is then cut down to what the two images cover.
  set_u_range({-QEL_HALF_PI, 3.0 * QEL_HALF_PI});
  left_pcur = image_of(left);
  right_pcur = image_of(right);
  set_u_range(
      enlarge_interval((bs2_curve_box(left_pcur.get()) | bs2_curve_box(right_pcur.get())).u_range(), strip_margin));
}

// The whole tube: u runs from 0 to 1 for one turn, so u = 0.25 is a quarter of the way round.
pipe_spl_sur::pipe_spl_sur(double radius, curve const& spine) : radius_(radius), angle_per_u_(QEL_TWO_PI) {
  set_spine(spine, spine.param_range());
  std::vector<double> const stations = stations_along(spine, v_range());
  zero_direction_ = curve_of_directions(stations, carried_directions(spine, stations), spine.periodic());
  set_u_range({0.0, 1.0});
  set_form(u_direction, PERIODIC);
}

void pipe_spl_sur::set_spine(curve const& spine, QELinterval const& range) {
  // A negative radius is allowed and turns the section the other way; zero, or a value that is not
  // a number, is refused.
  if (!(std::abs(radius_) > 0.0)) sys_error(BLEND_SURFACE_BAD_RADIUS);
  if (!range.finite() || range.length() <= 0.0) sys_error(BLEND_SURFACE_UNDEFINED);
  spine_ = spine.make_copy();
  set_v_range(range);
  set_form(v_direction, spine.periodic() ? PERIODIC : OPEN);
}

bs2_curve_ptr pipe_spl_sur::image_of(curve const& on_tube) const {
  QELinterval const along = on_tube.param_range();
  QELposition const start = on_tube.eval_position(along.start_pt());
  // On a periodic spine the parameter may come back a period away, so it is moved next to the
  // start of the v range before it is used as the starting guess.
  double const v = nearest_periodic(spine_->param(start), period(v_direction), v_range().start_pt());
  return construct_bs2_curve(on_tube, along, spline(copy()), 0.0, QELpar_pos(u_towards(start, v), v));
}

std::size_t pipe_spl_sur::size() const {
  return sizeof(*this) + common_size() + spine_->size() + bs3_curve_size(zero_direction_.get());
}

use_handle<spl_sur> pipe_spl_sur::copy() const { return new pipe_spl_sur(*this); }

// The sections turn with the tangent, so the tube is one order less smooth than its spine.
std::vector<double> pipe_spl_sur::discontinuities(int direction, int order) const {
  return direction == v_direction ? spine_->discontinuities(order + 1) : std::vector<double>();
}

QELposition pipe_spl_sur::evaluate_exact(QELpar_pos const& uv, int order, QELvector* derivatives, int,
                                         int v_side) const {
  QELvector along[3];
  QELvector zero[2];
  // The tangent is itself a derivative, so the spine is evaluated one order higher than the
  // surface. The arrays allow for orders up to 2.
  QELposition const centre = spine_->evaluate(uv.v, std::span(along, order + 1), v_side);
  QELvector const rough = zero_direction_->evaluate(uv.v, std::span(zero, order), v_side).from_origin();
  vector_jet const tangent = unit({along[0], along[1], along[2]});
  // Between stations the fitted direction is neither quite of unit length nor quite at right
  // angles to the spine. Both are put right here, with the derivatives along v carried through.
  vector_jet const aside = unit(cross(tangent, {rough, zero[0], zero[1]}));
  vector_jet const x_axis = std::abs(radius_) * cross(aside, tangent);
  // Only this axis takes the radius's sign. With radius -2, a quarter turn leads to where radius 2
  // has three quarters: the points are the same, but u runs backwards and the surface's normal is
  // reversed.
  vector_jet const y_axis = radius_ * aside;

  double const cosine = std::cos(angle_per_u_ * uv.u);
  double const sine = std::sin(angle_per_u_ * uv.u);
  vector_jet const radial = cosine * x_axis + sine * y_axis;
  vector_jet const round = angle_per_u_ * (cosine * y_axis - sine * x_axis);
  // The order is Su, Sv, Suu, Suv, Svv. Just the first two are copied for order 1, and all five
  // for order 2.
  QELvector const all[] = {round.value, along[0] + radial.first, -angle_per_u_ * angle_per_u_ * radial.value,
                           round.first, along[1] + radial.second};
  std::copy_n(all, derivatives_up_to(order), derivatives);
  return centre + radial.value;
}

double pipe_spl_sur::u_towards(QELposition const& point, double v) const {
  QELvector tangent[1];
  QELvector const radial = point - spine_->evaluate(v, tangent);
  QELunit_vector const aside = normalise(cross(tangent[0], zero_direction_->position(v).from_origin()));
  double const angle = std::atan2(dot(radial, aside), dot(radial, cross(aside, normalise(tangent[0]))));
  // The sign undoes the reversal by a negative radius, and the whole turns are chosen to come
  // nearest the middle of the range. For a range of 0 to 1, an angle of -π/2 becomes 3π/2 and so u
  // = 0.75.
  return nearest_periodic(radius_ < 0.0 ? -angle : angle, QEL_TWO_PI, angle_per_u_ * u_range().mid_pt()) / angle_per_u_;
}

// A point of the tube need not be over the nearest point of the spine: inside a bend that is tighter than the tube, it
// is over one that is farther away than its neighbours. So the point at right angles that is next to the guess counts.
double pipe_spl_sur::foot_on_spine(QELposition const& point, double guess) const {
  constexpr int max_iterations = 20;
  constexpr double last_step = 1e-7;  // After this the next would be lost in rounding.
  // How far a place on the spine is from being one radius away from the point.
  auto const miss = [&](double v) { return std::fabs(distance(point, spine_->eval_position(v)) - std::fabs(radius_)); };
  double const nearest = spine_->param(point, guess);
  double const least = miss(nearest);
  // The nearest place is right if it is a radius away. Otherwise Newton's method looks from the
  // guess for a place at right angles, which is taken only if it misses the radius by less.
  if (least <= QELresabs) return nearest;
  double v = guess;
  for (int i = 0; i < max_iterations; ++i) {
    QELvector along[2];
    QELvector const radial = point - spine_->evaluate(v, along);
    double const step = dot(radial, along[0]) / (along[0].len_sq() - dot(radial, along[1]));
    // The divisor vanishes where the point is at the spine's centre of curvature; the nearest
    // place then has to do.
    if (!std::isfinite(step)) break;
    v += step;
    if (std::fabs(step) * along[0].len() <= last_step) return miss(v) < least ? v : nearest;
  }
  return nearest;
}

// The normals of a tube pass through its spine, so only a foot on the edge of a strip needs a search on the surface.
// Where the spine bends sharply, the way from one foot to the next may lead whole turns past a strip.
QELpar_pos pipe_spl_sur::relax_to_foot(QELposition const& point, QELpar_pos const& guess,
                                       QELpar_box const& bounds) const {
  double const v = foot_on_spine(point, guess.v), turn = QEL_TWO_PI / angle_per_u_, u = u_towards(point, v);
  // A guess more than a quarter turn outside an open strip is no longer followed; the u nearest
  // the middle of the strip replaces it. Otherwise u stays on the guess's turn, so that it doesn't
  // jump along a march.
  bool const is_lost = form(u_direction) == OPEN && !(enlarge_interval(u_range(), 0.25 * turn) >> guess.u);
  QELpar_pos const foot(is_lost ? u : nearest_periodic(u, turn, guess.u), v);
  return bounds >> foot ? foot : spl_sur::relax_to_foot(point, bounds.clamp(foot), bounds);
}

QELpar_pos pipe_spl_sur::estimate_param(QELposition const& point, QELpar_box const& within) const {
  QELinterval const& along = within.v_range();
  double v = reduce_to_range(along, spine_->natural_period(), spine_->foot_param(point));
  // The nearest place on the whole spine may lie outside the wanted part, so the nearest of 33
  // even samples within it is taken instead.
  if (!(along >> v)) {
    double least = d3_large_value;
    for (int i = 0; i <= search_samples; ++i) {
      double const sample = along.interpolate(static_cast<double>(i) / search_samples);
      if (double const gap = distance(point, spine_->eval_position(sample)); gap < least) least = gap, v = sample;
    }
  }
  return within.clamp({reduce_to_range(within.u_range(), period(u_direction), u_towards(point, v)), v});
}

void pipe_spl_sur::transform(QELtransf const& transf) {
  spl_sur::transform(transf);
  std::unique_ptr<curve> moved = spine_->make_copy();
  *moved *= transf;
  spine_ = std::move(moved);
  bs3_curve_ptr turned = bs3_curve_copy(zero_direction_.get());
  // Directions are turned but neither moved nor scaled, so just the images of the axes are used.
  // The work is done on a copy, because the curve of directions is shared and const.
  bs3_curve_trans(turned.get(), QELtransf(transf.axis_image(0), transf.axis_image(1), transf.axis_image(2), 1.0, {}));
  zero_direction_ = std::move(turned);
  // A reflection reverses the cross product that gives the frame's second axis. Changing the
  // radius's sign makes up for it, so that each (u, v) still leads to the image of its old point.
  radius_ *= transf.reflect() ? -transf.scaling() : transf.scaling();
}

void pipe_spl_sur::extend(QELpar_box const& wanted) {
  if (form(u_direction) == OPEN && wanted.u_range().finite()) {
    // Each side may grow by 0.45 of the unused turn, so that the strip can't meet itself. A strip
    // of a quarter turn may grow by 0.3375 on either side, to 0.925 of a turn at most.
    double const spare = 0.45 * (QEL_TWO_PI / angle_per_u_ - u_range().length());
    set_u_range((wanted.u_range() & enlarge_interval(u_range(), spare)) | u_range());
  }
  if (form(v_direction) != OPEN || !wanted.v_range().finite() || v_range() >> wanted.v_range()) return;
  std::unique_ptr<curve> longer = spine_->make_copy();
  bs3_curve_ptr directions = bs3_curve_copy(zero_direction_.get());
  QELinterval const target = wanted.v_range() | v_range();
  // The spine may reach less than was asked, and the directions are extended just as far as it
  // got. The new range is what both cover, joined to the old one so that it never shrinks.
  QELinterval const reached = directions->extend(extend_curve(*longer, target) & target) & target;
  spine_ = std::move(longer);
  zero_direction_ = std::move(directions);
  set_v_range(reached | v_range());
}

// `restore` reads these in the same order, so the two have to change together.
void pipe_spl_sur::save_data() const {
  save_common();
  write_real(radius_);
  write_real(angle_per_u_);
  save_curve(spine_.get());
  bs3_curve_save(zero_direction_.get());
}

use_handle<subtype_object> pipe_spl_sur::restore() {
  use_handle<pipe_spl_sur> const pipe(new pipe_spl_sur);
  pipe->restore_common();
  pipe->radius_ = read_real();
  pipe->angle_per_u_ = read_real();
  pipe->spine_ = restore_curve();
  pipe->zero_direction_ = bs3_curve_restore();
  // A negative radius is valid, as `transform` makes one on reflection, so only zero is refused.
  // The angle per u must be positive, since other methods divide by it.
  if (pipe->radius_ == 0.0 || pipe->angle_per_u_ <= 0.0 || !pipe->spine_ || !pipe->zero_direction_) {
    restore_failed("a pipe surface is incomplete");
  }
  return pipe;
}

std::unique_ptr<surface> offset_curve_into_surface(curve const* spine, double radius, off_cur_spine_param& along) {
  // `along` tells which parameter of the result follows the spine. It is set before the checks, so
  // that it also has a value when null is returned.
  along = off_cur_spine_none;
  if (!spine || spine->undefined() || !(radius > 0.0) || spine->param_range().length() <= 0.0) return nullptr;
  // Straight and circular spines give analytic surfaces, which need no fitted directions. With a
  // sine of 0 the cone is a cylinder, whose u runs along the line; on the torus and the pipe the
  // spine is followed by v.
  if (straight const* line = as<straight>(spine)) {
    along = off_cur_spine_u;
    return std::make_unique<cone>(line->root_point, line->direction, radius * any_perpendicular(line->direction), 1.0,
                                  0.0, 1.0, line->param_scale);
  }
  along = off_cur_spine_v;
  if (is_ellipse(spine) && as<ellipse>(*spine).circular()) {
    auto const& circle = as<ellipse>(*spine);
    return std::make_unique<torus>(circle.centre, circle.normal, circle.major_axis_length(), radius,
                                   circle.eval_position(0.0) - circle.centre);
  }
  return std::make_unique<spline>(spline(new pipe_spl_sur(radius, *spine)));
}

}  // namespace qel
