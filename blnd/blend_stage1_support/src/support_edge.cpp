#include "blnd/blend_stage1_support/support_edge.hpp"

#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/blend_surfaces/blend_section.hpp"
#include "kernel/blend_surfaces/blend_spl_sur.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// An intcurve limited to the whole of a periodic curve is as good as unlimited.
bool limits_say_nothing(curve const& shape) {
  if (!is_intcurve(&shape)) return true;
  double const period = shape.natural_period();
  return period > 0.0 && std::fabs(shape.param_range().length() - period) < QELresnor;
}

bool is_swept(surface const* on) { return on && (SUR_is_pipe(*on) || spl_sur_of<blend_spl_sur>(*on)); }

bool is_edge_of_swept_surface(curve const& shape) {
  if (!CUR_is_intcurve(shape) || int_cur_of<exact_int_cur>(shape)) return false;
  auto const& path = as<intcurve>(shape);
  return is_swept(path.surf1()) || is_swept(path.surf2());
}

// Each level of blends upon blends takes many times as long to be extended.
bool rests_on_swept_surface(surface const* on) {
  blend_spl_sur const* const blend = on ? spl_sur_of<blend_spl_sur>(*on) : nullptr;
  return blend && std::ranges::any_of(both_blend_sides, [&](blend_surface_side side) {
           blend_support const& support = blend->support(side);
           return is_swept(support.get_surface()) || (support.get_curve() && CUR_is_intcurve(*support.get_curve()));
         });
}

// A little beyond its ends, as far as it goes on there.
std::unique_ptr<curve> lengthened(curve const& shape) {
  constexpr double overhang = 1.0;  // Of the length.
  QELinterval const range = shape.param_range();
  auto const& path = as<intcurve>(shape);
  if (shape.closed() || rests_on_swept_surface(path.surf1()) || rests_on_swept_surface(path.surf2()))
    return shape.make_copy();
  std::unique_ptr<curve> longer;
  trap_errors([&] {
    longer = shape.make_copy();
    extend_curve(*longer, enlarge_interval(range, overhang * range.length()));
  });
  return longer && check_curve_ok(*longer, longer->param_range()) ? std::move(longer) : shape.make_copy();
}

// A point of an edge of an earlier blend is solved for on that blend's surface. A ball that rolls along the edge would
// solve for many at each of its own, and the next ball for many of those. So it rolls on a fit far closer than the
// resolution. Null if there is none. The ball may roll on past the ends, where a spline that goes on by itself would
// magnify every rounding.
std::unique_ptr<curve> close_fit(curve const& shape) {
  std::unique_ptr<curve> const longer = lengthened(shape);
  QELinterval const range = longer->param_range();
  double achieved = 0.0;
  bs3_curve_ptr fit = bs3_curve_make_cur(*longer, range.start_pt(), range.end_pt(), 0.01 * QELresabs, &achieved);
  fit->set_form(longer->natural_form());
  if (!(achieved < 0.1 * QELresabs)) return nullptr;
  auto fitted = std::make_unique<intcurve>(std::move(fit));
  if (range != shape.param_range()) fitted->limit(shape.param_range());
  return fitted;
}

// Whether a ball all but fills the bend of a curve. Its contact then races along the curve, and would magnify every
// ripple of a fit.
bool all_but_fills_bend(double radius, curve const& shape) {
  constexpr double least_share = 0.05;
  constexpr int places = 8;
  QELinterval const range = shape.param_range();
  for (int i = 0; i <= places; ++i) {
    double const bend = shape.eval_curvature(range.interpolate(double(i) / places)).len();
    if (std::fabs(1.0 - radius * bend) < least_share) return true;
  }
  return false;
}

// Of the coedge's face, at a parameter of the edge.
QELunit_vector normal_beside(COEDGE const* coedge, double on_edge) {
  return coedge_param_norm(coedge, coedge->sense() == REVERSED ? -on_edge : on_edge);
}

// Whether a blend that sets out from an edge in a direction passes to the wrong side of the face that stays there. No
// ball rolls so: it would have gone through the body's surface. Round an edge of the other convexity there is room on
// both sides.
bool leaves_body(QELvector const& into_blend, bl_convexity blend, COEDGE const* inner, double on_edge) {
  constexpr double clear_sine = 1e-4;
  COEDGE const* const outer = inner->partner();
  if (!outer) return false;
  QELunit_vector const stays = normal_beside(outer, on_edge);
  QELvector const along = coedge_param_dir(inner, inner->sense() == REVERSED ? -on_edge : on_edge);
  double const convexity = triple_product(normal_beside(inner, on_edge), stays, along);
  double const sign = blend == bl_concave ? -1.0 : 1.0;
  return sign * convexity > clear_sine && sign * dot(into_blend, stays) > clear_sine;
}

// A blend face at its spring, seen so that the face lies on the left.
struct spring_frame {
  QELvector normal;
  QELvector along;
};

// Whether the blend sets out from the edge within the body, under the face that it replaces.
bool may_set_out(spring_frame const& blend, bl_convexity convexity, COEDGE const* inner, double on_edge) {
  double const tolerance = 100.0 * QELresnor;
  double const side = convexity == bl_concave ? 1.0 : -1.0;
  if (side * triple_product(blend.normal, normal_beside(inner, on_edge), blend.along) >= tolerance) return false;
  return !leaves_body(cross(blend.normal, blend.along), convexity, inner, on_edge);
}

// There the blend has been made longer, until a cap cuts it off.
bool has_ended_at(EDGE const* edge, double t) {
  return balls_roll_on_past_the_end_of_an_edge() && !edge->closed() && !(edge->param_range() >> t);
}

}  // namespace

support_edge::support_edge(ATTRIB_BLEND* att, EDGE* supported) : support_entity(att, supported) {}
support_edge::~support_edge() = default;

EDGE* support_edge::edge() const { return static_cast<EDGE*>(entity); }

curve const* support_edge::crv() const {
  if (!curve_ && edge()->geometry()) {
    curve_ = edge()->geometry()->trans_curve(NULL_REF, edge()->sense());
    if (curve_->subsetted() && limits_say_nothing(*curve_)) curve_->unlimit();
    auto const* const ball = entity_cast<ATT_BL_CR>(blend);
    if (is_edge_of_swept_surface(*curve_) && !(ball && all_but_fills_bend(ball->radius(), *curve_))) {
      if (std::unique_ptr<curve> fit = close_fit(*curve_)) curve_ = std::move(fit);
    }
  }
  return curve_.get();
}

COEDGE* support_edge::interior_coed() const {
  if (direction == edge_has_no_inside) return nullptr;
  COEDGE* const first = edge()->coedge();
  if (!first) tvx_sys_error(TVX_UNSUPP_EDGE);
  // The right side of the blend is inside a coedge that runs with it.
  bool const with_blend = (first->sense() == FORWARD) != (direction == edge_runs_against);
  COEDGE* const inner = with_blend != reversed ? first : first->partner();
  if (!inner) tvx_sys_error(TVX_UNSUPP_EDGE);
  return inner;
}

void support_edge::set_edge_dir(curve const& along) {
  QELposition const start = edge()->start_pos();
  bool const with = dot(crv()->point_direction(start), along.point_direction(start)) > 0.0;
  direction = with ? edge_runs_along : edge_runs_against;
}

void support_edge::imprint() {
  imprint_vertex_pts();
  imprint_face_pts();
}

std::unique_ptr<support_entity> support_edge::copy() const { return std::make_unique<support_edge>(blend, edge()); }

QELbox support_edge::get_box() const { return get_edge_box(edge()); }

bl_par_info support_edge::param(QELposition const& position, double) {
  double t = crv()->param(position);
  if (double const period = crv()->param_period(); period > 0.0) {
    QELinterval const range = edge()->param_range();
    while (t < range.start_pt() - QELresnor) t += period;
    while (t > range.end_pt() + QELresnor) t -= period;
  }
  return bl_par_info::on_edge(t);
}

FACE* support_edge::lateral_face() const {
  COEDGE const* inner = interior_coed();
  return inner ? inner->face() : nullptr;
}

point_face_containment support_edge::on_support(v_bl_contacts* slice, bool left) {
  CVEC const& contact = slice->cvec[left ? blend_left : blend_right];
  if (!contact.bcu()) return point_outside_face;
  if (!contact.has_param()) return point_unknown_face;
  if (edge()->closed()) return point_inside_face;
  QELinterval const range = edge()->param_range();
  double const beyond = std::max(range.start_pt() - contact.t(), contact.t() - range.end_pt());
  if (std::fabs(beyond) <= QELresabs) return point_boundary_face;
  return beyond > 0.0 ? point_outside_face : point_inside_face;
}

bool support_edge::check_cvxty(COEDGE* sheet_coedge) {
  ATT_BL_SEG const* const segment = find_seg_attrib(sheet_coedge);
  auto* const beneath = dynamic_cast<support_edge*>(segment->support());
  if (!beneath) return true;
  double const t = coedge_mid_param(sheet_coedge);
  double const on_edge = beneath->param(coedge_mid_pos(sheet_coedge), beneath->reversed ? -t : t).t();
  COEDGE const* const inner = beneath->interior_coed();
  if (!inner || has_ended_at(beneath->edge(), on_edge)) return true;
  return may_set_out({coedge_mid_norm(sheet_coedge), coedge_mid_dir(sheet_coedge)}, segment->convexity(), inner,
                     on_edge);
}

bool support_edge::carries(QELposition const& contact, QELunit_vector const& normal, QELvector const& across,
                           bool concave) {
  COEDGE const* const inner = interior_coed();
  double const on_edge = param(contact, 0.0).t();
  if (!inner || has_ended_at(edge(), on_edge)) return true;
  QELvector const edge_dir = coedge_param_dir(inner, inner->sense() == REVERSED ? -on_edge : on_edge);
  QELvector const into_blend = across - dot(across, normal) * normal - dot(across, edge_dir) * edge_dir;
  return may_set_out({normal, normalise(cross(into_blend, normal))}, concave ? bl_concave : bl_convex, inner, on_edge);
}

void support_edge::attach_non_ints(FACE* sheet_face) {
  COEDGE const* const first = edge()->coedge();
  if (!first) return;
  bl_add_null_ints(sheet_face, first->face());
  if (first->partner()) bl_add_null_ints(sheet_face, first->partner()->face());
}

void support_edge::full_size(SizeAccumulator& total, bool count_self) const {
  if (count_self) total += sizeof(*this);
  support_entity::full_size(total, false);
  if (curve_) total += curve_->size();
}

support_coedge::support_coedge(ATTRIB_BLEND* att, COEDGE* supported) : support_edge(att, supported->edge()) {
  entity = supported;
}

EDGE* support_coedge::edge() const { return static_cast<COEDGE*>(entity)->edge(); }

std::unique_ptr<support_entity> support_coedge::copy() const {
  return std::make_unique<support_coedge>(blend, static_cast<COEDGE*>(entity));
}

void support_coedge::imprint() { imprint_vertex_pts(); }

void bl_limit_support_edge_geom(curve& shape, QELinterval const& range) {
  constexpr double longest = 4.0;  // In lengths of the range.
  QELinterval const present = shape.param_range();
  double const length = range.length();
  if (present.finite() && !present.empty() && present.length() <= longest * length) return;
  shape.limit(QELinterval(range.start_pt() - length, range.end_pt() + length));
}

}  // namespace qel
