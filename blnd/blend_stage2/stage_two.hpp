// Stage two: records where the blend sheet meets the blank.
#pragma once

namespace qel {

class BODY;

// Answers the intersection graph, a wire body.
BODY* blend_stage_two(BODY* sheet, BODY* blank);

}  // namespace qel
