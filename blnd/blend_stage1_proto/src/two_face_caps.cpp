/*
 * Moves the point where one spring leaves its support face, so that both springs leave together at
 * an end that stops against two faces. Each contact of a spring holds a record of what the spring
 * does there and which boundary coedge it meets; the code finds the contact where the
 * longer-lasting spring leaves, matches it across the spine to the other support, and rewrites the
 * matching record. The proto face's spring edge is then split at that point, and a two-face end
 * cap is noted on a blend edge. That note also carries state between calls: a later call for the
 * neighbouring edge reads it and finishes the end from there.
 */
#include "blnd/blend_stage1_proto/src/two_face_caps.hpp"

#include <algorithm>
#include <optional>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_proto/degenerate_faces.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/curve_curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

// What the spring does at a contact, by rising parameter.
enum class crossing { neutral, entry, exit };

// The record holds the state on both sides of the contact, so an entry is out then in, an exit in
// then out, and a neutral contact in on both sides. Both fields are overwritten.
void set_crossing(face_face_int& record, crossing kind) {
  record.before = kind == crossing::entry ? cont_out : cont_in;
  record.after = kind == crossing::exit ? cont_out : cont_in;
}

bool is_crossing(face_face_int const& record, crossing kind) {
  return record.before == (kind == crossing::entry ? cont_out : cont_in) &&
         record.after == (kind == crossing::exit ? cont_out : cont_in);
}

face_face_int& record_of(blend_int* contact) { return as_face_contact(contact)->ffi(); }

// Entering and leaving by one and the same coedge means that the contact lies within an edge. A
// contact at a vertex, with two different coedges, or one off the boundary, with none, fails the
// test.
bool inside(face_face_int const& record, EDGE const* edge) {
  return record.entering && record.entering == record.leaving && record.entering->edge() == edge;
}

// Gives the first contact by rising parameter that passes, or with `last` the last one, as the
// walk then starts from the other end. Null if none passes.
template <class Test>
blend_int* find_contact(support_face const* support, Test test, bool last = false) {
  for (blend_int* contact = support->first_int(last); contact; contact = last ? contact->prev() : contact->next()) {
    if (test(record_of(contact))) return contact;
  }
  return nullptr;
}

blend_int* contact_inside(support_face const* support, EDGE const* edge) {
  return find_contact(support, [edge](face_face_int const& record) { return inside(record, edge); });
}

// Copies only the boundary coedge and its parameter. The target keeps its own point and spring
// parameter, so it counts as lying on an edge that its point need not touch.
void take_place_on_boundary(face_face_int const& source, face_face_int& target) {
  target.entering = target.leaving = source.leaving;
  target.entering_param = target.leaving_param = source.leaving_param;
}

// The one contact takes the other's place on the boundary.
void move_crossing(blend_int* from, blend_int* to) {
  take_place_on_boundary(record_of(from), record_of(to));
  // Where both are the same contact there is nothing to clear, and clearing it would wipe out the
  // crossing that leave_together has set just before.
  if (from != to) set_crossing(record_of(from), crossing::neutral);
}

std::vector<EDGE*> other_edges(VERTEX const* vertex, EDGE const* first, EDGE const* second = nullptr) {
  std::vector<EDGE*> edges = edges_around(vertex);
  std::erase_if(edges, [&](EDGE const* edge) { return edge == first || edge == second; });
  return edges;
}

EDGE* first_on_face(std::vector<EDGE*> const& edges, FACE const* face) {
  // An edge without a partner coedge is passed over, since no second face lies beyond it.
  auto const found =
      std::ranges::find_if(edges, [face](EDGE const* edge) { return edge->coedge(face) && edge->coedge()->partner(); });
  return found == edges.end() ? nullptr : *found;
}

void split_edge_at(EDGE* edge, QELposition const& position) {
  // A point at either end already has its vertex, and splitting there would leave an edge of no
  // length.
  if (!edge || same_point(position, edge->start_pos()) || same_point(position, edge->end_pos())) return;
  sg_split_edge_at_vertex(edge, new VERTEX(new APOINT(position)));
}

// Tests the unbounded surface beneath the face, so a vertex outside the face's loops still counts
// when it is on that surface.
bool lies_on(VERTEX const* vertex, FACE const* face) {
  return same_point(face->geometry()->equation().find_foot(vertex->position()).point, vertex->position());
}

// An edge of a support face, continued beyond one of its vertices.
class extended_edge {
 public:
  extended_edge(EDGE const* edge, VERTEX const* beyond, double reach, support_face* support)
      : edge_(edge), support_(support), path_(edge->oriented_curve()), range_(edge->param_range()) {
    // Turns a length into a parameter step by the edge's mean speed, and doubles it as a margin.
    // For an edge of length 10 over the range 0 to 5 and a reach of 3, this is 5 * 2 * 3 / 10 = 3,
    // so beyond the end vertex the range becomes 0 to 8.
    double const extra = range_.length() * 2.0 * reach / edge->length();
    range_ |= beyond == edge->start() ? range_.start_pt() - extra : range_.end_pt() + extra;
    // The curve may not stretch as far as asked, and the range must not go past what it reached. A
    // periodic curve has no such ends.
    if (QELinterval const reached = extend_curve(*path_, range_); reached.finite() && !path_->periodic()) {
      range_ &= reached;
    }
  }

  // In the hits, `param1` is on this extended edge and `param2` on the other curve; exit_at and
  // its callers depend on that order.
  curve_curve_list meet(curve const& other, QELinterval const& range) const {
    surface const& sf = support_->face()->geometry()->equation();
    return d3_cu_cu_on_sf_int(*path_, range_, nullptr, other, range, nullptr, sf,
                              sf.param_range(get_face_box(support_->face())));
  }
  curve_curve_list meet(EDGE const* other) const {
    return other->geometry() ? meet(other->geometry()->equation(), other->curve_range()) : nullptr;
  }

  face_face_int exit_at(curve_curve_int const& hit, double spring_param) const {
    face_face_int record;
    record.int_point = hit.int_point;
    record.param = spring_param;
    record.entering = record.leaving = edge_->coedge(support_->face());
    record.entering_param = record.leaving_param = hit.param1;
    set_crossing(record, crossing::exit);
    return record;
  }

  blend_int* add_exit(curve_curve_int const& hit, double spring_param) const {
    // The contact is looked up again by its parameter, so that the caller works on the one the
    // support now holds there.
    support_->add_int(support_->new_blend_int(exit_at(hit, spring_param), nullptr));
    return support_->lookup(spring_param);
  }

 private:
  EDGE const* edge_;
  support_face* support_;
  std::unique_ptr<curve> path_;
  QELinterval range_;
};

// The end of a sequence that this blend reaches, coming from a neighbour with which it shares one support face.
struct open_end {
  // The first four members are given when the end is made; find_end_edges fills in the rest, which
  // must not be used unless it returns true.
  blend_end end;
  blend_edge* neighbour;
  VERTEX* vertex;
  segend const* closed_section;  // At the other end; may be null.
  support_face* shared = nullptr;
  support_face* far = nullptr;
  EDGE* shared_edge = nullptr;  // The two that leave the vertex, along those faces.
  EDGE* far_edge = nullptr;
};

// Ends are those of the blend edge, and so counted along the sequence.
class two_face_capper {
 public:
  ffblend_geom const* geom;
  blend_edge* edge;
  support_face* left;
  support_face* right;
  bl_point_curve const* spine;
  segend const* start;
  segend const* end;
  FACE* proto_face;

  // The neighbour is the last of the sequence and so short that this blend runs past it.
  void cap_before_short_neighbour(blend_end end) const {
    blend_edge const* neighbour = edge->neighbour(end);
    ATTRIB_FFBLEND const* unbuilt = neighbour ? find_ffblend_attrib(neighbour->edge) : nullptr;
    // A neighbour that goes on to another edge, or that has its sheet faces already, is left
    // alone.
    if (!unbuilt || neighbour->neighbour(end) || unbuilt->n_sheet_faces() > 0) return;
    EDGE const* next = neighbour->edge;
    VERTEX const* vertex = edge->vertex(end);
    std::vector<EDGE*> const beyond = other_edges(next->other_vertex(vertex), next);
    std::vector<EDGE*> const third = other_edges(vertex, edge->edge, next);
    bool const shares_left = next->coedge(left->face()) != nullptr;
    // Both vertices of the neighbour must have exactly three edges, and the neighbour must border
    // just one of the two support faces. Otherwise it is not clear which spring runs on, or
    // against which edge.
    if (beyond.size() != 2 || third.size() != 1 || !next->coedge()->partner() ||
        shares_left == (next->coedge(right->face()) != nullptr)) {
      return;
    }
    support_face* shared = shares_left ? left : right;
    EDGE* cap_edge = first_on_face(beyond, shared->face());

    crossing const leaving = leaving_at(end);
    auto const leaves = [leaving](face_face_int const& record) { return is_crossing(record, leaving); };
    blend_int* early = find_contact(shared, leaves, true);
    blend_int* late = find_contact(shares_left ? right : left, leaves, true);
    // The shared spring must leave through the cap edge, the other through the third edge at the
    // near vertex, and the shared one must leave first. Along an exit, 4 on the shared side
    // against 6 on the other qualifies; for an entry the parameters fall towards the end, so it is
    // 6 against 4.
    if (!cap_edge || !early || !late || !inside(record_of(early), cap_edge) || !record_of(late).entering ||
        record_of(late).entering->edge() != third[0] ||
        (leaving == crossing::exit ? early->param() >= late->param() : early->param() <= late->param())) {
      return;
    }

    blend_int* match = find_matching_blend_int(late, shared, spine);
    EDGE* spring = match ? search_face_for_edge_containing_position(proto_face, match->point()) : nullptr;
    // By now the configuration has been recognised, so a missing match is an error. It is raised
    // before the cap is noted or any crossing moved.
    if (!spring) sys_error(BL_INTERNAL_ERR);
    edge->set_endcap(end, bl_endcap_two_face, cap_edge);
    move_crossing(early, match);
    // The match has only taken over the boundary place so far; what the spring does there is set
    // separately.
    set_crossing(record_of(match), leaving);
    split_edge_at(spring, match->point());
    if (ATTRIB_VBLEND* blend = find_vblend_attrib(vertex)) blend->suspend();
  }

  // Handles the open last end of a sequence, where the other end is closed against a neighbour.
  // The neighbour may be marked already, because cap_before_short_neighbour or neighbours_exit
  // noted a two-face cap on it; then the end is finished even if no earlier exit is found.
  // Unmarked, it goes ahead only if the neighbour's spring is found to have left through the
  // shared edge.
  void cap_open_end(blend_end which_end) const {
    blend_edge* neighbour = edge->neighbour(opposite(which_end));
    if (edge->neighbour(which_end) || !neighbour || edge->start_cond(which_end == at_end) != bl_end_open ||
        edge->start_cond(which_end == at_start) != bl_end_closed) {
      return;
    }
    // The section wanted is the one at the other end. If the spring exits here, rising parameters
    // lead to this end and the other section is `start`; if it enters here, it is `end`.
    open_end open{which_end, neighbour, edge->vertex(which_end), leaving_at(which_end) == crossing::exit ? start : end};
    bool const marked = neighbour->endcap(which_end) == bl_endcap_two_face;
    if ((!marked && !open.closed_section) || !find_end_edges(open, marked)) return;

    blend_int* existing = contact_inside(open.shared, open.shared_edge);
    if (!marked && (existing || already_continues(open))) return;
    // This is more than a query: on success it splits an edge of the neighbour's sheet and marks
    // the neighbour, so it must come after the tests that may give up.
    std::optional<face_face_int> const earlier = existing ? std::nullopt : neighbours_exit(open, marked);
    if (marked || earlier) leave_together(open, existing, earlier);
  }

 private:
  crossing leaving_at(blend_end end) const {
    // The blend edge's sense turns an end of the sequence into a direction of the spring. At
    // `at_end` a forward edge gives an exit and a reversed one an entry; at `at_start` it is the
    // other way round.
    return (end == at_end) == (edge->sense == FORWARD) ? crossing::exit : crossing::entry;
  }

  bool find_end_edges(open_end& open, bool marked) const {
    std::vector<EDGE*> edges = other_edges(open.vertex, edge->edge);
    if (marked) {
      // The neighbour's cap has already settled which edge ends the shared side, so no search is
      // made.
      open.shared_edge = entity_cast<EDGE>(open.neighbour->endcap_ent(open.end));
    } else {
      for (FACE const* face : faces_of(edge->edge)) {
        if (!open.shared_edge && open.neighbour->edge->coedge(face)) open.shared_edge = first_on_face(edges, face);
      }
    }
    std::erase(edges, open.shared_edge);
    // One edge must remain for the far side. With more, the vertex has too many edges for a cap of
    // two faces.
    if (!open.shared_edge || edges.size() != 1) return false;
    open.far_edge = edges[0];
    bool const shares_left = open.shared_edge->coedge(left->face()) != nullptr;
    open.shared = shares_left ? left : right;
    open.far = shares_left ? right : left;
    return open.shared_edge->coedge(open.shared->face()) && open.far_edge->coedge(open.far->face());
  }

  // Whether the shared spring is still on its face where the far one comes over from the neighbour.
  bool already_continues(open_end const& open) const {
    auto const open_curve = [](point_cur const& spring) { return spring.is_curve() && !spring.cur()->closed(); };
    if (!open_curve(geom->left_spring) || !open_curve(geom->right_spring)) return false;
    std::vector<EDGE*> const third = other_edges(edge->vertex(opposite(open.end)), edge->edge, open.neighbour->edge);
    if (third.size() != 1 || !third[0]->coedge()->partner() || third[0]->coedge(open.shared->face())) return false;
    blend_int* match = find_matching_blend_int(contact_inside(open.far, third[0]), open.shared, spine);
    // A neutral contact means that the shared spring is on its face both before and after this
    // point, so it needs no help.
    return match && is_crossing(record_of(match), crossing::neutral);
  }

  // The end of the closed section that lies on the shared face, or null.
  static VERTEX const* shared_corner(open_end const& open) {
    COEDGE const* cross = open.closed_section ? open.closed_section->cross_sh_coed : nullptr;
    if (!cross) return nullptr;
    if (lies_on(cross->start(), open.shared->face())) return cross->start();
    return lies_on(cross->end(), open.shared->face()) ? cross->end() : nullptr;
  }

  bool meets_own_spring(extended_edge const& boundary, VERTEX const* corner, FACE const* face) const {
    for (COEDGE const* leaving : coedges_of(proto_face->loop())) {
      // One of the two coedges at the corner is the spring and the other the cross section. They
      // are told apart by their far ends: the spring's is on the shared face too, while the
      // section's is expected to be off it.
      COEDGE const* arriving = leaving->previous();
      if (!same_point(leaving->start()->position(), corner->position()) || arriving->edge() == leaving->edge())
        continue;
      if (lies_on(arriving->start(), face)) return boundary.meet(arriving->edge()) != nullptr;
      if (lies_on(leaving->end(), face)) return boundary.meet(leaving->edge()) != nullptr;
      sys_error(BL_INTERNAL_ERR);
    }
    return false;
  }

  // The shared face's boundary is crossed by the neighbour's spring, before this blend has begun. That point is
  // not on this blend's spring, so it has no place among the support's contacts.
  std::optional<face_face_int> neighbours_exit(open_end const& open, bool marked) const {
    VERTEX const* corner = shared_corner(open);
    if (!corner) return std::nullopt;
    COEDGE const* cross = open.closed_section->cross_sh_coed;
    // The neighbour's spring joins the section at the corner, so it comes before the section if
    // the corner is its start and after it otherwise.
    EDGE const* spring = (corner == cross->start() ? cross->previous() : cross->next())->edge();
    if (!spring->geometry()) return std::nullopt;

    extended_edge const boundary(open.shared_edge, open.vertex,
                                 spring->length() + distance(open.vertex->position(), corner->position()), open.shared);
    curve_curve_list const hit = boundary.meet(spring);
    // Several hits would leave the exit in doubt. If this blend's own spring meets the boundary as
    // well, it has an exit of its own, unless the mark has already decided the matter.
    if (!hit || hit->next || (!marked && meets_own_spring(boundary, corner, open.shared->face()))) return std::nullopt;
    if (!cross->face()) return std::nullopt;
    split_edge_at(search_face_for_edge_containing_position(cross->face(), hit->int_point), hit->int_point);
    open.neighbour->set_endcap(open.end, bl_endcap_two_face, open.shared_edge);
    // The parameter given here belongs to the neighbour's spring; leave_together takes over only
    // the place on the boundary.
    return boundary.exit_at(*hit, hit->param2);
  }

  blend_int* far_contact(open_end const& open) const {
    auto const on_far_edge = [&](face_face_int const& record) {
      return record.leaving && record.leaving->edge() == open.far_edge;
    };
    if (blend_int* found = find_contact(open.far, on_far_edge)) return found;
    point_cur const& spring = geom->spring(open.far == left ? left_side : right_side);
    if (!spring.is_curve()) return nullptr;

    double reach = d3_large_value;
    for (blend_int const* contact : open.far->contacts()) {
      // The nearest contact tells how far the edge must be continued to come to the spring.
      reach = std::min(reach, distance(open.vertex->position(), contact->point()));
    }
    extended_edge const boundary(open.far_edge, open.vertex, reach, open.far);
    curve_curve_list const hit = boundary.meet(*spring.cur(), spring.range());
    if (hit && hit->next) sys_error(BL_INTERNAL_ERR);
    // The left spring's curve runs against the parameters of the support's contacts, so its sign
    // is turned: a hit at 3.5 becomes a contact at -3.5.
    return hit ? boundary.add_exit(*hit, open.far == left ? -hit->param2 : hit->param2) : nullptr;
  }

  // Makes the shared spring leave where the far one does. `existing`, which may be null, is where it left before;
  // failing that, `earlier` may say where the neighbour's spring left.
  void leave_together(open_end const& open, blend_int* existing, std::optional<face_face_int> const& earlier) const {
    blend_int* match = find_matching_blend_int(far_contact(open), open.shared, spine);
    EDGE* spring = match ? search_face_for_edge_containing_position(proto_face, match->point()) : nullptr;
    if (!spring) return;
    // This comes before move_crossing, which spares the crossing if `existing` is the match
    // itself.
    set_crossing(record_of(match), leaving_at(open.end));
    if (existing) move_crossing(existing, match);
    if (earlier) take_place_on_boundary(*earlier, record_of(match));

    if (open.closed_section) {
      VERTEX const* corner = shared_corner(open);
      if (!corner) sys_error(BL_INTERNAL_ERR);
      blend_int* beginning = find_contact(open.shared, [corner](face_face_int const& record) {
        return same_point(record.int_point, corner->position());
      });
      // Without an existing exit, the spring comes on to the face at the corner and leaves at the
      // match, so for a forward edge ending here the corner becomes an entry. With one, the spring
      // is on the face on both sides of the corner.
      if (beginning) set_crossing(record_of(beginning), existing ? crossing::neutral : leaving_at(opposite(open.end)));
    }
    split_edge_at(spring, match->point());
  }
};

}  // namespace

void modify_blface_for_twofacecap(ffblend_geom const* geom, blend_edge* edge, support_face* left, support_face* right,
                                  bl_point_curve const* spine, segend const* start, segend const* end,
                                  FACE* proto_face) {
  two_face_capper const capper{geom, edge, left, right, spine, start, end, proto_face};
  // At a given end at most one of the two steps can act, since the first needs a neighbour there
  // and the second needs none.
  for (blend_end const which_end : {at_start, at_end}) capper.cap_before_short_neighbour(which_end);
  for (blend_end const which_end : {at_start, at_end}) capper.cap_open_end(which_end);
}

}  // namespace qel
