/*
 * Finds a block's face by its direction and captures an entity's debug print as a string.
 */
#include "tests/blnd/blend_attrib/marked_block.hpp"

#include "kernel/topology/edge_geometry.hpp"

namespace qel {

FACE* marked_block::face_towards(QELvector const& normal) const {
  for (FACE* face : faces_of(body.get())) {
    if (parallel(coedge_mid_norm(face->loop()->start()), normal)) return face;
  }
  return nullptr;
}

std::string printed(ENTITY const* entity) {
  char* buffer = nullptr;
  std::size_t size = 0;
  FILE* const file = open_memstream(&buffer, &size);
  entity->debug_ent(file);
  // Closing settles the buffer and size, so the string must be built afterwards.
  std::fclose(file);
  std::string text(buffer, size);
  std::free(buffer);
  return text;
}

}  // namespace qel
