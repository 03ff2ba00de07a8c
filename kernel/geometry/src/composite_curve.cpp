/*
 * Joins curves end to end into one curve with a single running parameter. Each piece holds a
 * curve, the stretch of it in use and the part of the common range it covers, and a linear map
 * between the two ranges carries parameters over. The pieces have to stay in rising order of
 * range: evaluation finds its piece by binary search, and the whole range comes from the first and
 * last piece.
 */
#include "kernel/geometry/discontinuity_info.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/geometry/src/curve_on_surface.hpp"
#include "kernel/geometry/src/geometry_support.hpp"

namespace qel {

namespace {

subtype_registration const registration("composite_curve", &composite_int_cur::restore);

constexpr double joint_slack = 10.0;  // In resolutions: each end may be off its vertex by one.

double map_between(QELinterval const& from, QELinterval const& to, double t) {
  return to.interpolate((t - from.start_pt()) / from.length());
}

QELinterval map_between(QELinterval const& from, QELinterval const& to, QELinterval const& range) {
  return {map_between(from, to, range.start_pt()), map_between(from, to, range.end_pt())};
}

void grow(composite_int_cur::piece& part, QELinterval const& wanted) {
  if (part.range >> wanted) return;
  auto shape = part.shape->make_copy();
  QELinterval const reached = extend_stretch(*shape, part.own_range, map_between(part.range, part.own_range, wanted));
  // The extension may stop short of what was wanted, so the new range follows from what was
  // reached. The rate stays the same: if 0 to 2 covers 0 to 1 and grows to 0 to 3, the range
  // becomes 0 to 1.5.
  part = {std::move(shape), reached, map_between(part.own_range, part.range, reached)};
}

}  // namespace

composite_int_cur::composite_int_cur(std::vector<piece> pieces) : pieces_(std::move(pieces)) {
  auto const sound = [](piece const& part) {
    return part.shape && is_stretch(part.own_range) && is_stretch(part.range);
  };
  if (pieces_.empty() || !std::ranges::all_of(pieces_, sound)) sys_error(CURVE_BAD_RANGE);
  set_range(pieces_.front().range | pieces_.back().range, CLOSURE_UNSET);
}

std::size_t composite_int_cur::size() const {
  std::size_t total = sizeof(*this) + common_size();
  for (piece const& part : pieces_) total += sizeof(piece) + part.shape->size();
  return total;
}

use_handle<int_cur> composite_int_cur::copy() const { return new composite_int_cur(*this); }

QELposition composite_int_cur::evaluate_exact(double t, std::span<QELvector> derivatives, int side) const {
  // The small shift picks the piece at a joint: side -1 gives the one before, 0 or 1 the one
  // after. The search leaves out the last piece, which therefore also takes any parameter beyond
  // the end.
  double const probe = t + side * spline_knot_tolerance;
  piece const& part = *std::partition_point(pieces_.begin(), pieces_.end() - 1,
                                            [&](piece const& each) { return each.range.end_pt() <= probe; });
  QELposition const point = part.shape->evaluate(map_between(part.range, part.own_range, t), derivatives, side);
  double const rate = part.own_range.length() / part.range.length();
  double factor = 1.0;
  // By the chain rule the k-th derivative needs the k-th power of the rate, which factor builds
  // up: at a rate of 2, the third is multiplied by 8.
  for (QELvector& derivative : derivatives) derivative *= factor *= rate;
  return point;
}

std::vector<double> composite_int_cur::discontinuities(int order) const {
  order = std::clamp(order, 1, max_curve_order);
  discontinuity_info found;
  for (piece const& part : pieces_) {
    for (double const t : part.shape->subset(part.own_range)->discontinuities(order)) {
      found.add_discontinuity(map_between(part.own_range, part.range, t), order);
    }
    // The start of the first piece is a joint only where a periodic curve closes on itself.
    if (&part == &pieces_.front() && form() != PERIODIC) continue;
    double const joint = part.range.start_pt();
    QELvector below[max_curve_order], above[max_curve_order];
    evaluate(joint, std::span(below, order), -1);
    evaluate(joint, std::span(above, order), 1);
    for (int k = 0; k < order; ++k) {
      // Dividing by powers of the range length gives the tolerance the units of the derivative
      // compared. With a speed of 2 and a piece 0.5 long, second derivatives may differ by 4e-6.
      double const negligible = 1e-6 * above[0].len() / std::pow(part.range.length(), k);
      if (!same_vector(below[k], above[k], negligible)) found.add_discontinuity(joint, order);
    }
  }
  return found.all_discontinuities(order);
}

void composite_int_cur::transform(QELtransf const& transf) {
  int_cur::transform(transf);
  for (piece& part : pieces_) part.shape = transformed_copy(*part.shape, transf);
}

bool composite_int_cur::reparam(QELinterval const& wanted) {
  // Has to come before reparam_common, as the map starts from the old range.
  for (piece& part : pieces_) part.range = map_between(range(), wanted, part.range);
  reparam_common(wanted);
  return true;
}

void composite_int_cur::extend(QELinterval const& wanted) {
  if (form() != OPEN) return;
  // Only the two outer pieces can grow, as the others have neighbours at both ends. With a single
  // piece both calls work on the same one in turn.
  grow(pieces_.front(), pieces_.front().range | wanted.start_pt());
  grow(pieces_.back(), pieces_.back().range | wanted.end_pt());
  set_range(pieces_.front().range | pieces_.back().range, CLOSURE_UNSET);
}

void composite_int_cur::save_data() const {
  write_int(static_cast<int>(pieces_.size()));
  for (piece const& part : pieces_) {
    part.shape->save_curve();
    write_interval(part.own_range);
    write_interval(part.range);
  }
  save_common();
}

use_handle<subtype_object> composite_int_cur::restore() {
  std::vector<piece> pieces(read_count());
  for (piece& part : pieces) {
    part.shape = required_part(restore_curve());
    part.own_range = read_interval();
    part.range = read_interval();
  }
  auto const restored = make_handle<composite_int_cur>(std::move(pieces));
  // Follows the construction, which sets a range and closure of its own, and matches the place of
  // save_common in save_data.
  restored->restore_common();
  return restored;
}

std::unique_ptr<curve> sg_composite_curve(std::span<curve const* const> curves, std::span<QELinterval const> ranges) {
  if (curves.empty() || curves.size() != ranges.size()) return nullptr;
  std::vector<composite_int_cur::piece> pieces;
  for (std::size_t i = 0; i < curves.size(); ++i) {
    if (!curves[i] || !is_stretch(ranges[i])) return nullptr;
    QELinterval range = ranges[i];
    if (i > 0) {
      composite_int_cur::piece const& last = pieces.back();
      QELvector arriving[1], leaving[1];
      QELposition const end = last.shape->evaluate(last.own_range.end_pt(), arriving, -1);
      if (!same_point(end, curves[i]->evaluate(range.start_pt(), leaving, 1), joint_slack * QELresabs)) return nullptr;
      double const speed = arriving[0].len() * last.own_range.length() / last.range.length();
      // The later piece is stretched until its speed matches the one before. If the first arrives
      // at speed 2 and ends at 1, and the next leaves at speed 6 over 5 to 6, the stretch is 3 and
      // its range 1 to 4. Where either side stands still, the length is kept.
      double const stretch = speed > QELresnor && !leaving[0].is_zero(QELresnor) ? leaving[0].len() / speed : 1.0;
      range = {last.range.end_pt(), last.range.end_pt() + stretch * range.length()};
    }
    pieces.push_back({curves[i]->unsubset(), ranges[i], range});
  }
  return std::make_unique<intcurve>(make_handle<composite_int_cur>(std::move(pieces)));
}

}  // namespace qel
