/*
 * Arcs of one circle that carry matching convex blends are treated as a single rim here. The
 * search gathers them from the whole body, and the gaps between their angles give the notches.
 * Blocks shaped to the wall fill these on a copy, the blend is made there on the whole circle, and
 * the difference it makes is subtracted from the body. The check has to succeed before the blend
 * is called, as that takes the search result for granted.
 */
#include "blnd/blend_api/src/notched_rims.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1/mergeable_vertices.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// The circle between a plane end face and a wall that is turned about its axis.
struct rim {
  QELposition centre;
  double radius;
  QELunit_vector out;  // of the end face
  double lean;         // How much wider the wall gets with each unit below the end face.
  bool is_of_hole;

  bool is_same_as(rim const& other) const {
    return same_point(centre, other.centre) && std::fabs(radius - other.radius) < QELresabs &&
           parallel(out, other.out) && is_of_hole == other.is_of_hole;
  }
};

// Loops run with their face on the left, seen from outside, so normal times direction points from
// the boundary into the face.
QELvector into_face(COEDGE const* boundary) { return cross(coedge_mid_norm(boundary), coedge_mid_dir(boundary)); }

std::optional<rim> rim_of(EDGE const* edge) {
  if (!edge->geometry() || !CUR_is_ellipse(edge->geometry()->equation()) || !is_manifold(edge->coedge()))
    return std::nullopt;
  auto const& circle = as<ellipse>(edge->geometry()->equation());
  // The edge may list its coedges in either order. The one on the plane is taken as the end face,
  // and the other has to be on the turned wall.
  COEDGE const* end = edge->coedge();
  if (!is_PLANE(end->face()->geometry())) end = end->partner();
  COEDGE const* const wall = end->partner();
  QELunit_vector const out = coedge_mid_norm(end);
  bool const is_turned = circle.circular() && is_PLANE(end->face()->geometry()) && is_CONE(wall->face()->geometry()) &&
                         biparallel(out, circle.normal, QELresnor);
  if (!is_turned) return std::nullopt;

  QELvector const outwards = coedge_mid_pos(end) - circle.centre;
  QELvector const down = into_face(wall);
  double const depth = -dot(down, out);
  // The wall has to lead away below the end face. One that rises in front of it makes no rim of
  // this kind, and one with no depth would leave the lean without a value.
  if (depth < QELresnor) return std::nullopt;
  // A wall that goes down by 0.8 while it gets 0.6 farther from the axis has a lean of 0.75; where
  // it narrows, the lean is negative. If the end face lies outside the circle, the wall is that of
  // a hole.
  return rim{circle.centre, outwards.len(), out, dot(down, normalise(outwards)) / depth,
             dot(into_face(end), outwards) > 0.0};
}

// Whichever way an edge runs, and however far.
bool is_the_same_all_round(ATTRIB_FFBLEND const* blend) {
  // Arcs of one rim may run either way, so the blend has to match itself turned round. A stop
  // belongs to the end of one arc and would have no place on the whole circle.
  auto const stops = [&](blend_end end) { return blend->end_data(end).stop_angle != 0.0; };
  return (is_ATTRIB_CONST_ROUND(blend) || is_ATTRIB_CONST_CHAMFER(blend)) && join_up(blend, blend, /*opposed=*/true) &&
         !stops(at_start) && !stops(at_end);
}

// The marked edges of one rim that one blend can serve.
struct notched_rim {
  rim own;
  std::vector<EDGE*> arcs;
  double reach = 0.0;

  // Empty unless they are several.
  static std::optional<notched_rim> find(ENTITY_LIST const& blended) {
    EDGE* const first = entity_cast<EDGE>(blended.first());
    auto const* const blend = first ? find_ffblend_attrib(first) : nullptr;
    std::optional<rim> const own =
        blend && is_the_same_all_round(blend) && blend_edge_convexity(first) == convex_edge_class ? rim_of(first)
                                                                                                  : std::nullopt;
    // An edge that closes on itself has no gap for a notch.
    if (!own || first->start() == first->end()) return std::nullopt;
    notched_rim found{*own, {}, reach_of_blend(first)};
    // Arcs with a matching blend are taken from the whole body, even if they are not in the given
    // list. Otherwise such an arc would look like part of a notch and be filled over.
    for (EDGE* edge : edges_of(get_owning_body(first))) {
      auto const* const other = find_ffblend_attrib(edge);
      std::optional<rim> const same =
          other && is_the_same_all_round(other) && join_up(blend, other, false) ? rim_of(edge) : std::nullopt;
      if (same && same->is_same_as(*own)) found.arcs.push_back(edge);
    }
    auto const is_one_of_them = [&](ENTITY const* entity) { return std::ranges::count(found.arcs, entity) > 0; };
    // One edge in the list that is not among the arcs is enough to give up, as it would be left
    // without its blend.
    if (found.arcs.size() < 2 || !std::isfinite(found.reach) || !std::ranges::all_of(blended, is_one_of_them))
      return std::nullopt;
    return found;
  }

  // Counted from the start of the first arc, anticlockwise as seen from in front of the end face,
  // and brought into the range from 0 to a full turn.
  double angle_of(QELposition const& point) const {
    QELvector const zero = arcs.front()->start_pos() - own.centre, here = point - own.centre;
    double const angle = std::atan2(dot(cross(zero, here), own.out), dot(zero, here));
    return angle < 0.0 ? angle + 2.0 * QEL_PI : angle;
  }

  // The middles of the notches, and half their widths, as angles.
  std::vector<std::array<double, 2>> notches() const {
    std::vector<std::array<double, 2>> spans;
    for (EDGE const* edge : arcs) {
      // Arcs that run clockwise are turned round, so that each span goes from its lesser angle to
      // its greater. One that passes the zero gets a full turn added to its end.
      bool const leftwards = dot(cross(edge->start_pos() - own.centre, edge_start_dir(edge)), own.out) > 0.0;
      double const from = angle_of(leftwards ? edge->start_pos() : edge->end_pos());
      double const to = angle_of(leftwards ? edge->end_pos() : edge->start_pos());
      spans.push_back({from, to < from ? to + 2.0 * QEL_PI : to});
    }
    std::ranges::sort(spans);
    std::vector<std::array<double, 2>> found;
    for (std::size_t i = 0; i < spans.size(); ++i) {
      double const from = spans[i][1];
      // What follows the last span is the first one, a turn later. Spans of 0 to 2.5 and 3.0 to
      // 5.8 give the middles 2.75 and about 6.04, with half widths of 0.25 and 0.24. Arcs that
      // merely touch give no notch.
      double const to = i + 1 < spans.size() ? spans[i + 1][0] : spans[0][0] + 2.0 * QEL_PI;
      if (to - from > QELresnor) found.push_back({0.5 * (from + to), 0.5 * (to - from)});
    }
    return found;
  }

  // What the notch has taken away within reach of the blend, and a little of what is beside it.
  BODY* make_filler(std::array<double, 2> const& notch, BODY const* body) const {
    constexpr double margin = 1.1;
    double const deep = margin * reach, half_width = margin * own.radius * std::sin(notch[1]);
    double const chord = own.radius * std::cos(notch[1]);
    // For a radius of 10, a half width of 30 degrees and a reach of 2, the block goes 2.2 deep and
    // 5.5 to each side. On a shaft it begins at 8.66 - 2.2 = 6.46 from the axis, behind the chord
    // of the notch, and ends at 12.2, outside the wall. At a hole it begins well inside that,
    // where the cone will cut it.
    double const inner = own.is_of_hole ? 0.5 * chord : std::max(chord - deep, 0.0);
    double const outer = own.radius + deep;
    QELunit_vector const zero = normalise(arcs.front()->start_pos() - own.centre);
    QELvector const along = std::cos(notch[0]) * zero + std::sin(notch[0]) * cross(own.out, zero);
    QELvector const across = cross(own.out, along);
    std::vector<QELposition> corners;
    for (double const from_axis : {inner, outer}) {
      for (double const aside : {-half_width, half_width}) {
        for (double const down : {0.0, deep})
          corners.push_back(own.centre + from_axis * along + aside * across - down * own.out);
      }
    }
    BODY* const filler = make_hull(corners);
    // On a shaft the cone ends flush with the end face, as the filler must. At a hole it is the
    // cutter and goes past the block at top and bottom, so that no faces coincide there. With a
    // lean of 0.1 and the numbers above, its radius is 10.44 below and 9.78 above.
    double const beyond = own.is_of_hole ? deep : 0.0;
    BODY* const turned = make_cone(own.centre - (deep + beyond) * own.out, own.centre + beyond * own.out,
                                   own.radius + (deep + beyond) * own.lean, own.radius - beyond * own.lean);
    check_outcome(own.is_of_hole ? api_subtract(turned, filler) : api_intersect(turned, filler));
    place_like(filler, body);
    return filler;
  }
};

}  // namespace

bool rim_is_notched(ENTITY_LIST const& blended) {
  // Half of the notch, so each may take up less than a third of the circle. At this limit the
  // chord is already down to half the radius.
  constexpr double widest = QEL_PI / 3.0;
  std::optional<notched_rim> const rim = notched_rim::find(blended);
  if (!rim) return false;
  auto const notches = rim->notches();
  return !notches.empty() && std::ranges::all_of(notches, [](auto const& notch) { return notch[1] < widest; });
}

void blend_notched_rim(BODY* body, ENTITY_LIST const& blended,
                       std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  notched_rim const found = *notched_rim::find(blended);
  ENTITY_LIST originals{body}, copies;
  copy_entities(originals, copies);
  auto* const whole = static_cast<BODY*>(copies.first());
  keep_marks_of({}, whole);
  // The fillers are worked out from the arcs of the body, which has not been changed yet, and are
  // then united with the copy.
  for (auto const& notch : found.notches()) check_outcome(api_unite(found.make_filler(notch, body), whole));

  ENTITY_LIST filled{whole}, unblended, arcs;
  // Taken after the filling and before the blend. Thus the difference between the two is just what
  // the blend removes, without the fillers.
  copy_entities(filled, unblended);
  auto* const taken = static_cast<BODY*>(unblended.first());
  for (EDGE* edge : edges_of(whole)) {
    // The boolean has made new edges, so the rim is found again by its shape. It may still be in
    // several pieces, and each gets a copy of the blend.
    std::optional<rim> const same = rim_of(edge);
    if (same && same->is_same_as(found.own)) arcs.add(edge);
  }
  for (EDGE* edge : arcs.array<EDGE>()) find_ffblend_attrib(found.arcs.front())->copy()->move(edge);
  blend(whole, arcs);
  for (ENTITY* entity : blended) lose_attribs<ATTRIB_BLEND>(entity);
  // The first body is taken from the second: `taken` is left with what the blend cut off, and this
  // then goes from the body.
  check_outcome(api_subtract(whole, taken));
  check_outcome(api_subtract(taken, body));
}

}  // namespace qel
