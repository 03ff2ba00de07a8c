#include "blnd/blend_api/src/later_chains.hpp"

#include <algorithm>
#include <array>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/graph_queries.hpp"
#include "blnd/blend_api/mixed_continuation.hpp"
#include "blnd/blend_api/mixed_convexity.hpp"
#include "blnd/blend_api/src/awaited_entity.hpp"
#include "blnd/blend_api/src/first_convexity.hpp"
#include "blnd/blend_api/src/mix_groups.hpp"
#include "blnd/blend_api/src/replaced_edges.hpp"
#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage1_graph/stopped_ends.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Where edges of only one convexity are left out at a corner, the usual order of the two groups keeps the later blends
// from running on along them, but not the order for sharp corners. Where there are some of both, the first blends
// always join one to an edge of the base group.
void mark_edges_left_out(ENTITY_LIST const& corners) {
  bool const is_unusual =
      other_convexity_first::any() && std::ranges::any_of(corners.array<VERTEX>(), is_too_sharp_to_roll_on);
  for (VERTEX const* corner : corners.array<VERTEX>()) {
    std::vector<EDGE*> left_out;
    for (EDGE* edge : edges_around(corner)) {
      if (!blended(edge) && is_sharp(blend_edge_convexity(edge))) left_out.push_back(edge);
    }
    auto const convex = std::ranges::count_if(left_out, is_convex);
    if (!is_unusual && (convex == 0 || convex == std::ssize(left_out))) continue;
    for (EDGE* edge : left_out) add_generic_named_attribute(edge, to_stay_sharp);
  }
}

ENTITY_LIST unlisted_edges_beside(ENTITY_LIST const& group) {
  ENTITY_LIST found;
  for (ENTITY const* member : group) {
    for (VERTEX const* vertex : vertices_of(member)) {
      for (EDGE* edge : edges_around(vertex)) {
        if (!blended(edge) && is_sharp(blend_edge_convexity(edge))) found.add(edge);
      }
    }
  }
  return found;
}

// The usual order leaves no sharp edge that the later blends could run on along. Others would take it with them.
void reject_blends_that_run_on(ENTITY_LIST const& base, ENTITY_LIST const& asked, ENTITY_LIST const& new_edges) {
  auto const unasked = [&](ENTITY const* edge) { return !asked.contains(edge) && !new_edges.contains(edge); };
  bool const is_unusual = networks_kept_whole::any() || all_corners_parted::any();
  // An older blend that was cut may have left a short edge between two listed ones.
  auto const lies_between = [&](ENTITY const* entity) {
    auto* const edge = static_cast<EDGE*>(const_cast<ENTITY*>(entity));
    return std::ranges::all_of(std::array{false, true}, [&](bool at_end) {
      EDGE const* const next = find_next_smooth_edge(edge, at_end);
      return next && base.contains(next) && !unasked(next);
    });
  };
  auto const runs_on = [&](ENTITY const* edge) {
    return unasked(edge) && (other_convexity_first::any() || (is_unusual && !lies_between(edge)));
  };
  if (std::ranges::any_of(base, runs_on)) bl_sys_error(BL_UNFIN_SHEET);
}

}  // namespace

later_chains::later_chains(ENTITY const* body, ENTITY_LIST const& first, ENTITY_LIST const& corners,
                           bool rounds_are_parted)
    : body_(body), rounds_are_parted_(rounds_are_parted) {
  std::vector<EDGE*> const later = marked_edges(body, base_group).array<EDGE>();
  for (EDGE const* edge : later) {
    for (VERTEX const* vertex : vertices_of(edge)) old_ends_.push_back(vertex->position());
  }
  std::ranges::sort(old_ends_, {}, &QELposition::x);
  if (rounds_are_parted) {
    for (EDGE* edge : unlisted_edges_beside(first).array<EDGE>())
      unlisted_.push_back({awaited_entity(edge), {edge->start_pos(), edge->end_pos()}});
  }
  mark_edges_left_out(corners);
  for (EDGE* edge : later) add_generic_named_attribute(edge, is_convex(edge) ? was_convex : was_concave);
  for (EDGE const* edge : edges_of(body)) {
    if (edge->geometry()) older_curves_.add(edge->geometry());
  }
}

void later_chains::carry_on_over(ENTITY_LIST const& new_edges) const {
  ENTITY_LIST const asked = marked_edges(body_, base_group);
  ENTITY_LIST base = asked;
  carry_rounds_on(new_edges, base);
  propogate_chamfer_attribute(base, new_edges, base);
  drop_impossible_chamfers(asked, base);
  reject_blends_that_run_on(base, asked, new_edges);
  note_unlisted_blends(base, asked);
  for (ENTITY* edge : base) {
    if (!asked.contains(edge)) add_generic_named_attribute(edge, carried_over);
  }
  add_group_mark(base, to_be_made);
}

void later_chains::carry_rounds_on(ENTITY_LIST const& new_edges, ENTITY_LIST& base) const {
  for (ENTITY* entity : base) {
    auto* const edge = static_cast<EDGE*>(entity);
    // The end of a fillet may stand on a part of the edge, which is its foot then.
    edge_convexity_class const kind = blend_edge_convexity(edge);
    bool const has_turned = is_sharp(kind) && has_mark(edge, kind == convex_edge_class ? was_concave : was_convex);
    if (!is_sharp(kind) || has_turned) {
      remove_generic_named_attribute(edge, base_group);
      remove_generic_named_attribute(edge, to_be_made);
      base.remove(edge);
      // The first blends have left nothing here to blend.
      if (has_turned || kind == smooth_edge_class) lose_attribs<ATTRIB_BLEND>(edge);
    } else if (!is_chamfer(find<ATTRIB_BLEND>(edge))) {
      carry_round_on(edge, new_edges, base);
    }
  }
}

// Chains that pass none of the new faces are as they were asked for.
void later_chains::carry_round_on(EDGE* edge, ENTITY_LIST const& new_edges, ENTITY_LIST& base) const {
  ENTITY_LIST const chain = chain_for_round(edge, new_edges);
  auto const is_new = [&](ENTITY const* each) { return new_edges.contains(each); };
  if (chain.iteration_count() > 1 && std::ranges::any_of(chain, is_new)) carry_rounds_along(chain, base);
}

// The part of the edge's smooth chain over which its round is carried. Where an edge that was left out of the request
// went on from a listed one before, the round ends as it would without the first blends. Nor is it carried past a stop.
ENTITY_LIST later_chains::chain_for_round(EDGE* edge, ENTITY_LIST const& new_edges) const {
  ENTITY_LIST chain{edge};
  check_outcome(api_smooth_edge_seq(edge, chain));
  auto const* const round = find<ATTRIB_CONST_ROUND>(edge);
  auto const is_left_out = [&](EDGE const* from, EDGE const* next) {
    if (blended(next)) return false;
    if (new_edges.contains(next)) return round && is_too_tight_for_a_ball(next, round->radius());
    return has_mark(from, base_group) || has_mark(next, to_stay_sharp);
  };
  auto const is_stopped = [](VERTEX const* vertex, EDGE const* from, EDGE const* next) {
    return ends_short_of(vertex, from) || ends_short_of(vertex, next);
  };
  ENTITY_LIST part{edge};
  for (ENTITY const* member : part) {
    auto const* const from = static_cast<EDGE const*>(member);
    for (VERTEX* vertex : vertices_of(from)) {
      for (EDGE* next : edges_around(vertex)) {
        if (chain.contains(next) && !is_left_out(from, next) && !is_stopped(vertex, from, next)) part.add(next);
      }
    }
  }
  drop_older_tails(part);
  if (rounds_are_parted_) drop_what_lies_beyond(new_edges, part);
  return part;
}

// Where the first rounds have led a chain on to an edge that was there before, and that nobody listed, such as the foot
// of a post beside a pocket's corner, the round ends before that. Other orders of the convexities do not do then.
void later_chains::drop_older_tails(ENTITY_LIST& chain) const {
  if (!chains_end_before_older_unlisted_edges() || other_convexity_first::any() || networks_kept_whole::any() ||
      all_corners_parted::any())
    return;
  auto const is_tail = [&](EDGE const* edge) {
    if (blended(edge) || !edge->geometry() || !older_curves_.contains(edge->geometry())) return false;
    return std::ranges::count_if(vertices_of(edge), [&](VERTEX const* vertex) {
             return std::ranges::any_of(edges_around(vertex),
                                        [&](EDGE const* next) { return next != edge && chain.contains(next); });
           }) < 2;
  };
  for (bool dropped = true; dropped;) {
    std::vector<EDGE*> const edges = chain.array<EDGE>();
    auto const tail = std::ranges::find_if(edges, is_tail);
    dropped = tail != edges.end();
    if (dropped) chain.remove(*tail);
  }
}

// Where rounds were parted within their networks, one of the first may be a round that a later one would have met in a
// mitre. That does not go round its end to an edge that nobody listed.
void later_chains::drop_what_lies_beyond(ENTITY_LIST const& new_edges, ENTITY_LIST& chain) const {
  ENTITY_LIST beyond;
  for (ENTITY* member : chain) {
    bool const leads_on = !new_edges.contains(member) || begins_at_used_up_edge(static_cast<EDGE const*>(member));
    if (leads_on && !blended(member)) beyond.add(member);
  }
  for (ENTITY const* member : beyond) {
    for (VERTEX const* vertex : vertices_of(member)) {
      for (EDGE* next : edges_around(vertex)) {
        if (chain.contains(next) && !blended(next)) beyond.add(next);
      }
    }
  }
  for (ENTITY const* member : beyond) chain.remove(member);
}

// Whether one of the first rounds has just used up an unlisted edge that ended there.
bool later_chains::begins_at_used_up_edge(EDGE const* edge) const {
  return std::ranges::any_of(unlisted_, [&](unlisted_edge const& unlisted) {
    return unlisted.pieces.is_used_up() && std::ranges::any_of(vertices_of(edge), [&](VERTEX const* vertex) {
             return std::ranges::any_of(unlisted.ends,
                                        [&](QELposition const& end) { return same_point(end, vertex->position()); });
           });
  });
}

void later_chains::drop_impossible_chamfers(ENTITY_LIST const& asked, ENTITY_LIST& base) const {
  // Beside a cone, a chamfer may have no surface to go on in.
  for (ENTITY* edge : base) {
    auto* const chamfer = find<ATTRIB_CONST_CHAMFER>(edge);
    if (asked.contains(edge) || !chamfer) continue;
    bool const goes_on = !chamfers_go_on_from_cuts() || !comes_to_old_end(static_cast<EDGE const*>(edge));
    if (goes_on && chamfer->is_supported_chamfer()) continue;
    lose_attribs<ATTRIB_BLEND>(edge);
    base.remove(edge);
  }
}

// An earlier chamfer that is just as wide as a wall may come to the far end of the next edge. The chamfer of that does
// not go on round it from there.
bool later_chains::comes_to_old_end(EDGE const* edge) const {
  return std::ranges::any_of(vertices_of(edge), [&](VERTEX const* vertex) {
    QELposition const& place = vertex->position();
    auto const first = std::ranges::lower_bound(old_ends_, place.x() - QELresabs, {}, &QELposition::x);
    auto const last = std::ranges::upper_bound(old_ends_, place.x() + QELresabs, {}, &QELposition::x);
    return std::any_of(first, last, [&](QELposition const& end) { return same_point(end, place); });
  });
}

void note_unlisted_blends(ENTITY_LIST blends, ENTITY_LIST const& asked) {
  for (ENTITY const* edge : asked) blends.remove(edge);
  asked_blends::note_carried(blends);
}

}  // namespace qel
