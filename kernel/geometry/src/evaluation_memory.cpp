/*
 * Keeps two running counts, of operations and of forgettings; starting an operation advances both,
 * while forgetting evaluations advances only the second.
 */
#include "kernel/geometry/evaluation_memory.hpp"

namespace qel {

namespace {

unsigned long operations = 1;
unsigned long forgettings = 1;

}  // namespace

std::uint64_t definition_stamp::last_ = 0;

void start_operation_afresh() {
  ++operations;
  forget_evaluations();
}
unsigned long count_of_operations() { return operations; }

void forget_evaluations() { ++forgettings; }
unsigned long count_of_forgettings() { return forgettings; }

}  // namespace qel
