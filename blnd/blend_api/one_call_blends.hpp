// Operations that do a whole job in one call.
#pragma once

#include "kernel/base/errors.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;
class FACE;
class OrvoOptions;

// Rounds edges of solid bodies, with a vertex blend wherever all the edges of a vertex are rounded. A smooth edge is
// passed over with the warning BL_SMOOTH_EDGE. A radius of 0 leaves edges as they are: only such corners are rounded,
// back to a fifth of the length of their edges. Fails with API_EMPTY_LIST, with GEOMHUSK_NOT_ON_SOLID, for a negative
// radius, and as `api_fix_blends` does.
outcome api_blend_edges(ENTITY_LIST const& edges, double radius, OrvoOptions* options = nullptr);

// Chamfers edges, reaching the given distances into the faces on their left and right, which are those of the first
// listed edge all along a chain. A negative right range stands for the left one. Fails with API_EMPTY_LIST, for a
// negative left range, with GEOMHUSK_WRONG_ENTITY between surfaces for which there is no chamfer, and as
// `api_fix_blends` does.
outcome api_chamfer_edges(ENTITY_LIST const& edges, double left_range, double right_range = -1.0,
                          OrvoOptions* options = nullptr);

// Cuts a flat on faces of a solid, in the plane at `offset` along the normal from the point. Without faces it takes
// those of the body whose surfaces pass through the point, and without a normal their mean normal there. It may run out
// over their ends, but fails with BL_CHAMF_BAD_GRAPH where it would cut into what stands out beyond them. Other
// failures are API_ZERO_OFFSET, BL_NO_FACES_OR_BODY, and BL_CHAMFER_NOT_IMPL when the body is no solid.
outcome api_make_flat_on_faces(QELposition const& point, double offset, QELunit_vector const* normal,
                               FACE* const* faces, int nface, BODY* body = nullptr, OrvoOptions* options = nullptr);

}  // namespace qel
