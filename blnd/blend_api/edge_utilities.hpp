// Questions and preparations on marked edges and vertices, before anything is built.
#pragma once

#include <vector>

#include "kernel/base/counted_scope.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_BLEND;
class EDGE;
class ENTITY_LIST;
class VERTEX;

// Whether listed blends of different convexity meet at a vertex that no vertex blend will close. Lists such vertices.
bool edges_mix_blends(ENTITY_LIST const& edges, opt_ref<ENTITY_LIST> vertices = NULL_REF);

// Whether all edges there are tangent to each other, as where the rim of a flat passes the foot of a hub, and the
// blends have no room beside each other. Then only the patch of all would give the place the shape that it has at
// smaller sizes.
bool outgrow_touching_edges(VERTEX const* vertex, ENTITY_LIST const& blended);

// Whether the blends of the edges are of one kind and as wide as each other.
bool have_one_size(ENTITY_LIST const& ents);

// Given as a setback, this leaves those of the edges alone and chooses the bulge: flat between chamfers, else natural.
inline constexpr double automatic_setback = -1.0;

// While one of these lives, all bulges that are chosen so are flat.
class flat_patches : public counted_scope<flat_patches> {};

// The vertices at which three or more edges meet, all of them marked and listed. A fix joins their blends.
ENTITY_LIST whole_corners(ENTITY_LIST const& ents);
// Sets a vertex blend there, unless there is one. Lists those vertices; the two lists may be one.
void mark_blend_vertices(ENTITY_LIST const& ents, opt_ref<ENTITY_LIST> vertices, double bulge = 1.0,
                         double setback = automatic_setback);

// Sets a vertex blend on each. An empty list or an entry that is no vertex is answered; other failures are raised.
outcome vertex_blends(ENTITY_LIST const& vertices, double setback, double bulge, bool automatic);

struct edge_chain {
  struct link {
    EDGE* edge;
    bool reversed;  // against the chain
  };
  std::vector<link> links;
  bool closed = false;
};

// The chain through the first edge. Its edges leave the list, unless that held only one.
edge_chain sort_edges_with_sense(ENTITY_LIST& edges);

enum class propagation { chamfer = -1, nothing_to_do = 0, done = 1 };

// Gives the unmarked edges of a chain rounds that continue their neighbours', and adds the chain to `sequence`.
void carry_rounds_along(ENTITY_LIST chain, ENTITY_LIST& sequence);

// The same for the whole tangent chain of a rounded edge.
propagation propogate_round_attribute(EDGE* edge, ENTITY_LIST& sequence);

// Marks the next edge with the blend of one that ends there.
void go_on_along(EDGE* next, EDGE const* edge, blend_end end);

int get_ATTRIB_BLEND_TYPE();
int get_ATTRIB_ROUND_TYPE();
int get_ATTRIB_CHAMFER_TYPE();

}  // namespace qel
