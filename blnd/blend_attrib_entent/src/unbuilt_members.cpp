// Members of the entity-entity blends whose modules do not supply them yet.
#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/geometry/curve.hpp"

namespace qel {

// Empty, but defined so that the std::optional returned by cached_spine has a complete type.
struct shared_spine {};

// not_built_yet does not return, which is why these members need no return value. Each passes its
// own name, so the error tells which one was reached.
double ATT_BL_ENT_ENT::ref_param() { not_built_yet("ref_param"); }
int ATT_BL_ENT_ENT::geom_sense() { not_built_yet("geom_sense"); }
int ATT_BL_ENT_ENT::seq_sense() { not_built_yet("seq_sense"); }
// Until there is geometry, a blend that does not fit is refused as before.
bool ATT_BL_ENT_ENT::establish_parameters() { sys_error(BL_BLEND_TOO_BIG); }
bool ATT_BL_ENT_ENT::add_markers(blend_int*&, int&) { not_built_yet("add_markers"); }
// Replaces the ATT_BL_ENT version, which reports TVX_GEOM_NOT_IMPL on the blended entity.
void ATT_BL_ENT_ENT::make_blend_geom() { not_built_yet("make_blend_geom"); }
void ATT_BL_ENT_ENT::extend_blend_geom(bool, bool, bool) { not_built_yet("extend_blend_geom"); }

using geom_ptr = std::unique_ptr<blend_geom>;
// cache_spine already stores a copy of the curve, but asking for it here ends in the error.
std::optional<shared_spine> ATT_BL_CR::cached_spine() const { not_built_yet("cached_spine"); }
// Overrides the ATT_BL_ENT_ENT version, which reports an internal error.
void ATT_BL_CR::make_ent_ent_blend_geom() { not_built_yet("make_ent_ent_blend_geom"); }
// The result type passes ownership of the geometry to the caller, here and in the members below.
geom_ptr ATT_BL_CR::make_blend_geom_ff(support_entity*, support_entity*) { not_built_yet("make_blend_geom_ff"); }
geom_ptr ATT_BL_CR::make_blend_geom_ef(support_entity*, support_entity*) { not_built_yet("make_blend_geom_ef"); }
geom_ptr ATT_BL_CR::make_blend_geom_ee(support_entity*, support_entity*) { not_built_yet("make_blend_geom_ee"); }
geom_ptr ATT_BL_CR::make_blend_geom_vf(support_entity*, support_entity*) { not_built_yet("make_blend_geom_vf"); }
geom_ptr ATT_BL_CR::make_blend_geom_ve(support_entity*, support_entity*) { not_built_yet("make_blend_geom_ve"); }
// The spline members give a shorter name, which keeps their errors apart from those of the plain
// members above.
geom_ptr ATT_BL_CR::make_blend_geom_spline_ff(support_entity*, support_entity*) { not_built_yet("spline_ff"); }
geom_ptr ATT_BL_CR::make_blend_geom_spline_ef(support_entity*, support_entity*) { not_built_yet("spline_ef"); }
geom_ptr ATT_BL_CR::make_blend_geom_spline_ee(support_entity*, support_entity*) { not_built_yet("spline_ee"); }
geom_ptr ATT_BL_CR::make_blend_geom_spline_vf(support_entity*, support_entity*) { not_built_yet("spline_vf"); }

}  // namespace qel
