/*
 * Closes sides of a blend to widening and opens them again when the holder is destroyed. It also
 * tells whether an edge is smooth from its stored convexity, or from its ends and middle while
 * that is unknown.
 */
#include "blnd/blend_stage1_geom/widening_limits.hpp"

#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/weighed_choices.hpp"

namespace qel {

widening_limits::~widening_limits() {
  // Opens both sides, whatever the flags were before limit().
  for (use_handle<blend_spl_sur> const& shape : limited_) shape->set_may_extend(/*low_u=*/true, /*high_u=*/true);
}

void widening_limits::limit(blend_spl_sur* shape, extension_sides const& sides) {
  if (!shape || (sides.low && sides.high)) return;
  if (weighed_choices::weigh(weighed_choices::limits_to_widening, relaxation::any())) return;
  note_in_record(&run_record::limits_hit);
  limited_.emplace_back(shape);
  shape->set_may_extend(sides.low, sides.high);
}

bool is_smooth_throughout(EDGE* edge) {
  if (edge->get_convexity() != edge_cvty_unknown) return is_tangent_cvty(edge->get_convexity());
  return bl_edge_start_smooth(edge) && bl_edge_end_smooth(edge) && bl_edge_mid_smooth(edge);
}

}  // namespace qel
