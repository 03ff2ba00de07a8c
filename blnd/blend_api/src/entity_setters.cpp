/*
 * Puts blends between two named entities, and instructions about transitions, on a body as
 * attributes. Each public function hands api_frame three steps: one checks the arguments, one
 * writes the journal and one makes the change. Positions and curves come in model space and are
 * turned into the body's own space in the last step, so the journal gets them as the caller gave
 * them. A new blend takes the place of the one found on the body.
 */
#include "blnd/blend_api/entity_setters.hpp"

#include <cmath>
#include <memory>
#include <optional>

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_api/section_check.hpp"
#include "blnd/blend_attrib/named_entities.hpp"
#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/blend_surfaces/var_cross_section.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/model/value_checks.hpp"

namespace qel {

namespace {

// Undoes the body's transformation: with a body moved by 10 along x, a point at x = 12 is stored
// at x = 2. No position stays no position.
std::optional<QELposition> in_body_coordinates(BODY const* body, opt_ref<QELposition const> position) {
  if (!position) return {};
  return *position * get_owner_transf(body).inverse();
}

// The result points into the optional it is given. With a temporary it holds only until the end of
// the full expression, so it goes straight into a constructor call.
opt_ref<QELposition const> reference_to(std::optional<QELposition> const& position) {
  return opt_ref<QELposition const>::from_pointer(position ? &*position : nullptr);
}

void check_support(ENTITY const* entity) {
  if (!is_FACE(entity) && !is_EDGE(entity) && !is_COEDGE(entity) && !is_VERTEX(entity)) sys_error(BL_WRONG_INPUT);
}

// The entity has to be valid before its owner is looked up, and that owner has to be this very
// body.
void check_named_entity(BODY const* body, ENTITY const* entity) {
  check_entity(entity);
  if (get_owner(entity) != body) bl_sys_error(BL_NOT_SAME_OWNER, entity);
}

void check_position(opt_ref<QELposition const> position) {
  if (position) check_finite(*position, "position");
}

void lose_blend_of(BODY const* body) {
  if (auto* const blend = find<ATTRIB_BLEND>(body)) blend->lose();
}

// The earlier blend goes first, so that the new one stands alone. If either entity is null the
// blend is made without them; if they are given but not accepted, that is an input error.
void set_ee_cr_blend(BODY* body, ENTITY* first, ENTITY* second, bl_convexity convexity,
                     opt_ref<QELposition const> help_pos, double radius) {
  lose_blend_of(body);
  auto* const blend = new ATT_BL_CR(body, convexity, reference_to(in_body_coordinates(body, help_pos)), radius);
  if (first && second && !blend->set_entities(first, second)) sys_error(BL_WRONG_INPUT);
  follow_named_entities(blend);
}

// The radius that all the given objects agree on, if they do.
std::optional<double> constant_radius(var_radius const* first, var_radius const* second) {
  // A second object that is missing or the same as the first has nothing to add, and the first
  // one's radius stands. Two constant objects agree when they differ by less than the tolerance,
  // and then the second one's value is returned. Without a first object there is no answer.
  double radius = 0.0;
  if (!first || !first->is_const(&radius)) return {};
  double other = radius;
  if (second && second != first && !second->is_const(&other)) return {};
  if (std::fabs(other - radius) >= QELresabs) return {};
  return other;
}

// The curve is copied before it is transformed, so the caller's stays where it was. The radius
// objects are copied as well, which lets the caller keep or delete its own.
template <class Blend>
ATT_BL_VR* make_varying_blend(BODY* body, bl_convexity convexity, opt_ref<QELposition const> help_pos,
                              curve const& def_curve, var_radius const& left, var_radius const* right,
                              var_cross_section const& section) {
  std::unique_ptr<curve> const own = def_curve.make_copy();
  *own *= get_owner_transf(body).inverse();
  return new Blend(body, convexity, reference_to(in_body_coordinates(body, help_pos)), *own, left.copy(),
                   right ? right->copy() : nullptr, section);
}

void set_ee_vr_blend(BODY* body, ENTITY* first, ENTITY* second, bl_convexity convexity,
                     opt_ref<QELposition const> help_pos, curve const& def_curve, var_radius const* first_radius,
                     var_radius const* second_radius, var_cross_section const& section) {
  if (!first_radius && !second_radius) sys_error(API_FAILED);
  check_support(first);
  check_support(second);
  std::optional<double> const radius = constant_radius(first_radius, second_radius);
  // A circular section with one constant radius needs no varying blend when the option is on. The
  // defining curve is then not used, and the other function removes the old blend itself.
  if (blend_make_simple.on() && section.is_circular() && radius)
    return set_ee_cr_blend(body, first, second, convexity, help_pos, *radius);
  lose_blend_of(body);
  bool const two_radii = first_radius && second_radius && second_radius != first_radius;
  // The second radius goes left and the first right, but only if they are two different objects. A
  // and B give left B and right A; A alone, or A given twice, gives left A and no right; B alone
  // gives left B.
  var_radius const& left = second_radius ? *second_radius : *first_radius;
  // One coedge among the two supports is enough to choose the other class of blend.
  bool const along_coedge = is_COEDGE(first) || is_COEDGE(second);
  auto const make = along_coedge ? make_varying_blend<ATT_BL_TAN_ED> : make_varying_blend<ATT_BL_VR>;
  ATT_BL_VR* const blend =
      make(body, convexity, help_pos, def_curve, left, two_radii ? first_radius : nullptr, section);
  blend->set_entities(first, second);
  follow_named_entities(blend);
}

// Two instructions without a position count as being in the same place, while one with and one
// without do not.
bool same_place(ATT_BL_INST const& instruction, std::optional<QELposition> const& position) {
  if (instruction.position_set() != position.has_value()) return false;
  return !position || same_point(instruction.position(), *position);
}

// A new instruction replaces those at the same place and leaves the rest: one at another point of
// the entity survives. With blend_unknown all of the entity's instructions go, whatever their
// position, and none is added.
void set_instruction(ENTITY* entity, blend_transition transition, std::optional<QELposition> const& position) {
  for (ATT_BL_INST* instruction : attribs_of<ATT_BL_INST>(entity)) {
    if (transition == blend_unknown || same_place(*instruction, position)) instruction->lose();
  }
  if (transition != blend_unknown) new ATT_BL_INST(entity, transition, reference_to(position));
}

}  // namespace

// Radius and convexity are checked before the journal is written. The journal knows convexity only
// as convex or not.
outcome api_set_ee_cr_blend(BODY* body, ENTITY* first, ENTITY* second, bl_convexity convexity,
                            opt_ref<QELposition const> help_pos, double radius, OrvoOptions* options) {
  return api_frame(
      "api_set_ee_cr_blend", options,
      [&] {
        check_body(body);
        check_named_entity(body, first);
        check_named_entity(body, second);
        check_non_neg_length(radius, "length");
        check_named(convexity, convexity_map, "convexity");
        check_position(help_pos);
      },
      [&] { J_api_set_ee_cr_blend(first, second, convexity == bl_convex, help_pos, radius, options); },
      [&] { set_ee_cr_blend(body, first, second, convexity, help_pos, radius); });
}

outcome api_set_ee_vr_blend(BODY* body, ENTITY* first, ENTITY* second, bl_convexity convexity,
                            opt_ref<QELposition const> help_pos, curve const& def_curve, var_radius* first_radius,
                            var_radius* second_radius, var_cross_section* section, OrvoOptions* options) {
  // The blend gets copies, so that the objects are still the caller's when anything fails.
  outcome const result = api_frame(
      "api_set_ee_vr_blend", options,
      [&] {
        check_body(body);
        check_named_entity(body, first);
        check_named_entity(body, second);
        check_named(convexity, convexity_map, "convexity");
        check_position(help_pos);
        check_savable([&] { def_curve.save_curve(); }, "defining curve");
        for (var_radius const* radius : {first_radius, second_radius}) {
          check_savable([&] { save_radius(radius); }, "radius");
        }
        check_cross_section(section);
      },
      [&] { J_api_set_ee_vr_blend(first, second, convexity == bl_convex, help_pos, def_curve, section, options); },
      [&] {
        set_ee_vr_blend(body, first, second, convexity, help_pos, def_curve, first_radius, second_radius,
                        section ? *section : var_cross_section());
      });
  // Until here the radius objects and the section belong to the caller, and after a failure they
  // still do. After success they are deleted, so the caller must not touch them again. The
  // defining curve is only borrowed and stays the caller's.
  if (!result.ok()) return result;
  // The same object may serve for both radii and must then be deleted just once.
  if (second_radius != first_radius) delete second_radius;
  delete first_radius;
  delete section;
  return result;
}

// The position is turned into body space before set_instruction compares it, because the stored
// positions are in that space too. For a moved body an untransformed point would miss the
// instruction it is to replace.
outcome api_set_inst_blend(BODY* body, ENTITY* entity, blend_transition transition, opt_ref<QELposition const> position,
                           OrvoOptions* options) {
  return api_frame(
      "api_set_inst_blend", options,
      [&] {
        check_body(body);
        check_named_entity(body, entity);
        check_named(transition, transition_map, "transition");
        check_position(position);
      },
      [&] { J_api_set_inst_blend(entity, transition, position, options); },
      [&] { set_instruction(entity, transition, in_body_coordinates(body, position)); });
}

}  // namespace qel
