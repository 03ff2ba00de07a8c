/*
 * Cuts a blend sheet back to a marked contact and closes the end that this leaves open. The
 * constructor settles the position, and trim_and_cap_sheet then finds the cross edge there, walks
 * from face to face to where the cut must stop, deletes the faces passed, splits the last one and
 * caps it. The steps find their way by the ATT_BL_SEG attributes on the coedges. A step that
 * cannot go on hands over null or an empty record, and the answer is then false. The walk only
 * collects faces; deleting them waits until it has ended.
 */
#include "blnd/blend_stage1_proto_entent/sheet_trimming.hpp"

#include <vector>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/sheet_face_splitting.hpp"
#include "blnd/blend_stage1_proto/sheet_information.hpp"
#include "blnd/blend_stage1_proto_entent/cap_processing.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_driver.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

namespace {

// Bounds both the walk over faces and the gathering of stray coedges, in case a ring does not lead
// back.
constexpr int max_faces_passed = 10000;

COEDGE* neighbour(COEDGE const* coedge, blend_end end) { return end == at_end ? coedge->next() : coedge->previous(); }

}  // namespace

bl_trim_marker::bl_trim_marker(BODY* sheet, bl_earmark const* mark) : sheet_(sheet), mark_(mark) {
  if (!mark) return;
  if (mark->first.marker == blend_int_marker::marked) {
    position_ = mark->first.position;
  } else if (mark->second.marker == blend_int_marker::marked) {
    position_ = mark->second.position;
  } else {
    // Without a marked end the marker counts as absent, and the search then finds nothing. If both
    // ends are marked, the first counts.
    mark_ = nullptr;
  }
}

bool bl_trim_marker::trim_and_cap_sheet(ENTITY_LIST& lost) {
  marked_edge const marked = find_marked_earmark();
  COEDGE* const open = marked.cross ? trim(propagate(marked), lost) : nullptr;
  return open && cap(open);
}

bl_trim_marker::marked_edge bl_trim_marker::find_marked_earmark() const {
  if (!mark_) return {};
  for (FACE const* face : faces_of(sheet_)) {
    if (marked_edge const found = find_marked_earmark_in_face(face); found.cross) return found;
  }
  return {};
}

bl_trim_marker::marked_edge bl_trim_marker::find_marked_earmark_in_face(FACE const* face) const {
  if (!find_expblend_attrib(face)) return {};
  for (COEDGE* coedge : coedges_of(face)) {
    // An end that has been capped carries none.
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (!segment || !segment->end()) continue;
    if (!segment->end()->marked() || !same_point(segment->end()->point(), position_)) continue;
    // The marked contact lies at the end of this coedge and so at the start of the next. One of
    // the two must be a cross edge, and the answer tells at which of its ends the mark is.
    COEDGE* const next = coedge->next();
    ATT_BL_SEG const* next_segment = find_seg_attrib(next);
    if (!next_segment || (!segment->cross() && !next_segment->cross())) return {};
    marked_edge const found = segment->cross() ? marked_edge{coedge, at_end} : marked_edge{next, at_start};
    if (!found.cross->partner()) return {};
    // Within the sheet the blend goes on; only an open end is to be cut back.
    if (!find_seg_attrib(found.cross->partner())) return found;
    // Two cross edges may meet in the mark. If the first leads on into the sheet, the second can
    // still be the open one.
    bool const next_is_open = next->partner() && !find_seg_attrib(next->partner());
    return segment->cross() && next_segment->cross() && next_is_open ? marked_edge{next, at_start} : marked_edge();
  }
  return {};
}

// Walks away from the open edge, looking in each face at the coedge beside the current one on the
// marked side. If the walk runs out before a stop is found, place.stop stays null and trim gives
// up.
bl_trim_marker::stop_place bl_trim_marker::propagate(marked_edge const& from) {
  stop_place place;
  blend_end const end = from.end;
  COEDGE* at = from.cross;
  for (int steps = 0; at; ++steps) {
    if (steps > max_faces_passed) sys_error(BL_INTERNAL_ERR);
    COEDGE* const beside = neighbour(at, end);
    ATT_BL_SEG const* segment = find_seg_attrib(beside);
    if (!segment) break;
    // Another cross edge beside this one leads straight over into the next face.
    if (!segment->spring()) {
      place.beyond.push_back(at->face());
      // A spring marked at its far end too lies wholly beyond the stop. With the mark at the end
      // of the cross edge, the walk goes over next() twice, to the cross edge on the far side, and
      // on to its partner.
      at = beside->partner();
    } else if (segment->contact(end)->marked()) {
      place.beyond.push_back(at->face());
      at = neighbour(beside, end)->partner();
    } else {
      ATT_BL_SEG const* own = find_seg_attrib(at);
      place.stop = at;
      // Either way the two coedges follow each other in the loop; first is the contact where the
      // pair starts and second the one where it ends.
      place.first = end == at_end ? own->start() : segment->start();
      place.second = end == at_end ? segment->end() : own->end();
      break;
    }
  }
  return place;
}

COEDGE* bl_trim_marker::trim(stop_place const& place, ENTITY_LIST& lost) {
  // Tested before any face is deleted, so an unfinished walk leaves the sheet as it was. A null
  // answer further down comes after the deletion.
  if (!place.stop || !place.first || !place.second) return nullptr;
  FACE const* const face = place.stop->face();
  for (FACE* going : place.beyond) {
    // The blend is noted before its face goes, as the attribute that names it is found through the
    // face.
    if (ATTRIB_EXPBLEND const* made = find_expblend_attrib(going)) lost.add(made->imp_blend());
    delete_face(going);
  }
  ATT_BL_SEG const* segment = find_seg_attrib(place.stop);
  // Deleting the face beyond must have left the cross edge without a partner, since reconnect
  // gives it a new one.
  if (place.stop->partner() || !segment || !reconnect(place.stop)) return nullptr;
  COEDGE *first_in = nullptr, *first_out = nullptr, *second_in = nullptr, *second_out = nullptr;
  find_blend_ints_in_face(place.first, place.second, face->shell(), first_in, first_out, second_in, second_out);
  if (!first_in || !second_in) return nullptr;
  return split_at_blend_ints_and_delete(place.first, first_in, first_out, place.second, second_in, second_out,
                                        segment->convexity() == bl_convex);
}

// The face beyond the cross edge has gone, but the back of the sheet still runs round where it was. It is closed along
// the cross edge instead:
//
//     after --> (stray coedges) --> before     becomes     after --> back --> before
bool bl_trim_marker::reconnect(COEDGE* cross) {
  COEDGE* const before = cross->previous()->partner();
  COEDGE* const after = cross->next()->partner();
  if (!before || !after || !before->previous() || !after->next()) return false;
  std::vector<COEDGE*> stray;
  // The strays are gathered before the new coedge goes in, while after still leads to them.
  for (COEDGE* coedge = after->next(); coedge && coedge != before && std::ssize(stray) < max_faces_passed;
       coedge = coedge->next())
    stray.push_back(coedge);
  auto* const back = new COEDGE(cross->edge(), cross->sense() == FORWARD ? REVERSED : FORWARD, after, before);
  back->set_loop(before->loop());
  // The loop may have started at one of the strays, which are about to go.
  back->loop()->set_start(back);
  if (stray.empty()) return true;

  // Their edges go with them, unless other faces still use those.
  cap_link(stray.back(), stray.front());
  delete_loop(new LOOP(stray.front()));
  return true;
}

bool bl_trim_marker::cap(COEDGE* open) {
  ATTRIB_EXPBLEND const* made = open->face() ? find_expblend_attrib(open->face()) : nullptr;
  ATTRIB_BLEND* const blend = made ? made->imp_blend() : nullptr;
  if (auto* const face_face = entity_cast<ATTRIB_FFBLEND>(blend)) {
    // The segment and both vertices must carry their cap attributes before the capping is run, as
    // it is given only the blend and the body.
    attach_endcap_atts(find_seg_attrib(open), face_face->blended_edge(), nullptr, nullptr, nullptr, bl_end_open,
                       bl_end_open, true);
    for (VERTEX* vertex : {open->start(), open->end()}) attach_vertex_atts(vertex, face_face, nullptr);
    bl_do_new_capping(face_face, open->face()->shell()->lump()->body());
    return true;
  }
  auto* const entity_blend = entity_cast<ATT_BL_ENT>(blend);
  ENTITY_LIST caps;
  bool elsewhere = false;
  // The second start is tried only if the first makes no cap. A blend of any other kind gives
  // false.
  return entity_blend && (tvx_new_process_cap(entity_blend, open, /*at_start=*/true, caps, elsewhere) ||
                          tvx_new_process_cap(entity_blend, open, /*at_start=*/false, caps, elsewhere));
}

}  // namespace qel
