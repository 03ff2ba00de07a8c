// The contact of a blend that rests on a vertex: where it passes one of the coedges that leave the vertex.
#pragma once

#include <memory>

#include "blnd/blend_util_geom/blend_int.hpp"

namespace qel {

class VERTEX;

class blend_int_vertex : public blend_int {
 public:
  blend_int_vertex(support_entity* support, bl_containment is_before, bl_containment is_after, double t,
                   ENTITY* coedge_met);
  std::unique_ptr<blend_int> copy() const override;

  // Written by the imprinting of the vertex.
  bl_containment just_before;
  bl_containment just_after;
  ENTITY* met;

  double param() const override { return param_; }
  void set_param(double t) override { param_ = t; }
  QELposition const& point() const override;
  bl_containment before() const override { return just_before; }
  bl_containment after() const override { return just_after; }
  bl_containment global_before() const override { return bl_cont_in; }
  bl_containment global_after() const override { return bl_cont_in; }
  bool boundary() const override { return false; }
  // A vertex has no coedge of its own to cap on.
  COEDGE* capping_coed(contact_side, opt_ref<double> = NULL_REF) const override { return nullptr; }
  COEDGE* sequence_coed(contact_side, opt_ref<double> = NULL_REF) const override { return nullptr; }
  void make_intercept(intercept&, blend_end, intercept_choice) override {}
  // Both raise BL_TRANS_COMPLEX_VERT when something other than a coedge is met.
  blend_transition intercepted(double size, opt_ref<ENTITY*> entity, opt_ref<bl_par_info> where) override;
  std::vector<bl_ent_list> get_transitions(contact_side side, blend_int* other, bool convex,
                                           bl_point_curve const* spine, surface const& blend_surface) override;
  void attach_touching_ints(COEDGE* sheet_coedge, bl_coedge_place place) override;
  void attach_spring_ints(COEDGE*, double, bool) override {}
  void attach_body_ints(COEDGE*, bl_coedge_place) override {}
  void attach_non_ints(COEDGE*, bl_coedge_place) override {}
  void full_size(SizeAccumulator& total, bool count_self = true) const override;

 private:
  VERTEX* vertex() const;
  COEDGE* coedge_met() const;

  double param_;
};

inline blend_int_vertex* as_vertex_contact(blend_int* contact) { return dynamic_cast<blend_int_vertex*>(contact); }

}  // namespace qel
