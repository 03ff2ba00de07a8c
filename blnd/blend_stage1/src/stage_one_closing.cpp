// Closing a run of stage one.
#include <map>
#include <ranges>

#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1/src/stage_one_checks.hpp"
#include "blnd/blend_stage1/stage_one_frame.hpp"
#include "blnd/blend_stage1/stage_one_record.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_records.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/procedural_surfaces.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/model/search.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

namespace {

// Gives the first different vertex at the same point, or null if the list has none.
VERTEX* another_at(VERTEX const* vertex, ENTITY_LIST const& vertices) {
  for (ENTITY* entry : vertices) {
    auto* other = static_cast<VERTEX*>(entry);
    if (other != vertex && same_point(other->position(), vertex->position())) return other;
  }
  return nullptr;
}

// Made before faces are deleted, to join afterwards those of their vertices that survive in one place.
class coincident_vertices {
 public:
  // Notes each vertex at the end of a coedge, and marks as repeated one that is met again or that
  // shares its point with an earlier one. It must run while the faces still have their loops.
  explicit coincident_vertices(ENTITY_LIST const& faces) {
    // Sorting by x limits the position test to vertices within QELresabs in x, instead of
    // comparing every pair.
    std::multimap<double, VERTEX const*> by_x;
    auto const has_another_at = [&](VERTEX const* vertex) {
      QELposition const& point = vertex->position();
      return std::any_of(by_x.lower_bound(point.x() - QELresabs), by_x.upper_bound(point.x() + QELresabs),
                         [&](auto const& entry) { return same_point(entry.second->position(), point); });
    };
    for (ENTITY const* face : faces) {
      if (face->is_lost()) continue;
      for (COEDGE const* coedge : coedges_of(face)) {
        VERTEX* vertex = coedge->end();
        if (!vertex) continue;
        bool const known = all_->list().contains(vertex);
        if (known || has_another_at(vertex)) repeated_->add_ent(vertex);
        if (!known) by_x.emplace(vertex->position().x(), vertex);
        all_->add_ent(vertex);
      }
    }
  }

  void join() {
    for (ENTITY* entry : repeated_->list()) {
      auto* going = static_cast<VERTEX*>(entry);
      VERTEX* kept = another_at(going, all_->list());
      if (!kept) return;
      ENTITY_LIST edges;
      cap_all_edges(going, edges);
      // A vertex with a single edge is left alone.
      if (edges.count() == 1) continue;
      // Both ends are tested, because a closed edge can have the same vertex at its start and its
      // end.
      for (EDGE* edge : edges.array<EDGE>()) {
        if (edge->start() == going) edge->set_start(kept);
        if (edge->end() == going) edge->set_end(kept);
      }
      // The kept vertex must be able to reach the edges it has taken over, so one of them is
      // recorded on it before the other vertex is lost.
      if (!edges.empty()) kept->add_edge(static_cast<EDGE*>(edges[edges.count() - 1]));
      going->lose();
    }
  }

 private:
  scoped_entity<LOP_PROTECTED_LIST> all_{new LOP_PROTECTED_LIST};
  scoped_entity<LOP_PROTECTED_LIST> repeated_{new LOP_PROTECTED_LIST};
};

// Answers the coedge of a face bounded by one loop of one edge, recognised by a coedge that is its
// own next. In any other case the answer is null.
COEDGE* only_coedge(FACE const* face) {
  LOOP const* loop = face ? face->loop() : nullptr;
  return loop && !loop->next() && loop->start() && loop->start()->next() == loop->start() ? loop->start() : nullptr;
}

// Two faces that have both shrunk to one edge without extent go together.
bool delete_collapsed_pair(FACE* face, ENTITY_LIST& del_list) {
  COEDGE* coedge = only_coedge(face);
  COEDGE* partner = coedge ? coedge->partner() : nullptr;
  if (!partner || partner == coedge || only_coedge(partner->face()) != partner) return false;
  EDGE* edge = coedge->edge();
  // A closed curve bounds a real area with one edge, so such a face has not collapsed.
  if (edge->geometry() && edge->geometry()->equation().closed()) return false;

  for (FACE* going : {face, partner->face()}) {
    delink_face(going);
    del_list.remove(going);
  }
  // The parts are gathered before any is lost, since they are reached through one another.
  ENTITY_LIST const parts{face, partner->face(), coedge->loop(), partner->loop(), coedge, partner,
                          edge, edge->start(),   edge->end()};
  for (ENTITY* part : parts) part->lose();
  return true;
}

void delete_marked_faces(ENTITY_LIST& del_list) {
  QEL_TRACE(blend1_module_header, 10, "\n\nThese faces are to be deleted");
  for (ENTITY const* face : del_list) QEL_TRACE_ITEMS(blend1_module_header, 10, "\n\t", face);

  // The faces leave their shells first, and the vertices are then noted before the first face is
  // deleted.
  extract_faces(del_list);
  coincident_vertices vertices(del_list);
  for (ENTITY* entry : del_list) {
    FACE* face = entity_cast<FACE>(entry);
    // A collapsed pair takes its partner face with it, so a later entry may already be lost.
    if (!face || face->is_lost()) continue;
    // What capping knew of an open end must outlive the back face.
    for (COEDGE const* coedge : coedges_of(face)) {
      // The record moves from the coedge, which goes with the face, to the edge. An edge with a
      // spring marker doesn't receive it.
      ATT_CAP_INFO* record = find_cap_att(coedge);
      if (record && !find_spring_attrib(coedge->edge())) record->move(coedge->edge());
    }
    if (!delete_collapsed_pair(face, del_list)) kf(face);
  }
  vertices.join();
}

// Answers the cap faces.
ENTITY_LIST finish_sheet_faces(BODY const* sheet, blend1_data const& data) {
  ENTITY_LIST caps;
  for (FACE* face : faces_of(sheet)) {
    if (data.bbf_set) {
      face->set_sides(data.bbf_sides);
      face->set_cont(data.bbf_cont);
    }
    ATTRIB_EXPBLEND* record = find_expblend_attrib(face);
    // Cleared on every face that has a record, even on one without a surface, so it comes before
    // the geometry test.
    if (record) record->set_ffbl_geom(nullptr);
    if (!face->geometry()) continue;
    if (find_cap_att(face)) caps.add(face);
    // Only spline faces are trimmed, and not where the record tells of an end of mixed convexity.
    // The edges are trimmed before the face they bound.
    if (is_SPLINE(face->geometry()) && record && !record->mixed_cvxty_end()) {
      for (EDGE* edge : edges_of(face)) trim_edge_geom(edge);
      trim_face(face);
    }
  }
  return caps;
}

// An empty sheet raises the error found in the record, with the owner of the failed blend if there
// is one. BL_NARROW_SUPPORT passes quietly, so the caller then gets a sheet body without faces.
void reject_empty_sheet(BODY const* sheet, blend1_data const& data) {
  if (sheet->lump() && sheet->lump()->shell() && sheet->lump()->shell()->face()) return;
  ATTRIB_BLEND* failed = nullptr;
  int const code = data.get_error_msg(BL_EMPTY_SHEET, failed);
  // The caller may yet try an entity-entity blend.
  if (code != BL_NARROW_SUPPORT) bl_sys_error(code, failed ? failed->owner() : nullptr);
}

// Refuses only a cap that has its own sum_spl_sur surface. A cap with no surface yet, with the
// same one or with another kind may take the blank face's surface.
bool may_share_surface(FACE const* cap, FACE const* blank_face) {
  return !cap->geometry() || cap->geometry() == blank_face->geometry() ||
         !spl_sur_of<sum_spl_sur>(cap->geometry()->equation());
}

// Trims the extended surface of a face of the blank to that face and its caps together, and gives it to them all.
void trim_with_caps(FACE* blank_face, ENTITY_LIST& caps) {
  std::vector<std::pair<LOOP*, FACE*>> borrowed;
  for (FACE* cap : caps.array<FACE>()) {
    if (cap_face_of(cap) != blank_face || !may_share_surface(cap, blank_face)) continue;
    // With the caps' loops on it for a while, the blank face is trimmed to an extent that covers
    // them too. Trimmed alone, its surface could end short of the caps.
    for (LOOP* loop : loops_of(cap)) {
      extract_loop(loop);
      add_loop(blank_face, loop);
      borrowed.emplace_back(loop, cap);
    }
    // Every cap of this face is settled in one go, so it leaves the list and isn't trimmed for a
    // second time.
    caps.remove(cap);
  }
  trim_face(blank_face);
  // Loops go back in the reverse of the order in which they were borrowed, and each cap then takes
  // the trimmed surface.
  for (auto const& [loop, cap] : borrowed | std::views::reverse) {
    extract_loop(loop);
    add_loop(cap, loop);
    cap->set_geometry(blank_face->geometry());
  }
}

void settle_extended_faces(BODY const* blank, ENTITY_LIST& caps) {
  ENTITY_LIST used;
  for (ENTITY const* cap : caps) {
    FACE* blank_face = cap_face_of(cap);
    if (!blank_face) {
      QEL_TRACE(
          blend1_module_header, 20, "%s",
          find_cap_att(cap) ? "\nCap attribute with NULL blank face\n" : "\nCapping face with no cap attribute\n");
      continue;
    }
    used.add(blank_face);
    if (is_SPLINE(static_cast<FACE const*>(cap)->geometry())) trim_with_caps(blank_face, caps);
  }
  for (FACE* face : faces_with_attribs(blank)) {
    ATT_CAP_EXT* extension = find_cap_ext(face);
    if (!extension) continue;
    // A face that no cap has used gets the surface kept in its extension record back, in place of
    // the extended one. The record is lost in either case.
    if (extension->surf() && !used.contains(face)) {
      SURFACE* replacement = make_surface(*extension->surf());
      // Done while the face still holds its old surface, which the next line replaces.
      replace_attrib(replacement, face->geometry());
      face->set_geometry(replacement);
    }
    extension->lose();
  }
}

// Only the corner capper uses them up, and the end may have been closed in another way.
void lose_extrapolations(EDGE const* blended) {
  for (VERTEX const* end : {blended->start(), blended->end()}) {
    for (EDGE const* wing : edges_around(end)) {
      for (COEDGE const* coedge : coedges_of(wing)) lose_attribs<ATT_CAP_EXTRAPOLATION>(coedge);
    }
  }
}

}  // namespace

// Ends a run begun by initialise_blend_one. Marked faces go first, so that the caps are gathered
// and the test for an empty sheet is made on what remains. The blends are then reset for another
// run, and clearing the record comes last because the earlier steps read it.
BODY* conclude_blend_one(blend1_data& data, BODY* sheet) {
  data.require_initialised();
  delete_marked_faces(data.del_list);
  ENTITY_LIST caps = auto_trim.on() ? finish_sheet_faces(sheet, data) : ENTITY_LIST();
  QEL_TRACE_ITEMS(
      blend1_module_header, 30, "\n!!!! Sheet body made:\n\n", [&](FILE* file) { debug_entity(sheet, file); },
      "\n!!!!\n\n");
  reject_empty_sheet(sheet, data);

  BODY const* blank = nullptr;
  for (ATTRIB_BLEND* att : data.att_list.array<ATTRIB_BLEND>()) {
    if (att->is_lost()) continue;
    auto* vertex_blend = entity_cast<ATTRIB_VBLEND>(att);
    if (vertex_blend && vertex_blend->bi_blend()) vertex_blend->set_bi_blend(bl_v_unset);
    // The first blend still alive leads to the blank body.
    if (!blank) blank = get_owning_body(att->owner());
    att->set_sheet_face(nullptr);
    // Wakes the blends that preprocess_reorder_sequence put to sleep.
    att->lift_suspension();
  }
  if (auto_trim.on()) settle_extended_faces(blank, caps);
  abandon_blend_one(data);
  return sheet;
}

// Clears the state of a run without touching the sheet; conclude_blend_one also ends with it. The
// edges are reached through the graph, so their extrapolation records must go before the graph is
// reset. Edges lost in the meantime are skipped.
void abandon_blend_one(blend1_data& data) {
  blend_graph const* const graph = current_blend_graph();
  for (blend_seq const* seq = graph ? graph->seqs : nullptr; seq; seq = seq->next) {
    for (blend_edge const* each : seq->edges()) {
      if (!each->edge->is_lost()) lose_extrapolations(each->edge);
    }
  }
  if (blend_thread_ctx_ptr) blend_thread_ctx_ptr->blseq.graph.reset();
  bl_edge_clear_cvxty_attribs();
  data.clear();
}

}  // namespace qel
