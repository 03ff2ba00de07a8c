/*
 * Turns one statement of a scenario into a call of the blending API and hands back its outcome.
 * The verb picks the call and also decides what each of the statement's numbers means, so a
 * statement must already hold as many numbers as its verb reads. Verbs that join two entities
 * share one helper, and variable rounds go to a function of their own. The library is started and
 * stopped by an object's lifetime, which has to enclose the calls.
 */
#include "tests/runner/blend_calls.hpp"

#include <cmath>
#include <cstdlib>
#include <utility>

#include "blnd/blending.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/topology.hpp"
#include "tests/runner/variable_rounds.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace scenarios {

// Any other name, an empty one included, leaves the convexity unknown.
bl_convexity convexity_named(std::string const& name) {
  return name == "convex" ? bl_convex : name == "concave" ? bl_concave : bl_convexity_unknown;
}

namespace {

blend_transition transition_named(std::string const& name) {
  return name == "runout" ? blend_runout : name == "cap" ? blend_cap : name == "rollon" ? blend_rollon : blend_unknown;
}

// The body comes first in the list. With a body and two different entities the second is the third
// entry; if one entity was given twice, the list has two entries and the last is that entity
// again.
outcome set_between_entities(statement const& step, ENTITY_LIST const& operands, OrvoOptions* options) {
  auto* const body = entity_cast<BODY>(operands[0]);
  ENTITY* const second = operands[operands.count() - 1];  // The list holds an entity that was given twice only once.
  std::vector<double> const& n = step.numbers;
  QELposition const near = step.near.empty() ? QELposition() : position_at(step.near, 0);
  // Points at the local above, so it is good only until this function returns. Without a nearby
  // point it refers to nothing.
  auto const help = opt_ref<QELposition const>::from_pointer(step.near.empty() ? nullptr : &near);
  // Handled before the name is read as a convexity, because for this verb it names a transition.
  if (step.action == verb::set_instruction)
    return api_set_inst_blend(body, operands[1], transition_named(step.name), help, options);
  bl_convexity const convexity = convexity_named(step.name);
  if (step.action == verb::set_ee_round)
    return api_set_ee_cr_blend(body, operands[1], second, convexity, help, n[0], options);

  // The numbers are two radii, then the start of a line in places 2 to 4 and its end in 5 to 7. An
  // end 10 away from the start limits the line to the range 0 to 10.
  QELposition const from = position_at(n, 2);
  QELvector const along = position_at(n, 5) - from;
  straight line(from, along);
  line.limit(QELinterval(0.0, along.len()));
  auto radius = std::make_unique<var_rad_two_ends>(n[0], n[1]);
  outcome const result =
      api_set_ee_vr_blend(body, operands[1], second, convexity, help, line, radius.get(), nullptr, nullptr, options);
  // Once the call succeeds the radius is no longer this function's to delete. After a failure the
  // pointer still owns it and frees it.
  if (result.ok()) radius.release();
  return result;
}

}  // namespace

started_library::started_library() { check_outcome(api_initialize_blending()); }
started_library::~started_library() { api_terminate_blending(); }

namespace {

// It prints a summary, which is not the runner's to show.
outcome reblend_quietly(BODY* body, OrvoOptions* options) {
  // A null file silences the summary. Setting QEL_DEBUG to any value, even an empty one, sends it
  // to stderr, and the earlier file is put back after the call.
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
    case verb::set_rolling_round:
      return api_set_const_rounds(operands, n[0], 0, 0, 0, 0, true, true, 0, 0, bl_how_roll_on, options);
    case verb::set_ee_round:
    case verb::set_ee_blend:
    case verb::set_instruction: return set_between_entities(step, operands, options);
    case verb::set_chamfer: return api_set_const_chamfers(operands, n[0], n[1], 0, 0, 0, 0, true, true, 0, 0, options);
    case verb::set_back_round: {
      // A NaN in the third place marks a number left out. Zero is then passed along with false
      // flags, so a real 0 can be told from none.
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
    // Works on the body and ignores the operands. The point starts at the second number, since the
    // first is passed on its own.
    case verb::flat: return api_make_flat_on_faces(position_at(n, 1), n[0], nullptr, nullptr, 0, body, options);
    case verb::chamfer_vertex: return api_chamfer_vertices(operands, n[0], false, options);
    case verb::unset: return api_delete_blends(operands, options);
    case verb::reblend: return reblend_quietly(body, options);
    // Every verb not named above ends up here.
    default: return api_fix_blends(operands, options);
  }
}

}  // namespace scenarios

}  // namespace qel
