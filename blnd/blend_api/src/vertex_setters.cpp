/*
 * Checks the settings for a blend at a vertex, journals the call and stores them on the vertex.
 * The three calls differ in who decides on the setback: the first takes it from the caller, while
 * the two automatic ones have none to pass on.
 */
#include "blnd/blend_api/vertex_setters.hpp"

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_attrib/vertex_blend_setting.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/model/value_checks.hpp"

namespace qel {

namespace {

// The upper limit holds for api_set_vblend alone. The automatic calls only ask that the bulge is
// not negative.
constexpr double max_bulge = 2.0;

// An enumeration can carry a number that has no name, so both values are looked up in their maps
// before they are stored.
void check_kind(bl_continuity continuity, bl_v_property property) {
  check_named(continuity, continuity_map, "continuity");
  check_named(property, bl_v_prop_map, "property");
}

void check_automatic(VERTEX const* vertex, double bulge, bl_continuity continuity, bl_v_property property) {
  check_non_neg_length(bulge, "bulge");
  check_vertex(vertex);
  check_kind(continuity, property);
}

}  // namespace

outcome api_set_vblend(VERTEX* vertex, double bulge, double setback, bl_continuity continuity, bl_v_property property,
                       OrvoOptions* options) {
  return api_frame(
      "api_set_vblend", options,
      [&] {
        check_range(0.0, max_bulge, bulge, "bulge");
        check_vertex(vertex);
        // Any finite number passes here, negative ones included.
        check_finite(setback, "setback");
        check_kind(continuity, property);
      },
      [&] { J_api_set_vblend(vertex, bulge, setback, vblend_kind::vblend, options); },
      [&] { set_vblend(vertex, bulge, setback, continuity, property); });
}

// The journal has one function for all three calls. It gets a setback of 0.0 here, and the kind
// tells this apart from a setback of zero that a caller asked for.
outcome api_set_vblend_auto(VERTEX* vertex, double bulge, bl_continuity continuity, bl_v_property property,
                            OrvoOptions* options) {
  return api_frame(
      "api_set_vblend_auto", options, [&] { check_automatic(vertex, bulge, continuity, property); },
      [&] { J_api_set_vblend(vertex, bulge, 0.0, vblend_kind::autosetback, options); },
      [&] { set_vblend_auto(vertex, bulge, continuity, property); });
}

outcome api_set_vblend_autoblend(VERTEX* vertex, double bulge, bl_continuity continuity, bl_v_property property,
                                 OrvoOptions* options) {
  return api_frame(
      "api_set_vblend_autoblend", options, [&] { check_automatic(vertex, bulge, continuity, property); },
      [&] { J_api_set_vblend(vertex, bulge, 0.0, vblend_kind::autoblend, options); },
      [&] { set_vblend_autoblend(vertex, bulge, continuity, property); });
}

}  // namespace qel
