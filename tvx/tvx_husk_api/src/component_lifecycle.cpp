/*
 * Starts the blending and kernel components once for many users and hooks up two chamfer
 * callbacks. A count lets the first initialisation alone do the work and the last matching
 * termination undo it. Later initialisations get the stored result.
 */
#include "tvx/tvx_husk_api/component_lifecycle.hpp"

#include "blnd/blend_api/component_lifecycle.hpp"
#include "blnd/blend_api/edge_operations.hpp"
#include "blnd/blend_util_init/extension_hooks.hpp"
#include "tvx/tvx_husk_api/variable_chamfers.hpp"
#include "tvx/tvx_husk_attrib/extended_blend.hpp"

namespace qel {

namespace {

int init_count = 0;
bool init_ok = true;

}  // namespace

qel_component_data const QELtvx("vornic_blending", initialize_vornic_blending, terminate_vornic_blending);
tvx_feature const tvx_feature::panel{};

bool initialize_vornic_blending() {
  if (++init_count != 1) return init_ok;
  init_ok &= initialize_blending();
  init_ok &= start_kernel_components();
  ATTRIB_VOR_VAR_BLEND_FORCE_LINK();
  api_tvk_chamfer_edges_callback = call_tvk_chamfer_edges;
  tvk_set_const_chamfer_callback = tvk_set_const_chamfers;
  return init_ok;
}

bool terminate_vornic_blending() {
  if (init_count == 0) return false;
  if (--init_count != 0) return true;
  // Stopped in the reverse order of starting. The kernel stop stands first in the condition, so
  // that a failure here cannot skip it.
  bool const stopped = terminate_blending();
  return stop_kernel_components() && stopped;
}

bool tvx_feature::detect_bl_retry_success(int) const { return false; }

}  // namespace qel
