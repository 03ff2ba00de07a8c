/*
 * Walks a pair of contacts, one on each spring, along a proto face and cuts the face across where
 * a spring leaves what it touches or goes over to something else. A pass first prepares the
 * transitions of the contacts, then alternates examine_pair, which decides about the present pair,
 * with advance, which steps to the next one. The decision may be an ordinary cut, a joint made
 * from incomplete corners, or the use of an existing face's end as the cross curve. The caller's
 * pair is moved in place, and progress_ carries from step to step what advance needs to know.
 */
#include "blnd/blend_stage1_proto/src/cross_curve_passes.hpp"

#include <string>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/end_cap_tidying.hpp"
#include "blnd/blend_stage1_proto/incidence_rationalisers.hpp"
#include "blnd/blend_stage1_proto/proto_cross_curves.hpp"
#include "blnd/blend_stage1_proto/sheet_face_splitting.hpp"
#include "blnd/blend_stage1_proto/src/end_cap_passes.hpp"
#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_stage1_proto/src/transition_sorting.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/entity_drawing.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

bool remote(COEDGE const* coedge) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  return segment && segment->remote;
}

// Blends that already have sheet faces are left as they are.
void suspend_unbuilt_blends(ENTITY const* entity) {
  for (ATTRIB_BLEND* blend : attribs_of<ATTRIB_BLEND>(entity)) {
    if (blend->n_sheet_faces() == 0) blend->suspend();
  }
}

// The body's coedge beyond the one that a spring starts to run along, where `lead` is the side that starts first.
COEDGE* coedge_beyond(blend_int const* contact, contact_side lead) {
  blend_int_face const* on_face = as_face_contact(contact);
  if (!on_face) return nullptr;
  // A reversed support swaps the two coedges: with the leaving side in the lead, a forward support
  // gives ffi().leaving and a reversed one ffi().entering.
  COEDGE const* own =
      contact->support()->reversed != (lead == leaving_side) ? on_face->ffi().leaving : on_face->ffi().entering;
  return own ? own->partner() : nullptr;
}

// One run over one pair of supports. The pair, the request and its surface are held by reference,
// so they must outlive the pass.
class cross_curve_pass : cap_rf {
 public:
  cross_curve_pass(BODY* body, contact_pair& pair, cap_rf const& context, proto_face_request const& request,
                   bl_end_condition cond)
      : cap_rf(context),
        body_(body),
        pair_(pair),
        request_(request),
        surface_(request.blend_surface),
        cond_(cond),
        progress_{.last_passed = pair.entering} {}

  // Ends where advance declines to go on, with pair_ left at the place reached. Running through
  // max_pass_steps steps without such an end is reported as an internal error, so the walk can't
  // go round for ever.
  void execute() {
    if (!pair_.entering || !pair_.leaving) return;
    prepare_options();
    for (int step = 0; step < max_pass_steps; ++step) {
      // Repeated at each step because advance may return true with one half of the pair empty,
      // when end caps do not need both contacts.
      if (!pair_.entering || !pair_.leaving) return;
      QEL_TRACE_ITEMS(nblend_module_header, 30, "\n- - - - Analysing blend_ints:- - - - \n",
                      shown(bl_debug_blend_int, pair_.entering, 1), shown(bl_debug_blend_int, pair_.leaving, 1));
      examine_pair();
      if (!advance(pair_, progress_, point_curve, proto_shell(body_), request_.single_face)) return;
    }
    sys_error(BL_INTERNAL_ERR);
  }

 private:
  // For the whole blend at once, since a decision may look at the options of the contacts ahead.
  void prepare_options() const {
    support_entity* other = pair_.leaving->support();
    bool const backward = other->reversed;
    // The direction is taken from the leaving support, and a contact with no match on that support
    // is passed over.
    for (blend_int* contact = pair_.entering->support()->first_int(backward); contact;
         contact = backward ? contact->prev() : contact->next()) {
      contact_pair const pair{contact, find_matching_blend_int(contact, other, point_curve)};
      if (!pair.leaving) continue;
      entering_and_leaving<bool> at_scar, matters;
      for (contact_side const side : both_contact_sides) {
        // A contact matters at a scar or where its containment changes. One side may matter
        // without the other, and then that side alone gets options.
        at_scar[side] = blend_int_at_scar(pair[side]);
        matters[side] =
            at_scar[side] || oriented_passage(pair[side]->before(), pair[side]->after(), backward).is_change_point();
      }
      if (!matters.entering && !matters.leaving) continue;
      corner_pair const corners = corners_in(proto_shell(body_), pair);
      if (!corners.entering.in && !corners.leaving.in) continue;
      for (contact_side const side : both_contact_sides) {
        if (!matters[side]) continue;
        // The transitions have to be made before they can be sorted. At a scar the sorting is
        // given bl_end_closed in place of the condition at the pass's end.
        pair[side]->make_transitions(side, pair[opposite(side)], convex, point_curve, surface_);
        sort_transitions(pair[side], pair[opposite(side)], corners[side].ahead(side), side, sequence,
                         !request_.single_face, request_.obey_insts, at_scar[side] ? bl_end_closed : cond_, point_curve,
                         surface_);
      }
    }
  }

  passage passing(contact_side side) const { return local_passage(pair_[side], side); }
  bool either_leaves() const { return passing(entering_side).leaves() || passing(leaving_side).leaves(); }

  // One spring that leaves is enough. If both turn tangential, or neither does, one of the
  // contacts must be at a scar. If just one turns, its interior containments must go from inside
  // to outside.
  bool at_change_point() const {
    if (either_leaves()) return true;
    bool const first_turns = passing(entering_side).turns_tangential();
    if (first_turns == passing(leaving_side).turns_tangential()) {
      return pair_.entering->at_scar() || pair_.leaving->at_scar();
    }
    contact_side const side = first_turns ? entering_side : leaving_side;
    passage const inner = interior_passage(pair_[side], side);
    return inner.behind == bl_cont_in && inner.ahead == bl_cont_out;
  }

  void examine_pair() {
    if (!at_change_point()) {
      QEL_TRACE(nblend_module_header, 30, "\nContainments inappropriate");
      return show({{pair_.entering}, {pair_.leaving}}, "not a change point");
    }
    corner_pair const corners = corners_in(proto_shell(body_), pair_);
    // An ordinary cut needs a coedge coming in at both contacts and, under consistent capping,
    // contacts whose out() agree. Other pairs are handed to the rationalisers for incomplete
    // joints.
    if (!corners.entering.in || !corners.leaving.in ||
        (consistent_capping() && pair_.entering->out() != pair_.leaving->out())) {
      return try_incomplete_joint(corners);
    }

    // Noted before execute calls advance, since on a periodic blend the walk stops once an end cap
    // has been found on both sides.
    for (contact_side const side : both_contact_sides) {
      if (corners[side].out && is_end_cap(find_seg_attrib(corners[side].ahead(side)))) progress_.found[side] = true;
    }
    if (corners.entering.in->face() != corners.leaving.in->face()) {
      QEL_TRACE(nblend_module_header, 30, "\nBlend_ints not in same face");
    } else if (joined_by_cross_curve(corners)) {
      // The order of these tests counts: a spring that leaves rules out rolling on, and when
      // roll_on_equivalent_face returns true it has already dealt with the change and moved pair_.
      QEL_TRACE(nblend_module_header, 30, "\nAlready a cross curve here");
    } else if (either_leaves() || !roll_on_equivalent_face(corners)) {
      try_cross_curve(corners);
    }
  }

  // The two contacts are joined when the coedge coming in at one is the coedge going out at the
  // other, whichever way round. A cap does not count as a cross curve, and neither does a coedge
  // without a segment.
  static bool joined_by_cross_curve(corner_pair const& corners) {
    auto const& [first, second] = corners;
    if (!first.out || !second.out) return false;
    COEDGE const* joining = first.in == second.out ? first.in : first.out == second.in ? first.out : nullptr;
    ATT_BL_SEG const* segment = find_seg_attrib(joining);
    return segment && !segment->cap();
  }

  // The springs run, one after the other, on to the two sides of a face that has the blend's own radius. That face's
  // end then serves as the cross curve.
  bool roll_on_equivalent_face(corner_pair const& corners) {
    // Exactly one spring may turn tangential here; at the next pair the other one must turn while
    // the leader stays on. A failed test returns false before anything is changed, so the caller
    // can still try a cut.
    bool const first_leads = passing(entering_side).turns_tangential();
    if (first_leads == passing(leaving_side).turns_tangential()) return false;
    contact_side const lead = first_leads ? entering_side : leaving_side;
    contact_side const trail = opposite(lead);
    contact_pair const next = pair_ahead(pair_);
    if (!next.entering || !next.leaving || !local_passage(next[lead], lead).stays(bl_cont_on) ||
        !local_passage(next[trail], trail).turns_tangential()) {
      return false;
    }
    // Holds each contact at the place where its own spring turns tangential. With the entering
    // side in the lead these are pair_.entering and next.leaving.
    contact_pair tangential = next;
    tangential[lead] = pair_[lead];
    COEDGE* end_of_face = end_of_equivalent_face(tangential, lead);
    COEDGE* cross = corners[lead].ahead(lead);
    if (!end_of_face || !cross || !cross->edge()) return false;

    // A curve that the cross edge already has is kept.
    if (!cross->edge()->geometry() && end_of_face->edge()->geometry()) {
      take_cross_curve(cross, end_of_face, tangential, pair_[lead]);
    }
    show(corners, "Rolling on equivalent blend surface");
    // The next pair belongs to the same change. As advance then steps on from it, it is not
    // examined for a cut of its own.
    pair_ = next;
    return true;
  }

  COEDGE* end_of_equivalent_face(contact_pair const& tangential, contact_side lead) const {
    COEDGE const* first = coedge_beyond(tangential.entering, lead);
    COEDGE const* second = coedge_beyond(tangential.leaving, lead);
    FACE const* face = first && second ? first->face() : nullptr;
    // Exactly one coedge may lie between the two that the springs run along, and that one is the
    // end returned. The face's radius must also agree with the blend's to within QELresabs.
    if (!face || !face->geometry() || first->next()->next() != second) return nullptr;
    double const excess = blend_surface_radius(face->geometry()->equation()) - blend_surface_radius(surface_);
    return std::fabs(excess) < QELresabs ? first->next() : nullptr;
  }

  void take_cross_curve(COEDGE* cross_coedge, COEDGE* end_of_face, contact_pair const& tangential,
                        blend_int const* contact) const {
    EDGE* cross_edge = cross_coedge->edge();
    // The curve is taken in the direction of the end's coedge and then reversed, so the cross edge
    // runs against that coedge.
    cross_edge->set_geometry(make_curve(end_of_face->oriented_curve()->negate()));
    if (ATT_BL_SEG* segment = find_seg_attrib(cross_coedge)) {
      QELposition const centre = contact->spine_P(surface_, point_curve);
      // The normal is the product of the directions from the centre to the leaving and to the
      // entering contact, in that order: (1,0,0) and (0,1,0) give (0,0,1). Swapping them would
      // turn it round.
      segment->set_cross_info(
          contact->ref_P(surface_, point_curve), centre,
          normalise(cross(tangential.leaving->point() - centre, tangential.entering->point() - centre)));
    }
    if (cross_coedge->face()) {
      new ATTRIB_TAN_XEDGE(cross_edge, end_of_face, cross_coedge->face(), &end_of_face->face()->geometry()->equation());
    }
    // Blends still to be built on the other edges of this ring, and on the vertices where its
    // other coedges end, are suspended. The partner of the face's end is itself left out.
    for (COEDGE const* coedge : ring_of(end_of_face->partner())) {
      if (coedge == end_of_face->partner()) continue;
      suspend_unbuilt_blends(coedge->edge());
      suspend_unbuilt_blends(coedge->end());
    }
  }

  void try_cross_curve(corner_pair const& corners) const {
    // Without a blended edge, or without an attribute on it, the rationaliser is given
    // bl_how_default.
    ATTRIB_FFBLEND const* att = edge ? find_ffblend_attrib(edge->edge) : nullptr;
    std::optional<cross_transition> const transition = rationalise_transitions(
        corners, *this, surface_, request_.blend_sheet, cond_, att ? att->bl_how() : bl_how_default);
    if (!transition) {
      QEL_TRACE(nblend_module_header, 30, "\nNOT making cross curve");
      return show(corners, "not making cross curve");
    }
    show(corners, "making_cross_curve");
    if (transition->stop) transition->stop->set_marker(blend_int_marker::marked);
    cut_across(corners, *transition);
  }

  void cut_across(corner_pair const& corners, cross_transition const& transition) const {
    QEL_TRACE_ITEMS(nblend_module_header, 30, "\nMAKING cross curve, next entities:\n",
                    shown(bl_debug_bl_ent_list, transition.options.entering, 1),
                    shown(bl_debug_bl_ent_list, transition.options.leaving, 1));
    // The cut runs from the leaving contact to the entering one. That is why the segment's start
    // takes the leaving options and its end the entering ones; the three must be changed together.
    auto const& [to, from] = corners;
    COEDGE* opposite = nullptr;
    if (COEDGE* cut = split_at_blend_ints(from.contact, from.in, from.out, to.contact, to.in, to.out, convex,
                                          split_and_mark, opposite)) {
      make_cross_curve(cut, opposite, surface_, point_curve, request_.blend_type);
      ATT_BL_SEG* segment = segment_of(cut);
      segment->mate = transition.mate;
      segment->set_start_next_ent(transition.options.leaving);
      segment->set_end_next_ent(transition.options.entering);
      if (transition.face) segment->set_coi_face(transition.face);
    }
    // A remote neighbour on either side of the opposite coedge is enough to have the attributes of
    // its face disconnected.
    if (opposite && (remote(opposite->previous()) || remote(opposite->next()))) disconnect_face_atts(opposite);
  }

  void try_incomplete_joint(corner_pair const& corners) const {
    QEL_TRACE(nblend_module_header, 30, "\nNeither blend_int found");
    blend_rail const rail{
        {blend_incidence(corners.entering, entering_side), blend_incidence(corners.leaving, leaving_side)},
        surface_,
        point_curve,
        request_.blend_type,
        body_};
    cross_transition transition;
    // The rationaliser for a single contact has the first say. The one for missing contacts is
    // asked if that finds no joint, and if it finds none either, the face stays uncut here.
    blend_joint::type kind = blend_single_rationaliser(rail, cond_, edge, sense_mismatch()).rationalise(transition);
    if (kind == blend_joint::no_joint)
      kind = blend_missing_rationaliser(rail, cond_, edge, sense_mismatch()).rationalise(transition);
    if (kind == blend_joint::no_joint) return;
    show(corners, "Additional cross curve!");
    // Where the contacts lie on two loops of one face and the request opens rings, the ordinary
    // cut replaces the joint, using the transition just found.
    if (request_.opens_rings && runs_from_loop_to_loop(corners)) return cut_across(corners, transition);
    blend_joint(rail, kind, convex).make(transition, request_.obey_insts);
  }

  void show(corner_pair const& corners, char const* text) const {
    show_at_break(blend_transitions_break,
                  [&](RenderingObject* drawing) { show_transition(corners, surface_, drawing, text); });
  }

  static bool runs_from_loop_to_loop(corner_pair const& corners) {
    COEDGE const *to = corners.entering.in, *from = corners.leaving.in;
    return to && from && to->face() == from->face() && to->loop() != from->loop();
  }

  BODY* body_;
  contact_pair& pair_;
  proto_face_request const& request_;
  surface const& surface_;
  bl_end_condition cond_;
  // Begins with the first entering contact as last_passed, so that a walk round a periodic blend
  // stops when it comes back to it.
  pass_progress progress_;
};

}  // namespace

void do_one_cross_curve_pass(BODY* proto_body, contact_pair& pair, cap_rf const& context,
                             proto_face_request const& request, bl_end_condition cond) {
  QEL_TRACE_ITEMS(nblend_module_header, 20, "\nEntering do_one_cross_curve_pass\n",
                  "Terminating condition: ", shown(bl_debug_bl_end_cond, cond, 1));
  cross_curve_pass(proto_body, pair, context, request, cond).execute();
  QEL_TRACE(nblend_module_header, 20, "\nLeaving do_one_cross_curve_pass\n");
}

bool blend_int_at_scar(blend_int const* contact) {
  COEDGE const* entering = contact->boundary() ? contact->capping_coed(entering_side) : nullptr;
  // The partner is tested for null first; otherwise an open edge would seem to match a missing
  // leaving coedge.
  return entering && entering->partner() && entering->partner() == contact->capping_coed(leaving_side);
}

void show_transition(corner_pair const& corners, surface const& blend_surface, RenderingObject* drawing,
                     char const* text) {
  if (!drawing) return;
  drawing->set_color(color_of_index(YELLOW));
  // Coedges may be null, as they are when examine_pair shows a pair that is not a change point.
  // The two contacts must exist, since their points are used below.
  for (COEDGE const* coedge : {corners.entering.in, corners.entering.out, corners.leaving.in, corners.leaving.out}) {
    if (!coedge || !coedge->edge()->geometry()) continue;
    draw_path(*drawing, coedge->param_range(), [&](double t) { return coedge_param_pos(coedge, t); });
  }
  show_cross_path(corners, blend_surface, WHITE, drawing);
  drawing->draw_label(corners.entering.contact->point(), std::string("b0 ") + (text ? text : ""));
  drawing->draw_label(corners.leaving.contact->point(), "b1");
}

void show_cross_path(corner_pair const& corners, surface const& blend_surface, int color, RenderingObject* drawing) {
  QELpar_pos const from = blend_surface.param(corners.entering.contact->point());
  // The first result goes along as a guess, because a straight way needs both ends in the same
  // period. With a period of 6.28, going from 6.2 to 0.1 would run back round the surface, while
  // 6.38 is a short step on.
  QELpar_pos const to = blend_surface.param(corners.leaving.contact->point(), from);
  drawing->set_color(color_of_index(color));
  draw_path(*drawing, QELinterval(0.0, 1.0),
            [&](double f) { return blend_surface.eval_position(interpolate(f, from, to)); });
}

}  // namespace qel
