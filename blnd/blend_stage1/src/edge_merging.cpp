/*
 * Replaces two edges that meet at a vertex by a single edge. The new curve is marched as the
 * intersection of the two faces beside them, pinned at the two outer vertices and seeded at the
 * joint. If the result misses a vertex, a curve interpolated from both old edges takes its place.
 * `merge_with_ssi` settles whether a curve exists before it touches the topology, then renews the
 * edge geometry, the pcurves and the blend attributes in that order.
 */
#include "blnd/blend_stage1/edge_merging.hpp"

#include <algorithm>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1/mergeable_vertices.hpp"
#include "blnd/blend_stage1/src/edge_absorption.hpp"
#include "blnd/blend_util_geom/edge_frame.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/ssi.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/numerics/bounded_geometry.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// The start of a reversed coedge is the end of its edge, so the sense picks which end is asked.
bl_ed_convexity convexity_at_start(COEDGE const* coedge) {
  return coedge->sense() == FORWARD ? bl_edge_start_convex(coedge->edge()) : bl_edge_end_convex(coedge->edge());
}

std::unique_ptr<BOUNDED_SURFACE> bounded_surface(FACE const* face, turned_box const& box) {
  return BSF_make_bounded_surface(outward_surface(face).get(), box);
}

// The branch through the joint of two coedges, running with them. Nothing when the marcher cannot be started.
std::optional<surf_surf_list> intersect_faces(COEDGE* before, COEDGE* after, bool convex, double angle_tol) {
  double tolerance = QELresabs;
  for (COEDGE const* coedge : {before, after}) {
    if (is_TCOEDGE(coedge)) tolerance = std::max(QELresabs, 2.0 * coedge->get_tolerance());
  }
  // The fit is no tighter than the marching tolerance, nor than the fit tolerance already built
  // into the first edge's curve.
  double fit = std::max(QELresfit, tolerance);
  if (auto const* definition = int_cur_of<int_cur>(before->edge()->geometry()->equation())) {
    fit = std::max(fit, definition->fitol());
  }

  QELtransf const upright = upright_along(before->edge());
  // Both face boxes are taken in the same turned frame, as otherwise their intersection would mean
  // nothing.
  turned_box const box(upright,
                       get_turned_box(before->face(), upright) & get_turned_box(before->partner()->face(), upright));
  auto const own = bounded_surface(before->face(), box);
  auto const other = bounded_surface(before->partner()->face(), box);
  // The face of `before` goes first on a convex edge and second otherwise. `add_help_point` and
  // the choice of `pcur1` or `pcur2` in `merge_with_ssi` follow the same order, so the three must
  // change together.
  SSI ssi((convex ? own : other).get(), (convex ? other : own).get(), box, fit, tolerance);
  bool const bounded = add_help_point(before, /*at_start=*/true, /*as_help_point=*/false, convex, ssi, angle_tol) &&
                       add_help_point(after, /*at_start=*/false, /*as_help_point=*/false, convex, ssi, angle_tol);
  // The seed is the joint, between the entry and the exit, which is why the marcher explores both
  // ways from it.
  HELP_POINT const* seed =
      bounded ? add_help_point(before, /*at_start=*/false, /*as_help_point=*/true, convex, ssi, angle_tol) : nullptr;
  if (!seed) return {};
  ssi.explore_help_point(seed, explore_both_ways);
  return ssi.make_curves();
}

bool passes_through_vertices(surf_surf_int const* branch, COEDGE const* before, COEDGE const* after) {
  // The start, the joint and the far end must all lie on the curve, within twice the vertex
  // tolerance but never less than `QELresabs`. A missing branch or curve counts as a miss.
  return branch && branch->cur &&
         std::ranges::all_of(std::array{before->start(), before->end(), after->end()}, [&](VERTEX const* vertex) {
           return branch->cur->test_point_tol(vertex->position(), std::max(QELresabs, 2.0 * vertex->get_tolerance()));
         });
}

// The tangents are interpolated as well as the points. Where the curvature leaps, a curve through the points alone
// would swing wide of both edges.
std::unique_ptr<curve> interpolate_both(COEDGE const* before, COEDGE const* after) {
  std::vector<QELposition> points;
  std::vector<QELvector> velocities;
  std::vector<double> params;
  for (COEDGE const* coedge : {before, after}) {
    bs3_curve_ptr const fit =
        bs3_curve_make_cur(*coedge->oriented_curve(), coedge->start_param(), coedge->end_param(), QELresabs);
    bool at_joint = !points.empty();
    double const start = fit->range().start_pt(), joint = at_joint ? params.back() : 0.0;
    QELvector leaving[1];
    fit->evaluate(start, leaving);
    // Scales the second curve so that its speed at the joint matches the first. If the first ends
    // at speed 2 and the second starts at 1, `pace` is 2: velocities double, and a knot 4 past the
    // start lands 2 past the joint.
    double const pace = at_joint ? velocities.back().len() / leaving[0].len() : 1.0;
    for (double const knot : bs3_curve_unique_knots(fit.get())) {
      QELvector velocity[1];
      QELposition const point = fit->evaluate(knot, velocity);
      // The first knot of the second curve is the joint again. It is averaged into the last entry,
      // since a second entry would repeat a parameter.
      if (std::exchange(at_joint, false)) {
        points.back() = interpolate(0.5, points.back(), point);
        velocities.back() = 0.5 * (velocities.back() + pace * velocity[0]);
        continue;
      }
      points.push_back(point);
      velocities.push_back(pace * velocity[0]);
      params.push_back(joint + (knot - start) / pace);
    }
  }
  return std::make_unique<intcurve>(bs3_curve_hermite_interp(points, velocities, params));
}

// `given` runs with the coedge, and may be null.
void renew_pcurve(COEDGE* coedge, std::unique_ptr<pcurve> given) {
  bool const serves =
      given && coedge->face()->geometry()->equation().parametric() && given->param_range() >> coedge->param_range();
  // A given pcurve that is absent, too short for the coedge or on a surface without parameters is
  // dropped, and a new one is worked out from the coedge. The edge must therefore have its final
  // curve by now.
  coedge->set_geometry(serves ? new PCURVE(*given) : nullptr);
  if (!serves) sg_add_pcurve_to_coedge(coedge);
}

}  // namespace

bool merge_with_ssi(EDGE* first, EDGE* second, VERTEX* vertex, opt_ref<ENTITY_LIST> bl_list) {
  // `before` ends at the vertex and `after` starts there, both on the same face. The edge of
  // `after` is expected to be `second`.
  COEDGE* before = coedge_leaving(first, vertex)->partner();
  COEDGE* after = before->next();
  bl_ed_convexity const convexity = bl_edge_mid_convex(first);
  // The convexity must agree in the middle of both edges and on both sides of the vertex, because
  // one flag decides the surface order for the whole new edge.
  if (bl_edge_mid_convex(second) != convexity || convexity_at_start(before->partner()) != convexity ||
      convexity_at_start(after) != convexity) {
    return false;
  }
  ATTRIB_FFBLEND* const first_att = find_ffblend_attrib(first);
  // Both attributes are fetched now, as `second` is lost in `absorb_edge`.
  ATTRIB_FFBLEND* const second_att = find_ffblend_attrib(second);
  if (!first_att && bl_list) return false;
  relative_sense const sense = before->sense();
  double const size = first_att ? first_att->blend_size(sense == REVERSED) : 0.0;

  maybe_extend_face(before, after);
  // On the other face the direction is opposite, so there the partner of `after` is the one that
  // arrives at the vertex.
  maybe_extend_face(after->partner(), before->partner());
  bool const convex = convexity == bl_ed_convex;
  // The angle is the one that spans `QELresabs` at the blend's size, so a larger blend gives a
  // finer angle.
  std::optional<surf_surf_list> found =
      intersect_faces(before, after, convex, size > QELresabs ? QELresabs / size : QELresnor);
  if (!found) return false;
  surf_surf_list branch = std::move(*found);
  if (!passes_through_vertices(branch.get(), before, after)) {
    branch = std::make_unique<surf_surf_int>(interpolate_both(before, after));
  }
  // This is the last way out with false. From here on the edges are changed.
  if (!branch->cur) return false;

  absorb_edge(before->partner(), after);
  first->set_geometry(make_curve(*branch->cur->unsubset()));
  // The new curve runs with `before`. Giving the edge the sense of `before` keeps the edge's own
  // direction: if `before` was reversed, curve and edge run against each other.
  first->set_sense(sense);
  EDGE* merged = replace_tedge_with_edge(first);

  std::unique_ptr<pcurve> along = std::move(convex ? branch->pcur1 : branch->pcur2);
  std::unique_ptr<pcurve> against = std::move(convex ? branch->pcur2 : branch->pcur1);
  // The partner coedge runs the other way, so its pcurve must be turned round.
  if (against) against->negate();
  COEDGE* coedge = side_coedge(merged, sense == FORWARD ? left_side : right_side);
  renew_pcurve(coedge, std::move(along));
  renew_pcurve(coedge->partner(), std::move(against));

  ATTRIB_FFBLEND* const survivor = find_ffblend_attrib(merged);
  update_blend_attributes(merged, second, survivor, survivor == first_att ? second_att : first_att, bl_list);
  return true;
}

HELP_POINT* add_help_point(COEDGE* coedge, bool at_start, bool as_help_point, bool convex, SSI& ssi, double angle_tol) {
  QELposition const& point = (at_start ? coedge->start() : coedge->end())->position();
  auto const uv_on_face_of = [&](COEDGE const* side, blend_end its_end) {
    QELpar_pos const guess =
        coedge_param_uv(side, its_end == blend_end::at_start ? side->start_param() : side->end_param());
    return side->face()->geometry()->equation().param(point, guess);
  };
  QELpar_pos const own = uv_on_face_of(coedge, end_from_flag(at_start));
  // The partner runs the opposite way, so the same vertex is at its other end.
  QELpar_pos const other = uv_on_face_of(coedge->partner(), end_from_flag(!at_start));
  SSI_FVAL& value = ssi.fval();
  value.overwrite_svecs(convex ? own : other, convex ? other : own);
  if (!value.evaluated()) return nullptr;

  // The measure is compared with the squared angle: for `angle_tol` 0.001 the limit is 0.000001.
  // Below it the faces count as tangent, where a march can end in a terminator but cannot be
  // seeded.
  if (value.gradient_measure() < angle_tol * angle_tol) {
    if (as_help_point) return nullptr;
    ssi.turning_point(value);
    return ssi.add_terminator(value);
  }
  if (!ssi.nearpoint(value)) return nullptr;
  if (as_help_point) return ssi.add_help_point(value);
  return at_start ? ssi.add_entry_point(value) : ssi.add_exit_point(value);
}

void maybe_extend_face(COEDGE* before, COEDGE* after) {
  constexpr double margin_in_tolerances = 10.0;
  if ((!is_TCOEDGE(before) && !is_TCOEDGE(after)) || (!before->geometry() && !after->geometry())) return;
  QELpar_pos const joint = before->geometry() ? before->geometry()->equation().eval_position(before->end_param())
                                              : after->geometry()->equation().eval_position(after->start_param());
  FACE* face = before->face();
  std::unique_ptr<surface> const shape = face->geometry()->equation().copy_surf();
  surface_derivs const there = shape->eval_derivs(joint, 1);
  auto const step = [&](QELvector const& derivative) {
    // Turns a distance in space into a parameter step. With tolerance 0.002 and a derivative of
    // length 4 the step is 0.005. Where the derivative vanishes the step is zero, which avoids
    // dividing by it.
    return derivative.len() > QELresnor ? margin_in_tolerances * before->get_tolerance() / derivative.len() : 0.0;
  };
  QELpar_vec const margin(step(there.Su()), step(there.Sv()));
  extend_surface(*shape, QELpar_box(joint - margin, joint + margin));

  SURFACE* widened = make_surface(*shape);
  // This has to precede `set_geometry`, after which `face->geometry()` would already be the
  // widened surface.
  replace_attrib(widened, face->geometry());
  face->set_geometry(widened);
}

}  // namespace qel
