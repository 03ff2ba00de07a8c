// What a blend attribute asks for, whichever class it is of.
#pragma once

namespace qel {

class ATTRIB_BLEND;

// The shape of a blend's cross section.
enum bl_blend_type { bl_type_other = 0, bl_type_round = 1, bl_type_chamfer = 2 };
bl_blend_type get_blend_type(ATTRIB_BLEND const* att);

// Whether it is a chamfer, of the present kind or the older one.
bool is_chamfer(ATTRIB_BLEND const* blend);

}  // namespace qel
