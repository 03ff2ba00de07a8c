// Where entities live. A large operation makes hundreds of them for each edge, and all stay until it ends, so they soon
// fill more than the processor's cache. Those of one size share pages, in the order in which they are made, so that
// neighbours in the model are mostly neighbours in memory, now and in the next operation.
//
// Pages come from slabs, each of which is a single block of the application's memory. Its alignment tells the page of
// an entity, which thus needs no header, and what is known of the pages lies together at the slab's start. A slab goes
// back when its last entity does.
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <new>

#include "kernel/base/freed_memory.hpp"
#include "kernel/model/entity.hpp"

#ifdef __linux__
#include <sys/mman.h>
#endif

#ifdef QEL_REUSE_FREED_MEMORY

namespace qel {

namespace {

constexpr std::size_t page_size = 8192;
constexpr std::size_t slab_size = 2 * 1024 * 1024;  // that of a huge page
constexpr std::align_val_t slab_alignment{slab_size};
constexpr std::size_t grain = sizeof(void*);  // An entity of an odd number of these is aligned to no more.
constexpr std::size_t largest_shared = 1024;
constexpr int most_empty_slabs = 1;
constexpr std::uint16_t first_capacity = 64;  // of slabs, in pages

struct free_room {
  free_room* next;
};

struct page {
  page *next, *previous;  // among those of its kind with room
  free_room* free;        // rooms that were used before
  std::uint16_t kind;     // the size of a room, in grains
  std::uint16_t capacity;
  std::uint16_t used;
  std::uint16_t touched;  // rooms that were ever used
};

struct slab {
  slab *next, *previous;  // those with free pages come first
  free_room* free;        // pages that were used before
  std::uint16_t capacity;
  std::uint16_t used;
  std::uint16_t touched;  // pages that were ever used
};

// The first page of a slab holds the slab and then the records of the other pages.
constexpr std::uint16_t slab_capacity = slab_size / page_size - 1;
static_assert(sizeof(slab) <= sizeof(page) && (slab_capacity + 1) * sizeof(page) <= page_size);

constinit page* pages_with_room[largest_shared / grain + 1]{};
constinit slab *first_slab = nullptr, *last_slab = nullptr;
constinit int empty_slabs = 0;
constinit long lone_entities = 0;              // small ones that were made while freed memory was not reused
constinit void const* latest_given = nullptr;  // page

std::uintptr_t offset_in_slab(void const* memory) { return reinterpret_cast<std::uintptr_t>(memory) & (slab_size - 1); }

slab* slab_of(void* memory) { return reinterpret_cast<slab*>(static_cast<char*>(memory) - offset_in_slab(memory)); }

page* page_of(void* room) { return reinterpret_cast<page*>(slab_of(room)) + offset_in_slab(room) / page_size; }

char* rooms_of(page* of) {
  return reinterpret_cast<char*>(slab_of(of)) + offset_in_slab(of) / sizeof(page) * page_size;
}

void link(page* each) {
  page*& first = pages_with_room[each->kind];
  each->previous = nullptr;
  each->next = first;
  if (first) first->previous = each;
  first = each;
}

void unlink(page* each) {
  (each->previous ? each->previous->next : pages_with_room[each->kind]) = each->next;
  if (each->next) each->next->previous = each->previous;
}

void unlink(slab* each) {
  (each->previous ? each->previous->next : first_slab) = each->next;
  (each->next ? each->next->previous : last_slab) = each->previous;
}

void link_first(slab* each) {
  each->previous = nullptr;
  each->next = first_slab;
  (first_slab ? first_slab->previous : last_slab) = each;
  first_slab = each;
}

void link_last(slab* each) {
  each->next = nullptr;
  each->previous = last_slab;
  (last_slab ? last_slab->next : first_slab) = each;
  last_slab = each;
}

void lose_slab(slab* empty) {
  --empty_slabs;
  unlink(empty);
  ::operator delete(empty, slab_size, slab_alignment);
}

void give_back_slabs() {
  for (slab* each = first_slab; each;) {
    slab* const next = each->next;
    if (each->used == 0) lose_slab(each);
    each = next;
  }
}

slab* new_slab() {
  set_give_back_hook(give_back_slabs);
  void* const memory = ::operator new(slab_size, slab_alignment);
  // To map the pages of a large operation one by one takes as long as to use them. A small one needs few.
  bool const is_large = first_slab != nullptr;
#ifdef MADV_HUGEPAGE
  if (is_large) madvise(memory, slab_size, MADV_HUGEPAGE);
#endif
  auto* const made = new (memory) slab{};
  made->capacity = is_large ? slab_capacity : first_capacity;
  link_first(made);
  ++empty_slabs;
  return made;
}

[[gnu::noinline]] page* new_page(std::size_t kind) {
  slab* const from = first_slab && first_slab->used < first_slab->capacity ? first_slab : new_slab();
  if (from->used++ == 0) --empty_slabs;
  void* memory = from->free;
  if (memory) {
    from->free = from->free->next;
  } else {
    memory = reinterpret_cast<char*>(from) + ++from->touched * page_size;
  }
  if (from->used == from->capacity) {
    unlink(from);
    link_last(from);
  }
  // To clear a page brings it into the cache at once, where its first entities would fetch it bit by bit. The pages of
  // a small operation are there already.
  if (memory != latest_given && first_slab != last_slab) std::memset(memory, 0, page_size);
  page* const made = new (page_of(memory)) page{};
  made->kind = static_cast<std::uint16_t>(kind);
  made->capacity = static_cast<std::uint16_t>(page_size / (kind * grain));
  link(made);
  return made;
}

[[gnu::noinline]] void lose_page(page* empty) {
  unlink(empty);
  slab* const from = slab_of(empty);
  if (from->used-- == from->capacity) {
    unlink(from);
    link_first(from);
  }
  char* const memory = rooms_of(empty);
  from->free = new (memory) free_room{from->free};
  latest_given = memory;
  if (from->used > 0) return;
  ++empty_slabs;
  if (empty_slabs > most_empty_slabs || !reuses_freed_memory()) lose_slab(from);
}

bool is_in_slab(void* memory) {
  slab const* each = first_slab;
  while (each && each != slab_of(memory)) each = each->next;
  return each != nullptr;
}

[[gnu::noinline]] void* new_lone_entity(std::size_t size) {
  void* const memory = ::operator new(size);
  if (size <= largest_shared) ++lone_entities;
  return memory;
}

[[gnu::noinline]] bool lost_lone_entity(void* memory, std::size_t size) {
  if (size <= largest_shared) {
    if (is_in_slab(memory)) return false;
    --lone_entities;
  }
  ::operator delete(memory, size);
  return true;
}

}  // namespace

void* ENTITY::operator new(std::size_t size) {
  std::size_t const kind = (size + grain - 1) / grain;
  page* from = size <= largest_shared ? pages_with_room[kind] : nullptr;
  if (!from) {
    if (size > largest_shared || !reuses_freed_memory()) return new_lone_entity(size);
    from = new_page(kind);
  }
  if (++from->used == from->capacity) unlink(from);
  if (free_room* const room = from->free) {
    from->free = room->next;
    return room;
  }
  return rooms_of(from) + from->touched++ * kind * grain;
}

void ENTITY::operator delete(void* memory, std::size_t size) {
  if ((size > largest_shared || lone_entities > 0) && lost_lone_entity(memory, size)) return;
  page* const from = page_of(memory);
  if (from->used-- == from->capacity) link(from);
  from->free = new (memory) free_room{from->free};
  if (from->used == 0) lose_page(from);
}

}  // namespace qel

#else

void* qel::ENTITY::operator new(std::size_t size) { return ::operator new(size); }
void qel::ENTITY::operator delete(void* memory, std::size_t size) { ::operator delete(memory, size); }

#endif
