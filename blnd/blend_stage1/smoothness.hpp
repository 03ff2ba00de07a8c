// Small questions about the edges and vertices round a blend.
#pragma once

#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/topology/edge_convexity.hpp"

namespace qel {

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
// On the open boundary of a sheet.
bool sheet_v(VERTEX* vertex);

// The entity's first blend attribute, if that is an edge or vertex blend in `atts` (any, without a list) or a
// concurrent blend.
ATTRIB_BLEND* blended_in_list(ENTITY const* entity, opt_ref<ENTITY_LIST const> atts = NULL_REF);
void delete_blends(ENTITY_LIST const& entities);
// Of the faces in the list.
void delete_exp_blends(ENTITY_LIST const& entities);

// Whether any edge of the sequence has a variable-radius blend.
bool var_blend_sequence(blend_seq const* seq, opt_ref<bool> none_variable = NULL_REF,
                        opt_ref<bool> all_variable = NULL_REF);

class bl_search_var_blend : public blend_sequence_visitor {
 public:
  // Without `full_answer` the walk stops at the first variable blend.
  explicit bl_search_var_blend(bool full_answer) : full_answer_(full_answer) {}
  bool visit_blend_edge(blend_edge const* edge) override;

  bool none_variable = true;
  bool all_variable = true;

 private:
  bool full_answer_;
};

}  // namespace qel
