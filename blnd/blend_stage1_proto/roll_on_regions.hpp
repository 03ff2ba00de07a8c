// Whether a blend that has lost a support may roll on, judged by what lies beyond the two ends of its edge.
#pragma once

namespace qel {

class ATTRIB_FFBLEND;
class ATT_BL_ENT_ENT;
class COEDGE;
class blend_edge;
class blend_int_marker;
class blend_seq;
class support_entity;

enum end_rollon_info {
  end_rollon_untried = 0,    // The next blend of the sequence has not been attempted.
  end_rollon_blocked = 1,    // The region cannot roll on past this end.
  end_rollon_open = 2,       // The sequence ends, or a sharp edge stops the region.
  end_rollon_handed_on = 3,  // The next blend has given way to an entity-entity blend.
  end_rollon_unset = 4
};

struct bl_ffblend_end_rollon_info {
  end_rollon_info kind = end_rollon_unset;
  ATT_BL_ENT_ENT* att = nullptr;  // The blend handed on to, if known.

  // That blend, if it is earmarked at a contact with this marker.
  ATT_BL_ENT_ENT* suggestion(blend_int_marker const& marker) const;
};

struct bl_ffblend_rollon_info {
  bl_ffblend_end_rollon_info start;
  bl_ffblend_end_rollon_info end;

  bool can_rollon() const;
  ATT_BL_ENT_ENT* suggestion(blend_int_marker const& marker) const;
};

// Walks along the narrow support; along the right one when that is null.
bl_ffblend_rollon_info bl_complete_rollon_blend_region(ATTRIB_FFBLEND* att, blend_edge* edge,
                                                       support_entity const* narrow);

// Walks along the face of the coedge, from its start backwards or from its end forwards.
bl_ffblend_end_rollon_info bl_rollon_blend_region_at_end(COEDGE* coedge, bool at_start, blend_seq const* seq);

}  // namespace qel
