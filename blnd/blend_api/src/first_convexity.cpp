#include "blnd/blend_api/src/first_convexity.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/mixed_convexity.hpp"
#include "blnd/blend_api/src/chamfer_room.hpp"
#include "blnd/blend_api/src/mix_groups.hpp"
#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage1_graph/touching_outlines.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Whether the side below a rim is in line with the wall above a foot that goes on into it.
bool lie_below_one_wall(EDGE const* foot, EDGE const* rim, VERTEX const* vertex) {
  auto const normal_of_own = [&](EDGE const* edge, EDGE const* other) -> std::optional<QELunit_vector> {
    for (FACE* face : faces_of(edge)) {
      if (!other->coedge(face)) return sg_get_face_normal(face, vertex->position());
    }
    return std::nullopt;
  };
  std::optional<QELunit_vector> const wall = normal_of_own(foot, rim), side = normal_of_own(rim, foot);
  return wall && side && biparallel(*wall, *side);
}

// An outline that only touches the one to be blended there has its own turn.
std::vector<EDGE*> edges_to_survey(VERTEX const* vertex) {
  std::vector<EDGE*> const around = edges_around(vertex);
  auto const is_asked = [](EDGE const* edge) { return has_mark(edge, to_be_made); };
  auto const asked = std::ranges::find_if(around, is_asked);
  if (asked == around.end()) return around;
  std::vector<EDGE*> const outline = edges_of_touching_outline(vertex, *asked);
  return std::ranges::count_if(outline, is_asked) == std::ranges::count_if(around, is_asked) ? outline : around;
}

// The first sharp edge met turning one way from the coedge about its start, or where the walk ends.
std::pair<EDGE*, edge_convexity_class> sharp_edge_beside(COEDGE* leaving, bool anticlockwise) {
  COEDGE* const home = anticlockwise ? leaving->partner() : leaving;
  COEDGE* from = anticlockwise ? leaving : leaving->partner();
  edge_convexity_class kind = other_edge_class;
  for (std::size_t left = 2 * edges_around(leaving->start()).size(); from && left > 0; --left) {
    COEDGE* const reached = anticlockwise ? from->previous() : from->next();
    if (reached == home) break;
    kind = blend_edge_convexity(reached->edge());
    if (is_sharp(kind) || !reached->partner()) return {reached->edge(), kind};
    from = reached->partner();
  }
  return {leaving->edge(), kind};
}

// Two like blends with only tangent edges between them run on into each other, and so are left for last.
bool convex_first_by_tangents(VERTEX const* vertex, vertex_survey const& survey) {
  auto const blended = [&](EDGE const* edge) { return std::ranges::count(survey.blended, edge) > 0; };
  for (EDGE const* edge : survey.tangent) {
    COEDGE* const leaving = coedge_leaving(edge, vertex);
    if (!leaving) continue;
    auto const [first, first_kind] = sharp_edge_beside(leaving, true);
    auto const [second, second_kind] = sharp_edge_beside(leaving, false);
    if (first_kind == second_kind && first_kind != other_edge_class && blended(first) && blended(second)) {
      return first_kind != convex_edge_class;
    }
  }
  return true;
}

// Where all edges of a corner are rounded, the one that has no other of its kind goes first. The others then roll on
// over its round, as the patch there would.
std::optional<bool> convex_is_alone(VERTEX const* vertex, vertex_survey const& survey) {
  auto const convex = static_cast<std::size_t>(std::ranges::count_if(survey.blended, is_convex));
  if (!all_corners_parted::any() || survey.blended.size() != edges_around(vertex).size()) return std::nullopt;
  if (convex != 1 && convex + 1 != survey.blended.size()) return std::nullopt;
  return convex == 1;
}

// Whether the first blend there would run on along the foot of something if the later one is to come.
bool comes_to_a_foot(VERTEX const* corner, vertex_survey const& survey) {
  return std::ranges::any_of(survey.blended, [&](EDGE* edge) {
    return std::ranges::any_of(edges_around(corner), [&](EDGE* next) { return becomes_a_foot(edge, corner, next); });
  });
}

bool is_reversed(VERTEX const* corner, vertex_survey const& survey) {
  if (!other_convexity_first::any()) return false;
  return !other_corners_as_usual::any() || is_too_sharp_to_roll_on(corner) || comes_to_a_foot(corner, survey) ||
         has_faded_out(corner, survey);
}

// The lead at all corners of a network where both convexities are blended.
int convex_lead_in(ENTITY_LIST const& network) {
  ENTITY_LIST corners;
  edges_mix_blends(network, corners);
  int lead = 0;
  for (VERTEX const* corner : corners.array<VERTEX>()) lead += vertex_survey(corner).convex_lead;
  return lead;
}

// Whether the edge of a chamfer or slope goes on in line as the foot of something, and both are blended. The blend of
// the first would run on below the foot, and take that away.
bool goes_on_as_blended_foot(VERTEX const* corner, vertex_survey const& survey) {
  return std::ranges::any_of(survey.blended, [&](EDGE* edge) {
    return is_convex(edge) && std::ranges::any_of(survey.blended, [&](EDGE* next) {
             return becomes_a_foot(edge, corner, next) && !lie_below_one_wall(next, edge, corner);
           });
  });
}

}  // namespace

vertex_survey::vertex_survey(VERTEX const* vertex) {
  std::vector<EDGE*> const around = edges_to_survey(vertex);
  auto const goes_on_from_foot = [&](EDGE* edge) {
    return edges_that_go_on_from_a_foot_do_not_count() && is_convex(edge) &&
           std::ranges::any_of(around, [&](EDGE* other) {
             return find<ATTRIB_BLEND>(other) && becomes_a_foot(other, vertex, edge) &&
                    !lie_below_one_wall(other, edge, vertex);
           });
  };
  for (EDGE* edge : around) {
    ATTRIB_BLEND const* const blend = find<ATTRIB_BLEND>(edge);
    if (blend) blended.push_back(edge);
    if (blend && !is_chamfer(blend)) continue;

    edge_convexity_class const kind = blend_edge_convexity(edge);
    if (kind == smooth_edge_class) tangent.push_back(edge);
    if (is_sharp(kind) && (blend || !goes_on_from_foot(edge)))
      convex_lead += (kind == convex_edge_class) == !blend ? 1 : -1;
  }
}

bool is_too_sharp_to_roll_on(VERTEX const* corner) {
  constexpr double least_sine = 0.5;
  auto const normal_of = [&](FACE const* face) { return sg_get_face_normal(face, corner->position()); };
  auto const is_cut_off_askew = [&](EDGE const* edge, EDGE const* other) {
    std::vector<FACE*> const walls = faces_of(other);
    return is_convex(edge) != is_convex(other) && walls.size() == 2 &&
           dot(normal_of(walls[0]), normal_of(walls[1])) < 0.0 && std::ranges::any_of(walls, [&](FACE const* wall) {
             return !edge->coedge(wall) && std::fabs(dot(edge_dir_at(edge, corner), normal_of(wall))) < least_sine;
           });
  };
  std::vector<EDGE*> const meeting = vertex_survey(corner).blended;
  return std::ranges::all_of(meeting, [](EDGE const* edge) { return find<ATTRIB_CONST_ROUND>(edge) != nullptr; }) &&
         std::ranges::any_of(meeting, [&](EDGE const* edge) {
           return std::ranges::any_of(meeting, [&](EDGE const* other) { return is_cut_off_askew(edge, other); });
         });
}

bool has_faded_out(VERTEX const* corner, vertex_survey const& survey) {
  return std::ranges::any_of(survey.blended, [&](EDGE const* edge) {
    ATTRIB_VAR_BLEND const* const blend = find_var_ffblend_attrib(edge);
    return blend && blend->blend_size(edge->start() == corner) < QELresabs;
  });
}

bool convex_goes_first(VERTEX const* vertex, vertex_survey const& survey) {
  if (std::optional<bool> const alone = convex_is_alone(vertex, survey)) return *alone;
  bool convex_first = tangents_decide_between_equal_convexities() && survey.convex_lead == 0
                          ? convex_first_by_tangents(vertex, survey)
                          : survey.convex_lead >= 0;
  if (edges_that_go_on_from_a_foot_do_not_count() && goes_on_as_blended_foot(vertex, survey)) convex_first = false;
  auto const has_chamfer = [](EDGE const* edge) { return is_chamfer(find<ATTRIB_BLEND>(edge)); };
  if (chamfers_go_in_the_roomier_order() && std::ranges::all_of(survey.blended, has_chamfer)) {
    // The whole network is asked, so that each of its corners has the same answer.
    ENTITY_LIST network;
    find_blend_graph(survey.blended.front(), network);
    double const if_first = room_for_chamfers(network, true), if_last = room_for_chamfers(network, false);
    convex_first = std::fabs(if_first - if_last) > QELresfit ? if_first > if_last : convex_lead_in(network) >= 0;
  }
  return convex_first != is_reversed(vertex, survey);
}

}  // namespace qel
