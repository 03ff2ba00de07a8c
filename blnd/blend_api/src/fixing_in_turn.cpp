#include "blnd/blend_api/src/fixing_in_turn.hpp"

#include <algorithm>
#include <optional>
#include <tuple>
#include <utility>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/src/failed_network.hpp"
#include "blnd/blend_api/src/failed_request.hpp"
#include "blnd/blend_api/src/fillets_in_the_way.hpp"
#include "blnd/blend_api/src/fixing_in_turn.hpp"
#include "blnd/blend_api/src/joined_parts.hpp"
#include "blnd/blend_api/src/lands_between.hpp"
#include "blnd/blend_api/src/networks_in_ridges.hpp"
#include "blnd/blend_api/src/parts_in_turn.hpp"
#include "blnd/blend_api/src/turn_scopes.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_fix/ways.hpp"
#include "blnd/blend_stage1_graph/stopped_ends.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// The networks of such a request, with the ways listed below.
class networks_in_turn {
 public:
  explicit networks_in_turn(failed_request const& request) : tried{request.allowance}, request_(request) {}

  static constexpr char const* title = "blends in turn";
  failed_runs tried;

  run_record run_by_networks() { return run_by_networks_in(ways_for_the_first::usual); }

  // Together with the others, a network that fails even alone, on the body as it is, would do so in any order.
  // Where there are blends of both convexities, others of the later ways may still part them.
  bool has_network_failed_alone() const {
    return later_networks_stay_whole() && has_failed_alone_ && may_cross() &&
           (is_of_kind(request_.entities, convex_edge_class) || is_of_kind(request_.entities, concave_edge_class));
  }
  run_record run_each_as_alone() {
    return run_free_of_charge([&] { return run_by_networks_in(ways_for_the_first::any); });
  }

  // Not every blend can be joined to those that use its stop up. It is made after them instead, and runs into what they
  // have left.
  bool have_stops_used_up() const { return !blends_without_their_stops().empty(); }
  run_record run_with_all_stops() {
    ENTITY_LIST const joined = blends_without_their_stops();
    ENTITY_LIST ordered = without(request_.entities, joined);
    ordered.add(joined);
    used_up_stops_kept const kept;
    run_record const together = request_.attempt([&] { request_.fix(request_.body, ordered); });
    if (together.result.ok()) return together;
    failed_request const apart{request_.body,           ordered,         together, request_.allowance, request_.fix,
                               request_.fix_in_any_way, request_.attempt};
    return networks_in_turn(apart).run_by_networks();
  }

  // Where concurrent blends would rest is not known, so nothing tells whether another has taken that place.
  bool may_cross() const {
    return std::ranges::none_of(request_.entities, find<ATTRIB_CONC_BLEND>) && is_solid_body(request_.body);
  }
  bool may_cross_apart() const { return may_cross() && !cross_mixed_networks(request_.entities); }
  run_record run_in_ridges() {
    return request_.attempt([&] { fix_in_ridges(request_); });
  }
  // There, each blend has its own copy of the edges that the others use up.
  bool may_cross_with_all_stops() const { return may_cross() && have_stops_used_up(); }
  run_record run_in_ridges_with_all_stops() {
    used_up_stops_kept const kept;
    return run_in_ridges();
  }

  bool may_cross_both_convexities() const { return may_cross() && qel::may_cross_both_convexities(request_.entities); }
  run_record run_in_ridges_across() {
    return request_.attempt([&] { fix_in_ridges_across(request_); });
  }

  // Also which convexity goes first, which makes another body. Blends of one size must need that at any size, or the
  // volume would jump at the one from which they do.
  bool may_change_convexities() const {
    return convexities_keep_their_order() && edges_mix_blends(request_.entities) &&
           (!have_one_size(request_.entities) || smaller_rounds_fail());
  }
  run_record run_in_full_reverse() {
    ENTITY_LIST reversed = request_.entities;
    reversed.reverse();
    return request_.attempt([&] { request_.fix(request_.body, reversed); });
  }

 private:
  enum class ways_for_the_first { usual, any };  // For the first network, which nothing else gets in the way of.
  run_record run_by_networks_in(ways_for_the_first ways) {
    if (!networks_across_lands(request_.entities).empty()) return record_run([] { bl_sys_error(BL_UNFIN_SHEET); });
    faces_made_in_turn const since_now(request_.entities);
    std::optional<networks_in_another_order> other;
    bool is_first = true, has_no_way = false;
    auto const fix = [&](ENTITY_LIST const& entities) {
      if (rims_come_late(entities, fillet_places::on_the_rim)) bl_sys_error(BL_BLEND_TOO_BIG, entities.first());
      bool const is_one_of_several = entities.iteration_count() < request_.entities.iteration_count();
      bool const is_alone = std::exchange(is_first, false) && is_one_of_several;
      auto const run = [&] { return fix_network(request_, entities); };
      // Another network may reach what this one has taken away, but would leave something else of it.
      outcome const made = is_one_of_several && networks_stay_within_reach()
                               ? asked_blends(entities).make_within_reach([&] { check_outcome(run()); }).result
                               : run();
      if (made.ok()) return;
      has_failed_alone_ = has_failed_alone_ || is_alone;
      // Which convexity goes first may change with the way, and so would the corners.
      if (ways == ways_for_the_first::usual || !is_alone || edges_mix_blends(entities)) check_outcome(made);
      has_no_way = true;
      request_.fix_in_any_way(request_.body, entities);
      has_no_way = false;
    };
    order_of_parts order(request_.entities, find_network);
    while (true) {
      progress made;
      is_first = true;
      run_record const run = order.run(made, [&](ENTITY_LIST const& ordered) {
        return request_.attempt([&] { fix_in_parts(ordered, find_network, fix, made); });
      });
      if (run.result.ok() || made.has_no_place || has_no_way ||
          !order.move(made.latest, other ? request_.failed_apart : nullptr) || !tried.allowance.left())
        return run;
      if (other) continue;
      other.emplace();
      // Rounds may have to wait for fillets then.
      if (!is_of_kind(request_.entities, convex_edge_class)) order.forget_failures();
    }
  }

  bool smaller_rounds_fail() const {
    constexpr double share = 0.1;
    std::vector<ATTRIB_CONST_ROUND*> rounds;
    for (ENTITY* entity : request_.entities) {
      if (auto* const round = is_EDGE(entity) ? find<ATTRIB_CONST_ROUND>(entity) : nullptr) rounds.push_back(round);
    }
    bool made = false;
    std::ignore = bulletin_block([&] {
      for (ATTRIB_CONST_ROUND* round : rounds) round->set_radius(share * round->radius());
      request_.fix(request_.body, request_.entities);
      made = true;
      bl_sys_error(BL_UNFIN_SHEET);  // to undo them
    });
    return !rounds.empty() && !made;
  }

  ENTITY_LIST blends_without_their_stops() const {
    ENTITY_LIST found;
    for (ENTITY* entity : request_.entities) {
      if (is_EDGE(entity) && has_stop_used_up(static_cast<EDGE const*>(entity))) found.add(entity);
    }
    return found;
  }

  failed_request const& request_;
  bool has_failed_alone_ = false;
};

constexpr way<networks_in_turn> ways_to_fix_in_turn[] = {
    {"network by network", always, &networks_in_turn::run_by_networks, tells_its_error},
    {"each as it is made alone", &networks_in_turn::has_network_failed_alone, &networks_in_turn::run_each_as_alone},
    {"with all their stops", &networks_in_turn::have_stops_used_up, &networks_in_turn::run_with_all_stops},
    {"so that they meet in ridges", &networks_in_turn::may_cross_apart, &networks_in_turn::run_in_ridges},
    {"in ridges, with all their stops", &networks_in_turn::may_cross_with_all_stops,
     &networks_in_turn::run_in_ridges_with_all_stops},
    {"in ridges across both convexities", &networks_in_turn::may_cross_both_convexities,
     &networks_in_turn::run_in_ridges_across},
    {"in full reverse", &networks_in_turn::may_change_convexities, &networks_in_turn::run_in_full_reverse},
};

}  // namespace

outcome fix_by_networks(failed_request const& request) {
  networks_in_turn networks(request);
  return try_ways(ways_to_fix_in_turn, networks);
}

}  // namespace qel
