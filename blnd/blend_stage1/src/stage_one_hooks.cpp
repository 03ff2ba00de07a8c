/*
 * Hands a blend, an optional list, a section and an end flag to a replaceable function, tracing
 * before and after. The function pointer starts as null, and until one is assigned the call does
 * nothing but trace.
 */
#include "blnd/blend_stage1/stage_one_hooks.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"

namespace qel {

void (*do_tvx_husk_processing_function)(ATTRIB_FFBLEND*, opt_ref<ENTITY_LIST>, segend*, bool) = nullptr;

void do_alternative_processing(ATTRIB_FFBLEND* att, opt_ref<ENTITY_LIST> atts, segend* section, bool at_start) {
  QEL_TRACE(blend1_module_header, 10, "\nCalled do_alternative_processing\n");
  QEL_TRACE_ITEMS(
      blend1_module_header, 20, [&](FILE* file) { att->debug_ent(file); }, or_null(section));
  if (do_tvx_husk_processing_function) do_tvx_husk_processing_function(att, atts, section, at_start);
  QEL_TRACE(blend1_module_header, 20, "\ndo_alternative_processing ending");
}

}  // namespace qel
