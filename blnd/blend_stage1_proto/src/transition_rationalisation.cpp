// One would cut the face across wherever a spring changes what it touches. But the two springs rarely do so in one
// section, and often the end is to be closed in another way: by a cap, a mitre or a neighbour. So each pair of contacts
// goes through a table of cases.
#include "blnd/blend_stage1_proto/transition_rationalisation.hpp"

#include <array>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/chamfer_follow_ons.hpp"
#include "blnd/blend_stage1_proto/far_edge_follow_ons.hpp"
#include "blnd/blend_stage1_proto/open_end_caps.hpp"
#include "blnd/blend_stage1_proto/open_end_follow_ons.hpp"
#include "blnd/blend_stage1_proto/roll_on_attributes.hpp"
#include "blnd/blend_stage1_proto/src/cross_curve_passes.hpp"
#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_stage1_proto/src/roll_on_tests.hpp"
#include "blnd/blend_stage1_proto/src/transition_legality.hpp"
#include "blnd/blend_stage1_proto/src/transition_sorting.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/extension_hooks.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/entity_drawing.hpp"
#include "kernel/topology/loop_kinds.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// One of the two contacts, with what the decision needs to know of it.
struct pair_member : contact_corner {
  pair_member(contact_corner const& corner, contact_side side)
      : contact_corner(corner),
        real(local_passage(contact, side).is_change_point()),
        remains(in_or_on(global_passage(contact, leaving_side).behind)),
        options(real ? contact->transitions(side) : nullptr),
        segment_ahead(find_seg_attrib(ahead(side))),
        segment_behind(find_seg_attrib(behind(side))) {}

  bool real;     // The spring changes what it touches; otherwise the contact is a dummy.
  bool remains;  // On its support.
  bl_ent_list* options;
  ATT_BL_SEG* segment_ahead;
  ATT_BL_SEG* segment_behind;

  bool caps() const { return options && options->is_cap(); }
  bool rolls_on() const { return options && !options->is_cap(); }
  bool carries_on() const { return !real && remains; }
  bool on_face() const { return is_FACE(contact->support()->entity); }

  char const* intention() const {
    if (options) return options->is_cap() ? "caps" : "rolls on";
    if (real) return "has no option";
    return remains ? "goes on" : "leaves";
  }
};

// docs/internals/transitions.md has a picture of each.
struct decision {
  char const* reason;
  std::optional<cross_transition> transition;  // Of the cross curve, if there is to be one.
};

debug_break const decision_break("Cross-Curve Decision", "Blend");

decision no_cross_curve(char const* reason) { return {reason, std::nullopt}; }
decision cross_curve(char const* reason, cross_transition const& transition) { return {reason, transition}; }

cross_transition taking(bl_ent_list* option, contact_side side) {
  cross_transition transition;
  transition.options[side] = option;
  return transition;
}

bool at_smooth_edge(blend_int const* contact) {
  return contact->boundary() && std::ranges::any_of(both_contact_sides, [&](contact_side side) {
           double t = 0.0;
           COEDGE const* coedge = contact->capping_coed(side, t);
           return coedge && bl_edge_param_smooth(coedge->edge(), t);
         });
}

class transition_table : cap_rf {
 public:
  transition_table(corner_pair const& corners, cap_rf const& context, surface const& blend_surface, BODY const* sheet,
                   bl_end_condition end, blend_how how)
      : cap_rf(context),
        b_{{corners.entering, entering_side}, {corners.leaving, leaving_side}},
        surface_(blend_surface),
        sheet_(sheet),
        end_(end),
        how_(how) {}

  decision decide() const {
    if (at_pointy_end()) return no_cross_curve("[case 0] pointy end");
    if (at_stopped_cap()) return no_cross_curve("[case 0.1] stopped cap");
    if (at_cross_curve()) return no_cross_curve("[case 0.3] a cross curve exists");
    if (COEDGE* mate = mate_on_sheet()) return cross_curve("[case 0.5] mate on the sheet", {.mate = mate});
    if (FACE* face = coincident_face()) return cross_curve("[case 0.8] coincident face", {.face = face});
    if (FACE* face = face_beyond_seam()) return cross_curve("[case 0.9] seam edge", {.face = face});
    if (at_ordinary_mitre()) return no_cross_curve("[case 0.95] ordinary mitre");
    if (auto const rolling = roll_on_by_choice()) return *rolling;
    if (auto const rolling = roll_on_in_place_of_cap()) return *rolling;

    for (contact_side const side : both_contact_sides) {
      if (b_[side].caps() && !b_[opposite(side)].real) return cap_beside_dummy(side);
    }
    if (b_.entering.caps() && b_.leaving.caps()) return both_cap();
    for (contact_side const side : both_contact_sides) {
      pair_member const& other = b_[opposite(side)];
      if (b_[side].rolls_on() && ((!other.real && !other.remains) || !other.in)) return roll_on_beside_nothing(side);
    }
    for (contact_side const side : both_contact_sides) {
      if (b_[side].rolls_on() && b_[opposite(side)].caps() && at_joint_of_the_sequence()) {
        return cross_curve("[case 6.1] one side caps, where the next edge's blend begins",
                           taking(b_[side].options, side));
      }
      if (b_[side].rolls_on() && b_[opposite(side)].caps() && cap_falls_short(opposite(side)))
        return roll_on_beside_short_cap(side);
    }
    if (b_.entering.options && b_.leaving.options) return no_cross_curve("[case 6a] one side caps");
    return no_cross_curve("WARNING: this case not yet implemented");
  }

  void trace_options() const {
    for (contact_side const side : both_contact_sides) {
      pair_member const& b = b_[side];
      QEL_TRACE(nblend_module_header, 30, "\nb%d %s", static_cast<int>(side),
                b.real      ? "options:\n"
                : b.remains ? "remains"
                            : "leaves");
      if (b.real && nblend_module_header.at_least(30)) bl_debug_bl_ent_lists(b.options, trace_detail() - 1);
    }
  }

  // Each label at a contact says what its spring would do by itself.
  void show(decision const& made, RenderingObject* drawing) const {
    for (contact_side const side : both_contact_sides) {
      show_entity(b_[side].contact->support()->entity, BLUE, drawing);
    }
    show_transition({b_.entering, b_.leaving}, surface_, drawing, made.reason);
    for (contact_side const side : both_contact_sides) {
      drawing->draw_label(b_[side].contact->point(), b_[side].intention());
    }
    if (made.transition) show_cross_path({b_.entering, b_.leaving}, surface_, RED, drawing);
  }

 private:
  template <class Test>
  bool either(Test test) const {
    return test(b_.entering) || test(b_.leaving);
  }

  bool at_pointy_end() const {
    return same_point(b_.entering.contact->point(), b_.leaving.contact->point()) ||
           (b_.entering.in == b_.leaving.in && b_.entering.out == b_.leaving.out);
  }

  bool at_stopped_cap() const {
    ATT_BL_SEG const* cap = b_.entering.segment_ahead;
    return b_.entering.in == b_.leaving.out && cap && cap->cap() && cap->stop_kind() == bl_stop_at_angle &&
           cap->stop_angle() > 0.0;
  }

  bool at_cross_curve() const {
    return either(
        [](pair_member const& b) { return b.out && has_spring_curve(b.contact) && is_cross_edge(b.segment_ahead); });
  }

  bool at_ordinary_mitre() const {
    return end_ == bl_end_mitred && either([](pair_member const& b) { return b.caps() && !b.options->entity; });
  }

  // Whether the blend of the next edge is to be joined on here.
  bool at_joint_of_the_sequence() const {
    return end_ == bl_end_closed && std::ranges::any_of(both_contact_sides, [&](contact_side side) {
             ATT_BL_SEG const* const spring = b_[side].segment_behind;
             blend_edge *own = nullptr, *neighbour = nullptr;
             return spring && spring->seq_coed(end_ahead(side), sequence, own, neighbour) && neighbour;
           });
  }

  // Whether the face that is to cap an open end stops before it comes to the blended edge, as a floor does with a
  // rounded rim. The next face then leads on past this section, where the ball has another support.
  bool cap_falls_short(contact_side side) const {
    bl_ent_list const* const cap = b_[side].options;
    auto const* const crossed = entity_cast<COEDGE>(cap->entity);
    if (end_ != bl_end_open || !edge || !crossed || cap->kind != bl_option_non_univex) return false;
    return std::ranges::none_of(vertices_of(crossed->edge()), [&](VERTEX const* vertex) {
      return vertex == edge->edge->start() || vertex == edge->edge->end();
    });
  }

  decision roll_on_beside_short_cap(contact_side side) const {
    cross_transition transition = taking(b_[side].options, side);
    transition.stop = b_[opposite(side)].contact;
    return cross_curve("[case 6.2] one side caps, but with a face that falls short", transition);
  }

  COEDGE* mate_on_sheet() const {
    if (!b_.entering.in || !b_.leaving.in) return nullptr;
    for (FACE const* face : faces_of(sheet_)) {
      if (find_expblend_attrib(face)) continue;
      for (COEDGE const* back : coedges_of(face)) {
        COEDGE* mate = back->partner();
        if (mate && mate->partner() == back && runs_across(find_seg_attrib(mate)) &&
            same_point(mate->start()->position(), b_.entering.contact->point()) &&
            same_point(mate->end()->position(), b_.leaving.contact->point())) {
          return mate;
        }
      }
    }
    return nullptr;
  }

  bool has_blend_radius(FACE const* face) const {
    double const own = blend_surface_radius(surface_);
    double const theirs = face->geometry() ? blend_surface_radius(face->geometry()->equation()) : 0.0;
    return own != 0.0 && theirs != 0.0 && std::fabs(own - (face->sense() == REVERSED ? -theirs : theirs)) < QELresabs;
  }

  static bool smooth(COEDGE const* coedge) { return cap_edge_convexity(coedge->edge()) & cvty_tangent; }
  bool univex(COEDGE const* coedge) const {
    return cap_edge_convexity(coedge->edge()) & (convex ? cvty_convex : cvty_concave);
  }

  // The coedges of the body that the two springs cross, if both have partners.
  std::optional<entering_and_leaving<COEDGE*>> crossed_coedges() const {
    entering_and_leaving<COEDGE*> const crossed{b_.entering.contact->sequence_coed(entering_side),
                                                b_.leaving.contact->sequence_coed(leaving_side)};
    auto const has_partner = [](COEDGE const* coedge) { return coedge && coedge->partner(); };
    if (!has_partner(crossed.entering) || !has_partner(crossed.leaving)) return std::nullopt;
    return crossed;
  }

  // Both springs run into one face of the blend's own radius, one across a smooth edge and one across a sharp one.
  FACE* coincident_face() const {
    auto const crossed = crossed_coedges();
    if (!crossed || crossed->entering->partner()->loop() != crossed->leaving->partner()->loop()) return nullptr;
    FACE* face = crossed->entering->partner()->face();
    if (!has_blend_radius(face)) return nullptr;
    for (contact_side const side : {leaving_side, entering_side}) {
      COEDGE const* sharp = (*crossed)[side];
      COEDGE const* tangent = (*crossed)[opposite(side)];
      if (b_[side].real && smooth(tangent) && !smooth(sharp) && univex(sharp) &&
          (smooth_edge_to_an_equal_round_may_be_of_either_kind() || univex(tangent))) {
        return face;
      }
    }
    return nullptr;
  }

  // The contacts lie at the two ends of a smooth edge, beyond which is a face of the blend's own radius.
  FACE* face_beyond_seam() const {
    auto const crossed = b_.entering.real && b_.leaving.real ? crossed_coedges() : std::nullopt;
    if (!crossed) return nullptr;
    auto const [first, second] = *crossed;
    COEDGE const* before = first->partner()->previous();
    COEDGE const* after = second->partner()->next();
    COEDGE const* seam = before == after    ? after->partner()
                         : first == after   ? first->partner()
                         : second == before ? second->partner()
                                            : nullptr;
    bool const found = seam && same_point(b_.leaving.contact->point(), second->start()->position()) &&
                       same_point(b_.entering.contact->point(), first->end()->position()) &&
                       has_blend_radius(seam->face()) && smooth(seam) && !univex(seam);
    return found ? seam->face() : nullptr;
  }

  std::optional<decision> roll_on_by_choice() const {
    for (contact_side const side : both_contact_sides) {
      if (b_[side].rolls_on() && b_[opposite(side)].carries_on() && b_[opposite(side)].in &&
          may_take(*b_[side].options, side)) {
        return cross_curve("[case 1] one side rolls on", taking(b_[side].options, side));
      }
    }
    auto const idle = [](pair_member const& b) { return !b.options && b.remains && b.in; };
    auto const at_scar = [&](pair_member const& b) { return trans_scar_int(b.contact, edge, sense_mismatch()); };
    if (idle(b_.entering) && idle(b_.leaving) && either(at_scar)) return cross_curve("[case scar]", {});
    if (!b_.entering.rolls_on() || !b_.leaving.rolls_on()) return std::nullopt;
    return cross_curve("[case 2] both sides roll on", {.options = {b_.entering.options, b_.leaving.options}});
  }

  bool may_take(bl_ent_list const& rollon, contact_side side) const {
    if (leaves_a_fillet_at_its_end(rollon, side)) {
      open_end_follow_ons::note_one();
      if (open_end_follow_ons::forbidden()) return false;
    }
    if (!is_EDGE(rollon.entity) && !closes_in_beyond_a_land(rollon, side)) return true;
    if (follows_its_chain(rollon, side)) return true;
    if (turns_along_a_foot(rollon, side) || rolls_into_an_undercut(rollon, side)) return false;
    far_edge_follow_ons::note_one();
    return !far_edge_follow_ons::forbidden();
  }

  // The ball rests on the far edge of a land, or on what an earlier round has left of that, and comes to a flat wall.
  // Along the foot of this it would turn away from its edge, and leave a part of that sharp.
  bool turns_along_a_foot(bl_ent_list const& rollon, contact_side side) const {
    EDGE const* const onto = entity_cast<EDGE>(rollon.entity);
    EDGE const* const rest = entity_cast<EDGE>(b_[opposite(side)].contact->support()->entity);
    auto const is_flat = [](FACE const* face) { return is_PLANE(face->geometry()); };
    return balls_on_far_edges_stop_at_walls() && convex && b_[side].on_face() && onto && rest &&
           blend_edge_convexity(onto) == concave_edge_class && blend_edge_convexity(rest) != concave_edge_class &&
           std::ranges::all_of(faces_of(onto), is_flat);
  }

  // A fillet that rests on the far edge of a wall comes to the end of an older round, as on the lip of an undercut
  // slot. Along that, the ball would roll off the wall, and leave a gap under the lip.
  bool rolls_into_an_undercut(bl_ent_list const& rollon, contact_side side) const {
    EDGE const* const onto = entity_cast<EDGE>(rollon.entity);
    EDGE const* const rest = entity_cast<EDGE>(b_[side].contact->support()->entity);
    return balls_on_far_edges_stop_at_walls() && !convex && onto && rest &&
           blend_edge_convexity(onto) == concave_edge_class && blend_edge_convexity(rest) == convex_edge_class;
  }

  // The wall beside the next edge of the chain has a far edge, too. Straight on, the ball would leave that edge sharp.
  bool follows_its_chain(bl_ent_list const& rollon, contact_side side) const {
    EDGE const* const rim = entity_cast<EDGE>(rollon.entity);
    if (!rim || !sequence || !edge || b_[side].on_face()) return false;
    return std::ranges::any_of(coedges_of(rim), [&](COEDGE const* on_wall) {
      FACE const* const wall = on_wall->face();
      auto const lies_beside = [&](blend_edge const* each) { return each->edge && each->edge->coedge(wall); };
      return !lies_beside(edge) && std::ranges::any_of(sequence->edges(), lies_beside);
    });
  }

  // A ball that rests on a fillet, and follows no chain, may come to the round over which that has gone on.
  bool leaves_a_fillet_at_its_end(bl_ent_list const& rollon, contact_side side) const {
    FACE const* const beyond = entity_cast<FACE>(rollon.entity);
    return beyond && !sequence && bends_round_the_ball(b_[side].contact, beyond, rollon.par.uv, convex);
  }

  // An older round at the end of a land bends round the ball, which may find no place before the wall opposite.
  bool closes_in_beyond_a_land(bl_ent_list const& rollon, contact_side side) const {
    FACE const* const beyond = entity_cast<FACE>(rollon.entity);
    auto const lies_beside = [&](blend_edge const* each) { return each->edge && each->edge->coedge(beyond); };
    return beyond && sequence && std::ranges::none_of(sequence->edges(), lies_beside) &&
           bends_round_the_ball(b_[side].contact, beyond, rollon.par.uv, convex);
  }

  std::optional<decision> roll_on_in_place_of_cap() const {
    for (contact_side const side : both_contact_sides) {
      if (must_roll_on_to_close(side) && may_take(*b_[side].options->next, side)) {
        return cross_curve("[case 2.5] the other side rolls on ahead", taking(b_[side].options->next, side));
      }
    }
    for (contact_side const side : both_contact_sides) {
      if (b_[opposite(side)].carries_on() &&
          (!springs_roll_along_edges_only_beside_a_face() || b_[opposite(side)].on_face()) && asked_to_roll(side) &&
          can_roll_along_edges(side)) {
        return cross_curve(side == leaving_side ? "[case 2.9a] rolls along edges" : "[case 2.8a] rolls along edges",
                           taking(edge_rollon(b_[side].options), side));
      }
    }
    return std::nullopt;
  }

  bool asked_to_roll(contact_side side) const {
    pair_member const& b = b_[side];
    return how_ == bl_how_roll_on && b.segment_ahead && b.segment_behind && b.caps() && edge_rollon(b.options);
  }

  bool can_roll_along_edges(contact_side side) const {
    return edges_possible(b_[side].segment_ahead, sequence, point_curve, b_[opposite(side)].contact->support());
  }

  // This spring would rather cap, and the other one goes on to its next change. If this one is still off its face in
  // the section there, no cap can close the end, and it has to roll on too, where it may:
  //
  //             the contact                beside
  //      own ------- o - - - - - - - - - - - : - - -   off its face
  //                                          :
  //    other ------- o --------------------- o next
  bool must_roll_on_to_close(contact_side side) const {
    pair_member const& own = b_[side];
    contact_side const other_side = opposite(side);
    ATT_BL_SEG const* other_spring = find_seg_attrib(b_[other_side].in);
    bool const would_rather_cap = own.caps() && is_rollon(own.options->next);
    bool const cap_begins = own.out && own.segment_ahead && own.segment_ahead->cap();
    bool const other_goes_on = b_[other_side].carries_on() && other_spring;
    if (end_ != bl_end_closed || !would_rather_cap || !cap_begins || !other_goes_on) return false;
    if (comes_to_a_hole(side) || comes_to_a_tight_round(side) || goes_on_above_a_gap(side)) return false;

    blend_int* const next = other_spring->contact(end_ahead(other_side));
    blend_int const* const beside = find_matching_blend_int(next, own.contact->support(), point_curve);
    bl_ent_list const* const onward =
        global_passage(next, other_side).leaves() ? next->transitions(other_side) : nullptr;
    bool const follows = is_rollon(onward) && !goes_on_before_a_wall(side, *next, *onward);
    bool const may_roll_on = follows ? may_follow_rollon(side, *onward) : may_roll_on_alone();
    return may_roll_on && beside && global_passage(beside, side).ahead == bl_cont_out && within_cap(beside, side);
  }

  // The next blend of the chain takes over above the gap, and the cap goes on across that.
  bool goes_on_above_a_gap(contact_side side) const {
    return b_[side].segment_ahead->contact(end_ahead(side))->is_above_gap();
  }

  // An older round that is too tightly curved to carry the ball cuts the blend off, as it does for smaller balls, whose
  // springs come back to the face beyond it.
  bool comes_to_a_tight_round(contact_side side) const {
    ENTITY const* const onto = b_[side].options->next->entity;
    if (crosses_tight_round(b_[side].contact, onto, surface_, convex, sequence)) return true;
    return fillets_round_corners_rest_on_near_walls() && convex && b_[side].on_face() && is_EDGE(onto) &&
           at_smooth_edge(b_[side].contact);
  }

  // A hole in the land cuts a fillet off, which goes on beyond it.
  bool comes_to_a_hole(contact_side side) const {
    EDGE const* const rim = entity_cast<EDGE>(b_[side].options->next->entity);
    FACE const* const land = entity_cast<FACE>(b_[side].contact->support()->entity);
    COEDGE const* const own = rim && land ? rim->coedge(land) : nullptr;
    return fillets_round_corners_rest_on_near_walls() && !convex && own && is_hole_loop(own->loop());
  }

  // A fillet goes on round a corner where there is no room before the wall beyond, or where it is higher than its own.
  // It rests on the far edge, as it does beside straight edges.
  bool goes_on_before_a_wall(contact_side side, blend_int const& next, bl_ent_list const& onward) const {
    return fillets_round_corners_rest_on_near_walls() && !convex && may_rest_on_far_edge(*b_[side].options) &&
           is_FACE(onward.entity) && at_smooth_edge(&next);
  }

  bool may_rest_on_far_edge(bl_ent_list const& cap) const {
    EDGE const* const far = entity_cast<EDGE>(cap.next->entity);
    return far && sequence ? !touches_sequence(far, *sequence) : cap.kind == bl_option_univex;
  }

  static bool is_rollon(bl_ent_list const* option) { return option && !option->is_cap(); }

  // Whether the cap that begins at the contact of that side is still there at another contact of the same spring. An
  // end cap closes the blend for good.
  bool within_cap(blend_int const* place, contact_side side) const {
    pair_member const& own = b_[side];
    if (is_end_cap(own.segment_ahead)) return true;
    bool const backward = own.contact->support()->reversed;
    return side == leaving_side ? place->between(own.contact, own.segment_ahead->end(), backward)
                                : place->between(own.segment_ahead->start(), own.contact, backward);
  }

  // The same where the other spring goes on as it is. On a ring of one edge both would only come back to their start.
  bool may_roll_on_alone() const {
    bool const ring_of_one = edge && !edge->seq->last && edge->prev == edge && edge->next == edge;
    return springs_may_roll_on_alone() && !ring_of_one;
  }

  // Further ahead the other spring rolls on to `onward`. May this one, which would rather cap, roll on as well? The
  // first row that fits decides:
  //
  //           with `consistent_capping`, the default      without
  //    no     it would be an end cap, `onward` is a face, the boundary of the support leads to the sequence, and that
  //           ends in a mitre, with this edge             ends in a mitre, since version 15
  //    yes    the edge here is smooth,                    it would be a side cap, or `onward` is an edge,
  //           or a support is no face, unless the ball    or the version is before 14
  //           comes back to this one round a ring
  //    yes    the user has asked for rolling on. But where the boundary leads to the last edge of the sequence, there
  //           has to be an edge to roll on to that follows the spring
  //    no     else
  bool may_follow_rollon(contact_side side, bl_ent_list const& onward) const {
    pair_member const& own = b_[side];
    bool const face_beyond_end_cap = is_end_cap(own.segment_ahead) && is_FACE(onward.entity);
    // The edge of the sequence to which the boundary of the support leads from here, if one was found.
    blend_edge* found = nullptr;
    if (edge && own.segment_behind) own.segment_behind->seq_coed(end_ahead(side), sequence, found);
    bool const loop_with_sequence = edge && own.contact->support()->reversed == (edge->sense == REVERSED);
    blend_end const end_of_loop = loop_with_sequence ? at_end : at_start;
    blend_end const end_of_pass = follows_loop(side) ? end_of_loop : opposite(end_of_loop);

    if (consistent_capping()) {
      // The end that is asked about is the one to which the loop runs, even where the pass comes from there.
      if (face_beyond_end_cap && found && ends_in_mitre(end_of_loop) && !edge->neighbour(end_of_loop)) return false;
      bool const on_faces = b_.entering.on_face() && b_.leaving.on_face();
      bool const is_capped_all_the_same = own.on_face() && rolls_round_a_ring(own.contact, edge);
      if (at_smooth_edge(own.contact) || !(on_faces || is_capped_all_the_same)) return true;
    } else {
      if (face_beyond_end_cap && found && ends_in_mitre(end_of_pass) && springs_do_not_follow_into_a_mitre()) {
        return false;
      }
      if (!face_beyond_end_cap || !following_on_to_a_face_must_be_asked_for()) return true;
    }
    return how_ == bl_how_roll_on && (!found || found->neighbour(end_of_pass) ||
                                      blend_transition_possible(own.options->next, own.contact, min_takeover_cosine));
  }

  bool ends_in_mitre(blend_end end) const {
    blend_node const* node = edge->seq->node(end);
    return node && node->kind == bl_node_mitre;
  }

  decision cap_beside_dummy(contact_side side) const {
    bl_ent_list* option = face_rollon(b_[side].options);
    bool const may_roll_on = option && rolls_on_at_open_end(side, *option);
    if (may_roll_on) open_end_follow_ons::note_one();
    if (!may_roll_on || open_end_follow_ons::forbidden()) return no_cross_curve("[case 3] one side caps");
    return cross_curve("[case 3.1] But end is open, and rollon possible", taking(option, side));
  }

  // That face goes on beside the edge. A ball that rests on an earlier blend instead follows that.
  bool leaves_own_face(contact_side side) const {
    return std::ranges::any_of(coedges_of(edge->edge),
                               [&](COEDGE const* each) { return each->face() == b_[side].contact->support()->entity; });
  }

  // An older round may go over into the next one while the ball still rests on the far edge of the face opposite.
  bool follows_smooth_face_along_edge(contact_side side, bl_ent_list const& option) const {
    if (!fillets_round_corners_rest_on_near_walls() || !b_[side].on_face() || !at_smooth_edge(b_[side].contact) ||
        leaves_own_face(side) ||
        !test_rollon_curvature(b_[side].contact, b_[side].in, static_cast<FACE const*>(option.entity), option.par.uv,
                               true))
      return false;
    far_edge_follow_ons::note_one();
    return !far_edge_follow_ons::forbidden();
  }

  // Only the extended interface has chamfers between any two faces.
  bool chamfer_may_go_on() const {
    return tvk_set_const_chamfer_callback && chamfers_go_on_beside_their_edge() &&
           get_blend_type(find_ffblend_attrib(edge->edge)) == bl_type_chamfer;
  }

  // How far the point from which the chamfer is measured lies from its own face, and from the other one.
  std::optional<std::array<double, 2>> chamfer_offsets(contact_side side) const {
    blend_int const* const contact = b_[side].contact;
    std::optional<QELposition> centre;
    if (auto const* const swept = spl_sur_of<var_blend_spl_sur>(surface_)) {
      v_bl_contacts const slice = swept->eval_springs(contact->param(), 0);
      if (slice.made()) centre = slice.centre();
    } else if (curve const* const spine = point_curve ? point_curve->cur() : nullptr) {
      centre = spine->eval_position(spine->foot_param(contact->point()));
    }
    if (!centre) return std::nullopt;
    return std::array{distance(*centre, contact->point()), distance(*centre, b_[opposite(side)].contact->point())};
  }

  // The next face may go on beside the edge just as its own does.
  bool follows_next_face_along_edge(contact_side side, FACE const* onto, FACE const* staying, COEDGE* last) const {
    pair_member const& own = b_[side];
    if (!own.segment_behind || !at_smooth_edge(own.contact) || !leaves_own_face(side)) return false;
    bool const rising = own.segment_behind->contact(end_behind(side))->param() < own.contact->param();
    auto const stays = [&](std::array<double, 2> const& radii) {
      return stays_beside_edge(own.contact, rising, onto, staying, radii, last, convex);
    };
    if (double const radius = std::fabs(blend_surface_radius(surface_)); radius > 0.0) return stays({radius, radius});
    std::optional<std::array<double, 2>> const offsets = chamfer_may_go_on() ? chamfer_offsets(side) : std::nullopt;
    if (!offsets || !stays(*offsets)) return false;
    chamfer_follow_ons::note_one();
    return !chamfer_follow_ons::forbidden();
  }

  bool rolls_on_at_open_end(contact_side side, bl_ent_list const& option) const {
    pair_member const& other = b_[opposite(side)];
    if (!open_ends_may_roll_on_to_a_face() || !edge || end_ != bl_end_open || !other.remains ||
        (consistent_capping() && (!b_.entering.in || !b_.leaving.in))) {
      return false;
    }
    if (!other.on_face()) return follows_smooth_face_along_edge(side, option);
    auto const* staying = static_cast<FACE const*>(other.contact->support()->entity);
    auto const* onto = static_cast<FACE const*>(option.entity);
    COEDGE* coedge = edge->edge->coedge();
    bool const leaving = side == leaving_side;
    if ((coedge->face() == staying) == leaving) coedge = coedge->partner();  // The one that leaves this end's vertex.
    if (faces_have_edge_at_coedge(leaving ? onto : staying, leaving ? staying : onto, coedge)) return false;
    if (open_ends_keep_to_their_edge() && follows_next_face_along_edge(side, onto, staying, coedge)) return true;
    if (open_ends_keep_to_their_edge() && leaves_own_face(side) &&
        bends_round_the_ball(b_[side].contact, onto, option.par.uv, convex)) {
      return false;
    }
    if (test_rollon_curvature(b_[side].contact, b_[side].in, onto, option.par.uv, true)) return true;
    open_end_caps::note_one();
    return open_end_caps::forbidden();
  }

  decision both_cap() const {
    cross_transition const along_edges{.options = {edge_rollon(b_.entering.options), edge_rollon(b_.leaving.options)}};
    if (asked_to_roll(entering_side) && asked_to_roll(leaving_side) && can_roll_along_edges(leaving_side) &&
        can_roll_along_edges(entering_side)) {
      return cross_curve("[case 3.5] both sides roll along edges", along_edges);
    }
    if (!closed_ends_may_roll_along_edges() || (consistent_capping() && (!b_.entering.in || !b_.leaving.in)) ||
        end_ != bl_end_closed || !along_edges.options.entering || !along_edges.options.leaving ||
        (is_side_cap(b_.entering.segment_ahead) && is_side_cap(b_.leaving.segment_ahead))) {
      return no_cross_curve("[case 4] both sides cap");
    }
    return cross_curve("[case 4.1] But end is closed, and rollon possible", along_edges);
  }

  decision roll_on_beside_nothing(contact_side side) const {
    blend_int const* other = b_[opposite(side)].contact;
    if (!is_FACE(b_[side].options->entity) || has_spring_curve(other) || !other->marked()) {
      return no_cross_curve("[case 5] the other side is off its support");
    }
    return cross_curve("[case 5.1] But it is a marked point", taking(b_[side].options, side));
  }

  entering_and_leaving<pair_member> b_;
  surface const& surface_;
  BODY const* sheet_;
  bl_end_condition end_;
  blend_how how_;
};

}  // namespace

std::optional<cross_transition> rationalise_transitions(corner_pair const& corners, cap_rf const& context,
                                                        surface const& blend_surface, BODY const* sheet,
                                                        bl_end_condition end, blend_how how) {
  transition_table const table(corners, context, blend_surface, sheet, end, how);
  table.trace_options();
  decision const made = table.decide();
  QEL_TRACE(nblend_module_header, 30, "\n%s", made.reason);
  show_at_break(decision_break, [&](RenderingObject* drawing) { table.show(made, drawing); });
  return made.transition;
}

}  // namespace qel
