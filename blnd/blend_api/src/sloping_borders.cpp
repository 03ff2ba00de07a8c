/*
 * Handles a single straight blended edge that runs at a slant into older blends at one or both
 * ends. sloping_borders_of examines each end and answers the plane in which the older blends begin
 * there, and both questions asked from outside rest on it. From there two ways lead on:
 * blend_past_borders marks the smooth edges beyond with the same radius and blends the whole chain
 * on the body, while blend_up_to_borders blends on a copy cut off at those planes. Both take the
 * first entity for an edge without asking, so the matching question has to be answered with yes
 * before.
 */
#include "blnd/blend_api/src/sloping_borders.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/square_ends.hpp"
#include "blnd/blend_api/src/walled_ends.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

struct border {
  bool between_opposite_blends;
  QELposition place;
  QELunit_vector inwards;  // square to the plane, towards the blend
  blend_end end;
};

// The straight edge, apart from the blended one and what leads on from that, in which its face on that side ends there.
std::optional<QELunit_vector> along_border(EDGE const* edge, EDGE const* onwards, blend_side side, VERTEX const* end) {
  COEDGE const* const own = side_coedge(edge, side);
  if (!own) return std::nullopt;
  bool const leaves = own->end() == end;
  // Steps round the loop away from the edge, whichever way the coedge runs: forwards if it ends at
  // the vertex, backwards if it starts there.
  auto const after = [&](COEDGE const* coedge) { return leaves ? coedge->next() : coedge->previous(); };
  COEDGE const* next = after(own);
  if (next->edge() == onwards) next = after(next);
  if (!is_linear_edge(next->edge()) || !bl_edge_mid_smooth(next->edge())) return std::nullopt;
  // Either way the direction points away from the vertex end of the border.
  return leaves ? coedge_start_dir(next) : -coedge_end_dir(next);
}

std::vector<border> sloping_borders_of(ENTITY_LIST const& blended) {
  EDGE* const edge = blended.iteration_count() == 1 ? entity_cast<EDGE>(blended.first()) : nullptr;
  ATTRIB_FFBLEND const* const blend = edge && is_linear_edge(edge) ? find_ffblend_attrib(edge) : nullptr;
  if (!blend) return {};
  std::vector<border> found;
  for (blend_end const end : {at_start, at_end}) {
    VERTEX const* const vertex = end == at_start ? edge->start() : edge->end();
    // Where one wall leans more than the other, the older blend begins lower on it, and the edge first runs on beside
    // it.
    EDGE const* const next = find_next_smooth_edge(edge, end == at_end);
    // An end is passed over if no unblended smooth edge leads on from it, or if a vertex blend or
    // a stop angle already settles how the blend ends there.
    if (!next || next == edge || find_ffblend_attrib(next) || find_vblend_attrib(vertex) ||
        stop_angle_at(*blend, end) > 0.0)
      continue;
    auto const left = along_border(edge, next, left_side, vertex), right = along_border(edge, next, right_side, vertex);
    // Parallel borders span no plane, and their cross product could not be normalised.
    if (!left || !right || biparallel(*left, *right)) continue;
    QELunit_vector const onwards = end == at_start ? -edge_start_dir(edge) : edge_end_dir(edge);
    QELunit_vector const normal = normalise(cross(*left, *right));
    // A plane square to the edge is no slant, and one that holds the edge's direction cannot cut
    // it off. With the edge going on along (0, 0, 1), borders along (1, 0, 0) and (0, 1, 0) are
    // left out, but (1, 0, 0) and (0, 1, 0.1) give a normal near (0, -0.1, 1), which is then
    // turned round to point inwards.
    if (biparallel(normal, onwards) || perpendicular(normal, onwards)) continue;
    found.push_back({comes_between_opposite_blends(edge, end), vertex->position(),
                     dot(normal, onwards) > 0.0 ? -normal : normal, end});
  }
  // Over blends of its own convexity it can go on.
  if (std::ranges::any_of(found, &border::between_opposite_blends))
    std::erase_if(found, [](border const& each) { return !each.between_opposite_blends; });
  return found;
}

// Whether an older blend there is tighter than a ball of that radius.
bool is_tight_beyond(EDGE* edge, blend_end end, double radius) {
  EDGE const* const next = find_next_smooth_edge(edge, end == at_end);
  VERTEX const* const vertex = end == at_start ? edge->start() : edge->end();
  return next && std::ranges::any_of(faces_of(next), [&](FACE const* face) {
           surface const& shape = face->geometry()->equation();
           surface_foot const foot = shape.find_foot(vertex->position(), NULL_REF, {.curvatures = true});
           // Faces of the edge itself do not count. A radius of 5 over a blend of radius 4 gives
           // 1.25 and is too wide, while equal radii give 1 and pass within the tolerance.
           return !edge->coedge(face) && std::ranges::any_of(foot.curvatures.curvature, [&](double bend) {
             return std::fabs(bend) * radius > 1.0 + QELresfit;
           });
         });
}

}  // namespace

bool comes_to_sloping_borders(ENTITY_LIST const& blended) { return !sloping_borders_of(blended).empty(); }

bool may_roll_on_past_borders(ENTITY_LIST const& blended) {
  // Only a constant round will do, as its radius is what gets carried along.
  return find<ATTRIB_CONST_ROUND>(blended.first()) && comes_to_sloping_borders(blended);
}

void blend_past_borders(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  auto* const edge = static_cast<EDGE*>(blended.first());
  double const radius = find<ATTRIB_CONST_ROUND>(edge)->radius();
  bool const is_convex = blend_edge_convexity(edge) == convex_edge_class;
  ENTITY_LIST chain = blended, carried;
  for (blend_end const end : {at_start, at_end}) {
    // Over tighter blends of its own convexity the ball does not follow their mitre.
    if (!comes_between_opposite_blends(edge, end) && is_tight_beyond(edge, end, radius)) continue;
    ENTITY_LIST beyond;
    find_smooth_edge_seq_internal(edge, is_convex, end == at_end, beyond, /*single=*/false);
    for (ENTITY* next : beyond) {
      // An edge reached from both ends is marked and added just once.
      if (chain.contains(next)) continue;
      set_const_round(next, radius / scale_from_space(next));
      chain.add(next);
      carried.add(next);
    }
  }
  asked_blends::note_carried(carried);
  blend(body, chain);
}

void blend_up_to_borders(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  // The planes come from the edge on the body, not from its counterpart on the copy.
  auto const cut = [&](BODY* copy) {
    for (border const& end : sloping_borders_of(blended))
      check_outcome(api_intersect(make_space_before(end.place, end.inwards, body), copy));
  };
  bool const is_convex = blend_edge_convexity(static_cast<EDGE*>(blended.first())) == convex_edge_class;
  (is_convex ? fix_on_reshaped_copy : fill_on_reshaped_copy)(body, blended, blend, cut, {});
}

}  // namespace qel
