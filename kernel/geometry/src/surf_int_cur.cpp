// A spline through points of the intersection would be simpler, but no better than its fit, and whatever rests on the
// curve would inherit the error. So the spline is only a guide, from which each point is solved for. Most of this file
// makes that guide, and carries it on past its ends.
#include "kernel/geometry/surf_int_cur.hpp"

#include <optional>

#include "kernel/base/messages/intersect.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/geometry/curve_leaps.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/src/curve_on_surface.hpp"
#include "kernel/geometry/src/geometry_support.hpp"
#include "kernel/geometry/src/surface_pair.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"

namespace qel {

namespace {

using detail = surface_pair::detail;

subtype_registration const plain_registration("intersection_curve", &surf_int_cur::restore);
subtype_registration const offset_registration("offset_intersection_curve", &off_int_cur::restore);

long points_solved = 0;

surface_pair pair_of(surf_int_cur const& shape) {
  return {{shape.surf(0), shape.surf(1)}, {shape.offset(0), shape.offset(1)}, shape.tangent_ends()};
}

// Along the curve the gap between the surfaces must stay closed. Over a slight ridge they may come to their other
// meeting at the end, and the curve would turn aside to that.
void set_tilts(tangent_end& end, pair_point const& at, QELunit_vector const& along) {
  constexpr double most_lift = 0.5;  // In resolutions, over the whole reach. The weights leave a seventh of it.
  double const sense = sign_of(dot(at.feet[0].normal, at.feet[1].normal));
  double const slope = dot(at.feet[1].normal - sense * at.feet[0].normal, along);
  if (std::fabs(slope) * end.reach > most_lift * QELresabs) return;
  end.tilts[0] = (-0.5 * sense * slope) * along;
  end.tilts[1] = (0.5 * slope) * along;
}

// The reach keeps clear of the other end, unless that is the same point.
tangent_end tangent_end_at(surface_pair const& pair, pair_point const& at, QELunit_vector const& along,
                           QELposition const& middle, QELposition const& other_end) {
  constexpr double reach_fraction = 0.4;
  if (!at.crossing().is_zero(2.0 * std::sqrt(QELresabs))) return {};
  tangent_end end{at.point, {}, reach_fraction * distance(at.point, other_end == at.point ? middle : other_end), {}};
  for (int const side : {0, 1}) {
    end.gaps[side] = dot(at.point - at.feet[side].point, at.feet[side].normal) - pair.offsets[side];
    if (std::fabs(end.gaps[side]) > QELresabs) return {};
  }
  set_tilts(end, at, along);
  return end;
}

// A knot of the guide and of the parameter curves.
struct guide_node {
  double t = 0.0;
  QELposition point;
  QELvector velocity;
  QELpar_pos uv[2];
  QELpar_vec uv_rate[2];
  bool is_folded = false;
};

template <class Point, class Vector>
void hermite_middle(Point const& a, Vector const& da, Point const& b, Vector const& db, double h, Point& middle,
                    Vector& rate) {
  middle = a + (0.5 * (b - a) + 0.125 * h * (da - db));
  rate = 1.5 / h * (b - a) - 0.25 * (da + db);
}

// The least factor by which offsetting scales a spline there. It is 0 at a fold, where a point has no sure foot.
double least_stretch(surface_pair const& pair, pair_point const& at) {
  double least = 1.0;
  for (int const side : {0, 1}) {
    if (!pair.surfaces[side]->parametric() || pair.offsets[side] == 0.0) continue;
    for (double const bend : at.feet[side].curvatures.curvature)
      least = std::min(least, 1.0 + bend * pair.offsets[side]);
  }
  return least;
}

// Makes nodes, and adds more between them until cubics through them follow the curve.
class guide_builder {
 public:
  guide_builder(surface_pair const& pair, double tol) : pair_(pair), tol_(tol) {}

  // What the feet of a node's point must have.
  detail needed() const {
    auto const bends = [&](int side) { return needs_guess(*pair_.surfaces[side]) && pair_.offsets[side] != 0.0; };
    return bends(0) || bends(1) ? detail::curvatures : detail::normals;
  }

  guide_node node_at(double t, pair_point const& at, QELvector const& velocity) const {
    guide_node node{t, at.point, velocity, {at.feet[0].uv, at.feet[1].uv}, {}, least_stretch(pair_, at) < 0.0};
    for (int const side : {0, 1}) {
      if (!needs_guess(*pair_.surfaces[side])) continue;
      double const height = pair_.offsets[side];
      QELvector const on_surface = height != 0.0 ? at.feet[side].curvatures.foot_velocity(velocity, height) : velocity;
      node.uv_rate[side] = pair_.surfaces[side]->param_dir(on_surface, node.uv[side]);
    }
    return node;
  }

  // A smooth stretch takes a few nodes, and one with a kink about as many as the greatest depth. Where the feet jump
  // about, no number is enough, and jumps are left at that depth all along the stretch.
  void add(guide_node const& next, int depth = 0) {
    constexpr int max_depth = 9, most_added = 60, most_jumps = 5;
    if (depth == 0) added_ = jumps_ = 0;
    guide_node calmed = next;
    if (!nodes_.empty()) {
      guide_node last = nodes_.back();
      if (nodes_.size() == 1) calm(last, next);
      calm(calmed, last);
      double error = 0.0;
      std::optional<guide_node> const middle = lost_ ? std::nullopt : true_middle(last, calmed, error);
      double const chord = distance(last.point, next.point);
      double const allowed = std::max(0.1 * QELresabs, std::min(tol_, 2e-3 * chord));
      if (middle && error > allowed && chord > QELresabs && !lost_) {
        if (depth < max_depth) {
          lost_ = ++added_ == most_added;
          add(*middle, depth + 1);
          return add(next, depth + 1);
        }
        lost_ = ++jumps_ > most_jumps;
      }
      worst_ = std::max(worst_, error);
      nodes_.back() = last;
    }
    nodes_.push_back(calmed);
  }

  std::vector<guide_node> const& nodes() const { return nodes_; }
  void put_in_order() { std::ranges::sort(nodes_, {}, &guide_node::t); }
  // Whether the last stretch could not be followed.
  bool lost() const { return lost_; }

  // Adds the node unless an offset surface passes through itself on the way there, where the curve has a crease and its
  // feet jump, or the curve cannot be found between the two, as where a patch folds over beyond its edges.
  bool add_smoothly(guide_node const& next) {
    guide_builder const before = *this;
    broken_ = false;
    add(next);
    if (!broken_) return true;
    *this = before;
    return false;
  }

  double fitol() const { return std::max(2.0 * worst_, QELresabs); }

  bs3_curve_ptr guide() const {
    return bs3_curve_hermite_interp(column([](auto& n) { return n.point; }), column([](auto& n) { return n.velocity; }),
                                    column([](auto& n) { return n.t; }));
  }

  bs2_curve_ptr path(int side) const {
    if (!needs_guess(*pair_.surfaces[side])) return nullptr;
    return bs2_curve_hermite_interp(column([&](auto& n) { return n.uv[side]; }),
                                    column([&](auto& n) { return n.uv_rate[side]; }),
                                    column([](auto& n) { return n.t; }));
  }

 private:
  // Where a surface stands still, as a blend does at the end of its range, a foot's parameters change with any speed.
  // Carried as far as the other node, that would lead to quite another place.
  static void calm(guide_node& node, guide_node const& other) {
    constexpr double most_haste = 10.0, end_of_parabola = 3.0;
    for (int const side : {0, 1}) {
      for (int const d : {u_direction, v_direction}) {
        double const mean = (other.uv[side][d] - node.uv[side][d]) / (other.t - node.t);
        double& rate = node.uv_rate[side][d];
        if (std::fabs(rate) > most_haste * std::max(std::fabs(mean), std::fabs(other.uv_rate[side][d])))
          rate = end_of_parabola * mean;
      }
    }
  }

  template <class Field>
  auto column(Field const& field) const -> std::vector<std::invoke_result_t<Field, guide_node const&>> {
    std::vector<std::invoke_result_t<Field, guide_node const&>> values;
    values.reserve(nodes_.size());
    for (guide_node const& node : nodes_) values.push_back(field(node));
    return values;
  }

  std::optional<guide_node> true_middle(guide_node const& a, guide_node const& b, double& error) {
    double const h = b.t - a.t;
    guide_node guess;
    hermite_middle(a.point, a.velocity, b.point, b.velocity, h, guess.point, guess.velocity);
    for (int const s : {0, 1}) {
      hermite_middle(a.uv[s], a.uv_rate[s], b.uv[s], b.uv_rate[s], h, guess.uv[s], guess.uv_rate[s]);
    }
    QELunit_vector const heading = normalise(guess.velocity);
    pair_point const at = pair_.relax(guess.point, heading, guess.uv, needed());
    broken_ = broken_ || (!a.is_folded && !b.is_folded && least_stretch(pair_, at) < 0.0);
    double const chord = distance(a.point, b.point);
    if (at.error > QELresabs || distance(at.point, guess.point) > 0.5 * chord) {
      broken_ = broken_ || chord > QELresabs;
      return std::nullopt;
    }
    QELvector const velocity = guess.velocity.len() * pair_.direction(at, heading);
    // An error that changes sign in the middle shows only in the tangent.
    error = distance(at.point, guess.point) + 0.15 * std::fabs(h) * (velocity - guess.velocity).len();
    for (int const side : {0, 1}) {
      if (!pair_.surfaces[side]->parametric()) continue;
      error = std::max(error, distance(pair_.surfaces[side]->eval_position(guess.uv[side]), at.feet[side].point));
    }
    return node_at(0.5 * (a.t + b.t), at, velocity);
  }

  surface_pair pair_;
  double tol_;
  double worst_ = 0.0;
  int added_ = 0, jumps_ = 0;  // within the present stretch
  bool lost_ = false, broken_ = false;
  std::vector<guide_node> nodes_;
};

// The samples with their feet. Those that repeat the one before are left out.
std::vector<pair_point> distinct_points(surface_pair const& pair, std::span<intersection_sample const> samples,
                                        std::vector<QELvector>& hints) {
  std::vector<pair_point> points;
  for (intersection_sample const& sample : samples) {
    if (!is_finite(sample.point)) sys_error(CURVE_BAD_DATA);
    if (!points.empty() && points.back().point == sample.point) {
      if (&sample != &samples.back() || points.size() == 1) continue;
      points.pop_back();
      hints.pop_back();
    }
    pair_point& at = points.emplace_back();
    at.point = sample.point;
    for (int const side : {0, 1}) {
      at.feet[side] = pair.surfaces[side]->find_foot(
          sample.point,
          opt_ref<QELpar_pos const>::from_pointer(needs_guess(*pair.surfaces[side]) ? &sample.uv[side] : nullptr),
          {.beyond_edges = true, .curvatures = true});
    }
    hints.push_back(sample.tangent);
  }
  if (points.size() < 2) sys_error(CURVE_BAD_RANGE);
  return points;
}

std::vector<QELunit_vector> directions_at(surface_pair const& pair, std::vector<pair_point> const& points,
                                          std::vector<QELvector> const& hints) {
  constexpr double least_cosine = 0.8;
  std::size_t const count = points.size();
  auto const chord = [&](std::size_t i) -> QELvector {
    return i + 1 < count ? normalise(points[i + 1].point - points[i].point) : QELvector();
  };
  std::vector<QELunit_vector> directions;
  for (std::size_t i = 0; i < count; ++i) {
    QELvector const travel = chord(i) + (i > 0 ? chord(i - 1) : QELvector());
    bool const hinted = dot(hints[i], travel) > 0.0;
    QELunit_vector const estimate = normalise(hinted ? hints[i] : travel);
    QELunit_vector const found = pair.direction(points[i], estimate);
    // Where a surface folds into a point its normal may be anything, and so may the direction that follows from it.
    bool const astray = hinted && dot(found, estimate) < least_cosine && !pair.apex_side(points[i]);
    directions.push_back(astray ? estimate : found);
  }
  return directions;
}

// Of the circular arc that has this chord and turns between these directions.
double arc_length(double chord, QELunit_vector const& from, QELunit_vector const& to) {
  double const half_sine = std::min(0.5 * (to - from).len(), 1.0);
  return half_sine > 1e-6 ? chord * std::asin(half_sine) / half_sine : chord;
}

// Carries a curve on from one of its ends, a step at a time.
class extension_march {
 public:
  extension_march(surf_int_cur const& shape, surface* const (&surfaces)[2], guide_node const& start, int direction)
      : pair_(pair_of(shape)),
        surfaces_{surfaces[0], surfaces[1]},
        builder_(pair_, 0.5 * QELresfit),
        direction_(direction),
        speed_(start.velocity.len()),
        step_(0.25 * shape.range().length()) {
    builder_.add(start);
    pair_point const first = pair_.relax(start.point, normalise(start.velocity), start.uv, builder_.needed());
    if (double const room = least_stretch(pair_, first); room > 0.0) least_stretch_ = std::min(near_fold, 0.5 * room);
    QELvector const crossing = first.crossing();
    if (!crossing.is_zero(least_sine)) sense_ = sign_of(dot(crossing, start.velocity));
    double const far_end = direction > 0 ? shape.range().start_pt() : shape.range().end_pt();
    far_point_ = shape.evaluate(far_end, std::span(&far_velocity_, 1), direction);
  }

  guide_builder& run(double target) {
    constexpr int max_steps = 400;
    double const shortest = std::max(1e-4 * std::fabs(target - last().t), 10.0 * QELresabs / speed_);
    for (int count = 0; count < max_steps && last().t != target && !builder_.lost(); ++count) {
      ORVOExceptionCheck();
      double const remaining = std::fabs(target - last().t), room = room_before_closing();
      if (room < shortest) break;
      double const step = std::min(remaining < 1.2 * step_ ? remaining : step_, room);
      if (advance(step == remaining ? target : last().t + direction_ * step, remaining)) {
        if (step == room) break;
      } else if ((step_ = 0.5 * step) < shortest || !goes_on(shortest)) {
        break;
      }
    }
    return builder_;
  }

 private:
  static constexpr double least_sine = 1e-4;
  static constexpr double most_turn = 0.35;
  static constexpr double near_fold = 0.05;

  guide_node const& last() const { return builder_.nodes().back(); }

  double room_before_closing() const {
    QELvector const ahead = direction_ * (far_point_ - last().point);
    bool const closing = dot(normalise(ahead), normalise(last().velocity)) > 0.95 &&
                         dot(normalise(ahead), normalise(far_velocity_)) > 0.95 && ahead.len() < 1.5 * step_ * speed_;
    return closing ? 0.9 * ahead.len() / speed_ : d3_large_value;
  }

  // Where the curve would be a step on from its last node, if it can follow there.
  std::optional<pair_point> point_ahead(double h) const {
    guide_node const& from = last();
    QELposition const predicted = from.point + h * from.velocity;
    QELpar_pos const guesses[] = {from.uv[0] + h * from.uv_rate[0], from.uv[1] + h * from.uv_rate[1]};
    std::optional<pair_point> found;
    // On blends of blends the search for a point beyond the end may come to nothing.
    trap_errors([&] { found = pair_.relax(predicted, normalise(from.velocity), guesses, builder_.needed()); });
    bool const plausible = found && found->error <= QELresabs &&
                           distance(found->point, predicted) <= 0.5 * most_turn * std::fabs(h) * speed_ &&
                           least_stretch(pair_, *found) > least_stretch_;
    return plausible ? found : std::nullopt;
  }

  // Past the end of what a surface rests on, each shorter step would be sought as long, and as vainly.
  bool goes_on(double shortest) {
    if (probed_ == builder_.nodes().size()) return true;
    probed_ = builder_.nodes().size();
    return point_ahead(direction_ * shortest).has_value();
  }

  bool advance(double t, double remaining) {
    guide_node const from = last();
    double const h = t - from.t;
    QELunit_vector const heading = normalise(from.velocity);
    std::optional<pair_point> met = point_ahead(h);
    if (!met) return false;
    if (!carried(*met)) {
      for (int const side : {0, 1}) grow_surface(side, from.uv[side], met->feet[side].uv, remaining / std::fabs(h));
      met = point_ahead(h);
      if (!met || !carried(*met)) return false;
    }
    pair_point const& at = *met;
    QELunit_vector const tangent = pair_.direction(at, heading);
    double const turn = (tangent - heading).len();
    if (turn > most_turn || (sense_ != 0.0 && sense_ * dot(at.crossing(), tangent) < least_sine)) return false;
    if (!builder_.add_smoothly(builder_.node_at(t, at, speed_ * tangent))) return false;
    if (turn < 0.4 * most_turn) step_ = std::max(step_, 2.0 * std::fabs(h));
    return true;
  }

  bool within(int side, int d, double value) const {
    surface const& on = *surfaces_[side];
    return !on.parametric() || on.periodic(d) || on.range(d).contains(value, 1e-7 * on.range(d).length());
  }

  bool carried(pair_point const& at) const {
    auto const on_side = [&](int side) {
      return within(side, u_direction, at.feet[side].uv.u) && within(side, v_direction, at.feet[side].uv.v);
    };
    return on_side(0) && on_side(1);
  }

  // Growing a surface is costly, so it is asked at once for what the next several steps will need, and not again once
  // it has come to its end.
  void grow_surface(int side, QELpar_pos const& from, QELpar_pos const& to, double steps_left) {
    if (!surfaces_[side]->parametric()) return;
    QELpar_box const held = surfaces_[side]->param_range();
    QELpar_box wanted = held;
    for (int const d : {u_direction, v_direction}) {
      if (!within(side, d, to[d]) && !ended_[side][d])
        wanted.range(d) |= QELinterval(to[d], interpolate(1.1 * std::min(steps_left, 4.0), from, to)[d]);
    }
    if (wanted == held) return;
    extend_surface(*surfaces_[side], wanted);
    QELpar_box const grown = surfaces_[side]->param_range();
    for (int const d : {u_direction, v_direction}) {
      auto const gap = [&](QELpar_box const& box) { return std::fabs(to[d] - box.range(d).clamp(to[d])); };
      ended_[side][d] = ended_[side][d] || gap(grown) > 0.9 * gap(held);
    }
  }

  surface_pair pair_;
  surface* surfaces_[2];
  guide_builder builder_;
  int direction_;
  double speed_;
  double step_;
  double sense_ = 0.0;  // Of travel along N1 x N2; 0 if the march starts at a tangency.
  double least_stretch_ = -d3_large_value;
  bool ended_[2][2] = {};   // Whether a surface hardly grew when it was last asked to, by side and direction.
  std::size_t probed_ = 0;  // The nodes there were when the shortest step was last tried.
  QELposition far_point_;
  QELvector far_velocity_;
};

template <class Spline>
Spline joined(Spline old, Spline added, int direction) {
  QELinterval const range = old.range() | added.range();
  if (direction < 0) std::swap(old, added);
  old.append(std::move(added));
  old.reparam(range.start_pt(), range.end_pt());
  return old;
}

}  // namespace

surf_int_cur::surf_int_cur(bs3_curve_ptr guide, double fitol, surface const& first, surface const& second,
                           bs2_curve_ptr first_pcur, bs2_curve_ptr second_pcur, QELinterval const& safe_range,
                           double first_offset, double second_offset)
    : offsets_{first_offset, second_offset} {
  if (!guide) sys_error(CURVE_UNDEFINED);
  if (first.undefined() || second.undefined()) sys_error(SURFACE_UNDEFINED);
  if (!safe_range.empty()) safe_range_ = safe_range;
  QELinterval const own = guide->range();
  set_range(own, guide->form());
  surface const* const surfaces[] = {&first, &second};
  bs2_curve_ptr paths[] = {std::move(first_pcur), std::move(second_pcur)};
  for (int const side : {0, 1}) {
    bs2_curve_ptr& path = paths[side];
    if (!path && needs_guess(*surfaces[side])) {
      path = fit_feet(sampler_of(*guide), own, guide->discontinuities(1), *surfaces[side], 0.0);
    }
    if (path && path->range() != own) path->reparam(own.start_pt(), own.end_pt());
    set_surface(side, *surfaces[side], std::move(path));
  }
  set_approximation(std::move(guide), fitol > 0.0 ? fitol : QELresfit);
  find_tangent_ends();
  // A guide may be coarser than its tolerance says where it runs on past the stretch that it was fitted to, and between
  // its knots where a surface bends suddenly.
  constexpr double most_coarse = 0.01;
  std::vector<double> places{own.start_pt(), own.end_pt()};
  std::vector<double> const knots = approximation().spline().distinct_knots();
  for (std::size_t i = 1; i < knots.size(); ++i) places.push_back(0.5 * (knots[i - 1] + knots[i]));
  double widest = this->fitol();
  for (double const t : places) {
    double const gap = distance(sample(t).point, held_approximation()->position(t));
    if (gap < most_coarse * own.length()) widest = std::max(widest, gap);
  }
  if (widest > this->fitol()) set_approximation(bs3_curve_copy(held_approximation()), widest);
}

surf_int_cur::surf_int_cur(std::span<intersection_sample const> samples, surface const& first, surface const& second,
                           double first_offset, double second_offset)
    : offsets_{first_offset, second_offset} {
  surface_pair const pair{{&first, &second}, {first_offset, second_offset}, tangent_ends_};
  std::vector<QELvector> hints;
  std::vector<pair_point> points = distinct_points(pair, samples, hints);
  bool const closed = points.size() > 2 && points.back().point == points.front().point;
  if (closed) points.back().point = points.front().point;
  QELposition const& middle = points[points.size() / 2].point;
  std::vector<QELunit_vector> const directions = directions_at(pair, points, hints);
  tangent_ends_[0] = tangent_end_at(pair, points.front(), directions.front(), middle, points.back().point);
  tangent_ends_[1] = tangent_end_at(pair, points.back(), directions.back(), middle, points.front().point);

  std::vector<double> params{0.0};
  for (std::size_t i = 1; i < points.size(); ++i) {
    double const chord = distance(points[i - 1].point, points[i].point);
    params.push_back(params.back() + arc_length(chord, directions[i - 1], directions[i]));
  }
  guide_builder builder(pair, 0.5 * std::min(QELresfit, 1e-3 * params.back()));
  for (std::size_t i = 0; i < points.size(); ++i) {
    builder.add(builder.node_at(params[i], points[i], directions[i]));
    if (builder.lost()) sys_error(INTERSECT_NO_CONVERGENCE);
  }

  bool const smooth = parallel(directions.front(), directions.back(), 1e-4);
  set_range({0.0, params.back()}, !closed ? OPEN : smooth ? PERIODIC : CLOSED);
  set_surface(0, first, builder.path(0));
  set_surface(1, second, builder.path(1));
  set_approximation(builder.guide(), builder.fitol());
  if (find_leap(*this, range())) sys_error(INTERSECT_NO_CONVERGENCE);
}

pair_point surf_int_cur::on_guide(double t) const {
  pair_point at;
  at.point = held_approximation()->position(t);
  for (int const side : {0, 1}) {
    QELpar_pos const guess = given_pcur(side) ? given_pcur(side)->position(t) : QELpar_pos();
    at.feet[side] = surf(side)->find_foot(at.point, guess, {.beyond_edges = true});
  }
  return at;
}

QELunit_vector surf_int_cur::guide_direction(double t) const {
  QELvector velocity[1];
  held_approximation()->evaluate(t, velocity);
  return normalise(velocity[0]);
}

void surf_int_cur::find_tangent_ends() {
  auto const guide_at = [&](double fraction) { return held_approximation()->position(range().interpolate(fraction)); };
  for (int const end : {0, 1}) {
    double const t = range().interpolate(end);
    tangent_ends_[end] =
        tangent_end_at(pair_of(*this), on_guide(t), guide_direction(t), guide_at(0.5), guide_at(1 - end));
  }
}

use_handle<int_cur> surf_int_cur::copy() const { return new surf_int_cur(*this); }

intersection_sample surf_int_cur::sample(double t) const {
  QELvector velocity[1];
  QELposition const near = held_approximation()->evaluate(t, velocity);
  QELpar_pos guesses[side_count];
  for (int const side : {0, 1}) {
    if (given_pcur(side)) guesses[side] = given_pcur(side)->position(t);
  }
  surface_pair const pair = pair_of(*this);
  QELunit_vector const heading = normalise(velocity[0]);
  pair_point const at = pair.relax(near, heading, guesses, detail::normals, true);
  intersection_sample found{at.point, {at.feet[0].uv, at.feet[1].uv}, pair.direction(at, heading)};
  for (int const side : {0, 1}) {
    for (int d = 0; d < 2 && given_pcur(side); ++d) {
      found.uv[side][d] = nearest_periodic(found.uv[side][d], surf(side)->natural_period(d), guesses[side][d]);
    }
  }
  return found;
}

namespace {

struct remembered_point {
  std::size_t order = 0;
  QELposition point;
  QELvector derivatives[2];
  QELpar_pos feet[2];
};
evaluation_memory<remembered_point, 2048> memory;

// The last place past the end of a curve to which its surfaces were followed.
struct last_place {
  double t = 0.0;
  QELposition point{};
  QELvector velocity{};
  QELpar_pos feet[2]{};
};
evaluation_memory<last_place, 64> last_places;
// Whether a curve's end is at a fold.
evaluation_memory<bool, 64> folded_ends;

}  // namespace

QELpar_pos const* surf_int_cur::known_feet(double t, int side) const {
  double const own = form() == PERIODIC ? wrap_into(range(), t, side) : t;
  remembered_point const* const known = memory.find({stamp().value(), own, side});
  return known ? known->feet : nullptr;
}

QELposition surf_int_cur::evaluate_exact(double t, std::span<QELvector> derivatives, int side) const {
  evaluation_key const key{stamp().value(), t, side};
  remembered_point const* known = memory.find(key);
  if (!known || known->order < derivatives.size()) {
    remembered_point fresh;
    fresh.order = derivatives.size();
    std::span const wanted(fresh.derivatives, fresh.order);
    fresh.point = form() != OPEN || range() >> t ? relax_onto(t, wanted, side, fresh.feet)
                                                 : relax_past_end(t, wanted, side, fresh.feet);
    known = &memory.add(key, std::move(fresh));
  }
  std::copy_n(known->derivatives, derivatives.size(), derivatives.begin());
  return known->point;
}

// Whether an offset surface all but folds there, beyond which a point has no sure foot.
bool surf_int_cur::folds_at(double t) const {
  constexpr double near_fold = 1e-6;
  if (offset(0) == 0.0 && offset(1) == 0.0) return false;
  QELvector velocity[1];
  QELposition const near = held_approximation()->evaluate(t, velocity);
  QELpar_pos guesses[side_count];
  for (int const side : {0, 1}) {
    if (given_pcur(side)) guesses[side] = given_pcur(side)->position(t);
  }
  surface_pair const pair = pair_of(*this);
  return least_stretch(pair, pair.relax(near, normalise(velocity[0]), guesses, detail::curvatures)) < near_fold;
}

// Past the end of what they rest on the surfaces may not meet, and each vain search there takes as long as hundreds of
// others. The curve then goes on straight from the last place where they do.
QELposition surf_int_cur::relax_past_end(double t, std::span<QELvector> derivatives, int side,
                                         QELpar_pos (&feet)[side_count]) const {
  constexpr int halvings = 10;
  double const end = range().clamp(t);
  evaluation_key const key{stamp().value(), end, 0};
  auto const place_at = [&](double where) {
    last_place here{.t = where};
    here.point = relax_onto(where, std::span(&here.velocity, 1), 0, here.feet);
    return here;
  };
  last_place const* known = last_places.find(key);
  bool const* folds = known ? nullptr : folded_ends.find(key);
  if (!known && !folds) folds = &folded_ends.add(key, folds_at(end));
  if (!known && *folds) known = &last_places.add(key, place_at(end));
  last_place last = known ? *known : last_place{.t = end};
  if (!known || std::fabs(t - end) <= std::fabs(last.t - end)) {
    surface_pair::search const all_together;
    QELposition found;
    if (trap_errors([&] { found = relax_onto(t, derivatives, side, feet); }).ok()) return found;
    double gap = t;
    for (int i = 0; !known && i < halvings; ++i) {
      double const middle = 0.5 * (last.t + gap);
      if (!trap_errors([&] { last = place_at(middle); }).ok()) gap = middle;
    }
  }
  if (!known) {
    if (last.t == end) last = place_at(end);
    last_places.add(key, last_place(last));
  }
  std::copy_n(last.feet, side_count, feet);
  std::ranges::fill(derivatives, QELvector());
  if (!derivatives.empty()) derivatives[0] = last.velocity;
  return last.point + (t - last.t) * last.velocity;
}

// The point P satisfies (P - G) . G' = 0 for the guide G, and keeps its distance from each surface.
QELposition surf_int_cur::relax_onto(double t, std::span<QELvector> derivatives, int side,
                                     QELpar_pos (&feet)[side_count]) const {
  ++points_solved;
  std::size_t const order = derivatives.size();
  QELvector g[3];
  QELposition const near = held_approximation()->evaluate(t, g, side);
  QELpar_pos guesses[side_count];
  for (int const s : {0, 1}) {
    if (needs_guess(*surf(s))) guesses[s] = given_pcur(s)->position(t);
  }
  surface_pair const pair = pair_of(*this);
  QELunit_vector const heading = normalise(g[0]);
  pair_point const at = pair.relax(near, heading, guesses, static_cast<detail>(order));
  for (int const s : {0, 1}) feet[s] = at.feet[s].uv;
  QELvector const off_guide = at.point - near;
  // One farther from the guide is of another branch: the surfaces are nearly tangent there, or one has folded over.
  bool const astray =
      range() >> t ? !off_guide.is_zero(most_departure(fitol())) : form() == OPEN && at.error > QELresabs;
  if (astray) {
    // Where a surface shrinks to a point at the end of the curve, its normal is lost in rounding just before that.
    double const end = t < range().mid_pt() ? range().start_pt() : range().end_pt();
    if (t == end || std::fabs(t - end) > QELresmch * range().length()) sys_error(INTERSECT_NO_CONVERGENCE);
    return relax_onto(end, derivatives, side, feet);
  }
  if (order == 0) return at.point;

  QELunit_vector const tangent = pair.direction(at, heading);
  if (dot(tangent, heading) < 0.1) {
    std::copy_n(g, order, derivatives.begin());
    return at.point;
  }
  QELvector const velocity = (g[0].len_sq() - dot(off_guide, g[1])) / dot(tangent, g[0]) * tangent;
  derivatives[0] = velocity;
  if (order == 1) return at.point;
  if (pair.apex_side(at)) {
    derivatives[1] = g[1];
    return at.point;
  }

  QELvector const &n0 = at.feet[0].normal, &n1 = at.feet[1].normal;
  double const first_bend = -pair.bending(at, 0, velocity, velocity);
  if (at.crossing().is_zero(10.0 * surface_pair::tangent_sine)) {
    derivatives[1] = g[1] + (first_bend - dot(g[1], n0)) * n0;
    return at.point;
  }
  double const second_bend = -pair.bending(at, 1, velocity, velocity);
  double const along = dot(3.0 * g[0] - 2.0 * velocity, g[1]) - dot(off_guide, g[2]);
  derivatives[1] =
      (first_bend * cross(n1, g[0]) + second_bend * cross(g[0], n0) + along * at.crossing()) / dot(at.crossing(), g[0]);
  return at.point;
}

// The knots of the guide change the speed only, not the shape, and are not reported.
std::vector<double> surf_int_cur::discontinuities(int) const { return held_approximation()->discontinuities(1); }

std::vector<double> surf_int_cur::jumps_of_bend() const {
  std::vector<double> found;
  for (int const side : {0, 1}) {
    if (!given_pcur(side)) continue;
    auto const foot_at = [&](double t) { return sample(t).uv[side]; };
    std::ranges::copy(joints_crossed(*given_pcur(side), *surf(side), 2, foot_at), std::back_inserter(found));
  }
  return found;
}

std::vector<double> jumps_of_bend(curve const& shape) {
  auto const* const marched = int_cur_of<surf_int_cur>(shape);
  std::vector<double> found = marched ? marched->jumps_of_bend() : std::vector<double>();
  if (marched && as<intcurve>(shape).reversed()) std::ranges::for_each(found, [](double& t) { t = -t; });
  return found;
}

void surf_int_cur::transform(QELtransf const& transf) {
  int_cur::transform(transf);
  for (double& each : offsets_) each *= transf.scaling();
  for (tangent_end& end : tangent_ends_) {
    end.point *= transf;
    for (double* const length : {&end.gaps[0], &end.gaps[1], &end.reach}) *length *= transf.scaling();
    for (QELvector& tilt : end.tilts) tilt = transf.turn(tilt);
  }
}

bool surf_int_cur::reparam(QELinterval const& wanted) {
  safe_range_ = (safe_range_ - range().start_pt()) * (wanted.length() / range().length()) + wanted.start_pt();
  reparam_common(wanted);
  return true;
}

void surf_int_cur::extend(QELinterval const& wanted) {
  if (form() != OPEN || wanted.empty()) return;
  if (wanted.bounded_above() && wanted.end_pt() > range().end_pt() + QELresnor) extend_end(wanted.end_pt(), 1);
  if (wanted.bounded_below() && wanted.start_pt() < range().start_pt() - QELresnor) extend_end(wanted.start_pt(), -1);
}

void surf_int_cur::extend_end(double target, int direction) {
  // The march starts on the guide itself, so that joining the two moves nothing.
  guide_node start;
  start.t = direction > 0 ? range().end_pt() : range().start_pt();
  start.point = held_approximation()->evaluate(start.t, std::span(&start.velocity, 1), -direction);
  if (start.velocity.is_zero(QELresnor)) return;
  for (int const side : {0, 1}) {
    if (!needs_guess(*surf(side))) continue;
    start.uv[side] = given_pcur(side)->evaluate(start.t, std::span(&start.uv_rate[side], 1), -direction);
  }
  extension_march march(*this, {writable_surf(0), writable_surf(1)}, start, direction);
  guide_builder& added = march.run(target);
  // Where the surfaces end in a point, the feet beyond it may have no place at all.
  if (added.nodes().size() < 2 || !std::isfinite(added.fitol())) return;
  added.put_in_order();

  auto guide = std::make_unique<bs3_curve_def>(joined(*held_approximation(), *added.guide(), direction));
  double const tol = std::max(fitol(), added.fitol());
  if (safe_range_ >> start.t) safe_range_ |= added.guide()->range();
  for (int const side : {0, 1}) {
    bs2_curve_ptr path = added.path(side);
    // Between two nodes the curve may go farther than at either.
    if (path && surf(side)->parametric()) extend_surface(*writable_surf(side), bs2_curve_box(path.get()));
    if (path) *path = joined(*given_pcur(side), *path, direction);
    set_surface(side, *surf(side), std::move(path));
  }
  set_range(guide->range(), OPEN);
  set_approximation(std::move(guide), tol);
}

void surf_int_cur::save_data() const {
  save_common();
  bs3_curve_save(held_approximation());
  write_real(fitol());
  for (double const each : offsets_) write_real(each);
  write_interval(safe_range_);
  if (get_save_version_number() < first_version_with_extensions) return;
  // They cannot be found again from the guide, once it has been carried on past them.
  for (tangent_end const& end : tangent_ends_) {
    write_real(end.reach);
    if (end.reach == 0.0) continue;
    write_position(end.point);
    for (double const gap : end.gaps) write_real(gap);
  }
}

void surf_int_cur::restore_data() {
  restore_common();
  bs3_curve_ptr guide = bs3_curve_restore();
  if (!guide) restore_failed("intersection curve lacks its guide");
  set_approximation(std::move(guide), read_real());
  for (double& each : offsets_) each = read_real();
  safe_range_ = read_interval();
  for (int const side : {0, 1}) {
    if (!surf(side) || (needs_guess(*surf(side)) && !given_pcur(side)))
      restore_failed("intersection curve lacks a surface");
  }
  if (get_restore_version_number() < first_version_with_extensions) return find_tangent_ends();
  for (tangent_end& end : tangent_ends_) {
    end.reach = read_real();
    if (end.reach == 0.0) continue;
    end.point = read_position();
    for (double& gap : end.gaps) gap = read_real();
    double const t = held_approximation()->nearest_param(end.point);
    set_tilts(end, on_guide(t), guide_direction(t));
  }
}

use_handle<subtype_object> surf_int_cur::restore() {
  use_handle<surf_int_cur> const restored = new surf_int_cur;
  restored->restore_data();
  return restored;
}

off_int_cur::off_int_cur(bs3_curve_ptr guide, double fitol, surface const& first, surface const& second,
                         double first_offset, double second_offset, bs2_curve_ptr first_pcur, bs2_curve_ptr second_pcur,
                         QELinterval const& safe_range)
    : surf_int_cur(std::move(guide), fitol, first, second, std::move(first_pcur), std::move(second_pcur), safe_range,
                   first_offset, second_offset) {}

off_int_cur::off_int_cur(std::span<intersection_sample const> samples, surface const& first, surface const& second,
                         double first_offset, double second_offset)
    : surf_int_cur(samples, first, second, first_offset, second_offset) {}

use_handle<int_cur> off_int_cur::copy() const { return new off_int_cur(*this); }

use_handle<subtype_object> off_int_cur::restore() {
  use_handle<off_int_cur> const restored = new off_int_cur;
  restored->restore_data();
  return restored;
}

std::unique_ptr<intcurve> make_intersection_curve(std::span<intersection_sample const> samples, surface const& first,
                                                  surface const& second, double first_offset, double second_offset) {
  if (first_offset == 0.0 && second_offset == 0.0) {
    return std::make_unique<intcurve>(make_handle<surf_int_cur>(samples, first, second));
  }
  return std::make_unique<intcurve>(make_handle<off_int_cur>(samples, first, second, first_offset, second_offset));
}

long solved_curve_points() { return points_solved; }
void count_solved_curve_points(long again) { points_solved += again; }

}  // namespace qel
