// Components, and the working state they keep between calls.
#pragma once

namespace qel {

// Base of a component's context object.
class context_callbacks {
 public:
  virtual ~context_callbacks() = default;
  // Releases what the context holds and returns it to its first state.
  virtual void clear() = 0;
  // The same, but forgets what it holds without destroying it.
  virtual void clear_no_dtors() = 0;
  virtual void print_access() = 0;
};

// A static object by which a component can be started and stopped by name.
class qel_component_data {
 public:
  using switch_function = bool (*)();

  qel_component_data(char const* name, switch_function initialize, switch_function terminate);
  qel_component_data(qel_component_data const&) = delete;
  qel_component_data& operator=(qel_component_data const&) = delete;
  ~qel_component_data();

  char const* name() const { return name_; }
  bool initialize() const { return initialize_(); }
  bool terminate() const { return terminate_(); }

 private:
  char const* name_;
  switch_function initialize_;
  switch_function terminate_;
};

// The kernel's components need no setting up, so these only count. Stopping one that is not running answers false.
bool initialize_kernel();
bool terminate_kernel();
bool initialize_spline();
bool terminate_spline();
bool initialize_intersectors();
bool terminate_intersectors();
bool initialize_constructors();
bool terminate_constructors();
bool initialize_euler_ops();
bool terminate_euler_ops();
bool initialize_booleans();
bool terminate_booleans();
bool initialize_offsetting();
bool terminate_offsetting();

}  // namespace qel
