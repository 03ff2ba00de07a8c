// At the end of a new edge: the faces that meet there, and the pairs of them along which the boundary may go on.
#pragma once

#include <span>

#include "blnd/blend_stage1_protoend_capping/cap_edge_face_records.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATT_CAP_INFO;

// Adds the faces round each crossing; null ones are passed over.
void cap_suggest_faces(std::span<face_face_int* const> crossings, blend_end end, bool convex, ENTITY_LIST& faces);
// The crossings before `split` suggest first faces, the others second faces.
void cap_suggest_next_faces(std::span<face_face_int* const> crossings, int split, blend_end end, bool convex,
                            ENTITY_LIST& first_faces, ENTITY_LIST& second_faces);
// Adds the faces that the record's owner touches: at one of its ends, or else all along. The record may be null.
void add_extra_faces(ATT_CAP_INFO const* record, bool at_vertex, blend_end end, bool convex, ENTITY_LIST& faces);

// Whether a coedge round the crossing, which may be null, has an ATT_CAP_INFO.
bool ffi_joins_external(face_face_int const* crossing, blend_end end, bool convex);

// Whether the boundary has closed, given the crossings at the edge's end with its two faces and with the int sheet.
bool cap_check_complete(face_face_int const* first_end, face_face_int const* second_end, face_face_int const* sheet_end,
                        bool univex, cap_info const* info, ENTITY_LIST const& first_faces,
                        ENTITY_LIST const& second_faces);

// A child for each admissible pair of faces.
std::vector<cap_state_ptr> cap_make_new_states(int_state* state, ENTITY_LIST const& first_faces,
                                               ENTITY_LIST const& second_faces, face_face_int const* first_end,
                                               cap_direction direction, curve const& path, QELposition const& end_point,
                                               double end_tolerance);

}  // namespace qel
