/*
 * Looks at the cross curves of a finished blend face for ones that nothing continues yet, and
 * decides whether the blend has to roll on to another face or edge there. Each candidate is
 * gathered into a short-lived object that tests the possible reasons in a fixed order. A reason
 * that holds either creates a new entity-entity blend attribute, described by an earmark of its
 * two contacts and registered with the blend graph, or removes the face so that the sequence can
 * be blended differently. The segment remembers its new attribute, so the first successful attempt
 * blocks any later one.
 */
#include "blnd/blend_stage1_proto/roll_on_attributes.hpp"

#include <algorithm>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/ends_in_loops.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_stage1_graph/graph_attributes.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_stage1_proto/src/transition_legality.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/transition_options.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

ENTITY* option_entity(ATT_BL_SEG const* segment, blend_end end) {
  bl_ent_list const* option = segment->next_ent(end);
  return option ? option->entity : nullptr;
}

// What the blend goes on resting on at one end of the segment.
bl_earmark::section_end onward_contact(ATT_BL_SEG const* segment, blend_end end) {
  // Point and marker come from the contact in both cases. Only the entity and its parameters
  // differ: those of the chosen next entity, or else the present support with parameters worked
  // out at the contact point.
  blend_int const* contact = segment->contact(end);
  if (bl_ent_list const* option = segment->next_ent(end)) {
    return {option->entity, contact->point(), option->par, contact->marker()};
  }
  support_entity* support = contact->support();
  return {support->entity, contact->point(), support->param(contact->point(), contact->param()), contact->marker()};
}

// Anything but a round is cast to a variable blend without a check, so the caller must have passed
// the attribute through supported_rollon_att. The radius range is read for trimming the defining
// curve before the radius is moved away.
ATT_BL_ENT_ENT* make_entity_blend(ATTRIB_FFBLEND* att, BODY* blank, bl_convexity convexity) {
  if (get_blend_type(att) == bl_type_round) return new ATT_BL_CR(blank, convexity, NULL_REF, att->blend_size(true));
  auto const* variable = static_cast<ATTRIB_VAR_BLEND const*>(att);
  std::unique_ptr<var_radius> radius = variable->make_radius_object();
  std::unique_ptr<curve> const defining = variable->blend_splsur()->def_curve().subset(radius->param_range());
  return new ATT_BL_VR(blank, convexity, NULL_REF, *defining, std::move(radius));
}

// The first of the coedges after this one, or before it, that is on a blended edge; itself when there is none.
COEDGE* next_in_graph(COEDGE* from, bool forward, blend_graph const* graph) {
  COEDGE* coedge = from;
  // The step limit turns a ring that never returns to its starting coedge into an error instead of
  // an endless loop.
  for (int step = 0; step < max_loop_steps; ++step) {
    coedge = forward ? coedge->next() : coedge->previous();
    if (coedge == from || graph->find_edge(coedge->edge())) return coedge;
  }
  sys_error(BL_INTERNAL_ERR);
}

// The coedge returned belongs to the neighbouring face, not to the ring that is searched.
COEDGE* coedge_of_neighbouring_blend(COEDGE const* from) {
  for (COEDGE const* coedge : ring_of(from)) {
    COEDGE* partner = coedge->partner();
    if (coedge != from && partner && find_expblend_attrib(partner->face())) return partner;
  }
  return nullptr;
}

// The back face closes over the cross edge of the neighbour, as if the face had never been stitched to it.
void unstitch_and_remove(FACE* face, COEDGE* neighbour) {
  kf(face, true);
  COEDGE *before = neighbour->next()->partner(), *after = neighbour->previous()->partner();
  // A face with geometry is a real one, so step once more around the vertex to reach the coedge on
  // the back face.
  if (before->face()->geometry()) before = before->next()->partner();
  if (after->face()->geometry()) after = after->previous()->partner();

  // Coedges without a partner are what the killed face left behind. They go together with their
  // edges and start vertices, except the vertex at the end of the neighbour's cross edge, which is
  // still in use.
  for (COEDGE* coedge : ring_of(before->next())) {
    if (coedge->partner()) break;
    if (coedge->start() != neighbour->end()) coedge->start()->lose();
    coedge->edge()->lose();
    coedge->lose();
  }
  auto* behind = new COEDGE(neighbour->edge(), !neighbour->sense(), before, after);
  behind->set_loop(before->loop());
  // The loop may have started at one of the lost coedges and the two vertices may have pointed to
  // lost edges, so all of them are tied to what survives.
  before->loop()->set_start(behind);
  for (VERTEX* vertex : {neighbour->start(), neighbour->end()}) vertex->set_edge(neighbour->edge());
}

void remove_with_back_faces(FACE* face) {
  // The faces are gathered before the first is killed, because killing it takes apart the loop
  // that is being walked. Every coedge of the face must have a partner here.
  ENTITY_LIST faces{face};
  for (COEDGE const* coedge : coedges_of(face)) faces.add(coedge->partner()->face());
  for (FACE* each : faces.array<FACE>()) kf(each, true);
}

// A cross curve of a blend face that nothing continues yet, and the reasons for which a blend may have to roll on.
class open_cross_curve {
 public:
  // The end of the blended edge is translated into an end of the sequence through the edge's
  // sense: with sense true, at_start becomes at_end, and with sense false it stays at_start. A
  // spring that is missing, or does not meet the sequence in a blended edge, leaves its pointers
  // null.
  open_cross_curve(COEDGE* coedge, ATTRIB_FFBLEND* att, blend_edge* edge)
      : coedge_(coedge),
        segment_(segment_of(coedge)),
        att_(att),
        edge_(edge),
        graph_(edge->seq->graph),
        end_(starts_on_left(segment_) ? at_start : at_end),
        sequence_end_((end_ == at_start) == edge->sense ? at_end : at_start),
        marked_(segment_->start()->marked() || segment_->end()->marked()),
        condition_(edge->start_cond(sequence_end_ == at_end)) {
    if (ATT_BL_SEG const* spring = find_seg_attrib(coedge->previous())) before_ = spring->end_seq_coed();
    if (ATT_BL_SEG const* spring = find_seg_attrib(coedge->next())) after_ = spring->start_seq_coed();
    if (before_) edge_before_ = graph_->find_edge(before_->edge());
    if (after_) edge_after_ = graph_->find_edge(after_->edge());
  }

  // True when the face has been removed.
  bool roll_on(bool remove) const {
    if (edge_->start_twoface_endcap(sequence_end_ == at_end) || illegal()) return false;
    // A face already waiting at this end normally settles the matter. A closed successor is made
    // only when neither spring meets the sequence.
    if (has_neighbouring_face()) {
      if (!before_ && !after_) make(4, bl_end_closed);
      return false;
    }

    // The cases below are not exclusive, but once one has given the segment a new attribute,
    // further calls of make do nothing, so their order is their priority.
    if (runs_into_mitre()) make(1, rolled_on_blends_end_in_the_mitre() ? bl_end_mitred : bl_end_closed);
    if (ends_beside_own_edge()) make(2, bl_end_open);
    if (condition_ == bl_end_closed && rolls_onto<EDGE>() && may_continue_over_edge()) {
      // Removal is chosen in place of a successor. Coedge and segment may be gone afterwards, so
      // nothing of this object may be used again.
      if (remove) {
        remove_face();
        return true;
      }
      make(3, bl_end_closed);
    }
    if (condition_ == bl_end_closed && marked_ && rolls_onto<FACE>() && may_continue_over_face()) {
      // The neighbour is passed on so that the successor joins the onward edge's sequence instead
      // of this one.
      make(3,
           rolled_on_blends_end_as_the_next_edge_does() ? onward_edge()->start_cond(sequence_end_ == at_end)
                                                        : bl_end_closed,
           onward_edge());
      // An onward blend that has already been attempted is suspended, as the successor now comes
      // before it.
      if (onward_blend() && onward_blend()->attempt_count() > 0) onward_blend()->suspend();
    }
    if (condition_ == bl_end_open && !edge_before_ && !edge_after_) make(5, bl_end_open);
    return false;
  }

 private:
  template <class Kind>
  bool rolls_onto(blend_end end) const {
    return is_a<Kind>(option_entity(segment_, end));
  }
  template <class Kind>
  bool rolls_onto() const {
    return rolls_onto<Kind>(at_start) || rolls_onto<Kind>(at_end);
  }

  blend_edge* onward_edge() const { return edge_->neighbour(sequence_end_); }
  ATTRIB_FFBLEND* onward_blend() const { return onward_edge() ? find_ffblend_attrib(onward_edge()->edge) : nullptr; }

  void make(int reason, bl_end_condition condition, blend_edge* neighbour = nullptr) const {
    QEL_TRACE(nblend_module_header, 30, "\nmake_new_attribute case %d", reason);
    make_new_att(segment_, edge_, left_side, condition, att_, get_owning_body(edge_->edge), neighbour);
  }

  // Only ends that would roll onto an edge are tested, and one illegal end rules out every case
  // for the whole cross curve.
  bool illegal() const {
    for (blend_end end : {at_start, at_end}) {
      if (!rolls_onto<EDGE>(end) || !illegal_blend_transition(segment_, end, edge_, edge_before_, edge_after_)) {
        continue;
      }
      QEL_TRACE(nblend_module_header, 30,
                "\nSkipping creation of blend attribute,\nIllegal cross-curve created for open end.\n");
      return true;
    }
    return false;
  }

  // The face must carry an expblend attribute. A list whose first entry is null counts as having
  // no neighbour.
  bool has_neighbouring_face() const {
    ATTRIB_EXPBLEND const* marker = find_expblend_attrib(coedge_->face());
    std::vector<FACE*> const& faces = end_ == at_start ? marker->prev_faces() : marker->next_faces();
    return !faces.empty() && faces.front();
  }

  // Needs a mitred end with at least one spring meeting a blended edge. The first other face-face
  // blend found around the vertex decides alone; if there is none, the answer is yes.
  bool runs_into_mitre() const {
    if (condition_ != bl_end_mitred || (!edge_before_ && !edge_after_)) return false;
    if (!faces_may_lead_into_a_mitre() && !rolls_onto<EDGE>()) return false;

    for (COEDGE const* leaving : fan_from(coedge_leaving(edge_->edge, end_), false).coedges) {
      auto* other = entity_cast<ATTRIB_FFBLEND>(blended_in_list(leaving->edge(), *graph_->all_imp_atts()));
      if (!other || other == att_) continue;
      // Left and right are relative to the direction of the other edge, so they change places
      // depending on whether it starts or ends at this vertex.
      bool const leaves = leaving->edge()->start() == leaving->start();
      FACE const *near = other->side_face(leaves ? right_side : left_side),
                 *far = other->side_face(leaves ? left_side : right_side);
      return !lands_on_other_blend(at_start, near, far) && !lands_on_other_blend(at_end, far, near);
    }
    return true;
  }

  // Rolling over that edge would only repeat the other blend of the mitre.
  bool lands_on_other_blend(blend_end end, FACE const* beyond, FACE const* far) const {
    COEDGE const* crossed =
        rolls_onto<EDGE>(end) ? segment_->contact(end)->capping_coed(edge_side_of_cross(end)) : nullptr;
    if (!crossed) return false;
    // With no face beyond the crossed edge there is nothing to roll onto, which is treated like
    // landing on the other blend.
    if (!crossed->partner()) return true;
    return crossed->partner()->face() == beyond &&
           (!the_other_blend_is_known_by_both_supports() || segment_->contact(opposite(end))->support()->entity == far);
  }

  // Holds when both springs of a marked curve come back to this edge at an open end, or when one
  // spring does and the other meets no blended edge.
  bool ends_beside_own_edge() const {
    if (marked_ && edge_before_ == edge_ && edge_after_ == edge_ && condition_ == bl_end_open) return true;
    if (!(edge_before_ == edge_ && !edge_after_) && !(edge_after_ == edge_ && !edge_before_)) return false;
    // Inside this function at_end is this flag and hides the enumerator. With equal senses, the
    // spring before gives the start of the edge and the spring after gives its end.
    bool const at_end = edge_before_ ? before_->sense() != edge_->sense : after_->sense() == edge_->sense;
    if (edge_->start_cond(at_end) != bl_end_open) return false;
    // An unmarked curve is accepted only if its two onward faces do not already share an edge
    // here; otherwise the end is reported as too complex.
    if (!marked_ && !allow_case_2(segment_, edge_before_ ? before_ : after_->partner())) {
      bl_sys_error(BL_END_TOO_CMPLX, edge_->edge);
    }
    return true;
  }

  // Without an onward blend there is nothing to continue into. This check also lets remove_face
  // rely on onward_blend being non-null.
  bool may_continue_over_edge() const {
    ATTRIB_FFBLEND* onward = onward_blend();
    if (!onward) return false;
    if (rolling_over_an_edge_must_be_possible()) {
      for (blend_end end : {at_start, at_end}) {
        if (rolls_onto<EDGE>(end) && !edge_rollon_possible(segment_, end, edge_)) return false;
      }
      return !degenerate_blend_geometry(onward);
    }
    // If both ends roll onto edges, the one at the start is examined.
    auto* rolled_over = static_cast<EDGE*>(option_entity(segment_, rolls_onto<EDGE>(at_start) ? at_start : at_end));
    return onward->n_sheet_faces() > 0 && !(edge_->corner(sequence_end_) && bl_edge_mid_smooth(rolled_over));
  }

  bool may_continue_over_face() const {
    blend_edge const* last = onward_edge();
    if (!last || faces_may_lead_into_a_mitre() || !edge_->seq->last) return last != nullptr;
    // Looks along the sequence for a blend that was attempted without error, which is enough to go
    // on. If none turns up, last has reached the final edge, and only a mitred end there forbids
    // continuing.
    for (blend_edge const* edge = last; edge; edge = edge->neighbour(sequence_end_)) {
      ATTRIB_FFBLEND const* blend = find_ffblend_attrib(edge->edge);
      if (blend && blend->attempt_count() > 0 && blend->error_mess() == 0) return true;
      last = edge;
    }
    return last->start_cond(sequence_end_ == at_end) != bl_end_mitred;
  }

  void remove_face() const {
    QEL_TRACE(nblend_module_header, 30, "\nmake_new_attribute case 3");
    COEDGE* neighbour = coedge_of_neighbouring_blend(coedge_);
    // Postponing has to come before the removal, since it starts from the segment of a coedge that
    // the removal may destroy.
    if (ATT_BL_SEG const* joint = find_seg_attrib(neighbour ? neighbour : coedge_); runs_across(joint)) {
      postpone_blends_behind(joint->end()->sequence_coed(leaving_side), joint->start()->sequence_coed(entering_side));
    }
    neighbour ? unstitch_and_remove(coedge_->face(), neighbour) : remove_with_back_faces(coedge_->face());
  }

  // The blended edge that the two springs of the joint, from these coedges of the body, lead back to.
  EDGE const* edge_behind(COEDGE* at_end, COEDGE* at_start) const {
    // Coming back to the starting coedge means that the loop has no other blended edge in that
    // direction.
    COEDGE const* behind = at_end ? next_in_graph(at_end, false, graph_) : nullptr;
    EDGE const* found = behind != at_end ? behind->edge() : nullptr;
    COEDGE const* ahead = at_start ? next_in_graph(at_start, true, graph_) : nullptr;
    if (!ahead || ahead == at_end) return found;
    if (!found) return at_start->edge();
    // Both directions gave an edge, so the ring from the one ahead decides. Meeting the onward
    // edge first keeps the edge behind; meeting the edge behind first selects the one ahead.
    for (COEDGE const* coedge : ring_of(ahead)) {
      if (coedge->edge() == onward_edge()->edge) break;
      if (coedge->edge() == found) return ahead->edge();
    }
    return found;
  }

  void postpone_blends_behind(COEDGE* at_end, COEDGE* at_start) const {
    EDGE const* behind = edge_behind(at_end, at_start);
    blend_edge const* last = behind ? graph_->find_edge(behind) : nullptr;
    if (!last) return;
    // Moves away from the open end and postpones blends that have no sheet faces yet. It stops at
    // the last edge, at a gap in the blends, or on returning to this edge in a closed sequence.
    for (blend_edge const* edge = edge_; edge != last;) {
      edge = edge->neighbour(opposite(sequence_end_));
      ATTRIB_FFBLEND* blend = edge ? find_ffblend_attrib(edge->edge) : nullptr;
      if (blend && blend->n_sheet_faces() == 0) postpone(blend);
      if (!blend || edge == edge_) break;
    }

    blend_edge const* beyond = last->neighbour(opposite(sequence_end_));
    ATTRIB_FFBLEND* blend = beyond ? find_ffblend_attrib(beyond->edge) : nullptr;
    if (!blend || blend->n_sheet_faces() > 0) return;
    // A spring that does not reach the sequence gives no side face of its own, so the next waiting
    // blend takes that side from the onward blend.
    if (!at_end) blend->set_left_face(onward_blend()->left_face());
    if (!at_start) blend->set_right_face(onward_blend()->right_face());
  }

  void postpone(ATTRIB_FFBLEND* blend) const {
    blend->suspend();
    for (VERTEX const* vertex : {blend->blended_edge()->start(), blend->blended_edge()->end()}) {
      if (ATTRIB_BLEND* at_vertex = blended_in_list(vertex, *graph_->all_imp_atts())) {
        // The vertex attribute leaves the graph's list before it is lost, so that the list never
        // holds a dead attribute.
        graph_->imp_atts(edge_->seq)->remove_imp_att(at_vertex);
        at_vertex->lose();
      }
    }
  }

  // Members are initialised in this order whatever the constructor writes: end_ needs segment_,
  // sequence_end_ needs end_, and condition_ needs sequence_end_.
  COEDGE* coedge_;
  ATT_BL_SEG* segment_;
  ATTRIB_FFBLEND* att_;
  blend_edge* edge_;
  blend_graph* graph_;
  blend_end end_;  // Of the blended edge.
  blend_end sequence_end_;
  bool marked_;
  bl_end_condition condition_;
  // Where the springs before and after the cross curve meet the sequence, if they do.
  COEDGE* before_ = nullptr;
  COEDGE* after_ = nullptr;
  blend_edge const* edge_before_ = nullptr;
  blend_edge const* edge_after_ = nullptr;
};

// A segment on the partner coedge means that another face already continues the curve. Segments
// marked as lost, those with a successor and tangent cross edges are passed over too.
bool is_open_cross_curve(COEDGE const* coedge) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  return is_cross_edge(segment) && !segment->lose_flag && !segment->new_att() && !find_seg_attrib(coedge->partner()) &&
         !find<ATTRIB_TAN_XEDGE>(coedge->edge());
}

// 0 for a blend that has no radius to compare.
double largest_radius(ATTRIB_FFBLEND* att, blend_side side) {
  if (auto const* round = entity_cast<ATTRIB_CONST_ROUND>(att)) return round->radius();
  auto* variable = entity_cast<ATTRIB_VAR_BLEND>(att);
  return variable && variable_blends_are_compared_by_their_largest_radius() ? var_extremum_radius(variable, side, true)
                                                                            : 0.0;
}

}  // namespace

// The face is taken by reference because it may be removed, in which case the caller's pointer
// becomes null. Faces with no loop or several loops, and blends whose edge is not in the graph,
// are left as they are.
void maybe_make_new_attributes(FACE*& face, ATTRIB_FFBLEND* att, bool remove) {
  QEL_TRACE_ITEMS(nblend_module_header, 30, "\nCalled maybe_make_new_attribute for blend face :\n",
                  shown(bl_debug_face, face, 3));
  blend_graph const* graph = current_blend_graph();
  blend_edge* edge = graph && att->blended_edge() ? graph->find_edge(att->blended_edge()) : nullptr;
  if (!edge || !face->loop() || face->loop()->next()) return;

  for (COEDGE* coedge : coedges_of(face)) {
    if (is_open_cross_curve(coedge) && open_cross_curve(coedge, att, edge).roll_on(remove)) {
      // Return at once: the loop being walked went with the face, so remaining cross curves are
      // not looked at.
      face = nullptr;
      return;
    }
  }
}

void make_new_att(ATT_BL_SEG* segment, blend_edge* edge, blend_side side, bl_end_condition condition,
                  ATTRIB_FFBLEND* att, BODY* blank, blend_edge* neighbour) {
  if (segment->coi_face() || segment->new_att() || !supported_rollon_att(att)) return;
  // Puts the contact on the requested side first. A segment that starts on the left gives its
  // start contact first for left_side and its end contact first for right_side.
  bool const first_at_end = starts_on_left(segment) != (side == left_side);
  bl_earmark const earmark{.first = onward_contact(segment, first_at_end ? at_end : at_start),
                           .second = onward_contact(segment, first_at_end ? at_start : at_end),
                           .cross_ref_pos = segment->cross_ref_pos(),
                           .cross_spine_pos = segment->cross_spine_pos(),
                           .cross_dir = segment->cross_dir(),
                           .param = segment->contact(first_at_end ? at_end : at_start)->param(),
                           .sense = first_at_end != edge->sense ? 1 : -1,
                           .end_condition = condition};
  if (!earmark.first.entity || !earmark.second.entity) return;

  ATT_BL_ENT_ENT* successor = make_entity_blend(att, blank, segment->convexity());
  successor->trans_blend({.with_base = true});
  // An attribute that does not accept the two entities is dropped before the graph or the segment
  // knows of it.
  if (!successor->set_entities(earmark.first.entity, earmark.second.entity)) return successor->lose();

  blend_edge* parent = neighbour ? neighbour : edge;
  successor->set_parent_seq(bl_parent_seq_info(parent));
  successor->set_earmark(earmark);
  parent->seq->graph->imp_atts(parent->seq)->add_imp_att(successor);
  successor->set_primary(false);
  // Marks the segment as continued, which makes later calls for it return at the top.
  segment->set_new_att(successor);
  QEL_TRACE_ITEMS(nblend_module_header, 30, "\nNew attribute has been made for coedge\n",
                  shown(bl_debug_coedge, segment->coedge(), 2));
}

// Variable blends pass only if the option allows them and their cross section is circular, since
// the successor is described by a radius alone.
bool supported_rollon_att(ATTRIB_FFBLEND* att) {
  if (!att) return false;
  return get_blend_type(att) == bl_type_round ||
         (variable_rounds_may_roll_on() && is_a<ATTRIB_VAR_BLEND>(att) && att->is_circular());
}

// The support stack is consulted only after an attempt, and the blend counts as degenerate if
// either of its first two supports lacks a point curve.
bool degenerate_blend_geometry(ATTRIB_FFBLEND* att) {
  if (att->attempt_count() != 0 && att->support_stack()) {
    support_entity const* left = att->support_stack()->supports();
    if (!left->point_curve->cur() || !left->next()->point_curve->cur()) return true;
  }
  // A support that is itself a blend of the same convexity must be the larger.
  for (blend_side side : {left_side, right_side}) {
    FACE const* face = att->side_face(side);
    double support_radius = blend_surface_radius(face->geometry()->equation());
    // The sign is arranged so that a positive radius means a support curved in the same sense as
    // this blend; other supports are skipped.
    if (face->sense() == att->convex()) support_radius = -support_radius;
    if (support_radius <= 0.0) continue;
    double const radius = largest_radius(att, side);
    // A support of radius 5 makes a blend of radius 5 degenerate, as 5 less the tolerance is below
    // 5, while a blend of radius 3 still fits.
    if (radius > 0.0 && support_radius - QELresabs < radius) return true;
  }
  return false;
}

// Returns 0 if there is no defining curve or no blend surface, which callers must read as no
// radius known.
double var_extremum_radius(ATTRIB_VAR_BLEND* att, blend_side which_side, bool maximum) {
  CURVE const* defining = att->def_curve();
  if (!defining) return 0.0;
  att->make_blend_surf();
  var_blend_spl_sur* swept = att->blend_splsur();
  if (!swept) return 0.0;

  QELinterval range = defining->equation().param_range();
  if (att->reversed()) range.negate();
  if (range.empty()) range = att->base_v_range();
  // The surface is calibrated just for this query if it was not already, and put back afterwards,
  // so the caller finds it in the same state.
  if (!att->calibrated()) swept->calibrate_radius(range.start_pt(), range.end_pt());
  blend_surface_side const side = index_of(which_side);
  double const radius =
      maximum ? swept->maximum_radius(att->base_v_range(), side) : swept->minimum_radius(att->base_v_range(), side);
  if (!att->calibrated()) swept->uncalibrate_radius();
  return radius;
}

// The order of the faces matters: second must lie on the side of the coedge leaving the vertex and
// first on its partner's side.
bool faces_have_edge_at_coedge(FACE const* first, FACE const* second, COEDGE* coedge) {
  return std::ranges::any_of(fan_from(coedge).coedges, [&](COEDGE const* leaving) {
    return leaving->face() == second && leaving->partner() && leaving->partner()->face() == first;
  });
}

// Each end uses its chosen next entity, or the present support if none was chosen. If either is
// not a face, the answer is no.
bool allow_case_2(ATT_BL_SEG const* segment, COEDGE* coedge) {
  auto const face_at = [&](blend_end end) {
    ENTITY* chosen = option_entity(segment, end);
    return entity_cast<FACE>(chosen ? chosen : segment->contact(end)->support()->entity);
  };
  return face_at(at_start) && face_at(at_end) && !faces_have_edge_at_coedge(face_at(at_start), face_at(at_end), coedge);
}

}  // namespace qel
