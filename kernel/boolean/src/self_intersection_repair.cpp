/*
 * Defines the repair callback, which is null until one is set.
 */
#include "kernel/boolean/self_intersection_repair.hpp"

namespace qel {

decltype(repair_body_self_ints_callback) repair_body_self_ints_callback = nullptr;

}  // namespace qel
