#include "blnd/blend_stage1_geom_entent/src/centre_surfaces.hpp"

#include <algorithm>
#include <cmath>
#include <vector>

#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/messages/intersect.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/intersect/linear.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The planes in which one of two lines or circles is the mirror image of the other.
std::vector<plane> mirrors_between(curve const& first, curve const& second) {
  std::vector<plane> mirrors;
  auto const add = [&](QELposition const& point, QELvector const& across) {
    if (!across.is_zero(QELresfit)) mirrors.emplace_back(point, normalise(across));
  };
  if (CUR_is_straight(first) && CUR_is_straight(second)) {
    auto const &a = as<straight>(first), &b = as<straight>(second);
    double at_a, at_b;
    if (!int_2_lines_3d(a.root_point, a.direction, b.root_point, b.direction, at_a, at_b)) return mirrors;
    QELposition const corner = a.root_point + at_a * a.direction;
    if (!same_point(corner, b.root_point + at_b * b.direction, QELresabs)) return mirrors;
    add(corner, a.direction - b.direction);
    add(corner, a.direction + b.direction);
  } else if (CUR_is_ellipse(first) && CUR_is_ellipse(second)) {
    auto const &a = as<ellipse>(first), &b = as<ellipse>(second);
    bool const alike = a.circular() && b.circular() &&
                       std::fabs(a.major_axis_length() - b.major_axis_length()) <= QELresabs &&
                       same_point(a.centre, b.centre, QELresabs);
    if (!alike) return mirrors;
    add(a.centre, a.normal - b.normal);
    add(a.centre, a.normal + b.normal);
  }
  return mirrors;
}

QELposition middle_of(ball_support const& support) {
  return edge_mid_pos(static_cast<support_edge const*>(support.record)->edge());
}

// Where two such edges meet, the tubes round them touch, and their crossing is vague. But it lies in a mirror, which is
// square to both. Null if there is none.
std::unique_ptr<surface> mirror_between_edges(ball_problem const& problem) {
  auto const& [first, second] = problem.supports;
  if (!first.edge || !second.edge || !problem.start) return nullptr;
  std::vector<plane> const mirrors = mirrors_between(*first.edge, *second.edge);
  auto const height = [](plane const& mirror, QELposition const& point) {
    return dot(point - mirror.root_point, mirror.normal);
  };
  plane const* found = nullptr;
  for (plane const& mirror : mirrors) {
    if (std::fabs(height(mirror, *problem.start)) > QELresfit) continue;
    // Both pass through a ball that touches the edges where they meet.
    bool const parts_edges = height(mirror, middle_of(first)) * height(mirror, middle_of(second)) < 0.0;
    if (!found || parts_edges) found = &mirror;
  }
  return found ? found->copy_surf() : nullptr;
}

// Where two circles about one centre cross, the ball touches both in one point. It rolls from the one crossing to the
// other, and not on to the far halves.
void end_at_crossings(ball_problem const& problem, std::unique_ptr<curve>& path) {
  auto const& [first, second] = problem.supports;
  if (!CUR_is_ellipse(*first.edge) || !path->periodic()) return;
  auto const& circle = as<ellipse>(*first.edge);
  QELunit_vector const axis = normalise(cross(circle.normal, as<ellipse>(*second.edge).normal));
  std::vector<double> ends;
  for (double const height :
       {circle.major_axis_length() + problem.radius, circle.major_axis_length() - problem.radius}) {
    for (double const side : {-1.0, 1.0}) {
      QELposition const wedged = circle.centre + side * height * axis;
      if (path->test_point_tol(wedged, QELresfit)) ends.push_back(path->foot_param(wedged));
    }
  }
  if (ends.size() != 2) return;
  std::ranges::sort(ends);
  QELinterval const stretch(ends[0], ends[1]), rest(ends[1], ends[0] + path->natural_period());
  QELvector const way = perpendicular_part(middle_of(first) - circle.centre, axis);
  auto const miss = [&](QELposition const& ball, QELvector const& spoke) {
    return std::fabs(distance(ball, circle.centre + spoke) - problem.radius);
  };
  auto const is_wanted = [&](QELinterval const& range) {
    QELposition const ball = path->eval_position(range.mid_pt());
    QELvector const nearest = circle.eval_position(circle.foot_param(ball)) - circle.centre;
    return dot(miss(ball, nearest) < miss(ball, -nearest) ? nearest : -nearest, way) > 0.0;
  };
  path = path->subset(is_wanted(stretch) ? stretch : rest);
}

// Where the balls lie that touch an edge from outside both its faces. The sides of the box run with the normals of a
// face at the ends of the edge, beyond which the balls do not get. A path is followed for a little way beyond them.
turned_box space_beside(ball_problem const& problem, ball_support const& support) {
  constexpr int samples = 16;
  EDGE const* const edge = static_cast<support_edge const*>(support.record)->edge();
  QELunit_vector const first = coedge_start_norm(edge->coedge()), last = coedge_end_norm(edge->coedge());
  QELtransf const upright = biparallel(first, last, QELresfit) ? problem.region.upright() : upright_along(first, last);
  QELbox extent;
  for (int i = 0; i <= samples; ++i) {
    double const t = edge->param_range().interpolate(1.0 * i / samples);
    QELposition const point = edge_param_pos(edge, t);
    QELvector between;
    for (COEDGE const* coedge : coedges_of(edge)) {
      QELunit_vector const normal = coedge_param_norm(coedge, coedge->sense() == REVERSED ? -t : t);
      between += normal;
      extent |= QELbox((point + problem.height * normal) * upright);
    }
    extent |= QELbox((point + problem.height * normalise(between)) * upright);
  }
  return {upright, extent};
}

}  // namespace

centre_surfaces::centre_surface::centre_surface(ball_problem const& problem, ball_support const& support)
    : edge(support.edge) {
  if (&support == &problem.supports[1]) shape = mirror_between_edges(problem);
  if (shape) {
    edge = nullptr;  // A mirror has no edge of its own.
  } else if (support.face) {
    shape = support.face->copy_surf();
    offset = problem.height;
  } else if (support.edge) {
    std::unique_ptr<curve> path = support.edge->make_copy();
    bl_limit_support_edge_geom(*path, static_cast<support_edge*>(support.record)->edge()->param_range());
    off_cur_spine_param along;
    shape = offset_curve_into_surface(path.get(), problem.radius, along);
  } else {
    shape = std::make_unique<sphere>(support.vertex, problem.radius);
  }
  if (!shape) problem.fail_geometry();
  bounded = BSF_make_bounded_surface(shape.get(), problem.region);
}

QELpar_pos centre_surfaces::centre_surface::nearest(QELposition const& centre) const {
  if (!edge || !shape->parametric()) return shape->param(centre);
  // Without a guess, a tube is searched all along for its foot. An edge may run on over the seam of its curve, and the
  // tube with it.
  double const along = reduce_to_range(bounded->v_range(), edge->param_period(), edge->foot_param(centre));
  return shape->param(centre, QELpar_pos(0.5, along));
}

centre_surfaces::centre_surfaces(ball_problem const& problem)
    : problem_(problem),
      first_(problem, problem.supports[0]),
      second_(problem, problem.supports[1]),
      crossing_(first_.bounded.get(), second_.bounded.get(), problem.region, -1.0, QELresabs, first_.offset,
                second_.offset) {}

bool centre_surfaces::settle(QELposition& centre) {
  SSI_FVAL& value = crossing_.fval();
  value.overwrite_svecs(first_.nearest(centre), second_.nearest(centre));
  if (!value.evaluated() || !crossing_.nearpoint(value)) return false;
  centre = value.P();
  return !crossing_.bsf(0)->out_of_bounds(value.svec(0), QELresabs) &&
         !crossing_.bsf(1)->out_of_bounds(value.svec(1), QELresabs);
}

surf_surf_list centre_surfaces::trace_beside_edge() {
  ball_support const& support = problem_.supports[first_.edge ? 0 : 1];
  SSI crossing(crossing_.bsf(0), crossing_.bsf(1), space_beside(problem_, support), -1.0, QELresabs, first_.offset,
               second_.offset);
  crossing.add_help_point(crossing_.fval());
  return crossing.intersect();
}

surf_surf_list centre_surfaces::trace() {
  crossing_.add_help_point(crossing_.fval());
  surf_surf_list found;
  outcome const traced = trap_errors([&] { found = crossing_.intersect(); });
  // A tube that is wider than its edge bends folds over on the inside. No ball rests there, but the path may run on
  // into the fold, where it cannot be followed.
  bool const is_on_edge = (first_.edge || second_.edge) && balls_on_edges_stay_beside_them();
  if (is_on_edge && traced.error_number() == INTERSECT_NO_CONVERGENCE) {
    found = trace_beside_edge();
  } else {
    check_outcome(traced);
  }
  if (found && (found->next || !found->cur)) return nullptr;
  if (found && mirrored()) end_at_crossings(problem_, found->cur);
  return found;
}

}  // namespace qel
