// A blend makes and frees thousands of small records and lists. The libraries keep what they free for their next
// request of that size, thread by thread, and so seldom go to the application's allocator. See freed_memory.cpp.
#pragma once

namespace qel {

// Reuse is on unless a thread turns it off, which gives back what was kept. Every request of that thread then reaches
// the application's operator new, as a leak detector or a test of low memory wants.
void reuse_freed_memory(bool reuse);
bool reuses_freed_memory();

// Called when reuse is turned off, for a library that keeps more by itself.
void set_give_back_hook(void (*hook)());

}  // namespace qel
