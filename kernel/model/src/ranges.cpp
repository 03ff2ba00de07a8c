#include "kernel/model/ranges.hpp"

#include <algorithm>

#include "kernel/model/entity_list.hpp"
#include "kernel/model/src/links.hpp"

namespace qel {

namespace {

template <class T>
T* as(ENTITY const* entity) {
  return const_cast<T*>(entity_cast<T>(entity));
}

template <class T>
std::vector<T*> only(T* entity) {
  return entity ? std::vector<T*>{entity} : std::vector<T*>();
}

// What `related` gives for each source, be it one entity or several, without nulls and repeats.
template <class T, class Source, class Related>
std::vector<T*> gather(std::vector<Source*> const& sources, Related related) {
  ENTITY_LIST found;
  for (Source* source : sources) found.add(related(source));
  return found.array<T>();
}

// The members of each holder's list. None can come twice while all name their holder, which spares the look-ups.
template <class T, class Holder>
std::vector<T*> members_of(std::vector<Holder*> const& holders, T* (Holder::*first)() const) {
  if (holders.size() == 1) return list_from((holders.front()->*first)());
  std::vector<T*> members;
  members.reserve(holders.size());
  bool sound = true;
  for (Holder const* holder : holders) {
    auto const add = [&](T* member) {
      sound = sound && member->owner() == holder;
      members.push_back(member);
    };
    sound = walk_links<&T::next>((holder->*first)(), add) && sound;
  }
  if (!sound) members = ENTITY_LIST(members).array<T>();
  return members;
}

// The entities of one class that hold or surround another.
template <class T>
std::vector<T*> owners_of_type(std::vector<COEDGE*> const& coedges) {
  return gather<T>(coedges, [](ENTITY* entity) {
    while (entity && !is_a<T>(entity)) entity = entity->owner();
    return entity;
  });
}

template <class T>
std::vector<T*> above(ENTITY const* entity) {
  if (is_VERTEX(entity)) {
    std::vector<COEDGE*> coedges = coedges_leaving(as<VERTEX>(entity));
    // At the end of a wire or of an open chain nothing leaves.
    for (COEDGE* coedge : coedges_of(entity)) coedges.push_back(coedge);
    return owners_of_type<T>(coedges);
  }
  if (is_EDGE(entity)) return owners_of_type<T>(coedges_of(entity));
  if (!is_COEDGE(entity) && !is_LOOP(entity) && !is_FACE(entity) && !is_WIRE(entity) && !is_SHELL(entity)) return {};
  while (entity && !is_a<T>(entity)) entity = entity->owner();
  return only(as<T>(entity));
}

// Of a body that has just one.
SHELL* sole_shell_of(ENTITY const* entity) {
  BODY const* const body = as<BODY>(entity);
  SHELL* const shell = body && body->lump() && !body->lump()->next() ? body->lump()->shell() : nullptr;
  return shell && !shell->next() ? shell : nullptr;
}

// A sheet under construction has very many lumps, most of a single face. False, with the list left unfinished, if any
// has another number of shells than one, or a member that does not name its holder.
bool add_faces_of_plain_lumps(BODY const* body, std::vector<FACE*>& faces) {
  bool plain = true;
  LUMP const* last_lump = nullptr;
  any_link<&LUMP::next>(body->lump(), [&](LUMP const* lump) {
    SHELL const* const shell = (last_lump = lump)->shell();
    plain = lump->body() == body && shell && !shell->next() && shell->lump() == lump;
    if (!plain) return true;
    FACE* last = nullptr;
    any_link<&FACE::next>(shell->face(), [&](FACE* face) {
      plain = face->shell() == shell;
      faces.push_back(last = face);
      return !plain;
    });
    plain = plain && (!last || !last->next());
    return !plain;
  });
  return plain && (!last_lump || !last_lump->next());
}

bool holds_shells(ENTITY const* entity) { return is_BODY(entity) || is_LUMP(entity); }

bool holds_faces(ENTITY const* entity) { return holds_shells(entity) || is_SHELL(entity); }

// The usual case, in which no coedge can come twice: every ring closes, and its members all name their holder. False,
// with the list left unfinished, otherwise.
bool add_sound_rings(FACE const* face, std::vector<COEDGE*>& coedges) {
  bool sound = true;
  auto const add_ring = [&](LOOP const* loop) {
    auto const add = [&](COEDGE* coedge) {
      sound = sound && coedge->owner() == loop && coedge->next();
      coedges.push_back(coedge);
    };
    sound = walk_links<&COEDGE::next>(loop->start(), add) && sound && loop->face() == face;
  };
  return walk_links<&LOOP::next>(face->loop(), add_ring) && sound;
}

// The usual case, in which no edge has the face on both sides. False, with the list left unfinished, otherwise.
bool add_edges_met_once(FACE const* face, std::vector<COEDGE*> const& coedges, std::vector<EDGE*>& edges) {
  edges.reserve(coedges.size());
  for (COEDGE const* coedge : coedges) {
    EDGE* const edge = coedge->edge();
    COEDGE const* const partner = coedge->partner();
    if (!edge || coedge->face() != face || (edge->coedge() != coedge && edge->coedge() != partner)) return false;
    if (partner && (partner->partner() != coedge || partner->face() == face)) return false;
    edges.push_back(edge);
  }
  return true;
}

constexpr std::size_t usual_count = 8;  // round a vertex

// An ordered set that is quicker than an ENTITY_LIST for the few entities round a vertex.
template <class T>
bool add_new(std::vector<T*>& few, T* entity) {
  for (T const* known : few) {
    if (known == entity) return false;
  }
  if (few.empty()) few.reserve(usual_count);
  few.push_back(entity);
  return true;
}

class vertex_walk {
 public:
  explicit vertex_walk(VERTEX const* vertex) : vertex_(vertex) {
    bool simple = true;
    int const fans = is_VERTEX(vertex) ? vertex->count_edges() : 0;
    for (int index = 0; index < fans; ++index) simple &= walk_fan(vertex->edge(index));
    if (!simple) add_connected();
  }

  std::vector<EDGE*> edges;
  std::vector<COEDGE*> leaving;

 private:
  bool leaves(COEDGE const* coedge) const { return coedge && coedge->start() == vertex_; }
  bool arrives(COEDGE const* coedge) const { return coedge && coedge->end() == vertex_; }

  void add_edge_of(COEDGE const* coedge) {
    if (leaves(coedge) || arrives(coedge)) add_new(edges, coedge->edge());
  }

  // False for one that does not leave the vertex or has been met.
  bool visit(COEDGE* coedge) {
    if (!leaves(coedge)) {
      if (arrives(coedge)) add_new(edges, coedge->edge());
      return false;
    }
    if (!add_new(leaving, coedge)) return false;
    add_new(edges, coedge->edge());
    return true;
  }

  static bool paired(COEDGE const* coedge) { return !coedge->partner() || coedge->partner()->partner() == coedge; }

  // True when the fan closes, or is open at both ends, with no more than two coedges on any edge, so that nothing can
  // have been missed.
  bool walk_fan(EDGE* recorded) {
    if (recorded->is_lost()) return true;
    add_new(edges, recorded);
    COEDGE* first = nullptr;
    COEDGE* arriving = nullptr;
    walk_links<&COEDGE::partner>(recorded->coedge(), [&](COEDGE* coedge) {
      if (!first && leaves(coedge)) first = coedge;
      if (!arriving && arrives(coedge)) arriving = coedge;
    });

    bool manifold = true;
    bool orderly = recorded->coedge() && first != arriving && paired(recorded->coedge()) && recorded->coedge()->loop();
    COEDGE* coedge = first;
    while (visit(coedge)) {
      COEDGE* const before = coedge->previous();
      orderly = orderly && before && before->next() == coedge && arrives(before) && paired(before);
      coedge = arrives(before) ? before->partner() : nullptr;
      if (!coedge) add_edge_of(before);  // Otherwise the two have it in common.
      manifold = manifold && coedge && coedge->partner() == before;
      if (coedge == first && manifold) return true;
    }
    orderly = orderly && !coedge;
    while (arrives(arriving) && visit(arriving->next())) {
      COEDGE* const after = arriving->next();
      orderly = orderly && paired(after) && after->previous() == arriving;
      arriving = after->partner();
    }
    return orderly && !arriving;
  }

  // Wires, and edges with more than two coedges, have no order to follow.
  void add_connected() {
    for (std::size_t i = 0; i < edges.size(); ++i) {
      walk_links<&COEDGE::partner>(edges[i]->coedge(), [this](COEDGE* coedge) {
        visit(coedge);
        if (leaves(coedge)) add_edge_of(coedge->previous());
        if (arrives(coedge)) add_edge_of(coedge->next());
      });
    }
  }

  VERTEX const* vertex_;
};

// As above<FACE> gives them, for what is asked most often.
std::vector<FACE*> faces_at(ENTITY const* entity) {
  std::vector<FACE*> faces;
  auto const add_face_of = [&](COEDGE const* coedge) {
    if (coedge->face()) add_new(faces, coedge->face());
  };
  if (EDGE const* edge = as<EDGE>(entity)) {
    walk_links<&COEDGE::partner>(edge->coedge(), add_face_of);
    return faces;
  }
  vertex_walk const walk(as<VERTEX>(entity));
  std::ranges::for_each(walk.leaving, add_face_of);
  for (EDGE const* edge : walk.edges) walk_links<&COEDGE::partner>(edge->coedge(), add_face_of);
  return faces;
}

}  // namespace

std::vector<COEDGE*> ring_of(COEDGE const* coedge) {
  if (!is_COEDGE(coedge)) return {};
  auto* const first = const_cast<COEDGE*>(coedge);
  std::vector<COEDGE*> ring = list_from(first);
  if (ring.empty() || ring.back()->next() == first) return ring;
  ENTITY_LIST chain(ring);
  chain.add(chain_from<&COEDGE::previous>(first));
  return chain.array<COEDGE>();
}

std::vector<COEDGE*> connected_coedges(COEDGE* first) {
  ENTITY_LIST found(ring_of(first));
  for (ENTITY* entry : found) {
    found.add(static_cast<COEDGE*>(entry)->next());
    found.add(static_cast<COEDGE*>(entry)->previous());
  }
  return found.array<COEDGE>();
}

std::vector<COEDGE*> partners_of(COEDGE const* coedge) {
  if (!is_COEDGE(coedge) || !coedge->partner()) return {};
  std::vector<COEDGE*> ring = chain_from<&COEDGE::partner>(const_cast<COEDGE*>(coedge));
  if (!ring.empty()) ring.erase(ring.begin());
  return ring;
}

std::vector<EDGE*> edges_around(VERTEX const* vertex) { return vertex_walk(vertex).edges; }

std::vector<COEDGE*> coedges_leaving(VERTEX const* vertex) { return vertex_walk(vertex).leaving; }

std::vector<LUMP*> lumps_of(ENTITY const* entity) {
  if (BODY* body = as<BODY>(entity)) return list_from(body->lump());
  return is_LUMP(entity) ? only(as<LUMP>(entity)) : above<LUMP>(entity);
}

std::vector<SHELL*> shells_of(ENTITY const* entity) {
  if (SHELL* const sole = sole_shell_of(entity)) return {sole};
  if (!holds_shells(entity)) return above<SHELL>(entity);
  return members_of(lumps_of(entity), &LUMP::shell);
}

std::vector<WIRE*> wires_of(ENTITY const* entity) {
  if (!holds_faces(entity)) return above<WIRE>(entity);
  ENTITY_LIST wires;
  if (BODY* body = as<BODY>(entity)) wires.add(list_from(body->wire()));
  for (SHELL* shell : shells_of(entity)) wires.add(list_from(shell->wire()));
  return wires.array<WIRE>();
}

std::vector<FACE*> faces_of(ENTITY const* entity) {
  if (SHELL const* const sole = sole_shell_of(entity)) return list_from(sole->face());
  if (std::vector<FACE*> faces; is_BODY(entity) && add_faces_of_plain_lumps(as<BODY>(entity), faces)) return faces;
  if (is_EDGE(entity) || is_VERTEX(entity)) return faces_at(entity);
  if (!holds_faces(entity)) return above<FACE>(entity);
  return members_of(shells_of(entity), &SHELL::face);
}

std::vector<LOOP*> loops_of(ENTITY const* entity) {
  if (FACE* face = as<FACE>(entity)) return list_from(face->loop());
  if (!holds_faces(entity)) return above<LOOP>(entity);
  return members_of(faces_of(entity), &FACE::loop);
}

std::vector<COEDGE*> coedges_of(ENTITY const* entity) {
  int const kind = entity ? entity->identity(1) : 0;
  if (kind == LOOP_TYPE) return ring_of(static_cast<LOOP const*>(entity)->start());
  if (kind == EDGE_TYPE) return chain_from<&COEDGE::partner>(static_cast<EDGE const*>(entity)->coedge());
  if (kind == FACE_TYPE) {
    auto const* face = static_cast<FACE const*>(entity);
    if (face->loop() && !face->loop()->next()) return ring_of(face->loop()->start());
    if (std::vector<COEDGE*> coedges; add_sound_rings(face, coedges)) return coedges;
    return gather<COEDGE>(loops_of(face), coedges_of);
  }
  if (VERTEX* vertex = as<VERTEX>(entity)) return gather<COEDGE>(edges_around(vertex), coedges_of);
  if (WIRE* wire = as<WIRE>(entity)) return connected_coedges(wire->coedge());
  if (!holds_faces(entity)) return only(as<COEDGE>(entity));
  std::vector<FACE*> const faces = faces_of(entity);
  std::vector<WIRE*> const wires = wires_of(entity);
  std::vector<COEDGE*> sound;
  if (wires.empty() && std::ranges::all_of(faces, [&](FACE const* face) { return add_sound_rings(face, sound); }))
    return sound;
  ENTITY_LIST coedges;
  for (FACE* face : faces) coedges.add(coedges_of(face));
  for (WIRE* wire : wires) coedges.add(coedges_of(wire));
  return coedges.array<COEDGE>();
}

std::vector<EDGE*> edges_of(ENTITY const* entity) {
  if (is_EDGE(entity)) return only(as<EDGE>(entity));
  if (is_VERTEX(entity)) return edges_around(as<VERTEX>(entity));
  std::vector<COEDGE*> const coedges = coedges_of(entity);
  if (std::vector<EDGE*> edges; is_FACE(entity) && add_edges_met_once(as<FACE>(entity), coedges, edges)) return edges;
  return gather<EDGE>(coedges, [](COEDGE* coedge) { return coedge->edge(); });
}

std::vector<VERTEX*> vertices_of(ENTITY const* entity) {
  if (is_VERTEX(entity)) return only(as<VERTEX>(entity));
  ENTITY_LIST vertices;
  auto const add_ends = [&](auto const* link) {
    vertices.add(link->start());
    vertices.add(link->end());
  };
  if (EDGE* edge = as<EDGE>(entity)) {
    add_ends(edge);
  } else {
    for (COEDGE* coedge : coedges_of(entity)) add_ends(coedge);
  }
  return vertices.array<VERTEX>();
}

}  // namespace qel
