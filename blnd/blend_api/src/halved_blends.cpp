#include "blnd/blend_api/src/halved_blends.hpp"

#include "blnd/blend_api/src/square_ends.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

double room_in_halves(EDGE const* edge) {
  if (edge->start() == edge->end() || !find<ATTRIB_CONST_ROUND>(edge)) return 0.0;
  return 0.5 * edge->length() / reach_of_blend(edge);
}

EDGE* halved_blends::begin(EDGE* edge, VERTEX const* corner) {
  bool const comes_first = edge->start() == corner;
  EDGE* const second = sg_split_edge_at_vertex(edge, new VERTEX(new APOINT(edge_mid_pos(edge))));
  EDGE *const near = comes_first ? edge : second, *const far = comes_first ? second : edge;
  ATTRIB_FFBLEND* const mark = find_ffblend_attrib(far)->copy();
  lose_attribs<ATTRIB_BLEND>(far);
  waiting_.push_back({awaited_entity(far), mark});
  end_square(*find_ffblend_attrib(near), comes_first ? at_end : at_start);
  return near;
}

void halved_blends::go_on() {
  for (auto const& [edge, mark] : waiting_) {
    for (ENTITY* piece : edge.pieces()) mark->copy()->move(piece);
    mark->lose();
  }
  waiting_.clear();
}

}  // namespace qel
