// This file includes nothing of the library's.
#include "own_shapes.hpp"

#include <memory>
#include <vector>

int kinds_of_own_shapes() {
  std::vector<std::unique_ptr<curve>> shapes;
  shapes.push_back(std::make_unique<curve>());
  shapes.push_back(std::make_unique<plane>());
  shapes.push_back(std::make_unique<sphere>());
  int sum = 0;
  // Each kind becomes the next decimal digit, so the sum goes from 1 to 12 to 123.
  for (auto const& shape : shapes) sum = 10 * sum + shape->kind();
  return sum;
}
