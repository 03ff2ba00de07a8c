// Blends that fail at the caller's resolution, and may be made at another.
//
// Where a blend has only just passed something, a finer resolution tells the two apart, and what it gives is as exact
// as any other blend. A coarser one takes them for one, and leaves out what lies between. So that comes last.
#pragma once

#include "blnd/blend_fix/ways.hpp"
#include "kernel/base/counted_scope.hpp"
#include "kernel/base/fine_resolution.hpp"
#include "kernel/model/api_frame.hpp"

namespace qel {

class ENTITY_LIST;

bool finer_resolution_may_help(failed_runs const& tried, ENTITY_LIST const& bodies);
// Once, with no other way to make what is in it. What it gives has to be valid at the caller's resolution.
run_record run_at_resolution(double finer, ENTITY_LIST const& bodies, api_step step);

// While it lives, no blend is made at a coarser resolution, since there may yet be an exact way.
class exact_fixes : public counted_scope<exact_fixes> {
 public:
  // Asked where a coarser resolution may help.
  static bool hold_back(failed_runs const& tried);
  // How often that was so.
  static long held_back() { return held_back_; }
  static void hold_back_again(long times) { held_back_ += times; }

 private:
  static inline long held_back_ = 0;
};

}  // namespace qel
