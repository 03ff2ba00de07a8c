// The region in which the cap of an open coedge is sought.
#pragma once

#include "blnd/blend_stage1_protoend_capping/cap_region.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class COEDGE;
class FACE;
class point_cur;

// The partners, which may be null, are the coedges beyond the boundaries that the springs cross at the two ends.
cap_region compute_capping_box(ATTRIB_FFBLEND* blend, COEDGE* open, bool from_start, COEDGE* from_partner,
                               COEDGE* to_partner);

// Adds the surroundings of the cross section at parameter `t` of the near spring, which is the left one or not.
void amend_capping_box(double t, point_cur const& spine, point_cur const& near_spring, point_cur const& far_spring,
                       blend_side side, cap_region& region);

// The face's outward normal at the foot of the position.
QELunit_vector get_normal(FACE const* face, QELposition const& position);

}  // namespace qel
