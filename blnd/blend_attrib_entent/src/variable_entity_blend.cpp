/*
 * Keeps a blend whose size varies along a defining curve, with a radius law for each side and a
 * cross section. Curve and laws are shared between copies, so a change is made on a fresh copy
 * that then takes the old one's place. Where both sides use one law, the two pointers are equal,
 * and transforming, printing, saving and restoring all depend on that equality. ATT_BL_TAN_ED
 * reuses all this with another support for faces and a stricter match.
 */
#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"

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

QEL_ENTITY_DEFINE(ATT_BL_VR);
QEL_ENTITY_DEFINE(ATT_BL_TAN_ED);

ATT_BL_VR::ATT_BL_VR() = default;
// The copy shares the curve and the laws with its source, which works because they are replaced
// and not altered in place.
ATT_BL_VR::ATT_BL_VR(ATT_BL_VR const& source) = default;
ATT_BL_VR::~ATT_BL_VR() = default;

ATT_BL_VR::ATT_BL_VR(ENTITY* owner, bl_convexity convexity, opt_ref<QELposition const> help_pos, curve const& def_curve,
                     std::unique_ptr<var_radius> left_radius, std::unique_ptr<var_radius> right_radius,
                     var_cross_section const& section)
    : ATT_BL_ENT_ENT(owner, convexity, help_pos),
      def_curve_(def_curve.make_copy()),
      left_radius_(std::move(left_radius)),
      right_radius_(std::move(right_radius)),
      section_(section) {
  // A missing right law means that one law serves both sides. Sharing the pointer, not the values,
  // is what marks this later.
  if (!right_radius_) right_radius_ = left_radius_;
  // The sizes arrive in model space and are taken into the owner's space. Without an owner there
  // is no transform to undo.
  if (owner) trans_blend({.inverse = true});
}

void ATT_BL_VR::copy_request(ATT_BL_VR const& source) {
  ATT_BL_ENT_ENT::copy_request(source);
  def_curve_ = source.def_curve_;
  left_radius_ = source.left_radius_;
  right_radius_ = source.right_radius_;
  section_ = source.section_;
}

ATT_BL_VR* ATT_BL_VR::copy() const {
  auto* const twin = new ATT_BL_VR();
  twin->copy_request(*this);
  twin->move(owner());
  return twin;
}

// True means that no surface is left, including when there was none. A surface that others still
// use is kept and gives false.
bool ATT_BL_VR::remove_blend_surface() {
  if (!blend_surface_) return true;
  if (blend_surface_->use_count() != 1) return false;
  // Taken only once the surface is sure to go, so a refusal changes nothing.
  backup();
  blend_surface_.reset();
  return true;
}

bl_continuity ATT_BL_VR::continuity(blend_side side) const {
  // The cross section decides the continuity along a face, where a constant blend is simply
  // slope_continuous.
  auto const own = static_cast<bl_continuity>(section_.continuity());
  support_entity const* support = support_chain();
  if (side == right_side && support) support = support->next();
  if (!entity_blends_are_angled_at_edges() || !support || is_FACE(support->entity)) return own;
  EDGE* const edge = entity_cast<EDGE>(support->entity);
  // An edge keeps the section's continuity only if it is smooth at its middle and the option does
  // not angle smooth edges. A vertex gives position_continuous.
  return !entity_blends_are_angled_at_smooth_edges() && edge && bl_edge_mid_smooth(edge) ? own : position_continuous;
}

bool ATT_BL_VR::mate(ATT_BL_ENT const* other, cross_seg*, cross_seg*) const {
  auto const* round = entity_cast<ATT_BL_VR>(other);
  // Only the kind and the convexity are compared. The radius laws are not, unlike the radii of
  // constant blends.
  return round && round->convex() == convex();
}

std::unique_ptr<support_entity> ATT_BL_VR::make_support_entity(ENTITY* entity) {
  std::unique_ptr<support_entity> support = ATT_BL_ENT::make_support_entity(entity);
  if (is_FACE(entity)) static_cast<support_face&>(*support).tangent = true;
  return support;
}

// A law may be shared with copies and backups, so it is replaced. The defining curve keeps its direction in a mirror,
// so the sizes of the two sides change places.
void ATT_BL_VR::transform_sizes(QELtransf const& transform) {
  auto const transformed = [&](std::shared_ptr<var_radius const> const& law) {
    std::unique_ptr<var_radius> changed = law->copy();
    changed->transform(transform);
    if (transform.reflect()) changed->exchange_sides();
    return std::shared_ptr<var_radius const>(std::move(changed));
  };
  // This must be read before the left law is replaced. Afterwards the pointers would differ, and
  // the right side would get a separate law of its own.
  bool const one_law = left_radius_ == right_radius_;
  if (left_radius_) left_radius_ = transformed(left_radius_);
  if (one_law) {
    right_radius_ = left_radius_;
  } else if (right_radius_) {
    right_radius_ = transformed(right_radius_);
  }
  section_.transform(transform);
  if (!transform.reflect()) return;
  // With left law A and right law B, a mirror leaves the changed B on the left and the changed A
  // on the right. One shared law stays shared.
  std::swap(left_radius_, right_radius_);
  section_.reverse();
  // The side found before the mirror no longer holds.
  left_side_ = side_unknown;
}

void ATT_BL_VR::trans_blend(blend_transform how) {
  if (!sizes_follow_the_bodys_transform()) return;
  QELtransf const to_model = get_owner_transf(owner());
  // The inverse leads from model space to the owner's space. If the owner's transform reflects,
  // this step also exchanges the two sides.
  transform_sizes(how.inverse ? to_model.inverse() : to_model);
  if (how.with_base) ATT_BL_ENT_ENT::trans_blend(how);
}

// Unlike trans_blend, this moves the defining curve too, because the body itself is being
// transformed and not just the sizes converted.
void ATT_BL_VR::trans_data(QELtransf const& transform) {
  transform_sizes(transform);
  if (def_curve_) {
    // The curve may be shared with copies, so a copy is moved and then put in its place.
    std::unique_ptr<curve> moved = def_curve_->make_copy();
    *moved *= transform;
    def_curve_ = std::move(moved);
  }
  ATT_BL_ENT_ENT::trans_data(transform);
}

void ATT_BL_VR::debug_ent(FILE* file) const {
  ATT_BL_ENT_ENT::debug_ent(file);
  if (!file) return;
  debug_title("Def crv", file);
  if (def_curve_) {
    def_curve_->debug(debug_leader(), file);
  } else {
    orvo_fprintf(file, "NULL");
  }
  debug_newline(file);
  bool const one_law = left_radius_ == right_radius_;
  if (left_radius_) left_radius_->debug(one_law ? "Rad fcn" : "Left Rad", file);
  // A separate right law gets its own line. A shared one has already been printed once as "Rad
  // fcn".
  if (!one_law && right_radius_) right_radius_->debug("Right Rad", file);
}

void ATT_BL_VR::full_size(SizeAccumulator& total, bool count_self) const {
  ATT_BL_ENT_ENT::full_size(total, count_self);
  if (def_curve_) total += def_curve_->size();
  if (left_radius_) total += left_radius_->size();
  if (blend_surface_) total += blend_surface_->size();
}

void ATT_BL_VR::save_common() const {
  ATT_BL_ENT_ENT::save_common();
  save_curve(def_curve_.get());
  save_radius(left_radius_.get());
  write_newline();
  bool const one_law = left_radius_ == right_radius_;
  // 1 says that the left law serves both sides and no second law follows; 0 says that the right
  // law comes next.
  write_int(one_law ? 1 : 0);
  if (!one_law) save_radius(right_radius_.get());
  save_cross_section(&section_);
}

void ATT_BL_VR::restore_common() {
  ATT_BL_ENT_ENT::restore_common();
  def_curve_ = restore_curve();
  left_radius_ = restore_radius();
  // For 1 the left pointer is shared again, so the equality of the two survives saving and
  // restoring.
  right_radius_ = read_int(0, 1) == 1 ? left_radius_ : std::shared_ptr<var_radius const>(restore_radius());
  std::unique_ptr<var_cross_section> const section = restore_cross_section();
  // All four parts are required, and the test must come before section is dereferenced below.
  if (!def_curve_ || !left_radius_ || !right_radius_ || !section)
    restore_failed("a variable blend lacks its defining curve, a radius or its section");
  section_ = *section;
}

void ATT_BL_VR::copy_common(ATT_BL_VR const& source, entity_map const& copies) {
  ATT_BL_ENT_ENT::copy_common(source, copies);
  // The curve and laws are shared with the source. They are not entities, so they need no lookup
  // in copies.
  def_curve_ = source.def_curve_;
  left_radius_ = source.left_radius_;
  right_radius_ = source.right_radius_;
  section_ = source.section_;
}

std::unique_ptr<support_entity> ATT_BL_TAN_ED::make_support_entity(ENTITY* entity) {
  // A face gets a support_thru_face here, without the tangent flag that ATT_BL_VR sets. Other
  // kinds go straight to ATT_BL_ENT, past the ATT_BL_VR version.
  if (auto* const face = entity_cast<FACE>(entity)) return std::make_unique<support_thru_face>(this, face);
  return ATT_BL_ENT::make_support_entity(entity);
}

bool ATT_BL_TAN_ED::mate(ATT_BL_ENT const* other, cross_seg* own, cross_seg* others) const {
  // The type is tested first because ATT_BL_VR::mate would also accept a plain ATT_BL_VR.
  return is_ATT_BL_TAN_ED(other) && ATT_BL_VR::mate(other, own, others);
}

ATT_BL_TAN_ED* ATT_BL_TAN_ED::copy() const {
  // The twin is made here so that it has this type; the inherited copy() would make a plain
  // ATT_BL_VR.
  auto* const twin = new ATT_BL_TAN_ED();
  twin->copy_request(*this);
  twin->move(owner());
  return twin;
}

}  // namespace qel
