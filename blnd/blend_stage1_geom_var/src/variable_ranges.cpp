// Where a variable-radius blend runs on its defining curve, and how large it is there.
#include <algorithm>
#include <cfloat>
#include <cmath>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/numerics/cvec.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Works out which stretch of its defining curve a variable-radius blend covers, and the radius it
// has there. Positions from edges, neighbouring edges on a holdline or closing sections are turned
// into curve parameters, then ordered and unwrapped for closed curves. On a reversed blend v is
// minus the curve parameter, so results change sign on the way in and out. The setback and size
// queries start from the range found here, while blends closed by faces store theirs in v_range_,
// which also serves when no range can be had from the edge.
constexpr int constancy_samples = 7;

// Negating the interval also swaps its ends: 2 to 5 on the curve becomes -5 to -2 along the edge.
QELinterval along_edge(QELinterval const& on_curve, bool reversed) { return reversed ? -on_curve : on_curve; }

// ---- The span of other edges along a holdline

class holdline_span {
 public:
  holdline_span(curve const& path) : path_(path), range_(path.param_range()) {}

  // Of the edges beside this one in its loop that lie on the curve.
  QELinterval beside(COEDGE const* blended) const {
    // Starts inside out, so the first edge found sets both ends. Still empty after the loop if no
    // edge lies on the curve.
    QELinterval span(DBL_MAX, -DBL_MAX);
    for (COEDGE const* coedge = blended->next(); coedge && coedge != blended; coedge = coedge->next()) {
      bool whole_turn = false;
      QELinterval const own = span_of(coedge, whole_turn);
      span |= own;
      // One edge already covers the full period, so further edges could only stretch the span past
      // one turn.
      if (whole_turn) break;
    }
    return span;
  }

 private:
  std::optional<double> param_on_curve(QELposition const& position, QELposition& foot) const {
    double const t = path_.point_perp(position, foot);
    if ((position - foot).len_sq() >= QELresabs * QELresabs) return std::nullopt;
    return t;
  }

  QELinterval span_of(COEDGE const* coedge, bool& whole_turn) const {
    QELposition start_foot;
    QELposition end_foot;
    std::optional<double> start = param_on_curve(coedge_start_pos(coedge), start_foot);
    std::optional<double> end = param_on_curve(coedge_end_pos(coedge), end_foot);
    // Both ends of an edge must lie within QELresabs of the curve for it to count.
    if (!start || !end) return {};
    if (path_.periodic()) {
      double const period = path_.param_period();
      if ((start_foot - end_foot).len_sq() < QELresabs * QELresabs) {
        whole_turn = true;
        // The turn is placed so that it contains the middle of the curve's range. The small nudge
        // decides the tie for a start exactly at the middle, which would otherwise fit either end
        // of the interval.
        double const middle = range_.mid_pt() + QELresnor;
        start = reduce_to_range(QELinterval(middle - period, middle), period, *start);
        end = *start + period;
      } else if (at_seam(*start)) {
        // The seam has two parameters for one point, so the projection may have given the wrong
        // one.
        start = seam_beyond(coedge, *end);
      } else if (at_seam(*end)) {
        end = seam_beyond(coedge, *start);
      }
    }
    // Smaller value first, whichever way the coedge runs.
    return {std::min(*start, *end), std::max(*start, *end)};
  }

  bool at_seam(double t) const {
    return std::fabs(t - range_.start_pt()) < QELresnor || std::fabs(t - range_.end_pt()) < QELresnor;
  }
  // The end of the range that the coedge reaches, coming from the other parameter.
  double seam_beyond(COEDGE const* coedge, double other) const {
    // On a range of 0 to 10 with the other end at 8, a middle at 9 means that the edge runs up to
    // 10, and a middle at 4 that it runs down to 0.
    double const middle = path_.foot_param(coedge_mid_pos(coedge));
    return middle <= other ? range_.start_pt() : range_.end_pt();
  }

  curve const& path_;
  QELinterval range_;
};

// ---- The ends of an edge on the defining curve

struct edge_end {
  QELposition position;
  QELunit_vector direction;
};

struct edge_ends {
  edge_end start;
  edge_end end;
};

edge_end start_of(COEDGE const* coedge) { return {coedge_start_pos(coedge), coedge_start_dir(coedge)}; }

edge_ends ends_of(EDGE const* edge, bool extended) {
  // The extended range needs a current graph that knows the edge; otherwise the edge's own ends
  // serve.
  blend_graph const* const graph = extended ? current_blend_graph() : nullptr;
  if (blend_edge const* const run = graph ? graph->find_edge(edge) : nullptr) {
    bool const against = run->sense == REVERSED;
    // If the run goes against the edge, the two lookups trade places, so that the first result
    // still belongs to the edge's own start.
    return {start_of(run->left_coedge_actual(!against, against)), start_of(run->left_coedge_actual(against, !against))};
  }
  return {{edge_start_pos(edge), edge_start_dir(edge)}, {edge_end_pos(edge), edge_end_dir(edge)}};
}

// A chain that comes back to its first corner has both its ends there, as near to the corner as each other. The edge
// runs along only one of them.
double param_beside(BOUNDED_CURVE const& path, edge_end const& end) {
  constexpr double least_cosine = 0.7, farthest = 2.0;
  auto const runs_along = [&](double t) {
    // The sign is dropped, since the curve may run against the edge; 0.7 allows about 45 degrees
    // between them.
    return std::fabs(dot(path.cu().eval_direction(t), end.direction)) > least_cosine;
  };
  auto const away = [&](double t) { return distance(path.cu().eval_position(t), end.position); };
  double const foot = path.cu().foot_param(end.position);
  // The nearest point is good enough unless it lies on a bounded open curve that heads another way
  // there.
  if (path.cu().periodic() || !path.range().finite() || runs_along(foot)) return foot;
  for (double const t : {path.range().start_pt(), path.range().end_pt()}) {
    // A curve end may replace the foot if it is at most twice as far away: with the foot 1 away,
    // an end at 1.8 is taken and one at 2.5 is not.
    if (runs_along(t) && away(t) <= farthest * away(foot)) return t;
  }
  return foot;
}

// Where the curve crosses the plane square to the edge. Round a corner it may do so only far away, if at all.
double crossing_param(BOUNDED_CURVE const& path, edge_end const& end) {
  constexpr double farthest = 5.0;
  CVEC const beside(&path, param_beside(path, end));
  CVEC crossing = beside;
  crossing.relax_to_plane(end.position, end.direction);
  // If the nearby point is 2 from the end of the edge, a crossing up to 10 away is accepted. The
  // added tolerance keeps the test usable when that point lies on the end itself.
  bool const near = distance(crossing.P(), end.position) <= farthest * distance(beside.P(), end.position) + QELresfit;
  return near ? crossing.t() : beside.t();
}

QELinterval periodic_range(double start, double end, double middle, double period) {
  // The middle tells which of the two arcs is meant. With a period of 360, a start of 350, an end
  // of 20 and a middle of 5, the start becomes -10 and the range is -10 to 20. Ends that coincide
  // are then opened out to a full turn.
  start = reduce_to_range(QELinterval(middle - period, middle), period, start);
  end = reduce_to_range(QELinterval(middle, middle + period), period, end);
  while (end < start + QELresabs) end += period;
  while (end > start + period + QELresnor) end -= period;
  return {start, end};
}

// A closed curve that is not smooth at its seam may start and end there. The end of the edge that is nearer to the seam
// was then taken for the other end of the curve.
QELinterval open_range(double start, double end, QELinterval const& whole) {
  if (end <= start) {
    // On a curve from 0 to 10, a start of 10 with an end of 3 becomes 0 to 3, while a start of 4
    // with an end of 0 becomes 4 to 10.
    if (whole.end_pt() - start < end - whole.start_pt()) {
      start -= whole.length();
    } else {
      end += whole.length();
    }
  }
  return {start, end};
}

// ---- The sections that close a blend

std::optional<QELposition> position_of(segend const* section) {
  if (!section) return std::nullopt;
  // A position set on the spine comes first, then the middle of the cross edge, then that of the
  // cross curve.
  if (section->spine_set) return section->ref_pos;
  if (section->cross_sh_coed) return edge_mid_pos(section->cross_sh_coed->edge());
  if (!section->cross_curve) return std::nullopt;
  return section->cross_curve->eval_position(section->cross_curve->param_range().mid_pt());
}

}  // namespace

// Tries the holdline's neighbours first, then the simple cases that need no projection, and at
// last the planes square to the edge at its ends. The result is in the blend's own direction.
QELinterval ATTRIB_VAR_BLEND::v_range_from_edge(bool extended) const {
  EDGE const* const edge = blended_edge();
  CURVE const* const defining = def_crv_ ? def_crv_ : edge ? edge->geometry().get() : nullptr;
  // An interval that ends before it starts is empty, which tells base_v_range() to use the stored
  // range.
  if (!defining) return QELinterval(1.0, 0.0);
  curve const& path = defining->equation();
  QELinterval const whole = path.param_range();

  if (held_blends_end_with_their_holdline() && radius_form() == holdline && edge && edge->coedge() &&
      edge->coedge()->partner()) {
    for (COEDGE const* coedge : {edge->coedge(), edge->coedge()->partner()}) {
      QELinterval const span = holdline_span(path).beside(coedge);
      // Taken from the first side whose span is no longer than the stored range, so neighbours can
      // shorten the blend but not lengthen it.
      if (!span.empty() && span.length() - QELresnor < v_range_.length()) return along_edge(span, reversed_);
    }
  }

  if (!edge)
    return entity_blends_have_a_range_of_their_own() && !v_range_.empty() ? v_range_ : along_edge(whole, reversed_);
  if (CUR_is_ellipse(path) && radius_form() != holdline) return edge->param_range();
  // A closed edge has one vertex for both ends, so projecting them could not tell a full turn from
  // nothing.
  if (path.periodic() && edge->start() == edge->end()) return along_edge(whole, reversed_);

  BOUNDED_CURVE const bounded(&path, whole);
  edge_ends const ends = ends_of(edge, extended);
  double const sign = reversed_ ? -1.0 : 1.0;
  double const start = sign * crossing_param(bounded, ends.start);
  double const end = sign * crossing_param(bounded, ends.end);
  if (!path.periodic()) return open_range(start, end, along_edge(whole, reversed_));
  // On a periodic curve two ends bound two arcs; the middle of the edge picks the right one.
  double const middle = sign * crossing_param(bounded, {edge_mid_pos(edge), edge_mid_dir(edge)});
  return periodic_range(start, end, middle, path.param_period());
}

QELinterval ATTRIB_VAR_BLEND::base_v_range(bool extended) const {
  QELinterval const range = v_range_from_edge(extended);
  return range.empty() ? v_range_ : range;
}

void ATTRIB_VAR_BLEND::update_v_range_from_faces(segend* start, segend* end) {
  if (!def_curve()) return;
  // Comes before reverse() and the new range, so that both changes can be undone.
  backup();
  curve const& path = def_curve()->equation();
  plane const middle = def_plane();
  double const t_middle = path.param(middle.root_point);
  // Makes growing v follow the normal of the defining plane. The sign used below is read after
  // this, since reversing changes it.
  if ((dot(path.eval_deriv(t_middle), middle.normal) > 0.0) == reversed_) reverse();
  // Both faces are needed for the boxes that bound the search on the curve.
  if (!left_face() || !right_face()) bl_sys_error(BL_BLEND_TOO_BIG, owner());

  QELinterval const within = path.param_range(get_face_box(left_face()) | get_face_box(right_face()));
  auto const param_of = [&](segend const* section, blend_end which_end) {
    if (std::optional<QELposition> const position = position_of(section)) return path.foot_param(*position);
    if (!entity_blends_have_a_range_of_their_own()) return t_middle;
    // Without a section the blend runs to the limit of the faces' boxes. If that is 2 to 8 on a
    // reversed blend, its start takes 8 and its end 2, which gives v from -8 to -2.
    return (which_end == at_start) != reversed_ ? within.start_pt() : within.end_pt();
  };
  double const sign = reversed_ ? -1.0 : 1.0;
  double const from = sign * param_of(start, at_start);
  double to = sign * param_of(end, at_end);
  // Brings the end to within one turn after the start: with a period of 360, 300 and 40 become 300
  // and 400. Two equal parameters become a full turn.
  if (path.periodic()) {
    double const period = path.param_period();
    while (to < from + QELresnor) to += period;
    while (to > from + period + QELresnor) to -= period;
  }
  v_range_ = QELinterval(from, to);
}

// Gives the surface the range between the first and last contact slices. Returns false and changes
// nothing if there are fewer than two slices, no surface or next to no length.
bool ATTRIB_VAR_BLEND::calibrate_v_params() {
  if (contacts_.count() < 2 || !blend_splsur_) return false;
  double const from = contacts_.first()->v;
  double const to = contacts_.end()->v;
  if (to - from < QELresabs) return false;
  backup();
  blend_splsur_->set_v_range(from, to);
  return true;
}

double ATTRIB_VAR_BLEND::setback_param(bool at_start) {
  QELinterval const range = base_v_range();
  double const v = at_start ? range.start_pt() : range.end_pt();
  double const setback = setback_at(end_from_flag(at_start));
  // No setback leaves the end of the range as it is.
  if (setback <= 0.0) return v;
  curve const& path = def_curve()->equation();
  double const sign = reversed_ ? -1.0 : 1.0;
  if (EDGE const* const edge = blended_edge(); edge && edge->geometry()) {
    // The defining curve may be the path of the ball, which is shorter or longer than the edge.
    double const t = end_of_setback(edge, end_from_flag(at_start), setback);
    double const there = sign * crossing_param(BOUNDED_CURVE(&path, path.param_range()),
                                               {edge_param_pos(edge, t), edge_param_dir(edge, t)});
    double const turn = path.param_period();
    // A periodic curve has many parameters for this point. The one within a turn inwards is taken:
    // after v at the start, before it at the end.
    return turn > 0.0 ? reduce_to_range(at_start ? QELinterval(v, v + turn) : QELinterval(v - turn, v), turn, there)
                      : there;
  }
  // Where the curve stands still, a length cannot be turned into a parameter.
  if (path.eval_deriv_len(sign * v) < QELresnor) return v;
  // Without an edge the setback is measured along the defining curve. It goes inwards, which is
  // towards greater curve parameters at the start of a forward blend or the end of a reversed one.
  return sign * end_of_setback(path, sign * v, at_start == reversed_ ? -setback : setback);
}

double ATTRIB_VAR_BLEND::blend_size(bool at_start) const {
  // The surface knows its real radius, so the stored settings are read only while there is none.
  if (blend_splsur_) return blend_splsur_->end_radius(at_start);
  if (radius_form_ == two_ends) return std::max(0.0, at_start ? start_rad_ : end_rad_);
  if (radius_form_ != functional || !left_rad_fcn_) return 0.0;
  QELinterval const range = v_param_range();
  double const v = at_start ? range.start_pt() : range.end_pt();
  // Where the two sides differ, the larger radius counts: 3 on the left and 5 on the right give 5.
  // Negative values count as 0.
  return std::max({0.0, left_radius_bs2()->position(v).u, right_radius_bs2()->position(v).u});
}

double ATTRIB_VAR_BLEND::blend_size_at_vtx(bool at_start) const {
  EDGE const* const edge = blended_edge();
  CURVE const* const defining = def_crv_ ? def_crv_ : edge ? edge->geometry().get() : nullptr;
  std::unique_ptr<var_radius> const law = make_radius_object();
  // A negative size tells the caller that there is no curve or no radius law to ask.
  if (!defining || !law) return -1.0;
  QELinterval const whole = defining->equation().param_range();
  QELinterval const own = base_v_range();
  QELinterval const range = whole.empty() || !whole.finite() ? own : along_edge(whole, reversed_);
  // The law is spread over the whole curve but read at the blend's own ends. On a curve from 0 to
  // 10 with a blend from 2 to 8, the start radius is the law's value at 2. An unbounded curve
  // falls back on the blend's range.
  law->set_param_range(range.start_pt(), range.end_pt());
  return law->radius(at_start ? own.start_pt() : own.end_pt());
}

std::optional<double> ATTRIB_VAR_BLEND::is_constant_round() const {
  bs2_curve_def const* const function = radius_bs2();
  // Two different radii or a section that is not circular rule out a constant round, even if the
  // function never varies.
  if (!is_circular() || two_radii() || !function) return std::nullopt;
  double const radius = function->position(rad_range_.start_pt()).u;
  for (int i = 1; i <= constancy_samples; ++i) {
    double const v = rad_range_.interpolate(static_cast<double>(i) / constancy_samples);
    // Each sample is compared with the radius at the start, not with its neighbour, so a slow
    // drift cannot pass unnoticed. On a range of 0 to 7 the samples are at 1, 2 and so on up to 7.
    if (std::fabs(function->position(v).u - radius) > QELresabs) return std::nullopt;
  }
  return radius;
}

}  // namespace qel
