/*
 * Puts constant chamfers on edges, on a single entity, or on a face that is a chamfer already. A
 * list of edges is served through a prototype without an owner, which passes the request on to
 * them. A single entity loses its old blend before it gets the new attribute. An existing face is
 * declared as a chamfer from its supports, ranges, convexity and mid plane, and stays untouched
 * unless all of these are given.
 */
#include "blnd/blend_attrib/chamfer_setters.hpp"

#include "blnd/blend_attrib/attribute_debug.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_attrib/support_chain.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

void declare_chamfer(FACE* face, FACE* left_face, FACE* right_face, double left_range, double right_range, bool convex,
                     plane const& mid_plane) {
  give_forward_sense(face);
  lose_attribs<ATTRIB_FFBLEND>(face);
  // Made without an owner, since these ranges are in the body's coordinates already.
  auto* const chamfer = new ATTRIB_CONST_CHAMFER(nullptr, left_range, right_range);
  chamfer->move(face);
  // False keeps `left_range` with `left_face`; true would swap the two ranges.
  chamfer->set_support_faces(left_face, right_face, false);
  chamfer->set_cvxty(convex ? bl_ed_convex : bl_ed_concave);
  chamfer->set_def_plane(mid_plane);
  // Both supports get an attribute that leads back to the chamfer and tells which side they are
  // on.
  new ATTRIB_BLEND_SUPPORT(left_face, chamfer, left_support_index);
  new ATTRIB_BLEND_SUPPORT(right_face, chamfer, right_support_index);
}

}  // namespace

void give_forward_sense(FACE* face) {
  // A reversed face without geometry keeps its sense, as there is no surface to turn along with
  // it.
  if (face->sense() == FORWARD || !face->geometry()) return;
  // The surface is replaced by a reversed copy and the sense is changed with it. The two cancel
  // out, so the face still points the same way; doing one without the other would turn it inside
  // out.
  face->set_geometry(make_surface(*face->geometry()->trans_surface(NULL_REF, true)));
  face->set_sense(FORWARD);
}

void set_const_chamfers(ENTITY_LIST const& edges, double left_range, double right_range, double start_setback,
                        double end_setback, double start_setback_diff, double end_setback_diff,
                        bool start_setback_diff_set, bool end_setback_diff_set, double start_stop_angle,
                        double end_stop_angle) {
  ffblend_end const start{start_setback, start_setback_diff, start_setback_diff_set, start_stop_angle};
  ffblend_end const end{end_setback, end_setback_diff, end_setback_diff_set, end_stop_angle};
  // Having no owner, the prototype keeps the ranges and setbacks just as the caller gave them.
  scoped_entity<ATTRIB_FFBLEND> const prototype(new ATTRIB_CONST_CHAMFER(nullptr, left_range, right_range, start, end));
  prototype->set_ffblends(edges);
}

void set_const_chamfer(ENTITY* entity, double left_range, double right_range) {
  delete_blend(entity);
  reject_sheet_boundary(entity);
  // With an owner given, the constructor itself brings the ranges into the body's coordinates.
  new ATTRIB_CONST_CHAMFER(entity, left_range, right_range);
}

bool set_exp_const_chamfer(FACE* face, FACE* left_face, FACE* right_face, opt_ref<double const> left_range,
                           opt_ref<double const> right_range, opt_ref<bool const> convex,
                           opt_ref<plane const> mid_plane) {
  TRACE_DECISION("\n\nset_exp_const_chamfer called for face ", face, "\n\tleft_face ", left_face, "\n\tright_face ",
                 right_face);
  if (left_range) TRACE_DECISION("\n\tleft_range=", *left_range);
  if (right_range) TRACE_DECISION("\n\tright_range=", *right_range);
  if (convex) TRACE_DECISION("\n\tcvxty ", *convex);
  if (mid_plane) TRACE_DECISION("\n\tmid_plane ", *mid_plane);

  // The face must differ from both supports, though the two supports may be the same face. If
  // anything is missing, the model is left alone and the result is false.
  bool const complete = face && left_face && right_face && face != left_face && face != right_face && left_range &&
                        right_range && convex && mid_plane;
  if (complete) declare_chamfer(face, left_face, right_face, *left_range, *right_range, *convex, *mid_plane);
  TRACE_RESULT("\n\tset_exp_const_chamfer returning ", complete, "\n");
  return complete;
}

}  // namespace qel
