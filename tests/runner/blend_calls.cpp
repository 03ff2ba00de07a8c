#include "tests/runner/blend_calls.hpp"

#include <cmath>
#include <cstdlib>
#include <utility>

#include "blnd/blending.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/model/topology.hpp"
#include "tests/runner/variable_rounds.hpp"

namespace qel {

namespace scenarios {

started_library::started_library() { check_outcome(api_initialize_blending()); }
started_library::~started_library() { api_terminate_blending(); }

namespace {

// It prints a summary, which is not the runner's to show.
outcome reblend_quietly(BODY* body, OrvoOptions* options) {
  FILE* const printed_to = std::exchange(debug_file_ptr, std::getenv("QEL_DEBUG") ? stderr : nullptr);
  outcome const result = api_rq_reblend_auto(body, options);
  debug_file_ptr = printed_to;
  return result;
}

}  // namespace

outcome call_blend_operation(statement const& step, ENTITY_LIST& operands, OrvoOptions* options, BODY* body) {
  std::vector<double> const& n = step.numbers;
  switch (step.action) {
    case verb::round: return api_blend_edges(operands, n[0], options);
    case verb::chamfer: return api_chamfer_edges(operands, n[0], n[1], options);
    case verb::set_round:
      return api_set_const_rounds(operands, n[0], 0, 0, 0, 0, true, true, 0, 0, bl_how_default, options);
    case verb::set_chamfer: return api_set_const_chamfers(operands, n[0], n[1], 0, 0, 0, 0, true, true, 0, 0, options);
    case verb::set_back_round: {
      bool const given = !std::isnan(n[2]);
      double const difference = given ? n[2] : 0.0;
      return api_set_const_rounds(operands, n[0], n[1], n[1], difference, difference, given, given, 0, 0,
                                  bl_how_default, options);
    }
    case verb::set_vblend_auto:
      return api_set_vblend_auto(entity_cast<VERTEX>(operands.first()), n[0], slope_continuous, bl_v_unset, options);
    case verb::set_vblend_autoblend:
      return api_set_vblend_autoblend(entity_cast<VERTEX>(operands.first()), n[0], slope_continuous, bl_v_unset,
                                      options);
    case verb::set_roll_on:
      return api_set_vblend(entity_cast<VERTEX>(operands.first()), 1.0, 0.0, slope_continuous, bl_v_roll_on, options);
    case verb::set_stopped_round:
      return api_set_const_rounds(operands, n[0], n[1], n[1], n[2], n[2], true, true, n[3], n[3], bl_how_default,
                                  options);
    case verb::set_stopped_chamfer:
      return api_set_const_chamfers(operands, n[0], n[1], n[2], n[2], n[3], n[3], true, true, n[4], n[4], options);
    case verb::set_vblend:
      return api_set_vblend(entity_cast<VERTEX>(operands.first()), n[0], n[1], slope_continuous, bl_v_unset, options);
    case verb::set_var_round:
    case verb::set_stopped_var_round: return set_variable_round(step, operands, options);
    case verb::reblend: return reblend_quietly(body, options);
    default: return api_fix_blends(operands, options);
  }
}

}  // namespace scenarios

}  // namespace qel
