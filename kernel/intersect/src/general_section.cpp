// Marching from one common point gives one branch. There may be others, some of them small loops, and surfaces may
// touch in points or along curves that no march comes to. So points are sought on every branch first, and the places
// where the normals are parallel are looked at by themselves.
#include "kernel/intersect/src/general_section.hpp"

#include <algorithm>
#include <cmath>
#include <optional>

#include "kernel/base/maths.hpp"
#include "kernel/base/messages/intersect.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/intersect/linear.hpp"
#include "kernel/intersect/src/branch_tracer.hpp"
#include "kernel/intersect/src/seed_search.hpp"
#include "kernel/intersect/src/subdivision.hpp"
#include "kernel/numerics/linear_solve.hpp"

namespace qel {

namespace {

constexpr double distinct_sine = 0.05;  // Above this a point is plainly on a crossing.
constexpr std::size_t max_terminators = 10000;
constexpr std::size_t max_suspect_cells = 5000;
constexpr double least_sine = 1e-7;
constexpr double contact_length = 0.2;  // Of the local scale: touching over this much is touching along a curve.
constexpr double node_length = 4.0;     // Unless the surfaces part within this much.

// Where unbounded surfaces are taken to meet when the caller does not say.
QELbox default_region(surface const& first, surface const& second) {
  constexpr double spread = 20.0;
  constexpr double farthest = 1e5;
  QELbox region;
  double size = 0.0;
  for (auto const& [shape, other] : {std::pair(&first, &second), std::pair(&second, &first)}) {
    if (!is_cone(shape)) continue;
    auto const& funnel = as<cone>(*shape);
    ellipse const& base = funnel.base;
    region |= base.centre;
    size += base.major_axis_length() * std::max(1.0, base.radius_ratio);
    region |= other->find_foot(base.centre).point;
    if (!is_cone(other)) continue;
    ellipse const& other_base = as<cone>(*other).base;
    double along = 0.0;
    double other_along = 0.0;
    if (int_2_lines_3d(base.centre, base.normal, other_base.centre, other_base.normal, along, other_along) &&
        std::fabs(along) < farthest) {
      region |= base.centre + along * base.normal;
    }
  }
  return enlarge_box(region, std::min(farthest, spread * (size + region.diagonal())));
}

QELbox search_region(surface const& first, surface const& second, QELbox const& box) {
  QELbox region = box;
  for (surface const* shape : {&first, &second}) {
    if (is_plane(shape) || is_cone(shape)) continue;
    if (!shape->parametric()) {
      region &=
          enlarge_box(shape->bound({shape->natural_range(u_direction), shape->natural_range(v_direction)}), QELresfit);
    } else if (!region.finite()) {
      QELbox bound;
      for (flat_piece const& piece : flat_pieces(*shape, shape->param_range())) bound |= piece.box;
      region &= bound;
    }
  }
  if (!region.finite()) region &= default_region(first, second);
  return enlarge_box(region, 10.0 * QELresabs);
}

// Points that are a few tolerances apart count as one, which must not swallow the branches on a shape as thin as that.
double tolerance_between(surface const& first, surface const& second) {
  constexpr double share = 1e-4, least_share = 1e-3;  // Of the thickness, and of the usual tolerance.
  double thinnest = QELresabs / share;
  for (surface const* shape : {&first, &second}) {
    if (SUR_is_torus(*shape)) thinnest = std::min(thinnest, std::fabs(as<torus>(*shape).minor_radius));
    if (SUR_is_sphere(*shape)) thinnest = std::min(thinnest, std::fabs(as<sphere>(*shape).radius));
    if (is_cone(shape) && as<cone>(*shape).cylinder()) {
      ellipse const& base = as<cone>(*shape).base;
      thinnest = std::min(thinnest, base.major_axis_length() * std::min(base.radius_ratio, 1.0));
    }
  }
  return std::max(share * thinnest, least_share * QELresabs);
}

// ---- Marched branches that turn out to be lines or ellipses

bool samples_lie_on(traced_branch const& branch, curve const& path) {
  return std::ranges::all_of(branch.samples, [&](pair_place const& at) {
    return same_point(path.eval_position(path.foot_param(at.point)), at.point, 0.5 * QELresabs);
  });
}

std::unique_ptr<curve> fitted_line(traced_branch const& branch) {
  QELposition const& start = branch.samples.front().point;
  QELvector const chord = branch.samples.back().point - start;
  auto const runs_along = [&](pair_place const& at) { return parallel(at.tangent, chord, QELresabs); };
  return std::ranges::all_of(branch.samples, runs_along) ? std::make_unique<straight>(start, chord) : nullptr;
}

// By least squares, in a frame about the samples' mean, which is inside the ellipse.
std::unique_ptr<curve> fitted_ellipse(traced_branch const& branch) {
  constexpr std::size_t unknowns = 5;
  std::vector<pair_place> const& samples = branch.samples;
  if (samples.size() < unknowns + 1) return nullptr;
  QELposition const& start = samples.front().point;
  QELvector sum;
  QELvector area;
  for (std::size_t i = 1; i < samples.size(); ++i) {
    sum += samples[i].point - start;
    area += cross(samples[i - 1].point - start, samples[i].point - start);
  }
  QELposition const mean = start + sum / static_cast<double>(samples.size());
  QELunit_vector const normal = normalise(area);
  auto const in_plane = [&](pair_place const& at) { return std::fabs(dot(at.point - mean, normal)) <= QELresabs; };
  if (area.is_zero() || mean == start || !std::ranges::all_of(samples, in_plane)) return nullptr;

  QELvector const x_axis = perpendicular_part(start - mean, normal);
  QELvector const y_axis = cross(normal, x_axis);
  double matrix[unknowns * unknowns] = {};
  double conic[unknowns] = {};
  for (pair_place const& at : samples) {
    double const x = dot(at.point - mean, x_axis) / x_axis.len_sq();
    double const y = dot(at.point - mean, y_axis) / x_axis.len_sq();
    double const terms[unknowns] = {x * x, 2.0 * x * y, y * y, 2.0 * x, 2.0 * y};
    for (std::size_t i = 0; i < unknowns; ++i) {
      conic[i] += terms[i];
      for (std::size_t j = 0; j < unknowns; ++j) matrix[i * unknowns + j] += terms[i] * terms[j];
    }
  }
  if (!solve_linear_system(matrix, conic)) return nullptr;
  auto const [a, b, c, d, e] = conic;
  double const determinant = a * c - b * b;
  if (a <= 0.0 || determinant <= 0.0) return nullptr;
  double const x = (b * e - c * d) / determinant;
  double const y = (b * d - a * e) / determinant;
  double const level = 1.0 - d * x - e * y;
  QELposition const centre = mean + x * x_axis + y * y_axis;
  std::unique_ptr<curve> made = ellipse_from_conjugates(
      centre, std::sqrt(level / a) * x_axis, std::sqrt(level / (a * determinant)) * (a * y_axis - b * x_axis));
  auto& oval = as<ellipse>(*made);
  if (std::fabs(oval.radius_ratio - 1.0) * oval.major_axis_length() <= 0.1 * QELresabs) oval.radius_ratio = 1.0;
  return made;
}

class general_intersector {
 public:
  general_intersector(surface const& first, surface const& second, QELbox const& region,
                      std::span<exact_curve const> known)
      : region_(region),
        known_(known),
        pair_(first, second, region.diagonal(), tolerance_between(first, second)),
        tracer_(pair_, first.param_range(), second.param_range(), region, store_) {}

  surf_surf_list run(std::span<help_point const> help) {
    intersection_seeds seeds = find_seeds(pair_, region_);
    if (seeds.coincident_at)
      return coincidence_record(dot(seeds.coincident_at->foot[0].normal, seeds.coincident_at->foot[1].normal) > 0.0);

    // The surfaces all but coincide, and it would take minutes to find out just where they part.
    if (seeds.nearly_parallel.size() > max_suspect_cells) sys_error(INTERSECT_NO_CONVERGENCE);
    take_help(help);
    for (int side : {0, 1}) add_singular_points(side);
    for (exact_curve const& found : known_) {
      if (found.tangent) add_junctions(*found.shape);
    }
    for (suspect_cell const& cell : seeds.nearly_parallel) examine(cell.middle, 1.5 * cell.size);
    for (pair_place const& seed : seeds.on_both) {
      if (distinct(seed)) {
        crossings_.push_back(seed);
      } else {
        examine(seed, contact_length * pair_.form(seed).scale);
      }
    }
    std::ranges::stable_partition(crossings_, [&](pair_place const& seed) { return region_ >> seed.point; });
    for (pair_place const& seed : crossings_) trace_from(seed);
    // Tracing may come upon more of them.
    for (std::size_t i = 0; i < store_.terminators.size(); ++i) {
      if (i == max_terminators) sys_error(INTERSECT_NO_CONVERGENCE);
      trace_round_node(store_.terminators[i].at);
    }
    return records();
  }

 private:
  void take_help(std::span<help_point const> help) {
    for (help_point const& point : help) {
      pair_place near;
      for (int side : {0, 1}) {
        QELpar_pos const& uv = side == 0 ? point.uv1 : point.uv2;
        bool const given = uv.u != QELnull && uv.v != QELnull &&
                           same_point(pair_.surf(side).eval_position(uv), point.position, QELresfit);
        near.foot[side].uv = given ? uv : pair_.surf(side).param(point.position);
      }
      near = pair_.feet_of(point.position, near);
      if (point.type == help_terminator) {
        tracer_.add_terminator(near);
      } else {
        crossings_.push_back(near);
      }
    }
  }

  // Apexes, and the points at which a torus meets its axis.
  void add_singular_points(int side) {
    surface const& shape = pair_.surf(side);
    if (!SUR_is_cone(shape) && !SUR_is_torus(shape)) return;
    if (SUR_is_torus(shape) && std::fabs(as<torus>(shape).major_radius) <= QELresabs) return;
    QELinterval const range = shape.natural_range(u_direction);
    for (double u : {range.start_pt(), range.end_pt()}) {
      if (std::fabs(u) >= d3_large_value || !shape.singular_u(u)) continue;
      pair_place at;
      at.point = at.foot[side].point = shape.eval_position({u, 0.0});
      at.foot[side].uv = {u, 0.0};
      surface_foot const foot = pair_.surf(1 - side).find_foot(at.point);
      at.foot[1 - side] = {foot.uv, foot.point, foot.normal, false, {}};
      if (pair_.touching(at)) store_.terminators.push_back({at, make_handle<surf_surf_term>(at.point)});
    }
  }

  // A crossing branch meets an arc of tangency where the surfaces change sides along it.
  void add_junctions(curve const& arc) {
    constexpr int stations = 17;
    constexpr int halvings = 40;
    auto const place_at = [&](double t) { return pair_.feet_of(arc.eval_position(t), {}); };
    auto const bends_up = [&](double t) { return pair_.form(place_at(t)).strong_bend > 0.0; };
    // A whole circle is taken from a place that symmetry does not make special.
    QELinterval const range = arc.param_range() + (arc.periodic() ? 0.1 : 0.0);
    for (double station = 0.0; station < stations; ++station) {
      double low = range.interpolate(station / stations);
      double high = range.interpolate((station + 1.0) / stations);
      bool const starts_up = bends_up(low);
      if (starts_up == bends_up(high)) continue;
      for (int i = 0; i < halvings; ++i) (bends_up(0.5 * (low + high)) == starts_up ? low : high) = 0.5 * (low + high);
      tracer_.add_terminator(place_at(low));
    }
  }

  bool on_known_curve(QELposition const& point, double reach) const {
    return std::ranges::any_of(known_, [&](exact_curve const& found) {
      return same_point(found.shape->eval_position(found.shape->foot_param(point)), point, reach);
    });
  }

  // Whether the surfaces part by more than the tolerance before they can meet again.
  bool distinct(pair_place const& at) const {
    double const sine = at.sine();
    if (sine > distinct_sine) return true;
    return sine > least_sine && sine * sine > 4.0 * std::fabs(pair_.form(at).strong_bend) * pair_.tolerance();
  }

  // ---- Where the normals are parallel

  void examine(pair_place const& start, double reach) {
    std::optional<pair_place> const floor = pair_.valley_floor(start, start.point, null_unitvec, reach);
    if (floor && pair_.touching(*floor) && follow_contact(*floor)) return;

    std::optional<pair_place> turn = pair_.turning_point(floor.value_or(start), reach);
    if (!turn && floor) turn = pair_.turning_point(start, reach);
    if (!turn || std::ranges::any_of(turns_, [&](QELposition const& seen) { return seen == turn->point; })) return;
    turns_.push_back(turn->point);
    gap_form const form = pair_.form(*turn);
    if (!pair_.touching(*turn)) return seed_near_miss(*turn, form);
    turn->tangent = form.weak;
    if (follow_contact(*turn)) return;
    if (tracer_.bring_within_bounds(*turn)) tracer_.add_terminator(*turn);
  }

  // True if the surfaces touch along a curve through the point.
  bool follow_contact(pair_place at) {
    gap_form const form = pair_.form(at);
    // Near where a crossing branch runs into such a curve, the gap is within tolerance over a wide patch.
    if (on_known_curve(at.point, std::cbrt(pair_.tolerance() * form.scale * form.scale) * 4.0)) return true;
    if (tracer_.holds(at, true)) return true;
    // On tiny surfaces the valley beside a plain node stays within tolerance for a while, but it leans ever more.
    bool const parts_nearby =
        std::fabs(form.weak_bend) * node_length * node_length * form.scale * form.scale > 2.0 * pair_.tolerance();
    auto const leans_as_by_node = [&](pair_place const& next) {
      double const lean = std::fabs(form.weak_bend) * distance(next.point, at.point);
      return parts_nearby && lean > 10.0 * least_sine && !(next.crossing() - at.crossing()).is_zero(0.5 * lean);
    };
    auto const goes_on = [&](double sense) {
      pair_place from = at;
      for (int i = 0; i < 2; ++i) {
        QELposition const estimate = from.point + (0.5 * sense * contact_length * form.scale) * from.tangent;
        std::optional<pair_place> const next = pair_.valley_floor(from, estimate, from.tangent);
        if (!next || !pair_.touching(*next) || next->sine() > 100.0 * pair_.tolerance() / form.scale) return false;
        if (!is_tangency(*next) || leans_as_by_node(*next)) return false;
        from = *next;
      }
      return true;
    };
    if ((!goes_on(1.0) && !goes_on(-1.0)) || parts_farther_on(at, form)) return false;
    if (tracer_.bring_within_bounds(at)) tracer_.trace_tangent(at);
    return true;
  }

  // Where the edges of two rounds on one face just touch, the surfaces part so slowly that they are within tolerance of
  // each other over a good length. Yet that is a node, through which two branches run side by side. A contact that is
  // only given a little askew leans alike all along.
  bool parts_farther_on(pair_place const& at, gap_form const& form) const {
    constexpr int steps = 10;
    constexpr double distinct_growth = 4.0;
    if (has_spline()) return false;
    double least = at.sine();
    for (double const sense : {-1.0, 1.0}) {
      pair_place from = at;
      for (int i = 0; i < steps; ++i) {
        QELvector const step = (sense * node_length / steps * form.scale) * from.tangent;
        std::optional<pair_place> const next = pair_.valley_floor(from, from.point + step, from.tangent);
        if (!next) break;
        if (!pair_.touching(*next)) {
          if (next->sine() > distinct_growth * least) return true;
          break;
        }
        least = std::min(least, next->sine());
        from = *next;
      }
    }
    return false;
  }

  // The loop round a summit, or the two bends beside a saddle.
  void seed_near_miss(pair_place const& turn, gap_form const& form) {
    for (auto const& [direction, bend] : {std::pair(form.strong, form.strong_bend), {form.weak, form.weak_bend}}) {
      double const reach = bend == 0.0 ? 0.0 : orvo_sqrt(-2.0 * turn.gap() / bend);
      if (reach == 0.0 || reach > form.scale) continue;
      for (double sense : {-1.0, 1.0}) {
        std::optional<pair_place> const found =
            pair_.nearest_crossing(pair_.feet_of(turn.point + sense * reach * direction, turn));
        if (found) crossings_.push_back(*found);
      }
      return;
    }
  }

  // A lobe may be too small for the search to have seen it. Close to the node a flat one cannot be told from that.
  void trace_round_node(pair_place const& node) {
    if (!is_tangency(node) || on_known_curve(node.point, QELresfit) || tracer_.holds(node, true)) return;
    gap_form const form = pair_.form(node);
    for (int which = 0; which < 2 && form.saddle(); ++which) {
      for (double sense : {-1.0, 1.0}) {
        for (double ring_fraction : {0.05, 0.1, 0.2}) {
          QELvector const ray = (sense * ring_fraction * form.scale) * form.asymptote(which);
          std::optional<pair_place> const found = pair_.nearest_crossing(pair_.feet_of(node.point + ray, node));
          if (found && distinct(*found) && trace_from(*found)) break;
        }
      }
    }
  }

  // False if the place cannot be told from a terminator.
  bool trace_from(pair_place const& near) {
    if (tracer_.holds(near, false)) return true;
    std::optional<pair_place> seed = pair_.nearest_crossing(near);
    if (!seed || seed->sine() <= least_sine || on_known_curve(seed->point, QELresfit) ||
        !tracer_.bring_within_bounds(*seed)) {
      return true;
    }
    if (tracer_.find_terminator(*seed)) return false;
    if (!tracer_.holds(*seed, false)) tracer_.trace_crossing(*seed);
    return true;
  }

  // ---- Records

  bool has_spline() const { return pair_.surf(0).parametric() || pair_.surf(1).parametric(); }

  // On a spline only a tangent branch is worth it: a crossing one is exact as it is, and can be extended.
  surf_surf_list closed_form_record(traced_branch const& branch) const {
    if (has_spline() && !branch.tangent) return nullptr;
    std::unique_ptr<curve> path = fitted_line(branch);
    if (!path) path = fitted_ellipse(branch);
    if (!path || !samples_lie_on(branch, *path)) return nullptr;
    if (CUR_is_ellipse(*path) && !has_spline() &&
        !(ellipse_lies_on(*path, pair_.surf(0), 0.5 * QELresabs) &&
          ellipse_lies_on(*path, pair_.surf(1), 0.5 * QELresabs))) {
      return nullptr;
    }
    double const start = path->foot_param(branch.samples.front().point);
    double end = start;
    for (pair_place const& at : branch.samples) end = path->foot_param(at.point, end);
    if (!branch.loop) path->limit({start, end});
    auto record = std::make_unique<surf_surf_int>(std::move(path), nullptr, branch.terms[0], branch.terms[1]);
    record->start_param = start;
    record->end_param = end;
    relate_record(*record, interpolate(0.41, start, end), branch.tangent, pair_.surf(0), pair_.surf(1));
    return record;
  }

  // Where the surfaces barely cross, a branch may end where it began.
  static bool has_length(traced_branch const& branch) {
    QELposition const& start = branch.samples.front().point;
    return std::ranges::any_of(branch.samples, [&](pair_place const& at) { return !same_point(at.point, start); });
  }

  surf_surf_list records() const {
    surf_surf_list list;
    for (traced_branch const& branch : store_.branches) {
      if (!has_length(branch) || !tracer_.enters_box(branch)) continue;
      surf_surf_list record = closed_form_record(branch);
      if (!record) record = tracer_.make_record(branch);
      for (int side : {0, 1}) {
        if (!pair_.surf(side).parametric()) continue;
        (side == 0 ? record->pcur1 : record->pcur2) = CUR_is_intcurve(*record->cur)
                                                          ? record->cur->pcur(side + 1)
                                                          : std::make_unique<pcurve>(*record->cur, pair_.surf(side));
      }
      append_records(list, std::move(record));
    }
    for (branch_terminator const& node : store_.terminators) {
      pair_place at = node.at;
      if (node.term->use_count() > 1 || !(region_ >> at.point) || !tracer_.bring_within_bounds(at) ||
          on_known_curve(at.point, QELresfit) || tracer_.holds(at, true)) {
        continue;
      }
      auto record = std::make_unique<surf_surf_int>(at.point);
      record->int_type = int_tangent;
      append_records(list, std::move(record));
    }
    return list;
  }

  QELbox region_;
  std::span<exact_curve const> known_;
  offset_pair pair_;
  branch_store store_;
  branch_tracer tracer_;
  std::vector<pair_place> crossings_;
  std::vector<QELposition> turns_;
};

// Where a blend goes on along the next piece of its edge, one surface is defined twice. The two may have only a sliver
// in common, along which a march would follow rounding errors.
std::optional<bool> sense_if_one_surface(surface const& first, surface const& second) {
  if (!SUR_is_spline(first) || !SUR_is_spline(second) || spl_sur_of<exact_spl_sur>(first) ||
      first.type_name() != second.type_name())
    return std::nullopt;
  std::optional<bool> same_sense;
  for (auto const& [shape, other] : {std::pair(&first, &second), std::pair(&second, &first)}) {
    QELpar_box const range = shape->param_range();
    if (!range.u_range().finite() || !range.v_range().finite()) return std::nullopt;
    for (QELpar_pos const& share : {QELpar_pos(0.5, 0.5), QELpar_pos(0.1, 0.2), QELpar_pos(0.8, 0.9)}) {
      QELpar_pos const uv(range.u_range().interpolate(share.u), range.v_range().interpolate(share.v));
      QELposition const point = shape->eval_position(uv);
      surface_foot const foot = other->find_foot(point, NULL_REF, {.beyond_edges = true});
      QELunit_vector const normal = shape->eval_normal(uv);
      if (!same_point(point, foot.point, 0.1 * QELresabs) || !biparallel(normal, foot.normal)) return std::nullopt;
      same_sense = dot(normal, foot.normal) > 0.0;
    }
  }
  return same_sense;
}

}  // namespace

surf_surf_list marched_records(surface const& first, surface const& second, QELbox const& box,
                               std::span<exact_curve const> known, std::span<help_point const> help) {
  QELbox const region = search_region(first, second, box);
  if (region.empty()) return nullptr;
  if (std::optional<bool> const same_sense = sense_if_one_surface(first, second))
    return coincidence_record(*same_sense);
  return general_intersector(first, second, region, known).run(help);
}

}  // namespace qel
