/*
 * Finds the topology that belongs to an entity, its topmost owner and its body, and tells whether
 * a body is solid. The get_ functions add what the range functions return to the caller's list,
 * keeping what is there. The api_ functions call them through run_query(), which checks the entity
 * first, within the API frame. The body and its transform are both found by way of get_owner().
 */
#include "kernel/model/queries.hpp"

#include <algorithm>

#include "kernel/base/messages/api.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/src/links.hpp"

namespace qel {

void get_lumps(ENTITY const* entity, ENTITY_LIST& lumps) { lumps.add(lumps_of(entity)); }
void get_shells(ENTITY const* entity, ENTITY_LIST& shells) { shells.add(shells_of(entity)); }
void get_wires(ENTITY const* entity, ENTITY_LIST& wires) { wires.add(wires_of(entity)); }
void get_faces(ENTITY const* entity, ENTITY_LIST& faces) { faces.add(faces_of(entity)); }
void get_loops(ENTITY const* entity, ENTITY_LIST& loops) { loops.add(loops_of(entity)); }
void get_coedges(ENTITY const* entity, ENTITY_LIST& coedges) { coedges.add(coedges_of(entity)); }
void get_edges(ENTITY const* entity, ENTITY_LIST& edges) { edges.add(edges_of(entity)); }
void get_vertices(ENTITY const* entity, ENTITY_LIST& vertices) { vertices.add(vertices_of(entity)); }

void get_entities_of_type(int type, ENTITY const* entity, ENTITY_LIST& entities) {
  switch (type) {
    case BODY_TYPE: entities.add(get_owning_body(entity)); return;
    case LUMP_TYPE: return get_lumps(entity, entities);
    case SHELL_TYPE: return get_shells(entity, entities);
    case WIRE_TYPE: return get_wires(entity, entities);
    case FACE_TYPE: return get_faces(entity, entities);
    case LOOP_TYPE: return get_loops(entity, entities);
    case COEDGE_TYPE: return get_coedges(entity, entities);
    case EDGE_TYPE: return get_edges(entity, entities);
    case VERTEX_TYPE: return get_vertices(entity, entities);
    default: sys_error(API_WRONG_ENTITY_TYPE);
  }
}

void sg_q_edges_around_vertex(VERTEX const* vertex, ENTITY_LIST& edges) { edges.add(edges_around(vertex)); }

// Geometry and an attribute on it may own each other, so the walk must be able to stop on a ring.
ENTITY* get_owner(ENTITY const* entity) {
  // The walk starts at the entity itself, so one without an owner is its own top, and null gives
  // null. On a ring of owners the result is just the last one visited.
  ENTITY* top = nullptr;
  walk_links<&ENTITY::owner>(const_cast<ENTITY*>(entity), [&](ENTITY* owner) { top = owner; });
  return top;
}

BODY* get_owning_body(ENTITY const* entity) { return entity_cast<BODY>(get_owner(entity)); }

QELtransf get_owner_transf(ENTITY const* entity) {
  BODY const* const body = get_owning_body(entity);
  // An entity outside any body gets a default QELtransf, as does one whose body has no transform.
  return body && body->transform() ? body->transform()->transform() : QELtransf();
}

namespace {

bool bounds_a_solid(ENTITY const* entity) {
  if (!wires_of(entity).empty()) return false;
  std::vector<FACE*> const faces = faces_of(entity);
  auto const is_free = [](COEDGE const* coedge) {
    // A coedge without a partner is let pass if it has no edge or its edge has no geometry.
    return !coedge->partner() && coedge->edge() && coedge->edge()->geometry();
  };
  // none_of() is true of an empty range, so without the first test a body with no faces would
  // count as solid.
  return !faces.empty() && std::ranges::none_of(faces, [&](FACE const* face) {
    return face->sides() == double_sided || std::ranges::any_of(coedges_of(face), is_free);
  });
}

}  // namespace

// It is asked several times in a row, and takes a walk over the whole body.
bool is_solid_body(ENTITY const* entity) {
  if (!is_BODY(entity)) return false;
  static struct {
    ENTITY const* body = nullptr;
    std::uint64_t verified_at = 0;
    bool is_solid = false;
  } latest;
  // The stored answer serves only the same body at the same stamp. Once latest_stamp() has moved
  // on, the body is walked again, even if the change was to another entity.
  if (latest.body != entity || latest.verified_at != ENTITY::latest_stamp())
    latest = {entity, ENTITY::latest_stamp(), bounds_a_solid(entity)};
  return latest.is_solid;
}

namespace {

// The check is made inside the frame, so that its failure is handled there like one of the query
// itself.
outcome run_query(char const* name, ENTITY const* entity, OrvoOptions* options, api_step query) {
  return api_frame(name, options, [&] {
    check_entity(entity);
    return query();
  });
}

}  // namespace

outcome api_get_faces(ENTITY const* entity, ENTITY_LIST& faces, OrvoOptions* options) {
  return run_query("api_get_faces", entity, options, [&] { get_faces(entity, faces); });
}

outcome api_get_coedges(ENTITY const* entity, ENTITY_LIST& coedges, OrvoOptions* options) {
  return run_query("api_get_coedges", entity, options, [&] { get_coedges(entity, coedges); });
}

outcome api_get_edges(ENTITY const* entity, ENTITY_LIST& edges, OrvoOptions* options) {
  return run_query("api_get_edges", entity, options, [&] { get_edges(entity, edges); });
}

outcome api_get_vertices(ENTITY const* entity, ENTITY_LIST& vertices, OrvoOptions* options) {
  return run_query("api_get_vertices", entity, options, [&] { get_vertices(entity, vertices); });
}

outcome api_get_owner(ENTITY const* entity, ENTITY*& owner, OrvoOptions* options) {
  return run_query("api_get_owner", entity, options, [&] { owner = get_owner(entity); });
}

}  // namespace qel
