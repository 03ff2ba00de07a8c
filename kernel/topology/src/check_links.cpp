// The checker's first level: what can be told without looking at any geometry.
#include <algorithm>

#include "kernel/topology/linking.hpp"
#include "kernel/topology/src/edge_path.hpp"
#include "kernel/topology/src/fault_log.hpp"

namespace qel {

namespace {

// Every test of liveness takes a missing pointer and a lost entity alike, so a caller need not
// tell them apart.
bool is_live(ENTITY const* entity) { return entity && !entity->is_lost(); }

// Has no curve and returns to its own vertex. Such an edge is spared the tests for a curve and for
// free edges, and is left out of the Euler count.
bool is_apex(EDGE const* edge) { return !edge->geometry() && edge->start() == edge->end(); }

class link_checker {
 public:
  link_checker(BODY const* body, fault_log& log) : body_(body), log_(log) {}

  // The order matters. Walking the lumps and wires fills seen_, which the check of each edge then
  // consults, and each stage follows pointers that an earlier one has found sound. Hence it stops
  // as soon as the log is no longer clean.
  void run() {
    if (!is_live(body_)) return broken(body_, "does not exist");
    for (LUMP const* lump : members(body_, body_->lump())) check(lump);
    if (!log_.clean()) return;
    for (WIRE const* wire : wires_of(body_)) check(wire);
    if (!log_.clean()) return;
    std::vector<EDGE*> const edges = edges_of(body_);
    for (EDGE const* edge : edges) check(edge);
    if (log_.clean()) check_vertices(edges);
    if (!log_.clean()) return;
    for (SHELL const* shell : shells_of(body_)) {
      check_connected(shell);
      if (log_.clean()) check_euler_formula(shell);
    }
  }

 private:
  void broken(ENTITY const* entity, char const* complaint, ENTITY const* other = nullptr) {
    log_.add(fault_kind::broken_link, entity, complaint, other);
  }

  // Each entity may be met once only.
  bool admit(ENTITY* entity, ENTITY const* owner) {
    if (entity->is_lost()) {
      broken(owner, "leads to", entity);
    } else if (seen_.contains(entity)) {
      broken(entity, "is listed twice");
    } else if (entity->owner() != owner) {
      broken(entity, "does not name its owner,", owner);
    } else {
      // Adding the entity is what makes a second meeting count as a repeat.
      return seen_.add(entity) >= 0;
    }
    return false;
  }

  // Admits the whole chain before the caller descends into it. A chain that runs back into itself
  // still ends: for A, B, A the second A is refused, and A and B are returned.
  template <class Entity>
  std::vector<Entity const*> members(ENTITY const* owner, Entity* first) {
    std::vector<Entity const*> list;
    for (Entity* at = first; at && admit(at, owner); at = at->next()) list.push_back(at);
    return list;
  }

  void check(LUMP const* lump) {
    if (!lump->shell()) broken(lump, "has no shell");
    for (SHELL const* shell : members(lump, lump->shell())) {
      if (!shell->face() && !shell->wire()) broken(shell, "is empty");
      for (FACE const* face : members(shell, shell->face())) check(face);
    }
  }

  void check(FACE const* face) {
    // The loops are still checked, but the fault keeps run() from reaching check(EDGE), which
    // reads the surface without testing it.
    if (!is_live(face->geometry())) log_.add(fault_kind::missing_geometry, face, "has no surface");
    for (LOOP const* loop : members(face, face->loop())) check(loop);
  }

  void check(LOOP const* loop) {
    if (!loop->start()) return broken(loop, "has no coedge");
    COEDGE* coedge = loop->start();
    do {
      // Has to come first, as the lines below compare vertices that has_ends has to find. A coedge
      // met before ends the walk here.
      if (!admit(coedge, loop) || !has_ends(coedge)) return;
      COEDGE* next = coedge->next();
      if (!next || next->previous() != coedge) return broken(coedge, "is not what its next coedge leads back to");
      if (next->start() != coedge->end()) return broken(coedge, "does not end at the start of", next);
      coedge = next;
    } while (coedge != loop->start());
  }

  void check(WIRE const* wire) {
    for (COEDGE* coedge : coedges_of(wire)) {
      if (admit(coedge, wire)) has_ends(coedge);
    }
  }

  // Logs its own complaint, so a caller needs the result only to decide whether to go on.
  bool has_ends(COEDGE const* coedge) {
    if (!is_live(coedge->edge())) {
      broken(coedge, "has no edge");
    } else if (!is_live(coedge->start()) || !is_live(coedge->end())) {
      broken(coedge->edge(), "lacks a vertex");
    } else if (std::ranges::count(partner_ring_of(coedge->edge()), coedge) == 0) {
      broken(coedge, "is not among the coedges of", coedge->edge());
    } else {
      return true;
    }
    return false;
  }

  void check(EDGE const* edge) {
    std::vector<COEDGE*> const ring = partner_ring_of(edge);
    // The last coedge must lead back to the first, while one that is alone must have no partner at
    // all.
    if (ring.back()->partner() != (ring.size() > 1 ? ring.front() : nullptr))
      return broken(edge, "has an open ring of partners");
    // Two faces that run along the edge in opposite ways give 2 uses and a balance of 0. If both
    // run forward the balance is 2, and a single face gives 1 use, a free edge.
    int uses = 0, balance = 0;
    for (COEDGE const* coedge : ring) {
      if (coedge->edge() != edge || !seen_.contains(coedge)) return broken(edge, "has a coedge from elsewhere");
      if (!coedge->face()) continue;
      if (edge->geometry() && coedge->face()->geometry()->equation().parametric() && !is_live(coedge->geometry())) {
        log_.add(fault_kind::missing_geometry, edge, "has no parameter curve on", coedge->face());
      }
      // A double-sided face bounds no solid, so it may end at an edge without a neighbour.
      if (coedge->face()->sides() == double_sided) continue;
      ++uses;
      balance += coedge->sense() == FORWARD ? 1 : -1;
    }
    if (is_apex(edge)) return;
    if (!is_live(edge->geometry())) log_.add(fault_kind::missing_geometry, edge, "has no curve");
    // An odd number of uses can never balance, so it is reported as a free edge alone.
    if (uses % 2 != 0) {
      log_.add(fault_kind::open_shell, edge, "is a free edge of", ring.front()->face(), place_of(edge));
    } else if (balance != 0) {
      log_.add(fault_kind::misoriented_edge, edge, "is run along the same way by its faces", nullptr, place_of(edge));
    }
  }

  // Halfway along the chord, which need not lie on the curve. The points are tested here because
  // check_vertices has not yet run.
  static std::optional<QELposition> place_of(EDGE const* edge) {
    if (!has_point(edge->start()) || !has_point(edge->end())) return std::nullopt;
    return interpolate(0.5, edge->start_pos(), edge->end_pos());
  }

  void check_vertices(std::vector<EDGE*> const& edges) {
    ENTITY_LIST const known(edges);
    ENTITY_LIST vertices;
    std::vector<std::size_t> valence;
    for (EDGE const* edge : edges) {
      for (VERTEX* vertex : vertices_of(edge)) {
        std::size_t const index = vertices.add(vertex);
        // Grows only for a vertex not met before, whose count starts at zero.
        valence.resize(std::max(valence.size(), index + 1));
        ++valence[index];
      }
    }
    for (int i = 0; i < vertices.count(); ++i) {
      auto const* vertex = static_cast<VERTEX const*>(vertices[i]);
      if (!is_live(vertex->geometry())) log_.add(fault_kind::missing_geometry, vertex, "has no point");
      bool sound = true;
      for (int k = 0; k < vertex->count_edges(); ++k) {
        EDGE const* edge = vertex->edge(k);
        sound &= known.contains(edge) && (edge->start() == vertex || edge->end() == vertex);
      }
      // The edges a vertex records are just ways in. From them edges_around must reach as many
      // edges as were counted from the edges' own ends.
      if (!sound) {
        broken(vertex, "records an edge that is not at it");
      } else if (edges_around(vertex).size() != valence[i]) {
        broken(vertex, "does not lead to all its edges");
      }
    }
  }

  void check_connected(SHELL const* shell) {
    ENTITY_LIST reached{shell->face()};
    // The list grows while it is walked, so the faces added below are visited in turn until no new
    // one turns up.
    for (ENTITY const* entity : reached) {
      auto const* face = entity_cast<FACE>(entity);
      if (face && face->shell() != shell)
        return log_.add(fault_kind::disconnected_shell, shell, "is joined to", face->shell());
      for (COEDGE* coedge : coedges_of(entity)) {
        if (coedge->partner()) reached.add(coedge->partner()->face());
        // Partners lead only across edges. Faces that touch at a mere vertex are reached through
        // one that records several edges.
        if (coedge->start()->count_edges() > 1) reached.add(faces_around(coedge->start()));
      }
    }
    for (FACE const* face : faces_of(shell)) {
      // The walk does not follow wires, so a shell that has one is let off.
      if (!reached.contains(face) && !shell->wire())
        return log_.add(fault_kind::disconnected_shell, shell, "has no way to", face);
    }
  }

  // For a closed manifold, V - E + 2F - L is 2 less twice the number of handles.
  void check_euler_formula(SHELL const* shell) {
    std::vector<VERTEX*> const vertices = vertices_of(shell);
    if (shell->wire() || std::ranges::any_of(vertices, [](VERTEX const* vertex) { return vertex->count_edges() > 1; }))
      return;
    // Edges are taken off one by one below. A cube gives 8 + 12 - 6 = 14, less 12 edges is 2. With
    // a square hole right through it, 16 + 20 - 12 - 24 = 0, for one handle.
    std::ptrdiff_t characteristic =
        std::ssize(vertices) + 2 * std::ssize(faces_of(shell)) - std::ssize(loops_of(shell));
    for (EDGE const* edge : edges_of(shell)) {
      if (is_apex(edge)) continue;
      COEDGE const* partner = edge->coedge()->partner();
      // The formula holds only where exactly two coedges run opposite ways, so any other edge ends
      // the check without a complaint.
      if (!partner || partner->partner() != edge->coedge() || partner->sense() == edge->coedge()->sense()) return;
      --characteristic;
    }
    if (characteristic > 2 || characteristic % 2 != 0) {
      log_.add(fault_kind::euler_formula, shell, "has the Euler characteristic " + std::to_string(characteristic));
    }
  }

  BODY const* body_;
  fault_log& log_;
  // Holds what admit has let through, from lumps down to coedges. Edges and vertices stay out,
  // since they are rightly met more than once.
  ENTITY_LIST seen_;
};

}  // namespace

void check_links(BODY const* body, fault_log& log) { link_checker(body, log).run(); }

}  // namespace qel
