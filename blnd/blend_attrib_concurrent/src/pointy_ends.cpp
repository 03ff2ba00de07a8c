// Where the two supports become tangent, the section of a concurrent blend shrinks to a point, and the march ends.
#include <algorithm>
#include <cmath>
#include <utility>

#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_attrib_concurrent/mitre_partners.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Vertices are tried in the order of the second face, so if the faces share several, the first of
// those is returned; null means they share none.
VERTEX* common_vertex(FACE const* first, FACE const* second) {
  auto const vertices = vertices_of(first);
  for (VERTEX* vertex : vertices_of(second)) {
    if (std::ranges::find(vertices, vertex) != vertices.end()) return vertex;
  }
  return nullptr;
}

struct pointy_end {
  QELposition point;
  QELpar_pos uv[2];
};

// Whether the faces touch at the vertex with the same outward normal.
bool faces_touch(FACE const* const (&faces)[2], VERTEX const* vertex, pointy_end& found) {
  found.point = vertex->position();
  QELunit_vector normals[2];
  for (int const side : {0, 1}) {
    surface_foot const foot = faces[side]->geometry()->equation().find_foot(found.point);
    found.uv[side] = foot.uv;
    // A reversed face has its surface normal negated, so the comparison is between the faces'
    // outward normals and not those of the underlying surfaces.
    normals[side] = faces[side]->sense() == FORWARD ? foot.normal : -foot.normal;
  }
  return parallel(normals[0], normals[1]);
}

// Wide enough to tell which way the blend runs.
bool slice_is_nonzero_width(blend_slice const& slice) {
  constexpr double least_width = 1.0e-3;  // as a share of the radius
  // The longer of the two distances from spine to spring serves as the radius. With a reach of 5,
  // the springs must be more than 0.005 apart.
  double const reach =
      std::max(distance(slice.get_spring_pos(0), slice.spine_pos), distance(slice.get_spring_pos(1), slice.spine_pos));
  return distance(slice.get_spring_pos(0), slice.get_spring_pos(1)) > least_width * reach;
}

}  // namespace

// Deletes the neighbours of the newly linked end slice until one is wide enough and its
// derivatives can be evaluated. On a rising march the end slice is at the tail, so its neighbour
// is found by walking from first_slice; otherwise it is simply the next one. Running out of
// neighbours is an internal error, so the end slice is never left alone.
void march_record::drop_slivers_before(blend_slice* last) {
  bool const rising = direction() > 0.0;
  for (;;) {
    blend_slice* beside = last->next;
    blend_slice* before = nullptr;
    if (rising) {
      for (beside = first_slice; beside && beside->next != last; beside = beside->next) before = beside;
    }
    if (!beside || beside == last) sys_error(BL_INTERNAL_ERR);
    if (slice_is_nonzero_width(*beside) && beside->eval_derivs(2)) return;
    (!rising ? last->next : before ? before->next : first_slice) = beside->next;
    delete beside;
  }
}

// Gives both sides a matching intercept at the shared vertex, which stop_at_pointy_end later looks
// for as a pair. Only two face supports qualify.
void march_record::find_pointy_end_intercepts() {
  constexpr double neighbourhood = 10.0;  // in units of QELresabs
  FACE const* const faces[] = {entity_cast<FACE>(support(0)->entity), entity_cast<FACE>(support(1)->entity)};
  if (!faces[0] || !faces[1]) return;
  // A chamfer of unequal ranges never closes.
  if (std::fabs(radius(0.0, 0) - radius(0.0, 1)) > QELresabs) return;
  auto const& blend = *static_cast<ATTRIB_CONC_BLEND const*>(support(0)->blend);
  VERTEX const* examined = nullptr;
  for (int const end : {0, 1}) {
    // A march that carries on from another blend goes one way only.
    if (march_state == (end == 0 ? march_carries_on_forwards : march_carries_on_backwards)) continue;
    VERTEX const* const vertex = is_EDGE(blend.owner()) ? vertex_ahead(blend, end) : common_vertex(faces[0], faces[1]);
    pointy_end found;
    // Both ends can yield the same vertex, as when the owner is no edge and common_vertex answers
    // for each. Skipping it the second time keeps the lists free of duplicates.
    if (!vertex || vertex == examined || !faces_touch(faces, vertex, found)) continue;
    examined = vertex;
    for (int const side : {0, 1}) {
      spring_intercept_list& list = spring_ints[side];
      auto const ordinary = std::ranges::find_if(list, [&](spring_intercept const& known) {
        return same_point(known.pos, found.point, neighbourhood * QELresabs);
      });
      // An ordinary intercept this close to the point gives way to the pointy one, so that the
      // same place is not met twice.
      if (ordinary != list.end()) list.erase(ordinary);
      spring_intercept& added = list.emplace_back();
      added.kind = spring_intercept::on_face_beside_face;
      added.edge_class = spring_intercept::at_pointy_end;
      added.this_uv = found.uv[side];
      added.other_uv = found.uv[1 - side];
      added.pos = found.point;
    }
  }
}

// Answers an empty step unless both sides have an unprocessed pointy intercept ahead, within reach
// and at the same point.
march_step march_record::stop_at_pointy_end(blend_slice* previous, double reach) {
  spring_intercept* at[2] = {};
  QELvector const onwards = direction() * previous->get_spine_dir();
  for (int const side : {0, 1}) {
    for (spring_intercept& found : spring_ints[side]) {
      if (found.processed || found.edge_class != spring_intercept::at_pointy_end) continue;
      QELvector const ahead = found.pos - previous->get_spring_pos(side);
      // With a reach of 2, a point 1.5 ahead of the spring is taken, while one 2.5 ahead or any
      // behind is left.
      if (ahead % onwards > 0.0 && ahead.len() <= reach) at[side] = &found;
    }
  }
  if (!at[0] || !at[1] || !same_point(at[0]->pos, at[1]->pos)) return {};

  auto last = std::make_unique<blend_slice>(this);
  for (int const side : {0, 1}) {
    last->support_type[side] = support_is_face;
    last->rev_offset[side] = previous->rev_offset[side];
    last->svec[side].emplace(support_surface[side].get(), at[side]->this_uv);
    at[side]->processed = true;
  }
  // The springs coincide here, so the centre is found by going from the point along the support
  // normal by the signed radius. This needs svec to be set first; side 0 suffices because the
  // normals agree.
  last->spine_pos = at[0]->pos + last->signed_radius(0) * last->get_suppsurf_N(0);
  last->data_set = true;
  last->pointy_end = true;
  // The parameter advances by the straight distance between centres: from 4, a distance of 0.5
  // gives 3.5 where direction() is -1.
  last->v = previous->v + direction() * distance(last->spine_pos, previous->spine_pos);
  blend_slice* const linked = link(previous, std::move(last));
  // The new slice must already be linked, as its neighbours are found through the list. This may
  // delete previous itself, which must not be read afterwards.
  drop_slivers_before(linked);
  if (!linked->eval_derivs(2)) sys_error(BL_INTERNAL_ERR);
  return {linked, {at[0], at[1]}};
}

}  // namespace qel
