#include "blnd/blend_api/src/ways_on_changed_walls.hpp"

#include <algorithm>

#include "blnd/blend_api/src/fixing_order.hpp"
#include "blnd/blend_api/src/flat_walls.hpp"
#include "blnd/blend_api/src/floor_ends.hpp"
#include "blnd/blend_api/src/low_steps.hpp"
#include "blnd/blend_api/src/marked_blends.hpp"
#include "blnd/blend_api/src/request_under_way.hpp"
#include "blnd/blend_api/src/slight_steps.hpp"
#include "blnd/blend_api/src/tangent_walls.hpp"
#include "blnd/blend_api/src/wall_joints.hpp"
#include "blnd/blend_api/src/ways_to_blend.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/counted_scope.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// While one of these lives, no more walls are made tangent.
class tangent_walls_in_place : public counted_scope<tangent_walls_in_place> {};

// While the parts of walls are joined. Joints that are left then cannot be taken away.
class walls_joined : public counted_scope<walls_joined> {};

bool may_pass_low_steps(marked_blends const& blends) {
  return !low_steps_settled::any() && blends.may_reshape && blends_pass_low_steps() && blends.lie_on_solid() &&
         std::ranges::all_of(blends.entities, is_EDGE);
}

bool come_to_joints(marked_blends const& blends) {
  return joints_meet(blends.entities) ||
         (blends_on_whole_walls_are_those_of_plain_ones() && joints_lie_beside_wide_blends(blends.entities));
}

bool walls_can_be_laid_flat(marked_blends const& blends) {
  return blends.may_reshape && walls_may_be_laid_flat() && blends.lie_on_solid();
}

bool walls_can_be_made_tangent(marked_blends const& blends) {
  return blends.may_reshape && walls_may_be_made_tangent() && blends.lie_on_solid() && !tangent_walls_in_place::any();
}

bool walls_can_be_joined(marked_blends const& blends) {
  return !walls_joined::any() && !wall_joints_near(blends.body, blends.entities).edges.empty();
}

double greatest_size(marked_blends const& blends) {
  double size = 0.0;
  for (ENTITY const* entity : blends.entities) {
    if (auto const* const blend = is_EDGE(entity) ? find<ATTRIB_FFBLEND>(entity) : nullptr)
      size = std::max({size, blend->blend_size(true), blend->blend_size(false)});
  }
  return size;
}

run_record run_past_low_steps(marked_blends& blends, edge_pieces pieces) {
  auto const blend_rest = [&](ENTITY_LIST const& left) {
    low_steps_settled const settled;
    asked_blends::replacement const again(blends.asked);
    fix_in_any_way(blends.body, left, blends.may_reshape);
  };
  // That request has looked at what was made. Listed edges of a step have no blend.
  return run_free_of_charge([&] {
    return record_run(
        [&] { blend_past_low_steps(blends.body, blends.entities, greatest_size(blends), pieces, blend_rest); });
  });
}

}  // namespace

bool pass_slight_steps(marked_blends const& blends) {
  return blends.may_reshape && blends_pass_slight_steps() && std::ranges::none_of(blends.entities, is_VERTEX) &&
         have_slight_steps(blends.entities) && blends.lie_on_solid();
}

run_record run_past_slight_steps(marked_blends& blends) {
  auto const fix_part = [&](ENTITY_LIST const& part) { fix_in_any_way(blends.body, part, blends.may_reshape); };
  return run_free_of_charge(
      [&] { return blends.attempt([&] { blend_past_slight_steps(blends.entities, fix_part); }); });
}

bool come_to_low_steps(marked_blends const& blends) {
  return may_pass_low_steps(blends) && come_to_low_steps(blends.entities, greatest_size(blends));
}

bool come_to_low_steps_first(marked_blends const& blends) {
  return may_pass_low_steps(blends) && low_steps_come_first(blends.entities, greatest_size(blends));
}

run_record run_past_low_steps(marked_blends& blends) {
  return blends.past_low_steps.run_exactly([&](edge_pieces pieces) { return run_past_low_steps(blends, pieces); });
}

run_record run_past_low_steps_on_whole_edges(marked_blends& blends) {
  return blends.past_low_steps.run_on_whole_edges(
      [&](edge_pieces pieces) { return run_past_low_steps(blends, pieces); });
}

// A part of an edge may have a blend too wide for its own part of the wall, which would roll off that.
bool are_divided_by_joints(marked_blends const& blends) {
  return blends.may_reshape && come_to_joints(blends) && walls_can_be_joined(blends);
}

// Where other joints of a wall are in the way, the blends may still be made while it is whole. The ways below might
// have them run on along edges that were not asked for.
bool lie_near_joints(marked_blends const& blends) {
  return blends.may_reshape && !come_to_joints(blends) && walls_can_be_joined(blends);
}

run_record run_on_whole_walls(marked_blends& blends) {
  // A wall that is made whole lies elsewhere in the body than its parts.
  bool const as_they_lie = std::ranges::equal(in_fixing_order(blends.body, blends.entities), blends.entities);
  auto const blend = [&] {
    blend_whole_walls(blends.body, wall_joints_near(blends.body, blends.entities), blends.entities,
                      [&](ENTITY_LIST const& left) {
                        walls_joined const whole;
                        if (!blends_on_whole_walls_are_those_of_plain_ones())
                          return fix_in_any_way(blends.body, left, false);
                        asked_blends::replacement const again(blends.asked);
                        fix_in_any_way(blends.body, as_they_lie ? in_fixing_order(blends.body, left) : left, true);
                      });
  };
  if (!blends_on_whole_walls_are_those_of_plain_ones()) return blends.attempt(blend);
  // That request has looked at what was made. The parts into which joints divide its edges may be gone altogether.
  retry_allowance::inheritance const rest(blends.tried.allowance);
  return record_run(blend);
}

// Otherwise the ball would come to rest on the end of the floor, or the fillet would have no cap there.
bool come_round_past_their_floor(marked_blends const& blends) {
  return blends.may_reshape && fillets_pass_the_end_of_their_floor() && pass_the_end_of_their_floor(blends.entities) &&
         blends.lie_on_solid();
}

bool go_round_on_their_floor(marked_blends const& blends) {
  return blends.may_reshape && fillets_pass_the_end_of_their_floor() && go_round_wall_on_floor(blends.entities) &&
         blends.lie_on_solid();
}

run_record run_on_longer_floors(marked_blends& blends) { return blends.run_by(blend_on_longer_floors); }

// The next ways would take each joint of the walls for a corner.
bool need_tangent_walls(marked_blends const& blends) {
  return walls_can_be_made_tangent(blends) && need_tangent_walls(blends.entities);
}

bool lie_on_almost_tangent_walls(marked_blends const& blends) {
  return walls_can_be_made_tangent(blends) && lie_on_almost_tangent_walls(blends.entities);
}

run_record run_on_tangent_walls(marked_blends& blends) {
  // That request has looked at what was made. A listed joint of the walls has no blend.
  retry_allowance::inheritance const rest(blends.tried.allowance);
  return record_run([&] {
    blend_on_tangent_walls(blends.body, blends.entities, [&](ENTITY_LIST const& left) {
      tangent_walls_in_place const tangent;
      asked_blends::replacement const again(blends.asked);
      fix_in_any_way(blends.body, left, blends.may_reshape);
    });
  });
}

bool come_to_bends_of_flat_walls(marked_blends const& blends) {
  // The parts of a request end where others go on.
  return walls_can_be_laid_flat(blends) &&
         (come_to_bends_of_flat_walls(blends.entities) ||
          (request_under_way::is_outermost() && end_near_bends_of_flat_walls(blends.entities)));
}

bool lie_on_walls_all_but_flat(marked_blends const& blends) {
  return walls_can_be_laid_flat(blends) && lie_on_walls_all_but_flat(blends.entities);
}

run_record run_on_flat_walls(marked_blends& blends) {
  auto const blend = [&] { fix_in_any_way(blends.body, blends.entities, blends.may_reshape); };
  return run_free_of_charge(
      [&] { return blends.attempt([&] { blend_on_flat_walls(blends.body, blends.entities, blend); }); });
}

}  // namespace qel
