// Setting a blend between two given faces, edges or vertices of a body, and telling blends what to do at an entity.
//
// The blend is a mark on the body: list the body in `api_fix_blends`. A body has one such mark, and each call replaces
// it. Positions are in model space.
#pragma once

#include "blnd/blend_util_geom/blend_transition.hpp"
#include "blnd/blend_util_init/blend_enums.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class BODY;
class ENTITY;
class curve;
class var_cross_section;
class var_radius;

// A ball of constant radius. The help position is near the wanted place of the ball. Only two faces can do without it,
// and without a convexity. Fails with BL_WRONG_INPUT for an entity that no blend can rest on.
outcome api_set_ee_cr_blend(BODY* body, ENTITY* first, ENTITY* second, bl_convexity convexity,
                            opt_ref<QELposition const> help_pos, double radius, OrvoOptions* options = nullptr);

// The radius follows the defining curve, which is in model space and copied. A call that succeeds takes over the radii
// and the section; the second radius, which may be null or the same object, is for the left side. A constant radius
// gives the blend of `api_set_ee_cr_blend` while the option blend_make_simple is on. Any other needs a help position,
// between two faces too.
outcome api_set_ee_vr_blend(BODY* body, ENTITY* first, ENTITY* second, bl_convexity convexity,
                            opt_ref<QELposition const> help_pos, curve const& def_curve, var_radius* first_radius,
                            var_radius* second_radius = nullptr, var_cross_section* section = nullptr,
                            OrvoOptions* options = nullptr);

// What a blend does where it meets the entity, near the position if one is given. It replaces the instruction at the
// same place; `blend_unknown` removes all of the entity's instructions.
outcome api_set_inst_blend(BODY* body, ENTITY* entity, blend_transition transition,
                           opt_ref<QELposition const> position = NULL_REF, OrvoOptions* options = nullptr);

}  // namespace qel
