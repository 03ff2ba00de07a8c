#include "kernel/boolean/self_intersection_repair.hpp"

decltype(repair_body_self_ints_callback) repair_body_self_ints_callback = nullptr;
