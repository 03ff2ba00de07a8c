// Runs scenarios each in a process of its own, so that a crash or a hang is one result among the others.
#pragma once

#include <cstdio>
#include <functional>
#include <vector>

#include "tests/runner/execution.hpp"

namespace qel {

namespace scenarios {

struct isolation_settings {
  double timeout_seconds = 60;
  int jobs = 1;
  // Quicker for many small scenarios. Those of a process that comes to a bad end are run again, one by one.
  bool share_processes = false;
};

// The reports arrive in the order of the scenarios.
void run_isolated(std::vector<scenario> const& scripts, run_settings const& settings, isolation_settings const& limits,
                  std::function<void(scenario const&, report const&)> const& on_report);

// Does each piece of work in a process of its own. `on_end` gets what it wrote, however it ended, and what was wrong
// with its end, if anything. They end in any order.
void work_isolated(
    int count, int jobs, std::function<void(int index, std::FILE* out)> const& work,
    std::function<void(int index, std::string const& written, std::string const& bad_end)> const& on_end);

// Ends this process when it has worked for so long. Counts processor time, or a busy machine would turn slow work into
// hangs.
void set_alarm(double seconds);

}  // namespace scenarios

}  // namespace qel
