// Tying the radius of a variable-radius blend to the ends of its whole chain.
#include <algorithm>
#include <array>
#include <cmath>
#include <variant>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/ends_in_loops.hpp"
#include "blnd/blend_attrib/radius_functions.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1/end_mates.hpp"
#include "blnd/blend_stage1/rolling_ball_vertex.hpp"
#include "blnd/blend_stage1_geom_var/section_slices.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/stopped_ends.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"

namespace qel {

namespace {

// Newer defining curves are made long enough.
bool defining_curves_are_new() { return bl_new_def.count() > 0; }

double end_pt(QELinterval const& range, blend_end end) { return end == at_start ? range.start_pt() : range.end_pt(); }

// The speed of the defining curve at an end, so that slopes by its parameter become slopes by length.
double end_speed(ATTRIB_VAR_BLEND& blend, blend_end end) {
  // A vanishing tangent would make the slopes divide by nothing, so it counts as unit speed.
  double const speed = blend.def_crv_end_tan(end == at_start).len();
  return speed < QELresnor ? 1.0 : speed;
}

// ---- Where the radius ends

struct stays_as_it_was {};  // No blend at the end of the chain could tell.
struct ends_at {
  double param;
};
struct settled_by {
  ATTRIB_VAR_BLEND* other;  // Its own radius has to be calibrated first.
};
struct not_settled_yet {};  // A neighbour has to be made first.
using end_param = std::variant<stays_as_it_was, ends_at, settled_by, not_settled_yet>;

class end_param_finder {
 public:
  end_param_finder(ATTRIB_VAR_BLEND& blend, blend_end end, double old_param)
      : blend_(blend), end_(end), old_param_(old_param), vertex_(blend.end_vertex(end == at_start)) {}

  // Tries the sources for the end parameter from the most binding to the weakest: the blend at the
  // end of the chain, a variable neighbour, the section handed in, a slice already in the list,
  // the mate of a constant round, and last the vertex. The first that answers wins, so moving one
  // changes which parameter the radius is tied to.
  end_param look(segend* section) {
    EDGE* const edge = blend_.blended_edge();
    // The chain is stored in its own direction; for a reversed blend its start lies at the blend's
    // end.
    EDGE* const chain_end = (end_ == at_start) != blend_.reversed() ? blend_.edge_seq_start() : blend_.edge_seq_end();
    if (chain_end && chain_end != edge) return ask(find_var_ffblend_attrib(chain_end));

    next_ = blend_.find_next_smooth_blend(end_ == at_start);
    double const base = end_pt(blend_.base_v_range(), end_);
    if (is_ATTRIB_VAR_BLEND(next_)) return ends_at{base};
    if (std::optional<v_bl_contacts> const slice = slice_at(section, base)) return ends_at{close_with(*slice)};
    if (v_bl_contacts const* const found = blend_.end_slice(end_)) return ends_at{param_of_noted(*found)};
    if (is_ATTRIB_CONST_ROUND(next_)) {
      if (std::optional<double> const param = param_of_mate(base)) return ends_at{*param};
      // A constant round that this run has still to make offers no section to end at yet. The
      // answer makes find_radius_range fail with calibrated_ false, so the calibration can be
      // tried again later.
      bool const comes_later = !next_->support_stack() || !next_->support_stack()->narrow_support();
      if (comes_later && is_made_now(next_)) return not_settled_yet{};
    }
    return ends_at{param_at_vertex(base)};
  }

 private:
  end_param ask(ATTRIB_VAR_BLEND* other) const {
    if (!other) return stays_as_it_was{};
    if (!other->calibrated()) return settled_by{other};
    return ends_at{end_param_of(*other, blend_, end_)};
  }

 public:
  // Both run along one curve, perhaps in opposite directions.
  static double end_param_of(ATTRIB_VAR_BLEND const& other, ATTRIB_VAR_BLEND const& blend, blend_end end) {
    QELinterval const range = other.rad_param_range();
    // Negating turns a range from 2 to 5 into -5 to -2, so the start of one blend is read from the
    // end of the other.
    return end_pt(other.reversed() == blend.reversed() ? range : -range, end);
  }

 private:
  std::optional<v_bl_contacts> slice_at(segend* section, double base) const {
    if (!section) return std::nullopt;
    double near = base;
    if (section->spine_set && (sections_are_found_by_their_spine() || !blend_.owner())) {
      EDGE const* const edge = blend_.blended_edge();
      COEDGE const* const left = side_coedge(edge, left_side);
      COEDGE const* const right = side_coedge(edge, right_side);
      bool const own_faces =
          left && right && left->face() == blend_.left_face() && right->face() == blend_.right_face();
      curve const& path = blend_.blend_splsur()->def_curve();
      // The foot of the section's spine point tells near which parameter to look for the slice.
      // The end of the blend's range serves as a hint only where the edge lies between the blend's
      // own faces.
      near = path.foot_param(section->spine_pos, own_faces ? opt_ref<double const>(base) : NULL_REF);
    }
    return vbl_slice_from_segend(section, 1, end_ == at_start, &blend_, near, blend_.end_slice(end_));
  }

  // On a ring, within a turn of the slice at the other end.
  double close_with(v_bl_contacts slice) {
    curve const& path = blend_.blend_splsur()->def_curve();
    double const period = path.param_period();
    v_bl_contacts const* const other = blend_.end_slice(opposite(end_));
    if (period > 0.0 && other) {
      // At the end, a slice must not lie before the one at the start: with a period of 10 and a
      // start slice at 3, a slice found at 1 moves to 11. At the start, with the end slice at 12,
      // the lowest place allowed is 2, so one found at 13 moves to 3. The tolerance keeps a slice
      // a hair below the bound from being sent on by a whole turn.
      double const low = end_ == at_start ? other->v - period : other->v;
      slice.v += period * std::ceil((low - QELresnor - slice.v) / period);
    }
    double const v = slice.v;
    note(slice);
    if (period > 0.0) blend_.contacts().adjust_for_periodicity(path.param_range());
    return v;
  }

  void note(v_bl_contacts const& slice) const {
    end_ == at_start ? blend_.contacts().set_first(slice) : blend_.contacts().set_last(slice);
  }

  std::optional<double> param_of_mate(double base) const {
    blend_graph const* const graph = current_blend_graph();
    if (!graph || !graph->all_imp_atts()) return std::nullopt;
    std::unique_ptr<segend> const mate =
        find_edge_mate(coedge_leaving(blend_.blended_edge(), end_), *graph->all_imp_atts(), true);
    if (!mate) return std::nullopt;
    return v_param_from_segend(*mate, end_, *blend_.blend_splsur(), base);
  }

  // Beyond a cusp, the next round may be of the other convexity, and so be made by another run.
  static bool is_made_now(ATTRIB_FFBLEND* blend) {
    blend_graph const* const graph = current_blend_graph();
    return !graph || !graph->all_imp_atts() || graph->all_imp_atts()->contains(blend);
  }

  // An attempt at the calibration that failed at the other end leaves the slice at a vertex blend behind.
  double param_of_noted(v_bl_contacts const& slice) const {
    return vtx_blnd_simple.on() && !next_ && blend_.vtx_is_blended(end_ == at_start) ? old_param_ : slice.v;
  }

  double param_at_vertex(double base) const {
    // A chamfer by ranges lends its surface to a constant one, which finds its own sections at a vertex blend.
    if (!blend_.vtx_is_blended(end_ == at_start) || next_ || blend_.radius_form() == fixed_distance) return base;
    std::optional<v_bl_contacts> const slice = blend_.get_vert_blend_slice(end_ == at_start);
    if (!slice) return base;
    // The slice goes into the list only if the vertex blend closes this end; the parameter is
    // returned either way.
    if (closes_at(coedge_leaving(blend_.blended_edge(), end_))) note(*slice);
    return vtx_blnd_simple.on() ? old_param_ : slice->v;
  }

  // A ball that rolls round the corner on the largest of three blends leaves that one's end free, unless a setback
  // holds it.
  bool closes_at(COEDGE* leaving) const {
    // The end counts as closed unless rolling-ball corners are on, three edges meet here and this
    // is the distinguished one. The neighbours below are the blends on the other two edges.
    if (!v_blend_opt_rb.on() || !leaving || num_edges_at_vertex(vertex_) != 3) return true;
    if (!rb_vbl_distinguished_edge(leaving)) return true;
    COEDGE const* const arriving = leaving->previous();
    COEDGE const* const next = leaving->partner()->next();
    ATTRIB_FFBLEND const* const neighbours[] = {find_ffblend_attrib(arriving->edge()),
                                                find_ffblend_attrib(next->edge())};
    if (is_ATTRIB_VAR_BLEND(neighbours[0]) && is_ATTRIB_VAR_BLEND(neighbours[1])) return true;
    ATTRIB_VBLEND const* const corner = find<ATTRIB_VBLEND>(vertex_);
    if (cuspate(vertex_) || (corner && corner->bl_v_auto() == bl_v_auto_linear)) return false;
    // One positive setback among the three blends is enough to hold the end. An arriving coedge
    // has the vertex at its edge's end when forward and a leaving one at its start, hence the
    // opposite tests of sense.
    return blend_.setback_at(end_) > 0.0 || !neighbours[0] || !neighbours[1] ||
           neighbours[0]->setback_at(arriving->sense() == REVERSED ? at_start : at_end) > 0.0 ||
           neighbours[1]->setback_at(next->sense() == FORWARD ? at_start : at_end) > 0.0;
  }

  ATTRIB_VAR_BLEND& blend_;
  blend_end end_;
  double old_param_;
  VERTEX* vertex_;
  ATTRIB_FFBLEND* next_ = nullptr;
};

// ---- The slope of the radius

// Whether a part of their edges stays sharp at the common end, so that neither blend takes over from the other.
bool have_stop_between(ATTRIB_FFBLEND const& blend, ATTRIB_FFBLEND const& next, VERTEX const* vertex) {
  return stopped_rounds_keep_their_law() &&
         std::ranges::any_of(std::array{blend.blended_edge(), next.blended_edge()},
                             [&](EDGE const* edge) { return edge && stops_short_of(vertex, edge); });
}

// The slope at which a smooth neighbour takes the radius over.
std::optional<double> find_end_slope(ATTRIB_VAR_BLEND& blend, blend_end end) {
  bool next_at_start = false;
  ATTRIB_FFBLEND* const next = blend.find_next_smooth_blend(end == at_start, &next_at_start);
  // No slope is asked for where the radius is not handed over: the end is then left free, which
  // differs from a slope of zero.
  if (next && have_stop_between(blend, *next, blend.end_vertex(end == at_start))) return std::nullopt;
  if (is_ATTRIB_CONST_ROUND(next)) return 0.0;
  auto* const variable = entity_cast<ATTRIB_VAR_BLEND>(next);
  if (!variable || blend.same_blend(variable)) return std::nullopt;

  double const own_speed = end_speed(blend, end);
  double const next_speed = end_speed(*variable, end_from_flag(next_at_start));
  if (variable->calibrated()) {
    // Slopes are carried over by length, not by parameter: a neighbour's slope of 0.2 at speed 2
    // is 0.1 by length, and 0.4 at this blend's speed of 4. Where two starts or two ends meet, the
    // parameters run in opposite directions and the sign changes.
    double const slope = variable->eval_end_rad_slope(next_at_start) * own_speed / next_speed;
    return (end == at_start) == next_at_start ? -slope : slope;
  }
  // A neighbour without a calibrated law offers only its end radii, so one slope is chosen from
  // the rises on both sides of the joint. Both are measured in the same direction, out of this
  // blend into the next: radii of 1, then 2 at the joint, then 5 give rises of 1 and 3. The
  // lengths are true lengths, and the result is turned back into a slope by this blend's parameter
  // below.
  double const own_rise = blend.eval_end_radius(end == at_start) - blend.eval_end_radius(end == at_end);
  double const next_rise = variable->eval_end_radius(!next_at_start) - variable->eval_end_radius(next_at_start);
  double const slope = set_mid_slope(own_rise, next_rise, own_speed * blend.rad_param_range().length(),
                                     next_speed * variable->v_param_range().length());
  return own_speed * (end == at_start ? -slope : slope);
}

// ---- Neighbours over which an older defining curve is extended

struct curve_neighbour {
  ATTRIB_FFBLEND* blend = nullptr;
  bool at_start = false;  // The end of its edge that is at the joint.

  explicit operator bool() const { return blend && blend->blended_edge(); }
  ATTRIB_VAR_BLEND* variable() const { return entity_cast<ATTRIB_VAR_BLEND>(blend); }
  curve const& path() const {
    return variable() ? variable()->def_curve()->equation() : blend->blended_edge()->geometry()->equation();
  }
  QELinterval v_range() const { return variable() ? variable()->base_v_range() : blend->blended_edge()->param_range(); }
  // In the direction of the underlying curve, unlike v_range, since this one cuts a piece out of
  // path().
  QELinterval path_range() const {
    if (variable()) return variable()->reversed() ? -v_range() : v_range();
    return blend->blended_edge()->curve_range();
  }
};

curve_neighbour neighbour_beyond(ATTRIB_VAR_BLEND& blend, blend_end end) {
  EDGE const* const chain_end = (end == at_start) != blend.reversed() ? blend.edge_seq_start() : blend.edge_seq_end();
  curve_neighbour neighbour;
  // Within a chain the next edge belongs to the same radius law, so only a blend at the end of its
  // chain gets a neighbour; otherwise the result is empty.
  if (chain_end == blend.blended_edge()) {
    neighbour.blend = blend.find_next_smooth_blend(end == at_start, &neighbour.at_start);
  }
  return neighbour;
}

// What is kept of the defining curve when the neighbours' curves are put to its ends.
QELinterval kept_range(ATTRIB_VAR_BLEND const& blend, curve const& path, bool before, bool after) {
  QELinterval const whole = path.param_range();
  QELinterval const own = blend.base_v_range();
  double low = before ? own.start_pt() : whole.start_pt();
  double high = after ? own.end_pt() : whole.end_pt();
  if (before && !after && path.closed()) high = 0.5 * (own.end_pt() + whole.end_pt());
  if (after && !before && path.closed()) low = 0.5 * (own.start_pt() + whole.start_pt());
  return {low, high};
}

}  // namespace

// Finds the range over which the radius law runs, unless it is known from an earlier call, and
// then stretches the radius functions and the surface's law over it. The slopes come last, since
// they need the final range. On failure the functions keep their old parameters.
bool ATTRIB_VAR_BLEND::calibrate_radius(segend* start, segend* end) {
  backup();
  if (!calibrated_ && !find_radius_range(start, end)) return false;
  for (clone_ptr<bs2_curve_def>* const function : {&left_rad_fcn_, &right_rad_fcn_}) {
    if (*function) (*function)->reparam(rad_range_.start_pt(), rad_range_.end_pt());
  }
  if (blend_splsur_) blend_splsur_->calibrate_radius(rad_range_.start_pt(), rad_range_.end_pt());
  if (radius_form_ == two_ends && edge_seq_start() == edge_seq_end()) match_slopes_of_neighbours();
  return true;
}

bool ATTRIB_VAR_BLEND::find_radius_range(segend* start, segend* end) {
  make_blend_surf();
  if (!blend_splsur_) return false;
  if (blend_splsur_->def_curve().closed() && !defining_curves_are_new()) {
    rad_range_ = blend_splsur_->def_curve().param_range();
    return calibrated_ = true;
  }
  if (!extend_def_crv()) return false;
  // A radius that follows from a holdline has no ends to look for, so rad_range_ stays as it is.
  if (blend_splsur_->radius_law().type() == VAR_RAD_HOLDLINE) return calibrated_ = true;
  // The sections at the ends are looked for with the radii that the ends have.
  QELinterval const along_edge = base_v_range();
  blend_splsur_->calibrate_radius(along_edge.start_pt(), along_edge.end_pt());

  // The old range is the fallback for an end whose answer gives no parameter.
  start_and_end<double> params{rad_range_.start_pt(), rad_range_.end_pt()};
  start_and_end<end_param> answers;
  // Both ends are examined before a neighbour is calibrated, so that the second search does not
  // depend on what the first sets off.
  for (blend_end const which_end : {at_start, at_end}) {
    answers[which_end] =
        end_param_finder(*this, which_end, params[which_end]).look(which_end == at_start ? start : end);
  }
  // Set first, so that a neighbour which needs this blend in turn does not come back here.
  calibrated_ = true;
  for (blend_end const which_end : {at_start, at_end}) {
    end_param const& answer = answers[which_end];
    // The flag was raised only to break the recursion and must come down again on failure;
    // otherwise the next call would skip the search and use a range that was never found.
    if (std::holds_alternative<not_settled_yet>(answer)) return calibrated_ = false;
    if (auto const* const known = std::get_if<ends_at>(&answer)) params[which_end] = known->param;
    if (auto const* const asked = std::get_if<settled_by>(&answer)) {
      // The other blend finds its own end sections, as those at hand belong to this one.
      if (!asked->other->calibrate_radius(nullptr, nullptr)) return calibrated_ = false;
      params[which_end] = end_param_finder::end_param_of(*asked->other, *this, which_end);
    }
  }
  rad_range_ = QELinterval(params.start, params.end);
  return true;
}

// A radius that is given at its two ends alone may leave them at a slope.
void ATTRIB_VAR_BLEND::match_slopes_of_neighbours() {
  radius_end_slopes const slopes{find_end_slope(*this, at_start), find_end_slope(*this, at_end)};
  // With both ends free the law given by the two radii stands.
  if (!slopes.start && !slopes.end) return;
  bs2_curve_ptr function =
      bs2_rad_from_hermite(eval_end_radius(/*at_start=*/true), eval_end_radius(/*at_start=*/false), slopes, rad_range_);
  if (!function) return;
  // The fitted function replaces the two end radii as the law, so the surface has to be calibrated
  // once more afterwards.
  set_radius(functional, std::move(function));
  blend_splsur_->calibrate_radius(rad_range_.start_pt(), rad_range_.end_pt());
}

bool ATTRIB_VAR_BLEND::extend_def_crv() {
  // True here means that nothing needs extending, not that something was extended.
  if (defining_curves_are_new() || !blended_edge() || blend_splsur_->def_curve().periodic()) return true;
  curve_neighbour const before = neighbour_beyond(*this, at_start);
  curve_neighbour const after = neighbour_beyond(*this, at_end);
  if (!before && !after) return true;

  backup();
  curve const& path = blend_splsur_->def_curve();
  QELinterval const kept = kept_range(*this, path, static_cast<bool>(before), static_cast<bool>(after));
  // Works on separate curves and hands the result over at the end, because path refers to the
  // curve that set_def_curve replaces.
  bs3_curve_ptr longer = bs3_curve_make_cur(path, kept.start_pt(), kept.end_pt(), QELresfit);
  for (curve_neighbour const* const neighbour : {&before, &after}) {
    if (!*neighbour) continue;
    QELinterval const range = neighbour->path_range();
    bs3_curve_ptr piece = bs3_curve_make_cur(neighbour->path(), range.start_pt(), range.end_pt(), QELresfit);
    // A piece that cannot be connected is left out, and the curve built so far is kept.
    if (bs3_curve_ptr joined = bs3_curve_connect(longer, piece)) longer = std::move(joined);
  }
  blend_splsur_->set_def_curve(intcurve(std::move(longer)));
  return true;
}

bool ATTRIB_VAR_BLEND::extend_rad() {
  if (defining_curves_are_new()) return true;
  // The neighbours' laws are attached to the ends of this blend's range, so that range has to be
  // settled first.
  if (!calibrated_) return false;
  curve const& path = blend_splsur_->def_curve();
  if (!blended_edge() || path.periodic() || !CUR_is_intcurve(path)) return true;

  QELinterval const own_radii = rad_range_;
  QELinterval const whole = path.param_range();
  start_and_end<curve_neighbour> const beyond{neighbour_beyond(*this, at_start), neighbour_beyond(*this, at_end)};
  QELinterval const kept = kept_range(*this, path, static_cast<bool>(beyond.start), static_cast<bool>(beyond.end));
  // The law is extended in a copy, so leaving early with false keeps the surface's own law as it
  // was.
  std::unique_ptr<var_radius> law = blend_splsur_->radius_law().copy();
  bool changed = false;
  for (blend_end const end : {at_start, at_end}) {
    curve_neighbour const& neighbour = beyond[end];
    if (!neighbour.blend) continue;
    std::unique_ptr<var_radius> other;
    QELinterval radii = neighbour ? neighbour.v_range() : QELinterval();
    if (ATTRIB_VAR_BLEND* const variable = neighbour.variable()) {
      if (!variable->calibrate_radius(nullptr, nullptr)) return false;
      radii = variable->rad_param_range();
      other = variable->make_radius_object();
    } else if (auto const* const round = entity_cast<ATTRIB_CONST_ROUND>(neighbour.blend)) {
      other = std::make_unique<var_rad_two_ends>(round->radius(), round->radius());
    }
    // A neighbour has to have an edge and be either variable or constant; the law cannot be
    // carried on over another kind.
    if (!other || !neighbour) return false;
    // Where two starts or two ends meet, the neighbour's law runs the other way and has to be
    // turned round before it is joined.
    if (neighbour.at_start == (end == at_start)) other->reverse();
    double const beyond_kept = end == at_start ? kept.start_pt() - whole.start_pt() : whole.end_pt() - kept.end_pt();
    // Scales the stretch of curve beyond the kept part by the ratio of the neighbour's radius
    // range to its curve range. A stretch of 5 with ranges of 12 and 10 gives 6, so for an own
    // range that starts at 2 the neighbour's law is laid over -4 to 2 and meets it without a gap.
    double const length = beyond_kept * radii.length() / neighbour.v_range().length();
    if (end == at_start) {
      other->set_param_range(own_radii.start_pt() - length, own_radii.start_pt());
    } else {
      other->set_param_range(own_radii.end_pt(), own_radii.end_pt() + length);
    }
    // The law with the lower parameters goes first.
    std::unique_ptr<var_radius> joined =
        end == at_start ? var_radius_connect(*other, *law) : var_radius_connect(*law, *other);
    if (!joined) continue;
    law = std::move(joined);
    changed = true;
  }
  if (changed) blend_splsur_->set_radius(std::move(law));
  return true;
}

void ATTRIB_VAR_BLEND::limit_radius_to_edge() {
  EDGE* const edge = blended_edge();
  // Makes a blend that shared its radius with a chain stand alone, by cutting its part out of the
  // common function. This relies on rad_range_ having been found already. A blend that is not
  // circular, has two radii or no radius function, or already forms a chain of just its edge is
  // left unchanged.
  if (!is_circular() || two_radii() || !radius_bs2() || (seq_start_ == seq_end_ && seq_start_ == edge)) return;
  set_edge_seq_start(edge);
  set_edge_seq_end(edge);
  set_radius(functional, bs2_curve_subset(radius_bs2(), rad_range_));
}

}  // namespace qel
