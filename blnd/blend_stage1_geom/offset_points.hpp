// Points of a round's spine, found one at a time on the intersection of its two offset supports.
//
// Every solver is a Newton iteration on the two offset tangent planes and a third plane. One that fails leaves the
// point as its last step did. The supports, the edge curve and its range must outlive the point.
#pragma once

#include <array>
#include <memory>

#include "kernel/geometry/surface.hpp"

namespace qel {

class extension_surface;

inline constexpr int left_support = 0;
inline constexpr int right_support = 1;
inline constexpr std::array both_supports{left_support, right_support};

// What a point knows of one support.
struct surf_data {
  surface const* surf = nullptr;
  double offset = 0.0;                     // Along the normal.
  std::shared_ptr<extension_surface> ext;  // Shared with copies of the point.
  QELposition foot;
  QELvector foot_dir;  // The foot's velocity as the point moves along `off_dir`; zero if it has none.
  QELunit_vector norm;
  QELpar_pos uv;        // Outside the support's range when on the extension.
  bool on_ext = false;  // The perpendicular misses the support.
  QELpar_pos surf_uv;   // Of the nearest point of the support itself.

  QELposition offset_point() const { return foot + offset * norm; }
  void debug(char const* leader, FILE* file) const;
};

enum class point_source { unknown, duplicate, normal_plane, left_curve, right_curve, left_extension, right_extension };

class off_sfsf_pos {
 public:
  // The range may be null.
  off_sfsf_pos(surface const* left, surface const* right, double left_offset, double right_offset,
               curve const* edge_curve, QELinterval const* edge_range);

  // A copy from which to find another point.
  off_sfsf_pos duplicate() const;

  // Finds the offset point in the plane through `pos` across `off_dir`; `t` is a guess for `param`.
  bool find_offset(double t);
  // Finds one far enough beyond the surface, along or against `off_dir`, for the whole section to clear it by `extra`.
  bool find_offset(surface const& end_sf, bool backwards, double extra);
  // Finds the offset point whose foot on one support lies on the curve.
  bool find_offset(int side, curve const& cu);

  // Sets the foot on a support, or on its extension; false if it needs one and none can be made.
  bool point_perp(int side);
  bool int_planes(QELposition const& root, QELunit_vector const& normal);
  bool project_dir(int side);
  bool set_param();
  // Leaves the side's `ext` null if there can be none. With `recurse` it may extend the other support too.
  void find_extension(int side, bool recurse);

  void debug(char const* leader, FILE* file) const;

  QELposition pos;
  QELunit_vector off_dir{0.0, 0.0, 1.0};  // Left normal x right normal; null where they are parallel.
  std::array<surf_data, 2> sd;
  curve const* edge_cur;
  QELinterval const* range;
  double param = 0.0;  // Where `edge_cur` passes through the point's normal plane.
  point_source source = point_source::unknown;

 private:
  void begin_solve(point_source how);
  bool find_feet() { return point_perp(left_support) && point_perp(right_support); }
  bool project_dirs();
};

// Of the line in which two planes meet, the point nearest to midway between their roots; `spine` is the cross product
// of their normals.
QELposition nearest_on_both_planes(QELposition const& on_left, QELunit_vector const& left_normal,
                                   QELposition const& on_right, QELunit_vector const& right_normal,
                                   QELvector const& spine);

}  // namespace qel
