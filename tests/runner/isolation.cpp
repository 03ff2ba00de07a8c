/*
 * Runs work in forked children, so that a crash or an endless loop costs one result and not the
 * whole run. run_isolated deals out scenarios in batches; each child sends its reports through a
 * pipe, which the parent reads after the child has ended. work_isolated does the same for any
 * function and collects its output in a temporary file. Both keep up to `jobs` children running
 * and wait for one to end before they start the next. A child that works too long is ended by the
 * timer of set_alarm, which lost_report recognises by its signal.
 */
#include "tests/runner/isolation.hpp"

#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <map>
#include <optional>
#include <span>
#include <system_error>

namespace qel {

namespace scenarios {
namespace {

// A report in so small a form that a batch of them fits a pipe's buffer: a child never waits for its parent to read.
struct packed_report {
  status what;
  bool measured;
  double volume, area, seconds;
  int faces;
  char error[128];
  char complaint[1024];
};

// A packed report takes about 1.2 kB, so 24 of them need about 29 kB, well within the 64 KiB that
// a pipe holds on Linux. Larger reports or batches must keep below that, or the child blocks while
// the parent waits for its end.
constexpr std::size_t max_batch_size = 24;

packed_report pack(report const& from) {
  packed_report packed{from.what, from.measured, from.volume, from.area, from.seconds, from.faces, {}, {}};
  // Longer texts are cut. The arrays start out as zeros and the last byte is left alone, so each
  // text stays terminated.
  from.error.copy(packed.error, sizeof packed.error - 1);
  from.complaint.copy(packed.complaint, sizeof packed.complaint - 1);
  return packed;
}

report unpack(packed_report const& from) {
  // A report has its faces before its seconds, the other way round than the packed form.
  return {from.what, from.measured, from.volume, from.area, from.faces, from.seconds, from.error, from.complaint};
}

// Scenarios that share a process.
struct batch {
  std::size_t first;
  std::size_t count;
};

struct child {
  batch work;
  int pipe;
};

std::pair<pid_t, int> start(std::span<scenario const> scripts, run_settings const& settings, double timeout_seconds) {
  int ends[2];
  // Output still in the buffers would be copied into the child and written twice.
  std::fflush(nullptr);
  pid_t const process = pipe(ends) == 0 ? fork() : -1;
  if (process < 0) throw std::system_error(errno, std::generic_category(), "cannot start a scenario");
  if (process == 0) {
    dup2(STDERR_FILENO, STDOUT_FILENO);  // Traces must not mix with the results.
    for (scenario const& script : scripts) {
      // Set anew for each scenario, so that those in a batch do not share one allowance.
      set_alarm(timeout_seconds);
      packed_report const packed = pack(run(script, settings));
      if (write(ends[1], &packed, sizeof packed) != sizeof packed) std::exit(EXIT_FAILURE);
    }
    std::exit(EXIT_SUCCESS);  // A full exit, so that LeakSanitizer has its say.
  }
  // While the parent held this end open, reading would wait for more after the last report instead
  // of finding the end.
  close(ends[1]);
  return {process, ends[0]};
}

// Nothing when the process came to a bad end.
std::vector<report> collect(int pipe, int wait_status) {
  std::vector<report> reports;
  // The reports of a child that ended badly are dropped, even those it had finished. The caller
  // sees that the number is wrong and runs the batch again.
  if (WIFEXITED(wait_status) && WEXITSTATUS(wait_status) == EXIT_SUCCESS) {
    for (packed_report packed; read(pipe, &packed, sizeof packed) == sizeof packed;) reports.push_back(unpack(packed));
  }
  close(pipe);
  return reports;
}

// Tells what became of a process without a full set of reports. A scenario that itself exits with
// status 0 lands here too and counts as a crash.
report lost_report(int wait_status) {
  report lost;
  lost.what = status::crash;
  if (!WIFSIGNALED(wait_status)) {
    lost.complaint = "the process exited with status " + std::to_string(WEXITSTATUS(wait_status));
  } else if (WTERMSIG(wait_status) == SIGPROF) {
    lost.what = status::timeout;
    lost.complaint = "out of time";
  } else {
    lost.complaint = strsignal(WTERMSIG(wait_status));
  }
  return lost;
}

struct written_work {
  int index;
  std::FILE* file;
};

std::string contents(std::FILE* file) {
  // ftell gives -1 on failure, which counts as an empty file here.
  std::string text(static_cast<std::size_t>(std::max(0L, (std::fseek(file, 0, SEEK_END), std::ftell(file)))), '\0');
  std::rewind(file);
  text.resize(std::fread(text.data(), 1, text.size(), file));
  std::fclose(file);
  return text;
}

}  // namespace

void set_alarm(double seconds) {
  double whole = 0;
  double const fraction = std::modf(seconds, &whole);
  itimerval timer{};
  // Thus 1.5 becomes 1 second and 500000 microseconds. The interval stays zero, so the timer fires
  // once; a time of zero would switch it off.
  timer.it_value = {static_cast<time_t>(whole), static_cast<suseconds_t>(fraction * 1e6)};
  setitimer(ITIMER_PROF, &timer, nullptr);
}

void work_isolated(int count, int jobs, std::function<void(int, std::FILE*)> const& work,
                   std::function<void(int, std::string const&, std::string const&)> const& on_end) {
  std::map<pid_t, written_work> running;
  for (int next = 0; next < count || !running.empty();) {
    if (next < count && std::ssize(running) < jobs) {
      std::fflush(nullptr);
      std::FILE* const file = std::tmpfile();
      pid_t const process = file ? fork() : -1;
      if (process < 0) throw std::system_error(errno, std::generic_category(), "cannot start a process");
      if (process == 0) {
        dup2(STDERR_FILENO, STDOUT_FILENO);
        // This runs in the child, so what it changes in memory is lost to the parent. Only the
        // file carries results back.
        work(next, file);
        std::fflush(file);
        std::exit(EXIT_SUCCESS);
      }
      running[process] = {next++, file};
      continue;
    }
    int wait_status = 0;
    pid_t const ended = wait(&wait_status);
    if (ended < 0 && errno != EINTR) throw std::system_error(errno, std::generic_category(), "lost a process");
    // An interrupted wait gives -1, which is not in the map, so the loop simply waits again. With
    // `jobs` below 1 nothing would start and the wait would fail.
    if (auto const found = running.extract(ended)) {
      bool const well = WIFEXITED(wait_status) && WEXITSTATUS(wait_status) == EXIT_SUCCESS;
      on_end(found.mapped().index, contents(found.mapped().file), well ? "" : lost_report(wait_status).complaint);
    }
  }
}

void run_isolated(std::vector<scenario> const& scripts, run_settings const& settings, isolation_settings const& limits,
                  std::function<void(scenario const&, report const&)> const& on_report) {
  std::vector<std::optional<report>> reports(scripts.size());
  std::map<pid_t, child> running;
  std::deque<batch> waiting;
  std::size_t const batch_size = limits.share_processes ? max_batch_size : 1;
  // With shared processes, 50 scenarios make batches of 24, 24 and 2.
  for (std::size_t first = 0; first < scripts.size(); first += batch_size) {
    waiting.push_back({first, std::min(batch_size, scripts.size() - first)});
  }

  for (std::size_t reported = 0; reported < scripts.size();) {
    for (; !waiting.empty() && std::ssize(running) < limits.jobs; waiting.pop_front()) {
      batch const work = waiting.front();
      auto const [process, pipe] = start({&scripts[work.first], work.count}, settings, limits.timeout_seconds);
      running[process] = {work, pipe};
    }

    int wait_status = 0;
    pid_t const ended = wait(&wait_status);
    if (ended < 0 && errno != EINTR) throw std::system_error(errno, std::generic_category(), "lost a scenario");
    if (auto const found = running.extract(ended)) {
      auto const [work, pipe] = found.mapped();
      std::vector<report> const received = collect(pipe, wait_status);
      if (received.size() == work.count) {
        std::ranges::copy(received, reports.begin() + work.first);
      } else if (work.count == 1) {
        reports[work.first] = lost_report(wait_status);
      } else {
        // Pushed from last to first, so that the single scenarios stand in their old order ahead
        // of the later batches. Those are the ones that the reports in order are waiting for.
        for (std::size_t i = work.count; i-- > 0;) waiting.push_front({work.first + i, 1});
      }
    }
    // A report that comes early is held back until all before it are there.
    for (; reported < scripts.size() && reports[reported]; ++reported) on_report(scripts[reported], *reports[reported]);
  }
}

}  // namespace scenarios

}  // namespace qel
