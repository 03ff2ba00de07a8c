// What a body still has at some place.
#pragma once

#include <optional>

#include "blnd/blend_stage4/src/asked_section.hpp"

namespace qel {

class FACE;
class changed_edges;

bool is_on_body(BODY const* body, QELposition const& point, double tolerance);

// Whether a face of the support's surface has the point.
bool is_on_support(asked_blend const& asked, blend_side side, QELposition const& point, double tolerance);

// Whether the edge is still there. Another may touch it, so its faces tell.
bool is_left_sharp(asked_blend const& asked, QELposition const& point);
// A place on a part of the edge that is still there.
std::optional<QELposition> part_left_sharp(asked_blend const& asked, changed_edges const& changed);
// The middle of the edge, if other faces now meet there in a sharp one, as where the blends on both sides rest on it.
std::optional<QELposition> middle_left_sharp(asked_blend const& asked, changed_edges const& changed);

bool is_of_support(asked_blend const& asked, blend_side side, FACE const* face);

}  // namespace qel
