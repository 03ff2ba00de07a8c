#include "blnd/blend_stage1_protoend_vblend/src/oblique_cross_curve.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_geom/approx_geometry_output.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/oblique_sections.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// A section at the vertex keeps clear of the crossings by these: of their distance apart, and in resolutions.
constexpr double clearance_fraction = 0.2;
constexpr double clearance_in_resabs = 5.0;
// Of the edge's range: how far beyond the vertex lies the point from which coincident corners slide away.
constexpr double overshoot = 0.05;

std::unique_ptr<segend> setback_section(leaving_blend const& blend, ffblend_geom* geom) {
  double const setback = blend.end_data().setback;
  return make_oblique_segend(spring_point_set_back(blend, *geom, true, setback),
                             spring_point_set_back(blend, *geom, false, setback), geom, blend.coedge());
}

std::unique_ptr<segend> square_section_through(QELposition const& crossing, bool own, ffblend_geom* geom,
                                               COEDGE* coedge) {
  facing_point const facing = get_other_spring_pt_info(crossing, coedge);
  return make_isoparam_segend(own ? crossing : facing.point, own ? facing.point : crossing, geom, coedge, facing.spine);
}

// On the spine, which may end with the first part of a divided edge.
double param_at_far_vertex(COEDGE* coedge, curve const& spine, double at_vertex) {
  double const here = spine.foot_param(coedge->end()->position());
  double const last = spine.foot_param(leaving_blend(coedge).last_coedge()->end()->position());
  if (spine.periodic() || (last < at_vertex) == (here < at_vertex)) return last;
  return here < at_vertex ? spine.param_range().start_pt() : spine.param_range().end_pt();
}

// Whether neither crossing is abreast of the edge. Those past its far vertex are where they should be: the patch uses
// up a short edge, and the blend still has a place in front of the next face.
bool both_beyond_the_edge(COEDGE* coedge, curve const& spine, double at_vertex, QELposition const& own,
                          QELposition const& far) {
  double const at_far_vertex = param_at_far_vertex(coedge, spine, at_vertex);
  if (patches_may_use_up_short_edges() && !spine.periodic()) {
    auto const behind = [&](QELposition const& point) {
      return (get_other_spring_pt_info(point, coedge).spine.t < at_vertex) == (at_vertex < at_far_vertex);
    };
    return behind(own) && behind(far);
  }
  QELinterval const stretch(at_vertex, at_far_vertex);
  // On a closed spine that interval may be the rest of the turn.
  bool const complement = spine.periodic() && !(stretch >> spine.foot_param(edge_mid_pos(coedge->edge())));
  auto const beyond = [&](QELposition const& point) {
    return (stretch >> get_other_spring_pt_info(point, coedge).spine.t) == complement;
  };
  return beyond(own) && beyond(far);
}

// Null where it is not called for, or would come too near the crossings.
std::unique_ptr<segend> section_at_vertex(leaving_blend const& blend, ffblend_geom* geom, QELposition const& own,
                                          QELposition const& far) {
  COEDGE* const coedge = blend.coedge();
  spine_station const spine = station_nearest(*geom->spine.cur(), coedge->start()->position());
  if (!both_beyond_the_edge(coedge, *geom->spine.cur(), spine.t, own, far)) return nullptr;
  // A chamfer that goes round an arc may end where its own section passes both crossings, and leave a plane corner.
  bool const rounds_an_arc = sections_on_arcs_go_by_place() && blend.variable() && CUR_is_ellipse(*geom->spine.cur());
  if (rounds_an_arc && same_point(get_other_spring_pt_info(own, coedge).point, far)) return nullptr;

  auto const corner = [&](bool on_own) {
    return blend.goes_by_parameter(*geom)
               ? blend.spring(*geom, on_own).cur()->eval_position(blend.spring_param(spine.t, on_own))
               : foot_on_spring(blend, *geom, on_own, spine.point);
  };
  QELposition const own_corner = corner(true);
  QELposition const far_corner = corner(false);
  double const clearance = std::max(clearance_fraction * distance(own, far), clearance_in_resabs * QELresabs);
  if (distance(own_corner, own) <= clearance || distance(far_corner, far) <= clearance) return nullptr;
  return make_isoparam_segend(own_corner, far_corner, geom, coedge, spine);
}

std::unique_ptr<segend> section_between(leaving_blend const& blend, ffblend_geom* geom, QELposition own,
                                        QELposition far) {
  if (same_point(own, far)) {
    EDGE const* const edge = blend.coedge()->edge();
    double const chord = get_edge_based_setback(edge);
    QELposition const behind =
        edge_param_pos(edge, edge->param_range().interpolate(blend.from_start() ? -overshoot : 1.0 + overshoot));
    own = get_new_slide_point(own, chord, behind, *blend.spring(*geom, true).cur());
    far = get_new_slide_point(far, chord, behind, *blend.spring(*geom, false).cur());
  }
  return make_oblique_segend(own, far, geom, blend.coedge());
}

}  // namespace

std::unique_ptr<segend> build_oblq_cross_curve(COEDGE* coedge, ENTITY_LIST const& atts, VERTEX* vertex) {
  leaving_blend const blend(coedge);
  ffblend_geom_ptr geom = blend.geometry(atts);
  if (!geom) return nullptr;
  if (blend.shrunk_to_point(*geom)) return blend.make_point_section(*geom);

  auto [own, far] = find_end_crossings(coedge, atts, geom);
  if (!own && !far) bl_sys_error(BL_NO_SPR_CUR_INT, vertex);
  if (blnd_zero_rad(anticlockwise_neighbour(coedge))) own.reset();
  if (blnd_zero_rad(clockwise_neighbour(coedge))) far.reset();
  if (!own && !far) return setback_section(blend, geom.get());
  if (!own || !far) return square_section_through((own ? own : far)->point, own.has_value(), geom.get(), coedge);

  std::unique_ptr<segend> section = section_at_vertex(blend, geom.get(), own->point, far->point);
  if (!section) section = section_between(blend, geom.get(), own->point, far->point);
  if (output_tvk_vr_blend_geom.on()) write_approx_geometry(section->cross_curve.get());
  return section;
}

}  // namespace qel
