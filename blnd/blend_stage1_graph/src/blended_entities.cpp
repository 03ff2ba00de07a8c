/*
 * Answers which blend an entity carries, deletes blends from lists of entities, and finds out
 * whether a sequence has variable blends by sending a visitor along its edges and reading the
 * flags that it leaves.
 */
#include "blnd/blend_stage1_graph/blended_entities.hpp"

#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

ATTRIB_BLEND* blended_in_list(ENTITY const* entity, opt_ref<ENTITY_LIST const> atts) {
  ATTRIB_BLEND* att = find<ATTRIB_BLEND>(entity);
  // A concurrent blend is wanted whether or not it is in the list; the other two kinds must be in
  // it, unless no list is given.
  bool const wanted = is_ATTRIB_CONC_BLEND(att) ||
                      ((is_ATTRIB_FFBLEND(att) || is_ATTRIB_VBLEND(att)) && (!atts || atts->contains(att)));
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nblended_in_list ending for ", entity ? entity->type_name() : "null", " ",
                  entity, " result ", wanted);
  return wanted ? att : nullptr;
}

void delete_blends(ENTITY_LIST const& entities) {
  for (ENTITY* entity : entities) delete_blend(entity);
}

void delete_exp_blends(ENTITY_LIST const& entities) {
  for (ENTITY* entity : entities) {
    if (FACE* face = entity_cast<FACE>(entity)) delete_exp_blend(face);
  }
}

bool var_blend_sequence(blend_seq const* seq, opt_ref<bool> none_variable, opt_ref<bool> all_variable) {
  // Asking for either flag makes the visitor go on past the first variable blend, since
  // all_variable is not settled until the last edge.
  bl_search_var_blend search(none_variable || all_variable);
  seq->visit_sequence(&search);
  none_variable.set(search.none_variable);
  all_variable.set(search.all_variable);
  return !search.none_variable;
}

bool bl_search_var_blend::visit_blend_edge(blend_edge const* edge) {
  bool const variable = is_ATTRIB_VAR_BLEND(find_ffblend_attrib(edge->edge));
  all_variable = all_variable && variable;
  none_variable = none_variable && !variable;
  return !variable || full_answer_;
}

}  // namespace qel
