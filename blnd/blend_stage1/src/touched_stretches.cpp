#include "blnd/blend_stage1/src/touched_stretches.hpp"

#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>
#include <utility>
#include <vector>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// The parameters of the springs, in terms of that of the blended edge.
struct param_map {
  double scale = 1.0;
  double offset = 0.0;
  double turn = 0.0;  // Set where the parameters of an arc and its springs may be so much apart.

  double to_spring(double t) const { return offset + scale * t; }
  double to_edge(double s) const { return (s - offset) / scale; }
};

// The spring goes on beyond its edge, and how far depends on the working box, which follows the axes.
QELinterval stretch_beside(EDGE const& edge, bl_point_curve const& spring) {
  if (!spring.cur() || edge.start() == edge.end()) return spring.param_range();
  double const from = spring.cur()->foot_param(edge.start_pos()), to = spring.cur()->foot_param(edge.end_pos());
  return to - from > QELresnor ? QELinterval(from, to) : spring.param_range();
}

param_map map_to_springs(ATTRIB_FFBLEND const* att, support_entity const& support) {
  param_map map;
  EDGE const* edge = att->blended_edge();
  blend_int const* contact = support.first_int();
  if ((converted_blends_are_measured_on_their_defining_curve() && is_ATTRIB_VAR_BLEND(att)) || !edge ||
      !edge->geometry() || !contact)
    return map;
  curve const& path = edge->geometry()->equation();
  bool const circular = is_ellipse(&path) && as<ellipse>(path).circular();
  if (!circular && !is_straight(&path)) {
    // Other curves share no parameters with their springs, but for the way they run.
    QELinterval const along_edge = edge->param_range();
    QELinterval const along_spring = support.point_curve ? stretch_beside(*edge, *support.point_curve) : QELinterval();
    if (!along_spring.finite() || !(along_spring.length() > QELresnor) || !(along_edge.length() > QELresnor))
      return map;
    map.scale = along_spring.length() / along_edge.length();
    map.offset = along_spring.start_pt() - map.scale * along_edge.start_pt();
    return map;
  }

  std::unique_ptr<curve> const whole = path.unsubset();
  auto const edge_param = [&](blend_int const* at) {
    double const t = whole->foot_param(at->point());
    return edge->sense() == REVERSED ? -t : t;
  };
  double on_spring = contact->param();
  double on_edge = edge_param(contact);
  if (circular) {
    if (!edge->closed()) map.turn = 2.0 * std::numbers::pi;
    // The two seams are one place.
    auto const snap = [](double t, double like) {
      if (std::fabs(std::fabs(t) - std::numbers::pi) >= QELresnor) return t;
      return like < -QELresnor ? -std::numbers::pi : std::numbers::pi;
    };
    on_spring = snap(on_spring, on_edge);
    on_edge = snap(on_edge, on_spring);
  } else if (blend_int const* next = contact->next()) {
    double const step = edge_param(next) - on_edge;
    if (std::fabs(step) > QELresnor) map.scale = (next->param() - on_spring) / step;
    on_edge *= map.scale;
  }
  map.offset = edge_parameters_are_shifted_to_the_spring() ? on_spring - on_edge : on_edge - on_spring;
  return map;
}

// How well a stretch serves, by what the two springs do there.
int score(bl_containment a, bl_containment b) {
  if (a != bl_cont_in && b == bl_cont_in) std::swap(a, b);
  if (a == bl_cont_in) return b == bl_cont_in ? 5 : b == bl_cont_on ? 4 : 3;
  if (a != bl_cont_on && b == bl_cont_on) std::swap(a, b);
  if (a == bl_cont_on) return b == bl_cont_on ? 2 : 1;
  return 0;
}

// A stretch along the springs on which neither comes to its support, or leaves it.
struct steady_stretch {
  QELinterval range;
  bl_containment own;
  bl_containment other;
};

std::vector<steady_stretch> steady_stretches(support_entity const& support) {
  std::vector<steady_stretch> stretches;
  blend_int const* own = support.first_int();
  blend_int const* other = support.neighbour()->first_int();
  while (own && other && own->next() && other->next()) {
    double const own_end = own->next()->param(), other_end = other->next()->param();
    QELinterval const common(interval_finite, std::max(own->param(), other->param()), std::min(own_end, other_end));
    if (common.length() > QELresabs) {
      steady_stretch const* const last = stretches.empty() ? nullptr : &stretches.back();
      if (last && last->own == own->after() && last->other == other->after()) {
        stretches.back().range |= common;
      } else {
        stretches.push_back({common, own->after(), other->after()});
      }
    }
    if (own_end <= common.end_pt() + QELresabs) own = own->next();
    if (other_end <= common.end_pt() + QELresabs) other = other->next();
  }
  return stretches;
}

}  // namespace

std::vector<double> touched_params(ATTRIB_FFBLEND const* att, support_entity const& support, QELinterval const& range) {
  param_map const map = map_to_springs(att, support);
  QELinterval const wanted(map.to_spring(range.start_pt()), map.to_spring(range.end_pt()));
  struct touch {
    double t;
    int points;
  };
  std::vector<touch> touches;
  // One spring along the boundary of its face, and the other off its own, is no more than an accident of the size.
  int const least_points = faces_carry_balls_up_to_their_far_edge() ? 2 : 1;
  for (steady_stretch const& steady : steady_stretches(support)) {
    QELinterval stretch = steady.range;
    stretch += reduce_to_range(wanted, map.turn, stretch.mid_pt()) - stretch.mid_pt();
    stretch &= wanted;
    int const points = score(steady.own, steady.other);
    if (points >= least_points && !stretch.empty()) touches.push_back({map.to_edge(stretch.mid_pt()), points});
  }
  auto const steps_from_middle = [&](double t) {
    return std::llround(std::fabs(t - range.mid_pt()) / (QELresfit * range.length()));
  };
  std::ranges::stable_sort(touches, [&](touch const& a, touch const& b) {
    return a.points != b.points ? a.points > b.points : steps_from_middle(a.t) < steps_from_middle(b.t);
  });
  std::vector<double> params;
  for (touch const& each : touches) params.push_back(each.t);
  return params;
}

}  // namespace qel
