#include "blnd/blend_api/src/fixing_at_once.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/mixed_convexity.hpp"
#include "blnd/blend_api/src/crossing_pairs.hpp"
#include "blnd/blend_api/src/narrow_blends.hpp"
#include "blnd/blend_api/src/patched_corners.hpp"
#include "blnd/blend_api/src/request_under_way.hpp"
#include "blnd/blend_api/src/round_sequences.hpp"
#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_fix/fix_driver.hpp"
#include "blnd/blend_stage1/sheet_orientation.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/retry_allowance.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/messages/topology.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

// How far they came is not asked here.
void fix(ENTITY_LIST const& blended) {
  int stage = 0;
  fix_blends(blended, stage);
}
void fix_mixed(ENTITY_LIST const& blended) {
  int stage = 0;
  fix_mix_blends(blended, stage);
}

// The drivers that divide a request go by its edges, and so never come to a vertex blend that none of them ends in.
void fix_lone_vertices(ENTITY_LIST const& blended) {
  ENTITY_LIST vertices;
  for (ENTITY* entity : blended) {
    if (!entity->is_lost() && is_VERTEX(entity) && find<ATTRIB_BLEND>(entity)) vertices.add(entity);
  }
  if (!vertices.empty()) fix(vertices);
}

void fix_with_parted_corners(ENTITY_LIST const& blended, retry_allowance const& allowance) {
  auto const try_mixed = [&] { return record_run([&] { fix_mixed(blended); }); };
  all_corners_parted const apart;
  run_record made;
  {
    networks_kept_whole const together;
    made = try_mixed();
  }
  if (made.result.ok()) return;
  // The corners may now ask for orders that contradict each other, if one of them has an edge that is not listed.
  run_record const parted = allowance.left() ? try_mixed() : made;
  if (parted.result.ok()) return;
  // Half of a round may end where the blends beside it cross. Few requests get so far, and the others are to get as far
  // through the later ways as without this one.
  if (parted.rounds_halved && allowance.left()) {
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    rounds_kept_whole const whole;
    if (try_mixed().result.ok()) return;
    retry_allowance::spend(before - retry_allowance::spent_so_far());
  }
  check_outcome(made.result);
}

bool corners_change_when_parted(ENTITY_LIST const& blended, retry_allowance const& allowance) {
  auto const is_chamfer = [](ENTITY const* entity) { return !is_EDGE(entity) || find<ATTRIB_CONST_CHAMFER>(entity); };
  if (!chamfers_keep_their_corners() || !std::ranges::all_of(blended, is_chamfer) || !have_one_size(blended))
    return false;
  std::optional<bool>& change = request_under_way::corners_change;
  if (change || !request_under_way::is_outermost()) return change.value_or(false);
  change = false;
  std::optional<double> const whole = edges_with_narrow_blends(blended, [&] { fix_mixed(blended); });
  if (!whole) return false;
  std::optional<double> const parted =
      edges_with_narrow_blends(blended, [&] { fix_with_parted_corners(blended, allowance); });
  change = !parted || std::abs(*parted - *whole) > QELresfit;
  return *change;
}

void fix_both_convexities(ENTITY_LIST const& blended) {
  retry_allowance const allowance;
  auto const try_mixed = [&] { return record_run([&] { fix_mixed(blended); }); };
  run_record made = try_mixed();
  if (made.result.ok()) return;
  // Where the patch of a corner fails, its blends may still have the order that they have by themselves.
  if ((made.rounds_halved || made.networks_parted) && made.corners_kept_whole && allowance.left()) {
    all_corners_parted const apart;
    if (try_mixed().result.ok()) return;
  }
  if (made.rounds_halved && allowance.left()) {
    rounds_kept_whole const whole;
    made = try_mixed();
    if (made.result.ok()) return;
  }
  if (made.networks_parted && allowance.left()) {
    networks_kept_whole const together;
    if (try_mixed().result.ok()) return;
  }
  // A fillet that another corner wants later may have come to one that had to go first, on a round at which both end.
  // Of halves, those at that round can be made together.
  if (convexities_keep_their_order() && !made.rounds_halved && made.code() == BL_CAP_COMPLEX && allowance.left()) {
    rounds_always_halved const halved;
    if (try_mixed().result.ok()) return;
  }
  if (!made.corners_kept_whole || !allowance.left()) check_outcome(made.result);
  // Chamfers of one size would change the shape of their corners where they no longer fit together.
  bool const corners_change = corners_change_when_parted(blended, allowance);
  fix_with_parted_corners(blended, allowance);
  if (corners_change) bl_sys_error(BL_UNFIN_SHEET);
}

// A patch joins all rounds of a corner at once, but none that has to give way to a ball on other faces, nor two patches
// that run into each other, as at both ends of a low upright edge. If that fails, the convexities are parted there,
// too. At several corners, that would change the body from some size on, unless older blends are to blame, or it leaves
// the same corners.
void fix_with_whole_corners(ENTITY_LIST& blended, ENTITY_LIST const& edges) {
  retry_allowance const allowance;
  run_record const made = record_run([&] { fix(blended); });
  if (made.result.ok()) return;
  all_corners_parted const apart;
  ENTITY_LIST corners;
  if (!convexities_keep_their_order() || !allowance.left() || !edges_mix_blends(edges, corners) ||
      std::ranges::any_of(corners.array<VERTEX>(), is_set_back))
    check_outcome(made.result);
  bool const need_parting =
      corners.iteration_count() == 1 || std::ranges::any_of(corners.array<VERTEX>(), has_to_be_parted);
  if (!need_parting &&
      (!std::ranges::all_of(corners.array<VERTEX>(), joins_equal_rounds_alone) || has_crossing_parts(edges)))
    check_outcome(made.result);
  for (ENTITY* corner : corners) {
    lose_attribs<ATTRIB_VBLEND>(corner);
    blended.remove(corner);
  }
  networks_kept_whole const together;
  if (need_parting) return fix_mixed(blended);
  // The others are to get as far through the later ways as without this one.
  retry_allowance::cost const before = retry_allowance::spent_so_far();
  run_record const parted = record_run([&] { fix_mixed(blended); });
  if (parted.result.ok()) return;
  retry_allowance::spend(before - retry_allowance::spent_so_far());
  check_outcome(made.result);
}

void fix_together(ENTITY_LIST& blended) {
  if (blend_mix_convexity.on()) {
    ENTITY_LIST edges;
    for (ENTITY* entity : blended) edges.add(entity_cast<EDGE>(entity));
    ENTITY_LIST turned;
    orient_sheets(edges, turned);
    mark_blend_vertices(edges, blended);
    if (edges_mix_blends(edges)) {
      fix_both_convexities(blended);
      return fix_lone_vertices(blended);
    }
    return fix_with_whole_corners(blended, edges);
  }
  fix(blended);
}

// The sequences before this one may have smoothed some of its edges away, or put new edges into its chain.
void catch_up(ENTITY_LIST& sequence, bool extend) {
  for (ENTITY* entity : sequence) {
    auto* edge = static_cast<EDGE*>(entity);
    edge_convexity_class const kind = blend_edge_convexity(edge);
    if (kind != convex_edge_class && kind != concave_edge_class) {
      sequence.remove(edge);
    } else if (extend && propogate_round_attribute(edge, sequence) == propagation::chamfer) {
      return;
    }
  }
}

void fix_in_turn(BODY const* body, std::vector<int> const& numbers, bool split_at_mitre) {
  for (int number : numbers) {
    ENTITY_LIST sequence = edges_of_sequence(body, number);
    if (number > 0) catch_up(sequence, !split_at_mitre);
    if (!sequence.empty()) fix(sequence);
  }
}

// A body from a file may have faces whose loops do not close. No blend can end on them.
void reject_open_loops(ENTITY const* blended) {
  for (VERTEX const* vertex : vertices_of(blended)) {
    for (EDGE const* edge : edges_around(vertex)) {
      for (COEDGE const* coedge : coedges_of(edge)) {
        if (coedge->loop() && (!coedge->next() || !coedge->previous())) sys_error(TOPO_UNBOUNDED_FACE);
      }
    }
  }
}

}  // namespace

void fix_at_once(BODY const* body, ENTITY_LIST const& entities) {
  ENTITY_LIST blended;
  for (ENTITY* entity : entities) {
    if (find<ATTRIB_BLEND>(entity)) blended.add(entity);
  }
  for (ENTITY const* entity : blended) {
    if (!is_BODY(entity)) reject_open_loops(entity);
  }

  std::vector<int> sequences;
  if (sequences_are_divided_at_branches()) sequences = split_seq_at_branch(blended);
  bool const split_at_mitre = bl_split_miter_seq.on() && split_seq_for_miter(blended, sequences);
  if (sequences.empty()) return fix_together(blended);
  fix_in_turn(body, sequences, split_at_mitre);
  fix_lone_vertices(blended);
}

}  // namespace qel
