/*
 * Adds a triangular face to the sheet where a spring cuts across a corner of its support, crossing
 * both edges that meet there. The spring is split at the two crossings, and its middle piece
 * becomes the base of the triangle. Copies of the two edge stretches form the other sides and meet
 * in a new vertex at the corner. The new face takes over the inner side of the base, while the
 * outer sides of the copies fill the gap in the sheet's loop. Attributes then describe the result
 * to the later stages. All checks come before the first split, so a null answer leaves the sheet
 * unchanged.
 */
#include "blnd/blend_stage1_protoend_vblend/src/extra_vertex_faces.hpp"

#include <optional>

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/intersect/curve_curve.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

namespace {

// A coedge's sense is relative to its edge, and the edge's to its curve, so two reversals cancel
// and only unequal senses run against the curve.
bool runs_against_curve(COEDGE const* coedge) { return coedge->sense() != coedge->edge()->sense(); }

struct edge_crossing {
  QELposition point;
  double on_edge;    // The body edge's parameter.
  double on_spring;  // The spring coedge's.
};

// The only one that the spring has with the edge's curve, provided that it cuts them both in two.
std::optional<edge_crossing> sole_crossing(COEDGE const* spring, EDGE const* edge) {
  if (!edge->geometry()) return std::nullopt;
  std::unique_ptr<curve> const path = edge->oriented_curve();
  curve_curve_list const hits =
      d3_cu_cu_int(*spring->oriented_curve(), spring->param_range(), *path, path->param_range());
  // With several crossings it would be unclear which bounds the triangle, so they count as none.
  if (!hits || hits->next) return std::nullopt;

  QELposition const& point = hits->int_point;
  // On a periodic curve the hit may lie whole periods away from the edge's range. With a range of
  // 5 to 7 and a period of 6.28, a hit at 0.5 becomes 6.78 and is accepted.
  double const t = reduce_to_range(edge->param_range(), path->param_period(), hits->param2);
  if (!(edge->param_range() >> t)) return std::nullopt;
  // Splitting at an existing end would leave a piece of no length.
  for (VERTEX const* end : {spring->start(), spring->end(), edge->start(), edge->end()}) {
    if (same_point(point, end->position())) return std::nullopt;
  }
  return edge_crossing{point, t, hits->param1};
}

// A copy of the stretch of a body coedge between two of its edge's parameters. The coedge answered runs the same way,
// and has a partner; neither is in a loop.
COEDGE* copy_stretch(COEDGE const* original, VERTEX* from, VERTEX* to, QELinterval const& range) {
  // For a reversed original the edge's vertices are swapped, so that the coedge answered still
  // starts at `from` and ends at `to`. The curve is shared with the original edge.
  bool const forward = original->sense() == FORWARD;
  EDGE const* const edge = original->edge();
  EDGE* const copy =
      new EDGE(forward ? from : to, forward ? to : from, edge->geometry(), edge->sense(), edge_cvty_unknown, range);
  new COEDGE(copy, !original->sense());
  return new COEDGE(copy, original->sense());
}

face_face_list boundary_point(QELposition const& point, double edge_param, COEDGE const* along, COEDGE* entering,
                              COEDGE* leaving, containment before, containment after) {
  auto record = std::make_unique<face_face_int>();
  record->int_point = point;
  // A reversed edge counts its parameter against the curve, so 3 on the edge is -3 on the curve.
  record->param = along->edge()->sense() == REVERSED ? -edge_param : edge_param;
  record->tang = runs_against_curve(along) ? tang_against : tang_with;
  record->before = before;
  record->after = after;
  record->entering = entering;
  record->leaving = leaving;
  // The same coedge twice means a point inside it, with one parameter for both. Otherwise the
  // point is the vertex where one coedge ends and the other starts.
  record->entering_param = entering == leaving ? edge_param : edge_param_at_end(entering);
  record->leaving_param = entering == leaving ? edge_param : edge_param_at_start(leaving);
  return record;
}

// Tells capping and stage two that a free side of the triangle runs along a coedge of the support.
void mark_along(COEDGE* side, COEDGE* along, face_face_list start, face_face_list end) {
  add_generic_named_attribute(along->edge(), "Intersecting Blend Edge");
  new ATT_CAP_INFO(side, along->face(), /*univex=*/false, /*external=*/true, nullptr, 0, std::move(start),
                   std::move(end), !runs_against_curve(along));
}

}  // namespace

//     spring ---o--- base ---o--- rest
//                \          /
//             out \        / in         The sides run along the two edges of the support's corner.
//                  \      /
//                    apex
FACE* make_extra_vertex_face(COEDGE* spring, COEDGE* leaving, segend const& section, bl_continuity continuity,
                             BODY* sheet) {
  COEDGE* const arriving = leaving->previous();
  std::optional<edge_crossing> const first = sole_crossing(spring, leaving->edge());
  std::optional<edge_crossing> const second = first ? sole_crossing(spring, arriving->edge()) : std::nullopt;
  // The base runs from the leaving edge to the arriving one, so the spring must cross them in that
  // order. Crossings at 0.3 and 0.7 will do; 0.7 and 0.3 make no face.
  if (!second || second->on_spring <= first->on_spring) return nullptr;

  // Each split answers the piece beyond the point: `spring` keeps the part before the first
  // crossing, and `rest` is what follows the second.
  COEDGE* const base = cap_split_coedge(spring, first->point, {.param = first->on_spring});
  COEDGE* const rest = cap_split_coedge(base, second->point);
  COEDGE* const inner_base = base->partner();
  // Read after the splits, which change the neighbours, and before the relinking, which overwrites
  // them.
  COEDGE* const before = inner_base->previous();
  COEDGE* const after = inner_base->next();
  LOOP* const outside = inner_base->loop();

  // The triangle's partners take the place of its base in the loop round the sheet.
  QELposition const& corner = leaving->start()->position();
  VERTEX* const apex = new VERTEX(new APOINT(corner));
  double const at_start = edge_param_at_start(leaving);
  double const at_end = edge_param_at_end(arriving);
  COEDGE* const out = copy_stretch(leaving, apex, base->start(), {at_start, first->on_edge});
  COEDGE* const in = copy_stretch(arriving, base->end(), apex, {second->on_edge, at_end});
  cap_link(before, in);
  cap_link(in, out);
  cap_link(out, after);
  in->set_loop(outside);
  out->set_loop(outside);
  // The loop may have started at the inner base, which now goes to the triangle's own loop.
  outside->set_start(after);
  // The inner base runs from the second crossing to the first, the partner of `out` on to the
  // apex, and that of `in` back to the second crossing.
  cap_link(inner_base, out->partner());
  cap_link(out->partner(), in->partner());
  cap_link(in->partner(), inner_base);

  FACE* const support = leaving->face();
  FACE* const face = new FACE(new LOOP(inner_base), nullptr, support->geometry(), support->sense());
  // A sheet face that is not yet in a shell sends the new one to the shell of the sheet's lump.
  add_face(outside->face()->shell() ? outside->face()->shell() : sheet->lump()->shell(), face);
  // Done once the face has its surface, since a pcurve lies in the surface of its coedge's face.
  for (COEDGE* side : {inner_base, out->partner(), in->partner(), base, rest}) {
    if (!side->geometry()) sg_add_pcurve_to_coedge(side);
  }

  add_generic_named_attribute(face, "Extra VBlend Face");
  new ATTRIB_EXPBLEND(face, leaving->start(), support, bl_ed_undefined);
  new ATT_CAP_INFO(face, support);
  // `out` starts at the corner, where one body coedge gives way to the other, and ends inside the
  // leaving one. For `in` it is the other way round: it starts inside the arriving coedge and ends
  // at the corner.
  mark_along(out, leaving, boundary_point(corner, at_start, leaving, arriving, leaving, cont_in, cont_on),
             boundary_point(first->point, first->on_edge, leaving, leaving, leaving, cont_on, cont_on));
  mark_along(in, arriving,
             boundary_point(second->point, second->on_edge, arriving, arriving, arriving, cont_on, cont_on),
             boundary_point(corner, at_end, arriving, arriving, leaving, cont_on, cont_in));
  // Beyond the triangle the spring runs on across the support, so that piece gets a spring mark of
  // its own.
  new ATTRIB_SPRING(continuity, rest->edge(), support, section.spring_aux_surf.get(), section.spring_pcurve.get());
  return face;
}

}  // namespace qel
