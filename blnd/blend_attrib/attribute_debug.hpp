// What the traces and debug prints of the attributes share.
#pragma once

#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_enums.hpp"
#include "blnd/blend_util_init/trace_items.hpp"

namespace qel {

#define TRACE_RESULT(...) QEL_TRACE_ITEMS(blending_module_header, 20, __VA_ARGS__)
#define TRACE_DECISION(...) QEL_TRACE_ITEMS(blending_module_header, 30, __VA_ARGS__)
#define TRACE_STEP(...) QEL_TRACE_ITEMS(blending_module_header, 40, __VA_ARGS__)

// A titled line for a surface or parameter curve that may be absent.
template <class Geometry>
void debug_geometry(char const* title, Geometry const* geometry, FILE* file) {
  if (!file) return;
  debug_title(title, file);
  if (geometry) {
    geometry->debug(debug_leader(), file);
  } else {
    orvo_fprintf(file, "none");
  }
  debug_newline(file);
}

// The title and the value, without ending the line.
template <class Value>
void debug_titled(char const* title, Value const& value, FILE* file) {
  if (!file) return;
  debug_title(title, file);
  value.debug(file);
}

inline void debug_end_conditions(bl_end_condition start, bl_end_condition end, FILE* file) {
  if (start != bl_end_unset) debug_string("Start end_condn", bl_end_condit_map.string(start), file);
  if (end != bl_end_unset) debug_string("End end_condn", bl_end_condit_map.string(end), file);
}

}  // namespace qel
