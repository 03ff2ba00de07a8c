// Planes, cones, spheres and tori that hold the whole boundary of a vertex blend.
//
// Each fit takes the first section of the boundary, changes nothing, and answers null for a misfit. The surface faces
// the way that its neighbours do.
#pragma once

#include <memory>

namespace qel {

class VERTEX;
class curve;
class ellipse;
class straight;
class surface;
class vsegend;

// Whether the curve is a line, or a B-spline that is one. Only then is `line` set.
bool straight_fits(curve const* cur, straight& line);

// The plane through three straight cross curves.
std::unique_ptr<surface> plane_fits(vsegend const* chain);
// An ellipse and two lines, or two coaxial circles and two lines.
std::unique_ptr<surface> cone_fits(vsegend const* chain);
// The sphere on which all cross curves lie, if they have one centre and radius.
std::unique_ptr<surface> sphere_fits(vsegend const* chain, VERTEX const* vertex);
// The torus through two to four circles.
std::unique_ptr<surface> torus_fits(vsegend const* chain);

// A torus on which a and b lie round its tube, and c and d, which may be null, about its axis. It is hollow if
// `neighbour` is.
std::unique_ptr<surface> get_torus(surface const* neighbour, ellipse const* a, ellipse const* b, ellipse const* c,
                                   ellipse const* d);

}  // namespace qel
