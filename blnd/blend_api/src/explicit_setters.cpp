/*
 * Stands between callers and the setters that declare explicit chamfers and rounds. Each public
 * call hands declare_blend two steps: one that checks the arguments, and one that runs the setter
 * and answers true or false. Two of the calls start from a blend face with its left and right
 * supports. The other two start from lists of coedges and hand back the blend faces they found.
 */
#include "blnd/blend_api/explicit_setters.hpp"

#include <cmath>

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_attrib/chamfer_setters.hpp"
#include "blnd/blend_reblendhusk/explicit_round_chains.hpp"
#include "blnd/blend_reblendhusk/explicit_rounds.hpp"
#include "blnd/blend_reblendhusk/round_on_face.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/model/value_checks.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The setter's answer is all that counts here: true becomes error number 0 and false becomes
// API_FAILED, with no further reason given.
template <class Setter>
outcome declare_blend(char const* name, OrvoOptions* options, api_step checks, Setter const& setter) {
  return api_frame(
      name, options, checks, [&] { J_api_not_available(name, options); },
      [&] { return outcome(setter() ? 0 : API_FAILED); });
}

// Goes through the lists twice, so that an empty one is reported before a coedge of any list is
// looked at. If the first list holds a bad coedge and the second is empty, the error is still
// API_EMPTY_ARRAY.
void check_coedge_lists(std::initializer_list<ENTITY_LIST const*> lists) {
  for (ENTITY_LIST const* list : lists) {
    if (!list->first()) sys_error(API_EMPTY_ARRAY);
  }
  for (ENTITY_LIST const* list : lists) {
    for (ENTITY const* coedge : *list) check_coedge(coedge);
  }
}

// A support may be left out, but not lost.
void check_faces(FACE const* blend, FACE const* left, FACE const* right) {
  check_face(blend);
  for (FACE const* support : {left, right}) {
    if (!support) continue;
    check_face(support);
    // The error names the support and not the blend face, which tells the caller which of the two
    // supports has another owner.
    if (get_owner(support) != get_owner(blend)) bl_sys_error(BL_NOT_SAME_OWNER, support);
  }
}

// The plane is judged by running its own save routine within check_savable, not by a look at its
// members.
void check_plane(plane const& mid_plane) {
  check_savable([&] { mid_plane.save_surface(); }, "plane");
}

// Whether the face bends the way that a round of this convexity does, as seen where it meets its supports.
bool bends_like_a_round(FACE const* face, FACE const* left, FACE const* right, bool convex) {
  double bend = 0.0;
  for (COEDGE const* coedge : coedges_of(face)) {
    FACE const* const support = face_across(coedge);
    // The test for null comes first because a support that was left out is null, too. Without it,
    // a coedge with no face across would match that one.
    double const curvature = support && (support == left || support == right) ? coedge_mid_cross(coedge) : 0.0;
    // A single NaN would make the sum NaN, and then both comparisons below would fail.
    if (std::isfinite(curvature)) bend += curvature;
  }
  return convex ? bend > -QELresnor : bend < QELresnor;
}

void trace_face(char const* label, FACE const* face) {
  if (!api_module_header.at_least(10)) return;
  orvo_printf("\n\t%s ", label);
  debug_pointer(face);
}

}  // namespace

outcome api_set_exp_const_chamfer(FACE* bl_face, FACE* left_face, FACE* right_face, double left_range,
                                  double right_range, bool convex, plane const& mid_plane, OrvoOptions* options) {
  return declare_blend(
      "api_set_exp_const_chamfer", options,
      [&] {
        check_faces(bl_face, left_face, right_face);
        check_non_neg_length(left_range, "length");
        check_non_neg_length(right_range, "length");
        check_plane(mid_plane);
      },
      [&] {
        // The convexity goes on as the caller gave it. Only api_set_exp_const_round compares it
        // with the shape of the face.
        return set_exp_const_chamfer(bl_face, left_face, right_face, left_range, right_range, convex, mid_plane);
      });
}

outcome api_set_exp_const_round(FACE* bl_face, FACE* left_face, FACE* right_face, double radius, bool convex,
                                plane const& mid_plane, bool open_at_start, bool open_at_end, OrvoOptions* options) {
  return declare_blend(
      "api_set_exp_const_round", options,
      [&] {
        check_faces(bl_face, left_face, right_face);
        check_non_neg_length(radius, "length");
        check_plane(mid_plane);
      },
      [&] {
        trace_face("bl_face", bl_face);
        trace_face("left_face", left_face);
        trace_face("right_face", right_face);
        if (!bl_face) return false;
        // Comes before the test of the bend, so that the sign of the curvatures is read with the
        // face in its forward sense.
        give_forward_sense(bl_face);
        if (!bends_like_a_round(bl_face, left_face, right_face, convex)) return false;
        if (left_face && right_face)
          return set_exp_const_round(bl_face, left_face, right_face, radius, convex, mid_plane, open_at_start,
                                     open_at_end);
        // With one support, the setter gets that face and a flag for its side. If only right_face
        // is given, it gets right_face and false.
        return set_exp_co_ro_fbl(bl_face, left_face ? left_face : right_face, left_face != nullptr, radius, convex,
                                 mid_plane, open_at_start, open_at_end);
      });
}

outcome api_set_exp_co_ro_fbl_att(ENTITY_LIST const& start_coeds, ENTITY_LIST const& end_coeds,
                                  ENTITY_LIST const& spring_coeds, bool support_on_left, double radius, double len_tol,
                                  ENTITY_LIST& blend_faces_found, OrvoOptions* options) {
  return declare_blend(
      "api_set_exp_co_ro_fbl_att", options,
      [&] {
        check_coedge_lists({&start_coeds, &end_coeds, &spring_coeds});
        // The radius goes through check_finite, not through check_non_neg_length as in
        // api_set_exp_const_round, so a negative one is not turned down for its sign here.
        check_finite(radius, "length");
      },
      [&] {
        return set_exp_co_ro_fbl_att(start_coeds, end_coeds, spring_coeds, support_on_left, radius, len_tol,
                                     blend_faces_found);
      });
}

outcome api_set_exp_co_ro_ffbl_att(ENTITY_LIST const& start_coeds, ENTITY_LIST const& end_coeds,
                                   ENTITY_LIST const& left_coeds, ENTITY_LIST const& right_coeds, double radius,
                                   double len_tol, ENTITY_LIST& blend_faces_found, OrvoOptions* options) {
  // A failure takes the cut pieces away again, so the caller's list hears of them only after a success.
  ENTITY_LIST pieces;
  outcome const result = declare_blend(
      "api_set_exp_co_ro_ffbl_att", options,
      [&] {
        check_coedge_lists({&start_coeds, &end_coeds, &left_coeds, &right_coeds});
        check_finite(radius, "length");
      },
      [&] { return set_exp_co_ro_ffbl_att(start_coeds, end_coeds, left_coeds, right_coeds, radius, len_tol, pieces); });
  if (!result.ok()) return result;
  for (ENTITY* piece : pieces) blend_faces_found.add(piece);
  return result;
}

}  // namespace qel
