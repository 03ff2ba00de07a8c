// What a concurrent blend is, apart from where it runs. All attributes of one chain share it.
#pragma once

#include <memory>

#include "kernel/blend_surfaces/var_radius.hpp"

namespace qel {

class blend_definition {
 public:
  // Without a right law, the left one serves both sides.
  explicit blend_definition(std::unique_ptr<var_radius> left = nullptr, std::unique_ptr<var_radius> right = nullptr);

  // Side 0 is the left. Without any law nothing is constant, and the radius is 0.
  bool is_const(int side = 0) const;
  double radius(double v, int side = 0) const;

 private:
  var_radius const* law(int side) const {
    return side == 1 && right_radius_ ? right_radius_.get() : left_radius_.get();
  }

  std::unique_ptr<var_radius> left_radius_;
  std::unique_ptr<var_radius> right_radius_;
};

}  // namespace qel
