// An edge's curve as the edge, or one of its coedges, runs along it. Nothing is copied.
#pragma once

#include <algorithm>
#include <optional>

#include "kernel/base/values.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/surface_chart.hpp"

namespace qel {

inline bool has_point(VERTEX const* vertex) { return vertex && vertex->geometry(); }

// Null when the face, which may be null or lost, has none.
inline surface const* surface_or_null(FACE const* face) {
  return is_FACE(face) && face->geometry() ? &face->geometry()->equation() : nullptr;
}

// How far an edge or a vertex may be from what it lies on.
template <class Entity>
double working_tolerance(Entity const* entity) {
  return std::max(entity->get_tolerance(), QELresabs);
}

class edge_path {
 public:
  explicit edge_path(EDGE const* edge, relative_sense sense = FORWARD);
  explicit edge_path(COEDGE const* coedge) : edge_path(coedge->edge(), coedge->sense()) {}

  bool has_curve() const { return curve_ != nullptr; }
  bool analytic() const { return !is_intcurve(curve_); }
  bool straight() const { return curve_ && CUR_is_straight(*curve_); }
  QELinterval const& range() const { return range_; }
  // Where the range is divided into equal parts, counted from its start. Both coedges of an edge are divided in just
  // the same places, to the last digit, so that what is evaluated for one serves for the other.
  double division(int index, int parts) const {
    return sense_ == FORWARD ? range_.interpolate(static_cast<double>(index) / parts)
                             : -(-range_).interpolate(static_cast<double>(parts - index) / parts);
  }
  // The curve's own parameter for the path's, and the other way round.
  double curve_param(double t) const { return sign_ * t; }

  // Without a curve, a point of the chord: the middle, unless the range has a length.
  QELposition position(double t) const;
  // These need a curve. At an end they are taken from within.
  QELposition evaluate(double t, QELvector& velocity) const;
  QELunit_vector direction(double t) const;
  QELvector curvature(double t) const;
  // A position on the curve's fit, if it has one, which is far quicker; and how far out that may be.
  QELposition rough_position(double t) const;
  double roughness() const;

  // The foot on a spline of a point that was just evaluated, if the curve was made on that spline and so knows it.
  std::optional<QELpar_pos> known_foot(double t, surface const& on) const;

  // Into how many equal parts to cut the range so that each is a simple arc.
  int span_count() const;
  // Fewer will do for a caller that goes on to halve the parts as it finds the need.
  int first_span_count() const;
  // A foot on one of the edge's faces that is further away than this is suspect.
  double reach() const { return 2.0 * working_tolerance(edge_); }

 private:
  int curve_side(double t) const;

  EDGE const* edge_;
  curve const* curve_ = nullptr;
  double sign_ = 1.0;
  relative_sense sense_;
  QELinterval range_{0.0};
};

// Whether an edge is a straight line in a surface's parameters too. Across a cylinder only a tolerant one can be
// straight, and its foot bends.
bool runs_straight(surface_chart const& chart, edge_path const& path);

// First guesses at a coedge's (u, v), from its parameter curve. An analytic surface needs none.
class uv_guide {
 public:
  uv_guide(COEDGE const* coedge, surface const& on);
  std::optional<QELpar_pos> at(double t) const;

 private:
  std::optional<pcurve> path_;
  double shift_ = 0.0;
};

// What to add to the coedge's parameter to get its parameter curve's: whole periods of the edge's curve.
double pcurve_shift(COEDGE const* coedge, pcurve const& path);

}  // namespace qel
