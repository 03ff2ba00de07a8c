/*
 * Keeps a chamfer with a fixed range on either side, on top of the face-face blend that it
 * extends. The ranges are held in the coordinates of the owner's body, so a constructor given an
 * owner applies the inverse of the body's transform. The offsets kept beside them go stale when
 * the ranges are swapped or scaled, and are forgotten then. Saving and restoring both handle the
 * base first, then left, then right, and must stay in step.
 */
#include "blnd/blend_attrib/const_chamfer.hpp"

#include <cmath>

#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_CONST_CHAMFER);

ATTRIB_CONST_CHAMFER::ATTRIB_CONST_CHAMFER(ENTITY* owner, double left_range, double right_range,
                                           ffblend_end const& start, ffblend_end const& end)
    : ATTRIB_FFBLEND(owner, start, end), left_range_(left_range), right_range_(right_range) {
  // The base constructor has already dealt with the setbacks, which leaves the ranges. In a body
  // scaled by 2, a range given as 4 is stored as 2.
  if (owner) trans_blend({.inverse = true});
}

ATTRIB_CONST_CHAMFER* ATTRIB_CONST_CHAMFER::copy() const {
  auto* const twin = new ATTRIB_CONST_CHAMFER(nullptr, left_range_, right_range_);
  // Brings the setbacks, plane and reorder codes, but neither the support faces nor the convexity.
  twin->copy_request(*this);
  twin->max_offset_ = max_offset_;
  twin->left_offset_ = left_offset_;
  twin->right_offset_ = right_offset_;
  twin->offsets_known_ = offsets_known_;
  return twin;
}

bool ATTRIB_CONST_CHAMFER::same_request(ATTRIB_BLEND const& other) const {
  // The cast is unchecked, so `other` must be a chamfer too. Ranges are compared side by side: 2
  // and 3 do not match 3 and 2.
  auto const& chamfer = static_cast<ATTRIB_CONST_CHAMFER const&>(other);
  return std::fabs(left_range_ - chamfer.left_range_) < QELresabs &&
         std::fabs(right_range_ - chamfer.right_range_) < QELresabs && ATTRIB_FFBLEND::same_request(other);
}

bool ATTRIB_CONST_CHAMFER::zero_end_radius(bool /*at_start*/, double tolerance) const {
  // Both ranges must be small, since a chamfer with one range near zero still has a width on the
  // other side.
  return left_range_ < tolerance && right_range_ < tolerance;
}

double ATTRIB_CONST_CHAMFER::blend_size(bool /*at_start*/) const {
  // Until a positive largest offset is known, the sum of the ranges stands in for it: 3 and 4 give
  // 7.
  return max_offset_ > 0.0 ? max_offset_ : left_range_ + right_range_;
}

double ATTRIB_CONST_CHAMFER::lateral_size(COEDGE*) const { return 0.5 * (left_range_ + right_range_); }

void ATTRIB_CONST_CHAMFER::forget_offsets() {
  left_offset_ = right_offset_ = unknown_offset;
  offsets_known_ = false;
}

void ATTRIB_CONST_CHAMFER::set_support_faces(FACE* left, FACE* right, bool reversed) {
  backup();
  ATTRIB_FFBLEND::set_support_faces(left, right, reversed);
  // The base ignores the flag and stores the faces as given, so the ranges are what has to change
  // sides.
  if (reversed) reverse();
  forget_offsets();
}

void ATTRIB_CONST_CHAMFER::reverse() {
  backup();
  std::swap(left_range_, right_range_);
  forget_offsets();
}

void ATTRIB_CONST_CHAMFER::trans_data(QELtransf const& transform) {
  left_range_ *= transform.scaling();
  right_range_ *= transform.scaling();
  // Reflection exchanges left and right: ranges 2 and 3, scaled by 2 and reflected, become 6 and
  // 4. The base's trans_owner() swaps the faces to match.
  if (transform.reflect()) std::swap(left_range_, right_range_);
  forget_offsets();
}

void ATTRIB_CONST_CHAMFER::trans_blend(blend_transform how) {
  if (!sizes_follow_the_bodys_transform()) return;
  trans_data(owner_transform(how.inverse));
  if (how.with_base) ATTRIB_FFBLEND::trans_blend(how);
}

void ATTRIB_CONST_CHAMFER::trans_owner(QELtransf const& transform) {
  // Must come before the fields change, so that their old values can be rolled back.
  backup();
  trans_data(transform);
  ATTRIB_FFBLEND::trans_owner(transform);
}

void ATTRIB_CONST_CHAMFER::split_owner(ENTITY* piece) {
  if (!is_EDGE(piece)) return;
  // Made without an owner, since these ranges are in the body's coordinates already.
  auto* const twin = new ATTRIB_CONST_CHAMFER(nullptr, left_range_, right_range_);
  // The twin needs its edge by now, because split_setbacks() does nothing unless both blends have
  // one.
  twin->move(piece);
  split_setbacks(twin);
}

void ATTRIB_CONST_CHAMFER::debug_ent(FILE* file) const {
  ATTRIB_FFBLEND::debug_ent(file);
  debug_real("Left range", left_range_, file);
  debug_real("Right range", right_range_, file);
}

void ATTRIB_CONST_CHAMFER::save_common() const {
  ATTRIB_FFBLEND::save_common();
  write_real(left_range_);
  write_real(right_range_);
}

void ATTRIB_CONST_CHAMFER::restore_common() {
  ATTRIB_FFBLEND::restore_common();
  left_range_ = read_real();
  right_range_ = read_real();
}

void ATTRIB_CONST_CHAMFER::copy_common(ATTRIB_CONST_CHAMFER const& source, entity_map const& copies) {
  ATTRIB_FFBLEND::copy_common(source, copies);
  left_range_ = source.left_range_;
  right_range_ = source.right_range_;
}

}  // namespace qel
