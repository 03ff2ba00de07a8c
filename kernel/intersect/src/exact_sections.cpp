// These curves could be marched as well (general_section.cpp). But in closed form they are exact and cost next to
// nothing, and the sizes of two surfaces tell at once whether they cross, touch or miss each other.
#include "kernel/intersect/src/exact_sections.hpp"

#include <algorithm>
#include <cmath>
#include <optional>

#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/intersect/linear.hpp"

namespace qel {

namespace {

constexpr double unbounded_extent = 1000.0;  // The size assumed of a model when there is no box.
constexpr double widest_parallel_angle = 1e-7;
constexpr double nearly_parabolic = 1e-6;

// A line or circle in a plane: the outline of a surface of revolution, or the section of a cylinder.
struct profile {
  QELpar_vec point;  // On the line, or the centre.
  QELpar_vec direction;
  double radius = 0.0;

  bool round() const { return radius > 0.0; }
};

struct profile_meetings {
  QELpar_vec at[2];
  int count = 0;
  bool tangent = false;
  bool coincident = false;
};

profile_meetings chord_ends(QELpar_vec const& middle, QELpar_vec const& along, double half_length_sq) {
  QELpar_vec const half = orvo_sqrt(half_length_sq) * along;
  return {.at = {middle - half, middle + half}, .count = 2};
}

profile_meetings touching_at(QELpar_vec const& point) { return {.at = {point, point}, .count = 1, .tangent = true}; }

profile_meetings meet_lines(profile const& a, profile const& b, double parallel_angle) {
  double const sine = cross(a.direction, b.direction);
  double const apart = cross(b.point - a.point, b.direction);
  if (std::fabs(sine) <= parallel_angle) return {.at = {}, .coincident = std::fabs(apart) <= QELresabs};
  return {.at = {a.point + (apart / sine) * a.direction, {}}, .count = 1};
}

// Within QELresabs of the radius the line counts as touching, at one point rather than two close
// ones. Radius 5 and distance 3 give a squared half chord of 2 * 8 = 16, so the ends lie 4 to each
// side of the foot.
profile_meetings meet_line_and_circle(profile const& line, profile const& circle) {
  QELpar_vec const foot = line.point + dot(circle.point - line.point, line.direction) * line.direction;
  double const apart = (foot - circle.point).len();
  if (apart > circle.radius + QELresabs) return {};
  if (apart >= circle.radius - QELresabs) return touching_at(foot);
  return chord_ends(foot, line.direction, (circle.radius - apart) * (circle.radius + apart));
}

profile_meetings meet_circles(profile const& a, profile const& b) {
  double const apart = (b.point - a.point).len();
  double const sum = a.radius + b.radius;
  double const difference = a.radius - b.radius;
  if (apart <= QELresabs) return {.at = {}, .coincident = std::fabs(difference) <= QELresabs};
  if (apart > sum + QELresabs || apart < std::fabs(difference) - QELresabs) return {};
  QELpar_vec const towards = (b.point - a.point) / apart;
  if (apart >= sum - QELresabs) return touching_at(a.point + 0.5 * (a.radius + apart - b.radius) * towards);
  // The middle between the two edges where one circle touches the other from within. Radii 5 and 2
  // at distance 3 give 0.5 * (3 + 7) = 5; with the radii exchanged it is 0.5 * (3 - 7) = -2, on
  // the far side of a's centre.
  if (apart <= std::fabs(difference) + QELresabs)
    return touching_at(a.point + 0.5 * (apart + std::copysign(sum, difference)) * towards);
  // The distance from a's centre to the common chord. Radii 4 and 3 at distance 5 give 0.5 * (5 +
  // 7 / 5) = 3.2, and the ends lie sqrt(0.8 * 7.2) = 2.4 off the line of centres.
  double const along = 0.5 * (apart + sum * difference / apart);
  return chord_ends(a.point + along * towards, {-towards.dv, towards.du}, (a.radius - along) * (a.radius + along));
}

profile_meetings meet(profile const& a, profile const& b, double parallel_angle) {
  if (a.round()) return b.round() ? meet_circles(a, b) : meet_line_and_circle(b, a);
  return b.round() ? meet_line_and_circle(a, b) : meet_lines(a, b, parallel_angle);
}

struct axis_line {
  QELposition root;
  QELunit_vector direction;
  QELunit_vector zero_angle;

  double height_of(QELposition const& point) const { return dot(point - root, direction); }
  bool holds(QELposition const& point) const {
    return perpendicular_part(point - root, direction).is_zero(0.5 * QELresabs);
  }
};

// A cone's base, by the conjugate semi-diameters of which one rises most above a plane and the other not at all.
struct tilted_base {
  // Heights of 3 and 4 for the two axes give a rise of 5: rising becomes 0.6 major + 0.8 minor, at
  // height 1.8 + 3.2 = 5, and level 0.6 minor - 0.8 major, at height 2.4 - 2.4 = 0. A base
  // parallel to the plane has rise 0 and keeps its own axes.
  tilted_base(ellipse const& base, QELunit_vector const& normal) : rising(base.major_axis), level(base.minor_axis()) {
    double const a = dot(rising, normal);
    double const b = dot(level, normal);
    rise = std::hypot(a, b);
    if (rise == 0.0) return;
    rising = (a * base.major_axis + b * level) / rise;
    level = (a * level - b * base.major_axis) / rise;
  }

  QELvector rising;
  QELvector level;
  double rise;
};

double taper_of(cone const& shape) { return shape.sine_angle / shape.cosine_angle; }

// Of the sphere about a point of the axis that touches the cone all round; negative beyond the apex.
double inscribed_radius(cone const& shape, QELposition const& centre) {
  // Base radius 3, sine 0.6 and cosine 0.8 at height 4 give (3 + 4 * 0.75) * 0.8 = 4.8. The cone
  // must be circular, since one axis length stands for the whole base.
  double const height = dot(centre - shape.base.centre, shape.base.normal);
  return (shape.base.major_axis_length() + height * taper_of(shape)) * std::fabs(shape.cosine_angle);
}

class section_finder {
 public:
  // Before clamping, this is the angle at which two directions drift apart by half of QELresabs
  // over the box. Adding QELresabs to the diagonal keeps a box without extent from dividing by
  // zero.
  explicit section_finder(QELbox const& box)
      : box_(box),
        parallel_angle_(std::clamp(0.5 * QELresabs / (box.finite() ? box.diagonal() + QELresabs : unbounded_extent),
                                   QELresnor, widest_parallel_angle)) {}

  // The type code of the first is not above that of the second.
  exact_section find(surface const& a, surface const& b) && {
    found_.complete = solve(a, b);
    return std::move(found_);
  }

 private:
  // Tells whether found_ holds the whole section: true with nothing found means a miss, while
  // false may still leave some curves there. The common axis is tried early, so that only pairs
  // without a shared axis of revolution go on to the other methods.
  bool solve(surface const& a, surface const& b) {
    if (SUR_is_plane(b)) return two_planes(as<plane>(a), as<plane>(b));
    if (b.type() > torus_type) return false;
    if (about_common_axis(a, b)) return true;
    if (SUR_is_torus(b)) return meridians(as<torus>(b), a);
    if (!SUR_is_cone(b)) return false;
    auto const& second = as<cone>(b);
    return SUR_is_plane(a) ? plane_and_cone(as<plane>(a), second) : two_cones(as<cone>(a), second);
  }

  bool aligned(QELvector const& a, QELvector const& b) const { return biparallel(a, b, parallel_angle_); }

  // Directions that are only nearly parallel are compared where it matters.
  QELposition focus(QELposition const& otherwise) const { return box_.finite() ? box_.mid() : otherwise; }

  void add_line(QELposition const& root, QELvector const& direction, bool tangent) {
    found_.curves.push_back({std::make_unique<straight>(root, direction), tangent});
  }

  bool two_planes(plane const& a, plane const& b) {
    // Starting from the middle of the box, dropped onto a, compares nearly parallel planes where
    // the model is.
    QELposition root = focus(a.root_point);
    root -= a.signed_distance(root) * a.normal;
    QELunit_vector direction;
    if (aligned(a.normal, b.normal)) {
      found_.coincident = std::fabs(b.signed_distance(root)) <= QELresabs;
    } else if (intersect_plane_plane(root, a.normal, b.root_point, b.normal, root, direction)) {
      add_line(root, direction, false);
    }
    return true;
  }

  // ---- Surfaces of revolution. A profile's coordinates are the distance from the axis and the height along it.

  static std::optional<axis_line> own_axis(surface const& shape) {
    if (SUR_is_cone(shape)) {
      ellipse const& base = as<cone>(shape).base;
      return axis_line{base.centre, base.normal, normalise(base.major_axis)};
    }
    if (!SUR_is_torus(shape)) return std::nullopt;
    auto const& ring = as<torus>(shape);
    return axis_line{ring.centre, ring.normal, ring.origin_dir};
  }

  static axis_line likely_axis(surface const& a, surface const& b) {
    if (auto const axis = own_axis(a)) return *axis;
    if (auto const axis = own_axis(b)) return *axis;
    // Neither surface has an axis of its own, so b must be a sphere: two planes were settled in
    // solve, and the type order puts a plane first.
    auto const& ball = as<sphere>(b);
    QELvector direction = SUR_is_plane(a) ? QELvector(as<plane>(a).normal) : ball.centre - as<sphere>(a).centre;
    if (direction.is_zero(QELresmch)) direction = ball.pole_dir;
    return {ball.centre, normalise(direction),
            biparallel(direction, ball.pole_dir) ? ball.uv_oridir
                                                 : normalise(perpendicular_part(ball.pole_dir, normalise(direction)))};
  }

  // Gives nothing when the surface is not one of revolution about this axis. A plane at height h
  // yields h whichever way its normal points, as the distance and the dot product change sign
  // together.
  std::optional<profile> outline(surface const& shape, axis_line const& axis) const {
    if (SUR_is_plane(shape)) {
      auto const& flat = as<plane>(shape);
      if (!aligned(flat.normal, axis.direction)) return std::nullopt;
      return profile{{0.0, -flat.signed_distance(axis.root) / dot(flat.normal, axis.direction)}, {1.0, 0.0}};
    }
    if (SUR_is_sphere(shape)) {
      auto const& ball = as<sphere>(shape);
      if (!axis.holds(ball.centre)) return std::nullopt;
      return profile{{0.0, axis.height_of(ball.centre)}, {}, std::fabs(ball.radius)};
    }
    axis_line const own = *own_axis(shape);
    if (!aligned(own.direction, axis.direction) || !axis.holds(own.root)) return std::nullopt;
    if (SUR_is_torus(shape)) {
      auto const& ring = as<torus>(shape);
      return profile{{ring.major_radius, axis.height_of(own.root)}, {}, std::fabs(ring.minor_radius)};
    }
    auto const& funnel = as<cone>(shape);
    if (!funnel.circular()) return std::nullopt;
    return profile{{funnel.base.major_axis_length(), axis.height_of(own.root)},
                   {funnel.sine_angle, dot(own.direction, axis.direction) * funnel.cosine_angle}};
  }

  // Each meeting of the outlines sweeps out a circle. A sphere of radius 5 about the root and a
  // plane at height 3 meet at (-4, 3) and (4, 3): the first is a mirror image and is dropped, the
  // second gives a circle of radius 4. A meeting on the axis leaves a single point.
  bool about_common_axis(surface const& a, surface const& b) {
    axis_line const axis = likely_axis(a, b);
    std::optional<profile> const first = outline(a, axis);
    std::optional<profile> const second = outline(b, axis);
    if (!first || !second) return false;
    profile_meetings const meetings = meet(*first, *second, parallel_angle_);
    found_.coincident = meetings.coincident;
    for (QELpar_vec const& at : std::span(meetings.at, meetings.count)) {
      QELposition const centre = axis.root + at.dv * axis.direction;
      if (at.du > QELresabs) {
        found_.curves.push_back(
            {std::make_unique<ellipse>(centre, axis.direction, at.du * axis.zero_angle), meetings.tangent});
      } else if (at.du >= -QELresabs) {
        found_.points.push_back(centre);
      }
    }
    return true;
  }

  // ---- Cones

  // `ruling(offset)` adds the generator through the base's centre plus the offset.
  template <class Ruling>
  static void rulings_in_plane(tilted_base const& base, double centre_height, double tolerance, Ruling const& ruling) {
    // A base point at angle t from rising has height centre_height + rise * cos(t), and its
    // generator lies in the plane where that is 0. Rise 5 and centre height 3 give cosine -0.6 and
    // sine 0.8, so two rulings; where the height equals the rise they merge into one tangent
    // ruling.
    if (std::fabs(centre_height) > base.rise + tolerance) return;
    if (std::fabs(centre_height) >= base.rise - tolerance)
      return ruling((-centre_height / base.rise) * base.rising, true);
    double const cosine = -centre_height / base.rise;
    double const sine = orvo_sqrt((1.0 - cosine) * (1.0 + cosine));
    for (double sense : {-1.0, 1.0}) ruling(cosine * base.rising + sense * sine * base.level, false);
  }

  void plane_and_cylinder(plane const& flat, cone const& tube) {
    ellipse const& base = tube.base;
    double const slope = dot(base.normal, flat.normal);
    if (std::fabs(slope) <= parallel_angle_) {
      QELposition const centre = proj_pt_to_line(focus(base.centre), base.centre, base.normal);
      rulings_in_plane(tilted_base(base, flat.normal), flat.signed_distance(centre), QELresabs,
                       [&](QELvector const& offset, bool tangent) { add_line(centre + offset, base.normal, tangent); });
      return;
    }
    // Sliding along the axis into the plane keeps conjugate semi-diameters conjugate, so the slid
    // pair defines the ellipse. With base normal (0, 0, 1) and plane normal (0.6, 0, 0.8), an axis
    // (2, 0, 0) becomes (2, 0, -1.5).
    auto const slid = [&](QELvector const& v) { return v - (dot(v, flat.normal) / slope) * base.normal; };
    QELposition const centre = base.centre - (flat.signed_distance(base.centre) / slope) * base.normal;
    found_.curves.push_back({ellipse_from_conjugates(centre, slid(base.major_axis), slid(base.minor_axis()))});
  }

  // False for a parabola or a hyperbola.
  bool plane_and_cone(plane const& flat, cone const& funnel) {
    if (funnel.cylinder()) {
      plane_and_cylinder(flat, funnel);
      return true;
    }
    QELposition const apex = funnel.get_apex();
    QELvector const to_base = funnel.base.centre - apex;
    tilted_base const base(funnel.base, flat.normal);
    double const depth = -flat.signed_distance(apex);
    double const lift = dot(to_base, flat.normal);
    if (std::fabs(depth) <= QELresabs) {
      std::size_t const before = found_.curves.size();
      // The rulings run on beyond the base, where an error grows with the distance from the apex.
      // So the tolerance is an angle times a generator's length, capped at QELresabs.
      double const tolerance = std::min(QELresabs, parallel_angle_ * (to_base + base.rising).len());
      rulings_in_plane(base, lift, tolerance,
                       [&](QELvector const& offset, bool tangent) { add_line(apex, to_base + offset, tangent); });
      if (found_.curves.size() == before) found_.points.push_back(apex);
      return true;
    }
    // Where lift does not exceed rise, some generator runs parallel to the plane and the section
    // is open. The margin also turns away ellipses that are nearly parabolas.
    if (std::fabs(lift) - base.rise <= nearly_parabolic * std::fabs(lift)) return false;
    // The plane lies beyond the apex, where only the other nappe would meet it: a known miss,
    // hence true.
    if (depth * lift < 0.0) return true;
    // Two opposite generators, the steepest and the flattest against the plane, are stretched
    // until they reach it. Lift 5, rise 3 and depth 8 give the factors 1 and 4, and a width of 8 /
    // sqrt(2 * 8) = 2.
    QELposition const near = apex + (depth / (lift + base.rise)) * (to_base + base.rising);
    QELposition const far = apex + (depth / (lift - base.rise)) * (to_base - base.rising);
    double const width = depth / std::sqrt((lift - base.rise) * (lift + base.rise));
    found_.curves.push_back(
        {ellipse_from_conjugates(interpolate(0.5, near, far), 0.5 * (near - far), width * base.level)});
    return true;
  }

  bool two_cones(cone const& a, cone const& b) {
    bool const circular = a.circular() && b.circular();
    bool const one_apex = a.cylinder() ? b.cylinder() && aligned(a.base.normal, b.base.normal)
                                       : !b.cylinder() && a.get_apex() == b.get_apex();
    // A cylinder goes in as the first of the two, because round_common_sphere cuts its first cone
    // with planes, and a cylinder gives no parabola or hyperbola.
    if (!one_apex) return circular && (b.cylinder() ? round_common_sphere(b, a) : round_common_sphere(a, b));
    if (circular && a.cylinder()) {
      parallel_cylinders(a.base, b.base);
    } else {
      common_rulings(a, b);
    }
    return true;
  }

  void parallel_cylinders(ellipse const& a, ellipse const& b) {
    QELposition const origin = proj_pt_to_line(focus(a.centre), a.centre, a.normal);
    QELvector const apart = proj_pt_to_line(origin, b.centre, b.normal) - origin;
    QELunit_vector const x = normalise(a.major_axis);
    QELvector const y = cross(a.normal, x);
    profile_meetings const meetings =
        meet_circles({{}, {}, a.major_axis_length()}, {{dot(apart, x), dot(apart, y)}, {}, b.major_axis_length()});
    found_.coincident = meetings.coincident;
    for (QELpar_vec const& at : std::span(meetings.at, meetings.count))
      add_line(origin + at.du * x + at.dv * y, a.normal, meetings.tangent);
  }

  // For cones with one apex, which may be at infinity.
  void common_rulings(cone const& a, cone const& b) {
    // A ruling of a passes through its base once, so the base stands for the whole cone. Equal
    // relations before and after a hit mean that the cones touch there. Without a hit, two cones
    // have just their apex in common.
    curve_surf_list const hits = int_cur_sur(a.base, b);
    for (curve_surf_int const& hit : records_of(hits)) {
      bool const tangent = hit.low_rel == hit.high_rel;
      if (hit.low_rel == curve_coin || hit.high_rel == curve_coin) {
        found_.coincident = true;
      } else if (a.cylinder()) {
        add_line(hit.int_point, a.base.normal, tangent);
      } else {
        add_line(a.get_apex(), hit.int_point - a.get_apex(), tangent);
      }
    }
    if (!hits && !a.cylinder()) found_.points.push_back(a.get_apex());
  }

  // On each of two cones round one sphere, the length of the tangent to that sphere is linear in the position. So they
  // meet in the two planes where those lengths are equal or opposite, and touch where both vanish.
  bool round_common_sphere(cone const& a, cone const& b) {
    double along_a = 0.0;
    double along_b = 0.0;
    if (!int_2_lines_3d(a.base.centre, a.base.normal, b.base.centre, b.base.normal, along_a, along_b)) return false;
    QELposition const centre = a.base.centre + along_a * a.base.normal;
    double const radius = inscribed_radius(a, centre);
    if (!same_point(centre, b.base.centre + along_b * b.base.normal, 0.5 * QELresabs) ||
        std::fabs(radius - inscribed_radius(b, centre)) > 0.5 * QELresabs) {
      return false;
    }

    plane halves[2];
    for (int i : {0, 1}) {
      double const sense = i == 0 ? -1.0 : 1.0;
      // The tangent lengths are equal for sense -1 and opposite for sense 1. For equal cylinders
      // along z and x, at_centre is 0 and the gradients are z - x and z + x: two planes through
      // the centre.
      QELvector const gradient =
          a.base.normal / std::fabs(a.cosine_angle) + sense * b.base.normal / std::fabs(b.cosine_angle);
      double const at_centre = radius * (taper_of(a) + sense * taper_of(b));
      halves[i] = plane(centre - (at_centre / gradient.len_sq()) * gradient, gradient);
      if (!plane_and_cone(halves[i], a)) {
        // The first half may have added its curve already. The section would lack the other one,
        // so everything is cleared.
        found_ = {};
        return false;
      }
    }
    found_.points.clear();
    // The planes also cut b's extension past its apex, where the inscribed radius is negative.
    // Lines are left whole here; exact_records trims them to the nappes.
    std::erase_if(found_.curves, [&](exact_curve const& found) {
      return CUR_is_ellipse(*found.shape) && !b.cylinder() &&
             inscribed_radius(b, as<ellipse>(*found.shape).centre) < 0.0;
    });

    QELposition middle;
    QELunit_vector direction;
    if (!intersect_plane_plane(halves[0].root_point, halves[0].normal, halves[1].root_point, halves[1].normal, middle,
                               direction)) {
      return true;
    }
    // The sphere's centre is taken as origin, and middle as the line's point nearest to it. Two
    // cylinders of radius 2 crossing at right angles give nodes 2 to each side of the centre,
    // where the two ellipses meet.
    profile_meetings const touches =
        meet_line_and_circle({{0.0, distance(middle, centre)}, {1.0, 0.0}}, {{}, {}, std::fabs(radius)});
    for (QELpar_vec const& at : std::span(touches.at, touches.count))
      found_.nodes.push_back(middle + at.du * direction);
    return true;
  }

  // ---- Sections of a torus's tube

  // Adds the section on that side of the axis, if it lies on the other surface.
  bool try_meridian(torus const& ring, QELvector const& side, surface const& other) {
    QELunit_vector const radial = normalise(perpendicular_part(side, ring.normal));
    if (radial.is_zero()) return false;
    ellipse circle(ring.centre + ring.major_radius * radial, cross(radial, ring.normal),
                   std::fabs(ring.minor_radius) * radial);
    if (!ellipse_lies_on(circle, other, QELresabs)) return false;
    bool const tangent = std::ranges::all_of(std::array{0.0, 1.0}, [&](double t) {
      QELposition const point = circle.eval_position(t);
      return biparallel(other.point_normal(point), point - circle.centre, std::sqrt(QELresabs * QELresfit));
    });
    if (ring.degenerate()) {
      // The surface ends where the tube reaches the axis.
      double const reach = orvo_acos(-ring.major_radius / std::fabs(ring.minor_radius));
      circle.limit({-reach, reach});
    }
    found_.curves.push_back({circle.make_copy(), tangent});
    return true;
  }

  bool meridians(torus const& ring, surface const& other) {
    if (SUR_is_sphere(other)) return meridians_on_sphere(ring, as<sphere>(other));
    QELvector side;
    if (SUR_is_plane(other)) {
      side = cross(ring.normal, as<plane>(other).normal);
    } else {
      axis_line const axis = *own_axis(other);
      side = SUR_is_cone(other) ? cross(ring.normal, axis.direction) : axis.root - ring.centre;
    }
    // Both sides are tried before the result is formed, so one circle is kept even where the other
    // fails. A plane through the axis meets the torus in these two circles and nowhere else; with
    // other surfaces more of the section may remain.
    bool const one = try_meridian(ring, side, other);
    bool const opposite = try_meridian(ring, -side, other);
    return SUR_is_plane(other) && one && opposite;
  }

  // A sphere that holds one section holds its mirror image too, or touches the torus along it.
  bool meridians_on_sphere(torus const& ring, sphere const& ball) {
    QELvector const outwards = perpendicular_part(ball.centre - ring.centre, ring.normal);
    if (ring.major_radius <= QELresabs || outwards.len() < ring.major_radius - QELresabs) return false;
    bool const on_spine = outwards.len() <= ring.major_radius + QELresabs;
    if (on_spine) return try_meridian(ring, outwards, ball);
    if (ring.degenerate()) return false;
    // The sphere's centre must lie on the line through the tube's centre at right angles to the
    // section, which is a tangent to the spine. Major radius 3 and distance 5 give cosine 0.6, so
    // the two sections lie 0.6 along outwards and 0.8 to either side.
    double const cosine = ring.major_radius / outwards.len();
    QELvector const across = orvo_sqrt(1.0 - cosine * cosine) * cross(ring.normal, outwards);
    return try_meridian(ring, cosine * outwards + across, ball) && try_meridian(ring, cosine * outwards - across, ball);
  }

  QELbox box_;
  double parallel_angle_;
  exact_section found_;
};

}  // namespace

exact_section find_exact_section(surface const& first, surface const& second, QELbox const& box) {
  return first.type() <= second.type() ? section_finder(box).find(first, second)
                                       : section_finder(box).find(second, first);
}

std::unique_ptr<curve> ellipse_from_conjugates(QELposition const& centre, QELvector const& a, QELvector const& b) {
  QELvector const normal = cross(a, b);
  if (std::fabs(a.len() - b.len()) <= QELresnor * a.len() && perpendicular(a, b))
    return std::make_unique<ellipse>(centre, normal, a);
  double const turn = 0.5 * std::atan2(2.0 * dot(a, b), a.len_sq() - b.len_sq());
  QELvector const major = std::cos(turn) * a + std::sin(turn) * b;
  // The area spanned by a and b equals that of the two axes, which gives the ratio. Perpendicular
  // a of length 2 and b of length 4 turn by 90 degrees, so that b becomes the major axis, with
  // ratio 8 / 16 = 0.5.
  return std::make_unique<ellipse>(centre, normal, major, normal.len() / major.len_sq());
}

bool ellipse_lies_on(curve const& whole_ellipse, surface const& on, double tolerance) {
  // The samples span a full turn, so the ellipse must not be limited, and their number suffices
  // only for surfaces of degree four or less, such as a torus.
  constexpr int samples = 9;  // A conic that is not on a quartic meets it in eight points at most.
  for (int i = 0; i < samples; ++i) {
    QELposition const point = whole_ellipse.eval_position(QEL_TWO_PI * i / samples);
    if (!same_point(on.find_foot(point).point, point, tolerance)) return false;
  }
  return true;
}

}  // namespace qel
