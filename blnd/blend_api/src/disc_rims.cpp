/*
 * Blends circular rims whose ring goes on past the notch where they meet another disc, a hole or a
 * flat wall, by means of turned solids. Each listed edge becomes a rim_among_discs with its
 * section, its neighbours and its part of the ring. find_wide_rims merges the arcs of one circle,
 * and gives nothing if something is in the way. blend_disc_rims turns the sections into rings,
 * takes out what the neighbours keep, and subtracts the rings from the body or unites them with
 * it. In a section, a is the distance from the axis and b the height along the wall.
 */
#include "blnd/blend_api/src/disc_rims.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <limits>
#include <optional>
#include <utility>
#include <vector>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/loop_kinds.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// The rim of a disc, or of a hole, with the section of its blend if it has one: the distance from the axis, and how far
// that is along the wall.
struct disc_rim {
  QELposition centre;
  QELunit_vector axis;  // from the rim into the wall
  double radius;
  bool is_hole;  // if what the blend cuts into lies outside the circle
  // Without a blend both are (radius, 0). A round of 2 gives (8, 0) and (10, 2) on a disc of
  // radius 10, and (12, 0) and (10, 2) on a hole of that radius.
  profile_point on_flat, on_wall;
  bool is_round = false;
  // An earlier blend ended behind another disc, and took half of the ring there, from this direction on.
  std::optional<QELunit_vector> blended_half{};

  bool is_blended() const { return on_wall.b != 0.0; }
};

// Neither axis nor blend is compared, so the same circle described from the other side of its flat
// counts as the same rim. add_new keeps the one that came first, with its section.
bool are_same(disc_rim const& one, disc_rim const& other) {
  return same_point(one.centre, other.centre) && std::fabs(one.radius - other.radius) < QELresabs;
}

void add_new(std::vector<disc_rim>& rims, disc_rim const& rim) {
  if (std::ranges::none_of(rims, [&](disc_rim const& known) { return are_same(known, rim); })) rims.push_back(rim);
}

COEDGE const* side_on(EDGE const* edge, bool (*is_kind)(surface const*)) {
  for (COEDGE const* side : coedges_of(edge)) {
    if (is_kind(&side->face()->geometry()->equation())) return side;
  }
  return nullptr;
}

// Gives nothing for an edge that is not a circle between a plane and a cylinder, nor for a blend
// other than a constant round or chamfer without a stop. An edge without a blend still gives a
// rim.
std::optional<disc_rim> rim_of(EDGE const* edge) {
  COEDGE const *const on_flat = side_on(edge, is_plane), *const on_wall = side_on(edge, is_cylinder);
  if (!is_ELLIPSE(edge->geometry()) || !on_flat || !on_wall) return std::nullopt;
  auto const& circle = as<ellipse>(edge->geometry()->equation());
  if (!circle.circular()) return std::nullopt;
  double const radius = circle.major_axis_length();
  QELunit_vector const out = normalise(edge->mid_pos() - circle.centre);
  bool const is_convex = blend_edge_convexity(edge) == convex_edge_class;
  // A face lies to the left of its coedge as seen from outside, so this product leads from the rim
  // into the wall.
  QELunit_vector const into_wall = normalise(cross(coedge_mid_norm(on_wall), coedge_mid_dir(on_wall)));
  // Normal and convexity decide together. The rim of a shaft is convex and its wall's normal leads
  // outwards, so it is no hole; that of a drilled hole is convex with the normal inwards, so it is
  // one. The foot of a boss is concave with the normal outwards, and counts as a hole, because the
  // space to be filled surrounds it.
  disc_rim rim{circle.centre, into_wall, radius, (dot(coedge_mid_norm(on_wall), out) > 0.0) != is_convex, {}, {}};
  rim.on_flat = rim.on_wall = {radius, 0.0};
  if (!find<ATTRIB_BLEND>(edge)) return rim;
  rim.is_round = find<ATTRIB_CONST_ROUND>(edge) != nullptr;
  ATTRIB_FFBLEND const* const blend = find_ffblend_attrib(edge);
  if (!blend || has_stop(*blend) || !(rim.is_round || find<ATTRIB_CONST_CHAMFER>(edge))) return std::nullopt;
  auto const contacts = contacts_of_blend(edge, edge->curve_range().mid_pt());
  if (!contacts) return std::nullopt;
  auto const in_section = [&](QELposition const& point) {
    return profile_point{dot(out, point - circle.centre), dot(into_wall, point - circle.centre)};
  };
  rim.on_flat = in_section((*contacts)[left_side]), rim.on_wall = in_section((*contacts)[right_side]);
  // The contacts come by the left and right side of the edge. The lower one is that on the flat.
  if (rim.on_flat.b > rim.on_wall.b) std::swap(rim.on_flat, rim.on_wall);
  // The blend of a disc must not reach past the axis: a round of 12 on a radius of 10 would touch
  // the flat at -2. The contact must also lie on that side of the circle which is_hole tells. What
  // is below zero by less than the tolerance is then set to zero.
  bool const has_place = rim.on_flat.a > -QELresabs && (rim.on_flat.a > radius) == rim.is_hole;
  rim.on_flat.a = std::max(rim.on_flat.a, 0.0);
  return has_place ? std::optional(rim) : std::nullopt;
}

// Another disc whose wall meets that of this rim in an edge, which an earlier blend of the other rim has cut off.
std::optional<disc_rim> blended_disc_at(COEDGE const* upright, disc_rim const& rim, bool is_convex) {
  EDGE const* const edge = upright->edge();
  // Discs with convex rims run into each other in a concave upright, and those with concave rims
  // in a convex one. So the upright has to be of the opposite kind.
  if (!upright->partner() || !is_linear_edge(edge) ||
      !is_cylinder(&upright->partner()->face()->geometry()->equation()) ||
      blend_edge_convexity(edge) != (is_convex ? concave_edge_class : convex_edge_class))
    return std::nullopt;
  ellipse const& base = as<cone>(upright->partner()->face()->geometry()->equation()).base;
  QELunit_vector const out =
      normalise(edge->mid_pos() - base.centre - dot(edge->mid_pos() - base.centre, rim.axis) * rim.axis);
  auto const height = [&](VERTEX const* end) { return dot(end->position() - rim.centre, rim.axis); };
  // The lower end is where the blend has cut off the upright. Its height above the rim's plane is
  // how far that blend goes up the wall, and without such a height there is none.
  VERTEX const* const end = height(edge->start()) < height(edge->end()) ? edge->start() : edge->end();
  // The point on the other axis is brought to the height of this rim's plane, so that distances
  // between the centres are measured within it.
  QELposition const centre = base.centre + dot(rim.centre - base.centre, rim.axis) * rim.axis;
  double const radius = base.major_axis_length(), lost = height(end);
  if (lost < QELresabs) return std::nullopt;
  bool const is_hole = (dot(coedge_mid_norm(upright->partner()), out) > 0.0) != is_convex;
  // A wall that ends at a blend above the rim's plane, as that of a boss beside a hole, is no disc there.
  auto const comes_to_plane = [&](FACE const* face) {
    return std::ranges::any_of(coedges_of(face), [&](COEDGE const* side) {
      return std::fabs(dot(coedge_mid_pos(side) - rim.centre, rim.axis)) < QELresabs;
    });
  };
  for (FACE const* face : faces_around(end)) {
    surface const& shape = face->geometry()->equation();
    bool const is_round = is_torus(&shape);
    if ((!is_round && (!is_cone(&shape) || is_cylinder(&shape))) || !comes_to_plane(face)) continue;
    QELposition const middle = is_round ? as<torus>(shape).centre : as<cone>(shape).base.centre;
    // A face that does not turn about the axis of the other disc is not the blend of its rim.
    if (cross(rim.axis, middle - centre).len() > QELresabs) continue;
    double on_flat = 0.0;
    if (is_round) {
      // The ball of a round touches the flat straight below its centre, so the contact is as far
      // from the axis as the centre.
      on_flat = as<torus>(shape).major_radius;
    } else {
      auto const& sloping = as<cone>(shape);
      // The radius of a cone grows evenly with the height. With 10 at its base, a slope of 45
      // degrees and the plane 2 below the base, it is 10 - 2 = 8.
      on_flat = sloping.base.major_axis_length() +
                dot(centre - sloping.base.centre, sloping.base.normal) * sloping.sine_angle / sloping.cosine_angle;
    }
    return disc_rim{centre, rim.axis, radius, is_hole, {on_flat, 0.0}, {radius, lost}, is_round};
  }
  return std::nullopt;
}

// The disc beyond a notch at the end of an arc.
std::optional<disc_rim> disc_beyond(VERTEX const* vertex, EDGE const* arc) {
  std::vector<EDGE*> const around = edges_around(vertex);
  // A plain notch has three edges: this arc, that of the other disc, and the upright between the
  // two walls.
  if (around.size() != 3) return std::nullopt;
  bool const is_convex = blend_edge_convexity(arc) == convex_edge_class;
  std::optional<disc_rim> beyond;
  for (EDGE const* edge : around) {
    if (edge == arc) continue;
    if (is_linear_edge(edge)) {
      if (blend_edge_convexity(edge) != (is_convex ? concave_edge_class : convex_edge_class)) return std::nullopt;
    } else {
      beyond = rim_of(edge);
      // A boss that stands over the rim of its round plate, and a hole that comes out through the side of a shaft, lie
      // on the other side of that flat. The blend then ends at the wall as at that of a disc like its own.
      if (beyond && (blend_edge_convexity(edge) == convex_edge_class) != is_convex) {
        if (beyond->is_blended()) return std::nullopt;
        // rim_of judged the edge by its own convexity and its own wall. The foot of a boss over
        // the rim of a plate came out as a hole with its axis up into the boss. For the arc of the
        // plate it is a disc, with its axis down along the plate's wall.
        beyond->is_hole = !beyond->is_hole;
        beyond->axis = -beyond->axis;
      }
    }
  }
  return beyond;
}

// Upright, out of which a disc stands.
struct flat_wall {
  QELposition place;
  QELunit_vector out;      // towards what the blend cuts into
  QELunit_vector onwards;  // from the notch into the disc
};

// The wall beyond such a notch, as where a boss stands out over the edge of its plate.
std::optional<flat_wall> wall_beyond(VERTEX const* vertex, EDGE const* arc) {
  std::vector<EDGE*> const around = edges_around(vertex);
  bool const is_convex = blend_edge_convexity(arc) == convex_edge_class;
  COEDGE const* const on_flat = side_on(arc, is_plane);
  if (around.size() != 3 || !on_flat) return std::nullopt;
  // The flat goes on from the vertex along this edge, and the face across it is the wall.
  COEDGE const* const wing = on_flat->end() == vertex ? on_flat->next() : on_flat->previous();
  auto const is_notch = [&](EDGE const* edge) {
    return edge == arc || edge == wing->edge() ||
           (is_linear_edge(edge) && blend_edge_convexity(edge) == (is_convex ? concave_edge_class : convex_edge_class));
  };
  FACE const* const wall = face_across(wing);
  if (!wall || !is_PLANE(wall->geometry()) || !is_linear_edge(wing->edge()) || !std::ranges::all_of(around, is_notch))
    return std::nullopt;
  QELunit_vector const out = sg_get_face_normal(wall, vertex->position());
  // The wall has to be square to the flat, as make_back builds a block from its normal and the
  // axis.
  if (std::fabs(dot(out, coedge_mid_norm(on_flat))) > QELresnor) return std::nullopt;
  // Either way this is the direction in which the edge arrives at the vertex, so it leads on into
  // the disc.
  QELunit_vector const onwards = wing->start() == vertex ? -coedge_start_dir(wing) : coedge_end_dir(wing);
  return flat_wall{vertex->position(), is_convex ? out : -out, onwards};
}

// A part of a ring: how far it goes about the axis, from which direction on.
struct ring_part {
  // The part goes right-handed about the axis of its rim, which it does not hold itself. Whoever
  // asks for the end has to give that same axis.
  QELunit_vector start;
  double angle;

  bool is_whole() const { return angle > 2.0 * QEL_PI - QELresnor; }
  QELunit_vector end(QELunit_vector const& axis) const {
    return normalise(std::cos(angle) * start + std::sin(angle) * cross(axis, start));
  }
};

ring_part all_round(disc_rim const& rim) { return {any_perpendicular(rim.axis), 2.0 * QEL_PI}; }

// The answer is above zero and goes up to a full turn: -90 degrees becomes 270, and equal
// directions give 360 instead of 0. An arc that meets the same disc at both ends therefore takes
// the whole ring.
double angle_about(QELunit_vector const& axis, QELvector const& from, QELvector const& to) {
  double const angle = std::atan2(triple_product(axis, from, to), dot(from, to));
  return angle < QELresnor ? angle + 2.0 * QEL_PI : angle;
}

struct rim_among_discs {
  disc_rim own;
  bool is_convex;
  std::vector<disc_rim> others;
  std::vector<flat_wall> walls;
  std::vector<ring_part> parts;  // Those that the blended arcs take.

  // Behind another disc the ring goes on, from either side, up to the plane through both axes.
  void add_arc(EDGE const* arc, start_and_end<std::optional<disc_rim>> const& beyond) {
    // A closed rim has no disc to stop at, and neither has an end at a wall. The whole ring is
    // taken then, and what walls keep is cut out of it later.
    if (!beyond.start || !beyond.end) return add_part(all_round(own));
    QELvector one = beyond.start->centre - own.centre, other = beyond.end->centre - own.centre;
    // The part has to contain the arc itself. With discs at 0 and 90 degrees and the middle of the
    // arc at 225, it goes from 90 on over 270 degrees, and not from 0 over 90.
    if (angle_about(own.axis, one, arc->mid_pos() - own.centre) > angle_about(own.axis, one, other))
      std::swap(one, other);
    add_part({normalise(one), angle_about(own.axis, one, other)});
  }

  bool is_whole() const { return !parts.empty() && parts.front().is_whole(); }

  void add_part(ring_part part) {
    if (is_whole()) return;
    // A whole ring takes the place of the parts gathered so far, and later parts add nothing to
    // it.
    if (part.is_whole()) parts.clear();
    auto const goes_on = [&](ring_part const& from, ring_part const& to) {
      return parallel(from.end(own.axis), to.start, QELresnor);
    };
    auto const joins = [&](ring_part const& each) { return goes_on(each, part) || goes_on(part, each); };
    // A joined part may touch a further one, so the search begins again after each step. Parts
    // from 0 to 90 and from 90 to 180 degrees become one that starts at 0 and goes over 180.
    for (auto next = parts.begin(); (next = std::ranges::find_if(parts, joins)) != parts.end();) {
      if (goes_on(*next, part)) part.start = next->start;
      part.angle = std::min(part.angle + next->angle, 2.0 * QEL_PI);
      parts.erase(next);
    }
    parts.push_back(part);
  }

  void add_wall(flat_wall const& wall) {
    // An arc can meet the same wall at both its ends. It must be noted once, because the number of
    // walls decides how make_kept works.
    auto const is_same = [&](flat_wall const& known) {
      return parallel(known.out, wall.out, QELresnor) && std::fabs(dot(wall.place - known.place, wall.out)) < QELresabs;
    };
    if (std::ranges::none_of(walls, is_same)) walls.push_back(wall);
  }
};

// Whether the point is on the way from the one axis to the other.
bool lie_in_line(disc_rim const& one, QELposition const& point, disc_rim const& other) {
  // The part along the axis is taken off, so the height of the point does not matter. A point on
  // the far side of the first axis is not in line.
  QELvector const out = point - one.centre;
  return parallel(out - dot(out, one.axis) * one.axis, other.centre - one.centre, QELresnor);
}

// Nothing but the discs themselves bounds the two faces where the ring comes.
bool is_clear(EDGE const* edge, rim_among_discs const& rim, bool holes_are_kept) {
  // A disc that was blended before bounds the flat by the circle where its blend begins, so that
  // radius is accepted as well as its own.
  auto const is_on = [](ellipse const& circle, disc_rim const& each) {
    double const radius = circle.major_axis_length();
    return same_point(circle.centre, each.centre) &&
           (std::fabs(radius - each.radius) < QELresabs || std::fabs(radius - each.on_flat.a) < QELresabs);
  };
  auto const is_rim = [&](EDGE const* each) {
    if (!is_ELLIPSE(each->geometry())) return false;
    auto const& circle = as<ellipse>(each->geometry()->equation());
    return is_on(circle, rim.own) ||
           std::ranges::any_of(rim.others, [&](disc_rim const& other) { return is_on(circle, other); });
  };
  auto const distance_out = [&](QELposition const& point) { return cross(rim.own.axis, point - rim.own.centre).len(); };
  // A ring may go through one beside the axis.
  auto const is_hole = [&](EDGE const* each) {
    if (!is_ELLIPSE(each->geometry()) || (blend_edge_convexity(each) == convex_edge_class) != rim.is_convex)
      return false;
    auto const& circle = as<ellipse>(each->geometry()->equation());
    return distance_out(circle.centre) > circle.major_axis_length();
  };
  auto const is_off_flat = [&](EDGE const* each) {
    double const nearest = closest_point_on_edge(each, rim.own.centre).distance;
    double farthest = std::numeric_limits<double>::infinity();
    if (is_linear_edge(each)) {
      farthest = std::max(distance_out(each->start_pos()), distance_out(each->end_pos()));
    } else if (is_ELLIPSE(each->geometry())) {
      auto const& circle = as<ellipse>(each->geometry()->equation());
      farthest = distance_out(circle.centre) + circle.major_axis_length();
    }
    // The ring covers the flat between these two radii. With a round of 3 on a disc of 10, an edge
    // has to stay beyond 10 or within 7. Curves other than lines and ellipses have an infinite
    // farthest distance, and pass only if they lie outside.
    auto const [inner, outer] = std::minmax(rim.own.on_flat.a, rim.own.radius);
    return nearest > outer - QELresabs || farthest < inner + QELresabs;
  };
  auto const ends_earlier_part = [&](EDGE const* each) {
    // Such an edge lies in the plane through both axes, where an earlier part of a ring came to
    // its end.
    return is_linear_edge(each) && std::ranges::any_of(rim.others, [&](disc_rim const& other) {
             QELvector const between = other.centre - rim.own.centre;
             return biparallel(edge_mid_dir(each), between) && biparallel(each->mid_pos() - rim.own.centre, between);
           });
  };
  auto const is_off_wall = [&](EDGE const* each) {
    // The height is tested at the start, the middle and the end of the edge, which must lie above
    // the contact of the blend with the wall.
    double const reach = rim.own.on_wall.b - QELresabs;
    return std::ranges::all_of(
        std::array{each->start_pos(), each->mid_pos(), each->end_pos()},
        [&](QELposition const& point) { return dot(rim.own.axis, point - rim.own.centre) > reach; });
  };
  auto const is_notch = [&](EDGE const* each) {
    // An upright belongs to a notch if it lies on the cylinder of another disc or in the plane of
    // a wall. Behind a half blended disc it may also lie in the plane through both axes.
    auto const is_on_disc = [&](disc_rim const& other) {
      return std::fabs(cross(other.axis, each->mid_pos() - other.centre).len() - other.radius) < QELresabs ||
             (other.blended_half && lie_in_line(rim.own, each->mid_pos(), other));
    };
    auto const is_on_wall = [&](flat_wall const& wall) {
      return std::fabs(dot(each->mid_pos() - wall.place, wall.out)) < QELresabs;
    };
    return is_linear_edge(each) &&
           (std::ranges::any_of(rim.others, is_on_disc) || std::ranges::any_of(rim.walls, is_on_wall));
  };
  // A single wall keeps what lies behind it, as a block does that stands over less than half of the disc.
  auto const is_behind_wall = [&](EDGE const* each) {
    auto const height = [&](QELposition const& point) {
      return dot(point - rim.walls.front().place, rim.walls.front().out);
    };
    return rim.walls.size() == 1 && height(rim.own.centre) > QELresabs && each->start() != each->end() &&
           std::ranges::all_of(std::array{each->start_pos(), each->mid_pos(), each->end_pos()},
                               [&](QELposition const& point) { return height(point) < QELresabs; });
  };
  // A hole in the wall would be filled, and what stands on it cut.
  auto const ends_earlier_blend = [&](COEDGE const* each) {
    EDGE const* const edge = each->edge();
    // Unless holes are kept, an edge in a hole's loop passes here only if it has the convexity of
    // the rim.
    return !is_linear_edge(edge) && !is_ELLIPSE(edge->geometry()) &&
           (holes_are_kept || !is_hole_loop(each->loop()) ||
            (blend_edge_convexity(edge) == convex_edge_class) == rim.is_convex);
  };
  // Each edge of the flat and of the wall has to be explained by one of these cases. rim_of must
  // have succeeded for the edge before, since side_on would otherwise give null.
  return std::ranges::all_of(coedges_of(side_on(edge, is_plane)->face()),
                             [&](COEDGE const* each) {
                               return is_rim(each->edge()) || is_hole(each->edge()) || is_off_flat(each->edge()) ||
                                      ends_earlier_part(each->edge()) || is_behind_wall(each->edge());
                             }) &&
         std::ranges::all_of(coedges_of(side_on(edge, is_cylinder)->face()), [&](COEDGE const* each) {
           EDGE const* const beside = each->edge();
           return is_rim(beside) || is_notch(beside) || ends_earlier_blend(each) || is_off_wall(beside) ||
                  is_behind_wall(beside);
         });
}

std::optional<rim_among_discs> find_discs_round(EDGE const* edge) {
  std::optional<disc_rim> const own = rim_of(edge);
  if (!own) return std::nullopt;
  rim_among_discs found{*own, blend_edge_convexity(edge) == convex_edge_class, {}, {}, {}};
  auto const ends_behind = [&](disc_rim const& other) {
    return std::ranges::any_of(std::array{edge->start_pos(), edge->end_pos()}, [&](QELposition const& end) {
      // Where an earlier blend took half of its ring, the arc ends on the line between the axes,
      // farther from the other axis than the circle of that blend on the flat.
      return lie_in_line(*own, end, other) && distance(end, other.centre) > other.on_flat.a;
    });
  };
  for (COEDGE const* upright : coedges_of(side_on(edge, is_cylinder)->face())) {
    std::optional<disc_rim> other = blended_disc_at(upright, *own, found.is_convex);
    if (!other) continue;
    if (ends_behind(*other)) {
      QELunit_vector const way = normalise(own->centre - other->centre);
      // The half turn has to cover the side on which the upright lies. With the upright 40 degrees
      // onwards from way it starts at way; with the upright 40 degrees before way it starts at the
      // opposite direction, and ends at way.
      bool const begins_here = triple_product(other->axis, way, coedge_mid_pos(upright) - other->centre) > 0.0;
      other->blended_half = begins_here ? way : -way;
    }
    add_new(found.others, *other);
  }
  start_and_end<std::optional<disc_rim>> at;
  for (blend_end const end : {at_start, at_end}) {
    // A closed edge has no ends, so both entries stay empty and add_arc takes the whole ring.
    if (edge->start() == edge->end()) break;
    VERTEX const* const vertex = end == at_start ? edge->start() : edge->end();
    auto const blended = std::ranges::find_if(found.others, [&](disc_rim const& other) {
      return std::fabs(distance(vertex->position(), other.centre) - other.on_flat.a) < QELresabs ||
             (other.blended_half && lie_in_line(*own, vertex->position(), other));
    });
    // Discs that are already blended come first, as the notch there is no longer a plain one with
    // three edges. Next comes a wall, which leaves the entry for this end empty, and last an
    // unblended disc.
    if (blended != found.others.end()) {
      at[end] = *blended;
      continue;
    }
    if (std::optional<flat_wall> const wall = wall_beyond(vertex, edge)) {
      found.add_wall(*wall);
      continue;
    }
    std::optional<disc_rim> const beyond = disc_beyond(vertex, edge);
    // What only touches the rim, such as a hole flush with the end of a shaft, has merely divided it.
    if (!beyond || are_same(*beyond, *own)) return std::nullopt;
    add_new(found.others, *beyond);
    at[end] = beyond;
  }
  found.add_arc(edge, at);
  return found;
}

// Whether the circles in which the blends leave the rims' plane no longer cross.
bool come_clear(disc_rim const& one, disc_rim const& other) {
  // The circles are either apart or one within the other. Two discs of 10 with their centres 16
  // apart come clear with a round of 2, as 8 + 8 = 16, but not with a round of 1, as 9 + 9 = 18.
  double const between = distance(one.centre, other.centre);
  return between > one.on_flat.a + other.on_flat.a - QELresabs ||
         between < std::fabs(one.on_flat.a - other.on_flat.a) + QELresabs;
}

bool come_clear(disc_rim const& rim, flat_wall const& wall) {
  // A disc of 10 whose axis is 8 from the wall comes clear with a round of 3, which touches the
  // flat at 7.
  return std::fabs(dot(rim.centre - wall.place, wall.out)) > rim.on_flat.a - QELresabs;
}

// Whether the walls, if there are any, are those of a plate at its edge or in its corner, or of an arm. Each then
// begins behind the other.
bool have_walls_of_one_thing(rim_among_discs const& rim) {
  if (rim.walls.empty()) return true;
  // make_kept handles one wall or two, and does not combine them with other discs at the same rim.
  if (!rim.others.empty() || rim.walls.size() > 2) return false;
  flat_wall const &one = rim.walls.front(), &other = rim.walls.back();
  return rim.walls.size() == 1 ||
         (dot(other.place - one.place, one.out) < -QELresabs && dot(one.place - other.place, other.out) < -QELresabs);
}

// None unless blends come clear, and nothing else is in their way.
std::vector<rim_among_discs> find_wide_rims(ENTITY_LIST const& blended, bool holes_are_kept) {
  // There is one arc for each listed entity, in the same order, but one rim for each circle. The
  // last loop relies on this when it uses one index for both lists.
  std::vector<rim_among_discs> arcs, rims;
  for (ENTITY const* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    std::optional<rim_among_discs> const arc = edge ? find_discs_round(edge) : std::nullopt;
    // One entity that is no such arc gives up the whole list, so the casts further down meet edges
    // only.
    if (!arc) return {};
    arcs.push_back(*arc);
  }
  bool const is_any_wide = std::ranges::any_of(arcs, [](rim_among_discs const& arc) {
    auto const is_clear_of = [&](auto const& other) { return come_clear(arc.own, other); };
    return std::ranges::any_of(arc.others, is_clear_of) || std::ranges::any_of(arc.walls, is_clear_of);
  });
  if (!is_any_wide) return {};
  auto const rim_like = [&](disc_rim const& own) {
    return std::ranges::find_if(rims, [&](rim_among_discs const& each) { return are_same(each.own, own); });
  };
  for (rim_among_discs const& arc : arcs) {
    auto const known = rim_like(arc.own);
    if (known == rims.end()) {
      rims.push_back(arc);
    } else {
      // Arcs of the same circle put their neighbours and parts together, so that one ring is made
      // for all of them.
      for (disc_rim const& other : arc.others) add_new(known->others, other);
      for (flat_wall const& wall : arc.walls) known->add_wall(wall);
      for (ring_part const& part : arc.parts) known->add_part(part);
    }
  }
  if (!std::ranges::all_of(rims, have_walls_of_one_thing)) return {};
  // This has to wait until the arcs are merged. An edge beside one arc may belong to a disc that
  // only another arc of the circle has met.
  for (int i = 0; i < blended.count(); ++i) {
    if (!is_clear(static_cast<EDGE const*>(blended[i]), *rim_like(arcs[static_cast<std::size_t>(i)].own),
                  holes_are_kept))
      return {};
  }
  return rims;
}

// From the wall to the flat.
profile section_of(disc_rim const& rim) {
  profile outline{{rim.on_wall}, {rim.on_flat}};
  if (rim.is_round) {
    double const share = std::sqrt(0.5);
    // The centre of the ball is as far out as the contact on the flat, and as high as that on the
    // wall. For a round of 2 on a disc of 10 it is (8, 2), and the arc goes through about (9.41,
    // 0.59). A chamfer has no such point and stays straight.
    profile_point const centre{rim.on_flat.a, rim.on_wall.b};
    outline.front().via = profile_point{centre.a + share * (rim.radius - centre.a), centre.b - share * centre.b};
  }
  return outline;
}

BODY* turn(disc_rim const& rim, profile outline, ring_part const& part, BODY const* body) {
  double area = 0.0;
  // The sum is twice the signed area, which tells the sense of the outline. The ring of a disc,
  // (10, 2), (8, 0), (10, 0), gives 4 and stays as it is. That of a hole, (10, 2), (12, 0), (10,
  // 0), gives -4 and is reversed.
  for (std::size_t i = 0; i < outline.size(); ++i) {
    profile_point const &from = outline[i].at, &to = outline[(i + 1) % outline.size()].at;
    area += from.a * to.b - from.b * to.a;
  }
  if (area < 0.0) {
    std::ranges::reverse(outline);
    // An arc leaves the corner before it.
    for (std::size_t i = 0; i + 1 < outline.size(); ++i) std::swap(outline[i].via, outline[i + 1].via);
  }
  BODY* const turned = make_revolved(outline, part.angle);
  // The third direction of this frame is the axis of the rim, so the heights in the outline lead
  // from the flat into the wall. After that the solid is placed like the body.
  move_body(turned, coordinate_transf(rim.centre, part.start, cross(rim.axis, part.start)));
  place_like(turned, body);
  return turned;
}

BODY* make_ring(disc_rim const& rim, ring_part const& part, BODY const* body) {
  profile outline = section_of(rim);
  // The sharp corner of the rim closes the outline. What lies between it and the section is what a
  // convex blend takes away and a concave one fills.
  outline.push_back({{rim.radius, 0.0}});
  return turn(rim, outline, part, body);
}

BODY* make_ring(rim_among_discs const& rim, BODY const* body) {
  BODY* const ring = make_ring(rim.own, rim.parts.front(), body);
  for (std::size_t i = 1; i < rim.parts.size(); ++i) {
    // The union is gathered in ring, which is the body handed back.
    check_outcome(api_unite(make_ring(rim.own, rim.parts[i], body), ring));
  }
  return ring;
}

// What is left of the disc, or of all that surrounds a hole, as far as the ring of another may reach. It goes on beyond
// the rim's plane.
BODY* make_rest(disc_rim const& rim, double reach, double depth, BODY const* body) {
  // The disc is first made as if it had no blend, and then loses the half ring that the earlier
  // blend took. The copy has no blended_half any more, which ends the recursion.
  if (rim.blended_half) {
    disc_rim plain = rim;
    plain.blended_half.reset();
    plain.on_flat = plain.on_wall = {rim.radius, 0.0};
    BODY* const rest = make_rest(plain, reach, depth, body);
    check_outcome(api_subtract(make_ring(rim, ring_part{*rim.blended_half, QEL_PI}, body), rest));
    return rest;
  }
  // A disc is solid as far as its axis. What surrounds a hole goes outwards by the reach instead.
  double const far = rim.is_hole ? rim.radius + reach : 0.0;
  profile outline = rim.is_blended() ? section_of(rim) : profile{};
  // For a disc of 10 with a round of 2 and a depth of 4 the corners are (10, 2), (8, 0), (8, -4),
  // (0, -4), (0, 8) and (10, 8). Because it goes on to -4, the solid does not end in the plane
  // where the ring begins.
  outline.push_back({{rim.on_flat.a, -depth}});
  outline.push_back({{far, -depth}});
  outline.push_back({{far, 2.0 * depth}});
  outline.push_back({{rim.radius, 2.0 * depth}});
  return turn(rim, outline, all_round(rim), body);
}

// All that lies behind such a plane where the ring comes.
BODY* make_back(QELposition const& place, QELunit_vector const& out, disc_rim const& rim, BODY const* body) {
  // The block has to stand out beyond the ring. For a round of 2 on a disc of 10, far is 3 * (10 +
  // 2 + 8) = 60.
  double const far = 3.0 * (rim.radius + rim.on_wall.b + rim.on_flat.a);
  QELvector const across = cross(out, rim.axis);
  std::vector<QELposition> corners;
  for (double const back : {-far, 0.0}) {
    for (double const beside : {-far, far}) {
      for (double const along : {-far, far}) corners.push_back(place + back * out + beside * across + along * rim.axis);
    }
  }
  BODY* const solid = make_hull(corners);
  place_like(solid, body);
  return solid;
}

// What the walls keep. Each of two ends the ring at the place where it is nearest to the axis, at the latest.
BODY* make_kept(rim_among_discs const& rim, BODY const* body) {
  auto const behind = [&](flat_wall const& wall) { return make_back(wall.place, wall.out, rim.own, body); };
  // The plane of this block goes through the axis, square to the direction along the wall. The
  // block holds what lies farther on than the axis.
  auto const past_nearest = [&](flat_wall const& wall) {
    return make_back(rim.own.centre, -wall.onwards, rim.own, body);
  };
  flat_wall const &one = rim.walls.front(), &other = rim.walls.back();
  BODY* const kept = behind(one);
  if (rim.walls.size() == 1) return kept;
  // An arm that comes in from the left between y = -3 and y = 3 keeps what lies between these two
  // planes, but only as far as the axis. What is past the axis along both walls is taken out of it
  // again, so that the ring goes on there.
  check_outcome(api_intersect(behind(other), kept));
  BODY* const between = past_nearest(one);
  check_outcome(api_intersect(past_nearest(other), between));
  // An empty solid has nothing to take out, and is deleted here because no operation uses it up.
  between->lump() ? check_outcome(api_subtract(between, kept)) : delete_body(between);
  return kept;
}

}  // namespace

bool come_clear_of_discs(ENTITY_LIST const& blended, bool holes_are_kept) {
  return !find_wide_rims(blended, holes_are_kept).empty();
}

// One arc is enough, and nothing is asked about other edges in the way. The neighbour has no
// blend, so only the arc's own circle changes: two discs of 10 with centres 17 apart come clear
// with a round of 3, as 7 + 10 = 17.
bool pass_inside_next_disc(ENTITY_LIST const& blended) {
  return std::ranges::any_of(blended, [](ENTITY const* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge || !is_ELLIPSE(edge->geometry()) || edge->start() == edge->end()) return false;
    return std::ranges::any_of(std::array{edge->start(), edge->end()}, [&](VERTEX const* end) {
      std::optional<disc_rim> const beyond = disc_beyond(end, edge);
      if (!beyond || beyond->is_blended()) return false;
      std::optional<disc_rim> const own = rim_of(edge);
      return own && !are_same(*own, *beyond) && come_clear(*own, *beyond);
    });
  });
}

void open_necks_between(BODY* body, ENTITY_LIST const& blended, std::function<void()> const& blend) {
  struct neck {
    disc_rim one, other;
    bool is_convex;
    int notches;
  };
  std::vector<neck> necks;
  ENTITY_LIST known;
  for (ENTITY const* entity : blended) {
    for (VERTEX* vertex : vertices_of(entity)) {
      // The vertex of a notch belongs to arcs of both rims. If it were counted for each, a single
      // notch would pass for two.
      if (known.contains(vertex)) continue;
      known.add(vertex);
      std::vector<disc_rim> beside;
      bool is_convex = false;
      double height = 0.0;
      for (EDGE const* edge : edges_around(vertex)) {
        // The upright at the notch tells how high the wall is there. It is compared below with the
        // height of the blends.
        if (is_linear_edge(edge)) height = edge->length();
        std::optional<disc_rim> const rim = blended.contains(edge) ? rim_of(edge) : std::nullopt;
        if (!rim) continue;
        add_new(beside, *rim);
        is_convex = blend_edge_convexity(edge) == convex_edge_class;
      }
      // Above a low wall, the blends are others.
      auto const is_low = [&](disc_rim const& rim) { return height < rim.on_wall.b - QELresabs; };
      if (beside.size() != 2 || std::ranges::any_of(beside, is_low)) continue;
      // The two rims may come in either order at the next notch, so both are compared with both.
      auto const seen = std::ranges::find_if(necks, [&](neck const& each) {
        return std::ranges::all_of(
            beside, [&](disc_rim const& rim) { return are_same(rim, each.one) || are_same(rim, each.other); });
      });
      if (seen == necks.end()) {
        necks.push_back({beside.front(), beside.back(), is_convex, 1});
      } else {
        ++seen->notches;
      }
    }
  }
  // The necks have to be gathered before this call, since rim_of reads the edges and blends that
  // it works on.
  blend();
  for (neck const& each : necks) {
    // Beyond a single notch, as at the end of two slots side by side, the discs are open to each other.
    if (each.notches < 2) continue;
    // What both whole rings have in common is the neck. It is subtracted for convex rims and added
    // for concave ones, and deleted if it is empty.
    BODY* const both = make_ring(each.one, all_round(each.one), body);
    check_outcome(api_intersect(make_ring(each.other, all_round(each.other), body), both));
    both->lump() ? check_outcome(each.is_convex ? api_subtract(both, body) : api_unite(both, body)) : delete_body(both);
  }
}

void blend_disc_rims(BODY* body, ENTITY_LIST const& blended) {
  // The sections are read from the blends, so the rims have to be found before the attributes are
  // lost. The list must be one for which come_clear_of_discs, with holes not kept, is true;
  // otherwise there is no rim to work on.
  std::vector<rim_among_discs> const rims = find_wide_rims(blended, /*holes_are_kept=*/false);
  for (ENTITY* entity : blended) lose_attribs<ATTRIB_BLEND>(entity);
  std::vector<disc_rim> cut;
  for (rim_among_discs const& rim : rims) {
    BODY* const ring = make_ring(rim, body);
    if (!rim.walls.empty()) check_outcome(api_subtract(make_kept(rim, body), ring));
    // The ring may cut only into its own disc, so the solid of each neighbour is taken out of it.
    // The neighbour is a copy, as its section may be changed below.
    for (disc_rim other : rim.others) {
      if (!ring->lump()) break;
      // What both rings take away went with the first.
      bool const is_cut = std::ranges::any_of(cut, [&](disc_rim const& each) { return are_same(each, other); });
      // This finds a neighbour from the same list that is not cut yet and takes only parts of its
      // ring.
      auto const blended = std::ranges::find_if(
          rims, [&](rim_among_discs const& each) { return !is_cut && are_same(each.own, other) && !each.is_whole(); });
      // For a rim of 10 with the axes 16 apart the reach is 52, so the solid round a hole extends
      // well beyond the ring.
      double const reach = 2.0 * (rim.own.radius + distance(rim.own.centre, other.centre));
      double const depth = rim.own.on_wall.b + other.on_wall.b;
      // A neighbour whose ring is already cut gets its plain shape, so that this ring leaves out
      // all of it. One with partial rings gets it too, and loses those parts just below. Otherwise
      // its section stays in the solid, and this ring takes the overlap of both blends.
      if (!other.blended_half && (is_cut || blended != rims.end())) other.on_flat = other.on_wall = {other.radius, 0.0};
      BODY* const rest = make_rest(other, reach, depth, body);
      if (blended != rims.end()) check_outcome(api_subtract(make_ring(*blended, body), rest));
      check_outcome(api_subtract(rest, ring));
    }
    cut.push_back(rim.own);
    // A convex rim loses the ring and a concave one gains it. If the neighbours have left nothing
    // of the ring, the body stays as it is.
    ring->lump() ? check_outcome(rim.is_convex ? api_subtract(ring, body) : api_unite(ring, body)) : delete_body(ring);
  }
}

}  // namespace qel
