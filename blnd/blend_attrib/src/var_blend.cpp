#include "blnd/blend_attrib/var_blend.hpp"

#include "kernel/base/errors.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_VAR_BLEND);

namespace {

[[noreturn]] void no_variable_radius() { not_built_yet("variable-radius blends"); }

// Raises before any part of the attribute is made.
ENTITY* refused(ENTITY*) { no_variable_radius(); }

}  // namespace

ATTRIB_VAR_BLEND::ATTRIB_VAR_BLEND(ENTITY* owner, CURVE*, opt_ref<QELinterval const>, ffblend_end const& start,
                                   ffblend_end const& end, FACE* left, FACE* right, EDGE* seq_start, EDGE* seq_end)
    : ATTRIB_FFBLEND(refused(owner), start, end, left, right), seq_start_(seq_start), seq_end_(seq_end) {}

VERTEX* ATTRIB_VAR_BLEND::end_vertex(bool at_start) const {
  EDGE const* const edge = blended_edge();
  if (!edge) return nullptr;
  return at_start ? edge->start() : edge->end();
}

CURVE* ATTRIB_VAR_BLEND::def_curve() { no_variable_radius(); }
void ATTRIB_VAR_BLEND::set_new_sequence(EDGE*, EDGE*, CURVE*) { no_variable_radius(); }
void ATTRIB_VAR_BLEND::update_sequence_for_lose() { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::same_blend(ATTRIB_VAR_BLEND const*) const { no_variable_radius(); }
ATTRIB_FFBLEND* ATTRIB_VAR_BLEND::find_next_smooth_blend(bool, bool*, segend*) { no_variable_radius(); }
QELinterval ATTRIB_VAR_BLEND::base_v_range(bool) const { no_variable_radius(); }
QELinterval ATTRIB_VAR_BLEND::rad_param_range() const { no_variable_radius(); }
void ATTRIB_VAR_BLEND::update_v_range_from_faces(segend*, segend*) { no_variable_radius(); }
bs2_curve_def const* ATTRIB_VAR_BLEND::radius_bs2() const { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::set_radius(radius_forms, double, double) { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::set_radius(radius_forms, bs2_curve_def const&) { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::set_radius(var_radius const*, var_radius const*) { no_variable_radius(); }
var_radius* ATTRIB_VAR_BLEND::make_radius_object() const { no_variable_radius(); }
var_radius* ATTRIB_VAR_BLEND::make_radius_object(var_radius*) const { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::calibrate_radius(segend*, segend*) { no_variable_radius(); }
double ATTRIB_VAR_BLEND::eval_end_radius(bool) const { no_variable_radius(); }
double ATTRIB_VAR_BLEND::eval_end_rad_slope(bool) { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::is_VOR_VAR_CHAMFER() const { no_variable_radius(); }
void ATTRIB_VAR_BLEND::make_blend_surf() { no_variable_radius(); }
void ATTRIB_VAR_BLEND::remove_geometry() { no_variable_radius(); }
v_bl_contacts* ATTRIB_VAR_BLEND::end_slice(bool) const { no_variable_radius(); }
std::unique_ptr<curve> ATTRIB_VAR_BLEND::find_ffblend_cross_curve(double) { no_variable_radius(); }

void set_var_blends(ENTITY_LIST const&, double, double, double, double, CURVE*, EDGE*, EDGE*, double, double, bool,
                    bool, double, double) {
  no_variable_radius();
}

}  // namespace qel
