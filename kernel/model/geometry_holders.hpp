// The entities that hold geometry for the topology: points, curves, surfaces, parameter curves and transforms.
//
// All but TRANSFORM are shared and use-counted. A new one has no uses; the geometry setters of the topology take and
// give up a use, and giving up the last loses it. The address of an equation stays the same through backups and
// roll-back.
#pragma once

#include <memory>
#include <vector>

#include "kernel/base/opt_ref.hpp"
#include "kernel/base/param.hpp"
#include "kernel/base/pointer_list.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/model/entity.hpp"

namespace qel {

class curve;
class pcurve;
class surface;

// Each owner counts as one use, and add() takes one without naming its holder. The counts roll back by themselves:
// calls made during a roll-back change nothing.
class shared_geometry : public ENTITY {
 public:
  void add() override;
  void remove(bool lose_if_zero = true) override;
  bool is_use_counted() const override { return true; }
  int use_count() const override { return unnamed_uses_ + static_cast<int>(owners_.size()); }

  // Each gives the number of owners afterwards, and does nothing more when repeated.
  int add_owner(ENTITY* owner);
  int remove_owner(ENTITY const* owner, bool lose_if_zero = true);
  pointer_list<ENTITY> const& owners() const { return owners_; }
  // The first owner.
  ENTITY* owner() const override { return owners_.empty() ? nullptr : owners_.front(); }

 protected:
  shared_geometry() = default;
  shared_geometry(shared_geometry const& source);
  shared_geometry(shared_geometry&& source) noexcept;

 private:
  pointer_list<ENTITY> owners_;
  int unnamed_uses_ = 0;
};

// Holds a use for a scope, so that geometry which nothing has taken by then is lost. Null is allowed.
template <class Geometry>
class geometry_use {
 public:
  explicit geometry_use(Geometry* geometry) : geometry_(geometry) {
    if (geometry_) geometry_->add();
  }
  geometry_use(geometry_use const&) = delete;
  geometry_use& operator=(geometry_use const&) = delete;
  ~geometry_use() {
    if (geometry_) geometry_->remove();
  }
  Geometry* get() const { return geometry_; }
  Geometry* operator->() const { return geometry_; }

 private:
  Geometry* geometry_;
};

class APOINT : public shared_geometry {
  QEL_ENTITY_CLASS(APOINT, ENTITY, "point");

 public:
  explicit APOINT(QELposition const& position = {}) : coords_(position) {}
  APOINT(double x, double y, double z) : coords_(x, y, z) {}

  QELposition const& coords() const { return coords_; }
  // Drops the derived ranges and the boxes of the edges that end here.
  void set_coords(QELposition const& position);
  void debug_ent(FILE* file) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(APOINT const& source, entity_map const& copies);
  void transform_geometry(QELtransf const& transform) override;

 private:
  QELposition coords_;
};
QEL_ENTITY_NAMES(APOINT);

[[noreturn]] void raise_missing_geometry(ENTITY const& owner);

// Made by make_curve(); the subclasses are in geometry_kinds.hpp.
class CURVE : public shared_geometry {
  QEL_ENTITY_CLASS(CURVE, ENTITY, "curve");

 public:
  curve const& equation() const { return *equation_; }
  // Backs up first.
  curve& equation_for_update();
  // A copy, transformed and reversed as asked.
  std::unique_ptr<curve> trans_curve(opt_ref<QELtransf const> transform = NULL_REF, bool reverse = false) const;
  void debug_ent(FILE* file) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(CURVE const& source, entity_map const& copies);
  void transform_geometry(QELtransf const& transform) override;
  // Every constructor of a subclass calls it, those that copy or move included.
  void show(curve const& equation) { equation_ = &equation; }

 private:
  // False when the curve is of another kind.
  virtual bool assign(curve const& equation) = 0;

  curve const* equation_ = nullptr;
};
QEL_ENTITY_NAMES(CURVE);

// Made by make_surface(); the subclasses are in geometry_kinds.hpp.
class SURFACE : public shared_geometry {
  QEL_ENTITY_CLASS(SURFACE, ENTITY, "surface");

 public:
  surface const& equation() const { return *equation_; }
  // Backs up first.
  surface& equation_for_update();
  // A copy, transformed and negated as asked. With a face's sense as the flag, its normal is the face's outward one.
  std::unique_ptr<surface> trans_surface(opt_ref<QELtransf const> transform = NULL_REF, bool reverse = false) const;
  void debug_ent(FILE* file) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(SURFACE const& source, entity_map const& copies);
  void transform_geometry(QELtransf const& transform) override;
  // Every constructor of a subclass calls it, those that copy or move included.
  void show(surface const& equation) { equation_ = &equation; }

 private:
  virtual bool assign(surface const& equation) = 0;

  surface const* equation_ = nullptr;
};
QEL_ENTITY_NAMES(SURFACE);

// What a face, an edge or a vertex says of its geometry: a plain pointer, null while there is none. An unfinished body
// is legal, so whoever looks through a null one gets an error that names the owner.
template <class Geometry>
class geometry_link {
 public:
  geometry_link(Geometry* geometry, ENTITY const& owner) : geometry_(geometry), owner_(owner) {}
  operator Geometry*() const { return geometry_; }
  Geometry* get() const { return geometry_; }
  Geometry* operator->() const {
    if (!geometry_) [[unlikely]]
      raise_missing_geometry(owner_);
    return geometry_;
  }

 private:
  Geometry* geometry_;
  ENTITY const& owner_;
};

// New entities of the right class, holding copies.
CURVE* make_curve(curve const& equation);
SURFACE* make_surface(surface const& equation);

bool is_STRAIGHT(ENTITY const* entity);
bool is_ELLIPSE(ENTITY const* entity);
bool is_INTCURVE(ENTITY const* entity);
bool is_PLANE(ENTITY const* entity);
bool is_CONE(ENTITY const* entity);
bool is_SPHERE(ENTITY const* entity);
bool is_TORUS(ENTITY const* entity);
bool is_SPLINE(ENTITY const* entity);

// A coedge's curve in its face's parameter space, parametrised like the coedge. It holds a pcurve of its own, or refers
// to one of the two that an intersection curve carries.
class PCURVE : public shared_geometry {
  QEL_ENTITY_CLASS(PCURVE, ENTITY, "pcurve");

 public:
  explicit PCURVE(pcurve const& equation);
  // Parameter curve 1 or 2 of the curve. A negative index, or `reversed`, gives it reversed.
  PCURVE(CURVE* source, int index, bool reversed = false, opt_ref<QELpar_vec const> offset = NULL_REF);

  // 0 for a pcurve of its own; negative when reversed.
  int index() const { return index_; }
  CURVE* ref_curve() const { return source_; }
  QELpar_vec const& offset() const { return offset_; }

  // Empty when the curve referred to has no such parameter curve.
  pcurve equation() const;
  std::unique_ptr<pcurve> trans_pcurve(opt_ref<QELtransf const> transform = NULL_REF, bool reverse = false) const;

  void set_def(pcurve const& equation);
  void set_def(CURVE* source, int index, bool reversed = false, opt_ref<QELpar_vec const> offset = NULL_REF);
  void negate();
  void shift(QELpar_vec const& offset);

  void lose() override;
  void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(PCURVE const& source, entity_map const& copies);
  void transform_geometry(QELtransf const& transform) override;

 private:
  PCURVE() = default;

  std::shared_ptr<pcurve const> own_;
  CURVE* source_ = nullptr;
  int index_ = 0;
  QELpar_vec offset_;
};
QEL_ENTITY_NAMES(PCURVE);

// Takes a body's own coordinates, in which all its geometry is stored, to the world's.
class TRANSFORM : public ENTITY {
  QEL_ENTITY_CLASS(TRANSFORM, ENTITY, "transform");

 public:
  explicit TRANSFORM(QELtransf const& transform = {}) : transform_(transform) {}

  QELtransf const& transform() const { return transform_; }
  void set_transform(QELtransf const& transform);

  // A body has it, and nobody else may delete it.
  bool is_in_use() const { return is_in_use_; }

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(TRANSFORM const& source, entity_map const& copies);

 private:
  friend class BODY;
  QELtransf transform_;
  bool is_in_use_ = false;
};
QEL_ENTITY_NAMES(TRANSFORM);

}  // namespace qel
