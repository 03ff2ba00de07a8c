#include "tests/stress/request_runs.hpp"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <map>
#include <sstream>

#include "kernel/model/bulletin_board.hpp"
#include "tests/stress/bodies.hpp"
#include "tests/stress/causes.hpp"
#include "tests/stress/edge_requests.hpp"

namespace qel {

using namespace scenarios;

namespace stress {
namespace {

constexpr double slack = 1e-6;  // Of the figures of one request that is made in two ways.

struct attempt {
  std::string script;
  report result;

  bool succeeded() const { return result.what == status::ok; }
};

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

finding judge(edge_requests_case const& made, attempt const& first, attempt const& other, bool reordered) {
  if (auto const fault = fault_in(other.result)) return *fault;
  if (other.succeeded() && !other.result.complaint.empty()) return {broken_demand(other), true};
  if (&first == &other) return {made.fits && !first.succeeded() ? gist_of(first.result.complaint) : ""};
  if (reordered && !made.one_order) return {};
  std::string const way = reordered ? "in another order" : "at another place";
  // At another place rounding alone may tip a blend that hardly fits.
  if (first.succeeded() != other.succeeded())
    return {(other.succeeded() ? "made only " : "refused only ") + way, reordered};
  if (first.succeeded() && differ(first.result, other.result)) return {"another body " + way, true};
  return {};
}

class account {
 public:
  void add(edge_requests_case const& made, std::vector<attempt> const& attempts) {
    for (std::string const& row : {made.family, std::string("total")}) {
      score& entry = scores_[row][made.sheet ? 2 : made.fits ? 0 : 1];
      ++entry.tried;
      entry.made += attempts[0].succeeded();
    }
    for (std::size_t i = 0; i < attempts.size(); ++i) {
      bool const reordered = i == 1 && attempts.size() == 3;
      finding const found = judge(made, attempts[0], attempts[i], reordered);
      if (found.cause.empty()) continue;
      std::string const heading = (found.unsound ? "UNSOUND, " : "") + found.cause;
      unsound_ += found.unsound;
      ++causes_[heading][made.family];
      failures_[heading] += attempts[i].script;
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

  bool passes(double least_rate) { return unsound_ == 0 && scores_["total"][0].rate() >= least_rate; }

 private:
  std::map<std::string, std::array<score, 3>> scores_;
  std::map<std::string, std::map<std::string, int>> causes_;
  std::map<std::string, std::string> failures_;
  int unsound_ = 0;
};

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

}  // namespace

bool run_edge_requests(request_run_settings const& asked) {
  std::vector<edge_requests_case> const cases = make_all(asked);
  std::vector<scenario> scripts;
  std::vector<std::vector<attempt>> attempts(cases.size());
  std::vector<attempt*> in_order;
  for (std::size_t i = 0; i < cases.size(); ++i) {
    for (std::string const* text : {&cases[i].as_made, &cases[i].reordered, &cases[i].placed}) {
      if (!text->empty()) attempts[i].push_back({*text, {}});
    }
    for (attempt& each : attempts[i]) {
      std::istringstream text(each.script);
      scripts.push_back(read_scenarios(text, "stress").front());
      in_order.push_back(&each);
    }
  }
  run_isolated(scripts, {}, asked.limits, [&](scenario const& script, report const& result) {
    in_order[&script - scripts.data()]->result = result;
  });

  account all;
  for (std::size_t i = 0; i < cases.size(); ++i) all.add(cases[i], attempts[i]);
  all.print();
  if (!asked.failures_file.empty()) all.write_failures(asked.failures_file);
  return all.passes(asked.least_rate);
}

}  // namespace stress

}  // namespace qel
