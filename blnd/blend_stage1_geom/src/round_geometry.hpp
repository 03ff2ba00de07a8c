// Which way the geometry of a constant round is to be made. An offset is how far the ball's centre lies behind the
// surface, against its normal.
#pragma once

namespace qel {

class surface;

// For a cylinder, torus or tube: whether the ball fits into it, fills it exactly or is too big. For a pair of surfaces:
// whether their offsets are likely to meet in a line, an ellipse or a point.
enum class offset_form { too_big = -1, general = 0, simple = 1 };

offset_form degenerate_tube(surface const& sf, double offset);
offset_form simple_intersection(surface const& left, double left_offset, surface const& right, double right_offset);

}  // namespace qel
