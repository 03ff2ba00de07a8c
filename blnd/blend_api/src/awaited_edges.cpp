/*
 * Remembers the edges of both groups before the first blends are made, and compares the edges that
 * these leave with what it remembers. Paths, faces, stops and middles are stored apart from the
 * edges, because an edge may be gone by the time it is asked about. The hand_on methods give the
 * round of a used-up edge to new edges and mark them for the base group, while the reject methods
 * raise BL_UNFIN_SHEET where a corner would stay sharp.
 */
#include "blnd/blend_api/src/awaited_edges.hpp"

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

#include "blnd/blend_api/mixed_convexity.hpp"
#include "blnd/blend_api/src/awaited_entity.hpp"
#include "blnd/blend_api/src/awaited_stops.hpp"
#include "blnd/blend_api/src/mix_groups.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage1_graph/stopped_ends.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

// What is to be blended, and where it was.
struct awaited_edges::awaited_edge {
  explicit awaited_edge(EDGE* edge)
      : pieces(edge),
        blend_stops(edge),
        path(edge->geometry()->equation().make_copy()),
        convexity(blend_edge_convexity(edge)) {
    // The ends of the path's range are now those of the edge, on which the tests for ends and for
    // feet between them rely.
    path->limit(edge->curve_range());
    for (COEDGE const* coedge : coedges_of(edge)) faces.add(coedge->face());
    for (VERTEX const* vertex : vertices_of(edge)) {
      if (stops_short_of(vertex, edge)) stops.push_back(vertex->position());
    }
    ATTRIB_CONST_ROUND const* const round = find<ATTRIB_CONST_ROUND>(edge);
    // Stays 0 for other blends and for rounds with a stop, and the hand_on methods pass over
    // these.
    if (round && !has_stop(*round)) radius = round->radius();
  }

  // Whether the corner is there still, between one of the first blends and the other face.
  bool goes_on_along(EDGE const* edge) const {
    // One end on the path is enough, since the new edge may bend away from it farther on.
    return edge->geometry() && !find<ATTRIB_BLEND>(edge) && blend_edge_convexity(edge) == convexity &&
           (leads_on_from(edge->start_pos()) || leads_on_from(edge->end_pos()));
  }

  // Whether it is there in front of the same wall, though one of the first blends has come out just beyond this edge.
  bool has_moved_to(EDGE const* edge) const { return !find<ATTRIB_BLEND>(edge) && is_replaced_by(edge); }
  bool is_replaced_by(EDGE const* edge) const {
    if (!is_beside_same_wall(edge)) return false;
    QELinterval const range = path->param_range();
    double const t = path->foot_param(edge_mid_pos(edge));
    // The foot of the middle has to lie strictly between the ends: on a range from 0 to 10, one at
    // 4 counts and one at 10 does not.
    return t > range.start_pt() + QELresfit && t < range.end_pt() - QELresfit;
  }

  // Whether it lies in front of the same wall, no farther from this edge than the first blends reach.
  bool is_continued_by(EDGE const* edge, double reach) const {
    if (find<ATTRIB_BLEND>(edge) || !is_beside_same_wall(edge)) return false;
    QELposition const middle = edge_mid_pos(edge);
    QELinterval const range = path->param_range();
    // Unlike in is_replaced_by, an edge beyond the end may count. A foot at 12 on a range from 0
    // to 10 is moved back to 10, and the distance is measured from there.
    double const t = std::clamp(path->foot_param(middle), range.start_pt(), range.end_pt());
    return distance(path->eval_position(t), middle) < reach;
  }

  // Faces are compared by address alone, so a wall counts only while it is still the same face.
  bool is_beside_same_wall(EDGE const* edge) const {
    return edge->geometry() && blend_edge_convexity(edge) == convexity &&
           std::ranges::any_of(coedges_of(edge),
                               [&](COEDGE const* coedge) { return coedge->face() && faces.contains(coedge->face()); });
  }

  // Whether the other edge goes on from it smoothly.
  bool leads_into(awaited_edge const& next) const {
    // Looks at both ends of this path, but the next one may pass there anywhere along its length.
    // Directions may be opposite, as the two curves need not run the same way.
    return convexity == next.convexity && std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
             QELinterval const range = path->param_range();
             double const t = end == at_start ? range.start_pt() : range.end_pt();
             QELposition const place = path->eval_position(t);
             return next.path->test_point_tol(place) &&
                    biparallel(path->eval_direction(t), next.path->eval_direction(next.path->foot_param(place)),
                               res_near_tangent.value());
           });
  }

  // False also where the vertex is off the path or at a stop, so a negative answer does not by
  // itself mean that the edge goes on smoothly.
  bool leaves_at_an_angle(EDGE const* edge, VERTEX const* vertex) const {
    return leads_on_from(vertex->position()) &&
           !biparallel(edge_dir_at(edge, vertex), path->eval_direction(path->foot_param(vertex->position())),
                       res_near_tangent.value());
  }

  // The edges of the wall at which a blend stops begin there, too.
  bool leads_on_from(QELposition const& place) const {
    return path->test_point_tol(place) &&
           std::ranges::none_of(stops, [&](QELposition const& stop) { return same_point(stop, place); });
  }

  awaited_entity pieces;
  awaited_stops blend_stops;
  std::unique_ptr<curve> path;
  edge_convexity_class convexity;
  ENTITY_LIST faces;
  std::vector<QELposition> stops;
  double radius = 0.0;  // of a plain round
};

std::vector<awaited_edges::awaited_edge> awaited_edges::edges_in(ENTITY_LIST const& group) {
  std::vector<awaited_edge> awaited;
  for (EDGE* edge : group.array<EDGE>()) awaited.emplace_back(edge);
  return awaited;
}

awaited_edges::awaited_edges(ENTITY const* body)
    : first_(edges_in(marked_edges(body, mix_group))), later_(edges_in(marked_edges(body, base_group))) {
  // The widest blend decides: reaches of 1, 3 and 2 give 3. With none it stays 0, and
  // is_continued_by then accepts nothing.
  for (EDGE const* edge : marked_edges(body, mix_group).array<EDGE>()) reach_ = std::max(reach_, reach_of_blend(edge));
  for (EDGE const* edge : marked_edges(body, base_group).array<EDGE>())
    middles_.push_back({edge, edge_mid_pos(edge), edge_mid_dir(edge)});
}

// Defined here because the vectors can only destroy an awaited_edge where that type is complete.
awaited_edges::~awaited_edges() = default;

void awaited_edges::keep_stops_in_place() const {
  for (awaited_edge const& each : later_) {
    ENTITY_LIST const& pieces = each.pieces.pieces();
    // An edge that was cut into several pieces, or of which nothing is left, is passed over.
    if (pieces.iteration_count() == 1) each.blend_stops.keep_on(static_cast<EDGE*>(pieces.first()));
  }
}

void awaited_edges::hand_on_to_full_rounds(ENTITY_LIST const& new_edges) const {
  for (awaited_edge const& each : later_) {
    if (!full_rounds_leave_fillets_their_edges() || each.radius == 0.0 || !each.pieces.is_used_up()) continue;
    auto const go_over_into_each_other = [&](EDGE const* first, EDGE const* next, VERTEX const* vertex) {
      // The shared vertex has to lie on the old path, and both edges have to leave it in the
      // direction of that path.
      return each.leads_on_from(vertex->position()) && std::ranges::all_of(std::array{first, next}, [&](auto* edge) {
               return each.goes_on_along(edge) && !each.leaves_at_an_angle(edge, vertex);
             });
    };
    for (EDGE* first : new_edges.array<EDGE>()) {
      // Once a pair has its rounds, this keeps its second edge from starting the same pair again.
      if (find<ATTRIB_BLEND>(first)) continue;
      for (VERTEX* vertex : vertices_of(first)) {
        ENTITY_LIST pair{first};
        for (EDGE* next : edges_around(vertex)) {
          if (next == first || !new_edges.contains(next)) continue;
          bool const meet_in_ridge = each.is_replaced_by(first) && each.is_replaced_by(next);
          if (meet_in_ridge || go_over_into_each_other(first, next, vertex)) pair.add(next);
        }
        // There must be exactly one partner. With two candidates the list holds three edges, and
        // which of them should carry the fillet on is undecided.
        if (pair.iteration_count() != 2) continue;
        set_const_rounds(pair, each.radius / scale_from_space(first));
        // With the mark of the base group the new edges are treated like those that were to be
        // blended later from the beginning.
        add_group_mark(pair, base_group);
      }
    }
  }
}

void awaited_edges::hand_on_from_ends_of_chains(ENTITY_LIST const& new_edges) const {
  for (awaited_edge const& each : later_) {
    if (each.radius == 0.0 || !has_ended_a_chain(each)) continue;
    ENTITY_LIST moved;
    for (EDGE* edge : new_edges.array<EDGE>()) {
      if (each.is_continued_by(edge, reach_)) moved.add(edge);
    }
    // The scale is taken from the first edge, so there has to be one.
    if (moved.empty()) continue;
    set_const_rounds(moved, each.radius / scale_from_space(moved.first()));
    add_group_mark(moved, base_group);
  }
}

// Where a part of its chain is left, that ends there as it does beside a part of this edge.
bool awaited_edges::has_ended_a_chain(awaited_edge const& awaited) const {
  // Both conditions matter: this edge has no piece left, and another edge of the base group
  // survives into which its path leads smoothly. If the whole chain is gone, no end has been lost
  // and the usual checks apply.
  return chains_may_lose_their_end() && awaited.pieces.is_used_up() &&
         std::ranges::any_of(later_, [&](awaited_edge const& other) {
           return &other != &awaited && !other.pieces.is_used_up() && awaited.leads_into(other);
         });
}

bool awaited_edges::is_corner_left(awaited_edge const& awaited, ENTITY_LIST const& new_edges) {
  // The foot of a curved wall goes on straight where that had to be extended, to end the blend of the next edge.
  auto const is_of_next_wall = [&](EDGE* edge) {
    // An edge is excused if, at either end, it carries on an older edge without a blend and leaves
    // the awaited path there at an angle. It then belongs to the next wall and is no remnant of
    // this corner.
    return std::ranges::any_of(std::array{false, true}, [&](bool at_end) {
      EDGE const* const before = find_next_smooth_edge(edge, at_end);
      return before && !new_edges.contains(before) && !blended(before) &&
             awaited.leaves_at_an_angle(edge, at_end ? edge->end() : edge->start());
    });
  };
  return awaited.pieces.is_used_up() && std::ranges::any_of(new_edges.array<EDGE>(), [&](EDGE* edge) {
           return awaited.goes_on_along(edge) && !is_of_next_wall(edge);
         });
}

// One of the first blends may be so wide that it takes the wall of the next with it, whose corner then stays sharp.
void awaited_edges::reject_first_corners_left(ENTITY_LIST const& new_edges) const {
  auto const is_left = [&](awaited_edge const& each) { return is_corner_left(each, new_edges); };
  if (std::ranges::any_of(first_, is_left)) bl_sys_error(BL_UNFIN_SHEET);
}

void awaited_edges::reject_later_corners_left(ENTITY_LIST const& new_edges) const {
  // The two checks use different evidence: this one the pieces left of an edge, the next one the
  // middle of an edge that is lost itself.
  reject_used_up_edges(new_edges);
  reject_dropped_blends(new_edges);
}

void awaited_edges::reject_used_up_edges(ENTITY_LIST const& new_edges) const {
  for (awaited_edge const& each : later_) {
    // In this mode a used-up edge is enough to fail, whether or not a corner can be found, and
    // nothing is noted in the record.
    if (other_convexity_first::any() && each.pieces.is_used_up()) bl_sys_error(BL_UNFIN_SHEET);
    // Edges like this are the business of hand_on_from_ends_of_chains, so they are no failure
    // here.
    if (has_ended_a_chain(each)) continue;
    bool const has_moved =
        each.pieces.is_used_up() &&
        std::ranges::any_of(new_edges.array<EDGE>(), [&](EDGE const* edge) { return each.has_moved_to(edge); });
    if (used_up_edges_allowed::any() || !(has_moved || is_corner_left(each, new_edges))) continue;
    // The note has to come first, as the error leaves this method.
    note_in_record(&run_record::edges_used_up);
    bl_sys_error(BL_UNFIN_SHEET);
  }
}

// Blends that use an edge up exactly take its mark with it, though their own edges may carry on just as sharp.
void awaited_edges::reject_dropped_blends(ENTITY_LIST const& new_edges) const {
  for (edge_middle const& middle : middles_) {
    if (!middle.edge->is_lost()) continue;
    for (EDGE const* edge : new_edges.array<EDGE>()) {
      // The box is a quick test that spares most edges the search for the closest point.
      if (!edge->geometry() || find<ATTRIB_BLEND>(edge) || !(get_edge_box(edge) >> middle.position)) continue;
      edge_foot const foot = closest_point_on_edge(edge, middle.position);
      // An edge that merely crosses the old middle is no continuation, so it must also run
      // parallel to the old edge there.
      if (foot.distance < QELresabs && is_sharp(blend_edge_convexity(edge)) &&
          biparallel(edge_param_dir(edge, foot.param), middle.direction, res_near_tangent.value()))
        bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, middle.position);
    }
  }
}

}  // namespace qel
