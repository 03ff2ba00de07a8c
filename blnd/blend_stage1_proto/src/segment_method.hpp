// The older way to cut a blend into segments: one for each stretch over which both springs lie on their faces.
#pragma once

#include "blnd/blend_stage1_proto/proto_segments.hpp"

namespace qel {

// The sections may be null.
ffsegment_chain segments_from_spring_intervals(ffblend_geom* geom, ATTRIB_FFBLEND* att, segend* start, segend* end,
                                               ffblend_end_flags const& ends);

}  // namespace qel
