/*
 * Turns the curves in which two offset supports meet into the spine of one round. A branch is
 * chosen by its distance from the root of the section plane, its seam is turned away if it is an
 * ellipse, and it is limited to the region and its terminators, made to run with the round and
 * finally cut to the end sections. The order matters, because turning the seam renumbers the
 * parameters and reversing the spine changes which way they rise. The branch records are altered
 * in place along the way.
 */
#include "blnd/blend_stage1_geom/src/spine_from_offsets.hpp"

#include "blnd/blend_stage1_geom/src/blend_region.hpp"
#include "blnd/blend_stage1_geom/src/interpolated_projection.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

std::optional<QELposition> nearest_crossing(surf_surf_int const& branch, plane const& section, QELbox const& box) {
  if (!branch.cur) return std::nullopt;
  // The bounds are used only if both ends are terminators; with one or none the curve is
  // intersected without them, and the box alone holds the search in.
  curve_bounds const bounds =
      branch.start_term && branch.end_term ? curve_bounds(branch.param_range()) : curve_bounds();
  curve_surf_list const hits = int_cur_sur(*branch.cur, section, bounds, box);
  std::optional<QELposition> nearest;
  for (curve_surf_int const& hit : records_of(hits)) {
    double const found = distance(hit.int_point, section.root_point);
    if (nearest && found >= distance(*nearest, section.root_point)) continue;
    QEL_TRACE(blending_module_header, 40, nearest ? "\n\tcs_dist %g" : "\n\tfirst cs_dist %g", found);
    nearest = hit.int_point;
  }
  return nearest;
}

namespace {

bool limit_unless_whole(curve& path, QELinterval const& range) {
  QELinterval const whole = path.param_range();
  // A range that covers the whole curve leaves it unlimited, so a circle asked for a full turn
  // stays whole. A curve without finite range is always limited.
  if (whole.finite() && range.length() >= whole.length() - QELresnor) return false;
  path.limit(range);
  return true;
}

// Two arcs of a ring may overlap at both ends. The piece that is wanted is the one beside the root.
QELinterval overlap_at_root(QELinterval const& arc, QELinterval const& branch, curve const& path,
                            QELposition const& root) {
  double const turn = path.natural_period();
  if (turn > 0.0 && arc.length() < turn - QELresnor && branch.length() < turn - QELresnor) {
    // With a period of 6.28, a branch of 0 to 5 and an arc of 4 to 7 overlap in 4 to 5 and in 0 to
    // 0.72. For a root at 0.3 the arc is moved back one turn to -2.28 to 0.72, and 0 to 0.72 is
    // returned. If the root is not within both, interval_overlap decides.
    double const t = reduce_to_range(branch, turn, path.foot_param(root));
    QELinterval const shifted = arc + (t - reduce_to_range(arc, turn, t));
    if (branch.contains(t, -QELresnor) && shifted.contains(t, -QELresnor)) return shifted & branch;
  }
  return interval_overlap(arc, branch, path);
}

ellipse const* ellipse_of(EDGE const* edge) {
  return edge && is_ELLIPSE(edge->geometry()) ? as<ellipse>(&edge->geometry()->equation()) : nullptr;
}

// The nearest to the root; of two as near, the one further into the face of the edge's first coedge.
surf_surf_int* choose_branch(surf_surf_list const& branches, EDGE const* edge, plane const& section,
                             QELbox const& box) {
  // A single branch is taken without a test, even if it misses the section plane within the box.
  if (!branches->next) return branches.get();
  ellipse const* rim = ellipse_of(edge);
  QELvector const inwards = edge ? cross(coedge_mid_norm(edge->coedge()), coedge_mid_dir(edge->coedge())) : QELvector();

  surf_surf_int* chosen = nullptr;
  QELvector best;
  for (surf_surf_int& branch : records_of(branches)) {
    // Where the edge is an ellipse, an elliptic branch whose plane is not parallel to the edge's
    // is passed over, however near it is.
    if (rim && is_ellipse(branch.cur.get()) && !biparallel(as<ellipse>(*branch.cur).normal, rim->normal)) continue;
    std::optional<QELposition> const crossing = nearest_crossing(branch, section, box);
    if (!crossing) continue;
    QELvector const reach = *crossing - section.root_point;
    bool const tie = std::abs(reach.len() - best.len()) <= QELresabs;
    // Suppose two crossings lie at (2,0,0) and (-2,0,0) from the root and the face extends towards
    // +x. Either order of the records gives the first one, since the dot product is positive only
    // when it replaces the other. Without an edge the inward vector is zero and the earlier branch
    // stays.
    if (chosen && !(tie ? dot(reach - best, inwards) > 0.0 : reach.len() < best.len())) continue;
    QEL_TRACE(blending_module_header, 40, chosen ? "\nbest_dist %g" : "\nfirst best_dist %g", reach.len());
    chosen = &branch;
    best = reach;
  }
  return chosen;
}

// The terminators and the limits count in the curve's own parameter, so they have to move together
// when its origin does.
void shift_parameters(surf_surf_int& branch, double shift) {
  branch.start_param += shift;
  branch.end_param += shift;
  if (branch.cur->subsetted()) branch.cur->limit(branch.cur->param_range() + shift);
}

bool runs_backwards(curve const& spine, EDGE const* edge, plane const& section) {
  if (ellipse const* rim = ellipse_of(edge); rim && is_ellipse(&spine)) {
    // Opposite normals mean opposite directions, unless the edge itself runs against its ellipse:
    // then the two reversals cancel.
    return (dot(as<ellipse>(spine).normal, rim->normal) < 0.0) != (edge->sense() == REVERSED);
  }
  QELposition foot;
  QELunit_vector tangent;
  spine.point_perp(section.root_point, foot, tangent);
  QEL_TRACE_ITEMS(blending_module_header, 40, "\nspine_test_pt ", foot, "\nspine_test_dir ", tangent);
  return dot(tangent, section.normal) < 0.0;
}

void cut_to_sections(point_cur& spine, segend const* start, segend const* end) {
  curve& path = *spine.cur();
  double const from = path.param(pos_from_segend(start));
  double to = path.param(pos_from_segend(end));
  QEL_TRACE(blending_module_header, 40, "\ninterval reduction: start_p %g end_p %g", from, to);
  // The end has to come after the start. On a circle with period 6.28, sections at 5 and 1 become
  // 5 and 7.28.
  if (path.periodic() && to < from) to += path.param_period() * std::ceil((from - to) / path.param_period());
  // Sections that meet in one point, or an end before the start on a curve that is not periodic,
  // leave the spine uncut.
  if (same_point(path.eval_position(from), path.eval_position(to)) || to < from) return;
  QEL_TRACE_ITEMS(blending_module_header, 30, "\ninterval given by segends ", QELinterval(from, to));
  if (limit_unless_whole(path, {from, to})) spine.set_range({from, to});
}

// Where a ball has come on to a face, and leaves it again for another one at an unknown place. Past half a turn it
// would come back to where it was.
void cut_to_half_turn(point_cur& spine, segend const* start) {
  curve& path = *spine.cur();
  double const from = path.param(pos_from_segend(start));
  QELinterval const half(from, from + path.param_period() / 2);
  path.limit(half);
  spine.set_range(half);
}

// The blend of a ring goes all the way round, wherever its box ends.
bool is_ring(surf_surf_int const& branch, EDGE const* edge) {
  return edge && edge->closed() && is_ellipse(branch.cur.get()) && branch.cur->closed() && !branch.start_term &&
         !branch.end_term;
}

}  // namespace

void turn_towards(surf_surf_int& branch, QELposition const& root) {
  auto& ring = as<ellipse>(*branch.cur);
  QELvector const out = perpendicular_part(root - ring.centre, ring.normal);
  double shift = 0.0;
  // A circle can take any direction as its major axis, so it is turned to face the root exactly.
  // If that is a quarter turn on, a point at parameter 1.57 comes to 0. A true ellipse can only
  // swap the ends of its major axis, which costs half a turn.
  if (ring.circular() && !out.is_zero()) {
    shift = -angle_between(ring.major_axis, out, ring.normal);
    ring.major_axis = ring.major_axis_length() * normalise(out);
  } else if (dot(out, ring.major_axis) < 0.0) {
    shift = -QEL_PI;
    ring.major_axis = -ring.major_axis;
  }
  double const first = branch.start_term ? branch.start_param : ring.subsetted() ? ring.param_range().start_pt() : 0.0;
  // Whole turns are added or dropped so that the branch starts as near to parameter zero as it
  // can.
  shift = nearest_periodic(first + shift, QEL_TWO_PI, 0.0) - first;
  shift_parameters(branch, shift);
  if (!ring.circular()) QEL_TRACE(blending_module_header, 30, "\n**** spine ellipse advanced by %g", shift);
  QEL_TRACE_ITEMS(blending_module_header, 40, "\nspine_ss is now", branch);
}

point_cur spine_within(surf_surf_int& branch, EDGE const* edge, QELposition const& root, turned_box const& region) {
  curve& path = *branch.cur;
  if (is_ring(branch, edge)) return {path, path.param_range()};
  QELinterval range = stretch_in_region(path, region, root);
  if (range.empty()) return {};
  if (branch.start_term || branch.end_term) {
    // An end without a terminator borrows the end of the stretch in the region, so it cuts nothing
    // off there.
    QELinterval const between(branch.start_term ? branch.start_param : range.start_pt(),
                              branch.end_term ? branch.end_param : range.end_pt());
    range = overlap_at_root(range, between, path, root);
  }
  limit_unless_whole(path, range);
  QEL_TRACE_ITEMS(blending_module_header, 40, "\n\tinterval ends as ", range);
  return {path, range};
}

point_cur spine_from_offsets(surf_surf_list const& branches, EDGE const* edge, plane const& section,
                             turned_box const& region, segend const* start, segend const* end) {
  surf_surf_int* branch = choose_branch(branches, edge, section, region.hull());
  if (!branch) return {};
  // This changes the parameters, so it has to precede spine_within, which stores a range in them.
  if (is_ellipse(branch->cur.get())) turn_towards(*branch, section.root_point);
  point_cur spine = spine_within(*branch, edge, section.root_point, region);
  if (!spine.is_curve()) return spine;

  // The cuts below take the start to have the lower parameter, which holds only once the spine
  // runs with the round.
  if (runs_backwards(*spine.cur(), edge, section)) {
    spine.negate();
    QEL_TRACE(blending_module_header, 30, "\nspine negated");
  }
  if (start && end) cut_to_sections(spine, start, end);
  if (start && !end && edge && edge->closed() && spine.cur()->closed()) cut_to_half_turn(spine, start);
  return spine;
}

}  // namespace qel
