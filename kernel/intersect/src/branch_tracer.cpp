// One would step along N1 x N2 and pull each point back onto both surfaces. That does where they cross at a good angle.
// But near a tangency the direction fades and other branches come close, and a spline may end within the step. So each
// step is a try, which is judged and then shortened until nothing can have been passed over.
#include "kernel/intersect/src/branch_tracer.hpp"

#include <algorithm>
#include <array>
#include <cmath>

#include "kernel/base/maths.hpp"
#include "kernel/base/messages/intersect.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/geometry/surf_int_cur.hpp"
#include "kernel/intersect/src/exact_sections.hpp"
#include "kernel/intersect/src/subdivision.hpp"
#include "kernel/numerics/false_position.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"

namespace qel {

namespace {

// What one step may do.
constexpr double most_turn = 0.45;
constexpr double most_crossing_change = 0.75;
constexpr double most_swerve = 0.04;  // Of the chord from the mean of the tangents.
constexpr double most_growth = 2.5;
constexpr double aimed_strain = 0.8;

constexpr double box_margin = 0.1;    // Of the extent: how far a branch may stray outside and still come back.
constexpr double longest_step = 0.2;  // Likewise.
constexpr double span_width = 0.02;   // Of a chord: how far its cubic may be from the branch.
constexpr double same_place = 10.0;   // In tolerances, between two settled points.
constexpr double indistinct = 100.0;  // In tolerances, from a terminator.
constexpr double shallow_sine = 0.01;
constexpr double least_tangent_step = 1e-5;  // Of the local scale.
constexpr int max_steps = 5000;              // A hundred times what a usual branch takes.
constexpr double crawling_step = 1e-6;       // Of the extent.
constexpr int most_crawling_steps = 500;     // More of them get nowhere.

// The cubic between two samples, whichever way their tangents point.
QELposition on_span(pair_place const& a, pair_place const& b, double s) {
  QELvector const chord = b.point - a.point;
  double const speed =
      std::copysign(chord.len(), dot(chord, a.tangent + b.tangent)) * (1.0 + (b.tangent - a.tangent).len_sq() / 16.0);
  double const r = 1.0 - s;
  return a.point + (s * s * (3.0 - 2.0 * s)) * chord + (speed * s * r) * (r * a.tangent - s * b.tangent);
}

double fraction_along(pair_place const& a, pair_place const& b, QELposition const& point) {
  return dot(point - a.point, b.point - a.point) / distance_sq(a.point, b.point);
}

// How fast a foot's parameter changes along a tangent; 0 where that is not known.
double foot_speed(pair_foot const& foot, int direction, QELvector const& tangent) {
  if (!foot.has_rates) return 0.0;
  QELvector const across = cross(foot.rate[0], foot.rate[1]);
  double const size_sq = across.len_sq();
  if (!(size_sq > 0.0)) return 0.0;
  double const moved = direction == u_direction ? triple_product(tangent, foot.rate[1], across)
                                                : triple_product(foot.rate[0], tangent, across);
  return moved / size_sq;
}

// Where a torus reaches its axis, or all but does.
void add_sharp_points(surface const& shape, std::vector<QELposition>& points) {
  constexpr double widest_hole = 0.1;
  if (!SUR_is_torus(shape)) return;
  auto const& ring = as<torus>(shape);
  double const radius = std::fabs(ring.minor_radius);
  if (ring.major_radius > (1.0 + widest_hole) * radius) return;
  double const height = std::sqrt(std::max(0.0, radius * radius - ring.major_radius * ring.major_radius));
  points.push_back(ring.centre + height * ring.normal);
  points.push_back(ring.centre - height * ring.normal);
}

}  // namespace

bool is_tangency(pair_place const& at) {
  return at.sine() < shallow_sine && !at.foot[0].normal.is_zero() && !at.foot[1].normal.is_zero();
}

// One way along one branch.
class branch_tracer::march {
 public:
  // It closes a loop on meeting `rejoin`.
  march(branch_tracer& tracer, pair_place const& seed, bool tangent, march_way way, pair_place const* rejoin)
      : samples{seed},
        tracer_(tracer),
        pair_(tracer.pair_),
        tangent_(tangent),
        way_(way),
        sense_(way == march_forwards ? 1.0 : -1.0),
        rejoin_(rejoin) {}

  void run() {
    if (starts_at_end(way_) && !starts_at_end(1 - way_)) return;
    gap_form const form = pair_.form(last());
    step_ = 0.5 * most_turn * form.scale;
    if (!tangent_) step_ = std::min(step_, 0.5 * last().sine() / (std::fabs(form.strong_bend) + QELresnor));
    double const least_step = tangent_ ? least_tangent_step * form.scale : pair_.tolerance();
    step_ = std::max(step_, 4.0 * least_step);

    int crawled = 0;
    for (int i = 0; i < max_steps; ++i) {
      ORVOExceptionCheck();
      step_ =
          std::min({step_, longest_step * pair_.extent() + 4.0 * least_step, longest_clear_step() + 4.0 * least_step});
      if (!tangent_ && reach_terminator()) return;
      if (step_ < least_step) return stall();
      if (step_ < crawling_step * pair_.extent() && ++crawled > most_crawling_steps) break;
      if (std::optional<pair_place> const next = try_step(step_ < 4.0 * least_step); next && !advance(*next)) return;
    }
    sys_error(INTERSECT_NO_CONVERGENCE);
  }

  std::vector<pair_place> samples;
  surf_surf_term_ptr term;
  bool closed = false;
  bool left_box = false;

 private:
  pair_place const& last() const { return samples.back(); }
  QELvector heading() const { return sense_ * last().tangent; }

  bool starts_at_end(int way) const {
    return std::ranges::any_of(tracer_.store_.ends[way], [&](pair_place const& end) {
      return same_point(end.point, last().point, same_place * pair_.tolerance());
    });
  }

  // ---- Stepping

  // Beside the point in which a torus closes up, a branch turns sharply. A longer step might miss that, and even go on
  // along another one.
  double longest_clear_step() const {
    constexpr double share = 0.5;  // of the way there
    double longest = d3_large_value;
    for (QELposition const& point : tracer_.sharp_points_)
      longest = std::min(longest, share * distance(last().point, point));
    return longest;
  }

  // Above 1 the step is too long.
  double strain(pair_place const& next) const {
    pair_place const& from = last();
    QELvector const mean = normalise(sense_ * (from.tangent + next.tangent));
    double worst = std::max((next.tangent - from.tangent).len() / most_turn,
                            std::sqrt((normalise(next.point - from.point) - mean).len() / most_swerve));
    if (!tangent_) {
      worst = std::max(worst, (next.crossing() - from.crossing()).len() /
                                  (most_crossing_change * std::max(from.sine(), next.sine())));
    }
    for (int side : {0, 1}) {
      worst = std::max(worst, (next.foot[side].normal - from.foot[side].normal).len() / most_turn);
      QELpar_vec const moved = next.foot[side].uv - from.foot[side].uv;
      for (int direction : {u_direction, v_direction})
        worst = std::max({worst, std::fabs(moved[direction]) / tracer_.longest_param_step_[side][direction],
                          turning_strain(next, side, direction)});
    }
    return worst;
  }

  // A foot that turns back may have been over an edge of its surface meanwhile, and then come to another branch. So it
  // must have moved as it does on one smooth turn.
  double turning_strain(pair_place const& next, int side, int direction) const {
    constexpr double most_swing = 0.2;
    double const speeds[2] = {sense_ * foot_speed(last().foot[side], direction, last().tangent),
                              sense_ * foot_speed(next.foot[side], direction, next.tangent)};
    if (speeds[0] * speeds[1] >= 0.0) return 0.0;
    double const length = distance(last().point, next.point);
    double const moved = next.foot[side].uv[direction] - last().foot[side].uv[direction];
    double const leap = std::fabs(moved - 0.5 * (speeds[0] + speeds[1]) * length);
    // A parameter that all but stands still turns back with every rounding.
    if (leap * last().foot[side].rate[direction].len() <= pair_.tolerance()) return 0.0;
    return leap / (most_swing * std::fabs(speeds[0] - speeds[1]) * length);
  }

  std::optional<pair_place> step_by(double length) const {
    return tracer_.correct(last(), last().point + length * heading() + (0.5 * length * length) * curvature_,
                           normalise(last().tangent + (sense_ * length) * curvature_), tangent_);
  }

  // Sets the length of the next try as well. The very last try may turn a corner, as at a crease of a spline.
  std::optional<pair_place> try_step(bool last_try) {
    std::optional<pair_place> const next = step_by(step_);
    bool const plausible = next && dot(next->tangent, last().tangent) > 0.0 &&
                           same_point(next->point, last().point, (last_try ? 10.0 : 1.5) * step_);
    double const load = plausible ? strain(*next) : d3_large_value;
    if (load <= 1.0) {
      step_ *= std::min(most_growth, aimed_strain / (load + QELresnor));
      return next;
    }
    if (plausible && last_try && !tangent_ && next->sine() > shallow_sine && corners_left_ > 0) {
      --corners_left_;
      step_ *= most_growth;
      return next;
    }
    if (next && !plausible && !tangent_) look_for_tangency(step_);
    step_ *= std::clamp(aimed_strain / load, 0.35, 0.7);
    return std::nullopt;
  }

  // False if the branch ends within the step.
  bool advance(pair_place next) {
    bool const at_bounds = clip_to_bounds(next);
    if (same_point(next.point, last().point, 0.5 * pair_.tolerance())) return false;
    if (pair_place const* end = first_end_before(next, at_bounds)) {
      closed = end == rejoin_;
      finish_at(carried_round(*end, next));
      return false;
    }
    if (at_bounds) {
      finish_at(next);
      return false;
    }

    double const was_outside = tracer_.box_.distance_to(last().point);
    // What lies ahead may have been reached from inside the box.
    if (was_outside > 0.0 && tracer_.holds(next, tangent_)) return false;
    double const outside = tracer_.box_.distance_to(next.point);
    double const length = distance(next.point, last().point);
    double const loss = last().sine() - next.sine();
    curvature_ = perpendicular_part(sense_ * (next.tangent - last().tangent) / length, next.tangent);
    if (curvature_.len() * length > 1.5 * most_turn) curvature_ = {};
    samples.push_back(next);
    left_box = outside > box_margin * pair_.extent() && outside >= was_outside;
    if (left_box) return false;
    if (tangent_ || loss * 2.0 * step_ <= next.sine() * length) return true;

    // A step over two tangencies at once would not be seen, so it stops short of where the first is expected.
    double const to_tangency = next.sine() * length / loss;
    look_for_tangency(to_tangency);
    step_ = std::min(step_, 0.9 * to_tangency);
    return true;
  }

  // A sliver of a last span would spoil the curve's parametrisation.
  void finish_at(pair_place const& end) {
    constexpr double sliver = 0.1;
    if (samples.size() > 1 &&
        distance(end.point, last().point) < sliver * distance(last().point, samples[samples.size() - 2].point)) {
      samples.pop_back();
    }
    samples.push_back(end);
  }

  pair_place const* first_end_before(pair_place const& next, bool at_bounds) const {
    pair_place const* first = nullptr;
    auto const consider = [&](pair_place const& end) {
      double const near = same_place * pair_.tolerance();
      if (samples.size() == 1 && same_point(end.point, last().point, near)) return;
      if (first && distance_sq(end.point, last().point) > distance_sq(first->point, last().point) - near * near) return;
      if (tracer_.span_holds(last(), next, end, tangent_)) first = &end;
    };
    // As long as the march is near its beginning, that lies behind it. A loop comes back to it from the other side.
    if (rejoin_ && !at_bounds && fraction_along(last(), next, rejoin_->point) > 0.0) consider(*rejoin_);
    for (pair_place const& end : tracer_.store_.ends[way_]) consider(end);
    return first;
  }

  // A place whose feet are known, with their parameters carried on from those of the place before. To look for the feet
  // anew might find others.
  pair_place carried_round(pair_place at, pair_place const& before) const {
    for (int side : {0, 1}) {
      for (int direction : {u_direction, v_direction}) {
        double& value = at.foot[side].uv[direction];
        value = nearest_periodic(value, pair_.surf(side).natural_period(direction), before.foot[side].uv[direction]);
      }
    }
    return at;
  }

  // ---- The edges of splines

  bool clip_to_bounds(pair_place& next) const {
    bool clipped = false;
    for (int side : {0, 1}) {
      if (!pair_.surf(side).parametric()) continue;
      for (int direction : {u_direction, v_direction}) {
        for (int end : {0, 1}) {
          auto const beyond = [&](pair_place const& at) { return tracer_.excess(at, side, direction, end); };
          std::optional<pair_place> const outside = place_beyond(next, beyond);
          if (!outside) continue;
          double const speed = sense_ * foot_speed(last().foot[side], direction, last().tangent);
          next = reach_edge(*outside, beyond, /*heads_inside=*/end == 0 ? speed > 0.0 : speed < 0.0);
          clipped = true;
        }
      }
    }
    return clipped;
  }

  // The end of a step, or else its bulge, if that is over an edge.
  template <class Excess>
  std::optional<pair_place> place_beyond(pair_place const& next, Excess const& beyond) const {
    constexpr double most_bulge = 0.1;
    double const ends[2] = {beyond(last()), beyond(next)};
    if (ends[1] > pair_.tolerance()) return next;
    if (std::max(ends[0], ends[1]) < -most_bulge * distance(last().point, next.point)) return std::nullopt;
    std::optional<pair_place> peak = between(next, 0.5);
    if (peak && beyond(*peak) <= pair_.tolerance()) {
      double const bulge = beyond(*peak) - 0.5 * (ends[0] + ends[1]);
      if (4.0 * bulge <= std::fabs(ends[1] - ends[0])) return std::nullopt;
      peak = between(next, 0.5 + 0.125 * (ends[1] - ends[0]) / bulge);
    }
    return peak && beyond(*peak) > pair_.tolerance() ? peak : std::nullopt;
  }

  template <class Excess>
  pair_place reach_edge(pair_place const& outside, Excess const& beyond, bool heads_inside) const {
    constexpr int max_iterations = 30;
    constexpr double least_dip = 1e-3;  // Of the step.
    double const close = 1e-3 * pair_.tolerance();
    double inside = 0.0;
    double excess = beyond(last());
    if (excess >= -close) {
      // From the edge itself the branch may first dip inside, and be out again long before the end of the step.
      for (inside = 0.5;; inside *= 0.5) {
        std::optional<pair_place> const middle = between(outside, inside);
        if (middle && (excess = beyond(*middle)) < -close) break;
        if (!heads_inside || inside < least_dip) return last();
      }
    }
    false_position search(inside, excess, 1.0, beyond(outside));
    pair_place best = outside;
    for (int i = 0; i < max_iterations; ++i) {
      double const fraction = search.next();
      std::optional<pair_place> const trial = between(outside, fraction);
      if (!trial) break;
      best = *trial;
      search.add(fraction, beyond(best));
      if (std::fabs(search.last_value()) <= close) break;
    }
    return best;
  }

  std::optional<pair_place> between(pair_place const& next, double fraction) const {
    return tracer_.correct(last(), on_span(last(), next, fraction),
                           normalise(interpolate(fraction, last().tangent, next.tangent)), tangent_);
  }

  // ---- Tangencies

  branch_terminator const* terminator_ahead(double reach) const {
    constexpr double ahead_cosine = 0.85;
    branch_terminator const* nearest = nullptr;
    for (branch_terminator const& node : tracer_.store_.terminators) {
      QELvector const to_node = node.at.point - last().point;
      if (to_node.is_zero(reach) && dot(to_node, heading()) > ahead_cosine * to_node.len()) {
        nearest = &node;
        reach = to_node.len();
      }
    }
    return nearest;
  }

  void look_for_tangency(double expected_distance) {
    double const reach = 4.0 * std::max(expected_distance, step_);
    if (terminator_ahead(reach) || (near_miss_ && same_point(*near_miss_, last().point, reach))) return;
    pair_place start = last();
    start.point += 0.5 * expected_distance * heading();
    std::optional<pair_place> const turn = pair_.turning_point(start, reach);
    if (turn && pair_.touching(*turn)) {
      tracer_.add_terminator(*turn);
    } else if (turn) {
      near_miss_ = turn->point;
    }
  }

  // Goes to a terminator that is within a few steps, if the branch plainly leads there; otherwise stops the step short
  // of it.
  bool reach_terminator() {
    branch_terminator const* node = terminator_ahead(4.0 * step_ + indistinct * pair_.tolerance());
    if (!node) return false;
    pair_place const end = arrival_at(*node);
    if (!leads_to(end, is_tangency(node->at)) || stopped_before(end)) {
      step_ = std::min(step_, 0.5 * distance(end.point, last().point));
      return false;
    }
    finish_at(is_tangency(node->at) ? with_settled_tangent(end) : end);
    term = node->term;
    return true;
  }

  bool leads_to(pair_place const& end, bool tangency) const {
    double const length = distance(end.point, last().point);
    if (length <= indistinct * pair_.tolerance()) return true;
    if (!(end.tangent - last().tangent).is_zero(most_turn)) return false;
    // Near the node the next branch is close, and the cubic must stay clear of it all the way.
    return std::ranges::all_of(std::array{0.5, 0.8, 0.95}, [&](double fraction) {
      pair_place const estimate = pair_.feet_of(on_span(last(), end, fraction), last());
      if (tangency && fraction == 0.5 && estimate.sine() > 0.8 * last().sine() + end.sine()) return false;
      if (pair_.touching(estimate)) return true;
      std::optional<pair_place> const found = between(end, fraction);
      return found && same_point(found->point, estimate.point, span_width * length) &&
             (found->tangent - last().tangent).is_zero(most_turn) &&
             (found->crossing() - estimate.crossing()).is_zero(0.25 * found->sine());
    });
  }

  bool stopped_before(pair_place const& end) const {
    double const near = same_place * pair_.tolerance();
    for (int side : {0, 1}) {
      for (int direction : {u_direction, v_direction}) {
        if (tracer_.excess(end, side, direction, 0) > near || tracer_.excess(end, side, direction, 1) > near)
          return true;
      }
    }
    pair_place const* const sooner = first_end_before(end, true);
    return sooner && !same_point(sooner->point, end.point, near);
  }

  // Of the circular arc from one place to another.
  static QELunit_vector mirrored_tangent(pair_place const& from, QELposition const& to) {
    QELunit_vector const chord = normalise(to - from.point);
    return normalise(2.0 * dot(from.tangent, chord) * chord - from.tangent);
  }

  static bool bend_alike(gap_form const& form) { return std::fabs(form.strong_bend) * form.scale <= shallow_sine; }

  // Where the surfaces bend alike too, only the branch itself shows which way it comes in. So it is followed towards
  // the end for as long as that tells more.
  pair_place with_settled_tangent(pair_place end) const {
    constexpr double least_progress = 0.5, settled = 1e-10;
    if (!bend_alike(pair_.form(end))) return end;
    pair_place at = last();
    for (double last_change = most_turn; last_change > settled;) {
      std::optional<pair_place> const nearer =
          tracer_.correct(at, on_span(at, end, 0.5), normalise(at.tangent + end.tangent), tangent_);
      if (!nearer) break;
      at = *nearer;
      QELunit_vector const tangent = normalise(perpendicular_part(mirrored_tangent(at, end.point), end.foot[0].normal));
      double const change = (tangent - end.tangent).len();
      if (!(change < least_progress * last_change)) break;
      end.tangent = tangent;
      last_change = change;
    }
    return end;
  }

  pair_place arrival_at(branch_terminator const& node) const {
    constexpr double asymptote_cosine = 0.995;
    pair_place end = pair_.feet_of(node.at.point, last());
    end.tangent = mirrored_tangent(last(), end.point);
    if (!is_tangency(node.at)) return end;

    gap_form const form = pair_.form(end);
    QELunit_vector const mirrored = end.tangent = normalise(perpendicular_part(end.tangent, end.foot[0].normal));
    if (bend_alike(form)) return end;
    // Two branches may come in at a narrow angle, but N1 x N2 points towards the node on only one of them.
    QELunit_vector const& normal = end.foot[0].normal;
    double const facing = sense_ * dot(normal, end.foot[1].normal);
    for (int which : {0, 1}) {
      QELunit_vector const asymptote = form.asymptote(which);
      double const cosine = dot(asymptote, mirrored);
      bool const runs_this_way = facing * triple_product(normal, form.slope_at(asymptote), asymptote) > 0.0;
      if (std::fabs(cosine) > asymptote_cosine && (runs_this_way || !form.saddle()))
        end.tangent = cosine > 0.0 ? asymptote : -asymptote;
    }
    return end;
  }

  // No step succeeds: the surfaces have merged, or an offset one has folded, or a contact has opened.
  void stall() {
    if (tangent_ || last().sine() < shallow_sine) term = tracer_.add_terminator(last()).term;
    if (term && !same_point(term->term_pos, last().point, pair_.tolerance())) {
      pair_place end = pair_.feet_of(term->term_pos, last());
      double const radius = 2.0 * distance(end.point, last().point);
      while (samples.size() > 1 && same_point(last().point, end.point, radius)) samples.pop_back();
      samples.push_back(end);
      return;
    }
    pair_place const end = last();
    double const crowded = 1e-3 * distance(end.point, samples.front().point);
    while (samples.size() > 1 && same_point(last().point, end.point, crowded)) samples.pop_back();
    // At the fold itself a point has no sure foot on the spline, so the branch stops short of it.
    if (!term && (at_fold(end, 0) || at_fold(end, 1))) return;
    if (!same_point(last().point, end.point, pair_.tolerance())) samples.push_back(end);
  }

  bool at_fold(pair_place const& at, int side) const {
    constexpr double least_stretch = 0.01;
    if (!pair_.surf(side).parametric()) return false;
    if (pair_.offset(side) == 0.0)
      return !same_point(pair_.feet_of(at.point, at).foot[side].point, at.point, pair_.tolerance());
    return std::ranges::any_of(pair_.surf(side).eval_prin_curv(at.foot[side].uv).curvature,
                               [&](double bend) { return 1.0 + bend * pair_.offset(side) < least_stretch; });
  }

  branch_tracer& tracer_;
  offset_pair const& pair_;
  bool tangent_;
  march_way way_;
  double sense_;
  pair_place const* rejoin_;
  double step_ = 0.0;
  QELvector curvature_;
  std::optional<QELposition> near_miss_;
  int corners_left_ = 100;
};

branch_tracer::branch_tracer(offset_pair const& pair, QELpar_box const& first_bounds, QELpar_box const& second_bounds,
                             turned_box const& box, branch_store& store)
    : pair_(pair), box_(box), store_(store) {
  constexpr double least_steps_across = 3.0;
  for (int side : {0, 1}) {
    surface const& shape = pair.surf(side);
    add_sharp_points(shape, sharp_points_);
    if (!shape.parametric()) continue;
    auto const* exact = spl_sur_of<exact_spl_sur>(shape);
    for (int direction : {u_direction, v_direction}) {
      QELinterval range = (side == 0 ? first_bounds : second_bounds).range(direction);
      if (range.empty() || !range.finite()) range = shape.range(direction);
      double const period = shape.natural_period(direction);
      if (period == 0.0 || range.length() < period - QELresnor) bounds_[side].range(direction) = range;
      // A step must not stride over a bump that one span of a B-spline can hold.
      double const spans =
          exact ? exact->approximation().distinct_knots(static_cast<spline_direction>(direction)).size() - 1.0 : 0.0;
      longest_param_step_[side][direction] =
          std::max(range.length(), shape.natural_range(direction).length()) / std::max(least_steps_across, spans);
    }
  }
}

// As a length.
double branch_tracer::excess(pair_place const& at, int side, int direction, int end) const {
  QELinterval const& range = bounds_[side].range(direction);
  if (!range.finite()) return -d3_large_value;
  pair_foot const& foot = at.foot[side];
  QELvector rates[2] = {foot.rate[0], foot.rate[1]};
  if (!foot.has_rates) pair_.surf(side).evaluate(foot.uv, 1, rates);
  return (end == 0 ? range.start_pt() - foot.uv[direction] : foot.uv[direction] - range.end_pt()) *
         rates[direction].len();
}

bool branch_tracer::bring_within_bounds(pair_place& at) const {
  bool within = true;
  for (int side : {0, 1}) {
    surface const& shape = pair_.surf(side);
    if (!shape.parametric()) continue;
    for (int direction : {u_direction, v_direction}) {
      double& value = at.foot[side].uv[direction];
      QELinterval const& range = bounds_[side].range(direction);
      value = reduce_to_range(range, shape.natural_period(direction), value);
      if (!(range >> value) && excess(at, side, direction, value > range.mid_pt()) > pair_.tolerance()) within = false;
    }
  }
  return within;
}

void branch_tracer::admit(pair_place& at) {
  if (bring_within_bounds(at)) return;
  for (int side : {0, 1}) bounds_[side] |= at.foot[side].uv;
}

branch_terminator const* branch_tracer::find_terminator(pair_place const& at) const {
  constexpr double blur_fraction = 0.05;  // Of the local scale: the widest that a flat tangency is taken to be.
  std::optional<double> blur;
  for (branch_terminator const& node : store_.terminators) {
    if (same_point(node.at.point, at.point, same_place * pair_.tolerance())) return &node;
    if (at.sine() >= shallow_sine) continue;
    if (!blur) blur = blur_fraction * pair_.form(at).scale;
    if (!same_point(node.at.point, at.point, *blur)) continue;
    pair_place const middle = pair_.feet_of(interpolate(0.5, node.at.point, at.point), at);
    if (pair_.touching(middle) && middle.sine() <= 2.0 * std::sqrt(pair_.tolerance() / *blur * blur_fraction))
      return &node;
  }
  return nullptr;
}

branch_terminator const& branch_tracer::add_terminator(pair_place const& at) {
  if (branch_terminator const* known = find_terminator(at)) return *known;
  store_.terminators.push_back({at, make_handle<surf_surf_term>(at.point)});
  return store_.terminators.back();
}

// The tangent found points along N1 x N2, or, where the surfaces touch, the way given.
std::optional<pair_place> branch_tracer::correct(pair_place const& near, QELposition const& estimate,
                                                 QELunit_vector const& along, bool tangent) const {
  if (!tangent) {
    std::optional<pair_place> found = pair_.cross_plane(near, estimate, along);
    if (found) found->tangent = normalise(found->crossing());
    return found;
  }
  std::optional<pair_place> found = pair_.valley_floor(near, estimate, along);
  return found && pair_.touching(*found) ? found : std::nullopt;
}

bool branch_tracer::span_holds(pair_place const& a, pair_place const& b, pair_place const& at, bool tangent) const {
  constexpr double plain_sine = 0.2;
  double const near = same_place * pair_.tolerance();
  double const length = distance(a.point, b.point);
  double const fraction = fraction_along(a, b, at.point);
  if (!(std::fabs(fraction - 0.5) <= 0.5 + near / length)) return false;
  QELposition estimate = on_span(a, b, fraction);
  QELunit_vector const along = normalise(interpolate(fraction, a.tangent, b.tangent));
  QELvector const aside = perpendicular_part(at.point - estimate, along);
  if (!aside.is_zero(2.0 * span_width * length + near)) return false;
  if (!tangent && dot(at.crossing(), along) < 0.8 * at.sine() && at.sine() > pair_.tolerance()) return false;
  if (aside.is_zero(near) || (at.sine() > plain_sine && aside.is_zero(0.1 * span_width * length))) return true;

  std::optional<pair_place> const found = correct(fraction < 0.5 ? a : b, at.point - aside, along, tangent);
  if (!found) return true;
  // Where the surfaces touch, the place found may have moved on along the branch.
  if (tangent) return perpendicular_part(found->point - at.point, found->tangent).is_zero(std::sqrt(near));
  return same_point(found->point, at.point, near / std::max(at.sine(), shallow_sine));
}

bool branch_tracer::runs_through(traced_branch const& branch, pair_place const& at, bool tangent) const {
  if (branch.tangent != tangent || !branch.box.contains(at.point, same_place * pair_.tolerance())) return false;
  return std::ranges::adjacent_find(branch.samples, [&](pair_place const& a, pair_place const& b) {
           // Only a point within the sphere on the chord can be on the span.
           return dot(at.point - a.point, at.point - b.point) <= 0.1 * distance_sq(a.point, b.point) &&
                  span_holds(a, b, at, tangent);
         }) != branch.samples.end();
}

bool branch_tracer::holds(pair_place const& at, bool tangent) const {
  return std::ranges::any_of(store_.branches,
                             [&](traced_branch const& branch) { return runs_through(branch, at, tangent); });
}

// A branch that was cut off where it left the box may be traced again from a seed beyond its end.
bool branch_tracer::goes_on_as(traced_branch const& cut_off, traced_branch const& longer) const {
  if (!cut_off.left_box || !(cut_off.box && longer.box)) return false;
  pair_place const *const a = &cut_off.samples[(cut_off.samples.size() - 1) / 2], *const b = a + 1;
  std::optional<pair_place> const middle =
      correct(*a, on_span(*a, *b, 0.5), normalise(a->tangent + b->tangent), cut_off.tangent);
  return middle && runs_through(longer, *middle, cut_off.tangent);
}

void branch_tracer::trace_crossing(pair_place seed, bool backwards, bool forwards) {
  seed.tangent = normalise(seed.crossing());
  trace(seed, false, backwards, forwards);
}

void branch_tracer::trace_tangent(pair_place const& seed) {
  trace(seed, /*tangent=*/true, /*backwards=*/true, /*forwards=*/true);
}

void branch_tracer::trace(pair_place const& seed, bool tangent, bool backwards, bool forwards) {
  march ahead(*this, seed, tangent, march_forwards, &seed);
  if (forwards) ahead.run();
  // A loop that runs along an edge of a spline for a while may have seemed to end there. One of a few resolutions could
  // not be told from an arc.
  constexpr double least_gap = 10.0;
  bool const seems_cut =
      !ahead.term && !same_point(ahead.samples.back().point, seed.point, least_gap * pair_.tolerance());
  bool const may_rejoin = !forwards || ahead.left_box || seems_cut;
  march behind(*this, seed, tangent, march_backwards, may_rejoin ? &ahead.samples.back() : nullptr);
  if (backwards && !ahead.closed) behind.run();

  traced_branch branch{{behind.samples.rbegin(), behind.samples.rend()},
                       {behind.term, ahead.term},
                       tangent,
                       ahead.closed || behind.closed,
                       ahead.left_box || behind.left_box,
                       {}};
  std::size_t const joint = branch.samples.size() - 1;
  branch.samples.insert(branch.samples.end(), ahead.samples.begin() + 1, ahead.samples.end());
  if (branch.samples.size() < 2) return;
  if (joint > 0 && joint + 1 < branch.samples.size()) {
    // The seed may have been very near an end.
    auto const [shorter, longer] = std::minmax(
        {distance(seed.point, branch.samples[joint - 1].point), distance(seed.point, branch.samples[joint + 1].point)});
    if (shorter < 0.1 * longer) branch.samples.erase(branch.samples.begin() + joint);
  }
  for (std::size_t i = 1; i < branch.samples.size(); ++i)
    branch.box |= box_of_flat_stretch(branch.samples[i - 1].point, branch.samples[i].point);
  // Surfaces that touch at a point seem to do so along a stretch that cannot be told from it.
  if (tangent && !branch.loop && branch.box.diagonal() < least_gap * pair_.tolerance()) return;
  std::erase_if(store_.branches, [&](traced_branch const& known) { return goes_on_as(known, branch); });
  store_.branches.push_back(std::move(branch));
}

bool branch_tracer::enters_box(traced_branch const& branch) const {
  constexpr int parts = 8;
  for (std::size_t i = 1; i < branch.samples.size(); ++i) {
    pair_place const& a = branch.samples[i - 1];
    pair_place const& b = branch.samples[i];
    auto const point_at = [&](double part) { return on_span(a, b, part / parts) * box_.upright(); };
    for (double part = 0.0; part < parts; ++part) {
      if (box_of_flat_stretch(point_at(part), point_at(part + 1.0)) && box_.extent()) return true;
    }
  }
  return false;
}

// Nothing can be relaxed onto where the surfaces touch, so the curve is a B-spline that is itself close enough.
std::unique_ptr<curve> branch_tracer::tangent_curve(traced_branch const& branch) const {
  constexpr int max_halvings = 7;
  std::vector<QELposition> points;
  std::vector<QELvector> tangents;
  std::vector<double> params;
  auto const add = [&](pair_place const& at) {
    params.push_back(points.empty() ? 0.0
                                    : params.back() + distance(points.back(), at.point) *
                                                          (1.0 + (at.tangent - tangents.back()).len_sq() / 24.0));
    points.push_back(at.point);
    tangents.push_back(at.tangent);
  };
  auto const refine = [&](auto& self, pair_place const& a, pair_place const& b, int depth) -> void {
    QELvector const turn = a.tangent - b.tangent;
    QELposition const estimate =
        interpolate(0.5, a.point, b.point) + (0.125 * distance(a.point, b.point) * (1.0 + turn.len_sq() / 24.0)) * turn;
    std::optional<pair_place> const middle = correct(a, estimate, normalise(a.tangent + b.tangent), true);
    if (!middle || depth == max_halvings || same_point(middle->point, estimate, 0.25 * pair_.tolerance()))
      return add(b);
    self(self, a, *middle, depth + 1);
    self(self, *middle, b, depth + 1);
  };
  add(branch.samples.front());
  for (std::size_t i = 1; i < branch.samples.size(); ++i) refine(refine, branch.samples[i - 1], branch.samples[i], 0);
  bs3_curve_ptr shape = bs3_curve_hermite_interp(points, tangents, params);
  if (!shape) sys_error(INTERSECT_CURVE_FAILED);
  if (branch.loop) bs3_curve_set_periodic(shape.get());
  return std::make_unique<intcurve>(std::move(shape), 0.0, pair_.surf(0), pair_.surf(1));
}

surf_surf_list branch_tracer::make_record(traced_branch const& branch) const {
  auto record = std::make_unique<surf_surf_int>(nullptr, nullptr, branch.terms[0], branch.terms[1]);
  if (branch.tangent) {
    record->cur = tangent_curve(branch);
  } else {
    std::vector<intersection_sample> samples;
    samples.reserve(branch.samples.size());
    for (pair_place const& at : branch.samples)
      samples.push_back({at.point, {at.foot[0].uv, at.foot[1].uv}, at.tangent});
    record->cur = make_intersection_curve(samples, pair_.surf(0), pair_.surf(1), pair_.offset(0), pair_.offset(1));
  }
  if (!record->cur) sys_error(INTERSECT_CURVE_FAILED);
  QELinterval const range = record->cur->param_range();
  record->start_param = range.start_pt();
  record->end_param = range.end_pt();
  if (branch.tangent) {
    relate_record(*record, range.mid_pt(), true, pair_.surf(0), pair_.surf(1));
  } else {
    set_crossing_relations(*record);
  }
  return record;
}

}  // namespace qel
