// The live objects of a class that registers itself. Made on first use, so safe during static initialisation; and since
// that use is in the first member's constructor, it outlives them all.
#pragma once

#include <vector>

namespace qel {

template <class T>
std::vector<T*>& registry() {
  static std::vector<T*> members;
  return members;
}

}  // namespace qel
