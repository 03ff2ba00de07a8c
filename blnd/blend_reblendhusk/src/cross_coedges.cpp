/*
 * Walks round a face's loop by `next` or `previous` to find a coedge of a wanted kind, and clears
 * recorded sections from an edge. The walks need a closed loop, since they end on coming back to
 * where they began.
 */
#include "blnd/blend_reblendhusk/src/cross_coedges.hpp"

#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_reblendhusk/src/blend_face_queries.hpp"
#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

COEDGE* step(COEDGE const* coedge, bool forward) { return forward ? coedge->next() : coedge->previous(); }

}  // namespace

COEDGE* get_nearest_spring(COEDGE const* coedge, bool forward, opt_ref<bool> left) {
  for (COEDGE* at = step(coedge, forward); at != coedge; at = step(at, forward)) {
    if (is_spring_coedge(at, nullptr, left)) return at;
  }
  return nullptr;
}

COEDGE* get_fourth_coedge(COEDGE const* start, COEDGE const* reference, bool forward) {
  FACE const *const one = reference->face(), *const other = face_across(reference);
  auto const is_fourth = [&](FACE const* face) { return face && face != one && face != other; };
  auto* at = const_cast<COEDGE*>(start);
  // The test comes before the first step, so `start` itself can be the answer, unlike the coedge
  // given to `get_nearest_spring`.
  do {
    if (is_fourth(at->face()) && is_fourth(face_across(at))) return at;
    at = step(at, forward);
  } while (at != start);
  return nullptr;
}

void remove_xpos_info(EDGE const* edge) {
  REBLEND_TRACE(40, "\n\t\txpos removed from edge ", edge);
  lose_attribs<ATTRIB_XPOS>(edge);
}

}  // namespace qel
