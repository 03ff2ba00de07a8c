// Bodies swept from a profile, along a line or round an axis.
#include <cmath>

#include "kernel/base/messages/topology.hpp"
#include "kernel/base/values.hpp"
#include "kernel/topology/body_builder.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

using ring = body_builder::ring;

// A side of a profile, in the profile's own plane.
struct profile_side {
  // The centre has a meaning only for an arc; a line leaves it at its default.
  QELpar_pos start, end, centre;
  double sweep = 0.0;  // of an arc, positive anticlockwise; zero for a line

  bool is_arc() const { return sweep != 0.0; }
  double turn() const { return sweep > 0.0 ? 1.0 : -1.0; }
  double radius() const { return (start - centre).len(); }
  // Between the side and the origin.
  double area() const {
    // The triangle with the origin, plus the segment between chord and arc, both signed. A half
    // circle from (1, 0) anticlockwise to (-1, 0) has a triangle of 0 and a segment term of pi,
    // giving pi / 2. Summed round a closed outline, the origin's share cancels and the enclosed
    // area remains.
    double const segment = is_arc() ? radius() * radius() * (sweep - std::sin(sweep)) : 0.0;
    return 0.5 * (start.u * end.v - start.v * end.u + segment);
  }
  // The circle's leftmost point counts only if it is on the arc's side of the chord. For an arc
  // about the origin from (0, -1) to (0, 1), the cross product there is -2: anticlockwise the arc
  // misses (-1, 0) and the least u is 0, clockwise it passes through it and the least u is -1.
  double least_u() const {
    double const ends = std::min(start.u, end.u);
    QELpar_pos const leftmost(centre.u - radius(), centre.v);
    return is_arc() && turn() * cross(leftmost - start, end - start) > 0.0 ? leftmost.u : ends;
  }
};

profile_side side_between(profile_corner const& from, profile_point const& to) {
  profile_side side{{from.at.a, from.at.b}, {to.a, to.b}, {}};
  QELpar_vec const chord = side.end - side.start;
  // Written as a negated test so that a length that is not a number is refused as well.
  // Neighbouring corners must differ, so a full circle needs at least two sides.
  if (!(chord.len() > QELresabs && chord.len() < d3_large_value)) sys_error(TOPO_BAD_PROFILE);
  if (!from.via) return side;

  QELpar_vec const via = QELpar_pos(from.via->a, from.via->b) - side.start;
  // Positive when the middle point lies to the right of the chord, which means an anticlockwise
  // arc. Divided by the chord's length it is the point's distance from the chord, so the test
  // below refuses three points in a line.
  double const bulge = cross(via, chord);
  if (!(std::fabs(bulge) > QELresabs * chord.len())) sys_error(TOPO_BAD_PROFILE);
  // The centre of the circle through the three points. Start (1, 0), middle (0, 1) and end (-1, 0)
  // give a bulge of 2 and an offset of (-4, 0) / 4, so the centre is (0, 0).
  side.centre = side.start + QELpar_vec(chord.dv * via.len_sq() - via.dv * chord.len_sq(),
                                        via.du * chord.len_sq() - chord.du * via.len_sq()) /
                                 (2.0 * bulge);
  QELpar_vec const first = side.start - side.centre, last = side.end - side.centre;
  side.sweep = std::atan2(cross(first, last), dot(first, last));
  // The arc tangent gives the shorter way round. If its sign disagrees with the bulge, the arc
  // goes the longer way: three quarters of a turn anticlockwise first comes out as -pi / 2 and
  // becomes 3 pi / 2.
  if (side.sweep * bulge <= 0.0) side.sweep += std::copysign(QEL_TWO_PI, bulge);
  return side;
}

std::vector<profile_side> sides_of(profile const& outline, bool closed) {
  if (outline.size() < 2) sys_error(TOPO_BAD_PROFILE);
  std::vector<profile_side> sides;
  double area = 0.0;
  // A closed outline has a side from its last corner back to its first. An open one has one side
  // fewer than corners, and a middle point on its last corner is not used.
  for (std::size_t i = 0; i < outline.size() - (closed ? 0 : 1); ++i) {
    sides.push_back(side_between(outline[i], outline[(i + 1) % outline.size()].at));
    area += sides.back().area();
  }
  // A clockwise outline has a negative area and is refused, because the face normals and ring
  // directions built from the sides assume an anticlockwise one. Two lines there and back enclose
  // nothing and fail here too.
  if (closed && !(area > QELresabs * QELresabs)) sys_error(TOPO_BAD_PROFILE);
  return sides;
}

// Where a profile lies in space.
struct placement {
  QELposition origin;
  QELvector first, second;

  QELposition operator()(QELpar_pos const& point) const { return origin + point.u * first + point.v * second; }
  QELvector normal() const { return cross(first, second); }
  EDGE* edge(profile_side const& side, VERTEX* start, VERTEX* end) const {
    if (!side.is_arc()) return body_builder::line(start, end);
    // A clockwise side passes the opposite normal, so the arc still runs from its start to its
    // end.
    return body_builder::arc(start, end, (*this)(side.centre), side.turn() * normal());
  }
};

void require_size(double size) {
  if (!(size > QELresabs && size < d3_large_value)) sys_error(TOPO_BAD_SIZE);
}

BODY* extrude(profile const& outline, double z0, double z1, bool closed) {
  require_size(std::fabs(z1 - z0));
  std::vector<profile_side> const sides = sides_of(outline, closed);
  // The two heights may come in either order; the floor is the lower one, so up points from floor
  // to roof.
  placement const floor{{0, 0, std::min(z0, z1)}, {1, 0, 0}, {0, 1, 0}};
  placement const roof{{0, 0, std::max(z0, z1)}, floor.first, floor.second};
  QELvector const up = floor.normal();

  std::vector<EDGE*> uprights;
  for (profile_corner const& corner : outline) {
    VERTEX* foot = body_builder::vertex(floor({corner.at.a, corner.at.b}));
    // One upright for each corner, shared by the sides that meet there. The floor and roof edges
    // take their vertices from it, which is what joins neighbouring faces.
    uprights.push_back(body_builder::line(foot, body_builder::vertex(roof({corner.at.a, corner.at.b}))));
  }

  body_builder builder;
  ring bottom, top;
  for (std::size_t i = 0; i < sides.size(); ++i) {
    profile_side const& side = sides[i];
    // The index wraps only for a closed outline, whose last side ends at the first upright.
    EDGE *left = uprights[i], *right = uprights[(i + 1) % uprights.size()];
    bottom.push_back({floor.edge(side, left->start(), right->start())});
    top.push_back({roof.edge(side, left->end(), right->end())});
    // Along the floor, up the right, back along the roof and down the left, which is anticlockwise
    // seen from the right-hand side of the profile, where the faces look.
    ring const boundary{bottom.back(), {right}, {top.back().edge, REVERSED}, {left, REVERSED}};
    QELposition const start = floor(side.start), centre = floor(side.centre);
    if (side.is_arc()) {
      // A cone with a sine of 0 is a cylinder. The sign of the cosine turns its normal, so a
      // clockwise arc, which is hollow, faces its own axis.
      builder.face(cone(centre, up, start - centre, 1.0, 0.0, side.turn()), {boundary});
    } else {
      builder.face(plane(start, cross(floor(side.end) - start, up)), {boundary});
    }
  }
  if (!closed) return builder.finish(double_sided);
  // The cap looks down while its edges were laid anticlockwise about up, so the ring has to be
  // reversed.
  builder.face(plane(floor(sides.front().start), -up), {body_builder::reversed(bottom)});
  builder.face(plane(roof(sides.front().start), up), {top});
  return builder.finish_solid();
}

// The profile's first direction leads away from the axis, and its second along it.
class revolution {
 public:
  revolution(profile const& outline, placement const& start, double angle)
      : sides_(sides_of(outline, true)), start_(start), whole_(angle > QEL_TWO_PI - QELresabs) {
    if (!(angle > QELresabs && angle < QEL_TWO_PI + QELresabs)) sys_error(TOPO_BAD_SIZE);
    for (profile_side const& side : sides_) {
      // The outline may touch the axis but not cross it, or the swept body would run through
      // itself.
      if (side.least_u() < -QELresabs) sys_error(TOPO_BAD_PROFILE);
    }
    // Turns the first direction anticlockwise about the second. With x as first and z as second
    // the normal is -y, so a quarter turn takes x to +y.
    end_ = {start.origin, std::cos(angle) * start.first - std::sin(angle) * start.normal(), start.second};
  }

  BODY* build() {
    // All corners are swept before any side, since the arc of a corner borders the two sides that
    // meet there. The corners and caps are added to and never cleared, so build() is good for one
    // call.
    for (profile_side const& side : sides_) corners_.push_back(sweep_corner(side.start));
    for (std::size_t i = 0; i < sides_.size(); ++i) {
      corner const &from = corners_[i], &to = corners_[(i + 1) % corners_.size()];
      whole_ ? sweep_right_round(sides_[i], from, to) : sweep_part_way(sides_[i], from, to);
    }
    if (!whole_) {
      builder_.face(plane(start_(sides_.front().start), start_.normal()), {start_cap_});
      builder_.face(plane(end_(sides_.front().start), -end_.normal()), {body_builder::reversed(end_cap_)});
    }
    return builder_.finish_solid();
  }

 private:
  // What a profile corner leaves behind. In a whole turn start and end are the same vertex; on the
  // axis there is no arc, and in a whole turn no vertex either.
  struct corner {
    VERTEX *start = nullptr, *end = nullptr;
    EDGE* arc = nullptr;
  };

  static bool on_axis(QELpar_pos const& point) { return std::fabs(point.u) < QELresabs; }
  static bool on_axis(profile_side const& side) { return !side.is_arc() && on_axis(side.start) && on_axis(side.end); }
  QELposition axis_point(QELpar_pos const& level) const { return start_({0.0, level.v}); }

  corner sweep_corner(QELpar_pos const& point) const {
    if (on_axis(point)) {
      VERTEX* vertex = whole_ ? nullptr : body_builder::vertex(axis_point(point));
      return {vertex, vertex};
    }
    VERTEX* start = body_builder::vertex(start_(point));
    VERTEX* end = whole_ ? start : body_builder::vertex(end_(point));
    return {start, end, body_builder::arc(start, end, axis_point(point), start_.second)};
  }

  std::unique_ptr<surface> surface_of(profile_side const& side) const {
    QELvector const& axis = start_.second;
    if (side.is_arc()) {
      // A clockwise arc is hollow, and the negative radius turns the surface's normal inwards. For
      // a torus the centre may lie across the axis, giving a negative major radius, as long as the
      // arc itself does not cross.
      double const radius = side.turn() * side.radius();
      if (on_axis(side.centre)) return sphere(axis_point(side.centre), radius, axis, start_.first).copy_surf();
      return torus(axis_point(side.centre), axis, side.centre.u, radius, start_.first).copy_surf();
    }
    QELpar_vec const chord = side.end - side.start;
    if (std::fabs(chord.dv) < QELresnor * chord.len())
      return plane(axis_point(side.start), -chord.du * axis).copy_surf();
    // A nearly upright side is snapped to a sine of exactly 0 and so becomes a true cylinder. A
    // side from (3, 0) to (0, 4) gives a sine of -0.6 and a cosine of 0.8.
    QELpar_dir const along(std::fabs(chord.du) < QELresnor * chord.len() ? 0.0 : chord.du, chord.dv);
    // The base needs a radius above zero to span the cone, so an end on the axis is passed over.
    // Both ends cannot be there, as such a side gets no face.
    QELpar_pos const& base = on_axis(side.start) ? side.end : side.start;
    return cone(axis_point(base), axis, base.u * start_.first, 1.0, along.du, along.dv).copy_surf();
  }

  void sweep_right_round(profile_side const& side, corner const& from, corner const& to) {
    if (on_axis(side)) return;
    std::unique_ptr<surface> const shape = surface_of(side);
    std::vector<ring> rings{{{from.arc}}, {{to.arc, REVERSED}}};
    // The ring of the wider arc goes first, so the outer circle of a flat ring leads.
    if (side.end.u > side.start.u) std::swap(rings[0], rings[1]);
    for (QELpar_pos const& end : {side.start, side.end}) {
      // A cone's tip or a torus's point on the axis is singular and gets a vertex with an edge
      // that has no curve. A plane or sphere runs smoothly through the axis and needs none.
      if (!on_axis(end) || SUR_is_plane(*shape) || SUR_is_sphere(*shape)) continue;
      VERTEX* apex = body_builder::vertex(axis_point(end));
      rings.push_back({{new EDGE(apex, apex)}});
    }
    builder_.face(*shape, rings);
  }

  void sweep_part_way(profile_side const& side, corner const& from, corner const& to) {
    EDGE* first = start_.edge(side, from.start, to.start);
    // A side on the axis does not move, so both caps share one edge there and no face is swept.
    EDGE* last = on_axis(side) ? first : end_.edge(side, from.end, to.end);
    start_cap_.push_back({first});
    end_cap_.push_back({last});
    if (first != last) builder_.face(*surface_of(side), {{{first, REVERSED}, {from.arc}, {last}, {to.arc, REVERSED}}});
  }

  std::vector<profile_side> sides_;
  placement start_, end_;
  bool whole_;
  std::vector<corner> corners_;
  ring start_cap_, end_cap_;
  body_builder builder_;
};

}  // namespace

BODY* make_block(QELposition const& corner, QELposition const& opposite) {
  for (int axis = 0; axis < 3; ++axis) require_size(std::fabs(opposite[axis] - corner[axis]));
  QELposition const low = QELbox(corner, opposite).low(), high = QELbox(corner, opposite).high();
  return make_prism({{{low.x(), low.y()}}, {{high.x(), low.y()}}, {{high.x(), high.y()}}, {{low.x(), high.y()}}},
                    low.z(), high.z());
}

BODY* make_cylinder(QELposition const& bottom, QELposition const& top, double radius) {
  return make_cone(bottom, top, radius, radius);
}

BODY* make_cone(QELposition const& bottom, QELposition const& top, double bottom_radius, double top_radius) {
  double const height = distance(bottom, top);
  require_size(height);
  // One radius may be zero, for a pointed end, but not both.
  require_size(bottom_radius + top_radius);
  if (bottom_radius < 0.0 || top_radius < 0.0) sys_error(TOPO_BAD_SIZE);
  profile outline{{{0.0, 0.0}}};
  // An end too narrow for a corner closes in a point. Radii 3 and 0 with height 4 give the corners
  // (0, 0), (3, 0) and (0, 4).
  if (bottom_radius > QELresabs) outline.push_back({{bottom_radius, 0.0}});
  if (top_radius > QELresabs) outline.push_back({{top_radius, height}});
  outline.push_back({{0.0, height}});

  QELunit_vector const axis(top - bottom);
  QELvector const towards_x = perpendicular_part({1, 0, 0}, axis);
  // The length is the sine of the angle between the axis and x, so x sets the radial direction
  // when the axis is more than 30 degrees away from it.
  QELunit_vector const radial = towards_x.len() > 0.5 ? normalise(towards_x) : any_perpendicular(axis);
  return revolution(outline, {bottom, radial, axis}, QEL_TWO_PI).build();
}

BODY* make_sphere(QELposition const& centre, double radius) {
  require_size(radius);
  body_builder builder;
  builder.face(sphere(centre, radius), {});
  return builder.finish();
}

BODY* make_torus(QELposition const& centre, double major_radius, double minor_radius) {
  require_size(minor_radius);
  // The major radius may be zero or negative, provided the tube still reaches past the axis.
  require_size(major_radius + minor_radius);
  body_builder builder;
  builder.face(torus(centre, {0, 0, 1}, major_radius, minor_radius, {1, 0, 0}), {});
  return builder.finish();
}

BODY* make_prism(profile const& outline, double z0, double z1) { return extrude(outline, z0, z1, true); }

BODY* make_wall(profile const& outline, double z0, double z1) { return extrude(outline, z0, z1, false); }

BODY* make_revolved(profile const& outline, double angle) {
  // The first profile coordinate is the distance from the z axis and the second the height. The
  // sweep starts in the xz plane.
  return revolution(outline, {{}, {1, 0, 0}, {0, 0, 1}}, angle).build();
}

}  // namespace qel
