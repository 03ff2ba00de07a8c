// Chamfers the curve in which two pipes meet. That needs the extended interface.
#include <cstdio>

#include "blnd/blending.hpp"
#include "kernel/modelling.hpp"
#include "picking.hpp"
#include "tvx/extended_blending.hpp"

using namespace qel;

int main() {
  check_outcome(api_initialize_blending());
  check_outcome(api_initialize_vornic_blending());
  BODY* pipes = make_cylinder({-20, 0, 0}, {20, 0, 0}, 6);
  // The result is left in the second body, so pipes stands for both pipes from here on.
  check_outcome(api_unite(make_cylinder({0, 0, 0}, {0, 0, 20}, 4), pipes));

  // The point lies on both pipes: x = 4 is the upright one's radius, z = 6 the level one's.
  check_outcome(api_chamfer_edges(edges_through(pipes, {{4, 0, 6}}), 1));
  std::printf("%zu faces, volume %.3f\n", faces_of(pipes).size(), body_volume(pipes));

  api_del_entity(pipes);
  api_terminate_vornic_blending();
  api_terminate_blending();
}
