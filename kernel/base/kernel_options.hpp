// The kernel's options that other components read or push.
#pragma once

#include "kernel/base/options.hpp"

namespace qel {

extern option_header annotations;  // Operations record what they made.
extern option_header auto_merge;   // After a Boolean merge 0 no edges, 1 all new ones, 2 not those of blend faces.
extern option_header auto_trim;    // Trim spline surfaces to their faces.
extern option_header brief_debug;  // Leave spline data out of debug prints.
extern option_header cvty_tangent_option;     // Double: the angle below which an edge is tangent, unless negative.
extern option_header debug_reboolean_option;  // Report on Booleans that are run again.
extern option_header env_srf;                 // Allow envelope surfaces.
extern option_header fitol_curve_interp;      // Double: fit tolerance of interpolated curves; negative for QELresfit.
extern option_header res_near_tangent;        // Double: the angle below which faces are nearly tangent.
extern option_header split_periodic_splines;  // Keep seams on periodic spline faces.
extern option_header tight_sphere_box_obsolete;
extern option_header tight_torus_box_obsolete;
extern option_header timing_option;  // Print the time that operations take.

}  // namespace qel
