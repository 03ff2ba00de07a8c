// A ball that just fills a tube, such as the inside of an equal round, touches it along a whole circle. It cannot roll
// on: it turns on the spot, from where the blend before it ended, and its sphere is the blend surface.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "blnd/blend_stage1_geom_entent/src/ball_supports.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

constexpr double turn = 2.0 * std::numbers::pi;
constexpr double contact_param = 0.0;  // On a circle that is not whole.

// Whether the surface shrinks to its spine when it is raised by this much.
bool srf_offsets_to_curve(surface const& shape, double height) {
  double const radius = blend_surface_radius(shape);
  return radius != 0.0 && std::fabs(radius + height) < QELresabs;
}

// The direction of a tube's spine beside a point of the tube.
QELunit_vector srf_axis(surface const& tube, QELposition const& at) {
  std::unique_ptr<curve> spine;
  blend_surface_radius(tube, spine);
  return spine->eval_direction(spine->foot_param(at));
}

// Running the way the ball has come. A whole circle starts and ends at the contact.
std::unique_ptr<ellipse> contact_circle(surface const& tube, QELposition const& centre, QELposition const& contact,
                                        QELunit_vector const& onwards, bool whole) {
  QELvector const out = contact - centre;
  QELunit_vector axis = normalise(perpendicular_part(srf_axis(tube, contact), normalise(out)));
  if (triple_product(axis, out, onwards) < 0.0) axis = -axis;
  return std::make_unique<ellipse>(centre, axis, whole ? -out : out, 1.0);
}

// Keeps the part of a circle that lies on a spline tube, and answers its path there. Other tubes need none.
bs2_curve_ptr trim_ell_to_surface(ellipse& circle, surface const& tube, QELposition const& contact) {
  if (!tube.parametric()) return nullptr;
  double const v = tube.param(contact).v;
  QELinterval const across = tube.param_range_u();
  double ends[] = {across.start_pt(), across.end_pt()};
  QELvector const rising = tube.eval_derivs({ends[0], v}, 1).Su();
  if (dot(circle.point_direction(tube.eval_position({ends[0], v})), rising) < 0.0) std::swap(ends[0], ends[1]);
  double const start = circle.foot_param(tube.eval_position({ends[0], v}));
  double end = circle.foot_param(tube.eval_position({ends[1], v}));
  if (end < start + QELresnor) end += turn;
  if (!tube.periodic_u()) circle.limit({start, end});
  bs2_curve_ptr path = bs2_curve_make_line({ends[0], v}, {ends[1], v}, {start, end});
  if (tube.periodic_u()) bs2_curve_set_periodic(path.get());
  return path;
}

class standing_ball {
 public:
  explicit standing_ball(ball_problem const& problem)
      : problem_(problem), earmark_(*problem.blend.earmark()), centre_(earmark_.cross_spine_pos) {
    for (int i : {0, 1}) on_tube_[i] = srf_offsets_to_curve(*problem.supports[i].face, problem.height);
  }

  std::unique_ptr<blend_geom> build() {
    bool const both = on_tube_[0] && on_tube_[1];
    for (int i : {0, 1}) {
      if (!on_tube_[i]) continue;
      surface const& tube = *problem_.supports[i].face;
      circles_[i] = contact_circle(tube, centre_, contact(i), earmark_.cross_dir, !both && !tube.parametric());
      if (!both && circles_[i]->test_point_tol(contact(1 - i))) problem_.fail_geometry();
    }
    std::unique_ptr<surface> ball = both ? ball_between_crossings() : ball_about_contact();
    if (!problem_.blend.convex()) ball->negate();

    orient_supports(problem_, {contact(0), contact(1)}, centre_, earmark_.cross_dir);
    for (int i : {0, 1}) {
      if (on_tube_[i]) place_circle(i);
    }
    for (int i : {0, 1}) {
      if (!on_tube_[i]) place_point(i);
    }
    double const start = both ? contact_param : range_.start_pt();
    return std::make_unique<blend_geom_ball>(problem_.blend.support_chain(), std::move(ball), start);
  }

 private:
  QELposition const& contact(int i) const { return i == 0 ? earmark_.first.position : earmark_.second.position; }

  // All sections pass through the contact that stays, which is a pole.
  std::unique_ptr<surface> ball_about_contact() const {
    int const moving = on_tube_[0] ? 0 : 1;
    QELunit_vector const pole = normalise(contact(1 - moving) - centre_);
    QELvector const origin = -perpendicular_part(contact(moving) - centre_, pole);
    return std::make_unique<sphere>(centre_, problem_.radius, pole, origin);
  }

  // Two circles cross twice, and the blend ends at both crossings.
  std::unique_ptr<surface> ball_between_crossings() {
    QELvector const along = cross(circles_[0]->normal, circles_[1]->normal);
    if (along.is_zero(QELresnor)) problem_.fail_geometry();
    QELunit_vector const pole = normalise(dot(along, earmark_.cross_dir) < 0.0 ? -along : along);
    for (std::unique_ptr<ellipse>& circle : circles_) {
      double const ahead = circle->foot_param(centre_ + problem_.radius * pole);
      circle->limit({ahead - 0.5 * turn, ahead});
    }
    QELvector const middle = interpolate(0.5, contact(0), contact(1)) - centre_;
    return std::make_unique<sphere>(centre_, problem_.radius, pole, perpendicular_part(middle, pole));
  }

  void place_circle(int i) {
    support_entity& support = *problem_.supports[i].record;
    surface const& tube = *problem_.supports[i].face;
    if (bs2_curve_ptr path = trim_ell_to_surface(*circles_[i], tube, contact(i)))
      support.pp_pcur = std::make_unique<bl_pp_pcur>(std::move(path), &tube);
    range_ = circles_[i]->param_range();
    closed_ = circles_[i]->periodic();
    support.point_curve =
        std::make_unique<bl_point_curve>(std::unique_ptr<pcurve>(), std::move(circles_[i]), nullptr, QELresabs);
  }

  void place_point(int i) const {
    problem_.supports[i].record->point_curve = std::make_unique<bl_point_curve>(contact(i), range_, closed_, QELresabs);
  }

  ball_problem const& problem_;
  bl_earmark const& earmark_;
  QELposition centre_;
  bool on_tube_[2];
  std::unique_ptr<ellipse> circles_[2];
  QELinterval range_;
  bool closed_ = false;
};

}  // namespace

std::unique_ptr<blend_geom> make_standing_ball(ball_problem const& problem) {
  bool const fills = std::ranges::any_of(problem.supports, [&](ball_support const& support) {
    return support.face && srf_offsets_to_curve(*support.face, problem.height);
  });
  if (!fills) return nullptr;
  if (!problem.blend.earmark()) problem.fail_geometry();
  return standing_ball(problem).build();
}

}  // namespace qel
