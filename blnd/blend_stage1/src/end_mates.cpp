/*
 * Finds the section, or mate, that a neighbouring blend offers for the end of an edge or vertex
 * blend. `find_edge_mate` and `find_vertex_mate` look at one vertex and prefer sections of blends
 * that already have their sheet faces. `look_ahead_for_mate` walks on along a chain of blended
 * edges until `find_edge_mate` succeeds, and compares the result with the section in hand. Some
 * searches have side effects: blends that are covered by the mate may be suspended, and those
 * passed on the way may be taken out of the blend graph.
 */
#include "blnd/blend_stage1/end_mates.hpp"

#include <algorithm>

#include "blnd/blend_attrib/biblend_info.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1/evaluated_ends.hpp"
#include "blnd/blend_stage1/open_ends.hpp"
#include "blnd/blend_stage1/section_coincidence.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_stage1_graph/stopped_ends.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

using segend_ptr = std::unique_ptr<segend>;

// A blend counts as made once it has a first sheet face. Null counts as not made.
bool evaluated(ATTRIB_BLEND const* att) { return att && att->sheet_face(0); }

bool is_bi_blend(ATTRIB_BLEND const* att) {
  auto const* vertex_blend = entity_cast<ATTRIB_VBLEND>(att);
  return vertex_blend && vertex_blend->bi_blend();
}

// Both coedges start at the end in question.
segend_ptr section_of_neighbour(COEDGE* neighbour, COEDGE const* own) {
  // The flag is set when the two coedges run differently along their edges.
  return ext_segend_of_eval_bl_edge(find_ffblend_attrib(neighbour->edge()), neighbour,
                                    neighbour->sense() != own->sense());
}

COEDGE* evaluated_continuation(COEDGE* coedge) {
  for (EDGE const* edge : edges_around(coedge->end())) {
    // The blend must already be made and the edge must carry straight on; the first such edge is
    // taken.
    if (edge == coedge->edge() || !evaluated(find_ffblend_attrib(edge))) continue;
    COEDGE* next = coedge_leaving(edge, coedge->end());
    if (next && same_dir(coedge, next)) return next;
  }
  return nullptr;
}

// Whether an end of the section lies, not far from `near`, inside an unblended edge at the vertex.
bool ends_on_side_edge(segend const& section, VERTEX const* vertex, QELposition const& near) {
  constexpr double reach_in_squared_widths = 10.0;
  ENTITY_LIST side_edges;
  for (EDGE* edge : edges_around(vertex)) {
    if (!find_ffblend_attrib(edge)) side_edges.add(edge);
  }
  std::array const ends{section.left_pos(/*at_start=*/true), section.right_pos(/*at_start=*/true)};
  return std::ranges::any_of(ends, [&](QELposition const& end) {
    // The limit is on squared lengths, so the reach is about 3.2 widths. For a section 2 wide the
    // squared distance must stay below 40, which is a distance of about 6.3.
    return is_within_edges(end, side_edges, /*within_bounds=*/true, /*exclude_ends=*/true) &&
           distance_sq(near, end) < reach_in_squared_widths * distance_sq(ends[0], ends[1]);
  });
}

// A short variable-radius neighbour may be covered altogether by the blend beyond it, which then gives the mate.
segend_ptr mate_beyond(COEDGE* neighbour, COEDGE const* own) {
  COEDGE* beyond = evaluated_continuation(neighbour);
  segend_ptr mate = beyond ? section_of_neighbour(beyond, own) : nullptr;
  if (!mate) return nullptr;
  QELposition const& here = own->start()->position();
  // The mate is accepted if it ends on a side edge at the neighbour's far vertex. Failing that it
  // may end at the near vertex, but then it has also overrun the start of `own`, whose blend is
  // suspended if it was tried and not made.
  if (!ends_on_side_edge(*mate, neighbour->end(), here)) {
    if (!ends_on_side_edge(*mate, own->start(), here)) return nullptr;
    ATTRIB_FFBLEND* own_blend = find_ffblend_attrib(own->edge());
    if (own_blend && !evaluated(own_blend) && own_blend->attempt_count() > 0) own_blend->suspend();
  }
  ATTRIB_FFBLEND* covered = find_ffblend_attrib(neighbour->edge());
  if (covered->attempt_count() > 0) covered->suspend();
  VERTEX const* far = neighbour->end();
  // The vertex blend at the far end goes with the covered edge, unless that vertex also belongs to
  // `own`, as it can in a short loop.
  if (far != own->start() && far != own->end() && find_vblend_attrib(far)) find_vblend_attrib(far)->suspend();
  return mate;
}

// A variable blend has one defining curve for its whole chain, and so also runs on where that is slightly bent.
bool runs_on(COEDGE* own, COEDGE* neighbour) {
  if (same_dir(own->partner(), neighbour)) return true;
  blend_edge const *const from = current_blend_edge(own->edge()), *const to = current_blend_edge(neighbour->edge());
  // A null `seq` must not match another null, hence the test before the comparison.
  return from && to && from->seq && from->seq == to->seq;
}

segend_ptr mate_from_edges(COEDGE* own, ATTRIB_VBLEND const* vertex_blend) {
  bool const bi_blend = is_bi_blend(vertex_blend);
  for (COEDGE* coedge : fan_from(own, false).coedges) {
    if (coedge == own) continue;
    ATTRIB_FFBLEND const* blend = find_ffblend_attrib(coedge->edge());
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\nfind_edge_mate: testing coedge ", coedge);
    bool const is_made = evaluated(blend);
    // `vertex_blend` may be null here. `bi_blend` is then false and keeps `attempt_count` from
    // being called on it.
    bool const may_be_passed = bi_blends_may_look_past_an_unmade_blend() && is_ATTRIB_VAR_BLEND(blend) && bi_blend &&
                               vertex_blend->attempt_count() > 0;
    if ((!is_made && !may_be_passed) || (bi_blend && !runs_on(own, coedge))) continue;
    // Asked last, since it takes long on the way ahead along a chain that is still to be made.
    if (ends_short_of(own->start(), own->edge())) return nullptr;
    if (ends_short_of(own->start(), coedge->edge())) continue;
    if (segend_ptr mate = is_made ? section_of_neighbour(coedge, own) : mate_beyond(coedge, own)) return mate;
  }
  return nullptr;
}

segend_ptr mate_at_start_of(COEDGE* coedge, ENTITY_LIST const& atts, bool ignore_bi_blend) {
  ATTRIB_VBLEND* vertex_blend = find_vblend_attrib(coedge->start());
  bool const listed = vertex_blend && atts.contains(vertex_blend);
  bool const passes_through = listed && (vertex_blend->bi_blend() || vertex_blend->bl_v_prop() == bl_v_roll_on);
  // A vertex blend outside `atts` does not count. One that a chain passes through is overlooked on
  // request while it is unmade or suspended, and the edges round the vertex are asked instead.
  if (!listed || (passes_through && ignore_bi_blend && (!evaluated(vertex_blend) || vertex_blend->suspended()))) {
    QEL_TRACE(blend1_module_header, 30,
              "\nfind_edge_mate: vertex is not blended or\n\thas an ignorable unevaluated bi-blend");
    return mate_from_edges(coedge, vertex_blend);
  }
  if (evaluated(vertex_blend)) return ext_segend_of_eval_bl_vertex(vertex_blend, coedge);
  // An unmade blend that is passed through, but not to be ignored, gives no mate yet. Any other
  // unmade vertex blend has its section worked out in advance.
  return passes_through ? nullptr : segend_for_uneval_bl_edgevert(vertex_blend, atts, coedge, true);
}

segend_ptr traced(segend_ptr mate, char const* finder) {
  QEL_TRACE(blend1_module_header, 20, "\n%s: %smate found", finder, mate ? "" : "no ");
  if (mate) QEL_TRACE_ITEMS(blend1_module_header, 30, *mate);
  return mate;
}

// `found_at` leaves the vertex where the mate was found, and `passed` holds the blends met on the
// way there. When nothing was found all three are empty.
struct mate_ahead {
  segend_ptr mate;
  COEDGE const* found_at = nullptr;
  ENTITY_LIST passed;
};

mate_ahead nothing_ahead(char const* reason) {
  QEL_TRACE(blend1_module_header, 40, "\nlook_ahead returning null (%s)", reason);
  return {};
}

mate_ahead follow_blended_edges(EDGE* given, VERTEX* vertex, ENTITY const* keep_blend_of, ENTITY_LIST const& atts) {
  ENTITY_LIST passed;
  for (EDGE* edge = given;;) {
    ATTRIB_BLEND* vertex_blend = blended_in_list(vertex, atts);
    // Bi-blends on the way are noted for removal, except one at the vertex the caller asked to
    // keep.
    if (is_bi_blend(vertex_blend) && vertex != keep_blend_of) passed.add(vertex_blend);
    COEDGE* coedge = coedge_leaving(edge, vertex);
    // Bi-blends are ignored here, so that an unmade one does not stop the walk.
    if (segend_ptr mate = find_edge_mate(coedge, atts, true)) return {std::move(mate), coedge, std::move(passed)};
    if (vertex_blend && !is_bi_blend(vertex_blend)) return nothing_ahead("looked all round");
    if (open_extrem(edge, vertex == edge->start() ? at_start : at_end, atts)) return nothing_ahead("open end");

    std::vector<COEDGE*> const fan = fan_from(coedge, false).coedges;
    // The fan begins with `coedge` itself, which must be skipped or the walk would choose the edge
    // it came along.
    auto const next = std::find_if(fan.begin() + 1, fan.end(),
                                   [&](COEDGE const* other) { return blended_in_list(other->edge(), atts); });
    if (next == fan.end()) return nothing_ahead("no next blended edge");
    edge = (*next)->edge();
    vertex = (*next)->end();
    // Each round adds the blend of a new edge to `passed`, and meeting one again ends the walk.
    // This keeps a closed chain from being followed for ever. `given` is tested by itself, since
    // its blend is not put in the list.
    if (edge == given || passed.contains(blended_in_list(edge, atts))) return nothing_ahead("looked all round");
    passed.add(blended_in_list(edge, atts));
  }
}

}  // namespace

segend_ptr find_edge_mate(COEDGE* coedge, ENTITY_LIST const& atts, bool ignore_bi_blend) {
  QEL_TRACE_ITEMS(blend1_module_header, 20, "\n\nfind_edge_mate called for start of bb coedge ", coedge, "\n\tdo ",
                  ignore_bi_blend ? "" : "not ", "ignore vertex biblend");
  segend_ptr mate = mate_at_start_of(coedge, atts, ignore_bi_blend);
  ATTRIB_FFBLEND const* blend = find_ffblend_attrib(coedge->edge());
  // Spine data are filled in where the finder left them unset, using the convexity and direction
  // of the edge to be blended rather than those of the neighbour.
  if (mate && !mate->spine_set && blend) mate->update_spine_info(blend->convex(), coedge->sense() == FORWARD, nullptr);
  return traced(std::move(mate), "find_edge_mate");
}

segend_ptr find_vertex_mate(ATTRIB_VBLEND* att, ENTITY_LIST const& atts, COEDGE* coedge) {
  QEL_TRACE(blend1_module_header, 20, "\n\nfind_vertex_mate called");
  ATTRIB_FFBLEND* blend = find_ffblend_attrib(coedge->edge());
  // A made bi-blend on the edge serves as well as a made edge blend.
  if (blend && (evaluated(blend) || evaluated(find_active_biblend_attrib(blend)))) {
    return traced(ext_segend_of_eval_bl_edge(blend, coedge, true), "find_vertex_mate");
  }

  segend_ptr mate = segend_for_uneval_bl_edgevert(att, atts, coedge, false);
  if (mate && patches_meet_where_the_edge_needs_no_face() && blend && blend->accept_zero_face_attr() &&
      coedge->partner()) {
    bool const is_beside_patch = evaluated(find_vblend_attrib(coedge->end()));
    // The partner starts at the other end of the edge, so this asks for the mate there. Bi-blends
    // are ignored unless the vertex blend at that end is already made. The mate found lends its
    // sheet coedge to the section at this end.
    segend_ptr const far = find_edge_mate(coedge->partner(), atts, !is_beside_patch);
    if (far && far->cross_sh_coed) mate->cross_sh_coed = far->cross_sh_coed;
  }
  return traced(std::move(mate), "find_vertex_mate");
}

segend_ptr look_ahead_for_mate(ENTITY* first, ENTITY* second, segend const* this_seg, ffsegment* segment,
                               ATTRIB_FFBLEND*, opt_ref<bool const> ok_if_e_rev) {
  // The edge and the vertex may come in either order, but the order matters below: a bi-blend at
  // the vertex is kept if the vertex comes first.
  EDGE* edge = entity_cast<EDGE>(is_EDGE(first) ? first : second);
  VERTEX* vertex = entity_cast<VERTEX>(is_EDGE(first) ? second : first);
  blend_graph const* graph = current_blend_graph();
  // A section whose two corners coincide and which has no sheet coedge gives nothing to compare a
  // mate with.
  bool const no_width =
      this_seg && !this_seg->cross_sh_coed && same_point(this_seg->left_intercept.pos, this_seg->right_intercept.pos);
  if (!edge || !vertex || !graph || no_width) return nothing_ahead("cannot start").mate;
  QEL_TRACE_ITEMS(blend1_module_header, 20, "\nlook_ahead_for_mate called for given_edge ", edge);

  auto [mate, found_at, passed] = follow_blended_edges(edge, vertex, first, *graph->all_imp_atts());
  if (!mate) return nullptr;
  relative_sense const given_sense = coedge_leaving(edge, vertex)->sense();
  // Left and right are swapped when the senses differ, and the optional flag inverts that answer
  // if it equals whether the given edge is forward. For a forward edge and a reversed find, no
  // flag means a swap, and a true flag means none.
  if ((given_sense != found_at->sense()) != (ok_if_e_rev && *ok_if_e_rev == (given_sense == FORWARD))) {
    QEL_TRACE(blend1_module_header, 40, "\n\treversing mate found");
    std::swap(mate->left_intercept, mate->right_intercept);
  }
  // Without a section to compare, the mate is returned and the graph stays as it was. The explicit
  // move is needed because a structured binding is not moved from implicitly on return.
  if (!this_seg) return std::move(mate);

  if (!mate->cross_sh_coed || !(segends_coincident(this_seg, mate.get(), segment, nullptr) ||
                                segends_near_tangent(this_seg, mate.get(), segment, nullptr))) {
    QEL_TRACE(blend1_module_header, 40, "\n\tlook_ahead: mate found doesn't match");
    return nullptr;
  }
  QEL_TRACE_ITEMS(blend1_module_header, 10, "\n\tmatching mate found for edge ", edge);
  // Passed blends are removed once the match is certain, each from the list of its own sequence. A
  // failed comparison above must leave them in place.
  for (ATTRIB_BLEND* blend : passed.array<ATTRIB_BLEND>()) {
    QEL_TRACE(blend1_module_header, 10, "\nlook_ahead: removing bl att %d", graph->all_imp_atts()->lookup(blend));
    graph->imp_atts(graph->find_sequence(blend))->remove_imp_att(blend);
  }
  return std::move(mate);
}

bool is_within_edges(QELposition const& position, ENTITY_LIST const& edges, bool within_bounds, bool exclude_ends) {
  for (ENTITY const* entry : edges) {
    EDGE const* edge = entity_cast<EDGE>(entry);
    if (!edge || !edge->geometry()) continue;
    QELposition foot;
    // The point counts as on the edge if its foot on the curve coincides with it. Without
    // `within_bounds` the curve beyond the ends of the edge counts too.
    double const t = edge->geometry()->equation().point_perp(position, foot);
    if (!same_point(foot, position) || (within_bounds && !pt_on_edge(position, t, edge))) continue;
    // A point at the end of one edge does not settle the matter, as it may still lie inside a
    // later one, so the loop goes on. An empty list gives false.
    if (!exclude_ends || !(same_point(position, edge->start_pos()) || same_point(position, edge->end_pos())))
      return true;
  }
  return false;
}

}  // namespace qel
