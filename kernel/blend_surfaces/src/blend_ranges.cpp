// Settling and extending the ranges of a blend surface, by walking along its sections.
#include "kernel/base/errors.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/blend_surfaces/blend_spl_sur.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"

namespace qel {

namespace {

constexpr int least_steps = 8;
constexpr int max_steps = 4000;
constexpr double shortest_step = 1e-5;  // of the walk
constexpr double shortest_to_last_ball = 1e-2;
constexpr double greatest_turn = 0.4;  // of a section in one step, as a chord of unit vectors
constexpr double least_turn_share = 0.1;
constexpr int fold_halvings = 12;
constexpr double fold_slack = 1e-6;           // how fast a point may run backwards, for the speed of the spine
constexpr double widest_tube = 1.9 * QEL_PI;  // a widened section stays open
constexpr double least_half_angle = 1e-3;     // of a section whose ends do not tell all
constexpr int widening_halvings = 4;
constexpr double astray_by_sizes = 4.0;
constexpr double first_growth = 0.1;  // of the defining curve, at each end

// How fast a point of a section advances, for the speed of the spine.
double pace_at(v_bl_contacts const& slice, section_curve const& section, double u) {
  return dot(section.at(u).Sv, slice.normal) / std::max(slice.spine.d[0].len(), QELresmch);
}

// Round a circular section the pace is a sine wave, whose trough may lie between the points that are sampled.
double slowest_pace(v_bl_contacts const& slice, section_curve const& section) {
  double const first = pace_at(slice, section, 0.0), middle = pace_at(slice, section, 0.5),
               last = pace_at(slice, section, 1.0);
  if (!std::isfinite(first + middle + last)) return -1.0;
  double const half = 0.5 * section.angle(), sampled = std::min({first, middle, last});
  if (!section.circular()) {
    return std::min({sampled, pace_at(slice, section, 0.25), pace_at(slice, section, 0.75)});
  }
  if (half < least_half_angle) return sampled;
  double const odd = 0.5 * (last - first) / std::sin(half);
  double const even = (middle - 0.5 * (first + last)) / (1.0 - std::cos(half));
  return std::abs(std::atan2(-odd, -even)) < half ? middle - even - std::hypot(odd, even) : sampled;
}

// How fast the contact moves along a curve, for the speed of the centre.
double pace_on_curve(v_bl_contacts const& slice, blend_surface_side side) {
  return dot(slice.contact[side].d[0], slice.cvec[side].T()) / std::max(slice.spine.d[0].len(), QELresmch);
}

bool runs_backwards(v_bl_contacts const& slice, section_curve const& section, double u) {
  return !(pace_at(slice, section, u) >= -fold_slack);
}

bool whole_turn(curve const& defining, QELinterval const& range) {
  return defining.closed() && range.length() >= defining.param_range().length() - QELresnor;
}

// The spine's own copy of a spline support, which has grown with it. Null if it has none.
surface const* grown_with(curve const& spine, surface const& support) {
  if (!CUR_is_intcurve(spine)) return nullptr;
  QELpar_pos const middle = support.param_range().mid();
  for (int side = 0; side < int_cur::side_count; ++side) {
    surface const* const own = as<intcurve>(spine).get_int_cur().surf(side);
    if (own && own->type_name() == support.type_name() && own->eval_position(middle) == support.eval_position(middle)) {
      return own;
    }
  }
  return nullptr;
}

// The centre's distance from it, for the size of the section.
double sizes_off_defining_curve(v_bl_contacts const& slice) {
  double const size = std::max(std::abs(slice.radius[blend_left]), std::abs(slice.radius[blend_right]));
  return distance(slice.reference, slice.centre()) / std::max(size, QELresabs);
}

// However near two slices on either side of a leap are, the contact does not get from one to the other at its own
// speed.
template <class Slices>
bool contact_leaps(Slices const& slice_at, double from, double to) {
  constexpr int halvings = 12;
  constexpr double smooth = 0.05, torn = 2.0;  // Of the way that the contact goes at its greater speed.
  auto const miss = [&](double a, double b) {
    v_bl_contacts const* found = slice_at(a);
    if (!found) return 0.0;
    pt_derivs const first[] = {found->contact[blend_left], found->contact[blend_right]};
    if (found = slice_at(b); !found) return 0.0;
    double worst = 0.0;
    for (blend_surface_side const side : both_blend_sides) {
      auto const &before = first[side], &after = found->contact[side];
      QELvector const led = (0.5 * (b - a)) * (before.d[0] + after.d[0]);
      double const reach = std::fabs(b - a) * std::max(before.d[0].len(), after.d[0].len()) + QELresabs;
      worst = std::max(worst, (after.P - before.P - led).len() / reach);
    }
    return worst;
  };
  double most = miss(from, to);
  for (int i = 0; i < halvings && most > smooth; ++i) {
    double const middle = 0.5 * (from + to), early = miss(from, middle), late = miss(middle, to);
    (early > late ? to : from) = middle;
    most = std::max(early, late);
  }
  return most > torn;
}

// Cuts a walk short where the contact comes to a stop on its curve. Running back, it would lead the spring over itself.
template <class Slices>
void stop_where_contact_turns(std::vector<double>& stations, blend_surface_side side, Slices const& slice_at) {
  auto const pace = [&](double v) {
    v_bl_contacts const* const slice = slice_at(v);
    return slice ? pace_on_curve(*slice, side) : 0.0;
  };
  double const sense = pace(stations.front()) < 0.0 ? -1.0 : 1.0;
  auto const turned = std::ranges::find_if(stations, [&](double v) { return sense * pace(v) < -fold_slack; });
  if (turned == stations.begin() || turned == stations.end()) return;
  double sound = turned[-1], back = *turned;
  for (int i = 0; i < fold_halvings; ++i) {
    double const middle = 0.5 * (sound + back);
    (sense * pace(middle) < 0.0 ? back : sound) = middle;
  }
  *turned = sound;
  stations.erase(turned + 1, stations.end());
}

// Cuts a walk short where the support folds over, as a corner patch may beyond its sides. Towards the fold its
// parameters race, and beyond it there is no place for the contact.
template <class Slices>
void stop_where_support_folds(std::vector<double>& stations, double usual, blend_surface_side side,
                              Slices const& slice_at) {
  constexpr double least_share = 0.05;
  auto const spread = [&](double v) {
    v_bl_contacts const* const slice = slice_at(v);
    return slice ? triple_product(slice->svec[side].Pu(), slice->svec[side].Pv(),
                                  normalise(slice->centre() - slice->contact[side].P))
                 : 0.0;
  };
  double const least = least_share * spread(usual);
  auto const folds = [&](double v) { return least < 0.0 ? spread(v) > least : spread(v) < least; };
  auto const beyond = std::ranges::find_if(stations, folds);
  if (beyond == stations.begin()) return stations.resize(1);
  if (beyond == stations.end()) return;
  double sound = beyond[-1], folded = *beyond;
  for (int i = 0; i < fold_halvings; ++i) {
    double const middle = 0.5 * (sound + folded);
    (folds(middle) ? folded : sound) = middle;
  }
  *beyond = sound;
  stations.erase(beyond + 1, stations.end());
}

// Infinite ends ask for nothing.
QELinterval grown_towards(QELinterval range, QELinterval const& wanted) {
  if (wanted.empty()) return range;
  if (wanted.bounded_below()) range |= std::min(wanted.start_pt(), range.start_pt());
  if (wanted.bounded_above()) range |= std::max(wanted.end_pt(), range.end_pt());
  return range;
}

QELinterval range_within(curve const& path, turned_box const& region, double margin) {
  std::unique_ptr<curve> const upright = path.make_copy();
  *upright *= region.upright();
  return upright->param_range(enlarge_box(region.extent(), margin));
}

}  // namespace

// What the walk keeps of a slice.
struct blend_spl_sur::station {
  double turn_to(station const& other) const {
    double turn = 0.0;
    for (int i = 0; i < 3; ++i) turn = std::max(turn, (directions[i] - other.directions[i]).len());
    return turn;
  }

  // A section that nearly stands still is close to a fold, which a long step could pass over.
  double allowed_turn_to(station const& other) const {
    return greatest_turn * std::clamp(2.0 * std::min(pace, other.pace), least_turn_share, 1.0);
  }

  bool meets(turned_box const& region) const {
    QELbox box;
    for (QELposition const& point : across) box |= point * region.upright();
    return made && (box && region.extent());
  }

  // Whether the centre has gone farther than it moves, as when a ball no longer fits and touches somewhere else.
  bool torn_from(station const& other) const {
    constexpr double slack = 3.0;
    double const reach = slack * std::abs(v - other.v) * std::max(velocity.len(), other.velocity.len());
    return (centre - other.centre).len_sq() > reach * reach + QELresabs * QELresabs;
  }

  // Whether a size has run out on the way from there, so that the section is turned inside out.
  bool outlives(station const& other) const {
    return radius[blend_left] * other.radius[blend_left] < 0.0 || radius[blend_right] * other.radius[blend_right] < 0.0;
  }

  QELvector directions[3];
  QELposition across[3];
  double pace = -1.0;
  double spring_pace = -1.0;
  bool made = false;
  double v = 0.0;
  QELposition centre;
  QELvector velocity;
  double radius[2] = {0.0, 0.0};
};

blend_spl_sur::station blend_spl_sur::station_at(double v) const {
  constexpr int level = 1;
  remembered_slice* const found = find_remembered(v, level, 0);
  if (!found || !section_of(*found, 0)) return {};
  section_curve const& section = section_at(v, level);
  v_bl_contacts const& slice = slice_at(v, level);
  if (!keeps_contact(slice)) return {};
  return {{slice.normal, normalise(slice.left_pt() - slice.centre()), normalise(slice.right_pt() - slice.centre())},
          {slice.left_pt(), section.at(0.5).P, slice.right_pt()},
          slowest_pace(slice, section),
          spring_pace(slice, section),
          true,
          v,
          slice.centre(),
          slice.spine.d[0],
          {slice.radius[blend_left], slice.radius[blend_right]}};
}

// Of the slower of the two. Where the ball turns about a point, that stands still.
double blend_spl_sur::spring_pace(v_bl_contacts const& slice, section_curve const& section) const {
  double slower = d3_large_value;
  for (blend_surface_side const side : both_blend_sides) {
    if (support(side).type() != blend_support_point)
      slower = std::min(slower, pace_at(slice, section, side == blend_left ? 0.0 : 1.0));
  }
  return slower;
}

void blend_spl_sur::set_v_range(double from, double to) {
  QELinterval const range(from, to);
  spl_sur::set_v_range(range);
  set_form(v_direction, whole_turn(def_curve(), range) ? def_curve().natural_form() : OPEN);
}

void blend_spl_sur::move_seam(double v) {
  if (v_closure() == PERIODIC) settle_range({v, v + period(v_direction)});
}

void blend_spl_sur::update_legal_range(double v, blend_end end) {
  legal_range_ = end == at_start ? QELinterval(interval_finite, v, legal_range_.end_pt())
                                 : QELinterval(interval_finite, legal_range_.start_pt(), v);
}

bool blend_spl_sur::find_stationary_pt(double v, bool upwards) {
  constexpr int samples = 64;
  double const turn = def_curve().param_period();
  QELinterval const along = turn > 0.0 ? QELinterval(v - turn, v + turn) : spine_range();
  if (!along.finite()) return false;
  double const target = upwards ? along.end_pt() : along.start_pt();
  double nearest = target;
  bool found = false;
  for (blend_surface_side const side : both_blend_sides) {
    if (support(side).type() != blend_support_curve) continue;
    auto const pace = [&](double at) {
      v_bl_contacts const* const slice = find_slice(at, 1, 0);
      return slice ? pace_on_curve(*slice, side) : 0.0;  // The ball finds no place there.
    };
    double from = v;
    double const sign = pace(v) < 0.0 ? -1.0 : 1.0;
    for (int i = 1; i <= samples; ++i) {
      double to = v + (target - v) * i / samples;
      if (std::abs(to - v) > std::abs(nearest - v)) break;
      if (sign * pace(to) > QELresnor) {
        from = to;
        continue;
      }
      while (std::abs(to - from) > QELresmch * std::max(1.0, std::abs(to))) {
        double const middle = 0.5 * (from + to);
        if (middle == from || middle == to) break;
        (sign * pace(middle) > QELresnor ? from : to) = middle;
      }
      nearest = from;
      found = true;
      break;
    }
  }
  if (found) update_legal_range(nearest, upwards ? at_end : at_start);
  return found;
}

double blend_spl_sur::reachable(double from, double to) const {
  double const turn = def_curve().param_period();
  QELinterval const along = turn > 0.0 ? QELinterval(from - turn, from + turn) : spine_range();
  return ((along & legal_range_) | from).clamp(to);
}

bool blend_spl_sur::folds_at(station const& section) const {
  if (section.pace >= -fold_slack) return false;
  bool const is_between_springs = section.spring_pace > fold_slack;
  met_crease_ = met_crease_ || is_between_springs;
  return !(may_crease_ && is_between_springs);
}

bool blend_spl_sur::folded(double v) const { return folds_at(station_at(v)); }

double blend_spl_sur::slowest_pace_at(double v) const { return station_at(v).pace; }

// The parameters stepped on, from the first to the last that could be reached.
std::vector<double> blend_spl_sur::walk(double from, double to, opt_ref<turned_box const> region,
                                        bool stop_at_folds) const {
  std::vector<double> stations{from};
  station here = station_at(from);
  to = reachable(from, to);
  if (std::abs(to) >= 0.5 * d3_large_value) {
    if (!region || !region->extent().finite()) return stations;
    to = (range_within(def_curve(), *region, 2.0 * slice_at(from, 0).radius[blend_left]) | from).clamp(to);
  }
  double const longest = (to - from) / least_steps;
  double step = longest;
  for (int count = 0; count < max_steps && stations.back() != to; ++count) {
    double const v = std::abs(to - stations.back()) <= 1.01 * std::abs(step) ? to : stations.back() + step;
    station const next = station_at(v);
    bool const torn = !next.made || next.torn_from(here);
    double const turn = torn ? 2.0 : here.turn_to(next);
    double const allowed = stop_at_folds ? here.allowed_turn_to(next) : greatest_turn;
    // Each search for a ball that does not fit is long, and an extension may as well fall a little short.
    double const shortest = torn && approximated_ && stop_at_folds ? shortest_to_last_ball : shortest_step;
    if (turn > allowed && std::abs(step) > shortest * std::abs(to - from)) {
      step *= 0.5;
      continue;
    }
    if (torn) {
      // At the very last ball, noise decides whether there is one.
      double const clear = stations.back() - shortest * (to - from);
      if (stations.size() > 1 && std::abs(clear - from) > std::abs(stations.end()[-2] - from)) stations.back() = clear;
      break;
    }
    auto const turned_over = [&](station const& there) { return folds_at(there) || there.outlives(here); };
    if (stop_at_folds && turned_over(next)) {
      double sound = stations.back();
      double bad = v;
      for (int i = 0; i < fold_halvings; ++i) {
        double const middle = 0.5 * (sound + bad);
        (turned_over(station_at(middle)) ? bad : sound) = middle;
      }
      stations.push_back(sound);
      break;
    }
    stations.push_back(v);
    if (region && here.meets(*region) && !next.meets(*region)) break;
    if (turn < 0.4 * allowed && std::abs(step) < std::abs(longest)) step *= 2.0;
    here = next;
  }
  return stations;
}

bool blend_spl_sur::settle_range(QELinterval const& walked) {
  approximated_ = walked.length() > QELresnor;
  if (!approximated_) {
    set_form(v_direction, OPEN);
    spl_sur::set_v_range(QELinterval());
    return false;
  }
  set_v_range(walked.start_pt(), walked.end_pt());
  if (v_closure() == PERIODIC && spine_range() != walked) {
    set_sur(nullptr);
    set_def_curve(*def_curve().subset(walked));
  }
  cover_with_springs();
  return true;
}

// From where a ball just fills its support, that is equally near on two sides, and the contact may go on along either.
// It takes the way of a ball that is smaller by next to nothing, and so a little nearer to the other support. Returns
// the path of that ball's centre, or null if there is no such fork.
std::unique_ptr<curve> blend_spl_sur::path_past_fork(blend_surface_side side, double v, QELpar_pos const& foot) const {
  constexpr double smaller_by = 0.1;    // of the resolution
  constexpr double least_parted = 1e4;  // of that. Elsewhere the contact moves about as little as the centre.
  surface const& on = *supports_[side].get_surface();
  v_bl_contacts const& slice = slice_at(v, 0);
  QELposition const rest = slice.contact[side == blend_left ? blend_right : blend_left].P;
  QELvector const shift = smaller_by * QELresabs * normalise(rest - slice.centre());
  QELposition const parted = on.eval_position(on.param(slice.centre() + shift, foot));
  if (distance(on.eval_position(foot), parted) <= least_parted * shift.len()) return nullptr;
  std::unique_ptr<curve> path = spine().make_copy();
  *path *= translate_transf(shift);
  return path;
}

std::unique_ptr<bs2_curve_def> blend_spl_sur::fit_spring(blend_surface_side side) const {
  // Seen from a distant spine, a foot on what the support was extended by may lead on to others. What is known of the
  // spring stays as it is, unless it ends where the range begins.
  bs2_curve_def const* const known = supports_[side].get_bs2_curve();
  QELinterval const kept = known ? known->range() & v_range() : QELinterval();
  if (!kept.empty() && kept.length() > 2.0 * spline_knot_tolerance) {
    auto const lead_on = [&](double from, double to) -> bs2_curve_ptr {
      if (std::abs(to - from) <= 2.0 * spline_knot_tolerance) return nullptr;
      QELpar_pos const last = known->position(from);
      std::unique_ptr<curve> path = path_past_fork(side, from, last);
      if (path) {
        past_fork_ = true;
      } else {
        path = spine().make_copy();
      }
      if (to < from) path->negate();
      QELinterval const stretch = to < from ? QELinterval(-from, -to) : QELinterval(from, to);
      bs2_curve_ptr spring = construct_bs2_curve(*path, stretch, *supports_[side].get_surface(), 0.0, last);
      if (to < from) bs2_curve_reverse(spring.get());
      return spring;
    };
    return bs2_curve_join(bs2_curve_join(lead_on(kept.start_pt(), v_range().start_pt()), bs2_curve_subset(known, kept)),
                          lead_on(kept.end_pt(), v_range().end_pt()));
  }
  QELpar_pos const start = slice_at(v_range().start_pt(), 0).svec[side].uv();
  return construct_bs2_curve(spine(), v_range(), *supports_[side].get_surface(), 0.0, start);
}

// An analytic support does as well without a parameter curve.
void blend_spl_sur::cover_with_springs() {
  for (blend_surface_side const side : both_blend_sides) {
    surface const* const geometry = supports_[side].get_surface();
    bs2_curve_def const* const spring = supports_[side].get_bs2_curve();
    if (!geometry || (spring && spring->range() >> v_range())) continue;
    bs2_curve_ptr covering;
    if (spring && spring->periodic()) {
      covering = std::make_unique<bs2_curve_def>(spring->subset(v_range()));
      if (v_closure() == PERIODIC) covering->set_form(PERIODIC);
    } else if (geometry->parametric()) {
      covering = fit_spring(side);
    }
    supports_[side].set_bs2_curve(std::move(covering));
  }
}

bool blend_spl_sur::make_approximating_surface(opt_ref<QELinterval const> range, opt_ref<double const> start,
                                               opt_ref<turned_box const> region) {
  QELinterval const within = range.value_or(QELinterval(interval_infinite));
  double const turn = def_curve().param_period();
  QELinterval const known = within.finite() ? within : spine_range();
  double seed = start.value_or(turn > 0.0 ? known.start_pt() : known.mid_pt());
  if (!known.finite() && region) seed = range_within(def_curve(), *region, 0.0).clamp(seed);
  if (within.empty() || !legal_v_param(seed) || folded(seed)) return settle_range({});

  double const high = walk(seed, within.end_pt(), region, true).back();
  double const lowest = turn > 0.0 ? std::max(within.start_pt(), high - turn) : within.start_pt();
  return settle_range({lowest < seed - QELresnor ? walk(seed, lowest, region, true).back() : seed, high});
}

bool blend_spl_sur::extend_approx_sf_v(double from, double to, opt_ref<turned_box const> region) {
  QELinterval walked = approximated_ ? v_range() : QELinterval();
  if (std::abs(from) >= 0.5 * d3_large_value) std::swap(from, to);
  if (double const turn = def_curve().param_period(); turn > 0.0 && !walked.empty()) {
    to = QELinterval(walked.end_pt() - turn, walked.start_pt() + turn).clamp(to);
  }
  if (!folded(from)) walked |= QELinterval(from, walk(from, to, region, true).back());
  return settle_range(walked);
}

double blend_spl_sur::widest_angle(std::vector<double> const& stations) const {
  double widest = 0.0;
  for (double const v : stations) widest = std::max(widest, section_at(v, 0).angle());
  return widest;
}

void blend_spl_sur::extend_across(QELinterval const& wanted) {
  QELinterval const target = grown_towards(u_range(), wanted);
  double const held[] = {u_range().start_pt(), u_range().end_pt()};
  double ends[] = {may_extend_[blend_left] ? target.start_pt() : held[0],
                   may_extend_[blend_right] ? target.end_pt() : held[1]};
  if (u_range() >> QELinterval(ends[0], ends[1])) return;

  for (double const v : walk(v_range().start_pt(), v_range().end_pt(), NULL_REF, false)) {
    section_curve const& section = section_at(v, 1);
    v_bl_contacts const& slice = slice_at(v, 1);
    double const reach = 0.5 * widest_tube / std::max(section.angle(), QELresnor);
    for (blend_surface_side const side : both_blend_sides) {
      double& end = ends[side] = (QELinterval(0.5 - reach, 0.5 + reach) | held[side]).clamp(ends[side]);
      for (int i = 0; end != held[side] && runs_backwards(slice, section, end); ++i) {
        end = i < widening_halvings ? 0.5 * (end + held[side]) : held[side];
      }
    }
  }
  set_u_range({ends[0], ends[1]});
}

void blend_spl_sur::extend_defining_curve(QELinterval const& wanted) {
  if (def_curve().periodic() || spine_range() >> wanted) return;
  std::unique_ptr<curve> const longer = def_curve().make_copy();
  // On what is nearly a ring, the end that grows first must not take up the whole gap.
  QELinterval const held = spine_range();
  if (wanted.start_pt() < held.start_pt() && wanted.end_pt() > held.end_pt()) {
    extend_curve(*longer, (wanted & enlarge_interval(held, first_growth * held.length())) | held);
  }
  extend_curve(*longer, wanted | held);
  set_def_curve(*longer);
  for (blend_support& side : supports_) {
    surface const* const geometry = side.get_surface();
    surface const* const grown = geometry && geometry->parametric() ? grown_with(*longer, *geometry) : nullptr;
    if (!grown) continue;
    std::unique_ptr<surface> const oriented = grown->copy_surf();
    if (oriented->left_handed_uv() != geometry->left_handed_uv()) oriented->negate();
    side = blend_support(*oriented, side.get_bs2_curve());
  }
}

void blend_spl_sur::end_in_point(QELposition const& tip) {
  constexpr double nearly = 0.01;  // of the range
  if (!past_fork_ || v_range().empty() || !v_range().finite() || v_closure() != OPEN) return;
  double const v = past_defining_curve(tip, def_curve().foot_param(tip));
  if (v_range().contains(v, -QELresnor) || !v_range().contains(v, nearly * v_range().length())) return;
  v_bl_contacts const* const slice = find_slice(v, 0);
  if (slice && same_point(slice->left_pt(), tip) && same_point(slice->right_pt(), tip)) settle_range(v_range() | v);
}

double blend_spl_sur::past_defining_curve(QELposition const& point, double v) const {
  constexpr int corrections = 3;
  if (!past_fork_ || spine_range().contains(v, -QELresnor)) return v;
  for (int i = 0; i < corrections; ++i) {
    v_bl_contacts const* const slice = find_slice(v, 1);
    if (!slice) break;
    v += dot(point - slice->centre(), slice->spine.d[0]) / slice->spine.d[0].len_sq();
  }
  return v;
}

bool blend_spl_sur::leaps_within(QELinterval const& v_range) const {
  constexpr int spans = 8;
  auto const slice_here = [this](double v) { return find_slice(v, 1); };
  for (int i = 0; i < spans; ++i) {
    if (contact_leaps(slice_here, v_range.interpolate(double(i) / spans), v_range.interpolate((i + 1.0) / spans)))
      return true;
  }
  return false;
}

void blend_spl_sur::extend(QELpar_box const& wanted) {
  if (v_range().empty() || !v_range().finite()) return;
  QELinterval const held = v_range();
  QELinterval const target = (grown_towards(held, wanted.v_range()) & legal_range_) | held;
  if (v_closure() == OPEN && !(held >> target)) {
    extend_defining_curve(target);
    // Ends that would pass each other round a ring meet in the middle of the gap.
    double const turn = def_curve().param_period();
    double const overlap = turn > 0.0 ? std::max(target.length() - turn, 0.0) : 0.0;
    double const kept = 1.0 - overlap / (target.length() - held.length());
    double const highest = interpolate(kept, held.end_pt(), target.end_pt());
    double const lowest = interpolate(kept, held.start_pt(), target.start_pt());
    // Where the ball has left its defining curve, only the way that led there would lead to a slice again.
    auto const reached = [&](double from, double to) {
      std::vector<double> stations = walk(from, to, NULL_REF, !may_fold_);
      v_bl_contacts const* const start = find_slice(from, 0);
      double const farthest = astray_by_sizes * (1.0 + (start ? sizes_off_defining_curve(*start) : 0.0));
      auto const strays = [&](double v) {
        v_bl_contacts const* const slice = find_slice(v, 0);
        return !slice || sizes_off_defining_curve(*slice) > farthest;
      };
      for (blend_surface_side const side : both_blend_sides) {
        surface const* const on = support(side).get_surface();
        if (on && on->parametric())
          stop_where_support_folds(stations, held.mid_pt(), side, [&](double v) { return find_slice(v, 1); });
      }
      for (std::size_t i = 1; i < stations.size(); ++i) {
        if (contact_leaps([&](double v) { return find_slice(v, 1); }, stations[i - 1], stations[i])) stations.resize(i);
      }
      while (stations.size() > 1 && strays(stations.back())) stations.pop_back();
      for (blend_surface_side const side : both_blend_sides) {
        // Where balls are searched for, there is no telling the last before the turn from those after it.
        if (has_plain_arcs() && support(side).type() == blend_support_curve)
          stop_where_contact_turns(stations, side, [&](double v) { return find_slice(v, 1); });
      }
      return stations.back();
    };
    double start = reached(held.start_pt(), lowest), end = reached(held.end_pt(), highest);
    // Far from the edge the foot on a corner patch may leap, so that there is no spring. Not all of the way is needed.
    constexpr int most_halvings = 6;
    int halvings = 0;
    while (!trap_errors([&] { settle_range({start, end}); }).ok()) {
      if (++halvings > most_halvings) {
        settle_range(held);
        break;
      }
      start = 0.5 * (start + held.start_pt());
      end = 0.5 * (end + held.end_pt());
    }
  }
  extend_across(wanted.u_range());
}

}  // namespace qel
