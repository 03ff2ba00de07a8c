/*
 * Defines the library's options as global objects with their default values. The type of the
 * second argument chooses the kind of option: false makes a logical one, 1 an integer one and -1.0
 * a real one, so 1 and 1.0 are not interchangeable here.
 */
#include "kernel/base/kernel_options.hpp"

#include "kernel/base/maths.hpp"

namespace qel {

option_header annotations("annotations", false);
option_header auto_merge("auto_merge", 1);
option_header auto_trim("auto_trim", 1);
option_header brief_debug("brief_debug", true);
option_header cvty_tangent_option("cvty_tangent", -1.0);
option_header debug_reboolean_option("debug_reboolean", false);
option_header env_srf("env_srf", 1);
option_header fitol_curve_interp("fitol_curve_interp", -1.0);
option_header res_near_tangent("res_near_tangent", QEL_PI / 180.0);
option_header split_periodic_splines("split_periodic_splines", 0);
option_header tight_sphere_box_obsolete("tight_sphere_box_obsolete", 1);
option_header tight_torus_box_obsolete("tight_torus_box_obsolete", 1);
option_header timing_option("timing", false);

}  // namespace qel
