/*
 * Estimates the region of space in which a blend's open end will be capped. It finds where the
 * springs on either side of the open coedge stop, and at each place adds a section: points spread
 * round the line between the two springs, along axes that follow the blend. With both stops known
 * it also adds a section half way between them and, for a cross segment, room at the blended
 * edge's vertex. With a stop missing it may reach to the far end of that edge instead. The springs
 * run in opposite directions, so a parameter changes sign between them.
 */
#include "blnd/blend_stage1_protoend_capping/capping_box.hpp"

#include <optional>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The room left round the end of the blended edge, in units of QELresabs.
constexpr double vertex_room = 5.0;
constexpr double corner_margin = 1.2;
// Stands for 1 in a denominator that may otherwise vanish.
constexpr double just_over_one = 1.0001;

// Where a spring stops at the open coedge, in the parameter of that spring of the blend's geometry.
struct spring_end {
  blend_side side;
  double t;
};

std::optional<spring_end> spring_end_at(COEDGE const* open, bool before, ATTRIB_FFBLEND* blend) {
  auto const step = [&](COEDGE const* from) { return before ? from->previous() : from->next(); };
  COEDGE const* coedge = step(open);
  // An edge without a spring whose partner is in the same loop joins the sheet to itself, so the
  // search crosses to the partner and goes on from there in the same direction.
  if (!find_spring_attrib(coedge->edge()) && coedge->partner() && coedge->partner()->loop() == open->loop())
    coedge = step(step(coedge->partner()));

  if (ATT_BL_SEG const* segment = find_seg_attrib(coedge)) {
    // The contact wanted is the one nearest the open coedge: the end of the segment before it, or
    // the start of the one after.
    blend_int const* contact = segment->contact(before ? at_end : at_start);
    blend_side const side = contact->support()->reversed ? left_side : right_side;
    return spring_end{side, contact->par(side == left_side)};
  }
  ATTRIB_SPRING const* spring = find_spring_attrib(coedge->edge());
  if (!spring) return std::nullopt;
  return spring_end{spring->lateral_face() == blend->left_face() ? left_side : right_side,
                    before ? coedge->edge()->end_param() : coedge->edge()->start_param()};
}

void add_section(ffblend_geom const& geom, spring_end const& at, cap_region& region) {
  amend_capping_box(at.t, geom.spine, geom.spring(at.side), geom.spring(opposite(at.side)), at.side, region);
}

spring_end half_way(ffblend_geom const& geom, spring_end const& from, spring_end const& to) {
  // Both values must be on one spring before they can be averaged, and the other spring's
  // parameter is the negative of this one.
  double t = from.side == to.side ? to.t : -to.t;
  point_cur const& spring = geom.spring(geom.left_spring.is_curve() ? left_side : right_side);
  if (double const period = spring.is_curve() ? spring.cur()->param_period() : 0.0; period > 0.0) {
    // Whole periods are added or taken away so that the middle falls between the stops and not on
    // the opposite side of a closed blend. With a period of 10, a right spring from 9 to 1 becomes
    // 9 to 11, so the middle is 10 and not 5.
    if (from.side == left_side && from.t < t) t -= period * std::ceil((t - from.t) / period);
    if (from.side == right_side && from.t > t) t += period * std::ceil((from.t - t) / period);
  }
  return {from.side, 0.5 * (from.t + t)};
}

// A side cap that runs on into an end cap reaches as far as the end of the blended edge.
void add_far_end(ffblend_geom const& geom, EDGE const* blended, COEDGE const* open, blend_end from,
                 cap_region& region) {
  ATTRIB_INTERCEPT const* expected = find_intercept_att(open->edge());
  ATT_BL_SEG const* segment = find_seg_attrib(open);
  if (!blended || !expected || !segment || !segment->spring()) return;
  // An end cap counts if it is expected or if one is already recorded at this end; otherwise the
  // side cap stops short and nothing is added.
  if (!expected->endcap_expected() && expected->endcap(from) == cap_start_node::no_endcap) return;
  blend_side const side = segment->support()->reversed ? left_side : right_side;
  point_cur const& spring = geom.spring(side);
  // The left spring runs against the blended edge. From the start, a right spring therefore leads
  // to the edge's end and a left one to its start; from the end it is the reverse.
  QELposition const end = (side == left_side) != (from == at_start) ? blended->end_pos() : blended->start_pos();
  add_section(geom, {side, spring.is_curve() ? spring.cur()->foot_param(end) : 0.0}, region);
}

// Whether just one edge lies between the two coedges at the vertex.
bool one_edge_apart(COEDGE const* from, COEDGE const* to, VERTEX const* vertex) {
  // If so, the coedge beside `from` at the vertex and the one beside `to` are partners on that
  // single edge.
  return to->end() == vertex ? from->previous()->partner() == to->next() : from->next()->partner() == to->previous();
}

// Roughly where a round meets the edge between the two faces that it runs into, all four faces being taken as planes.
QELposition corner_estimate(QELposition const& vertex, double radius, COEDGE const* from, COEDGE const* to) {
  QELunit_vector const m1 = get_normal(from->partner()->face(), vertex);
  QELunit_vector const m2 = get_normal(to->partner()->face(), vertex);
  QELunit_vector const ridge = normalise(get_normal(from->face(), vertex) * get_normal(to->face(), vertex));
  double const sum = -(ridge % m1 + ridge % m2);
  double const discriminant = 2.0 * (ridge % m1) * (ridge % m2) * (m1 % m2 + 1.0);
  // The line of the ridge misses the round altogether, so the vertex itself serves as the
  // estimate.
  if (discriminant < 0.0) return vertex;
  // Of the two crossings this sign picks the one nearer the vertex. With square faces and a ridge
  // falling evenly between them, the sum is 1.414 and the root -1, giving 0.414 radii, or about
  // 0.497 with the margin.
  double const root = sum >= 0.0 ? -std::sqrt(discriminant) : std::sqrt(discriminant);
  double const along = ridge % normalise(m1 * m2);
  // The denominator would vanish if the two outer faces were opposed or if the ridge ran along the
  // round's axis.
  double const reach = corner_margin * (root + sum) / ((m1 % m2 + just_over_one) * (just_over_one - along * along));
  return vertex + radius * reach * ridge;
}

}  // namespace

cap_region compute_capping_box(ATTRIB_FFBLEND* blend, COEDGE* open, bool from_start, COEDGE* from_partner,
                               COEDGE* to_partner) {
  ATTRIB_EXPBLEND const* made = find_expblend_attrib(open->face());
  ffblend_geom_ptr geom = made ? made->ffbl_geom() : nullptr;
  // The geometry of the blend made on this face is preferred to that of the whole blend. With
  // neither, the region comes back empty, which the caller must expect.
  if (!geom) geom = blend->find_whole_geometry();
  cap_region region;
  if (!geom) return region;

  std::optional<spring_end> const before = spring_end_at(open, true, blend);
  std::optional<spring_end> const after = spring_end_at(open, false, blend);
  if (before) add_section(*geom, *before, region);
  if (after) add_section(*geom, *after, region);
  EDGE const* blended = blend->blended_edge();
  if (!before || !after) {
    add_far_end(*geom, blended, open, end_from_flag(from_start), region);
    return region;
  }
  // A blend on a curved spine can bulge between its two stops, which the sections at the stops
  // alone would not show.
  add_section(*geom, half_way(*geom, *before, *after), region);

  ATT_BL_SEG const* segment = find_seg_attrib(open);
  if (!blended || !segment || !segment->cross()) return region;
  bool const at_start = !segment->end()->support()->reversed;
  VERTEX const* vertex = at_start ? blended->start() : blended->end();
  region.add(enlarge_box(QELbox(vertex->position()), vertex_room * QELresabs));
  if (is_ATTRIB_CONST_ROUND(blend) && from_partner && to_partner && one_edge_apart(from_partner, to_partner, vertex)) {
    double const radius = blend->blend_size_at_vtx(at_start);
    // The estimate assumes a convex edge; a negative radius sends it the other way along the ridge
    // for a concave one.
    region.add(corner_estimate(vertex->position(), blend->convex() ? radius : -radius, from_partner, to_partner));
  }
  return region;
}

void amend_capping_box(double t, point_cur const& spine, point_cur const& near_spring, point_cur const& far_spring,
                       blend_side side, cap_region& region) {
  QELposition const near_point = near_spring.is_curve() ? near_spring.cur()->eval_position(t) : near_spring.pos();
  // For a spring that is a curve this is only a starting value, replaced below by the foot of a
  // perpendicular.
  QELposition far_point = far_spring.is_curve() ? near_point : far_spring.pos();
  QELunit_vector direction;
  if (spine.is_curve()) {
    QELposition centre;
    spine.cur()->point_perp(near_point, centre, direction, side == left_side ? -t : t);
    // The far point is dropped from the centre on the spine, not from the near point, so both lie
    // in one cross section. The negated parameter guides the search, because the far spring runs
    // the other way.
    if (far_spring.is_curve()) far_spring.cur()->point_perp(centre, far_point, NULL_REF, -t);
  } else {
    if (far_spring.is_curve()) far_spring.cur()->point_perp(near_point, far_point, direction);
    // Without a spine curve the direction comes from a spring, and the near one takes precedence
    // over the far one.
    if (near_spring.is_curve()) direction = near_spring.cur()->eval_direction(t);
  }

  region.add(near_point);
  double const width = distance(near_point, far_point);
  // Where the springs meet there is no direction across the blend, so only the point itself is
  // added.
  if (width < QELresabs) return;
  QELunit_vector const across = normalise(far_point - near_point);
  region.turn_to(direction, across);
  // A factor below 1 is raised to 1, so the room is never less than the width. A width of 2 with
  // factor 1 gives a region 8 long, 6 across and 4 thick.
  double const room = std::max(bl_cap_box_factor.value(), 1.0) * width;
  for (QELposition const& point : {near_point, far_point}) {
    for (QELvector const& reach : {2.0 * room * direction, room * across, room * normalise(across * direction)}) {
      region.add(point - reach);
      region.add(point + reach);
    }
  }
}

QELunit_vector get_normal(FACE const* face, QELposition const& position) { return sg_get_face_normal(face, position); }

}  // namespace qel
