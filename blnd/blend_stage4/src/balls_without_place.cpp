/*
 * Judges what has become of an edge at a section where the ball has no place, by searching the
 * changed faces within a radius of the root. Each test hands any_near a condition on one face, and
 * two of them weigh the answer against what is left of the supports or what other blends have
 * rolled there.
 */
#include "blnd/blend_stage4/src/balls_without_place.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"
#include "blnd/blend_stage4/src/changed_parts.hpp"
#include "blnd/blend_stage4/src/places_left.hpp"
#include "blnd/blend_stage4/src/seen_faces.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/containment.hpp"

namespace qel {

bool is_left_out(changed_faces const& changed, asked_blend const& asked, asked_section const& at) {
  constexpr double beside = 0.2;  // of the radius
  double const radius = asked.sizes.left;
  auto const is_left = [&](blend_side side) {
    // For a radius of 10 this looks 2 away from the edge. The step is straight, so on a curved
    // support it is the foot that is tested.
    QELposition const point = at.root + beside * radius * at.across[side];
    return is_on_support(asked, side, foot_on_support(asked, at, side, point).point, QELresabs);
  };
  if (!is_left(left_side) && !is_left(right_side)) return false;
  return !changed.any_near(at.root, radius, [&](FACE const* face) { return runs_along(asked, at, face); });
}

bool ends_in_ridge(changed_faces const& changed, asked_blend const& asked, asked_section const& at) {
  return changed.any_near(at.root, asked.sizes.left, [&](FACE const* face) {
    // Edges without a face across or without geometry drop out before the smoothness is asked for.
    return runs_along(asked, at, face) && std::ranges::any_of(coedges_of(face), [&](COEDGE const* coedge) {
             FACE const* const other = face_across(coedge);
             return other && coedge->edge()->geometry() && is_new(other) && runs_along(asked, at, other) &&
                    !bl_edge_mid_smooth(coedge->edge());
           });
  });
}

bool is_swallowed(std::vector<asked_blend> const& request, changed_faces const& changed, asked_blend const& asked,
                  asked_section const& at) {
  auto const touches = [](asked_blend const& other, rolled_ball const& ball) {
    std::optional<asked_section> const there = section_beside(other, ball.centre);
    return there && std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
             surface_foot const foot = foot_on_support(other, *there, side, ball.centre);
             // Resting on one support is enough, to within 0.01 for a radius of 10.
             return std::abs(dot(ball.centre - foot.point, foot.normal) - ball.radius) < alike * ball.radius;
           });
  };
  auto const is_of_another = [&](rolled_ball const& ball) {
    return cuts_into_a_support(asked, at, ball) && std::ranges::any_of(request, [&](asked_blend const& other) {
             // Told apart by address, so the blend passed in has to be an element of the request,
             // not a copy.
             return &other != &asked && other.body == asked.body && !meet_at_an_end(asked, other) &&
                    touches(other, ball);
           });
  };
  bool swallowed = false;
  bool const is_there = changed.any_near(at.root, asked.sizes.left, [&](FACE const* face) {
    if (!is_new(face) || !runs_along(asked, at, face)) return false;
    std::optional<rolled_ball> const ball =
        ball_of(asked, face->geometry()->equation(), find_cls_ptto_face(at.root, face));
    if (!ball) return false;
    if (!is_of_another(*ball)) return true;
    // Noted but answered with false, so that the search goes on for a round of this edge's own.
    swallowed = true;
    return false;
  });
  // One round of its own outweighs those of others, in whatever order the faces came.
  return swallowed && !is_there;
}

}  // namespace qel
