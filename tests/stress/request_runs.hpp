// Runs random requests that give each edge a blend of its own, and looks at what comes out from outside: whether it is
// what was asked for, and the same in another order and at another place.
#pragma once

#include <string>

#include "tests/runner/isolation.hpp"

namespace qel {

namespace stress {

struct request_run_settings {
  std::uint64_t seed = 0;
  int count = 0;
  std::string families;  // All of them if it is empty.
  double least_rate = 0;
  std::string failures_file;
  scenarios::isolation_settings limits;
};

// Prints the rates and causes of failure, and answers whether all were sound and enough of those that fit succeeded.
bool run_edge_requests(request_run_settings const& asked);

}  // namespace stress

}  // namespace qel
