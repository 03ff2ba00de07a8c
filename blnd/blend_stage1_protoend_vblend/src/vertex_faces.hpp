// The sheet faces of a general vertex blend.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "blnd/blend_util_geom/sections.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;

// The vertex blend's own face comes first. Only a concurrent blend gives sections, and those that are used are taken.
std::vector<FACE*> make_vertex_blend_faces(ATTRIB_VBLEND* att, BODY* sheet, ENTITY_LIST& del_list,
                                           std::span<std::unique_ptr<segend>> mates = {});

}  // namespace qel
