/*
 * Works out the stretches of a common projection curve over which a spring lies within its face.
 * Crossings come as a list; add_dummy_ffis closes an open list at the ends of the spring's range,
 * and project_ff_ints carries the crossings onto the projection with links back to the originals.
 * interval_walk then hands out one interval per call, each search starting at the crossing where
 * the last one ended. make_segside gathers, through the links, crossings strictly between two
 * indices, while fix_up_incpt and point_on_boundary tie a point to an edge of the face.
 */
#include "blnd/blend_stage1_proto/src/spring_intervals.hpp"

#include <algorithm>

#include "blnd/blend_stage1_proto/segment_corners.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_enums.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/weighed_choices.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"

namespace qel {

namespace {

// No coedge or edge-face record is set, which is how is_dummy tells these from real crossings.
face_face_list dummy_at(curve const& spring, double t, containment before, containment after) {
  auto dummy = std::make_unique<face_face_int>();
  dummy->param = t;
  dummy->int_point = spring.eval_position(t);
  dummy->before = before;
  dummy->after = after;
  return dummy;
}

// The end of the range goes to its start.
double short_of_seam(curve const& projection, double t) {
  if (!projection.periodic()) return t;
  double const period = projection.param_period();
  // The window begins a tolerance before the range: with a start of 0, a period of 10 and unit
  // speed, 10 becomes 0 and -3 becomes 7.
  double const start = projection.param_range().start_pt() - QELresabs / projection.eval_deriv_len(0.0);
  return t - period * std::floor((t - start) / period);
}

void turn_round(face_face_int& crossing) {
  std::swap(crossing.before, crossing.after);
  if (crossing.tang != tang_cross) crossing.tang = crossing.tang == tang_with ? tang_against : tang_with;
}

bool opposes_blend(bl_ed_convexity edge, bool convex) {
  return convex ? edge == bl_ed_concave || edge == bl_ed_concave_smooth
                : edge == bl_ed_convex || edge == bl_ed_convex_smooth;
}

bool in_own_loop(face_face_int const& crossing) {
  COEDGE const* const coedge = crossing.entering;
  return is_seam(coedge);
}

bool on_throughout(face_face_int const& crossing) { return crossing.before == cont_on && crossing.after == cont_on; }
bool only_enters(face_face_int const& crossing) { return crossing.before != cont_in && crossing.after == cont_in; }
bool is_dummy(face_face_int const& crossing) { return !crossing.entering && !crossing.entering_efint; }

}  // namespace

void add_dummy_ffis(face_face_list& list, curve const* spring) {
  if (!list || !spring || spring->periodic()) return;
  QELinterval const range = spring->param_range();
  // With a range of [0, 10] and a lone exit at 4, an out/in dummy goes in at 0. Nothing is added
  // on an unbounded side, or where the crossing is already at the end of the range.
  if (list->before == cont_in && range.bounded_below()) {
    face_face_list dummy = dummy_at(*spring, range.start_pt(), cont_out, cont_in);
    if (dummy->int_point != list->int_point) insert_records(list, std::move(dummy));
  }
  face_face_int* last = list.get();
  while (last->next) last = last->next.get();
  if (last->after == cont_in && range.bounded_above()) {
    face_face_list dummy = dummy_at(*spring, range.end_pt(), cont_in, cont_out);
    if (dummy->int_point != last->int_point) last->next = std::move(dummy);
  }
}

projected_crossings project_ff_ints(curve const& projection, curve const* spring, face_face_int const* list,
                                    bool same_sense, bool variable_radius) {
  same_sense = same_sense || spring == &projection;
  projected_crossings made;
  for (face_face_int const& crossing : records_of(list)) {
    if (crossing.before == cont_out && crossing.after == cont_out) continue;
    face_face_int& image = made.crossings.emplace_back(crossing);
    // Points into the list passed in, which must therefore outlive the result.
    made.links.push_back(&crossing);
    double t = same_sense ? crossing.param : -crossing.param;
    if (spring != &projection) {
      // The plain parameter is only a guess for the foot; with a variable radius it is used as it
      // is.
      if (!variable_radius) t = projection.foot_param(crossing.int_point, t);
      image.int_point = projection.eval_position(t);
    }
    image.param = short_of_seam(projection, t);
    if (!same_sense) turn_round(image);
  }
  // Reversed together, so that equal indices still name the same crossing.
  if (!same_sense) {
    std::ranges::reverse(made.crossings);
    std::ranges::reverse(made.links);
  }
  return made;
}

interval_walk::interval_walk(curve const& projection, std::span<face_face_int const> crossings, settings const& how)
    : projection_(&projection), crossings_(crossings), how_(how), end_(crossings.empty() ? none : 0) {}

bool interval_walk::inside(face_face_int const& crossing, containment value) const {
  return value == cont_in || (value == cont_on && crossing.tang == (how_.inside_is_with ? tang_with : tang_against));
}

bool interval_walk::breakable(face_face_int const& crossing) const {
  bl_ed_convexity convexity = bl_ed_undefined;
  return crossing.entering && smooth_int(&crossing, convexity) &&
         (opposes_blend(convexity, how_.convex) || capping_impossible(&crossing, how_.convex));
}

bool interval_walk::at_extremity(blend_end end) const {
  if (projection_->periodic() && start_index_ == 1 && end_ == 0) return true;
  return end == at_start ? start_ <= 0 : end_ == none || end_ == last();
}

curve_interval interval_walk::get_next_interval() {
  start_ = none;
  // A walk that has come round again would only repeat itself.
  curve_interval const found = wrapped_ ? curve_interval(false, projection_) : next_interval();
  first_call_ = false;
  return found;
}

curve_interval interval_walk::next_interval() {
  auto const stays_inside = [this](face_face_int const& c) { return inside(c, c.before) && inside(c, c.after); };
  // Nothing ahead bounds the spring: the first call then gives the whole curve and a later one
  // nothing.
  if (end_ == none || std::ranges::all_of(crossings_.subspan(end_), stays_inside)) return {first_call_, projection_};
  if (end_ == last()) return first_call_ ? interval_at_lone_crossing() : curve_interval(false, projection_);

  int const first = end_;
  // An open curve that is inside up to its first crossing has no start to look for, and start_
  // stays none.
  bool const starts_inside = first_call_ && !projection_->periodic() && crossings_[first].before == cont_in &&
                             crossings_[first].after != cont_in;
  if (!starts_inside && !find_start()) return interval_without_start(first);
  return interval_to_next_end();
}

curve_interval interval_walk::interval_at_lone_crossing() {
  face_face_int const& crossing = crossings_[end_];
  if (crossing.before == cont_in || (crossing.before == cont_on && crossing.after == cont_out)) {
    return curve_interval::ending_at(crossing.param, projection_);
  }
  if (crossing.after == cont_in || (crossing.after == cont_on && crossing.before == cont_out)) {
    start_ = start_index_ = std::exchange(end_, none);
    return curve_interval::starting_at(crossing.param, projection_);
  }
  return {false, projection_};
}

// Looks from the last end onwards, that crossing included. On the first call any way in will do,
// except on a periodic projection with a closed edge; otherwise it takes rolling on, a seam or a
// breakable crossing.
bool interval_walk::find_start() {
  bool const any_will_do = how_.roll_on || (first_call_ && !(projection_->periodic() && how_.closed_edge));
  for (int i = end_; i <= last(); ++i) {
    face_face_int const& crossing = crossings_[i];
    if (!inside(crossing, crossing.after) && !(first_call_ && on_throughout(crossing))) continue;
    if (any_will_do || in_own_loop(crossing) || breakable(crossing)) {
      start_ = start_index_ = i;
      return true;
    }
  }
  return false;
}

// Wherever the spring leaves its face it is capped, so the blend does not break at all.
curve_interval interval_walk::interval_without_start(int first) {
  if (!std::ranges::count(crossings_.subspan(first), cont_in, &face_face_int::after)) return {false, projection_};
  start_ = first;
  start_index_ = none;
  end_ = last();
  face_face_int const &from = crossings_[start_], &to = crossings_[end_];
  if (projection_->periodic() && !from.entering && !to.entering && from.before == cont_out && to.after == cont_out) {
    return {from.param, to.param, projection_};
  }
  return {true, projection_};
}

// The crossings beyond the start, as the spring comes to them. On a closed one that is once round.
std::vector<int> interval_walk::crossings_ahead() const {
  // With five crossings and a start at 3, a periodic projection gives 4, 0, 1, 2 and an open one
  // only 4.
  std::vector<int> ahead;
  for (int i = start_ == none ? end_ : start_ + 1; i <= last(); ++i) ahead.push_back(i);
  for (int i = 0; projection_->periodic() && i < start_; ++i) ahead.push_back(i);
  return ahead;
}

// The spring must be inside before the crossing, or on the boundary throughout. The last crossing
// then needs no more. One that goes onto the boundary ends the interval only if that does not
// count as inside and the next crossing is the last or goes out; one that goes out must be a seam
// or breakable, unless the walk has wrapped or rolls on.
bool interval_walk::may_end_at(int i) const {
  face_face_int const& crossing = crossings_[i];
  if (!inside(crossing, crossing.before) && !on_throughout(crossing)) return false;
  if (i == last()) return true;
  if (crossing.after == cont_on)
    return !inside(crossing, cont_on) && (i + 1 == last() || crossings_[i + 1].after == cont_out);
  return crossing.after == cont_out && (wrapped_ || how_.roll_on || in_own_loop(crossing) || breakable(crossing));
}

curve_interval interval_walk::interval_to_next_end() {
  bool const periodic = projection_->periodic();
  // When the last crossing of an open projection only enters, it cannot be an end, and the
  // interval runs on without one.
  bool const ends_inside = !periodic && only_enters(crossings_.back());
  for (int const i : crossings_ahead()) {
    if (ends_inside && i == last()) break;
    end_ = i;
    wrapped_ = i < start_;
    if (may_end_at(i)) return bounded_interval();
  }
  // Sets up the finish: a wrapped walk, or an end of none, makes the next call return an empty
  // interval.
  wrapped_ = periodic;
  end_ = periodic ? start_ : none;
  if (!ends_inside || start_ == none) return {false, projection_};
  return curve_interval::starting_at(crossings_[start_].param, projection_);
}

curve_interval interval_walk::bounded_interval() const {
  face_face_int const& to = crossings_[end_];
  if (start_ == none) return curve_interval::ending_at(to.param, projection_);
  face_face_int const& from = crossings_[start_];
  double const gap = std::fabs(to.param - from.param);
  // Once round to within the tolerance is the whole curve, not an interval of no length.
  if (wrapped_ && gap < QELresabs / projection_->eval_deriv_len(to.param)) return {true, projection_};
  // A dummy marks only where the range stops, so the interval is left unbounded on that side.
  if (is_dummy(from) && is_dummy(to)) return {true, projection_};
  if (is_dummy(from)) return curve_interval::ending_at(to.param, projection_);
  if (is_dummy(to)) return curve_interval::starting_at(from.param, projection_);
  if (projection_->periodic() && gap < QELresnor && start_ != end_) return {true, projection_};
  return {from.param, to.param, projection_};
}

// Only a contact found in the face is changed. The first crossing at its point that enters and
// leaves by one coedge, with neither side on the boundary, turns it into a contact on that edge.
void fix_up_incpt(intercept& incpt, face_face_int const* list) {
  if (incpt.si_rel != si_in_face) return;
  for (face_face_int const& crossing : records_of(list)) {
    if (crossing.before == cont_on || crossing.after == cont_on || !crossing.entering ||
        crossing.entering != crossing.leaving || crossing.int_point != incpt.pos) {
      continue;
    }
    incpt.si_rel = si_on_edge;
    incpt.si_ent = crossing.entering;
    incpt.edge_par = crossing.entering_param;
    return;
  }
}

std::unique_ptr<segside> make_segside(curve_interval const& common_interval, bool proj_rev, bool convex,
                                      int start_index, int end_index, std::span<face_face_int const* const> links) {
  if (end_index - start_index <= 1) return nullptr;
  std::vector<face_face_int const*> between(links.begin() + (start_index + 1), links.begin() + end_index);
  if (common_interval.cur()->periodic()) {
    // Spring parameters rise along the projection, or fall when it is reversed; the pair that
    // breaks this is the seam. So 5, 6, 1, 2 is turned to 1, 2, 5, 6.
    auto const seam = std::ranges::adjacent_find(between, [proj_rev](face_face_int const* a, face_face_int const* b) {
      return (b->param > a->param) == proj_rev;
    });
    if (seam != between.end()) std::ranges::rotate(between, seam + 1);
  }
  if (proj_rev) std::ranges::reverse(between);

  std::unique_ptr<segside> side;
  for (face_face_int const* crossing : between) {
    if (!crossing->entering || (crossing->before == cont_out) == (crossing->after == cont_out)) continue;
    intercept const met(crossing, /*entering=*/true, /*use_partner=*/false);
    if (met.si_rel != si_on_edge && met.si_rel != si_along_edge) continue;
    bl_ed_convexity convexity = bl_ed_undefined;
    smooth_int(crossing, convexity);
    if (convexity == bl_ed_undefined) continue;
    if (!opposes_blend(convexity, convex) && weighed_choices::weigh(weighed_choices::remote_features, remote_ints.on()))
      continue;
    if (!side) {
      side = std::make_unique<segside>();
      side->cur_null = crossing->after == cont_out;
    }
    side->intercepts.push_back(met);
  }
  return side;
}

bool point_on_boundary(QELposition const& point, FACE const* face, COEDGE*& coedge, double& param) {
  for (COEDGE* candidate : coedges_of(face)) {
    if (point == candidate->start()->position() || point == candidate->end()->position()) {
      // A point on a vertex is given as the start of a coedge, so at the end of this one the next
      // is taken.
      coedge = point == candidate->start()->position() ? candidate : candidate->next();
      param = edge_param_at_start(coedge);
      return true;
    }
    EDGE const* const edge = candidate->edge();
    double t = 0.0;
    if (!edge->geometry() || !edge->geometry()->equation().test_point_tol(point, 0.0, NULL_REF, t)) continue;
    // The curve's parameter is brought to that of the edge first: 2 on the curve is -2 on a
    // reversed edge. Only then does the range test mean anything.
    t = reduce_to_range(edge->param_range(), edge->geometry()->equation().param_period(),
                        edge->sense() == REVERSED ? -t : t);
    if (edge->param_range() >> t) {
      coedge = candidate;
      param = t;
      return true;
    }
  }
  return false;
}

}  // namespace qel
