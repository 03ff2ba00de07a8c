/*
 * Deletes entities, one at a time or a whole body, by first gathering what has to go in an
 * ENTITY_LIST and losing it only at the end. Each gathering loop walks a list that copy_scan is
 * still extending, so entries added on the way get their turn later in the same loop. For a body,
 * whatever another living body uses is spared, and the links of spared vertices and edges are
 * mended before the loss. The api functions run the same code inside api_frame.
 */
#include "kernel/model/deletion.hpp"

#include <algorithm>

#include "kernel/model/api_frame.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/partner_ring.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

void lose_all(ENTITY_LIST const& entities) {
  for (ENTITY* entity : entities) {
    // Tested at each turn, because losing one entity can lose others with it, as ENTITY::lose does
    // with attributes.
    if (!entity->is_lost()) entity->lose();
  }
}

bool in_other_body(ENTITY const* entity, BODY const* body) {
  BODY const* const owner = entity->is_lost() ? nullptr : get_owning_body(entity);
  return owner && owner != body && !owner->is_lost();
}

// An edge or a vertex counts as used elsewhere as soon as one of its coedges belongs to another
// living body. Other entities are judged by their own owner.
bool used_by_other_body(ENTITY const* entity, BODY const* body) {
  auto const elsewhere = [body](ENTITY const* user) { return in_other_body(user, body); };
  if (EDGE const* edge = entity_cast<EDGE>(entity)) return std::ranges::any_of(coedges_of(edge), elsewhere);
  if (VERTEX const* vertex = entity_cast<VERTEX>(entity)) return std::ranges::any_of(coedges_of(vertex), elsewhere);
  return elsewhere(entity);
}

// Takes the doomed coedges out of the ring of an edge that stays.
void close_partner_ring(EDGE* edge, ENTITY_LIST const& doomed) {
  std::vector<COEDGE*> ring = coedges_of(edge);
  std::erase_if(ring, [&](COEDGE const* coedge) { return doomed.contains(coedge); });
  set_partner_ring(edge, ring);
}

void record_surviving_edge(VERTEX* vertex, ENTITY_LIST const& doomed) {
  // Taken once, before the vertex changes, so that both loops see the same edges.
  std::vector<EDGE*> const edges = edges_around(vertex);
  for (EDGE* edge : edges) {
    if (doomed.contains(edge)) vertex->delete_edge(edge);
  }
  for (EDGE* edge : edges) {
    // A survivor is added only if the vertex has no edge left on record. One that recorded just a
    // doomed edge, with two others staying, ends up with the first of those two.
    if (!vertex->edge() && !doomed.contains(edge)) vertex->add_edge(edge);
  }
}

}  // namespace

void delete_entity(ENTITY* entity) {
  if (!entity || entity->is_lost()) return;
  if (entity->is_use_counted()) return entity->remove();
  if (is_ATTRIB(entity)) return entity->lose();
  // A transform that is still in use stays, and no error is raised.
  if (TRANSFORM const* placement = entity_cast<TRANSFORM>(entity); placement && placement->is_in_use()) return;
  ENTITY_LIST connected{entity};
  for (ENTITY* member : connected) {
    if (!member->is_lost()) member->copy_scan(connected, SCAN_DELETE);
  }
  lose_all(connected);
}

void delete_body(BODY* body) {
  if (!body || body->is_lost()) return;
  ENTITY_LIST doomed{body};
  ENTITY_LIST spared;
  for (ENTITY* member : doomed) {
    if (member->is_lost() || member->is_use_counted() || is_ATTRIB(member)) {
      // A removed member is no longer found in the list, so a later scan may add it again. It is
      // then judged once more, and the test on spared keeps an edge from being asked for its
      // vertices twice.
      doomed.remove(member);
    } else if (used_by_other_body(member, body)) {
      doomed.remove(member);
      // An edge that stays is asked for its vertices, so that they are mended too.
      if (!spared.contains(member) && is_EDGE(member)) doomed.add(vertices_of(member));
      spared.add(member);
    } else {
      member->copy_scan(doomed, SCAN_CONTENTS);
    }
  }
  for (ENTITY* entity : spared) {
    if (VERTEX* vertex = entity_cast<VERTEX>(entity)) record_surviving_edge(vertex, doomed);
  }
  for (ENTITY* entity : spared) {
    if (EDGE* edge = entity_cast<EDGE>(entity)) close_partner_ring(edge, doomed);
  }
  // Loss comes last because in_other_body takes a lost entity to have no owner, which would
  // falsify the tests above.
  lose_all(doomed);
}

void body_deleter::operator()(BODY* body) const {
  clean_up_model([body] { delete_body(body); });
}

outcome api_del_entity(ENTITY* entity, OrvoOptions* options) {
  return api_frame("api_del_entity", options, [&] { delete_entity(entity); });
}

outcome api_del_entity_list(ENTITY_LIST const& entities, OrvoOptions* options) {
  return api_frame("api_del_entity_list", options, [&] {
    // An entity that went with an earlier one is lost by its turn, and delete_entity passes over
    // it.
    for (ENTITY* entity : entities) delete_entity(entity);
  });
}

}  // namespace qel
