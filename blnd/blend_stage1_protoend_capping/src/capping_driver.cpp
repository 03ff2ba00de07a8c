// One would expect a rule: the face beyond the edge closes the blend. But that face may end too soon, be tangent to the
// blend or be cut off by its neighbour. So only simple ends are capped by rule (`cap_directly`), and a search finds the
// faces for all others.
#include "blnd/blend_stage1_protoend_capping/capping_driver.hpp"

#include <algorithm>
#include <optional>
#include <utility>

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_scorers.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_states.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_surface_extension.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_box.hpp"
#include "blnd/blend_stage1_protoend_capping/corner_capping.hpp"
#include "blnd/blend_stage1_protoend_capping/entity_capping_box.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/lost_springs.hpp"
#include "blnd/blend_stage1_protoend_capping/open_coedge_capping.hpp"
#include "blnd/blend_stage1_protoend_capping/sheet_edge_capping.hpp"
#include "blnd/blend_stage1_protoend_capping/src/between_blends_capping.hpp"
#include "blnd/blend_stage1_protoend_capping/src/filled_round_capping.hpp"
#include "blnd/blend_stage1_protoend_capping/src/interceptless_capping.hpp"
#include "blnd/blend_stage1_protoend_capping/src/runaway_capping.hpp"
#include "blnd/blend_stage2/sheet_face_intersections.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/debug_break.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/face_domain.hpp"

namespace qel {

namespace {

debug_break const capping_break("Capping", "Blend");

// Each pass finishes an open edge, and no blend has nearly so many.
constexpr int max_open_edges = 10000;
constexpr double straight_angle = 180.0;
constexpr int dashes_in_drawing = 10;

// The end of a chain of open edges from which a cap may set out.
struct open_end {
  COEDGE* coedge;
  ATTRIB_INTERCEPT* attrib;
  blend_end end;  // of the coedge's edge

  intercept incpt() const { return attrib->intercept_at(end); }
  bool attempted() const { return attrib->attempted(end); }
};

// An end that does not lie on an edge of the body is taken over by the open edge that continues this one.
open_end outermost_end(COEDGE* open, blend_end end) {
  ATTRIB_INTERCEPT* const own = find_intercept_att(open->edge());
  // Going back along the loop leads to the start of a forward coedge's edge, but to the end of a
  // reversed one's; backwards turns an end of the edge into a way round the loop.
  bool const backwards = (end == at_start) == (open->sense() == FORWARD);
  auto const step = [&](COEDGE const* from) { return backwards ? from->previous() : from->next(); };
  COEDGE* neighbour = step(open);
  COEDGE const* partner = neighbour->partner();
  // An edge whose two coedges lie in the same loop is a seam or slit: it is passed by stepping on
  // from the partner.
  if (partner && partner->partner() == neighbour && partner->loop() == open->loop()) neighbour = step(partner);

  ATTRIB_INTERCEPT* const continued = find_intercept_att(neighbour->edge());
  if (own->intercept_at(end).coedge() || !continued) return {open, own, end};
  bool const outer_is_start = backwards == (neighbour->sense() == FORWARD);
  // The end shared by the two edges is marked on both as attempted, so no search sets out from
  // between them. The outer end is left for the constructor of capping_attempt to mark if it is
  // the one chosen.
  own->set_attempted(end, true);
  continued->set_attempted(outer_is_start ? at_end : at_start, true);
  return {neighbour, continued, outer_is_start ? at_start : at_end};
}

// Chooses by the first rule that applies: an end already tried gives way, then one whose intercept
// is marked si_out_face, then one taken over by a neighbouring edge, and last comes the
// preference, with the start as the default. If both have been tried, the end is chosen.
bool starts_from_start(open_end const& start, open_end const& end, ATTRIB_INTERCEPT const* own) {
  if (start.attempted() || end.attempted()) return !start.attempted();
  if (start.incpt().si_rel == si_out_face) return false;
  if (end.incpt().si_rel == si_out_face) return true;
  if (caps_start_from_their_own_edge() && start.attrib != end.attrib) return start.attrib == own;
  return own->preferred() != cap_prefer_end;
}

COEDGE* partner_of(intercept const& incpt) { return incpt.coedge() ? incpt.coedge()->partner() : nullptr; }

bool lies_on_its_edge(intercept const& incpt) { return pt_on_edge(incpt.pos, incpt.edge_par, incpt.coedge()->edge()); }

// Through the two ends of the cross segment, leaning from its section by the stop angle.
plane stop_plane(ATT_BL_SEG const* segment, VERTEX const* vertex, bool convex) {
  QELposition const start = segment->start()->point();
  QELposition const end = segment->end()->point();
  // At a straight angle the two ends and the vertex define the plane: its normal is square to the
  // lines from the vertex to both ends.
  if (segment->stop_angle() == straight_angle && vertex)
    return plane(start, (end - vertex->position()) * (start - vertex->position()));
  // The lean is measured from a square cut: 90 degrees gives 0, and 60 gives (0.5 - 1/3) of a half
  // turn, which is 30 degrees.
  double const lean = (0.5 - segment->stop_angle() / straight_angle) * QEL_PI;
  QELunit_vector const square = convex ? -segment->cross_dir() : segment->cross_dir();
  return plane(start, square * rotate_transf(lean, convex ? end - start : start - end));
}

// How far a cap may go across the blend.
enum class cap_reach {
  other_support,
  other_end,  // A face beyond the end, extended, cuts off one support all along.
  other_cap   // The faces at both ends, extended, meet before they reach one of the supports.
};

// One search for a cap, from one end of an open coedge.
class capping_attempt {
 public:
  // Settles where the search sets out before anything is searched. Callers then ask can_start and,
  // if it agrees, call run. The open edge must have an intercept attribute, which attempt_cap
  // checks.
  capping_attempt(COEDGE* open, ATTRIB_BLEND* blend, bool convex, BODY* sheet, cap_reach reach)
      : blend_(blend),
        sheet_(sheet),
        convex_(convex),
        reach_(reach),
        vertex_(find_intercept_att(open->edge())->vertex()),
        endcap_expected_(find_intercept_att(open->edge())->endcap_expected()) {
    open_end const start = outermost_end(open, at_start);
    open_end const end = outermost_end(open, at_end);
    from_end_ = starts_from_start(start, end, find_intercept_att(open->edge())) ? at_start : at_end;
    open_end const& chosen = from_end_ == at_start ? start : end;
    // Marked before it is known whether the search can start, so a second attempt on the same edge
    // takes the other end.
    chosen.attrib->set_attempted(chosen.end, true);
    along_ = (from_end_ == at_start) == (open->sense() == FORWARD);
    coedge_ = chosen.coedge;
    from_ = chosen.incpt();
    to_ = (from_end_ == at_start ? end : start).incpt();
    from_partner_ = partner_of(from_);
    blank_ = get_owning_body(from_partner_);
    // Comes last because a stop may clear from_partner_ and replace blank_, both set just above.
    find_stop();
  }

  // Without a stop the cap needs a neighbouring face to set out from, and an intercept on a sheet
  // boundary is refused. With a stop the body is enough. Running up to the other cap is refused
  // where a stop is set.
  bool can_start() const {
    if (reach_ == cap_reach::other_cap && (stop_ || !from_partner_)) return false;
    return blank_ && (stop_ || (from_partner_ && !intercept_on_sheet_boundary(from_)));
  }

  // Whether it has passed over a cap that leads to the other end.
  bool has_stopped_one() const { return has_stopped_one_; }

  bool run(FACE*& capped_face) {
    init_attrib_efint_list();
    bool const tangent =
        blend_->continuity(left_side) == slope_continuous || blend_->continuity(right_side) == slope_continuous;
    attach_efints_do_shf(sheet_, blank_, coedge_->face(), blend_, tangent, true);

    cap_region const region = capping_box();
    // A stop at a face uses the face it names; another kind of stop gets a face made just for this
    // search.
    bool const temporary_stop = stop_ && stop_->stop_kind() != bl_stop_at_face;
    FACE* const stop_face = temporary_stop ? make_stop_face() : stop_ ? stop_->stop_face() : nullptr;
    ENTITY_LIST bounding;
    bool const capped = search(region, stop_face, bounding);

    if (COEDGE const* first = entity_cast<COEDGE>(bounding.first()); first && first->face())
      capped_face = first->face();
    // An edge without an intercept attribute no longer counts as open, so find_open_coedge will
    // pass over the edges gathered in bounding.
    for (COEDGE const* coedge : bounding.array<COEDGE>()) lose_attribs<ATTRIB_INTERCEPT>(coedge->edge());
    if (temporary_stop) remove_stop_face(stop_face);
    propagate_vertex_blend(bounding);
    return capped;
  }

 private:
  void find_stop() {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge_);
    if (!segment || segment->stop_kind() == bl_no_stop) return;
    double const angle = segment->stop_angle();
    // Angles outside the range above 0 and up to 180 are ignored, as if there were no stop.
    if (segment->stop_kind() == bl_stop_at_angle && !(angle > 0.0 && angle <= straight_angle)) return;
    if (segment->stop_kind() != bl_stop_at_face) {
      // Such a stop brings its own surface, so the neighbouring face is given up as a start. If
      // the owner is neither an edge nor a body, that leaves no stop and no partner, and can_start
      // refuses.
      from_partner_ = nullptr;
      if (!is_EDGE(blend_->owner()) && !is_BODY(blend_->owner())) return;
      blank_ = get_owning_body(blend_->owner());
    }
    stop_ = segment;
  }

  // The face on which the cap is expected to end.
  FACE* target_face() const {
    // A null result means that no particular face is expected. This is asked only without a stop,
    // when can_start has made sure of from_partner_.
    COEDGE const* to_partner = partner_of(to_);
    FACE* target = to_partner ? to_partner->face() : nullptr;
    if (!to_.coedge()) return nullptr;
    // Where more than three edges meet and the far intercept is off its edge, the cap is expected
    // to end on the face it sets out from.
    if (vertex_ && num_edges_at_vertex(vertex_) > 3 && !lies_on_its_edge(to_)) return from_partner_->face();
    if (vertex_ && std::ranges::count(coedges_of(target), vertex_, &COEDGE::start) == 0) return nullptr;
    // Coming back to the face of the start counts as a goal only if an end cap is expected.
    return !endcap_expected_ && target == from_partner_->face() ? nullptr : target;
  }

  cap_region capping_box() const {
    cap_region region;
    ATTRIB_FFBLEND* const face_face = entity_cast<ATTRIB_FFBLEND>(blend_);
    if (!face_face) {
      compute_capping_box(ENTITY_LIST{coedge_}, convex_, region);
      return region;
    }
    region = compute_capping_box(face_face, coedge_, from_end_ == at_start, from_partner_, partner_of(to_));
    for (COEDGE* neighbour : {coedge_->next(), coedge_->previous()}) {
      if (!find_intercept_att(neighbour->edge())) continue;
      region.add(compute_capping_box(face_face, neighbour, from_end_ == at_start, nullptr, nullptr));
      break;
    }
    if (reach_ == cap_reach::other_cap) {
      constexpr double margin = 0.1;
      // A cap that has to meet the one at the other end can need room over the whole face, so its
      // corners are added.
      for (COEDGE const* coedge : coedges_of(coedge_->face())) region.add(coedge->start()->position());
      region.widen(margin, 0.0);
    }
    return region;
  }

  // It claims to belong to the blank, which does not list it.
  FACE* make_stop_face() const {
    SURFACE* const geometry = stop_->stop_kind() == bl_stop_at_angle ? make_surface(stop_plane(stop_, vertex_, convex_))
                                                                     : make_surface(*stop_->stop_surface());
    FACE* const face = new FACE(nullptr, nullptr, geometry);
    face->set_shell(blank_->lump()->shell());
    return face;
  }

  // Cap attributes and face intersections that name the face must go before it is deleted, or they
  // would point to a dead entity. A face may hold several such intersections, hence the inner
  // loop.
  void remove_stop_face(FACE* stop_face) const {
    auto const forget = [&](ENTITY const* entity) {
      if (cap_face_of(entity) == stop_face) find_cap_att(entity)->set_face(nullptr);
    };
    for (FACE const* face : faces_of(sheet_)) {
      forget(face);
      std::ranges::for_each(coedges_of(face), forget);
      while (ATTRIB_FACEINT* stale = find_faceint(face, stop_face)) stale->lose();
    }
    delete_face(stop_face);
  }

  bool search(cap_region const& region, FACE* stop_face, ENTITY_LIST& bounding) {
    FACE* start_face = stop_face;
    // With no stop, the search gets a starting face only if the intercept is off its edge. The
    // support is passed on with it, and both are null otherwise.
    if (!stop_ && !lies_on_its_edge(from_)) start_face = from_partner_->face();
    FACE* const support = from_.coedge() ? from_.coedge()->face() : from_.face();

    cap_open_faces open_faces(coedge_);
    cap_info_ptr const info =
        make_handle<cap_info>(blank_, &open_faces, nullptr, along_, convex_, region, stop_ ? stop_face : target_face());
    info->ends_at_plane_stop = stop_ && stop_->stop_kind() == bl_stop_at_angle;
    bl_cap_scorer scorer(coedge_, nullptr, true, reach_ == cap_reach::other_cap, reach_ != cap_reach::other_support);
    bool cut_off = false;
    cap_open_coedge(coedge_, from_partner_, nullptr, info.get(), &scorer, bounding, cut_off, start_face,
                    start_face ? support : nullptr);
    has_stopped_one_ = scorer.has_stopped_one();
    return cut_off;
  }

  // Equal blends that wait on the two edges crossed are to run on round the end of this one.
  void propagate_vertex_blend(ENTITY_LIST const& bounding) const {
    if (!find<ATTRIB_VBLEND>(vertex_) || !from_.coedge() || !to_.coedge()) return;
    ATTRIB_BLEND const* first = find<ATTRIB_BLEND>(from_.coedge()->edge());
    ATTRIB_BLEND const* second = find<ATTRIB_BLEND>(to_.coedge()->edge());
    if (!first || !second || !(*first == *second)) return;
    for (COEDGE const* coedge : bounding.array<COEDGE>()) first->copy()->move(coedge->edge());
  }

  ATTRIB_BLEND* blend_;
  BODY* sheet_;
  bool convex_;
  cap_reach reach_;
  VERTEX* vertex_;
  bool endcap_expected_;
  blend_end from_end_;  // of the open edge
  bool along_;          // from the start of the open coedge
  COEDGE* coedge_;
  intercept from_;
  intercept to_;
  COEDGE* from_partner_;
  BODY* blank_;
  ATT_BL_SEG const* stop_ = nullptr;
  bool has_stopped_one_ = false;
};

bool has_geometry(ATTRIB_FFBLEND* blend, FACE const* face) {
  ATTRIB_EXPBLEND const* made = find_expblend_attrib(face);
  return (made && made->ffbl_geom()) || blend->find_whole_geometry();
}

bool has_interceptless_end(ATTRIB_FFBLEND const* blend) {
  blend_graph const* graph = current_blend_graph();
  blend_edge const* edge = graph && blend->blended_edge() ? graph->find_edge(blend->blended_edge()) : nullptr;
  return edge && (edge->start_nointercept_endcap(/*at_end=*/false) || edge->start_nointercept_endcap(/*at_end=*/true));
}

// Success of one capper skips the rest, so their order matters. The search takes over only when
// those tried have declined.
bool cap_directly(COEDGE* open, ATTRIB_FFBLEND* blend, BODY* sheet, FACE*& capped_face) {
  auto const with = [&](auto capper) { return capper(open, blend, sheet, capped_face); };
  if (with(cap_at_filled_round)) return true;
  if (!more_ends_are_capped_directly()) return with(cap_special_case) || with(cap_two_blend_faces);

  // A blend known to have an end without intercepts has its springs tried early; for others that
  // comes after the special cases.
  bool const interceptless = has_interceptless_end(blend);
  if (interceptless && with(cap_nointercepts_springs)) return true;
  if (with(cap_special_case) || with(cap_two_blend_faces)) return true;
  if (!interceptless && with(cap_nointercepts_springs)) return true;
  // Under this preference a runaway spring is not capped by rule, which leaves it to the search in
  // cap_from_either_end.
  bool const largest_cap_wanted =
      runaway_springs_are_left_to_the_largest_cap() && std::string_view(cap_preference.string()) == "max";
  return !largest_cap_wanted && with(cap_runaway_spring);
}

// Makes one attempt from one end. stopped_one is set but not cleared, so it gathers the outcome of
// several calls. An edge that has lost its attribute has nothing left to cap and gives false.
bool attempt_cap(COEDGE* open, ATTRIB_BLEND* blend, bool convex, BODY* sheet, FACE*& capped_face, cap_reach reach,
                 opt_ref<bool> stopped_one = NULL_REF) {
  if (!find_intercept_att(open->edge())) return false;
  capping_attempt attempt(open, blend, convex, sheet, reach);
  bool const capped = attempt.can_start() && attempt.run(capped_face);
  if (attempt.has_stopped_one()) stopped_one.set(true);
  return capped;
}

// Which ends of the open edges round a face a cap has been sought from.
class attempts_made {
 public:
  explicit attempts_made(FACE const* face) {
    for (COEDGE const* coedge : coedges_of(face)) {
      if (ATTRIB_INTERCEPT* const attrib = find_intercept_att(coedge->edge()))
        made_.push_back({attrib, attrib->start_attempted(), attrib->end_attempted()});
    }
  }
  void restore() const {
    for (auto const& [attrib, from_start, from_end] : made_) {
      attrib->set_start_attempted(from_start);
      attrib->set_end_attempted(from_end);
    }
  }

 private:
  struct attempts {
    ATTRIB_INTERCEPT* attrib;
    bool from_start, from_end;
  };
  std::vector<attempts> made_;
};

void cap_from_either_end(COEDGE* open, ATTRIB_FFBLEND* blend, BODY* sheet, FACE*& capped_face) {
  bool stopped_one = false;
  // Two attempts cover both ends, because the first marks the end it used and the next then takes
  // the other.
  auto const seek = [&](cap_reach reach) {
    return attempt_cap(open, blend, blend->convex(), sheet, capped_face, reach, stopped_one) ||
           attempt_cap(open, blend, blend->convex(), sheet, capped_face, reach, stopped_one);
  };
  // A notch in the wall at one end has faces that would cut off all of a fillet, if it was only capped from there.
  bool may_run_on = blend->convex() || !caps_keep_to_their_end();
  if (!may_run_on) {
    attempts_made const before(open->face());
    if (seek(cap_reach::other_support)) return;
    // The wider reach is allowed here only after the narrow search has passed over a cap that
    // leads to the other end.
    may_run_on = stopped_one;
    // Both ends are marked by now, and with both marked starts_from_start would pick the end
    // twice. Restoring the marks gives the wider search both ends again.
    if (may_run_on) before.restore();
  }
  if (may_run_on && seek(cap_reach::other_end)) return;
  // Lets find_open_coedge offer the edge once more when it is asked for failed ones too.
  if (ATTRIB_INTERCEPT* attrib = find_intercept_att(open->edge())) attrib->set_capping_failed();
}

// Closes an end that is still open when the other one has been capped.
bool cap_up_to_other_cap(COEDGE* open, ATTRIB_FFBLEND* blend, BODY* sheet, FACE*& capped_face) {
  bool const is_chamfer = is_ATTRIB_CONST_CHAMFER(blend) && chamfers_end_at_the_cap_of_their_other_end();
  if (!is_ATTRIB_CONST_ROUND(blend) && !is_chamfer) return false;
  for (blend_end const end : {at_start, at_end}) {
    // Looked up anew in each round, since an attempt can take the attribute away.
    ATTRIB_INTERCEPT* const attrib = find_intercept_att(open->edge());
    if (!attrib) return false;
    // Leaving one end unmarked and the other marked forces starts_from_start to choose it: first
    // the start, then the end.
    attrib->set_attempted(end, false);
    attrib->set_attempted(opposite(end), true);
    if (attempt_cap(open, blend, blend->convex(), sheet, capped_face, cap_reach::other_cap)) return true;
  }
  return false;
}

// No slit is left in the face and, unless some of its edges are yet to be made, its loop bounds it.
bool properly_bounded(FACE const* face) {
  bool finished = true;
  for (COEDGE const* coedge : coedges_of(face)) {
    ATTRIB_INTERCEPT const* attrib = find_intercept_att(coedge->edge());
    if (attrib && !attrib->can_cap()) continue;
    if (coedge->partner() && coedge->partner()->partner() != coedge) return false;
    if (!coedge->edge()->geometry()) finished = false;
  }
  // The test of the periodic face needs the complete loop, so it is left out while an edge has no
  // geometry.
  return !finished || !cap_periodic_face_unbounded(face);
}

// A cap may close round the wrong side of a blend that runs all the way round: where a plane leans as its cone does,
// their curve leaves the one spring only to pass behind the other. The part that is kept then lacks that spring.
COEDGE const* find_cut_off_spring(ATTRIB_FFBLEND const* blend, BODY const* sheet) {
  for (FACE const* face : ATTRIB_EXPBLEND::faces_made_for(blend, sheet)) {
    if (!face->geometry() || !face->loop() || !face->loop()->next()) continue;
    std::vector<COEDGE*> const coedges = coedges_of(face);
    if (!std::ranges::all_of(coedges, [](COEDGE const* coedge) { return coedge->edge()->geometry(); })) continue;
    if (COEDGE const* const misplaced = face_domain(face).misplaced_coedge()) return misplaced;
  }
  return nullptr;
}

bool has_spring_on(std::vector<FACE*> const& made, support_entity const* support) {
  return std::ranges::any_of(made, [&](FACE const* face) {
    return std::ranges::any_of(coedges_of(face), [&](COEDGE const* coedge) {
      ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
      return segment && segment->spring() && segment->support() == support;
    });
  });
}

// Where a blend rolls on over several faces, the latest supports may be those of a part that is yet to join the sheet.
bool is_cut_in_two(ATTRIB_FFBLEND const* blend, BODY const* sheet, bool caps_meet) {
  std::vector<FACE*> const made = ATTRIB_EXPBLEND::faces_made_for(blend, sheet);
  support_entity_stack const* latest = blend->support_stack();
  // Steps back to the newest pair of supports of which at least one has a spring on the faces
  // made. If there is none, nothing can be said and the blend counts as whole.
  while (latest && !has_spring_on(made, latest->supports()) && !has_spring_on(made, latest->supports()->next()))
    latest = latest->next();
  if (!latest) return false;
  std::optional<lost_spring> const lost = find_lost_spring(made, latest->supports());
  if (!lost || !rests_on_face(*lost)) return false;
  // For a convex blend the edge stays null, which skips the test for a notch.
  EDGE const* const edge = blend->convex() || !blends_end_below_notches() ? nullptr : blend->blended_edge();
  if (edge && is_cut_off_by_a_notch(*lost, made, edge)) return true;
  // A lost spring is accepted where the caps from both ends meet, or where it is cut off from both
  // ends.
  return !caps_meet && !is_cut_off_from_both_ends(*lost, made, blend->convex());
}

// Whether a cross edge of the blend's faces is still without the next blend of the chain.
bool goes_on(std::vector<FACE*> const& made) {
  return std::ranges::any_of(made, [](FACE const* face) {
    return std::ranges::any_of(coedges_of(face), [](COEDGE const* coedge) {
      ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
      return segment && segment->cross() && !segment->cap() && !find_seg_attrib(coedge->partner());
    });
  });
}

// Hardly any run has such ends, so none but these is searched for them.
bool may_be_put_off = false;

// Wipes the marks of failure and of both attempts, so that capping starts afresh once the next
// blend is there. Until put_off is cleared, find_open_coedge passes over these edges. The flag set
// at the end lets the two functions that deal with waiting ends return at once in runs that have
// none.
bool put_off_ends(ATTRIB_FFBLEND const* blend, BODY const* sheet) {
  std::vector<FACE*> const made = ATTRIB_EXPBLEND::faces_made_for(blend, sheet);
  if (!caps_may_wait_for_the_next_blend() || !goes_on(made)) return false;
  for (FACE const* face : made) {
    for (COEDGE const* coedge : coedges_of(face)) {
      ATTRIB_INTERCEPT* const attrib = find_intercept_att(coedge->edge());
      if (!attrib || !attrib->capping_failed()) continue;
      attrib->set_capping_failed(false);
      for (blend_end const end : {at_start, at_end}) attrib->set_attempted(end, false);
      attrib->set_put_off(true);
    }
  }
  return may_be_put_off = true;
}

}  // namespace

// Works in three rounds: open edges are capped by rule or by search, then one that is left is
// tried up to the cap of the other end, then the rest are closed by sheet_cap_coedge or put off.
// Checks of the result follow. An edge that is closed, or has been tried from both ends, drops out
// of the first loop, which is what ends it.
FACE* bl_do_new_capping(ATTRIB_FFBLEND* blend, BODY* sheet) {
  FACE* capped_face = nullptr;
  int passes = 0;
  bool caps_meet = false;
  auto const require = [&](bool condition, QELposition const& where) {
    if (!condition) bl_sys_error(BL_CAP_COMPLEX, blend->owner(), nullptr, where);
  };

  while (COEDGE* open = find_open_coedge(blend, sheet, false)) {
    show_at_break(capping_break, [&](RenderingObject* drawing) { show_capping_state(drawing, open, sheet); });
    if (passes == 0 && !has_geometry(blend, open->face())) return nullptr;
    // Turns a loop that makes no headway into an error: passes up to 9999 go through, and the next
    // is reported.
    require(++passes < max_open_edges, open->start()->position());
    if (cap_on_edge(open, blend->convex(), sheet, capped_face)) continue;
    if (!cap_directly(open, blend, sheet, capped_face)) cap_from_either_end(open, blend, sheet, capped_face);
  }
  // A single edge is tried here. Whether it worked is kept, since is_cut_in_two then accepts a
  // spring that the two caps have cut off.
  if (COEDGE* open = find_open_coedge(blend, sheet, true))
    caps_meet = cap_up_to_other_cap(open, blend, sheet, capped_face);

  while (COEDGE* open = find_open_coedge(blend, sheet, true)) {
    bl_continuity continuity = blend->continuity(left_side);
    // The right side is asked if the left one is merely position continuous.
    if (continuity == position_continuous) continuity = blend->continuity(right_side);
    // Read now because it is still wanted after the capping may have changed the sheet.
    QELposition const where = open->start()->position();
    bool const capped =
        ++passes < max_open_edges && sheet_cap_coedge(open, continuity, blend->convex(), sheet, capped_face);
    // Ends put off leave the blend unfinished, so the checks below are skipped.
    if (!capped && put_off_ends(blend, sheet)) return capped_face;
    require(capped, where);
  }

  if (capped_face && !capped_face->is_lost() && capped_face->loop())
    require(properly_bounded(capped_face), capped_face->loop()->start()->start()->position());
  if (COEDGE const* const cut_off = passes > 0 ? find_cut_off_spring(blend, sheet) : nullptr)
    require(false, coedge_mid_pos(cut_off));
  if (passes > 0 && is_cut_in_two(blend, sheet, caps_meet)) bl_sys_error(BL_CAP_COMPLEX, blend->owner());
  return capped_face;
}

// Looks across the edges of the next blend's faces for neighbouring blend faces with waiting ends.
// The marks are cleared first, or find_open_coedge would still pass over them; the blends are
// gathered before the capping, which can change the faces walked here.
void cap_ends_put_off_for(ATTRIB_BLEND const* next, BODY* sheet) {
  if (!may_be_put_off) return;
  ENTITY_LIST waiting;
  for (FACE const* face : ATTRIB_EXPBLEND::faces_made_for(next, sheet)) {
    for (COEDGE const* coedge : coedges_of(face)) {
      FACE const* const beyond = coedge->partner() ? coedge->partner()->face() : nullptr;
      ATTRIB_EXPBLEND const* const made = beyond && beyond != face ? find_expblend_attrib(beyond) : nullptr;
      for (COEDGE const* other : made ? coedges_of(beyond) : std::vector<COEDGE*>()) {
        ATTRIB_INTERCEPT* const attrib = find_intercept_att(other->edge());
        if (!attrib || !attrib->put_off()) continue;
        attrib->set_put_off(false);
        waiting.add(made->imp_blend());
      }
    }
  }
  for (ENTITY* blend : waiting) {
    if (auto* const face_face = entity_cast<ATTRIB_FFBLEND>(blend)) bl_do_new_capping(face_face, sheet);
  }
}

void refuse_ends_put_off(BODY const* sheet) {
  // Clears the flag while reading it, so a second call returns at once. An end that still waits is
  // reported as too complex to cap.
  if (!std::exchange(may_be_put_off, false)) return;
  for (FACE const* face : faces_of(sheet)) {
    ATTRIB_EXPBLEND const* const made = find_expblend_attrib(face);
    for (COEDGE const* coedge : made ? coedges_of(face) : std::vector<COEDGE*>()) {
      ATTRIB_INTERCEPT const* const attrib = find_intercept_att(coedge->edge());
      if (!attrib || !attrib->put_off()) continue;
      bl_sys_error(BL_CAP_COMPLEX, made->imp_blend()->owner(), nullptr, coedge->start()->position());
    }
  }
}

// Returns null when nothing is left. An edge counts as finished once both ends have been
// attempted; with failed_too, finished ones whose capping failed come back as well. Edges put off
// or not fit for capping are passed over.
COEDGE* find_open_coedge(ATTRIB_BLEND const* blend, BODY* sheet, bool failed_too) {
  COEDGE* first = nullptr;
  for (FACE const* face : ATTRIB_EXPBLEND::faces_made_for(blend, sheet)) {
    for (COEDGE* coedge : coedges_of(face)) {
      ATTRIB_INTERCEPT const* attrib = find_intercept_att(coedge->edge());
      if (!attrib || attrib->put_off()) continue;
      bool const finished = attrib->start_attempted() && attrib->end_attempted();
      if ((finished && !(failed_too && attrib->capping_failed())) || !attrib->can_cap()) continue;
      // A side cap that may turn out to close the end as well goes before the end cap.
      if (!attrib->endcap_expected() && (attrib->start_endcap() || attrib->end_endcap())) return coedge;
      if (!first) first = coedge;
    }
  }
  return first;
}

bool cap_this_coedge(COEDGE* open, ATTRIB_BLEND* blend, bool convex, BODY* sheet, FACE*& capped_face) {
  return attempt_cap(open, blend, convex, sheet, capped_face, cap_reach::other_end);
}

void show_capping_state(RenderingObject* drawing, COEDGE* open, BODY* sheet) {
  if (!drawing) return;
  for (EDGE const* edge : edges_of(sheet)) {
    std::vector<QELposition> points;
    for (double i = 0.0; i <= 2 * dashes_in_drawing; ++i) {
      double const fraction = i / (2 * dashes_in_drawing);
      points.push_back(edge->geometry() ? edge_param_pos(edge, edge->param_range().interpolate(fraction))
                                        : interpolate(fraction, edge->start_pos(), edge->end_pos()));
    }
    drawing->set_color(color_of_index(edge->coedge(open->face()) ? YELLOW : WHITE));
    if (edge != open->edge()) drawing->draw_polyline(points);
  }

  drawing->set_color(color_of_index(RED));
  drawing->draw_label(open->start()->position(), "s");
  drawing->draw_label(open->end()->position(), "e");
  surface const& surf = open->face()->geometry()->equation();
  QELpar_pos const from = surf.param(open->start()->position());
  QELpar_pos const to = surf.param(open->end()->position(), from);
  auto const at = [&](double dash) { return surf.eval_position(interpolate(dash / dashes_in_drawing, from, to)); };
  // Draws the open edge in the parameters of its face, which works even before it has geometry. A
  // dash fills half of its tenth: number 3 runs from 0.30 to 0.35 of the way.
  for (int dash = 0; dash < dashes_in_drawing; ++dash) drawing->draw_polyline(std::array{at(dash), at(dash + 0.5)});
}

}  // namespace qel
