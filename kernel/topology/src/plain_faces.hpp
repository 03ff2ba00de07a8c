// Most faces are so plain that a glance at their loops shows them to be sound.
#pragma once

namespace qel {

class FACE;

// Whether the loops plainly cross neither themselves nor each other, and shut in one region, on their left. These are
// convex faces on planes, with convex holes in them, and bands between two circles of a surface of revolution. False
// says nothing: small features, thin corners and tolerant edges are left to the full tests.
bool is_plainly_sound(FACE const* face);

}  // namespace qel
