/*
 * Makes the piece of cap on one face by a depth-first search that lays coedges from the state's
 * position onwards. A blend face is only trimmed, and may first have to be cut anew where the
 * trimming runs into the next blend face; for any other face the boundary is traced in one or both
 * directions, and its sheets are merged and closed. The sheets belong to the search until one is
 * taken, so each early return or exception disposes of them. A null result means that this face
 * gives no piece.
 */
#include "blnd/blend_stage1_protoend_capping/src/internal_sheet_run.hpp"

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/sheet_face_splitting.hpp"
#include "blnd/blend_stage1_proto/sheet_stitching.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_edges.hpp"
#include "blnd/blend_stage1_protoend_capping/src/cap_cleanup.hpp"
#include "blnd/blend_stage1_protoend_capping/src/cap_imprint.hpp"
#include "blnd/blend_stage1_protoend_capping/src/fan_walks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

using namespace cap_walks;
using segment_kinds::segment_of;

namespace {

// An internal search with the int sheets that it makes, which go with it unless they are taken.
class internal_search {
 public:
  internal_search(external_cap_state const* outer, FACE* capped, blend_end end, bool convex, BODY* cap)
      : outer_(outer),
        info_(make_handle<int_cap_info>(outer->info()->blank, outer->info()->open_faces, capped, end == at_start,
                                        convex, outer->info()->region.surroundings(), cap, make_empty_int_sheet(),
                                        outer->info()->face_ints)) {}
  internal_search(internal_search const&) = delete;
  internal_search& operator=(internal_search const&) = delete;
  ~internal_search() {
    clean_up_model([this] {
      for (BODY* sheet : sheets()) {
        if (sheet != taken_) cap_delete_body(sheet);
      }
    });
  }

  int_cap_info& info() const { return *info_; }

  // The state that ends the boundary, or null.
  use_handle<int_state> run(FACE* first_face, bool along_start_edge = false) const {
    // The root takes over the position, the tolerance and the second face from the outer state,
    // and only the first face varies between runs. The outer edge is passed on just for a run that
    // sets out along it.
    auto const root = make_handle<int_state>(outer_->position(), first_face, outer_->face2(), info_.get(),
                                             outer_->get_tolerance(), nullptr);
    if (along_start_edge) root->set_edge(outer_->edge(), outer_->edge_kind());
    dfs_state_ptr const found = perform_depth_first_search(root);
    auto* const last = static_cast<int_state*>(found.get());
    // A search may end in a state that laid no coedge. Callers read the coedge without a check, so
    // that counts as a failure.
    return last && last->coedge() ? last : nullptr;
  }

  std::vector<BODY*> sheets() const {
    std::vector<BODY*> live;
    for (ENTITY* sheet : info_->int_sheets.entries()) {
      // A sheet may have been lost since it was listed. Leaving it out keeps callers and the
      // destructor from touching it.
      if (!sheet->is_lost()) live.push_back(static_cast<BODY*>(sheet));
    }
    return live;
  }

  // Needs at least one live sheet. From here on the caller owns it, and the destructor spares it.
  BODY* take_first_sheet() { return taken_ = sheets().front(); }

 private:
  external_cap_state const* outer_;
  use_handle<int_cap_info> info_;
  BODY* taken_ = nullptr;
};

// The cross coedge at which the trimming has run into the next face of the blend, where that face must make way. A
// finished face has no face behind it any more, and stays.
COEDGE* cross_coedge_to_recut(face_face_int const* crossing, blend_end end) {
  // Equal coedges mean that the line passes through the inside of an edge and not through a
  // vertex.
  if (!crossing || crossing->entering != crossing->leaving) return nullptr;
  COEDGE* const coedge = crossing->entering;
  ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
  // The neighbours must have partners, because remove_face_beyond closes the back face between
  // exactly those two.
  bool const recut = segment_kinds::runs_across(segment) && segment->contact(end)->marked() &&
                     find_seg_attrib(coedge->partner()) && coedge->next()->partner() && coedge->previous()->partner();
  return recut ? coedge : nullptr;
}

// Deletes the face beyond a cross coedge, and closes the back face along it.
void remove_face_beyond(COEDGE* cross) {
  FACE* const beyond = face_across(cross);
  ATTRIB_EXPBLEND const* const marker = find_expblend_attrib(beyond);
  // The blend's own list has to forget the face while it still exists.
  if (marker && marker->imp_blend()) marker->imp_blend()->remove_blend_face(beyond);
  extract_face(beyond);
  delete_face(beyond);

  COEDGE* const before = cross->next()->partner();
  COEDGE* const after = cross->previous()->partner();
  // Both ends of the doomed chain are read before the new coedge goes in between `before` and
  // `after`, since that changes the links they are read from.
  COEDGE* const first_going = before->next();
  COEDGE* const last_going = after->previous();
  (new COEDGE(cross->edge(), !cross->sense(), before, after))->set_loop(after->loop());
  // The loop must not start at a coedge that is about to be deleted.
  after->loop()->set_start(after);
  if (first_going == after) return;
  // The coedges that bordered the deleted face are closed into a ring, so that they can be deleted
  // as a loop of their own. Before that, the two vertices are tied to the cross edge, which stays.
  cap_link(last_going, first_going);
  cap_make_reachable(cross->start(), cross->edge());
  cap_make_reachable(cross->end(), cross->edge());
  delete_loop(new LOOP(first_going));
}

// The two intercepts are read from the segments on either side of the cross vertex first, as the
// removal changes the coedges around it. At the start they run from the previous segment's start
// to the end of the cross segment, at the end from the cross segment's start to the end of the
// next one.
bool recut_blend_face(COEDGE* cross, blend_end end, bool convex) {
  blend_int* const from = segment_of(end == at_start ? cross->previous() : cross)->start();
  blend_int* const to = segment_of(end == at_start ? cross : cross->next())->end();
  remove_face_beyond(cross);
  COEDGE *from_in = nullptr, *from_out = nullptr, *to_in = nullptr, *to_out = nullptr;
  return find_blend_ints_in_face(from, to, cross->face()->shell(), from_in, from_out, to_in, to_out) &&
         split_at_blend_ints_and_delete(from, from_in, from_out, to, to_in, to_out, convex);
}

BODY* trim_blend_face(external_cap_state const* state) {
  // The boundary already has a coedge to start from, so there is nothing to trim, and an empty
  // sheet says so without being a failure.
  if (state->start_coedge()) return make_empty_int_sheet();
  blend_end const end = state->info()->end;
  COEDGE* cross = nullptr;
  {
    // The block ends the first search, and with it the sheets it made, before the blend face is
    // cut anew.
    internal_search search(state, nullptr, end, state->info()->convex, nullptr);
    use_handle<int_state> const last = search.run(state->face1());
    ATT_CAP_INFO const* const record = last ? find_cap_att(last->coedge()) : nullptr;
    if (!record) return nullptr;
    cross = cross_coedge_to_recut(record->ffi(opposite(end)), end);
    if (!cross) return search.take_first_sheet();
  }

  // Read before the recut, which may delete the segment. The second search uses this convexity and
  // not that of the outer state.
  bool const convex = segment_of(cross)->convexity() == bl_convex;
  if (!recut_blend_face(cross, end, convex)) return nullptr;
  init_attrib_efint_list();
  internal_search search(state, nullptr, end, convex, nullptr);
  return search.run(state->face1()) ? search.take_first_sheet() : nullptr;
}

// Builds the boundary one way from the state's position and, unless that comes back to it, then the other way.
bool trace_boundary(internal_search const& search, external_cap_state* state) {
  int_cap_info& info = search.info();
  blend_end const end = info.end;
  use_handle<int_state> last = search.run(state->face1(), true);
  if (!last) return false;
  // The boundary is complete only if it is back at its first point and arrived on the blend or on
  // the cap.
  if (vertex_at(last->coedge(), opposite(end))->position() == state->position() &&
      (last->type() == int_state_on_blend || last->type() == int_state_on_cap))
    return true;

  int const pruned = cap_prune_dangling_cap_coedge(last->coedge(), opposite(end), info.cap_sheet);
  COEDGE const* const start = state->start_coedge();
  FACE* const behind = start ? face_across(along_loop(start->partner(), end == at_end)) : info.open_faces->face(0);
  if (!behind || !behind->geometry()) return false;
  // The second run goes the other way, so the end is switched in the shared info, where the states
  // read it. `end` keeps the first value for the pruning below.
  info.end = opposite(end);
  info.int_sheets.reset(true);
  info.active_faces.reset(true);
  last = search.run(behind);
  if (!last) return false;
  cap_prune_dangling_cap_coedge(last->coedge(), end, info.cap_sheet);
  // A last state without a parent means that the second run made no step. That is accepted only if
  // the first pruning took nothing away.
  return last->parent() || pruned == 0;
}

// Joins the two copies of one prolonged smooth edge. False when there are no more.
bool stitch_smooth_extension(BODY const* sheet, cap_active_state_list const& active_faces) {
  std::vector<COEDGE*> const coedges = coedges_of(sheet);
  for (COEDGE const* outer : coedges) {
    if (!coed_external(outer) || !cap_face_of(outer) || !active_faces.lookup(cap_face_of(outer))) continue;
    COEDGE* const joining = outer->partner();
    FACE const* const own = cap_face_of(joining);
    if (!own || coed_external(joining)) continue;
    auto const twin = std::ranges::find_if(coedges, [&](COEDGE const* other) {
      return other != outer && coed_external(other) && cap_face_of(other) == own &&
             cap_face_of(other->partner()) == cap_face_of(outer);
    });
    if (twin == coedges.end()) continue;

    COEDGE* const staying = (*twin)->partner();
    // Start and end are crossed, because the two coedges run in opposite directions along the same
    // line.
    cap_premerge_update_attributes(joining->end(), joining->edge(), staying->start());
    cap_premerge_update_attributes(joining->start(), joining->edge(), staying->end());
    stitch_bl_coedges(joining, staying);
    return true;
  }
  return false;
}

void merge_int_sheets(internal_search const& search) {
  std::vector<BODY*> const sheets = search.sheets();
  if (sheets.size() < 2) return;
  BODY* const main = sheets.front();
  for (BODY* other : std::span(sheets).subspan(1)) {
    // The attributes are carried over while both bodies are whole. Then the faces move to the
    // shell that stays, and only the emptied body is deleted.
    cap_premerge_update_attributes(other, main);
    dump_tool_faces_to_blank(other, main->lump()->shell());
    delete_body(other);
  }
  for (step_limit limit; stitch_smooth_extension(main, search.info().active_faces);) limit.step();
}

BODY* cut_cap_face(external_cap_state* state) {
  cap_info const& outer = *state->info();
  // The inner end equals the outer one if the state runs forward, and is the opposite one
  // otherwise: an outer start with a state that runs backward gives at_end.
  internal_search search(state, state->face2(), (outer.end == at_start) == state->forward() ? at_start : at_end,
                         outer.convex, state->cap_sheet());
  if (!trace_boundary(search, state)) return nullptr;
  merge_int_sheets(search);

  BODY* const sheet = search.sheets().front();
  // The sheet must be one body by now. If either step fails, the search deletes it on return.
  if (!cap_process_inside_out_features(sheet) || !cap_close_open_face(sheet)) return nullptr;
  cap_complete_capping_faces(sheet, ENTITY_LIST(search.info().active_faces.entries()));
  return search.take_first_sheet();
}

}  // namespace

BODY* make_int_sheet(external_cap_state* state) {
  try {
    return state->info()->open_faces->is_blend_face(state->face2()) ? trim_blend_face(state) : cut_cap_face(state);
  } catch (orvo_exception const& error) {
    // The boundary has run into its own edges, so that this face ends no blend. Another one may.
    if (error.error_number() != BL_BAD_LOOP || !caps_pass_over_faces_with_bad_loops()) throw;
    return nullptr;
  }
}

}  // namespace qel
