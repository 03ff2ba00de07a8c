/*
 * Finds where the contact curve of a rolling ball on one surface crosses a given curve on that
 * surface. The unknowns are the curve's parameter and the two parameters of the ball's foot on the
 * second surface. Each pass first measures points, normals and the gap between the two offset
 * points, then solves for a Newton step from those values and trims it to the curve and the
 * surface. The final state is turned into an iter_code, and a wrapper applies the search to
 * coedges, with special care for closed edges.
 */
#include "blnd/blend_stage1_geom/intercept_iteration.hpp"

#include <array>
#include <optional>

#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/numerics/linear_solve.hpp"

namespace qel {

// Indexed by iter_code, so the order must follow that of its enumerators.
char const* const iter_code_name[6] = {"success",     "terminator", "off_crv_start",
                                       "off_crv_end", "off_srf",    "unknown_failure"};

namespace {

constexpr int max_passes = 10;
// Counted in succession at one bound: the fourth pass that wants to go beyond it gives up.
constexpr int max_passes_at_bound = 3;
constexpr int max_tiny_steps = 3;
// In radians, so a little under 45 degrees.
constexpr double greatest_turn = 0.78;  // of the curve's tangent in one step
// Compared with a sine, which at this size equals the angle: a crossing flatter than about one
// degree is no success.
constexpr double least_crossing = QEL_PI / 180.0;

// Notes why the iteration ends.
bool stop(char const* marker) {
  // The fixed result lets a caller trace the reason and leave the loop in one return statement.
  QEL_TRACE(blending_module_header, 30, " [%s]", marker);
  return false;
}

struct surface_point {
  // False where the normal has no derivatives.
  bool evaluate(surface const& sf, QELpar_pos const& uv, surface_quadrant quadrant) {
    // Second derivatives are needed twice: for the first derivatives of the normal and for the
    // Newton matrix.
    at = sf.eval_derivs(uv, 2, quadrant);
    if (evaluate_normal_derivs(at, normal, 1) < 1) return false;
    if (sf.left_handed_uv()) normal.negate();
    return true;
  }

  surface_derivs at;
  normal_derivs normal;
};

// At a singular point, the sides on which the face lies: to the left of the curve.
bl_sided_par_pos with_sides(surface const& sf, QELpar_pos const& uv, QELvector const& tangent) {
  bool const singular[] = {sf.singular_u(uv.u), sf.singular_v(uv.v)};
  if (!singular[u_direction] && !singular[v_direction]) return uv;
  QELpar_vec const along = sf.param_dir(normalise(tangent), uv);
  // A quarter turn to the left in parameter space: (1,0) becomes (0,1). With left-handed
  // parameters left and right change places, which gives (0,-1).
  QELpar_vec const inward = (sf.left_handed_uv() ? -1.0 : 1.0) * QELpar_vec(-along.dv, along.du);
  auto const side = [&](int direction) {
    if (singular[direction]) return inward[direction] > QELresnor ? bl_side_above : bl_side_below;
    QELinterval const range = sf.range(direction);
    // In a direction that is not singular, a point at a limit of the range takes the side that
    // lies within the range.
    if (uv[direction] < range.start_pt() + QELresnor) return bl_side_above;
    return uv[direction] > range.end_pt() - QELresnor ? bl_side_below : bl_side_neither;
  };
  return {uv, side(u_direction), side(v_direction)};
}

// Newton's method on the curve's parameter and those of the foot of the ball's centre on the second surface.
class intercept_search {
 public:
  // The curve and both surfaces are held by reference and must outlive the search.
  intercept_search(curve const& along, opt_ref<pcurve const> image, QELinterval const& within, surface const& own,
                   surface const& other, std::array<double, 2> heights, bool unbounded, double chord, double start,
                   bl_sided_par_pos const& guess)
      : t(start),
        second_uv(guess),
        path_(along),
        on_first_(image),
        range_(within),
        first_(own),
        second_(other),
        offsets_(heights),
        ignore_bounds_(unbounded),
        width_(chord) {}

  iter_code run() {
    // A search that starts exactly at an end counts as held there, so a first step outwards is
    // turned back to the middle instead of being cut to nothing.
    held_ = {t == range_.start_pt(), t == range_.end_pt()};
    int pass = 0;
    while (pass < max_passes && measure() && advance(pass == 0)) ++pass;
    QEL_TRACE(blending_module_header, 30, "\nNumber of loops: %d", pass);

    // Asked first, because a pinched place also has its centres together and could pass for an
    // ordinary intercept.
    if (pinched()) return iter_terminator;
    // Written as a negation so that a gap that is not a number also counts as failure.
    if (!(centres_apart_ < QELresabs / 100.0)) {
      if (off_surface_) return iter_off_srf;
      return held_[0] ? iter_off_crv_start : held_[1] ? iter_off_crv_end : iter_unknown_failure;
    }
    QEL_TRACE(blending_module_header, 30, "\nQuality is: %g", crossing_);
    return crossing_ >= least_crossing ? iter_success : iter_unknown_failure;
  }

  // Starting values on the way in and the place reached on the way out. The position on the first
  // surface is not iterated but follows from the parameter on each pass.
  double t;
  bl_sided_par_pos first_uv;
  bl_sided_par_pos second_uv;

 private:
  struct step {
    QELpar_vec uv;
    double t = 0.0;

    // Scaling all three parts alike shortens the step without changing its direction.
    void scale(double share) { uv *= share, t *= share; }
  };

  // Both the centres and the contact points coincide, so there is no width left between the
  // supports.
  bool pinched() const { return centres_apart_ < QELresabs && same_point(point_, other_.at.P); }

  // Evaluates everything at the present place. False if there is no going on from it.
  bool measure() {
    point_ = path_.evaluate(t, curve_derivs_);
    QEL_TRACE(blending_module_header, 30, "\nt: %g S: %g %g %g", t, point_.x(), point_.y(), point_.z());
    first_uv = with_sides(first_, on_first_ ? first_.param(point_, on_first_->eval_position(t)) : first_.param(point_),
                          curve_derivs_[0]);
    if (!own_.evaluate(first_, first_uv, first_uv.quad())) return stop("derivs");
    if (!other_.evaluate(second_, second_uv, quadrant_unknown)) return stop("other derivs");
    if (double const chord = (own_.normal.N - other_.normal.N).len(); width_ > 0.0) {
      if (chord < QELresnor) return stop("denom");
      // With a given width the offset follows from the normals: contacts below a common centre at
      // offset r are r times the chord apart. For perpendicular normals the chord is 1.414, so a
      // width of 2 gives an offset of 1.414. Equal normals allow no such offset.
      offsets_.fill(width_ / chord);
    }
    centre_ = point_ + offsets_[0] * own_.normal.N;
    centres_apart_ = distance(centre_, other_.at.P + offsets_[1] * other_.normal.N);

    std::optional<QELpar_vec> const rate = curve_rate();
    if (!rate) return stop("denom");
    // The speed of the centre as the contact moves along the curve: the curve's own tangent plus
    // the turning of the normal, with the offset held constant.
    centre_rate_ = curve_derivs_[0] + offsets_[0] * (rate->du * own_.normal.Nu() + rate->dv * own_.normal.Nv());
    if (!measure_crossing()) return stop("spring");
    if (pinched()) return stop("term");
    // The loop aims for QELresnor, while run() accepts a gap below QELresabs / 100. A search
    // stopped for another reason, such as tiny steps, can therefore still succeed.
    return centres_apart_ >= QELresnor || stop("near");
  }

  // Of the curve in the first surface's parameters.
  std::optional<QELpar_vec> curve_rate() const {
    // Solves the normal equations for the combination of the two surface derivatives that gives
    // the curve's tangent. With derivatives (2,0,0) and (0,4,0) and tangent (2,4,0) the
    // determinant is 64 and both numerators are 64, so the rate is (1,1).
    QELvector a = own_.at.Su(), b = own_.at.Sv(), c = curve_derivs_[0];
    double const scale = std::sqrt(std::max({a.len_sq(), b.len_sq(), c.len_sq()}));
    // Dividing all three vectors by one length leaves the quotient unchanged but makes the test of
    // the determinant independent of the size of the parametrisation.
    if (intercept_search_scales_its_equations() && scale >= QELresnor) a /= scale, b /= scale, c /= scale;
    double const determinant = a.len_sq() * b.len_sq() - dot(a, b) * dot(a, b);
    QELpar_vec const scaled(dot(a, c) * b.len_sq() - dot(b, c) * dot(a, b),
                            dot(b, c) * a.len_sq() - dot(a, c) * dot(a, b));
    if (std::abs(determinant) <= QELresnor * std::min({1.0, std::abs(scaled.du), std::abs(scaled.dv)})) return {};
    if (c.len_sq() == 0.0) return {};
    return scaled / determinant;
  }

  // The spring runs the way that moves the centre along the spine.
  bool measure_crossing() {
    QELunit_vector const& normal = own_.normal.N;
    QELvector const offset_u = own_.at.Su() + offsets_[0] * own_.normal.Nu();
    QELvector const offset_v = own_.at.Sv() + offsets_[0] * own_.normal.Nv();
    double const area = triple_product(offset_u, offset_v, normal);
    // The offset surface collapses here, as when the offset equals a radius of curvature, and the
    // spring has no direction.
    if (std::abs(area) < QELresnor) return false;
    QELvector const spine = cross(normal, other_.normal.N);
    // The spine's direction is resolved into the derivatives of the offset surface, and the same
    // shares are applied to those of the surface itself. The common factor, the area, is left out
    // because only the direction counts.
    QELvector const spring =
        triple_product(spine, offset_v, normal) * own_.at.Su() - triple_product(spine, offset_u, normal) * own_.at.Sv();
    crossing_ = cross(normalise(spring), normalise(curve_derivs_[0])).len();
    return true;
  }

  // Three conditions are linearised: the line from foot to centre is square to both surface
  // derivatives, and its height along the normal equals the second offset. On a flat surface with
  // unit derivatives, a centre at (3,1,5) over the foot, a centre rate of (0,0,1) and an offset of
  // 2, the step is (3,1) in the surface and -3 on the curve.
  std::optional<step> newton_step() const {
    surface_derivs const& s = other_.at;
    normal_derivs const& n = other_.normal;
    QELvector const height = centre_ - s.P;
    double const mixed = dot(height, s.Suv()) - dot(s.Su(), s.Sv());
    std::array const matrix{dot(height, s.Suu()) - s.Su().len_sq(),
                            mixed,
                            dot(centre_rate_, s.Su()),  //
                            mixed,
                            dot(height, s.Svv()) - s.Sv().len_sq(),
                            dot(centre_rate_, s.Sv()),  //
                            dot(height, n.Nu()),
                            dot(height, n.Nv()),
                            dot(centre_rate_, n.N)};
    std::array x{-dot(height, s.Su()), -dot(height, s.Sv()), offsets_[1] - dot(height, n.N)};
    if (!LNS_3x3(matrix, x)) return {};
    return step{{x[0], x[1]}, x[2]};
  }

  // A quarter of the way only, with the foot left alone: from 0 in the interval 0 to 8 the step is
  // 1.
  step towards_middle() const { return {{}, 0.25 * (range_.mid_pt() - t)}; }

  bool advance(bool first_pass) {
    std::optional<step> const newton = newton_step();
    if (!newton) stop("lns");
    // A singular matrix is forgiven on the first pass alone, where a nudge towards the middle may
    // lead to a better place.
    if (!newton && !first_pass) return false;
    step next = newton.value_or(towards_middle());
    limit_turn(next);
    if (!keep_on_curve(next, first_pass)) return false;
    // Comes after the trimming to the curve, because that rescales the surface part of the step as
    // well.
    if (!ignore_bounds_ && !keep_on_surface(next)) return stop("off sf");
    tiny_steps_ = tiny(next) ? tiny_steps_ + 1 : 0;
    // If small steps are allowed, the fourth in a row ends the search; otherwise the first one
    // does.
    if (tiny_steps_ > (intercept_search_allows_small_steps() ? max_tiny_steps : 0)) return stop("tiny");
    // The place moves only after every check has passed, so a refused step leaves it where it was
    // measured.
    second_uv += next.uv;
    t += next.t;
    return true;
  }

  void limit_turn(step& next) const {
    QELvector const& tangent = curve_derivs_[0];
    // The angle by which the tangent turns per unit of parameter. For a full circle parametrised
    // by angle this is 1, so the limit is the smaller of a quarter of the range, 1.57, and 0.78.
    double const turning = perpendicular_part(curve_derivs_[1], normalise(tangent)).len() / tangent.len();
    double longest = 0.25 * range_.length();
    if (turning > QELresnor) longest = std::min(longest, greatest_turn / turning);
    if (std::abs(next.t) <= longest) return;
    QEL_TRACE(blending_module_header, 30, " [turn]");
    next.scale(longest / std::abs(next.t));
  }

  // False when the step leaves the interval at an end that has held it already.
  bool keep_on_curve(step& next, bool first_pass) {
    std::array const was_held = std::exchange(held_, {t + next.t<range_.start_pt(), t + next.t> range_.end_pt()});
    for (int end = 0; end < 2; ++end) {
      if (!held_[end]) continue;
      QEL_TRACE(blending_module_header, 30, " [%s]", end == 0 ? "start" : "end");
      if (!was_held[end]) {
        // The step is cut to land on the end: from 0.9 in the interval 0 to 1, a step of 0.4 is
        // scaled by 0.25 to 0.1.
        next.scale((range_.interpolate(end) - t) / next.t);
      } else if (first_pass) {
        next = towards_middle();
        held_[end] = false;
      } else {
        // The flag for this end stays set, which is how run() knows which end to report.
        return false;
      }
    }
    return true;
  }

  bool keep_on_surface(step& next) {
    for (int const direction : {u_direction, v_direction}) {
      QELinterval const bounds = second_.range(direction);
      // A periodic or unbounded direction has no edge to fall off.
      if (second_.periodic(direction) || !bounds.finite()) continue;
      double const wanted = second_uv[direction] + next.uv[direction];
      bool const beyond[] = {wanted<bounds.start_pt() - QELresnor, wanted> bounds.end_pt() + QELresnor};
      for (int end = 0; end < 2; ++end) {
        int& count = passes_at_bound_[direction][end];
        count = beyond[end] ? count + 1 : 0;
        // Unlike at the ends of the curve, only the offending component is cut: from 0.8 in a
        // range up to 1, a step of 0.5 becomes 0.2 while the rest of the step stays whole.
        if (beyond[end]) next.uv[direction] = bounds.interpolate(end) - second_uv[direction];
        off_surface_ |= count > max_passes_at_bound;
      }
    }
    return !off_surface_;
  }

  // Each part is judged against the length of its own range, and all three must be small.
  bool tiny(step const& next) const {
    return std::abs(next.t) <= QELresnor * range_.length() &&
           std::abs(next.uv.du) <= QELresnor * second_.param_range_u().length() &&
           std::abs(next.uv.dv) <= QELresnor * second_.param_range_v().length();
  }

  curve const& path_;
  opt_ref<pcurve const> on_first_;
  QELinterval range_;
  surface const& first_;
  surface const& second_;
  std::array<double, 2> offsets_;
  bool ignore_bounds_;
  double width_;

  QELposition point_;
  QELvector curve_derivs_[2];
  surface_point own_;
  surface_point other_;
  QELposition centre_;
  QELvector centre_rate_;
  // Starts large so that a search that stops before its first measurement is not taken for a
  // converged one.
  double centres_apart_ = d3_large_value;
  double crossing_ = 0.0;       // The sine of the angle between the curve and the spring.
  std::array<bool, 2> held_{};  // At the start and at the end of the interval.
  int passes_at_bound_[2][2] = {};
  int tiny_steps_ = 0;
  bool off_surface_ = false;
};

}  // namespace

iter_code find_intercept(curve const& path, opt_ref<pcurve const> on_first, QELinterval const& range, double start,
                         surface const& first, surface const& second, bl_sided_par_pos const& second_guess,
                         double first_offset, double second_offset, double& t, bl_sided_par_pos& first_uv,
                         bl_sided_par_pos& second_uv, bool ignore_bounds, double width) {
  // An undefined pcurve is treated as none, so that it is not evaluated.
  if (on_first && on_first->undefined()) on_first = NULL_REF;
  intercept_search search(path, on_first, range, first, second, {first_offset, second_offset}, ignore_bounds, width,
                          start, second_guess);
  iter_code const status = search.run();
  // Copied out whatever the status: a walk along a boundary uses the second position of a failed
  // search as its next guess.
  t = search.t;
  first_uv = search.first_uv;
  second_uv = search.second_uv;
  return status;
}

iter_code iterate_to_coed_intercept(COEDGE* coedge, double start, surface const& first, surface const& second,
                                    QELpar_pos const& second_guess, double first_offset, double second_offset,
                                    bl_sided_par_pos& first_uv, bl_sided_par_pos& second_uv, opt_ref<double> t) {
  TCOEDGE const* const tolerant = entity_cast<TCOEDGE>(coedge);
  // A tolerant coedge may have a 3D curve of its own, which is preferred to the curve of its edge.
  CURVE const* const own = tolerant ? tolerant->get_3D_curve() : nullptr;
  std::unique_ptr<curve> const path = own ? own->trans_curve() : coedge->oriented_curve();
  iter_code status = iter_unknown_failure;
  double reached = start;
  if (path) {
    pcurve const image = coedge->geometry() ? coedge->geometry()->equation() : pcurve();
    QELinterval const range = coedge->param_range();
    bool const ring = !tolerant && coedge->edge()->periodic();
    if (!ring) {
      status = find_intercept(*path, image, range, start, first, second, second_guess, first_offset, second_offset,
                              reached, first_uv, second_uv);
    } else {
      // It has no ends, and a spring may well cross it where its parameters begin.
      QELinterval const around(start - 0.5 * range.length(), start + 0.5 * range.length());
      status = find_intercept(*path, NULL_REF, around, start, first, second, second_guess, first_offset, second_offset,
                              reached, first_uv, second_uv);
      // Brings the result back into the coedge's range, so -0.5 becomes 5.78. The pcurve was left
      // out of the search and is consulted only now, at the mapped parameter.
      reached = map_param_into_interval(range, reached);
      if (!image.undefined()) {
        QELpar_pos const uv = first.param(path->eval_position(reached), image.eval_position(reached));
        // The sides found by the search are kept; only the parameters are replaced.
        first_uv = bl_sided_par_pos(uv, first_uv.u_side, first_uv.v_side);
      }
    }
  }
  // Without a curve this is still the start value, and the status is unknown failure.
  t.set(reached);
  return status;
}

}  // namespace qel
