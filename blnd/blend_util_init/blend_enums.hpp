// The enumerations that blend requests are made of. Their numbers, and the words of their tables, are in save files.
#pragma once

#include "kernel/base/enum_table.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/topology/edge_convexity.hpp"

namespace qel {

// A blend's supports are numbered as its sides are.
inline constexpr int left_support_index = 0;
inline constexpr int right_support_index = 1;

enum blend_status { bl_stat_unset = 0, bl_stat_agree = 1, bl_stat_disagree = 2 };

// What a blend does where it runs off its support.
enum blend_how : int { bl_how_default = 0, bl_how_cap = 1, bl_how_roll_on = 2, bl_how_error = 3 };

enum bl_end_condition {
  bl_end_unset = 0,
  bl_end_closed = 1,
  bl_end_vertex_blend = 2,
  bl_end_mitred = 3,
  bl_end_open = 4,
  bl_end_unknown = 6
};

enum bl_continuity : int {
  unset_continuity = 0,
  position_continuous = 1,
  slope_continuous = 2,
  curvature_continuous = 3
};

// How stage one is to treat a blended vertex.
enum bl_v_property : int {
  bl_v_unset = 0,
  bl_v_bi_blend = 1,
  bl_v_cusp = 2,
  bl_v_blend = 3,
  bl_v_cap = 4,
  bl_v_roll_on = 5,
  bl_v_runout = 6
};

enum bl_v_auto_property { bl_v_auto_unset = 0, bl_v_auto_linear = 1 };

// The convexity of an entity-entity blend, which has no edge to take it from.
enum bl_convexity : int { bl_convexity_unknown = 0, bl_convex = 1, bl_concave = 2 };

constexpr bool is_convex_kind(bl_ed_convexity kind) {
  return kind == bl_ed_convex || kind == bl_ed_convex_smooth || kind == bl_ed_convex_cusp;
}
constexpr bool is_concave_kind(bl_ed_convexity kind) {
  return kind == bl_ed_concave || kind == bl_ed_concave_smooth || kind == bl_ed_concave_cusp;
}

extern enum_table const bl_status_map;
extern enum_table const bl_cvxty_map;
extern enum_table const bl_how_map;
extern enum_table const bl_end_condit_map;
extern enum_table const continuity_map;
extern enum_table const bl_v_prop_map;
extern enum_table const bl_v_auto_map;
extern enum_table const convexity_map;

}  // namespace qel
