/*
 * Blends concave edges on plane floors as if the floors went on past their rims, then trims what
 * was added at the faces beyond those rims. All entities in the list have to qualify, or the
 * search for floors comes back empty and the query answers false. The blend is made on a reshaped
 * copy through two callbacks: one extends the floors and leads the blend attributes on, the other
 * cuts the added material back and drops loose lumps. The floors, the places marked on them and
 * the spaces to cut away are worked out on the body beforehand, and the callbacks draw on them.
 */
#include "blnd/blend_api/src/sloping_rims.hpp"

#include <algorithm>
#include <array>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/src/walled_ends.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

namespace {

struct floor_face {
  FACE* face;
  std::vector<QELposition> places;  // on the blended edges
};

// Whether the face beyond the floor's border, at that end of the edge, slopes down from it.
bool ends_at_slope(COEDGE const* side, bool at_end) {
  constexpr double least_slope = 0.2, greatest_slope = 0.95;  // as sines. A slight bend does not end the floor.
  COEDGE const* const border = at_end ? side->next() : side->previous();
  // In a loop of a single coedge the neighbour is the edge itself, so there is no border at which
  // it could end.
  if (border == side || !is_manifold(border) || blend_edge_convexity(border->edge()) != convex_edge_class) return false;
  QELposition const corner = at_end ? coedge_end_pos(side) : coedge_start_pos(side);
  // The value compared is the dot product of the two normals. A 45-degree chamfer gives 0.71 and
  // counts. A wall square to the floor gives 0, and a bend of 10 degrees 0.98, so neither does.
  double const slope = dot(sg_get_face_normal(face_across(border), corner), coedge_mid_norm(side));
  return slope > least_slope && slope < greatest_slope;
}

// Tested at the middle of the edge alone: both contacts of the blend must lie inside their faces
// or on the borders of these. Where no contacts can be found, the answer is no.
bool rests_on_its_faces(EDGE const* edge) {
  auto const contacts = contacts_of_blend(edge, edge->curve_range().mid_pt());
  return contacts && std::ranges::all_of(std::array{left_side, right_side}, [&](blend_side side) {
           return point_in_face((*contacts)[side], side_coedge(edge, side)->face()) != point_outside_face;
         });
}

std::vector<floor_face> floors_with_sloping_rims(ENTITY_LIST const& blended) {
  std::vector<floor_face> floors;
  for (ENTITY* entity : blended) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    // One entity that does not fit empties the whole answer, so a caller gets floors for all the
    // edges or none.
    if (!edge || blend_edge_convexity(edge) != concave_edge_class ||
        !(find<ATTRIB_CONST_ROUND>(edge) || find<ATTRIB_CONST_CHAMFER>(edge)))
      return {};
    // A part of a chain would go on along the rest.
    for (bool const at_end : {false, true}) {
      EDGE const* const next = find_next_smooth_edge(edge, at_end);
      if (next && !blended.contains(next)) return {};
    }
    auto const is_floor = [](COEDGE const* side) {
      return is_PLANE(side->face()->geometry()) && (ends_at_slope(side, true) || ends_at_slope(side, false));
    };
    std::vector<COEDGE*> const sides = coedges_of(edge);
    // Exactly one side has to be a floor. With two, it would be open which of the faces to extend.
    if (std::ranges::count_if(sides, is_floor) != 1 || !rests_on_its_faces(edge)) return {};
    COEDGE const* const side = *std::ranges::find_if(sides, is_floor);
    auto known = std::ranges::find(floors, side->face(), &floor_face::face);
    // Insertion invalidates the iterator, so the returned one takes over. Edges on the same floor
    // share an entry, and each adds its own place to that.
    if (known == floors.end()) known = floors.insert(known, {side->face(), {}});
    known->places.push_back(coedge_mid_pos(side));
  }
  return floors;
}

void carry_blends_on(BODY const* copy) {
  // The edges to start from are gathered before the walk, so that those reached on the way do not
  // become starts themselves.
  std::vector<EDGE*> marked = edges_of(copy);
  std::erase_if(marked, [](EDGE const* edge) { return !find_ffblend_attrib(edge); });
  for (EDGE* const first : marked) {
    for (blend_end const way : {at_start, at_end}) {
      EDGE* edge = first;
      blend_end end = way;
      while (EDGE* const next = find_next_smooth_edge(edge, end == at_end)) {
        if (find_ffblend_attrib(next)) break;
        go_on_along(next, edge, end);
        // The walk leaves the next edge at the vertex where it did not come in. If it left this
        // edge at V, and the next one runs from W to V, it goes on from the start of that, at W.
        end = next->start() == (end == at_end ? edge->end() : edge->start()) ? at_end : at_start;
        edge = next;
      }
    }
  }
}

// What lies in front of the face beyond the floor's border, as far as that face goes along it.
BODY* make_space_beyond(COEDGE const* border, BODY const* body) {
  FACE const* const slope = face_across(border);
  QELposition const place = coedge_mid_pos(border);
  QELunit_vector const ahead = sg_get_face_normal(slope, place);
  // Begins with what lies above the plane of the floor, and is then narrowed to what also lies in
  // front of the slope.
  BODY* const space = make_space_before(place, coedge_mid_norm(border), body);
  if (surface const& shape = slope->geometry()->equation(); is_plane(&shape)) {
    check_outcome(api_intersect(make_space_before(place, ahead, body), space));
  } else {
    cone const& round = as<cone>(shape);
    // The normal pointing away from the axis tells a bulging face from a hollow one. With the
    // place 5 from the axis and a normal leaning outwards by 0.7, the product is 3.5, so the space
    // lies outside the core. In a hollow face it lies within.
    bool const is_bulging = dot(ahead, perpendicular_part(place - round.base.centre, round.base.normal)) > 0.0;
    BODY* const core = make_core(round, body);
    check_outcome(is_bulging ? api_subtract(core, space) : api_intersect(core, space));
  }
  // Where the next face goes on smoothly from this one, the space ends at a plane square to the
  // border, since the neighbour has a space of its own. At a real corner it is left to run on.
  auto const stop_at = [&](QELposition const& end, QELunit_vector const& back, COEDGE const* next) {
    FACE const* const other = face_across(next);
    if (other && parallel(sg_get_face_normal(other, end), sg_get_face_normal(slope, end), res_near_tangent.value()))
      check_outcome(api_intersect(make_space_before(end, back, body), space));
  };
  stop_at(coedge_start_pos(border), coedge_start_dir(border), border->previous());
  stop_at(coedge_end_pos(border), -coedge_end_dir(border), border->next());
  return space;
}

}  // namespace

bool end_at_sloping_rims(ENTITY_LIST const& blended) { return !floors_with_sloping_rims(blended).empty(); }

// Needs a list for which the query above answers true. Without floors nothing would be widened, no
// lump would touch a marked place, and the run would end in an error.
void blend_up_to_sloping_rims(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  std::vector<floor_face> const floors = floors_with_sloping_rims(blended);
  std::vector<BODY*> beyond;
  for (floor_face const& floor : floors) {
    for (COEDGE const* border : coedges_of(floor.face)) {
      FACE const* const slope = face_across(border);
      if (blend_edge_convexity(border->edge()) != convex_edge_class) continue;
      // The space is built for planes and cones alone: anything that is not a plane is taken for a
      // cone there, so other surfaces have to be turned away first.
      if (!is_PLANE(slope->geometry()) && !is_CONE(slope->geometry())) bl_sys_error(BL_UNFIN_SHEET);
      beyond.push_back(make_space_beyond(border, body));
      // The floor may run out into a point there. What is added beyond that would only touch the rest.
      for (bool const ahead : {false, true}) {
        // Both directions are taken at the same corner. If the border arrives along (1, 0, 0) and
        // the next one leaves along (-1, 0, 0), the reversed first equals the second, and the
        // floor ends in a spike.
        QELunit_vector const outwards = ahead ? coedge_end_dir(border) : -coedge_start_dir(border);
        QELunit_vector const back = ahead ? coedge_start_dir(border->next()) : -coedge_end_dir(border->previous());
        if (parallel(-outwards, back, res_near_tangent.value()))
          beyond.insert(beyond.begin(),
                        make_space_before(ahead ? coedge_end_pos(border) : coedge_start_pos(border), outwards, body));
      }
    }
  }
  auto const widen = [&](BODY* copy) {
    for (floor_face const& floor : floors) {
      // The floor is plane, so any of its places gives the same plane, and the first will do.
      QELposition const& place = floor.places.front();
      check_outcome(api_unite(make_space_before(place, -sg_get_face_normal(floor.face, place), body), copy));
    }
    // Only after the unions, as the walk has to follow the edges of the widened copy.
    carry_blends_on(copy);
  };
  auto const cut_off = [&](BODY* added) {
    for (BODY* space : beyond) check_outcome(api_subtract(space, added));
    for (LUMP* lump : lumps_of(added)) {
      auto const is_on_lump = [&](QELposition const& place) {
        return std::ranges::any_of(
            edges_of(lump), [&](EDGE const* edge) { return closest_point_on_edge(edge, place).distance < QELresabs; });
      };
      // A lump is kept if one of its edges passes through the middle of a blended edge. Others are
      // scraps that the cuts have parted from the blend.
      if (std::ranges::any_of(floors, [&](auto const& each) { return std::ranges::any_of(each.places, is_on_lump); }))
        continue;
      for (FACE* face : faces_of(lump)) delete_face(face);
    }
    if (!added->lump()) bl_sys_error(BL_UNFIN_SHEET);
  };
  fill_on_reshaped_copy(body, blended, blend, widen, cut_off);
}

}  // namespace qel
