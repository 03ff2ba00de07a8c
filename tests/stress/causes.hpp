// Counting successes and grouping failures.
#pragma once

#include <optional>
#include <regex>
#include <string>

#include "tests/runner/execution.hpp"

namespace qel {

namespace stress {

// A complaint without its figures, so that like ones fall together.
inline std::string gist_of(std::string const& complaint) {
  static std::regex const figures(R"(^line \d+: | \(and \d+ more\)|-?\d[\d.]*(e[-+]\d+)? ?)");
  return std::regex_replace(complaint, figures, "");
}

struct finding {
  std::string cause;  // empty when all is well
  bool unsound = false;
  bool of_unmoved = false;
};

// A crash, a hang, or a body that fails the standing checks.
inline std::optional<finding> fault_in(scenarios::report const& result, bool of_unmoved = false) {
  using scenarios::status;
  if (result.what == status::ok || result.what == status::error) return std::nullopt;
  constexpr char const* names[] = {"ok", "error", "invalid", "unbuilt", "crash", "timeout"};
  return finding{names[static_cast<int>(result.what)] + (", " + gist_of(result.complaint)), true, of_unmoved};
}

struct score {
  int made = 0;
  int tried = 0;
  double rate() const { return tried ? 100.0 * made / tried : 100.0; }
};

}  // namespace stress

}  // namespace qel
