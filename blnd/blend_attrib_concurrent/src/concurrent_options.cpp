/*
 * Defines two constant debug_break objects for the concurrent blend code.
 */
#include "blnd/blend_attrib_concurrent/concurrent_options.hpp"

namespace qel {

debug_break const concurrent_capping_box_break("capping box", "Blend");
debug_break const disc_directions_break("disc_directions", "Blend");

}  // namespace qel
