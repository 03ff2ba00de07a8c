/*
 * Tries many drawn requests at growing sizes and reports where their results break. Each request
 * is followed in isolation and leaves only text behind: its scenario, the sizes tried, a count and
 * the breaks. That text is parsed once the request has ended, well or badly, and an account adds
 * up the figures and keeps scripts that repeat the failures. The writer and the reader of the text
 * must agree on the marks and on the order of the fields. The run passes if nothing ended badly
 * and all breaks found were due.
 */
#include "tests/stress/sizes.hpp"

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <map>
#include <optional>
#include <set>
#include <sstream>
#include <vector>

#include "tests/runner/blend_calls.hpp"
#include "tests/runner/extended_blends.hpp"
#include "tests/stress/causes.hpp"
#include "tests/stress/due_breaks.hpp"
#include "tests/stress/size_curve.hpp"
#include "tests/stress/sized_request.hpp"
#include "tests/stress/unsized_requests.hpp"

namespace qel {

using namespace scenarios;

namespace stress {
namespace {

constexpr int size_count = 24;
constexpr double smallest_share = 0.15, largest_share = 5;  // Of the room.

// The families take turns by index, so that an index stands for the same one when a request is
// followed and when it is accounted for.
family const& family_of(int index) { return everyday_families()[index % everyday_families().size()]; }

// ---- What a process writes down

// Its case comes first, as a scenario with a mark in place of the size, and then each size before it is tried, so that
// a crash leaves its scenario behind. Each of these lines starts with its mark.
constexpr char size_mark = '@', trial_mark = '>', count_mark = '=', break_mark = '!';

std::string describe(sized_trial const& trial) {
  if (!trial.made) return as_text(trial.size) + " is refused with " + trial.error;
  return as_text(trial.size) + " changes the volume by " + as_text(trial.change) +
         (trial.removes_a_feature ? " and removes a feature" : "");
}

void write_breaks(size_curve const& curve, sized_request const& request, std::FILE* log) {
  auto const made = std::ranges::count_if(curve.trials(), &sized_trial::made);
  // Written before the breaks are looked for, as that may try further sizes. These are not in the
  // count.
  std::fprintf(log, "%c%td %td\n", count_mark, made, std::ssize(curve.trials()));
  for (curve_break const& each : curve.breaks()) {
    // The tab ends the cause, which may have spaces in it, and the reader splits the line there.
    std::fprintf(log, "%c%s %s %.3g\t%s\t%s; %s\n", break_mark, as_text(each.smaller.size).c_str(),
                 as_text(each.larger.size).c_str(), each.smaller.size / request.wanted().room,
                 cause_of(each, request).c_str(), describe(each.smaller).c_str(), describe(each.larger).c_str());
  }
}

void follow_one_request(size_settings const& asked, int index, std::FILE* log) {
  constexpr int most_tries = 100;
  family const& kind = family_of(index);
  // Seed and index alone set the dice, so a request does not depend on which others are run. A try
  // that comes to nothing goes on with the same dice, and so the next one draws something else.
  dice roll(asked.seed, index);
  for (int tries = 0; tries < most_tries; ++tries) {
    // Set anew for each try, for each size and for the search for breaks, so that the limit holds
    // for one step and not for the whole request.
    set_alarm(asked.limits.timeout_seconds);
    started_library const library;
    std::optional<drawn_part> const part = draw_part(kind, roll);
    if (!part) continue;
    std::optional<unsized_request> const wanted = choose_edges(part->body.get(), roll);
    if (!wanted) continue;
    // So that chamfers between any faces are made.
    std::optional<extended_library> extended;
    // The dice are rolled for chamfers only, as the second condition is not reached for a round.
    if (wanted->chamfer && roll.chance(0.5)) extended.emplace();
    std::fprintf(log, "scenario %s-%llu-%d-at-%c\n%s%s%s", kind.name, static_cast<unsigned long long>(asked.seed),
                 index, size_mark, extended ? "  extended\n" : "", part->shape.c_str(),
                 sized(*wanted, std::string(1, size_mark)).c_str());
    sized_request const request(part->body.get(), *wanted);
    size_curve curve([&](double size) {
      std::fprintf(log, "%c%s\n", trial_mark, as_text(size).c_str());
      // Without this the line could still be in the buffer when the trial crashes, and the size to
      // blame would be lost.
      std::fflush(log);
      set_alarm(asked.limits.timeout_seconds);
      return request.made_at(size);
    });
    curve.trace(smallest_share * wanted->room, largest_share * wanted->room, size_count);
    set_alarm(asked.limits.timeout_seconds);
    write_breaks(curve, request, log);
    return;
  }
}

// ---- What is read back

struct written_break {
  std::string smaller, larger, cause, figures;
  double times_room = 0;
};

struct written_request {
  std::string pattern;    // Its scenario, with marks for the size.
  std::string last_size;  // Tried before it ended.
  score sizes;
  std::vector<written_break> breaks;

  std::string at_size(std::string const& size) const {
    std::string text;
    // Every mark is replaced, the one in the name of the scenario too, so that scripts of one
    // request at two sizes have different names.
    for (char const c : pattern) c == size_mark ? text += size : text += c;
    return text;
  }
};

written_request read_back(std::string const& written) {
  written_request request;
  std::istringstream lines(written);
  for (std::string line; std::getline(lines, line);) {
    std::istringstream words(line);
    char const mark = static_cast<char>(words.get());
    if (mark == trial_mark) {
      // Each trial overwrites the one before. What stays is the size that was being tried, or had
      // just been, when the request ended.
      request.last_size = line.substr(1);
    } else if (mark == count_mark) {
      words >> request.sizes.made >> request.sizes.tried;
    } else if (mark == break_mark) {
      written_break& found = request.breaks.emplace_back();
      // The numbers are parted by spaces. Skipping the white space after them also takes the tab,
      // so that the cause starts with its first letter.
      words >> found.smaller >> found.larger >> found.times_room >> std::ws;
      std::getline(words, found.cause, '\t');
      std::getline(words, found.figures);
    } else {
      // Whatever has none of the marks in front belongs to the scenario, and gets back the line
      // end that was cut off.
      request.pattern += line + '\n';
    }
  }
  return request;
}

class account {
 public:
  void add(std::string const& family, std::string const& written, std::string const& bad_end) {
    written_request const request = read_back(written);
    ++requests_;
    sizes_.made += request.sizes.made;
    sizes_.tried += request.sizes.tried;
    // A request that ended before its count was written is left out here, as nothing is known of
    // its sizes.
    never_made_ += request.sizes.tried > 0 && request.sizes.made == 0;
    add_breaks(family, request);
    if (bad_end.empty()) return;
    ++bad_ends_;
    // The scenario at the last size written down, which is where to look for a crash or a timeout.
    blame(family, bad_end, request.at_size(request.last_size));
  }

  void print() const {
    for (auto const& [cause, counts] : causes_) {
      std::printf("%s:", cause.c_str());
      for (auto const& [family, count] : counts) std::printf(" %s %d", family.c_str(), count);
      std::printf("\n");
    }
    std::printf("%d requests at %d sizes, %.1f%% of them made; %d at no size\n", requests_, sizes_.tried, sizes_.rate(),
                never_made_);
    std::printf("%d with a jump, %d with a gap, %d that came to a bad end\n", jumps_, gaps_, bad_ends_);
    if (due_jumps_ > 0)
      std::printf("%d of the jumps are due: the blend rests or ends on something else from there on\n", due_jumps_);
    if (due_gaps_ > 0)
      std::printf("%d of the gaps are due: the blend takes away a large part of the body\n", due_gaps_);
    std::printf("beside these, %d requests break within the room, and %d within twice the room\n", within_room_,
                within_twice_);
  }

  void write_failures(std::string const& file) const {
    std::ofstream out(file);
    for (auto const& [cause, scripts] : failures_) out << "# " << cause << "\n\n" << scripts;
  }

  // Due breaks are counted only along with the breaks they are part of, so neither difference can
  // be negative and one cannot hide another. Three jumps that are all due pass, and a single bad
  // end does not.
  bool passes() const { return jumps_ - due_jumps_ + gaps_ - due_gaps_ + bad_ends_ == 0; }

 private:
  void add_breaks(std::string const& family, written_request const& request) {
    std::set<break_kind> kinds;
    // Starts beyond twice the room, so that a request without a break that counts adds to neither
    // figure below.
    double nearest = largest_share;
    for (written_break const& each : request.breaks) {
      break_kind const kind = kind_of(each.cause);
      // Comes before the check for repeated kinds, as every break has a say in which is nearest.
      if (kind == break_kind::jump || kind == break_kind::gap) nearest = std::min(nearest, each.times_room);
      // The first of each kind will do.
      if (!kinds.insert(kind).second) continue;
      blame(family, each.cause,
            "# " + each.figures + "; at " + as_text(each.times_room) + " times the room\n" +
                request.at_size(each.smaller) + request.at_size(each.larger));
    }
    auto const has = [&](break_kind kind) { return kinds.contains(kind); };
    jumps_ += has(break_kind::jump) || has(break_kind::due_jump);
    // A request counts once, and as due only if all its jumps are. One jump that is due and one
    // that is not add 1 to the jumps and nothing here.
    due_jumps_ += !has(break_kind::jump) && has(break_kind::due_jump);
    gaps_ += has(break_kind::gap) || has(break_kind::due_gap);
    due_gaps_ += !has(break_kind::gap) && has(break_kind::due_gap);
    // A break at 0.8 times the room counts in both figures, one at 1.5 only in the second.
    within_room_ += nearest <= 1;
    within_twice_ += nearest <= 2;
  }

  void blame(std::string const& family, std::string const& cause, std::string const& scripts) {
    // Counts one for each kind of break and each bad end, so a request with a jump and a gap shows
    // up twice.
    ++causes_[cause][family];
    failures_[cause] += scripts + '\n';
  }

  std::map<std::string, std::map<std::string, int>> causes_;
  std::map<std::string, std::string> failures_;
  score sizes_;
  int requests_ = 0, never_made_ = 0, jumps_ = 0, due_jumps_ = 0, gaps_ = 0, due_gaps_ = 0;
  int bad_ends_ = 0, within_room_ = 0, within_twice_ = 0;
};

}  // namespace

bool run_sizes(size_settings const& asked) {
  std::vector<int> picked;
  for (int index = 0; index < asked.count; ++index) {
    // The name may stand anywhere in the text asked for. Indices are kept as they are, so that a
    // choice of families leaves each request the same.
    if (asked.families.empty() || asked.families.find(family_of(index).name) != std::string::npos)
      picked.push_back(index);
  }
  struct ending {
    std::string written, bad_end;
  };
  // Has a place for each request from the start, so that they may end in any order and are still
  // added up by index.
  std::vector<ending> endings(picked.size());
  work_isolated(
      static_cast<int>(picked.size()), asked.limits.jobs,
      [&](int which, std::FILE* log) { follow_one_request(asked, picked[which], log); },
      [&](int which, std::string const& written, std::string const& bad_end) {
        endings[which] = {written, bad_end};
      });
  account all;
  for (std::size_t i = 0; i < picked.size(); ++i)
    all.add(family_of(picked[i]).name, endings[i].written, endings[i].bad_end);
  all.print();
  if (!asked.failures_file.empty()) all.write_failures(asked.failures_file);
  return all.passes();
}

}  // namespace stress

}  // namespace qel
