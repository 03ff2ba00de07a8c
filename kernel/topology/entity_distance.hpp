// The distance between two entities that are each a face, or have faces.
#pragma once

#include "kernel/base/errors.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class ENTITY;
class OrvoOptions;

// Faces count as trimmed. Where several pairs of points are equally near, one is given. Points and gap are in the own
// coordinates of the first entity's body; the TRANSFORMs of both count. Fails for an entity without faces.
outcome api_entity_entity_distance(ENTITY const* first, ENTITY const* second, QELposition& on_first,
                                   QELposition& on_second, double& gap, OrvoOptions* options = nullptr);

}  // namespace qel
