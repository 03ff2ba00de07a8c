// A quick picture of blends: one approximate face along each edge, neither trimmed nor joined to its neighbours.
#pragma once

#include <memory>

namespace qel {

class BODY;
class ENTITY_LIST;
class surface;

// Adds the faces to `preview`, or to a new body if that is null, and answers it. `failed` is emptied and gets the
// attributes that could not be shown; blends of kinds that have no preview are passed over.
BODY* blend_preview(BODY const* blank, BODY* preview, ENTITY_LIST const& entities, ENTITY_LIST& failed);

// The B-spline approximation that a procedural surface already holds, or else the surface itself.
std::unique_ptr<surface> make_bs3_spl_sur(std::unique_ptr<surface> original);

}  // namespace qel
