// The older way, for `rb_replace_pipe` 0. It marches the ball and fits a pipe round its path, where
// rolling_ball_geometry.cpp intersects the offset supports and is exact.
#include "blnd/blend_stage1_geom/marched_round.hpp"

#include <algorithm>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_geom/extension_surfaces.hpp"
#include "blnd/blend_stage1_geom/point_cur_tests.hpp"
#include "blnd/blend_stage1_geom/spine_interpolation.hpp"
#include "blnd/blend_stage1_geom/src/offset_point_list.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/messages/curve.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/geometry/cross_surface.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/geometry/surf_int_cur.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The floor for the march, used as it stands unless the guide is an edge's intcurve. Eight
// intervals give nine positions on an open range, but eight round a periodic one, where close_ring
// makes the ninth.
constexpr int least_intervals = 8;
constexpr int curvature_samples = 8;
constexpr double fit_fraction = 1e-3;  // Of the radius.
constexpr double least_radius = 10.0;  // In QELresabs; a thinner pipe is not tangent to its supports.
constexpr double sharpest_control_turn = -0.9;

// Whichever construction made the shape, the caller gets a curve that runs from 0 at its start to
// 1 at its end.
std::unique_ptr<curve> over_unit_range(bs3_curve_ptr shape) {
  bs3_curve_reparam(0.0, 1.0, shape.get());
  return std::make_unique<intcurve>(std::move(shape));
}

// One for every three steps over which the tangent turns by a set angle.
int intervals_along(bs3_curve_def const* shape) {
  // Angles are in radians. A step aims at a turn of 0.15 and is accepted below 0.18, so a curve of
  // even curvature passes at the first try. The cap on steps bounds the work on a very tangled
  // curve.
  constexpr double wanted_turn = 0.15, greatest_turn = 0.18;
  constexpr int tries = 3, steps_per_interval = 3, max_steps = 3000;
  QELinterval const range = bs3_curve_range(shape);
  QELunit_vector tangent;
  QELvector turning;
  double t = range.start_pt(), step = 0.1 * range.length();
  bs3_curve_eval_tang_deriv(t, shape, tangent, turning);

  int steps = 1;
  for (; t < range.end_pt() && steps < max_steps; ++steps) {
    // The derivative of the unit tangent is the turn per unit of parameter, so this quotient is
    // the step that turns by the wanted angle. Where the curve is nearly straight, the last step
    // is kept, which avoids dividing by almost nothing.
    if (turning.len() > QELresnor) step = wanted_turn / turning.len();
    double const from = t;
    QELunit_vector const before = tangent;
    for (int attempt = 0; attempt < tries; ++attempt) {
      t = std::min(from + step, range.end_pt());
      bs3_curve_eval_tang_deriv(t, shape, tangent, turning);
      // The length of the cross product is the sine, close to the angle while that is small. Past
      // a quarter turn the sine falls again: an angle of 3.0 gives 0.14 and would pass as gentle,
      // so it is taken from pi.
      double turn = cross(before, tangent).len();
      if (dot(before, tangent) < 0.0) turn = QEL_PI - turn;
      if (turn < greatest_turn) break;
      // Shrinks in proportion to the overshoot, so a turn of 0.3 halves the step. After the last
      // try the position reached is kept whatever its turn, so the walk still moves on.
      step *= wanted_turn / turn;
    }
  }
  // A full circle takes 42 steps of 0.15. The count starts at 1, so it ends at 43, and a third of
  // that gives 14 intervals. A half circle would give 7 and is raised to 8.
  int const intervals = std::max(least_intervals, steps / steps_per_interval);
  QEL_TRACE(blending_module_header, 30, "\nBs3_curve complexity: %i \t\t(Spans %i)\nUsing: %i", steps,
            bs3_curve_nspans(shape), intervals);
  return intervals;
}

// A section that shares its cross edge with a neighbour takes the curve from that edge and ignores
// its own. The result is null if there is no section or no curve, and it stays owned by the
// section or the edge.
curve const* cross_curve_of(segend const* section) {
  if (!section || !section->cross_sh_coed) return section ? section->cross_curve.get() : nullptr;
  CURVE const* const geometry = section->cross_sh_coed->edge()->geometry();
  return geometry ? &geometry->equation() : nullptr;
}

// Two sections match only if they have the same blend edge and the same face on each side. A side
// without a face never matches.
bool on_same_faces(segend const* a, segend const* b) {
  auto const share = [&](blend_side side) {
    return face_from_segend(a, side == left_side) &&
           face_from_segend(a, side == left_side) == face_from_segend(b, side == left_side);
  };
  return a->blend_edge == b->blend_edge && share(left_side) && share(right_side);
}

// New points are copies of their neighbours, so one that has come back onto its support would
// otherwise carry the neighbour's extension into the next solve.
void drop_unused_extensions(off_sfsf_pos& point) {
  for (surf_data& data : point.sd) {
    if (!data.on_ext) data.ext = nullptr;
  }
}

// Finds the points of the spine. While an end is worked on, it is at the front of the list.
class round_marcher {
 public:
  // The order of the body matters. The faces and coedges decide edge_, working_curve reads edge_,
  // and the range is measured on the guide, so each must be set before the next.
  round_marcher(ATTRIB_CONST_ROUND& round, segend const* start, segend const* end)
      : round_(round),
        start_(start),
        end_(end),
        concave_(round.cvxty() == bl_ed_concave || round.cvxty() == bl_ed_concave_cusp),
        signed_radius_(concave_ ? -round.radius() : round.radius()) {
    EDGE* const owner = round.blended_edge();
    for (int const side : both_supports) {
      FACE* const face = faces_[side] = round.side_face(side_at(side));
      supports_[side] = outward_surface(face);
      coedges_[side] = owner ? side_coedge(owner, side_at(side)) : nullptr;
    }
    // The owner's parameters and parameter curves serve the march only if both its coedges lie in
    // the very faces that support the ball. Otherwise edge_ stays null and the guide comes from
    // the sections or an old spring.
    if (beside(left_support) && beside(right_support)) edge_ = owner;
    guide_ = working_curve();
    EDGE const* const along = edge_ ? edge_ : longest_spring();
    closed_ = along && along->start() == along->end();
    periodic_ = closed_ && guide_->periodic();
    // An edge gives its own range and a periodic guide its whole period. What is left is bounded
    // by the sections or, where these are missing, by the boxes of the faces.
    range_ = edge_ ? edge_->param_range() : periodic_ ? guide_->param_range() : range_between_sections();
    QEL_TRACE_ITEMS(blending_module_header, 30, "\n\nRange calculations:\n\tedge is ", edge_, "\n\tbeside_edge ",
                    edge_ != nullptr, " closed_edge ", closed_, " periodic_edge ", periodic_,
                    "\n\tspine range: ", range_, "\n\tworking curve: \t", *guide_, "\n\tleft surf is\n",
                    *supports_[left_support], "\n\tright surf is\n", *supports_[right_support]);
  }

  // False when there are too few points to fit.
  bool find_points(bool open_at_start, bool open_at_end) {
    // The guide's speed turns the length tolerance into a parameter length: at a speed of 2, the
    // range must be at least half of QELresabs. The march comes last in the test because it needs
    // a finite range.
    if (!range_.finite() || range_.length() < QELresabs / guide_->eval_deriv_len(0.0) || !march()) return false;
    if (!closed_ && (edge_ || !end_)) finish_end(at_end, open_at_end);
    // The march leaves its far end in front, ready for finish_end. From here on the list runs from
    // start to end, which close_ring and add_extension_boundaries rely on.
    std::ranges::reverse(points_);
    if (!periodic_ && (edge_ || !start_)) finish_end(at_start, open_at_start);
    if (periodic_) close_ring();
    add_extension_boundaries();
    if (blending_module_header.at_least(30)) print_off_sfsf_list(points_);
    return points_.size() >= 2;
  }

  off_sfsf_list const& points() const { return points_; }
  QELinterval const& range() const { return range_; }
  bool periodic() const { return periodic_; }
  bool concave() const { return concave_; }

 private:
  bool beside(int side) const { return coedges_[side] && coedges_[side]->face() == faces_[side]; }

  // Tries the guides in order of preference: the owner edge, a curve fitted between the two
  // sections, an old spring, and last the normal of the defining plane. It therefore never returns
  // null, even when fit_curve does.
  std::unique_ptr<curve> working_curve() const {
    std::unique_ptr<curve> guide;
    if (edge_) {
      guide = edge_->oriented_curve();
    } else if (start_ && end_) {
      guide = fit_curve(pos_from_segend(start_), dir_from_segend(start_, /*at_start=*/true, round_.convex()),
                        pos_from_segend(end_), dir_from_segend(end_, /*at_start=*/false, round_.convex()));
    }
    if (!guide) guide = curve_of_spring();
    if (guide) return guide;
    plane const section = round_.def_plane();
    return std::make_unique<straight>(section.root_point, section.normal);
  }

  // A face that is to be made again has old springs. It may turn so far that no line leads from end to end.
  EDGE const* longest_spring() const {
    EDGE const* longest = nullptr;
    if (!is_FACE(round_.owner())) return nullptr;
    for (EDGE const* edge : edges_of(round_.owner())) {
      bool const is_spring = edge->coedge(faces_[left_support]) || edge->coedge(faces_[right_support]);
      if (edge->geometry() && is_spring && (!longest || edge->length() > longest->length())) longest = edge;
    }
    return longest;
  }

  std::unique_ptr<curve> curve_of_spring() const {
    constexpr double beyond = 0.1;  // of its length, since the faces at its ends may have moved
    EDGE const* const spring = longest_spring();
    if (!spring) return nullptr;
    std::unique_ptr<curve> guide = spring->oriented_curve();
    plane const section = round_.def_plane();
    // The guide must run the way of the defining plane's normal, since the march takes the blend's
    // direction from it. The test is made at the foot of the plane's root point, where the two
    // belong together.
    if (dot(guide->eval_direction(guide->foot_param(section.root_point)), section.normal) < 0.0) guide->negate();
    // Read after the guide may have been turned round, since that can change its parameters as
    // well.
    QELinterval const range = guide->param_range();
    if (!guide->periodic()) extend_curve(*guide, enlarge_interval(range, beyond * range.length()));
    return guide;
  }

  QELinterval range_between_sections() const {
    // Where the guide passes the box round both faces. Each bound starts from this and is replaced
    // if the section at that end has a cross curve.
    QELinterval const in_faces =
        guide_->param_range(get_face_box(faces_[left_support]) | get_face_box(faces_[right_support]));
    auto const bound = [&](segend const* section, blend_end end) {
      double t = end == at_start ? in_faces.start_pt() : in_faces.end_pt();
      curve const* const across = cross_curve_of(section);
      if (!across) return t;
      plane const cut(pos_from_segend(section), dir_from_segend(section, end == at_start, round_.convex()));
      // A guide may meet the section's plane more than once, so the search starts from a point
      // near the wanted crossing. For a circular section that is its centre, where the spine
      // passes.
      QELposition point = is_ellipse(across) ? as<ellipse>(across)->centre : cut.root_point;
      pos_from_cur_sur(guide_.get(), &cut, QELbox::everywhere(), QELposition(point), NULL_REF, t, point);
      return t;
    };
    return QELinterval(interval_finite, bound(start_, at_start), bound(end_, at_end));
  }

  // ---- The march

  off_sfsf_pos next_point() const {
    // Starting from the neighbour, the solver has contacts that are already close. The first point
    // has none, so it is built from the supports, with the offsets negated: a convex blend of
    // radius 2 gets -2 on both sides.
    if (!points_.empty()) return points_.front().duplicate();
    return {
        supports_[left_support].get(), supports_[right_support].get(), -signed_radius_, -signed_radius_, guide_.get(),
        periodic_ ? nullptr : &range_};
  }

  // Finds the ball centre in the plane across the guide at t. The point is changed even when this
  // fails, so the caller must then throw it away.
  bool solve_across_guide(off_sfsf_pos& point, double t) {
    point.pos = guide_->eval_position(t);
    point.off_dir = -guide_->eval_direction(t);
    for (int const side : both_supports) {
      PCURVE const* const known = edge_ ? coedges_[side]->geometry() : nullptr;
      // The right coedge runs against the edge, so its parameter curve is read at -t. This needs
      // the guide to have the edge's own parameters, hence the test of edge_ above.
      if (known) point.sd[side].uv = known->equation().eval_position(side == left_support ? t : -t);
    }
    drop_unused_extensions(point);
    bool const solved = point.find_offset(t);
    // Done whether or not the solve succeeded, because an extension made on the way is kept in
    // extensions_ for later points.
    save_ext(point, extensions_);
    return solved;
  }

  bool march() {
    // Only an intcurve can be measured for its turning, and only if it is the owner edge itself.
    // Other guides get the least number.
    int const intervals =
        edge_ && is_intcurve(guide_.get()) ? intervals_along(as<intcurve>(*guide_).cur()) : least_intervals;
    int const last = periodic_ ? intervals - 1 : intervals;
    // With a section at the end alone, the march begins there, so that the first contacts are
    // known and the others follow from them.
    bool const backwards = end_ && !start_;
    // The end section is used as it stands if it is the only one or lies on the same faces as the
    // start section. Otherwise the last position is solved like those between.
    segend const* const closing = end_ && (!start_ || on_same_faces(start_, end_)) ? end_ : nullptr;
    std::optional<std::array<surf_data, 2>> previous;

    for (int count = 0; count <= last; ++count) {
      ORVOExceptionCheck();
      int const i = backwards ? last - count : count;
      double const t = range_.interpolate(static_cast<double>(i) / intervals);
      QEL_TRACE(blending_module_header, 30, "\ninitial data: i %d param %g", i, t);
      off_sfsf_pos point = next_point();
      if (segend const* const section = i == 0 ? start_ : i == last ? closing : nullptr) {
        point.param = t;
        set_values(point, *section, i == 0 ? at_start : at_end, !concave_, signed_radius_, faces_[left_support],
                   faces_[right_support]);
      } else if (!solve_across_guide(point, t)) {
        // A position that cannot be solved is left out and the march goes on from the last good
        // point. The fit has to do with those that remain.
        continue;
      }
      if (previous) follow_on(point, *previous);
      // Remembered apart from the list, because add_to_list may refuse a point, while the surface
      // parameters still have to be followed from one solved position to the next.
      previous = point.sd;
      // The order in which the list is built turns round with the march and again with concavity,
      // hence the inequality. Curvature is tested only for a point that was really added.
      if (add_to_list(point, points_, backwards != concave_, at_start, periodic_) &&
          !std::ranges::all_of(point.sd, curvature_ok)) {
        bl_sys_error(BL_BLEND_TOO_BIG, round_.owner());
      }
    }

    if (points_.empty() && start_ && end_) bl_sys_error(BL_GEOM_TOO_CMPLX, round_.owner());
    if (backwards) std::ranges::reverse(points_);
    // On a ring, the last points may have run past the first one. They are dropped from the front,
    // where the march put them, until the front lies behind the first point again. One point is
    // always left.
    while (periodic_ && points_.size() > 1 && behind(points_.front(), points_.back()) == concave_) {
      points_.erase(points_.begin());
    }
    std::size_t const sections = (start_ ? 1 : 0) + (end_ ? 1 : 0);
    // If there are no more points than sections, the march is taken to have found nothing of its
    // own, and there is nothing to fit between the ends.
    return !points_.empty() && points_.size() != sections;
  }

  static void follow_on(off_sfsf_pos& point, std::array<surf_data, 2> const& previous) {
    for (int const side : both_supports) check_surf_params(point.sd[side].uv, previous[side].uv, *previous[side].surf);
  }

  // Along the direction of `other`, which is that of the blend only if it is convex.
  static bool behind(off_sfsf_pos const& point, off_sfsf_pos const& other) {
    return dot(other.pos - point.pos, other.off_dir) > 0.0;
  }

  // ---- The ends

  COEDGE* lateral(int side, blend_end end) const {
    // The left coedge runs with the edge and the right one against it. At the start of the edge,
    // the neighbour is thus the previous coedge on the left but the next one on the right.
    return (side == left_support) == (end == at_start) ? coedges_[side]->previous() : coedges_[side]->next();
  }

  // Whether the lateral edge is tangent to the blended one in such a way that the spring does not cross it.
  bool runs_alongside(int side, blend_end end, bool open) const {
    COEDGE const* const coedge = lateral(side, end);
    bool const by_its_end = (side == left_support) == (end == at_start);
    QELunit_vector heading = by_its_end ? coedge_end_dir(coedge) : coedge_start_dir(coedge);
    // After this, heading is measured along the edge on both sides, so one pair of tests serves
    // left and right.
    if (side == right_support) heading = -heading;
    QELunit_vector const own = end == at_start ? edge_start_dir(edge_) : edge_end_dir(edge_);
    double const curvature = std::max((end == at_start ? edge_start_curv(edge_) : edge_end_curv(edge_)).len(),
                                      (by_its_end ? coedge_end_curv(coedge) : coedge_start_curv(coedge)).len());
    // The first test finds a lateral edge that doubles back beside the blended one. The second
    // finds one that carries the same blend smoothly onwards, which is no boundary unless the end
    // is open.
    return same_dir(own, -heading, curvature) ||
           (!open && same_blend(coedge->edge(), &round_) && same_dir(own, heading, curvature));
  }

  std::vector<boundary_intercept> intercepts_at(blend_end end, bool open) {
    std::vector<boundary_intercept> found;
    for (int const side : both_supports) {
      // A coedge that is its own neighbour forms a loop by itself, so there is no lateral edge for
      // the spring to meet.
      if (!beside(side) || (end == at_start && lateral(side, at_start) == coedges_[side])) continue;
      if (edge_ && runs_alongside(side, end, open)) continue;
      auto met = find_intercept(points_.front(), coedges_[side], extensions_,
                                (side == left_support) != (end == at_start), side, end == at_end, range_.mid_pt());
      if (met) found.push_back(std::move(*met));
    }
    return found;
  }

  VERTEX* end_vertex(bool at_start) const { return at_start ? edge_->start() : edge_->end(); }

  bool ends_in_patch(blend_end end) const {
    ATTRIB_VBLEND const* const patch = edge_ ? find_vblend_attrib(end_vertex(end == at_start)) : nullptr;
    return patch && patch->bl_v_prop() != bl_v_bi_blend && patch->bl_v_prop() != bl_v_roll_on;
  }

  // With just three edges at the vertex and neither lateral one blended, there is no other blend
  // to mitre with. run_through_end_face then goes on by one radius instead of two.
  bool cannot_be_mitred(blend_end end) const {
    return edge_ && num_edges_at_vertex(end_vertex(end == at_start)) == 3 && unblended(lateral(left_support, end)) &&
           unblended(lateral(right_support, end));
  }

  void finish_end(blend_end end, bool open) {
    if (points_.empty()) return;
    bool const increasing = (end == at_start) != concave_;
    std::vector<boundary_intercept> const met = intercepts_at(end, open);
    // How far the last one, which is the right one of two, lies beyond the first.
    double const lead =
        met.empty() ? 0.0 : (end == at_start ? -1.0 : 1.0) * (met.back().point.param - met.front().point.param);
    // An end that is neither open nor in a patch stops at the first boundary reached. With
    // intercepts at 9.5 on the left and 9.8 on the right of the far end, lead is 0.3 and the cut
    // is at 9.5.
    if (!open && !ends_in_patch(end)) {
      if (!met.empty()) cut_back_to((lead > 0.0 ? met.front() : met.back()).point, end);
      return;
    }
    // At an open end or in a patch the blend must reach past both boundaries, so both intercepts
    // join the list and nothing is cut off.
    for (boundary_intercept const& each : met) add_to_list(each.point, points_, increasing);
    if (!open) return;
    if (!met.empty()) run_through_end_face(lead > 0.0 ? met.back() : met.front(), end);
    make_mitre_extension(coedges_[end == at_start ? left_support : right_support], points_, increasing);
  }

  void cut_back_to(off_sfsf_pos const& stop, blend_end end) {
    auto const short_of_stop = [&](off_sfsf_pos const& point) {
      // A point is kept only if it is on the inner side of the stop both by parameter and in
      // space. One that coincides with the stop goes too, since the stop takes its place.
      return (end == at_start ? point.param >= stop.param : point.param <= stop.param) && point.pos != stop.pos &&
             (behind(point, stop) == concave_) == (end == at_start);
    };
    points_.erase(points_.begin(), std::ranges::find_if(points_, short_of_stop));
    // At the start, the stop is not put into an emptied list. The list then stays below two
    // points, and find_points reports that there is nothing to fit.
    if (end == at_end || !points_.empty()) points_.insert(points_.begin(), stop);
  }

  void run_through_end_face(boundary_intercept const& outermost, blend_end end) {
    // Works on a copy, as the intercept itself is already in the list and must stay where the
    // spring meets the boundary.
    off_sfsf_pos point = outermost.point.duplicate();
    drop_unused_extensions(point);
    COEDGE const* const beyond = outermost.coedge->partner();
    bool const increasing = (end == at_start) != concave_;
    double const clearance = (cannot_be_mitred(end) ? 1.0 : 2.0) * round_.radius();
    if (beyond && point.find_offset(beyond->face()->geometry()->equation(), increasing, clearance)) {
      add_to_list(point, points_, increasing);
    }
    save_ext(point, extensions_);
  }

  void close_ring() {
    // The fit needs the seam at both ends, so the first point is repeated one period later. If it
    // stands at 0 and the period is 6.28, the copy stands at 6.28, with surface parameters that
    // follow on from the last point.
    off_sfsf_pos again = points_.front().duplicate();
    again.param += range_.length();
    follow_on(again, points_.back().sd);
    points_.push_back(std::move(again));
  }

  void add_extension_boundaries() {
    for (auto const& extension : extensions_) {
      if (points_.empty()) return;
      double const from_start = extension->bnd().param - points_.front().param;
      double const to_end = points_.back().param - extension->bnd().param;
      // Only boundaries strictly between the end points are added, so the blend is not lengthened.
      // Each is inserted from the nearer end: with points from 0 to 10, a boundary at 3 goes in
      // from the start.
      if (from_start > 0.0 && to_end > 0.0)
        add_to_list(extension->bnd(), points_, !concave_, from_start < to_end ? at_start : at_end);
    }
  }

  ATTRIB_CONST_ROUND& round_;
  segend const* start_;
  segend const* end_;
  bool concave_;
  double signed_radius_;
  std::array<FACE*, 2> faces_{};
  std::array<std::unique_ptr<surface>, 2> supports_;
  std::array<COEDGE*, 2> coedges_{};  // Of the owner, whichever faces they lie in.
  EDGE* edge_ = nullptr;              // The owner, if it lies between the supports.
  std::unique_ptr<curve> guide_;
  bool closed_ = false;
  bool periodic_ = false;
  QELinterval range_;
  off_sfsf_list points_;
  extension_list extensions_;
};

// The tightest of the three limits holds, so a radius of 2 allows at most 0.002. QELresabs is
// applied last, as a floor that a very small radius cannot pass.
double fit_tolerance(off_sfsf_list const& points, double radius) {
  std::vector<QELposition> centres;
  for (off_sfsf_pos const& point : points) centres.push_back(point.pos);
  return std::max(QELresabs, std::min({bs3_curve_set_fitol(centres), QELresfit, fit_fraction * radius}));
}

// Turns marched points into curves, all over the range of the march, and a pipe.
class pipe_builder {
 public:
  pipe_builder(ATTRIB_CONST_ROUND const& round, round_marcher const& marcher)
      : round_(round),
        marcher_(marcher),
        range_(marcher.range()),
        fit_(marcher.points(), marcher.periodic(), marcher.concave(), fit_tolerance(marcher.points(), round.radius())) {
    QEL_TRACE(blending_module_header, 20, "\nstart tube spine interpolation\n");
    outcome const fitted = trap_errors([this] { fit_.fit(); });
    // A fit that fails on its own terms is reported as a blend that is too big. Other errors go on
    // unchanged through check_outcome.
    if (fitted.error_number() == CURVE_FIT_FAILED) bl_sys_error(BL_BLEND_TOO_BIG, round.owner());
    check_outcome(fitted);
  }

  ffblend_geom_ptr build() const {
    intcurve const spine = make_spine();
    std::array springs{make_spring(spine, left_support), make_spring(spine, right_support)};
    QEL_TRACE_ITEMS(blending_module_header, 30, " - spine is\n", spine, " - left spring is\n", springs[left_support],
                    " - right spring is\n", springs[right_support]);
    // Checked before the pipe is made, so that curves that fold or bend too sharply raise an error
    // instead of becoming a surface.
    check_curves(spine, springs);

    QEL_TRACE(blending_module_header, 20, "construct pipe surface\n");
    std::array<bs2_curve_ptr, 2> on_pipe;
    spline const pipe(new pipe_spl_sur(-offset(), spine, springs[left_support], springs[right_support],
                                       on_pipe[left_support], on_pipe[right_support]));
    QEL_TRACE_ITEMS(blending_module_header, 30, " - tube is\n", pipe);

    auto const spring_record = [&](int side) {
      intcurve& spring = springs[side];
      // The pipe can only be attached now, since it was itself built from the springs. Each
      // parameter curve on it is moved away here, so the record for a side can be made just once.
      static_cast<proj_int_cur&>(spring.own_int_cur()).set_other_surface(pipe, std::move(on_pipe[side]));
      std::unique_ptr<pcurve> const on_support = spring.pcur(2);
      stripc const across(spring, support(side), opt_ref<pcurve const>::from_pointer(on_support.get()));
      return point_cur(spring, QELinterval(interval_infinite), across, support(side));
    };
    return make_handle<ffblend_geom>(spring_record(left_support), spring_record(right_support), point_cur(spine),
                                     &pipe);
  }

 private:
  // Read from the first point, as all points share the marcher's two supports. The list must not
  // be empty, which find_points has ensured with its two points.
  surface const& support(int side) const { return *marcher_.points().front().sd[side].surf; }
  double offset() const { return marcher_.points().front().sd[left_support].offset; }

  // The fit has a range of its own. Spine, springs and feet are all brought to the range of the
  // march, so that one parameter names the same ball position on each.
  bs3_curve_ptr fitted_curve(int index) const {
    bs3_curve_ptr shape = fit_.obj_bs(index);
    bs3_curve_reparam(range_.start_pt(), range_.end_pt(), shape.get());
    return shape;
  }

  bs2_curve_ptr fitted_feet(int side) const {
    bs2_curve_ptr shape = fit_.par_bs(side);
    bs2_curve_reparam(range_.start_pt(), range_.end_pt(), shape.get());
    return shape;
  }

  // The supports come in the order that makes the cross product of their normals run with the spine.
  intcurve make_spine() const {
    // The subtraction relies on the two support indices being 0 and 1. The feet must be swapped
    // along with the surfaces.
    int const first = marcher_.concave() ? right_support : left_support, second = 1 - first;
    int const index = spine_int_interp::spine_curve;
    return intcurve(new off_int_cur(fitted_curve(index), fit_.obj_fitol(index), support(first), support(second),
                                    offset(), offset(), fitted_feet(first), fitted_feet(second)));
  }

  intcurve make_spring(intcurve const& spine, int side) const {
    int const index = spine_int_interp::spring_curve(side);
    return intcurve(new proj_int_cur(spine, range_, fitted_curve(index), fit_.obj_fitol(index), support(side),
                                     fitted_feet(side), false));
  }

  void check_curves(intcurve const& spine, std::array<intcurve, 2> const& springs) const {
    if (!check_blgeom_cvtr_ok(&springs[left_support], &springs[right_support], &spine, round_.radius(),
                              curvature_samples, range_.start_pt(), range_.end_pt())) {
      bl_sys_error(BL_BLEND_TOO_BIG, round_.owner());
    }
    auto const unfolded = [](curve const& each) { return quick_test_curve_ok(each, sharpest_control_turn); };
    // The further checks run only with the option on. The quick test covers spine and springs, and
    // the full one, for the spine alone, comes after it.
    if (bl_spine_check.on() && !(unfolded(spine) && std::ranges::all_of(springs, unfolded) && check_curve_ok(spine))) {
      QEL_TRACE(blending_module_header, 20, "Spine or spring curve is illegal\n");
      bl_sys_error(BL_BLEND_TOO_BIG, round_.owner());
    }
  }

  ATTRIB_CONST_ROUND const& round_;
  // Held by reference, like the supports reached through its points, so the marcher must outlive
  // the builder.
  round_marcher const& marcher_;
  QELinterval range_;
  spine_int_interp fit_;
};

}  // namespace

std::unique_ptr<curve> fit_curve(QELposition const& start, QELunit_vector const& start_dir, QELposition const& end,
                                 QELunit_vector const& end_dir) {
  // The chord runs from end back to start, so a direction that leads onwards has a negative
  // product with it.
  QELvector const chord = start - end, turn = cross(start_dir, end_dir);
  if (chord.is_zero()) return nullptr;
  QELposition const middle = interpolate(0.5, start, end);
  auto const line = [&] { return std::make_unique<straight>(middle, start_dir); };
  auto const cubic = [&] { return over_unit_range(bs3_curve_interp(std::array{start, end}, start_dir, end_dir)); };

  QELvector across = cross(chord, dot(start_dir, end_dir) > 0.0 ? start_dir + end_dir : start_dir - end_dir);
  // For a symmetric arc the sum of the directions is parallel to the chord and gives no normal,
  // but their cross product does. If that vanishes too, everything lies on one line, and only
  // directions that lead from start to end give a curve.
  if (across.is_zero()) across = turn;
  if (across.is_zero()) return dot(chord, start_dir) < 0.0 && dot(chord, end_dir) < 0.0 ? line() : nullptr;

  QELunit_vector const normal = normalise(across);
  QELunit_vector const start_side = normalise(cross(start_dir, normal)), end_side = normalise(cross(end_dir, normal));
  if (std::fabs(dot(chord, start_side)) < QELresabs && std::fabs(dot(chord, end_side)) < QELresabs) return line();
  // The directions are parallel but the ends are out of line, so the normals to them never meet in
  // a centre. Leaving here also keeps the divisions below away from zero.
  if (std::fabs(dot(turn, normal)) * chord.len() < QELresabs) return cubic();

  double const cosine = dot(start_side, end_side);
  // Where the normals to the two tangents meet. From (1,0) heading (0,1) to (0,1) heading (-1,0),
  // the cosine is 0 and the factor is -1, which puts the centre at (0,0).
  QELposition const centre =
      end + (dot(chord, end_side) - cosine * dot(chord, start_side)) / (1.0 - cosine * cosine) * end_side;
  double const radius = distance(centre, start);
  // It is an arc only if both ends are equally far from that centre. Otherwise the tangents are
  // joined by a conic.
  if (radius > QELresabs && std::fabs(distance(centre, end) - radius) < QELresabs) {
    auto arc = std::make_unique<ellipse>(centre, normal, radius * normalise(middle - centre));
    double const from = arc->param(start), to = arc->param(end);
    // The major axis points at the middle of the chord, so a quarter arc runs from -45 to 45
    // degrees. If the start comes out as 315, a full turn is taken off to keep the range
    // increasing.
    arc->limit({to < from ? from - QEL_TWO_PI : from, to});
    return arc;
  }

  // How far along each tangent the two meet.
  double const ahead = triple_product(end_dir, chord, turn) / turn.len_sq();
  double const back = -triple_product(start_dir, chord, turn) / turn.len_sq();
  // The tangents must meet ahead of the start and behind the end, or the conic would set out the
  // wrong way. From (0,0) heading (1,0) to (2,1) heading (0,1), the distances are 2 and 1 and the
  // corner is (2,0).
  if (std::min(ahead, back) < 10.0 * QELresabs) return cubic();
  return over_unit_range(bs3_curve_make_rho_conic(start, start + ahead * start_dir, end, 0.5));
}

ffblend_geom_ptr ATTRIB_CONST_ROUND::march_ffround_geometry(bool open_at_start, bool open_at_end, segend* start,
                                                            segend* end, ffblend_geom* spine) {
  if (bl_new_technology.count() != 0 && bl_new_technology.count() != 2) bl_sys_error(BL_NO_PIPES, owner());
  QEL_TRACE_ITEMS(blending_module_header, 20, "\nffblend_geom_march starting\n", "\n\towner ", owner(),
                  "\n\tleft face ", left_face(), "\n\tright face ", right_face(), "\n\tconvexity ",
                  cvxty() == bl_ed_undefined ? "undefined"
                  : convex()                 ? "convex"
                                             : "concave",
                  "\n\topen_at_start ", open_at_start, " open_at_end ", open_at_end, "\n\tstart_segend is ",
                  or_null(start), "\n\tend_segend is ", or_null(end));
  if (spine) QEL_TRACE_ITEMS(blending_module_header, 20, "\n\tspine supplied\n", *spine);

  // Tested before the marcher is built, since its constructor already does work on the faces. Null
  // means that no geometry was made, while a ball that does not fit raises an error instead.
  if (radius() < least_radius * QELresabs) return nullptr;
  round_marcher marcher(*this, start, end);
  if (marcher.find_points(open_at_start, open_at_end)) return pipe_builder(*this, marcher).build();
  QEL_TRACE(blending_module_header, 30, "\n\t blend_cur_rnd returning null (n_pnts %zu)", marcher.points().size());
  return nullptr;
}

}  // namespace qel
