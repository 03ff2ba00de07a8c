// Finding contacts on the supports and on the proto face.
//
// The corner of a contact is the coedge that ends at it (`in`) and the one that starts at it (`out`). For a contact
// within a spring coedge, that is `in` and there is no `out`. Contacts that are asked for are made when missing, and
// the spine may always be null.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class COEDGE;
class FACE;
class QELposition;
class SHELL;
class bl_point_curve;
class blend_int;
class support_entity;

// Passes over a corner of a piece that is to be discarded.
bool find_blend_int_in_face(blend_int const* contact, FACE const* face, COEDGE*& in, COEDGE*& out);
// In the first face of the contact's own blend that has it.
bool find_blend_int_in_shell(blend_int const* contact, SHELL const* shell, COEDGE*& in, COEDGE*& out);
// True when both are found, though not necessarily in one face.
bool find_blend_ints_in_face(blend_int const* first, blend_int const* second, SHELL const* shell, COEDGE*& first_in,
                             COEDGE*& first_out, COEDGE*& second_in, COEDGE*& second_out);

// Null when the spring is a point or, unless forced, does not pass through the position.
blend_int* find_blend_int_at_pos(QELposition const& position, support_entity* support, bool force,
                                 opt_ref<double const> guess = NULL_REF);

// The contact on the other support that lies in the same cross section; null when there is none.
blend_int* find_matching_blend_int(blend_int* contact, support_entity* other, bl_point_curve const* spine);
// Gives every contact of either support its match.
void match_blend_ints(support_entity* first, support_entity* second, bl_point_curve const* spine);

// With `match_second`, the second is the match of the first wherever its own position is.
bool find_blend_int_pair(QELposition const& first_pos, support_entity* first_support, QELposition const& second_pos,
                         support_entity* second_support, bl_point_curve const* spine, blend_int*& first,
                         blend_int*& second, bool match_second, bool force);

}  // namespace qel
