// Runs one scenario in this process, through the exported operations and under the standing checks.
#pragma once

#include <memory>
#include <string>

#include "kernel/base/transf.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/support/scenario.hpp"

namespace qel {

class BODY;

namespace scenarios {

// What happened, whatever was expected.
enum class status { ok, error, invalid, unbuilt, crash, timeout };

struct report {
  status what = status::ok;
  bool measured = false;  // Whether there was a sound final body to take the figures from.
  double volume = 0;      // The figures are those of the scenario, wherever it was placed.
  double area = 0;
  int faces = 0;
  double seconds = 0;     // Inside the blend operations alone.
  std::string error;      // The code of the last operation that failed.
  std::string complaint;  // Why the scenario does not pass; empty when it does.
};

struct run_settings {
  int repeat = 1;
  std::string drawing_folder;
  double accuracy = mass_property_accuracy;  // Of volumes and areas.
  QELtransf placement = {};                  // The transform of each body; see placement.hpp.
};

report run(scenario const& script, run_settings const& settings = {});

class scenario_run;

// A scenario that is made up as it goes, under the same checks.
class live_scenario {
 public:
  explicit live_scenario(double accuracy = mass_property_accuracy, QELtransf const& placement = {});
  ~live_scenario();

  // Of these statements alone, without figures. A body that came out invalid ends the scenario.
  report carry_out(std::string const& statements);
  BODY* body() const;
  // The figures and checks of the final body.
  report finish();

 private:
  scenario const unwritten_;
  std::unique_ptr<scenario_run> run_;
};

}  // namespace scenarios

}  // namespace qel
