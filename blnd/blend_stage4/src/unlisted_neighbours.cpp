#include "blnd/blend_stage4/src/unlisted_neighbours.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/ends_in_loops.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage4/src/blend_trial.hpp"
#include "blnd/blend_stage4/src/changed_parts.hpp"
#include "blnd/blend_stage4/src/places_left.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Few edges do, and it takes long to find out which.
bool may_run_on(QELunit_vector const& direction, EDGE const* next, VERTEX const* vertex) {
  constexpr double widest_turn = 0.75;  // the sine
  return biparallel(direction, edge_dir_at(next, vertex), widest_turn);
}

// Whether the edge goes on at an angle. A blend that ends there may cut into the next edge, but not have one along it.
bool bends_into(EDGE const* next, EDGE* edge, VERTEX const* vertex) {
  return next != find_next_smooth_edge(edge, vertex == edge->end()) && !hardly_bends_into(next, edge, vertex) &&
         blend_edge_convexity(next) == blend_edge_convexity(edge);
}

bool ends_at(asked_blend const& asked, QELposition const& point) {
  curve const& path = asked.path->equation();
  return same_point(path.eval_position(asked.edge_range.start_pt()), point) ||
         same_point(path.eval_position(asked.edge_range.end_pt()), point);
}

// A ball that is larger than an older round rests nowhere on both that and the other face. It is as wide as if
// they were flat.
double likely_width_at(asked_blend const& asked, double t) {
  double const width = width_at(asked, t);
  std::optional<asked_section> const at = std::isfinite(width) ? std::nullopt : section_of(asked, t);
  if (!at || asked.kind != asked_blend::shape::round) return width;
  return asked.largest_radius / std::tan(angle_between(at->across.left, at->across.right) / 2.0);
}

bool comes_near(asked_blend const& asked, QELposition const& point) {
  constexpr double allowance = 2.0;  // An edge that is hardly longer than the blend is wide may go.
  curve const& path = asked.path->equation();
  double const nearest = asked.edge_range.clamp(path.foot_param(point, asked.edge_range.mid_pt()));
  return distance(path.eval_position(nearest), point) < allowance * likely_width_at(asked, nearest);
}

// Past its end a blend keeps on along the line or circle of its edge, and takes from its neighbour what is within its
// width of that. A neighbour that does not bend away is not left behind.
bool runs_out_over(asked_blend const& asked, QELposition const& point) {
  curve const& path = asked.path->equation();
  double const t = path.foot_param(point, asked.edge_range.mid_pt());
  double const aside = cross(point - path.eval_position(t), path.eval_direction(t)).len();
  return aside > QELresfit && aside < likely_width_at(asked, t);
}

// Also a joint in one plane.
bool is_bend_of_flat_wall(EDGE const* edge) {
  COEDGE const* const coedge = edge->coedge();
  return is_manifold(coedge) && edge->geometry() &&
         std::ranges::all_of(faces_of(edge), [](FACE const* face) { return is_PLANE(face->geometry()); }) &&
         parallel(coedge_mid_norm(coedge), coedge_mid_norm(coedge->partner()), tangent_mark_angle);
}

// The edge that goes on from there, where no more than such bends end between the two.
EDGE const* find_rest(EDGE const* edge, VERTEX const* vertex) {
  EDGE const* rest = nullptr;
  for (EDGE const* other : edges_around(vertex)) {
    if (other == edge || is_bend_of_flat_wall(other)) continue;
    if (rest) return nullptr;
    rest = other;
  }
  return rest;
}

// On its own curve, with the parts into which a wall that is all but flat has divided the edge from the vertex on.
QELinterval whole_range(EDGE const* edge, VERTEX const* vertex) {
  QELinterval range = edge->curve_range();
  curve const& path = edge->geometry()->equation();
  VERTEX const* end = edge->other_vertex(vertex);
  double t = path.foot_param(end->position(), range.mid_pt());
  t = std::abs(t - range.start_pt()) < std::abs(t - range.end_pt()) ? range.start_pt() : range.end_pt();
  for (EDGE const* rest = find_rest(edge, end); rest && rest != edge; rest = find_rest(rest, end)) {
    end = rest->other_vertex(end);
    if (end == vertex || !rest->geometry() || find<ATTRIB_BLEND>(rest)) break;
    for (QELposition const& point : {edge_mid_pos(rest), end->position()}) {
      double const next = nearest_periodic(path.foot_param(point), path.param_period(), t);
      if (distance(path.eval_position(next), point) > QELresfit) return range;
      range |= t = next;
    }
  }
  return range;
}

bool is_on_edge(BODY const* body, QELposition const& point, double tolerance) {
  auto const is_near = [&](QELbox const& box) { return enlarge_box(box, tolerance) >> point; };
  return std::ranges::any_of(faces_near(body, {point, point}, tolerance), [&](FACE const* face) {
    return std::ranges::any_of(coedges_near(face, is_near), [&](COEDGE const* coedge) {
      return coedge->edge()->geometry() && closest_point_on_edge(coedge->edge(), point).distance < tolerance;
    });
  });
}

}  // namespace

std::vector<unlisted_neighbour> unlisted_neighbours_of(EDGE* edge, start_and_end<std::vector<EDGE*>> const& around) {
  std::vector<unlisted_neighbour> found;
  if (find<ATTRIB_CONC_BLEND>(edge)) return found;  // It rolls on by itself.
  std::vector<FACE*> const faces = faces_of(edge);
  // As on both sides of the tip of a cone that is cut through it.
  auto const parts_the_same_faces = [&](EDGE const* next) {
    return next->coedge() && std::ranges::find(faces, next->coedge()->face()) != faces.end() &&
           std::ranges::is_permutation(faces, faces_of(next));
  };
  for (blend_end const end : {at_start, at_end}) {
    VERTEX* const vertex = end == at_start ? edge->start() : edge->end();
    std::optional<QELunit_vector> direction;
    for (EDGE* next : around[end]) {
      if (next == edge || !next->geometry() || find<ATTRIB_BLEND>(next)) continue;
      if (!direction) direction = edge_dir_at(edge, vertex);
      bool const same_faces = parts_the_same_faces(next);
      if (!same_faces && !may_run_on(*direction, next, vertex)) continue;
      bool const smooth = !same_faces && next == find_next_smooth_edge(edge, end == at_end);
      bool const foot = becomes_a_foot(edge, vertex, next);
      if (same_faces || smooth || foot || hardly_bends_into(next, edge, vertex))
        found.push_back({get_owning_body(next), next->geometry(), whole_range(next, vertex), is_TEDGE(next), smooth});
    }
  }
  // Where a curved face gets too narrow for the ball, its path may turn back, and lead along the edge on the other
  // side.
  for (FACE const* face : faces) {
    if (!face->geometry() || is_PLANE(face->geometry())) continue;
    for (EDGE const* next : edges_of(face)) {
      auto const is_known = [&](unlisted_neighbour const& each) { return each.path == next->geometry(); };
      if (next == edge || !next->geometry() || find<ATTRIB_BLEND>(next) || !parts_the_same_faces(next) ||
          std::ranges::any_of(found, is_known))
        continue;
      found.push_back({get_owning_body(next), next->geometry(), next->curve_range(), is_TEDGE(next), false});
    }
    break;
  }
  return found;
}

std::vector<EDGE const*> unlisted_turnings_of(EDGE* edge, asked_blend const& asked) {
  constexpr double allowance = 2.0;  // Past a corner that has been cut off, the ball touches down farther on.
  std::vector<EDGE const*> found;
  std::optional<double> reach;
  for (blend_end const end : {at_start, at_end}) {
    VERTEX const* const vertex = end == at_start ? edge->start() : edge->end();
    QELunit_vector const direction = edge_dir_at(edge, vertex);
    for (blend_side const side : {left_side, right_side}) {
      COEDGE const* const own = side_coedge(edge, side);
      bool const forwards = own != coedge_leaving(edge, end);
      auto const beyond = [&](COEDGE const* coedge) { return forwards ? coedge->next() : coedge->previous(); };
      for (COEDGE const* coedge = beyond(own); coedge && coedge != own; coedge = beyond(coedge)) {
        EDGE const* const next = coedge->edge();
        if (!next->geometry() || find<ATTRIB_BLEND>(next)) break;
        VERTEX const* const near_end = forwards ? coedge->start() : coedge->end();
        if (near_end != vertex) {
          if (!reach) reach = allowance * width_at(asked, asked.end_param(end));
          if (distance(near_end->position(), vertex->position()) > *reach) break;
        }
        if (!may_run_on(direction, next, near_end) || (near_end == vertex && bends_into(next, edge, vertex)))
          found.push_back(next);
      }
    }
  }
  return found;
}

std::optional<QELposition> place_used_up(unlisted_neighbour const& neighbour, std::vector<asked_blend> const& request) {
  double const tolerance = neighbour.tolerant ? QELresfit : least_change(request);
  auto const at_share = [&](double share) {
    return neighbour.path->equation().eval_position(neighbour.range.interpolate(share));
  };
  auto const may_run_out = [&](asked_blend const& asked) {
    return neighbour.may_bend_away && (ends_at(asked, at_share(0.0)) || ends_at(asked, at_share(1.0)));
  };
  std::optional<QELposition> place;
  for (double const share : {0.01, 0.1, 0.3, 0.5, 0.7, 0.9, 0.99}) {
    QELposition const point = at_share(share);
    if (std::ranges::any_of(request, [&](asked_blend const& asked) { return comes_near(asked, point); })) continue;
    // A blend along it may leave its place, as below a foot or beside a tangent wall, but no edge there.
    if (is_on_edge(neighbour.body, point, tolerance)) return std::nullopt;
    auto const is_run_out_over = [&](asked_blend const& asked) {
      return may_run_out(asked) && runs_out_over(asked, point);
    };
    if (std::ranges::none_of(request, is_run_out_over)) place = point;
  }
  return place;
}

std::optional<QELposition> place_turned_into(asked_blend const& turned, std::vector<asked_blend> const& request,
                                             changed_faces const& changed) {
  if (!turned.path->is_lost()) return std::nullopt;
  // Where the older round has left little of a side, the ball is on that only at the far end.
  for (double const share : {0.0, 0.5, 1.0}) {
    std::optional<asked_section> const at = section_of(turned, turned.edge_range.interpolate(share));
    std::optional<blend_place> const place = at ? place_of(turned, *at) : std::nullopt;
    if (!place || !blend_trial(request, changed, turned, *at, *place).is_in_place()) continue;
    if (std::ranges::none_of(request, [&](asked_blend const& asked) { return may_reach(asked, at->root); }))
      return at->root;
  }
  return std::nullopt;
}

}  // namespace qel
