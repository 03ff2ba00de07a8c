#include "blnd/blend_stage1_proto/proto_start.hpp"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/end_cap_tidying.hpp"
#include "blnd/blend_stage1_proto/proto_pass.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/blend_spl_sur.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/numerics/cvec.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

constexpr double square_stop_angle = 90.0;

curve const& spine_curve(surface const& blend_surface, bl_point_curve const* spine) {
  if (spine) return *spine->cur();
  if (auto const* swept = spl_sur_of<blend_spl_sur>(blend_surface)) return swept->def_curve();
  if (auto const* pipe = spl_sur_of<pipe_spl_sur>(blend_surface)) return pipe->spine();
  sys_error(BL_INTERNAL_ERR);
}

bool on_face_after(blend_int const* contact) {
  return in_or_on(contact->after()) && in_or_on(contact->next()->before());
}

// Whether the spring comes to the end of the wall there, and not merely to the next face of a smooth one.
bool ends_at(blend_int const* contact, blend_end end) {
  if (in_or_on(end == at_start ? contact->before() : contact->after())) return false;
  return std::ranges::none_of(both_contact_sides, [&](contact_side side) {
    COEDGE const* const crossed = contact->capping_coed(side);
    return crossed && (cap_edge_convexity(crossed->edge()) & cvty_tangent);
  });
}

}  // namespace

process_proto_start::process_proto_start(EDGE const* edge, surface const& blend_surface, bl_point_curve const* spine,
                                         support_entity* left, support_entity* right)
    : edge_(edge), spine_(spine_curve(blend_surface, spine)), left_(left), right_(right) {
  match_blend_ints(left, right, spine);
}

double process_proto_start::edge_to_spring_param(QELparameter t) const {
  bl_point_curve const& spring = *left_->point_curve;
  QELinterval const range = spring.param_range();
  double u = spine_.foot_param(edge_param_pos(edge_, t));
  // The spring may have been cut down to a stretch that lies in another turn of the spine.
  if (!periodic_blend(left_) || std::fabs(spring.param_period() - spine_.param_period()) < QELresnor) {
    u = reduce_to_range(range, spine_.param_period(), u);
  }
  return range >> u ? u : range.clamp(u);
}

double process_proto_start::find() const {
  double low = edge_to_spring_param(edge_->start_param());
  double high = edge_to_spring_param(edge_->end_param());
  if (std::fabs(high - low) < QELresnor && spine_.periodic()) {
    if (std::fabs(low - left_->point_curve->param_range().end_pt()) >= QELresnor) {
      high = low + spine_.param_period();
    } else {
      low = high - spine_.param_period();
    }
  }

  blend_int const* left = left_->first_int();
  blend_int const* right = right_->first_int();
  for (; left && right && left->next() && right->next(); left = left->next(), right = right->next()) {
    if (left->next()->param() < low + QELresnor) continue;
    if (left->param() > high - QELresnor) break;
    if (on_face_after(left) && on_face_after(right)) {
      return 0.5 * (std::max(low, left->param()) + std::min(high, left->next()->param()));
    }
  }
  return edge_to_spring_param(edge_->param_range().mid_pt());
}

namespace {

// Where a line crosses the plane square to the edge at one of its points.
double crossing_param(curve const& line, EDGE const* edge, double t) {
  BOUNDED_CURVE const bounded(&line, line.param_range());
  CVEC crossing(&bounded, line.foot_param(edge_param_pos(edge, t)));
  crossing.relax_to_plane(edge_param_pos(edge, t), edge_param_dir(edge, t));
  return crossing.t();
}

// Of the plane through a blend's two contacts and its centre. The spine of a ruled chamfer runs along its middle, and
// that of an unequal one on an acute edge may even lie on the edge's side of it, so that only the edge tells which way
// the plane looks.
QELunit_vector section_normal(QELposition const& near, QELposition const& far, QELposition const& centre,
                              QELposition const& on_edge) {
  constexpr double flat = 1e-6;
  QELvector const square = cross(near - centre, far - centre), by_edge = cross(far - on_edge, near - on_edge);
  if (square.len() <= flat * (far - near).len_sq()) return normalise(by_edge);
  return normalise(dot(square, by_edge) < 0.0 ? -square : square);
}

// Where the plane of a varying blend's section holds the point of the edge, if it does so anywhere near. The centres of
// a growing ball lean away from the edge, so the foot of the point on their path lies elsewhere.
std::optional<double> section_param(QELposition const& on_edge, var_blend_spl_sur const& swept, double guess) {
  constexpr int max_steps = 40;
  struct station {
    double u;
    double ahead;  // How far the point lies ahead of the section.
  };
  auto const at = [&](double u) {
    v_bl_contacts const slice = swept.eval_section(u, 1);
    if (!slice.made()) return station{u, DBL_MAX};
    QELvector const square = cross(slice.left_pt() - slice.centre(), slice.right_pt() - slice.centre());
    bool const chamfer = swept.cross_section()->continuity() == section_position_continuous;
    QELunit_vector const normal = chamfer || square.len() < QELresmch ? slice.normal : normalise(square);
    return station{u, dot(on_edge - slice.left_pt(), dot(normal, slice.along) < 0.0 ? -normal : normal)};
  };
  station best = at(guess);
  double rate = 1.0 / std::max(swept.def_curve().eval_deriv_len(guess), QELresmch);
  for (int i = 0; i < max_steps && std::fabs(best.ahead) > QELresmch && best.ahead < DBL_MAX; ++i) {
    station const next = at(best.u + rate * best.ahead);
    if (std::fabs(next.ahead) < std::fabs(best.ahead)) {
      rate = (next.u - best.u) / (best.ahead - next.ahead);
      best = next;
    } else {
      rate *= 0.5;
    }
  }
  return std::fabs(best.ahead) < QELresabs ? std::optional(best.u) : std::nullopt;
}

// The last contact before the section at which the spring leaves its wall for good, or null if it is still on that.
blend_int const* wall_end_before(support_entity const* wall, double section, blend_end end) {
  blend_int const* left_at = nullptr;
  std::vector<blend_int*> contacts = wall->contacts();
  if (end == at_start) std::ranges::reverse(contacts);
  for (blend_int const* contact : contacts) {
    bool const is_past = end == at_start ? contact->param() < section : contact->param() > section;
    if (is_past) break;
    left_at = ends_at(contact, end) ? contact : nullptr;
  }
  return left_at;
}

// Where a stop cuts a blend off. The contacts lie as far before and behind the section, on the near support and the far
// one, as it is askew.
struct stop_place {
  double section = 0.0;
  double skew = 0.0;
};

// The section at the very end of an edge passes a wall that ends a little askew just beyond that, where nothing could
// be cut. It then goes back to where both springs are on their walls or, where that is far, turns about the end of the
// edge until it is on that wall.
stop_place turn_on_to_walls(double section, blend_end end, support_entity* near, support_entity* far) {
  constexpr double slight = 0.0872, steep = 0.5;  // how far along the edge, for each unit of the blend's width
  stop_place back{section};
  for (auto const& [wall, other] : {std::pair(near, far), std::pair(far, near)}) {
    blend_int const* const left_at = wall_end_before(wall, section, end);
    if (!left_at) continue;
    double const wall_end = left_at->param();
    QELposition const there = left_at->point(), at_section = wall->point_curve->cur()->eval_position(section);
    double const width = distance(there, other->point_curve->cur()->eval_position(wall_end));
    double const left_sharp = distance(there, at_section), askew = left_sharp / width;
    bool const may_go_back = askew < slight && (left_sharp <= QELresfit || !edges_are_blended_in_one_piece());
    if (!may_go_back && askew < steep && !wall_end_before(other, 2.0 * section - wall_end, end))
      return {section, wall == near ? section - wall_end : wall_end - section};
    if (askew < slight)
      back.section = end == at_start ? std::max(back.section, wall_end) : std::min(back.section, wall_end);
  }
  return back;
}

}  // namespace

stopped_endcap_result make_stopped_endcap(EDGE const* edge, blend_end end, double setback, double setback_diff,
                                          double stop_angle, FACE* face, support_entity* near_support,
                                          support_entity* far_support, bl_point_curve const* spine, bool convex,
                                          surface const& blend_surface) {
  if (!edge || (spine && !spine->cur())) return stopped_endcap_refused;
  if ((end == at_start ? edge->start_deriv() : edge->end_deriv()).len() < QELresabs) return stopped_endcap_refused;
  double const t = end_of_setback(edge, end, setback);

  curve const& path = spine_curve(blend_surface, spine);
  curve const* const spring = near_support->point_curve->cur();
  bool const straight_blend = is_straight(&path) && is_straight(spring);
  double u = straight_blend ? crossing_param(*spring, edge, t)
                            : reduce_to_range(near_support->point_curve->param_range(), path.param_period(),
                                              path.foot_param(edge_param_pos(edge, t)));
  if (auto const* const swept = spl_sur_of<var_blend_spl_sur>(blend_surface)) {
    std::optional<double> const there = section_param(edge_param_pos(edge, t), *swept, u);
    if (!there) bl_sys_error(BL_BLEND_TOO_BIG, edge);  // No ball reaches the stop.
    u = *there;
  }
  stop_place place{u};
  if (std::fabs(setback_diff) > QELresabs) {
    double const speed = path.eval_deriv_len(u);
    if (speed < QELresabs) return stopped_endcap_refused;
    place.skew = 0.5 * setback_diff / speed;
  } else if (setback < QELresabs) {
    place = turn_on_to_walls(u, end, near_support, far_support);
  }
  auto const [section, skew] = place;

  contact_corner const near = corner_in(face, near_support->request_int(section - skew));
  contact_corner const far = corner_in(face, far_support->request_int(section + skew));
  if (!near.in || !far.in || !is_spring_edge(find_seg_attrib(near.in)) ||
      !is_spring_edge(find_seg_attrib(far.out ? far.out : far.in))) {
    return stopped_endcap_refused;
  }
  // Where both walls end there too, the face of the stop would cut nothing off.
  bool const leans_over_blend = stop_angle > square_stop_angle;
  if (setback < QELresabs && !leans_over_blend && ends_at(near.contact, end) && ends_at(far.contact, end))
    return stopped_endcap_refused;
  COEDGE* cut = cut_and_discard(near, far, convex);
  if (!cut) return stopped_endcap_refused;
  disconnect_face_atts(cut);

  blend_int const* reference = skew == 0.0 ? near.contact : near_support->request_int(section);
  QELposition const centre = straight_blend && section == u ? path.eval_position(crossing_param(path, edge, t))
                                                            : reference->spine_P(blend_surface, spine);
  QELunit_vector const normal =
      section_normal(near.contact->point(), far.contact->point(), centre, edge_param_pos(edge, t));
  ATT_BL_SEG* segment = segment_of(cut);
  segment->set_cross_info(reference->ref_P(blend_surface, spine), centre, convex ? -normal : normal);
  segment->set_cross_curve(false);
  segment->set_stop_angle(stop_angle);
  return stopped_endcap_made;
}

}  // namespace qel
