// ATTRIB_CONST_ROUND: asks for a ball of constant radius to be rolled between the two faces of an edge.
#pragma once

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_CONST_ROUND final : public ATTRIB_FFBLEND {
  QEL_ENTITY_CLASS(ATTRIB_CONST_ROUND, ATTRIB_FFBLEND, "const_round");

 public:
  // With an owner, the lengths are taken to be in model space.
  explicit ATTRIB_CONST_ROUND(ENTITY* owner = nullptr, double radius = 0.0, ffblend_end const& start = {},
                              ffblend_end const& end = {}, FACE* left = nullptr, FACE* right = nullptr,
                              blend_how how = bl_how_default);

  double radius() const { return radius_; }
  void set_radius(double radius) { set_field(radius_, radius); }

  bool is_zero() const override { return radius_ == 0.0; }
  bool zero_end_radius(bool /*at_start*/, double tolerance) const override { return radius_ < tolerance; }
  double blend_size(bool /*at_start*/) const override { return radius_; }
  bl_continuity continuity(blend_side) const override { return slope_continuous; }
  reorder_code left_reorder(opt_ref<bool const> convex_hint = NULL_REF) override;
  reorder_code right_reorder(opt_ref<bool const> convex_hint = NULL_REF) override;

  ffblend_geom_ptr find_ffblend_geometry(bool open_at_start, bool open_at_end, segend* start, segend* end,
                                         opt_ref<QELbox const> region, opt_ref<double> tolerance) override;
  ffblend_geom_ptr find_ffblend_spine(bool open_at_start, bool open_at_end, segend* start, segend* end,
                                      opt_ref<QELbox const> region) override;
  ffblend_geom_ptr find_ffblend_spring_curves(ffblend_geom* geom, bool open_at_start, bool open_at_end, segend* start,
                                              segend* end, opt_ref<QELbox const> region) override;
  ffblend_geom_ptr find_ffblend_surface(ffblend_geom* geom) override;
  std::unique_ptr<curve> find_ffblend_cross_curve(ffblend_geom* geom, opt_ref<plane const> cross_plane,
                                                  opt_ref<QELbox const> region, opt_ref<QELposition const> left,
                                                  opt_ref<QELposition const> right,
                                                  opt_ref<QELposition const> centre) override;
  // The whole geometry by marching, where no closed form or offset intersection serves.
  ffblend_geom_ptr march_ffround_geometry(bool open_at_start, bool open_at_end, segend* start, segend* end,
                                          ffblend_geom* spine);

  ATTRIB_CONST_ROUND* copy() const override;
  void trans_data(QELtransf const& transform) override;
  void trans_blend(blend_transform how) override;
  void trans_owner(QELtransf const& transform) override;
  void debug_ent(FILE* file) const override;

 private:
  bool same_request(ATTRIB_BLEND const& other) const override;
  void save_common() const override;
  void restore_common() override;
  void copy_common(ATTRIB_CONST_ROUND const& source, entity_map const& copies);

  double radius_;
};
QEL_ENTITY_NAMES(ATTRIB_CONST_ROUND);

// Whether the support is itself a round of the same convexity and a smaller radius.
bool face_reorder(FACE const* face, double radius, bool convex, ATTRIB_CONST_ROUND const* round);

// Marks the edges, replacing their face-face blends. Raises BL_ON_SH_BNDRY or BL_SETBACK_TOO_LARGE.
void set_const_rounds(ENTITY_LIST const& edges, double radius, double start_setback = 0.0, double end_setback = 0.0,
                      double start_setback_diff = 0.0, double end_setback_diff = 0.0,
                      bool start_setback_diff_set = true, bool end_setback_diff_set = true,
                      double start_stop_angle = 0.0, double end_stop_angle = 0.0, blend_how how = bl_how_default);

// Marks one entity, replacing its blends of every kind.
void set_const_round(ENTITY* entity, double radius);

}  // namespace qel
