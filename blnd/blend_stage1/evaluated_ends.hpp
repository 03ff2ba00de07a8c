// The section at the end of a blend, read back from its sheet faces. Null when none is found.
//
// The coedge is one of the blended edge, and starts at the end in question. `same_sense` says that the edge which asks
// runs the same way through that vertex, and so decides which side is the section's left. Only entities, parameters and
// sheet coedges are filled in: positions are those of the sheet vertices, and the spine is not set.
#pragma once

#include <memory>

#include "blnd/blend_util_geom/sections.hpp"

namespace qel {

class ENTITY_LIST;

std::unique_ptr<segend> ext_segend_of_eval_bl_edge(ATTRIB_FFBLEND* att, COEDGE* coedge, bool same_sense);
std::unique_ptr<segend> ext_segend_of_eval_bl_vertex(ATTRIB_VBLEND* att, COEDGE* coedge);
std::unique_ptr<segend> ext_segend_of_eval_bl_edgevert(FACE* sheet_face, COEDGE* coedge, bool same_sense);

// Worked out, for a vertex blend that has no faces yet. Unless the edge blend asks, the cross curve is reversed.
std::unique_ptr<segend> segend_for_uneval_bl_edgevert(ATTRIB_VBLEND* att, ENTITY_LIST const& atts, COEDGE* coedge,
                                                      bool from_edge);

// The sheet face nearest the vertex, of this blend or of the one that has taken it over.
FACE* find_sheet_face_for_mitre(ATTRIB_FFBLEND* att, VERTEX const* vertex);

}  // namespace qel
