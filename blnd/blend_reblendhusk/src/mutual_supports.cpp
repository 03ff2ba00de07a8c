/*
 * Settles which of two adjoining blend faces came first, and withdraws declarations that cannot
 * hold. The first entry point goes over the list until a pass changes nothing, asking for each
 * undecided pair first the neighbours at its ends and then the two sizes. The second drops
 * single-support faces that carry a round themselves and meet their support sharply. Both work on
 * the blend attributes and on the caller's list together, so that a face which loses its
 * declaration leaves the list as well.
 */
#include "blnd/blend_reblendhusk/src/mutual_supports.hpp"

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/support_chain.hpp"
#include "blnd/blend_reblendhusk/round_on_face.hpp"
#include "blnd/blend_reblendhusk/src/blend_face_queries.hpp"
#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/healing/edge_tangency.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// The attribute and the list entry go together, because settle_pairs_of reads the attribute of the
// listed faces it compares.
void lose_declaration(FACE* face, ENTITY_LIST& faces) {
  get_blend_attrib(face)->lose();
  faces.remove(face);
}

// Makes a face-face round one that rests on its other support only.
void change_ff_to_f_blend(ATTRIB_BLEND* att, FACE const* dropped) {
  auto* const both = entity_cast<ATTRIB_CONST_ROUND>(att);
  if (!both) return att->lose();
  auto* const face = entity_cast<FACE>(both->owner());
  // The left support stays unless it is the dropped one. If the right face is dropped, the round
  // is declared again on the left one, and the other way round.
  bool const left_stays = both->left_face() != dropped;
  FACE* const support = left_stays ? both->left_face() : both->right_face();
  // The end conditions are read now, while the old declaration still exists, and handed on to the
  // new one.
  open_ends const ends = get_seoc(both);
  // This takes the old declaration away, with its records on both supports.
  set_exp_co_ro_fbl(face, support, left_stays, both->radius(), both->convex(), both->def_plane(), ends.at_start,
                    ends.at_end);
  REBLEND_TRACE(40, "\n\t\t\tremaining_support_face (on ", left_stays ? "lef" : "righ", "t) ", support);
}

// A pair that meets at the same vertex as this one, on the far sides, was made in the same order.
std::optional<prec_rel> precedence_beyond(COEDGE const* first, COEDGE const* second) {
  // The two walks must have arrived at one common edge; otherwise their faces are not neighbours
  // there and say nothing about this pair.
  if (!first || !second || first->edge() != second->edge()) return std::nullopt;
  std::optional<prec_rel> const found = find_precedence(first->face(), second->face());
  // Only a strict order counts as evidence. Equal or undecided neighbours give nothing, which lets
  // the caller try elsewhere.
  return found == this_precedes_adj || found == adj_precedes_this ? found : std::nullopt;
}

// Looks across the vertex at each end of the edge, the start first. Where four edges meet, both
// walks end on the edge opposite this one; where three meet, they end on different edges and
// nothing is found. The first walk stays on the side of the coedge's own face and the second on
// its partner's, so the answer reads in the same sense as for the pair itself. The coedge must
// have a partner.
std::optional<prec_rel> precedence_of_neighbours(COEDGE const* coedge) {
  COEDGE const* const partner = coedge->partner();
  auto const before = [](COEDGE const* at) { return at->partner() ? at->partner()->previous() : nullptr; };
  auto const after = [](COEDGE const* at) { return at->partner() ? at->partner()->next() : nullptr; };
  std::optional<prec_rel> const at_start = precedence_beyond(before(coedge->previous()), after(partner->next()));
  return at_start ? at_start : precedence_beyond(after(coedge->next()), before(partner->previous()));
}

// Whether it changed anything that may call for another pass.
bool settle_pairs_of(FACE* face, ENTITY_LIST& faces, double tol) {
  bool changed = false;
  for (COEDGE const* coedge : coedges_of(face)) {
    FACE* const adjacent = face_across(coedge);
    // Pairs with an order already are left alone. An empty answer also differs from
    // neither_precedes, so it skips the pair too.
    if (!adjacent || !faces.contains(adjacent) || find_precedence(face, adjacent) != neither_precedes) continue;
    // Fetched afresh for each coedge, since a change made for an earlier one may have replaced the
    // attribute.
    ATTRIB_BLEND *const own = get_blend_attrib(face), *const other = get_blend_attrib(adjacent);
    prec_rel const by_size = compute_precedence(own, other, tol);
    if (by_size == equal_precedence) {
      REBLEND_TRACE(30, "\n\tBoth faces do have the same curvature \n\t\tand convexity: both bl_atts are removed");
      lose_declaration(face, faces);
      lose_declaration(adjacent, faces);
      // The face has no declaration left to compare, so the loop must end here. Losing both does
      // not by itself ask for another pass.
      return changed;
    }

    // The order seen at the neighbours outranks the one by size, which serves only when both ends
    // are silent.
    prec_rel const precedence = precedence_of_neighbours(coedge).value_or(by_size);
    bool const own_rests_on_two = is_ATTRIB_FFBLEND(own), other_rests_on_two = is_ATTRIB_FFBLEND(other);
    // The earlier face cannot rest on the later one. With no second support to fall back on, it is
    // no round at all.
    if (precedence == this_precedes_adj && !own_rests_on_two) {
      REBLEND_TRACE(30, "\n\t\tremove f_blend on this_face ", face);
      lose_declaration(face, faces);
      return true;
    }
    // Here the face itself has two supports as well, so it gives up the later one and keeps the
    // other.
    if (precedence == this_precedes_adj && other_rests_on_two) {
      change_ff_to_f_blend(own, adjacent);
      changed = true;
    } else if (precedence == adj_precedes_this && !own_rests_on_two && other_rests_on_two) {
      // The same change seen from the later face. Combinations that match no branch are met again
      // when the loop reaches the adjacent face, where the roles are swapped.
      change_ff_to_f_blend(other, face);
      changed = true;
    }
  }
  return changed;
}

bool bears_a_round(FACE const* face) {
  return std::ranges::any_of(coedges_of(face), [&](COEDGE const* coedge) {
    ATTRIB_BLEND const* const beside = get_blend_attrib(face_across(coedge));
    return beside && rests_on(beside, face);
  });
}

// Whether the round's face meets its support at an angle, in an edge that fits both.
bool meets_support_in_sharp_edge(FACE const* face, ATTRIB_BLEND const* att) {
  // About 0.06 degrees.
  constexpr double angle_by_design = 0.001;  // as a sine
  return std::ranges::any_of(coedges_of(face), [&](COEDGE const* coedge) {
    EDGE const* const edge = coedge->edge();
    // The edge error is tested too, so that an edge lying off its surfaces is not taken for a
    // deliberate corner.
    return rests_on(att, face_across(coedge)) && !stch_check_edge_tangency(edge, angle_by_design) &&
           compute_edge_error(edge) <= QELresabs;
  });
}

}  // namespace

void process_spr_spr_adj_faces(ENTITY_LIST& faces, double tol) {
  REBLEND_TRACE(20, "\ncheck for spring-spring adjacent faces\n");
  bool changed = true;
  // Each change takes away a support, of which there are two to a face.
  for (int pass = 0; changed && pass <= 2 * faces.count(); ++pass) {
    changed = false;
    for (FACE* face : faces.array<FACE>()) {
      // A face may have left the list earlier in this pass, as the neighbour of another, and then
      // has no declaration to settle.
      if (faces.contains(face)) changed |= settle_pairs_of(face, faces, tol);
    }
  }
}

void process_swinging_faces(ENTITY_LIST const& tested, ENTITY_LIST& faces) {
  for (FACE* face : tested.array<FACE>()) {
    if (!is_fblend(face) || !bears_a_round(face)) continue;
    if (meets_support_in_sharp_edge(face, get_blend_attrib(face))) lose_declaration(face, faces);
  }
}

}  // namespace qel
