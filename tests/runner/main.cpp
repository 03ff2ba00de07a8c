// The command line of the scenario runner; see docs/scenarios.md.

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <numbers>
#include <sstream>
#include <string_view>

#include "tests/runner/isolation.hpp"
#include "tests/runner/placement.hpp"

using namespace qel;

using namespace scenarios;

namespace {

// Differs from the status for failed scenarios, so that a script can tell a bad call from a failed
// check.
constexpr int exit_bad_input = 2;
constexpr char const* usage =
    "usage: run_scenarios [--json] [--repeat N] [--timeout SECONDS] [--only NAME] [--draw FOLDER] [--jobs N]\n"
    "                     [--in-process] [--place \"SCALE AX AY AZ ANGLE DX DY DZ\"] [--mirror] FILE...";

// What the flags ask for. `run` goes to each scenario, while `limits` matters only when child
// processes are used.
struct command_line {
  bool json = false;
  bool in_process = false;
  std::string only;
  run_settings run;
  isolation_settings limits;
  std::vector<std::string> files;
};

// Reads the whole text as one number. An empty text gives 0, which the callers' lower bounds of 1
// and 0.001 refuse. The upper bound keeps the casts to int in range; these cut off a fraction, so
// 2.9 jobs become 2.
double number_from(double least, std::string const& flag, std::string const& text) {
  constexpr double largest = 1e8;
  char* end = nullptr;
  double const value = std::strtod(text.c_str(), &end);
  // Written as a negation so that NaN, for which every comparison is false, is refused as well.
  if (*end != '\0' || !(value >= least && value <= largest)) {
    throw std::invalid_argument(flag + " takes a positive number, not '" + text + "'");
  }
  return value;
}

QELtransf placement_from(std::string const& text) {
  std::istringstream words(text);
  double scale = 0, angle = 0;
  QELvector axis, shift;
  words >> scale >> axis[0] >> axis[1] >> axis[2] >> angle >> shift[0] >> shift[1] >> shift[2];
  // Exactly eight numbers are wanted, with nothing but blanks after them. The axis may not be zero
  // even when the angle is, and a mirror image has its own flag rather than a negative scale.
  if (!words || !(words >> std::ws).eof() || !(scale > 0) || axis.is_zero()) {
    throw std::invalid_argument("--place takes \"SCALE AX AY AZ ANGLE DX DY DZ\", not '" + text + "'");
  }
  // Transforms apply from left to right: first the scale, then the turn in degrees, then the
  // shift.
  return scale_transf(scale) * rotate_transf(angle * std::numbers::pi / 180, axis) * translate_transf(shift);
}

command_line read_command_line(int argc, char** argv) {
  constexpr double shortest_timeout = 1e-3;
  command_line read;
  for (int i = 1; i < argc; ++i) {
    std::string const word = argv[i];
    // Moves `i` on to the next argument and takes it whatever it looks like, so even a word with
    // dashes can be a value.
    auto const value = [&]() -> std::string {
      if (++i == argc) throw std::invalid_argument(word + " needs a value\n" + usage);
      return argv[i];
    };
    if (word == "--json") {
      read.json = true;
    } else if (word == "--in-process") {
      read.in_process = true;
    } else if (word == "--repeat") {
      read.run.repeat = static_cast<int>(number_from(1, word, value()));
    } else if (word == "--jobs") {
      read.limits.jobs = static_cast<int>(number_from(1, word, value()));
    } else if (word == "--timeout") {
      read.limits.timeout_seconds = number_from(shortest_timeout, word, value());
    } else if (word == "--only") {
      read.only = value();
    } else if (word == "--draw") {
      read.run.drawing_folder = value();
    } else if (word == "--place") {
      // Several placements add up in the order given, while most other flags with a value keep the
      // last one.
      read.run.placement *= placement_from(value());
    } else if (word == "--mirror") {
      // Multiplied from the left, so the mirror image is taken before the placements wherever the
      // flag stands. Two such flags cancel out.
      read.run.placement = reflect_transf({1, 0, 0}) * read.run.placement;
    } else if (word.starts_with("--")) {
      throw std::invalid_argument("unknown flag " + word + "\n" + usage);
    } else {
      read.files.push_back(word);
    }
  }
  if (read.files.empty()) throw std::invalid_argument(usage);
  return read;
}

std::vector<scenario> read_files(command_line const& command) {
  std::vector<scenario> scripts;
  for (std::string const& file : command.files) {
    std::ifstream text(file);
    // Opening a directory as a stream can succeed on some systems, so it is asked for separately.
    if (!text || std::filesystem::is_directory(file)) throw std::runtime_error(file + ": cannot be read");
    for (scenario& script : read_scenarios(text, file)) {
      if (command.only.empty() || script.name == command.only) scripts.push_back(std::move(script));
    }
  }
  if (!command.run.placement.identity()) std::erase_if(scripts, std::not_fn(can_be_placed));
  // An empty choice is an error only when a name was asked for. Otherwise the run ends with 0
  // passed, 0 failed.
  if (scripts.empty() && !command.only.empty()) throw std::runtime_error("no scenario is named " + command.only);
  return scripts;
}

char const* name_of(status what) {
  // The names stand in the order of the values of `status`; a new value needs its name at the same
  // place.
  constexpr char const* names[] = {"ok", "error", "invalid", "unbuilt", "crash", "timeout"};
  return names[static_cast<int>(what)];
}

// Quotes and backslashes are escaped, and control characters such as a line break become blanks,
// so each result stays on one line.
std::string json_string(std::string_view text) {
  std::string quoted = "\"";
  for (char const c : text) {
    if (c == '"' || c == '\\') quoted += '\\';
    // Where char is signed, the bytes of UTF-8 letters are negative and would turn into blanks
    // without the cast.
    quoted += static_cast<unsigned char>(c) < ' ' ? ' ' : c;
  }
  return quoted + '"';
}

void print_json(scenario const& script, report const& result) {
  std::printf(R"({"name":%s,"status":"%s")", json_string(script.name).c_str(), name_of(result.what));
  if (result.what == status::error) std::printf(R"(,"error":%s)", json_string(result.error).c_str());
  // JSON has no way to write infinity or NaN, so such measures are left out.
  if (result.measured && std::isfinite(result.volume) && std::isfinite(result.area)) {
    std::printf(R"(,"volume":%.12g,"area":%.12g,"faces":%d)", result.volume, result.area, result.faces);
  }
  std::printf(",\"seconds\":%.12g}\n", result.seconds);
  // Complaints go to the error stream, which leaves pure JSON on the output.
  if (!result.complaint.empty()) std::fprintf(stderr, "%s: %s\n", script.name.c_str(), result.complaint.c_str());
}

void print_line(scenario const& script, report const& result) {
  // The complaint decides, not the status: a scenario that ends in an error passes if nothing was
  // complained of, and its line then shows that error.
  bool const passed = result.complaint.empty();
  std::printf("%s %-38s %-7s %10.3f ms  %s\n", passed ? "pass" : "FAIL", script.name.c_str(), name_of(result.what),
              result.seconds * 1e3, (passed ? result.error : result.complaint).c_str());
}

int run_all(command_line const& command) {
  std::vector<scenario> const scripts = read_files(command);
  if (!command.run.drawing_folder.empty()) std::filesystem::create_directories(command.run.drawing_folder);

  std::size_t failed = 0;
  auto const on_report = [&](scenario const& script, report const& result) {
    failed += !result.complaint.empty();
    (command.json ? print_json : print_line)(script, result);
    // Each result is out before the next scenario starts, so a crash within this process does not
    // take it along.
    std::fflush(stdout);
  };
  if (command.in_process) {
    // No timer is set and no jobs are used here, so a hang stays a hang, which suits a debugger.
    for (scenario const& script : scripts) on_report(script, run(script, command.run));
  } else {
    run_isolated(scripts, command.run, command.limits, on_report);
  }
  std::fprintf(command.json ? stderr : stdout, "%zu passed, %zu failed\n", scripts.size() - failed, failed);
  return failed == 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}

}  // namespace

int main(int argc, char** argv) {
  try {
    return run_all(read_command_line(argc, argv));
  } catch (std::exception const& error) {
    // Also reached when a child cannot be started or is lost, not just by wrong arguments.
    std::fprintf(stderr, "%s\n", error.what());
    return exit_bad_input;
  }
}
