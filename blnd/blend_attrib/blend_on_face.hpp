// ATTRIB_FBLEND: declares a face to be a blend of which only one support is known.
//
// A saved record holds none of its fields.
#pragma once

#include "blnd/blend_attrib/face_face_blend.hpp"

namespace qel {

class ATTRIB_FBLEND : public ATTRIB_BLEND {
  QEL_ENTITY_CLASS(ATTRIB_FBLEND, ATTRIB_BLEND, "fblend");

 public:
  explicit ATTRIB_FBLEND(ENTITY* owner = nullptr, FACE* support_face = nullptr, bool support_on_left = true,
                         bl_ed_convexity convexity = bl_ed_undefined, opt_ref<plane const> def_plane = NULL_REF,
                         blend_status status = bl_stat_unset, bl_end_condition start_condition = bl_end_unset,
                         bl_end_condition end_condition = bl_end_unset);
  ~ATTRIB_FBLEND() override;

  bl_ed_convexity cvxty() const { return cvxty_; }
  void set_cvxty(bl_ed_convexity convexity) { set_field(cvxty_, convexity); }
  // Raises BL_UNKNOWN_CVXTY when the blend is neither convex nor concave.
  bool convex() const;

  FACE* support_face() const { return support_face_; }
  bool support_on_left() const { return support_on_left_; }
  // Drops the cached geometry.
  void set_support_face(FACE* face, bool on_left);

  // Undefined when none is stored.
  plane def_plane() const;
  void set_def_plane(opt_ref<plane const> def_plane);

  bl_end_condition bl_end_con_at_start() const { return start_condition_; }
  bl_end_condition bl_end_con_at_end() const { return end_condition_; }
  void set_bl_end_con_at_start(bl_end_condition condition) { set_field(start_condition_, condition); }
  void set_bl_end_con_at_end(bl_end_condition condition) { set_field(end_condition_, condition); }

  ffblend_geom* cached_geom() const { return cached_geom_.get(); }
  void set_cached_geom(ffblend_geom* geom);

  // These mean what their namesakes of ATTRIB_FFBLEND do.
  virtual void reverse() {}
  virtual double blend_size(bool /*at_start*/) const { return 0.0; }
  virtual ffblend_geom_ptr find_ffblend_geometry(bool open_at_start, bool open_at_end, segend* start, segend* end,
                                                 opt_ref<QELbox const> region);
  virtual ffblend_geom_ptr find_ffblend_spine(bool open_at_start, bool open_at_end, segend* start, segend* end,
                                              opt_ref<QELbox const> region);
  virtual ffblend_geom_ptr find_ffblend_surface(ffblend_geom* geom);
  virtual QELbox find_ffblend_region(bool open_at_start, bool open_at_end, segend* start, segend* end);

  // The one support, whichever side it is on. For `set_support` the index says the side.
  std::vector<ENTITY*> supports() const override;
  void set_support(int index, ENTITY* support) override;
  void replace_support(int index, ENTITY* support) override;
  void normalise_supports() override;
  // Carries none of this class's fields.
  ATTRIB_FBLEND* copy() const override;

  void split_owner(ENTITY* piece) override;
  void merge_owner(ENTITY* other, bool delete_owner) override;
  void trans_owner(QELtransf const& transform) override;
  void debug_ent(FILE* file) const override;
  void full_size(SizeAccumulator& total, bool count_self = true) const override;
  bool pattern_compatible() const override;

 protected:
  ATTRIB_FBLEND(ATTRIB_FBLEND const& source);
  ATTRIB_FBLEND(ATTRIB_FBLEND&& source);

  bool same_request(ATTRIB_BLEND const& other) const override;
  void copy_common(ATTRIB_FBLEND const& source, entity_map const& copies);

 private:
  void copy_description(ATTRIB_FBLEND const& source);

  bl_ed_convexity cvxty_;
  FACE* support_face_;
  bool support_on_left_;
  clone_ptr<plane> def_plane_;
  bl_end_condition start_condition_;
  bl_end_condition end_condition_;
  ffblend_geom_ptr cached_geom_;
};
QEL_ENTITY_NAMES(ATTRIB_FBLEND);

}  // namespace qel
