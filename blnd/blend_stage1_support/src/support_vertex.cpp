/*
 * Lets a VERTEX act as a support of a blend, whose spring then stays at one point. Questions about
 * parameters and containment get an empty or unknown answer. In the intersection records the sheet
 * face is paired with the faces around the vertex.
 */
#include "blnd/blend_stage1_support/support_vertex.hpp"

#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

support_vertex::support_vertex(ATTRIB_BLEND* att, VERTEX* supported) : support_entity(att, supported) {}

VERTEX* support_vertex::vertex() const { return static_cast<VERTEX*>(entity); }

QELposition const& support_vertex::pos() const { return vertex()->position(); }

std::unique_ptr<support_entity> support_vertex::copy() const {
  return std::make_unique<support_vertex>(blend, vertex());
}

QELbox support_vertex::get_box() const { return get_vertex_box(vertex()); }

bl_par_info support_vertex::param(QELposition const&, double) { return {}; }

point_face_containment support_vertex::on_support(v_bl_contacts*, bool) { return point_unknown_face; }

void support_vertex::attach_global_ints(COEDGE*, VERTEX*, FACE* sheet_face) {
  QELpar_pos const uv = sheet_face->geometry()->equation().param(pos());
  for (COEDGE* coedge : coedges_leaving(vertex())) {
    // The faces share only the point, so the pair gets a null record and the point itself goes on
    // the coedge's start. The uv on the sheet face is the same for each coedge.
    bl_add_faceint(sheet_face, coedge->face(), nullptr);
    double const t = edge_param_at_start(coedge);
    bl_set_efint(pos(), sheet_face, coedge, t, uv, curve_unknown, curve_unknown);
  }
}

void support_vertex::attach_non_ints(FACE* sheet_face) {
  for (FACE* face : faces_around(vertex())) bl_add_null_ints(sheet_face, face);
}

}  // namespace qel
