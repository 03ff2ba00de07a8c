// The first stage as the Booleans of whole solids need it.
#pragma once

namespace qel {

class BODY;

struct whole_intersection {
  BODY* graph;
  // The bodies meet where one of them touches itself, so the graph may lead to a result that is no solid.
  bool is_doubtful;
};

// Unlike `bool_stage_one` it may change the bodies: it welds them where they touch themselves on the graph.
whole_intersection intersect_whole_bodies(BODY* tool, BODY* blank);

}  // namespace qel
