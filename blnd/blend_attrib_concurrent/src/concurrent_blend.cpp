#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"

#include "kernel/base/errors.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_CONC_BLEND);

namespace {

[[noreturn]] void no_concurrent_blends() { not_built_yet("concurrent blends"); }

// Raises before any part of the attribute is made.
ENTITY* refused(ENTITY*) { no_concurrent_blends(); }

}  // namespace

ATTRIB_CONC_BLEND::ATTRIB_CONC_BLEND(ENTITY* owner) : ATTRIB_BLEND(refused(owner)) {}
int ATTRIB_CONC_BLEND::n_supports() const { no_concurrent_blends(); }
support_entity* ATTRIB_CONC_BLEND::support(int) const { no_concurrent_blends(); }
bool ATTRIB_CONC_BLEND::convex() const { no_concurrent_blends(); }
bool ATTRIB_CONC_BLEND::is_chamfer() const { no_concurrent_blends(); }
bool ATTRIB_CONC_BLEND::is_zero() const { no_concurrent_blends(); }
double ATTRIB_CONC_BLEND::blend_size(bool) const { no_concurrent_blends(); }
ffblend_end const& ATTRIB_CONC_BLEND::end_data(bool) const { no_concurrent_blends(); }
void ATTRIB_CONC_BLEND::set_setback_at(bool, double) { no_concurrent_blends(); }
ffblend_geom* ATTRIB_CONC_BLEND::cached_geom() const { no_concurrent_blends(); }
std::unique_ptr<segend>& ATTRIB_CONC_BLEND::segend_cache() { no_concurrent_blends(); }
bl_continuity ATTRIB_CONC_BLEND::continuity(blend_side) const { no_concurrent_blends(); }
sheet_faces_result ATTRIB_CONC_BLEND::make_sheet_faces(blend1_data&, BODY*) { no_concurrent_blends(); }

std::unique_ptr<curve> ATTRIB_CONC_BLEND::find_ffblend_cross_curve(ffblend_geom*, opt_ref<plane const>,
                                                                   opt_ref<QELbox const>, opt_ref<QELposition const>,
                                                                   opt_ref<QELposition const>,
                                                                   opt_ref<QELposition const>) {
  no_concurrent_blends();
}

}  // namespace qel
