// Carrying a concurrent blend on over the smooth edges of its supports, by one attribute for each pair of supports.
#include <algorithm>

#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

bool rests_on(ATTRIB_CONC_BLEND const* blend, FACE const* const (&faces)[2]) {
  if (blend->n_supports() != 2) return false;
  ENTITY const* const own[] = {blend->support(0)->entity, blend->support(1)->entity};
  return (own[0] == faces[0] && own[1] == faces[1]) || (own[0] == faces[1] && own[1] == faces[0]);
}

EDGE* nearest_common_edge(FACE* const (&faces)[2], QELposition const& centre) {
  EDGE* nearest = nullptr;
  double least = 0.0;
  for (COEDGE const* coedge : coedges_of(faces[0])) {
    if (!coedge->partner() || coedge->partner()->face() != faces[1]) continue;
    double const gap = closest_point_on_edge(coedge->edge(), centre).distance;
    if (nearest && gap >= least) continue;
    nearest = coedge->edge();
    least = gap;
  }
  return nearest;
}

}  // namespace

bool ATTRIB_CONC_BLEND::found_blend_face_there(blend_slice const& slice, FACE* const (&faces)[2]) {
  for (ATTRIB_CONC_BLEND const* other : definition_->owners()) {
    FACE const* const pair[] = {faces[0], faces[1]};
    if (other == this || other->n_sheet_faces() != 1 || !rests_on(other, pair)) continue;
    QELposition const ends[] = {slice.get_spring_pos(0), slice.get_spring_pos(1)};
    auto const joins = [&](COEDGE const* coedge) {
      return (same_point(coedge->start_pos(), ends[0]) && same_point(coedge->end_pos(), ends[1])) ||
             (same_point(coedge->start_pos(), ends[1]) && same_point(coedge->end_pos(), ends[0]));
    };
    if (!std::ranges::any_of(coedges_of(other->sheet_face(0)), joins)) continue;
    definition_->state = blend_definition::chain_has_closed;
    return true;
  }
  return false;
}

ATTRIB_CONC_BLEND* ATTRIB_CONC_BLEND::roll_onto_new_supports(blend_slice& slice, ENTITY* const (&onto)[2],
                                                             boundary_hit const (&hits)[2]) {
  march_record& march = *march_;
  int const end = march.forwards() ? 1 : 0;
  march.end_kind[end] = end_continued;
  FACE* faces[2];
  for (int const side : {0, 1}) {
    ENTITY* const entity = onto[side] ? onto[side] : march.support(side)->entity;
    if (!is_FACE(entity)) not_built_yet("concurrent blends that rest on an edge");
    faces[side] = static_cast<FACE*>(entity);
    slice.support_change[side] = onto[side] != nullptr;
  }
  if (found_blend_face_there(slice, faces)) return nullptr;

  EDGE* const edge = nearest_common_edge(faces, slice.spine_pos);
  ENTITY* next_owner = edge;
  if (!edge) next_owner = faces[0]->shell()->lump()->body();
  if (auto* const there = find<ATTRIB_CONC_BLEND>(edge)) {
    there->suspend();
    there->set_covered(true);
  }
  auto* const next = new ATTRIB_CONC_BLEND(next_owner, definition_);
  next->set_primary(false);
  next->set_bl_how(how_);
  march_record& on = next->begin_march();
  on.convexity = march.convexity;
  on.may_roll_onto_edges = march.may_roll_onto_edges;
  on.march_state = march.forwards() ? march_carries_on_forwards : march_carries_on_backwards;
  on.end_kind[1 - end] = end_continued;
  on.first_slice = new blend_slice(&on);
  blend_slice& first = *on.first_slice;
  first.spine_pos = slice.spine_pos;
  for (slice_derivs& derivs : first.derivs) derivs.spine_dir = slice.get_spine_dir();
  for (int const side : {0, 1}) {
    auto support = std::make_unique<support_face>(next, faces[side]);
    surface const& shape = *support->sf();
    on.support_surface[side] = BSF_make_bounded_surface(&shape, shape.param_range(get_face_box(faces[side])));
    first.support_type[side] = support_is_face;
    first.svec[side].emplace(on.support_surface[side].get(), shape.param(slice.get_spring_pos(side)));
    first.rev_offset[side] = on.convexity == blend_is_convex;
    first.containment[side] = slice.containment[side];
    first.support_change[side] = slice.support_change[side];
    if (side == 0) {
      on.supports = std::move(support);
    } else {
      on.supports->set_next(std::move(support));
    }
  }
  first.data_set = true;
  if (!first.eval_derivs(2)) not_built_yet("concurrent blends that turn on the spot");
  next->check_if_analaytic_surface();

  bool inside[2];
  boundary_hit entered[2];
  for (int const side : {0, 1}) {
    inside[side] = slice.containment[side] == point_inside_face;
    if (onto[side]) entered[side] = hits[side];
  }
  on.record_intercepts(first, entered, inside);
  return next;
}

}  // namespace qel
