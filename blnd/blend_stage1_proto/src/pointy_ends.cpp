/*
 * Ties up the ends of a blend that runs out at a vertex of its edge, once on the contacts and once
 * on the topology. For the contacts, it looks for an end of the edge that lies on the blend
 * surface, moves the contact each spring has there exactly onto it and drops those beyond. For the
 * proto body, it looks for cross edges that are tiny beside the radius and, if the faces around
 * the vertex are tangent, puts one tolerant vertex in place of each.
 */
#include "blnd/blend_stage1_proto/src/pointy_ends.hpp"

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// A cross edge is negligible below this fraction of the radius.
constexpr double negligible_fraction = 0.01;
// Faces count as tangent to within about five degrees.
constexpr double tangent_cosine = 0.996;
constexpr double tolerance_margin = 1.01;

// Changes nothing if the support has no contact at the tip. At the far end the contacts after the
// tip go, at the near end those before it.
void snap_to_pointy_end(support_face& support, QELposition const& tip, double v, bool at_far_end) {
  blend_int* contact = support.first_int();
  while (contact && !same_point(contact->point(), tip)) contact = contact->next();
  if (!contact) return;

  face_face_int& record = as_face_contact(contact)->ffi();
  record.int_point = tip;
  record.param = v;
  // The side towards the blend keeps cont_on, so a spring that runs along a boundary is still
  // known to do so; otherwise it becomes cont_in.
  containment& within = at_far_end ? record.before : record.after;
  if (within != cont_on) within = cont_in;
  (at_far_end ? record.after : record.before) = cont_out;
  while (blend_int* beyond = at_far_end ? contact->next() : contact->prev()) support.remove_int(beyond);
}

// Whether the supports, and the faces next to them round the vertex, are all tangent there.
bool tangent_all_round(ATTRIB_CONST_ROUND* round, VERTEX const* vertex) {
  auto const equation = [](FACE const* face) { return &face->geometry()->equation(); };
  QELunit_vector const normal = equation(round->right_face())->point_normal(vertex->position());
  auto const tangent = [&](FACE const* face) {
    // The absolute value lets faces count as tangent even if their normals point opposite ways.
    return std::fabs(dot(normal, equation(face)->point_normal(vertex->position()))) > tangent_cosine;
  };
  COEDGE const* own = round->blended_edge()->coedge();
  if (!own->partner() || !tangent(round->left_face())) return false;
  bool const at_start = own->start() == vertex;
  // These are the coedges across the other edges that meet the blended edge at the vertex, one
  // beside each support. A free edge there has no partner, and the answer is then false.
  COEDGE const* first = (at_start ? own->previous() : own->next())->partner();
  COEDGE const* second = (at_start ? own->partner()->next() : own->partner()->previous())->partner();
  return first && second && tangent(first->face()) && tangent(second->face());
}

// Takes the coedge out of its loop and makes its two neighbours meet at the vertex. The coedge
// keeps its own links, which collapse_into still reads afterwards.
void bridge_over(COEDGE const* coedge, VERTEX* vertex) {
  COEDGE* before = coedge->previous();
  COEDGE* after = coedge->next();
  if (coedge->loop()->start() == coedge) coedge->loop()->set_start(before);
  before->sense() == FORWARD ? before->edge()->set_end(vertex) : before->edge()->set_start(vertex);
  after->sense() == FORWARD ? after->edge()->set_start(vertex) : after->edge()->set_end(vertex);
  before->set_next(after);
  after->set_previous(before);
}

// The cross edge closes a blend face that tapers to a point. It shrinks to one vertex, at which the springs then meet:
//
//     spring --- start                      spring ---.
//                  | cross edge    becomes             vertex
//     spring ---- end                       spring ---'
void collapse_into(COEDGE* cross_coedge, VERTEX* vertex) {
  EDGE* edge = cross_coedge->edge();
  VERTEX* start = cross_coedge->start();
  VERTEX* end = cross_coedge->end();
  // The ring is gathered first, since every coedge of the edge must be bridged over before one of
  // them is lost.
  std::vector<COEDGE*> const ring = coedges_of(edge);
  for (COEDGE const* coedge : ring) bridge_over(coedge, vertex);
  vertex->set_edge(cross_coedge->next()->edge());

  // A closed cross edge has a single vertex, which must be neither merged with itself nor lost
  // twice.
  if (end != start) merge_attrib(start, end);
  merge_attrib(vertex, start);
  for (COEDGE* coedge : ring) coedge->lose();
  edge->lose();
  if (end != start) end->lose();
  start->lose();
}

void collapse_if_negligible(COEDGE* cross_coedge, ATTRIB_CONST_ROUND* round) {
  double const limit = negligible_fraction * round->radius();
  QELposition const start = cross_coedge->start()->position();
  QELposition const end = cross_coedge->end()->position();
  // A coedge that is alone in its loop has no neighbours to join, so it stays.
  if (!same_point(start, end, limit) || cross_coedge->next() == cross_coedge) return;

  EDGE const* edge = round->blended_edge();
  VERTEX const* tip = distance(end, edge->start_pos()) <= distance(end, edge->end_pos()) ? edge->start() : edge->end();
  // Both ends must lie within the limit of the tip, as the new vertex has to cover them. With
  // radius 10 the limit is 0.1; a gap of 0.04 and a tip tolerance of 0.01 give the vertex a
  // tolerance of 0.0404.
  double const gap = std::max(distance(start, tip->position()), distance(end, tip->position()));
  if (gap >= limit || !tangent_all_round(round, tip)) return;
  collapse_into(cross_coedge,
                new TVERTEX(new APOINT(tip->position()), tolerance_margin * std::max(gap, tip->get_tolerance())));
}

// The springs of a round between planes are lines that go on beyond the apex, where there is no ball.
void end_at_apex(EDGE const& edge, support_face& left, support_face& right, cone const& blend_surface) {
  // A cylinder has no apex at which the springs could meet.
  if (blend_surface.cylinder()) return;
  QELposition const apex = blend_surface.get_apex();
  bool const starts_there = same_point(apex, edge.start_pos());
  if (!starts_there && !same_point(apex, edge.end_pos())) return;
  QELposition const other_end = starts_there ? edge.end_pos() : edge.start_pos();
  for (support_face* support : {&left, &right}) {
    curve const* const spring = support->point_curve->cur();
    if (!spring || !is_straight(spring)) continue;
    double const t = spring->foot_param(apex);
    // The apex is at the far end of a spring if its parameter there exceeds that at the other end
    // of the edge, whichever way the line runs.
    snap_to_pointy_end(*support, apex, t, t > spring->foot_param(other_end));
  }
}

}  // namespace

void clean_up_pointy_end_intercepts(EDGE const* edge, support_face* left, support_face* right,
                                    ffblend_geom const* geom) {
  if (!edge) return;
  surface const& blend_surface = *geom->blend_surf;
  if (SUR_is_cone(blend_surface)) return end_at_apex(*edge, *left, *right, as<cone>(blend_surface));
  // Only on a spline is v the parameter of the springs.
  if (!blend_surface.parametric() || blend_surface.closed_v()) return;
  for (QELposition const& tip : {edge->start_pos(), edge->end_pos()}) {
    surface_foot const foot = blend_surface.find_foot(tip);
    // The foot is the nearest place on the surface, so a tip away from its foot is not a pointy
    // end.
    if (!same_point(foot.point, tip)) continue;
    // With v from 0 to 10, a tip at 9.8 is at the far end and one at 0.1 at the near end.
    bool const at_far_end = foot.uv.v >= blend_surface.param_range_v().mid_pt();
    snap_to_pointy_end(*left, tip, foot.uv.v, at_far_end);
    snap_to_pointy_end(*right, tip, foot.uv.v, at_far_end);
  }
}

void make_tolerant_pointy_ends(BODY* proto_body, ATTRIB_BLEND* att) {
  auto* round = entity_cast<ATTRIB_CONST_ROUND>(att);
  if (!round || !round->blended_edge()) return;
  for (FACE const* face : faces_of(proto_body)) {
    if (!face->loop() || !find_seg_attrib(face->loop()->start())) continue;
    for (COEDGE* coedge : coedges_of(face->loop())) {
      // A collapse loses all coedges of its edge, so a later one in this same loop may already be
      // gone.
      if (!coedge->is_lost() && runs_across(find_seg_attrib(coedge))) collapse_if_negligible(coedge, round);
    }
  }
}

}  // namespace qel
