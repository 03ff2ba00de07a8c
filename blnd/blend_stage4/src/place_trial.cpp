/*
 * Judges at one section along an edge whether the blend asked for is there, either just in its
 * place or in some form that is wider, cut off or merged with others. The simple tests look among
 * the changed faces near the middle of the expected section. The others look from the root, the
 * section's place on the edge, at the faces of the body, nearest box first, and ask what surface
 * is seen and which ball or chamfer it could belong to. The methods share the request, the asked
 * blend, the section and the place by reference and change none of them, so they may be called in
 * any order.
 */
#include "blnd/blend_stage4/src/place_trial.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"
#include "blnd/blend_stage4/src/changed_parts.hpp"
#include "blnd/blend_stage4/src/places_left.hpp"
#include "blnd/blend_stage4/src/seen_faces.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/vbl_surf.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/loop_kinds.hpp"

namespace qel {

namespace {

// Position alone would accept a face that crosses the place at a steep angle, so the normals must
// agree too. They may point opposite ways, as the surface's own normal says nothing of the side
// the material is on.
bool lies_on(surface const& shape, blend_place const& place, double tolerance) {
  constexpr double turned = 0.1;
  surface_foot const foot = shape.find_foot(place.middle, NULL_REF, {.params = false});
  return distance(foot.point, place.middle) < tolerance && biparallel(foot.normal, place.normal, turned);
}

// Whether the face has the point, or a hole there. `tolerance` is for the first.
bool spans(FACE const* face, QELposition const& point, double tolerance) {
  // If the point is in a hole, the nearest point of the face is on the rim of that hole. So a
  // nearest point that lies on an edge of a hole loop tells that the face would have covered the
  // place. On an outer loop it means that the face stops short.
  QELposition const nearest = find_cls_ptto_face(point, face);
  if (distance(nearest, point) < tolerance) return true;
  return std::ranges::any_of(coedges_of(face), [&](COEDGE const* coedge) {
    EDGE const* const edge = coedge->edge();
    return edge->geometry() && closest_point_on_edge(edge, nearest).distance < QELresfit &&
           is_hole_loop(coedge->loop());
  });
}

}  // namespace

// Tests the unbounded surface, not the extent of the face. Callers that need the face itself to
// get there must ask for that as well.
bool place_trial::lies_in_place(FACE const* face) const {
  return lies_on(face->geometry()->equation(), place_, tolerance());
}

// A varying blend has no one place to compare with, so anything between its bounds will do. A
// chamfer from an edge may have been measured by offsets of the supports instead, which puts its
// middle elsewhere, so that second place is tried if the first has nothing.
bool place_trial::is_in_place() const {
  if (asked_.varies()) return is_between_bounds() || is_in(place_);
  if (is_in(place_)) return true;
  if (!asked_.perhaps_by_offsets || asked_.kind != asked_blend::shape::chamfer_from_edge) return false;
  std::optional<blend_place> const other_place = chamfer_place_by_offsets(asked_, at_);
  return other_place && is_in(*other_place);
}

// Builds the normal anew from the chord between the contacts and the way the middle moves to a
// section close by. With that normal the place is then tried like any other.
bool place_trial::is_twisted_into_place() const {
  constexpr double step = 1e-3;  // of the edge
  if (!is_chamfer(asked_)) return false;
  curve const& path = asked_.path->equation();
  double const t = reduce_to_range(asked_.edge_range, path.param_period(), path.param(at_.root));
  // The step goes towards the middle of the range, so that the next section stays on the edge. On
  // a range from 0 to 10, a place at 8 is compared with 7.99, one at 2 with 2.01. A step back
  // turns the normal about, which does not matter to lies_on.
  double const ahead = t < asked_.edge_range.mid_pt() ? step : -step;
  std::optional<asked_section> const next_at = section_of(asked_, t + ahead * asked_.edge_range.length());
  if (!next_at) return false;
  auto const is_in_turned = [&](std::optional<blend_place> place, std::optional<blend_place> const& next) {
    if (!place || !next) return false;
    place->normal = normalise(cross(place->contacts.right - place->contacts.left, next->middle - place->middle));
    return is_in(*place);
  };
  return is_in_turned(place_, place_of(asked_, *next_at)) ||
         (asked_.perhaps_by_offsets &&
          is_in_turned(chamfer_place_by_offsets(asked_, at_), chamfer_place_by_offsets(asked_, *next_at)));
}

// Compares the middle here with balls at sections before and behind. If the centre of such a ball
// is nearer to the middle than the radius, that ball takes away more there than the one at this
// section.
bool place_trial::is_creased() const {
  if (asked_.kind != asked_blend::shape::round || asked_.varies()) return false;
  auto const comes_farther_from = [&](double t) {
    std::optional<asked_section> const at = section_of(asked_, t);
    std::optional<blend_place> const place = at ? place_of(asked_, *at) : std::nullopt;
    // With a radius of 5, a centre 4.9 from the middle here means that the ball beside comes 0.1
    // farther. The small margin keeps a straight edge, where the balls do no more than touch, from
    // counting.
    return place && distance(place->centre, place_.middle) < asked_.sizes.left - QELresabs;
  };
  double const here = reduce_to_range(asked_.edge_range, asked_.path->equation().param_period(),
                                      asked_.path->equation().param(at_.root));
  double const length = asked_.edge_range.length();
  // The bend may be short or long, so several distances are tried, from 0.2 to 10 percent of the
  // edge. Both sides must come farther at the same distance. The contacts must still be on the
  // body, as the crease lies between them.
  return std::ranges::any_of(std::array{0.002, 0.005, 0.01, 0.02, 0.05, 0.1},
                             [&](double share) {
                               return comes_farther_from(here - share * length) &&
                                      comes_farther_from(here + share * length);
                             }) &&
         is_on_body(asked_.body, place_.contacts.left, tolerance()) &&
         is_on_body(asked_.body, place_.contacts.right, tolerance());
}

bool place_trial::is_notched() const {
  constexpr std::size_t corners = 4;
  return changed_.any_near(place_.middle, tolerance(), [&](FACE const* face) {
    // Counts the coedges in the first loop of the face. Four are the two lines of contact and the
    // two ends.
    return ring_of(face->loop()->start()).size() > corners && lies_in_place(face);
  });
}

// Finds the nearest face seen from the root, then asks whether it leans over one of the supports
// and borders on it directly.
bool place_trial::is_cut_off_by_a_slope() const {
  // The dot product of the two normals is 0 for a wall square to the support and 1 for a face
  // parallel to it. The limits leave out walls within about 12 degrees of square and faces within
  // about 18 degrees of parallel.
  constexpr double least_slope = 0.2, greatest_slope = 0.95;  // as sines
  if (!is_chamfer(asked_) || is_convex(asked_)) return false;
  double const taken = distance(at_.root, place_.middle), slack = alike * taken;
  std::optional<seen_face> nearest;
  for (boxed_face const& near : nearest_boxes_first(asked_.body, at_.root, taken)) {
    // No point of a face is nearer than its box, so once a gap exceeds the nearest distance, the
    // boxes that follow can't hold a nearer face.
    if (nearest && near.gap > nearest->distance) break;
    std::optional<seen_face> const each = seen_from(asked_, at_, near.face, slack);
    if (each && (!nearest || each->distance < nearest->distance)) nearest = each;
  }
  // The edge itself must be filled in.
  if (!nearest || nearest->distance < slack || nearest->distance > taken) return false;
  QELunit_vector const normal = sg_get_face_normal(nearest->face, nearest->point);
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    surface_foot const foot = foot_on_support(asked_, at_, side, nearest->point);
    double const slope = dot(normal, foot.normal);
    return slope > least_slope && slope < greatest_slope &&
           std::ranges::any_of(coedges_of(nearest->face), [&](COEDGE const* border) {
             FACE const* const beyond = face_across(border);
             return beyond && is_of_support(asked_, side, beyond);
           });
  });
}

// Scales with the blend, so that a tiny one is not found in place merely because everything is
// close together. QELresfit caps the scaled part, and the added QELresabs keeps the sum above zero
// when the middle is on the root.
double place_trial::tolerance() const {
  return std::min(QELresfit, alike * distance(at_.root, place_.middle)) + QELresabs;
}

bool place_trial::is_in(blend_place const& place) const {
  return changed_.any_near(place.middle, tolerance(), [&](FACE const* face) {
    // The surface is enough on an open edge, where a cap may have cut the face off just here. On a
    // closed edge the face must have the place itself, or a hole there.
    return lies_on(face->geometry()->equation(), place, tolerance()) &&
           (!is_ring() || spans(face, place.middle, tolerance()));
  });
}

// Takes one point just before the smallest middle and one just beyond the largest, and looks for a
// new face whose surface has them on different sides.
bool place_trial::is_between_bounds() const {
  asked_blend largest = asked_;
  largest.sizes = {asked_.largest_radius, asked_.largest_radius};
  std::optional<blend_place> const far_place = place_of(largest, at_);
  if (!far_place) return false;
  QELbox const between = QELbox(place_.middle, place_.middle) | QELbox(far_place->middle, far_place->middle);
  // The slack points away from the root, so taking it from the low point and adding it to the high
  // one widens the span at both ends. A blend that is just as small or as large as allowed is then
  // still found.
  QELvector const slack = roughly * (far_place->middle - at_.root);
  QELposition const low = place_.middle - slack, high = far_place->middle + slack;
  return std::ranges::any_of(faces_near(asked_.body, between, slack.len()), [&](FACE const* face) {
    if (!is_new(face)) return false;
    surface const& shape = face->geometry()->equation();
    // The second search starts from the parameters of the first foot, to stay on the same part of
    // the surface.
    surface_foot const under_low = shape.find_foot(low), under_high = shape.find_foot(high, under_low.uv);
    // These are signed distances along the normal. With 0.3 at one point and -0.5 at the other the
    // product is -0.15, so the surface passes between. Zero means that it touches one of them.
    return dot(low - under_low.point, under_low.normal) * dot(high - under_high.point, under_high.normal) <= 0.0;
  });
}

// Each kind of test must hold on both sides before the next is tried. The support must have a
// changed face near the contact, must still have the contact on it, and must lead back from there
// to the blend.
bool place_trial::has_room() const {
  if (asked_.kind != asked_blend::shape::round || asked_.varies()) return false;
  if (asked_.has_gap.left || asked_.has_gap.right) return false;
  auto const is_near_face = [&](blend_side side) {
    return changed_.any_near(place_.contacts[side], tolerance(),
                             [&](FACE const* face) { return is_of_support(asked_, side, face); });
  };
  auto const is_on_face = [&](blend_side side) {
    return is_on_support(asked_, side, place_.contacts[side], tolerance());
  };
  // A face that is too narrow is most often far from the contact.
  constexpr std::array sides{left_side, right_side};
  return std::ranges::all_of(sides, is_near_face) && std::ranges::all_of(sides, is_on_face) &&
         std::ranges::all_of(
             sides, [&](blend_side side) { return leads_back_to_blend(asked_, at_, side, place_.contacts[side]); });
}

// Works in two rounds. The first settles which face is nearest and keeps those seen on the way.
// The second looks at the farther boxes, and just as long as none of the kept faces will do.
bool place_trial::is_made_elsewhere() const {
  double const reach = distance(at_.root, place_.middle) + std::max(asked_.sizes.left, asked_.sizes.right);
  double const slack = alike * reach;
  bool const round = asked_.kind == asked_blend::shape::round;
  std::vector<boxed_face> const near = nearest_boxes_first(asked_.body, at_.root, reach);
  std::vector<seen_face> seen;
  double nearest = std::numeric_limits<double>::infinity();
  auto next = near.begin();
  // The walk goes on until no box left can hold a face within the slack of the nearest one. `next`
  // then stands at the first box that was not looked at, where the later search takes over.
  for (; next != near.end() && next->gap < nearest + slack; ++next) {
    std::optional<seen_face> const each = seen_from(asked_, at_, next->face, slack);
    if (!each) continue;
    seen.push_back(*each);
    nearest = std::min(nearest, each->distance);
  }
  // Must not be called before the loop above has ended, as `nearest` may still fall until then.
  // Faces within the slack of the nearest count as nearest too, so two that meet there are judged
  // alike.
  auto const is_wide = [&](seen_face const& each) {
    bool const is_nearest = each.distance < nearest + slack;
    if (round) return is_wide_round(each.face, each.point, is_nearest);
    return is_nearest ? is_wide_chamfer(each.face, each.point) : is_chamfer_below_a_wall(each.face, each.point);
  };
  auto const is_wide_from = [&](boxed_face const& far) {
    std::optional<seen_face> const each = seen_from(asked_, at_, far.face, slack);
    return each && is_wide(*each);
  };
  auto const is_round_below_far_edge = [&](boxed_face const& each) {
    std::optional<seen_face> const part = seen_below_far_edge(asked_, at_, each.face, slack);
    return part && is_wide_round(part->face, part->point, /*nearest=*/false);
  };
  return std::ranges::any_of(seen, is_wide) || std::any_of(next, near.end(), is_wide_from) ||
         (round && rounds_may_pass_a_taper() && std::ranges::any_of(near, is_round_below_far_edge));
}

// Accepts a nearest face that lies in place at once. Any other must fit a ball that keeps out of
// the supports, has the convexity asked for and reaches this section, and that touches both
// supports or belongs to the nearest face with no other blend crossing.
bool place_trial::is_wide_round(FACE const* face, QELposition const& point, bool nearest) const {
  surface const& shape = face->geometry()->equation();
  bool const may_end_short = !is_ring() || reaches_section(face, point, at_, roughly * asked_.sizes.left);
  if (nearest && may_end_short && lies_in_place(face)) return true;
  // The wall of a hub may be as round as the ball.
  if (is_of_support(asked_, left_side, face) || is_of_support(asked_, right_side, face)) return false;
  std::optional<rolled_ball> const ball = ball_of(asked_, shape, point);
  if (!ball || cuts_into_a_support(asked_, at_, *ball)) return false;
  // Here the right ball is hidden behind another part of the body. If that is a wall carried on
  // under the edge, the round was cut off and does not count.
  if (!nearest && is_ball_asked_for(*ball) && is_left_under_a_cap(1.0)) return false;
  // A ball of the other convexity that rests on this edge leaves it sharp.
  if ((dot(ball->centre - point, sg_get_face_normal(face, point)) < 0.0) != is_convex(asked_)) return false;
  if (!reaches_section(face, point, at_, roughly * ball->radius)) return false;
  return reaches_both_supports(asked_, at_, *ball) || (nearest && !crosses_another());
}

// Compares centres across the edge and leaves out any shift along it, since the point seen may
// belong to a section farther on. A centre 2 along and 0 across still fits.
bool place_trial::is_ball_asked_for(rolled_ball const& ball) const {
  return !is_ring() && perpendicular_part(ball.centre - place_.centre, at_.along).len() < tolerance();
}

// Past a corner that bends towards the blend by a few degrees, the next face is carried on right under the edge. Past a
// sharper bend, or a curved face, ends the blend as it should.
bool place_trial::is_left_under_a_cap(double depth) const {
  return asked_.kind == asked_blend::shape::round && !asked_.varies() && is_under_the_next_wall(depth);
}

// Looks for two things in one pass, the blend itself and a plane wall in front of its middle that
// is nearly parallel to a support. Both must be found. A face that is the blend is never taken for
// the wall.
bool place_trial::is_under_the_next_wall(double depth) const {
  constexpr double slight = 0.1;  // as the sine of the angle
  bool const round = asked_.kind == asked_blend::shape::round;
  double const reach = place_.reach_from(at_.root), taken = distance(at_.root, place_.middle);
  bool stands = false, is_made = false;
  for (boxed_face const& near : nearest_boxes_first(asked_.body, at_.root, reach)) {
    std::optional<seen_face> const each = seen_from(asked_, at_, near.face, alike * reach);
    if (!each) continue;
    surface const& shape = near.face->geometry()->equation();
    std::optional<rolled_ball> const ball = round ? ball_of(asked_, shape, each->point) : std::nullopt;
    if (round ? ball && is_ball_asked_for(*ball) : lies_in_place(near.face)) {
      is_made = true;
    } else if (each->distance < depth * taken && is_PLANE(near.face->geometry()) &&
               !is_of_support(asked_, left_side, near.face) && !is_of_support(asked_, right_side, near.face)) {
      QELunit_vector const normal = sg_get_face_normal(near.face, each->point);
      stands = stands || std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
                 return biparallel(normal, foot_on_support(asked_, at_, side, at_.root).normal, slight);
               });
    }
  }
  return stands && is_made;
}

// Sorts the new faces that get to this section by their balls. One must have the ball asked for
// and another a different one, which is what the blend has rolled on to. Faces that fit no ball
// are passed over.
bool place_trial::has_rolled_on() const {
  if (asked_.kind != asked_blend::shape::round || asked_.varies() || is_ring()) return false;
  double const reach = place_.reach_from(at_.root), slack = alike * reach;
  bool is_made = false, goes_on = false;
  for (boxed_face const& near : nearest_boxes_first(asked_.body, at_.root, reach)) {
    if (!is_new(near.face)) continue;
    std::optional<seen_face> const each = seen_from(asked_, at_, near.face, slack);
    std::optional<QELposition> const point = each ? point_in_section(near.face, each->point, at_, slack) : std::nullopt;
    if (!point) continue;
    std::optional<rolled_ball> const ball = ball_of(asked_, near.face->geometry()->equation(), *point);
    // The condition chooses which of the two flags is set.
    if (ball) (is_ball_asked_for(*ball) ? is_made : goes_on) = true;
  }
  return is_made && goes_on;
}

// A new face that is out of place still counts if it does not simply join the two supports. One
// that does join them should have been in place, unless the section varies along the edge.
bool place_trial::is_wide_chamfer(FACE const* face, QELposition const& point) const {
  return lies_in_place(face) ||
         (is_new(face) && (has_varying_section() || !leads_from_support_to_support(asked_, at_, face, point)));
}

bool place_trial::is_chamfer_below_a_wall(FACE const* face, QELposition const& point) const {
  return !is_ring() && is_new(face) && lies_in_place(face) && reaches_section(face, point, at_, tolerance()) &&
         !is_under_the_next_wall(1.0);
}

// Compares the cosine of the angle between the contacts, seen from the root, at both ends with
// that here. A square edge gives 0, and 92 degrees at one end gives about -0.035, so the section
// varies. An end where no place can be found counts as varying.
bool place_trial::has_varying_section() const {
  auto const opening = [](asked_section const& at, blend_place const& place) {
    return dot(normalise(place.contacts.left - at.root), normalise(place.contacts.right - at.root));
  };
  return std::ranges::any_of(std::array{0.0, 1.0}, [&](double end) {
    std::optional<asked_section> const there = section_of(asked_, asked_.edge_range.interpolate(end));
    std::optional<blend_place> const place = there ? place_of(asked_, *there) : std::nullopt;
    return !place || std::abs(opening(*there, *place) - opening(at_, place_)) > QELresabs;
  });
}

bool place_trial::is_under_a_patch() const {
  double const reach = distance(at_.root, place_.middle) + asked_.sizes.left;
  FACE const* patch = nullptr;
  double nearest = std::numeric_limits<double>::infinity();
  for (boxed_face const& near : nearest_boxes_first(asked_.body, at_.root, reach)) {
    if (near.gap > nearest) break;
    std::optional<seen_face> const each = seen_from(asked_, at_, near.face, alike * reach);
    if (!each || each->distance > nearest) continue;
    nearest = each->distance;
    auto const* const shape = as<spline>(&near.face->geometry()->equation());
    // Set anew for each nearer face, so a patch is forgotten when something else proves to be in
    // front of it.
    patch = shape && shape->definition_as<VBL_SURF>() ? near.face : nullptr;
  }
  return patch && is_new(patch);
}

// Each blend must cover the root of the other at the section beside it. If just one does, the
// smaller may lie wholly within the larger, with no ridge between. Blends that share an end are
// left to meet there.
bool place_trial::crosses_another() const {
  return std::ranges::any_of(request_, [&](asked_blend const& other) {
    return is_convex(other) == is_convex(asked_) && !meet_at_an_end(asked_, other) && covers_this(other) &&
           is_over(other);
  });
}

bool place_trial::covers_this(asked_blend const& other) const {
  std::optional<asked_section> const there = section_of_other(other);
  return there && covers(other, *there, at_.root);
}

bool place_trial::is_over(asked_blend const& other) const {
  std::optional<asked_section> const there = section_of_other(other);
  return there && covers(asked_, at_, there->root);
}

std::optional<asked_section> place_trial::section_of_other(asked_blend const& other) const {
  // Compares addresses, so the asked blend must be the very entry in the request. A copy would be
  // tried against itself.
  return &other != &asked_ && other.body == asked_.body ? section_beside(other, at_.root) : std::nullopt;
}

}  // namespace qel
