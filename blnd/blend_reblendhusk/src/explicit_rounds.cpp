/*
 * Records that a face is a constant-radius round between two supports, and splits an edge at a
 * given point. The record is kept in attributes: one on the round face holds the radius,
 * convexity, mid plane and end conditions, and one on each support is tied to it by the side it
 * serves. The round's attribute must exist before those of the supports, which are built from it.
 */
#include "blnd/blend_reblendhusk/explicit_rounds.hpp"

#include "blnd/blend_attrib/attribute_debug.hpp"
#include "blnd/blend_attrib/blend_on_face.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/support_chain.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

bool set_exp_const_round(FACE* face, FACE* left_face, FACE* right_face, double radius, bool convex,
                         plane const& mid_plane, bool open_at_start, bool open_at_end) {
  TRACE_DECISION("\n\nset_exp_const_round called for face ", face, "\n\tleft_face ", left_face, "\n\tright_face ",
                 right_face, "\n\tradius=", radius, "\n\tcvxty ", convex, "\n\tmid_plane ", mid_plane, "\n\tstart_cdt ",
                 open_at_start ? "open" : "closed", "\n\tend_cdt ", open_at_end ? "open" : "closed");
  // A missing face, or a round named as its own support, gives false and leaves the attributes as
  // they were.
  bool const complete = face && left_face && right_face && face != left_face && face != right_face;
  if (complete) {
    // Earlier blend attributes go first, so that the face does not carry two descriptions of its
    // blend.
    lose_attribs<ATTRIB_FFBLEND>(face);
    lose_attribs<ATTRIB_FBLEND>(face);
    auto* const round = new ATTRIB_CONST_ROUND(face, radius);
    round->trans_blend({.with_base = true});
    round->set_left_face(left_face);
    round->set_right_face(right_face);
    round->set_cvxty(convex ? bl_ed_convex : bl_ed_concave);
    round->set_def_plane(mid_plane);
    round->set_bl_end_con_at_start(open_at_start ? bl_end_open : bl_end_closed);
    round->set_bl_end_con_at_end(open_at_end ? bl_end_open : bl_end_closed);
    new ATTRIB_BLEND_SUPPORT(left_face, round, left_support_index);
    new ATTRIB_BLEND_SUPPORT(right_face, round, right_support_index);
  }
  TRACE_RESULT("\n\tset_exp_const_round returning ", complete, "\n");
  return complete;
}

void split_edge(EDGE* edge, double param, QELposition const& position) {
  TRACE_DECISION("\n\tsplit_edge called for param=", param, " on edge ", edge, "\n\t\tat pos ", position);
  sg_split_edge_at_vertex(edge, new VERTEX(new APOINT(position)));
  TRACE_DECISION("\n\tsplit_edge ending:");
}

}  // namespace qel
