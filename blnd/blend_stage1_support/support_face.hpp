// A face on which a blend rests. Its contacts are all `blend_int_face`.
#pragma once

#include <memory>
#include <optional>

#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"

namespace qel {

class SVEC;

class support_face : public support_entity {
 public:
  support_face(ATTRIB_BLEND* att, FACE* face);
  ~support_face() override;

  // A bare face against which the caller has written edge-face records. `imprint` honours them, then loses the face.
  FACE* imprint_face = nullptr;
  // The blend surface is tangent to the face along the spring; set by entity-entity blends.
  bool tangent = false;

  // The part of the spring that is wanted, or empty for all of it. A straight spring is then imprinted, and limited,
  // only as far as it takes to meet the boundary: in a large face it may cross that many times further out.
  QELinterval wanted_stretch;
  // A place on the spring where the blend is wanted; without one, that is taken to be in the middle.
  std::optional<double> wanted_place;

  FACE* face() const;
  // The face's surface, with the face's normal; owned by the support, and valid until `clear_surface`.
  surface* sf();
  void clear_surface();
  point_face_containment in_face(SVEC* point) const;

  // Raises BL_CHG_PT_COMPLEX_FACE when crossings that fall together cannot be merged.
  void imprint() override;
  // For a spring that runs along the face's boundary, given the other support with its contacts made. On failure there
  // are no contacts.
  bool imprint_holdline(support_face* holdline);

  // A contact that is not listed yet.
  virtual std::unique_ptr<blend_int_face> new_blend_int(face_face_int const& crossing, COEDGE* coedge);

  std::unique_ptr<support_entity> copy() const override;
  blend_int* make_int(double t) override;
  QELbox get_box() const override;
  bl_par_info param(QELposition const& position, double t) override;
  FACE* lateral_face() const override { return face(); }
  surface* aux_sf() override;
  point_face_containment on_support(v_bl_contacts* slice, bool left) override;
  void attach_global_ints(COEDGE* sheet_coedge, VERTEX* sheet_vertex, FACE* sheet_face) override;
  void attach_non_ints(FACE* sheet_face) override;
  void full_size(SizeAccumulator& total, bool count_self = true) const override;

 private:
  std::unique_ptr<surface> surface_;
  std::unique_ptr<surface> aux_surface_;
  mutable bool box_refreshed_ = false;
};

// A face through which the blend passes.
class support_thru_face : public support_face {
 public:
  using support_face::new_blend_int;
  using support_face::support_face;

  std::unique_ptr<support_entity> copy() const override;
  virtual std::unique_ptr<blend_int_face> new_blend_int(face_face_int const& crossing);
};

// The crossing of a spring that lies on the boundary at the start vertex of the coedge.
face_face_int ffi_for_coed_start(COEDGE* coedge);
// Whether the contact lies at a vertex through which the blend's other spring passes too.
bool at_pointy_end(blend_int_face const* contact);
// Gives a spring that stays inside the face a contact at each end.
void wholly_in_or_out(support_face* support);

}  // namespace qel
