// Small decisions about the end of a blend. They read the current blend graph, and a coedge stands for the end of its
// edge at which it starts.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_BLEND;
class ATTRIB_FFBLEND;
class COEDGE;
class EDGE;
class ENTITY_LIST;
class VERTEX;
class ffsegment;
class segend;

// Whether the blend runs out at that end of the edge, meeting no other blend of the list but in a mitre. Raises
// BL_ON_SH_BNDRY for a blended vertex on the boundary of a sheet.
bool open_extrem(EDGE* edge, blend_end end, ENTITY_LIST const& atts);

// The sequence ends there in a mitre or a split for reordering.
bool coedge_start_mitred(COEDGE const* coedge);
// The sequence goes on there round a corner.
bool coedge_start_fuzzy_biblend(COEDGE const* coedge);
// The blend's sheet is still open there, and its neighbour's has been made.
bool biblend_end_needs_mitring(COEDGE const* coedge, ATTRIB_BLEND const* att);
// Whether the section at a bi-blend vertex leads straight on to the faces of the other blended edge.
bool check_simple_bi_blend(VERTEX* vertex, EDGE* this_edge, segend const* section, ENTITY_LIST const& atts);

bool gap_needs_filling(ATTRIB_FFBLEND const* att, segend const* end_section, segend const* start_section,
                       ffsegment* before, ffsegment* after);
// Whether the blend rolls on to an edge at that section of the segment.
bool entity_blend_needed(ffsegment const* segment, segend const* section);
bool is_tolerant_segend(segend const* section);

}  // namespace qel
