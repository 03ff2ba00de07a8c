/*
 * Holds the geometry of a model in entities: points, curves, surfaces, curves in parameter space
 * and transforms. Shared geometry tracks its users as a list of owners plus a count of unnamed
 * uses, and can be lost when the last of either goes. Setters take a backup before they write, and
 * do so after any check that may raise an error. Saving and restoring mirror each other field by
 * field, so a change to one side needs the same change, in the same order, on the other. Curves
 * and surfaces are read through a const equation and changed through a copy or through
 * equation_for_update.
 */
#include "kernel/model/geometry_holders.hpp"

#include <algorithm>

#include "kernel/base/debug.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/curve.hpp"
#include "kernel/base/messages/model.hpp"
#include "kernel/base/messages/topology.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/entity_error_info.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/geometry_kinds.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/src/history.hpp"
#include "kernel/model/src/links.hpp"

namespace qel {

QEL_ENTITY_DEFINE(APOINT);
QEL_ENTITY_DEFINE(CURVE);
QEL_ENTITY_DEFINE(STRAIGHT);
QEL_ENTITY_DEFINE(ELLIPSE);
QEL_ENTITY_DEFINE(INTCURVE);
QEL_ENTITY_DEFINE(DEGENERATE_CURVE);
QEL_ENTITY_DEFINE(SURFACE);
QEL_ENTITY_DEFINE(PLANE);
QEL_ENTITY_DEFINE(CONE);
QEL_ENTITY_DEFINE(SPHERE);
QEL_ENTITY_DEFINE(TORUS);
QEL_ENTITY_DEFINE(SPLINE);
QEL_ENTITY_DEFINE(GENERAL_SURFACE);
QEL_ENTITY_DEFINE(PCURVE);
QEL_ENTITY_DEFINE(TRANSFORM);

// Deleting an owner must not take its geometry along, since others may share it; that goes when
// its last use is removed.
void scan_geometry(ENTITY_LIST& list, SCAN_TYPE reason, ENTITY* geometry) {
  if (reason != SCAN_DELETE) list.add(geometry);
}

// Whatever is neither a face nor an edge is reported as lacking a point.
void raise_missing_geometry(ENTITY const& owner) {
  int const code = is_FACE(&owner) ? TOPO_NO_SURFACE : is_EDGE(&owner) ? API_NO_CURVE : MODEL_NO_POINT;
  sys_error(code, new entity_error_info(code, QEL_OUTCOME_FATAL, const_cast<ENTITY*>(&owner)));
}

// ---- Uses

shared_geometry::shared_geometry(shared_geometry const& source) : ENTITY(source) {
  // Only a twin takes over the users. An ordinary copy is a new entity that nobody uses yet, so it
  // must not inherit owners that still point to the source.
  if (!history::is_twin(*this)) return;
  owners_ = source.owners_;
  unnamed_uses_ = source.unnamed_uses_;
}

shared_geometry::shared_geometry(shared_geometry&& source) noexcept : ENTITY(source) {
  if (!history::is_twin(*this)) return;
  // The list is taken from the source, which is left without it; the count is merely copied.
  owners_ = std::move(source.owners_);
  unnamed_uses_ = source.unnamed_uses_;
}

// Raises an error for lost geometry, as a use of it could not bring it back. While history is
// frozen the count stays as it is.
void shared_geometry::add() {
  if (history::frozen()) return;
  if (is_lost()) sys_error(MODEL_LOST_ENTITY);
  backup();
  ++unnamed_uses_;
}

// Destructors call this.
void shared_geometry::remove(bool lose_if_zero) {
  if (history::frozen() || is_lost()) return;
  clean_up_model([&] {
    backup();
    // The count stops at zero, so a surplus call cannot make it negative. Named owners count as
    // uses too: with one owner left, dropping the last unnamed use loses nothing.
    if (unnamed_uses_ > 0) --unnamed_uses_;
    if (lose_if_zero && use_count() == 0) lose();
  });
}

// Null and repeated owners are ignored, so an owner that refers here twice is listed once and a
// single remove_owner takes it off. The answer is the number of owners either way.
int shared_geometry::add_owner(ENTITY* owner) {
  if (owner && !history::frozen() && std::ranges::find(owners_, owner) == owners_.end()) {
    if (is_lost()) sys_error(MODEL_LOST_ENTITY);
    backup();
    owners_.push_back(owner);
  }
  return static_cast<int>(owners_.size());
}

// An owner that is not listed changes nothing, not even through lose_if_zero: geometry without
// uses is lost only by a call that really removed one.
int shared_geometry::remove_owner(ENTITY const* owner, bool lose_if_zero) {
  if (!history::frozen() && std::ranges::find(owners_, owner) != owners_.end()) {
    backup();
    owners_.erase(owner);
    if (lose_if_zero && use_count() == 0) lose();
  }
  return static_cast<int>(owners_.size());
}

// ---- APOINT

void APOINT::set_coords(QELposition const& position) {
  backup();
  coords_ = position;
  // The new position is stored first, so that edges told of the move find it when they look. One
  // point may serve several vertices, and each of them several edges.
  for (ENTITY* owner : owners()) {
    for (EDGE* edge : edges_around(entity_cast<VERTEX>(owner))) edge->vertex_moved();
  }
}

void APOINT::transform_geometry(QELtransf const& transform) { coords_ *= transform; }

void APOINT::save_common() const {
  ENTITY::save_common();
  write_position(coords_);
}

void APOINT::restore_common() {
  ENTITY::restore_common();
  coords_ = read_position();
}

void APOINT::copy_common(APOINT const& source, entity_map const& copies) {
  ENTITY::copy_common(source, copies);
  coords_ = source.coords_;
}

void APOINT::debug_ent(FILE* file) const {
  ENTITY::debug_ent(file);
  debug_title("Coordinates", file);
  coords_.debug(file);
  debug_newline(file);
}

// ---- CURVE

curve& CURVE::equation_for_update() {
  // The backup has to come before the reference is handed out, because writes made through it
  // later go unnoticed here.
  backup();
  return const_cast<curve&>(equation());
}

// The caller owns the result, and the stored equation stays as it was. A null or identity
// transform is skipped, and reversal comes last.
std::unique_ptr<curve> CURVE::trans_curve(opt_ref<QELtransf const> transform, bool reverse) const {
  std::unique_ptr<curve> copy = equation().make_copy();
  if (transform && !transform->identity()) *copy *= *transform;
  if (reverse) copy->negate();
  return copy;
}

void CURVE::transform_geometry(QELtransf const& transform) { equation_for_update() *= transform; }

void CURVE::save_common() const {
  ENTITY::save_common();
  save_curve(&equation());
}

void CURVE::restore_common() {
  ENTITY::restore_common();
  std::unique_ptr<curve> const restored = restore_curve();
  // The holder's class was chosen before the equation was read, so the two can disagree. Then
  // assign refuses, and restoring fails as it does when no curve was read.
  if (!restored || !assign(*restored)) restore_failed("a curve is not of its record's kind");
}

void CURVE::copy_common(CURVE const& source, entity_map const& copies) {
  ENTITY::copy_common(source, copies);
  assign(source.equation());
}

void CURVE::debug_ent(FILE* file) const {
  ENTITY::debug_ent(file);
  debug_title("Equation", file);
  equation().debug(debug_leader(), file);
  debug_newline(file);
}

// Unlike make_surface, this has no general holder to fall back on, so an unlisted kind is an
// error.
CURVE* make_curve(curve const& equation) {
  switch (equation.type()) {
    case straight_type: return new STRAIGHT(as<straight>(equation));
    case ellipse_type: return new ELLIPSE(as<ellipse>(equation));
    case degenerate_curve_type: return new DEGENERATE_CURVE(as<degenerate_curve>(equation));
    case intcurve_type: return new INTCURVE(as<intcurve>(equation));
    default: sys_error(CURVE_BAD_DATA);
  }
}

bool is_STRAIGHT(ENTITY const* entity) { return is_a<STRAIGHT>(entity); }
bool is_ELLIPSE(ENTITY const* entity) { return is_a<ELLIPSE>(entity); }
bool is_INTCURVE(ENTITY const* entity) { return is_a<INTCURVE>(entity); }

// ---- SURFACE

surface& SURFACE::equation_for_update() {
  backup();
  return const_cast<surface&>(equation());
}

std::unique_ptr<surface> SURFACE::trans_surface(opt_ref<QELtransf const> transform, bool reverse) const {
  std::unique_ptr<surface> copy = equation().copy_surf();
  if (transform && !transform->identity()) *copy *= *transform;
  if (reverse) copy->negate();
  return copy;
}

void SURFACE::transform_geometry(QELtransf const& transform) { equation_for_update() *= transform; }

void SURFACE::save_common() const {
  ENTITY::save_common();
  save_surface(&equation());
}

void SURFACE::restore_common() {
  ENTITY::restore_common();
  std::unique_ptr<surface> const restored = restore_surface();
  if (!restored || !assign(*restored)) restore_failed("a surface is not of its record's kind");
}

void SURFACE::copy_common(SURFACE const& source, entity_map const& copies) {
  ENTITY::copy_common(source, copies);
  assign(source.equation());
}

void SURFACE::debug_ent(FILE* file) const {
  ENTITY::debug_ent(file);
  debug_title("Equation", file);
  equation().debug(debug_leader(), file);
  debug_newline(file);
}

// Takes any kind of surface, hence the constant answer; the other holders may refuse one.
bool GENERAL_SURFACE::assign(surface const& equation) {
  equation_ = equation.copy_surf();
  show(*equation_);
  return true;
}

SURFACE* make_surface(surface const& equation) {
  switch (equation.type()) {
    case plane_type: return new PLANE(as<plane>(equation));
    case cone_type: return new CONE(as<cone>(equation));
    case sphere_type: return new SPHERE(as<sphere>(equation));
    case torus_type: return new TORUS(as<torus>(equation));
    case spline_type: return new SPLINE(as<spline>(equation));
    default: return new GENERAL_SURFACE(equation);
  }
}

bool is_PLANE(ENTITY const* entity) { return is_a<PLANE>(entity); }
bool is_CONE(ENTITY const* entity) { return is_a<CONE>(entity); }
bool is_SPHERE(ENTITY const* entity) { return is_a<SPHERE>(entity); }
bool is_TORUS(ENTITY const* entity) { return is_a<TORUS>(entity); }
bool is_SPLINE(ENTITY const* entity) { return is_a<SPLINE>(entity); }

// ---- PCURVE

PCURVE::PCURVE(pcurve const& equation) : own_(std::make_shared<pcurve const>(equation)) {}

PCURVE::PCURVE(CURVE* source, int index, bool reversed, opt_ref<QELpar_vec const> offset) {
  set_def(source, index, reversed, offset);
}

// There are two forms. With own_ set, that is the answer. Otherwise the curve is built anew from
// the source at each call, so it follows changes there; the sign of index_ gives the direction,
// and the offset is applied last. With neither, the result is undefined.
pcurve PCURVE::equation() const {
  if (own_) return *own_;
  if (!source_) return {};
  pcurve referred(source_->equation(), index_);
  if (!referred.undefined() && !offset_.is_zero(0.0)) referred.shift(offset_);
  return referred;
}

std::unique_ptr<pcurve> PCURVE::trans_pcurve(opt_ref<QELtransf const> transform, bool reverse) const {
  auto copy = std::make_unique<pcurve>(equation());
  if (copy->undefined()) return copy;
  if (transform && !transform->identity()) *copy *= *transform;
  if (reverse) copy->negate();
  return copy;
}

void PCURVE::set_def(pcurve const& equation) {
  backup();
  own_ = std::make_shared<pcurve const>(equation);
  // A zero index marks the form that owns its equation, which save_common relies on.
  index_ = 0;
  offset_ = {};
  use_geometry(this, source_, nullptr);
}

void PCURVE::set_def(CURVE* source, int index, bool reversed, opt_ref<QELpar_vec const> offset) {
  backup();
  use_geometry(this, source_, source);
  own_.reset();
  // Direction is folded into the sign: index 2 reversed is stored as -2, and a negative index
  // reversed becomes positive.
  index_ = reversed ? -index : index;
  offset_ = offset.value_or(QELpar_vec());
}

void PCURVE::negate() {
  // The offset can stay, since equation() adds it after the direction has been applied.
  if (!own_) return set_field(index_, -index_);
  if (!own_->undefined()) set_def(-*own_);
}

void PCURVE::shift(QELpar_vec const& offset) {
  // Shifts add up: (1, 0) followed by (2, 3) leaves an offset of (3, 3).
  if (!own_) return set_field(offset_, offset_ + offset);
  if (own_->undefined()) return;
  // The equation is const and may be shared with copies of this entity, so a changed one replaces
  // it.
  pcurve shifted = *own_;
  shifted.shift(offset);
  set_def(shifted);
}

void PCURVE::transform_geometry(QELtransf const& transform) {
  // A curve that refers to a source has nothing to transform here, as its equation is derived from
  // the source's.
  if (own_) own_ = trans_pcurve(transform);
}

void PCURVE::lose() {
  // A second call must not release the source again.
  if (is_lost()) return;
  ENTITY::lose();
  release_geometry(this, source_);
}

void PCURVE::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const {
  ENTITY::copy_scan(list, reason);
  scan_geometry(list, reason, source_);
}

void PCURVE::save_common() const {
  ENTITY::save_common();
  write_int(index_);
  // The index tells the reader what follows: after 0 the equation itself, otherwise the source and
  // the two parts of the offset.
  if (index_ == 0) return equation().save();
  write_ptr(source_);
  write_real(offset_.du);
  write_real(offset_.dv);
}

void PCURVE::restore_common() {
  constexpr int last_index = 2;
  ENTITY::restore_common();
  int const index = read_int(-last_index, last_index);
  if (index == 0) return set_def(pcurve::restore());
  CURVE* const source = read_ptr<CURVE>();
  // Braces make the two reads happen from left to right, du before dv as they were written.
  // Parentheses would not promise that order.
  QELpar_vec const offset{read_real(), read_real()};
  // The index already carries its sign, so passing true here would turn the curve round.
  set_def(source, index, false, offset);
}

void PCURVE::copy_common(PCURVE const& source, entity_map const& copies) {
  ENTITY::copy_common(source, copies);
  set_def(copies(source.source_), source.index_, false, source.offset_);
  // This must follow set_def, which clears own_. Sharing the equation is enough, because changes
  // replace it instead of writing to it.
  own_ = source.own_;
}

// ---- TRANSFORM

void TRANSFORM::set_transform(QELtransf const& transform) {
  backup();
  transform_ = transform;
}

void TRANSFORM::save_common() const {
  ENTITY::save_common();
  write_transf(transform_);
}

void TRANSFORM::restore_common() {
  ENTITY::restore_common();
  transform_ = read_transf();
}

void TRANSFORM::copy_common(TRANSFORM const& source, entity_map const& copies) {
  ENTITY::copy_common(source, copies);
  transform_ = source.transform_;
}

// Gives a copy that the caller owns, negated for a reversed face so that its normal agrees with
// the face's. Null for a null face.
std::unique_ptr<surface> outward_surface(FACE const* face) {
  return face ? face->geometry()->trans_surface(NULL_REF, face->sense() == REVERSED) : nullptr;
}

}  // namespace qel
