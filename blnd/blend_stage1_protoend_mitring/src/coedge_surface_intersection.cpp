/*
 * Intersects the curve of a coedge with a surface and keeps the hit only if it lies in the wanted
 * stretch. int_from_coedge_sur does the work, pos_from_coedge_sur unpacks its hit, and
 * stretch_beyond turns an end of the coedge into a stretch to ask for. Parameters follow the
 * coedge while stretches are named for the edge, so a reversed coedge swaps before and after.
 */
#include "blnd/blend_stage1_protoend_mitring/src/coedge_surface_intersection.hpp"

#include "blnd/blend_stage1_geom/point_cur_tests.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

double param_tolerance_at(VERTEX const* vertex, curve const& path, double t, double fallback) {
  if (!spring_ends_are_as_tolerant_as_their_vertex() || !is_TVERTEX(vertex)) return fallback;
  // Dividing by the speed turns a length into a parameter: a tolerance of 0.01 at speed 2 gives
  // 0.005. A speed near zero would blow this up, hence the fallback.
  double const speed = path.eval_deriv_len(t);
  return speed > QELresnor ? vertex->get_tolerance() / speed : fallback;
}

void shift_towards(QELinterval const& range, double period, curve_surf_int& hit) {
  double shift = 0.0;
  if (hit.param < range.start_pt()) shift = period * std::ceil((range.start_pt() - hit.param) / period);
  // With range 7 to 9 and period 6.28, a hit at 1 moves to 7.28. If no whole number of periods
  // reaches the range, as for 2 with range 7 to 8, the hit ends up below the start.
  if (hit.param + shift > range.end_pt()) shift -= period * std::ceil((hit.param + shift - range.end_pt()) / period);
  hit.param += shift;
  hit.low_param += shift;
  hit.high_param += shift;
}

}  // namespace

curve_surf_list int_from_coedge_sur(COEDGE const* coedge, surface const* sur, coedge_stretch wanted,
                                    opt_ref<QELposition const> near_pos, opt_ref<bool> is_on_coedge) {
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nint_from_coedge_sur for coedge ", coedge, " stretch ", wanted, "\n",
                  *sur);
  std::unique_ptr<curve> const path = coedge->oriented_curve();
  if (!path) return nullptr;
  QELinterval const range =
      coedge->sense() == REVERSED ? -coedge->edge()->param_range() : coedge->edge()->param_range();
  path->unlimit();
  if (wanted == coedge_stretch::on_coedge) path->limit(range);

  curve_surf_list hit = int_from_cur_sur(path.get(), sur, QELbox::everywhere(), near_pos);
  if (!hit) return nullptr;

  double const tol = QELresabs / path->eval_deriv_len(hit->param);
  // The range is widened first, so that a hit just outside an end is not carried a whole period
  // away from it.
  if (path->periodic()) shift_towards(enlarge_interval(range, tol), path->param_period(), *hit);
  double const t = hit->param;
  double const start_tol = param_tolerance_at(coedge->start(), *path, range.start_pt(), tol);
  double const end_tol = param_tolerance_at(coedge->end(), *path, range.end_pt(), tol);
  bool const within = range.start_pt() - start_tol < t && t < range.end_pt() + end_tol;
  // Written before the stretch is tested, so the caller learns this even when the answer is null.
  is_on_coedge.set(within);

  // Both tests reach inside the range by the tolerance, so a hit at an end can count as on the
  // coedge and beyond it.
  bool const before = t<range.start_pt() + start_tol, after = t> range.end_pt() - end_tol;
  bool const before_wanted = (wanted == coedge_stretch::before_edge_start) == (coedge->sense() == FORWARD);
  // On a periodic curve, before and after differ only by whole periods, so either will do.
  bool const fits = wanted == coedge_stretch::on_coedge ? within
                    : path->periodic()                  ? before || after
                    : before_wanted                     ? before
                                                        : after;
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\tresult ", fits, " is_on_coedge ", within, " at ", hit->int_point);
  return fits ? std::move(hit) : nullptr;
}

bool pos_from_coedge_sur(COEDGE const* coedge, surface const* sur, coedge_stretch wanted,
                         opt_ref<QELposition const> near_pos, QELparameter& param, QELposition& pos,
                         opt_ref<bool> is_on_coedge) {
  curve_surf_list const hit = int_from_coedge_sur(coedge, sur, wanted, near_pos, is_on_coedge);
  if (!hit) return false;
  param = hit->param;
  pos = hit->int_point;
  return true;
}

coedge_stretch stretch_beyond(COEDGE const* coedge, blend_end end) {
  return (end == at_start) == (coedge->sense() == FORWARD) ? coedge_stretch::before_edge_start
                                                           : coedge_stretch::after_edge_end;
}

}  // namespace qel
