// Rounds an edge as far as the curved edge behind it. The radius follows from that line.
#include <cstdio>

#include "kernel/modelling.hpp"
#include "picking.hpp"
#include "tvx/extended_blending.hpp"

using namespace qel;

int main() {
  check_outcome(api_initialize_vornic_blending());
  BODY* block = make_block({0, 0, 0}, {40, 20, 30});
  check_outcome(api_subtract(make_cylinder({20, 70, -1}, {20, 70, 31}, 60), block));

  ENTITY_LIST const front = edges_through(block, {{20, 0, 30}});
  ENTITY_LIST const back = edges_through(block, {{20, 10, 30}});
  check_outcome(api_blend_holdline(front, back, false, false));
  std::printf("%zu faces, volume %.3f\n", faces_of(block).size(), body_volume(block));

  bool const valid = check_body_validity(block).ok();
  api_del_entity(block);
  api_terminate_vornic_blending();
  return valid ? 0 : 1;
}
