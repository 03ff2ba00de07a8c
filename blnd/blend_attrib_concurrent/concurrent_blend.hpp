// ATTRIB_CONC_BLEND: a round, chamfer or vertex blend whose faces are made by marching cross-sections over its
// supports.
//
// Concurrent blends are not built yet. The class is here for the stages that must treat one specially; making or
// restoring one raises BASE_NOT_IMPLEMENTED, so none can be met.
#pragma once

#include "blnd/blend_attrib/face_face_blend.hpp"

namespace qel {

class ATTRIB_CONC_BLEND : public ATTRIB_BLEND {
  QEL_ENTITY_CLASS(ATTRIB_CONC_BLEND, ATTRIB_BLEND, "concurrent_blend");

 public:
  explicit ATTRIB_CONC_BLEND(ENTITY* owner = nullptr);

  // The left support is the first.
  int n_supports() const;
  support_entity* support(int index) const;
  bool convex() const;
  bool is_chamfer() const;
  bool is_zero() const;
  double blend_size(bool at_start) const;
  ffblend_end const& end_data(bool at_start) const;
  double setback_at(bool at_start) const { return end_data(at_start).setback; }
  void set_setback_at(bool at_start, double setback);

  // These mean what their namesakes of ATTRIB_FFBLEND do.
  ffblend_geom* cached_geom() const;
  std::unique_ptr<segend>& segend_cache();
  std::unique_ptr<curve> find_ffblend_cross_curve(ffblend_geom* geom, opt_ref<plane const> cross_plane,
                                                  opt_ref<QELbox const> region, opt_ref<QELposition const> left,
                                                  opt_ref<QELposition const> right, opt_ref<QELposition const> centre);

  bl_continuity continuity(blend_side side) const override;
  sheet_faces_result make_sheet_faces(blend1_data& data, BODY* sheet) override;
};
QEL_ENTITY_NAMES(ATTRIB_CONC_BLEND);

}  // namespace qel
