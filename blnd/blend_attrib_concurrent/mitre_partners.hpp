// Concurrent blends that meet at a vertex and are mitred there.
//
// End 0 of a blend is its start.
#pragma once

#include <optional>

namespace qel {

class ATTRIB_BLEND;
class ATTRIB_CONC_BLEND;
class blend_slice;
class EDGE;
class VERTEX;

// Whether the fix in progress makes the blend. One that was set may be left for another, while those that a chain has
// added are of this one. False for null.
bool is_made_too(ATTRIB_BLEND const* blend);

// Whether the blend runs against its edge. Empty when it rests on neither face of it.
std::optional<bool> edge_orientation_wrt_blend(ATTRIB_CONC_BLEND const& blend);

// The end of the blend's edge to which that end of the blend leads. Null when that is not known.
VERTEX* vertex_ahead(ATTRIB_CONC_BLEND const& blend, int end);

struct mitre_partner {
  ATTRIB_CONC_BLEND* blend = nullptr;
  VERTEX* vertex = nullptr;
};

// The blend on another edge at the vertex to which that end leads. It takes three edges to make a corner, and a vertex
// that is blended itself has no mitre.
mitre_partner find_blend_to_mitre_against(ATTRIB_CONC_BLEND const& blend, int end);

// Whether the chain of a blend that is still to be made may come to an end of this one, along an edge that was not set.
// The two are mitred there only if that chain has been made first.
bool waits_for_chain(ATTRIB_CONC_BLEND const& blend);

// How much further the march must go beyond a slice before the blend reaches through its mitre at an end. The springs
// have crossed these edges there, by side; null for none. Raises BL_INTERNAL_ERR.
double predict_mitre_extent(ATTRIB_CONC_BLEND const& blend, int end, blend_slice const& slice,
                            EDGE* const (&crossed)[2]);

}  // namespace qel
