// The contact of a blend that rests on a sharp edge: where its spring passes an end of that edge, or where the blend
// becomes tangent to one of the faces beside it.
#pragma once

#include <memory>
#include <optional>

#include "blnd/blend_util_geom/blend_int.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class EDGE;
class VERTEX;
class support_edge;

// Edges that leave a vertex are compared to this many of their tolerances.
inline constexpr double slack_of_tolerant_edge = 10.0;

// What the spring does on one side of the contact.
struct edge_containment {
  bl_containment local = bl_cont_unknown;  // Against the entity that is met.
  bl_containment global = bl_cont_in;      // Once all the support's contacts are taken together.
  double param = 0.0;                      // On the EDGE. The two sides differ only at the vertex of a closed one.
};

class blend_int_edge : public blend_int {
 public:
  blend_int_edge(support_entity* support, QELposition const& position, double t, ENTITY* entity_met,
                 edge_containment const& info_before, edge_containment const& info_after, bool caps_on_edge = false);
  std::unique_ptr<blend_int> copy() const override;

  // These are written by the imprinting of the edge.
  ENTITY* met;  // An end vertex of the edge, a coedge or edge that the blend is tangent to, or null.
  edge_containment just_before;
  edge_containment just_after;
  bool caps_inside;  // On the interior coedge itself, from which the blend may also go on along the edge.
  bool split_pt = false;

  VERTEX* vertex_met() const;
  // The coedge on the blend's side; null when the blend does not run along the edge.
  COEDGE* interior_coed() const;
  // Whether a blend of that size rolls smoothly over the end vertex, and onto which coedge.
  bool smooth(double size, opt_ref<COEDGE*> found, double tol) const;
  // The same, worked out once: the first size asked for decides.
  bool smooth(double size, opt_ref<COEDGE*> found = NULL_REF);

  double param() const override { return param_; }
  void set_param(double t) override { param_ = t; }
  QELposition const& point() const override { return point_; }
  bl_containment before() const override { return just_before.local; }
  bl_containment after() const override { return just_after.local; }
  bl_containment global_before() const override { return just_before.global; }
  bl_containment global_after() const override { return just_after.global; }
  bool boundary() const override { return vertex_met() != nullptr; }
  bool is_split_pt() const override { return split_pt; }
  COEDGE* capping_coed(contact_side side, opt_ref<double> t = NULL_REF) const override;
  COEDGE* sequence_coed(contact_side side, opt_ref<double> t = NULL_REF) const override;
  void make_intercept(intercept& result, blend_end end, intercept_choice choice) override;
  blend_transition intercepted(double size, opt_ref<ENTITY*> entity, opt_ref<bl_par_info> where) override;
  std::vector<bl_ent_list> get_transitions(contact_side side, blend_int* other, bool convex,
                                           bl_point_curve const* spine, surface const& blend_surface) override;
  void attach_touching_ints(COEDGE* sheet_coedge, bl_coedge_place place) override;
  void attach_spring_ints(COEDGE* sheet_coedge, double t, bool coincident_only) override;
  void attach_body_ints(COEDGE* sheet_coedge, bl_coedge_place place) override;
  void attach_non_ints(COEDGE* sheet_coedge, bl_coedge_place place) override;
  void full_size(SizeAccumulator& total, bool count_self = true) const override;

 private:
  support_edge const& edge_support() const;
  EDGE* supported_edge() const;
  bool runs_along_edge() const;
  // One coedge leaving the vertex for each face round it, beginning beside the support edge.
  std::vector<COEDGE*> coedges_round(VERTEX const* vertex) const;
  COEDGE* coedge_of_face_met() const;
  std::vector<bl_ent_list> options_beside_edge(bl_point_curve const* spine, surface const& blend_surface);
  blend_transition stay_on_support(blend_transition transition, opt_ref<ENTITY*> entity, opt_ref<bl_par_info> where);

  QELposition point_;
  double param_;
  std::optional<bool> smooth_;
  COEDGE* smooth_coedge_ = nullptr;
};

inline blend_int_edge* as_edge_contact(blend_int* contact) { return dynamic_cast<blend_int_edge*>(contact); }
inline blend_int_edge const* as_edge_contact(blend_int const* contact) {
  return dynamic_cast<blend_int_edge const*>(contact);
}

}  // namespace qel
