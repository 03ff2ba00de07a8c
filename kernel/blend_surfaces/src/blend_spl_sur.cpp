// The definition of a blend surface, its evaluation and its B-spline. Its ranges are in blend_ranges.cpp. One would fit
// the B-spline once and evaluate that. But other blends rest on this one, and would take over its errors. So sections
// are solved for wherever they are asked for, and remembered for the next time.
#include "kernel/blend_surfaces/blend_spl_sur.hpp"

#include "kernel/base/counted_scope.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/blend_surfaces/section_arc.hpp"
#include "kernel/blend_surfaces/solved_slices.hpp"
#include "kernel/blend_surfaces/spring_int_cur.hpp"
#include "kernel/blend_surfaces/src/slice_table.hpp"
#include "kernel/blend_surfaces/vbl_surf.hpp"
#include "kernel/geometry/counted_search.hpp"
#include "kernel/geometry/surf_int_cur.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/splines/surface_foot.hpp"

namespace qel {

namespace {

constexpr double coarsest_fit = 0.01;          // of the radius
constexpr double fit_for_boxes = 0.05;         // of the radius
constexpr double hermite_error = 1.0 / 384.0;  // of a cubic on an arc, for unit radius and unit angle
constexpr int max_spans_across = 32;
constexpr int max_spans_along = 500;
constexpr int first_spans_along = 4;

// Writes the Bezier points of cubic spans across one section, and then their derivatives in v.
void write_section_rows(section_curve const& section, QELinterval const& across, int spans, double* rows) {
  double* const rates = rows + 3 * (3 * spans + 1);
  double const third = across.length() / (3.0 * spans);
  for (int node = 0; node <= spans; ++node) {
    section_point const at = section.at(across.interpolate(static_cast<double>(node) / spans));
    for (int way = node == 0 ? 0 : -1; way <= (node == spans ? 0 : 1); ++way) {
      for (int axis = 0; axis < 3; ++axis) {
        rows[3 * (3 * node + way) + axis] = at.P[axis] + way * third * at.Su[axis];
        rates[3 * (3 * node + way) + axis] = at.Sv[axis] + way * third * at.Suv[axis];
      }
    }
  }
}

// How far the cubics across a section stray from it.
double error_across(section_curve const& section, QELinterval const& across, int spans) {
  double worst = 0.0;
  double const eighth = across.length() / (8.0 * spans);
  for (int i = 0; i < spans; ++i) {
    section_point const from = section.at(across.interpolate(double(i) / spans));
    section_point const to = section.at(across.interpolate(double(i + 1) / spans));
    section_point const middle = section.at(across.interpolate((i + 0.5) / spans));
    worst = std::max(worst, distance(middle.P, from.P + 0.5 * (to.P - from.P) + eighth * (from.Su - to.Su)));
  }
  return worst;
}

double farthest_apart(double const* a, double const* b, int width) {
  double worst = 0.0;
  for (int i = 0; i < width; i += 3) {
    worst = std::max(worst, QELvector(a[i] - b[i], a[i + 1] - b[i + 1], a[i + 2] - b[i + 2]).len_sq());
  }
  return std::sqrt(worst);
}

std::vector<double> cubic_bezier_knots(QELinterval const& range, int spans) {
  std::vector<double> knots{range.start_pt()};
  for (int node = 0; node <= spans; ++node) {
    knots.insert(knots.end(), 3, range.interpolate(static_cast<double>(node) / spans));
  }
  knots.push_back(range.end_pt());
  return knots;
}

// Whether the ball moves so little for its size that it stays on the same layer of its supports.
bool leads_to(v_bl_contacts const& slice, double v) {
  constexpr double share = 0.5;
  double const size = std::abs(slice.radius[blend_left]) + std::abs(slice.radius[blend_right]);
  return std::abs(v - slice.v) * slice.spine.d[0].len() <= share * size;
}

// Whether the ball has come by another way than along the blend.
bool leaps(v_bl_contacts const& from, v_bl_contacts const& to) {
  constexpr double most_strides = 4.0;
  double const speed = std::max(from.spine.d[0].len(), to.spine.d[0].len());
  double const size = std::abs(from.radius[blend_left]) + std::abs(from.radius[blend_right]);
  return distance(from.centre(), to.centre()) > most_strides * speed * std::abs(to.v - from.v) + size;
}

// A ball that leaps is led there by small steps, and has no place if it leaps again.
template <class Seek>
v_bl_contacts slice_led_to(double v, v_bl_contacts const& from, Seek const& seek) {
  constexpr int small_steps = 4;
  v_bl_contacts slice = seek(v, &from);
  if (!slice.made() || !leaps(from, slice)) return slice;
  v_bl_contacts last = from;
  for (int i = 1; i <= small_steps; ++i) {
    slice = seek(std::lerp(from.v, v, double(i) / small_steps), &last);
    if (slice.made() && leaps(last, slice)) slice.level = -1;
    if (!slice.made()) break;
    last = slice;
  }
  return slice;
}

// The speed along a marched curve jumps where the cubics of its guide meet, though its shape does not.
std::vector<double> jumps_of_speed(curve const& along) {
  if (!CUR_is_intcurve(along)) return {};
  auto const& marched = as<intcurve>(along);
  if (!marched.definition_as<surf_int_cur>()) return {};
  std::vector<double> found = marched.get_int_cur().approximation().discontinuities(2);
  if (marched.reversed()) std::ranges::for_each(found, [](double& t) { t = -t; });
  return found;
}

// One lives while a slice is made. What asks for others then is a blend that rests on them.
class slice_under_way : public counted_scope<slice_under_way> {
  near_feet_only const near_;  // As a ball rests on its supports.
};

}  // namespace

evaluation_memory<blend_spl_sur::remembered_slice, 1024> blend_spl_sur::memory_;
evaluation_memory<blend_spl_sur::failed_search, 64> blend_spl_sur::failures_;

blend_spl_sur::blend_spl_sur(blend_support left, blend_support right, curve const& defining, QELinterval const& v_range,
                             closed_forms v_closure)
    : supports_{std::move(left), std::move(right)} {
  set_def_curve(defining);
  set_u_range({0.0, 1.0});
  if (!v_range.empty()) set_v_range(v_range.start_pt(), v_range.end_pt());
  if (v_closure == OPEN) set_form(v_direction, OPEN);

  // The springs of a periodic spine serve on every turn.
  for (blend_support& side : supports_) {
    bs2_curve_def const* const spring = side.get_bs2_curve();
    if (!spring || !defining.periodic() || spring->range() != defining.param_range()) continue;
    bs2_curve_ptr turning = bs2_curve_copy(spring);
    turning->set_form(PERIODIC);
    side.set_bs2_curve(std::move(turning));
  }
}

void blend_spl_sur::set_def_curve(curve const& defining) {
  defining_ = std::make_shared<BOUNDED_CURVE>(&defining, defining.param_range());
  forget_slices();
}

void blend_spl_sur::set_support(blend_surface_side side, blend_support support) {
  supports_[side] = std::move(support);
  forget_slices();
}

void blend_spl_sur::reset_approximations() {
  approximating_curves_ = false;
  set_sur(nullptr);
  forget_slices();
}

v_bl_contacts const& blend_spl_sur::slice_at(double v, int level, int side) const {
  return remembered_at(v, level, side).slice;
}

v_bl_contacts const* blend_spl_sur::find_slice(double v, int level, int side) const {
  remembered_slice const* const found = find_remembered(v, level, side);
  return found ? &found->slice : nullptr;
}

section_curve const& blend_spl_sur::section_at(double v, int level, int side) const {
  constexpr int highest_level = 2;
  remembered_slice* entry = &remembered_at(v, level, side);
  if (is_nearly_half_turn(entry->slice)) entry = &remembered_at(v, highest_level, side);
  section_curve const* const section = section_of(*entry, side);
  if (!section) sys_error(VRBLN_BAD_SLICE);
  return *section;
}

section_curve const* blend_spl_sur::section_of(remembered_slice& entry, int side) const {
  if (has_plain_arcs()) {
    if (!entry.arc) entry.arc.emplace(entry.slice);
    return &*entry.arc;
  }
  evaluation_key const key{slices_.value(), entry.slice.v, side};
  for (remembered_section const& known : sections_) {
    if (known.slice == key && known.level == entry.slice.level) return known.shape.get();
  }
  remembered_section& made = sections_[oldest_section_++ % sections_.size()];
  made = {key, entry.slice.level, make_section(entry.slice)};
  return made.shape.get();
}

blend_spl_sur::remembered_slice& blend_spl_sur::remembered_at(double v, int level, int side) const {
  remembered_slice* const found = find_remembered(v, level, side);
  if (!found) sys_error(VRBLN_BAD_SLICE);
  return *found;
}

blend_spl_sur::remembered_slice* blend_spl_sur::find_remembered(double v, int level, int side) const {
  evaluation_key const key{slices_.value(), v, side};
  remembered_slice* found = memory_.find(key);
  if (!found || found->slice.level < level) {
    std::optional<v_bl_contacts> const between = interpolated_slice(v, level);
    if (between) reach().made |= v;
    found = between ? &memory_.add(key, {*between, {}}) : solve_remembered(v, level, side);
    if (!found) return nullptr;
  }
  if (recent_.front() != key) {
    auto const place = std::find(recent_.begin(), recent_.end() - 1, key);
    std::rotate(recent_.begin(), place, place + 1);
    recent_.front() = key;
  }
  return found;
}

blend_spl_sur::remembered_slice* blend_spl_sur::solve_remembered(double v, int level, int side) const {
  evaluation_key const key{slices_.value(), v, side};
  remembered_slice const* const known = memory_.find(key);
  std::optional<v_bl_contacts> neighbour = known ? known->slice : nearest_recent(v);
  if (!known && !(neighbour && leads_to(*neighbour, v))) {
    if (std::optional<v_bl_contacts> const signpost = signpost_near(v)) neighbour = signpost;
  }
  remembered_slice fresh;
  fresh.slice.v = v;
  fresh.slice.level = level;
  seek_slice(fresh.slice, side, neighbour ? &*neighbour : nullptr);
  if (!fresh.slice.made()) return nullptr;
  reach().made |= v;
  return &memory_.add(key, std::move(fresh));
}

bool blend_spl_sur::rests_on_blends() const {
  return std::ranges::any_of(supports_, [](blend_support const& side) {
    surface const* const geometry = side.get_surface();
    return geometry && (spl_sur_of<blend_spl_sur>(*geometry) || spl_sur_of<VBL_SURF>(*geometry));
  });
}

std::optional<v_bl_contacts> blend_spl_sur::interpolated_slice(double v, int level) const {
  QELinterval const range = v_range();
  if (level > exact_order() || !range.finite() || !(range.length() > QELresnor)) return std::nullopt;
  bool const known = reach().table && reach().table->range() == range;
  // By itself, a blend on plain faces gives its second derivatives exactly.
  if ((level > 1 || !known) && !slice_under_way::any() && !rests_on_blends()) return std::nullopt;
  if (!known) {
    std::vector<double> joints = discontinuities(v_direction, 3);
    for (double const v : jumps_of_speed(def_curve()))
      joints.push_back(reduce_to_range(range, def_curve().natural_period(), v));
    std::ranges::sort(joints);
    reach().table = std::make_shared<slice_table>(range, joints, exact_order());
  }
  std::shared_ptr<slice_table> const table = reach().table;
  return table->slice_at(v, [this](v_bl_contacts& slice, int side) {
    if (!(v_range() >> slice.v) && (slice.v <= reach().gap_below || slice.v >= reach().gap_above)) return false;
    counted_searches_apart const apart;
    remembered_slice const* solved = nullptr;
    trap_errors([&] { solved = solve_remembered(slice.v, slice.level, side); });
    if (solved) slice = solved->slice;
    return solved != nullptr;
  });
}

// Where no ball fits, the search tries everything, and callers that look for an end come back to the same place.
void blend_spl_sur::seek_slice(v_bl_contacts& slice, int side, v_bl_contacts const* neighbour) const {
  evaluation_key const key{slices_.value(), slice.v, side};
  failed_search const search{neighbour ? neighbour->v : QELnull, among_slices(slice.v)};
  failed_search const* const known = failures_.find(key);
  if (known && known->from == search.from && known->among_slices == search.among_slices) {
    slice.level = -1;
    return;
  }
  if (slice_limit::refuses_points()) {
    slice.level = -1;
    return;
  }
  slice_under_way const this_one;
  // Past the end of the supports, as beside a corner patch, the centres may have no curve left to lie on.
  if (!trap_errors([&] { make_slice(slice, side, neighbour); }).ok()) slice.level = -1;
  if (!slice.made()) failures_.add(key, failed_search(search));
}

blend_spl_sur::known_reach& blend_spl_sur::reach() const {
  if (reach_.of != slices_.value() || reach_.since != count_of_forgettings()) {
    reach_ = {};
    reach_.of = slices_.value();
    reach_.since = count_of_forgettings();
  }
  return reach_;
}

// Never one from farther out, where the ball may have gone over to another place and would lead back to that.
std::optional<v_bl_contacts> blend_spl_sur::nearest_recent(double v) const {
  QELinterval const sure = needs_signposts() ? signposted_range() | v : QELinterval(interval_infinite);
  remembered_slice const* nearest = nullptr;
  for (evaluation_key const& each : recent_) {
    if (each.definition != slices_.value()) continue;
    if (!sure.contains(each.parameter, 0.0)) continue;
    if (nearest && std::abs(each.parameter - v) >= std::abs(nearest->slice.v - v)) continue;
    // Those of the supports may have driven it out.
    if (remembered_slice const* const held = memory_.find(each)) nearest = held;
  }
  return nearest ? std::optional(nearest->slice) : std::nullopt;
}

// Beyond its ends, a support that is a blend on a ring may overlap itself, and any other spline may curl up, so that a
// ball may touch it at two places. So may one between two edges, on either side of them. The one that follows on from
// the middle counts, whatever slices were made lately.
bool blend_spl_sur::needs_signposts() const {
  QELinterval const range = signposted_range();
  if (!range.finite() || !(range.length() > QELresnor)) return false;
  auto const on_spline = [](blend_support const& side) {
    return side.get_surface() && side.get_surface()->parametric();
  };
  return std::ranges::any_of(supports_, on_spline) || std::ranges::all_of(supports_, &blend_support::get_curve);
}

std::optional<v_bl_contacts> blend_spl_sur::signpost_near(double v) const {
  constexpr int most_steps = 32;  // over the range
  constexpr int farthest = 2;     // ranges
  if (!needs_signposts()) return std::nullopt;
  QELinterval const range = signposted_range();
  known_reach& known = reach();
  if (known.signposted != range) {
    known.signposts.clear();
    known.signposted = range;
  }
  auto const seek = [this](double at, v_bl_contacts const* neighbour) {
    v_bl_contacts slice;
    slice.v = at;
    slice.level = 1;
    seek_slice(slice, 0, neighbour);
    return slice;
  };
  // Where one is not found, it is not sought again.
  auto const signpost = [&](int place, double at, v_bl_contacts const* from) -> v_bl_contacts const* {
    auto const [held, added] = known.signposts.try_emplace(place);
    v_bl_contacts& slice = held->second;
    if (added) {
      counted_searches_apart const apart;
      slice = from ? slice_led_to(at, *from, seek) : seek(at, nullptr);
    }
    return slice.made() ? &slice : nullptr;
  };
  v_bl_contacts const* last = signpost(0, range.mid_pt(), nullptr);
  if (!last) return std::nullopt;
  int steps = 1;
  while (steps < most_steps && !leads_to(*last, last->v + range.length() / steps)) steps *= 2;
  double const step = range.length() / steps;
  double const most = farthest * steps;
  int const wanted = static_cast<int>(std::clamp((v - range.mid_pt()) / step, -most, most));
  for (int i = 0; i != wanted;) {
    i += wanted < 0 ? -1 : 1;
    v_bl_contacts const* const next = signpost(i, range.mid_pt() + i * step, last);
    if (!next) break;
    last = next;
  }
  return *last;
}

std::optional<double> blend_spl_sur::recent_slice_through(QELposition const& point, double guess) const {
  for (evaluation_key const& each : recent_) {
    if (each.definition != slices_.value()) continue;
    if (std::abs(each.parameter - guess) > QELresfit * v_range().length()) continue;
    remembered_slice const* const entry = memory_.find(each);
    if (!entry || entry->slice.level < 1 || entry->slice.normal.is_zero()) continue;
    v_bl_contacts const& slice = entry->slice;
    if (std::abs(dot(point - slice.centre(), slice.normal)) <= QELresmch) return slice.v;
  }
  return std::nullopt;
}

v_bl_contacts blend_spl_sur::eval_section(double v, int level, int side) const {
  v_bl_contacts slice = slice_at(v, std::clamp(level, 0, 2), side);
  if (level >= 2) spine().evaluate(v, slice.spine.d, side);
  return slice;
}

QELposition blend_spl_sur::evaluate_exact(QELpar_pos const& uv, int order, QELvector* derivatives, int,
                                          int v_side) const {
  double const covered = v_range().empty() ? uv.v : v_range().clamp(uv.v);
  if (covered != uv.v && !reaches(uv.v, order, v_side)) {
    return continue_along_tangents({uv.u, covered}, uv.v - covered, order, derivatives);
  }
  if (order == 0 && (uv.u == 0.0 || uv.u == 1.0)) {
    return slice_at(uv.v, order, v_side).contact[uv.u == 0.0 ? blend_left : blend_right].P;
  }
  section_point const at = section_at(uv.v, order, v_side).at(uv.u);
  QELvector const all[] = {at.Su, at.Sv, at.Suu, at.Suv, at.Svv};
  std::copy_n(all, derivatives_up_to(order), derivatives);
  return at.P;
}

// Beyond the first place where no ball fits, or its section has no room, there is none. One that was found there would
// have jumped. A search that has gone astray would come back in small steps and look for a ball at each, so the last
// place that has one is found at once.
bool blend_spl_sur::reaches(double v, int order, int side) const {
  constexpr int most_halvings = 16;
  constexpr double near_enough = 1e-4;  // of the range
  if (v <= reach().gap_below || v >= reach().gap_above) return false;
  // The spine itself may not be found there.
  auto const has_section = [&](double at) {
    bool has = false;
    trap_errors([&] {
      remembered_slice* const found = find_remembered(at, order, side);
      has = found && section_of(*found, side);
    });
    return has;
  };
  if (has_section(v)) return true;
  auto const close = [this, below = v < v_range().start_pt()](double at) {
    (below ? reach().gap_below : reach().gap_above) = at;
  };
  close(v);
  double last = (v_range() | reach().made).clamp(v), gap = v;
  for (int i = 0; i < most_halvings && std::abs(gap - last) > near_enough * v_range().length(); ++i) {
    double const middle = 0.5 * (last + gap);
    (has_section(middle) ? last : gap) = middle;
    close(gap);
  }
  close(std::nextafter(last, gap));
  return false;
}

// For a place beyond an end of the range where no ball fits.
QELposition blend_spl_sur::continue_along_tangents(QELpar_pos const& end, double distance, int order,
                                                   QELvector* derivatives) const {
  section_point const at = section_at(end.v, 2).at(end.u);
  QELvector const all[] = {at.Su + distance * at.Suv, at.Sv, at.Suu, at.Suv, QELvector()};
  std::copy_n(all, derivatives_up_to(order), derivatives);
  return at.P + distance * at.Sv;
}

std::unique_ptr<bs3_surf_def> blend_spl_sur::make_approximation(double& achieved) const {
  return fit_within(coarsest_fit, achieved);
}

// A finer fit would do as well, but then boxes would depend on what was asked for before.
bs3_surf_def const& blend_spl_sur::rough_approximation(double& achieved) const {
  if (!rough_.shape || rough_.slices != slices_.value() || rough_.range != range()) {
    counted_searches_apart const apart;
    rough_.shape = fit_within(fit_for_boxes, rough_.achieved);
    rough_.slices = slices_.value();
    rough_.range = range();
  }
  achieved = rough_.achieved;
  return *rough_.shape;
}

// Every section has the same spans, so the fit is that of one curve in v, and costs one slice for each sample.
std::unique_ptr<bs3_surf_def> blend_spl_sur::fit_within(double share_of_radius, double& achieved) const {
  if (v_range().empty() || !v_range().finite()) sys_error(BLEND_SURFACE_UNDEFINED);
  bspline_fit_request request;
  for (int i = 0; i <= first_spans_along; ++i) {
    request.seeds.push_back(v_range().interpolate(static_cast<double>(i) / first_spans_along));
  }
  double radius = 0.0;
  for (double const v : request.seeds) radius = std::max(radius, std::abs(slice_at(v, 0).radius[blend_left]));
  double const allowed = share_of_radius * radius;
  double const share = 0.5 * (share_of_radius > coarsest_fit ? allowed : std::min(QELresfit, allowed));
  double const angle = widest_angle(request.seeds) * u_range().length();
  double const span_angle = std::pow(0.5 * share / (hermite_error * radius), 0.25);
  int spans = std::clamp(static_cast<int>(std::ceil(angle / span_angle)), 1, max_spans_across);
  double astray = 0.0;
  if (!section_at(request.seeds.front(), 0).circular()) {
    auto const worst_error = [&] {
      double worst = 0.0;
      for (double const v : request.seeds) worst = std::max(worst, error_across(section_at(v, 0), u_range(), spans));
      return worst;
    };
    while ((astray = 2.0 * worst_error()) > share && spans < max_spans_across) spans = 2 * spans;
  }

  double widest = 0.0;
  request.width = 3 * (3 * spans + 1);
  request.sample = [&](double v, int side, double* rows) {
    section_curve const& section = section_at(v, 1, side);
    widest = std::max(widest, section.angle());
    write_section_rows(section, u_range(), spans, rows);
  };
  request.distance = [&](double const* a, double const* b) { return farthest_apart(a, b, request.width); };
  request.breaks = discontinuities(v_direction, 1);
  request.tolerance = share;
  request.max_spans = max_spans_along;
  auto fitted = std::make_unique<bs3_surf_def>(spline_v, fit_bspline(request, &achieved), 3,
                                               cubic_bezier_knots(u_range(), spans), false);
  achieved =
      std::max(achieved, share) + astray + hermite_error * radius * std::pow(widest * u_range().length() / spans, 4);
  fitted->set_form(spline_v, v_closure());
  return fitted;
}

std::vector<double> blend_spl_sur::discontinuities(int direction, int order) const {
  if (direction == u_direction) return {};
  std::vector<double> found = def_curve().discontinuities(order);
  // Where the curvature of a support jumps, the ball turns at another speed, though the surface stays smooth.
  std::ranges::copy(jumps_of_bend(def_curve()), std::back_inserter(found));
  for (double& v : found) v = reduce_to_range(v_range(), def_curve().natural_period(), v);
  std::erase_if(found, [&](double v) { return !v_range().contains(v, -QELresnor); });
  std::ranges::sort(found);
  return found;
}

std::unique_ptr<curve> blend_spl_sur::param_line(surface const& owner, int running_direction,
                                                 double other_value) const {
  if (running_direction == u_direction || (other_value != 0.0 && other_value != 1.0)) {
    return spl_sur::param_line(owner, running_direction, other_value);
  }
  blend_surface_side const side = other_value == 0.0 ? blend_left : blend_right;
  if (supports_[side].type() == blend_support_point) return nullptr;
  return std::make_unique<intcurve>(intcurve(new spring_int_cur(owner, side)));
}

void blend_spl_sur::transform(QELtransf const& transf) {
  spl_sur::transform(transf);
  for (blend_support& side : supports_) side.transform(transf);
  set_def_curve(*def_curve().make_copy() *= transf);
}

std::size_t blend_spl_sur::blend_size() const {
  return common_size() + def_curve().size() + left_support().size() + right_support().size();
}

void blend_spl_sur::save_blend() const {
  save_common();
  for (blend_support const& side : supports_) side.save();
  save_curve(&def_curve());
  write_interval(legal_range_);
}

void blend_spl_sur::restore_blend() {
  restore_common();
  for (blend_support& side : supports_) side = blend_support::restore();
  std::unique_ptr<curve> const defining = restore_curve();
  if (!defining) restore_failed("a blend surface has no defining curve");
  set_def_curve(*defining);
  legal_range_ = read_interval();
  approximated_ = !v_range().empty();
}

void blend_spl_sur::debug(char const* leader, FILE* file) const {
  spl_sur::debug(leader, file);
  for (blend_surface_side const side : both_blend_sides) {
    orvo_fprintf(file, "\n%s%s support ", leader, side == blend_left ? "left" : "right");
    supports_[side].debug(leader, file);
  }
  orvo_fprintf(file, "\n%sdefining curve ", leader);
  def_curve().debug(leader, file);
}

}  // namespace qel
