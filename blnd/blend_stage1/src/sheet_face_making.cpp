// Building, recording and mitring the faces of a face-face blend; and what happens when it has none.
#include "blnd/blend_attrib/ends_in_loops.hpp"
#include "blnd/blend_attrib/support_chain.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1/open_ends.hpp"
#include "blnd/blend_stage1/smooth_biblends.hpp"
#include "blnd/blend_stage1/src/face_face_run.hpp"
#include "blnd/blend_stage1/stage_one_hooks.hpp"
#include "blnd/blend_stage1_graph/graph_attributes.hpp"
#include "blnd/blend_stage1_proto/segment_sheet_face.hpp"
#include "blnd/blend_stage1_proto/sheet_joining.hpp"
#include "blnd/blend_stage1_proto/sheet_primitives.hpp"
#include "blnd/blend_stage1_protoend_mitring/fuzzy_mitre.hpp"
#include "blnd/blend_stage1_protoend_mitring/mitring_by_capping.hpp"
#include "blnd/blend_stage1_protoend_mitring/standard_mitre.hpp"
#include "blnd/blend_util_anno/blend_annotations.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/blend_technology.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/save_restore.hpp"

namespace qel {

namespace {

// Declares the face to be this blend, for later re-blending. Until stage three its supports are in another body.
void leave_description(ATTRIB_FFBLEND* blend, FACE* face) {
  // The work is done on a copy, so the blend's own attribute is left as it is. The copy goes to
  // the sheet face last, once its faces, convexity, plane and status are set.
  ATTRIB_FFBLEND* description = blend->copy();
  description->set_no_out_of_body_ptrs(false);
  description->set_left_face(blend->left_face());
  description->set_right_face(blend->right_face());
  for (blend_side const side : {left_side, right_side}) {
    // Both sides get a support attribute made for their own face, and the index tells the two
    // apart.
    auto* support = new ATTRIB_BLEND_SUPPORT(blend->side_face(side), description, index_of(side));
    support->set_no_out_of_body_ptrs(false);
  }
  description->set_cvxty(blend->cvxty());
  description->set_def_plane(blend->def_plane());
  description->set_blend_status(bl_stat_agree);
  description->move(face);
}

void tag_face(FACE* face, ATTRIB_FFBLEND* blend) {
  if (annotations.on()) new BLEND_ANNO_EDGE(blend->owner(), face);
  // A variable-radius blend gets no description, even with the option on.
  if (add_bl_atts_opt.on() && !is_ATTRIB_VAR_BLEND(blend)) leave_description(blend, face);
}

}  // namespace

// Builds the sheet segment by segment in chain order, which record_faces relies on when it takes
// the first and last face. A segment may yield no face and then adds nothing, so the result can be
// empty.
std::vector<FACE*> face_face_run::build_faces() {
  ENTITY_LIST faces;
  std::vector<ffsegment*> const segments = chain_.segments();
  for (std::size_t i = 0; i < segments.size(); ++i) {
    ffsegment* segment = segments[i];
    // An open end concerns one segment: with three segments, i = 0 gets start_.open, i = 2 gets
    // end_.open and the middle one gets false for both, while a lone segment gets both flags. The
    // mitred flags go to all of them alike.
    ENTITY_LIST const made = build_sheet_face_from_ffsegment(
        segment, sheet_, nullptr, nullptr, convexity_, start_.open && i == 0, end_.open && i + 1 == segments.size(),
        start_.mitred, end_.mitred, data_.del_list);
    QEL_TRACE_ITEMS(blndtop_module_header, 40, "\n\nsegment after call (", i, ") to build_sheet:", [&](FILE* file) {
      made.empty() ? debug_item(file, " none") : segment->debug(file);
    });
    for (FACE* face : made.array<FACE>()) tag_face(face, segment->ffbl_attrib);
    faces.add(made);
  }
  QEL_TRACE(blndtop_module_header, 10, "\n\tnew faces made: %s", faces.empty() ? "none" : "");
  for (ENTITY const* face : faces) QEL_TRACE_ITEMS(blndtop_module_header, 10, faces.count() > 1 ? "\n\t\t" : "", face);
  return faces.array<FACE>();
}

// Settles how one end joins the next blend. It has to run before mitre_ends, which reads the
// simple_bi_blend flag set here. The section can be null, and the end is then not a simple
// bi-blend.
void face_face_run::finish_end(chain_end& end) {
  segend* section = segment_at(end)->section(end.is_start ? at_start : at_end).get();
  if (end.alternative) {
    auto const atts = opt_ref<ENTITY_LIST>::from_pointer(blnd_process_graphs.on() ? nullptr : &data_.att_list);
    do_alternative_processing(att_, atts, section, end.is_start);
  }
  // On a closed chain the two ends are one joint, so the test is made at the start and the flag of
  // the end stays false.
  end.simple_bi_blend = (end.is_start || !closed()) && section && end.n_smooth > 0 &&
                        check_simple_bi_blend(end.vertex(), end.edge(), section, all_);
  if (!end.simple_bi_blend || !end.bi_blend || !end.vertex_blend) return;

  // The next blend starts from this very section, so no face is needed between the two.
  QEL_TRACE_ITEMS(blndtop_module_header, 10, "\nsimple_bi_blend found (", all_.lookup(end.vertex_blend),
                  ") and removed - att was ", end.vertex_blend);
  // The graph's list has to let go of the attribute before lose() disposes of it. The member is
  // nulled in the same step, so that the end keeps no dangling pointer.
  graph_set_.remove_imp_att(end.vertex_blend);
  std::exchange(end.vertex_blend, nullptr)->lose();
}

// Two or more faces on a chain with different edges at its ends are shared out: of four, the first
// goes to start_.edge_blend and the fourth to end_.edge_blend, where these exist. Otherwise att_
// takes the whole list, even an empty one.
void face_face_run::record_faces(std::vector<FACE*> faces) {
  if (start_.edge() == end_.edge() || faces.size() < 2) return att_->set_sheet_face_list(std::move(faces));
  if (start_.edge_blend) start_.edge_blend->set_sheet_face(faces.front());
  if (end_.edge_blend) end_.edge_blend->set_sheet_face(faces.back());
}

// Mitres the end, unless it finds that only capping can.
bool face_face_run::mitre_asks_for_capping(chain_end const& end, bool fuzzy) const {
  if (!end.mitred && !fuzzy) return false;
  bool unhandled = false;
  // Errors are trapped so that a refusal, which capping may still cure, can be told from other
  // failures.
  outcome const result = trap_errors([&] {
    if (end.mitred) {
      form_standard_mitre(end.vertex(), data_.del_list, unhandled);
    } else {
      form_fuzzy_biblend_mitre(end.vertex(), data_.del_list);
    }
  });
  // The outcome of a fuzzy end is dropped here: an error in it neither stops the blend nor leads
  // to capping.
  if (fuzzy) return false;
  bool const declined =
      unhandled || (!mitres_say_when_only_capping_will_do() && result.error_number() == BL_MITRE_AWRY);
  // attempt_cap_mitre gets one attribute, that of the first segment, for both ends, so capping is
  // asked for when the chain has a single segment. On a longer chain an error goes to
  // check_outcome instead.
  if (declined && chain_.first == chain_.last()) return true;
  check_outcome(result);
  return false;
}

void face_face_run::mitre_ends() {
  auto const is_fuzzy = [&](chain_end const& end) {
    return end.simple_bi_blend && coedge_start_fuzzy_biblend(end.coedge) && biblend_end_needs_mitring(end.coedge, att_);
  };
  // Both ends are judged before either is mitred, so the second answer cannot depend on what the
  // first mitre does to the sheet.
  bool const fuzzy_start = is_fuzzy(start_);
  bool const fuzzy_end = is_fuzzy(end_);
  bool const cap_start = mitre_asks_for_capping(start_, fuzzy_start);
  bool const cap_end = mitre_asks_for_capping(end_, fuzzy_end);
  if (!cap_start && !cap_end) return;

  bool mitred = false;
  // One call caps whichever ends asked for it, which is why both had their own mitre tried first.
  // An error and a plain false both end as BL_MITRE_AWRY.
  outcome const result = bulletin_block([&] {
    mitred = attempt_cap_mitre(chain_.first->ffbl_attrib, start_.coedge, end_.coedge, cap_start, cap_end,
                               data_.del_list, nullptr);
  });
  if (!result.ok() || !mitred) bl_sys_error(BL_MITRE_AWRY);
}

void face_face_run::make_faces() {
  std::vector<FACE*> faces = build_faces();
  for (chain_end* end : ends()) finish_end(*end);
  record_faces(std::move(faces));
  if (edge_ && uses_proto_faces()) {
    // unsuspend_bl_atts reads the first sheet face of the blend, so the faces must have been
    // recorded by now.
    for (blend_end const which_end : {at_start, at_end}) unsuspend_bl_atts(coedge_leaving(edge_, which_end), all_);
  }
  // When the graph is followed, its mitres are all made afterwards.
  if (edge_ && !blnd_process_graphs.on()) mitre_ends();
  QEL_TRACE_ITEMS(
      blndtop_module_header, 30, "\n\n!!!! Sheet after calls to build_sheet:\n\n",
      [&](FILE* file) { debug_entity(sheet_, file); }, "\n!!!!\n\n");
}

// Puts the blend off where its neighbours may yet give it ends to start from.
bool face_face_run::should_give_up() {
  // With a single attribute in hand there is no neighbour to wait for.
  if (data_.num_atts == 1) return true;
  if (narrow_supports_end_the_attempt() && att_->error_mess() == BL_NARROW_SUPPORT) return true;
  if (!others_follow() || open_at_both_ends()) return false;
  // Asking has a side effect from here on: att_ changes its place in the list, and the new
  // position feeds the count of repeats.
  int const position = move_bl_attrib_to_list_end(att_, graph_set_, faces_changed_);
  // One free end and a mate at either end are enough to give up, for example start_.open with
  // end_.mate set.
  bool const has_free_end = start_.mitred || start_.open || end_.mitred || end_.open;
  return data_.too_many_repeats(att_, position) || (has_free_end && (start_.mate || end_.mate));
}

// Whether the patch at one end leaves just nothing of the edge, so that it comes to lie on the face beyond the other.
bool face_face_run::ends_in_patch() const {
  // Exactly one end must be open: the closed one brings the patch, and the edge runs out at the
  // open one.
  if (!patches_meet_where_the_edge_needs_no_face() || !geom_ || start_.open == end_.open) return false;
  chain_end const &closed = start_.open ? end_ : start_, &open = start_.open ? start_ : end_;
  // The patch must have a curve across it but no sheet coedge yet, and a vertex blend marked as a
  // bi-blend does not count as a patch.
  if (!closed.mate || closed.mate->cross_sh_coed || !closed.mate->cross_curve || !closed.vertex_blend ||
      closed.bi_blend)
    return false;
  FACE const* const beyond = face_at_end(closed.coedge);
  if (!beyond || open.vertex() != closed.coedge->end()) return false;
  surface const& wall = beyond->geometry()->equation();
  curve const& across = *closed.mate->cross_curve;
  // The line across a chamfer runs on, and rounding tips it off the wall far out.
  QELinterval const range = across.param_range().finite()
                                ? across.param_range()
                                : QELinterval(across.param(closed.mate->left_pos(&closed == &start_)),
                                              across.param(closed.mate->right_pos(&closed == &start_)));
  // Three points stand for the whole line: over a range of 0 to 4, those at 0, 2 and 4 must lie on
  // the wall within tolerance.
  return std::ranges::all_of(std::array{0.0, 0.5, 1.0}, [&](double share) {
    return wall.test_point_tol(across.eval_position(range.interpolate(share)));
  });
}

// The same where another blend goes on beyond that end, as round the foot that an edge runs into. The patch then meets
// that.
bool face_face_run::lies_between_patch_and_next() const {
  if (!patches_meet_where_the_edge_needs_no_face() || !geom_ || start_.open || end_.open) return false;
  // A patch at the start is preferred, and otherwise the end is tried. The opposite end must then
  // have a sheet coedge, whose edge is compared with the curve across the patch.
  bool const starts_at_patch = start_.vertex_blend && !start_.bi_blend;
  chain_end const &patch = starts_at_patch ? start_ : end_, &next = starts_at_patch ? end_ : start_;
  if (!patch.vertex_blend || patch.bi_blend || !patch.mate || patch.mate->cross_sh_coed || !patch.mate->cross_curve ||
      !next.mate || !next.mate->cross_sh_coed)
    return false;
  EDGE const* const cross = next.mate->cross_sh_coed->edge();
  return std::ranges::all_of(std::array{cross->start_pos(), cross->mid_pos(), cross->end_pos()},
                             [&](QELposition const& point) { return patch.mate->cross_curve->test_point_tol(point); });
}

// Decides what an empty chain means: `handled` when no face is needed, otherwise given_up or an
// error code.
int face_face_run::fail() {
  QEL_TRACE(blndtop_module_header, 10, "%s\nempty segment chain made", geom_ ? "" : "\nfailed to make blend geometry");

  // Where the neighbours already meet, the blend has shrunk to nothing between them.
  COEDGE* before = start_.mate && !start_.open ? start_.mate->cross_sh_coed : nullptr;
  COEDGE* after = end_.mate && !end_.open ? end_.mate->cross_sh_coed : nullptr;
  if (before && after && coinc(before, after)) {
    // Coedges that are partners already share an edge, so there is nothing left to join.
    if (after != before->partner()) join_sheet_faces_w_coeds(before, after, data_.del_list);
    att_->set_accept_zero_face_attr(true);
  }
  if (ends_in_patch() || lies_between_patch_and_next()) att_->set_accept_zero_face_attr(true);
  if (att_->accept_zero_face_attr()) return handled;

  // should_give_up reads the old error and may move att_ in its list, so it has to run before the
  // error is overwritten below. A narrow-support error is returned whatever it answers.
  bool const give_up = should_give_up();
  if (att_->error_mess() == BL_NARROW_SUPPORT) return BL_NARROW_SUPPORT;
  att_->set_error_mess(geom_ ? BL_UNFIN_SHEET : BL_BLEND_TOO_BIG);
  return give_up ? given_up : att_->error_mess();
}

}  // namespace qel
