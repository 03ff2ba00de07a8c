#include "tests/runner/degradation.hpp"

#include <array>
#include <cmath>
#include <memory>

#include "kernel/base/errors.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/messages/curve.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

namespace scenarios {

namespace {

// Of plain copies. Beside a slight round a small error is a large angle.
double fit_tolerance(double radius) { return std::min(1e-8, 1e-5 * radius); }
// How far a copy reaches beyond its face.
constexpr double reach = 0.05;
constexpr double radius_tolerance = 1e-6;

// ---- Surfaces

// A point with its derivative along the round.
struct moving_point {
  QELposition at;
  QELvector rate;
};

void put_point(double* row, double* rates, int index, QELvector const& weighted, QELvector const& rate, double weight,
               double weight_rate) {
  for (int i = 0; i < 3; ++i) row[4 * index + i] = weighted[i], rates[4 * index + i] = rate[i];
  row[4 * index + 3] = weight, rates[4 * index + 3] = weight_rate;
}

// The middle control point of the arc of a radius through three of its points, the second of them half way. Where the
// arc is the same all along, its weight is given: rounding would weigh the sections of a thin round unevenly.
void put_apex(double* row, double* rates, int index, moving_point const& start, moving_point const& middle,
              moving_point const& end, double radius, std::optional<double> known_weight) {
  QELvector const rise = middle.at - interpolate(0.5, start.at, end.at);
  QELvector const rise_rate = middle.rate - 0.5 * (start.rate + end.rate);
  double const height = rise.len(), weight = known_weight.value_or(1.0 - height / radius);
  double const weight_rate = height > 0.0 && !known_weight ? -dot(rise, rise_rate) / (height * radius) : 0.0;
  QELvector const on_arc = middle.at.from_origin();
  put_point(row, rates, index, weight * on_arc + rise, weight_rate * on_arc + weight * middle.rate + rise_rate, weight,
            weight_rate);
}

double largest_vertex_tolerance(FACE const* face) {
  double largest = 0.0;
  for (VERTEX const* vertex : vertices_of(face)) largest = std::max(largest, vertex->get_tolerance());
  return largest;
}

// The cross-section is two or more rational arcs, end to end, in homogeneous points.
class round_copy {
 public:
  round_copy(FACE const* face, double radius, double new_radius)
      : shape_(face->geometry()->equation()), radius_(radius), new_radius_(new_radius) {
    sg_get_face_par_box(face, box_);
    section_ = is_cylinder(&shape_) ? v_direction : u_direction;
    for (int const d : {u_direction, v_direction}) {
      double const period = shape_.natural_period(d);
      QELinterval& range = box_.range(d);
      bool const all_round = period > 0.0 && range.length() > period * (1.0 - QELresabs);
      (d == section_ ? tube_ : ring_) = all_round;
      if (all_round) {
        range = {range.start_pt(), range.start_pt() + period};
      } else {
        // The ends of what is nearly a ring must not pass each other.
        double const gap = period > 0.0 ? period - range.length() : d3_large_value;
        range = enlarge_interval(range, std::min(reach * range.length(), 0.25 * gap));
        // Past the end of a rolling ball's path there need be no section, but edges go on to a tolerant vertex there.
        if (d != section_ && shape_.parametric() && period == 0.0)
          range &= enlarge_interval(shape_.natural_range(d), 2.0 * largest_vertex_tolerance(face));
      }
    }
    // The parameters of the analytic tubes are angles.
    constexpr double widest_arc = 2.0;
    if (!shape_.parametric())
      arcs_ = std::max(2, static_cast<int>(std::ceil(box_.range(section_).length() / widest_arc)));
  }

  std::unique_ptr<bs3_surf_def> make() const {
    std::unique_ptr<bs3_surf_def> copy = is_torus(&shape_) ? turned() : swept();
    if (ring_) copy->set_form(spline_v, PERIODIC);
    if (tube_) copy->set_form(spline_u, PERIODIC);
    return copy;
  }

 private:
  // Of two rows, as the arcs that they stand for show it. A slight arc is all but lost in the rounding of its weight,
  // but that hardly moves it.
  double row_distance(double const* exact, double const* fitted) const {
    double worst = 0.0;
    for (int i = 0; i < section_points(); ++i, exact += 4, fitted += 4) {
      auto const corner = [](double const* point) {
        return QELposition(point[0] / point[3], point[1] / point[3], point[2] / point[3]);
      };
      double const turn = std::abs(exact[3] - fitted[3]) * new_radius_;
      worst = std::max(worst, distance(corner(exact), corner(fitted)) + turn);
    }
    return worst;
  }

  int section_points() const { return 2 * arcs_ + 1; }
  int row_width() const { return 4 * section_points(); }
  QELinterval along() const { return box_.range(1 - section_); }

  moving_point centre(double v) const {
    if (auto const* rolling = spl_sur_of<rb_blend_spl_sur>(shape_)) {
      v_bl_contacts const slice = rolling->eval_section(v, 1);
      return {slice.centre(), slice.spine.deriv(1)};
    }
    if (auto const* pipe = spl_sur_of<pipe_spl_sur>(shape_)) {
      return {pipe->spine().eval_position(v), pipe->spine().eval_deriv(v)};
    }
    if (torus const* ring = as<torus>(&shape_)) {
      QELpar_pos outer, inner;
      outer[section_] = 0.0, inner[section_] = QEL_PI;
      outer[1 - section_] = inner[1 - section_] = v;
      return {interpolate(0.5, ring->eval_position(outer), ring->eval_position(inner)), {}};
    }
    ellipse const& base = as<cone>(shape_).base;
    QELpar_pos uv;
    uv[1 - section_] = v;
    surface_derivs const on_wall = shape_.eval_derivs(uv, 1);
    return {base.centre + dot(on_wall.P - base.centre, base.normal) * base.normal, on_wall.d[1 - section_]};
  }

  moving_point on_tube(double share, double v, moving_point const& middle) const {
    QELpar_pos uv;
    uv[section_] = box_.range(section_).interpolate(share);
    uv[1 - section_] = v;
    surface_derivs const at = shape_.eval_derivs(uv, 1);
    double const growth = new_radius_ / radius_;
    return {middle.at + growth * (at.P - middle.at), middle.rate + growth * (at.d[1 - section_] - middle.rate)};
  }

  void section_at(double v, double* row, double* rates) const {
    moving_point const middle = centre(v);
    std::optional<double> weight;
    if (!shape_.parametric()) weight = std::cos(0.5 * box_.range(section_).length() / arcs_);
    std::vector<moving_point> points;
    for (int i = 0; i < section_points(); ++i) points.push_back(on_tube(0.5 * i / arcs_, v, middle));
    for (int i = 0; i < section_points(); ++i) {
      if (i % 2 == 0) {
        put_point(row, rates, i, points[i].at.from_origin(), points[i].rate, 1.0, 0.0);
      } else {
        put_apex(row, rates, i, points[i - 1], points[i], points[i + 1], new_radius_, weight);
      }
    }
  }

  std::unique_ptr<bs3_surf_def> surface_of(bspline const& rows) const {
    std::vector<double> knots{0.0};
    for (int i = 0; i <= arcs_; ++i) knots.insert(knots.end(), 2, static_cast<double>(i) / arcs_);
    knots.push_back(1.0);
    return std::make_unique<bs3_surf_def>(spline_v, rows, 2, knots, true);
  }

  // Exact for a cylinder.
  std::unique_ptr<bs3_surf_def> swept() const {
    bspline_fit_request request;
    request.width = row_width();
    request.sample = [this](double v, int, double* rows) { section_at(v, rows, rows + row_width()); };
    request.distance = [this](double const* exact, double const* fitted) { return row_distance(exact, fitted); };
    request.seeds = {along().start_pt(), along().end_pt()};
    request.tolerance = 0.1 * fit_tolerance(new_radius_);
    double achieved = 0.0;
    bspline const rows = fit_bspline(request, &achieved);
    if (achieved <= fit_tolerance(new_radius_)) return surface_of(rows);
    // Beyond its own range a blend may be torn, where its ball no longer fits.
    QELinterval const own = along() & shape_.range(1 - section_);
    request.seeds = {own.start_pt(), own.end_pt()};
    bspline const within = fit_bspline(request, &achieved);
    if (achieved > fit_tolerance(new_radius_)) sys_error(CURVE_FIT_FAILED);
    return surface_of(within);
  }

  // The section of a torus, turned about the axis through rational arcs.
  std::unique_ptr<bs3_surf_def> turned() const {
    auto const& ring = as<torus>(shape_);
    int const arcs = static_cast<int>(std::ceil(along().length() / (0.5 * QEL_PI) - QELresabs));
    double const half = 0.5 * along().length() / arcs;
    std::vector<double> coefficients, knots{along().start_pt()};
    for (int i = 0; i <= 2 * arcs; ++i) {
      double const v = along().start_pt() + half * i;
      std::vector<double> row(row_width()), rates(row_width());
      section_at(v, row.data(), rates.data());
      for (int point = 0; i % 2 == 1 && point < section_points(); ++point) {
        // Out to where the tangents of the arc meet, at a weight of cos(half): the distance from the axis stays.
        double* const at = &row[4 * point];
        double const weight = at[3];
        QELvector const weighted(at[0], at[1], at[2]);
        QELvector const from_centre = weighted - weight * ring.centre.from_origin();
        QELvector const up = dot(from_centre, ring.normal) * ring.normal;
        QELvector const moved = from_centre - up + std::cos(half) * (up + weight * ring.centre.from_origin());
        for (int k = 0; k < 3; ++k) at[k] = moved[k];
        at[3] = weight * std::cos(half);
      }
      coefficients.insert(coefficients.end(), row.begin(), row.end());
      if (i % 2 == 0) knots.insert(knots.end(), 2, v);
    }
    knots.push_back(knots.back());
    return surface_of(bspline(2, row_width(), knots, coefficients));
  }

  surface const& shape_;
  double radius_;
  double new_radius_;
  QELpar_box box_;
  int section_;  // the direction that goes round the tube
  int arcs_ = 2;
  bool ring_ = false;  // whether the face goes right round along the round
  bool tube_ = false;  // and across it
};

// Where the ball comes to a stand still, a copy may be near enough and yet lean.
bool leans(spline const& copy, surface const& old, FACE const* face) {
  constexpr double most_sine = 1e-4;
  constexpr int stations = 8;
  for (EDGE const* edge : edges_of(face)) {
    if (!edge->geometry()) continue;
    for (int i = 0; i <= stations; ++i) {
      QELposition const at = edge_param_pos(edge, edge->param_range().interpolate(double(i) / stations));
      if (cross(copy.point_normal(at), old.point_normal(at)).len() > most_sine) return true;
    }
  }
  return false;
}

struct copied_surface {
  FACE* face;
  spline shape;
  bool opposed;
};

copied_surface copy_surface(FACE* face, degradation const& wanted) {
  std::unique_ptr<surface> const old = outward_surface(face);
  double const radius = *tube_radius(*old);
  spline copy(round_copy(face, radius, wanted.new_radius.value_or(radius)).make());
  if (!wanted.new_radius && leans(copy, *old, face)) sys_error(CURVE_FIT_FAILED);
  QELpar_pos const middle(copy.param_range_u().mid_pt(), copy.param_range_v().mid_pt());
  bool const opposed = dot(copy.eval_normal(middle), old->point_normal(copy.eval_position(middle))) < 0.0;
  copy *= translate_transf(wanted.step);
  return {face, copy, opposed};
}

// ---- Edges

// A long curve needs more spans than one fit has.
bs3_curve_ptr fitted_copy(curve const& path, QELinterval const& range, double tolerance, int most_halvings = 4) {
  double achieved = 0.0;
  bs3_curve_ptr copy = bs3_curve_make_cur(path, range.start_pt(), range.end_pt(), tolerance, &achieved);
  if (achieved <= tolerance || most_halvings == 0) return copy;
  copy = fitted_copy(path, {range.start_pt(), range.mid_pt()}, tolerance, most_halvings - 1);
  copy->append(std::move(*fitted_copy(path, {range.mid_pt(), range.end_pt()}, tolerance, most_halvings - 1)));
  return copy;
}

bs3_curve_ptr plain_copy(curve const& path, QELinterval const& range, double tolerance) {
  if (ellipse const* conic = as<ellipse>(&path)) {
    bs3_curve_ptr copy =
        bs3_curve_make_arc(conic->centre, conic->major_axis, conic->minor_axis(), range + -conic->param_off);
    bs3_curve_reparam(range.start_pt(), range.end_pt(), copy.get());
    return copy;
  }
  return fitted_copy(path, range, tolerance);
}

void replace_curve(EDGE* edge, degradation const& wanted) {
  if (!edge->geometry()) return;
  curve const& path = edge->geometry()->equation();
  QELinterval const range = edge->curve_range();
  intcurve copy(plain_copy(path, range, fit_tolerance(wanted.radius)));
  if (edge->periodic()) copy.set_periodic();
  copy *= translate_transf(wanted.step);
  // Left to find its own, the edge would run on past the end of the copy, to the middle of a tolerant vertex.
  QELinterval const kept = edge->param_range();
  edge->set_geometry(make_curve(copy));
  edge->set_param_range(kept);
}

ENTITY_LIST rounds_of(BODY const* body, degradation const& wanted) {
  ENTITY_LIST found;
  double nearest = d3_large_value;
  for (FACE* face : faces_of(body)) {
    if (!face->geometry()) continue;
    std::optional<double> const radius = tube_radius(face->geometry()->equation());
    if (!radius || std::abs(*radius - wanted.radius) > radius_tolerance) continue;
    if (wanted.nearest_to) {
      double const away = distance(*wanted.nearest_to, find_cls_ptto_face(*wanted.nearest_to, face));
      if (away >= nearest) continue;
      nearest = away;
      found.clear();
    }
    found.add(face);
  }
  return found;
}

}  // namespace

std::optional<double> tube_radius(surface const& shape) {
  if (is_cylinder(&shape)) return as<cone>(shape).base.major_axis_length();
  if (is_torus(&shape)) return std::abs(as<torus>(shape).minor_radius);
  if (auto const* rolling = spl_sur_of<rb_blend_spl_sur>(shape)) return rolling->radius();
  if (auto const* pipe = spl_sur_of<pipe_spl_sur>(shape)) return std::abs(pipe->radius());
  return std::nullopt;
}

int degrade_rounds(BODY* body, degradation const& wanted) {
  ENTITY_LIST const faces = rounds_of(body, wanted);
  ENTITY_LIST edges, vertices;
  std::vector<copied_surface> copies;  // All are made before the first takes its place.
  for (FACE* face : faces.array<FACE>()) {
    edges.add(edges_of(face));
    vertices.add(vertices_of(face));
    copies.push_back(copy_surface(face, wanted));
  }
  for (auto const& [face, shape, opposed] : copies) {
    face->set_geometry(make_surface(shape));
    face->set_sense(opposed ? REVERSED : FORWARD);
  }
  for (EDGE* edge : edges.array<EDGE>()) replace_curve(edge, wanted);
  for (VERTEX* vertex : vertices.array<VERTEX>()) {
    // On a closed curve, the range that an edge finds by itself may become the other arc.
    std::vector<std::pair<EDGE*, QELinterval>> kept;
    for (EDGE* edge : edges_around(vertex)) {
      if (edge->geometry() && edge->geometry()->equation().closed()) kept.emplace_back(edge, edge->param_range());
    }
    vertex->set_geometry(new APOINT(vertex->position() + wanted.step));
    for (auto const& [edge, range] : kept) edge->set_param_range(range);
  }
  for (ENTITY* edge : edges) {
    sg_rm_pcurves_from_entity(edge);
    sg_add_pcurves_to_entity(edge);
  }
  return faces.count();
}

}  // namespace scenarios

}  // namespace qel
