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
#include <map>
#include <optional>
#include <system_error>

namespace scenarios {
namespace {

// A report in a form that fits a pipe's buffer, so that a child never waits for its parent to read.
struct packed_report {
  status what;
  bool measured;
  double volume, area, seconds;
  int faces;
  char error[128];
  char complaint[2048];
};

packed_report pack(report const& from) {
  packed_report packed{from.what, from.measured, from.volume, from.area, from.seconds, from.faces, {}, {}};
  from.error.copy(packed.error, sizeof packed.error - 1);
  from.complaint.copy(packed.complaint, sizeof packed.complaint - 1);
  return packed;
}

report unpack(packed_report const& from) {
  return {from.what, from.measured, from.volume, from.area, from.faces, from.seconds, from.error, from.complaint};
}

void set_alarm(double seconds) {
  double whole = 0;
  double const fraction = std::modf(seconds, &whole);
  itimerval timer{};
  timer.it_value = {static_cast<time_t>(whole), static_cast<suseconds_t>(fraction * 1e6)};
  setitimer(ITIMER_REAL, &timer, nullptr);
}

struct child {
  std::size_t index;
  int pipe;
};

std::pair<pid_t, int> start(scenario const& script, run_settings const& settings, double timeout_seconds) {
  int ends[2];
  std::fflush(nullptr);
  pid_t const process = pipe(ends) == 0 ? fork() : -1;
  if (process < 0) throw std::system_error(errno, std::generic_category(), "cannot start a scenario");
  if (process == 0) {
    dup2(STDERR_FILENO, STDOUT_FILENO);  // Traces must not mix with the results.
    set_alarm(timeout_seconds);
    packed_report const packed = pack(run(script, settings));
    bool const sent = write(ends[1], &packed, sizeof packed) == sizeof packed;
    std::exit(sent ? EXIT_SUCCESS : EXIT_FAILURE);  // A full exit, so that LeakSanitizer has its say.
  }
  close(ends[1]);
  return {process, ends[0]};
}

report collect(int pipe, int wait_status) {
  packed_report packed;
  bool const received = read(pipe, &packed, sizeof packed) == sizeof packed;
  close(pipe);
  if (received && WIFEXITED(wait_status) && WEXITSTATUS(wait_status) == EXIT_SUCCESS) return unpack(packed);

  report lost;
  lost.what = status::crash;
  if (!WIFSIGNALED(wait_status)) {
    lost.complaint = "the process exited with status " + std::to_string(WEXITSTATUS(wait_status));
  } else if (WTERMSIG(wait_status) == SIGALRM) {
    lost.what = status::timeout;
    lost.complaint = "out of time";
  } else {
    lost.complaint = strsignal(WTERMSIG(wait_status));
  }
  return lost;
}

}  // namespace

void run_isolated(std::vector<scenario> const& scripts, run_settings const& settings, isolation_settings const& limits,
                  std::function<void(scenario const&, report const&)> const& on_report) {
  std::vector<std::optional<report>> reports(scripts.size());
  std::map<pid_t, child> running;
  std::size_t started = 0;
  for (std::size_t reported = 0; reported < scripts.size();) {
    for (; started < scripts.size() && std::ssize(running) < limits.jobs; ++started) {
      auto const [process, pipe] = start(scripts[started], settings, limits.timeout_seconds);
      running[process] = {started, pipe};
    }

    int wait_status = 0;
    pid_t const ended = wait(&wait_status);
    if (ended < 0 && errno != EINTR) throw std::system_error(errno, std::generic_category(), "lost a scenario");
    if (auto const found = running.extract(ended)) {
      reports[found.mapped().index] = collect(found.mapped().pipe, wait_status);
    }
    for (; reported < scripts.size() && reports[reported]; ++reported) on_report(scripts[reported], *reports[reported]);
  }
}

}  // namespace scenarios
