// A round that has to turn a corner which is itself rounded more tightly. The ball cannot follow such an edge, so the
// two neighbouring rounds are made first and the small round is rolled between them, in up to three faces.
#pragma once

namespace qel {

class ATTRIB_FFBLEND;
class ATT_BL_SEG;
class blend_edge;

// The segments are the open ends of the neighbours' sheets, before and after the edge. On failure the sheet may be left
// half changed.
bool compute_closed_reordered_blend_faces(blend_edge const* edge, ATTRIB_FFBLEND* att, ATT_BL_SEG* start_seg,
                                          ATT_BL_SEG* end_seg);

}  // namespace qel
