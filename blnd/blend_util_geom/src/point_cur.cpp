/*
 * Holds blend geometry that may be either a curve or a single point, and a wrapper that may hold a
 * surface instead. In both types a kind tag says which members are meaningful, and the accessors
 * check it and raise a system error on a mismatch. A curve carries its range together with
 * optional surfaces and parameter curves, while a point carries a position and optional uv.
 * Geometry passed in is copied, so each object owns what it holds and copies do not share it.
 */
#include "blnd/blend_util_geom/point_cur.hpp"

#include <cmath>
#include <utility>

#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

namespace {

// Indexed directly by kind_ in debug, so the order must follow the enumerator values.
constexpr char const* pc_type_name[] = {"pc_unset", "pc_curve", "pc_point", "pc_impossible"};
constexpr char const* pcs_type_name[] = {"pcs_unset", "pcs_surface", "pcs_point_curve"};

template <class Geometry>
void debug_if_present(char const* prefix, char const* label, std::unique_ptr<Geometry> const& geometry, FILE* file) {
  if (!geometry) return;
  debug_items(file, "\n", prefix, label, " is ");
  geometry->debug(prefix, file);
}

}  // namespace

point_cur::point_cur() = default;

// The range of a point is built from the single parameter t.
point_cur::point_cur(QELposition const& point, double t, opt_ref<QELpar_pos const> uv)
    : kind_(pc_point), range_(t), pos_(point) {
  set_pos_uv(uv);
}

point_cur::point_cur(curve const& cur) : point_cur(cur, QELinterval(interval_infinite)) {}

// The box serves only to work out a range from the curve. Without a curve or a box the range is
// infinite.
point_cur::point_cur(opt_ref<curve const> cur, opt_ref<QELbox const> box, opt_ref<surface const> aux,
                     opt_ref<surface const> other, opt_ref<pcurve const> on_blend, opt_ref<pcurve const> on_other)
    : point_cur(cur, cur && box ? cur->param_range(*box) : QELinterval(interval_infinite), aux, other, on_blend,
                on_other) {}

point_cur::point_cur(opt_ref<curve const> cur, QELinterval const& range, opt_ref<surface const> aux,
                     opt_ref<surface const> other, opt_ref<pcurve const> on_blend, opt_ref<pcurve const> on_other)
    : kind_(pc_curve),
      cur_(copy_curve(cur.get())),
      range_(range),
      aux_surf_(copy_surf(aux.get())),
      other_surf_(copy_surf(other.get())),
      bl_pcur_(copy_pcurve(on_blend.get())),
      other_pcur_(copy_pcurve(on_other.get())) {}

// Only the members that the kind uses are copied. An unset or impossible object passes on its kind
// alone.
point_cur::point_cur(point_cur const& other) : kind_(other.kind_) {
  if (is_curve() || is_point()) range_ = other.range_;
  if (is_point()) {
    pos_ = other.pos_;
    uv_ = other.uv_;
  } else if (is_curve()) {
    cur_ = copy_curve(other.cur_.get());
    aux_surf_ = copy_surf(other.aux_surf_.get());
    other_surf_ = copy_surf(other.other_surf_.get());
    bl_pcur_ = copy_pcurve(other.bl_pcur_.get());
    other_pcur_ = copy_pcurve(other.other_pcur_.get());
  }
}

// The source keeps its kind tag but loses its geometry pointers, so a moved-from curve object has
// a null cur().
point_cur::point_cur(point_cur&& other) noexcept = default;

// Taking the argument by value makes any copy before this object changes, so self-assignment works
// and the body only has to move.
point_cur& point_cur::operator=(point_cur other) noexcept {
  kind_ = other.kind_;
  cur_ = std::move(other.cur_);
  range_ = other.range_;
  aux_surf_ = std::move(other.aux_surf_);
  other_surf_ = std::move(other.other_surf_);
  bl_pcur_ = std::move(other.bl_pcur_);
  other_pcur_ = std::move(other.other_pcur_);
  pos_ = other.pos_;
  uv_ = other.uv_;
  return *this;
}

point_cur::~point_cur() = default;

// Because a wrong kind is an error here, a null from one of the curve accessors means that this
// item is absent, not that the object is a point.
void point_cur::require(pc_type kind) const {
  if (kind_ != kind) sys_error(BL_POINT_CUR);
}

curve* point_cur::cur() const {
  require(pc_curve);
  return cur_.get();
}

surface* point_cur::aux_surf() const {
  require(pc_curve);
  return aux_surf_.get();
}

surface* point_cur::other_surf() const {
  require(pc_curve);
  return other_surf_.get();
}

pcurve* point_cur::bl_pcur() const {
  require(pc_curve);
  return bl_pcur_.get();
}

pcurve* point_cur::other_pcur() const {
  require(pc_curve);
  return other_pcur_.get();
}

// The setters replace one item and leave the kind and the range alone, so a caller that changes
// the curve must see that the stored range still suits it.
void point_cur::set_cur(opt_ref<curve const> cur) {
  require(pc_curve);
  cur_ = copy_curve(cur.get());
}

void point_cur::set_aux_surf(opt_ref<surface const> sf) {
  require(pc_curve);
  aux_surf_ = copy_surf(sf.get());
}

void point_cur::set_other_surf(opt_ref<surface const> sf) {
  require(pc_curve);
  other_surf_ = copy_surf(sf.get());
}

void point_cur::set_bl_pcur(opt_ref<pcurve const> pc) {
  require(pc_curve);
  bl_pcur_ = copy_pcurve(pc.get());
}

void point_cur::set_other_pcur(opt_ref<pcurve const> pc) {
  require(pc_curve);
  other_pcur_ = copy_pcurve(pc.get());
}

QELposition point_cur::pos() const {
  require(pc_point);
  return pos_;
}

QELpar_pos const* point_cur::pos_uv() const {
  require(pc_point);
  // The pointer refers to this object's own storage, so it must not outlive the object or a later
  // set_pos_uv that clears the value.
  return uv_ ? &*uv_ : nullptr;
}

QELinterval point_cur::range() const {
  // Points and curves both have a range. Any other kind falls through to require and raises the
  // error.
  if (!is_point()) require(pc_curve);
  return range_;
}

// Works without a kind check, and passing no uv clears an earlier one.
void point_cur::set_pos_uv(opt_ref<QELpar_pos const> uv) { uv_ = uv ? std::optional(*uv) : std::nullopt; }

void point_cur::negate() {
  // A point has no direction, so it stays as it is.
  if (!is_curve()) return;
  range_.negate();
  if (cur_) cur_->negate();
  // The shift needs a finite start, hence the tests for a bounded and non-empty range.
  if (cur_ && cur_->periodic() && range_.bounded_below() && !range_.empty()) {
    double const period = cur_->param_period();
    // Moves the range by whole periods until it starts within the curve's base period. With period
    // 10, a base start of 0 and a range start of -5, floor gives -1 and the new start is 5.
    range_ -= period * std::floor((range_.start_pt() - cur_->param_range().start_pt()) / period);
  }
  if (aux_surf_) aux_surf_->negate();
  if (bl_pcur_) bl_pcur_->negate();
  if (other_pcur_) other_pcur_->negate();
}

void point_cur::debug(char const* prefix, FILE* file) const {
  if (!file) return;
  debug_items(file, "point_cur: (", pc_type_name[kind_], ")", prefix);
  if (kind_ == pc_unset) {
    debug_items(file, "unset");
  } else if (is_point()) {
    debug_items(file, pos_, "\n", prefix, "uv is ");
    uv_ ? uv_->debug(file) : debug_items(file, " unset");
    debug_items(file, "\n", prefix, "range is ", range_);
  } else if (is_curve()) {
    debug_if_present(prefix, "curve", cur_, file);
    // The range is printed only with a curve, and a missing curve shows as null.
    cur_ ? debug_items(file, "\n", prefix, "range is ", range_) : debug_items(file, "null");
    debug_if_present(prefix, "auxiliary surface", aux_surf_, file);
    debug_if_present(prefix, "other surface", other_surf_, file);
    debug_if_present(prefix, "blend pcurve", bl_pcur_, file);
    debug_if_present(prefix, "other pcurve", other_pcur_, file);
  }
}

point_cur_surf::point_cur_surf() = default;

point_cur_surf::point_cur_surf(surface const& sf) : kind_(pcs_surface), surf_(sf.copy_surf()) {}

// Taken by value and moved in, so a caller that passes a temporary pays for no deep copy.
point_cur_surf::point_cur_surf(point_cur pc) : kind_(pcs_point_curve), pc_(std::move(pc)) {}

point_cur_surf::point_cur_surf(point_cur_surf const& other)
    : kind_(other.kind_), pc_(other.pc_), surf_(copy_surf(other.surf_.get())) {}

// The source keeps its kind but its surface pointer becomes null, so it should only be assigned to
// or destroyed afterwards.
point_cur_surf::point_cur_surf(point_cur_surf&& other) noexcept = default;

point_cur_surf& point_cur_surf::operator=(point_cur_surf other) noexcept {
  kind_ = other.kind_;
  pc_ = std::move(other.pc_);
  surf_ = std::move(other.surf_);
  return *this;
}

point_cur_surf::~point_cur_surf() = default;

surface* point_cur_surf::surf() const {
  if (!is_surface()) sys_error(BL_POINT_CUR_SURF);
  return surf_.get();
}

// The reference is to the member itself and lasts only as long as this object.
point_cur const& point_cur_surf::pc() const {
  if (kind_ != pcs_point_curve) sys_error(BL_POINT_CUR_SURF);
  return pc_;
}

curve* point_cur_surf::cur() const {
  if (!is_curve()) sys_error(BL_POINT_CUR_SURF);
  // The inner accessor checks the kind of pc_ once more before it hands out the curve, which pc_
  // still owns.
  return pc_.cur();
}

QELposition point_cur_surf::pos() const {
  if (!is_point()) sys_error(BL_POINT_CUR_SURF);
  return pc_.pos();
}

void point_cur_surf::debug(char const* prefix, FILE* file) const {
  if (!file) return;
  debug_items(file, "point_cur_surf: (", pcs_type_name[kind_], ")\n", prefix);
  switch (kind_) {
    case pcs_unset: return debug_items(file, "unset");
    // The surface is dereferenced without a null test, which relies on the surface kind being set
    // together with surf_.
    case pcs_surface: return surf_->debug(prefix, file);
    case pcs_point_curve: return pc_.debug(prefix, file);
  }
}

}  // namespace qel
