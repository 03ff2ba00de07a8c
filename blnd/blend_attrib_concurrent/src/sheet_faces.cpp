// One would march until a spring leaves its face, and end there. But the ball may go on over that boundary. And if the
// face beyond cuts it off, the other spring still runs on, so the surface has to reach until nothing of the section is
// left, or the end could not be capped.
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_attrib_concurrent/mitre_partners.hpp"
#include "blnd/blend_stage1/stage_one_record.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/graph_attributes.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Both directions together.
constexpr int most_steps = 7000;

// How far the march has got on one side. A crossing takes it on:
//
//    on its face ------ the spring leaves the face -------> cut off, by the face beyond
//         |    <----- it comes back over the boundary -----
//         |
//         +--- it passes the continuation of the edge ----> cut off while still on its face
//                                                                         |
//    off its face, with no cap of its own <---- the spring leaves it -----+
//
// In the last state only the other side's cap is left to end the blend.
struct side_progress {
  bool on_face = false;
  bool cut_off = false;

  side_progress past(spring_intercept const& crossing) const {
    bool const stays = crossing.edge_class == spring_intercept::beyond_edge;
    return {stays ? on_face : !on_face, !cut_off};
  }
};

// One direction of the march, from the first slice to where nothing of the section is left or the blend closes.
class march_pass {
 public:
  march_pass(ATTRIB_CONC_BLEND& blend, int& steps, bool carries_on, bool seeks_caps)
      : blend_(blend), march_(*blend.march()), steps_(steps), seeks_caps_(seeks_caps) {
    march_record& march = march_;
    for (int const side : {0, 1}) {
      point_face_containment const where = march.first_slice->containment[side];
      bool const on_face = where == point_inside_face || (carries_on && where == point_boundary_face);
      sides_[side] = {on_face, carries_on && !on_face};
    }
    march.estimate_step_size(march.first_slice, true);
  }

  // Answers the attribute that carries on from there, if any.
  ATTRIB_CONC_BLEND* run() {
    march();
    return next_;
  }

 private:
  void march() {
    watch_for_loop();
    blend_slice* current = march_.first_slice;
    while (current) {
      if (++steps_ > most_steps) sys_error(BL_INTERNAL_ERR);
      march_step const step = march_.get_next_valid_slice(current);
      if (!step.slice) {
        // No ball fits any further, though the supports go on.
        if (sides_[0].on_face || sides_[1].on_face) bl_sys_error(BL_UNFIN_SHEET, blend_.owner());
        return;
      }
      bool const goes_on = step.crossed[0] || step.crossed[1] ? cross(*current, step) : advance(*current, step.slice);
      if (!goes_on) return;
      march_.estimate_step_size(step.slice, false);
      // Only what is left of the section has yet to pass the cap, and beyond a narrow groove the supports go on.
      if (both_cut_off()) march_.step = std::min(march_.step, march_.radius(0.0, 0));
      if (sides_[0].cut_off || sides_[1].cut_off) stay_short_of_start();
      current = step.slice;
    }
  }

  // Behind its caps, a march most of the way round a circle must not overlap itself.
  void stay_short_of_start() {
    if (!is_ellipse(march_.analytic_spine.get())) return;
    blend_slice const* last = march_.first_slice;
    while (last->next) last = last->next;
    auto const& circle = static_cast<ellipse const&>(*march_.analytic_spine);
    double const left = circle.param_period() * circle.major_axis_length() - (last->v - march_.first_slice->v);
    if (left > QELresabs) march_.step = std::min(march_.step, 0.5 * left);
  }

  bool forwards() const { return march_.march_state == march_forwards; }
  bool both_cut_off() const { return sides_[0].cut_off && sides_[1].cut_off; }

  void record_intercepts(blend_slice const& slice) const {
    march_.record_intercepts(slice, {}, {sides_[0].on_face, sides_[1].on_face});
  }

  void watch_for_loop() {
    auto const may_come_round = [&](int side) {
      if (auto const* const edge = entity_cast<EDGE>(march_.support(side)->entity)) return edge->periodic();
      surface const& shape = march_.support_surface[side]->sf();
      return shape.natural_form(u_direction) == PERIODIC || shape.natural_form(v_direction) == PERIODIC;
    };
    if (!may_come_round(0) && !may_come_round(1) && !march_.closed_loop) return;
    blend_slice* last = march_.first_slice;
    blend_slice* third_last = nullptr;
    for (; last->next; last = last->next) {
      if (last->next->next && !last->next->next->next) third_last = last;
    }
    reference_ = forwards() ? march_.first_slice : last;
    if (!forwards() && third_last) update_overlap_box(*third_last, *last, near_start_);
  }

  static point_face_containment containment_of(side_progress const& side) {
    return side.on_face ? point_inside_face : point_outside_face;
  }

  void take_capping(blend_slice const& from, blend_slice& slice) {
    if (!seeks_caps_) return;
    slice.face_slice = true;
    slice.transfer_capping_info(from);
    for (int const side : {0, 1}) {
      if (!sides_[side].cut_off) slice.set_capping_surface(side, nullptr);
    }
    slice.intersect_with_capping_surfaces();
  }

  // Nothing of the section is left, and both springs have been recorded where they left their faces.
  bool beyond_both_boundaries(blend_slice const& slice) const { return both_cut_off() && cut_off(slice); }

  // The box round the start is too small for this step where a boundary was met right behind it.
  bool passes_start(blend_slice const& from, blend_slice const& to) const {
    QELvector const before = reference_->spine_pos - from.spine_pos, beyond = to.spine_pos - reference_->spine_pos;
    QELvector const onwards = march_.direction() * reference_->get_spine_dir();
    return before % onwards > QELresabs && beyond % onwards > -QELresabs &&
           std::max(before.len(), beyond.len()) <= distance(from.spine_pos, to.spine_pos);
  }

  // The faces that cut off the section may end before the edge does, and the blend then goes on beside it.
  bool cut_off(blend_slice const& slice) const {
    // Behind one of two caps nothing is left, wherever the surface of the other goes.
    double const(&cuts)[2] = slice.capping.cap_param;
    bool const behind_one = both_cut_off() && (cuts[0] < 0.0 || cuts[1] < 0.0);
    return (behind_one || slice.endcapped(true)) && !beside_edge(slice);
  }

  bool beside_edge(blend_slice const& slice) const {
    auto const* const edge = entity_cast<EDGE>(blend_.owner());
    if (!edge || !edge->geometry()) return false;
    QELposition const foot = closest_point_on_edge(edge, slice.spine_pos).position;
    return !same_point(foot, edge->start_pos()) && !same_point(foot, edge->end_pos());
  }

  // Answers whether the march goes on.
  bool advance(blend_slice& from, blend_slice* slice) {
    if (march_.turns_on_the_spot()) return false;  // It has turned right round.
    take_capping(from, *slice);
    if (!mitring_ && beyond_both_boundaries(*slice)) return false;
    if (mitring_) left_to_mitre_ -= std::fabs(slice->v - from.v);
    if (mitring_ ? left_to_mitre_ < 0.0 : seeks_caps_ && cut_off(*slice)) {
      for (int const side : {0, 1}) slice->containment[side] = containment_of(sides_[side]);
      record_intercepts(*slice);
      return false;
    }
    if (!reference_) return true;
    if (forwards() && &from == march_.first_slice) {
      update_overlap_box(from, *slice, near_start_);
      return true;
    }
    if (!completed_loop(*slice, near_start_, *reference_, forwards()) && !passes_start(from, *slice)) return true;
    blend_slice* const closing = march_.snap_to_first_slice(*reference_, &from, slice);
    closing->face_slice = true;
    if (forwards()) record_intercepts(*reference_);
    record_intercepts(*closing);
    return false;
  }

  // The owner's edge and vertex stand in for a boundary crossed there.
  bool end_in_a_point(blend_slice& slice) {
    auto* const edge = entity_cast<EDGE>(blend_.owner());
    if (!edge) sys_error(BL_INTERNAL_ERR);
    QELposition const& point = slice.get_spring_pos(0);
    double const t = same_point(point, edge->start_pos()) ? edge->start_param() : edge->end_param();
    boundary_hit const hit{edge, t, point};
    for (int const side : {0, 1}) slice.containment[side] = point_boundary_face;
    march_.record_intercepts(slice, {hit, hit}, {false, false});
    return false;
  }

  bool cross(blend_slice& from, march_step const& step) {
    blend_slice& slice = *step.slice;
    if (slice.pointy_end) return end_in_a_point(slice);
    if (&slice != &from) take_capping(from, slice);
    bool const beyond = beyond_both_boundaries(slice);
    if (beyond && !mitring_) return false;
    boundary_hit hits[2];
    std::array<side_progress, 2> next = sides_;
    for (int const side : {0, 1}) {
      side_progress const before = sides_[side];
      if (step.crossed[side]) next[side] = before.past(*step.crossed[side]);
      bool const over_boundary = next[side].on_face != before.on_face;
      slice.containment[side] = over_boundary ? point_boundary_face : containment_of(before);
      if (step.crossed[side]) hits[side] = meet_boundary(slice, *step.crossed[side], side);
    }
    if (!beyond) march_.record_intercepts(slice, hits, {next[0].on_face, next[1].on_face});
    if (mitring_ && left_to_mitre_ < 0.0) return false;
    if (!mitring_ && seeks_caps_) {
      auto const at_boundary = [&](int side) { return hits[side].edge || hits[side].relation == esr_at_vertex; };
      slice.update_capping_surface_if_at_vertex({at_boundary(0), at_boundary(1)});
      slice.intersect_with_capping_surfaces();
    }
    // A section that lies in its cap, as at the end of a block, is still there. It takes one more step to pass it.
    bool const ends_here = seeks_caps_ && cut_off(slice);
    sides_ = next;
    if (both_cut_off() && slice.capping.sheet_cap_pending) slice.build_sheet_cap_surface();
    bool const rolled = roll_on(slice, hits);
    return !rolled && (mitring_ || !ends_here) && !march_.turns_on_the_spot();
  }

  // The face across the boundary cuts the section off there.
  boundary_hit meet_boundary(blend_slice& slice, spring_intercept const& crossed, int side) const {
    if (crossed.kind == spring_intercept::on_edge) return {nullptr, crossed.this_s, crossed.pos, crossed.relation};
    COEDGE* const coedge = crossed.coedge;
    if (crossed.edge_class == spring_intercept::beyond_edge) {
      slice.set_capping_surface(side, &coedge->partner()->face()->geometry()->equation());
      return {.param = crossed.coedge_par, .point = crossed.pos, .capped_at = coedge};
    }
    double const t = coedge->sense() == FORWARD ? crossed.coedge_par : -crossed.coedge_par;
    if (mitring_ || !seeks_caps_) {
      // The other blend cuts this one off, and no face.
    } else if (!coedge->partner()) {
      slice.set_sheet_capping_info(side, crossed.pos, coedge_param_dir(coedge, crossed.coedge_par));
    } else if (FACE const* const across = coedge->partner()->face(); across && across->geometry()) {
      slice.set_capping_surface(side, &across->geometry()->equation());
    }
    return {coedge->edge(), t, crossed.pos};
  }

  // Hands over to a blend on the supports beyond, if the ball can go on there. If neither side can, the end may be
  // mitred.
  bool roll_on(blend_slice& slice, boundary_hit const (&hits)[2]) {
    ENTITY* onto[2] = {};
    for (int const side : {0, 1}) {
      if (slice.containment[side] == point_boundary_face)
        slice.continue_past_boundary(side, hits[side].edge, onto[side]);
    }
    if (!onto[0] && !onto[1]) {
      look_for_mitre(slice, {hits[0].edge, hits[1].edge});
      return false;
    }
    for (int const side : {0, 1}) {
      // This side ends just where the other one could go on, or the march only reaches through a corner.
      bool const ended = slice.containment[side] == point_boundary_face || mitring_;
      if (slice.containment[side] != point_inside_face && ended && !onto[side]) return false;
      // On the face that cuts off the other side, nothing of the section is left.
      auto const* const face = entity_cast<FACE>(onto[side]);
      if (face && slice.containment[1 - side] == point_outside_face &&
          slice.capping.capping_surface[1 - side] == &face->geometry()->equation())
        return false;
    }
    next_ = blend_.roll_onto_new_supports(slice, onto, hits);
    slice.trunc_slice_list(forwards() ? nullptr : march_.first_slice);
    if (!forwards()) march_.first_slice = &slice;
    return true;
  }

  void look_for_mitre(blend_slice const& slice, EDGE* const (&crossed)[2]) {
    int const end = forwards() ? 1 : 0;
    if (march_.end_kind[end] != end_mitred) {
      mitre_partner const found = find_blend_to_mitre_against(blend_, end);
      march_.mitre_blend[end] = found.blend;
      march_.end_vertex[end] = found.vertex;
      march_.end_kind[end] = found.blend ? end_mitred : end_open;
    }
    if (march_.end_kind[end] != end_mitred) return;
    // A further crossing may tell more, but the blend has come closer to the corner too.
    double const extent = predict_mitre_extent(blend_, end, slice, crossed);
    left_to_mitre_ = mitring_ ? std::min(left_to_mitre_, extent) : extent;
    mitring_ = true;
  }

  ATTRIB_CONC_BLEND& blend_;
  march_record& march_;
  int& steps_;
  bool seeks_caps_;
  ATTRIB_CONC_BLEND* next_ = nullptr;
  bool mitring_ = false;  // The march goes on until the blend reaches through the corner.
  double left_to_mitre_ = 0.0;
  std::array<side_progress, 2> sides_;
  blend_slice const* reference_ = nullptr;
  QELbox near_start_;
};

// Whether both ends have come to the same section, on the two sides of a face's seam.
bool meets_itself(march_record const& march) {
  blend_slice const* last = march.first_slice;
  while (last->next) last = last->next;
  return std::ranges::all_of(std::array{0, 1}, [&](int side) {
    return same_point(march.first_slice->get_spring_pos(side), last->get_spring_pos(side));
  });
}

}  // namespace

ATTRIB_CONC_BLEND::chain_neighbours ATTRIB_CONC_BLEND::march_both_ways(bool seeks_caps) {
  march_record& march = *march_;
  int const begun_as = march.march_state;
  march.find_marching_intercepts();
  march.load_support_discontinuity_lists();
  march.first_slice->face_slice = true;
  chain_neighbours next;
  int steps = 0;
  if (begun_as != march_carries_on_backwards) {
    march.march_state = march_forwards;
    next.forward = march_pass(*this, steps, begun_as == march_carries_on_forwards, seeks_caps).run();
  }
  if (begun_as != march_carries_on_forwards && !march.closed_loop) {
    march.march_state = march_backwards;
    next.backward = march_pass(*this, steps, begun_as == march_carries_on_backwards, seeks_caps).run();
  }
  if (next.forward && next.backward && meets_itself(march)) {
    next.forward->lose();
    next.backward->lose();
    next = {};
    definition_->state = blend_definition::chain_has_closed;
  }
  return next;
}

void ATTRIB_CONC_BLEND::make_or_put_off_vertex_blend(ENTITY_LIST& del_list, BODY* sheet) {
  march_record& march = begin_march();
  if (all_edges_around_vertex_blended()) {
    march.march_state = march_started;
    make_vblend_face(del_list, sheet);
    march.march_state = march_done;
    return;
  }
  put_off();
}

void ATTRIB_CONC_BLEND::put_off() {
  begin_march().march_state = march_put_off;
  blend_graph const* const graph = current_blend_graph();
  if (graph && !graph->imp_atts()->too_many_repeats(this, 0)) {
    move_bl_attrib_to_list_end(this, *graph->imp_atts(), nullptr);
  }
}

bool ATTRIB_CONC_BLEND::ready_to_march(ENTITY_LIST& del_list, BODY* sheet) {
  if (is_VERTEX(owner())) {
    make_or_put_off_vertex_blend(del_list, sheet);
    return false;
  }
  // A blend that rolled onto these supports has begun the march.
  if (march_ && march_->march_state > march_not_begun) return true;
  if (march_ && march_->march_state == march_done) return false;
  if (!march_ && waits_for_chain(*this)) {
    put_off();
    return false;
  }
  double const least = std::min(definition_->radius(0.0, 0), definition_->radius(0.0, 1));
  if (is_zero()) {
    set_cached_geom(make_zero_radius_ffblend_geom().get());
  } else if (least <= QELresabs) {
    bl_sys_error(is_chamfer() ? BL_CHAMF_ZERO_OFFSET : TVX_RADIUS_SMALL, owner());
  } else if (find_start_point()) {
    if (!is_already_covered(sheet)) return true;
    set_covered(true);
  }
  begin_march().march_state = march_done;
  suspend();
  return false;
}

FACE* ATTRIB_CONC_BLEND::make_blend_face(ENTITY_LIST& del_list, BODY* sheet, chain_neighbours& next) {
  next = {};
  if (!ready_to_march(del_list, sheet)) return nullptr;
  next = march_both_ways(false);
  return assemble_the_face(del_list, sheet);
}

FACE* ATTRIB_CONC_BLEND::make_blend_face_2(ENTITY_LIST& del_list, BODY* sheet, chain_neighbours& next) {
  next = {};
  if (!ready_to_march(del_list, sheet)) return nullptr;
  next = march_both_ways();
  return assemble_the_face(del_list, sheet);
}

sheet_faces_result ATTRIB_CONC_BLEND::make_sheet_faces(blend1_data& data, BODY* sheet) {
  if (!definition_) {
    set_error_mess(BL_UNFIN_SHEET);
    return sheet_faces_handled;
  }
  ATTRIB_CONC_BLEND* backward = nullptr;
  chain_neighbours next;
  for (ATTRIB_CONC_BLEND* current = this; current; current = next.forward) {
    current->make_blend_face_2(data.del_list, sheet, next);
    if (!backward) backward = next.backward;
  }
  if (definition_->state == blend_definition::chain_has_closed) {
    if (backward) backward->lose();
    backward = nullptr;
  }
  for (; backward; backward = next.backward) backward->make_blend_face_2(data.del_list, sheet, next);
  cap_chain(data.del_list, sheet);
  note_attempt();
  return sheet_faces_handled;
}

}  // namespace qel
