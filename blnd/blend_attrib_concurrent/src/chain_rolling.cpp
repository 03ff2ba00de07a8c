// Carrying a concurrent blend on over the smooth edges of its supports, by one attribute for each pair of supports.
#include <algorithm>

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_attrib_concurrent/src/first_slice.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The supports may be in either order, as another blend of the chain may have its left and right
// the other way round.
bool rests_on(ATTRIB_CONC_BLEND const* blend, ENTITY const* const (&pair)[2]) {
  if (blend->n_supports() != 2) return false;
  ENTITY const* const own[] = {blend->support(0)->entity, blend->support(1)->entity};
  return (own[0] == pair[0] && own[1] == pair[1]) || (own[0] == pair[1] && own[1] == pair[0]);
}

// Two faces may share several edges, so the one closest to the ball's centre is taken. On a tie
// the first stays, and null means that they do not meet.
EDGE* nearest_common_edge(FACE const* const (&faces)[2], QELposition const& centre) {
  EDGE* nearest = nullptr;
  double least = 0.0;
  for (COEDGE const* coedge : coedges_of(faces[0])) {
    if (!coedge->partner() || coedge->partner()->face() != faces[1]) continue;
    double const gap = closest_point_on_edge(coedge->edge(), centre).distance;
    if (nearest && gap >= least) continue;
    nearest = coedge->edge();
    least = gap;
  }
  return nearest;
}

// What carries the blend between two supports: the edge between two faces, else their body. One that rests on an edge
// is carried by nothing.
ENTITY* owner_between(ENTITY* const (&pair)[2], QELposition const& centre, ATTRIB_CONC_BLEND const* from) {
  FACE const* const faces[] = {entity_cast<FACE>(pair[0]), entity_cast<FACE>(pair[1])};
  if (!faces[0] || !faces[1]) return nullptr;
  EDGE* const edge = nearest_common_edge(faces, centre);
  if (!edge) return faces[0]->shell()->lump()->body();
  // Another blend already on that edge is suspended and marked as covered, because this chain now
  // makes the blend there.
  if (auto* const there = find<ATTRIB_CONC_BLEND>(edge); there && there != from) {
    there->suspend();
    there->set_covered(true);
  }
  return edge;
}

// On the seam of a closed surface a contact has two places, and the ball goes on from one of them.
QELpar_pos param_going_on(surface const& shape, QELposition const& contact, QELvector const& onwards) {
  QELpar_pos at = shape.param(contact);
  for (int const direction : {u_direction, v_direction}) {
    // A closed direction that is not periodic has two ends for the same place, and a surface
    // cannot be followed past either. Periodic directions are left alone.
    if (!shape.closed(direction) || shape.periodic(direction)) continue;
    QELinterval const range = shape.range(direction);
    double const value = at[direction];
    // Away from both ends the parameter is unambiguous and is kept.
    if (value - range.start_pt() > QELresfit && range.end_pt() - value > QELresfit) continue;
    surface_derivs const rates = shape.eval_derivs(at, 1);
    bool const rising = onwards % (direction == u_direction ? rates.Su() : rates.Sv()) > 0.0;
    // The ball must have the range ahead of it. On a range from 0 to 1, a contact found at 1 that
    // moves towards larger values is put at 0.
    at[direction] = rising ? range.start_pt() : range.end_pt();
  }
  return at;
}

// Where on the boundary of its new support a spring comes in, as it left the old one.
boundary_hit place_on_new_support(march_record const& march, blend_slice const& slice, int side, ENTITY const* onto,
                                  boundary_hit const& left_at) {
  QELposition const& contact = slice.get_spring_pos(side);
  if (auto const* const edge = entity_cast<EDGE>(onto)) {
    // The ball may come onto an edge at one of its ends or from a face that it touches smoothly,
    // and the relation tells the march which.
    bool const at_vertex = same_point(contact, edge->start_pos()) || same_point(contact, edge->end_pos());
    return {nullptr, 0.0, contact, at_vertex ? esr_at_vertex : esr_tangent_face};
  }
  // From face to face, the spring comes in at the very crossing by which it left.
  if (slice.support_type[side] == support_is_face) return left_at;
  // From an edge onto a face, that edge is itself the boundary crossed, at the slice's parameter
  // on it.
  return {static_cast<EDGE*>(march.support(side)->entity), slice.get_esupp_t(side), contact};
}

}  // namespace

// Looks in the sheet for a face made by a blend on the same pair of supports. Sharing the supports
// is not enough, as they may be blended in several places: one of the face's spring edges must
// also pass through a contact of the first slice.
bool ATTRIB_CONC_BLEND::is_already_covered(BODY const* sheet) const {
  if (!march_ || !march_->first_slice) sys_error(BL_INTERNAL_ERR);
  ENTITY const* const pair[] = {support(0)->entity, march_->support(1)->entity};
  return std::ranges::any_of(faces_of(sheet), [&](FACE const* face) {
    ATTRIB_EXPBLEND const* const record = find_expblend_attrib(face);
    auto const* const blend = record ? entity_cast<ATTRIB_CONC_BLEND>(record->imp_blend()) : nullptr;
    if (!face->geometry() || !blend || !rests_on(blend, pair)) return false;
    return std::ranges::any_of(edges_of(face), [&](EDGE const* edge) {
      ATTRIB_SPRING const* const spring = find_spring_attrib(edge);
      // The spring edge next to the first support is compared with the left contact, and the
      // others with the right one.
      int const side = spring && spring->lateral_face() == pair[0] ? 0 : 1;
      return spring && point_on_edge(edge, march_->first_slice->get_spring_pos(side));
    });
  });
}

// Sees whether the chain has come back to a part already made. That is so when a blend of the same
// definition, on the same supports, has a single sheet face with an edge joining the two contacts
// of the slice. The definition's state then records the closure for the whole chain.
bool ATTRIB_CONC_BLEND::found_blend_face_there(blend_slice const& slice, ENTITY const* const (&pair)[2]) {
  for (ATTRIB_CONC_BLEND const* other : definition_->owners()) {
    if (other == this || other->n_sheet_faces() != 1 || !rests_on(other, pair)) continue;
    QELposition const ends[] = {slice.get_spring_pos(0), slice.get_spring_pos(1)};
    // Both directions count, as the other blend may have been marched the opposite way.
    auto const joins = [&](COEDGE const* coedge) {
      return (same_point(coedge->start_pos(), ends[0]) && same_point(coedge->end_pos(), ends[1])) ||
             (same_point(coedge->start_pos(), ends[1]) && same_point(coedge->end_pos(), ends[0]));
    };
    if (!std::ranges::any_of(coedges_of(other->sheet_face(0)), joins)) continue;
    definition_->state = blend_definition::chain_has_closed;
    return true;
  }
  return false;
}

// Ends this march at the slice and begins the next one there, with the same contacts and centre on
// the new supports. A null in onto keeps that side's support. Answers null when the chain has
// closed, and then no attribute is made.
ATTRIB_CONC_BLEND* ATTRIB_CONC_BLEND::roll_onto_new_supports(blend_slice& slice, ENTITY* const (&onto)[2],
                                                             boundary_hit const (&hits)[2]) {
  march_record& march = *march_;
  // Marching forwards leaves by end 1, and the next blend is entered by its end 0; backwards it is
  // the other way about.
  int const end = march.forwards() ? 1 : 0;
  march.end_kind[end] = end_continued;
  ENTITY* pair[2];
  for (int const side : {0, 1}) {
    pair[side] = onto[side] ? onto[side] : march.support(side)->entity;
    slice.support_change[side] = onto[side] != nullptr;
  }
  // Asked before the new attribute is made, as that one would lie over a blend face that exists
  // already.
  if (found_blend_face_there(slice, {pair[0], pair[1]})) return nullptr;

  // The definition is shared rather than copied, so a state set by one blend is seen by the rest
  // of the chain.
  auto* const next = new ATTRIB_CONC_BLEND(owner_between(pair, slice.spine_pos, this), definition_);
  next->set_primary(false);
  next->set_bl_how(how_);
  march_record& on = next->begin_march();
  on.convexity = march.convexity;
  on.may_roll_onto_edges = march.may_roll_onto_edges;
  on.march_state = march.forwards() ? march_carries_on_forwards : march_carries_on_backwards;
  on.end_kind[1 - end] = end_continued;
  on.first_slice = new blend_slice(&on);
  blend_slice& first = *on.first_slice;
  first.spine_pos = slice.spine_pos;
  // Both sides of a discontinuity are filled, so that either can be read before the derivatives
  // have been evaluated.
  for (slice_derivs& derivs : first.derivs) derivs.spine_dir = slice.get_spine_dir();
  for (int const side : {0, 1}) {
    QELposition const& contact = slice.get_spring_pos(side);
    if (auto* const face = entity_cast<FACE>(pair[side])) {
      // The spine direction goes with v, while the march may go against it. The place on a seam
      // depends on where the ball is really heading.
      QELvector const onwards = march.direction() * slice.get_spine_dir();
      rest_on_face(next, on, side, face, param_going_on(face->geometry()->equation(), contact, onwards));
    } else {
      rest_on_edge(next, on, side, static_cast<EDGE*>(pair[side]), contact);
    }
    first.containment[side] = slice.containment[side];
    first.support_change[side] = slice.support_change[side];
  }
  // The slice is put together from the old one instead of being searched for, so it is marked as
  // filled by hand.
  first.data_set = true;
  first.transfer_capping_info(slice);
  // The answer is kept and not acted on at once: a ball that stands still is allowed if it turns
  // on the spot, which is asked after the search for an analytic surface.
  bool const moves = first.eval_derivs(2);
  next->check_if_analaytic_surface();
  if (!moves && !on.turns_on_the_spot()) sys_error(BL_INTERNAL_ERR);

  bool inside[2];
  boundary_hit entered[2];
  for (int const side : {0, 1}) {
    inside[side] = slice.containment[side] == point_inside_face;
    // The side that keeps its support has crossed nothing, and its entry stays empty.
    if (onto[side]) entered[side] = place_on_new_support(march, slice, side, onto[side], hits[side]);
  }
  on.record_intercepts(first, entered, inside);
  return next;
}

}  // namespace qel
