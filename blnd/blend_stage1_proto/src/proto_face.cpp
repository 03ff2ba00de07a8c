/*
 * Builds the sheet body whose single proto face stands for a blend between its supports. The
 * contacts along each spring are walked in order and cut into edges, and each passage from one
 * support to the next becomes a cross edge, a shared corner or a break between rings. The edges
 * are strung on a slit, a loop that goes out along forward coedges and back along their partners;
 * when it returns to its start it is cut into two rings. Segment and cap attributes are attached
 * on the way, and the surface is set last.
 */
#include "blnd/blend_stage1_proto/proto_face.hpp"

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/proto_cross_curves.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

namespace {

// Every support needs a contact. Where some have just one, at least one of those lone contacts
// must be marked.
bool has_enough_contacts(support_entity const* supports) {
  bool any_alone = false;
  bool any_marked = false;
  for (support_entity const* support = supports; support; support = support->next()) {
    blend_int const* first = support->first_int();
    if (!first) return false;
    if (first->next()) continue;
    any_alone = true;
    any_marked = any_marked || first->marked();
  }
  return !any_alone || any_marked;
}

// A closed blend edge may be linked to itself, which does not count as a neighbour.
bool has_neighbour(blend_edge const* edge) {
  return edge && ((edge->next && edge->next != edge) || (edge->prev && edge->prev != edge));
}

bool periodic_on_face(support_entity const* support) {
  return support && is_FACE(support->entity) && support->point_curve->cur() && support->point_curve->periodic();
}

// Lists the contacts once more, a period on, until they reach `limit`.
void repeat_contacts(support_entity& support, double period, double limit) {
  // The list is taken before any repeat is added, so that repeats are not repeated in turn. It
  // must not be empty, as its first contact is skipped.
  std::vector<blend_int*> const contacts = support.contacts();
  for (blend_int const* contact : std::span(contacts).subspan(1)) {
    std::unique_ptr<blend_int> repeat = contact->copy();
    repeat->set_param(contact->param() + period);
    support.add_int(std::move(repeat));
    if (contact->param() + period >= limit - QELresnor) return;
  }
}

// One blend among several needs no ring: the longest stretch that lies outside both faces is left out.
void open_periodic_springs(support_entity* first, support_entity* second, bl_point_curve* spine) {
  double middle = 0.0;
  QELinterval outside;
  if (!suggest_prop_param(first, second, false, middle, outside) || outside.empty() || !outside.finite()) return;

  QELinterval const turn = first->point_curve->param_range();
  // What is kept starts where the gap ends. With a turn of 0 to 10 and a gap of 2 to 5, it runs
  // from 5 to 12.
  double const start = map_param_into_interval(turn, outside.end_pt());
  double const end = start + turn.length() - outside.length();
  for (support_entity* support : {first, second}) {
    support->request_int(start);
    // Past the end of the turn there are no contacts yet, so in that example those up to 12 are
    // repeated a period on before the springs are trimmed.
    if (end > turn.end_pt()) repeat_contacts(*support, turn.length(), end);
    support->request_int(end);
    support->trim_interferences(start, false);
    support->trim_interferences(end, true);
    support->point_curve->cur()->limit({start, end});
  }
  // The spine must cover the same stretch as the springs, whose parameters it shares.
  if (spine && spine->cur() && spine->cur()->periodic()) spine->cur()->limit({start, end});
}

// Tells whether a spring edge that began at the first contact has to stop at the second. Backward
// means that the contacts are walked by falling parameter, which swaps the sides before and after.
bool ends_spring_edge(blend_int const* from, blend_int const* contact, bool backward) {
  if (!(backward ? contact->prev() : contact->next()) || contact->is_split_pt()) return true;
  if (!contact->boundary()) return false;
  if (contact->global_change()) return true;

  bl_containment const before = contact->global_before();
  bl_containment const after = contact->global_after();
  if (springs_split_where_they_meet_or_leave_the_boundary())
    return contact->interior_boundary() || before != bl_cont_on || after != bl_cont_on;

  // What is left after this lies on the boundary on at least one side, and inside or on it on the
  // other.
  if (!in_or_on(before) || !in_or_on(after) || (before == bl_cont_in && after == bl_cont_in)) return true;
  // The edge leaves its first contact along the boundary and reaches this one along it too.
  bool const along_boundary = (backward ? from->global_before() : from->global_after()) == bl_cont_on &&
                              (backward ? after : before) == bl_cont_on;
  COEDGE const* coedge = along_boundary && springs_along_a_closed_edge_split_at_its_vertex()
                             ? contact->sequence_coed(entering_side)
                             : nullptr;
  // One vertex at both ends marks a closed edge, and the spring is split there.
  return coedge && coedge->start() == coedge->end();
}

double entity_tolerance(ENTITY const* entity) {
  if (auto const* vertex = entity_cast<VERTEX>(entity)) return vertex->get_tolerance();
  if (auto const* edge = entity_cast<EDGE>(entity)) return edge->get_tolerance();
  if (auto const* coedge = entity_cast<COEDGE>(entity)) return coedge->get_tolerance();
  return 0.0;
}

// Zero unless the version option is on, and then a contact on nothing tolerant still gives zero.
double contact_tolerance(blend_int const* contact) {
  return sheet_vertices_are_as_tolerant_as_contacts() ? entity_tolerance(contact->tolerant()) : 0.0;
}

VERTEX* make_vertex(blend_int const* contact, bool tolerant) {
  auto* point = new APOINT(contact->point());
  VERTEX* vertex = tolerant ? new TVERTEX(point, get_imprint_tolerance(contact, nullptr)) : new VERTEX(point);
  // A vertex at a boundary, a split point or an end of the spring also records the lateral face
  // for the capping.
  if (!is_clear_of_boundary(contact)) add_vertex_cap_att(vertex, contact->support());
  return vertex;
}

// Lays the boundary out edge by edge as a slit, which is cut into two rings whenever it comes back to its start.
class boundary_builder {
 public:
  boundary_builder(FACE* face, surface const& blend_surface, bl_convexity convexity)
      : face_(face), parametric_(blend_surface.parametric()), convexity_(convexity) {}

  // Follows the support's own direction, so the last contact must be reachable from the first that
  // way. If the two are the same contact no edge is added.
  void add_spring(support_entity const* support, spring_stretch stretch) {
    if (!support->point_curve->cur() && !support->point_curve->closed()) return;
    bool const backward = support->reversed;
    auto const step = [backward](blend_int const* contact) { return backward ? contact->prev() : contact->next(); };
    blend_int* from = stretch.first;
    for (blend_int* to = from; to != stretch.last;) {
      to = step(to);
      // Each edge starts at the contact where the one before it ended, which leaves no gaps in the
      // spring.
      if (to == stretch.last || ends_spring_edge(from, to, backward)) add_spring_edge(std::exchange(from, to), to);
    }
  }

  // From where the boundary leaves one support to where it comes to the next.
  void cross_over(support_entity const* support, blend_int* from, support_entity const* next, blend_int* to) {
    // Springs that meet need no edge between them. Two closed springs that stay apart get none
    // either: each closes into rings of its own.
    bool const apart = distance(from->point(), to->point()) > QELresabs;
    bool const rings = support->point_curve->closed() && next->point_curve->closed();
    if (!apart) {
      mark_pointy_corner(from);
    } else if (!rings) {
      add_cross_edge(from, to);
    }
    if ((apart && rings) || !support->next()) close_loop();
  }

 private:
  void add_edge(VERTEX* start, VERTEX* end, curve const* cur, bool negate) {
    // A new loop is begun for the first edge of the boundary and again after each closed ring.
    if (!last_) add_loop(face_, loop_ = new LOOP);
    last_ = build_edge(start, end, cur, negate, last_, loop_);
    if (!first_) first_ = last_;
  }

  VERTEX* first_vertex_near(blend_int const* contact, double gap) const {
    return first_ && same_point(first_->start()->position(), contact->point(), gap) ? first_->start() : nullptr;
  }

  // True on the later edges of an open spring with which the boundary began.
  bool returns_to_own_start(blend_int const* from, support_entity const* support) const {
    if (!first_ || support->point_curve->closed()) return false;
    blend_int const* first = segment_kinds::segment_of(first_)->start();
    return first->support() == support && first != from;
  }

  void add_spring_edge(blend_int* from, blend_int* to) {
    support_entity const* support = from->support();
    VERTEX* start = last_ ? last_->end() : make_vertex(from, contact_tolerance(from) > QELresabs);
    double const end_tolerance = contact_tolerance(to);
    // Tolerant vertices may overlap before their points coincide, so the tolerances of both ends
    // widen the gap.
    double const gap = std::max(QELresabs, start->get_tolerance() + end_tolerance);
    // An open spring may come back to where it began. Its two ends are cut apart later, so they share no vertex.
    VERTEX* end = returns_to_own_start(from, support) ? nullptr : first_vertex_near(to, gap);
    // Failing the first vertex of the boundary, an edge that comes back to its own start reuses
    // that vertex and is closed.
    if (!end) end = same_point(from->point(), to->point(), gap) ? start : make_vertex(to, end_tolerance > QELresabs);
    add_edge(start, end, support->point_curve->cur(), support->reversed);

    auto const* segment = new ATT_BL_SEG(last_, from, to, convexity_);
    bool const name_end = start == end && rings_are_named_for_the_contact_that_closes_them() && !from->change();
    // Only the start vertex is tagged here. The vertex at the end is tagged as the start of the
    // next edge, or when the boundary crosses over to the next support.
    new ATT_BL_SEG(start, name_end ? to : from, nullptr, convexity_);
    // Outside the support the cap attribute names no lateral face.
    new ATT_CAP_INFO(last_->partner(), segment->outside() ? nullptr : support->lateral_face(), /*univex=*/false,
                     /*external=*/true);
    if (parametric_ && support->point_curve->cur()) add_spring_pcurve(support);
  }

  void add_spring_pcurve(support_entity const* support) {
    CURVE* geometry = last_->edge()->geometry();
    if (is_INTCURVE(geometry)) {
      last_->set_geometry(new PCURVE(geometry, 1));
    } else if (std::unique_ptr<pcurve> const image = support->point_curve->pp_pcur().pcur()) {
      // The edge's curve was negated for a reversed support, so its image in the surface has to be
      // as well.
      if (support->reversed) image->negate();
      last_->set_geometry(new PCURVE(*image));
    }
  }

  // The edge has no curve at this point. Its start vertex is tagged for the support being left;
  // the end vertex is tagged by the next spring that starts there.
  void add_cross_edge(blend_int* from, blend_int* to) {
    VERTEX* start = last_ ? last_->end() : make_vertex(from, false);
    VERTEX* end = first_vertex_near(to, QELresabs);
    add_edge(start, end ? end : make_vertex(to, false), nullptr, false);
    new ATT_BL_SEG(last_, from, to, convexity_);
    if (!vertices_refer_to_each_support_once() || !find_seg_attrib(start, from->support())) {
      new ATT_BL_SEG(start, from, nullptr, convexity_);
    }
    new ATT_CAP_INFO(last_->partner(), nullptr, /*univex=*/false, /*external=*/true);
  }

  // The corner already carries an edge of the spring that ends here, so it needs only a segment
  // for the last contact. If nothing has been built yet there is no vertex to mark.
  void mark_pointy_corner(blend_int* contact) {
    if (!last_) return;
    new ATT_BL_SEG(last_->end(), contact, nullptr, convexity_);
    bl_point_curve const& spring = *contact->support()->point_curve;
    if (spring.cur() && spring.closed()) cap_make_reachable(last_->end(), last_->edge());
  }

  void close_loop() {
    // A boundary that is not back at its first vertex stays a slit, and later edges carry on from
    // it.
    if (!last_ || last_->end() != first_->start()) return;
    cap_link(last_, first_);
    cap_link(first_->partner(), last_->partner());
    cap_split_face(last_, last_->partner(), false);
    // The boundary may have passed its first vertex on the way, which then has a fan on either side.
    for (COEDGE const* coedge : ring_of(first_)) cap_make_reachable(coedge->start(), coedge->edge());
    // The next edge then begins a ring of its own.
    first_ = last_ = nullptr;
  }

  FACE* face_;
  bool parametric_;
  bl_convexity convexity_;
  LOOP* loop_ = nullptr;
  COEDGE* first_ = nullptr;
  COEDGE* last_ = nullptr;
};

// Such a spring ends where it starts, but its curve does not run on smoothly past that point with
// a period.
bool closed_with_seam(support_entity const* support) {
  return support->point_curve->closed() && !support->point_curve->periodic();
}

bl_ed_convexity edge_convexity_of(bl_convexity convexity) {
  return convexity == bl_convex ? bl_ed_convex : convexity == bl_concave ? bl_ed_concave : bl_ed_undefined;
}

}  // namespace

bool is_clear_of_boundary(blend_int const* contact) {
  return contact->prev() && contact->next() && !contact->boundary() && !contact->is_split_pt();
}

FACE* make_proto_blend_face(support_entity* supports, surface const& blend_surface, bl_convexity convexity,
                            bl_point_curve* spine, int blend_type, blend_edge const* edge,
                            std::span<spring_stretch const> stretches) {
  auto* face = new FACE;
  auto* body = new BODY(new LUMP(new SHELL(face)));
  // With too few contacts the face comes back bare, without loops, surface or attributes.
  if (!has_enough_contacts(supports)) return face;
  if (closed_springs_open_beside_a_neighbour() && has_neighbour(edge) && periodic_on_face(supports) &&
      periodic_on_face(supports->next())) {
    // This must come before the boundary is laid out, as it changes the first and last contacts of
    // the springs.
    open_periodic_springs(supports, supports->next(), spine);
  }

  boundary_builder boundary(face, blend_surface, convexity);
  auto const stretch_of = [&](support_entity const* support) -> spring_stretch {
    // Given stretches replace the full springs: the first entry is for the first support and the
    // second for any other. Without them a spring runs from its first contact to its last in its
    // own direction.
    if (!stretches.empty()) return stretches[support == supports ? 0 : 1];
    return {support->first_int(support->reversed), support->last_int(support->reversed)};
  };
  for (support_entity const* support = supports; support; support = support->next()) {
    // After the last support the boundary returns to the first.
    support_entity const* const next = support->next() ? support->next() : supports;
    boundary.add_spring(support, stretch_of(support));
    boundary.cross_over(support, stretch_of(support).last, next, stretch_of(next).first);
  }
  for (support_entity* support = supports; support->next(); support = support->next()) {
    if (!closed_with_seam(support) || !closed_with_seam(support->next())) continue;
    double t = 0.0;
    // Two closed springs with seams leave separate rings, which a prop at the start of the range
    // joins. It gets no curve here, and the result is ignored because a prop may not be needed.
    add_prop_to_face(body, support, support->next(), blend_surface, spine, blend_type, convexity == bl_convex,
                     /*at_start=*/true, t, /*with_curve=*/false);
  }

  face->set_geometry(make_surface(blend_surface));
  new ATTRIB_EXPBLEND(face, supports->blend, edge_convexity_of(convexity));
  return face;
}

// Inserts the new pair at the tip of the slit. After two edges the loop reads forward 1, forward
// 2, back 2, back 1, so the outward side can always be extended from the last forward coedge.
COEDGE* build_edge(VERTEX* start, VERTEX* end, curve const* cur, bool negate, COEDGE* previous, LOOP* loop) {
  // The copy is negated, so the spring's own curve keeps its direction.
  CURVE* geometry = !cur ? nullptr : negate ? make_curve(cur->make_copy()->negate()) : make_curve(*cur);
  auto* edge = new EDGE(start, end, geometry);
  auto* forward = new COEDGE(edge, FORWARD);
  auto* back = new COEDGE(edge, REVERSED);
  cap_link(forward, back);
  // This reads the link from the previous coedge to its return side, which the next line
  // overwrites.
  cap_link(back, previous ? previous->next() : forward);
  if (previous) cap_link(previous, forward);
  forward->set_loop(loop);
  back->set_loop(loop);
  loop->set_start(forward);
  return forward;
}

void add_vertex_cap_att(VERTEX* vertex, support_entity const* support) {
  // A vertex keeps its first cap attribute, even if another support comes to it later.
  if (!find_cap_att(vertex)) new ATT_CAP_INFO(vertex, support->lateral_face());
}

// Without an entity, the one recorded on the contact counts. If that is neither a tolerant vertex
// nor on a tolerant edge, the result is the plain QELresabs.
double get_imprint_tolerance(blend_int const* contact, ENTITY const* entity) {
  if (!entity) entity = contact->tolerant();
  if (auto const* vertex = entity_cast<TVERTEX>(entity)) return vertex->get_tolerance();
  if (auto const* coedge = entity_cast<TCOEDGE>(entity)) entity = coedge->edge();
  auto const* edge = entity_cast<TEDGE>(entity);
  if (!edge) return QELresabs;
  double const tolerance = edge->get_tolerance();
  // An edge that bounds one face only has no second face to meet, so its own tolerance will do.
  if (edge->coedge() && !edge->coedge()->partner()) return tolerance;

  // The vertex must reach the line in which the two faces really meet.
  pt_cvty_info const convexity = compute_mid_pt_cvty_info(edge, true);
  if (convexity.instantiate() & cvty_tangent) return 2.0 * tolerance;
  double angle = std::fabs(orvo_asin(convexity.angle()));
  if (angle < QEL_HALF_PI) angle += QEL_HALF_PI;
  // The ratio equals twice the sine of half the angle, which here runs from 90 degrees to just
  // under 180, so the factor lies between about 1.41 and 2. An arcsine of 30 degrees becomes 120,
  // and a tolerance of 0.01 grows to about 0.0173.
  return tolerance * std::sin(angle) / std::sin(0.5 * (QEL_PI - angle));
}

}  // namespace qel
