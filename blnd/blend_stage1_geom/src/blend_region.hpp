// The part of space in which a blend between two faces is worked out.
#pragma once

#include "kernel/base/turned_box.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class curve;
class segend;

// Its sides run along the axes of the upright frame.
QELbox region_in_frame(ATTRIB_FFBLEND& blend, QELtransf const& upright, bool open_at_start, bool open_at_end,
                       segend const* start, segend const* end);

// Its sides run with the blended edge, or else with the defining plane, so that the attitude of the body has no say in
// what it holds.
turned_box region_along_edge(ATTRIB_FFBLEND& blend, bool open_at_start, bool open_at_end, segend const* start,
                             segend const* end);

// The stretch of the curve inside, which on an ellipse is the one nearest to the position.
QELinterval stretch_in_region(curve const& cur, turned_box const& region, QELposition const& near_pos);

}  // namespace qel
