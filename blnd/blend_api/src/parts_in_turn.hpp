// Making blends part by part, each on what the earlier ones have left.
//
// A part that fails is made before the others, and then after them.
#pragma once

#include <functional>
#include <vector>

#include "blnd/blend_api/src/joined_parts.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;
class retry_allowance;

// Makes some blends together, or raises.
using blend_fixer = std::function<void(ENTITY_LIST const&)>;

// An earlier blend may have left nothing to do along a later one's edges. As a ball that rests on the far edge of a
// taper, and is as high as that, it touches the wall beyond, too. Gives whether that is so of all edges of the network,
// and takes their marks off then.
bool unmark_smooth_edges(ENTITY_LIST const& network);

// The joined parts, as `has_separate_parts` has them.
run_record fix_parts_in_turn(ENTITY_LIST const& entities, retry_allowance const& allowance, blend_fixer const& fix);
// The same, but that nothing is parted that has a vertex in common, stops or not.
run_record fix_apart(ENTITY_LIST const& entities, retry_allowance const& allowance, blend_fixer const& fix);
// Makes each part on a copy of the body, where no other has moved the wall at which it ends. Raises unless all are
// concave, on a solid.
void fix_parts_on_copies(BODY* body, ENTITY_LIST const& entities,
                         std::function<void(BODY*, ENTITY_LIST const&)> const& fix);

// A blend may miss a mitre since it has rolled on to another face. Then each smooth sequence can be made by itself.
bool can_be_divided_at_mitres(ENTITY_LIST const& network, run_record const& failed);
// So it is where the ball is too big for a face, as in front of an older round, and rests on the far edge of that. But
// where both convexities meet, another order would make another body.
bool can_be_divided_beside_narrow_faces(ENTITY_LIST const& network, run_record const& failed);
// Or it may have no cap where its chain ends, as the fillet of an upright edge below a chamfer does. One ball that
// rolls along the whole chain may find one, but only a chain by itself gets such a ball.
bool has_chain_for_one_ball(ENTITY_LIST const& network, run_record const& failed);
run_record fix_sequences_in_turn(ENTITY_LIST const& network, retry_allowance const& allowance, blend_fixer const& fix);

struct progress {
  ENTITY* latest = nullptr;   // One of the part that came last.
  bool has_no_place = false;  // Another blend lies where it would have to rest.
  bool moved_corner = false;  // An earlier one has left a piece of edge beyond the end of a later one's.
};

void fix_in_parts(ENTITY_LIST const& entities, part_finder find_part, blend_fixer const& fix_part, progress& at,
                  bool follow_corners = false);

// A part that fails is made before the others, and then after them.
class order_of_parts {
 public:
  order_of_parts(ENTITY_LIST const& entities, part_finder find_part) : order_(entities), find_part_(find_part) {}

  // The moves may lead back to an order that has failed. It is not run again, nor does it count as spent again: of two
  // parts, one order would come up three times, and use up what the other ways need.
  run_record run(progress& made, std::function<run_record(ENTITY_LIST const&)> const& fix_in_order);
  void forget_failures() { failures_.clear(); }

  // False when it has failed in both places. Given `apart`, also when it lies so far from all others that it would fail
  // in any. That gets the part then.
  bool move(ENTITY* failed, ENTITY_LIST* apart = nullptr);

 private:
  struct failure {
    ENTITY_LIST order;
    progress made;
    run_record run;
  };

  ENTITY_LIST order_, tried_first_, tried_last_;
  part_finder find_part_;
  std::vector<failure> failures_;
};

}  // namespace qel
