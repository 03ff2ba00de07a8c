#include "kernel/topology/slivers.hpp"

#include <algorithm>

#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/split_merge.hpp"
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

// Most neighbours part at an angle, and need no search for nearest points, which is dear on blends. Of a tiny edge the
// angle says nothing.
bool may_leave_side_by_side(COEDGE const* before, COEDGE const* after, double tolerance) {
  constexpr double least_cosine = 0.9, tiny = 100.0;
  auto const is_tiny = [&](COEDGE const* coedge) {
    return coedge->start() != coedge->end() && same_point(coedge->start_pos(), coedge->end_pos(), tiny * tolerance);
  };
  return dot(coedge_end_dir(before), coedge_start_dir(after)) < -least_cosine || is_tiny(before) || is_tiny(after);
}

// Between a coedge and the next one.
bool cut_off_spike(COEDGE* before, double tolerance) {
  COEDGE* const after = before->next();
  if (before->edge() == after->edge() || !before->edge()->geometry() || !after->edge()->geometry()) return false;
  if (!may_leave_side_by_side(before, after, tolerance)) return false;
  bool const comes_along = before->edge()->length() < after->edge()->length();
  COEDGE* const shorter = comes_along ? before : after;
  EDGE* const longer = (comes_along ? after : before)->edge();
  VERTEX const* const tail = comes_along ? shorter->start() : shorter->end();
  bool const parts_two = shorter->partner() && shorter->partner()->face() != shorter->face();
  if (!parts_two || !stays_beside(shorter->edge(), longer, tolerance)) return false;

  auto* const joint = new VERTEX(new APOINT(tail->position()));
  sg_split_edge_at_param(longer, joint, closest_point_on_edge(longer, tail->position()).param);
  COEDGE* const beside = comes_along ? shorter->next() : shorter->previous();
  comes_along ? aded(beside, shorter) : aded(shorter, beside);
  beside->set_geometry(nullptr);
  beside->edge()->set_convexity(edge_cvty_unknown);
  kefl(shorter);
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

bool cut_off_spikes(FACE* face, double tolerance) {
  bool found = false;
  for (COEDGE* coedge : coedges_of(face)) {
    if (coedge->is_lost() || coedge->face() != face) continue;
    found = cut_off_spike(coedge, tolerance) || found;
  }
  return found;
}

}  // namespace qel
