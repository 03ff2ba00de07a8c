// All the roots of a real function of one variable over an interval: crossings, touches, and stretches of zero.
//
// A subclass fills one record of its own for each parameter, and the search keeps copies. Any of the value and its
// derivatives may be QELnull for "undefined". Roots are located from the values alone.
#pragma once

#include <memory>
#include <vector>

#include "kernel/base/tolerances.hpp"
#include "kernel/numerics/cvec.hpp"

namespace qel {

// A subclass that adds fields overrides `copy`.
class FVAL {
 public:
  virtual ~FVAL() = default;
  virtual std::unique_ptr<FVAL> copy() const { return std::make_unique<FVAL>(*this); }

  void overwrite(double param, double value, double first = QELnull, double second = QELnull) {
    t = param, f = value, df = first, ddf = second;
  }

  double t = QELnull;
  double f = QELnull;
  double df = QELnull;
  double ddf = QELnull;
};

// What the function does on one side of a root. Where the record has a clear first derivative, its sign decides.
enum ROOT_TYPE { root_negative = 0, root_positive = 1, root_unknown = 2, root_zero = 3 };

// A stretch of zero is one root: `before` is the side below its start and `after` the side above its end.
struct ROOT {
  double param() const { return value->t; }

  ROOT_TYPE before = root_unknown;
  ROOT_TYPE after = root_unknown;
  std::unique_ptr<FVAL> value;
  std::unique_ptr<FVAL> stretch_end;  // null for an isolated root
};

class FUNCTION {
 public:
  // A value within the tolerance counts as zero.
  explicit FUNCTION(double tolerance) : tolerance_(tolerance) {}
  virtual ~FUNCTION() = default;

  // The record is good until the next call.
  virtual FVAL const& fval(double t) = 0;

  // Replaces `roots` by those from one parameter to another, ends included, in increasing order.
  std::vector<ROOT> const& find_roots(double from, double to);
  std::vector<ROOT> const& seek(FVAL const& from, FVAL const& to) { return find_roots(from.t, to.t); }
  std::vector<ROOT> const& roots() const { return roots_; }
  void strip() { roots_.clear(); }
  double tolerance() const { return tolerance_; }

 private:
  double tolerance_;
  std::vector<ROOT> roots_;
};

class CURVE_FVAL : public FVAL {
 public:
  explicit CURVE_FVAL(BOUNDED_CURVE const* bounded = nullptr) : cvec(bounded) {}
  std::unique_ptr<FVAL> copy() const override { return std::make_unique<CURVE_FVAL>(*this); }

  void overwrite_cvec(CVEC const& point, double value, double first = QELnull, double second = QELnull) {
    cvec = point;
    overwrite(point.t(), value, first, second);
  }

  CVEC cvec;
};

// A function of the point on a curve.
class CURVE_FUNCTION : public FUNCTION {
 public:
  CURVE_FUNCTION(std::unique_ptr<BOUNDED_CURVE> bounded, double tolerance)
      : FUNCTION(tolerance), bounded_(std::move(bounded)) {}

  BOUNDED_CURVE const* bcu() const { return bounded_.get(); }
  FVAL const& fval(double t) override { return curve_fval(CVEC(bcu(), t)); }
  virtual CURVE_FVAL const& curve_fval(CVEC const& point) = 0;

 private:
  std::unique_ptr<BOUNDED_CURVE> bounded_;
};

}  // namespace qel
