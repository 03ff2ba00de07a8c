/*
 * Replaces the ordinary blend attributes on a list of entities by concurrent ones, provided that
 * the options allow it. define_like() turns each blend into a definition, or into null if a
 * concurrent blend cannot express it. One null abandons the whole conversion, so a list is never
 * left with a mixture; this is why the definitions are all gathered before the first attribute is
 * touched.
 */
#include "blnd/blend_attrib_concurrent/concurrent_conversion.hpp"

#include <cmath>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

namespace {

using definition_ptr = std::shared_ptr<blend_definition>;

definition_ptr define_round(double radius) {
  return std::make_shared<blend_definition>(std::make_unique<var_rad_const>(radius));
}

// Ranges that agree within QELresnor give a definition with one law and a null right law; ranges
// of 2 and 3 give two laws.
definition_ptr define_chamfer(double left, double right) {
  auto right_law = std::fabs(left - right) < QELresnor ? nullptr : std::make_unique<var_rad_const>(right);
  return std::make_shared<blend_definition>(std::make_unique<var_rad_const>(left), std::move(right_law),
                                            blend_definition::is_chamfer);
}

// Null for a blend that is no chamfer, or whose ranges vary.
definition_ptr define_variable_chamfer(ATTRIB_VAR_BLEND const& blend) {
  if (!blend.is_VOR_VAR_CHAMFER()) return nullptr;
  double ranges[2];
  for (blend_surface_side const side : {blend_left, blend_right}) {
    std::unique_ptr<var_radius> const law = blend.make_radius_object(side);
    // is_const() also delivers the constant value, so the left range lands in ranges[0] and the
    // right one in ranges[1]. A single missing or varying law rules the blend out.
    if (!law || !law->is_const(&ranges[side == blend_left ? 0 : 1])) return nullptr;
  }
  return define_chamfer(ranges[0], ranges[1]);
}

// Null for a blend that is not converted.
definition_ptr define_like(ATTRIB_BLEND const* blend) {
  // A march knows no stops.
  if (auto const* on_edge = entity_cast<ATTRIB_FFBLEND>(blend); on_edge && has_stop(*on_edge)) return nullptr;
  if (auto const* round = entity_cast<ATTRIB_CONST_ROUND>(blend)) return define_round(round->radius());
  if (auto const* variable = entity_cast<ATTRIB_VAR_BLEND>(blend)) return define_variable_chamfer(*variable);
  // A vertex blend has no radius of its own.
  if (is_ATTRIB_VBLEND(blend)) return define_round(1.0);
  auto const* chamfer = entity_cast<ATTRIB_CONST_CHAMFER>(blend);
  // The ball's contact is as far from the edge as its centre is from the other face, so the ranges change places.
  return chamfer ? define_chamfer(chamfer->right_range(), chamfer->left_range()) : nullptr;
}

void take_settings(ATTRIB_CONC_BLEND& concurrent, ATTRIB_FFBLEND const& blend) {
  concurrent.set_bl_how(blend.bl_how());
  for (blend_end const which_end : {at_start, at_end}) {
    ffblend_end const& end = blend.end_data(which_end);
    concurrent.set_end_data(which_end, {end.setback, end.setback_diff, end.setback_diff_set});
  }
}

void take_settings(ATTRIB_CONC_BLEND& concurrent, ATTRIB_VBLEND const& blend) {
  concurrent.set_bulge(blend.bulge());
  concurrent.set_continuity(blend.continuity());
  concurrent.set_bl_v_prop(blend.bl_v_prop());
  concurrent.set_bl_v_auto(blend.bl_v_auto());
}

}  // namespace

void convert_to_conc_blends(ENTITY_LIST const& entities) {
  if (!blends_may_be_concurrent() || !blend_concurrent.on()) return;

  std::vector<std::pair<ATTRIB_BLEND*, definition_ptr>> conversions;
  for (ENTITY const* entity : entities) {
    auto* const blend = find<ATTRIB_BLEND>(entity);
    // An entity without a blend is passed over and does not stop the conversion.
    if (!blend) continue;
    definition_ptr definition = define_like(blend);
    // Nothing in the model has changed yet, so leaving here keeps every blend as it was.
    if (!definition) return;
    conversions.emplace_back(blend, std::move(definition));
  }

  for (auto& [blend, definition] : conversions) {
    // The new attribute is attached while the old one still exists, because its owner and settings
    // are read from there. lose() has to come last.
    auto* const concurrent = new ATTRIB_CONC_BLEND(blend->owner(), std::move(definition));
    if (auto const* edge_blend = entity_cast<ATTRIB_FFBLEND>(blend)) take_settings(*concurrent, *edge_blend);
    if (auto const* vertex_blend = entity_cast<ATTRIB_VBLEND>(blend)) take_settings(*concurrent, *vertex_blend);
    blend->lose();
  }
}

}  // namespace qel
