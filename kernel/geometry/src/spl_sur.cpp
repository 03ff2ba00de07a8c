/*
 * Evaluates surfaces whose shape is supplied by a derived class, and keeps a B-spline beside them
 * for first guesses and boxes. Low derivatives come from evaluate_exact, and evaluate builds the
 * higher ones from differences of those. The B-spline is fitted by sampling evaluate when
 * approximation() is first called, then held with its tolerance until a wider range drops it. In
 * exact_spl_sur the held B-spline is the surface itself, so there it must be set before anything
 * is evaluated and must not be dropped.
 */
#include "kernel/geometry/spl_sur.hpp"

#include "kernel/geometry/counted_search.hpp"
#include "kernel/geometry/discontinuity_info.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/geometry/src/curve_on_surface.hpp"
#include "kernel/geometry/src/differences.hpp"
#include "kernel/geometry/src/geometry_support.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/splines/surface_foot.hpp"

namespace qel {

namespace {

// Ties the saved name to the function that reads such a surface back, so the name has to stay as
// it is for saved data to be readable.
subtype_registration const exact_registration("spline_surface", &exact_spl_sur::restore);

constexpr spline_direction both_directions[] = {spline_u, spline_v};

QELpar_pos params_of(int direction, double value, double other_value) {
  return direction == u_direction ? QELpar_pos(value, other_value) : QELpar_pos(other_value, value);
}

// The line is given the surface's own range as its parameter range, so its parameter equals the
// running u or v.
bs2_curve_ptr line_in(int running_direction, QELinterval const& range, double other_value) {
  return bs2_curve_make_line(params_of(running_direction, range.start_pt(), other_value),
                             params_of(running_direction, range.end_pt(), other_value), range);
}

template <class Visit>
void for_grid(QELpar_box const& box, int steps, Visit const& visit) {
  // Both ends are included, so 3 steps visit 16 points and 12 steps visit 169.
  for (int i = 0; i <= steps; ++i) {
    for (int j = 0; j <= steps; ++j) {
      visit(QELpar_pos(box.u_range().interpolate(double(i) / steps), box.v_range().interpolate(double(j) / steps)));
    }
  }
}

}  // namespace

spl_sur::spl_sur() : fitol_(QELresfit) {}

// The copy gets a B-spline of its own, so transforming or extending one surface leaves the other
// as it was.
spl_sur::spl_sur(spl_sur const& other)
    : subtype_object(other),
      range_(other.range_),
      form_{other.form_[0], other.form_[1]},
      approximation_(bs3_surface_copy(other.approximation_.get())),
      fitol_(other.fitol_) {}

spl_sur::~spl_sur() = default;

void spl_sur::set_range(int direction, QELinterval const& range) {
  range_.range(direction) = range;
  // A B-spline that still covers the new range is kept, even if it is now larger. One that falls
  // short is dropped, which ends the life of references that approximation() gave out.
  if (approximation_ && !(approximation_->range(spline_direction(direction)) >> range)) approximation_.reset();
}

void spl_sur::set_form(int direction, closed_forms form) {
  form_[direction] = form == CLOSURE_UNSET ? OPEN : form;
  if (!approximation_) return;
  // A B-spline that reaches past the surface's range does not close at the range's ends, so it is
  // marked open whatever the form of the surface.
  bool const whole = approximation_->range(spline_direction(direction)) == range(direction);
  approximation_->set_form(spline_direction(direction), whole ? form_[direction] : OPEN);
}

bool spl_sur::singular(int direction, double value) const {
  auto const point_at = [&](double fraction) {
    return evaluate(params_of(direction, value, range(1 - direction).interpolate(fraction)), 0, nullptr);
  };
  QELposition const first = point_at(0.0);
  // On a closed line the two ends agree as well, so it is the points inside that show whether the
  // line has shrunk to one point.
  return point_at(0.43) == first && point_at(0.71) == first && point_at(1.0) == first;
}

QELposition spl_sur::evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side, int v_side) const {
  int const sides[] = {u_side, v_side};
  QELpar_pos at = uv;
  for (int const d : {u_direction, v_direction}) {
    if (form_[d] == PERIODIC) at[d] = wrap_into(range(d), at[d], sides[d]);
  }
  // Orders 0 and 1 go straight to evaluate_exact. With an exact order of 2, order 4 has an excess
  // of 2 and the calls step down through 3 to 2, which is exact.
  int const excess = order <= 1 ? 0 : order - exact_order();
  if (excess <= 0) return evaluate_exact(at, order, derivatives, u_side, v_side);
  // This must stay ahead of the differences, because the array near has room only for
  // max_surface_order.
  if (order > max_surface_order) sys_error(SURFACE_BAD_DATA);

  // Differences in u give every derivative of this order but the last.
  QELposition const point = evaluate(at, order - 1, derivatives, u_side, v_side);
  for (int const d : {u_direction, v_direction}) {
    // Across a blend the flat part of a chamfer ends at once. Along it there are only the many knots of fitted curves.
    std::vector<double> const joints = d == u_direction ? discontinuities(d, order - 1) : std::vector<double>();
    difference_rule const rule(range(d), form_[d] == PERIODIC, at[d], sides[d], excess, joints);
    // For order 3, u differences of (2,0), (1,1) and (0,2) give (3,0), (2,1) and (1,2), and a v
    // difference of (0,2) gives (0,3).
    QELvector* const results =
        derivatives + (d == u_direction ? derivative_index(order, 0) : derivative_index(0, order));
    int const source = d == u_direction ? derivative_index(order - 1, 0) : derivative_index(0, order - 1);
    int const count = d == u_direction ? order : 1;
    // The derivatives one order lower at the point itself were written by the call before the
    // loop, so only the shifted points need evaluating.
    for (int k = 0; k < count; ++k) results[k] = rule.own_weight() * derivatives[source + k];
    for (auto const [shift, weight] : rule.terms()) {
      QELpar_pos moved = at;
      moved[d] += shift;
      QELvector near[derivatives_up_to(max_surface_order)];
      evaluate(moved, order - 1, near, u_side, v_side);
      for (int k = 0; k < count; ++k) results[k] += weight * near[source + k];
    }
  }
  return point;
}

QELpar_pos spl_sur::relax_to_foot(QELposition const& point, QELpar_pos const& guess, QELpar_box const& bounds) const {
  // An edge that was made as a line of this surface tells where its points are.
  if (bounds >> guess && distance(evaluate(guess, 0, nullptr), point) <= QELresmch) return guess;
  foot_limits limits(bounds, range_);
  constexpr int near_enough = 16;  // quarters of the range
  // While near_feet_only::any() holds, the search may take fewer strides than the default in
  // foot_limits.
  if (near_feet_only::any()) limits.most_strides = near_enough;
  QELpar_pos uv = guess;
  // The qualified name is needed, as a plain relax_to_foot would find this member function instead
  // of the free one.
  qel::relax_to_foot([this](QELpar_pos const& at, QELvector* d) { return evaluate(at, 2, d); }, point, limits, uv);
  return uv;
}

QELpar_pos spl_sur::estimate_param(QELposition const& point, QELpar_box const& within) const {
  bs3_surf_def const& guide = approximation();
  QELpar_pos best = guide.nearest_param(point);
  // The B-spline may answer a whole period away from the range asked for, so this is put right
  // before testing whether the answer lies within.
  for (int const d : {u_direction, v_direction}) best[d] = reduce_to_range(within.range(d), period(d), best[d]);
  if (within >> best) return best;
  // Clamping can land far from the nearest point of a small range, so 81 grid points are tried
  // against it. Distances are taken to the B-spline, as only a starting guess is wanted.
  best = within.clamp(best);
  double least = distance_sq(guide.position(best), point);
  for_grid(within, 8, [&](QELpar_pos const& uv) {
    if (double const gap = distance_sq(guide.position(uv), point); gap < least) best = uv, least = gap;
  });
  return best;
}

QELbox spl_sur::bound(QELpar_box const& wanted) const {
  if (wanted.empty()) return {};
  QELpar_box asked = wanted;
  bool beyond = false;
  for (int const d : {u_direction, v_direction}) {
    // An unbounded request is cut to the surface's own range, since a grid and a box need finite
    // ends.
    if (!asked.range(d).finite()) asked.range(d) &= range(d);
    beyond = beyond || (form_[d] != PERIODIC && !(range(d) >> asked.range(d)));
  }
  double astray = 0.0;
  QELbox box = rough_approximation(astray).box(asked);
  // Past the ends of an open direction the B-spline says nothing reliable about the surface, so
  // points of the surface itself are added to the box.
  if (beyond) for_grid(asked, 12, [&](QELpar_pos const& uv) { box |= evaluate(uv, 0, nullptr); });
  return enlarge_box(box, astray);
}

bs3_surf_def const& spl_sur::rough_approximation(double& achieved) const {
  // The call must come before fitol_ is read, as a first fit changes it.
  bs3_surf_def const& fitted = approximation();
  achieved = fitol_;
  return fitted;
}

std::unique_ptr<curve> spl_sur::param_line(surface const& owner, int running_direction, double other_value) const {
  bs2_curve_ptr path = line_in(running_direction, range(running_direction), other_value);
  return std::make_unique<intcurve>(make_handle<par_int_cur>(*owner.unsubset(), std::move(path)));
}

bs3_surf_def const& spl_sur::approximation() const {
  // The fit is stored only once it is complete, so after an error the next call tries again. An
  // evaluate_exact that called approximation() would come back here without end, because nothing
  // is held while sampling goes on.
  if (!approximation_) {
    counted_searches_apart const apart;
    if (!is_stretch(u_range()) || !is_stretch(v_range())) sys_error(SURFACE_BAD_RANGE);
    double achieved = 0.0;
    bs3_surface_ptr fitted = make_approximation(achieved);
    if (!fitted) sys_error(SURFACE_UNDEFINED);
    for (spline_direction const d : both_directions) {
      // The form is passed on only where the fit covers exactly the surface's range, the same rule
      // as in set_form.
      if (fitted->range(d) == range(d)) fitted->set_form(d, form_[d]);
    }
    approximation_ = std::move(fitted);
    // Tolerance and B-spline belong together, so they are replaced together.
    fitol_ = achieved;
  }
  return *approximation_;
}

std::unique_ptr<bs3_surf_def> spl_sur::make_approximation(double& achieved) const {
  // Only guesses and boxes come from it, so it may be coarser than a curve's.
  QELbox extent;
  for_grid(range_, 3, [&](QELpar_pos const& uv) { extent |= evaluate(uv, 0, nullptr); });
  // The tolerance is a thousandth of the diagonal of 16 sampled points, but at most 10 *
  // QELresfit, and finest_guess is the floor in any case.
  double const tol = std::max(finest_guess, std::min(1e-3 * extent.diagonal(), 10.0 * QELresfit));
  auto const sample = [this](QELpar_pos const& uv, QELvector& su, QELvector& sv, QELvector& suv) {
    QELvector d[derivatives_up_to(2)];
    QELposition const point = evaluate(uv, 2, d);
    su = d[0], sv = d[1], suv = d[derivative_index(1, 1)];
    return point;
  };
  // The fit aims at 0.7 of the tolerance and its error is then raised by 1.4. As 0.7 * 1.4 is
  // 0.98, a fit that meets its aim still reports less than the tolerance.
  bs3_surface_ptr fitted = bs3_surface_fit(sample, range_, 0.7 * tol, discontinuities(u_direction, 1),
                                           discontinuities(v_direction, 1), &achieved);
  achieved = std::max(1.4 * achieved, QELresabs);
  return fitted;
}

// Takes over the B-spline but leaves range, form and tolerance alone, so the caller has to make
// them agree.
void spl_sur::set_sur(std::unique_ptr<bs3_surf_def> approximation) { approximation_ = std::move(approximation); }

// Only the held B-spline and its tolerance are changed here. The tolerance is a length, so a
// scaling by 2 doubles it.
void spl_sur::transform(QELtransf const& transf) {
  if (approximation_) approximation_->transform(transf);
  fitol_ *= transf.scaling();
}

// Compares points at equal parameters, 36 of them on the common range, so one shape with two
// parametrisations is not the same. Ranges that share no stretch give false.
bool spl_sur::same(spl_sur const& other, double tol) const {
  QELpar_box const common = range_ & other.range_;
  if (!is_stretch(common.u_range()) || !is_stretch(common.v_range())) return false;
  bool alike = true;
  for_grid(common, 5, [&](QELpar_pos const& uv) {
    alike = alike && distance(evaluate(uv, 0, nullptr), other.evaluate(uv, 0, nullptr)) <= tol;
  });
  return alike;
}

std::size_t spl_sur::common_size() const { return bs3_surface_size(approximation_.get()); }

void spl_sur::debug(char const* leader, FILE* file) const {
  orvo_fprintf(file, "%s", type_name());
  debug_line(leader, "u range", u_range(), file);
  debug_line(leader, "v range", v_range(), file);
}

void spl_sur::save_common() const {
  for (int const d : {u_direction, v_direction}) {
    write_interval(range(d));
    write_int(form_[d]);
  }
}

void spl_sur::restore_common() {
  for (int const d : {u_direction, v_direction}) {
    range_.range(d) = read_interval();
    form_[d] = static_cast<closed_forms>(read_int(OPEN, PERIODIC));
    // evaluate wraps parameters into the range of a periodic direction, which cannot work without
    // a proper range.
    if (form_[d] == PERIODIC && !is_stretch(range(d))) restore_failed("periodic surface has no range");
  }
}

// ---- exact_spl_sur

exact_spl_sur::exact_spl_sur(std::unique_ptr<bs3_surf_def> shape) {
  if (!shape) sys_error(SURFACE_UNDEFINED);
  // Range and form are set while no B-spline is held yet, so neither call can drop or alter the
  // shape. The tolerance is zero because the B-spline is the surface and not a fit to it.
  for (spline_direction const d : both_directions) {
    set_range(d, shape->range(d));
    set_form(d, shape->form(d));
  }
  set_sur(std::move(shape));
  set_fitol(0.0);
}

use_handle<spl_sur> exact_spl_sur::copy() const { return new exact_spl_sur(*this); }

QELposition exact_spl_sur::evaluate_exact(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side,
                                          int v_side) const {
  // Uses the held B-spline directly, as approximation() would try to fit one by calling back into
  // this function.
  if (!sur_present()) sys_error(SURFACE_UNDEFINED);
  return held_approximation()->evaluate(uv, order, derivatives, u_side, v_side);
}

bool exact_spl_sur::singular(int direction, double value) const {
  return approximation().singular(spline_direction(direction), value);
}

std::vector<double> exact_spl_sur::discontinuities(int direction, int order) const {
  discontinuity_info found;
  // Orders above max_spline_derivative are not asked for, so a larger order adds no further
  // searches.
  for (int each = 1; each <= std::min(order, max_spline_derivative); ++each) {
    found.merge(approximation().discontinuities(spline_direction(direction), each), each);
  }
  return found.all_discontinuities(order);
}

std::unique_ptr<curve> exact_spl_sur::param_line(surface const& owner, int running_direction,
                                                 double other_value) const {
  auto const running = spline_direction(running_direction);
  // The line of a B-spline surface is itself a B-spline curve, so it is passed on with a tolerance
  // of 0.0, together with its path in u and v over the same range.
  auto shape = std::make_unique<bs3_curve_def>(approximation().param_line(running, other_value));
  shape->set_form(form(running));
  bs2_curve_ptr path = line_in(running, shape->range(), other_value);
  return std::make_unique<intcurve>(std::move(shape), 0.0, *owner.unsubset(), NULL_REF, std::move(path));
}

void exact_spl_sur::extend(QELpar_box const& wanted) {
  QELpar_box allowed = wanted;
  for (int const d : {u_direction, v_direction}) {
    // Closing is tested on three lines across the surface, at its start, middle and end. Each pass
    // starts from the range the one before left, so the tightest limit holds.
    for (double const across : {0.0, 0.5, 1.0}) {
      QELpar_pos uv(range().u_range().interpolate(across), range().v_range().interpolate(across));
      moving_end ends[2];
      for (int const end : {0, 1}) {
        uv[d] = range(d).interpolate(end);
        QELvector rates[derivatives_up_to(1)];
        ends[end] = {evaluate(uv, 1, rates), rates[d]};
      }
      allowed.range(d) = short_of_closing(allowed.range(d), range(d), ends[0], ends[1]);
    }
  }
  // The B-spline has to grow before the ranges do. In the other order set_range would find it too
  // short and drop it, and the surface with it. The ranges are then set to what was reached, which
  // need not be what was asked.
  QELpar_box const reached = held_approximation()->extend(allowed);
  set_u_range(reached.u_range());
  set_v_range(reached.v_range());
}

// Ranges and forms are not written separately, because the constructor takes them from the
// B-spline when it is restored.
void exact_spl_sur::save_data() const { bs3_surface_save(held_approximation()); }

use_handle<subtype_object> exact_spl_sur::restore() {
  bs3_surface_ptr shape = bs3_surface_restore();
  if (!shape) restore_failed("surface has no B-spline");
  return new exact_spl_sur(std::move(shape));
}

}  // namespace qel
