// Where entities live. A large operation makes hundreds of them for each edge, and all stay until it ends, so they soon
// fill more than the processor's cache. Those of one size share pages, in the order in which they are made, so that
// neighbours in the model are mostly neighbours in memory, now and in the next operation.
//
// The first pages are each a single block of the application's memory. One goes back when its last entity does, and is
// kept for reuse like any other block (freed_memory.hpp). A large operation goes on to slabs of many pages, each of
// which the system can map at once: to map so many pages one by one takes as long as to use them.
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
  bool in_slab;
};

// Just before each entity.
using home = page*;

constexpr std::size_t first_room = sizeof(page) + grain;

constinit page* pages_with_room[largest_shared / grain + 1]{};

template <class T>
void link(T*& first, T* each) {
  each->previous = nullptr;
  each->next = first;
  if (first) first->previous = each;
  first = each;
}

template <class T>
void unlink(T*& first, T* each) {
  (each->previous ? each->previous->next : first) = each->next;
  if (each->next) each->next->previous = each->previous;
}

void link(page* each) { link(pages_with_room[each->kind], each); }
void unlink(page* each) { unlink(pages_with_room[each->kind], each); }

constexpr std::size_t slab_size = 2 * 1024 * 1024;  // that of a huge page
constexpr std::align_val_t slab_alignment{slab_size};
constexpr std::size_t cache_line = 64;
constexpr std::size_t page_spacing = page_size + cache_line;  // or all pages would start in the same set of the cache
constexpr std::uint32_t slab_capacity = slab_size / page_spacing;
constexpr int most_single_pages = 128;
constexpr int most_empty_slabs = 1;

// In the first page of each, which holds nothing else.
struct slab {
  slab *next, *previous;  // among those with free pages
  free_room* free;        // pages that were used before
  std::uint32_t used;
  std::uint32_t touched;  // pages that were ever used
};

constinit slab* slabs_with_room = nullptr;
constinit int single_pages = 0, empty_slabs = 0;
constinit void const* latest_given = nullptr;  // page of a slab

void lose_slab(slab* empty) {
  --empty_slabs;
  unlink(slabs_with_room, empty);
  ::operator delete(empty, slab_size, slab_alignment);
}

void give_back_slabs() {
  for (slab* each = slabs_with_room; each;) {
    slab* const next = each->next;
    if (each->used == 0) lose_slab(each);
    each = next;
  }
}

slab* new_slab() {
  set_give_back_hook(give_back_slabs);
  void* const memory = ::operator new(slab_size, slab_alignment);
#ifdef MADV_HUGEPAGE
  madvise(memory, slab_size, MADV_HUGEPAGE);  // Without it everything works as well, if slower.
#endif
  auto* const made = new (memory) slab{nullptr, nullptr, nullptr, 0, 1};
  link(slabs_with_room, made);
  ++empty_slabs;
  return made;
}

// To clear a page brings it into the cache at once, where its first entities would fetch it bit by bit.
void* clear_page(void* memory) { return memory == latest_given ? memory : std::memset(memory, 0, page_size); }

void* take_from_slab() {
  slab* const from = slabs_with_room ? slabs_with_room : new_slab();
  if (from->used++ == 0) --empty_slabs;
  if (from->used == slab_capacity - 1) unlink(slabs_with_room, from);
  if (free_room* const memory = from->free) {
    from->free = memory->next;
    return clear_page(memory);
  }
  return clear_page(reinterpret_cast<char*>(from) + from->touched++ * page_spacing);
}

void give_to_slab(void* memory) {
  auto* const from = reinterpret_cast<slab*>(reinterpret_cast<std::uintptr_t>(memory) & ~(slab_size - 1));
  if (from->used-- == slab_capacity - 1) link(slabs_with_room, from);
  from->free = new (memory) free_room{from->free};
  latest_given = memory;
  if (from->used > 0) return;
  ++empty_slabs;
  if (empty_slabs > most_empty_slabs || !reuses_freed_memory()) lose_slab(from);
}

// Where freed memory is not reused, each entity gets a page to itself.
[[gnu::noinline]] page* new_page(std::size_t kind, std::size_t spacing) {
  bool const shared = kind > 0 && reuses_freed_memory();
  std::size_t const capacity = shared ? (page_size - first_room) / spacing : 1;
  std::size_t const size = shared ? page_size : first_room + spacing;
  bool const in_slab = shared && single_pages >= most_single_pages;
  page* const made = new (in_slab ? take_from_slab() : ::operator new(size)) page{};
  made->in_slab = in_slab;
  if (!in_slab) ++single_pages;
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
  if (from->in_slab) return give_to_slab(from);
  --single_pages;
  ::operator delete(from, from->size);
}

}  // namespace qel

#else

void* qel::ENTITY::operator new(std::size_t size) { return ::operator new(size); }
void qel::ENTITY::operator delete(void* memory, std::size_t size) { ::operator delete(memory, size); }

#endif
