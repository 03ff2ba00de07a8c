#include "blnd/blend_util_error/blend_errors.hpp"

#include <utility>

#include "kernel/model/entity.hpp"

namespace qel {

namespace {

ENTITY* unless_just_made(ENTITY const* entity) {
  return entity && entity->bulletin_type() != CREATE_BULLETIN ? const_cast<ENTITY*>(entity) : nullptr;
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

}  // namespace qel
