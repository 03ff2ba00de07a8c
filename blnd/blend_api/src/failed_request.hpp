// A request that has failed as a whole, and is to be made network by network.
#pragma once

#include <functional>

#include "blnd/blend_util_init/run_record.hpp"
#include "kernel/model/api_frame.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;
class retry_allowance;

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

}  // namespace qel
