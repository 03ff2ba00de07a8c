// Making the blends of a request network by network, where they cannot be made together.
//
// Blends that run into each other can often be made where the first is a part of the body that the next one meets.
#pragma once

#include <cstdint>
#include <functional>
#include <limits>

#include "blnd/blend_util_init/run_record.hpp"
#include "kernel/base/counted_scope.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;
class FACE;
class retry_allowance;

// Makes some blends together, or raises.
using blend_fixer = std::function<void(ENTITY_LIST const&)>;

// Whether they are edges of which no more than two meet anywhere, so that there are mitres but no patches.
bool meet_in_pairs(ENTITY_LIST const& entities);

// A blend may miss a mitre since it has rolled on to another face. Then each smooth sequence can be made by itself.
bool can_be_divided_at_mitres(ENTITY_LIST const& network, run_record const& failed);
// So it is where the ball is too big for a face, as in front of an older round, and rests on the far edge of that. But
// where both convexities meet, another order would make another body.
bool can_be_divided_beside_narrow_faces(ENTITY_LIST const& network, run_record const& failed);
// Or it may have no cap where its chain ends, as the fillet of an upright edge below a chamfer does. One ball that
// rolls along the whole chain may find one, but only a chain by itself gets such a ball.
bool has_chain_for_one_ball(ENTITY_LIST const& network, run_record const& failed);
run_record fix_sequences_in_turn(ENTITY_LIST const& network, retry_allowance const& allowance, blend_fixer const& fix);

// While one lives, no sequence is made by itself. Each would take the place of the next, which then leaves less.
class sequences_stay_together : public counted_scope<sequences_stay_together> {};
// While the networks of a call are made one after the other. Where one of them leaves another no room, their order is
// to change before any of them is divided.
class networks_made_in_turn : public counted_scope<networks_made_in_turn> {};
// While the order of these is not the one asked for, since they could not be made in that.
class networks_in_another_order : public counted_scope<networks_in_another_order> {};
// While a call goes on to what is left to it when its networks could be made in neither order.
class networks_failed_in_both_orders : public counted_scope<networks_failed_in_both_orders> {};
// While a call has other ways left, in which its blends may yet find other ends than those below lower arms.
class ends_below_arms_come_last : public counted_scope<ends_below_arms_come_last> {};
// While it lets them end there after all.
class ends_below_arms : public counted_scope<ends_below_arms> {
 public:
  static bool may_be_made() {
    bool const may = any() || !ends_below_arms_come_last::any();
    if (!may) ++times_put_off_;
    return may;
  }
  static long times_put_off() { return times_put_off_; }

 private:
  static inline long times_put_off_ = 0;
};

// The bodies that were solid when a call began to make its networks one after the other. Each fix checks that they
// still are, where it has changed them. To ask that again for the next one would take a walk over the whole body.
class solids_blended_in_turn {
 public:
  explicit solids_blended_in_turn(ENTITY_LIST const& marked);
  solids_blended_in_turn(solids_blended_in_turn const&) = delete;
  solids_blended_in_turn& operator=(solids_blended_in_turn const&) = delete;
  ~solids_blended_in_turn() { innermost_ = outer_; }

  static bool contain(BODY const* body);

 private:
  static inline solids_blended_in_turn const* innermost_ = nullptr;
  solids_blended_in_turn const* outer_ = innermost_;
  ENTITY_LIST bodies_;
};

// Tells the faces that have come since some edges were marked, from then on.
class faces_made_in_turn {
 public:
  explicit faces_made_in_turn(ENTITY_LIST const& marked);
  faces_made_in_turn(faces_made_in_turn const&) = delete;
  faces_made_in_turn& operator=(faces_made_in_turn const&) = delete;
  ~faces_made_in_turn() { newest_mark_ = outer_; }

  static bool contain(FACE const* face);

 private:
  static inline std::uint64_t newest_mark_ = std::numeric_limits<std::uint64_t>::max();
  std::uint64_t outer_ = newest_mark_;
};

// A part is what meets at vertices, on common faces. Others may be so wide that they would cross on a face between
// them.
bool has_separate_parts(ENTITY_LIST const& entities);
bool has_crossing_parts(ENTITY_LIST const& entities);
// Whether two run along a land that is narrower than both, as that of an arm, whatever joins them elsewhere.
bool cross_side_by_side(ENTITY_LIST const& entities);
run_record fix_parts_in_turn(ENTITY_LIST const& entities, retry_allowance const& allowance, blend_fixer const& fix);
// Makes each part on a copy of the body, where no other has moved the wall at which it ends. Raises unless all are
// concave, on a solid.
void fix_parts_on_copies(BODY* body, ENTITY_LIST const& entities,
                         std::function<void(BODY*, ENTITY_LIST const&)> const& fix);

// The networks whose equal convex blends leave each other no room on a flat land between them, as those of a hole's rim
// and of the plate's edge beside it. They are to meet in ridges. None if they reach fillets, too, for it matters which
// of these comes first.
ENTITY_LIST crossing_on_lands(ENTITY_LIST const& entities);

// The same, but that nothing is parted that has a vertex in common, stops or not.
bool are_all_in_touch(ENTITY_LIST const& entities);
run_record fix_apart(ENTITY_LIST const& entities, retry_allowance const& allowance, blend_fixer const& fix);

// A request that has failed as a whole.
struct failed_request {
  BODY* body;
  ENTITY_LIST const& entities;  // In the order in which to make them.
  run_record const& as_asked;
  retry_allowance const& allowance;
  // Makes some of the blends together, or raises.
  std::function<void(BODY*, ENTITY_LIST const&)> fix;
  // The same, in whatever way a request for them alone would take.
  std::function<void(BODY*, ENTITY_LIST const&)> fix_in_any_way;
  // Runs a step that makes all of them, and undoes it if it fails or leaves anything to be desired.
  std::function<run_record(api_step)> attempt;
  // Gets a network that has failed, if that lies so far from all others that it would fail in any order.
  ENTITY_LIST* failed_apart = nullptr;
};

// Tries other orders after a failure. Where blends of one convexity use up the face between them, it has them meet in a
// ridge, and if that fails too, the outcome is BL_BLEND_TOO_BIG.
outcome fix_by_networks(failed_request const& request);

}  // namespace qel
