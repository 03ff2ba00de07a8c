// One request after another at growing sizes, on parts that may have been blended before; see size_curve.hpp.
#pragma once

#include <cstdint>
#include <string>

#include "tests/runner/isolation.hpp"

namespace qel {

namespace stress {

struct size_settings {
  std::uint64_t seed = 0;
  int count = 0;
  std::string families;  // All of them if it is empty.
  std::string failures_file;
  scenarios::isolation_settings limits;
};

// Prints what was made and what breaks off or jumps, and answers whether nothing did.
bool run_sizes(size_settings const& asked);

}  // namespace stress

}  // namespace qel
