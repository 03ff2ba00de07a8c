/*
 * Judges one section of an asked blend against the finished body, and looks for a reason why the
 * blend may be different or gone there. The path is the same throughout: section_of cuts the edge
 * at a parameter, place_of works out where the blend should lie in that section, and a trial
 * compares this with the body. Several tests set up further trials at other shares of the same
 * edge, or on a neighbour, since one section alone can't tell a local cut from a blend that is
 * missing altogether. Blends are told apart by address, so asked_ has to be the very element of
 * request_, or it would count as its own neighbour.
 */
#include "blnd/blend_stage4/src/blend_trial.hpp"

#include <algorithm>
#include <array>
#include <optional>

#include "blnd/blend_stage4/src/asked_section.hpp"
#include "blnd/blend_stage4/src/changed_parts.hpp"
#include "blnd/blend_stage4/src/places_left.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/containment.hpp"

namespace qel {

bool blend_trial::is_run_over_from(blend_end end) const {
  // The vertex comes from the end of the blend's own range, as it is compared below with the end
  // points of the neighbours.
  QELposition const vertex = asked_.path->equation().eval_position(asked_.end_param(end));
  // Being covered is not enough: if the body still passes through the middle of this place,
  // nothing has been run over.
  return std::ranges::any_of(request_, [&](asked_blend const& other) { return is_run_over_by(other, vertex); }) &&
         !is_on_body(asked_.body, place_.middle, tolerance());
}

bool blend_trial::is_run_over_by(asked_blend const& other, QELposition const& vertex) const {
  if (&other == &asked_ || !meet_at_an_end(asked_, other)) return false;
  return std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
    // A positive stop angle means that the neighbour halts at this end, so it can't have run on
    // from there.
    if (other.stop_angles[end] > 0.0) return false;
    std::optional<asked_section> const last = section_of(other, other.end_param(end));
    // Only the end of the neighbour that lies at the given vertex counts. Its other end may run on
    // as well, but away from this edge.
    if (!last || !same_point(last->root, vertex)) return false;
    // Where it has taken only the edge away, the deeper part of this one may be missing.
    return std::ranges::any_of(std::array{place_.middle, at_.root}, [&](QELposition const& point) {
      // How far the point lies from the vertex, measured along the neighbour's direction there.
      double const along = dot(point - vertex, last->along);
      // Past the start the distance is negative, so its sign is turned: a point 3 before the start
      // gives -3 and counts as 3 beyond. Taking that part off again moves the point back into the
      // neighbour's last section, where covers can judge it as if the section were carried
      // straight on.
      return (end == at_start ? -along : along) > QELresabs && covers(other, *last, point - along * last->along);
    });
  });
}

bool blend_trial::is_near_an_end() const {
  if (is_ring()) return false;
  curve const& path = asked_.path->equation();
  // The reach grows with the blend's size at this section, so a wide blend is near an end over a
  // longer stretch than a narrow one.
  double const reach = place_.reach_from(at_.root) + tolerance();
  // This is the straight distance and not the length along the edge, so on a strongly bent edge a
  // section may be near an end that is far away along the curve.
  auto const is_near = [&](double t) { return distance(at_.root, path.eval_position(t)) < reach; };
  return is_near(asked_.blend_range.start_pt()) || is_near(asked_.blend_range.end_pt());
}

bool blend_trial::has_come_apart() const {
  // Tries the same blend at another share of its range. A share with no section or no place counts
  // as not made.
  auto const is_made_at = [&](double share) {
    std::optional<asked_section> const at = section_of(asked_, asked_.blend_range.interpolate(share));
    std::optional<blend_place> const place = at ? place_of(asked_, *at) : std::nullopt;
    if (!place) return false;
    blend_trial const trial(request_, changed_, asked_, *at, *place);
    return trial.is_in_place() || trial.is_made_elsewhere();
  };
  auto const meets_this = [&](asked_blend const& other) { return &other != &asked_ && meet_at_an_end(asked_, other); };
  // The cheap conditions come first, and the further trials run only if they hold. Any neighbour
  // in the request that meets this one at an end rules the answer out, since it could have cut the
  // blend back here.
  return asked_.kind == asked_blend::shape::round && !asked_.varies() && !is_made_elsewhere() &&
         std::ranges::none_of(request_, meets_this) &&
         std::ranges::any_of(std::array{0.02, 0.1, 0.2, 0.3}, is_made_at) &&
         std::ranges::any_of(std::array{0.98, 0.9, 0.8, 0.7}, is_made_at);
}

bool blend_trial::is_passed_over() const {
  // Looks for another blend of the same kind and left size whose end point is this one's and whose
  // direction there is parallel. Either end of the other may be the one that fits, as edges need
  // not run the same way.
  auto const goes_on_at = [&](blend_end end) {
    std::optional<asked_section> const own = section_of(asked_, asked_.end_param(end));
    return own && std::ranges::any_of(request_, [&](asked_blend const& other) {
             if (&other == &asked_ || other.kind != asked_.kind || other.sizes.left != asked_.sizes.left) return false;
             return std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end its_end) {
               std::optional<asked_section> const there = section_of(other, other.end_param(its_end));
               return there && same_point(there->root, own->root) && biparallel(there->along, own->along, QELresnor);
             });
           });
  };
  // Filled in by is_made_at as a side effect, so it may only be read after the trials below have
  // run.
  bool is_left_anywhere = false;
  auto const is_made_at = [&](double share) {
    std::optional<asked_section> const at = section_of(asked_, asked_.blend_range.interpolate(share));
    std::optional<blend_place> const place = at ? place_of(asked_, *at) : std::nullopt;
    if (!place) return false;
    // Where a convex edge was left alone, the material that the blend would have taken is still
    // there, so the middle is inside. At a concave edge nothing was filled in, and the middle is
    // outside.
    point_containment const left = is_convex(asked_) ? point_inside : point_outside;
    is_left_anywhere = is_left_anywhere || point_in_body(place->middle, asked_.body) == left;
    return blend_trial(request_, changed_, asked_, *at, *place).is_in_place();
  };
  // The order matters: none_of has to go through the shares before is_left_anywhere is read. If
  // one of them is in place, the answer is false whatever the flag says.
  return !is_ring() && !asked_.varies() && goes_on_at(at_start) && goes_on_at(at_end) &&
         std::ranges::none_of(std::array{0.1, 0.3, 0.5, 0.7, 0.9}, is_made_at) && is_left_anywhere;
}

bool blend_trial::is_missing_from_a_joint() const {
  if (is_ring() || asked_.varies()) return false;
  auto const place_at = [](asked_blend const& blend, blend_end end, double share) {
    std::optional<asked_section> const at =
        section_of(blend, blend.blend_range.interpolate(end == at_start ? share : 1.0 - share));
    return at ? place_of(blend, *at) : std::nullopt;
  };
  auto const is_there = [&](QELposition const& point) { return is_on_body(asked_.body, point, tolerance()); };
  // Where a hole has taken the place, it has taken a contact, too.
  auto const is_left_at = [&](blend_end end, double share) {
    // The edge counts as untouched only if both contacts are still on the body while the middle is
    // buried in it, or clear of it at a concave edge.
    std::optional<blend_place> const place = place_at(asked_, end, share);
    return place && !is_there(place->middle) && is_there(place->contacts.left) && is_there(place->contacts.right) &&
           point_in_body(place->middle, asked_.body) == (is_convex(asked_) ? point_inside : point_outside);
  };
  auto const is_left_beside = [&](asked_blend const& other, blend_end end, blend_end its_end) {
    std::optional<asked_section> const own = section_of(asked_, asked_.end_param(end));
    std::optional<asked_section> const there = section_of(other, other.end_param(its_end));
    if (!own || !there || !same_point(own->root, there->root)) return false;
    // For unit directions the length of the cross product is the sine of the angle between them,
    // whichever way the edges run. Below QELresnor the joint is smooth, and above res_near_tangent
    // it is a real corner; only the narrow band between is meant here.
    double const turn = cross(own->along, there->along).len();
    if (turn < QELresnor || turn > res_near_tangent.value()) return false;
    // The neighbour is tried just inside its end, at 0.02 of its range, to see that it really gets
    // as far as the joint.
    std::optional<blend_place> const last = place_at(other, its_end, 0.02);
    return last && is_there(last->middle) &&
           std::ranges::all_of(std::array{0.1, 0.2, 0.35, 0.5}, [&](double share) { return is_left_at(end, share); });
  };
  return std::ranges::any_of(request_, [&](asked_blend const& other) {
    return &other != &asked_ && other.kind == asked_.kind && !other.varies() && meet_at_an_end(asked_, other) &&
           std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
             return is_left_beside(other, end, at_start) || is_left_beside(other, end, at_end);
           });
  });
}

bool blend_trial::has_lost_its_face_to_another() const {
  return std::ranges::any_of(request_, [&](asked_blend const& other) { return has_lost_its_face_to(other); });
}

bool blend_trial::has_lost_its_wall() const {
  // This works only while the option is on. As is_excused asks it first, a true answer here
  // overrules every excuse.
  return chamfers_need_their_own_wall() && std::ranges::any_of(request_, [&](asked_blend const& other) {
           std::optional<asked_section> const there = section_of_other(other);
           return there && is_convex(other) != is_convex(asked_) && biparallel(there->along, at_.along, QELresnor) &&
                  has_lost_its_face_to(other);
         });
}

bool blend_trial::has_lost_its_face_to(asked_blend const& other) const {
  if (!is_chamfer(asked_)) return false;
  // Two that meet at an end are left out, as their contacts come together at the corner anyway.
  if (&other == &asked_ || other.kind != asked_.kind || meet_at_an_end(asked_, other)) return false;
  // The edges may have their shared face on different sides, so all pairings are tried. Those
  // without a common support drop out at once in overlaps.
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    return overlaps(other, side, left_side) || overlaps(other, side, right_side);
  });
}

bool blend_trial::is_covered_by_another() const {
  return std::ranges::any_of(
      request_, [&](asked_blend const& other) { return covers_this(other) && !is_over(other) && may_excuse(other); });
}

bool blend_trial::may_excuse(asked_blend const& other) const {
  // Within one convexity the other needs no trial of its own. One of the other convexity has to be
  // found on the body at one share at least, or it can't account for anything missing here.
  if (is_convex(other) == is_convex(asked_)) return true;
  return std::ranges::any_of(std::array{0.5, 0.1, 0.9}, [&](double share) {
    std::optional<asked_section> const at = section_of(other, other.blend_range.interpolate(share));
    std::optional<blend_place> const place = at ? place_of(other, *at) : std::nullopt;
    if (!place) return false;
    blend_trial const trial(request_, changed_, other, *at, *place);
    return trial.is_in_place() || trial.is_made_elsewhere();
  });
}

bool blend_trial::is_past_a_crossing() const {
  return std::ranges::any_of(request_, [&](asked_blend const& other) {
    if (&other == &asked_ || !meet_at_an_end(asked_, other)) return false;
    auto const overlaps_on = [&](blend_side side) {
      return overlaps(other, side, left_side) || overlaps(other, side, right_side);
    };
    return (overlaps_on(left_side) || overlaps_on(right_side)) && may_excuse(other);
  });
}

bool blend_trial::is_beyond_an_end() const {
  constexpr int places = 16;
  auto const is_taken_by = [&](asked_blend const& other, QELposition const& point) {
    if (&other == &asked_ || other.body != asked_.body || !is_chamfer(other)) return false;
    std::optional<asked_section> const there = section_beside(other, point);
    if (!there) return false;
    if (is_convex(other) == is_convex(asked_)) return covers(other, *there, point);
    // One of the other convexity counts only if it meets this one at an end. Its plane is then
    // taken as carried on without limit: a point is taken if it lies on the same side as the root,
    // so that both distances have one sign. A point in the plane itself gives 0 and is not taken.
    std::optional<blend_place> const place = meet_at_an_end(asked_, other) ? place_of(other, *there) : std::nullopt;
    return place && dot(point - place->middle, place->normal) * dot(there->root - place->middle, place->normal) > 0.0;
  };
  // Another one that is just as wide as their wall ends on this edge, and the wall is gone.
  auto const comes_to_this_edge = [&](asked_blend const& other) {
    std::optional<asked_section> const there =
        &other != &asked_ && is_chamfer(other) ? section_beside(other, at_.root) : std::nullopt;
    std::optional<blend_place> const place = there ? place_of(other, *there) : std::nullopt;
    return place && (same_point(place->contacts.left, at_.root) || same_point(place->contacts.right, at_.root));
  };
  if (!is_chamfer(asked_) || std::ranges::any_of(request_, comes_to_this_edge)) return false;
  // Two that reach past each other's edge share the section.
  bool const is_used_up = std::ranges::any_of(request_, [&](asked_blend const& other) {
    return is_convex(other) == is_convex(asked_) && covers_this(other) && !is_over(other);
  });
  // New faces explain nothing once the section is used up, so each point must then be taken by
  // another chamfer.
  auto const is_there = [&](QELposition const& point) {
    return !is_used_up && changed_.any_near(point, tolerance(), [&](FACE const* face) {
      return is_new(face) && lies_in_place(face) && point_in_face(point, face) != point_outside_face;
    });
  };
  for (int i = 0; i < places; ++i) {
    // The points are the middles of 16 equal steps, from 1/32 to 31/32 of the way, so the contacts
    // themselves are not tested. One point that is neither taken nor on a new face is enough to
    // refuse.
    QELposition const point = interpolate((i + 0.5) / places, place_.contacts.left, place_.contacts.right);
    if (std::ranges::none_of(request_, [&](asked_blend const& other) { return is_taken_by(other, point); }) &&
        !is_there(point))
      return false;
  }
  return true;
}

bool blend_trial::is_made_somewhere() const {
  // Two shares near the ends are enough here, and only a blend in its own place counts, not one
  // made elsewhere.
  return std::ranges::any_of(std::array{0.1, 0.9}, [&](double share) {
    std::optional<asked_section> const at = section_of(asked_, asked_.blend_range.interpolate(share));
    std::optional<blend_place> const place = at ? place_of(asked_, *at) : std::nullopt;
    return place && blend_trial(request_, changed_, asked_, *at, *place).is_in_place();
  });
}

bool blend_trial::overlaps(asked_blend const& other, blend_side side, blend_side its_side) const {
  // Without a common support the contacts lie on different faces, and comparing their distances
  // would mean nothing.
  if (asked_.supports[side] != other.supports[its_side]) return false;
  QELposition const& contact = place_.contacts[side];
  // At an obtuse corner the wider of the two may go on far beyond its own edge. But it leaves a part of the other.
  double const t = other.path->equation().foot_param(contact, other.edge_range.mid_pt());
  // If this blend is made nowhere, the other is held to the nearest end of its own edge instead of
  // being carried on.
  bool const goes_on = !(other.edge_range >> t) && is_made_somewhere();
  std::optional<asked_section> const there = section_of(other, goes_on ? t : other.edge_range.clamp(t));
  std::optional<blend_place> const place = there ? place_of(other, *there) : std::nullopt;
  // Both distances are taken from the other's edge. On a wall 6 wide, with this one 3 wide and the
  // other 4, the contact here is 3 from that edge and the other's is 4, so they overlap. On a wall
  // 7 wide both are 4, and merely touching is no overlap.
  return place && distance(contact, there->root) < distance(place->contacts[its_side], there->root);
}

}  // namespace qel
