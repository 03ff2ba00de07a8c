#include "blnd/blend_api/src/fixing_in_turn.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <tuple>
#include <utility>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/graph_queries.hpp"
#include "blnd/blend_api/mixed_convexity.hpp"
#include "blnd/blend_api/src/awaited_entity.hpp"
#include "blnd/blend_api/src/awaited_stops.hpp"
#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/distant_networks.hpp"
#include "blnd/blend_api/src/edge_track.hpp"
#include "blnd/blend_api/src/fillets_in_the_way.hpp"
#include "blnd/blend_api/src/flat_walls.hpp"
#include "blnd/blend_api/src/replaced_edges.hpp"
#include "blnd/blend_api/src/resting_places.hpp"
#include "blnd/blend_api/src/separate_blends.hpp"
#include "blnd/blend_api/src/square_ends.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_fix/ways.hpp"
#include "blnd/blend_stage1_geom_var/sequence_preprocessing.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage1_graph/stopped_ends.hpp"
#include "blnd/blend_stage1_graph/touching_outlines.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/box_tree.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_crossings.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

// Finds what is made together with an entity, among those asked for.
using part_finder = void (*)(ENTITY* entity, ENTITY_LIST& part, ENTITY_LIST const& asked);

void find_network(ENTITY* entity, ENTITY_LIST& network, ENTITY_LIST const& asked) {
  find_blend_graph(entity, network, false, asked);
}

void find_sequence(ENTITY* entity, ENTITY_LIST& sequence, ENTITY_LIST const& asked) {
  ENTITY_LIST whole;
  find_blend_seq(static_cast<EDGE*>(entity), /*smooth_only=*/true, whole);
  sequence.add(entity);
  for (ENTITY* edge : whole) {
    if (asked.contains(edge)) sequence.add(edge);
  }
}

// Whether two blends alone meet there, on faces of their own. There is nothing to mitre, and either ends at the vertex.
// Faces that go over into each other smoothly count as one.
bool only_touch_at(VERTEX const* vertex, ENTITY_LIST const& asked) {
  std::vector<EDGE*> around = edges_around(vertex);
  if (std::ranges::any_of(around, [](EDGE* edge) { return bl_edge_mid_smooth(edge); })) return false;
  std::erase_if(around, [&](EDGE* edge) { return !asked.contains(edge); });
  if (around.size() != 2 || asked.contains(vertex)) return false;
  std::vector<FACE*> const faces = faces_of(around.front());
  return std::ranges::none_of(faces_of(around.back()), [&](FACE* face) { return std::ranges::count(faces, face) > 0; });
}

// A network goes on only where its blends share a face.
// All that is joined at vertices that suit.
template <class Test>
void add_joined(ENTITY* entity, ENTITY_LIST& part, ENTITY_LIST const& asked, Test suits) {
  part.add(entity);
  for (ENTITY* member : part) {
    if (!is_EDGE(member)) continue;
    for (VERTEX* vertex : vertices_of(member)) {
      if (!suits(vertex)) continue;
      if (asked.contains(vertex)) part.add(vertex);
      for (EDGE* next : edges_around(vertex)) {
        if (asked.contains(next)) part.add(next);
      }
    }
  }
}

void find_joined_part(ENTITY* entity, ENTITY_LIST& part, ENTITY_LIST const& asked) {
  add_joined(entity, part, asked, [&](VERTEX const* vertex) { return !only_touch_at(vertex, asked); });
}

// With the pieces that a notch has cut an edge into. A blend that is wider goes on from one to the next.
void find_all_in_touch(ENTITY* entity, ENTITY_LIST& part, ENTITY_LIST const& asked) {
  auto const add = [&](ENTITY* next) { add_joined(next, part, asked, [](VERTEX const*) { return true; }); };
  add(entity);
  for (ENTITY const* member : part) {
    EDGE const* const edge = entity_cast<EDGE>(member);
    std::optional<edge_track> const along = edge ? edge_track::of(edge) : std::nullopt;
    if (!along) continue;
    for (ENTITY* other : asked) {
      if (part.contains(other) || !is_EDGE(other)) continue;
      std::optional<edge_track> const beyond = edge_track::of(static_cast<EDGE const*>(other));
      if (beyond && along->is_same_as(*beyond)) add(other);
    }
  }
}

// Whether two blends, which reach that far beside their edges, come to the same place on a face between them.
bool would_cross(EDGE const* first, EDGE const* second, double reach) {
  std::vector<FACE*> const faces = faces_of(first);
  auto const is_between = [&](FACE* face) { return std::ranges::count(faces, face) > 0; };
  return std::ranges::any_of(faces_of(second), is_between) && !plainly_further_apart(first, second, reach - QELresabs);
}

// Whether two blends have a common end. Those of outlines that only touch there cross.
bool meet(EDGE const* first, EDGE const* second) {
  return std::ranges::any_of(vertices_of(first),
                             [&](VERTEX const* end) { return end == second->start() || end == second->end(); }) &&
         !lie_on_touching_outlines(first, second);
}

// Whether two blends that do not meet at a common end would cross, and are such a pair.
bool any_crossing_pair(ENTITY_LIST const& entities, std::function<bool(EDGE*, EDGE*)> const& is_such) {
  std::vector<EDGE*> edges;
  std::vector<double> reaches;
  std::vector<QELbox> regions;
  for (ENTITY* entity : entities) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    double const reach = edge ? reach_of_blend(edge) : 0.0;
    if (!edge || !std::isfinite(reach)) continue;
    edges.push_back(edge);
    reaches.push_back(reach);
    regions.push_back(enlarge_box(get_edge_box(edge), reach));
  }
  box_tree const tree(regions);
  for (int i = 0; i < std::ssize(edges); ++i) {
    for (int const j : tree.overlapping(regions[i])) {
      if (j > i && !meet(edges[i], edges[j]) && would_cross(edges[i], edges[j], reaches[i] + reaches[j]) &&
          is_such(edges[i], edges[j]))
        return true;
    }
  }
  return false;
}

struct progress {
  ENTITY* latest = nullptr;   // One of the part that came last.
  bool has_no_place = false;  // Another blend lies where it would have to rest.
  bool moved_corner = false;  // An earlier one has left a piece of edge beyond the end of a later one's.
};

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

void fix_in_parts(ENTITY_LIST const& entities, part_finder find_part, blend_fixer const& fix_part, progress& at,
                  bool follow_corners = false) {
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
      begun.add(part);
      if (keep_ends_in_place(asked, part, follow_corners)) at.moved_corner = true;
      fix_part(part);
    }
  }
}

ENTITY_LIST without(ENTITY_LIST list, ENTITY_LIST const& removed) {
  for (ENTITY const* entity : removed) list.remove(entity);
  return list;
}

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

// A part that fails is made before the others, and then after them.
class order_of_parts {
 public:
  order_of_parts(ENTITY_LIST const& entities, part_finder find_part) : order_(entities), find_part_(find_part) {}

  // The moves may lead back to an order that has failed. It is not run again, nor does it count as spent again: of two
  // parts, one order would come up three times, and use up what the other ways need.
  template <class Run>
  run_record run(progress& made, Run fix_in_order) {
    for (failure const& known : failures_) {
      if (!std::ranges::equal(known.order, order_)) continue;
      made = known.made;
      return known.run;
    }
    run_record const run = fix_in_order(order_);
    if (!run.result.ok()) failures_.push_back({order_, made, run});
    return run;
  }
  void forget_failures() { failures_.clear(); }

  // False when it has failed in both places. Given `apart`, also when it lies so far from all others that it would fail
  // in any. That gets the part then.
  bool move(ENTITY* failed, ENTITY_LIST* apart = nullptr) {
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

 private:
  struct failure {
    ENTITY_LIST order;
    progress made;
    run_record run;
  };

  ENTITY_LIST order_, tried_first_, tried_last_;
  part_finder find_part_;
  std::vector<failure> failures_;
};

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

// Where three blends meet beside a smooth edge, there is no patch, for that edge would need a blend, too. So each of
// them ends at the one before. The first is one that also comes to a corner of both convexities, and is made with the
// rest. An edge within a flat wall does not count: beside that, the corner is a plain one.
std::vector<ENTITY_LIST> sequences_to_follow(ENTITY_LIST const& entities) {
  auto const lies_within_a_wall = [](EDGE const* edge) {
    return walls_may_be_laid_flat() && (parts_nothing(edge) || is_slight_bend(edge));
  };
  auto const is_mixed = [&](VERTEX const* vertex) {
    std::vector<EDGE*> const around = edges_around(vertex);
    auto const is_of = [&](edge_convexity_class kind) {
      return std::ranges::any_of(around, [&](EDGE* edge) { return blend_edge_convexity(edge) == kind; });
    };
    return is_of(convex_edge_class) && is_of(concave_edge_class);
  };
  auto const comes_to_mixed_corner = [&](ENTITY_LIST const& sequence) {
    return std::ranges::any_of(sequence,
                               [&](ENTITY const* edge) { return std::ranges::any_of(vertices_of(edge), is_mixed); });
  };
  std::vector<ENTITY_LIST> following;
  ENTITY_LIST known;
  for (ENTITY const* entity : entities) {
    if (!is_EDGE(entity)) continue;
    for (VERTEX* vertex : vertices_of(entity)) {
      if (known.contains(vertex)) continue;
      known.add(vertex);
      std::vector<EDGE*> around = edges_around(vertex);
      bool const has_smooth_edge = std::ranges::any_of(
          around, [&](EDGE* edge) { return bl_edge_mid_smooth(edge) && !lies_within_a_wall(edge); });
      std::erase_if(around, [&](EDGE* edge) { return !entities.contains(edge); });
      if (!has_smooth_edge || around.size() != 3) continue;
      std::vector<ENTITY_LIST> sequences(around.size());
      for (std::size_t i = 0; i < around.size(); ++i) find_sequence(around[i], sequences[i], entities);
      std::ranges::stable_partition(sequences, comes_to_mixed_corner);
      for (std::size_t i = 1; i < sequences.size(); ++i) {
        auto const is_same = [&](ENTITY_LIST const& other) { return other.contains(sequences[i].first()); };
        if (std::ranges::none_of(following, is_same)) following.push_back(sequences[i]);
      }
    }
  }
  return following;
}

// Edges that run out at one end, where all others are smooth, and meet two longer ones with blends at the other.
ENTITY_LIST ridges_running_out(ENTITY_LIST const& entities) {
  auto const others_at = [](VERTEX const* end, EDGE const* ridge) {
    std::vector<EDGE*> others = edges_around(end);
    std::erase(others, ridge);
    return others;
  };
  auto const runs_out = [&](VERTEX const* end, EDGE const* ridge) {
    std::vector<EDGE*> const others = others_at(end, ridge);
    return !others.empty() && std::ranges::all_of(others, [](EDGE* edge) { return bl_edge_mid_smooth(edge); });
  };
  auto const span = [](EDGE const* edge) { return distance(edge->start_pos(), edge->end_pos()); };
  auto const meets_two = [&](VERTEX const* end, EDGE const* ridge) {
    std::vector<EDGE*> const others = others_at(end, ridge);
    return others.size() == 2 &&
           std::ranges::all_of(others, [&](EDGE* edge) { return entities.contains(edge) && span(edge) > span(ridge); });
  };
  ENTITY_LIST ridges;
  for (ENTITY* entity : entities) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    if (edge && ((runs_out(edge->start(), edge) && meets_two(edge->end(), edge)) ||
                 (runs_out(edge->end(), edge) && meets_two(edge->start(), edge))))
      ridges.add(edge);
  }
  return ridges;
}

// Where one rounded edge meets two of the other convexity, and it is the same convexity at each such corner, gives
// that. Its blends can be made first, and those two go on round them.
std::optional<edge_convexity_class> convexity_standing_alone(ENTITY_LIST const& network) {
  std::optional<edge_convexity_class> alone;
  for (ENTITY* entity : network) {
    if (!is_EDGE(entity)) continue;
    if (!find<ATTRIB_CONST_ROUND>(entity)) return std::nullopt;
    for (VERTEX* vertex : vertices_of(entity)) {
      std::vector<EDGE*> const around = edges_around(vertex);
      auto const convex =
          std::ranges::count_if(around, [](EDGE* edge) { return blend_edge_convexity(edge) == convex_edge_class; });
      bool const all_blended = std::ranges::all_of(around, [&](EDGE* edge) { return network.contains(edge); });
      if (!all_blended || convex == 0 || convex == std::ssize(around)) continue;
      edge_convexity_class const found = convex == 1 ? convex_edge_class : concave_edge_class;
      if (around.size() != 3 || (alone && *alone != found)) return std::nullopt;
      alone = found;
    }
  }
  return alone;
}

// Whether the edge runs on over older blends of the other convexity, as an upright one does over the fillets of a foot,
// and is not blended there.
bool runs_on_over_older_blends(EDGE* edge) {
  return std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
    EDGE const* const next = find_next_smooth_edge(edge, end == at_end);
    return next && !find_ffblend_attrib(next) && comes_between_opposite_blends(edge, end);
  });
}

// Only a round that is made by itself is rolled on there. The others can come after these if they all would meet in the
// same ball.
ENTITY_LIST rounds_to_roll_on(ENTITY_LIST const& network) {
  ENTITY_LIST found;
  if (!rounds_roll_on_over_feet_beside_others() || !have_one_size(network)) return found;
  for (ENTITY* entity : network) {
    auto* const edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    auto const* const round = find<ATTRIB_CONST_ROUND>(edge);
    if (!round || has_stop(*round) || round->setback_at_start() != 0.0 || round->setback_at_end() != 0.0) return {};
    if (runs_on_over_older_blends(edge)) found.add(edge);
  }
  return found;
}

bool is_of_kind(ENTITY_LIST const& network, edge_convexity_class kind) {
  return std::ranges::all_of(network, [&](ENTITY const* entity) {
    return !is_EDGE(entity) || blend_edge_convexity(static_cast<EDGE const*>(entity)) == kind;
  });
}

// A part that finds no end by itself has square ones.
blend_maker fix_to_square_ends(blend_maker const& fix) {
  return [fix](BODY* body, ENTITY_LIST const& part) {
    asked_blends const asked(part);
    run_record const made = asked.make([&] { fix(body, part); });
    if (made.result.ok()) return;
    if (!may_end_square(part)) check_outcome(made.result);
    end_square(part);
    check_outcome(asked.make([&] { fix(body, part); }).result);
  };
}

// Whether the land round a loop is as wide everywhere, as that round the bore of a tube.
bool has_even_land(LOOP const* own) {
  constexpr double shares[] = {0.1, 0.3, 0.5, 0.7, 0.9};
  std::vector<double> widths;
  for (COEDGE const* coedge : coedges_of(own)) {
    for (double const share : shares) {
      QELposition const point = edge_param_pos(coedge->edge(), coedge->edge()->param_range().interpolate(share));
      double width = std::numeric_limits<double>::infinity();
      for (COEDGE const* other : coedges_of(own->face())) {
        if (other->loop() != own) width = std::min(width, closest_point_on_edge(other->edge(), point).distance);
      }
      widths.push_back(width);
    }
  }
  auto const [least, most] = std::ranges::minmax(widths);
  return most - least < QELresfit;
}

double distance_between(EDGE const* first, EDGE const* second) {
  constexpr int steps = 8;
  double least = std::numeric_limits<double>::infinity();
  for (int step = 0; step <= steps; ++step) {
    QELposition const point =
        edge_param_pos(first, first->param_range().interpolate(static_cast<double>(step) / steps));
    least = std::min(least, closest_point_on_edge(second, point).distance);
  }
  return least;
}

bool reach_each_other(EDGE const* first, EDGE const* second) {
  return distance_between(first, second) < reach_of_blend(first) + reach_of_blend(second);
}

// Whether neither of two equal blends can be made beside the other. A chamfer can be on what another has left of its
// face, unless that ends just there, or they touch.
bool leave_no_room(EDGE const* first, EDGE const* second) {
  if (lie_on_touching_outlines(first, second)) return true;
  return find<ATTRIB_CONST_CHAMFER>(first)
             ? std::fabs(distance_between(first, second) - reach_of_blend(first)) < QELresabs
             : reach_each_other(first, second);
}

// Whether they are on both sides of a flat land of changing width, as a hole's rim and the outline of its plate are.
bool share_uneven_land(EDGE const* first, EDGE const* second) {
  return std::ranges::any_of(faces_of(first), [&](FACE* between) {
    COEDGE const *const own = first->coedge(between), *const other = second->coedge(between);
    if (!own || !other || !is_PLANE(between->geometry())) return false;
    return lie_on_touching_outlines(first, second) || (own->loop() != other->loop() && !has_even_land(own->loop()));
  });
}

COEDGE const* closest_rim(FACE* face, QELposition const& position) {
  COEDGE const* closest = nullptr;
  double least = std::numeric_limits<double>::infinity();
  for (COEDGE const* coedge : coedges_of(face)) {
    double const distance = closest_point_on_edge(coedge->edge(), position).distance;
    if (distance < least) std::tie(closest, least) = std::tuple(coedge, distance);
  }
  return closest;
}

// Where the round of an edge would by itself touch one of its faces. None where nothing tells. If the other face is too
// narrow for it, the ball rests on the far rim of that, unless it is smooth, and does not get as far on this one.
std::optional<QELposition> contact_on(FACE* face, EDGE const* edge, double param) {
  std::optional<left_and_right<QELposition>> const contacts =
      contacts_of_blend(edge, edge->sense() == REVERSED ? -param : param);
  if (!contacts) return std::nullopt;
  COEDGE const* const own = edge->coedge(face);
  bool const is_left = side_coedge(edge, left_side) == own;
  QELposition const contact = is_left ? contacts->left : contacts->right;
  QELposition const opposite = is_left ? contacts->right : contacts->left;
  FACE* const other = side_coedge(edge, is_left ? right_side : left_side)->face();
  if (point_in_face(opposite, other) != point_outside_face) return contact;
  COEDGE const* const far_rim = closest_rim(other, opposite);
  if (!far_rim || smooth(far_rim)) return contact;
  QELposition const root = edge_param_pos(edge, param);
  QELvector const to_rim = closest_point_on_edge(far_rim->edge(), opposite).position - root;
  QELunit_vector const along = normalise(contact - root);
  double const height = std::fabs(dot(to_rim, coedge_param_norm(own, own->sense() == REVERSED ? -param : param)));
  double const diameter = 2.0 * find<ATTRIB_CONST_ROUND>(edge)->radius();
  return root + (dot(to_rim, along) + std::sqrt(std::max(0.0, height * (diameter - height)))) * along;
}

// Whether a point near a face is on the rim there, or past it.
bool is_past_rim(QELposition const& point, COEDGE const* rim) {
  edge_foot const foot = closest_point_on_edge(rim->edge(), point);
  double const t = rim->sense() == REVERSED ? -foot.param : foot.param;
  QELvector const inwards = cross(coedge_param_norm(rim, t), coedge_param_dir(rim, t));
  return dot(point - foot.position, inwards) < QELresabs;
}

// Whether the second edge lies across a face from the first all along, and the round of the first would by itself leave
// nothing of that face, while that of the second would leave some.
bool uses_up_land_before(EDGE const* first, EDGE const* second) {
  constexpr double shares[] = {0.1, 0.5, 0.9};
  return std::ranges::any_of(faces_of(first), [&](FACE* between) {
    COEDGE const *const own = first->coedge(between), *const other = second->coedge(between);
    if (!own || !other) return false;
    return std::ranges::all_of(shares, [&](double share) {
      double const param = first->param_range().interpolate(share);
      std::optional<QELposition> const contact = contact_on(between, first, param);
      if (!contact) return false;
      edge_foot const foot = closest_point_on_edge(second, *contact);
      bool const is_beside =
          !same_point(foot.position, second->start_pos()) && !same_point(foot.position, second->end_pos());
      QELposition const root = edge_param_pos(first, param);
      bool const is_across = dot(foot.position - root, *contact - root) > 0.0;
      if (!is_across || (!second->closed() && !is_beside) || !is_past_rim(*contact, other)) return false;
      std::optional<QELposition> const opposite = contact_on(between, second, foot.param);
      return opposite && !is_past_rim(*opposite, own);
    });
  });
}

// Whether just one of two rounds would by itself use up the face between them.
bool use_up_land(EDGE const* first, EDGE const* second) {
  return find<ATTRIB_CONST_ROUND>(first) && find<ATTRIB_CONST_ROUND>(second) &&
         (uses_up_land_before(first, second) || uses_up_land_before(second, first));
}

// Two networks that leave each other no room on a face between them.
struct crossing_networks {
  ENTITY_LIST first, second;
};

// Those whose equal blends of one convexity leave each other no room on flat lands of changing width, as between a hole
// and the outline of its plate. No ball fits between a round and the edge across, and one that rests on the far side of
// the land would leave that where it widens. Fillets count only where there are no others. On an even land, so do
// rounds one of which would by itself use it up. Made first, the other one would leave it a smooth edge to rest on, and
// keep the rim all but sharp.
std::vector<crossing_networks> networks_across_lands(ENTITY_LIST const& entities) {
  std::vector<crossing_networks> found, on_even_lands;
  if (!later_networks_stay_whole() || !have_one_size(entities)) return found;
  ENTITY_LIST first;
  find_network(entities.first(), first, entities);
  if (first.iteration_count() == entities.iteration_count()) return found;
  edge_convexity_class const kind = is_of_kind(entities, concave_edge_class) ? concave_edge_class : convex_edge_class;
  ENTITY_LIST edges;
  for (ENTITY* entity : entities) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    bool const suits = edge && (find<ATTRIB_CONST_ROUND>(edge) || find<ATTRIB_CONST_CHAMFER>(edge));
    if (suits && blend_edge_convexity(edge) == kind) edges.add(edge);
  }
  any_crossing_pair(edges, [&](EDGE* first, EDGE* second) {
    auto const is_known = [&](crossing_networks const& pair) {
      return (pair.first.contains(first) && pair.second.contains(second)) ||
             (pair.first.contains(second) && pair.second.contains(first));
    };
    if (std::ranges::any_of(found, is_known) || std::ranges::any_of(on_even_lands, is_known)) return false;
    ENTITY_LIST network;
    find_network(first, network, entities);
    if (network.contains(second) || !leave_no_room(first, second)) return false;
    bool const is_uneven = share_uneven_land(first, second);
    if (!is_uneven && !use_up_land(first, second)) return false;
    crossing_networks& pair = (is_uneven ? found : on_even_lands).emplace_back(network, ENTITY_LIST());
    find_network(second, pair.second, entities);
    return false;
  });
  if (on_even_lands.empty()) return found;
  // With other blends nearby, these would get another order, too.
  ENTITY_LIST others = edges;
  for (auto const& [one, other] : on_even_lands) others = without(without(others, one), other);
  if (others.empty() || lie_apart(without(entities, others), others))
    found.insert(found.end(), on_even_lands.begin(), on_even_lands.end());
  return found;
}

// A network of a request that has failed as a whole, with the ways listed below.
class one_network {
 public:
  one_network(failed_request const& request, ENTITY_LIST const& network)
      : tried{request.allowance}, request_(request), network_(network) {}

  static constexpr char const* title = "a network";
  failed_runs tried;

  run_record run_together() {
    return is_all() ? request_.as_asked : record_run([&] { fix_(network_); });
  }

  bool has_blends_that_only_touch() const {
    int const code = tried.told.code();
    return (code == BL_MITRE_AWRY || code == BL_MITRE_TOO_CMPLX) && has_separate_parts(network_);
  }
  // In one body, the first fillet would move the wall at which the second ends. Convex blends come to each other so.
  run_record run_apart() {
    run_record const alone = record_run([&] { fix_parts_on_copies(request_.body, network_, request_.fix); });
    return alone.result.ok() || !tried.allowance.left() ? alone
                                                        : qel::fix_parts_in_turn(network_, tried.allowance, fix_);
  }

  bool have_no_common_curve() const {
    return mitres_may_be_ridges() && tried.told.code() == BL_MITRE_AWRY && is_solid_body(request_.body) &&
           qel::have_no_common_curve(network_);
  }
  run_record run_sequences_apart() {
    return record_run([&] { blend_sequences_apart(request_.body, network_, fix_to_square_ends(request_.fix)); });
  }

  // What a blend finds out serves its neighbours, so it can matter where a network is begun.
  bool has_several_blends() const { return network_.iteration_count() > 1; }
  run_record run_from_the_last() {
    ENTITY_LIST reversed = network_;
    reversed.reverse();
    blends_listed_backwards const backwards;
    return record_run([&] { fix_(reversed); });
  }

  // A blend may miss a mitre since it has rolled on to another face.
  // Where both convexities meet, that has been tried with each of them, and another order would make another body.
  bool can_be_divided_at_mitres() const {
    bool const was_tried = convexities_keep_their_order() && edges_mix_blends(network_);
    return !was_tried && !sequences_stay_together::any() &&
           (qel::can_be_divided_at_mitres(network_, tried.told) || rests_past_a_land() ||
            (is_all() && can_be_divided_beside_narrow_faces(network_, tried.told)));
  }
  // Beside a mitre, one may have come to the face beyond its land, where the other does not go.
  bool rests_past_a_land() const {
    return tried.told.code() == BL_CAP_COMPLEX && meet_in_pairs(network_) && !edges_mix_blends(network_) &&
           std::ranges::any_of(network_, [](ENTITY const* entity) {
             return find<ATTRIB_CONST_ROUND>(entity) && outgrows_a_face(static_cast<EDGE const*>(entity));
           });
  }
  run_record run_sequences_in_turn() { return fix_sequences_in_turn(network_, tried.allowance, fix_); }

  // Where two patches only touch, as round the end of a wall that is as thick as both rounds are wide, no sheet of all
  // fits the body.
  bool have_touching_corners() const {
    return tried.told.code() == BOOL_INCONSISTENT_RELATIONS && corners_may_be_made_in_turn() &&
           convexity_standing_alone(network_).has_value();
  }
  run_record run_corners_in_turn() {
    return record_run([&] {
      edge_convexity_class const alone = *convexity_standing_alone(network_);
      ENTITY_LIST first;
      for (ENTITY* entity : network_) {
        if (is_EDGE(entity) && blend_edge_convexity(static_cast<EDGE*>(entity)) == alone) first.add(entity);
      }
      fix_with_others_round(first, [&] { fix_(first); });
    });
  }

  bool has_rounds_to_roll_on() const {
    ENTITY_LIST const first = rounds_to_roll_on(network_);
    auto const comes_later = [&](ENTITY const* entity) { return is_EDGE(entity) && !first.contains(entity); };
    return !first.empty() && std::ranges::any_of(network_, comes_later) &&
           (is_of_kind(network_, convex_edge_class) || is_of_kind(network_, concave_edge_class));
  }
  run_record run_those_that_roll_on_first() {
    return record_run([&] {
      ENTITY_LIST const first = rounds_to_roll_on(network_);
      fix_with_others_round(first, [&] {
        for (ENTITY* entity : first) fix_({entity});
      });
    });
  }

  bool meet_beside_smooth_edges() const {
    return tried.told.code() == BL_MITRE_TOO_CMPLX && !sequences_to_follow(network_).empty();
  }
  run_record run_with_some_last() {
    return record_run([&] {
      ENTITY_LIST first = network_;
      std::vector<std::vector<awaited_entity>> others;
      for (ENTITY_LIST const& sequence : sequences_to_follow(network_)) {
        std::vector<awaited_entity>& members = others.emplace_back();
        for (ENTITY* entity : sequence) {
          members.emplace_back(entity);
          first.remove(entity);
          for (VERTEX* end : vertices_of(entity)) {
            lose_attribs<ATTRIB_VBLEND>(end);  // The others alone need no patch there.
            first.remove(end);
          }
        }
      }
      if (!first.empty()) fix_(first);
      for (std::vector<awaited_entity> const& members : others) {
        ENTITY_LIST left;
        for (awaited_entity const& each : members) {
          if (each.is_used_up()) bl_sys_error(BL_UNFIN_SHEET);
          left.add(each.pieces());
        }
        fix_(left);
      }
    });
  }

  bool may_use_up_ridges() const {
    int const code = tried.told.code();
    return ridges_may_be_used_up() && (code == BL_BAD_VBL_BNDRY || code == BL_NO_SPR_CUR_INT) &&
           is_solid_body(request_.body) && !ridges_running_out(network_).empty();
  }
  run_record run_without_ridges() {
    auto const run = [&](bool apart) {
      return record_run([&] {
        ENTITY_LIST others = network_;
        std::vector<awaited_entity> ridges;
        for (ENTITY* ridge : ridges_running_out(network_)) {
          ridges.emplace_back(ridge);
          others.remove(ridge);
          for (VERTEX* end : vertices_of(ridge)) {
            lose_attribs<ATTRIB_VBLEND>(end);
            others.remove(end);
          }
        }
        if (apart) {
          blend_stretches_apart(request_.body, others, request_.fix);
        } else {
          check_outcome(fix_sequences_in_turn(others, tried.allowance, fix_).result);
        }
        if (!std::ranges::all_of(ridges, &awaited_entity::is_used_up)) bl_sys_error(BL_UNFIN_SHEET);
      });
    };
    run_record const in_ridges = run(true);
    return in_ridges.result.ok() || !tried.allowance.left() ? in_ridges : run(false);
  }

 private:
  bool is_all() const { return network_.iteration_count() == request_.entities.iteration_count(); }
  // The other rounds of the network then go round these.
  void fix_with_others_round(ENTITY_LIST const& first, std::function<void()> const& fix_first) const {
    std::vector<awaited_entity> others;
    for (ENTITY* entity : network_) {
      if (is_VERTEX(entity)) {
        lose_attribs<ATTRIB_VBLEND>(entity);
      } else if (!first.contains(entity)) {
        others.emplace_back(entity);
      }
    }
    fix_first();
    ENTITY_LIST left;
    for (awaited_entity const& each : others) left.add(each.pieces());
    for (EDGE* edge : left.array<EDGE>()) propogate_round_attribute(edge, left);
    if (left.empty()) bl_sys_error(BL_UNFIN_SHEET);
    fix_(left);
  }

  failed_request const& request_;
  ENTITY_LIST const& network_;
  blend_fixer const fix_ = [this](ENTITY_LIST const& part) { request_.fix(request_.body, part); };
};

constexpr way<one_network> ways_to_fix_a_network[] = {
    {"together", always, &one_network::run_together, tells_its_error},
    {"apart where they only touch", &one_network::has_blends_that_only_touch, &one_network::run_apart},
    {"apart in line", &one_network::have_no_common_curve, &one_network::run_sequences_apart},
    {"over older blends first", &one_network::has_rounds_to_roll_on, &one_network::run_those_that_roll_on_first},
    {"from the last to the first", &one_network::has_several_blends, &one_network::run_from_the_last},
    {"one convexity after the other", &one_network::have_touching_corners, &one_network::run_corners_in_turn},
    {"round smooth edges", &one_network::meet_beside_smooth_edges, &one_network::run_with_some_last},
    {"over ridges that run out", &one_network::may_use_up_ridges, &one_network::run_without_ridges},
    {"sequence by sequence", &one_network::can_be_divided_at_mitres, &one_network::run_sequences_in_turn},
};

// Those that would cross one before them on a land.
ENTITY_LIST crossing_earlier_ones(ENTITY_LIST const& entities) {
  std::vector<crossing_networks> const pairs = networks_across_lands(entities);
  ENTITY_LIST later;
  for (ENTITY* entity : entities) {
    if (later.contains(entity)) continue;
    for (auto const& [first, second] : pairs) {
      if (first.contains(entity)) later.add(second);
      if (second.contains(entity)) later.add(first);
    }
  }
  return later;
}

// Answers the networks that the others leave no room for.
ENTITY_LIST fix_what_fits(failed_request const& request, BODY* body, ENTITY_LIST entities, edge_convexity_class kind) {
  auto const fix = [&](ENTITY_LIST const& network) {
    asked_blends const asked(network);
    // A patch joins all the sequences that meet in it.
    bool const is_touched = std::ranges::all_of(network, is_EDGE) && touch_other_outlines(network);
    run_record const made = asked.make([&] { request.fix(body, network); });
    if (made.result.ok() || !is_touched) return check_outcome(made.result);
    check_outcome(asked.make([&] { blend_sequences_apart(body, network, fix_to_square_ends(request.fix)); }).result);
  };
  ENTITY_LIST left = crossing_earlier_ones(entities);
  // Those that come to a vertex of the others would go along with them.
  if (touch_each_other(entities)) {
    for (ENTITY* entity : left) lose_attribs<ATTRIB_BLEND>(entity);
  }
  entities = without(entities, left);
  while (true) {
    progress made;
    outcome const result = bulletin_block([&] { fix_in_parts(entities, find_network, fix, made); });
    if (result.ok()) return left;
    ENTITY_LIST network;
    find_network(made.latest, network, entities);
    entities = without(entities, network);
    if (entities.empty() || network.empty() || !is_of_kind(network, kind)) check_outcome(result);
    left.add(network);
  }
}

ENTITY_LIST of_convex_networks(ENTITY_LIST const& entities) {
  ENTITY_LIST convex;
  for (ENTITY* entity : entities) {
    ENTITY_LIST network;
    find_network(entity, network, entities);
    if (is_of_kind(network, convex_edge_class)) convex.add(entity);
  }
  return convex;
}

// Whether networks of both convexities, which come last in ridges, would find the rounds of others on a land.
bool cross_mixed_networks(ENTITY_LIST const& entities) {
  return !of_convex_networks(entities).empty() &&
         std::ranges::any_of(networks_across_lands(entities), [](crossing_networks const& pair) {
           return !is_of_kind(pair.first, convex_edge_class) || !is_of_kind(pair.second, convex_edge_class);
         });
}

// Otherwise a network that is made on a body of its own would get all the radii of its chain.
void divide_chains(ENTITY_LIST const& entities) {
  if (!stopped_rounds_keep_their_law()) return;
  for (ENTITY* entity : entities) {
    ENTITY_LIST network;
    find_network(entity, network, entities);
    give_share_of_chain(network);
  }
}

void fix_in_ridges(failed_request const& request) {
  divide_chains(request.entities);
  auto const fix = [&](ENTITY_LIST const& entities, edge_convexity_class kind) {
    if (entities.empty()) return;
    fix_crossing_blends(request.body, entities, kind == convex_edge_class, [&](BODY* body, ENTITY_LIST const& asked) {
      return fix_what_fits(request, body, asked, kind);
    });
  };
  ENTITY_LIST left = request.entities;
  // A round that uses its face up makes the concave edge beyond it convex, if its ball rests there.
  for (ENTITY_LIST convex = of_convex_networks(left); !convex.empty(); convex = of_convex_networks(left)) {
    std::vector<std::pair<awaited_entity, resting_places>> others;
    for (ENTITY* entity : without(left, convex)) others.emplace_back(entity, entity);
    fix(convex, convex_edge_class);
    left = ENTITY_LIST();
    for (auto const& [each, places] : others) {
      if (each.is_used_up() || places.are_taken(each.pieces())) bl_sys_error(BL_UNFIN_SHEET);
      left.add(each.pieces());
    }
  }
  fix(left, concave_edge_class);
}

std::vector<QELposition> middles_of_concave_edges(ENTITY_LIST const& entities) {
  std::vector<QELposition> middles;
  for (ENTITY const* entity : entities) {
    if (!is_EDGE(entity)) continue;
    auto const* const edge = static_cast<EDGE const*>(entity);
    if (blend_edge_convexity(edge) == concave_edge_class)
      middles.push_back(edge_param_pos(edge, edge->param_range().mid_pt()));
  }
  return middles;
}

// Whether a fillet comes so near to a round on the far edge of a face that a ball would rest on that round.
bool fillets_reach_rounds(ENTITY_LIST const& with_fillets, ENTITY_LIST const& convex) {
  auto const reaches = [](EDGE* fillet, EDGE* round) {
    std::vector<FACE*> const faces = faces_of(fillet);
    return std::ranges::any_of(faces_of(round), [&](FACE* face) { return std::ranges::count(faces, face) > 0; }) &&
           distance(closest_point_on_edge(round, edge_mid_pos(fillet)).position, edge_mid_pos(fillet)) <
               reach_of_blend(fillet) + reach_of_blend(round);
  };
  return std::ranges::any_of(with_fillets, [&](ENTITY* each) {
    EDGE* const fillet = entity_cast<EDGE>(each);
    return fillet && blend_edge_convexity(fillet) == concave_edge_class &&
           std::ranges::any_of(convex, [&](ENTITY* other) {
             EDGE* const round = entity_cast<EDGE>(other);
             return round && reaches(fillet, round);
           });
  });
}

// A network of both convexities has to be made in one body, which the convex blends of the others then cut.
void fix_in_ridges_across(failed_request const& request) {
  divide_chains(request.entities);
  ENTITY_LIST const convex = of_convex_networks(request.entities), others = without(request.entities, convex);
  std::vector<QELposition> filled = middles_of_concave_edges(others);
  auto const is_open = [&](QELposition const& middle) { return point_in_body(middle, request.body) != point_inside; };
  bool const crossed_on_lands = !networks_across_lands(request.entities).empty();
  fix_and_cut(
      request.body, others, convex,
      [&](BODY* body, ENTITY_LIST const& entities) {
        (crossed_on_lands ? request.fix_in_any_way : request.fix)(body, entities);
        std::erase_if(filled, is_open);
      },
      [&](BODY* body, ENTITY_LIST const& entities) {
        fix_crossing_blends(body, entities, /*convex=*/true, [&](BODY* part, ENTITY_LIST const& asked) {
          return fix_what_fits(request, part, asked, convex_edge_class);
        });
      });
  // Otherwise a fillet would be left hanging in the air where the body beneath it has been cut away.
  if (auto const hollow = std::ranges::find_if(filled, is_open); hollow != filled.end())
    bl_sys_error(BL_BLEND_TOO_BIG, nullptr, nullptr, *hollow);
}

// The networks of such a request, with the ways listed below.
class networks_in_turn {
 public:
  explicit networks_in_turn(failed_request const& request) : tried{request.allowance}, request_(request) {}

  static constexpr char const* title = "blends in turn";
  failed_runs tried;

  run_record run_by_networks() { return run_by_networks_in(ways_for_the_first::usual); }

  // Together with the others, a network that fails even alone, on the body as it is, would do so in any order.
  // Where there are blends of both convexities, others of the later ways may still part them.
  bool has_network_failed_alone() const {
    return later_networks_stay_whole() && has_failed_alone_ && may_cross() &&
           (is_of_kind(request_.entities, convex_edge_class) || is_of_kind(request_.entities, concave_edge_class));
  }
  run_record run_each_as_alone() {
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    run_record const made = run_by_networks_in(ways_for_the_first::any);
    // The later ways are to get as far as without this one.
    if (!made.result.ok()) retry_allowance::give_back_since(before);
    return made;
  }

  // Not every blend can be joined to those that use its stop up. It is made after them instead, and runs into what they
  // have left.
  bool have_stops_used_up() const { return !blends_without_their_stops().empty(); }
  run_record run_with_all_stops() {
    ENTITY_LIST const joined = blends_without_their_stops();
    ENTITY_LIST ordered = without(request_.entities, joined);
    ordered.add(joined);
    used_up_stops_kept const kept;
    run_record const together = request_.attempt([&] { request_.fix(request_.body, ordered); });
    if (together.result.ok()) return together;
    failed_request const apart{request_.body,           ordered,         together, request_.allowance, request_.fix,
                               request_.fix_in_any_way, request_.attempt};
    return networks_in_turn(apart).run_by_networks();
  }

  // Where concurrent blends would rest is not known, so nothing tells whether another has taken that place.
  bool may_cross() const {
    return std::ranges::none_of(request_.entities, find<ATTRIB_CONC_BLEND>) && is_solid_body(request_.body);
  }
  bool may_cross_apart() const { return may_cross() && !cross_mixed_networks(request_.entities); }
  run_record run_in_ridges() {
    return request_.attempt([&] { fix_in_ridges(request_); });
  }
  // There, each blend has its own copy of the edges that the others use up.
  bool may_cross_with_all_stops() const { return may_cross() && have_stops_used_up(); }
  run_record run_in_ridges_with_all_stops() {
    used_up_stops_kept const kept;
    return run_in_ridges();
  }

  // A fillet that would rest on a round of the others must not be made without it. Cut afterwards, it would be left
  // with a lip that hangs over the round.
  bool may_cross_both_convexities() const {
    ENTITY_LIST const convex = of_convex_networks(request_.entities), others = without(request_.entities, convex);
    bool const all = others.iteration_count() == request_.entities.iteration_count();
    return may_cross() && !all && !others.empty() && !is_of_kind(others, concave_edge_class) &&
           !fillets_reach_rounds(others, convex);
  }
  run_record run_in_ridges_across() {
    return request_.attempt([&] { fix_in_ridges_across(request_); });
  }

  // Also which convexity goes first, which makes another body. Blends of one size must need that at any size, or the
  // volume would jump at the one from which they do.
  bool may_change_convexities() const {
    return convexities_keep_their_order() && edges_mix_blends(request_.entities) &&
           (!have_one_size(request_.entities) || smaller_rounds_fail());
  }
  run_record run_in_full_reverse() {
    ENTITY_LIST reversed = request_.entities;
    reversed.reverse();
    return request_.attempt([&] { request_.fix(request_.body, reversed); });
  }

 private:
  enum class ways_for_the_first { usual, any };  // For the first network, which nothing else gets in the way of.
  run_record run_by_networks_in(ways_for_the_first ways) {
    if (!networks_across_lands(request_.entities).empty()) return record_run([] { bl_sys_error(BL_UNFIN_SHEET); });
    faces_made_in_turn const since_now(request_.entities);
    std::optional<networks_in_another_order> other;
    bool is_first = true, has_no_way = false;
    auto const fix = [&](ENTITY_LIST const& entities) {
      if (rims_come_late(entities, fillet_places::on_the_rim)) bl_sys_error(BL_BLEND_TOO_BIG, entities.first());
      one_network network(request_, entities);
      bool const is_one_of_several = entities.iteration_count() < request_.entities.iteration_count();
      bool const is_alone = std::exchange(is_first, false) && is_one_of_several;
      auto const run = [&] { return try_ways(ways_to_fix_a_network, network); };
      // Another network may reach what this one has taken away, but would leave something else of it.
      outcome const made = is_one_of_several && networks_stay_within_reach()
                               ? asked_blends(entities).make_within_reach([&] { check_outcome(run()); }).result
                               : run();
      if (made.ok()) return;
      has_failed_alone_ = has_failed_alone_ || is_alone;
      // Which convexity goes first may change with the way, and so would the corners.
      if (ways == ways_for_the_first::usual || !is_alone || edges_mix_blends(entities)) check_outcome(made);
      has_no_way = true;
      request_.fix_in_any_way(request_.body, entities);
      has_no_way = false;
    };
    order_of_parts order(request_.entities, find_network);
    while (true) {
      progress made;
      is_first = true;
      run_record const run = order.run(made, [&](ENTITY_LIST const& ordered) {
        return request_.attempt([&] { fix_in_parts(ordered, find_network, fix, made); });
      });
      if (run.result.ok() || made.has_no_place || has_no_way ||
          !order.move(made.latest, other ? request_.failed_apart : nullptr) || !tried.allowance.left())
        return run;
      if (other) continue;
      other.emplace();
      // Rounds may have to wait for fillets then.
      if (!is_of_kind(request_.entities, convex_edge_class)) order.forget_failures();
    }
  }

  bool smaller_rounds_fail() const {
    constexpr double share = 0.1;
    std::vector<ATTRIB_CONST_ROUND*> rounds;
    for (ENTITY* entity : request_.entities) {
      if (auto* const round = is_EDGE(entity) ? find<ATTRIB_CONST_ROUND>(entity) : nullptr) rounds.push_back(round);
    }
    bool made = false;
    std::ignore = bulletin_block([&] {
      for (ATTRIB_CONST_ROUND* round : rounds) round->set_radius(share * round->radius());
      request_.fix(request_.body, request_.entities);
      made = true;
      bl_sys_error(BL_UNFIN_SHEET);  // to undo them
    });
    return !rounds.empty() && !made;
  }

  ENTITY_LIST blends_without_their_stops() const {
    ENTITY_LIST found;
    for (ENTITY* entity : request_.entities) {
      if (is_EDGE(entity) && has_stop_used_up(static_cast<EDGE const*>(entity))) found.add(entity);
    }
    return found;
  }

  failed_request const& request_;
  bool has_failed_alone_ = false;
};

constexpr way<networks_in_turn> ways_to_fix_in_turn[] = {
    {"network by network", always, &networks_in_turn::run_by_networks, tells_its_error},
    {"each as it is made alone", &networks_in_turn::has_network_failed_alone, &networks_in_turn::run_each_as_alone},
    {"with all their stops", &networks_in_turn::have_stops_used_up, &networks_in_turn::run_with_all_stops},
    {"so that they meet in ridges", &networks_in_turn::may_cross_apart, &networks_in_turn::run_in_ridges},
    {"in ridges, with all their stops", &networks_in_turn::may_cross_with_all_stops,
     &networks_in_turn::run_in_ridges_with_all_stops},
    {"in ridges across both convexities", &networks_in_turn::may_cross_both_convexities,
     &networks_in_turn::run_in_ridges_across},
    {"in full reverse", &networks_in_turn::may_change_convexities, &networks_in_turn::run_in_full_reverse},
};

}  // namespace

// A mark is newer than any face that it was made beside.
faces_made_in_turn::faces_made_in_turn(ENTITY_LIST const& marked) {
  std::uint64_t newest = 0;
  for (ENTITY const* entity : marked) {
    if (ATTRIB_BLEND const* const mark = find<ATTRIB_BLEND>(entity)) newest = std::max(newest, mark->serial_number());
  }
  if (newest > 0) newest_mark_ = std::min(newest_mark_, newest);
}
bool faces_made_in_turn::contain(FACE const* face) { return face->serial_number() > newest_mark_; }

solids_blended_in_turn::solids_blended_in_turn(ENTITY_LIST const& marked) {
  ENTITY_LIST owners;
  for (ENTITY const* entity : marked) owners.add(get_owner(entity));
  for (ENTITY* owner : owners) {
    if (is_solid_body(owner)) bodies_.add(owner);
  }
  innermost_ = this;
}
bool solids_blended_in_turn::contain(BODY const* body) { return innermost_ && innermost_->bodies_.contains(body); }

bool meet_in_pairs(ENTITY_LIST const& entities) {
  std::vector<VERTEX const*> ends;
  for (ENTITY const* entity : entities) {
    if (!is_EDGE(entity)) return false;
    ends.push_back(static_cast<EDGE const*>(entity)->start());
    ends.push_back(static_cast<EDGE const*>(entity)->end());
  }
  return std::ranges::none_of(ends, [&](VERTEX const* vertex) { return std::ranges::count(ends, vertex) > 2; });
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

bool has_separate_parts(ENTITY_LIST const& entities) {
  ENTITY_LIST part;
  find_joined_part(entities.first(), part, entities);
  return part.iteration_count() < entities.iteration_count();
}

bool are_all_in_touch(ENTITY_LIST const& entities) {
  ENTITY_LIST part;
  find_all_in_touch(entities.first(), part, entities);
  return part.iteration_count() == entities.iteration_count();
}

ENTITY_LIST crossing_on_lands(ENTITY_LIST const& entities) {
  ENTITY_LIST crossing;
  for (auto const& [first, second] : networks_across_lands(entities)) {
    crossing.add(first);
    crossing.add(second);
  }
  if (crossing.empty()) return crossing;
  bool const reach_fillets = any_crossing_pair(entities, [&](EDGE* first, EDGE* second) {
    if (crossing.contains(first) == crossing.contains(second) || !reach_each_other(first, second)) return false;
    ENTITY_LIST other;
    find_network(crossing.contains(first) ? second : first, other, entities);
    return !is_of_kind(other, convex_edge_class);
  });
  return reach_fillets ? ENTITY_LIST() : crossing;
}

bool has_crossing_parts(ENTITY_LIST const& entities) {
  EDGE const* begun = nullptr;
  ENTITY_LIST part;
  return any_crossing_pair(entities, [&](EDGE* first, EDGE* second) {
    if (first != begun) {
      begun = first;
      part = ENTITY_LIST();
      find_joined_part(first, part, entities);
    }
    return !part.contains(second);
  });
}

bool cross_side_by_side(ENTITY_LIST const& entities) {
  return any_crossing_pair(entities, [](EDGE* first, EDGE* second) {
    return is_linear_edge(first) && is_linear_edge(second) &&
           biparallel(edge_mid_dir(first), edge_mid_dir(second), QELresnor);
  });
}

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

outcome fix_by_networks(failed_request const& request) {
  networks_in_turn networks(request);
  return try_ways(ways_to_fix_in_turn, networks);
}

}  // namespace qel
