/*
 * Collects noted edges in the newest live watch, which restores the one before it when destroyed;
 * without a watch, notes are dropped.
 */
#include "blnd/blend_stage1/passed_edges.hpp"

#include <utility>

namespace qel {

namespace {

passed_edges::watch* innermost = nullptr;

}  // namespace

passed_edges::watch::watch() : outer_(std::exchange(innermost, this)) {}

passed_edges::watch::~watch() { innermost = outer_; }

void passed_edges::note(ENTITY* edge) {
  if (innermost) innermost->found.add(edge);
}

bool passed_edges::any() { return innermost && innermost->found.count() > 0; }

}  // namespace qel
