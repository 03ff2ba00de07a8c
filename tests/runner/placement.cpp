/*
 * Rewrites the numbers of blend statements for bodies that are placed in space. expressed_in_space
 * knows for each verb which numbers are lengths, positions or belong to a side, and has a
 * space_view change them in place. Lengths are scaled and positions moved, and a reflection also
 * exchanges left and right. can_be_placed tells beforehand which scenarios allow this.
 */
#include "tests/runner/placement.hpp"

#include <algorithm>
#include <utility>

#include "tests/support/shapes.hpp"

namespace qel {

namespace scenarios {
namespace {

constexpr int first_version_in_space = 11;

// Works directly on the vector it was given and keeps references, so both the numbers and the
// placement must outlive it.
class space_view {
 public:
  space_view(std::vector<double>& numbers, QELtransf const& placement) : numbers_(numbers), placement_(placement) {}

  // With a step of 4, lengths(3, 2, 4) scales the numbers at 3 and 7.
  void lengths(std::size_t first, std::size_t count, std::size_t step = 1) {
    for (std::size_t i = 0; i < count; ++i) numbers_[first + i * step] *= placement_.scaling();
  }

  void position(std::size_t first) {
    QELposition const placed = position_at(numbers_, first) * placement_;
    for (int axis = 0; axis < 3; ++axis) numbers_[first + axis] = placed[axis];
  }

  // Lengths that belong to the left and to the right.
  void sides(std::size_t left, std::size_t right, std::size_t count = 1) {
    lengths(left, count);
    lengths(right, count);
    if (!placement_.reflect()) return;
    // The numbers 1 2 3 4 under a mirrored scale of 10 become 30 40 10 20 with sides(0, 2, 2). The
    // two ranges may not overlap.
    std::swap_ranges(numbers_.begin() + left, numbers_.begin() + left + count, numbers_.begin() + right);
  }

  // By which the left is ahead of the right.
  void difference(std::size_t index) {
    lengths(index, 1);
    // Subtracted from zero rather than negated, so that 0 does not become -0.
    if (placement_.reflect()) numbers_[index] = 0.0 - numbers_[index];
  }

 private:
  std::vector<double>& numbers_;
  QELtransf const& placement_;
};

// Leaves the position from 6 on alone, as the chain is looked up in the body's own coordinates.
void express_chamfer(space_view& view) {
  view.sides(0, 2, 2);
  view.sides(4, 5);
}

void express_radius(statement& step, space_view& view, QELtransf const& placement) {
  std::size_t const count = step.numbers.size() - 3;  // The place from which the chain runs comes last.
  if (step.name == "chamfer") return express_chamfer(view);
  // Only the radii, at every second place, are lengths. The parameters between them stay as they
  // are.
  if (step.name == "params") return view.lengths(1, count / 2, 2);
  if (step.name != "ellipse") return view.lengths(0, count);
  // The two angles after the four lengths do not change with the scale.
  view.lengths(0, 4);
  if (placement.reflect()) step.text = step.text == "left" ? "right" : "left";
}

}  // namespace

// Works on its own copy of the statement, so the caller's scenario can be run again. Verbs that
// are not listed keep their numbers.
statement expressed_in_space(statement step, QELtransf const& placement) {
  space_view view(step.numbers, placement);
  switch (step.action) {
    case verb::round:
    case verb::set_round:
    case verb::set_rolling_round:
    case verb::set_ee_round: view.lengths(0, 1); break;
    case verb::chamfer:
    case verb::set_chamfer: view.sides(0, 1); break;
    case verb::set_back_round:
    case verb::set_stopped_round:
      view.lengths(0, 2);
      view.difference(2);
      break;
    case verb::set_stopped_chamfer:
      view.sides(0, 1);
      view.lengths(2, 1);
      view.difference(3);
      break;
    case verb::set_vblend: view.lengths(1, 1); break;
    case verb::set_ee_blend:
      view.lengths(0, 2);
      view.position(2);
      view.position(5);
      break;
    case verb::set_var_round:
    case verb::set_tvk_round: view.lengths(0, 2); break;
    case verb::set_stopped_var_round:
      view.lengths(0, 3);
      view.difference(3);
      break;
    case verb::set_tvk: express_radius(step, view, placement); break;
    case verb::tvk_chamfer: express_chamfer(view); break;
    case verb::round_through:
      view.lengths(3, step.numbers.size() / 4, 4);
      // Each point moves with the body; the radius behind it was scaled above.
      for (std::size_t i = 0; i < step.numbers.size(); i += 4) view.position(i);
      break;
    default: break;
  }
  // Elsewhere it picks a holdline.
  if (!step.entities.empty() && !step.near.empty()) space_view(step.near, placement).position(0);
  return step;
}

// A scenario without a version statement can be placed; a single old version anywhere in it rules
// it out.
bool can_be_placed(scenario const& script) {
  return std::ranges::none_of(script.statements, [](statement const& step) {
    return step.action == verb::version && step.numbers[0] < first_version_in_space;
  });
}

}  // namespace scenarios

}  // namespace qel
