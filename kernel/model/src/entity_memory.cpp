// Where entities live. A large operation makes hundreds of them for each edge, and all stay until it ends, so they soon
// fill more than the processor's cache. Those of one size share pages, in the order in which they are made, so that
// neighbours in the model are mostly neighbours in memory, now and in the next operation.
//
// A page is a single block of the application's memory. It goes back when its last entity does, and is kept for reuse
// like any other block (freed_memory.hpp).
#include <cstddef>
#include <cstdint>
#include <new>

#include "kernel/base/freed_memory.hpp"
#include "kernel/model/entity.hpp"

#ifdef QEL_REUSE_FREED_MEMORY

namespace qel {

namespace {

constexpr std::size_t page_size = 8192;
constexpr std::size_t grain = __STDCPP_DEFAULT_NEW_ALIGNMENT__;
constexpr std::size_t largest_shared = 1024;

struct free_room {
  free_room* next;
};

struct alignas(grain) page {
  page *next, *previous;  // among those of its kind with room
  free_room* free;        // rooms that were used before
  std::uint32_t size;     // in bytes
  std::uint32_t kind;
  std::uint32_t capacity;
  std::uint32_t used;
  std::uint32_t touched;  // rooms that were ever used
};

// Just before each entity.
using home = page*;

constexpr std::size_t first_room = sizeof(page) + grain;

constinit page* pages_with_room[largest_shared / grain + 1]{};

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

// Where freed memory is not reused, each entity gets a page to itself.
[[gnu::noinline]] page* new_page(std::size_t kind, std::size_t spacing) {
  bool const shared = kind > 0 && reuses_freed_memory();
  std::size_t const capacity = shared ? (page_size - first_room) / spacing : 1;
  std::size_t const size = shared ? page_size : first_room + spacing;
  page* const made = new (::operator new(size)) page{};
  made->size = static_cast<std::uint32_t>(size);
  made->kind = static_cast<std::uint32_t>(kind);
  made->capacity = static_cast<std::uint32_t>(capacity);
  link(made);
  return made;
}

}  // namespace

void* ENTITY::operator new(std::size_t size) {
  std::size_t const spacing = (size + sizeof(home) + grain - 1) / grain * grain;
  std::size_t const kind = spacing <= largest_shared ? spacing / grain : 0;
  page* const from = pages_with_room[kind] ? pages_with_room[kind] : new_page(kind, spacing);
  if (++from->used == from->capacity) unlink(from);
  if (free_room* const room = from->free) {
    from->free = room->next;
    return room;
  }
  char* const room = reinterpret_cast<char*>(from) + first_room + from->touched++ * spacing;
  new (room - sizeof(home)) home(from);
  return room;
}

void ENTITY::operator delete(void* memory, std::size_t) {
  page* const from = static_cast<home*>(memory)[-1];
  if (from->used-- == from->capacity) link(from);
  from->free = new (memory) free_room{from->free};
  if (from->used > 0) return;
  unlink(from);
  ::operator delete(from, from->size);
}

}  // namespace qel

#else

void* qel::ENTITY::operator new(std::size_t size) { return ::operator new(size); }
void qel::ENTITY::operator delete(void* memory, std::size_t size) { ::operator delete(memory, size); }

#endif
