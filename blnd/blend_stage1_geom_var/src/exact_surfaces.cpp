#include "blnd/blend_stage1_geom_var/exact_surfaces.hpp"

#include <cmath>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom_var/slice_checks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/blend_surfaces/list_of_contacts.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/cross_surface.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

plane const* outward_plane(std::unique_ptr<surface> const& support) { return as<plane>(support.get()); }

// The line that is at these points for these parameters.
straight line_through(double v0, QELposition const& p0, double v1, QELposition const& p1) {
  QELvector const rate = (p1 - p0) / (v1 - v0);
  return straight(p0 - v0 * rate, rate, rate.len());
}

// Where a section is, on each of three lines.
struct section_points {
  double v;
  QELposition spine;
  QELposition contact[2];
};

ffblend_geom_ptr between_lines(ATTRIB_VAR_BLEND& att, section_points const& a, section_points const& b,
                               surface const& shape) {
  QELinterval const range(att.contacts().first()->v, att.contacts().end()->v);
  auto const spring = [&](blend_surface_side side) {
    straight const line = line_through(a.v, a.contact[side], b.v, b.contact[side]);
    surface const& support = *att.blend_splsur()->support(side).get_surface();
    return point_cur(line, range, stripc(line, support), support);
  };
  point_cur left = spring(blend_left);
  left.negate();
  return make_handle<ffblend_geom>(std::move(left), spring(blend_right),
                                   point_cur(line_through(a.v, a.spine, b.v, b.spine), range), &shape);
}

// ---- A ball that rolls between two planes while its radius changes evenly

class cone_between_planes {
 public:
  cone_between_planes(ATTRIB_VAR_BLEND& att, plane const& left, plane const& right)
      : att_(att), swept_(*att.blend_splsur()), range_(att.base_v_range()), convex_(att.convex()) {
    double const outwards = convex_ ? 1.0 : -1.0;
    to_contact_[blend_left] = outwards * left.normal;
    to_contact_[blend_right] = outwards * right.normal;
  }

  ffblend_geom_ptr make() const {
    if (!evenly_laid_out() || parallel_planes()) return nullptr;
    // An apex would make a poor base.
    bool const grows = swept_.radius(range_.end_pt(), blend_left) > swept_.radius(range_.start_pt(), blend_left);
    section_points const base = section_at(grows ? range_.end_pt() : range_.start_pt());
    section_points const far = section_at(grows ? range_.start_pt() : range_.end_pt());
    QELvector const radius = base.contact[blend_left] - base.spine;
    QELvector const along = far.spine - base.spine;
    double const rise = (far.contact[blend_left] - far.spine).len() - radius.len();
    double const slant = std::hypot(rise, along.len()) * (convex_ ? 1.0 : -1.0);
    if (radius.len() < QELresabs || along.len() < QELresabs) return nullptr;
    return between_lines(att_, base, far, cone(base.spine, along, radius, 1.0, rise / slant, along.len() / slant));
  }

 private:
  // Whether the defining curve is a line at an even pace here, and the radius changes evenly along it.
  bool evenly_laid_out() const {
    constexpr double samples[] = {0.25, 0.5, 0.75};
    curve const& defining = swept_.def_curve();
    QELposition const start = defining.eval_position(range_.start_pt()), end = defining.eval_position(range_.end_pt());
    double const r0 = swept_.radius(range_.start_pt(), blend_left), r1 = swept_.radius(range_.end_pt(), blend_left);
    return std::ranges::all_of(samples, [&](double share) {
      double const v = range_.interpolate(share);
      return same_point(defining.eval_position(v), interpolate(share, start, end)) &&
             std::fabs(swept_.radius(v, blend_left) - ((1.0 - share) * r0 + share * r1)) < QELresabs;
    });
  }

  QELvector bisector() const { return to_contact_[blend_left] + to_contact_[blend_right]; }
  // The sine of half the angle between the faces.
  double half_sine() const { return 0.5 * bisector().len(); }
  bool parallel_planes() const {
    return half_sine() < QELresabs || cross(to_contact_[0], to_contact_[1]).is_zero(QELresabs);
  }

  QELposition centre_at(double v) const {
    double const radius = swept_.radius(v, blend_left), sine = half_sine();
    return swept_.def_curve().eval_position(v) - radius / (2.0 * sine * sine) * bisector();
  }

  // The ball touches the cone in a circle through both contacts, square to the path of its centre.
  section_points section_at(double v) const {
    QELposition const centre = centre_at(v);
    QELunit_vector const axis = normalise(centre_at(range_.end_pt()) - centre_at(range_.start_pt()));
    section_points section{v, centre, {}};
    for (blend_surface_side const side : both_blend_sides) {
      section.contact[side] = centre + swept_.radius(v, side) * to_contact_[side];
    }
    section.spine = centre + dot(section.contact[blend_left] - centre, axis) * axis;
    return section;
  }

  ATTRIB_VAR_BLEND& att_;
  var_blend_spl_sur const& swept_;
  QELinterval range_;
  bool convex_;
  QELvector to_contact_[2];
};

// ---- Chamfers of one size

section_points points_of(v_bl_contacts const& slice) {
  return {slice.v, slice.centre(), {slice.left_pt(), slice.right_pt()}};
}

ffblend_geom_ptr chamfer_between_planes(ATTRIB_VAR_BLEND& att) {
  section_points const first = points_of(*att.contacts().first()), last = points_of(*att.contacts().end());
  QELvector const along = last.contact[blend_right] - first.contact[blend_right];
  QELvector const across = first.contact[blend_left] - first.contact[blend_right];
  return between_lines(att, first, last, plane(first.contact[blend_left], cross(along, across)));
}

// A circle about the line that starts in this direction, or null for a point on the line.
std::unique_ptr<curve> circle_through(QELposition const& point, straight const& axis, QELunit_vector const& start) {
  QELposition const centre = axis.eval_position(axis.foot_param(point));
  if (same_point(point, centre)) return nullptr;
  return std::make_unique<ellipse>(centre, axis.direction, distance(point, centre) * start);
}

// From the axis to the middle of the way between two points on a circle about it, so that the seam lies opposite. A
// whole turn starts where it ends.
QELunit_vector towards_middle(straight const& axis, QELposition const& from, QELposition const& to) {
  QELposition const centre = axis.eval_position(axis.foot_param(from));
  QELunit_vector const first = normalise(from - centre), across = normalise(cross(axis.direction, first));
  if (same_point(from, to)) return first;
  double const angle = std::atan2(dot(to - centre, across), dot(to - centre, first));
  double const half = 0.5 * (angle > 0.0 ? angle : angle + QEL_TWO_PI);
  return normalise(std::cos(half) * first + std::sin(half) * across);
}

// Between a plane and a circular cone that stands square to it.
ffblend_geom_ptr chamfer_round_axis(ATTRIB_VAR_BLEND& att, cone const& stem) {
  v_bl_contacts const &first = *att.contacts().first(), &last = *att.contacts().end();
  // Round the way that the blend runs.
  bool const turns_back = triple_product(stem.base.normal, first.reference - stem.base.centre, first.along) < 0.0;
  straight const axis(stem.base.centre, turns_back ? -stem.base.normal : stem.base.normal);
  double height[2], radius[2];
  for (blend_surface_side const side : both_blend_sides) {
    height[side] = axis.foot_param(first.contact[side].P);
    radius[side] = distance(first.contact[side].P, axis.eval_position(height[side]));
  }
  blend_surface_side const wide = radius[blend_left] >= radius[blend_right] ? blend_left : blend_right;
  blend_surface_side const narrow = wide == blend_left ? blend_right : blend_left;
  double const rise = radius[narrow] - radius[wide], run = height[narrow] - height[wide];
  if (radius[wide] < QELresabs || std::fabs(run) < QELresabs) return nullptr;

  QELposition const centre = axis.eval_position(height[wide]);
  double const slant = std::copysign(std::hypot(rise, run), run);
  QELunit_vector const middle = towards_middle(axis, first.contact[wide].P, last.contact[wide].P);
  cone shape(centre, axis.direction, radius[wide] * middle, 1.0, rise / slant, run / slant);
  // It faces the way that its supports do on the whole, which the ball of a convex blend reaches out to.
  QELvector const reach = first.towards[blend_left][0] + first.towards[blend_right][0];
  if ((dot(reach, shape.point_normal(first.contact[wide].P)) > 0.0) != att.convex()) shape.negate();

  auto const spring = [&](blend_surface_side side) {
    return create_pc(circle_through(first.contact[side].P, axis, middle).get(),
                     att.blend_splsur()->support(side).get_surface(), first.contact[side].P, last.contact[side].P);
  };
  point_cur left = spring(blend_left);
  left.negate();
  return make_handle<ffblend_geom>(
      std::move(left), spring(blend_right),
      create_pc(circle_through(first.centre(), axis, middle).get(), nullptr, first.centre(), last.centre()), &shape);
}

// The contacts of a chamfer by ranges leave its plane or cone where the defining curve goes on along another edge.
bool runs_along_springs(ATTRIB_VAR_BLEND& att, ffblend_geom const& geom) {
  constexpr double samples[] = {0.0, 0.125, 0.5, 0.875, 1.0};
  QELinterval range(att.contacts().first()->v, att.contacts().end()->v);
  // Beyond its own ends the curve is extended, and no longer exact.
  curve const& path = att.def_curve()->equation();
  if (!path.periodic()) range &= att.reversed() ? -path.param_range() : path.param_range();
  return std::ranges::all_of(samples, [&](double share) {
    v_bl_contacts const slice = att.eval_springs(range.interpolate(share), 0);
    return slice.made() && std::ranges::all_of(both_blend_sides, [&](blend_surface_side side) {
             curve const* const spring = geom.spring(side_at(side)).cur();
             return !spring || spring->test_point_tol(slice.contact[side].P, QELresabs);
           });
  });
}

ffblend_geom_ptr exact_chamfer_if_even(ATTRIB_VAR_BLEND& att, surface const& left, surface const& right) {
  if (!is_constant_radius_blend(&att, att.contacts().first(), att.contacts().end())) return nullptr;
  if (SUR_is_plane(left) && SUR_is_plane(right)) return chamfer_between_planes(att);
  surface const& flat = SUR_is_plane(left) ? left : right;
  surface const& round = SUR_is_plane(left) ? right : left;
  if (!SUR_is_plane(flat) || !SUR_is_cone(round)) return nullptr;
  auto const& stem = as<cone>(round);
  bool const square = biparallel(stem.base.normal, as<plane>(flat).normal, QELresnor);
  return stem.circular() && square ? chamfer_round_axis(att, stem) : nullptr;
}

ffblend_geom_ptr exact_chamfer(ATTRIB_VAR_BLEND& att, surface const& left, surface const& right) {
  ffblend_geom_ptr const geom = exact_chamfer_if_even(att, left, right);
  return geom && (att.radius_form() != fixed_distance || runs_along_springs(att, *geom)) ? geom : nullptr;
}

}  // namespace

ffblend_geom_ptr find_exact_geometry(ATTRIB_VAR_BLEND& att) {
  std::unique_ptr<surface> const left = outward_surface(att.left_face()), right = outward_surface(att.right_face());
  if (!left || !right) return nullptr;
  plane const *const left_plane = outward_plane(left), *const right_plane = outward_plane(right);
  if (variable_rounds_between_planes_are_cones() && att.identity() == ATTRIB_VAR_BLEND_TYPE &&
      att.blend_splsur()->envelope() && left_plane && right_plane && att.radius_form() == two_ends) {
    return cone_between_planes(att, *left_plane, *right_plane).make();
  }
  return flat_variable_blends_are_chamfers() && att.is_VOR_VAR_CHAMFER() ? exact_chamfer(att, *left, *right) : nullptr;
}

point_cur create_pc(curve const* path, surface const* support, QELposition const& p0, QELposition const& p1) {
  if (!path) return point_cur(interpolate(0.5, p0, p1), 0.0);
  double const turn = path->natural_period();
  double const t0 = path->param(p0);
  double t1 = path->param(p1);
  // Where a whole turn ends, rounding decides which of the two is more.
  while (turn > 0.0 && t1 <= t0 + QELresnor) t1 += turn;
  QELinterval const range(t0, t1);
  // A whole ring would be imprinted where the blend does not run.
  std::unique_ptr<curve> const part = range.length() < turn - QELresnor ? path->subset(range) : path->make_copy();
  return support ? point_cur(*part, range, stripc(*part, *support), *support) : point_cur(*part, range);
}

}  // namespace qel
