/*
 * Turns the marks on the edges of a request into plain records of what each blend should be, and
 * later holds the changed body against these records. The constructor of `asked_blends` reads the
 * marks before a step runs, because they and the edges may be gone afterwards. `make` then runs
 * the step and `reject_unless_made` tests the stops, the middle, the ends and what lies beyond
 * reach, raising an error at the first place that fails. Requests under way form a stack through
 * `innermost_` and `outer_`, so that an inner one can allow for what the outer ones ask.
 */
#include <array>
#include <cmath>
#include <limits>
#include <span>
#include <utility>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage1_proto/narrow_supports.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_stage4/src/balls_without_place.hpp"
#include "blnd/blend_stage4/src/blend_reaches.hpp"
#include "blnd/blend_stage4/src/blend_trial.hpp"
#include "blnd/blend_stage4/src/changed_parts.hpp"
#include "blnd/blend_stage4/src/opened_walls.hpp"
#include "blnd/blend_stage4/src/places_left.hpp"
#include "blnd/blend_stage4/src/unlisted_neighbours.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// ---- What is asked

struct asked_ends {
  // Lengths along the edge from each end to where the blend begins. They are filled in only where
  // something makes room for them, and `take_ends` counts on zero elsewhere.
  start_and_end<double> setbacks;
  start_and_end<double> stop_angles;
  start_and_end<double> skews;
};

// Reads the stops and setbacks in the order of the edge, which may run against its curve. Works
// for both families of blend attribute, as they share `end_data` and `setback_at`.
template <class Blend>
asked_ends ends_of(EDGE const* edge, Blend const& blend) {
  asked_ends ends;
  for (blend_end const end : {at_start, at_end}) {
    VERTEX const* const vertex = end == at_start ? edge->start() : edge->end();
    ATTRIB_VBLEND const* const patch = find<ATTRIB_VBLEND>(vertex);
    // An edge that closes on itself has one vertex and no real end there, so a stop angle recorded
    // on it is not taken over.
    double const stop_angle = edge->start() == edge->end() ? 0.0 : blend.end_data(end).stop_angle;
    ends.stop_angles[end] = stop_angle;
    if (blend.end_data(end).setback_diff_set) ends.skews[end] = blend.end_data(end).setback_diff;
    // A setback counts only if something takes up the room: a stop, a vertex blend that is no
    // bi-blend, or a concurrent blend on the vertex. Otherwise the blend is expected right up to
    // the end of the edge.
    bool const makes_room = stop_angle != 0.0 || (patch && !patch->bi_blend()) || find<ATTRIB_CONC_BLEND>(vertex);
    if (makes_room) ends.setbacks[end] = blend.setback_at(end);
  }
  return ends;
}

// Needs `asked.path` to be set, as the setbacks are measured along that curve. Without any setback
// the blend is expected on the whole range of the edge.
void take_ends(asked_blend& asked, EDGE const* edge, asked_ends const& ends) {
  asked.edge_range = asked.blend_range = edge->curve_range();
  asked.stop_angles = ends.stop_angles;
  asked.skews = ends.skews;
  if (ends.setbacks.start <= QELresabs && ends.setbacks.end <= QELresabs) return;
  bool const reversed = edge->sense() == REVERSED;
  if (reversed) {
    std::swap(asked.stop_angles.start, asked.stop_angles.end);
    std::swap(asked.skews.start, asked.skews.end);
  }
  curve const& path = asked.path->equation();
  // The setbacks are still in the order of the edge here, while the range is in that of the curve.
  // For a reversed edge with setbacks 3 at its start and 5 at its end, the blend thus begins 5
  // after the start of the range and finishes 3 before its end.
  double const from =
      end_of_setback(path, asked.edge_range.start_pt(), reversed ? ends.setbacks.end : ends.setbacks.start);
  double const to =
      end_of_setback(path, asked.edge_range.end_pt(), -(reversed ? ends.setbacks.start : ends.setbacks.end));
  asked.blend_range = QELinterval(interval_finite, from, to);
}

// Both sizes hold the least radius, and the largest is kept apart. For a constant round the
// callers pass the same value twice.
void take_radii(asked_blend& asked, double least, double largest) {
  asked.kind = asked_blend::shape::round;
  asked.sizes = {least, least};
  asked.largest_radius = largest;
}

// Where two laws meet smoothly they take on one slope, for which a cubic may leave the bounds of its ends.
double overshoot(ATTRIB_VAR_BLEND& blend) {
  // A cubic over 0 to 1 that has slope s at one end and returns to the same value is s·t·(1 - t)²,
  // which peaks at t = 1/3 with 4s/27. A steepest rise of 2.7 thus gives an overshoot of 0.4.
  constexpr double share = 4.0 / 27.0;  // of how far its tangent would rise
  auto const rise_of = [](ATTRIB_VAR_BLEND const& each) {
    return std::abs(each.eval_end_radius(true) - each.eval_end_radius(false));
  };
  double steepest = 0.0;
  for (bool const at_start : {true, false}) {
    auto* const next = entity_cast<ATTRIB_VAR_BLEND>(blend.find_next_smooth_blend(at_start));
    if (!next) continue;
    double const lengths = blend.blended_edge()->length() / next->blended_edge()->length();
    // The rise of the neighbour is brought to the length of this edge, so that both are slopes in
    // the same measure. If the neighbour rises by 1 over a length of 5 and this edge is 20 long,
    // it counts as 4.
    steepest = std::max({steepest, rise_of(blend), rise_of(*next) * lengths});
  }
  return share * steepest;
}

// A law is tied to the ends of its chain only when the blend is made. Until then, just its bounds are certain. Those of
// the extended interface may be no more than a first guess.
void take_law(asked_blend& asked, ATTRIB_VAR_BLEND& blend) {
  // Leaves the kind and the sizes as they were for a law it cannot put into bounds, so the blend
  // is still asked for, though without a known section.
  constexpr int samples = 16;
  std::unique_ptr<var_radius> const left = blend.make_radius_object(blend_left);
  if (!left) return;
  if (blend.is_VOR_VAR_CHAMFER()) {
    std::unique_ptr<var_radius> const right = blend.make_radius_object(blend_right);
    if (!right) return;
    // Two fixed distances are measured from the edge. Any other pair that is constant on both
    // sides is taken for offsets instead, and a pair that varies leaves the kind alone.
    if (left->type() == VAR_RAD_FIXED_DISTANCE && right->type() == VAR_RAD_FIXED_DISTANCE) {
      asked.kind = asked_blend::shape::chamfer_from_edge;
      asked.sizes = {left->radius(0.0), right->radius(0.0)};
    } else if (left->is_const(&asked.sizes.left) && right->is_const(&asked.sizes.right)) {
      asked.kind = asked_blend::shape::chamfer_by_offsets;
    }
  } else if (blend.identity() == ATTRIB_VAR_BLEND_TYPE && blend.section_form() == shape_circular &&
             !blend.two_radii() && left->has_radius_function()) {
    // The bounds come from 17 evenly spaced samples over the range of the law, both ends included.
    QELinterval radii;
    for (int i = 0; i <= samples; ++i) {
      radii |= QELinterval(left->radius(left->param_range().interpolate(static_cast<double>(i) / samples)));
    }
    // Only a law given by its two ends, on a chain of a single edge, is widened for the slope that
    // its neighbours may force on it. Radii from 1 to 2 with an overshoot of 0.15 become 0.85 to
    // 2.15; the lower bound stops at zero.
    bool const has_own_law = blend.radius_form() == two_ends && blend.edge_seq_start() == blend.edge_seq_end();
    double const beyond = has_own_law ? overshoot(blend) : 0.0;
    take_radii(asked, std::max(0.0, radii.start_pt() - beyond), radii.end_pt() + beyond);
  }
}

// False means that there is no blend to ask for: no attribute, one of size zero, or a concurrent
// one without a definition. A size that cannot be put into numbers still gives true, with the ends
// taken and the kind left alone. A concurrent blend on the edge goes before any other.
bool take_size(asked_blend& asked, EDGE const* edge) {
  using enum asked_blend::shape;
  if (ATTRIB_CONC_BLEND const* const blend = find<ATTRIB_CONC_BLEND>(edge)) {
    if (!blend->definition() || blend->is_zero()) return false;
    take_ends(asked, edge, ends_of(edge, *blend));
    blend_definition const& definition = *blend->definition();
    if (!definition.is_const(0) || !definition.is_const(1)) return true;
    if (!blend->is_chamfer()) {
      take_radii(asked, blend->blend_size(true), blend->blend_size(true));
      return true;
    }
    asked.kind = chamfer_by_offsets;
    asked.sizes = {definition.radius(0.0, 0), definition.radius(0.0, 1)};
    return true;
  }
  ATTRIB_FFBLEND* const blend = find<ATTRIB_FFBLEND>(edge);
  if (!blend || blend->is_zero()) return false;
  take_ends(asked, edge, ends_of(edge, *blend));
  if (auto const* const constant = entity_cast<ATTRIB_CONST_ROUND>(blend)) {
    take_radii(asked, constant->radius(), constant->radius());
  } else if (auto const* const chamfer = entity_cast<ATTRIB_CONST_CHAMFER>(blend)) {
    asked.kind = chamfer_from_edge;
    asked.sizes = {chamfer->left_range(), chamfer->right_range()};
  } else if (auto* const variable = entity_cast<ATTRIB_VAR_BLEND>(blend)) {
    take_law(asked, *variable);
  }
  return true;
}

// False where one of the faces is missing.
bool take_surroundings(asked_blend& asked, EDGE const* edge) {
  // Follows the edge's own left and right. The surfaces are kept rather than the faces, since the
  // record has to be usable after the step has changed the body.
  for (blend_side const side : {left_side, right_side}) {
    COEDGE const* const coedge = side_coedge(edge, side);
    FACE const* const face = coedge ? coedge->face() : nullptr;
    if (!face || !face->geometry()) return false;
    asked.supports[side] = face->geometry();
    if (side == left_side) asked.left_reversed = face->sense() == REVERSED;
    // True when an odd number of the three, face, coedge and edge, are reversed. With the face and
    // the edge reversed and the coedge forward, the two cancel out and it is false.
    asked.turned[side] = (face->sense() == REVERSED) != ((coedge->sense() == REVERSED) != (edge->sense() == REVERSED));
  }
  auto const point_of = [](VERTEX const* vertex) { return vertex ? vertex->geometry().get() : nullptr; };
  asked.end_points = {point_of(edge->start()), point_of(edge->end())};
  asked.body = get_owning_body(edge);
  return asked.body != nullptr;
}

// Must follow `take_blend`, which has made sure that both coedges have faces with surfaces; they
// are used here unchecked. The section must be known as well, for the contacts that the faces are
// measured against.
void take_gaps(asked_blend& asked, EDGE const* edge) {
  left_and_right<COEDGE const*> const own{side_coedge(edge, left_side), side_coedge(edge, right_side)};
  bool const is_constant_round = asked.kind == asked_blend::shape::round && !asked.varies();
  if (!is_constant_round || asked.blend_range.empty() || !is_linear_edge(edge)) return;
  if (!is_PLANE(own.left->face()->geometry()) && !is_PLANE(own.right->face()->geometry())) return;
  // One section in the middle stands for the whole, which is why only constant rounds on straight
  // edges beside at least one plane get this far.
  std::optional<asked_section> const at = section_of(asked, asked.blend_range.mid_pt());
  std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
  if (!place) return;
  for (blend_side const side : {left_side, right_side})
    asked.has_gap[side] = face_ends_before(own[side], place->contacts[side]);
}

// Collects the surfaces across the ends of the blend. Those of its own two supports are left out,
// by identity; a surface met on several wings is entered several times.
void take_end_surfaces(asked_blend& asked, EDGE const* wing) {
  for (COEDGE const* coedge : coedges_of(wing)) {
    SURFACE const* const end = coedge->face()->geometry();
    bool const is_support = end == asked.supports.left || end == asked.supports.right;
    if (!is_support) asked.end_surfaces.push_back(end);
  }
}

// Looks at the other edges around both ends. Those without a blend of their own yield points, kept
// in `standing`, for the later checks. A closed edge has no such ends and is skipped.
void take_wings(asked_blend& asked, EDGE const* edge) {
  if (edge->start() == edge->end()) return;
  plane_supports const supports(asked);
  for (VERTEX const* vertex : {edge->start(), edge->end()}) {
    for (EDGE const* wing : edges_around(vertex)) {
      take_end_surfaces(asked, wing);
      if (wing == edge || !wing->geometry() || find<ATTRIB_BLEND>(wing)) continue;
      for (double const share : {0.1, 0.5, 0.9}) {
        // The shares count from the common vertex, whichever way the wing runs. For a wing that
        // ends there, 0.1 becomes 0.9 of its parameter range.
        double const from_start = wing->start() == vertex ? share : 1.0 - share;
        QELposition const point = edge_param_pos(wing, wing->param_range().interpolate(from_start));
        // The margin grows with the distance from the vertex: a point 20 away has to be hidden by
        // a little over 2.
        if (supports.hide(point, 0.1 * distance(point, vertex->position()) + QELresfit))
          asked.standing.push_back(point);
      }
    }
  }
}

// What its section depends on. False also where there is no blend to be made.
bool take_blend(asked_blend& asked, EDGE const* edge) {
  // The order matters: the size needs the path for its setbacks, and the `&&` stops at the first
  // part that is lacking, so the record is only partly filled when this gives false.
  asked.path = edge->geometry();
  return asked.path && take_size(asked, edge) && take_surroundings(asked, edge);
}

// The gaps and the wings serve the checks after a step. `reach_of_blend` and `contacts_of_blend`
// need only the section and so call `take_blend` directly.
bool take_request(asked_blend& asked, EDGE const* edge) {
  if (!take_blend(asked, edge)) return false;
  take_gaps(asked, edge);
  take_wings(asked, edge);
  return true;
}

// The blend as it would be along another edge. None where that depends on the way it gets there.
std::optional<asked_blend> moved_to(EDGE const* edge, asked_blend const& asked) {
  // Without one constant size for both sides, nothing here tells which side or which value the
  // other edge would get.
  if (asked.kind == asked_blend::shape::other || asked.varies() || asked.sizes.left != asked.sizes.right)
    return std::nullopt;
  asked_blend moved = asked;
  moved.standing.clear();
  moved.path = edge->geometry();
  // The empty ends give the copy no stops and no setbacks, so it covers the whole of the other
  // edge.
  take_ends(moved, edge, {});
  return take_surroundings(moved, edge) ? std::optional(moved) : std::nullopt;
}

// What a concurrent blend may take along the smooth edges over which it rolls on. False where that is not known.
bool take_run_on(std::vector<asked_blend>& run_on, EDGE* edge, asked_blend widest) {
  // The largest size is used on both sides, as an upper bound for what may be taken. This also
  // makes the sizes equal, which `moved_to` insists on: a chamfer of 2 and 5 is carried on as 5
  // and 5.
  double const size = std::max({widest.sizes.left, widest.sizes.right, widest.largest_radius});
  widest.sizes = {size, size};
  ENTITY_LIST chain;
  find_smooth_edge_seq(edge, chain);
  chain.remove(edge);
  for (ENTITY const* next : chain) {
    // One edge that cannot be judged makes the reach of the whole request unknown, and the
    // constructor then stops collecting neighbours. What was added before stays in the list.
    std::optional<asked_blend> const moved = moved_to(static_cast<EDGE const*>(next), widest);
    if (!moved) return false;
    run_on.push_back(*moved);
  }
  return true;
}

// ---- Holding the result against it

void reject(QELposition const& where) { bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, where); }

// Stop angles in degrees.
constexpr double square = 90.0;
constexpr double at_vertex = 180.0;  // The blend runs out to it.

// The wall at a stop rises from the contacts. Below a right angle it leans over what the blend leaves of the edge, and
// does so farther along that where it runs askew. Where the radius varies, this is the most.
double overhang_at_stop(asked_blend asked, blend_end end) {
  // A stop of 45 degrees whose contacts lie 2 above the edge leans over it by 2, and one of 60
  // degrees by about 1.15. A skew of 3 between contacts that are 4 apart lengthens this by
  // hypot(1, 0.75) = 1.25. The angle must be above zero, which the caller sees to.
  double const angle = asked.stop_angles[end];
  if (angle >= square) return 0.0;
  if (asked.varies()) asked.sizes = {asked.largest_radius, asked.largest_radius};
  double const t = end == at_start ? asked.blend_range.start_pt() : asked.blend_range.end_pt();
  std::optional<asked_section> const at = section_of(asked, t);
  std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
  // An infinite overhang leaves nothing of the edge in `reject_lost_stops`, so an unknown section
  // means that this stop is not tested.
  if (!place) return std::numeric_limits<double>::infinity();
  auto const& [left, right] = place->contacts;
  double const askew = std::hypot(1.0, asked.skews[end] / distance(left, right));
  return askew * distance(at->root, interpolate(0.5, left, right)) / std::tan(angle * QEL_PI / 180.0);
}

// Other blends may take a part of what the stop leaves.
void reject_lost_stops(std::vector<asked_blend> const& request, asked_blend const& asked) {
  curve const& path = asked.path->equation();
  for (blend_end const end : {at_start, at_end}) {
    if (asked.stop_angles[end] <= 0.0 || asked.stop_angles[end] >= at_vertex) continue;
    auto const limit = [&](QELinterval const& range) { return end == at_start ? range.start_pt() : range.end_pt(); };
    double const edge_end = limit(asked.edge_range), blend_end = limit(asked.blend_range);
    // What must still be sharp: the setback less the overhang. With a setback of 10 and an
    // overhang of 2, 8 are left, and the edge is probed at 4, 0.8 and 7.2 from its end.
    double const left = std::fabs(path.length(edge_end, blend_end)) - overhang_at_stop(asked, end);
    if (left < QELresfit) continue;

    // Holds the last probed place that is not sharp though no other blend may reach it. One sharp
    // place clears it and ends the search; if others may reach all three places, it stays empty
    // and nothing is rejected.
    std::optional<QELposition> lost;
    for (double const share : {0.5, 0.1, 0.9}) {
      double const length = share * left;
      QELposition const place = path.eval_position(path.length_param(edge_end, end == at_start ? length : -length));
      // The blend itself is told from the others by its address, so `asked` has to be an element
      // of `request` and not a copy.
      if (std::ranges::any_of(request,
                              [&](asked_blend const& other) { return &other != &asked && may_reach(other, place); }))
        continue;
      lost = place;
      if (!is_left_sharp(asked, place)) continue;
      lost.reset();
      break;
    }
    if (lost) reject(*lost);
  }
}

// How far the wall at a stop leans over the blend, for each unit of its height.
double lean_of_stop(asked_blend const& asked, blend_end end) {
  // Zero up to a right angle and from 180 on. At 135 degrees the wall leans by 1 for each unit of
  // height.
  double const angle = asked.stop_angles[end];
  return angle > square && angle < at_vertex ? std::tan((angle - square) * QEL_PI / 180.0) : 0.0;
}

// Two walls that lean over the blend and meet there leave the whole edge sharp.
void reject_meeting_stops(asked_blend const& asked) {
  double const from_start = lean_of_stop(asked, at_start), from_end = lean_of_stop(asked, at_end);
  if (from_start == 0.0 || from_end == 0.0 || asked.blend_range.empty()) return;
  // At equal height the walls have moved in proportion to their leans, which divides the range
  // where they meet. Leans of 1 and 1 meet in the middle, and 1 and 0.5 at two thirds from the
  // start.
  double const meeting = asked.blend_range.interpolate(from_start / (from_start + from_end));
  QELposition const root = asked.path->equation().eval_position(meeting);
  if (is_left_sharp(asked, root)) reject(root);
}

// A neighbour without a stop may run out along what a stop leaves of the edge, but not on over the blend beyond that.
void reject_run_over(std::vector<asked_blend> const& request, changed_faces const& changed, asked_blend const& asked) {
  curve const& path = asked.path->equation();
  QELinterval const& range = asked.blend_range;
  for (blend_end const end : {at_start, at_end}) {
    if (asked.stop_angles[end] <= 0.0 || range.empty()) continue;
    double const stop = end == at_start ? range.start_pt() : range.end_pt();
    std::optional<asked_section> const at_stop = section_of(asked, stop);
    std::optional<blend_place> const first = at_stop ? place_of(asked, *at_stop) : std::nullopt;
    if (!first) continue;
    double const length = std::abs(path.length(range.start_pt(), range.end_pt()));
    // Keeps clear of the stop itself by a tenth of the blend, or by its reach if that is more. On
    // a blend 30 long with a reach of 2, the section looked at is 3 in from the stop; with a reach
    // of 16 it would lie past the middle, and the end is passed over.
    double const cut_back = std::max(length / 10.0, first->reach_from(at_stop->root));
    if (cut_back > length / 2.0) continue;
    std::optional<asked_section> const at =
        section_of(asked, path.length_param(stop, end == at_start ? cut_back : -cut_back));
    std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
    if (place && blend_trial(request, changed, asked, *at, *place).is_run_over_from(end)) reject(at->root);
  }
}

// Compares the points of the vertices as objects, not by position. Edges whose ends merely
// coincide are no ring here.
bool is_ring(asked_blend const& asked) { return asked.end_points.start == asked.end_points.end; }

// Whether the blend would take the point away, too, if its edge went on all round.
bool would_take_all_round(asked_blend const& asked, QELposition const& point) {
  // Takes the section at the foot of the point on the closed curve, even if the edge does not
  // extend that far.
  curve const& path = asked.path->equation();
  if (path.param_period() == 0.0) return false;
  std::optional<asked_section> const at = section_of(asked, path.foot_param(point));
  std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
  return place && std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
           QELposition const& contact = place->contacts[side];
           // True if going by way of the point is no detour, so that it lies on the straight line
           // from the root to the contact. With 3 between these, legs of 1 and 2 pass.
           return distance(at->root, point) + distance(point, contact) < distance(at->root, contact) + QELresabs;
         });
}

// Where the rest of a closed curve, of which the edge is the greater part, lies on a face that goes on there, as across
// the neck between two discs that overlap, there is no edge for the blend. Its ends may have met there all the same.
// That is right only where the blend of the other disc takes that place away, too.
void reject_closed_gap(std::vector<asked_blend> const& request, changed_faces const& changed,
                       asked_blend const& asked) {
  curve const& path = asked.path->equation();
  double const period = path.param_period();
  // What the edge leaves of the closed curve. With a period of 6.28 and an edge over 5 of it, 1.28
  // remain, and the section is taken in the middle of that, 0.64 past the end. A full circle, or
  // an edge that covers less than half, is not looked at.
  double const rest = period - asked.edge_range.length();
  if (period == 0.0 || asked.edge_range.empty() || rest < QELresabs || rest > 0.5 * period) return;
  std::optional<asked_section> const at = section_of(asked, asked.edge_range.end_pt() + 0.5 * rest);
  std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
  if (!place) return;
  for (blend_side const side : {left_side, right_side}) {
    constexpr double beside = 0.05, under_blend = 0.7;
    QELposition const& contact = place->contacts[side];
    auto const takes_it_too = [&](asked_blend const& other) {
      return other.path != asked.path && would_take_all_round(other, contact);
    };
    if (std::ranges::any_of(request, takes_it_too)) continue;
    // Another blend may come just up to there.
    if (is_on_body(asked.body, interpolate(under_blend, at->root, contact), QELresfit)) continue;
    // A contact counts as covered only by a face that the step has created, that holds the point
    // and comes within tolerance of it.
    bool const is_made = changed.any_near(contact, QELresabs, [&](FACE const* face) {
      return face->bulletin_type() == CREATE_BULLETIN && point_in_face(contact, face) != point_outside_face &&
             distance(find_cls_ptto_face(contact, face), contact) < QELresfit;
    });
    // Wrong only where both hold: the blend was made across the gap, and the support is still
    // there close to the root, so that there was no edge to blend.
    if (is_made && is_on_support(asked, side, interpolate(beside, at->root, contact), QELresabs)) reject(contact);
  }
}

// A ring has no middle, and the land may be too narrow just there. Holes may have taken other places. So may the slopes
// that have cut it off in the middle.
bool is_in_place_elsewhere(std::vector<asked_blend> const& request, changed_faces const& changed,
                           asked_blend const& ring) {
  // Gives false also where the section or the place of the blend cannot be found, so an unknown
  // spot does not count in favour of the ring.
  auto const suits_at = [&](double share, auto const& suits) {
    std::optional<asked_section> const at = section_of(ring, ring.blend_range.interpolate(share));
    std::optional<blend_place> const place = at ? place_of(ring, *at) : std::nullopt;
    return place && suits(blend_trial(request, changed, ring, *at, *place));
  };
  auto const is_in_place_at = [&](double share) {
    return suits_at(share, [](blend_trial const& trial) { return trial.is_in_place(); });
  };
  auto const is_cut_off_at = [&](double share) {
    return suits_at(share, [](blend_trial const& trial) { return trial.is_cut_off_by_a_slope(); });
  };
  constexpr std::array quarters{std::array{0.0, 0.1, 0.9}, std::array{0.25, 0.15, 0.35}, std::array{0.75, 0.65, 0.85}};
  auto const is_in_place = [&](auto const& shares) { return std::ranges::any_of(shares, is_in_place_at); };
  if (std::ranges::all_of(quarters, is_in_place)) return true;
  // The weaker rule, for rings that slopes have cut: the middle must be cut off, at least one of
  // the places must have the blend, and each of the others must have it or be cut off as well.
  return slopes_cut_blends_off() && is_cut_off_at(0.5) && std::ranges::any_of(quarters, is_in_place) &&
         std::ranges::all_of(quarters,
                             [&](auto const& shares) { return is_in_place(shares) || is_cut_off_at(shares.front()); });
}

// On a part that is alike on both sides, another blend may come just to the middle, and both end there.
bool is_made_beside_the_middle(std::vector<asked_blend> const& request, changed_faces const& changed,
                               asked_blend const& asked) {
  // Tries a thousandth of the range to either side of the middle. One side that is in place, or
  // excused, is enough.
  return std::ranges::any_of(std::array{0.499, 0.501}, [&](double share) {
    std::optional<asked_section> const at = section_of(asked, asked.blend_range.interpolate(share));
    std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
    if (!place) return false;
    blend_trial const trial(request, changed, asked, *at, *place);
    return trial.is_in_place() || trial.is_excused();
  });
}

// The middle is held to more than the ends are. Near the ends, at 0.1 and 0.9, only an edge that
// is still sharp is an error, since the blend may be cut back there or covered by another.
void reject_unless_made_at(double share, std::vector<asked_blend> const& request, changed_faces const& changed,
                           asked_blend const& asked) {
  if (asked.blend_range.empty()) return;
  double const t = asked.blend_range.interpolate(share);
  std::optional<asked_section> const at = section_of(asked, t);
  std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
  // Without a section the point of the curve itself serves, so that the test for a sharp edge and
  // the place in the error still work.
  QELposition const root = at ? at->root : asked.path->equation().eval_position(t);
  std::optional<blend_trial> trial;
  if (place) trial.emplace(request, changed, asked, *at, *place);
  bool const in_the_middle = share == 0.5;  // where the blend alone must be
  // Has to come before the next line, which would let the blend pass if it is in place here.
  if (in_the_middle && trial && trial->is_missing_from_a_joint()) reject(root);
  // Near an end, a blend that is in place but notched still goes on to the test for a sharp edge.
  if (trial && trial->is_in_place() && (in_the_middle || !trial->is_notched())) return;
  // The section is known but the ball fits nowhere in it. There is then no trial, so `is_missing`
  // cannot be true and the tests on the section itself have to decide.
  bool const has_no_place = at && !place && asked.kind == asked_blend::shape::round && !asked.varies();
  // The excuses are tried in turn and the first that holds ends the search. Looking at other
  // sections, which makes new trials, comes last.
  bool const is_missing = in_the_middle && trial && !trial->is_excused() && !trial->is_twisted_into_place() &&
                          !trial->is_creased() &&
                          !(is_ring(asked) ? is_in_place_elsewhere(request, changed, asked)
                                           : is_made_beside_the_middle(request, changed, asked));
  if (is_left_sharp(asked, root) || is_missing ||
      (in_the_middle && has_no_place &&
       (is_left_out(changed, asked, *at) || is_swallowed(request, changed, asked, *at) ||
        (request.size() == 1 && ends_in_ridge(changed, asked, *at)))))
    reject(root);
}

// Caps may have left out a part of an edge, such as that of a rim before an arm on the wall of a hub.
void reject_sharp_parts(asked_blend const& asked, changed_edges const& changed) {
  // With a stop, a varying size or an unknown section, a sharp part may be what was asked for, so
  // only plain blends are tested.
  bool const may_end_sooner = asked.stop_angles.start != 0.0 || asked.stop_angles.end != 0.0 || asked.varies() ||
                              asked.kind == asked_blend::shape::other;
  if (!edges_are_blended_in_one_piece() || may_end_sooner) return;
  if (std::optional<QELposition> const place = part_left_sharp(asked, changed)) reject(*place);
  if (std::optional<QELposition> const place = middle_left_sharp(asked, changed)) reject(*place);
}

// The error to raise and the place to give with it.
struct change_beyond {
  blend_message message;
  QELposition place;
};

// What is beyond the reach of the blends of a request.
std::optional<change_beyond> find_change_beyond(std::vector<asked_blend> const& request,
                                                std::vector<unlisted_neighbour> const& neighbours,
                                                std::vector<asked_blend> const& turnings,
                                                changed_faces const& changed) {
  // The first finding decides the error. A blend that has run on along a neighbour or turned off
  // is looked for before a place that is merely lost, as it tells more about the cause.
  for (unlisted_neighbour const& neighbour : neighbours) {
    if (std::optional<QELposition> const place = place_used_up(neighbour, request))
      return change_beyond{BL_END_TOO_CMPLX, *place};
  }
  for (asked_blend const& turned : turnings) {
    if (std::optional<QELposition> const place = place_turned_into(turned, request, changed))
      return change_beyond{BL_END_TOO_CMPLX, *place};
  }
  if (std::optional<QELposition> const place = place_lost_beyond(request, neighbours))
    return change_beyond{BL_UNFIN_SHEET, *place};
  return std::nullopt;
}

// Blends that were marked earlier may be made together with those beside them.
void add_marked_beside(start_and_end<std::vector<EDGE*>> const& around, ENTITY_LIST const& listed,
                       ENTITY_LIST& marked) {
  // Takes in the whole network of each marked edge that is not yet known. That network may bring
  // in listed edges again, which the constructor removes afterwards.
  for (blend_end const end : {at_start, at_end}) {
    for (EDGE* next : around[end]) {
      if (find<ATTRIB_BLEND>(next) && !listed.contains(next) && !marked.contains(next)) find_blend_graph(next, marked);
    }
  }
}

// How far from its edge a ball is that is held to a line, between planes. It is as far on the other one.
std::optional<double> reach_to_holdline(asked_blend const& asked, EDGE const* edge) {
  // None unless the blend is held to a finite line between two planes. Otherwise the farthest of
  // nine points along the line from the edge is the answer.
  constexpr int samples = 8;
  auto* const blend = entity_cast<ATTRIB_VAR_BLEND>(find<ATTRIB_BLEND>(edge));
  bool const is_between_planes = is_PLANE(asked.supports.left) && is_PLANE(asked.supports.right);
  if (!blend || !is_between_planes || !blends_are_held_over_holes()) return std::nullopt;
  std::unique_ptr<var_radius> const law = blend->make_radius_object(blend_left);
  if (!law || law->type() != VAR_RAD_HOLDLINE) return std::nullopt;
  curve const* const line = static_cast<var_rad_holdline const&>(*law).holdline();
  if (!line || !line->param_range().finite()) return std::nullopt;
  double farthest = 0.0;
  for (int i = 0; i <= samples; ++i) {
    QELposition const point = line->eval_position(line->param_range().interpolate(1.0 * i / samples));
    farthest = std::max(farthest, closest_point_on_edge(edge, point).distance);
  }
  return farthest;
}

// Entities that are no edges, or that have no blend to be made, are passed over in silence.
std::vector<asked_blend> requests_on(ENTITY_LIST const& entities) {
  std::vector<asked_blend> requests;
  for (ENTITY const* entity : entities) {
    asked_blend asked;
    if (is_EDGE(entity) && take_request(asked, static_cast<EDGE const*>(entity))) requests.push_back(asked);
  }
  return requests;
}

}  // namespace

// Head of the stack of requests under way, null when there is none. Each request links to the next
// one out, so they must end in the reverse order of their making.
asked_blends* asked_blends::innermost_ = nullptr;

// Must run while the marks are still on the edges. Beside the listed blends it gathers those that
// may rightly be made with them, and the unlisted edges on which they must not run on.
asked_blends::asked_blends(ENTITY_LIST const& entities, chamfer_sizes meaning, parts made_in)
    : outer_(innermost_), made_in_(made_in) {
  ENTITY_LIST beside;
  for (ENTITY* entity : entities) {
    asked_blend asked;
    asked.perhaps_by_offsets = meaning == chamfer_sizes::either;
    EDGE* const edge = entity_cast<EDGE>(entity);
    bool const taken = edge && take_request(asked, edge);
    if (taken) blends_.push_back(asked);
    // Once the reach of one blend is unknown, no change beyond it can be judged. Only the blends
    // themselves are still collected, for the checks on each of them.
    if (!reach_is_known_) continue;
    if (!taken) {
      // A listed vertex does no harm, but any other entity without a usable request may stand for
      // a blend whose reach nobody knows.
      reach_is_known_ = is_VERTEX(entity);
      continue;
    }
    start_and_end<std::vector<EDGE*>> const around{edges_around(edge->start()), edges_around(edge->end())};
    if (find<ATTRIB_CONC_BLEND>(edge)) reach_is_known_ = take_run_on(others_, edge, asked);
    add_marked_beside(around, entities, beside);
    std::ranges::copy(unlisted_neighbours_of(edge, around), std::back_inserter(neighbours_));
    for (blend_end const end : {at_start, at_end}) {
      EDGE const* const next = find_next_edge_between_other_faces(edge, end == at_end);
      // The continuation between other faces is allowed for as if it had the same blend, unless it
      // has a mark of its own and so comes in through `beside`.
      std::optional<asked_blend> const moved = next && !find<ATTRIB_BLEND>(next) ? moved_to(next, asked) : std::nullopt;
      if (moved) others_.push_back(*moved);
    }
    for (EDGE const* next : unlisted_turnings_of(edge, asked)) {
      if (std::optional<asked_blend> const turned = moved_to(next, asked)) turnings_.push_back(*turned);
    }
  }
  // The networks may contain listed edges, which are in `blends_` already.
  for (ENTITY const* entity : entities) beside.remove(entity);
  std::ranges::copy(requests_on(beside), std::back_inserter(others_));
  // Blends of an outer request made in separate steps whose curve is already lost were made before
  // this one. They may not excuse what this step takes away.
  for (asked_blends const* request = outer_; request; request = request->outer_) {
    if (request->made_in_ != parts::are_apart) continue;
    for (asked_blend const& asked : request->blends_) {
      if (asked.path->is_lost()) made_before_.push_back(asked.path);
    }
  }
  // `reject_unless_made` looks these up by binary search, which needs them sorted.
  std::ranges::sort(made_before_);
  // If the constructor threw after this, no destructor would run and `innermost_` would be left
  // pointing to a request that does not exist.
  innermost_ = this;  // Last, as memory may run out before.
}

asked_blends::~asked_blends() { innermost_ = outer_; }

// Must be called while the edges still have their marks, from which the requests are read. They go
// to each request on the stack, as the outer ones check the result again.
void asked_blends::note_carried(ENTITY_LIST const& edges) {
  std::vector<asked_blend> const carried = requests_on(edges);
  for (asked_blends* request = innermost_; request; request = request->outer_)
    request->others_.insert(request->others_.end(), carried.begin(), carried.end());
}

void asked_blends::note_smoothed(ENTITY_LIST const& edges) {
  for (asked_blends* request = innermost_; request; request = request->outer_) {
    // The curve is noted, not the edge, because the requests know their edges by the curve.
    for (EDGE const* edge : edges.array<EDGE>()) request->smoothed_.push_back(edge->geometry());
  }
}

// From this request outwards. The same blend may occur more than once, which does not matter to a
// search for one that reaches a place.
std::vector<asked_blend> asked_blends::all_asked() const {
  std::vector<asked_blend> all;
  for (asked_blends const* request = this; request; request = request->outer_) {
    all.insert(all.end(), request->blends_.begin(), request->blends_.end());
    all.insert(all.end(), request->others_.begin(), request->others_.end());
  }
  return all;
}

// Runs after the step and inside its record, so that an error raised here undoes the step. Without
// any blends there is nothing to hold the body against.
void asked_blends::reject_unless_made() const {
  if (blends_.empty()) return;
  changed_faces const changed;
  changed_edges const edges;
  for (asked_blend const& asked : blends_) {
    // Where that was undone, the curve has come back.
    if (asked.path->is_lost() && std::ranges::find(smoothed_, asked.path) != smoothed_.end()) continue;
    reject_lost_stops(blends_, asked);
    reject_meeting_stops(asked);
    reject_run_over(blends_, changed, asked);
    reject_unless_made_at(0.5, blends_, changed, asked);
    reject_sharp_parts(asked, edges);
    // The remaining checks concern the two ends of an edge, and a ring has none.
    if (is_ring(asked)) continue;
    reject_closed_gap(blends_, changed, asked);
    for (blend_end const end : {at_start, at_end}) {
      // A wall that leans over the blend leaves the edge there.
      if (lean_of_stop(asked, end) > 0.0) continue;
      reject_unless_made_at(end == at_start ? 0.1 : 0.9, blends_, changed, asked);
    }
  }
  if (walls_stay_closed()) {
    if (std::optional<QELposition> const place = place_of_opened_wall(blends_))
      bl_sys_error(BL_BLEND_FACES_INTSECT, nullptr, nullptr, *place);
  }
  // There may be many others, and they seldom matter.
  if (!reach_is_known_ || !find_change_beyond(blends_, neighbours_, turnings_, changed)) return;
  // The blends of this request alone were tried first, as a cheap filter. Only if they do not
  // account for a change are all the others brought in, and the error comes from this second look.
  std::vector<asked_blend> asked = all_asked();
  if (std::optional<change_beyond> const change = find_change_beyond(asked, neighbours_, turnings_, changed))
    bl_sys_error(change->message, nullptr, nullptr, change->place);
  // What was made in an earlier step may reach there, too, but has taken nothing away in this one.
  if (made_before_.empty()) return;
  // The last look leaves out what earlier steps have made, so that a place lost now is not put
  // down to a blend that was already there.
  std::erase_if(asked, [&](asked_blend const& blend) { return std::ranges::binary_search(made_before_, blend.path); });
  if (std::optional<QELposition> const place = place_lost_beyond(asked, neighbours_))
    bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, *place);
}

// `cut_short` tells the two kinds of failure apart. It is set if the step itself succeeded and the
// check then refused its result, but not if the step failed.
run_record asked_blends::make(api_step step) const {
  bool all_made = false;
  run_record made = record_run([&] {
    check_outcome(step());
    all_made = true;
    reject_unless_made();
  });
  made.cut_short = all_made && !made.result.ok();
  return made;
}

// Does not ask whether the blends are there. If the reach of some blend is unknown, the outcome of
// the step stands as it is.
run_record asked_blends::make_within_reach(api_step step) const {
  return record_run([&] {
    check_outcome(step());
    if (!reach_is_known_) return;
    std::vector<asked_blend> own = blends_;
    own.insert(own.end(), others_.begin(), others_.end());
    // The rest of an edge that an earlier network has parted gets the same blend.
    std::ranges::copy_if(all_asked(), std::back_inserter(own), [&](asked_blend const& whole) {
      return std::ranges::find(blends_, whole.path, &asked_blend::path) != blends_.end();
    });
    // Only the own blends, those that may be made with them, and the same edges as outer requests
    // know them can account for a lost place.
    if (std::optional<QELposition> const place = place_lost_beyond(own, neighbours_)) reject(*place);
  });
}

// Infinity is also the answer if just one of the sections cannot be worked out, so a finite result
// rests on all of them.
double reach_of_blend(EDGE const* edge) {
  constexpr double unknown = std::numeric_limits<double>::infinity();
  asked_blend asked;
  if (!take_blend(asked, edge)) return unknown;
  if (std::optional<double> const held = reach_to_holdline(asked, edge)) return *held;
  // Around a closed curve that is no ellipse the reach may differ from place to place, so the
  // quarters are looked at as well. They stand last among the shares, which lets the shorter count
  // of 3 leave them out.
  bool const varies_around = reach_is_asked_at_quarters() && is_ring(asked) && !is_ELLIPSE(edge->geometry());
  constexpr double shares[] = {0.0, 0.5, 1.0, 0.25, 0.75};
  double farthest = 0.0;
  for (double const share : std::span(shares).first(varies_around ? 5 : 3)) {
    // Goes by the range of the edge and not by that of the blend, so setbacks do not change the
    // places looked at.
    std::optional<asked_section> const at = section_of(asked, asked.edge_range.interpolate(share));
    std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
    if (!place) return unknown;
    farthest = std::max(farthest, place->reach_from(at->root));
  }
  return farthest;
}

// The parameter is that of the edge's curve and is not held to the range of the edge here. The
// marks must still be on the edge.
std::optional<left_and_right<QELposition>> contacts_of_blend(EDGE const* edge, double t) {
  asked_blend asked;
  if (!take_blend(asked, edge)) return std::nullopt;
  std::optional<asked_section> const at = section_of(asked, t);
  std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
  return place ? std::optional(place->contacts) : std::nullopt;
}

}  // namespace qel
