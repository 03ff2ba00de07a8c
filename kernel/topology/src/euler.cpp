// The links of a small body could be mended by walking its lists. But a sheet is built up of thousands of faces and
// lumps, one operation at a time, and each would walk past all the others. So a walk here starts as near as it can, and
// goes along the shorter of two lists.
#include "kernel/topology/euler.hpp"

#include <algorithm>

#include "kernel/base/messages/topology.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/linking.hpp"
#include "kernel/topology/src/edge_path.hpp"

namespace qel {

namespace {

bool stands_for_point(COEDGE const* coedge) {
  return coedge->next() == coedge && !coedge->partner() && !coedge->edge()->geometry() &&
         coedge->start() == coedge->end();
}

void require_in_loop(COEDGE const* coedge) {
  if (!coedge || !coedge->edge() || !coedge->loop()) sys_error(TOPO_BAD_EULER_INPUT);
}

// The head of a singly linked list once the entity is out of it. A list that runs in a circle is given up on.
template <class Entity>
Entity* without(Entity* head, Entity* entity) {
  if (head == entity) return entity->next();
  long steps_left = live_entity_count();
  for (Entity* at = head; at && steps_left-- > 0; at = at->next()) {
    if (at->next() != entity) continue;
    at->set_next(entity->next());
    break;
  }
  return head;
}

// Takes over a coedge that stood for a point, or else makes one.
COEDGE* coedge_for(EDGE* edge, relative_sense sense, COEDGE* point, LOOP* loop, PCURVE* geometry) {
  COEDGE* coedge = point ? point : new COEDGE;
  if (point) {
    EDGE* placeholder = point->edge();
    placeholder->start()->replace_edge(placeholder, edge);
    point->set_edge(edge);
    placeholder->lose();
  }
  coedge->set_sense(sense);
  coedge->set_loop(loop);
  coedge->set_geometry(geometry);
  return coedge;
}

void move_loops(FACE* from, FACE* to) {
  std::vector<LOOP*> const loops = loops_of(from);
  from->set_loop(nullptr);
  for (LOOP* loop : loops) add_loop(to, loop);
}

bool comes_soon_after(LUMP const* first, LUMP const* lump) {
  constexpr int soon = 16;
  for (int i = 0; i < soon && first; ++i) {
    first = first->next();
    if (first == lump) return true;
  }
  return false;
}

// A lump leaves its list by a walk to the one before it. A sheet that is being built has thousands of lumps, but those
// that meet are often neighbours, so the walk starts at the one that stays if it can.
void absorb_lump(LUMP* kept, LUMP* going) {
  if (!kept->attrib() && !going->attrib() && comes_soon_after(going, kept)) std::swap(kept, going);
  for (SHELL* shell : shells_of(going)) {
    shell->set_lump(kept);
    shell->set_next(kept->shell());
    kept->set_shell(shell);
  }
  going->set_shell(nullptr);
  if (!comes_soon_after(kept, going)) return remove_lump(going);
  without(kept, going);
  going->lose();
}

// Whether one walk goes on long after the other has ended. Each takes a step, or answers false.
template <class Long, class Short>
bool outlasts(Long go_on, Short other) {
  constexpr int long_after = 32;
  for (long steps_left = live_entity_count(); other(); --steps_left) {
    if (steps_left <= 0 || !go_on()) return false;
  }
  for (int i = 0; i < long_after; ++i) {
    if (!go_on()) return false;
  }
  return true;
}

auto along_ring(COEDGE const* start) {
  return [start, at = start]() mutable {
    at = at ? at->next() : nullptr;
    return at && at != start;
  };
}

auto along_faces(SHELL const* shell) {
  return [at = shell->face()]() mutable {
    at = at ? at->next() : nullptr;
    return at != nullptr;
  };
}

bool bare(SHELL const* shell) { return !shell->attrib() && !(shell->lump() && shell->lump()->attrib()); }

// A shell that is far smaller goes into the other even so: a sheet may grow by thousands of faces, one at a time.
void absorb_shell(SHELL* kept, SHELL* going) {
  if (bare(kept) && bare(going) && outlasts(along_faces(going), along_faces(kept))) std::swap(kept, going);
  for (FACE* face : faces_of(going)) add_face(kept, face);
  for (WIRE* wire : wires_of(going)) {
    wire->set_shell(kept);
    wire->set_next(kept->wire());
    kept->set_wire(wire);
  }
  going->set_face(nullptr);
  going->set_wire(nullptr);
  if (kept->lump() && going->lump() && kept->lump() != going->lump()) absorb_lump(kept->lump(), going->lump());
  remove_shell(going);
}

void absorb_face(FACE* kept, FACE* going) {
  kept->backup();  // It grows, though its own fields may stay as they are.
  if (!going || !kept || going == kept) return;
  move_loops(going, kept);
  SHELL *shell = going->shell(), *kept_shell = kept->shell();
  remove_face(going);
  if (shell && kept_shell && shell != kept_shell) absorb_shell(kept_shell, shell);
}

// Loses a loop whose coedges have gone to another, and its face if that is another too.
void absorb_loop(LOOP* kept, LOOP* going) {
  FACE* const face = going->face();
  remove_loop(going);
  absorb_face(kept->face(), face);
}

// Puts a loop without a face where another was, which is left without one.
void replace_loop(LOOP* old, LOOP* fresh) {
  FACE* const face = old->face();
  for (LOOP* loop : loops_of(face)) {
    if (loop->next() == old) loop->set_next(fresh);
  }
  if (face && face->loop() == old) face->set_loop(fresh);
  fresh->set_next(old->next());
  fresh->set_face(face);
  old->set_next(nullptr);
  old->set_face(nullptr);
}

// For a loop that has lost some coedges, or been given all of a ring: it starts where it did if it can.
void keep_start(LOOP* loop, COEDGE* start, COEDGE* otherwise) {
  loop->set_start(start && start->owner() == loop ? start : otherwise);
  if (loop->face()) loop->face()->drop_bound_of(loop);
}

// Of two rings the far longer one keeps the old loop, so that only the other's coedges change.
void split_off_face(LOOP* loop, COEDGE* leaving, COEDGE* staying, SURFACE* surface) {
  FACE const* const old_face = loop->face();
  COEDGE* const old_start = loop->start();
  LOOP* gone = nullptr;
  if (!loop->attrib() && outlasts(along_ring(leaving), along_ring(staying))) {
    auto* const rest = new LOOP(staying);
    replace_loop(loop, rest);
    keep_start(rest, old_start, staying);
    loop->set_start(leaving);
    gone = loop;
  } else {
    gone = new LOOP(leaving);
    if (outlasts(along_ring(staying), along_ring(leaving))) {
      keep_start(loop, old_start, staying);
    } else {
      claim_ring(loop, staying);
    }
  }
  auto* face = new FACE(gone, nullptr, surface);
  if (old_face) {
    face->set_sides(old_face->sides());
    face->set_cont(old_face->cont());
    if (old_face->shell()) add_face(old_face->shell(), face);
  }
}

// The coedges of two loops are in one ring, where those of the first lead up to `joined` and those of the second follow
// it. Again the far longer part keeps its loop, but the first loop's face and start stay.
void join_loops(LOOP* first, LOOP* second, COEDGE* joined) {
  auto const along = [joined](LOOP const* loop, COEDGE* (COEDGE::*step)() const) {
    return [loop, step, at = joined]() mutable {
      at = at ? (at->*step)() : nullptr;
      return at && at->owner() == loop;
    };
  };
  auto const along_first = along(first, &COEDGE::previous), along_second = along(second, &COEDGE::next);
  COEDGE* const start = first->start();
  if (outlasts(along_first, along_second)) {
    for (COEDGE* at = joined->next(); at && at->owner() == second; at = at->next()) at->set_loop(first);
    keep_start(first, start, joined);
  } else if (!first->attrib() && !second->attrib() && outlasts(along_second, along_first)) {
    for (COEDGE* at = joined; at && at->owner() == first; at = at->previous()) at->set_loop(second);
    FACE* const going = second->face();
    extract_loop(second);
    replace_loop(first, second);
    keep_start(second, start, joined);
    first->lose();
    return absorb_face(second->face(), going);
  } else {
    claim_ring(first, joined);
  }
  absorb_loop(first, second);
}

// `joined` and `rest` are on the rings that a new link from the first loop to the second has left.
void regroup_loops(LOOP* first, LOOP* second, COEDGE* joined, COEDGE* rest, SURFACE* surface) {
  first == second ? split_off_face(first, joined, rest, surface) : join_loops(first, second, joined);
}

COEDGE* bridge(COEDGE* from, COEDGE* to, SURFACE* surface) {
  VERTEX* kept = to->start();
  if (from->end() != kept) fuse_vertices(kept, from->end());
  if (from->next() == to) return from;

  vertex_records records;
  records.note(kept);
  COEDGE *after_from = from->next(), *before_to = to->previous();
  link_coedges(from, to);
  link_coedges(before_to, after_from);
  regroup_loops(from->loop(), to->loop(), from, after_from, surface);
  records.settle();
  return from;
}

void lose_coedges(std::vector<COEDGE*> const& coedges) {
  vertex_records records;
  for (COEDGE* coedge : coedges) records.note(coedge->edge());
  std::vector<EDGE*> unused;
  for (COEDGE* coedge : coedges) {
    EDGE* edge = coedge->edge();
    if (!edge) continue;
    std::vector<COEDGE*> ring = partner_ring_of(edge);
    // A coedge may name an edge that does not lead back to it.
    if (std::erase(ring, coedge) == 0 && !ring.empty()) continue;
    set_partner_ring(edge, ring);
    if (ring.empty() && std::ranges::count(unused, edge) == 0) unused.push_back(edge);
  }
  records.settle();
  for (COEDGE* coedge : coedges) coedge->lose();
  for (EDGE* edge : unused) edge->lose();
}

// The coedges are in different loops. Returns a coedge of the joined ring, if any is left.
COEDGE* join_rings(COEDGE* a, COEDGE* b) {
  bool const a_alone = a->next() == a, b_alone = b->next() == b;
  if (a_alone && b_alone) return nullptr;
  COEDGE *before_a = a->previous(), *after_a = a->next(), *before_b = b->previous(), *after_b = b->next();
  if (!a_alone) link_coedges(before_a, b_alone ? after_a : after_b);
  if (!b_alone) link_coedges(before_b, a_alone ? after_b : after_a);
  return b_alone ? after_a : after_b;
}

// The coedges are in one loop. Returns a coedge of each ring that is left.
std::vector<COEDGE*> part_ring(COEDGE* a, COEDGE* b) {
  std::vector<COEDGE*> rings;
  for (auto const& [first, second] : {std::pair(a, b), std::pair(b, a)}) {
    if (first->next() == second) continue;
    link_coedges(second->previous(), first->next());
    if (first->next()) rings.push_back(first->next());
  }
  return rings;
}

// The tip of a spur, if it is an apex of the face, which then needs a loop of its own.
std::optional<QELposition> apex_at_tip(COEDGE const* a, COEDGE const* b) {
  if (!is_cone(surface_or_null(a->face()))) return std::nullopt;
  if (a->next() == b && coedge_start_at_apex(b)) return coedge_start_pos(b);
  if (b->next() == a && coedge_start_at_apex(a)) return coedge_start_pos(a);
  return std::nullopt;
}

}  // namespace

LUMP* minlump(QELposition const& position, BODY* body) {
  auto* lump = new LUMP(new SHELL(new FACE(make_point_loop(new VERTEX(new APOINT(position))))));
  if (body) add_lump(body, lump);
  return lump;
}

COEDGE* adev(COEDGE* from, APOINT* point, CURVE* geometry, SURFACE* /*surface*/, PCURVE* pcurve,
             PCURVE* partner_pcurve) {
  require_in_loop(from);
  bool const at_point = stands_for_point(from);
  auto* edge = new EDGE(nullptr, nullptr, geometry);
  attach_edge(edge, from->end(), new VERTEX(point));

  COEDGE* const after_from = from->next();
  COEDGE* out = coedge_for(edge, FORWARD, at_point ? from : nullptr, from->loop(), pcurve);
  COEDGE* back = coedge_for(edge, REVERSED, nullptr, from->loop(), partner_pcurve);
  set_partner_ring(edge, std::array{out, back});
  if (!at_point) link_coedges(from, out);
  link_coedges(out, back);
  link_coedges(back, after_from);
  return out;
}

COEDGE* aded(COEDGE* from, COEDGE* to, CURVE* geometry, SURFACE* surface, PCURVE* pcurve, PCURVE* partner_pcurve) {
  require_in_loop(from);
  require_in_loop(to);
  bool const from_point = stands_for_point(from), to_point = stands_for_point(to);
  VERTEX *start = from->end(), *end = to->start();
  if (!geometry && !from_point && !to_point && has_point(start) && has_point(end)) {
    double const tolerance = std::max(working_tolerance(start), working_tolerance(end));
    if (same_point(start->position(), end->position(), tolerance)) return bridge(from, to, surface);
  }

  auto* edge = new EDGE(nullptr, nullptr, geometry);
  attach_edge(edge, start, end);
  LOOP *const first = from->loop(), *const second = to->loop();
  COEDGE *const after_from = from->next(), *const before_to = to->previous();
  COEDGE* out = coedge_for(edge, FORWARD, from_point ? from : nullptr, first, pcurve);
  COEDGE* back = coedge_for(edge, REVERSED, to_point && to != from ? to : nullptr, first, partner_pcurve);
  set_partner_ring(edge, std::array{out, back});

  if (after_from == to) {
    link_coedges(from, out);
    link_coedges(out, to);
    link_coedges(back, back);
  } else {
    link_coedges(from_point ? back : from, out);
    link_coedges(out, to_point ? back : to);
    if (!from_point) link_coedges(back, after_from);
    if (!to_point) link_coedges(before_to, back);
  }
  regroup_loops(first, second, out, back, surface);
  return out;
}

void dissolve_edge(COEDGE* coedge) {
  require_in_loop(coedge);
  COEDGE* partner = coedge->partner();
  require_in_loop(partner);
  if (partner->partner() != coedge) sys_error(TOPO_BAD_EULER_INPUT);

  EDGE* edge = coedge->edge();
  LOOP *const loop = partner->loop(), *const other_loop = coedge->loop();
  FACE* face = loop->face();
  vertex_records records;
  records.note(edge);
  for (COEDGE const* neighbour : {coedge->previous(), coedge->next(), partner->previous(), partner->next()}) {
    if (neighbour) records.note(neighbour->edge());
  }
  std::optional<QELposition> const apex = apex_at_tip(coedge, partner);

  std::vector<COEDGE*> rings;
  if (loop == other_loop) {
    rings = part_ring(coedge, partner);
  } else if (COEDGE* joined = join_rings(coedge, partner)) {
    rings = {joined};
  }
  if (!rings.empty()) claim_ring(loop, rings.front());
  if (rings.size() > 1) add_loop(face, new LOOP(rings.back()));
  if (loop != other_loop) absorb_loop(loop, other_loop);
  if (rings.empty()) remove_loop(loop);
  if (apex) add_loop(face, make_point_loop(new VERTEX(new APOINT(*apex))));

  edge->set_coedge(nullptr);
  edge->set_start(nullptr);
  edge->set_end(nullptr);
  records.settle();
  coedge->lose();
  partner->lose();
}

void kefl(COEDGE* coedge) {
  require_in_loop(coedge);
  EDGE* edge = coedge->edge();
  dissolve_edge(coedge);
  edge->lose();
}

void ke(EDGE* edge) { kefl(edge ? edge->coedge() : nullptr); }

void kf(FACE* face, bool remove_empty_owners) {
  extract_face(face, remove_empty_owners);
  delete_face(face);
}

void extract_face(FACE* face, bool remove_empty_owners) {
  SHELL* shell = face->shell();
  if (shell) shell->set_face(without(shell->face(), face));
  face->set_shell(nullptr);
  face->set_next(nullptr);
  if (remove_empty_owners && shell && !shell->face() && !shell->wire()) remove_shell(shell);
}

void extract_faces(ENTITY_LIST const& faces) {
  ENTITY_LIST shells;
  for (ENTITY const* each : faces) {
    auto const* const face = entity_cast<FACE>(each);
    if (face && !face->is_lost() && face->shell()) shells.add(face->shell());
  }
  for (SHELL* shell : shells.array<SHELL>()) {
    FACE* last = nullptr;
    for (FACE* face : faces_of(shell)) {
      if (faces.contains(face)) {
        face->set_shell(nullptr);
        face->set_next(nullptr);
        continue;
      }
      last ? last->set_next(face) : shell->set_face(face);
      last = face;
    }
    last ? last->set_next(nullptr) : shell->set_face(nullptr);
  }
}

void extract_loop(LOOP* loop, bool remove_empty_owners) {
  FACE* face = loop->face();
  if (face) face->set_loop(without(face->loop(), loop));
  loop->set_face(nullptr);
  loop->set_next(nullptr);
  if (remove_empty_owners && face && !face->loop()) kf(face, true);
}

void remove_loop(LOOP* loop) {
  extract_loop(loop);
  loop->lose();
}

void remove_face(FACE* face) {
  extract_face(face);
  face->lose();
}

void remove_shell(SHELL* shell) {
  LUMP* lump = shell->lump();
  if (lump) lump->set_shell(without(lump->shell(), shell));
  shell->lose();
  if (lump && !lump->shell()) remove_lump(lump);
}

void remove_lump(LUMP* lump) {
  if (BODY* body = lump->body()) body->set_lump(without(body->lump(), lump));
  lump->lose();
}

void delete_loop(LOOP* loop) {
  std::vector<COEDGE*> coedges = coedges_of(loop);
  // A ring that is being rebuilt may lead on into another loop.
  std::erase_if(coedges, [loop](COEDGE const* coedge) { return coedge->owner() && coedge->owner() != loop; });
  lose_coedges(coedges);
  remove_loop(loop);
}

void delete_face(FACE* face) {
  for (LOOP* loop : loops_of(face)) delete_loop(loop);
  remove_face(face);
}

void add_loop(FACE* face, LOOP* loop) {
  loop->set_face(face);
  if (!face) return;
  loop->set_next(face->loop());
  face->set_loop(loop);
}

void add_face(SHELL* shell, FACE* face) {
  face->set_shell(shell);
  face->set_next(shell->face());
  shell->set_face(face);
}

void add_lump(BODY* body, LUMP* lump) {
  lump->set_body(body);
  lump->set_next(body->lump());
  body->set_lump(lump);
}

void fuse_vertices(VERTEX* kept, VERTEX* going) {
  if (kept == going) return;
  merge_attrib(kept, going);
  std::vector<EDGE*> const edges = edges_around(going);
  for (EDGE* edge : edges) {
    if (edge->start() == going) edge->set_start(kept);
    if (edge->end() == going) edge->set_end(kept);
  }
  for (EDGE* edge : edges) {
    if (std::ranges::count(edges_around(kept), edge) == 0) kept->add_edge(edge);
  }
  if (auto* tolerant = entity_cast<TVERTEX>(kept)) tolerant->set_update(true);
  going->lose();
}

void reverse_face(FACE* face) {
  face->set_sense(!face->sense());
  for (COEDGE* coedge : coedges_of(face)) {
    COEDGE* const next = coedge->next();
    coedge->set_next(coedge->previous());
    coedge->set_previous(next);
    coedge->set_sense(!coedge->sense());
    // The parameter curve may be shared.
    if (coedge->geometry()) coedge->set_geometry(new PCURVE(-coedge->geometry()->equation()));
  }
  reverse_attrib(face);
}

void reverse_body(BODY* body) {
  for (FACE* face : faces_of(body)) reverse_face(face);
  for (EDGE* edge : edges_of(body)) {
    // Partners are ordered round the edge, which has not changed; what was recorded of convexity has.
    if (edge->get_convexity() == edge_cvty_unknown) continue;
    edge->set_convexity(is_tangent_cvty(edge->get_convexity()) ? edge_cvty_tangent : edge_cvty_unknown);
  }
}

}  // namespace qel
