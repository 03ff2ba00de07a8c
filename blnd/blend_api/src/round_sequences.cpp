/*
 * Divides a request for rounds into numbered sequences that can be blended one after the other. A
 * vertex is sought where equal rounds branch off tangentially, or, failing that, where two rounds
 * meet beside a smooth and a convex edge. From there each round is followed from edge to edge, and
 * its edges get a named attribute with the number of the sequence. The numbers come back in the
 * order in which the sequences were marked, and `edges_of_sequence` finds the edges again by name.
 */
#include "blnd/blend_api/src/round_sequences.hpp"

#include <numeric>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

using edge_array = std::vector<EDGE*>;

std::string sequence_name(int number) { return "seq" + std::to_string(number); }

ATTRIB_CONST_ROUND* round_on(EDGE const* edge) { return find<ATTRIB_CONST_ROUND>(edge); }

bool is_loop(EDGE const* edge) { return edge->start() == edge->end(); }

bool two_sided(EDGE const* edge) {
  COEDGE const* coedge = edge->coedge();
  // The partner's partner being the coedge itself means that exactly two coedges meet here, so
  // there is one face on each side.
  return coedge && coedge->face() && coedge->partner() && coedge->partner()->partner() == coedge &&
         coedge->partner()->face();
}

bool tangent_at(VERTEX const* vertex, EDGE const* a, EDGE const* b) {
  auto const direction = [&](EDGE const* edge) {
    return vertex == edge->start() ? edge->start_deriv() : edge->end_deriv();
  };
  // The sense is ignored, as one edge may run into the vertex and the other out of it.
  return biparallel(direction(a), direction(b));
}

// Each once, an edge's end before its start; none unless the request is all edges of single-sided faces.
std::vector<VERTEX*> vertices_to_examine(ENTITY_LIST const& blended) {
  ENTITY_LIST vertices;
  for (ENTITY const* entity : blended) {
    EDGE const* edge = entity_cast<EDGE>(entity);
    if (!edge) return {};
    FACE const* face = edge->coedge() ? edge->coedge()->face() : nullptr;
    if (face && face->sides() == double_sided) return {};
    vertices.add(edge->end());
    vertices.add(edge->start());
  }
  return vertices.array<VERTEX>();
}

// The seed is what the other edges at the vertex are compared with, so it must be an open edge
// with a face on each side.
EDGE* first_rounded(edge_array const& edges) {
  auto const found =
      std::ranges::find_if(edges, [](EDGE* edge) { return round_on(edge) && !is_loop(edge) && two_sided(edge); });
  return found == edges.end() ? nullptr : *found;
}

bool rounded_like(EDGE const* edge, EDGE const* seed) {
  return round_on(edge) && round_on(edge)->cvxty() == round_on(seed)->cvxty() && two_sided(edge);
}

// The equal rounds at a vertex where three or more edges are tangent; none at any other vertex.
edge_array branching_rounds(VERTEX const* vertex) {
  edge_array const edges = edges_around(vertex);
  EDGE* seed = edges.size() > 2 ? first_rounded(edges) : nullptr;
  if (!seed) return {};

  edge_array rounds{seed};
  // This counts the seed and every open edge tangent to it, with or without a round, while
  // `rounds` takes only those like the seed.
  int tangent_count = 1;
  for (EDGE* edge : edges) {
    if (edge == seed || is_loop(edge) || !tangent_at(vertex, edge, seed)) continue;
    ++tangent_count;
    if (rounded_like(edge, seed) && std::abs(round_on(edge)->radius() - round_on(seed)->radius()) < QELresnor) {
      rounds.push_back(edge);
    }
  }
  // Two that go on into each other between smooth edges, or past one that only touches them, are one blend. If that is
  // blended, too, it is parted from them by its convexity.
  auto const is_plain = [&](EDGE* edge) {
    return std::ranges::count(rounds, edge) > 0 || bl_edge_mid_smooth(edge) ||
           touches_foot(edge, vertex, rounds[0], rounds[1]);
  };
  if (rounds.size() == 2 && std::ranges::all_of(edges, is_plain)) return {};
  // Two equal rounds and a tangent edge without one are enough for a branch. Two rounds alone are
  // not, as they simply go on into each other.
  return rounds.size() >= 2 && tangent_count >= 3 ? rounds : edge_array();
}

// The two rounds at a vertex whose other two edges are one smooth and one convex; none at any other vertex.
edge_array mitring_rounds(VERTEX const* vertex) {
  edge_array const edges = edges_around(vertex);
  EDGE* seed = edges.size() == 4 ? first_rounded(edges) : nullptr;
  if (!seed) return {};

  edge_array rounds{seed};
  bool smooth = false, convex = false;
  for (EDGE* edge : edges) {
    if (edge == seed || is_loop(edge)) continue;
    if (!round_on(edge)) {
      smooth |= bl_edge_mid_convex(edge) == bl_ed_smooth;
      convex |= bl_edge_mid_convex(edge) == bl_ed_convex;
    } else if (rounded_like(edge, seed)) {
      // Radii are not compared here, unlike at a branch: rounds of different size may meet in a
      // mitre.
      rounds.push_back(edge);
    }
  }
  // With four edges in all, one smooth and one convex leave room for just two rounds.
  return rounds.size() >= 2 && smooth && convex ? rounds : edge_array();
}

// The cosine of the angle between the normals of the edge's faces.
double bluntness(EDGE const* edge, VERTEX const* vertex) {
  // It is 1 where the faces go on smoothly, 0 at a right angle, and nears -1 at a knife edge, so
  // the least value belongs to the sharpest edge.
  return dot(sg_get_face_normal(edge->coedge()->face(), vertex->position()),
             sg_get_face_normal(edge->coedge()->partner()->face(), vertex->position()));
}

void mark_sequence(EDGE* edge, bool backwards, ENTITY_LIST& remaining, int number, bool only_tangent) {
  // This is the end to walk away from. Callers pass `backwards` if the first edge ends at the
  // vertex where the sequences part.
  VERTEX* vertex = backwards ? edge->end() : edge->start();
  while (true) {
    // An edge is taken off the list before the next is sought, so the walk can't turn back and
    // must come to an end.
    remaining.remove(edge);
    // The name is kept through splits, merges and copies, so the sequence can still be found after
    // other blends have changed its edges.
    add_generic_named_attribute(edge, sequence_name(number), copy_on_split, keep_all_on_merge, keep_on_transform,
                                copy_on_copy);
    vertex = edge->other_vertex(vertex);

    edge_array const edges = edges_around(vertex);
    auto const next =
        std::ranges::find_if(edges, [&](EDGE* other) { return round_on(other) && remaining.contains(other); });
    // For a mitre the walk ends at a bend. Otherwise it goes on round corners as long as a rounded
    // edge remains.
    if (next == edges.end() || (only_tangent && !tangent_at(vertex, *next, edge))) return;
    edge = *next;
  }
}

// A sequence has the number of the round that it starts with.
std::vector<int> divide(ENTITY_LIST remaining, VERTEX const* vertex, edge_array const& rounds, int first,
                        decltype(make_sequence)& mark) {
  std::vector<int> numbers(rounds.size());
  std::iota(numbers.begin(), numbers.end(), 0);
  // The chosen round moves to the front and the others keep their order: of four with `first` 2
  // the order is 2, 0, 1, 3. The front one is marked first, and so gets any edges that a later one
  // could have reached, too.
  std::rotate(numbers.begin(), numbers.begin() + first, numbers.begin() + first + 1);
  for (int number : numbers) mark(rounds[number], rounds[number]->end() == vertex, remaining, number);
  // The list is a copy that shrinks with each walk. If an edge is left that no walk has reached,
  // the division doesn't cover the request and counts as none.
  return remaining.empty() ? numbers : std::vector<int>();
}

}  // namespace

void make_sequence(EDGE* edge, bool backwards, ENTITY_LIST& remaining, int number) {
  mark_sequence(edge, backwards, remaining, number, false);
}

void make_sequence_for_miter(EDGE* edge, bool backwards, ENTITY_LIST& remaining, int number) {
  mark_sequence(edge, backwards, remaining, number, true);
}

std::vector<int> split_seq_at_branch(ENTITY_LIST const& blended) {
  std::optional<std::vector<int>> sequences;
  for (VERTEX const* vertex : vertices_to_examine(blended)) {
    edge_array const rounds = branching_rounds(vertex);
    if (rounds.empty()) continue;
    // With a second branch there is no single vertex from which to number the sequences, so the
    // request is not divided here.
    if (sequences) return {};
    // The sharpest edge goes first, whatever its place around the vertex.
    auto const sharpest = std::ranges::min_element(rounds, {}, [&](EDGE* edge) { return bluntness(edge, vertex); });
    sequences = divide(blended, vertex, rounds, static_cast<int>(sharpest - rounds.begin()), make_sequence);
  }
  return sequences.value_or(std::vector<int>());
}

bool split_seq_for_miter(ENTITY_LIST const& blended, std::vector<int>& sequences) {
  // A division at a branch takes precedence, and its numbers are left as they are.
  if (!sequences.empty()) return false;
  for (VERTEX const* vertex : vertices_to_examine(blended)) {
    edge_array const rounds = mitring_rounds(vertex);
    if (rounds.empty()) continue;
    auto const largest = std::ranges::max_element(rounds, {}, [](EDGE* edge) { return round_on(edge)->radius(); });
    sequences = divide(blended, vertex, rounds, static_cast<int>(largest - rounds.begin()), make_sequence_for_miter);
    // Only the first such vertex is used, even if its division comes to nothing.
    break;
  }
  return !sequences.empty();
}

bool may_be_divided(ENTITY_LIST const& blended) {
  // This asks the same of each vertex as the two functions above but marks nothing. Yes means only
  // that there is a place to divide at, not that the sequences would cover all the edges.
  return std::ranges::any_of(vertices_to_examine(blended), [](VERTEX const* vertex) {
    return !branching_rounds(vertex).empty() || !mitring_rounds(vertex).empty();
  });
}

ENTITY_LIST edges_of_sequence(BODY const* body, int number) {
  std::string const name = sequence_name(number);
  ENTITY_LIST edges;
  for (EDGE* edge : edges_of(body)) {
    // The search goes by name through the whole body, so it also works on a copy and finds each
    // piece of an edge that was split.
    if (find_named_attrib(edge, name)) edges.add(edge);
  }
  return edges;
}

}  // namespace qel
