/*
 * A concave blend whose foot ends below a notch in the upright edge of its wall is made here on a
 * copy with the notch covered. The search walks the wall's boundary from an end of the foot and
 * gathers the notch as measures, outline and faces. From these come a thin filler, united with the
 * copy, and a front, which is subtracted from what the blend adds. The fronts are gathered while
 * the copy is reshaped and used once the added material is there, so the two steps depend on that
 * order.
 */
#include "blnd/blend_api/src/notched_ends.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/side_of_wall.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/loop_kinds.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// The plane of the wall, by how far a place is from its end along the foot, and how far up.
struct wall_frame {
  QELposition corner;  // where the foot ends
  QELunit_vector inwards, up, normal;

  // The two directions need not be at right angles, so places are resolved by Cramer's rule. With
  // inwards (1, 0, 0), up (0.6, 0.8, 0) and the normal along z, the area is 0.8, and (5, 4, 0)
  // from the corner is 2 along and 5 up. An offset along the normal drops out. The area must not
  // be zero; `notch_above` turns such frames away.
  double area() const { return triple_product(inwards, up, normal); }
  double along(QELposition const& place) const { return triple_product(place - corner, up, normal) / area(); }
  double height(QELposition const& place) const { return triple_product(inwards, place - corner, normal) / area(); }
  QELposition at(double along, double height) const { return corner + along * inwards + height * up; }
};

struct end_notch {
  wall_frame frame;
  FACE const *wall, *end;
  FACE const* top = nullptr;  // to which it leads out
  std::vector<FACE const*> sides = {};
  std::vector<QELposition> outline = {};
  double width = 0.0;  // along the wall
  // Heights of the lowest and the highest place of the notch. The upper one is raised further
  // where the search ends, so that a filler also covers some wall above the notch or gets up to
  // the line of its top.
  double bottom = 0.0, upper = 0.0;
  double reach = 0.0;
};

// Nine places evenly spread over the parameter range, both ends among them, so that an arc counts
// with its bulge and not just with its ends.
std::vector<QELposition> places_on(COEDGE const* rim) {
  std::vector<QELposition> places;
  for (double const share : {0.0, 0.125, 0.25, 0.375, 0.5, 0.625, 0.75, 0.875, 1.0})
    places.push_back(coedge_param_pos(rim, rim->param_range().interpolate(share)));
  return places;
}

bool is_sharp(COEDGE const* rim) {
  return rim->partner() && rim->edge()->geometry() && blend_edge_convexity(rim->edge()) == convex_edge_class;
}

// Follows the boundary of the wall from the upright edge round the notch, to where that edge goes on, or to the top of
// the wall, which would meet it.
std::optional<end_notch> notch_above(COEDGE const* foot, blend_end end, double reach) {
  constexpr int most_rims = 8;
  // The walk leads away from the foot: backwards round the loop from its start, forwards from its
  // end. The near end of a rim is the one that is met first, whichever way the coedge runs.
  auto const step = [&](COEDGE const* from) { return end == at_start ? from->previous() : from->next(); };
  auto const near_end = [&](COEDGE const* of) { return (end == at_start ? of->end() : of->start())->position(); };
  auto const far_end = [&](COEDGE const* of) { return (end == at_start ? of->start() : of->end())->position(); };
  COEDGE const* const upright = step(foot);
  if (!is_PLANE(foot->face()->geometry()) || !is_sharp(upright) || !is_linear_edge(upright->edge()))
    return std::nullopt;
  QELposition const corner = near_end(upright);
  end_notch found{{corner, end == at_start ? coedge_start_dir(foot) : -coedge_end_dir(foot),
                   normalise(far_end(upright) - corner), coedge_mid_norm(foot)},
                  foot->face(),
                  face_across(upright)};
  wall_frame const& frame = found.frame;
  if (std::fabs(frame.area()) < QELresfit) return std::nullopt;
  // The upright edge is straight and gives the frame its direction, so this height is its length
  // up to the notch. Where that is not less than the reach, the blend finds enough wall below the
  // notch and nothing need be done.
  double const start = frame.height(far_end(upright));
  if (start > reach - QELresabs) return std::nullopt;
  found.bottom = found.upper = start;
  found.reach = reach;
  for (COEDGE const* rim = step(upright); rim != foot; rim = step(rim)) {
    if (!is_sharp(rim) || static_cast<int>(found.sides.size()) == most_rims) return std::nullopt;
    // The first rim after the upright edge is always taken as a side. Only later ones can be where
    // the notch ends.
    if (!found.sides.empty() && is_linear_edge(rim->edge())) {
      double const from = frame.along(near_end(rim)), to = frame.along(far_end(rim));
      double const height = frame.height(near_end(rim)), rise = frame.height(far_end(rim)) - height;
      if (std::fabs(from) < QELresabs && std::fabs(to) < QELresabs && rise > 0.0) {
        // The upright edge goes on above the notch. Half of that piece is covered too: if the
        // notch goes up to 5 and the piece from 5 to 9, the filler ends at 7, within whole wall.
        found.upper = std::max(found.upper, height) + 0.5 * rise;
        return found;
      }
      // What leads down steeply at the far end of the wall is none of its top.
      bool const is_mostly_there = to - from > from;
      // The rim counts as the top if it runs farther along the wall than it begins from the end,
      // and if its line meets the upright edge above the start of the notch. From 2 to 10 along,
      // at height 5 and rising by 0.8, it gets there at 5 - 2 * 0.8 / 8 = 4.8.
      if (is_mostly_there && from > QELresabs && height - from * rise / (to - from) > start + QELresabs) {
        found.top = face_across(rim);
        found.upper = std::max({found.upper, height, height - from * rise / (to - from)});
        return found;
      }
    }
    found.sides.push_back(face_across(rim));
    for (QELposition const& place : places_on(rim)) {
      found.outline.push_back(place);
      found.width = std::max(found.width, frame.along(place));
      found.bottom = std::min(found.bottom, frame.height(place));
      found.upper = std::max(found.upper, frame.height(place));
    }
  }
  // Back at the foot, with neither the upright edge nor a top found, so this is no notch that
  // could be closed.
  return std::nullopt;
}

// On the copy, the blend would cover it.
bool reaches_a_hole(EDGE const* foot, double reach) {
  return std::ranges::any_of(faces_of(foot), [&](FACE const* beside) {
    return std::ranges::any_of(loops_of(beside), [&](LOOP const* loop) {
      return is_hole_loop(loop) && std::ranges::any_of(ring_of(loop->start()), [&](COEDGE const* rim) {
               return is_sharp(rim) && std::ranges::any_of(places_on(rim), [&](QELposition const& place) {
                        return closest_point_on_edge(foot, place).distance < reach + QELresabs;
                      });
             });
    });
  });
}

std::optional<end_notch> find_notch(ENTITY_LIST const& blended) {
  for (ENTITY* entity : blended) {
    EDGE const* const foot = entity_cast<EDGE>(entity);
    if (!foot || !is_linear_edge(foot) || blend_edge_convexity(foot) != concave_edge_class ||
        !(find<ATTRIB_CONST_ROUND>(foot) || find<ATTRIB_CONST_CHAMFER>(foot)))
      continue;
    double const reach = reach_of_blend(foot);
    if (!std::isfinite(reach)) continue;
    auto const is_blended = [&](EDGE* edge) { return blended.contains(edge); };
    for (COEDGE const* side : coedges_of(foot)) {
      for (blend_end const end : {at_start, at_end}) {
        VERTEX const* const corner = end == at_start ? side->start() : side->end();
        // The foot is itself one of the edges counted. A second one means that two blends meet at
        // this corner, which is not dealt with here.
        if (std::ranges::count_if(edges_around(corner), is_blended) > 1) continue;
        std::optional<end_notch> const found = notch_above(side, end, reach);
        // The notch must stay clear of the foot, as the filler starts at half the height of its
        // bottom and needs wall there to stand on.
        if (found && found->bottom > QELresabs && !reaches_a_hole(foot, reach)) return found;
      }
    }
  }
  return std::nullopt;
}

// The three ranges are along the foot, up the wall and out of it; the hull of the eight corners is
// a slanting box if the frame is skew.
BODY* make_layer(end_notch const& notch, std::pair<double, double> along, std::pair<double, double> height,
                 std::pair<double, double> outwards) {
  std::vector<QELposition> corners;
  for (double const a : {along.first, along.second}) {
    for (double const h : {height.first, height.second}) {
      for (double const n : {outwards.first, outwards.second})
        corners.push_back(notch.frame.at(a, h) + n * notch.frame.normal);
    }
  }
  return make_hull(corners);
}

// Just below the surface of the wall.
BODY* make_filler(end_notch const& notch, BODY const* body) {
  constexpr double thickness = 0.1, margin = 0.1;
  double const depth = thickness * notch.reach;
  double const above = notch.top ? notch.upper + notch.reach : notch.upper;
  // It begins well beyond the end of the wall, and well above a top, to be cut back by those
  // faces, which may lean. With a reach of 10, a width of 4 and a bottom at 3, it runs from -10 to
  // 4.4 along and from 1.5 up, and is 1 thick.
  BODY* const filler =
      make_layer(notch, {-notch.reach, (1.0 + margin) * notch.width}, {0.5 * notch.bottom, above}, {-depth, 0.0});
  for (FACE const* limit : {notch.end, notch.top}) {
    if (limit) side_of_wall(limit, /*is_clear=*/false, notch.frame.corner, 4.0 * (above + notch.reach)).cut(filler);
  }
  place_like(filler, body);
  return filler;
}

// In front of the notch, between its sides.
BODY* make_front(end_notch const& notch, double extent, BODY const* body) {
  BODY* const front = make_layer(notch, {-extent, extent}, {-extent, extent}, {0.0, extent});
  for (FACE const* side : notch.sides) {
    side_of_wall const clear(side, /*is_clear=*/true, notch.frame.corner, 4.0 * extent);
    for (QELposition const& place : notch.outline) {
      // Each side is to cut the box without taking any of the notch away. If a place of the
      // outline lies on the wrong side of one, the sides do not enclose the notch between them,
      // and the blend fails rather than leave a wrong front.
      if (!clear.holds(place)) bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, place);
    }
    clear.cut(front);
  }
  place_like(front, body);
  return front;
}

}  // namespace

bool end_below_notches(ENTITY_LIST const& blended) { return find_notch(blended).has_value(); }

void blend_below_notched_ends(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  constexpr int most_notches = 20;
  double extent = 0.0;
  for (ENTITY* entity : blended) {
    if (EDGE const* const foot = entity_cast<EDGE>(entity))
      extent = std::max(extent, foot->length() + 2.0 * reach_of_blend(foot));
  }
  std::vector<BODY*> fronts;
  fill_on_reshaped_copy(
      body, blended, blend,
      [&](BODY* copy) {
        ENTITY_LIST const marked = marked_edges_of(copy);
        // Searched anew after each filler, since that changes the faces and edges round the next
        // notch. The limit also ends the loop if a filler should leave its notch to be found
        // again.
        while (std::optional<end_notch> const notch = find_notch(marked)) {
          if (static_cast<int>(fronts.size()) == most_notches) bl_sys_error(BL_UNFIN_SHEET);
          // Before the filler is united with the copy, as the notch points to faces of that, which
          // the boolean may change.
          fronts.push_back(make_front(*notch, extent, body));
          check_outcome(api_unite(make_filler(*notch, body), copy));
        }
      },
      [&](BODY* added) {
        for (BODY* front : fronts) check_outcome(api_subtract(front, added));
      });
}

}  // namespace qel
