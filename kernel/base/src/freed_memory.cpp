// The linker's --wrap makes the libraries' `new` and `delete` call the three functions at the end; see
// cmake/modules.cmake. Each block comes from the application's operator new, and is only used again for the size that
// it was made for. So it does not matter on which side a block is made and on which it is freed.
#include "kernel/base/freed_memory.hpp"

#include <array>
#include <cstddef>
#include <new>
#include <utility>

#ifdef QEL_REUSE_FREED_MEMORY

extern "C" {
void* __real__Znwm(std::size_t size);
void* __real__ZnwmRKSt9nothrow_t(std::size_t size, std::nothrow_t const& tag) noexcept;
void __real__ZdlPvm(void* memory, std::size_t size) noexcept;
void* __wrap__Znwm(std::size_t size);
void* __wrap__ZnwmRKSt9nothrow_t(std::size_t size, std::nothrow_t const& tag) noexcept;
void __wrap__ZdlPvm(void* memory, std::size_t size) noexcept;
}

namespace qel {

namespace {

constexpr std::size_t largest_kept = 8192;
constexpr std::size_t most_bytes_kept = 24 * 1024 * 1024;
constexpr std::size_t bytes_kept_for_good = 4 * 1024 * 1024;

struct free_block {
  free_block* next;
};

struct free_lists {
  std::size_t room = 0;                               // in bytes
  std::size_t next_to_go = largest_kept;              // a size
  std::array<free_block*, largest_kept + 1> first{};  // by size
};

// Stands in before a thread's first request, and while it reuses nothing. It has room for nothing.
constinit free_lists no_lists{};

// A plain pointer is the quickest thing to reach.
constinit thread_local free_lists* lists [[gnu::tls_model("initial-exec")]] = &no_lists;
constinit thread_local bool is_off = false;

void (*give_back_hook)() = nullptr;

bool may_keep(std::size_t size) { return size >= sizeof(free_block) && size <= largest_kept; }

void give_back() {
  free_lists* const kept = std::exchange(lists, &no_lists);
  if (kept == &no_lists) return;
  for (std::size_t size = 0; size <= largest_kept; ++size) {
    while (free_block* const block = kept->first[size]) {
      kept->first[size] = block->next;
      __real__ZdlPvm(block, size);
    }
  }
  __real__ZdlPvm(kept, sizeof(free_lists));
}

// Static destructors run after it, and what they free goes straight back.
struct thread_end {
  ~thread_end() {
    is_off = true;
    give_back();
  }
};

// What a large operation frees at its end is kept, since the next is mostly like it. Where that asks for other sizes,
// the old ones make way, so that the two do not add up.
void make_way_for(std::size_t size) {
  free_lists& kept = *lists;
  for (std::size_t given = 0; given < 2 * size && kept.room < most_bytes_kept - bytes_kept_for_good;) {
    free_block* const block = kept.first[kept.next_to_go];
    if (!block) {
      kept.next_to_go = kept.next_to_go > sizeof(free_block) ? kept.next_to_go - 1 : largest_kept;
      continue;
    }
    kept.first[kept.next_to_go] = block->next;
    kept.room += kept.next_to_go;
    given += kept.next_to_go;
    __real__ZdlPvm(block, kept.next_to_go);
  }
}

// Apart, so that the usual road of a request stays short.
[[gnu::noinline]] void* new_block(std::size_t size) {
  if (lists == &no_lists && !is_off) {
    static thread_local thread_end const at_end;
    lists = new (__real__Znwm(sizeof(free_lists))) free_lists{.room = most_bytes_kept};
  }
  if (lists != &no_lists && may_keep(size)) make_way_for(size);
  return __real__Znwm(size);
}

}  // namespace

void reuse_freed_memory(bool reuse) {
  is_off = !reuse;
  if (reuse) return;
  give_back();
  if (give_back_hook) give_back_hook();
}

bool reuses_freed_memory() { return !is_off; }

void set_give_back_hook(void (*hook)()) { give_back_hook = hook; }

}  // namespace qel

using namespace qel;

void* __wrap__Znwm(std::size_t size) {
  if (size > largest_kept) return __real__Znwm(size);
  free_lists& kept = *lists;
  free_block* const block = kept.first[size];
  if (!block) return new_block(size);
  kept.first[size] = block->next;
  __builtin_prefetch(block->next, /*to write=*/1);  // It will be asked for soon, and has long been out of the cache.
  kept.room += size;
  return block;
}

// The standard library's sorting asks so for its buffers.
void* __wrap__ZnwmRKSt9nothrow_t(std::size_t size, std::nothrow_t const& tag) noexcept {
  return size <= largest_kept && lists->first[size] ? __wrap__Znwm(size) : __real__ZnwmRKSt9nothrow_t(size, tag);
}

void __wrap__ZdlPvm(void* memory, std::size_t size) noexcept {
  free_lists& kept = *lists;
  if (!may_keep(size) || !memory || kept.room < size) return __real__ZdlPvm(memory, size);
  kept.first[size] = new (memory) free_block{kept.first[size]};
  kept.room -= size;
}

#else

void qel::reuse_freed_memory(bool) {}
bool qel::reuses_freed_memory() { return false; }
void qel::set_give_back_hook(void (*)()) {}

#endif
