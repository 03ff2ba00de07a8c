// The geometry of one entity-entity blend: its surface, and how its cross-sections lie on it.
//
// A blend parameter is that of the surface along the blend, and so of both springs.
#pragma once

#include <memory>

#include "kernel/base/interval.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class SizeAccumulator;
class bl_point_curve;
class blend_int;
class blend_spl_sur;
class curve;
class support_entity;
class surface;

class blend_geom {
 public:
  blend_geom(blend_geom const&) = delete;
  blend_geom& operator=(blend_geom const&) = delete;
  virtual ~blend_geom();

  surface const& sf() const { return *surface_; }
  surface& sf() { return *surface_; }
  // The first of the blend's supports.
  support_entity* support() const { return support_; }

  // The curve from the right spring to the left one, through the contact.
  virtual std::unique_ptr<bl_point_curve> cross_curve(blend_int const* contact) const = 0;
  // The section: its reference point, the spine's point, and the normal of its plane, which points along the blend.
  void eval_xcrv_info(blend_int const* contact, opt_ref<QELposition> reference, opt_ref<QELposition> spine,
                      opt_ref<QELunit_vector> normal) const;
  virtual void eval_ent_ent(double t, opt_ref<QELposition> reference, opt_ref<QELposition> spine,
                            opt_ref<QELunit_vector> normal) const = 0;

  virtual QELinterval range() const = 0;
  // The period of the blend along its spine; 0 for an open one.
  virtual double period() const = 0;
  virtual double ref_param(QELposition const& near, opt_ref<double const> guess = NULL_REF) const = 0;
  // Raises BL_INTERNAL_ERR for an analytic surface, which needs no extension.
  virtual void extend(QELinterval const& wanted);
  // The path of the ball; null where there is no such curve.
  virtual bl_point_curve* spine() = 0;

  virtual void full_size(SizeAccumulator& total, bool count_self = true) const;

 protected:
  blend_geom(support_entity* support, std::unique_ptr<surface> shape);
  // A parameter line across the blend.
  std::unique_ptr<bl_point_curve> section_line(bool runs_in_u, double t, bool negate) const;

 private:
  std::unique_ptr<surface> surface_;
  support_entity* support_;
};

// The geometry of a blend whose surface is a blend spline, which runs in v.
class blend_geom_spl final : public blend_geom {
 public:
  // `first_is_left` says that the first support is on the surface's left side.
  blend_geom_spl(support_entity* support, std::unique_ptr<surface> shape, bool first_is_left);

  blend_spl_sur const& blend_spline() const;

  std::unique_ptr<bl_point_curve> cross_curve(blend_int const* contact) const override;
  void eval_ent_ent(double t, opt_ref<QELposition> reference, opt_ref<QELposition> spine,
                    opt_ref<QELunit_vector> normal) const override;
  QELinterval range() const override;
  double period() const override;
  double ref_param(QELposition const& near, opt_ref<double const> guess = NULL_REF) const override;
  void extend(QELinterval const& wanted) override;
  bl_point_curve* spine() override { return nullptr; }

 private:
  bool first_is_left_;
};

// The geometry of a blend on an analytic surface, along u or v.
class blend_geom_par final : public blend_geom {
 public:
  blend_geom_par(support_entity* support, std::unique_ptr<surface> shape, bool along_v);
  ~blend_geom_par() override;

  bool along_v() const { return along_v_; }

  std::unique_ptr<bl_point_curve> cross_curve(blend_int const* contact) const override;
  void eval_ent_ent(double t, opt_ref<QELposition> reference, opt_ref<QELposition> spine,
                    opt_ref<QELunit_vector> normal) const override;
  QELinterval range() const override;
  double period() const override;
  double ref_param(QELposition const& near, opt_ref<double const> guess = NULL_REF) const override;
  bl_point_curve* spine() override;
  void full_size(SizeAccumulator& total, bool count_self = true) const override;

 private:
  bool along_v_;
  std::unique_ptr<bl_point_curve> spine_;
};

// On the sphere of a ball that turns on the spot, along the circle where it touches a support all round. The other
// contact is a point, or lies on a circle too.
class blend_geom_ball final : public blend_geom {
 public:
  // The supports must have their springs. The blend sets out from the given parameter.
  blend_geom_ball(support_entity* support, std::unique_ptr<surface> shape, double start);
  ~blend_geom_ball() override;

  std::unique_ptr<bl_point_curve> cross_curve(blend_int const* contact) const override;
  void eval_ent_ent(double t, opt_ref<QELposition> reference, opt_ref<QELposition> spine,
                    opt_ref<QELunit_vector> normal) const override;
  QELinterval range() const override;
  double period() const override;
  double ref_param(QELposition const& near, opt_ref<double const> guess = NULL_REF) const override;
  bl_point_curve* spine() override { return spine_.get(); }

 private:
  curve const& circle() const;

  std::unique_ptr<bl_point_curve> spine_;
  double start_;
};

}  // namespace qel
