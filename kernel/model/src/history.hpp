// The log behind the bulletin boards.
//
// It is one stack of bulletins, and an open board is a mark in it. An entity has at most one bulletin for each board,
// holding its state from before that board. Closing a board allocates nothing, so running out of memory cannot stop it.
#pragma once

#include "kernel/model/entity.hpp"

namespace qel {

class history {
 public:
  // Whether the entity under construction is a backup, or is being given its backup's state, and so is not new.
  static bool makes_twin_of(ENTITY const& source);
  static bool is_twin(ENTITY const& copy) { return copy.is_record_ || rolling_back(); }
  // While backups are made, restored or freed, the constructors and destructors of their members change nothing.
  static bool frozen();

  static void record_creation(ENTITY& entity);
  static void record_change(ENTITY const& entity, bool cache_only);
  static void record_loss(ENTITY& entity);
  static void record_destruction(ENTITY& entity);

  static BULLETIN_TYPE bulletin_type(ENTITY const& entity);
  static ENTITY* backup_copy(ENTITY const& entity);

  // Rises whenever the outermost board closes. Until then no entity's address is used again.
  static std::uint64_t operation_number();

  static void undo(int index);
  static void keep_board();
  static void fold_into_outer_board();

 private:
  static void record_first_change(ENTITY const& entity, bool cache_only);
  static int bulletin_in_board(ENTITY const& entity);
  static void set_bulletin(ENTITY& entity, int index);
  template <class Marks>
  static void move_up(ENTITY* entity, Marks marks, int to);
  static void close_gaps(int first);
  static void free_lost_entities();
};

}  // namespace qel
