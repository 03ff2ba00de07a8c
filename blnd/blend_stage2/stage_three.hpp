// Stage three: unites the blend sheet with the blank.
#pragma once

#include <utility>
#include <vector>

#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class BODY;
class COEDGE;
class EDGE;
class ENTITY_LIST;

// The sheet and the graph are used up, and `attributes` is emptied. False when it was stopped at a debug prompt. Raises
// BL_EMPTY_INT_GRAPH before changing anything. Faces that go are no features if they lie beside the `blended` edges.
bool blend_stage_three(BODY* graph, BODY* sheet, BODY* blank, opt_ref<ENTITY_LIST> attributes,
                       opt_ref<ENTITY_LIST const> blended = NULL_REF);

// While it lives, a fillet is refused if it would fill a hole that leads through the body.
class tunnels_kept {
 public:
  tunnels_kept() : outer_(std::exchange(in_force, true)) {}
  tunnels_kept(tunnels_kept const&) = delete;
  tunnels_kept& operator=(tunnels_kept const&) = delete;
  ~tunnels_kept() { in_force = outer_; }

  static inline bool in_force = false;

 private:
  bool outer_;
};

// While it lives, holes stay open that have a rim through one of these places, though they end in the body. What has
// cut an edge may be filled so that the blend is made as on a whole one, and be the other end of such a hole.
class ends_left_filled {
 public:
  explicit ends_left_filled(std::vector<QELposition> on_rims)
      : on_rims_(std::move(on_rims)), outer_(std::exchange(innermost, this)) {}
  ends_left_filled(ends_left_filled const&) = delete;
  ends_left_filled& operator=(ends_left_filled const&) = delete;
  ~ends_left_filled() { innermost = outer_; }

  static bool lie_behind(EDGE const* rim);

 private:
  static inline ends_left_filled const* innermost = nullptr;

  std::vector<QELposition> on_rims_;
  ends_left_filled const* outer_;
};

// Forbids merging an edge that is still to be blended into one that is not.
bool edge_sel(EDGE* first, EDGE* second);

// Whether the relation recorded on the coedge, or on either side of the edge, is known and not just worked out.
bool check_not_edge_class(COEDGE const* coedge);
bool check_not_edge_class(EDGE const* edge);

}  // namespace qel
