/*
 * Puts one body through a random chain of blends, moves and reloads, then builds it again without
 * the moves and compares the volumes. Each history runs on its own and passes on its findings only
 * through its log: the statements as a script, a mark line before each operation and another with
 * its outcome. Once all histories have ended, their logs are read in the order of their indices,
 * so that rates, causes and failing scripts come from text that outlives a crash. Writer and
 * reader share the mark characters and the layout of these lines, which must change together.
 */
#include "tests/stress/histories.hpp"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <fstream>
#include <map>
#include <optional>
#include <sstream>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/extended_blends.hpp"
#include "tests/stress/bodies.hpp"
#include "tests/stress/causes.hpp"
#include "tests/stress/extended_requests.hpp"
#include "tests/stress/history_steps.hpp"

namespace qel {

using namespace scenarios;

namespace stress {
namespace {

// Of processor time, for one step. After the last one the body is examined, too: it takes a second to measure blends on
// blends exactly, and eight times as long under the sanitizers.
constexpr int seconds_before_a_hang = 30;
constexpr double slow_failure = 2;  // s. Reported, but no fault: the machine may be busy.
// Of volumes. Blends on blends are slow to integrate.
constexpr double accuracy = 1e-7, slack = 5e-7;

// A history writes down what it does before it does it, so that a crash leaves its scenario behind. Each record is a
// line that starts with its mark.
constexpr char step_mark = '>', end_mark = '<', replay_mark = '=';

// After a failure, which leaves the marks.
constexpr char forget_statement[] = "  unset\n";

// Rounds of no size stay on their edges until a later request takes their place, which its failure does not undo.
std::string without_empty_rounds(std::string const& saved) {
  // The work is done on a restored copy, so the body that a history is living with keeps its
  // marks.
  owned_body const body(restore_body_from_string(saved));
  ENTITY_LIST empty;
  for (EDGE* edge : edges_of(body.get())) {
    auto const* const mark = find<ATTRIB_FFBLEND>(edge);
    if (mark && mark->is_zero()) empty.add(edge);
  }
  // The edges are gathered first and their blends deleted in one call, so the loop never walks a
  // body that is being changed.
  if (!empty.empty()) check_outcome(api_delete_blends(empty));
  return save_to_string(body.get());
}

// Equal text settles most cheaply. Otherwise both sides take the same way through restoring,
// deleting and saving, so that only a difference beyond rounds of no size remains.
bool is_same(std::string const& before, std::string const& after) {
  return before == after || without_empty_rounds(before) == without_empty_rounds(after);
}

// Time the process spends waiting is not counted, only what it computes. Only differences of two
// calls mean anything here.
double processor_seconds() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

// Keeps two accounts of the same life: life_ is the body as it is moved about, and replayed_ is
// the script that should give the same body had it never moved. Whatever is carried out on the one
// and kept must be added to the other, in its own coordinates.
class history {
 public:
  // Seed and index alone fix the dice, so a single history can be made again without those before
  // it.
  history(history_settings const& asked, int index, std::FILE* log)
      : wild_share_(asked.wild_share), roll_(asked.seed, index), log_(log) {
    std::vector<family const*> kinds;
    for (family const& kind : families()) kinds.push_back(&kind);
    kinds.push_back(&held_family);
    // Families take turns by index. With five of them, held_family included, histories 4, 9 and 14
    // would get the last, which is held_family.
    family_ = kinds[index % kinds.size()];
    name_ = std::string(family_->name) + "-" + std::to_string(asked.seed) + "-" + std::to_string(index);
  }

  // A step counts as made once it was asked for, even if the blend was refused. The bound on tries
  // is needed because choose_step may find nothing on this body again and again.
  void live() {
    if (!make_body()) return;
    int const steps = roll_.whole(4, 8);
    for (int made = 0, tries = 0; made < steps && tries < 60 && sound_; ++tries) {
      if (roll_.chance(0.2)) interrupt();
      std::optional<history_step> const step = choose_step(life_->body(), state_, wild_share_, roll_);
      if (!step) continue;
      take(*step, place::as_it_is);
      ++made;
    }
    if (sound_) replay();
  }

 private:
  // Where the body was when a step's points were chosen.
  enum class place { as_drawn, as_it_is };

  // Logs and builds the body without its blend, so that the volume before the first blend is
  // known. The family's own blend, if it has one, then goes through take() like any later step.
  bool make_body() {
    state_.scale = roll_.one_of<double>({0.04, 0.1, 0.5, 1, 1, 1, 2.5, 10, 25});
    state_.extended = family_ == &held_family || roll_.chance(0.95);
    script shape(state_.scale);
    family_->write(shape, roll_);
    std::string const text = (state_.extended ? "  extended\n" : "") + shape.text();
    // The replayed script gets a name of its own and starts with the same statements, as nothing
    // has moved yet.
    replayed_ = "scenario " + name_ + "-unmoved\n" + text;
    std::fprintf(log_, "scenario %s\n%s", name_.c_str(), text.c_str());
    announce("body", false);
    if (!judge(life_->carry_out(text), 0)) return false;
    // check_growth() compares with this volume, so it must be set before the first blend.
    volume_ = volume_now();
    if (!shape.blend) return true;
    if (roll_.chance(0.5)) interrupt();
    // The shape is held by reference, which is enough because take() has finished with the writer
    // before make_body() returns.
    auto const write = [&shape, scale = state_.scale](QELtransf const& motion) {
      script out(scale, motion);
      shape.blend(out);
      return out.text();
    };
    // The blend's points were drawn with the shape, but an interruption may have moved the body
    // since; hence as_drawn.
    take({family_->name, true, shape.growth, 1e-7, write}, place::as_drawn);
    return sound_;
  }

  double volume_now() const { return body_mass_properties(life_->body(), accuracy).volume; }

  // What may come between two operations of a user.
  void interrupt() {
    // A reload belongs in both scripts, as it should change nothing. A move goes into the live one
    // alone, and motion_ remembers it for converting later points.
    if (roll_.chance(0.5)) return pass("  reload\n", "  reload\n");
    placement const moved = random_placement(state_.scale, roll_);
    motion_ *= moved.motion;
    pass(moved.statements, "");
  }

  void pass(std::string const& text, std::string const& replayed) {
    std::fputs(text.c_str(), log_);
    announce("passage", false);
    if (judge(life_->carry_out(text), 0)) replayed_ += replayed;
  }

  // Writes the step twice. Say the body has been moved by T. A point p drawn with the shape is
  // T(p) on the live body and p in the replay; a point q chosen on the body as it is now stays q
  // on the live one and becomes q moved by the inverse of T in the replay.
  void take(history_step const& step, place chosen_at) {
    bool const as_drawn = chosen_at == place::as_drawn;
    std::string const text = step.write(as_drawn ? motion_ : QELtransf());
    std::string const replayed = step.write(as_drawn ? QELtransf() : motion_.inverse());
    // A step that need not fit goes in as a whole and only has to leave a sound body. It is not
    // cut into calls, since part of it may be refused.
    if (!step.fits) {
      call(step, text + "  expect sound\n", replayed + "  expect sound\n");
      return;
    }
    std::vector<std::string> const calls = calls_in(text), replayed_calls = calls_in(replayed);
    // Both texts come from the same writer and differ only in the motion, so their calls pair up
    // by index. The first one not made ends the step, as later ones may name edges that it would
    // have created.
    for (std::size_t i = 0; i < calls.size() && call(step, calls[i], replayed_calls[i]); ++i) {
    }
  }

  // A step may be several operations, the last of which may fail alone.
  static std::vector<std::string> calls_in(std::string const& text) {
    // Marks stay with the fix that uses them: two lines of set_round, a fix and then a round give
    // two calls, the first of three lines. A new call begins only right after a completed one. The
    // blank after "chamfer" in the test keeps chamfer_vertex from counting as such a line.
    std::vector<std::string> calls(1);
    bool complete = false;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
      bool const is_call = line.starts_with("  round ") || line.starts_with("  chamfer ");
      if (complete && (is_call || line.starts_with("  set_"))) calls.emplace_back();
      complete = is_call || line.starts_with("  fix");
      calls.back() += line + '\n';
    }
    return calls;
  }

  // Whether it was made.
  bool call(history_step const& step, std::string text, std::string replayed) {
    // Comes before the logging, so that the log shows the reload, too.
    save_between(text, replayed);
    std::fputs(text.c_str(), log_);
    announce(step.kind, step.fits);
    ++steps_;

    // Must come before the state is saved for comparison: a failed re-blending is to leave the
    // inexact rounds, not the exact ones they replaced.
    give_inexactly(text, replayed);
    std::string const before = save_to_string(life_->body());
    double const start = processor_seconds();
    report result = life_->carry_out(text);
    double const seconds = processor_seconds() - start;
    // The marks have to go before the body is saved again, or they would pass for a change made by
    // the failure.
    if (result.what == status::error) result = forget_marks(result);
    // Of marks that are refused one by one, the others may be made.
    std::string const after = save_to_string(life_->body());
    bool const sound = result.what == status::ok || result.what == status::error;
    // A step that need not fit may report an error and still have blended some edges; it then
    // counts as made if the saved text differs. So the next check can only catch steps that were
    // meant to fit.
    bool const made = result.what == status::ok || (sound && !step.fits && after != before);
    if (sound && !made && !is_same(before, after)) result = invalid("a failure leaves the body changed");
    // Setting a mark and unsetting it succeeds as an operation, yet must leave the body as it was.
    if (step.kind == "removal" && !is_same(before, after)) result = invalid("a mark leaves its trace");
    if (made) check_growth(result, step);
    if (!judge(result, seconds) || !made) return false;
    // Only what was made is replayed. Refused operations leave nothing behind and are left out.
    replayed_ += replayed;
    // The final comparison is as loose as the loosest step made. A tolerance of 1e-7 changes
    // nothing, while one of 1e-6 doubles the initial 5e-7.
    slack_ = std::max(slack_, step.volume_tolerance);
    note_radii(text);
    return true;
  }

  // The marks must survive a save and restore, too.
  void save_between(std::string& text, std::string& replayed) {
    // Texts with an expectation are passed over. The reload goes before the last plain fix, when
    // all marks are set, and into both texts, to keep them alike. A fix_concurrent is not matched,
    // because of the line end in the pattern.
    if (!roll_.chance(0.3) || text.find("expect") != std::string::npos) return;
    for (std::string* each : {&text, &replayed}) {
      if (std::size_t const fix = each->rfind("  fix\n"); fix != std::string::npos) each->insert(fix, "  reload\n");
    }
  }

  // Rounds that are to be re-blended stay as they were given if that fails.
  void give_inexactly(std::string& text, std::string& replayed) {
    // Splits off everything before the reblend statement and carries it out at once. It joins the
    // replayed script right away as well, since it has changed the body whether or not the
    // re-blending succeeds.
    std::size_t const given = text.find("  reblend"), replay_given = replayed.find("  reblend");
    if (!text.starts_with("  degrade") || given == std::string::npos) return;
    life_->carry_out(text.substr(0, given));
    text.erase(0, given);
    replayed_ += replayed.substr(0, replay_given);
    replayed.erase(0, replay_given);
  }

  // The first failure remains the one reported, unless unsetting the marks goes wrong itself.
  report forget_marks(report const& failure) {
    report const removed = life_->carry_out(forget_statement);
    return removed.what == status::ok ? failure : removed;
  }

  // This status is neither ok nor error, so judge() ends the history with it.
  static report invalid(char const* why) {
    report result;
    result.what = status::invalid;
    result.complaint = why;
    return result;
  }

  void check_growth(report& result, history_step const& step) {
    // The stored volume moves on even if the step was made only in part, so that the next step is
    // measured from the right start. Only a whole step is judged: with growth -1 and a volume of
    // 100, a gain of 1e-4 exceeds the permitted 5e-5 and is a fault. Growth 0 accepts either
    // direction.
    double const volume = volume_now(), change = volume - std::exchange(volume_, volume);
    bool const whole = result.what == status::ok;
    if (whole && step.growth * change < -slack * volume) result = invalid("volume goes the wrong way");
  }

  // Feeds the choice of later steps: radii are what re-blending looks for on the body, and
  // has_variable, once set, stays set and rules re-blending out.
  void note_radii(std::string const& text) {
    for (statement const& each : read_statements(text, 1).statements) {
      state_.has_variable |= each.action == verb::set_var_round || is_extended(each.action);
      if (each.action == verb::round || each.action == verb::set_round) state_.radii.insert(each.numbers[0]);
    }
  }

  // The same without the moves must give the same body.
  void replay() {
    // The volume of the moved body must be had before life_ is reset.
    report const end = life_->finish();
    announce("end", false);
    if (!judge(end, 0)) return;
    life_.reset();  // With its options, which would hold from the start.
    std::istringstream text(replayed_);
    std::string quoted = replayed_;
    // The account reads line by line, so the script is folded into one line and unfolded there.
    // That works only as long as no statement contains the replay mark.
    for (char& c : quoted) c = c == '\n' ? replay_mark : c;
    std::fprintf(log_, "%c%s\n", replay_mark, quoted.c_str());
    announce("unmoved", false);
    // Replaces the alarm that announce() has just set, since all steps now run under a single one:
    // ten calls get 300 seconds.
    set_alarm(seconds_before_a_hang * steps_);
    report result = run(read_scenarios(text, name_).front(), {1, {}, accuracy});
    // Whether a round that ends in a cusp has a plain copy to the last digit is up to rounding.
    if (result.what == status::unbuilt && result.complaint.find("CURVE_FIT_FAILED") != std::string::npos) return;
    // An error without a complaint is no fault here, as steps that need not fit may have been
    // refused in part the first time, too.
    bool const whole = result.what == status::ok || (result.what == status::error && result.complaint.empty());
    if (whole) result.what = status::ok;
    if (whole && std::abs(result.volume - end.volume) > slack_ * end.volume) result = invalid("volume moves");
    judge(result, 0);
  }

  // Flushed at once, since what is still in the buffer would be lost in a crash. A round that
  // should fit is written as ">1round". The alarm starts afresh with each announcement.
  void announce(std::string const& kind, bool fits) {
    std::fprintf(log_, "%c%d%s\n", step_mark, fits, kind.c_str());
    std::fflush(log_);
    set_alarm(seconds_before_a_hang);
  }

  // A refused operation is sound: the history goes on after it. Any other status but ok ends it
  // through sound_.
  bool judge(report const& result, double seconds) {
    std::fprintf(log_, "%c%d %.3f %s\n", end_mark, static_cast<int>(result.what), seconds, result.complaint.c_str());
    return sound_ = result.what == status::ok || result.what == status::error;
  }

  double const wild_share_;
  dice roll_;
  std::FILE* const log_;
  family const* family_;
  std::string name_;
  history_state state_;
  // Optional only so that replay() can end it before the second run begins.
  std::optional<live_scenario> life_{std::in_place, accuracy};
  std::string replayed_;
  QELtransf motion_;  // Since the body was drawn.
  int steps_ = 0;
  double volume_ = 0;
  double slack_ = slack;
  bool sound_ = true;
};

// ---- The account of all histories

class account {
 public:
  // What a history wrote down, and how its process ended if it did so badly.
  void add(std::string const& written, std::string const& bad_end) {
    // The script grows line by line, so at each outcome it holds just what led up to it, and that
    // is what a failure is filed with.
    std::istringstream lines(written);
    std::string script, replayed, kind;
    bool open = false, fits = false;
    for (std::string line; std::getline(lines, line);) {
      if (line[0] == step_mark) {
        open = true;
        fits = line[1] == '1';
        kind = line.substr(2);
      } else if (line[0] == replay_mark) {
        replayed = line.substr(1);
        std::ranges::replace(replayed, replay_mark, '\n');
      } else if (line[0] == end_mark) {
        open = false;
        std::istringstream words(line.substr(1));
        int what = 0;
        double seconds = 0;
        // A line "<2 0.013 volume moves" gives 2, 0.013 and, once the single blank is skipped, the
        // complaint "volume moves". Without a complaint that blank ends the line and the rest is
        // empty.
        words >> what >> seconds;
        words.get();
        std::string complaint;
        std::getline(words, complaint);
        count(kind, fits, static_cast<status>(what), seconds, complaint, kind == "unmoved" ? replayed : script);
        bool const failed = static_cast<status>(what) == status::error;
        // Lets the script run past this failure when it is filed for a later one. The expectation
        // has to follow the operation directly, before the marks are unset, just as the history
        // went on.
        if (failed && fits) script += "  expect error\n";
        if (failed) script += forget_statement;
      } else {
        script += line + '\n';
      }
    }
    // If the last announcement was never answered, the process ended during that operation;
    // otherwise the cause says "after".
    if (!bad_end.empty()) blame(kind, (open ? "" : "after ") + bad_end, true, kind == "unmoved" ? replayed : script);
    ++histories_;
  }

  void print() const {
    std::printf("%-16s %s\n", "kind", "made");
    score all;
    for (auto const& [kind, entry] : scores_) {
      std::printf("%-16s %6d/%-6d %5.1f%%\n", kind.c_str(), entry.made, entry.tried, entry.rate());
      // Requests of any size have a row of their own but stay out of the total, as they may
      // rightly be refused.
      if (kind != any_size) all.made += entry.made, all.tried += entry.tried;
    }
    std::printf("%-16s %6d/%-6d %5.1f%%\n", "all that fit", all.made, all.tried, all.rate());
    for (auto const& [cause, kinds] : causes_) {
      std::printf("%s:", cause.c_str());
      for (auto const& [kind, count] : kinds) std::printf(" %s %d", kind.c_str(), count);
      std::printf("\n");
    }
    std::printf("%d histories, %d unsound, %d slow to fail, the slowest in %.1f s\n", histories_, unsound_, slow_,
                slowest_);
  }

  void write_failures(std::string const& file) const {
    std::ofstream out(file);
    for (auto const& [cause, scripts] : failures_) out << "# " << cause << '\n' << scripts << '\n';
  }

  // Sums as print() does, so the verdict agrees with the printed total. The least rate is a
  // percentage, like rate(). A single unsound outcome fails the run, whatever the rate.
  bool passes(double least_rate) const {
    score all;
    for (auto const& [kind, entry] : scores_) {
      if (kind != any_size) all.made += entry.made, all.tried += entry.tried;
    }
    return unsound_ == 0 && all.rate() >= least_rate;
  }

 private:
  // Must match the kind that choose_step() gives its wild steps, letter for letter.
  static constexpr char const* any_size = "any size";

  void count(std::string const& kind, bool fits, status what, double seconds, std::string const& complaint,
             std::string const& script) {
    bool const made = what == status::ok && complaint.empty();
    bool const unsound = what != status::ok && what != status::error;
    // Bodies, passages, ends and replays are announced as not fitting, and so never enter the
    // rates.
    if (fits || kind == any_size) {
      ++scores_[kind].tried;
      scores_[kind].made += made;
    }
    if (what == status::error && seconds > slow_failure) {
      ++slow_;
      blame(kind, "slow to fail", false, script);
    }
    if (what == status::error) slowest_ = std::max(slowest_, seconds);
    // A request that need not fit may be refused without blame, but a replay has to succeed. An
    // operation that failed slowly and should have fitted is filed twice, once under each cause.
    if (unsound || (fits && !made) || (kind == "unmoved" && !made)) blame(kind, gist_of(complaint), unsound, script);
  }

  void blame(std::string const& kind, std::string const& cause, bool unsound, std::string const& script) {
    unsound_ += unsound;
    // The same complaint is kept under separate headings for unsound and for merely failed
    // operations.
    std::string const heading = (unsound ? "UNSOUND, " : "") + cause;
    ++causes_[heading][kind];
    failures_[heading] += script + "\n";
  }

  // Ordered maps, so that equal outcomes are printed and written in the same order.
  std::map<std::string, score> scores_;
  std::map<std::string, std::map<std::string, int>> causes_;
  std::map<std::string, std::string> failures_;
  int histories_ = 0, unsound_ = 0, slow_ = 0;
  double slowest_ = 0;
};

}  // namespace

bool run_histories(history_settings const& asked) {
  struct ending {
    std::string written, bad_end;
  };
  // One slot for each history, filled by index: the order in which they finish does not affect the
  // report.
  std::vector<ending> endings(asked.count);
  work_isolated(
      asked.count, asked.limits.jobs, [&](int index, std::FILE* log) { history(asked, index, log).live(); },
      [&](int index, std::string const& written, std::string const& bad_end) {
        endings[index] = {written, bad_end};
      });
  account all;
  for (ending const& each : endings) all.add(each.written, each.bad_end);
  all.print();
  if (!asked.failures_file.empty()) all.write_failures(asked.failures_file);
  return all.passes(asked.least_rate);
}

}  // namespace stress

}  // namespace qel
