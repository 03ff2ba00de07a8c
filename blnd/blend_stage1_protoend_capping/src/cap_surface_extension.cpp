/*
 * Widens a surface in place until its tangent plane spans a box round a point, and follows coedges
 * through parameter space without jumps at a seam. The widening by a distance builds a box in the
 * tangent frame and hands it to the widening by a box. The coedge form of the end parameter search
 * picks a parameter curve or a space curve, then calls the geometric form, which keeps each
 * position in the period nearest to the one before. The test for a face that goes round its
 * surface chains these ends through the loop and measures the net travel.
 */
#include "blnd/blend_stage1_protoend_capping/cap_surface_extension.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Allows for the surface's bending away from its tangent plane.
constexpr double extension_margin = 1.2;
// Along a curve without a parameter curve, so that no step is half a period.
constexpr int steps_along_curve = 7;

// A line never passes half way round an axis, and a circle round a cone does so evenly.
int steps_along(curve const& path, QELinterval const& range, surface const& surf) {
  if (CUR_is_straight(path)) return 1;
  bool const round_cone = CUR_is_ellipse(path) && as<ellipse>(path).circular() && SUR_is_cone(surf);
  // A full circle has length 6.28, which over 1.5 gives 4.19 and so 5 steps of 1.26 each, well
  // under the half period of 3.14 at which the nearest period would become ambiguous.
  return round_cone ? std::clamp(static_cast<int>(std::ceil(range.length() / 1.5)), 1, steps_along_curve)
                    : steps_along_curve;
}

// The parameters at which the tangent plane at `uv` crosses the edges of the box.
QELpar_box tangent_plane_extent(QELpar_pos const& uv, QELposition const& point, QELvector const& Su,
                                QELvector const& Sv, turned_box const& box) {
  QELpar_box extent;
  if (box.extent().diagonal() <= QELresabs) return extent;
  QELtransf const back = box.upright().inverse();
  QELvector const normal = Su * Sv;
  for (int axis = 0; axis < 3; ++axis) {
    double const length = box.extent().range(axis).length();
    QELvector const side = length * back.axis_image(axis);
    double const rise = side % normal;
    // `rise` is the divisor in all that follows, up to sign, so an edge parallel to the plane must
    // be left out. The test is scaled by the lengths so that it depends on the angle alone.
    if (length <= 0.0 || std::fabs(rise) < length * Su.len() * Sv.len() * QELresnor) continue;
    for (int corner = 0; corner < QELbox::corner_count; ++corner) {
      // Of the eight corners, the four without this axis's bit are the ones from which the four
      // edges along the axis set out.
      if (corner & (1 << axis)) continue;
      QELvector const offset = box.extent().corner(corner) * back - point;
      // The cut lies at the fraction of the edge where offset plus fraction times side has no
      // component along the normal. The tolerance is divided by the length because the fraction
      // has none.
      if (!QELinterval(0.0, 1.0).contains(-(offset % normal) / rise, QELresabs / length)) continue;
      // Solves offset + s * side = a * Su + b * Sv for a and b. Taking the dot product with Sv *
      // side removes both the side and the Sv term, which leaves a alone, and likewise for b. If
      // Su has length 2 and the cut is 10 away along it, a is 5, and the margin makes it 6.
      QELpar_vec const step((offset % (Sv * side)) / ((Sv * side) % Su), (offset % (Su * side)) / ((Su * side) % Sv));
      extent |= uv + extension_margin * step;
    }
  }
  return extent;
}

// A blend surface that leaves its supports tangentially is never widened beyond its springs.
bool may_extend_across(surface const& surf) {
  if (!SUR_is_var_blend(surf) && !SUR_is_rb_blend(surf)) return true;
  var_cross_section const* section = spl_sur_of<blend_spl_sur>(surf)->cross_section();
  return chamfers_may_be_widened_for_a_cap() && section && section->continuity() == section_position_continuous;
}

}  // namespace

bool cap_extend_surface(surface& extended, QELposition const& point, turned_box const& box) {
  QELpar_pos const uv = extended.param(point);
  surface_derivs const at = extended.eval_derivs(uv, 1);
  // Where the two derivatives are parallel there is no tangent plane to cut with the box, so the
  // surface is left as it was.
  if ((normalise(at.Su()) * normalise(at.Sv())).len() < QELresnor) return false;

  QELpar_box const before = extended.param_range();
  // Uniting with the old range means that widening never asks for less than the surface already
  // covers.
  QELpar_box wanted = tangent_plane_extent(uv, point, at.Su(), at.Sv(), box) | before;
  if (!may_extend_across(extended)) wanted.range(u_direction) = before.u_range();
  extend_surface(extended, wanted);
  // Success is judged by the range that was actually reached, not by the one asked for. Growth in
  // one direction is enough.
  return extended.param_range_u().length() > before.u_range().length() + QELresnor ||
         extended.param_range_v().length() > before.v_range().length() + QELresnor;
}

bool cap_extend_surface(surface& extended, QELposition const& point, double reach) {
  surface_derivs const at = extended.eval_derivs(extended.param(point), 1);
  if ((normalise(at.Su()) * normalise(at.Sv())).len() < QELresnor) return false;
  QELtransf const upright = upright_along(at.Su(), at.Sv());
  // The box is laid out in the tangent frame, so the point has to be taken into that frame before
  // it is enlarged.
  return cap_extend_surface(extended, point, turned_box(upright, enlarge_box(QELbox(point * upright), reach)));
}

void find_coedge_end_uv_params(curve const* path, pcurve const* image, QELposition const& start, QELposition const& end,
                               QELinterval const& range, surface const& surf, double u_period, double v_period,
                               opt_ref<QELpar_pos const> previous, opt_ref<QELpar_pos> start_uv,
                               opt_ref<QELpar_pos> end_uv) {
  auto const near_to = [&](QELpar_pos const& uv, QELpar_pos const& reference) {
    return QELpar_pos(nearest_periodic(uv.u, u_period, reference.u), nearest_periodic(uv.v, v_period, reference.v));
  };
  // A parameter curve is preferred, then the space curve, and the bare positions are used only
  // when there is neither.
  QELpar_pos const raw =
      image ? image->eval_position(range.start_pt()) : surf.param(path ? path->eval_position(range.start_pt()) : start);
  // With a period of 6.28 and a previous u of 6.2, a raw u of 0.1 becomes 6.38, so the path runs
  // on instead of falling back by a turn.
  QELpar_pos const first = previous ? near_to(raw, *previous) : raw;

  QELpar_pos last = first;
  if (image) {
    // The parameter curve is continuous in itself, so its end needs only the shift of whole
    // periods that its start was given.
    last = image->eval_position(range.end_pt()) + (first - raw);
  } else if (path) {
    int const steps = steps_along(*path, range, surf);
    // Comparing only the two ends would make a full turn look like no travel. Taking each step to
    // the period nearest the last one adds the turn up, provided no step reaches half a period.
    for (double step = 1.0; step <= steps; ++step)
      last = near_to(surf.param(path->eval_position(range.interpolate(step / steps))), last);
  } else {
    last = near_to(surf.param(end), first);
  }
  // The results are stored only now because the caller may pass the same variable as `previous`
  // and as `end_uv`.
  start_uv.set(first);
  end_uv.set(last);
}

void find_coedge_end_uv_params(COEDGE const* coedge, surface const& surf, double u_period, double v_period,
                               opt_ref<double const> start_param, opt_ref<double const> end_param,
                               opt_ref<QELpar_pos const> previous, opt_ref<QELpar_pos> start_uv,
                               opt_ref<QELpar_pos> end_uv) {
  QELinterval range = coedge->param_range();
  // A parameter outside the range is ignored. The end is tested against the range already cut at
  // the start, so an end that lies before the new start has no effect.
  if (start_param && range >> *start_param) range = QELinterval(*start_param, range.end_pt());
  if (end_param && range >> *end_param) range = QELinterval(range.start_pt(), *end_param);

  std::unique_ptr<pcurve> image = coedge->geometry() ? coedge->geometry()->trans_pcurve() : nullptr;
  if (image && image->undefined()) image.reset();
  std::unique_ptr<curve> const path = image ? nullptr : coedge->oriented_curve();
  find_coedge_end_uv_params(path.get(), image.get(), coedge->start()->position(), coedge->end()->position(), range,
                            surf, u_period, v_period, previous, start_uv, end_uv);
}

// Answers true only for a face with a single loop that winds round a periodic direction. The
// coedges must be taken in loop order, since each one starts from the period in which the last one
// ended.
bool cap_periodic_face_unbounded(FACE const* face) {
  if (!face->loop() || face->loop()->next() || !face->geometry()) return false;
  surface const& surf = face->geometry()->equation();
  double const u_period = surf.param_period_u();
  double const v_period = surf.param_period_v();
  if ((u_period == 0.0 && v_period == 0.0) || SUR_is_sphere(surf)) return false;

  std::vector<COEDGE*> const coedges = coedges_of(face->loop());
  QELpar_pos first, last;
  for (COEDGE const* coedge : coedges) {
    // A pole has no angle, and a loop through one does not go round.
    if (!surf.parametric() && coedge_start_at_apex(coedge)) return false;
    if (coedge == coedges.front()) {
      find_coedge_end_uv_params(coedge, surf, u_period, v_period, NULL_REF, NULL_REF, NULL_REF, first, last);
    } else {
      find_coedge_end_uv_params(coedge, surf, u_period, v_period, NULL_REF, NULL_REF, last, NULL_REF, last);
    }
  }
  // The loop closes, so the net travel is a whole number of periods and half a period separates
  // none from one. The rim of a cylinder gives 6.28 against 3.14, while a patch on its side comes
  // back to 0.
  return (u_period > 0.0 && std::fabs(last.u - first.u) > 0.5 * u_period) ||
         (v_period > 0.0 && std::fabs(last.v - first.v) > 0.5 * v_period);
}

}  // namespace qel
