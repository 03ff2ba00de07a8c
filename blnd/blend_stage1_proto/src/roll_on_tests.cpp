/*
 * Answers yes-or-no questions about a contact, the point where a spring meets the border of its
 * support. Some compare curvatures at that point, one simulates a ball moving on between two
 * faces, and the rest read the contact, the surface or the sequence. The public tests that
 * evaluate surfaces first rule out input that the local helpers cannot take, such as a spring that
 * is a point, and then run the helper under trap_errors with the result preset to false. The
 * helpers therefore rely on those checks and should not be called without them.
 */
#include "blnd/blend_stage1_proto/src/roll_on_tests.hpp"

#include <algorithm>
#include <array>
#include <cmath>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_proto/tight_round_caps.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/base/fine_resolution.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/numerics/linear_solve.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

std::unique_ptr<surface> oriented_surface(FACE const* face) { return outward_surface(face); }

bool flat_enough(blend_int const* contact, COEDGE const* coedge, FACE const* face, QELpar_pos const& guess,
                 bool principal) {
  std::unique_ptr<surface> const blend = oriented_surface(coedge->face());
  std::unique_ptr<surface> const other = oriented_surface(face);
  QELpar_pos on_blend;
  // The inner call fills on_blend with a starting guess before param overwrites it with the exact
  // parameters.
  on_blend = blend->param(contact->point(), contact->blend_uv_guess(on_blend));
  surf_princurv const own = blend->eval_prin_curv(on_blend);
  surf_princurv const theirs = other->eval_prin_curv(other->param(contact->point(), guess));

  double const tolerance = curvature_tolerance();
  // This direction is square to the spring and tangent to the blend, so it measures bending in the
  // section of the ball.
  QELvector const across =
      cross(blend->eval_normal(on_blend), contact->support()->point_curve->eval_tangent(contact->param()));
  if (theirs.along(across) >= own.along(across) + tolerance) return false;
  if (!principal) return true;
  double const product =
      (own.curvature[0] - theirs.along(own.direction[1])) * (own.curvature[1] - theirs.along(own.direction[0]));
  // The product turns negative when the blend bends more than the face one way and less the other.
  // The root sets the slack: with a tolerance of 0.0001, products above -0.01 still pass.
  return std::sqrt(tolerance) + product > 0.0;
}

bool bends_more(blend_int const* contact, FACE const* face, QELpar_pos const& guess, bool convex) {
  constexpr double alike = 0.01;
  // The cast is valid only because bends_round_the_ball has already refused supports that are not
  // faces.
  std::unique_ptr<surface> const own = oriented_surface(static_cast<FACE const*>(contact->support()->entity));
  std::unique_ptr<surface> const other = oriented_surface(face);
  QELvector const along = contact->support()->point_curve->eval_tangent(contact->param());
  double const before = own->eval_prin_curv(own->param(contact->point())).along(along);
  double const beyond = other->eval_prin_curv(other->param(contact->point(), guess)).along(along);
  double const towards_ball = convex ? beyond - before : before - beyond;
  // The change must exceed one hundredth of the larger curvature. On a convex blend, going from 0
  // to 0.2 passes, since 0.2 is above 0.002, but going from 0.2 to 0.201 does not, since 0.001 is
  // below 0.00201.
  return towards_ball > QELresnor + alike * std::max(std::fabs(beyond), std::fabs(before));
}

// The radius of an older round, which is less than 0 if it is a fillet; 0 for other faces.
double outward_radius(FACE const* face) {
  double const radius = face->geometry() ? blend_surface_radius(face->geometry()->equation()) : 0.0;
  return face->sense() == FORWARD ? radius : -radius;
}

// Whether the edge, on the border of an older round, bends as that does, rather than run along it.
bool lies_across(EDGE const* edge, FACE const* round) {
  surface const& shape = round->geometry()->equation();
  surface_foot const foot = shape.find_foot(edge->mid_pos(), NULL_REF, {.curvatures = true});
  // Curvature times radius is 1 along a circle of a cylinder and 0 along its axis: with radius 4,
  // 0.25 * 4 = 1. The limit of 0.5 is met at 45 degrees, and fabs makes the sign of the radius
  // irrelevant. The face must have geometry.
  return std::fabs(foot.curvatures.along(edge_mid_dir(edge)) * outward_radius(round)) > 0.5;
}

// Whether the older round lies beside an edge of the sequence. It may go on over several faces, as where an upright
// edge was rounded over the blends of a rim or a foot: then the ball turns about it at an edge across its end.
bool lies_beside(blend_seq const& sequence, FACE const* round) {
  // The radius must not be 0, or faces that are no rounds would match each other below;
  // crosses_tight_round checks this first.
  double const radius = outward_radius(round);
  ENTITY_LIST pieces;
  pieces.add(const_cast<FACE*>(round));
  // The list grows while it is walked, so the search spreads from piece to piece over smooth
  // borders.
  for (ENTITY* each : pieces) {
    auto* const piece = static_cast<FACE*>(each);
    if (std::ranges::any_of(sequence.edges(), [&](blend_edge const* member) {
          EDGE const* const edge = member->edge;
          // On the starting face any edge of the sequence counts, but on further pieces only one
          // that crosses the round.
          return edge && edge->coedge(piece) && (piece == round || lies_across(edge, piece));
        }))
      return true;
    for (COEDGE const* border : coedges_of(piece)) {
      FACE* const beyond = face_across(border);
      // The radii carry their sign, so a fillet does not continue a round of the same size.
      if (beyond && std::fabs(outward_radius(beyond) - radius) < QELresabs && smooth(border)) pieces.add(beyond);
    }
  }
  return false;
}

// A ball between two faces, which may go beyond their edges. In place of a ball there may be the point from which a
// chamfer is measured, which need not be as far from both.
class resting_ball {
 public:
  resting_ball(FACE const* first, FACE const* second, std::array<double, 2> const& radii, bool convex)
      : faces_{outward_surface(first), outward_surface(second)}, radii_(radii), way_(convex ? -1.0 : 1.0) {}

  QELposition const& centre() const { return centre_; }
  QELposition const& foot(int which) const { return feet_[which].point; }

  // Puts the ball into the plane through `near` that is square to `along`. False where it has no place there.
  bool rest(QELposition const& near, QELunit_vector const& along) {
    constexpr int most_steps = 12;
    centre_ = near;
    // Newton steps on three conditions: the right distance from each of the two faces, and staying
    // in the plane. Each pass tests before it moves, so twelve passes allow eleven moves that
    // still get tested.
    for (int step = 0; step < most_steps; ++step) {
      double matrix[9];
      double move[3];
      for (int const i : {0, 1}) {
        // Feet may lie beyond the edges of the surfaces, since the ball can leave the faces
        // themselves.
        feet_[i] = faces_[i]->find_foot(centre_, NULL_REF, {.beyond_edges = true, .curvatures = true});
        write_row(matrix, i, feet_[i].normal);
        // This is the signed distance still missing from the face. With way_ at 1, a radius of 2
        // and a centre 1.5 above the face, the move along the normal is 0.5.
        move[i] = way_ * radii_[i] - dot(centre_ - feet_[i].point, feet_[i].normal);
      }
      write_row(matrix, 2, along);
      // `near` must not refer to centre_ itself, which moves during the loop; the plane would then
      // move along with the ball.
      move[2] = dot(near - centre_, along);
      if (std::hypot(move[0], move[1], move[2]) < 0.1 * QELresabs) return has_room();
      // The solution replaces the right-hand side in `move`. Normals that leave the system
      // singular, such as those of parallel faces, give no place.
      if (!LNS_3x3(matrix, move)) return false;
      QELvector const shift(move[0], move[1], move[2]);
      // A jump longer than the larger radius means that the iteration is running away from the
      // contact.
      if (shift.len() > std::max(radii_[0], radii_[1])) return false;
      centre_ += shift;
    }
    return false;
  }

  // Where the path leads on, as nearly as may be along the given direction.
  QELunit_vector direction(QELvector const& before) const {
    QELunit_vector const along = normalise(cross(feet_[0].normal, feet_[1].normal));
    // The cross product fixes the path only up to its sign, and the previous direction settles
    // that. The feet must come from an earlier call of rest.
    return dot(along, before) < 0.0 ? -along : along;
  }

 private:
  static void write_row(double* matrix, int row, QELunit_vector const& values) {
    for (int const i : {0, 1, 2}) matrix[3 * row + i] = values[i];
  }

  // Neither face bends round the ball more tightly than that is round.
  bool has_room() const {
    return std::ranges::all_of(std::array{0, 1}, [&](int which) {
      auto const [one, other] = feet_[which].curvatures.curvature;
      // With way_ at 1, a curvature of -0.5 leaves room for radius 1, where the product is 0.5,
      // but not for radius 2, where it reaches 1.
      return std::max(-way_ * one, -way_ * other) * radii_[which] < 1.0;
    });
  }

  std::unique_ptr<surface> faces_[2];
  std::array<double, 2> radii_;
  double way_;  // To the centre, from either face.
  QELposition centre_;
  surface_foot feet_[2];
};

bool goes_on_beside(blend_int const* contact, bool rising, FACE const* onto, FACE const* staying,
                    std::array<double, 2> const& radii, COEDGE* last, bool convex) {
  // The faces in front of which the edge ends.
  std::vector<std::unique_ptr<surface>> ends;
  for (COEDGE const* each : fan_from(last).coedges) {
    FACE* const face = each->face();
    bool const is_beside = face == onto || face == staying || last->edge()->coedge(face);
    // A face reached over a smooth edge carries on from its neighbour and ends nothing, so it is
    // left out.
    if (!is_beside && !smooth(each) && !smooth(each->previous())) ends.push_back(outward_surface(face));
  }
  auto const beyond = [](surface const& end, QELposition const& point) {
    surface_foot const foot = end.find_foot(point, NULL_REF, {.beyond_edges = true});
    return dot(point - foot.point, foot.normal) > 0.0;
  };

  std::unique_ptr<surface> const shape = outward_surface(onto);
  auto const ball_at = [&](QELposition const& point) {
    // The centre lies inside the material for a convex edge and outside it for a concave one. This
    // uses `onto` alone and is just a first guess for rest.
    return point + (convex ? -radii[0] : radii[0]) * shape->find_foot(point).normal;
  };
  // Where the spring comes back to its face, if it does.
  blend_int const* back = contact->next_int(!rising);
  while (back && back != contact && back->out()) back = back->next_int(!rising);
  // The contact found must lie on the surface of `onto` as well, or it says nothing about a return
  // to this neighbour.
  bool const comes_back = back && back->boundary() && shape->test_point_tol(back->point());

  constexpr double fewest_steps = 32.0;
  constexpr double most_steps = 1000.0;
  QELunit_vector const tangent = contact->support()->point_curve->eval_tangent(contact->param());
  QELunit_vector along = rising ? tangent : -tangent;
  resting_ball ball(onto, staying, radii, convex);
  if (!ball.rest(ball_at(contact->point()), along)) return false;
  QELposition const from[] = {ball.foot(0), ball.foot(1)};
  auto const [least, largest] = std::ranges::minmax(radii);
  double const length = 2.0 * (distance(from[0], last->start()->position()) + largest);
  // The step follows the smaller radius but keeps the count between 32 and 1000. A length of 10
  // with radius 1 gives steps of 0.3125, and with radius 0.001 it gives 0.01 instead of 0.001.
  double const step = std::max(std::min(length / fewest_steps, least), length / most_steps);
  for (double gone = 0.0; gone < length; gone += step) {
    along = ball.direction(along);
    if (!ball.rest(ball.centre() + step * along, along)) return false;
    if (comes_back && distance(ball.centre(), ball_at(back->point())) < step) return true;
    auto const has_ended = [&](int which) {
      // Each foot is compared with where it started, so it does not matter on which side of an end
      // face that was. Without end faces, only the returning spring can give true.
      return std::ranges::any_of(
          ends, [&](auto const& end) { return beyond(*end, from[which]) != beyond(*end, ball.foot(which)); });
    };
    // Both feet must have passed an end, though not necessarily the same one.
    if (has_ended(0) && has_ended(1)) return true;
  }
  return false;
}

}  // namespace

bl_ent_list* face_rollon(bl_ent_list* options) { return bl_ent_list::rollon_option(options, is_FACE); }

bl_ent_list* edge_rollon(bl_ent_list* options) { return bl_ent_list::rollon_option(options, is_EDGE); }

bool test_rollon_curvature(blend_int const* contact, COEDGE const* coedge, FACE const* face, QELpar_pos const& uv,
                           bool principal) {
  auto const has_surface = [](FACE const* any) { return any && any->geometry(); };
  if (!coedge || !has_surface(coedge->face()) || !has_surface(face) || !contact->support()->point_curve->cur()) {
    return false;
  }
  bool result = false;
  trap_errors([&] { result = flat_enough(contact, coedge, face, uv, principal); });
  return result;
}

bool bends_round_the_ball(blend_int const* contact, FACE const* face, QELpar_pos const& uv, bool convex) {
  if (!is_FACE(contact->support()->entity) || !contact->support()->point_curve->cur()) return false;
  bool result = false;
  trap_errors([&] { result = bends_more(contact, face, uv, convex); });
  return result;
}

bool stays_beside_edge(blend_int const* contact, bool rising, FACE const* onto, FACE const* staying,
                       std::array<double, 2> const& radii, COEDGE* last, bool convex) {
  // A spring that is a point has no tangent to set off along.
  if (!contact->support()->point_curve->cur()) return false;
  bool result = false;
  trap_errors([&] { result = goes_on_beside(contact, rising, onto, staying, radii, last, convex); });
  return result;
}

bool crosses_tight_round(blend_int const* contact, ENTITY const* onto, surface const& blend, bool convex,
                         blend_seq const* sequence) {
  FACE const* const face = entity_cast<FACE>(onto);
  bool const runs_along = contact->before() == bl_cont_on || contact->after() == bl_cont_on;
  if (!face || !face->geometry() || !sequence || runs_along || !balls_pass_older_rounds_that_are_as_tight() ||
      tight_round_caps::forbidden())
    return false;
  double const ball = std::fabs(blend_surface_radius(blend));
  // The sign is turned so that only a round of the blend's own convexity is positive; for a
  // concave blend, a fillet of outward radius -1.5 becomes 1.5.
  double const round = convex ? outward_radius(face) : -outward_radius(face);
  // An equal radius counts as tight too. lies_beside comes last because it is the costly part and
  // needs a radius other than 0.
  bool const is_cut_off = round > 0.0 && round < ball + QELresabs && !lies_beside(*sequence, face);
  // Noting the cap is a side effect, so asking twice about the same contact notes it twice.
  if (is_cut_off) tight_round_caps::note_one();
  return is_cut_off;
}

bool at_closed_surface_seam(blend_int const* contact, surface const& sf) {
  for (int const direction : {u_direction, v_direction}) {
    // A periodic direction has no ends in the parameter, so a seam there needs no special care.
    if (!sf.closed(direction) || sf.periodic(direction)) continue;
    QELpar_pos guess;
    double const value = sf.param(contact->point(), contact->blend_uv_guess(guess))[direction];
    QELinterval const range = sf.range(direction);
    if (std::fabs(value - range.start_pt()) < QELresnor || std::fabs(value - range.end_pt()) < QELresnor) return true;
  }
  return false;
}

bool trans_scar_int(blend_int const* contact, blend_edge const* edge, bool next) {
  if (!contact || !edge || !contact->at_scar() || !edge->neighbour(next ? at_end : at_start)) return false;
  ATTRIB_FFBLEND const* own = find_ffblend_attrib(edge->edge);
  ATTRIB_FFBLEND const* other = find_ffblend_attrib(edge->neighbour(next ? at_end : at_start)->edge);
  // A neighbour without a blend attribute gives false, as there is no class to compare.
  return own && other && own->identity() != other->identity();
}

bool rolls_round_a_ring(blend_int const* contact, blend_edge const* edge) {
  return edge && edge->seq->periodic() && is_ATT_BL_CR(contact->support()->blend) && balls_round_a_ring_may_be_capped();
}

}  // namespace qel
