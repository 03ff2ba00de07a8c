// Random bodies of the kinds that people model, as statements of the scenario language.
#pragma once

#include <functional>
#include <initializer_list>
#include <span>
#include <string>

#include "kernel/base/transf.hpp"
#include "tests/stress/dice.hpp"

namespace qel {

namespace stress {

class script;
using blend_call = std::function<void(script&)>;

// Statements in the making. The families think in sizes of about 10 to 60, and every length is scaled as it is written.
class script {
 public:
  explicit script(double scale = 1.0, QELtransf const& motion = {}) : scale_(scale), motion_(motion) {}

  script& statement(char const* verb, std::initializer_list<double> lengths = {});
  script& word(char const* text, std::initializer_list<double> lengths = {});
  script& lengths(std::initializer_list<double> values);
  script& numbers(std::initializer_list<double> values);
  // Scaled, and then moved with the body.
  script& point(char const* text, QELposition const& where);

  // For a family that knows what to blend: the statements, whether they add to the body (1) or take away (-1), and what
  // the blend is like.
  blend_call blend = nullptr;
  int growth = 0;
  char const* choice = "edge";

  std::string text() const { return text_ + '\n'; }

 private:
  double scale_;
  QELtransf motion_;
  std::string text_;
};

// Statements that turn and move a body, and what they do to a point.
struct placement {
  std::string statements;
  QELtransf motion;
};
placement random_placement(double scale, dice& roll);

struct family {
  char const* name;
  void (*write)(script& out, dice& roll);
};

std::vector<family> const& families();
// Rounds wider than their faces, and blends between given entities.
std::span<family const> wide_families();

}  // namespace stress

}  // namespace qel
