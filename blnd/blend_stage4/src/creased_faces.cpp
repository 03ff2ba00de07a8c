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

bool is_ring(rb_blend_spl_sur const& blend, QELinterval const& extent) {
  return blend.v_closure() == PERIODIC && extent.length() > blend.period(v_direction) - QELresfit;
}

// Finds them one after the other. A ring is gone round from where its ball turns least.
class bend_finder {
 public:
  bend_finder(rb_blend_spl_sur const& blend, QELinterval const& extent) : blend_(blend), range_(extent) {
    if (!is_ring(blend, extent)) return;
    int fastest = 0;
    for (int i = 1; i < samples; ++i) {
      if (pace_at(i) > pace_at(fastest)) fastest = i;
    }
    range_ += at(fastest) - extent.start_pt();
  }

  QELinterval const& range() const { return range_; }

  // Only those out of which the ball comes as it has gone in.
  std::vector<bend> find() const {
    std::vector<bend> found;
    for (int i = 1; i < samples; ++i) {
      if (pace_at(i) > std::min(pace_at(i - 1), pace_at(i + 1))) continue;
      std::optional<bend> const next = bend_round(most_folded(at(i - 1), at(i + 1)));
      if (next && (found.empty() || next->from > found.back().to)) found.push_back(*next);
    }
    return found;
  }

 private:
  static constexpr int samples = 64;

  double at(int i) const { return range_.interpolate(static_cast<double>(i) / samples); }
  double pace_at(int i) const { return blend_.slowest_pace_at(at(i)); }

  double most_folded(double low, double high) const {
    for (int i = 0; i < halvings; ++i) {
      double const early = interpolate(1.0 / 3.0, low, high), late = interpolate(2.0 / 3.0, low, high);
      if (blend_.slowest_pace_at(early) < blend_.slowest_pace_at(late)) {
        high = late;
      } else {
        low = early;
      }
    }
    return 0.5 * (low + high);
  }

  std::optional<bend> bend_round(double inner) const {
    constexpr double least_fold = 1e-6, askew = 1e-6;
    if (blend_.slowest_pace_at(inner) > -least_fold) return std::nullopt;
    std::optional<double> const from = end_of_fold(inner, -1.0), to = end_of_fold(inner, 1.0);
    if (!from || !to) return std::nullopt;
    auto const centre = [&](double v) { return blend_.eval_section(v).centre(); };
    QELposition const first = centre(*from), last = centre(*to);
    auto const ahead = [&](double v) { return dot(centre(v) - interpolate(0.5, first, last), last - first); };
    double const middle = bracketed_root(ahead, *from, ahead(*from), *to, ahead(*to), 0.0);
    if (cross(blend_.eval_section(middle, 1).normal, normalise(last - first)).len() > askew) return std::nullopt;
    return bend{*from, middle, *to};
  }

  std::optional<double> end_of_fold(double folded, double sense) const {
    double const step = sense * range_.length() / samples;
    double sound = folded + step;
    for (; blend_.slowest_pace_at(sound) <= 0.0; sound += step) {
      if (!(range_ >> sound)) return std::nullopt;
    }
    if (!(range_ >> sound)) return std::nullopt;
    for (int i = 0; i < halvings; ++i) {
      double const middle = 0.5 * (sound + folded);
      (blend_.slowest_pace_at(middle) > 0.0 ? sound : folded) = middle;
    }
    return sound;
  }

  rb_blend_spl_sur const& blend_;
  QELinterval range_;
};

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
    while (gap(far) < 0.0) {
      double const farther = extent_.clamp(far + step_share * (fold - at_.middle));
      if (farther == far) return std::nullopt;
      far = farther;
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

// The pieces of a ring may be on different turns.
pcurve image_in(FACE const* piece, crease const& line, double middle, double period) {
  QELpar_box extent;
  sg_get_face_par_box(piece, extent);
  QELinterval const own = extent.v_range();
  double const inner = reduce_to_range({middle - 0.5 * period, middle + 0.5 * period}, period, own.mid_pt());
  bool const after = inner > middle;
  pcurve image(line.image(after), QELresfit, piece->geometry()->equation());
  if (period > 0.0) image.shift({0.0, own.mid_pt() - inner});
  return image;
}

void lay_along(EDGE* edge, crease const& line, double middle, double period) {
  intcurve const shape = line.shape();
  EDGE* const part = part_along(edge, shape);
  std::vector<std::pair<COEDGE*, pcurve>> images;
  for (COEDGE* coedge : coedges_of(part)) images.emplace_back(coedge, image_in(coedge->face(), line, middle, period));
  bool const backwards = !same_point(part->start_pos(), start_of(shape));
  part->set_geometry(make_curve(shape));
  part->set_sense(backwards ? REVERSED : FORWARD);
  part->set_param_range(backwards ? -shape.param_range() : shape.param_range());
  part->set_convexity(edge_cvty_unknown);
  for (auto& [coedge, image] : images) {
    if (backwards != (coedge->sense() == REVERSED)) image.negate();
    coedge->set_geometry(new PCURVE(image));
  }
}

// Between two pieces, or null.
EDGE* edge_through(QELposition const& point, std::vector<FACE*> const& pieces) {
  for (FACE const* piece : pieces) {
    for (EDGE* edge : edges_of(piece)) {
      bool const is_cut = std::ranges::all_of(
          coedges_of(edge), [&](COEDGE const* coedge) { return std::ranges::count(pieces, coedge->face()) > 0; });
      if (is_cut && closest_point_on_edge(edge, point).distance < QELresabs) return edge;
    }
  }
  return nullptr;
}

}  // namespace

void split_at_creases(ENTITY_LIST& blend_faces) {
  for (FACE* face : blend_faces.array<FACE>()) {
    std::unique_ptr<surface> const whole = face->geometry()->equation().copy_surf();
    auto const* const blend = spl_sur_of<rb_blend_spl_sur>(*whole);
    QELpar_box extent;
    if (!blend || !sg_get_face_par_box(face, extent)) continue;
    bend_finder const finder(*blend, extent.v_range());
    std::vector<bend> const bends = finder.find();
    std::vector<crease> lines;
    for (bend const& each : bends) lines.emplace_back(*blend, each, finder.range());
    if (lines.empty() || !std::ranges::all_of(lines, &crease::trace)) continue;

    std::vector<double> cuts;
    for (bend const& each : bends) cuts.push_back(each.middle);
    double const period = blend->period(v_direction);
    // A ring takes two cuts to fall in two.
    if (cuts.size() == 1 && is_ring(*blend, extent.v_range())) cuts.push_back(cuts.front() + 0.5 * period);
    std::vector<FACE*> pieces{face};
    for (double const v : cuts) {
      for (FACE* const piece : std::vector(pieces)) {
        std::vector<FACE*> const parts = sg_split_face_at_param(piece, /*split_u=*/false, v);
        pieces.insert(pieces.end(), parts.begin() + 1, parts.end());
      }
    }
    for (FACE* piece : pieces) {
      trim_face(piece);
      blend_faces.add(piece);
    }
    for (std::size_t i = 0; i < bends.size(); ++i) {
      EDGE* const edge = edge_through(whole->eval_position({0.5, bends[i].middle}), pieces);
      if (edge) lay_along(edge, lines[i], bends[i].middle, period);
    }
  }
}

}  // namespace qel
