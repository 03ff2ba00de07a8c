// The curves along which a blend surface meets its supports.
#pragma once

#include "kernel/blend_surfaces/blend_section.hpp"
#include "kernel/geometry/procedural_curves.hpp"

namespace qel {

// A line of a blend surface that runs in v. The blend surface is its first surface.
class blend_int_cur : public par_int_cur {
 protected:
  using par_int_cur::par_int_cur;
  blend_int_cur() = default;
};

// The exact spring, parametrised by v. A surface support is its second surface.
class spring_int_cur final : public blend_int_cur {
 public:
  // Raises unless the surface is a spline on a blend_spl_sur with a v range.
  spring_int_cur(surface const& blend, blend_surface_side side);

  blend_surface_side side() const { return side_; }

  char const* type_name() const override { return "spring_curve"; }
  std::size_t size() const override { return sizeof(*this) + common_size(); }
  use_handle<int_cur> copy() const override;
  void extend(QELinterval const& wanted) override;
  void save_data() const override;
  static use_handle<subtype_object> restore();

 private:
  spring_int_cur() = default;
  void take_support();

  blend_surface_side side_ = blend_left;
};

}  // namespace qel
