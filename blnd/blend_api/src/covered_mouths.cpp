/*
 * Tells which mouths lie under blends by testing sample places on their rims against the distance
 * to the blended edges. One point test serves for single rims, for whole mouths and for the split
 * ones that `covered_by` is asked about. A mouth counts as covered wholly if no sample lies free,
 * and partly if at least one is covered.
 */
#include "blnd/blend_api/src/covered_mouths.hpp"

#include <algorithm>
#include <cmath>
#include <vector>

#include "blnd/blend_api/src/filled_holes.hpp"
#include "blnd/blend_api/src/split_mouths.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/loop_kinds.hpp"

namespace qel {

namespace {

// Whether the blend of one of the edges comes over the point. They end square, if not with the next edge.
bool is_covered(QELposition const& point, std::vector<EDGE*> const& blended, double reach) {
  return std::ranges::any_of(blended, [&](EDGE const* edge) {
    edge_foot const foot = closest_point_on_edge(edge, point);
    auto const goes_on = [&](VERTEX const* end) {
      return std::ranges::any_of(blended, [&](EDGE const* next) { return next != edge && ends_at(next, end); });
    };
    auto const is_end = [&](VERTEX const* end) {
      // An edge from x = 0 to 10 with reach 3 does not cover the point (12, 1): it is only 2.24
      // away from the end, but not square to the edge there. It covers (10, 2), and also (12, 1)
      // if another blended edge goes on from that end.
      return same_point(foot.position, end->position()) && !goes_on(end) &&
             !perpendicular(point - foot.position, edge_param_dir(edge, foot.param));
    };
    bool const is_beside = edge->start() == edge->end() || !(is_end(edge->start()) || is_end(edge->end()));
    return is_beside && foot.distance < reach + QELresabs;
  });
}

}  // namespace

std::vector<EDGE*> edges_in(ENTITY_LIST const& blended) {
  std::vector<EDGE*> edges;
  for (ENTITY* entity : blended) {
    if (EDGE* const edge = entity_cast<EDGE>(entity)) edges.push_back(edge);
  }
  return edges;
}

bool comes_under(EDGE const* rim, std::vector<EDGE*> const& blended, double reach) {
  constexpr int samples = 16;
  // Samples lie at 0, 1/16 and so on up to 15/16. The far end is left out, which on a closed rim
  // is the start again.
  for (int i = 0; i < samples; ++i) {
    if (is_covered(edge_param_pos(rim, rim->param_range().interpolate(1.0 * i / samples)), blended, reach)) return true;
  }
  return false;
}

bool is_covered_mouth(std::vector<COEDGE*> const& rims, std::vector<EDGE*> const& blended, double reach,
                      covered_mouths extent) {
  constexpr double shares[] = {0.0, 0.25, 0.5, 0.75};
  auto const is_sharp = [](COEDGE const* rim) {
    return blend_edge_convexity(rim->edge()) == convex_edge_class && rim->edge()->geometry();
  };
  if (!std::ranges::all_of(rims, is_sharp)) return false;
  bool const wholly = extent == covered_mouths::wholly;
  for (COEDGE const* rim : rims) {
    for (double const share : shares) {
      QELposition const place = edge_param_pos(rim->edge(), rim->edge()->param_range().interpolate(share));
      // The first place that differs decides: a free one refutes `wholly`, a covered one proves
      // either of the other two. Without rims the answer is yes for `wholly` and no for the
      // others.
      if (is_covered(place, blended, reach) != wholly) return !wholly;
    }
  }
  return wholly;
}

mouth_test covered_by(ENTITY_LIST const& blended, covered_mouths extent) {
  // Edges and reach are worked out once and kept in the test, which may outlive the list but not
  // the edges.
  return [edges = edges_in(blended), reach = farthest_reach(blended), extent](split_mouth const& mouth) {
    std::vector<COEDGE*> rims = mouth.part;
    if (!mouth.leads_out) rims.insert(rims.end(), mouth.other_part.begin(), mouth.other_part.end());
    bool const as_notch = mouth.leads_out && extent == covered_mouths::partly_but_for_slots;
    return is_covered_mouth(rims, edges, reach, as_notch ? covered_mouths::wholly : extent);
  };
}

std::vector<LOOP*> mouths_under(ENTITY_LIST const& blended, covered_mouths extent) {
  ENTITY_LIST found;
  std::vector<EDGE*> const edges = edges_in(blended);
  for (EDGE const* edge : edges) {
    double reach = reach_of_blend(edge);
    // An edge without a finite reach of its own borrows the farthest of them all, or is passed
    // over.
    if (!std::isfinite(reach) && holes_stay_open_below_blends()) reach = farthest_reach(blended);
    if (!std::isfinite(reach)) continue;
    for (COEDGE const* side : coedges_of(edge)) {
      for (LOOP* loop : loops_of(side->face())) {
        // A loop that fails at one edge is tried again from the next one beside its face, with the
        // reach of that edge.
        if (!found.contains(loop) && is_hole_loop(loop) &&
            is_covered_mouth(ring_of(loop->start()), edges, reach, extent))
          found.add(loop);
      }
    }
  }
  return found.array<LOOP>();
}

}  // namespace qel
