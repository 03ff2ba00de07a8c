// Re-blending: finding the faces of a body that are rounds of constant radius, and making their geometry exact.
//
// A body that comes from elsewhere may have its rounds as splines that do not quite meet their neighbours. These calls
// give each such face the cylinder, torus or rolling-ball surface that fits its supports, and mend its edges. A face
// that is not recognised, and a group of connected rounds that cannot be rebuilt, are left as they were: that is no
// failure. The two counts of the body's ATTRIB_RQ_AGGR_REBLEND tell how many faces were recognised and how many
// rebuilt.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

class BODY;
class OrvoOptions;

// Recognition, and then rebuilding. Each also serves alone, in this order. A null body is left alone.
outcome api_rq_reblend_auto(BODY* body, OrvoOptions* options = nullptr);
outcome api_rq_reblend_analyze(BODY* body, OrvoOptions* options = nullptr);
outcome api_rq_reblend_calc_fix(BODY* body, OrvoOptions* options = nullptr);
outcome api_rq_reblend_cleanup(BODY* body, OrvoOptions* options = nullptr);

// Rebuilds the faces that were declared to be rounds (see api_set_exp_const_round), and takes the declarations away.
// The tolerance is a share of a radius.
outcome api_rq_remake_blend_proc_geom(BODY* body, double tolerance);

// 461 when an analysis was begun and not finished, 462 for a calculation, otherwise 0.
int bhl_reblend_status(BODY const* body);

// The steps as healing calls them, without a frame of their own. Errors are raised.
outcome rq_analyze_reblend(BODY* body);
outcome rq_calculate_reblend(BODY* body);
outcome rq_reblend_cleanup(BODY* body);
outcome rq_auto_reblend(BODY* body);

}  // namespace qel
