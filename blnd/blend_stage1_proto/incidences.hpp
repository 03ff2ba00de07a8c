// A pair of contacts of which only one lies on the body, and the incomplete cross curve that may join them.
#pragma once

#include <optional>

#include "blnd/blend_stage1_proto/transition_rationalisation.hpp"

namespace qel {

class ATT_BL_SEG;

class blend_incidence {
 public:
  enum verdict { no_rollon = 0, rolls_on = 1, rollon_refused = 2 };

  blend_incidence(contact_corner const& where, contact_side pair_side);

  contact_corner corner;
  contact_side side;
  bool dummy;            // Nothing happens to the blend here.
  bl_ent_list* options;  // Null for a dummy.

  // Whether this, the contact on the body, rolls on to a face, or along a ring of edges; `chosen` then receives the
  // option. The edge may be null.
  verdict classify(bl_end_condition end, blend_edge const* edge, bool seq_flag, blend_incidence const& other,
                   bl_ent_list*& chosen) const;
  // Extends a spline support towards the contact; true when it will grow no further.
  bool outside_support() const;
  bool seen_endcap() const;

 private:
  bool end_allows_rollon(bl_end_condition end, blend_edge const* edge, bool seq_flag,
                         blend_incidence const& other) const;
};

struct blend_rail {
  entering_and_leaving<blend_incidence> incidences;
  surface const& blend_surface;
  bl_point_curve const* spine;
  int blend_type;
  BODY* body;

  SHELL* prototype_shell() const { return proto_shell(body); }
  blend_int* contact(contact_side side) const { return incidences[side].corner.contact; }
  // The side whose contact is there while the other is missing; nothing if that is not so.
  std::optional<contact_side> present_side() const;
};

class blend_joint {
 public:
  enum type { no_joint = 0, incomplete_cross = 3 };

  blend_joint(blend_rail const& rail, type kind, bool convex) : rail_(rail), type_(kind), convex_(convex) {}

  // False, with the face as it was, when the joint cannot be made.
  bool make(cross_transition const& transition, bool obey_insts) const;
  bool make_incomplete_cross_joint(cross_transition const& transition, bool obey_insts) const;

 private:
  COEDGE* cut_across(corner_pair const& corners) const;

  blend_rail rail_;
  type type_;
  bool convex_;
};

// Whether instructions are obeyed, and one asks for an option on the contact's entering side.
bool bl_instructed(blend_int const* contact, bool obey_insts);

// Whether a partner lies in the same loop. False for null.
bool is_seam_coedge(COEDGE const* coedge);

// Whether the spring of `support` lies off the body just after the contact's match, or just before it, along the loop.
bool bl_disjoint(blend_int* contact, support_entity* support, bl_point_curve const* spine, bool before);

}  // namespace qel
