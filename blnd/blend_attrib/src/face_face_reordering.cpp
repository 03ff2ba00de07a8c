// Whether a face-face blend runs onto a smaller blend, which must then be built after it.
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

bool asks_for_reorder(reorder_code code) { return code == reorder_needed || code == reorder_also_needed; }

// A blend that is not tangent to its support cannot be rolled on.
reorder_code code_for(bl_continuity continuity) {
  return continuity == unset_continuity || continuity == position_continuous ? reorder_forbidden : reorder_unknown;
}

// The left coedge, if it has the same sense as its partner. The two faces then disagree on which side is outside, and
// each sees a convexity of its own.
COEDGE const* coedge_between_opposed_faces(ATTRIB_FFBLEND& blend) {
  EDGE const* const edge = blend.blended_edge();
  if (!edge || !opposed_faces_have_their_own_convexity()) return nullptr;
  for (FACE const* face : {blend.left_face(), blend.right_face()}) {
    if (!face || !face->geometry()) return nullptr;
  }
  COEDGE const* const coedge = edge->coedge(blend.left_face());
  return coedge && coedge->partner() && coedge->partner()->sense() == coedge->sense() ? coedge : nullptr;
}

}  // namespace

bool reorder_info::called_for() const { return asks_for_reorder(left) || asks_for_reorder(right); }

reorder_code ATTRIB_FFBLEND::left_reorder(opt_ref<bool const>) { return code_for(continuity(left_side)); }
reorder_code ATTRIB_FFBLEND::right_reorder(opt_ref<bool const>) { return code_for(continuity(right_side)); }

reorder_info ATTRIB_FFBLEND::reorder() {
  COEDGE const* const coedge = coedge_between_opposed_faces(*this);
  if (!coedge) return {left_reorder(), right_reorder()};

  QELunit_vector const left_normal = coedge_mid_norm(coedge);
  QELunit_vector const right_normal = coedge_mid_norm(coedge->partner(), NULL_REF, right_face());
  QELvector const between_faces = cross(left_normal + right_normal, coedge_mid_dir(coedge));
  bool const left_convex = dot(between_faces, left_normal) < 0.0;
  bool const right_convex = dot(between_faces, right_normal) < 0.0;
  return {left_reorder(left_convex), right_reorder(right_convex)};
}

bool ATTRIB_FFBLEND::needs_reorder() {
  if (reorder_.left == reorder_unknown && reorder_.right == reorder_unknown) {
    backup();
    reorder_ = reorder();
  }
  return !reorder_.forbidden() && reorder_.called_for() != reorder_.inverted;
}

void ATTRIB_FFBLEND::set_needs_reorder(bool value) {
  if (needs_reorder() != value) set_field(reorder_.inverted, value);
}

}  // namespace qel
