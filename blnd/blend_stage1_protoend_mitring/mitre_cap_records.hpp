// A side cap that was put off until the mitres had been made.
#pragma once

#include <span>
#include <vector>

#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class COEDGE;

class bl_mitre_cap_info {
 public:
  bl_mitre_cap_info(COEDGE* open, blend_end from, COEDGE* beyond, bool convex_blend)
      : coedge(open), end(from), capping_partner(beyond), convex(convex_blend) {}

  // Whether the two belong to one chain of cap segments.
  bool equal(bl_mitre_cap_info const& other);
  // False when no cap was imprinted.
  bool do_cap() const;

  COEDGE* coedge;           // Of the sheet.
  blend_end end;            // The end of it that lies on the boundary of the support.
  COEDGE* capping_partner;  // Of the blank, beyond that boundary.
  bool convex;
  ENTITY_LIST chain;  // Filled when first needed.
  bool active = true;
};

// No fix calls this. Appends the active records, making inactive those that an earlier one covers. Always true.
bool bl_merge_mitre_cap_info(std::span<bl_mitre_cap_info* const> records, std::vector<bl_mitre_cap_info*>& merged);

}  // namespace qel
