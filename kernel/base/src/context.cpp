/*
 * Counts the starts and stops of seven parts of the library, and lists component data objects in
 * the shared registry for as long as they live. Each initialize function adds one to its own
 * counter and the matching terminate function takes one off, so the pairs may nest. The counters
 * do not affect one another.
 */
#include "kernel/base/context.hpp"

#include "kernel/base/src/registry.hpp"

namespace qel {

namespace {

class start_count {
 public:
  bool start() {
    ++starts_;
    return true;
  }
  bool stop() {
    // A stop without a start fails and leaves the count at zero: start, stop, stop gives true,
    // true, false.
    if (starts_ == 0) return false;
    --starts_;
    return true;
  }

 private:
  int starts_ = 0;
};

start_count kernel, spline, intersectors, constructors, euler_ops, booleans, offsetting;

}  // namespace

qel_component_data::qel_component_data(char const* name, switch_function initialize, switch_function terminate)
    : name_(name), initialize_(initialize), terminate_(terminate) {
  registry<qel_component_data>().push_back(this);
}

qel_component_data::~qel_component_data() { std::erase(registry<qel_component_data>(), this); }

bool initialize_kernel() { return kernel.start(); }
bool terminate_kernel() { return kernel.stop(); }
bool initialize_spline() { return spline.start(); }
bool terminate_spline() { return spline.stop(); }
bool initialize_intersectors() { return intersectors.start(); }
bool terminate_intersectors() { return intersectors.stop(); }
bool initialize_constructors() { return constructors.start(); }
bool terminate_constructors() { return constructors.stop(); }
bool initialize_euler_ops() { return euler_ops.start(); }
bool terminate_euler_ops() { return euler_ops.stop(); }
bool initialize_booleans() { return booleans.start(); }
bool terminate_booleans() { return booleans.stop(); }
bool initialize_offsetting() { return offsetting.start(); }
bool terminate_offsetting() { return offsetting.stop(); }

}  // namespace qel
