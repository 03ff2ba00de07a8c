// Deleting those pieces of a proto face that do not belong to the blend, with their back faces.
#pragma once

#include "blnd/blend_util_init/blend_enums.hpp"

namespace qel {

class BODY;
class blend_edge;

enum discard_result {
  discard_ok = 0,
  discard_self_bordering = 1,  // A deleted face bordered itself across a spring.
  discard_bad_ends = 100       // The two ends of a face were not both found, or disagreed.
};

// The edge may be null. Answers the first trouble met; the face concerned is deleted all the same.
discard_result discard_faces(BODY* proto_body, blend_edge* edge, bl_end_condition start_cond, bl_end_condition end_cond,
                             bool start_definite);

}  // namespace qel
