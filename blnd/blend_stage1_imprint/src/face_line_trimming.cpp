/*
 * Finds where an intersection curve between a face's surface and another surface crosses the
 * face's boundary. The kernel leaves its hits as attributes on the edges, keyed by the tool face;
 * these are gathered into one list, merged and thinned, and then taken off the model again, so
 * only the returned header keeps the result.
 */
#include "blnd/blend_stage1_imprint/face_line_trimming.hpp"

#include <algorithm>
#include <vector>

#include "blnd/blend_stage1_protoend_capping/cap_intersection_lists.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/boolean/face_crossings.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Without a curve the whole face box has to serve; with one, the search shrinks to the part of the
// curve near the face.
QELbox box_in_face(curve const* path, FACE const* face) {
  QELbox const face_box = get_face_box(face);
  return path ? path->bound(path->param_range(face_box)) & face_box : face_box;
}

bool lies_on(curve const& path, QELposition const& point, double reach) {
  return same_point(path.eval_position(path.foot_param(point)), point, reach);
}

// A curve that passes a vertex along an edge stays within tolerance of that for a while, and may be found to meet it
// anywhere there.
void drop_echoes_of_vertices(face_face_list& list, curve const& path) {
  std::vector<coedge_place> ends;
  for (face_face_int const& crossing : records_of(list)) {
    if (crossing.at_vertex()) ends.insert(ends.end(), {crossing.on_entering(), crossing.on_leaving()});
  }
  erase_records_if(list, [&](face_face_int const& crossing) {
    // Takes the edge's point halfway between vertex and crossing. With the vertex at 0 and a
    // crossing at 0.02, the point at 0.01 is tested; if it lies on the curve within twice the
    // larger tolerance, the crossing is dropped and the vertex stays.
    return crossing.inside_edge() && std::ranges::any_of(ends, [&](coedge_place const& end) {
             EDGE const* const edge = end.coedge->edge();
             double const halfway = 0.5 * (end.t + crossing.entering_param);
             return end.coedge == crossing.entering &&
                    lies_on(path, edge_param_pos(edge, halfway), 2.0 * std::max(QELresabs, edge->get_tolerance()));
           });
  });
}

}  // namespace

std::unique_ptr<ff_header> trim_face_line_to_face(FACE* face, surface const& sf, surf_surf_int* curves, FACE* tool) {
  auto header = std::make_unique<ff_header>();
  std::vector<COEDGE*> const boundary = coedges_of(face);
  int_edges_surf(face, sf, tool, enlarge_box(box_in_face(curves->cur.get(), face), QELresfit));
  for (COEDGE* coedge : boundary) {
    ATTRIB_EFINT const* hits = find_efint(coedge->edge(), tool);
    if (hits) edge_ff_int(hits->context_get_intersect(coedge), coedge, curves, header.get());
  }
  cap_fix_closed_curve_imprints(curves, header->list.get());
  merge_ff_list(header.get(), curves);
  if (curves->cur && curves_meet_a_vertex_once()) drop_echoes_of_vertices(header->list, *curves->cur);

  // The records must let go of the hits before the attributes are removed below.
  for (face_face_int& crossing : records_of(header->list)) crossing.entering_efint = crossing.leaving_efint = nullptr;
  for (COEDGE const* coedge : boundary) {
    if (ATTRIB_EFINT* hits = find_efint(coedge->edge(), tool)) hits->lose();
    // Boundary loops are closed, so taking the start of each coedge reaches every vertex.
    if (ATTRIB_EFINT* hit = find_vfint(coedge->start(), tool)) hit->lose();
  }
  ORVOExceptionCheck();
  return header;
}

}  // namespace qel
