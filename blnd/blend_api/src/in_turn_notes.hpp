// What is known of a run that makes one network after the other.
#pragma once

#include "kernel/model/entity_list.hpp"

namespace qel {

struct in_turn_notes {
  bool networks_may_be_used_up = false;
  bool edges_may_be_replaced = false;    // By those that an earlier network leaves in their place.
  bool corners_may_be_replaced = false;  // Also where more than two of the blends meet.
  bool end_walls_may_go = false;
  bool networks_keep_their_order = false;   // Else the body says which comes after the first.
  ENTITY_LIST come_first = {};              // Of the head of the list; their networks keep its order even then.
  bool parted_networks_have_order = false;  // Those, too, wait for others if equal ones did.
  bool has_parted_network_waited = false;
  bool several_networks = false;
  bool more_than_two_networks = false;
  bool are_rounds = false;
  bool has_used_up_a_network = false;
  bool has_used_up_a_land = false;    // On which a later blend was to rest.
  bool has_broken_a_network = false;  // Or used it up.
  ENTITY_LIST taken_end_walls = {};   // In which a later one was to end.
  ENTITY_LIST under_way = {};         // The network that is being made.
  ENTITY_LIST begun_last = {};        // What was listed of it, or of the last one, if others have broken that.
};

}  // namespace qel
