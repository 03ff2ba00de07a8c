// The linker's --wrap makes the libraries' `new` and `delete` call the two functions at the end; see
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
void __real__ZdlPvm(void* memory, std::size_t size) noexcept;
void* __wrap__Znwm(std::size_t size);
void __wrap__ZdlPvm(void* memory, std::size_t size) noexcept;
}

namespace qel {

namespace {

constexpr std::size_t largest_kept = 1024;
constexpr std::size_t most_bytes_kept = 128 * 1024;  // of each size

struct free_block {
  free_block* next;
};

struct free_list {
  free_block* first = nullptr;
  std::size_t room = 0;  // for how many more
};

using free_lists = std::array<free_list, largest_kept + 1>;  // by size

// Stands in before a thread's first request, and while it reuses nothing. It has room for nothing.
constinit free_lists no_lists{};

// A plain pointer is the quickest thing to reach.
constinit thread_local free_lists* lists [[gnu::tls_model("initial-exec")]] = &no_lists;
constinit thread_local bool is_off = false;

void give_back() {
  free_lists* const kept = std::exchange(lists, &no_lists);
  if (kept == &no_lists) return;
  for (std::size_t size = 0; size <= largest_kept; ++size) {
    while (free_block* const block = (*kept)[size].first) {
      (*kept)[size].first = block->next;
      __real__ZdlPvm(block, size);
    }
  }
  __real__ZdlPvm(kept, sizeof(free_lists));
}

// Static destructors run after it, and what they free goes straight back.
struct thread_end {
  ~thread_end() { reuse_freed_memory(false); }
};

// Apart, so that the usual road of a request stays short.
[[gnu::noinline]] void* new_block(std::size_t size) {
  if (lists == &no_lists && !is_off) {
    static thread_local thread_end const at_end;
    lists = new (__real__Znwm(sizeof(free_lists))) free_lists{};
    for (std::size_t kept = sizeof(free_block); kept <= largest_kept; ++kept)
      (*lists)[kept].room = most_bytes_kept / kept;
  }
  return __real__Znwm(size);
}

}  // namespace

void reuse_freed_memory(bool reuse) {
  is_off = !reuse;
  if (is_off) give_back();
}

}  // namespace qel

using namespace qel;

void* __wrap__Znwm(std::size_t size) {
  if (size > largest_kept) return __real__Znwm(size);
  free_list& list = (*lists)[size];
  free_block* const block = list.first;
  if (!block) return new_block(size);
  list.first = block->next;
  __builtin_prefetch(list.first, /*to write=*/1);  // It will be asked for soon, and has long been out of the cache.
  ++list.room;
  return block;
}

void __wrap__ZdlPvm(void* memory, std::size_t size) noexcept {
  if (size > largest_kept || !memory || (*lists)[size].room == 0) return __real__ZdlPvm(memory, size);
  free_list& list = (*lists)[size];
  list.first = new (memory) free_block{list.first};
  --list.room;
}

#else

void qel::reuse_freed_memory(bool) {}

#endif
