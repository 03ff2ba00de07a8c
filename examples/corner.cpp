// Rounds three edges of a block, and sets their ends back from the corner for a softer patch.
#include <cstdio>

#include "blnd/blending.hpp"
#include "kernel/modelling.hpp"
#include "picking.hpp"

using namespace qel;

int main() {
  check_outcome(api_initialize_blending());
  BODY* block = make_block({0, 0, 0}, {20, 20, 10});

  ENTITY_LIST marked = edges_through(block, {{10, 0, 10}, {0, 10, 10}, {0, 0, 5}});
  check_outcome(api_set_const_rounds(marked, 2));
  for (VERTEX* vertex : vertices_of(block)) {
    if (distance(vertex->position(), {0, 0, 10}) > QELresabs) continue;
    check_outcome(api_set_vblend_auto(vertex));
    marked.add(vertex);
  }
  check_outcome(api_fix_blends(marked));
  std::printf("%zu faces, volume %.3f\n", faces_of(block).size(), body_volume(block));

  api_del_entity(block);
  api_terminate_blending();
}
