/*
 * Tells whether blended edges form smooth sequences that meet just two at a time, at corners of
 * one convexity, and blends such sequences one by one. Both tasks rest on sequence_of, which finds
 * what belongs together. For blending, the edges are sorted by convexity, and each group goes to
 * fix_crossing_blends with a callback that makes a single sequence.
 */
#include "blnd/blend_api/src/separate_mitres.hpp"

#include <algorithm>
#include <vector>

#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

// The smooth run may go on over edges that are not to be blended, and these are left out.
ENTITY_LIST sequence_of(EDGE* edge, ENTITY_LIST const& blended) {
  ENTITY_LIST whole, sequence{edge};
  find_blend_seq(edge, /*smooth_only=*/true, whole);
  for (ENTITY* other : whole) {
    if (blended.contains(other)) sequence.add(other);
  }
  return sequence;
}

bool is_plain_corner(VERTEX const* vertex, edge_convexity_class kind) {
  return std::ranges::all_of(edges_around(vertex), [&](EDGE const* edge) {
    edge_convexity_class const own_kind = blend_edge_convexity(edge);
    return own_kind == kind || own_kind == smooth_edge_class;
  });
}

}  // namespace

bool meet_in_plain_mitres(ENTITY_LIST const& blended) {
  if (!std::ranges::all_of(blended, is_EDGE)) return false;
  bool any = false;
  for (EDGE* edge : blended.array<EDGE>()) {
    ENTITY_LIST const sequence = sequence_of(edge, blended);
    for (VERTEX const* vertex : {edge->start(), edge->end()}) {
      std::vector<EDGE*> const around = edges_around(vertex);
      auto const others = std::ranges::count_if(
          around, [&](EDGE* other) { return blended.contains(other) && !sequence.contains(other); });
      // Where three sequences meet at a vertex with one edge each, others is 2 and the answer is
      // no. Where two meet it is 1, and then the unblended edges there must be of the same kind or
      // smooth too.
      if (others > 1 || (others == 1 && !is_plain_corner(vertex, blend_edge_convexity(edge)))) return false;
      // Parts of one edge, whose blends do not go on into each other.
      if (others == 1 && around.size() == 2) return false;
      any = any || others == 1;
    }
  }
  // Still false if no two sequences met, as for a lone one or an empty list.
  return any;
}

void blend_sequences_apart(BODY* body, ENTITY_LIST const& blended,
                           std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  scoped_entity<LOP_PROTECTED_LIST> const convex(new LOP_PROTECTED_LIST), concave(new LOP_PROTECTED_LIST);
  for (EDGE* edge : blended.array<EDGE>()) {
    (blend_edge_convexity(edge) == convex_edge_class ? convex : concave)->add_ent(edge);
  }
  // Makes the sequence of the first edge asked for, so the list must not be empty. The others lose
  // their marks before blend runs, which leaves it just this sequence, and are handed back as not
  // yet made.
  auto const blend_first = [&](BODY* copy, ENTITY_LIST const& asked) {
    ENTITY_LIST const sequence = sequence_of(static_cast<EDGE*>(asked.first()), asked);
    ENTITY_LIST others = asked;
    for (ENTITY const* edge : sequence) others.remove(edge);
    for (ENTITY* edge : others) lose_attribs<ATTRIB_BLEND>(edge);
    blend(copy, sequence);
    return others;
  };
  if (!convex->list().empty()) fix_crossing_blends(body, convex->list(), true, blend_first);
  if (!concave->list().empty()) fix_crossing_blends(body, concave->list(), false, blend_first);
}

}  // namespace qel
