// Ends at which neither spring meets the face that the edge runs into, as the blend is wider than that face.
//
// One of the two support faces then goes on beside it. The spring there ends where it passes the continuation of the
// boundary between them.
#include <algorithm>

#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_attrib_concurrent/mitre_partners.hpp"
#include "blnd/blend_stage1_geom/intercept_iteration.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// How far beyond the vertex the spring may pass, in radii.
constexpr double reach_in_radii = 10.0;

// The coedge that continues the boundary of the support there.
COEDGE* boundary_beyond(EDGE const* edge, FACE const* support, VERTEX const* vertex) {
  COEDGE const* const beside = edge->coedge(support);
  return !beside ? nullptr : beside->start() == vertex ? beside->previous() : beside->next();
}

bool turns_as(COEDGE const* coedge, int convexity) {
  return (cap_edge_convexity(coedge->edge()) & (convexity == blend_is_convex ? cvty_convex : cvty_concave)) != 0;
}

// The face that both boundaries lead along, where the body turns the other way beside one support alone. `side` is then
// that of the other.
FACE* face_run_into(march_record const& march, COEDGE* const (&beyond)[2], int& side) {
  if (!beyond[0] || !beyond[1] || !beyond[0]->partner() || !beyond[1]->partner()) return nullptr;
  FACE* const ahead = beyond[0]->partner()->face();
  bool const same_way[] = {turns_as(beyond[0], march.convexity), turns_as(beyond[1], march.convexity)};
  if (beyond[1]->partner()->face() != ahead || same_way[0] == same_way[1]) return nullptr;
  side = same_way[0] ? 0 : 1;
  return ahead;
}

}  // namespace

void march_record::find_missed_end_faces() {
  auto const& blend = *static_cast<ATTRIB_CONC_BLEND const*>(support(0)->blend);
  auto const* const edge = entity_cast<EDGE>(blend.owner());
  if (!edge || !is_FACE(support(0)->entity) || !is_FACE(support(1)->entity)) return;
  for (int const end : {0, 1}) {
    // A march that carries on from another blend goes one way only.
    if (march_state == (end == 0 ? march_carries_on_forwards : march_carries_on_backwards)) continue;
    VERTEX const* const vertex = vertex_ahead(blend, end);
    if (!vertex || edges_around(vertex).size() != 3 || is_made_too(find<ATTRIB_BLEND>(vertex))) continue;
    COEDGE* const beyond[] = {boundary_beyond(edge, static_cast<FACE*>(support(0)->entity), vertex),
                              boundary_beyond(edge, static_cast<FACE*>(support(1)->entity), vertex)};
    int side = 0;
    FACE const* const ahead = face_run_into(*this, beyond, side);
    auto const meets_it = [&](spring_intercept const& found) {
      return found.coedge && found.coedge->partner() && found.coedge->partner()->face() == ahead;
    };
    if (!ahead || std::ranges::any_of(spring_ints[0], meets_it) || std::ranges::any_of(spring_ints[1], meets_it) ||
        is_made_too(find<ATTRIB_BLEND>(beyond[0]->edge())) || is_made_too(find<ATTRIB_BLEND>(beyond[1]->edge())))
      continue;
    add_passing_of(beyond[side], side, vertex);
  }
}

void march_record::add_passing_of(COEDGE* coedge, int side, VERTEX const* vertex) {
  int const other = 1 - side;
  std::unique_ptr<curve> const path = coedge->oriented_curve();
  if (!path || CUR_is_intcurve(*path)) return;
  path->unlimit();
  double const corner = coedge->start() == vertex ? coedge->start_param() : coedge->end_param();
  double const onwards = (coedge->start() == vertex ? -1.0 : 1.0) * radius(0.0, side) / path->eval_deriv_len(corner);
  surface const& own = *static_cast<support_face*>(support(side))->sf();
  surface const& opposite = *static_cast<support_face*>(support(other))->sf();
  spring_intercept found;
  bl_sided_par_pos uv, other_uv;
  double const start = corner + onwards;
  if (find_intercept(*path, NULL_REF, QELinterval(corner, corner + reach_in_radii * onwards), start, own, opposite,
                     opposite.param(path->eval_position(start)), offset_sign() * radius(0.0, side),
                     offset_sign() * radius(0.0, other), found.coedge_par, uv, other_uv) != iter_success)
    return;
  found.kind = spring_intercept::on_face_beside_face;
  found.edge_class = spring_intercept::beyond_edge;
  found.this_uv = uv;
  found.other_uv = other_uv;
  found.pos = own.eval_position(uv);
  found.coedge = coedge;
  spring_ints[side].push_back(found);
}

}  // namespace qel
