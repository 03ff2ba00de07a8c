// Which mouths of holes lie under blends, from rim to rim or in part.
#pragma once

#include <vector>

#include "blnd/blend_api/src/split_mouths.hpp"

namespace qel {

class EDGE;
class ENTITY_LIST;

enum class covered_mouths { wholly, partly, partly_but_for_slots };

std::vector<EDGE*> edges_in(ENTITY_LIST const& blended);

// Whether blends that reach so far from their edges come over any place of the rim.
bool comes_under(EDGE const* rim, std::vector<EDGE*> const& blended, double reach);

// Whether they come over all of a mouth, or at least over some places of its rims.
bool is_covered_mouth(std::vector<COEDGE*> const& rims, std::vector<EDGE*> const& blended, double reach,
                      covered_mouths extent);

// A slot leads out at the side of the body. So its mouth is covered if the part beside the blended edge is.
mouth_test covered_by(ENTITY_LIST const& blended, covered_mouths extent);

// The mouths in the faces beside the blended edges that their blends cover.
std::vector<LOOP*> mouths_under(ENTITY_LIST const& blended, covered_mouths extent);

}  // namespace qel
