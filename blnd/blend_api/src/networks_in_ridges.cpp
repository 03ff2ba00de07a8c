#include "blnd/blend_api/src/networks_in_ridges.hpp"

#include <algorithm>
#include <utility>
#include <vector>

#include "blnd/blend_api/src/awaited_entity.hpp"
#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/crossing_pairs.hpp"
#include "blnd/blend_api/src/failed_request.hpp"
#include "blnd/blend_api/src/joined_parts.hpp"
#include "blnd/blend_api/src/lands_between.hpp"
#include "blnd/blend_api/src/parts_in_turn.hpp"
#include "blnd/blend_api/src/resting_places.hpp"
#include "blnd/blend_api/src/separate_blends.hpp"
#include "blnd/blend_api/src/square_ends.hpp"
#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom_var/sequence_preprocessing.hpp"
#include "blnd/blend_stage1_graph/touching_outlines.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Those that would cross one before them on a land.
ENTITY_LIST crossing_earlier_ones(ENTITY_LIST const& entities) {
  std::vector<crossing_networks> const pairs = networks_across_lands(entities);
  ENTITY_LIST later;
  for (ENTITY* entity : entities) {
    if (later.contains(entity)) continue;
    for (auto const& [first, second] : pairs) {
      if (first.contains(entity)) later.add(second);
      if (second.contains(entity)) later.add(first);
    }
  }
  return later;
}

// Those that would rest on what one before them has left of a face. In another order it would be that one.
ENTITY_LIST resting_on_earlier_ones(ENTITY_LIST const& entities) {
  ENTITY_LIST later;
  any_crossing_pair(entities, [&](EDGE* first, EDGE* second) {
    if (later.contains(first) || later.contains(second)) return false;
    ENTITY_LIST one, other;
    find_network(first, one, entities);
    if (one.contains(second)) return false;
    find_network(second, other, entities);
    later.add(other);
    return false;
  });
  return later;
}

// Answers the networks that the others leave no room for. Those that earlier ones have left so far all meet in ridges.
enum class networks_asked_for { all, left_by_others };
ENTITY_LIST fix_what_fits(failed_request const& request, BODY* body, ENTITY_LIST entities, edge_convexity_class kind,
                          networks_asked_for which) {
  auto const fix = [&](ENTITY_LIST const& network) {
    asked_blends const asked(network);
    // A patch joins all the sequences that meet in it.
    bool const is_touched = std::ranges::all_of(network, is_EDGE) && touch_other_outlines(network);
    run_record const made = asked.make([&] { request.fix(body, network); });
    if (made.result.ok() || !is_touched) return check_outcome(made.result);
    check_outcome(asked.make([&] { blend_sequences_apart(body, network, fix_to_square_ends(request.fix)); }).result);
  };
  ENTITY_LIST left = crossing_earlier_ones(entities);
  // Those that come to a vertex of the others would go along with them.
  if (touch_each_other(entities)) {
    for (ENTITY* entity : left) lose_attribs<ATTRIB_BLEND>(entity);
  }
  entities = without(entities, left);
  auto const leave_those_that_rest = [&] {
    bool const are_ridges_needed = which == networks_asked_for::left_by_others || !left.empty();
    if (!are_ridges_needed || !all_that_cross_meet_in_ridges()) return;
    ENTITY_LIST const resting = resting_on_earlier_ones(entities);
    entities = without(entities, resting);
    left.add(resting);
  };
  leave_those_that_rest();
  while (true) {
    progress made;
    outcome const result = bulletin_block([&] { fix_in_parts(entities, find_network, fix, made); });
    if (result.ok()) return left;
    ENTITY_LIST network;
    find_network(made.latest, network, entities);
    entities = without(entities, network);
    if (entities.empty() || network.empty() || !is_of_kind(network, kind)) check_outcome(result);
    left.add(network);
    leave_those_that_rest();
  }
}

ENTITY_LIST of_convex_networks(ENTITY_LIST const& entities) {
  // Unless outlines touch, those that are joined all have one and the same network.
  bool const is_mutual = !touch_other_outlines(entities);
  ENTITY_LIST convex, known, known_as_convex;
  for (ENTITY* entity : entities) {
    if (known.contains(entity)) {
      if (known_as_convex.contains(entity)) convex.add(entity);
      continue;
    }
    ENTITY_LIST network;
    find_network(entity, network, entities);
    bool const is_convex = is_of_kind(network, convex_edge_class);
    if (is_convex) convex.add(entity);
    if (!is_mutual) continue;
    known.add(network);
    if (is_convex) known_as_convex.add(network);
  }
  return convex;
}

// Otherwise a network that is made on a body of its own would get all the radii of its chain.
void divide_chains(ENTITY_LIST const& entities) {
  if (!stopped_rounds_keep_their_law() || std::ranges::none_of(entities, find_var_ffblend_attrib)) return;
  for (ENTITY* entity : entities) {
    ENTITY_LIST network;
    find_network(entity, network, entities);
    give_share_of_chain(network);
  }
}

std::vector<QELposition> middles_of_concave_edges(ENTITY_LIST const& entities) {
  std::vector<QELposition> middles;
  for (ENTITY const* entity : entities) {
    if (!is_EDGE(entity)) continue;
    auto const* const edge = static_cast<EDGE const*>(entity);
    if (blend_edge_convexity(edge) == concave_edge_class)
      middles.push_back(edge_param_pos(edge, edge->param_range().mid_pt()));
  }
  return middles;
}

// Whether a fillet comes so near to a round on the far edge of a face that a ball would rest on that round.
bool fillets_reach_rounds(ENTITY_LIST const& with_fillets, ENTITY_LIST const& convex) {
  auto const reaches = [](EDGE* fillet, EDGE* round) {
    std::vector<FACE*> const faces = faces_of(fillet);
    return std::ranges::any_of(faces_of(round), [&](FACE* face) { return std::ranges::count(faces, face) > 0; }) &&
           distance(closest_point_on_edge(round, edge_mid_pos(fillet)).position, edge_mid_pos(fillet)) <
               reach_of_blend(fillet) + reach_of_blend(round);
  };
  return std::ranges::any_of(with_fillets, [&](ENTITY* each) {
    EDGE* const fillet = entity_cast<EDGE>(each);
    return fillet && blend_edge_convexity(fillet) == concave_edge_class &&
           std::ranges::any_of(convex, [&](ENTITY* other) {
             EDGE* const round = entity_cast<EDGE>(other);
             return round && reaches(fillet, round);
           });
  });
}

}  // namespace

bool cross_mixed_networks(ENTITY_LIST const& entities) {
  return !of_convex_networks(entities).empty() &&
         std::ranges::any_of(networks_across_lands(entities), [](crossing_networks const& pair) {
           return !is_of_kind(pair.first, convex_edge_class) || !is_of_kind(pair.second, convex_edge_class);
         });
}

void fix_in_ridges(failed_request const& request) {
  divide_chains(request.entities);
  auto const fix = [&](ENTITY_LIST const& entities, edge_convexity_class kind) {
    if (entities.empty()) return;
    networks_asked_for which = networks_asked_for::all;
    fix_crossing_blends(request.body, entities, kind == convex_edge_class, [&](BODY* body, ENTITY_LIST const& asked) {
      return fix_what_fits(request, body, asked, kind, std::exchange(which, networks_asked_for::left_by_others));
    });
  };
  ENTITY_LIST left = request.entities;
  // A round that uses its face up makes the concave edge beyond it convex, if its ball rests there.
  for (ENTITY_LIST convex = of_convex_networks(left); !convex.empty(); convex = of_convex_networks(left)) {
    std::vector<std::pair<awaited_entity, resting_places>> others;
    for (ENTITY* entity : without(left, convex)) others.emplace_back(entity, entity);
    fix(convex, convex_edge_class);
    left = ENTITY_LIST();
    for (auto const& [each, places] : others) {
      if (each.is_used_up() || places.are_taken(each.pieces())) bl_sys_error(BL_UNFIN_SHEET);
      left.add(each.pieces());
    }
  }
  fix(left, concave_edge_class);
}

void fix_in_ridges_across(failed_request const& request) {
  divide_chains(request.entities);
  ENTITY_LIST const convex = of_convex_networks(request.entities), others = without(request.entities, convex);
  std::vector<QELposition> filled = middles_of_concave_edges(others);
  auto const is_open = [&](QELposition const& middle) { return point_in_body(middle, request.body) != point_inside; };
  bool const crossed_on_lands = !networks_across_lands(request.entities).empty();
  fix_and_cut(
      request.body, others, convex,
      [&](BODY* body, ENTITY_LIST const& entities) {
        (crossed_on_lands ? request.fix_in_any_way : request.fix)(body, entities);
        std::erase_if(filled, is_open);
      },
      [&](BODY* body, ENTITY_LIST const& entities) {
        networks_asked_for which = networks_asked_for::all;
        fix_crossing_blends(body, entities, /*convex=*/true, [&](BODY* part, ENTITY_LIST const& asked) {
          return fix_what_fits(request, part, asked, convex_edge_class,
                               std::exchange(which, networks_asked_for::left_by_others));
        });
      });
  // Otherwise a fillet would be left hanging in the air where the body beneath it has been cut away.
  if (auto const hollow = std::ranges::find_if(filled, is_open); hollow != filled.end())
    bl_sys_error(BL_BLEND_TOO_BIG, nullptr, nullptr, *hollow);
}

bool may_cross_both_convexities(ENTITY_LIST const& entities) {
  ENTITY_LIST const convex = of_convex_networks(entities), others = without(entities, convex);
  bool const all = others.iteration_count() == entities.iteration_count();
  return !all && !others.empty() && !is_of_kind(others, concave_edge_class) && !fillets_reach_rounds(others, convex);
}

}  // namespace qel
