// ATTRIB_CONST_CHAMFER: asks for an edge to be replaced by a ruled face, whose boundaries run on the left and right
// faces at given ranges from the edge.
#pragma once

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_CONST_CHAMFER final : public ATTRIB_FFBLEND {
  QEL_ENTITY_CLASS(ATTRIB_CONST_CHAMFER, ATTRIB_FFBLEND, "const_chamfer");

 public:
  static constexpr double unknown_offset = -1.0;

  // With an owner, the lengths are taken to be in model space.
  explicit ATTRIB_CONST_CHAMFER(ENTITY* owner = nullptr, double left_range = 0.0, double right_range = 0.0,
                                ffblend_end const& start = {}, ffblend_end const& end = {});

  double left_range() const { return left_range_; }
  double right_range() const { return right_range_; }
  void set_left_range(double range) { set_field(left_range_, range); }
  void set_right_range(double range) { set_field(right_range_, range); }

  // The offsets of the two supports that meet in the spine; good only while `offsets_known`.
  double left_offset() const { return left_offset_; }
  double right_offset() const { return right_offset_; }
  bool offsets_known() const { return offsets_known_; }
  // The larger of their sizes, kept from the last spine found.
  double max_offset() const { return max_offset_; }

  bool is_circular() const override { return false; }
  bool zero_end_radius(bool at_start, double tolerance) const override;
  double blend_size(bool at_start) const override;
  double lateral_size(COEDGE* coedge) const override;
  bl_continuity continuity(blend_side) const override { return position_continuous; }
  bool ent_ent_blend_implemented() const override { return false; }

  // Whether the finders below can deal with this pair of support surfaces.
  bool is_supported_chamfer();
  // Given the two faces of the edge, finds the faces that the chamfer's points lie on, and their signed offsets.
  bool find_chamfer_supports(FACE*& left_support, FACE*& right_support, double& left_off, double& right_off) const;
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

  ATTRIB_CONST_CHAMFER* copy() const override;
  void set_support_faces(FACE* left, FACE* right, bool reversed) override;
  void reverse() override;
  void trans_data(QELtransf const& transform) override;
  void trans_blend(blend_transform how) override;
  void trans_owner(QELtransf const& transform) override;
  void split_owner(ENTITY* piece) override;
  void debug_ent(FILE* file) const override;

 private:
  void forget_offsets();
  // Moves the section from which a ring is made to where the chamfer rests on these faces. False if there is no such
  // place.
  bool begin_on_own_faces(left_and_right<FACE*> const& own);

  bool same_request(ATTRIB_BLEND const& other) const override;
  void save_common() const override;
  void restore_common() override;
  void copy_common(ATTRIB_CONST_CHAMFER const& source, entity_map const& copies);

  double left_range_;
  double right_range_;
  double max_offset_ = unknown_offset;
  double left_offset_ = unknown_offset;
  double right_offset_ = unknown_offset;
  bool offsets_known_ = false;
};
QEL_ENTITY_NAMES(ATTRIB_CONST_CHAMFER);

}  // namespace qel
