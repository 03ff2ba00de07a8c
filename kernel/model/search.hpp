// Looking through a body, lump, shell or face without listing its parts first, in the order of coedges_of and edges_of.
//
// A test may be asked of an entity more than once, and must not change the topology. Null is for none that passes.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "kernel/base/values.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class COEDGE;
class EDGE;
class FACE;
class LOOP;

COEDGE* first_coedge_where(ENTITY const* holder, std::function<bool(COEDGE const*)> const& test);
EDGE* first_edge_where(ENTITY const* holder, std::function<bool(EDGE const*)> const& test);
ENTITY_LIST edges_where(ENTITY const* holder, std::function<bool(EDGE const*)> const& test);

// Those of a face's loops that are listed, in its order. One needs no walk past the others, which may be thousands.
std::vector<LOOP*> loops_among(FACE const* face, ENTITY_LIST const& listed);

// For asking the same of the faces of a large body again and again. One that has failed the test is not asked again
// until it changes.
class repeated_face_search {
 public:
  repeated_face_search();
  FACE* first_where(ENTITY const* holder, std::function<bool(FACE const*)> const& test) const;
  // All that pass, but for those whose stored boxes keep clear of the region.
  std::vector<FACE*> all_near(ENTITY const* holder, QELbox const& region,
                              std::function<bool(FACE const*)> const& test) const;

 private:
  std::uint64_t number_;
};

// These two are far quicker than a walk, when they are asked of a large body again and again.
std::vector<FACE*> faces_with_attribs(ENTITY const* holder);
// The faces whose stored boxes meet the region, and those that have none stored. See also faces_near.
std::vector<FACE*> faces_perhaps_in(ENTITY const* holder, QELbox const& region);

// The stored boxes of all faces together, with the faces that have none; as quick as the two above.
struct stored_bound {
  QELbox box;
  std::vector<FACE*> without;
};
stored_bound stored_bound_of(ENTITY const* holder);

}  // namespace qel
