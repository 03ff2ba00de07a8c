#include "blnd/blend_stage1_proto/incidences.hpp"

#include <cmath>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/end_cap_tidying.hpp"
#include "blnd/blend_stage1_proto/narrow_supports.hpp"
#include "blnd/blend_stage1_proto/proto_cross_curves.hpp"
#include "blnd/blend_stage1_proto/roll_on_attributes.hpp"
#include "blnd/blend_stage1_proto/sheet_face_splitting.hpp"
#include "blnd/blend_stage1_proto/src/roll_on_tests.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_surface_extension.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// Half the side, in units of QELresabs, of the box that a support is extended to cover.
constexpr double half_side = 5.0;

// Across a tolerant edge, the next face may not quite pass through the contact.
bool misses_face(blend_int const* contact, contact_side side, FACE const* face) {
  return is_FACE(contact->support()->entity) && is_TCOEDGE(contact->capping_coed(side)) &&
         !same_point(face->geometry()->equation().find_foot(contact->point()).point, contact->point());
}

// Whether the contact would be capped against the very entity that the other side rolls on to.
bool caps_against(blend_int const* contact, contact_side side, bl_ent_list const* option) {
  bl_ent_list const* cap = bl_ent_list::cap_option(contact->transitions(side));
  auto const* coedge = cap ? entity_cast<COEDGE>(cap->entity) : nullptr;
  return option && coedge && coedge->partner() && coedge->partner()->face() == option->entity;
}

// Whether the spring comes to its face only past an end of the chain, as that leans away from the edges. What ends the
// face cuts the blend off there, as it does beside a single edge.
bool lies_past_slanting_end(blend_int const* contact) {
  auto const* const face = entity_cast<FACE>(contact->support()->entity);
  auto const* const blend = entity_cast<ATTRIB_FFBLEND>(contact->support()->blend);
  EDGE const* const edge = face && blend ? blend->blended_edge() : nullptr;
  COEDGE const* const own = edge ? edge->coedge(face) : nullptr;
  if (!own || !face_ends_aslant_beside(own)) return false;
  // Farther on, it would have come back to the face beside quite another edge.
  auto const is_beside = [contact](QELposition const& joint, QELunit_vector const& along) {
    return std::fabs(dot(contact->point() - joint, along)) < QELresfit;
  };
  return is_beside(edge->start_pos(), edge_start_dir(edge)) || is_beside(edge->end_pos(), edge_end_dir(edge));
}

// Whether the present contact can be joined to the far end of the spring coedge on the other side.
bool can_join(contact_corner const& present, contact_side side, COEDGE const* spring) {
  // An edge goes on where the ball rolls on from it to a face beside it.
  bool const leaves_edge = balls_roll_on_past_the_end_of_an_edge() && is_EDGE(present.contact->support()->entity);
  bool const in_mid_spring = !present.out && (leaves_edge || !local_passage(present.contact, side).is_change_point());
  COEDGE const* ahead = in_mid_spring ? present.in : present.ahead(side);
  if (!ahead) return false;
  if (!consistent_capping()) return ahead == (side == leaving_side ? spring->previous() : spring->next());
  return !is_seam_coedge(ahead) && present.in->loop() == spring->loop() &&
         (!present.out || present.out->loop() == spring->loop());
}

}  // namespace

blend_incidence::blend_incidence(contact_corner const& where, contact_side pair_side)
    : corner(where),
      side(pair_side),
      dummy(!local_passage(where.contact, side).is_change_point() && !where.contact->at_seam()),
      options(dummy ? nullptr : where.contact->transitions(side)) {}

bool blend_incidence::end_allows_rollon(bl_end_condition end, blend_edge const* edge, bool seq_flag,
                                        blend_incidence const& other) const {
  auto* att = entity_cast<ATTRIB_FFBLEND>(corner.contact->support()->blend);
  bool const next_is_blended = end == bl_end_closed && chamfers_join_where_one_side_is_cut_off();
  if ((att && !supported_rollon_att(att) && !next_is_blended) || end == bl_end_vertex_blend) return false;
  if (end != bl_end_mitred && end != bl_end_open) return true;
  COEDGE const* crossed = corner.contact->sequence_coed(side);
  bool const tolerant = crossed && is_TVERTEX(side == leaving_side ? crossed->end() : crossed->start());
  if (!tolerant && (!other.corner.contact->out() || bl_ent_list::cap_option(options))) return false;
  return !edge || corner.contact->find_sequence(side, edge->seq, edge, seq_flag);
}

blend_incidence::verdict blend_incidence::classify(bl_end_condition end, blend_edge const* edge, bool seq_flag,
                                                   blend_incidence const& other, bl_ent_list*& chosen) const {
  if (!options || (roll_on_depends_on_the_end() && !end_allows_rollon(end, edge, seq_flag, other))) return no_rollon;
  bool const along_edges = is_EDGE(corner.contact->support()->entity) && !options->is_cap() && is_EDGE(options->entity);
  if (along_edges && rolls_round_a_ring(corner.contact, edge)) {
    chosen = options;
    return rolls_on;
  }
  bl_ent_list* option = options->is_cap() ? face_rollon(options) : options;
  auto const* face = option ? entity_cast<FACE>(option->entity) : nullptr;
  if (options->is_cap() && (!face || !test_rollon_curvature(corner.contact, corner.in, face, option->par.uv, false))) {
    return rollon_refused;
  }
  if (!face || misses_face(corner.contact, side, face)) return no_rollon;
  chosen = option;
  return rolls_on;
}

bool blend_incidence::outside_support() const {
  auto const* face = entity_cast<FACE>(corner.contact->support()->entity);
  if (!face || !face->geometry()->equation().parametric()) return false;
  surface& extended = face->geometry()->equation_for_update();
  QELposition const& point = corner.contact->point();
  double const reach = half_side * QELresabs;
  cap_extend_surface(extended, point, reach);
  return !cap_extend_surface(extended, point, reach);
}

bool blend_incidence::seen_endcap() const { return is_end_cap(find_seg_attrib(corner.ahead(side))); }

std::optional<contact_side> blend_rail::present_side() const {
  bool const first_found = incidences.entering.corner.in != nullptr;
  bool const second_found = incidences.leaving.corner.in != nullptr;
  if (!consistent_capping()) {
    if (first_found == second_found) return std::nullopt;
    return first_found ? entering_side : leaving_side;
  }
  bool const first_out = contact(entering_side)->out();
  if ((!first_found && !second_found) || first_out == contact(leaving_side)->out()) return std::nullopt;
  return first_out ? leaving_side : entering_side;
}

bool blend_joint::make(cross_transition const& transition, bool obey_insts) const {
  return type_ == incomplete_cross && make_incomplete_cross_joint(transition, obey_insts);
}

// The other spring has left its face before the pass comes to the missing contact, which lies off the body:
//
//      --------------------- o present ------
//                            |
//      the pass --->         | cross curve
//                            |
//      ------- o last        o missing - - -
//               \__________/
//                 end cap
//
// So the face is cut from the present contact to the last one on the face, and the missing one is put into the cut.
bool blend_joint::make_incomplete_cross_joint(cross_transition const& transition, bool obey_insts) const {
  std::optional<contact_side> const present_side = rail_.present_side();
  if (!present_side) return false;
  contact_side const present = *present_side;
  contact_side const other = opposite(present);
  blend_int* missing = rail_.contact(other);

  contact_pair pair{rail_.contact(entering_side), rail_.contact(leaving_side)};
  corner_pair corners;
  // Off its face, the spring may have crossed the line of another edge since.
  bool const may_lie_further_back = caps_may_wait_for_the_next_blend() && is_FACE(missing->support()->entity);
  for (pair[other] = contact_behind(missing, other); pair[other]; pair[other] = contact_behind(pair[other], other)) {
    corners = corners_in(rail_.prototype_shell(), pair);
    if (corners[other].behind(other) || !may_lie_further_back) break;
  }
  if (!pair[other]) return false;
  contact_corner const earlier = corners[other];
  COEDGE* spring = earlier.behind(other);
  if (!spring || (consistent_capping() && is_seam_coedge(earlier.ahead(other)))) return false;

  ATT_BL_SEG const* segment = segment_of(spring);
  blend_int* last_on_face = segment->contact(end_ahead(other));
  bool const are_apart =
      bl_disjoint(last_on_face, pair[present]->support(), rail_.spine, true) && !lies_past_slanting_end(missing);
  bool const unfit = !earlier.contact->marked() && (are_apart || segment->cross());
  if (unfit || bl_instructed(last_on_face, obey_insts) ||
      caps_against(last_on_face, other, transition.options[present]) || !can_join(corners[present], present, spring)) {
    return false;
  }
  corners[other] = other == entering_side ? contact_corner{last_on_face, spring->previous(), spring}
                                          : contact_corner{last_on_face, spring, spring->next()};
  COEDGE* cut = cut_across(corners);
  if (!cut) return false;

  if (!consistent_capping() || has_spring_curve(missing)) {
    COEDGE* second_half = cap_reinstate_endcap(cut, missing, other == leaving_side);
    make_incomplete_cross_curve(present == leaving_side ? cut : second_half, transition.mate,
                                transition.options.entering, transition.options.leaving, transition.face,
                                rail_.blend_surface, rail_.spine, rail_.blend_type);
  }
  missing->set_marker(blend_int_marker::marked);
  return true;
}

COEDGE* blend_joint::cut_across(corner_pair const& corners) const {
  auto const& [to, from] = corners;
  if (!consistent_capping()) {
    return split_at_blend_ints(from.contact, from.in, from.out, to.contact, to.in, to.out, convex_, split_and_mark);
  }
  corner_pair const found = corners_in(rail_.prototype_shell(), {to.contact, from.contact});
  return cut_and_discard(found.leaving, found.entering, convex_);
}

bool bl_instructed(blend_int const* contact, bool obey_insts) {
  for (bl_ent_list const* option = obey_insts ? contact->transitions(entering_side) : nullptr; option;
       option = option->next) {
    if (option->preferred) return true;
  }
  return false;
}

bool is_seam_coedge(COEDGE const* coedge) {
  return std::ranges::any_of(partners_of(coedge), [&](COEDGE const* other) { return other->loop() == coedge->loop(); });
}

bool bl_disjoint(blend_int* contact, support_entity* support, bl_point_curve const* spine, bool before) {
  blend_int const* match = find_matching_blend_int(contact, support, spine);
  return !match || !in_or_on(before != support->reversed ? match->global_before() : match->global_after());
}

}  // namespace qel
