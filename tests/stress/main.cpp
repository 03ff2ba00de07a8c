// Runs random cases and reports them by family and by cause of failure; see docs/scenarios.md.
//
// It fails for a crash, a hang, an invalid body or an impossible volume. A clean refusal only lowers the rate.

#include <cstdio>
#include <fstream>
#include <sstream>
#include <thread>

#include "kernel/model/bulletin_board.hpp"
#include "tests/runner/isolation.hpp"
#include "tests/stress/cases.hpp"
#include "tests/stress/causes.hpp"
#include "tests/stress/concurrency.hpp"
#include "tests/stress/histories.hpp"
#include "tests/stress/reblending.hpp"
#include "tests/stress/request_runs.hpp"
#include "tests/stress/sizes.hpp"

using namespace qel;

using namespace scenarios;
using namespace stress;

namespace {

// Thrown by read_settings for too few words, an unknown flag or a flag without its value. A number
// that does not parse ends in the text of the library's own exception instead.
constexpr char const* usage =
    "usage: stress SEED COUNT [--family NAME,...] [--corners yes|no] [--failures FILE] [--jobs N] [--timeout SECONDS]\n"
    "                         [--least-rate PERCENT] [--any-size PERCENT] [--reblend] [--variable]\n"
    "                         [--extended yes|no] [--concurrent]\n"
    "       stress SEED COUNT --requests [--family NAME,...] [--failures FILE] [--jobs N] [--least-rate PERCENT]\n"
    "       stress SEED COUNT --histories [--failures FILE] [--jobs N] [--least-rate PERCENT] [--any-size PERCENT]\n"
    "       stress SEED COUNT --sizes [--family NAME,...] [--failures FILE] [--jobs N] [--timeout SECONDS]";

// Shared by judge and run_cases, which compares a cause with it to decide whether both scripts of
// a case go to the failures file.
constexpr char const* volume_moves = "volume moves";

// The least rate stays in percent, while the wild share is turned into a fraction on reading. No
// families and unset corners each mean that nothing is filtered out.
struct settings {
  std::uint64_t seed = 0;
  int count = 0;
  std::string families;
  std::optional<bool> corners;
  std::string failures_file;
  double least_rate = 0;
  case_settings cases;
  bool reblend = false;
  bool concurrent = false;
  bool histories = false;
  bool requests = false;
  bool sizes = false;
  isolation_settings limits;
};

// The bare switches are taken out first, wherever they stand. What is left has to be SEED, COUNT
// and then pairs of flag and value, so an odd number of words is refused.
settings read_settings(std::vector<std::string> words) {
  bool const reblend = std::erase(words, "--reblend") > 0;
  bool const variable = std::erase(words, "--variable") > 0;
  bool const concurrent = std::erase(words, "--concurrent") > 0;
  bool const histories = std::erase(words, "--histories") > 0;
  bool const requests = std::erase(words, "--requests") > 0;
  bool const sizes = std::erase(words, "--sizes") > 0;
  if (words.size() < 2 || words.size() % 2 != 0) throw std::invalid_argument(usage);
  settings read;
  read.reblend = reblend;
  read.histories = histories;
  read.requests = requests;
  read.sizes = sizes;
  read.cases.variable = variable;
  // Concurrent runs also ask the generator for whole chains, so the switch changes the cases made
  // and not only what make_concurrent does with them later.
  read.concurrent = read.cases.whole_chains = concurrent;
  read.seed = std::stoull(words[0]);
  read.count = std::stoi(words[1]);
  read.limits.share_processes = true;
  // The library may answer 0 where it cannot tell the number of threads, and at least one job is
  // needed.
  read.limits.jobs = static_cast<int>(std::max(1u, std::thread::hardware_concurrency()));
  for (std::size_t i = 2; i < words.size(); i += 2) {
    std::string const &flag = words[i], &value = words[i + 1];
    if (flag == "--family") {
      read.families = value;
    } else if (flag == "--corners") {
      // Any word but yes counts as no. That differs from leaving the flag out, since no drops the
      // cases that have corners.
      read.corners = value == "yes";
    } else if (flag == "--failures") {
      read.failures_file = value;
    } else if (flag == "--jobs") {
      read.limits.jobs = std::max(1, std::stoi(value));
    } else if (flag == "--timeout") {
      read.limits.timeout_seconds = std::stod(value);
    } else if (flag == "--any-size") {
      // Given in percent and kept as a share, so 25 becomes 0.25.
      read.cases.wild_share = std::stod(value) / 100;
    } else if (flag == "--extended") {
      read.cases.extended = value == "yes";
    } else if (flag == "--least-rate") {
      read.least_rate = std::stod(value);
    } else {
      throw std::invalid_argument(usage);
    }
  }
  return read;
}

// Looks for the worst first: a fault in either run, then volumes that cannot be right, and last a
// plain refusal. The placed run goes before the unmoved one, so where both are at fault only the
// placed one is named. An empty cause means there is nothing to report.
finding judge(stress_case const& tried, report const& placed, report const& unmoved) {
  if (auto const fault = fault_in(placed, false)) return *fault;
  if (auto const fault = fault_in(unmoved, true)) return *fault;
  if (placed.what == status::ok) {
    // The slack is relative to the size of the body: a tolerance of 1e-6 on a volume of 24000 lets
    // 0.024 pass.
    double const slack = tried.volume_tolerance * placed.volume;
    if (unmoved.what == status::ok && std::abs(placed.volume - unmoved.volume) > slack) return {volume_moves, true};
    // With a growth of 1 a loss beyond the slack fails, and with -1 a gain does. A growth of 0
    // makes the product 0, so either direction passes.
    if (tried.growth * (placed.volume - tried.volume_before) < -slack) return {"volume goes the wrong way", true};
  }
  // A case of any size may be refused, so from here on it has no cause to give. The checks for
  // soundness above still hold for it.
  if (tried.kind == case_kind::wild) return {};
  if (placed.what == status::error) return {gist_of(placed.complaint)};
  return {gist_of(unmoved.complaint), false, true};
}

// Counts each case by family and kind, and its cause by family. Being unsound is counted apart
// from having a cause, because a clean refusal has a cause too.
class tally {
 public:
  void add(stress_case const& tried, report const& placed, finding const& found) {
    // Each case goes into two rows, its family's and the total, while its cause and unsoundness
    // are counted once, after the loop.
    for (std::string const& row : {tried.family, std::string("total")}) {
      score& entry = scores_[row][static_cast<int>(tried.kind)];
      ++entry.tried;
      entry.made += placed.what == status::ok && !found.unsound;
    }
    if (!found.cause.empty()) ++causes_[found.cause][tried.family];
    unsound_ += found.unsound;
  }

  void print() const {
    // In the order of the values of case_kind, which index this list and the scores alike. A new
    // kind needs a title here and a larger array in scores_.
    constexpr char const* titles[] = {"rounds that fit",   "chamfers that fit",  "mixtures that fit", "any size",
                                      "variable on edges", "along chains",       "at corners",        "wide ones",
                                      "extended on edges", "extended on chains", "holdlines"};
    // The total decides which columns appear, so that all rows have the same ones. It has to exist
    // by then, as at() throws for a missing row.
    auto const shown = [&](std::size_t kind) { return scores_.at("total")[kind].tried > 0; };
    std::printf("%-16s", "family");
    for (std::size_t kind = 0; kind < std::size(titles); ++kind) {
      if (shown(kind)) std::printf(" %20s", titles[kind]);
    }
    std::printf("\n");
    for (auto const& [row, kinds] : scores_) {
      std::printf("%-16s", row.c_str());
      for (std::size_t kind = 0; kind < kinds.size(); ++kind) {
        score const& entry = kinds[kind];
        // Three spaces, 5 + 1 + 5 for the counts, a space and 5 + 1 for the rate make 21
        // characters, the same as a title of 20 and its space.
        if (shown(kind)) std::printf("   %5d/%-5d %5.1f%%", entry.made, entry.tried, entry.rate());
      }
      std::printf("\n");
    }
    for (auto const& [cause, counts] : causes_) {
      std::printf("%s:", cause.c_str());
      for (auto const& [family, count] : counts) std::printf(" %s %d", family.c_str(), count);
      std::printf("\n");
    }
    std::printf("%d unsound\n", unsound_);
  }

  // One unsound case fails the run at any rate. The least rate is asked of three kinds only; the
  // other columns are there to be read. Not const, because looking up the total may add it.
  bool passes(double least_rate) {
    auto const fit_well = [&](case_kind kind) { return scores_["total"][static_cast<int>(kind)].rate() >= least_rate; };
    return unsound_ == 0 && fit_well(case_kind::round) && fit_well(case_kind::variable_edge) &&
           fit_well(case_kind::extended_edge);
  }

 private:
  std::map<std::string, std::array<score, 11>> scores_;
  std::map<std::string, std::map<std::string, int>> causes_;
  int unsound_ = 0;
};

// Of the bodies whose rounds were moved, all should come back. The others were valid and must stay so.
class reblend_tally {
 public:
  // A body comes back whole only if it is ok and has no complaint. So an ok with a complaint is
  // unsound here, and so is an error, even for a body whose rounds were moved.
  void add(reblend_case const& tried, scenario const& script, report const& result) {
    bool const whole = result.what == status::ok && result.complaint.empty();
    // Faces that were moved and not rebuilt leave the body as invalid as it was.
    bool const unsound = !whole && !(tried.moved && result.what == status::invalid) && result.what != status::unbuilt;
    // An unbuilt case says nothing about re-blending and stays out of the rate, but its cause is
    // still listed below.
    if (result.what != status::unbuilt) {
      score& entry = scores_[tried.moved];
      ++entry.tried;
      entry.made += whole;
    }
    unsound_ += unsound;
    if (whole) return;
    std::string const cause = gist_of(result.complaint);
    failures_[cause] += tried.script;
    ++causes_[cause];
    if (unsound) std::printf("%s: %s\n", script.name.c_str(), result.complaint.c_str());
  }

  void print(std::ostream& failures) const {
    std::printf("re-blended: %d/%d %.1f%% of those moved, %d/%d of those not moved\n", scores_[1].made,
                scores_[1].tried, scores_[1].rate(), scores_[0].made, scores_[0].tried);
    for (auto const& [cause, count] : causes_) std::printf("%s: %d\n", cause.c_str(), count);
    std::printf("%d unsound\n", unsound_);
    for (auto const& [cause, scripts] : failures_) failures << "# " << cause << '\n' << scripts << '\n';
  }

  // Bodies that were not moved have no rate to reach; they can fail the run only by being unsound.
  bool passes(double least_rate) const { return unsound_ == 0 && scores_[1].rate() >= least_rate; }

 private:
  score scores_[2];  // indexed by whether the rounds were moved
  std::map<std::string, int> causes_;
  std::map<std::string, std::string> failures_;
  int unsound_ = 0;
};

// Blends again what run_cases found sound. Each script has to hold exactly one scenario, because a
// case and its scenario are matched by their place in the two lists.
bool reblend_results(std::vector<stress_case> const& blended, settings const& asked, std::ostream& failures) {
  std::vector<reblend_case> cases;
  std::stringstream text;
  for (stress_case const& each : blended) {
    bulletin_board board;
    std::optional<reblend_case> made = reblend_case_of(each);
    board.keep();
    if (!made) continue;
    text << made->script;
    cases.push_back(std::move(*made));
  }
  std::vector<scenario> const scripts = read_scenarios(text, "stress");
  reblend_tally results;
  run_isolated(scripts, {}, asked.limits, [&](scenario const& script, report const& result) {
    // The place is worked out from the address, so results may come in any order, but the callback
    // has to be given the elements of scripts themselves and not copies.
    results.add(cases[&script - scripts.data()], script, result);
  });
  results.print(failures);
  return results.passes(asked.least_rate);
}

// Starts the extended interface in a scenario.
void extend(std::string& script) { script.insert(script.find('\n') + 1, "  extended\n"); }

// Makes all cases, runs them together, then judges each by its pair of reports. The count is of
// indices tried, so filters leave fewer cases.
bool run_cases(settings const& asked) {
  std::vector<stress_case> cases;
  std::stringstream text;
  for (int index = 0; index < asked.count; ++index) {
    // Asked before anything is built, which saves making bodies only to drop them. The index goes
    // on to make_case as it is, so skipped cases do not renumber the others.
    if (!asked.families.empty() && !is_among(asked.families, index, asked.cases)) continue;
    bulletin_board board;  // Closing it frees the generator's bodies, which every child would inherit.
    stress_case made = make_case(asked.seed, index, asked.cases);
    board.keep();
    // The first test is needed because a bool differs from an empty optional, which would drop
    // every case.
    if (asked.corners && made.has_corners != asked.corners) continue;
    if (asked.concurrent && !make_concurrent(made)) continue;
    if (asked.cases.extended) extend(made.placed), extend(made.unmoved);
    // Always placed and then unmoved, so case 3 has scenarios 6 and 7. The judging below relies on
    // these pairs.
    text << made.placed << made.unmoved;
    cases.push_back(std::move(made));
  }
  std::vector<scenario> const scripts = read_scenarios(text, "stress");
  std::vector<report> reports(scripts.size());
  run_isolated(scripts, {}, asked.limits,
               [&](scenario const& script, report const& result) { reports[&script - scripts.data()] = result; });

  std::map<std::string, std::string> failures_by_cause;
  tally results;
  std::vector<stress_case> blended;
  for (std::size_t i = 0; i < cases.size(); ++i) {
    finding const found = judge(cases[i], reports[2 * i], reports[2 * i + 1]);
    results.add(cases[i], reports[2 * i], found);
    // Only a placed body that was made and found sound is worth blending again.
    if (asked.reblend && reports[2 * i].what == status::ok && !found.unsound) blended.push_back(cases[i]);
    if (found.cause.empty()) continue;
    std::size_t const culprit = 2 * i + found.of_unmoved;
    failures_by_cause[found.cause] += found.of_unmoved ? cases[i].unmoved : cases[i].placed;
    // The two volumes disagree, so the placed script, added above, shows nothing without the
    // unmoved one.
    if (found.cause == volume_moves) failures_by_cause[found.cause] += cases[i].unmoved;
    if (found.unsound) {
      std::string const& complaint = reports[culprit].complaint;
      // A body that fails for its volume may have no complaint of its own, so the cause stands in.
      std::printf("%s: %s\n", scripts[culprit].name.c_str(), (complaint.empty() ? found.cause : complaint).c_str());
    }
  }
  // Without a file name this does not open, and what is written to it is dropped. The re-blending
  // adds to the same stream.
  std::ofstream failures(asked.failures_file);
  for (auto const& [cause, scripts_text] : failures_by_cause) failures << "# " << cause << '\n' << scripts_text << '\n';
  results.print();
  // Worked out before the return, so that the re-blending is run and reported even when the first
  // results already fail.
  bool const sound = !asked.reblend || reblend_results(blended, asked, failures);
  return results.passes(asked.least_rate) && sound;
}

}  // namespace

// Returns 0 for a pass, 1 for a failed run and 2 for anything thrown, such as bad words. Of
// several modes asked for, the first in the order below wins, and flags it is not handed have no
// effect.
int main(int argc, char** argv) {
  try {
    settings const asked = read_settings({argv + 1, argv + argc});
    if (asked.histories) {
      return run_histories(
                 {asked.seed, asked.count, asked.cases.wild_share, asked.least_rate, asked.failures_file, asked.limits})
                 ? 0
                 : 1;
    }
    if (asked.requests) {
      return run_edge_requests(
                 {asked.seed, asked.count, asked.families, asked.least_rate, asked.failures_file, asked.limits})
                 ? 0
                 : 1;
    }
    if (asked.sizes)
      return run_sizes({asked.seed, asked.count, asked.families, asked.failures_file, asked.limits}) ? 0 : 1;
    return run_cases(asked) ? 0 : 1;
  } catch (std::exception const& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 2;
  }
}
