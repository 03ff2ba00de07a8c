/*
 * Rewrites the ordered lists of crossings between a blend's springs and their support faces.
 * process_ffints drives the steps in a fixed order: mixed ends may add a crossing with the face
 * across a lateral edge, standardising cuts each list to the span beside the blended edge, simple
 * ends add their stops, and remote intervals are dropped before the final periodic adjustment. The
 * editing steps copy a list to an array, change it by position and build a new list from it.
 * Neighbouring crossings should agree on the stretch between them, so an insertion often rewrites
 * its neighbours as well.
 */
#include "blnd/blend_stage1_proto/src/spring_intersection_lists.hpp"

#include <algorithm>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_geom/cross_curves.hpp"
#include "blnd/blend_stage1_geom/curve_intervals.hpp"
#include "blnd/blend_stage1_proto/remote_intervals.hpp"
#include "blnd/blend_stage1_proto/segment_corners.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/blend_surfaces/spring_int_cur.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

namespace {

// How far beyond its vertex, in QELresabs, a crossing with the extension of an edge is said to lie.
constexpr double beyond_vertex = 10.0;

// Lists are short, and easier to edit by position.
using crossing_array = std::vector<face_face_int>;

crossing_array array_of(face_face_list const& list) {
  crossing_array crossings;
  for (face_face_int const& crossing : records_of(list)) crossings.push_back(crossing);
  return crossings;
}

face_face_list list_of(crossing_array const& crossings) {
  face_face_list list;
  for (auto crossing = crossings.rbegin(); crossing != crossings.rend(); ++crossing) {
    insert_records(list, std::make_unique<face_face_int>(*crossing));
  }
  return list;
}

// Both relations begin as cont_in and one is then overwritten, so an entry reads out/in and an
// exit in/out. No coedge is set here; do_mixed_ffints adds its own.
face_face_int make_crossing(QELposition const& point, double t, bool enters) {
  face_face_int crossing(t, make_edge_face_int(nullptr, point, t), nullptr, cont_in, tang_cross);
  (enters ? crossing.before : crossing.after) = cont_out;
  return crossing;
}

// After the last crossing that is not beyond the parameter.
crossing_array::iterator place_for(crossing_array& crossings, double t) {
  return std::find_if(crossings.rbegin(), crossings.rend(), [t](face_face_int const& c) { return c.param <= t; })
      .base();
}

// ---- Mixed ends

curve_surf_int const* choose_hit(curve_surf_list const& list, bool leaving, QELposition const& corner) {
  // A clean crossing in the wanted direction wins, the first one found from the front, or from the
  // back when leaving. Only if there is none does a tangent hit count, and then the one nearest
  // the corner.
  std::vector<curve_surf_int const*> hits;
  for (curve_surf_int const& hit : records_of(list)) hits.push_back(&hit);
  if (leaving) std::ranges::reverse(hits);

  curve_surf_int const* touch = nullptr;
  for (curve_surf_int const* hit : hits) {
    if (hit->low_rel == (leaving ? curve_in : curve_out)) return hit;
    if (hit->low_rel != curve_in_tangent && hit->low_rel != curve_out_tangent) continue;
    if (!touch || distance(hit->int_point, corner) < distance(touch->int_point, corner)) touch = hit;
  }
  return touch;
}

// The overshoot is a distance, so it is divided by the length of the derivative to become a
// parameter: at a length of 2 the edge parameter moves by 5 QELresabs. A reversed coedge ends
// where its edge starts, hence the test on both end and sense.
double param_beyond(COEDGE const* coedge, blend_end coedge_end) {
  EDGE const* const edge = coedge->edge();
  if ((coedge_end == at_end) == (coedge->sense() == FORWARD)) {
    return edge->end_param() + beyond_vertex * QELresabs / edge->end_deriv().len();
  }
  return edge->start_param() - beyond_vertex * QELresabs / edge->start_deriv().len();
}

// What the list says of the stretch that a new entry would start, or a new exit end.
containment stretch_beside(crossing_array const& crossings, crossing_array::const_iterator place, bool enters,
                           bool periodic) {
  if (crossings.empty()) return cont_unknown;
  if (enters) {
    // Past the last crossing a periodic spring comes round to the first one, whose before
    // describes the stretch; an open spring has only the after of the last.
    return place != crossings.end() ? place->before : periodic ? crossings.front().before : crossings.back().after;
  }
  return place != crossings.begin() ? place[-1].after : periodic ? crossings.back().after : crossings.front().before;
}

struct lateral_edge {
  COEDGE* coedge;
  bool smooth = false;
  bool like_blend = false;  // In convexity.
};

// An open end at which one spring may leave its face over the extension of a lateral edge.
class mixed_end {
 public:
  mixed_end(ATTRIB_FFBLEND* att, blend_end end)
      : att_(att), end_(end), in_left_(side_coedge(att->blended_edge(), left_side)) {
    // Must come first, since both lateral edges are found from in_left_, which this may move to
    // the neighbouring blend. The right coedge runs the other way, so its step is backwards at the
    // opposite end.
    pass_bi_blend();
    left_.coedge = lateral_of(in_left_, end == at_start);
    right_.coedge = lateral_of(in_left_->partner(), end == at_end);
  }

  // To be asked before revise, which goes through the partner of a lateral coedge without a test.
  bool has_faces_beyond() const { return left_.coedge->partner() && right_.coedge->partner(); }

  // Changes at most one of the two lists. Nothing is done when both lateral edges are smooth or
  // both share the blend's convexity. Otherwise a smooth side is judged by the corner between the
  // two lateral edges, and a sharp one, only if it has the blend's convexity, by the corner within
  // its own face. The left side is tried first.
  void revise(spring_crossings& left, spring_crossings& right) {
    classify(left_);
    classify(right_);
    if ((left_.smooth && right_.smooth) || (left_.like_blend && right_.like_blend)) return;
    bool const left_decides = !left_.smooth && left_.like_blend;
    if (left_.smooth ? reflex_across(left_side) : left_decides && reflex_in_face(left_side)) {
      revise_side(left, left_.coedge);
    } else if (right_.smooth ? reflex_across(right_side)
                             : !left_decides && right_.like_blend && reflex_in_face(right_side)) {
      revise_side(right, right_.coedge);
    }
  }

 private:
  static COEDGE* step(COEDGE const* coedge, bool backwards) { return backwards ? coedge->previous() : coedge->next(); }

  // One mergeable edge is stepped over by crossing to its partner and stepping the same way again,
  // which stays at the same vertex.
  static COEDGE* lateral_of(COEDGE const* coedge, bool backwards) {
    COEDGE* const lateral = step(coedge, backwards);
    return is_mergeable(lateral->edge()) ? step(lateral->partner(), backwards) : lateral;
  }

  COEDGE* blend_coedge() const { return end_ == at_start ? in_left_ : in_left_->partner(); }
  VERTEX* vertex() const { return blend_coedge()->start(); }

  // A neighbour between the same two loops is part of this blend, which ends where that one does.
  void pass_bi_blend() {
    ATTRIB_VBLEND const* const junction = find_vblend_attrib(vertex());
    if (!junction || !junction->bi_blend()) return;
    COEDGE* next = step(in_left_, end_ == at_start);
    // If the left loop offers no blended neighbour, the right loop is tried, and the partner
    // brings the result back to the left side.
    if (!find_ffblend_attrib(next->edge())) next = step(in_left_->partner(), end_ == at_end)->partner();
    if (next && find_ffblend_attrib(next->edge()) && next->loop() == in_left_->loop() && next->partner() &&
        next->partner()->loop() == in_left_->partner()->loop()) {
      in_left_ = next;
    }
  }

  void classify(lateral_edge& lateral) const {
    bl_ed_convexity const convexity = bl_edge_mid_convex(lateral.coedge->edge());
    if (convexity == bl_ed_undefined || convexity == bl_ed_cusp) bl_sys_error(BL_END_TOO_CMPLX, att_->owner());
    lateral.smooth = convexity == bl_ed_convex_smooth || convexity == bl_ed_concave_smooth;
    lateral.like_blend = is_convex_kind(convexity) == att_->convex();
  }

  // The corner between the two lateral edges, seen against the normal of one support.
  bool reflex_across(blend_side side) const {
    // The lateral coedge that ends at the vertex goes first and the one that starts there second,
    // so the two change places between the start and the end.
    return end_ == at_start ? reflex(left_.coedge, right_.coedge, side == left_side)
                            : reflex(right_.coedge, left_.coedge, side == right_side);
  }

  // The corner of one support between its lateral edge and the blended one.
  bool reflex_in_face(blend_side side) const {
    if (side == left_side)
      return end_ == at_start ? reflex(left_.coedge, in_left_, true) : reflex(in_left_, left_.coedge, true);
    COEDGE const* const in_right = in_left_->partner();
    return end_ == at_start ? reflex(in_right, right_.coedge, true) : reflex(right_.coedge, in_right, false);
  }

  // Null for a surface that is not a spline, which leaves revise_side with the plain surface only.
  // The reach is twice the blend size at this end, so a size of 3 extends by 6.
  std::unique_ptr<spline> extension_of(surface const& sf) const {
    if (!SUR_is_spline(sf)) return nullptr;
    double const reach = 2.0 * att_->blend_size(end_ == at_start);
    if (!bl_new_capping.on()) return extend_spline(sf, reach);
    QELposition const corner = vertex()->position();
    return blend_new_extend_spline(as<spline>(sf), corner, reach);
  }

  void revise_side(spring_crossings& side, COEDGE* lateral) const {
    FACE* const beyond = lateral->partner()->face();
    auto const cuts = [&](surface const& sf) {
      return do_mixed_ffints(side.spring, sf, blend_coedge(), lateral, att_->convex(), side.list);
    };
    // The surface as it stands is tried first, and a hit there leaves the model alone. A failed
    // attempt does not touch the list, so a second one on the extended surface starts from the
    // same state.
    std::unique_ptr<surface> const sf = outward_surface(beyond);
    if (cuts(*sf)) return;
    if (auto const extended = extension_of(*sf); extended && cuts(*extended)) {
      SURFACE* const replacement = make_surface(*extended);
      // This reads the old geometry off the face, so it has to run before set_geometry puts the
      // replacement there.
      replace_attrib(replacement, beyond->geometry());
      beyond->set_geometry(replacement);
      beyond->set_sense(FORWARD);
    } else if (!bl_new_capping.on()) {
      bl_sys_error(BL_NO_CUTS_MIXED, att_->owner());
    }
  }

  ATTRIB_FFBLEND* att_;
  blend_end end_;
  COEDGE* in_left_;
  lateral_edge left_{};
  lateral_edge right_{};
};

void revise_mixed_ends(ATTRIB_FFBLEND* att, ffblend_end_flags const& ends, spring_crossings& left,
                       spring_crossings& right) {
  for (blend_end const which_end : {at_start, at_end}) {
    if (which_end == at_start ? !ends.open_at_start || ends.univex_at_start : !ends.open_at_end || ends.univex_at_end)
      continue;
    mixed_end end(att, which_end);
    if (!end.has_faces_beyond()) return;
    end.revise(left, right);
  }
}

// ---- Simple ends

std::pair<QELposition, double> simple_end_point(curve const& spring, COEDGE const* blend_coedge, blend_side side,
                                                segend const* section) {
  // The right spring runs with the edge and the left one against it, so an edge parameter of 3 is
  // a guess of 3 on the right and -3 on the left.
  double guess = side == right_side ? edge_param_at_start(blend_coedge) : -edge_param_at_start(blend_coedge);
  if (!section) {
    if (int_cur_of<blend_int_cur>(spring)) guess = spring.foot_param(blend_coedge->start()->position());
    return {spring.eval_position(guess), guess};
  }
  intercept const& contact = section->side_intercept(side);
  QELposition const point = section->cross_sh_coed ? contact.sheet_pos() : contact.pos;
  if (CUR_is_ellipse(spring) || int_cur_of<blend_int_cur>(spring)) return {point, spring.param(point)};
  if (!spring.periodic()) guess = spring.param_range().clamp(guess);
  return {point, spring.param(point, guess)};
}

// On a periodic spring, what lay beyond a new first entry or last exit is at the other end of the list.
void trim_tail(crossing_array& crossings) {
  while (crossings.size() > 1 && crossings.end()[-2].before != cont_in &&
         (crossings.back().before == cont_out ||
          (crossings.back().before == cont_in && crossings.back().after == cont_in))) {
    crossings.pop_back();
  }
  if (crossings.size() > 1) crossings.back().after = cont_out;
}

void trim_head(crossing_array& crossings) {
  while (crossings.size() > 1 &&
         (crossings[0].after == cont_out ||
          (crossings[0].before == cont_in && crossings[0].after == cont_in && crossings[1].after == cont_in))) {
    crossings.erase(crossings.begin());
  }
  if (crossings.size() > 1) crossings.front().before = cont_out;
}

// Puts one stop into an array and mends the crossings next to it. The stop's own relations are
// adjusted on the way, so an object serves for one insertion.
class simple_end {
 public:
  simple_end(face_face_int const& stop, bool low_end, bool at_vertex_blend, bool periodic)
      : stop_(stop), low_end_(low_end), at_vertex_blend_(at_vertex_blend), periodic_(periodic) {}

  void put_into(crossing_array& crossings, EDGE const* edge) {
    if (crossings.empty()) return crossings.push_back(stop_);
    if (stop_.param < crossings.front().param) return put_first(crossings);

    // A stop before the front has been dealt with above, so next is never the beginning and
    // next[-1] can be read.
    auto const next = place_for(crossings, stop_.param);
    check_clear_of(next[-1], edge);
    if (next != crossings.end()) check_clear_of(*next, edge);
    if (at_vertex_blend_) return replace_neighbour(crossings, next);
    low_end_ ? start_spring(crossings, next) : end_spring(crossings, next);
  }

 private:
  // Whether a crossing bounds the spring at the same end as the stop does.
  bool does_same_job(face_face_int const& crossing) const {
    return in_or_on(low_end_ ? crossing.after : crossing.before);
  }

  void check_clear_of(face_face_int const& crossing, EDGE const* edge) const {
    auto const on_edge = [edge](COEDGE const* coedge) { return coedge && coedge->edge() == edge; };
    // A crossing at the very same point as the stop is accepted only if it names the blended edge;
    // otherwise BL_BLEND_TOO_BIG is raised.
    if (crossing.int_point == stop_.int_point && !on_edge(crossing.entering) && !on_edge(crossing.leaving)) {
      bl_sys_error(BL_BLEND_TOO_BIG, edge);
    }
  }

  // For a low stop away from a vertex blend, a list that begins inside keeps its first crossing
  // and gets the stop as an entry before it: in/out at 4 and a stop at 1 give out/in at 1, then
  // in/out at 4. Otherwise a first crossing that already bounds the spring at the same end is
  // replaced.
  void put_first(crossing_array& crossings) {
    bool const starts_inside = !at_vertex_blend_ && low_end_ && in_or_on(crossings.front().before);
    if (starts_inside) {
      stop_.after = crossings.front().before;
    } else if (does_same_job(crossings.front())) {
      crossings.erase(crossings.begin());
    }
    crossings.insert(crossings.begin(), stop_);
    if (starts_inside && periodic_) trim_tail(crossings);
  }

  void start_spring(crossing_array& crossings, crossing_array::iterator next) {
    if (next == crossings.end() || next->before == cont_out) return;
    stop_.after = next->before;
    // The part before the stop is cut off here, ahead of the insertion, which can invalidate the
    // iterators.
    next[-1].after = cont_out;
    crossings.insert(next, stop_);
  }

  void end_spring(crossing_array& crossings, crossing_array::iterator next) {
    if (next[-1].after == cont_out) return;
    stop_.before = next[-1].after;
    bool const last = next == crossings.end();
    if (!last) next->before = cont_out;
    crossings.insert(next, stop_);
    if (last && periodic_) trim_head(crossings);
  }

  void replace_neighbour(crossing_array& crossings, crossing_array::iterator next) {
    auto const before = next - 1;
    if (does_same_job(*before)) {
      *before = stop_;
      // A preceding crossing that left the spring on the boundary has to agree with the stop about
      // the stretch between them.
      if (before != crossings.begin() && before[-1].after == cont_on) before[-1].after = stop_.before;
    } else if (next != crossings.end() && does_same_job(*next)) {
      *next = stop_;
    } else {
      crossings.insert(next, stop_);
    }
  }

  face_face_int stop_;
  bool low_end_;
  bool at_vertex_blend_;
  bool periodic_;
};

// ---- The span beside the edge

// The first crossing met on going round the loop from the coedge, one way or the other; the end of the array if none.
crossing_array::iterator first_round_loop(crossing_array& crossings, COEDGE const* blend_coedge, bool forwards) {
  std::vector<COEDGE*> ring = ring_of(blend_coedge);
  // The blended coedge stays first whichever way the loop is walked; only the rest is turned
  // round.
  if (!forwards) std::reverse(ring.begin() + 1, ring.end());
  // Smaller means met sooner. Walking backwards, the crossing furthest along the coedge is met
  // first, hence the minus sign.
  auto const order = [&](face_face_int const& c) {
    return forwards ? by_sense_of(c.entering, c.entering_param) : -by_sense_of(c.leaving, c.leaving_param);
  };
  for (COEDGE const* coedge : ring) {
    if (coedge != blend_coedge && is_seam(coedge)) break;
    auto best = crossings.end();
    for (auto crossing = crossings.begin(); crossing != crossings.end(); ++crossing) {
      if ((forwards ? crossing->entering : crossing->leaving) != coedge) continue;
      if (best == crossings.end() || order(*crossing) < order(*best)) best = crossing;
    }
    if (best != crossings.end()) return best;
  }
  return crossings.end();
}

void trace_lists(char const* title, spring_crossings const& left, spring_crossings const& right) {
  auto const list = [](spring_crossings const& side) {
    return [&side](FILE* file) { print_ff_int_list(side.list.get(), file); };
  };
  QEL_TRACE_ITEMS(blend1_module_header, 18, title, "\nleft:\n", list(left), "\nright:\n", list(right));
}

}  // namespace

bool do_mixed_ffints(curve const* spring, surface const& sf, COEDGE const* blend_coedge, COEDGE* winged_coedge,
                     bool convex, face_face_list& list) {
  if (!spring) return false;
  VERTEX const* const corner = blend_coedge->start();
  // A winged coedge that ends at the corner means that the spring leaves there, one that starts
  // there that it enters.
  bool const enters = corner != winged_coedge->end();
  curve_surf_list const hits = int_cur_sur(*spring, sf, {}, get_face_box(winged_coedge->face()));
  curve_surf_int const* const hit = choose_hit(hits, enters == convex, corner->position());
  QEL_TRACE(blend1_module_header, 30, "\ndo_mixed_ffints: %s crossing", hit ? "found a" : "no");
  if (!hit) return false;

  face_face_int added = make_crossing(hit->int_point, hit->param, enters);
  added.entering = added.leaving = winged_coedge;
  added.entering_param = added.leaving_param = param_beyond(winged_coedge, enters ? at_start : at_end);

  crossing_array crossings = array_of(list);
  auto place = place_for(crossings, added.param);
  if (std::ranges::count(crossings, added.int_point, &face_face_int::int_point) ||
      stretch_beside(crossings, place, enters, spring->periodic()) == cont_out) {
    return true;
  }
  // On an open spring all that lies outside the new crossing goes: with 1, 4, 9 an entry at 5
  // leaves 5, 9, and an exit at 5 leaves 1, 4, 5. On a closed one either side can be reached the
  // other way round, so everything is kept.
  if (!spring->periodic()) {
    place = enters ? crossings.erase(crossings.begin(), place) : crossings.erase(place, crossings.end());
  }
  crossings.insert(place, added);
  list = list_of(crossings);
  return true;
}

void do_simple_end_ffints(curve const* spring, COEDGE const* blend_coedge, blend_side side, segend const* section,
                          face_face_list& list) {
  if (!spring) return;
  VERTEX const* const vertex = blend_coedge->start();
  auto const [point, t] = simple_end_point(*spring, blend_coedge, side, section);
  if (point == vertex->position()) return;

  // A forward coedge starts at the low end of the edge, which is the low end of the right spring
  // but the high end of the left.
  bool const low_end = (blend_coedge->sense() == FORWARD) == (side == right_side);
  face_face_int const stop = make_crossing(point, bring_to_range(t, spring, low_end), low_end);
  crossing_array crossings = array_of(list);
  simple_end(stop, low_end, find_vblend_attrib(vertex) != nullptr, spring->periodic())
      .put_into(crossings, blend_coedge->edge());
  list = list_of(crossings);
}

void standardise_ffi_list(face_face_list& list, curve const* spring, COEDGE const* blend_coedge) {
  if (!list) return;
  if (spring->periodic()) {
    QELinterval const range = spring->param_range();
    // The margin is QELresabs turned into a parameter step. On a range of [0, 10] with unit speed
    // a crossing at 10 goes to 0.
    double const seam = range.end_pt() - QELresabs / spring->eval_deriv_len(range.end_pt());
    for (face_face_int& crossing : records_of(list)) {
      if (crossing.param > seam) crossing.param -= range.length();
    }
  }
  if (!blend_coedge) return;

  crossing_array crossings = array_of(list);
  auto const first = first_round_loop(crossings, blend_coedge, true);
  auto const last = first_round_loop(crossings, blend_coedge, false);
  // Without two different crossings round the loop there is no span to cut to, and the list stays
  // whole.
  if (first == crossings.end() || last == crossings.end() || first == last) return;
  if (first->tang == tang_cross && last->tang == tang_cross && first->int_point == last->int_point) return;
  if (!spring->periodic() && first->param > last->param) return;

  curve_interval const span(first->param, last->param, spring);
  crossing_array kept{*first};
  // Walks in list order from first to last, coming round to the front if need be: with 1, 3, 5,
  // first at 5 and last at 1, the result is 5, 1. The last crossing is kept whether or not the
  // span's test accepts it.
  for (auto crossing = first; crossing != last;) {
    if (++crossing == crossings.end()) crossing = crossings.begin();
    if (crossing == last || span >> crossing->param) kept.push_back(*crossing);
  }
  list = list_of(kept);
}

void process_ffints(ATTRIB_FFBLEND* att, segend const* start, segend const* end, ffblend_end_flags const& ends,
                    bool variable_radius, QELinterval const& v_range, spring_crossings& left, spring_crossings& right) {
  EDGE const* const edge = att->blended_edge();
  COEDGE const* const forward = edge ? side_coedge(edge, left_side) : nullptr;
  COEDGE const* const backward = forward ? forward->partner() : nullptr;

  if (backward) revise_mixed_ends(att, ends, left, right);
  trace_lists("\nafter revising mixed ffints ------", left, right);

  // Mixed crossings name a coedge and can therefore bound the span here; the stops of simple ends
  // are given none, so they are added only afterwards.
  standardise_ffi_list(left.list, left.spring, forward);
  standardise_ffi_list(right.list, right.spring, backward);
  trace_lists("\nafter standardising ffints ------", left, right);

  for (blend_end const which_end : {at_start, at_end}) {
    if (!backward || !(which_end == at_start ? ends.simple_at_start : ends.simple_at_end)) continue;
    for (spring_crossings* side : {&left, &right}) {
      do_simple_end_ffints(side->spring, which_end == at_start ? forward : backward,
                           side == &right ? right_side : left_side, which_end == at_start ? start : end, side->list);
    }
  }
  trace_lists("\nafter adding ffints for simple ends -----", left, right);

  for (spring_crossings* side : {&left, &right}) {
    COEDGE const* const own = side == &left ? forward : backward;
    discard_remote_intervals(side->spring, edge, !own || own->face() != side->face,
                             side == &left ? left_side : right_side, ends.open_at_start && !ends.mitre_at_start,
                             ends.open_at_end && !ends.mitre_at_end, variable_radius, v_range, side->list);
    adjust_periodic_list(side->list, side->spring);
  }
  trace_lists("\nafter adjusting lists in periodic case:", left, right);
}

}  // namespace qel
