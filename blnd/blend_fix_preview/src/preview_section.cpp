/*
 * Works out the cross-section of a chamfer or a round at one point of an edge. For a round, each
 * support becomes a plane or a cylinder that gives a locus for the ball's centre. The two loci are
 * intersected, and the springs and end derivatives follow from the centre. The radius keeps its
 * sign throughout: the centre lies `radius` along each face's normal from the contact, so a
 * negative one puts it behind the faces.
 */
#include "blnd/blend_fix_preview/src/preview_section.hpp"

#include "kernel/base/fine_resolution.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"

namespace qel {

namespace {

// Where the ball's centre may lie in the plane of the section: on a line, or on a circle about a cylinder's axis.
struct centre_locus {
  QELunit_vector normal;
  std::optional<QELposition> axis;
  double sense = 1.0;  // 1 when the face's normal leaves the axis
  double radius = 0.0;

  QELvector contact_normal(QELposition const& centre) const {
    return axis ? sense * normalise(centre - *axis) : QELvector(normal);
  }
};

// A convex cylinder of radius 5 and a ball radius of -1 give a circle of radius 4, a concave one 5
// + 1 = 6.
centre_locus locus_of(preview_support const& support, QELunit_vector const& direction, double ball_radius) {
  std::unique_ptr<surface> const proxy = make_ana_sf(support.foot, support.normal, support.curvature, direction);
  auto const* const cylinder = as<cone>(proxy.get());
  if (!cylinder) return {support.normal, std::nullopt};
  double const sense = cylinder->cosine_angle;
  return {support.normal, cylinder->base.centre, sense, cylinder->base.major_axis.len() + sense * ball_radius};
}

QELposition nearer(QELposition const& point, QELposition const& middle, QELvector const& spread) {
  return dot(point - middle, spread) >= 0.0 ? middle + spread : middle - spread;
}

// Takes both planes through the edge point. Opposite normals would divide by zero, but
// round_section returns before that.
QELposition between_planes(preview_site const& site, double radius) {
  QELvector const left = site.supports[0].normal;
  QELvector const right = site.supports[1].normal;
  return site.point + radius / (1.0 + dot(left, right)) * (left + right);
}

std::optional<QELposition> between_plane_and_cylinder(preview_site const& site, centre_locus const& flat,
                                                      centre_locus const& round, double radius) {
  QELvector const across = flat.normal - dot(flat.normal, site.direction) * site.direction;
  double const height = (radius + dot(flat.normal, site.point - *round.axis)) / across.len();
  // Written as a negation so that a NaN, from a plane square to the direction, is turned away too.
  if (!(std::abs(height) <= round.radius)) return std::nullopt;
  QELunit_vector const up = normalise(across);
  double const half_chord = std::sqrt(round.radius * round.radius - height * height);
  return nearer(site.point, *round.axis + height * up, half_chord * cross(up, site.direction));
}

std::optional<QELposition> between_cylinders(preview_site const& site, centre_locus const& left,
                                             centre_locus const& right) {
  QELvector const join = *right.axis - *left.axis;
  // Distance from the left axis to the common chord: radii 4 and 3 with axes 5 apart give 32 / 10
  // = 3.2, and a half chord of 2.4. Coaxial cylinders give an infinity or a NaN, which fails the
  // next test.
  double const along = (left.radius * left.radius - right.radius * right.radius + join.len_sq()) / (2.0 * join.len());
  if (!(std::abs(along) <= left.radius)) return std::nullopt;
  double const half_chord = std::sqrt(left.radius * left.radius - along * along);
  return nearer(site.point, *left.axis + along * normalise(join), half_chord * normalise(cross(join, site.direction)));
}

}  // namespace

std::unique_ptr<surface> make_ana_sf(QELposition const& foot, QELunit_vector const& normal, double curvature,
                                     QELunit_vector const& direction) {
  if (std::abs(curvature) < curvature_tolerance()) return std::make_unique<plane>(foot, normal);
  // Runs from the axis to the foot. A curvature of -0.5 makes it -2 times the normal, so the axis
  // lies 2 in front of the face.
  QELvector const spoke = normal / curvature;
  return std::make_unique<cone>(ellipse(foot - spoke, direction, spoke), 0.0, curvature < 0.0 ? -1.0 : 1.0);
}

preview_section chamfer_section(preview_site const& site, double left_range, double right_range) {
  // The operands swap places between the sides, so that the offsets leave the edge on opposite
  // hands.
  QELposition const left = site.point + left_range * cross(site.supports[0].normal, site.direction);
  QELposition const right = site.point + right_range * cross(site.direction, site.supports[1].normal);
  return {{left, right}, {right - left, right - left}};
}

std::optional<preview_section> round_section(preview_site const& site, double radius) {
  double const sine = cross(site.supports[0].normal, site.supports[1].normal).len();
  // Faces almost tangent to each other also shrink the section to the edge point.
  if (std::abs(radius) < QELresabs || sine * std::abs(radius) < QELresabs)
    return preview_section{{site.point, site.point}, {}};

  std::array const loci{locus_of(site.supports[0], site.direction, radius),
                        locus_of(site.supports[1], site.direction, radius)};
  auto const& [left, right] = loci;
  // A ball too big for a concave cylinder leaves no circle: 3 - 5 = -2.
  if ((left.axis && left.radius < QELresabs) || (right.axis && right.radius < QELresabs)) return std::nullopt;
  std::optional<QELposition> const centre = left.axis && right.axis ? between_cylinders(site, left, right)
                                            : left.axis  ? between_plane_and_cylinder(site, right, left, radius)
                                            : right.axis ? between_plane_and_cylinder(site, left, right, radius)
                                                         : between_planes(site, radius);
  if (!centre) return std::nullopt;

  std::array const normals{left.contact_normal(*centre), right.contact_normal(*centre)};
  preview_section section{{*centre - radius * normals[0], *centre - radius * normals[1]}, {}};
  // Coinciding springs leave no usable axis for the derivatives.
  if (same_point(section.springs[0], section.springs[1])) return section;
  QELvector const axis = cross(normals[0], normals[1]);
  double const angle = orvo_atan2(axis.len(), dot(normals[0], normals[1]));
  // The length is that of the arc, as the parameter runs over [0, 1]: a quarter turn at radius 2
  // gives about 3.14.
  for (int const side : {0, 1}) section.derivatives[side] = radius * angle * normalise(cross(normals[side], axis));
  return section;
}

}  // namespace qel
