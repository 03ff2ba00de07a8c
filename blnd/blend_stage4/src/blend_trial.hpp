// One place along an edge whose blend was asked for, held against the result.
#pragma once

#include "blnd/blend_stage4/src/place_trial.hpp"

namespace qel {

// The arguments must outlive it.
class blend_trial : public place_trial {
 public:
  using place_trial::place_trial;

  // Whether it may look otherwise there: near an end, where a support is too narrow, or under another blend.
  bool is_excused() const {
    if (has_lost_its_wall()) return false;
    return (is_near_an_end() && !crosses_another() && !is_left_under_a_cap(0.1) && !has_come_apart() &&
            !is_passed_over()) ||
           (!has_room() && is_made_elsewhere() && !has_lost_its_face_to_another()) || is_covered_by_another() ||
           is_past_a_crossing() || is_beyond_an_end() || is_under_a_patch() || has_rolled_on();
  }
  // Whether there is nothing of it beside an almost tangent joint, where the blend on the other side has come to its
  // end. What cuts this one back would have taken the end of that, too.
  bool is_missing_from_a_joint() const;
  // Whether it is gone since a neighbour that has no stop has run on from that end.
  bool is_run_over_from(blend_end end) const;

 private:
  bool is_run_over_by(asked_blend const& other, QELposition const& vertex) const;
  // Caps, mitres and patches may have cut the blend back there.
  bool is_near_an_end() const;
  // Whether the blend is there on both sides of the section. What ends it would cut it back from one side only, so that
  // something older has come through it here, as the chamfer at the foot of a boss, carried on down to the other
  // support. Short edges between two blended ones may have their patches there.
  bool has_come_apart() const;
  // Whether equal blends go on smoothly at both ends, and have left the whole edge between them out, to meet in a ridge
  // instead. A cap would have left a part of this blend, and a hole nothing of the body there.
  bool is_passed_over() const;
  // Two chamfers along one face have no room side by side. The second may not rest on the first instead, as it could
  // where that has just used up their face.
  bool has_lost_its_face_to_another() const;
  // A chamfer along the top of a wall and one along its foot meet in no ridge.
  bool has_lost_its_wall() const;
  bool has_lost_its_face_to(asked_blend const& other) const;
  bool is_covered_by_another() const;
  // Blends of one convexity may have taken the walls of the other, which are then not made at all.
  bool may_excuse(asked_blend const& other) const;
  // Blends that meet at a vertex end where they have no more room beside each other, and what joins them lies there.
  bool is_past_a_crossing() const;
  // Whether a chamfer is gone there since one of the other convexity at its end leans over it, and is carried on
  // through it, and others of its own convexity have taken the rest of the section, as where those of a wall's end meet
  // in a ridge.
  bool is_beyond_an_end() const;
  bool is_made_somewhere() const;
  bool overlaps(asked_blend const& other, blend_side side, blend_side its_side) const;
};

}  // namespace qel
