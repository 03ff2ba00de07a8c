/*
 * Watches a graph of edges that wait for their blends while other blends change the body. The
 * constructor takes stock of pieces, corners and open ends with their walls, and the later
 * questions compare the present state with that stock. When replaced edges are taken in, the
 * object is built anew from its current pieces, so that later changes are measured from there.
 */
#include "blnd/blend_api/src/awaited_network.hpp"

#include <algorithm>

#include "blnd/blend_api/src/in_turn_notes.hpp"
#include "blnd/blend_api/src/replaced_edges.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

awaited_network::awaited_network(ENTITY_LIST const& graph, in_turn_notes const& notes)
    : pieces_(new LOP_PROTECTED_LIST), corners_may_be_replaced_(notes.corners_may_be_replaced) {
  if (notes.edges_may_be_replaced) replaced_.emplace(graph, notes.corners_may_be_replaced);
  ENTITY_LIST ends;
  for (ENTITY* entity : graph) {
    auto const* const edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    pieces_->add_ent(entity);
    listed_.add(entity);
    ++edge_count_;
    if (edge->start() == edge->end()) continue;
    // A vertex met for the second time is a corner. In a chain a-b-c, b is in both lists, so the
    // loop below notes only a and c.
    for (VERTEX* end : {edge->start(), edge->end()}) (ends.contains(end) ? corners_ : ends).add(end);
  }
  edge_convexity_class const kind = common_convexity(graph);
  for (ENTITY* end : ends) {
    if (!corners_.contains(end)) note_end(static_cast<VERTEX*>(end), kind);
  }
  gap_count_ = count_gaps();
}

bool awaited_network::is_broken() const {
  // An unchanged number of pieces is taken as no new gap, without counting vertices. A lost corner
  // breaks the network either way.
  return (pieces_->list().iteration_count() != edge_count_ && count_gaps() > gap_count_) ||
         std::ranges::any_of(corners_, &ENTITY::is_lost);
}

ENTITY_LIST awaited_network::lost_end_walls() const {
  ENTITY_LIST lost;
  for (open_end const& end : ends_) {
    auto const is_there = [&](ENTITY const* wall) {
      return !wall->is_lost() &&
             distance(end.point, find_cls_ptto_face(end.point, static_cast<FACE const*>(wall))) < end.reach;
    };
    // One wall still within reach of the blend is enough for it to end in. Otherwise all walls of
    // that end are reported.
    if (std::ranges::none_of(end.walls, is_there)) lost.add(end.walls);
  }
  return lost;
}

ENTITY_LIST awaited_network::take_replaced_edges(edge_convexity_class earlier, double radius) {
  ENTITY_LIST found;
  if (!replaced_ || is_begun_) return found;
  bool const is_whole = !is_broken() && !is_used_up();
  if (!is_whole) found = replaced_->find(earlier, radius);
  // A network that is still whole goes on with nothing found and takes stock again, since it may
  // have been divided. A broken one without replacements keeps its old stock and so stays broken.
  if (!is_whole && found.empty()) return found;
  pieces_->add_ent(found);
  // Building anew would list all present pieces, so the original list is put back afterwards.
  ENTITY_LIST const listed = listed_;
  in_turn_notes const as_before{.edges_may_be_replaced = true, .corners_may_be_replaced = corners_may_be_replaced_};
  *this = awaited_network(ENTITY_LIST(pieces_->list()), as_before);
  listed_ = listed;
  return found;
}

void awaited_network::note_end(VERTEX const* vertex, edge_convexity_class kind) {
  open_end end{vertex->position(), 0.0, {}};
  ENTITY_LIST beside;
  QELvector inwards(0.0, 0.0, 0.0);
  for (EDGE const* edge : edges_of(vertex)) {
    if (!contains(edge)) continue;
    beside.add(faces_of(edge));
    // An open end has just one edge of the network, which therefore supplies both the reach and
    // the direction.
    end.reach = reach_of_blend(edge);
    inwards = edge_mid_pos(edge) - end.point;
  }
  for (FACE* face : faces_of(vertex)) {
    if (beside.contains(face)) continue;
    end.walls.add(face);
    bool has_blends = false;
    auto const is_added_to = [&] {
      double const height = dot(inwards, sg_get_face_normal(face, end.point));
      return (kind == convex_edge_class && height > QELresabs) || (kind == concave_edge_class && height < -QELresabs);
    };
    for (EDGE const* edge : edges_of(face)) {
      if (!find_ffblend_attrib(edge)) continue;
      // Gives up the whole end, not just this face: every wall must have blends, and each of these
      // must be of the same kind or lie on a wall to which this blend adds.
      if (blend_edge_convexity(edge) != kind && !is_added_to()) return;
      has_blends = true;
    }
    if (!has_blends) return;
  }
  if (!end.walls.empty()) ends_.push_back(end);
}

int awaited_network::count_gaps() const {
  ENTITY_LIST vertices;
  for (ENTITY* piece : pieces_->list()) {
    auto const* const edge = static_cast<EDGE const*>(piece);
    vertices.add(edge->start());
    vertices.add(edge->end());
  }
  // Two joined edges give 3 - 2 = 1. Dividing one gives 4 - 3 = 1 again, but taking a piece from
  // its middle gives 5 - 3 = 2, a new gap.
  return vertices.count() - pieces_->list().iteration_count();
}

}  // namespace qel
