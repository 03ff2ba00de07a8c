// A round that ends along the mitre of two tighter rounds. Its neighbour is made first, and the small rounds are rolled
// between that and the face at the far end of the edge, in one face or two.
#pragma once

namespace qel {

class ATTRIB_FFBLEND;
class ATT_BL_SEG;
class blend_edge;

// Just one segment is given: the open end of the neighbour's sheet, before or after the edge. On failure the sheet may
// be left half changed.
bool compute_open_reordered_blend_faces(blend_edge const* edge, ATTRIB_FFBLEND* att, ATT_BL_SEG* start_seg,
                                        ATT_BL_SEG* end_seg);

}  // namespace qel
