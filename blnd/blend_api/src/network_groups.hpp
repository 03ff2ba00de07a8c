// Which networks of blends are made first, where convex and concave ones meet at several corners of a body.
//
// Each corner has an order of its own. Two groups may not do for all of them: then some networks go ahead, and the
// others are looked at anew.
#pragma once

#include "blnd/blend_api/src/halved_blends.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class corner_log;

class network_groups {
 public:
  // `corners` are those at which listed blends of both convexities meet.
  network_groups(ENTITY_LIST const& edges, ENTITY_LIST const& corners, bool is_first_pass);

  // Puts each edge into one of the groups. False when a network would belong to both.
  bool mark(corner_log& log);

  // Whether the base group is to be looked at anew, once the mix group is made.
  bool go_ahead() const { return go_ahead_; }
  // Whether rounds of one network are parted, or even made in halves.
  bool part_networks() const { return part_networks_; }
  halved_blends& halves() { return halves_; }

 private:
  ENTITY_LIST find_those_ahead(bool is_first_pass);
  bool mark_at(VERTEX* vertex, corner_log& log) const;
  // Null if any may be parted.
  ENTITY_LIST const* corners_to_part() const { return corners_stay_whole_ ? &all_corners_ : nullptr; }

  ENTITY_LIST const& edges_;
  ENTITY_LIST const all_corners_;
  ENTITY_LIST corners_;  // that are still to be settled
  bool corners_stay_whole_ = false;
  bool go_ahead_ = false, part_networks_ = false;
  halved_blends halves_;
};

// Raises if equal rounds at a corner are grouped so that they would leave another corner than a patch does, and that is
// not allowed.
void reject_changed_corners(ENTITY_LIST const& first);

}  // namespace qel
