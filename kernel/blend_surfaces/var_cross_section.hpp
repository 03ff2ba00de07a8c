// The shape of a variable blend's section between its contacts.
#pragma once

#include <cstdio>
#include <memory>
#include <utility>

namespace qel {

class QELtransf;

enum cross_section_forms : int {
  shape_unknown = -1,
  shape_circular = 0,
  shape_thumbweights = 1,
  shape_elliptical = 2,
  shape_rounded_chamfer = 3,
  shape_curvature_continuous = 4,
  shape_chamfer = 5
};

// How a section meets its supports.
enum section_continuity { section_position_continuous = 1, section_slope_continuous, section_curvature_continuous };

// A value. Two numbers go with some forms, the left side's first: the thumbweights, or the radii that round the corners
// of a chamfer, of which only the size counts and 0 leaves the corner sharp.
class var_cross_section {
 public:
  explicit var_cross_section(cross_section_forms form = shape_circular)
      : var_cross_section(form, form == shape_thumbweights ? 1.0 : 0.0, form == shape_thumbweights ? 1.0 : 0.0) {}
  var_cross_section(cross_section_forms form, double left, double right) : form_(form), left_(left), right_(right) {}

  cross_section_forms form() const { return form_; }
  double left_value() const { return left_; }
  double right_value() const { return right_; }
  section_continuity continuity() const;
  bool is_circular() const { return form_ == shape_circular; }

  void reverse() { std::swap(left_, right_); }
  void transform(QELtransf const& transf);
  bool operator==(var_cross_section const& other) const = default;
  void save() const;
  static var_cross_section restore();
  void debug(char const* title, FILE* file) const;

 private:
  cross_section_forms form_;
  double left_;
  double right_;
};

// Null is saved as such.
void save_cross_section(var_cross_section const* saved);
std::unique_ptr<var_cross_section> restore_cross_section();

}  // namespace qel
