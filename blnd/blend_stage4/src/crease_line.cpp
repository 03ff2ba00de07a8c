/*
 * Finds, direction by direction in the plane that halves a bend, the point to which the ball comes
 * from both sides, and fits a space curve and two parameter curves through such points. The
 * constructor takes the plane and its centre from the middle section. If the ball rests on a tip,
 * end_on has to be called before trace, and trace must answer true before shape or image, which
 * read what it has stored. The free functions then put the curves on an edge.
 */
#include "blnd/blend_stage4/src/crease_line.hpp"

#include <cmath>
#include <utility>

#include "kernel/base/errors.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/messages/curve.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/numerics/false_position.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

constexpr int spans = 64;

}  // namespace

crease_line::crease_line(ball_path path, bend const& at)
    : path_(std::move(path)), at_(at), last_{at.middle, at.middle} {
  v_bl_contacts const slice = path_.section(at.middle, 2);
  centre_ = slice.centre();
  along_ = slice.normal;
  // Dividing the part across the path by the squared speed gives the curvature, however fast the
  // parameter runs.
  QELvector const curvature = perpendicular_part(slice.spine.d[1], along_) / slice.spine.d[0].len_sq();
  inwards_ = normalise(curvature);
  // Sections close to the middle cut a line at the angle a from inwards_ at about 1 / (curvature *
  // cos a) from the centre. The fold lasts while that is less than the radius. With radius 2 and
  // curvature 1, it ends at acos(0.5), 60 degrees to either side.
  end_angle_ = orvo_acos(1.0 / (path_.radius * curvature.len()));
}

void crease_line::end_on(QELposition const& tip, std::array<double, 2> const& at_tip,
                         std::array<double, 2> const& at_other_end) {
  tip_ = tip;
  at_tip_ = at_tip;
  last_ = at_other_end;
  tip_side_ = angle_of(tip) > 0.0 ? 1.0 : -1.0;
}

double crease_line::angle_of(QELposition const& point) const {
  QELvector const arm = point - centre_;
  return std::atan2(triple_product(along_, inwards_, arm), dot(inwards_, arm));
}

QELposition crease_line::point_at(double angle) const {
  std::optional<place> const found = place_at(angle);
  if (!found) sys_error(CURVE_FIT_FAILED);
  return found->point;
}

bool crease_line::trace(QELinterval const& angles) {
  angles_.clear();
  for (std::vector<QELpar_pos>& image : images_) image.clear();
  for (int i = 0; i <= spans; ++i) {
    // The cosine crowds the samples towards both ends. The angles rise from the start of the range
    // at i = 0 to its end at i = 64, as the knots of image need.
    double const angle = angles.mid_pt() - 0.5 * angles.length() * std::cos(QEL_PI * i / spans);
    std::optional<place> const found = place_at(angle);
    // The lists are left half filled here, so nothing may be read from them after a false answer.
    if (!found) return false;
    angles_.push_back(angle);
    for (int const side : {0, 1}) images_[side].push_back(on_surface(path_.section(found->t[side], 1), found->point));
  }
  return true;
}

intcurve crease_line::shape() const {
  constexpr double fit_share = 0.05;
  auto const sample = [this](double angle, int, QELposition& point, QELvector& derivative) {
    std::optional<place> const found = place_at(angle);
    if (!found) sys_error(CURVE_FIT_FAILED);
    point = found->point;
    QELvector const arm = point - centre_, turning = cross(along_, arm);
    QELvector const normal = point - path_.section(found->t[0], 0).centre();
    // The crease lies on the ball's surface, so its tangent is square to the ball's normal.
    // Turning the arm gives one part of the derivative; the share of the arm added to it is the
    // one that makes the dot product with the normal zero.
    derivative = turning - (dot(turning, normal) / dot(arm, normal)) * arm;
  };
  return intcurve(bs3_curve_fit(sample, {angles_.front(), angles_.back()}, fit_share * QELresabs));
}

// With the traced angles as its knots, it has the same parameter as shape at each traced point.
bs2_curve_ptr crease_line::image(bool after) const {
  std::vector<QELpar_pos> const& path = images_[after];
  auto const slope = [&](int i) { return (2.0 / (angles_[i + 1] - angles_[i])) * (path[i + 1] - path[i]); };
  return bs2_curve_interp_knots(path, angles_, slope(0), slope(spans - 1));
}

std::optional<crease_line::place> crease_line::place_at(double angle) const {
  constexpr double at_end = 1e-4, at_tip = 1e-9;  // of the angle
  QELvector const towards = std::cos(angle) * inwards_ + std::sin(angle) * cross(along_, inwards_);
  // Towards a smooth end, the touching places close in on the middle, where reach_at has no value,
  // so the known end is answered instead. If the crease ends at 60 degrees, this begins at 59.994.
  if (std::fabs(angle) > (1.0 - (ends_on_tip(angle) ? at_tip : at_end)) * end_angle_) {
    if (ends_on_tip(angle)) return place{tip_, {at_tip_[0], at_tip_[1]}};
    return place{centre_ + path_.radius * towards, {last_[0], last_[1]}};
  }
  std::optional<double> const before = touching_from(at_.from, towards), after = touching_from(at_.to, towards);
  if (!before || !after) return std::nullopt;
  double const reach = reach_at(path_.section(*before, 1), towards);
  // Both sides have to meet the line at the same distance, or the point found from one is not on
  // the other half.
  if (std::fabs(reach - reach_at(path_.section(*after, 1), towards)) > QELresabs) return std::nullopt;
  return place{centre_ + reach * towards, {*before, *after}};
}

// How far from the middle a section's plane cuts a line in the plane that halves the bend.
double crease_line::reach_at(v_bl_contacts const& slice, QELvector const& towards) const {
  return dot(slice.centre() - centre_, slice.normal) / dot(towards, slice.normal);
}

// Where the ball touches that line, on the side of one end of the fold.
std::optional<double> crease_line::touching_from(double fold, QELvector const& towards) const {
  constexpr double first_share = 1e-3, step_share = 0.2;
  constexpr int most_steps = 40;
  auto const gap = [&](double t) {
    v_bl_contacts const slice = path_.section(t, 1);
    return distance(centre_ + reach_at(slice, towards) * towards, slice.centre()) - path_.radius;
  };
  // The middle itself cannot begin the bracket, since its section's plane contains the line and
  // reach_at would divide zero by zero. The search starts a thousandth of the way out and halves
  // that until the point is inside the ball.
  double near = interpolate(first_share, at_.middle, fold), far = fold;
  for (int i = 0; gap(near) > 0.0; ++i) {
    if (i == most_steps) return std::nullopt;
    near = 0.5 * (at_.middle + near);
  }
  // The ball may touch the line only beyond the end of the fold. The clamp stops the steps at the
  // end of the path, and no progress means no touch.
  while (gap(far) < 0.0) {
    double const farther = path_.extent.clamp(far + step_share * (fold - at_.middle));
    if (farther == far) return std::nullopt;
    far = farther;
  }
  return bracketed_root(gap, near, gap(near), far, gap(far), QELresmch);
}

QELpar_pos on_surface(v_bl_contacts const& slice, QELposition const& point) {
  QELvector const left = slice.left_pt() - slice.centre();
  auto const angle_to = [&](QELposition const& other) {
    QELvector const arm = other - slice.centre();
    return std::atan2(triple_product(slice.normal, left, arm), dot(left, arm));
  };
  // The share of the arc from the left spring: a point 30 degrees along an arc of 90 has u = 1/3.
  // The v is the section's own, as the path may have another parameter.
  return {angle_to(point) / angle_to(slice.right_pt()), slice.v};
}

EDGE* part_along(EDGE* edge, curve const& shape) {
  QELinterval const range = shape.param_range();
  QELposition const a = shape.eval_position(range.start_pt()), b = shape.eval_position(range.end_pt());
  bool const in_order = closest_point_on_edge(edge, a).param < closest_point_on_edge(edge, b).param;
  // The farther point is split off first, so that the edge still holds the nearer one for the
  // second split.
  sg_split_edge_at_vertex(edge, new VERTEX(new APOINT(in_order ? b : a)));
  return sg_split_edge_at_vertex(edge, new VERTEX(new APOINT(in_order ? a : b)));
}

void lay_on(EDGE* edge, intcurve const& shape, std::vector<pcurve_on_coedge> images) {
  bool const backwards = !same_point(edge->start_pos(), shape.eval_position(shape.param_range().start_pt()));
  edge->set_geometry(make_curve(shape));
  edge->set_sense(backwards ? REVERSED : FORWARD);
  edge->set_param_range(backwards ? -shape.param_range() : shape.param_range());
  edge->set_convexity(edge_cvty_unknown);
  for (auto& [coedge, image] : images) {
    // A parameter curve has to run with its coedge. A reversed coedge on a backwards edge runs
    // with the shape again, so only one reversal without the other calls for negating.
    if (backwards != (coedge->sense() == REVERSED)) image.negate();
    coedge->set_geometry(new PCURVE(image));
  }
}

}  // namespace qel
