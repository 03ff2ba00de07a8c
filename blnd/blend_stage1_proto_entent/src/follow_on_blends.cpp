/*
 * Starts follow-on blends at the cross edges where an entity-entity blend stops short.
 * tvx_create_new_attributes goes over the sheet faces and calls tvx_create_new_att for each open
 * cross segment. That finds what the ball rests on next at both ends of the section, drops the
 * attempt if a blend already began there or a neighbouring edge is provided for, and otherwise
 * copies the old attribute, gives it the new entities and an earmark, and adds it to the old one's
 * sequence. Throughout, the two sides are kept in the order of the old blend's support chain, not
 * in the order of the segment.
 */
#include "blnd/blend_stage1_proto_entent/follow_on_blends.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib_entent/switched_blends.hpp"
#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/end_supports.hpp"
#include "blnd/blend_stage1_proto_entent/cap_processing.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

// One end of a cross section, and what the ball goes on to rest on there.
struct going_on {
  blend_int* contact = nullptr;
  bl_ent_list* option = nullptr;
  blend_end segment_end = at_end;
  ENTITY* entity = nullptr;
  bl_par_info where;

  // The contact must be set by now, as its point and marker are read here.
  bl_earmark::section_end mark() const { return {entity, contact->point(), where, contact->marker()}; }
};
using section_sides = std::array<going_on, 2>;  // On the first and the second support.

// Whether the blend leaves the support at the section, which lies ahead of a spring that ends where the section starts.
bool runs_off(going_on const& side) {
  // On a support that is not reversed, the contact at the segment's start is rising, so the blend
  // made so far lies before it. If before() is not out and after() is out, the blend runs off. A
  // contact that is out on both sides does not count.
  blend_int const* contact = side.contact;
  bool const rising = contact->support()->reversed != (side.segment_end == at_start);
  bl_containment const made = rising ? contact->before() : contact->after();
  bl_containment const beyond = rising ? contact->after() : contact->before();
  return made != bl_cont_out && beyond == bl_cont_out;
}

// What comes next is taken from the option, or from the face or edge that is met when the blend
// runs off, or else it is the support it already has. With bl_new_technology on and no option, the
// support is kept even where the blend runs off.
void find_next_entity(going_on& side, double width) {
  blend_int* const contact = side.contact;
  if (bl_new_technology.on() && side.option) {
    side.entity = side.option->entity;
    side.where = side.option->par;
  } else if (!bl_new_technology.on() && runs_off(side)) {
    contact->intercepted(width, side.entity, side.where);
  } else {
    side.entity = contact->support()->entity;
    side.where = contact->support()->param(contact->point(), contact->param());
  }
}

// 1 if a blend that goes on from the segment runs with the sequence of the old one, and -1 if it runs against that.
int earmark_sense(ATT_BL_ENT_ENT* old, ATT_BL_SEG const* segment, going_on const& first) {
  // Without an edge in the sequence there is no direction to compare with, which 0 stands for.
  if (!old->parent_seq() || !old->parent_seq()->seq_edge) return 0;
  support_entity const* support =
      follow_on_blends_run_with_their_first_spring() ? segment->support() : first.contact->support();
  // With a seq_sense of 1, a support that is not reversed gives 1 and a reversed one gives -1.
  return support->reversed != (old->seq_sense() == 1) ? 1 : -1;
}

// The next edge of the sequence, beyond the section.
class neighbour_search {
 public:
  // The old blend must have a parent sequence, as it is read at once. Afterwards end_ is the end
  // of the old edge from which to go on.
  neighbour_search(ATT_BL_SEG const* segment, ATT_BL_ENT_ENT* old, section_sides const& sides)
      : edge_(old->parent_seq()->seq_edge), end_(segment->support() == old->support_chain() ? at_start : at_end) {
    for (int const i : {0, 1}) {
      faces_[i] = tvx_find_next_interior_support_at_end(sides[i].contact, edge_side_of_cross(sides[i].segment_end),
                                                        sides[i].option);
      edges_[i] = entity_cast<EDGE>(sides[i].contact->support()->entity);
    }
    // The supports keep their order also along edges that run the other way.
    if (!edge_ || old->seq_sense() == 0 || !balls_may_outgrow_the_faces_beside_some_edges()) return;
    // With sense 1 at the end of a FORWARD edge both sides of the comparison are true, and nothing
    // changes. On a REVERSED edge they differ, so the end is turned round and both pairs are
    // swapped with it; faces and edges must stay in step.
    if ((earmark_sense(old, segment, sides[0]) == 1) == ((end_ == at_end) == (edge_->sense == FORWARD))) return;
    end_ = opposite(end_);
    std::swap(faces_[0], faces_[1]);
    std::swap(edges_[0], edges_[1]);
  }

  // Makes the edge's own blend give way, and answers the edge. Null, and `taken`, if the edge is provided for: its own
  // blend is made or has yet to be tried, or has given way to another already.
  blend_edge* take_over(bool& taken) {
    taken = false;
    bool const against = edge_->sense == REVERSED;
    // From the start of a FORWARD edge the way leads to prev, from the start of a REVERSED one to
    // next.
    blend_edge* const next = (end_ == at_start) == against ? edge_->next : edge_->prev;
    // A sequence of one closed edge leads back to itself, which leaves nothing to take over.
    if (!next || next == edge_) return nullptr;
    bool const left_to_ball = is_left_to_chain_ball(next);
    if (!left_to_ball && (!faces_[0] || !faces_[1])) return nullptr;

    VERTEX const* vertex = end_ == at_start ? edge_->edge->start() : edge_->edge->end();
    ATTRIB_FFBLEND* const blend = find_ffblend_attrib(next->edge);
    // Two edges that run the same way meet end to start. If they do not, the left and right sides
    // of the next edge are exchanged.
    bool const flip = vertex != (end_ == at_start ? next->edge->end() : next->edge->start());
    COEDGE const* leaving = coedge_leaving(next->edge, vertex);
    FACE const* made = blend && leaving ? bl_find_blend_face_at_end(blend, leaving, NULL_REF, false) : nullptr;
    if (made) {
      support_entity *first = nullptr, *second = nullptr;
      if (!bl_find_blend_supports(made, first, second)) return nullptr;
      if (flip) std::swap(first, second);
      if (is_FACE(first->entity) && is_FACE(second->entity)) {
        // A face already made on the same two supports, in the same order, provides for the edge.
        // If it rests on other faces, the edge is not taken over either, but the follow-on may
        // still be made.
        taken = first->entity == faces_[0] && second->entity == faces_[1];
        return nullptr;
      }
    }

    COEDGE* const own_side = side_coedge(next->edge, flip ? right_side : left_side);
    if (!own_side || !own_side->partner()) return nullptr;
    // A ball that rests on a face needs that very face in the support set. If it rests on an edge,
    // one of the faces beside the edge will do. With neither known, the test fails.
    auto const rests_beside = [&](COEDGE* side, int i) {
      ENTITY_LIST const set = tvx_find_support_set(next, side);
      if (faces_[i]) return set.contains(faces_[i]);
      return edges_[i] &&
             std::ranges::any_of(faces_of(edges_[i]), [&](FACE const* face) { return set.contains(face); });
    };
    if (!rests_beside(own_side, 0) || !rests_beside(own_side->partner(), 1)) return nullptr;
    ATTRIB_FFBLEND const* own = find_ffblend_attrib(edge_->edge);
    // One ball makes the whole chain, whoever asked for its parts.
    bool const is_on_its_own = !blend || (own && own->identity() != blend->identity()) || blend->n_sheet_faces() > 0 ||
                               blend->attempt_count() == 0;
    taken = (is_on_its_own && !left_to_ball) || tvx_entity_entity_switched(next);
    if (taken) return nullptr;
    // The other blend is suspended after all the tests, so that the earlier returns leave it as it
    // was.
    blend->suspend();
    return next;
  }

 private:
  blend_edge* edge_;
  blend_end end_;
  FACE* faces_[2];
  EDGE const* edges_[2];
};

bl_end_condition end_condition(ATT_BL_ENT_ENT const* old, section_sides const& sides, blend_edge const* next) {
  bl_parent_seq_info const* parent = old->parent_seq();
  if (!parent) return bl_end_unknown;
  blend_edge const* edge = parent->seq_edge;
  // A sequence without an edge is closed just if its parent is both closed and rolls on.
  if (!edge) return parent->closed && parent->rolls_on ? bl_end_closed : bl_end_unknown;
  bool const adjacent = next && (next->next == edge || next->prev == edge);
  bool const on_faces = is_FACE(sides[0].entity) && is_FACE(sides[1].entity);
  if (follow_on_blends_end_as_their_edge_does() && adjacent && (on_faces || is_left_to_chain_ball(next))) {
    // The flag is true if the next edge follows this one. In a closed sequence of two edges it
    // both follows and precedes, and the flag is false.
    return next->start_cond_actual(next->prev == edge && next->next != edge);
  }
  // The blend before may end where its edge goes on into the next one. What the ball meets past that edge is not known.
  bl_earmark const* const before = old->earmark();
  bool const may_be_last = before && before->end_condition == bl_end_closed && !on_faces && edge->seq->last &&
                           follow_on_blends_on_edges_may_end_the_chain();
  if (before && !may_be_last) return before->end_condition;
  // Before the last edge of the sequence there is more to come, which gives closed; at the last
  // one nothing is known.
  return edge->seq->last ? bl_end_unknown : bl_end_closed;
}

// On a closed defining curve, a section at the seam is given the parameter from which the new blend goes on.
double earmark_param(ATT_BL_ENT_ENT const* old, section_sides const& sides) {
  double const t = sides[0].contact->param();
  auto const* variable = entity_cast<ATT_BL_VR>(old);
  if (!follow_on_blends_start_at_the_right_side_of_the_seam() || !variable || !variable->blend_surface()) return t;
  curve const* path = variable->def_curve();
  if (!variable->left_radius() || variable->left_radius()->type() != VAR_RAD_HOLDLINE || !path->periodic()) return t;
  QELinterval const range = path->param_range();
  double const reduced = reduce_to_range(range, path->param_period(), t);
  // With a range from 0 to 6.28, a reduced parameter of 0 gives 6.28, and one within QELresnor of
  // 6.28 gives 0. This holds if a contact lies on the defining curve; otherwise, and away from the
  // seam, the contact's own parameter is kept.
  bool const at_start = reduced < range.start_pt() + QELresnor;
  if (!at_start && reduced <= range.end_pt() - QELresnor) return t;
  for (going_on const& side : sides) {
    if (path->test_point_tol(side.contact->point())) return at_start ? range.end_pt() : range.start_pt();
  }
  return t;
}

// Entity and position must both agree, and in the same order of sides. A blend without an earmark
// matches nothing.
bool begins_at(ATT_BL_ENT_ENT const* blend, section_sides const& sides) {
  bl_earmark const* mark = blend->earmark();
  if (!mark) return false;
  auto const same = [](bl_earmark::section_end const& from, going_on const& side) {
    return from.entity == side.entity && same_point(from.position, side.contact->point());
  };
  return same(mark->first, sides[0]) && same(mark->second, sides[1]);
}

// Blends that have got nowhere, or come back, would otherwise follow each other for ever.
bool one_began_here(ATT_BL_ENT_ENT const* old, section_sides const& sides) {
  // The old blend sits on the same owner, so its own earmark is compared as well.
  return std::ranges::any_of(attribs_of<ATT_BL_ENT_ENT>(old->owner()),
                             [&](ATT_BL_ENT_ENT const* blend) { return begins_at(blend, sides); });
}

// The section at which a follow-on began is itself a cross edge of its sheet. Without this test
// the blend would try to go on backward from there. A segment on the second support runs the other
// way, so the two marks are exchanged before comparing.
bool is_own_start(ATT_BL_ENT const* att, ATT_BL_SEG const* segment) {
  bl_earmark const* mark = att->earmark();
  if (!mark || !att->has_marked_end() || (!segment->start()->marked() && !segment->end()->marked())) return false;
  bool const in_order = segment->support() == att->support_chain();
  return same_point(segment->start()->point(), (in_order ? mark->first : mark->second).position) &&
         same_point(segment->end()->point(), (in_order ? mark->second : mark->first).position);
}

}  // namespace

void tvx_create_new_attributes(ATT_BL_ENT* att) {
  for (FACE const* face : att->sheet_faces()) {
    for (COEDGE const* coedge : coedges_of(face)) {
      ATT_BL_SEG* const segment = find_seg_attrib(coedge);
      if (segment && segment->cross() && !segment->cap() && !is_own_start(att, segment)) tvx_create_new_att(segment);
    }
  }
}

// Gives true if a follow-on was made. The segment must have a coedge, and its support must belong
// to an ATT_BL_ENT_ENT, because the cast is not checked.
bool tvx_create_new_att(ATT_BL_SEG* segment) {
  COEDGE const* beyond = segment->coedge()->partner();
  if (segment->new_att() || (beyond && find_seg_attrib(beyond)) || segment->coi_face()) return false;
  auto* const old = static_cast<ATT_BL_ENT_ENT*>(segment->support()->blend);
  section_sides sides;
  for (blend_end const end : {at_start, at_end}) {
    blend_int* const contact = segment->contact(end);
    // The contact's support decides the place, so side 0 is on the head of the support chain
    // whichever way the segment runs.
    sides[contact->support() == old->support_chain() ? 0 : 1] = {contact, segment->next_ent(end), end, {}, {}};
  }
  double const width = distance(segment->start()->point(), segment->end()->point());
  for (going_on& side : sides) {
    find_next_entity(side, width);
    if (!side.entity) tvx_sys_error(TVX_TRANS_COMPLEX);
  }

  if (one_began_here(old, sides) || (old->parent_seq() && old->parent_seq()->joins_next)) return false;

  blend_edge* next = nullptr;
  if (follow_on_blends_cross_smooth_edges()) {
    for (going_on& side : sides) tvx_roll_across_smooth_edge(side.contact, side.entity, side.where);
    // neighbour_search reads the parent sequence and its edge, so both are tested first.
    if (old->parent_seq() && !old->parent_seq()->from_retry && old->parent_seq()->seq_edge) {
      bool taken = false;
      next = neighbour_search(segment, old, sides).take_over(taken);
      if (taken) return false;
    }
  }

  // The copy brings along the old blend's settings. If it can't take the new entities, it is lost
  // before the graph or the segment refers to it.
  auto* const follow_on = static_cast<ATT_BL_ENT_ENT*>(old->copy());
  if (!follow_on->set_entities(sides[0].entity, sides[1].entity)) {
    follow_on->lose();
    return false;
  }
  bl_earmark mark;
  mark.first = sides[0].mark();
  mark.second = sides[1].mark();
  mark.cross_ref_pos = segment->cross_ref_pos();
  mark.cross_spine_pos = segment->cross_spine_pos();
  mark.cross_dir = segment->cross_dir();
  mark.param = earmark_param(old, sides);
  mark.sense = earmark_sense(old, segment, sides[0]);
  mark.end_condition = end_condition(old, sides, next);
  follow_on->set_earmark(mark);

  blend_graph const* graph = current_blend_graph();
  graph->imp_atts(graph->find_sequence(old))->add_imp_att(follow_on);
  follow_on->set_primary(false);
  if (bl_parent_seq_info const* parent = old->parent_seq()) {
    // If the neighbour's edge was taken over, the follow-on belongs to that edge; otherwise it
    // keeps the parent of the old blend.
    follow_on->set_parent_seq(next ? bl_parent_seq_info(next, parent->from_retry) : *parent);
  }
  if (auto* const variable = entity_cast<ATT_BL_VR>(follow_on); variable && follow_on_blends_make_their_own_surface()) {
    // A surface that came with the copy describes the old blend, so it is removed for the
    // follow-on to make its own.
    variable->remove_blend_surface();
  }
  // Later calls for this segment find the follow-on and stop at the first test.
  segment->set_new_att(follow_on);
  return true;
}

// Gathers the faces on one side of the edge, starting with the coedge's own and spreading both
// ways along the chain across smooth edges. If the first side edge each way is sharp, blended or
// without a partner, the set is just that one face.
ENTITY_LIST tvx_find_support_set(blend_edge const* edge, COEDGE* coedge) {
  auto const blended = [&](COEDGE const* at) { return edge->seq->find_edge(at->edge()) != nullptr; };
  ENTITY_LIST faces{coedge->face()};
  for (bool const backward : {true, false}) {
    auto const step = [&](COEDGE const* from) { return backward ? from->previous() : from->next(); };
    // Each step passes the edge at hand, takes the one after it as the side edge and crosses to
    // its partner. A face met before ends the walk, so a ring of smooth faces can't be circled for
    // ever.
    for (COEDGE* at = step(coedge); !blended(at);) {
      COEDGE const* side = step(at);
      if (blended(side) || !side->partner()) break;
      at = step(side->partner());
      if (!bl_edge_mid_smooth(side->edge()) || faces.contains(at->face())) break;
      faces.add(at->face());
    }
  }
  return faces;
}

}  // namespace qel
