// Counting successes and grouping failures.
#pragma once

#include <regex>
#include <string>

namespace qel {

namespace stress {

// A complaint without its figures, so that like ones fall together.
inline std::string gist_of(std::string const& complaint) {
  static std::regex const figures(R"(^line \d+: | \(and \d+ more\)|-?\d[\d.]*(e[-+]\d+)? ?)");
  return std::regex_replace(complaint, figures, "");
}

struct score {
  int made = 0;
  int tried = 0;
  double rate() const { return tried ? 100.0 * made / tried : 100.0; }
};

}  // namespace stress

}  // namespace qel
