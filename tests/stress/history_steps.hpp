// What may be done next to a body that has been through something already.
#pragma once

#include <optional>
#include <set>
#include <string>

#include "tests/stress/cases.hpp"

namespace qel {

namespace stress {

struct history_step {
  std::string kind;
  bool fits = true;  // Otherwise it only has to be sound.
  int growth = 0;    // 1 when it may only add to the body, -1 when it may only take away
  double volume_tolerance = 1e-7;
  decltype(blend_request::write) write;  // As in a request.
};

// What a history knows besides its body.
struct history_state {
  double scale = 1;
  bool extended = false;
  std::set<double> radii;  // Of the rounds made.
  bool has_variable = false;
};

// Nothing where the body has no room or no use for what came up.
std::optional<history_step> choose_step(BODY const* body, history_state const& state, double wild_share, dice& roll);

}  // namespace stress

}  // namespace qel
