// Deciding, once both bodies are imprinted, which faces make the result.
#pragma once

#include <vector>

#include "kernel/boolean/boolean_stages.hpp"

namespace qel {

// A listed edge, first, and the tool's edges along it.
struct seam {
  struct member {
    EDGE* edge;
    bool reversed;  // against the first
  };
  std::vector<member> members;
};

std::vector<seam> seams_of(ENTITY_LIST const& listed_edges);

struct face_selection {
  ENTITY_LIST discarded;       // of both bodies
  std::vector<FACE*> adopted;  // the tool's that stay
  bool whole_shells = false;   // some shell that the graph does not reach comes or goes
};

// The work follows what is discarded and adopted: the rest of the blank is not visited.
face_selection select_faces(BODY const* tool, std::vector<seam> const& seams, shell_lump const* shells, BOOL_TYPE type);

}  // namespace qel
