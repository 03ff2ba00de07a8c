/*
 * Finds the smallest cap by growing it: while some direction lies outside, it builds a new cap
 * through the farthest one and one or two of those the old cap rested on. The list must hold at
 * least one direction.
 */
#include "kernel/numerics/direction_cap.hpp"

#include <algorithm>
#include <utility>

namespace qel {

std::optional<QELunit_vector> middle_of_cap(std::vector<QELunit_vector> const& directions) {
  constexpr int most_steps = 400;
  std::vector<QELunit_vector> rests{directions.front()};
  QELunit_vector middle = directions.front();
  for (int step = 0; step < most_steps; ++step) {
    auto const nearness = [&](QELunit_vector const& direction) { return dot(direction, middle); };
    QELunit_vector const farthest = *std::ranges::min_element(directions, {}, nearness);
    // The directions in `rests` are equally near the middle, so the first stands for the rim.
    if (nearness(farthest) > nearness(rests.front()) - QELresnor) return middle;

    // The new cap rests on the farthest one and on two at most of the others.
    std::vector<QELunit_vector> const old = std::exchange(rests, {});
    // This is a cosine, so a larger reach means a narrower cap. Starting at 0 rejects caps of half
    // the sphere or more. For two perpendicular directions the reach is about 0.707.
    double widest = 0.0;
    auto const consider = [&](QELvector const& axis, std::vector<QELunit_vector> const& trial) {
      QELunit_vector const unit = normalise(dot(axis, farthest) < 0.0 ? -axis : axis);
      double const reach = dot(unit, farthest);
      if (reach <= widest || std::ranges::any_of(old, [&](auto const& o) { return dot(o, unit) < reach - QELresnor; }))
        return;
      widest = reach, middle = unit, rests = trial;
    };
    for (std::size_t i = 0; i < old.size(); ++i) {
      consider(farthest + old[i], {farthest, old[i]});
      for (std::size_t k = 0; k < i; ++k)
        consider(cross(old[i] - farthest, old[k] - farthest), {farthest, old[i], old[k]});
    }
    if (rests.empty()) return {};
  }
  return middle;
}

}  // namespace qel
