// Roll-back. Boards nest to any depth: a failed board undoes only what happened inside it, and what a kept board did is
// still undone if an outer one fails. Entities come back at their own addresses. Those that were lost, or made inside a
// failed board, stay readable (and is_lost()) until the outermost board closes. Changes outside any board are final.
//
// Most code wants bulletin_block() of api_frame.hpp.
#pragma once

#include <cstdint>
#include <vector>

namespace qel {

class ENTITY;

// An open board, rolled back when it goes out of scope unless kept.
class bulletin_board {
 public:
  bulletin_board();
  bulletin_board(bulletin_board const&) = delete;
  bulletin_board& operator=(bulletin_board const&) = delete;
  ~bulletin_board();

  // Either closes the board; later calls do nothing. Keeping a spoilt board undoes it and throws std::bad_alloc.
  void keep();
  void roll_back();

 private:
  bool open_ = true;
};

int open_board_count();
// Changes when the outermost board closes.
std::uint64_t operation_under_way();

// Lets a higher layer drop what it remembers of a lost entity, just before that is freed. The hook must not allocate.
void set_entity_freed_hook(void (*hook)(ENTITY const* entity));

// Whether is_lost() still answers for entities of earlier operations; see entity.hpp. On unless turned off, which frees
// what was kept for it, as a test for leaks wants.
void remember_lost_entities(bool remember);

// The live entities that were made or backed up inside the innermost open board.
std::vector<ENTITY*> entities_changed_in_board();
// Those that were there when it was opened, and have since been lost. They are readable as they were then.
std::vector<ENTITY const*> entities_lost_in_board();

}  // namespace qel
