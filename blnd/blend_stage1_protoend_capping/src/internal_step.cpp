#include "blnd/blend_stage1_protoend_capping/src/internal_step.hpp"

#include <array>
#include <string_view>

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_intersection_lists.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_edges.hpp"
#include "blnd/blend_stage1_protoend_capping/caps_past_cusps.hpp"
#include "blnd/blend_stage1_protoend_capping/imprint_selection.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/internal_intersections.hpp"
#include "blnd/blend_stage1_protoend_capping/run_off_extension.hpp"
#include "blnd/blend_stage1_protoend_capping/src/internal_checks.hpp"
#include "blnd/blend_stage1_protoend_capping/src/next_faces.hpp"
#include "blnd/blend_stage1_protoend_capping/src/smooth_edge_extension.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/debug_break.hpp"
#include "kernel/boolean/face_crossings.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/entity_drawing.hpp"

namespace qel {

namespace {

debug_break const internal_state_break("Internal cap state", "Blend");

// The boundaries that the capping curve may cross: those that lie on the first face, then those on the second.
enum boundary_kind {
  int_sheet_on_first,
  cap_on_first,
  tool_on_first,
  own_of_first,
  neighbours_on_first,
  int_sheet_on_second,
  cap_on_second,
  own_of_second,
  boundary_count
};

void show_state(int_state const* state, RenderingObject* drawing) {
  if (!drawing) return;
  int_cap_info const& info = *state->int_info();
  show_entity(info.blank, WHITE, drawing);
  show_entity(info.cap_sheet, CYAN, drawing);
  show_entity(info.open_faces->body(), YELLOW, drawing);
  show_entity(state->face1(), RED, drawing);
  show_entity(state->face2(), GREEN, drawing);
  show_entity(info.active_int_sheet(), MAGENTA, drawing);
  show_position(state->position(), BLUE, drawing);
}

bool is_closed(surface const& shape) { return shape.closed_u() || shape.closed_v(); }

// Which parameter curve of the path lies on the surface; 0 when none does.
int pcurve_index_on(curve const& path, surface const& shape, int fallback) {
  if (!shape.parametric() || !CUR_is_intcurve(path)) return 0;
  auto const& intersection = as<intcurve>(path);
  if (intersection.surf1() && *intersection.surf1() == shape) return 1;
  if (intersection.surf2() && *intersection.surf2() == shape) return 2;
  return fallback != 0 && path.has_pcur(fallback) ? fallback : 0;
}

// Where the boundary comes smoothly up to the curve, and leaves it on the same side.
bool is_touch(face_face_int const& crossing) {
  bool const stays = crossing.before == crossing.after && (crossing.before == cont_in || crossing.before == cont_out);
  if (!stays || crossing.tang == tang_cross) return false;
  return crossing.inside_edge() ||
         (crossing.at_vertex() && parallel(coedge_end_dir(crossing.entering), coedge_start_dir(crossing.leaving)));
}

// Where the curve runs along the boundary, and another part of that comes up to it.
bool is_touch_alongside(face_face_int const* before, face_face_int const& crossing) {
  return before && before->after == cont_on && crossing.before == cont_in && crossing.after == cont_in &&
         crossing.next && crossing.next->before == cont_on;
}

// The curve goes on past them. Those at the position stay, for the edge starts there.
void drop_touches(ff_header& header, QELposition const& position) {
  face_face_int const* before = nullptr;
  erase_records_if(header.list, [&](face_face_int const& crossing) {
    bool const passed = crossing.int_point != position && (is_touch(crossing) || is_touch_alongside(before, crossing));
    if (!passed) before = &crossing;
    return passed;
  });
}

EDGE const* followed_edge(COEDGE const* coedge) {
  for (COEDGE const* side : {coedge, static_cast<COEDGE const*>(coedge->partner())}) {
    ATT_CAP_INFO const* const record = side ? find_cap_att(side) : nullptr;
    if (record && record->coi_coedge()) return record->coi_coedge()->edge();
  }
  return nullptr;
}

// Whether the boundary comes to the corner next, and at that vertex merely goes on along a closed edge, which has to
// start somewhere.
bool leads_smoothly_to(face_face_int const& corner, face_face_int const& crossing) {
  if (!crossing.at_vertex() || !corner.at_vertex()) return false;
  if (crossing.leaving != corner.entering && crossing.entering != corner.leaving) return false;
  EDGE const* const followed = followed_edge(crossing.entering);
  return followed && followed->closed() && followed_edge(crossing.leaving) == followed;
}

// The curve may leave a corner, or come to it, so nearly along the boundary that it still seems to be on that at a
// vertex close by. It goes on past that one.
void drop_vertices_beside_corners(ff_header& header, QELposition const& position) {
  std::vector<face_face_int const*> passed;
  for (face_face_int* low = header.list.get(); low && low->next; low = low->next.get()) {
    face_face_int* const high = low->next.get();
    if (low->before == cont_in && low->after == cont_on && leads_smoothly_to(*high, *low) &&
        (high->int_point == position || high->after != cont_in)) {
      high->before = cont_in;
      passed.push_back(low);
    } else if (high->after == cont_in && high->before == cont_on && leads_smoothly_to(*low, *high) &&
               (low->int_point == position || low->before != cont_in)) {
      low->after = cont_in;
      passed.push_back(high);
    }
  }
  if (passed.empty()) return;
  erase_records_if(header.list,
                   [&](face_face_int const& crossing) { return std::ranges::count(passed, &crossing) > 0; });
}

class internal_step {
 public:
  explicit internal_step(int_state* state)
      : state_(state),
        info_(*state->int_info()),
        kind_(state->type()),
        swapped_(kind_ != int_state_on_blend &&
                 (kind_ != int_state_univex || get_owning_body(state->face1()) == info_.blank)) {}

  std::vector<cap_state_ptr> run() {
    if (kind_ == int_state_on_blend && parent_on_blank()) {
      // Having reached the blend, the boundary goes back over the faces that it has crossed.
      info_.active_faces.set_forward(false);
      info_.int_sheets.set_forward(false);
    }
    prepare_faces();
    if (!choose_curve()) return {};
    imprint_other_sheets();
    if (!find_ends() || !may_build()) return {};

    bool const open = leads_on() && !suggest_faces_or_close();
    bool const reached_from_outside = kind_ != int_state_univex && behind_is(sheet_end(), cont_out);
    build_edge(reached_from_outside ? turn_sheet_end_over() : joins_end());
    if (!open || reached_from_outside || runs_out()) return {};
    return continuations();
  }

 private:
  face_face_int* start(boundary_kind kind) const { return lists_[kind].start; }
  face_face_int* end(boundary_kind kind) const { return lists_[kind].end; }
  face_face_int* sheet_start() const {
    return start(int_sheet_on_second) ? start(int_sheet_on_second) : start(int_sheet_on_first);
  }
  face_face_int* sheet_end() const {
    return end(int_sheet_on_second) ? end(int_sheet_on_second) : end(int_sheet_on_first);
  }
  curve const& path() const { return *chosen_.line->cur; }
  bool forward() const { return chosen_.direction == cap_forward; }
  bool ahead_is(face_face_int const* crossing, containment wanted) const {
    return cap_cont_is(crossing, cap_ahead, chosen_.direction, wanted);
  }
  bool behind_is(face_face_int const* crossing, containment wanted) const {
    return cap_cont_is(crossing, cap_behind, chosen_.direction, wanted);
  }
  bool parent_on_blank() const { return state_->parent() && state_->parent_state()->type() == int_state_on_blank; }
  bool on_cap(FACE const* face) const { return info_.cap_sheet && get_owning_body(face) == info_.cap_sheet; }

  void prepare_faces() {
    bool all_on_blank = true;
    int_state const* root = state_;
    for (int_state const* state = state_; state; state = state->parent_state()) {
      all_on_blank = all_on_blank && state->type() == int_state_on_blank;
      root = state;
    }
    bool const only_trimming = root->type() == int_state_univex;

    first_.face = state_->face1();
    second_.face = state_->face2();
    for (cap_step_face* side : {&first_, &second_}) {
      FACE* const face = side->face;
      if (!only_trimming) do_face_extension(face, info_.blank, state_->position(), info_.region);
      side->stands_for = on_cap(face) && cap_face_of(face) ? cap_face_of(face) : face;
    }
    for (cap_step_face* side : {&first_, &second_})
      side->surf = side->face->geometry()->trans_surface(NULL_REF, side->face->sense());

    box_ = info_.box;
    bool const along_edges = caps_on_open_surfaces_keep_near_their_faces() && all_on_blank &&
                             !is_closed(*first_.surf) && !is_closed(*second_.surf);
    if (only_trimming || along_edges) trap_errors([&] { box_round_faces(along_edges); });
  }

  void box_round_faces(bool along_edges) {
    box_ = get_face_box(first_.face) | get_face_box(second_.face);
    if (!along_edges) return;
    box_ |= get_face_box(first_.stands_for) | get_face_box(second_.stands_for);
    if (info_.box >> box_) box_ = info_.box;
  }

  bool choose_curve() {
    surf_surf_int* const lines = cap_do_intersection(state_, swapped_, first_, second_, box_);
    if (kind_ == int_state_on_blank) {
      add_blank_efints(first_.face, second_.face, box_);
      add_blank_efints(second_.face, first_.face, box_);
    }
    int_edges_surf(first_.face, *second_.surf, second_.stands_for, box_);
    int_edges_surf(second_.face, *first_.surf, first_.stands_for, box_);

    chosen_ = cap_choose_capping_curve(state_, first_, second_, lines, swapped_);
    if (!chosen_.line) {
      if (chosen_.ambiguous && state_->parent()) state_->parent_state()->mark_solution();
      return false;
    }
    if (info_.open_faces->is_blend_face(second_.face)) {
      cap_extend_run_off_curve(chosen_, first_, second_, box_);
      if (tolerance_raised()) cap_raise_vertex_tolerances(second_.face, state_->position(), chosen_.tolerance);
    }
    return true;
  }

  bool tolerance_raised() const { return state_->get_tolerance() < chosen_.tolerance; }

  void imprint(boundary_kind kind, BODY* sheet, bool invert, extra_imprint_selector* selector = nullptr) {
    bool const on_first = kind < int_sheet_on_second;
    extra_[kind] = cap_compute_extra_imprints(
        (on_first ? first_ : second_).face, sheet, (on_first ? second_ : first_).stands_for, chosen_.line, invert, box_,
        state_->position(), tolerance_raised() ? chosen_.tolerance : QELresabs, selector);
    lists_[kind].headers = extra_[kind].get();
  }

  void imprint_blend_sheet(boundary_kind kind, cap_open_faces const* open_faces) {
    tool_imprint_selector selector(first_.face, open_faces);
    imprint(kind, open_faces->body(), true, caps_close_one_sequence() ? &selector : nullptr);
  }

  void imprint_other_sheets() {
    bool const univex = kind_ == int_state_univex;
    bool const on_blank = kind_ == int_state_on_blank;
    cap_open_faces const* const neighbours = info_.open_faces->first_neighbour();
    if (on_blank) imprint_blend_sheet(tool_on_first, info_.open_faces);
    if (neighbours && (univex || on_blank)) imprint_blend_sheet(neighbours_on_first, neighbours);
    if (on_blank || kind_ == int_state_on_blend || (univex && !on_cap(first_.face)))
      imprint(cap_on_first, info_.cap_sheet, false);
    if (univex && !on_cap(second_.face)) imprint(cap_on_second, info_.cap_sheet, false);
    imprint(int_sheet_on_second, info_.active_int_sheet(), univex);
    if (univex) imprint(int_sheet_on_first, info_.active_int_sheet(), true);
    lists_[own_of_first].headers = &first_.crossings;
    lists_[own_of_second].headers = &second_.crossings;

    if (kind_ == int_state_on_cap) {
      // The Boolean will want the records of the face that the cap face was cut from.
      int_edges_surf(first_.stands_for, *second_.surf, second_.stands_for, box_);
      cap_make_ff_int_list(first_.stands_for, second_.face, chosen_.line, nullptr);
    }
  }

  double start_param() const {
    QELinterval const range = path().param_range();
    if (path().closed() && path().eval_position(range.start_pt()) == state_->position())
      return forward() ? range.start_pt() : range.end_pt();
    bool const by_foot = caps_start_at_the_foot_on_an_ellipse() && CUR_is_ellipse(path());
    return by_foot ? path().foot_param(state_->position()) : path().param(state_->position());
  }

  // A terminator may have moved the crossings out of the period that the curve itself answers in.
  double among_crossings(double t) const {
    return path().periodic() ? reduce_to_range(extent_of(*chosen_.line), path().param_period(), t) : t;
  }

  // A touch with the blend sheet may be where the cap has to turn.
  void drop_touches_with_boundaries() const {
    for (boundary_kind const kind : {own_of_first, own_of_second, int_sheet_on_second}) {
      for (ff_header& header : records_of(lists_[kind].headers)) drop_touches(header, state_->position());
    }
  }

  // Whether the blend comes smoothly up to one of its own supports there.
  bool is_at_support(face_face_int const& crossing) const {
    ATTRIB_EXPBLEND const* const marker = find_expblend_attrib(second_.face);
    if (!marker || !marker->imp_blend()) return true;
    FACE const* const touched = face_across(crossing.entering);
    auto const leads_there = [&](COEDGE const* coedge) {
      ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
      if (!segment || !segment->spring()) return false;
      CURVE const* const spring = coedge->edge()->geometry();
      return segment->support()->entity == touched || (spring && spring->equation().test_point_tol(crossing.int_point));
    };
    return std::ranges::any_of(ATTRIB_EXPBLEND::faces_made_for(marker->imp_blend(), info_.open_faces->body()),
                               [&](FACE const* face) { return std::ranges::any_of(coedges_of(face), leads_there); });
  }

  // Where the cap just touches a boss or a hole, it passes that by.
  void drop_passed_touches() const {
    for (ff_header& header : records_of(lists_[own_of_first].headers)) {
      erase_records_if(header.list, [&](face_face_int const& crossing) {
        return crossing.int_point != state_->position() && crossing.before == cont_in && crossing.inside_edge() &&
               is_touch(crossing) && !is_at_support(crossing);
      });
    }
  }

  // The face that cuts the blend off may have a corner there that comes no further than to the cap. What stands on it
  // goes on beside the blend. If the body ended there instead, it would hang together in a line.
  void drop_passed_corners() const {
    int const other_convexity = info_.convex ? cvty_concave : cvty_convex;
    auto const stands_there = [&](COEDGE const* side) {
      return side && (cap_edge_convexity(side->edge()) & other_convexity) != 0;
    };
    for (ff_header& header : records_of(lists_[own_of_first].headers)) {
      erase_records_if(header.list, [&](face_face_int const& crossing) {
        return crossing.int_point != state_->position() && crossing.at_vertex() && crossing.before == cont_in &&
               crossing.after == cont_in && stands_there(crossing.entering) && stands_there(crossing.leaving);
      });
    }
  }

  // False when the lists are ambiguous, or the curve goes on for ever.
  bool find_ends() {
    if (kind_ == int_state_univex) {
      if (caps_pass_corners_that_reach_them()) drop_passed_corners();
      drop_passed_touches();
    }
    if (kind_ == int_state_on_blank) drop_touches_with_boundaries();
    if (kind_ == int_state_on_blend) {
      for (ff_header& header : records_of(lists_[int_sheet_on_second].headers))
        drop_vertices_beside_corners(header, state_->position());
    }
    bool ambiguous = false;
    cap_find_ffis(state_->position(), among_crossings(start_param()), path(), chosen_.direction, lists_, ambiguous,
                  end_tolerance_);
    if (ambiguous) return false;

    auto const crossed = std::ranges::find_if(lists_, [](cap_crossing_list const& list) { return list.end; });
    ends_at_crossing_ = crossed != lists_.end();
    if (ends_at_crossing_ || path().periodic()) {
      end_point_ = ends_at_crossing_ ? crossed->end->int_point : state_->position();
      return true;
    }
    QELinterval const range = path().param_range(box_);
    if (range.empty() || !(forward() ? range.bounded_above() : range.bounded_below())) return false;
    end_point_ = path().eval_position(forward() ? range.end_pt() : range.start_pt());
    return true;
  }

  // Whether that side of a crossing with the blend sheet is clear of what the blend covers.
  bool outside_blend(face_face_int const* crossing, cap_travel_side side) const {
    if (!crossing) return false;
    containment const contained = cap_get_cont(crossing, side, chosen_.direction);
    return contained != cont_in && (contained != cont_unknown || chosen_.line->int_type != int_normal);
  }

  bool follows_wrong_kind_of_edge() const {
    if (ahead_is(start(own_of_second), cont_on)) {
      int const bits =
          cap_edge_convexity(cap_followed(*start(own_of_second), cap_ahead, chosen_.direction).coedge->edge());
      if (!(bits & cvty_tangent) && ((bits & cvty_convex) != 0) == info_.convex) return true;
    }
    face_face_int const *const from = start(own_of_first), *const to = end(own_of_first);
    return (violates(from, at_start) && !in_cusp(*from, start(tool_on_first), cap_ahead) &&
            !leads_through_cusp(*from, to, at_start)) ||
           (violates(to, at_end) && !in_cusp(*to, end(tool_on_first), cap_behind) &&
            !leads_through_cusp(*to, from, at_end));
  }

  bool violates(face_face_int const* crossing, blend_end edge_end) const {
    return cap_check_cvxty_violation(crossing, edge_end == at_start, second_.face, chosen_.line, chosen_.direction,
                                     swapped_, info_.end, info_.convex);
  }

  // Whether the two faces beside the edge that the cap follows are tangent in the corner where it starts or ends. They
  // do not tell there how the cap turns.
  bool in_cusp(face_face_int const& crossing, cap_travel_side side) const {
    if (!crossing.at_vertex() || !caps_may_end_where_faces_become_tangent()) return false;
    auto const [followed, t] = cap_followed(crossing, side, chosen_.direction);
    if (!followed->partner()) return false;
    auto const normal = [at = t](COEDGE const* beside) { return coedge_param_norm(beside, by_sense_of(beside, at)); };
    return parallel(normal(followed), normal(followed->partner()), QELresfit);
  }

  // Whether the cap leaves the blend, or comes to it, in such a corner.
  bool in_cusp(face_face_int const& crossing, face_face_int const* on_tool, cap_travel_side side) const {
    return on_tool && on_tool->int_point == crossing.int_point && in_cusp(crossing, side);
  }

  // Whether there is one on its way, and the faces tell half-way along the edge that it turns as it should.
  bool leads_through_cusp(face_face_int const& crossing, face_face_int const* other, blend_end edge_end) const {
    cap_travel_side const side = edge_end == at_start ? cap_ahead : cap_behind;
    if (!other || !in_cusp(crossing, side)) return false;
    EDGE* const followed = cap_followed(crossing, side, chosen_.direction).coedge->edge();
    if (cap_edge_convexity(followed) & cvty_tangent) return false;
    face_face_int middle = crossing;
    middle.param = 0.5 * (crossing.param + other->param);
    middle.int_point = path().eval_position(middle.param);
    middle.entering_param = closest_point_on_edge(middle.entering->edge(), middle.int_point).param;
    middle.leaving_param = closest_point_on_edge(middle.leaving->edge(), middle.int_point).param;
    if (violates(&middle, edge_end)) return false;
    if (!caps_past_cusps::any()) note_in_record(&run_record::cusps_missed);
    return caps_past_cusps::any();
  }

  bool may_build() const {
    if (ahead_is(sheet_start(), cont_on) || ahead_is(start(own_of_first), cont_out)) return false;
    if (outside_blend(start(tool_on_first), cap_ahead)) return false;
    bool const must_stay_on_first = kind_ == int_state_on_blank || (kind_ == int_state_univex && swapped_);
    if (must_stay_on_first && behind_is(end(own_of_first), cont_out)) return false;

    bool build = true;
    check_other_ffi(start(own_of_second), cap_ahead, chosen_.direction, kind_, chosen_.line, build);
    check_other_ffi(end(own_of_second), cap_behind, chosen_.direction, kind_, chosen_.line, build);
    if (!build) return false;

    if (kind_ == int_state_on_blank) {
      if (!end(tool_on_first) && parent_on_blank() && behind_is(start(tool_on_first), cont_out)) return false;
      if (follows_wrong_kind_of_edge()) return false;
    }
    return sheet_start() || state_->parent() || !second_searches_start_from_the_first() ||
           !first_face_of(info_.active_int_sheet())->loop();
  }

  bool leads_on() const {
    return !ahead_is(sheet_end(), cont_on) && !behind_is(end(own_of_first), cont_out) &&
           !outside_blend(end(tool_on_first), cap_behind) && info_.region.contains(end_point_, -QELresabs);
  }

  // A spring that is only touched cuts nothing off, if the blend goes on to its support beyond that. At a vertex the
  // cap ends, and another one comes from the far side.
  bool touches_spring_on_the_way() const {
    face_face_int const* const touch = end(own_of_second);
    if (!touch || !touch->inside_edge() || !is_touch(*touch)) return false;
    face_face_int const* before = nullptr;
    for (face_face_int const& crossing : records_of(second_.crossings.list)) {
      if (&crossing == touch) break;
      before = &crossing;
    }
    face_face_int const* const ahead = forward() ? touch->next.get() : before;
    return ahead && !(ahead->inside_edge() && find_intercept_att(ahead->entering->edge()));
  }

  // The same where the wall touches the spring's support, and the curve comes to the node between its loops. A side cap
  // goes on along the other loop, back to the support that it has left.
  bool passes_node_on_the_way() const {
    face_face_int const *const from = start(own_of_second), *const node = end(own_of_second);
    if (!from || !from->at_vertex() || !node || !node->inside_edge()) return false;
    if (!path().closed() || path().periodic() || path().eval_position(path().param_range().start_pt()) != end_point_)
      return false;
    return std::ranges::any_of(std::array{from->entering, from->leaving}, [](COEDGE const* coedge) {
      ATTRIB_INTERCEPT const* const open = find_intercept_att(coedge->edge());
      return open && !open->endcap_expected() && open->start_intercept().si_rel != si_out_face &&
             open->end_intercept().si_rel != si_out_face;
    });
  }

  // True when the edge closes the boundary.
  bool suggest_faces_or_close() {
    std::array<face_face_int*, boundary_count> ends;
    std::ranges::transform(lists_, ends.begin(), &cap_crossing_list::end);
    if (kind_ != int_state_univex) ends[own_of_second] = nullptr;
    cap_suggest_next_faces(ends, int_sheet_on_second, info_.end, info_.convex, first_faces_, second_faces_);
    if (ends_at_crossing_) {
      first_faces_.add(first_.face);
      second_faces_.add(second_.face);
    }
    if (kind_ == int_state_univex && blends_may_run_out_together() &&
        (touches_spring_on_the_way() || passes_node_on_the_way()))
      return false;
    return cap_check_complete(end(own_of_first), end(own_of_second), sheet_end(), kind_ == int_state_univex, &info_,
                              first_faces_, second_faces_);
  }

  // Whether the second face lies in the plane of the cap's own, but faces the other way, as the wall beside which a
  // blend stops may do.
  bool lies_behind_cap_face() const {
    int_state const* root = state_;
    while (root->parent_state()) root = root->parent_state();
    FACE const* const own = root->face2();
    return root != state_ && is_PLANE(own->geometry()) && is_PLANE(second_.face->geometry()) &&
           same_surfaces(own->geometry()->equation(), own->sense() == FORWARD, *second_.surf, false);
  }

  bool joins_end() const {
    face_face_int const* const crossing = sheet_end();
    if (!crossing || kind_ != int_state_univex) return true;
    // The blend ends at a corner of the wall beside it. The cap is complete, though its boundary may touch that corner.
    if (springs_end_at_thin_walls() && ahead_is(end(own_of_first), cont_out) && lies_behind_cap_face()) return false;
    bool const meets_univex = crossing->inside_edge() ? coed_univex(crossing->entering)
                                                      : std::ranges::any_of(coedges_round(*crossing), coed_univex);
    return !meets_univex && end_point_ != state_->position();
  }

  // For an edge that comes to the int sheet from behind. True if it can be joined there.
  bool turn_sheet_end_over() {
    face_face_int& crossing = *sheet_end();
    std::swap(crossing.entering, crossing.leaving);
    std::swap(crossing.entering_param, crossing.leaving_param);
    crossing.entering = crossing.entering->partner();
    crossing.leaving = crossing.leaving->partner();
    return crossing.entering->edge() == crossing.leaving->edge();
  }

  void build_edge(bool join_end) {
    double const edge_tolerance = state_->edge() ? state_->edge()->get_tolerance() : 0.0;
    COEDGE* const coedge = cap_build_edge(
        {state_->position(), chosen_.tolerance, sheet_start()}, {end_point_, end_tolerance_, sheet_end()},
        first_face_of(info_.active_int_sheet()), chosen_.line, edge_tolerance, chosen_.direction, info_.end, join_end);
    state_->set_coedge(coedge);
    ATT_CAP_INFO const* const inner = record_side(coedge, false);
    ATT_CAP_INFO const* const outer = record_side(coedge->partner(), true);
    mark_for_copying(coedge);

    EDGE* const edge = coedge->edge();
    cap_add_coincident_efints(edge, first_.stands_for);
    cap_add_coincident_efints(edge, second_.stands_for);
    mark_coi_coed_efints(inner->coi_coedge(), edge);
    mark_coi_coed_efints(outer->coi_coedge(), edge);
    auto const touch_blend_faces = [&](boundary_kind kind) {
      set_tool_efints(edge, /*at_start=*/true, start(kind));
      set_tool_efints(edge, /*at_start=*/false, end(kind));
    };
    if (kind_ == int_state_on_blank) touch_blend_faces(tool_on_first);
    if (kind_ == int_state_univex) {
      touch_blend_faces(own_of_first);
      touch_blend_faces(own_of_second);
    }
  }

  // The external coedge is the one on the side of the first face.
  ATT_CAP_INFO* record_side(COEDGE* coedge, bool external) const {
    cap_step_face const& side = external ? first_ : second_;
    bool const parametric = side.surf->parametric();
    bool const on_first_surface = swapped_ != external;
    std::unique_ptr<pcurve> image =
        parametric ? cap_copy_pcurve((on_first_surface ? chosen_.line->pcur1 : chosen_.line->pcur2).get()) : nullptr;
    int const index = pcurve_index_on(path(), *side.surf, image ? 0 : on_first_surface ? 1 : 2);
    bool const must_fit = parametric && !image && index == 0;

    bool const with_edge = coedge->sense() == FORWARD;
    bool const with_curve = with_edge == forward();
    if (image && !with_curve) image->negate();
    cap_crossing_list const& own = lists_[external ? own_of_first : own_of_second];
    return new ATT_CAP_INFO(coedge, side.face, kind_ == int_state_univex, external, std::move(image),
                            with_curve ? index : -index, cap_copy_ff_int(with_edge ? own.start : own.end),
                            cap_copy_ff_int(with_edge ? own.end : own.start), with_curve, must_fit,
                            chosen_.line->int_type);
  }

  // Off the blend surface, or onto an end cap that is there already.
  bool runs_out() const {
    bool go_on = !cap_out_of_bounds(state_->coedge()->edge(), first_.face, second_.face, info_.open_faces);
    if (kind_ == int_state_univex) {
      check_end_cap_ffi(end(cap_on_first), go_on);
      check_end_cap_ffi(end(cap_on_second), go_on);
    }
    return !go_on;
  }

  std::vector<cap_state_ptr> continuations() {
    if (caps_go_on_over_smooth_edges()) {
      cap_state_ptr const only = kind_ == int_state_on_blank   ? over_smooth_edge()
                                 : kind_ == int_state_on_blend ? back_to_previous_sheet()
                                                               : nullptr;
      if (only) return {only};
    }
    return cap_make_new_states(state_, first_faces_, second_faces_, end(own_of_first), chosen_.direction, path(),
                               end_point_, end_tolerance_);
  }

  cap_state_ptr over_smooth_edge() const {
    if (std::string_view(cap_preference.string()) == "min") return nullptr;
    face_face_int const* const on_tool = end(tool_on_first);
    face_face_int const* const on_second = end(own_of_second);
    if (caps_stop_where_they_join_others() && on_tool && on_second &&
        std::fabs(on_tool->param - on_second->param) < QELresnor &&
        ffi_joins_external(on_tool, info_.end, info_.convex))
      return nullptr;
    return cap_continue_over_smooth_edge(state_, on_second, end_point_, end_tolerance_);
  }

  // When the edge has reached the prolonged smooth edge by which the boundary came onto this face. A face that has
  // closed short of the blend is passed over.
  cap_state_ptr back_to_previous_sheet() {
    if (!sheet_end()) return nullptr;
    auto const reaches = [&](auto const& is_wanted) {
      return std::ranges::any_of(coedges_round(*sheet_end()), [&](COEDGE const* coedge) {
        return std::ranges::any_of(
            std::array{coedge, static_cast<COEDGE const*>(coedge->partner())},
            [&](COEDGE const* side) { return coed_external(side) && is_wanted(cap_face_of(side)); });
      });
    };
    if (!reaches([&](FACE const* beyond) { return beyond && info_.active_faces.lookup(beyond); })) return nullptr;
    do {
      info_.int_sheets.shift_state();
    } while (info_.active_faces.shift_state() &&
             !reaches([&](FACE const* beyond) { return beyond == info_.active_faces.current(); }));
    return make_handle<int_state>(end_point_, first_.face, static_cast<FACE*>(info_.active_faces.current()), &info_,
                                  end_tolerance_, state_);
  }

  int_state* state_;
  int_cap_info& info_;
  int_state_type kind_;
  bool swapped_;  // the second face's surface is the first of the intersection

  cap_step_face first_;
  cap_step_face second_;
  QELbox box_;
  capping_curve chosen_;
  std::array<std::unique_ptr<ff_header>, boundary_count> extra_;
  std::array<cap_crossing_list, boundary_count> lists_;

  QELposition end_point_;
  double end_tolerance_ = QELresabs;
  bool ends_at_crossing_ = false;
  ENTITY_LIST first_faces_;
  ENTITY_LIST second_faces_;
};

// Whether the boundary has been in the same place, on its way between the same faces, twice before.
bool goes_round_in_circles(int_state const* state) {
  int visits = 0;
  for (dfs_state const* each = state->parent(); each; each = each->parent()) {
    auto const* const before = static_cast<int_state const*>(each);
    visits += before->face1() == state->face1() && before->face2() == state->face2() &&
              same_point(before->position(), state->position());
    if (visits == 2) return true;
  }
  return false;
}

}  // namespace

std::vector<cap_state_ptr> take_internal_step(int_state* state) {
  // Backtracking leaves its edges in place, so nothing else would stop a boundary that spirals.
  constexpr int max_edges_of_cap_face = 500;
  if (state->depth() > max_edges_of_cap_face || goes_round_in_circles(state)) return {};
  show_at_break(internal_state_break, [state](RenderingObject* drawing) { show_state(state, drawing); });
  return internal_step(state).run();
}

}  // namespace qel
