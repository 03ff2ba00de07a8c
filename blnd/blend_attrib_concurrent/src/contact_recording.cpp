// What the march tells the supports: where each spring enters and leaves its face.
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

COEDGE* coedge_on(EDGE const* edge, ENTITY const* face) {
  COEDGE* const coedge = edge->coedge();
  return coedge->face() == face ? coedge : coedge->partner();
}

containment known_containment(point_face_containment where) {
  return where == point_inside_face ? cont_in : where == point_outside_face ? cont_out : cont_unknown;
}

// At an end of the edge, the boundary is entered along one coedge and left along another.
void go_round_vertex(face_face_int& crossing, COEDGE* coedge, EDGE const* edge) {
  bool const at_edge_start = same_point(crossing.int_point, edge->start_pos());
  if (!at_edge_start && !same_point(crossing.int_point, edge->end_pos())) return;
  crossing.entering_param = crossing.leaving_param = at_edge_start ? edge->start_param() : edge->end_param();
  VERTEX const* const vertex = at_edge_start ? edge->start() : edge->end();
  if (coedge->start() == vertex) {
    crossing.entering = coedge->previous();
    crossing.entering_param = crossing.entering->sense() == FORWARD ? crossing.entering->edge()->end_param()
                                                                    : crossing.entering->edge()->start_param();
  } else {
    crossing.leaving = coedge->next();
    crossing.leaving_param = crossing.leaving->sense() == FORWARD ? crossing.leaving->edge()->start_param()
                                                                  : crossing.leaving->edge()->end_param();
  }
}

}  // namespace

void march_record::record_intercepts(blend_slice const& slice, boundary_hit const (&hits)[2], bool const (&inside)[2]) {
  for (int const side : {0, 1}) {
    support_entity* const on = support(side);
    if (!is_FACE(on->entity)) not_built_yet("concurrent blends that rest on an edge");
    boundary_hit const& hit = hits[side];
    COEDGE* const coedge = hit.edge ? coedge_on(hit.edge, on->entity) : nullptr;
    face_face_int crossing(slice.v, nullptr, coedge, coedge ? cont_in : known_containment(slice.containment[side]),
                           tang_cross);
    crossing.int_point = coedge ? hit.point : slice.get_spring_pos(side);
    if (coedge) {
      crossing.entering_param = crossing.leaving_param = hit.param;
      go_round_vertex(crossing, coedge, hit.edge);
      // The spring is inside where the march goes on to, or where it came from.
      bool const rising = march_state == march_forwards || march_state == march_carries_on_backwards;
      (rising == inside[side] ? crossing.before : crossing.after) = cont_out;
    }
    auto const* const earlier =
        dynamic_cast<blend_int_face*>(on->add_int(std::make_unique<blend_int_face>(on, crossing, coedge)));
    if (earlier) const_cast<blend_int_face*>(earlier)->ffi() = crossing;
  }
}

}  // namespace qel
