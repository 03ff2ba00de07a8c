/*
 * Cuts a blend into segments along the stretches where both of its springs lie on their faces.
 * Each spring is trimmed to its face, and the crossings are carried over to one common projection
 * curve, where an interval walk per side yields the stretches inside. The two walks are then
 * advanced together, and each overlap of their intervals becomes a segment with an intercept for
 * either side at both ends. The steps depend on each other in this order, since they share the
 * faces, lists, links and walks kept in the two spring sides. An empty chain means that no
 * segments could be made.
 */
#include "blnd/blend_stage1_proto/src/segment_method.hpp"

#include <optional>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom/cross_curves.hpp"
#include "blnd/blend_stage1_imprint/face_line_trimming.hpp"
#include "blnd/blend_stage1_proto/segment_corners.hpp"
#include "blnd/blend_stage1_proto/spring_imprinting.hpp"
#include "blnd/blend_stage1_proto/src/spring_intersection_lists.hpp"
#include "blnd/blend_stage1_proto/src/spring_intervals.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_edge_face_records.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/boolean/face_crossings.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

curve const* curve_of(point_cur const& pc) { return pc.is_curve() ? pc.cur() : nullptr; }

// The spring between the ends of its range, unless it has none.
surf_surf_int line_along(point_cur const& spring) {
  curve const& path = *spring.cur();
  QELinterval const range = spring.range();
  surf_surf_int line(path.make_copy());
  // Without finite ends the line stays unbounded, and no end terms are set.
  if (!range.finite() || range.empty()) return line;
  if (path.periodic() &&
      std::fabs(range.length() - path.param_period()) < QELresabs / path.eval_deriv_len(range.start_pt())) {
    return line;
  }
  line.start_param = range.start_pt();
  line.end_param = range.end_pt();
  line.start_term = make_handle<surf_surf_term>(path.eval_position(line.start_param));
  line.end_term = make_handle<surf_surf_term>(path.eval_position(line.end_param));
  return line;
}

// A spring meets its own edge only at a pointy end, where intersecting the two would be ill-conditioned.
face_face_list trim_beside_edge(surf_surf_int& line, surface const& across, FACE* face, EDGE* edge, blend_side side) {
  // The tool is a temporary face that carries the known edge relations into the trimming in place
  // of a computed intersection.
  FACE* const tool = new FACE;
  new ATTRIB_EFINT(edge, tool, nullptr, edge->start_param(), edge->end_param());
  for (blend_end const end : {at_start, at_end}) {
    // The left spring runs against the edge, so the start of the edge meets the end of that line.
    // For the right side the ends correspond directly.
    surf_surf_term_ptr const& term = (end == at_start) != (side == left_side) ? line.start_term : line.end_term;
    if (term && term->term_pos == (end == at_start ? edge->start_pos() : edge->end_pos())) {
      cap_add_efint(edge, end == at_start, tool, curve_unknown, curve_unknown);
    }
  }
  std::unique_ptr<ff_header> const header = trim_face_line_to_face(face, across, &line, tool);
  // The tool may go only after the trimming has used it.
  tool->lose();
  return std::move(header->list);
}

bool only_touches_from_outside(face_face_list const& list) {
  for (face_face_int const& crossing : records_of(list)) {
    if (crossing.before != cont_out || crossing.after != cont_out) return false;
  }
  // An absent list says nothing about touching, so it must not pass for one whose crossings are
  // all outside.
  return list != nullptr;
}

// Tolerant sections are withheld from the matching of crossings only; run still takes faces from
// them.
segend const* unless_tolerant(segend const* section) {
  bool const tolerant =
      section && (is_TCOEDGE(section->left_intercept.si_ent) || is_TCOEDGE(section->right_intercept.si_ent));
  return tolerant ? nullptr : section;
}

struct spring_side : spring_crossings {
  explicit spring_side(blend_side side) : which(side) {}

  blend_side which;
  // Where a spring without crossings runs along the boundary.
  COEDGE* boundary_coedge = nullptr;
  double boundary_param = 0.0;

  projected_crossings projected;
  // Stays empty until project_crossings has chosen the curve that the walk runs on.
  std::optional<interval_walk> walk;
  // The empty kind doubles as the mark that this side has not been advanced yet.
  curve_interval interval{false, nullptr};

  bool advance() {
    interval = walk->get_next_interval();
    return interval.kind() != ci_empty;
  }
};

// One end of the segment that is being made.
struct segment_end {
  blend_end which;
  double param = 0.0;
  QELposition centre{};
  QELunit_vector direction{};
  bool left_open = false;  // An open end of the whole chain.
  intercept left{};
  intercept right{};

  // Both springs meet in one point here, so there is no section to draw across.
  bool pointy() const { return left.pos == right.pos; }
};

class segment_method {
 public:
  segment_method(ffblend_geom& geom, ATTRIB_FFBLEND* att, ffblend_end_flags const& ends)
      : geom_(geom),
        att_(att),
        variable_(entity_cast<ATTRIB_VAR_BLEND>(att)),
        v_range_(variable_ ? att->v_param_range() : QELinterval()),
        edge_(att->blended_edge()),
        spine_(curve_of(geom.spine)),
        ends_(ends) {}

  ffsegment_chain run(segend const* start, segend const* end) {
    for (spring_side* side : sides()) {
      // A neighbouring section knows best which face the spring is on; the face from the attribute
      // is the last resort. Both faces must be known before trimming, which asks whether the edge
      // lies between them.
      side->face = face_from_segend(start, side->which == left_side);
      if (!side->face) side->face = face_from_segend(end, side->which == left_side);
      if (!side->face) side->face = att_->side_face(side->which);
      if (!side->face) return {};
      side->spring = curve_of(geom_.spring(side->which));
    }
    if (!find_crossings(unless_tolerant(start), unless_tolerant(end))) return {};
    project_crossings();
    return walk();
  }

 private:
  // Right comes before left in each loop over the sides.
  std::array<spring_side*, 2> sides() { return {&right_, &left_}; }

  face_face_list trim_to_face(spring_side const& side) const {
    if (!side.spring) return nullptr;
    point_cur const& spring = geom_.spring(side.which);
    surf_surf_int line = line_along(spring);
    if (edge_ && is_INTCURVE(edge_->geometry()) && spring.aux_surf() &&
        edge_lies_between(edge_, left_.face, right_.face)) {
      return trim_beside_edge(line, *spring.aux_surf(), side.face, edge_, side.which);
    }
    return trim_line_to_face(side.face, line);
  }

  bool uncrossed_spring_is_on_face(spring_side& side) const {
    point_cur const& spring = geom_.spring(side.which);
    QELposition point;
    if (side.spring) {
      // Without crossings the spring lies wholly on one side of the border, so one point in the
      // middle of its range decides.
      QELinterval const range = spring.range().finite() ? spring.range() : side.spring->param_range();
      point = side.spring->eval_position(range.mid_pt());
    } else {
      point = spring.pos();
    }
    // The coedge and parameter found here are kept, because the intercepts are later placed on
    // that coedge.
    if (point_on_boundary(point, side.face, side.boundary_coedge, side.boundary_param)) {
      QEL_TRACE(blend1_module_header, 30, "\nspring is ON");
      return true;
    }
    bool const inside = point_in_face(point, side.face) != point_outside_face;
    QEL_TRACE(blend1_module_header, 30, "\nspring is %s", inside ? "INSIDE" : "OUTSIDE");
    return inside;
  }

  // False when a spring misses its face altogether.
  bool find_crossings(segend const* start, segend const* end) {
    bool start_closed = false, end_closed = false;
    auto const note_closed_ends = [&] {
      bool start_ok = false, end_ok = false;
      check_enough_geometry(left_.list.get(), left_.spring, right_.list.get(), right_.spring, start_ok, end_ok);
      // The flags add up over two calls, so an end counts as closed if the lists close it before
      // or after process_ffints has worked on them.
      start_closed = start_closed || start_ok;
      end_closed = end_closed || end_ok;
    };

    for (spring_side* side : sides()) side->list = trim_to_face(*side);
    note_closed_ends();
    process_ffints(att_, start, end, ends_, variable_ != nullptr, v_range_, left_, right_);
    for (spring_side* side : sides()) {
      // A side with crossings fails if all of them stay outside; a side without any fails if its
      // spring is off the face.
      if (side->list ? only_touches_from_outside(side->list) : !uncrossed_spring_is_on_face(*side)) return false;
    }
    note_closed_ends();
    if (!start_closed || !end_closed) bl_sys_error(BL_UNFIN_SHEET, edge_);
    return true;
  }

  // The left spring gets chosen only if there is neither a spine nor a right curve. It then runs
  // against the blend, which is why many choices below depend on this.
  bool projecting_on_left() const { return projection_ == left_.spring; }

  void project_crossings() {
    // All interval ends are parameters on this one curve, which makes the two sides comparable.
    // The edge serves only when spine and springs are all without a curve.
    projection_ = spine_ ? spine_ : right_.spring ? right_.spring : left_.spring;
    if (!projection_ && edge_ && edge_->geometry()) projection_ = &edge_->geometry()->equation();
    if (!projection_) bl_sys_error(BL_NO_PROJ_CUR, edge_);
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\nprojection curve ", *projection_);

    for (spring_side* side : sides()) {
      add_dummy_ffis(side->list, side->spring);
      side->projected =
          project_ff_ints(*projection_, side->spring, side->list.get(), side->which == right_side, variable_);
      side->walk.emplace(*projection_, side->projected.crossings,
                         interval_walk::settings{.convex = att_->convex(),
                                                 .inside_is_with = (side->which == left_side) == projecting_on_left(),
                                                 .roll_on = att_->bl_how() == bl_how_roll_on,
                                                 .closed_edge = edge_ && edge_->start() == edge_->end()});
    }
  }

  bool ends_first(curve_interval const& own, curve_interval const& other) const {
    if (!own.has_end()) return false;
    // Against an interval without an end, a finite one is due only if the other is unbounded at
    // its end; a universal partner is dealt with in advance_intervals.
    if (!other.has_end()) return other.kind() == ci_unbounded_end;
    // The tolerance makes equal ends due on both sides. With ends at 3 and 5 only the first moves
    // on; with 5 and 5 both do, so no sliver is left over.
    return other.end_pt() > own.end_pt() - QELresabs / projection_->eval_deriv_len(right_.interval.end_pt());
  }

  // Moves on whichever interval ends first; false when there is nothing more to pair.
  bool advance_intervals() {
    // Both answers are taken before either side moves, as moving one would change the comparison
    // for the other.
    left_and_right<bool> const due{ends_first(left_.interval, right_.interval),
                                   ends_first(right_.interval, left_.interval)};
    bool advanced = false;
    for (spring_side* side : sides()) {
      ci_type const other = (side->which == left_side ? right_ : left_).interval.kind();
      bool const first_time = side->interval.kind() == ci_empty;
      // Beside a universal interval each finite one has to be used in turn, though the universal
      // one has no end to be compared with.
      if (!first_time && !due[side->which] && other != ci_universal) continue;
      if (!side->advance()) return false;
      advanced = true;
    }
    return advanced;
  }

  ffsegment_chain walk() {
    ffsegment_chain chain;
    while (advance_intervals()) {
      curve_interval const common = left_.interval & right_.interval;
      QEL_TRACE_ITEMS(blend1_module_header, 18, "\n\nfind next interval pair ----------\n", "left ", left_.interval,
                      "\nright ", right_.interval, "\ncommon ", common);
      // Intervals that miss each other, or share only a sliver, make no segment, but the walk goes
      // on to later pairs.
      if (common.kind() == ci_empty || common.small()) continue;
      // A half-bounded overlap gives up the whole chain, including the segments made so far.
      if (common.kind() != ci_finite && common.kind() != ci_universal) return {};
      std::unique_ptr<ffsegment> segment = make_segment(common, chain.last());
      if (!segment) return {};
      QEL_TRACE_ITEMS(blend1_module_header, 18, "\nsegment made ", *segment);
      chain.append(std::move(segment));
      // A universal overlap covers the whole blend, so nothing can follow it.
      if (common.kind() == ci_universal) break;
    }
    return chain;
  }

  double end_param(curve_interval const& common, blend_end end) const {
    if (common.kind() == ci_finite) {
      double const t = end == at_start ? common.start_pt() : common.end_pt();
      // The walk may give a parameter one period away from the range of the blend: with period 10
      // and range 5 to 15, a value of 2 becomes 12.
      return variable_ && spine_ ? reduce_to_range(v_range_, spine_->param_period(), t) : t;
    }
    QELinterval const whole = variable_ ? v_range_ : spine_ ? spine_->param_range() : QELinterval(0.0);
    return end == at_start ? whole.start_pt() : whole.end_pt();
  }

  segment_end locate_end(blend_end which_end, double t) const {
    segment_end end{which_end, t};
    if (spine_) {
      end.centre = spine_->eval_position(t);
      end.direction = spine_->eval_direction(t);
    } else {
      if (geom_.spine.is_point()) end.centre = geom_.spine.pos();
      // Without a spine the edge gives the direction, so it must exist; make_segment has checked
      // that.
      end.direction = which_end == at_start ? edge_start_dir(edge_) : edge_end_dir(edge_);
    }
    // An open chain end applies only to the outermost segment, where both walks have reached their
    // extremity.
    end.left_open = (which_end == at_start ? ends_.open_at_start : ends_.open_at_end) &&
                    left_.walk->at_extremity(which_end) && right_.walk->at_extremity(which_end);
    return end;
  }

  // Of the crossing at one end of the segment.
  int crossing_index(spring_side const& side, blend_end end) const {
    int const first = side.walk->start_index(), last = side.walk->end_index();
    // If the walk has no crossing at its start, the one at its end serves for both ends of the
    // segment.
    if (side.which == right_side) return end == at_start && first != interval_walk::none ? first : last;
    if (!projecting_on_left()) return end == at_start ? first : last;
    // The left spring runs backwards along itself here, so the indices change places: a walk from
    // 2 to 3 gives 3 at the start and 2 at the end.
    return end == at_start && last != interval_walk::none ? last : first;
  }

  bool ends_at_crossing(spring_side const& side, segment_end const& end) const {
    curve_interval const& own = side.interval;
    bool const bounded = end.which == at_start ? own.has_start() : own.has_end();
    // The order of these tests matters, as an open end takes its crossing even where the flags
    // also call it simple.
    if (end.left_open && bounded) return true;
    if (end.which == at_start ? ends_.simple_at_start : ends_.simple_at_end) return false;
    // Projected on the right spring, the left one takes its end from a crossing even if its own
    // interval is not bounded there.
    if (projection_ == right_.spring && left_.spring && !side.projected.links.empty()) return true;
    // With the left interval from 0 to 5 and the right one from 2 to 5, the overlap starts at a
    // crossing of the right spring only, while at 5 both sides have one.
    return bounded && (end.which == at_start ? own.at_start(end.param) : own.at_end(end.param));
  }

  intercept intercept_between_crossings(spring_side const& side, double t, QELposition const& centre) const {
    point_cur const& spring = geom_.spring(side.which);
    if (side.spring && side.spring != projection_) {
      // The left spring is parametrised against the direction of travel, so the sign is turned
      // before the value is used or serves as a guess.
      if (side.which == left_side) t = -t;
      // A variable blend uses the parameter as it is; otherwise the foot of the centre on the
      // spring gives the exact one.
      if (!variable_) t = side.spring->foot_param(centre, t);
    }
    QELposition const point = side.spring ? side.spring->eval_position(t) : spring.pos();
    if (side.boundary_coedge) return intercept(side.boundary_coedge, point, side.boundary_param, null_unitvec, false);

    surface const& support = side.face->geometry()->equation();
    std::optional<QELpar_pos> uv;
    if (!support.parametric()) {
      uv = support.param(point);
    } else if (!side.spring) {
      if (spring.pos_uv()) uv = *spring.pos_uv();
    } else if (auto const on_support = side.spring->pcur(2); on_support && on_support->surf() == support) {
      uv = on_support->eval_position(t);
    }
    return intercept(point, side.face, null_unitvec, opt_ref<QELpar_pos const>::from_pointer(uv ? &*uv : nullptr),
                     true);
  }

  // `opposite` is the segment's other end: a left spring that is itself the projection curve runs backwards.
  intercept make_incpt(spring_side const& side, segment_end const& end, segment_end const& opposite) const {
    intercept made;
    if (ends_at_crossing(side, end)) {
      int const index = crossing_index(side, end.which);
      // An end that should be at a crossing but has none cannot be built, so this is an error
      // rather than an empty result.
      if (index == interval_walk::none) bl_sys_error(BL_END_TOO_CMPLX, edge_);
      made = intercept(side.projected.links[index], (side.which == left_side) != (end.which == at_start), false);
    } else {
      // Both ends must have been located already, as this may read the parameter of the other one.
      double const t = side.which == left_side && projecting_on_left() ? opposite.param : end.param;
      made = intercept_between_crossings(side, t, end.centre);
    }
    fix_up_incpt(made, side.list.get());
    return made;
  }

  QELunit_vector section_normal(segment_end const& end) const {
    if (spine_) return end.direction;
    // Without a spine the direction of travel comes from a spring, reversed for the left one, and
    // is used only to choose the sign of the normal.
    QELunit_vector const travel = right_.spring  ? right_.spring->point_direction(end.right.pos)
                                  : left_.spring ? -left_.spring->point_direction(end.left.pos)
                                                 : end.direction;
    // The plane through the centre and both contacts needs two distinct contacts, which
    // make_section ensures by leaving out pointy ends.
    QELunit_vector const normal = normalise(cross(end.left.pos - end.centre, end.right.pos - end.centre));
    return dot(normal, travel) < 0.0 ? -normal : normal;
  }

  std::unique_ptr<segend> make_section(segment_end const& end) const {
    std::unique_ptr<curve> across;
    // An open end has no section to close it, and a pointy one has no width.
    if (!end.left_open && !end.pointy()) {
      across = variable_ ? variable_->find_ffblend_cross_curve(end.param)
                         : att_->find_ffblend_cross_curve(&geom_, plane(end.centre, section_normal(end)), NULL_REF,
                                                          end.left.pos, end.right.pos, end.centre);
      // The curve at the end is reversed, so the two sections run opposite ways across the blend.
      if (across && end.which == at_end) across->negate();
    }
    return std::make_unique<segend>(end.param, end.centre, end.centre, end.direction, end.left, end.right, across.get(),
                                    nullptr, nullptr);
  }

  std::unique_ptr<segside> side_record(spring_side const& side, curve_interval const& common) const {
    // The flag is the opposite of the one given to the interval walk: true for the left side, or
    // for the right one when projecting on the left spring.
    return make_segside(common, (side.which == left_side) != projecting_on_left(), att_->convex(),
                        crossing_index(side, at_start), crossing_index(side, at_end), side.projected.links);
  }

  std::unique_ptr<ffsegment> make_segment(curve_interval const& common, ffsegment* previous) const {
    if (!spine_ && !edge_) return nullptr;
    // Both ends are located before any intercept is made, and all four intercepts come before the
    // sections, which need both contacts of an end.
    segment_end start = locate_end(at_start, end_param(common, at_start)),
                end = locate_end(at_end, end_param(common, at_end));
    start.right = make_incpt(right_, start, end);
    end.right = make_incpt(right_, end, start);
    start.left = make_incpt(left_, start, end);
    end.left = make_incpt(left_, end, start);
    // A segment with a pointy end whose contacts also coincide along one side has no area. The
    // null result makes walk drop the chain.
    if ((start.pointy() || end.pointy()) && (start.left.pos == end.left.pos || start.right.pos == end.right.pos)) {
      return nullptr;
    }

    auto segment = std::make_unique<ffsegment>(previous, att_, left_.face, right_.face, &geom_, make_section(start),
                                               make_section(end));
    segment->left_segside = side_record(left_, common);
    segment->right_segside = side_record(right_, common);
    // Open ends have no cross curve, so there is nothing to make a parameter curve for.
    if (!start.left_open) make_cross_pcurve(segment->start.get(), &geom_, false);
    if (!end.left_open) make_cross_pcurve(segment->end.get(), &geom_, true);
    return segment;
  }

  ffblend_geom& geom_;
  ATTRIB_FFBLEND* att_;
  ATTRIB_VAR_BLEND* variable_;
  // Initialised from variable_, so it has to stay declared after it.
  QELinterval v_range_;
  EDGE* edge_;
  curve const* spine_;
  ffblend_end_flags ends_;
  curve const* projection_ = nullptr;
  spring_side left_{left_side};
  spring_side right_{right_side};
};

}  // namespace

ffsegment_chain segments_from_spring_intervals(ffblend_geom* geom, ATTRIB_FFBLEND* att, segend* start, segend* end,
                                               ffblend_end_flags const& ends) {
  QEL_TRACE(blend1_module_header, 18, "\n\nedge_blend_ffsegment starting (quick_trim on)");
  // One of spine, left spring or right spring is enough to go on; with all three unset there is
  // nothing to trim.
  if (!geom || (geom->spine.kind() == pc_unset && geom->left_spring.kind() == pc_unset &&
                geom->right_spring.kind() == pc_unset)) {
    QEL_TRACE(blend1_module_header, 18, "\n\tbl_geom empty null result");
    return {};
  }
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n", *geom);
  ffsegment_chain chain = segment_method(*geom, att, ends).run(start, end);
  QEL_TRACE_ITEMS(blend1_module_header, 18, "\nedge_ffblend_segments returning seg_chain ", chain.first);
  return chain;
}

}  // namespace qel
