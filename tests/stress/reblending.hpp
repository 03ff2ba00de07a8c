// Re-blending the results of stress cases.
#pragma once

#include <optional>
#include <string>

#include "tests/stress/cases.hpp"

namespace qel {

namespace stress {

struct reblend_case {
  std::string script;  // the blended body, its rounds made inexact and mended again, with the volume expected
  // Whether the rounds are moved. Those that end at vertex patches or beside chamfers are not.
  bool moved = false;
};

// Nothing when the case made no rounds.
std::optional<reblend_case> reblend_case_of(stress_case const& blended);

}  // namespace stress

}  // namespace qel
