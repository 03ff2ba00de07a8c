// Interpolates the slices of a blend in a stack of blends.
//
// Each slice takes many of those below it, so the work would multiply from level to level. But a slice is a smooth
// function of v, and quintics between solved ones follow it to far below any tolerance. Where they do not, steps are
// halved, and where they never do, as at a kink, each slice must be solved for.
#pragma once

#include <array>
#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "kernel/base/interval.hpp"
#include "kernel/blend_surfaces/blend_section.hpp"

namespace qel {

class slice_table {
 public:
  // Solves for a slice whose v and level are set. False if there is none.
  using solver = std::function<bool(v_bl_contacts& slice, int side)>;

  // No step runs over a joint. The slices that are interpolated have so many derivatives.
  slice_table(QELinterval const& range, std::vector<double> const& joints, int level);

  QELinterval const& range() const { return range_; }
  // Works beyond the range too. Nothing where the slice must be solved for.
  std::optional<v_bl_contacts> slice_at(double v, solver const& solve);

 private:
  static constexpr int none = -1;
  static constexpr int quantities = 24;
  static constexpr int orders = 4;  // An envelope needs a derivative of its centre more than it has itself.
  using row = std::array<double, quantities>;
  struct node {
    row value{}, rate{};
  };
  // A torn step lacks a slice at an end or in the middle, and a coarse one is too long.
  enum class state { untried, torn, coarse, fine, hopeless };
  struct step {
    double middle, half;
    int nodes[3] = {none, none, none};
    int halves[2] = {none, none};
    int depth = 0;
    int fruitless = 0;  // halvings in a row
    int requests = 0;
    double error = 0.0;
    state what = state::untried;
  };

  static step step_over(double from, double to);
  static bool is_short_enough(step& within);
  int first_step_at(double v);
  void open(int which, solver const& solve);
  int half_of(int whole, int which, solver const& solve);
  int add_node(double v, int side, solver const& solve);

  double period(int quantity) const;
  void interpolate(step const& within, double v, row (&found)[orders]) const;
  double cubic_error(step const& over) const;
  double quintic_error(step const& over, double v, node const& exact) const;
  v_bl_contacts written(double v, row const (&found)[orders]) const;

  QELinterval range_;
  std::vector<double> joints_;  // With the ends of the range.
  int level_;
  std::optional<v_bl_contacts> sample_;  // Knows the supports.
  std::vector<node> nodes_;
  std::vector<step> steps_;   // First those between the joints, in order.
  std::map<int, int> outer_;  // Those beyond the ends, by their number: -1 below the range, 1 above, and so on.
};

// How many slices have been interpolated since the program started.
long interpolated_slices();

}  // namespace qel
