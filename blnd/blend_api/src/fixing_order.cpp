/*
 * Puts the entities of a request into an order that does not depend on how they were listed. They
 * are first arranged as a walk over the nearby faces meets them, then gathered into networks of
 * connected blends, and the networks are sorted by convexity and size. The sort is stable, so
 * networks of equal rank stay as the walk found them.
 */
#include "blnd/blend_api/src/fixing_order.hpp"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <vector>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

namespace {

// Entities that bound no face stay as they are listed.
ENTITY_LIST as_they_lie(BODY const* body, ENTITY_LIST const& entities) {
  // The box only narrows down the faces to walk over. Bodies in the list add nothing to it.
  QELbox region;
  for (ENTITY const* entity : entities) {
    if (is_EDGE(entity) || is_VERTEX(entity)) region |= get_entity_box(entity);
  }
  ENTITY_LIST edges, vertices;
  auto const is_near = [&](QELbox const& box) { return box && region; };
  for (FACE const* face : faces_near(body, region, 0.0)) {
    for (COEDGE* coedge : coedges_near(face, is_near)) {
      if (entities.contains(coedge->edge())) edges.add(coedge->edge());
      if (entities.contains(coedge->start())) vertices.add(coedge->start());
    }
  }
  // An entity that is already in the list keeps its place, so these two calls only append: first
  // the vertices, then what the walk did not meet.
  edges.add(vertices);
  edges.add(entities);
  return edges;
}

// One concave edge makes the whole network count as concave, and its size is the largest at either
// end of its edges. Vertices affect neither.
struct network {
  explicit network(std::vector<ENTITY*> found) : members(std::move(found)) {
    for (ENTITY const* member : members) {
      ATTRIB_FFBLEND const* const blend = is_EDGE(member) ? find_ffblend_attrib(member) : nullptr;
      if (!blend) continue;
      any_concave |= blend_edge_convexity(static_cast<EDGE const*>(member)) == concave_edge_class;
      size = std::max({size, blend->blend_size(/*at_start=*/true), blend->blend_size(/*at_start=*/false)});
    }
  }

  // Sizes that differ by rounding alone are equal, or the order would depend on how the body is turned.
  bool operator<(network const& other) const {
    // False sorts before true, so a convex network of size 5 precedes a concave one of size 1.
    // Sizes of 1.8 and 2.2 times QELresabs both round to 2 and tie.
    auto const rank = [](network const& its) { return std::tuple(its.any_concave, std::round(its.size / QELresabs)); };
    return rank(*this) < rank(other);
  }

  std::vector<ENTITY*> members;
  bool any_concave = false;
  double size = 0.0;
};

}  // namespace

ENTITY_LIST in_fixing_order(BODY const* body, ENTITY_LIST const& entities) {
  if (!body || entities.iteration_count() < 2) return entities;
  ENTITY_LIST const lying = as_they_lie(body, entities);
  std::vector<network> networks;
  ENTITY_LIST done;
  for (ENTITY* entity : lying) {
    // Entities without a blend are left for the last step, which appends them.
    if (done.contains(entity) || !blended(entity)) continue;
    ENTITY_LIST connected;
    find_blend_graph(entity, connected, false, lying);
    std::vector<ENTITY*> members = connected.array();
    // A connected blend that was not asked for must not get into the result.
    std::erase_if(members, [&](ENTITY const* member) { return !lying.contains(member); });
    // Older versions can only make some networks with their branches as they lie in the body.
    if (!blends_are_made_along_their_network()) {
      std::ranges::sort(members, {}, [&](ENTITY const* member) { return lying.lookup(member); });
    }
    done.add(members);
    networks.emplace_back(members);
  }
  std::ranges::stable_sort(networks, std::less());
  ENTITY_LIST ordered;
  for (network const& next : networks) ordered.add(next.members);
  // Networks already in the list stay where they are, so this adds only the entities that belong
  // to none.
  ordered.add(lying);
  return ordered;
}

}  // namespace qel
