// ATTRIB_VAR_BLEND: a round whose radius varies along a defining curve.
//
// Variable-radius blends are not built yet. The class is here for the stages that must treat one specially; making or
// restoring one raises BASE_NOT_IMPLEMENTED, so none can be met.
#pragma once

#include "blnd/blend_attrib/face_face_blend.hpp"

namespace qel {

class CURVE;
class VERTEX;
class bs2_curve_def;
struct v_bl_contacts;
class var_blend_spl_sur;
class var_radius;

enum radius_forms {
  unknown_radius_form = -1,
  two_ends = 0,
  functional = 1,
  fixed_width = 2,
  holdline = 3,
  fixed_distance = 4
};

class ATTRIB_VAR_BLEND : public ATTRIB_FFBLEND {
  QEL_ENTITY_CLASS(ATTRIB_VAR_BLEND, ATTRIB_FFBLEND, "attrib_var_blend");

 public:
  explicit ATTRIB_VAR_BLEND(ENTITY* owner = nullptr, CURVE* def_curve = nullptr,
                            opt_ref<QELinterval const> v_range = NULL_REF, ffblend_end const& start = {},
                            ffblend_end const& end = {}, FACE* left = nullptr, FACE* right = nullptr,
                            EDGE* seq_start = nullptr, EDGE* seq_end = nullptr);

  virtual radius_forms radius_form() const { return radius_form_; }
  // For the two-ends form, in the direction of the defining curve.
  double start_rad() const { return start_rad_; }
  double end_rad() const { return end_rad_; }
  bool two_radii() const { return two_radii_; }
  bool calibrated() const { return calibrated_; }
  // Whether the edge runs against the defining curve.
  bool reversed() const { return reversed_; }
  var_blend_spl_sur* blend_splsur() const { return blend_splsur_; }
  void set_blend_splsur(var_blend_spl_sur* blend_surface) { set_field(blend_splsur_, blend_surface); }
  bool ent_ent_blend_implemented() const override { return !two_radii_; }

  // The ends of the smooth sequence; by default the blend's own edge.
  EDGE* edge_seq_start() const { return seq_start_ ? seq_start_ : blended_edge(); }
  EDGE* edge_seq_end() const { return seq_end_ ? seq_end_ : blended_edge(); }
  // Of the edge, whichever way the defining curve runs.
  VERTEX* end_vertex(bool at_start) const;

  CURVE* def_curve();
  void set_new_sequence(EDGE* first, EDGE* last, CURVE* def_curve);
  void update_sequence_for_lose();
  bool same_blend(ATTRIB_VAR_BLEND const* other) const;
  // The face-face blend that continues this one smoothly, or null.
  ATTRIB_FFBLEND* find_next_smooth_blend(bool at_start, bool* flag, segend* section);

  QELinterval base_v_range(bool extended = false) const;
  QELinterval rad_param_range() const;
  void update_v_range_from_faces(segend* start, segend* end);

  virtual bs2_curve_def const* radius_bs2() const;
  virtual bool set_radius(radius_forms form, double start_radius, double end_radius);
  virtual bool set_radius(radius_forms form, bs2_curve_def const& function);
  // The right radius may be null.
  virtual bool set_radius(var_radius const* left, var_radius const* right);
  // A new object, which is the caller's. Given the left one, the right one: a new object only for a blend of two radii.
  var_radius* make_radius_object() const;
  var_radius* make_radius_object(var_radius* left) const;
  virtual bool calibrate_radius(segend* start, segend* end);
  virtual double eval_end_radius(bool at_start) const;
  virtual double eval_end_rad_slope(bool at_start);
  virtual bool is_VOR_VAR_CHAMFER() const;

  virtual void make_blend_surf();
  void remove_geometry();
  v_bl_contacts* end_slice(bool at_start) const;
  using ATTRIB_FFBLEND::find_ffblend_cross_curve;
  std::unique_ptr<curve> find_ffblend_cross_curve(double v);

 private:
  radius_forms radius_form_ = unknown_radius_form;
  double start_rad_ = 0.0;
  double end_rad_ = 0.0;
  bool two_radii_ = false;
  bool calibrated_ = false;
  bool reversed_ = false;
  var_blend_spl_sur* blend_splsur_ = nullptr;
  EDGE* seq_start_;
  EDGE* seq_end_;
};
QEL_ENTITY_NAMES(ATTRIB_VAR_BLEND);

inline ATTRIB_VAR_BLEND* find_var_ffblend_attrib(ENTITY const* entity) { return find<ATTRIB_VAR_BLEND>(entity); }

void set_var_blends(ENTITY_LIST const& edges, double start_radius, double end_radius, double start_setback,
                    double end_setback, CURVE* def_curve, EDGE* seq_start, EDGE* seq_end, double start_setback_diff,
                    double end_setback_diff, bool start_setback_diff_set, bool end_setback_diff_set,
                    double start_stop_angle, double end_stop_angle);

}  // namespace qel
