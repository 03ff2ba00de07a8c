// The boundary representation: body, lump, shell, face, loop, coedge, edge, vertex; and wires.
//
// Setters back up and set one link. They validate nothing, accept null, and never set the link that leads back, so a
// body may pass through any state. Constructors do claim what they are given, as each says. lose() ends one entity
// only; see deletion.hpp for whole structures and ranges.hpp for walking them.
//
// A face lies to the left of its coedges, seen against its outward normal. An edge's parameter is its curve's, negated
// when the edge is REVERSED; a coedge's is its edge's, negated when the coedge is REVERSED. Both ascend from start to
// end.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "kernel/base/box.hpp"
#include "kernel/base/interval.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/pointer_list.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/model/entity.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/sense.hpp"

namespace qel {

class COEDGE;
class EDGE;
class FACE;
class LOOP;
class LUMP;
class SHELL;
class TCOEDGE;
class TEDGE;
class TVERTEX;
class VERTEX;
class VOID_LIST;
class WIRE;
class boxed_loops;

enum face_sides { single_sided = 0, double_sided = 1 };
// For a double-sided face: whether there is void or material on both sides. A single-sided face answers
// void_on_both_sides.
enum sheet_content { void_on_both_sides = 0, material_on_both_sides = 1 };

// What has been recorded of an edge's convexity along its whole length.
enum EDGE_cvty {
  edge_cvty_concave = 0,
  edge_cvty_tangent_concave = 1,
  edge_cvty_tangent = 2,
  edge_cvty_tangent_convex = 3,
  edge_cvty_convex = 4,
  edge_cvty_knife_concave = 5,
  edge_cvty_knife = 6,
  edge_cvty_knife_convex = 7,
  edge_cvty_tangent_inflect = 8,
  edge_cvty_unknown = 9,
  edge_cvty_mixed = 10
};
constexpr bool is_tangent_cvty(EDGE_cvty convexity) {
  return convexity == edge_cvty_tangent_concave || convexity == edge_cvty_tangent ||
         convexity == edge_cvty_tangent_convex || convexity == edge_cvty_tangent_inflect;
}

class BODY : public ENTITY {
  QEL_ENTITY_CLASS(BODY, ENTITY, "body");

 public:
  // Each claims the whole list.
  explicit BODY(LUMP* lumps = nullptr);
  explicit BODY(WIRE* wires);

  LUMP* lump() const { return lump_; }
  WIRE* wire() const { return wire_; }
  TRANSFORM* transform() const { return transform_; }
  void set_lump(LUMP* lump) { set_field(lump_, lump); }
  void set_wire(WIRE* wire) { set_field(wire_, wire); }
  // Takes the new one over and loses the old one. A TRANSFORM belongs to one body.
  void set_transform(TRANSFORM* transform);

  // See pattern.hpp. Only a pattern whose copies are still alike counts.
  bool contains_pattern() const;
  // Lists each pattern, and the faces of its seed.
  void find_pattern_seeds(VOID_LIST& patterns, std::vector<ENTITY_LIST>& seeds) const;
  // Takes the copies away.
  void undo_patterns();

  // Loses the transform too.
  void lose() override;
  void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(BODY const& source, entity_map const& copies);

 private:
  static TRANSFORM* taken(TRANSFORM* transform);

  LUMP* lump_ = nullptr;
  WIRE* wire_ = nullptr;
  TRANSFORM* transform_ = nullptr;
};
QEL_ENTITY_NAMES(BODY);

class LUMP : public ENTITY {
  QEL_ENTITY_CLASS(LUMP, ENTITY, "lump");

 public:
  // Claims the whole list of shells.
  explicit LUMP(SHELL* shells = nullptr, LUMP* next = nullptr);

  SHELL* shell() const { return shell_; }
  LUMP* next() const { return next_; }
  BODY* body() const { return body_; }
  ENTITY* owner() const override { return body_; }
  void set_shell(SHELL* shell) { set_field(shell_, shell); }
  void set_next(LUMP* next) { set_field(next_, next); }
  void set_body(BODY* body) { set_field(body_, body); }

  void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(LUMP const& source, entity_map const& copies);

 private:
  SHELL* shell_;
  LUMP* next_;
  BODY* body_ = nullptr;
};
QEL_ENTITY_NAMES(LUMP);

class SHELL : public ENTITY {
  QEL_ENTITY_CLASS(SHELL, ENTITY, "shell");

 public:
  // Claims the whole list of faces.
  explicit SHELL(FACE* faces = nullptr, SHELL* next = nullptr);

  FACE* face() const { return face_; }
  WIRE* wire() const { return wire_; }
  SHELL* next() const { return next_; }
  LUMP* lump() const { return lump_; }
  ENTITY* owner() const override { return lump_; }
  void set_face(FACE* face) { set_field(face_, face); }
  void set_wire(WIRE* wire) { set_field(wire_, wire); }
  void set_next(SHELL* next) { set_field(next_, next); }
  void set_lump(LUMP* lump) { set_field(lump_, lump); }

  void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(SHELL const& source, entity_map const& copies);

 private:
  FACE* face_;
  WIRE* wire_ = nullptr;
  SHELL* next_;
  LUMP* lump_ = nullptr;
};
QEL_ENTITY_NAMES(SHELL);

// Connected edges without faces, in a body or a shell. Its coedges are those that next and previous lead to.
class WIRE : public ENTITY {
  QEL_ENTITY_CLASS(WIRE, ENTITY, "wire");

 public:
  // Claims the coedges.
  explicit WIRE(COEDGE* coedge = nullptr, WIRE* next = nullptr);

  COEDGE* coedge() const { return coedge_; }
  WIRE* next() const { return next_; }
  ENTITY* owner() const override { return owner_; }
  // Null when the owner is of the other kind.
  BODY* body() const { return entity_cast<BODY>(owner_); }
  SHELL* shell() const { return entity_cast<SHELL>(owner_); }
  void set_coedge(COEDGE* coedge) { set_field(coedge_, coedge); }
  void set_next(WIRE* next) { set_field(next_, next); }
  void set_owner(ENTITY* owner) { set_field(owner_, owner); }
  void set_body(BODY* body) { set_owner(body); }
  void set_shell(SHELL* shell) { set_owner(shell); }

  void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(WIRE const& source, entity_map const& copies);

 private:
  COEDGE* coedge_;
  WIRE* next_;
  ENTITY* owner_ = nullptr;
};
QEL_ENTITY_NAMES(WIRE);

// A face or an edge, with the box that boxes.hpp keeps on it. The setters that can change the box drop it; after
// changing an equation in place, drop it with set_bound(nullptr).
class boxed_entity : public ENTITY {
 public:
  // Null when none is stored.
  QELbox const* bound() const { return box_ ? &*box_ : nullptr; }
  void set_bound(QELbox const* box) const;

 private:
  mutable std::optional<QELbox> box_;
};

class FACE : public boxed_entity {
  QEL_ENTITY_CLASS(FACE, ENTITY, "face");

 public:
  // Claims the whole list of loops. A face without loops is its whole surface.
  explicit FACE(LOOP* loops = nullptr, FACE* next = nullptr, SURFACE* geometry = nullptr,
                relative_sense sense = FORWARD);

  LOOP* loop() const { return loop_; }
  FACE* next() const { return next_; }
  SHELL* shell() const { return shell_; }
  ENTITY* owner() const override { return shell_; }
  geometry_link<SURFACE> geometry() const { return {geometry_, *this}; }
  relative_sense sense() const { return sense_; }
  face_sides sides() const { return sides_; }
  sheet_content cont() const { return sides_ == double_sided ? cont_ : void_on_both_sides; }

  void set_loop(LOOP* loop);
  void set_next(FACE* next) { set_field(next_, next); }
  void set_shell(SHELL* shell) { set_field(shell_, shell); }
  void set_geometry(SURFACE* geometry);
  void set_sense(relative_sense sense);
  void set_sides(face_sides sides) { set_field(sides_, sides); }
  void set_cont(sheet_content cont) { set_field(cont_, cont); }

  // A face that has many loops keeps their boxes for as long as its own. Null when none are stored.
  std::shared_ptr<boxed_loops const> loop_bounds() const { return bound() ? loop_bounds_ : nullptr; }
  void set_bound(QELbox const* box, std::shared_ptr<boxed_loops const> loops = {}) const;
  // Drops the box because a loop has changed, or the list of loops, for which it may be null. The boxes of the other
  // loops still hold.
  void drop_bound_of(LOOP const* loop) const;
  std::shared_ptr<boxed_loops const> const& former_loop_bounds() const { return loop_bounds_; }
  // Their serial numbers, since some may be gone; 0 for the list.
  std::vector<std::uint64_t> const& loops_without_bounds() const { return dropped_; }

  void lose() override;
  void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(FACE const& source, entity_map const& copies);
  void transform_geometry(QELtransf const& transform) override;

 private:
  LOOP* loop_;
  FACE* next_;
  SHELL* shell_ = nullptr;
  SURFACE* geometry_ = nullptr;
  relative_sense sense_;
  face_sides sides_ = single_sided;
  sheet_content cont_ = void_on_both_sides;
  mutable std::shared_ptr<boxed_loops const> loop_bounds_;
  mutable std::vector<std::uint64_t> dropped_;
};
QEL_ENTITY_NAMES(FACE);

class LOOP : public ENTITY {
  QEL_ENTITY_CLASS(LOOP, ENTITY, "loop");

 public:
  // Claims the whole ring of coedges.
  explicit LOOP(COEDGE* start = nullptr, LOOP* next = nullptr);

  COEDGE* start() const { return start_; }
  LOOP* next() const { return next_; }
  FACE* face() const { return face_; }
  ENTITY* owner() const override { return face_; }
  void set_start(COEDGE* start);
  void set_next(LOOP* next);
  void set_face(FACE* face);

  void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(LOOP const& source, entity_map const& copies);

 private:
  COEDGE* start_;
  LOOP* next_;
  FACE* face_ = nullptr;
};
QEL_ENTITY_NAMES(LOOP);

class COEDGE : public ENTITY {
  QEL_ENTITY_CLASS(COEDGE, ENTITY, "coedge");

 public:
  // Links both neighbours to itself, and becomes the edge's coedge if it has none, else the partner of that coedge. It
  // has no owner yet.
  explicit COEDGE(EDGE* edge = nullptr, relative_sense sense = FORWARD, COEDGE* previous = nullptr,
                  COEDGE* next = nullptr);

  COEDGE* next() const { return next_; }
  COEDGE* previous() const { return previous_; }
  // The next in the ring round the edge; null, never itself, on a free edge.
  COEDGE* partner() const { return partner_; }
  EDGE* edge() const { return edge_; }
  relative_sense sense() const { return sense_; }
  PCURVE* geometry() const { return geometry_; }
  ENTITY* owner() const override { return owner_; }
  // Each is null when there is none.
  LOOP* loop() const { return in_loop_ ? static_cast<LOOP*>(owner_) : nullptr; }
  WIRE* wire() const { return entity_cast<WIRE>(owner_); }
  FACE* face() const { return loop() ? loop()->face() : nullptr; }
  VERTEX* start() const;
  VERTEX* end() const;

  void set_next(COEDGE* next);
  void set_previous(COEDGE* previous);
  void set_partner(COEDGE* partner) { set_field(partner_, partner); }
  void set_edge(EDGE* edge);
  virtual void set_sense(relative_sense sense);
  virtual void set_geometry(PCURVE* geometry);
  void set_owner(ENTITY* owner);
  void set_loop(LOOP* loop) { set_owner(loop); }
  void set_wire(WIRE* wire) { set_owner(wire); }

  virtual QELinterval param_range() const;
  double start_param() const { return param_range().start_pt(); }
  double end_param() const { return param_range().end_pt(); }
  // Those of the vertices; for a tolerant coedge, the ends of its own curve.
  virtual QELposition start_pos() const;
  virtual QELposition end_pos() const;
  // The edge's.
  double get_tolerance() const;
  // A copy of the edge's curve that runs with the coedge and has its parameter; null when the edge has none.
  std::unique_ptr<curve> oriented_curve() const;

  void lose() override;
  void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(COEDGE const& source, entity_map const& copies);

 private:
  COEDGE* next_;
  COEDGE* previous_;
  COEDGE* partner_ = nullptr;
  EDGE* edge_;
  ENTITY* owner_ = nullptr;
  PCURVE* geometry_ = nullptr;
  relative_sense sense_;
  bool in_loop_ = false;  // spares the commonest question a type test
};
QEL_ENTITY_NAMES(COEDGE);

class EDGE : public boxed_entity {
  QEL_ENTITY_CLASS(EDGE, ENTITY, "edge");

 public:
  // Becomes the (first) edge that each vertex records. The range is in the edge's parameter.
  explicit EDGE(VERTEX* start = nullptr, VERTEX* end = nullptr, CURVE* geometry = nullptr,
                relative_sense sense = FORWARD, EDGE_cvty convexity = edge_cvty_unknown,
                opt_ref<QELinterval const> range = NULL_REF);

  VERTEX* start() const { return start_; }
  VERTEX* end() const { return end_; }
  // The vertex at the end that `vertex` is not at.
  VERTEX* other_vertex(VERTEX const* vertex) const { return vertex == start_ ? end_ : start_; }
  // Any one of its coedges, of either sense.
  COEDGE* coedge() const { return coedge_; }
  // The first of them in the face, or null.
  COEDGE* coedge(FACE const* face) const;
  ENTITY* owner() const override { return coedge_; }
  geometry_link<CURVE> geometry() const { return {geometry_, *this}; }
  relative_sense sense() const { return sense_; }
  EDGE_cvty get_convexity() const { return convexity_; }

  // These four drop the range and the box, even when the value is the same.
  void set_start(VERTEX* start);
  void set_end(VERTEX* end);
  void set_geometry(CURVE* geometry);
  void set_sense(relative_sense sense);
  void set_coedge(COEDGE* coedge) { set_field(coedge_, coedge); }
  void set_convexity(EDGE_cvty convexity) { set_field(convexity_, convexity); }

  // Unless it was set, derived from the vertices when first asked for and then the same to the bit. On a periodic curve
  // it runs forward from the start, for a whole period when the ends coincide. Without a curve it is 0 to 0.
  QELinterval param_range() const {
    if (given_range_.finite()) return given_range_;
    return range_ ? *range_ : store_derived_range();
  }
  // Whether it was set as a whole.
  bool has_given_range() const { return given_range_.finite(); }
  double start_param() const { return param_range().start_pt(); }
  double end_param() const { return param_range().end_pt(); }
  // NULL_REF drops the range. An end without a bound is derived.
  void set_param_range(opt_ref<QELinterval const> range);
  // The same stretch in the curve's own parameter.
  QELinterval curve_range() const { return sense_ == REVERSED ? -param_range() : param_range(); }

  // The ends are the positions of the vertices.
  QELposition start_pos() const;
  QELposition end_pos() const;
  QELposition mid_pos() const;
  // With respect to the edge's parameter; zero without a curve.
  QELvector start_deriv() const;
  QELvector end_deriv() const;
  // Zero without a curve.
  double length() const;
  // Whether the ends coincide, be they one vertex or two.
  bool closed() const;
  // Closed, on a periodic curve.
  bool periodic() const;
  // 0 unless tolerant.
  virtual double get_tolerance() const { return 0.0; }
  // A copy of the curve that runs with the edge and has its parameter; null when there is none.
  std::unique_ptr<curve> oriented_curve() const;

  // Drops a derived range, and the boxes of the edge and its faces.
  void vertex_moved();

  void lose() override;
  void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(EDGE const& source, entity_map const& copies);
  void transform_geometry(QELtransf const& transform) override;
  void drop_boxes() const;

 private:
  QELinterval derive_range() const;
  QELinterval store_derived_range() const;

  VERTEX* start_;
  VERTEX* end_;
  COEDGE* coedge_ = nullptr;
  CURVE* geometry_ = nullptr;
  QELinterval given_range_{interval_infinite};
  mutable std::optional<QELinterval> range_;
  EDGE_cvty convexity_;
  relative_sense sense_;
};
QEL_ENTITY_NAMES(EDGE);

// A vertex records one edge of each separate fan of faces round it: one in all where the body is manifold.
class VERTEX : public ENTITY {
  QEL_ENTITY_CLASS(VERTEX, ENTITY, "vertex");

 public:
  explicit VERTEX(APOINT* geometry = nullptr);

  geometry_link<APOINT> geometry() const { return {geometry_, *this}; }
  QELposition const& position() const { return geometry()->coords(); }
  void set_geometry(APOINT* geometry);

  int count_edges() const { return static_cast<int>(edges_.size()); }
  // Null outside the count.
  EDGE* edge(int index = 0) const { return index >= 0 && index < count_edges() ? edges_[index] : nullptr; }
  ENTITY* owner() const override { return edge(); }
  bool edge_linked(EDGE const* edge) const;
  // Makes it the only one recorded; null leaves none.
  void set_edge(EDGE* edge);
  void add_edge(EDGE* edge);
  void delete_edge(EDGE const* edge);
  // Does nothing unless the old edge is recorded.
  void replace_edge(EDGE const* old_edge, EDGE* new_edge);

  // 0 unless tolerant.
  virtual double get_tolerance() const { return 0.0; }

  void lose() override;
  void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(VERTEX const& source, entity_map const& copies);

 private:
  APOINT* geometry_ = nullptr;
  pointer_list<EDGE> edges_;
};
QEL_ENTITY_NAMES(VERTEX);

inline VERTEX* COEDGE::start() const { return !edge_ ? nullptr : sense_ == FORWARD ? edge_->start() : edge_->end(); }
inline VERTEX* COEDGE::end() const { return !edge_ ? nullptr : sense_ == FORWARD ? edge_->end() : edge_->start(); }

// Null for null, and across a free edge.
inline FACE* face_across(COEDGE const* coedge) {
  return coedge && coedge->partner() ? coedge->partner()->face() : nullptr;
}

// A copy of the face's surface whose normal is the face's outward one; null for null.
std::unique_ptr<surface> outward_surface(FACE const* face);

// Tolerant topology: an edge or vertex that stands for a tube or ball round its geometry. While `update` is on, the
// stored tolerance is out of date and the next get_tolerance() measures it; otherwise the given value sticks.
class TEDGE : public EDGE {
  QEL_ENTITY_CLASS(TEDGE, EDGE, "tolerant_edge");

 public:
  explicit TEDGE(VERTEX* start = nullptr, VERTEX* end = nullptr, CURVE* geometry = nullptr,
                 relative_sense sense = FORWARD, EDGE_cvty convexity = edge_cvty_unknown,
                 opt_ref<QELinterval const> range = NULL_REF, double tolerance = 0.0);

  double get_tolerance() const override;
  void set_tolerance(double tolerance, bool update = false);
  void set_update(bool update) { set_field(update_, update); }

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(TEDGE const& source, entity_map const& copies);
  void transform_geometry(QELtransf const& transform) override;

 private:
  mutable double tolerance_;
  mutable bool update_ = false;
};
QEL_ENTITY_NAMES(TEDGE);

class TVERTEX : public VERTEX {
  QEL_ENTITY_CLASS(TVERTEX, VERTEX, "tolerant_vertex");

 public:
  explicit TVERTEX(APOINT* geometry = nullptr, double tolerance = 0.0) : VERTEX(geometry), tolerance_(tolerance) {}

  double get_tolerance() const override;
  void set_tolerance(double tolerance, bool update = false);
  void set_update(bool update) { set_field(update_, update); }

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(TVERTEX const& source, entity_map const& copies);
  void transform_geometry(QELtransf const& transform) override;

 private:
  mutable double tolerance_;
  mutable bool update_ = false;
};
QEL_ENTITY_NAMES(TVERTEX);

// A coedge with a curve of its own, which lies in its face, runs with it and has its parameter.
class TCOEDGE : public COEDGE {
  QEL_ENTITY_CLASS(TCOEDGE, COEDGE, "tolerant_coedge");

 public:
  explicit TCOEDGE(EDGE* edge = nullptr, relative_sense sense = FORWARD, COEDGE* previous = nullptr,
                   COEDGE* next = nullptr, opt_ref<QELinterval const> range = NULL_REF);

  // The edge's, unless one was set.
  QELinterval param_range() const override;
  void set_param_range(opt_ref<QELinterval const> range);
  // Unless it was set, made when first asked for: from the pcurve, or else from the edge's curve. Null with neither.
  CURVE* get_3D_curve() const;
  void set_3D_curve(CURVE* geometry);
  // These two drop the coedge's own curve; a change of sense also negates a range that was set.
  void set_geometry(PCURVE* geometry) override;
  void set_sense(relative_sense sense) override;
  QELposition start_pos() const override;
  QELposition end_pos() const override;

  void lose() override;
  void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(TCOEDGE const& source, entity_map const& copies);
  void transform_geometry(QELtransf const& transform) override;

 private:
  std::optional<QELinterval> range_;
  CURVE* curve_ = nullptr;
  bool curve_given_ = false;
};
QEL_ENTITY_NAMES(TCOEDGE);

// Measuring needs the operations on topology, which fill these in as they load.
struct tolerant_topology_hooks {
  double (*edge_tolerance)(EDGE const*) = nullptr;
  double (*vertex_tolerance)(VERTEX const*) = nullptr;
};
extern tolerant_topology_hooks tolerance_hooks;

}  // namespace qel
