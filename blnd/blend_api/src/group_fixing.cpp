#include "blnd/blend_api/src/group_fixing.hpp"

#include <algorithm>
#include <array>
#include <functional>
#include <optional>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/src/crossing_pairs.hpp"
#include "blnd/blend_api/src/joined_parts.hpp"
#include "blnd/blend_api/src/mix_groups.hpp"
#include "blnd/blend_api/src/parts_in_turn.hpp"
#include "blnd/blend_api/src/rounded_flats.hpp"
#include "blnd/blend_api/src/separate_blends.hpp"
#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_fix/fix_driver.hpp"
#include "blnd/blend_fix/ways.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/request_start.hpp"
#include "blnd/blend_util_init/retry_allowance.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Beside a flat, two blends may go on below the one at its foot, and be one.
bool are_made_as_one_below_fillet(ENTITY_LIST const& group,
                                  std::function<void(BODY const*, ENTITY_LIST const&)> const& fix) {
  auto* const body = entity_cast<BODY>(get_owner(group.first()));
  return body && record_run([&] { blend_edges_below_fillet(body, group, fix); }).result.ok();
}

// Whether the blend touches both faces beside the edge, and a ball neither of them at its far end.
bool has_room_on_its_faces(EDGE const* edge) {
  bool const may_end_with_face = is_chamfer(find<ATTRIB_BLEND>(edge));
  auto const contacts = contacts_of_blend(edge, edge->curve_range().mid_pt());
  return contacts && std::ranges::all_of(std::array{left_side, right_side}, [&](blend_side side) {
           point_face_containment const place = point_in_face((*contacts)[side], side_coedge(edge, side)->face());
           return place == point_inside_face || (may_end_with_face && place != point_outside_face);
         });
}

// Blends that run into each other may have no place in one sheet, but on copies they meet in a ridge.
bool are_crossing_blends(ENTITY_LIST const& group) {
  auto const has_room = [](ENTITY* entity) {
    bool const suits = find<ATTRIB_CONST_ROUND>(entity) || find<ATTRIB_CONST_CHAMFER>(entity);
    EDGE const* const edge = suits ? entity_cast<EDGE>(entity) : nullptr;
    return edge && (has_mark(edge, carried_over) || has_room_on_its_faces(edge));
  };
  return std::ranges::all_of(group, has_room) && (has_crossing_parts(group) || meet_in_plain_mitres(group));
}

// Whether two are carried over one blend of the first group, and come near to each other there, though the ball of one
// at least has room beside its own edge.
bool come_near_on_first_blend(ENTITY_LIST const& group) {
  std::vector<EDGE*> own, tails;
  for (ENTITY* entity : group) {
    if (is_EDGE(entity) && find_ffblend_attrib(entity))
      (has_mark(entity, carried_over) ? tails : own).push_back(static_cast<EDGE*>(entity));
  }
  auto const region_of = [](EDGE* edge) {
    return enlarge_box(get_edge_box(edge), find_ffblend_attrib(edge)->blend_size(/*at_start=*/true));
  };
  auto const are_near = [&](EDGE* one, EDGE* other) {
    return std::ranges::any_of(faces_of(one), [&](FACE const* face) { return other->coedge(face) != nullptr; }) &&
           (region_of(one) && region_of(other));
  };
  return std::ranges::any_of(own, has_room_on_its_faces) && std::ranges::any_of(tails, [&](EDGE* one) {
           return std::ranges::any_of(tails, [&](EDGE* other) { return one != other && are_near(one, other); });
         });
}

// Whether two blends meet at a corner of a small face, as between three chamfers, and touch it nowhere both at once.
// The first would leave the second nothing of it, whose ball would then rest on what is beyond.
bool cross_beyond_the_face_between(ENTITY_LIST const& group) {
  auto const line_on = [](FACE const* face, EDGE const* edge) -> std::optional<straight> {
    double const middle = edge->curve_range().mid_pt();
    auto const contacts = is_linear_edge(edge) ? contacts_of_blend(edge, middle) : std::nullopt;
    if (!contacts) return std::nullopt;
    return straight((*contacts)[side_coedge(edge, left_side)->face() == face ? left_side : right_side],
                    edge_mid_dir(edge));
  };
  // Round a corner that stands out into the face they would meet past the corner.
  auto const touch_nowhere = [&](FACE const* face, VERTEX const* corner, EDGE const* one, EDGE const* other) {
    std::optional<straight> const first = line_on(face, one), second = line_on(face, other);
    if (!is_PLANE(face->geometry()) || !first || !second) return false;
    QELvector const square = cross(first->direction, second->direction);
    if (square.len() < QELresnor) return false;
    double const way =
        dot(cross(second->root_point - first->root_point, second->direction), square) / dot(square, square);
    QELposition const meeting = first->root_point + way * first->direction;
    QELvector const inwards = edge_mid_pos(one) - corner->position();
    return dot(meeting - corner->position(), inwards) > 0.0 && point_in_face(meeting, face) != point_inside_face;
  };
  return std::ranges::any_of(group, [&](ENTITY* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    return edge && std::ranges::any_of(vertices_of(edge), [&](VERTEX const* corner) {
             return std::ranges::any_of(edges_around(corner), [&](EDGE const* next) {
               return next != edge && group.contains(next) &&
                      std::ranges::any_of(faces_of(edge), [&](FACE const* face) {
                        return next->coedge(face) && touch_nowhere(face, corner, edge, next);
                      });
             });
           });
  });
}

bool is_beside_new_face(ENTITY const* entity) {
  return is_EDGE(entity) && std::ranges::any_of(faces_of(entity), [](FACE const* face) {
           return face->serial_number() >= first_serial_of_request;
         });
}

bool are_constant_rounds(ENTITY_LIST const& group) {
  return std::ranges::all_of(group, [](ENTITY const* entity) { return find<ATTRIB_CONST_ROUND>(entity) != nullptr; });
}

// A group whose blends have failed together.
struct failed_group {
  ENTITY_LIST const& group;
  int& stage;
  BODY* body_for_copies;  // or null
  retry_allowance const& allowance;
  run_record const& together;

  void fix_in_parts() const;

 private:
  void fix(ENTITY_LIST const& part) const { fix_blends(part, stage); }
  bool has_no_sheet() const { return !qelorvo_boolean_errmod.owns(together.code()); }
  bool has_solid() const { return body_for_copies && is_solid_body(body_for_copies); }
  bool fixes_those_that_met() const;
  bool fixes_separate_parts() const;
  bool fixes_ridges_for_mitres() const;
  bool fixes_sequences_past_face_between() const;
  bool fixes_equals_side_by_side() const;
};

void failed_group::fix_in_parts() const {
  if (fixes_those_that_met()) return;
  auto const fix_part = [&](BODY const*, ENTITY_LIST const& part) { fix(part); };
  if (allowance.left() && are_made_as_one_below_fillet(group, fix_part)) return;
  if (fixes_separate_parts() || fixes_ridges_for_mitres()) return;
  // The first group may have left a wall so low that the ball no longer rests on it where two of these meet, or both
  // balls roll on over the same new edge there, and the Boolean finds them in each other's way. And a blend that goes
  // on round the end of an older one may need a ball of its own.
  bool const may_be_divided = can_be_divided_at_mitres(group, together) || has_chain_for_one_ball(group, together) ||
                              (!has_no_sheet() && meet_in_pairs(group) && are_constant_rounds(group));
  auto const is_chamfer = [](ENTITY const* entity) { return find<ATTRIB_CONST_CHAMFER>(entity) != nullptr; };
  bool const have_ridge = (has_no_sheet() || std::ranges::all_of(group, is_chamfer)) && are_crossing_blends(group);
  if (!allowance.left() || !(may_be_divided || have_ridge)) check_outcome(together.result);
  if ((may_be_divided && fixes_sequences_past_face_between()) || fixes_equals_side_by_side()) return;
  run_record const in_turn =
      may_be_divided ? fix_sequences_in_turn(group, allowance, [&](ENTITY_LIST const& part) { fix(part); }) : together;
  if (in_turn.result.ok()) return;
  // The first fillet in a slot may leave the other no place. On copies both would have one, unlike narrower ones, which
  // are made in turn.
  bool const have_place = in_turn.code() != BL_BLEND_TOO_BIG;
  bool const may_cross = have_place && has_solid() &&
                         (have_ridge || (!has_no_sheet() && (!are_all_in_touch(group) || meet_in_plain_mitres(group))));
  if (!may_cross || !allowance.left()) check_outcome(in_turn.result);
  run_record const in_ridges = record_run([&] { blend_stretches_apart(body_for_copies, group, fix_part); });
  if (!in_ridges.result.ok()) check_outcome(in_turn.result);
}

// Of fillets that only touch, the first would move the wall at which the second ends. So would it where they cross only
// beside the end of the face between them, which the first group has rounded.
bool failed_group::fixes_those_that_met() const {
  if (!body_for_copies || !allowance.left() || !has_separate_parts(group)) return false;
  bool const have_met = together.code() == BL_MITRE_AWRY || together.code() == BL_BLEND_FACES_INTSECT ||
                        ((together.code() == BL_UNFIN_SHEET || (!has_no_sheet() && !has_crossing_parts(group))) &&
                         come_near_on_first_blend(group));
  auto const divide_part = [&](BODY const*, ENTITY_LIST const& part) { fix_with_parts(part, stage); };
  return have_met && record_run([&] { fix_parts_on_copies(body_for_copies, group, divide_part); }).result.ok();
}

// Beside those of the other group, or older ones, one blend may need a way to make its sheet that does not suit the
// others. Or two of them cross where they end, past the corners of a face that lies between them, as a chamfer's does.
bool failed_group::fixes_separate_parts() const {
  return allowance.left() && has_separate_parts(group) && !has_crossing_parts(group) &&
         fix_parts_in_turn(group, allowance, [&](ENTITY_LIST const& part) { fix(part); }).result.ok();
}

// A wall that the first group has made lower may leave two rounds no mitre, which on copies still meet in a ridge.
// Where it is only just too low, the mitre has an open end. Where they touch across it, they may find no cap. Those
// that stay together there may have to be made in parts. And those of an outline may cross on a land that is too narrow
// for both.
bool failed_group::fixes_ridges_for_mitres() const {
  bool const is_open_mitre = together.code() == BL_UNFIN_SHEET && together.faces_outgrown && !together.edge_followed &&
                             std::ranges::any_of(group, is_beside_new_face) && !cross_side_by_side(group);
  bool const may_lack_mitres = together.code() == BL_MITRE_AWRY || together.code() == BL_CAP_COMPLEX ||
                               together.code() == TVX_CAP_COMPLEX || together.code() == BL_BLEND_FACES_INTSECT ||
                               together.code() == BOOL_INCONSISTENT_RELATIONS || is_open_mitre;
  auto const divide_part = [&](BODY const*, ENTITY_LIST const& part) { fix_with_parts(part, stage); };
  auto const make_apart = [&] {
    run_record const made = record_run([&] { blend_stretches_apart(body_for_copies, group, divide_part); });
    check_outcome(made.result);
    // A hole beside the edge may have kept one of them from going on to its end.
    if (is_open_mitre && made.made_in_parts) bl_sys_error(BL_UNFIN_SHEET);
  };
  return may_lack_mitres && allowance.left() && has_solid() && meet_in_plain_mitres(group, /*or_in_patches=*/true) &&
         record_run(make_apart).result.ok();
}

bool failed_group::fixes_sequences_past_face_between() const {
  if (!has_solid() || !are_constant_rounds(group) || !cross_beyond_the_face_between(group)) return false;
  auto const fix_part = [&](BODY const*, ENTITY_LIST const& part) { fix(part); };
  auto const fix_apart = [&] { blend_sequences_apart(body_for_copies, group, fix_part); };
  return run_free_of_charge([&] { return record_run(fix_apart); }).result.ok();
}

// On what the first of two equals has left of the face between them, the ball of the other may find another place.
bool failed_group::fixes_equals_side_by_side() const {
  auto const fix_part = [&](BODY const*, ENTITY_LIST const& part) { fix(part); };
  return convexities_keep_their_order() && has_solid() && have_one_size(group) && cross_side_by_side(group) &&
         are_crossing_blends(group) &&
         record_run([&] { blend_stretches_apart(body_for_copies, group, fix_part); }).result.ok();
}

// Blends that would cross are made in turn, and meet what the others have left, as in a request for each.
void fix_mix_group(ENTITY_LIST const& group, int& stage) {
  auto const fix = [&](ENTITY_LIST const& blended) { fix_blends(blended, stage); };
  if (!crossing_networks_are_made_in_turn()) return fix(group);
  if (!has_crossing_parts(group)) return fix_with_parts(group, stage, entity_cast<BODY>(get_owner(group.first())));
  if (are_made_as_one_below_fillet(group, [&](BODY const*, ENTITY_LIST const& part) { fix(part); })) return;
  check_outcome(fix_parts_in_turn(group, retry_allowance(), fix).result);
}

}  // namespace

void fix_with_parts(ENTITY_LIST const& group, int& stage, BODY* body_for_copies) {
  retry_allowance const allowance;
  run_record const together = record_run([&] { fix_blends(group, stage); });
  if (!together.result.ok()) failed_group{group, stage, body_for_copies, allowance, together}.fix_in_parts();
}

ENTITY_LIST make_mix_group(ENTITY const* body, ENTITY_LIST const& group, int& stage, ENTITY_LIST const& first_halves) {
  ENTITY_LIST old_faces(faces_of(body));
  ENTITY_LIST const old_edges(edges_of(body));
  for (ENTITY const* face : first_halves) old_faces.remove(face);
  fix_mix_group(group, stage);

  ENTITY_LIST new_edges;
  for (FACE* face : faces_of(body)) {
    if (!old_faces.contains(face)) get_edges(face, new_edges);
  }
  // A cap at a vertex blend hands the blends that wait there on to its own edge, which must then be made with them.
  for (ENTITY* edge : new_edges) {
    if (!old_edges.contains(edge) && find<ATTRIB_BLEND>(edge)) add_group_mark(edge, to_be_made);
  }
  return new_edges;
}

}  // namespace qel
