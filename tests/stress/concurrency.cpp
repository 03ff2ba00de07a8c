#include "tests/stress/concurrency.hpp"

#include <algorithm>
#include <limits>

namespace qel {

namespace stress {

namespace {

bool contains(std::string const& text, char const* words) { return text.find(words) != std::string::npos; }

// Where the line with the last operation begins: a fix, or one that fixes what it marks.
std::size_t last_operation(std::string const& text) {
  std::size_t found = 0;
  for (char const* verb : {"\n  round ", "\n  chamfer ", "\n  fix\n"}) {
    if (std::size_t const at = text.rfind(verb); at != std::string::npos) found = std::max(found, at + 1);
  }
  return found;
}

}  // namespace

bool make_concurrent(stress_case& made) {
  std::size_t const start = last_operation(made.placed);
  if (start == 0) return false;  // The body could not be made.
  std::size_t const end = made.placed.find('\n', start) + 1;
  std::string const before = made.placed.substr(0, start), after = made.placed.substr(end);
  std::string line = made.placed.substr(start, end - start);
  bool const marks_alone = contains(line, "  fix");
  // What it fixes was marked since the operation before it.
  std::string const request = marks_alone ? before.substr(last_operation(before)) : line;
  if (contains(request, "set_ee_") || contains(request, "set_var_")) return false;
  line = marks_alone ? "" : "  set_" + line.substr(2);

  std::size_t const name_end = before.find('\n');
  made.placed = before + line + "  fix_concurrent\n" + after;
  made.unmoved = before.substr(0, name_end) + "-ordinary" + before.substr(name_end) + line + "  fix\n" + after;
  // A chamfer is measured in another way, and a vertex patch need not be the same one. A concurrent blend rolls onto
  // fewer edges.
  bool const comparable = !contains(request, "chamfer") && !contains(request, "set_rolling_round") && !made.has_patches;
  made.volume_tolerance = comparable ? 1e-6 : std::numeric_limits<double>::infinity();
  return true;
}

}  // namespace stress

}  // namespace qel
