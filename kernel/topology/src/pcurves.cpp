#include "kernel/topology/pcurves.hpp"

#include <optional>

#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/face_domain.hpp"
#include "kernel/topology/src/edge_path.hpp"

namespace qel {

namespace {

// A tolerant coedge takes its shape from its parameter curve, so that must be well within the edge's tolerance.
double fit_tolerance(COEDGE const* coedge) {
  if (!is_a<TCOEDGE>(coedge)) return QELresfit;
  return std::clamp(0.1 * coedge->get_tolerance(), 10.0 * QELresabs, std::max(QELresfit, 10.0 * QELresabs));
}

// A coedge that runs along the seam of a surface that is not periodic takes the side of it on which its face lies.
QELpar_pos on_side_of_face(surface const& shape, COEDGE const* coedge, QELpar_pos uv, QELvector const& heading) {
  for (int const across : {u_direction, v_direction}) {
    if (!shape.closed(across) || shape.periodic(across)) continue;
    QELinterval const range = shape.range(across);
    QELpar_pos low = uv, high = uv;
    low[across] = range.start_pt();
    high[across] = range.end_pt();
    surface_derivs const seam = shape.eval_derivs(low, 1);
    if (!same_point(seam.P, shape.eval_position(uv))) continue;
    double const leftwards =
        triple_product(shape.eval_normal(low), heading, across == u_direction ? seam.Su() : seam.Sv());
    return (leftwards > 0.0) == (coedge->face()->sense() == FORWARD) ? low : high;
  }
  return uv;
}

// Where the coedge starts on a seam, the side of it on which the coedge goes on.
QELpar_pos start_on(surface const& shape, COEDGE const* coedge) {
  constexpr double a_little_way = 0.02;
  surface_chart const chart(shape);
  edge_path const path(coedge);
  double const t = path.range().interpolate(a_little_way);
  QELpar_pos const inner = on_side_of_face(shape, coedge, chart.project(path.position(t)).uv, path.direction(t));
  return chart.project(path.position(path.range().start_pt()), &inner, path.reach()).uv;
}

// The image in a surface that the curve itself was made with.
std::optional<pcurve> image_of_curve(curve const& path, QELinterval const& range, surface const& shape) {
  if (!CUR_is_intcurve(path) || !SUR_is_spline(shape) || path.param_range() != range) return std::nullopt;
  auto const is_on = [&](surface const* made_on) {
    return made_on && SUR_is_spline(*made_on) && spl_sur_of<spl_sur>(*made_on) == spl_sur_of<spl_sur>(shape);
  };
  auto const& own = as<intcurve>(path);
  // Where a wall meets itself at a seam, it cannot be told which image is meant.
  if (is_on(own.surf1()) == is_on(own.surf2())) return std::nullopt;
  std::unique_ptr<pcurve> const image = own.pcur(is_on(own.surf1()) ? 1 : 2);
  return image ? std::optional(*image) : std::nullopt;
}

// That of a partner on the same surface, as the two sides of a new cut are: it is the same line, run backwards.
std::optional<pcurve> image_from_partner(COEDGE const* coedge, surface const& shape) {
  COEDGE const* const partner = coedge->partner();
  if (!partner || !partner->geometry() || partner->sense() == coedge->sense() ||
      surface_or_null(partner->face()) != &shape)
    return std::nullopt;
  return -partner->geometry()->equation();
}

}  // namespace

void sg_add_pcurve_to_coedge(COEDGE* coedge) {
  surface const* shape = surface_or_null(coedge->face());
  if (!shape || !(shape->parametric() || is_a<TCOEDGE>(coedge))) return;
  edge_path const path(coedge);
  if (!path.has_curve() || path.range().length() <= 0.0) return;
  std::unique_ptr<curve> const along = coedge->oriented_curve();
  QELinterval const range = coedge->param_range();
  QELpar_pos const start = start_on(*shape, coedge);
  auto const serves = [&](std::optional<pcurve> const& known) {
    return known && !known->undefined() && known->param_range() == range &&
           same_par_pos(known->eval_position(range.start_pt()), start, QELresabs);
  };
  std::optional<pcurve> image;
  if (!is_a<TCOEDGE>(coedge)) {
    image = image_from_partner(coedge, *shape);
    if (!serves(image)) image = image_of_curve(*along, range, *shape);
  }
  if (!serves(image)) image.emplace(*along, range, *shape, fit_tolerance(coedge), start);
  coedge->set_geometry(new PCURVE(*image));
}

void sg_add_pcurves_to_entity(ENTITY* entity) {
  for (COEDGE* coedge : coedges_of(entity)) {
    if (!coedge->geometry()) sg_add_pcurve_to_coedge(coedge);
  }
}

void sg_rm_pcurves_from_entity(ENTITY* entity) {
  for (COEDGE* coedge : coedges_of(entity)) coedge->set_geometry(nullptr);
}

void trim_edge_geom(EDGE* edge) {
  if (!edge->geometry() || !CUR_is_intcurve(edge->geometry()->equation())) return;
  curve const& shape = edge->geometry()->equation();
  QELinterval const range = edge->param_range();
  if (range.length() <= 0.0 || edge->closed() || shape.param_range() == edge->curve_range()) return;
  edge->set_geometry(make_curve(*shape.subset(edge->curve_range())));
  edge->set_param_range(range);
}

void trim_face(FACE* face) {
  // Left round the face, as a share of its extent, so that feet on its boundary are true perpendiculars.
  constexpr double margin = 0.01;
  surface const* shape = surface_or_null(face);
  if (!shape || !shape->parametric() || !face->loop()) return;
  QELpar_box const extent = domain_of(face)->extent();
  std::unique_ptr<surface> const trimmed = shape->copy_surf();
  bool smaller = false;
  for (int direction : {u_direction, v_direction}) {
    QELinterval const whole = shape->range(direction);
    QELinterval wanted = enlarge_interval(extent.range(direction), margin * extent.range(direction).length());
    if (!shape->closed(direction)) wanted &= whole;
    if (wanted.length() <= 0.0 || wanted.length() >= whole.length() - QELresnor) continue;
    // Only a periodic surface can be limited across its seam.
    wanted += reduce_to_range(whole, shape->period(direction), wanted.mid_pt()) - wanted.mid_pt();
    if (!shape->periodic(direction) && !(whole >> wanted)) continue;
    trimmed->limit(direction, wanted);
    smaller = true;
  }
  if (!smaller) return;
  // The box stays the same, and is cheap while the domain is at hand.
  QELbox const box = get_face_box(face);
  face->set_geometry(make_surface(*trimmed));
  face->set_bound(&box);
}

}  // namespace qel
