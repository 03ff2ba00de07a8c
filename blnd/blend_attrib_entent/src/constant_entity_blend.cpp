/*
 * Keeps one fixed radius for a blend between two supports and carries it through copying,
 * transforms, saving and restoring. The base classes look after the supports, convexity and help
 * point, and the overrides here add the radius to that work. When sizes follow the body's
 * transform, the radius is held in the owner's own space, and trans_blend converts it from or to
 * model space.
 */
#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"

#include <cmath>

#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATT_BL_CR);

ATT_BL_CR::ATT_BL_CR(ENTITY* owner, bl_convexity convexity, opt_ref<QELposition const> help_pos, double radius)
    : ATT_BL_ENT_ENT(owner, convexity, help_pos), radius_(radius) {
  // The radius arrives in model space. With an owner scaled by 2, a radius of 6 is stored as 3.
  // Without an owner there is no transform to divide out.
  if (owner) trans_blend({.inverse = true});
}

ATT_BL_CR* ATT_BL_CR::copy() const {
  auto* const twin = new ATT_BL_CR();
  twin->copy_request(*this);
  // The stored value is taken unscaled, because the twin is moved to the same owner and so to the
  // same space.
  twin->radius_ = radius_;
  twin->move(owner());
  return twin;
}

void ATT_BL_CR::cache_spine(curve const& spine) { spine_cache_ = spine.make_copy(); }

bl_continuity ATT_BL_CR::continuity(blend_side side) const {
  support_entity const* support = support_chain();
  if (side == right_side && support) support = support->next();
  // Past this line the support is neither missing nor a face, and blends on edges are allowed to
  // be angled.
  if (!entity_blends_are_angled_at_edges() || !support || is_FACE(support->entity)) return slope_continuous;
  EDGE* const edge = entity_cast<EDGE>(support->entity);
  // A support that is not an EDGE, such as a vertex, leaves edge null and so ends as
  // position_continuous.
  bool const on_smooth_edge = !entity_blends_are_angled_at_smooth_edges() && edge && bl_edge_mid_smooth(edge);
  return on_smooth_edge ? slope_continuous : position_continuous;
}

bool ATT_BL_CR::mate(ATT_BL_ENT const* other, cross_seg*, cross_seg*) const {
  auto const* round = entity_cast<ATT_BL_CR>(other);
  // Two constant blends match only with equal convexity and radii closer than QELresabs, so exact
  // equality is not asked for.
  return round && round->convex() == convex() && std::fabs(round->radius_ - radius_) < QELresabs;
}

std::unique_ptr<support_entity> ATT_BL_CR::make_support_entity(ENTITY* entity) {
  std::unique_ptr<support_entity> support = ATT_BL_ENT::make_support_entity(entity);
  // The cast relies on the base making a support_face for a FACE.
  if (is_FACE(entity)) static_cast<support_face&>(*support).tangent = true;
  return support;
}

void ATT_BL_CR::trans_blend(blend_transform how) {
  if (!sizes_follow_the_bodys_transform()) return;
  double const scale = get_owner_transf(owner()).scaling();
  radius_ *= how.inverse ? 1.0 / scale : scale;
  if (how.with_base) ATT_BL_ENT_ENT::trans_blend(how);
}

void ATT_BL_CR::trans_data(QELtransf const& transform) {
  // trans_owner has tested the size option and taken the backup before it calls this, so neither
  // is repeated here.
  radius_ *= transform.scaling();
  ATT_BL_ENT_ENT::trans_data(transform);
}

void ATT_BL_CR::debug_ent(FILE* file) const {
  ATT_BL_ENT_ENT::debug_ent(file);
  debug_real("Radius", radius_, file);
}

void ATT_BL_CR::full_size(SizeAccumulator& total, bool count_self) const {
  ATT_BL_ENT_ENT::full_size(total, count_self);
  if (spine_cache_) total += spine_cache_->size();
}

void ATT_BL_CR::save_common() const {
  ATT_BL_ENT_ENT::save_common();
  write_real(radius_);
}

void ATT_BL_CR::restore_common() {
  ATT_BL_ENT_ENT::restore_common();
  radius_ = read_real();
}

void ATT_BL_CR::copy_common(ATT_BL_CR const& source, entity_map const& copies) {
  ATT_BL_ENT_ENT::copy_common(source, copies);
  radius_ = source.radius_;
}

}  // namespace qel
