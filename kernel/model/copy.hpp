// Copying and transforming entities, with their geometry and attributes. Unfinished bodies are accepted.
#pragma once

#include "kernel/base/errors.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/model/entity.hpp"

namespace qel {

class BODY;
class OrvoOptions;
class TRANSFORM;

// Copies the entities and all that they lead to for that reason. The lists come back holding every entity copied and,
// at the same index, its copy; the given entities come first.
void copy_entities(ENTITY_LIST& entities, ENTITY_LIST& copies, SCAN_TYPE reason = SCAN_COPY);

// Copies an entity with everything connected to it. Geometry is copied without its owners. Null gives null.
ENTITY* copy_entity_from_entity(ENTITY const* entity);
BODY* copy_body_from_body(BODY const* body);
// Copies an entity with only what lies below it: an edge gives a free edge with two vertices, a face a face in no
// shell.
ENTITY* copy_entity_contents(ENTITY const* entity);

// Moves the geometry of the entity and all below it, and then tells their attributes. A body's TRANSFORM is left alone.
// Geometry shared with other entities is first replaced by a copy. A reflection leaves the body right side out.
void transform_entity(ENTITY* entity, QELtransf const& transform);
// Gives the body a copy of the other's TRANSFORM, if that has one, for geometry in the other's coordinates.
void place_like(BODY* body, BODY const* other);
// Fails with BASE_BAD_TRANSFORM if an edge would come out shorter than the resolution, or too long to be worked with.
void check_edges_scaled(ENTITY const* entity, double scale);
// Re-expresses the body under a copy of the given transform, or none, without moving it in the world. Such a scale
// fails.
void change_body_trans(BODY* body, TRANSFORM const* transform);

outcome api_copy_body(BODY const* body, BODY*& copy, OrvoOptions* options = nullptr);
outcome api_copy_entity(ENTITY const* entity, ENTITY*& copy, OrvoOptions* options = nullptr);
outcome api_copy_entity_contents(ENTITY const* entity, ENTITY*& copy, opt_ref<QELtransf const> transform = NULL_REF,
                                 OrvoOptions* options = nullptr);
// Moves a body by adding to its TRANSFORM, and anything else by transform_entity().
outcome api_apply_transf(ENTITY* entity, QELtransf const& transform, OrvoOptions* options = nullptr);
outcome api_change_body_trans(BODY* body, TRANSFORM const* transform, OrvoOptions* options = nullptr);

}  // namespace qel
