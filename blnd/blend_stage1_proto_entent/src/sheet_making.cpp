// The road of an entity-entity blend from its supports to its sheet faces.
#include <algorithm>
#include <optional>

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1/stage_one_record.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_proto/sheet_information.hpp"
#include "blnd/blend_stage1_proto_entent/blend_segments.hpp"
#include "blnd/blend_stage1_proto_entent/cap_processing.hpp"
#include "blnd/blend_stage1_proto_entent/follow_on_blends.hpp"
#include "blnd/blend_stage1_proto_entent/periodic_pcurves.hpp"
#include "blnd/blend_stage1_proto_entent/sheet_trimming.hpp"
#include "blnd/blend_stage1_proto_entent/support_ranges.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_records.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_util_anno/blend_annotations.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

// Whether the sheet has changed, since this blend was put off, in the place where it is to start.
bool parent_has_moved(COEDGE const* parent) {
  // A blend without a parent coedge has no starting place that could have moved.
  if (!parent) return false;
  COEDGE const* partner = parent->partner();
  // In an unchanged sheet the coedge after the parent and the one before its partner are two sides
  // of one edge. If they are not, something has been put in or taken out there.
  return !partner || !partner->previous() || parent->next() != partner->previous()->partner();
}

graph_impl_atts* pending_with(ATT_BL_ENT* att) {
  blend_graph const* graph = current_blend_graph();
  return graph ? graph->imp_atts(graph->find_sequence(att)) : nullptr;
}

void drop(ATTRIB_BLEND* att, graph_impl_atts* pending) {
  // The graph entry goes first, while the attribute still exists. Without a graph, pending is null
  // and there is nothing to take out.
  if (pending) pending->remove_imp_att(att);
  att->lose();
}

void annotate(ATT_BL_ENT const* att, FACE* face) {
  if (!annotations.on()) return;
  if (EDGE* edge = entity_cast<EDGE>(att->blended_ent()); edge && annotations_name_the_blended_edge()) {
    new BLEND_ANNO_EDGE(get_original_old_entity_from_splits(edge), face);
    return;
  }
  auto* const annotation = new BLEND_ANNO_ENTITY(face);
  for (ENTITY* support : att->supports()) annotation->add_support(support);
}

// Whether the ball gets stuck while both its contacts are well inside their supports. Nothing can close the blend
// there.
bool stops_in_mid_air(ATT_BL_ENT const& att, blend_end end) {
  // A closed blend has no end to be stuck at.
  if (att.geometry()->period() > 0.0) return false;
  for (support_entity* support = att.support_chain(); support; support = support->next()) {
    blend_int const* const last = support->first_int(end == at_end);
    // One support with no contact, or with a boundary at the end, is enough to answer no; all of
    // them must end inside.
    if (!last || last->boundary()) return false;
    if ((end == at_end ? last->global_before() : last->global_after()) == bl_cont_out) return false;
    // Nor does it matter where the ball has rolled on before that.
    blend_int const* const inner = end == at_end ? last->prev() : last->next();
    // At the far end this asks whether the spring was outside just after the contact before the
    // last, so that it left its support earlier.
    bool const has_left = inner && (end == at_end ? inner->after() : inner->before()) == bl_cont_out;
    if (has_left && balls_may_get_stuck_after_they_have_rolled_on()) return false;
  }
  return true;
}

}  // namespace

std::vector<FACE*> faces_made_by(ATTRIB_BLEND const* att, BODY const* sheet) {
  // The faces are read from the sheet afresh and matched by their attribute, so the answer follows
  // any splitting, capping or trimming done since.
  std::vector<FACE*> faces = faces_of(sheet);
  std::erase_if(faces, [&](FACE const* face) {
    ATTRIB_EXPBLEND const* made = find_expblend_attrib(face);
    return !made || made->imp_blend() != att;
  });
  return faces;
}

ATT_BL_ENT::readiness ATT_BL_ENT::initialize(BODY* sheet, ENTITY_LIST* delete_list) {
  note_attempt();
  if (parent_has_moved(parent())) set_dead();
  if (sheet_faces_made() || dead()) return nothing_to_make;
  // The flag is set before anything is made, so a further call answers nothing_to_make, even after
  // a failure.
  set_sheet_faces_made();
  if (!geometry()) renew_supports();
  store(sheet, delete_list);
  if (establish_parameters()) return ready_to_make;
  set_error_mess(TVX_NO_GEOM);
  return cannot_be_made;
}

// Either makes new faces, by geometry, imprint, segments and topology in that order, or cuts the
// existing sheet back to the mark. Both ways then share the finishing steps.
sheet_faces_result ATT_BL_ENT::make_sheet_faces(blend1_data& data, BODY* sheet) {
  readiness const ready = initialize(sheet, &data.del_list);
  if (ready != ready_to_make) return ready == nothing_to_make ? sheet_faces_handled : sheet_faces_failed;
  auto const fail = [&](int code) {
    set_error_mess(code);
    return sheet_faces_failed;
  };

  bool out_of_reach = false;
  if (!geometry()) {
    try {
      make_blend_geom();
    } catch (orvo_exception const&) {
      // The sheet already made can then be cut back to the marked end.
      if (!has_marked_end()) throw;
      // With a marked end this is no failure yet: the trimming below takes the place of new faces.
      out_of_reach = true;
    }
  }
  graph_impl_atts* const pending = pending_with(this);
  if (out_of_reach) {
    ENTITY_LIST redundant;
    if (bl_trim_marker(sheet, earmark()).trim_and_cap_sheet(redundant)) {
      // Blends whose faces were cut away must not stay waiting in the graph.
      for (ATTRIB_BLEND* att : redundant.array<ATTRIB_BLEND>()) drop(att, pending);
    }
  } else {
    // Making the geometry may also end without an exception and without a result.
    if (!geometry()) return fail(TVX_NO_GEOM);
    imprint_supports();
    if (!earmark() && (stops_in_mid_air(*this, at_start) || stops_in_mid_air(*this, at_end)))
      return fail(TVX_INSUFF_GEOM);
    if (!make_segments()) return fail(TVX_NO_SEGMS);
    // The loop runs over a copy, whose shared pointers keep each segment alive whatever happens to
    // the list. The segments are removed only after all faces are made.
    for (std::shared_ptr<bl_segment> const& segment : std::vector(segments())) segment->make_topology();
    while (!segments().empty()) remove_segment(segments().front().get());
    if (tvx_caps.on()) {
      keep_supports_as_they_are(support_chain());
      process_caps();
    }
  }

  std::vector<FACE*> faces = faces_made_by(this, sheet);
  if (supports_reach_as_far_as_the_springs()) {
    support_entity* const first = support_chain();
    update_support_surface_ranges(first, first ? first->next() : nullptr, faces);
  }
  // After trimming, this blend may own no face at all. It then removes itself, so the method must
  // return at once.
  if (faces.empty() && has_marked_end()) {
    drop(this, pending);
    return sheet_faces_handled;
  }
  for (FACE* face : faces) {
    annotate(this, face);
    tvx_fix_periodic_pcurves(face);
  }
  // The list is moved from here, so faces must not be used afterwards.
  set_sheet_face_list(std::move(faces));
  tvx_create_new_attributes(this);
  process_mitres();
  return sheet_faces_handled;
}

// Capping changes the faces being walked, so passes are repeated over a fresh list until one finds
// no open edge.
void ATT_BL_ENT::process_caps() {
  constexpr int max_open_ends = 10000;
  int n_capped = 0;
  for (bool found = true; found;) {
    found = false;
    for (FACE const* face : faces_made_by(this, sheet_body())) {
      for (LOOP const* loop : loops_of(face)) {
        for (COEDGE* coedge : coedges_of(loop)) {
          // An edge without a curve is an open end. A coedge may have been lost to an earlier cap
          // in the same pass, so that is asked before its edge is touched.
          if (coedge->is_lost() || coedge->edge()->geometry()) continue;
          // The count runs on over all passes, which bounds the outer loop: 10000 ends are taken,
          // and the next one raises the error.
          if (++n_capped > max_open_ends) bl_sys_error(TVX_CAP_COMPLEX, blended_ent());
          COEDGE *first = nullptr, *last = nullptr;
          tvx_process_cap(this, coedge, first, last);
          found = true;
        }
      }
    }
  }
}

bool ATT_BL_ENT::accept_zero_face_attr() const {
  if (sheet_faces_made() && has_marked_end()) return true;
  for (support_entity const* support = support_chain(); support; support = support->next()) {
    // True for a support with exactly one contact. A spring with a first and a last contact has a
    // stretch between them; one with a single contact has none.
    if (support->first_int() && !support->first_int()->next()) return true;
  }
  return false;
}

}  // namespace qel
