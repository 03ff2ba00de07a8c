#include "blnd/blend_stage1_graph/stopped_ends.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/face_adjacency.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_graph/touching_outlines.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

bool has_stop_at(VERTEX const* vertex, ATTRIB_FFBLEND const& blend) {
  EDGE const* const edge = blend.blended_edge();
  return (vertex == edge->start() && stop_angle_at(blend, at_start) > 0.0) ||
         (vertex == edge->end() && stop_angle_at(blend, at_end) > 0.0);
}

// How far the blend reaches from its edge across the face of the coedge, at the vertex.
double width_on_face(ATTRIB_FFBLEND const& blend, COEDGE const* coedge, VERTEX const* vertex) {
  if (auto const* const chamfer = entity_cast<ATTRIB_CONST_CHAMFER>(&blend))
    return coedge->sense() == FORWARD ? chamfer->left_range() : chamfer->right_range();
  COEDGE const* const leaving = coedge->start() == vertex ? coedge : coedge->partner();
  double const height = leaving ? tangent_height(leaving).value_or(0.0) : 0.0;
  return height * blend.blend_size(/*at_start=*/vertex == coedge->edge()->start());
}

// How far along an edge, which leaves the vertex with `own`, the blend of a neighbour comes to it. The neighbour's
// coedge is that in the face between the two.
double length_reached_by(COEDGE const* neighbour, VERTEX const* vertex, COEDGE const* own) {
  ATTRIB_FFBLEND const* const blend = neighbour ? find_ffblend_attrib(neighbour->edge()) : nullptr;
  if (!blend || has_stop_at(vertex, *blend)) return 0.0;
  bool const leaves = neighbour->start() == vertex;
  QELunit_vector const along = coedge_start_dir(own);
  QELunit_vector const direction = leaves ? coedge_start_dir(neighbour) : coedge_end_dir(neighbour);
  QELunit_vector const normal = leaves ? coedge_start_norm(neighbour) : coedge_end_norm(neighbour);
  double const sine = triple_product(along, normal, direction);
  if (sine < QELresnor) return 0.0;  // at a reflex corner, or where the neighbour goes on smoothly
  bool const acute = dot(along, direction) * (leaves ? 1.0 : -1.0) > 0.0;
  return width_on_face(*blend, neighbour, vertex) / (acute ? sine : 1.0);
}

// How much of the edge it takes.
double length_taken_by(COEDGE const* neighbour, VERTEX const* vertex, COEDGE const* own) {
  // One of the other convexity leaves a smooth edge, along which the other blend can go on to its stop.
  bool const is_alike = neighbour && blend_edge_convexity(neighbour->edge()) == blend_edge_convexity(own->edge());
  return is_alike ? length_reached_by(neighbour, vertex, own) : 0.0;
}

bool is_used_up_by_neighbours(ATTRIB_FFBLEND const& blend, VERTEX const* vertex) {
  EDGE const* const edge = blend.blended_edge();
  COEDGE const* const own = coedge_leaving(edge, vertex);
  if (!own || !own->partner()) return false;
  double const taken =
      std::max(length_taken_by(own->previous(), vertex, own), length_taken_by(own->partner()->next(), vertex, own));
  double const stop = blend.setback_at(vertex == edge->start() ? at_start : at_end);
  return taken > 0.0 && stop < taken + QELresabs;
}

// Whether all sharp edges run out to nothing there, as where equal pipes cross.
bool runs_out_at(VERTEX const* vertex, EDGE const* edge) {
  if (!blends_may_run_out_together()) return false;
  COEDGE const* const own = coedge_leaving(edge, vertex);
  if (!own || !own->partner() || (is_PLANE(own->face()->geometry()) && is_PLANE(own->partner()->face()->geometry())))
    return false;
  QELunit_vector const normal = coedge_start_norm(own);
  // A chamfer that has run out there has no sure normal, and turns over just beyond. A round has one.
  auto const is_level = [&](FACE const* face, QELunit_vector const& own_normal) {
    return parallel(own_normal, normal) ||
           (is_SPLINE(face->geometry()) && blend_surface_radius(face->geometry()->equation()) == 0.0 &&
            biparallel(own_normal, normal, res_near_tangent.value()));
  };
  auto const runs_out = [&](COEDGE const* each) {
    return each->partner() && is_level(each->face(), coedge_start_norm(each)) &&
           is_level(each->partner()->face(), coedge_end_norm(each->partner()));
  };
  if (!runs_out(own)) return false;
  std::vector<COEDGE*> const fan = coedges_leaving(vertex);
  return fan.size() > 2 && std::ranges::all_of(fan, [&](COEDGE const* each) {
           return each->edge()->geometry() && (smooth_edge(each->edge()) || runs_out(each));
         });
}

// Whether a wall touches that of the edge there: their feet part like the sides of a cusp. The wall cuts the blend off.
bool runs_into_touching_wall(VERTEX const* vertex, EDGE const* edge) {
  constexpr double widest_angle = -0.5;  // between the walls' normals, as its cosine
  if (!blends_may_run_out_together() || !edge->geometry()) return false;
  COEDGE const* const own = coedge_leaving(edge, vertex);
  if (!own || !own->partner()) return false;
  // The mitre of two fillets may come smoothly up to the edge on which their balls rest. No wall stands there.
  if (edge->start() != edge->end() && blend_edge_convexity(edge) != concave_edge_class) return false;
  auto const narrows_to = [&](COEDGE const* foot, bool on_left) {
    if (!foot->partner() || !foot->edge()->geometry() ||
        blend_edge_convexity(foot->edge()) != blend_edge_convexity(edge))
      return false;
    // Unless the edge goes right round, the blends beside it have to close the gap.
    if (edge->start() != edge->end() && blended(foot->edge())) return false;
    // The two walls face each other, as nearly as their drafts let them.
    QELunit_vector const own_wall = on_left ? coedge_end_norm(own->partner()) : coedge_start_norm(own);
    QELunit_vector const other_wall = on_left ? coedge_start_norm(foot->partner()) : coedge_end_norm(foot->partner());
    if (dot(own_wall, other_wall) > widest_angle) return false;
    QELunit_vector const along = coedge_start_dir(own);
    if (!parallel(on_left ? -coedge_end_dir(foot) : coedge_start_dir(foot), along)) return false;
    QELvector const bend = (on_left ? coedge_end_curv(foot) : coedge_start_curv(foot)) - coedge_start_curv(own);
    QELunit_vector const normal = on_left ? coedge_start_norm(own) : coedge_start_norm(foot);
    return (on_left ? 1.0 : -1.0) * triple_product(normal, along, bend) > QELresabs;
  };
  return narrows_to(own->previous(), true) || narrows_to(own->partner()->next(), false);
}

// Whether no more than three edges meet there, told without a search.
bool is_plain_corner(VERTEX const* vertex, EDGE const* edge) {
  COEDGE const* const own = vertex->count_edges() == 1 ? coedge_leaving(edge, vertex) : nullptr;
  COEDGE const* leaving = own;
  for (int met = 0; met < 3 && leaving && leaving->partner(); ++met) {
    leaving = leaving->partner()->next();
    if (leaving == own) return true;
  }
  return false;
}

// Whether the only other blend there lies on faces of its own, beyond edges of the other convexity, and the two come to
// none of these from both sides. They then have nothing to mitre.
bool only_touches_another(VERTEX const* vertex, EDGE const* edge) {
  if (is_plain_corner(vertex, edge)) return false;
  std::vector<COEDGE*> const around = coedges_leaving(vertex);
  if (around.size() < 4 || find_vblend_attrib(vertex)) return false;
  edge_convexity_class const own_kind = blend_edge_convexity(edge);
  edge_convexity_class const opposite = own_kind == convex_edge_class ? concave_edge_class : convex_edge_class;
  EDGE const* other = nullptr;
  for (COEDGE const* leaving : around) {
    EDGE const* const each = leaving->edge();
    if (each == edge) continue;
    bool const is_blended = find_ffblend_attrib(each) != nullptr;
    if ((is_blended && other) || blend_edge_convexity(each) != (is_blended ? own_kind : opposite)) return false;
    if (is_blended) other = each;
  }
  if (!other) return false;
  std::vector<FACE*> const own = faces_of(edge);
  if (std::ranges::any_of(faces_of(other), [&](FACE* face) { return std::ranges::count(own, face) > 0; })) return false;
  return std::ranges::none_of(around, [&](COEDGE const* leaving) {
    return leaving->partner() && length_reached_by(leaving->previous(), vertex, leaving) > 0.0 &&
           length_reached_by(leaving->partner()->next(), vertex, leaving) > 0.0;
  });
}

// Whether the edge is the foot of a curved wall, and the rim of the plate on which that stands touches it there, going
// on straight both ways. Where the side of the plate is in line with the wall, the fillet runs out to nothing there,
// and so nothing joins it to the next one. If the rim's blend is joined to it, that takes the fillets on.
bool runs_out_at_rim(VERTEX const* vertex, EDGE const* foot) {
  if (is_plain_corner(vertex, foot)) return false;
  std::vector<COEDGE*> const around = coedges_leaving(vertex);
  if (around.size() < 4 || !blends_may_run_out_together() || blended(vertex) ||
      blend_edge_convexity(foot) != concave_edge_class)
    return false;
  auto const normal = [&](FACE const* face) { return sg_get_face_normal(face, vertex->position()); };
  auto const is_in_line = [&](FACE const* side) {
    return !foot->coedge(side) && std::ranges::any_of(faces_of(foot), [&](FACE const* wall) {
      return parallel(normal(wall), normal(side), res_near_tangent.value());
    });
  };
  QELunit_vector const direction = edge_dir_at(foot, vertex);
  bool goes_on = false, comes_back = false;
  for (COEDGE const* leaving : around) {
    EDGE const* const rim = leaving->edge();
    if (!rim->geometry() || blend_edge_convexity(rim) != convex_edge_class) continue;
    bool const is_joined = blended(rim) && edges_of_touching_outline(vertex, foot).empty();
    if (is_joined || std::ranges::none_of(faces_of(rim), is_in_line)) return false;
    (dot(coedge_start_dir(leaving), direction) > 0.0 ? comes_back : goes_on) |=
        biparallel(coedge_start_dir(leaving), direction);
  }
  return goes_on && comes_back;
}

}  // namespace

bool stops_short_of(VERTEX const* vertex, EDGE const* edge) {
  ATTRIB_FFBLEND const* const blend = blended(vertex) ? nullptr : find_ffblend_attrib(edge);
  if (!blend) return false;
  if (!has_stop_at(vertex, *blend))
    return runs_out_at(vertex, edge) || (edge->start() == edge->end() && runs_into_touching_wall(vertex, edge));
  return used_up_stops_kept::any() || !is_used_up_by_neighbours(*blend, vertex);
}

bool ends_short_of(VERTEX const* vertex, EDGE const* edge) {
  return stops_short_of(vertex, edge) || runs_into_touching_wall(vertex, edge) || only_touches_another(vertex, edge) ||
         runs_out_at_rim(vertex, edge);
}

bool has_stop_used_up(EDGE const* edge) {
  ATTRIB_FFBLEND const* const blend = find_ffblend_attrib(edge);
  return blend && std::ranges::any_of(std::array{edge->start(), edge->end()}, [&](VERTEX const* vertex) {
           return has_stop_at(vertex, *blend) && !blended(vertex) && is_used_up_by_neighbours(*blend, vertex);
         });
}

}  // namespace qel
