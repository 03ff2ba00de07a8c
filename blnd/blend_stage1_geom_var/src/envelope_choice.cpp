/*
 * Decides whether a variable blend is shaped as an envelope, by arcs, or left as it is. Blends
 * that are not circular or that run round a periodic curve get arcs at once, and one with no
 * smooth variable neighbour is settled by its radius form and owner. Otherwise the answer comes
 * from the whole sequence of edges or from a neighbour's surface, depending on the version
 * switches. The radius slope where blends join is what weighs in a sequence.
 */
#include "blnd/blend_stage1_geom_var/envelope_choice.hpp"

#include <algorithm>
#include <optional>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom_var/end_extension.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// A variable blend and the variable blends into which it runs smoothly.
class joined_blend {
 public:
  joined_blend(ATTRIB_VAR_BLEND& blend, blend_end_sections const& sections) : blend_(blend) {
    for (blend_end const end : {at_start, at_end}) {
      neighbours_[end] =
          entity_cast<ATTRIB_VAR_BLEND>(blend.find_next_smooth_blend(end == at_start, nullptr, sections.at(end)));
    }
  }

  ATTRIB_VAR_BLEND* neighbour(blend_end end) const { return neighbours_[end]; }
  bool alone() const { return !neighbours_.start && !neighbours_.end; }
  // A zero slope at the join does not count, nor does any slope at an end without a variable
  // neighbour.
  bool slopes_into_neighbour(blend_end end) const {
    return neighbours_[end] && !blend_.zero_end_rad_slope(end == at_start, QELresabs);
  }

  // The end at which a radius given as a function is larger; none if the function does not cover the edge.
  std::optional<bool> wider_end() const {
    EDGE const* const edge = blend_.blended_edge();
    bs2_curve_def const* const law = blend_.radius_bs2();
    if (blend_.radius_form() != functional || !edge || !law) return std::nullopt;
    curve const& defining = blend_.def_curve()->equation();
    start_and_end<double> radii;
    for (blend_end const end : {at_start, at_end}) {
      QELposition const vertex = end == at_start ? edge->start_pos() : edge->end_pos();
      QELposition foot;
      // A reversed blend runs against its defining curve, so the parameter changes sign before the
      // radius function is consulted.
      double const t = defining.point_perp(vertex, foot), v = blend_.reversed() ? -t : t;
      // Both vertices must lie on the defining curve and within the function's range, or the radii
      // could not be compared.
      if (!same_point(vertex, foot) || !(blend_.rad_param_range() >> v)) return std::nullopt;
      radii[end] = law->position(v).u;
    }
    // True stands for the start. Equal radii give false and so count as wider at the end.
    return radii.start > radii.end;
  }

 private:
  ATTRIB_VAR_BLEND& blend_;
  start_and_end<ATTRIB_VAR_BLEND*> neighbours_;
};

// All the blends of a sequence must agree, up to the first that has a constant radius.
envelope_choice choose_for_sequence(ATTRIB_VAR_BLEND& att, blend_end_sections const& sections) {
  blend_graph const* const graph = current_blend_graph();
  blend_edge const* const own = graph ? graph->find_edge(att.blended_edge()) : nullptr;
  if (!own || !own->seq) return envelope_choice::envelope;

  bool passed = false, arcs = false, envelope = false;
  for (blend_edge const* const each : own->seq->edges()) {
    passed |= each == own;
    auto* const blend = entity_cast<ATTRIB_VAR_BLEND>(find_ffblend_attrib(each->edge));
    if (!blend) {
      // A blend that is not variable splits the sequence. After the own edge it ends the walk;
      // before it, the call for arcs gathered so far is dropped.
      if (passed) break;
      arcs = false;
      continue;
    }
    // The sections describe the ends of the own blend only, so the others are examined without
    // any.
    joined_blend const joined(*blend, each == own ? sections : blend_end_sections());
    envelope |= joined.slopes_into_neighbour(at_start) || joined.slopes_into_neighbour(at_end);
    std::optional<bool> const wider = joined.wider_end();
    if (!wider || !joined.slopes_into_neighbour(*wider ? at_start : at_end)) continue;
    // The own blend's need for arcs settles the matter, whatever follows.
    if (each == own) return envelope_choice::arcs;
    arcs = true;
  }
  if (!passed) return envelope_choice::envelope;
  // Arcs outrank the envelope, and the blend stays as it is only if neither was called for.
  return arcs ? envelope_choice::arcs : envelope ? envelope_choice::envelope : envelope_choice::as_it_is;
}

}  // namespace

envelope_choice choose_envelope(ATTRIB_VAR_BLEND& att, blend_end_sections const& sections) {
  bool const sequences = envelopes_are_chosen_by_sequence();
  if (!att.is_circular() || att.blend_splsur()->def_curve().periodic()) return envelope_choice::arcs;
  joined_blend const joined(att, sections);
  if (joined.alone()) {
    if (!att.owner() || att.radius_form() == two_ends) return envelope_choice::envelope;
    return sequences ? envelope_choice::as_it_is : envelope_choice::arcs;
  }
  if (sequences && att.blended_edge()) return choose_for_sequence(att, sections);

  if (!entity_blends_follow_their_neighbours_envelope() || att.blended_edge()) return envelope_choice::envelope;
  for (blend_end const end : {at_start, at_end}) {
    var_blend_spl_sur const* const met = joined.neighbour(end) ? joined.neighbour(end)->blend_splsur() : nullptr;
    // The start is looked at first, so its neighbour decides when both have surfaces.
    if (met) return met->envelope() ? envelope_choice::envelope : envelope_choice::arcs;
  }
  return envelope_choice::envelope;
}

}  // namespace qel
