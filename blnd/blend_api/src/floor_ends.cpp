#include "blnd/blend_api/src/floor_ends.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "blnd/blend_api/graph_queries.hpp"
#include "blnd/blend_api/src/awaited_entity.hpp"
#include "blnd/blend_api/src/fixing_order.hpp"
#include "blnd/blend_api/src/joined_parts.hpp"
#include "blnd/blend_api/src/opposed_corners.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

struct floor_end {
  EDGE *foot, *upright;
  QELposition corner;  // of the wall and the end of its floor
  QELunit_vector up, onwards, into_wall;
  double thickness;  // of the wall
  double breadth;    // of the floor
  double radius;

  // A ball that is higher than the wall would not touch the upright round.
  bool is_below_top() const { return radius < upright->length() + QELresabs; }
};

// How much of the foot the round of the upright edge takes away. Its ball rests on the far edge of a thin wall.
double reach_along_foot(floor_end const& end) {
  double const depth = std::min(end.thickness, end.radius);
  return std::sqrt(depth * (2.0 * end.radius - depth));
}

// The one edge at the corner that is not blended, if the other two have rounds of this radius.
EDGE* sharp_edge_at(VERTEX const* corner, double radius, ENTITY_LIST const& blended) {
  constexpr std::size_t at_plain_corner = 3;
  std::vector<EDGE*> const around = edges_around(corner);
  if (around.size() != at_plain_corner) return nullptr;
  EDGE* sharp = nullptr;
  for (EDGE* edge : around) {
    ATTRIB_CONST_ROUND const* const round = blended.contains(edge) ? find<ATTRIB_CONST_ROUND>(edge) : nullptr;
    bool const suits = round ? std::fabs(round->radius() - radius) < QELresabs : !sharp;
    if (!suits || !is_linear_edge(edge)) return nullptr;
    if (!round) sharp = edge;
  }
  return sharp;
}

std::optional<floor_end> floor_end_at(EDGE* upright, blend_end bottom, double radius, ENTITY_LIST const& blended) {
  VERTEX const* const corner = bottom == at_start ? upright->start() : upright->end();
  VERTEX const* const top = bottom == at_start ? upright->end() : upright->start();
  EDGE const* const below = sharp_edge_at(corner, radius, blended);
  EDGE const* const above = below ? sharp_edge_at(top, radius, blended) : nullptr;
  if (!above) return std::nullopt;
  auto const third_edge = [&](VERTEX const* vertex, EDGE const* sharp) {
    std::vector<EDGE*> const around = edges_around(vertex);
    return *std::ranges::find_if(around, [&](EDGE const* edge) { return edge != upright && edge != sharp; });
  };
  EDGE* const foot = third_edge(corner, below);
  EDGE const* const rim = third_edge(top, above);
  auto const away_from = [](VERTEX const* vertex, EDGE const* edge) {
    return edge->start() == vertex ? edge_start_dir(edge) : -edge_end_dir(edge);
  };
  QELunit_vector const up = away_from(corner, upright), onwards = -away_from(corner, foot);
  QELunit_vector const into_wall = away_from(top, above);
  bool const is_square = perpendicular(up, onwards) && perpendicular(up, into_wall) &&
                         perpendicular(onwards, into_wall) && antiparallel(away_from(corner, below), into_wall) &&
                         antiparallel(away_from(top, rim), onwards);
  bool const is_foot =
      blend_edge_convexity(foot) == concave_edge_class &&
      std::ranges::all_of(std::initializer_list<EDGE const*>{upright, rim, below},
                          [](EDGE const* edge) { return blend_edge_convexity(edge) == convex_edge_class; });
  if (!is_square || !is_foot) return std::nullopt;
  floor_end const end{foot,      upright,         corner->position(), up,    onwards,
                      into_wall, above->length(), below->length(),    radius};
  // Rounds wider than their wall is long use up each other's upright edge, and just as wide ones all of a square wall.
  double const length = foot->length(), height = upright->length(), reach = reach_along_foot(end);
  bool const has_room = reach < length + QELresabs && (reach < length - QELresabs || radius < height - QELresabs);
  return has_room ? std::optional(end) : std::nullopt;
}

std::vector<floor_end> floor_ends_of(ENTITY_LIST const& blended) {
  std::vector<floor_end> found;
  for (ENTITY* entity : blended) {
    auto* const edge = entity_cast<EDGE>(entity);
    ATTRIB_CONST_ROUND const* const round = edge ? find<ATTRIB_CONST_ROUND>(edge) : nullptr;
    if (!round || edge->start() == edge->end()) continue;
    for (blend_end const bottom : {at_start, at_end}) {
      if (auto const end = floor_end_at(edge, bottom, round->radius(), blended)) found.push_back(*end);
    }
  }
  return found;
}

// Beyond the end, from `low` to `high` over the floor, and so far to either side of the foot.
BODY* make_block_beyond(floor_end const& end, double low, double high, double into_wall, double away,
                        BODY const* body) {
  double const length = 3.0 * end.radius;
  std::vector<QELposition> corners;
  for (double const onwards : {0.0, length}) {
    for (double const aside : {into_wall, -away}) {
      for (double const up : {low, high})
        corners.push_back(end.corner + onwards * end.onwards + aside * end.into_wall + up * end.up);
    }
  }
  BODY* const block = make_hull(corners);
  place_like(block, body);
  return block;
}

void carry_on(double radius, EDGE* next) { set_const_rounds({next}, radius / scale_from_space(next)); }

// The wall then has a foot at its end, too. Raises BL_UNFIN_SHEET if another blend comes that way.
void lengthen_floor(floor_end const& end, BODY* copy) {
  double const reach = 2.0 * end.radius, depth = 0.1 * end.radius;
  std::vector<std::pair<EDGE const*, double>> marked;
  for (EDGE const* edge : edges_of(copy)) {
    if (find<ATTRIB_BLEND>(edge)) marked.emplace_back(edge, edge->length());
  }
  BODY* const floor =
      make_block_beyond(end, -depth, 0.0, std::min(end.thickness, reach), std::min(end.breadth, reach), copy);
  check_outcome(api_unite(floor, copy));
  for (auto const& [edge, length] : marked) {
    if (edge->is_lost() || std::fabs(edge->length() - length) > QELresabs) bl_sys_error(BL_UNFIN_SHEET);
  }
  for (EDGE* edge : edges_of(copy)) {
    bool const starts_here = same_point(edge->start_pos(), end.corner) || same_point(edge->end_pos(), end.corner);
    if (starts_here && !find<ATTRIB_BLEND>(edge) && blend_edge_convexity(edge) == concave_edge_class)
      carry_on(end.radius, edge);
  }
}

// The fillets come last, and go on along the edges that the rounds have put round each corner.
void blend_fillets_last(BODY* copy, ENTITY_LIST const& marked, fix_all const& blend) {
  ENTITY_LIST others;
  std::vector<awaited_entity> fillets;
  for (ENTITY* entity : marked) {
    auto const* const edge = entity_cast<EDGE>(entity);
    if (edge && blend_edge_convexity(edge) == concave_edge_class) {
      fillets.emplace_back(entity);
    } else {
      others.add(entity);
    }
  }
  ENTITY_LIST const before(edges_of(copy));
  blend(copy, others);

  ENTITY_LIST feet;
  for (awaited_entity const& fillet : fillets) {
    for (EDGE* piece : fillet.pieces().array<EDGE>()) {
      ENTITY_LIST chain;
      check_outcome(api_smooth_edge_seq(piece, chain));
      for (EDGE* edge : chain.array<EDGE>()) {
        ATTRIB_CONST_ROUND const* const round = find<ATTRIB_CONST_ROUND>(piece);
        if (round && !find<ATTRIB_FFBLEND>(edge) && !before.contains(edge)) carry_on(round->radius(), edge);
        if (find<ATTRIB_FFBLEND>(edge)) feet.add(edge);
      }
    }
  }
  blend(copy, in_fixing_order(copy, feet));
}

// Of the walls whose upright rounds leave the fillet nothing of the foot between them, one upright each, and the other.
std::pair<ENTITY_LIST, ENTITY_LIST> uprights_without_foot(std::vector<floor_end> const& ends) {
  ENTITY_LIST one, other;
  for (auto end = ends.begin(); end != ends.end(); ++end) {
    auto const opposite = std::find_if(std::next(end), ends.end(), [&](floor_end const& each) {
      return each.foot == end->foot &&
             reach_along_foot(each) + reach_along_foot(*end) > each.foot->length() - QELresabs;
    });
    if (opposite == ends.end()) continue;
    one.add(end->upright);
    other.add(opposite->upright);
  }
  return {one, other};
}

// Whether one comes before an upright round that it meets.
bool is_any_fillet_first(ENTITY_LIST const& blended) {
  return std::ranges::any_of(blended, [&](ENTITY* entity) {
    auto const* const edge = entity_cast<EDGE>(entity);
    return edge && blend_edge_convexity(edge) == concave_edge_class &&
           std::ranges::any_of(vertices_of(edge),
                               [&](VERTEX const* end) { return goes_before_upright(edge, end, blended); });
  });
}

}  // namespace

bool pass_the_end_of_their_floor(ENTITY_LIST const& blended) {
  // The ball leaves the ridge as far before the end of the floor as twice the height of the wall is more than three
  // radii.
  auto const is_past_end = [](floor_end const& end) {
    return end.is_below_top() && 3.0 * end.radius > 2.0 * end.upright->length();
  };
  return std::ranges::any_of(floor_ends_of(blended), is_past_end) && !is_any_fillet_first(blended);
}

bool go_round_wall_on_floor(ENTITY_LIST const& blended) {
  constexpr int sides = 4;
  if (blended.iteration_count() != sides) return false;
  std::vector<floor_end> const ends = floor_ends_of(blended);
  return std::ranges::count_if(ends, &floor_end::is_below_top) == 2 || !uprights_without_foot(ends).first.empty();
}

void blend_on_longer_floors(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  std::vector<floor_end> ends = floor_ends_of(blended);
  if (auto const [one, other] = uprights_without_foot(ends); !one.empty()) {
    auto const blend_one_end = [&](BODY* copy, ENTITY_LIST const& part) { blend_on_longer_floors(copy, part, blend); };
    return fix_and_intersect(body, without(blended, other), without(blended, one), blend_one_end);
  }
  std::erase_if(ends, [](floor_end const& end) { return !end.is_below_top(); });
  if (ends.empty()) return blend(body, blended);
  auto const lengthen = [&](BODY* copy) {
    for (floor_end const& end : ends) lengthen_floor(end, copy);
  };
  auto const trim = [&](BODY* added) {
    for (floor_end const& end : ends) {
      double const reach = 3.0 * end.radius;
      check_outcome(api_subtract(make_block_beyond(end, -reach, reach, reach, reach, body), added));
    }
  };
  auto const blend_in_order = [&](BODY* copy, ENTITY_LIST const& marked) { blend_fillets_last(copy, marked, blend); };
  change_on_reshaped_copy(body, blended, blend_in_order, lengthen, trim);
}

}  // namespace qel
