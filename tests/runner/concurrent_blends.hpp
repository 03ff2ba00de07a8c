// The statement `fix_concurrent`, and what must be true of it besides the checks of every fix.
#pragma once

#include <string>

#include "kernel/base/errors.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class OrvoOptions;

namespace scenarios {

// Both need the option `blend_concurrent`.

// Answers a complaint unless every entity then carries a concurrent blend and no other, or all are as they were because
// of one of a kind that is not converted.
std::string convert_to_concurrent(ENTITY_LIST const& marked);

// Makes the blend sheet and undoes it again. No complaint when there is none, or not all blends are concurrent.
std::string check_marched(ENTITY_LIST const& marked, OrvoOptions* options);

}  // namespace scenarios

}  // namespace qel
