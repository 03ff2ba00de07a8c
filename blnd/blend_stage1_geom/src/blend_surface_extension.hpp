// Lengthening a rolling-ball surface past its open ends, and widening the spline faces that it is to rest on.
#pragma once

#include "blnd/blend_stage1_geom/widening_limits.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_CONST_ROUND;
class COEDGE;
class blend_spl_sur;
class rb_blend_spl_sur;
class segend;
class straight;

// How one end of a round is closed.
struct round_end {
  bool open = false;
  segend* section = nullptr;
  bool rejected = false;  // The spine does not pass through the section.
};

enum extension_choice { extension_longer = 0, extension_shorter = 1 };

// Extends the spline under the coedge's face, in place, to reach one and a half radii into the face.
void pre_extend_face_surface(COEDGE* coedge, double radius);

// Lengthens an open surface at the ends that no section closes, until its springs have left the boxes of its supports.
// The sides of these run along the axes after the transform.
void extend_open_ends(rb_blend_spl_sur& blend, ATTRIB_CONST_ROUND* round, round_end start, round_end end,
                      QELtransf const& upright, QELbox const& first_box, QELbox const& second_box);

// Whether one end should be lengthened. `extension` is the change of v asked for: negative is outwards.
bool recommend_extension(blend_spl_sur const* blend, blend_end end, extension_choice choice, QELtransf const& upright,
                         QELbox const& first_box, QELbox const& second_box, double& extension,
                         ATTRIB_CONST_ROUND* round);

// The parameters that the box covers when it is projected onto the line.
QELinterval proj_box_to_str(straight const& line, QELbox const& box);

// Forbids the sides of the spine's first and second surfaces beyond which the body goes on smoothly.
void get_blend_extension_info_post_fourteen(blend_spl_sur const* blend, ATTRIB_CONST_ROUND* round,
                                            extension_sides& first, extension_sides& second);

void trim_v_rb_spl_sur(rb_blend_spl_sur& blend, QELinterval const& range);

}  // namespace qel
