/*
 * Computes the cross section of a blend at one parameter, with the centre of the ball and its
 * contacts on both faces if asked for. For a variable blend, the swept surface is built and sliced
 * at v. For a constant round, the parameter is one of the blended edge: starting points on the two
 * faces lead a search to the ball that touches both, and an arc is drawn between its contacts.
 */
#include "blnd/blend_stage1_geom/blend_cross_curve.hpp"

#include <array>
#include <optional>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_util_geom/edge_frame.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/ssi.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/numerics/bounded_geometry.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Index 0 is left and 1 is right in both arrays, as in the arrays of faces and supports in
// place_ball.
struct ball_place {
  QELposition centre;
  std::array<QELposition, 2> contacts;  // left, right
  std::array<QELpar_pos, 2> uvs;
};

// A starting point for the search, in the parameters of the face's surface. If the face lies
// beside the edge, this is the edge point itself.
QELpar_pos foot_of_edge(EDGE const* edge, double param, blend_side side, FACE const* face) {
  COEDGE const* const coedge = side_coedge(edge, side);
  // The parameter is negated for the right side, whose coedge runs against the edge.
  if (coedge && coedge->face() == face) return coedge_param_uv(coedge, side == left_side ? param : -param);
  // A ball that has rolled on may touch the surface elsewhere, too, beyond the face. Right over the edge of that, the
  // surface that holds the centres may be all but a point.
  constexpr double further = 0.1;
  QELposition const start = edge_param_pos(edge, param), nearest = find_cls_ptto_face(start, face);
  // Goes a tenth further than the nearest point of the face: if that is 5 from the edge, the foot
  // is taken from 5.5.
  return face->geometry()->equation().find_foot(nearest + further * (nearest - start)).uv;
}

bool lies_beside(EDGE const* edge, blend_side side, FACE const* face) {
  COEDGE const* const coedge = side_coedge(edge, side);
  return coedge && coedge->face() == face;
}

// Where a ball touches a face beside the edge, if it has come as far on the other side as the face is that it has
// rolled on to there.
QELpar_pos foot_as_far_from_edge(EDGE const* edge, double param, blend_side side, FACE const* next) {
  // The face on this side must exist, which the caller has made sure of with lies_beside.
  COEDGE const* const coedge = side_coedge(edge, side);
  double const t = side == left_side ? param : -param;
  QELposition const start = edge_param_pos(edge, param);
  // The normal crossed with the direction of the coedge points from the edge into its face.
  QELvector const into_face = cross(coedge_param_norm(coedge, t), coedge_param_dir(coedge, t));
  double const way = distance(start, find_cls_ptto_face(start, next));
  return coedge->face()->geometry()->equation().find_foot(start + way * into_face).uv;
}

// The centres of the balls that touch both faces lie where the two surfaces, each offset by the
// radius, intersect. The search runs on that intersection, and empty means that no ball was found.
std::optional<ball_place> place_ball(ATTRIB_CONST_ROUND const* round, double param) {
  double const radius = round->radius();
  std::array const faces{round->left_face(), round->right_face()};
  // Written as a negation so that a radius that is not a number is refused as well.
  if (!(radius > 0.0) || !faces[0] || !faces[1]) return std::nullopt;
  EDGE const* const edge = round->blended_edge();
  QELtransf const upright = upright_along(edge);
  turned_box const box(upright, enlarge_box(get_turned_box(edge, upright), radius));

  // The bounded surfaces are made from raw pointers to the supports, and the intersection from
  // pointers to those, so they are declared in this order and destroyed in the reverse.
  std::array<std::unique_ptr<surface>, 2> supports;
  std::array<std::unique_ptr<BOUNDED_SURFACE>, 2> bounded;
  for (int const side : {0, 1}) {
    supports[side] = outward_surface(faces[side]);
    bounded[side] = BSF_make_bounded_surface(supports[side].get(), box);
  }
  // The supports face outwards, so the ball of a convex edge lies on their negative side: a radius
  // of 3 gives -3 for both, and +3 on a concave edge.
  double const offset = round->convex() ? -radius : radius;
  SSI spine(bounded[0].get(), bounded[1].get(), box, -1.0, QELresabs, offset, offset);
  // Moves from a pair of starting points to a ball on the spine. The value belongs to the
  // intersection and is overwritten by each call, so what is needed is copied out.
  auto const place_from = [&](QELpar_pos const& left, QELpar_pos const& right) -> std::optional<ball_place> {
    SSI_FVAL& value = spine.fval();
    value.overwrite_svecs(left, right);
    if (!value.evaluated() || !spine.nearpoint(value)) return std::nullopt;
    return ball_place{value.P(), {value.svec(0).P(), value.svec(1).P()}, {value.svec(0).uv(), value.svec(1).uv()}};
  };
  QELpar_pos left = foot_of_edge(edge, param, left_side, faces[0]);
  QELpar_pos right = foot_of_edge(edge, param, right_side, faces[1]);
  std::optional<ball_place> const nearest = place_from(left, right);
  // Below an acute edge, an older fillet may be touched by two balls in one section, and the one near the edge touches
  // it where the fillet has ended.
  bool const beside_left = lies_beside(edge, left_side, faces[0]),
             beside_right = lies_beside(edge, right_side, faces[1]);
  // A contact on the border of its face still counts.
  auto const rests_on_faces = [&](ball_place const& ball) {
    return point_in_face(ball.contacts[0], faces[0], NULL_REF, ball.uvs[0]) != point_outside_face &&
           point_in_face(ball.contacts[1], faces[1], NULL_REF, ball.uvs[1]) != point_outside_face;
  };
  // The ball may stray a little along the edge, as with a radius of 5 by less than 0.05.
  auto const is_in_section = [&](ball_place const& ball) {
    constexpr double slack = 0.01;  // of the radius
    return std::abs(dot(ball.centre - edge_param_pos(edge, param), edge_param_dir(edge, param))) < slack * radius;
  };
  // A second search is worth while only if the ball has rolled on at just one side and the first
  // answer lies in the section but off a face. The start is then moved on the side that still lies
  // beside the edge.
  if (beside_left == beside_right || !nearest || !is_in_section(*nearest) || rests_on_faces(*nearest)) return nearest;
  (beside_left ? left : right) = beside_left ? foot_as_far_from_edge(edge, param, left_side, faces[1])
                                             : foot_as_far_from_edge(edge, param, right_side, faces[0]);
  std::optional<ball_place> const farther = place_from(left, right);
  // The second ball must pass both tests. Otherwise the first one stands, although it misses a
  // face.
  return farther && is_in_section(*farther) && rests_on_faces(*farther) ? farther : nearest;
}

// Null where the ball touches both faces at one place, as when a search has rolled on to the same face from both sides.
std::unique_ptr<curve> arc_between_contacts(ball_place const& ball) {
  QELvector const to_left = ball.contacts[0] - ball.centre;
  QELvector const to_right = ball.contacts[1] - ball.centre;
  QELvector const axis = cross(to_left, to_right);
  // The product grows with the square of the radius, so the tolerance does, too. Contacts exactly
  // opposite each other also end here, as they leave the plane of the arc open.
  if (axis.is_zero(QELresnor * to_left.len_sq())) return nullptr;
  auto arc = std::make_unique<ellipse>(ball.centre, axis, to_left);
  // The arc starts at the left contact and takes the short way to the right one. With a radius of
  // 2 and contacts at right angles, the product has length 4 and the dot is 0, which gives a
  // quarter turn.
  arc->limit({0.0, std::atan2(axis.len(), dot(to_left, to_right))});
  return arc;
}

// References to the caller's variables. The curve has to be there, while the others may be left
// out.
struct section_outputs {
  std::unique_ptr<curve>& cross;
  opt_ref<QELposition> spine_pos;
  opt_ref<QELpar_pos> left_uv;
  opt_ref<QELpar_pos> right_uv;
};

// The surface that this makes stays with the blend.
cross_curve_result take_section(ATTRIB_VAR_BLEND& blend, double v, section_outputs const& outputs) {
  // A surface made under another setting of the envelope option is dropped before a new one is
  // asked for.
  if (blend.blend_splsur() && blend.blend_splsur()->envelope() != env_srf.on()) blend.remove_geometry();
  blend.make_blend_surf();
  blend.calibrate_radius(nullptr, nullptr);
  var_blend_spl_sur const* const swept = blend.blend_splsur();
  double const period = swept ? swept->def_curve().param_period() : 0.0;
  // On a closed blend, v may come from another turn: in a range from 0 to 10, 12 becomes 2.
  if (period > 0.0) v = reduce_to_range(blend.v_param_range(), period, v);
  v_bl_contacts const slice = swept ? swept->get_slice(v, 1) : v_bl_contacts();
  // This has to stop the case without a surface, too, as the surface is used unchecked from here
  // on.
  if (slice.level < 0) {
    outputs.cross = nullptr;
    return cross_curve_bad_slice;
  }
  if (bs3_curve_ptr section = swept->make_cross_curve(slice)) {
    outputs.cross = std::make_unique<intcurve>(std::move(section));
  }
  if (outputs.spine_pos) *outputs.spine_pos = slice.centre();
  if (outputs.left_uv) *outputs.left_uv = slice.left_uv();
  if (outputs.right_uv) *outputs.right_uv = slice.right_uv();
  // A section that is too big is still handed over with its positions.
  return swept->blend_too_big(slice) ? cross_curve_too_big : cross_curve_done;
}

char const* describe(cross_curve_result result) {
  return result == cross_curve_done ? "success" : result == cross_curve_too_big ? "blend too big" : "bad slices";
}

}  // namespace

cross_curve_result make_blend_cross_curve(ATTRIB_BLEND const* blend, double param, std::unique_ptr<curve>& cross,
                                          opt_ref<QELposition> spine_pos, opt_ref<QELpar_pos> left_uv,
                                          opt_ref<QELpar_pos> right_uv) {
  QEL_TRACE(api_module_header, 10, "entering make_blend_cross_curve\n");
  cross_curve_result result = cross_curve_done;
  if (auto const* variable = entity_cast<ATTRIB_VAR_BLEND>(blend)) {
    // Slicing builds the surface on the attribute itself, so a variable blend is changed although
    // it comes in as const.
    result = take_section(const_cast<ATTRIB_VAR_BLEND&>(*variable), param, {cross, spine_pos, left_uv, right_uv});
  } else if (auto const* round = entity_cast<ATTRIB_CONST_ROUND>(blend); round && round->blended_edge()) {
    std::optional<ball_place> const ball = place_ball(round, param);
    cross = ball ? arc_between_contacts(*ball) : nullptr;
    // Covers both a ball that was not found and one whose contacts give no arc. In the second case
    // the centre and parameters are still set.
    if (!cross) result = cross_curve_too_big;
    if (ball && spine_pos) *spine_pos = ball->centre;
    if (ball && left_uv) *left_uv = ball->uvs[0];
    if (ball && right_uv) *right_uv = ball->uvs[1];
  }
  QEL_TRACE(api_module_header, 20, "leaving make_blend_cross_curve: %s\n", describe(result));
  return result;
}

}  // namespace qel
