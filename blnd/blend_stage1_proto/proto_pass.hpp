// What the passes over a proto face have in common.
//
// A pass walks along the blend with a pair of matching contacts, one on each support. It moves against the loop of the
// face on one support, so that it comes to each contact there from its leaving side and has the entering side ahead; on
// the other support it is the other way round. So a pair is indexed by the side that lies ahead:
//
//      +---<--- o ---<--- entering ---<---+   the left spring, if the pass runs forwards
//      |        :                         |
//      v        : ---> the pass           ^
//      |        :                         |
//      +--->--- o --->--- leaving --->----+
#pragma once

#include <array>

#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_enums.hpp"

namespace qel {

class BODY;
class SHELL;

using contact_pair = entering_and_leaving<blend_int*>;

// The pair as a pass the other way has it.
inline contact_pair swapped(contact_pair const& pair) { return {pair.leaving, pair.entering}; }

// Any of the pointers may be null.
struct cap_rf {
  cap_rf(blend_edge* blended, blend_seq* seq, bl_point_curve const* spine, bool is_convex, bool forward);

  blend_edge* edge;
  bool fwd_wrt_edge;
  blend_seq* sequence;  // The edge's own, if there is an edge.
  bool convex;
  bl_point_curve const* point_curve;

  cap_rf turned_round() const;
  // Whether the pass runs with the sequence; true without an edge.
  bool sense_mismatch() const;
};

// A contact with its corner on a proto face; see intercept_finders.hpp.
struct contact_corner {
  blend_int* contact = nullptr;
  COEDGE* in = nullptr;
  COEDGE* out = nullptr;

  // The coedge that a pass comes to next, and the one that it has just come along.
  COEDGE* ahead(contact_side side) const { return side == leaving_side ? out : in; }
  COEDGE* behind(contact_side side) const { return ahead(opposite(side)); }
};
using corner_pair = entering_and_leaving<contact_corner>;

contact_corner corner_in(FACE const* face, blend_int* contact);
corner_pair corners_in(SHELL const* shell, contact_pair const& pair);

// Cuts the face between the two and discards what lies to the right of the cut. Null when it cannot be made.
COEDGE* cut_and_discard(contact_corner const& from, contact_corner const& to, bool convex);

// Once round its loop either way, starting with the coedge; nothing for null.
std::vector<COEDGE*> ring_from(COEDGE const* coedge, bool forward);

// The shell of the body's first lump.
SHELL* proto_shell(BODY const* proto_body);

// The containments on the two sides of a contact, as a pass meets them.
struct passage {
  bl_containment behind;
  bl_containment ahead;

  bool leaves() const { return in_or_on(behind) && ahead == bl_cont_out; }
  bool turns_tangential() const { return behind == bl_cont_in && ahead == bl_cont_on; }
  bool stays(bl_containment where) const { return behind == where && ahead == where; }
  // The blend changes what it touches here.
  bool is_change_point() const { return leaves() || turns_tangential(); }
};

// Whether a pass meets the contacts of that side by falling parameter.
inline bool passes_backward(blend_int const* contact, contact_side side) {
  return contact->support()->reversed == follows_loop(side);
}

inline passage oriented_passage(bl_containment before, bl_containment after, bool backward) {
  return backward ? passage{after, before} : passage{before, after};
}
inline passage local_passage(blend_int const* contact, contact_side side) {
  return oriented_passage(contact->before(), contact->after(), passes_backward(contact, side));
}
inline passage global_passage(blend_int const* contact, contact_side side) {
  return oriented_passage(contact->global_before(), contact->global_after(), passes_backward(contact, side));
}
inline passage interior_passage(blend_int const* contact, contact_side side) {
  return oriented_passage(contact->interior_before(), contact->interior_after(), passes_backward(contact, side));
}

// The next contact that a pass comes to on that side, and the one that it has come from. Null at the end of the list.
inline blend_int* contact_ahead(blend_int const* contact, contact_side side) {
  return passes_backward(contact, side) ? contact->prev() : contact->next();
}
inline blend_int* contact_behind(blend_int const* contact, contact_side side) {
  return contact_ahead(contact, opposite(side));
}
inline contact_pair pair_ahead(contact_pair const& pair) {
  return {contact_ahead(pair.entering, entering_side), contact_ahead(pair.leaving, leaving_side)};
}

// False where the spring is a point.
inline bool has_spring_curve(blend_int const* contact) { return contact->support()->point_curve->cur() != nullptr; }

// Whether the newer rules hold for a pair of which only one contact lies on the body.
bool consistent_capping();

// The level at which the traces of the passes print their records.
int trace_detail();

// No pass, and no walk along a loop, takes more steps than this.
inline constexpr int max_pass_steps = 1'000'000;

}  // namespace qel
