#include "blnd/blend_api/src/recessed_corners.hpp"

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/healing/boundary_repair.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// The boundary of a recess. The walls beyond its sides meet in its place, and the rims shrink to the ends of that edge.
struct recess {
  std::array<COEDGE*, 2> sides;
  std::array<COEDGE*, 2> rims;
};

bool meet_near(FACE const* wall, FACE const* other, QELbox const& box) {
  surf_surf_list const lines = int_surf_surf(wall->geometry()->equation(), other->geometry()->equation(), box);
  return wall != other && lines && lines->cur;
}

// Recesses that are blended themselves must stay.
bool is_plain(COEDGE const* coedge) {
  return is_manifold(coedge) && !find<ATTRIB_BLEND>(coedge->edge()) && !find<ATTRIB_BLEND>(coedge->start());
}

// Whether the walls that end at these sides would go on outside of the material if the blend is convex, or else inside
// it. One of them may run smoothly into the recess.
bool leave_material_for(edge_convexity_class kind, std::array<COEDGE*, 2> const& sides) {
  edge_convexity_class const first = blend_edge_convexity(sides[0]->edge()),
                             second = blend_edge_convexity(sides[1]->edge());
  return (first == kind && (second == kind || second == smooth_edge_class)) ||
         (first == smooth_edge_class && second == kind);
}

std::optional<recess> recess_behind(FACE const* face, edge_convexity_class kind) {
  constexpr std::size_t side_count = 4;
  if (!has_one_loop(face) || !face->geometry()) return std::nullopt;
  std::vector<COEDGE*> const ring = coedges_of(face);
  if (ring.size() != side_count || !std::ranges::all_of(ring, is_plain)) return std::nullopt;

  QELbox const own = get_face_box(face);
  QELbox const box = enlarge_box(own, own.diagonal());
  for (int const first : {0, 1}) {
    std::array<COEDGE*, 2> const sides{ring[first], ring[first + 2]};
    std::array<COEDGE*, 2> const rims{ring[first + 1], ring[(first + 3) % side_count]};
    if (leave_material_for(kind, sides) && meet_near(face_across(sides[0]), face_across(sides[1]), box))
      return recess{sides, rims};
  }
  return std::nullopt;
}

// The face that ends a blended edge, where that is the only one.
FACE const* face_ending(EDGE const* blended, VERTEX const* end) {
  constexpr std::size_t faces_at_plain_end = 3;
  std::vector<FACE*> const faces = faces_around(end);
  if (faces.size() != faces_at_plain_end || edges_around(end).size() != faces_at_plain_end) return nullptr;
  auto const beside = [&](FACE const* face) {
    return face == blended->coedge()->face() || face == face_across(blended->coedge());
  };
  auto const found = std::ranges::find_if_not(faces, beside);
  return found == faces.end() ? nullptr : *found;
}

std::optional<recess> recess_at(EDGE const* blended, blend_end end) {
  VERTEX const* const vertex = end == at_start ? blended->start() : blended->end();
  FACE const* const face = is_manifold(blended->coedge()) ? face_ending(blended, vertex) : nullptr;
  return face ? recess_behind(face, blend_edge_convexity(blended)) : std::nullopt;
}

void extend_walls_past(recess const& gone) {
  ENTITY_LIST walls, rims, corners;
  for (COEDGE const* side : gone.sides) walls.add(face_across(side));
  for (COEDGE const* rim : gone.rims) {
    walls.add(face_across(rim));
    rims.add(rim->edge());
  }
  replace_edge_with_tvertex(rims, corners);
  for (VERTEX* corner : corners.array<VERTEX>()) {
    for (EDGE* edge : edges_around(replace_tvertex_with_vertex(corner))) edge->set_param_range(NULL_REF);
  }
  EDGE* const meeting = gone.sides[0]->edge();
  kefl(gone.sides[1]);
  meeting->set_convexity(edge_cvty_unknown);
  intersect_faces_of(meeting);
  settle_boundaries(walls);
}

// Whether the blend is the same on a longer edge. Radii that vary, and stops, are measured from the end.
bool may_go_on(ATTRIB_BLEND const* blend, blend_end end) {
  if (!is_ATTRIB_CONST_ROUND(blend) && !is_ATTRIB_CONST_CHAMFER(blend)) return false;
  return static_cast<ATTRIB_FFBLEND const*>(blend)->end_data(end).stop_angle == 0.0;
}

// With the vertices between them.
ENTITY_LIST edges_of_kind(ENTITY_LIST const& blended, edge_convexity_class kind) {
  auto const is_of_kind = [&](EDGE const* edge) {
    return blended.contains(edge) && blend_edge_convexity(edge) == kind;
  };
  ENTITY_LIST found;
  for (ENTITY* entity : blended) {
    if (std::ranges::any_of(edges_of(entity), is_of_kind)) found.add(entity);
  }
  return found;
}

void blend_copy_past_recesses(BODY* body, ENTITY_LIST const& blended, bool convex,
                              std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  ENTITY_LIST originals{body}, copies, asked;
  copy_entities(originals, copies);
  auto* const whole = static_cast<BODY*>(copies.first());
  for (ENTITY const* entity : blended) asked.add(copies[originals.lookup(entity)]);
  keep_marks_of(asked, whole);
  for (ENTITY const* entity : asked) {
    for (blend_end const end : {at_start, at_end}) {
      if (!is_EDGE(entity)) continue;
      if (auto const found = recess_at(static_cast<EDGE const*>(entity), end)) extend_walls_past(*found);
    }
  }
  blend(whole, asked);
  check_outcome(convex ? api_intersect(whole, body) : api_unite(whole, body));
}

}  // namespace

bool end_at_recesses(ENTITY_LIST const& blended) {
  bool any = false;
  for (ENTITY const* entity : blended) {
    for (blend_end const end : {at_start, at_end}) {
      if (!is_EDGE(entity) || !recess_at(static_cast<EDGE const*>(entity), end)) continue;
      if (!may_go_on(find<ATTRIB_BLEND>(entity), end)) return false;
      any = true;
    }
  }
  return any;
}

void blend_past_recesses(BODY* body, ENTITY_LIST const& blended,
                         std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  ENTITY_LIST const convex = edges_of_kind(blended, convex_edge_class);
  scoped_entity<LOP_PROTECTED_LIST> const concave(new LOP_PROTECTED_LIST);
  concave->add_ent(edges_of_kind(blended, concave_edge_class));
  auto const blend_some = [&](ENTITY_LIST const& some, bool are_convex) {
    if (some.empty()) return;
    end_at_recesses(some) ? blend_copy_past_recesses(body, some, are_convex, blend) : blend(body, some);
  };
  blend_some(convex, true);
  blend_some(concave->list(), false);
}

}  // namespace qel
