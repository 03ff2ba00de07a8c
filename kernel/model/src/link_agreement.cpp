/*
 * Checks that the links between entities agree in both directions, and returns the first
 * contradiction as text, or null. A first pass walks from owners to their parts and round the
 * coedges of edges, noting all that it reaches; a second finds parts that claim an owner which
 * never led to them. Owners must therefore be in the span together with their parts. The notes
 * also end each walk, since reaching a part twice is a contradiction.
 */
#include "kernel/model/src/link_agreement.hpp"

#include <algorithm>
#include <unordered_set>

#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// The two sets fill up during a read, so a reader serves one span only: a second read would take
// every part for a repeat.
class link_reader {
 public:
  char const* read(std::span<ENTITY* const> entities) {
    for (ENTITY const* entity : entities) {
      if (!children_agree(entity)) return "an owner and its parts contradict each other";
      if (auto const* loop = entity_cast<LOOP>(entity); loop && !ring_closes(loop)) return "a loop does not close";
      if (auto const* edge = entity_cast<EDGE>(entity); edge && !partners_close(edge))
        return "an edge has loose coedges";
      if (auto const* edge = entity_cast<EDGE>(entity); edge && winds(edge)) return "an edge winds round its curve";
      if (auto const* vertex = entity_cast<VERTEX>(entity); vertex && !leads_to_own_edges(vertex))
        return "a vertex records an edge that is not at it";
    }
    // Needs a pass of its own, because an owner may come after its parts in the span. Parts
    // without an owner are left alone.
    for (ENTITY const* entity : entities) {
      if (is_a<LUMP>(entity) || is_a<SHELL>(entity) || is_a<FACE>(entity) || is_a<LOOP>(entity)) {
        if (entity->owner() && !listed_.contains(entity)) return "an owner does not lead to its part";
      }
      auto const* coedge = entity_cast<COEDGE>(entity);
      if (!coedge) continue;
      if (coedge->loop() && !listed_.contains(coedge)) return "a loop does not lead to its coedge";
      if (coedge->edge() && !partnered_.contains(coedge)) return "an edge does not lead to its coedge";
    }
    return nullptr;
  }

 private:
  template <class Entity>
  bool list_agrees(ENTITY const* owner, Entity const* first) {
    for (Entity const* at = first; at; at = at->next()) {
      // The insertion fails if a list runs back into itself, as in A, B, A, which would otherwise
      // never end. An owner given twice in the span fails here too, if it has parts.
      if (at->owner() != owner || !listed_.insert(at).second) return false;
    }
    return true;
  }

  bool children_agree(ENTITY const* entity) {
    if (auto const* body = entity_cast<BODY>(entity)) return list_agrees(body, body->lump());
    if (auto const* lump = entity_cast<LUMP>(entity)) return list_agrees(lump, lump->shell());
    if (auto const* shell = entity_cast<SHELL>(entity)) return list_agrees(shell, shell->face());
    if (auto const* face = entity_cast<FACE>(entity)) return list_agrees(face, face->loop());
    return true;
  }

  // Without an edge there is no vertex to ask for, so two neighbours that both lack one count as
  // joined.
  static VERTEX const* start_of(COEDGE const* coedge) { return coedge->edge() ? coedge->start() : nullptr; }
  static VERTEX const* end_of(COEDGE const* coedge) { return coedge->edge() ? coedge->end() : nullptr; }

  // Walks one way until it is back at the loop's start or the chain ends. Both neighbours must
  // point back at each step, and the end vertex must be the start vertex of the next coedge.
  bool follow(LOOP const* loop, COEDGE const* first, bool forward) {
    for (COEDGE const* at = first; at;) {
      if (at->owner() != loop || !listed_.insert(at).second) return false;
      COEDGE const *const next = at->next(), *const before = at->previous(), *const beyond = forward ? next : before;
      if (next && (next->previous() != at || end_of(at) != start_of(next))) return false;
      if (before && before->next() != at) return false;
      if (beyond == loop->start()) return true;
      at = beyond;
    }
    return true;
  }

  // An open chain counts from its start both ways.
  bool ring_closes(LOOP const* loop) {
    COEDGE const* const start = loop->start();
    if (!start) return true;
    if (!follow(loop, start, true)) return false;
    // In a closed ring A, B, C the walk forward has already listed C, the one before A. Only in an
    // open chain is it still unlisted, and then the rest is walked backwards from there.
    return !start->previous() || listed_.contains(start->previous()) || follow(loop, start->previous(), false);
  }

  bool partners_close(EDGE const* edge) {
    COEDGE const* at = edge->coedge();
    if (!at) return true;
    do {
      if (at->edge() != edge || !partnered_.insert(at).second) return false;
      at = at->partner();
    } while (at && at != edge->coedge());
    // A null partner is right only for a lone coedge, which may also be its own partner. If A
    // leads to B and B to nothing, the walk ends at null though A has a partner, and the edge
    // fails.
    return at || !edge->coedge()->partner();
  }

  // Any other range can be worked with, but to follow such an edge could take for ever.
  static bool winds(EDGE const* edge) {
    constexpr double most_periods = 2.0;
    if (!edge->geometry() || !edge->has_given_range()) return false;
    double const period = edge->geometry()->equation().natural_period();
    // With a period of 6.28, a range of length 12 passes and one of 13 does not. A curve whose
    // period is zero never counts as winding.
    return period > 0.0 && edge->param_range().length() > most_periods * period;
  }

  static bool leads_to_own_edges(VERTEX const* vertex) {
    for (int i = 0; i < vertex->count_edges(); ++i) {
      EDGE const* const edge = vertex->edge(i);
      // Being at either end is enough, and empty entries are passed over.
      if (edge && edge->start() != vertex && edge->end() != vertex) return false;
    }
    return true;
  }

  std::unordered_set<ENTITY const*> listed_;     // by their owners
  std::unordered_set<ENTITY const*> partnered_;  // in the rings of their edges
};

}  // namespace

char const* contradiction_in_links(std::span<ENTITY* const> entities) { return link_reader().read(entities); }

}  // namespace qel
