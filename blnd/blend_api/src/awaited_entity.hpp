// An edge or vertex whose blend is made after others, with the pieces that these cut it into.
#pragma once

#include "kernel/model/collection.hpp"

namespace qel {

class awaited_entity {
 public:
  explicit awaited_entity(ENTITY* marked) : marked_(marked), pieces_(new LOP_PROTECTED_LIST) {
    pieces_->add_ent(marked);
  }

  ENTITY* marked() const { return marked_; }
  ENTITY_LIST const& pieces() const { return pieces_->list(); }
  // Blends that leave nothing of it would have its own passed over.
  bool is_used_up() const { return pieces().iteration_count() == 0; }

 private:
  ENTITY* marked_;
  scoped_entity<LOP_PROTECTED_LIST> pieces_;
};

}  // namespace qel
