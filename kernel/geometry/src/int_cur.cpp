/*
 * Holds what the definitions of a spline-like curve share: a range, a form, up to two surfaces
 * with parameter paths, and a B-spline approximation. Evaluation goes to the derived class through
 * evaluate_exact, and derivatives beyond its exact order come from differences. The approximation
 * and missing paths are fitted on first demand and cached, so set_range drops them. In
 * exact_int_cur the approximation is the curve itself, so it must be set again after each
 * set_range.
 */
#include "kernel/geometry/int_cur.hpp"

#include <array>

#include "kernel/geometry/counted_search.hpp"
#include "kernel/geometry/discontinuity_info.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/src/curve_on_surface.hpp"
#include "kernel/geometry/src/differences.hpp"
#include "kernel/geometry/src/geometry_support.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"

namespace qel {

namespace {

constexpr double smooth_seam_angle = 1e-6;

subtype_registration const exact_registration("spline_curve", &exact_int_cur::restore);

// A parameter curve that crosses a whole period is periodic without being closed.
void follow_form(bs2_curve_def* path, closed_forms form) {
  if (!path) return;
  // A CLOSED curve whose path runs from 0 to a whole period gets an OPEN path, while PERIODIC is
  // passed on whether or not the ends meet.
  bool const ends_meet = path->control_point(0) == path->control_point(path->count() - 1);
  path->set_form(form == CLOSED && !ends_meet ? OPEN : form);
}

}  // namespace

int_cur::int_cur() : fitol_(QELresfit) {}

// Surfaces and splines are copied in depth, since each definition owns its own. The stamp is
// carried over unchanged, and so are fits already made.
int_cur::int_cur(int_cur const& other)
    : subtype_object(other),
      stamp_(other.stamp_),
      range_(other.range_),
      form_(other.form_),
      approximation_(bs3_curve_copy(other.approximation_.get())),
      fitol_(other.fitol_) {
  for (int side = 0; side < side_count; ++side) {
    surfaces_[side] = copy_surf(other.surf(side));
    pcurs_[side] = bs2_curve_copy(other.pcurs_[side].get());
    fitted_pcurs_[side] = bs2_curve_copy(other.fitted_pcurs_[side].get());
  }
}

int_cur::~int_cur() = default;

// With CLOSURE_UNSET the form is found by evaluating the ends, so the derived class must be ready
// to evaluate. The result is handed to every spline held, since each keeps a form of its own.
void int_cur::set_form(closed_forms form) {
  form_ = form == CLOSURE_UNSET ? form_of_ends() : form;
  if (approximation_) approximation_->set_form(form_);
  for (int side = 0; side < side_count; ++side) {
    follow_form(pcurs_[side].get(), form_);
    follow_form(fitted_pcurs_[side].get(), form_);
  }
}

// The fits belong to the old range and are dropped, but given paths stay. They go before set_form,
// which may evaluate the curve over the new range.
void int_cur::set_range(QELinterval const& range, closed_forms form) {
  if (!is_stretch(range)) sys_error(CURVE_BAD_RANGE);
  stamp_.renew();
  range_ = range;
  approximation_.reset();
  fitol_ = QELresfit;
  for (bs2_curve_ptr& fitted : fitted_pcurs_) fitted.reset();
  set_form(form);
}

closed_forms int_cur::form_of_ends() const {
  // The ends are taken from inside the range. A curve that is back at its start part way along,
  // such as one shrunk to a point, counts as OPEN although its ends meet.
  QELposition const start = evaluate_exact(range_.start_pt(), {}, 1);
  if (start != evaluate_exact(range_.end_pt(), {}, -1) || start == evaluate_exact(range_.interpolate(0.43), {}, 0)) {
    return OPEN;
  }
  QELvector leaving[1], arriving[1];
  evaluate_exact(range_.start_pt(), leaving, 1);
  evaluate_exact(range_.end_pt(), arriving, -1);
  // Only the directions at the seam are compared, so a jump in speed there still gives PERIODIC.
  return parallel(leaving[0], arriving[0], smooth_seam_angle) ? PERIODIC : CLOSED;
}

QELposition int_cur::evaluate(double t, std::span<QELvector> derivatives, int side) const {
  if (form_ == PERIODIC) t = wrap_into(range_, t, side);
  int const order = static_cast<int>(derivatives.size());
  // Orders 0 and 1 go straight to evaluate_exact. With an exact order of 2, asking for 3
  // derivatives leaves an excess of 1.
  int const excess = order <= 1 ? 0 : order - exact_order();
  if (excess <= 0) return evaluate_exact(t, derivatives, side);
  if (order > max_curve_order) sys_error(CURVE_BAD_DATA);

  // The lower derivatives come from a call with one order less, which may itself fall back on
  // differences. The highest is then a weighted sum of the next lower one, here and at nearby
  // parameters. The check above keeps the order within the size of the array near.
  QELposition const point = evaluate(t, derivatives.first(order - 1), side);
  difference_rule const rule(range_, form_ == PERIODIC, t, side, excess);
  derivatives[order - 1] = rule.own_weight() * derivatives[order - 2];
  for (auto const [shift, weight] : rule.terms()) {
    QELvector near[max_curve_order];
    evaluate(t + shift, std::span(near, order - 1));
    derivatives[order - 1] += weight * near[order - 2];
  }
  return point;
}

QELbox int_cur::bound(QELinterval const& range) const {
  if (range.empty()) return {};
  // An unbounded side ends where the curve does, unless the other end lies beyond that. On a curve
  // over [0, 10], [4, inf) becomes [4, 10] and [12, inf) becomes [12, 12].
  QELinterval const asked(range.bounded_below() ? range.start_pt() : std::min(range_.start_pt(), range.end_pt()),
                          range.bounded_above() ? range.end_pt() : std::max(range_.end_pt(), range.start_pt()));
  QELinterval const within = form_ == PERIODIC ? asked : asked & range_;
  // Must come before fitol_ is read below, since a first call of approximation() makes the fit and
  // sets that tolerance.
  QELbox box = bs3_curve_box(&approximation(), within);
  // Outside its range an aperiodic curve is not covered by the box of the spline, so 33 points
  // spread over the whole stretch asked for are added.
  if (!(within >> asked)) {
    constexpr int steps = 32;
    for (int i = 0; i <= steps; ++i) box |= evaluate(asked.interpolate(double(i) / steps), {});
  }
  return enlarge_box(box, fitol_);
}

bs3_curve_def const& int_cur::approximation() const {
  // Made once and kept until set_range or set_approximation replaces it, which also ends the life
  // of references handed out earlier.
  if (!approximation_) {
    counted_searches_apart const apart;
    double const tol = fit_tolerance(sampler_of(*this), range_);
    double achieved = 0.0;
    auto const sample = [this](double t, int side, QELposition& point, QELvector& derivative) {
      point = evaluate(t, std::span(&derivative, 1), side);
    };
    // The fit is asked for a little more than is needed, and split where the first derivative
    // jumps. The tolerance kept is never below tol: with tol 0.001 the fit aims at 0.0008, and if
    // it only achieves 0.0012, that is what fitol_ records.
    approximation_ = bs3_curve_fit(sample, range_, 0.8 * tol, discontinuities(1), &achieved);
    approximation_->set_form(form_);
    fitol_ = std::max(tol, achieved);
  }
  return *approximation_;
}

void int_cur::set_approximation(bs3_curve_ptr approximation, double fitol) {
  stamp_.renew();
  approximation_ = std::move(approximation);
  // A negative tolerance, or no approximation at all, falls back to the default.
  fitol_ = approximation_ && fitol >= 0.0 ? fitol : QELresfit;
  if (approximation_) approximation_->set_form(form_);
}

bool int_cur::has_pcur(int side) const { return surfaces_[side] && (pcurs_[side] || surfaces_[side]->parametric()); }

// A given path comes first. Otherwise one is fitted from the feet of the curve on the surface, but
// only when forced or when the surface is parametric; in other cases the result is null. The fit
// is cached apart from the given paths, so save_common does not write it.
bs2_curve_def const* int_cur::pcur(int side, bool force) const {
  if (pcurs_[side]) return pcurs_[side].get();
  if (!surfaces_[side] || !(force || surfaces_[side]->parametric())) return nullptr;
  if (!fitted_pcurs_[side]) {
    fitted_pcurs_[side] = fit_feet(sampler_of(*this), range_, discontinuities(1), *surfaces_[side], 0.0);
    follow_form(fitted_pcurs_[side].get(), form_);
  }
  return fitted_pcurs_[side].get();
}

void int_cur::set_surface(int side, opt_ref<surface const> on, bs2_curve_ptr pcur) {
  stamp_.renew();
  // A null or undefined surface clears the side together with its path, which means nothing
  // without one.
  surfaces_[side] = on && !on->undefined() ? on->copy_surf() : nullptr;
  pcurs_[side] = surfaces_[side] ? std::move(pcur) : nullptr;
  fitted_pcurs_[side].reset();
  // On an open curve the path keeps the form it came with.
  if (form_ != OPEN) follow_form(pcurs_[side].get(), form_);
}

// The parameter paths are left as they are; only surfaces, approximation and tolerance follow the
// transformation.
void int_cur::transform(QELtransf const& transf) {
  stamp_.renew();
  for (auto const& on : surfaces_) {
    if (on) *on *= transf;
  }
  bs3_curve_trans(approximation_.get(), transf);
  fitol_ *= transf.scaling();
}

void int_cur::reparam_common(QELinterval const& range) {
  if (!is_stretch(range)) sys_error(CURVE_BAD_RANGE);
  stamp_.renew();
  auto const follow = [&](auto* spline) {
    if (!spline) return;
    // Each spline is mapped by its own ends, which may differ from those of the curve: when [0,
    // 10] becomes [0, 1], a spline over [-1, 11] goes to [-0.1, 1.1].
    auto const mapped = [&](double t) { return range.interpolate((t - range_.start_pt()) / range_.length()); };
    spline->reparam(mapped(spline->range().start_pt()), mapped(spline->range().end_pt()));
  };
  follow(approximation_.get());
  for (int side = 0; side < side_count; ++side) {
    follow(pcurs_[side].get());
    follow(fitted_pcurs_[side].get());
  }
  // Assigned last, because the mapping above reads the old range.
  range_ = range;
}

// Compares positions at equal parameters on the stretch that both ranges share. The same shape
// with another parametrisation therefore fails, while ranges of different length may pass.
bool int_cur::same(int_cur const& other) const {
  QELinterval const common = range_ & other.range_;
  if (!is_stretch(common)) return false;
  for (double const fraction : {0.47, 0.0, 1.0, 0.13, 0.29, 0.66, 0.85}) {
    double const t = common.interpolate(fraction);
    if (evaluate(t, {}) != other.evaluate(t, {})) return false;
  }
  return true;
}

std::size_t int_cur::common_size() const {
  std::size_t total = bs3_curve_size(approximation_.get());
  for (int side = 0; side < side_count; ++side) {
    total += (surfaces_[side] ? surfaces_[side]->size() : 0) + bs2_curve_size(pcurs_[side].get()) +
             bs2_curve_size(fitted_pcurs_[side].get());
  }
  return total;
}

void int_cur::debug(char const* leader, FILE* file) const {
  orvo_fprintf(file, "%s", type_name());
  debug_line(leader, "range", range_, file);
  for (auto const& on : surfaces_) {
    if (on) orvo_fprintf(file, "\n%son a %s", leader ? leader : "", on->type_name().c_str());
  }
}

// restore_common reads in this same order: range, form, then surface and path for each side.
void int_cur::save_common() const {
  write_interval(range_);
  write_int(form_);
  for (int side = 0; side < side_count; ++side) {
    save_surface(surf(side));
    bs2_curve_save(pcurs_[side].get());
  }
}

void int_cur::restore_common() {
  range_ = read_interval();
  if (!is_stretch(range_)) restore_failed("curve has no range");
  form_ = static_cast<closed_forms>(read_int(OPEN, PERIODIC));
  for (int side = 0; side < side_count; ++side) {
    surfaces_[side] = restore_surface();
    pcurs_[side] = bs2_curve_restore();
  }
}

// ---- exact_int_cur

exact_int_cur::exact_int_cur(bs3_curve_ptr shape, opt_ref<surface const> first, opt_ref<surface const> second,
                             bs2_curve_ptr first_pcur, bs2_curve_ptr second_pcur) {
  if (!shape) sys_error(CURVE_UNDEFINED);
  // The range goes first because set_range drops the approximation. For the same reason the form
  // must be known here: finding it would evaluate a spline that is not in place yet.
  set_range(shape->range(), shape->form());
  set_approximation(std::move(shape), 0.0);
  set_surface(0, first, std::move(first_pcur));
  set_surface(1, second, std::move(second_pcur));
}

use_handle<int_cur> exact_int_cur::copy() const { return new exact_int_cur(*this); }

QELposition exact_int_cur::evaluate_exact(double t, std::span<QELvector> derivatives, int side) const {
  return held_approximation()->evaluate(t, derivatives, side);
}

std::vector<double> exact_int_cur::discontinuities(int order) const {
  discontinuity_info found;
  // Each order is merged with its number, so that the list can be asked for up to a given order.
  for (int each = 1; each <= std::min(order, max_spline_derivative); ++each) {
    found.merge(held_approximation()->discontinuities(each), each);
  }
  return found.all_discontinuities(order);
}

// Succeeds for every valid range, as a B-spline can take on a new parameter directly.
bool exact_int_cur::reparam(QELinterval const& range) {
  reparam_common(range);
  return true;
}

// The continuation of the B-spline need not stay on the surfaces, so those that it leaves are forgotten.
void exact_int_cur::extend(QELinterval const& wanted) {
  if (form() != OPEN) return;
  QELinterval const own = range();
  bs3_curve_ptr shape = bs3_curve_copy(held_approximation());
  moving_end ends[2];
  for (int const end : {0, 1}) {
    // Velocities are taken from inside the curve, as short_of_closing judges from them whether the
    // ends are heading for each other.
    ends[end].point = shape->evaluate(own.interpolate(end), std::span(&ends[end].velocity, 1), end == 0 ? 1 : -1);
  }
  // An unchanged range means that nothing was gained, and the curve keeps its surfaces and paths.
  if (shape->extend(short_of_closing(wanted, own, ends[0], ends[1])) == own) return;
  // As fitted to the old stretch: the rest may lie where the surfaces have no feet.
  bs2_curve_ptr paths[side_count];
  for (int side = 0; side < side_count; ++side) paths[side] = bs2_curve_copy(pcur(side));
  // The spline is put back right after the range, since evaluate and pcur need it below.
  set_range(shape->range(), OPEN);
  set_approximation(std::move(shape), 0.0);
  for (int side = 0; side < side_count; ++side) {
    if (!surf(side)) continue;
    auto const on = surf(side)->copy_surf();
    if (bs2_curve_ptr const& path = paths[side]) {
      path->extend(range());
      extend_surface_under(*on, *path, own);
    }
    // The surface is kept if both new ends have feet on it that coincide with them. The extended
    // path served only to extend the surface; it is not stored, and pcur fits another when asked.
    bool const stays = std::ranges::all_of(std::array{range().start_pt(), range().end_pt()}, [&](double t) {
      QELposition const end = evaluate(t, {});
      return on->find_foot(end).point == end;
    });
    set_surface(side, opt_ref<surface const>::from_pointer(stays ? on.get() : nullptr), nullptr);
  }
}

void exact_int_cur::save_data() const {
  bs3_curve_save(held_approximation());
  save_common();
}

use_handle<subtype_object> exact_int_cur::restore() {
  bs3_curve_ptr shape = bs3_curve_restore();
  if (!shape) restore_failed("curve has no B-spline");
  // The constructor takes range and form from the spline, and restore_common then overwrites both
  // with the saved ones and fills in the surfaces.
  auto const restored = make_handle<exact_int_cur>(std::move(shape));
  restored->restore_common();
  return restored;
}

}  // namespace qel
