/*
 * Keeps edges that part nothing, the joints between faces of one wall, from getting in the way of
 * blends. Two tests tell whether joints are near enough to matter, and wall_joints_near gathers
 * those that can be taken out, or none. blend_whole_walls then joins the faces, has the blends
 * made by the function it is given, and parts the faces again. The joints and their region must
 * therefore be gathered while the blends are still only marked.
 */
#include "blnd/blend_api/src/wall_joints.hpp"

#include <algorithm>
#include <array>
#include <optional>

#include "blnd/blend_api/src/blend_surroundings.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1/mergeable_vertices.hpp"
#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/joined_faces.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

// Of the variable blends, those with a holdline are refused, and so is every kind that is not
// listed here.
bool names_only_its_owner(ENTITY const* blended) {
  ATTRIB_BLEND const* const blend = find<ATTRIB_BLEND>(blended);
  auto const* const variable = entity_cast<ATTRIB_VAR_BLEND>(blend);
  return is_ATTRIB_CONST_ROUND(blend) || is_ATTRIB_CONST_CHAMFER(blend) || is_ATTRIB_VBLEND(blend) ||
         (variable && variable->radius_form() != holdline);
}

// An edge with one face on both sides, such as a seam, divides no wall and is no joint.
bool is_joint(EDGE const* edge) {
  return parts_nothing(edge) && edge->coedge()->face() != edge->coedge()->partner()->face();
}

// Whether it divides an edge of which only one part is blended.
bool ends_blend_within_edge(VERTEX const* vertex) {
  return std::ranges::any_of(edges_around(vertex), [&](EDGE const* edge) {
    // No rest means that the edge is not divided at this vertex, and so nothing ends within it.
    EDGE const* const rest = find<ATTRIB_BLEND>(edge) ? rest_of_divided_edge(edge, vertex) : nullptr;
    return rest && !find<ATTRIB_BLEND>(rest);
  });
}

// To take out such a joint could lose a mark or an instruction on it or its faces, or the vertex
// that shows where a blend stops partway along an edge.
bool must_stay(EDGE const* joint) {
  auto const instructed = [](COEDGE const* coedge) { return find<ATT_BL_INST>(coedge->face()) != nullptr; };
  return find<ATTRIB_BLEND>(joint) || find<ATT_BL_INST>(joint) || std::ranges::any_of(coedges_of(joint), instructed) ||
         ends_blend_within_edge(joint->start()) || ends_blend_within_edge(joint->end());
}

bool is_constant(ATTRIB_FFBLEND const* blend) { return is_ATTRIB_CONST_ROUND(blend) || is_ATTRIB_CONST_CHAMFER(blend); }

bool may_merge(EDGE* kept, EDGE* going) {
  auto const *const first = find<ATTRIB_FFBLEND>(kept), *const second = find<ATTRIB_FFBLEND>(going);
  // Two edges without blends merge only if neither has any attribute at all, as it might not hold
  // for the whole.
  if (!first && !second) return !kept->attrib() && !going->attrib();
  // The last argument tells that the two run against each other. If one goes from A to B and the
  // other from C to B, they share their ends, and left and right change places between them.
  return is_constant(first) && is_constant(second) &&
         join_up(first, second, kept->start() == going->start() || kept->end() == going->end());
}

// Whether a blend has no place on one of its walls, in whichever of the faces that make up that.
bool outgrows_its_walls(ENTITY const* blended) {
  auto const* const edge = entity_cast<EDGE>(blended);
  // The contacts are taken at the middle of the edge only. Entities other than edges, and edges
  // without contacts there, do not count as outgrown.
  auto const contacts = edge ? contacts_of_blend(edge, edge->curve_range().mid_pt()) : std::nullopt;
  return contacts && std::ranges::any_of(std::array{contacts->left, contacts->right}, [&](QELposition const& contact) {
           // One face that holds the contact, if only on its border, is enough. If no face is near
           // at all, the wall counts as outgrown.
           return std::ranges::all_of(
               faces_near(get_owning_body(edge), {contact, contact}, QELresabs),
               [&](FACE const* face) { return point_in_face(contact, face) == point_outside_face; });
         });
}

// The edges that only joints had divided get their own curves back, by whose speed setbacks are measured. Edges that
// carry other attributes stay, and so do those that the blends cannot reach.
void merge_divided_edges(ENTITY_LIST const& vertices, QELbox const& region) {
  ENTITY_LIST near, merged;
  for (ENTITY* vertex : vertices) {
    if (get_entity_box(vertex) && region) near.add(vertex);
  }
  merge_vertex_list(near, may_merge, merged);
}

// Answers the entities that are left.
ENTITY_LIST merge_blended_edges(ENTITY_LIST const& entities) {
  ENTITY_LIST blends, left;
  for (ENTITY const* entity : entities) {
    // Edges may have been lost when divided ones were merged. The blends are gathered before they
    // are merged, and the entities tested again afterwards, since that can lose more of them.
    if (!entity->is_lost()) blends.add(find<ATTRIB_BLEND>(entity));
  }
  bl_merge(blends);
  for (ENTITY* entity : entities) {
    if (!entity->is_lost()) left.add(entity);
  }
  return left;
}

}  // namespace

bool joints_meet(ENTITY_LIST const& blended) {
  auto const ends_joint = [](VERTEX const* vertex) { return std::ranges::any_of(edges_around(vertex), is_joint); };
  // A joint may also cut short the edge over which a blend has to end.
  auto const is_near_joint = [&](VERTEX const* vertex) {
    // Looks one edge further than the vertex itself. If a blend ends at V and an edge from V to W
    // meets a joint at W, that counts as near.
    return std::ranges::any_of(edges_around(vertex),
                               [&](EDGE const* edge) { return ends_joint(edge->start()) || ends_joint(edge->end()); });
  };
  return std::ranges::any_of(blended, [&](ENTITY const* entity) {
    auto const* const edge = entity_cast<EDGE>(entity);
    return edge && (is_near_joint(edge->start()) || is_near_joint(edge->end()));
  });
}

bool joints_lie_beside_wide_blends(ENTITY_LIST const& blended) {
  ENTITY_LIST faces;
  QELbox strip;
  double reach = 0.0;
  for (ENTITY const* entity : blended) {
    auto const* const blend = is_EDGE(entity) ? find<ATTRIB_FFBLEND>(entity) : nullptr;
    if (!blend) continue;
    strip |= get_entity_box(entity);
    // The larger of the two sides counts, over all blends. The box round the edges is then widened
    // by it: edges from 0 to 10 with a size of 3 are searched from -3 to 13.
    reach = std::max({reach, blend->blend_size(true), blend->blend_size(false)});
    for (FACE* face : faces_of(entity)) faces.add(face);
  }
  auto const is_near = [near = enlarge_box(strip, reach)](QELbox const& box) { return box && near; };
  auto const has_joint = [&](ENTITY const* face) {
    return std::ranges::any_of(coedges_near(static_cast<FACE const*>(face), is_near),
                               [](COEDGE const* coedge) { return is_joint(coedge->edge()); });
  };
  // A joint alone is no reason to act; some blend must also find no room on its wall. Contacts are
  // worked out only once a joint has been found. Without blended edges there are no faces, and the
  // answer is false.
  return std::ranges::any_of(faces, has_joint) && std::ranges::any_of(blended, outgrows_its_walls);
}

wall_joints wall_joints_near(BODY const* body, ENTITY_LIST const& blended) {
  // An empty answer means that the walls are to be left as they are. One unsuitable blend is
  // enough for that.
  if (!std::ranges::all_of(blended, names_only_its_owner) || std::ranges::none_of(blended, is_EDGE)) return {};
  blend_surroundings const around(blended);
  wall_joints joints{{}, around.region()};
  for (COEDGE const* coedge : around.coedges(body)) {
    if (is_joint(coedge->edge())) joints.edges.add(coedge->edge());
  }
  // All or nothing: if one joint has to stay, none is taken out.
  return std::ranges::any_of(joints.edges.array<EDGE>(), must_stay) ? wall_joints() : joints;
}

void blend_whole_walls(BODY const* body, wall_joints const& joints, ENTITY_LIST const& blended,
                       std::function<void(ENTITY_LIST const&)> const& blend) {
  joined_faces walls(joints.edges);
  // Has to follow the joining, since only without the joints are their ends left as mere divisions
  // of the edges.
  merge_divided_edges(walls.ends(), joints.region);
  // The blends get the list of what is left, as edges in the original one may have been merged
  // into others.
  blend(merge_blended_edges(blended));
  // The division comes back after the blends are done, and the check comes last so that it sees
  // the body as the caller will.
  walls.part(body);
  reject_faulty_changes(body);
}

}  // namespace qel
