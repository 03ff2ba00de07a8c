/*
 * Finds the coedges in a sheet face's loop that lie between the two ends of an intersection curve,
 * and moves corners or splits edges so that they reach just from one end to the other. Each end is
 * first matched to an edge that is not a cross edge and to the corner of it that should lie at
 * that end. With both matched, the coedges between the two edges are taken; with one, the loop is
 * followed from its corner until the other end is met. An empty result means that no such run was
 * found.
 */
#include "blnd/blend_stage1_protoend_mitring/loop_intersection_curves.hpp"

#include <algorithm>

#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/capped_mitre_attributes.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/sheet_corner_moves.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// A share of the edge's parameter length: an edge of length 10 is allowed 0.2 beyond each end.
constexpr double range_margin = 0.02;

bool is_cross(EDGE const* edge) { return find<ATTRIB_XEDGE>(edge) != nullptr; }
bool cross_edge_at(COEDGE const* coedge, VERTEX const* vertex) {
  return is_cross(coedge->edge()) && ends_at(coedge->edge(), vertex);
}

// On a periodic curve the parameter is first brought into the edge's range. On a circle with range
// 6 to 7, a parameter of 0.2 becomes about 6.48 and counts as within.
bool within_edge(EDGE const* edge, double curve_param, double margin) {
  QELinterval const range = edge->curve_range();
  return range.contains(reduce_to_range(range, edge->geometry()->equation().natural_period(), curve_param), margin);
}

// One end of the curve: the edge that holds it, and the corner of that edge that is to be brought to it.
struct corner_match {
  QELposition position;
  EDGE* edge = nullptr;
  VERTEX* vertex = nullptr;

  bool in_place() const { return vertex->position() == position; }
  // Ends at equal distance give the end vertex.
  VERTEX* nearer_end(EDGE const* on) const {
    return distance_sq(position, on->start_pos()) < distance_sq(position, on->end_pos()) ? on->start() : on->end();
  }
};

// A corner may slide along its edge if a cross edge follows, and if the edge does not vanish.
bool vertex_is_mungeable(corner_match const& match) {
  COEDGE const* const coedge = match.edge->coedge();
  bool const at_end = coedge->end() == match.vertex;
  if ((at_end ? coedge->start() : coedge->end())->position() == match.position) return false;
  return is_cross((at_end ? coedge->next() : coedge->previous())->edge());
}

// Splits the coedge at the point, unless it ends there, and answers the piece at its start or its end.
COEDGE* insert_edge_into_loop(COEDGE* coedge, bool keep_start, QELposition const& point) {
  if ((keep_start ? coedge->end() : coedge->start())->position() == point) return coedge;
  // The neighbour on the kept side is not touched by the split, so the wanted piece is found from
  // it afterwards, whichever piece the old coedge has become.
  COEDGE const* const neighbour = keep_start ? coedge->previous() : coedge->next();
  sg_split_edge_at_vertex(coedge->edge(), new VERTEX(new APOINT(point)));
  return keep_start ? neighbour->next() : neighbour->previous();
}

class loop_rework {
 public:
  // With edge_starts_here given, corners are chosen by the sense of the blend segments; without
  // it, by distance.
  loop_rework(LOOP const* loop, std::optional<bool> edge_starts_here) : loop_(loop), starts_here_(edge_starts_here) {}

  std::vector<COEDGE*> tools_between(QELposition const& from, QELposition const& to) const {
    corner_match start{from};
    corner_match end{to};
    starts_here_ ? match_by_segments(start, end) : match_by_distance(start, end);
    if (start.edge && end.edge) return handle_two_matches(start, end);
    if (start.edge) return handle_one_match(start, to);
    if (end.edge) return handle_one_match(end, from);
    return {};
  }

 private:
  // The loop runs against the blend on the left, so there a spring coedge ends at the blend's start.
  bool ends_at_mitre(ATT_BL_SEG const* spring) const { return starts_on_left(spring) == *starts_here_; }

  // Only springs are considered. The sense of the segment decides which corner is at the mitre,
  // even if the other one is nearer to the point.
  void match_by_segments(corner_match& start, corner_match& end) const {
    for (COEDGE const* coedge : coedges_of(loop_)) {
      ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
      if (is_cross(coedge->edge()) || !is_spring_edge(segment)) continue;
      bool const holds_start = position_on_edge(start.position, coedge->edge());
      bool const holds_end = position_on_edge(end.position, coedge->edge());
      // One spring that holds both ends stops the search, and only matches made before it remain.
      if (holds_start && holds_end) return;
      if (!holds_start && !holds_end) continue;
      corner_match& match = holds_start ? start : end;
      match.edge = coedge->edge();
      match.vertex = ends_at_mitre(segment) ? coedge->end() : coedge->start();
    }
  }

  void match_by_distance(corner_match& start, corner_match& end) const {
    for (COEDGE const* coedge : coedges_of(loop_)) {
      EDGE* const edge = coedge->edge();
      if (is_cross(edge)) continue;
      bool const holds_start = position_on_edge(start.position, edge);
      bool const holds_end = position_on_edge(end.position, edge);
      // Both ends on one edge must get different corners. On an edge from 0 to 10 with start at 7
      // and end at 2, start is farther from the origin and takes the end vertex, and end takes the
      // start vertex.
      if (holds_start && holds_end) {
        QELposition const origin = edge->start_pos();
        start.edge = end.edge = edge;
        start.vertex =
            distance_sq(start.position, origin) < distance_sq(end.position, origin) ? edge->start() : edge->end();
        end.vertex = edge->other_vertex(start.vertex);
      } else if (holds_start && !start.vertex) {
        start.edge = edge;
        start.vertex = start.nearer_end(edge);
      } else if (holds_end) {
        end.edge = edge;
        if (!end.vertex) end.vertex = end.nearer_end(edge);
      }
    }
  }

  // An edge can have coedges in several loops; only the one in this loop gives the right
  // neighbours.
  COEDGE* coedge_in_loop(EDGE const* edge) const {
    for (COEDGE* coedge : coedges_of(edge)) {
      if (coedge->loop() == loop_) return coedge;
    }
    return nullptr;
  }

  // The spring edge at the corner; may be null.
  EDGE* likely_edge_around_vertex(corner_match const& match) const {
    if (find<ATTRIB_SPRING>(match.edge)) return match.edge;
    COEDGE const* const coedge = coedge_in_loop(match.edge);
    if (!coedge) return nullptr;
    COEDGE const* const neighbour = coedge->start() == match.vertex ? coedge->previous() : coedge->next();
    return isSpring(neighbour) ? neighbour->edge() : nullptr;
  }

  // Whether the corner is at its position with a spring edge, which then becomes its edge, or may be moved there.
  bool settle_edge_of(corner_match& match) const {
    if (!match.in_place()) return vertex_is_mungeable(match);
    match.edge = likely_edge_around_vertex(match);
    return match.edge != nullptr;
  }

  // Does nothing for a corner already in place, so callers need not test for that.
  void munge_geometry_vertex(corner_match const& match) const {
    COEDGE* const coedge = match.in_place() ? nullptr : coedge_in_loop(match.edge);
    if (!coedge) return;
    move_sheet_corner_actual(match.edge, match.vertex, match.edge->other_vertex(match.vertex), coedge, match.position);
  }

  // The other end of the curve lies on one of the cross edges that follow the corner: a cap may have made several.
  std::vector<COEDGE*> handle_one_match(corner_match match, QELposition const& other) const {
    COEDGE const* const spring = settle_edge_of(match) ? coedge_in_loop(match.edge) : nullptr;
    if (!spring) return {};
    bool const forward = spring->end() == match.vertex;

    std::vector<COEDGE*> tools;
    for (COEDGE* coedge : coedges_after(spring, forward)) {
      // Only the first coedge past the corner must be marked as a cross edge; later pieces need
      // only have a curve and not be springs.
      if (isSpring(coedge) || !coedge->edge()->geometry() || (tools.empty() && !is_cross(coedge->edge()))) break;
      tools.push_back(coedge);
      if (!position_on_edge(other, coedge->edge())) continue;
      // Of the split coedge the piece towards the corner is kept. Walking forward, that is the
      // piece at its start.
      tools.back() = insert_edge_into_loop(coedge, forward, other);
      // The corner is moved only now, once the other end is found, so a search that fails leaves
      // the sheet as it was.
      munge_geometry_vertex(match);
      return tools;
    }
    return {};
  }

  std::vector<COEDGE*> handle_two_matches(corner_match start, corner_match end) const {
    // Both ends are already corners of one edge, so that edge is itself the answer and needs no
    // change.
    if (start.edge == end.edge && start.in_place() && end.in_place()) return {start.edge->coedge()};
    if (!settle_edge_of(start) || !settle_edge_of(end)) return {};
    bool const end_leads = end.in_place() && !start.in_place();
    // A trial before either corner is moved: if nothing connects the two edges, the sheet stays
    // untouched. It starts from the corner that is in place, if just one is. Its result is
    // dropped, and the call after the moves gives the coedges from start to end.
    if ((end_leads ? handle_generic_two_match_case(end, start) : handle_generic_two_match_case(start, end)).empty())
      return {};

    munge_geometry_vertex(start);
    munge_geometry_vertex(end);
    return handle_generic_two_match_case(start, end);
  }

  // The one of the edge's two coedges that is a real spring of the blend; may be null.
  static COEDGE* spring_coedge(EDGE const* edge) {
    COEDGE* const coedge = find_seg_attrib(edge->coedge()) ? edge->coedge() : edge->coedge()->partner();
    return is_spring_edge(find_seg_attrib(coedge)) ? coedge : nullptr;
  }

  std::vector<COEDGE*> handle_generic_two_match_case(corner_match const& from, corner_match const& to) const {
    // Without the sense of the blend, or in the older behaviour, exactly one cross edge may lie
    // between the two springs.
    if (!starts_here_ || !faces_may_be_parted_behind_several_springs()) return single_cross_between(from, to);
    COEDGE* const first = spring_coedge(from.edge);
    COEDGE const* const last = spring_coedge(to.edge);
    if (!first || !last) return {};
    if (from.edge == to.edge) return {first};

    // The walk leaves the first spring by its mitre end: forward if the coedge ends there,
    // backward if it starts there.
    std::vector<COEDGE*> between = coedges_after(first, ends_at_mitre(find_seg_attrib(first)));
    // Cuts the run before the last spring, which is not itself a tool.
    between.erase(std::ranges::find(between, last), between.end());
    return between;
  }

  static std::vector<COEDGE*> single_cross_between(corner_match const& from, corner_match const& to) {
    COEDGE* const first = from.edge->coedge();
    if (from.edge == to.edge) return {first};
    for (bool forward : {true, false}) {
      COEDGE* const cross = forward ? first->next() : first->previous();
      COEDGE const* const beyond = forward ? cross->next() : cross->previous();
      // On a face with two springs and two cross edges, both directions lead to the other spring.
      // Only the cross edge that touches the matched corner is the right one.
      if (beyond != first && beyond->edge() == to.edge && cross_edge_at(cross, from.vertex)) return {cross};
    }
    return {};
  }

  LOOP const* loop_;
  std::optional<bool> starts_here_;
};

}  // namespace

bool process_matches(QELposition const& start, QELposition const& end, FACE* face, std::optional<bool> edge_starts_here,
                     ENTITY_LIST& tools) {
  // Replaces what the list held and does not add to it.
  tools = ENTITY_LIST(loop_rework(face->loop(), edge_starts_here).tools_between(start, end));
  return !tools.empty();
}

// The point must lie on the curve within QELresabs as well as inside the edge's range.
bool position_on_edge(QELposition const& position, EDGE const* edge) {
  double t = 0.0;
  return tolerance_to_edge(position, edge, true, &t) <= QELresabs && within_edge(edge, t, QELresnor);
}

// Tests only the parameter and ignores the distance from the curve. QELresnor is the least margin,
// so a very short edge still has some tolerance.
bool position_on_rel(QELposition const& position, EDGE const* edge) {
  double t = 0.0;
  tolerance_to_edge(position, edge, true, &t);
  return within_edge(edge, t, std::max(range_margin * edge->param_range().length(), QELresnor));
}

}  // namespace qel
