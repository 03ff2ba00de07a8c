/*
 * Pairs the enumerators of blending with texts, one array for each enumeration, and wraps each
 * array in an enum_table that other files can use. The arrays themselves are private to this file,
 * and the maps at the end follow in the same order. A new enumerator needs a row before the
 * closing enum_table_end; no count has to be changed, since each array takes its length from its
 * rows.
 */
#include "blnd/blend_util_init/blend_enums.hpp"

namespace qel {

namespace {

constexpr enum_entry status_entries[] = {{bl_stat_unset, "bl_stat_unset"},
                                         {bl_stat_agree, "bl_stat_agree"},
                                         {bl_stat_disagree, "bl_stat_disagree"},
                                         enum_table_end};

// These texts drop the prefix bl_ed_, while other tables keep the whole enumerator: bl_ed_convex
// is "convex" here, but bl_end_open stays "bl_end_open". So no single rule leads from an
// enumerator to its text.
constexpr enum_entry edge_convexity_entries[] = {{bl_ed_undefined, "undefined"},
                                                 {bl_ed_convex, "convex"},
                                                 {bl_ed_concave, "concave"},
                                                 {bl_ed_convex_smooth, "convex_smooth"},
                                                 {bl_ed_concave_smooth, "concave_smooth"},
                                                 {bl_ed_smooth, "smooth"},
                                                 {bl_ed_convex_cusp, "convex_cusp"},
                                                 {bl_ed_concave_cusp, "concave_cusp"},
                                                 {bl_ed_cusp, "cusp"},
                                                 enum_table_end};

// The prefix is dropped here, but kept for the vertex properties bl_v_cap and bl_v_roll_on, so the
// two tables have no text in common.
constexpr enum_entry how_entries[] = {{bl_how_default, "default"},
                                      {bl_how_cap, "cap"},
                                      {bl_how_roll_on, "roll_on"},
                                      {bl_how_error, "error"},
                                      enum_table_end};

constexpr enum_entry end_condition_entries[] = {{bl_end_unset, "bl_end_unset"},
                                                {bl_end_closed, "bl_end_closed"},
                                                {bl_end_vertex_blend, "bl_end_vertex_blend"},
                                                {bl_end_mitred, "bl_end_mitred"},
                                                {bl_end_open, "bl_end_open"},
                                                {bl_end_unknown, "bl_end_unknown"},
                                                enum_table_end};

constexpr enum_entry continuity_entries[] = {{unset_continuity, "unset_continuity"},
                                             {position_continuous, "position_continuous"},
                                             {slope_continuous, "slope_continuous"},
                                             {curvature_continuous, "curvature_continuous"},
                                             enum_table_end};

constexpr enum_entry vertex_property_entries[] = {{bl_v_unset, "bl_v_unset"},   {bl_v_bi_blend, "bl_v_bi_blend"},
                                                  {bl_v_cusp, "bl_v_cusp"},     {bl_v_blend, "bl_v_blend"},
                                                  {bl_v_cap, "bl_v_cap"},       {bl_v_roll_on, "bl_v_roll_on"},
                                                  {bl_v_runout, "bl_v_runout"}, enum_table_end};

constexpr enum_entry auto_property_entries[] = {
    {bl_v_auto_unset, "bl_v_auto_unset"}, {bl_v_auto_linear, "bl_v_auto_linear"}, enum_table_end};

// The texts "convex" and "concave" also occur in edge_convexity_entries, where they stand for
// bl_ed_convex and bl_ed_concave. The text alone does not tell which enumeration is meant, so the
// map has to be chosen by the type of the value.
constexpr enum_entry convexity_entries[] = {
    {bl_convexity_unknown, "unknown"}, {bl_convex, "convex"}, {bl_concave, "concave"}, enum_table_end};

}  // namespace

// With constinit, the build fails if a map cannot be set up at compile time. Static objects in
// other files may therefore use these maps in their own initialisers, in whatever order those run.
constinit enum_table const bl_status_map(status_entries);
constinit enum_table const bl_cvxty_map(edge_convexity_entries);
constinit enum_table const bl_how_map(how_entries);
constinit enum_table const bl_end_condit_map(end_condition_entries);
constinit enum_table const continuity_map(continuity_entries);
constinit enum_table const bl_v_prop_map(vertex_property_entries);
constinit enum_table const bl_v_auto_map(auto_property_entries);
constinit enum_table const convexity_map(convexity_entries);

}  // namespace qel
