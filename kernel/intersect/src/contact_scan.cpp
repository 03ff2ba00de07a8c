#include "kernel/intersect/src/contact_scan.hpp"

#include <algorithm>
#include <array>
#include <cmath>

#include "kernel/base/messages/intersect.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/numerics/false_position.hpp"

namespace qel {

namespace {

constexpr double steep_sine = 0.02;    // Above this a crossing is plainly a single one.
constexpr double tangent_sine = 1e-6;  // Below this a meeting is a tangency.
constexpr double steady_frame_cosine = 0.85;
constexpr double arc_to_chord = 1.05;
constexpr double exact_fraction = 1e-3;  // Of the tolerance: a gap that is only rounding.
constexpr double settled_length = 1e-13;
constexpr int max_depth = 40;
constexpr int hidden_turn_depth = 6;
constexpr int max_iterations = 60;
constexpr int most_setbacks =
    4;  // Once within the tolerance, more steps than this that gain nothing are chasing noise.
constexpr int max_band_steps = 2000;
constexpr int most_jumps = 8;  // A curve that is torn in more places than this is only noise.
// Spans halved right down to the tolerance that still do not touch. Only noise needs many.
constexpr int most_near_misses = 100;
// A target whose feet jump about would otherwise be halved down to the tolerance all along the curve.
constexpr std::size_t least_probes = 4000;
constexpr std::size_t probes_per_span = 300;

double distance_to_segment(QELvector const& a, QELvector const& b) {
  double const length_sq = (b - a).len_sq();
  return length_sq > 0.0 ? interpolate(std::clamp(-dot(a, b - a) / length_sq, 0.0, 1.0), a, b).len() : a.len();
}

double sine_of(approach const& at) { return at.velocity.is_zero(0.0) ? 0.0 : at.lean.len() / at.velocity.len(); }

class scanner {
 public:
  scanner(curve const& path, QELinterval const& range, scan_target const& target, double tolerance)
      : path_(path), range_(range), target_(target), tolerance_(tolerance) {}

  std::vector<contact> run() {
    std::vector<double> const breaks = curve_breaks(path_, range_);
    probes_left_ = least_probes + probes_per_span * (breaks.size() + target_.pieces.size());
    longest_step_ = range_.length() /
                    std::max<double>(breaks.size() - 1, CUR_is_straight(path_) && target_.pieces.empty() ? 4 : 16);
    if (target_.pieces.empty()) {
      scan_against_whole(breaks);
    } else {
      scan_against_pieces(breaks);
    }
    std::ranges::sort(contacts_, {}, [](contact const& found) { return found.at.t; });
    merge_at_seam();
    return std::move(contacts_);
  }

 private:
  approach probe(double t, QELpar_pos const& guess) {
    if (probes_left_-- == 0) sys_error(INTERSECT_NO_CONVERGENCE);
    approach at;
    at.t = t;
    at.point = path_.evaluate(t, {&at.velocity, 1});
    target_.locate(at, guess);
    if (!std::isfinite(at.gap.len_sq())) sys_error(INTERSECT_BAD_GEOMETRY);
    at.beyond = !at.overshoot.is_zero(exact_fraction * (tolerance_ + at.gap.len()));
    at.drift = at.lean;
    if (!at.beyond) return at;
    // Just past a side along which the curve runs, the way to the foot is known no better than to its rounding.
    double const away = at.overshoot.len(), rate = dot(at.velocity, at.overshoot) / away;
    double const rounding = settled_length * (1.0 + at.point.from_origin().len()) / away;
    if (std::fabs(rate) > rounding * at.velocity.len()) at.drift += (rate / away) * at.overshoot;
    return at;
  }

  bool touches(approach const& at) const { return at.gap.is_zero(tolerance_); }

  bool covered(QELinterval const& span) const {
    return std::ranges::any_of(explained_, [&](QELinterval const& band) { return band.contains(span, 0.0); });
  }

  // A curve that leaves the target tangentially stays nearly in touch for some way past the band. That is still the
  // same contact, and if the feet are unsure there it would be halved down to the tolerance.
  bool in_tail_of_band(approach const& a, approach const& b) const {
    constexpr double nearly_touching = 4.0;  // in tolerances: what a parabola reaches a band's length further on
    if (std::max(a.gap.len(), b.gap.len()) > nearly_touching * tolerance_) return false;
    return std::ranges::any_of(
        explained_, [&](QELinterval const& band) { return band.contains(QELinterval(a.t, b.t), band.length()); });
  }

  // ---- Finding a point of every contact

  void scan_against_whole(std::vector<double> const& breaks) {
    approach previous = probe(breaks.front(), {});
    for (std::size_t i = 1; i < breaks.size(); ++i) {
      approach const current = probe(breaks[i], {});
      scan(previous, current, 0);
      previous = current;
    }
  }

  void scan_against_pieces(std::vector<double> const& breaks) {
    QELposition start = path_.eval_position(breaks.front());
    for (std::size_t i = 1; i < breaks.size(); ++i) {
      ORVOExceptionCheck();
      QELposition const end = path_.eval_position(breaks[i]);
      for (flat_piece const& piece : target_.pieces) scan_against(piece, {breaks[i - 1], breaks[i]}, start, end, 0);
      start = end;
    }
  }

  // Narrows a span until it is no larger than the piece, so that the piece's middle is a good guess all along it.
  void scan_against(flat_piece const& piece, QELinterval const& span, QELposition const& start, QELposition const& end,
                    int depth) {
    if (!box_of_flat_stretch(start, end).overlaps(piece.box, tolerance_) || covered(span)) return;
    if (depth < max_depth && distance(start, end) > piece.box.diagonal() + tolerance_) {
      QELposition const middle = path_.eval_position(span.mid_pt());
      scan_against(piece, {span.start_pt(), span.mid_pt()}, start, middle, depth + 1);
      scan_against(piece, {span.mid_pt(), span.end_pt()}, middle, end, depth + 1);
      return;
    }
    scan(probe(span.start_pt(), piece.middle), probe(span.end_pt(), piece.middle), 0);
  }

  // Where the curve runs off the end of the target, the gap has a kink, and its rate on the far side is another.
  bool runs_off(approach const& end, approach const& far) const {
    return far.beyond && !end.beyond && touches(end) && dot(end.velocity, far.overshoot) * (far.t - end.t) > 0.0 &&
           same_point(end.point - end.gap, far.point - far.gap, exact_fraction * tolerance_);
  }

  static approach seen_from_beyond(approach end, approach const& far) {
    end.beyond = true;
    end.drift += (dot(end.velocity, far.overshoot) / far.overshoot.len_sq()) * far.overshoot;
    return end;
  }

  void scan(approach const& a, approach const& b, int depth) {
    if (touches(a)) record(a);
    if (touches(b)) record(b);
    double const length = arc_to_chord * distance(a.point, b.point);
    // The gap cannot change faster than the curve moves.
    if (a.gap.len() + b.gap.len() > length + 2.0 * tolerance_ || covered({a.t, b.t})) return;
    if (length <= QELresfit && in_tail_of_band(a, b)) return;
    // A crossing within so short a span would have touched at its ends.
    if (length <= tolerance_) {
      if (!touches(a) && !touches(b) && ++near_misses_ > most_near_misses) sys_error(INTERSECT_NO_CONVERGENCE);
      return;
    }
    if (depth == max_depth && length > QELresfit && ++jumps_ > most_jumps) sys_error(INTERSECT_BAD_GEOMETRY);
    if (runs_off(a, b)) return scan(seen_from_beyond(a, b), b, depth);
    if (runs_off(b, a)) return scan(a, seen_from_beyond(b, a), depth);

    if (depth < max_depth) {
      bool const steady = length <= target_.feature_size && dot(a.frame, b.frame) >= steady_frame_cosine;
      // How far the drift departs from changing linearly, by the cubic through both ends.
      double const step = b.t - a.t;
      double const wobble = (1.5 * (b.gap - a.gap) - 0.75 * step * (a.drift + b.drift)).len();
      double const sag = 0.25 * step * (b.drift - a.drift).len();
      if (steady && distance_to_segment(a.gap, b.gap) > sag + 2.0 * wobble + 2.0 * tolerance_) return;
      // Beyond the target's end the overshoot swamps the drift, and would hide a dip through the target and back.
      bool const hidden_turn = (a.beyond || b.beyond) && dot(a.lean, b.lean) < 0.0 && depth < hidden_turn_depth;
      bool const uneven =
          !steady || hidden_turn || wobble > 0.15 * step * std::max(a.drift.len(), b.drift.len()) + 0.1 * tolerance_;
      // Where that shows over less than this, it is the feet that jump about, as beside the cusp of a patch.
      constexpr double least_uneven = 100.0;  // in tolerances
      if (uneven && length > least_uneven * tolerance_) {
        approach const middle = probe_between(a, b);
        scan(a, middle, depth + 1);
        scan(middle, b, depth + 1);
        return;
      }
    }

    if (stays_alongside(a, b)) return;
    if (dot(a.drift, b.drift) >= 0.0) return scan_monotone(a, b);
    approach const turn = turning_point(a, b, &approach::drift);
    if (touches(turn)) record(turn);
    scan_monotone(a, turn);
    scan_monotone(turn, b);
  }

  // Just out of reach all along, where the rates are mere rounding and would turn anywhere.
  bool stays_alongside(approach const& a, approach const& b) {
    double const unchanged = 1e-3 * tolerance_;
    auto const same_gap = [&](approach const& other) { return std::fabs(other.gap.len() - a.gap.len()) < unchanged; };
    if (touches(a) || touches(b) || !same_gap(b)) return false;
    if ((b.t - a.t) * std::max(a.drift.len(), b.drift.len()) > unchanged) return false;
    approach const middle = probe_between(a, b);
    return !touches(middle) && same_gap(middle);
  }

  // Where the target doubles back, the two ends may have their feet on different legs of it. A gap measured to the
  // farther leg would pass for proof that the nearer is out of reach.
  approach probe_between(approach const& a, approach const& b) {
    approach const& first = nearer(a, b);
    approach const& second = &first == &a ? b : a;
    approach const middle = probe(0.5 * (a.t + b.t), first.place);
    if (middle.gap.len() <= distance(middle.point, second.point - second.gap) + tolerance_) return middle;
    return nearer(middle, probe(middle.t, second.place));
  }

  // The drift at an end may be zero, so the change of the gap says whether it passes its least in between.
  void scan_monotone(approach const& a, approach const& b) {
    QELvector const change = b.gap - a.gap;
    bool const closing = dot(a.gap, change) < 0.0 || dot(a.gap, a.drift) < 0.0;
    bool const opening = dot(b.gap, change) > 0.0 || dot(b.gap, b.drift) > 0.0;
    if (!closing || !opening || covered({a.t, b.t}) || stays_away(a, b)) return;
    approach const least = least_gap(nearer(a, b), {a.t, b.t}, true);
    if (touches(least)) record(least);
  }

  // Alongside the target the gap hardly changes, and the least of what is mere rounding would take long to find.
  bool stays_away(approach const& a, approach const& b) const {
    constexpr double slack = 0.2;  // in tolerances, for what the ends do not show
    double const most_change = (b.t - a.t) * std::max(a.drift.len(), b.drift.len());
    return nearer(a, b).gap.len() > (1.0 + slack) * tolerance_ + most_change;
  }

  static approach const& nearer(approach const& a, approach const& b) {
    return a.gap.len_sq() <= b.gap.len_sq() ? a : b;
  }

  // Newton's method on the gap, kept within a bracket. It may end on the bracket's boundary.
  // Towards a tangency it only ever goes half the way, so it gives up early, if it may, on one that is known already.
  approach least_gap(approach at, QELinterval const& bracket, bool only_if_new = false) {
    constexpr int signs_of_tangency = 2;
    int signs = 0;
    double low = bracket.start_pt();
    double high = bracket.end_pt();
    approach best = at;
    int setbacks = 0;
    for (int i = 0; i < max_iterations; ++i) {
      double const slope = dot(at.gap, at.drift);
      if (at.t > bracket.start_pt() && at.t < bracket.end_pt()) (slope < 0.0 ? low : high) = at.t;
      double const speed = at.velocity.len();
      double const step = at.drift.is_zero(0.0) ? 0.0 : -slope / at.drift.len_sq();
      bool const settled = std::fabs(step) * speed <= settled_length * (1.0 + at.point.from_origin().len()) +
                                                          (touches(at) ? 0.0 : 1e-4 * at.gap.len());
      if ((settled && (touches(at) || i > 0)) || (high - low) * speed <= settled_length) break;
      signs = only_if_new && i > 0 && covered(QELinterval(at.t + 2.0 * step)) ? signs + 1 : 0;
      if (signs == signs_of_tangency) break;
      double t = at.t + step;
      if (settled || t <= low || t >= high) t = 0.5 * (low + high);
      at = probe(t, at.place);
      if (touches(best) && at.gap.len_sq() >= best.gap.len_sq() && ++setbacks > most_setbacks) break;
      best = nearer(at, best);
    }
    return best;
  }

  // Where a rate, which points opposite ways at a and b, turns round.
  approach turning_point(approach const& a, approach b, QELvector approach::*rate) {
    QELvector const axis = b.*rate - a.*rate;
    if (axis.is_zero(0.0)) return b;
    false_position search(a.t, dot(a.*rate, axis), b.t, dot(b.*rate, axis));
    for (int i = 0; i < max_iterations; ++i) {
      double const t = search.next();
      double const moved = std::fabs(t - b.t) * b.velocity.len();
      b = probe(t, b.place);
      search.add(t, dot(b.*rate, axis));
      if (search.last_value() == 0.0 || (i > 0 && moved < 1e-5 * tolerance_)) break;
    }
    return b;
  }

  // ---- Growing a point into its contact

  void record(approach const& start) {
    if (covered(QELinterval(start.t)) || just_beyond_limit(start)) return;
    contact const found = sine_of(start) > steep_sine ? steep_crossing(start) : shallow_contact(start);
    // Near a pole of the target the feet are unsure, and one contact is found again and again with different bands.
    bool const known = covered(QELinterval(found.at.t));
    if (!known) contacts_.push_back(found);
    if (!known || found.shallow) explained_.push_back(found.band());
  }

  // A band stops at the target's end, though the curve is within tolerance of that end a little farther on.
  bool just_beyond_limit(approach const& at) const {
    return std::ranges::any_of(contacts_, [&](contact const& found) {
      return std::ranges::any_of(found.ends, [&](contact_end const& end) {
        return end.limited && std::fabs(end.at.t - at.t) * at.velocity.len() <= 2.0 * tolerance_;
      });
    });
  }

  contact steep_crossing(approach const& start) {
    contact found;
    found.at = start;
    for (int i = 0; i < max_iterations / 10 && !found.at.gap.is_zero(settled_length); ++i) {
      double const t = range_.clamp(found.at.t - dot(found.at.gap, found.at.drift) / found.at.drift.len_sq());
      if (t == found.at.t) break;
      approach const next = probe(t, found.at.place);
      if (next.gap.len_sq() >= found.at.gap.len_sq() || next.lean.is_zero(0.0)) break;
      found.at = next;
    }
    double const reach = tolerance_ / found.at.lean.len();
    found.ends[0].at.t = found.at.t - reach;
    found.ends[1].at.t = found.at.t + reach;
    return found;
  }

  contact shallow_contact(approach const& start) {
    contact found{
        contact_kind::stretch, start, {find_end(start, -1.0, tolerance_), find_end(start, 1.0, tolerance_)}, true};
    if (!is_stretch(found)) {
      settle_point(found);
      return found;
    }
    // Where a stretch peels away, the band runs on past the point at which it starts to.
    approach const middle = probe(found.band().mid_pt(), start.place);
    for (int end : {0, 1}) {
      contact_end& edge = found.ends[end];
      edge.parting = edge.limited ? edge.at.t : find_parting(edge.at, middle).t;
    }
    return found;
  }

  // Walks, with growing steps, to where the gap exceeds the limit.
  contact_end find_end(approach inside, double direction, double limit) {
    double const last = direction < 0.0 ? range_.start_pt() : range_.end_pt();
    double step = std::min(longest_step_, std::sqrt(limit) / (inside.velocity.len() + QELresnor));
    for (int i = 0; i < max_band_steps && inside.t != last; ++i) {
      approach const next = probe(range_.clamp(inside.t + direction * step), inside.place);
      if (!next.gap.is_zero(limit)) return narrow_end(inside, next, limit);
      inside = next;
      step = std::min(longest_step_, 8.0 * step);
    }
    return {inside.beyond ? back_to_edge(inside) : inside, true};
  }

  // Inwards from the end of the band: a fitted curve may be a little off anywhere within it.
  approach find_parting(approach outside, approach const& middle) {
    double const limit = exact_fraction * tolerance_;
    double const inwards = outside.t < middle.t ? 1.0 : -1.0;
    double step = std::sqrt(limit) / (outside.velocity.len() + QELresnor);
    while (step < std::fabs(middle.t - outside.t)) {
      approach const next = probe(outside.t + inwards * step, outside.place);
      if (next.gap.is_zero(limit)) return narrow_end(next, outside, limit).at;
      outside = next;
      step *= 2.0;
    }
    return narrow_end(middle, outside, limit).at;
  }

  contact_end narrow_end(approach inside, approach outside, double limit) {
    for (int i = 0; i < max_iterations && !outside.gap.is_zero(1.2 * limit); ++i) {
      approach const middle = probe(0.5 * (inside.t + outside.t), inside.place);
      (middle.gap.is_zero(limit) ? inside : outside) = middle;
    }
    if (outside.beyond) {
      approach const edge = back_to_edge(outside);
      if (touches(edge)) return {edge, true};
    }
    return {outside, false, dot(outside.gap, outside.frame)};
  }

  // From just beyond the target's end or edge.
  approach back_to_edge(approach const& at) {
    double const rate = dot(at.velocity, at.overshoot);
    if (std::fabs(rate) <= steep_sine * at.velocity.len() * at.overshoot.len()) return at;
    return probe(range_.clamp(at.t - at.overshoot.len_sq() / rate), at.place);
  }

  // A tangency's band ends because the gap grows. A stretch's ends because a curve does, or it has no gap at all.
  bool is_stretch(contact const& found) {
    auto const& [low, high] = found.ends;
    if (found.band().length() * found.at.velocity.len() <= 2.0 * tolerance_) return false;
    if (low.limited && high.limited) return true;
    return std::ranges::all_of(std::array{0.25, 0.5, 0.75}, [&](double fraction) {
      return probe(found.band().interpolate(fraction), found.at.place).gap.is_zero(exact_fraction * tolerance_);
    });
  }

  void settle_point(contact& found) {
    auto const& [low, high] = found.ends;
    if (dot(low.at.lean, high.at.lean) < 0.0) {
      approach const turn = turning_point(low.at, high.at, &approach::lean);
      if (touches(turn)) {
        found.kind = contact_kind::tangent;
        found.at = turn;
        return;
      }
    }
    // The tangency may be at a limit or just past it.
    for (int end : {0, 1}) {
      if (found.ends[end].limited &&
          sine_of(found.ends[end].at) <= 0.1 * sine_of(found.ends[1 - end].at) + tangent_sine) {
        found.kind = contact_kind::tangent;
        found.at = found.ends[end].at;
        return;
      }
    }
    found.at = least_gap(found.at, found.band() | found.at.t);
    for (contact_end const& end : found.ends) {
      if (end.limited) found.at = nearer(end.at, found.at);
    }
    found.kind = sine_of(found.at) < tangent_sine ? contact_kind::tangent : contact_kind::crossing;
  }

  void merge_at_seam() {
    if (contacts_.size() < 2) return;
    contact& first = contacts_.front();
    contact& last = contacts_.back();
    if (first.band().start_pt() > range_.start_pt() || last.band().end_pt() < range_.end_pt() ||
        !same_point(path_.eval_position(range_.start_pt()), path_.eval_position(range_.end_pt()), tolerance_)) {
      return;
    }
    bool const first_is_stretch = first.kind == contact_kind::stretch;
    bool const last_is_stretch = last.kind == contact_kind::stretch;
    if (first_is_stretch && last_is_stretch) return;
    bool keep_last = last_is_stretch;
    if (!first_is_stretch && !last_is_stretch) {
      bool const tangent = first.kind == contact_kind::tangent || last.kind == contact_kind::tangent;
      keep_last = tangent ? sine_of(last.at) + QELresnor < sine_of(first.at)
                          : last.at.gap.len() + QELresmch < first.at.gap.len();
    }
    contacts_.erase(keep_last ? contacts_.begin() : contacts_.end() - 1);
  }

  curve const& path_;
  QELinterval range_;
  scan_target const& target_;
  double tolerance_;
  double longest_step_ = 0.0;
  std::size_t probes_left_ = least_probes;
  int jumps_ = 0;
  int near_misses_ = 0;
  std::vector<contact> contacts_;
  std::vector<QELinterval> explained_;  // The bands of the contacts, which need no further search.
};

}  // namespace

std::vector<contact> scan_contacts(curve const& path, QELinterval const& range, scan_target const& target,
                                   double tolerance) {
  if (range.empty()) return {};
  if (!range.finite()) sys_error(INTERSECT_UNBOUNDED);
  return scanner(path, range, target, tolerance).run();
}

QELinterval finite_window(curve const& path, QELinterval const& range, QELinterval interest) {
  constexpr double farthest = 1e7;
  if (range.finite() || range.empty()) return range;
  double const unit = 1.0 / path.eval_deriv_len(0.0);
  interest &= QELinterval(-farthest * unit, farthest * unit);
  if (range.bounded_below()) interest |= range.start_pt();
  if (range.bounded_above()) interest |= range.end_pt();
  return range & enlarge_interval(interest, unit + 0.1 * interest.length());
}

QELinterval shadow_of_box(curve const& line, QELbox const& box) {
  QELinterval shadow;
  for (int corner = 0; corner < QELbox::corner_count; ++corner) shadow |= line.foot_param(box.corner(corner));
  return shadow;
}

std::vector<stretch_end> reported_ends(contact const& stretch, curve const& path, QELinterval const& range,
                                       QELinterval const& window, QELbox const& box) {
  QELinterval const band(stretch.ends[0].parting, stretch.ends[1].parting);
  QELinterval span(band.start_pt() <= window.start_pt() ? range.start_pt() : band.start_pt(),
                   band.end_pt() >= window.end_pt() ? range.end_pt() : band.end_pt());
  if (CUR_is_straight(path) && box.finite()) {
    span &= path.param_range(enlarge_box(box, QELresabs));
  } else if (span.finite() && !(path.bound(span) && box)) {
    return {};
  }
  if (span.empty()) return {};

  std::vector<stretch_end> ends;
  if (span.bounded_below()) ends.push_back({span.start_pt(), &stretch.ends[0], !stretch.ends[0].limited, false});
  if (span.bounded_above()) ends.push_back({span.end_pt(), &stretch.ends[1], false, !stretch.ends[1].limited});
  if (ends.empty()) ends.push_back({0.0, &stretch.ends[0], false, false});
  return ends;
}

}  // namespace qel
