/*
 * Gives one side of a march's first slice its support, a face or an edge, together with the
 * bounded surface or curve that the slice is evaluated on. The slice keeps a raw pointer to that
 * geometry, which the march owns, so the geometry has to be in place first and must not be
 * replaced while the slice uses it. Side 0 must be done before side 1, because the second support
 * is hung on the first.
 */
#include "blnd/blend_attrib_concurrent/src/first_slice.hpp"

#include <utility>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_geom/edge_frame.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

namespace {

void add_support(march_record& march, int side, std::unique_ptr<support_entity> support) {
  support->reversed = side == 0;
  if (side == 0) {
    march.supports = std::move(support);
  } else {
    march.supports->set_next(std::move(support));
  }
}

}  // namespace

void rest_on_face(ATTRIB_BLEND* blend, march_record& march, int side, FACE* face, QELpar_pos const& contact) {
  auto support = std::make_unique<support_face>(blend, face);
  surface const& shape = *support->sf();
  // The cast means the blend must sit on an edge; the box of the face is taken in a frame along
  // that edge.
  QELtransf const upright = upright_along(entity_cast<EDGE>(blend->owner()));
  march.support_surface[side] = BSF_make_bounded_surface(&shape, turned_box(upright, get_turned_box(face, upright)));
  blend_slice& slice = *march.first_slice;
  slice.support_type[side] = support_is_face;
  slice.svec[side].emplace(march.support_surface[side].get(), contact);
  slice.rev_offset[side] = march.convexity == blend_is_convex;
  add_support(march, side, std::move(support));
}

void rest_on_edge(ATTRIB_BLEND* blend, march_record& march, int side, EDGE* edge, QELposition const& contact) {
  auto support = std::make_unique<support_edge>(blend, edge);
  march.support_curve[side] = std::make_unique<BOUNDED_CURVE>(support->crv(), edge->param_range());
  blend_slice& slice = *march.first_slice;
  slice.support_type[side] = support_is_edge;
  CVEC& at = slice.cvec[side].emplace(march.support_curve[side].get(), support->crv()->param(contact));
  at.overwrite(at.base_t());
  // Needs the spine direction of the slice. A tangent exactly square to the spine counts as
  // running against it.
  support->direction = at.Pt() % slice.get_spine_dir() > 0.0 ? edge_runs_along : edge_runs_against;
  add_support(march, side, std::move(support));
}

}  // namespace qel
