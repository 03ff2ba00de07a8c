// Lets a round grow from 1 to 4 along an edge, after a look at a preview.
#include <cstdio>

#include "blnd/blending.hpp"
#include "kernel/modelling.hpp"
#include "picking.hpp"

using namespace qel;

int main() {
  check_outcome(api_initialize_blending());
  BODY* block = make_block({0, 0, 0}, {40, 20, 10});

  // The first radius is at the edge's start.
  ENTITY_LIST const edge = edges_through(block, {{20, 0, 10}});
  check_outcome(api_set_var_blends(edge, 1, 4));

  BODY* preview = nullptr;
  ENTITY_LIST failed;
  check_outcome(api_preview_blends(block, preview, edge, failed));
  std::printf("the preview has %zu faces\n", faces_of(preview).size());
  api_del_entity(preview);

  check_outcome(api_fix_blends(edge));
  std::printf("%zu faces, volume %.3f\n", faces_of(block).size(), body_volume(block));

  api_del_entity(block);
  api_terminate_blending();
}
