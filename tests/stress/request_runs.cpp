/*
 * Makes random blend requests, runs each in three or four ways and judges the outcomes against
 * each other. The attempts run in two batches, because a placement belongs to a whole run, and
 * each result is written back into its attempt. The account then walks cases and attempts by the
 * same index and keeps at most one cause for a case. The attempt as made has to stand first in its
 * list, since the others are measured against it.
 */
#include "tests/stress/request_runs.hpp"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <limits>
#include <map>
#include <sstream>

#include "kernel/base/maths.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "tests/stress/bodies.hpp"
#include "tests/stress/causes.hpp"
#include "tests/stress/dice.hpp"
#include "tests/stress/edge_requests.hpp"

namespace qel {

using namespace scenarios;

namespace stress {
namespace {

constexpr double slack = 1e-6;  // Of the figures of one request that is made in two ways.

// The same request is made in several ways.
enum class way { as_made, reordered, placed, transformed };

struct attempt {
  way made;
  std::string script;
  report result = {};

  bool succeeded() const { return result.what == status::ok; }
};

// A transform that the bodies of a run are given, and the flags with which `./dev run` gives it to them.
struct body_transform {
  QELtransf transf;
  std::string flags;
};

// The flags and the matrix come from the same numbers, so the heading of a failure tells how to
// repeat it. The first component of the axis is at least 1, so the axis is never the zero vector,
// whatever the other two rolls give.
body_transform transform_for(std::uint64_t seed) {
  dice roll(seed, std::numeric_limits<std::uint32_t>::max());
  double const scale = roll.one_of<double>({0.5, 2, 3});
  QELvector const axis(roll.whole(1, 5), roll.whole(-5, 5), roll.whole(-5, 5));
  QELvector const shift(roll.whole(-300, 300), roll.whole(-300, 300), roll.whole(-300, 300));
  int const angle = roll.whole(-180, 180);
  bool const mirrored = roll.chance(0.7);
  std::ostringstream flags;
  flags << "--place \"" << scale;
  for (int i : {0, 1, 2}) flags << ' ' << axis[i];
  flags << ' ' << angle;
  for (int i : {0, 1, 2}) flags << ' ' << shift[i];
  flags << '"' << (mirrored ? " --mirror" : "");
  QELtransf const placed = scale_transf(scale) * rotate_transf(angle * QEL_PI / 180, axis) * translate_transf(shift);
  return {mirrored ? reflect_transf({1, 0, 0}) * placed : placed, flags.str()};
}

// A complaint names a line, and a demand says behind it what it is for.
std::string broken_demand(attempt const& tried) {
  constexpr std::size_t prefix = std::string_view("line ").size();
  std::istringstream lines(tried.script);
  std::string text;
  for (int line = std::atoi(tried.result.complaint.c_str() + prefix); line > 0; --line) std::getline(lines, text);
  std::size_t const comment = text.find("# ");
  return "wrong success: " + (comment == std::string::npos ? text : text.substr(comment + 2));
}

// A sheet has no volume.
bool differ(report const& a, report const& b) { return std::abs(a.area - b.area) > slack * a.area; }

// An empty cause means there is nothing to report. The order of the tests matters: a fault or a
// broken demand counts in whichever way the request was made, and only then is the outcome
// compared with the first one.
finding judge(edge_requests_case const& made, attempt const& first, attempt const& other) {
  if (auto const fault = fault_in(other.result)) return *fault;
  if (other.succeeded() && !other.result.complaint.empty()) return {broken_demand(other), true};
  if (other.made == way::as_made) return {made.fits && !first.succeeded() ? gist_of(first.result.complaint) : ""};
  bool const reordered = other.made == way::reordered;
  if (reordered && !made.one_order) return {};
  // Elsewhere rounding alone may tip a blend that hardly fits.
  if (first.succeeded() != other.succeeded()) return {other.succeeded() ? "made only" : "refused only", reordered};
  // By now both succeeded or both failed, so areas are compared just where there are two bodies.
  // With a first area of 200 they may differ by 0.0002.
  if (first.succeeded() && differ(first.result, other.result)) return {"another body", true};
  return {};
}

class account {
 public:
  // The endings stand in the order of the enumerators of way, which add uses as the index.
  explicit account(std::string const& transform_flags)
      : ways_{"", " in another order", " at another place", " with " + transform_flags} {}

  void add(edge_requests_case const& made, std::vector<attempt> const& attempts) {
    for (std::string const& row : {made.family, std::string("total")}) {
      // A sheet goes to the third column whether it fits or not.
      score& entry = scores_[row][made.sheet ? 2 : made.fits ? 0 : 1];
      ++entry.tried;
      entry.made += attempts[0].succeeded();
    }
    // Where it went wrong as it was made, the other ways say no more.
    for (attempt const& each : attempts) {
      finding const found = judge(made, attempts[0], each);
      if (found.cause.empty()) continue;
      std::string const heading = (found.unsound ? "UNSOUND, " : "") + found.cause + ways_[static_cast<int>(each.made)];
      unsound_ += found.unsound;
      ++causes_[heading][made.family];
      failures_[heading] += each.script;
      return;
    }
  }

  void print() const {
    constexpr char const* titles[] = {"requests that fit", "other requests", "on sheets"};
    std::printf("%-16s", "family");
    for (char const* title : titles) std::printf(" %20s", title);
    std::printf("\n");
    for (auto const& [row, kinds] : scores_) {
      std::printf("%-16s", row.c_str());
      for (score const& entry : kinds) std::printf("   %5d/%-5d %5.1f%%", entry.made, entry.tried, entry.rate());
      std::printf("\n");
    }
    for (auto const& [cause, counts] : causes_) {
      std::printf("%s:", cause.c_str());
      for (auto const& [family, count] : counts) std::printf(" %s %d", family.c_str(), count);
      std::printf("\n");
    }
    std::printf("%d unsound\n", unsound_);
  }

  void write_failures(std::string const& file) const {
    std::ofstream out(file);
    for (auto const& [cause, scripts] : failures_) out << "# " << cause << '\n' << scripts << '\n';
  }

  // Not const, because looking up the total adds an empty score when no case was made. One unsound
  // case fails the run, however high the rate of the requests that fit.
  bool passes(double least_rate) { return unsound_ == 0 && scores_["total"][0].rate() >= least_rate; }

 private:
  std::array<std::string, 4> const ways_;
  std::map<std::string, std::array<score, 3>> scores_;
  std::map<std::string, std::map<std::string, int>> causes_;
  std::map<std::string, std::string> failures_;
  int unsound_ = 0;
};

// A family that was not asked for still uses up its index, so a case keeps its number when the
// families are narrowed down. The count is therefore of indices, not of cases: with 10 families, a
// count of 100 and one family asked for give 10 cases.
std::vector<edge_requests_case> make_all(request_run_settings const& asked) {
  std::vector<edge_requests_case> cases;
  for (int index = 0; index < asked.count; ++index) {
    if (!asked.families.empty() && asked.families.find(families()[index % families().size()].name) == std::string::npos)
      continue;
    bulletin_board board;  // Closing it frees the generator's bodies, which every child would inherit.
    cases.push_back(make_edge_requests(asked.seed, index));
    board.keep();
  }
  return cases;
}

std::vector<attempt> attempts_at(edge_requests_case const& made) {
  std::vector<attempt> attempts{{way::as_made, made.as_made}};
  if (!made.reordered.empty()) attempts.push_back({way::reordered, made.reordered});
  attempts.push_back({way::placed, made.placed});
  // The same script as the first; the difference lies in the placement given to the second run.
  attempts.push_back({way::transformed, made.as_made});
  return attempts;
}

void run_attempts(std::vector<std::vector<attempt>>& attempts, bool transformed, run_settings const& settings,
                  isolation_settings const& limits) {
  std::vector<scenario> scripts;
  // These pointers lead into attempts, whose vectors must not grow or move until the run is over.
  std::vector<attempt*> in_turn;
  for (std::vector<attempt>& request : attempts) {
    for (attempt& each : request) {
      if ((each.made == way::transformed) != transformed) continue;
      std::istringstream text(each.script);
      scripts.push_back(read_scenarios(text, "stress").front());
      in_turn.push_back(&each);
    }
  }
  run_isolated(scripts, settings, limits, [&](scenario const& script, report const& result) {
    // The position in scripts gives the attempt. This needs the runner to hand back a reference to
    // the element of scripts itself, not a copy.
    in_turn[&script - scripts.data()]->result = result;
  });
}

}  // namespace

bool run_edge_requests(request_run_settings const& asked) {
  std::vector<edge_requests_case> const cases = make_all(asked);
  std::vector<std::vector<attempt>> attempts;
  for (edge_requests_case const& each : cases) attempts.push_back(attempts_at(each));
  body_transform const transform = transform_for(asked.seed);
  run_settings placed;
  placed.placement = transform.transf;
  run_attempts(attempts, /*transformed=*/false, {}, asked.limits);
  run_attempts(attempts, /*transformed=*/true, placed, asked.limits);

  account all(transform.flags);
  for (std::size_t i = 0; i < cases.size(); ++i) all.add(cases[i], attempts[i]);
  all.print();
  if (!asked.failures_file.empty()) all.write_failures(asked.failures_file);
  return all.passes(asked.least_rate);
}

}  // namespace stress

}  // namespace qel
