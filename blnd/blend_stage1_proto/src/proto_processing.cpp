/*
 * Finishes one sheet face of a blend: it caps the ends, adds the cross curves and then discards
 * the faces that are not wanted. The work goes in passes that set out from a given pair of
 * contacts, turn by turn towards one end and the other, with the pair swapped and the context
 * turned round in between. The caps come first where an end is not yet definite, since their
 * passes also tell the contacts at which the wanted part starts and ends. On a periodic blend,
 * coedges between those contacts may be marked as remote, which is what the two functions at the
 * end do.
 */
#include "blnd/blend_stage1_proto/proto_processing.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/end_cap_tidying.hpp"
#include "blnd/blend_stage1_proto/mitre_utilities.hpp"
#include "blnd/blend_stage1_proto/src/cross_curve_passes.hpp"
#include "blnd/blend_stage1_proto/src/end_cap_passes.hpp"
#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// The contacts at which the wanted part of the face starts and ends, each on the two supports; null where not found.
struct face_ends {
  // Both pairs are in the order of a walk towards the end, so the result of a pass that runs back
  // is swapped before it is stored here.
  contact_pair start = {};
  contact_pair end = {};
};

// The far end of the first cross coedge, one way round the loop, that leads off the corner's support.
contact_corner across_from(contact_corner const& corner, bool forward) {
  // Forward, the walk sets out from the coedge that leaves the corner and looks at the end of each
  // segment; backward, it uses the one that arrives and looks at the starts. A cross coedge whose
  // far contact is on the corner's own support is passed over.
  for (COEDGE* coedge : ring_from(forward && corner.out ? corner.out : corner.in, forward)) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (!runs_across(segment) || segment->contact(forward ? at_end : at_start)->support() == corner.contact->support())
      continue;
    return forward ? contact_corner{segment->end(), coedge, coedge->next()}
                   : contact_corner{segment->start(), coedge->previous(), coedge};
  }
  return {};
}

class proto_blend_face_rf : cap_rf {
 public:
  // The context suits an entering support that is reversed, and is turned round for one that is
  // not. Both given contacts must be set, since the supports are read from them.
  proto_blend_face_rf(FACE* face, contact_pair const& given, cap_rf const& context, proto_face_request const& request)
      : cap_rf(given.entering->support()->reversed ? context : context.turned_round()),
        face_(face),
        body_(face->shell()->lump()->body()),
        given_(given),
        supports_{given.entering->support(), given.leaving->support()},
        request_(request) {}

  discard_result process() {
    // The caps and cross curves join contacts on opposite supports, so these are paired before the
    // first pass.
    match_blend_ints(supports_.entering, supports_.leaving, point_curve);
    int passes = request_.single_face ? 1 : 2;
    if (!request_.start_definite) {
      // This count replaces the one above, even for a single face, and holds for the cross curves
      // as well. The third pass is spared where the walk already sets out from the last contact of
      // the entering support.
      passes = given_.entering == supports_.entering->last_int(supports_.entering->reversed) ? 2 : 3;
      fix_up(endcap_passes(passes));
    } else if (!request_.end_definite) {
      // The start is known, so one pass to the end is enough. If the section there had its
      // contacts moved to match across the face, its own ends stand for the start. With both ends
      // definite neither branch runs, and nothing is capped here.
      fix_up({request_.section.entering ? request_.section : given_, endcap_passes(1).end});
    }
    cross_curve_passes(passes, request_);
    // A ring that survived the first round is gone over again, this time with leave to open it.
    // The request is copied for that, as the caller's is const.
    if (is_ring()) {
      proto_face_request opening = request_;
      opening.opens_rings = true;
      cross_curve_passes(passes, opening);
    }
    debug_body_1(30, "\nAfter adding cross curves, body is:\n");

    discard_result const result =
        discard_faces(body_, edge, request_.start_cond, request_.end_cond, request_.start_definite);
    QEL_TRACE(nblend_module_header, 20, "\nLeaving process_proto_blend_face with result %d", result);
    debug_body_1(30, "\nand body:\n");
    return result;
  }

  void debug_flow_1() const {
    auto const text = [](bool flag) { return flag ? "TRUE" : "FALSE"; };
    QEL_TRACE_ITEMS(nblend_module_header, 20, "\nEntering process_proto_blend_face for edge\n",
                    shown(bl_debug_blend_edge, edge, 1));
    QEL_TRACE_ITEMS(nblend_module_header, 30, "\nand sequence\n", shown(bl_debug_blend_seq, sequence, 1));
    // The constructor may have turned the context round. Comparing with the flag that decided it
    // gives back the direction the caller passed: with a support that is not reversed, a given
    // true is held as false, equals the flag and prints Yes.
    QEL_TRACE_ITEMS(
        nblend_module_header, 20, "\nfwd_wrt_edge: ", fwd_wrt_edge == supports_.entering->reversed ? "Yes" : "No",
        "\nstart_definite: ", text(request_.start_definite), ", end_definite: ", text(request_.end_definite),
        ", single_face: ", text(request_.single_face), ", obey_insts: ", text(request_.obey_insts),
        "\nStart condition: ", shown(bl_debug_bl_end_cond, request_.start_cond, 1),
        "   end condition: ", shown(bl_debug_bl_end_cond, request_.end_cond, 1));
    debug_body_1(30, "\nBlend body before cross curves or endcaps added:\n");
    trace_pair(30, "\nGiven blend_ints:\n", given_);
  }

 private:
  // Out to one end, back to the other, and out again in case the first pass set out beyond its end.
  face_ends endcap_passes(int passes) {
    face_ends ends;
    contact_pair pair = given_;
    ends.end = do_one_endcap_pass(body_, pair, *this);
    if (passes >= 2) {
      pair = swapped(pair);
      // The contacts found at the end bound the way back. They are swapped because this pass
      // enters on the other support.
      ends.start = swapped(do_one_endcap_pass(body_, pair, turned_round(), swapped(known_or_given(ends.end))));
      pair = swapped(pair);
    }
    if (passes >= 3) {
      contact_pair const again = do_one_endcap_pass(body_, pair, *this, known_or_given(ends.start));
      for (contact_side const side : both_contact_sides) {
        // Where the third pass finds nothing on a support, the contact from the first one stays.
        if (again[side]) ends.end[side] = again[side];
      }
    }
    debug_body_1(40, "\nAfter endcaps, before fix_up_face_ends body is:\n");
    trace_pair(40, "\nstart0 and start1:\n", ends.start);
    trace_pair(40, "\nend0 and end1:\n", ends.end);
    return ends;
  }

  // The next pass must come past these. A blend between two entities has no edge to say where it belongs, so where no
  // end was found, it must not be cut off from where it was asked for.
  contact_pair known_or_given(contact_pair const& ends) const {
    if (edge) return ends;
    return {ends.entering ? ends.entering : given_.entering, ends.leaving ? ends.leaving : given_.leaving};
  }

  // Whether the whole face all round is left, though the edge has ends. At both of them, one spring is off its support.
  bool is_ring() const {
    // The second loop is what shows the ring. An edge whose start and end are one vertex is left
    // out.
    return edge && edge->edge->start() != edge->edge->end() && !face_->is_lost() && face_->loop() &&
           face_->loop()->next();
  }

  void cross_curve_passes(int passes, proto_face_request const& request) {
    contact_pair pair = given_;
    cap_rf context = *this;
    for (int pass = 0; pass < passes; ++pass) {
      // With an entering support that is reversed and a leaving one that is not, pass 0 takes the
      // end condition, pass 1 the start condition and pass 2 the end condition again.
      bool const towards_end = (pass % 2 == 0 ? supports_.entering : supports_.leaving)->reversed;
      do_one_cross_curve_pass(body_, pair, context, request, towards_end ? request.end_cond : request.start_cond);
      pair = swapped(pair);
      context = context.turned_round();
    }
  }

  // Takes the ends by value, because the steps below fill in contacts that the passes did not
  // find.
  void fix_up(face_ends ends) {
    bool const start_mitred = request_.start_cond == bl_end_mitred;
    bool const end_mitred = request_.end_cond == bl_end_mitred;
    if (periodic_blend(supports_.entering)) {
      // The estimate must come before the marking, which skips a support unless both its contacts
      // are known.
      if (start_mitred && end_mitred && rings_mitred_with_themselves_find_their_far_parts())
        estimate_remote_regions(ends);
      mark_remote_regions(ends);
      make_periodic_mitre_endcaps(face_, convex, supports_.entering, supports_.leaving, start_mitred, end_mitred);
    } else {
      complete_open_ends(ends);
    }
    final_ghastly_mitre_hacks(face_, point_curve, convex, start_mitred, end_mitred);
    match_blend_ints(supports_.entering, supports_.leaving, point_curve);
    tidy_endcaps(body_, convex);
    debug_body_1(30, "\nAfter adding endcaps, body is:\n");
  }

  void complete_open_ends(face_ends& ends) {
    auto& [start, end] = ends;
    // The loop goes round the face, so a cap runs from the entering to the leaving support at the
    // start, but from leaving to entering at the end.
    complete_end_cap(start.entering, start.leaving);
    complete_end_cap(end.leaving, end.entering);
    // Reached with contacts on one support only if neither cap could be completed. The cut then
    // runs straight from one end to the other, in the direction that the loop has on that side.
    if (start.entering && end.entering && !start.leaving && !end.leaving) {
      cut_and_discard(corner_in(face_, start.entering), corner_in(face_, end.entering), convex);
    } else if (start.leaving && end.leaving && !start.entering && !end.entering) {
      cut_and_discard(corner_in(face_, end.leaving), corner_in(face_, start.leaving), convex);
    }
  }

  // An end cap of which only one contact is known runs to, or from, the face's own corner on the other support.
  void complete_end_cap(blend_int*& from, blend_int*& to) {
    // With both known there is nothing to complete, and with neither there is no corner to set out
    // from.
    if (!from == !to) return;
    contact_corner const known = corner_in(face_, from ? from : to);
    contact_corner const other = across_from(known, from != nullptr);
    if (!other.contact) return;
    contact_corner const& first = from ? known : other;
    contact_corner const& second = from ? other : known;
    from = first.contact;
    to = second.contact;
    // If the coedge that leaves the first corner is the one that arrives at the second, the cap is
    // there already. The contacts are handed back to the caller in either case.
    if (first.out != second.in) cut_and_discard(first, second, convex);
  }

  void estimate_remote_regions(face_ends& ends) const {
    auto& [start, end] = ends;
    // Needs a face with a second loop. If one support has both contacts, the region is known and
    // not estimated.
    if (!face_->loop() || !face_->loop()->next() || (start.entering && end.entering) || (start.leaving && end.leaving))
      return;
    for (contact_side const side : both_contact_sides) {
      // A spring without a curve stays at one point and has no stretches to tell apart.
      if (supports_[side]->point_curve->cur()) estimate_remote_region(supports_[side], start[side], end[side]);
    }
  }

  // Whether a stop has cut the face across there, so that nothing is left beyond.
  bool is_stopped_at(blend_int* contact) const {
    contact_corner const corner = corner_in(face_, contact);
    return std::ranges::any_of(std::array{corner.in, corner.out}, [](COEDGE const* coedge) {
      ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
      return segment && segment->stop_kind() != bl_no_stop;
    });
  }

  void mark_remote_regions(face_ends const& ends) const {
    auto const& [start, end] = ends;
    for (contact_side const side : both_contact_sides) {
      // Both calls mark the same run of the loop, each setting out from an end whose opposite
      // contact is missing. On the entering side that is forward from start to end, or backward
      // from end to start; on the leaving side the directions change places.
      if (!start[side] || !end[side]) continue;
      if (!start[opposite(side)] && !is_stopped_at(start[side]))
        mark_remote_coedges(start[side], end[side], face_, side == entering_side);
      if (!end[opposite(side)] && !is_stopped_at(end[side]))
        mark_remote_coedges(end[side], start[side], face_, side == leaving_side);
    }
  }

  void debug_body_1(unsigned level, char const* title) const {
    QEL_TRACE_ITEMS(nblend_module_header, level, title, shown(bl_debug_body, body_, trace_detail()));
  }

  static void trace_pair(unsigned level, char const* title, contact_pair const& pair) {
    QEL_TRACE_ITEMS(nblend_module_header, level, title, shown(bl_debug_blend_int, pair.entering, 1),
                    shown(bl_debug_blend_int, pair.leaving, 1));
  }

  FACE* face_;
  BODY* body_;
  contact_pair given_;
  entering_and_leaving<support_entity*> supports_;
  // A reference, so the request must outlive this object.
  proto_face_request const& request_;
};

}  // namespace

discard_result process_proto_blend_face(FACE* face, contact_pair const& given, cap_rf const& context,
                                        proto_face_request const& request) {
  proto_blend_face_rf processor(face, given, context, request);
  processor.debug_flow_1();
  return processor.process();
}

// Looks for the one stretch of the support beyond which the spring is out, going round its
// contacts once. It succeeds only if there is exactly one; otherwise from and to keep their
// values.
bool estimate_remote_region(support_entity const* support, blend_int*& from, blend_int*& to) {
  blend_int* const first = support ? support->first_int(support->reversed) : nullptr;
  if (!first) return false;
  bool const backward = support->reversed;
  auto const beyond = [](blend_int const* contact) { return global_passage(contact, leaving_side).ahead; };

  // A stretch that runs through the seam starts before it.
  blend_int* origin = first;
  while (beyond(origin) == bl_cont_out) {
    blend_int* before = origin->prev_int(backward);
    // Also stops on coming back to the first contact, or the walk would never end where the spring
    // is out all round.
    if (!before || *before == *first || in_or_on(beyond(before))) break;
    origin = before;
  }

  // Take contacts p, q, r in a ring, out beyond p and r and in beyond q. From p the count would be
  // two, as r opens a second stretch. The walk back makes r the origin, so r opens, p changes
  // nothing, q closes, and the count is one.
  int stretches = 0;
  blend_int* opening = nullptr;
  blend_int* closing = nullptr;
  blend_int* contact = origin;
  do {
    bool const open = opening && !closing;
    if (!open && beyond(contact) == bl_cont_out) {
      ++stretches;
      opening = contact;
      closing = nullptr;
    } else if (open && in_or_on(beyond(contact))) {
      closing = contact;
    }
    contact = contact->next_int(backward);
  } while (contact && *contact != *origin);

  if (stretches != 1) return false;
  from = opening;
  // Null if the list ends before the spring comes in again.
  to = closing;
  return true;
}

bool mark_remote_coedges(blend_int* from, blend_int* to, FACE* face, bool forward) {
  if (!corner_in(face, from).in || !corner_in(face, to).in) return false;
  for (blend_int* contact : {from, to}) {
    // Looked up anew for each contact, since the split at the first may have changed the coedges
    // at the second.
    contact_corner const corner = corner_in(face, contact);
    // A contact with an arriving coedge but none leaving lies within that coedge. Without the
    // split the mark would spread past it.
    if (corner.in && !corner.out) cap_split_coedge(corner.in, contact->point());
  }

  for (COEDGE const* coedge : ring_from(corner_in(face, from).ahead(forward ? leaving_side : entering_side), forward)) {
    ATT_BL_SEG* segment = find_seg_attrib(coedge);
    // Coedges passed before this point keep their mark even though the result is false.
    if (!segment) return false;
    segment->remote = true;
    if (*segment->contact(forward ? at_end : at_start) == *to) return true;
  }
  return false;
}

}  // namespace qel
