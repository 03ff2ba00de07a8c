// Gathering the end sections round a blended vertex, anticlockwise, and having the vertex blend's geometry made on
// them.
//
// A section's start corner is the one towards the section before it.
#pragma once

#include <memory>
#include <span>

#include "blnd/blend_util_geom/sections.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_CONC_BLEND;

// A concurrent vertex blend takes its sections out of `mates`. Null for a vertex on a lone point edge. Raises
// BL_NO_MATE, BL_VTX_EDGE_UNBL, BL_UNFIN_SHEET, BL_BAD_VBL_BNDRY and BL_NO_VTX_GEOM.
std::unique_ptr<vsegment> vertex_blend_vsegment(ATTRIB_VBLEND* att, std::span<std::unique_ptr<segend>> mates = {});

// Whether the vertex blend's geometry can be made on these sections, one for each edge.
bool sections_can_be_joined(ATTRIB_VBLEND* att, std::span<std::unique_ptr<segend>> sections);

// The direction of the blend's spring at one corner of a section; the null direction when there is no geometry.
QELunit_vector dir_from_ffbl_segend(ATTRIB_FFBLEND* att, segend const& section, blend_side side);
QELunit_vector cb_dir_from_ffbl_segend(ATTRIB_CONC_BLEND* att, segend const& section, blend_side side);

// Whether the first section ends where the second starts. The coedges are theirs, and start at the vertex.
bool corners_coinc(segend const& first, segend const& second, COEDGE const* first_coedge, COEDGE const* second_coedge);

// The coedge of a section's edge that leaves the vertex at that section. The next section tells apart the two ends of a
// closed edge.
COEDGE* section_coedge(segend const& section, segend const& next, VERTEX const* vertex);

}  // namespace qel
