#include "blnd/blend_api/src/patched_corners.hpp"

#include <algorithm>
#include <vector>

#include "blnd/blend_api/src/walled_ends.hpp"
#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/request_start.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_crossings.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// How far from the corner the blend of an edge there crosses the others, on the faces beside it.
double reach_along(EDGE const* edge, VERTEX const* corner) {
  double farthest = reach_of_blend(edge);
  for (COEDGE const* coedge : coedges_of(edge)) {
    bool const arrives = coedge->end() == corner;
    COEDGE const* const last = arrives ? coedge : coedge->previous();
    COEDGE const* const first = last ? last->next() : nullptr;
    EDGE const* const other = first ? (arrives ? first : last)->edge() : nullptr;
    if (!other || !find<ATTRIB_BLEND>(other)) continue;
    QELunit_vector const out = coedge_start_dir(first), back = -coedge_end_dir(last);
    double const sine = triple_product(out, back, sg_get_face_normal(coedge->face(), corner->position()));
    if (sine > QELresnor)
      farthest = std::max(farthest, (reach_of_blend(other) + dot(out, back) * reach_of_blend(edge)) / sine);
  }
  return farthest;
}

// Whether an older blend has left little of a face there, as where it was cut by a step that is shallower. Those of
// this request are younger than its marks.
bool lies_beside_older_blend(VERTEX const* corner) {
  return std::ranges::any_of(edges_around(corner), [&](EDGE const* edge) {
    ATTRIB_BLEND const* const mark = find<ATTRIB_BLEND>(edge);
    double const reach = mark ? reach_along(edge, corner) : 0.0;
    auto const was_smooth = [&](EDGE const* side) {
      return side->serial_number() < mark->serial_number() && blend_edge_convexity(side) == smooth_edge_class &&
             closest_point_on_edge(side, corner->position()).distance < reach + QELresabs;
    };
    return mark && std::ranges::any_of(faces_of(edge), [&](FACE const* face) {
             return std::ranges::any_of(edges_of(face), was_smooth);
           });
  });
}

// Whether a ball that comes there is too big for a face beside its edge. It rests on the far edge of that, and no patch
// joins it to the others. Parted, the corner keeps the shape that it has with smaller balls. But it cannot rest there
// if another round takes the far edge away, or has done so.
bool has_ball_on_far_edge(VERTEX const* corner) {
  return std::ranges::any_of(edges_around(corner), [](EDGE const* edge) {
    EDGE* const far = find<ATTRIB_CONST_ROUND>(edge) ? find_edge_passed_by_ball(edge) : nullptr;
    return far && !bl_edge_mid_smooth(far) && !find<ATTRIB_BLEND>(far);
  });
}

}  // namespace

bool is_set_back(VERTEX const* corner) {
  return std::ranges::any_of(edges_around(corner), [&](EDGE const* edge) {
    ATTRIB_FFBLEND const* const blend = find<ATTRIB_FFBLEND>(edge);
    return blend && blend->setback_at(edge->start() == corner ? at_start : at_end) > QELresabs;
  });
}

bool has_to_be_parted(VERTEX const* corner) { return lies_beside_older_blend(corner) || has_ball_on_far_edge(corner); }

bool joins_equal_rounds_alone(VERTEX const* corner) {
  std::vector<EDGE*> const around = edges_around(corner);
  ATTRIB_CONST_ROUND const* const first = around.empty() ? nullptr : find<ATTRIB_CONST_ROUND>(around.front());
  int beside_newer = 0;
  return first && around.size() == 3 && std::ranges::all_of(around, [&](EDGE const* edge) {
           ATTRIB_CONST_ROUND const* const round = find<ATTRIB_CONST_ROUND>(edge);
           if (!round || round->radius() != first->radius()) return false;
           bool runs_alongside = false;
           auto const is_in_the_way = [&](EDGE const* side) {
             if (blend_edge_convexity(side) != smooth_edge_class || plainly_further_apart(edge, side, round->radius()))
               return false;
             if (closest_point_on_edge(side, edge_mid_pos(edge)).distance < 2.0 * round->radius())
               runs_alongside = true;
             return side->serial_number() < round->serial_number() || side->serial_number() > first_serial_of_request;
           };
           bool const is_free = std::ranges::none_of(
               faces_of(edge), [&](FACE const* face) { return std::ranges::any_of(edges_of(face), is_in_the_way); });
           return is_free && (!runs_alongside || ++beside_newer == 1);
         });
}

}  // namespace qel
