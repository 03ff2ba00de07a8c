// Random bodies of the kinds that people model, as statements of the scenario language.
#pragma once

#include <initializer_list>
#include <span>
#include <string>

#include "tests/stress/dice.hpp"

namespace qel {

namespace stress {

// Statements in the making. The families think in sizes of about 10 to 60, and every length is scaled as it is written.
class script {
 public:
  explicit script(double scale = 1.0) : scale_(scale) {}

  script& statement(char const* verb, std::initializer_list<double> lengths = {});
  script& word(char const* text, std::initializer_list<double> lengths = {});
  script& lengths(std::initializer_list<double> values);
  script& numbers(std::initializer_list<double> values);

  std::string text() const { return text_ + '\n'; }

 private:
  double scale_;
  std::string text_;
};

struct family {
  char const* name;
  void (*write)(script& out, dice& roll);
};

std::span<family const> families();

}  // namespace stress

}  // namespace qel
