// Surfaces from control points, grids, curves and functions.
#include <algorithm>
#include <cmath>
#include <map>
#include <utility>
#include <vector>

#include "kernel/splines/bs3_surface.hpp"
#include "kernel/splines/src/spline_rows.hpp"

namespace qel {

namespace {

// Makes surfaces by interpolating twice: rows of points are interpolated in u, the control points
// that result are turned about, and those are interpolated in v. Interpolation at given parameters
// does this once, while surface_fit repeats it on a growing grid, comparing the surface with
// samples between the grid lines until it is near enough or a limit is met. Surfaces from control
// points and sums of curves need no interpolation. Grids have u as the outer index and v as the
// inner. Counting the first round, this limit allows eleven surfaces in a fit.
constexpr int max_refinements = 10;
constexpr std::size_t max_fit_patches = 4096;

// Turns rows of points about, so that each column becomes a row.
std::vector<double> transposed(std::vector<double> const& rows, std::size_t row_count) {
  std::size_t const width = rows.size() / row_count;
  std::vector<double> columns;
  columns.reserve(rows.size());
  // A point's three coordinates move together. Two rows A B C and D E F become the three rows A D,
  // B E and C F.
  for (std::size_t offset = 0; offset < width; offset += 3) {
    for (std::size_t i = 0; i < row_count; ++i) {
      columns.insert(columns.end(), rows.begin() + i * width + offset, rows.begin() + i * width + offset + 3);
    }
  }
  return columns;
}

// A bicubic Hermite grid, refined by halving whole rows and columns of patches.
class surface_fit {
 public:
  surface_fit(bs3_surface_sampler const& sample, double tol) : sample_(sample), tol_(tol) {}

  // Sets the first grid lines in one direction, strictly rising from one end of the range to the
  // other. Seeds that crowd a neighbour or an end are dropped: on 0 to 10 the spacing is 1e-5, so
  // seeds 4, 4.000001 and 10 leave 0, 4 and 10.
  void seed(spline_direction d, QELinterval const& range, std::span<double const> seeds) {
    std::vector<double> inner(seeds.begin(), seeds.end());
    if (inner.empty()) inner.push_back(range.mid_pt());
    std::sort(inner.begin(), inner.end());
    double const least = 1e-6 * range.length();
    params_[d] = {range.start_pt()};
    for (double const t : inner) {
      if (t > params_[d].back() + least && t < range.end_pt() - least) params_[d].push_back(t);
    }
    params_[d].push_back(range.end_pt());
  }

  // Returns the last surface built even if it misses the tolerance, so achieved is how a caller
  // learns of that.
  bs3_surf_def run(double* achieved) {
    for (int round = 0;; ++round) {
      bs3_surf_def surface = interpolate();
      std::vector<double> added[2];
      double const error = measure(surface, added);
      // Counts the grid points that the next round would have, so the limit stops the work before
      // they are interpolated.
      std::size_t const patches = (params_[0].size() + added[0].size()) * (params_[1].size() + added[1].size());
      if (error <= tol_ || round == max_refinements || patches > max_fit_patches) {
        if (achieved) *achieved = error;
        return surface;
      }
      for (int d = 0; d < 2; ++d) {
        // The new parameters are middles of existing intervals, so sorting is enough to restore
        // the rising order.
        params_[d].insert(params_[d].end(), added[d].begin(), added[d].end());
        std::sort(params_[d].begin(), params_[d].end());
      }
    }
  }

 private:
  struct node {
    QELposition point;
    QELvector su, sv, suv;
  };

  // Samples a place once and keeps it for later rounds. Exact doubles serve as keys: a middle
  // tested by measure joins the grid as the very same number, and is found again. References stay
  // valid as the map grows, since std::map does not move its elements.
  node const& node_at(double u, double v) {
    auto const [place, fresh] = nodes_.try_emplace({u, v});
    node& found = place->second;
    if (fresh) found.point = sample_(QELpar_pos(u, v), found.su, found.sv, found.suv);
    return found;
  }

  bs3_surf_def interpolate() {
    std::vector<QELposition> points;
    std::vector<QELvector> su, sv, suv;
    for (double const u : params_[0]) {
      for (double const v : params_[1]) {
        node const& at = node_at(u, v);
        points.push_back(at.point);
        su.push_back(at.su);
        sv.push_back(at.sv);
        suv.push_back(at.suv);
      }
    }
    int const width = 3 * static_cast<int>(params_[1].size());
    bspline const values = hermite_bspline(width, params_[0], rows_of<QELposition>(points), rows_of<QELvector>(su));
    // The v slopes are carried through u in the same way as the points, with the mixed derivative
    // as their own slope in u. The pass in v then has a slope for each control point of the first
    // pass.
    bspline const slopes = hermite_bspline(width, params_[0], rows_of<QELvector>(sv), rows_of<QELvector>(suv));
    // With the rows turned about, one row now holds all the control points in u at a single v,
    // hence three times their number as the width.
    bspline const rows =
        hermite_bspline(3 * values.count(), params_[1], transposed(values.coefficients(), values.count()),
                        transposed(slopes.coefficients(), values.count()));
    return bs3_surf_def(spline_v, rows, 3, values.knots(), false);
  }

  // The middles of a patch's sides tell which way it must be halved.
  double measure(bs3_surf_def const& surface, std::vector<double> (&added)[2]) {
    auto const error_at = [&](double u, double v) {
      return (surface.position(QELpar_pos(u, v)) - node_at(u, v).point).len();
    };
    std::vector<double> const& us = params_[0];
    std::vector<double> const& vs = params_[1];
    double worst = 0.0;
    for (std::size_t i = 1; i < us.size(); ++i) {
      for (std::size_t j = 1; j < vs.size(); ++j) {
        double const u = 0.5 * (us[i - 1] + us[i]);
        double const v = 0.5 * (vs[j - 1] + vs[j]);
        // Error on the two sides that run along u, which halving in u would cure; in_v is its
        // counterpart.
        double const in_u = std::max(error_at(u, vs[j - 1]), error_at(u, vs[j]));
        double const in_v = std::max(error_at(us[i - 1], v), error_at(us[i], v));
        double const error = std::max({in_u, in_v, error_at(u, v)});
        worst = std::max(worst, error);
        if (error <= tol_) continue;
        // A direction is spared when its error is under a quarter of the other's. Errors of 0.08
        // in u and 0.01 in v halve u alone. If the sides fit and just the centre is off, both are
        // halved, so a failing patch never goes without a new line.
        if (in_u >= 0.25 * in_v) added[0].push_back(u);
        if (in_v >= 0.25 * in_u) added[1].push_back(v);
      }
    }
    for (std::vector<double>& list : added) {
      std::sort(list.begin(), list.end());
      // Patches in the same strip propose the same middle, and a repeated parameter would make an
      // interval of no length.
      list.erase(std::unique(list.begin(), list.end()), list.end());
    }
    return worst;
  }

  // Held by reference, so the sampler must outlive the fit.
  bs3_surface_sampler const& sample_;
  double tol_;
  std::vector<double> params_[2];
  std::map<std::pair<double, double>, node> nodes_;
};

}  // namespace

bs3_surface_ptr bs3_surface_from_ctrlpts(int u_degree, closed_forms u_form, int u_count, int v_degree,
                                         closed_forms v_form, int v_count, std::span<QELposition const> points,
                                         std::span<double const> weights, std::span<double const> u_knots,
                                         std::span<double const> v_knots) {
  return std::make_unique<bs3_surf_def>(u_degree, v_degree, u_count, v_count, points, weights, u_knots, v_knots, u_form,
                                        v_form);
}

bs3_surface_ptr bs3_surface_interp_knots(std::span<QELposition const> points, std::span<double const> u_params,
                                         std::span<double const> v_params, std::span<QELvector const> u_derivatives,
                                         std::span<QELvector const> v_derivatives) {
  std::size_t const nu = u_params.size();
  std::size_t const nv = v_params.size();
  // End derivatives are optional in either direction, but if given must cover both edges: those of
  // the starting edge come first, then those of the far one.
  if ((!u_derivatives.empty() && u_derivatives.size() != 2 * nv) ||
      (!v_derivatives.empty() && v_derivatives.size() != 2 * nu)) {
    sys_error(SPLINE_BAD_COUNT);
  }
  auto const edge = [](std::span<QELvector const> both, std::size_t which) {
    return rows_of(both.subspan(which * both.size() / 2, both.size() / 2));
  };
  bspline const in_u = interpolating_bspline(3 * static_cast<int>(nv), u_params, rows_of(points),
                                             edge(u_derivatives, 0), edge(u_derivatives, 1));
  std::vector<double> v_ends[2];
  for (std::size_t which = 0; which < 2 && !v_derivatives.empty(); ++which) {
    // The v derivatives belong to the given points, but the second pass runs through control
    // points in u. Interpolating them in u first turns them into derivatives for those control
    // points.
    v_ends[which] = interpolating_bspline(3, u_params, edge(v_derivatives, which)).coefficients();
  }
  bspline const rows = interpolating_bspline(3 * in_u.count(), v_params, transposed(in_u.coefficients(), in_u.count()),
                                             v_ends[0], v_ends[1]);
  auto surface = std::make_unique<bs3_surf_def>(spline_v, rows, 3, in_u.knots(), false);
  surface->set_form(spline_u, CLOSURE_UNSET);
  surface->set_form(spline_v, CLOSURE_UNSET);
  return surface;
}

bs3_surface_ptr bs3_surface_sum_curves(bs3_curve_def const* u_curve, bs3_curve_def const* v_curve) {
  // Copies, so that moving both ranges to 0 to 1 leaves the caller's curves as they were.
  bs3_curve_def first = required(u_curve);
  bs3_curve_def second = required(v_curve);
  first.reparam(0.0, 1.0);
  second.reparam(0.0, 1.0);
  std::vector<QELposition> points;
  std::vector<double> weights;
  for (int i = 0; i < first.count(); ++i) {
    for (int j = 0; j < second.count(); ++j) {
      // The second curve adds just its offset from its first control point, so the first row in v
      // is the first curve itself. A point (2,0,0) with an offset of (0,2,0) gives (2,2,0).
      points.push_back(first.control_point(i) + (second.control_point(j) - second.control_point(0)));
      // Products of the weights keep the surface an exact sum of the two curves when either is
      // rational. If neither is, the list stays empty.
      if (first.rational() || second.rational()) weights.push_back(first.weight(i) * second.weight(j));
    }
  }
  return bs3_surface_from_ctrlpts(first.degree(), first.form(), first.count(), second.degree(), second.form(),
                                  second.count(), points, weights, first.knots(), second.knots());
}

bs3_surface_ptr bs3_surface_fit(bs3_surface_sampler const& sample, QELpar_box const& range, double tol,
                                std::span<double const> u_seeds, std::span<double const> v_seeds, double* achieved) {
  // Checked before seeding, which needs a middle and a length.
  if (!range.u_range().finite() || !range.v_range().finite()) sys_error(SPLINE_EMPTY_RANGE);
  surface_fit fit(sample, tol);
  fit.seed(spline_u, range.u_range(), u_seeds);
  fit.seed(spline_v, range.v_range(), v_seeds);
  auto surface = std::make_unique<bs3_surf_def>(fit.run(achieved));
  surface->set_form(spline_u, CLOSURE_UNSET);
  surface->set_form(spline_v, CLOSURE_UNSET);
  return surface;
}

}  // namespace qel
