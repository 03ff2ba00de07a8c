#include "blnd/blend_api/src/failed_network.hpp"

#include <algorithm>
#include <array>
#include <functional>
#include <optional>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/mixed_convexity.hpp"
#include "blnd/blend_api/src/awaited_entity.hpp"
#include "blnd/blend_api/src/failed_request.hpp"
#include "blnd/blend_api/src/flat_walls.hpp"
#include "blnd/blend_api/src/joined_parts.hpp"
#include "blnd/blend_api/src/parts_in_turn.hpp"
#include "blnd/blend_api/src/resting_places.hpp"
#include "blnd/blend_api/src/separate_blends.hpp"
#include "blnd/blend_api/src/square_ends.hpp"
#include "blnd/blend_api/src/turn_scopes.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_fix/ways.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

// Where three blends meet beside a smooth edge, there is no patch, for that edge would need a blend, too. So each of
// them ends at the one before. The first is one that also comes to a corner of both convexities, and is made with the
// rest. An edge within a flat wall does not count: beside that, the corner is a plain one.
std::vector<ENTITY_LIST> sequences_to_follow(ENTITY_LIST const& entities) {
  auto const lies_within_a_wall = [](EDGE const* edge) {
    return walls_may_be_laid_flat() && (parts_nothing(edge) || is_slight_bend(edge));
  };
  auto const is_mixed = [&](VERTEX const* vertex) {
    std::vector<EDGE*> const around = edges_around(vertex);
    auto const is_of = [&](edge_convexity_class kind) {
      return std::ranges::any_of(around, [&](EDGE* edge) { return blend_edge_convexity(edge) == kind; });
    };
    return is_of(convex_edge_class) && is_of(concave_edge_class);
  };
  auto const comes_to_mixed_corner = [&](ENTITY_LIST const& sequence) {
    return std::ranges::any_of(sequence,
                               [&](ENTITY const* edge) { return std::ranges::any_of(vertices_of(edge), is_mixed); });
  };
  std::vector<ENTITY_LIST> following;
  ENTITY_LIST known;
  for (ENTITY const* entity : entities) {
    if (!is_EDGE(entity)) continue;
    for (VERTEX* vertex : vertices_of(entity)) {
      if (known.contains(vertex)) continue;
      known.add(vertex);
      std::vector<EDGE*> around = edges_around(vertex);
      bool const has_smooth_edge = std::ranges::any_of(
          around, [&](EDGE* edge) { return bl_edge_mid_smooth(edge) && !lies_within_a_wall(edge); });
      std::erase_if(around, [&](EDGE* edge) { return !entities.contains(edge); });
      if (!has_smooth_edge || around.size() != 3) continue;
      std::vector<ENTITY_LIST> sequences(around.size());
      for (std::size_t i = 0; i < around.size(); ++i) find_sequence(around[i], sequences[i], entities);
      std::ranges::stable_partition(sequences, comes_to_mixed_corner);
      for (std::size_t i = 1; i < sequences.size(); ++i) {
        auto const is_same = [&](ENTITY_LIST const& other) { return other.contains(sequences[i].first()); };
        if (std::ranges::none_of(following, is_same)) following.push_back(sequences[i]);
      }
    }
  }
  return following;
}

// Edges that run out at one end, where all others are smooth, and meet two longer ones with blends at the other.
ENTITY_LIST ridges_running_out(ENTITY_LIST const& entities) {
  auto const others_at = [](VERTEX const* end, EDGE const* ridge) {
    std::vector<EDGE*> others = edges_around(end);
    std::erase(others, ridge);
    return others;
  };
  auto const runs_out = [&](VERTEX const* end, EDGE const* ridge) {
    std::vector<EDGE*> const others = others_at(end, ridge);
    return !others.empty() && std::ranges::all_of(others, [](EDGE* edge) { return bl_edge_mid_smooth(edge); });
  };
  auto const span = [](EDGE const* edge) { return distance(edge->start_pos(), edge->end_pos()); };
  auto const meets_two = [&](VERTEX const* end, EDGE const* ridge) {
    std::vector<EDGE*> const others = others_at(end, ridge);
    return others.size() == 2 &&
           std::ranges::all_of(others, [&](EDGE* edge) { return entities.contains(edge) && span(edge) > span(ridge); });
  };
  ENTITY_LIST ridges;
  for (ENTITY* entity : entities) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    if (edge && ((runs_out(edge->start(), edge) && meets_two(edge->end(), edge)) ||
                 (runs_out(edge->end(), edge) && meets_two(edge->start(), edge))))
      ridges.add(edge);
  }
  return ridges;
}

// Where one rounded edge meets two of the other convexity, and it is the same convexity at each such corner, gives
// that. Its blends can be made first, and those two go on round them.
std::optional<edge_convexity_class> convexity_standing_alone(ENTITY_LIST const& network) {
  std::optional<edge_convexity_class> alone;
  for (ENTITY* entity : network) {
    if (!is_EDGE(entity)) continue;
    if (!find<ATTRIB_CONST_ROUND>(entity)) return std::nullopt;
    for (VERTEX* vertex : vertices_of(entity)) {
      std::vector<EDGE*> const around = edges_around(vertex);
      auto const convex =
          std::ranges::count_if(around, [](EDGE* edge) { return blend_edge_convexity(edge) == convex_edge_class; });
      bool const all_blended = std::ranges::all_of(around, [&](EDGE* edge) { return network.contains(edge); });
      if (!all_blended || convex == 0 || convex == std::ssize(around)) continue;
      edge_convexity_class const found = convex == 1 ? convex_edge_class : concave_edge_class;
      if (around.size() != 3 || (alone && *alone != found)) return std::nullopt;
      alone = found;
    }
  }
  return alone;
}

// Whether the edge runs on over older blends of the other convexity, as an upright one does over the fillets of a foot,
// and is not blended there.
bool runs_on_over_older_blends(EDGE* edge) {
  return std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
    EDGE const* const next = find_next_smooth_edge(edge, end == at_end);
    return next && !find_ffblend_attrib(next) && comes_between_opposite_blends(edge, end);
  });
}

// Only a round that is made by itself is rolled on there. The others can come after these if they all would meet in the
// same ball.
ENTITY_LIST rounds_to_roll_on(ENTITY_LIST const& network) {
  ENTITY_LIST found;
  if (!rounds_roll_on_over_feet_beside_others() || !have_one_size(network)) return found;
  for (ENTITY* entity : network) {
    auto* const edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    auto const* const round = find<ATTRIB_CONST_ROUND>(edge);
    if (!round || has_stop(*round) || round->setback_at_start() != 0.0 || round->setback_at_end() != 0.0) return {};
    if (runs_on_over_older_blends(edge)) found.add(edge);
  }
  return found;
}

// A network of a request that has failed as a whole, with the ways listed below.
class one_network {
 public:
  one_network(failed_request const& request, ENTITY_LIST const& network)
      : tried{request.allowance}, request_(request), network_(network) {}

  static constexpr char const* title = "a network";
  failed_runs tried;

  run_record run_together() {
    return is_all() ? request_.as_asked : record_run([&] { fix_(network_); });
  }

  bool has_blends_that_only_touch() const {
    int const code = tried.told.code();
    return (code == BL_MITRE_AWRY || code == BL_MITRE_TOO_CMPLX) && has_separate_parts(network_);
  }
  // In one body, the first fillet would move the wall at which the second ends. Convex blends come to each other so.
  run_record run_apart() {
    run_record const alone = record_run([&] { fix_parts_on_copies(request_.body, network_, request_.fix); });
    return alone.result.ok() || !tried.allowance.left() ? alone
                                                        : qel::fix_parts_in_turn(network_, tried.allowance, fix_);
  }

  bool have_no_common_curve() const {
    return mitres_may_be_ridges() && tried.told.code() == BL_MITRE_AWRY && is_solid_body(request_.body) &&
           qel::have_no_common_curve(network_);
  }
  run_record run_sequences_apart() {
    return record_run([&] { blend_sequences_apart(request_.body, network_, fix_to_square_ends(request_.fix)); });
  }

  // What a blend finds out serves its neighbours, so it can matter where a network is begun.
  bool has_several_blends() const { return network_.iteration_count() > 1; }
  run_record run_from_the_last() {
    ENTITY_LIST reversed = network_;
    reversed.reverse();
    blends_listed_backwards const backwards;
    return record_run([&] { fix_(reversed); });
  }

  // A blend may miss a mitre since it has rolled on to another face.
  // Where both convexities meet, that has been tried with each of them, and another order would make another body.
  bool can_be_divided_at_mitres() const {
    bool const was_tried = convexities_keep_their_order() && edges_mix_blends(network_);
    return !was_tried && !sequences_stay_together::any() &&
           (qel::can_be_divided_at_mitres(network_, tried.told) || rests_past_a_land() ||
            (is_all() && can_be_divided_beside_narrow_faces(network_, tried.told)));
  }
  // Beside a mitre, one may have come to the face beyond its land, where the other does not go.
  bool rests_past_a_land() const {
    return tried.told.code() == BL_CAP_COMPLEX && meet_in_pairs(network_) && !edges_mix_blends(network_) &&
           std::ranges::any_of(network_, [](ENTITY const* entity) {
             return find<ATTRIB_CONST_ROUND>(entity) && outgrows_a_face(static_cast<EDGE const*>(entity));
           });
  }
  run_record run_sequences_in_turn() { return fix_sequences_in_turn(network_, tried.allowance, fix_); }

  // Where two patches only touch, as round the end of a wall that is as thick as both rounds are wide, no sheet of all
  // fits the body.
  bool have_touching_corners() const {
    return tried.told.code() == BOOL_INCONSISTENT_RELATIONS && corners_may_be_made_in_turn() &&
           convexity_standing_alone(network_).has_value();
  }
  run_record run_corners_in_turn() {
    return record_run([&] {
      edge_convexity_class const alone = *convexity_standing_alone(network_);
      ENTITY_LIST first;
      for (ENTITY* entity : network_) {
        if (is_EDGE(entity) && blend_edge_convexity(static_cast<EDGE*>(entity)) == alone) first.add(entity);
      }
      fix_with_others_round(first, [&] { fix_(first); });
    });
  }

  bool has_rounds_to_roll_on() const {
    ENTITY_LIST const first = rounds_to_roll_on(network_);
    auto const comes_later = [&](ENTITY const* entity) { return is_EDGE(entity) && !first.contains(entity); };
    return !first.empty() && std::ranges::any_of(network_, comes_later) &&
           (is_of_kind(network_, convex_edge_class) || is_of_kind(network_, concave_edge_class));
  }
  run_record run_those_that_roll_on_first() {
    return record_run([&] {
      ENTITY_LIST const first = rounds_to_roll_on(network_);
      fix_with_others_round(first, [&] {
        for (ENTITY* entity : first) fix_({entity});
      });
    });
  }

  bool meet_beside_smooth_edges() const {
    return tried.told.code() == BL_MITRE_TOO_CMPLX && !sequences_to_follow(network_).empty();
  }
  run_record run_with_some_last() {
    return record_run([&] {
      ENTITY_LIST first = network_;
      std::vector<std::vector<awaited_entity>> others;
      for (ENTITY_LIST const& sequence : sequences_to_follow(network_)) {
        std::vector<awaited_entity>& members = others.emplace_back();
        for (ENTITY* entity : sequence) {
          members.emplace_back(entity);
          first.remove(entity);
          for (VERTEX* end : vertices_of(entity)) {
            lose_attribs<ATTRIB_VBLEND>(end);  // The others alone need no patch there.
            first.remove(end);
          }
        }
      }
      if (!first.empty()) fix_(first);
      for (std::vector<awaited_entity> const& members : others) {
        ENTITY_LIST left;
        for (awaited_entity const& each : members) {
          if (each.is_used_up()) bl_sys_error(BL_UNFIN_SHEET);
          left.add(each.pieces());
        }
        fix_(left);
      }
    });
  }

  bool may_use_up_ridges() const {
    int const code = tried.told.code();
    return ridges_may_be_used_up() && (code == BL_BAD_VBL_BNDRY || code == BL_NO_SPR_CUR_INT) &&
           is_solid_body(request_.body) && !ridges_running_out(network_).empty();
  }
  run_record run_without_ridges() {
    auto const run = [&](bool apart) {
      return record_run([&] {
        ENTITY_LIST others = network_;
        std::vector<awaited_entity> ridges;
        for (ENTITY* ridge : ridges_running_out(network_)) {
          ridges.emplace_back(ridge);
          others.remove(ridge);
          for (VERTEX* end : vertices_of(ridge)) {
            lose_attribs<ATTRIB_VBLEND>(end);
            others.remove(end);
          }
        }
        if (apart) {
          blend_stretches_apart(request_.body, others, request_.fix);
        } else {
          check_outcome(fix_sequences_in_turn(others, tried.allowance, fix_).result);
        }
        if (!std::ranges::all_of(ridges, &awaited_entity::is_used_up)) bl_sys_error(BL_UNFIN_SHEET);
      });
    };
    run_record const in_ridges = run(true);
    return in_ridges.result.ok() || !tried.allowance.left() ? in_ridges : run(false);
  }

 private:
  bool is_all() const { return network_.iteration_count() == request_.entities.iteration_count(); }
  // The other rounds of the network then go round these.
  void fix_with_others_round(ENTITY_LIST const& first, std::function<void()> const& fix_first) const {
    std::vector<awaited_entity> others;
    for (ENTITY* entity : network_) {
      if (is_VERTEX(entity)) {
        lose_attribs<ATTRIB_VBLEND>(entity);
      } else if (!first.contains(entity)) {
        others.emplace_back(entity);
      }
    }
    fix_first();
    ENTITY_LIST left;
    for (awaited_entity const& each : others) left.add(each.pieces());
    for (EDGE* edge : left.array<EDGE>()) propogate_round_attribute(edge, left);
    if (left.empty()) bl_sys_error(BL_UNFIN_SHEET);
    fix_(left);
  }

  failed_request const& request_;
  ENTITY_LIST const& network_;
  blend_fixer const fix_ = [this](ENTITY_LIST const& part) { request_.fix(request_.body, part); };
};

constexpr way<one_network> ways_to_fix_a_network[] = {
    {"together", always, &one_network::run_together, tells_its_error},
    {"apart where they only touch", &one_network::has_blends_that_only_touch, &one_network::run_apart},
    {"apart in line", &one_network::have_no_common_curve, &one_network::run_sequences_apart},
    {"over older blends first", &one_network::has_rounds_to_roll_on, &one_network::run_those_that_roll_on_first},
    {"from the last to the first", &one_network::has_several_blends, &one_network::run_from_the_last},
    {"one convexity after the other", &one_network::have_touching_corners, &one_network::run_corners_in_turn},
    {"round smooth edges", &one_network::meet_beside_smooth_edges, &one_network::run_with_some_last},
    {"over ridges that run out", &one_network::may_use_up_ridges, &one_network::run_without_ridges},
    {"sequence by sequence", &one_network::can_be_divided_at_mitres, &one_network::run_sequences_in_turn},
};

}  // namespace

outcome fix_network(failed_request const& request, ENTITY_LIST const& network) {
  one_network ways(request, network);
  return try_ways(ways_to_fix_a_network, ways);
}

}  // namespace qel
