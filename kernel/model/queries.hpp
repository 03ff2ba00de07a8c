// Listing the parts of an entity, and finding what it belongs to. Lists are appended to, in the order of ranges.hpp.
#pragma once

#include "kernel/base/errors.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;
class OrvoOptions;
class VERTEX;

void get_lumps(ENTITY const* entity, ENTITY_LIST& lumps);
void get_shells(ENTITY const* entity, ENTITY_LIST& shells);
void get_wires(ENTITY const* entity, ENTITY_LIST& wires);
void get_faces(ENTITY const* entity, ENTITY_LIST& faces);
void get_loops(ENTITY const* entity, ENTITY_LIST& loops);
void get_coedges(ENTITY const* entity, ENTITY_LIST& coedges);
void get_edges(ENTITY const* entity, ENTITY_LIST& edges);
void get_vertices(ENTITY const* entity, ENTITY_LIST& vertices);
// By type number: FACE_TYPE, EDGE_TYPE and so on.
void get_entities_of_type(int type, ENTITY const* entity, ENTITY_LIST& entities);

void sg_q_edges_around_vertex(VERTEX const* vertex, ENTITY_LIST& edges);

// The top of the chain of owners: a body, or the entity itself when nothing owns it. Null for null.
ENTITY* get_owner(ENTITY const* entity);
// Null when the top is no body.
BODY* get_owning_body(ENTITY const* entity);
// The identity when there is no body, or it has no transform.
QELtransf get_owner_transf(ENTITY const* entity);

// A body with faces, all single-sided, and no wire or free edge.
bool is_solid_body(ENTITY const* entity);

// These fail for a null entity.
outcome api_get_faces(ENTITY const* entity, ENTITY_LIST& faces, OrvoOptions* options = nullptr);
outcome api_get_coedges(ENTITY const* entity, ENTITY_LIST& coedges, OrvoOptions* options = nullptr);
outcome api_get_edges(ENTITY const* entity, ENTITY_LIST& edges, OrvoOptions* options = nullptr);
outcome api_get_vertices(ENTITY const* entity, ENTITY_LIST& vertices, OrvoOptions* options = nullptr);
outcome api_get_owner(ENTITY const* entity, ENTITY*& owner, OrvoOptions* options = nullptr);

}  // namespace qel
