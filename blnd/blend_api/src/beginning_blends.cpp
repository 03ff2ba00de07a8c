#include "blnd/blend_api/src/beginning_blends.hpp"

#include <algorithm>
#include <vector>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage1_graph/stopped_ends.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// The blended edges that come to the vertex.
std::vector<EDGE*> blends_meeting_at(VERTEX const* vertex) {
  std::vector<EDGE*> edges = edges_around(vertex);
  std::erase_if(edges, [&](EDGE const* edge) { return !find<ATTRIB_BLEND>(edge) || stops_short_of(vertex, edge); });
  return edges;
}

bool are_alike(std::vector<EDGE*> const& edges) {
  return std::ranges::all_of(
      edges, [&](EDGE const* edge) { return blend_edge_convexity(edge) == blend_edge_convexity(edges.front()); });
}

// A ball that comes later rolls on over the ends of earlier rounds, but a chamfer just runs into those of others.
bool are_joined_by_patch(std::vector<EDGE*> const& edges) {
  return edges.size() > 2 && std::ranges::any_of(edges, [](EDGE const* edge) {
           return get_blend_type(find<ATTRIB_BLEND>(edge)) == bl_type_chamfer;
         });
}

// Where blends of both convexities meet but are not parted, one patch needs them all. So does that of three chamfers.
ENTITY_LIST made_together_with(EDGE* edge, ENTITY_LIST const& corners) {
  ENTITY_LIST together{edge};
  for (ENTITY* entity : together) {
    EDGE* const member = entity_cast<EDGE>(entity);
    if (!member) continue;
    ENTITY_LIST sequence;
    find_blend_seq(member, true, sequence);
    together.add(sequence);
    for (VERTEX const* vertex : vertices_of(member)) {
      if (corners.contains(vertex) || stops_short_of(vertex, member)) continue;
      std::vector<EDGE*> const meeting = blends_meeting_at(vertex);
      if (!are_alike(meeting) || are_joined_by_patch(meeting)) together.add(meeting);
    }
  }
  return together;
}

}  // namespace

ENTITY_LIST blends_to_begin_with(ENTITY_LIST const& corners, ENTITY_LIST const& first, ENTITY_LIST const& later) {
  ENTITY_LIST waiting, begun;
  for (ENTITY* edge : later) waiting.add(made_together_with(static_cast<EDGE*>(edge), corners));
  for (ENTITY* edge : first) {
    if (!waiting.contains(edge)) begun.add(made_together_with(static_cast<EDGE*>(edge), corners));
  }
  return begun;
}

}  // namespace qel
