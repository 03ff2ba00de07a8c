/*
 * Starts and stops blending together with the kernel components it uses, counted so that nested
 * users share one start. The first initialize_blending starts the components, makes the blend
 * context, keeps the saved classes linked and sets the reblend hooks; nested calls just return the
 * stored result. The last terminate_blending drops the context while the components still run,
 * then stops them. Each initialize_blending needs its own terminate_blending, even one that
 * returned false, as the count goes up before anything can fail.
 */
#include "blnd/blend_api/component_lifecycle.hpp"

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/legacy_attributes.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_reblendhusk/healing_hooks.hpp"
#include "blnd/blend_reblendhusk/round_on_face.hpp"
#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"
#include "blnd/blend_util_init/blend_context.hpp"

namespace qel {

namespace {

int init_count = 0;
bool init_ok = true;

struct kernel_component {
  bool (*start)();
  bool (*stop)();
};

// Started and stopped in the same order.
constexpr kernel_component kernel_components[] = {{initialize_offsetting, terminate_offsetting},
                                                  {initialize_booleans, terminate_booleans},
                                                  {initialize_euler_ops, terminate_euler_ops},
                                                  {initialize_constructors, terminate_constructors},
                                                  {initialize_intersectors, terminate_intersectors},
                                                  {initialize_kernel, terminate_kernel},
                                                  {initialize_spline, terminate_spline}};

// A static link would otherwise drop the classes that only a restore makes.
void link_saved_classes() {
  // An attribute class that may come out of a saved model needs a line here, even if nothing else
  // in the program names it.
  ATTRIB_BLEND_FORCE_LINK();
  ATTRIB_CONST_CHAMFER_FORCE_LINK();
  ATTRIB_CHAMFER_FORCE_LINK();
  ATTRIB_CONST_ROUND_FORCE_LINK();
  ATTRIB_CO_RO_FBLEND_FORCE_LINK();
  ATTRIB_VBLEND_FORCE_LINK();
  ATTRIB_VAR_BLEND_FORCE_LINK();
  ATT_BL_INST_FORCE_LINK();
  ATT_BL_CR_FORCE_LINK();
  ATT_BL_ENT_ENT_FORCE_LINK();
  ATT_BL_ENT_FORCE_LINK();
  ATT_BL_VR_FORCE_LINK();
  ATT_BL_TAN_ED_FORCE_LINK();
}

}  // namespace

bool start_kernel_components() {
  bool started = true;
  // The &= does not short-circuit, so the remaining components are started even after one has
  // failed.
  for (kernel_component const& component : kernel_components) started &= component.start();
  return started;
}

bool stop_kernel_components() {
  bool stopped = true;
  for (kernel_component const& component : kernel_components) stopped &= component.stop();
  return stopped;
}

qel_component_data const QELblend("blending", initialize_blending, terminate_blending);

bool initialize_blending() {
  if (++init_count != 1) return init_ok;
  init_ok &= start_kernel_components();
  blend_thread_ctx_ptr = new blend_thread_ctx;
  link_saved_classes();
  init_reblend_function_pointers();
  return init_ok;
}

bool terminate_blending() {
  // A call too many is refused before the count can go below zero.
  if (init_count == 0) return false;
  // Others still use blending, which counts as success.
  if (--init_count != 0) return true;
  delete blend_thread_ctx_ptr;
  blend_thread_ctx_ptr = nullptr;
  bool const stopped = stop_kernel_components();
  term_reblend_function_pointers();
  return stopped;
}

}  // namespace qel
