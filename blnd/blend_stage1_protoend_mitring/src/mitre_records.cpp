/*
 * Attaches to faces and coedges the notes on how new mitre edges meet the body, and chooses
 * parameter curves for those edges. attach_faceint adds its record to the attribute that a pair of
 * faces already has, and makes one only for a new pair. attach_faceint_done likewise leaves an
 * existing attribute alone, so it can be called before or after records are attached. Parameter
 * curves come from the intersection record if it has usable ones, and otherwise from the curve
 * itself.
 */
#include "blnd/blend_stage1_protoend_mitring/src/mitre_records.hpp"

#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

surf_surf_list record_along(COEDGE const* coedge, bool with_coedge, curve const* crv) {
  EDGE const* edge = coedge ? coedge->edge() : nullptr;
  if (!crv && edge && edge->geometry()) crv = &edge->geometry()->equation();
  if (!crv) return nullptr;
  auto record = std::make_unique<surf_surf_int>(crv->make_copy());
  if (!edge) return record;

  // An edge with a single vertex gets neither terminators nor parameters.
  if (edge->start() != edge->end()) {
    // The record first runs with the curve, so an edge that runs against its curve supplies its
    // end as the start terminator.
    bool const along = edge->sense() == FORWARD;
    record->start_term = make_handle<surf_surf_term>(along ? edge->start_pos() : edge->end_pos());
    record->end_term = make_handle<surf_surf_term>(along ? edge->end_pos() : edge->start_pos());
    record->start_param = edge->curve_range().start_pt();
    record->end_param = edge->curve_range().end_pt();
  }
  // Equal senses mean that the coedge runs with the curve. If both are reversed, the record stays
  // as it is for with_coedge and is turned round without it.
  if ((coedge->sense() == edge->sense()) != with_coedge) record->reverse();
  return record;
}

void set_relations(surf_surf_int& record, bool convex, bool tangent) {
  record.int_type = tangent ? int_tangent : int_normal;
  record.left_surf_rel = {convex ? surf_inside : surf_outside, convex ? surf_outside : surf_inside};
  record.right_surf_rel = record.left_surf_rel;
  // A convex record has inside, outside on the left. The right is the same if the faces are
  // tangent, and outside, inside if they cross.
  if (!tangent) std::ranges::reverse(record.right_surf_rel);
}

face_face_list crossing_at(double t, QELposition const& point, cap_end_info const& end) {
  auto crossing = std::make_unique<face_face_int>(t, nullptr, end.coedge, end.contained, end.direction);
  crossing->int_point = point;
  if (end.coedge) {
    // The end touches the body's edge at one point, so entering and leaving share the parameter of
    // the nearest point.
    crossing->entering_param = crossing->leaving_param = closest_point_on_edge(end.coedge->edge(), point).param;
  }
  return crossing;
}

bool on_parametric_surface(pcurve const* image) { return image && !image->undefined() && image->surf().parametric(); }

}  // namespace

void attach_faceint(FACE* sheet_face, FACE* bl_face, COEDGE const* sh_coedge, bool convex, bool tangent,
                    curve const* crv, VERTEX const* vtx) {
  QEL_TRACE_ITEMS(blend1_module_header, 30, "attach_faceint: sheet face ", sheet_face, " bl_face ", bl_face,
                  " sh_coedge ", sh_coedge, convex ? " convex\n" : " concave\n");
  surf_surf_list record = record_along(sh_coedge, convex, crv);
  if (!record && vtx) record = std::make_unique<surf_surf_int>(vtx->position());
  // With no curve, coedge geometry or vertex there is nothing to record, and no attribute is made.
  if (!record) return;

  if (ATTRIB_FACEINT* known = find_faceint(sheet_face, bl_face)) {
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\tsurf_surf_int appended:\n", *record, "\n");
    insert_records(known->edit_intersect(), std::move(record));
    return;
  }
  set_relations(*record, convex, tangent);
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\tsurf_surf_int made:\n", *record, "\n");
  new ATTRIB_FACEINT(sheet_face, bl_face, std::move(record));
}

void attach_faceint_done(FACE* sheet_face, FACE* bl_face) {
  if (!find_faceint(sheet_face, bl_face)) new ATTRIB_FACEINT(sheet_face, bl_face);
}

void add_coed_cap_info(COEDGE* coed, cap_end_info const& start, cap_end_info const& end, FACE* face, bool univex) {
  new ATT_CAP_INFO(coed, face, univex, true, nullptr, 0, crossing_at(coed->start_param(), coed->start_pos(), start),
                   crossing_at(coed->end_param(), coed->end_pos(), end));
}

PCURVE* parametric_pcurve_of(CURVE* crv, int index, bool reversed) {
  if (!is_INTCURVE(crv) || !crv->equation().has_pcur(index)) return nullptr;
  auto const& path = as<intcurve>(crv->equation());
  surface const* on = index == 1 ? path.surf1() : path.surf2();
  return on && on->parametric() ? new PCURVE(crv, index, reversed) : nullptr;
}

edge_pcurves extract_ssi_pcurves(PCURVE* given, surf_surf_int const& ssi, CURVE* crv, surface const& surf) {
  edge_pcurves found{given};
  if (!given) {
    // Used only without a given curve, which takes precedence over both the record and the
    // intersection curve.
    found.own = on_parametric_surface(ssi.pcur1.get()) ? new PCURVE(*ssi.pcur1) : parametric_pcurve_of(crv, 1, false);
  }
  if (on_parametric_surface(ssi.pcur2.get())) {
    // The partner runs against the edge, so its image is negated here and made with the reversed
    // flag below.
    found.partner = new PCURVE(-*ssi.pcur2);
  } else if (surf.parametric()) {
    found.partner = parametric_pcurve_of(crv, 2, true);
  }
  return found;
}

}  // namespace qel
