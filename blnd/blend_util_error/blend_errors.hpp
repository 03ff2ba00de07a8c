// Raising a blending failure together with the entities and the position at fault.
#pragma once

#include <functional>

#include "blnd/blend_util_error/blend_messages.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/model/entity_error_info.hpp"

namespace qel {

class ENTITY_LIST;

class blend_error_info : public entity_error_info {
 public:
  explicit blend_error_info(ENTITY* entity0 = nullptr, ENTITY* entity1 = nullptr,
                            opt_ref<QELposition const> position = NULL_REF);

  static int id();
  int type() const override { return id(); }

  // Null when none is named, or when it has since been freed.
  ENTITY* entity0() const { return entity0_; }
  ENTITY* entity1() const { return entity1_; }
  void set_entity0(ENTITY* entity) { replace(entity0_, entity); }
  void set_entity1(ENTITY* entity) { replace(entity1_, entity); }

  bool has_position() const { return has_position_; }
  QELposition const& position() const { return position_; }

 protected:
  void forget(ENTITY const* entity) override;

 private:
  void replace(ENTITY*& slot, ENTITY* entity);

  ENTITY* entity0_;
  ENTITY* entity1_;
  QELposition position_;
  bool has_position_;
};

// The outcome's information if blending raised it, else null.
blend_error_info* blend_error_of(outcome const& result);

// An entity made inside the open bulletin board is not named, as the failure is about to undo it.
[[noreturn]] void bl_sys_error(int code, ENTITY const* entity0 = nullptr, ENTITY const* entity1 = nullptr,
                               opt_ref<QELposition const> position = NULL_REF);

// Runs an operation that is to blend some entities, within its own bulletin board. A failure that names nothing that
// will be there after the roll-back then names the one of them that is nearest to where it happened.
void blame_request(ENTITY_LIST const& request, std::function<void()> const& operation);

[[noreturn]] inline void tvx_sys_error(int code) { sys_error(code); }

}  // namespace qel
