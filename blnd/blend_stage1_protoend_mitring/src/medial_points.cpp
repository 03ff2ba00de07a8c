/*
 * Finds a point on the medial curve between a line and a circle, or between two circles, and the
 * direction of that curve there. Both curves are offset by the same amount and intersected. On
 * entry pos is a nearby point that decides which of the two intersections is taken, and on success
 * it is replaced by that one. On failure pos is unchanged, though dir has been written.
 */
#include "blnd/blend_stage1_protoend_mitring/src/medial_points.hpp"

#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/analytic_curves.hpp"

namespace qel {

namespace {

// The circle's tangent at the point, anticlockwise about its normal. The point must not be the
// centre.
QELunit_vector direction_at(ellipse const& circle, QELposition const& point) {
  return normalise(cross(circle.centre - point, circle.normal));
}

// The length turns the small angle between the directions into a distance that can be held against
// QELresabs.
bool opposed(QELvector const& a, QELvector const& b, double length) { return length * (a + b).len() < QELresabs; }

// Of the circle offset to the right of its direction, as seen against the normal.
double offset_radius(ellipse const& circle, QELposition const& point, QELunit_vector const& normal, double offset) {
  // Radius 10 with offset 2 gives 12 if the circle's normal agrees with the given one, and 8 if it
  // is opposite.
  bool const grows = dot(cross(direction_at(circle, point), normal), point - circle.centre) > 0.0;
  return circle.major_axis_length() + (grows ? offset : -offset);
}

bool traced(bool found, QELposition const& pos, QELunit_vector const& dir) {
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\tmedial point ", found, " pos ", pos, " dir ", dir);
  return found;
}

}  // namespace

bool get_pos_and_dir_for_strcir(straight const& str, ellipse const& circ, bool this_str, double offset,
                                QELposition& pos, QELunit_vector& dir) {
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nget_pos_and_dir_for_strcir: offset ", offset, " pos ", pos,
                  this_str ? " this_str" : "");
  QELunit_vector const& along = str.direction;
  double const radius = circ.major_axis_length();
  auto const medial_direction = [&](QELunit_vector const& round) {
    return opposed(along, round, radius) ? along : normalise(cross(circ.normal, along + round));
  };

  QELunit_vector const round = direction_at(circ, pos);
  dir = medial_direction(round);
  // Tells whether pos lies behind the circle's centre as measured along the line, so that the root
  // on the same side is taken. Opposed directions do not settle this, so this_str decides.
  bool const behind_foot = opposed(along, round, radius) ? this_str : triple_product(along, round, circ.normal) < 0.0;

  QELposition const foot =
      str.root_point + dot(circ.centre - str.root_point, along) * along + offset * cross(circ.normal, along);
  // With radius 10, offset 2 and a line through the centre, this is 64 - 4 = 60. The point lies
  // about 7.75 along from the foot, 2 from the line and 2 inside the circle.
  double const half_chord_sq = (radius - offset) * (radius - offset) - distance_sq(foot, circ.centre);
  double const tol_sq = QELresabs * QELresabs;
  if (half_chord_sq < -tol_sq) return traced(false, pos, dir);

  // A value within tolerance of zero, even slightly negative, counts as touching, which keeps the
  // root real.
  double const half_chord = half_chord_sq >= tol_sq ? std::sqrt(half_chord_sq) : 0.0;
  pos = foot + (behind_foot ? -half_chord : half_chord) * along;
  dir = medial_direction(direction_at(circ, pos));
  return traced(true, pos, dir);
}

bool get_pos_and_dir_for_circir(ellipse const& circ1, ellipse const& circ2, double offset, QELposition& pos,
                                QELunit_vector& dir) {
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nget_pos_and_dir_for_circir: offset ", offset, " pos ", pos);
  QELunit_vector const& normal = circ1.normal;
  QELunit_vector const round1 = direction_at(circ1, pos), round2 = direction_at(circ2, pos);
  if (opposed(round1, round2, 0.5 * (circ1.major_axis_length() + circ2.major_axis_length()))) {
    dir = round1;
    return traced(false, pos, dir);
  }
  dir = normalise(cross(normal, round1 + round2));

  QELvector const between = circ2.centre - circ1.centre;
  double const apart = between.len();
  // Circles with one centre have no line of centres to measure along, and it would be a division
  // by zero.
  if (apart < QELresabs) return traced(false, pos, dir);

  double const radius1 = offset_radius(circ1, pos, normal, offset);
  double const radius2 = offset_radius(circ2, pos, normal, offset);
  // The distance from the first centre to the common chord. Radii 5 and 5 with centres 6 apart
  // give 3, and half the chord is then 4.
  double const to_chord = 0.5 * (apart * apart + radius1 * radius1 - radius2 * radius2) / apart;
  double const half_chord_sq = radius1 * radius1 - to_chord * to_chord;
  double const tol_sq = QELresabs * QELresabs;
  if (half_chord_sq < -tol_sq) return traced(false, pos, dir);

  // Keeps the new point on the same side of the line of centres as the old one.
  bool const on_left = triple_product(between, pos - circ1.centre, normal) > tol_sq;
  double const half_chord = half_chord_sq > tol_sq ? std::sqrt(half_chord_sq) : 0.0;
  pos = circ1.centre + to_chord / apart * between +
        (on_left ? half_chord : -half_chord) * normalise(cross(normal, between));

  QELunit_vector const moved1 = direction_at(circ1, pos), moved2 = direction_at(circ2, pos);
  // The sum and the difference of two unit vectors are at right angles, so both forms lie along
  // the same bisector. The difference is used when the sum is the shorter one and might vanish.
  dir = normalise(dot(moved1, moved2) > 0.0 ? cross(normal, moved1 + moved2) : moved1 - moved2);
  return traced(true, pos, dir);
}

}  // namespace qel
