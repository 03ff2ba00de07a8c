/*
 * Checks whether the graph of where two bodies meet, a wire body, still fits them, trims it to
 * chosen edges, and defines the attributes that tie its parts to theirs. A graph edge has two
 * pairs of coedges: the blank's hang on the EDGE itself, the tool's on its ATTRIB_INTEDGE, and
 * relinking has to treat both. Trimming links the kept edges past the dropped ones while these
 * still exist, then deletes them, and last finds anew which edges still form one wire.
 */
#include "kernel/boolean/intersection_graph.hpp"

#include <algorithm>
#include <utility>

#include "kernel/base/debug.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

BODY* int_graph = nullptr;

// The value of the relation is the index, so the names must stay in the order of the enumerators.
char const* face_body_rel_name(face_body_rel relation) {
  constexpr char const* names[face_body_rel_count] = {"unknown",       "inside", "outside", "symmetric",
                                                      "antisymmetric", "retain", "discard"};
  return names[relation];
}

std::vector<EDGE*> graph_edges_of(WIRE const* wire) {
  ENTITY_LIST edges;
  if (wire->coedge()) edges.add(wire->coedge()->edge());
  // The list grows while the loop walks it and holds an edge once, so the walk spreads from
  // neighbour to neighbour and ends when no new edge turns up. A wire without a coedge gives no
  // edges.
  for (ENTITY* edge : edges) {
    for (COEDGE const* coedge : coedges_of(edge)) {
      for (COEDGE const* neighbour : {coedge->next(), coedge->previous()}) {
        if (neighbour) edges.add(neighbour->edge());
      }
    }
  }
  return edges.array<EDGE>();
}

namespace {

// The blank's pair comes first, then the tool's. The edge must carry an ATTRIB_INTEDGE with a tool
// coedge.
std::vector<COEDGE*> coedges_of_both_bodies(EDGE const* edge) {
  COEDGE* const tool = find<ATTRIB_INTEDGE>(edge)->tool_coedge();
  return {edge->coedge(), edge->coedge()->partner(), tool, tool->partner()};
}

// Null counts as not lost, since a record may name no entity on one side.
bool is_lost(ENTITY const* entity) { return entity && entity->is_lost(); }

bool refers_to_lost(VERTEX const* vertex) {
  auto const* const record = find<ATTRIB_INTVERT>(vertex);
  return record && (is_lost(record->body_entity()) || is_lost(record->tool_entity()));
}

bool refers_to_lost(COEDGE const* coedge) {
  auto const* const record = find<ATTRIB_INTCOED>(coedge);
  return record && (is_lost(record->face()) || is_lost(record->coedge()));
}

bool refers_to_lost(EDGE const* edge) {
  return refers_to_lost(edge->start()) || refers_to_lost(edge->end()) ||
         std::ranges::any_of(coedges_of_both_bodies(edge), [](COEDGE const* coedge) { return refers_to_lost(coedge); });
}

// The bodies had the same transform when they were intersected.
bool have_parted(EDGE const* edge) {
  auto const* const record = find<ATTRIB_INTEDGE>(edge);
  return !(get_owner_transf(record->body_entity()) == get_owner_transf(record->tool_entity()));
}

// Links each coedge of the edge to the first one round its end vertex that stays.
void link_past_dropped(EDGE const* edge, ENTITY_LIST const& kept) {
  for (COEDGE* coedge : coedges_of_both_bodies(edge)) {
    // Going to the partner and on to its next turns round the vertex by one edge. If a leads to b,
    // which is dropped, and b's partner leads to c, then a is linked to c. The edge itself must be
    // kept, so that at a loose end the turn stops at its own partner. Only links of kept coedges
    // change, so later walks can still cross the dropped ones.
    COEDGE* next = coedge->next();
    while (!kept.contains(next->edge())) next = next->partner()->next();
    coedge->set_next(next);
    next->set_previous(coedge);
  }
}

}  // namespace

bool is_up_to_date(BODY const* graph) {
  return std::ranges::none_of(wires_of(graph), [](WIRE const* wire) {
    return std::ranges::any_of(graph_edges_of(wire),
                               [](EDGE const* edge) { return refers_to_lost(edge) || have_parted(edge); });
  });
}

void keep_in_graph(BODY* graph, ENTITY_LIST const& kept) {
  std::vector<EDGE*> dropped;
  for (WIRE* wire : wires_of(graph)) {
    for (EDGE* edge : graph_edges_of(wire)) {
      if (!kept.contains(edge)) dropped.push_back(edge);
    }
  }
  if (dropped.empty()) return;
  // The old wires cannot be reused, as the edges that stay may fall apart into several.
  for (WIRE* wire : wires_of(graph)) wire->lose();
  graph->set_wire(nullptr);

  ENTITY_LIST used_vertices;
  for (EDGE* edge : kept.array<EDGE>()) {
    link_past_dropped(edge, kept);
    for (VERTEX* vertex : {edge->start(), edge->end()}) {
      // The vertex may have pointed to an edge that is about to go.
      vertex->set_edge(edge);
      used_vertices.add(vertex);
    }
  }
  for (EDGE* edge : dropped) {
    for (VERTEX* vertex : {edge->start(), edge->end()}) {
      // Two dropped edges may share a vertex, which must be lost only once.
      if (!used_vertices.contains(vertex) && !vertex->is_lost()) vertex->lose();
    }
    for (COEDGE* coedge : coedges_of(edge)) coedge->lose();
    edge->lose();
  }

  ENTITY_LIST placed;
  for (EDGE* edge : kept.array<EDGE>()) {
    // An edge not yet placed starts a wire, which takes in all that the new links reach. Of a
    // chain a, b, c without b, a gets one wire and c another.
    if (placed.contains(edge)) continue;
    auto* const wire = new WIRE(edge->coedge(), graph->wire());
    wire->set_body(graph);
    graph->set_wire(wire);
    for (EDGE* member : graph_edges_of(wire)) {
      placed.add(member);
      for (COEDGE* coedge : coedges_of_both_bodies(member)) {
        // A coedge without an owner stays without one.
        if (coedge->owner()) coedge->set_wire(wire);
      }
    }
  }
}

QEL_ENTITY_DEFINE(ATTRIB_INTCOED);

ATTRIB_INTCOED::ATTRIB_INTCOED(COEDGE* owner, FACE* face, COEDGE* coedge, face_body_rel relation,
                               face_body_conf confidence)
    : ATTRIB_SYS(owner), face_(face), coedge_(coedge), relation_(relation), confidence_(confidence) {}

void ATTRIB_INTCOED::set_face_rel(face_body_rel relation, face_body_conf confidence) {
  set_field(relation_, relation);
  set_field(confidence_, confidence);
}

void ATTRIB_INTCOED::debug_ent(FILE* file) const {
  ATTRIB_SYS::debug_ent(file);
  debug_old_pointer("Face", face_, file);
  debug_old_pointer("Coedge", coedge_, file);
  debug_string("Relation", face_body_rel_name(relation_), file);
  debug_int("Confidence", confidence_, file);
}

QEL_ENTITY_DEFINE(ATTRIB_INTEDGE);

ATTRIB_INTEDGE::ATTRIB_INTEDGE(EDGE* owner, ENTITY* body_entity, ENTITY* tool_entity, COEDGE* tool_coedge,
                               bool reversed)
    : ATTRIB_SYS(owner),
      body_entity_(body_entity),
      tool_entity_(tool_entity),
      tool_coedge_(tool_coedge),
      reversed_(reversed) {}

// Null if the tool's entity is not an edge.
EDGE* ATTRIB_INTEDGE::tool_edge() const { return entity_cast<EDGE>(tool_entity_); }

// The tool's coedges go with the record. On an edge that has none, the pointer is null and there
// is nothing more to do.
void ATTRIB_INTEDGE::lose() {
  if (tool_coedge_ && !tool_coedge_->is_lost()) {
    for (COEDGE* partner : partners_of(tool_coedge_)) partner->lose();
    tool_coedge_->lose();
  }
  ATTRIB_SYS::lose();
}

void ATTRIB_INTEDGE::debug_ent(FILE* file) const {
  ATTRIB_SYS::debug_ent(file);
  debug_old_pointer("Body entity", body_entity_, file);
  debug_old_pointer("Tool entity", tool_entity_, file);
  debug_old_pointer("Tool coedge", tool_coedge_, file);
  debug_int("Reversed", reversed_, file);
}

QEL_ENTITY_DEFINE(ATTRIB_INTVERT);

ATTRIB_INTVERT::ATTRIB_INTVERT(VERTEX* owner, ENTITY* body_entity, ENTITY* tool_entity)
    : ATTRIB_SYS(owner), body_entity_(body_entity), tool_entity_(tool_entity) {}

QEL_ENTITY_DEFINE(ATTRIB_INTGRAPH);

ATTRIB_INTGRAPH::ATTRIB_INTGRAPH(BODY* owner, std::unique_ptr<shell_lump> list)
    : ATTRIB_SYS(owner), list_(std::move(list)) {}

// The list has a single owner, so the new attribute needs its own copy.
ATTRIB_INTGRAPH::ATTRIB_INTGRAPH(ATTRIB_INTGRAPH const& source)
    : ATTRIB_SYS(source), list_(copy_records(source.list_.get())) {}

void ATTRIB_INTGRAPH::debug_ent(FILE* file) const {
  ATTRIB_SYS::debug_ent(file);
  for (shell_lump const& entry : records_of(list_)) {
    debug_old_pointer(entry.of_blank ? "Blank shell" : "Tool shell", entry.shell, file);
    debug_string("Relation", face_body_rel_name(entry.relation), file);
  }
}

}  // namespace qel
