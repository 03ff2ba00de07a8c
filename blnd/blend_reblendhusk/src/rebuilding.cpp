/*
 * Remakes the geometry of the declared blend faces of a body, one connected group at a time. The
 * declarations are first brought up to date, then sorted into chains, and spline supports are
 * extended before any group is rebuilt. Each group succeeds or is rolled back as a whole, so one
 * failure does not cost the others their result. The declarations and computed data last until all
 * groups are done, and are then removed.
 */
#include "blnd/blend_reblendhusk/rebuilding.hpp"

#include "blnd/blend_reblendhusk/src/blend_chains.hpp"
#include "blnd/blend_reblendhusk/src/blend_face_queries.hpp"
#include "blnd/blend_reblendhusk/src/cross_coedges.hpp"
#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/healing/healed_geometry.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

// A Boolean may have divided a blend and its supports since it was declared.
void find_pieces_beside(ENTITY_LIST const& atts) {
  for (ATTRIB_BLEND* att : atts.array<ATTRIB_BLEND>()) {
    att->set_no_out_of_body_ptrs(false);
    att->normalise_supports();
  }
}

// Springs and spines run out a little beyond a support.
void extend_spline_supports(ENTITY_LIST const& atts) {
  ENTITY_LIST supports;
  for (ATTRIB_BLEND const* att : atts.array<ATTRIB_BLEND>()) {
    for (ENTITY* support : att->supports()) {
      // Supports that are blends themselves are left out. The rest are gathered first, so that one
      // shared by several rounds is extended once.
      if (is_FACE(support) && !is_bl_face(support)) supports.add(support);
    }
  }
  for (FACE* support : supports.array<FACE>()) {
    if (!is_SPLINE(support->geometry())) continue;
    extend_all_curves(support);
    extend_surface(support);
  }
}

// The face with its chain, and all the rounds that it leads to.
ENTITY_LIST connected_rounds(ENTITY* face, blend_chains const& chains) {
  ENTITY_LIST group{face};
  // The face must be among the chained faces, since the index found for it is used without a test.
  group.add(chains.sequences[chains.sequence_of[chains.faces.lookup(face)]]);
  // The list grows while it is walked, so the neighbours of an added round are followed in turn.
  // It ends because a face already in the group is not added again.
  for (ENTITY const* member : group) {
    for (COEDGE const* coedge : coedges_of(member)) {
      if (FACE* const across = face_across(coedge); is_bl_face(across)) group.add(across);
    }
  }
  return group;
}

std::vector<int> sequences_of(ENTITY_LIST const& group, blend_chains const& chains) {
  std::vector<int> found;
  for (ENTITY const* face : group) {
    int const index = chains.faces.lookup(face);
    // A round reached through a neighbour may belong to no chain. It gets -1, which keeps this
    // vector in step with the group.
    found.push_back(index < 0 ? -1 : chains.sequence_of[index]);
  }
  return found;
}

int rebuild_group(ENTITY_LIST const& group, blend_chains const& chains, double tol) {
  outcome const result = bulletin_block([&] {
    int const corrected = remake_blend_group_geom(group, sequences_of(group, chains), tol);
    // All or nothing: if 3 faces of 4 are corrected, the block fails, the 3 are undone and the
    // group counts as 0.
    return outcome(corrected == group.count() ? 0 : API_FAILED);
  });
  if (!result.ok()) REBLEND_TRACE(20, "\ngroup rolled back: ", result.message(), "\n");
  return result.ok() ? group.count() : 0;
}

}  // namespace

int remake_blend_geom(BODY* body, double tol) {
  REBLEND_TRACE(20, "\n\nremake_blend_geom called tol ", tol, " body is ", body);
  ENTITY_LIST atts;
  if (get_explicit_blend_faces(body, atts) == 0) return 0;
  find_pieces_beside(atts);
  // Needs the supports as find_pieces_beside left them, so it must not move above that call.
  blend_chains const chains = find_blend_face_sequences(atts, tol);
  extend_spline_supports(atts);

  int remade = 0;
  ENTITY_LIST grouped;
  for (ENTITY* face : chains.faces) {
    // An earlier group has already taken this face in, whether or not its rebuilding succeeded.
    if (grouped.contains(face)) continue;
    ENTITY_LIST const group = connected_rounds(face, chains);
    grouped.add(group);
    remade += rebuild_group(group, chains, tol);
  }

  // Must wait for the last group, as does the removal of the declarations below.
  forget_computed(chains.faces);
  for (ENTITY const* face : chains.faces) {
    for (EDGE const* edge : edges_of(face)) remove_xpos_info(edge);
  }
  for (ENTITY* att : atts) att->lose();
  // Counted again here, as the message speaks of the blend faces that remain.
  int const remaining = chains.faces.iteration_count();
  orvo_printf("\n\t%d of remaining %d blend face%s remade\n", remade, remaining, remaining == 1 ? "" : "s");
  return remade;
}

}  // namespace qel
