// ATTRIB_VBLEND: asks for one smooth face that joins the ends of the blends that meet at a vertex.
#pragma once

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "kernel/base/use_count.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class COEDGE;
class VERTEX;
class vblend_geom;

using vblend_geom_ptr = use_handle<vblend_geom>;

class ATTRIB_VBLEND : public ATTRIB_BLEND {
  QEL_ENTITY_CLASS(ATTRIB_VBLEND, ATTRIB_BLEND, "vblend");

 public:
  explicit ATTRIB_VBLEND(VERTEX* owner = nullptr, double bulge = 1.0, bl_continuity continuity = slope_continuous,
                         bl_v_property property = bl_v_unset, bl_v_auto_property auto_property = bl_v_auto_unset);

  double bulge() const { return bulge_; }
  // The same on every side.
  bl_continuity continuity(blend_side = left_side) const override { return continuity_; }
  // How stage one treats the vertex. This is neither saved nor copied with a body.
  bl_v_property bl_v_prop() const { return property_; }
  bool bi_blend() const { return property_ == bl_v_bi_blend; }
  bl_v_auto_property bl_v_auto() const { return auto_property_; }

  void set_bulge(double bulge) { set_field(bulge_, bulge); }
  void set_continuity(bl_continuity continuity) { set_field(continuity_, continuity); }
  void set_bl_v_prop(bl_v_property property) { set_field(property_, property); }
  void set_bi_blend(bl_v_property property) { set_bl_v_prop(property); }
  void set_bl_v_auto(bl_v_auto_property property) { set_field(auto_property_, property); }

  // Whether the vertex is blended by rolling a ball round it; good only once tested. The setter marks it tested.
  bool rolling_ball_tested() const { return rolling_ball_tested_; }
  bool rolling_ball() const { return rolling_ball_; }
  void set_rolling_ball(bool result);

  // Made by concurrent blending, for which no rolling-ball surface is tried.
  bool concurrent() const { return concurrent_; }
  void set_concurrent(bool concurrent) { set_field(concurrent_, concurrent); }

  // The boundary, the surface on that boundary, and the two in turn. Null on failure.
  vblend_geom_ptr find_vblend_curves(vblend_geom* geom);
  vblend_geom_ptr find_vblend_surface(vblend_geom* geom, COEDGE* first, COEDGE* second, ENTITY_LIST const& entities);
  vblend_geom_ptr find_vblend_geometry(vblend_geom* geom, COEDGE* first, COEDGE* second, ENTITY_LIST const& entities);

  // The faces round the vertex, in order; none for a bi-blend.
  std::vector<ENTITY*> supports() const override;
  ATTRIB_VBLEND* copy() const override;
  sheet_faces_result make_sheet_faces(blend1_data& data, BODY* sheet) override;

  void split_owner(ENTITY* piece) override;
  void merge_owner(ENTITY* other, bool delete_owner) override;
  void debug_ent(FILE* file) const override;

 protected:
  bool same_request(ATTRIB_BLEND const& other) const override;
  void save_common() const override;
  void restore_common() override;
  void copy_common(ATTRIB_VBLEND const& source, entity_map const& copies);

 private:
  double bulge_;
  bl_continuity continuity_;
  bl_v_property property_;
  bl_v_auto_property auto_property_;
  bool rolling_ball_tested_ = false;
  bool rolling_ball_ = false;
  bool concurrent_ = false;
};
QEL_ENTITY_NAMES(ATTRIB_VBLEND);

inline ATTRIB_VBLEND* find_vblend_attrib(ENTITY const* entity) { return find<ATTRIB_VBLEND>(entity); }

}  // namespace qel
