// Rounds one edge of a block, reads an error, and saves the result.
#include <cstdio>

#include "kernel/modelling.hpp"
#include "picking.hpp"
#include "tvx/extended_blending.hpp"

using namespace qel;

int main() {
  check_outcome(api_initialize_vornic_blending());
  BODY* block = make_block({0, 0, 0}, {40, 20, 10});

  ENTITY_LIST const edge = edges_through(block, {{20, 0, 10}});
  // One more face than the six of a block. The round takes (1 - pi/4) * 9 * 40, about 77.257, off
  // the 8000, leaving about 7922.743.
  check_outcome(api_blend_edges(edge, 3));
  std::printf("%zu faces, volume %.3f\n", faces_of(block).size(), body_volume(block));

  // A negative radius provokes the error. The refusal leaves the block unchanged, so the file gets
  // the single round.
  outcome const refused = api_blend_edges(edges_through(block, {{0, 10, 10}}), -1);
  if (!refused.ok()) std::printf("%s: %s\n", find_err_ident(refused.error_number()), refused.message());

  check_outcome(api_save_entity_list_file("block.orx", {block}));
  ENTITY_LIST restored;
  check_outcome(api_restore_entity_list_file("block.orx", restored));
  // The count is tested first, so `first` is never asked of an empty list.
  bool const same = restored.count() == 1 && check_body_validity(static_cast<BODY*>(restored.first())).ok();

  api_del_entity_list(restored);
  api_del_entity(block);
  api_terminate_vornic_blending();
  return same ? 0 : 1;
}
