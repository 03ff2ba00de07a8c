/*
 * Decides whether a blend with a spring curve shrunk to a point may be made now or has to let its
 * neighbours go first. The blends are followed both ways along the face of the other spring, and
 * the number found on either side picks what happens: this blend is suspended, or it takes the
 * place of a neighbour. Attributes are changed on the way, so even a false answer can leave blends
 * suspended and vertex blends removed.
 */
#include "blnd/blend_stage1/src/sphere_check.hpp"

#include <algorithm>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1/smooth_biblends.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/intersect/curve_curve.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

struct neighbour {
  COEDGE* coedge = nullptr;
  ATTRIB_BLEND* att = nullptr;
};

// The blends that follow in one direction along a face, and the first one that leaves it.
struct run_along_face {
  std::vector<neighbour> along;
  neighbour beyond;
};

// Stops at a missing neighbour, at a blend met before, or at the first one in another face, which
// is kept in `beyond`.
run_along_face follow(COEDGE* start, bool forwards, ENTITY_LIST const& atts) {
  run_along_face run;
  for (COEDGE* coedge = start; coedge->partner();) {
    ATTRIB_BLEND* att = nullptr;
    // The exit is sought at the start of the coedge given. Going forwards, the partner is passed,
    // whose start is this one's end, and the exit is on this side already; going backwards, the
    // exit's partner is.
    COEDGE* const exit = bi_blend_vertex_exit(forwards ? coedge->partner() : coedge, atts, att);
    coedge = forwards || !exit ? exit : exit->partner();
    if (!coedge || coedge == start || std::ranges::count(run.along, coedge, &neighbour::coedge)) break;
    if (coedge->face() != start->face()) {
      run.beyond = {coedge, att};
      break;
    }
    run.along.push_back({coedge, att});
  }
  return run;
}

std::unique_ptr<curve> limited_curve(COEDGE const* coedge) {
  std::unique_ptr<curve> path = coedge->oriented_curve();
  if (path) path->limit(coedge->param_range());
  return path;
}

void note_if_unseen(ATTRIB_BLEND* att) {
  if (att->attempt_count() == 0) att->note_seen();
}

class sphere_check {
 public:
  // start_ is worked out from point_side_, so the order of the members matters. If both springs
  // are points, the left one counts as the point.
  sphere_check(blend_graph const& graph, ATTRIB_FFBLEND* att, EDGE* edge, ffblend_geom const& geometry)
      : all_(*graph.all_imp_atts()),
        pending_(graph.imp_atts(graph.find_sequence(att))),
        att_(att),
        geometry_(geometry),
        point_side_(geometry.left_spring.is_point() ? left_side : right_side),
        start_(edge->coedge()->face() == att->side_face(opposite(point_side_)) ? edge->coedge()
                                                                               : edge->coedge()->partner()) {}

  bool may_be_made_now() {
    if (!start_) return false;
    run_along_face const behind = follow(start_, false, all_), ahead = follow(start_, true, all_);
    // Example: none behind and two ahead makes `run` the one ahead, of size 2, so its second blend
    // is handled. One on either side makes `run` the one behind, of size 1, and both are handled.
    // No neighbours, or more than two, change nothing.
    bool const forwards = behind.along.empty();
    run_along_face const& run = forwards ? ahead : behind;
    std::size_t const neighbours = behind.along.size() + ahead.along.size();
    if (neighbours == 1) return swallows_neighbour(run, forwards);
    if (neighbours == 2 && run.along.size() == 2) give_way_to_middle(run.along[1], forwards);
    if (neighbours == 2 && run.along.size() == 1) give_way_to_both(behind.along[0], ahead.along[0]);
    return false;
  }

 private:
  void remove_vertex_blend(VERTEX const* vertex) {
    ATTRIB_BLEND* const blend = blended_in_list(vertex, all_);
    if (!blend) return;
    // The pending list must drop the attribute before it is lost.
    pending_->remove_imp_att(blend);
    blend->lose();
  }

  // The two neighbours are freed to go first, and the vertex blends at both ends of this edge go.
  void give_way_to_both(neighbour const& behind, neighbour const& ahead) {
    att_->suspend();
    for (ATTRIB_BLEND* other : {behind.att, ahead.att}) {
      other->lift_suspension();
      note_if_unseen(other);
    }
    remove_vertex_blend(behind.coedge->end());
    remove_vertex_blend(ahead.coedge->start());
  }

  // The blend between this one and the second is left active, while both of its outer neighbours
  // are suspended and the vertex blends at its two ends removed.
  void give_way_to_middle(neighbour const& second, bool forwards) {
    note_if_unseen(second.att);
    att_->suspend();
    second.att->suspend();
    remove_vertex_blend(forwards ? start_->end() : start_->start());
    remove_vertex_blend(forwards ? second.coedge->start() : second.coedge->end());
  }

  // The sphere stands in for its neighbour when its spring reaches the edge beyond that one.
  bool swallows_neighbour(run_along_face const& run, bool forwards) {
    neighbour const& next = run.along.front();
    auto* const beyond = entity_cast<ATTRIB_FFBLEND>(run.beyond.att);
    // A neighbour that has faces already can no longer be replaced, and `beyond` is needed because
    // its support may change below.
    if (next.att->n_sheet_faces() > 0 || !beyond) return false;

    curve const& spring = *geometry_.spring(opposite(point_side_)).cur();
    COEDGE const* const far = forwards ? next.coedge->next() : next.coedge->previous();
    auto const far_curve = limited_curve(far);
    if (!far_curve || !int_cur_cur(spring, *far_curve, far_curve->bound(far->param_range()))) return false;

    auto const near_curve = limited_curve(forwards ? start_->partner()->previous() : start_->partner()->next());
    next.att->suspend();
    remove_vertex_blend(next.coedge->start());
    // If the point does not lie on the adjoining edge, the blend beyond has to meet this one's
    // face on that side: its vertex blend goes too and it takes over this support.
    if (!near_curve || !near_curve->test_point_tol(geometry_.spring(point_side_).pos())) {
      remove_vertex_blend(next.coedge->end());
      point_side_ == left_side ? beyond->set_left_face(att_->left_face()) : beyond->set_right_face(att_->right_face());
    }
    return true;
  }

  ENTITY_LIST const& all_;
  graph_impl_atts* pending_;
  ATTRIB_FFBLEND* att_;
  ffblend_geom const& geometry_;
  blend_side point_side_;
  COEDGE* start_;  // In the face of the spring that is a curve.
};

}  // namespace

// Needs a current blend graph and a non-null geometry, and answers false when neither spring is a
// point.
bool check_sphere_next_attrib(EDGE* edge, ffblend_geom* geometry) {
  blend_graph const& graph = *current_blend_graph();
  auto* const att = entity_cast<ATTRIB_FFBLEND>(blended_in_list(edge, *graph.all_imp_atts()));
  if (!att || !(geometry->left_spring.is_point() || geometry->right_spring.is_point())) return false;
  return sphere_check(graph, att, edge, *geometry).may_be_made_now();
}

}  // namespace qel
