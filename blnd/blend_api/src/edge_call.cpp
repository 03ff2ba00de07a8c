#include "blnd/blend_api/src/edge_call.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <tuple>
#include <vector>

#include "blnd/blend_api/src/any_starts_and_caps.hpp"
#include "blnd/blend_api/src/awaited_entity.hpp"
#include "blnd/blend_api/src/crowded_patches.hpp"
#include "blnd/blend_api/src/distant_networks.hpp"
#include "blnd/blend_api/src/in_turn_notes.hpp"
#include "blnd/blend_api/src/low_steps.hpp"
#include "blnd/blend_api/src/notched_edges.hpp"
#include "blnd/blend_api/src/replaced_edges.hpp"
#include "blnd/blend_api/src/turn_scopes.hpp"
#include "blnd/blend_fix/resolutions.hpp"
#include "blnd/blend_stage1_graph/touching_outlines.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Whether each edge is convex, and has another one across a face.
bool are_all_across_lands(ENTITY_LIST const& edges) {
  auto const is_across = [&](EDGE const* edge) {
    return edge->geometry() && blend_edge_convexity(edge) == convex_edge_class &&
           std::ranges::any_of(faces_of(edge), [&](FACE* land) {
             return std::ranges::any_of(edges.array<EDGE>(), [&](EDGE* other) {
               return other != edge && other->coedge(land) && !ends_at(other, edge->start()) &&
                      !ends_at(other, edge->end());
             });
           });
  };
  return std::ranges::all_of(edges.array<EDGE>(), is_across);
}

// A call that marks a list of edges and makes their blends, with the ways listed below.
class edge_call {
 public:
  edge_call(ENTITY_LIST const& edges, double size, edge_blend_makers const& makers)
      : edges_(edges), size_(size), makers_(makers) {}

  static constexpr char const* title = "a call";
  failed_runs tried;

  bool may_lay_walls_flat() const {
    return blends_pass_low_steps() && bodies().count() == 1 && is_solid_body(bodies().first());
  }
  bool come_to_low_steps() const { return may_lay_walls_flat() && qel::come_to_low_steps(edges_, size_in_body()); }
  bool come_to_low_steps_first() const { return may_lay_walls_flat() && low_steps_come_first(edges_, size_in_body()); }
  run_record run_past_low_steps() {
    return past_low_steps_.run_exactly([&](edge_pieces pieces) { return run_past_low_steps(pieces); });
  }
  run_record run_past_low_steps_on_whole_edges() {
    return past_low_steps_.run_on_whole_edges([&](edge_pieces pieces) { return run_past_low_steps(pieces); });
  }

  bool lie_round_a_pad() const { return makers_.sides_apart != nullptr; }
  run_record run_side_by_side() { return record_run(makers_.sides_apart); }

  run_record run_as_listed() {
    run_record const made = run_with_equals_alike([&](bool alike) {
      return run_exactly([&] { return run_in_turn(edges_, {.parted_networks_have_order = alike}); });
    });
    has_failed_apart_ = !made.result.ok() && has_failed_apart();
    return made;
  }

  // Outlines that touch have blends of their own. But edges of the other convexity may join them into one network,
  // whose blends do not come out together.
  bool touch_in_both_kinds() const {
    return !edges_of(convex_edge_class).empty() && !edges_of(concave_edge_class).empty() &&
           ((!are_rounds_ && touch_each_other(edges_)) || fade_into_each_other(edges_));
  }
  run_record run_convex_first() {
    return run_exactly([&] {
      return record_run([&] {
        std::vector<awaited_entity> feet;
        for (ENTITY* edge : edges_of(concave_edge_class)) feet.emplace_back(edge);
        check_outcome(run_part_in_turn(edges_of(convex_edge_class)).result);
        if (std::ranges::any_of(feet, &awaited_entity::is_used_up)) bl_sys_error(BL_UNFIN_SHEET);
        ENTITY_LIST left;
        for (awaited_entity const& foot : feet) left.add(foot.pieces());
        check_outcome(run_part_in_turn(left).result);
      });
    });
  }

  bool have_rims_come_late() const { return rims_came_late_; }
  run_record run_in_order_of_list() {
    return run_for_free(edges_, {.edges_may_be_replaced = true, .networks_keep_their_order = true});
  }

  bool have_taken_end_walls() const { return !taken_end_walls_.empty(); }
  run_record run_ends_in_walls_first() {
    std::vector<EDGE*> order = edges_.array<EDGE>();
    std::ranges::stable_partition(order, [this](EDGE const* edge) {
      return std::ranges::any_of(taken_end_walls_.array<FACE>(), [&](FACE const* wall) {
        auto const lies_on_wall = [&](VERTEX const* end) { return std::ranges::count(faces_of(end), wall) > 0; };
        return !edge->coedge(wall) && std::ranges::any_of(vertices_of(edge), lies_on_wall);
      });
    });
    ENTITY_LIST sorted;
    for (EDGE* edge : order) sorted.add(edge);
    return run_for_free(sorted, {.networks_keep_their_order = true});
  }

  run_record run_without_end_walls() { return run_for_free(edges_, {.end_walls_may_go = true}); }

  bool has_broken_rounds() const { return has_broken_rounds_; }
  run_record run_along_replaced_edges() {
    run_record const made = run_with_equals_alike([&](bool alike) {
      return run_for_free(edges_, {.edges_may_be_replaced = true, .parted_networks_have_order = alike});
    });
    if (!made.result.ok()) stuck_network_ = begun_last_;
    return made;
  }

  // A foot that was made after a rim, though it is listed before that. Then another one may get stuck. The others come
  // after them in the order of the body.
  bool has_stuck_network() const { return stuck_networks_may_come_first() && is_listed_before_others(stuck_network_); }
  run_record run_stuck_networks_first() {
    constexpr int most_networks = 2;
    ENTITY_LIST first = stuck_network_;
    for (int i = 1;; ++i) {
      ENTITY_LIST order = first;
      order.add(edges_);
      run_record const made = run_for_free(order, {.edges_may_be_replaced = true, .come_first = first});
      if (made.result.ok() || i == most_networks || first.contains(begun_last_.first()) ||
          !is_listed_before_others(begun_last_))
        return made;
      first.add(begun_last_);
    }
  }

  // As between the rim of a hub and the top of an arm on it. Those feet would reach the rim, and fill its round up.
  bool have_rims_above_low_feet() const {
    return are_rounds_ && rims_may_come_before_low_feet() && !rims_above_low_feet().empty();
  }
  run_record run_rims_above_low_feet_first() {
    ENTITY_LIST order = rims_above_low_feet();
    order.add(edges_);
    return run_for_free(
        order, {.edges_may_be_replaced = true, .corners_may_be_replaced = true, .networks_keep_their_order = true});
  }

  bool may_have_just_passed() const { return !has_used_up_networks() && finer_resolution_may_help(tried, bodies()); }
  run_record run_finely() {
    std::vector<edge_place> const places = middles_of_edges();
    return record_run([&] {
      check_outcome(run_at_resolution(finest_resolution, bodies(), [&] { return run_in_turn(edges_).result; }).result);
      reject_edges_left(places);
      return outcome();
    });
  }

  // The one that does so would come last in the opposite order, and get the less of the land the wider both are.
  bool have_used_up_lands() const {
    return are_rounds_ && has_used_up_a_land_ && lands_used_up_end_in_ridges() && are_all_across_lands(edges_);
  }

  bool other_order_may_help() const {
    if (has_failed_apart_ || !failed_blends_are_tried_in_another_order()) return false;
    if (only_several_networks_have_another_order()) return tried.told.several_networks;
    return missed_mitres_are_tried_in_another_order() || tried.told.code() != BL_MITRE_AWRY;
  }
  run_record run_in_opposite_order() {
    rest_.emplace(tried.allowance);
    ENTITY_LIST reversed = edges_;
    reversed.reverse();
    networks_in_another_order const other;
    run_record const made = run_exactly([&] { return run_in_turn(reversed); });
    if (made.result.ok()) bl_feature::panel.detect_bl_retry_success(BL_RETRY_BL_EDGES);
    return made;
  }

  bool has_used_up_networks() const { return !order_that_uses_some_up_.empty(); }
  run_record run_with_networks_used_up() {
    return run_in_turn(ENTITY_LIST(order_that_uses_some_up_),
                       {.networks_may_be_used_up = true, .edges_may_be_replaced = true, .end_walls_may_go = true});
  }

  bool has_failed_in_both_orders() const { return rest_.has_value(); }
  // Where many edges are asked for, both orders may fail in dozens of fixes, and hardly take any time.
  bool has_failed_soon_in_both_orders() const {
    return has_failed_in_both_orders() && (tried.allowance.left() || tried.allowance.only_fixes_used_up());
  }
  run_record run_at_once() {
    std::optional<networks_failed_in_both_orders> late;
    if (has_failed_in_both_orders()) late.emplace();
    return run_exactly([&] { return record_run(makers_.at_once); });
  }

  run_record run_at_once_after_many() {
    std::optional<retry_allowance::fresh_start> afresh;
    if (are_rounds_ && tried.allowance.only_fixes_used_up()) afresh.emplace();
    return run_at_once();
  }

  // The opposite order has only begun with the last one.
  bool has_failed_with_many_networks() const { return has_failed_in_both_orders() && more_than_two_networks_; }
  run_record run_in_full_reverse() {
    ENTITY_LIST reversed = edges_;
    reversed.reverse();
    networks_in_another_order const other;
    return run_exactly([&] { return run_in_turn(reversed, {.networks_keep_their_order = true}); });
  }

  // At sizes at which they can't be made apart. The other ways are not to count against this one.
  bool have_touching_feet() const { return touching_feet_joined::times_parted() != times_parted_before_; }
  run_record run_with_feet_joined() {
    retry_allowance::spend(spent_before_ - retry_allowance::spent_so_far());
    touching_feet_joined const joined;
    return run_exactly([&] { return run_in_turn(edges_); });
  }

  // The blend of one half has then taken the place of the other's, but does not suit that.
  bool have_passed_touching_edges() const { return feet_end_where_touched::times_passed() != times_passed_before_; }
  run_record run_up_to_touching_edges() {
    feet_end_where_touched const apart;
    failed_.clear();
    run_record const made = run_exactly([&] { return run_in_turn(edges_); });
    if (made.result.ok()) return made;
    ENTITY_LIST order;
    for (ENTITY* entity : failed_) {
      if (edges_.contains(entity)) order.add(entity);
    }
    order.add(edges_);
    networks_in_another_order const other;
    return run_exactly([&] { return run_in_turn(order); });
  }

  bool have_put_off_ends_below_arms() const { return ends_below_arms::times_put_off() != times_put_off_before_; }
  run_record run_with_ends_below_arms() {
    ends_below_arms const ends;
    run_record const made = run_exactly([&] { return run_in_turn(edges_); });
    if (made.result.ok()) return made;
    ENTITY_LIST reversed = edges_;
    reversed.reverse();
    networks_in_another_order const other;
    return run_exactly([&] { return run_in_turn(reversed); });
  }

  bool have_put_off_crowded_patches() const {
    if (crowded_patches_apart::times_put_off() == crowded_patches_put_off_before_) return false;
    bool have_room = false;
    std::ignore = bulletin_block([&] {
      check_outcome(makers_.mark());
      have_room = has_each_room_alone(edges_);
      bl_sys_error(BL_UNFIN_SHEET);  // to undo the marks
    });
    return have_room;
  }
  run_record run_with_crowded_patches_apart() {
    crowded_patches_apart const apart;
    run_record const made = run_exactly([&] { return run_in_turn(edges_); });
    return made.result.ok() ? made : run_at_once();
  }

  bool have_found_no_cap() const { return any_starts_and_caps::may_help(tried.told); }
  run_record run_with_any_starts_and_caps() {
    any_starts_and_caps const taken;
    return run_exactly([&] { return run_in_turn(edges_); });
  }

  bool coarser_fixes_may_help() const { return coarser_fixes_may_help_; }
  run_record run_with_coarser_fixes() {
    std::optional<networks_failed_in_both_orders> late;
    if (has_failed_in_both_orders()) late.emplace();
    return run_in_turn(edges_);
  }

 private:
  // Whether what has failed lies apart from all others, so that their order makes no difference to it. How far those
  // reach that are too wide for the ends of what they go round is not known. Pieces of an edge that a notch has cut may
  // need each other, however far apart they lie: they can be made past it as long as none of them is gone.
  bool has_failed_apart() const {
    auto const is_listed = [&](ENTITY const* entity) { return !is_EDGE(entity) || edges_.contains(entity); };
    if (!blends_that_fail_apart_are_not_put_off() || failed_.empty() || !std::ranges::all_of(failed_, is_listed))
      return false;
    ENTITY_LIST others;
    for (ENTITY* edge : edges_) {
      if (!failed_.contains(edge)) others.add(edge);
    }
    bool is_apart = false;
    std::ignore = bulletin_block([&] {
      check_outcome(makers_.mark());
      auto const ends_somewhere = [](EDGE const* edge) { return std::isfinite(reach_of_blend(edge)); };
      is_apart = std::ranges::all_of(edges_.array<EDGE>(), ends_somewhere) && lie_apart(failed_, others) &&
                 !edges_are_notched(failed_);
      bl_sys_error(BL_UNFIN_SHEET);  // to undo the marks
    });
    return is_apart;
  }

  struct edge_place {
    BODY const* body;
    QELposition middle;
  };
  std::vector<edge_place> middles_of_edges() const {
    std::vector<edge_place> places;
    for (EDGE* edge : edges_.array<EDGE>()) {
      BODY const* const body = get_owning_body(edge);
      if (body && edge->geometry() && !bl_edge_mid_smooth(edge)) places.push_back({body, edge_mid_pos(edge)});
    }
    return places;
  }
  // At the finer resolution, a blend may be narrower than what the caller takes for one point.
  static void reject_edges_left(std::vector<edge_place> const& places) {
    for (auto const& [body, middle] : places) {
      if (point_in_body(middle, body) == point_boundary) bl_sys_error(BL_BLEND_TOO_BIG, body, nullptr, middle);
    }
  }

  ENTITY_LIST edges_of(edge_convexity_class kind) const {
    ENTITY_LIST found;
    for (EDGE* edge : edges_.array<EDGE>()) {
      if (edge->geometry() && blend_edge_convexity(edge) == kind) found.add(edge);
    }
    return found;
  }

  // Whether no edge of the other convexity comes before the network.
  bool is_listed_before_others(ENTITY_LIST const& network) const {
    edge_convexity_class const kind = common_convexity(network);
    if (network.empty() || kind == other_edge_class) return false;
    std::vector<EDGE*> const edges = edges_.array<EDGE>();
    auto const is_of_either = [&](EDGE const* edge) {
      return network.contains(edge) || blend_edge_convexity(edge) != kind;
    };
    auto const first = std::ranges::find_if(edges, is_of_either);
    return first != edges.end() && network.contains(*first);
  }

  // Those that go all round, while a foot in a part of the same wall is closer to them than the ball is high.
  ENTITY_LIST rims_above_low_feet() const {
    ENTITY_LIST rims;
    double const height = size_in_body() - QELresabs;
    ENTITY_LIST const feet = edges_of(concave_edge_class);
    for (EDGE* rim : edges_of(convex_edge_class).array<EDGE>()) {
      if (!rim->closed()) continue;
      auto const is_low = [&](EDGE const* foot) {
        auto const is_their_wall = [&](FACE const* wall) { return rim->coedge(wall) != nullptr; };
        return !foot->closed() && std::ranges::any_of(faces_of(foot), is_their_wall) &&
               closest_point_on_edge(rim, edge_mid_pos(foot)).distance < height;
      };
      if (std::ranges::any_of(feet.array<EDGE>(), is_low)) rims.add(rim);
    }
    return rims;
  }

  ENTITY_LIST bodies() const {
    ENTITY_LIST found;
    for (ENTITY const* edge : edges_) found.add(get_owner(edge));
    return found;
  }

  // Equal features may have no room for blends that are made in one order.
  template <class Run>
  run_record run_with_equals_alike(Run run) {
    run_record const made = run(/*alike=*/true);
    return made.result.ok() || !has_parted_network_waited_ ? made : run(/*alike=*/false);
  }

  // Few requests need such a way. The others are to get as far through the later ones as without it.
  run_record run_for_free(ENTITY_LIST const& edges, in_turn_notes const& notes) {
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    run_record const made = run_exactly([&] { return run_in_turn(edges, notes); });
    if (!made.result.ok()) retry_allowance::spend(before - retry_allowance::spent_so_far());
    return made;
  }

  double size_in_body() const { return size_ / get_owner_transf(edges_.first()).scaling(); }
  run_record run_past_low_steps(edge_pieces pieces) {
    auto const make_left = [&](ENTITY_LIST const& left) { check_outcome(makers_.all(left)); };
    return run_free_of_charge([&] {
      return record_run(
          [&] { blend_past_low_steps(get_owning_body(edges_.first()), edges_, size_in_body(), pieces, make_left); });
    });
  }

  template <class Run>
  run_record run_exactly(Run run) {
    if (!near_misses_are_told_apart()) return run();
    exact_fixes const exact;
    long const held_back_before = exact_fixes::held_back();
    run_record const made = run();
    coarser_fixes_may_help_ = coarser_fixes_may_help_ || exact_fixes::held_back() != held_back_before;
    return made;
  }

  run_record run_in_turn(ENTITY_LIST const& edges, in_turn_notes notes = {}) {
    run_record made = record_run([&] { return makers_.in_turn(edges, notes); });
    made.several_networks = notes.several_networks;
    if (failed_.empty()) failed_ = notes.under_way;
    has_parted_network_waited_ = notes.has_parted_network_waited;
    begun_last_ = notes.begun_last;
    more_than_two_networks_ = notes.more_than_two_networks;
    are_rounds_ = notes.are_rounds;
    has_broken_rounds_ = notes.are_rounds && notes.has_broken_a_network;
    taken_end_walls_.add(notes.taken_end_walls);
    rims_came_late_ = rims_came_late_ || made.rims_came_late;
    has_used_up_a_land_ = has_used_up_a_land_ || notes.has_used_up_a_land;
    if (notes.has_used_up_a_network && !has_used_up_networks()) order_that_uses_some_up_ = edges;
    return made;
  }
  // What becomes of a part of the list tells nothing of the ways to make all of it.
  run_record run_part_in_turn(ENTITY_LIST const& edges) const {
    in_turn_notes notes;
    return record_run([&] { return makers_.in_turn(edges, notes); });
  }

  ENTITY_LIST const& edges_;
  double const size_;
  edge_blend_makers const& makers_;
  low_steps_settled const settled_;
  ends_below_arms_come_last const ends_come_last_;
  crowded_patches_come_last const crowded_patches_come_last_;
  long const times_parted_before_ = touching_feet_joined::times_parted();
  long const crowded_patches_put_off_before_ = crowded_patches_apart::times_put_off();
  long const times_put_off_before_ = ends_below_arms::times_put_off();
  long const times_passed_before_ = feet_end_where_touched::times_passed();
  retry_allowance::cost const spent_before_ = retry_allowance::spent_so_far();
  ENTITY_LIST order_that_uses_some_up_;
  bool coarser_fixes_may_help_ = false;
  low_step_passes past_low_steps_;
  bool has_parted_network_waited_ = false;
  bool more_than_two_networks_ = false;
  bool are_rounds_ = false;
  bool has_broken_rounds_ = false;
  ENTITY_LIST begun_last_;
  ENTITY_LIST stuck_network_;  // It could not go on along the edges that others had left it.
  ENTITY_LIST taken_end_walls_;
  bool rims_came_late_ = false;
  bool has_used_up_a_land_ = false;
  ENTITY_LIST failed_;  // The network that could not be made.
  bool has_failed_apart_ = false;
  std::optional<retry_allowance::inheritance> rest_;  // What the first run has left to the others.
};

constexpr way<edge_call> ways_to_round[] = {
    {"past low steps first", &edge_call::come_to_low_steps_first, &edge_call::run_past_low_steps},
    {"side by side", &edge_call::lie_round_a_pad, &edge_call::run_side_by_side},
    {"network by network", always, &edge_call::run_as_listed, tells_its_error},
    {"rims above low feet first", &edge_call::have_rims_above_low_feet, &edge_call::run_rims_above_low_feet_first,
     keeps_the_error, at_any_cost},
    {"convex edges first", &edge_call::touch_in_both_kinds, &edge_call::run_convex_first},
    {"along replaced edges", &edge_call::has_broken_rounds, &edge_call::run_along_replaced_edges},
    {"with stuck networks first", &edge_call::has_stuck_network, &edge_call::run_stuck_networks_first},
    {"with touching feet joined", &edge_call::have_touching_feet, &edge_call::run_with_feet_joined, tells_its_error,
     at_any_cost},
    {"in the order of the list", &edge_call::have_rims_come_late, &edge_call::run_in_order_of_list},
    {"ends in walls first", &edge_call::have_taken_end_walls, &edge_call::run_ends_in_walls_first},
    {"without walls at their ends", &edge_call::have_taken_end_walls, &edge_call::run_without_end_walls},
    {"at a finer resolution", &edge_call::may_have_just_passed, &edge_call::run_finely},
    {"in ridges", &edge_call::have_used_up_lands, &edge_call::run_at_once},
    {"in the opposite order", &edge_call::other_order_may_help, &edge_call::run_in_opposite_order, tells_its_error},
    {"all at once", &edge_call::has_failed_soon_in_both_orders, &edge_call::run_at_once_after_many, keeps_the_error,
     at_any_cost},
    {"in full reverse", &edge_call::has_failed_with_many_networks, &edge_call::run_in_full_reverse},
    {"past low steps", &edge_call::come_to_low_steps, &edge_call::run_past_low_steps_on_whole_edges},
    {"with coarser fixes", &edge_call::coarser_fixes_may_help, &edge_call::run_with_coarser_fixes},
    {"with networks used up", &edge_call::has_used_up_networks, &edge_call::run_with_networks_used_up, keeps_the_error,
     at_any_cost},
    {"up to touching edges", &edge_call::have_passed_touching_edges, &edge_call::run_up_to_touching_edges,
     keeps_the_error, at_any_cost},
    {"below the tops of arms", &edge_call::have_put_off_ends_below_arms, &edge_call::run_with_ends_below_arms,
     keeps_the_error, at_any_cost},
    {"with any starts and caps", &edge_call::have_found_no_cap, &edge_call::run_with_any_starts_and_caps},
    {"with crowded patches apart", &edge_call::have_put_off_crowded_patches, &edge_call::run_with_crowded_patches_apart,
     keeps_the_error, at_any_cost},
};

// Of chamfers, the caller gets the error of the first order. All at once is tried whatever the others have cost.
constexpr auto ways_to_chamfer = [] {
  auto ways = std::to_array(ways_to_round);
  for (way<edge_call>& each : ways) {
    if (each.run == &edge_call::run_in_opposite_order) each.tells_error = keeps_the_error;
    if (each.applies == &edge_call::has_failed_soon_in_both_orders)
      each.applies = &edge_call::has_failed_in_both_orders;
  }
  return ways;
}();

}  // namespace

outcome make_rounds(ENTITY_LIST const& edges, double radius, edge_blend_makers const& makers) {
  edge_call call(edges, radius, makers);
  return try_ways(ways_to_round, call);
}

outcome make_chamfers(ENTITY_LIST const& edges, double widest, edge_blend_makers const& makers) {
  edge_call call(edges, widest, makers);
  return try_ways(ways_to_chamfer, call);
}

}  // namespace qel
