#include "blnd/blend_api/fix_blends.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/mixed_convexity.hpp"
#include "blnd/blend_api/src/closed_gaps.hpp"
#include "blnd/blend_api/src/fixing_in_turn.hpp"
#include "blnd/blend_api/src/fixing_order.hpp"
#include "blnd/blend_api/src/recessed_corners.hpp"
#include "blnd/blend_api/src/round_sequences.hpp"
#include "blnd/blend_api/src/wall_joints.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/named_entities.hpp"
#include "blnd/blend_fix/fix_driver.hpp"
#include "blnd/blend_stage1/sheet_orientation.hpp"
#include "blnd/blend_stage1_geom/widening_limits.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_region.hpp"
#include "blnd/blend_stage1_protoend_mitring/mitring_driver.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/retry_allowance.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "blnd/blend_util_pattern/patterned_blending.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/messages/topology.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The drivers that divide a request go by its edges, and so never come to a vertex blend that none of them ends in.
void fix_lone_vertices(ENTITY_LIST const& blended) {
  ENTITY_LIST vertices;
  for (ENTITY* entity : blended) {
    if (!entity->is_lost() && is_VERTEX(entity) && find<ATTRIB_BLEND>(entity)) vertices.add(entity);
  }
  int stage = 0;
  if (!vertices.empty()) fix_blends(vertices, stage);
}

void fix_together(ENTITY_LIST& blended) {
  int stage = 0;
  if (blend_mix_convexity.on()) {
    ENTITY_LIST edges;
    for (ENTITY* entity : blended) edges.add(entity_cast<EDGE>(entity));
    ENTITY_LIST turned;
    orient_sheets(edges, turned);
    mark_blend_vertices(edges, blended);
    if (edges_mix_blends(edges)) {
      fix_mix_blends(blended, stage);
      return fix_lone_vertices(blended);
    }
  }
  fix_blends(blended, stage);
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
    int stage = 0;
    if (!sequence.empty()) fix_blends(sequence, stage);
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

void fix_marked(BODY const* body, ENTITY_LIST const& entities) {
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

// With `may_reshape`, walls may be joined or extended while the blends are made.
void fix_to_the_ends(BODY* body, ENTITY_LIST const& entities, bool may_reshape) {
  retry_allowance const allowance;
  bool cut_short = false;
  asked_blends const asked(entities);
  auto const attempt = [&](api_step fix) {
    retry_allowance::inheritance const rest(allowance);
    return bulletin_block([&] {
      cut_short = false;
      fix();
      cut_short = true;
      asked.reject_unless_made();
      cut_short = false;
    });
  };
  auto const fix_all = [&] { fix_marked(body, entities); };
  auto const fix_whole_walls = [&] {
    wall_joints const joints = wall_joints_near(body, entities);
    auto const join_walls = [&] {
      blend_whole_walls(body, joints, entities, [&](ENTITY_LIST const& left) { fix_to_the_ends(body, left, false); });
    };
    return !joints.edges.empty() && attempt(join_walls).ok();
  };
  // A part of an edge may have a blend too wide for its own part of the wall, which would roll off that.
  bool const divided = may_reshape && allowance.left() && joints_meet(entities);
  if (divided && fix_whole_walls()) return;
  long const limits_before = widening_limits::count(), missed_before = mitres_missed_by_rolled_on_blends();
  outcome const first = attempt(fix_all);
  if (first.ok()) return;
  bool const missed_mitres = mitres_missed_by_rolled_on_blends() != missed_before;
  // Nothing ends in a vertex that was marked. The other ways might merely lose it.
  if (first.error_number() == BL_EMPTY_SHEET) check_outcome(first);
  // Where other joints of a wall are in the way, the blends may still be made while it is whole. The other ways might
  // have them run on along edges that were not asked for.
  if (may_reshape && !divided && allowance.left() && fix_whole_walls()) return;
  // Where caps are sought in less room, another may be the first, and let the blend go on to the end of its edge.
  if (cut_short && allowance.left()) {
    cap_region::confinement const close_by;
    if (attempt(fix_all).ok()) return;
  }
  if (widening_limits::count() != limits_before && allowance.left()) {
    widening_limits::relaxation const further;
    if (attempt(fix_all).ok()) return;
  }
  if (allowance.left() && blend_mix_convexity.on() && edges_mix_blends(entities)) {
    other_convexity_first const reversed;
    if (attempt(fix_all).ok()) return;
  }
  if (entities.iteration_count() > 1) {
    outcome const in_turn = fix_by_networks({body, entities, first, missed_mitres, allowance, fix_marked, attempt});
    if (in_turn.ok()) return;
    // This says more than how the blends got into each other's way.
    if (in_turn.error_number() == BL_BLEND_TOO_BIG) check_outcome(in_turn);
  }
  if (may_reshape && allowance.left() && is_solid_body(body) && !edges_mix_blends(entities) &&
      end_at_recesses(entities)) {
    auto const fix_part = [](BODY* part_body, ENTITY_LIST const& part) { fix_to_the_ends(part_body, part, false); };
    if (attempt([&] { blend_past_recesses(body, entities, fix_part); }).ok()) return;
  }
  check_outcome(first);
}

std::vector<ENTITY_LIST> split_by_body(ENTITY_LIST const& entities) {
  ENTITY_LIST bodies;
  std::vector<ENTITY_LIST> parts;
  for (ENTITY* entity : entities) {
    BODY* const body = get_owning_body(entity);
    int const known = bodies.lookup(body);
    if (known < 0) bodies.add(body);
    (known < 0 ? parts.emplace_back() : parts[known]).add(entity);
  }
  return parts;
}

bool is_marked(ENTITY const* entity) { return find<ATTRIB_BLEND>(entity) != nullptr; }

// The journal sees the list as the patterns leave it.
void fix_in_one_body(ENTITY_LIST work, OrvoOptions* options) {
  BODY* const body = get_owning_body(work.first());
  suspended_patterns aside;
  bool const patterned = body && body->contains_pattern() && !is_BODY(work.first()) &&
                         pre_blend_pattern(body, work, aside.patterns, aside.seeds);

  if (journal_wanted(options)) J_api_fix_blends(work, options);

  if (std::ranges::none_of(work, is_marked)) sys_error(BL_EMPTY_SEQUENCE);
  reject_incomplete_marks(work);
  bool const may_reshape = body && !patterned && walls_may_be_made_whole();
  auto const fix = [&] { fix_to_the_ends(body, in_fixing_order(body, work), may_reshape); };
  bool const done = may_reshape && reach_plane_gaps(body, work) &&
                    bulletin_block([&] { blend_with_gaps_closed(body, work, fix); }).ok();
  if (!done) fix();
  if (patterned) check_outcome(post_blend_pattern(body, aside.patterns, aside.seeds));
}

}  // namespace

outcome api_fix_blends(ENTITY_LIST const& entities, OrvoOptions* options) {
  auto const check = [&] {
    for (ENTITY const* entity : entities) check_entity_types(entity, {VERTEX_TYPE, EDGE_TYPE, BODY_TYPE});
  };
  return api_frame("api_fix_blends", options, check, [&] {
    time_val const start = timing_option.on() ? abs_time() : time_val();
    if (entities.empty()) fix_in_one_body(entities, options);
    bool const any_marked = std::ranges::any_of(entities, is_marked);
    for (ENTITY_LIST const& part : split_by_body(entities)) {
      if (any_marked && std::ranges::none_of(part, is_marked)) continue;
      blame_request(part, [&] { fix_in_one_body(part, options); });
    }
    if (timing_option.on()) {
      orvo_printf("time for api_fix_blends = ");
      (abs_time() - start).debug();
      orvo_printf("\n");
    }
  });
}

}  // namespace qel
