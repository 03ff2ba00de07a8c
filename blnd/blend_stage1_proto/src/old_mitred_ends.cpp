#include "blnd/blend_stage1_proto/src/old_mitred_ends.hpp"

#include <algorithm>
#include <optional>

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/proto_pass.hpp"
#include "blnd/blend_stage1_proto/sheet_face_splitting.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

bool lies_on_wanted_part(blend_int* contact, FACE const* face) {
  COEDGE const* found = contact ? corner_in(face, contact).in : nullptr;
  ATT_BL_SEG const* segment = find_seg_attrib(found);
  return found && !(remote_stretches_hold_no_mitre() && runs_along(segment) && segment->remote);
}

// Whether the square cut starts from the start of the end cap or from its end; nothing if that cannot be told.
std::optional<bool> cuts_from_start(ATT_BL_SEG const* cap, blend_int* match, FACE const* face,
                                    bl_point_curve const* spine) {
  blend_int *start = cap->start(), *end = cap->end();
  if (!periodic_blend(end->support())) return !on_left(end) == (match->param() > end->param());
  if (lies_on_wanted_part(match, face)) return true;
  if (lies_on_wanted_part(find_matching_blend_int(end, start->support(), spine), face)) return false;
  if (!spine) return std::nullopt;
  return !on_left(end) == (nearest_periodic(start->param(), spine->param_period(), end->param()) > end->param());
}

// An end cap may lie aslant. The face then loses the coedges that lie wholly beyond the nearer end of the cap. Of the
// one that holds the matching contact, a spring stays whole, and a cap goes:
//
//     ---<--- o ---<--- in ---<--- o --<-- lost --<-- o
//                        : match    `.              .`
//                        :         cut `.        .`  end cap
//     --->------------------------------->- o -`
//
// So this is the coedge at whose end the cut lands, with a match within `in`, or between that and `out`. After a cross
// edge, a cut from the start lands as one from the end.
//
//                   within            before
//                   spring    cap     spring    cap       cross edge
//    from start     previous  in      in        previous  in
//    from end       in        prev.   next      in        in
COEDGE* landing_beside(contact_corner const& match, blend_end from) {
  COEDGE* in = match.in;
  ATT_BL_SEG const* arriving = segment_of(in);
  if (!match.out) return arriving->cap() != (from == at_start) ? in->previous() : in;
  ATT_BL_SEG const* leaving = segment_of(match.out);
  if (from == at_start && !arriving->cross()) return leaving->cap() ? in->previous() : in;
  return leaving->cross() || leaving->cap() ? in : in->next();
}

// The same, at the end of the run of like springs in which the matching contact lies.
COEDGE* landing_at_end_of_run(COEDGE* in, ATT_BL_SEG const* cap, blend_end from) {
  ATT_BL_SEG const* segment = find_seg_attrib(in);
  bool const like_cap =
      segment && segment->support() == cap->support() && segment->end()->support() == cap->end()->support();
  bool const forward = (from == at_start) == like_cap;
  COEDGE* last = in;
  while (runs_along(segment)) {
    COEDGE* next = forward ? last->next() : last->previous();
    ATT_BL_SEG const* onward = find_seg_attrib(next);
    if (next == in || !runs_along(onward) || onward->cap() != segment->cap()) break;
    blend_int const* joint = segment->contact(forward ? at_end : at_start);
    if (!segment->cap() && (!joint->boundary() || joint->at_seam())) break;
    last = next;
    segment = onward;
  }
  return forward ? last : last->previous();
}

// False when nothing more should be tried on the face.
bool cut_end_square(COEDGE* coedge, bl_point_curve const* spine, bool convex) {
  FACE const* face = coedge->face();
  ATT_BL_SEG const* cap = segment_of(coedge);
  blend_int* match = find_matching_blend_int(cap->start(), cap->end()->support(), spine);
  if (!match || *match == *cap->end()) return true;
  std::optional<bool> const from_start = cuts_from_start(cap, match, face, spine);
  if (!from_start) return false;

  blend_end const end = *from_start ? at_start : at_end;
  blend_int* across = find_matching_blend_int(cap->contact(end), cap->contact(opposite(end))->support(), spine);
  contact_corner const at = across ? corner_in(face, across) : contact_corner();
  if (!at.in) return true;
  COEDGE* landing =
      square_cuts_pass_all_like_springs() ? landing_at_end_of_run(at.in, cap, end) : landing_beside(at, end);
  blend_int* far = segment_of(landing)->end();
  return *from_start ? split_at_blend_ints_and_delete(cap->start(), coedge->previous(), coedge, far, landing,
                                                      landing->next(), convex)
                     : split_at_blend_ints_and_delete(far, landing, landing->next(), cap->end(), coedge, coedge->next(),
                                                      convex);
}

}  // namespace

void cut_mitred_ends_square(FACE const* face, bl_point_curve const* spine, bool convex, bool start_mitred,
                            bool end_mitred) {
  while ((start_mitred || end_mitred) && has_one_loop(face)) {
    std::vector<COEDGE*> const loop = coedges_of(face);
    auto const cap = std::ranges::find_if(loop, [&](COEDGE const* coedge) {
      ATT_BL_SEG const* segment = find_seg_attrib(coedge);
      return is_end_cap(segment) && (starts_on_left(segment) ? start_mitred : end_mitred);
    });
    if (cap == loop.end()) return;
    (starts_on_left(segment_of(*cap)) ? start_mitred : end_mitred) = false;
    if (!cut_end_square(*cap, spine, convex)) return;
  }
}

}  // namespace qel
