/*
 * Handles a blend contact whose support is a vertex, so its position is read from that vertex and
 * not stored. The coedge met there, if there is one, decides what the blend may roll on to. Once
 * the sheet exists, the contact also records where a sheet edge touches the faces round the
 * vertex.
 */
#include "blnd/blend_stage1_imprint/vertex_contact.hpp"

#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

blend_int_vertex::blend_int_vertex(support_entity* support, bl_containment is_before, bl_containment is_after, double t,
                                   ENTITY* coedge_met)
    : blend_int(support), just_before(is_before), just_after(is_after), met(coedge_met), param_(t) {}

std::unique_ptr<blend_int> blend_int_vertex::copy() const { return std::make_unique<blend_int_vertex>(*this); }

// The cast is unchecked, so the support's entity must be a vertex.
VERTEX* blend_int_vertex::vertex() const { return static_cast<VERTEX*>(support()->entity); }
QELposition const& blend_int_vertex::point() const { return vertex()->position(); }

// Callers here test `met` for null first, since null is a valid state that means no coedge was
// met.
COEDGE* blend_int_vertex::coedge_met() const {
  if (!is_COEDGE(met)) sys_error(BL_TRANS_COMPLEX_VERT);
  return static_cast<COEDGE*>(met);
}

blend_transition blend_int_vertex::intercepted(double, opt_ref<ENTITY*> entity, opt_ref<bl_par_info> where) {
  // With nothing met, the vertex itself is reported, with an empty parameter record.
  COEDGE const* coedge = met ? coedge_met() : nullptr;
  entity.set(coedge ? static_cast<ENTITY*>(coedge->edge()) : vertex());
  where.set(coedge ? bl_par_info::on_edge(edge_param_at_start(coedge)) : bl_par_info());
  return blend_rollon;
}

std::vector<bl_ent_list> blend_int_vertex::get_transitions(contact_side, blend_int*, bool, bl_point_curve const*,
                                                           surface const&) {
  if (!met) return {};
  COEDGE* coedge = coedge_met();
  // An edge without a curve has no parameter to roll on at, so the option is the coedge's face,
  // located by face parameters at the vertex.
  if (!coedge->edge()->geometry()) {
    return {{coedge->face(), bl_par_info::on_face(bl_get_face_pars(coedge, 0.0, point())), bl_option_rollon}};
  }
  return {{coedge->edge(), bl_par_info::on_edge(edge_param_at_start(coedge)), bl_option_rollon}};
}

void blend_int_vertex::attach_touching_ints(COEDGE* sheet_coedge, bl_coedge_place place) {
  if (!find_seg_attrib(sheet_coedge)) return;
  // This parameter belongs to the sheet edge; those taken in the loop belong to the body's
  // coedges.
  double const t = place == bl_at_coedge_start ? edge_param_at_start(sheet_coedge) : edge_param_at_end(sheet_coedge);
  for (COEDGE* coedge : fan_round(vertex()->edge(), vertex()).coedges) {
    // A face that already has a record with this edge keeps it, and gets no second one.
    if (find_efint(sheet_coedge->edge(), coedge->face())) continue;
    bl_set_efint(point(), coedge->face(), sheet_coedge, t,
                 bl_get_face_pars(coedge, edge_param_at_start(coedge), point()), curve_unknown, curve_unknown);
  }
}

void blend_int_vertex::full_size(SizeAccumulator& total, bool count_self) const {
  if (count_self) total += sizeof(*this);
  // Passes false because `sizeof(*this)` already includes the base part, which would otherwise be
  // counted twice.
  blend_int::full_size(total, false);
}

}  // namespace qel
