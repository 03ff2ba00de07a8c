/*
 * Turns a chosen plan, or a variable-radius blend's own slice, into the segend that closes the
 * blend. For a plan, section_builder settles a point and a spine station for each side, then joins
 * the points in one plane across the spine or, where the stations lie apart, by a slanted curve on
 * the blend surface. For a slice the contacts are known, and the kind of blend surface decides how
 * they are joined. The own side is the left one when the blend leaves from its start and the right
 * one otherwise, so curves and pcurves are turned to match.
 */
#include "blnd/blend_stage1/vertex_sections.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_geom/cross_curves.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

// A spring that is an intcurve lies on these.
constexpr int on_blend_surface = 1;
constexpr int on_support = 2;

using maybe_uv = std::optional<QELpar_pos>;

// The result refers into `uv`, so the optional has to outlive the call that takes the hint.
opt_ref<QELpar_pos const> if_any(maybe_uv const& uv) { return uv ? opt_ref<QELpar_pos const>(*uv) : NULL_REF; }

// One end of the cross curve. `uv` is a place on the supporting face and is set only by
// foot_on_face; `spine` is the station that the point belongs to, which need not be the one
// nearest to it.
struct section_corner {
  QELposition point;
  maybe_uv uv;
  spine_station spine;
};

// Refers to the blend and the plan without copying them, so both must outlive it.
class section_builder {
 public:
  section_builder(leaving_blend const& blend, ffblend_geom* geom, section_plan const& plan)
      : blend_(blend), geom_(geom), plan_(plan), own_(corner(true)), far_(corner(false)) {}

  std::unique_ptr<segend> build() const {
    // One plane across the spine serves both corners only if they share a station. With cc and cw
    // they do, because both take the leader's; two setbacks may differ, and then the section is
    // slanted. An oblique plan is slanted even where the stations coincide.
    bool const slanted =
        plan_.choice == section_choice::oblique || distance(own_.spine.point, far_.spine.point) > QELresabs;
    std::unique_ptr<segend> section = slanted ? slanted_section() : plane_section();
    section->rem_cross_cur = plan_.choice == section_choice::rolling_ball_vbl;
    section->cross_ffbl_geom = geom_;
    return section;
  }

 private:
  section_corner corner(bool own) const {
    section_candidates const& side = plan_.side(own);
    if (plan_.choice == section_choice::setback) return opposite(own, side.at_setback);
    // For these choices each side keeps its own crossing and station, so the plan must hold a
    // crossing on both sides.
    if (plan_.choice != section_choice::cc && plan_.choice != section_choice::cw) {
      return {*side.crossing, {}, side.at_crossing};
    }

    // The own side leads for cc, the far side for cw, and the leader's crossing fixes the station
    // of both corners. With cc the own corner is its crossing and the far one is found opposite
    // it; if the crossings do not differ, the far corner is its own crossing, still with the
    // leader's station.
    bool const own_leads = plan_.choice == section_choice::cc;
    spine_station const& station = plan_.side(own_leads).at_crossing;
    if (own == own_leads || !plan_.crossings_differ) return {*side.crossing, {}, station};
    return opposite(own, station);
  }

  // On that side's spring, from a point of the spine.
  section_corner opposite(bool own, spine_station const& station) const {
    // Where spine and springs correspond by parameter, the spring is evaluated directly; otherwise
    // the spine point is dropped onto the supporting face.
    if (blend_.goes_by_parameter(*geom_)) return {spring_point(own, station.t), {}, station};
    return foot_on_face(own, station);
  }

  QELposition spring_point(bool own, double t) const {
    return blend_.spring(*geom_, own).cur()->eval_position(blend_.spring_param(t, own));
  }

  // From the spring's own pcurve on one of its surfaces.
  maybe_uv spring_uv(bool own, double t, int index) const {
    point_cur const& spring = blend_.spring(*geom_, own);
    if (!spring.is_curve()) return std::nullopt;
    pcurve const* held = index == on_blend_surface ? spring.bl_pcur() : spring.other_pcur();
    // A pcurve made here belongs to `made`, which has to last until the evaluation below. One that
    // the spring holds is preferred and stays the spring's.
    std::unique_ptr<pcurve> const made = held ? nullptr : spring.cur()->pcur(index);
    if (made) held = made.get();
    return held ? maybe_uv(held->eval_position(blend_.spring_param(t, own))) : std::nullopt;
  }

  section_corner foot_on_face(bool own, spine_station const& station) const {
    COEDGE const* const coedge = own ? blend_.coedge() : blend_.coedge()->partner();
    surface const& support = coedge->face()->geometry()->equation();
    // The spring's place on the support at this station is the starting hint for the foot, so that
    // the search begins near the wanted point.
    maybe_uv const guess = support.parametric() ? spring_uv(own, station.t, on_support) : std::nullopt;
    surface_foot const foot = support.find_foot(station.point, if_any(guess));
    return {foot.point, foot.uv, station};
  }

  std::unique_ptr<segend> slanted_section() const {
    slanted_curve across;
    surface const* const sf = geom_->blend_surf.get();
    bool const parametric = sf && sf->parametric();
    // Without a blend surface `across` stays empty, and the section is made with a null cross
    // curve.
    if (sf) {
      maybe_uv const own_guess = parametric ? spring_uv(true, own_.spine.t, on_blend_surface) : std::nullopt;
      maybe_uv const far_guess = parametric ? spring_uv(false, far_.spine.t, on_blend_surface) : std::nullopt;
      across = make_slanted_curve(*sf, own_.point, far_.point, if_any(own_guess), if_any(far_guess));
    }
    std::unique_ptr<segend> section = blend_.make_section(own_.point, far_.point, across.shape.get());
    if (parametric) section->cross_pcurve = std::move(across.on_blend);
    return section;
  }

  std::unique_ptr<segend> plane_section() const {
    // This picks the left corner at either end of the blend. The stations are within QELresabs of
    // each other here, so the choice only keeps the result independent of the end being closed.
    spine_station const& spine = (blend_.from_start() ? own_ : far_).spine;
    std::unique_ptr<curve> const across =
        blend_.plane_cross_curve(geom_, spine.point, spine.tangent, own_.point, far_.point);
    std::unique_ptr<segend> section =
        blend_.make_section(own_.point, far_.point, across.get(), if_any(own_.uv), if_any(far_.uv));
    place_on_spine(*section, spine.t, spine.point, spine.tangent);
    // The section runs from own to far, which is right to left when the blend does not leave from
    // its start; hence the reversed flag.
    if (!blend_.attribute()->accept_zero_face_attr()) make_cross_pcurve(section.get(), geom_, !blend_.from_start());
    return section;
  }

  // The order of these members matters: the corners are computed in the constructor's initialiser
  // list from the three above them.
  leaving_blend const& blend_;
  ffblend_geom* geom_;
  section_plan const& plan_;
  section_corner const own_;
  section_corner const far_;
};

std::unique_ptr<segend> analytic_slice_section(leaving_blend const& blend, ffblend_geom const& geom,
                                               v_bl_contacts const& slice) {
  surface const& sf = *geom.blend_surf;
  // The plane across the spine that holds both contacts need not hold the ball's centre.
  spine_station const spine = station_nearest(*geom.spine.cur(), slice.left_pt());
  QELposition const& own = slice.contact[blend.from_start() ? blend_left : blend_right].P;
  QELposition const& far = slice.contact[blend.from_start() ? blend_right : blend_left].P;
  std::unique_ptr<segend> section = blend.make_section(own, far, make_slanted_curve(sf, own, far).shape.get());
  // When analytic surfaces are not all cut alike, only cones get here, and their section plane is
  // square to the cone's axis instead of the spine's tangent.
  bool const along_axis = !analytic_surfaces_are_cut_alike() && SUR_is_cone(sf);
  place_on_spine(*section, spine.t, spine.point, along_axis ? as<cone>(sf).base.normal : spine.tangent);
  return section;
}

std::unique_ptr<segend> spline_slice_section(leaving_blend const& blend, surface const& sf,
                                             v_bl_contacts const& slice) {
  var_blend_spl_sur const* const definition = spl_sur_of<var_blend_spl_sur>(sf);
  bs3_curve_ptr shape = definition ? definition->make_cross_curve(slice) : nullptr;
  if (!shape) return nullptr;
  intcurve across(std::move(shape), 0.0, sf);
  // The cross curve is taken to run from left to right, so it is turned round when the own side is
  // the right one.
  if (!blend.from_start()) across.negate();

  blend_surface_side const own = blend.from_start() ? blend_left : blend_right;
  blend_surface_side const far = blend.from_start() ? blend_right : blend_left;
  std::unique_ptr<segend> section = blend.make_section(slice.contact[own].P, slice.contact[far].P, &across,
                                                       slice.svec[own].uv(), slice.svec[far].uv());
  place_on_spine(*section, slice.v, slice.centre(), normalise(slice.spine.deriv(1)));
  return section;
}

}  // namespace

spine_station station_nearest(curve const& spine, QELposition const& point, opt_ref<double const> guess) {
  spine_station station;
  // point_perp returns the parameter and fills in the foot and the tangent there.
  station.t = spine.point_perp(point, station.point, station.tangent, guess);
  return station;
}

std::unique_ptr<segend> make_planned_section(leaving_blend const& blend, ffblend_geom* geom, section_plan const& plan) {
  return section_builder(blend, geom, plan).build();
}

std::unique_ptr<segend> make_end_slice_section(leaving_blend const& blend, ffblend_geom* geom,
                                               v_bl_contacts const& slice) {
  if (!geom->blend_surf) return nullptr;
  surface const& sf = *geom->blend_surf;
  // Depending on the switch, either every surface that is not a spline takes the analytic way or
  // cones alone do; the rest need a variable-radius definition behind the surface, and give null
  // without one.
  bool const analytic = analytic_surfaces_are_cut_alike() ? !SUR_is_spline(sf) : SUR_is_cone(sf);
  std::unique_ptr<segend> section =
      analytic ? analytic_slice_section(blend, *geom, slice) : spline_slice_section(blend, sf, slice);
  if (!section) return nullptr;
  section->ref_pos = slice.reference;
  if (!blend.attribute()->accept_zero_face_attr()) make_cross_pcurve(section.get(), geom, !blend.from_start());
  return section;
}

void fix_up_period(surface const& sf, QELpar_pos const& reference, QELpar_pos& uv) {
  for (int const direction : {u_direction, v_direction}) {
    // With a period of 6.28 and a reference of 6.2, a value of 0.1 becomes 6.38.
    uv[direction] = nearest_periodic(uv[direction], sf.period(direction), reference[direction]);
  }
}

slanted_curve make_slanted_curve(surface const& sf, QELposition const& from, QELposition const& to,
                                 opt_ref<QELpar_pos const> from_guess, opt_ref<QELpar_pos const> to_guess) {
  if (SUR_is_plane(sf)) return {std::make_unique<straight>(interpolate(0.5, from, to), to - from), nullptr};
  QELpar_pos const start = sf.param(from, from_guess);
  QELpar_pos end = sf.param(to, to_guess);
  // Without this, a line between points on either side of the seam would go the long way round:
  // from u = 6.2 to 0.1 it would span 6.1, but to 6.38 only 0.18.
  fix_up_period(sf, start, end);
  // Called twice below, so that the curve and the pcurve each own a line. Both run from 0 at
  // `from` to 1 at `to`, so equal parameters mean the same point.
  auto const line = [&] { return bs2_curve_make_line(start, end, QELinterval(0.0, 1.0)); };
  return {std::make_unique<intcurve>(make_handle<par_int_cur>(sf, line())), std::make_unique<pcurve>(line(), 0.0, sf)};
}

}  // namespace qel
