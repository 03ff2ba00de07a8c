// One would make the face of the blend between its two ends. But where it ends is only known once both springs have
// been followed along their supports, and the surface mostly goes on beyond. So all of it is made into one face, and
// what does not belong to the edge is cut off.
#include "blnd/blend_stage1_proto/proto_segments.hpp"

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/ends_in_loops.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/degenerate_faces.hpp"
#include "blnd/blend_stage1_proto/end_cap_tidying.hpp"
#include "blnd/blend_stage1_proto/narrow_supports.hpp"
#include "blnd/blend_stage1_proto/proto_cross_curves.hpp"
#include "blnd/blend_stage1_proto/proto_face.hpp"
#include "blnd/blend_stage1_proto/proto_processing.hpp"
#include "blnd/blend_stage1_proto/proto_sections.hpp"
#include "blnd/blend_stage1_proto/proto_start.hpp"
#include "blnd/blend_stage1_proto/sheet_face_splitting.hpp"
#include "blnd/blend_stage1_proto/spring_imprinting.hpp"
#include "blnd/blend_stage1_proto/src/long_springs.hpp"
#include "blnd/blend_stage1_proto/src/meeting_walls.hpp"
#include "blnd/blend_stage1_proto/src/periodic_faces.hpp"
#include "blnd/blend_stage1_proto/src/pointy_ends.hpp"
#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_stage1_proto/src/segment_method.hpp"
#include "blnd/blend_stage1_proto/src/small_end_faces.hpp"
#include "blnd/blend_stage1_proto/src/two_face_caps.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_technology.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/blend_surfaces/blend_spl_sur.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// An edge shorter than this fraction of its curve's period does not go right round.
constexpr double open_edge_fraction = 0.9;

bool complete(contact_pair const& pair) { return pair.entering && pair.leaving; }

bool is_well_before(blend_int const* first, blend_int const* second) {
  return first->param() < second->param() && !same_point(first->point(), second->point());
}

bool holdline_on_left(surface const& sf) {
  auto const* const swept = spl_sur_of<blend_spl_sur>(sf);
  return swept && swept->left_support().has_holdline();
}

// One end of the blend. Its contacts are in the order of the cross coedge there: left first at the start, right first
// at the end.
struct proto_end {
  blend_end which;
  segend* section;
  bl_end_condition condition = bl_end_closed;
  contact_pair contacts = {};
  bool found_apart = false;  // Each by its own position, so that they may not match.
  contact_pair cut = {};     // The ends of the section, if that is so.
};

class proto_segmenter {
 public:
  proto_segmenter(ffblend_geom* geom, ATTRIB_FFBLEND* att, segend* start, segend* end, support_face* left,
                  ffblend_end_flags const& ends, bool check_faces)
      : geom_(geom),
        surface_(*geom->blend_surf),
        att_(att),
        edge_(att->blended_edge()),
        left_(left),
        right_(static_cast<support_face*>(left->next())),
        start_{at_start, start},
        end_{at_end, end},
        check_faces_(check_faces),
        convex_(att->convex()),
        blend_type_(get_blend_type(att)) {
    blend_graph const* graph = current_blend_graph();
    graph_edge_ = graph && edge_ ? graph->find_edge(edge_) : nullptr;
    use_edge_ = graph_edge_ && (!check_faces || edge_lies_between(edge_, left_->face(), right_->face()));
    if (use_edge_) {
      start_.condition = graph_edge_->start_cond_actual(graph_edge_->sense == REVERSED);
      end_.condition = graph_edge_->start_cond_actual(graph_edge_->sense == FORWARD);
    } else if (check_faces) {
      if (ends.open_at_start) start_.condition = bl_end_open;
      if (ends.open_at_end) end_.condition = bl_end_open;
    }
  }

  ffsegment_chain run(blend_seq* seq, bool open, bool keep_faces) {
    imprint_springs();
    if (is_past_a_face_beside_edge()) {
      // The others would be made without it, and then find nothing to meet.
      if (graph_edge_->seq->start_node || graph_edge_->seq->end_node) give_way_to(att_->make_ent_ent_blend());
      return {};
    }
    if (!make_face()) return {};
    bool const was_ring = face_->loop() && face_->loop()->next();
    if (!cut_known_ends() || collapsed(open) || !process(seq)) return {};
    finish_faces(was_ring);

    ffsegment_chain segments =
        make_ffsegment_from_body(att_, geom_, body_.get(), left_, right_, remote_ints.on(), keep_faces);
    if (keep_faces && segments) segments.keep(std::move(body_));
    return segments;
  }

 private:
  support_face* support(blend_side side) const { return side == left_side ? left_ : right_; }

  void imprint(blend_side side) {
    imprint_support(support(side), att_, side, start_.condition, end_.condition, support(opposite(side)));
  }

  void imprint_springs() {
    if (start_.section && end_.section) left_->wanted_stretch = right_->wanted_stretch = stretch_between_sections();
    if (!start_.section && !end_.section && use_edge_) shorten_long_springs(*left_, *right_, edge_);
    auto const* variable = entity_cast<ATTRIB_VAR_BLEND>(att_);
    if (variable && variable->radius_form() == holdline && surface_.parametric()) {
      blend_side const held = holdline_on_left(surface_) ? left_side : right_side;
      support_face* const other = support(opposite(held));
      imprint(opposite(held));
      if (support(held)->imprint_holdline(other)) {
        imprint_far_faces(support(held), att_, held, start_.condition, end_.condition, other);
      } else {
        imprint(held);
      }
    } else {
      imprint(left_side);
      imprint(right_side);
    }
    if (is_alone() && start_.condition == bl_end_open && end_.condition == bl_end_open) {
      for (blend_side const side : {left_side, right_side})
        comes_to_a_point_ |= end_spring_at_meeting_walls(*support(side), *support(opposite(side)), *att_, side);
    }
    trace_imprints(20, "\nImprints initially are:");

    if (graph_edge_ && springs_meet_at_pointed_ends()) clean_up_pointy_end_intercepts(edge_, left_, right_, geom_);
    if (use_edge_ && springs_stop_with_an_open_edge() && springs_outrun_edge()) {
      handle_periodic_blfaces_for_nonperiodic_edges(graph_edge_, left_, right_);
    }
  }

  QELinterval stretch_between_sections() const {
    QELinterval stretch;
    for (proto_end const& end : {start_, end_}) {
      for (blend_side const side : {left_side, right_side}) {
        curve const* spring = support(side)->point_curve->cur();
        if (!is_straight(spring)) return {};
        stretch |= spring->foot_param(end.section->side_pos(side, end.which));
      }
    }
    return stretch;
  }

  bool is_alone() const {
    return use_edge_ && !graph_edge_->prev && !graph_edge_->next && !start_.section && !end_.section;
  }

  // A face may be wide enough for the ball only past the ends of the edge, as the end of a rib that is flush with its
  // plate is, or go on only beyond a gap, as over the teeth of a comb. The ball is then as much too big as for one that
  // is narrow everywhere.
  bool is_past_a_face_beside_edge() const {
    if (!is_alone() || comes_to_a_point_) return false;
    auto const is_past = [&](support_face const* support) {
      return is_past_face_beside_edge(support) &&
             (is_ATTRIB_CONST_ROUND(att_) || ends_at_leaning_wall(support) || is_past_a_bend(support));
    };
    return (is_past(left_) || is_past(right_)) && !touches_both_faces_past_edge();
  }

  // Chamfers that meet in a short edge run away from it aslant. The ball then comes to both of them past its end.
  bool touches_both_faces_past_edge() const {
    curve const* const spring = left_->point_curve->cur();
    if (!spring || !is_straight(spring)) return false;
    double const ends[] = {spring->foot_param(edge_->start_pos()), spring->foot_param(edge_->end_pos())};
    double const low = std::min(ends[0], ends[1]) + QELresfit, high = std::max(ends[0], ends[1]) - QELresfit;
    for (blend_int const* left = left_->first_int(); left && left->next(); left = left->next()) {
      if (left->after() == bl_cont_out) continue;
      for (blend_int const* right = right_->first_int(); right && right->next(); right = right->next()) {
        if (right->after() == bl_cont_out) continue;
        double const from = std::max(left->param(), right->param());
        double const to = std::min(left->next()->param(), right->next()->param());
        if (to - from > QELresfit && (to < low || from > high)) return true;
      }
    }
    return false;
  }

  // The face may go on past the foot of a leaning wall where a blend has taken that away, as at the end of its rim.
  bool ends_at_leaning_wall(support_face const* support) const {
    COEDGE const* const own = side_coedge(edge_, support == left_ ? left_side : right_side);
    return convex_ && own->face() == support->face() && face_ends_at_leaning_wall(own);
  }

  bool is_past_a_bend(support_face const* support) const {
    for (blend_int const* contact = support->first_int(); contact && contact->next(); contact = contact->next()) {
      if (contact->after() != bl_cont_out && qel::is_past_a_bend(edge_, contact, contact->next())) return true;
    }
    return false;
  }

  bool is_past_face_beside_edge(support_face const* support) const {
    curve const* const spring = support->point_curve->cur();
    if (!spring || !is_straight(spring)) return false;
    double const ends[] = {spring->foot_param(edge_->start_pos()), spring->foot_param(edge_->end_pos())};
    double const low = std::min(ends[0], ends[1]), high = std::max(ends[0], ends[1]);
    bool touches = false;
    double const middle = 0.5 * (low + high);
    for (blend_int const* contact = support->first_int(); contact && contact->next(); contact = contact->next()) {
      blend_int const* const next = contact->next();
      if (contact->after() == bl_cont_out) {
        // Past both ends it does touch the face, and what interrupts that beside the edge is to cut it off.
        if (touches && next->after() != bl_cont_out && contact->param() < low && next->param() > high) return false;
        continue;
      }
      if (is_cut_off_past_end(edge_, contact->point(), next->point()) || is_between_bent_walls(edge_, contact, next))
        return false;
      touches = true;
      double const from = std::max(contact->param(), low);
      double const to = std::min(next->param(), high);
      if (to - from <= QELresabs) continue;
      if ((from > middle + QELresabs || to < middle - QELresabs) && is_short(*spring, {from, to}) &&
          ends_at_leaning_wall(support))
        continue;
      if (!is_beyond_gap(support, *spring, {from, to})) return false;
    }
    COEDGE const* const own = side_coedge(edge_, support == left_ ? left_side : right_side);
    return touches && !(own->face() == support->face() && face_ends_aslant_beside(own));
  }

  // Whether it is less than the blend is wide, as where one of the next wall has taken the end of its foot away.
  bool is_short(curve const& spring, QELinterval const& stretch) const {
    double const width = closest_point_on_edge(edge_, spring.eval_position(stretch.mid_pt())).distance;
    return distance(spring.eval_position(stretch.start_pt()), spring.eval_position(stretch.end_pt())) < width;
  }

  bool is_beyond_gap(support_face const* support, curve const& spring, QELinterval const& stretch) const {
    COEDGE const* const own = side_coedge(edge_, support == left_ ? left_side : right_side);
    return own->face() == support->face() && std::ranges::all_of(std::array{0.1, 0.5, 0.9}, [&](double share) {
             return face_ends_before(own, spring.eval_position(stretch.interpolate(share)));
           });
  }

  bool springs_outrun_edge() const {
    auto const periodic = [](curve const* cur) { return cur && cur->periodic(); };
    curve const* path = edge_->geometry() ? &edge_->geometry()->equation() : nullptr;
    return periodic(left_->point_curve->cur()) && periodic(right_->point_curve->cur()) && periodic(path) &&
           edge_->param_range().length() < open_edge_fraction * path->param_period();
  }

  bool make_face() {
    spine_ = make_spine_point_curve(geom_);
    std::vector<spring_stretch> const stretches = known_stretches();
    ends_are_cut_ = !stretches.empty();
    face_ = make_proto_blend_face(left_, surface_, convex_ ? bl_convex : bl_concave, spine_.get(), blend_type_,
                                  graph_edge_, stretches);
    body_.reset(face_->shell()->lump()->body());
    if (!face_->shell()->face()->next()) {
      QEL_TRACE(nblend_module_header, 20, "\nOnly one face in body");
      return false;
    }
    find_expblend_attrib(face_)->set_ffbl_geom(geom_);
    trace_faces(30, "\nBlend faces initially are:\n");
    return true;
  }

  // Where the sections at both ends are known and clear of the boundaries of the supports, the face need not be built
  // any longer, only to be cut there.
  std::vector<spring_stretch> known_stretches() {
    if (!proto_faces_are_made_to_length()) return {};
    for (proto_end* end : {&start_, &end_}) {
      if (!end->section || end->section->tolerant()) return {};
    }
    for (support_face const* each : {left_, right_}) {
      if (!each->point_curve->cur() || each->point_curve->closed()) return {};
    }
    for (proto_end* end : {&start_, &end_}) {
      locate_section(*end);
      if (!complete(end->contacts) || !is_clear_of_boundary(end->contacts.entering) ||
          !is_clear_of_boundary(end->contacts.leaving)) {
        return {};
      }
      if (same_point(end->contacts.entering->point(), end->contacts.leaving->point())) return {};
    }
    auto const [left_start, right_start] = start_.contacts;
    auto const [right_end, left_end] = end_.contacts;
    if (!is_well_before(left_start, left_end) || !is_well_before(right_start, right_end)) return {};
    return {{left_end, left_start}, {right_start, right_end}};
  }

  // The spring from one section right round to the other would be taken for one of no length.
  bool sections_touch_round_a_turn() const {
    if (!complete(start_.contacts) || !complete(end_.contacts)) return false;
    auto const [left_start, right_start] = start_.contacts;
    auto const [right_end, left_end] = end_.contacts;
    auto const goes_round = [](blend_int const* from, blend_int const* to) {
      double const turn = from->support()->point_curve->closed() ? from->support()->point_curve->param_period() : 0.0;
      return turn > 0.0 && to->param() - from->param() > 0.5 * turn;
    };
    // A ball that only turns about a point rests there all the time.
    auto const touch = [](blend_int const* start, blend_int const* end) {
      return start->support()->point_curve->cur() && same_point(start->point(), end->point());
    };
    return (touch(left_start, left_end) && goes_round(right_start, right_end)) ||
           (touch(right_start, right_end) && goes_round(left_start, left_end));
  }

  // False when the two sections coincide, or cross, and leave nothing of the blend.
  bool cut_known_ends() {
    if (!ends_are_cut_) {
      locate_section(start_);
      locate_section(end_);
    }
    if (complete(start_.contacts) && complete(end_.contacts) &&
        same_point(start_.contacts.entering->point(), end_.contacts.leaving->point()) &&
        same_point(start_.contacts.leaving->point(), end_.contacts.entering->point())) {
      att_->set_accept_zero_face_attr(true);
      return false;
    }
    if (sections_touch_round_a_turn()) bl_sys_error(BL_UNFIN_SHEET, edge_);
    for (proto_end* end : {&start_, &end_}) {
      cut_at_section(*end);
      cut_at_joint_above_gap(*end);
      cut_below_tip(*end);
    }
    cut_at_stop(start_);
    cut_at_stop(end_);
    if (use_edge_) {
      for (proto_end const& end : {start_, end_}) end_with_edge(end);
    }
    if (use_edge_ && ends_at_two_faces_are_prepared()) {
      modify_blface_for_twofacecap(geom_, graph_edge_, left_, right_, spine_.get(), start_.section, end_.section,
                                   face_);
    }
    tidy_endcaps(body_.get(), convex_);
    return !face_->is_lost();
  }

  void locate_section(proto_end& end) {
    if (!end.section) return;
    QELposition const first = end.section->side_pos(first_side(end.which), end.which);
    QELposition const second = end.section->side_pos(second_side(end.which), end.which);
    auto const search = [&](bool match_second) {
      return find_blend_int_pair(first, support(first_side(end.which)), second, support(second_side(end.which)),
                                 spine_.get(), end.contacts.entering, end.contacts.leaving, match_second, false);
    };
    // The section of a vertex blend may be oblique.
    end.found_apart = end.condition == bl_end_vertex_blend;
    if (search(!end.found_apart) && same_point(end.contacts.entering->point(), first) &&
        same_point(end.contacts.leaving->point(), second)) {
      return;
    }
    end.found_apart = true;
    search(false);
  }

  void cut_at_section(proto_end& end) {
    if (!complete(end.contacts) || end.section->tolerant()) return;
    COEDGE* opposite = nullptr;
    if (COEDGE* cut = ends_are_cut_ ? coedge_between(end.contacts.entering, end.contacts.leaving)
                                    : find_split_and_discard(face_, end.contacts.entering, end.contacts.leaving,
                                                             convex_, opposite)) {
      disconnect_face_atts(cut);
      make_cross_curve(cut, opposite, surface_, spine_.get(), blend_type_);
    }
    if (end.found_apart) match_within_face(end);
  }

  // A spring changes its face at the smooth edge that leaves the joint with the next blend. Where a hole has taken that
  // edge away, it comes to no contact there, and the ball would go on along its own face.
  void cut_at_joint_above_gap(proto_end& end) {
    if (end.condition != bl_end_closed || !use_edge_ || edge_->start() == edge_->end() ||
        !blends_go_over_into_each_other_above_gaps())
      return;
    // A ball that only turns has no path.
    curve const* path = spine_ ? spine_->cur() : nullptr;
    for (support_face const* each : {left_, right_}) {
      if (!path) path = each->point_curve->cur();
    }
    if (!path) return;
    VERTEX const* const joint = end.which == at_start ? edge_->start() : edge_->end();
    double const t = reduce_to_range(path->param_range(), path->param_period(), path->foot_param(joint->position()));
    left_and_right<std::optional<double>> const above{crossing_above_gap(left_side, end.which, t),
                                                      crossing_above_gap(right_side, end.which, t)};
    if (!above.left && !above.right) return;
    if (!end.section && !cut_across(end, above.left ? *above.left : *above.right)) return;
    for (blend_int* const contact : {end.contacts.entering, end.contacts.leaving}) {
      if (contact && above[contact->support() == left_ ? left_side : right_side])
        contact->set_marker(blend_int_marker::above_gap);
    }
  }

  // Of two edges that meet at the tip of a cone, each has the half of the ball's path that ends just below that.
  void cut_below_tip(proto_end& end) {
    if (complete(end.contacts) || !use_edge_) return;
    if (!graph_edge_->neighbour(graph_edge_->sense == REVERSED ? opposite(end.which) : end.which)) return;
    VERTEX const* const joint = end.which == at_start ? edge_->start() : edge_->end();
    if (!coedge_leading_round_tip(edge_, joint)) return;
    contact_pair const contacts{support(first_side(end.which))->first_int(end.which == at_end),
                                support(second_side(end.which))->first_int(end.which == at_end)};
    COEDGE* const cut = complete(contacts) ? coedge_between(contacts.entering, contacts.leaving) : nullptr;
    if (!cut) return;
    disconnect_face_atts(cut);
    make_cross_curve(cut, nullptr, surface_, spine_.get(), blend_type_);
    end.contacts = contacts;
  }

  bool cut_across(proto_end& end, double t) {
    contact_pair const contacts{support(first_side(end.which))->request_int(t),
                                support(second_side(end.which))->request_int(t)};
    COEDGE* opposite = nullptr;
    COEDGE* const cut = complete(contacts)
                            ? find_split_and_discard(face_, contacts.entering, contacts.leaving, convex_, opposite)
                            : nullptr;
    if (!cut) return false;
    disconnect_face_atts(cut);
    make_cross_curve(cut, opposite, surface_, spine_.get(), blend_type_);
    end.contacts = contacts;
    return true;
  }

  // Where the spring passes the smooth edge in a gap that interrupts that. If the edge ends for good, so does the land,
  // and the ball has to come to rest on something else. `t` is near the place.
  std::optional<double> crossing_above_gap(blend_side which_side, blend_end end, double t) const {
    support_face* const rest = support(which_side);
    curve const* const spring = rest->point_curve->cur();
    COEDGE const* const own = side_coedge(edge_, which_side);
    if (!spring || !own || own->face() != rest->face()) return std::nullopt;
    COEDGE const* const wing = (end == at_start) == (which_side == left_side) ? own->previous() : own->next();
    if (find<ATTRIB_BLEND>(wing->edge()) || !wing->edge()->geometry() || !bl_edge_mid_smooth(wing->edge()))
      return std::nullopt;
    QELposition const joint = (end == at_start ? edge_->start() : edge_->end())->position();
    VERTEX const* const far = same_point(wing->start()->position(), joint) ? wing->end() : wing->start();
    double const left = distance(far->position(), joint);
    constexpr double askew = 1.5;  // how much farther the edge may come to the spring where the walls lean
    if (left > askew * distance(spring->eval_position(t), joint)) return std::nullopt;
    t = crossing_with(wing->edge()->geometry()->equation(), *spring, t);
    QELposition const point = spring->eval_position(t);
    if (left > distance(point, joint)) return std::nullopt;
    if (!goes_on_past_gap(wing) && !(convex_ && is_between_lands(wing, end, point - joint))) return std::nullopt;
    blend_int const* const at_joint = rest->request_int(t);
    return at_joint && (at_joint->out() || ends_gap(wing, point)) ? std::optional(t) : std::nullopt;
  }

  // Of the spring with the line of an edge, which it may pass at an angle.
  static double crossing_with(curve const& line, curve const& spring, double t) {
    constexpr int most_steps = 50;
    for (int step = 0; step < most_steps; ++step) {
      QELposition const point = spring.eval_position(t), foot = line.eval_position(line.foot_param(point));
      if (same_point(point, foot, QELresmch)) break;
      t = spring.foot_param(foot, t);
    }
    return t;
  }

  // A notch is open at its far side. But the ball touches both faces beside it.
  bool is_between_lands(COEDGE const* wing, blend_end end, QELvector const& reach) const {
    blend_edge const* const next = graph_edge_->continuation(end);
    auto const touches = [&](EDGE const* edge, FACE const* face) {
      return std::ranges::any_of(std::array{0.1, 0.3, 0.5, 0.7, 0.9}, [&](double share) {
        QELposition const beside = edge_param_pos(edge, edge->param_range().interpolate(share)) + reach;
        return point_in_face(face->geometry()->equation().find_foot(beside).point, face) != point_outside_face;
      });
    };
    return next && wing->partner() && touches(edge_, wing->face()) && touches(next->edge, wing->partner()->face());
  }

  // Whether the smooth edge goes on just there.
  static bool ends_gap(COEDGE const* wing, QELposition const& point) {
    curve const& path = wing->edge()->geometry()->equation();
    return std::ranges::any_of(coedges_of(wing->loop()), [&](COEDGE const* other) {
      return other != wing && other->edge()->geometry() && bl_edge_mid_smooth(other->edge()) &&
             (same_point(other->start()->position(), point) || same_point(other->end()->position(), point)) &&
             path.test_point_tol(coedge_mid_pos(other));
    });
  }

  static bool goes_on_past_gap(COEDGE const* wing) {
    curve const& path = wing->edge()->geometry()->equation();
    return std::ranges::any_of(coedges_of(wing->loop()), [&](COEDGE const* other) {
      return other != wing && other->edge()->geometry() && path.test_point_tol(coedge_mid_pos(other)) &&
             path.test_point_tol(other->start()->position()) && bl_edge_mid_smooth(other->edge());
    });
  }

  // Across an oblique section, only the contact that lies further in has one opposite it on the face.
  void match_within_face(proto_end& end) const {
    auto& [entering, leaving] = end.contacts;
    end.cut = end.contacts;
    double const turn =
        entering->support()->point_curve->closed() ? entering->support()->point_curve->param_period() : 0.0;
    double const ahead = nearest_periodic(leaving->param(), turn, entering->param()) - entering->param();
    if (end.which == at_start ? ahead > 0.0 : ahead < 0.0) {
      entering = find_matching_blend_int(leaving, support(first_side(end.which)), spine_.get());
    } else {
      leaving = find_matching_blend_int(entering, support(second_side(end.which)), spine_.get());
    }
  }

  COEDGE* coedge_between(blend_int const* from, blend_int const* to) const {
    for (COEDGE* coedge : coedges_of(face_)) {
      ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
      if (segment && segment->start() == from && segment->end() == to) return coedge;
    }
    return nullptr;
  }

  void cut_at_stop(proto_end const& end) {
    ffblend_end const& stop = att_->end_data(end.which);
    if (end.condition != bl_end_open || stop_angle_at(*att_, end.which) <= 0.0) return;
    stopped_endcap_result const cut = make_stopped_endcap(
        edge_, end.which, stop.setback, stop.setback_diff_set ? stop.setback_diff : 0.0, stop.stop_angle, face_,
        support(first_side(end.which)), support(second_side(end.which)), spine_.get(), convex_, surface_);
    // A stop at the very end of the edge may find nothing to cut, and the blend then ends as without it.
    if (cut == stopped_endcap_refused && stop.setback > QELresabs) bl_sys_error(BL_UNFIN_SHEET, edge_);
  }

  void end_with_edge(proto_end const& end) {
    if (end.condition != bl_end_open || stop_angle_at(*att_, end.which) > 0.0) return;
    if (edge_->start() == edge_->end() || (spine_ && !spine_->cur())) return;
    support_entity *const near = support(first_side(end.which)), *const far = support(second_side(end.which));
    if (!convex_) cut_at_small_end_face(edge_, end.which, face_, near, far, spine_.get(), surface_);
    if (blends_end_at_the_floor_of_the_next_edge())
      cut_at_floor_of_next_edge(edge_, end.which, face_, near, far, spine_.get(), surface_, convex_);
  }

  bool collapsed(bool open) {
    if (!narrow_supports_show_by_a_collapsed_face() || !degenerate_face_unlikely_to_suceed_as_FFBLEND(face_, att_)) {
      return false;
    }
    bool const may_wait = collapsed_open_faces_get_a_second_try() && open && att_->attempt_count() <= 0;
    if (!may_wait) att_->set_error_mess(BL_NARROW_SUPPORT);
    return true;
  }

  contact_pair pair_beside_edge() const {
    if (edge_ && (!spine_ || spine_->cur())) {
      double const t = process_proto_start(edge_, surface_, spine_.get(), left_, right_).find();
      if (blend_int* on_left = left_->request_int(t)) return {on_left, right_->request_int(t)};
    }
    return {left_->first_int(), right_->first_int()};
  }

  bool process(blend_seq* seq) {
    bool const has_start = complete(start_.contacts);
    bool const has_end = complete(end_.contacts);
    contact_pair const given = has_start ? start_.contacts : has_end ? end_.contacts : pair_beside_edge();
    if (support_too_narrow()) return false;
    process_proto_blend_face(face_, given, cap_rf(graph_edge_, seq, spine_.get(), convex_, true),
                             {.blend_surface = surface_,
                              .blend_type = blend_type_,
                              .start_definite = has_start || has_end,
                              .end_definite = has_start && has_end,
                              .start_cond = start_.condition,
                              .end_cond = end_.condition,
                              .section = has_start ? start_.cut : end_.cut});
    return true;
  }

  bool support_too_narrow() {
    ATT_BL_ENT_ENT* replacement = nullptr;
    if (!narrow_support_blend(att_, face_, check_faces_, replacement)) return false;
    give_way_to(replacement);
    return true;
  }

  void give_way_to(ATT_BL_ENT_ENT* replacement) {
    if (!replacement) return;
    current_blend_graph()->imp_atts(graph_edge_ ? graph_edge_->seq : nullptr)->add_imp_att(replacement);
    replacement->set_primary(false);
    att_->suspend();
    att_->set_error_mess(BL_NARROW_SUPPORT);
  }

  void finish_faces(bool was_ring) {
    if (bl_tol_hot.on() && pointed_ends_may_be_tolerant()) make_tolerant_pointy_ends(body_.get(), att_);
    if (was_ring) merge_shared_endcaps(body_.get());
    double t = 0.0;
    prop_result const prop = add_prop_to_face(body_.get(), left_, right_, surface_, spine_.get(), blend_type_, convex_,
                                              /*at_start=*/true, t, /*with_curve=*/true);
    if (prop == prop_failed) QEL_TRACE(nblend_module_header, 20, "\nProblem adding prop");
    if (prop == prop_added) QEL_TRACE(nblend_module_header, 40, "\nProp added at %g", t);
    trace_imprints(30, "\nImprints finally are:");
    trace_faces(20, "\nBlend faces finally are:\n");
  }

  void trace_imprints(unsigned level, char const* title) const {
    QEL_TRACE_ITEMS(nblend_module_header, level, title, "\nLeft support:\n",
                    shown(bl_debug_support_entity, left_, trace_detail()), "\nRight support:\n",
                    shown(bl_debug_support_entity, right_, trace_detail()));
  }

  void trace_faces(unsigned level, char const* title) const {
    QEL_TRACE_ITEMS(nblend_module_header, level, title, shown(bl_debug_body, body_.get(), trace_detail()));
  }

  ffblend_geom* geom_;
  surface const& surface_;
  ATTRIB_FFBLEND* att_;
  EDGE* edge_;
  support_face* left_;
  support_face* right_;
  proto_end start_;
  proto_end end_;
  bool check_faces_;
  bool convex_;
  int blend_type_;
  blend_edge* graph_edge_ = nullptr;
  bool use_edge_ = false;
  bool ends_are_cut_ = false;      // The face was made no longer than the sections allow.
  bool comes_to_a_point_ = false;  // Between the walls at its ends.
  std::unique_ptr<bl_point_curve> spine_;
  owned_body body_;
  FACE* face_ = nullptr;
};

}  // namespace

ffsegment_chain edge_ffblend_segments(ffblend_geom* geom, ATTRIB_FFBLEND* att, segend* start, segend* end,
                                      ffblend_end_flags const& ends, blend_seq* seq, bool check_faces) {
  if (uses_proto_faces()) {
    return new_edge_ffblend_segments(geom, att, start, end, seq, ends, true, check_faces);
  }
  return segments_from_spring_intervals(geom, att, start, end, ends);
}

ffsegment_chain new_edge_ffblend_segments(ffblend_geom* geom, ATTRIB_FFBLEND* att, segend* start, segend* end,
                                          blend_seq* seq, ffblend_end_flags const& ends, bool keep_faces,
                                          bool check_faces) {
  int const detail = trace_detail() - 1;
  QEL_TRACE_ITEMS(nblend_module_header, 20, "\n**************************************************",
                  "\nEntering new_edge_ffblend_segments for ", shown(bl_debug_attrib, att, detail),
                  "\nOwning entity:\n", shown(bl_debug_entity, att->owner(), detail),
                  "\nStart segend: ", shown(bl_debug_segend, start, detail),
                  "\nEnd segend: ", shown(bl_debug_segend, end, detail), "\nGeometry:\n",
                  shown(bl_debug_ffblend_geom, geom, detail));

  std::unique_ptr<support_face> supports = geom->blend_surf ? make_support_faces(att, geom, start, end) : nullptr;
  if (!supports) {
    QEL_TRACE(nblend_module_header, 20, "\nNo supports made");
    return {};
  }
  support_face* left = supports.get();
  att->push_supports(std::move(supports));

  ffsegment_chain segments = proto_segmenter(geom, att, start, end, left, ends, check_faces)
                                 .run(seq, ends.open_at_start || ends.open_at_end, keep_faces);
  QEL_TRACE_ITEMS(nblend_module_header, 20, "\nLeaving new_edge_ffblend_segments for ", shown(bl_debug_attrib, att, 1));
  return segments;
}

}  // namespace qel
