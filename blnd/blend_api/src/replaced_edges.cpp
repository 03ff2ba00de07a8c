#include "blnd/blend_api/src/replaced_edges.hpp"

#include <algorithm>

#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

bool is_concave(EDGE const* edge) { return blend_edge_convexity(edge) == concave_edge_class; }

}  // namespace

replaced_edges::replaced_edges(ENTITY_LIST const& blended) : beside_(new LOP_PROTECTED_LIST) {
  ENTITY_LIST faces;
  for (ENTITY const* entity : blended) {
    if (!is_EDGE(entity)) continue;
    faces.add(faces_of(entity));
    all_concave_ = all_concave_ && is_concave(static_cast<EDGE const*>(entity));
  }
  beside_->add_ent(faces);
  for (ENTITY const* face : faces) {
    for (EDGE const* side : edges_of(face)) known_.add(faces_of(side));
  }
}

ENTITY_LIST replaced_edges::find() const {
  ENTITY_LIST found;
  if (!all_concave_) return found;
  ENTITY_LIST const& beside = beside_->list();
  auto const is_new = [&](FACE const* face) { return !known_.contains(face) && !beside.contains(face); };
  for (ENTITY const* face : beside) {
    for (EDGE* edge : edges_of(face)) {
      if (std::ranges::any_of(faces_of(edge), is_new) && is_concave(edge) && !blended(edge)) found.add(edge);
    }
  }
  return found;
}

}  // namespace qel
