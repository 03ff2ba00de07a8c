/*
 * Finds the spine of a constant-radius round, the path of the rolling ball's centre, as the curve
 * where the two supports meet once each is offset by the radius. get_offset_int adopts a given
 * spine when there is one; otherwise a spine_tracer settles both ends and then marches. The ends
 * come first because they leave entry and exit points in the shared SSI and decide where the march
 * begins and which way it runs. A traced curve is kept if it is single, bounded and not a mere
 * speck; an empty spine in the result means that none was found.
 */
#include "blnd/blend_stage1_geom/offset_intersection.hpp"

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_geom/intercept_help_points.hpp"
#include "blnd/blend_stage1_geom/offset_terminators.hpp"
#include "blnd/blend_stage1_geom/src/offset_help_points.hpp"
#include "blnd/blend_util_geom/filled_rounds.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/messages/intersect.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/intersect/ssi.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr int most_unchecked_spans = 100;
constexpr int crease_samples = 21;

void turn_round(point_cur& line) {
  if (line.is_curve() && line.cur()) line.set_cur(line.cur()->make_copy()->negate());
}

// The call also changes its arguments: the sections get intercepts recomputed on the unlimited
// supports, and the curves in `given` may be reversed. The caller receives a copy of the spine,
// made after any reversal.
std::unique_ptr<curve> adopt_spine(ATTRIB_CONST_ROUND* round, ffblend_geom& given, segend* start, segend* end) {
  QELinterval const range = given.spine.cur()->param_range();
  QELvector tangent[1];
  QELposition const middle = given.spine.cur()->evaluate(range.mid_pt(), tangent);
  QELunit_vector normals[2];
  for (blend_side const side : {left_side, right_side}) {
    std::unique_ptr<surface> const support = oriented_support(round, side);
    support->unlimit();
    for (blend_end const which_end : {at_start, at_end}) {
      segend* const section = which_end == at_start ? start : end;
      if (section) section->set_incpt(*support, section->side_intercept(side), section->side_pos(side, which_end));
    }
    normals[index_of(side)] = support->point_normal(middle);
  }
  // The cross product of the two normals must point along the spine of a convex round and against
  // that of a concave one. Normals (1,0,0) and (0,1,0) with tangent (0,0,1) give 1, so a convex
  // round keeps its curves and a concave one has them reversed. The spring curves turn too, to go
  // on matching the spine.
  if ((triple_product(normals[0], normals[1], tangent[0]) > 0.0) != round->convex()) {
    for (point_cur* const line : {&given.spine, &given.left_spring, &given.right_spring}) turn_round(*line);
  }
  return given.spine.cur()->make_copy();
}

// The parameter under the middle of the control polygon.
double polygon_middle(EDGE const* edge) {
  std::unique_ptr<curve> const stretch = edge->oriented_curve()->subset(edge->param_range());
  bs3_curve_ptr const shape = as<intcurve>(*stretch).oriented_cur();
  std::vector<QELposition> const points = shape->control_points();
  double remaining = 0.0;
  for (std::size_t i = 1; i < points.size(); ++i) remaining += 0.5 * distance(points[i - 1], points[i]);
  for (std::size_t i = 1; i < points.size(); ++i) {
    double const leg = distance(points[i - 1], points[i]);
    // Legs of 2 and 6 give a half length of 4: the first leg uses up 2, and the middle lies 2/6 of
    // the way along the second. That point is on the polygon, not on the curve, so its parameter
    // is an estimate.
    if (leg > remaining)
      return bs3_curve_estimate_param(interpolate(remaining / leg, points[i - 1], points[i]), shape.get());
    remaining -= leg;
  }
  return edge->param_range().mid_pt();
}

// A ring is seeded at its vertex, so that the spine starts there too; any other edge near the middle of its length.
double seed_param(EDGE const* edge) {
  QELinterval const range = edge->param_range();
  if (edge->start() == edge->end() && edge->periodic()) return range.start_pt();
  if (!is_INTCURVE(edge->geometry())) return range.mid_pt();
  double const middle = polygon_middle(edge);
  // On a range of 0 to 10, a polygon middle at 4 is within the central half and gives 5; one at 1
  // shows very uneven parameters and is used as it is.
  return QELinterval(range.interpolate(0.25), range.interpolate(0.75)) >> middle ? range.mid_pt() : middle;
}

// What holds one end of the spine: a point that it passes through, one where it must stop, or neither.
struct spine_end {
  HELP_POINT* help = nullptr;
  HELP_POINT* terminator = nullptr;
};

// Call find_end for both ends before trace, since the points it registers in ssi_ must be there
// when the curves are made. Slot 0 of supports_ is the left support of a convex round but the
// right one of a concave round, so code that goes from slot to side must allow for the swap.
class spine_tracer {
 public:
  spine_tracer(ATTRIB_CONST_ROUND* round, turned_box const& box)
      : round_(round),
        offset_(round->convex() ? -round->radius() : round->radius()),
        supports_{bounded_support(round->convex() ? left_side : right_side, box),
                  bounded_support(round->convex() ? right_side : left_side, box)},
        ssi_(supports_[0].get(), supports_[1].get(), box, -1.0, QELresabs, offset_, offset_) {}

  // Tries the section first, then a filled round if there is no section, and last a search that
  // depends on whether the end is open. A rejected section still leads to that last search.
  spine_end find_end(blend_end which_end, bool open, segend* section, bool& rejected) {
    spine_end end;
    end.help = add_segend_help_point(round_, section, which_end, ssi_, end.terminator, rejected);
    // A filled round registers its own stop in ssi_, so an empty spine_end is returned for it and
    // the march has to begin elsewhere.
    if (end.help || end.terminator || (!section && ends_in_filled_round(which_end))) return end;
    if (open) {
      end.terminator = check_for_terminator(round_, which_end, ssi_);
    } else {
      end.help = add_intercept_help_points(round_, which_end, ssi_, end.terminator);
    }
    // The intercept search can give both. The terminator wins, or trace would set off from a place
    // where the spine must stop.
    if (end.terminator) end.help = nullptr;
    return end;
  }

  surf_surf_list trace(spine_end const& start, spine_end const& end, bool start_has_section, bool end_has_section) {
    // Unless a terminator lies ahead, the march may come round to where it began, and must stop there.
    if (start.help && !end.terminator) ssi_.add_exit_point(start.help->fval);
    if (end.help && !start.terminator) ssi_.add_entry_point(end.help->fval);

    // An end with a section is preferred, the start before the other; with no sections,
    // end_is_better decides.
    if (start.help &&
        (!end.help || start_has_section || (!end_has_section && !end_is_better(*start.help, *end.help)))) {
      return explore(start.help, explore_forwards);
    }
    if (end.help) return explore(end.help, explore_backwards);
    return find_seed() ? explore(ssi_.add_help_point(ssi_.fval()), explore_both_ways) : nullptr;
  }

 private:
  // The offsets of the supports run into one another there, and the march must stop.
  bool ends_in_filled_round(blend_end which_end) {
    EDGE const* const edge = round_->blended_edge();
    if (!edge || !between_own_faces(round_)) return false;
    std::optional<filled_round> const filled =
        round_filled_at(edge, which_end == at_start ? edge->start() : edge->end(), round_->radius(), round_->convex());
    if (!filled) return false;
    SSI_FVAL& value = ssi_.fval();
    for (blend_side const side : {left_side, right_side}) {
      SVEC& foot = support_svec(value, round_, side);
      bool const on_border = round_->side_face(side) == filled->support;
      foot.overwrite(foot.bsf()->sf().find_foot(on_border ? filled->contact : filled->centre).uv);
    }
    // The value is rebuilt after both feet are placed. If it cannot be evaluated, no stop is
    // registered and find_end goes on to its next search.
    value.overwrite_svecs(value.svec(0).base_uv(), value.svec(1).base_uv());
    if (!value.evaluated()) return false;
    which_end == at_start ? ssi_.add_entry_point(value) : ssi_.add_exit_point(value);
    return true;
  }

  std::unique_ptr<BOUNDED_SURFACE> bounded_support(blend_side side, turned_box const& box) const {
    std::unique_ptr<surface> const support = oriented_support(round_, side);
    return BSF_make_bounded_surface(support.get(), box);
  }

  // The point whose contacts are nearer to its own vertex is the surer to be on the right branch.
  bool end_is_better(HELP_POINT const& start, HELP_POINT const& end) const {
    EDGE const* const edge = round_->blended_edge();
    auto const gap = [](HELP_POINT const& help, QELposition const& vertex) {
      return std::min(distance_sq(help.fval.svec(0).P(), vertex), distance_sq(help.fval.svec(1).P(), vertex));
    };
    // The gaps are squared distances, and a tie keeps the start: 1 at both ends starts from the
    // start, while 1 at the end against 4 at the start picks the end.
    return edge && gap(end, edge->end_pos()) <= gap(start, edge->start_pos()) - QELresnor;
  }

  // Leaves the working value on the spine.
  bool find_seed() {
    SSI_FVAL& value = ssi_.fval();
    if (round_->lop() && is_FACE(round_->owner())) {
      QELposition const near = compute_lop_help_point(round_);
      value.overwrite_svecs(supports_[0]->sf().find_foot(near).uv, supports_[1]->sf().find_foot(near).uv);
      return complete_help_point(value);
    }
    EDGE const* const edge = round_->blended_edge();
    if (!edge && round_->def_plane().undefined()) return false;
    double const t = edge ? seed_param(edge) : 0.0;
    QELposition const near = edge ? edge_param_pos(edge, t) : round_->def_plane().root_point;
    surface_foot feet[2];
    for (int const side : {0, 1}) {
      blend_side const which_side = (side == 0) == round_->convex() ? left_side : right_side;
      COEDGE const* coedge = edge ? side_coedge(edge, which_side) : nullptr;
      // A coedge on another face would guide the foot with parameters of the wrong surface.
      if (coedge && coedge->face() != round_->side_face(which_side)) coedge = nullptr;
      feet[side] = foot_beside_coedge(supports_[side]->sf(), near, coedge, which_side == left_side ? t : -t);
    }
    value.overwrite_svecs(feet[0].uv, feet[1].uv);
    if (complete_help_point(value)) return true;

    // Tries again from under the centre that the two tangent planes suggest.
    value.overwrite_svecs(feet[0].uv, feet[1].uv);
    // Take a convex round of radius 2 on the planes x = 0 and y = 0, with `near` at the origin and
    // normals (1,0,0) and (0,1,0). The second target is then (-2,-2,0), the true centre, and the
    // first target for side 0 is (0,-2,0), the exact foot on x = 0. On other supports these are
    // guesses, which complete_help_point still has to correct.
    for (int const side : {0, 1}) {
      if (!value.svec(side).relax(near + offset_ * feet[1 - side].normal) ||
          !value.svec(side).relax(near + offset_ * (feet[0].normal + feet[1].normal))) {
        return false;
      }
    }
    return complete_help_point(value);
  }

  surf_surf_list explore(HELP_POINT const* from, explore_direction direction) {
    if (!from) return nullptr;
    // Narrows each support to the smooth patch around the starting point, so that the march does
    // not run across a crease.
    for (int const side : {0, 1}) bracket_bsf_by_G1_discontinuity(*supports_[side], from->fval.svec(side).uv());
    ssi_.explore_help_point(from, direction);
    surf_surf_list found;
    // If the march does not converge, `found` is still null, and get_offset_int then returns no
    // spine.
    outcome const traced = trap_errors([&] { found = ssi_.make_curves(); });
    // Where the offsets fold, the march may leave points between which there is no curve.
    if (traced.error_number() != INTERSECT_NO_CONVERGENCE) check_outcome(traced);
    return found;
  }

  ATTRIB_CONST_ROUND* round_;
  double offset_;
  // Declared ahead of ssi_, which holds on to these surfaces: members are built in this order and
  // destroyed in the reverse.
  std::unique_ptr<BOUNDED_SURFACE> supports_[2];
  SSI ssi_;
};

// One bounded curve; if it took very many spans it may be tangled, and is checked.
bool is_sound_spine(surf_surf_int const* traced) {
  if (!traced || !traced->cur || traced->next || !traced->cur->param_range().finite()) return false;
  return !CUR_is_intcurve(*traced->cur) || bs3_curve_nspans(as<intcurve>(*traced->cur).cur()) <= most_unchecked_spans ||
         check_curve_ok(*traced->cur);
}

// Where the ball only just fits at one place, the offsets touch at a point and the march traces nothing but noise.
bool is_speck(curve const& spine, ATTRIB_CONST_ROUND const* round) {
  constexpr double speck_share = 1e-4;
  EDGE const* const edge = round->blended_edge();
  if (!edge || !CUR_is_intcurve(spine) || spine.param_range().length() > QELresfit) return false;
  // With a radius of 0.5 and an edge box diagonal of 20, the limit is 0.5 * 1e-4 = 5e-5, measured
  // in the spine's parameter.
  return spine.param_range().length() < speck_share * std::min(round->radius(), get_edge_box(edge).diagonal());
}

}  // namespace

// The caller owns the copy and may unlimit it without touching the blend's surface. Negating it
// for a reversed face makes its normal the face's own, on which the sign of the offset relies.
std::unique_ptr<surface> oriented_support(ATTRIB_FFBLEND const* blend, blend_side side) {
  FACE const* const face = blend->side_face(side);
  surface const* const shape = side == left_side ? blend->left_tw_surf() : blend->right_tw_surf();
  if (!shape) raise_missing_geometry(*face);
  std::unique_ptr<surface> support = shape->copy_surf();
  if (face->sense() == REVERSED) support->negate();
  return support;
}

offset_spine get_offset_int(ATTRIB_CONST_ROUND* round, ffblend_geom* given, bool open_at_start, bool open_at_end,
                            segend* start, segend* end, turned_box const& box) {
  offset_spine found;
  if (given && given->spine.is_curve() && given->spine.cur()) {
    found.spine = adopt_spine(round, *given, start, end);
    return found;
  }
  spine_tracer tracer(round, box);
  spine_end const first = tracer.find_end(at_start, open_at_start, start, found.start_rejected);
  spine_end const last = tracer.find_end(at_end, open_at_end, end, found.end_rejected);
  surf_surf_list const traced = tracer.trace(first, last, start, end);
  if (!is_sound_spine(traced.get()) || is_speck(*traced->cur, round)) return found;
  found.spine = std::move(traced->cur);
  // Undoes the swap of the supports made by the tracer: pcur1 belongs to slot 0, the right support
  // of a concave round.
  found.left_pcurve = std::move(round->convex() ? traced->pcur1 : traced->pcur2);
  found.right_pcurve = std::move(round->convex() ? traced->pcur2 : traced->pcur1);
  return found;
}

void bracket_bsf_by_G1_discontinuity(BOUNDED_SURFACE& bounded, QELpar_pos const& uv) {
  if (!bounded.sf().parametric()) return;
  QELpar_box box = bounded.box();
  SVEC probe(&bounded);
  for (int const direction : {u_direction, v_direction}) {
    QELinterval& range = box.range(direction);
    for (double const t : bounded.sf().discontinuities(direction, 1)) {
      if (!(range >> t) || !test_sf_discontinuity(probe, direction == u_direction, t, res_near_tangent.value()))
        continue;
      // With a range of 0 to 10 and uv at 4, a crease at 2 leaves 2 to 10 and one at 7 then leaves
      // 2 to 7. A crease at uv itself becomes the upper bound.
      range = t >= uv[direction] - QELresnor ? QELinterval(range.start_pt(), t) : QELinterval(t, range.end_pt());
    }
  }
  // Written back once at the end, so that the probe samples across the old box while both
  // directions are worked out.
  bounded.set_box(box);
}

// Compares the normals on the two sides of t at evenly spaced places across the other direction,
// since a crease may fade out along its length. For small angles the length of the difference is
// close to the angle in radians.
bool test_sf_discontinuity(SVEC& probe, bool in_u, double t, double tol) {
  QELinterval const along = in_u ? probe.bsf()->v_range() : probe.bsf()->u_range();
  if (along.length() <= -QELresnor) return false;
  for (int i = 0; i < crease_samples; ++i) {
    double const s = along.interpolate(i / (crease_samples - 1.0));
    auto const normal_from = [&](int side) {
      in_u ? probe.overwrite(t, s, side, 0) : probe.overwrite(s, t, 0, side);
      return probe.N();
    };
    QELunit_vector const above = normal_from(+1);
    if ((above - normal_from(-1)).len() > tol) return true;
  }
  return false;
}

}  // namespace qel
