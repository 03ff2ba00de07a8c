/*
 * Builds one defining curve along a whole sequence of blended edges and hands it to each variable
 * blend in it. Every edge gets sample parameters, its blend turns them into spine points, and
 * these are joined in sequence order, cleaned of reversals and interpolated by a spline. Radius
 * functions depend on the parameter of the curve they were made for, so where needed they are
 * first moved: a plane square to the old curve at each knot is met with the new curve, and the
 * crossing becomes the new parameter. This must happen before the blends receive the new curve. If
 * no curve can be made, the blends stay as they were.
 */
#include "blnd/blend_stage1_geom_var/src/spine_defining_curve.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/radius_functions.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom_var/edge_chain_curve.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/numerics/cvec.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr int usual_samples = 13;

// ---- Where to sample an edge

// At steps of a twelfth of the range, or as much less as keeps the edge's turn between them below an angle. Empty if
// that takes too many.
std::vector<double> determine_num_spine_pts(EDGE const* edge, double cos_tol) {
  constexpr int max_samples = 1000;
  QELinterval const range = edge->param_range();
  double const step = range.length() / (usual_samples - 1);
  // Less than half a step before the end, the sample moves onto the end itself. The small margin
  // keeps rounding from deciding the case where exactly half a step is left.
  double const snap = 0.5 * step * (half_a_step_is_a_sample() ? 1.0 - QELresnor : 1.0);

  std::vector<double> params{range.start_pt()};
  QELunit_vector last = edge_param_dir(edge, params.back());
  auto const turns = [&](double t) { return dot(edge_param_dir(edge, t), last) < cos_tol; };
  // An exact comparison is enough, because the last sample is assigned from the end of the range
  // and not summed up to it.
  while (params.back() != range.end_pt()) {
    if (std::ssize(params) >= max_samples) return {};
    double t = params.back() + step;
    if (t > range.end_pt() || std::fabs(t - range.end_pt()) < snap) t = range.end_pt();
    double gap = t - params.back();
    // Both the candidate and the point half way to it must keep near the last direction; the
    // second catches a stretch that turns away and back. From 0 with a step of 1 it tests 1 and
    // 0.5, then 0.5 and 0.25.
    while (turns(t) || turns(t - 0.5 * gap)) {
      gap *= 0.5;
      t -= gap;
      // At a sharp corner no gap is short enough, so the halving has to be given up.
      if (gap < QELresnor * range.length()) return {};
    }
    params.push_back(t);
    last = edge_param_dir(edge, t);
  }
  return params;
}

// Whether the edge bends to and fro.
bool winds(EDGE const* edge) {
  constexpr int probes = 10;
  constexpr int most_flips = 3;
  if (!edge->geometry()) return false;
  QELvector last_bend;
  int flips = 0;
  for (int i = 0; i < probes; ++i) {
    QELvector derivs[2];
    edge->geometry()->equation().evaluate(edge->curve_range().interpolate(i / (probes - 1.0)), derivs);
    // A straight spot has no bending direction. It is passed over, and the bends before and after
    // it are compared with each other.
    if (derivs[1].len() <= QELresabs) continue;
    QELvector const bend = derivs[0] * derivs[1];
    if (last_bend.len() > QELresabs && dot(last_bend, bend) < 0.0) ++flips;
    last_bend = bend;
  }
  return flips > most_flips;
}

// An empty result tells the caller to space the samples evenly.
std::vector<double> sample_params(EDGE const* edge, bool alone) {
  // As cosines, these limits allow turns of about 18 and 26 degrees between samples.
  constexpr double largest_turn = 0.951;
  constexpr double largest_turn_of_winding = 0.9;
  if (!winding_edges_are_sampled_by_their_turns()) return {};
  if (alone && !edge->periodic() && single_edges_are_sampled_by_their_turns())
    return determine_num_spine_pts(edge, largest_turn);
  return winds(edge) ? determine_num_spine_pts(edge, largest_turn_of_winding) : std::vector<double>();
}

// The first or the last step between samples, in space.
double end_step(EDGE const* edge, std::vector<double> const& params, blend_end end) {
  std::size_t const i = end == at_start ? 1 : params.size() - 1;
  return distance(edge_param_pos(edge, params[i - 1]), edge_param_pos(edge, params[i]));
}

// A spline through points far apart swings out where they suddenly come close together, by more than the radius of a
// small ball. So the steps grow gradually from those of a neighbour whose samples are much closer.
void lead_in(EDGE const* edge, blend_end end, double neighbour_step, std::vector<double>& params) {
  constexpr double sudden = 8.0, growth = 2.0;
  double const step = end_step(edge, params, end);
  // Written with negations so that a step that is not a number also ends here.
  if (!(neighbour_step > QELresabs) || !(step > sudden * neighbour_step)) return;
  double const from = end == at_start ? params.front() : params.back();
  // Negative at the end of the edge, so the same formula below places samples inwards from either
  // end.
  double const span = (end == at_start ? params[1] : params[params.size() - 2]) - from;
  // With a neighbour's step of 1 and a step of 30 here, samples are added at 2, 6 and 14, which
  // makes steps of 2, 4, 8 and 16. The loop stops once the remainder would be shorter than the
  // distance already covered.
  for (double away = growth * neighbour_step; growth * away < step; away = growth * (away + neighbour_step))
    params.push_back(from + away / step * span);
  std::ranges::sort(params);
}

std::vector<std::vector<double>> sample_params_along(std::vector<blend_edge*> const& edges) {
  std::vector<std::vector<double>> params;
  for (blend_edge const* edge : edges) {
    params.push_back(sample_params(edge->edge, edges.size() == 1));
    if (!params.back().empty()) continue;
    for (int i = 0; i < usual_samples; ++i)
      params.back().push_back(edge->edge->param_range().interpolate(i / (usual_samples - 1.0)));
  }
  // Neighbours are compared by the samples they had before any were added; otherwise the points
  // put in on one side of a join would hide the jump from the other side.
  std::vector<std::vector<double>> const plain = params;
  for (std::size_t next = 1; next < edges.size(); ++next) {
    std::size_t const last = next - 1;
    // Which end of the edge touches the join depends on its sense: a reversed edge is left at its
    // own start.
    blend_end const leaving = edges[last]->sense == FORWARD ? at_end : at_start;
    blend_end const arriving = edges[next]->sense == FORWARD ? at_start : at_end;
    lead_in(edges[last]->edge, leaving, end_step(edges[next]->edge, plain[next], arriving), params[last]);
    lead_in(edges[next]->edge, arriving, end_step(edges[last]->edge, plain[last], leaving), params[next]);
  }
  return params;
}

void sample_spines(std::vector<blend_edge*> const& edges) {
  std::vector<std::vector<double>> const params = sample_params_along(edges);
  for (std::size_t i = 0; i < edges.size(); ++i) {
    blend_edge* const edge = edges[i];
    // Cleared first, so that an edge without a blend keeps no old samples and collect_points
    // leaves it out.
    edge->spine_data = {};
    ATTRIB_FFBLEND* const blend = find_ffblend_attrib(edge->edge);
    if (!blend) continue;
    QELunit_vector start;
    QELunit_vector end;
    std::vector<QELposition> const points =
        blend->sample_spine(static_cast<int>(params[i].size()), params[i], start, end);
    edge->spine_data.set_sample_data(points, start, end);
  }
}

// ---- The points of the curve

// In the order of the sequence. Of the samples at vertices, only those at its two ends count.
std::vector<QELposition> collect_points(std::vector<blend_edge*> edges) {
  // Edges without samples go first, so that front and back below are the outermost edges that do
  // contribute.
  std::erase_if(edges, [](blend_edge const* edge) { return edge->spine_data.n_samples() < 2; });
  std::vector<QELposition> points;
  for (blend_edge const* edge : edges) {
    std::vector<QELposition> own = edge->spine_data.samples;
    if (edge->sense == REVERSED) std::ranges::reverse(own);
    // Both samples at an inner vertex are left out, the one that ends an edge and the one that
    // starts the next. Two edges of 13 samples give 12 + 12 = 24 points.
    points.insert(points.end(), own.begin() + (edge == edges.front() ? 0 : 1),
                  own.end() - (edge == edges.back() ? 0 : 1));
  }
  return points;
}

// A vector too short to have a direction becomes zero, and its dot products then count as neither
// a turn nor an opposite bend.
QELvector scaled(QELvector const& v) {
  double const size = v.len();
  return size > QELresnor ? v / size : QELvector();
}

// Drops points at which the list turns back or zigzags.
std::vector<QELposition> massage_crv_pts(std::vector<QELposition> const& points) {
  constexpr double sharp = 0.45;
  std::size_t const n = points.size();
  if (n < 3) return points;
  std::vector<QELposition> kept{points.front()};
  std::size_t reference = 0;
  bool skip_next = false;
  for (std::size_t i = 1; i + 1 < n; ++i) {
    QELvector const onwards = points[i + 1] - points[i];
    QELvector const arriving = points[i] - points[reference];
    // Places 0, 2, 1, 3 on a line lose the 2, since the way on from it leads back, and become 0,
    // 1, 3. A point that coincides with the next gives zero and is dropped too.
    if (dot(onwards, arriving) <= 0.0) continue;
    if (zigzags_are_left_out_of_spines()) {
      // The second corner of a zigzag goes with the first, which set the flag.
      if (std::exchange(skip_next, false)) continue;
      // A turn of more than about 63 degrees is a candidate. The limits leave the first and last
      // few points alone and keep the look ahead within the list.
      if (kept.size() > 3 && i + 4 < n && dot(scaled(onwards), scaled(arriving)) < sharp) {
        QELvector const bend = scaled(arriving * onwards);
        QELvector const next_bend = scaled(onwards * (points[i + 2] - points[i + 1]));
        // Opposite bends at this point and the next make a zigzag; two bends the same way are a
        // real corner and stay.
        skip_next = dot(bend, next_bend) < -QELresnor;
        if (skip_next) continue;
      }
    }
    kept.push_back(points[i]);
    reference = i;
  }
  kept.push_back(points.back());
  return kept;
}

// How far along the line from a to b.
double line_param(QELposition const& p, QELposition const& a, QELposition const& b) {
  // The equality test comes first because a and b may coincide with p, and the division would then
  // be by zero.
  return p == a ? 0.0 : dot(p - a, b - a) / (b - a).len_sq();
}

// Lets the ends of a ring's list meet in one point, without overlapping.
void close_ring(std::vector<QELposition>& points) {
  constexpr std::size_t fewest = 4;
  for (bool dropped = true; dropped && points.size() > fewest;) {
    dropped = false;
    std::size_t const last = points.size() - 1;
    if (points[last] == points[last - 1]) {
      points.pop_back();
      dropped = true;
    } else if (line_param(points[0], points[last - 1], points[last]) < 0.5) {
      points.erase(points.begin());
      dropped = true;
    }
    if (points.size() <= fewest) break;
    if (points[0] == points[1]) {
      points.erase(points.begin());
      dropped = true;
    } else if (line_param(points.back(), points[1], points[0]) < 0.5) {
      points.pop_back();
      dropped = true;
    }
  }
  if (points.front() != points.back()) {
    QELposition const& before = points[points.size() - 2];
    // Both ends move to the middle between their neighbours, which makes the list close exactly.
    points.front() = points.back() = before + 0.5 * (points[1] - before);
  }
}

// ---- The curve

struct ring_tangents {
  QELunit_vector start;
  QELunit_vector end;
  bool fixed = false;  // They are to be kept, and not smoothed.
};

// A surface that is closed but not periodic meets itself at a seam without being smooth across it.
bool beside_open_seam(EDGE const* edge) {
  return std::ranges::any_of(faces_of(edge), [](FACE const* face) {
    surface const& shape = face->geometry()->equation();
    return (shape.closed_u() && !shape.periodic_u()) || (shape.closed_v() && !shape.periodic_v());
  });
}

ring_tangents tangents_of(blend_seq const& ring, std::vector<QELposition> const& points) {
  auto const direction = [](blend_edge const* edge, blend_end end) {
    // A reversed edge begins, in the sequence, at its own end, and its direction there has to be
    // turned round.
    bool const edge_start = (end == at_start) == (edge->sense == FORWARD);
    QELunit_vector const own = edge_start ? edge->spine_data.start_dir : edge->spine_data.end_dir;
    return edge->sense == REVERSED ? -own : own;
  };
  auto const set = [](QELunit_vector const& v) { return !same_vector(v, null_unitvec); };

  // Directions are set where the spine was sampled on a seam, or where the ring closes.
  auto const fixes = [&](QELunit_vector const& sampled, blend_edge const* edge) {
    return set(sampled) && (spines_are_led_where_sequences_close() || beside_open_seam(edge->edge));
  };

  ring_tangents tangents{direction(ring.first, at_start), direction(ring.first->prev, at_end)};
  // Decided before the gaps are filled in below, as a direction made up from chords must not count
  // as a sampled one.
  tangents.fixed = fixes(tangents.start, ring.first) || fixes(tangents.end, ring.first->prev);
  // The chord across the join, from the last point but one to the second. The first and last
  // points are the same place after close_ring.
  if (!set(tangents.start)) tangents.start = normalise(points[1] - points[points.size() - 2]);
  if (!set(tangents.end)) tangents.end = tangents.start;
  // Directions that differ only by rounding are made identical, so that the curve does not get a
  // tiny kink where it closes.
  if (spines_are_led_where_sequences_close() && parallel(tangents.start, tangents.end, QELresabs))
    tangents.start = tangents.end;
  return tangents;
}

// Returns null if there are too few points or the interpolation fails.
std::unique_ptr<intcurve> make_def_crv(blend_seq const& seq, std::vector<blend_edge*> const& edges) {
  std::vector<QELposition> points = collect_points(edges);
  if (points.size() < 2) return nullptr;
  points = massage_crv_pts(points);
  // A sequence without a last edge is a ring.
  bool const ring = !seq.last;
  if (ring && points.size() > 3) close_ring(points);
  QEL_TRACE(nblend_module_header, 20, "\nafter massaging crv pts: %d points remaining",
            static_cast<int>(points.size()));

  ring_tangents const tangents = ring ? tangents_of(seq, points) : ring_tangents();
  bs3_curve_ptr shape = bs3_curve_interp(points, tangents.start, tangents.end);
  if (!shape) return nullptr;
  // Smoothing at the join could turn the end directions, so it is left out where they are fixed.
  if (ring && !tangents.fixed) c2_if_closed__2(shape);
  bs3_curve_set_form(shape.get());
  return std::make_unique<intcurve>(std::move(shape));
}

// ---- The radius functions

// By chords, as far as a search needs it to start near. The exact length of a curve of blends on blends takes seconds.
// Negative from a later point to an earlier one.
double rough_length(curve const& path, double from, double to) {
  // Besides saving work, this avoids taking a sign from a zero difference.
  if (from == to) return 0.0;
  constexpr int chords = 24;
  QELposition points[chords + 1];
  for (int i = 0; i <= chords; ++i) points[i] = path.eval_position(std::lerp(from, to, i / double{chords}));
  double fine = 0.0;
  double coarse = 0.0;
  for (int i = 0; i < chords; i += 2) {
    fine += distance(points[i], points[i + 1]) + distance(points[i + 1], points[i + 2]);
    coarse += distance(points[i], points[i + 2]);
  }
  // Halving the chords cuts their error to about a quarter, so a third of the gain is added on.
  // For a full unit circle, 24 chords give 6.2653 and 12 give 6.2117, which makes 6.2831 against
  // an exact 6.2832.
  return std::copysign(fine + (fine - coarse) / 3.0, to - from);
}

// Where the new curve crosses the plane square to the old one.
class knot_mapper {
 public:
  knot_mapper(curve const& old_curve, curve const& new_curve)
      : old_(old_curve), old_range_(old_curve.param_range()), new_(&new_curve, new_curve.param_range()) {}

  // Returns one new parameter per knot, in order. Each search starts from the previous result plus
  // the span's share of the new range: with a previous result of 0, a share of 0.2 and a range of
  // 20 long, it starts at 4.
  std::vector<double> map(std::vector<double> const& knots) const {
    std::vector<double> const shares = shares_of_spans(knots);
    std::vector<double> mapped;
    for (std::size_t i = 0; i < knots.size(); ++i) {
      if (std::optional<double> const end = matching_end(knots[i])) {
        mapped.push_back(*end);
        continue;
      }
      if (i == 0) {
        mapped.push_back(crossing(knots[i], proportional(knots[i])));
        continue;
      }
      double const rise = knots[i] - knots[i - 1];
      if (rise <= bs2_curve_knottol()) {
        // Repeated knots must stay exactly equal, since their multiplicity sets how smooth the
        // function is there.
        mapped.push_back(mapped.back());
        continue;
      }
      double next = crossing(knots[i], mapped.back() + shares[i] * new_.range().length());
      // The search has slid back to the previous crossing or before it, although the knot has
      // moved on. A start by proportion of the whole range gives it a second chance.
      if (rise > QELresmch && next - mapped.back() < QELresmch) next = crossing(knots[i], proportional(knots[i]));
      // Knots may not decrease, whatever the search found.
      mapped.push_back(std::max(next, mapped.back()));
    }
    return mapped;
  }

  // How fast the old parameter grows by the new one, where they are at one place; zero where that is not to be told.
  double rate(double t, double mapped, int side) const {
    QELvector old_derivs[2];
    QELposition const from = old_.evaluate(t, old_derivs, side);
    QELvector along;
    QELposition const to = new_.cu().evaluate(mapped, std::span(&along, 1));
    // Comes from differentiating the condition that the offset between the curves is square to the
    // old tangent. For an old circle of radius 1 and a new one of radius 2 about the same centre,
    // both by angle, this is 1 + 1 = 2 and the rate 2 / 2 = 1. Zero or less means the planes
    // already cross each other at that distance.
    double const bend = old_derivs[0].len_sq() - dot(to - from, old_derivs[1]);
    return bend > 0.0 ? std::max(0.0, dot(along, old_derivs[0]) / bend) : 0.0;
  }

 private:
  std::optional<double> matching_end(double knot) const {
    if (radii_keep_their_place_on_new_curves()) return std::nullopt;
    if (std::fabs(knot - old_range_.start_pt()) < bs2_curve_knottol()) return new_.range().start_pt();
    if (std::fabs(knot - old_range_.end_pt()) < bs2_curve_knottol()) return new_.range().end_pt();
    return std::nullopt;
  }

  // How much of the old curve lies between each knot and the one before. The whole is the sum of the same pieces, or
  // the shares would not add up to one.
  std::vector<double> shares_of_spans(std::vector<double> const& knots) const {
    std::vector<double> shares{0.0};
    // The stretches before the first and after the last knot belong to the whole too. They are
    // negative where the knots reach beyond the curve.
    double whole = rough_length(old_, old_range_.start_pt(), knots.front()) +
                   rough_length(old_, knots.back(), old_range_.end_pt());
    for (std::size_t i = 1; i < knots.size(); ++i) {
      shares.push_back(rough_length(old_, knots[i - 1], knots[i]));
      whole += shares.back();
    }
    for (double& share : shares) share /= whole;
    return shares;
  }

  double proportional(double t) const {
    return new_.range().interpolate((t - old_range_.start_pt()) / old_range_.length());
  }
  double crossing(double t, double guess) const {
    CVEC point(&new_, guess);
    point.relax_to_plane(old_.eval_position(t), old_.eval_direction(t));
    return point.t();
  }

  curve const& old_;
  QELinterval old_range_;
  BOUNDED_CURVE new_;
};

std::vector<double> distinct_knots(bs2_curve_def const& function) {
  std::vector<double> knots = function.knots();
  auto const repeats = std::ranges::unique(knots, [](double a, double b) { return b - a <= bs2_curve_knottol(); });
  knots.erase(repeats.begin(), repeats.end());
  return knots;
}

// With the radii that the function has at its knots, and its slopes there.
bs2_curve_ptr through_samples(bs2_curve_def const& function, std::vector<double> const& knots,
                              knot_mapper const& mapper) {
  constexpr double steepest = 3.0;  // A cubic does not turn back then.
  std::size_t const last = knots.size() - 1;
  radius_samples samples{mapper.map(knots), {}};
  std::vector<double> slopes;
  for (std::size_t i = 0; i <= last; ++i) {
    // One-sided at the two ends, looking inwards, as the function need not go on beyond them.
    int const side = i == 0 ? 1 : i == last ? -1 : 0;
    double rate = mapper.rate(knots[i], samples.params[i], side);
    // The spans on either side of the knot, each named by its later end; at the first and last
    // knot both are the same one.
    for (std::size_t const span : {std::max<std::size_t>(i, 1), std::min(i + 1, last)}) {
      double const length = samples.params[span] - samples.params[span - 1];
      // For knots 1 apart that are now 2 apart, the rate is held to 3 * 1 / 2 = 1.5.
      if (length > QELresabs) rate = std::min(rate, steepest * (knots[span] - knots[span - 1]) / length);
    }
    samples.radii.push_back(function.position(knots[i]).u);
    // By the chain rule, the slope by the old parameter times the rate at which that grows by the
    // new one.
    slopes.push_back(function.derivative(knots[i], side).du * rate);
  }
  // A periodic function needs the same slope at both ends, while the rates there were found
  // separately.
  if (function.periodic()) slopes.front() = slopes.back() = std::midpoint(slopes.front(), slopes.back());
  bs2_curve_ptr moved = rad_fcn_from_params(std::move(samples), std::move(slopes));
  if (moved) moved->set_form(function.form());
  return moved;
}

// With one more sample in the middle of each span where the moved function misses the radius. Beside a corner the
// planes square to the old curve meet the new one anywhere, if at all.
std::vector<double> add_missed_samples(bs2_curve_def const& function, std::vector<double> const& samples,
                                       bs2_curve_def const& moved, knot_mapper const& mapper) {
  constexpr double noticeable = 0.005;  // of the radius
  constexpr double least_share = 0.1;   // of the span, for each of its halves
  std::vector<double> halved{samples.front()};
  for (std::size_t i = 1; i < samples.size(); ++i) {
    // Old samples land at even places and midpoints at odd ones, which the filter below relies on.
    halved.insert(halved.end(), {std::midpoint(samples[i - 1], samples[i]), samples[i]});
  }
  std::vector<double> const mapped = mapper.map(halved);
  std::vector<double> kept;
  for (std::size_t i = 0; i < halved.size(); ++i) {
    auto const missed = [&] {
      double const least = least_share * (mapped[i + 1] - mapped[i - 1]);
      double const radius = function.position(halved[i]).u;
      // If a midpoint maps to 0.8 in a span from 0 to 10, its shorter half is under the required 1
      // and it is not used. For a radius of 4, a miss must exceed about 0.02.
      return std::min(mapped[i] - mapped[i - 1], mapped[i + 1] - mapped[i]) > least &&
             std::fabs(moved.position(mapped[i]).u - radius) > noticeable * std::fabs(radius) + QELresabs;
    };
    // Only midpoints are tested, and these have a neighbour on both sides.
    if (i % 2 == 0 || missed()) kept.push_back(halved[i]);
  }
  return kept;
}

bs2_curve_ptr with_radii_in_place(bs2_curve_def const& function, std::vector<double> samples,
                                  knot_mapper const& mapper) {
  constexpr int most_rounds = 3;
  bs2_curve_ptr moved = through_samples(function, samples, mapper);
  // Each round fits the function anew through all samples. Three samples can grow to 5, 9 and at
  // most 17.
  for (int round = 0; moved && round < most_rounds; ++round) {
    std::vector<double> more = add_missed_samples(function, samples, *moved, mapper);
    if (more.size() == samples.size()) break;
    samples = std::move(more);
    moved = through_samples(function, samples, mapper);
  }
  return moved;
}

// The same radii, at the same places along the sequence.
bs2_curve_ptr rad_pz_for_spine(bs2_curve_def const& function, curve const& old_curve, curve const& new_curve) {
  knot_mapper const mapper(old_curve, new_curve);
  std::vector<double> const samples = distinct_knots(function);
  if (radius_functions_keep_their_samples() && samples.size() > 2)
    return with_radii_in_place(function, samples, mapper);
  // Here the control points and weights stay as they are and only the knots move.
  std::vector<double> const knots = mapper.map(function.knots());
  // All knots have fallen together, so there is no function to make; give_radii then leaves the
  // blend's radii alone.
  if (knots.back() - knots.front() < QELresabs) return nullptr;
  return bs2_curve_from_ctrlpts(function.degree(), function.closed(), function.periodic(), function.control_points(),
                                function.weights(), knots);
}

// The first edge answers for the whole sequence. Radii move if it has no variable blend or a
// functional radius. Radii given at two ends may move as well, but only along several edges, and
// in a ring only if there are two radii.
bool keeps_its_radii(blend_seq const& seq) {
  ATTRIB_VAR_BLEND const* const first = find_var_ffblend_attrib(seq.first->edge);
  if (!first || first->radius_form() == functional) return false;
  bool const ring = !seq.last;
  return !sequences_have_functions_between_two_radii() || first->radius_form() != two_ends || seq.first == seq.last ||
         seq.first->next == seq.first || (ring && !first->two_radii());
}

// The functions of one run of variable blends, in the direction of the sequence.
struct run_radii {
  bs2_curve_ptr left;
  bs2_curve_ptr right;
};

run_radii moved_radii(blend_edge const* edge, curve const& old_curve, curve const& new_curve) {
  ATTRIB_VAR_BLEND const* const blend = find_var_ffblend_attrib(edge->edge);
  std::unique_ptr<curve> old_part = old_curve.make_copy();
  if (!CUR_is_intcurve(*old_part)) {
    // A reversed edge takes its range negated, to match a curve that runs with the sequence.
    old_part->limit(edge->sense == REVERSED ? -edge->edge->param_range() : edge->edge->param_range());
  } else if (!edge->prev && !edge->next) {
    // The edge may be a part of a closed curve, and its radii lie on either turn of that.
    old_part->limit(blend->reversed() ? -blend->base_v_range() : blend->base_v_range());
  }
  auto const moved = [&](bs2_curve_ptr function) {
    if (!function) return function;
    // Turned before it is mapped, since the old curve and the new one both run with the sequence.
    if (edge->sense == REVERSED) bs2_curve_reverse(function.get());
    return rad_pz_for_spine(*function, *old_part, new_curve);
  };
  run_radii radii{moved(blend->make_left_radius_bs2()), nullptr};
  if (blend->two_radii() && second_radii_move_to_new_curves()) radii.right = moved(blend->make_right_radius_bs2());
  // Seen along the sequence, the left of a reversed edge is on the right.
  if (edge->sense == REVERSED && radii.right) std::swap(radii.left, radii.right);
  return radii;
}

void give_radii(ATTRIB_VAR_BLEND& blend, run_radii const& radii, bool against_sequence) {
  // A function that could not be moved leaves the blend with the radii it has, rather than giving
  // it one of two.
  if (!radii.left || (blend.two_radii() && !radii.right)) return;
  // Copies, because the same run is handed to several edges and each may need it turned round.
  bs2_curve_ptr left = bs2_curve_copy(radii.left.get());
  bs2_curve_ptr right = bs2_curve_copy(radii.right.get());
  if (against_sequence) {
    bs2_curve_reverse(left.get());
    bs2_curve_reverse(right.get());
    // Undoes the swap in moved_radii, back to the edge's own sides.
    if (right) std::swap(left, right);
  }
  blend.set_radius(functional, std::move(left), std::move(right));
}

// Consecutive edges with variable blends form a run, whose functions are read once, from its first
// edge, before that edge's own radii are replaced. An edge without such a blend ends the run, and
// the next one is read afresh.
void carry_radii_over(std::vector<blend_edge*> const& edges, curve const& old_curve, curve const& new_curve) {
  run_radii radii;
  bool in_run = false;
  for (blend_edge const* edge : edges) {
    ATTRIB_VAR_BLEND* const blend = find_var_ffblend_attrib(edge->edge);
    if (blend && !in_run) radii = moved_radii(edge, old_curve, new_curve);
    in_run = blend != nullptr;
    if (blend) give_radii(*blend, radii, edge->sense == REVERSED);
  }
}

}  // namespace

void spine_def_curve(blend_seq& seq) {
  std::vector<blend_edge*> const edges = seq.edges();
  for (blend_edge const* edge : edges) {
    ATTRIB_FFBLEND* const blend = find_ffblend_attrib(edge->edge);
    if (blend && blend->needs_reorder()) return;
  }
  QEL_TRACE(nblend_module_header, 20, "\n\tIn spine_def_curve(), requested num samples = %d", usual_samples);
  sample_spines(edges);
  std::unique_ptr<intcurve> const along_spine = make_def_crv(seq, edges);
  if (!along_spine) return;

  CURVE* old_curve = nullptr;
  for (blend_edge const* edge : edges) {
    ATTRIB_VAR_BLEND* const blend = find_var_ffblend_attrib(edge->edge);
    // The first variable blend that has a defining curve supplies the old curve for all of them.
    if (blend && !old_curve) old_curve = blend->def_curve();
  }
  geometry_use<CURVE> const keeping(old_curve);
  bool const moves_radii = old_curve && !keeps_its_radii(seq);
  // They are read along the old curve.
  geometry_use<CURVE> const def_curve(make_curve(*along_spine));
  if (moves_radii) carry_radii_over(edges, old_curve->equation(), *along_spine);
  for (blend_edge const* edge : edges) {
    // All variable blends of the sequence share this one curve.
    if (ATTRIB_VAR_BLEND* const blend = find_var_ffblend_attrib(edge->edge)) blend->set_def_curve(def_curve.get());
  }
}

}  // namespace qel
