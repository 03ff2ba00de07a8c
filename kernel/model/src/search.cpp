#include "kernel/model/search.hpp"

#include "kernel/model/ranges.hpp"
#include "kernel/model/src/face_summaries.hpp"
#include "kernel/model/src/links.hpp"

namespace qel {

namespace {

template <class Test>
COEDGE* search(ENTITY const* holder, Test const& test) {
  COEDGE* found = nullptr;
  auto const passes = [&](COEDGE* coedge) {
    if (test(coedge)) found = coedge;
    return found != nullptr;
  };
  auto const in_loop = [&](LOOP const* loop) {
    bool closed = false;
    auto const in_ring = [&](COEDGE* coedge) {
      closed = coedge->next() == loop->start();
      return passes(coedge);
    };
    return any_link<&COEDGE::next>(loop->start(), in_ring) ||
           (!closed && std::ranges::any_of(coedges_of(loop), passes));
  };
  auto const in_face = [&](FACE const* face) { return any_link<&LOOP::next>(face->loop(), in_loop); };
  if (auto const* face = entity_cast<FACE>(holder)) return in_face(face) ? found : nullptr;
  for (SHELL const* shell : shells_of(holder)) {
    if (any_link<&FACE::next>(shell->face(), in_face)) return found;
  }
  for (WIRE const* wire : wires_of(holder)) {
    if (std::ranges::any_of(coedges_of(wire), passes)) break;
  }
  return found;
}

bool has_many_lumps(BODY const* body) {
  constexpr int few_lumps = 8;
  LUMP const* lump = body->lump();
  for (int i = 0; lump && i < few_lumps; ++i) lump = lump->next();
  return lump;
}

std::vector<FACE*> select_faces(ENTITY const* holder, face_summaries::wish const& wanted) {
  std::vector<FACE*> found;
  BODY const* const body = entity_cast<BODY>(holder);
  if (body && has_many_lumps(body) && face_summaries::select(body->lump(), wanted, found)) return found;
  for (SHELL const* shell : shells_of(holder)) face_summaries::select(shell->face(), wanted, found);
  return found;
}

}  // namespace

repeated_face_search::repeated_face_search() {
  static std::uint64_t latest = 0;
  number_ = ++latest;
}

FACE* repeated_face_search::first_where(ENTITY const* holder, std::function<bool(FACE const*)> const& test) const {
  for (SHELL const* shell : shells_of(holder)) {
    FACE* face = face_summaries::first_not_passed(shell->face(), number_);
    for (; face; face = face_summaries::first_not_passed(face->next(), number_)) {
      if (test(face)) return face;
      face_summaries::pass(face, number_);
    }
  }
  return nullptr;
}

std::vector<FACE*> repeated_face_search::all_near(ENTITY const* holder, QELbox const& region,
                                                  std::function<bool(FACE const*)> const& test) const {
  std::vector<FACE*> found = select_faces(holder, {region.finite() ? &region : nullptr, false, number_});
  std::erase_if(found, [&](FACE* face) {
    if (test(face)) return false;
    face_summaries::pass(face, number_);
    return true;
  });
  return found;
}

COEDGE* first_coedge_where(ENTITY const* holder, std::function<bool(COEDGE const*)> const& test) {
  return search(holder, test);
}

EDGE* first_edge_where(ENTITY const* holder, std::function<bool(EDGE const*)> const& test) {
  COEDGE const* const found =
      search(holder, [&](COEDGE const* coedge) { return coedge->edge() && test(coedge->edge()); });
  return found ? found->edge() : nullptr;
}

ENTITY_LIST edges_where(ENTITY const* holder, std::function<bool(EDGE const*)> const& test) {
  ENTITY_LIST found;
  search(holder, [&](COEDGE const* coedge) {
    if (coedge->edge() && test(coedge->edge())) found.add(coedge->edge());
    return false;
  });
  return found;
}

std::vector<LOOP*> loops_among(FACE const* face, ENTITY_LIST const& listed) {
  if (listed.iteration_count() == 1) return {static_cast<LOOP*>(listed.first())};
  std::vector<LOOP*> found;
  for (LOOP* loop : loops_of(face)) {
    if (listed.contains(loop)) found.push_back(loop);
  }
  return found;
}

std::vector<FACE*> faces_with_attribs(ENTITY const* holder) { return select_faces(holder, {nullptr, true}); }

std::vector<FACE*> faces_perhaps_in(ENTITY const* holder, QELbox const& region) {
  return select_faces(holder, {&region, false});
}

stored_bound stored_bound_of(ENTITY const* holder) {
  stored_bound found;
  for (SHELL const* shell : shells_of(holder)) found.box |= face_summaries::bound(shell->face(), found.without);
  return found;
}

}  // namespace qel
