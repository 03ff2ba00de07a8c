// The working state of blending that outlives a single call. There is one context in the process, from the first
// start-up to the last shut-down, and no lock: two blending operations must not run at the same time.
#pragma once

#include <memory>

#include "kernel/base/context.hpp"
#include "kernel/base/interval.hpp"
#include "kernel/base/param.hpp"

namespace qel {

class blend_graph;

// What every part has. Clearing leaves running numbers and marching state as they are.
struct thread_ctx_part {
  int access_count = 0;
};

struct misc_thread_ctx : thread_ctx_part {};
struct capping_thread_ctx : thread_ctx_part {};
struct int_stat_thread_ctx : thread_ctx_part {};

struct blseq_thread_ctx : thread_ctx_part {
  blseq_thread_ctx();
  ~blseq_thread_ctx();

  void clear();
  // Forgets the graph without destroying it.
  void clear_no_dtors();

  // The graph of the stage-one run in progress.
  std::unique_ptr<blend_graph> graph;
};

// Step control for the march of a variable-radius entity-entity blend.
struct bl_vr_ff_thread_ctx : thread_ctx_part {
  double max_step = 0.0;
  double last_step = 0.0;
};

// Numbers the defining curves of variable-radius sequences.
struct def_crv_thread_ctx : thread_ctx_part {
  int next_id = 11;
};

// Numbers the debug files of approximated geometry.
struct findgeom_thread_ctx : thread_ctx_part {
  int file_no = 1;
};

struct march_thread_ctx : thread_ctx_part {
  int flag = 1;
};

// Step control for the march of a variable-radius face-face blend.
struct step_thread_ctx : thread_ctx_part {
  QELinterval march_range;
  double max_step = 0.0;
  double current_param = 0.0;
  double last_step = 0.0;
  double fit_tol = 0.0;
};

// Progress guard and projection guess for the evaluation of variable-radius slices.
struct xspring_thread_ctx : thread_ctx_part {
  int stall_count = 0;
  QELpar_pos last_foot{0.0, 0.0};
};

class blend_thread_ctx : public context_callbacks {
 public:
  void clear() override;
  void clear_no_dtors() override;
  void print_access() override;

  misc_thread_ctx misc;
  blseq_thread_ctx blseq;
  capping_thread_ctx capping;
  int_stat_thread_ctx int_stat;
  bl_vr_ff_thread_ctx bl_vr_ff;
  def_crv_thread_ctx def_crv;
  findgeom_thread_ctx findgeom;
  march_thread_ctx march;
  step_thread_ctx step;
  xspring_thread_ctx xspring;
  int total_access_count = 0;
};

// Null while blending is not started.
extern blend_thread_ctx* blend_thread_ctx_ptr;

// The context; raises BL_NO_INIT while blending is not started.
blend_thread_ctx& blend_context();

// Null outside stage one.
inline blend_graph* current_blend_graph() {
  return blend_thread_ctx_ptr ? blend_thread_ctx_ptr->blseq.graph.get() : nullptr;
}

// Whether blend surfaces may be given approximating curves, and whether that has made a difference: the surfaces are
// exact with them or without, so a run that it has not decided would only repeat itself. No roll-back restores these.
extern bool QELblnd_use_approx_curves;
extern bool QELblnd_approx_curves_used;

}  // namespace qel
