/*
 * Checks proposed cap edges against the body and the blend, and prepares faces and vertex
 * crossings for the imprint. The convexity test measures angles in a section across a followed
 * edge and falls back on curvature where faces are tangent. The bounds tests sample an edge at
 * five evenly spaced parameters, both ends included, and compare the points with the parameter
 * range and with the arc between the springs. The remaining routines enlarge a surface once per
 * uncovered region and list isolated vertices in order along the intersection curve.
 */
#include "blnd/blend_stage1_protoend_capping/src/internal_checks.hpp"

#include <algorithm>
#include <array>
#include <limits>
#include <numbers>
#include <optional>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_surface_extension.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_records.hpp"
#include "blnd/blend_stage1_protoend_capping/src/fan_walks.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

using namespace cap_walks;

namespace {

constexpr double full_turn = 2.0 * std::numbers::pi;
constexpr int bounds_intervals = 4;

// A face seen across the edge.
struct face_section {
  QELunit_vector normal;
  double curvature;
};

// A reversed coedge runs along the negated parameter: edge parameter 3 becomes -3.
double coedge_param_of(COEDGE const* coedge, double edge_param) { return coedge->sense() ? -edge_param : edge_param; }

std::optional<face_section> section_at(COEDGE const* coedge, double edge_param) {
  double const t = coedge_param_of(coedge, edge_param);
  double curvature = coedge_param_cross(coedge, t);
  // A bend within the resolution is that of an apex.
  if (!(std::fabs(curvature) * QELresabs < 1.0)) curvature = coedge_param_cross_degen(coedge, t);
  if (!std::isfinite(curvature)) return std::nullopt;
  return face_section{coedge_param_norm(coedge, t), curvature};
}

// Finds surface parameters on the face at curve parameter t, first from the line's own parameter
// curve and then from one kept inside an intcurve. The latter serves only if its surface matches
// that of the face, possibly reversed. No result means that the caller must search without a
// guess.
std::optional<QELpar_pos> uv_on_line(surf_surf_int const& line, bool first, FACE const* face, double t) {
  if (pcurve const* const image = (first ? line.pcur1 : line.pcur2).get()) return image->eval_position(t);
  if (!is_intcurve(line.cur.get())) return std::nullopt;
  auto const& path = as<intcurve>(*line.cur);
  for (int const index : {1, 2}) {
    surface const* const under = index == 1 ? path.surf1() : path.surf2();
    surface const& own = face->geometry()->equation();
    if (!under || !path.has_pcur(index)) continue;
    if (*under == own || same_surfaces(*under, /*first_reversed=*/true, own, /*second_reversed=*/false))
      return path.pcur(index)->eval_position(t);
  }
  return std::nullopt;
}

std::optional<face_section> section_of_cap(FACE const* face, QELposition const& point,
                                           std::optional<QELpar_pos> const& guess, QELunit_vector const& along) {
  surface const& shape = face->geometry()->equation();
  foot_request const request{.curvatures = true};
  surface_foot const foot = guess ? shape.find_foot(point, *guess, request) : shape.find_foot(point, NULL_REF, request);
  auto const& [axis, k] = foot.curvatures;
  face_section section{foot.normal, 0.0};
  if (std::isfinite(k[0]) && std::isfinite(k[1])) {
    // Euler's formula for the direction across the edge. Being perpendicular to along, that
    // direction has as its share of axis[0] the share that along has of axis[1]. On a cylinder
    // with k = (0.2, 0) and along equal to axis[1], this gives 0.2 * 1 + 0 * 0 = 0.2.
    section.curvature = k[0] * std::pow(dot(along, axis[1]), 2) + k[1] * std::pow(dot(along, axis[0]), 2);
  } else {
    // At an apex the finite curvature stands in, and the normal may have to come from the
    // principal axes. With neither available there is no section to compare.
    section.curvature = std::isfinite(k[0]) ? k[0] : k[1];
    if (section.normal.is_zero(QELresnor)) section.normal = normalise(cross(axis[0], axis[1]));
    if (!std::isfinite(section.curvature) || section.normal.is_zero(QELresnor)) return std::nullopt;
  }
  // Reversing the face turns the normal round, and the curvature changes sign with it.
  return face->sense() ? face_section{-section.normal, -section.curvature} : section;
}

// The angle from one vector to the other about the axis, between minus and plus half a turn.
// Callers add a full turn to negative values to measure one way round.
double signed_angle(QELvector const& from, QELvector const& to, QELvector const& axis) {
  return std::atan2(triple_product(from, to, axis), dot(from, to));
}

bool lies_out_of_range(surface const& shape, QELposition const& point) {
  QELpar_box const range = shape.param_range();
  QELpar_pos uv = shape.param(point);
  for (int const direction : {u_direction, v_direction}) {
    // The parameter is first moved by whole periods to lie nearest the middle of the range. With a
    // range from 0 to 1.57 and a period of 6.28, a value of 6.2 becomes about -0.08.
    uv[direction] = nearest_periodic(uv[direction], shape.natural_period(direction), range.range(direction).mid_pt());
  }
  bool outside = false;
  for (int const direction : {u_direction, v_direction}) {
    QELinterval const& span = range.range(direction);
    for (bool const low : {true, false}) {
      if (!(low ? span.bounded_below() : span.bounded_above())) continue;
      QELpar_pos on_bound = uv;
      on_bound[direction] = low ? span.start_pt() : span.end_pt();
      // A point that coincides with its projection onto a bound counts as inside, even if its
      // parameter is slightly past that bound. This is why the strict test below can use no
      // tolerance.
      if (shape.eval_position(on_bound) == point) return false;
    }
    outside = outside || !span.contains(uv[direction], 0.0);
  }
  return outside;
}

// An analytic blend's surface goes on beyond the springs, and there it is no part of the ball's track.
bool lies_beyond_springs(ATT_BL_ENT const& blend, QELposition const& point) {
  support_entity const* const first = blend.support_chain();
  if (!first || !first->next() || !first->point_curve || !first->next()->point_curve) return false;
  double const t = blend.geometry()->ref_param(point);
  QELposition centre;
  blend.geometry()->eval_ent_ent(t, NULL_REF, centre, NULL_REF);
  QELposition const from = first->point_curve->eval_position(t);
  QELposition const to = first->next()->point_curve->eval_position(t);
  QELvector const middle = (from - centre) + (to - centre);
  // With the contacts opposite each other the sum vanishes and gives no direction to judge by.
  if (middle.len() < QELresabs) return false;
  // The sum of the two radii is perpendicular to the chord between the contacts, so one contact is
  // enough to place the chord. With the centre at the origin and contacts (1,0) and (0,1), the
  // point (0.8,-0.6) gives (-0.2,-0.6).(1,1) = -0.8 and is beyond the springs.
  return dot(point - from, middle) < -QELresabs * middle.len();
}

// The same for the round of an edge: on the half of the ball that is turned away from both contacts.
bool lies_behind_ball(ffblend_geom const& round, QELposition const& point) {
  if (!round.spine.is_curve() || !round.left_spring.is_curve() || !round.right_spring.is_curve()) return false;
  auto const foot_on = [](point_cur const& path, QELposition const& from) {
    return path.cur()->eval_position(path.cur()->foot_param(from));
  };
  QELposition const centre = foot_on(round.spine, point);
  QELvector const middle =
      (foot_on(round.left_spring, centre) - centre) + (foot_on(round.right_spring, centre) - centre);
  // Measured from the centre and not from the chord, so this is more lenient than the test above.
  // In the same example (0.8,-0.6) gives 0.2 and passes, while (-1,0) gives -1 and is behind.
  return dot(point - centre, middle) < -QELresabs * middle.len();
}

bool touches_face(ATT_CAP_INFO const* record, FACE const* face) {
  if (record->face() == face) return true;
  face_face_int const* const crossing = record->start_ffi();
  if (!crossing) return false;
  if (crossing->inside_edge()) return face_across(crossing->entering) == face;
  return std::ranges::any_of(coedges_round(*crossing), [face](COEDGE const* coedge) {
    return coedge->face() == face || face_across(coedge) == face;
  });
}

// Tells whether an edge at the vertex is already recorded as lying on the face, either directly or
// through a coincident coedge of it.
bool has_edge_on_face(VERTEX const* vertex, FACE const* face, BODY const* blank) {
  ENTITY_LIST edges;
  cap_all_edges(vertex, edges);
  for (EDGE const* edge : edges.array<EDGE>()) {
    for (COEDGE const* coedge : coedges_of(edge)) {
      ATT_CAP_INFO const* const record = find_cap_att(coedge, blank);
      if (!record) continue;
      if (record->face() == face || (record->coi_coedge() && record->coi_coedge()->face() == face)) return true;
    }
  }
  return false;
}

face_face_list crossing_at_start_of(COEDGE* coedge, double t) {
  auto crossing = std::make_unique<face_face_int>(t, nullptr, coedge, cont_unknown, tang_cross);
  // The record describes a passage through the vertex: in along the previous coedge at its end,
  // out along this one at its start.
  crossing->entering = coedge->previous();
  crossing->int_point = coedge->start()->position();
  crossing->entering_param = coedge_param_of(crossing->entering, crossing->entering->end_param());
  crossing->leaving_param = coedge_param_of(coedge, coedge->start_param());
  return crossing;
}

}  // namespace

// A cap may run along an edge of the body as long as it stays between the faces beside it: within the body for a convex
// blend, and outside for a concave one. Cut across the edge:
//
//                 cap
//                /
//     near face o        turn:  round the edge, from the near face to the cap
//                \       wedge: the same way, from the near face to the far one
//                 far face
//
// A cap that turns further than the wedge would lie behind the far face. Mostly the cap is the surface of the far face
// itself, but beyond the edge, half a turn from that face. Where the cap is tangent to one of the two, their curvatures
// decide.
bool cap_check_cvxty_violation(face_face_int const* crossing, bool start_record, FACE const* cap_face,
                               surf_surf_int const* line, cap_direction direction, bool cap_face_first, blend_end end,
                               bool convex) {
  cap_travel_side const side = start_record ? cap_ahead : cap_behind;
  if (!cap_cont_is(crossing, side, direction, cont_on)) return false;
  auto const [followed, edge_param] = cap_followed(*crossing, side, direction);
  if (!followed || !followed->partner()) return false;

  bool const with_travel = (crossing->tang == tang_with) == (direction == cap_forward);
  // Picks the side of the edge from which angles are measured. Reversing the travel or changing
  // the end each swaps the sides.
  COEDGE const* const near_coedge = with_travel == (end == at_start) ? followed : followed->partner();
  QELunit_vector const along = coedge_param_dir(near_coedge, coedge_param_of(near_coedge, edge_param));
  auto const near_face = section_at(near_coedge, edge_param);
  auto const far_face = section_at(near_coedge->partner(), edge_param);
  auto const cap = section_of_cap(cap_face, crossing->int_point,
                                  uv_on_line(*line, cap_face_first, cap_face, crossing->param), along);
  if (!near_face || !far_face || !cap) return false;

  // The angle that the faces' curvatures can hide within the resolution.
  double const bend = std::fabs(near_face->curvature) + std::fabs(far_face->curvature) + std::fabs(cap->curvature);
  // The tolerance grows with the root of the summed curvatures: a sum of 3 gives the root of
  // QELresabs. For flat faces the lower limit of 10 * QELresnor applies.
  double const tol = std::max(std::sqrt(QELresabs / 3.0 * bend), 10.0 * QELresnor);
  // Turning the axis round makes the angles sweep through the body for a convex blend and through
  // the outside for a concave one. At the edge of a box the wedge is thus 90 degrees for convex
  // and 270 for concave.
  QELunit_vector const axis = convex ? -along : along;

  double wedge = signed_angle(near_face->normal, -far_face->normal, axis);
  if (std::fabs(wedge) < tol) {
    // An angle near zero may mean an empty wedge or a full turn, and the normals cannot tell
    // which. The convexity bits decide; without them the question stays open and the answer is
    // false.
    int const bits = cap_edge_convexity(followed->edge());
    if (!(bits & (cvty_concave | cvty_convex))) return false;
    wedge = ((bits & cvty_concave) != 0) == convex ? full_turn : 0.0;
  } else if (wedge < 0.0) {
    wedge += full_turn;
  }
  double turn = signed_angle(near_face->normal, cap->normal, axis);
  if (turn < 0.0) turn += full_turn;
  // With a convex blend on a box edge, a cap on the far face's surface beyond the edge turns 90 +
  // 180 = 270 degrees against a wedge of 90, which is a violation. Turns close to a full one are
  // tangent to the near face and are left to the curvature test.
  if (turn > wedge + tol && turn < full_turn - tol) return true;

  auto const bends_past = [&](face_section const& other) {
    // Curvatures that agree within the tolerance count as bending past.
    return convex ? cap->curvature < other.curvature + tol : cap->curvature > other.curvature - tol;
  };
  if (std::fabs(turn - wedge) < tol && bends_past(*far_face)) return true;
  return (turn < tol || turn > full_turn - tol) && bends_past(*near_face);
}

// Takes the first finite principal curvature, with its sign changed for a reversed face. Infinity
// tells the caller that there is none, or no face geometry.
double coedge_param_cross_degen(COEDGE const* coedge, double t) {
  FACE const* const face = coedge ? coedge->face() : nullptr;
  if (face && face->geometry()) {
    for (double const curvature : face->geometry()->equation().eval_prin_curv(coedge_param_uv(coedge, t)).curvature) {
      if (std::isfinite(curvature)) return face->sense() ? -curvature : curvature;
    }
  }
  return std::numeric_limits<double>::infinity();
}

bool cap_runs_past_springs(EDGE const* edge, FACE const* blend) {
  ATTRIB_EXPBLEND const* const marker = find_expblend_attrib(blend);
  if (!marker || blend->geometry()->equation().parametric()) return false;
  std::array<QELposition, bounds_intervals + 1> points;
  for (int i = 0; i <= bounds_intervals; ++i)
    points[i] = edge_param_pos(edge, edge->param_range().interpolate(static_cast<double>(i) / bounds_intervals));
  if (auto const* const ball = entity_cast<ATT_BL_ENT>(marker->imp_blend())) {
    // For an entity blend a single sample beyond the springs is enough, whereas the round of an
    // edge, handled below, must have all five behind the ball.
    return ball->geometry() && !ball->geometry()->sf().parametric() &&
           std::ranges::any_of(points, [&](QELposition const& point) { return lies_beyond_springs(*ball, point); });
  }
  // The cap of an edge's round may lead past a spring for a while, as where that runs out over the next edge.
  ffblend_geom const* const geom = is_chamfer(marker->imp_blend()) ? nullptr : marker->ffbl_geom();
  return geom && std::ranges::all_of(points, [&](QELposition const& point) { return lies_behind_ball(*geom, point); });
}

bool cap_out_of_bounds(EDGE const* edge, FACE const* face1, FACE const* face2, cap_open_faces const* open_faces) {
  // If both faces are blend faces, the first is the one tested.
  FACE const* const blend = open_faces->is_blend_face(face1) ? face1 : face2;
  if (!blend || !open_faces->is_blend_face(blend)) return false;
  surface const& shape = blend->geometry()->equation();
  if (shape.parametric()) return false;
  for (int i = 0; i <= bounds_intervals; ++i) {
    double const t = edge->param_range().interpolate(static_cast<double>(i) / bounds_intervals);
    if (lies_out_of_range(shape, edge_param_pos(edge, t))) return true;
  }
  return cap_runs_past_springs(edge, blend);
}

void do_face_extension(FACE* face, BODY const* blank, QELposition const& position, cap_region const& region) {
  if (get_owning_body(face) != blank) return;
  QELbox const box = region.box();
  // Nothing is done if an earlier extension already covers the box.
  if (ATT_CAP_EXT const* const done = find_cap_ext(face); done && done->box() >> box) return;
  // The equation is handed to the attribute before the next call changes it in place.
  get_cap_ext(face, face->geometry()->equation(), QELbox())->include(box);
  cap_extend_surface(face->geometry()->equation_for_update(), position, region.turned());
}

// Visits the start vertex of every coedge, taking shared vertices once. Those with an edge on the
// face are left out, and the rest must lie on the curve, which also yields their parameter.
face_face_list cap_compute_isol_vert_imprints(FACE const* face, BODY const* body, surf_surf_int const* line,
                                              QELbox const& box) {
  BODY const* const blank = get_owning_body(face);
  ENTITY_LIST seen;
  face_face_list crossings;
  for (COEDGE* coedge : coedges_of(body)) {
    VERTEX* const vertex = coedge->start();
    if (seen.contains(vertex)) continue;
    seen.add(vertex);
    ATT_CAP_INFO const* const record = find_cap_att(vertex, blank);
    if (!record || !(box >> vertex->position()) || !touches_face(record, face)) continue;
    double t = 0.0;
    if (has_edge_on_face(vertex, face, blank) || !line->cur->test_point_tol(vertex->position(), 0.0, NULL_REF, t))
      continue;
    // Keeps the list sorted by curve parameter, with equal values in order of discovery. Into 1,
    // 2, 3 a new 2 goes just before the 3.
    face_face_list* link = &crossings;
    while (*link && (*link)->param <= t) link = &(*link)->next;
    insert_records(*link, crossing_at_start_of(coedge, t));
  }
  return crossings;
}

}  // namespace qel
