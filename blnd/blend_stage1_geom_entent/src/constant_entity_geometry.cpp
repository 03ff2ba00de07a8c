/*
 * Builds the surface of a constant-radius blend from the first two supports in its chain. The
 * kinds of the two entities pick a maker, and the supports are swapped where needed so that a
 * maker gets them in a fixed order. The makers try an exact analytic shape first and march the
 * ball along the supports when that yields null. The result is stored on the blend together with
 * its extent, which later decides whether the surface is lengthened. Apart from this, a blend can
 * look among the pending blends of its sequence for a spine already worked out between the same
 * supports.
 */
#include <algorithm>

#include "blnd/blend_stage1_geom_entent/shared_spine.hpp"
#include "blnd/blend_stage1_geom_entent/src/ball_supports.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "kernel/base/debug_break.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/topology/entity_drawing.hpp"

namespace qel {

namespace {

using geometry_ptr = std::unique_ptr<blend_geom>;

debug_break const spline_face_face_break("make_blend_geom_spline_ff", "Blend");

// Null means that no analytic shape fits, which the makers below take as the sign to march
// instead.
geometry_ptr analytic(ATT_BL_CR& blend, support_entity* first, support_entity* second) {
  return make_analytic_round(ball_problem(blend, blend.radius(), first, second));
}

geometry_ptr marched(ATT_BL_CR& blend, support_entity* first, support_entity* second) {
  return make_marched_round(ball_problem(blend, blend.radius(), first, second));
}

// Gives the caller its own copy of the parameter-space curve, or null for a support without one.
bs2_curve_ptr image_on(support_entity const* support) {
  return support->pp_pcur ? bs2_curve_copy(support->pp_pcur->bs2.get()) : nullptr;
}

}  // namespace

// Needs an earmark and a current graph. The spine comes back as a copy, so the other blend keeps
// its own.
std::optional<shared_spine> ATT_BL_CR::cached_spine() const {
  blend_graph const* const graph = current_blend_graph();
  if (!earmark() || !graph) return {};
  bl_parent_seq_info const* const parent = parent_seq();
  blend_seq const* const sequence = parent && parent->seq_edge ? parent->seq_edge->seq : nullptr;
  std::vector<ENTITY*> const entities = supports();
  for (ENTITY const* entry : graph->imp_atts(sequence)->pending) {
    auto const* const other = entity_cast<ATT_BL_CR>(entry);
    if (!other || !other->spine_cache()) continue;
    std::vector<ENTITY*> others = other->supports();
    // The other blend may hold the same supports the other way round. With {A, B} here and {B, A}
    // there, the reversed list matches; {A, C} becomes {C, A} and is passed over.
    bool const crossed = others != entities;
    if (crossed) std::ranges::reverse(others);
    // Equal supports are not enough, as a ball may roll between them along separate paths. The
    // spine must also pass through the centre marked for this blend.
    if (others != entities || !other->spine_cache()->test_point_tol(earmark()->cross_spine_pos)) continue;
    support_entity const* const first = other->support_chain();
    support_entity const* const second = first->next();
    // Images are swapped along with the supports, so that the first one lies on this blend's first
    // support.
    return shared_spine{other->spine_cache()->make_copy(),
                        {image_on(crossed ? second : first), image_on(crossed ? first : second)}};
  }
  return {};
}

void ATT_BL_CR::make_ent_ent_blend_geom() {
  support_entity* const first = support_chain();
  support_entity* const second = first ? first->next() : nullptr;
  // Both supports are dereferenced from here on, so a shorter chain is reported first.
  if (!second) bl_sys_error(TVX_NO_GEOM, blended_ent());
  auto const kinds = [&](auto is_first, auto is_second) {
    return is_first(first->entity) && is_second(second->entity);
  };

  // An entity is of one kind, so at most one of these tests holds and no later line overwrites an
  // earlier result.
  geometry_ptr geometry;
  if (kinds(is_FACE, is_FACE)) geometry = make_blend_geom_ff(first, second);
  if (kinds(is_EDGE, is_FACE)) geometry = make_blend_geom_ef(first, second);
  if (kinds(is_FACE, is_EDGE)) geometry = make_blend_geom_ef(second, first);
  if (kinds(is_EDGE, is_EDGE)) geometry = make_blend_geom_ee(first, second);
  if (kinds(is_VERTEX, is_FACE)) geometry = make_blend_geom_vf(first, second);
  if (kinds(is_FACE, is_VERTEX)) geometry = make_blend_geom_vf(second, first);
  if (kinds(is_VERTEX, is_EDGE)) geometry = make_blend_geom_ve(second, first);
  if (kinds(is_EDGE, is_VERTEX)) geometry = make_blend_geom_ve(first, second);
  // Two vertices match none of the tests and get their own error; a null from a maker ends here
  // too.
  if (!geometry) tvx_sys_error(kinds(is_VERTEX, is_VERTEX) ? TVX_GEOM_NOT_IMPL_VV : TVX_GEOM_NOT_IMPL);

  // An extent set earlier is kept. The surface has to be asked before the next line moves the
  // geometry away.
  if (extent() == extent_unset) set_extent(geometry->sf().parametric() ? extent_spline : extent_analytic);
  set_geometry(std::move(geometry));
}

geometry_ptr ATT_BL_CR::make_blend_geom_ff(support_entity* first, support_entity* second) {
  geometry_ptr known = make_standing_ball(ball_problem(*this, radius(), first, second));
  if (!known) known = analytic(*this, first, second);
  // The move is needed because the other branch is a temporary: without it the expression would
  // have to copy a unique_ptr.
  return known ? std::move(known) : make_blend_geom_spline_ff(first, second);
}
geometry_ptr ATT_BL_CR::make_blend_geom_ef(support_entity* on_edge, support_entity* on_face) {
  geometry_ptr known = analytic(*this, on_edge, on_face);
  return known ? std::move(known) : make_blend_geom_spline_ef(on_edge, on_face);
}
geometry_ptr ATT_BL_CR::make_blend_geom_ee(support_entity* first, support_entity* second) {
  geometry_ptr known = analytic(*this, first, second);
  return known ? std::move(known) : make_blend_geom_spline_ee(first, second);
}
geometry_ptr ATT_BL_CR::make_blend_geom_vf(support_entity* at_vertex, support_entity* on_face) {
  geometry_ptr known = analytic(*this, at_vertex, on_face);
  return known ? std::move(known) : make_blend_geom_spline_vf(at_vertex, on_face);
}
// The edge goes first here, whereas the face makers take the vertex first.
geometry_ptr ATT_BL_CR::make_blend_geom_ve(support_entity* on_edge, support_entity* at_vertex) {
  geometry_ptr known = analytic(*this, on_edge, at_vertex);
  return known ? std::move(known) : marched(*this, on_edge, at_vertex);
}
geometry_ptr ATT_BL_CR::make_blend_geom_spline_ff(support_entity* first, support_entity* second) {
  geometry_ptr made = marched(*this, first, second);
  show_at_break(spline_face_face_break, [&](RenderingObject* drawing) { show_surface(&made->sf(), WHITE, drawing); });
  return made;
}
geometry_ptr ATT_BL_CR::make_blend_geom_spline_ef(support_entity* on_edge, support_entity* on_face) {
  return marched(*this, on_edge, on_face);
}
geometry_ptr ATT_BL_CR::make_blend_geom_spline_ee(support_entity* first, support_entity* second) {
  return marched(*this, first, second);
}
geometry_ptr ATT_BL_CR::make_blend_geom_spline_vf(support_entity* at_vertex, support_entity* on_face) {
  return marched(*this, at_vertex, on_face);
}

}  // namespace qel
