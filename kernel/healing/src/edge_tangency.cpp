#include "kernel/healing/edge_tangency.hpp"

#include <algorithm>

#include "kernel/geometry/surface.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

bool has_surface(FACE const* face) { return face && face->geometry(); }

}  // namespace

bool stch_check_edge_tangency(EDGE const* edge, double tol) {
  COEDGE const* const coedge = edge->coedge();
  if (!edge->geometry() || !is_manifold(coedge)) return false;
  COEDGE const* const partner = coedge->partner();
  double const turn = partner->sense() == coedge->sense() ? -1.0 : 1.0;
  // The middle and the ends first, since they tell most edges.
  return std::ranges::all_of(std::initializer_list<double>{0.5, 0.02, 0.98, 0.25, 0.75}, [&](double share) {
    double const t = coedge->param_range().interpolate(share);
    QELunit_vector const own = coedge_param_norm(coedge, t), across = coedge_param_norm(partner, -turn * t);
    return turn * dot(own, across) > 0.0 && cross(own, across).len_sq() < tol * tol;
  });
}

bool rq_is_edge_tangential(EDGE const* edge) { return stch_check_edge_tangency(edge); }

double rq_get_tang_tol(EDGE const*) { return healing_tangency; }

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
