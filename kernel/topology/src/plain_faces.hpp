// Most faces are so plain that a glance at their loops shows them to be sound.
#pragma once

#include <optional>
#include <vector>

#include "kernel/base/param.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class FACE;

// Whether the loops plainly cross neither themselves nor each other, and shut in one region, on their left. These are
// convex faces on planes, with convex holes in them, bands and patches along the circles of cylinders and tori, and
// convex polygons on spheres.
// False says nothing: small features, thin corners and tolerant edges are left to the full tests.
bool is_plainly_sound(FACE const* face);

// The ranges of u and v of a face that is plainly sound, if it is on a torus.
std::optional<QELpar_box> plain_extent(FACE const* face);

// If the face is a convex polygon of great circles: the normals of their planes, which point into it. Else empty.
std::vector<QELunit_vector> plain_sides_on_sphere(FACE const* face);

// Whether the face is on a plane, and its loop runs once round to the left. Unless it crosses itself, it is then sound.
bool runs_once_round(FACE const* face);

}  // namespace qel
