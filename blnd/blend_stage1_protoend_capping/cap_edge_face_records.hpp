// Capping knows where its edges meet faces, and writes the intersection records by hand. Here too are the readers of a
// crossing as it is seen by someone who travels along the capping curve.
#pragma once

#include "blnd/blend_stage1_protoend_capping/search_states.hpp"
#include "kernel/boolean/face_face_int.hpp"

namespace qel {

// The direction of travel, with respect to the curve's parameter.
enum cap_direction { cap_backward = -1, cap_undecided = 0, cap_forward = 1 };
enum cap_travel_side { cap_ahead = 0, cap_behind = 1 };

containment cap_get_cont(face_face_int const* crossing, cap_travel_side side, cap_direction direction);
// False for null.
inline bool cap_cont_is(face_face_int const* crossing, cap_travel_side side, cap_direction direction,
                        containment wanted) {
  return crossing && cap_get_cont(crossing, side, direction) == wanted;
}

// The coedge that the curve follows on that side of the crossing, if it runs along the boundary there.
coedge_place cap_followed(face_face_int const& crossing, cap_travel_side side, cap_direction direction);

// The entering coedge, and those that end at the same point in the other faces round it.
std::vector<COEDGE*> coedges_round(face_face_int const& crossing);

// Clears `build` if an edge of that kind may not lie on that side of a crossing with its second face.
void check_other_ffi(face_face_int const* crossing, cap_travel_side side, cap_direction direction, int_state_type kind,
                     surf_surf_int const* line, bool& build);
// Clears `go_on` at a crossing with a univex edge.
void check_end_cap_ffi(face_face_int const* crossing, bool& go_on);

// Records that one end of the edge lies on the face, unless that is known.
void cap_add_efint(EDGE* edge, bool at_start, FACE* face, curve_surf_rel before, curve_surf_rel after);
// Records that the whole edge lies on the face.
void cap_add_coincident_efints(EDGE* edge, FACE* face);

// For an edge that runs along `coincident`, which may be null: it lies on the face beyond that too.
void mark_coi_coed_efints(COEDGE const* coincident, EDGE* edge);
// One end of the edge lies on every blend face round the crossing, which may be null.
void set_tool_efints(EDGE* edge, bool at_start, face_face_int const* crossing);
// And on every face round it, of another body, but the edge's own two. No fix calls this.
void cap_add_efints(EDGE* edge, bool at_start, face_face_int const* crossing, bool convex);
// The edges that the two faces share lie on `other`.
void add_blank_efints(FACE const* face, FACE* other, QELbox const& box);

// Gives this tolerance to the face's records against `other` that lie within it of the point.
void cap_update_ef_int_tolerance(FACE const* face, ENTITY const* other, QELposition const& point, double tolerance);

// No fix calls this. If the curve comes to that crossing from outside: gives a point just short of it, and clears all
// the slots.
bool cap_adjust_for_bad_cont(std::span<face_face_int*> slots, int index, cap_direction direction, curve const* path,
                             QELposition& point);

inline void cap_empty_ff_header(ff_header* header) { header->list.reset(); }
// Deletes the header, with those after it.
inline void cap_delete_ff_header(std::unique_ptr<ff_header>& headers) { headers.reset(); }

}  // namespace qel
