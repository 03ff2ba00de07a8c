// Many operations of all kinds on one body, each on the result of the last.
#pragma once

#include <string>

#include "tests/runner/isolation.hpp"
#include "tests/stress/cases.hpp"

namespace qel {

namespace stress {

struct history_settings {
  std::uint64_t seed = 0;
  int count = 0;
  double wild_share = 0.15;
  double least_rate = 0;
  std::string failures_file;
  scenarios::isolation_settings limits;
};

// Makes them, prints the rates and causes of failure, and answers whether all were sound and enough succeeded.
bool run_histories(history_settings const& asked);

}  // namespace stress

}  // namespace qel
