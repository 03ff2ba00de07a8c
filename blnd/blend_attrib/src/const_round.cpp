/*
 * Keeps a round of one fixed radius on top of the face-face blend, and decides whether a support
 * face bends too tightly for it. The radius is held in the coordinates of the owner's body and is
 * scaled, copied, saved and restored along with the base's data. The reorder queries for left and
 * right both end in face_reorder(), which compares the radius with that of the support surface.
 * The setters at the end put rounds on a list of edges through a prototype, or on one entity in
 * place of its old blend.
 */
#include "blnd/blend_attrib/const_round.hpp"

#include <cmath>

#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_CONST_ROUND);

namespace {

cone const* cone_of(FACE const* face) {
  // A face that is missing or has no geometry gives a null shape, and so no cone.
  surface const* const shape = face && face->geometry() ? &face->geometry()->equation() : nullptr;
  return as<cone>(shape);
}

// A round between these is a torus whatever their radii, so a slim cylinder there is no smaller blend.
bool between_coaxial_cones(ATTRIB_CONST_ROUND const* round) {
  if (!round || !round->blended_edge()) return false;
  cone const* const left = cone_of(round->left_face());
  cone const* const right = cone_of(round->right_face());
  if (!left || !right) return false;
  QELvector const apart = left->base.centre - right->base.centre;
  // Centres that coincide give no direction, so the left axis serves as the line and the test then
  // depends on the right one alone.
  QELunit_vector const line = apart.is_zero() ? left->base.normal : normalise(apart);
  // Both axes must lie along the line through the centres. Parallel axes standing side by side
  // fail, as their dot product with that line is 0. The absolute value lets the normals point
  // either way.
  auto const on_line = [&](cone const* side) { return std::fabs(dot(line, side->base.normal)) > 1.0 - QELresabs; };
  return on_line(left) && on_line(right);
}

reorder_code side_reorder(ATTRIB_CONST_ROUND& round, blend_side side, opt_ref<bool const> convex_hint) {
  // A hint, if given, takes precedence over the round's own convexity.
  bool const convex = convex_hint ? *convex_hint : round.convex();
  return face_reorder(round.side_face(side), round.radius(), convex, &round) ? reorder_needed : reorder_not_needed;
}

}  // namespace

// Tells whether the support is bent more tightly than the round and in the same direction. A null
// `round` is accepted, and then the exemption for coaxial cones cannot apply.
bool face_reorder(FACE const* face, double radius, bool convex, ATTRIB_CONST_ROUND const* round) {
  if (!face || !face->geometry()) return false;
  double const surface_radius = blend_surface_radius(face->geometry()->equation());
  // Positive when the face bends the way that the round does.
  double const support_radius = (face->sense() == FORWARD) == convex ? surface_radius : -surface_radius;
  // Take a surface radius of 3, a forward face and a convex round: a radius of 5 needs reordering,
  // a radius of 3 does not. On a reversed face the support radius is -3, and no radius needs it.
  if (support_radius <= 0.0 || support_radius + QELresabs >= radius) return false;
  return !(rounds_between_coaxial_cones_need_no_reordering() && between_coaxial_cones(round));
}

ATTRIB_CONST_ROUND::ATTRIB_CONST_ROUND(ENTITY* owner, double radius, ffblend_end const& start, ffblend_end const& end,
                                       FACE* left, FACE* right, blend_how how)
    : ATTRIB_FFBLEND(owner, start, end, left, right, how), radius_(radius) {
  // The base constructor has already dealt with the setbacks, which leaves the radius. In a body
  // scaled by 2, a radius given as 10 is stored as 5.
  if (owner) trans_blend({.inverse = true});
}

ATTRIB_CONST_ROUND* ATTRIB_CONST_ROUND::copy() const {
  // Without an owner the radius goes in untransformed, as it is in the body's coordinates already.
  auto* const twin = new ATTRIB_CONST_ROUND(nullptr, radius_);
  twin->copy_request(*this);
  return twin;
}

bool ATTRIB_CONST_ROUND::same_request(ATTRIB_BLEND const& other) const {
  // The cast is unchecked, so `other` must be a round too.
  return std::fabs(radius_ - static_cast<ATTRIB_CONST_ROUND const&>(other).radius_) < QELresabs &&
         ATTRIB_FFBLEND::same_request(other);
}

reorder_code ATTRIB_CONST_ROUND::left_reorder(opt_ref<bool const> convex_hint) {
  return side_reorder(*this, left_side, convex_hint);
}

reorder_code ATTRIB_CONST_ROUND::right_reorder(opt_ref<bool const> convex_hint) {
  return side_reorder(*this, right_side, convex_hint);
}

// One radius serves both sides, so unlike a chamfer's ranges it needs no swap under reflection.
void ATTRIB_CONST_ROUND::trans_data(QELtransf const& transform) { radius_ *= transform.scaling(); }

void ATTRIB_CONST_ROUND::trans_blend(blend_transform how) {
  // This test guards the change of coordinates alone; trans_owner() scales the radius without
  // asking.
  if (!sizes_follow_the_bodys_transform()) return;
  trans_data(owner_transform(how.inverse));
  if (how.with_base) ATTRIB_FFBLEND::trans_blend(how);
}

void ATTRIB_CONST_ROUND::trans_owner(QELtransf const& transform) {
  // Must come before the radius changes, so that the old one can be rolled back.
  backup();
  trans_data(transform);
  ATTRIB_FFBLEND::trans_owner(transform);
}

void ATTRIB_CONST_ROUND::debug_ent(FILE* file) const {
  ATTRIB_FFBLEND::debug_ent(file);
  if (radius_ != 0.0) debug_real("Radius", radius_, file);
}

void ATTRIB_CONST_ROUND::save_common() const {
  ATTRIB_FFBLEND::save_common();
  write_real(radius_);
}

void ATTRIB_CONST_ROUND::restore_common() {
  // The base reads its part first, in the order in which save_common() wrote it; reading the
  // radius earlier would shift each value after it.
  ATTRIB_FFBLEND::restore_common();
  radius_ = read_real();
}

void ATTRIB_CONST_ROUND::copy_common(ATTRIB_CONST_ROUND const& source, entity_map const& copies) {
  ATTRIB_FFBLEND::copy_common(source, copies);
  radius_ = source.radius_;
}

void set_const_rounds(ENTITY_LIST const& edges, double radius, double start_setback, double end_setback,
                      double start_setback_diff, double end_setback_diff, bool start_setback_diff_set,
                      bool end_setback_diff_set, double start_stop_angle, double end_stop_angle, blend_how how) {
  ffblend_end const start{start_setback, start_setback_diff, start_setback_diff_set, start_stop_angle};
  ffblend_end const end{end_setback, end_setback_diff, end_setback_diff_set, end_stop_angle};
  // Having no owner, the prototype keeps the radius and setbacks as the caller gave them. It names
  // no support faces either.
  scoped_entity<ATTRIB_FFBLEND> const prototype(
      new ATTRIB_CONST_ROUND(nullptr, radius, start, end, nullptr, nullptr, how));
  prototype->set_ffblends(edges);
}

void set_const_round(ENTITY* entity, double radius) {
  // The old blend goes first, so that the entity does not end up with two.
  delete_blend(entity);
  reject_sheet_boundary(entity);
  new ATTRIB_CONST_ROUND(entity, radius);
}

}  // namespace qel
