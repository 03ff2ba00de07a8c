// The requests that are under way. Those within another have a part of its blends, or copies of them.
#pragma once

#include <optional>

namespace qel {

class request_under_way {
 public:
  request_under_way();
  request_under_way(request_under_way const&) = delete;
  request_under_way& operator=(request_under_way const&) = delete;
  ~request_under_way() { --depth_; }

  static bool is_outermost() { return depth_ == 1; }

  // Whether chamfers that fit in any way come out otherwise where their corners are parted. None until that is known.
  static inline std::optional<bool> corners_change;

 private:
  static inline int depth_ = 0;
};

}  // namespace qel
