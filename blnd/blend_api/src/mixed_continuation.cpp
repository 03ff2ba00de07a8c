/*
 * Carries chamfers on over edges that arise when blends of one convexity are made before the
 * other, and relabels the faces that fill the corners between them. For the chamfers, the loose
 * ends of the chamfered chains are found first, then the new edges that join two of them, and
 * these get their sizes from the blends at their ends. For the labels, a face is matched to a
 * corner by the source edges noted on the faces around it. The two halves share no state but what
 * the caller passes in.
 */
#include "blnd/blend_api/mixed_continuation.hpp"

#include <algorithm>
#include <optional>
#include <unordered_set>

#include "blnd/blend_api/edge_setters.hpp"
#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_attrib/legacy_attributes.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_util_anno/blend_annotations.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/containment.hpp"

namespace qel {

namespace {

struct neighbour_blend {
  double size;
  neighbour_blend_kind kind;
};

// The size is that which the first blend found around the vertex has at that end, so it depends on
// the order of the edges there. Edges without a blend of these four kinds are passed over, and
// nothing is returned if no other is left.
std::optional<neighbour_blend> blend_at(VERTEX const* vertex) {
  for (EDGE const* edge : edges_around(vertex)) {
    ATTRIB_BLEND* const blend = find<ATTRIB_BLEND>(edge);
    bool const starts = edge->start() == vertex;
    if (auto const* round = entity_cast<ATTRIB_CONST_ROUND>(blend)) return {{round->radius(), neighbour_round}};
    if (auto const* chamfer = entity_cast<ATTRIB_CHAMFER>(blend)) {
      // Of a chamfer that may vary, the range read depends on which end of its edge the vertex is:
      // the right one at the start, the left one at the end.
      return {{starts ? chamfer->right_range() : chamfer->left_range(), neighbour_chamfer}};
    }
    if (auto const* chamfer = entity_cast<ATTRIB_CONST_CHAMFER>(blend)) {
      return {{chamfer->left_range(), neighbour_chamfer}};
    }
    if (auto const* round = entity_cast<ATTRIB_VAR_BLEND>(blend)) {
      return {{starts ? round->start_rad() : round->end_rad(), neighbour_round}};
    }
  }
  return std::nullopt;
}

ENTITY_LIST ends_of_chamfered_chains(ENTITY_LIST const& edges) {
  ENTITY_LIST ends;
  for (ENTITY* entity : edges) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge || !is_chamfer(find<ATTRIB_BLEND>(edge))) continue;
    for (VERTEX* vertex : {edge->start(), edge->end()}) {
      // A vertex is added when first met and taken out when met again, so only ends met an odd
      // number of times stay. Chamfers on A-B and B-C leave A and C, and a closed chain leaves
      // none.
      if (ends.remove(vertex) < 0) ends.add(vertex);
    }
  }
  return ends;
}

// The edges between two different ends, ordered by those ends.
std::vector<EDGE*> edges_joining(ENTITY_LIST const& ends, ENTITY_LIST const& edges) {
  // The lesser place comes first, so that the direction of an edge has no effect: one from end 2
  // to end 0 gives (0, 2), as does its reverse. A vertex that is not among the ends has a negative
  // place, which becomes the first of the pair and gets the edge dropped below.
  auto const places = [&](EDGE const* edge) -> std::pair<int, int> {
    int const start = ends.lookup(edge->start());
    int const end = ends.lookup(edge->end());
    return {std::min(start, end), std::max(start, end)};
  };
  std::vector<EDGE*> joining = edges.array<EDGE>();
  std::erase_if(joining, [&](EDGE const* edge) { return places(edge).first < 0 || edge->start() == edge->end(); });
  // Edges that join the same two ends keep the order they had in the list.
  std::ranges::stable_sort(joining, {}, places);
  return joining;
}

// Whether the edge leads from one chamfer to another round the end of a chamfer of the other convexity. The side of one
// that was made first may join the same vertices, but only lies between them.
bool continues_chamfers(EDGE const* edge, ENTITY_LIST const& chamfered) {
  edge_convexity_class const convexity = blend_edge_convexity(edge);
  edge_convexity_class const other = convexity == convex_edge_class ? concave_edge_class : convex_edge_class;
  // A vertex counts if a chamfer of the edge's own convexity from the list meets it, and at least
  // one edge of the other convexity does too, whether that one is blended or not.
  auto const is_reached = [&](VERTEX const* vertex) {
    std::vector<EDGE*> const around = edges_around(vertex);
    auto const is_chamfered = [&](EDGE const* each) {
      return chamfered.contains(each) && is_chamfer(find<ATTRIB_BLEND>(each)) &&
             blend_edge_convexity(each) == convexity;
    };
    return std::ranges::any_of(around, is_chamfered) && std::ranges::count(around, other, blend_edge_convexity) > 0;
  };
  return is_reached(edge->start()) && is_reached(edge->end());
}

using tag_numbers = std::unordered_set<int>;

ANNOTATION* edge_annotation(FACE const* face) { return face ? find_annotation(face, is_BLEND_ANNO_EDGE) : nullptr; }

// Adds the numbers of the tags among the inputs of the face's edge annotation. A face that is null
// or has no such annotation adds nothing.
void add_source_edges(FACE const* face, tag_numbers& edges) {
  ANNOTATION const* const annotation = edge_annotation(face);
  if (!annotation) return;
  ENTITY_LIST tags;
  annotation->inputs(tags, false);
  for (ENTITY* entry : tags) {
    if (auto const* tag = entity_cast<ATTRIB_TAG>(entry)) edges.insert(tag->tag_number());
  }
}

bool holds(tag_numbers const& edges, ATTRIB_TAG const* tag) { return tag && edges.contains(tag->tag_number()); }

// The one corner whose two blends both border on the face; of two, the nearer.
QELmixed_convexity_anno const* corner_filled_by(FACE const* face, std::span<QELmixed_convexity_anno const> corners) {
  // The source edges of all neighbours are pooled, so the base and the mix blend of a corner may
  // lie on different sides of the face. Edges without a partner have no face beyond them.
  tag_numbers beside;
  for (COEDGE const* coedge : coedges_of(face)) {
    if (coedge->partner()) add_source_edges(coedge->partner()->face(), beside);
  }
  std::vector<QELmixed_convexity_anno const*> matches;
  for (QELmixed_convexity_anno const& corner : corners) {
    if (holds(beside, corner.base_edge) && holds(beside, corner.mix_edge)) matches.push_back(&corner);
  }
  if (matches.size() == 1) return matches[0];
  // With three or more matches, distance is not asked, and the face stays as it is.
  if (matches.size() != 2) return nullptr;

  auto const gap = [&](QELmixed_convexity_anno const* corner) {
    return distance(corner->position, find_cls_ptto_face(corner->position, face));
  };
  // Positive if the first match is nearer. Gaps of 0.2 and 0.5 give 0.3 and so the first; gaps
  // that differ by less than the tolerance name neither.
  double const lead = gap(matches[1]) - gap(matches[0]);
  return std::fabs(lead) < QELresabs ? nullptr : matches[lead > 0.0 ? 0 : 1];
}

}  // namespace

// The first size is for the start and the second for the end, with 0 where no blend was found. If
// the ends differ in kind, that of the end is returned, and if neither has a blend, a round.
neighbour_blend_kind find_neighbor_blend_type(EDGE const* edge, std::array<double, 2>& sizes) {
  neighbour_blend_kind kind = neighbour_round;
  for (blend_end end : {at_start, at_end}) {
    std::optional<neighbour_blend> const found = blend_at(end == at_end ? edge->end() : edge->start());
    sizes[end == at_end] = found ? found->size : 0.0;
    if (found) kind = found->kind;
  }
  return kind;
}

void propogate_chamfer_attribute(ENTITY_LIST const& base, ENTITY_LIST const& new_edges, ENTITY_LIST& done) {
  // A single edge has no second chamfer to be joined with.
  if (new_edges.empty() || base.iteration_count() == 1) return;
  ENTITY_LIST const ends = ends_of_chamfered_chains(base);
  if (ends.empty()) return;

  for (EDGE* edge : edges_joining(ends, new_edges)) {
    if (done.contains(edge) || !continues_chamfers(edge, base)) continue;
    std::array<double, 2> sizes;
    find_neighbor_blend_type(edge, sizes);
    if (sizes[0] > 0.0 || sizes[1] > 0.0) {
      check_outcome(api_set_const_chamfers({edge}, sizes[0], sizes[1]));
      undo_conversion_from_space({edge});
    }
    // It is noted even if no size was found, so that a later call with the same list doesn't look
    // at it again.
    done.add(edge);
  }
}

void annotate_mixed_convexity_vertices(ENTITY const* body, std::span<QELmixed_convexity_anno const> corners,
                                       std::span<ATTRIB_TAG* const> requested) {
  tag_numbers asked_for;
  for (ATTRIB_TAG const* tag : requested) asked_for.insert(tag->tag_number());

  for (FACE* face : faces_of(body)) {
    tag_numbers sources;
    add_source_edges(face, sources);
    // A face that comes from an edge that was asked for is a true blend of it and keeps its
    // annotation. Only those whose sources are all edges that nobody requested can be fillings of
    // a corner.
    if (sources.empty() || std::ranges::any_of(sources, [&](int edge) { return asked_for.contains(edge); })) continue;

    if (QELmixed_convexity_anno const* const corner = corner_filled_by(face, corners)) {
      // The edge annotation goes before the face is listed under the vertex, so that it isn't
      // reported as coming from both.
      edge_annotation(face)->lose();
      corner->vertex_tag->forget_origin();
      (new BLEND_ANNO_VERTEX(corner->vertex_tag))->add_face(face);
    }
  }
}

}  // namespace qel
