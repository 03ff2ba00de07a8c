/*
 * Closes the blend at such a vertex with one more face of two edges, and shortens the runaway
 * spring to suit. cap_runaway_spring first sorts out the cases it does not take, lets find_anchor
 * choose the stopping edge and crossing_nearest the point of the cut, and then intersects the
 * surfaces for both curves. Only when all of this has succeeded does it move the spring, give the
 * open edge its new curve and build the cap, so a false answer comes before those changes.
 */
#include "blnd/blend_stage1_protoend_capping/src/runaway_capping.hpp"

#include <algorithm>
#include <optional>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/src/direct_cap.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

constexpr std::size_t wings_at_vertex = 3;

bool declined_between_sheets(ATTRIB_FFBLEND* blend) {
  auto const is_sheet = [](FACE const* face) { return face && face->sides() == double_sided; };
  return double_sided_supports_rule_out_runaway_caps() && is_sheet(blend->left_face()) && is_sheet(blend->right_face());
}

// Whether the boundary that the runaway spring crosses leads, over smooth vertices only, to another blended edge.
bool runs_into_another_blend(COEDGE const* open, blend_end end, EDGE const* blended) {
  ATT_BL_SEG const* segment = find_seg_attrib(open);
  blend_int const* contact = segment ? segment->contact(end) : nullptr;
  COEDGE const* const crossed = contact ? contact->capping_coed(edge_side_of_cross(end)) : nullptr;
  if (!crossed) return false;

  // The walk goes back along the loop for the start and forward for the end, and the other way
  // round on a reversed support: at_start gives true if the support is not reversed, false if it
  // is.
  bool const backwards = (end == at_start) != contact->support()->reversed;
  blend_graph const* graph = current_blend_graph();
  bool passed_smooth_vertex = false;
  COEDGE const* from = crossed;
  // At most one step for each coedge of the ring, so a closed ring of smooth vertices ends the
  // walk. That counts as running into a blend, and so does a boundary that breaks off.
  for (std::size_t left = ring_of(crossed).size(); left > 0; --left) {
    COEDGE const* onward = backwards ? from->previous() : from->next();
    if (!onward) return true;
    // A blended edge that is met before a smooth vertex was passed does not count, nor does the
    // edge being capped.
    if (graph && graph->find_edge(onward->edge())) return passed_smooth_vertex && onward->edge() != blended;
    std::vector<EDGE*> others = edges_around(backwards ? from->start() : from->end());
    std::erase_if(others, [&](EDGE const* edge) { return edge == from->edge() || edge == onward->edge(); });
    if (!std::ranges::all_of(others, [](EDGE* edge) { return bl_edge_mid_smooth(edge); })) return false;
    // A vertex where only the two edges of the walk meet stops it if it is the first; later ones
    // are passed.
    if (others.empty() && !passed_smooth_vertex) return false;
    passed_smooth_vertex = true;
    from = onward;
  }
  return true;
}

// The edge on which one spring stops, and which end of the open coedge is the other, the runaway.
struct anchor {
  EDGE* edge;
  blend_end runaway_end;
};

std::optional<anchor> find_anchor(COEDGE const* open, VERTEX const* vertex, EDGE* blended) {
  std::vector<EDGE*> wings = edges_around(vertex);
  std::erase(wings, blended);
  if (wings.size() != wings_at_vertex) return std::nullopt;
  auto const wing_under = [&](VERTEX const* end) {
    auto const found =
        std::ranges::find_if(wings, [&](EDGE const* wing) { return is_on_edge(end->position(), wing, true); });
    return found == wings.end() ? nullptr : *found;
  };
  EDGE* const at_start = wing_under(open->start());
  EDGE* const at_end = wing_under(open->end());
  // Exactly one end must lie on a wing: with both or neither held, there is no single runaway to
  // cut back.
  if (!at_start == !at_end) return std::nullopt;
  // The local pointers hide the enumerators at_start and at_end here. A wing found under the start
  // makes the flag false, and the runaway is then the other end.
  return anchor{at_start ? at_start : at_end, end_from_flag(!at_start)};
}

std::optional<QELposition> crossing_nearest(EDGE const* spring, FACE const* face, QELposition const& target) {
  std::optional<QELposition> nearest;
  if (!spring->geometry()) return nearest;
  // This takes the whole surface of the face, within the box of the spring, so a hit is not tested
  // against the boundary of the face.
  curve_surf_list const hits =
      int_cur_sur(spring->geometry()->equation(), face->geometry()->equation(), {}, get_edge_box(spring));
  for (curve_surf_int const& hit : records_of(hits)) {
    if (!nearest || distance_sq(hit.int_point, target) < distance_sq(*nearest, target)) nearest = hit.int_point;
  }
  return nearest;
}

}  // namespace

bool cap_runaway_spring(COEDGE* open, ATTRIB_FFBLEND* blend, BODY* sheet, FACE*& capped_face) {
  EDGE* const blended = blend->blended_edge();
  if (!blended || blend->convex() || !find_intercept_att(open->edge()) || declined_between_sheets(blend)) return false;
  VERTEX const* vertex = vertex_nearer_to(open, blended);
  std::optional<anchor> const held = vertex ? find_anchor(open, vertex, blended) : std::nullopt;
  if (!held) return false;
  blend_end const end = held->runaway_end;
  if (runaway_springs_may_not_hit_a_blend() && runs_into_another_blend(open, end, blended)) return false;
  COEDGE* const wing = coedge_facing_away(held->edge, blended);
  if (!wing || !blended->coedge()->partner()) return false;

  FACE* const base = wing->face();
  COEDGE const* side = blended->coedge();
  // Of the two supports, the one that the stopping edge does not border: if that edge has a coedge
  // on the first face, the face of the partner is taken.
  FACE* const far_support = (held->edge->coedge(side->face()) ? side->partner() : side)->face();
  VERTEX* const runaway = end == at_start ? open->start() : open->end();
  VERTEX* const anchored = end == at_start ? open->end() : open->start();
  EDGE* const spring = (end == at_start ? open->previous() : open->next())->edge();
  surf_surf_list const section = do_ssi_and_pick_reqd_piece(open->face(), base, anchored->position(), true, vertex);
  std::optional<QELposition> const cut = section ? crossing_nearest(spring, base, vertex->position()) : std::nullopt;
  surf_surf_list line = cut ? do_ssi_and_pick_reqd_piece(base, far_support, *cut, true, vertex) : nullptr;
  // Where the spring has come to no edge, the search has to tell where it ends.
  if (!line || !intercept_of(open, end).coedge()) return false;

  move_end(spring, runaway, *cut);
  set_edge_geom(open, *section, false);
  VERTEX* const corner = vertex_like(vertex);
  rim_edge across(std::move(line), far_support);
  rim_edge along(wing);
  // The two edges must run head to tail from the start of the open coedge to its end. With the
  // runaway at the start, that is across to the corner and then along the wing; with it at the
  // end, the wing comes first.
  rim_edge& first = end == at_start ? across : along;
  rim_edge& second = end == at_start ? along : across;
  first.make(open->start(), corner, false);
  second.make(corner, open->end(), false);
  FACE* const cap = add_cap_face(sheet, base, {open->partner()}, {&first, &second});

  across.record_corner(end, leaving_on_far_support(wing, end == at_start), cont_out, tang_cross);
  along.record_from_corner(opposite(end), anchored->position());
  across.record_intersection(cap, false);
  along.record_intersection(cap, false);
  // Without its intercept the edge is refused by the first test above, so it is not capped here a
  // second time.
  find_intercept_att(open->edge())->lose();
  capped_face = open->face();
  along.match_tolerance(wing);
  return true;
}

}  // namespace qel
