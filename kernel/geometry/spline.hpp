// A surface given by a shared definition: a B-spline, or a procedural surface.
//
// Copies share the definition, and see what is done to it directly. Transforming or extending a spline gives it a
// definition of its own first. Negation only sets a flag.
#pragma once

#include "kernel/geometry/kinds.hpp"
#include "kernel/geometry/spl_sur.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

class spline final : public surface_kind<spline_type> {
 public:
  spline() = default;
  // A new definition or a shared one: `spline(new ruled_spl_sur(...))`. It is not evaluated here.
  explicit spline(use_handle<spl_sur> definition, bool reversed = false);
  explicit spline(std::unique_ptr<bs3_surf_def> shape);

  spline operator-() const;
  bool reversed() const { return reversed_; }
  spl_sur& get_spl_sur() const;  // The shared definition. Raises if undefined.
  spl_sur& own_spl_sur();        // No longer shared.
  // The definition if it is of this class, else null.
  template <class Kind>
  Kind* definition_as() const {
    return dynamic_cast<Kind*>(definition_.get());
  }

  bs3_surf_def const* sur() const { return definition_ ? &definition_->approximation() : nullptr; }
  bool sur_present() const { return definition_ && definition_->sur_present(); }
  double fitol() const { return get_spl_sur().fitol(); }

  std::string type_name() const override;
  bool undefined() const override { return !definition_; }
  std::size_t size() const override;
  std::unique_ptr<surface> copy_surf() const override;
  std::unique_ptr<surface> deep_copy() const override;
  spline& negate() override;
  spline& operator*=(QELtransf const& transf) override;
  bool same_shape(surface const& other, double tol) const override;
  bool left_handed_uv() const override { return reversed_; }
  QELposition evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side = 0,
                       int v_side = 0) const override;
  std::vector<double> discontinuities(int direction, int order) const override;
  QELunit_vector eval_normal(QELpar_pos const& uv) const override;
  surface_foot find_foot(QELposition const& point, opt_ref<QELpar_pos const> guess = NULL_REF,
                         foot_request request = {}) const override;
  QELinterval natural_range(int direction) const override;
  closed_forms natural_form(int direction) const override;
  bool singular(int direction, double value) const override;
  using surface::bound;
  QELbox bound(QELpar_box const& range) const override;
  void debug(char const* leader, FILE* file) const override;
  static spline restore_data();

 private:
  std::unique_ptr<curve> whole_param_line(int running_direction, double other_value) const override;
  void save_data() const override;

  use_handle<spl_sur> definition_;
  bool reversed_ = false;
};

// The definition of a surface if it is a spline of this class, else null.
template <class Kind>
Kind* spl_sur_of(surface const& s) {
  return SUR_is_spline(s) ? as<spline>(s).definition_as<Kind>() : nullptr;
}

inline bool SUR_is_spline_periodic(surface const& s) { return SUR_is_spline(s) && (s.periodic_u() || s.periodic_v()); }

}  // namespace qel
