// Mitring two blends of one sequence at a slight kink. Both ends have been cut square, so each is first opened again by
// moving one of its corners on to the next contact.
#pragma once

#include <memory>
#include <optional>

#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/model/geometry_holders.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class COEDGE;
class ENTITY_LIST;
class VERTEX;
class blend_int;

// Mitres the sheets, or leaves them as they were.
void form_fuzzy_biblend_mitre(VERTEX* vertex, ENTITY_LIST& del_list);

// What it takes to undo the opening of one end.
class fuzzy_mitre_cross_info {
 public:
  fuzzy_mitre_cross_info(ATTRIB_FFBLEND* att, COEDGE* coedge) : blend_coedge(coedge), blend(att) {}

  void save_info(COEDGE* cross, bool at_start);
  // Puts the contact at that corner in all the segments that meet there.
  static void update_attributes(COEDGE* cross, bool at_start, blend_int* contact);

  std::optional<geometry_use<CURVE>> cross_curve;
  std::optional<geometry_use<PCURVE>> cross_pcurve;
  blend_int* contact = nullptr;
  blend_end end = at_end;  // Of the cross coedge.
  COEDGE* spring = nullptr;
  COEDGE* blend_coedge;
  ATTRIB_FFBLEND* blend;
};

// The coedge starts at the vertex. Null, changing nothing, when the end cannot be opened.
std::unique_ptr<fuzzy_mitre_cross_info> extend_non_transition_end(ATTRIB_FFBLEND* att, COEDGE* coedge);
void restore_non_transition_end(fuzzy_mitre_cross_info const* info);

}  // namespace qel
