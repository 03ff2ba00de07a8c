// Where a ball does not fit between the two surfaces of its edge, and so has no place there: what has come instead.
#pragma once

#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"

namespace qel {

class changed_faces;

// Whether neither a round has come that runs along the edge, nor another blend has taken what lies beside it.
bool is_left_out(changed_faces const& changed, asked_blend const& asked, asked_section const& at);

// Whether two rounds have come that meet in a new sharp edge in place of the old one.
bool ends_in_ridge(changed_faces const& changed, asked_blend const& asked, asked_section const& at);

// Whether the only round that runs along the edge is that of another edge. It was made on the face of this one's, which
// it has taken away again.
bool is_swallowed(std::vector<asked_blend> const& request, changed_faces const& changed, asked_blend const& asked,
                  asked_section const& at);

}  // namespace qel
