// Whether a blend that was asked for is there, at one place along its edge.
#pragma once

#include <optional>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"
#include "blnd/blend_stage4/src/changed_parts.hpp"
#include "blnd/blend_stage4/src/seen_faces.hpp"

namespace qel {

// The arguments must outlive it.
class place_trial {
 public:
  place_trial(std::vector<asked_blend> const& request, changed_faces const& changed, asked_blend const& asked,
              asked_section const& at, blend_place const& place)
      : request_(request), changed_(changed), asked_(asked), at_(at), place_(place) {}

  // Whether a face lies just where the blend must be that has room on both supports.
  bool is_in_place() const;
  // The same for a chamfer whose middle does not run with its edge, as its sides twist about each other on curved
  // faces.
  bool is_twisted_into_place() const;
  // Whether caps have given the face in place more corners than a blend has by itself. It may have been cut off there.
  bool is_notched() const;
  // Whether the path of its ball bends so tightly that the ball comes farther there from beside it, and leaves a crease
  // between the contacts.
  bool is_creased() const;
  // Whether a concave chamfer has left its support over a border beyond which the body slopes down, as at the foot of a
  // boss near a chamfered rim. That slope, carried on up, has cut it off there.
  bool is_cut_off_by_a_slope() const;

 protected:
  bool is_ring() const { return asked_.end_points.start == asked_.end_points.end; }
  bool lies_in_place(FACE const* face) const;
  double tolerance() const;
  // Whether a ball would rest on what is left of the two supports.
  bool has_room() const;
  // Where a face is too narrow for the blend. The nearest face that is seen is most often it.
  bool is_made_elsewhere() const;
  // By less than a share of what the blend takes there.
  bool is_left_under_a_cap(double depth) const;
  // Whether the round is there, but its ball has come to rest on something else before it got to the middle of the
  // section, as on the edge beyond a corner that bends away.
  bool has_rolled_on() const;
  // The patch at a corner of edges of both convexities may reach past the middle of a short one.
  bool is_under_a_patch() const;
  // Each is too wide for the other's edge to be left, so they meet in a ridge, or at an edge that the first has left.
  // One of the other convexity rests on this one instead.
  bool crosses_another() const;
  bool covers_this(asked_blend const& other) const;
  bool is_over(asked_blend const& other) const;
  std::optional<asked_section> section_of_other(asked_blend const& other) const;

  std::vector<asked_blend> const& request_;
  changed_faces const& changed_;
  asked_blend const& asked_;
  asked_section const& at_;
  blend_place const& place_;

 private:
  bool is_in(blend_place const& place) const;
  // Whether a face passes between the places of the smallest ball and of the largest.
  bool is_between_bounds() const;
  bool is_wide_round(FACE const* face, QELposition const& point, bool nearest) const;
  // A round just where it was to be, but not the nearest face, has a part of the body in front of it.
  bool is_ball_asked_for(rolled_ball const& ball) const;
  bool is_under_the_next_wall(double depth) const;
  bool is_wide_chamfer(FACE const* face, QELposition const& point) const;
  // The next wall, carried on under the edge, may have cut it off before it got to the middle of its section.
  bool is_chamfer_below_a_wall(FACE const* face, QELposition const& point) const;
  // A chamfer keeps its sizes exactly only where they mean the same all along. The faces may also stand square at the
  // edge and bend away below it, more at one end than at the other.
  bool has_varying_section() const;
};

}  // namespace qel
