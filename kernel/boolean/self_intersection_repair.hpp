// The hook for a service that repairs a body whose faces cut each other. The kernel has none of its own.
#pragma once

#include <span>

namespace qel {

class BODY;
class ENTITY_LIST;
class FACE;

// Null unless one is installed. It changes the body in place, may list what it changed, and raises if it cannot repair.
extern void (*repair_body_self_ints_callback)(BODY* body, std::span<FACE* const> faces, ENTITY_LIST& changed);

}  // namespace qel
