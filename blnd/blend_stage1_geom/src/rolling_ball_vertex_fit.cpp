#include "blnd/blend_stage1_geom/rolling_ball_vertex_fit.hpp"

#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_fix/edge_utilities.hpp"
#include "blnd/blend_stage1_geom/blend_geometry.hpp"
#include "blnd/blend_stage1_protoend_vblend/vertex_section_ends.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/ranges.hpp"

namespace {

bool crosses_in_circle(vsegend const& section) {
  auto const* ring = dynamic_cast<ellipse const*>(section.cross_cur.get());
  return ring && ring->circular();
}

// Two circles that start from the ends of the open section, and have a spring between their other ends.
bool has_rolling_shape(vsegend const* first) {
  vsegend const* sections[] = {first, first->next.get(), first->next->next.get()};
  for (int i = 0; i < 3; ++i) {
    vsegend const &open = *sections[i], &after = *sections[(i + 1) % 3], &before = *sections[(i + 2) % 3];
    if (open.cross_cur) continue;
    return before.end_pos == open.start_pos && after.start_pos == open.end_pos && before.start_pos != after.end_pos &&
           crosses_in_circle(before) && crosses_in_circle(after);
  }
  return false;
}

}  // namespace

vertex_fit rolling_ball_fits(ATTRIB_VBLEND* att, vblend_geom* geom, COEDGE*, COEDGE*, ENTITY_LIST const&, int n_segs,
                             int n_coinc) {
  if (!v_blend_opt_rb.on() || n_segs != 3 || n_coinc != 2 || !has_rolling_shape(geom->vseg_chain.get())) {
    return vertex_fit::not_made;
  }
  auto const chamfered = [](EDGE const* edge) { return is_chamfer(find<ATTRIB_BLEND>(edge)); };
  if (version_at_least(11, 0, 0) && std::ranges::any_of(edges_of(att->owner()), chamfered)) return vertex_fit::not_made;
  not_built_yet("rolling_ball_fits");
}
