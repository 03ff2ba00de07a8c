/*
 * Copies entities together with whatever they depend on. The set to copy is gathered first, then a
 * blank is made for each entity, and only then are the fields filled in through a map from
 * originals to blanks. The API functions run this inside a frame, so a failed copy is rolled back
 * and the caller gets null.
 */
#include "kernel/model/copy.hpp"

#include "kernel/model/api_frame.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// The given entities are taken even if they would not be copied along with others.
ENTITY_LIST entities_to_copy(ENTITY_LIST const& given, SCAN_TYPE reason) {
  ENTITY_LIST met = given;
  ENTITY_LIST wanted;
  // The list grows while it is walked: each copy_scan adds what the entity refers to, until
  // nothing new turns up.
  for (ENTITY* entity : met) {
    if (entity->is_lost() || (!entity->copyable() && !given.contains(entity))) continue;
    wanted.add(entity);
    entity->copy_scan(met, reason);
  }
  return wanted;
}

// A partial copy may have left out the edges that its vertices recorded.
void record_edges_at_vertices(ENTITY_LIST const& copies) {
  for (ENTITY* copy : copies) {
    EDGE* const edge = entity_cast<EDGE>(copy);
    if (!edge) continue;
    for (VERTEX* vertex : {edge->start(), edge->end()}) {
      // A vertex that already has an edge is left alone, so a closed edge, whose start and end are
      // the same vertex, is recorded once.
      if (vertex && !vertex->edge()) vertex->add_edge(edge);
    }
  }
}

ENTITY* copy_one(ENTITY const* entity, SCAN_TYPE reason) {
  ENTITY_LIST entities{const_cast<ENTITY*>(entity)};
  ENTITY_LIST copies;
  copy_entities(entities, copies, reason);
  // The given entity heads the list of originals, so its copy is the first one.
  return copies.first();
}

// The caller's pointer is written only once the copy is there to stay.
template <class T, class Make>
outcome copy_in_frame(char const* name, OrvoOptions* options, T*& copy, Make make) {
  T* made = nullptr;
  // The argument checks are part of make, so their errors also come back as an outcome.
  outcome const result = api_frame(name, options, [&] { made = make(); });
  copy = result.ok() ? made : nullptr;
  return result;
}

}  // namespace

// On return, entities holds everything that was copied, and copies holds the counterpart of each
// at the same index.
void copy_entities(ENTITY_LIST& entities, ENTITY_LIST& copies, SCAN_TYPE reason) {
  entities = entities_to_copy(entities, reason);
  copies.clear();
  // All blanks must exist before any field is copied, since entities point to each other in
  // circles: a loop to its face and the face to the loop.
  for (ENTITY const* entity : entities) copies.add(entity_access::blank_like(*entity));
  entity_map const map(entities, copies);
  for (int index = 0; index < entities.count(); ++index) entity_access::copy(*copies[index], *entities[index], map);
  record_edges_at_vertices(copies);
  // Waits until every copy is filled in, because fixing one may look at others.
  for (ENTITY* copy : copies) entity_access::fix(*copy);
}

ENTITY* copy_entity_from_entity(ENTITY const* entity) { return copy_one(entity, SCAN_COPY); }

BODY* copy_body_from_body(BODY const* body) { return static_cast<BODY*>(copy_one(body, SCAN_COPY)); }

ENTITY* copy_entity_contents(ENTITY const* entity) { return copy_one(entity, SCAN_CONTENTS); }

outcome api_copy_body(BODY const* body, BODY*& copy, OrvoOptions* options) {
  return copy_in_frame("api_copy_body", options, copy, [&] {
    check_body(body);
    return copy_body_from_body(body);
  });
}

outcome api_copy_entity(ENTITY const* entity, ENTITY*& copy, OrvoOptions* options) {
  return copy_in_frame("api_copy_entity", options, copy, [&] {
    check_entity(entity);
    return copy_entity_from_entity(entity);
  });
}

outcome api_copy_entity_contents(ENTITY const* entity, ENTITY*& copy, opt_ref<QELtransf const> transform,
                                 OrvoOptions* options) {
  return copy_in_frame("api_copy_entity_contents", options, copy, [&] {
    check_entity(entity);
    ENTITY* const made = copy_entity_contents(entity);
    // Applied to the copy alone, and within the frame, so if it fails the copy goes too.
    if (transform) transform_entity(made, *transform);
    return made;
  });
}

}  // namespace qel
