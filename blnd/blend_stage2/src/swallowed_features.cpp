#include "blnd/blend_stage2/src/swallowed_features.hpp"

#include <algorithm>
#include <iterator>

#include "blnd/blend_stage2/stage_three.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/boolean/boolean_stages.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/face_domain.hpp"
#include "kernel/topology/mass_properties.hpp"

namespace qel {

namespace {

void add_points(EDGE const* edge, std::vector<QELposition>& points) {
  constexpr int spans = 8;
  if (!edge->geometry()) return;
  for (int i = 0; i <= spans; ++i)
    points.push_back(edge_param_pos(edge, edge->param_range().interpolate(i / double(spans))));
}

std::vector<QELposition> boundary_points(std::span<FACE* const> faces) {
  std::vector<QELposition> points;
  for (FACE const* face : faces) {
    for (EDGE const* edge : edges_of(face)) add_points(edge, points);
  }
  return points;
}

// A body's attitude has no say in it, as it would in the size of a box.
double size_of(std::vector<QELposition> const& points) {
  auto const farthest_from = [&](QELposition const& from) {
    return *std::ranges::max_element(points, {}, [&](QELposition const& point) { return distance_sq(from, point); });
  };
  QELposition const end = farthest_from(points.front());
  return distance(end, farthest_from(end));
}

// Whether a point lies in the convex hull of others or near it. The search steps towards the corner that lies farthest
// that way, until the distance is known well enough.
bool near_hull(std::vector<QELposition> const& corners, QELposition const& point, double margin) {
  constexpr int most_steps = 100;
  QELposition nearest = corners.front();
  for (int i = 0; i < most_steps && distance(point, nearest) > margin; ++i) {
    QELvector const missing = point - nearest;
    auto const ahead = [&](QELposition const& corner) { return dot(corner - nearest, missing); };
    QELvector const leg = *std::ranges::max_element(corners, {}, ahead) - nearest;
    double const gain = dot(leg, missing);
    if (missing.len_sq() - gain > margin * missing.len()) return false;
    nearest += std::min(gain / leg.len_sq(), 1.0) * leg;
  }
  return true;
}

// Whether none lies farther from other faces than the margin.
bool lie_near(std::vector<QELposition> const& points, std::vector<QELposition> const& corners, double margin) {
  return std::ranges::all_of(points, [&](QELposition const& point) { return near_hull(corners, point, margin); });
}

// Whether it is no small share of the body, with the pieces of the cut faces.
bool is_large_part(BODY const* blank, FACE const* of_part, ENTITY_LIST const& discarded) {
  constexpr double small_part = 0.25;  // of the area that is left
  constexpr double rough_accuracy = 1e-2;
  double excess = 0.0;
  for (FACE const* face : discarded.array<FACE>()) {
    if (get_owning_body(face) == blank) excess += face_area(face, rough_accuracy) / small_part;
  }
  for (FACE const* face : faces_of(of_part->shell())) {
    if (!discarded.contains(face) && (excess -= face_area(face, rough_accuracy)) < 0.0) return false;
  }
  return true;
}

// The caps that hang together with one, and the blends beside them, with points of the sections in which they meet.
struct capped_end {
  std::vector<FACE*> caps, blends;
  std::vector<QELposition> sections;
};
capped_end end_capped_by(FACE* cap, ENTITY_LIST const& caps) {
  capped_end end{{cap}, {}, {}};
  for (std::size_t i = 0; i < end.caps.size(); ++i) {
    for (COEDGE const* coedge : coedges_of(end.caps[i])) {
      if (!coedge->partner()) continue;
      FACE* const beside = coedge->partner()->face();
      std::vector<FACE*>& list = caps.contains(beside) ? end.caps : end.blends;
      if (&list == &end.blends) add_points(coedge->edge(), end.sections);
      if (std::ranges::find(list, beside) == list.end()) list.push_back(beside);
    }
  }
  return end;
}

// The edges round a connected part of the faces, all of which get known.
std::vector<EDGE*> rims_of_part(FACE* first, ENTITY_LIST const& faces, ENTITY_LIST& known) {
  std::vector<FACE*> part{first};
  std::vector<EDGE*> rims;
  known.add(first);
  for (std::size_t i = 0; i < part.size(); ++i) {
    for (COEDGE const* coedge : coedges_of(part[i])) {
      FACE* const beside = coedge->partner() ? coedge->partner()->face() : nullptr;
      if (!faces.contains(beside)) {
        rims.push_back(coedge->edge());
      } else if (!known.contains(beside)) {
        known.add(beside);
        part.push_back(beside);
      }
    }
  }
  return rims;
}

bool hang_together(std::vector<EDGE*> edges) {
  if (edges.empty()) return true;
  auto const touch = [](EDGE const* one, EDGE const* other) {
    return ends_at(one, other->start()) || ends_at(one, other->end());
  };
  auto reached = std::next(edges.begin());
  for (auto each = edges.begin(); each != reached; ++each)
    reached = std::partition(reached, edges.end(), [&](EDGE const* other) { return touch(*each, other); });
  return reached == edges.end();
}

bool are_convex(std::vector<EDGE*> const& rims) {
  return std::ranges::all_of(rims, [](EDGE const* rim) { return blend_edge_convexity(rim) == convex_edge_class; });
}

// Whether it is the wall of a bore that has no bottom. That of a countersunk one may be conical.
bool leads_from_mouth_to_mouth(FACE const* wall) {
  std::vector<EDGE*> const rims = edges_of(wall);
  return is_cylinder(&wall->geometry()->equation()) && are_convex(rims) && !hang_together(rims);
}

// Whether the walls of a void have gone that were joined to what stands in it.
bool has_island(LUMP const* lump) {
  constexpr double rough_accuracy = 1e-2;
  std::vector<SHELL*> const shells = shells_of(lump);
  return shells.size() > 1 &&
         std::ranges::count_if(shells, [](SHELL* shell) { return shell_volume(shell, rough_accuracy) > 0.0; }) > 1;
}

}  // namespace

// A part that hangs on by a neck reaches far beyond the sheet, and is no small share of the body.
void reject_severed_part(BODY const* blank, swallowed_faces const& going) {
  constexpr double near_sheet = 0.4;
  std::vector<FACE*> const faces = going.swallowed.array<FACE>();
  std::vector<QELposition> const sheet = boundary_points(going.adopted);
  if (sheet.empty() || lie_near(boundary_points(faces), sheet, near_sheet * size_of(sheet))) return;
  if (is_large_part(blank, faces.front(), going.discarded)) sys_error(BOOL_INCONSISTENT_RELATIONS);
}

ENTITY_LIST walls_at_ends_of(ENTITY_LIST const& blended) {
  ENTITY_LIST walls;
  for (ENTITY const* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge || edge->start() == edge->end()) continue;
    std::vector<FACE*> const supports = faces_of(edge);
    auto const is_support = [&](FACE const* face) { return std::ranges::find(supports, face) != supports.end(); };
    for (VERTEX const* end : {edge->start(), edge->end()}) {
      std::vector<EDGE*> const around = edges_around(end);
      // The blend turns the corner there, and may use the wall up as it does its other faces.
      auto const runs_on_along = [&](FACE const* wall) {
        return std::ranges::any_of(
            around, [&](EDGE* next) { return blended.contains(next) && std::ranges::count(faces_of(next), wall) > 0; });
      };
      for (EDGE const* wing : around) {
        std::vector<FACE*> const beside = faces_of(wing);
        if (wing == edge || blend_edge_convexity(wing) != concave_edge_class ||
            std::ranges::count_if(beside, is_support) != 1)
          continue;
        FACE* const wall = *std::ranges::find_if_not(beside, is_support);
        if (!runs_on_along(wall)) walls.add(wall);
      }
    }
  }
  return walls;
}

void reject_end_walls(swallowed_faces const& going, ENTITY_LIST const& walls) {
  for (FACE const* wall : walls.array<FACE>()) {
    // The blend may have cut it into pieces, of which some stay.
    auto const is_left = [&](FACE* face) {
      return face->geometry() == wall->geometry() && !going.discarded.contains(face);
    };
    if (going.discarded.contains(wall) && std::ranges::none_of(faces_of(wall->shell()), is_left))
      sys_error(BOOL_INCONSISTENT_RELATIONS);
  }
}

// A ball that rests on the far edge of a face uses that face up, but not what lies beyond the edge.
void reject_part_beyond_far_edges(BODY const* blank, swallowed_faces const& going, ENTITY_LIST const& supports) {
  for (ENTITY const* support : supports) {
    EDGE const* const edge = entity_cast<EDGE>(support);
    if (!edge || edge->is_lost() || get_owning_body(edge) != blank) continue;
    std::vector<FACE*> const beside = faces_of(edge);
    if (beside.empty() || !std::ranges::all_of(beside, [&](FACE* face) { return going.swallowed.contains(face); }))
      continue;
    if (is_large_part(blank, beside.front(), going.discarded)) sys_error(BOOL_INCONSISTENT_RELATIONS);
    return;
  }
}

// A face that is extended to close the end of a blend may run on through the body, and nothing else bounds the strip
// there. What a ball cuts off that rests on the far edges is wide, but no deeper than that.
void reject_part_beyond_caps(BODY const* blank, swallowed_faces const& going, ENTITY_LIST const& caps) {
  constexpr double near_blends = 1.0;
  for (FACE* face : going.adopted) {
    if (!caps.contains(face)) continue;
    capped_end const end = end_capped_by(face, caps);
    if (end.sections.empty()) continue;
    double const margin = near_blends * size_of(end.sections);
    if (lie_near(boundary_points(end.caps), boundary_points(end.blends), margin)) continue;
    for (FACE const* part : going.discarded.array<FACE>()) {
      if (get_owning_body(part) != blank) continue;
      if (is_large_part(blank, part, going.discarded)) sys_error(BOOL_INCONSISTENT_RELATIONS);
      return;
    }
  }
}

void reject_covered_tunnel(swallowed_faces const& going) {
  ENTITY_LIST known;
  for (FACE* first : going.swallowed.array<FACE>()) {
    // Its mouths may have cut off a piece of the body's side, which goes with it.
    if (leads_from_mouth_to_mouth(first) || std::ranges::any_of(edges_of(first), ends_left_filled::lie_behind))
      sys_error(BOOL_INCONSISTENT_RELATIONS);
    if (known.contains(first)) continue;
    std::vector<EDGE*> const rims = rims_of_part(first, going.swallowed, known);
    if (are_convex(rims) && !hang_together(rims)) sys_error(BOOL_INCONSISTENT_RELATIONS);
  }
}

void reject_bridged_tunnel(BODY const* blank, swallowed_faces const& going) {
  for (FACE const* face : going.discarded.array<FACE>()) {
    if (get_owning_body(face) == blank && !going.swallowed.contains(face) && leads_from_mouth_to_mouth(face))
      sys_error(BOOL_INCONSISTENT_RELATIONS);
  }
}

// With some well inside the faces. Both mouths of a bore may lie wholly in what a blend takes away.
std::vector<QELposition> places_on(swallowed_faces const& going) {
  constexpr int most_within = 4;  // a face
  std::vector<FACE*> const faces = going.swallowed.array<FACE>();
  std::vector<QELposition> places = boundary_points(faces);
  for (FACE const* face : faces) {
    std::shared_ptr<face_domain const> const domain = domain_of(face);
    for (int i = 0; i < most_within; ++i) {
      if (auto const uv = domain->interior_point(i)) places.push_back(domain->chart().evaluate(*uv).position);
    }
  }
  return places;
}

void reject_filled_hole(BODY const* blended, std::vector<QELposition> const& places) {
  if (places.empty()) return;
  if (std::ranges::any_of(lumps_of(blended), has_island)) sys_error(BOOL_INCONSISTENT_RELATIONS);
  solid_classifier const left(faces_of(blended));
  if (std::ranges::any_of(places, [&](QELposition const& place) { return left.classify(place) == point_inside; }))
    sys_error(BOOL_INCONSISTENT_RELATIONS);
}

}  // namespace qel
