/*
 * Implements the spline surface class and a few free functions on surface pointers. Control points
 * lie in one flat array, with v running fastest, as three coordinates or as weighted coordinates
 * followed by the weight. Most edits treat the surface as a curve whose control points are whole
 * lines of the net: along() builds that spline, a curve operation changes it and assign() stores
 * it back. Evaluation has a fast path for non-rational bicubics and a general one for the rest.
 * Closure detection, foot finding and discontinuity tests are built on evaluation.
 */
#include "kernel/splines/bs3_surface.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>

#include "kernel/base/transf.hpp"
#include "kernel/splines/src/cubic_basis.hpp"
#include "kernel/splines/src/spline_rows.hpp"
#include "kernel/splines/surface_foot.hpp"

namespace qel {

namespace {

constexpr int box_spans = 6;
constexpr double smooth_seam_tolerance = 1e-6;

spline_direction other_than(spline_direction d) { return d == spline_u ? spline_v : spline_u; }

// Lets code written for a direction d place its running parameter in u or v as needed.
QELpar_pos at(spline_direction d, double param, double other) {
  return d == spline_u ? QELpar_pos(param, other) : QELpar_pos(other, param);
}

// The pure derivatives in a direction, from one side.
void derivatives_across(bs3_surf_def const& surface, spline_direction d, double param, double other, int order,
                        int side, QELvector* pure) {
  QELvector all[surface_derivative_count(max_spline_derivative)];
  surface.evaluate(at(d, param, other), order, all, d == spline_u ? side : 0, d == spline_v ? side : 0);
  // Derivatives are stored by total order, with those in u first: du, dv, duu, duv, dvv. For k = 2
  // the pure u entry is therefore at index 2 and the pure v entry at index 4, the first and last
  // of their group.
  for (int k = 1; k <= order; ++k) {
    pure[k - 1] = all[d == spline_u ? surface_derivative_count(k - 1) : surface_derivative_count(k) - 1];
  }
}

// Enough parameters to tell whether two curves on these knots differ.
std::vector<double> probe_params(bs3_surf_def const& surface, spline_direction d) {
  std::vector<double> const knots = surface.distinct_knots(d);
  // Knots 0, 1, 3 give the probes 0, 0.4, 1, 1.8, 3: the knots themselves and one parameter inside
  // each span.
  std::vector<double> probes{knots.front()};
  for (std::size_t s = 1; s < knots.size(); ++s) {
    probes.push_back(0.6 * knots[s - 1] + 0.4 * knots[s]);
    probes.push_back(knots[s]);
  }
  return probes;
}

// Compares the two edges at probes along the other direction. A gap at one probe is enough for
// OPEN, a change of tangent direction lowers PERIODIC to CLOSED, and a start edge that has shrunk
// to a point counts as OPEN straight away.
closed_forms form_of_edges(bs3_surf_def const& surface, spline_direction d) {
  double const start = surface.knots(d).front();
  double const end = surface.knots(d).back();
  if (surface.singular(d, start)) return OPEN;
  closed_forms form = PERIODIC;
  for (double const other : probe_params(surface, other_than(d))) {
    if ((surface.position(at(d, start, other)) - surface.position(at(d, end, other))).len() > QELresabs) return OPEN;
    QELvector leaving, arriving;
    derivatives_across(surface, d, start, other, 1, +1, &leaving);
    derivatives_across(surface, d, end, other, 1, -1, &arriving);
    // Scaling each tangent by the other's length compares directions and ignores speeds, so a seam
    // crossed at different speeds can still be periodic. The added QELresmch lets zero-length
    // tangents pass as smooth.
    double const turn = (leaving * arriving.len() - arriving * leaving.len()).len();
    if (turn > smooth_seam_tolerance * leaving.len() * arriving.len() + QELresmch) form = CLOSED;
  }
  return form;
}

// The net is the span's sixteen polynomial control points, in lines `stride` apart.
template <int Order>
QELposition evaluate_bicubic(cubic_basis const& in_u, cubic_basis const& in_v, double const* net, int stride,
                             QELvector* derivatives) {
  QELposition point;
#pragma GCC unroll 4
  for (int k = 0; k <= Order; ++k) {
    // Blends the four lines of the net in u into one line of four points, twelve numbers in all.
    // The inner loop blends those four in v, so each u result serves several v orders.
    std::array const line = in_u.combine<12>(k, net, stride);
#pragma GCC unroll 4
    for (int l = 0; l <= Order - k; ++l) {
      QELvector const sum = load<QELvector>(in_v.combine<3>(l, line.data(), 3).data());
      if (k + l == 0) {
        point = QELposition(sum);
      } else {
        // Follows the storage order by total order: k = 1 and l = 1 give 2 + 1 = 3, the place of
        // duv. At total order 0 this line isn't reached, so order 0 needs no derivative array.
        derivatives[surface_derivative_count(k + l - 1) + l] = sum;
      }
    }
  }
  return point;
}

// Indexed by the requested order, so the caller must keep that within 0 to 3.
constexpr std::array bicubic_evaluators{evaluate_bicubic<0>, evaluate_bicubic<1>, evaluate_bicubic<2>,
                                        evaluate_bicubic<3>};

}  // namespace

bs3_surf_def::bs3_surf_def(int u_degree, int v_degree, int u_count, int v_count, std::span<QELposition const> points,
                           std::span<double const> weights, std::span<double const> u_knots,
                           std::span<double const> v_knots, closed_forms u_form, closed_forms v_form)
    : stride_(weights.empty() ? 3 : 4) {
  // The cast makes the product a size_t multiplication, so large counts don't overflow int.
  if (u_count < 1 || v_count < 1 || points.size() != static_cast<std::size_t>(u_count) * v_count) {
    sys_error(SPLINE_BAD_COUNT);
  }
  *this = bs3_surf_def(spline_u,
                       bspline(u_degree, v_count * stride_, {u_knots.begin(), u_knots.end()}, rows_of(points, weights)),
                       v_degree, {v_knots.begin(), v_knots.end()}, !weights.empty());
  // Set last, because an unset form is found by evaluating the finished surface, and the
  // assignment above would overwrite a form set earlier.
  set_form(spline_u, u_form);
  set_form(spline_v, v_form);
}

// Here each row of the input spline is a whole line of control points across the surface, so its
// width must be a multiple of the point size.
bs3_surf_def::bs3_surf_def(spline_direction direction, bspline const& rows, int other_degree,
                           std::vector<double> other_knots, bool rational)
    : stride_(rational ? 4 : 3) {
  if (rows.width() % stride_ != 0) sys_error(SPLINE_BAD_COUNT);
  // Going by way of a spline in the other direction checks and clamps its knots.
  std::vector<double> columns;
  columns.reserve(rows.coefficients().size());
  // Transposes the net: 2 rows of width 9 with 3 numbers per point become 3 lines of 2 points. The
  // call to assign then puts them into the storage order.
  for (int offset = 0; offset < rows.width(); offset += stride_) {
    for (int i = 0; i < rows.count(); ++i)
      columns.insert(columns.end(), rows.row(i) + offset, rows.row(i) + offset + stride_);
  }
  degree_[direction] = rows.degree();
  knots_[direction] = rows.knots();
  assign(other_than(direction),
         bspline(other_degree, rows.count() * stride_, std::move(other_knots), std::move(columns)));
  // Visits the weights at 3, 7, 11 and so on. The negated test refuses NaN along with zero and
  // negative weights, by which evaluation would later divide.
  for (std::size_t i = 3; rational && i < coordinates_.size(); i += 4) {
    if (!(coordinates_[i] > 0.0)) sys_error(SPLINE_BAD_WEIGHT);
  }
}

// Counterpart of along(). Rows in u already have the storage layout and are copied, while rows in
// v are transposed. Just one direction's degree and knots change here, so the width of the rows
// must still match the other direction's count.
void bs3_surf_def::assign(spline_direction d, bspline const& rows) {
  degree_[d] = rows.degree();
  knots_[d] = rows.knots();
  if (d == spline_u) {
    coordinates_ = rows.coefficients();
    return;
  }
  coordinates_.clear();
  for (int offset = 0; offset < rows.width(); offset += stride_) {
    for (int j = 0; j < rows.count(); ++j)
      coordinates_.insert(coordinates_.end(), rows.row(j) + offset, rows.row(j) + offset + stride_);
  }
}

// With 4 by 5 non-rational points, the u spline has 4 rows of width 15 and the v spline has 5 rows
// of width 12. Weighted coordinates are passed on as they are, so curve operations act on them
// directly.
bspline bs3_surf_def::along(spline_direction d) const {
  if (d == spline_u) return bspline(degree_[d], count(spline_v) * stride_, knots_[d], coordinates_);
  std::vector<double> rows;
  rows.reserve(coordinates_.size());
  for (int j = 0; j < count(spline_v); ++j) {
    for (int i = 0; i < count(spline_u); ++i) rows.insert(rows.end(), coordinates(i, j), coordinates(i, j) + stride_);
  }
  return bspline(degree_[d], count(spline_u) * stride_, knots_[d], std::move(rows));
}

std::vector<double> bs3_surf_def::distinct_knots(spline_direction d) const {
  std::vector<double> distinct;
  std::unique_copy(knots_[d].begin(), knots_[d].end(), std::back_inserter(distinct));
  return distinct;
}

QELposition bs3_surf_def::control_point(int i, int j) const {
  return load<QELposition>(coordinates(i, j), 1.0 / weight(i, j));
}

// Takes an unweighted point and multiplies it by the weight already stored, which stays as it was.
// This mirrors the division in control_point.
void bs3_surf_def::set_control_point(int i, int j, QELposition const& point) {
  double* const row = &coordinates_[(i * count(spline_v) + j) * stride_];
  store(point, row);
  for (int c = 0; c < 3; ++c) row[c] *= weight(i, j);
}

void bs3_surf_def::set_form(spline_direction d, closed_forms form) {
  // The form must be OPEN while the edges are compared. With an old periodic form still in place,
  // evaluation could wrap the end parameter back to the start, and the edges would seem to meet.
  form_[d] = OPEN;
  form_[d] = form == CLOSURE_UNSET ? form_of_edges(*this, d) : form;
}

// True when param is at one end of the range and the control points of that edge all lie within
// QELresabs of its first, as at the pole of a sphere. Interior parameters give false.
bool bs3_surf_def::singular(spline_direction d, double param) const {
  bool const at_start = std::abs(param - knots_[d].front()) <= spline_knot_tolerance;
  if (!at_start && std::abs(param - knots_[d].back()) > spline_knot_tolerance) return false;
  int const edge = at_start ? 0 : count(d) - 1;
  auto const point = [&](int k) { return d == spline_u ? control_point(edge, k) : control_point(k, edge); };
  for (int k = 1; k < count(other_than(d)); ++k) {
    if ((point(k) - point(0)).len() > QELresabs) return false;
  }
  return true;
}

std::vector<double> bs3_surf_def::discontinuities(spline_direction d, int order) const {
  std::vector<double> found;
  std::vector<double> const breaks = distinct_knots(d);
  std::vector<double> const probes = probe_params(*this, other_than(d));
  order = std::clamp(order, 1, max_spline_derivative);
  for (std::size_t s = 1; s + 1 < breaks.size(); ++s) {
    // A knot of multiplicity m leaves at least degree - m continuous derivatives. A single knot in
    // a cubic is thus skipped for order 2 but examined for order 3.
    if (degree_[d] - std::count(knots_[d].begin(), knots_[d].end(), breaks[s]) >= order) continue;
    double const span = std::min(breaks[s] - breaks[s - 1], breaks[s + 1] - breaks[s]);
    // Holds the lowest order that jumps at any probe, and order + 1 means that none was found. A
    // knot is reported when its lowest jump is exactly the requested order, so a tangent break
    // isn't listed under order 2.
    int lowest = order + 1;
    for (double const other : probes) {
      QELvector below[max_spline_derivative], above[max_spline_derivative];
      derivatives_across(*this, d, breaks[s], other, order, -1, below);
      derivatives_across(*this, d, breaks[s], other, order, +1, above);
      for (int k = 1; k < lowest; ++k) {
        if (derivative_jumps((above[k - 1] - below[k - 1]).len(), above[0].len(), span, k)) lowest = k;
      }
    }
    if (lowest == order) found.push_back(breaks[s]);
  }
  return found;
}

QELposition bs3_surf_def::evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side,
                                   int v_side) const {
  if (order > max_spline_derivative) sys_error(SPLINE_BAD_DEGREE);
  double u = uv.u;
  double v = uv.v;
  // Brings parameters beyond a periodic seam back into the knot range. The side is passed along
  // because the seam itself can be read from either end.
  if (periodic(spline_u)) wrap_parameter(u, knots_[spline_u].front(), knots_[spline_u].back(), u_side);
  if (periodic(spline_v)) wrap_parameter(v, knots_[spline_v].front(), knots_[spline_v].back(), v_side);
  if (degree_[spline_u] == 3 && degree_[spline_v] == 3 && order >= 0 && order <= 3 && !rational()) {
    cubic_basis const in_u(knots_[spline_u], u, order, u_side), in_v(knots_[spline_v], v, order, v_side);
    return bicubic_evaluators[order](in_u, in_v, coordinates(in_u.first, in_v.first), count(spline_v) * stride_,
                                     derivatives);
  }
  spline_basis const in_u(knots_[spline_u], degree_[spline_u], u, order, u_side);
  spline_basis const in_v(knots_[spline_v], degree_[spline_v], v, order, v_side);

  // sum[k][l] is the homogeneous derivative of order k in u and l in v.
  double sum[max_spline_derivative + 1][max_spline_derivative + 1][4];
  for (int k = 0; k <= order; ++k) {
    for (int l = 0; k + l <= order; ++l) std::fill_n(sum[k][l], 4, 0.0);
  }
  for (int i = 0; i <= degree_[spline_u]; ++i) {
    // Blends across v first, giving one weighted sum per u row and v order. That sum is then
    // shared out to each u order that keeps the total within the limit.
    for (int l = 0; l <= order; ++l) {
      double line[4] = {0.0, 0.0, 0.0, 0.0};
      double const* point = coordinates(in_u.first + i, in_v.first);
      for (int j = 0; j <= degree_[spline_v]; ++j, point += stride_) {
        double const share = in_v.value[l][j];
        for (int c = 0; c < 3; ++c) line[c] += share * point[c];
        if (rational()) line[3] += share * point[3];
      }
      for (int k = 0; k + l <= order; ++k) {
        for (int c = 0; c < 4; ++c) sum[k][l][c] += in_u.value[k][i] * line[c];
      }
    }
  }
  // Quotient rule for rational surfaces: subtracts the terms that contain derivatives of the
  // weight, then divides by the weight. For du this is (A_u - w_u * S) / w, where A is the
  // weighted sum. Rising orders matter, as the lower results used here must already be divided.
  for (int k = 0; rational() && k <= order; ++k) {
    for (int l = 0; k + l <= order; ++l) {
      for (int a = 0; a <= k; ++a) {
        // Starting b at 1 when a is 0 leaves out the term that holds the very derivative being
        // solved for.
        for (int b = a == 0 ? 1 : 0; b <= l; ++b) {
          double const factor = binomials[k][a] * binomials[l][b] * sum[a][b][3];
          for (int c = 0; c < 3; ++c) sum[k][l][c] -= factor * sum[k - a][l - b][c];
        }
      }
      for (int c = 0; c < 3; ++c) sum[k][l][c] /= sum[0][0][3];
    }
  }
  // Writes each group with the most u derivatives first: for total 2 that is duu, duv, dvv. With
  // order 0 nothing is written, so the pointer may be null.
  for (int total = 1; total <= order; ++total) {
    for (int l = 0; l <= total; ++l) *derivatives++ = load<QELvector>(sum[total - l][l]);
  }
  return load<QELposition>(sum[0][0]);
}

// Searches the whole surface in two stages. The nearest control point supplies a first foot, then
// each patch that could still come closer is seeded and relaxed by the overload that takes a
// guess.
QELpar_pos bs3_surf_def::nearest_param(QELposition const& point) const {
  auto const distance_squared = [&](QELposition const& p) { return (p - point) % (p - point); };
  auto const greville = [&](spline_direction d, int i) {
    // Averages the degree knots that follow knot i, the parameter where control point i has
    // roughly its strongest pull. For cubic knots 0, 0, 0, 0, 1, 1, 1, 1 and i = 1 this is (0 + 0
    // + 1) / 3.
    return std::accumulate(&knots_[d][i + 1], &knots_[d][i + 1 + degree_[d]], 0.0) / degree_[d];
  };
  QELpar_pos best;
  double best_distance = std::numeric_limits<double>::max();
  for (int i = 0; i < count(spline_u); ++i) {
    for (int j = 0; j < count(spline_v); ++j) {
      if (double const distance = distance_squared(control_point(i, j)); distance < best_distance) {
        best_distance = distance;
        best = QELpar_pos(greville(spline_u, i), greville(spline_v, j));
      }
    }
  }
  best = nearest_param(point, best);
  best_distance = distance_squared(position(best));

  // Only a patch whose control points come nearer than the best so far can better it.
  double target[3];
  store(point, target);
  std::vector<double> const& us = knots_[spline_u];
  std::vector<double> const& vs = knots_[spline_v];
  // Each i and j stands for the patch between knots i and i + 1 and between j and j + 1. Empty
  // spans are passed over, and the search ends early once the foot is within QELresnor of the
  // point.
  for (int i = degree_[spline_u]; i < count(spline_u) && best_distance > QELresnor * QELresnor; ++i) {
    for (int j = degree_[spline_v]; us[i] < us[i + 1] && j < count(spline_v); ++j) {
      if (vs[j] == vs[j + 1]) continue;
      control_hull<3> hull;
      for (int a = i - degree_[spline_u]; a <= i; ++a) {
        for (int b = j - degree_[spline_v]; b <= j; ++b) hull.add(coordinates(a, b), rational());
      }
      // The patch lies inside its hull, so the distance to the hull can't exceed the distance to
      // the patch. If that isn't below the best distance, the patch needs no evaluation.
      if (hull.distance_squared(target) >= best_distance) continue;
      QELpar_pos seed;
      double seed_distance = std::numeric_limits<double>::max();
      // Nine positions inside the patch are tried and the nearest becomes the seed. Relaxation
      // finds a local foot, so a good start matters.
      for (double const a : {0.15, 0.5, 0.85}) {
        for (double const b : {0.15, 0.5, 0.85}) {
          QELpar_pos const uv(std::lerp(us[i], us[i + 1], a), std::lerp(vs[j], vs[j + 1], b));
          if (double const distance = distance_squared(position(uv)); distance < seed_distance) {
            seed_distance = distance;
            seed = uv;
          }
        }
      }
      QELpar_pos const foot = nearest_param(point, seed);
      if (double const distance = distance_squared(position(foot)); distance < best_distance) {
        best_distance = distance;
        best = foot;
      }
    }
  }
  double u = best.u;
  double v = best.v;
  // Relaxation has no bounds in a periodic direction and may end beyond the seam, so the answer is
  // brought back into the knot range.
  if (periodic(spline_u)) wrap_parameter(u, us.front(), us.back(), 0);
  if (periodic(spline_v)) wrap_parameter(v, vs.front(), vs.back(), 0);
  return QELpar_pos(u, v);
}

QELpar_pos bs3_surf_def::nearest_param(QELposition const& point, QELpar_pos const& guess, bool beyond_edges) const {
  foot_limits limits;
  for (spline_direction const d : {spline_u, spline_v}) {
    // One step may cover at most a quarter of the range, so a poor guess can't throw the search
    // across the surface. Bounds are set just for non-periodic directions, and not when
    // beyond_edges is given.
    limits.max_step[d] = 0.25 * (knots_[d].back() - knots_[d].front());
    if (periodic(d) || beyond_edges) continue;
    limits.low[d] = knots_[d].front();
    limits.high[d] = knots_[d].back();
  }
  QELpar_pos uv = guess;
  // Order 2 is requested because the relaxation works with first and second derivatives.
  relax_to_foot([this](QELpar_pos const& where, QELvector* d) { return evaluate(where, 2, d); }, point, limits, uv);
  return uv;
}

QELbox bs3_surf_def::box() const {
  auto const hull_box = [](bs3_surf_def const& surface) {
    control_hull<3> hull;
    for (std::size_t i = 0; i < surface.coordinates_.size(); i += surface.stride_) {
      hull.add(&surface.coordinates_[i], surface.rational());
    }
    return QELbox(load<QELposition>(hull.low), load<QELposition>(hull.high));
  };
  bs3_surf_def refined = *this;
  for (spline_direction const d : {spline_u, spline_v}) {
    // A direction that already has enough control points is left alone. For a cubic the limit is 6
    // + 3 = 9, so 4 points are refined and 9 are not.
    if (count(d) >= box_spans + degree_[d]) continue;
    bspline rows = refined.along(d);
    refine_spans(rows, box_spans);
    refined.assign(d, rows);
  }
  return hull_box(refined);
}

QELbox bs3_surf_def::box(QELpar_box const& wanted) const {
  QELinterval ranges[2];
  for (spline_direction const d : {spline_u, spline_v}) {
    QELinterval const asked = wanted.range(d);
    if (asked.empty()) return QELbox();
    double const start = knots_[d].front();
    double const end = knots_[d].back();
    // A range that is a point, or that misses the surface, becomes a sliver.
    double const sliver = 1e-7 * (end - start);
    double from = asked.bounded_below() ? asked.start_pt() : start;
    // With a range of 0 to 1 and a request for 2 to 3, from becomes 1 - 1e-7, so a piece at the
    // nearest edge is boxed. Periodic directions aren't clamped, since a request may cross the
    // seam.
    if (!periodic(d)) from = std::clamp(from, start, end - sliver);
    ranges[d] =
        QELinterval(from, std::max(asked.bounded_above() ? asked.end_pt() : from + (end - start), from + sliver));
  }
  return subset(QELpar_box(ranges[spline_u], ranges[spline_v])).box();
}

bs3_curve_def bs3_surf_def::param_line(spline_direction running, double other) const {
  spline_direction const fixed = other_than(running);
  if (periodic(fixed)) wrap_parameter(other, knots_[fixed].front(), knots_[fixed].back(), 0);
  std::vector<double> rows(count(running) * stride_);
  // Evaluating the net in the fixed direction gives one row, which holds the control points of the
  // line in the running direction. Weights come along in the same row, so a rational surface
  // yields a rational curve.
  along(fixed).evaluate(other, 0, rows.data());
  return bs3_curve_def(bspline(degree_[running], stride_, knots_[running], std::move(rows)), form_[running]);
}

bs3_surf_def bs3_surf_def::subset(QELpar_box const& wanted) const {
  bs3_surf_def part = *this;
  for (spline_direction const d : {spline_u, spline_v}) {
    QELinterval const asked = wanted.range(d);
    if (asked.empty()) sys_error(SPLINE_EMPTY_RANGE);
    double const from = asked.bounded_below() ? asked.start_pt() : knots_[d].front();
    double const to = asked.bounded_above() ? asked.end_pt() : knots_[d].back();
    // A direction asked for in full is skipped, which keeps its knots and form as they were.
    if (from == knots_[d].front() && to == knots_[d].back()) continue;
    part.assign(d, periodic(d) ? periodic_subset(part.along(d), from, to) : part.along(d).subset(from, to));
    // Tests the length, not the end values: on a periodic range 0 to 1, a piece from 0.25 to 1.25
    // still goes all the way round and keeps its form, while 0.25 to 0.75 becomes OPEN.
    if (part.range(d).length() < range(d).length() - spline_knot_tolerance) part.form_[d] = OPEN;
  }
  return part;
}

bool bs3_surf_def::same(bs3_surf_def const& other, double tol) const {
  for (spline_direction const d : {spline_u, spline_v}) {
    if (degree_[d] != other.degree_[d] || !same_knots(knots_[d], other.knots_[d])) return false;
  }
  for (int i = 0; i < count(spline_u); ++i) {
    for (int j = 0; j < count(spline_v); ++j) {
      if ((control_point(i, j) - other.control_point(i, j)).len() > tol) return false;
      // Weights are compared against QELresnor, because tol is a distance and applies to the
      // points.
      if (std::abs(weight(i, j) - other.weight(i, j)) > QELresnor) return false;
    }
  }
  return true;
}

void bs3_surf_def::insert_knot(spline_direction d, double t, int multiplicity) {
  bspline rows = along(d);
  rows.insert_knot(t, multiplicity);
  assign(d, rows);
}

void bs3_surf_def::reverse(spline_direction d) {
  bspline rows = along(d);
  rows.reverse();
  assign(d, rows);
}

void bs3_surf_def::reparam(spline_direction d, double from, double to) {
  bspline rows = along(d);
  rows.reparam(from, to);
  // A change of range alters nothing but the knots, so the net needn't be written back.
  knots_[d] = rows.knots();
}

void bs3_surf_def::transform(QELtransf const& transf) {
  for (int i = 0; i < count(spline_u); ++i) {
    for (int j = 0; j < count(spline_v); ++j) set_control_point(i, j, control_point(i, j) * transf);
  }
}

void bs3_surf_def::make_rational() {
  if (rational()) return;
  std::vector<double> homogeneous;
  for (std::size_t i = 0; i < coordinates_.size(); i += 3) {
    // With a weight of 1 the weighted coordinates equal the plain ones, so the shape is unchanged.
    homogeneous.insert(homogeneous.end(), {coordinates_[i], coordinates_[i + 1], coordinates_[i + 2], 1.0});
  }
  coordinates_ = std::move(homogeneous);
  stride_ = 4;
}

// The second surface is taken by value because it is reshaped to fit. Both must have the same
// point size, and the same degree and knots across the join, before their rows can be put end to
// end.
void bs3_surf_def::append(spline_direction d, bs3_surf_def next) {
  if (rational() || next.rational()) {
    make_rational();
    next.make_rational();
  }
  spline_direction const across = other_than(d);
  bspline mine = along(across);
  bspline theirs = next.along(across);
  // The ranges across the join have to agree before make_compatible can match the knots of the two
  // sides.
  theirs.reparam(mine.start(), mine.end());
  make_compatible(mine, theirs);
  assign(across, mine);
  next.assign(across, theirs);
  bspline rows = along(d);
  rows.append(next.along(d));
  assign(d, rows);
  // The far edge now belongs to the appended piece, so an earlier closed or periodic form no
  // longer holds.
  form_[d] = OPEN;
}

// Grows the surface where the request reaches past an edge and returns the range it ended with.
// That can be smaller than the request, because closed directions and edges shrunk to a point
// aren't extended.
QELpar_box bs3_surf_def::extend(QELpar_box const& wanted) {
  for (spline_direction const d : {spline_u, spline_v}) {
    QELinterval const asked = wanted.range(d);
    if (closed(d) || asked.empty()) continue;
    bspline rows = along(d);
    // The singular test reads the surface itself, which keeps its old knots until assign, so
    // extending the start first doesn't disturb the test at the end.
    if (asked.bounded_below() && asked.start_pt() < rows.start() && !singular(d, rows.start())) {
      rows.extend_to(asked.start_pt(), 3, rational());
    }
    if (asked.bounded_above() && asked.end_pt() > rows.end() && !singular(d, rows.end())) {
      rows.extend_to(asked.end_pt(), 3, rational());
    }
    assign(d, rows);
  }
  return range();
}

bs3_surface_ptr bs3_surface_copy(bs3_surf_def const* surface) {
  return surface ? std::make_unique<bs3_surf_def>(*surface) : nullptr;
}

double bs3_surface_knottol() { return spline_knot_tolerance; }

std::size_t bs3_surface_size(bs3_surf_def const* surface) {
  if (!surface) return 0;
  // Counts the numbers held in the net and the two knot vectors, and leaves out spare vector
  // capacity.
  std::size_t const coordinates = surface->count(spline_u) * surface->count(spline_v) * (surface->rational() ? 4 : 3);
  return sizeof(bs3_surf_def) +
         (surface->knots(spline_u).size() + surface->knots(spline_v).size() + coordinates) * sizeof(double);
}

void bs3_surface_set_periodic_v(bs3_surf_def* surface) {
  if (surface) surface->set_form(spline_v, PERIODIC);
}

}  // namespace qel
