// Chamfers whose size varies, and whose corners may be rounded.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

class ENTITY_LIST;
class OrvoOptions;

// Chamfers the smooth chain through each edge. The ranges are the distances of a point from the two faces, at the start
// and the end of a chain; the chamfer joins the feet of that point. A negative end range stands for the one at the
// start, and a negative right range for the left one. A corner radius of 0 leaves the corner sharp. Sharp chamfers of
// constant size are those of api_chamfer_edges, which measures from the edge where it can.
outcome api_tvk_chamfer_edges(ENTITY_LIST const& edges, double left_range, double right_range, double left_range_end,
                              double right_range_end, double left_round_radius, double right_round_radius,
                              OrvoOptions* options = nullptr);

// Sets and fixes the chamfers of these edges, which are whole smooth chains.
outcome tvk_chamfer_edges(ENTITY_LIST const& edges, double left_range, double right_range, double left_range_end,
                          double right_range_end, double left_round_radius, double right_round_radius);

// For chamfers that the standard geometry cannot make: a whole graph in one go, and the marks of one chain. The latter
// takes what a chamfer's own attribute holds, which is in the body's coordinates.
outcome call_tvk_chamfer_edges(ENTITY_LIST const& edges, double left_range, double right_range);
outcome tvk_set_const_chamfers(ENTITY_LIST const& edges, double left_range, double right_range, double start_setback,
                               double end_setback, double start_setback_diff, double end_setback_diff,
                               bool start_setback_diff_set, bool end_setback_diff_set, double start_stop_angle,
                               double end_stop_angle);

}  // namespace qel
