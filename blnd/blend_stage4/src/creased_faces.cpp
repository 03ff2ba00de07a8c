// In a bend, the ball comes to some places between its springs from both sides. They lie in the plane that halves the
// bend, and are the crease. Nearer to the springs, the two halves of the surface meet smoothly in the section there.
#include "blnd/blend_stage4/creased_faces.hpp"

#include <array>
#include <cmath>
#include <optional>

#include "kernel/base/errors.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/messages/curve.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/boolean/face_splitting.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/numerics/false_position.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

constexpr int halvings = 50;

// Where the surface folds, by its v.
struct bend {
  double from, middle, to;
};

// The slowest section.
double most_folded(rb_blend_spl_sur const& blend, QELinterval const& extent) {
  constexpr int samples = 64;
  auto const at = [&](int i) { return extent.interpolate(static_cast<double>(i) / samples); };
  int slowest = 1;
  for (int i = 2; i < samples; ++i) {
    if (blend.slowest_pace_at(at(i)) < blend.slowest_pace_at(at(slowest))) slowest = i;
  }
  double low = at(slowest - 1), high = at(slowest + 1);
  for (int i = 0; i < halvings; ++i) {
    double const early = interpolate(1.0 / 3.0, low, high), late = interpolate(2.0 / 3.0, low, high);
    if (blend.slowest_pace_at(early) < blend.slowest_pace_at(late)) {
      high = late;
    } else {
      low = early;
    }
  }
  return 0.5 * (low + high);
}

// None unless the ball comes out of the bend as it has gone in.
std::optional<bend> find_bend(rb_blend_spl_sur const& blend, QELinterval const& extent) {
  constexpr double least_fold = 1e-6, askew = 1e-6;
  double const inner = most_folded(blend, extent);
  if (blend.slowest_pace_at(inner) > -least_fold) return std::nullopt;
  double ends[] = {extent.start_pt(), extent.end_pt()};
  for (double& sound : ends) {
    if (blend.slowest_pace_at(sound) <= 0.0) return std::nullopt;
    double folded = inner;
    for (int i = 0; i < halvings; ++i) {
      double const middle = 0.5 * (sound + folded);
      (blend.slowest_pace_at(middle) > 0.0 ? sound : folded) = middle;
    }
  }
  auto const centre = [&](double v) { return blend.eval_section(v).centre(); };
  QELposition const first = centre(ends[0]), last = centre(ends[1]);
  auto const ahead = [&](double v) { return dot(centre(v) - interpolate(0.5, first, last), last - first); };
  double const middle = bracketed_root(ahead, ends[0], ahead(ends[0]), ends[1], ahead(ends[1]), 0.0);
  if (cross(blend.eval_section(middle, 1).normal, normalise(last - first)).len() > askew) return std::nullopt;
  return bend{ends[0], middle, ends[1]};
}

class crease {
 public:
  crease(rb_blend_spl_sur const& blend, bend const& at, QELinterval const& extent)
      : blend_(blend), at_(at), extent_(extent) {
    v_bl_contacts const slice = blend.eval_section(at.middle, 2);
    centre_ = slice.centre();
    along_ = slice.normal;
    QELvector const curvature = perpendicular_part(slice.spine.d[1], along_) / slice.spine.d[0].len_sq();
    inwards_ = normalise(curvature);
    end_angle_ = orvo_acos(1.0 / (blend.radius() * curvature.len()));
  }

  // False if the ball does not come to the same places from both sides.
  bool trace() {
    for (int i = 0; i <= spans; ++i) {
      double const angle = -end_angle_ * std::cos(QEL_PI * i / spans);
      std::optional<place> const found = place_at(angle);
      if (!found) return false;
      angles_.push_back(angle);
      for (int const side : {0, 1}) images_[side].push_back({across(found->point, found->v[side]), found->v[side]});
    }
    return true;
  }

  // By the angle.
  intcurve shape() const {
    constexpr double fit_share = 0.05;
    auto const sample = [this](double angle, int, QELposition& point, QELvector& derivative) {
      std::optional<place> const found = place_at(angle);
      if (!found) sys_error(CURVE_FIT_FAILED);
      point = found->point;
      QELvector const arm = point - centre_, turning = cross(along_, arm);
      QELvector const normal = point - blend_.eval_section(found->v[0]).centre();
      derivative = turning - (dot(turning, normal) / dot(arm, normal)) * arm;
    };
    return intcurve(bs3_curve_fit(sample, {-end_angle_, end_angle_}, fit_share * QELresabs));
  }

  // In the half of the surface before the middle, or after it. At its ends it runs along the section.
  bs2_curve_ptr image(bool after) const {
    std::vector<QELpar_pos> const& path = images_[after];
    auto const slope = [&](int i) { return (2.0 / (angles_[i + 1] - angles_[i])) * (path[i + 1] - path[i]); };
    return bs2_curve_interp_knots(path, angles_, slope(0), slope(spans - 1));
  }

 private:
  static constexpr int spans = 64;

  struct place {
    QELposition point;
    double v[2];  // Those at which the ball touches it.
  };

  std::optional<place> place_at(double angle) const {
    constexpr double at_end = 1e-4;  // of the angle
    QELvector const towards = std::cos(angle) * inwards_ + std::sin(angle) * cross(along_, inwards_);
    if (std::fabs(angle) > (1.0 - at_end) * end_angle_)
      return place{centre_ + blend_.radius() * towards, {at_.middle, at_.middle}};
    std::optional<double> const before = touching_from(at_.from, towards), after = touching_from(at_.to, towards);
    if (!before || !after) return std::nullopt;
    double const reach = reach_at(blend_.eval_section(*before, 1), towards);
    if (std::fabs(reach - reach_at(blend_.eval_section(*after, 1), towards)) > QELresabs) return std::nullopt;
    return place{centre_ + reach * towards, {*before, *after}};
  }

  // How far from the middle a section's plane cuts a line in the plane that halves the bend.
  double reach_at(v_bl_contacts const& slice, QELvector const& towards) const {
    return dot(slice.centre() - centre_, slice.normal) / dot(towards, slice.normal);
  }

  // The v at which the ball touches that line, on the side of one end of the fold.
  std::optional<double> touching_from(double fold, QELvector const& towards) const {
    constexpr double first_share = 1e-3, step_share = 0.2;
    constexpr int most_steps = 40;
    auto const gap = [&](double v) {
      v_bl_contacts const slice = blend_.eval_section(v, 1);
      return distance(centre_ + reach_at(slice, towards) * towards, slice.centre()) - blend_.radius();
    };
    double near = interpolate(first_share, at_.middle, fold), far = fold;
    for (int i = 0; gap(near) > 0.0; ++i) {
      if (i == most_steps) return std::nullopt;
      near = 0.5 * (at_.middle + near);
    }
    for (int i = 0; gap(far) < 0.0; ++i) {
      far += step_share * (fold - at_.middle);
      if (i == most_steps || !(extent_ >> far)) return std::nullopt;
    }
    return bracketed_root(gap, near, gap(near), far, gap(far), QELresmch);
  }

  double across(QELposition const& point, double v) const {
    v_bl_contacts const slice = blend_.eval_section(v, 1);
    QELvector const left = slice.left_pt() - slice.centre();
    auto const angle_to = [&](QELposition const& other) {
      QELvector const arm = other - slice.centre();
      return std::atan2(triple_product(slice.normal, left, arm), dot(left, arm));
    };
    return angle_to(point) / angle_to(slice.right_pt());
  }

  rb_blend_spl_sur const& blend_;
  bend const at_;
  QELinterval const extent_;
  QELposition centre_;  // Of the ball in the middle, about which the angles are.
  QELunit_vector along_, inwards_;
  double end_angle_ = 0.0;
  std::vector<double> angles_;
  std::vector<QELpar_pos> images_[2];
};

QELposition start_of(curve const& shape) { return shape.eval_position(shape.param_range().start_pt()); }
QELposition end_of(curve const& shape) { return shape.eval_position(shape.param_range().end_pt()); }

// The part of the edge between the ends of a curve.
EDGE* part_along(EDGE* edge, curve const& shape) {
  QELposition const a = start_of(shape), b = end_of(shape);
  bool const in_order = closest_point_on_edge(edge, a).param < closest_point_on_edge(edge, b).param;
  sg_split_edge_at_vertex(edge, new VERTEX(new APOINT(in_order ? b : a)));
  return sg_split_edge_at_vertex(edge, new VERTEX(new APOINT(in_order ? a : b)));
}

void lay_along(EDGE* edge, intcurve const& shape, crease const& line, FACE const* after) {
  bool const backwards = !same_point(edge->start_pos(), start_of(shape));
  edge->set_geometry(make_curve(shape));
  edge->set_sense(backwards ? REVERSED : FORWARD);
  edge->set_param_range(backwards ? -shape.param_range() : shape.param_range());
  edge->set_convexity(edge_cvty_unknown);
  for (COEDGE* coedge : coedges_of(edge)) {
    FACE const* const face = coedge->face();
    pcurve image(line.image(face == after), QELresfit, face->geometry()->equation());
    if (backwards != (coedge->sense() == REVERSED)) image.negate();
    coedge->set_geometry(new PCURVE(image));
  }
}

}  // namespace

void split_at_creases(ENTITY_LIST& blend_faces) {
  for (FACE* face : blend_faces.array<FACE>()) {
    std::unique_ptr<surface> const whole = face->geometry()->equation().copy_surf();
    auto const* const blend = spl_sur_of<rb_blend_spl_sur>(*whole);
    QELpar_box extent;
    if (!blend || !sg_get_face_par_box(face, extent)) continue;
    std::optional<bend> const found = find_bend(*blend, extent.v_range());
    if (!found) continue;
    crease line(*blend, *found, extent.v_range());
    if (!line.trace()) continue;

    std::vector<FACE*> const halves = sg_split_face_at_param(face, /*split_u=*/false, found->middle);
    if (halves.size() != 2) continue;
    EDGE* between = nullptr;
    for (EDGE* edge : edges_of(halves[0])) {
      if (edge->coedge(halves[1])) between = edge;
    }
    sg_get_face_par_box(halves[0], extent);
    FACE const* const after = halves[extent.v_range().mid_pt() < found->middle ? 1 : 0];
    for (FACE* half : halves) {
      trim_face(half);
      blend_faces.add(half);
    }
    intcurve const shape = line.shape();
    lay_along(part_along(between, shape), shape, line, after);
  }
}

}  // namespace qel
