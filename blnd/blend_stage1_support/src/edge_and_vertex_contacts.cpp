// The contacts of a blend with the edge or vertex on which it rests, and what they tell the Boolean.
#include "blnd/blend_stage1_imprint/edge_contact.hpp"
#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_imprint/vertex_contact.hpp"
#include "blnd/blend_stage1_support/src/spring_records.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_stage1_support/support_vertex.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// At the ends of a periodic spring there is one point.
QELposition point_on_spring(support_entity const& support, double t) {
  bl_point_curve const& spring = *support.point_curve;
  // A contact across the seam lends its stored point, so both sides of the seam hold exactly the
  // same position.
  blend_int const* twin = contact_across_seam(support, t);
  return twin ? twin->point() : spring.eval_position(t);
}

}  // namespace

blend_int* support_edge::make_int(double t) {
  blend_int* before = nullptr;
  blend_int* after = nullptr;
  if (blend_int* found = lookup(t, before, after)) return found;

  QELposition position = point_on_spring(*this, t);
  QELinterval const range = edge()->param_range();
  double on_edge = param(position, t).t();
  // A position that matches a vertex is replaced by the vertex's own, and its parameter by the
  // exact end of the range, so that later comparisons with that end do not hang on rounding.
  bool const at_start = same_point(position, edge()->start_pos());
  if (at_start) {
    position = edge()->start_pos();
    on_edge = range.start_pt();
  } else if (same_point(position, edge()->end_pos())) {
    position = edge()->end_pos();
    on_edge = range.end_pt();
  }

  // The new contact divides an existing stretch, so both its sides take what holds after the
  // earlier neighbour or, failing that, before the later one.
  edge_containment info;
  if (before) {
    info = as_edge_contact(before)->just_after;
  } else if (after) {
    info = as_edge_contact(after)->just_before;
  }
  edge_containment info_before = info, info_after = info;
  info_before.param = info_after.param = on_edge;
  // A closed edge has one vertex for both ends, and the tests above settle on the start. With a
  // range of 0 to 6.28, one side must still read 6.28: the side before the contact if the spring
  // runs with the edge, the side after it if against.
  if (crv()->periodic() && edge()->start() == edge()->end() && at_start) {
    (direction == edge_runs_against ? info_after : info_before).param = range.end_pt();
  }
  blend_int* const contact =
      adopt(std::make_unique<blend_int_edge>(this, position, t, nullptr, info_before, info_after));
  // If link_int answers with another contact, that one is returned in place of the new one.
  blend_int* const existing = link_int(contact);
  return existing ? existing : contact;
}

void support_edge::attach_global_ints(COEDGE* sheet_coedge, VERTEX* sheet_vertex, FACE* sheet_face) {
  if (sheet_vertex) {
    blend_int_edge const* contact = as_edge_contact(first_int());
    bl_set_efint(sheet_vertex->position(), sheet_face, edge()->coedge(), contact->just_before.param,
                 sheet_face->geometry()->equation().param(sheet_vertex->position()), curve_unknown, curve_unknown);
    return;
  }

  COEDGE const* inner = interior_coed();
  ATT_BL_SEG const* segment = find_seg_attrib(sheet_coedge);
  if (!inner || !segment) return;
  blend_int_edge const* start = as_edge_contact(segment->start());
  blend_int_edge const* end = as_edge_contact(segment->end());
  // The side that faces into the segment is read, and `reversed` swaps which side that is. The
  // choice matters at the seam of a closed edge, where make_int gives the two sides different
  // parameters.
  double from = by_sense_of(inner, (reversed ? start->just_before : start->just_after).param);
  double to = by_sense_of(inner, (reversed ? end->just_after : end->just_before).param);
  bool const closed = sheet_coedge->start() == sheet_coedge->end();
  // The range must rise. With a period of 6.28, a segment from 5 to 1 becomes 5 to 7.28, and a
  // closed one whose ends coincide becomes a full turn instead of an empty range.
  if (double const period = crv()->param_period(); period > 0.0) {
    while (from > to || (closed && to - from < QELresnor)) to += period;
  }
  QELinterval const range(from, to);

  std::unique_ptr<curve> path = inner->oriented_curve();
  if (!closed) path->limit(range);
  auto line =
      std::make_unique<surf_surf_int>(std::move(path), nullptr, spring_terminator(sheet_coedge, at_start, sheet_face),
                                      spring_terminator(sheet_coedge, at_end, sheet_face));
  line->start_param = from;
  line->end_param = to;
  set_spring_relations(*line, segment->convexity(), false);
  if (sheet_coedge->geometry()) {
    line->pcur1 = sheet_coedge->geometry()->trans_pcurve();
    // The sheet's pcurve takes the parameters of the line, from `from` to `to`, so that equal
    // parameters mean equal places.
    line->pcur1->reparam(from, to);
  }
  if (inner->geometry()) {
    line->pcur2 = inner->geometry()->trans_pcurve();
    if (!closed) cut_to(*line->pcur2, range);
  }
  bl_add_faceint(sheet_face, inner->face(), std::move(line));
  if (inner->partner()) bl_add_faceint(sheet_face, inner->partner()->face(), nullptr);
}

blend_int* support_vertex::make_int(double t) {
  blend_int* before = nullptr;
  blend_int* after = nullptr;
  if (blend_int* found = lookup(t, before, after)) return found;
  // With no neighbour on either side the blend counts as inside, and both sides of the new contact
  // agree.
  bl_containment const there = before ? before->after() : after ? after->before() : bl_cont_in;
  blend_int* const contact = adopt(std::make_unique<blend_int_vertex>(this, there, there, t, nullptr));
  blend_int* const existing = link_int(contact);
  return existing ? existing : contact;
}

}  // namespace qel
