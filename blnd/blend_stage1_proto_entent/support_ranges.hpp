// Keeping the surfaces of the support faces as wide as the springs that lie on them.
#pragma once

#include <span>

namespace qel {

class FACE;
class support_entity;

// Either support may be null.
void update_support_surface_ranges(support_entity* first, support_entity* second, std::span<FACE* const> blend_faces);

}  // namespace qel
