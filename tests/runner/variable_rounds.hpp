// Rounds of variable radius, as the scenario language gives them: by the end at which the first radius is.
#pragma once

#include "kernel/base/errors.hpp"
#include "kernel/model/entity_list.hpp"
#include "tests/support/scenario.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace scenarios {

outcome set_variable_round(statement const& step, ENTITY_LIST const& edges, OrvoOptions* options);

// A body that shows the blends of these entities. Raises when there is none, or when it lacks one of them.
owned_body preview_of(BODY* body, ENTITY_LIST const& marked, OrvoOptions* options);

// The distance from the nearest face of the body, as trimmed.
double distance_from_faces(BODY const* body, QELposition const& point);

}  // namespace scenarios

}  // namespace qel
