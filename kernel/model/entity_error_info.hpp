// Error information that names the entities at fault.
#pragma once

#include <vector>

#include "kernel/base/errors.hpp"

namespace qel {

class ENTITY;

// It never dangles: an entity drops out when it is freed, as one made during the failed operation is.
class entity_error_info : public error_info {
 public:
  explicit entity_error_info(int number = 0, qel_outcome_severity_type severity = QEL_OUTCOME_FATAL,
                             ENTITY* first = nullptr, ENTITY* second = nullptr, ENTITY* third = nullptr);
  entity_error_info(entity_error_info const& source);
  entity_error_info& operator=(entity_error_info const&) = delete;
  ~entity_error_info() override;

  // Null and repeats are ignored.
  void add_entity(ENTITY* entity);
  void remove_entity(ENTITY const* entity);
  std::vector<ENTITY*> const& entities() const { return entities_; }
  virtual int get_entity_id_count() const { return static_cast<int>(entities_.size()); }
  // Null outside the count.
  ENTITY* entity(int index = 0) const;
  int type() const override;

  // Called for every entity as it is freed.
  static void forget_everywhere(ENTITY const* entity);

 protected:
  // A subclass with entity pointers of its own clears them here, and calls this.
  virtual void forget(ENTITY const* entity) { remove_entity(entity); }

 private:
  std::vector<ENTITY*> entities_;
};

}  // namespace qel
