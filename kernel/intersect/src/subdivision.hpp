// Cutting curves and surfaces into pieces that are nearly straight or flat.
#pragma once

#include <vector>

#include "kernel/base/values.hpp"

namespace qel {

class curve;
class surface;

// A piece, with a box that holds it and the parameters of its middle. A curve's parameter is in u.
struct flat_piece {
  QELbox box;
  QELpar_pos middle;
};

// Increasing parameters, with both ends of the finite range, between which the curve turns little.
std::vector<double> curve_breaks(curve const& path, QELinterval const& range);

// Likewise along one direction of a surface.
std::vector<double> surface_breaks(surface const& shape, QELpar_box const& range, int direction);

// A box that holds the stretch of a curve between two breaks, given the points there.
QELbox box_of_flat_stretch(QELposition const& start, QELposition const& end);

std::vector<flat_piece> flat_pieces(curve const& path, QELinterval const& range);
std::vector<flat_piece> flat_pieces(surface const& shape, QELpar_box const& range);

}  // namespace qel
