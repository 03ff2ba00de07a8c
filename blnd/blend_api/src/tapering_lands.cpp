/*
 * Finds where a chain of chamfered edges ends at the point of a flat land, and blends the chain on
 * a copy that is reshaped there. Each such end is kept as a tip, which pairs the land with the
 * plane or cylindrical wall beside it and builds the tools for both sides of that wall. The tips
 * are gathered from the marked edges first. Then one callback widens the lands of the copy, and
 * another trims the resulting change back to the near side of the walls. Tips point to faces of
 * the original body, so these must still exist when either callback runs.
 */
#include "blnd/blend_api/src/tapering_lands.hpp"

#include <algorithm>
#include <vector>

#include "blnd/blend_api/src/walled_ends.hpp"
#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

bool is_chamfered(ENTITY const* edge) { return get_blend_type(find<ATTRIB_BLEND>(edge)) == bl_type_chamfer; }

// The land is a plane and the wall a plane or a cylinder, as add_tips_at admits no others. The
// place lies on both, so it can anchor the half-spaces of either.
struct tip_of_land {
  FACE const *land, *wall;
  QELposition place;
  bool is_convex;  // the chain

  // To the side on which the blend comes to rest: out of the body for a convex chain, and into it for a concave one.
  QELunit_vector off(FACE const* face) const {
    QELunit_vector const normal = sg_get_face_normal(face, place);
    return is_convex ? normal : -normal;
  }
  // Null for a plane wall, which the callers take as the sign to work with a half-space instead.
  cone const* cylinder() const {
    surface const& shape = wall->geometry()->equation();
    return is_cylinder(&shape) ? &as<cone>(shape) : nullptr;
  }
  // Whether what lies past the wall is the inside of its cylinder.
  bool is_past_wall_inside() const {
    // Needs a cylindrical wall. If the wall's off direction points away from the axis, the near
    // side is outside the cylinder, and so what lies past it is inside.
    return dot(off(wall), perpendicular_part(place - cylinder()->base.centre, cylinder()->base.normal)) > 0.0;
  }

  // Negative past it.
  double height_before_wall(QELposition const& point) const {
    // For a wall of radius 5 whose far side is its inside, a point 7 from the axis has height 2
    // and one 4 from it has -1. If the far side is the outside, the signs are reversed.
    if (!cylinder()) return dot(off(wall), point - place);
    QELvector const from_axis = perpendicular_part(point - cylinder()->base.centre, cylinder()->base.normal);
    double const height = from_axis.len() - cylinder()->base.major_axis_length();
    return is_past_wall_inside() ? height : -height;
  }

  // Changes the part in place. It keeps the side to which the wall's off direction points, the
  // same side on which height_before_wall is positive.
  void remove_past_wall(BODY* part, BODY const* body) const {
    if (!cylinder()) return check_outcome(api_intersect(make_space_before(place, off(wall), body), part));
    BODY* const core = make_core(*cylinder(), body);
    check_outcome(is_past_wall_inside() ? api_subtract(core, part) : api_intersect(core, part));
  }
  // What stands on the land past the wall, or is missing behind it.
  BODY* make_space_past_wall(BODY const* body) const {
    // Starts with everything off the land, then keeps only what is past the wall. For a convex
    // chain this is what rises above the land, and for a concave one what lies beneath it.
    BODY* const space = make_space_before(place, off(land), body);
    if (!cylinder()) {
      check_outcome(api_intersect(make_space_before(place, -off(wall), body), space));
      return space;
    }
    BODY* const core = make_core(*cylinder(), body);
    check_outcome(is_past_wall_inside() ? api_intersect(core, space) : api_subtract(core, space));
    return space;
  }
};

// The border is the land's next or previous edge at the vertex, whichever side of the chain's edge
// the vertex is on.
void add_tips_at(EDGE* edge, VERTEX const* vertex, std::vector<tip_of_land>& tips) {
  for (COEDGE const* side : coedges_of(edge)) {
    bool const leaves = side->end() == vertex;
    COEDGE const* const border = leaves ? side->next() : side->previous();
    FACE const *const land = side->face(), *const wall = border->partner() ? border->partner()->face() : nullptr;
    if (!wall || !is_PLANE(land->geometry()) ||
        !(is_PLANE(wall->geometry()) || is_cylinder(&wall->geometry()->equation())))
      continue;
    // Both directions lead away from the vertex. If they agree, the land has no angle left between
    // its two edges: where the chain arrives along +x, the border must set out along -x.
    QELunit_vector const back = leaves ? -coedge_end_dir(side) : coedge_start_dir(side);
    QELunit_vector const along = leaves ? coedge_start_dir(border) : -coedge_end_dir(border);
    bool const is_convex = blend_edge_convexity(edge) == convex_edge_class;
    // The border must bend the other way than the chain, so that the wall stands up from the land
    // beside a convex chain and drops away beside a concave one.
    if (!parallel(back, along, res_near_tangent.value()) ||
        blend_edge_convexity(border->edge()) != (is_convex ? concave_edge_class : convex_edge_class))
      continue;
    tip_of_land const tip{land, wall, vertex->position(), is_convex};
    // One tool per pair of land and wall is enough, even if both ends of a chain come to the same
    // pair.
    bool const is_known =
        std::ranges::any_of(tips, [&](tip_of_land const& other) { return other.land == land && other.wall == wall; });
    if (!is_known) tips.push_back(tip);
  }
}

// Gives either tips that suit the whole selection or none. A single edge without a chamfer, or on
// the wrong side of a wall, rules out the lot.
std::vector<tip_of_land> tips_beside(ENTITY_LIST const& blended) {
  std::vector<tip_of_land> tips;
  ENTITY_LIST edges;
  for (ENTITY* entity : blended) {
    if (is_VERTEX(entity)) continue;
    EDGE* const edge = entity_cast<EDGE>(entity);
    if (!edge || !is_chamfered(edge)) return {};
    edges.add(edge);
    for (VERTEX const* vertex : vertices_of(edge)) {
      auto const is_blended = [&](EDGE* each) { return blended.contains(each); };
      // A vertex with just one blended edge is an end of the chain. Inner vertices, where the
      // chain goes on, are passed over.
      if (std::ranges::count_if(edges_around(vertex), is_blended) == 1) add_tips_at(edge, vertex, tips);
    }
  }
  auto const borders_a_land = [&](ENTITY* entity) {
    return std::ranges::any_of(tips, [&](tip_of_land const& tip) {
      return std::ranges::any_of(coedges_of(entity), [&](COEDGE const* side) { return side->face() == tip.land; });
    });
  };
  // Every edge is checked against every tip, so the tips that are returned agree in convexity. An
  // edge may touch a wall with its ends, as the last one does at the tip itself, but its middle
  // must be clearly before it.
  auto const keeps_before_walls = [&](ENTITY* entity) {
    EDGE* const edge = static_cast<EDGE*>(entity);
    return std::ranges::all_of(tips, [&](tip_of_land const& tip) {
      return (blend_edge_convexity(edge) == convex_edge_class) == tip.is_convex &&
             tip.height_before_wall(edge_mid_pos(edge)) > QELresabs &&
             std::ranges::all_of(vertices_of(edge), [&](VERTEX const* vertex) {
               return tip.height_before_wall(vertex->position()) > -QELresabs;
             });
    });
  };
  bool const suit = std::ranges::any_of(edges, borders_a_land) && std::ranges::all_of(edges, keeps_before_walls);
  return suit ? tips : std::vector<tip_of_land>();
}

// Compared before and after the lands are widened, to notice when the reshaping eats into edges
// that are yet to be chamfered.
double length_of_marked_edges(BODY const* body) {
  double length = 0.0;
  for (EDGE const* edge : edges_of(body)) {
    if (is_chamfered(edge)) length += edge->length();
  }
  return length;
}

}  // namespace

// Nothing is kept from this search. blend_past_tips_of_lands repeats it, so the marks and the body
// must not change in between.
bool come_to_tips_of_lands(ENTITY_LIST const& blended) { return !tips_beside(blended).empty(); }

void blend_past_tips_of_lands(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  std::vector<tip_of_land> const tips = tips_beside(blended);
  if (tips.empty()) bl_sys_error(BL_UNFIN_SHEET);
  // The first tip speaks for the rest, since tips_beside returns only tips of one convexity.
  bool const are_convex = tips.front().is_convex;
  // A convex chain has the space past the wall cut away and a concave one has it filled, so that
  // the land goes on in its own plane. The spaces are made from the original body's faces, not
  // from those of the copy.
  auto const widen_lands = [&](BODY* copy) {
    double const length = length_of_marked_edges(copy);
    for (tip_of_land const& tip : tips) {
      BODY* const space = tip.make_space_past_wall(body);
      check_outcome(are_convex ? api_subtract(space, copy) : api_unite(space, copy));
    }
    // The marked edges may grow with the land but not shrink. A loss beyond the tolerance means
    // that a tool has cut or buried part of the chain, and the blend is given up.
    if (length_of_marked_edges(copy) < length - QELresfit) bl_sys_error(BL_UNFIN_SHEET);
  };
  // Trimming by each tip in turn leaves only what lies before all the walls, so the widening
  // itself does not reach the body.
  auto const keep_to_this_side = [&](BODY* change) {
    for (tip_of_land const& tip : tips) tip.remove_past_wall(change, body);
  };
  (are_convex ? fix_on_reshaped_copy : fill_on_reshaped_copy)(body, blended, blend, widen_lands, keep_to_this_side);
}

}  // namespace qel
