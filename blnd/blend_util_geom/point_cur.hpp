// A spine or spring: a curve with the surfaces and pcurves that go with it or, where the blend degenerates, a point.
//
// Both classes are values: they copy whatever they are given and own those copies. The pointers that they hand out
// stay theirs. An accessor or setter used on the wrong kind raises BL_POINT_CUR or BL_POINT_CUR_SURF.
#pragma once

#include <cstdio>
#include <memory>
#include <optional>

#include "kernel/base/box.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/param.hpp"

namespace qel {

class curve;
class pcurve;
class sphere;
class surface;

enum pc_type { pc_unset, pc_curve, pc_point, pc_impossible };

class point_cur {
 public:
  point_cur();
  point_cur(QELposition const& point, double t, opt_ref<QELpar_pos const> uv = NULL_REF);
  // The curve with an unbounded range.
  explicit point_cur(curve const& cur);
  // The curve, over its range within the box.
  point_cur(opt_ref<curve const> cur, opt_ref<QELbox const> box, opt_ref<surface const> aux = NULL_REF,
            opt_ref<surface const> other = NULL_REF, opt_ref<pcurve const> on_blend = NULL_REF,
            opt_ref<pcurve const> on_other = NULL_REF);
  point_cur(opt_ref<curve const> cur, QELinterval const& range, opt_ref<surface const> aux = NULL_REF,
            opt_ref<surface const> other = NULL_REF, opt_ref<pcurve const> on_blend = NULL_REF,
            opt_ref<pcurve const> on_other = NULL_REF);
  point_cur(point_cur const& other);
  point_cur(point_cur&& other) noexcept;
  point_cur& operator=(point_cur other) noexcept;
  ~point_cur();

  pc_type kind() const { return kind_; }
  bool is_curve() const { return kind_ == pc_curve; }
  bool is_point() const { return kind_ == pc_point; }

  // What belongs to a curve; each may be null.
  curve* cur() const;
  surface* aux_surf() const;
  surface* other_surf() const;
  pcurve* bl_pcur() const;     // On the blend surface.
  pcurve* other_pcur() const;  // On the other surface.
  pcurve* bl_pcur_for_update() const { return bl_pcur(); }
  pcurve* other_pcur_for_update() const { return other_pcur(); }
  void set_cur(opt_ref<curve const> cur);
  void set_aux_surf(opt_ref<surface const> sf);
  void set_other_surf(opt_ref<surface const> sf);
  void set_bl_pcur(opt_ref<pcurve const> pc);
  void set_other_pcur(opt_ref<pcurve const> pc);

  // The position of a point.
  QELposition pos() const;
  QELpar_pos const* pos_uv() const;

  // The range of the curve. That of a point holds only its parameter.
  QELinterval range() const;

  // These do not ask whether it is a curve or a point.
  curve* cur_for_update() const { return cur_.get(); }
  QELinterval& range_for_update() { return range_; }
  void set_range(QELinterval const& range) { range_ = range; }
  void set_pos_uv(opt_ref<QELpar_pos const> uv);
  void declare_impossible() { kind_ = pc_impossible; }
  // Reverses a curve, with its range, its pcurves and its auxiliary surface; leaves any other kind alone.
  void negate();

  // Whether the two are distinct parallel lines.
  bool parallel(point_cur const& other) const;
  // Whether they are two circles, or a circle and a point, on one axis.
  bool coaxial(point_cur const& other) const;
  // Whether it is a circle or a point on the sphere.
  bool on_sphere(sphere const& ball) const;

  void debug(char const* prefix, FILE* file) const;

 private:
  void require(pc_type kind) const;

  pc_type kind_ = pc_unset;
  std::unique_ptr<curve> cur_;
  QELinterval range_;
  std::unique_ptr<surface> aux_surf_;
  std::unique_ptr<surface> other_surf_;
  std::unique_ptr<pcurve> bl_pcur_;
  std::unique_ptr<pcurve> other_pcur_;
  QELposition pos_;
  std::optional<QELpar_pos> uv_;
};

enum pcs_type { pcs_unset, pcs_surface, pcs_point_curve };

// A surface, or the curve or point to which it has collapsed.
class point_cur_surf {
 public:
  point_cur_surf();
  explicit point_cur_surf(surface const& sf);
  explicit point_cur_surf(point_cur pc);
  point_cur_surf(point_cur_surf const& other);
  point_cur_surf(point_cur_surf&& other) noexcept;
  point_cur_surf& operator=(point_cur_surf other) noexcept;
  ~point_cur_surf();

  pcs_type kind() const { return kind_; }
  bool is_surface() const { return kind_ == pcs_surface; }
  bool is_curve() const { return kind_ == pcs_point_curve && pc_.is_curve(); }
  bool is_point() const { return kind_ == pcs_point_curve && pc_.is_point(); }

  surface* surf() const;
  point_cur const& pc() const;
  curve* cur() const;
  QELposition pos() const;

  void debug(char const* prefix, FILE* file) const;

 private:
  pcs_type kind_ = pcs_unset;
  point_cur pc_;
  std::unique_ptr<surface> surf_;
};

}  // namespace qel
