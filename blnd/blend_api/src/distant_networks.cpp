/*
 * Gives each blended edge a room, a distance from its curve within which its blend is taken to
 * stay, and files the boxes of these rooms in a tree. Networks whose rooms meet are crowded. The
 * rest, unless they need a fix of their own, go into one call of api_fix_blends, after which the
 * same rooms serve to check where new vertices have come to lie. An error on the way undoes the
 * fix, puts the earlier warnings back and gives an empty answer. The same test of rooms tells
 * whether two lists lie apart.
 */
#include "blnd/blend_api/src/distant_networks.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/fix_blends.hpp"
#include "blnd/blend_api/src/disc_rims.hpp"
#include "blnd/blend_api/src/later_holes.hpp"
#include "blnd/blend_api/src/notched_edges.hpp"
#include "blnd/blend_api/src/recessed_corners.hpp"
#include "blnd/blend_api/src/round_sequences.hpp"
#include "blnd/blend_api/src/square_ends.hpp"
#include "blnd/blend_api/src/touching_rims.hpp"
#include "blnd/blend_api/src/wall_joints.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/retry_allowance.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/box_tree.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_crossings.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// A blended edge with the room that its blend has to itself.
struct blended_edge {
  EDGE const* edge;
  int network;
  // Infinite where the reach is not known: the region is then everywhere, and any point has room.
  double room;
  CURVE const* path;  // outlives the edge
  QELinterval range;

  // Reads the edge itself, so it has to be called before the fix.
  QELbox region() const { return std::isfinite(room) ? enlarge_box(get_edge_box(edge), room) : QELbox::everywhere(); }
  // Called after the fix, when the edge may be gone, so it uses the path, the range and the room
  // alone.
  bool has_room_for(QELposition const& point) const {
    curve const& line = path->equation();
    // The foot may lie on the curve beyond an end of the edge. Clamped, it gives the distance from
    // that end.
    double const t = range.clamp(line.foot_param(point, range.mid_pt()));
    return distance(point, line.eval_position(t)) < room;
  }
};

// Where a ball fits nowhere, as round the end of a narrower round, this is how far it would reach between planes that
// meet as the faces do.
double reach_between_planes(EDGE const* edge) {
  auto const* const round = find<ATTRIB_CONST_ROUND>(edge);
  if (!round || !edge->coedge() || !edge->coedge()->partner()) return std::numeric_limits<double>::infinity();
  QELunit_vector const normal = coedge_mid_norm(edge->coedge());
  // With a radius of 2 and normals at 90 degrees this is 2 * tan(45) = 2, and with normals at 120
  // degrees about 3.46. The sharper the edge, the further the round reaches.
  return round->radius() * std::tan(0.5 * angle_between(normal, coedge_mid_norm(edge->coedge()->partner())));
}

// Unlimited reach crowds a network with all others, which is the cautious choice before a common
// fix.
enum class unknown_reaches { are_unlimited, are_as_between_planes };

class surroundings {
 public:
  explicit surroundings(std::vector<ENTITY_LIST> const& networks,
                        unknown_reaches unknown = unknown_reaches::are_unlimited)
      : unknown_(unknown) {
    for (int i = 0; i < std::ssize(networks); ++i) {
      double widest = 0.0;
      for (ENTITY const* entity : networks[i]) {
        EDGE const* const edge = entity_cast<EDGE>(entity);
        if (!edge) continue;
        add(edge, i, room_of(edge));
        // add() has just put this edge last. The widest room is kept for the carried edges, which
        // get it in place of one of their own.
        widest = std::max(widest, edges_.back().room);
      }
      add_carried(networks[i], i, widest);
    }
    // Built once all regions are in. Its indices are those of regions_ and edges_, which add()
    // fills in step.
    tree_ = box_tree(regions_);
  }

  // Answers a flag for each network, in the order of the constructor's list, so count must be the
  // number of networks there.
  std::vector<bool> crowded(std::size_t count) const {
    std::vector<bool> found(count);
    for (int i = 0; i < std::ssize(edges_); ++i) {
      for (int const j : tree_.overlapping(regions_[i])) {
        int const a = edges_[i].network, b = edges_[j].network;
        // Taking a pair just where a < b skips edges of one network and the second sight of the
        // same pair. The distance, which costs more, is measured last, and not at all if both are
        // known to be crowded.
        if (a >= b || (found[a] && found[b]) || are_apart(edges_[i], edges_[j])) continue;
        found[a] = found[b] = true;
      }
    }
    return found;
  }

  bool have_room_for(QELposition const& point) const {
    return std::ranges::any_of(tree_.overlapping(QELbox(point)), [&](int i) { return edges_[i].has_room_for(point); });
  }

 private:
  // A cap or a patch may reach further than the blend does beside its edge, and each has to look round for its own.
  static constexpr double elbow_room = 2.0;

  double room_of(EDGE const* edge) const {
    double const reach = reach_of_blend(edge);
    bool const is_known = std::isfinite(reach) || unknown_ == unknown_reaches::are_unlimited;
    return elbow_room * (is_known ? reach : reach_between_planes(edge));
  }

  void add(EDGE const* edge, int network, double room) {
    edges_.push_back({edge, network, room, edge->geometry(), edge->curve_range()});
    regions_.push_back(edges_.back().region());
  }

  // Round a corner of mixed convexity, a round may be carried on to edges that were not listed.
  void add_carried(ENTITY_LIST const& network, int index, double room) {
    ENTITY_LIST corners;
    edges_mix_blends(network, corners);
    for (VERTEX const* corner : corners.array<VERTEX>()) {
      for (EDGE const* edge : edges_around(corner)) {
        if (!network.contains(edge) && edge->geometry()) add(edge, index, room);
      }
    }
  }

  static bool are_apart(blended_edge const& first, blended_edge const& second) {
    double const gap = first.room + second.room;
    // With reaches of 3 and 2 the rooms are 6 and 4, so the edges must be more than 10 apart. No
    // distance is enough for an infinite room.
    return std::isfinite(gap) && plainly_further_apart(first.edge, second.edge, gap);
  }

  unknown_reaches const unknown_;
  std::vector<blended_edge> edges_;
  std::vector<QELbox> regions_;
  box_tree tree_;
};

// A fix for one network alone has its own ways with these.
bool needs_own_fix(ENTITY_LIST const& network) {
  return joints_meet(network) || edges_mix_blends(network) || may_be_divided(network) || end_at_thin_lugs(network) ||
         pass_over_low_holes(network) || reach_sunk_holes(network) || reach_beyond_slots(network) ||
         corners_lie_above_holes(network) || come_to_slight_bends(network) ||
         come_clear_of_discs(network, /*holes_are_kept=*/true) || pass_touching_rims(network);
}

// A fix may first close a sheet, or set the copies of a pattern aside, and that depends on all that it is to make.
bool are_in_plain_solids(std::vector<ENTITY_LIST> const& networks) {
  ENTITY_LIST bodies;
  for (ENTITY_LIST const& network : networks) bodies.add(get_owning_body(network.first()));
  return std::ranges::all_of(bodies.array<BODY>(),
                             [](BODY const* body) { return is_solid_body(body) && !body->contains_pattern(); });
}

// Whether a blend goes on along a smooth edge that was not listed.
bool run_on(ENTITY_LIST const& blended) {
  return std::ranges::any_of(blended, [&](ENTITY* entity) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    return edge && std::ranges::any_of(std::array{false, true}, [&](bool at_end) {
             EDGE const* const next = find_next_smooth_edge(edge, at_end);
             return next && !blended.contains(next);
           });
  });
}

}  // namespace

// Edges that a blend runs on to are not among the surroundings, so the rooms would tell too little
// there. Both lists are flagged together, and the first flag is enough.
bool lie_apart(ENTITY_LIST const& blended, ENTITY_LIST const& others) {
  return !others.empty() && !run_on(blended) && !run_on(others) &&
         !surroundings({blended, others}, unknown_reaches::are_as_between_planes).crowded(2).front();
}

ENTITY_LIST fix_distant_networks(std::vector<ENTITY_LIST> const& networks) {
  if (networks.size() < 2 || !distant_networks_share_a_fix() || !are_in_plain_solids(networks)) return {};
  // Holds all networks, also those left out below, and must be made while their edges are still as
  // they were.
  surroundings const around(networks);
  std::vector<bool> const crowded = around.crowded(networks.size());
  ENTITY_LIST past_notches;
  // Gathered from all networks before any is chosen, since a piece found for one may be listed in
  // another.
  for (ENTITY_LIST const& network : networks) past_notches.add(pieces_to_blend_past_notches(network));
  ENTITY_LIST distant;
  int count = 0;
  for (std::size_t i = 0; i < networks.size(); ++i) {
    bool const is_joined =
        std::ranges::any_of(networks[i], [&](ENTITY const* each) { return past_notches.contains(each); });
    if (crowded[i] || is_joined || needs_own_fix(networks[i])) continue;
    distant.add(networks[i]);
    ++count;
  }
  // Networks are counted here, not edges: a single one gains nothing from a common fix.
  if (count < 2) return {};

  std::vector<int> const warnings = get_warnings();
  retry_allowance::single_try attempt;
  outcome const result = bulletin_block([&] {
    check_outcome(api_fix_blends(distant));
    // A new warning counts as a failure. The error makes the block undo what the fix has done.
    if (get_warnings().size() != warnings.size()) bl_sys_error(BL_UNFIN_SHEET);
    for (ENTITY const* entity : entities_changed_in_board()) {
      auto const* const vertex = entity_cast<VERTEX>(entity);
      bool const made = vertex && vertex->bulletin_type() == CREATE_BULLETIN;
      // A new vertex outside every room shows that a blend has reached further than was reckoned,
      // so the networks may not have been apart after all.
      if (made && !around.have_room_for(vertex->position())) bl_sys_error(BL_UNFIN_SHEET);
    }
  });
  if (result.ok()) {
    attempt.keep();
    return distant;
  }
  // Undoing the block is not relied on for warnings: the list is cleared and those from before the
  // fix are given again in their order.
  init_warnings();
  std::ranges::for_each(warnings, sys_warning);
  return {};
}

}  // namespace qel
