#include "blnd/blend_stage1_proto/src/transition_sorting.hpp"

#include <algorithm>
#include <optional>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/src/roll_on_tests.hpp"
#include "blnd/blend_stage1_proto/src/transition_legality.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

void put_preferred_first(blend_int* contact, contact_side side) {
  std::vector<bl_ent_list*> others;
  for (bl_ent_list* option = contact->transitions(side); option; option = option->next) {
    if (!option->preferred) others.push_back(option);
  }
  for (bl_ent_list* option : others) contact->demote(option, side);
}

// Whether the run of side caps ahead ends at a finished cross edge.
bool leads_to_cross_edge(COEDGE const* corner, contact_side side) {
  std::vector<COEDGE*> ring = ring_from(corner, follows_loop(side));
  ring.pop_back();
  for (COEDGE const* coedge : ring) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (segment && !is_side_cap(segment)) return is_cross_edge(segment);
  }
  return false;
}

COEDGE* partner_of(COEDGE const* coedge) { return coedge ? coedge->partner() : nullptr; }

bool turns_back(COEDGE const* first, COEDGE const* second, double tolerance) {
  QELunit_vector const in = coedge_end_dir(first);
  QELunit_vector const out = coedge_start_dir(second);
  return dot(in, out) <= 0.0 && cross(in, out).len() <= tolerance;
}

// An end cap at a mitred end, with the coedge of the sequence that it was found from.
struct mitred_end {
  blend_int const* contact;      // Of the cap, on the side being sorted.
  blend_int const* far_contact;  // Its other one.
  COEDGE const* seq_coedge;
  contact_side side;

  bool reaches_mitre(blend_edge const* edge) const {
    bool const own_sense = follows_loop(side) == (seq_coedge->sense() == FORWARD);
    return edge && edge->start_cond((edge->sense == REVERSED) == own_sense) == bl_end_mitred;
  }

  // The spring leaves across the next edge at a vertex of four, where both pairs of edges form cusps.
  bool at_cusp(surface const& blend_surface, bl_point_curve const* spine) const {
    COEDGE const* arriving = side == leaving_side ? seq_coedge->partner() : seq_coedge;
    if (!partner_of(arriving)) return false;
    COEDGE const* left = arriving->next()->partner();
    COEDGE const* right = arriving->partner()->previous()->partner();
    if (!left || !right || left->next()->partner() != right->previous()) return false;

    COEDGE const* crossed = contact->sequence_coed(side);
    COEDGE const* first = side == leaving_side ? crossed : seq_coedge;
    COEDGE const* second = side == leaving_side ? seq_coedge : crossed;
    if (!partner_of(crossed) || first->next() != second) return false;
    double const tolerance = QELresabs / distance(contact->spine_P(blend_surface, spine), contact->point());
    return turns_back(first, second, tolerance) &&
           turns_back(first->partner()->previous(), second->partner()->next(), tolerance);
  }

  bool at_seam(surface const& blend_surface) const {
    return !far_contact->change() && at_closed_surface_seam(contact, blend_surface) &&
           at_closed_surface_seam(far_contact, blend_surface);
  }

  // Only smooth edges lie between the sequence and the contact, and there is nothing to cap against.
  bool runs_on_smoothly(blend_int const* other) const {
    if (!springs_may_run_smoothly_past_a_mitre() || !is_FACE(contact->support()->entity) ||
        !is_FACE(far_contact->support()->entity)) {
      return false;
    }
    COEDGE const* crossed = contact->sequence_coed(side);
    if (!crossed || crossed->face() != seq_coedge->face()) return false;
    for (COEDGE const* coedge : ring_from(crossed, follows_loop(side))) {
      if (coedge == seq_coedge) break;
      if (!(cap_edge_convexity(coedge->edge()) & cvty_tangent)) return false;
    }
    return in_or_on(other->before()) && !other->change();
  }
};

// The spring stands on an edge that it can roll along, and the other has not met anything yet.
bool rolls_on_own_edge(blend_int const* contact, blend_int const* other, contact_side side) {
  COEDGE const* coedge = is_FACE(contact->support()->entity) ? nullptr : contact->capping_coed(side);
  bl_ent_list const* option = edge_rollon(contact->transitions(side));
  return coedge && option && option->entity == coedge->edge() && in_or_on(other->before()) &&
         other->before() == other->after() && other == other->support()->first_int(follows_loop(side));
}

// The mitre itself closes the blend, so its option comes first, and names no entity.
void offer_mitre(blend_int* contact, contact_side side) {
  bl_ent_list const* cap = bl_ent_list::cap_option(contact->transitions(side));
  if (cap && !cap->entity) return;
  bl_ent_list mitre;
  mitre.kind = bl_option_univex;
  contact->add_transition(mitre, side);
}

bool stays_on_beside(blend_int* contact, bool after, support_entity* other_support, bl_point_curve const* spine) {
  blend_int const* match = find_matching_blend_int(contact, other_support, spine);
  return match && (after != other_support->reversed ? match->global_after() : match->global_before()) != bl_cont_out;
}

// Whether the loop leads from the one place to the other without a kink.
bool smooth_run(COEDGE const* from, double from_t, COEDGE const* to, double to_t, double tolerance) {
  if (from == to && from_t < to_t) return true;
  for (COEDGE const* coedge : ring_of(from)) {
    COEDGE const* next = coedge->next();
    QELunit_vector const in = coedge_end_dir(coedge);
    QELunit_vector const out = coedge_start_dir(next);
    if (dot(in, out) < 0.0 || cross(in, out).len() > tolerance) return false;
    if (next == to && next->start_param() < to_t) return true;
  }
  return false;
}

bool edges_bridge_gap(ATT_BL_SEG const* first, ATT_BL_SEG const* last, blend_seq const* seq,
                      bl_point_curve const* spine, support_entity* other_support) {
  ATT_BL_SEG const* before = find_seg_attrib(first->coedge()->previous());
  ATT_BL_SEG const* after = find_seg_attrib(last->coedge()->next());
  if (!is_spring_edge(before) || !is_spring_edge(after) || before->end_seq_coed(seq) || after->start_seq_coed(seq) ||
      !stays_on_beside(first->start(), true, other_support, spine) ||
      !stays_on_beside(last->end(), false, other_support, spine)) {
    return false;
  }

  double from_t = 0.0;
  double to_t = 0.0;
  COEDGE const* from = first->start()->sequence_coed(leaving_side, from_t);
  COEDGE const* to = last->end()->sequence_coed(entering_side, to_t);
  if (!from || !to || from->loop() != to->loop() ||
      dot(coedge_end_dir(before->coedge()), coedge_param_dir(from, from_t)) < min_takeover_cosine ||
      dot(coedge_start_dir(after->coedge()), coedge_param_dir(to, to_t)) < min_takeover_cosine) {
    return false;
  }
  double const width =
      distance(first->start()->point(), find_matching_blend_int(first->start(), other_support, spine)->point());
  return smooth_run(from, from_t, to, to_t, 0.1 * QELresabs / width);
}

// Where the first cap option belongs among the others.
enum class cap_place { as_it_is, first, last };

struct wanted_order {
  cap_place cap = cap_place::as_it_is;
  bool offers_mitre = false;  // Before that, the mitre itself is offered as a cap.
};

// The options of one contact, and what lies round it on the proto face.
struct sorted_contact {
  blend_int* contact;
  blend_int* other;
  COEDGE* corner;
  contact_side side;
  blend_seq const* seq;

  bl_ent_list* options() const { return contact->transitions(side); }
};

// How tightly a face bends round the ball there; at most 0 where it bends away. None where it is not known on which
// side the ball lies.
std::optional<double> bend_round_ball(sorted_contact const& at, FACE const* face) {
  ATT_BL_SEG const* const segment = find_seg_attrib(at.corner);
  if (!segment || segment->convexity() == bl_convexity_unknown) return std::nullopt;
  std::unique_ptr<surface> const shape = outward_surface(face);
  surface_foot const foot = shape->find_foot(at.contact->point(), NULL_REF, {.curvatures = true});
  auto const [one, other] = foot.curvatures.curvature;
  return segment->convexity() == bl_convex ? std::max(one, other) : std::max(-one, -other);
}

// Whether the face onto which the spring would roll bends round the ball about as tightly as that is round, as an
// earlier round does. The path of the ball would turn off there within less than its radius. So it stays on its way,
// and the blend crosses that face.
bool bends_too_tightly(sorted_contact const& at) {
  constexpr double tight = 0.5;
  bl_ent_list const* const onto = face_rollon(at.options());
  double const ball = onto ? bend_round_ball(at, at.corner->face()).value_or(0.0) : 0.0;
  return ball > 0.0 && *bend_round_ball(at, static_cast<FACE const*>(onto->entity)) > tight * ball;
}

bool comes_to_tight_round(sorted_contact const& at, surface const& blend_surface) {
  bl_ent_list const* const onto = face_rollon(at.options());
  ATT_BL_SEG const* const segment = onto ? find_seg_attrib(at.corner) : nullptr;
  return segment && segment->convexity() != bl_convexity_unknown &&
         crosses_tight_round(at.contact, onto->entity, blend_surface, segment->convexity() == bl_convex, at.seq);
}

// Whether the ball comes to a face that is tangent to the one before, and has room on both, as the wall of a boss and
// the round on its top, or the bend of a pipe and its straight part. A cap would cut the blend off there, along a line
// where it all but touches that face.
bool comes_to_tangent_face(sorted_contact const& at) {
  bl_ent_list const* const onto = face_rollon(at.options());
  FACE const* const from = entity_cast<FACE>(at.contact->support()->entity);
  double t = 0.0;
  COEDGE const* const crossed = at.contact->capping_coed(at.side, t);
  if (!onto || !from || !crossed || !bl_edge_param_smooth(crossed->edge(), t)) return false;

  // A chamfer is as wide as the ball is big.
  auto const* const marker = find<ATTRIB_EXPBLEND>(at.corner->face());
  auto const* const blend = marker ? entity_cast<ATTRIB_FFBLEND>(marker->imp_blend()) : nullptr;
  double const ball = blend ? 1.0 / std::max(blend->blend_size(true), blend->blend_size(false))
                            : bend_round_ball(at, at.corner->face()).value_or(0.0);
  // An equal round is just too tight for the ball.
  auto const leaves_room = [&](FACE const* face) {
    std::optional<double> const bend = bend_round_ball(at, face);
    return bend && *bend * (1.0 / ball + QELresabs) < 1.0;
  };
  return ball > 0.0 && leaves_room(from) && leaves_room(static_cast<FACE const*>(onto->entity));
}

// Whether the face ends at an edge on which the ball is to rest beside other edges of its chain, or at one that goes on
// smoothly into that, round the corner of a wall.
bool comes_to_far_edge(sorted_contact const& at) {
  bl_ent_list const* const onto = at.seq && at.seq->far_edges.size() > 1 ? edge_rollon(at.options()) : nullptr;
  FACE const* const face = entity_cast<FACE>(at.contact->support()->entity);
  COEDGE const* const met = onto && face ? static_cast<EDGE*>(onto->entity)->coedge(face) : nullptr;
  if (!met) return false;
  auto const goes_on = [](COEDGE const* before, COEDGE const* after) {
    return dot(coedge_end_dir(before), coedge_start_dir(after)) > 1.0 - QELresfit;
  };
  for (bool const forwards : {true, false}) {
    COEDGE const* last = nullptr;
    for (COEDGE const* each : ring_from(met, forwards)) {
      if (last && !(forwards ? goes_on(last, each) : goes_on(each, last))) break;
      if (std::ranges::find(at.seq->far_edges, each->edge()) != at.seq->far_edges.end()) return true;
      last = each;
    }
  }
  return false;
}

wanted_order order_at_corner(sorted_contact const& at, bool end_is_known, bl_end_condition end,
                             bl_point_curve const* spine, surface const& blend_surface) {
  auto const [contact, other, corner, side, seq] = at;
  ATT_BL_SEG const* ahead = find_seg_attrib(corner);
  if (!ahead || !ahead->cap()) return {};

  bool const mitre = end == bl_end_mitred && is_end_cap(ahead);
  bool rolls_past_mitre = false;
  bool prefer_cap = false;
  blend_edge* edge = nullptr;
  blend_edge* neighbour = nullptr;
  ATT_BL_SEG const* behind = find_seg_attrib(follows_loop(side) ? corner->previous() : corner->next());
  if (COEDGE const* seq_coedge = behind ? behind->seq_coed(end_ahead(side), seq, edge, neighbour) : nullptr) {
    mitred_end const cap{ahead->contact(end_behind(side)), ahead->contact(end_ahead(side)), seq_coedge, side};
    bool const only_rolls_on = !bl_ent_list::cap_option(at.options()) && face_rollon(at.options());
    rolls_past_mitre = mitre && cap.reaches_mitre(edge) &&
                       (cap.at_cusp(blend_surface, spine) || cap.at_seam(blend_surface) ||
                        (only_rolls_on && cap.runs_on_smoothly(other)));
    if (!end_is_known && end == bl_end_unknown) end = neighbour ? bl_end_closed : bl_end_open;
    prefer_cap =
        edge && edge == neighbour && !seq->last && corner->face()->loop()->next() && !face_rollon(at.options());
  } else {
    prefer_cap = is_side_cap(ahead) &&
                 (!leads_to_cross_edge(corner, side) || (end == bl_end_vertex_blend && bends_too_tightly(at)));
  }

  if (balls_roll_on_to_tangent_faces() && end == bl_end_closed && is_side_cap(ahead) && comes_to_tangent_face(at))
    return {.cap = cap_place::last};

  bool const passes_mitre = mitre && (rolls_past_mitre || rolls_on_own_edge(contact, other, side));
  wanted_order wanted{.offers_mitre = mitre && !passes_mitre};
  bool const finds_no_room = end == bl_end_closed && comes_to_tight_round(at, blend_surface);
  if (prefer_cap || end == bl_end_open || finds_no_room) {
    wanted.cap = cap_place::first;
  } else if (passes_mitre || (end == bl_end_closed && !caps_keep_their_rank_where_the_sequence_goes_on())) {
    wanted.cap = cap_place::last;
  }
  return wanted;
}

}  // namespace

void sort_transitions(blend_int* contact, blend_int* other, COEDGE* corner, contact_side side, blend_seq const* seq,
                      bool end_is_known, bool preferred_only, bl_end_condition end, bl_point_curve const* spine,
                      surface const& blend_surface) {
  if (!contact->transitions(side)) return;
  if (preferred_only) return put_preferred_first(contact, side);

  wanted_order const wanted =
      order_at_corner({contact, other, corner, side, seq}, end_is_known, end, spine, blend_surface);
  if (wanted.offers_mitre) offer_mitre(contact, side);
  bl_ent_list* const cap = bl_ent_list::cap_option(contact->transitions(side));
  if (wanted.cap == cap_place::first) contact->promote(cap, side);
  if (wanted.cap == cap_place::last) contact->demote(cap, side);
  if (comes_to_far_edge({contact, other, corner, side, seq}))
    contact->promote(edge_rollon(contact->transitions(side)), side);
}

bool edges_possible(ATT_BL_SEG* segment, blend_seq const* seq, bl_point_curve const* spine,
                    support_entity* other_support) {
  if (!is_side_cap(segment)) return false;
  if (segment->edges_possible() != bl_edges_untested) return segment->edges_possible() == bl_edges_are_possible;

  // A seam may divide the side cap in two.
  ATT_BL_SEG* first = segment;
  ATT_BL_SEG* last = segment;
  if (!segment->start()->boundary()) {
    first = find_seg_attrib(segment->coedge()->previous());
  } else if (!segment->end()->boundary()) {
    last = find_seg_attrib(segment->coedge()->next());
  }
  if (!is_side_cap(first) || !is_side_cap(last)) return false;

  bool const possible = edges_bridge_gap(first, last, seq, spine, other_support);
  for (ATT_BL_SEG* piece : {first, last})
    piece->set_edges_possible(possible ? bl_edges_are_possible : bl_edges_impossible);
  return possible;
}

}  // namespace qel
