/*
 * Judges whether the two faces at an edge meet smoothly, by comparing their normals, turned by
 * face sense, at five points along it. An edge without a curve, two faces or their surfaces is
 * ruled out first, since the sampling reads all of these. The spline test also asks for a spline
 * on at least one side and a small enough edge error.
 */
#include "kernel/healing/edge_tangency.hpp"

#include <algorithm>

#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

bool has_surface(FACE const* face) { return face && face->geometry(); }

// The normal of a face at the feet of points of its edge. A gap is no reason to mistrust the parameter curve.
class side_normal {
 public:
  explicit side_normal(COEDGE const* coedge)
      : shape_(coedge->face()->geometry()->equation()), reversed_(coedge->face()->sense() == REVERSED) {
    if (shape_.parametric() && coedge->geometry()) guide_ = coedge->geometry()->equation();
  }

  // The parameter is the coedge's.
  QELunit_vector at(double t, QELposition const& point) const {
    QELpar_pos guess;
    if (!guide_.undefined()) guess = guide_.eval_position(t);
    QELunit_vector const normal =
        shape_.find_foot(point, opt_ref<QELpar_pos const>::from_pointer(guide_.undefined() ? nullptr : &guess)).normal;
    return reversed_ ? -normal : normal;
  }

 private:
  // Borrowed from the face, so the face must keep its surface while this object is in use.
  surface const& shape_;
  bool reversed_;
  pcurve guide_;
};

}  // namespace

bool stch_check_edge_tangency(EDGE const* edge, double tol) {
  COEDGE const* const coedge = edge->coedge();
  if (rq_is_edge_bad(edge)) return false;
  COEDGE const* const partner = coedge->partner();
  // Coedges of opposite sense run against each other, so t = 3 on one is -3 on the partner. With
  // equal senses the parameter stays 3, and the normals must then point opposite ways.
  double const turn = partner->sense() == coedge->sense() ? -1.0 : 1.0;
  side_normal const own(coedge), other(partner);
  // The middle first, and then the ends, since they tell most edges.
  return std::ranges::all_of(std::initializer_list<double>{0.5, 0.02, 0.98, 0.25, 0.75}, [&](double share) {
    double const t = coedge->param_range().interpolate(share);
    QELposition const point = coedge_param_pos(coedge, t);
    QELunit_vector const one = own.at(t, point), across = other.at(-turn * t, point);
    // The cross product also vanishes where the faces fold back on each other, and the sign of the
    // dot product rules that out. The tolerance bounds the sine of the angle: 0.01 admits about
    // 0.57 degrees.
    return turn * dot(one, across) > 0.0 && cross(one, across).len_sq() < tol * tol;
  });
}

bool rq_is_edge_tangential(EDGE const* edge) { return stch_check_edge_tangency(edge); }

bool rq_is_edge_spline_tangential(EDGE const* edge) {
  COEDGE const* const coedge = edge->coedge();
  if (!is_manifold(coedge) || !has_surface(coedge->face()) || !has_surface(face_across(coedge))) return false;
  return (is_SPLINE(coedge->face()->geometry()) || is_SPLINE(face_across(coedge)->geometry())) &&
         rq_is_edge_tangential(edge) && compute_edge_error(edge) <= std::max(QELresabs, edge->get_tolerance());
}

bool rq_is_edge_bad(EDGE const* edge) {
  COEDGE const* const coedge = edge->coedge();
  return !edge->geometry() || !is_manifold(coedge) || !has_surface(coedge->face()) || !has_surface(face_across(coedge));
}

}  // namespace qel
