// Runs one scenario in this process, through the exported operations and under the standing checks.
#pragma once

#include <string>

#include "tests/support/scenario.hpp"

namespace qel {

namespace scenarios {

// What happened, whatever was expected.
enum class status { ok, error, invalid, unbuilt, crash, timeout };

struct report {
  status what = status::ok;
  bool measured = false;  // Whether there was a sound final body to take the figures from.
  double volume = 0;
  double area = 0;
  int faces = 0;
  double seconds = 0;     // Inside the blend operations alone.
  std::string error;      // The code of the last operation that failed.
  std::string complaint;  // Why the scenario does not pass; empty when it does.
};

struct run_settings {
  int repeat = 1;
  std::string drawing_folder;
};

report run(scenario const& script, run_settings const& settings = {});

}  // namespace scenarios

}  // namespace qel
