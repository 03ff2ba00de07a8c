#include "blnd/blend_api/src/ways_in_groups.hpp"

#include <algorithm>
#include <optional>
#include <vector>

#include "blnd/blend_api/edge_setters.hpp"
#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/mixed_convexity.hpp"
#include "blnd/blend_api/src/awaited_entity.hpp"
#include "blnd/blend_api/src/crowded_patches.hpp"
#include "blnd/blend_api/src/filled_holes.hpp"
#include "blnd/blend_api/src/later_holes.hpp"
#include "blnd/blend_api/src/marked_blends.hpp"
#include "blnd/blend_api/src/odd_edges.hpp"
#include "blnd/blend_api/src/patched_corners.hpp"
#include "blnd/blend_api/src/recessed_corners.hpp"
#include "blnd/blend_api/src/request_under_way.hpp"
#include "blnd/blend_api/src/turn_scopes.hpp"
#include "blnd/blend_api/src/ways_to_blend.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Two patches may have no room on the edge between them, or one of them none below a ball that rests on the far edge
// of a wall.
bool may_need_no_patches(marked_blends const& blends) {
  return blends.tried.told.code() != BL_BLEND_TOO_BIG && blends.may_reshape && convexities_keep_their_order() &&
         blends.lie_on_solid() && std::ranges::none_of(blends.entities, [](ENTITY* entity) {
           return is_VERTEX(entity) && is_set_back(static_cast<VERTEX const*>(entity));
         });
}

// A patch there and another one leave each other no room on the edge between them. They can be made apart later on.
bool has_room_only_apart(marked_blends const& blends, VERTEX const* corner) {
  if (!patches_may_be_made_apart() || blends.tried.told.code() != BL_BAD_VBL_BNDRY) return false;
  ENTITY_LIST joined = blends.entities;
  joined.add(whole_corners(blends.entities));
  return is_crowded_corner(corner, joined) && crowded_patches_apart::may_be_made();
}

// A patch between blends of one convexity is needed in any order, and so is a larger one. Only beside such has no
// other way parted the corners of three.
bool lacks_needed_patch(marked_blends const& blends) {
  blend_error_info const* const known = blend_error_of(blends.tried.told.result);
  VERTEX* const vertex = known ? entity_cast<VERTEX>(known->entity0()) : nullptr;
  if (!vertex || vertex->is_lost()) return false;
  ENTITY_LIST around;
  for (EDGE* edge : edges_around(vertex)) {
    if (blends.entities.contains(edge)) around.add(edge);
  }
  if (around.iteration_count() < 3 || has_room_only_apart(blends, vertex)) return false;
  std::optional<all_corners_parted> apart;
  if (have_larger_patches(blends.entities)) apart.emplace();
  return around.iteration_count() > 3 || !edges_mix_blends(around);
}

// What becomes of mitres: a later round goes on over them, or runs into the earlier one there. Or two earlier ones have
// met in the place of its edge, and it goes along the ridge.
enum class mitres_in_groups { are_passed, are_parted, are_rounded };

// Makes equal rounds group by group, along what the earlier ones have left of their edges.
class rounds_in_groups {
 public:
  rounds_in_groups(marked_blends const& blends, std::vector<ENTITY_LIST> const& ordered, mitres_in_groups mitres);
  void make();

 private:
  struct awaited_edge {
    awaited_entity edge;
    ENTITY_LIST faces;
    QELposition middle;
  };
  using edge_group = std::vector<awaited_edge>;
  struct remains {
    ENTITY_LIST edges, pieces;
    std::vector<ENTITY_LIST> replacements;  // of edges that are used up
  };

  void make(edge_group const& group);
  remains remains_of(edge_group const& group) const;
  void add_ends_on(ENTITY_LIST const& sides, ENTITY_LIST& ends) const;
  void add_ridge_near(QELposition const& place, ENTITY_LIST& ends) const;
  void mark(remains& left) const;

  marked_blends const& blends_;
  mitres_in_turn const mitres_;
  bool const rounds_ridges_;
  std::vector<edge_group> groups_;
  double radius_;
  ENTITY_LIST old_faces_, unlisted_;
};

rounds_in_groups::rounds_in_groups(marked_blends const& blends, std::vector<ENTITY_LIST> const& ordered,
                                   mitres_in_groups mitres)
    : blends_(blends),
      mitres_(mitres == mitres_in_groups::are_parted ? ordered : std::vector<ENTITY_LIST>()),
      rounds_ridges_(mitres == mitres_in_groups::are_rounded) {
  for (ENTITY_LIST const& group : ordered) {
    groups_.emplace_back();
    for (ENTITY* edge : group)
      groups_.back().push_back(
          {awaited_entity(edge), ENTITY_LIST(faces_of(edge)), edge_mid_pos(static_cast<EDGE*>(edge))});
  }
  ENTITY const* const first = *std::ranges::find_if(blends.entities, is_EDGE);
  // A caller's sizes are those of the placed body.
  radius_ = find<ATTRIB_CONST_ROUND>(first)->radius() * get_owner_transf(first).scaling();
}

void rounds_in_groups::make() {
  for (ENTITY* entity : blends_.entities) lose_attribs<ATTRIB_BLEND>(entity);
  old_faces_ = ENTITY_LIST(faces_of(blends_.body));
  for (EDGE* edge : edges_of(blends_.body)) {
    if (!blends_.entities.contains(edge)) unlisted_.add(edge);
  }
  for (edge_group const& group : groups_) {
    if (!group.empty()) make(group);
  }
  // Balls that are too big may have taken away all that they were to round.
  if (std::ranges::all_of(faces_of(blends_.body), [&](FACE const* face) { return old_faces_.contains(face); }))
    bl_sys_error(BL_BLEND_TOO_BIG);
}

void rounds_in_groups::make(edge_group const& group) {
  remains left = remains_of(group);
  if (left.edges.empty()) bl_sys_error(BL_UNFIN_SHEET);
  mark(left);
  // What has come in place of an upright edge may not stay sharp, though it also lies where two mitres were.
  for (ENTITY_LIST const& ends : left.replacements) {
    if (!ends.empty() && std::ranges::none_of(ends, [&](ENTITY const* end) { return left.edges.contains(end); }))
      bl_sys_error(BL_UNFIN_SHEET);
  }
  mark_blend_vertices(left.edges, left.edges);
  fix_in_any_way(blends_.body, left.edges, blends_.may_reshape);
}

// Over the ends of rounds that just meet, a chain goes on smoothly. Those of rounds that cross have a corner between
// them.
bool meet_in_corner(ENTITY_LIST const& ends) {
  return std::ranges::any_of(ends.array<EDGE>(), [&](EDGE* end) {
    return std::ranges::any_of(vertices_of(end), [&](VERTEX const* vertex) {
      auto const is_next = [&](EDGE* other) { return other != end && ends.contains(other); };
      return std::ranges::any_of(edges_around(vertex), is_next) &&
             !find_next_smooth_edge(end, /*at_end=*/vertex == end->end());
    });
  });
}

rounds_in_groups::remains rounds_in_groups::remains_of(edge_group const& group) const {
  remains left;
  for (auto const& [edge, faces, middle] : group) {
    // The rounds at both ends of another edge may meet. The chain goes on over them.
    if (edge.is_used_up()) {
      ENTITY_LIST& ends = left.replacements.emplace_back();
      add_ends_on(faces, ends);
      if (rounds_ridges_) add_ridge_near(middle, ends);
      // The blends of later groups would find no way on from there.
      if (&group != &groups_.back() && meet_in_corner(ends)) bl_sys_error(BL_UNFIN_SHEET);
      left.edges.add(ends);
    }
    left.edges.add(edge.pieces());
    left.pieces.add(edge.pieces());
  }
  return left;
}

// Where earlier rounds have used an edge up, their sharp ends on its faces have come in its place.
void rounds_in_groups::add_ends_on(ENTITY_LIST const& sides, ENTITY_LIST& ends) const {
  for (EDGE* edge : edges_of(blends_.body)) {
    std::vector<FACE*> const faces = faces_of(edge);
    auto const count_in = [&](ENTITY_LIST const& known) {
      return std::ranges::count_if(faces, [&](FACE* face) { return known.contains(face); });
    };
    if (faces.size() == 2 && !unlisted_.contains(edge) && !bl_edge_mid_smooth(edge) && count_in(sides) == 1 &&
        count_in(old_faces_) == 1)
      ends.add(edge);
  }
}

// Two earlier rounds have used an edge up, and meet in a ridge in its place.
void rounds_in_groups::add_ridge_near(QELposition const& place, ENTITY_LIST& ends) const {
  EDGE* nearest = nullptr;
  for (EDGE* edge : edges_of(blends_.body)) {
    std::vector<FACE*> const faces = faces_of(edge);
    if (faces.size() != 2 || bl_edge_mid_smooth(edge) ||
        std::ranges::any_of(faces, [&](FACE* face) { return old_faces_.contains(face); }))
      continue;
    if (!nearest || closest_point_on_edge(edge, place).distance < closest_point_on_edge(nearest, place).distance)
      nearest = edge;
  }
  if (nearest) ends.add(nearest);
}

void rounds_in_groups::mark(remains& left) const {
  ENTITY_LIST& edges = left.edges;
  check_outcome(api_set_const_rounds(edges, radius_));
  // A chain also goes on over edges that the earlier rounds have left.
  for (ENTITY* edge : ENTITY_LIST(edges)) propogate_round_attribute(static_cast<EDGE*>(edge), edges);
  for (ENTITY* edge : ENTITY_LIST(edges)) {
    if (!unlisted_.contains(edge) && (left.pieces.contains(edge) || !mitres_.has(static_cast<EDGE*>(edge)))) continue;
    lose_attribs<ATTRIB_BLEND>(edge);
    edges.remove(edge);
  }
}

run_record run_in_groups(marked_blends& blends, std::vector<ENTITY_LIST> (*order)(ENTITY_LIST const&),
                         mitres_in_groups mitres = mitres_in_groups::are_passed) {
  return run_free_of_charge(
      [&] { return blends.attempt([&] { rounds_in_groups(blends, order(blends.entities), mitres).make(); }); });
}

void blend_uprights_first(BODY* body, ENTITY_LIST const& entities) {
  marked_blends const parts(body, entities, /*walls_may_change=*/true, nullptr);
  std::vector<ENTITY_LIST> const groups = order_with_uprights_first(entities);
  if (groups.empty()) bl_sys_error(BL_UNFIN_SHEET);
  rounds_in_groups(parts, groups, mitres_in_groups::are_passed).make();
}

}  // namespace

bool have_odd_edges(marked_blends const& blends) {
  return may_need_no_patches(blends) && !order_without_patches(blends.entities).empty();
}

run_record run_odd_edges_first(marked_blends& blends) { return run_in_groups(blends, order_without_patches); }

bool have_odd_corners(marked_blends const& blends) {
  return may_need_no_patches(blends) && !lacks_needed_patch(blends) && !order_corner_by_corner(blends.entities).empty();
}

run_record run_corner_by_corner(marked_blends& blends) { return run_in_groups(blends, order_corner_by_corner); }

bool may_begin_with_other_corners(marked_blends const& blends) {
  auto const is_same = [](ENTITY_LIST const& one, ENTITY_LIST const& other) {
    return std::ranges::all_of(one, [&](ENTITY const* edge) { return other.contains(edge); });
  };
  return blends.tried.latest.code() != BL_BLEND_TOO_BIG && have_odd_corners(blends) &&
         !std::ranges::equal(order_corner_by_corner(blends.entities), order_corners_as_they_lie(blends.entities),
                             is_same);
}

run_record run_corners_as_they_lie(marked_blends& blends) { return run_in_groups(blends, order_corners_as_they_lie); }

bool have_steps_without_land(marked_blends const& blends) {
  return may_need_no_patches(blends) && !order_with_parted_mitres(blends.entities).empty();
}

run_record run_along_steps_first(marked_blends& blends) {
  return run_in_groups(blends, order_with_parted_mitres, mitres_in_groups::are_parted);
}

bool have_narrow_lands(marked_blends const& blends) {
  return may_need_no_patches(blends) && !order_past_narrow_lands(blends.entities).empty();
}

run_record run_past_narrow_lands_first(marked_blends& blends) { return run_in_groups(blends, order_past_narrow_lands); }

bool have_outgrown_edges(marked_blends const& blends) {
  return may_need_no_patches(blends) && !order_with_outgrown_edges_last(blends.entities).empty();
}

run_record run_outgrown_edges_last(marked_blends& blends) {
  return run_in_groups(blends, order_with_outgrown_edges_last, mitres_in_groups::are_rounded);
}

bool have_short_uprights(marked_blends const& blends) {
  return request_under_way::is_outermost() && !networks_in_another_order::any() &&
         !networks_failed_in_both_orders::any() && may_need_no_patches(blends) &&
         !order_with_uprights_first(blends.entities).empty();
}

// The ball in a corner may have its place above a hole, and would rest on the rim of that. But where a hole cuts an
// edge short, the blends may need it.
run_record run_uprights_first(marked_blends& blends) {
  if (drilled_holes_are_near(blends.entities)) {
    run_record const drilled_later = run_free_of_charge([&] {
      return blends.attempt([&] { blend_before_drilling(blends.body, blends.entities, blend_uprights_first); });
    });
    if (drilled_later.result.ok()) return drilled_later;
  }
  return run_in_groups(blends, order_with_uprights_first);
}

// So may a slot, as that of a clamp.
bool have_short_uprights_near_recesses(marked_blends const& blends) {
  return have_short_uprights(blends) && recesses_are_met(blends.entities, recess_widths::less_than_the_blend);
}

run_record run_uprights_first_past_recesses(marked_blends& blends) {
  return run_free_of_charge([&] {
    return blends.attempt([&] {
      blend_past_recesses(blends.body, blends.entities, recess_widths::less_than_the_blend, blend_uprights_first);
    });
  });
}

}  // namespace qel
