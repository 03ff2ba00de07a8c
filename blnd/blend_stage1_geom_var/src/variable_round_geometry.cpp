// The geometry of a variable-radius round: the slices at its ends, those between them, and the surface through them.
#include <algorithm>
#include <functional>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom/approx_geometry_output.hpp"
#include "blnd/blend_stage1_geom_var/end_extension.hpp"
#include "blnd/blend_stage1_geom_var/envelope_choice.hpp"
#include "blnd/blend_stage1_geom_var/exact_surfaces.hpp"
#include "blnd/blend_stage1_geom_var/holdline_march.hpp"
#include "blnd/blend_stage1_geom_var/slice_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/blend_surfaces/list_of_contacts.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// In look_over a spline surface fitted more loosely than this many times QELresfit can be refused.
// A surface of another type is not measured against it.
constexpr double coarsest_fit = 100.0;     // in QELresfit
// With a range from 0 to 10 this takes 0.2 off at both ends, so the radius is tested from 0.2 to
// 9.8.
constexpr double unchecked_margin = 0.02;  // of the range, at each end

// One request. Steps answer 0, or the code of the message that says why there is no geometry.
class variable_round {
 public:
  variable_round(ATTRIB_VAR_BLEND& att, blend_end_sections const& sections) : att_(att), sections_(sections) {}

  // The order matters: swept() may be used only once prepare has answered 0, and settle_ends fills
  // kept_, which march_as_arcs needs later. A failure that will not change goes through impossible
  // and is cached, while one that a later request might cure goes through not_yet and leaves no
  // geometry behind.
  ffblend_geom_ptr build() {
    if (int const code = prepare()) return impossible(code);
    if (!att_.calibrate_radius(sections_.start, sections_.end)) return not_yet(VRBLN_NOT_CALIBRATED);
    if (variable_rounds_may_end_in_a_point() && swept().cross_section()->continuity() == section_slope_continuous)
      terminators_ = bl_find_terminator(&att_);
    for (auto const& found : {terminators_.start, terminators_.end}) {
      if (found) att_.contacts().add(*found);
    }
    if (held()) set_legal_range_for_hl_marching(held_as(), *att_.def_curve()->trans_curve(NULL_REF, att_.reversed()));
    // Taken before stop_at_sides_of_blends, because that can change the legal range from which
    // checked_range may work.
    QELinterval const checked = checked_range();
    apply(choose_envelope(att_, sections_));
    if (!att_.extend_rad()) return not_yet(BL_NO_CAP_EXTN);
    stop_at_sides_of_blends();
    if (int const code = settle_ends(att_, sections_, terminators_, kept_)) return impossible(code);

    // Slices are marched only where no exact surface is found.
    ffblend_geom_ptr geom = find_exact_geometry(att_);
    if (!geom) {
      int const code = march();
      // Arcs are a second try for an envelope only. If they fail as well, the code of the first
      // march is the one reported.
      if (code && (!swept().envelope() || !march_as_arcs())) return impossible(code);
      // The march can succeed and still leave too few slices, since bad ones may have been
      // dropped. A surface needs two at least.
      if (att_.contacts().count() < 2) return impossible(VRBLN_MARCH_FAILED);
      if (contact_passes_edge(att_)) return impossible(BL_CHAMFER_TOO_BIG);
      geom = att_.construct_geom();
      if (!geom) return impossible(VRBLN_NO_GEOMETRY);
    }
    // The cache gets the same object that look_over may still declare impossible, so a later
    // request sees that verdict too.
    att_.set_cached_geom(geom.get());
    look_over(*geom, checked);
    return geom;
  }

 private:
  // Dereferences without a test, so it must not be called before prepare has made the surface.
  var_blend_spl_sur& swept() const { return *att_.blend_splsur(); }
  bool held() const { return swept().radius_law().type() == VAR_RAD_HOLDLINE; }
  held_blend held_as() const { return {&swept(), {att_.left_face(), att_.right_face()}, att_.blended_edge()}; }

  // Stage one goes on with the other blends, and reports this one's message if it is needed after all.
  ffblend_geom_ptr impossible(int code) {
    // An empty geometry marked as impossible is cached, so that find_ffblend_geometry hands it out
    // again without repeating the work.
    ffblend_geom_ptr const geom = make_handle<ffblend_geom>();
    geom->declare_impossible();
    att_.set_cached_geom(geom.get());
    att_.set_error_mess(code);
    return geom;
  }
  // A later request may succeed.
  ffblend_geom_ptr not_yet(int code) {
    // Nothing is cached here, so the next request runs through build from the beginning.
    att_.set_error_mess(code);
    return nullptr;
  }

  int prepare() {
    if (int const code = att_.set_for_blending()) return code;
    bool const set_back = att_.setback_at_start() > 0.0 || att_.setback_at_end() > 0.0;
    // The setbacks must leave some of the blend between them. With the start set back to 6 and the
    // end to 4 nothing remains, and equal parameters are refused as well. A blend without an edge
    // is spared this test when only_edges_limit_setbacks() holds.
    if (set_back && (att_.blended_edge() || !only_edges_limit_setbacks()) &&
        att_.setback_param(/*at_start=*/true) >= att_.setback_param(/*at_start=*/false)) {
      return BL_SETBACK_TOO_LARGE;
    }
    // make_blend_surf leaves an existing surface in place, so approximations from an earlier
    // request have to be cleared here.
    if (att_.blend_splsur() && att_.blend_splsur()->has_approximating_curves()) swept().reset_approximations();
    att_.make_blend_surf();
    if (!att_.blend_splsur()) return VRBLN_NO_SURFACE;
    // End sections given with this request take precedence over an earlier calibration, and build
    // calibrates again with them.
    if (att_.calibrated() && (sections_.start || sections_.end)) att_.uncalibrate_radius();
    return 0;
  }

  // Where the finished surface must have a radius: the blend's own range, without its very ends.
  QELinterval checked_range() const {
    // A periodic curve is checked over the calibrated range as it is; otherwise that is cut down
    // to the blend's base range. For a held blend the legal range either narrows the result
    // further or, where the blend ends with its holdline and the legal range is bounded, the soft
    // range replaces it altogether.
    QELinterval const calibrated = att_.rad_param_range();
    QELinterval range = swept().def_curve().periodic()
                            ? calibrated
                            : att_.base_v_range(one_blend_serves_edges_between_the_same_faces()) & calibrated;
    if (held() && !held_blends_end_with_their_holdline()) range &= swept().legal_range();
    if (held() && held_blends_end_with_their_holdline() && !swept().legal_range().infinite())
      range = swept().soft_range();
    return enlarge_interval(range, -unchecked_margin * range.length());
  }

  // A choice of envelope is ignored unless envelopes_are_chosen_by_sequence(), and then the
  // surface keeps the setting it had. A choice of arcs takes effect in either case.
  void apply(envelope_choice choice) {
    if (choice == envelope_choice::arcs) swept().set_envelope(false);
    if (choice == envelope_choice::envelope && envelopes_are_chosen_by_sequence()) swept().set_envelope(true);
  }

  // A defining curve that ends on a spring of a blend beneath it ends this blend there too. Not so on a chamfer, which
  // goes on straight across its springs.
  void stop_at_sides_of_blends() {
    if (!variable_rounds_stop_beside_other_blends() || !CUR_is_intcurve(swept().def_curve())) return;
    std::unique_ptr<curve> const defining = swept().def_curve().make_copy();
    int_cur const& shape = as<intcurve>(*defining).get_int_cur();
    for (int side = 0; side < int_cur::side_count; ++side) {
      surface const* const beneath = shape.surf(side);
      if (!beneath || !(SUR_is_rb_blend(*beneath) || SUR_is_var_blend(*beneath))) continue;
      auto const* const variable = spl_sur_of<var_blend_spl_sur>(*beneath);
      if (variable && variable->cross_section()->continuity() == section_position_continuous) continue;
      // Sides count from 0 in this loop but from 1 in pcur.
      std::unique_ptr<pcurve> const on_it = defining->pcur(side + 1);
      for (blend_end const end : {at_start, at_end}) {
        double const t = end == at_start ? defining->param_range().start_pt() : defining->param_range().end_pt();
        std::optional<QELpar_pos> guess;
        // The parameter curve gives the foot search a starting point on the surface beneath.
        // Without one the search runs unguided.
        if (on_it) guess = on_it->eval_position(t);
        double const u =
            beneath->find_foot(defining->eval_position(t), guess ? opt_ref<QELpar_pos const>(*guess) : NULL_REF).uv.u;
        // The springs of the blend beneath lie at u = 0 and u = 1. An end at u = 0.5 is in the
        // middle of that blend and stays as it is, while one at u = 1 becomes a limit of the legal
        // range.
        if (std::fabs(u) > QELresnor && std::fabs(u - 1.0) > QELresnor) continue;
        swept().update_legal_range(t, end);
      }
    }
  }

  // ---- The slices between the ends

  int march() {
    if (!(held() ? march_holdline() : att_.march(QELresfit))) {
      // The march itself gives no reason for failing, so the slices it left are searched for one
      // that is too big. Those with a negative level hold no evaluated data and are passed over.
      bool const too_big = std::ranges::any_of(att_.contacts().slices(), [this](v_bl_contacts const& slice) {
        return slice.level >= 0 && swept().blend_too_big(slice);
      });
      return too_big ? BL_BLEND_TOO_BIG : VRBLN_MARCH_FAILED;
    }
    // Must come before check_slices, which may remove slices whose radii belong in the bounds.
    note_radii();
    int code = check_slices(bad_slices_are_dropped());
    // Dropped slices are forgiven if others remain and the first of them still has a radius on the
    // left. With an envelope the code stands, which sends build on to march_as_arcs.
    if (code && bad_slices_are_dropped() && att_.contacts().count() > 0 && !swept().envelope() &&
        att_.contacts().first()->radius[blend_left] >= QELresnor) {
      code = 0;
    }
    if (blending_module_header.at_least(40)) vbl_debug_slice(&att_);
    return code;
  }

  // Reads the left radius only. Without slices the interval stays empty and the bounds are left
  // alone.
  void note_radii() {
    QELinterval met;
    for (v_bl_contacts const& slice : att_.contacts().slices()) met |= slice.radius[blend_left];
    if (!met.empty()) swept().set_radius_bounds(met);
  }

  // Starts from a slice in the middle of the range and marches forward, then backward from the
  // same place. The second march is left out when the first has closed on itself.
  bool march_holdline() {
    list_of_contacts& slices = att_.contacts();
    if (swept().def_curve().periodic()) slices.remove_all();
    slices.set_tolerance(QELresnor);
    v_bl_contacts const* const middle = slices.add(swept().eval_springs(swept().v_range().mid_pt(), 1));
    if (!middle) return false;
    // A copy, so that both marches begin with the same values whatever the first one does to the
    // list.
    v_bl_contacts const start = *middle;
    holdline_result const forward =
        holdline_march(held_as(), start, slices, /*forward=*/true, /*find_discontinuities=*/true);
    return forward.marched &&
           (forward.closed ||
            holdline_march(held_as(), start, slices, /*forward=*/false, /*find_discontinuities=*/true).marched);
  }

  // The first fault decides, unless the bad slices are to be dropped.
  int check_slices(bool drop) {
    int found = 0;
    std::list<v_bl_contacts>& slices = att_.contacts().slices();
    for (auto it = slices.begin(); it != slices.end();) {
      // Fetched before the slice can be removed, as removal makes its own iterator invalid.
      auto const next = std::next(it);
      // When nothing is to be dropped, slices outside the calibrated range are not examined and
      // cannot fail the march.
      bool const counts = drop || att_.rad_param_range() >> it->v;
      int const code = counts ? fault_of(*it, next == slices.end() ? nullptr : &*next) : 0;
      if (!found) found = code;
      // With a good slice followed by two bad ones, the check stops at the first bad one and
      // leaves the list whole. When dropping, both bad ones go and the code of the first is
      // returned.
      if (code && !drop) break;
      if (code) att_.contacts().remove(&*it);
      it = next;
    }
    return found;
  }

  // Raises the slice in place before the other two tests. Their order settles which code is
  // reported for a slice with several faults. The last slice has no neighbour and passes null.
  int fault_of(v_bl_contacts& slice, v_bl_contacts const* next) {
    if (!swept().raise_level(slice, 1)) return VRBLN_BAD_SLICE;
    if (neg_rad_in_span(&att_, &slice, next)) return VRBLN_BAD_RADIUS;
    return swept().blend_too_big(slice) ? BL_BLEND_TOO_BIG : 0;
  }

  // Between the same ends, with plain arcs in place of an envelope that cannot be made.
  bool march_as_arcs() {
    list_of_contacts& slices = att_.contacts();
    // Must precede the calls of eval_springs, so that the end slices are evaluated anew as arcs.
    swept().set_envelope(false);
    slices.remove_all();
    for (v_bl_contacts const* const end : {&kept_.first, &kept_.last}) {
      v_bl_contacts const slice = swept().eval_springs(end->v, 1, end);
      slices.add(slice);
    }
    for (blend_end const which_end : {at_start, at_end}) {
      // Where an end has a closing slice, its arc takes the place of the first or last slice.
      if (!kept_.closing[which_end]) continue;
      v_bl_contacts const slice = swept().eval_springs(kept_.closing[which_end]->v, 1, &*kept_.closing[which_end]);
      which_end == at_start ? slices.set_first(slice) : slices.set_last(slice);
    }
    if (slices.count() < 2) return false;
    bool const held_now = held() && held_blends_end_with_their_holdline();
    // No slice is dropped this time: one fault inside the calibrated range is enough to give up.
    bool const made = (held_now ? march_holdline() : att_.march(QELresfit)) && check_slices(false) == 0;
    if (blending_module_header.at_least(40)) vbl_debug_slice(&att_);
    return made;
  }

  // ---- The result

  void reject(ffblend_geom& geom, int code) {
    att_.set_error_mess(code);
    geom.declare_impossible();
  }

  // A law without a radius function gives none beyond this edge's own supports, so the march tells.
  double least_radius(QELinterval const& checked) const {
    if (swept().radius_law().has_radius_function()) return swept().minimum_radius(checked, blend_left);
    std::list<v_bl_contacts> const& met = att_.contacts().slices();
    // Begins with the radius midway between the end slices, so there is a value even if no inner
    // slice lies in the checked range. With slices at 0, 2, 9 and 10 and a checked range from 0.2
    // to 9.8, the radii at 5, 2 and 9 are compared.
    double least = swept().radius(0.5 * (met.front().v + met.back().v), blend_left);
    for (v_bl_contacts const& slice : met) {
      bool const at_an_end = &slice == &met.front() || &slice == &met.back();
      if (!at_an_end && checked >> slice.v) least = std::min(least, slice.radius[blend_left]);
    }
    return least;
  }

  void look_over(ffblend_geom& geom, QELinterval const& checked) {
    bool const marched = SUR_is_spline(*geom.blend_surf);
    // The fit is judged only for a spline made without end sections. Forms other than functional
    // are included when loose_rounds_are_refused(), and held rounds can be exempted.
    if (loose_functional_rounds_are_refused() && marched && !sections_.start && !sections_.end &&
        (loose_rounds_are_refused() || att_.radius_form() == functional) &&
        !(held_rounds_may_fit_loosely() && att_.radius_form() == holdline) &&
        as<spline>(*geom.blend_surf).fitol() > coarsest_fit * QELresfit) {
      reject(geom, VRBLN_NO_GEOMETRY);
    }
    if (output_tvk_vr_blend_geom.on()) write_approx_geometry(geom.blend_surf.get());
    // A geometry already refused for its fit keeps that message.
    if (!geom.impossible()) {
      double const least = least_radius(checked);
      // For fixed_distance the sign does not count: a least value of -2 passes there as 2, but is
      // refused for the other forms.
      if ((att_.radius_form() == fixed_distance ? std::fabs(least) : least) < QELresabs) reject(geom, VRBLN_BAD_RADIUS);
    }
  }

  ATTRIB_VAR_BLEND& att_;
  // Either section may be null. Giving one leads to a new calibration and waives the test of the
  // fit.
  blend_end_sections const sections_;
  blend_terminators terminators_;
  // Filled by settle_ends and read by march_as_arcs, which rebuilds the ends from it after
  // emptying the list.
  kept_end_slices kept_;
};

}  // namespace

ffblend_geom_ptr ATTRIB_VAR_BLEND::find_ffblend_geometry(bool, bool, segend* start, segend* end, opt_ref<QELbox const>,
                                                         opt_ref<double>) {
  // This also returns a cached geometry that was declared impossible, whatever sections come with
  // the new request.
  if (cached_geom()) return cached_geom();
  return variable_round(*this, {start, end}).build();
}

// Answers 0 or a message code.
int ATTRIB_VAR_BLEND::set_for_blending() {
  if (!def_curve()) return VRBLN_NO_DEFINING_CURVE;
  // Acts when exactly one end of the chain is known, and gives both ends that edge. The second
  // call relies on the first: if only the end was set, seq_start_ has been filled from it by then.
  if (!seq_start_ != !seq_end_) set_edge_seq_start(seq_start_ ? seq_start_ : seq_end_), set_edge_seq_end(seq_start_);
  if (EDGE* const edge = blended_edge()) {
    // Without a known chain the edge forms one by itself.
    if (!seq_start_) {
      set_edge_seq_start(edge);
      set_edge_seq_end(edge);
    }
    if (v_range_.empty()) set_v_range(edge->param_range());
  } else if (v_range_.empty()) {
    // A blend without an edge takes its range from the defining curve, and fails if that has none
    // either.
    set_v_range(def_curve()->equation().param_range());
    if (v_range_.empty()) return VRBLN_NO_RANGE;
  }
  // A surface made under the other envelope setting is discarded, and make_blend_surf then builds
  // a new one in prepare.
  if (blend_splsur() && env_srf.on() != blend_splsur()->envelope()) set_blend_splsur(nullptr);
  return 0;
}

}  // namespace qel
