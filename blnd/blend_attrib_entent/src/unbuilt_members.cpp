// Members of the entity-entity blends whose modules do not supply them yet.
#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_stage1_support/support_vertex.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/geometry/curve.hpp"

namespace qel {

struct shared_spine {};

void ATT_BL_ENT::add_segments(std::shared_ptr<bl_segment>) { not_built_yet("add_segments"); }
void ATT_BL_ENT::remove_segment(bl_segment const*) { not_built_yet("remove_segment"); }
ATT_BL_ENT::readiness ATT_BL_ENT::initialize(BODY*, ENTITY_LIST*) { not_built_yet("initialize"); }
void ATT_BL_ENT::imprint_supports() { not_built_yet("imprint_supports"); }
bool ATT_BL_ENT::trim_interferences(blend_int*, int) { not_built_yet("trim_interferences"); }
bool ATT_BL_ENT::make_segments() { not_built_yet("make_segments"); }
void ATT_BL_ENT::process_caps() { not_built_yet("process_caps"); }
bool ATT_BL_ENT::add_markers(blend_int*&, int&) { not_built_yet("add_markers"); }
sheet_faces_result ATT_BL_ENT::make_sheet_faces(blend1_data&, BODY*) { not_built_yet("entity-entity blends"); }
bool ATT_BL_ENT::attach_ints(BODY*, BODY*) { not_built_yet("attach_ints"); }
bool ATT_BL_ENT::accept_zero_face_attr() const { return false; }

bool ATT_BL_ENT_ENT::make_segments() { not_built_yet("make_segments"); }
bool ATT_BL_ENT_ENT::process_proto_face(FACE*) { not_built_yet("process_proto_face"); }
void ATT_BL_ENT_ENT::process_segment() { not_built_yet("process_segment"); }
void ATT_BL_ENT_ENT::process_caps() { not_built_yet("process_caps"); }
void ATT_BL_ENT_ENT::process_mitres() { not_built_yet("process_mitres"); }
void ATT_BL_ENT_ENT::optimise_face_imprint(support_entity*) { not_built_yet("optimise_face_imprint"); }

void support_edge::imprint_vertex_pts() { not_built_yet("imprint_vertex_pts"); }
void support_edge::imprint_face_pts() { not_built_yet("imprint_face_pts"); }
blend_int* support_edge::make_int(double) { not_built_yet("support_edge::make_int"); }
void support_edge::attach_global_ints(COEDGE*, VERTEX*, FACE*) { not_built_yet("support_edge::attach_global_ints"); }
blend_int* support_vertex::make_int(double) { not_built_yet("support_vertex::make_int"); }
void support_vertex::imprint() { not_built_yet("support_vertex::imprint"); }

// ---- Geometry

double ATT_BL_ENT_ENT::ref_param() { not_built_yet("ref_param"); }
int ATT_BL_ENT_ENT::geom_sense() { not_built_yet("geom_sense"); }
int ATT_BL_ENT_ENT::seq_sense() { not_built_yet("seq_sense"); }
bool ATT_BL_ENT_ENT::establish_parameters() { not_built_yet("establish_parameters"); }
bool ATT_BL_ENT_ENT::add_markers(blend_int*&, int&) { not_built_yet("add_markers"); }
void ATT_BL_ENT_ENT::make_blend_geom() { not_built_yet("make_blend_geom"); }
void ATT_BL_ENT_ENT::extend_blend_geom(bool, bool, bool) { not_built_yet("extend_blend_geom"); }

using geom_ptr = std::unique_ptr<blend_geom>;
std::optional<shared_spine> ATT_BL_CR::cached_spine() const { not_built_yet("cached_spine"); }
void ATT_BL_CR::make_ent_ent_blend_geom() { not_built_yet("make_ent_ent_blend_geom"); }
geom_ptr ATT_BL_CR::make_blend_geom_ff(support_entity*, support_entity*) { not_built_yet("make_blend_geom_ff"); }
geom_ptr ATT_BL_CR::make_blend_geom_ef(support_entity*, support_entity*) { not_built_yet("make_blend_geom_ef"); }
geom_ptr ATT_BL_CR::make_blend_geom_ee(support_entity*, support_entity*) { not_built_yet("make_blend_geom_ee"); }
geom_ptr ATT_BL_CR::make_blend_geom_vf(support_entity*, support_entity*) { not_built_yet("make_blend_geom_vf"); }
geom_ptr ATT_BL_CR::make_blend_geom_ve(support_entity*, support_entity*) { not_built_yet("make_blend_geom_ve"); }
geom_ptr ATT_BL_CR::make_blend_geom_spline_ff(support_entity*, support_entity*) { not_built_yet("spline_ff"); }
geom_ptr ATT_BL_CR::make_blend_geom_spline_ef(support_entity*, support_entity*) { not_built_yet("spline_ef"); }
geom_ptr ATT_BL_CR::make_blend_geom_spline_ee(support_entity*, support_entity*) { not_built_yet("spline_ee"); }
geom_ptr ATT_BL_CR::make_blend_geom_spline_vf(support_entity*, support_entity*) { not_built_yet("spline_vf"); }

}  // namespace qel
