// Builds the angle bracket of the README's pictures, blends it, and saves it as bracket.orx.

#include <cstdio>

#include "blnd/blending.hpp"
#include "kernel/base/options.hpp"
#include "kernel/modelling.hpp"
#include "picking.hpp"

using namespace qel;

namespace {

BODY* make_bracket() {
  BODY* bracket = make_block({0, 0, 0}, {60, 40, 8});
  check_outcome(api_unite(make_block({52, 0, 0}, {60, 40, 45}), bracket));
  check_outcome(api_subtract(make_cylinder({20, 20, -1}, {20, 20, 9}, 7), bracket));
  check_outcome(api_subtract(make_cylinder({51, 20, 29}, {61, 20, 29}, 5), bracket));
  check_outcome(api_unite(make_block({18, 34, 8}, {52, 40, 20}), bracket));
  return bracket;
}

void report(char const* step, outcome const& result, BODY const* body) {
  std::printf("%-28s %2zu faces, volume %.3f", step, faces_of(body).size(), body_volume(body));
  result.ok() ? std::printf("\n") : std::printf("  refused: %s\n", result.message());
}

}  // namespace

int main() {
  check_outcome(api_initialize_blending());
  find_option("annotations")->set(1);  // so that a drawing can tell which faces are blends
  BODY* bracket = make_bracket();
  report("as made", {}, bracket);

  ENTITY_LIST const corners = edges_through(bracket, {{0, 0, 4}, {0, 40, 4}, {56, 0, 45}});
  report("round the corners", api_blend_edges(corners, 10), bracket);
  ENTITY_LIST const bends = edges_through(bracket, {{52, 10, 8}, {35, 34, 8}, {52, 34, 14}});
  report("fillet the bends", api_blend_edges(bends, 4), bracket);

  // A blend that cannot be made leaves the body as it was.
  ENTITY_LIST const rims = edges_through(bracket, {{27, 20, 8}, {52, 25, 29}});
  report("chamfer the holes, too deep", api_chamfer_edges(rims, 100), bracket);
  report("chamfer the holes", api_chamfer_edges(rims, 1), bracket);

  bool const valid = check_body_validity(bracket).ok();
  bool const saved = api_save_entity_list_file("bracket.orx", {bracket}).ok();
  std::printf("%s; %s bracket.orx\n", valid ? "valid" : "NOT valid", saved ? "saved as" : "could not write");

  api_del_entity(bracket);
  api_terminate_blending();
  return valid && saved ? 0 : 1;
}
