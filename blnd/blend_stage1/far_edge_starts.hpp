// On which far edge the ball of a chain sets out, where that turns a corner between several such edges.
//
// A ball that is too wide for the corner leaves it out, and would run on past the next edge. Setting out on each of
// them in turn, on a body of its own, it makes the stretch beside that edge rightly every time.
#pragma once

#include <algorithm>
#include <cstddef>
#include <optional>
#include <utility>

#include "kernel/base/counted_scope.hpp"

namespace qel {

class far_edge_start {
 public:
  // While it lives, chains begin on this one of their far edges, or the last.
  explicit far_edge_start(std::size_t which) : outer_(std::exchange(current_, which)) {}
  far_edge_start(far_edge_start const&) = delete;
  far_edge_start& operator=(far_edge_start const&) = delete;
  ~far_edge_start() { current_ = outer_; }

  static std::optional<std::size_t> current() { return current_; }

  // The far edges of a chain whose ball has missed one.
  static void note_missed(std::size_t count) { missed_ = std::max(missed_, count); }
  // The most of them since this was asked last.
  static std::size_t most_missed() { return std::exchange(missed_, 0); }

 private:
  static inline std::optional<std::size_t> current_;
  static inline std::size_t missed_ = 0;

  std::optional<std::size_t> outer_;
};

// While one lives, a ball that serves a lone arc must come to all far edges beside that, too.
class arcs_on_far_edges : public counted_scope<arcs_on_far_edges> {
 public:
  static void note_missed() { missed_ = true; }
  // Since this was asked last.
  static bool any_missed() { return std::exchange(missed_, false); }

 private:
  static inline bool missed_ = false;
};

}  // namespace qel
