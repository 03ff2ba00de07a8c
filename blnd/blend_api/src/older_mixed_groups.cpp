/*
 * Rounds or chamfers edges at corners where convex and concave ones meet, by making one convexity
 * first and the other one after it. group_edges_at marks the edges at each corner with a group,
 * make_mix_edges makes the first group of a body and answers what remains, and make_the_rest takes
 * that. The marks on the edges are the state that the steps share. So all corners are marked
 * before a body is changed, and the marks go at the end.
 */
#include "blnd/blend_api/src/older_mixed_groups.hpp"

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/graph_queries.hpp"
#include "blnd/blend_api/mixed_continuation.hpp"
#include "blnd/blend_api/src/corner_log.hpp"
#include "blnd/blend_api/src/first_convexity.hpp"
#include "blnd/blend_api/src/group_fixing.hpp"
#include "blnd/blend_api/src/later_blends.hpp"
#include "blnd/blend_api/src/later_chains.hpp"
#include "blnd/blend_api/src/mix_groups.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// A lead of zero counts as convex, so at a tie the convex edges go first. An edge between two
// corners comes here from both, and may be put in a different group at each.
void group_edges_at(VERTEX* vertex, corner_log& log) {
  log.add_corner(vertex);
  vertex_survey const survey(vertex);
  edge_convexity_class const first = survey.convex_lead >= 0 ? convex_edge_class : concave_edge_class;
  for (EDGE* edge : survey.blended) {
    bool const mix = blend_edge_convexity(edge) == first;
    add_generic_named_attribute(edge, mix ? mix_group : base_group);
    log.add_edge(edge, mix);
  }
}

// An edge that ends in a vertex blend cannot be made without the other edges there.
void add_blends_beyond(EDGE* edge, ENTITY_LIST const& corners, ENTITY_LIST& mix) {
  // If both ends are corners, the start is found first and the end is taken as the far one, which
  // the next line then turns away.
  VERTEX* const far = corners.contains(edge->start()) ? edge->end() : edge->start();
  if (corners.contains(far) || !find_vblend_attrib(far)) return;

  if (!edges_made_first_bring_their_network_along()) {
    mix.add(far);
    for (EDGE* other : edges_around(far)) {
      if (find_ffblend_attrib(other)) mix.add(other);
    }
  } else if (has_mark(edge, mix_group)) {
    // A graph query that fails adds nothing, and the edge goes on alone.
    ENTITY_LIST network;
    if (api_blend_graph(edge, network).ok()) mix.add(network);
  }
}

void grow_mix_group(ENTITY_LIST& mix, ENTITY_LIST const& corners) {
  for (ENTITY* entity : mix) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    ENTITY_LIST chain;
    check_outcome(api_smooth_edge_seq(edge, chain));
    // A chain holds the edge itself, so a count of one means that nothing goes on smoothly from
    // it.
    if (chain.iteration_count() > 1) {
      mix.add(chain);
    } else if (edges_made_first_bring_their_blends_along()) {
      add_blends_beyond(edge, corners, mix);
    }
  }
}

// Leaves one edge of the group at each corner, as told by its first entries.
void prune_mix_group(ENTITY_LIST& mix, ENTITY_LIST const& corners, int entries) {
  // The count stems from before the list grew, so edges that came in by chains or networks clear
  // no corner. If a, b and c are marked at one corner and a comes first, b and c go, and with them
  // their ends, the corner among these.
  for (ENTITY* entity : mix) {
    if (entries-- == 0) break;
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    VERTEX const* const corner = corners.contains(edge->start()) ? edge->start() : edge->end();
    if (!corners.contains(corner)) continue;
    for (EDGE const* other : edges_around(corner)) {
      if (other == edge) continue;
      mix.remove(other);
      mix.remove(other->start());
      mix.remove(other->end());
    }
  }
  mix = ENTITY_LIST(mix.array());
}

// Answers the base group, carried over the new faces.
ENTITY_LIST make_mix_edges(ENTITY const* body, ENTITY_LIST const& corners, int& stage) {
  ENTITY_LIST mix = marked_edges(body, mix_group);
  int const marked = mix.count();
  if (marked == 0) return {};
  mark_blend_vertices(mix, mix);
  grow_mix_group(mix, corners);
  if (one_edge_is_made_first_at_each_corner()) prune_mix_group(mix, corners, marked);
  ENTITY_LIST const new_edges = make_mix_group(body, mix, stage);

  ENTITY_LIST const asked = marked_edges(body, base_group);
  // The list grows below, and the untouched copy lets the blends that were not asked for be told
  // apart.
  ENTITY_LIST base = asked;
  // The flag is joined without a short cut, so each edge is still propagated after a chamfer has
  // been found.
  bool chamfers = false;
  for (ENTITY* edge : base)
    chamfers |= propogate_round_attribute(static_cast<EDGE*>(edge), base) == propagation::chamfer;
  if (chamfers) propogate_chamfer_attribute(base, new_edges, base);
  note_unlisted_blends(base, asked);
  return base;
}

}  // namespace

void fix_mix_blends_by_edges(ENTITY_LIST const& ents, int& stage) {
  ENTITY_LIST edges;
  ENTITY_LIST owners;
  for (ENTITY* entity : ents) {
    if (entity->is_lost() || !blended(entity)) continue;
    add_generic_named_attribute(entity, to_be_made);
    edges.add(entity_cast<EDGE>(entity));
    owners.add(get_owner(entity));
  }

  ENTITY_LIST corners;
  edges_mix_blends(edges, corners);
  corner_log log(edges);
  for (VERTEX* vertex : corners.array<VERTEX>()) group_edges_at(vertex, log);

  for (ENTITY* body : owners) {
    // The inner call is an argument, so the first group is finished before the rest is begun.
    make_the_rest(body, make_mix_edges(body, corners, stage), stage);
    if (corners_are_annotated()) log.annotate(body);
  }
  log.lose_tags();
  // An edge of which a part stays sharp still has its marks.
  remove_group_marks(owners);
}

}  // namespace qel
