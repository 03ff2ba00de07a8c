/*
 * Implements the laws that give a blend's radius along v. The base class holds what they share,
 * the parameter range, the bounds and the calibration, while each law adds its values and how they
 * are evaluated, split, scaled and compared. Some laws run linearly between two end values, one
 * follows a spline, and one has no radius until a slice is made. A record starts with the shared
 * part and goes on with the law's own data, which restore_radius must read in the same order.
 */
#include "kernel/blend_surfaces/var_radius.hpp"

#include <array>

#include "kernel/base/debug.hpp"
#include "kernel/base/messages/spline.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

constexpr int zero_samples = 16;

// A tolerance of zero or less stands for QELresabs.
double tolerance_or_default(double tol) { return tol > 0.0 ? tol : QELresabs; }

// Moves the curve out of its holder. The constructor of var_rad_functional can still read the
// range from the pointer, because its base class is initialized before the member that calls this.
bs2_curve_def taken_from(bs2_curve_ptr function) {
  if (!function) sys_error(SPLINE_MISSING);
  return std::move(*function);
}

// From 2 to 5 over the range 10 to 16 the slope is 0.5, which gives 3 at v = 12. The line goes on
// beyond the range, to 6 at v = 18. A range without length gives the start value with slope 0,
// where a division would fail.
radius_derivs linear_law(QELinterval const& range, double start, double end, double v) {
  double const length = range.length();
  double const slope = length > 0.0 ? (end - start) / length : 0.0;
  return {start + slope * (v - range.start_pt()), {slope}};
}

// The radius is the u coordinate of the curve. The other coordinate is not used.
radius_derivs value_of(bs2_curve_def const& function, double v, int side) {
  QELpar_vec d[radius_derivs::max_order];
  radius_derivs found{function.evaluate(v, d, side).u, {}};
  for (int i = 0; i < radius_derivs::max_order; ++i) found.d[i] = d[i].du;
  return found;
}

}  // namespace

// ---- var_radius

bool var_radius::is_zero(double tol) const {
  if (type() == VAR_RAD_HOLDLINE) return false;  // Unknown until a slice is made.
  // Looks at 17 evenly spaced values, both ends included: over 0 to 8 that is one every 0.5.
  for (int i = 0; i <= zero_samples; ++i) {
    if (std::abs(radius(range_.interpolate(double(i) / zero_samples))) > tol) return false;
  }
  return true;
}

double var_radius::turn_with_law(double v, double period) const {
  double const middle = range_.mid_pt();
  // Moves v by whole periods towards the middle of the range. Over 0 to 6 with a period of 10, v =
  // 9 is 6 away from the middle, more than half a period, and becomes -1. The tolerance keeps a v
  // just half a period away from flipping to the other end. A period of 0 leaves v alone.
  return period > 0.0 && std::abs(v - middle) > 0.5 * period + QELresnor ? nearest_periodic(v, period, middle) : v;
}

void var_radius::calibrate(QELinterval const& range) {
  set_param_range(range.start_pt(), range.end_pt());
  calibrated_ = true;
}

var_radius::halves var_radius::split(double v) const {
  // Written as a negation so that a v that is not a number is refused as well. A cut at an end is
  // also refused, and the result then holds two null pointers.
  if (!(v > range_.start_pt() && v < range_.end_pt())) return {};
  // The copies keep the values of the whole law and only their ranges are cut here. A law whose
  // values belong to the ends of its range must therefore set those at the cut itself, as
  // var_rad_two_ends does.
  halves parts{copy(), copy()};
  parts.first->range_ = QELinterval(range_.start_pt(), v);
  parts.second->range_ = QELinterval(v, range_.end_pt());
  return parts;
}

bs2_curve_ptr var_radius::make_bs2() const {
  if (!has_radius_function()) return nullptr;
  // The radius goes into u. The other coordinate runs from 1 to 2, so that the two points differ
  // even when the radius is constant.
  return bs2_curve_make_line({end_radius(at_start), 1.0}, {end_radius(at_end), 2.0}, range_);
}

bool var_radius::same(var_radius const& other, double tol) const {
  // The kinds are compared first because each same_law casts the other law to its own type without
  // a test.
  return type() == other.type() && range_ == other.range_ && same_law(other, tolerance_or_default(tol));
}

void var_radius::save() const {
  write_int(type());
  write_interval(range_);
  write_interval(bounds_);
  write_int(calibrated_);
  save_data();
}

void var_radius::debug(char const* title, FILE* file) const {
  static constexpr char const* names[] = {"two ends",       "functional", "fixed width", "holdline",
                                          "fixed distance", "elliptical", "constant"};
  orvo_fprintf(file, "%s%s radius, %g to %g over [%g, %g]\n", title, names[type()], end_radius(at_start),
               end_radius(at_end), range_.start_pt(), range_.end_pt());
}

void save_radius(var_radius const* saved) {
  write_int(saved != nullptr);
  if (saved) saved->save();
}

// Reads back what save wrote: a flag for a missing law, the kind, the shared part and then the
// law's own data. The shared part is read before the law exists, so it is kept aside and set at
// the end.
std::unique_ptr<var_radius> restore_radius() {
  if (!read_int(0, 1)) return nullptr;
  auto const type = static_cast<var_radius_type>(read_int(VAR_RAD_TWO_ENDS, VAR_RAD_CONST));
  QELinterval const range = read_interval();
  QELinterval const bounds = read_interval();
  bool const calibrated = read_int(0, 1);
  auto const read_law = [type]() -> std::unique_ptr<var_radius> {
    switch (type) {
      case VAR_RAD_TWO_ENDS: {
        // Read on its own line because C++ leaves the order of evaluating function arguments open.
        // With both reads in one call the start and the end could be swapped.
        double const start = read_real();
        return std::make_unique<var_rad_two_ends>(start, read_real());
      }
      case VAR_RAD_FUNCTIONAL: {
        // The reads in a braced list run from left to right, so the start's flag comes first, as
        // save_data writes it.
        bool const constant[] = {read_int(0, 1) != 0, read_int(0, 1) != 0};
        bs2_curve_ptr function = bs2_curve_restore();
        if (!function) restore_failed("a radius function is missing");
        auto law = std::make_unique<var_rad_functional>(std::move(function));
        law->set_const_extensions(constant[0], constant[1]);
        return law;
      }
      case VAR_RAD_FIXED_WIDTH: return std::make_unique<var_rad_fixed_width>(read_real());
      // The restored curve lives until the end of this statement, which is long enough, as the
      // constructor takes a copy.
      case VAR_RAD_HOLDLINE: return std::make_unique<var_rad_holdline>(restore_curve().get());
      case VAR_RAD_FIXED_DISTANCE: return std::make_unique<var_rad_fixed_distance>(read_real());
      case VAR_RAD_ELLIPTICAL: {
        double ends[var_rad_rot_ellipse::quantities][2];
        for (auto& pair : ends) {
          for (double& value : pair) value = read_real();
        }
        return std::make_unique<var_rad_rot_ellipse>(ends[0][0], ends[0][1], ends[1][0], ends[1][1], ends[2][0],
                                                     ends[2][1], read_int(0, 1) != 0);
      }
      case VAR_RAD_CONST: return std::make_unique<var_rad_const>(read_real());
    }
    restore_failed("unknown kind of radius");
  };
  std::unique_ptr<var_radius> law = read_law();
  // A functional law has its range from its spline, and the two must agree. The other kinds are
  // made without a range and get theirs here.
  if (type != VAR_RAD_FUNCTIONAL) law->range_ = range;
  law->bounds_ = bounds;
  law->calibrated_ = calibrated;
  return law;
}

// Joins two laws into a functional one, whatever their kinds. The first must end where the second
// begins, as with 0 to 2 and 2 to 5. A gap, a law without a radius function or a failed join gives
// null.
std::unique_ptr<var_radius> var_radius_connect(var_radius const& first, var_radius const& second) {
  bs2_curve_ptr before = first.make_bs2();
  bs2_curve_ptr after = second.make_bs2();
  if (!before || !after || std::abs(before->range().end_pt() - after->range().start_pt()) > QELresabs) return nullptr;
  bs2_curve_ptr joined = bs2_curve_connect(before, after);
  return joined ? std::make_unique<var_rad_functional>(std::move(joined)) : nullptr;
}

// ---- var_rad_const

bool var_rad_const::is_const(double* value) const {
  if (value) *value = radius_;
  return true;
}

void var_rad_const::transform(QELtransf const& transf) { radius_ *= transf.scaling(); }

void var_rad_const::save_data() const { write_real(radius_); }

bool var_rad_const::same_law(var_radius const& other, double tol) const {
  return std::abs(radius_ - static_cast<var_rad_const const&>(other).radius_) <= tol;
}

// ---- var_rad_two_ends

radius_derivs var_rad_two_ends::eval(double v, int) const { return linear_law(param_range(), start_, end_, v); }

bool var_rad_two_ends::is_const(double* value) const {
  if (std::abs(start_ - end_) > QELresabs) return false;
  if (value) *value = start_;
  return true;
}

var_radius::halves var_rad_two_ends::split(double v) const {
  halves parts = var_radius::split(v);
  if (!parts.first) return parts;
  // The radius at the cut comes from this law, whose range is still whole. A law from 2 to 5 over
  // 0 to 6, cut at 2, has radius 3 there and becomes 2 to 3 and 3 to 5.
  static_cast<var_rad_two_ends&>(*parts.first).end_ = static_cast<var_rad_two_ends&>(*parts.second).start_ = radius(v);
  return parts;
}

void var_rad_two_ends::transform(QELtransf const& transf) {
  start_ *= transf.scaling();
  end_ *= transf.scaling();
}

void var_rad_two_ends::save_data() const {
  write_real(start_);
  write_real(end_);
}

bool var_rad_two_ends::same_law(var_radius const& other, double tol) const {
  auto const& law = static_cast<var_rad_two_ends const&>(other);
  return std::abs(start_ - law.start_) <= tol && std::abs(end_ - law.end_) <= tol;
}

// ---- var_rad_functional

var_rad_functional::var_rad_functional(bs2_curve_ptr function)
    : var_radius(bs2_curve_range(function.get())), function_(taken_from(std::move(function))) {}

std::unique_ptr<var_radius> var_rad_functional::copy() const { return std::make_unique<var_rad_functional>(*this); }

radius_derivs var_rad_functional::eval(double v, int side) const {
  double const inside = param_range().clamp(v);
  if (std::abs(v - inside) <= QELresnor) {
    // At an end only the inward side belongs to the spline. Over 0 to 10, asking at 10 with side
    // -1 or 0 evaluates the spline, while side 1 falls through to the extension below.
    int const inner = inside == param_range().start_pt() ? 1 : inside == param_range().end_pt() ? -1 : side;
    if (inner == side || side == 0) return value_of(function_, inside, inner);
  }
  radius_derivs const end = value_of(function_, inside, 0);
  // Beyond an end the law goes on with the slope it has there, or level if that end is set to be
  // constant. With radius 3 and slope 0.5 at v = 10, the radius at 12 is 4, or 3 if constant.
  double const slope = constant_extension(inside == param_range().start_pt() ? at_start : at_end) ? 0.0 : end.d[0];
  return {end.r + slope * (v - inside), {slope}};
}

bool var_rad_functional::is_const(double* value) const {
  // A spline whose control points all have the same u keeps that u all along, so no sampling is
  // needed.
  for (QELpar_pos const& point : bs2_curve_control_points(&function_)) {
    if (std::abs(point.u - function_.control_point(0).u) > QELresabs) return false;
  }
  if (value) *value = function_.control_point(0).u;
  return true;
}

// The law goes on in a straight line, so it bends at its ends too.
std::vector<double> var_rad_functional::discontinuities(int order) const {
  std::vector<double> found;
  for (int each = 1; each <= std::min(order, max_spline_derivative); ++each) {
    std::ranges::copy(function_.discontinuities(each), std::back_inserter(found));
  }
  if (order > 1) found.insert(found.end(), {param_range().start_pt(), param_range().end_pt()});
  // Repeats stay in the list. var_blend_spl_sur::discontinuities merges them.
  std::ranges::sort(found);
  return found;
}

void var_rad_functional::set_param_range(double start, double end) {
  var_radius::set_param_range(start, end);
  // The spline has to follow the range, because eval clamps v to the range and then evaluates the
  // spline at the result.
  function_.reparam(param_range().start_pt(), param_range().end_pt());
}

void var_rad_functional::reverse() {
  function_.reverse();
  // Lays the reversed spline over the law's range again, which itself does not change. The flags
  // change places since each extension goes with its end.
  function_.reparam(param_range().start_pt(), param_range().end_pt());
  std::swap(constant_.start, constant_.end);
}

// Both parts take their ranges from the pieces of the spline. Only the outer ends inherit their
// kind of extension, as the ends at the cut did not exist before.
var_radius::halves var_rad_functional::split(double v) const {
  bs2_curve_ptr above = bs2_curve_copy(&function_);
  bs2_curve_ptr below = bs2_curve_split(above, v);
  if (!below || !above) return {};
  auto first = std::make_unique<var_rad_functional>(std::move(below));
  auto second = std::make_unique<var_rad_functional>(std::move(above));
  first->constant_.start = constant_.start;
  second->constant_.end = constant_.end;
  return {std::move(first), std::move(second)};
}

void var_rad_functional::transform(QELtransf const& transf) {
  std::vector<QELpar_pos> points = bs2_curve_control_points(&function_);
  // Scaling u at each control point, with the weights kept, scales the radius everywhere by the
  // same factor. The parameters are not touched.
  for (QELpar_pos& point : points) point.u *= transf.scaling();
  bs2_curve_set_ctrlpts(&function_, points, bs2_curve_weights(&function_));
}

bs2_curve_ptr var_rad_functional::make_bs2() const { return bs2_curve_copy(&function_); }

std::size_t var_rad_functional::size() const { return sizeof(*this) + bs2_curve_size(&function_); }

void var_rad_functional::save_data() const {
  for (blend_end const end : {at_start, at_end}) write_int(constant_[end]);
  bs2_curve_save(&function_);
}

bool var_rad_functional::same_law(var_radius const& other, double tol) const {
  auto const& law = static_cast<var_rad_functional const&>(other);
  return constant_.start == law.constant_.start && constant_.end == law.constant_.end &&
         function_.same(law.function_, tol);
}

// ---- var_rad_fixed_width

void var_rad_fixed_width::transform(QELtransf const& transf) { width_ *= transf.scaling(); }

void var_rad_fixed_width::save_data() const { write_real(width_); }

bool var_rad_fixed_width::same_law(var_radius const& other, double tol) const {
  return std::abs(width_ - static_cast<var_rad_fixed_width const&>(other).width_) <= tol;
}

// ---- var_rad_holdline

var_rad_holdline::var_rad_holdline(curve const* holdline) : holdline_(copy_curve(holdline)) {}

// Before a slice is made the radius is not known, so this gives the middle of the bounds, such as
// 2.5 for 1 to 4, or 0 without bounds.
radius_derivs var_rad_holdline::eval(double, int) const { return {bounds().empty() ? 0.0 : bounds().mid_pt(), {}}; }

void var_rad_holdline::transform(QELtransf const& transf) {
  if (!holdline_) return;
  std::unique_ptr<curve> moved = holdline_->make_copy();
  *moved *= transf;
  // The moved copy replaces the old curve, which is not itself changed.
  holdline_ = std::move(moved);
}

std::size_t var_rad_holdline::size() const { return sizeof(*this) + (holdline_ ? holdline_->size() : 0); }

void var_rad_holdline::save_data() const { save_curve(holdline_.get()); }

bool var_rad_holdline::same_law(var_radius const& other, double) const {
  auto const& law = static_cast<var_rad_holdline const&>(other);
  // Two laws without a line count as the same, and one with a line never equals one without. The
  // tolerance plays no part.
  return holdline_ && law.holdline_ ? *holdline_ == *law.holdline_ : !holdline_ && !law.holdline_;
}

// ---- var_rad_fixed_distance

void var_rad_fixed_distance::transform(QELtransf const& transf) { distance_ *= transf.scaling(); }

void var_rad_fixed_distance::save_data() const { write_real(distance_); }

bool var_rad_fixed_distance::same_law(var_radius const& other, double tol) const {
  return std::abs(distance_ - static_cast<var_rad_fixed_distance const&>(other).distance_) <= tol;
}

// ---- var_rad_rot_ellipse

var_rad_rot_ellipse::var_rad_rot_ellipse(double major_start, double major_end, double minor_start, double minor_end,
                                         double angle_start, double angle_end, bool left_is_reference)
    : ends_{{major_start, major_end}, {minor_start, minor_end}, {angle_start, angle_end}},
      left_is_reference_(left_is_reference) {}

radius_derivs var_rad_rot_ellipse::eval_axis(double v, quantity which) const {
  return linear_law(param_range(), ends_[which][0], ends_[which][1], v);
}

void var_rad_rot_ellipse::reverse() {
  for (auto& pair : ends_) std::swap(pair[0], pair[1]);
  // Running the other way exchanges left and right, so the reference changes sides along with the
  // ends.
  left_is_reference_ = !left_is_reference_;
}

var_radius::halves var_rad_rot_ellipse::split(double v) const {
  halves parts = var_radius::split(v);
  if (!parts.first) return parts;
  for (quantity const which : {major_axis, minor_axis, turn}) {
    // All three quantities are linear in v, so the value at the cut ends the first part and starts
    // the second without changing the law.
    static_cast<var_rad_rot_ellipse&>(*parts.first).ends_[which][1] =
        static_cast<var_rad_rot_ellipse&>(*parts.second).ends_[which][0] = eval_axis(v, which).r;
  }
  return parts;
}

void var_rad_rot_ellipse::transform(QELtransf const& transf) {
  // The angle is left out, since scaling does not change it.
  for (quantity const axis : {major_axis, minor_axis}) {
    for (double& value : ends_[axis]) value *= transf.scaling();
  }
}

// Pairs of start and end go first and the flag last, the order in which restore_radius reads them.
void var_rad_rot_ellipse::save_data() const {
  for (auto const& pair : ends_) {
    for (double const value : pair) write_real(value);
  }
  write_int(left_is_reference_);
}

bool var_rad_rot_ellipse::same_law(var_radius const& other, double tol) const {
  auto const& law = static_cast<var_rad_rot_ellipse const&>(other);
  if (left_is_reference_ != law.left_is_reference_) return false;
  for (int which = 0; which < quantities; ++which) {
    for (int end = 0; end < 2; ++end) {
      if (std::abs(ends_[which][end] - law.ends_[which][end]) > tol) return false;
    }
  }
  return true;
}

}  // namespace qel
