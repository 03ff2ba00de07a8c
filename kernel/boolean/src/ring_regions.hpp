// Sorting the rings of coedges on a face that has been cut into the regions that they bound.
#pragma once

#include <vector>

namespace qel {

class COEDGE;
class FACE;
class LOOP;
class QELbox;

struct face_ring {
  std::vector<COEDGE*> coedges;  // of a ring that the cut has made or changed
  LOOP* intact_loop;             // for any other
  QELbox const* box = nullptr;   // of that loop, if it is at hand
  int stands_for = 1;            // how many loops that all lie beyond the cut's box
};

// Indices of rings, ascending.
using region = std::vector<int>;

std::vector<region> regions_of_rings(FACE const* face, std::vector<face_ring> const& rings);

}  // namespace qel
