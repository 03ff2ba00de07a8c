/*
 * Blends only the seeds of a pattern when the marks on its copies are alike enough to be repeated.
 * `pre_blend_pattern` takes a hold on the patterns, tests whether the requests can repeat, and
 * only then undoes the patterns and cuts `ents` down; a false answer leaves `ents` untouched.
 * After the seeds are blended, `post_blend_pattern` needs the same two lists to apply the patterns
 * again. `cleanup_blend_pattern` ends the hold on either path, and `suspended_patterns` calls it
 * on destruction.
 */
#include "blnd/blend_util_pattern/patterned_blending.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "kernel/model/pattern.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

bool same_length(double first, double second) { return std::abs(first - second) < QELresabs; }

// An entity without a blend passes too; `group_by_blend` then puts it in the group for unmarked
// ones.
bool can_be_repeated(ATTRIB_BLEND const* blend) {
  return !blend || is_ATTRIB_CONST_ROUND(blend) || is_ATTRIB_CONST_CHAMFER(blend) || is_ATTRIB_VAR_BLEND(blend) ||
         is_ATTRIB_VBLEND(blend);
}

// The setback difference is compared only if both ends have it set, so a leftover value in an
// unset one cannot split a group.
bool same_end(ffblend_end const& first, ffblend_end const& second) {
  return same_length(first.setback, second.setback) && first.setback_diff_set == second.setback_diff_set &&
         (!first.setback_diff_set || same_length(first.setback_diff, second.setback_diff)) &&
         std::abs(first.stop_angle - second.stop_angle) < QELresnor;
}

// Blends count as equal if they have one size. But a copy that stops elsewhere than its seed must keep its own stop.
bool can_share_seed(ATTRIB_BLEND const& first, ATTRIB_BLEND const& second) {
  // Has to come first: the casts of `second` below rely on equal blends being of one class.
  if (!(first == second)) return false;
  if (auto const* blend = entity_cast<ATTRIB_FFBLEND>(&first)) {
    auto const& other = static_cast<ATTRIB_FFBLEND const&>(second);
    return blend->bl_how() == other.bl_how() && same_end(blend->end_data(at_start), other.end_data(at_start)) &&
           same_end(blend->end_data(at_end), other.end_data(at_end));
  }
  auto const* blend = entity_cast<ATTRIB_VBLEND>(&first);
  if (!blend) return true;
  auto const& other = static_cast<ATTRIB_VBLEND const&>(second);
  return blend->bl_v_prop() == other.bl_v_prop() && blend->continuity() == other.continuity() &&
         std::abs(blend->bulge() - other.bulge()) < QELresnor;
}

// One list for each distinct request, and one for the entities without any.
std::vector<ENTITY_LIST> group_by_blend(ENTITY_LIST const& entities) {
  std::vector<ENTITY_LIST> groups;
  for (ENTITY* entity : entities) {
    ATTRIB_BLEND const* const blend = find<ATTRIB_BLEND>(entity);
    // The first member stands for its whole group. Two nulls match, but a null never matches a
    // blend: marks A, A, none, B give three groups.
    auto const group = std::ranges::find_if(groups, [&](ENTITY_LIST const& members) {
      ATTRIB_BLEND const* const prototype = find<ATTRIB_BLEND>(members.first());
      return blend && prototype ? can_share_seed(*blend, *prototype) : blend == prototype;
    });
    (group == groups.end() ? groups.emplace_back() : *group).add(entity);
  }
  return groups;
}

// Whether all attributes round the pattern can follow it, apart from the blends that are about to be built.
bool attributes_follow(pattern_holder const* holder, ENTITY_LIST const& blended) {
  ENTITY_LIST reached = holder->get_list();
  // `copy_scan` adds to the list being walked, so the loop goes on to whatever the holder's
  // entities lead to.
  for (ENTITY const* entity : reached) {
    bool const being_built = is_ATTRIB_BLEND(entity) && blended.contains(entity->owner());
    if (is_ATTRIB(entity) && !being_built && !entity->pattern_compatible()) return false;
    entity->copy_scan(reached, is_FACE(entity) || is_LOOP(entity) ? SCAN_PATTERN_DOWN : SCAN_PATTERN);
  }
  return true;
}

}  // namespace

bool pre_blend_pattern(BODY* body, ENTITY_LIST& ents, VOID_LIST& patterns, std::vector<ENTITY_LIST>& seed_lists) {
  body->find_pattern_seeds(patterns, seed_lists);
  // Done before any return, so that the `remove` in `cleanup_blend_pattern` is matched on the
  // refusing paths as well.
  for (int i = 0; i < patterns.count(); ++i) static_cast<pattern*>(patterns[i])->add();

  ENTITY_LIST holders;
  for (ENTITY const* entity : ents) {
    if ((!is_EDGE(entity) && !is_VERTEX(entity)) || !can_be_repeated(find<ATTRIB_BLEND>(entity))) return false;
    holders.add(entity->get_pattern_holder());
  }
  if (holders.empty()) return false;

  std::vector<ENTITY_LIST> const groups = group_by_blend(ents);
  std::vector<pattern_holder*> const involved = holders.array<pattern_holder>();
  if (std::ranges::any_of(involved, [&](pattern_holder const* holder) { return holder->compare_lists(groups) < 0; }))
    return false;
  // Unlike the refusals above, this one also strips the body of its pattern, since an attribute on
  // it could not be repeated.
  if (!std::ranges::all_of(involved, [&](pattern_holder const* holder) { return attributes_follow(holder, ents); })) {
    body->remove_pattern();
    return false;
  }

  std::vector<ENTITY*> seeds = ents.array();
  // Membership has to be asked before `undo_patterns` takes the patterns off the body.
  std::erase_if(seeds, is_pattern_member);
  // Edges go before vertices, each kind in its old order: v1, e1, e2 becomes e1, e2, v1.
  std::ranges::stable_partition(seeds, [](ENTITY const* entity) { return is_EDGE(entity); });
  body->undo_patterns();
  ents = ENTITY_LIST(seeds);
  return true;
}

outcome post_blend_pattern(BODY* body, VOID_LIST const& patterns, std::vector<ENTITY_LIST> const& seed_lists) {
  return process_pat_holder_attribs_on_body(body, patterns, seed_lists);
}

suspended_patterns::~suspended_patterns() { cleanup_blend_pattern(patterns, seeds); }

// Run it once for each `pre_blend_pattern`, as every run takes one hold off each listed pattern.
void cleanup_blend_pattern(VOID_LIST& patterns, std::vector<ENTITY_LIST>& seed_lists) {
  patterns.init();
  while (void* entry = patterns.next()) static_cast<pattern*>(entry)->remove();
  seed_lists.clear();
}

}  // namespace qel
