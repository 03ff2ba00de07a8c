/*
 * Rounds edges that touch the circular rim of a cone's flat end, or come so close to it that the
 * rounds have no room. touching_rim_along measures one rim, and touching_rims_of gathers them from
 * the marked edges. round_past_touching_rims takes the rims out of the list, extends the cone past
 * the end with a collar on a copy, and has the other edges rounded there. What a rim's own round
 * removes is made separately by make_ring and subtracted from the body last.
 */
#include "blnd/blend_api/src/touching_rims.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

struct touching_rim {
  std::vector<EDGE*> arcs;
  QELposition centre;
  QELunit_vector up;
  double radius = 0.0;
  double spread = 0.0;  // what the cone gains in radius, for each unit of depth
  double reach = 0.0;   // of the widest blend there
  double hollow = 0.0;  // the radius within which other edges of the end lie, with their blends
  bool is_rounded = false;

  // How far in the cone goes on past the end.
  double radius_of_top() const { return std::max({0.5 * radius, radius - 4.0 * reach, hollow + 0.1 * reach}); }
  // With radius 10, reach 1 and no hollow, the top is max(5, 6, 0.1) = 6, and the 4 left over is
  // more than 1.2. A hollow of 9 raises the top to 9.1, and 0.9 is too little.
  bool has_room() const { return radius - radius_of_top() > 1.2 * reach; }
};

bool is_constant_round(ENTITY* entity) { return !is_EDGE(entity) || find<ATTRIB_CONST_ROUND>(entity); }
bool is_convex(ENTITY* entity) {
  return !is_EDGE(entity) || blend_edge_convexity(static_cast<EDGE*>(entity)) == convex_edge_class;
}

// The two edges beside the rim, if they go on in its direction.
std::vector<EDGE*> edges_touching(VERTEX const* vertex, std::vector<EDGE*> const& rim) {
  // Four edges have to meet here, all along one line. With an empty rim all four come back, which
  // touching_rims_of uses as a mere test for such a point.
  constexpr std::size_t at_touching_point = 4;
  std::vector<EDGE*> around = edges_around(vertex);
  if (around.size() != at_touching_point) return {};
  auto const direction = [&](EDGE const* edge) {
    return edge->start() == vertex ? edge_start_dir(edge) : edge_end_dir(edge);
  };
  QELunit_vector const along = direction(around.front());
  bool const are_in_line =
      std::ranges::all_of(around, [&](EDGE const* edge) { return biparallel(direction(edge), along, QELresfit); });
  std::erase_if(around, [&](EDGE* edge) { return std::ranges::count(rim, edge) > 0; });
  return are_in_line ? around : std::vector<EDGE*>();
}

// An upper bound, so the hollow may come out too large but not too small. A straight edge 6 long
// with its middle 4 away counts as 7.
double extent_round(QELposition const& centre, EDGE const* edge) {
  if (!edge->geometry()) return 0.0;
  double const blend = find<ATTRIB_BLEND>(edge) ? reach_of_blend(edge) : 0.0;
  if (is_ELLIPSE(edge->geometry())) {
    auto const& shape = as<ellipse>(edge->geometry()->equation());
    return distance(centre, shape.centre) + shape.major_axis_length() + blend;
  }
  // No curve goes farther from the middle than it is long.
  return distance(centre, edge_mid_pos(edge)) + 0.5 * edge->length() + blend;
}

// Whether the rim is apart from the edges of flat sides, but their rounds leave each other no room on the cone.
bool take_edges_close_to(touching_rim& rim, FACE const* wall, ENTITY_LIST const& blended) {
  // The loop raises rim.reach with each marked edge, close or not, so the rim's own value is kept
  // for the comparison.
  double const own_reach = rim.reach;
  bool is_any_close = false;
  for (COEDGE const* coedge : coedges_of(wall)) {
    EDGE* const edge = coedge->edge();
    if (edge->closed() || !blended.contains(edge) || !is_convex(edge)) continue;
    double const outwards = perpendicular_part(edge_mid_pos(edge) - rim.centre, rim.up).len() - rim.radius;
    double const reach = reach_of_blend(edge);
    // Turns the radial distance into one along the cone: at a spread of 1, an edge 1 farther out
    // is 1.414 away, which is close if both reaches add up to 1.6. The spread is not 0 here, as
    // the caller refuses cylinders.
    is_any_close = is_any_close || outwards * std::hypot(1.0, 1.0 / rim.spread) < own_reach + reach;
    rim.reach = std::max(rim.reach, reach);
  }
  return is_any_close;
}

std::optional<touching_rim> touching_rim_along(COEDGE* start, ENTITY_LIST const& blended) {
  FACE const *const end = start->face(), *const wall = face_across(start);
  if (!wall || !is_PLANE(end->geometry()) || !is_CONE(wall->geometry()) || !is_ELLIPSE(start->edge()->geometry()))
    return std::nullopt;
  auto const& chamfer = as<cone>(wall->geometry()->equation());
  auto const& circle = as<ellipse>(start->edge()->geometry()->equation());
  if (chamfer.cylinder() || !chamfer.circular() || !circle.circular()) return std::nullopt;
  touching_rim rim;
  rim.centre = circle.centre;
  rim.up = coedge_mid_norm(start);
  rim.radius = circle.major_axis_length();
  rim.spread = std::fabs(chamfer.sine_angle / chamfer.cosine_angle);
  QELunit_vector const outwards = normalise(coedge_mid_pos(start) - rim.centre);
  QELunit_vector const normal = coedge_mid_norm(start->partner());
  // The wall has to face both up and outwards, so that the cone narrows towards the end and can go
  // on to a smaller top.
  if (dot(normal, rim.up) <= 0.0 || dot(normal, outwards) <= 0.0) return std::nullopt;

  std::vector<COEDGE*> const ring = ring_of(start);
  for (COEDGE const* coedge : ring) {
    FACE const* const beyond = face_across(coedge);
    bool const is_arc = is_ELLIPSE(coedge->edge()->geometry()) && beyond &&
                        beyond->geometry()->equation().same_shape(chamfer, QELresabs) &&
                        std::fabs(distance(coedge_mid_pos(coedge), rim.centre) - rim.radius) < QELresabs;
    // A side that cuts a piece out of the rim brings in an edge off the circle or off the cone,
    // and the whole rim is refused.
    if (!is_arc) return std::nullopt;
    rim.arcs.push_back(coedge->edge());
  }
  auto const is_rounded = [&](EDGE* arc) { return blended.contains(arc); };
  rim.is_rounded = std::ranges::all_of(rim.arcs, is_rounded);
  if (!rim.is_rounded && std::ranges::any_of(rim.arcs, is_rounded)) return std::nullopt;
  if (rim.is_rounded) {
    // The mark can be read unchecked, because touching_rims_of goes on only if all blended edges
    // are constant rounds.
    double const radius = find<ATTRIB_CONST_ROUND>(rim.arcs.front())->radius();
    for (EDGE const* arc : rim.arcs) {
      if (find<ATTRIB_CONST_ROUND>(arc)->radius() != radius) return std::nullopt;
    }
    rim.reach = reach_of_blend(rim.arcs.front());
  }
  // A closed rim has no vertex where others touch it, so it counts by closeness alone. A rim of
  // arcs counts once both edges beside it at some vertex are marked; one marked without the other
  // refuses it.
  bool is_passed = start->edge()->closed() && take_edges_close_to(rim, wall, blended);
  for (COEDGE const* coedge : ring) {
    if (coedge->edge()->closed()) break;
    std::vector<EDGE*> const beside = edges_touching(coedge->start(), rim.arcs);
    if (beside.size() != 2 || blended.contains(beside.front()) != blended.contains(beside.back())) return std::nullopt;
    if (!blended.contains(beside.front())) continue;
    is_passed = true;
    for (EDGE const* edge : beside) rim.reach = std::max(rim.reach, reach_of_blend(edge));
  }
  for (COEDGE const* coedge : coedges_of(end)) {
    if (coedge->loop() != start->loop()) rim.hollow = std::max(rim.hollow, extent_round(rim.centre, coedge->edge()));
  }
  return is_passed && rim.has_room() ? std::optional(rim) : std::nullopt;
}

std::vector<touching_rim> touching_rims_of(ENTITY_LIST const& blended, bool and_close_ones) {
  ENTITY_LIST points;
  for (ENTITY* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge || edge->closed()) continue;
    for (VERTEX* vertex : {edge->start(), edge->end()}) {
      if (!edges_touching(vertex, {}).empty()) points.add(vertex);
    }
  }
  std::vector<touching_rim> rims;
  bool const may_pass = (!points.empty() || and_close_ones) && std::ranges::all_of(blended, is_constant_round);
  if (!may_pass) return rims;
  for (ENTITY* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge || !edge->closed() || !is_convex(entity)) continue;
    for (COEDGE* side : coedges_of(edge)) {
      if (auto const rim = touching_rim_along(side, blended)) rims.push_back(*rim);
    }
  }
  for (ENTITY const* point : points) {
    for (EDGE* arc : edges_around(static_cast<VERTEX const*>(point))) {
      // An arc of a rim already found ends the search at this point, so that a rim touched at
      // several points is not taken twice.
      if (std::ranges::any_of(rims, [&](touching_rim const& rim) { return std::ranges::count(rim.arcs, arc) > 0; }))
        break;
      for (COEDGE* side : coedges_of(arc)) {
        if (auto const rim = touching_rim_along(side, blended)) rims.push_back(*rim);
      }
    }
  }
  return rims;
}

// The cone as it goes on past the end, beside what else there is on that.
BODY* make_collar(touching_rim const& rim, BODY const* body) {
  // The cone loses spread in radius per unit of height, so from 10 to 6 at a spread of 0.5 it
  // rises by 8.
  double const top = rim.radius_of_top(), height = (rim.radius - top) / rim.spread;
  BODY* const collar = make_cone(rim.centre, rim.centre + height * rim.up, rim.radius, top);
  if (rim.hollow > 0.0) {
    // The bore passes right through the collar, halfway between hollow and top: 4 and 6 give 5. So
    // the other edges of the end stay uncovered.
    BODY* const core =
        make_cylinder(rim.centre - height * rim.up, rim.centre + 2.0 * height * rim.up, 0.5 * (rim.hollow + top));
    check_outcome(api_subtract(core, collar));
  }
  place_like(collar, body);
  return collar;
}

// What the round takes away from the cone by itself.
BODY* make_ring(touching_rim const& rim, double radius, BODY const* body, fix_all const& fix) {
  double const depth = 2.0 * rim.reach;
  BODY* const end = make_cone(rim.centre - depth * rim.up, rim.centre, rim.radius + depth * rim.spread, rim.radius);
  place_like(end, body);
  // Copied before the rounding, so that subtracting the rounded cone leaves just the sliver that
  // the round removes.
  BODY* const ring = copy_without_marks(end);
  for (EDGE* edge : edges_of(end)) {
    // Skips the lower circle: at reach 1 and spread 0.5 it has radius 11 where the rim has 10.
    if (std::fabs(as<ellipse>(edge->geometry()->equation()).major_axis_length() - rim.radius) > QELresabs) continue;
    set_const_rounds({edge}, radius / scale_from_space(edge));
    fix(end, {edge});
    break;
  }
  check_outcome(api_subtract(end, ring));
  return ring;
}

}  // namespace

bool pass_touching_rims(ENTITY_LIST const& blended) {
  return !touching_rims_of(blended, /*and_close_ones=*/false).empty();
}
bool crowd_rims(ENTITY_LIST const& blended) { return !touching_rims_of(blended, /*and_close_ones=*/true).empty(); }

void round_past_touching_rims(BODY* body, ENTITY_LIST const& blended, fix_all const& fix) {
  std::vector<touching_rim> const rims = touching_rims_of(blended, /*and_close_ones=*/true);
  ENTITY_LIST others = blended;
  std::vector<BODY*> rings;
  for (touching_rim const& rim : rims) {
    for (EDGE const* arc : rim.arcs) {
      // The arcs form a closed ring, so their starts are all of its vertices.
      lose_attribs<ATTRIB_BLEND>(arc->start());
      others.remove(arc->start());
    }
    if (!rim.is_rounded) continue;
    // Has to come before the arcs lose their marks, as the radius is read from there.
    rings.push_back(make_ring(rim, find<ATTRIB_CONST_ROUND>(rim.arcs.front())->radius(), body, fix));
    for (EDGE* arc : rim.arcs) {
      lose_attribs<ATTRIB_BLEND>(arc);
      others.remove(arc);
    }
  }
  // Uses the measured numbers of the rims and not their arcs, which belong to the body and not to
  // the copy.
  auto const carry_on = [&](BODY* copy) {
    for (touching_rim const& rim : rims) check_outcome(api_unite(make_collar(rim, copy), copy));
  };
  std::ranges::all_of(others, is_convex) ? fix_on_reshaped_copy(body, others, fix, carry_on)
                                         : change_on_reshaped_copy(body, others, fix, carry_on, [](BODY*) {});
  // The rings wait until the other rounds are done, and are cut from the body itself, which got no
  // collar here.
  for (BODY* ring : rings) check_outcome(api_subtract(ring, body));
}

}  // namespace qel
