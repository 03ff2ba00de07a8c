// The contact of a spring with the boundary of its support face, or a mere mark along the spring (a dummy).
//
// Everything is answered from the kernel's crossing record, which the contact holds by value.
#pragma once

#include <memory>

#include "blnd/blend_util_geom/blend_int.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/boolean/face_face_int.hpp"

namespace qel {

class FACE;
class transition_evaluator;

class blend_int_face : public blend_int {
 public:
  // Copies the record, without its links. The coedge may be null.
  blend_int_face(support_entity* support, face_face_int const& crossing, COEDGE* coedge);
  std::unique_ptr<blend_int> copy() const override;

  face_face_int& ffi() { return ffi_; }
  face_face_int const& ffi() const { return ffi_; }
  COEDGE* coedge() const { return coedge_; }
  // The coedge of the support on that side; null off the boundary.
  coedge_place beside(contact_side side) const { return side == leaving_side ? ffi_.on_leaving() : ffi_.on_entering(); }

  // Whether the blend goes on smoothly across the boundary on that side, and onto which face. The normals may differ by
  // `tol` (-1 for none), or by what would move a point `dist` away, or at `ref`, by less than QELresabs. The answer is
  // kept, and given again for the same `tol` whatever the other arguments.
  bool smooth(contact_side side, double tol, double dist, opt_ref<QELposition const> ref = NULL_REF,
              opt_ref<ENTITY*> face = NULL_REF);

  double param() const override;
  void set_param(double t) override;
  QELposition const& point() const override;
  bl_containment before() const override;
  bl_containment after() const override;
  bl_containment global_before() const override { return before(); }
  bl_containment global_after() const override { return after(); }
  bl_containment interior_before() const override;
  bl_containment interior_after() const override;
  bool boundary() const override;
  bool interior_boundary() const override;
  bool at_seam() const override;
  bool at_scar() const override;
  ENTITY* tolerant() const override;
  COEDGE* capping_coed(contact_side side, opt_ref<double> t = NULL_REF) const override;
  COEDGE* sequence_coed(contact_side side, opt_ref<double> t = NULL_REF) const override;
  void make_intercept(intercept& result, blend_end end, intercept_choice choice) override;
  // Raises BL_TRANS_COMPLEX_FACE.
  blend_transition intercepted(double size, opt_ref<ENTITY*> entity, opt_ref<bl_par_info> where) override;
  std::vector<bl_ent_list> get_transitions(contact_side side, blend_int* other, bool convex,
                                           bl_point_curve const* spine, surface const& blend_surface) override;
  void attach_touching_ints(COEDGE* sheet_coedge, bl_coedge_place place) override;
  void attach_spring_ints(COEDGE* sheet_coedge, double t, bool coincident_only) override;
  void attach_body_ints(COEDGE* sheet_coedge, bl_coedge_place place) override;
  void attach_non_ints(COEDGE* sheet_coedge, bl_coedge_place place) override;
  void full_size(SizeAccumulator& total, bool count_self = true) const override;

 protected:
  // Reports that the blend stays on its support, and answers `transition`.
  blend_transition stay_on_support(blend_transition transition, opt_ref<ENTITY*> entity, opt_ref<bl_par_info> where);

 private:
  struct continuation {
    bool smooth = false;
    ENTITY* face = nullptr;
    bl_sided_par_pos uv;
    double tolerance = -1.0;
  };

  continuation find_continuation(contact_side side, double tol, double dist, opt_ref<QELposition const> ref);
  // At a vertex, where the spring may pass the face across the edge by.
  continuation face_ahead_or(continuation const& across, transition_evaluator const& evaluator) const;
  QELunit_vector heading_off_support() const;

  face_face_int ffi_;
  clone_ptr<continuation const> continuation_;
  COEDGE* coedge_;
};

// The contact of a blend that passes through the face.
class blend_int_thru_f : public blend_int_face {
 public:
  blend_int_thru_f(support_entity* support, face_face_int const& crossing)
      : blend_int_face(support, crossing, nullptr) {}
  std::unique_ptr<blend_int> copy() const override;
  blend_transition intercepted(double size, opt_ref<ENTITY*> entity, opt_ref<bl_par_info> where) override;
};

// Null for null, and for a contact of another kind.
inline blend_int_face* as_face_contact(blend_int* contact) { return dynamic_cast<blend_int_face*>(contact); }
inline blend_int_face const* as_face_contact(blend_int const* contact) {
  return dynamic_cast<blend_int_face const*>(contact);
}

bool at_vertex(blend_int_face const* contact);
// Off the boundary, or within a stretch where the spring runs along one edge.
bool is_dummy(blend_int_face const* contact);

}  // namespace qel
