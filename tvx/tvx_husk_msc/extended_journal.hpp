// The journal entries of the extended interface. Those of radius objects bind vRadius, which the setters' name.
#pragma once

#include <span>

#include "kernel/base/opt_ref.hpp"
#include "kernel/model/journal.hpp"

namespace qel {

class BODY;
class CURVE;
class EDGE;
class ENTITY;
class FACE;
class bs3_curve_def;
class var_cross_section;
struct radius_end_slopes;

// This and the functions down to J_api_make_radius_param_rads_tan continue a record already begun
// and leave it open. They start none of their own.
void J_api_make_radius_constant(double radius, OrvoOptions* options);
void J_api_make_radius_fixed_width(double width, OrvoOptions* options);
void J_api_make_radius_two_ends(double start_radius, double end_radius, OrvoOptions* options);
// The offsets are grouped by side, start before end. All four are plain doubles, so the compiler
// will not notice a swap.
void J_api_make_radius_rnd_chamfer(double start_left_off, double end_left_off, double start_right_off,
                                   double end_right_off, OrvoOptions* options);
// Arguments are grouped by quantity here, but the entry lists them by end: both radii and the
// angle of the start, then those of the end.
void J_api_make_radius_rot_ellipse(double maj_start, double maj_end, double min_start, double min_end,
                                   double start_angle, double end_angle, bool ref_face_left, OrvoOptions* options);

// The lists are written one after the other as given, so the caller has to keep them in step.
void J_api_make_radius_param_rads(std::span<double const> params, std::span<double const> radii, OrvoOptions* options);
void J_api_make_radius_param_rads_tan(std::span<double const> params, std::span<double const> radii,
                                      radius_end_slopes const& slopes, OrvoOptions* options);
// Writes the call for the path, which is an edge or a curve.
void J_api_make_radius_pos_rads(ENTITY const* path, std::span<QELposition const> positions,
                                std::span<double const> radii, radius_end_slopes const& slopes, OrvoOptions* options);
void J_api_make_radius_spline_rad(bs3_curve_def const* points, OrvoOptions* options);
// Unlike the other radius entries, this one closes its record.
void J_api_make_radius_holdline(ENTITY const* holdline, OrvoOptions* options);

// Null arguments shorten the entry: without a calibration curve the start and end edge are dropped
// too, and without a side edge its tangent flag is.
void J_api_set_tvk_blends(ENTITY_LIST const& entities, var_cross_section const* section, CURVE const* calibration,
                          EDGE const* start_edge, EDGE const* end_edge, ENTITY const* first_side,
                          ENTITY const* second_side, bool first_tangent, bool second_tangent, double start_setback,
                          double end_setback, EDGE const* loft_edge, OrvoOptions* options);
void J_api_tvk_chamfer_edges(ENTITY_LIST const& edges, double left_range, double right_range, double left_range_end,
                             double right_range_end, double left_round_radius, double right_round_radius,
                             OrvoOptions* options);

void J_api_blend_holdline(ENTITY_LIST const& blend_entities, ENTITY_LIST const& holdline_entities, bool find_smooth_bl,
                          bool find_smooth_hl, OrvoOptions* options);
// Of the holdline entities the first is written. A convexity of 0 means not given, 1 is written as
// true and any other value as false.
void J_api_blend_holdline_face_face(FACE const* first, FACE const* second, ENTITY_LIST const& holdline_entities,
                                    bool find_smooth_hl, opt_ref<QELposition const> help_position, int convexity,
                                    OrvoOptions* options);
void J_api_blend_edges_pos_rad(ENTITY_LIST const& edges, std::span<QELposition const> positions,
                               std::span<double const> radii, radius_end_slopes const& slopes, OrvoOptions* options);
void J_api_tvk_vblend(EDGE const* edge, double radius1, double radius2, OrvoOptions* options);
// Writes the first edge of the list and leaves out the word 'single, which the overload for one
// edge adds.
void J_api_tvk_vblend(ENTITY_LIST const& edges, double radius1, double radius2, OrvoOptions* options);
// The record stays open for that of the imprint, which uses its tvkGraph.
void J_api_tvk_slice(BODY const* tool, BODY const* blank, OrvoOptions* options);
// The edges are recorded by their place among the edges of graph, so they must belong to it.
void J_api_tvk_imprint(BODY const* graph, ENTITY_LIST const& edges, OrvoOptions* options);
// Here the places are counted among the edges of body, and J_api_tvk_edge_project does the same
// for its edge.
void J_api_tvk_edge_offset(BODY const* body, double distance, ENTITY_LIST const& edges, OrvoOptions* options);
void J_api_tvk_edge_project(BODY const* body, EDGE const* edge, bool smooth, double distance, bool left,
                            QELvector const& direction, OrvoOptions* options);

}  // namespace qel
