#include "kernel/topology/slivers.hpp"

#include <algorithm>

#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

constexpr int width_samples = 8;

double extent_of(COEDGE const* coedge) {
  return std::max(coedge->edge()->length(), distance(coedge->start_pos(), coedge->end_pos()));
}

// Longest first; none unless the face has one loop, whose two longest edges have curves.
std::vector<COEDGE*> sides_of(FACE const* face) {
  if (!face->loop() || face->loop()->next()) return {};
  std::vector<COEDGE*> sides = coedges_of(face);
  std::ranges::stable_sort(sides, std::greater(), extent_of);
  if (sides.size() < 2 || !sides[0]->edge()->geometry() || !sides[1]->edge()->geometry()) return {};
  return sides;
}

bool stays_beside(EDGE const* edge, EDGE const* other, double tolerance) {
  for (int i = 0; i <= width_samples; ++i) {
    double const t = edge->param_range().interpolate(static_cast<double>(i) / width_samples);
    if (closest_point_on_edge(other, edge_param_pos(edge, t)).distance > tolerance) return false;
  }
  return true;
}

}  // namespace

void detect_sliver_faces(ENTITY_LIST const& faces, ENTITY_LIST& slivers, double tolerance) {
  for (FACE* face : faces.array<FACE>()) {
    std::vector<COEDGE*> const sides = sides_of(face);
    if (sides.empty() || (sides.size() > 2 && extent_of(sides[2]) > tolerance)) continue;
    if (stays_beside(sides[0]->edge(), sides[1]->edge(), tolerance)) slivers.add(face);
  }
}

TEDGE* replace_face_with_tedge(FACE* sliver) {
  std::vector<COEDGE*> const sides = sides_of(sliver);
  if (sides.empty() || !sides[0]->partner() || !sides[1]->partner() || sides[0]->edge() == sides[1]->edge()) {
    return nullptr;
  }
  ENTITY_LIST ends, made;
  for (std::size_t i = 2; i < sides.size(); ++i) ends.add(sides[i]->edge());
  replace_edge_with_tvertex(ends, made);

  // The remaining side passes to the face beyond the removed one, where its parameter curve means nothing.
  sides[0]->set_geometry(nullptr);
  kefl(sides[1]);
  return replace_edge_with_tedge(sides[0]->edge());
}

}  // namespace qel
