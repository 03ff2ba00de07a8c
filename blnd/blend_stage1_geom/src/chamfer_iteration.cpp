#include "blnd/blend_stage1_geom/src/chamfer_iteration.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/boolean/edge_intersections.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr int max_passes = 10;

// A place on a surface, in the period of another.
QELpar_pos in_period_of(surface const& surf, QELpar_pos const& near, QELpar_pos uv) {
  for (int const direction : {0, 1}) {
    if (double const period = surf.natural_period(direction); period > 0.0)
      uv[direction] = nearest_periodic(uv[direction], period, near[direction]);
  }
  return uv;
}

// The parameters of the last two places of the search on one surface.
struct chamfer_pt_step {
  chamfer_pt_step(surface const& on, QELposition const& start) : surf(&on), uv(on.find_foot(start).uv), last_uv(uv) {}

  void take_a_step(QELposition const& to) {
    last_uv = uv;
    // Were it held to the surface's own end, it would not go over an edge there.
    uv = in_period_of(*surf, last_uv, surf->find_foot(to, last_uv, {.beyond_edges = true}).uv);
  }

  surface const* surf;
  QELpar_pos uv;
  QELpar_pos last_uv;
};

// Watches for a step over a smooth edge of one face.
class chamfer_pt_step_monitor {
 public:
  // `entered_by` is the coedge of the last face over which the search came to this one.
  void set_support(FACE const* face, COEDGE const* entered_by = nullptr) {
    face_ = face;
    entered_by_ = entered_by;
  }

  // The coedge crossed, or null.
  COEDGE* straddles_boundary(chamfer_pt_step const& step, QELposition& where) const {
    QELpar_vec const move = step.uv - step.last_uv;
    if (!face_ || move.len() < QELresabs) return nullptr;
    std::vector<COEDGE*> const smooth = smooth_coedges_near(step);
    if (smooth.empty()) return nullptr;
    surface_derivs const at = step.surf->eval_derivs(step.last_uv, 1);
    QELvector const sideways = cross(cross(at.Su(), at.Sv()), (move.du * at.Su() + move.dv * at.Sv()) / move.len());
    if (sideways.is_zero(QELresnor)) return nullptr;

    plane const cutter(at.P, sideways);
    for (COEDGE* coedge : smooth) {
      bool coincident = false;
      edge_face_ptr const hits = edge_approx(coedge->edge()).int_with_plane(nullptr, cutter, coincident);
      for (edge_face_int const& hit : records_of(hits)) {
        double t = coedge->sense() == REVERSED ? -hit.param : hit.param;
        if (!relax_to_boundary(step, coedge, t)) continue;
        QELposition const crossing = coedge_param_pos(coedge, t);
        // It may have slid off the edge, say, to the opposite side of a boss.
        if (!pt_on_edge(crossing, coedge->sense() == REVERSED ? -t : t, coedge->edge())) continue;
        // The first step starts on the edge that was crossed last.
        if (coedge->partner() == entered_by_ && same_point(crossing, at.P)) continue;
        where = crossing;
        return coedge;
      }
    }
    return nullptr;
  }

 private:
  // All of them, if the face is curved.
  std::vector<COEDGE*> smooth_coedges_near(chamfer_pt_step const& step) const {
    std::vector<COEDGE*> found;
    if (is_plane(step.surf)) {
      QELposition const from = step.surf->eval_position(step.last_uv), to = step.surf->eval_position(step.uv);
      QELbox const region = enlarge_box(QELbox(from) | QELbox(to), distance(from, to));
      auto const is_near = [&](QELbox const& box) { return box.overlaps(region, QELresabs); };
      found = coedges_near(face_, is_near);
      std::erase_if(found, [&](COEDGE const* coedge) { return !is_near(get_edge_box(coedge->edge())); });
    } else {
      found = coedges_of(face_);
    }
    std::erase_if(found, [](COEDGE* coedge) { return !coedge->partner() || !bl_edge_mid_smooth(coedge->edge()); });
    return found;
  }

  // Slides along the coedge onto the line of the step in parameter space. True when it gets there within the step.
  static bool relax_to_boundary(chamfer_pt_step const& step, COEDGE const* coedge, double& t) {
    surface const& surf = *step.surf;
    QELpar_vec const along = (step.uv - step.last_uv) / (step.uv - step.last_uv).len();
    QELpar_vec const sideways(along.dv, -along.du);
    double const sense = coedge->sense() == coedge->edge()->sense() ? 1.0 : -1.0;

    for (int pass = 0; pass < max_passes; ++pass) {
      bool const by_pcurve = surf.parametric() && coedge->geometry();
      QELpar_pos const guess = by_pcurve ? coedge->geometry()->equation().eval_position(t) : step.last_uv;
      QELpar_pos const uv = in_period_of(surf, step.last_uv, surf.find_foot(coedge_param_pos(coedge, t), guess).uv);
      double const miss = dot(step.last_uv - uv, sideways);
      if (std::abs(miss) < QELresnor) {
        // A step that ends on the boundary has not gone over it.
        return dot(uv - step.last_uv, uv - step.uv) < 0.0 &&
               !same_point(surf.eval_position(uv), surf.eval_position(step.uv));
      }

      QELpar_dir const tangent(surf.param_dir(coedge_param_dir(coedge, t), uv));
      double const rate = dot(tangent, sideways);
      if (std::abs(rate) < QELresnor) return false;
      QELposition const nearer = surf.eval_position(uv + miss / rate * tangent);
      t = sense * coedge->edge()->geometry()->equation().foot_param(nearer, sense * t);
    }
    return false;
  }

  FACE const* face_ = nullptr;
  COEDGE const* entered_by_ = nullptr;
};

}  // namespace

bool iterate_to_chamfer_point(FACE*& face, std::unique_ptr<surface>& surf, QELposition const& root,
                              QELunit_vector const& dir, double range, blend_side side, chamfer_point& found,
                              bool cross_edges) {
  constexpr double early_relative_tolerance = 0.05;
  double const tolerance = chamfer_ranges_are_exact() ? QELresabs : early_relative_tolerance * range;
  found = {};
  chamfer_pt_step_monitor monitor;
  if (cross_edges) monitor.set_support(face);
  std::optional<chamfer_pt_step> step;
  QELposition point = root;

  for (int pass = 0; pass < max_passes && surf; ++pass) {
    if (!step) step.emplace(*surf, point);
    surface_foot const foot = surf->find_foot(point, step->uv);
    double const height = distance(point, foot.point), off_section = dot(foot.point - root, dir);
    point = foot.point - off_section * dir;
    QELvector const reach = point - root;
    double const residual = std::hypot(height, off_section, range - reach.len());
    QELunit_vector const across = normalise(side == left_side ? cross(foot.normal, dir) : cross(dir, foot.normal));
    QEL_TRACE_ITEMS(blending_module_header, 30, "\nChamfer pt: ", pass, ", res ", 100 * residual / range, ", at ",
                    point);

    if (pass == 0) found = {point + range * across, foot.normal, across};
    if (residual < tolerance) {
      found = {point, foot.normal, across};
      QEL_TRACE_ITEMS(blending_module_header, 20, "\nChamfer pt: at ", point, " after ", pass, " iteration(s)");
      return true;
    }

    // Out along the tangent to the circle of the range, which may just touch it.
    double const done = dot(reach, across);
    double const discriminant = range * range + done * done - reach.len_sq();
    if (!(discriminant > -2.0 * range * QELresabs)) break;
    point += (std::sqrt(std::max(discriminant, 0.0)) - done) * across;
    step->take_a_step(point);

    if (COEDGE const* crossed = monitor.straddles_boundary(*step, point)) {
      face = crossed->partner()->face();
      surf = face->geometry() ? outward_surface(face) : nullptr;
      monitor.set_support(face, crossed);
      step.reset();
    }
  }
  QEL_TRACE_ITEMS(blending_module_header, 20, "\nWARNING: iterate_to_chamfer_point failed",
                  "\nReturning: ", found.position);
  return false;
}

}  // namespace qel
