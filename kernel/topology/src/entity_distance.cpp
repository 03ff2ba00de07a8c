/*
 * Finds the least gap between two entities, and the points where it occurs, by trying each face of
 * one with each face of the other. For each pair the search sets out from several points and drops
 * feet on the two faces in turn until they settle. That may end at a gap that is least only
 * locally, so the smallest over all the starts is kept. Gaps are measured in the first entity's
 * coordinates.
 */
#include "kernel/topology/entity_distance.hpp"

#include <limits>
#include <vector>

#include "kernel/base/messages/api.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

struct near_points {
  QELposition first;
  QELposition second;
  double gap = std::numeric_limits<double>::infinity();
};

// Goes to and fro between the faces, which never increases the gap. The second is taken to where it lies beside the
// first.
near_points settle_between(FACE const* first, FACE const* second, QELtransf const& beside, QELposition const& start) {
  constexpr int most_turns = 200;
  near_points found;
  QELposition from = start;
  QELtransf const back = beside.inverse();
  for (int i = 0; i < most_turns; ++i) {
    near_points next;
    next.first = find_cls_ptto_face(from, first);
    next.second = from = find_cls_ptto_face(next.first * back, second) * beside;
    next.gap = distance(next.first, next.second);
    // The first turn cannot settle, since the gap found so far is infinite. After that the gap
    // must hardly shrink and the first foot must stay put.
    bool const settled = found.gap - next.gap < QELresmch * (1.0 + next.gap) && same_point(next.first, found.first);
    found = next;
    if (settled) break;
  }
  return found;
}

// A face with four edges gives 13 starts: the foot of its box's middle, and the ends and middle of
// each edge.
std::vector<QELposition> starts_on(FACE const* face) {
  std::vector<QELposition> starts{find_cls_ptto_face(get_face_box(face).mid(), face)};
  for (EDGE const* edge : edges_of(face)) {
    for (double const share : {0.0, 0.5, 1.0})
      starts.push_back(edge_param_pos(edge, edge->param_range().interpolate(share)));
  }
  return starts;
}

}  // namespace

outcome api_entity_entity_distance(ENTITY const* first, ENTITY const* second, QELposition& on_first,
                                   QELposition& on_second, double& gap, OrvoOptions* options) {
  return api_frame(
      "api_entity_entity_distance", options,
      [&] {
        check_entity(first);
        check_entity(second);
      },
      {},
      [&] {
        // Takes the second's coordinates to the shared space, and from there to the first's.
        QELtransf const beside = get_owner_transf(second) * get_owner_transf(first).inverse();
        near_points nearest;
        for (FACE const* a : faces_of(first)) {
          for (FACE const* b : faces_of(second)) {
            std::vector<QELposition> starts = starts_on(a);
            for (QELposition const& start : starts_on(b)) starts.push_back(start * beside);
            for (QELposition const& start : starts) {
              near_points const found = settle_between(a, b, beside, start);
              if (found.gap < nearest.gap) nearest = found;
            }
          }
        }
        // Still infinite if either entity has no faces, as no pair was tried.
        if (!(nearest.gap < std::numeric_limits<double>::infinity())) sys_error(API_FAILED);
        on_first = nearest.first;
        on_second = nearest.second;
        gap = nearest.gap;
      });
}

}  // namespace qel
