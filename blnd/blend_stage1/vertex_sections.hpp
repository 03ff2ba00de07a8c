// Building the section that closes an edge blend at a vertex blend, once its place has been chosen.
//
// Cross curves run from the own side of the leaving blend to its far side.
#pragma once

#include <memory>
#include <optional>

#include "blnd/blend_stage1/leaving_blend.hpp"
#include "blnd/blend_stage1/spring_crossings.hpp"

namespace qel {

struct spine_station {
  double t = 0.0;
  QELposition point;
  QELunit_vector tangent;
};

spine_station station_nearest(curve const& spine, QELposition const& point, opt_ref<double const> guess = NULL_REF);

// What one side of the blend has to offer.
struct section_candidates {
  std::optional<QELposition> crossing;  // With the neighbour's spring.
  bool usable = false;                  // It was found, and lies within the spine's range.
  spine_station at_crossing;
  spine_station at_setback;
};

enum class section_choice { none, cc, cw, setback, oblique, rolling_ball_vbl };

struct section_plan {
  section_candidates own;
  section_candidates far;
  bool crossings_differ = true;  // They are not abreast of one point of the spine.
  section_choice choice = section_choice::none;

  section_candidates& side(bool is_own) { return is_own ? own : far; }
  section_candidates const& side(bool is_own) const { return is_own ? own : far; }
};

std::unique_ptr<segend> make_planned_section(leaving_blend const& blend, ffblend_geom* geom, section_plan const& plan);

// The section of a variable-radius blend that has its own slice at this end. May be null.
struct v_bl_contacts;
std::unique_ptr<segend> make_end_slice_section(leaving_blend const& blend, ffblend_geom* geom,
                                               v_bl_contacts const& slice);

// Brings `uv` within half a period of the reference.
void fix_up_period(surface const& sf, QELpar_pos const& reference, QELpar_pos& uv);

// A curve on the blend surface that is straight in its parameters. On a plane it is a line, and has no pcurve.
struct slanted_curve {
  std::unique_ptr<curve> shape;
  std::unique_ptr<pcurve> on_blend;
};

slanted_curve make_slanted_curve(surface const& sf, QELposition const& from, QELposition const& to,
                                 opt_ref<QELpar_pos const> from_guess = NULL_REF,
                                 opt_ref<QELpar_pos const> to_guess = NULL_REF);

}  // namespace qel
