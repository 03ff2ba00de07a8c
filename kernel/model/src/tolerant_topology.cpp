// Tolerant edges, coedges and vertices.
#include "kernel/base/save_stream.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/src/links.hpp"

namespace qel {

QEL_ENTITY_DEFINE(TEDGE);
QEL_ENTITY_DEFINE(TVERTEX);
QEL_ENTITY_DEFINE(TCOEDGE);

constinit tolerant_topology_hooks tolerance_hooks;

namespace {

void write_tolerance(double tolerance, bool update) {
  write_real(tolerance);
  write_logical(update, "fixed", "stale");
}

void read_tolerance(double& tolerance, bool& update) {
  tolerance = read_real();
  if (tolerance < 0.0) restore_failed("a tolerance is negative");
  update = read_logical("fixed", "stale");
}

// Measuring may ask for the very tolerance that is being measured, and then gets the stored one.
template <class Measure>
void refresh(double& tolerance, bool& update, Measure measure) {
  update = false;
  try {
    tolerance = measure();
  } catch (...) {
    update = true;
    throw;
  }
}

CURVE* make_own_curve(COEDGE const* coedge) {
  pcurve const path = coedge->geometry() ? coedge->geometry()->equation() : pcurve();
  if (!path.undefined()) {
    return make_curve(intcurve(new par_int_cur(path.surf(), std::make_unique<bs2_curve_def>(*path.cur()))));
  }
  std::unique_ptr<curve> const along_edge = coedge->oriented_curve();
  return along_edge ? make_curve(*along_edge) : nullptr;
}

}  // namespace

// ---- TEDGE

TEDGE::TEDGE(VERTEX* start, VERTEX* end, CURVE* geometry, relative_sense sense, EDGE_cvty convexity,
             opt_ref<QELinterval const> range, double tolerance)
    : EDGE(start, end, geometry, sense, convexity, range), tolerance_(tolerance) {}

double TEDGE::get_tolerance() const {
  if (update_ && tolerance_hooks.edge_tolerance) {
    backup_for_cache();
    refresh(tolerance_, update_, [this] { return tolerance_hooks.edge_tolerance(this); });
  }
  return tolerance_;
}

void TEDGE::set_tolerance(double tolerance, bool update) {
  backup();
  tolerance_ = tolerance;
  update_ = update;
  drop_boxes();
}

void TEDGE::transform_geometry(QELtransf const& transform) {
  EDGE::transform_geometry(transform);
  tolerance_ *= transform.scaling();
}

void TEDGE::save_common() const {
  EDGE::save_common();
  write_tolerance(tolerance_, update_);
}

void TEDGE::restore_common() {
  EDGE::restore_common();
  read_tolerance(tolerance_, update_);
}

void TEDGE::copy_common(TEDGE const& source, entity_map const& copies) {
  EDGE::copy_common(source, copies);
  tolerance_ = source.tolerance_;
  update_ = source.update_;
}

// ---- TVERTEX

double TVERTEX::get_tolerance() const {
  if (update_ && tolerance_hooks.vertex_tolerance) {
    backup_for_cache();
    refresh(tolerance_, update_, [this] { return tolerance_hooks.vertex_tolerance(this); });
  }
  return tolerance_;
}

void TVERTEX::set_tolerance(double tolerance, bool update) {
  backup();
  tolerance_ = tolerance;
  update_ = update;
  for (EDGE* edge : edges_around(this)) edge->vertex_moved();
}

void TVERTEX::transform_geometry(QELtransf const& transform) { tolerance_ *= transform.scaling(); }

void TVERTEX::save_common() const {
  VERTEX::save_common();
  write_tolerance(tolerance_, update_);
}

void TVERTEX::restore_common() {
  VERTEX::restore_common();
  read_tolerance(tolerance_, update_);
}

void TVERTEX::copy_common(TVERTEX const& source, entity_map const& copies) {
  VERTEX::copy_common(source, copies);
  tolerance_ = source.tolerance_;
  update_ = source.update_;
}

// ---- TCOEDGE

TCOEDGE::TCOEDGE(EDGE* edge, relative_sense sense, COEDGE* previous, COEDGE* next, opt_ref<QELinterval const> range)
    : COEDGE(edge, sense, previous, next) {
  set_param_range(range);
}

QELinterval TCOEDGE::param_range() const { return range_ ? *range_ : COEDGE::param_range(); }

void TCOEDGE::set_param_range(opt_ref<QELinterval const> range) {
  backup();
  range_ = range && !range->empty() ? std::optional(*range) : std::nullopt;
}

CURVE* TCOEDGE::get_3D_curve() const {
  if (curve_ || is_lost()) return curve_;
  auto* const self = const_cast<TCOEDGE*>(this);
  backup_for_cache();
  use_geometry(self, self->curve_, make_own_curve(this));
  return curve_;
}

void TCOEDGE::set_3D_curve(CURVE* geometry) {
  backup();
  use_geometry(this, curve_, geometry);
  curve_given_ = geometry != nullptr;
}

void TCOEDGE::set_geometry(PCURVE* geometry) {
  COEDGE::set_geometry(geometry);
  set_3D_curve(nullptr);
}

void TCOEDGE::set_sense(relative_sense new_sense) {
  set_3D_curve(nullptr);
  if (range_ && new_sense != sense()) range_->negate();
  COEDGE::set_sense(new_sense);
}

QELposition TCOEDGE::start_pos() const {
  CURVE const* const own = get_3D_curve();
  return own ? own->equation().eval_position(start_param()) : COEDGE::start_pos();
}

QELposition TCOEDGE::end_pos() const {
  CURVE const* const own = get_3D_curve();
  return own ? own->equation().eval_position(end_param()) : COEDGE::end_pos();
}

void TCOEDGE::transform_geometry(QELtransf const&) {
  if (!curve_given_) set_3D_curve(nullptr);
}

void TCOEDGE::lose() {
  if (is_lost()) return;
  COEDGE::lose();
  release_geometry(this, curve_);
}

void TCOEDGE::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const {
  COEDGE::copy_scan(list, reason);
  if (curve_given_) scan_geometry(list, reason, curve_);
}

void TCOEDGE::save_common() const {
  COEDGE::save_common();
  write_logical(range_.has_value(), "derived", "range");
  if (range_) write_interval(*range_);
  write_ptr(curve_given_ ? curve_ : nullptr);
}

void TCOEDGE::restore_common() {
  COEDGE::restore_common();
  if (read_logical("derived", "range")) set_param_range(read_interval());
  set_3D_curve(read_ptr<CURVE>());
}

void TCOEDGE::copy_common(TCOEDGE const& source, entity_map const& copies) {
  COEDGE::copy_common(source, copies);
  range_ = source.range_;
  if (source.curve_given_) set_3D_curve(copies(source.curve_));
}

}  // namespace qel
