// Arcs and corners that end a blend, and that one may still have passed.
#pragma once

#include <optional>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"

namespace qel {

class EDGE;

// Whether the blend has passed the whole of an arc that bends away from it where its edge ends, as a bore does, and has
// come to what lies beyond that. A relief ends on the line of the edge, or before it.
bool passes_an_arc(std::vector<asked_blend> const& request, asked_blend const& asked, EDGE const* edge);

// An edge that leads on from the end of an arc, inside its circle, ends the blend up to where it is nearest to the
// centre. A blend that has passed that place takes the rest of the edge, too, and the corner beyond.
std::optional<QELposition> deepest_place_passed(std::vector<asked_blend> const& request, asked_blend const& asked,
                                                EDGE const* next, std::vector<EDGE const*> const& lost);

// The next walls may lead further in up to their ends, and this one beyond them back out, from its beginning or from
// some place on it. A blend that has passed that place takes the rest of it along, too, and whatever it leads to.
bool passes_a_corner(std::vector<asked_blend> const& request, asked_blend const& asked, EDGE const* edge,
                     std::vector<EDGE const*> const& lost);

}  // namespace qel
