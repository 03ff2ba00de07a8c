/*
 * Makes the marked blends of a request, one body at a time. api_fix_blends checks the entity
 * types, divides the list by owning body and hands each part to fix_in_one_body. There the
 * patterns are set aside, the marks are checked and the unmarked entities dropped, before the rest
 * is made in the order that in_fixing_order gives. Failed tries run inside bulletin blocks, which
 * undo them, so that the next way starts from the same body. The copies of a pattern are dealt
 * with last, once their seeds are made.
 */
#include "blnd/blend_api/fix_blends.hpp"

#include <algorithm>
#include <vector>

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_api/src/closed_gaps.hpp"
#include "blnd/blend_api/src/fixing_order.hpp"
#include "blnd/blend_api/src/ways_to_blend.hpp"
#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/named_entities.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "blnd/blend_util_pattern/patterned_blending.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

std::vector<ENTITY_LIST> split_by_body(ENTITY_LIST const& entities) {
  ENTITY_LIST bodies;
  std::vector<ENTITY_LIST> parts;
  for (ENTITY* entity : entities) {
    BODY* const body = get_owning_body(entity);
    // `bodies` and `parts` grow together, so the place of a body in one is the index of its part
    // in the other. For entities of bodies A, B, A the lookups give a negative number twice and
    // then 0, and the third joins the first.
    int const known = bodies.lookup(body);
    if (known < 0) bodies.add(body);
    (known < 0 ? parts.emplace_back() : parts[known]).add(entity);
  }
  return parts;
}

bool is_marked(ENTITY const* entity) { return find<ATTRIB_BLEND>(entity) != nullptr; }

// A vertex blend joins the blends of its edges. The retries would drop one that has none, and make the rest. Where
// there is no rest, an empty sheet tells.
void reject_vertices_without_blends(ENTITY_LIST const& entities) {
  // A marked edge outside this list does not count, since its blend is not made along with the
  // vertex.
  auto const is_blended = [&](EDGE* edge) { return is_marked(edge) && entities.contains(edge); };
  if (std::ranges::none_of(entities, [](ENTITY* entity) { return !is_VERTEX(entity) && is_marked(entity); })) return;
  for (ENTITY* entity : entities) {
    VERTEX const* const vertex = is_marked(entity) ? entity_cast<VERTEX>(entity) : nullptr;
    if (vertex && std::ranges::none_of(edges_around(vertex), is_blended)) bl_sys_error(BL_VTX_EDGE_UNBL, vertex);
  }
}

// The journal sees the list as the patterns leave it.
void fix_in_one_body(ENTITY_LIST work, OrvoOptions* options) {
  BODY* const body = get_owning_body(work.first());
  suspended_patterns aside;
  // True only if pre_blend_pattern has taken the pattern on. The patterns and seeds that it fills
  // in are needed again by post_blend_pattern at the end.
  bool const patterned = body && body->contains_pattern() && !is_BODY(work.first()) &&
                         pre_blend_pattern(body, work, aside.patterns, aside.seeds);

  if (journal_wanted(options)) J_api_fix_blends(work, options);

  // An empty list ends here as well, because none_of holds for it.
  if (std::ranges::none_of(work, is_marked)) sys_error(BL_EMPTY_SEQUENCE);
  reject_incomplete_marks(work);
  reject_vertices_without_blends(work);
  for (ENTITY* entity : work) {
    if (!is_marked(entity)) work.remove(entity);
  }
  // False for patterned bodies, which rules out both the closing of gaps and any reshaping in
  // their first try.
  bool const may_reshape = body && !patterned && walls_may_be_made_whole();
  auto const fix_plainly = [&] { fix_in_any_way(body, in_fixing_order(body, work), may_reshape); };
  // The copies need the faces of their seed, so that these are only reshaped if there is no other way.
  auto const fix_seeds = [&] {
    // The first outcome is kept, because it is the one reported if the reshaping try fails too.
    outcome const made = bulletin_block(fix_plainly);
    if (made.ok()) return;
    bool const may_try = walls_may_be_made_whole() && is_solid_body(body);
    if (!may_try || !bulletin_block([&] { fix_in_any_way(body, in_fixing_order(body, work), true); }).ok())
      check_outcome(made);
  };
  auto const fix = [&] { patterned ? fix_seeds() : fix_plainly(); };
  // The calls go from left to right, so gaps are only looked for where reshaping is allowed. If
  // the try with closed gaps fails, its error is dropped, and the plain way below decides the
  // outcome.
  bool const done = may_reshape && reach_plane_gaps(body, work) &&
                    bulletin_block([&] { blend_with_gaps_closed(body, work, fix); }).ok();
  if (!done) fix();
  if (patterned) check_outcome(post_blend_pattern(body, aside.patterns, aside.seeds));
}

}  // namespace

outcome api_fix_blends(ENTITY_LIST const& entities, OrvoOptions* options) {
  auto const check = [&] {
    for (ENTITY const* entity : entities) check_entity_types(entity, {VERTEX_TYPE, EDGE_TYPE, BODY_TYPE});
  };
  return api_frame("api_fix_blends", options, check, [&] {
    time_val const start = timing_option.on() ? abs_time() : time_val();
    // An empty list has no parts, so the loop below would do nothing and report success. This call
    // raises BL_EMPTY_SEQUENCE instead.
    if (entities.empty()) fix_in_one_body(entities, options);
    bool const any_marked = std::ranges::any_of(entities, is_marked);
    for (ENTITY_LIST const& part : split_by_body(entities)) {
      // With marks on one of two bodies, the other is passed over. With no marks at all, no part
      // is skipped, and the missing blends are reported.
      if (any_marked && std::ranges::none_of(part, is_marked)) continue;
      blame_request(part, [&] { fix_in_one_body(part, options); });
    }
    if (timing_option.on()) {
      orvo_printf("time for api_fix_blends = ");
      (abs_time() - start).debug();
      orvo_printf("\n");
    }
  });
}

}  // namespace qel
