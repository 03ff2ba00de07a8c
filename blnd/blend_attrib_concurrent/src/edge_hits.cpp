/*
 * Finds where the edges of a face meet the contacts of a ball. find_hit_edge() looks for an edge
 * under a single point, while find_edge_btw_pts() looks for one crossing the way between an inside
 * and an outside contact, using contact_path for the geometry. Both return the first edge that
 * qualifies in the order of edges_of(), not the nearest, and a default edge_hit if there is none.
 */
#include "blnd/blend_attrib_concurrent/edge_hits.hpp"

#include <algorithm>
#include <cmath>
#include <optional>

#include "kernel/base/box.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/intersect/linear.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The guess is a parameter of the curve, whereas the result is one of the edge; on a reversed edge
// the two differ in sign.
edge_hit foot_on(EDGE* edge, QELposition const& position, double guess) {
  edge_hit hit;
  hit.edge = edge;
  double const t = edge->geometry()->equation().point_perp(position, hit.point, NULL_REF, guess);
  hit.param = edge->sense() == REVERSED ? -t : t;
  return hit;
}

// The plane through the centre of a ball and the two contacts, and the sector of it between them.
class contact_path {
 public:
  // Needs contacts that are not in line with the centre, since normal_ comes from their cross
  // product; find_edge_btw_pts() checks this beforehand. The box reaches beyond the chord along
  // the outward direction, so that more than the straight way is covered.
  contact_path(QELposition const& centre, QELposition const& inside, QELposition const& outside)
      : centre_(centre),
        inside_(inside),
        outside_(outside),
        step_(outside - inside),
        length_(step_.len()),
        normal_(normalise(step_ * (outside - centre))) {
    QELposition const middle = interpolate(0.5, inside, outside);
    QELvector const outwards = length_ * normalise(outside - centre);
    box_ = QELbox(inside, outside);
    box_ |= QELbox(middle + 0.75 * outwards, middle - 0.5 * outwards);
  }

  QELbox const& box() const { return box_; }

  // Walks the edge in straight pieces and examines those that meet the plane. A straight edge
  // needs one piece; a curved one gets about two per chord length, kept between 20 and 100. An
  // edge of length 30 and a chord of 1 give 60 pieces, an edge of length 5 gives 20.
  std::optional<edge_hit> crossing(EDGE* edge, bool any_straight) const {
    bool const is_line = is_linear_edge(edge);
    int const pieces = is_line ? 1 : std::clamp(static_cast<int>(2.0 * edge->length() / length_ + 0.5), 20, 100);
    QELinterval const range = edge->param_range();
    double from = range.start_pt();
    QELposition start = edge->start_pos();
    for (int i = 1; i <= pieces; ++i) {
      double const to = range.interpolate(static_cast<double>(i) / pieces);
      QELposition const end = edge_param_pos(edge, to);
      double const middle = 0.5 * (from + to);
      double const guess = edge->sense() == REVERSED ? -middle : middle;
      if (std::optional<QELposition> const point = crossing(start, end)) {
        if (is_line ? any_straight || on_path(*point) : in_sector(*point)) return foot_on(edge, *point, guess);
        // The crossing lies on a straight piece, not on the curve, so a point just outside the
        // sector gets a second chance after being dropped onto the edge.
        edge_hit const hit = foot_on(edge, *point, guess);
        if (!is_line && in_sector(hit.point)) return hit;
      }
      start = end;
      from = to;
    }
    return std::nullopt;
  }

 private:
  std::optional<QELposition> crossing(QELposition const& start, QELposition const& end) const {
    // Signed distances of the same sign mean that the piece stays on one side. A zero product,
    // with an end in the plane, goes on to the intersection.
    if (((start - centre_) % normal_) * ((end - centre_) % normal_) > 0.0) return std::nullopt;
    double t;
    QELposition point;
    if (!intersect_line_plane(start, end - start, centre_, normal_, t, point)) return std::nullopt;
    return point;
  }

  bool at_contact(QELposition const& point) const { return same_point(point, inside_) || same_point(point, outside_); }

  bool on_path(QELposition const& point) const {
    // Seen from a point on the chord, the contacts lie in opposite directions, with a cosine near
    // -1.
    return at_contact(point) || normalise(inside_ - point) % normalise(outside_ - point) <= QELresfit - 1.0;
  }

  bool in_sector(QELposition const& point) const {
    if (at_contact(point)) return true;
    QELvector const across = (point - centre_) * normal_;
    // The line from the centre through the point must part the two contacts. That also holds on
    // the far side of the centre, which the distances rule out: with contacts (1,0) and (0,1)
    // about the origin, (-0.7,-0.7) is about 1.84 from each, more than the chord of 1.41.
    return ((inside_ - centre_) % across) * ((outside_ - centre_) % across) <= 0.0 &&
           distance(point, inside_) < length_ + QELresabs && distance(point, outside_) < length_ + QELresabs;
  }

  QELposition centre_;
  QELposition inside_;
  QELposition outside_;
  QELvector step_;
  double length_;
  QELunit_vector normal_;
  QELbox box_;
};

}  // namespace

// An edge with a tolerance of its own is judged by that, widened by one percent, and the caller's
// tolerance is then ignored. The foot is found on the curve, so it must also pass pt_on_edge().
bool point_on_edge(EDGE const* edge, QELposition const& position, double tolerance) {
  if (!edge->geometry()) return false;
  constexpr double slack = 1.01;
  double const own_tolerance = edge->get_tolerance();
  QELposition foot;
  double const t = edge->geometry()->equation().point_perp(position, foot);
  return same_point(position, foot, own_tolerance > 0.0 ? slack * own_tolerance : tolerance) &&
         pt_on_edge(foot, edge->sense() == REVERSED ? -t : t, edge);
}

edge_hit find_hit_edge(FACE const* face, QELposition const& position, double tolerance) {
  for (EDGE* edge : edges_of(face)) {
    if (!edge->geometry() || !point_on_edge(edge, position, tolerance)) continue;
    edge_foot const foot = closest_point_on_edge(edge, position);
    return {edge, foot.param, foot.position};
  }
  return {};
}

edge_hit find_edge_btw_pts(FACE const* face, QELposition const& centre, QELposition const& inside,
                           QELposition const& outside, ENTITY_LIST const& passed_over, bool any_straight) {
  if (((outside - inside) * (outside - centre)).is_zero()) return {};
  contact_path const path(centre, inside, outside);
  for (EDGE* edge : edges_of(face)) {
    // The box test spares distant edges the costlier walk along their pieces.
    if (!edge->geometry() || passed_over.contains(edge) || !(get_edge_box(edge) && path.box())) continue;
    if (std::optional<edge_hit> const hit = path.crossing(edge, any_straight)) return *hit;
  }
  return {};
}

// Signed angle from first to second, positive when the turn is clockwise about the axis: with the
// axis along z, going from x to y gives -pi/2.
double find_blend_angle(QELunit_vector const& axis, QELvector const& first, QELvector const& second) {
  double const along = first % second;
  double const round = -(first * second) % axis;
  // Without this case, atan2 of two zeros would depend on their signs and could yield pi.
  return along == 0.0 && round == 0.0 ? 0.0 : std::atan2(round, along);
}

}  // namespace qel
