// Giving the declared rounds of a body their exact geometry.
#pragma once

#include <vector>

namespace qel {

class BODY;
class ENTITY_LIST;

// Works group by group of connected faces. A group that cannot be rebuilt wholly, or would not fit its surroundings,
// keeps its old geometry. Gives the number of faces rebuilt; none of the declarations stays, whatever became of them.
// The healing attributes must be on the body's faces and edges.
int remake_blend_geom(BODY* body, double tol);

// One group, with the chain that each face belongs to. Gives the number of faces rebuilt. Unless that is all of them
// the caller must roll back.
int remake_blend_group_geom(ENTITY_LIST const& faces, std::vector<int> const& sequence_of, double tol);

}  // namespace qel
