/*
 * Raises blending failures whose named entities will still exist once the failed work is rolled
 * back. bl_sys_error drops entities that are too new before it raises, while blame_request traps
 * the outcome of a whole operation, lets a failure that already names a survivor through, and
 * otherwise raises the same error number with a requested entity in first place. The information
 * object keeps its two slots in step with the list held by its base class.
 */
#include "blnd/blend_util_error/blend_errors.hpp"

#include <algorithm>
#include <utility>

#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

ENTITY* unless_just_made(ENTITY const* entity) {
  return entity && entity->bulletin_type() != CREATE_BULLETIN ? const_cast<ENTITY*>(entity) : nullptr;
}

bool survives_roll_back(ENTITY const* entity) {
  if (!entity || entity->bulletin_type() == CREATE_BULLETIN) return false;
  // A lost entity still counts if its backup copy is not lost, since roll-back restores that
  // state.
  return !entity->is_lost() || (entity->backup_copy() && !entity->backup_copy()->is_lost());
}

// Information of another kind is a text.
bool names_survivor(outcome const& result) {
  // Only the first entity decides. A surviving second one alone does not count, but blame_request
  // carries it over.
  if (blend_error_info const* const known = blend_error_of(result)) return survives_roll_back(known->entity0());
  auto const* const named = dynamic_cast<entity_error_info const*>(result.get_error_info());
  return named ? std::ranges::any_of(named->entities(), survives_roll_back) : result.get_error_info() != nullptr;
}

// What is left of an entity that the operation has lost may no longer have a place.
ENTITY* nearest_survivor(ENTITY_LIST const& request, QELposition const* where) {
  ENTITY* best = nullptr;
  double least = d3_large_value;
  for (ENTITY* entity : request) {
    if (!survives_roll_back(entity)) continue;
    double gap = d3_large_value;
    if (auto const* edge = entity_cast<EDGE>(entity); where && edge && !edge->is_lost() && edge->geometry())
      gap = closest_point_on_edge(edge, *where).distance;
    // The first survivor is taken even without a measurable distance, and ties keep the earlier
    // one. Gaps of large, 5, 2, 2 pick the third; with no position, the first survivor wins.
    if (!best || gap < least) best = entity;
    least = std::min(least, gap);
  }
  return best;
}

}  // namespace

blend_error_info::blend_error_info(ENTITY* entity0, ENTITY* entity1, opt_ref<QELposition const> position)
    : entity_error_info(0, QEL_OUTCOME_FATAL, entity0, entity1),
      entity0_(entity0),
      entity1_(entity1),
      position_(position.value_or(QELposition())),
      has_position_(position.has_value()) {}

int blend_error_info::id() {
  static int const number = assign_error_type_no();
  return number;
}

void blend_error_info::replace(ENTITY*& slot, ENTITY* entity) {
  ENTITY const* const old = std::exchange(slot, entity);
  // The slot is already overwritten here, so an entity that both slots named stays listed for the
  // other slot.
  if (old != entity0_ && old != entity1_) remove_entity(old);
  add_entity(entity);
}

void blend_error_info::forget(ENTITY const* entity) {
  if (entity0_ == entity) entity0_ = nullptr;
  if (entity1_ == entity) entity1_ = nullptr;
  entity_error_info::forget(entity);
}

blend_error_info* blend_error_of(outcome const& result) {
  error_info* const info = result.get_error_info();
  return info && info->type() == blend_error_info::id() ? static_cast<blend_error_info*>(info) : nullptr;
}

void bl_sys_error(int code, ENTITY const* entity0, ENTITY const* entity1, opt_ref<QELposition const> position) {
  sys_error(code, new blend_error_info(unless_just_made(entity0), unless_just_made(entity1), position));
}

void blame_request(ENTITY_LIST const& request, std::function<void()> const& operation) {
  outcome const result = trap_errors(operation);
  if (result.ok()) return;
  // Raises the trapped failure again, so what follows runs only when it names no survivor.
  if (names_survivor(result)) check_outcome(result);
  blend_error_info const* const known = blend_error_of(result);
  QELposition const* const where = known && known->has_position() ? &known->position() : nullptr;
  ENTITY* const culprit = nearest_survivor(request, where);
  sys_error(result.error_number(),
            new blend_error_info(culprit, known && survives_roll_back(known->entity1()) ? known->entity1() : nullptr,
                                 where ? opt_ref<QELposition const>(*where) : NULL_REF));
}

}  // namespace qel
