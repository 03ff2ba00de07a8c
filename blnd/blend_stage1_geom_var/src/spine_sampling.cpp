// Points of the path that a blend's ball takes, without finding the whole path.
#include <algorithm>
#include <array>
#include <cmath>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom/intercept_iteration.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/linear.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The first step aims at only this share of the full distance from the supports, because the
// planes at the edge may describe curved supports poorly further out. With a distance of 10, the
// planes are first set 4 away from the feet.
constexpr double first_step = 0.4;
// Shares of the full distance that the next rounds aim at, not shares of a step. With a distance
// of 10 the planes stand 6, 8 and then 10 away from the newest feet, and the last entry serves
// every later round.
constexpr double damping[] = {0.6, 0.8, 1.0};
// Rounds after which find_centre returns its latest estimate, whether or not the steps have died
// out.
constexpr int max_rounds = 10;
// Equals the number of entries in damping. Before this round the iteration may not stop, as the
// full distance has not yet been aimed at and settled.
constexpr int cautious_rounds = 3;
constexpr double nearly_parallel = 0.999;
constexpr double misfit = 100.0;  // in resolutions

struct section_ellipse {
  double major;
  double minor;
  double turn;  // Of the major axis away from the reference face.
  int reference;
};

// The signed distances of the section's centre from the supports, which are the left and the right one.
struct ball_offsets {
  // Measured along normals that point out of the faces, so a ball of radius 3 has 3 at a concave
  // edge and -3, inside the material, at a convex one.
  double side[2] = {0.0, 0.0};
  // Where one of these is given, the two distances follow from it and the supports' normals.
  double width = 0.0;
  // Empty for round sections. When given, follow_ellipse recomputes both distances each time the
  // feet move.
  std::optional<section_ellipse> ellipse;
};

struct support_foot {
  QELposition point;
  QELunit_vector normal;  // Out of the face.
  QELpar_pos uv;
};

// One step towards the point at both distances, along the section through the estimate.
QELposition int_3_planes(support_foot const (&feet)[2], double const (&offsets)[2], double fraction,
                         QELposition const& estimate) {
  // The third plane passes through the estimate and is normal to the cross product of the two
  // support normals, which fixes the position along the spine that two planes leave open. If the
  // planes have no common point, the estimate comes back unchanged, so callers see a step of zero
  // instead of a failure.
  QELposition result;
  bool const found = intersect_3_planes(feet[0].point + fraction * offsets[0] * feet[0].normal, feet[0].normal,
                                        feet[1].point + fraction * offsets[1] * feet[1].normal, feet[1].normal,
                                        estimate, feet[0].normal * feet[1].normal, result, QELresabs);
  return found ? result : estimate;
}

// ---- Seams

bool near_ends(QELinterval const& range, double value, double tolerance) {
  return std::fabs(value - range.start_pt()) < tolerance || std::fabs(value - range.end_pt()) < tolerance;
}

bool on_seam(surface const& shape, int direction, double value, bool periodic_only) {
  // A surface that neither closes nor repeats in this direction has no seam, even if the value
  // lies at an end of its range. With periodic_only, a surface that closes without being periodic
  // is turned down too.
  if (!shape.periodic(direction) && (periodic_only || !shape.closed(direction))) return false;
  QELinterval const range = shape.range(direction);
  // A foot may come with a parameter some whole turns away from the base range, and would then not
  // compare equal to either end of it.
  if (seams_are_found_on_any_turn() && shape.periodic(direction)) value = reduce_to_range(range, range.length(), value);
  return near_ends(range, value, QELresnor);
}

bool bl_on_surface_seam(surface const& shape, QELpar_pos const& uv, bool periodic_only = false) {
  return on_seam(shape, u_direction, uv.u, periodic_only) || on_seam(shape, v_direction, uv.v, periodic_only);
}

// A curve that lies on one support and leads from the sample into that face.
struct guide {
  std::unique_ptr<curve> path;
  QELinterval range;
  // Parameter of the path at the sample. It is one end of the range, so the search runs from there
  // in one direction only.
  double start = 0.0;
  // Tells which support bears the path; the ball's contact with the other support is what has to
  // be solved for.
  bool on_left = false;
};

// The seam of one side's surface, if the foot lies on exactly one.
std::optional<guide> bl_on_support_seam(EDGE const* edge, double t, blend_side side, QELpar_pos const& uv) {
  COEDGE const* const coedge = side_coedge(edge, side);
  surface const& shape = coedge->face()->geometry()->equation();
  bool const seam_of_u = on_seam(shape, u_direction, uv.u, false);
  // Equal answers mean either no seam or a corner of two seams. Neither gives a single line to
  // follow.
  if (seam_of_u == on_seam(shape, v_direction, uv.v, false)) return std::nullopt;
  // The seam holds one parameter constant, so the guide runs in the other one: on a seam of u, v
  // varies.
  int const running = seam_of_u ? v_direction : u_direction;

  // A reversed coedge is parametrised by the negated edge parameter, so edge parameter 2 is -2 on
  // it.
  QELunit_vector const direction = coedge_param_dir(coedge, coedge->sense() == REVERSED ? -t : t);
  QELpar_vec const along = shape.param_dir(direction, uv);
  bool const mirrored = shape.left_handed_uv() != (coedge->face()->sense() == REVERSED);
  // A face lies to the left of its coedge, so the coedge's direction, turned a quarter to the left
  // in parameter space, points into the face. A left-handed parametrisation and a reversed face
  // each swap left and right, and together they cancel, hence the inequality above.
  QELpar_vec const inward = (mirrored ? -1.0 : 1.0) * QELpar_vec(-along.dv, along.du);
  bool const increasing = inward[running] > QELresnor;

  QELpar_box face_box;
  if (!sg_get_face_par_box(coedge->face(), face_box)) return std::nullopt;
  QELinterval const extent = face_box.range(running);
  double const from = uv[running];
  // The range is cut off at the foot on the next lines, which makes sense only if the foot lies
  // within the face's extent.
  if (!extent.contains(from, QELresnor)) return std::nullopt;

  guide seam{shape.param_line(running, uv[1 - running]),
             increasing ? QELinterval(from, extent.end_pt()) : QELinterval(extent.start_pt(), from), 0.0,
             side == left_side};
  if (!seam.path) return std::nullopt;
  // The guide has to lead away from the foot with increasing parameter. If the extent is 0 to 10,
  // the foot is at 4 and the face lies towards 0, the range 0 to 4 becomes -4 to 0, and the start
  // is -4, which is again the foot.
  if (!increasing) {
    seam.path->negate();
    seam.range.negate();
  }
  seam.start = seam.range.start_pt();
  return seam;
}

// Returns the edge's entry in the graph only if it is the first or the last of a closed sequence,
// the two edges that meet where the chain closes. Null stands for everything else: no graph, an
// unknown edge, an open sequence or an edge in the middle.
blend_edge const* end_of_closed_sequence(EDGE const* edge) {
  blend_graph const* const graph = current_blend_graph();
  blend_edge const* const found = graph ? graph->find_edge(edge) : nullptr;
  if (!found || !found->seq->closed()) return nullptr;
  // Without a recorded last edge, the one before the first is taken, which in a closed sequence is
  // the last.
  blend_edge const* const last = found->seq->last ? found->seq->last : found->seq->first->prev;
  return found == found->seq->first || found == last ? found : nullptr;
}

// The edge that runs into one support where the chain closes, if it is the only one there without a blend:
//
//       .--- blended chain ---.
//      (                       )
//       '--------- o ---------'
//                  |
//                  | this one
//
std::optional<guide> edge_at_closure(EDGE const* edge, double t) {
  blend_edge const* const found = spines_are_led_where_sequences_close() ? end_of_closed_sequence(edge) : nullptr;
  if (!found) return std::nullopt;
  COEDGE* start = found->left_coedge(/*right=*/false);
  // The closure lies at the start of the first edge's left coedge but at the end of the last
  // edge's. The partner runs the other way, so in both cases the coedge now starts at the closure.
  if (found != found->seq->first) start = start->partner();
  double const on_coedge = start->sense() == REVERSED ? -t : t;
  bool const at_start = std::fabs(on_coedge - start->start_param()) < QELresnor;
  // On an edge with a single vertex both ends of the parameter range are the closure, so a sample
  // at either end counts.
  bool const at_closed_end = start->start() == start->end() && std::fabs(on_coedge - start->end_param()) < QELresnor;
  if (!at_start && !at_closed_end) return std::nullopt;

  EDGE* single = nullptr;
  bool leaves = false;
  // Blended edges around the vertex are passed over. A second edge without a blend makes the
  // choice ambiguous, and the search gives up.
  for (COEDGE const* spoke : fan_from(start).coedges) {
    if (found->seq->graph->find_edge(spoke->edge())) continue;
    if (single) return std::nullopt;
    single = spoke->edge();
    leaves = spoke->sense() == FORWARD;
  }
  if (!single || !single->geometry()) return std::nullopt;

  FACE const* const left_face = side_coedge(edge, left_side)->face();
  guide closing{single->oriented_curve(), single->param_range()};
  // A forward spoke means that the edge itself begins at the closure; otherwise it ends there, and
  // the search has to start from the far end of its range.
  closing.start = leaves ? closing.range.start_pt() : closing.range.end_pt();
  for (blend_side const side : {left_side, right_side}) {
    COEDGE const* const beside = side_coedge(single, side);
    // Either coedge of the edge may be the one on the left support. If neither is, the path is
    // taken to lie on the right one.
    closing.on_left |= beside && beside->face() == left_face;
  }
  return closing;
}

struct seam_point {
  QELposition point;
  QELunit_vector direction;  // Of the spine.
};

// The centre of the ball that touches one support on its guide.
std::optional<seam_point> bl_seam_offset_pt(EDGE const* edge, double t, support_foot const (&feet)[2],
                                            ball_offsets const& offsets) {
  // The two seams are looked up separately because a seam on each side would give two competing
  // guides; in that case the caller falls back on the ordinary iteration. The closing edge is
  // tried only when neither side has a seam.
  std::optional<guide> seams[] = {bl_on_support_seam(edge, t, left_side, feet[0].uv),
                                  bl_on_support_seam(edge, t, right_side, feet[1].uv)};
  if (seams[0] && seams[1]) return std::nullopt;
  std::optional<guide> along = std::move(seams[seams[0] ? 0 : 1]);
  if (!along) along = edge_at_closure(edge, t);
  if (!along) return std::nullopt;

  // From here on, "own" is the support with the guide and 1 - own the other one, used to pick both
  // the feet and the distances.
  int const own = along->on_left ? 0 : 1;
  std::unique_ptr<surface> const first = outward_surface(side_coedge(edge, side_from_flag(along->on_left))->face());
  std::unique_ptr<surface> const second = outward_surface(side_coedge(edge, side_from_flag(!along->on_left))->face());
  double param = along->start;
  bl_sided_par_pos first_uv;
  bl_sided_par_pos second_uv;
  // Looks along the guide for the contact at which the ball also touches the second surface, with
  // the sample's foot on that surface as first guess. The width goes in without its sign, and -1
  // stands for no width given.
  iter_code const code =
      find_intercept(*along->path, NULL_REF, along->range, along->start, *first, *second,
                     second->param(feet[1 - own].point), offsets.side[own], offsets.side[1 - own], param, first_uv,
                     second_uv, false, offsets.width != 0.0 ? std::fabs(offsets.width) : -1.0);
  if (code != iter_success) return std::nullopt;

  QELunit_vector const own_normal = first->eval_normal(first_uv);
  QELunit_vector const other_normal = second->eval_normal(second_uv);
  QELunit_vector direction = normalise(own_normal * other_normal);
  // Exchanging the two supports reverses the cross product, and so does going from a convex to a
  // concave edge. This test undoes the first and applies the second: a convex edge gets left
  // normal times right normal whichever side bears the guide, a concave edge the opposite.
  if (bl_edge_mid_cvx(edge) != along->on_left) direction = -direction;
  return seam_point{second->eval_position(second_uv) + offsets.side[1 - own] * other_normal, direction};
}

// ---- The sampler

class spine_sampler {
 public:
  // Reads the blend's size once; sample() may then be called for any number of parameters. Each
  // call drops feet from the edge point to both supports, works out the distances, and finds the
  // centre along a seam or closing edge if there is one, otherwise by iteration. The sign puts the
  // centre inside the material at convex edges.
  spine_sampler(ATTRIB_FFBLEND& blend, EDGE const* edge, FACE const* left, FACE const* right)
      : edge_(edge), faces_{left, right}, sign_(blend.convex() ? -1.0 : 1.0) {
    if (auto const* const round = entity_cast<ATTRIB_CONST_ROUND>(&blend)) {
      constant_.side[0] = constant_.side[1] = sign_ * round->radius();
    } else if (auto const* const variable = entity_cast<ATTRIB_VAR_BLEND>(&blend)) {
      read_laws(*variable);
    }
  }

  // The spine's direction is known only where the sample lies on a seam, or where a ring of blends closes.
  std::optional<QELposition> sample(double t, QELunit_vector& direction) const {
    ball_offsets offsets = offsets_at(t);
    QELposition const on_edge = edge_param_pos(edge_, t);
    support_foot feet[2];
    for (int const side : {0, 1}) {
      COEDGE const* const coedge = side_coedge(edge_, side_at(side));
      std::optional<QELpar_pos> guess;
      // The edge's own parameters are a good guess only on a face that the edge really borders. A
      // support further away gets none.
      if (coedge && coedge->face() == faces_[side]) {
        guess = coedge_param_uv(coedge, coedge->sense() == REVERSED ? -t : t);
      }
      feet[side] = foot_on(side, on_edge, guess);
      // An apex is accepted at the ends of the edge, where an edge may well run into one, but a
      // sample in between is dropped.
      if (at_apex(side, feet[side].uv) && !near_ends(edge_->param_range(), t, QELresnor)) return std::nullopt;
    }

    follow_ellipse(feet, offsets);
    if (offsets.width != 0.0) offsets.side[0] = offsets.side[1] = offsets.width / std::sqrt(2.0);
    if (takes_seam_path(feet)) {
      if (std::optional<seam_point> const found = bl_seam_offset_pt(edge_, t, feet, offsets)) {
        direction = found->direction;
        return checked(found->point, offsets);
      }
    }
    // Passes the offsets by reference: for an elliptical section they change with the feet, and
    // the check below has to compare against the final ones.
    QELposition const centre = find_centre(on_edge, feet, offsets);
    return checked(centre, offsets);
  }

 private:
  void read_laws(ATTRIB_VAR_BLEND const& variable) {
    base_range_ = variable.base_v_range();
    laws_[0] = variable.make_radius_object();
    if (variable.two_radii()) laws_[1] = variable.make_radius_object(blend_right);
    // Only a law that varies along the edge, or an elliptical one, is kept. Any other is dropped
    // below, and an empty first law makes offsets_at answer with the constant offsets.
    if (!laws_[0] || laws_[0]->has_radius_function() || laws_[0]->type() == VAR_RAD_ELLIPTICAL) return;
    if (laws_[0]->type() == VAR_RAD_FIXED_WIDTH) {
      constant_.width = sign_ * static_cast<var_rad_fixed_width const&>(*laws_[0]).width();
    }
    laws_[0].reset();
  }

  ball_offsets offsets_at(double t) const {
    if (!laws_[0]) return constant_;
    QELinterval const range = edge_->param_range();
    // The laws are defined over the blend's own range, so the edge parameter is carried over in
    // proportion: with an edge range of 0 to 2 and a base range of 5 to 9, parameter 0.5 becomes
    // 6.
    double const v = base_range_.interpolate((t - range.start_pt()) / range.length());
    double const left = laws_[0]->radius(v);
    // Without a second law, the left radius serves both sides.
    ball_offsets offsets{{sign_ * left, sign_ * (laws_[1] ? laws_[1]->radius(v) : left)}, 0.0, std::nullopt};
    if (laws_[0]->type() == VAR_RAD_ELLIPTICAL && spines_allow_for_elliptical_sections()) {
      auto const& law = static_cast<var_rad_rot_ellipse const&>(*laws_[0]);
      offsets.ellipse = {law.eval_axis(v, var_rad_rot_ellipse::major_axis).r,
                         law.eval_axis(v, var_rad_rot_ellipse::minor_axis).r,
                         law.eval_axis(v, var_rad_rot_ellipse::turn).r, law.left_is_reference() ? 0 : 1};
    }
    return offsets;
  }

  // The foot is sought on the face's whole surface, so it can lie outside the face itself. A given
  // guess steers the search to the nearby solution, which keeps the feet from jumping between
  // rounds. The normal is turned round for reversed faces, as the signed distances count on
  // outward normals.
  support_foot foot_on(int side, QELposition const& point, std::optional<QELpar_pos> const& guess) const {
    surface_foot const found = faces_[side]->geometry()->equation().find_foot(
        point, guess ? opt_ref<QELpar_pos const>(*guess) : NULL_REF, {.beyond_edges = true});
    return {found.point, faces_[side]->sense() == REVERSED ? -found.normal : found.normal, found.uv};
  }

  // An edge may have been merged across an apex, which has no normal of its own.
  bool at_apex(int side, QELpar_pos const& uv) const {
    surface const& shape = faces_[side]->geometry()->equation();
    return shape.singular_u(uv.u) || shape.singular_v(uv.v);
  }

  bool takes_seam_path(support_foot const (&feet)[2]) const {
    blend_graph const* const graph = current_blend_graph();
    if (spines_are_led_where_sequences_close() && graph && graph->find_edge(edge_)) {
      // For an edge in the graph this answer is final: away from the closure, its feet are not
      // tested for seams.
      return end_of_closed_sequence(edge_) != nullptr;
    }
    if (!spines_are_led_along_seams()) return false;
    for (int const side : {0, 1}) {
      COEDGE const* const coedge = side_coedge(edge_, side_at(side));
      if (coedge && coedge->face() == faces_[side] &&
          bl_on_surface_seam(faces_[side]->geometry()->equation(), feet[side].uv)) {
        return true;
      }
    }
    return false;
  }

  // An ellipse's centre is as far from a support as from the ellipse's tangent there.
  void follow_ellipse(support_foot const (&feet)[2], ball_offsets& offsets) const {
    if (!offsets.ellipse) return;
    auto const& [major, minor, turn, reference] = *offsets.ellipse;
    // Rounding can push the product of two unit normals slightly past 1, where acos has no value.
    double const between = std::acos(std::clamp(dot(feet[0].normal, feet[1].normal), -1.0, 1.0));
    for (int const side : {0, 1}) {
      double const angle = side == reference ? turn : turn + between;
      // The distance from an ellipse's centre to a tangent at this angle to its major axis. With
      // axes 5 and 3, no turn and normals at right angles, the reference side gets 3 and the other
      // 5; equal axes give the plain radius on both sides.
      offsets.side[side] = sign_ * std::hypot(major * std::sin(angle), minor * std::cos(angle));
    }
  }

  // For a given width, the distance at which the contacts are that far apart.
  static void follow_width(support_foot const (&feet)[2], ball_offsets& offsets) {
    if (offsets.width == 0.0) return;
    double const cosine = std::clamp(dot(feet[0].normal, feet[1].normal), -1.0, 1.0);
    // Contacts lie at the distance r from the centre along either normal, so they are r times the
    // length of the normals' difference apart. A width of 10 gives 7.07 at right angles and 5 for
    // opposite normals. Equal normals would divide by zero, so find_centre deals with parallel
    // ones at the edge first.
    offsets.side[0] = offsets.side[1] = offsets.width / std::sqrt(2.0 * (1.0 - cosine));
  }

  // Alternates between dropping feet from the current centre and intersecting the planes offset
  // from those feet, until the centre stops moving. The offsets are updated along the way for
  // widths and ellipses.
  QELposition find_centre(QELposition const& on_edge, support_foot const (&at_edge)[2], ball_offsets& offsets) const {
    double const cosine = std::clamp(dot(at_edge[0].normal, at_edge[1].normal), -1.0, 1.0);
    if (normals_parallel(at_edge, offsets, cosine)) {
      // Parallel planes have no line in common to aim at. Where the faces continue each other
      // smoothly, the centre goes straight up the normal by the mean distance, 3 for distances of
      // 2 and 4; where the normals are opposed, it stays on the edge.
      double const height = cosine > 0.0 ? 0.5 * (offsets.side[0] + offsets.side[1]) : 0.0;
      return on_edge + height * at_edge[0].normal;
    }
    follow_width(at_edge, offsets);
    QELposition centre = int_3_planes(at_edge, offsets.side, first_step, on_edge);

    support_foot feet[2] = {at_edge[0], at_edge[1]};
    for (int round = 0; round < max_rounds; ++round) {
      for (int const side : {0, 1}) feet[side] = foot_on(side, centre, feet[side].uv);
      follow_width(feet, offsets);
      follow_ellipse(feet, offsets);
      if (round < cautious_rounds && spines_lie_on_one_nappe_of_a_cone() && beyond_a_cone(centre, feet)) {
        // Drops the iteration's result for a single full step from the planes at the edge, as feet
        // on the wrong nappe would only draw the centre further off.
        return int_3_planes(at_edge, offsets.side, 1.0, on_edge);
      }
      QELposition const better =
          int_3_planes(feet, offsets.side, damping[std::min(round, cautious_rounds - 1)], centre);
      QELvector const step = better - centre;
      centre = better;
      // Steps in the early rounds belong to reduced distances, so even a vanishing one does not
      // mean that the centre is right.
      if (round >= cautious_rounds && step.is_zero()) break;
    }
    return centre;
  }

  // The older test compares the sine of the angle with a fixed tolerance and also accepts opposed
  // normals. The newer one wants the normals to point the same way and divides the resolution by
  // the ball's size, so a ball a thousand times larger needs normals a thousand times closer to
  // parallel.
  static bool normals_parallel(support_foot const (&feet)[2], ball_offsets const& offsets, double cosine) {
    if (!parallel_supports_are_told_by_the_balls_size()) return std::sqrt(1.0 - cosine * cosine) < QELresnor;
    if (cosine <= nearly_parallel) return false;
    double const size = std::fabs(std::min(offsets.side[0], offsets.side[1]));
    double const tolerance = size > QELresabs ? QELresabs / size : QELresabs;
    // The cross product keeps its precision at tiny angles, where a sine worked out from a cosine
    // near 1 loses most of its digits.
    return (feet[0].normal * feet[1].normal).len_sq() < tolerance * tolerance;
  }

  // Beyond its apex a cone has another nappe, which the ball must not find.
  bool beyond_a_cone(QELposition const& centre, support_foot const (&feet)[2]) const {
    return std::ranges::any_of(std::array{0, 1}, [&](int side) {
      return faces_[side]->geometry()->equation().type() == cone_type &&
             point_in_face(centre, faces_[side], NULL_REF, feet[side].uv) == point_outside_face;
    });
  }

  // Nothing when the ball there touches neither face.
  std::optional<QELposition> checked(QELposition const& centre, ball_offsets const& radii) const {
    // With a given width the signed distances are not what was asked for, so those centres pass
    // unchecked.
    if (!samples_off_both_faces_are_left_out() || radii.width != 0.0) return centre;
    for (int const side : {0, 1}) {
      double const distance = (find_cls_ptto_face(centre, faces_[side]) - centre).len();
      // One matching face is enough, since the ball may run off the edge of the other. The
      // distance is measured to the face, not to its surface, and without sign, hence the absolute
      // value of the offset.
      if (std::fabs(distance - std::fabs(radii.side[side])) <= misfit * QELresabs) return centre;
    }
    return std::nullopt;
  }

  EDGE const* edge_;
  FACE const* faces_[2];
  double sign_;
  ball_offsets constant_;
  // The second law is set only for blends with two radii; an empty first law means that constant_
  // applies.
  std::unique_ptr<var_radius> laws_[2];
  QELinterval base_range_;
};

}  // namespace

// Returns the centres in the order of their parameters, or nothing if the blend is not a constant
// or variable round between two faces. Samples without a centre are left out, so there may be
// fewer points than asked for, and a point's index need not match that of its parameter.
std::vector<QELposition> ATTRIB_FFBLEND::sample_spine(int n_samples, std::span<double const> params,
                                                      opt_ref<QELunit_vector> start_dir,
                                                      opt_ref<QELunit_vector> end_dir) {
  EDGE const* const edge = blended_edge();
  std::vector<ENTITY*> const between = supports();
  if (n_samples < 2 || !edge || between.size() != 2 || !is_FACE(between[0]) || !is_FACE(between[1])) return {};
  if (!is_ATTRIB_CONST_ROUND(this) && !is_a<ATTRIB_VAR_BLEND>(this)) return {};
  QEL_TRACE(nblend_module_header, 20, "\n\tGetting offset points, n_samples = %d", n_samples);

  spine_sampler const sampler(*this, edge, static_cast<FACE const*>(between[0]), static_cast<FACE const*>(between[1]));
  std::vector<QELposition> points;
  for (int i = 0; i < n_samples; ++i) {
    // Without given parameters the samples are spread evenly and include both ends: five of them
    // fall at 0, 0.25, 0.5, 0.75 and 1 of the range. Division by n_samples - 1 is why fewer than
    // two are refused. Given parameters must number at least n_samples.
    double const t = params.empty() ? edge->param_range().interpolate(i / (n_samples - 1.0)) : params[i];
    QELunit_vector direction;
    if (std::optional<QELposition> const point = sampler.sample(t, direction)) points.push_back(*point);
    // Written even if the first sample gave no point. Unless the sample was solved along a seam or
    // closing edge, the direction is still as default-constructed.
    if (i == 0 && start_dir) *start_dir = direction;
    if (i == n_samples - 1 && end_dir) *end_dir = direction;
  }
  return points;
}

}  // namespace qel
