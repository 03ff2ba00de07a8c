// The two groups of blends that are made one after the other where convex and concave ones meet.
//
// The mix group is made first. The base group is then carried over the new faces, and made with all the rest. The
// groups are marks on the edges, so that they follow every split.
#pragma once

#include <string_view>

#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

inline constexpr std::string_view to_be_made = "BLENDENT";
inline constexpr std::string_view mix_group = "BLENDENT_MIX";
inline constexpr std::string_view base_group = "BLENDENT_BASE";
inline constexpr std::string_view was_convex = "BLENDENT_CONVEX";
inline constexpr std::string_view was_concave = "BLENDENT_CONCAVE";
inline constexpr std::string_view to_stay_sharp = "BLENDENT_NOT";
inline constexpr std::string_view carried_over = "BLENDENT_OVER";

bool has_mark(ENTITY const* entity, std::string_view name);
ENTITY_LIST marked_edges(ENTITY const* owner, std::string_view name);

// Refuses to put an edge into both groups.
bool add_group_mark(ENTITY* entity, std::string_view name);
bool add_group_mark(ENTITY_LIST const& entities, std::string_view name);
void remove_group_marks(ENTITY_LIST const& owners);

bool have_common(ENTITY_LIST const& a, ENTITY_LIST const& b);

inline bool is_convex(EDGE const* edge) { return blend_edge_convexity(edge) == convex_edge_class; }
inline bool is_sharp(edge_convexity_class kind) { return kind == convex_edge_class || kind == concave_edge_class; }

}  // namespace qel
