// Small questions about the edges and vertices round a blend.
#pragma once

#include <numbers>

#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_convexity.hpp"

namespace qel {

// Walls that bend by less than this where they are joined may stand for tangent ones, as at an arc of radius 1 whose
// coordinates have two decimals.
inline constexpr double most_bend_of_joint = 2.0 * std::numbers::pi / 180.0;

// Whether the faces are tangent there.
bool bl_edge_param_smooth(EDGE* edge, double t, opt_ref<bl_ed_convexity> convexity = NULL_REF);
bool bl_edge_start_smooth(EDGE* edge, opt_ref<bl_ed_convexity> convexity = NULL_REF);
bool bl_edge_mid_smooth(EDGE* edge, opt_ref<bl_ed_convexity> convexity = NULL_REF);
bool bl_edge_end_smooth(EDGE* edge, opt_ref<bl_ed_convexity> convexity = NULL_REF);

// Whether the edges at the vertex that have a convexity are all convex or all concave. Raises BL_NON_MAN_EDVERT.
bool vertex_univex(VERTEX* vertex, opt_ref<bl_ed_convexity> convexity = NULL_REF);
// Whether two neighbouring edges leave the vertex in the same direction.
bool vertex_cuspate(VERTEX* vertex);
// The same, at a vertex of three edges only.
bool cuspate(VERTEX* vertex);

// Allows the angle by which a curve of that curvature turns while it stays within QELresabs of its tangent.
bool same_dir(QELunit_vector const& a, QELunit_vector const& b, double curvature);
// Whether `second` starts in the direction in which `first` ends.
bool same_dir(COEDGE* first, COEDGE* second);

// An edge with both ends at the vertex may count once or twice.
int num_edges_at_vertex(VERTEX* vertex);
// Answers the length of the list. Raises BL_NON_MAN_EDVERT for a vertex without an edge.
int gather_edges_at_vertex(VERTEX* vertex, ENTITY_LIST& edges, bool& non_manifold, bool& sheet_edge);
// Whether the vertex is on the open boundary of a sheet.
bool sheet_v(VERTEX* vertex);

// Whether the faces are tangent at the middle of the coedge, and at its start.
bool smooth(COEDGE const* coedge);
bool start_smooth(COEDGE const* coedge);
// Those that are smooth at their middles, and the first of them. Raises BL_NON_MAN_EDVERT.
int num_smooth_edges_at_vertex(VERTEX* vertex, opt_ref<EDGE*> first = NULL_REF);
// Whether every edge is smooth where it meets the vertex.
bool vertex_smooth(VERTEX* vertex);

// The edge that goes on from this one at the vertex where only edges that part nothing divide the two. Null if they are
// two edges in their own right, or there is none.
EDGE* rest_of_divided_edge(EDGE const* edge, VERTEX const* vertex);

// The convexity at the middle of the edge, as a set of `cvty` bits.
int cap_edge_convexity(EDGE* edge);

enum edge_convexity_class {
  other_edge_class = 0,
  convex_edge_class = 1,
  concave_edge_class = 2,
  smooth_edge_class = 3
};

// The convexity at the middle of the edge; convex and concave include their cusps.
edge_convexity_class blend_edge_convexity(EDGE const* edge);

// The edge's coedge in a cone with its tip at the vertex, if the ball of a blend along the edge lies outside that cone.
// It goes round the tip then, to the next edge there. Null otherwise.
COEDGE* coedge_leading_round_tip(EDGE const* edge, VERTEX const* vertex);

}  // namespace qel
