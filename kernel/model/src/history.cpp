// One would copy the body before an operation, and go back to the copy if that fails. But callers hold pointers to the
// entities themselves, and most operations change little of a large body. So the log keeps the earlier state of just
// those entities that change, and what is lost can come back at its own address.
#include "kernel/model/src/history.hpp"

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>
#include <memory>
#include <ranges>

#include "kernel/model/attrib.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/entity_error_info.hpp"
#include "kernel/model/src/face_summaries.hpp"
#include "kernel/model/src/lost_entities.hpp"

namespace qel {

namespace {

constexpr int no_bulletin = -1;
constexpr std::size_t long_log = 1024;  // A shorter one and its entities are mostly in the processor's cache.

// What else is asked of the entities of a whole board: most of them have long been out of the cache by then.
enum class loss : std::uint8_t { none, of_attrib, of_other };

loss loss_of(ENTITY const* entity) { return is_a<ATTRIB>(entity) ? loss::of_attrib : loss::of_other; }

struct bulletin_marks {
  loss lost : 2;
  bool cache_only : 1;  // nothing but derived values were stored
  bool has_past : 1;
  bool lost_outside : 1;  // while no board was open
};

// What only few bulletins have: nearly all entities of a large operation are new.
struct bulletin_past {
  int bulletin;
  int outer;  // the entity's bulletin in an outer board
  ENTITY* backup;
};

// Grows in blocks. A request may need millions of bulletins, and copying them would take as long as making them, and
// half as much memory again. Each is kept small, since a large operation has more of them than the cache can hold.
class bulletin_list {
 public:
  std::size_t size() const { return size_; }
  // Null once the bulletin is void.
  ENTITY*& entity(std::size_t index) const { return blocks_[index / block_length]->entities[index % block_length]; }
  bulletin_marks& marks(std::size_t index) const { return blocks_[index / block_length]->marks[index % block_length]; }

  void make_room() {
    if (size_ == blocks_.size() * block_length) add_block();
  }
  // There must be room.
  void push_back(ENTITY* next, bulletin_marks marks) {
    blocks_[size_ / block_length]->entities[size_ % block_length] = next;
    blocks_[size_ / block_length]->marks[size_ % block_length] = marks;
    ++size_;
  }
  void shorten(std::size_t size) { size_ = size; }

  template <class Visit>
  void for_each(Visit const& visit, std::size_t first = 0) const {
    for (std::size_t from = first; from < size_;) {
      std::size_t const in_block = from % block_length, count = std::min(block_length - in_block, size_ - from);
      block& in = *blocks_[from / block_length];
      for (std::size_t i = in_block; i < in_block + count; ++i) visit(in.entities[i], in.marks[i]);
      from += count;
    }
  }

  template <class Visit>
  void for_each_backwards(Visit const& visit, std::size_t first, std::size_t end) const {
    while (end > first) {
      std::size_t const block_start = (end - 1) / block_length * block_length, from = std::max(first, block_start);
      block& in = *blocks_[block_start / block_length];
      for (std::size_t i = end - block_start; i-- > from - block_start;) visit(in.entities[i], in.marks[i]);
      end = from;
    }
  }

 private:
  static constexpr std::size_t block_length = 256;
  struct block {
    std::array<ENTITY*, block_length> entities;
    std::array<bulletin_marks, block_length> marks;
  };

  [[gnu::noinline]] void add_block() { blocks_.push_back(std::make_unique_for_overwrite<block>()); }

  std::vector<std::unique_ptr<block>> blocks_;
  std::size_t size_ = 0;
};

struct board_mark {
  int first_bulletin;
  bool spoilt = false;
};

enum class activity { modelling, backing_up, undoing, freeing };

// Never destroyed, so that static destructors may still lose entities.
template <class T>
union lasting {
  constexpr lasting() : value() {}
  ~lasting() {}
  T value;
};

constinit lasting<bulletin_list> lasting_bulletins;
constinit lasting<std::vector<bulletin_past>> lasting_pasts;
constinit lasting<std::vector<board_mark>> lasting_boards;
constinit bulletin_list& bulletins = lasting_bulletins.value;
constinit std::vector<bulletin_past>& pasts = lasting_pasts.value;  // in the order of their bulletins
constinit std::vector<board_mark>& boards = lasting_boards.value;

activity current_activity = activity::modelling;
ENTITY const* twin_source = nullptr;
std::uint64_t stamp_counter = 0;
std::uint64_t operation_counter = 0;
long live_count = 0;
void (*entity_freed_hook)(ENTITY const*) = nullptr;

// While modelling, an entity's bulletin belongs to the innermost board from here on.
int first_of_board = std::numeric_limits<int>::max();

void find_first_of_board() {
  bool const records = current_activity == activity::modelling && !boards.empty();
  first_of_board = records ? boards.back().first_bulletin : std::numeric_limits<int>::max();
}

void close_innermost_board() {
  boards.pop_back();
  find_first_of_board();
}

class activity_scope {
 public:
  explicit activity_scope(activity wanted) : outer_(std::exchange(current_activity, wanted)) { find_first_of_board(); }
  ~activity_scope() {
    current_activity = outer_;
    twin_source = nullptr;
    find_first_of_board();
  }

 private:
  activity outer_;
};

int bulletin_count() { return static_cast<int>(bulletins.size()); }

std::vector<bulletin_past>::iterator first_past_from(int bulletin) {
  return std::ranges::lower_bound(pasts, bulletin, {}, &bulletin_past::bulletin);
}

bulletin_past* past_of(int bulletin) {
  return bulletins.marks(bulletin).has_past ? &*first_past_from(bulletin) : nullptr;
}

int outer_bulletin(int bulletin) {
  bulletin_past const* const past = past_of(bulletin);
  return past ? past->outer : no_bulletin;
}

// Visits all bulletins, the latest first, since most of its entities may still be in the cache. In a long log the
// others are not, so those that will be needed are fetched.
template <class Test, class Visit>
void visit_with_entities(Test const& needs_entity, Visit const& visit) {
  constexpr std::size_t fetched_together = 16;
  constexpr std::uintptr_t cache_line = 64;
  std::size_t end = bulletins.size();
  if (end < long_log) return bulletins.for_each_backwards(visit, 0, end);
  auto const fetch = [&](ENTITY* entity, bulletin_marks marks) {
    if (!needs_entity(entity, marks)) return;
    auto const address = reinterpret_cast<std::uintptr_t>(entity);
    __builtin_prefetch(reinterpret_cast<void const*>(address));
    __builtin_prefetch(reinterpret_cast<void const*>(address + cache_line));
  };
  while (end > 0) {
    std::size_t const first = (end - 1) / fetched_together * fetched_together;
    if (first > 0) bulletins.for_each_backwards(fetch, first - fetched_together, first);
    bulletins.for_each_backwards(visit, first, end);
    end = first;
  }
}

}  // namespace

bool history::makes_twin_of(ENTITY const& source) { return &source == twin_source; }

bool history::frozen() { return current_activity != activity::modelling; }

std::uint64_t history::operation_number() { return operation_counter; }

int history::bulletin_in_board(ENTITY const& entity) {
  return !boards.empty() && entity.bulletin_ >= boards.back().first_bulletin ? entity.bulletin_ : no_bulletin;
}

void history::record_creation(ENTITY& entity) {
  if (!boards.empty() && !frozen()) {
    bulletins.make_room();
    entity.bulletin_ = bulletin_count();
    entity.changed_ = true;
    bulletins.push_back(&entity, {});
  }
  entity.stamp_ = ++stamp_counter;
  ++live_count;
}

// Nearly all changes are to entities that the board knows to have changed already.
void ENTITY::backup() const {
  if (bulletin_ < first_of_board || !changed_ || summary_ >= 0) return history::record_change(*this, false);
  stamp_ = ++stamp_counter;
}

void history::record_change(ENTITY const& entity, bool cache_only) {
  face_summaries::forget(entity);
  if (entity.is_record_ || frozen()) return;
  if (int const index = bulletin_in_board(entity); index != no_bulletin) {
    bulletin_marks& marks = bulletins.marks(index);
    marks.cache_only = marks.cache_only && cache_only;
    entity.changed_ = !marks.cache_only;
  } else if (!boards.empty()) {
    record_first_change(entity, cache_only);
  }
  if (!cache_only) entity.stamp_ = ++stamp_counter;
}

void history::record_first_change(ENTITY const& entity, bool cache_only) {
  bulletins.make_room();
  pasts.push_back({bulletin_count(), entity.bulletin_, nullptr});
  activity_scope const copying(activity::backing_up);
  twin_source = &entity;
  try {
    pasts.back().backup = entity.make_copy();
  } catch (...) {
    pasts.pop_back();
    throw;
  }
  entity.bulletin_ = bulletin_count();
  bulletin_marks marks{};
  marks.lost = entity.lost_ ? loss_of(&entity) : loss::none;
  marks.cache_only = cache_only;
  marks.has_past = true;
  bulletins.push_back(const_cast<ENTITY*>(&entity), marks);
  entity.changed_ = !cache_only;
}

void history::set_bulletin(ENTITY& entity, int index) {
  entity.bulletin_ = index;
  entity.changed_ = index != no_bulletin && !bulletins.marks(index).cache_only;
}

void history::record_loss(ENTITY& entity) {
  entity.backup();
  if (boards.empty()) {
    // Final, but the caller may still be looking at it: it goes when the next board closes.
    bulletins.make_room();
    entity.bulletin_ = bulletin_count();
    bulletins.push_back(&entity, {});
    bulletins.marks(entity.bulletin_).lost_outside = true;
  }
  bulletins.marks(entity.bulletin_).lost = loss_of(&entity);
  entity.lost_ = true;
  --live_count;
}

void history::record_destruction(ENTITY& entity) {
  face_summaries::forget(entity);
  if (entity.is_record_ || current_activity == activity::undoing) return;
  entity_error_info::forget_everywhere(&entity);
  if (entity.lost_) return;
  // Its constructor threw, or it was a local variable.
  --live_count;
  for (int index = entity.bulletin_; index != no_bulletin; index = outer_bulletin(index)) {
    bulletins.entity(index) = nullptr;
  }
}

BULLETIN_TYPE history::bulletin_type(ENTITY const& entity) {
  int const index = bulletin_in_board(entity);
  if (index == no_bulletin || bulletins.marks(index).cache_only) return NO_BULLETIN;
  if (entity.lost_) return DELETE_BULLETIN;
  return bulletins.marks(index).has_past ? CHANGE_BULLETIN : CREATE_BULLETIN;
}

ENTITY* history::backup_copy(ENTITY const& entity) {
  bulletin_past const* const past = bulletin_type(entity) == NO_BULLETIN ? nullptr : past_of(entity.bulletin_);
  return past ? past->backup : nullptr;
}

void history::undo(int index) {
  ENTITY* const entity = bulletins.entity(index);
  if (!entity) return;
  bulletin_past const* const past = past_of(index);
  if (!past) {
    // Of those that failed tries within have made, the entity itself has long been out of the cache.
    if (bulletins.marks(index).lost != loss::none) return;
    entity->roll_notify(CREATE_BULLETIN, nullptr);
    bulletins.marks(index).lost = loss_of(entity);
    entity->lost_ = true;
    entity->stamp_ = ++stamp_counter;
    --live_count;
    return;
  }
  ENTITY* const backup = past->backup;
  bool const cache_only = bulletins.marks(index).cache_only;
  if (!cache_only && !backup->lost_) {
    entity->roll_notify(entity->lost_ ? DELETE_BULLETIN : CHANGE_BULLETIN, backup);
  }
  if (entity->lost_ && !backup->lost_) ++live_count;
  std::uint64_t const stamp = cache_only ? entity->stamp_ : ++stamp_counter;
  twin_source = backup;
  entity->restore_from(*backup);
  entity->stamp_ = stamp;
  set_bulletin(*entity, past->outer);
  bulletins.entity(index) = nullptr;
}

// An outer board that had no bulletins of its own yet can have them as they are.
void history::keep_board() {
  auto const outer = boards.rbegin() + 1;
  if (outer != boards.rend() && outer->first_bulletin == boards.back().first_bulletin) return close_innermost_board();
  fold_into_outer_board();
}

// Hands the bulletins of the innermost board to the next one out, which needs none for an entity that it has already.
// A bulletin that moves up to close a gap must tell its entity, so a long board keeps its gaps if they are few.
void history::fold_into_outer_board() {
  int const first = boards.back().first_bulletin;
  close_innermost_board();
  if (boards.empty()) return free_lost_entities();

  activity_scope const freeing(activity::freeing);
  int const outer_first = boards.back().first_bulletin, count = bulletin_count() - first;
  bool const is_long = count >= static_cast<int>(long_log);
  auto past = first_past_from(first), kept_past = past;
  int index = first, kept = first;
  auto const hand_over = [&](ENTITY*& entity, bulletin_marks& marks) {
    int const outer = marks.has_past ? past->outer : no_bulletin;
    if (entity && outer < outer_first) {
      int const place = is_long ? index : kept;
      if (marks.has_past) *kept_past++ = {place, outer, (past++)->backup};
      if (place != index) move_up(entity, marks, place);
      ++kept;
    } else {
      if (entity) {
        bulletin_marks& outer_marks = bulletins.marks(outer);
        outer_marks.cache_only = outer_marks.cache_only && marks.cache_only;
        if (marks.lost != loss::none) outer_marks.lost = marks.lost;
        set_bulletin(*entity, outer);
      }
      if (marks.has_past) delete (past++)->backup;
      entity = nullptr;
      marks = {};
    }
    ++index;
  };
  bulletins.for_each(hand_over, first);
  pasts.erase(kept_past, pasts.end());
  if (!is_long) return bulletins.shorten(kept);

  constexpr int many_gaps = 4;
  if (index - kept > count / many_gaps) close_gaps(first);
}

template <class Marks>
void history::move_up(ENTITY* entity, Marks marks, int to) {
  entity->bulletin_ = to;
  bulletins.entity(to) = entity;
  bulletins.marks(to) = marks;
}

void history::close_gaps(int first) {
  auto past = first_past_from(first);
  int kept = first;
  bulletins.for_each(
      [&](ENTITY* entity, bulletin_marks marks) {
        if (!entity) return;
        if (marks.has_past) (past++)->bulletin = kept;
        move_up(entity, marks, kept++);
      },
      first);
  bulletins.shorten(kept);
}

// Backups and attributes go first, since their destructors may look at what they were attached to.
void history::free_lost_entities() {
  activity_scope const freeing(activity::freeing);
  for (bulletin_past const& past : pasts | std::views::reverse) {
    delete past.backup;
    if (past.outer == no_bulletin) continue;
    // Another bulletin of the entity sees to it.
    ENTITY*& entity = bulletins.entity(past.bulletin);
    if (entity && bulletins.marks(past.bulletin).lost == loss::none) entity->bulletin_ = no_bulletin;
    entity = nullptr;
  }
  pasts.clear();

  auto const is_live = [](ENTITY* entity, bulletin_marks marks) { return entity && marks.lost == loss::none; };
  auto const is_lost_attrib = [](ENTITY* entity, bulletin_marks marks) {
    return entity && marks.lost == loss::of_attrib;
  };
  auto const is_left = [](ENTITY* entity, bulletin_marks) { return entity != nullptr; };

  visit_with_entities(is_live, [&](ENTITY*& entity, bulletin_marks marks) {
    if (is_live(entity, marks)) std::exchange(entity, nullptr)->bulletin_ = no_bulletin;
  });
  auto const end = [](ENTITY* entity, bulletin_marks marks) {
    bool const was_there_before = marks.has_past || marks.lost_outside;
    if (was_there_before && lost_entities::are_remembered(*entity)) return lost_entities::bury(entity);
    delete entity;
  };
  visit_with_entities(is_lost_attrib, [&](ENTITY*& entity, bulletin_marks marks) {
    if (is_lost_attrib(entity, marks)) end(std::exchange(entity, nullptr), marks);
  });
  visit_with_entities(is_left, [&](ENTITY* entity, bulletin_marks marks) {
    if (!entity) return;
    if (entity_freed_hook) entity_freed_hook(entity);
    end(entity, marks);
  });
  bulletins.shorten(0);
  ++operation_counter;
}

bulletin_board::bulletin_board() {
  boards.push_back({bulletin_count()});
  find_first_of_board();
}

void bulletin_board::keep() {
  if (!open_) return;
  if (boards.back().spoilt) {
    roll_back();
    throw std::bad_alloc();
  }
  open_ = false;
  history::keep_board();
}

bulletin_board::~bulletin_board() { roll_back(); }

void bulletin_board::roll_back() {
  if (!std::exchange(open_, false)) return;
  {
    activity_scope const undoing(activity::undoing);
    for (int index = bulletin_count() - 1; index >= boards.back().first_bulletin; --index) history::undo(index);
  }
  history::fold_into_outer_board();
}

void set_entity_freed_hook(void (*hook)(ENTITY const*)) { entity_freed_hook = hook; }

std::uint64_t operation_under_way() { return operation_counter; }

int open_board_count() { return static_cast<int>(boards.size()); }

std::vector<ENTITY*> entities_changed_in_board() {
  std::vector<ENTITY*> changed;
  if (boards.empty()) return changed;
  auto const add = [&](ENTITY* entity, bulletin_marks marks) {
    if (marks.lost == loss::none && entity && !marks.cache_only) changed.push_back(entity);
  };
  bulletins.for_each(add, boards.back().first_bulletin);
  return changed;
}

std::vector<ENTITY const*> entities_lost_in_board() {
  std::vector<ENTITY const*> lost;
  if (boards.empty()) return lost;
  for (bulletin_past const& past : std::ranges::subrange(first_past_from(boards.back().first_bulletin), pasts.end())) {
    bool const gone = bulletins.entity(past.bulletin) && bulletins.marks(past.bulletin).lost != loss::none;
    if (gone && !past.backup->is_lost()) lost.push_back(past.backup);
  }
  return lost;
}

void spoil_open_board() noexcept {
  if (!boards.empty()) boards.back().spoilt = true;
}

bool rolling_back() { return current_activity == activity::undoing; }

long live_entity_count() { return live_count; }

std::uint64_t ENTITY::latest_stamp() { return stamp_counter; }

}  // namespace qel
