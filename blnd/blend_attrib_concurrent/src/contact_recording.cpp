// What the march tells the supports: where each spring enters and leaves its face.
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_stage1_imprint/edge_contact.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// An edge has one coedge for each face beside it. If the first is not on the given face, its
// partner is taken without a check, so the edge must bound that face.
COEDGE* coedge_on(EDGE const* edge, ENTITY const* face) {
  COEDGE* const coedge = edge->coedge();
  return coedge->face() == face ? coedge : coedge->partner();
}

// A contact that is neither clearly inside nor clearly outside is recorded as unknown.
containment known_containment(point_face_containment where) {
  return where == point_inside_face ? cont_in : where == point_outside_face ? cont_out : cont_unknown;
}

// At an end of the edge, the boundary is entered along one coedge and left along another.
void go_round_vertex(face_face_int& crossing, COEDGE* coedge, EDGE const* edge) {
  // A hit away from both ends of the edge needs no change and leaves at once.
  bool const at_edge_start = same_point(crossing.int_point, edge->start_pos());
  if (!at_edge_start && !same_point(crossing.int_point, edge->end_pos())) return;
  crossing.entering_param = crossing.leaving_param = at_edge_start ? edge->start_param() : edge->end_param();
  VERTEX const* const vertex = at_edge_start ? edge->start() : edge->end();
  // A coedge that starts at the vertex is the one left along, so the entering one is its
  // predecessor; otherwise the successor is the leaving one. The parameter is that of the
  // neighbour at the shared vertex, and depends on its sense: a forward predecessor over the range
  // 0 to 5 arrives at 5, a reversed one at 0.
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

// Describes the spring on a face at this section. With a hit edge the contact lies on the
// boundary, and the hit supplies point and parameter; without one, the slice's own spring point
// and containment are used.
std::unique_ptr<blend_int> contact_on_face(support_entity* on, blend_slice const& slice, int side,
                                           boundary_hit const& hit, bool ends_after) {
  COEDGE* const coedge = hit.edge ? coedge_on(hit.edge, on->entity) : nullptr;
  face_face_int crossing(slice.v, nullptr, coedge, coedge ? cont_in : known_containment(slice.containment[side]),
                         tang_cross);
  crossing.int_point = coedge ? hit.point : slice.get_spring_pos(side);
  if (coedge) {
    crossing.entering_param = crossing.leaving_param = hit.param;
    // Both parameters are set from the hit first, as go_round_vertex() changes them only when the
    // hit is at an end of the edge.
    go_round_vertex(crossing, coedge, hit.edge);
    (ends_after ? crossing.after : crossing.before) = cont_out;
  }
  return std::make_unique<blend_int_face>(on, crossing, coedge);
}

// Describes the spring on a support edge, where the containment before and after the section is
// given along the edge. Both sides start out alike, and the relation of the hit then changes the
// one beyond which the contact ends.
std::unique_ptr<blend_int> contact_on_edge(support_edge* on, blend_slice const& slice, int side,
                                           boundary_hit const& hit, bool ends_after) {
  EDGE const* const edge = on->edge();
  QELposition const& point = slice.get_spring_pos(side);
  edge_containment along{bl_cont_on, slice.containment[side] == point_outside_face ? bl_cont_out : bl_cont_on,
                         slice.get_esupp_t(side)};
  edge_containment around[] = {along, along};
  // Index 0 is the side before the section, index 1 the side after it.
  edge_containment& beyond = around[ends_after ? 1 : 0];
  ENTITY* met = on->lateral_face() ? coedge_on(edge, on->lateral_face()) : edge->coedge();
  // At a vertex the edge itself stops, so the far side is outside both locally and globally, and
  // the vertex replaces the coedge as the entity met. Where the ball touches the face, the far
  // side is outside only locally.
  if (hit.relation == esr_at_vertex) {
    met = same_point(point, edge->start_pos()) ? edge->start() : edge->end();
    beyond.local = beyond.global = bl_cont_out;
  } else if (hit.relation == esr_tangent_face) {
    beyond.local = bl_cont_out;
  }
  return std::make_unique<blend_int_edge>(on, point, slice.v, met, around[0], around[1]);
}

}  // namespace

void march_record::record_intercepts(blend_slice const& slice, boundary_hit const (&hits)[2], bool const (&inside)[2]) {
  // The spring is inside where the march goes on to, or where it came from.
  bool const rising = march_state == march_forwards || march_state == march_carries_on_backwards;
  for (int const side : {0, 1}) {
    support_entity* const on = support(side);
    blend_int const* const latest = on->last_int(!forwards());
    if (latest && latest->shadow_capping_coed()) continue;  // The spring has ended there.
    // Turns the direction of marching into an order of v. When rising with the spring inside
    // ahead, the contact starts here and the side before is outside; when falling with the same
    // flag, the side after is.
    bool const ends_after = rising != inside[side];
    if (is_EDGE(on->entity)) {
      on->add_int(contact_on_edge(static_cast<support_edge*>(on), slice, side, hits[side], ends_after));
      continue;
    }
    std::unique_ptr<blend_int> contact = contact_on_face(on, slice, side, hits[side], ends_after);
    blend_int* kept = contact.get();
    // Copied out before the contact is handed over, since it may be needed to update another one.
    face_face_int const crossing = as_face_contact(kept)->ffi();
    // When add_int() returns a face contact, that one is kept and brought up to date with the new
    // crossing; otherwise the contact just added is the one to carry the cap.
    if (blend_int_face* const earlier = as_face_contact(on->add_int(std::move(contact)))) {
      earlier->ffi() = crossing;
      kept = earlier;
    }
    if (COEDGE* const cap = hits[side].capped_at)
      kept->set_shadow_capping_coed(cap, forwards() ? entering_side : leaving_side, hits[side].param);
  }
}

}  // namespace qel
