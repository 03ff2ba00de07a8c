/*
 * Puts one extended variable blend request on a list of edges. A prototype attribute is built from
 * the arguments, place_sides decides which side edge belongs to the left and which to the right,
 * and set_ffblends spreads the prototype over the list. The blend then found on each edge is
 * finished on its own, with its sense, range and laws. Side edges that could not be placed are
 * handed on in the order given.
 */
#include "tvx/tvx_husk_attrib/extended_blend_setting.hpp"

#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_attrib/named_entities.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Tries the loop of the side edge's own coedge and that of its partner. A missing edge or coedge
// gives false.
bool lies_on(side_edge const& side, COEDGE const* coedge) {
  COEDGE const* const own = side.edge ? side.edge->coedge() : nullptr;
  if (!own || !coedge) return false;
  return own->loop() == coedge->loop() || (own->partner() && own->partner()->loop() == coedge->loop());
}

// What the blends rest on. The side edges may lie on faces further off, and then cannot be told apart.
struct placed_sides {
  blend_side_bounds bounds[2];
  bool placed = true;
};

placed_sides place_sides(EDGE const* first_edge, bool single, side_edge const& first, side_edge const& second) {
  COEDGE const *const left = side_coedge(first_edge, left_side), *const right = side_coedge(first_edge, right_side);
  // One edge in place settles both. If just the second is given and it lies on the left, as_given
  // is false and exchanged true, so the left side gets that edge and the right side none.
  bool const as_given = lies_on(first, left) || (!lies_on(first, right) && lies_on(second, right));
  bool const exchanged = !as_given && (lies_on(first, right) || lies_on(second, left));
  placed_sides sides;
  sides.placed = as_given || exchanged;
  side_edge const* const order[] = {exchanged ? &second : &first, exchanged ? &first : &second};
  for (blend_surface_side const side : both_blend_sides) {
    int const index = side == blend_left ? 0 : 1;
    // on_face holds when a single edge is marked. Sides that could not be placed count as tangent,
    // whatever was passed.
    sides.bounds[side] = {single, order[index]->edge, !sides.placed || order[index]->tangent};
  }
  return sides;
}

}  // namespace

void set_vor_var_blends(ENTITY_LIST const& edges, blend_laws laws, var_cross_section const* section,
                        blend_chain const& chain, side_edge const& first_side, side_edge const& second_side,
                        ffblend_end const& start, ffblend_end const& end, EDGE* loft_edge) {
  std::vector<EDGE*> const marked = edges.array<EDGE>();
  if (marked.empty()) return;
  // Runs over the whole list before an attribute is built or an old one touched.
  for (EDGE* edge : marked) reject_sheet_boundary(edge);

  scoped_entity<ATTRIB_VOR_VAR_BLEND> const prototype(
      new ATTRIB_VOR_VAR_BLEND(nullptr, chain.calibration_curve, NULL_REF, std::move(laws), section, start, end,
                               nullptr, nullptr, chain.first, chain.last, loft_edge));
  // The first marked edge alone decides left and right for the whole list.
  placed_sides const sides = place_sides(marked.front(), marked.size() == 1, first_side, second_side);
  prototype->set_bounds(sides.bounds[blend_left], sides.bounds[blend_right]);

  for (EDGE* edge : marked) {
    if (ATTRIB_VAR_BLEND* const old = find_var_ffblend_attrib(edge)) old->update_sequence_for_lose();
  }
  prototype->set_ffblends(edges);
  for (EDGE* edge : marked) {
    ATTRIB_VAR_BLEND* const blend = find_var_ffblend_attrib(edge);
    if (!blend) continue;
    blend->set_edge_sense();
    blend->set_v_range(blend->base_v_range());
    auto* const extended = entity_cast<ATTRIB_VOR_VAR_BLEND>(blend);
    if (extended) extended->spread_laws_over_single_edge();
    if (extended && !sides.placed) extended->set_bounds({true, first_side.edge}, {true, second_side.edge});
    follow_named_entities(blend);
  }
}

}  // namespace qel
