// ATTRIB_VAR_BLEND: a round whose radius varies along a defining curve.
//
// The edges of a smooth chain share one defining curve, and name the chain's first and last edge. Each blend is
// parametrised by v, which runs with its own edge: it is the defining curve's parameter, negated when the blend is
// `reversed`. Three ranges of v are kept apart: where the blend runs on this edge (`base_v_range`), what it is wanted
// on (`v_param_range`), and the one onto which the radius is stretched (`rad_param_range`). The last is tied to the
// ends of the whole chain when the blend is calibrated.
//
// The ends of a blend are those of its edge, whichever way the defining curve runs. Radii are in the coordinates of the
// owner's body.
#pragma once

#include <memory>
#include <optional>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/splines/bs_curve.hpp"

namespace qel {

class CURVE;
class VERTEX;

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
  // Without a defining curve it is the edge's own. With an owner, the lengths are taken to be in model space.
  explicit ATTRIB_VAR_BLEND(ENTITY* owner = nullptr, CURVE* def_curve = nullptr,
                            opt_ref<QELinterval const> v_range = NULL_REF, ffblend_end const& start = {},
                            ffblend_end const& end = {}, FACE* left = nullptr, FACE* right = nullptr,
                            EDGE* seq_start = nullptr, EDGE* seq_end = nullptr);
  ~ATTRIB_VAR_BLEND() override;

  // ---- The radius

  virtual radius_forms radius_form() const { return radius_form_; }
  // For the two-ends form, at the ends of the edge.
  double start_rad() const { return start_rad_; }
  double end_rad() const { return end_rad_; }
  double width() const { return width_; }
  // Whether the left and the right radius differ.
  virtual bool two_radii() const { return right_rad_fcn_ != nullptr; }
  cross_section_forms section_form() const { return section_form_; }
  // The radius function on the left, if the radius is given as one; else null.
  virtual bs2_curve_def const* left_radius_bs2() const { return left_rad_fcn_.get(); }
  virtual bs2_curve_def const* right_radius_bs2() const { return (two_radii() ? right_rad_fcn_ : left_rad_fcn_).get(); }
  bs2_curve_def const* radius_bs2() const { return left_radius_bs2(); }
  // New radius functions, for the two-ends form too; null for others.
  virtual bs2_curve_ptr make_left_radius_bs2() const;
  virtual bs2_curve_ptr make_right_radius_bs2() const;
  bs2_curve_ptr make_radius_bs2() const { return make_left_radius_bs2(); }

  // These answer false, and change nothing, for a form or a combination that the class does not keep.
  virtual bool set_radius(radius_forms form, double start_radius, double end_radius, double right_start = -1.0,
                          double right_end = -1.0);
  virtual bool set_radius(radius_forms form, bs2_curve_ptr left, bs2_curve_ptr right = nullptr);
  // The right law is null where it is the left one.
  virtual bool set_radius(var_radius const* left, var_radius const* right);

  // A new law over the range of the blend; null for a form that this class has no law for.
  virtual std::unique_ptr<var_radius> local_make_radius_object(blend_surface_side side) const;
  std::unique_ptr<var_radius> make_radius_object(blend_surface_side side = blend_left) const {
    return local_make_radius_object(side);
  }

  // The radius at that end; -1 where there is no radius function.
  virtual double eval_end_radius(bool at_start) const;
  // The slope of the radius at that end, by the parameter of the defining curve.
  virtual double eval_end_rad_slope(bool at_start);
  // The radius, if it is the same all along.
  virtual std::optional<double> is_constant_round() const;
  virtual bool is_VOR_VAR_CHAMFER() const { return section_form_ == shape_chamfer; }

  // ---- The chain and its defining curve

  bool reversed() const { return reversed_; }
  // The ends of the smooth chain, in the direction of the defining curve; by default the blend's own edge.
  EDGE* edge_seq_start() const { return seq_start_ ? seq_start_ : blended_edge(); }
  EDGE* edge_seq_end() const { return seq_end_ ? seq_end_ : blended_edge(); }
  void set_edge_seq_start(EDGE* edge) { set_field(seq_start_, edge); }
  void set_edge_seq_end(EDGE* edge) { set_field(seq_end_, edge); }
  std::vector<ENTITY*> named_entities() const override;
  void replace_named(ENTITY const* entity, ENTITY* successor) override;
  VERTEX* end_vertex(bool at_start) const;
  bool vtx_is_blended(bool at_start) const;

  // The edge's own curve is adopted when there is none.
  CURVE* def_curve();
  // Also sets the sense and the range.
  void set_def_curve(CURVE* def_curve);
  void set_new_sequence(EDGE* first, EDGE* last, CURVE* def_curve);
  void set_edge_sense();
  QELposition def_crv_end_pos(bool at_start);
  // The derivative of the defining curve at that end.
  QELvector def_crv_end_tan(bool at_start);
  // Gives the rest of the chain on either side a defining curve of its own, because this blend is about to go.
  void update_sequence_for_lose();
  bool same_blend(ATTRIB_VAR_BLEND const* other) const;

  // The blend on the next edge round one of the faces. The flags say which of its ends and sides meet this one's.
  ATTRIB_FFBLEND* find_next_blend(bool at_start, bool left, bool* other_at_start = nullptr, bool* other_left = nullptr);
  // The round that continues this one smoothly, or null. The section serves a blend without an edge.
  ATTRIB_FFBLEND* find_next_smooth_blend(bool at_start, bool* other_at_start = nullptr, segend* section = nullptr);
  bool is_bi_blend(bool at_start) { return find_next_smooth_blend(at_start) != nullptr; }

  // ---- Ranges

  // With `extended`, the ends come from the current blend graph where that has the edge.
  QELinterval v_range_from_edge(bool extended = false) const;
  QELinterval base_v_range(bool extended = false) const;
  QELinterval v_param_range() const override;
  void set_v_range(QELinterval const& range);
  QELinterval rad_param_range() const;
  // The sections that close the blend may be null.
  void update_v_range_from_faces(segend* start, segend* end);
  // Sets the surface's range from the slices, if there are two.
  bool calibrate_v_params();
  // The parameter of the defining curve at which the setback ends.
  double setback_param(bool at_start);

  bool calibrated() const { return calibrated_; }
  // False when a neighbour whose radius is needed cannot be calibrated yet.
  virtual bool calibrate_radius(segend* start, segend* end);
  virtual void uncalibrate_radius();
  // These serve defining curves that are made from the edges alone.
  virtual bool extend_def_crv();
  virtual bool extend_rad();
  // Leaves the blend the stretch of the radius function on its own edge.
  virtual void limit_radius_to_edge();

  // ---- The surface and its slices

  var_blend_spl_sur* blend_splsur() const { return blend_splsur_.get(); }
  void set_blend_splsur(var_blend_spl_sur* blend_surface) { set_field(blend_splsur_, blend_surface); }
  // Does nothing when there is one, or no radius object.
  virtual void make_blend_surf();
  void remove_geometry();
  // The slices found so far, which march with the surface.
  list_of_contacts const& contacts() const { return contacts_; }
  list_of_contacts& contacts() { return contacts_; }
  // The slice that closes the blend at one end, or null.
  v_bl_contacts const* end_slice(blend_end end) const { return contacts_.closing_slice(end); }
  // A slice with a negative level could not be made.
  v_bl_contacts eval_springs(double v, int level);
  // The section at v, from left to right, or null.
  std::unique_ptr<curve> find_ffblend_cross_curve(double v);

  // ---- Finding the geometry

  // Readies the attribute and its surface. Answers 0, or the code of what is wrong.
  virtual int set_for_blending();
  // No fix calls this. The slices that close one end; none where there are no such slices.
  std::vector<v_bl_contacts> get_end_slice(blend_end which_end, segend* end);
  std::optional<v_bl_contacts> get_vert_blend_slice(bool at_start);
  std::vector<v_bl_contacts> get_extreme_slice(blend_end which_end, segend* end);
  // The slice at which a spring of this blend meets one of another, and the other's slice there if it is variable.
  std::optional<v_bl_contacts> int_spring_crvs(blend_end end, blend_side side, ATTRIB_FFBLEND* other,
                                               blend_end other_end, blend_side other_side,
                                               std::optional<v_bl_contacts>* other_slice = nullptr);
  // Fills the contacts between the end slices.
  bool march(double tolerance);
  QELinterval march_range() const;
  // Steps along the blend: begins with `init`, and then answers the next v until the walk is over.
  std::optional<double> march_step(v_bl_contacts const* slice, bool init, double v);
  // Springs, spine and surface from the contacts; null on failure.
  ffblend_geom_ptr construct_geom();
  ffblend_geom_ptr construct_geom_old();

  // ---- As a face-face blend

  bool is_circular() const override;
  bool zero_end_radius(bool at_start, double tolerance) const override;
  bool zero_end_rad_slope(bool at_start, double tolerance) const override;
  bl_continuity continuity(blend_side side) const override;
  bool is_zero() const override;
  double blend_size(bool at_start) const override;
  double blend_size_at_vtx(bool at_start) const override;
  bool ent_ent_blend_implemented() const override { return !two_radii(); }
  reorder_code left_reorder(opt_ref<bool const> convex_hint = NULL_REF) override;
  reorder_code right_reorder(opt_ref<bool const> convex_hint = NULL_REF) override;

  // Finds spine, springs and surface at once. The functions for the three steps answer null.
  ffblend_geom_ptr find_ffblend_geometry(bool open_at_start, bool open_at_end, segend* start, segend* end,
                                         opt_ref<QELbox const> region, opt_ref<double> tolerance) override;
  // Where the defining curve crosses the plane, whatever else is given.
  std::unique_ptr<curve> find_ffblend_cross_curve(ffblend_geom* geom, opt_ref<plane const> cross_plane,
                                                  opt_ref<QELbox const> region, opt_ref<QELposition const> left,
                                                  opt_ref<QELposition const> right,
                                                  opt_ref<QELposition const> centre) override;
  bool attach_ints(BODY* sheet, BODY* blank) override;

  void set_support_faces(FACE* left, FACE* right, bool reversed) override;
  void trans_data(QELtransf const& transform) override;
  void trans_blend(blend_transform how) override;
  void reverse() override;
  ATTRIB_VAR_BLEND* copy() const override;

  void move(ENTITY* new_owner) override;
  void split_owner(ENTITY* piece) override;
  void merge_owner(ENTITY* other, bool delete_owner) override;
  void trans_owner(QELtransf const& transform) override;
  void lose() override;
  void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const override;
  void debug_ent(FILE* file) const override;
  void full_size(SizeAccumulator& total, bool count_self = true) const override;
  bool pattern_compatible() const override;

 protected:
  ATTRIB_VAR_BLEND(ATTRIB_VAR_BLEND const& source);
  ATTRIB_VAR_BLEND(ATTRIB_VAR_BLEND&& source);

  void copy_request(ATTRIB_VAR_BLEND const& source);
  // For `copy`: the chain and its defining curve as well.
  void take_request(ATTRIB_VAR_BLEND const& source);
  bool same_request(ATTRIB_BLEND const& other) const override;
  void save_common() const override;
  void restore_common() override;
  void fix_common() override;
  void copy_common(ATTRIB_VAR_BLEND const& source, entity_map const& copies);

  // Which end of either edge is at their common vertex.
  struct edge_joint {
    blend_end end;
    blend_end other_end;
  };
  static std::optional<edge_joint> joint_of(EDGE const* edge, EDGE const* other);
  // Lets the radius of the whole chain go on over an edge that has a constant round and is about to become part of this
  // one. Raises BL_INCOMP_RADII_AT_MERGE_VERTEX unless the two radii meet.
  void carry_radius_over(EDGE const* going, double radius, blend_end end);

 private:
  void take_def_curve(CURVE* def_curve);
  void set_surface_radius();
  void share_sequence_ends(ENTITY* new_owner);
  void rename_sequence_end(EDGE* piece, blend_end end);
  bool find_radius_range(segend* start, segend* end);
  void match_slopes_of_neighbours();
  void take_far_range(ATTRIB_VAR_BLEND const* going, EDGE const* going_edge, blend_end end, blend_end going_end);
  bool continues_curve_of(ATTRIB_VAR_BLEND* going, EDGE const* going_edge);

  CURVE* def_crv_ = nullptr;
  QELinterval v_range_{1.0, 0.0};
  bool calibrated_ = false;
  QELinterval rad_range_{0.0, -1.0};
  radius_forms radius_form_ = unknown_radius_form;
  double start_rad_ = 0.0;
  double end_rad_ = 0.0;
  clone_ptr<bs2_curve_def> left_rad_fcn_;
  clone_ptr<bs2_curve_def> right_rad_fcn_;  // Null where it is the left one.
  double width_ = -1.0;
  cross_section_forms section_form_ = shape_circular;
  double left_thumbweight_ = 1.0;
  double right_thumbweight_ = 1.0;
  bool reversed_ = false;
  EDGE* seq_start_;
  EDGE* seq_end_;
  use_handle<var_blend_spl_sur> blend_splsur_;
  list_of_contacts contacts_;
};
QEL_ENTITY_NAMES(ATTRIB_VAR_BLEND);

inline ATTRIB_VAR_BLEND* find_var_ffblend_attrib(ENTITY const* entity) { return find<ATTRIB_VAR_BLEND>(entity); }

// Marks the edges, replacing their face-face blends. The start radius is where the first edge of a chain starts. Raises
// BL_ON_SH_BNDRY or BL_SETBACK_TOO_LARGE.
void set_var_blends(ENTITY_LIST const& edges, double start_radius, double end_radius, double start_setback,
                    double end_setback, CURVE* def_curve, EDGE* seq_start, EDGE* seq_end, double start_setback_diff,
                    double end_setback_diff, bool start_setback_diff_set, bool end_setback_diff_set,
                    double start_stop_angle, double end_stop_angle);

}  // namespace qel
