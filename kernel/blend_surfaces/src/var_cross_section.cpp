/*
 * Holds what follows from the form of a blend's section: its continuity, which of its values scale
 * with the model, and its record. The two values mean different things from form to form, so the
 * methods look at the form first.
 */
#include "kernel/blend_surfaces/var_cross_section.hpp"

#include "kernel/base/debug.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/base/transf.hpp"

namespace qel {

section_continuity var_cross_section::continuity() const {
  switch (form_) {
    case shape_chamfer: return section_position_continuous;
    case shape_rounded_chamfer:
      // A setback of zero on either side costs the slope continuity of the whole section.
      return left_ != 0.0 && right_ != 0.0 ? section_slope_continuous : section_position_continuous;
    case shape_thumbweights:
      // The smaller weight decides, so weights of 1 and 0 give continuity of position only.
      return std::min(left_, right_) < QELresnor ? section_position_continuous : section_slope_continuous;
    case shape_curvature_continuous: return section_curvature_continuous;
    default: return section_slope_continuous;
  }
}

void var_cross_section::transform(QELtransf const& transf) {
  // Only a rounded chamfer holds lengths here. Thumbweights must stay as they are when the model
  // is scaled.
  if (form_ != shape_rounded_chamfer) return;
  left_ *= transf.scaling();
  right_ *= transf.scaling();
}

void var_cross_section::save() const {
  write_int(form_);
  write_real(left_);
  write_real(right_);
}

var_cross_section var_cross_section::restore() {
  auto const form = static_cast<cross_section_forms>(read_int(shape_unknown, shape_chamfer));
  double const left = read_real();
  return {form, left, read_real()};
}

void var_cross_section::debug(char const* title, FILE* file) const {
  static constexpr char const* names[] = {
      "unknown", "circular", "thumbweights", "elliptical", "rounded chamfer", "curvature continuous", "chamfer"};
  // The names have to stay in the order of the enumeration, beginning with shape_unknown.
  orvo_fprintf(file, "%s%s section", title, names[form_ - shape_unknown]);
  if (form_ == shape_thumbweights || form_ == shape_rounded_chamfer) orvo_fprintf(file, " %g %g", left_, right_);
  orvo_fprintf(file, "\n");
}

// A flag goes first, so that a missing section can be told apart when restoring.
void save_cross_section(var_cross_section const* saved) {
  write_int(saved != nullptr);
  if (saved) saved->save();
}

std::unique_ptr<var_cross_section> restore_cross_section() {
  if (!read_int(0, 1)) return nullptr;
  return std::make_unique<var_cross_section>(var_cross_section::restore());
}

}  // namespace qel
