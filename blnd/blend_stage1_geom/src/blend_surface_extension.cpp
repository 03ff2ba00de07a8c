/*
 * Reshapes surfaces before a round is cut to its faces: it widens a spline face so that a ball can
 * rest on it, and lengthens a rolling-ball surface in v past ends that no section closes.
 * Lengthening first decides which ends are active and which sides of underlying blends may widen.
 * Each pass then measures how far each active end still has to go to leave the support boxes,
 * extends the surface, and retires the ends that are done or did not move. The widening of a face
 * is a separate entry that shares no state with this.
 */
#include "blnd/blend_stage1_geom/src/blend_surface_extension.hpp"

#include <numbers>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/ends_in_loops.hpp"
#include "blnd/blend_stage1_geom/spine_repair.hpp"
#include "blnd/blend_stage1_geom/src/offset_help_points.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"

namespace qel {

namespace {

constexpr double reach_into_face = 1.5;  // radii
constexpr double least_speed = 10000.0;  // across a boundary, in QELresnor
constexpr double end_box_widths = 10.0;  // of the section, all round it
constexpr int max_extension_passes = 2;
constexpr double overshoot = 1.1;
constexpr double least_growth = 0.1;   // of the range
constexpr double greatest_turn = 3.0;  // of a spring along its extension

// ---- Pre-extension of a support

struct inward_probe {
  QELpar_pos from;
  QELpar_pos to;
  bool inside;
};

// Takes one probe at each distinct knot of the boundary's pcurve. The step is straight in
// parameter space, square to the pcurve there, and scaled to first order so that it covers `depth`
// on the surface.
std::vector<inward_probe> probe_into_face(FACE const* face, pcurve const& boundary, double depth) {
  surface const& sf = face->geometry()->equation();
  // The face lies to the left of its coedge, which is (-dv, du) in parameter space. A left-handed
  // surface flips that, and so does a reversed face; both together cancel out.
  double const handedness = sf.left_handed_uv() == (face->sense() == FORWARD) ? -1.0 : 1.0;
  std::vector<inward_probe> probes;
  for (double const t : boundary.cur()->spline().distinct_knots()) {
    QELpar_pos uv;
    QELpar_vec along;
    boundary.eval(t, uv, along);
    QELpar_vec const inward = handedness * QELpar_vec(-along.dv, along.du);
    surface_derivs const at = sf.eval_derivs(uv, 1);
    double const speed = (inward.du * at.Su() + inward.dv * at.Sv()).len();
    // Where the surface or the pcurve is degenerate the step would be divided by almost nothing
    // and land far away, so such a knot gives no probe.
    if (speed < least_speed * QELresnor) continue;
    // With a depth of 3 and a speed of 2, the probe goes 1.5 times the inward vector.
    QELpar_pos const target = uv + (depth / speed) * inward;
    probes.push_back({uv, target, sf.param_range() >> target});
  }
  return probes;
}

// Drops the probes that leave the surface only because they have crossed over a neighbour that does not.
void drop_crossed_probes(std::vector<inward_probe>& probes) {
  // Two probes have crossed when their targets lie in the opposite order to their starts. Starts
  // at 0 and 1 with targets at 0.6 and 0.4 give -1 * 0.2, which is negative.
  auto const crosses = [](inward_probe const& sound, inward_probe const& other) {
    return !other.inside && dot(sound.from - other.from, sound.to - other.to) < 0.0;
  };
  // Going backwards keeps the indices still to be visited valid. Erasing the probe before the
  // current one moves `i` down with it, so that it still names the same sound probe.
  for (int i = static_cast<int>(probes.size()) - 1; i >= 0; --i) {
    if (!probes[i].inside) continue;
    while (i + 1 < std::ssize(probes) && crosses(probes[i], probes[i + 1])) probes.erase(probes.begin() + i + 1);
    while (i > 0 && crosses(probes[i], probes[i - 1])) probes.erase(probes.begin() + --i);
  }
}

// ---- How far to extend

// Between two variable blends, a section that is wholly past the plane that ends the edge needs no more.
bool already_past_end_plane(blend_spl_sur const* blend, EDGE const* edge, blend_end end) {
  for (blend_surface_side const side : both_blend_sides) {
    surface const* const support = blend->support(side).get_surface();
    if (!support || !SUR_is_var_blend(*support)) return false;
  }
  COEDGE const* const leaving = coedge_leaving(edge, end);
  // With just three edges at the vertex, the edge before the leaving coedge is the one that closes
  // the end, and the face across it is the wall.
  if (!leaving || edges_around(leaving->start()).size() != 3) return false;
  COEDGE const* const across = leaving->previous()->partner();
  if (!across || !across->face() || !is_PLANE(across->face()->geometry())) return false;
  auto const& wall = as<plane>(across->face()->geometry()->equation());
  v_bl_contacts const section =
      blend->eval_section(blend->v_range().interpolate(end == at_start ? 0.0 : 1.0), 1, end == at_start ? 1 : -1);
  // At the end of the edge the spine runs outwards, at the start it runs inwards, so the same sign
  // of the product means opposite sides of the wall. Both contacts must lie on the outer side.
  bool const outside_is_above = (dot(section.spine.deriv(1), wall.normal) > 0.0) != (end == at_start);
  return (wall.signed_distance(section.left_pt()) > 0.0) == outside_is_above &&
         (wall.signed_distance(section.right_pt()) > 0.0) == outside_is_above;
}

// A face that dwarfs the edge would ask for far too much, so only the start of its lateral edge counts.
QELbox refined_box(QELbox const& box, QELtransf const& upright, EDGE const* edge, blend_end end, FACE const* face,
                   QELposition const& contact) {
  // The diagonal of a cube is the square root of 3 times its side, so the factors speak of sides:
  // a cubic box of side 100 dwarfs an edge shorter than 5.
  constexpr double dwarfs_edge = 20.0 * std::numbers::sqrt3;
  constexpr double dwarfs_blend = 4.0 * std::numbers::sqrt3;
  constexpr double lateral_margin = 1.2;
  VERTEX const* const vertex = end == at_start ? edge->start() : edge->end();
  double const width = distance(contact, vertex->position());
  COEDGE const* const coedge = edge->coedge(face);
  if (!coedge || box.diagonal() <= dwarfs_blend * width) return box;
  // A chord mostly settles it, and is far cheaper than the length.
  double const longest = box.diagonal() / dwarfs_edge;
  if (distance(vertex->position(), edge->mid_pos()) >= longest || edge->length() >= longest) return box;
  // The neighbour in the loop of this face that meets the edge at the vertex. If it is barely
  // longer than the section is wide, cutting the box down to its start would gain nothing.
  EDGE const* const lateral = (coedge->start() == vertex ? coedge->previous() : coedge->next())->edge();
  if (lateral->length() <= lateral_margin * width) return box;
  std::unique_ptr<curve> const path = lateral->oriented_curve();
  double const t = lateral->start() == vertex ? path->length_param(lateral->start_param(), lateral_margin * width)
                                              : path->length_param(lateral->end_param(), -lateral_margin * width);
  // Both points go into the upright frame first, since the box is already there. The intersection
  // can only shrink the box, never add to it.
  return box & QELbox(vertex->position() * upright, path->eval_position(t) * upright);
}

// ---- The sides of supports that are blends

blend_spl_sur* blend_under_spine(blend_spl_sur const* blend, int side) {
  if (!CUR_is_intcurve(blend->spine())) return nullptr;
  surface const* const support = as<intcurve>(blend->spine()).get_int_cur().surf(side);
  return support ? spl_sur_of<blend_spl_sur>(*support) : nullptr;
}

// Where one end of the coedge lies across the blend that is its face.
double u_at_end(COEDGE const* coedge, blend_end end) {
  return foot_beside_coedge(coedge->face()->geometry()->equation(),
                            end == at_end ? coedge->end_pos() : coedge->start_pos(), coedge,
                            end == at_end ? coedge->end_param() : coedge->start_param())
      .uv.u;
}

EDGE* lateral_edge(COEDGE const* coedge, blend_end end) {
  return (end == at_end ? coedge->next() : coedge->previous())->edge();
}

// Calls `decide` for each coedge of the round's edge whose face is one of the blends under the spine.
template <class Decide>
void for_blend_supports(blend_spl_sur const* blend, ATTRIB_CONST_ROUND* round, extension_sides& first,
                        extension_sides& second, Decide decide) {
  // Supports are matched by the identity of their blend surface, not by left and right, because
  // the spine may hold them in either order. A face whose surface is not one of the two is passed
  // over.
  for (blend_side const side : {left_side, right_side}) {
    COEDGE const* const coedge = round->blended_edge() ? side_coedge(round->blended_edge(), side) : nullptr;
    if (!coedge || !coedge->face() || !coedge->face()->geometry()) continue;
    blend_spl_sur const* const support = spl_sur_of<blend_spl_sur>(coedge->face()->geometry()->equation());
    if (support && support == blend_under_spine(blend, 0)) {
      decide(coedge, first);
    } else if (support && support == blend_under_spine(blend, 1)) {
      decide(coedge, second);
    }
  }
}

// A coedge end on a boundary of its support, at u of 0 or 1, forbids widening there if the lateral
// edge is smooth. An end strictly between them forbids both sides. Flags are only ever cleared, so
// the second end cannot undo what the first has forbidden.
void stop_at_smooth_neighbours(blend_spl_sur const* blend, ATTRIB_CONST_ROUND* round, extension_sides& first,
                               extension_sides& second) {
  for_blend_supports(blend, round, first, second, [](COEDGE const* coedge, extension_sides& sides) {
    if (!coedge->geometry()) return;
    for (blend_end const end : {at_start, at_end}) {
      double const u = u_at_end(coedge, end);
      if (std::abs(u) < QELresnor || std::abs(u - 1.0) < QELresnor) {
        if (is_smooth_throughout(lateral_edge(coedge, end))) (u < 0.5 ? sides.low : sides.high) = false;
      } else if (u > 0.0 && u < 1.0) {
        sides = {false, false};
      }
    }
  });
}

// ---- The extension itself

void settle_rejections(EDGE const* edge, round_end& start, round_end& end) {
  // A rejection counts only at an end that is a corner, and then spreads to the other end if that
  // is a corner too. If the start is rejected and both are corners, both come out rejected; if the
  // start is no corner, its rejection is dropped. Without a blend edge the flags stay as they
  // came.
  if (extension_leaves_missed_sections_alone()) {
    start.rejected = end.rejected = false;
  } else if (blend_edge const* const blended = current_blend_edge(edge)) {
    bool const start_corner = blended->corner(blended->sense == REVERSED ? at_end : at_start);
    bool const end_corner = blended->corner(blended->sense == FORWARD ? at_end : at_start);
    bool const either = (start.rejected && start_corner) || (end.rejected && end_corner);
    start.rejected = either && start_corner;
    end.rejected = either && end_corner;
  }
}

QELbox box_round_section(blend_spl_sur const& blend, double v, QELtransf const& upright) {
  v_bl_contacts const section = blend.eval_section(v);
  return enlarge_box(QELbox(section.left_pt() * upright, section.right_pt() * upright),
                     end_box_widths * distance(section.left_pt(), section.right_pt()));
}

// Whether the ball has left one of its faces at that end, but not yet the other.
bool is_half_off(blend_spl_sur const& blend, ATTRIB_CONST_ROUND* round, blend_end end) {
  v_bl_contacts const section = blend.eval_section(blend.v_range().interpolate(end == at_start ? 0.0 : 1.0));
  auto const is_off = [&](blend_surface_side side) {
    // The blend's left contact lies on the right face of a convex round, and on the left face of a
    // concave one. A missing face counts as not left.
    FACE const* const face = round->side_face((side == blend_left) != round->convex() ? left_side : right_side);
    return face && point_in_face(section.contact[side].P, face) == point_outside_face;
  };
  return is_off(blend_left) != is_off(blend_right);
}

// Looks at the spine's two surfaces as a whole, so a crease anywhere on either is enough, even one
// away from the blend.
bool crosses_crease(curve const& spine) {
  if (!CUR_is_intcurve(spine) || !extension_stops_at_creases()) return false;
  auto const creased = [](surface const* sf) { return is_spline(sf) && any_non_G1_disc(as<spline>(*sf)); };
  return creased(as<intcurve>(spine).surf1()) || creased(as<intcurve>(spine).surf2());
}

}  // namespace

void pre_extend_face_surface(COEDGE* coedge, double radius) {
  FACE* const face = coedge->face();
  if (!face || !is_SPLINE(face->geometry()) || !coedge->geometry()) return;
  pcurve const boundary = coedge->geometry()->equation();
  if (boundary.undefined()) return;
  std::vector<inward_probe> probes = probe_into_face(face, boundary, reach_into_face * radius);
  drop_crossed_probes(probes);

  // Only excursions between two probes that stay inside count; at the ends the blend is expected to run off.
  QELpar_box const held = face->geometry()->equation().param_range();
  QELpar_box wanted = held;
  QELpar_box excursion;
  bool started = false;
  // Targets are gathered from the first inside probe on, but join the wanted box only when a later
  // inside probe closes the gap. For in, out, out, in, out, the two middle targets are taken and
  // the last one is not.
  for (inward_probe const& probe : probes) {
    if (probe.inside) wanted |= excursion;
    started |= probe.inside;
    if (started) excursion |= probe.to;
  }
  if (!(held >> wanted)) extend_surface(face->geometry()->equation_for_update(), wanted);
}

// The extent of a box along a direction is the sum of its extents along each axis. From the origin
// along (0.6, -0.8, 0), a box of 0 to 10 on every axis gives -8 to 6, or -4 to 3 with a parameter
// scale of 2.
QELinterval proj_box_to_str(straight const& line, QELbox const& box) {
  if (box.empty()) return QELinterval(0.0);
  double low = 0.0;
  double high = 0.0;
  for (int axis = 0; axis < 3; ++axis) {
    QELinterval const shadow = (box.range(axis) - line.root_point[axis]) * line.direction[axis];
    low += shadow.start_pt();
    high += shadow.end_pt();
  }
  return {low / line.param_scale, high / line.param_scale};
}

// Replaces each spring by its tangent at the end, running inwards at the spring's speed, so that
// parameters on the line are changes of v. The low end of the box's projection is then the way
// out: 6 units behind the contact at a speed of 2 ask for -3.
bool recommend_extension(blend_spl_sur const* blend, blend_end end, extension_choice choice, QELtransf const& upright,
                         QELbox const& first_box, QELbox const& second_box, double& extension,
                         ATTRIB_CONST_ROUND* round) {
  extension = 0.0;
  EDGE const* const edge = round->blended_edge();
  if (edge && already_past_end_plane(blend, edge, end)) return false;
  v_bl_contacts const section =
      blend->eval_section(blend->v_range().interpolate(end == at_start ? 0.0 : 1.0), 2, end == at_start ? 1 : -1);
  bool measured = false;
  for (blend_surface_side const side : both_blend_sides) {
    pt_derivs const& contact = section.contact[side];
    double const speed = contact.deriv(1).len();
    if (speed < QELresabs) continue;
    QELbox box = side == blend_left ? first_box : second_box;
    if (edge)
      box = refined_box(box, upright, edge, end,
                        round->side_face((side == blend_left) != round->convex() ? left_side : right_side), contact.P);

    straight inward(contact.P, end == at_start ? contact.deriv(1) : -contact.deriv(1), speed);
    inward *= upright;
    double const own = proj_box_to_str(inward, box).start_pt();
    // Outwards is negative, so the longer of -3 and -5 is their minimum. A side whose contact
    // stands still has been skipped and has no say.
    extension = !measured ? own : choice == extension_longer ? std::min(extension, own) : std::max(extension, own);
    measured = true;
    // A tangent says little about a spring that bends fast. With a speed of 2 and a second
    // derivative of 0.5, the change is held to 12 either way. The limit acts on what has been
    // gathered so far, so the second side also holds back the first.
    if (double const bend = contact.deriv(2).len(); bend >= QELresabs) {
      extension = std::clamp(extension, -greatest_turn * speed / bend, greatest_turn * speed / bend);
    }
  }
  // If both contacts stand still there is nothing to measure, yet the answer is still yes, with an
  // extension of zero. The caller then falls back on its least growth.
  return !measured || extension <= -QELresnor;
}

// Works out which end of the coedge has the lower u on the support, and lets that end decide the
// low side and the other the high side. A side may widen only where the blend sequence has no
// neighbour and the lateral edge is not smooth. If u hardly changes along the coedge, neither may.
void get_blend_extension_info_post_fourteen(blend_spl_sur const* blend, ATTRIB_CONST_ROUND* round,
                                            extension_sides& first, extension_sides& second) {
  for_blend_supports(blend, round, first, second, [](COEDGE const* coedge, extension_sides& sides) {
    blend_edge const* const blended = current_blend_edge(coedge->edge());
    auto const runs_out = [&](blend_end end) {
      bool const goes_on =
          blended && blended->neighbour((end == at_end) == (coedge->sense() == blended->sense) ? at_end : at_start);
      return !goes_on && !is_smooth_throughout(lateral_edge(coedge, end));
    };
    double const rise = u_at_end(coedge, at_end) - u_at_end(coedge, at_start);
    sides = std::abs(rise) < QELresabs
                ? extension_sides{false, false}
                : extension_sides{runs_out(rise < 0.0 ? at_end : at_start), runs_out(rise > 0.0 ? at_end : at_start)};
  });
}

// A range that misses the surface altogether leaves it as it is.
void trim_v_rb_spl_sur(rb_blend_spl_sur& blend, QELinterval const& range) {
  QELinterval const kept = range & blend.v_range();
  if (!kept.empty()) blend.set_v_range(kept.start_pt(), kept.end_pt());
}

// The surface stops by itself short of a fold, so what it reaches needs no check.
void extend_open_ends(rb_blend_spl_sur& blend, ATTRIB_CONST_ROUND* round, round_end start, round_end end,
                      QELtransf const& upright, QELbox const& first_box, QELbox const& second_box) {
  settle_rejections(round->blended_edge(), start, end);
  start_and_end<round_end> const ends{start, end};
  start_and_end<bool> active;
  start_and_end<QELbox> near;
  auto const v_at = [](QELinterval const& range, blend_end which) {
    return range.interpolate(which == at_start ? 0.0 : 1.0);
  };
  for (blend_end const i : {at_start, at_end}) {
    active[i] = ends[i].rejected || (ends[i].open && !ends[i].section);
    // Taken once, from the surface as it came, so that both passes aim at the same region and a
    // large support cannot draw the end far away.
    if (active[i]) near[i] = box_round_section(blend, v_at(blend.v_range(), i), upright);
  }
  if (!active.start && !active.end) return;

  extension_sides sides[2];
  (earlier_blends_stop_where_sequences_go_on() ? get_blend_extension_info_post_fourteen : stop_at_smooth_neighbours)(
      &blend, round, sides[0], sides[1]);

  for (int pass = 0; pass < max_extension_passes && blend.v_closure() != PERIODIC; ++pass) {
    QELinterval const held = blend.v_range();
    start_and_end<double> growth;
    for (blend_end const i : {at_start, at_end}) {
      double asked = 0.0;
      if (active[i] && recommend_extension(&blend, i, extension_longer, upright, first_box & near[i],
                                           second_box & near[i], asked, round)) {
        // A change of -5 asks for 5.5, but on a range of length 100 at least 10 is added. Zero
        // growth means that the end is left alone.
        growth[i] = std::max(overshoot * std::abs(asked), least_growth * held.length());
      }
    }
    if (growth.start == 0.0 && growth.end == 0.0) break;

    // Counts from the range held before this pass, so a second call in the same pass does not add
    // to the first. The limits must outlive the extension, which may widen the blends under the
    // spine.
    auto const lengthen = [&](start_and_end<double> const& by) {
      widening_limits limits;
      for (int const side : {0, 1}) limits.limit(blend_under_spine(&blend, side), sides[side]);
      extend_spl_sur(blend, {blend.u_range(), {held.start_pt() - by.start, held.end_pt() + by.end}});
    };
    lengthen(growth);
    // What folds there may lie beyond the wall that cuts the blend off.
    start_and_end<double> past_fold;
    for (blend_end const i : {at_start, at_end}) {
      // The end was asked to grow but stopped where it was. Only if the ball has left just one
      // face is it tried again with folds allowed, and the permission is withdrawn straight after.
      bool const stuck = std::abs(v_at(blend.v_range(), i) - v_at(held, i)) < QELresnor;
      if (growth[i] > 0.0 && stuck && is_half_off(blend, round, i)) past_fold[i] = growth[i];
    }
    if (past_fold.start > 0.0 || past_fold.end > 0.0) {
      blend.set_may_fold(true);
      lengthen(past_fold);
      blend.set_may_fold(false);
    }
    // Undoes the growth of this pass at both ends. Neither end has then moved, so the loop below
    // retires them both.
    if (crosses_crease(blend.spine())) trim_v_rb_spl_sur(blend, held);

    for (blend_end const i : {at_start, at_end}) {
      // A rejected end gets one pass only. An open end that moved gets another, since its springs
      // may curve away from the tangents they were measured by.
      if (ends[i].rejected || std::abs(v_at(blend.v_range(), i) - v_at(held, i)) < QELresnor) active[i] = false;
    }
  }
  if (EDGE const* const edge = round->blended_edge()) {
    for (QELposition const& tip : {edge->start_pos(), edge->end_pos()}) blend.end_in_point(tip);
  }
}

}  // namespace qel
