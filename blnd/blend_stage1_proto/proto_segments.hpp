// Cutting a face-face blend, whose geometry is known, into the segments from which its sheet faces are built.
//
// An empty chain means that nothing was made. The attribute may then hold BL_NARROW_SUPPORT, or accept having no face.
#pragma once

#include "blnd/blend_util_geom/sections.hpp"

namespace qel {

class blend_seq;

// What stage one knows of the two ends. The proto-face method reads only whether they are open.
struct ffblend_end_flags {
  bool open_at_start = false;  // The end has no mate.
  bool open_at_end = false;
  bool univex_at_start = false;  // Or mitred.
  bool univex_at_end = false;
  bool simple_at_start = false;
  bool simple_at_end = false;
  bool mitre_at_start = false;
  bool mitre_at_end = false;
};

// By the method that `bl_new_technology` selects. The sections and the sequence may be null. With `check_faces`, the
// blend graph is consulted only if the blend rests on the faces of its own edge.
ffsegment_chain edge_ffblend_segments(ffblend_geom* geom, ATTRIB_FFBLEND* att, segend* start, segend* end,
                                      ffblend_end_flags const& ends, blend_seq* seq, bool check_faces);

// The proto-face method. It leaves the supports on the attribute; with `keep_faces`, each segment has its proto face.
ffsegment_chain new_edge_ffblend_segments(ffblend_geom* geom, ATTRIB_FFBLEND* att, segend* start, segend* end,
                                          blend_seq* seq, ffblend_end_flags const& ends, bool keep_faces,
                                          bool check_faces);

}  // namespace qel
