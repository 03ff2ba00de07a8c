// ATTRIB_CO_RO_FBLEND: declares a face to be a constant round of which one support is known.
//
// The radius is not saved.
#pragma once

#include "blnd/blend_attrib/blend_on_face.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_CO_RO_FBLEND final : public ATTRIB_FBLEND {
  QEL_ENTITY_CLASS(ATTRIB_CO_RO_FBLEND, ATTRIB_FBLEND, "const_round_fblend");

 public:
  explicit ATTRIB_CO_RO_FBLEND(ENTITY* owner = nullptr, FACE* support_face = nullptr, bool support_on_left = true,
                               bl_ed_convexity convexity = bl_ed_undefined, opt_ref<plane const> def_plane = NULL_REF,
                               double radius = 0.0, blend_status status = bl_stat_unset);

  double radius() const { return radius_; }
  void set_radius(double radius) { set_field(radius_, radius); }
  double blend_size(bool /*at_start*/) const override { return radius_; }
  bl_continuity continuity(blend_side) const override { return slope_continuous; }

  // The spine is offset from the edges shared with the support, which must lie on one curve.
  ffblend_geom_ptr find_ffblend_geometry(bool open_at_start, bool open_at_end, segend* start, segend* end,
                                         opt_ref<QELbox const> region) override;
  ffblend_geom_ptr find_ffblend_spine(bool open_at_start, bool open_at_end, segend* start, segend* end,
                                      opt_ref<QELbox const> region) override;
  ffblend_geom_ptr find_ffblend_surface(ffblend_geom* geom) override;

  // Carries the radius only.
  ATTRIB_CO_RO_FBLEND* copy() const override;
  void trans_owner(QELtransf const& transform) override;
  void debug_ent(FILE* file) const override;

 private:
  bool same_request(ATTRIB_BLEND const& other) const override;
  void copy_common(ATTRIB_CO_RO_FBLEND const& source, entity_map const& copies);

  double radius_;
};
QEL_ENTITY_NAMES(ATTRIB_CO_RO_FBLEND);

// Replaces any blend declared on the face. False, with nothing changed, when a face is missing or its own support.
bool set_exp_co_ro_fbl(FACE* face, FACE* support, bool support_on_left, double radius, bool convex,
                       plane const& mid_plane, bool open_at_start, bool open_at_end);

// The same for the face of the coedges, which is added to `faces_found`. An end without coedges is open. False when the
// lists are not of one face, or there is no face across the spring.
bool set_exp_co_ro_fbl_att(ENTITY_LIST const& start_coeds, ENTITY_LIST const& end_coeds,
                           ENTITY_LIST const& spring_coeds, bool support_on_left, double radius, double len_tol,
                           ENTITY_LIST& faces_found);

// That of the first coedge; null for an empty list.
FACE* get_face_from_coeds(ENTITY_LIST const& coedges);

}  // namespace qel
