#include "blnd/blend_stage1_protoend_capping/src/external_step.hpp"

#include <algorithm>
#include <array>
#include <optional>
#include <string_view>
#include <vector>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_intersection_lists.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/src/cap_cleanup.hpp"
#include "blnd/blend_stage1_protoend_capping/src/cap_imprint.hpp"
#include "blnd/blend_stage1_protoend_capping/src/fan_walks.hpp"
#include "blnd/blend_stage1_protoend_capping/src/internal_checks.hpp"
#include "blnd/blend_stage1_protoend_capping/src/internal_sheet_run.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

using namespace cap_walks;

namespace {

// The face of the blank that a coedge of the cap lies on. One inside a finished cap face has no record of its own.
FACE* blank_face_of(COEDGE const* coedge) {
  return find_cap_att(coedge) ? cap_face_of(coedge) : cap_face_of(coedge->face());
}

// The next coedge round the outside of the cap.
COEDGE* outer_successor(COEDGE const* coedge, blend_end end) { return along_loop(coedge->partner(), end == at_end); }

template <class Test>
bool any_from(external_cap_state const* state, Test test) {
  for (; state; state = state->parent_state()) {
    if (test(state)) return true;
  }
  return false;
}

// Where the boundary of the last face has closed, its search may have gone on to trim the blend with the face beyond. A
// cap that turns before it gets there has to trim that for itself. But where it comes back to the last face, as behind
// a boss on that, it still gets there. So the trimming is only taken off while the next face is added.
class trimming_ahead {
 public:
  explicit trimming_ahead(BODY* sheet) {
    while (COEDGE* const tip = find_tip(sheet)) {
      if (!take_off(tip)) break;
    }
  }
  trimming_ahead(trimming_ahead const&) = delete;
  trimming_ahead& operator=(trimming_ahead const&) = delete;
  ~trimming_ahead() {
    clean_up_model([this] {
      for (spur const& each : spurs_) lose(each);
    });
  }

  void put_back() {
    for (; !spurs_.empty() && put_back(spurs_.back()); spurs_.pop_back()) continue;
  }

 private:
  // A coedge that ran out to a tip and back, between two that have closed up since.
  struct spur {
    COEDGE *before, *out, *after;
  };

  static COEDGE* find_tip(BODY const* sheet) {
    for (COEDGE* coedge : coedges_of(sheet)) {
      if (coed_univex(coedge) && coedge->next() == coedge->partner()) return coedge;
    }
    return nullptr;
  }

  bool take_off(COEDGE* out) {
    spur const each{out->previous(), out, out->partner()->next()};
    // An edge that is all of its loop leaves nothing to go on with.
    if (each.before == out->partner()) return false;
    cap_link(each.before, each.after);
    each.before->loop()->set_start(each.before);
    out->start()->replace_edge(out->edge(), each.before->edge());
    spurs_.push_back(each);
    return true;
  }

  // False where the corner is gone. The edges there may have been split further on.
  static bool put_back(spur const& each) {
    VERTEX* const corner = each.out->start();
    COEDGE* const before = !each.before->is_lost() && each.before->end() == corner   ? each.before
                           : !each.after->is_lost() && each.after->start() == corner ? each.after->previous()
                                                                                     : nullptr;
    if (!before) return false;
    cap_link(each.out->partner(), before->next());
    cap_link(before, each.out);
    for (COEDGE* side : {each.out, each.out->partner()}) side->set_loop(before->loop());
    cap_make_reachable(corner, each.out->edge());
    return true;
  }

  static void lose(spur const& each) {
    VERTEX* const tip = each.out->end();
    tip->delete_edge(each.out->edge());
    if (tip->count_edges() == 0) tip->lose();
    each.out->edge()->lose();
    each.out->partner()->lose();
    each.out->lose();
  }

  std::vector<spur> spurs_;
};

// Whether the cap has come to the blend nowhere on a face that it has left for another. It would not be taken with
// that, and the way back may lead round every pocket nearby. Only the next face may still cover it, as beside a small
// corner.
bool has_left_blend(external_cap_state* state) {
  ENTITY_LIST off, on;
  for (FACE* part : faces_of(state->cap_sheet())) {
    FACE* const face = cap_face_of(part);
    if (face && face != state->face2()) (lies_off_blend(part, *state->info()->open_faces) ? off : on).add(face);
  }
  return std::ranges::any_of(off, [&](ENTITY const* face) { return !on.contains(face); });
}

bool add_cap_face(external_cap_state* state) {
  BODY* const sheet = state->cap_sheet();
  bool const turned = state->parent() && state->edge();
  std::optional<trimming_ahead> trimming;
  if (sheet && turned && closed_boundaries_stop_caps()) trimming.emplace(sheet);
  COEDGE const* const start = state->start_coedge();
  if (start && blank_face_of(outer_successor(start, state->info()->end)->partner()) == state->face2()) return true;

  BODY* const piece = make_int_sheet(state);
  if (!piece) return false;
  if (!sheet) {
    state->set_cap_sheet(piece);
    return true;
  }
  bool deleted = false;
  if (cap_imprint(piece, sheet, nullptr, /*concave=*/true, at_start, /*may_delete=*/true, deleted,
                  state->info()->face_ints)) {
    if (trimming) trimming->put_back();
    return deleted && !has_left_blend(state);
  }
  cap_delete_body(piece);
  return false;
}

// Whether the record's coedge, at one of its ends, is on the boundary of its face and does not lie outside it.
bool ends_within_face(ATT_CAP_INFO const* record, blend_end end) {
  face_face_int const* const crossing = record->ffi(end);
  return crossing && ((end == at_start) == record->sense() ? crossing->after : crossing->before) != cont_out;
}

// Whether the stretch of the cap's boundary that starts with `along_blend` runs right across the blend faces.
bool crosses_blend(COEDGE const* step, COEDGE const* along_blend, cap_info const& info) {
  ATT_CAP_INFO const* const record = find_cap_att(along_blend);
  if (!record->ffi(opposite(info.end))) {
    ATT_CAP_INFO const* const outer = find_cap_att(step->partner());
    return outer && cap_ffi_on_sheet_boundary(outer->ffi(info.end));
  }
  if (!ends_within_face(record, opposite(info.end)) ||
      cap_runs_past_springs(along_blend->edge(), cap_face_of(along_blend)))
    return false;

  COEDGE const* last = along_blend;
  for (step_limit limit;; limit.step()) {
    COEDGE const* const following = along_loop(last, info.end == at_end);
    if (!cap_face_of(following)) return false;
    if (following == along_blend || !info.open_faces->is_blend_face(cap_face_of(following))) break;
    if (cap_runs_past_springs(following->edge(), cap_face_of(following))) return false;
    last = following;
  }
  return ends_within_face(find_cap_att(last), info.end);
}

// A coedge in each of the other faces round a crossing. They end there if the cap starts at the start of its open
// coedge, and else start there.
std::vector<COEDGE*> fan_beyond(face_face_int const& crossing, blend_end end) {
  std::vector<COEDGE*> fan;
  COEDGE* const start = end == at_start ? crossing.entering : crossing.leaving;
  step_limit limit;
  for (COEDGE* coedge = start; coedge; limit.step()) {
    COEDGE* across = coedge->partner();
    if (!across && !crossing.inside_edge()) {
      // Round the other way, to the far side of an open fan.
      for (across = along_loop(coedge, end == at_start); across->partner(); limit.step())
        across = along_loop(across->partner(), end == at_start);
    }
    coedge = !across || crossing.inside_edge() ? across : along_loop(across, end == at_end);
    if (!coedge || coedge == start) break;
    fan.push_back(coedge);
  }
  return fan;
}

// A chamfer cuts the surface of its support. A cap that came back into that would run along the chamfer and not cross
// it.
bool is_for_chamfer(external_cap_state const* state) {
  FACE const* const open = state->info()->open_faces->face(0);
  ATTRIB_EXPBLEND const* const made = open ? find_expblend_attrib(open) : nullptr;
  return made && is_chamfer(made->imp_blend());
}

bool lie_in_one_surface(FACE const* first, FACE const* second) {
  if (!first || !first->geometry() || !second->geometry()) return false;
  surface const &own = first->geometry()->equation(), &other = second->geometry()->equation();
  return same_surfaces(own, false, other, false) || same_surfaces(own, true, other, false);
}

bool may_turn_onto(COEDGE const* turn, external_cap_state const* state, COEDGE const* next_outer) {
  FACE const* const face = turn->face();
  if (face == blank_face_of(next_outer->partner()) || face == state->face2()) return false;
  int const bits = cap_edge_convexity(turn->edge());
  if (!(bits & (state->info()->convex ? cvty_concave : cvty_convex)) || (bits & cvty_knife)) return false;
  if (bits & cvty_tangent) {
    auto const borders_face = [face](COEDGE const* coedge) { return cap_face_of(coedge->partner()) == face; };
    if (!caps_may_turn_over_smooth_edges() || std::ranges::any_of(ring_of(state->coedge()), borders_face)) return false;
  }
  COEDGE const* const coincident = find_cap_att(next_outer)->coi_coedge();
  if (coincident && coincident->edge() == turn->edge()) return false;
  bool const is_chamfered = is_for_chamfer(state);
  return !any_from(state, [&](external_cap_state const* earlier) {
    return earlier->face1() == face || (is_chamfered && lie_in_one_surface(earlier->face1(), face));
  });
}

// Whether the boundary has come to the end of the blended edge, where the tip of a boss parts that from another edge
// between the same surfaces, and goes on over the face beside both. The side of the boss then cuts the blend off from
// one support to the other.
bool passes_a_tip(external_cap_state const* state, VERTEX const* corner, FACE const* next) {
  FACE const* const open = state->info()->open_faces->face(0);
  ATTRIB_EXPBLEND const* const made = open ? find_expblend_attrib(open) : nullptr;
  auto const* const blend = made ? entity_cast<ATTRIB_FFBLEND>(made->imp_blend()) : nullptr;
  EDGE const* const edge = blend ? blend->blended_edge() : nullptr;
  COEDGE const* const own = edge && next ? edge->coedge(next) : nullptr;
  if (!own || !own->partner() || !caps_end_at_tips()) return false;
  auto const goes_on = [&](EDGE const* other) {
    COEDGE const* const beyond = other == edge ? nullptr : other->coedge(next);
    return beyond && beyond->partner() && lie_in_one_surface(face_across(own), face_across(beyond));
  };
  return std::ranges::any_of(vertices_of(edge), [&](VERTEX* end) {
    return same_point(end->position(), corner->position()) && std::ranges::any_of(edges_around(end), goes_on);
  });
}

std::vector<cap_state_ptr> next_states(external_cap_state* state, COEDGE const* next_outer) {
  cap_info* const info = state->info();
  VERTEX const* const corner = vertex_at(state->coedge(), opposite(info->end));
  auto const child_between = [&](FACE* first, FACE* second) -> cap_state_ptr {
    return make_handle<external_cap_state>(corner->position(), first, second, info,
                                           std::max(corner->get_tolerance(), QELresabs), state);
  };
  FACE* const next_face = cap_face_of(next_outer);
  if (coed_univex(next_outer)) return {child_between(next_face, cap_face_of(next_outer->partner()))};

  std::vector<cap_state_ptr> children;
  ATT_CAP_INFO const* const outer = find_cap_att(state->coedge()->partner());
  if (face_face_int const* const crossing = outer && !info->ends_at_plane_stop ? outer->ffi(info->end) : nullptr) {
    for (COEDGE const* turn : fan_beyond(*crossing, info->end)) {
      if (!may_turn_onto(turn, state, next_outer)) continue;
      children.push_back(child_between(face_across(turn), turn->face()));
      children.back()->set_edge(turn->edge(), cap_sharp_edge);
    }
  }

  std::string_view const preference = cap_preference.string();
  if (next_face) {
    bool const comes_first = preference == "min" || passes_a_tip(state, corner, next_face);
    children.insert(comes_first ? children.begin() : children.end(),
                    child_between(next_face, blank_face_of(next_outer->partner())));
  }
  if (preference == "old") {
    std::ranges::stable_partition(
        children, [info](cap_state_ptr const& child) { return child->face2() == info->preferred_face; });
  }
  return children;
}

bool close_at_apex(FACE* face) {
  surface const& shape = face->geometry()->equation();
  if (!is_cone(&shape) || is_cylinder(&shape) || face->loop()->next()) return false;
  if (get_loop_type(face->loop()) < loop_u_separation) return false;
  auto* const apex = new VERTEX(new APOINT(as<cone>(shape).get_apex()));
  auto* const coedge = new COEDGE(new EDGE(apex, apex));
  cap_link(coedge, coedge);
  add_loop(face, new LOOP(coedge));
  return true;
}

bool is_bounded(FACE* face) {
  if (!face->geometry()) return true;
  if (!face->loop()) return false;
  surface const& shape = face->geometry()->equation();
  if (face->loop()->next() || !(shape.periodic_u() || shape.periodic_v())) return true;
  bool valid = false;
  return trap_errors([&] { valid = validate_face_loops(face); }).ok() ? valid : close_at_apex(face);
}

}  // namespace

bool lies_off_blend(FACE const* part, cap_open_faces const& open_faces) {
  auto const borders_blend = [&](COEDGE const* side) {
    return std::ranges::any_of(std::array{side, static_cast<COEDGE const*>(side->partner())}, [&](COEDGE const* each) {
      FACE const* const beside = each ? cap_face_of(each) : nullptr;
      return beside && open_faces.is_blend_face(beside);
    });
  };
  auto const is_smooth = [](COEDGE const* side) { return (cap_edge_convexity(side->edge()) & cvty_tangent) != 0; };
  std::vector<COEDGE*> const boundary = coedges_of(part);
  if (std::ranges::any_of(boundary, borders_blend)) return false;
  auto const smooth_sides = std::ranges::count_if(boundary, is_smooth);
  if (smooth_sides != 1) return smooth_sides == 0;
  // It goes on into a part that gets to the blend, while a third one may cut it off short of that.
  ENTITY_LIST other_parts;
  for (COEDGE const* side : boundary) {
    FACE* const beyond = side->partner() ? side->partner()->face() : nullptr;
    if (beyond && beyond != part) other_parts.add(beyond);
  }
  return other_parts.count() < 2;
}

COEDGE* find_this_step_coedge(external_cap_state* state) {
  for (COEDGE* coedge : coedges_of(state->cap_sheet())) {
    if (vertex_at(coedge, state->info()->end)->position() != state->position()) continue;
    FACE const* const own = cap_get_face(coedge);
    FACE const* const face = find_cap_att(own) ? cap_face_of(own) : own;
    if (face == state->face2() && cap_get_face(coedge->partner()) == state->face1()) return coedge;
  }
  return nullptr;
}

bool external_cap_state::process_solution_loops() { return std::ranges::all_of(faces_of(cap_sheet()), is_bounded); }

std::vector<cap_state_ptr> external_cap_state::get_children() {
  if (!face2() || !info()->region.contains(position(), -QELresabs)) return {};
  if (any_from(parent_state(), [this](cap_state const* earlier) { return earlier->position() == position(); }))
    return {};
  if (!add_cap_face(this)) return {};

  set_coedge(find_this_step_coedge(this));
  if (!coedge()) return {};
  COEDGE const* const next_outer = outer_successor(coedge(), info()->end);
  if (!find_cap_att(next_outer)) return {};

  FACE const* const next_face = cap_face_of(next_outer);
  if (!next_face || !info()->open_faces->is_blend_face(next_face)) return next_states(this, next_outer);
  mark_solution(crosses_blend(coedge(), next_outer, *info()) && process_solution_loops());
  return {};
}

}  // namespace qel
