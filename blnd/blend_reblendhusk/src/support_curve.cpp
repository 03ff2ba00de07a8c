/*
 * Remakes a support curve in the parameter plane of the support surface. The old curve becomes a
 * 2D spline there, its ends are compared with the end sections, and the image is either replaced
 * by a straight line or shifted by a smooth cubic before it is turned back into a curve in space.
 * The steps run in the order constructor, correct(), curve_on_support(); the last may move the
 * image out, so it is called once. Separately, line_or_circle() recognises a simple shape by
 * fitting it to a few points and checking it against samples.
 */
#include "blnd/blend_reblendhusk/src/support_curve.hpp"

#include <array>

#include "blnd/blend_reblendhusk/src/offset_projection.hpp"
#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

// Where an end of the image is to be, and how it is to leave.
struct wanted_end {
  QELpar_pos uv;
  QELpar_vec heading;
};

// Parallel, in either sense.
bool same_dir(QELpar_vec const& a, QELpar_vec const& b, double tol) {
  // The lengths cancel, so this bounds the sine of the angle: a tol of 0.001 allows about 0.06
  // degrees. A zero vector gives 0 < 0 and so is parallel to nothing.
  return std::abs(cross(a, b)) < tol * std::hypot(a.du, a.dv) * std::hypot(b.du, b.dv);
}

class support_image {
 public:
  // The image is built from range_, so range_ must stay declared before image_. The ends are
  // filled in last because wanted() evaluates the image. Support and request are held by reference
  // and must outlive this object.
  support_image(curve const& old, surface const& support, bool support_on_left, rebuild_request const& request)
      : support_(support),
        range_(old.param_range()),
        request_(request),
        image_(construct_bs2_curve(old, range_, support, 0.1 * QELresabs)) {
    for (blend_end const end : {at_start, at_end}) ends_[end] = wanted(end, support_on_left);
  }

  // Only a closed end has a section to meet.
  void correct() {
    bool const fix_start = !request_.open_at_start, fix_end = !request_.open_at_end;
    if (!fix_start && !fix_end) return;
    // A straight replacement moves the far end, which is allowed only if that end is open. With
    // both ends closed, the difference is added instead.
    if (fix_start != fix_end && nearly_straight(fix_start ? at_start : at_end)) {
      make_straight(fix_start ? at_start : at_end);
    } else {
      add_difference();
    }
  }

  std::unique_ptr<curve> curve_on_support() {
    double value;
    for (int const running : {v_direction, u_direction}) {
      bool const constant = running == v_direction ? bs2_curve_constant_u(image_.get(), value)
                                                   : bs2_curve_constant_v(image_.get(), value);
      if (!constant) continue;
      std::unique_ptr<curve> line = support_.param_line(running, value);
      // Without a parameter line, the general form below serves; the other direction is not tried.
      if (!line) break;
      // The line must run as the image does: if v goes from 3 at the start to 1 at the end, it is
      // reversed.
      if (ends_.end.uv[running] < ends_.start.uv[running]) line->negate();
      return line;
    }
    auto path = std::make_unique<intcurve>(new par_int_cur(support_, std::move(image_)));
    // Only open ends grow, by a share of the length: a range of 0 to 5 with tol 0.001 gains 0.005
    // there. A closed end stays at its section.
    double const more = request_.tol * range_.length();
    QELinterval const longer(range_.start_pt() - (request_.open_at_start ? more : 0.0),
                             range_.end_pt() + (request_.open_at_end ? more : 0.0));
    extend_curve(*path, longer);
    return path;
  }

 private:
  wanted_end wanted(blend_end end, bool support_on_left) const {
    double const t = end == at_start ? range_.start_pt() : range_.end_pt();
    wanted_end const present{bs2_curve_position(t, image_.get()), bs2_curve_deriv(t, image_.get())};
    segend const* const section = end == at_start ? request_.start : request_.end;
    // With no section, or a failed projection, the end keeps its present place and heading, so
    // add_difference() adds nothing there.
    if (!section) return present;
    intercept const& contact = section->side_intercept(support_on_left ? left_side : right_side);
    double const speed = std::hypot(present.heading.du, present.heading.dv);
    auto const projected = proj_pos_and_dir(contact.pos, contact.dir, speed, support_, present.uv);
    if (!projected) return present;
    // The section's direction may run either way along the blend.
    QELpar_vec const heading = projected->uv_dir;
    return {projected->uv, dot(heading, present.heading) < 0.0 ? -heading : heading};
  }

  bool nearly_straight(blend_end from) const {
    constexpr double leeway = 10.0, widening = 9.0;
    wanted_end const &exact = ends_[from], &free = ends_[opposite(from)];
    QELpar_vec const chord = free.uv - exact.uv;
    double const length = std::hypot(chord.du, chord.dv);
    // Also rejects a chord of zero length, which same_dir() never accepts, before the division by
    // length below.
    if (!same_dir(chord, exact.heading, request_.tol) || !same_dir(chord, free.heading, leeway * request_.tol)) {
      return false;
    }
    return std::ranges::all_of(bs2_curve_control_points(image_.get()), [&](QELpar_pos const& point) {
      QELpar_vec const off = point - exact.uv;
      double const share = std::hypot(off.du, off.dv) / length;
      // The leeway grows along the chord, from tol at the exact end through 5.5 tol halfway to 10
      // tol at its full length. A point on the exact end has no direction and is let through
      // first.
      return off.is_zero() || same_dir(chord, off, request_.tol * (widening * share + 1.0));
    });
  }

  // From the exact end in its own direction, as far as the old image went.
  void make_straight(blend_end from) {
    wanted_end const& exact = ends_[from];
    QELpar_vec const chord = ends_[opposite(from)].uv - exact.uv;
    // Counted in multiples of the heading, not as a distance: a chord of length 6 and a heading of
    // length 2 give 3. From the end of the range the chord points backwards, which the sign below
    // takes care of.
    double const length = std::hypot(chord.du, chord.dv) / std::hypot(exact.heading.du, exact.heading.dv);
    QELpar_pos const far = exact.uv + exact.heading * (dot(chord, exact.heading) < 0.0 ? -length : length);
    ends_[opposite(from)].uv = far;
    image_ = from == at_start ? bs2_curve_make_line(exact.uv, far, range_) : bs2_curve_make_line(far, exact.uv, range_);
  }

  // A cubic that takes both ends, and the directions there, to what is wanted.
  void add_difference() {
    double const third = range_.length() / 3.0;
    QELpar_pos at[2];
    QELpar_vec heading[2];
    for (bool const start : {true, false}) {
      double const t = start ? range_.start_pt() : range_.end_pt();
      // Indexed by the flag, so element 1 belongs to the start and element 0 to the end.
      at[start] = bs2_curve_position(t, image_.get());
      heading[start] = bs2_curve_deriv(t, image_.get());
    }
    QELpar_pos const origin;
    QELpar_pos const first = origin + (ends_.start.uv - at[true]), last = origin + (ends_.end.uv - at[false]);
    // A cubic leaves its first point at 3 (p1 - p0) / length, so a third of the range turns a
    // change of heading into a step between points. Over a range of 6, a change of 0.5 needs a
    // step of 1.
    std::array const points{first, first + (ends_.start.heading - heading[true]) * third,
                            last - (ends_.end.heading - heading[false]) * third, last};
    double const t0 = range_.start_pt(), t1 = range_.end_pt();
    std::array const knots{t0, t0, t0, t1, t1, t1};
    bs2_curve_ptr const difference = bs2_curve_from_ctrlpts(3, /*closed=*/false, /*periodic=*/false, points, {}, knots);
    // Needed before the points are added: splines can be summed point by point only when they
    // share degree and knots.
    bs2_curve_compat(difference.get(), image_.get());

    std::vector<QELpar_pos> moved = bs2_curve_control_points(image_.get());
    std::vector<QELpar_pos> const steps = bs2_curve_control_points(difference.get());
    // The origin only turned vectors into positions for the spline, so it is taken off again here.
    for (std::size_t i = 0; i < moved.size() && i < steps.size(); ++i) moved[i] = moved[i] + (steps[i] - origin);
    bs2_curve_set_ctrlpts(image_.get(), moved, bs2_curve_weights(image_.get()));
  }

  surface const& support_;
  QELinterval range_;
  rebuild_request const& request_;
  bs2_curve_ptr image_;
  start_and_end<wanted_end> ends_;
};

}  // namespace

std::unique_ptr<curve> line_or_circle(curve const& path, QELinterval const& range) {
  constexpr int samples = 16;
  if (!CUR_is_intcurve(path)) return nullptr;
  auto const at = [&](double share) { return path.eval_position(range.interpolate(share)); };
  auto const follows = [&](curve const& simple) {
    for (int i = 0; i <= samples; ++i) {
      QELposition const point = at(static_cast<double>(i) / samples);
      if (distance(point, simple.eval_position(simple.foot_param(point))) > 0.5 * QELresabs) return false;
    }
    return true;
  };

  QELposition const start = at(0.0);
  // Taken at one and two thirds, not at the end, because on a closed curve the end coincides with
  // the start and would span no plane.
  QELvector const first = at(1.0 / 3.0) - start, second = at(2.0 / 3.0) - start, normal = cross(first, second);
  auto line = std::make_unique<straight>(start, second);
  // Has to come before the circle: on a straight path the normal is zero, and the centre formula
  // divides by its square.
  if (follows(*line)) return line;
  // The centre of the circle through the three points, seen from the first. For (1,1,0) and
  // (2,0,0) it gives (8,0,0) / 8 = (1,0,0), at distance 1 from all three.
  QELvector const to_centre =
      (second.len_sq() * cross(normal, first) + first.len_sq() * cross(second, normal)) / (2.0 * normal.len_sq());
  // The normal turns from the first point towards the second, which keeps the sense of the path,
  // and the major axis points at its start.
  auto circle = std::make_unique<ellipse>(start + to_centre, normal, -to_centre);
  return follows(*circle) ? std::move(circle) : nullptr;
}

std::unique_ptr<curve> recalculate_fblend_support_curve(curve const& old, surface const& support, bool support_on_left,
                                                        rebuild_request const& request) {
  REBLEND_TRACE(30, "\n\trecalculate fblend support curve");
  support_image image(old, support, support_on_left, request);
  image.correct();
  return image.curve_on_support();
}

}  // namespace qel
