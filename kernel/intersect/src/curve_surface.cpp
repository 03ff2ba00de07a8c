/*
 * Finds where a curve crosses, touches or runs along a surface and returns a linked list of
 * records, null when there are none. The entry points turn their bounds into a parameter range for
 * intersect, which rejects easy misses, cuts an infinite line to a finite window and has
 * scan_contacts walk the curve against a surface_target. A contact at a point becomes one record,
 * a coincident stretch one for each reported end. A surface's parameter range is applied either
 * beforehand, by a subset, or afterwards to the finished records.
 */
#include "kernel/intersect/curve_surface.hpp"

#include <algorithm>
#include <array>
#include <cmath>

#include "kernel/base/messages/intersect.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/intersect/src/contact_scan.hpp"

namespace qel {

namespace {

class surface_target final : public scan_target {
 public:
  // Dropping the pieces that miss the region lets out_of_reach end a search before the scan. On a
  // torus with radii 1 and 10 feature_size is the larger of 1 and 0.25 * 10, so 2.5.
  surface_target(surface const& shape, QELbox const& region) : shape_(shape) {
    if (shape.parametric()) {
      pieces = flat_pieces(shape, shape.param_range());
      std::erase_if(pieces, [&](flat_piece const& piece) { return !(piece.box && region); });
    } else if (SUR_is_torus(shape)) {
      auto const& ring = as<torus>(shape);
      feature_size = std::max(std::fabs(ring.minor_radius), 0.25 * ring.major_radius);
    } else if (shape.type() == stripc_type) {
      feature_size = 0.125 * shape.bound().diagonal();
    }
  }

  bool out_of_reach() const { return shape_.parametric() && pieces.empty(); }

  // The gap is the whole offset from the surface, overshoot its part across the normal, which
  // remains when the foot is held at an edge. The lean is the velocity's part along the normal;
  // point_record reads its sign.
  void locate(approach& at, QELpar_pos const& guess) const override {
    surface_foot const foot = pieces.empty() ? shape_.find_foot(at.point) : shape_.find_foot(at.point, guess);
    at.place = foot.uv;
    at.frame = foot.normal.is_zero(0.0) ? shape_.eval_normal(foot.uv) : foot.normal;
    at.gap = at.point - foot.point;
    at.overshoot = perpendicular_part(at.gap, at.frame);
    // A foot may lean a little on a surface whose sections are not quite true. That is no end of the surface.
    if (shape_.parametric() && !at.overshoot.is_zero(QELresnor) && at.overshoot.is_zero(QELresfit) && inside(foot.uv)) {
      at.overshoot = {};
    }
    at.lean = dot(at.velocity, at.frame) * at.frame;
  }

 private:
  bool inside(QELpar_pos const& uv) const {
    return std::ranges::all_of(std::array{u_direction, v_direction}, [&](int d) {
      QELinterval const range = shape_.range(d);
      return shape_.periodic(d) || (uv[d] > range.start_pt() && uv[d] < range.end_pt());
    });
  }

  surface const& shape_;
};

// The parameters at which a line meets a cone's quadric or comes nearest to doing so.
QELinterval interest_in_cone(straight const& line, cone const& target) {
  ellipse const& base = target.base;
  QELvector const minor = base.minor_axis();
  // Scaled this way the cone becomes x*x + y*y = z*z, with z equal to 1 at the base and 0 at the
  // apex. A cylinder has taper 0, so z stays 1.
  double const taper = target.sine_angle / (target.cosine_angle * base.major_axis_length());
  auto const scaled = [&](QELvector const& v) {
    return QELvector(dot(v, base.major_axis) / base.major_axis.len_sq(), dot(v, minor) / minor.len_sq(),
                     taper * dot(v, base.normal));
  };
  auto const product = [](QELvector const& p, QELvector const& q) {
    return p.x() * q.x() + p.y() * q.y() - p.z() * q.z();
  };

  double const middle = line.foot_param(base.centre);
  QELvector const from = scaled(line.eval_position(middle) - base.centre) + QELvector(0, 0, 1);
  QELvector const along = scaled(line.eval_deriv(middle));
  double const a = product(along, along);
  double const b = product(from, along);
  double const c = product(from, from);

  QELinterval interest(middle);
  if (!target.cylinder()) interest |= line.foot_param(target.get_apex());
  if (biparallel(line.direction, base.normal) && target.cylinder()) return interest;
  // The crossings solve a*t*t + 2*b*t + c = 0, with t counted from middle. Giving the root the
  // sign of b avoids subtracting nearly equal numbers. With a = 1, b = 3, c = 5, q is -5 and the
  // roots are q / a = -5 and c / q = -1.
  double const q = -(b + std::copysign(orvo_sqrt(b * b - a * c), b));
  if (std::fabs(a) > QELresnor * along.len_sq()) interest |= middle + q / a;
  if (b * b > a * c && std::fabs(q) > QELresnor * along.len()) interest |= middle + c / q;
  return interest;
}

QELinterval window_on(curve const& path, QELinterval const& range, surface const& target, QELbox const& box) {
  if (range.finite() || !CUR_is_straight(path)) return range;
  auto const& line = as<straight>(path);
  if (box.finite()) return finite_window(line, range, shadow_of_box(line, box));
  if (SUR_is_cone(target)) return finite_window(line, range, interest_in_cone(line, as<cone>(target)));
  if (!SUR_is_plane(target)) return finite_window(line, range, shadow_of_box(line, target.unsubset()->bound()));

  auto const& flat = as<plane>(target);
  // Parameter 0 is of interest even if the line never reaches the plane. A root point 6 above the
  // plane, falling by 2 per unit of parameter, adds -6 / -2 = 3.
  QELinterval interest(0.0);
  if (!perpendicular(line.direction, flat.normal))
    interest |= -flat.signed_distance(line.root_point) / dot(line.eval_deriv(0.0), flat.normal);
  return finite_window(line, range, interest);
}

curve_surf_rel relation_of(double side, bool tangent) {
  if (tangent) return side < 0.0 ? curve_in_tangent : curve_out_tangent;
  return side < 0.0 ? curve_in : curve_out;
}

curve_surf_list point_record(contact const& found, curve const& path, surface const& target) {
  bool const tangent = found.kind == contact_kind::tangent;
  // At a crossing only the sign of the climb along the normal counts: with rising = 2, before is
  // -2 and after is 2, so the curve goes from curve_in to curve_out.
  double const rising = dot(found.at.lean, found.at.frame);
  double before = -rising;
  double after = rising;
  if (tangent) {
    // Past a limit the curve is taken to stay on the side it came from.
    auto const& [low, high] = found.ends;
    before = low.limited ? high.side : low.side;
    after = high.limited ? low.side : high.side;
    if (low.limited && high.limited) {
      // With limits on both sides no neighbour can tell the side, so the bending of curve and
      // surface along the normal settles it.
      before = after = dot(path.eval_curvature(found.at.t), found.at.frame) +
                       target.eval_curvature(found.at.place, found.at.velocity);
    }
  }
  auto hit = std::make_unique<curve_surf_int>(nullptr, found.at.point, found.at.t, relation_of(before, tangent),
                                              relation_of(after, tangent));
  hit->surf_param = found.at.place;
  hit->low_param = std::min(found.band().start_pt(), found.at.t);
  hit->high_param = std::max(found.band().end_pt(), found.at.t);
  hit->fuzzy = found.shallow;
  return hit;
}

// An end that opens a stretch comes from the clear side into curve_coin; one that closes it does
// the reverse. The curve leaves along the surface, so the clear side takes a tangent relation.
curve_surf_list stretch_record(stretch_end const& end, curve const& path, surface const& target) {
  curve_surf_rel const clear = relation_of(end.found->side, true);
  auto hit = std::make_unique<curve_surf_int>(nullptr, path.eval_position(end.t), end.t, end.opens ? clear : curve_coin,
                                              end.closes ? clear : curve_coin);
  hit->surf_param =
      target.parametric() ? target.param(hit->int_point, end.found->at.place) : target.param(hit->int_point);
  return hit;
}

bool is_ellipse_clear_of_plane(curve const& path, surface const& target, double tolerance) {
  if (!CUR_is_ellipse(path) || !SUR_is_plane(target)) return false;
  auto const& arc = as<ellipse>(path);
  auto const& flat = as<plane>(target);
  // The ellipse's greatest height above its centre along the plane's normal: axis components of 3
  // and 4 give hypot(3, 4) = 5.
  double const swing = std::hypot(dot(arc.major_axis, flat.normal), dot(arc.minor_axis(), flat.normal));
  return std::fabs(flat.signed_distance(arc.centre)) > swing + 2.0 * tolerance;
}

curve_surf_list intersect(curve const& path, QELinterval const& range, surface const& target, QELbox const& box,
                          double tolerance) {
  if (path.undefined() || target.undefined()) sys_error(INTERSECT_BAD_GEOMETRY);
  if (box.empty() || is_ellipse_clear_of_plane(path, target, tolerance)) return nullptr;
  QELinterval const window = window_on(path, range, target, box);
  surface_target const scanned(target, enlarge_box(box, tolerance));
  if (scanned.out_of_reach()) return nullptr;

  curve_surf_list hits;
  for (contact const& found : scan_contacts(path, window, scanned, tolerance)) {
    if (found.kind != contact_kind::stretch) {
      if (box.contains(found.at.point, tolerance)) append_records(hits, point_record(found, path, target));
      continue;
    }
    for (stretch_end const& end : reported_ends(found, path, range, window, box))
      append_records(hits, stretch_record(end, path, target));
  }
  for (curve_surf_int& hit : records_of(hits)) hit.tolerance = tolerance;
  return hits;
}

// Changes the hit: its parameters are moved by whole periods towards the range before the test. A
// hit just past an edge still counts if the clamped position lies within twice the tolerance.
bool within(surface const& target, QELpar_box const& range, curve_surf_int& hit, double tolerance) {
  for (int direction : {u_direction, v_direction}) {
    hit.surf_param[direction] =
        reduce_to_range(range.range(direction), target.natural_period(direction), hit.surf_param[direction]);
  }
  return range >> hit.surf_param ||
         same_point(target.eval_position(range.clamp(hit.surf_param)), hit.int_point, 2.0 * tolerance);
}

}  // namespace

curve_bounds::curve_bounds(curve const& path, opt_ref<QELposition const> start, opt_ref<QELposition const> end)
    : start_param(start ? path.param(*start) : QELnull), end_param(end ? path.param(*end) : QELnull) {
  // On a closed curve without a period one position stands for both ends, but param gives a single
  // parameter for it. Equal ends therefore mean the whole curve.
  if (start && end && path.closed() && !path.periodic() && *start == *end) *this = curve_bounds(path.param_range());
}

QELinterval curve_bounds::range_on(curve const& path) const {
  QELinterval const own = path.param_range();
  double const period = path.param_period();
  bool const has_start = start_param != QELnull;
  bool const has_end = end_param != QELnull;
  if (period == 0.0 || (!has_start && !has_end))
    return {has_start ? start_param : own.start_pt(), has_end ? end_param : own.end_pt()};
  if (!has_end) return {start_param, start_param + period};
  if (!has_start) return {end_param - period, end_param};
  if (end_param > start_param + QELresnor) return {start_param, std::min(end_param, start_param + period)};
  // An end not beyond the start is moved up by whole periods. With period 4, start 10 and end 1,
  // floor(9 / 4 + 1) = 3 periods make it 13; equal ends give a full turn.
  return {start_param, end_param + period * std::floor((start_param + QELresnor - end_param) / period + 1.0)};
}

curve_surf_list int_cur_sur(curve const& path, surface const& target, curve_bounds const& bounds, QELbox const& box) {
  curve_surf_list hits = intersect(path, bounds.range_on(path), target, box, QELresabs);
  bool const has_no_ends = path.periodic() && bounds.start_param == QELnull && bounds.end_param == QELnull;
  // A periodic curve lying wholly on the surface yields two records at one point, and the second
  // is dropped. The size test comes before the dereferences because hits may be null.
  if (has_no_ends && records_of(hits).size() == 2 && hits->high_rel == curve_coin &&
      hits->int_point == hits->next->int_point)
    hits->next.reset();
  return hits;
}

curve_surf_list d3_cu_sf_int(curve const& path, QELinterval const& range, surface const& target,
                             QELpar_box const& target_range, double tolerance) {
  if (tolerance <= 0.0) tolerance = QELresabs;
  if (target_range.empty()) return nullptr;
  QELinterval const searched = range.finite() ? range : range & path.param_range();
  if (target.parametric() && target_range.finite())
    return intersect(path, searched, *target.subset(target_range), QELbox::everywhere(), tolerance);

  curve_surf_list hits = intersect(path, searched, target, QELbox::everywhere(), tolerance);
  // Records of a coincident stretch stay even when outside the range, since the stretch may pass
  // through it. The call to within comes first, so their parameters are reduced to the range's
  // period too.
  erase_records_if(hits, [&](curve_surf_int& hit) {
    return !within(target, target_range, hit, tolerance) && hit.low_rel != curve_coin && hit.high_rel != curve_coin;
  });
  return hits;
}

curve_surf_list int_ell_pla(ellipse const& arc, plane const& target, curve_bounds const& bounds, QELbox const& box) {
  return int_cur_sur(arc, target, bounds, box);
}

curve_surf_list ccs_int_cur_sur(curve const& path, surface const& crossing, curve_bounds const& bounds,
                                QELbox const& box) {
  return int_cur_sur(path, crossing, bounds, box);
}

}  // namespace qel
