// The modeller's resolutions. They are raised and lowered in the middle of operations: read them at each use and
// never keep a copy.
#pragma once

namespace qel {

extern double QELresabs;  // Points closer than this are one point.
extern double QELresnor;  // Directions closer than this angle are one direction.
extern double QELresfit;  // How closely a fitted spline follows the true shape.
extern double QELresmch;  // Differences below this are rounding noise.

// Marks a number that has not been set. Compared exactly.
inline constexpr double QELnull = 1.0e37;

// A length or parameter beyond anything in a model.
inline constexpr double d3_large_value = 1.0e12;

// Puts a resolution back on leaving the scope: `tolerance_scope loose(QELresabs, QELresfit);`
//
// Like that of every scope guard, the destructor is out of line: compilers have dropped its store when they inlined it.
class [[nodiscard]] tolerance_scope {
 public:
  explicit tolerance_scope(double& tolerance) : tolerance_(tolerance), saved_(tolerance) {}
  tolerance_scope(double& tolerance, double value) : tolerance_scope(tolerance) { tolerance = value; }
  tolerance_scope(tolerance_scope const&) = delete;
  tolerance_scope& operator=(tolerance_scope const&) = delete;
  ~tolerance_scope();

  double saved() const { return saved_; }

 private:
  double& tolerance_;
  double saved_;
};

}  // namespace qel
