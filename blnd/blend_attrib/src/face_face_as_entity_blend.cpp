// The operations by which a face-face blend hands over to an entity-entity or variable-radius one.
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "kernel/base/errors.hpp"

namespace qel {

std::vector<QELposition> ATTRIB_FFBLEND::sample_spine(int, std::span<double const>, opt_ref<QELunit_vector>,
                                                      opt_ref<QELunit_vector>) {
  not_built_yet("sample_spine");
}

ATT_BL_ENT_ENT* ATTRIB_FFBLEND::make_ent_ent_blend(opt_ref<double const>) { not_built_yet("make_ent_ent_blend"); }
void ATTRIB_FFBLEND::find_ee_ents(double, ENTITY*&, ENTITY*&, QELposition&) { not_built_yet("find_ee_ents"); }
void ATTRIB_FFBLEND::find_ee_ents(ENTITY*&, ENTITY*&, QELposition&) { not_built_yet("find_ee_ents"); }

}  // namespace qel
