// The n-sided patch on the boundary of a vertex blend.
#pragma once

#include <memory>

class surface;
class vsegend;

// Also gives the boundary its parameter curves on the patch. Null when none can be made.
std::unique_ptr<surface> make_vertex_spline_surface(vsegend* chain, double fullness);
