// Lines and planes given by points and vectors, which need not be of unit length. Outputs are left alone on failure.
#pragma once

#include "kernel/base/vector.hpp"

namespace qel {

// The nearest points p + a t and q + b u of two lines. For parallel lines: false, with a and b both 0.
bool int_2_lines_3d(QELposition const& p, QELvector const& t, QELposition const& q, QELvector const& u, double& a,
                    double& b);

// The meeting point is root + t direction. False when the line is parallel to the plane.
bool intersect_line_plane(QELposition const& root, QELvector const& direction, QELposition const& plane_point,
                          QELvector const& normal, double& t, QELposition& point);

// The common line runs along normal1 x normal2; `point` is its point nearest to point1. False for parallel planes.
bool intersect_plane_plane(QELposition const& point1, QELvector const& normal1, QELposition const& point2,
                           QELvector const& normal2, QELposition& point, QELunit_vector& direction);

// False when the triple product of the unit normals is within the tolerance of zero.
bool intersect_3_planes(QELposition const& point1, QELvector const& normal1, QELposition const& point2,
                        QELvector const& normal2, QELposition const& point3, QELvector const& normal3,
                        QELposition& point, double tolerance = QELresnor);

QELposition proj_pt_to_line(QELposition const& point, QELposition const& root, QELvector const& direction);

}  // namespace qel
