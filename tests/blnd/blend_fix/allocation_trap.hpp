// Replaces the allocator of this program by one that counts, and that can be made to go wrong at a chosen allocation.
#pragma once

namespace qel {

enum class fault {
  no_memory,       // that allocation fails
  no_more_memory,  // so does every later one
  interruption,    // the application asks for a stop
  error            // a kernel error is raised, which the library may trap and work round
};

class allocation_trap {
 public:
  // Lets `spared` allocations pass first.
  allocation_trap(fault kind, long spared);
  allocation_trap(allocation_trap const&) = delete;
  allocation_trap& operator=(allocation_trap const&) = delete;
  ~allocation_trap();
};

long allocations_made();
long allocations_alive();

}  // namespace qel
