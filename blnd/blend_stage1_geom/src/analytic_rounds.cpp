/*
 * Builds a constant round in closed form where its two supports allow it: a cylinder with straight
 * springs, a torus with circular ones, or a single sphere. The entry function rejects edges and
 * faces it can't use, then an analytic_round picks a construction from the pair of support types.
 * Each construction finds the ball's centre at a signed distance from both supports, and then
 * derives spine, springs and surface from that one ball and the round's defining plane. A null
 * result means that no closed form fits, whereas some impossible shapes raise an error instead.
 */
#include "blnd/blend_stage1_geom/src/analytic_rounds.hpp"

#include <functional>

#include "blnd/blend_stage1_geom/src/blend_region.hpp"
#include "blnd/blend_stage1_geom/src/spine_projection.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/intersect/linear.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

namespace {

// Holds what the constructions share for one round. The sign of the lift carries convexity
// throughout: a convex round has its ball's centre behind the outward normals, a concave one in
// front, so radius 2 gives a lift of -2 or 2.
class analytic_round {
 public:
  // The second region is only worked out if need be.
  analytic_round(ATTRIB_CONST_ROUND& round, QELbox const& box, std::function<turned_box()> turned_region)
      : round_(round),
        edge_(round.blended_edge()),
        radius_(round.radius()),
        lift_(round.convex() ? -radius_ : radius_),
        section_(round.def_plane()),
        box_(box),
        turned_region_(std::move(turned_region)) {
    for (blend_side const side : {left_side, right_side}) {
      FACE const* face = round.side_face(side);
      supports_[side] = outward_surface(face);
    }
  }

  // The order of the tests matters. Once the pairs of like type and the pairs without a plane are
  // gone, exactly one support is a plane, so the flat side is unambiguous and the casts below
  // hold.
  ffblend_geom_ptr geometry(opt_ref<double> reduced_tol) const {
    surface const *left = supports_.left.get(), *right = supports_.right.get();
    if (is_cone(left) && is_cone(right)) return between_cones();
    if (is_plane(left) && is_plane(right)) return between_planes(reduced_tol);
    if (!is_plane(left) && !is_plane(right)) return nullptr;

    blend_side const flat_side = is_plane(left) ? left_side : right_side;
    surface const& other = *supports_[opposite(flat_side)];
    if (is_cone(&other)) return between_plane_and_cone(support<plane>(flat_side), support<cone>(opposite(flat_side)));
    return planes_and_variable_rounds_may_hold_a_ball() && SUR_is_var_blend(other) ? ball_on_plane(flat_side) : nullptr;
  }

 private:
  template <class Surface>
  Surface const& support(blend_side side) const {
    // The cast is unchecked, so a caller must already have tested that side's type.
    return static_cast<Surface const&>(*supports_[side]);
  }
  template <class Curve>
  Curve const* edge_curve() const {
    // Null both for an edge without geometry and for a curve of another type, so callers can use
    // it as a test as well.
    return edge_->geometry() ? dynamic_cast<Curve const*>(&edge_->geometry()->equation()) : nullptr;
  }
  QELposition contact(blend_side side, QELposition const& centre) const {
    return supports_[side]->find_foot(centre).point;
  }

  point_cur_surf projected(point_cur const& spine, blend_side side) const {
    return project_pc(spine, *supports_[side], NULL_REF, lift_, section_, box_, QELresfit);
  }

  // Projected springs come with their cross surfaces, which earlier versions go without.
  template <class Spring>
  ffblend_geom_ptr finished(point_cur spine, surface const& sf, bool project, Spring own_spring) const {
    auto const spring = [&](blend_side side) { return project ? projected(spine, side).pc() : own_spring(side); };
    point_cur left = spring(left_side), right = spring(right_side);
    return make_handle<ffblend_geom>(std::move(left), std::move(right), std::move(spine), &sf);
  }

  // Expects a line along which the ball touches both supports at fixed places. The spine is turned
  // to agree with the defining plane's normal and rooted level with that plane's root, so that
  // parameter 0 lies in the defining section.
  ffblend_geom_ptr cylinder_round(QELposition const& on_axis, QELunit_vector direction) const {
    if (dot(direction, section_.normal) < 0.0) direction = -direction;
    QELposition const centre = proj_pt_to_line(section_.root_point, on_axis, direction);
    // The tube's major axis points midway between the contacts. When these are diametrically
    // opposite their midpoint is the centre itself and gives no direction, so the next line takes
    // one square to both the contact and the spine.
    QELvector bisector = interpolate(0.5, contact(left_side, centre), contact(right_side, centre)) - centre;
    if (bisector.is_zero()) bisector = cross(contact(left_side, centre) - centre, lift_ * direction);
    // A sine of 0 makes the cone a cylinder. The sign of the cosine turns its normal: away from
    // the axis for a convex round, towards it for a concave one.
    cone const tube(centre, direction, radius_ * normalise(bisector), 1.0, 0.0, round_.convex() ? 1.0 : -1.0);

    // A straight edge lends its parameter scale to the spine. Both springs reuse direction, scale
    // and range, so that one parameter value gives the centre and both contacts of the same
    // section.
    double const scale = edge_curve<straight>() ? edge_curve<straight>()->param_scale : 1.0;
    QELinterval const range = stretch_in_region(straight(centre, direction, scale), turned_region_(), centre);
    auto const line_through = [&](QELposition const& root) {
      straight line(root, direction, scale);
      line.limit(range);
      return point_cur(line, range);
    };
    return finished(line_through(centre), tube, springs_of_exact_rounds_are_projected(),
                    [&](blend_side side) { return line_through(contact(side, centre)); });
  }

  ffblend_geom_ptr between_planes(opt_ref<double> reduced_tol) const {
    plane const &left = support<plane>(left_side), &right = support<plane>(right_side);
    // Nearly flat edges lie very close to their round. The centre is radius / cos(half the angle
    // between the normals) from the edge, so the gap is that less the radius. For radius 1 and
    // normals 0.002 radians apart it is about 5e-7; if that is under the resolution, the tolerance
    // becomes 4.5e-7, which still tells edge and round apart.
    if (double const cosine = dot(left.normal, right.normal); cosine > 0.0 && flat_rounds_tighten_the_resolution()) {
      constexpr double margin = 0.9;
      double const gap = radius_ * (1.0 / std::sqrt(0.5 * (cosine + 1.0)) - 1.0);
      if (radius_ > QELresabs && gap > 0.0 && gap < QELresabs) reduced_tol.set(margin * gap);
    }
    QELposition centre;
    QELunit_vector direction;
    // The spine is the line where the two lifted planes meet. Parallel planes have none, which is
    // reported as a smooth edge rather than answered with null.
    if (!intersect_plane_plane(left.root_point + lift_ * left.normal, left.normal,
                               right.root_point + lift_ * right.normal, right.normal, centre, direction)) {
      bl_sys_error(BL_SMOOTH_EDGE, edge_);
    }
    return cylinder_round(centre, direction);
  }

  // A cylinder lying along the plane gives a straight spine. Any other circular cone needs an
  // elliptical edge and an axis square to the plane, while elliptical cones are refused outright.
  ffblend_geom_ptr between_plane_and_cone(plane const& flat, cone const& conic) const {
    if (!conic.circular()) return nullptr;
    if (conic.cylinder() && perpendicular(conic.base.normal, flat.normal)) return along_cylinder(flat, conic);
    return edge_curve<ellipse>() ? round_cone_on_plane(flat, conic) : nullptr;
  }

  // Of the two lines in which the offsets meet, the one beside the edge. For the largest ball they are one.
  ffblend_geom_ptr along_cylinder(plane const& flat, cone const& cylinder) const {
    constexpr double touching = 1e-3;  // of the resolution
    ellipse const& base = cylinder.base;
    // Offsetting a cylinder by the lift widens it if its normal points outwards and narrows it if
    // inwards. A cylinder of radius 11 whose axis is 7 above the plane, with a lift of 2, gives
    // reach 13 and height 5, hence a half chord of 12.
    double const reach = base.major_axis_length() + (cylinder.cosine_angle < 0.0 ? -lift_ : lift_);
    double const height = flat.signed_distance(base.centre) - lift_;
    double const overlap = reach - std::abs(height);
    if (reach < QELresabs || overlap < -touching * QELresabs) return nullptr;
    // An overlap within the touching tolerance, on either side of zero, counts as tangency. This
    // also keeps a slightly negative value out of the square root.
    double const half_chord_sq = overlap < touching * QELresabs ? 0.0 : reach * reach - height * height;

    QELposition const middle = base.centre - height * flat.normal;
    QELunit_vector const across = normalise(cross(base.normal, flat.normal));
    // The edge's start decides between the two lines, which lie on opposite sides of the middle.
    double const side = dot(edge_->start_pos() - middle, across) > 0.0 ? 1.0 : -1.0;
    return cylinder_round(middle + side * std::sqrt(half_chord_sq) * across, base.normal);
  }

  // The ball in the half plane through a point on a circle about the supports' axis.
  struct meridian {
    QELposition axis_point;  // level with the ball's centre
    QELunit_vector axis;
    QELunit_vector radial;
    QELposition centre;
    left_and_right<QELposition> contacts;

    // Negative beyond the axis.
    double radius_of(QELposition const& point) const { return dot(point - axis_point, radial); }
  };

  // Takes the tangent planes at the feet of the point, lifts them, and cuts them with the half
  // plane through the axis. For planes and cones about that axis this is exact, since their
  // sections there are straight. The point must be off the axis; there is no result if the three
  // planes have no common point.
  std::optional<meridian> ball_in_meridian(QELposition const& point, ellipse const& about) const {
    meridian ball;
    ball.axis = about.normal;
    ball.radial = normalise(perpendicular_part(point - about.centre, about.normal));
    surface_foot const left = supports_.left->find_foot(point), right = supports_.right->find_foot(point);
    if (!intersect_3_planes(left.point + lift_ * left.normal, left.normal, right.point + lift_ * right.normal,
                            right.normal, point, cross(ball.axis, ball.radial), ball.centre)) {
      return std::nullopt;
    }
    ball.axis_point = proj_pt_to_line(ball.centre, about.centre, about.normal);
    ball.contacts.left = ball.centre - lift_ * left.normal;
    ball.contacts.right = ball.centre - lift_ * right.normal;
    return ball;
  }

  // It turns with the blend, and parameter 0 is towards the defining plane's root.
  ffblend_geom_ptr torus_round(meridian const& ball, bool project) const {
    // A root on the axis gives no radial direction, so one lying in the defining plane is used
    // instead.
    QELvector towards_root = perpendicular_part(section_.root_point - ball.axis_point, ball.axis);
    if (towards_root.is_zero()) towards_root = cross(section_.normal, ball.axis);
    QELunit_vector const origin = normalise(towards_root);
    // The triple product has the sign of the section normal's component along axis x origin, the
    // way a right-handed turn sets off from the origin. Flipping the axis when it is negative
    // makes the spine pass forwards through the defining plane.
    QELunit_vector const axis = triple_product(origin, section_.normal, ball.axis) < 0.0 ? -ball.axis : ball.axis;
    // The radius is signed, so a centre beyond the axis starts on the far side. Spine and springs
    // thus share a half plane or its continuation at each parameter.
    auto const circle_of = [&](QELposition const& point) {
      return ellipse(proj_pt_to_line(point, ball.axis_point, axis), axis, ball.radius_of(point) * origin);
    };

    ellipse const path = circle_of(ball.centre);
    // The blend of a ring goes all the way round.
    QELinterval const range =
        edge_->closed() ? path.param_range() : stretch_in_region(path, turned_region_(), section_.root_point);
    auto const arc_of = [&](QELposition const& point) {
      ellipse circle = circle_of(point);
      // A circle that goes all the way round is left unlimited, so that it stays periodic.
      if (range.length() < circle.param_range().length() - QELresnor) circle.limit(range);
      return point_cur(circle, range);
    };
    // The negated lift is the ball's radius for a convex round and minus it for a concave one,
    // turning the normal as the cosine does for a cylinder.
    torus const ring(ball.axis_point, axis, ball.radius_of(ball.centre), -lift_, origin);
    return finished(arc_of(ball.centre), ring, project, [&](blend_side side) { return arc_of(ball.contacts[side]); });
  }

  ffblend_geom_ptr round_cone_on_plane(plane const& flat, cone const& conic) const {
    ellipse const& base = conic.base;
    bool const square = nearly_square_cones_have_exact_rounds()
                            ? std::abs(dot(base.normal, flat.normal)) > 1.0 - QELresabs
                            : biparallel(base.normal, flat.normal);
    if (!square) return nullptr;

    std::optional<meridian> const ball =
        ball_in_meridian(base.centre + base.major_axis, rounds_turn_about_their_cone() ? base : *edge_curve<ellipse>());
    // A ball whose centre reaches the axis does not fit inside the cone.
    if (!ball || ball->radius_of(ball->centre) <= QELresabs) return nullptr;
    // The cosine hardly changes with the angle, by which a wide ring may still be off.
    double const tilt = cross(base.normal, flat.normal).len();
    // The sine of the tilt times the ring's outer reach bounds the error in height. A tilt of 1e-4
    // changes the cosine by only 5e-9, yet at a reach of 50 it amounts to 0.005.
    if (tilt * (ball->radius_of(ball->centre) + radius_) > QELresabs) return nullptr;
    return torus_round(*ball, springs_of_exact_rounds_are_projected());
  }

  // Both axes must run along the line joining the base centres, which puts the cones on one axis.
  // The ball's centre may lie beyond that axis, but its contacts may not.
  ffblend_geom_ptr between_cones() const {
    ellipse const &left = support<cone>(left_side).base, &right = support<cone>(right_side).base;
    ellipse const* rim = edge_curve<ellipse>();
    QELvector const apart = left.centre - right.centre;
    auto const along = [&](ellipse const& base) {
      return base.circular() && std::abs(dot(normalise(apart), base.normal)) > 1.0 - QELresabs;
    };
    if (!rim || !along(left) || !along(right)) return nullptr;
    // The test by angle lets the sideways offset grow with the distance between the centres; this
    // one measures the offset itself.
    if (cones_are_in_line_by_distance() && !perpendicular_part(apart, right.normal).is_zero()) return nullptr;

    std::optional<meridian> const ball = ball_in_meridian(rim->eval_position(0.0), *rim);
    if (!ball) return nullptr;
    double const narrowest = std::min(ball->radius_of(ball->contacts.left), ball->radius_of(ball->contacts.right));
    // A contact beyond the axis is an error, whereas one on the axis, or a centre there, merely
    // has no usable torus and gives null.
    if (narrowest < -QELresabs) bl_sys_error(BL_BLEND_FACES_INTSECT, edge_);
    if (narrowest <= QELresabs || std::abs(ball->radius_of(ball->centre)) <= QELresabs) return nullptr;
    return torus_round(*ball, false);
  }

  // Where the variable round's own ball touches the plane and has this radius.
  ffblend_geom_ptr ball_on_plane(blend_side flat_side) const {
    plane const& flat = support<plane>(flat_side);
    plane const lifted(flat.root_point + lift_ * flat.normal, flat.normal);
    auto const& variable = *spl_sur_of<var_blend_spl_sur>(*supports_[opposite(flat_side)]);
    curve const& path = variable.def_curve();
    curve_surf_list const hits =
        d3_cu_sf_int(path, path.param_range(), lifted, lifted.param_range(get_face_box(round_.side_face(flat_side))));
    // Only a single meeting identifies the ball; with several there is nothing here to choose
    // between them.
    if (!hits || hits->next) return nullptr;

    v_bl_contacts const slice = variable.get_slice(hits->param, 1);
    auto const fits = [&](double radius) { return std::abs(std::abs(radius) - radius_) < QELresnor; };
    if (slice.level < 1 || !std::ranges::all_of(slice.radius, fits)) return nullptr;
    // The variable round's section must lie parallel to the plane, because its circle is about to
    // serve as the spring on that side.
    if (std::abs(dot(slice.normal, flat.normal)) <= 1.0 - QELresnor) return nullptr;

    ellipse circle(hits->int_point, flat.normal, slice.left_pt() - hits->int_point);
    auto const against = [&](QELvector const& way) {
      // Only a direction almost exactly opposite to the edge's counts, judged where the circle
      // starts, at the section's left contact.
      return dot(circle.eval_direction(0.0), normalise(way)) < QELresnor - 1.0;
    };
    if (against(edge_->start_deriv()) || against(edge_->end_deriv())) circle.negate();

    ffblend_geom_ptr const geom = make_handle<ffblend_geom>();
    // The ball stands still, so the spine is a point. The surface is set only if both springs
    // prove to lie on the sphere; otherwise the geometry is returned without one.
    geom->spine = point_cur(hits->int_point, 0.0);
    geom->spring(opposite(flat_side)) = point_cur(circle);
    point_cur_surf const touch = projected(geom->spine, flat_side);
    if (touch.kind() == pcs_point_curve) geom->spring(flat_side) = touch.pc();
    sphere const ball(hits->int_point, -lift_);
    if (geom->left_spring.on_sphere(ball) && geom->right_spring.on_sphere(ball)) geom->blend_surf = ball.copy_surf();
    return geom;
  }

  ATTRIB_CONST_ROUND& round_;
  EDGE const* edge_;
  double radius_;
  double lift_;  // of the ball's centre above the supports
  plane section_;
  QELbox box_;
  // Called where a line or an arc has to be cut to length; a closed ring and a standing ball do
  // without it.
  std::function<turned_box()> turned_region_;
  left_and_right<std::unique_ptr<surface>> supports_;  // with their faces' normals
};

}  // namespace

ffblend_geom_ptr find_ffblend_geometry_special_case(ATTRIB_CONST_ROUND& round, bool open_at_start, bool open_at_end,
                                                    segend* start, segend* end, opt_ref<QELbox const> region,
                                                    opt_ref<double> reduced_tol) {
  QEL_TRACE(blending_module_header, 30, "\n\nfind_ffblend_geometry_special_case:");
  auto const usable = [](FACE const* face) { return face && face->geometry() && face->sides() == single_sided; };
  if (!round.blended_edge() || !usable(round.left_face()) || !usable(round.right_face())) return nullptr;
  QELbox const box = region ? *region : round.find_ffblend_region(open_at_start, open_at_end, start, end);
  // Captures the arguments by reference, which is sound because the analytic_round that holds it
  // is a temporary and is gone before this function returns.
  auto const turned_region = [&] {
    return region ? turned_box(*region) : region_along_edge(round, open_at_start, open_at_end, start, end);
  };
  return analytic_round(round, box, turned_region).geometry(reduced_tol);
}

}  // namespace qel
