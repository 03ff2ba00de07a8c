// A polynomial B-spline with any number of coordinates: the algorithms that curves and surfaces share.
//
// A coefficient is a row of width() numbers. A rational curve keeps homogeneous coordinates in the row, and a surface
// is a spline in one direction whose rows are whole lines of control points. Knots are always clamped: the first and
// the last are there degree + 1 times.
#pragma once

#include <functional>
#include <span>
#include <vector>

namespace qel {

inline constexpr int max_spline_degree = 20;
inline constexpr int max_spline_derivative = 5;

// Knots closer than this are one knot.
inline constexpr double spline_knot_tolerance = 1e-10;

// How the two ends of a parameter range meet: not at all, in position, or smoothly so that the parameter wraps.
enum closed_forms { OPEN = 0, CLOSED = 1, PERIODIC = 2, CLOSURE_UNSET = 3 };

// The index of the knot that starts the span holding t; beyond an end, the end span. On a knot, a negative side
// chooses the span below and any other the span above.
int find_knot_span(std::span<double const> knots, int degree, double t, int side);

// The degree + 1 basis functions that live on a span, and their derivatives: value[order][function].
struct spline_basis {
  spline_basis(std::span<double const> knots, int degree, double t, int order, int side);

  int first;  // the coefficient that function 0 belongs to
  double value[max_spline_derivative + 1][max_spline_degree + 1];
};

class bspline {
 public:
  // Takes count + degree + 1 knots, or count + degree - 1 with the outermost pair left out. Unclamped knots are clamped
  // without changing the shape. Raises on wrong counts, unordered knots and numbers that are not finite.
  bspline(int degree, int width, std::vector<double> knots, std::vector<double> coefficients);

  int degree() const { return degree_; }
  int width() const { return width_; }
  int count() const { return static_cast<int>(knots_.size()) - degree_ - 1; }
  double start() const { return knots_.front(); }
  double end() const { return knots_.back(); }
  std::vector<double> const& knots() const { return knots_; }
  std::vector<double> const& coefficients() const { return coefficients_; }
  double const* row(int i) const { return coefficients_.data() + i * width_; }
  double* row(int i) { return coefficients_.data() + i * width_; }

  std::vector<double> distinct_knots() const;
  int multiplicity(double t, double tol = spline_knot_tolerance) const;
  // The mean of the knots that a coefficient acts between: the parameter it lies nearest to.
  double greville(int i) const;

  // Writes order + 1 rows: the value, then each derivative. Beyond an end, the end span's polynomial goes on.
  void evaluate(double t, int order, double* rows, int side = 0) const;

  // These keep the shape. Insertion brings the knot up to the given multiplicity, and ignores the ends and beyond.
  void insert_knot(double t, int multiplicity = 1);
  void elevate_degree(int degree);
  // Gives every knot full multiplicity: span i is then the Bezier piece on rows i * degree to (i + 1) * degree.
  void decompose();
  // Removes the knots that can go without moving any coordinate by more than tol.
  void remove_knots(double tol);

  bspline subset(double from, double to) const;
  void reverse();  // t becomes -t
  void reparam(double from, double to);
  // Puts another spline after this one, shifted in parameter to adjoin. The two end rows are averaged.
  void append(bspline next);

  // Grows to cover t, continuing the end as smoothly as can be done without folding, and may fall short. A row is a
  // series of points of `dimension` coordinates, each followed by its weight if rational.
  void extend_to(double t, int dimension, bool rational);

 private:
  bspline() = default;
  void clamp();
  void insert_once(double t);
  bool remove_once(int last_index, int multiplicity, double tol);

  int degree_ = 0;
  int width_ = 0;
  std::vector<double> knots_;
  std::vector<double> coefficients_;
};

// Brings two splines over the same range to one degree and one knot vector.
void make_compatible(bspline& a, bspline& b);

// The spline through rows of values and first derivatives: cubic, or quintic when second derivatives are given.
bspline hermite_bspline(int width, std::span<double const> params, std::span<double const> values,
                        std::span<double const> first, std::span<double const> second = {});

// The first derivatives, a row for each parameter, of the C2 cubic through rows of values. An end derivative that is
// empty is free (not-a-knot). With `periodic` the last row repeats the first and the ends join smoothly.
std::vector<double> interpolating_slopes(int width, std::span<double const> params, std::span<double const> values,
                                         std::span<double const> start_derivative = {},
                                         std::span<double const> end_derivative = {}, bool periodic = false);

// That cubic itself, with a simple knot at each parameter.
bspline interpolating_bspline(int width, std::span<double const> params, std::span<double const> values,
                              std::span<double const> start_derivative = {},
                              std::span<double const> end_derivative = {}, bool periodic = false);

struct bspline_fit_request {
  int width = 0;
  // Writes rows at t, seen from the given side (-1 below, +1 above, 0 either): the value, the first derivative and,
  // for a quintic, the second. It is asked only inside the range.
  std::function<void(double t, int side, double* rows)> sample;
  // The distance between a true row and a fitted one; Euclidean over the whole row if empty.
  std::function<double(double const* exact, double const* fitted)> distance;
  std::vector<double> seeds;   // parameters that must be knots, increasing, with both ends of the range
  std::vector<double> breaks;  // further knots, where the derivatives are sampled from each side
  double tolerance = 0.0;
  bool quintic = false;
  int max_spans = 2000;
};

// Adaptive Hermite fit that keeps the parametrisation. The worst span is halved until all are within the tolerance or
// there are max_spans of them.
bspline fit_bspline(bspline_fit_request const& request, double* achieved = nullptr);

}  // namespace qel
