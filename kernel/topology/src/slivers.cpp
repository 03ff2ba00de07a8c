/*
 * Finds faces too thin to matter and removes them, or cuts thin parts off larger faces. Thinness
 * is measured by sampling one edge and looking for the nearest points on the other. A whole sliver
 * collapses into one tolerant edge, while a spike or a waist is first parted from its face by new
 * edges and then removed with kefl. In these removals one long side survives and passes to the
 * neighbour beyond, so its parameter curve is dropped. Coedges may be lost or change face on the
 * way, so the loops over them test for that or search afresh.
 */
#include "kernel/topology/slivers.hpp"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "kernel/model/attrib.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/split_merge.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

constexpr int width_samples = 8;

// The result is at least the distance between the ends, which detect_sliver_faces relies on for
// its quick test.
double extent_of(COEDGE const* coedge) {
  return std::max(coedge->edge()->length(), distance(coedge->start_pos(), coedge->end_pos()));
}

// Longest first; none unless the face has one loop, whose two longest edges have curves.
std::vector<COEDGE*> sides_of(FACE const* face) {
  if (!face->loop() || face->loop()->next()) return {};
  std::vector<std::pair<double, COEDGE*>> by_extent;  // Lengths are dear on blends.
  for (COEDGE* coedge : coedges_of(face)) by_extent.emplace_back(extent_of(coedge), coedge);
  // A stable sort keeps sides of equal extent in loop order, so the choice of sides is repeatable.
  std::ranges::stable_sort(by_extent, std::greater(), &std::pair<double, COEDGE*>::first);
  std::vector<COEDGE*> sides;
  for (auto const& [extent, coedge] : by_extent) sides.push_back(coedge);
  if (sides.size() < 2 || !sides[0]->edge()->geometry() || !sides[1]->edge()->geometry()) return {};
  return sides;
}

// The test goes one way: a short edge may stay beside a much longer one, but not the reverse. Nine
// points are tried, both ends included.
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
  // At a sharp spike the loop turns almost straight back, and the cosine nears -1. The limit of
  // -0.9 lets through corners narrower than about 26 degrees.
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
  // The tail is the end of the shorter edge away from the tip that both share.
  VERTEX const* const tail = comes_along ? shorter->start() : shorter->end();
  // Removing the shorter edge joins the spike to the face across it, so there must be a different
  // face there.
  bool const parts_two = shorter->partner() && shorter->partner()->face() != shorter->face();
  if (!parts_two || !stays_beside(shorter->edge(), longer, tolerance)) return false;

  // The joint lies where the tail is, at the foot of the tail on the longer edge. The edge that
  // closes the spike then has no real length.
  auto* const joint = new VERTEX(new APOINT(tail->position()));
  sg_split_edge_at_param(longer, joint, closest_point_on_edge(longer, tail->position()).param);
  // After the split, the neighbour of the shorter coedge at the tip is the piece of the longer
  // edge that belongs to the spike.
  COEDGE* const beside = comes_along ? shorter->next() : shorter->previous();
  comes_along ? aded(beside, shorter) : aded(shorter, beside);
  // This piece now borders the face beyond the shorter edge, so its old parameter curve and
  // convexity no longer apply.
  beside->set_geometry(nullptr);
  beside->edge()->set_convexity(edge_cvty_unknown);
  kefl(shorter);
  return true;
}

// Whether the two run side by side in opposite directions, for more than a point.
bool face_each_other(COEDGE const* a, COEDGE const* b, double tolerance) {
  if (a->edge() == b->edge() || a->next() == b || b->next() == a) return false;
  QELvector const along = a->end_pos() - a->start_pos();
  double const length = along.len();
  auto const is_beside = [&](QELposition const& point) {
    return cross(along, point - a->start_pos()).len() <= tolerance * length;
  };
  // The length is tested first, because way_along divides by it.
  if (length <= tolerance || !is_beside(b->start_pos()) || !is_beside(b->end_pos())) return false;
  auto const way_along = [&](QELposition const& point) { return dot(point - a->start_pos(), along) / length; };
  // As b runs backwards, it starts further along than it ends. With a from 0 to 10 and b from 14
  // to 6, the overlap is 10 - 6 = 4. If b ran the same way, the result would be negative.
  return std::min(way_along(b->start_pos()), length) - std::max(way_along(b->end_pos()), 0.0) > tolerance;
}

std::optional<std::pair<COEDGE*, COEDGE*>> find_waist(FACE const* face, double tolerance) {
  std::vector<COEDGE*> straight = coedges_of(face);
  // Without a partner there is no face beyond for the strip to go to.
  std::erase_if(straight, [](COEDGE const* coedge) { return !is_linear_edge(coedge->edge()) || !coedge->partner(); });
  for (COEDGE* a : straight) {
    for (COEDGE* b : straight) {
      if (face_each_other(a, b, tolerance)) return std::pair(a, b);
    }
  }
  return std::nullopt;
}

// Where the other one ends beside it.
bool split_beside_end(COEDGE const* coedge, COEDGE const* other, double tolerance) {
  EDGE* const edge = coedge->edge();
  for (QELposition const& end : {other->start_pos(), other->end_pos()}) {
    edge_foot const foot = closest_point_on_edge(edge, end);
    // Ends that already meet an end of this edge need no split, and one there would leave a piece
    // of almost no length.
    if (foot.distance > tolerance || same_point(end, edge->start_pos(), tolerance) ||
        same_point(end, edge->end_pos(), tolerance))
      continue;
    sg_split_edge_at_param(edge, new VERTEX(new APOINT(end)), foot.param);
    // One split is enough for a call, because the caller must look for the waist again among the
    // changed coedges.
    return true;
  }
  return false;
}

// Between two coedges with the same ends. What is between them becomes a face of its own, which then goes. Answers what
// is beyond.
FACE* cut_through(COEDGE* going, COEDGE* staying) {
  FACE* const face = going->face();
  aded(going, staying);
  // The first aded moves the going coedge into the new face, so the face is read again here. The
  // strip cut out by the second aded gets no surface, as it goes at once.
  FACE* const beyond = going->face();
  beyond->set_geometry(face->geometry());
  beyond->set_sense(face->sense());
  split_attrib(face, beyond);
  aded(staying, going);
  staying->set_geometry(nullptr);
  staying->edge()->set_convexity(edge_cvty_unknown);
  kefl(going);
  return beyond;
}

}  // namespace

void detect_sliver_faces(ENTITY_LIST const& faces, ENTITY_LIST& slivers, double tolerance) {
  auto const is_plainly_long = [&](COEDGE const* coedge) {
    return distance(coedge->start_pos(), coedge->end_pos()) > tolerance;
  };
  for (FACE* face : faces.array<FACE>()) {
    // Three chords above the tolerance mean that the third longest side is above it too, so this
    // refuses nothing that the dearer test below would accept.
    if (std::ranges::count_if(coedges_of(face), is_plainly_long) > 2) continue;
    std::vector<COEDGE*> const sides = sides_of(face);
    if (sides.empty() || (sides.size() > 2 && extent_of(sides[2]) > tolerance)) continue;
    if (stays_beside(sides[0]->edge(), sides[1]->edge(), tolerance)) slivers.add(face);
  }
}

TEDGE* replace_face_with_tedge(FACE* sliver) {
  std::vector<COEDGE*> const sides = sides_of(sliver);
  // Both sides need a face beyond, and a face closed on itself along one edge cannot collapse.
  // Nothing has changed yet when null is returned.
  if (sides.empty() || !sides[0]->partner() || !sides[1]->partner() || sides[0]->edge() == sides[1]->edge()) {
    return nullptr;
  }
  ENTITY_LIST ends, made;
  for (std::size_t i = 2; i < sides.size(); ++i) ends.add(sides[i]->edge());
  // Once the short edges have shrunk to tolerant vertices, the two long sides share their ends and
  // are the whole loop.
  replace_edge_with_tvertex(ends, made);

  // The remaining side passes to the face beyond the removed one, where its parameter curve means nothing.
  sides[0]->set_geometry(nullptr);
  kefl(sides[1]);
  return replace_edge_with_tedge(sides[0]->edge());
}

bool cut_off_spikes(FACE* face, double tolerance) {
  bool found = false;
  for (COEDGE* coedge : coedges_of(face)) {
    // The list was gathered before the cuts, and an earlier cut may have lost a coedge or passed
    // it to a neighbour.
    if (coedge->is_lost() || coedge->face() != face) continue;
    // The call stands first, so that it still runs once a spike has been found.
    found = cut_off_spike(coedge, tolerance) || found;
  }
  return found;
}

bool cut_through_waists(FACE* face, double tolerance) {
  constexpr int most_splits = 4;
  // Each split changes the coedges, so the search starts again until the two sides have matching
  // ends. If the rounds run out, the answer is false although edges may have been split.
  for (int splits = 0; splits <= most_splits; ++splits) {
    if (!face->loop() || face->loop()->next()) return false;
    auto const waist = find_waist(face, tolerance);
    if (!waist) return false;
    auto const [a, b] = *waist;
    if (split_beside_end(a, b, tolerance) || split_beside_end(b, a, tolerance)) continue;
    FACE* const beyond = cut_through(a, b);
    // Either part may have another waist, so both are searched in turn.
    cut_through_waists(face, tolerance);
    cut_through_waists(beyond, tolerance);
    return true;
  }
  return false;
}

}  // namespace qel
