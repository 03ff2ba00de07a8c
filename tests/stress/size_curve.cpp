#include "tests/stress/size_curve.hpp"

#include <algorithm>
#include <cmath>

namespace qel {

namespace stress {
namespace {

constexpr double least_jump = 0.01;  // Of what the blend takes away or adds.
constexpr double same_size = 1e-4;   // In proportion.
constexpr int most_halvings = 150;   // A smooth curve needs few, and a jump a dozen.

double rounded(double value, int digits) {
  double const last = std::pow(10, digits - 1 - std::floor(std::log10(value)));
  return std::round(value * last) / last;
}

double gap_between(sized_trial const& a, sized_trial const& b) { return std::log(b.size / a.size); }

// In proportion to what is nominal this hardly changes with the size, as long as nothing is in the way.
double share(sized_trial const& trial) { return trial.change / trial.nominal; }

double least_amount(sized_trial const& a, sized_trial const& b) {
  return std::max(std::min(a.amount / a.nominal, b.amount / b.nominal), least_jump);
}

}  // namespace

void size_curve::trace(double from, double to, int count) {
  for (int i = 0; i < count; ++i) {
    double const size = rounded(from * std::pow(to / from, i / (count - 1.0)), 2);
    if (trials_.empty() || size > trials_.back().size) trials_.push_back(try_size_(size));
  }
  for (int halvings = 0; halvings < most_halvings; ++halvings) {
    std::size_t worst = 0;
    double most = least_jump;
    for (std::size_t i = 0; i + 1 < trials_.size(); ++i) {
      if (double const found = unexplained(i); found > most) most = found, worst = i + 1;
    }
    if (worst == 0) return;
    double const middle = rounded(std::sqrt(trials_[worst - 1].size * trials_[worst].size), 7);
    trials_.insert(trials_.begin() + static_cast<std::ptrdiff_t>(worst), try_size_(middle));
  }
}

// How much of the change from one trial to the next does not follow from how the curve runs on to either side.
double size_curve::unexplained(std::size_t index) const {
  sized_trial const &a = trials_[index], &b = trials_[index + 1];
  double const width = gap_between(a, b);
  if (!a.made || !b.made || width < same_size) return 0;
  double const change = share(b) - share(a);
  double low = 0, high = 0;
  bool known = false;
  auto const compare = [&](std::size_t first) {
    sized_trial const &c = trials_[first], &d = trials_[first + 1];
    if (!c.made || !d.made || gap_between(c, d) < same_size) return;
    double const expected = (share(d) - share(c)) / gap_between(c, d) * width;
    low = known ? std::min(low, expected) : expected;
    high = known ? std::max(high, expected) : expected;
    known = true;
  };
  if (index > 0) compare(index - 1);
  if (index + 2 < trials_.size()) compare(index + 1);
  return std::max(low - change, change - high) / least_amount(a, b);
}

// The number of trials where none is made.
std::size_t size_curve::last_made_up_to(std::size_t index) const {
  for (std::size_t i = index + 1; i-- > 0;) {
    if (trials_[i].made) return i;
  }
  return trials_.size();
}

// Whether a size is refused for no good reason between the last one before it that is made and another.
bool size_curve::lies_in_a_gap(std::size_t index) const {
  for (std::size_t i = last_made_up_to(index) + 1; i <= index; ++i) {
    if (!trials_[i].may_be_refused) return true;
  }
  return false;
}

// As a ball comes to a place beyond which it fits nowhere, the volume may change ever more steeply. But the change gets
// less as the sizes come closer, and that at a jump stays.
bool size_curve::is_only_steep(sized_trial smaller, sized_trial larger) const {
  constexpr int most_halvings_between = 12;
  auto const step = [](sized_trial const& a, sized_trial const& b) { return std::abs(b.change - a.change); };
  double const least = least_jump * std::max(smaller.amount, larger.amount);
  for (int halvings = 0; halvings < most_halvings_between && step(smaller, larger) > least; ++halvings) {
    sized_trial const middle = try_size_((smaller.size + larger.size) / 2);
    if (!middle.made) return false;
    (step(smaller, middle) > step(middle, larger) ? larger : smaller) = middle;
  }
  return step(smaller, larger) <= least;
}

std::vector<curve_break> size_curve::breaks() const {
  std::vector<curve_break> found;
  for (std::size_t i = 0; i + 1 < trials_.size(); ++i) {
    sized_trial const &a = trials_[i], &b = trials_[i + 1];
    if (b.removes_a_feature && (!a.removes_a_feature || b.face_count < a.face_count)) continue;
    if (b.made && lies_in_a_gap(i)) found.push_back({curve_break::gap, a, b, trials_[last_made_up_to(i)].change});
    if (a.made && b.made && gap_between(a, b) < same_size &&
        std::abs(b.change - a.change) > least_jump * std::max(a.amount, b.amount))
      found.push_back({curve_break::jump, a, b, 0, is_only_steep(a, b)});
  }
  return found;
}

}  // namespace stress

}  // namespace qel
