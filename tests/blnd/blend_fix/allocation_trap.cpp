/*
 * Replaces the global operators new and delete, to count blocks and to make a chosen request go
 * wrong. An allocation_trap sets the state that the throwing operator new consults before it hands
 * out memory; the nothrow form just counts, and the array and sized forms lead back to these. The
 * state is global and there is one set of it, so traps must not overlap.
 */
#include "tests/blnd/blend_fix/allocation_trap.hpp"

#include <cstdlib>
#include <new>

#include "kernel/base/errors.hpp"
#include "kernel/base/freed_memory.hpp"
#include "kernel/base/messages/base.hpp"
#include "kernel/model/bulletin_board.hpp"

namespace qel {

namespace {

// An allocator may throw nothing but a bad_alloc, and destructors rely on that.
struct injected_error : std::bad_alloc, orvo_exception {
  injected_error() : orvo_exception(BASE_INTERNAL_ERROR) {}
};

long made = 0;
long alive = 0;
bool armed = false;
long doomed = 0;
fault trap_kind = fault::no_memory;
// Defined for its side effects: the comma expressions run at start-up and turn the reuse of freed
// memory off, so that requests reach the operators below and are counted.
bool const all_requests_arrive = (reuse_freed_memory(false), remember_lost_entities(false), true);

void spring_trap() {
  // Disarms first, since handling the fault may itself allocate. Just no_more_memory stays armed.
  armed = trap_kind == fault::no_more_memory;
  // Returns without throwing, so the allocation that sprang the trap still succeeds.
  if (trap_kind == fault::interruption) return interrupt_orvo();
  if (trap_kind == fault::error) throw injected_error();
  throw std::bad_alloc();
}

}  // namespace

allocation_trap::allocation_trap(fault kind, long spared) {
  trap_kind = kind;
  // With 100 made and 3 spared this is 103: three more requests pass, and the next one finds
  // `made` at 103 and springs the trap.
  doomed = made + spared;
  armed = true;
}

allocation_trap::~allocation_trap() {
  armed = false;
  // A request to stop that nobody has acted on would otherwise interrupt the next call.
  clear_interrupt();
}

long allocations_made() { return made; }
long allocations_alive() { return alive; }

}  // namespace qel

using namespace qel;

// Every form is replaced, since a sanitizer brings its own of each.
void* operator new(std::size_t size, std::nothrow_t const&) noexcept {
  ++made;
  ++alive;
  // operator new must not answer a request for zero bytes with null, which malloc(0) may do.
  return std::malloc(size ? size : 1);
}

void* operator new(std::size_t size) {
  if (armed && made >= doomed) spring_trap();
  if (void* memory = operator new(size, std::nothrow)) return memory;
  throw std::bad_alloc();
}

void operator delete(void* memory) noexcept {
  if (memory) --alive;
  std::free(memory);
}

void* operator new[](std::size_t size) { return operator new(size); }
void* operator new[](std::size_t size, std::nothrow_t const&) noexcept { return operator new(size, std::nothrow); }
void operator delete(void* memory, std::size_t) noexcept { operator delete(memory); }
void operator delete[](void* memory) noexcept { operator delete(memory); }
void operator delete[](void* memory, std::size_t) noexcept { operator delete(memory); }
