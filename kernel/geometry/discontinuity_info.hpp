// The parameters at which a curve, or a surface in one direction, is not smooth.
#pragma once

#include <span>
#include <vector>

namespace qel {

// The order of a discontinuity is that of the lowest derivative that jumps.
class discontinuity_info {
 public:
  struct entry {
    double param;
    int order;
  };

  discontinuity_info() = default;
  discontinuity_info(std::span<double const> params, std::span<int const> orders);

  // A parameter that is already there keeps the lower order.
  void add_discontinuity(double param, int order);
  void merge(std::span<double const> params, int order);
  // Both increasing: those of exactly this order, and those up to it.
  std::vector<double> discontinuities(int order) const;
  std::vector<double> all_discontinuities(int max_order) const;
  std::vector<entry> const& entries() const { return entries_; }

 private:
  std::vector<entry> entries_;
};

}  // namespace qel
