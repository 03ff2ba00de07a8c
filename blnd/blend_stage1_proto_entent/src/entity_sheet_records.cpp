/*
 * Records where the faces of a blend sheet meet the blank body. attach_ints picks the sheet faces
 * made by its own blend and passes them to bl_attach_face_ints, which goes round the boundary of a
 * face as springs, cross edges and runs of cap edges, then takes in the supports and the remaining
 * contacts, and finally notes nearby body faces. The segments found on coedges and vertices tie
 * the steps together: they lead to the contacts, and these do most of the attaching. For capping,
 * the work ends with the boundary.
 */
#include "blnd/blend_stage1_proto_entent/entity_sheet_records.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/weighed_choices.hpp"
#include "kernel/base/version.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

namespace {

// The order of the chain is kept, and contact_at relies on it when several supports have a segment
// at one vertex.
std::vector<support_entity*> supports_of(ATT_BL_ENT const* att) {
  std::vector<support_entity*> chain;
  for (support_entity* support = att->support_chain(); support; support = support->next()) chain.push_back(support);
  return chain;
}

bool is_spring_on(ATT_BL_SEG const* segment, support_entity const* support) {
  return segment && segment->spring() && segment->support() == support;
}

// The contact of the first support that has one at the vertex.
blend_int* contact_at(ATT_BL_ENT const* att, VERTEX const* vertex) {
  for (support_entity const* support : supports_of(att)) {
    if (ATT_BL_SEG const* segment = find_seg_attrib(vertex, support)) return segment->start();
  }
  // Null tells the callers that the blend has no contact at this vertex; blend_has_att_here is
  // built on that.
  return nullptr;
}

// The contacts of a spring segment, with the places where they lie along its coedge.
struct placed_contact {
  blend_int* contact;
  bl_coedge_place place;
};

// The contacts come in order from the segment's start to its end. With two contacts A and B in
// between, the result is start, A, B, end, where A and B are marked as within the coedge. Without
// any in between, it is just start and end.
std::vector<placed_contact> contacts_along(ATT_BL_SEG const* segment) {
  std::vector<placed_contact> placed{{segment->start(), bl_at_coedge_start}};
  // On a reversed support the contacts are linked against the direction of the segment, so the
  // list has to be walked backward.
  bool const backward = segment->support()->reversed;
  blend_int* contact = segment->start()->next_int(backward);
  // Round a closed spring, the contacts at its two ends are one, and only one of them is met.
  for (; contact && *contact != *segment->end() && *contact != *segment->start();
       contact = contact->next_int(backward)) {
    placed.push_back({contact, bl_within_coedge});
  }
  placed.push_back({segment->end(), bl_at_coedge_end});
  return placed;
}

// A coedge without a segment counts as a cap edge too, so a caller that gets false may use the
// segment without a null test.
bool is_capping(COEDGE const* coedge) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  return !segment || segment->cap();
}

// The first coedge of the run of cap edges that ends with this one.
COEDGE* start_of_cap(ATT_BL_ENT const* att, COEDGE* last, bool past_seams) {
  COEDGE* first = last;
  while (!blend_has_att_here(att, first->start()) && !(past_seams && hits_permanent_marker(first, /*at_end=*/false))) {
    COEDGE* before = first->previous();
    COEDGE const* across = before->partner();
    // A seam has both its coedges in one loop, as partners of each other. The run then goes on
    // before the partner, as if the seam were not there.
    bool const seam = past_seams && across && across->loop() == before->loop() && across->partner() == before;
    if (seam) before = across->previous();
    // A loop without any contact or marker would be walked for ever. Stopping here leaves first as
    // the coedge that follows last.
    if (before == last) break;
    first = before;
  }
  return first;
}

// The run may have been stopped by a permanent marker instead of a contact, so either contact can
// be null and is then passed over. Body contacts are added just where the neighbour beyond the run
// has no segment.
void attach_cap_ends(ATT_BL_ENT const* att, COEDGE* last) {
  COEDGE* const first = start_of_cap(att, last, true);
  blend_int* const at_start = contact_at(att, first->start());
  blend_int* const at_end = contact_at(att, last->end());
  if (at_start && first->edge()->geometry() && !at_start->out()) {
    at_start->attach_touching_ints(first, bl_at_coedge_start);
  }
  if (at_end && last->edge()->geometry() && !at_end->out()) at_end->attach_touching_ints(last, bl_at_coedge_end);
  if (at_end && !find_seg_attrib(last->next())) at_end->attach_body_ints(last, bl_at_coedge_end);
  if (at_start && !find_seg_attrib(first->previous())) at_start->attach_body_ints(first, bl_at_coedge_start);
}

// A run of cap edges is handled once, from the coedge at which it ends. The other coedges of the
// run fail the test at their end vertex and are skipped, as attach_cap_ends finds the start of the
// run by itself.
void attach_boundary(ATT_BL_ENT const* att, FACE const* face, bool for_capping) {
  for (COEDGE* coedge : coedges_of(face)) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (!is_capping(coedge)) {
      if (segment->spring()) {
        attach_spring_ints(coedge);
      } else if (segment->cross()) {
        attach_cross_ints(coedge, for_capping);
      }
    } else if (blend_has_att_here(att, coedge->end()) || hits_permanent_marker(coedge, /*at_end=*/true)) {
      attach_cap_ends(att, coedge);
    }
  }
}

// Each support gets its spring coedges. Where it has a segment at a vertex but no spring on either
// side of it, as when a spring has shrunk to a point, the vertex is passed alone.
void attach_springs_to_supports(ATT_BL_ENT const* att, FACE* face) {
  for (support_entity* support : supports_of(att)) {
    for (COEDGE* coedge : coedges_of(face)) {
      if (is_spring_on(find_seg_attrib(coedge), support)) {
        support->attach_global_ints(coedge, nullptr, face);
      } else if (!is_spring_on(find_seg_attrib(coedge->next()), support) && find_seg_attrib(coedge->end(), support)) {
        support->attach_global_ints(nullptr, coedge->end(), face);
      }
    }
  }
}

void attach_what_is_missed(ATT_BL_ENT const* att, FACE* face) {
  for (COEDGE* coedge : coedges_of(face)) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (segment && segment->spring()) {
      for (auto const& [contact, place] : contacts_along(segment)) contact->attach_non_ints(coedge, place);
    } else if (!segment && blend_has_att_here(att, coedge->end())) {
      // Seams are not crossed here, unlike in attach_cap_ends, so the run ends at the nearest
      // contact or goes round the loop.
      COEDGE* const first = start_of_cap(att, coedge, false);
      blend_int* const at_start = contact_at(att, first->start());
      blend_int* const at_end = contact_at(att, coedge->end());
      // Both ends must rest on the same support; a run from one support to the other is left
      // alone.
      if (!at_start || !at_end || at_start->support() != at_end->support()) continue;
      at_start->attach_non_ints(first, bl_at_coedge_start);
      at_end->attach_non_ints(coedge, bl_at_coedge_end);
    }
  }
  for (support_entity* support : supports_of(att)) support->attach_non_ints(face);
}

// The cross edge lies in a face of the body from end to end.
void record_coincident_edge(COEDGE* coedge, FACE* lies_in, bool for_capping) {
  EDGE* const edge = coedge->edge();
  surface const& shape = lies_in->geometry()->equation();
  QELpar_pos const start = shape.param(coedge->start()->position());
  QELpar_pos const end = shape.param(coedge->end()->position(), start);
  // The parameters belong to the coedge's ends, while the records below are made for the edge's
  // ends. On a reversed coedge the edge starts where the coedge ends, so start and end change
  // places.
  bool const forward = coedge->sense() == FORWARD;
  bl_set_efint(edge->start_pos(), lies_in, coedge, edge->start_param(), forward ? start : end, curve_coin, curve_coin);
  bl_set_efint(edge->end_pos(), lies_in, coedge, edge->end_param(), forward ? end : start, curve_coin, curve_coin);
  if (for_capping) return;

  // The curve runs along the coedge and is cut to its range, so that the start and end terminators
  // match the start and end parameters set below.
  std::unique_ptr<curve> path = coedge->oriented_curve();
  QELinterval const range = coedge->param_range();
  path->limit(range);
  auto const terminator = [](VERTEX const* vertex) { return make_handle<surf_surf_term>(vertex->position()); };
  auto line =
      std::make_unique<surf_surf_int>(std::move(path), nullptr, terminator(coedge->start()), terminator(coedge->end()));
  line->start_param = range.start_pt();
  line->end_param = range.end_pt();
  if (coedge->geometry()) line->pcur1 = coedge->geometry()->trans_pcurve();
  // The second pcurve is made on the body face, which needs a parametric surface. On others it
  // stays null.
  if (shape.parametric()) line->pcur2 = std::make_unique<pcurve>(*line->cur, range, shape, 0.0, start);
  bl_add_faceint(coedge->face(), lies_in, std::move(line));
}

bool same_place(blend_int const* contact, VERTEX const* vertex) {
  return same_point(contact->point(), vertex->position());
}

}  // namespace

// A dead blend has nothing to attach and still counts as a success. The sheet faces must have been
// made before this call, otherwise an error is raised against the blended entity.
bool ATT_BL_ENT::attach_ints(BODY* sheet, BODY* blank) {
  if (dead()) return true;
  if (!sheet_faces_made()) bl_sys_error(TVX_ATTRIB_BAD_PROC, blended_ent());
  for (FACE* face : faces_of(sheet)) {
    ATTRIB_EXPBLEND const* made = find_expblend_attrib(face);
    // The sheet can hold faces of other blends, and those are left to their own attributes.
    if (made && made->imp_blend() == this) bl_attach_face_ints(this, face, blank, false);
  }
  return true;
}

void bl_attach_face_ints(ATT_BL_ENT* att, FACE* face, BODY* blank, bool for_capping) {
  attach_boundary(att, face, for_capping);
  if (for_capping) return;
  attach_springs_to_supports(att, face);
  attach_what_is_missed(att, face);
  // With remote intersections switched on, the pairs below are not noted.
  if (weighed_choices::weigh(weighed_choices::remote_features, remote_ints.on()) || tvx_remote_ints.on()) return;
  // Body faces near the box of the sheet face are paired with it without a curve.
  for (FACE* body_face : faces_near(blank, get_face_box(face), 2.0 * QELresabs))
    bl_add_faceint(face, body_face, nullptr);
}

void attach_spring_ints(COEDGE* coedge) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  // Where another blend's edge was taken over, that blend's segment knows the contacts.
  COEDGE* const worked_on = segment->primary ? coedge : coedge->partner();
  ATT_BL_SEG const* known = find_seg_attrib(worked_on);
  EDGE* const edge = worked_on->edge();
  // Two reversals cancel out: with a reversed support and a REVERSED coedge the contact's
  // parameter is read unturned, and with just one of them it is turned.
  bool const turned = known->support()->reversed != (worked_on->sense() == REVERSED);
  // Only an edge that closes on itself can have its contacts a whole period away. With a period of
  // 6.28 and a range from 5 to 11.28, whose middle is 8.14, a contact at 0.5 belongs at 6.78.
  double const period =
      edge->start() == edge->end() && edge->geometry() ? edge->geometry()->equation().natural_period() : 0.0;
  for (auto const& [contact, place] : contacts_along(known)) {
    double t = place == bl_at_coedge_start ? edge_param_at_start(worked_on)
               : place == bl_at_coedge_end
                   ? edge_param_at_end(worked_on)
                   : nearest_periodic(contact->par(turned), period, edge->param_range().mid_pt());
    contact->attach_spring_ints(worked_on, t, false);
  }
  // The body contacts go on the coedge that was passed in and come from its own segment, even if
  // the springs were attached to the partner's.
  for (auto const& [contact, place] : contacts_along(segment)) contact->attach_body_ints(coedge, place);

  // An edge gets one spring marker, so a second visit from another coedge ends here.
  if (find_spring_attrib(coedge->edge())) return;
  support_entity const* support = segment->support();
  bl_continuity continuity = slope_continuous;
  if (auto const* att = entity_cast<ATT_BL_ENT>(support->blend)) {
    // The head of the support chain decides which side's continuity is asked for. Blends of other
    // kinds keep the slope continuity set above.
    continuity = att->continuity(side_from_flag(support == att->support_chain()));
  }
  new ATTRIB_SPRING(continuity, coedge->edge(), support->lateral_face());
}

// A segment with a coincident face is recorded as a whole. Otherwise each end is treated alone,
// and just if its contact really lies at the coedge's vertex. A neighbour without a segment is a
// cap edge, and gets the body contacts at the vertex it shares with this coedge.
void attach_cross_ints(COEDGE* coedge, bool for_capping) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  if (segment->coi_face()) return record_coincident_edge(coedge, segment->coi_face(), for_capping);
  blend_int* const start = segment->start();
  blend_int* const end = segment->end();
  bool const start_here = same_place(start, coedge->start());
  if (start_here && !start->out()) start->attach_touching_ints(coedge, bl_at_coedge_start);
  if (same_place(end, coedge->end())) {
    if (!end->out()) end->attach_touching_ints(coedge, bl_at_coedge_end);
    if (!find_seg_attrib(coedge->next())) end->attach_body_ints(coedge->next(), bl_at_coedge_start);
  }
  if (start_here && !find_seg_attrib(coedge->previous())) {
    start->attach_body_ints(coedge->previous(), bl_at_coedge_end);
  }
}

bool blend_has_att_here(ATT_BL_ENT const* att, VERTEX const* vertex) { return contact_at(att, vertex) != nullptr; }

// The marker is looked for on the neighbouring coedge: for the end of this one, that is the next
// coedge. Without a segment there the answer is false.
bool hits_permanent_marker(COEDGE const* coedge, bool at_end) {
  ATT_BL_SEG const* segment = find_seg_attrib(at_end ? coedge->next() : coedge->previous());
  blend_int const* contact = segment ? segment->contact(end_from_flag(at_end)) : nullptr;
  return contact && contact->marked();
}

}  // namespace qel
