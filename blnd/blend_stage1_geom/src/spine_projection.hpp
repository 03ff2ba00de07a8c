// Springs: the projections of a spine onto the supports.
#pragma once

#include "blnd/blend_util_geom/point_cur.hpp"

namespace qel {

class plane;

// A curve lies at `offset` from the reference surface. A circle made from a point runs with the defining plane's
// normal.
point_cur_surf project_pc(point_cur const& pc, surface const& target, opt_ref<surface const> reference, double offset,
                          plane const& def_plane, opt_ref<QELbox const> box, double fit_tol);

}  // namespace qel
