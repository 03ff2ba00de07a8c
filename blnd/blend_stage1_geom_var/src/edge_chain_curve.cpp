// The curves of the edges, put end to end, serve for most chains. At tolerant vertices they do not meet, and older
// versions have no such curves. One curve is then fitted through all of them.
#include "blnd/blend_stage1_geom_var/edge_chain_curve.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Not an angle or a cosine: same_direc takes it into its limit on the sine, here sqrt(1.4 *
// QELresfit).
constexpr double chain_tangency = 0.7;
double seam_tangency() { return 10.0 * QELresnor; }
constexpr int cubic = 3;
// Values of drive_curve_c2.
enum drive_curve_route { per_edge_fit, through_samples, smoothed_fit, samples_as_poles };

// Either sense counts.
bool same_direc(QELunit_vector const& a, QELunit_vector const& b, double tolerance) {
  double const sine = (a * b).len();
  return sine < QELresnor || sine < std::sqrt(2.0 * QELresfit * std::fabs(tolerance));
}

// ---- Ordering

VERTEX* end_of(chain_edge const& link, blend_end end) {
  return (end == at_start) != link.reversed ? link.edge->start() : link.edge->end();
}

QELunit_vector direction_at(chain_edge const& link, blend_end end) {
  QELunit_vector const along = (end == at_start) != link.reversed ? edge_start_dir(link.edge) : edge_end_dir(link.edge);
  return link.reversed ? -along : along;
}

// Orders loose edges into one run by matching vertices. An edge taken leaves remaining_, so the
// search comes to a stop on a ring too.
class chain_builder {
 public:
  chain_builder(ENTITY_LIST const& edges, bool tangent) : tangent_(tangent) {
    for (ENTITY* entity : edges) {
      if (is_EDGE(entity)) remaining_.push_back(static_cast<EDGE*>(entity));
    }
  }

  // The first edge in the list fixes the direction. Links are added after it until none fits, then
  // in front of it. Edges AB, CD, CB come out as AB, CB reversed, CD.
  std::vector<chain_edge> build(bool against_first) {
    std::vector<chain_edge> chain;
    if (remaining_.empty()) return chain;
    chain.push_back({remaining_.front(), against_first});
    remaining_.erase(remaining_.begin());
    while (std::optional<chain_edge> const next = take_neighbour(chain.back(), false)) chain.push_back(*next);
    while (std::optional<chain_edge> const next = take_neighbour(chain.front(), true)) {
      chain.insert(chain.begin(), *next);
    }
    return chain;
  }

 private:
  // Where several edges leave the same vertex, the first in the list's order that passes wins.
  // With tangent_ set, an edge that turns a corner is passed over though it shares the vertex.
  std::optional<chain_edge> take_neighbour(chain_edge const& from, bool backward) {
    for (auto edge = remaining_.begin(); edge != remaining_.end(); ++edge) {
      for (bool const reversed : {false, true}) {
        chain_edge const next{*edge, reversed};
        if (end_of(next, backward ? at_end : at_start) != end_of(from, backward ? at_start : at_end)) continue;
        if (tangent_ && !same_direc(direction_at(from, backward ? at_start : at_end),
                                    direction_at(next, backward ? at_end : at_start), chain_tangency)) {
          continue;
        }
        remaining_.erase(edge);
        return next;
      }
    }
    return std::nullopt;
  }

  bool tangent_;
  std::vector<EDGE*> remaining_;
};

// Compares vertices, not positions, so a chain whose ends merely touch is open. A single edge with
// one vertex at both ends is judged like any ring. The chain must not be empty.
chain_closure sequence_closure(std::vector<chain_edge> const& chain) {
  if (end_of(chain.front(), at_start) != end_of(chain.back(), at_end)) return chain_open;
  bool const smooth =
      parallel(direction_at(chain.front(), at_start), direction_at(chain.back(), at_end), seam_tangency());
  return smooth ? chain_closed_smoothly : chain_closed_with_corner;
}

std::vector<VERTEX*> vertices_of(std::vector<chain_edge> const& chain) {
  std::vector<VERTEX*> vertices{end_of(chain.front(), at_start)};
  for (chain_edge const& link : chain) vertices.push_back(end_of(link, at_end));
  return vertices;
}

// ---- The curve of each edge, running with the chain

std::unique_ptr<curve> oriented_curve(chain_edge const& link) {
  // A reversed edge in a reversed link runs with its curve again, hence the test for unequal
  // flags.
  return link.edge->geometry()->trans_curve(NULL_REF, (link.edge->sense() == REVERSED) != link.reversed);
}

// Reversing a curve negates its parameter, so an edge over 2 to 5 is met from -5 to -2 when its
// link is reversed.
QELinterval oriented_range(chain_edge const& link) {
  return link.reversed ? -link.edge->param_range() : link.edge->param_range();
}

// Collects curves and ranges for one composite. curves_ owns the curves and pieces_ points at
// them; the pointers stay good as curves_ grows, because only the unique_ptrs move. pieces_ and
// ranges_ must keep the same length and order.
class curve_pieces {
 public:
  void add(chain_edge const& link) { add(oriented_curve(link), oriented_range(link)); }
  // No more of it than about a length from one of its ends.
  void add_tail(chain_edge const& link, blend_end from, double length) {
    std::unique_ptr<curve> path = oriented_curve(link);
    QELinterval const whole = oriented_range(link);
    // The share is an estimate from the speed at the chosen end: a length of 5 at speed 2 over a
    // range of 10 gives 5 / 20, a quarter of the range. A longer length, or zero speed, takes the
    // whole range without a division.
    double const speed = path->eval_deriv_len(from == at_start ? whole.start_pt() : whole.end_pt());
    double const share = length < speed * whole.length() ? length / (speed * whole.length()) : 1.0;
    add(std::move(path), from == at_start ? QELinterval(whole.start_pt(), whole.interpolate(share))
                                          : QELinterval(whole.interpolate(1.0 - share), whole.end_pt()));
  }
  // Null if they do not connect.
  std::unique_ptr<curve> join() const { return sg_composite_curve(pieces_, ranges_); }

 private:
  void add(std::unique_ptr<curve> path, QELinterval const& range) {
    pieces_.push_back(curves_.emplace_back(std::move(path)).get());
    ranges_.push_back(range);
  }

  std::vector<std::unique_ptr<curve>> curves_;
  std::vector<curve const*> pieces_;
  std::vector<QELinterval> ranges_;
};

std::unique_ptr<curve> composite_curve(std::vector<chain_edge> const& chain) {
  curve_pieces pieces;
  for (chain_edge const& link : chain) pieces.add(link);
  return pieces.join();
}

// ---- A fitted curve

// Makes the joints of the fit simple knots, by moving the copies of each knot apart.
void make_c2(bs3_curve_ptr& joined) {
  static double const spread = bl_drive_spread.value();
  bs3_curve_rem_extra_knots(joined.get(), QELresabs);
  if (joined->degree() < cubic) joined->elevate_degree(cubic);
  if (joined->count() <= cubic + 1) return;

  std::vector<double> knots = joined->knots();
  std::size_t const degree = joined->degree();
  bool changed = false;
  // Interior knots begin after the degree + 1 copies at the start. With a spread of 0.1, knots 0,
  // 1, 1, 1, 3 become 0, 0.9, 1, 1.2, 3: the first copy goes back by a tenth of the span before,
  // the last forward by a tenth of the span after, and a middle one stays.
  for (std::size_t i = degree + 1; i + degree + 1 < knots.size();) {
    std::size_t copies = 1;
    while (copies < cubic && knots[i + copies] < knots[i] + QELresnor) ++copies;
    if (copies > 1) {
      std::size_t const last = i + copies - 1;
      double const before = knots[i] - knots[i - 1];
      double const after = knots[last + 1] - knots[last];
      knots[i] -= spread * before;
      knots[last] += spread * after;
      changed = true;
    }
    i += copies;
  }
  if (!changed) return;
  // The poles are kept, so moving the knots shifts the curve a little near each joint.
  // mark_closure decides the closed and periodic flags anew at the end of fit_chain.
  bs3_curve_ptr smooth = bs3_curve_from_ctrlpts(joined->degree(), /*closed=*/true, /*periodic=*/true,
                                                joined->control_points(), joined->weights(), knots);
  if (smooth) joined = std::move(smooth);
}

bool ends_meet(std::vector<QELposition> const& points) {
  return points.size() > cubic + 1 && points.front() == points.back();
}

// Gives the legs on either side of the seam the same bend, and the seam equal speeds.
void c2_if_closed__1(bs3_curve_ptr& closed) {
  std::vector<QELposition> points = closed->control_points();
  if (!ends_meet(points)) return;
  std::size_t const n = points.size();
  QELvector const base = points[2] - points[n - 3];
  // With five poles, points[2] and points[n - 3] are the same one; base is then zero, and the
  // height is given as 0 instead of being divided by its length.
  auto const height = [&](QELvector const& leg) { return base.is_zero() ? 0.0 : (leg * base).len() / base.len(); };
  double const before = height(points[n - 2] - points[n - 3]);
  double const after = height(points[1] - points[2]);
  if (std::max(before, after) >= QELresnor) {
    if (before >= after) {
      points[1] = points[2] + (after / before) * (points[1] - points[2]);
    } else {
      points[n - 2] = points[n - 3] + (before / after) * (points[n - 2] - points[n - 3]);
    }
  }

  std::vector<double> const knots = closed->knots();
  std::vector<double> const spans = bs3_curve_unique_knots(closed.get());
  double const last_span = spans.back() - spans[spans.size() - 2];
  double const first_span = spans[1] - spans[0];
  // The seam pole divides the line between its neighbours in the ratio of the two spans. A last
  // span of 1 and a first of 3 give 0.25, and 0.25 / 1 equals 0.75 / 3, so the speeds agree on
  // both sides.
  double const fraction = last_span / (last_span + first_span);
  points.front() = points.back() = points[n - 2] + fraction * (points[1] - points[n - 2]);
  bs3_curve_ptr repaired =
      bs3_curve_from_ctrlpts(closed->degree(), /*closed=*/true, /*periodic=*/true, points, closed->weights(), knots);
  if (repaired) closed = std::move(repaired);
}

// As positions and end directions, for a curve through them.
struct chain_samples {
  std::vector<QELposition> points;
  QELvector start_direction;
  QELvector end_direction;
};

// Each link gives its start and the points after it but not its end, which is the next link's
// start; the last vertex is added once. Three edges at 4 points give 13.
chain_samples sample_chain(std::vector<chain_edge> const& chain) {
  int const per_edge = std::max(1, bl_drive_npts.count());
  chain_samples samples;
  for (chain_edge const& link : chain) {
    for (int j = 0; j < per_edge; ++j) {
      double const fraction = static_cast<double>(j) / per_edge;
      double const t = link.edge->param_range().interpolate(link.reversed ? 1.0 - fraction : fraction);
      samples.points.push_back(edge_param_pos(link.edge, t));
    }
  }
  samples.points.push_back(end_of(chain.back(), at_end)->geometry()->coords());
  samples.start_direction = direction_at(chain.front(), at_start);
  samples.end_direction = direction_at(chain.back(), at_end);
  return samples;
}

bs3_curve_ptr curve_through(chain_samples const& samples, chain_closure closure) {
  bool const smooth = closure == chain_closed_smoothly;
  return bs3_curve_interp(samples.points, smooth ? QELvector() : samples.start_direction,
                          smooth ? QELvector() : samples.end_direction, smooth);
}

bs3_curve_ptr curve_controlled_by(std::vector<QELposition> const& poles, chain_closure closure) {
  std::vector<double> knots(cubic, 0.0);
  // A cubic with p poles has p - 3 spans, so the first and last legs give none: six poles make
  // three spans, as long as the legs from pole 1 to 2, 2 to 3 and 3 to 4.
  for (std::size_t j = 1; j + 2 < poles.size(); ++j) {
    knots.push_back(knots.back() + (poles[j + 1] - poles[j]).len());
  }
  knots.insert(knots.end(), 2, knots.back());
  return bs3_curve_from_ctrlpts(cubic, closure != chain_open, closure == chain_closed_smoothly, poles, {}, knots);
}

// A negative option gives QELresfit, a positive one is used itself but not below 10 * QELresabs,
// and zero scales with the chain: at a total length of 50 the tolerance is 50 * QELresfit, with
// the same floor.
double fit_tolerance(std::vector<chain_edge> const& chain) {
  double const wanted = fitol_curve_interp.value();
  if (wanted < 0.0) return QELresfit;
  if (wanted > 0.0) return std::max(wanted, 10.0 * QELresabs);
  double length = 0.0;
  for (chain_edge const& link : chain) {
    QELinterval const range = link.edge->curve_range();
    length += std::fabs(link.edge->geometry()->equation().length(range.start_pt(), range.end_pt()));
  }
  return std::max(QELresfit * length, 10.0 * QELresabs);
}

// The pieces end to end, from parameter 0. One that does not connect is dropped.
bs3_curve_ptr joined_fits(std::vector<chain_edge> const& chain, double tolerance) {
  bs3_curve_ptr joined;
  for (chain_edge const& link : chain) {
    QELinterval const range = oriented_range(link);
    bs3_curve_ptr piece = bs3_curve_make_cur(*oriented_curve(link), range.start_pt(), range.end_pt(), tolerance);
    if (!piece) continue;
    // The first piece that can be fitted sets the start, whichever link it came from: over a range
    // of 3 to 8 it is moved to 0 to 5.
    if (!joined) bs3_curve_reparam(0.0, range.length(), piece.get());
    if (bs3_curve_ptr longer = bs3_curve_connect(joined, piece)) joined = std::move(longer);
  }
  return joined;
}

// Clears the flags first, because the steps before may have set them whatever the shape. A curve
// whose ends meet becomes periodic if its end tangents agree as well, and otherwise merely closed.
void mark_closure(bs3_curve_def* fitted) {
  bs3_curve_set_open(fitted);
  QELinterval const range = fitted->range();
  if (range.length() <= QELresnor || fitted->position(range.start_pt()) != fitted->position(range.end_pt())) return;
  if (parallel(fitted->derivative(range.start_pt()), fitted->derivative(range.end_pt()), seam_tangency())) {
    bs3_curve_set_periodic(fitted);
  } else {
    bs3_curve_set_closed(fitted);
  }
}

// Both per_edge_fit and smoothed_fit start from joined_fits; the sampled routes do not use the
// tolerance. make_c2 has to come before the closure repairs, which read the knots it moves, and
// mark_closure last, since the rebuilt curves carry flags of their own.
bs3_curve_ptr fit_chain(std::vector<chain_edge> const& chain, chain_closure closure, double tolerance) {
  bs3_curve_ptr fitted;
  int const route = drive_curve_c2.count();
  if (route == through_samples) {
    fitted = curve_through(sample_chain(chain), closure);
  } else if (route == samples_as_poles) {
    fitted = curve_controlled_by(sample_chain(chain).points, closure);
  } else {
    fitted = joined_fits(chain, tolerance);
  }
  if (!fitted) return nullptr;
  if (route == smoothed_fit) make_c2(fitted);
  if (bl_drive_close_c2.count() == 1) c2_if_closed__1(fitted);
  if (bl_drive_close_c2.count() == 2) c2_if_closed__2(fitted);
  mark_closure(fitted.get());
  return fitted;
}

bool closure_agrees(bs3_curve_def const& fitted, chain_closure closure) {
  if (closure == chain_open) return !fitted.closed();
  return closure == chain_closed_smoothly ? fitted.periodic() : fitted.closed();
}

// A looser fit of a procedural curve may miss the closure of the chain, and is then made again.
std::unique_ptr<curve> fitted_curve(std::vector<chain_edge> const& chain) {
  constexpr double refinement = 0.1;
  chain_closure const closure = chain_curves_close_with_their_edges() ? sequence_closure(chain) : chain_open;
  double const tolerance = fit_tolerance(chain);
  bs3_curve_ptr fitted = fit_chain(chain, closure, tolerance);
  bool const procedural = std::ranges::any_of(
      chain, [](chain_edge const& link) { return CUR_is_intcurve(link.edge->geometry()->equation()); });
  if (fitted && procedural && chain_curves_close_with_their_edges() && !closure_agrees(*fitted, closure)) {
    // There is one second try, at a tenth of the smaller of QELresfit and the first tolerance. Its
    // result is taken even if the closure still disagrees, and if it fails the first fit stands.
    bs3_curve_ptr finer = fit_chain(chain, closure, refinement * std::min(QELresfit, tolerance));
    if (finer) fitted = std::move(finer);
  }
  return fitted ? std::make_unique<intcurve>(std::move(fitted)) : nullptr;
}

// ---- Together

bool needs_fitting(std::vector<VERTEX*> const& vertices) {
  if (!chains_with_tolerant_vertices_are_fitted()) return false;
  return std::ranges::any_of(vertices, [](VERTEX const* vertex) { return vertex->get_tolerance() > 0.0; });
}

// Null when no fit can be made. A single edge keeps its own curve, cut to the edge's range unless
// the curve is periodic.
std::unique_ptr<curve> curve_along(std::vector<chain_edge> const& chain) {
  if (chain.size() == 1) {
    std::unique_ptr<curve> own = oriented_curve(chain.front());
    if (!own->periodic()) own->limit(oriented_range(chain.front()));
    return own;
  }
  bool const tolerant = needs_fitting(vertices_of(chain));
  // fit_chain reads drive_curve_c2 for its route, so the scope has to last until fitted_curve has
  // returned.
  option_scope const sampling(drive_curve_c2, static_cast<int>(through_samples), tolerant);
  if (!tolerant && chains_may_be_composite_curves()) {
    if (std::unique_ptr<curve> composite = composite_curve(chain)) return composite;
  }
  return fitted_curve(chain);
}

std::vector<double> params_of(std::vector<chain_edge> const& chain, std::vector<VERTEX*> const& vertices,
                              curve const& along) {
  if (chain.size() == 1) {
    QELinterval const range = oriented_range(chain.front());
    return {range.start_pt(), range.end_pt()};
  }
  std::vector<double> params;
  for (VERTEX const* vertex : vertices) params.push_back(along.foot_param(vertex->geometry()->coords()));
  // On a ring the first and last vertex are one point with one foot, so the ends are set from the
  // range: over 0 to 12 the params then run from 0 to 12 and not from 0 to 0.
  if (along.closed()) {
    params.front() = along.param_range().start_pt();
    params.back() = along.param_range().end_pt();
  }
  return params;
}

}  // namespace

// Treats a non-rational cubic whose ends meet and leaves others as they are. The inner poles are
// kept, while the seam pole is worked out afresh and gains a new neighbour on either side, so n
// poles become n + 2. If the curve cannot be rebuilt, the old one stays.
void c2_if_closed__2(bs3_curve_ptr& closed) {
  std::vector<QELposition> const P = closed->control_points();
  if (!ends_meet(P) || closed->degree() != cubic || closed->rational()) return;
  std::vector<double> const K = closed->knots();
  std::size_t const n = P.size();
  double const start = K[cubic];
  double const end = K[n];
  // The knots that would follow if the curve ran on round.
  double const next = end + (K[cubic + 1] - start);
  double const after_next = end + (K[cubic + 2] - start);
  // Gives the point at parameter end on the line that passes a at from and b at to. With K[n - 1]
  // at 3, end at 4 and next at 5, the seam falls midway between its neighbours.
  auto const between = [&](QELposition const& a, QELposition const& b, double from, double to) {
    return a + (end - from) / (to - from) * (b - a);
  };
  QELposition const before_seam = between(P[n - 2], P[0], K[n - 2], next);
  QELposition const after_seam = between(P[0], P[1], K[n - 1], after_next);
  QELposition const seam = between(before_seam, after_seam, K[n - 1], next);

  std::vector<QELposition> points{seam, after_seam};
  points.insert(points.end(), P.begin() + 1, P.end() - 1);
  points.insert(points.end(), {before_seam, seam});
  // One new knot halves the first span and another the last, to match the two extra poles: five
  // poles with 9 knots become seven with 11.
  std::vector<double> knots(cubic + 1, start);
  knots.push_back(0.5 * (start + K[cubic + 1]));
  knots.insert(knots.end(), K.begin() + cubic + 1, K.begin() + static_cast<std::ptrdiff_t>(n));
  knots.push_back(0.5 * (K[n - 1] + end));
  knots.insert(knots.end(), cubic + 1, end);
  if (bs3_curve_ptr repaired = bs3_curve_from_ctrlpts(cubic, /*closed=*/true, /*periodic=*/true, points, {}, knots)) {
    closed = std::move(repaired);
  }
}

// An empty list gives back an empty chain. If no curve can be made, the chain keeps its edges but
// has no geometry, first or last, so callers must look at geometry before using it.
edge_chain_curve smooth_edges_to_curve(ENTITY_LIST const& edges, edge_chain_request const& request) {
  edge_chain_curve chain;
  chain.edges = chain_builder(edges, request.tangent).build(request.against_first);
  chain.all_chained = !edges_off_the_chain_are_noticed() || std::cmp_equal(chain.edges.size(), edges.count());
  if (chain.edges.empty()) return chain;

  std::unique_ptr<curve> const along = curve_along(chain.edges);
  if (!along) return chain;
  chain.geometry = make_curve(*along);
  chain.first = chain.edges.front().edge;
  chain.last = chain.edges.back().edge;
  if (request.vertices) {
    chain.vertices = vertices_of(chain.edges);
    chain.params = params_of(chain.edges, chain.vertices, *along);
  }
  return chain;
}

// A tail is taken from the end of before and the start of after, the ends that touch the edge.
// Without neighbours, or when the pieces do not connect, the edge's own curve is used alone.
CURVE* edge_curve_with_tails(EDGE* edge, std::optional<chain_edge> const& before,
                             std::optional<chain_edge> const& after, double length) {
  chain_edge const own{edge, /*reversed=*/false};
  std::unique_ptr<curve> along;
  if (before || after) {
    curve_pieces pieces;
    if (before) pieces.add_tail(*before, at_end, length);
    pieces.add(own);
    if (after) pieces.add_tail(*after, at_start, length);
    along = pieces.join();
  }
  return make_curve(along ? *along : *curve_along({own}));
}

}  // namespace qel
