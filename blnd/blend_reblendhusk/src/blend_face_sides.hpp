// Which of a round face's boundary coedges lie on its left, on its right, at its start and at its end, and which faces
// it rests on.
//
// Round the loop come the start cross coedges, the right springs, the end cross coedges and the left springs: so right
// springs run with the blend and left ones against it.
#pragma once

#include <optional>
#include <vector>

#include "blnd/blend_reblendhusk/src/blend_face_queries.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

// A side, or an end; nothing as long as it is unknown.
using side = std::optional<blend_side>;
using extrem = std::optional<blend_end>;

// The labels are parallel to the lists, which hold coedges of one face.
struct blend_face_boundary {
  ENTITY_LIST springs;
  ENTITY_LIST crosses;
  std::vector<side> sides;
  std::vector<extrem> extrems;
};

// Labels the coedges. It may take cross coedges that close no end off their list. Nothing when it cannot make out the
// face. `smooth` holds every smooth coedge of the face.
std::optional<open_ends> seek_blend_face(blend_face_boundary& boundary, ENTITY_LIST const& smooth);

// Puts the coedges of one side into loop order; false, leaving them, when they do not form a chain.
bool order_coeds(ENTITY_LIST& coedges);

// The support along the springs of one side, or null. With several springs it needs the defining plane.
FACE* choose_support_face(ENTITY_LIST const& springs, ENTITY_LIST const& smooth, bool has_def_plane);

// Whether the two are one face, or lie on one oriented surface.
bool faces_equal(FACE const* face, FACE const* other);

}  // namespace qel
