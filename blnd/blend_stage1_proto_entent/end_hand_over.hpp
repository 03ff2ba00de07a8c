// Handing the end of a round along an edge over to an entity-entity blend that goes on from there. No fix calls
// these unless a client has stored the first two in the hooks of the same names.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class BODY;
class ENTITY;
class ENTITY_LIST;
class QELposition;
class segend;

// Raises TVX_TRANS_COMPLEX when the section does not tell on what the ball would go on.
void do_tvx_husk_processing(ATTRIB_FFBLEND* att, opt_ref<ENTITY_LIST> atts, segend* section, bool at_start);

// Takes the requests and instructions off a body that has been blended.
void tvx_husk_cleanup_blank_body(BODY* blank);
void remove_inst_atts(ENTITY* entity);

// Always false.
bool tvx_husk_processing_needed(ENTITY const* first, QELposition const& first_pos, int first_flag, ENTITY const* second,
                                QELposition const& second_pos, int second_flag);

}  // namespace qel
