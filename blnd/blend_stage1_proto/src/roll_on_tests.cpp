#include "blnd/blend_stage1_proto/src/roll_on_tests.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

std::unique_ptr<surface> oriented_surface(FACE const* face) { return outward_surface(face); }

bool flat_enough(blend_int const* contact, COEDGE const* coedge, FACE const* face, QELpar_pos const& guess,
                 bool principal) {
  std::unique_ptr<surface> const blend = oriented_surface(coedge->face());
  std::unique_ptr<surface> const other = oriented_surface(face);
  QELpar_pos on_blend;
  on_blend = blend->param(contact->point(), contact->blend_uv_guess(on_blend));
  surf_princurv const own = blend->eval_prin_curv(on_blend);
  surf_princurv const theirs = other->eval_prin_curv(other->param(contact->point(), guess));

  double const tolerance = QELresnor / QELresabs;
  QELvector const across =
      cross(blend->eval_normal(on_blend), contact->support()->point_curve->eval_tangent(contact->param()));
  if (theirs.along(across) >= own.along(across) + tolerance) return false;
  if (!principal) return true;
  double const product =
      (own.curvature[0] - theirs.along(own.direction[1])) * (own.curvature[1] - theirs.along(own.direction[0]));
  return std::sqrt(tolerance) + product > 0.0;
}

bool bends_more(blend_int const* contact, FACE const* face, QELpar_pos const& guess, bool convex) {
  constexpr double alike = 0.01;
  std::unique_ptr<surface> const own = oriented_surface(static_cast<FACE const*>(contact->support()->entity));
  std::unique_ptr<surface> const other = oriented_surface(face);
  QELvector const along = contact->support()->point_curve->eval_tangent(contact->param());
  double const before = own->eval_prin_curv(own->param(contact->point())).along(along);
  double const beyond = other->eval_prin_curv(other->param(contact->point(), guess)).along(along);
  double const towards_ball = convex ? beyond - before : before - beyond;
  return towards_ball > QELresnor + alike * std::max(std::fabs(beyond), std::fabs(before));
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

bool crosses_tight_round(blend_int const* contact, ENTITY const* onto, surface const& blend, bool convex,
                         blend_seq const* sequence) {
  FACE const* const face = entity_cast<FACE>(onto);
  bool const runs_along = contact->before() == bl_cont_on || contact->after() == bl_cont_on;
  if (!face || !face->geometry() || !sequence || runs_along || !balls_pass_older_rounds_that_are_as_tight())
    return false;
  double const ball = std::fabs(blend_surface_radius(blend));
  double const outward = (face->sense() == FORWARD) == convex ? 1.0 : -1.0;
  double const round = outward * blend_surface_radius(face->geometry()->equation());
  return round > 0.0 && round < ball + QELresabs &&
         std::ranges::none_of(sequence->edges(),
                              [&](blend_edge const* each) { return each->edge && each->edge->coedge(face); });
}

bool at_closed_surface_seam(blend_int const* contact, surface const& sf) {
  for (int const direction : {u_direction, v_direction}) {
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
  return own && other && own->identity() != other->identity();
}

bool rolls_round_a_ring(blend_int const* contact, blend_edge const* edge) {
  return edge && edge->seq->periodic() && is_ATT_BL_CR(contact->support()->blend) && balls_round_a_ring_may_be_capped();
}

}  // namespace qel
