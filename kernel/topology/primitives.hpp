// Constructors of simple bodies, faces and edges. Impossible sizes raise an error.
//
// Periodic faces are made without seams, and the apex of a cone is a loop of one edge without a curve.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "kernel/base/vector.hpp"

namespace qel {

class BODY;
class EDGE;
class FACE;
class OrvoOptions;
class QELtransf;
class bs3_curve_def;
class curve;
class outcome;

struct profile_point {
  double a = 0.0, b = 0.0;
};

// A corner of a planar outline. With `via`, the side that leaves it is the circular arc through that point.
struct profile_corner {
  profile_point at;
  std::optional<profile_point> via = std::nullopt;
};

// A closed profile runs counter-clockwise.
using profile = std::vector<profile_corner>;

BODY* make_block(QELposition const& corner, QELposition const& opposite);
BODY* make_cylinder(QELposition const& bottom, QELposition const& top, double radius);

// Either radius may be zero.
BODY* make_cone(QELposition const& bottom, QELposition const& top, double bottom_radius, double top_radius);
BODY* make_sphere(QELposition const& centre, double radius);

// The axis is along z.
BODY* make_torus(QELposition const& centre, double major_radius, double minor_radius);

// A closed profile in x and y, extruded from z0 to z1.
BODY* make_prism(profile const& outline, double z0, double z1);

// An open profile in x and y, extruded to a double-sided sheet whose normal is to the right of the profile.
BODY* make_wall(profile const& outline, double z0, double z1);

// A closed profile in x (not negative) and z, turned about z from +x towards +y by an angle in radians.
BODY* make_revolved(profile const& outline, double angle);

// The convex hull of a few points.
BODY* make_hull(std::span<QELposition const> points);

// A block standing on z = 0 whose top is the bicubic Bezier patch with these control heights, x running fastest.
BODY* make_slab(double x0, double y0, double x1, double y1, std::array<double, 16> const& heights);

// Moves the geometry itself, and leaves the body without a transform.
void move_body(BODY* body, QELtransf const& motion);

// Moves the lumps of `other`, which must not touch the body, into it. `other` is lost.
void combine_bodies(BODY* body, BODY* other);

// Adds copies of the body to it, so that it stands nx by ny times at the given spacings, in its own coordinates.
void repeat_in_grid(BODY* body, int nx, int ny, double dx, double dy);

// A face in no shell: a disk, or with `unbounded` the whole plane, which has no loop.
outcome api_make_planar_disk(QELposition const& centre, QELunit_vector const& normal, double radius, FACE*& face,
                             bool unbounded = false, OrvoOptions* options = nullptr);

// A body of one lump and one shell round a face that is in none.
BODY* make_sheet_body(FACE* face);

// An edge without coedges on a copy of the whole of a bounded curve.
EDGE* make_edge_from_curve(curve const& geometry);
outcome api_make_edge_from_curve(curve const* geometry, EDGE*& edge, OrvoOptions* options = nullptr);
outcome api_mk_ed_bs3_curve(bs3_curve_def const* geometry, EDGE*& edge, OrvoOptions* options = nullptr);

}  // namespace qel
