#include "blnd/blend_api/src/later_blends.hpp"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/mixed_convexity.hpp"
#include "blnd/blend_api/src/group_fixing.hpp"
#include "blnd/blend_api/src/mix_groups.hpp"
#include "blnd/blend_api/src/slanting_ends.hpp"
#include "blnd/blend_api/src/square_ends.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_fix/fix_driver.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/retry_allowance.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Whether the faces beside the edge meet at less than 30 degrees. Another order of the convexities then rounds all of
// it.
bool parts_sharp_corner(EDGE const* edge, VERTEX const* end) {
  constexpr double cosine = 0.866;
  std::vector<FACE*> const walls = faces_of(edge);
  return walls.size() == 2 &&
         dot(sg_get_face_normal(walls[0], end->position()), sg_get_face_normal(walls[1], end->position())) < -cosine;
}

// A round that is carried over the end of an earlier blend comes to nothing if its ball gets stuck there, in the cusp
// between a fillet and a curved wall. It then ends square before that. A fillet would leave a notch there. False
// where no round does so.
bool end_before_earlier_blends(ENTITY const* body, ENTITY_LIST& edges) {
  bool any = false;
  for (EDGE* tail : marked_edges(body, carried_over).array<EDGE>()) {
    std::vector<std::pair<EDGE*, VERTEX*>> before;
    for (VERTEX* vertex : vertices_of(tail)) {
      for (EDGE* edge : edges_around(vertex)) {
        if (edge != tail && edges.contains(edge)) before.emplace_back(edge, vertex);
      }
    }
    ATTRIB_FFBLEND* const blend = before.size() == 1 ? find_ffblend_attrib(before.front().first) : nullptr;
    if (!blend) continue;
    auto const& [edge, vertex] = before.front();
    // Blends at both ends may leave nothing of the edge between them.
    bool const has_room = edge->length() > blend->blend_size(/*at_start=*/true);
    bool const has_cusp =
        std::ranges::any_of(faces_of(edge), [](FACE const* face) { return !is_PLANE(face->geometry()); });
    if (!is_convex(edge) || !has_room || !has_cusp || has_mark(edge, carried_over) || parts_sharp_corner(edge, vertex))
      continue;
    end_square(*blend, vertex == edge->start() ? at_start : at_end);
    lose_attribs<ATTRIB_BLEND>(tail);
    edges.remove(tail);
    any = true;
  }
  return any;
}

// The wall to whose end a blend comes before it has come to that of its edge, as where the first blend has taken the
// lower corner of the wall.
std::optional<blend_side> side_with_end_of_wall(EDGE const* edge, VERTEX const* vertex, EDGE const* next) {
  auto const contacts = contacts_of_blend(edge, edge->curve_range().interpolate(vertex == edge->start() ? 0.0 : 1.0));
  for (blend_side const side : {left_side, right_side}) {
    FACE const* const wall = side_coedge(edge, side)->face();
    if (contacts && is_PLANE(wall->geometry()) && !next->coedge(wall) &&
        point_in_face((*contacts)[side], wall) == point_outside_face)
      return side;
  }
  return std::nullopt;
}

bool touches_wall(EDGE const* edge, blend_side side) {
  return std::ranges::any_of(std::array{0.0, 0.25, 0.5, 0.75, 1.0}, [&](double way) {
    auto const contacts = contacts_of_blend(edge, edge->curve_range().interpolate(way));
    return contacts && point_in_face((*contacts)[side], side_coedge(edge, side)->face()) != point_outside_face;
  });
}

// The blends that end there, with all that are joined to them. The others go on from the end of the wall, where the two
// have no common curve. None where the two are joined elsewhere, too, or where a ball touches nothing of the wall.
ENTITY_LIST blends_up_to_ends_of_walls(ENTITY_LIST const& edges) {
  ENTITY_LIST found, ends, beyond;
  for (EDGE* edge : edges.array<EDGE>()) {
    if (has_mark(edge, carried_over)) continue;
    for (VERTEX* vertex : vertices_of(edge)) {
      for (EDGE* next : edges_around(vertex)) {
        if (next == edge || !has_mark(next, carried_over)) continue;
        std::optional<blend_side> const side = side_with_end_of_wall(edge, vertex, next);
        if (!side) continue;
        if (!touches_wall(edge, *side)) return {};
        found.add(edge);
        ends.add(vertex);
        beyond.add(next);
      }
    }
  }
  for (ENTITY const* member : found) {
    for (VERTEX* vertex : vertices_of(member)) {
      if (ends.contains(vertex)) continue;
      for (EDGE* next : edges_around(vertex)) {
        if (edges.contains(next)) found.add(next);
      }
    }
  }
  return have_common(found, beyond) ? ENTITY_LIST() : found;
}

// Whether the edge turns round the ball at least as tightly as that is round.
bool turns_round_ball(EDGE const* edge, double radius) {
  QELvector inwards;
  for (COEDGE const* coedge : coedges_of(edge)) inwards += (is_convex(edge) ? -1.0 : 1.0) * coedge_start_norm(coedge);
  QELvector const bend = edge_start_curv(edge);
  return dot(bend, inwards) > 0.0 && bend.len() * radius > 1.0 - QELresfit;
}

// A ball that just fills the rounded corner at which its edge ends stands still there, and may find no end. Without the
// corner's edge the round runs on over that by itself. False where none does so.
bool leave_out_last_corners(ENTITY_LIST& edges) {
  bool any = false;
  for (ENTITY* entity : ENTITY_LIST(edges)) {
    EDGE* const tail = entity_cast<EDGE>(entity);  // A vertex may be marked, too.
    ATTRIB_CONST_ROUND const* const round = tail ? find<ATTRIB_CONST_ROUND>(tail) : nullptr;
    if (!round) continue;
    auto const is_listed = [&](EDGE const* edge) { return edge != tail && edges.contains(edge); };
    bool const is_last = std::ranges::count_if(vertices_of(tail), [&](VERTEX const* vertex) {
                           return std::ranges::any_of(edges_around(vertex), is_listed);
                         }) == 1;
    if (!is_last || !turns_round_ball(tail, round->radius())) continue;
    lose_attribs<ATTRIB_BLEND>(tail);
    edges.remove(tail);
    any = true;
  }
  return any;
}

// Whether the ball of a fillet has no room on one of its faces, as that goes over into another fillet.
bool ends_in_earlier_fillet(BODY const* body, ENTITY const* entity) {
  EDGE const* const edge = entity_cast<EDGE>(entity);
  if (!edge || has_mark(edge, carried_over)) return false;
  auto const contacts = contacts_of_blend(edge, edge->curve_range().mid_pt());
  return contacts && std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
           return point_in_body((*contacts)[side], body) == point_inside;
         });
}

}  // namespace

void make_the_rest(ENTITY* body, ENTITY_LIST edges, int& stage) {
  edges.add(marked_edges(body, to_be_made));
  mark_blend_vertices(edges, edges);
  if (edges.empty()) return;
  auto const fix_all_of = [&](ENTITY_LIST& rest) {
    convexities_keep_their_order() ? fix_with_parts(rest, stage, entity_cast<BODY>(body)) : fix_blends(rest, stage);
  };
  auto const fix = [&] { fix_all_of(edges); };
  // Where a fillet has come first, the edge of a round that ends at it runs on round the end of that.
  if (other_convexity_first::any() && blends_may_stop_before_other_faces() && may_end_square(edges)) {
    if (record_run(fix).result.ok()) return;
    end_square(edges);
  }
  if (!blends_may_stop_before_other_faces()) return fix();
  run_record const made = record_run(fix);
  if (made.result.ok()) return;
  auto const can_be_made = [&](auto change) {
    ENTITY_LIST rest = edges;
    auto const fix_changed = [&] {
      if (!change(rest)) check_outcome(made.result);
      fix_all_of(rest);
    };
    return record_run(fix_changed).result.ok();
  };
  if (can_be_made([&](ENTITY_LIST& rest) { return end_before_earlier_blends(body, rest); })) return;
  if (can_be_made(leave_out_last_corners)) return;
  check_outcome(made.result);
}

void make_the_rest_past_walls(ENTITY* body, int& stage) {
  retry_allowance const allowance;
  run_record const together = record_run([&] { make_the_rest(body, {}, stage); });
  if (together.result.ok()) return;
  ENTITY_LIST first = allowance.left() ? blends_up_to_ends_of_walls(marked_edges(body, to_be_made)) : ENTITY_LIST();
  auto const make_in_turn = [&] {
    mark_blend_vertices(first, first);
    fix_blends(first, stage);
    make_the_rest(body, {}, stage);
  };
  if (!first.empty() && record_run(make_in_turn).result.ok()) return;
  auto const fix = [&](BODY const*, ENTITY_LIST edges) {
    mark_blend_vertices(edges, edges);
    fix_blends(edges, stage);
  };
  auto const carry_floors_on = [&] {
    auto* const solid = static_cast<BODY*>(body);
    ENTITY_LIST const rest = marked_edges(solid, to_be_made);
    // An earlier fillet along the floor would not go on with that.
    if (std::ranges::any_of(rest, [&](ENTITY const* each) { return ends_in_earlier_fillet(solid, each); }))
      bl_sys_error(BL_UNFIN_SHEET);
    blend_past_ends_of_floors(solid, rest, fix);
  };
  // To look for caps that are not there costs much.
  bool const may_reshape = convexities_keep_their_order() && is_BODY(body) &&
                           (allowance.left() || pass_planes_low(marked_edges(body, to_be_made)));
  if (!may_reshape || !record_run(carry_floors_on).result.ok()) check_outcome(together.result);
}

}  // namespace qel
