#include "blnd/blend_api/src/odd_edges.hpp"

#include <algorithm>
#include <functional>
#include <optional>
#include <ranges>
#include <tuple>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/mixed_convexity.hpp"
#include "blnd/blend_api/src/turn_scopes.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_proto/segment_corners.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

bool is_convex(EDGE* edge) { return blend_edge_convexity(edge) == convex_edge_class; }

// The edge of a corner of three whose convexity is that of neither other one, or null.
EDGE* odd_edge_of(std::vector<EDGE*> const& corner) {
  for (EDGE* edge : corner) {
    auto const is_alike = [&](EDGE* other) {
      return other == edge || blend_edge_convexity(other) == blend_edge_convexity(edge);
    };
    if (std::ranges::count_if(corner, is_alike) == 1) return edge;
  }
  return nullptr;
}

double reach_if_blended(EDGE const* edge) { return find<ATTRIB_BLEND>(edge) ? reach_of_blend(edge) : 0.0; }

// Whether the round of an edge would reach that of another one of the same face, or an older blend there.
bool reaches_across(EDGE const* edge, EDGE const* other) {
  auto const is_end_of_other = [&](VERTEX const* end) { return end == other->start() || end == other->end(); };
  double const reach = reach_of_blend(edge) + reach_if_blended(other);
  return std::ranges::none_of(vertices_of(edge), is_end_of_other) &&
         closest_point_on_edge(other, edge_mid_pos(edge)).distance < reach - QELresabs;
}

// The rounded edges at one vertex.
struct rounded_corner {
  VERTEX* vertex;
  std::vector<EDGE*> edges;

  bool has_patch() const { return edges.size() == 3; }
  bool has_larger_patch() const { return edges.size() > 3; }
  EDGE* odd_edge() const { return has_patch() ? odd_edge_of(edges) : nullptr; }
  int count_in(ENTITY_LIST const& chosen) const {
    return static_cast<int>(std::ranges::count_if(edges, [&](EDGE* edge) { return chosen.contains(edge); }));
  }
};

// The edge across the far end of a short one, on the wall of the edge that goes first at this end, or null.
EDGE* find_far_edge(EDGE const* low, VERTEX const* near_end, EDGE const* first) {
  VERTEX* const far_end = low->start() == near_end ? low->end() : low->start();
  for (EDGE* across : edges_around(far_end)) {
    auto const is_their_wall = [&](FACE const* wall) { return first->coedge(wall) && across->coedge(wall); };
    if (across != low && std::ranges::any_of(faces_of(low), is_their_wall)) return across;
  }
  return nullptr;
}

// Whether the rounds of the edges across both ends of another one meet on that. In a sharp corner they reach farther
// than their radius.
bool meet_between(EDGE const* edge, EDGE const* one, EDGE const* other) {
  return edge->length() < reach_if_blended(one) + reach_if_blended(other) - QELresabs;
}

// One of the chosen edges at a vertex, or null.
EDGE* chosen_across(VERTEX const* end, ENTITY_LIST const& chosen) {
  std::vector<EDGE*> const around = edges_around(end);
  auto const found = std::ranges::find_if(around, [&](EDGE* other) { return chosen.contains(other); });
  return found == around.end() ? nullptr : *found;
}

// Whether the rounds of the chosen edges across both ends of another one meet in a ridge on that, though only just is
// no matter, and it has the other convexity, so that its own cannot go on over the ridge.
bool run_into_each_other(ENTITY* entity, ENTITY_LIST const& chosen) {
  EDGE* const edge = entity_cast<EDGE>(entity);
  if (!edge || chosen.contains(edge)) return false;
  EDGE *const one = chosen_across(edge->start(), chosen), *const other = chosen_across(edge->end(), chosen);
  return one && other && one != other && is_convex(one) != is_convex(edge) && is_convex(other) != is_convex(edge) &&
         edge->length() < reach_if_blended(one) + reach_if_blended(other) - QELresfit;
}

// Whether the rounds of those chosen edges that lie across its two ends leave nothing of it, and go over into each
// other there, as those of a foot and of the rim in front of that do.
bool is_used_up_by_both(ENTITY_LIST const& chosen, EDGE const* edge) {
  EDGE *const one = chosen_across(edge->start(), chosen), *const other = chosen_across(edge->end(), chosen);
  return one && other && is_convex(one) != is_convex(other) && meet_between(edge, one, other);
}

// Whether the rounds across its ends leave nothing of an edge on either face. On one of them, they may come over its
// own round instead. At an obtuse edge, such as that of a chamfer, they reach less far than their radius. But where the
// face goes on into an older round, so does the edge, and the next one lies beyond that.
bool is_used_up_on_both_sides(EDGE* edge) {
  double const radius = find<ATTRIB_CONST_ROUND>(edge)->radius();
  if (edge->length() > 2.0 * radius - QELresabs) return false;
  return std::ranges::all_of(faces_of(edge), [&](FACE const* face) {
    double taken = 0.0;
    for (VERTEX const* end : vertices_of(edge)) {
      for (EDGE* across : edges_around(end)) {
        if (across != edge && across->coedge(face))
          taken += bl_edge_mid_smooth(across) ? radius : std::min(reach_if_blended(across), radius);
      }
    }
    return edge->length() < taken - QELresabs;
  });
}

// Adds what has to go along with those that go first, and answers whether there was any.
bool take_along(ENTITY_LIST& first, rounded_corner const& corner, bool parts_mitres) {
  int const known = first.iteration_count();
  int const count = corner.count_in(first);
  if (count == 0) return false;
  if (!corner.has_patch() || count > 1) {
    for (EDGE* edge : corner.edges) {
      if (!parts_mitres || corner.has_patch() || !is_used_up_by_both(first, edge)) first.add(edge);
    }
  } else {
    EDGE const* const leading = *std::ranges::find_if(corner.edges, [&](EDGE* edge) { return first.contains(edge); });
    for (EDGE* edge : corner.edges) {
      EDGE* const far = edge == leading ? nullptr : find_far_edge(edge, corner.vertex, leading);
      if (far && meet_between(edge, leading, far)) first.add(far);
    }
  }
  return first.iteration_count() > known;
}

enum class smooth_edges { take_part, are_passed };

// None if the rounds are not equal, or leave some edges of a corner out.
std::vector<rounded_corner> corners_rounded_alike(ENTITY_LIST const& blended,
                                                  smooth_edges others = smooth_edges::take_part) {
  std::optional<double> radius;
  ENTITY_LIST vertices;
  for (ENTITY* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    ATTRIB_CONST_ROUND const* const round = find<ATTRIB_CONST_ROUND>(edge);
    if (!round || round->radius() != radius.value_or(round->radius())) return {};
    radius = round->radius();
    for (VERTEX* vertex : vertices_of(edge)) vertices.add(vertex);
  }
  std::vector<rounded_corner> corners;
  for (VERTEX* vertex : vertices.array<VERTEX>()) {
    std::vector<EDGE*> around = edges_around(vertex);
    if (others == smooth_edges::are_passed) std::erase_if(around, [](EDGE* edge) { return bl_edge_mid_smooth(edge); });
    rounded_corner corner{vertex, {}};
    std::ranges::copy_if(around, std::back_inserter(corner.edges), [&](EDGE* edge) { return blended.contains(edge); });
    if (corner.edges.size() > 2 && (around.size() != corner.edges.size() || outgrow_touching_edges(vertex, blended)))
      return {};
    corners.push_back(corner);
  }
  return corners;
}

// Whether its round leaves an older one of the same convexity no room on the face between them. Where they meet would
// depend on the order.
bool reaches_its_like(EDGE* edge) {
  return std::ranges::any_of(faces_of(edge), [&](FACE const* face) {
    return std::ranges::any_of(edges_of(face), [&](EDGE* other) {
      return blend_edge_convexity(other) == smooth_edge_class &&
             is_convex_kind(bl_edge_mid_convex(other)) == is_convex(edge) && reaches_across(edge, other);
    });
  });
}

// At each corner, the odd edge comes before the others. Where there is none, all come at once; or else one may come
// before the two others, which go round its end. None if they lead round in a circle.
std::vector<ENTITY_LIST> in_stages(ENTITY_LIST const& blended, std::vector<rounded_corner> const& corners,
                                   bool parts_patches, bool treats_equals_alike) {
  std::vector<int> stages(blended.count());
  auto const stage_of = [&](EDGE* edge) -> int& { return stages[blended.lookup(edge)]; };
  // Any edge of a corner of one convexity may come before the two others. Beside larger patches, it is best one that
  // has to come early anyway, or these would be put off again and again.
  ENTITY_LIST early;
  if (std::ranges::any_of(corners, &rounded_corner::has_larger_patch)) {
    for (rounded_corner const& corner : corners) {
      early.add(corner.odd_edge());
      if (corner.has_larger_patch()) early.add(ENTITY_LIST(corner.edges));
    }
  }
  // Else it is one that lies beside few of those that come later. So these go on along the face on which they go round
  // the end of an odd edge, and the corners of equal features are alike.
  auto const count_later_beside = [&](EDGE const* edge, int stage) {
    ENTITY_LIST later;
    for (FACE const* face : faces_of(edge)) {
      for (EDGE* other : edges_of(face)) {
        if (other != edge && blended.contains(other) && stage_of(other) >= stage) later.add(other);
      }
    }
    return later.count();
  };
  auto const may_begin_anywhere = [&](rounded_corner const& corner) {
    return parts_patches && corner.has_patch() && !corner.odd_edge();
  };
  auto const first_of = [&](rounded_corner const& corner) {
    if (!may_begin_anywhere(corner)) return corner.odd_edge();
    int const last = std::ranges::max(corner.edges | std::views::transform(stage_of));
    return *std::ranges::min_element(corner.edges, {}, [&](EDGE* edge) {
      return std::tuple(stage_of(edge), !early.contains(edge),
                        treats_equals_alike ? count_later_beside(edge, last) : 0);
    });
  };
  int count = 1;
  // Answers whether any had to be put off until others of the corner are made.
  auto const put_off = [&](rounded_corner const& corner) {
    EDGE* const first = first_of(corner);
    int stage = corner.odd_edge() ? stage_of(first) + 1 : 0;
    for (EDGE* edge : corner.edges) {
      if (edge != first) stage = std::max(stage, stage_of(edge));
    }
    bool any = false;
    for (EDGE* edge : corner.edges) {
      if (edge == first || stage_of(edge) == stage) continue;
      stage_of(edge) = stage;
      any = true;
    }
    count = std::max(count, stage + 1);
    return any;
  };
  auto const put_off_at = [&](auto const& is_meant) {
    bool any = false;
    for (rounded_corner const& corner : corners) any |= is_meant(corner) && put_off(corner);
    return any;
  };
  // Corners that may begin anywhere follow the others.
  while (treats_equals_alike ? put_off_at(std::not_fn(may_begin_anywhere)) || put_off_at(may_begin_anywhere)
                             : put_off_at([](rounded_corner const&) { return true; })) {
    if (count > blended.count()) return {};
  }
  std::vector<ENTITY_LIST> groups(count);
  for (ENTITY* entity : blended) {
    if (EDGE* const edge = entity_cast<EDGE>(entity)) groups[stage_of(edge)].add(edge);
  }
  return groups;
}

}  // namespace

bool have_larger_patches(ENTITY_LIST const& blended) {
  return std::ranges::any_of(corners_rounded_alike(blended), &rounded_corner::has_larger_patch);
}

namespace {

// Whether a round would come after the one of the other convexity at a corner where an edge of its own kind is not
// listed. It would go on round the end of that one, and along the edge, which has to stay sharp.
bool would_run_on(std::vector<ENTITY_LIST> const& groups, std::vector<rounded_corner> const& corners) {
  auto const place_of = [&](EDGE* edge) {
    return std::ranges::find_if(groups, [&](ENTITY_LIST const& group) { return group.contains(edge); });
  };
  return std::ranges::any_of(corners, [&](rounded_corner const& corner) {
    if (corner.edges.size() != 2 || is_convex(corner.edges[0]) == is_convex(corner.edges[1])) return false;
    EDGE* const later = *std::ranges::max_element(corner.edges, {}, place_of);
    return place_of(corner.edges[0]) != place_of(corner.edges[1]) &&
           std::ranges::any_of(edges_around(corner.vertex), [&](EDGE* left_out) {
             return std::ranges::count(corner.edges, left_out) == 0 && !bl_edge_mid_smooth(left_out) &&
                    is_convex(left_out) == is_convex(later);
           });
  });
}

std::vector<ENTITY_LIST> order_by_odd_edges(ENTITY_LIST const& blended, bool parts_mitres) {
  std::vector<rounded_corner> const corners = corners_rounded_alike(blended);
  if (std::ranges::any_of(corners, &rounded_corner::has_larger_patch)) return {};
  ENTITY_LIST first, corners_of_pads;
  for (rounded_corner const& corner : corners) {
    EDGE* const odd = corner.odd_edge();
    if (!odd) continue;
    first.add(odd);
    if (is_convex(odd)) corners_of_pads.add(odd);
  }
  while (
      std::ranges::any_of(corners, [&](rounded_corner const& each) { return take_along(first, each, parts_mitres); })) {
  }

  if (first.empty() || !std::ranges::all_of(first, [&](ENTITY const* edge) { return blended.contains(edge); }))
    return {};
  // The rounds of the others come round its end, but not over a ridge in which two of the first meet.
  if (std::ranges::any_of(blended, [&](ENTITY* entity) { return run_into_each_other(entity, first); })) return {};
  for (rounded_corner const& corner : corners) {
    for (EDGE* edge : corner.edges) {
      if (corner.has_patch() && corner.count_in(first) == 1 && first.contains(edge) && is_used_up_on_both_sides(edge))
        return {};
    }
  }
  // A foot or a rim may itself go round a corner. Round that of a pad the rims come first, and else the feet.
  ENTITY_LIST uprights, feet, rims, others;
  for (rounded_corner const& corner : corners) {
    if (EDGE* const odd = corner.count_in(first) > 1 ? corner.odd_edge() : nullptr) uprights.add(odd);
  }
  bool const is_pad = std::ranges::any_of(uprights.array<EDGE>(), is_convex);
  for (ENTITY* entity : blended) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    if (!uprights.contains(edge)) (!first.contains(edge) ? others : is_convex(edge) ? rims : feet).add(edge);
    // The order would show beside an older blend, and on a land that the foot of a pad shares with another round.
    for (FACE const* face : faces_of(edge)) {
      auto const is_corner_of_pad = [&](EDGE const* side) { return corners_of_pads.contains(side); };
      bool const is_land = !corners_of_pads.empty() && std::ranges::none_of(edges_of(face), is_corner_of_pad);
      auto const is_in_the_way = [&](EDGE* other) {
        bool const counts = blend_edge_convexity(other) == smooth_edge_class ||
                            (is_land && blended.contains(other) && is_convex(other) != is_convex(edge));
        return counts && reaches_across(edge, other);
      };
      if (std::ranges::any_of(edges_of(face), is_in_the_way)) return {};
    }
  }
  std::vector<ENTITY_LIST> groups{uprights, is_pad ? rims : feet, is_pad ? feet : rims, others};
  return would_run_on(groups, corners) ? std::vector<ENTITY_LIST>() : groups;
}

}  // namespace

std::vector<ENTITY_LIST> order_without_patches(ENTITY_LIST const& blended) {
  return order_by_odd_edges(blended, /*parts_mitres=*/false);
}

std::vector<ENTITY_LIST> order_with_parted_mitres(ENTITY_LIST const& blended) {
  std::vector<ENTITY_LIST> groups = order_by_odd_edges(blended, /*parts_mitres=*/true);
  return mitres_in_turn(groups).any() ? groups : std::vector<ENTITY_LIST>();
}

namespace {

std::vector<ENTITY_LIST> order_by_corners(ENTITY_LIST const& blended, bool treats_equals_alike) {
  std::vector<rounded_corner> const corners = corners_rounded_alike(blended);
  if (std::ranges::none_of(corners, &rounded_corner::odd_edge)) return {};
  for (rounded_corner const& corner : corners) {
    if (std::ranges::any_of(corner.edges, reaches_its_like)) return {};
  }
  for (bool const parts_patches : {false, true}) {
    std::vector<ENTITY_LIST> groups = in_stages(blended, corners, parts_patches, treats_equals_alike);
    if (!groups.empty() && !would_run_on(groups, corners)) return groups;
  }
  return {};
}

bool share_a_face(EDGE const* one, EDGE const* other) {
  return std::ranges::any_of(faces_of(one), [&](FACE const* face) { return other->coedge(face); });
}

// Whether an edge leaves the vertex in the direction of a smooth one, so that the face between them ends in a cusp.
bool begins_in_a_cusp(EDGE* edge, VERTEX* vertex) {
  auto const leaving = [&](EDGE const* each) {
    QELunit_vector const along = edge_dir_at(each, vertex);
    return each->start() == vertex ? along : -along;
  };
  return std::ranges::any_of(edges_around(vertex), [&](EDGE* border) {
    return bl_edge_mid_smooth(border) && share_a_face(edge, border) && parallel(leaving(edge), leaving(border));
  });
}

// Whether the land between an edge and a smooth one, which another edge of the corner crosses, is narrower than the
// ball.
bool has_narrow_land(EDGE* edge, rounded_corner const& corner) {
  return begins_in_a_cusp(edge, corner.vertex) || std::ranges::any_of(corner.edges, [&](EDGE* across) {
           if (across == edge) return false;
           VERTEX* const far_end = across->other_vertex(corner.vertex);
           if (closest_point_on_edge(edge, far_end->position()).distance > reach_of_blend(edge) - QELresabs)
             return false;
           return std::ranges::any_of(edges_around(far_end), [&](EDGE* border) {
             return bl_edge_mid_smooth(border) && std::ranges::any_of(faces_of(border), [&](FACE const* land) {
                      return edge->coedge(land) && across->coedge(land);
                    });
           });
         });
}

}  // namespace

std::vector<ENTITY_LIST> order_corner_by_corner(ENTITY_LIST const& blended) {
  return order_by_corners(blended, /*treats_equals_alike=*/true);
}

std::vector<ENTITY_LIST> order_corners_as_they_lie(ENTITY_LIST const& blended) {
  return order_by_corners(blended, /*treats_equals_alike=*/false);
}

std::vector<ENTITY_LIST> order_past_narrow_lands(ENTITY_LIST const& blended) {
  std::vector<rounded_corner> const corners = corners_rounded_alike(blended, smooth_edges::are_passed);
  ENTITY_LIST uprights, first, others;
  for (rounded_corner const& corner : corners) {
    if (!corner.has_patch() || corner.odd_edge()) continue;
    for (EDGE* edge : corner.edges) {
      if (has_narrow_land(edge, corner)) first.add(edge);
    }
  }
  if (first.empty()) return {};
  // Round the odd edges of other corners, the rounds go on into the next ones.
  for (bool is_complete = false; !is_complete;) {
    int const known = first.iteration_count();
    for (rounded_corner const& corner : corners) {
      EDGE* const odd = corner.odd_edge();
      if (corner.count_in(first) == 0 || (odd && first.contains(odd)) || (corner.has_patch() && !odd)) continue;
      if (odd) uprights.add(odd);
      for (EDGE* edge : corner.edges) {
        if (edge != odd) first.add(edge);
      }
    }
    is_complete = first.iteration_count() == known;
  }
  for (ENTITY* entity : blended) {
    if (is_EDGE(entity) && !uprights.contains(entity) && !first.contains(entity)) others.add(entity);
  }
  return {uprights, first, others};
}

std::vector<ENTITY_LIST> order_with_uprights_first(ENTITY_LIST const& blended) {
  std::vector<rounded_corner> const corners = corners_rounded_alike(blended, smooth_edges::are_passed);
  ENTITY_LIST inner, outer, others;
  for (rounded_corner const& corner : corners) {
    if (!corner.has_patch()) continue;
    if (EDGE* const odd = corner.odd_edge())
      inner.add(odd);
    else
      outer.add(*std::ranges::min_element(corner.edges, {}, [](EDGE const* edge) { return edge->length(); }));
  }
  for (ENTITY* entity : blended) {
    if (is_EDGE(entity) && !inner.contains(entity) && !outer.contains(entity)) others.add(entity);
  }
  auto const has_two = [&](rounded_corner const& corner) {
    return corner.count_in(inner) + corner.count_in(outer) > 1;
  };
  // Rounds at both ends that leave nothing between them on an upright edge would cross there. If there are only those
  // at one end, their ball comes to rest on the far edges.
  auto const has_no_room = [&](EDGE* edge) {
    auto const meets_others = [&](rounded_corner const& corner) {
      return corner.edges.size() > 1 && std::ranges::count(corner.edges, edge) > 0;
    };
    return edge->length() < 2 * find<ATTRIB_CONST_ROUND>(edge)->radius() - QELresabs &&
           std::ranges::count_if(corners, meets_others) > 1;
  };
  // The others could not go on round its end if its own round left nothing of them.
  auto const uses_up_others = [&](rounded_corner const& corner) {
    auto const upright = std::ranges::find_if(corner.edges, [&](EDGE const* edge) { return outer.contains(edge); });
    return corner.has_patch() && upright != corner.edges.end() && std::ranges::all_of(corner.edges, [&](EDGE* edge) {
             VERTEX const* const far_end = edge->other_vertex(corner.vertex);
             return edge == *upright ||
                    closest_point_on_edge(*upright, far_end->position()).distance < reach_of_blend(*upright);
           });
  };
  // Beside an earlier network, it matters which of the two comes first.
  auto const comes_second = [](EDGE const* edge) {
    return std::ranges::any_of(faces_of(edge), [](FACE const* side) {
      return std::ranges::any_of(edges_of(side), [](EDGE const* border) {
        return std::ranges::any_of(faces_of(border), faces_made_in_turn::contain);
      });
    });
  };
  if (outer.empty() || std::ranges::any_of(corners, has_two) || std::ranges::any_of(outer.array<EDGE>(), has_no_room) ||
      std::ranges::any_of(corners, uses_up_others) || std::ranges::any_of(others.array<EDGE>(), comes_second))
    return {};
  return {inner, outer, others};
}

namespace {

// Whether a face beside the edge is wider from its end on, or from that of the far edge on, as the end of a plate is
// that has a wall on it. What is no longer than a sliver of the ball does not count.
bool widens_beyond(EDGE const* edge, VERTEX const* far_end) {
  constexpr double sliver = 0.1;
  double const least_length = sliver * find<ATTRIB_CONST_ROUND>(edge)->radius();
  return std::ranges::any_of(faces_of(edge), [&](FACE const* face) {
    COEDGE const* const own = edge->coedge(face);
    bool const ahead = own->end() == far_end;
    auto const beyond = [&](COEDGE const* each) { return ahead ? each->next() : each->previous(); };
    auto const turns_away = [&](COEDGE const* each) {
      return ahead ? reflex(each, beyond(each), /*at_a_end=*/true) : reflex(beyond(each), each, /*at_a_end=*/true);
    };
    if (turns_away(own)) return true;
    COEDGE const *const far = beyond(own), *const along = ahead ? own->previous() : own->next();
    QELposition const turn = (ahead ? far->end() : far->start())->position();
    QELposition const end = (ahead ? along->start() : along->end())->position();
    return turns_away(far) && distance(closest_point_on_edge(along->edge(), turn).position, end) > least_length;
  });
}

}  // namespace

std::vector<ENTITY_LIST> order_with_outgrown_edges_last(ENTITY_LIST const& blended) {
  std::vector<rounded_corner> const corners = corners_rounded_alike(blended, smooth_edges::are_passed);
  ENTITY_LIST first, outgrown;
  for (rounded_corner const& corner : corners) {
    if (!corner.has_patch() || corner.odd_edge()) continue;
    EDGE* const edge = *std::ranges::min_element(corner.edges, {}, [](EDGE const* each) { return each->length(); });
    VERTEX* const far_end = edge->other_vertex(corner.vertex);
    bool const ends_alone = std::ranges::any_of(
        corners, [&](rounded_corner const& each) { return each.vertex == far_end && each.edges.size() == 1; });
    if (ends_alone && edge->length() < find<ATTRIB_CONST_ROUND>(edge)->radius() - QELresabs &&
        widens_beyond(edge, far_end))
      outgrown.add(edge);
  }
  for (ENTITY* entity : blended) {
    if (is_EDGE(entity) && !outgrown.contains(entity)) first.add(entity);
  }
  return outgrown.empty() ? std::vector<ENTITY_LIST>() : std::vector{first, outgrown};
}

mitres_in_turn::mitres_in_turn(std::vector<ENTITY_LIST> const& groups) {
  auto const group_of = [&](EDGE* edge) {
    return std::ranges::find_if(groups, [&](ENTITY_LIST const& group) { return group.contains(edge); });
  };
  ENTITY_LIST vertices;
  for (ENTITY_LIST const& group : groups) {
    for (ENTITY const* edge : group) vertices.add(vertices_of(edge));
  }
  for (VERTEX* vertex : vertices.array<VERTEX>()) {
    std::vector<EDGE*> listed = edges_around(vertex);
    std::erase_if(listed, [&](EDGE* edge) { return group_of(edge) == groups.end(); });
    bool const parted = listed.size() == 2 && group_of(listed[0]) != group_of(listed[1]);
    corners_.push_back({vertex->position(), parted});
  }
}

bool mitres_in_turn::any() const { return std::ranges::any_of(corners_, &corner::parted); }

bool mitres_in_turn::has(EDGE const* end_of_round) const {
  QELposition const middle = edge_mid_pos(end_of_round);
  auto const nearest =
      std::ranges::min_element(corners_, {}, [&](corner const& each) { return distance(each.place, middle); });
  return nearest != corners_.end() && nearest->parted;
}

}  // namespace qel
