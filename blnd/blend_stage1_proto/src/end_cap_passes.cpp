/*
 * Walks a pair of contacts along a proto face to find where the blend ends on each spring, and
 * cuts the face off between the two ends. At each pair the pass first clears contacts it was told
 * to pass, then tries each side as an end, then calls advance. The ends may turn up at different
 * pairs, so they are gathered in ends_ until both are known. advance also drives the cross curve
 * pass, and pass_progress is its memory: the contacts still to be passed, the sides with an end
 * cap, and where a periodic walk began.
 */
#include "blnd/blend_stage1_proto/src/end_cap_passes.hpp"

#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/end_cap_tidying.hpp"
#include "blnd/blend_stage1_proto/least_length_path.hpp"
#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

class endcap_pass_rf : cap_rf {
 public:
  endcap_pass_rf(cap_rf const& context, contact_pair& pair, contact_pair const& must_pass)
      : cap_rf(context), pair_(pair), progress_{.last_passed = pair.entering, .must_pass = must_pass} {}

  // Returns the ends found, of which one or both may be null. An empty pair at the outset gives an
  // empty result.
  contact_pair execute(SHELL const* shell) {
    if (!pair_.entering || !pair_.leaving) return {};
    // Worked out once, before the walk moves pair_.
    local_blend_ = test_local_blend();
    for (int step = 0; step < max_pass_steps; ++step) {
      QEL_TRACE_ITEMS(nblend_module_header, 30, "\n- - - - Analysing blend_ints:- - - - \n",
                      shown(bl_debug_blend_int, pair_.entering, 1), shown(bl_debug_blend_int, pair_.leaving, 1));
      // Comes before the attempt, so that an awaited contact can itself serve as an end.
      note_passing();
      attempt_endcap(corners_in(shell, pair_));
      if (!advance(pair_, progress_, point_curve, shell, true)) return ends_;
    }
    sys_error(BL_INTERNAL_ERR);
  }

 private:
  // Whether the blend rests on the two faces of its own edge.
  bool test_local_blend() const {
    COEDGE const* coedge = edge ? edge->edge->coedge() : nullptr;
    if (!coedge || !coedge->partner()) return false;
    // The order of the faces does not matter: springs on the partner's face and the coedge's own
    // face are as good as the reverse.
    std::array const own{coedge->face(), coedge->partner()->face()};
    return std::ranges::is_permutation(
        own, std::array{pair_.entering->support()->lateral_face(), pair_.leaving->support()->lateral_face()});
  }

  void note_passing() {
    for (contact_side const side : both_contact_sides) {
      blend_int*& awaited = progress_.must_pass[side];
      if (!awaited || !pair_[side] || *pair_[side] != *awaited) continue;
      // A periodic walk gets a full turn from here, since advance stops on coming back to
      // last_passed.
      progress_.last_passed = pair_.entering;
      awaited = nullptr;
    }
  }

  void attempt_endcap(corner_pair const& corners) {
    if (!corners.entering.in && !corners.leaving.in) {
      QEL_TRACE(nblend_module_header, 30, "\nNeither blend_int found");
      return;
    }
    // Both sides are tried even if the first succeeds, because each attempt may record an end and
    // update progress_.
    bool const by_first = completes_endcap(corners.entering, entering_side);
    bool const by_second = completes_endcap(corners.leaving, leaving_side);
    if (by_first || by_second) make_the_endcap(corners);
  }

  // Tries the contact as the end on its side; true when both ends are then known.
  bool completes_endcap(contact_corner const& corner, contact_side side) {
    if (!corner.contact) return false;
    if (side == entering_side && corner.in && !find_seg_attrib(corner.in)) sys_error(BL_GEOM_TOO_CMPLX);
    if (progress_.must_pass[side]) {
      QEL_TRACE(nblend_module_header, 30, "\nHave not passed must_pass%d", static_cast<int>(side));
      return false;
    }

    bool const had_end = ends_[side] != nullptr;
    // The tests run from the wing through the cap to the interior containments. A side that
    // already has its end can still go through the cap test, but just to look for a disguised cap.
    if (!had_end && at_wing(corner.contact, side)) {
      QEL_TRACE(nblend_module_header, 30, "\nwinged_coed has found end%d", static_cast<int>(side));
    } else if (situation_1(corner, side)) {
      bool const found = !had_end && find_end(corner, side);
      // Set before the disguise is tried, which then has one end less to fill in. If find_end
      // failed, the disguise alone gives the answer.
      if (found) ends_[side] = corner.contact;
      bool const disguised = !local_blend_ && endcap_in_disguise(corner, side);
      if (!found) return disguised;
    } else if (!had_end && corner.in && situation_2(corner.contact, side) &&
               corner.contact->find_sequence(side, sequence, edge, sense_mismatch())) {
      QEL_TRACE(nblend_module_header, 30, "\ninterior containments have given end%d", static_cast<int>(side));
    } else {
      return false;
    }
    ends_[side] = corner.contact;
    progress_.found[side] = true;
    // The face can be cut once the other end is known too, whether from this pair or an earlier
    // one.
    return ends_[opposite(side)] != nullptr;
  }

  // The contact lies on a wing's extension: before its start for the first side, and beyond its end for the second.
  static bool at_wing(blend_int const* contact, contact_side side) {
    double t = 0.0;
    COEDGE const* wing = contact->shadow_capping_coed(NULL_REF, t);
    // For a wing starting at parameter 2, a contact at 1.5 serves the entering side and one at 5
    // the leaving side.
    return wing && (t < wing->start_param()) == (side == entering_side);
  }

  // The spring runs into a cap.
  bool situation_1(contact_corner const& corner, contact_side side) const {
    // A contact without a spring curve passes as soon as it has coedges on both sides. Otherwise
    // there must be a cap ahead of a spring edge, or a side cap ahead of a segment that runs
    // across, with the blend in or on the face at the end chosen by fwd_wrt_edge.
    if (!corner.in || !corner.out) return false;
    if (!has_spring_curve(corner.contact)) return true;
    ATT_BL_SEG const* ahead = find_seg_attrib(corner.ahead(side));
    ATT_BL_SEG const* behind = find_seg_attrib(corner.behind(side));
    if (ahead && ahead->cap() && is_spring_edge(behind)) return true;
    return is_side_cap(ahead) && runs_across(behind) &&
           in_or_on(fwd_wrt_edge ? corner.contact->before() : corner.contact->after());
  }

  // The spring goes on along the boundary, with the blend off the face.
  static bool situation_2(blend_int const* contact, contact_side side) {
    passage const inner = interior_passage(contact, side);
    return inner.behind == bl_cont_in && inner.ahead == bl_cont_out && local_passage(contact, side).ahead == bl_cont_on;
  }

  bool find_end(contact_corner const& corner, contact_side side) const {
    if (COEDGE* coedge = corner.contact->find_sequence(side, sequence, edge, sense_mismatch())) {
      ATT_BL_SEG* behind = segment_of(corner.behind(side));
      // The coedge is kept on the segment behind, at its end for the leaving side and at its start
      // for the entering side. stops_at_cross later reads these two fields.
      side == leaving_side ? behind->set_end_seq_coed(coedge) : behind->set_start_seq_coed(coedge);
      QEL_TRACE(nblend_module_header, 30, "\nfind_sequence has found end%d", static_cast<int>(side));
      return true;
    }
    if (!check_sheet_endcap(corner.ahead(side), side)) return false;
    QEL_TRACE(nblend_module_header, 30, "\ncheck_sheet_endcap has found end%d", static_cast<int>(side));
    return true;
  }

  bool endcap_in_disguise(contact_corner const& corner, contact_side side) {
    // Tried while at least one end is still open. Ends already found are kept, and just the open
    // ones are filled in.
    blend_int* arrival = ends_.entering && ends_.leaving ? nullptr : try_for_endcap(corner.ahead(side), side, sequence);
    if (!arrival) return false;
    if (!ends_[side]) ends_[side] = corner.contact;
    if (!ends_[opposite(side)]) ends_[opposite(side)] = arrival;
    QEL_TRACE(nblend_module_header, 30, "\ntry_for_endcap has found end%d and end%d", static_cast<int>(side),
              static_cast<int>(opposite(side)));
    return true;
  }

  void make_the_endcap(corner_pair corners) const {
    QEL_TRACE_ITEMS(nblend_module_header, 30, "\nDiscovered endcap from\n", shown(bl_debug_blend_int, ends_.leaving, 1),
                    "    to\n", shown(bl_debug_blend_int, ends_.entering, 1));
    // attempt_endcap has made sure that at least one contact has a coedge coming in.
    FACE const* face = (corners.entering.in ? corners.entering.in : corners.leaving.in)->face();
    for (contact_side const side : both_contact_sides) {
      // An end found at an earlier pair is not at the present corner, so its corner is looked up
      // again in the same face.
      if (ends_[side] != corners[side].contact) corners[side] = corner_in(face, ends_[side]);
    }
    if (corners.entering.in == corners.leaving.in) {
      QEL_TRACE(nblend_module_header, 30, "\nAlready a pointy end here");
    } else if (corners.entering.in == corners.leaving.out) {
      QEL_TRACE(nblend_module_header, 30, "\nEndcap already found");
    } else if (corners.entering.in && corners.leaving.in) {
      QEL_TRACE(nblend_module_header, 30, "\nMaking new endcap");
      // The cut runs from the leaving corner to the entering one, as cross curves do.
      disconnect_face_atts(cut_and_discard(corners.leaving, corners.entering, convex));
    } else {
      QEL_TRACE(nblend_module_header, 30, "\nFace already shorter than endcap?");
    }
  }

  contact_pair& pair_;
  pass_progress progress_;
  contact_pair ends_ = {};
  bool local_blend_ = false;
};

bool stops_at_cross(corner_pair const& corners, bool stop_at_cross) {
  if (!corners.entering.in || corners.entering.in != corners.leaving.out) return false;
  ATT_BL_SEG const* segment = segment_of(corners.entering.in);
  // The coedge starts at the leaving contact and ends at the entering one, so each contact is
  // checked against the sequence coedge at its own end.
  return segment->cap() || stop_at_cross || (has_spring_curve(corners.leaving.contact) && segment->start_seq_coed()) ||
         (has_spring_curve(corners.entering.contact) && segment->end_seq_coed());
}

// An oblique end cap stops the walk at whichever of its two contacts comes later.
bool stops_at_end_cap(corner_pair const& corners, contact_side side, pass_progress& progress,
                      bl_point_curve const* spine) {
  blend_int const* contact = corners[side].contact;
  ATT_BL_SEG const* cap = corners[side].out ? find_seg_attrib(corners[side].ahead(side)) : nullptr;
  if (!is_end_cap(cap) || !has_spring_curve(contact)) return false;
  // With no spring on the other side there is no second contact to wait for.
  if (!has_spring_curve(corners[opposite(side)].contact)) return true;

  if (periodic_blend(corners.entering.contact->support())) {
    // On a periodic blend parameters can't tell which contact comes later, so found keeps count of
    // the sides instead. A cap met before the awaited contact is passed does not count.
    if (progress.must_pass[side]) return false;
    progress.found[side] = true;
    return progress.found[opposite(side)];
  }
  blend_int const* far_end = find_matching_blend_int(cap->contact(end_ahead(side)), contact->support(), spine);
  // On a forward support, a contact at 5 whose cap's far end matches 3 is the later one and stops
  // the walk, while 3 against 5 goes on. On a reversed support the answers are swapped.
  return !far_end || (contact->param() > far_end->param()) != corners.leaving.contact->support()->reversed;
}

// Also when both lists have run out.
bool in_step(contact_pair const& pair) {
  return pair.entering && pair.leaving ? std::fabs(pair.entering->param() - pair.leaving->param()) <= QELresabs
                                       : pair.entering == pair.leaving;
}

blend_int* beyond_seam(blend_int const* contact, contact_side side) {
  // Resumes one step past the first contact in the direction of travel: a forward list at 0, 3 and
  // 6 goes on from 6 to 3.
  return contact_ahead(contact->support()->first_int(passes_backward(contact, side)), side);
}

}  // namespace

contact_pair do_one_endcap_pass(BODY* proto_body, contact_pair& pair, cap_rf const& context,
                                contact_pair const& must_pass) {
  QEL_TRACE(nblend_module_header, 20, "\nEntering do_one_endcap_pass\n");
  contact_pair const ends = endcap_pass_rf(context, pair, must_pass).execute(proto_shell(proto_body));
  QEL_TRACE(nblend_module_header, 20, "\nLeaving do_one_endcap_pass\n");
  return ends;
}

bool advance(contact_pair& pair, pass_progress& progress, bl_point_curve const* spine, SHELL const* shell,
             bool stop_at_cross) {
  // Until pair is assigned near the end, a false result leaves it unchanged, so the caller sees
  // where the walk stopped.
  if (!pair.entering || !pair.leaving) return false;
  corner_pair const corners = corners_in(shell, pair);
  if (stops_at_cross(corners, stop_at_cross) || stops_at_end_cap(corners, entering_side, progress, spine) ||
      stops_at_end_cap(corners, leaving_side, progress, spine)) {
    return false;
  }

  contact_pair next = pair_ahead(pair);
  // Without a spine the two lists must advance with equal parameters. If they do not, the contacts
  // are matched once more, and the walk stops if that does not help.
  if (!spine && !in_step(next)) {
    match_blend_ints(pair.entering->support(), pair.leaving->support(), nullptr);
    next = pair_ahead(pair);
    if (!in_step(next)) return false;
  }
  bool const periodic = periodic_blend(pair.entering->support());
  // Both halves start again beyond the seam, even if just the entering list has run out.
  if (!next.entering) {
    if (!periodic) return false;
    next = {beyond_seam(pair.entering, entering_side), beyond_seam(pair.leaving, leaving_side)};
  }

  pair = next;
  // Compared by value, not by address. pair has already moved when this ends the walk.
  if (periodic && pair.entering && progress.last_passed && *pair.entering == *progress.last_passed) return false;
  // May return true with one contact missing, which callers have to test for before they use the
  // pair.
  return (pair.entering && pair.leaving) || !end_caps_need_both_contacts();
}

}  // namespace qel
