// A network of a request that has failed as a whole.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

class ENTITY_LIST;
struct failed_request;

// Tries the ways to make it one after the other.
outcome fix_network(failed_request const& request, ENTITY_LIST const& network);

}  // namespace qel
