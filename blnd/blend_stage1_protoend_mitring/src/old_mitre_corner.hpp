// Where the older mitre puts the corner of this sheet on one side.
//
// It leaves in the side the end of the cross curve and, in this blend's flank, any curve from there to the corner.
#pragma once

#include "blnd/blend_stage1_protoend_mitring/src/mitre_site.hpp"

namespace qel {

struct old_mitre_site : mitre_site {
  bool other_evald = false;      // The other sheet has been cut already.
  bool other_was_split = false;  // Along a cross curve in two parts.
  left_and_right<bool> capping;  // A face is needed to fill the gap between the sheets.

  COEDGE* cross_coedge(mitre_role role) const { return blends[role].section->cross_sh_coed; }
  surface const& face_surface(mitre_role role) const { return blends[role].face->geometry()->equation(); }
};

// False when the springs on a shared face do not meet. Raises BL_MITRE_TOO_CMPLX, BL_FOUR_ED_MXD and BL_MITRE_AWRY.
bool find_old_mitre_corner(old_mitre_site& site, mitre_side& side);

// Steps that do not depend on whether the other sheet has been cut.
namespace old_mitre_steps {

void move_corner(old_mitre_site const& site, mitre_side const& side, QELposition const& target);
// Lets this blend's spring run on to the end of the cross curve.
void continue_spring(mitre_side& side);
// The curve on this blend and the surface, between the corner and the end of the cross curve. False if there is none.
bool find_lateral_curve(old_mitre_site const& site, mitre_side& side, surface const& lateral_surface);

FACE* other_lateral_face(mitre_side const& side);
std::unique_ptr<surface> other_lateral_surface(mitre_side const& side);

}  // namespace old_mitre_steps

}  // namespace qel
