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

ATTRIB_VAR_BLEND::ATTRIB_VAR_BLEND(ATTRIB_VAR_BLEND const& source) = default;
ATTRIB_VAR_BLEND::ATTRIB_VAR_BLEND(ATTRIB_VAR_BLEND&& source) = default;
ATTRIB_VAR_BLEND::~ATTRIB_VAR_BLEND() = default;

bs2_curve_ptr ATTRIB_VAR_BLEND::make_left_radius_bs2() const { no_variable_radius(); }
bs2_curve_ptr ATTRIB_VAR_BLEND::make_right_radius_bs2() const { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::set_radius(radius_forms, double, double, double, double) { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::set_radius(radius_forms, bs2_curve_ptr, bs2_curve_ptr) { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::set_radius(var_radius const*, var_radius const*) { no_variable_radius(); }
std::unique_ptr<var_radius> ATTRIB_VAR_BLEND::local_make_radius_object(blend_surface_side) const {
  no_variable_radius();
}
double ATTRIB_VAR_BLEND::eval_end_radius(bool) const { no_variable_radius(); }
double ATTRIB_VAR_BLEND::eval_end_rad_slope(bool) { no_variable_radius(); }
std::optional<double> ATTRIB_VAR_BLEND::is_constant_round() const { no_variable_radius(); }

VERTEX* ATTRIB_VAR_BLEND::end_vertex(bool at_start) const {
  EDGE const* const edge = blended_edge();
  if (!edge) return nullptr;
  return at_start ? edge->start() : edge->end();
}

bool ATTRIB_VAR_BLEND::vtx_is_blended(bool) const { no_variable_radius(); }
CURVE* ATTRIB_VAR_BLEND::def_curve() { no_variable_radius(); }
void ATTRIB_VAR_BLEND::set_def_curve(CURVE*) { no_variable_radius(); }
void ATTRIB_VAR_BLEND::set_new_sequence(EDGE*, EDGE*, CURVE*) { no_variable_radius(); }
void ATTRIB_VAR_BLEND::set_edge_sense() { no_variable_radius(); }
QELposition ATTRIB_VAR_BLEND::def_crv_end_pos(bool) { no_variable_radius(); }
QELvector ATTRIB_VAR_BLEND::def_crv_end_tan(bool) { no_variable_radius(); }
void ATTRIB_VAR_BLEND::update_sequence_for_lose() { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::same_blend(ATTRIB_VAR_BLEND const*) const { no_variable_radius(); }
ATTRIB_FFBLEND* ATTRIB_VAR_BLEND::find_next_blend(bool, bool, bool*, bool*) { no_variable_radius(); }
ATTRIB_FFBLEND* ATTRIB_VAR_BLEND::find_next_smooth_blend(bool, bool*, segend*) { no_variable_radius(); }

QELinterval ATTRIB_VAR_BLEND::v_range_from_edge(bool) const { no_variable_radius(); }
QELinterval ATTRIB_VAR_BLEND::base_v_range(bool) const { no_variable_radius(); }
QELinterval ATTRIB_VAR_BLEND::v_param_range() const { no_variable_radius(); }
void ATTRIB_VAR_BLEND::set_v_range(QELinterval const&) { no_variable_radius(); }
QELinterval ATTRIB_VAR_BLEND::rad_param_range() const { no_variable_radius(); }
void ATTRIB_VAR_BLEND::update_v_range_from_faces(segend*, segend*) { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::calibrate_v_params() { no_variable_radius(); }
double ATTRIB_VAR_BLEND::setback_param(bool) { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::calibrate_radius(segend*, segend*) { no_variable_radius(); }
void ATTRIB_VAR_BLEND::uncalibrate_radius() { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::extend_def_crv() { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::extend_rad() { no_variable_radius(); }
void ATTRIB_VAR_BLEND::limit_radius_to_edge() { no_variable_radius(); }

void ATTRIB_VAR_BLEND::make_blend_surf() { no_variable_radius(); }
void ATTRIB_VAR_BLEND::remove_geometry() { no_variable_radius(); }
v_bl_contacts const* ATTRIB_VAR_BLEND::end_slice(bool) const { no_variable_radius(); }
v_bl_contacts ATTRIB_VAR_BLEND::eval_springs(double, int) { no_variable_radius(); }
std::unique_ptr<curve> ATTRIB_VAR_BLEND::find_ffblend_cross_curve(double) { no_variable_radius(); }

bool ATTRIB_VAR_BLEND::is_circular() const { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::zero_end_radius(bool, double) const { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::zero_end_rad_slope(bool, double) const { no_variable_radius(); }
bl_continuity ATTRIB_VAR_BLEND::continuity(blend_side) const { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::is_zero() const { no_variable_radius(); }
double ATTRIB_VAR_BLEND::blend_size(bool) const { no_variable_radius(); }
double ATTRIB_VAR_BLEND::blend_size_at_vtx(bool) const { no_variable_radius(); }
reorder_code ATTRIB_VAR_BLEND::left_reorder(opt_ref<bool const>) { no_variable_radius(); }
reorder_code ATTRIB_VAR_BLEND::right_reorder(opt_ref<bool const>) { no_variable_radius(); }
std::unique_ptr<curve> ATTRIB_VAR_BLEND::find_ffblend_cross_curve(ffblend_geom*, opt_ref<plane const>,
                                                                  opt_ref<QELbox const>, opt_ref<QELposition const>,
                                                                  opt_ref<QELposition const>,
                                                                  opt_ref<QELposition const>) {
  no_variable_radius();
}
bool ATTRIB_VAR_BLEND::attach_ints(BODY*, BODY*) { no_variable_radius(); }

void ATTRIB_VAR_BLEND::set_support_faces(FACE*, FACE*, bool) { no_variable_radius(); }
void ATTRIB_VAR_BLEND::trans_data(QELtransf const&) { no_variable_radius(); }
void ATTRIB_VAR_BLEND::trans_blend(bool, bool) { no_variable_radius(); }
void ATTRIB_VAR_BLEND::reverse() { no_variable_radius(); }
ATTRIB_VAR_BLEND* ATTRIB_VAR_BLEND::copy() const { no_variable_radius(); }
void ATTRIB_VAR_BLEND::copy_request(ATTRIB_VAR_BLEND const&) { no_variable_radius(); }
bool ATTRIB_VAR_BLEND::same_request(ATTRIB_BLEND const&) const { no_variable_radius(); }

void ATTRIB_VAR_BLEND::move(ENTITY* new_owner) { ATTRIB_FFBLEND::move(new_owner); }
void ATTRIB_VAR_BLEND::split_owner(ENTITY*) { no_variable_radius(); }
void ATTRIB_VAR_BLEND::merge_owner(ENTITY*, bool) { no_variable_radius(); }
void ATTRIB_VAR_BLEND::trans_owner(QELtransf const&) { no_variable_radius(); }
void ATTRIB_VAR_BLEND::lose() { ATTRIB_FFBLEND::lose(); }
void ATTRIB_VAR_BLEND::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const { ATTRIB_FFBLEND::copy_scan(list, reason); }
void ATTRIB_VAR_BLEND::debug_ent(FILE* file) const { ATTRIB_FFBLEND::debug_ent(file); }
void ATTRIB_VAR_BLEND::full_size(SizeAccumulator& total, bool count_self) const {
  ATTRIB_FFBLEND::full_size(total, count_self);
}
bool ATTRIB_VAR_BLEND::pattern_compatible() const { return ATTRIB_FFBLEND::pattern_compatible(); }
void ATTRIB_VAR_BLEND::save_common() const { no_variable_radius(); }
void ATTRIB_VAR_BLEND::restore_common() { no_variable_radius(); }
void ATTRIB_VAR_BLEND::copy_common(ATTRIB_VAR_BLEND const&, entity_map const&) { no_variable_radius(); }

void set_var_blends(ENTITY_LIST const&, double, double, double, double, CURVE*, EDGE*, EDGE*, double, double, bool,
                    bool, double, double) {
  no_variable_radius();
}

}  // namespace qel
