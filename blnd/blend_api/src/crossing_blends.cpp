/*
 * Makes blends that cannot all be made in one body by making some of them in copies and bringing
 * the results together with booleans. Convex blends take material away, so their bodies are
 * intersected, while concave ones add some and are united. Where the two kinds mix, or where the
 * body must be reshaped before it can be blended, only the difference between a copy before and
 * after its blend is carried over to the body. Blend marks decide what gets made where, so each
 * copy is stripped of those that are not its own before the blends are made.
 */
#include "blnd/blend_api/src/crossing_blends.hpp"

#include <algorithm>
#include <optional>

#include "blnd/blend_api/src/filled_holes.hpp"
#include "blnd/blend_api/src/turn_scopes.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_fix/fix_driver.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/fine_resolution.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/base/messages/intersect.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/blend_surfaces/solved_slices.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/boolean/known_meetings.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

// An empty list takes the marks off all edges and vertices, which is how an unmarked copy is made.
void keep_marks_of(ENTITY_LIST const& blended, BODY const* body) {
  for (EDGE const* edge : edges_of(body)) {
    if (!blended.contains(edge)) lose_attribs<ATTRIB_BLEND>(edge);
  }
  for (VERTEX const* vertex : vertices_of(body)) {
    if (!blended.contains(vertex)) lose_attribs<ATTRIB_BLEND>(vertex);
  }
}

BODY* copy_without_marks(BODY const* body) {
  BODY* const copy = copy_body_from_body(body);
  keep_marks_of({}, copy);
  return copy;
}

ENTITY_LIST marked_edges_of(BODY const* body) {
  ENTITY_LIST marked;
  for (EDGE* edge : edges_of(body)) {
    if (find<ATTRIB_BLEND>(edge)) marked.add(edge);
  }
  return marked;
}

namespace {

// What is told apart at a finer resolution may still be one point at the caller's.
void join_ends_of_short_edges(BODY* body) {
  ENTITY_LIST edges, vertices;
  detect_short_edges(body, edges, QELresabs);
  replace_edge_with_tvertex(edges, vertices);
  for (VERTEX* vertex : vertices.array<VERTEX>()) {
    // A vertex whose tolerance is within the resolution needs none, so it becomes a plain one
    // again.
    if (calculate_vertex_tolerance(vertex) <= QELresabs) replace_tvertex_with_vertex(static_cast<TVERTEX*>(vertex));
  }
}

// Where one ball has just passed the far edge of its face, its blend may end beside that of another, and hardly farther
// from it than the resolution, or nearer.
void combine(BODY* tool, BODY* body, bool convex) {
  constexpr double coarser = 4.0;
  // Chamfers that all but coincide take millions. Those that can be told apart hardly ever take a twentieth of this.
  constexpr long most_slices = 100000;
  slice_limit const limit(most_slices);
  std::optional<copies_run_together> patched;
  if (crowded_patches_apart::any()) patched.emplace();
  auto const run = [&] { check_outcome(convex ? api_intersect(tool, body) : api_unite(tool, body)); };
  outcome const made = bulletin_block(run);
  bool const may_be_found = patched && made.error_number() == INTERSECT_NO_CONVERGENCE;
  // Success leaves here too, as does any error that another resolution is not expected to cure.
  // Only inconsistent relations, or a failure to converge while copies run together, lead on to
  // the other tries.
  if (made.error_number() != BOOL_INCONSISTENT_RELATIONS && !may_be_found) return check_outcome(made);
  auto const run_finely = [&] {
    {
      tolerance_scope const fine(QELresabs, fine_resolution);
      run();
    }
    // The finer resolution must have ended by now, for edges are to be judged short by the
    // caller's.
    join_ends_of_short_edges(body);
    reject_faulty_changes(body);
  };
  // A finer try is preferred, since it needs no raised tolerance and no warning. Its result counts
  // only if it also passes the check for faulty changes.
  if (near_misses_are_told_apart() && may_resolve_finer() && bulletin_block(run_finely).ok()) return;
  outcome const made_coarsely = bulletin_block([&] {
    tolerance_scope const loose(QELresabs, coarser * QELresabs);
    run();
  });
  // If the coarse try fails as well, the error of the first one is reported. With a resolution of
  // 1e-6, the coarse one is 4e-6.
  check_outcome(made_coarsely.ok() ? made_coarsely : made);
  make_misfits_tolerant(body);
  sys_warning(BOOL_TOLERANCE_RAISED);
}

}  // namespace

// Makes what `fix` can make in the body, and the rest by calling itself on a copy from before.
// `fix` answers the entities that it has left, and has to leave fewer than it was given, or this
// would not end. With three blends of which one is left each time two cross, the second call makes
// that one and the two bodies are combined.
void fix_crossing_blends(BODY* body, ENTITY_LIST const& entities, bool convex, fix_some const& fix) {
  known_meetings const remembered;
  ENTITY_LIST originals{body}, copies;
  copy_entities(originals, copies);
  // Copied before any blend is made, since the rest must start from the unblended body.
  auto* const untouched = static_cast<BODY*>(copies.first());
  scoped_entity<LOP_PROTECTED_LIST> const pieces(new LOP_PROTECTED_LIST);
  pieces->add_ent(entities);
  ENTITY_LIST left;
  // Copies are found by their place, so both lists must run in step and hold the edges as well as
  // the body.
  for (ENTITY const* entity : fix(body, entities)) left.add(copies[originals.lookup(entity)]);
  holes_left_filled::reject_walls_broken_by(body, convex);
  if (left.empty()) return delete_body(untouched);

  for (ENTITY* entity : pieces->list()) lose_attribs<ATTRIB_BLEND>(entity);
  // The marks of the others stay in the body itself.
  keep_marks_of(left, untouched);
  fix_crossing_blends(untouched, left, convex, fix);
  combine(untouched, body, convex);
  // Nothing is left of the body if the blends together take all of it away.
  if (!body->lump()) bl_sys_error(BL_BLEND_TOO_BIG);
}

namespace {

struct before_and_after {
  BODY *before, *after;
};

// Makes the listed blends in the body, and the others in a copy.
before_and_after fix_others_apart(BODY* body, ENTITY_LIST const& entities, ENTITY_LIST const& others,
                                  fix_all const& fix, fix_all const& fix_others) {
  ENTITY_LIST originals{body}, copies;
  copy_entities(originals, copies);
  // Both are copied before the first blend: `changed` is to get the other blends, and `whole`
  // stays as it is to be compared with.
  BODY *const changed = static_cast<BODY*>(copies.first()), *const whole = copy_without_marks(body);
  ENTITY_LIST moved;
  for (ENTITY const* entity : others) moved.add(copies[originals.lookup(entity)]);
  keep_marks_of(moved, changed);
  for (ENTITY* entity : others) {
    // An entity that is in both lists keeps its mark, as it is blended in the body and in the
    // copy.
    if (!entities.contains(entity)) lose_attribs<ATTRIB_BLEND>(entity);
  }

  fix(body, entities);
  fix_others(changed, moved);
  return {whole, changed};
}

}  // namespace

void fix_and_cut(BODY* body, ENTITY_LIST const& entities, ENTITY_LIST const& others, fix_all const& fix,
                 fix_all const& fix_others) {
  known_meetings const remembered;
  auto const [taken, after] = fix_others_apart(body, entities, others, fix, fix_others);
  // The first body is the tool and the second is changed. If the body has a volume of 100 and the
  // other blends leave 97 of it, `taken` now holds the 3 that they remove, which are then cut from
  // the body with its own blends.
  check_outcome(api_subtract(after, taken));
  if (taken->lump()) check_outcome(api_subtract(taken, body));
  if (!body->lump()) bl_sys_error(BL_BLEND_TOO_BIG);
}

void fix_and_fill(BODY* body, ENTITY_LIST const& entities, ENTITY_LIST const& others, fix_all const& fix,
                  fix_all const& fix_others) {
  known_meetings const remembered;
  auto const [before, added] = fix_others_apart(body, entities, others, fix, fix_others);
  // The other way round than for a cut: what remains is the material that the other blends add. If
  // they add none, the body is left with its own.
  check_outcome(api_subtract(before, added));
  if (added->lump()) check_outcome(api_unite(added, body));
}

namespace {

void fix_and_combine(BODY* body, ENTITY_LIST const& entities, ENTITY_LIST const& others, fix_all const& fix,
                     bool convex) {
  known_meetings const remembered;
  auto const [before, after] = fix_others_apart(body, entities, others, fix, fix);
  // Two blended bodies are combined as a whole here, so the unblended one is not needed.
  delete_body(before);
  combine(after, body, convex);
}

}  // namespace

void fix_and_unite(BODY* body, ENTITY_LIST const& entities, ENTITY_LIST const& others, fix_all const& fix) {
  fix_and_combine(body, entities, others, fix, /*convex=*/false);
}

void fix_and_intersect(BODY* body, ENTITY_LIST const& entities, ENTITY_LIST const& others, fix_all const& fix) {
  fix_and_combine(body, entities, others, fix, /*convex=*/true);
}

EDGE const* lone_straight_edge(ENTITY_LIST const& blended, bool convex) {
  // More than one entity, or one that is no edge, gives null, as does a blend that is not a
  // constant round.
  EDGE const* const edge = blended.iteration_count() == 1 ? entity_cast<EDGE>(blended.first()) : nullptr;
  bool const suits = edge && find<ATTRIB_CONST_ROUND>(edge) && is_linear_edge(edge) &&
                     blend_edge_convexity(edge) == (convex ? convex_edge_class : concave_edge_class);
  return suits ? edge : nullptr;
}

namespace {

// The copy without its blend, and with it.
before_and_after blend_reshaped_copy(BODY* body, ENTITY_LIST const& blended, fix_all const& fix,
                                     std::function<void(BODY* copy)> const& reshape) {
  ENTITY_LIST originals{body}, copies;
  copy_entities(originals, copies);
  auto* const copy = static_cast<BODY*>(copies.first());
  ENTITY_LIST own;
  // Looked up before the reshaping, which may remove some of these edges or put others in their
  // place.
  for (ENTITY const* entity : blended) own.add(copies[originals.lookup(entity)]);
  keep_marks_of(own, copy);
  reshape(copy);
  ENTITY_LIST marked;
  for (ENTITY* entity : own) {
    if (!entity->is_lost()) marked.add(entity);
  }
  // Edges that carry a mark after the reshaping are blended too, even if they were not in the
  // list.
  marked.add(marked_edges_of(copy));
  if (marked.empty()) bl_sys_error(BL_UNFIN_SHEET);

  // Copied after the reshaping but before the blend, so that the difference between the two is the
  // work of the blend alone and the reshaping does not get into the body.
  BODY* const before = copy_without_marks(copy);
  fix(copy, marked);
  // The body gets these blends by a boolean, so its own edges must not be blended again.
  for (ENTITY* entity : blended) lose_attribs<ATTRIB_BLEND>(entity);
  return {before, copy};
}

}  // namespace

void fix_on_reshaped_copy(BODY* body, ENTITY_LIST const& blended, fix_all const& fix,
                          std::function<void(BODY* copy)> const& reshape,
                          std::function<void(BODY* taken)> const& trim) {
  known_meetings const remembered;
  auto const [taken, copy] = blend_reshaped_copy(body, blended, fix, reshape);
  check_outcome(api_subtract(copy, taken));
  // The trimming comes between the two booleans, while the piece is still a body of its own.
  if (trim) trim(taken);
  check_outcome(api_subtract(taken, body));
}

void fill_on_reshaped_copy(BODY* body, ENTITY_LIST const& blended, fix_all const& fix,
                           std::function<void(BODY* copy)> const& reshape,
                           std::function<void(BODY* added)> const& trim) {
  known_meetings const remembered;
  auto const [before, added] = blend_reshaped_copy(body, blended, fix, reshape);
  check_outcome(api_subtract(before, added));
  if (trim) trim(added);
  check_outcome(api_unite(added, body));
}

void change_on_reshaped_copy(BODY* body, ENTITY_LIST const& blended, fix_all const& fix,
                             std::function<void(BODY* copy)> const& reshape,
                             std::function<void(BODY* added)> const& trim) {
  change_part_on_reshaped_copy(body, blended, fix, reshape, trim, [](BODY*) {});
}

void change_part_on_reshaped_copy(BODY* body, ENTITY_LIST const& blended, fix_all const& fix,
                                  std::function<void(BODY* copy)> const& reshape,
                                  std::function<void(BODY* added)> const& trim,
                                  std::function<void(BODY* taken)> const& trim_taken) {
  known_meetings const remembered;
  auto const [before, after] = blend_reshaped_copy(body, blended, fix, reshape);
  // Each difference uses up one body and changes the other, and both are needed, so a second pair
  // is made. If a blend takes 5 away at one place and adds 2 at another, `taken` ends up with the
  // 5 and `after` with the 2.
  ENTITY_LIST both{before, after}, copies;
  copy_entities(both, copies);
  auto* const taken = static_cast<BODY*>(copies[both.lookup(before)]);
  check_outcome(api_subtract(static_cast<BODY*>(copies[both.lookup(after)]), taken));
  check_outcome(api_subtract(before, after));
  auto const use = [&](BODY* change, outcome (*combine)(BODY*, BODY*, OrvoOptions*)) {
    // An empty change is deleted instead of being combined with the body.
    change->lump() ? check_outcome(combine(change, body, nullptr)) : delete_body(change);
  };
  if (taken->lump()) trim_taken(taken);
  use(taken, api_subtract);
  // `trim` is called without a test for an empty function, unlike in the two functions for a
  // single change, so callers must pass one that can be called.
  if (after->lump()) trim(after);
  use(after, api_unite);
}

}  // namespace qel
