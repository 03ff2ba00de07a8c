/*
 * Checks a variable cross-section before use: its form first, then that it can be saved, then its
 * weights; a null one passes.
 */
#include "blnd/blend_api/section_check.hpp"

#include "kernel/base/tolerances.hpp"
#include "kernel/blend_surfaces/var_cross_section.hpp"
#include "kernel/model/api_checks.hpp"
#include "kernel/model/value_checks.hpp"

namespace qel {

void check_cross_section(var_cross_section const* section) {
  if (!section) return;
  check_range(shape_unknown, shape_chamfer, section->form(), "cross-section");
  check_savable([&] { save_cross_section(section); }, "cross-section");
  // Other forms end here; for thumbweights, neither side may be negative.
  if (section->form() != shape_thumbweights) return;
  for (double weight : {section->left_value(), section->right_value()})
    check_range(0.0, d3_large_value, weight, "thumbweight");
}

}  // namespace qel
