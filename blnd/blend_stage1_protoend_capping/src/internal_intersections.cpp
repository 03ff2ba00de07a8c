/*
 * Finds the curves along which the cap's boundary can run on between two faces, and picks the one
 * to follow from the current position. cap_do_intersection supplies the lines from a known edge,
 * from an earlier result kept on a face, or from a new surface intersection that it then keeps
 * there. cap_choose_capping_curve tries these lines in turn, lists where each crosses the two
 * faces, and takes the first that can be left from the position. The box is shared between the
 * steps: a remembered result may widen it, and it is stored with the lines it covers. The lines
 * handed out still belong to the stored record, and go with it when it is dropped.
 */
#include "blnd/blend_stage1_protoend_capping/internal_intersections.hpp"

#include "blnd/blend_stage1_protoend_capping/cap_intersection_lists.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_records.hpp"
#include "blnd/blend_stage1_protoend_capping/internal_shortcuts.hpp"
#include "blnd/blend_stage1_protoend_capping/src/fan_walks.hpp"
#include "blnd/blend_stage1_protoend_capping/src/known_lines.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/messages/intersect.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

using namespace cap_walks;

namespace {

// How much further from parallel two normals may be in the tolerant attempt, and where a ball stands still.
constexpr double tolerant_tangency_factor = 1000.0;
// How far beyond a terminator a point may lie, in parameter, as a multiple of its tolerance.
constexpr double terminator_slack = 10.0;

// A direction whose range is not finite has no boundary to stand on and is passed over, so one
// finite direction is enough for a hit.
bool on_range_boundary(surface const& shape, QELpar_pos const& uv) {
  for (int const direction : {u_direction, v_direction}) {
    QELinterval const range = shape.range(direction);
    if (!range.finite()) continue;
    if (std::fabs(uv[direction] - range.start_pt()) < QELresmch) return true;
    if (std::fabs(uv[direction] - range.end_pt()) < QELresmch) return true;
  }
  return false;
}

// Three samples decide: the middle of the line must lie on the edge's curve, and both ends of the
// coedge on the line. The equal type matters beyond the match, because axis_of casts both curves
// to the same kind.
bool carries_edge(surf_surf_int const& line, curve const& edge_curve, COEDGE const* coedge) {
  if (!line.cur || line.cur->type() != edge_curve.type()) return false;
  double const tol = 2.0 * QELresabs;
  QELposition const middle = line.cur->eval_position(line.cur->param_range().mid_pt());
  return same_point(edge_curve.eval_position(edge_curve.foot_param(middle)), middle, tol) &&
         line.cur->test_point_tol(coedge->start_pos(), tol) && line.cur->test_point_tol(coedge->end_pos(), tol);
}

// Takes straights and ellipses only: whatever is not straight is cast to an ellipse.
// adopt_edge_curves admits no other geometry.
QELvector axis_of(curve const& path) {
  return CUR_is_straight(path) ? as<straight>(path).direction : as<ellipse>(path).normal;
}

// The new curve is turned to run the way the old one did, so that start, end and the sides
// recorded on the line keep their meaning. The parameters belong to the old curve and are found
// anew from the terminators; the parameter curves, which followed it too, are dropped.
void replace_curve(surf_surf_int& line, std::unique_ptr<curve> replacement) {
  if (dot(axis_of(*replacement), axis_of(*line.cur)) < 0.0) replacement->negate();
  line.cur = std::move(replacement);
  line.pcur1 = nullptr;
  line.pcur2 = nullptr;
  if (line.start_term) line.start_param = line.cur->foot_param(line.start_term->term_pos);
  if (line.end_term) line.end_param = line.cur->foot_param(line.end_term->term_pos);
}

// An edge that the two faces share gives its own curve, so that the cap's edge will continue it exactly.
void adopt_edge_curves(surf_surf_int* lines, FACE const* face, FACE const* other, QELbox const& box) {
  for (LOOP const* loop : loops_of(face)) {
    for (COEDGE const* coedge : coedges_of(loop)) {
      CURVE const* const geometry = coedge->edge()->geometry();
      if (face_across(coedge) != other || is_TEDGE(coedge->edge())) continue;
      if (!is_STRAIGHT(geometry) && !is_ELLIPSE(geometry)) continue;
      std::unique_ptr<curve> whole = geometry->equation().unsubset();
      // A curve that misses the box ends the search in this loop, and the next loop is taken up.
      if (whole->param_range(box).empty()) break;

      std::vector<surf_surf_int*> matches;
      for (surf_surf_int& line : records_of(lines)) {
        if (carries_edge(line, *whole, coedge)) matches.push_back(&line);
      }
      // With two candidates it is open which of them the edge belongs to, so both stay as they
      // were computed.
      if (matches.size() != 1) continue;
      replace_curve(*matches.front(), std::move(whole));
      break;
    }
  }
}

// A surface without parameters keeps no image, an image that exists is left alone, and a missing
// one is taken from the curve itself, where `index` says which of the curve's two surfaces is
// meant.
void suit_pcurve(std::unique_ptr<pcurve>& image, surface const& shape, curve const& path, int index) {
  if (!shape.parametric()) {
    image = nullptr;
  } else if (!image) {
    image = path.pcur(index);
  }
}

// Moves an intersection that is remembered the other way round onto `owner`.
ATTRIB_FACEINT* transpose_onto(cap_step_face const& owner, cap_step_face const& other, ATTRIB_FACEINT* original,
                               ENTITY_LIST& face_ints) {
  ATTRIB_FACEINT* const copy = copy_attrib_faceint(original, owner.stands_for);
  copy->set_face(other.stands_for);
  for (surf_surf_int& line : records_of(copy->edit_intersect())) {
    if (!line.cur) continue;
    line.transpose();
    // The indices are crossed because the curve was made with the two surfaces in the old order:
    // what is now the first surface is still the curve's second.
    suit_pcurve(line.pcur1, *owner.surf, *line.cur, 2);
    suit_pcurve(line.pcur2, *other.surf, *line.cur, 1);
  }
  // The original leaves the list before it is lost, so that the list never holds a dead record and
  // the pair is remembered one way only.
  face_ints.remove(original);
  original->lose();
  return copy;
}

// Null when nothing is remembered or when the remembered result does not cover the box. In the
// second case the box comes back larger, and the caller has to intersect over that larger box.
ATTRIB_FACEINT* remembered(cap_step_face const& owner, cap_step_face const& other, QELbox& box, ENTITY_LIST& list) {
  ATTRIB_FACEINT* attrib = find_faceint(owner.stands_for, other.stands_for);
  check_boxes(attrib, box, list);
  return attrib;
}

// Far out on their extensions, two blends may nearly touch, and have no clear curve in common. The cap then has to lead
// over other faces.
surf_surf_list intersect(surface const& first, surface const& second, QELbox const& box,
                         std::span<help_point const> seeds, bool only_there = false) {
  return lines_once(first, second, box, seeds, only_there, [&] {
    surf_surf_list lines;
    outcome const traced = trap_errors([&] {
      // The seeded search goes first, as it finds branches through known points. The general one
      // runs only if that gave nothing and the caller did not restrict the search to the seeds.
      if (!seeds.empty()) lines = d3_sf_sf_int(first, second, box, QELresfit, seeds);
      if (!lines && !only_there) lines = int_surf_surf(first, second, box);
    });
    // Failure to converge counts as an answer, and whatever lines there are go back, perhaps none.
    // Every other error is handed on.
    if (traced.error_number() != INTERSECT_NO_CONVERGENCE) check_outcome(traced);
    return lines;
  });
}

// A ball that rolls on an edge comes to stand still there as it touches a face of that edge. Within the resolution the
// blend then turns through a notable angle, and only its very corner is tangent to the face.
std::optional<surface_foot> corner_at(surface const& shape, QELposition const& position) {
  if (!SUR_is_rb_blend(shape)) return std::nullopt;
  QELpar_pos corner = shape.find_foot(position).uv;
  for (int const direction : {u_direction, v_direction}) {
    if (shape.natural_period(direction) > 0.0) return std::nullopt;
    QELinterval const range = shape.natural_range(direction);
    corner[direction] = corner[direction] < range.mid_pt() ? range.start_pt() : range.end_pt();
  }
  QELposition const point = shape.eval_position(corner);
  if (!same_point(point, position, 2.0 * QELresabs)) return std::nullopt;
  return surface_foot{corner, point, shape.eval_normal(corner), {}};
}

// The four corners of the natural range. A surface that closes in either direction has none, which
// matches the test in corner_at.
std::vector<QELposition> corners_of(surface const& shape) {
  std::vector<QELposition> corners;
  if (!SUR_is_rb_blend(shape) || shape.natural_period(u_direction) > 0.0 || shape.natural_period(v_direction) > 0.0)
    return corners;
  QELinterval const us = shape.natural_range(u_direction), vs = shape.natural_range(v_direction);
  for (double const u : {us.start_pt(), us.end_pt()}) {
    for (double const v : {vs.start_pt(), vs.end_pt()}) corners.push_back(shape.eval_position({u, v}));
  }
  return corners;
}

// Gives a seed only where the two normals are parallel within the tolerance, that is, where the
// surfaces touch and a curve can end. `first` and `second` come in the caller's order, but the
// seed's parameters are stored in the order of the intersection, so they change places when
// `swapped` is set.
std::optional<help_point> terminator_at(QELposition const& position, bool swapped, surface const& first,
                                        surface const& second) {
  std::optional<surface_foot> const first_corner = corner_at(first, position),
                                    second_corner = corner_at(second, position);
  surface_foot const on_first = first_corner ? *first_corner : first.find_foot(position);
  surface_foot const on_second = second_corner ? *second_corner : second.find_foot(position);
  // A corner gets the wide tolerance even outside the tolerant attempt, because the normal turns
  // so quickly there that the strict one would miss the tangency.
  bool const loose = bl_tol_hot.count() == 1 || first_corner || second_corner;
  double const tol = (loose ? tolerant_tangency_factor : 1.0) * QELresnor;
  if (cross(on_first.normal, on_second.normal).len() >= tol) return std::nullopt;
  return help_point{position, swapped ? on_second.uv : on_first.uv, swapped ? on_first.uv : on_second.uv,
                    help_terminator, on_range_boundary(first, on_first.uv) || on_range_boundary(second, on_second.uv)};
}

// The higher, the better a side is to set out on.
int rank_of(containment contained) { return contained == cont_out ? 1 : contained == cont_in ? 3 : 2; }

// The last of the crossings that stand for the same passage through a point.
face_face_int* twin_of(face_face_int* crossing, face_face_int* first, curve const& path, double tolerance) {
  face_face_int* const next = crossing->next.get();
  if (!next) return path.periodic() && same_point(first->int_point, crossing->int_point, tolerance) ? first : crossing;
  bool const same_passage = same_point(next->int_point, crossing->int_point, tolerance) &&
                            std::fabs(next->param - crossing->param) < 0.5 * path.param_range().length();
  return same_passage ? next : crossing;
}

// The direction that keeps the cap on the proper side, from the way in which the two surfaces cross.
cap_direction expected_direction(int_state const* state, surf_surf_int const& line, bool swapped) {
  int_state_type const kind = state->type();
  if (kind == int_state_on_cap || kind == int_state_on_other || line.int_type != int_normal) return cap_undecided;
  bool const wanted = ((kind != int_state_on_blend) == (state->info()->end == at_start)) != state->info()->convex;
  bool const found = (line.left_surf_rel[0] == surf_outside) == swapped;
  return wanted == found ? cap_forward : cap_backward;
}

// The distance within which the position lies on the curve, if it does.
std::optional<double> reach_to(surf_surf_int const& line, QELposition const& position, double tolerance) {
  QELposition foot;
  double const t = line.cur->point_perp(position, foot);
  double const gap = distance(foot, position);
  if (gap > (tolerance > QELresabs ? 2.0 * tolerance : QELresabs)) return std::nullopt;
  double const reach = gap > QELresabs ? gap + QELresmch : QELresabs;
  if (line.end_term && t > line.end_param + terminator_slack * reach) return std::nullopt;
  if (line.start_term && t < line.start_param - terminator_slack * reach) return std::nullopt;
  return reach;
}

// The search for branches may miss one that is shorter than its cells. But where the boundary of the cap stands on both
// surfaces, one must pass, and from there it is found.
void add_missed_branch(surf_surf_list& lines, surface const& first, surface const& second, int_state const* state,
                       QELbox const& box) {
  QELposition const& position = state->position();
  auto const passes_by = [&](surf_surf_int const& line) {
    return line.cur && reach_to(line, position, std::max(state->get_tolerance(), QELresabs));
  };
  for (surf_surf_int const& line : records_of(lines)) {
    if (passes_by(line)) return;
  }
  surface_foot const on_first = first.find_foot(position), on_second = second.find_foot(position);
  // Both surfaces must really pass through the position and cross there at an angle. At a tangency
  // the seed would not fix a direction for the branch.
  if (!same_point(on_first.point, position) || !same_point(on_second.point, position)) return;
  if (cross(on_first.normal, on_second.normal).is_zero(QELresabs)) return;
  help_point const seed{position, on_first.uv, on_second.uv};
  surf_surf_list found = intersect(first, second, box, {&seed, 1}, /*only_there=*/true);
  // The seeded search may bring up other lines as well. Those that do not pass the position are
  // discarded, so that only the missing branch is added.
  erase_records_if(found, [&](surf_surf_int const& line) { return !passes_by(line); });
  append_records(lines, std::move(found));
}

// Whether a point is at one end or the other of what the box holds of a curve.
struct curve_ends {
  curve_ends(curve const& path, QELbox const& box, QELposition const& point, double tolerance) {
    // A periodic curve has no ends, so both flags stay false. On a curve that is closed but not
    // periodic, both may be true at once.
    QELinterval const range = path.periodic() ? QELinterval() : path.param_range(box);
    if (range.empty()) return;
    at_low = range.bounded_below() && same_point(path.eval_position(range.start_pt()), point, tolerance);
    at_high = range.bounded_above() && same_point(path.eval_position(range.end_pt()), point, tolerance);
  }

  bool at_low = false;
  bool at_high = false;
};

// Three outcomes of cap_start_ffi are told apart. With no crossing at the position, a known
// direction is enough, and `start` stays null. With crossings there but none to leave by, the line
// is refused. With a start, the line must still have length ahead of it.
bool can_set_out(int_state const* state, cap_step_face const& first, cap_step_face const& second,
                 curve_ends const& ends, capping_curve& trial) {
  if (!cap_start_ffi(state, first.crossings, trial.line, trial.tolerance, trial.start, trial.direction,
                     trial.ambiguous)) {
    // At this kind of state the second face may know the direction when the first does not. Only
    // the direction is taken from it; its crossing is dropped, since `start` refers to the first
    // face.
    if (trial.direction == cap_undecided && state->type() == int_state_univex) {
      face_face_int* on_second = nullptr;
      cap_start_ffi(state, second.crossings, trial.line, trial.tolerance, on_second, trial.direction, trial.ambiguous);
    }
    return trial.direction != cap_undecided;
  }
  if (!trial.start) return false;
  double const middle = trial.line->cur->param_range().mid_pt();
  // With range 0 to 10 and the point at the high end, going forward from a crossing at 10 would
  // leave the curve at once, while from one at 0, on a closed curve, it is right.
  if (trial.direction == cap_forward) return trial.start->param <= middle || !ends.at_high;
  return trial.direction == cap_undecided || trial.start->param >= middle || !ends.at_low;
}

}  // namespace

// Keeps a result whose box contains the requested one, and also one that has no box at all.
// Otherwise the box grows by the old one, so that the new intersection still covers what earlier
// users relied on, and `attrib` becomes null to ask for it.
void check_boxes(ATTRIB_FACEINT*& attrib, QELbox& box, ENTITY_LIST& face_ints) {
  ATTRIB_BOX const* const covered = find_box_att(attrib);
  if (!covered || covered->box() >> box) return;
  box |= covered->box();
  face_ints.remove(attrib);
  attrib->lose();
  attrib = nullptr;
}

void fix_up_terminators(surf_surf_int* lines) {
  for (surf_surf_int& line : records_of(lines)) {
    if (!line.cur || !line.cur->periodic() || !line.start_term || !line.end_term) continue;
    // The stretch may run over the seam. With a period of 6.28, start 5 and end 1 become 5 and
    // 7.28. Equal parameters become one full turn and not an empty range.
    if (line.end_param < line.start_param + QELresnor) line.end_param += line.cur->param_period();
    line.cur->limit({line.start_param, line.end_param});
  }
}

// Empty unless one of the surfaces is a rolled blend and the behaviour is switched on; the
// intersection then runs unseeded. The state's own position comes first, and later corners are
// compared with the seeds so far, so that no point is seeded twice.
std::vector<help_point> cap_seed_terminators(int_state const* state, bool swapped, surface const& first,
                                             surface const& second, QELbox const& box) {
  std::vector<help_point> seeds;
  if (!curves_on_rolled_surfaces_start_at_corners() || (!SUR_is_rb_blend(first) && !SUR_is_rb_blend(second)))
    return seeds;
  auto const add = [&](QELposition const& position) {
    if (auto const seed = terminator_at(position, swapped, first, second)) seeds.push_back(*seed);
  };
  add(state->position());
  // The cap may end at such a corner as well as start there.
  for (bool const on_first : {true, false}) {
    for (QELposition const& corner : corners_of(on_first ? first : second)) {
      bool const is_new = std::ranges::none_of(
          seeds, [&](help_point const& seed) { return same_point(seed.position, corner, 2.0 * QELresabs); });
      // A corner is of use only inside the box and where the other surface passes through it;
      // terminator_at still has to find the two tangent.
      if (is_new && box >> corner && (on_first ? second : first).test_point_tol(corner, 2.0 * QELresabs)) add(corner);
    }
  }
  return seeds;
}

// The lines are stored on the first face, or on the second if `swapped` is set, and their sides
// and parameter curves follow that order. The box may be larger on return than it was on entry.
// The caller does not own the result, which may be null if no line was found.
surf_surf_int* cap_do_intersection(int_state* state, bool swapped, cap_step_face const& first,
                                   cap_step_face const& second, QELbox& box) {
  ENTITY_LIST unlisted;
  ENTITY_LIST& face_ints = state->info()->face_ints ? *state->info()->face_ints : unlisted;
  // Deduced lines are returned as they are. They carry their edges in place of a covered box, so
  // the steps below must not touch them.
  if (state->type() == int_state_on_blank) {
    if (ATTRIB_FACEINT* const deduced = cap_deduce_blank_intn(second.stands_for, first.stands_for, state, face_ints))
      return deduced->edit_intersect().get();
  }

  cap_step_face const& owner = swapped ? second : first;
  cap_step_face const& other = swapped ? first : second;
  ATTRIB_FACEINT* attrib = remembered(owner, other, box, face_ints);
  if (!attrib) {
    BODY const* const body = get_owning_body(owner.stands_for);
    // Only a swapped request looks for the pair in the other order. Transposing what is there
    // spares a second intersection and keeps one result for both orders.
    if (ATTRIB_FACEINT* const opposite = swapped ? remembered(other, owner, box, face_ints) : nullptr) {
      attrib = transpose_onto(owner, other, opposite, face_ints);
    } else {
      surf_surf_list lines = intersect(*owner.surf, *other.surf, box,
                                       cap_seed_terminators(state, swapped, *first.surf, *second.surf, box));
      // Comes before fix_up_terminators, because an adopted curve is unlimited and its parameters
      // are found afresh; the shift by a period and the limits would be lost in the other order.
      if (swapped && body == get_owning_body(other.stands_for))
        adopt_edge_curves(lines.get(), first.stands_for, second.stands_for, box);
      fix_up_terminators(lines.get());
      attrib = new ATTRIB_FACEINT(owner.stands_for, other.stands_for, std::move(lines));
    }
    // Only results on the blank are listed for the later requests and the clean-up that go through
    // `face_ints`.
    if (body == state->info()->blank) face_ints.add(attrib);
  }
  set_box_att(attrib, box);
  // Remembered lines are checked as well, since this position may lie on a short branch that no
  // earlier position touched.
  add_missed_branch(attrib->edit_intersect(), *owner.surf, *other.surf, state, box);
  return attrib->edit_intersect().get();
}

// True means that the list has a crossing at the position, not that it can be left there: `start`
// is null if every such crossing leads outside. `direction` is read as well as set, and one that
// comes in decided is kept. `ambiguous` is only ever raised here, so the caller has to clear it.
// The line must have a curve.
bool cap_start_ffi(int_state const* state, ff_header const& crossings, surf_surf_int const* line, double tolerance,
                   face_face_int*& start, cap_direction& direction, bool& ambiguous) {
  start = nullptr;
  face_face_int* const first = crossings.list.get();
  if (!first) return false;
  curve const& path = *line->cur;
  face_face_int const* last = first;
  while (last->next) last = last->next.get();
  // The first crossing then stands for the same passage as the last one. It is skipped here, and
  // twin_of joins it to the last, so that the seam is judged once, with both of its sides.
  bool const repeats_at_seam =
      path.periodic() && last != first && same_point(last->int_point, first->int_point, tolerance);

  bool const at_node = path.closed() && !path.periodic() &&
                       same_point(path.eval_position(path.param_range().start_pt()), state->position(), tolerance);

  bool met = false;
  for (face_face_int* crossing = repeats_at_seam ? first->next.get() : first; crossing;
       crossing = crossing->next.get()) {
    if (!same_point(crossing->int_point, state->position(), tolerance)) continue;
    met = true;
    face_face_int* const twin = twin_of(crossing, first, path, tolerance);
    if (direction == cap_undecided) {
      // The cap goes towards the side that lies deeper in the face. From outside (1) to inside (3)
      // the gain is 2 and the direction is forward. Equal ranks leave it open for the next
      // crossing at this point.
      int const gain = rank_of(twin->after) - rank_of(crossing->before);
      if (gain == 0) ambiguous = true;
      direction = gain > 0 ? cap_forward : gain < 0 ? cap_backward : cap_undecided;
    }
    // A loop through a tangency passes the point at both its ends, and can be left only inwards from each.
    bool const dead_end = at_node && (crossing->param > path.param_range().mid_pt()) == (direction == cap_forward);
    if (direction != cap_undecided && !dead_end &&
        (direction == cap_forward ? twin->after : crossing->before) != cont_out) {
      start = crossing;
      return true;
    }
    // The twin has been judged together with this crossing and would otherwise be taken for a
    // passage of its own.
    if (twin == crossing->next.get()) crossing = twin;
  }
  return met;
}

// On success the crossings of both faces stay filled for the chosen line, and the caller goes on
// with them. For each refused line they are emptied again. If none fits, the result has no line,
// but tells whether a direction was ambiguous.
capping_curve cap_choose_capping_curve(int_state const* state, cap_step_face& first, cap_step_face& second,
                                       surf_surf_int* lines, bool swapped) {
  QELposition const& position = state->position();
  double const tolerance = std::max(state->get_tolerance(), QELresabs);
  capping_curve trial{.tolerance = tolerance};
  for (surf_surf_int& line : records_of(lines)) {
    if (!line.cur || (state->type() == int_state_on_blend && line.int_type != int_normal)) continue;
    std::optional<double> const reach = reach_to(line, position, tolerance);
    if (!reach) continue;
    trial.line = &line;
    trial.tolerance = *reach;
    trial.direction = expected_direction(state, line, swapped);

    curve_ends const ends(*line.cur, state->info()->box, position, *reach);
    if (!line.cur->closed()) {
      // At an end of an open curve there is only one way to go. If the surfaces already demand the
      // other way, the line would end at once and is left out.
      if (trial.direction == cap_undecided) {
        trial.direction = ends.at_high ? cap_backward : ends.at_low ? cap_forward : cap_undecided;
      } else if (trial.direction == cap_forward ? ends.at_high : ends.at_low) {
        continue;
      }
    }
    // The wider reach has to be known on both faces before their crossing lists are made, as these
    // are then searched with it.
    if (*reach > tolerance) {
      cap_update_ef_int_tolerance(first.face, second.stands_for, position, *reach);
      cap_update_ef_int_tolerance(second.face, first.stands_for, position, *reach);
    }
    cap_make_ff_int_list(first.face, second.stands_for, &line, &first.crossings);
    cap_make_ff_int_list(second.face, first.stands_for, &line, &second.crossings);
    if (can_set_out(state, first, second, ends, trial)) return trial;
    cap_empty_ff_header(&first.crossings);
    cap_empty_ff_header(&second.crossings);
  }
  return {.ambiguous = trial.ambiguous, .tolerance = trial.tolerance};
}

}  // namespace qel
