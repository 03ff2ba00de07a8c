#include "blnd/blend_api/src/crowded_patches.hpp"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>
#include <vector>

#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/crossing_springs.hpp"
#include "blnd/blend_api/src/fixing_at_once.hpp"
#include "blnd/blend_api/src/joined_parts.hpp"
#include "blnd/blend_api/src/ways_to_blend.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_crossings.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

ENTITY_LIST edges_in(ENTITY_LIST const& entities) {
  ENTITY_LIST edges;
  for (ENTITY* entity : entities) edges.add(entity_cast<EDGE>(entity));
  return edges;
}

constexpr int most_edges = 200;  // There may be a copy of the body for each corner.

// How much of the edge its patch takes up at an end: up to where its spring crosses that of the next blend on a face.
// At an inner corner of the face, that is past the end.
double taken_at(COEDGE const* side, blend_end end, ENTITY_LIST const& blended) {
  COEDGE const* const next = end == at_start ? side->previous() : side->next();
  if (!next || !blended.contains(next->edge())) return 0.0;
  return length_up_to_crossing(side, end);
}

// Whether the patch at one end takes up the whole edge. Then it has no room even by itself.
bool is_used_up_at_one_end(EDGE const* edge, ENTITY_LIST const& blended) {
  return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* side) {
    return std::max(taken_at(side, at_start, blended), taken_at(side, at_end, blended)) > edge->length() - QELresabs;
  });
}

bool has_crowded_patches(EDGE const* edge, ENTITY_LIST const& blended) {
  auto const is_used_up = [&](COEDGE const* side) {
    return edge->length() < taken_at(side, at_start, blended) + taken_at(side, at_end, blended) + QELresabs;
  };
  return edge->start() != edge->end() && blended.contains(edge->start()) && blended.contains(edge->end()) &&
         std::ranges::any_of(coedges_of(edge), is_used_up);
}

// Whether two edges that do not meet come nearer to each other than that on the face between them.
bool come_within(double reach, FACE const* land, EDGE const* one, EDGE const* other) {
  constexpr double starts[] = {0.5, 0.0, 0.25, 0.75, 1.0};
  constexpr int most_turns = 20;
  auto const is_end_of_other = [&](VERTEX const* end) { return end == other->start() || end == other->end(); };
  if (one == other || !one->geometry() || !other->geometry() || plainly_further_apart(one, other, reach) ||
      std::ranges::any_of(vertices_of(one), is_end_of_other))
    return false;
  // Going from one to the other and back leads to where they come near each other.
  return std::ranges::any_of(starts, [&](double start) {
    QELposition point = edge_param_pos(one, one->param_range().interpolate(start));
    for (int turn = 0; turn < most_turns; ++turn) {
      edge_foot const across = closest_point_on_edge(other, point);
      if (across.distance < reach && point_in_face(interpolate(0.5, point, across.position), land) == point_inside_face)
        return true;
      QELposition const next = closest_point_on_edge(one, across.position).position;
      if (same_point(next, point)) break;
      point = next;
    }
    return false;
  });
}

// The corners to be made, with all that runs into them.
class corner_graph {
 public:
  corner_graph(ENTITY_LIST const& blended, ENTITY_LIST const& corners) : corners_(corners), edges_(edges_in(blended)) {
    for (EDGE* edge : edges_.array<EDGE>()) {
      if (!has_crowded_patches(edge, blended)) continue;
      for (COEDGE const* side : coedges_of(edge)) opposed_.emplace_back(side->previous()->edge(), side->next()->edge());
    }
    for (EDGE* edge : edges_.array<EDGE>()) {
      for (FACE const* face : faces_of(edge)) {
        for (EDGE* other : edges_of(face)) {
          if (edges_.lookup(other) <= edges_.lookup(edge)) continue;
          double const reach = reach_of_blend(edge) + reach_of_blend(other) - QELresabs;
          if (come_within(reach, face, edge, other)) opposed_.emplace_back(edge, other);
        }
      }
    }
  }

  // Whether there are such places, and not all corners have to be made together.
  bool can_be_parted() const {
    return !opposed_.empty() && first_part().iteration_count() < corners_.iteration_count();
  }

  // All edges that end at the corner, each with those that it goes on into smoothly.
  ENTITY_LIST edges_at(ENTITY const* corner) const {
    ENTITY_LIST joined;
    for (EDGE* edge : edges_around(static_cast<VERTEX const*>(corner))) {
      if (!edges_.contains(edge)) continue;
      ENTITY_LIST sequence;
      find_blend_seq(edge, /*smooth_only=*/true, sequence);
      joined.add(edge);
      for (ENTITY* next : sequence) {
        if (edges_.contains(next)) joined.add(next);
      }
    }
    return joined;
  }

  // As many corners as may be made together with the first.
  ENTITY_LIST first_part() const {
    ENTITY_LIST part = with_those_between({corners_.first()});
    for (bool grows = true; grows;) {
      grows = false;
      ENTITY_LIST const edges = edges_at_all(part);
      for (ENTITY* corner : corners_) {
        if (part.contains(corner) || !any_in(edges_at(corner), edges)) continue;
        ENTITY_LIST larger = part;
        larger.add(corner);
        larger = with_those_between(larger);
        if (are_opposed(edges_at_all(larger))) continue;
        part = larger;
        grows = true;
        break;
      }
    }
    return part;
  }

  ENTITY_LIST edges_at_all(ENTITY_LIST const& corners) const {
    ENTITY_LIST edges;
    for (ENTITY const* corner : corners) edges.add(edges_at(corner));
    return edges;
  }

 private:
  static bool any_in(ENTITY_LIST const& some, ENTITY_LIST const& others) {
    return std::ranges::any_of(some, [&](ENTITY const* each) { return others.contains(each); });
  }

  // Where two blends of a part meet, the corner has to be made with them.
  ENTITY_LIST with_those_between(ENTITY_LIST part) const {
    for (bool grows = true; grows;) {
      grows = false;
      ENTITY_LIST const edges = edges_at_all(part);
      for (ENTITY* corner : corners_) {
        auto const runs_into_it = [&](EDGE const* edge) { return edges.contains(edge); };
        if (part.contains(corner) ||
            std::ranges::count_if(edges_around(static_cast<VERTEX const*>(corner)), runs_into_it) < 2)
          continue;
        part.add(corner);
        grows = true;
      }
    }
    return part;
  }

  bool are_opposed(ENTITY_LIST const& edges) const {
    return std::ranges::any_of(
        opposed_, [&](auto const& pair) { return edges.contains(pair.first) && edges.contains(pair.second); });
  }

  ENTITY_LIST corners_, edges_;
  std::vector<std::pair<EDGE*, EDGE*>> opposed_;
};

// Where blends meet that do not go over into each other smoothly.
ENTITY_LIST corners_of(ENTITY_LIST const& blended) {
  ENTITY_LIST corners, edges = edges_in(blended);
  for (EDGE* edge : edges.array<EDGE>()) {
    ENTITY_LIST sequence;
    find_blend_seq(edge, /*smooth_only=*/true, sequence);
    for (VERTEX* vertex : vertices_of(edge)) {
      bool const meets_another = std::ranges::any_of(edges_around(vertex), [&](EDGE const* other) {
        return other != edge && edges.contains(other) && !sequence.contains(other);
      });
      if (meets_another) corners.add(vertex);
    }
  }
  return corners;
}

// The middle of each edge, and the reach of its blend.
using places_and_reaches = std::vector<std::pair<QELposition, double>>;

// A body whose holes or recesses are filled meanwhile has other faces.
struct failed_request {
  places_and_reaches places;
  std::size_t face_count;
};

failed_request request_for(ENTITY_LIST const& blended) {
  failed_request request{{}, faces_of(get_owning_body(blended.first())).size()};
  for (EDGE* edge : edges_in(blended).array<EDGE>())
    request.places.emplace_back(edge_mid_pos(edge), reach_of_blend(edge));
  return request;
}

bool are_same(failed_request const& one, failed_request const& other) {
  return one.face_count == other.face_count && std::ranges::equal(one.places, other.places, [](auto& a, auto& b) {
           return same_point(a.first, b.first) && std::fabs(a.second - b.second) < QELresabs;
         });
}

std::vector<failed_request> failures;
std::uint64_t operation_of_failures = 0;

std::vector<failed_request>& failures_of_this_operation() {
  if (std::exchange(operation_of_failures, operation_under_way()) != operation_under_way()) failures.clear();
  return failures;
}

}  // namespace

bool is_crowded_corner(VERTEX const* corner, ENTITY_LIST const& blended) {
  return std::ranges::any_of(edges_around(corner), [&](EDGE const* edge) {
    return blended.contains(edge) && has_crowded_patches(edge, blended);
  });
}

bool have_crowded_patches(ENTITY_LIST const& blended) {
  ENTITY_LIST const edges = edges_in(blended);
  auto const is_alike = [&](EDGE const* edge) {
    return blend_edge_convexity(edge) == blend_edge_convexity(static_cast<EDGE*>(edges.first()));
  };
  auto const is_used_up = [&](EDGE const* edge) { return is_used_up_at_one_end(edge, blended); };
  return !edges.empty() && edges.iteration_count() <= most_edges &&
         std::ranges::all_of(edges.array<EDGE>(), is_alike) && std::ranges::none_of(edges.array<EDGE>(), is_used_up) &&
         corner_graph(blended, corners_of(blended)).can_be_parted();
}

bool has_each_room_alone(ENTITY_LIST const& blended) {
  ENTITY_LIST const edges = edges_in(blended);
  return edges.iteration_count() <= most_edges && std::ranges::all_of(edges.array<EDGE>(), [&](EDGE const* edge) {
           double const reach = reach_of_blend(edge) + QELresabs;
           return !is_used_up_at_one_end(edge, edges) && std::ranges::none_of(faces_of(edge), [&](FACE const* face) {
             return std::ranges::any_of(edges_of(face),
                                        [&](EDGE const* other) { return come_within(reach, face, edge, other); });
           });
         });
}

void blend_crowded_patches_apart(BODY* body, ENTITY_LIST const& blended, corner_order order) {
  bool const are_convex = blend_edge_convexity(static_cast<EDGE*>(edges_in(blended).first())) == convex_edge_class;
  ENTITY_LIST all = blended;
  all.add(corners_of(blended));
  // Corners without a patch are listed as long as they are to be made.
  fix_crossing_blends(body, all, are_convex, [&](BODY* copy, ENTITY_LIST const& asked) {
    std::vector<VERTEX*> in_order;
    for (ENTITY* entity : asked) {
      if (VERTEX* const corner = entity_cast<VERTEX>(entity)) in_order.push_back(corner);
    }
    if (order == corner_order::last_first) std::ranges::reverse(in_order);
    ENTITY_LIST const corners(in_order);
    corner_graph const graph(asked, corners);
    ENTITY_LIST const own = graph.first_part();
    ENTITY_LIST const left = without(corners, own);
    ENTITY_LIST const own_edges = graph.edges_at_all(own);
    ENTITY_LIST others = graph.edges_at_all(left), part;
    for (ENTITY* edge : edges_in(asked)) {
      if (own_edges.contains(edge) || !others.contains(edge)) part.add(edge);
    }
    others.add(left);
    for (ENTITY* corner : own) {
      if (find<ATTRIB_BLEND>(corner)) part.add(corner);
    }
    for (ENTITY* entity : without(asked, part)) lose_attribs<ATTRIB_BLEND>(entity);
    asked_blends const wanted(part);
    outcome const at_once = wanted.make_within_reach([&] { fix_at_once(copy, part); }).result;
    auto const fix_otherwise = [&] { fix_in_any_way(copy, part, /*may_reshape=*/false); };
    if (!at_once.ok() && !wanted.make_within_reach(fix_otherwise).result.ok()) check_outcome(at_once);
    return others;
  });
}

void note_failure_apart(ENTITY_LIST const& blended) { failures_of_this_operation().push_back(request_for(blended)); }

bool have_failed_apart(ENTITY_LIST const& blended) {
  std::vector<failed_request> const& known = failures_of_this_operation();
  if (known.empty()) return false;
  failed_request const request = request_for(blended);
  return std::ranges::any_of(known, [&](failed_request const& each) { return are_same(each, request); });
}

}  // namespace qel
