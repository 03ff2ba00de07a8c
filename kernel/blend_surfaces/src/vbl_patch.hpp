// The mathematics of the n-sided patch.
//
// A thin polynomial plate is bent to lie close to the sides. What it misses, in position and in slope, is kept as a
// ribbon along each side, and the ribbons are blended in by inverse squared distance (Kato's transfinite
// interpolation). The plate gives the shape and the ribbons the exactness. Most are too small to ripple it, and the
// plate can be bent to make up for others: see vbl_fairing.hpp. Where every plate folds, the patch is a fan instead:
// see vbl_fan.hpp.
#pragma once

#include <array>
#include <cstddef>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "kernel/base/box.hpp"
#include "kernel/base/param.hpp"
#include "kernel/base/version.hpp"

namespace qel {

class QELtransf;

// Before, the patch of an even corner depended a little on the side with which its outline began.
inline bool patches_favour_no_side() { return version_at_least(17, 0, 0); }

// One side as it is given. Its parameter s runs from 0 to 1.
struct vbl_boundary {
  struct sample {
    QELposition point;
    QELvector derivative;
    QELunit_vector normal;  // Of the neighbour; unused unless the side is tangent.
  };

  std::function<sample(double s)> at;  // Empty until the side is set.
  bool tangent = false;
  bool is_point = false;
  double fullness = 1.0;
  int creased_corners = 0;
  QELunit_vector facing;  // As in vbl_side_style.
};

// The regular polygon round the unit circle.
class vbl_domain {
 public:
  explicit vbl_domain(int sides);

  int sides() const { return static_cast<int>(outward_.size()); }
  double side_length() const { return side_length_; }
  QELpar_vec outward(int side) const { return outward_[side]; }
  QELpar_vec forward(int side) const { return {-outward_[side].dv, outward_[side].du}; }
  QELpar_pos on_side(int side, double s) const {
    return QELpar_pos() + outward(side) + (s - 0.5) * side_length_ * forward(side);
  }
  bool contains(QELpar_pos const& uv, double margin) const {
    return std::ranges::all_of(outward_,
                               [&](QELpar_vec const& way) { return dot(uv - QELpar_pos(), way) <= 1.0 + margin; });
  }
  // The polygon's box, with a margin.
  QELpar_box range() const;

 private:
  std::vector<QELpar_vec> outward_;
  double side_length_;
};

// A value followed by its derivatives in u, v, uu, uv and vv.
template <class Value>
using domain_jet = std::array<Value, 6>;

// A polynomial in u and v, by rising power of u and within that of v.
struct vbl_plate {
  static constexpr int degree = 8;
  static constexpr int term_count = (degree + 1) * (degree + 2) / 2;
  static constexpr int v_term = 1;
  static constexpr int u_term = degree + 1;

  domain_jet<QELvector> evaluate(QELpar_pos const& uv, int order) const;

  std::array<QELvector, term_count> terms;
};

// What must be added to the plate along a side, and to its derivative towards the middle of the domain.
struct vbl_ribbon {
  static constexpr int degree = 11;
  static constexpr double accuracy = 0.02;  // in QELresabs
  struct row {
    QELvector offset;
    QELvector slope;
  };
  // A polynomial in a variable that runs from -1 to 1 over the piece.
  struct piece {
    row at(double x) const;

    double from, to;
    std::array<row, degree + 1> terms;
  };

  static vbl_ribbon fit(std::function<row(double s)> const& exact, double tolerance);
  // The row and its first two derivatives. Beyond the ends it levels off.
  std::array<row, 3> evaluate(double s, int order) const;

  std::vector<piece> pieces;
};

class vbl_patch {
 public:
  enum form { blended = 0, fan = 1 };

  vbl_patch(QELposition const& origin, vbl_plate const& plate, std::vector<vbl_ribbon> ribbons, form kind = blended);
  // The normals may point either way. Null if the sides leave a gap, or every patch tried on them folds.
  static std::shared_ptr<vbl_patch const> span(std::span<vbl_boundary const> sides);

  vbl_domain const& domain() const { return domain_; }
  int sides() const { return domain_.sides(); }
  // Writes derivatives up to the second order.
  QELposition evaluate(QELpar_pos const& uv, int order, QELvector* derivatives) const;
  // The nearest of some points spread over the polygon, preferring those within a range.
  std::array<QELpar_pos, 3> nearest_landmarks(QELposition const& point, QELpar_box const& within) const;
  QELbox rough_box() const;

  vbl_patch transformed(QELtransf const& transf) const;
  std::size_t size() const;
  void save() const;
  static vbl_patch restore();

 private:
  struct landmark {
    QELpar_pos uv;
    QELposition point;
  };

  template <int Order>
  QELposition evaluate_to(QELpar_pos const& uv, QELvector* derivatives) const;
  void add_ribbons(QELpar_pos const& uv, int order, domain_jet<QELvector>& sum) const;

  vbl_domain domain_;
  QELposition origin_;
  vbl_plate plate_;
  std::vector<vbl_ribbon> ribbons_;
  form form_;
  std::vector<vbl_ribbon::row> creases_;  // Of a fan.
  std::vector<landmark> landmarks_;
};

}  // namespace qel
