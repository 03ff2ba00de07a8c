// Random numbers that are the same on every platform.
#pragma once

#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

#include "kernel/base/vector.hpp"

namespace qel {

namespace stress {

// Turns raw draws of one 64-bit Mersenne Twister into numbers by its own arithmetic, since the
// standard distributions may differ between libraries. Calls share that engine, so their order is
// part of the result.
class dice {
 public:
  dice(std::uint64_t seed, std::uint64_t stream) : engine_(seed * 1000003 + stream) {}

  // The top 53 bits give a fraction from 0 up to, but not including, 1.
  double between(double low, double high) { return low + (high - low) * std::ldexp(engine_() >> 11, -53); }
  // Both ends can come up.
  int whole(int low, int high) { return low + static_cast<int>(engine_() % (high - low + 1)); }
  bool chance(double probability) { return between(0, 1) < probability; }

  QELunit_vector direction() {
    while (true) {
      QELvector v;
      for (int axis = 0; axis < 3; ++axis) v[axis] = between(-1, 1);
      if (v.len() > 0.1 && v.len() < 1) return normalise(v);
    }
  }

  template <class T>
  T one_of(std::vector<T> const& choices) {
    return choices[whole(0, static_cast<int>(choices.size()) - 1)];
  }

 private:
  std::mt19937_64 engine_;
};

}  // namespace stress

}  // namespace qel
