// Curves: the interface that all kinds share.
//
// Negating a curve maps t to -t. A curve may be limited to a part of its natural range; limited to less than a period
// it is neither closed nor periodic. Limits never stop evaluation. A side is -1 (below t), +1 (above) or 0 (either).
// Evaluation and inversion allocate nothing, apart from building a procedural curve's approximation once.
#pragma once

#include <cstddef>
#include <cstdio>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "kernel/base/box.hpp"
#include "kernel/base/interval.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/splines/bspline.hpp"

namespace qel {

class QELtransf;
class pcurve;

enum curve_type_code { straight_type = 1, ellipse_type = 2, degenerate_curve_type = 3, intcurve_type = 11 };

inline constexpr int max_curve_order = 4;

class curve {
 public:
  virtual ~curve() = default;

  int type() const { return type_; }
  virtual std::string type_name() const = 0;  // "straight", "ellipse", "exactcur-intcurve", ...
  virtual bool undefined() const = 0;         // Made by a default constructor.
  virtual std::size_t size() const = 0;       // In bytes.
  virtual std::unique_ptr<curve> make_copy() const = 0;
  // A copy that shares no definition with this one.
  virtual std::unique_ptr<curve> deep_copy() const { return make_copy(); }

  curve& negate();
  // Keeps the parametrisation.
  virtual curve& operator*=(QELtransf const& transf) = 0;
  // The same point set, run through in the same direction. Limits are not compared.
  bool operator==(curve const& other) const { return type() == other.type() && same_shape(other); }

  // ---- Evaluation

  // Fills as many derivatives as the span holds, up to max_curve_order.
  virtual QELposition evaluate(double t, std::span<QELvector> derivatives, int side = 0) const = 0;
  void eval(double t, opt_ref<QELposition> position, opt_ref<QELvector> first = NULL_REF,
            opt_ref<QELvector> second = NULL_REF, int side = 0) const;
  QELposition eval_position(double t) const { return evaluate(t, {}); }
  QELvector eval_deriv(double t, int side = 0) const;
  double eval_deriv_len(double t, int side = 0) const { return eval_deriv(t, side).len(); }
  QELunit_vector eval_direction(double t, int side = 0) const;
  // Points at the centre of curvature; its length is one over the radius.
  QELvector eval_curvature(double t, int side = 0) const;

  // Negative when `to` is below `from`.
  virtual double length(double from, double to) const;
  // The parameter at a signed arc length from another; it may lie beyond the range.
  double length_param(double from, double arc_length) const;
  // The parameters within the range at which a derivative up to this order jumps, increasing.
  virtual std::vector<double> discontinuities(int /*order*/) const { return {}; }

  // ---- Inversion. On a periodic curve the parameter is within half a period of the guess; without one it is in the
  // range, or as near to it as can be.

  // The foot of the perpendicular. Lines and ellipses ignore their limits; an intcurve stops at its ends.
  virtual double foot_param(QELposition const& point, opt_ref<double const> guess = NULL_REF) const = 0;
  // The parameter of a point on the curve, or on its continuation beyond an end.
  virtual double param(QELposition const& point, opt_ref<double const> guess = NULL_REF) const {
    return foot_param(point, guess);
  }
  // Returns the foot's parameter as well. The outputs may be the same objects as the inputs.
  double point_perp(QELposition const& point, opt_ref<QELposition> foot, opt_ref<QELunit_vector> tangent = NULL_REF,
                    opt_ref<double const> guess = NULL_REF, opt_ref<double> actual = NULL_REF) const;
  QELunit_vector point_direction(QELposition const& point, opt_ref<double const> guess = NULL_REF) const;
  // Whether the point is on the curve within its limits. A tolerance of 0 means QELresabs.
  bool test_point_tol(QELposition const& point, double tol = 0.0, opt_ref<double const> guess = NULL_REF,
                      opt_ref<double> actual = NULL_REF) const;

  // ---- Ranges

  // The range and closure without regard to limits.
  virtual QELinterval natural_range() const = 0;
  virtual closed_forms natural_form() const { return OPEN; }
  double natural_period() const { return natural_form() == PERIODIC ? natural_range().length() : 0.0; }

  QELinterval param_range() const;
  // Covers the part within a box: finite for a line if the box is, and empty if the line misses it.
  virtual QELinterval param_range(QELbox const& box) const;
  bool closed() const { return natural_form() != OPEN && whole(); }
  bool periodic() const { return natural_form() == PERIODIC && whole(); }
  double param_period() const { return whole() ? natural_period() : 0.0; }

  // Replaces any earlier limits. On a periodic curve the range may lie anywhere; a whole period moves the seam.
  void limit(QELinterval const& range);
  void unlimit() { limits_ = QELinterval(interval_infinite); }
  bool subsetted() const { return !limits_.infinite(); }
  std::unique_ptr<curve> subset(QELinterval const& range) const;
  std::unique_ptr<curve> unsubset() const;
  // Returns the stretch before t and keeps the rest; null, changing nothing, if either would be empty. A periodic curve
  // gives null and starts at t from then on.
  std::unique_ptr<curve> split(double t);

  virtual QELbox bound(QELinterval const& range) const = 0;
  QELbox bound(QELinterval const& range, QELtransf const& transf) const;

  // ---- Parameter curves of an intcurve: index 1 or 2 for its first or second surface, negative for the reverse.

  virtual bool has_pcur(int /*index*/) const { return false; }
  // Parametrised like this curve; null if there is none. `force` makes one on an analytic surface too.
  virtual std::unique_ptr<pcurve> pcur(int index, bool force = false) const;

  // Writes the kind, its data and the limits; restore_curve reads them.
  void save_curve() const;
  virtual void debug(char const* leader, FILE* file) const = 0;

 protected:
  explicit curve(curve_type_code type) : type_(type) {}
  curve(curve const&) = default;
  curve& operator=(curve const&) = default;

  virtual void reverse_shape() = 0;
  virtual bool same_shape(curve const& other) const = 0;  // `other` is of this type.
  virtual void save_data() const = 0;

  // The turn of a naturally periodic parameter that inversion answers with.
  double choose_turn(double t, opt_ref<double const> guess) const;
  void debug_limits(char const* leader, FILE* file) const;

 private:
  bool whole() const;

  curve_type_code type_;
  QELinterval limits_{interval_infinite};
};

// The base of each class of curves.
template <curve_type_code code>
class curve_kind : public curve {
 public:
  static constexpr int type_code = code;

 protected:
  curve_kind() : curve(code) {}
};

// Null gives null.
inline std::unique_ptr<curve> copy_curve(curve const* original) { return original ? original->make_copy() : nullptr; }

// Null is saved as such.
void save_curve(curve const* saved);
std::unique_ptr<curve> restore_curve();

inline bool is_straight(curve const* c) { return c && c->type() == straight_type; }
inline bool is_ellipse(curve const* c) { return c && c->type() == ellipse_type; }
inline bool is_intcurve(curve const* c) { return c && c->type() == intcurve_type; }
inline bool CUR_is_straight(curve const& c) { return is_straight(&c); }
inline bool CUR_is_ellipse(curve const& c) { return is_ellipse(&c); }
inline bool CUR_is_intcurve(curve const& c) { return is_intcurve(&c); }

}  // namespace qel
