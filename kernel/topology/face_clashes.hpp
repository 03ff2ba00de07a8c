// Finding faces that pass through each other or lie in each other. Faces that merely touch do not clash.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "kernel/base/vector.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;
class FACE;

struct face_clash {
  FACE const *face, *other;
  QELposition where;
};

// The pairs with one of the suspects in each.
std::vector<face_clash> find_face_clashes(std::span<FACE* const> faces, ENTITY_LIST const* suspects = nullptr);

// A suspect and another face of the body; cheap while no face but its neighbours is nearby. Of neighbours, which have a
// vertex in common, it asks only whether one is pierced by a line or ellipse of the other that does not end on it, or
// by an arc that does and comes back to it, unless they lie on one surface or one is an n-sided patch with a sharp
// edge.
std::optional<face_clash> find_local_clash(BODY const* body, ENTITY_LIST const& suspects);

}  // namespace qel
