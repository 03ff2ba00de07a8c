// ATTRIB_VOR_VAR_BLEND: a variable blend that is given by radius objects.
//
// It has one law for both sides, or one for each, and a cross-section. On either side it may rest on an edge in place
// of a face, sharply or tangentially, and a loft edge may guide it. The laws run over the whole defining curve until
// the blend is calibrated.
#pragma once

#include <memory>
#include <utility>

#include "blnd/blend_attrib/var_blend.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/blend_surfaces/var_cross_section.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"

namespace qel {

// What a blend rests on: the side edge if there is one, else the face beside its own edge.
struct blend_side_bounds {
  bool on_face = false;
  EDGE* edge = nullptr;
  bool tangent = true;  // How it meets that edge.
};

struct blend_laws {
  std::unique_ptr<var_radius> left;
  std::unique_ptr<var_radius> right;  // Null where it is the left one.
};

class ATTRIB_VOR_VAR_BLEND : public ATTRIB_VAR_BLEND {
  QEL_ENTITY_CLASS(ATTRIB_VOR_VAR_BLEND, ATTRIB_VAR_BLEND, "vor_var_blend");

 public:
  // Without a section it is circular, or an ellipse if the law is that of one.
  explicit ATTRIB_VOR_VAR_BLEND(ENTITY* owner = nullptr, CURVE* def_curve = nullptr,
                                opt_ref<QELinterval const> v_range = NULL_REF, blend_laws laws = {},
                                var_cross_section const* section = nullptr, ffblend_end const& start = {},
                                ffblend_end const& end = {}, FACE* left = nullptr, FACE* right = nullptr,
                                EDGE* seq_start = nullptr, EDGE* seq_end = nullptr, EDGE* loft_edge = nullptr);

  // ---- The radius objects, which may be null

  var_radius const* radius_law(blend_surface_side side) const { return laws_[side].get(); }
  bool two_radii() const override { return laws_[blend_left] != laws_[blend_right]; }
  radius_forms radius_form() const override;
  bs2_curve_def const* left_radius_bs2() const override { return function_of(blend_left); }
  bs2_curve_def const* right_radius_bs2() const override { return function_of(blend_right); }
  bs2_curve_ptr make_left_radius_bs2() const override;
  bs2_curve_ptr make_right_radius_bs2() const override;
  bool set_radius(radius_forms form, double start_radius, double end_radius, double right_start = -1.0,
                  double right_end = -1.0) override;
  bool set_radius(radius_forms form, bs2_curve_ptr left, bs2_curve_ptr right = nullptr) override;
  bool set_radius(var_radius const* left, var_radius const* right) override;
  std::unique_ptr<var_radius> local_make_radius_object(blend_surface_side side) const override;

  bool calibrate_radius(segend* start, segend* end) override;
  void uncalibrate_radius() override;
  // An edge that is a chain by itself may cover only a part of its defining curve. Once it is marked, the laws run from
  // one of its ends to the other.
  void spread_laws_over_single_edge();
  // The radius on the left at that end.
  double eval_end_radius(bool at_start) const override;
  bool is_zero() const override;
  double blend_size(bool at_start) const override;

  // ---- The shape

  var_cross_section const& section() const { return section_; }
  void set_section(var_cross_section const& section) { set_field(section_, section); }
  bool is_VOR_VAR_CHAMFER() const override;
  bl_continuity continuity(blend_side side) const override;
  bool ent_ent_blend_implemented() const override { return section_.is_circular(); }

  blend_side_bounds const& bounds(blend_surface_side side) const { return bounds_[side]; }
  void set_bounds(blend_side_bounds const& left, blend_side_bounds const& right);
  EDGE* loft_edge() const { return loft_edge_; }
  std::vector<ENTITY*> named_entities() const override;
  void replace_named(ENTITY const* entity, ENTITY* successor) override;

  // Raises BL_NOT_IMPLEM unless the sides are two faces, two sharp edges, or a face and an edge, and for a section that
  // is to be curvature-continuous.
  void make_blend_surf() override;

  // ---- As an attribute

  void set_support_faces(FACE* left, FACE* right, bool reversed) override;
  // A law that is a function goes on over a round of its end radius. Any other neighbour changes nothing.
  void merge_owner(ENTITY* other, bool delete_owner) override;
  void split_owner(ENTITY* piece) override;
  void trans_data(QELtransf const& transform) override;
  void trans_owner(QELtransf const& transform) override;
  void reverse() override;
  ATTRIB_VOR_VAR_BLEND* copy() const override;
  void debug_ent(FILE* file) const override;
  void full_size(SizeAccumulator& total, bool count_self = true) const override;
  bool pattern_compatible() const override;

 protected:
  bool same_request(ATTRIB_BLEND const& other) const override;
  void save_common() const override;
  void restore_common() override;
  void copy_common(ATTRIB_VOR_VAR_BLEND const& source, entity_map const& copies);

 private:
  using shared_law = std::shared_ptr<var_radius const>;

  bool is_flat_against_a_face() const;
  bs2_curve_def const* function_of(blend_surface_side side) const;
  bs2_curve_ptr make_function(blend_surface_side side) const;
  void take_laws(shared_law left, shared_law right);
  // Changes a copy, because backups and duplicates share the laws.
  template <class Change>
  void change_laws(Change const& change);
  void spread_laws_over_curve();
  void spread_laws_over(QELinterval const& range);
  // Gives each side the size that the other had.
  void exchange_sizes();
  void extend_def_curve_over(EDGE const* going, blend_end end);
  void copy_own_request(ATTRIB_VOR_VAR_BLEND const& source);
  std::unique_ptr<curve> defining_path() const;
  std::unique_ptr<curve> loft_path(curve const& defining, double v) const;

  shared_law laws_[2];
  var_cross_section section_;
  blend_side_bounds bounds_[2];
  EDGE* loft_edge_ = nullptr;
};
QEL_ENTITY_NAMES(ATTRIB_VOR_VAR_BLEND);

}  // namespace qel
