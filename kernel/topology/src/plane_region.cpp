/*
 * Decides whether a point lies in a planar face by counting how often the loops wind round it. The
 * constructor lays a frame in the plane with the point as origin, add takes the coedges of a ring
 * one by one, end_ring closes that ring, and holds_point gives the answer. A doubt at any step
 * clears known_, which no later step sets again, so the answer is then empty instead of a guess.
 */
#include "kernel/topology/plane_region.hpp"

#include <algorithm>
#include <cmath>

#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/src/edge_path.hpp"

namespace qel {

namespace {

double margin() { return 10.0 * QELresabs; }

bool is_exact(COEDGE const* coedge) {
  EDGE const* const edge = coedge->edge();
  return edge && edge->geometry() && has_point(edge->start()) && has_point(edge->end()) &&
         std::max({edge->get_tolerance(), edge->start()->get_tolerance(), edge->end()->get_tolerance()}) <= QELresabs;
}

}  // namespace

plane_region::plane_region(surface const& shape, relative_sense sense, QELposition const& point, int most_coedges)
    : known_(SUR_is_plane(shape)), point_(point), most_coedges_(most_coedges) {
  if (!known_) return;
  // The normal turns with the sense of the face, so that the region is on the left of its loops.
  up_ = sense == REVERSED ? -as<plane>(shape).normal : as<plane>(shape).normal;
  across_ = any_perpendicular(up_);
  ahead_ = cross(up_, across_);
}

QELpar_vec plane_region::seen_from_point(QELposition const& other) const {
  QELvector const offset = other - point_;
  return {dot(offset, across_), dot(offset, ahead_)};
}

// The winding number is that of the chords, and changes for a point between an arc and its chord.
void plane_region::add(COEDGE const* coedge) {
  known_ = known_ && ++coedges_ <= most_coedges_ && is_exact(coedge);
  if (!known_) return;
  QELpar_vec const a = seen_from_point(coedge->start()->position()), b = seen_from_point(coedge->end()->position());
  QELpar_vec const chord = b - a;
  double const side = cross(a, b);  // positive where the point is on the left
  // The side is the distance from the chord's line times the chord's length, hence the length on
  // the right.
  bool const on_line = std::fabs(side) <= margin() * chord.len();
  // An end at height zero counts as below, so a corner on the axis is not counted for both of its
  // chords. From (2, -1) to (2, 1) the side is 4, and the chord adds one turn.
  if (a.dv <= 0.0 && b.dv > 0.0 && side > 0.0) ++winding_;
  if (b.dv <= 0.0 && a.dv > 0.0 && side < 0.0) --winding_;
  ring_area_ += 0.5 * side;

  curve const& path = coedge->edge()->geometry()->equation();
  if (CUR_is_straight(path)) {
    // Beyond the ends of the chord both are on one side, further off than the margin.
    bool const beyond = dot(a, chord) > margin() * chord.len() || dot(b, chord) < -margin() * chord.len();
    known_ = !on_line || beyond;
    return;
  }
  // A short tolerant edge may be an arc that merely leaves the plane.
  known_ = CUR_is_ellipse(path) && as<ellipse>(path).circular() && biparallel(as<ellipse>(path).normal, up_);
  if (!known_) return;
  auto const& circle = as<ellipse>(path);
  double const radius = circle.major_axis_length(), off = seen_from_point(circle.centre).len();
  double const turn = coedge->param_range().length();
  bool const whole = turn > QEL_TWO_PI - QELresnor, within = off < radius;
  bool const leftwards = (dot(circle.normal, up_) > 0.0) == (coedge->sense() == coedge->edge()->sense());
  // A whole circle has a chord of no length, for which on_line holds, so it is exempt. Inside the
  // circle the chord and its line are the same, so the ends need no test.
  known_ = std::fabs(off - radius) > margin() && (whole || !within || !on_line);
  // A leftward arc bulges to the right of its chord, so a point between the two has a negative
  // side and gains one turn.
  if (within && (whole || (side < 0.0) == leftwards)) winding_ += leftwards ? 1 : -1;
  // This is the area between arc and chord. Half a circle of radius 2 gives 0.5 * 4 * pi, about
  // 6.28.
  ring_area_ += (leftwards ? 0.5 : -0.5) * radius * radius * (turn - std::sin(turn));
}

void plane_region::end_ring() {
  // A ring of next to no area has no clear direction. A loop without coedges ends up here as well.
  known_ = known_ && std::fabs(ring_area_) > margin() * margin();
  bounded_ = bounded_ || ring_area_ > 0.0;
  ring_area_ = 0.0;
}

// Without a ring round it, the region is all but its holes.
std::optional<bool> plane_region::holds_point() const {
  // Without an outer ring a point in a hole has winding -1, which becomes 0, and a point elsewhere
  // has 0, which becomes 1.
  int const inside = bounded_ ? winding_ : winding_ + 1;
  if (!known_ || coedges_ == 0 || (inside != 0 && inside != 1)) return std::nullopt;
  return inside == 1;
}

std::optional<bool> plainly_holds(FACE const* face, QELposition const& point, int most_coedges) {
  plane_region region(face->geometry()->equation(), face->sense(), point, most_coedges);
  int steps = 0;
  for (LOOP const* loop = face->loop(); loop; loop = loop->next()) {
    for (COEDGE const* coedge = loop->start(); coedge;) {
      region.add(coedge);
      // The count also ends the walk along a chain that does not come back to its start.
      if (++steps > most_coedges || !region.is_plain()) return std::nullopt;
      coedge = coedge->next();
      if (!coedge) return std::nullopt;
      if (coedge == loop->start()) break;
    }
    region.end_ring();
  }
  return region.holds_point();
}

}  // namespace qel
