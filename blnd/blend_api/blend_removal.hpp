// Taking blend marks off again. Only the listed entities are searched, not their edges and vertices, and one without a
// mark is no error. Both fail for an entry of the wrong type.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

class ENTITY_LIST;
class OrvoOptions;

// Every blend attribute of the listed vertices, edges, faces and bodies.
outcome api_delete_blends(ENTITY_LIST const& entities, OrvoOptions* options = nullptr);

// The attributes that declare the listed faces to be blends.
outcome api_delete_exp_blends(ENTITY_LIST const& faces, OrvoOptions* options = nullptr);

}  // namespace qel
