// Asking a face-face blend for its geometry.
#pragma once

#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "kernel/base/opt_ref.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class segend;

// The piece between two sections, either of which may be null; those that lie on its faces get their cross pcurves.
// Null when none can be made. The result may be marked impossible, and the blend may lower `tolerance`.
ffblend_geom_ptr make_ffblend_geometry(ATTRIB_FFBLEND* att, bool open_at_start, bool open_at_end, segend* start,
                                       segend* end, opt_ref<double> tolerance = NULL_REF);

// The whole blend, unbounded.
ffblend_geom_ptr get_ffblend_geometry(ATTRIB_FFBLEND* att);

}  // namespace qel
