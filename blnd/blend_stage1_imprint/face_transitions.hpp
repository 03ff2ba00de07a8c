// Whether a neighbouring face continues the support face smoothly at a contact.
#pragma once

#include <optional>

#include "blnd/blend_stage1_imprint/face_contact.hpp"

namespace qel {

class transition_evaluator {
 public:
  // The arguments are those of `blend_int_face::smooth`.
  transition_evaluator(blend_int_face const* contact, contact_side side, double tol, double dist,
                       opt_ref<QELposition const> ref);

  // Whether the support goes on smoothly in the coedge's face, at parameter t of its EDGE. `uv` receives the point's
  // place on that face.
  bool smooth(COEDGE* coedge, double t, bl_sided_par_pos& uv) const;
  // The normal of the support face; absent when it could not be found, and then nothing is smooth.
  std::optional<QELvector> const& normal() const { return normal_; }

 private:
  double tolerance_;
  blend_int_face const* contact_;
  std::optional<QELvector> normal_;
  std::optional<QELposition> reference_;
  double distance_;
};

}  // namespace qel
