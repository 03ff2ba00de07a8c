// A client's own processing at the ends of blends that run on to a roll-on vertex.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class ENTITY_LIST;
class segend;

// Null until a client sets it. The list of the run is absent when the blend graph is being followed.
extern void (*do_tvx_husk_processing_function)(ATTRIB_FFBLEND* att, opt_ref<ENTITY_LIST> atts, segend* section,
                                               bool at_start);

// Calls the hook, once the blend's sheet faces have been made.
void do_alternative_processing(ATTRIB_FFBLEND* att, opt_ref<ENTITY_LIST> atts, segend* section, bool at_start);

}  // namespace qel
