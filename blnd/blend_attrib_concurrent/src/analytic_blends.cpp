// Blends whose surface is known beforehand: between planes, between coaxial planes, cylinders and cones, and where the
// ball turns on the spot.
#include <cmath>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/intersect/linear.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Cylinders pass too, as the cones whose cylinder() holds. An elliptical section gives null, since
// the ball's centre would not then go round in a circle.
cone const* as_circular_cone(surface const* shape) {
  auto const* const found = as<cone>(shape);
  return found && found->circular() ? found : nullptr;
}

// The cut of a support with the half plane through the axis. It is straight for a flat across the
// axis, a cylinder and a cone, so one point and the normal there describe all of it.
struct meridian_line {
  QELposition point;
  QELunit_vector normal;
};

// Tries the closed forms on the first slice, which must already have its contacts, centre and
// spine direction. What fits goes into the march as surface, curves and kind; where nothing does,
// the kind is left as it was. Radii are read at v = 0, so the definition has to be constant.
class analytic_search {
 public:
  analytic_search(march_record& march, bool chamfer, surface const* left, surface const* right, bool left_reversed,
                  bool right_reversed)
      : march_(march),
        slice_(*march.first_slice),
        chamfer_(chamfer),
        shape_{left, right},
        reversed_{left_reversed, right_reversed} {}

  // The tube is tried after the swept forms have failed, as it would overwrite their surface. A
  // chamfer has no ball to turn there.
  void run() {
    look_for_swept_surface();
    if (march_.analytic_kind == marched_blend && !chamfer_) turn_in_tube();
  }

 private:
  // Both planes give a straight blend. Otherwise one support must be a circular cone or cylinder,
  // and the other a plane or another such cone; the rest is left to the march.
  void look_for_swept_surface() {
    plane const* const planes[] = {as<plane>(shape_[0]), as<plane>(shape_[1])};
    cone const* const cones[] = {as_circular_cone(shape_[0]), as_circular_cone(shape_[1])};
    if (planes[0] && planes[1]) return between_planes(planes[0]->normal * planes[1]->normal);
    // The left support is preferred when both are round. If neither is, side is 1 and round is
    // null.
    int const side = cones[0] ? 0 : 1;
    cone const* const round = cones[side];
    if (!round || !(planes[1 - side] || cones[1 - side])) return;
    QELunit_vector const axis = round->base.normal;
    if (plane const* const flat = planes[1 - side]) {
      if (biparallel(axis, flat->normal)) return round_the_axis(round->base.centre, axis);
      // With the plane parallel to the cylinder's axis, both offset supports are ruled along that
      // axis, and so the centre runs straight. On a true cone the radius would change on the way.
      if (!chamfer_ && round->cylinder() && std::fabs(axis % flat->normal) < QELresnor) along_a_cylinder(axis);
    } else if (!chamfer_ && is_cone_cone_coaxial_case(shape_[0], shape_[1])) {
      round_the_axis(round->base.centre, axis);
    }
  }

  bool convex() const { return march_.convexity == blend_is_convex; }
  QELposition const& spring(int side) const { return slice_.get_spring_pos(side); }

  void set_straight_curves(QELposition const& centre, QELunit_vector const& along) {
    march_.analytic_spine = std::make_unique<straight>(centre, along);
    for (int const side : {0, 1}) march_.analytic_spring[side] = std::make_unique<straight>(spring(side), along);
  }

  template <class Shape>
  void set_surface(analytic_blend_kind kind, Shape const& shape) {
    // The kind is what the caller tests for success, so it is set together with the surface.
    march_.analytic_kind = kind;
    march_.analytic_surface = shape.copy_surf();
    // Out of the body: away from the ball of a convex blend, and towards that of a concave one.
    QELvector const outwards = spring(0) - slice_.spine_pos;
    // The sum of the two arms points from the centre to the middle of the blend. With springs at
    // (1, 0, 0) and (0, 1, 0) round a centre at the origin and radius 1, it is (1, 1, 0): the test
    // point is (0.71, 0.71, 0) on a round and (0.5, 0.5, 0) on a chamfer.
    QELvector const middle = outwards + (spring(1) - slice_.spine_pos);
    QELposition const on_blend =
        slice_.spine_pos + (chamfer_ ? 0.5 * middle : march_.radius(0.0, 0) * normalise(middle));
    QELunit_vector const normal = march_.analytic_surface->point_normal(on_blend);
    // A normal along middle leads away from the centre, as a convex blend wants it. Where the two
    // disagree the surface is turned over, so callers need not mind the sign with which they build
    // it.
    if ((normal % middle > 0.0) != convex()) march_.analytic_surface->negate();
  }

  QELunit_vector with_blend(QELvector const& line) const {
    return normalise(line % slice_.get_spine_dir() < 0.0 ? -line : line);
  }

  void between_planes(QELvector const& line) {
    QELunit_vector const along = with_blend(line);
    set_straight_curves(slice_.spine_pos, along);
    // The normal is square to both the run of the blend and the line between the springs. Its sign
    // is settled in set_surface.
    if (chamfer_) return set_surface(analytic_plane, plane(spring(1), along * (spring(0) - spring(1))));
    set_cylinder(along);
  }

  void along_a_cylinder(QELunit_vector const& axis) {
    QELunit_vector const along = with_blend(axis);
    set_straight_curves(slice_.spine_pos, along);
    set_cylinder(along);
  }

  // A cylinder is made as a cone of ratio 1, sine 0 and cosine 1, with its major axis towards the
  // middle between the springs.
  void set_cylinder(QELunit_vector const& along) {
    QELvector const middle = interpolate(0.5, spring(0), spring(1)) - slice_.spine_pos;
    set_surface(analytic_cylinder,
                cone(slice_.spine_pos, along, march_.radius(0.0, 0) * normalise(middle), 1.0, 0.0, 1.0));
  }

  // The support in the half plane from the axis through the contacts.
  meridian_line support_line(int side, QELposition const& root, QELunit_vector const& axis,
                             QELunit_vector const& outwards) const {
    QELposition point;
    if (auto const* flat = as<plane>(shape_[side])) {
      // Where the axis meets the plane, provided that the normal is parallel to the axis. For an
      // axis z through the origin and a root point (5, 3, 2) this is (0, 0, 2).
      point = root + ((flat->root_point - root) % axis) * axis;
    } else {
      ellipse const& base = as<cone>(shape_[side])->base;
      // The base circle is centred on the common axis, so its radius along outwards lands in the
      // half plane.
      point = base.centre + base.major_axis_length() * outwards;
    }
    // The normal of the face rather than of its surface, as the offsets are measured from the
    // face's own side.
    QELunit_vector const normal = shape_[side]->point_normal(point);
    return {point, reversed_[side] ? -normal : normal};
  }

  // Reduces the blend to a circle touching two lines in a half plane, then turns it about the
  // axis. The early returns come before anything is stored, so the march keeps its state when
  // there is no solution.
  void round_the_axis(QELposition const& root, QELunit_vector const& line) {
    // Away from the axis, where a flat support may have its contact.
    QELvector const radial[] = {across_axis(spring(0), root, line), across_axis(spring(1), root, line)};
    QELvector const& longer = radial[0].len() > radial[1].len() ? radial[0] : radial[1];
    // With both contacts on the axis there is no direction to choose the half plane by.
    if (longer.len() < QELresabs) return;
    QELunit_vector const outwards = normalise(longer);
    QELunit_vector const axis = with_blend_round(line, outwards);

    meridian_line const lines[] = {support_line(0, root, axis, outwards), support_line(1, root, axis, outwards)};
    double const offsets[] = {march_.offset_sign() * march_.radius(0.0, 0),
                              march_.offset_sign() * march_.radius(0.0, 1)};
    QELposition centre;
    // The centre lies on both supports moved by their offsets, and in the half plane. Take a flat
    // z = 0 with normal +z, a cylinder of radius 5 with its normal outwards, and offsets of +1:
    // the centre is 6 from the axis at height 1, with contacts at (6, 0) and (5, 1). Two coaxial
    // cylinders give parallel planes and no centre.
    if (!intersect_3_planes(lines[0].point + offsets[0] * lines[0].normal, lines[0].normal,
                            lines[1].point + offsets[1] * lines[1].normal, lines[1].normal, root, axis * outwards,
                            centre))
      return;
    QELposition const contacts[] = {centre - offsets[0] * lines[0].normal, centre - offsets[1] * lines[1].normal};
    // Signed, so that a centre which has passed over to the far side of the axis shows as negative
    // and is refused. One within tolerance of the axis goes on, to become a sphere.
    double const turning_radius = across_axis(centre, root, axis) % outwards;
    if (turning_radius < -QELresabs) return;

    // None for a point on the axis, where the ball turns.
    auto const circle = [&](QELposition const& point) -> std::unique_ptr<ellipse> {
      QELvector const arm = across_axis(point, root, axis);
      return arm.len() < QELresabs ? nullptr : std::make_unique<ellipse>(point - arm, axis, arm);
    };
    // Null when the centre is on the axis, which the choice between sphere and torus below relies
    // on.
    march_.analytic_spine = circle(centre);
    for (int const side : {0, 1}) march_.analytic_spring[side] = circle(contacts[side]);
    if (chamfer_) return set_chamfer_cone(axis, contacts[0], contacts[1], root);
    if (!march_.analytic_spine) {
      return set_surface(analytic_sphere, sphere(centre, march_.radius(0.0, 0), axis, outwards));
    }
    // The torus is centred at the foot of the ball's centre on the axis. In the example above that
    // is height 1, with radii 6 and 1.
    set_surface(analytic_torus,
                torus(centre - turning_radius * outwards, axis, turning_radius, march_.radius(0.0, 0), outwards));
  }

  // The part of the arm square to the axis, whose length is the distance from it. For (3, 4, 7)
  // about z through the origin it is (3, 4, 0), of length 5.
  static QELvector across_axis(QELposition const& point, QELposition const& root, QELunit_vector const& axis) {
    QELvector const arm = point - root;
    return arm - (arm % axis) * axis;
  }

  // A point at outwards moves along axis * outwards when it turns right-handed about the axis, and
  // this must agree with the spine direction.
  QELunit_vector with_blend_round(QELunit_vector const& axis, QELunit_vector const& outwards) const {
    return (axis * outwards) % slice_.get_spine_dir() < 0.0 ? -axis : axis;
  }

  // Where one support is a round of the same size, the ball fills it, and turns until the other support lets it go.
  void turn_in_tube() {
    double const radius = march_.radius(0.0, 0);
    for (int const side : {0, 1}) {
      std::unique_ptr<curve> path;
      // The radius of the support may come with either sign, so sizes are compared. The path is
      // the centre line of that support, and without one there is no tube.
      if (std::fabs(std::fabs(blend_surface_radius(*shape_[side], path)) - radius) > QELresabs || !path) continue;
      QELposition centre;
      // The ball fills the tube only if its centre is on that centre line; an equal radius alone
      // is not enough.
      double const t = path->point_perp(slice_.spine_pos, centre);
      if (!same_point(centre, slice_.spine_pos)) continue;
      QELvector const arm = spring(side) - centre;
      QELunit_vector const axis = with_blend_round(path->eval_direction(t), normalise(arm));
      // The spring in the tube goes round the path's direction. The other contact becomes the pole
      // of the sphere, and neither it nor the spine is given a curve.
      march_.analytic_spring[side] = std::make_unique<ellipse>(centre, axis, arm);
      QELvector const pole = spring(1 - side) - centre;
      return set_surface(analytic_sphere, sphere(centre, radius, pole, arm));
    }
  }

  void set_chamfer_cone(QELunit_vector const& axis, QELposition const& first, QELposition const& second,
                        QELposition const& root) {
    QELvector const arms[] = {across_axis(first, root, axis), across_axis(second, root, axis)};
    // Along the axis and away from it, from the first contact to the second. From (6, 0) to (5, 1)
    // the rise is 1 and the widening -1, so the sine is -0.71 and the cosine 0.71.
    double const rise = (second - first) % axis;
    double const widening = arms[1].len() - arms[0].len();
    double const slant = std::hypot(rise, widening);
    // The cone's axis is turned to lead from the first contact to the second, which keeps the
    // cosine from being negative and gives the widening its proper sign.
    QELunit_vector const upwards = rise < 0.0 ? -axis : axis;
    // One of them may be the apex.
    bool const from_second = arms[1].len() > arms[0].len();
    // The base is put at the wider circle, because an arm of no length could not define a cone.
    QELvector const& arm = arms[from_second ? 1 : 0];
    QELposition const centre = (from_second ? second : first) - arm;
    set_surface(analytic_cone, cone(centre, upwards, arm, 1.0, widening / slant, std::fabs(rise) / slant));
  }

  march_record& march_;
  blend_slice& slice_;
  bool chamfer_;
  surface const* shape_[2];
  bool reversed_[2];
};

}  // namespace

bool is_cone_cone_coaxial_case(surface const* first, surface const* second) {
  cone const* const cones[] = {as_circular_cone(first), as_circular_cone(second)};
  if (!cones[0] || !cones[1] || !biparallel(cones[0]->base.normal, cones[1]->base.normal)) return false;
  QELvector const apart = cones[0]->base.centre - cones[1]->base.centre;
  // Nearly all of the distance between the centres must lie along the axis. For (0, 0, 10) about z
  // both sides agree; for (3, 0, 4) it is 4 against 5, and the axes are apart. Centres that
  // coincide pass.
  return std::fabs(apart % cones[1]->base.normal) > apart.len() - QELresnor;
}

// Both supports must be faces and the radius constant, or the march stays as it is. The first
// slice has to be filled before the call.
bool ATTRIB_CONC_BLEND::check_if_analaytic_surface() {
  FACE const* const faces[] = {entity_cast<FACE>(support(0)->entity), entity_cast<FACE>(march_->support(1)->entity)};
  if (!faces[0] || !faces[1] || !definition_->is_const()) return false;
  analytic_search(*march_, is_chamfer(), &faces[0]->geometry()->equation(), &faces[1]->geometry()->equation(),
                  faces[0]->sense() == REVERSED, faces[1]->sense() == REVERSED)
      .run();
  return march_->analytic_kind != marched_blend;
}

}  // namespace qel
