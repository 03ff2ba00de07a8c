#include "blnd/blend_api/src/parts_in_turn.hpp"

#include <algorithm>
#include <functional>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/graph_queries.hpp"
#include "blnd/blend_api/src/awaited_entity.hpp"
#include "blnd/blend_api/src/awaited_stops.hpp"
#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/distant_networks.hpp"
#include "blnd/blend_api/src/joined_parts.hpp"
#include "blnd/blend_api/src/replaced_edges.hpp"
#include "blnd/blend_api/src/resting_places.hpp"
#include "blnd/blend_api/src/turn_scopes.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/retry_allowance.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

struct awaited_blend {
  awaited_entity entity;
  resting_places places;
  awaited_stops stops;
  bool is_foot;
  start_and_end<bool> ends_at_joint;
  start_and_end<QELposition> ends;
};

// Whether a face beside the edge ends with it and goes on smoothly as another, on which only the next blend rests.
bool ends_at_joint(EDGE* edge, blend_end end) {
  std::vector<EDGE*> const around = edges_around(end == at_start ? edge->start() : edge->end());
  auto const is_smooth = [](EDGE* other) { return bl_edge_mid_smooth(other); };
  return around.size() == 4 && std::ranges::count_if(around, is_smooth) == 1 &&
         !find_next_smooth_edge(edge, end == at_end);
}

// Whether the next blend, if it was made first, has drawn the edge out beyond the corner where it ended.
bool is_drawn_out(EDGE const* edge, QELposition const& corner) {
  return blends_follow_edges_drawn_out() && !same_point(edge->start_pos(), corner) &&
         !same_point(edge->end_pos(), corner) && closest_point_on_edge(edge, corner).distance < QELresabs;
}

// The next blend, if it was made first, has moved the corner on past such a joint. Gives the edge beyond it, or null.
EDGE* edge_up_to_moved_corner(EDGE* edge, blend_end end) {
  EDGE* const next = find_next_smooth_edge(edge, end == at_end);
  return next && next != edge && find_ffblend_attrib(edge) && !blended(next) ? next : nullptr;
}

// Convex blends that cut into the ring at the foot of something put new edges into it, along their faces. So do other
// feet that reach it, but these leave the ball no room there.
void close_ring(ENTITY* piece, ENTITY_LIST& part) {
  auto* const edge = static_cast<EDGE*>(piece);
  ENTITY_LIST chain{edge};
  check_outcome(api_smooth_edge_seq(edge, chain));
  bool const is_open = !edge->closed() && chain.iteration_count() > 1;
  auto const* const round = find<ATTRIB_CONST_ROUND>(edge);
  auto const has_no_room = [&](EDGE const* each) {
    return !blended(each) && is_too_tight_for_a_ball(each, round->radius());
  };
  if (is_open && round && std::ranges::none_of(chain.array<EDGE>(), has_no_room)) propogate_round_attribute(edge, part);
}

// Gives whether a corner has moved.
bool keep_ends_in_place(std::vector<awaited_blend> const& asked, ENTITY_LIST& part, bool follow_corners) {
  bool moved = false;
  for (awaited_blend const& each : asked) {
    ENTITY_LIST const& pieces = each.entity.pieces();
    EDGE* const whole = pieces.iteration_count() == 1 ? entity_cast<EDGE>(pieces.first()) : nullptr;
    if (!whole || !part.contains(whole)) continue;
    each.stops.keep_in_place(whole, part);
    for (blend_end const end : {at_start, at_end}) {
      bool const is_moved = each.ends_at_joint[end] || is_drawn_out(whole, each.ends[end]);
      EDGE* const next = is_moved ? edge_up_to_moved_corner(whole, end) : nullptr;
      if (next && follow_corners) {
        go_on_along(next, whole, end);
        part.add(next);
      }
      moved = moved || next;
    }
  }
  return moved;
}

bool is_smooth_edge(ENTITY* entity) { return is_EDGE(entity) && bl_edge_mid_smooth(static_cast<EDGE*>(entity)); }

}  // namespace

bool unmark_smooth_edges(ENTITY_LIST const& network) {
  if (!std::ranges::all_of(network, is_smooth_edge)) return false;
  for (ENTITY* edge : network) lose_attribs<ATTRIB_BLEND>(edge);
  return true;
}

void fix_in_parts(ENTITY_LIST const& entities, part_finder find_part, blend_fixer const& fix_part, progress& at,
                  bool follow_corners) {
  std::vector<awaited_blend> asked;
  for (ENTITY* entity : entities) {
    at.latest = entity;  // Its surroundings may lack geometry.
    auto* const edge = entity_cast<EDGE>(entity);
    bool const is_foot = edge && edge->closed() && blend_edge_convexity(edge) == concave_edge_class;
    start_and_end<bool> const joints{edge && ends_at_joint(edge, at_start), edge && ends_at_joint(edge, at_end)};
    start_and_end<QELposition> const ends{edge ? edge->start_pos() : QELposition(),
                                          edge ? edge->end_pos() : QELposition()};
    asked.push_back({awaited_entity(entity), resting_places(entity), awaited_stops(entity), is_foot, joints, ends});
  }
  scoped_entity<LOP_PROTECTED_LIST> const all(new LOP_PROTECTED_LIST);
  all->add_ent(entities);
  bool const were_sharp = std::ranges::none_of(entities, is_smooth_edge);
  ENTITY_LIST begun;
  for (auto const& [next, places, stops, is_foot, joints, ends] : asked) {
    at.latest = next.marked();
    if (!begun.contains(next.marked())) {
      if (next.is_used_up()) bl_sys_error(BL_UNFIN_SHEET);
      at.has_no_place = places.are_taken(next.pieces());
      if (at.has_no_place) bl_sys_error(BL_BLEND_TOO_BIG, next.pieces().first());
    }
    for (ENTITY* entity : next.pieces()) {
      if (begun.contains(entity) || !blended(entity)) continue;
      ENTITY_LIST part;
      find_part(entity, part, all->list());
      if (is_foot) close_ring(entity, part);
      // Of a network of both convexities, the first may have its place where another one has lost it.
      auto const has_no_place = [&](awaited_blend const& each) {
        return part.contains(each.entity.pieces().first()) && each.places.are_taken(each.entity.pieces());
      };
      at.has_no_place = part.iteration_count() > 1 && std::ranges::any_of(asked, has_no_place);
      if (at.has_no_place) bl_sys_error(BL_BLEND_TOO_BIG, part.first());
      begun.add(part);
      if (keep_ends_in_place(asked, part, follow_corners)) at.moved_corner = true;
      if (!were_sharp || !unmark_smooth_edges(part)) fix_part(part);
    }
  }
}

run_record order_of_parts::run(progress& made, std::function<run_record(ENTITY_LIST const&)> const& fix_in_order) {
  for (failure const& known : failures_) {
    if (!std::ranges::equal(known.order, order_)) continue;
    made = known.made;
    return known.run;
  }
  run_record const run = fix_in_order(order_);
  if (!run.result.ok()) failures_.push_back({order_, made, run});
  return run;
}

bool order_of_parts::move(ENTITY* failed, ENTITY_LIST* apart) {
  ENTITY_LIST part;
  find_part_(failed, part, order_);
  part.add(failed);
  ENTITY_LIST const others = without(order_, part);
  if (apart && lie_apart(part, others)) {
    *apart = part;
    return false;
  }
  if (part.contains(order_.first())) tried_first_.add(part);
  bool const goes_first = !tried_first_.contains(failed);
  if (others.empty() || (!goes_first && tried_last_.contains(failed))) return false;
  (goes_first ? tried_first_ : tried_last_).add(part);
  order_ = goes_first ? part : others;
  order_.add(goes_first ? others : part);
  return true;
}

namespace {

// Whether the edge comes to a corner where it only touches another blend, and goes on in line there as one that is not
// asked for. The other blend would draw it out along that.
bool may_be_drawn_out(ENTITY* entity, ENTITY_LIST const& asked) {
  EDGE* const edge = entity_cast<EDGE>(entity);
  return edge && std::ranges::any_of(vertices_of(edge), [&](VERTEX const* vertex) {
           edge_tangency_cache arrival;
           return only_touch_at(vertex, asked) && std::ranges::any_of(edges_around(vertex), [&](EDGE* next) {
                    return !asked.contains(next) && blend_edge_convexity(next) == blend_edge_convexity(edge) &&
                           smooth_blnd_tan_edges(edge, vertex, arrival, next);
                  });
         });
}

ENTITY_LIST with_those_drawn_out_first(ENTITY_LIST const& entities) {
  std::vector<ENTITY*> order(entities.begin(), entities.end());
  std::ranges::stable_partition(order, [&](ENTITY* entity) { return may_be_drawn_out(entity, entities); });
  ENTITY_LIST sorted;
  for (ENTITY* entity : order) sorted.add(entity);
  return sorted;
}

// A chamfer draws the edge of the next one out up to its own side. Where that lies beyond the face between the two, the
// next one would end at the face's rim, short of the first. The other way round it comes all the way.
ENTITY_LIST with_chamfers_past_a_face_last(ENTITY_LIST const& entities) {
  std::vector<ENTITY*> order(entities.begin(), entities.end());
  std::ranges::stable_partition(order, [](ENTITY* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    return !edge || !find<ATTRIB_CONST_CHAMFER>(edge) || !outgrows_a_face(edge);
  });
  ENTITY_LIST sorted;
  for (ENTITY* entity : order) sorted.add(entity);
  return sorted;
}

// Given `apart`, a part that fails far from all others is not tried in another place.
run_record fix_parts_in_turn(ENTITY_LIST const& entities, part_finder find_part, retry_allowance const& allowance,
                             blend_fixer const& fix, ENTITY_LIST* apart = nullptr) {
  bool moved_corner = false;
  auto const try_orders = [&](bool follow_corners) {
    order_of_parts order(entities, find_part);
    while (true) {
      progress made;
      run_record const run = order.run(made, [&](ENTITY_LIST const& ordered) {
        return record_run([&] { fix_in_parts(ordered, find_part, fix, made, follow_corners); });
      });
      moved_corner = moved_corner || made.moved_corner;
      if (run.result.ok() || !order.move(made.latest, apart) || !allowance.left()) return run;
    }
  };
  run_record const run = try_orders(false);
  return run.result.ok() || !moved_corner || !allowance.left() ? run : try_orders(true);
}

}  // namespace

run_record fix_parts_in_turn(ENTITY_LIST const& entities, retry_allowance const& allowance, blend_fixer const& fix) {
  return fix_parts_in_turn(with_those_drawn_out_first(entities), find_joined_part, allowance, fix);
}

void fix_parts_on_copies(BODY* body, ENTITY_LIST const& entities,
                         std::function<void(BODY*, ENTITY_LIST const&)> const& fix) {
  if (!is_solid_body(body) || !is_of_kind(entities, concave_edge_class)) bl_sys_error(BL_UNFIN_SHEET);
  fix_crossing_blends(body, entities, /*convex=*/false, [&](BODY* copy, ENTITY_LIST const& asked) {
    ENTITY_LIST part;
    find_joined_part(asked.first(), part, asked);
    ENTITY_LIST const others = without(asked, part);
    for (ENTITY* entity : others) lose_attribs<ATTRIB_BLEND>(entity);
    fix(copy, part);
    return others;
  });
}

run_record fix_apart(ENTITY_LIST const& entities, retry_allowance const& allowance, blend_fixer const& fix) {
  ENTITY_LIST failed;
  return fix_parts_in_turn(entities, find_all_in_touch, allowance, fix, &failed);
}

run_record fix_sequences_in_turn(ENTITY_LIST const& network, retry_allowance const& allowance, blend_fixer const& fix) {
  // An earlier one draws the next edge out to where both would meet. A blend that ends before that leaves a gap between
  // them.
  auto const fix_all_along = [&](ENTITY_LIST const& part) {
    check_outcome(asked_blends(part).make([&] { fix(part); }).result);
  };
  return fix_parts_in_turn(with_chamfers_past_a_face_last(network), find_sequence, allowance, fix_all_along);
}

bool can_be_divided_at_mitres(ENTITY_LIST const& network, run_record const& failed) {
  auto const is_round = [](ENTITY const* entity) { return find<ATTRIB_CONST_ROUND>(entity) != nullptr; };
  // A blend that has missed its mitres at both ends is only found out by the Boolean.
  bool const does_not_fit = failed.code() == BOOL_INCONSISTENT_RELATIONS &&
                            mitres_beside_narrow_faces_may_be_made_in_turn() && std::ranges::all_of(network, is_round);
  return (failed.mitres_missed || does_not_fit) && meet_in_pairs(network);
}

bool can_be_divided_beside_narrow_faces(ENTITY_LIST const& network, run_record const& failed) {
  return failed.faces_outgrown && mitres_beside_narrow_faces_may_be_made_in_turn() && !networks_made_in_turn::any() &&
         meet_in_pairs(network) && !edges_mix_blends(network);
}

bool has_chain_for_one_ball(ENTITY_LIST const& network, run_record const& failed) {
  if (failed.code() != BL_CAP_COMPLEX || !meet_in_pairs(network)) return false;
  return std::ranges::any_of(network, [&](ENTITY* edge) {
    ENTITY_LIST sequence;
    find_sequence(edge, sequence, network);
    return sequence.iteration_count() > 1 && sequence.iteration_count() < network.iteration_count();
  });
}

}  // namespace qel
