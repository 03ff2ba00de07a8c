// Bringing the lists of the springs' crossings with their faces into the form that the segment method walks.
//
// A list is in the order of its spring: the right one runs with the blended edge and the left one against it.
#pragma once

#include "blnd/blend_stage1_proto/proto_segments.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/boolean/face_face_int.hpp"

namespace qel {

// One spring against its face.
struct spring_crossings {
  FACE* face = nullptr;
  curve const* spring = nullptr;  // Null for a point.
  face_face_list list;
};

// Adds the crossings that mixed and simple ends need, and drops those far from the edge. The sections may be null, and
// `v_range` matters to variable radii only. Raises BL_END_TOO_CMPLX, BL_NO_CUTS_MIXED or BL_BLEND_TOO_BIG.
void process_ffints(ATTRIB_FFBLEND* att, segend const* start, segend const* end, ffblend_end_flags const& ends,
                    bool variable_radius, QELinterval const& v_range, spring_crossings& left, spring_crossings& right);

// Adds the place where the spring passes the extension of the winged coedge, beyond the start of the blend coedge;
// `sf` is the surface across the winged coedge. True if there is such a place, even when the list has no use for it.
bool do_mixed_ffints(curve const* spring, surface const& sf, COEDGE const* blend_coedge, COEDGE* winged_coedge,
                     bool convex, face_face_list& list);

// Stops the spring level with the start of the blend coedge, or at the section if there is one.
void do_simple_end_ffints(curve const* spring, COEDGE const* blend_coedge, blend_side side, segend const* section,
                          face_face_list& list);

// Keeps the span from the first crossing after the coedge, going round its loop, to the last one before it. Without a
// coedge it only moves crossings at the end of a periodic spring's range to its start.
void standardise_ffi_list(face_face_list& list, curve const* spring, COEDGE const* blend_coedge);

}  // namespace qel
