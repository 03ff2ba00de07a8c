#include "blnd/blend_api/fix_blends.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <tuple>
#include <utility>
#include <vector>

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_api/edge_operations.hpp"
#include "blnd/blend_api/edge_setters.hpp"
#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/mixed_convexity.hpp"
#include "blnd/blend_api/src/angular_corners.hpp"
#include "blnd/blend_api/src/awaited_entity.hpp"
#include "blnd/blend_api/src/chamfer_wedges.hpp"
#include "blnd/blend_api/src/closed_gaps.hpp"
#include "blnd/blend_api/src/corner_features.hpp"
#include "blnd/blend_api/src/covered_holes.hpp"
#include "blnd/blend_api/src/crowded_sides.hpp"
#include "blnd/blend_api/src/cusped_fillets.hpp"
#include "blnd/blend_api/src/disc_rims.hpp"
#include "blnd/blend_api/src/fading_edges.hpp"
#include "blnd/blend_api/src/filled_holes.hpp"
#include "blnd/blend_api/src/fillets_in_the_way.hpp"
#include "blnd/blend_api/src/fixing_in_turn.hpp"
#include "blnd/blend_api/src/fixing_order.hpp"
#include "blnd/blend_api/src/flat_walls.hpp"
#include "blnd/blend_api/src/floor_ends.hpp"
#include "blnd/blend_api/src/inner_mitres.hpp"
#include "blnd/blend_api/src/low_steps.hpp"
#include "blnd/blend_api/src/near_end_walls.hpp"
#include "blnd/blend_api/src/notched_corners.hpp"
#include "blnd/blend_api/src/notched_edges.hpp"
#include "blnd/blend_api/src/notched_ends.hpp"
#include "blnd/blend_api/src/notched_walls.hpp"
#include "blnd/blend_api/src/odd_edges.hpp"
#include "blnd/blend_api/src/opposed_corners.hpp"
#include "blnd/blend_api/src/opposite_mouths.hpp"
#include "blnd/blend_api/src/pad_lands.hpp"
#include "blnd/blend_api/src/passed_walls.hpp"
#include "blnd/blend_api/src/recessed_corners.hpp"
#include "blnd/blend_api/src/ridged_corners.hpp"
#include "blnd/blend_api/src/round_sequences.hpp"
#include "blnd/blend_api/src/separate_blends.hpp"
#include "blnd/blend_api/src/slanting_ends.hpp"
#include "blnd/blend_api/src/slight_steps.hpp"
#include "blnd/blend_api/src/sloping_borders.hpp"
#include "blnd/blend_api/src/sloping_rims.hpp"
#include "blnd/blend_api/src/square_ends.hpp"
#include "blnd/blend_api/src/tangent_walls.hpp"
#include "blnd/blend_api/src/tapering_lands.hpp"
#include "blnd/blend_api/src/tight_corners.hpp"
#include "blnd/blend_api/src/tight_ridges.hpp"
#include "blnd/blend_api/src/wall_joints.hpp"
#include "blnd/blend_api/src/walled_ends.hpp"
#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/named_entities.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_fix/fix_driver.hpp"
#include "blnd/blend_fix/resolutions.hpp"
#include "blnd/blend_fix/ways.hpp"
#include "blnd/blend_stage1/sheet_orientation.hpp"
#include "blnd/blend_stage1_geom/widening_limits.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage1_graph/touching_outlines.hpp"
#include "blnd/blend_stage1_proto/far_edge_follow_ons.hpp"
#include "blnd/blend_stage1_proto/open_end_follow_ons.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_region.hpp"
#include "blnd/blend_stage1_protoend_mitring/side_caps.hpp"
#include "blnd/blend_stage2/stage_three.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/request_start.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "blnd/blend_util_pattern/patterned_blending.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/base/messages/topology.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_crossings.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/loop_kinds.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

// While one of these lives, edges that still look notched stay so: the notch between them cannot be filled.
class notched_edges_made_whole : public counted_scope<notched_edges_made_whole> {};

// While one of these lives, no more walls are made tangent.
class tangent_walls_in_place : public counted_scope<tangent_walls_in_place> {};

// The drivers that divide a request go by its edges, and so never come to a vertex blend that none of them ends in.
void fix_lone_vertices(ENTITY_LIST const& blended) {
  ENTITY_LIST vertices;
  for (ENTITY* entity : blended) {
    if (!entity->is_lost() && is_VERTEX(entity) && find<ATTRIB_BLEND>(entity)) vertices.add(entity);
  }
  int stage = 0;
  if (!vertices.empty()) fix_blends(vertices, stage);
}

// Of the extended interface; null for any other blend.
ATTRIB_VAR_BLEND* find_extended_chamfer(ENTITY const* entity) {
  auto* const blend = find<ATTRIB_VAR_BLEND>(entity);
  return blend && blend->is_VOR_VAR_CHAMFER() ? blend : nullptr;
}

// What a step makes of constant chamfers and rounds that are a tenth as wide, as the length of all edges of the body.
// It is undone. None where it fails.
std::optional<double> edges_with_narrow_blends(ENTITY_LIST const& blended, api_step fix) {
  constexpr double share = 0.1;
  std::optional<double> length;
  BODY const* const body = get_owning_body(blended.first());
  retry_allowance::cost const before = retry_allowance::spent_so_far();
  std::ignore = bulletin_block([&] {
    for (ENTITY* entity : blended) {
      if (auto* const round = find<ATTRIB_CONST_ROUND>(entity)) round->set_radius(share * round->radius());
      if (auto* const chamfer = find<ATTRIB_CONST_CHAMFER>(entity)) {
        chamfer->set_left_range(share * chamfer->left_range());
        chamfer->set_right_range(share * chamfer->right_range());
      }
      if (ATTRIB_VAR_BLEND* const chamfer = find_extended_chamfer(entity)) {
        std::unique_ptr<var_radius> const left = chamfer->make_radius_object(blend_left),
                                          right = chamfer->make_radius_object(blend_right);
        for (var_radius* const law : {left.get(), right.get()}) {
          if (law) law->transform(scale_transf(share));
        }
        chamfer->set_radius(left.get(), right.get());
      }
    }
    fix();
    length = 0.0;
    for (EDGE const* edge : edges_of(body)) *length += edge->length();
    bl_sys_error(BL_UNFIN_SHEET);  // to undo them
  });
  retry_allowance::spend(before - retry_allowance::spent_so_far());
  return length;
}

void fix_with_parted_corners(ENTITY_LIST const& blended, int& stage, retry_allowance const& allowance) {
  auto const fix = [&] { return record_run([&] { fix_mix_blends(blended, stage); }); };
  all_corners_parted const apart;
  run_record made;
  {
    networks_kept_whole const together;
    made = fix();
  }
  if (made.result.ok()) return;
  // The corners may now ask for orders that contradict each other, if one of them has an edge that is not listed.
  run_record const parted = allowance.left() ? fix() : made;
  if (parted.result.ok()) return;
  // Half of a round may end where the blends beside it cross. Few requests get so far, and the others are to get as far
  // through the later ways as without this one.
  if (parted.rounds_halved && allowance.left()) {
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    rounds_kept_whole const whole;
    if (fix().result.ok()) return;
    retry_allowance::spend(before - retry_allowance::spent_so_far());
  }
  check_outcome(made.result);
}

// Requests that are under way. Those within another have a part of its blends, or copies of them.
class request_under_way {
 public:
  request_under_way() {
    if (depth_++ > 0) return;
    corners_change.reset();
    first_serial_of_request = scoped_entity<LOP_PROTECTED_LIST>(new LOP_PROTECTED_LIST)->serial_number();
  }
  request_under_way(request_under_way const&) = delete;
  request_under_way& operator=(request_under_way const&) = delete;
  ~request_under_way() { --depth_; }

  static bool is_outermost() { return depth_ == 1; }

  // Whether chamfers that fit in any way come out otherwise where their corners are parted.
  static inline std::optional<bool> corners_change;

 private:
  static inline int depth_ = 0;
};

bool corners_change_when_parted(ENTITY_LIST const& blended, int& stage, retry_allowance const& allowance) {
  auto const is_chamfer = [](ENTITY const* entity) { return !is_EDGE(entity) || find<ATTRIB_CONST_CHAMFER>(entity); };
  if (!chamfers_keep_their_corners() || !std::ranges::all_of(blended, is_chamfer) || !have_one_size(blended))
    return false;
  std::optional<bool>& change = request_under_way::corners_change;
  if (change || !request_under_way::is_outermost()) return change.value_or(false);
  change = false;
  std::optional<double> const whole = edges_with_narrow_blends(blended, [&] { fix_mix_blends(blended, stage); });
  if (!whole) return false;
  std::optional<double> const parted =
      edges_with_narrow_blends(blended, [&] { fix_with_parted_corners(blended, stage, allowance); });
  change = !parted || std::abs(*parted - *whole) > QELresfit;
  return *change;
}

void fix_both_convexities(ENTITY_LIST const& blended, int& stage) {
  retry_allowance const allowance;
  auto const fix = [&] { return record_run([&] { fix_mix_blends(blended, stage); }); };
  run_record made = fix();
  if (made.result.ok()) return;
  // Where the patch of a corner fails, its blends may still have the order that they have by themselves.
  if ((made.rounds_halved || made.networks_parted) && made.corners_kept_whole && allowance.left()) {
    all_corners_parted const apart;
    if (fix().result.ok()) return;
  }
  if (made.rounds_halved && allowance.left()) {
    rounds_kept_whole const whole;
    made = fix();
    if (made.result.ok()) return;
  }
  if (made.networks_parted && allowance.left()) {
    networks_kept_whole const together;
    if (fix().result.ok()) return;
  }
  // A fillet that another corner wants later may have come to one that had to go first, on a round at which both end.
  // Of halves, those at that round can be made together.
  if (convexities_keep_their_order() && !made.rounds_halved && made.code() == BL_CAP_COMPLEX && allowance.left()) {
    rounds_always_halved const halved;
    if (fix().result.ok()) return;
  }
  if (!made.corners_kept_whole || !allowance.left()) check_outcome(made.result);
  // Chamfers of one size would change the shape of their corners where they no longer fit together.
  bool const corners_change = corners_change_when_parted(blended, stage, allowance);
  fix_with_parted_corners(blended, stage, allowance);
  if (corners_change) bl_sys_error(BL_UNFIN_SHEET);
}

// Whether a setback was asked for at a corner.
bool is_set_back(VERTEX const* corner) {
  return std::ranges::any_of(edges_around(corner), [&](EDGE const* edge) {
    ATTRIB_FFBLEND const* const blend = find<ATTRIB_FFBLEND>(edge);
    return blend && blend->setback_at(edge->start() == corner ? at_start : at_end) > QELresabs;
  });
}

// How far from the corner the blend of an edge there crosses the others, on the faces beside it.
double reach_along(EDGE const* edge, VERTEX const* corner) {
  double farthest = reach_of_blend(edge);
  for (COEDGE const* coedge : coedges_of(edge)) {
    bool const arrives = coedge->end() == corner;
    COEDGE const* const last = arrives ? coedge : coedge->previous();
    COEDGE const* const first = last ? last->next() : nullptr;
    EDGE const* const other = first ? (arrives ? first : last)->edge() : nullptr;
    if (!other || !find<ATTRIB_BLEND>(other)) continue;
    QELunit_vector const out = coedge_start_dir(first), back = -coedge_end_dir(last);
    double const sine = triple_product(out, back, sg_get_face_normal(coedge->face(), corner->position()));
    if (sine > QELresnor)
      farthest = std::max(farthest, (reach_of_blend(other) + dot(out, back) * reach_of_blend(edge)) / sine);
  }
  return farthest;
}

// Whether an older blend has left little of a face there, as where it was cut by a step that is shallower. Those of
// this request are younger than its marks.
bool lies_beside_older_blend(VERTEX const* corner) {
  return std::ranges::any_of(edges_around(corner), [&](EDGE const* edge) {
    ATTRIB_BLEND const* const mark = find<ATTRIB_BLEND>(edge);
    double const reach = mark ? reach_along(edge, corner) : 0.0;
    auto const was_smooth = [&](EDGE const* side) {
      return side->serial_number() < mark->serial_number() && blend_edge_convexity(side) == smooth_edge_class &&
             closest_point_on_edge(side, corner->position()).distance < reach + QELresabs;
    };
    return mark && std::ranges::any_of(faces_of(edge), [&](FACE const* face) {
             return std::ranges::any_of(edges_of(face), was_smooth);
           });
  });
}

// Whether three equal rounds meet there, with no other blend or bend in the way of any. The ball of their patch rolls
// round the one that differs in convexity. So does that of the others where that one is made first, and leaves the same
// corner. One of the three may run alongside a blend that this call has made since it asked for them, as the foot of an
// arm does beside the rim of its hub.
bool joins_equal_rounds_alone(VERTEX const* corner) {
  std::vector<EDGE*> const around = edges_around(corner);
  ATTRIB_CONST_ROUND const* const first = around.empty() ? nullptr : find<ATTRIB_CONST_ROUND>(around.front());
  int beside_newer = 0;
  return first && around.size() == 3 && std::ranges::all_of(around, [&](EDGE const* edge) {
           ATTRIB_CONST_ROUND const* const round = find<ATTRIB_CONST_ROUND>(edge);
           if (!round || round->radius() != first->radius()) return false;
           bool runs_alongside = false;
           auto const is_in_the_way = [&](EDGE const* side) {
             if (blend_edge_convexity(side) != smooth_edge_class || plainly_further_apart(edge, side, round->radius()))
               return false;
             if (closest_point_on_edge(side, edge_mid_pos(edge)).distance < 2.0 * round->radius())
               runs_alongside = true;
             return side->serial_number() < round->serial_number() || side->serial_number() > first_serial_of_request;
           };
           bool const is_free = std::ranges::none_of(
               faces_of(edge), [&](FACE const* face) { return std::ranges::any_of(edges_of(face), is_in_the_way); });
           return is_free && (!runs_alongside || ++beside_newer == 1);
         });
}

// Whether a ball that comes there is too big for a face beside its edge. It rests on the far edge of that, and no patch
// joins it to the others. Parted, the corner keeps the shape that it has with smaller balls. But it cannot rest there
// if another round takes the far edge away, or has done so.
bool has_ball_on_far_edge(VERTEX const* corner) {
  return std::ranges::any_of(edges_around(corner), [](EDGE const* edge) {
    EDGE* const far = find<ATTRIB_CONST_ROUND>(edge) ? find_edge_passed_by_ball(edge) : nullptr;
    return far && !bl_edge_mid_smooth(far) && !find<ATTRIB_BLEND>(far);
  });
}

// A patch joins all rounds of a corner at once, but none that has to give way to a ball on other faces, nor two patches
// that run into each other, as at both ends of a low upright edge. If that fails, the convexities are parted there,
// too. At several corners, that would change the body from some size on, unless older blends are to blame, or it leaves
// the same corners.
void fix_with_whole_corners(ENTITY_LIST& blended, ENTITY_LIST const& edges, int& stage) {
  retry_allowance const allowance;
  run_record const made = record_run([&] { fix_blends(blended, stage); });
  if (made.result.ok()) return;
  all_corners_parted const apart;
  ENTITY_LIST corners;
  if (!convexities_keep_their_order() || !allowance.left() || !edges_mix_blends(edges, corners) ||
      std::ranges::any_of(corners.array<VERTEX>(), is_set_back))
    check_outcome(made.result);
  bool const need_parting = corners.iteration_count() == 1 ||
                            std::ranges::any_of(corners.array<VERTEX>(), lies_beside_older_blend) ||
                            std::ranges::any_of(corners.array<VERTEX>(), has_ball_on_far_edge);
  if (!need_parting &&
      (!std::ranges::all_of(corners.array<VERTEX>(), joins_equal_rounds_alone) || has_crossing_parts(edges)))
    check_outcome(made.result);
  for (ENTITY* corner : corners) {
    lose_attribs<ATTRIB_VBLEND>(corner);
    blended.remove(corner);
  }
  networks_kept_whole const together;
  if (need_parting) return fix_mix_blends(blended, stage);
  // The others are to get as far through the later ways as without this one.
  retry_allowance::cost const before = retry_allowance::spent_so_far();
  run_record const parted = record_run([&] { fix_mix_blends(blended, stage); });
  if (parted.result.ok()) return;
  retry_allowance::spend(before - retry_allowance::spent_so_far());
  check_outcome(made.result);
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
      fix_both_convexities(blended, stage);
      return fix_lone_vertices(blended);
    }
    return fix_with_whole_corners(blended, edges, stage);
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

void fix_to_the_ends(BODY* body, ENTITY_LIST const& entities, bool may_reshape);

// One that would fail alike in a request for the same blends.
struct failed_way {
  char const* name;
  run_record made;
  retry_allowance::cost cost;
};
void fix_to_the_ends_again(BODY* body, ENTITY_LIST const& entities, bool may_reshape,
                           std::vector<failed_way> const& known);

// While it lives, stops have been put at the ends of edges. To take them off again would only lead back to what has
// failed without them, and so on for ever.
class squared_ends {
 public:
  squared_ends() : outer_(std::exchange(in_force, true)) {}
  squared_ends(squared_ends const&) = delete;
  squared_ends& operator=(squared_ends const&) = delete;
  ~squared_ends() { in_force = outer_; }

  static inline bool in_force = false;

 private:
  bool outer_;
};

// While it lives, nothing is left to be taken away at the corners.
class corners_made_whole {
 public:
  corners_made_whole() : outer_(std::exchange(in_force, true)) {}
  corners_made_whole(corners_made_whole const&) = delete;
  corners_made_whole& operator=(corners_made_whole const&) = delete;
  ~corners_made_whole() { in_force = outer_; }

  static inline bool in_force = false;

 private:
  bool outer_;
};

// Whether a plane beside a blended edge runs on over a smooth edge into one that is not quite the same.
bool walls_bend_slightly(ENTITY_LIST const& entities) {
  auto const bends_at = [](COEDGE const* coedge) {
    FACE const* const beyond = coedge->partner() ? coedge->partner()->face() : nullptr;
    return beyond && is_PLANE(beyond->geometry()) && blend_edge_convexity(coedge->edge()) == smooth_edge_class &&
           !parallel(coedge_mid_norm(coedge), coedge_mid_norm(coedge->partner()), QELresnor);
  };
  return std::ranges::any_of(entities, [&](ENTITY* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    return edge && std::ranges::any_of(faces_of(edge), [&](FACE const* face) {
             return is_PLANE(face->geometry()) && std::ranges::any_of(coedges_of(face), bends_at);
           });
  });
}

bool have_stops(ENTITY_LIST const& entities) {
  return std::ranges::any_of(entities, [](ENTITY const* entity) {
    ATTRIB_FFBLEND const* const blend = find<ATTRIB_FFBLEND>(entity);
    return blend && has_stop(*blend);
  });
}

// While the parts of walls are joined. Joints that are left then cannot be taken away.
class walls_joined {
 public:
  walls_joined() { ++depth_; }
  walls_joined(walls_joined const&) = delete;
  walls_joined& operator=(walls_joined const&) = delete;
  ~walls_joined() { --depth_; }
  static bool any() { return depth_ > 0; }

 private:
  static inline int depth_ = 0;
};

// Marked blends of one body, which can be made in the ways listed below.
class marked_blends {
 public:
  marked_blends(BODY* body, ENTITY_LIST const& entities, bool may_reshape)
      : body_(body), entities_(entities), may_reshape_(may_reshape) {}

  static constexpr char const* title = "a request";
  failed_runs tried;
  std::vector<failed_way> const* known = nullptr;

  // Where no corner was kept as it is, there is none that might come out otherwise in the request that lets them
  // change. What has left a trace in this one is not remembered.
  run_record run_or_recall(way<marked_blends> const& each) {
    if (known) {
      if (auto const failed = std::ranges::find(*known, each.name, &failed_way::name); failed != known->end()) {
        QEL_TRACE(blending_module_header, 10, "\na way that has failed before");
        retry_allowance::spend(failed->cost);
        note_findings_of(failed->made);
        return failed->made;
      }
    }
    auto const traces = [&] {
      return std::tuple(is_in_parts_, tunnels_stay_.has_value(), failed_apart_.count(), failure_apart_is_final_,
                        has_removed_features_, has_stopped_short_);
    };
    auto const traces_before = traces();
    long const refused_before = corners_may_change::times_refused();
    retry_allowance::cost const spent_before = retry_allowance::spent_so_far();
    run_record const made = (this->*each.run)();
    if (traces() != traces_before) {
      failed_alike_.clear();  // The other request begins with what is so now.
    } else if (!made.result.ok() && corners_may_change::times_refused() == refused_before) {
      failed_alike_.push_back({each.name, made, retry_allowance::spent_so_far() - spent_before});
    }
    return made;
  }

  run_record run_as_asked() {
    bool const may_fill_holes = may_reshape_ && holes_stay_open_below_blends() && all_are(concave_edge_class);
    bool const could_fade_out = may_fade_out();
    run_record made;
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    run_record const kept = record_run([&] {
      made = run_all();
      check_outcome(made.result);
      is_in_parts_ = made.made_in_parts && edges_are_blended_in_one_piece() && tried.allowance.left();
      has_removed_features_ =
          !is_in_parts_ && may_fill_holes && std::ranges::count(get_warnings(), BL_FEATURE_REMOVED) > 0;
      has_stopped_short_ = !is_in_parts_ && !has_removed_features_ && made.stopped_short && could_fade_out;
      if (is_in_parts_ || has_removed_features_ || has_stopped_short_) bl_sys_error(BL_UNFIN_SHEET);
    });
    if (is_in_parts_ || has_removed_features_ || has_stopped_short_) made.result = kept.result;
    if (has_stopped_short_) return made;
    // Nothing ends in a vertex that was marked, or the faces are tangent along an edge. The other ways might merely
    // pass over that.
    made.is_final = made.code() == BL_EMPTY_SHEET || (made.code() == BL_SMOOTH_EDGE && has_smooth_edge());
    // The same is to be done once more, and may cost as much.
    if (made.caps_beside_edges && !made.result.ok()) retry_allowance::give_back_since(before);
    made.is_final = made.is_final || (!made.result.ok() && come_after_their_fillets());
    if (!made.result.ok() && may_fill_holes && !has_removed_features_) tunnels_stay_.emplace();  // in the ways below
    return made;
  }

  // A cap has left out a part of an edge. The blend of that part may rest on something else than the first one.
  bool were_made_in_parts() const { return is_in_parts_; }
  // A hole that leads on through the body is no feature of the strip that covers its mouths.
  bool have_filled_holes() const { return has_removed_features_ && cover_holes(covered_mouths::wholly); }
  bool have_removed_features() const { return has_removed_features_; }
  run_record run_again() {
    tunnels_stay_.emplace();  // in the ways below, too
    return run_all();
  }
  // One ball has stopped in a notch, where the blend of the next edge would take it out to a point.
  bool have_stopped_short() const { return has_stopped_short_; }
  // This has come out once. With less left for its own retries, it might not again.
  run_record run_once_more() {
    retry_allowance::give_back_since(before_);
    return run_all();
  }
  // A ball that had followed another edge may have turned away from its own there. The blend of the part that is left
  // would meet its own in a crease.
  bool were_parted_by_an_edge() const {
    return is_in_parts_ && tried.told.edge_followed && balls_round_a_ring_may_be_capped();
  }
  run_record run_straight_on_in_one_piece() {
    return attempt([&] {
      run_record const made = run_straight_on();
      check_outcome(made.result);
      if (made.made_in_parts) bl_sys_error(BL_UNFIN_SHEET);
    });
  }
  // Or the ball of the part beside a hole might roll on down the rim of that.
  bool are_parted_by_holes() const { return is_in_parts_ && holes_stay_open_below_blends() && meet_recesses(); }

  bool pass_slight_steps() const {
    return may_reshape_ && blends_pass_slight_steps() && std::ranges::none_of(entities_, is_VERTEX) &&
           have_slight_steps(entities_) && is_solid_body(body_);
  }
  run_record run_past_slight_steps() {
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    auto const fix_part = [this](ENTITY_LIST const& part) { fix_to_the_ends(body_, part, may_reshape_); };
    run_record const made = attempt([&] { blend_past_slight_steps(entities_, fix_part); });
    // The later ways are to get as far as without this one.
    if (!made.result.ok()) retry_allowance::give_back_since(before);
    return made;
  }

  bool may_pass_low_steps() const {
    return !low_steps_settled::any() && may_reshape_ && blends_pass_low_steps() && is_solid_body(body_) &&
           std::ranges::all_of(entities_, is_EDGE);
  }
  bool come_to_low_steps() const { return may_pass_low_steps() && qel::come_to_low_steps(entities_, greatest_size()); }
  bool come_to_low_steps_first() const {
    return may_pass_low_steps() && low_steps_come_first(entities_, greatest_size());
  }
  // The usual ways may yet make it exactly.
  run_record run_past_low_steps() {
    exact_fixes const exact;
    long const held_back_before = exact_fixes::held_back();
    run_record const made = run_past_low_steps(edge_pieces::as_listed);
    has_passed_low_steps_in_all_ways_ = exact_fixes::held_back() == held_back_before;
    return made;
  }
  run_record run_past_low_steps_on_whole_edges() {
    return run_past_low_steps(has_passed_low_steps_in_all_ways_ ? edge_pieces::joined_if_any : edge_pieces::joined);
  }

  // A part of an edge may have a blend too wide for its own part of the wall, which would roll off that.
  bool are_divided_by_joints() const { return may_reshape_ && come_to_joints() && walls_can_be_joined(); }
  bool come_to_joints() const {
    return joints_meet(entities_) ||
           (blends_on_whole_walls_are_those_of_plain_ones() && joints_lie_beside_wide_blends(entities_));
  }
  // Where other joints of a wall are in the way, the blends may still be made while it is whole. The ways below might
  // have them run on along edges that were not asked for.
  bool lie_near_joints() const { return may_reshape_ && !come_to_joints() && walls_can_be_joined(); }
  run_record run_on_whole_walls() {
    // A wall that is made whole lies elsewhere in the body than its parts.
    bool const as_they_lie = std::ranges::equal(in_fixing_order(body_, entities_), entities_);
    auto const blend = [&] {
      blend_whole_walls(body_, wall_joints_near(body_, entities_), entities_, [&](ENTITY_LIST const& left) {
        walls_joined const whole;
        if (!blends_on_whole_walls_are_those_of_plain_ones()) return fix_to_the_ends(body_, left, false);
        asked_blends::replacement const again(asked_);
        fix_to_the_ends(body_, as_they_lie ? in_fixing_order(body_, left) : left, true);
      });
    };
    if (!blends_on_whole_walls_are_those_of_plain_ones()) return attempt(blend);
    // That request has looked at what was made. The parts into which joints divide its edges may be gone altogether.
    retry_allowance::inheritance const rest(tried.allowance);
    return record_run(blend);
  }

  // Where caps are sought in less room, another may be the first, and let the blend go on to the end of its edge.
  bool were_cut_short() const { return tried.latest.cut_short; }
  run_record run_with_near_caps() {
    cap_region::confinement const close_by;
    return run_all();
  }

  // The fix has succeeded, and so has not tried that itself.
  bool have_followed_an_edge() const { return tried.told.cut_short && tried.told.edge_followed; }
  run_record run_straight_on() {
    far_edge_follow_ons const none;
    return run_all();
  }

  // That makes another body, and would do so from some size on.
  bool would_change_corners() const {
    return request_under_way::is_outermost() && corners_may_change::times_refused() > corners_refused_before_;
  }
  run_record run_with_changed_corners() {
    corners_may_change const other;
    retry_allowance::give_back_since(before_);
    return attempt([&] { fix_to_the_ends_again(body_, entities_, may_reshape_, failed_alike_); });
  }

  bool have_hit_limits() const { return tried.told.limits_hit; }
  run_record run_without_limits() {
    widening_limits::relaxation const further;
    return run_all();
  }

  // The first blends may have left an edge hardly longer than the resolution, which a later one does not pass.
  bool have_caps_beside_edges() const { return tried.told.caps_beside_edges && !tried.told.result.ok(); }
  run_record run_with_caps_on_edges() {
    caps_on_nearby_edges const laid;
    return run_all();
  }

  // That makes another body. Where all blends have one size, it would be needed from some size on, and the volume would
  // jump there. But along an edge that goes on as a foot, the first blend runs on at any size if the other is to come,
  // and at a sharp corner no ball rolls on over the end of an equal one.
  bool may_change_places() const {
    if (!blend_mix_convexity.on() || !edges_mix_blends(entities_)) return false;
    bool const keep_their_order = convexities_keep_their_order() && have_one_size(entities_) &&
                                  !come_to_feet(entities_) && !meet_at_sharp_corners(entities_);
    return !keep_their_order || narrow_blends_fail();
  }
  run_record run_other_convexity_first() {
    other_convexity_first const reversed;
    if (convexities_keep_their_order() && (have_one_size(entities_) || fade_out_at_corners(entities_))) {
      // Each corner then has the shape that it has by itself.
      other_corners_as_usual const elsewhere;
      run_record run = run_all();
      if (run.result.ok() || !tried.allowance.left()) return run;
    }
    return run_all();
  }

  // The corner may stay sharp where its own blend would have no place even without the others. That is only for radii
  // that vary. A constant one that is too large for its corner is refused, as it is where it uses nothing up yet.
  bool are_partly_without_place() const {
    auto const varies = [](ENTITY const* entity) { return find<ATTRIB_VAR_BLEND>(entity) != nullptr; };
    return tried.told.edges_used_up && std::ranges::any_of(entities_, varies) &&
           !(can_be_made_alone(convex_edge_class) && can_be_made_alone(concave_edge_class));
  }
  run_record run_with_edges_used_up() {
    used_up_edges_allowed const loss;
    return run_all();
  }

  bool go_round_tight_corners() const {
    int const code = tried.told.code();
    bool const finds_no_place = code == BL_BLEND_TOO_BIG || code == BL_CHAMF_ERR;
    return may_reshape_ && (finds_no_place || code == BL_BLEND_FACES_INTSECT) && is_solid_body(body_) &&
           (finds_no_place ? has_tight_corners(entities_) : has_leaning_tight_corners(entities_));
  }
  run_record run_round_tight_corners() {
    auto const fix_part = [](BODY* body, ENTITY_LIST const& part) { fix_to_the_ends(body, part, true); };
    return attempt([&] { chamfer_tight_corners(body_, entities_, corner_radii::less_than_the_chamfer, fix_part); });
  }
  bool outgrow_angular_corners() const {
    return may_reshape_ && blends_may_outgrow_angular_corners() && is_solid_body(body_) &&
           qel::outgrow_angular_corners(entities_);
  }
  run_record run_round_angular_corners() { return run_by(blend_angular_corners, /*parts_may_reshape=*/true); }
  bool go_round_tight_corners_of_low_walls() const {
    return may_reshape_ && has_tight_corners_of_low_walls(entities_) && is_solid_body(body_);
  }
  run_record run_round_tight_corners_of_low_walls() {
    return run_by(round_tight_corners_of_low_walls, /*parts_may_reshape=*/true);
  }
  bool outgrow_the_land_in_corners() const {
    int const code = tried.told.code();
    // Above a hole in the corner, the blends may have met and yet find no end there.
    return may_reshape_ && (code == BL_UNFIN_SHEET || code == BL_CAP_COMPLEX || code == BL_END_TOO_CMPLX) &&
           is_solid_body(body_) && has_corners_to_sharpen(entities_);
  }
  run_record run_with_sharp_corners() {
    auto const fix_part = [](BODY* body, ENTITY_LIST const& part) { fix_to_the_ends(body, part, true); };
    return attempt([&] { chamfer_tight_corners(body_, entities_, corner_radii::any, fix_part); });
  }

  // What lies under the middle of the foot may also be a face that is too short for the whole chamfer.
  bool take_a_plain_wedge() const {
    int const code = tried.told.code();
    bool const has_no_place =
        code == BL_CHAMFER_NOT_IMPL || code == BL_BLEND_TOO_BIG || code == BL_CHAMFER_TOO_BIG || code == BL_CHAMF_ERR;
    return (has_no_place || code == BL_UNFIN_SHEET) && may_reshape_ && is_solid_body(body_) &&
           is_plain_wedge(entities_);
  }
  run_record run_as_wedge() {
    return attempt([&] { cut_wedge(body_, entities_); });
  }

  bool have_tight_ridges() const {
    return may_reshape_ && ridges_may_be_narrower_than_chamfers() && is_solid_body(body_) &&
           has_tight_ridges(entities_);
  }
  run_record run_past_ridges() { return run_by(chamfer_tight_ridges, /*parts_may_reshape=*/true); }

  bool have_balls_for_sheets() const { return is_solid_body(body_) && are_ridges_round_balls(entities_); }
  run_record run_with_balls_in_corners() {
    return attempt([&] { put_balls_in_ridged_corners(body_, entities_); });
  }

  bool are_several() const { return entities_.iteration_count() > 1 && !would_lose_their_law(); }
  // A radius that varies along a chain is measured by all of it, of which the first blend would take away an edge.
  bool would_lose_their_law() const {
    return stop_at_edge_ends() && std::ranges::any_of(entities_, [](ENTITY const* entity) {
             ATTRIB_VAR_BLEND const* const blend = find<ATTRIB_VAR_BLEND>(entity);
             return blend && blend->edge_seq_start() != blend->edge_seq_end();
           });
  }
  run_record run_in_turn() {
    std::optional<sequences_stay_together> together;
    if (meet_in_mitres()) together.emplace();
    run_record made;
    auto const fix_in_any_way = [&](BODY* body, ENTITY_LIST const& part) { fix_to_the_ends(body, part, may_reshape_); };
    made.result = fix_by_networks({body_, entities_, tried.told, tried.allowance, fix_marked, fix_in_any_way,
                                   [&](api_step fix) { return attempt(fix); },
                                   failure_apart_is_final_ ? &failed_apart_ : nullptr});
    // This says more than how the blends got into each other's way. But those that meet may still have room apart.
    made.is_final = made.code() == BL_BLEND_TOO_BIG && !meet_in_mitres();
    return made;
  }

  // What fails by itself, in any of these ways, would keep all the others from being made.
  bool has_network_failed_apart() const { return !failed_apart_.empty(); }
  run_record run_failed_network() {
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    std::vector<int> const warnings = get_warnings();
    bool can_be_made = false;
    run_record made = attempt([&] {
      fix_to_the_ends(body_, failed_apart_, may_reshape_);
      can_be_made = true;
      bl_sys_error(BL_UNFIN_SHEET);  // to undo them
    });
    if (can_be_made) {
      retry_allowance::spend(before - retry_allowance::spent_so_far());
      init_warnings();
      std::ranges::for_each(warnings, sys_warning);
      // Then it may be made after some of the others, too.
      failure_apart_is_final_ = false;
      return run_in_turn();
    }
    made.result = tried.told.result;
    made.is_final = true;
    return made;
  }

  // What one needs may harm the others.
  // How far a round reaches that is wider than the end of what it goes round is not known.
  bool are_far_apart() const {
    auto const ends_somewhere = [](ENTITY const* entity) {
      EDGE const* const edge = entity_cast<EDGE>(entity);
      return !edge || std::isfinite(reach_of_blend(edge));
    };
    return blends_apart_have_ways_of_their_own() && !are_all_in_touch(entities_) && !has_crossing_parts(entities_) &&
           std::ranges::all_of(entities_, ends_somewhere);
  }
  // What cannot be made by itself, in any way, is not made with the others either.
  run_record run_by_themselves() {
    run_record made = attempt([&] {
      check_outcome(fix_apart(entities_, tried.allowance, [this](ENTITY_LIST const& part) {
                      fix_to_the_ends(body_, part, may_reshape_);
                    }).result);
    });
    made.is_final = !made.result.ok();
    return made;
  }

  bool leave_nothing_at_cusps() const {
    return may_reshape_ && use_up_cusps_of_fillets(entities_) && is_solid_body(body_);
  }
  bool come_to_cusps_of_fillets() const {
    return may_reshape_ && meet_in_cusps_of_fillets(entities_) && !use_up_cusps_of_fillets(entities_) &&
           is_solid_body(body_);
  }
  // That request has looked at what was made. The ends of the fillets are gone.
  run_record run_with_cusped_fillets() {
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    retry_allowance::inheritance const rest(tried.allowance);
    run_record const made = record_run([&] {
      blend_with_cusped_fillets(body_, entities_, [&](BODY* body, ENTITY_LIST const& all) {
        asked_blends::replacement const again(asked_);
        fix_to_the_ends(body, all, true);
      });
    });
    // The later ways are to get as far as without this one.
    if (!made.result.ok()) retry_allowance::give_back_since(before);
    return made;
  }

  bool have_bulging_patches() const {
    return patches_may_be_flat() && tried.told.code() == BL_BLEND_FACES_INTSECT && entities_.iteration_count() > 2;
  }
  run_record run_with_flat_patches() {
    flat_patches const flat;
    return run_all();
  }

  // A feature in the strip that a blend replaces is not found from its springs. An older blend may be one, and then the
  // new ones do not reach each other.
  bool contradict_the_body() const {
    int const code = tried.told.code();
    bool const may_miss_a_feature =
        code == BOOL_INCONSISTENT_RELATIONS || code == BL_BAD_VBL_BNDRY || code == BL_CANNOT_REORDER;
    return may_retry() && !retry_allowance::single_try::any() && may_miss_a_feature && !remote_ints.on();
  }
  run_record run_with_remote_features() {
    option_scope const sought(remote_ints, 1);
    auto const pieces = [&] {
      int count = 0;
      for (LUMP const* lump = body_->lump(); lump; lump = lump->next()) ++count;
      return count;
    };
    double const own_way = all_are(convex_edge_class) ? -1.0 : all_are(concave_edge_class) ? 1.0 : 0.0;
    bool const can_tell = is_solid_body(body_) && own_way != 0.0;
    auto const volume = [&] { return can_tell ? body_mass_properties(body_, QELresfit).volume : 0.0; };
    return attempt([&] {
      int const pieces_before = pieces();
      double const volume_before = volume();
      fix_to_the_ends(body_, entities_, may_reshape_);
      // Beside a feature, it may also have broken through a wall, or closed a pocket.
      if (pieces() > pieces_before || own_way * (volume() - volume_before) < -QELresfit * volume_before)
        bl_sys_error(BL_UNFIN_SHEET);
    });
  }

  // A hole that opens at the end of a blended edge. A wider blend comes to its mouth there, but a narrower one only to
  // its bottom. Any other hole has a wall that must not be broken.
  bool cut_into_a_hole() const {
    return may_retry() && !retry_allowance::single_try::any() && tried.told.code() == BL_BLEND_FACES_INTSECT &&
           !remote_ints.on() && is_solid_body(body_) && entities_.iteration_count() == 1 && is_EDGE(entities_.first());
  }
  run_record run_into_holes() {
    auto const* const edge = static_cast<EDGE const*>(entities_.first());
    ENTITY_LIST const old_faces(faces_of(body_));
    ENTITY_LIST ends;  // with the edge's own faces, which a notch may open in
    for (VERTEX const* vertex : {edge->start(), edge->end()}) {
      for (EDGE const* next : edges_around(vertex)) {
        for (COEDGE const* coedge : coedges_of(next)) ends.add(coedge->face());
      }
    }
    auto const opens_at_end = [&](FACE const* face) {
      return std::ranges::any_of(coedges_of(face), [&](COEDGE const* coedge) {
        return coedge->partner() && ends.contains(coedge->partner()->face());
      });
    };
    option_scope const sought(remote_ints, 1);
    return attempt([&] {
      fix_to_the_ends(body_, entities_, may_reshape_);
      for (FACE const* face : faces_of(body_)) {
        if (old_faces.contains(face)) continue;
        for (COEDGE const* coedge : coedges_of(face)) {
          FACE const* const cut = coedge->partner() ? coedge->partner()->face() : nullptr;
          if (cut && old_faces.contains(cut) && !ends.contains(cut) && !opens_at_end(cut))
            bl_sys_error(BL_BLEND_FACES_INTSECT);
        }
      }
    });
  }

  // Past recesses the two kinds are made one after the other, which leaves another corner between them.
  bool both_kinds_meet() const {
    return std::ranges::any_of(entities_, [&](ENTITY* entity) {
      EDGE* const edge = entity_cast<EDGE>(entity);
      return edge && std::ranges::any_of(vertices_of(edge), [&](VERTEX const* end) {
               return std::ranges::any_of(edges_around(end), [&](EDGE* other) {
                 return entities_.contains(other) && blend_edge_convexity(other) != blend_edge_convexity(edge);
               });
             });
    });
  }
  // A chamfer that a ball has passed is no recess, though narrower than the ball.
  bool meet_recesses_of(recess_widths widths) const {
    return !tried.told.tips_passed && may_reshape_ && is_solid_body(body_) && !edges_mix_blends(entities_) &&
           !(convexities_keep_their_order() && both_kinds_meet()) && recesses_are_met(entities_, widths);
  }
  run_record run_past_recesses_of(recess_widths widths) {
    auto const fix_part = [](BODY* body, ENTITY_LIST const& part) { fix_to_the_ends(body, part, false); };
    return attempt([&] { blend_past_recesses(body_, entities_, widths, fix_part); });
  }
  bool meet_recesses() const { return meet_recesses_of(recess_widths::less_than_the_blend); }
  bool come_to_both_sides_of_slots() const { return may_reshape_ && reach_beyond_slots(entities_) && meet_recesses(); }
  run_record run_past_recesses() { return run_past_recesses_of(recess_widths::less_than_the_blend); }

  bool end_beside_lower_arms() const {
    return may_retry() && may_reshape_ && tried.told.code() == BL_CAP_COMPLEX && is_solid_body(body_) &&
           all_are(convex_edge_class) && !tops_of_arms_at_ends(entities_).empty() && ends_below_arms::may_be_made();
  }
  run_record run_below_arm_tops() { return run_by(blend_below_arm_tops, /*parts_may_reshape=*/true); }

  // Unlike a chamfer, a ball may rest on the far edge of a face that is too narrow for it, unless it comes to a corner.
  bool outgrow_a_corner() const {
    auto const is_other = [](ENTITY const* entity) { return is_EDGE(entity) && !find<ATTRIB_CONST_CHAMFER>(entity); };
    return (tried.told.code() == BL_BAD_VBL_BNDRY || std::ranges::none_of(entities_, is_other)) &&
           meet_recesses_of(recess_widths::any);
  }
  run_record run_past_whole_ends() { return run_past_recesses_of(recess_widths::any); }

  bool may_run_over_a_wall() const { return may_reshape_ && is_solid_body(body_) && !low_walls_.empty(); }
  bool would_run_over_a_wall() const {
    return springs_end_at_thin_walls() && may_run_over_a_wall() && is_too_big_for_its_faces(entities_);
  }
  run_record run_up_to_walls() { return run_by(blend_up_to_walls); }

  bool would_fill_past_a_wall() const {
    return springs_end_at_thin_walls() && may_reshape_ && is_solid_body(body_) && fills_past_low_walls(entities_);
  }
  run_record run_fill_up_to_walls() { return run_by(fill_up_to_walls); }

  // The radius of plain rounds on edges alone, if they are all equal, in the lengths of the placed body.
  std::optional<double> common_radius() const {
    std::optional<double> radius;
    for (ENTITY const* entity : entities_) {
      auto const* const round = is_EDGE(entity) ? find<ATTRIB_CONST_ROUND>(entity) : nullptr;
      if (!round || has_stop(*round)) return std::nullopt;
      double const own = round->radius() * get_owner_transf(entity).scaling();
      if (radius && std::fabs(own - *radius) > QELresabs) return std::nullopt;
      radius = own;
    }
    return radius;
  }
  bool lie_round_a_pad() const {
    std::optional<double> const radius = may_reshape_ ? common_radius() : std::nullopt;
    return radius && lie_round_unlike_lands(entities_, *radius) && is_solid_body(body_);
  }
  run_record run_side_by_side() {
    return attempt([&] {
      double const radius = *common_radius();
      std::vector<EDGE*> order = entities_.array<EDGE>();
      std::ranges::stable_partition(order,
                                    [](EDGE const* edge) { return blend_edge_convexity(edge) == convex_edge_class; });
      for (EDGE* edge : order) lose_attribs<ATTRIB_BLEND>(edge);
      round_sides_apart(ENTITY_LIST(order), radius,
                        [&](ENTITY_LIST const& pair) { check_outcome(blend_edges(pair, radius)); });
    });
  }

  bool are_wide_disc_rims() const {
    return may_reshape_ && mitres_may_be_ridges() && std::ranges::none_of(entities_, find<ATTRIB_CONC_BLEND>) &&
           come_clear_of_discs(entities_, /*holes_are_kept=*/true) && is_solid_body(body_) &&
           (come_clear_of_discs(entities_, /*holes_are_kept=*/false) || cover_holes_kept_open());
  }
  bool cover_holes_kept_open() const { return holes_stay_open_below_blends() && come_over_holes(); }
  run_record run_as_rings() {
    // The rings also cross the neck between the discs, far from the edges.
    retry_allowance::inheritance const rest(tried.allowance);
    return record_run([&] {
      cover_holes_kept_open() ? blend_over_holes(body_, entities_, mouths_to_fill(), blend_disc_rims)
                              : blend_disc_rims(body_, entities_);
    });
  }

  bool may_rest_on_notched_edge() const {
    return may_reshape_ && is_solid_body(body_) && rests_on_notched_edge(entities_);
  }
  bool reach_fillets(fillet_sizes sizes) const {
    return may_reshape_ && edges_are_blended_in_one_piece() && is_solid_body(body_) &&
           end_at_fillets(entities_, sizes) && !come_after_their_fillets();
  }
  bool come_after_their_fillets() const { return may_reshape_ && rims_come_late(entities_, fillet_places::anywhere); }
  bool reach_smaller_fillets() const { return reach_fillets(fillet_sizes::smaller_than_the_ball); }
  bool reach_any_fillets() const { return reach_fillets(fillet_sizes::any); }
  run_record run_up_to_fillets() {
    auto const fix_part = [](BODY* body, ENTITY_LIST const& part) { fix_to_the_ends(body, part, false); };
    squared_ends const stopped;
    open_end_follow_ons::any_made();
    return attempt([&] { blend_up_to_fillets(body_, entities_, fix_part); });
  }

  bool have_rolled_on_past_fillets() const {
    return may_reshape_ && open_end_follow_ons::any_made() && reach_any_fillets();
  }
  run_record run_up_to_fillets_only() {
    open_end_follow_ons const none;
    return run_up_to_fillets();
  }

  // Otherwise the ball would rest on the bottom of the notch, all along.
  bool may_fill_up_to_notched_edge() const {
    return may_reshape_ && is_solid_body(body_) && blends_rest_beside_notches() &&
           (fills_up_to_notched_edge(entities_) || fills_up_to_sloping_edge(entities_));
  }
  run_record run_past_notches() { return run_by(blend_past_notches); }

  // The fillet of such a foot takes the place of the slope's lower end. Its neighbours run into it there.
  bool have_feet_below_slopes() const {
    return may_reshape_ && entities_.iteration_count() > 1 && blends_rest_beside_notches() &&
           meet_in_pairs(entities_) && all_are(concave_edge_class) && find_foot_below_slope(entities_) &&
           is_solid_body(body_);
  }
  run_record run_foot_below_slope_first() {
    return attempt([&] {
      EDGE* const foot = find_foot_below_slope(entities_);
      std::vector<awaited_entity> others;
      for (ENTITY* entity : entities_) {
        if (entity != foot) others.emplace_back(entity);
      }
      fix_to_the_ends(body_, {foot}, may_reshape_);
      ENTITY_LIST left;
      for (awaited_entity const& each : others) {
        if (each.is_used_up()) bl_sys_error(BL_UNFIN_SHEET);
        left.add(each.pieces());
      }
      fix_to_the_ends(body_, left, may_reshape_);
    });
  }

  // Two patches may have no room on the edge between them, or one of them none below a ball that rests on the far edge
  // of a wall.
  bool may_need_no_patches() const {
    return tried.told.code() != BL_BLEND_TOO_BIG && may_reshape_ && convexities_keep_their_order() &&
           is_solid_body(body_) && std::ranges::none_of(entities_, [](ENTITY* entity) {
             return is_VERTEX(entity) && is_set_back(static_cast<VERTEX const*>(entity));
           });
  }
  bool have_odd_edges() const { return may_need_no_patches() && !order_without_patches(entities_).empty(); }
  run_record run_odd_edges_first() { return run_in_groups(order_without_patches); }

  // A patch between blends of one convexity is needed in any order, and so is a larger one. Only beside such has no
  // other way parted the corners of three.
  bool lacks_needed_patch() const {
    blend_error_info const* const known = blend_error_of(tried.told.result);
    VERTEX* const vertex = known ? entity_cast<VERTEX>(known->entity0()) : nullptr;
    if (!vertex || vertex->is_lost()) return false;
    ENTITY_LIST around;
    for (EDGE* edge : edges_around(vertex)) {
      if (entities_.contains(edge)) around.add(edge);
    }
    if (around.iteration_count() < 3) return false;
    std::optional<all_corners_parted> apart;
    if (have_larger_patches(entities_)) apart.emplace();
    return around.iteration_count() > 3 || !edges_mix_blends(around);
  }
  bool have_odd_corners() const {
    return may_need_no_patches() && !lacks_needed_patch() && !order_corner_by_corner(entities_).empty();
  }
  run_record run_corner_by_corner() { return run_in_groups(order_corner_by_corner); }
  bool may_begin_with_other_corners() const {
    auto const is_same = [](ENTITY_LIST const& one, ENTITY_LIST const& other) {
      return std::ranges::all_of(one, [&](ENTITY const* edge) { return other.contains(edge); });
    };
    return tried.latest.code() != BL_BLEND_TOO_BIG && have_odd_corners() &&
           !std::ranges::equal(order_corner_by_corner(entities_), order_corners_as_they_lie(entities_), is_same);
  }
  run_record run_corners_as_they_lie() { return run_in_groups(order_corners_as_they_lie); }
  bool have_steps_without_land() const { return may_need_no_patches() && !order_with_parted_mitres(entities_).empty(); }
  run_record run_along_steps_first() { return run_in_groups(order_with_parted_mitres, /*parts_mitres=*/true); }

  bool have_narrow_lands() const { return may_need_no_patches() && !order_past_narrow_lands(entities_).empty(); }
  run_record run_past_narrow_lands_first() { return run_in_groups(order_past_narrow_lands); }

  bool have_short_uprights() const {
    return request_under_way::is_outermost() && !networks_in_another_order::any() &&
           !networks_failed_in_both_orders::any() && may_need_no_patches() &&
           !order_with_uprights_first(entities_).empty();
  }
  run_record run_uprights_first() { return run_in_groups(order_with_uprights_first); }

  // Over the ends of rounds that just meet, a chain goes on smoothly. Those of rounds that cross have a corner between
  // them.
  static bool meet_in_corner(ENTITY_LIST const& ends) {
    return std::ranges::any_of(ends.array<EDGE>(), [&](EDGE* end) {
      return std::ranges::any_of(vertices_of(end), [&](VERTEX const* vertex) {
        auto const is_next = [&](EDGE* other) { return other != end && ends.contains(other); };
        return std::ranges::any_of(edges_around(vertex), is_next) &&
               !find_next_smooth_edge(end, /*at_end=*/vertex == end->end());
      });
    });
  }
  run_record run_in_groups(std::vector<ENTITY_LIST> (*order)(ENTITY_LIST const&), bool parts_mitres = false) {
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    run_record made = attempt([&] {
      struct awaited_edge {
        awaited_entity edge;
        ENTITY_LIST faces;
      };
      std::vector<ENTITY_LIST> const ordered = order(entities_);
      mitres_in_turn const mitres(parts_mitres ? ordered : std::vector<ENTITY_LIST>());
      std::vector<std::vector<awaited_edge>> groups;
      for (ENTITY_LIST const& group : ordered) {
        groups.emplace_back();
        for (ENTITY* edge : group) groups.back().push_back({awaited_entity(edge), ENTITY_LIST(faces_of(edge))});
      }
      ENTITY const* const first = *std::ranges::find_if(entities_, is_EDGE);
      // A caller's sizes are those of the placed body.
      double const radius = find<ATTRIB_CONST_ROUND>(first)->radius() * get_owner_transf(first).scaling();
      for (ENTITY* entity : entities_) lose_attribs<ATTRIB_BLEND>(entity);
      ENTITY_LIST const old_faces(faces_of(body_));
      ENTITY_LIST unlisted;
      for (EDGE* edge : edges_of(body_)) {
        if (!entities_.contains(edge)) unlisted.add(edge);
      }
      // Where earlier rounds have used an edge up, their sharp ends on its faces have come in its place.
      auto const add_ends_on = [&](ENTITY_LIST const& sides, ENTITY_LIST& left) {
        for (EDGE* edge : edges_of(body_)) {
          std::vector<FACE*> const faces = faces_of(edge);
          auto const count_in = [&](ENTITY_LIST const& known) {
            return std::ranges::count_if(faces, [&](FACE* face) { return known.contains(face); });
          };
          if (faces.size() == 2 && !unlisted.contains(edge) && !bl_edge_mid_smooth(edge) && count_in(sides) == 1 &&
              count_in(old_faces) == 1)
            left.add(edge);
        }
      };
      for (auto const& group : groups) {
        ENTITY_LIST left, pieces;
        std::vector<ENTITY_LIST> replaced;
        for (auto const& [edge, faces] : group) {
          // The rounds at both ends of another edge may meet. The chain goes on over them.
          if (edge.is_used_up()) {
            add_ends_on(faces, replaced.emplace_back());
            // The blends of later groups would find no way on from there.
            if (&group != &groups.back() && meet_in_corner(replaced.back())) bl_sys_error(BL_UNFIN_SHEET);
            left.add(replaced.back());
          }
          left.add(edge.pieces());
          pieces.add(edge.pieces());
        }
        if (group.empty()) continue;
        if (left.empty()) bl_sys_error(BL_UNFIN_SHEET);
        check_outcome(api_set_const_rounds(left, radius));
        // A chain also goes on over edges that the earlier rounds have left.
        for (ENTITY* edge : ENTITY_LIST(left)) propogate_round_attribute(static_cast<EDGE*>(edge), left);
        for (ENTITY* edge : ENTITY_LIST(left)) {
          if (!unlisted.contains(edge) && (pieces.contains(edge) || !mitres.has(static_cast<EDGE*>(edge)))) continue;
          lose_attribs<ATTRIB_BLEND>(edge);
          left.remove(edge);
        }
        // What has come in place of an upright edge may not stay sharp, though it also lies where two mitres were.
        for (ENTITY_LIST const& ends : replaced) {
          if (!ends.empty() && std::ranges::none_of(ends, [&](ENTITY const* end) { return left.contains(end); }))
            bl_sys_error(BL_UNFIN_SHEET);
        }
        mark_blend_vertices(left, left);
        fix_to_the_ends(body_, left, may_reshape_);
      }
      // Balls that are too big may have taken away all that they were to round.
      if (std::ranges::all_of(faces_of(body_), [&](FACE const* face) { return old_faces.contains(face); }))
        bl_sys_error(BL_BLEND_TOO_BIG);
    });
    // The later ways are to get as far as without this one.
    if (!made.result.ok()) retry_allowance::give_back_since(before);
    return made;
  }

  // A ball that rolls on over such a face finds no edge where the plane between the two has just been used up, and no
  // end.
  bool have_joined_older_faces() const {
    return tried.told.faces_joined && may_reshape_ && convexities_keep_their_order() && edges_mix_blends(entities_);
  }
  run_record run_with_faces_apart() {
    constexpr int all_but_those_of_blends = 2;
    return attempt([&] {
      auto const find_joints = [&] {
        ENTITY_LIST joints;
        for (EDGE* edge : edges_of(body_)) {
          if (parts_nothing(edge)) joints.add(edge);
        }
        return joints;
      };
      ENTITY_LIST const old_joints = find_joints();
      {
        option_scope const apart(auto_merge, all_but_those_of_blends);
        fix_marked(body_, entities_);
      }
      ENTITY_LIST joints = find_joints(), ends, removed;
      for (ENTITY* joint : old_joints) joints.remove(joint);
      merge_edge_list(joints, ends);
      for (EDGE* joint : joints.array<EDGE>()) {
        if (!joint->coedge()) joint->lose();
      }
      merge_vertex_list(ends, nullptr, removed);
    });
  }

  bool cover_holes(covered_mouths extent) const {
    return may_reshape_ && is_solid_body(body_) && covers_open_holes(entities_, extent);
  }
  run_record run_over_holes_covered(covered_mouths extent) {
    // Other holes may have cut the edges themselves.
    auto const fix_part = [](BODY* body, ENTITY_LIST const& part) {
      fix_to_the_ends(body, part,
                      holes_stay_open_below_blends() && (edges_are_notched(part) || has_tight_corners(part)));
    };
    return attempt([&] { blend_over_holes(body_, entities_, extent, fix_part); });
  }
  run_record run_over_filled_holes() {
    tunnels_kept const others;  // those that are covered in part
    return run_over_holes_covered(covered_mouths::wholly);
  }
  static covered_mouths mouths_to_fill() {
    return holes_stay_open_below_blends() ? covered_mouths::partly_but_for_slots : covered_mouths::wholly;
  }
  bool come_over_holes() const { return cover_holes(mouths_to_fill()); }
  // Or the flat end of a blend would go on into a hole that runs askew.
  bool stop_at_holes() const { return holes_stay_open_below_blends() && have_stops(entities_) && come_over_holes(); }
  run_record run_over_holes() {
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    run_record const made = run_over_holes_covered(mouths_to_fill());
    if (!made.result.ok()) retry_allowance::give_back_since(before);
    return made;
  }

  // Otherwise the blends of both feet would find no common end, or each another one.
  bool lie_round_corner_features(bool passed) const {
    return may_reshape_ && !corners_made_whole::in_force && blends_go_round_corner_features() &&
           all_are(concave_edge_class) && !corner_features_at(entities_, passed).empty() && is_solid_body(body_);
  }
  run_record run_round_corner_features(bool passed) {
    corners_made_whole const whole;
    auto const fix_part = [](BODY* body, ENTITY_LIST const& part) { fix_to_the_ends(body, part, true); };
    return attempt([&] { blend_round_corner_features(body_, entities_, passed, fix_part); });
  }
  bool pass_corner_features() const { return lie_round_corner_features(/*passed=*/true); }
  run_record run_past_corner_features() { return run_round_corner_features(/*passed=*/true); }
  bool come_to_corner_features() const { return lie_round_corner_features(/*passed=*/false); }
  run_record run_over_corner_features() { return run_round_corner_features(/*passed=*/false); }

  bool end_at_notched_walls() const {
    return may_reshape_ && blends_end_below_notches() && all_are(concave_edge_class) && end_below_notches(entities_) &&
           is_solid_body(body_);
  }
  // Or the side of the notch, carried on, would lead the blend out past the end of the wall.
  bool were_parted_below_a_notch() const { return is_in_parts_ && end_at_notched_walls(); }
  run_record run_below_notched_ends() { return run_by(blend_below_notched_ends); }

  bool meet_below_notches_in(notched_walls walls) const {
    return may_reshape_ && blends_end_below_notches() && all_are(concave_edge_class) &&
           meet_below_notches(entities_, walls) && is_solid_body(body_);
  }
  run_record run_below_notches_in(notched_walls walls) {
    auto const blend = [&](BODY* body, ENTITY_LIST const& blended, fix_all const& fix) {
      blend_below_notched_corners(body, blended, walls, fix);
    };
    return run_by(blend, /*parts_may_reshape=*/true);
  }
  bool meet_at_notched_corners() const { return meet_below_notches_in(notched_walls::higher_beside_the_notch); }
  run_record run_below_notched_corners() { return run_below_notches_in(notched_walls::higher_beside_the_notch); }
  bool may_meet_below_notches() const { return meet_below_notches_in(notched_walls::any); }
  run_record run_below_all_notches() { return run_below_notches_in(notched_walls::any); }

  // Mostly the blends run out on a slot that they cover in part.
  bool come_over_slots() const {
    return holes_stay_open_below_blends() && cover_holes(covered_mouths::partly) && cover_slots_partly(entities_);
  }
  run_record run_over_slots() { return run_over_holes_covered(covered_mouths::partly); }

  // Otherwise the later blend would rest on the rim of the hole, or find no way past that.
  bool part_in_holes() const { return may_reshape_ && is_solid_body(body_) && corners_lie_in_holes(entities_); }
  bool meet_above_holes() const {
    return may_reshape_ && blends_go_over_into_each_other_above_gaps() &&
           (all_are(convex_edge_class) ? corners_lie_above_holes(entities_)
                                       : all_are(concave_edge_class) && come_over_corner_mouths(entities_)) &&
           is_solid_body(body_);
  }
  run_record run_above_holes() {
    if (all_are(concave_edge_class)) return run_over_holes_covered(covered_mouths::partly);
    auto const fix_part = [](BODY* body, ENTITY_LIST const& part) { fix_to_the_ends(body, part, false); };
    return attempt([&] { blend_above_holes(body_, entities_, fix_part); });
  }
  bool come_over_sunk_holes() const { return may_reshape_ && reach_sunk_holes(entities_) && is_solid_body(body_); }
  bool mix_beside_holes() const {
    return may_reshape_ && convexities_keep_their_order() && edges_mix_blends(entities_) && is_solid_body(body_) &&
           drilled_holes_are_near(entities_);
  }
  bool come_over_flush_holes() const { return may_reshape_ && touch_holes(entities_) && is_solid_body(body_); }
  // A patch goes over no hole, as the blends of edges may.
  bool have_patches_near_holes() const {
    return may_reshape_ && std::ranges::any_of(entities_, is_VERTEX) && is_solid_body(body_) &&
           drilled_holes_are_near(entities_);
  }
  // A blend finds no end on the mouth of a hole.
  bool stop_near_holes() const {
    return may_reshape_ && holes_stay_open_below_blends() && have_stops(entities_) && is_solid_body(body_) &&
           drilled_holes_are_near(entities_);
  }
  // Else the boss may go with the strip, or one of the blends find no way round it.
  bool go_round_under_bosses() const {
    return may_reshape_ && holes_stay_open_below_blends() && all_are(convex_edge_class) &&
           round_corners_lie_under_bosses(entities_) && is_solid_body(body_);
  }
  run_record run_before_building() { return run_by(blend_before_building); }
  run_record run_before_drilling() { return run_by(blend_before_drilling); }

  bool go_past_notches_of_edges() const {
    return may_reshape_ && !notched_edges_made_whole::any() && is_solid_body(body_) && edges_are_notched(entities_);
  }
  bool pass_thin_lugs() const {
    return blends_pass_behind_thin_lugs() && end_at_thin_lugs(entities_) && go_past_notches_of_edges();
  }
  bool come_over_low_holes() const {
    return blends_pass_behind_thin_lugs() && pass_over_low_holes(entities_) && go_past_notches_of_edges();
  }
  bool pass_behind_discs() const {
    return blends_pass_behind_discs() && pass_inside_next_disc(entities_) && go_past_notches_of_edges();
  }
  run_record run_past_notches_of_edges() {
    // Where the edges are whole again, holes beside them may still be covered, or corners be gone.
    auto const fix_part = [](BODY* body, ENTITY_LIST const& part) {
      notched_edges_made_whole const once;
      fix_to_the_ends(body, part,
                      (holes_stay_open_below_blends() && covers_open_holes(part, covered_mouths::partly)) ||
                          (blends_go_round_corner_features() && !corner_features_at(part, /*passed=*/false).empty()));
    };
    return attempt([&] { blend_notched_edges(body_, entities_, fix_part); });
  }

  // They leave each other no place, though they are parts of one network.
  bool meet_in_mitres() const {
    return mitres_may_be_ridges() && is_solid_body(body_) && std::ranges::none_of(entities_, find<ATTRIB_CONC_BLEND>) &&
           meet_in_plain_mitres(entities_);
  }
  // Those that a patch joins stay together, and are parted from the rest only where two blends cross, or have no land
  // left between them.
  bool may_meet_in_ridges() const {
    if (meet_in_mitres()) return true;
    ENTITY_LIST joined = entities_;
    if (blend_mix_convexity.on()) joined.add(whole_corners(entities_));
    return may_cross_on_solid() && meet_in_plain_mitres(joined, /*or_in_patches=*/true);
  }
  bool may_cross_on_solid() const {
    int const code = tried.told.code();
    bool const cross = code == BL_BLEND_FACES_INTSECT || code == BL_MITRE_AWRY || code == BOOL_INCONSISTENT_RELATIONS;
    return cross && mitres_may_be_ridges() && is_solid_body(body_) &&
           std::ranges::none_of(entities_, find<ATTRIB_CONC_BLEND>);
  }
  // What the others take away as well may keep one from coming out as asked by itself. All together still have to.
  run_record run_mitres_apart() {
    auto const fix_part = [this](BODY* body, ENTITY_LIST const& part) {
      if (!ridges_need_no_whole_blends()) return fix_to_the_ends(body, part, may_reshape_);
      run_record const made = record_run([&] { fix_to_the_ends(body, part, may_reshape_); });
      if (!made.result.ok() && !record_run([&] { fix_marked(body, part); }).result.ok()) check_outcome(made.result);
    };
    return attempt([&] {
      ENTITY_LIST joined = entities_;
      if (blend_mix_convexity.on()) mark_blend_vertices(entities_, joined);
      blend_stretches_apart(body_, joined, fix_part);
    });
  }

  // They set out in one direction there, so that nothing fits between them.
  bool lie_on_touching_outlines() const {
    return mitres_may_be_ridges() && is_solid_body(body_) && std::ranges::none_of(entities_, find<ATTRIB_CONC_BLEND>) &&
           have_outlines_that_touch(entities_);
  }
  run_record run_touching_outlines_apart() {
    auto const fix_part = [this](BODY* body, ENTITY_LIST const& part) { fix_to_the_ends(body, part, may_reshape_); };
    return attempt([&] { blend_touching_outlines_apart(body_, entities_, fix_part); });
  }

  bool cross_in_lone_corner() const {
    return tried.told.code() == BL_MITRE_AWRY && may_cross_on_solid() && have_lone_corner(entities_);
  }
  run_record run_from_lone_corner() { return run_by(blend_round_from_lone_corner); }

  // A patch that joins blends of both kinds is made in the body itself.
  bool may_be_parted_from_feet() const {
    return may_reshape_ && may_cross_on_solid() && !joined_to_feet(entities_).empty();
  }
  run_record run_apart_from_feet() { return run_by(blend_apart_from_feet); }

  // As those of one stretch do whose two ends come to the same short edge.
  bool cross_at_their_ends() const {
    bool const cross =
        tried.told.code() == BOOL_INCONSISTENT_RELATIONS || request_under_way::corners_change.value_or(false);
    // A radius that varies is measured by the whole length of its blend.
    return cross && mitres_may_be_ridges() && is_solid_body(body_) &&
           std::ranges::none_of(entities_, find<ATTRIB_CONC_BLEND>) &&
           std::ranges::none_of(entities_, find<ATTRIB_VAR_BLEND>) && can_be_parted_where_they_cross(entities_);
  }
  run_record run_up_to_crossings() {
    auto const fix_part = [this](BODY* body, ENTITY_LIST const& part) { fix_to_the_ends(body, part, may_reshape_); };
    return attempt([&] { blend_up_to_crossings(body_, entities_, fix_part); });
  }

  // Where a smooth edge begins at that corner, two blends meet there only if one is made after the other.
  bool miss_themselves() const {
    return tried.told.code() == BL_MITRE_AWRY && may_cross_on_solid() && common_radius() &&
           come_back_to_their_corner(entities_);
  }
  run_record run_up_to_own_corner() {
    auto const fix_part = [this](BODY* body, ENTITY_LIST const& part) { fix_to_the_ends(body, part, may_reshape_); };
    return attempt([&] { blend_up_to_own_corner(body_, entities_, fix_part); });
  }

  // A sequence that has rolled on to another face may have no ridge with the next. And where equal ones cross on a
  // face, one may find no end by itself, as copies ask of it, but one at those that came before it.
  bool have_missed_mitres() const {
    bool const cross = tried.told.code() == BL_BLEND_FACES_INTSECT && crossing_sequences_may_end_each_other() &&
                       have_one_size(entities_) && meet_in_pairs(entities_);
    return meet_in_mitres() && !edges_mix_blends(entities_) &&
           (cross || can_be_divided_at_mitres(entities_, tried.told));
  }
  run_record run_sequences_in_turn() {
    return attempt([&] {
      check_outcome(fix_sequences_in_turn(entities_, tried.allowance, [&](ENTITY_LIST const& sequence) {
                      fix_marked(body_, sequence);
                    }).result);
    });
  }

  bool part_at_notches() const {
    int const code = tried.told.code();
    return mitres_may_be_ridges() && (code == BL_MITRE_AWRY || code == BL_UNFIN_SHEET) && is_solid_body(body_) &&
           std::ranges::none_of(entities_, find<ATTRIB_CONC_BLEND>) && meet_at_notches(entities_);
  }
  run_record run_up_to_notches_between() {
    auto const fix_part = [this](BODY* body, ENTITY_LIST const& part) { fix_to_the_ends(body, part, may_reshape_); };
    return attempt(
        [&] { open_necks_between(body_, entities_, [&] { blend_sequences_apart(body_, entities_, fix_part); }); });
  }

  // Where narrower ones go over into each other, these would leave a gap there.
  bool have_no_common_curve() const {
    return mitres_may_be_ridges() && is_solid_body(body_) && std::ranges::none_of(entities_, find<ATTRIB_CONC_BLEND>) &&
           qel::have_no_common_curve(entities_) &&
           !edges_with_narrow_blends(entities_, [&] { fix_marked(body_, entities_); });
  }
  run_record run_sequences_apart() {
    auto const fix_part = [this](BODY* body, ENTITY_LIST const& part) { fix_to_the_ends(body, part, may_reshape_); };
    return attempt([&] { blend_sequences_apart(body_, entities_, fix_part); });
  }

  // No order serves all four. Otherwise the blends would be refused, or the rim's would go round the first upright.
  bool go_round_a_wall() const {
    return may_reshape_ && rims_may_join_opposed_corners() && have_opposed_corners(entities_) && is_solid_body(body_);
  }
  run_record run_opposed_corners_apart() { return run_by(blend_opposed_corners_apart); }

  // Otherwise the ball would come to rest on the end of the floor, or the fillet would have no cap there.
  bool come_round_past_their_floor() const {
    return may_reshape_ && fillets_pass_the_end_of_their_floor() && pass_the_end_of_their_floor(entities_) &&
           is_solid_body(body_);
  }
  bool go_round_on_their_floor() const {
    return may_reshape_ && fillets_pass_the_end_of_their_floor() && go_round_wall_on_floor(entities_) &&
           is_solid_body(body_);
  }
  run_record run_on_longer_floors() { return run_by(blend_on_longer_floors); }

  // A hole whose rim is to be blended, too, is in the way of the other blends, and they leave no room for its own.
  bool go_round_holes() const {
    auto const is_rim = [](ENTITY const* entity) {
      return is_EDGE(entity) &&
             std::ranges::any_of(coedges_of(entity), [](COEDGE const* side) { return is_hole_loop(side->loop()); });
    };
    return mitres_may_be_ridges() && may_reshape_ && is_solid_body(body_) &&
           std::ranges::none_of(entities_, find<ATTRIB_CONC_BLEND>) && std::ranges::any_of(entities_, is_rim) &&
           are_plain_networks(entities_);
  }
  run_record run_networks_apart() { return run_by(blend_networks_apart, /*parts_may_reshape=*/true); }

  // These ask for nothing where no cut can be made.
  bool stop_at_edge_ends() const { return !squared_ends::in_force && have_stops_at_edge_ends(entities_); }
  run_record run_without_stops_at_edge_ends() {
    return attempt([&] {
      drop_stops_at_edge_ends(entities_);
      fix_to_the_ends(body_, entities_, may_reshape_);
    });
  }

  bool find_no_end() const {
    return !squared_ends::in_force && blends_may_stop_before_other_faces() && may_end_square(entities_);
  }
  bool come_to_borders_at_slant() const {
    return may_reshape_ && !squared_ends::in_force && blends_may_stop_before_other_faces() && is_solid_body(body_) &&
           comes_to_sloping_borders(entities_);
  }
  bool may_roll_on_at_slant() const { return come_to_borders_at_slant() && may_roll_on_past_borders(entities_); }
  run_record run_past_borders() { return run_by(blend_past_borders); }
  run_record run_up_to_borders() { return run_by(blend_up_to_borders); }

  // Where one of several blends that meet has no cap, it would have none alone, either, and that takes long.
  bool find_no_end_together() const {
    return tried.told.caps_missed && are_several() && are_all_in_touch(entities_) && find_no_end();
  }
  // One ball rolls on there by itself, but not where it meets other blends.
  bool may_fade_out() const {
    return !squared_ends::in_force && blends_may_stop_before_other_faces() && run_on_until_they_fade_out(entities_);
  }
  // A ball that rolls on past where the edge fades out might take away what lies beyond, such as an older fillet.
  bool may_fade_out_before_features() const { return has_removed_features_ && may_fade_out(); }
  bool may_fade_out_together() const { return find_no_end_together() && may_fade_out(); }
  // Where it fails, the square ends below are to have their turn.
  run_record run_until_they_fade_out() {
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    run_record const made = run_by(blend_until_they_fade_out);
    if (!made.result.ok()) retry_allowance::give_back_since(before);
    return made;
  }

  bool find_no_end_apart() const { return !find_no_end_together() && find_no_end(); }
  bool find_one_end_apart() const { return find_no_end_apart() && may_end_square_on_one_side(entities_); }
  run_record run_to_one_square_end() {
    squared_ends const stopped;
    return attempt([&] {
      end_square_between_opposite_blends(entities_);
      fix_to_the_ends(body_, entities_, may_reshape_);
    });
  }
  bool may_fade_out_at_one_end() const {
    return find_no_end_apart() && may_fade_out() && come_between_opposite_blends_twice(entities_);
  }
  run_record run_until_they_fade_out_at_one_end() {
    squared_ends const stopped;
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    run_record made;
    for (bool const at_second : {false, true}) {
      made = attempt([&] {
        end_square_at_one(entities_, at_second);
        blend_until_they_fade_out(
            body_, entities_, [&](BODY* body, ENTITY_LIST const& part) { fix_to_the_ends(body, part, may_reshape_); });
      });
      if (made.result.ok()) return made;
    }
    // Square ends on both sides are to have their turn.
    retry_allowance::give_back_since(before);
    return made;
  }
  run_record run_to_square_ends() {
    squared_ends const stopped;
    return attempt([&] {
      end_square(entities_);
      fix_to_the_ends(body_, entities_, may_reshape_);
    });
  }

  // Extended chamfers take long, and come to a tip only where they have found no cap.
  bool come_to_tips() const {
    return may_reshape_ && chamfers_pass_the_tip_of_their_land() && come_to_tips_of_lands(entities_) &&
           (tried.told.caps_missed || std::ranges::none_of(entities_, find_extended_chamfer)) && is_solid_body(body_);
  }
  run_record run_past_tips() {
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    run_record const made = run_by(blend_past_tips_of_lands);
    // The later ways are to get as far as without this one.
    if (!made.result.ok()) retry_allowance::give_back_since(before);
    return made;
  }

  bool have_inner_mitres() const {
    return may_reshape_ && mitres_may_run_over_several_faces() && meet_at_inner_corners(entities_) &&
           is_solid_body(body_);
  }
  run_record run_up_to_inner_corners() { return run_by(blend_up_to_inner_corners, /*parts_may_reshape=*/true); }

  bool meet_above_low_corners() const {
    return may_reshape_ && may_cross_on_solid() && qel::meet_above_low_corners(entities_);
  }
  run_record run_above_low_corners() { return run_by(blend_above_low_corners, /*parts_may_reshape=*/true); }

  bool find_no_end_at_rims() const {
    return may_reshape_ && slopes_cut_blends_off() && end_at_sloping_rims(entities_) && is_solid_body(body_);
  }
  run_record run_up_to_sloping_rims() { return run_by(blend_up_to_sloping_rims, /*parts_may_reshape=*/true); }

  bool come_to_no_wall() const {
    return may_reshape_ && blends_may_stop_before_other_faces() && is_solid_body(body_) && pass_next_walls(entities_);
  }
  run_record run_past_next_walls() { return run_by(blend_past_next_walls); }

  // The ball would go on along the foot of the wall.
  bool leave_a_side_no_land() const {
    return may_reshape_ && rounds_may_crowd_a_side() && both_kinds_meet() && crowd_a_side_at_its_wall(entities_) &&
           is_solid_body(body_);
  }
  run_record run_past_crowded_side() { return run_by(blend_past_crowded_side); }

  bool leave_a_hole_no_land() const {
    return may_reshape_ && mouths_may_be_rounded_in_turn() && come_to_round_of_other_mouth(entities_) &&
           is_solid_body(body_);
  }
  run_record run_up_to_other_mouth() { return run_by(round_up_to_other_mouth); }
  bool leave_a_hole_no_land_together() const {
    return may_reshape_ && mouths_may_be_rounded_in_turn() && use_up_hole_from_both_mouths(entities_) &&
           is_solid_body(body_);
  }
  run_record run_mouths_in_turn() { return run_by(round_mouths_in_turn, /*parts_may_reshape=*/true); }

  bool end_before_next_face() const {
    return may_reshape_ && rounds_may_end_beyond_their_wall() && is_solid_body(body_) &&
           come_to_near_end_walls(entities_);
  }
  run_record run_past_near_end_walls() { return run_by(blend_past_near_end_walls); }

  bool come_to_ends_of_floors() const {
    return may_reshape_ && blends_may_stop_before_other_faces() && is_solid_body(body_) &&
           come_to_ends_at_slant(entities_);
  }
  run_record run_past_ends_of_floors() { return run_by(blend_past_ends_of_floors); }

  // As a last way, that would serve wide blends only, and the volume would jump from the size on that needs it.
  bool come_to_slight_bends_first() const {
    return !squared_ends::in_force && blends_may_stop_before_other_faces() && come_to_slight_bends(entities_);
  }
  run_record run_up_to_slight_bends() {
    squared_ends const stopped;
    return attempt([&] {
      end_at_slight_bends(entities_);
      fix_to_the_ends(body_, entities_, may_reshape_);
    });
  }

  bool come_to_dents() const {
    // A part of a request would not know that the next edges are to be blended, too.
    return request_under_way::is_outermost() && blends_may_stop_before_other_faces() && qel::come_to_dents(entities_);
  }
  run_record run_up_to_dents() {
    squared_ends const stopped;
    return attempt([&] {
      end_at_dents(entities_);
      fix_to_the_ends(body_, entities_, may_reshape_);
    });
  }

  // The next ways would take each joint of the walls for a corner.
  bool need_tangent_walls() const { return walls_can_be_made_tangent() && qel::need_tangent_walls(entities_); }
  bool lie_on_almost_tangent_walls() const {
    return walls_can_be_made_tangent() && qel::lie_on_almost_tangent_walls(entities_);
  }
  run_record run_on_tangent_walls() {
    // That request has looked at what was made. A listed joint of the walls has no blend.
    retry_allowance::inheritance const rest(tried.allowance);
    return record_run([&] {
      blend_on_tangent_walls(body_, entities_, [&](ENTITY_LIST const& left) {
        tangent_walls_in_place const tangent;
        asked_blends::replacement const again(asked_);
        fix_to_the_ends(body_, left, may_reshape_);
      });
    });
  }

  bool walls_can_be_laid_flat() const { return may_reshape_ && walls_may_be_laid_flat() && is_solid_body(body_); }
  bool come_to_bends_of_flat_walls() const {
    // The parts of a request end where others go on.
    return walls_can_be_laid_flat() && (qel::come_to_bends_of_flat_walls(entities_) ||
                                        (request_under_way::is_outermost() && end_near_bends_of_flat_walls(entities_)));
  }
  bool lie_on_walls_all_but_flat() const {
    return walls_can_be_laid_flat() && qel::lie_on_walls_all_but_flat(entities_);
  }
  run_record run_on_flat_walls() {
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    run_record const made = attempt(
        [&] { blend_on_flat_walls(body_, entities_, [&] { fix_to_the_ends(body_, entities_, may_reshape_); }); });
    // The later ways are to get as far as without this one.
    if (!made.result.ok()) retry_allowance::give_back_since(before);
    return made;
  }

  // Where a wall bends by so little that the edge there counts as smooth, a blend cannot go on over that without a gap.
  bool lie_on_bent_walls() const { return may_reshape_ && walls_bend_slightly(entities_); }
  run_record run_with_bends_as_edges() {
    option_scope const exact(res_near_tangent, 0.0);
    return run_all();
  }

  // Where two blends end on one edge, hardly farther apart than the resolution, the Boolean may find them in one place
  // and stage one in two. Each fix then tries a coarser resolution.
  bool may_all_but_coincide() const {
    constexpr int undecided = -1;
    return may_reshape_ && are_several() && tried.told.code() == BOOL_INCONSISTENT_RELATIONS &&
           bl_tol_hot.count() == undecided && !remote_ints.on();
  }
  run_record run_coarsely() {
    option_scope const tolerant(bl_tol_hot, 1);
    return run_all();
  }

 private:
  static bool is_solid_body(BODY const* body) {
    return solids_blended_in_turn::contain(body) || qel::is_solid_body(body);
  }
  bool walls_can_be_made_tangent() const {
    return may_reshape_ && walls_may_be_made_tangent() && is_solid_body(body_) && !tangent_walls_in_place::any();
  }
  bool walls_can_be_joined() const { return !walls_joined::any() && !wall_joints_near(body_, entities_).edges.empty(); }

  bool all_are(edge_convexity_class convexity) const {
    return std::ranges::all_of(entities_, [&](ENTITY* entity) {
      EDGE* const edge = entity_cast<EDGE>(entity);
      return !edge || blend_edge_convexity(edge) == convexity;
    });
  }

  // Whether these are chamfers and constant rounds, and none a tenth as wide can be made either.
  bool narrow_blends_fail() const {
    for (ENTITY const* entity : entities_) {
      if (is_EDGE(entity) && !find<ATTRIB_CONST_CHAMFER>(entity) && !find<ATTRIB_CONST_ROUND>(entity) &&
          !find_extended_chamfer(entity))
        return false;
    }
    return !edges_with_narrow_blends(entities_, [&] { fix_marked(body_, entities_); });
  }

  bool can_be_made_alone(edge_convexity_class convexity) const {
    ENTITY_LIST alike;
    for (ENTITY* entity : entities_) {
      if (EDGE* const edge = entity_cast<EDGE>(entity); edge && blend_edge_convexity(edge) == convexity)
        alike.add(edge);
    }
    bool made = false;
    std::ignore = bulletin_block([&] {
      int stage = 0;
      fix_blends(alike, stage);
      made = true;
      bl_sys_error(BL_UNFIN_SHEET);  // to undo them
    });
    return made;
  }

  double greatest_size() const {
    double size = 0.0;
    for (ENTITY const* entity : entities_) {
      if (auto const* const blend = is_EDGE(entity) ? find<ATTRIB_FFBLEND>(entity) : nullptr)
        size = std::max({size, blend->blend_size(true), blend->blend_size(false)});
    }
    return size;
  }
  run_record run_past_low_steps(edge_pieces pieces) {
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    // That request has looked at what was made. Listed edges of a step have no blend.
    run_record const made = record_run([&] {
      blend_past_low_steps(body_, entities_, greatest_size(), pieces, [&](ENTITY_LIST const& left) {
        low_steps_settled const settled;
        asked_blends::replacement const again(asked_);
        fix_to_the_ends(body_, left, may_reshape_);
      });
    });
    // The later ways are to get as far as without this one.
    if (!made.result.ok()) retry_allowance::give_back_since(before);
    return made;
  }

  // With a function that has the parts made on bodies of its own.
  template <class Blend>
  run_record run_by(Blend blend, bool parts_may_reshape = false) const {
    auto const fix_part = [&](BODY* body, ENTITY_LIST const& part) { fix_to_the_ends(body, part, parts_may_reshape); };
    return attempt([&] { blend(body_, entities_, fix_part); });
  }

  run_record attempt(api_step fix) const {
    retry_allowance::inheritance const rest(tried.allowance);
    return asked_.make(fix);
  }
  bool has_smooth_edge() const {
    return std::ranges::any_of(
        entities_, [](ENTITY* entity) { return is_EDGE(entity) && bl_edge_mid_smooth(static_cast<EDGE*>(entity)); });
  }
  run_record run_all() const {
    return attempt([&] {
      // Some would be made with those of the other convexity, and the others would find rounds on the land.
      if (edges_mix_blends(entities_) && !crossing_on_lands(entities_).empty()) bl_sys_error(BL_BLEND_TOO_BIG);
      // Those of outlines that touch would be joined there, though they have no land between them.
      if (touch_each_other(entities_)) bl_sys_error(BOOL_INCONSISTENT_RELATIONS);
      fix_marked(body_, entities_);
      if (may_run_over_a_wall() && std::ranges::any_of(low_walls_, &low_wall::is_passed)) bl_sys_error(BL_UNFIN_SHEET);
    });
  }

  BODY* const body_;
  ENTITY_LIST const& entities_;
  bool const may_reshape_;  // Whether walls may be joined or extended while the blends are made.
  asked_blends const asked_{entities_};
  retry_allowance::cost const before_ = retry_allowance::spent_so_far();
  long const corners_refused_before_ = corners_may_change::times_refused();
  std::vector<low_wall> const low_walls_ = low_walls_ending(entities_);
  bool is_in_parts_ = false;
  std::optional<tunnels_kept> tunnels_stay_;
  ENTITY_LIST failed_apart_;
  bool failure_apart_is_final_ = true;
  bool has_removed_features_ = false;
  bool has_stopped_short_ = false;
  bool has_passed_low_steps_in_all_ways_ = false;
  std::vector<failed_way> failed_alike_;
};

constexpr way<marked_blends> ways_to_blend[] = {
    {"side by side", &marked_blends::lie_round_a_pad, &marked_blends::run_side_by_side},
    {"past low steps first", &marked_blends::come_to_low_steps_first, &marked_blends::run_past_low_steps},
    {"past slight steps first", &marked_blends::pass_slight_steps, &marked_blends::run_past_slight_steps},
    {"on flat walls first", &marked_blends::come_to_bends_of_flat_walls, &marked_blends::run_on_flat_walls},
    {"on whole walls first", &marked_blends::are_divided_by_joints, &marked_blends::run_on_whole_walls},
    {"past notches first", &marked_blends::may_fill_up_to_notched_edge, &marked_blends::run_past_notches},
    {"feet below slopes first", &marked_blends::have_feet_below_slopes, &marked_blends::run_foot_below_slope_first},
    {"past lugs first", &marked_blends::pass_thin_lugs, &marked_blends::run_past_notches_of_edges},
    {"past low holes first", &marked_blends::come_over_low_holes, &marked_blends::run_past_notches_of_edges},
    {"up to the wall first", &marked_blends::would_run_over_a_wall, &marked_blends::run_up_to_walls},
    {"up to the pier first", &marked_blends::would_fill_past_a_wall, &marked_blends::run_fill_up_to_walls},
    {"up to fillets first", &marked_blends::reach_smaller_fillets, &marked_blends::run_up_to_fillets},
    {"as rings", &marked_blends::are_wide_disc_rims, &marked_blends::run_as_rings},
    {"past discs first", &marked_blends::pass_behind_discs, &marked_blends::run_past_notches_of_edges},
    {"up to slight bends first", &marked_blends::come_to_slight_bends_first, &marked_blends::run_up_to_slight_bends},
    {"past holes in corners first", &marked_blends::part_in_holes, &marked_blends::run_before_drilling},
    {"above holes in corners first", &marked_blends::meet_above_holes, &marked_blends::run_above_holes},
    {"past bosses on corners first", &marked_blends::go_round_under_bosses, &marked_blends::run_before_building},
    {"past countersunk holes first", &marked_blends::come_over_sunk_holes, &marked_blends::run_before_drilling},
    {"over holes at stops first", &marked_blends::stop_at_holes, &marked_blends::run_over_holes},
    {"past slots first", &marked_blends::come_to_both_sides_of_slots, &marked_blends::run_past_recesses},
    {"past crowded sides first", &marked_blends::leave_a_side_no_land, &marked_blends::run_past_crowded_side},
    {"round a wall apart first", &marked_blends::go_round_a_wall, &marked_blends::run_opposed_corners_apart},
    {"on longer floors first", &marked_blends::come_round_past_their_floor, &marked_blends::run_on_longer_floors},
    {"past features on corners first", &marked_blends::pass_corner_features, &marked_blends::run_past_corner_features},
    {"below notched corners first", &marked_blends::meet_at_notched_corners, &marked_blends::run_below_notched_corners},
    {"round tight corners of low walls first", &marked_blends::go_round_tight_corners_of_low_walls,
     &marked_blends::run_round_tight_corners_of_low_walls},
    {"mouth by mouth first", &marked_blends::leave_a_hole_no_land_together, &marked_blends::run_mouths_in_turn},
    {"up to the round of the other mouth first", &marked_blends::leave_a_hole_no_land,
     &marked_blends::run_up_to_other_mouth},
    {"with older fillets that end in cusps first", &marked_blends::leave_nothing_at_cusps,
     &marked_blends::run_with_cusped_fillets},
    {"as asked", always, &marked_blends::run_as_asked, tells_its_error},
    {"past low steps", &marked_blends::come_to_low_steps, &marked_blends::run_past_low_steps_on_whole_edges},
    {"each by itself", &marked_blends::are_far_apart, &marked_blends::run_by_themselves},
    {"round tight corners of tangent walls", &marked_blends::need_tangent_walls, &marked_blends::run_on_tangent_walls},
    {"over holes that were filled", &marked_blends::have_filled_holes, &marked_blends::run_over_filled_holes},
    {"until they fade out, not past features", &marked_blends::may_fade_out_before_features,
     &marked_blends::run_until_they_fade_out},
    {"until they fade out, not in a notch", &marked_blends::have_stopped_short,
     &marked_blends::run_until_they_fade_out},
    {"in a notch", &marked_blends::have_stopped_short, &marked_blends::run_once_more, keeps_the_error, at_any_cost},
    {"with features removed", &marked_blends::have_removed_features, &marked_blends::run_again, keeps_the_error,
     at_any_cost},
    {"with balls in ridged corners", &marked_blends::have_balls_for_sheets, &marked_blends::run_with_balls_in_corners},
    {"with chamfers in tight ridges", &marked_blends::have_tight_ridges, &marked_blends::run_past_ridges},
    {"below notched ends of walls, in one piece", &marked_blends::were_parted_below_a_notch,
     &marked_blends::run_below_notched_ends},
    {"past holes, in one piece", &marked_blends::are_parted_by_holes, &marked_blends::run_past_recesses},
    {"straight on, in one piece", &marked_blends::were_parted_by_an_edge, &marked_blends::run_straight_on_in_one_piece},
    {"in one piece", &marked_blends::were_made_in_parts, &marked_blends::run_with_near_caps},
    {"in parts", &marked_blends::were_made_in_parts, &marked_blends::run_once_more, keeps_the_error, at_any_cost},
    {"on whole walls", &marked_blends::lie_near_joints, &marked_blends::run_on_whole_walls},
    {"up to sloping rims", &marked_blends::find_no_end_at_rims, &marked_blends::run_up_to_sloping_rims},
    {"with caps from close by", &marked_blends::were_cut_short, &marked_blends::run_with_near_caps},
    {"straight on, not along an edge", &marked_blends::have_followed_an_edge, &marked_blends::run_straight_on},
    {"with wider blends below", &marked_blends::have_hit_limits, &marked_blends::run_without_limits},
    {"with caps on the edges beside them", &marked_blends::have_caps_beside_edges,
     &marked_blends::run_with_caps_on_edges},
    {"past holes in corners", &marked_blends::mix_beside_holes, &marked_blends::run_before_drilling},
    {"past flush holes", &marked_blends::come_over_flush_holes, &marked_blends::run_before_drilling},
    {"past holes at stops", &marked_blends::stop_near_holes, &marked_blends::run_before_drilling},
    {"the other convexity first", &marked_blends::may_change_places, &marked_blends::run_other_convexity_first},
    {"with edges used up", &marked_blends::are_partly_without_place, &marked_blends::run_with_edges_used_up},
    {"past the tips of lands", &marked_blends::come_to_tips, &marked_blends::run_past_tips},
    {"up to inner corners", &marked_blends::have_inner_mitres, &marked_blends::run_up_to_inner_corners},
    {"above low corners", &marked_blends::meet_above_low_corners, &marked_blends::run_above_low_corners},
    {"past near walls at the ends", &marked_blends::end_before_next_face, &marked_blends::run_past_near_end_walls},
    {"round tight corners", &marked_blends::go_round_tight_corners, &marked_blends::run_round_tight_corners},
    {"all until they fade out", &marked_blends::may_fade_out_together, &marked_blends::run_until_they_fade_out},
    {"all to square ends", &marked_blends::find_no_end_together, &marked_blends::run_to_square_ends},
    {"with older faces apart", &marked_blends::have_joined_older_faces, &marked_blends::run_with_faces_apart},
    {"one after the other", &marked_blends::are_several, &marked_blends::run_in_turn},
    {"with older fillets that end in cusps", &marked_blends::come_to_cusps_of_fillets,
     &marked_blends::run_with_cusped_fillets, keeps_the_error, at_any_cost},
    {"the network that has failed", &marked_blends::has_network_failed_apart, &marked_blends::run_failed_network},
    {"past narrow lands first", &marked_blends::have_narrow_lands, &marked_blends::run_past_narrow_lands_first},
    {"odd edges first", &marked_blends::have_odd_edges, &marked_blends::run_odd_edges_first},
    {"corner by corner", &marked_blends::have_odd_corners, &marked_blends::run_corner_by_corner},
    {"corner by corner, as they lie", &marked_blends::may_begin_with_other_corners,
     &marked_blends::run_corners_as_they_lie},
    {"along steps first", &marked_blends::have_steps_without_land, &marked_blends::run_along_steps_first},
    {"with flat patches", &marked_blends::have_bulging_patches, &marked_blends::run_with_flat_patches},
    {"up to where they cross", &marked_blends::cross_at_their_ends, &marked_blends::run_up_to_crossings},
    {"with features away from the edge", &marked_blends::contradict_the_body, &marked_blends::run_with_remote_features,
     keeps_the_error, at_any_cost},
    {"into the bottom of a hole", &marked_blends::cut_into_a_hole, &marked_blends::run_into_holes},
    {"past recesses", &marked_blends::meet_recesses, &marked_blends::run_past_recesses},
    {"past whole ends", &marked_blends::outgrow_a_corner, &marked_blends::run_past_whole_ends},
    {"up to the wall at the end", &marked_blends::may_run_over_a_wall, &marked_blends::run_up_to_walls},
    {"past notches", &marked_blends::may_rest_on_notched_edge, &marked_blends::run_past_notches},
    {"over holes", &marked_blends::come_over_holes, &marked_blends::run_over_holes},
    {"past features on corners", &marked_blends::come_to_corner_features, &marked_blends::run_over_corner_features},
    {"below notched ends of walls", &marked_blends::end_at_notched_walls, &marked_blends::run_below_notched_ends},
    {"below notched corners", &marked_blends::may_meet_below_notches, &marked_blends::run_below_all_notches},
    {"with patches before holes", &marked_blends::have_patches_near_holes, &marked_blends::run_before_drilling},
    {"past notches in the edges", &marked_blends::go_past_notches_of_edges, &marked_blends::run_past_notches_of_edges},
    {"apart where outlines touch", &marked_blends::lie_on_touching_outlines,
     &marked_blends::run_touching_outlines_apart},
    {"with their mitres as ridges", &marked_blends::may_meet_in_ridges, &marked_blends::run_mitres_apart},
    {"round to their own corner", &marked_blends::miss_themselves, &marked_blends::run_up_to_own_corner},
    {"from one corner round to it", &marked_blends::cross_in_lone_corner, &marked_blends::run_from_lone_corner},
    {"apart from those at feet", &marked_blends::may_be_parted_from_feet, &marked_blends::run_apart_from_feet},
    {"up to the notches between them", &marked_blends::part_at_notches, &marked_blends::run_up_to_notches_between},
    {"apart in line", &marked_blends::have_no_common_curve, &marked_blends::run_sequences_apart},
    {"sequence by sequence", &marked_blends::have_missed_mitres, &marked_blends::run_sequences_in_turn},
    {"with mitres in round corners", &marked_blends::outgrow_the_land_in_corners,
     &marked_blends::run_with_sharp_corners},
    {"on longer floors", &marked_blends::go_round_on_their_floor, &marked_blends::run_on_longer_floors},
    {"past holes, in ridges", &marked_blends::go_round_holes, &marked_blends::run_networks_apart},
    {"without stops at the ends of edges", &marked_blends::stop_at_edge_ends,
     &marked_blends::run_without_stops_at_edge_ends},
    {"as a wedge", &marked_blends::take_a_plain_wedge, &marked_blends::run_as_wedge},
    {"on past where older blends begin", &marked_blends::may_roll_on_at_slant, &marked_blends::run_past_borders},
    {"up to where older blends begin", &marked_blends::come_to_borders_at_slant, &marked_blends::run_up_to_borders},
    {"until they fade out", &marked_blends::may_fade_out, &marked_blends::run_until_they_fade_out},
    {"to one square end", &marked_blends::find_one_end_apart, &marked_blends::run_to_one_square_end},
    {"until they fade out at one end", &marked_blends::may_fade_out_at_one_end,
     &marked_blends::run_until_they_fade_out_at_one_end},
    {"to square ends", &marked_blends::find_no_end_apart, &marked_blends::run_to_square_ends},
    {"past the next wall", &marked_blends::come_to_no_wall, &marked_blends::run_past_next_walls},
    {"past the ends of floors", &marked_blends::come_to_ends_of_floors, &marked_blends::run_past_ends_of_floors},
    {"up to fillets", &marked_blends::reach_any_fillets, &marked_blends::run_up_to_fillets},
    {"up to the ends of fillets", &marked_blends::have_rolled_on_past_fillets, &marked_blends::run_up_to_fillets_only},
    {"over slots", &marked_blends::come_over_slots, &marked_blends::run_over_slots},
    {"round angular corners", &marked_blends::outgrow_angular_corners, &marked_blends::run_round_angular_corners},
    {"on tangent walls", &marked_blends::lie_on_almost_tangent_walls, &marked_blends::run_on_tangent_walls},
    {"with slight bends as edges", &marked_blends::lie_on_bent_walls, &marked_blends::run_with_bends_as_edges},
    {"on flat walls", &marked_blends::lie_on_walls_all_but_flat, &marked_blends::run_on_flat_walls},
    {"up to dents", &marked_blends::come_to_dents, &marked_blends::run_up_to_dents},
    {"below the tops of arms", &marked_blends::end_beside_lower_arms, &marked_blends::run_below_arm_tops},
    {"uprights first", &marked_blends::have_short_uprights, &marked_blends::run_uprights_first},
    {"with corners of another shape", &marked_blends::would_change_corners, &marked_blends::run_with_changed_corners,
     keeps_the_error, at_any_cost},
    {"at a coarser resolution", &marked_blends::may_all_but_coincide, &marked_blends::run_coarsely},
};

void fix_to_the_ends(BODY* body, ENTITY_LIST const& entities, bool may_reshape) {
  request_under_way const level;
  marked_blends request(body, entities, may_reshape);
  check_outcome(try_ways(ways_to_blend, request));
}

void fix_to_the_ends_again(BODY* body, ENTITY_LIST const& entities, bool may_reshape,
                           std::vector<failed_way> const& known) {
  request_under_way const level;
  marked_blends request(body, entities, may_reshape);
  request.known = &known;
  check_outcome(try_ways(ways_to_blend, request));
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

// A vertex blend joins the blends of its edges. The retries would drop one that has none, and make the rest. Where
// there is no rest, an empty sheet tells.
void reject_vertices_without_blends(ENTITY_LIST const& entities) {
  auto const is_blended = [&](EDGE* edge) { return is_marked(edge) && entities.contains(edge); };
  if (std::ranges::none_of(entities, [](ENTITY* entity) { return !is_VERTEX(entity) && is_marked(entity); })) return;
  for (ENTITY* entity : entities) {
    VERTEX const* const vertex = is_marked(entity) ? entity_cast<VERTEX>(entity) : nullptr;
    if (vertex && std::ranges::none_of(edges_around(vertex), is_blended)) bl_sys_error(BL_VTX_EDGE_UNBL, vertex);
  }
}

// The journal sees the list as the patterns leave it.
void fix_in_one_body(ENTITY_LIST work, OrvoOptions* options) {
  BODY* const body = get_owning_body(work.first());
  suspended_patterns aside;
  bool const patterned = body && body->contains_pattern() && !is_BODY(work.first()) &&
                         pre_blend_pattern(body, work, aside.patterns, aside.seeds);

  if (journal_wanted(options)) J_api_fix_blends(work, options);

  if (std::ranges::none_of(work, is_marked)) sys_error(BL_EMPTY_SEQUENCE);
  reject_incomplete_marks(work);
  reject_vertices_without_blends(work);
  for (ENTITY* entity : work) {
    if (!is_marked(entity)) work.remove(entity);
  }
  bool const may_reshape = body && !patterned && walls_may_be_made_whole();
  auto const fix_plainly = [&] { fix_to_the_ends(body, in_fixing_order(body, work), may_reshape); };
  // The copies need the faces of their seed, so that these are only reshaped if there is no other way.
  auto const fix_seeds = [&] {
    outcome const made = bulletin_block(fix_plainly);
    if (made.ok()) return;
    bool const may_try = walls_may_be_made_whole() && is_solid_body(body);
    if (!may_try || !bulletin_block([&] { fix_to_the_ends(body, in_fixing_order(body, work), true); }).ok())
      check_outcome(made);
  };
  auto const fix = [&] { patterned ? fix_seeds() : fix_plainly(); };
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
