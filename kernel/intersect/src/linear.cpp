/*
 * Closed-form meetings of unbounded lines and planes, and the foot of a point on a line, with no
 * shared state and a false return where directions are too nearly parallel to divide by.
 */
#include "kernel/intersect/linear.hpp"

#include <cmath>

namespace qel {

// Skew lines succeed too: a and b then mark the feet of their common perpendicular, so true does
// not prove that the lines meet. With t = (2,0,0), three units along is a = 1.5.
bool int_2_lines_3d(QELposition const& p, QELvector const& t, QELposition const& q, QELvector const& u, double& a,
                    double& b) {
  a = b = 0.0;
  QELvector const normal = cross(t, u);
  if (normal.is_zero(QELresnor * t.len() * u.len())) return false;
  a = triple_product(q - p, u, normal) / normal.len_sq();
  b = triple_product(q - p, t, normal) / normal.len_sq();
  return true;
}

bool intersect_line_plane(QELposition const& root, QELvector const& direction, QELposition const& plane_point,
                          QELvector const& normal, double& t, QELposition& point) {
  // A line lying in the plane fails as well, and t and point keep their old values.
  if (perpendicular(direction, normal)) return false;
  t = dot(plane_point - root, normal) / dot(direction, normal);
  point = root + t * direction;
  return true;
}

bool intersect_plane_plane(QELposition const& point1, QELvector const& normal1, QELposition const& point2,
                           QELvector const& normal2, QELposition& point, QELunit_vector& direction) {
  QELvector const along = cross(normalise(normal1), normalise(normal2));
  if (along.is_zero(QELresnor)) return false;
  // Runs in the first plane square to the common line, so point is the foot of point1 on that
  // line.
  QELvector const across = cross(normal1, along);
  point = point1 + (dot(point2 - point1, normal2) / dot(across, normal2)) * across;
  direction = normalise(along);
  return true;
}

bool intersect_3_planes(QELposition const& point1, QELvector const& normal1, QELposition const& point2,
                        QELvector const& normal2, QELposition const& point3, QELvector const& normal3,
                        QELposition& point, double tolerance) {
  QELunit_vector const n1 = normalise(normal1);
  QELunit_vector const n2 = normalise(normal2);
  QELunit_vector const n3 = normalise(normal3);
  double const volume = triple_product(n1, n2, n3);
  if (std::fabs(volume) <= tolerance) return false;
  // Each cross product runs along two of the planes, so its term moves the point only relative to
  // the third.
  point = point1 + (dot(point2 - point1, n2) * cross(n3, n1) + dot(point3 - point1, n3) * cross(n1, n2)) / volume;
  return true;
}

QELposition proj_pt_to_line(QELposition const& point, QELposition const& root, QELvector const& direction) {
  QELunit_vector const along = normalise(direction);
  return root + dot(point - root, along) * along;
}

}  // namespace qel
