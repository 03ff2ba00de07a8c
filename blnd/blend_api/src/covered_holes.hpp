// Holes that a concave blend covers from rim to rim, such as a bolt hole beside a wall.
//
// A hole that leads on through the body stays open, as one does that is covered in part. So it is filled in a copy of
// the body while the blend is made there, and goes on through what that adds.
#pragma once

#include "blnd/blend_api/src/covered_mouths.hpp"
#include "blnd/blend_api/src/crossing_blends.hpp"

namespace qel {

bool covers_open_holes(ENTITY_LIST const& blended, covered_mouths extent);
// Whether any leads out at the side of the body, and may also be left to the blends as a notch.
bool cover_slots_partly(ENTITY_LIST const& blended);
void blend_over_holes(BODY* body, ENTITY_LIST const& blended, covered_mouths extent, fix_all const& blend);

}  // namespace qel
