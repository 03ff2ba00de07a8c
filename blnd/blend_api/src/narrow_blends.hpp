// What blends of a request would come to if they were narrow, so that nothing is in their way.
#pragma once

#include <optional>

#include "kernel/model/api_frame.hpp"

namespace qel {

class ATTRIB_VAR_BLEND;
class ENTITY;
class ENTITY_LIST;

// Of the extended interface; null for any other blend.
ATTRIB_VAR_BLEND* find_extended_chamfer(ENTITY const* entity);

// Takes a step that makes the blends, while constant chamfers and rounds are a tenth as wide, and undoes it. Answers
// the length of all edges that the body then had; none if the step failed.
std::optional<double> edges_with_narrow_blends(ENTITY_LIST const& blended, api_step fix);

}  // namespace qel
