// Questions about blend surfaces and the edges that they meet.
#pragma once

#include <memory>

#include "blnd/blend_util_geom/contact_side.hpp"
#include "kernel/base/counted_scope.hpp"
#include "kernel/base/opt_ref.hpp"

namespace qel {

class ATTRIB_BLEND;
class COEDGE;
class blend_int;
class curve;
class surface;

// A rolling-ball, variable-radius or pipe spline.
bool SUR_is_parametric_blend(surface const& sf);

// The signed radius of a torus, circular cylinder, rolling-ball surface or pipe, and its spine; 0 for other surfaces.
double blend_surface_radius(surface const& sf, opt_ref<std::unique_ptr<curve>> spine = NULL_REF);

// Whether a cap across the coedge, at parameter t of its EDGE, has the blend's convexity: 1 if so, -1 if not, and 0 for
// no coedge or for a smooth edge across which it has not.
int capping_univex(COEDGE* coedge, double t, bool convex);

// While it lives, a smooth edge of any wall will do for a cap, however the face beyond bends.
class ends_at_smooth_edges : public counted_scope<ends_at_smooth_edges> {};

// The same at a contact, where a smooth edge, or none to cross, counts as univex.
bool bl_intercept_univex(blend_int const* contact, bool convex, contact_side side);

}  // namespace qel
