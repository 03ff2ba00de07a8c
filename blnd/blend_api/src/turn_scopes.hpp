// What holds while blends are made one after the other.
#pragma once

#include <cstdint>
#include <limits>

#include "kernel/base/counted_scope.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;
class FACE;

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

// While a call has other ways left than to make crowded patches apart.
class crowded_patches_come_last : public counted_scope<crowded_patches_come_last> {};
// While they may be made so, after all else has failed.
class crowded_patches_apart : public counted_scope<crowded_patches_apart> {
 public:
  static bool may_be_made() {
    if (!any()) ++times_put_off_;
    return any();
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

}  // namespace qel
