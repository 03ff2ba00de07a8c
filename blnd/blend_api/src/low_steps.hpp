// Steps in a wall that are far lower than its blends are wide, as where parts of an imported body were to be flush.
//
// To a blend, such a wall is one. So the narrow face of the step is taken away, and the faces beside it meet in a
// tolerant edge. While the blends are made, these lie in one plane, as those of a wall that bends by next to nothing.
#pragma once

#include <functional>

#include "blnd/blend_util_init/run_record.hpp"
#include "kernel/base/counted_scope.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;

// Whether blends of that size come to one. The edges need no marks.
bool come_to_low_steps(ENTITY_LIST const& edges, double size);
// Whether they would come out wrong there, or the step is next to nothing. Past others, exact blends can be made.
bool low_steps_come_first(ENTITY_LIST const& edges, double size);
// A step may also have divided an edge of which only one piece is listed. The last raises if there is no such edge.
enum class edge_pieces { as_listed, joined, joined_if_any };
// `blend` is given the edges that are left.
void blend_past_low_steps(BODY* body, ENTITY_LIST const& edges, double size, edge_pieces pieces,
                          std::function<void(ENTITY_LIST const&)> const& blend);

// A request has two ways to pass them. In the first, nothing is made at a coarser resolution, for the usual ways may
// yet make it exactly. The second, after those, is for all of an edge that only a step has divided.
class low_step_passes {
 public:
  using pass = std::function<run_record(edge_pieces pieces)>;
  run_record run_exactly(pass const& run);
  run_record run_on_whole_edges(pass const& run) const;

 private:
  bool has_held_nothing_back_ = false;
};

// Whoever has looked for such steps keeps those that it calls from doing so again.
class low_steps_settled : public counted_scope<low_steps_settled> {};

}  // namespace qel
