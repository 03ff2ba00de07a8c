// The classes of CURVE and SURFACE, one for each kind of equation. make_curve() and make_surface() choose among them.
#pragma once

#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/entity_fields.hpp"
#include "kernel/model/geometry_holders.hpp"

namespace qel {

// Holds the equation by value, which keeps its address through a roll-back.
template <class Holder, class Base, class Equation>
class equation_holder : public Holder {
 public:
  Equation const& equation() const { return equation_; }

 protected:
  // Shows the member and not the argument, which may be a temporary. The call stands in the body
  // because equation_ is built only after Holder; this-> is needed to find a name in a base that
  // depends on a template parameter.
  explicit equation_holder(Equation const& equation) : equation_(equation) { this->show(equation_); }
  // The copy has an equation of its own and must show that one, or it could stay tied to the
  // source's member.
  equation_holder(equation_holder const& source) : Holder(source), equation_(source.equation_) {
    this->show(equation_);
  }
  // Moving the source into Holder takes only its base part, so source.equation_ is still whole
  // when the next initialiser moves from it.
  equation_holder(equation_holder&& source) noexcept
      : Holder(std::move(source)), equation_(std::move(source.equation_)) {
    this->show(equation_);
  }

 private:
  // Accepts an equation of the same kind only, and the test of type() is what makes the cast
  // valid. A STRAIGHT offered an ellipse returns false and keeps its line; offered another
  // straight, it copies it into the existing member, so the address given to show() still holds.
  bool assign(Base const& equation) final {
    if (equation.type() != equation_.type()) return false;
    equation_ = static_cast<Equation const&>(equation);
    return true;
  }

  Equation equation_;
};

template <class Equation>
using curve_holder = equation_holder<CURVE, curve, Equation>;
template <class Equation>
using surface_holder = equation_holder<SURFACE, surface, Equation>;

class STRAIGHT : public curve_holder<straight> {
  QEL_ENTITY_CLASS(STRAIGHT, CURVE, "straight");

 public:
  explicit STRAIGHT(straight const& equation = {}) : equation_holder(equation) {}
  // Builds the equation first and delegates, so this route too ends in the base constructor that
  // calls show().
  STRAIGHT(QELposition const& root, QELvector const& direction) : STRAIGHT(straight(root, direction)) {}
};

class ELLIPSE : public curve_holder<ellipse> {
  QEL_ENTITY_CLASS(ELLIPSE, CURVE, "ellipse");

 public:
  explicit ELLIPSE(ellipse const& equation = {}) : equation_holder(equation) {}
};

class INTCURVE : public curve_holder<intcurve> {
  QEL_ENTITY_CLASS(INTCURVE, CURVE, "intcurve");

 public:
  explicit INTCURVE(intcurve const& equation = {}) : equation_holder(equation) {}
};

class DEGENERATE_CURVE : public curve_holder<degenerate_curve> {
  QEL_ENTITY_CLASS(DEGENERATE_CURVE, CURVE, "degenerate");

 public:
  explicit DEGENERATE_CURVE(degenerate_curve const& equation = degenerate_curve(QELposition()))
      : equation_holder(equation) {}
};

class PLANE : public surface_holder<plane> {
  QEL_ENTITY_CLASS(PLANE, SURFACE, "plane");

 public:
  explicit PLANE(plane const& equation = {}) : equation_holder(equation) {}
};

class CONE : public surface_holder<cone> {
  QEL_ENTITY_CLASS(CONE, SURFACE, "cone");

 public:
  explicit CONE(cone const& equation = {}) : equation_holder(equation) {}
};

class SPHERE : public surface_holder<sphere> {
  QEL_ENTITY_CLASS(SPHERE, SURFACE, "sphere");

 public:
  explicit SPHERE(sphere const& equation = {}) : equation_holder(equation) {}
};

class TORUS : public surface_holder<torus> {
  QEL_ENTITY_CLASS(TORUS, SURFACE, "torus");

 public:
  explicit TORUS(torus const& equation = {}) : equation_holder(equation) {}
};

class SPLINE : public surface_holder<spline> {
  QEL_ENTITY_CLASS(SPLINE, SURFACE, "spline");

 public:
  explicit SPLINE(spline const& equation = {}) : equation_holder(equation) {}
};

// Any other kind of surface. Its equation, alone among them, moves when it is rolled back.
class GENERAL_SURFACE : public SURFACE {
  QEL_ENTITY_CLASS(GENERAL_SURFACE, SURFACE, "general");

 public:
  // Stores a clone from copy_surf(), because the concrete kind is known only at run time and a
  // copy by value would slice it. With no argument the clone is of a default plane.
  explicit GENERAL_SURFACE(surface const& equation = plane()) : equation_(equation.copy_surf()) { show(*equation_); }
  GENERAL_SURFACE(GENERAL_SURFACE const& source) : SURFACE(source), equation_(source.equation_) { show(*equation_); }
  // When the body runs the surface already belongs to this object, so the member is dereferenced
  // and not the source.
  GENERAL_SURFACE(GENERAL_SURFACE&& source)
  noexcept : SURFACE(std::move(source)), equation_(std::move(source.equation_)) {
    show(*equation_);
  }

 private:
  bool assign(surface const& equation) override;

  clone_ptr<surface> equation_;
};

// These are compile-time constants, so they can serve as case labels in a switch on a type number.
inline constexpr int STRAIGHT_TYPE = STRAIGHT::class_type.number;
inline constexpr int ELLIPSE_TYPE = ELLIPSE::class_type.number;
inline constexpr int INTCURVE_TYPE = INTCURVE::class_type.number;
inline constexpr int PLANE_TYPE = PLANE::class_type.number;
inline constexpr int CONE_TYPE = CONE::class_type.number;
inline constexpr int SPHERE_TYPE = SPHERE::class_type.number;
inline constexpr int TORUS_TYPE = TORUS::class_type.number;
inline constexpr int SPLINE_TYPE = SPLINE::class_type.number;

}  // namespace qel
