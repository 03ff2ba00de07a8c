/*
 * Works out where the smaller ball starts and stops beside an open end, and turns those positions
 * into sections. Two plans exist, depending on whether the ball first runs along the third face or
 * below the larger round. Both track the ball along a known boundary until it touches a target
 * surface, and that position is the junction of the two faces. make_non_term_segends picks the
 * plan and orders its faces.
 */
#include "blnd/blend_stage1_protoend_reorder/src/open_reorder_sections.hpp"

#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

std::unique_ptr<segend> section_between(QELposition const& centre, FACE* first, FACE* second, bool in_order) {
  return in_order ? bare_section(centre, first, second) : bare_section(centre, second, first);
}

// The face of the small side, before it is known whether the ball gets as far as the junction.
struct small_side_plan {
  // These two faces are touched at both ends of the face, and their order is settled only when the
  // sections are made.
  FACE* first;
  FACE* second;
  QELposition outer;
  // Empty if the track never reaches the target, in which case no sections are made.
  std::optional<QELposition> junction;
};

// The ball follows the third face's boundary with the larger round until it touches the neighbour.
small_side_plan beside_third_face(open_reorder const& blend, blend_side small_side) {
  open_reorder::side const& small = blend.on(small_side);
  surface const& existing = blend.existing->geometry()->equation();
  QELpar_pos const near_small = place_on_blend(small.contact, existing);
  QELpar_pos near_big = place_on_blend(blend.on(opposite(small_side)).contact, existing);
  for (int direction : {u_direction, v_direction}) {
    // Brings the second position to the turn nearest the first, or the midpoint used as a guess
    // could land on the wrong side. In degrees, 350 and 10 would average 180; with 10 moved to 370
    // the middle is 360.
    near_big[direction] = nearest_periodic(near_big[direction], existing.period(direction), near_small[direction]);
  }

  // Selects the third face's coedge beside the larger round and follows its partner in that round.
  // The previous coedge arrives at the vertex, so its partner starts there; the partner of the
  // third coedge ends there. Either way the track sets out from the vertex.
  bool const along_previous = (small_side == left_side) == (blend.end == at_end);
  ball_track const track((along_previous ? blend.third->previous() : blend.third)->partner(),
                         along_previous ? at_start : at_end);
  return {blend.existing, blend.third->face(), ball_centre(small.contact, small.radius),
          track.roll_up_to(existing, interpolate(0.5, near_small, near_big), small.radius)};
}

// The ball follows the neighbour's spring until it touches the larger round.
small_side_plan beside_big_face(open_reorder const& blend, blend_side small_side) {
  open_reorder::side const& small = blend.on(small_side);
  FACE* const big = blend.on(opposite(small_side)).face;
  std::unique_ptr<surface> const target = outward_surface(big);
  QELposition const corner = blend.third->start()->position();

  // Chooses the neighbour's spring that meets its cross edge at the smaller round's contact, and
  // the end of it that lies there. For a left small round with the neighbour at_end this is the
  // previous coedge, taken from its end.
  bool const follows = (small_side == left_side) != (blend.end == at_end);
  COEDGE const* const cross = blend.neighbour->coedge();
  ball_track const track(small.contact->support(), follows ? cross->next() : cross->previous(),
                         follows ? at_start : at_end);
  // The neighbour stops short of the vertex, so the outer position comes from the third face at
  // the vertex and not from the contact. The vertex also gives the first guess on the larger
  // round.
  return {small.contact->support()->lateral_face(), big, ball_centre(blend.third->face(), corner, small.radius),
          track.roll_up_to(*target, target->param(corner), small.radius)};
}

}  // namespace

std::unique_ptr<segend> make_segend(blend_int const* contact, double radius, FACE* first, FACE* second, bool in_order) {
  return section_between(ball_centre(contact, radius), first, second, in_order);
}

section_pair make_non_term_segends(open_reorder const& blend, blend_side small_side, bool ahead) {
  small_side_plan const plan = ahead ? beside_third_face(blend, small_side) : beside_big_face(blend, small_side);
  // A pair of nulls is enough as a report, since make_piece refuses missing sections.
  if (!plan.junction) return {};
  // Both sections take the faces in the same order, so that each spring stays on one face from end
  // to end.
  return {section_between(plan.outer, plan.first, plan.second, blend.end == at_end),
          section_between(*plan.junction, plan.first, plan.second, blend.end == at_end)};
}

}  // namespace qel
