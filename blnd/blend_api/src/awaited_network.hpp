// Edges whose blends are to be joined, and that are still to be made while others are.
#pragma once

#include <optional>
#include <vector>

#include "blnd/blend_api/src/replaced_edges.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

struct in_turn_notes;

// An earlier network that has taken away a corner of them, one between two others, or a piece from the middle of one,
// has left an edge in its place that nobody listed. One that merely touches an edge has only divided it.
class awaited_network {
 public:
  awaited_network(ENTITY_LIST const& graph, in_turn_notes const& notes);

  bool contains(ENTITY const* piece) const { return pieces_->list().contains(piece); }
  bool is_broken() const;

  // Those in which a blend was to end, and that have gone from there.
  ENTITY_LIST lost_end_walls() const;

  // Some of them may have gone since.
  ENTITY_LIST const& listed() const { return listed_; }
  void begin() { is_begun_ = true; }
  bool is_begun() const { return is_begun_; }
  bool is_used_up() const { return !is_begun_ && pieces_->list().empty(); }

  // Those that the last fix, of blends of that convexity, has left in place of some of these. They belong to the
  // network from now on.
  ENTITY_LIST take_replaced_edges(edge_convexity_class earlier, double radius);

 private:
  struct open_end {
    QELposition point;
    double reach;  // Of the blend that is to end there.
    ENTITY_LIST walls;
  };

  // Keeps the faces in which a blend is to end, if others could use them up. Those of the other convexity matter only
  // where this blend adds to such a face, as that of an upright edge does to the floor on which it stands.
  void note_end(VERTEX const* vertex, edge_convexity_class kind);

  // Up to a constant.
  int count_gaps() const;

  scoped_entity<LOP_PROTECTED_LIST> pieces_;
  std::optional<replaced_edges> replaced_;
  bool corners_may_be_replaced_ = false;
  ENTITY_LIST listed_;
  bool is_begun_ = false;
  int edge_count_ = 0;
  int gap_count_ = 0;
  ENTITY_LIST corners_;
  std::vector<open_end> ends_;
};

}  // namespace qel
