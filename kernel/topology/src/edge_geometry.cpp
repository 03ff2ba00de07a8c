/*
 * Answers questions about edges and coedges at a parameter, at the ends or in the middle:
 * position, direction, curvature, surface normal and uv, and also finds the nearest point on an
 * edge. The start, middle and end forms mostly choose a parameter and pass it on. An edge_path
 * then evaluates it in the direction of the edge or coedge, and a transform, if given, is applied
 * last. Normals and uv on curved surfaces share one projection, which settles the parameter left
 * free at a pole. Missing geometry gives a marker such as a zero direction, infinity or a large
 * distance, which callers must allow for.
 */
#include "kernel/topology/edge_geometry.hpp"

#include <limits>

#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/api_checks.hpp"
#include "kernel/topology/src/edge_path.hpp"
#include "kernel/topology/surface_chart.hpp"

namespace qel {

namespace {

// How far into a coedge, as a share of its range, to look for the way by which it leaves a pole.
constexpr double step_off_pole = 1e-4;

// Applications may hand over null, or what is left of an edge that was lost.
EDGE const* given(EDGE const* edge) {
  if (!is_EDGE(edge)) [[unlikely]]
    check_edge(edge);
  return edge;
}
COEDGE const* given(COEDGE const* coedge) {
  if (!is_COEDGE(coedge)) [[unlikely]]
    check_coedge(coedge);
  return coedge;
}

// Without a transform the value comes back as it is. Curvature does not go through here, because
// it shrinks as the model grows; see curvature_on.
template <class Value>
Value moved(Value const& value, opt_transf transf) {
  return transf ? value * *transf : value;
}

// The test is needed because edge_path::direction reads the curve unchecked. An edge without a
// curve gets the zero vector.
QELunit_vector direction_on(edge_path const& path, double t, opt_transf transf) {
  return path.has_curve() ? moved(path.direction(t), transf) : null_unitvec;
}

// Curvature is one over a length, so it is divided by the scaling. At a scaling of 2, a circle of
// radius 5 becomes one of radius 10, and its curvature falls from 0.2 to 0.1.
QELvector curvature_on(edge_path const& path, double t, opt_transf transf) {
  QELvector const curvature = path.has_curve() ? path.curvature(t) : QELvector();
  return transf ? transf->turn(curvature) / transf->scaling() : curvature;
}

// Projects a position of the coedge onto the surface, starting from the pcurve's uv where there is
// one. At a pole one parameter may take any value, so it is read from a point slightly further
// along the coedge. That makes uv and normal the limits as the coedge comes to the pole, not an
// arbitrary choice.
surface_chart::foot foot_of_coedge(surface_chart const& chart, COEDGE const* coedge, double t,
                                   QELposition const& position) {
  std::optional<QELpar_pos> const guess = uv_guide(coedge, chart.geometry()).at(t);
  edge_path const path(coedge);
  surface_chart::foot foot = chart.project(position, guess ? &*guess : nullptr, path.reach());
  if (chart.planar() || SUR_is_sphere(chart.geometry()) || !path.has_curve()) return foot;

  // A negative answer means there is no pole here. Otherwise it is the index, 0 or 1, of the uv
  // component that is free.
  int const free = chart.pole_direction(foot.uv);
  if (free < 0) return foot;
  // The step must lead into the range from whichever end is nearer. On a range from 0 to 10 it is
  // 0.001 forwards at t = 0 and 0.001 backwards at t = 10.
  double const inwards = (t < path.range().mid_pt() ? step_off_pole : -step_off_pole) * path.range().length();
  QELpar_pos const inner = chart.project(path.position(t + inwards), guess ? &*guess : nullptr, path.reach()).uv;
  // The position is projected again with the inner point as guess, and only the free component is
  // then overwritten. The normal has to be evaluated anew, since the one from the projection
  // belongs to the uv before that change.
  foot.uv = chart.project(position, &inner).uv;
  foot.uv[free] = inner[free];
  foot.normal = chart.geometry().eval_normal(foot.uv);
  return foot;
}

// Of these no point lacks a normal, and none needs parameters to find it.
bool is_tube(surface const& shape) {
  if (SUR_is_torus(shape)) return !as<torus>(shape).degenerate();
  if (!SUR_is_cone(shape)) return false;
  auto const& sides = as<cone>(shape);
  // Other cones, elliptical cylinders and cylinders no wider than the fitting tolerance take the
  // longer way through foot_of_coedge.
  return sides.cylinder() && sides.circular() && sides.base.major_axis_length() > QELresfit;
}

// Without a curve the parameter cannot tell the ends apart, so the position comes with it.
QELunit_vector normal_at(COEDGE const* coedge, double t, QELposition (*end_position)(COEDGE const*, opt_transf),
                         opt_transf transf, FACE const* face) {
  // A caller may name a face other than the coedge's own. Unless the two share a surface, uv_guide
  // then offers no guess and the projection has to start without one.
  if (!face) face = coedge->face();
  surface const* shape = surface_or_null(face);
  if (!shape || !coedge->edge()) return null_unitvec;
  QELunit_vector normal;
  // A plane has the same normal everywhere, so neither the path nor the parameter is looked at.
  if (is_plane(shape)) {
    normal = as<plane>(shape)->normal;
  } else {
    edge_path const path(coedge);
    // On a range of no length, edge_path::position gives the middle of the chord for both ends,
    // hence the use of the vertex. It is asked for without the transform, which is applied once,
    // to the finished normal.
    QELposition const position = end_position && !path.has_curve() ? end_position(coedge, NULL_REF) : path.position(t);
    normal = is_tube(*shape) ? shape->find_foot(position, NULL_REF, {.params = false}).normal
                             : foot_of_coedge(surface_chart(*shape), coedge, t, position).normal;
  }
  return moved(face->sense() == REVERSED ? -normal : normal, transf);
}

// Stands in for the curve with the straight line between the vertices. For a chord from x = 0 to x
// = 10 and a point at x = 12, the share of 1.2 is clamped to 1, so the foot is the end. Vertices
// that coincide give the start parameter, which avoids a division by zero. If a vertex has no
// point, the large distance makes the answer lose any comparison.
edge_foot foot_on_chord(EDGE const* edge, QELposition const& position) {
  if (!has_point(edge->start()) || !has_point(edge->end())) return {position, 0.0, d3_large_value};
  QELvector const chord = edge->end_pos() - edge->start_pos();
  double const along = chord.is_zero() ? 0.0 : dot(position - edge->start_pos(), chord) / chord.len_sq();
  double const fraction = std::clamp(along, 0.0, 1.0);
  QELposition const foot = edge->start_pos() + fraction * chord;
  return {foot, edge->param_range().interpolate(fraction), distance(position, foot)};
}

}  // namespace

QELposition edge_start_pos(EDGE const* edge, opt_transf transf) { return moved(given(edge)->start_pos(), transf); }
QELposition edge_end_pos(EDGE const* edge, opt_transf transf) { return moved(given(edge)->end_pos(), transf); }
// The middle is that of the parameter range, which need not be halfway along the length.
QELposition edge_mid_pos(EDGE const* edge, opt_transf transf) {
  return edge_param_pos(edge, given(edge)->param_range().mid_pt(), transf);
}
QELposition edge_param_pos(EDGE const* edge, double t, opt_transf transf) {
  return moved(edge_path(given(edge)).position(t), transf);
}

QELunit_vector edge_start_dir(EDGE const* edge, opt_transf transf) {
  return edge_param_dir(edge, given(edge)->start_param(), transf);
}
QELunit_vector edge_mid_dir(EDGE const* edge, opt_transf transf) {
  return edge_param_dir(edge, given(edge)->param_range().mid_pt(), transf);
}
QELunit_vector edge_end_dir(EDGE const* edge, opt_transf transf) {
  return edge_param_dir(edge, given(edge)->end_param(), transf);
}
// Follows the edge, not its curve: edge_path turns the direction round where their senses differ.
QELunit_vector edge_param_dir(EDGE const* edge, double t, opt_transf transf) {
  return direction_on(edge_path(given(edge)), t, transf);
}

// Both directions run along the edge from start to end, so the one at the end vertex points out of
// the edge. A closed edge gets its start direction, and a vertex that is not on the edge is
// treated as its end.
QELunit_vector edge_dir_at(EDGE const* edge, VERTEX const* vertex) {
  return vertex == given(edge)->start() ? edge_start_dir(edge) : edge_end_dir(edge);
}

QELvector edge_start_curv(EDGE const* edge, opt_transf transf) {
  return edge_param_curv(edge, given(edge)->start_param(), transf);
}
QELvector edge_end_curv(EDGE const* edge, opt_transf transf) {
  return edge_param_curv(edge, given(edge)->end_param(), transf);
}
QELvector edge_param_curv(EDGE const* edge, double t, opt_transf transf) {
  return curvature_on(edge_path(given(edge)), t, transf);
}

double coedge_mid_param(COEDGE const* coedge) { return given(coedge)->param_range().mid_pt(); }

// The ends are read from the vertices, not from the curve. At a tolerant vertex they may therefore
// differ slightly from coedge_param_pos at the same parameter.
QELposition coedge_start_pos(COEDGE const* coedge, opt_transf transf) {
  return moved(given(coedge)->start()->position(), transf);
}
QELposition coedge_mid_pos(COEDGE const* coedge, opt_transf transf) {
  return coedge_param_pos(coedge, coedge_mid_param(coedge), transf);
}
QELposition coedge_end_pos(COEDGE const* coedge, opt_transf transf) {
  return moved(given(coedge)->end()->position(), transf);
}
QELposition coedge_param_pos(COEDGE const* coedge, double t, opt_transf transf) {
  return moved(edge_path(given(coedge)).position(t), transf);
}

QELunit_vector coedge_start_dir(COEDGE const* coedge, opt_transf transf) {
  return coedge_param_dir(coedge, given(coedge)->start_param(), transf);
}
QELunit_vector coedge_mid_dir(COEDGE const* coedge, opt_transf transf) {
  return coedge_param_dir(coedge, coedge_mid_param(coedge), transf);
}
QELunit_vector coedge_end_dir(COEDGE const* coedge, opt_transf transf) {
  return coedge_param_dir(coedge, given(coedge)->end_param(), transf);
}
QELunit_vector coedge_param_dir(COEDGE const* coedge, double t, opt_transf transf) {
  return direction_on(edge_path(given(coedge)), t, transf);
}

QELvector coedge_start_curv(COEDGE const* coedge, opt_transf transf) {
  return coedge_param_curv(coedge, given(coedge)->start_param(), transf);
}
QELvector coedge_end_curv(COEDGE const* coedge, opt_transf transf) {
  return coedge_param_curv(coedge, given(coedge)->end_param(), transf);
}
QELvector coedge_param_curv(COEDGE const* coedge, double t, opt_transf transf) {
  return curvature_on(edge_path(given(coedge)), t, transf);
}

QELunit_vector coedge_start_norm(COEDGE const* coedge, opt_transf transf, FACE const* face) {
  return normal_at(coedge, given(coedge)->start_param(), coedge_start_pos, transf, face);
}
QELunit_vector coedge_mid_norm(COEDGE const* coedge, opt_transf transf, FACE const* face) {
  return coedge_param_norm(coedge, coedge_mid_param(coedge), transf, face);
}
QELunit_vector coedge_end_norm(COEDGE const* coedge, opt_transf transf, FACE const* face) {
  return normal_at(coedge, given(coedge)->end_param(), coedge_end_pos, transf, face);
}
// With no end position to hand over, a coedge without a curve is placed on the chord between its
// vertices according to t.
QELunit_vector coedge_param_norm(COEDGE const* coedge, double t, opt_transf transf, FACE const* face) {
  return normal_at(given(coedge), t, nullptr, transf, face);
}

// Both outdir functions return the normal of the coedge's own face, the very vector that the norm
// functions give.
QELunit_vector coedge_mid_outdir(COEDGE const* coedge, opt_transf transf) { return coedge_mid_norm(coedge, transf); }
QELunit_vector coedge_param_outdir(COEDGE const* coedge, double t, opt_transf transf) {
  return coedge_param_norm(coedge, t, transf);
}

double coedge_mid_cross(COEDGE const* coedge) { return coedge_param_cross(coedge, coedge_mid_param(coedge)); }

// The curvature of the surface across the coedge, with its sign turned on a reversed face.
// Infinity means that there is no answer, be it for want of a surface or curve or because the
// evaluation was not finite. The curve is tested before the plane, so a coedge without one gives
// infinity even on a plane.
double coedge_param_cross(COEDGE const* coedge, double t) {
  surface const* shape = surface_or_null(given(coedge)->face());
  edge_path const path(coedge);
  if (!shape || !path.has_curve()) return std::numeric_limits<double>::infinity();
  if (is_plane(shape)) return 0.0;
  double const curvature = shape->eval_cross(coedge_param_uv(coedge, t), path.direction(t));
  if (!std::isfinite(curvature)) return std::numeric_limits<double>::infinity();
  return coedge->face()->sense() == REVERSED ? -curvature : curvature;
}

QELpar_pos coedge_param_uv(COEDGE const* coedge, double t) {
  surface const* shape = surface_or_null(given(coedge)->face());
  if (!shape || !coedge->edge()) return {};
  surface_chart const chart(*shape);
  QELpar_pos const uv = foot_of_coedge(chart, coedge, t, edge_path(coedge).position(t)).uv;
  // On a parametric surface the pcurve has already guided the projection. On others uv_guide stays
  // empty, so the pcurve comes in only here, as the reference for chart.near.
  if (shape->parametric() || !coedge->geometry()) return uv;
  pcurve const path = coedge->geometry()->equation();
  return path.undefined() ? uv : chart.near(uv, path.eval_position(t + pcurve_shift(coedge, path)));
}

bool coedge_start_at_apex(COEDGE const* coedge) {
  surface const* shape = surface_or_null(given(coedge)->face());
  if (!shape || !has_point(coedge->start()) || is_plane(shape) || is_sphere(shape)) return false;
  QELposition const& position = coedge->start()->position();
  // A cone's apex is known outright, so it is compared with the vertex within the vertex's
  // tolerance. A cylinder has none.
  if (is_cone(shape)) {
    auto const* sides = as<cone>(shape);
    return !sides->cylinder() && same_point(sides->get_apex(), position, working_tolerance(coedge->start()));
  }
  surface_chart const chart(*shape);
  return chart.pole_direction(foot_of_coedge(chart, coedge, coedge->start_param(), position).uv) >= 0;
}

// With no coedge to lead the way, the normal comes from the position alone. A face without a
// surface gives the zero vector.
QELunit_vector sg_get_face_normal(FACE const* face, QELposition const& position) {
  surface const* shape = surface_or_null(face);
  if (!shape) return null_unitvec;
  QELunit_vector const normal = shape->point_normal(position);
  return face->sense() == REVERSED ? -normal : normal;
}

// Tries the curve's own nearest point first, and samples the edge only if that point lies outside
// it. The parameter returned is the edge's, which may differ in sign from the curve's.
edge_foot closest_point_on_edge(EDGE const* edge, QELposition const& position) {
  check_edge(edge);
  edge_path const path(edge);
  if (!path.has_curve()) return foot_on_chord(edge, position);
  curve const& shape = edge->geometry()->equation();
  auto const foot_at = [&](double t) {
    QELposition const point = path.position(t);
    return edge_foot{point, t, distance(position, point)};
  };
  // Turns a curve parameter into one of the edge; curve_param serves for both ways, as a change of
  // sign undoes itself. The period then matters: on a circle's edge from 5 to 7, a foot at 0.2
  // becomes 6.483 and so lies on the edge.
  auto const on_edge = [&](double curve_param) {
    return reduce_to_range(path.range(), shape.natural_period(), path.curve_param(curve_param));
  };

  double const nearest = on_edge(shape.foot_param(position));
  edge_foot best = foot_at(path.range().clamp(nearest));
  // A foot within the range cannot be bettered by a part of the same curve. On a straight line the
  // distance grows steadily away from the foot, so the clamped end is already the nearest.
  if (CUR_is_straight(shape) || path.range().contains(nearest, 0.0)) return best;

  // The curve's nearest point is off the edge, so the edge's is an end or a lesser foot.
  int const samples = 2 * path.span_count();
  // Counting up to and including samples takes in both ends. Four spans give eight steps and nine
  // points.
  for (int i = 0; i <= samples; ++i) {
    edge_foot const sample = foot_at(path.range().interpolate(static_cast<double>(i) / samples));
    if (sample.distance < best.distance) best = sample;
  }
  // The best sample is only near a foot, so it serves as the guess for a last search. That may
  // settle elsewhere or be clamped, so its result counts only if it is closer.
  edge_foot const relaxed =
      foot_at(path.range().clamp(on_edge(shape.foot_param(position, path.curve_param(best.param)))));
  return relaxed.distance < best.distance ? relaxed : best;
}

// Tests the vertices first, since their tolerance may exceed the edge's, and then the edge itself.
// The parameter hint is ignored.
bool pt_on_edge(QELposition const& position, double /*param_hint*/, EDGE const* edge) {
  for (VERTEX const* vertex : {given(edge)->start(), edge->end()}) {
    if (has_point(vertex) && same_point(position, vertex->position(), working_tolerance(vertex))) return true;
  }
  edge_foot const foot = closest_point_on_edge(edge, position);
  if (foot.distance <= working_tolerance(edge)) return true;
  // The point may stand a little off the curve; then it is on the edge if its foot is.
  return edge->geometry() && foot.distance < QELresfit && edge->param_range().contains(foot.param, -QELresnor);
}

// Here a null pointer or an edge without a curve simply answers false, without the check that the
// evaluating functions make.
bool is_linear_edge(EDGE const* edge) {
  return is_EDGE(edge) && edge->geometry() && CUR_is_straight(edge->geometry()->equation());
}

bool is_elliptical_edge(EDGE const* edge) {
  return is_EDGE(edge) && edge->geometry() && CUR_is_ellipse(edge->geometry()->equation());
}

}  // namespace qel
