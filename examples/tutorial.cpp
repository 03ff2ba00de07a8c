// The program of docs/tutorial.md: a nozzle on a base plate, from the first block to a saved part.
#include <algorithm>
#include <cstdio>

#include "kernel/modelling.hpp"
#include "tvx/extended_blending.hpp"

using namespace qel;

namespace {

// A linear search over all edges. The first of several equally near edges wins, and a body without
// edges gives null.
EDGE* edge_near(BODY const* body, QELposition const& point) {
  EDGE* nearest = nullptr;
  double least = 1e9;
  for (EDGE* edge : edges_of(body)) {
    double const distance = closest_point_on_edge(edge, point).distance;
    if (distance < least) nearest = edge;
    // Comes after the comparison, which needs the least distance of the earlier edges only.
    least = std::min(least, distance);
  }
  return nearest;
}

// Prints a failure and returns, where check_outcome would throw, so the program goes on to its
// next step. The entity and the position are each optional.
void report(char const* step, outcome const& result) {
  std::printf("%s: %s\n", step, result.ok() ? "done" : result.message());
  blend_error_info const* info = blend_error_of(result);
  if (!info) return;
  if (info->entity0()) std::printf("  look at this %s\n", info->entity0()->type_name());
  if (info->has_position()) {
    QELposition const& place = info->position();
    std::printf("  near (%g, %g, %g)\n", place.x(), place.y(), place.z());
  }
}

}  // namespace

int main() {
  check_outcome(api_initialize_vornic_blending());

  BODY* part = make_block({0, 0, 0}, {60, 40, 10});
  check_outcome(api_unite(make_cylinder({25, 20, 10}, {25, 20, 40}, 12), part));
  check_outcome(api_unite(make_cylinder({25, 20, 26}, {55, 20, 26}, 7), part));

  // The upright cylinder has radius 12 about (25, 20), so y = 20 - 12 = 8 on the plate's top, z =
  // 10, is a point of its foot circle.
  EDGE* const foot = edge_near(part, {25, 8, 10});
  report("round the foot", api_blend_edges({foot}, 3));

  EDGE* const front = edge_near(part, {30, 0, 10});
  // This only sets the radii on the edge; api_fix_blends makes the round.
  check_outcome(api_set_var_blends({front}, 1, 4));
  report("let a round grow", api_fix_blends({front}));

  // On both cylinders: x = 25 + 12 = 37 and z = 26 + 7 = 33. Edges are looked up just before use,
  // in the body as the steps before have left it.
  EDGE* const joint = edge_near(part, {37, 20, 33});
  report("chamfer the joint", api_chamfer_edges({joint}, 1.5));

  EDGE* const rim = edge_near(part, {55, 20, 33});
  // A radius of 8 is more than the 7 of the cylinder's end, so this goes through report, which
  // lets the program continue. The next call uses the same edge pointer and so relies on the edge
  // outliving a failure.
  report("round the rim, too wide", api_blend_edges({rim}, 8));
  report("round the rim", api_blend_edges({rim}, 2));

  for (FACE const* face : faces_of(part)) {
    std::printf("  %-8s area %8.2f\n", face->geometry()->type_name(), face_area(face));
  }
  std::printf("volume %.2f, area %.2f\n", body_volume(part), body_area(part));

  if (!check_body_validity(part).ok()) return 1;
  check_outcome(api_save_entity_list_file("part.orx", {part}));

  ENTITY_LIST restored;
  check_outcome(api_restore_entity_list_file("part.orx", restored));
  // The cast relies on the saved list having held one entity, a body.
  auto const* copy = static_cast<BODY*>(restored.first());
  std::printf("restored with %zu faces\n", faces_of(copy).size());

  // The restored body is separate from part, so each is deleted.
  api_del_entity_list(restored);
  api_del_entity(part);
  api_terminate_vornic_blending();
}
