#include "blnd/blend_api/src/inner_mitres.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "blnd/blend_api/edge_operations.hpp"
#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/src/near_end_walls.hpp"
#include "blnd/blend_api/src/tight_ridges.hpp"
#include "blnd/blend_api/src/walled_ends.hpp"
#include "blnd/blend_attrib/chamfer_setters.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/boolean/known_meetings.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

namespace {

// One of the two faces from which the blends start, up to where that ends in the concave edge.
struct land {
  FACE const* face;
  EDGE const* rim;
  FACE const* wall = nullptr;  // at which the blends that start from the face end, if there is one
  double to_wall = std::numeric_limits<double>::infinity();
};

struct inner_corner {
  QELposition place, on_crease;
  std::array<land, 2> lands;

  land const* land_on(FACE const* face) const {
    auto const found = std::ranges::find(lands, face, &land::face);
    return found == lands.end() ? nullptr : &*found;
  }
  land const& land_beyond(FACE const* face) const { return lands[lands[0].face == face ? 1 : 0]; }
};

bool is_plain(FACE const* face) {
  return is_PLANE(face->geometry()) || (is_CONE(face->geometry()) && as<cone>(face->geometry()->equation()).circular());
}

bool is_convex_blend(ENTITY* entity) {
  EDGE* const edge = entity_cast<EDGE>(entity);
  if (!edge || blend_edge_convexity(edge) != convex_edge_class) return false;
  auto* const variable = find<ATTRIB_VAR_BLEND>(edge);
  return variable ? size_by_offsets(*variable).has_value()
                  : find<ATTRIB_CONST_ROUND>(edge) || find<ATTRIB_CONST_CHAMFER>(edge);
}

// Follows the blended edges of the face.
void find_wall(land& from, VERTEX const* corner, ENTITY_LIST const& blended) {
  EDGE const* rim = from.rim;
  VERTEX const* end = corner;
  for (int passed = 0; passed < blended.iteration_count(); ++passed) {
    end = rim->other_vertex(end);
    if (end == corner) return;
    std::vector<EDGE*> around = edges_around(end);
    std::erase_if(around, [&](EDGE const* edge) { return edge == rim; });
    auto const next = std::ranges::find_if(around, [&](EDGE* edge) { return blended.contains(edge); });
    if (next == around.end()) {
      for (EDGE const* edge : around) {
        COEDGE const* const side = edge->coedge(from.face);
        if (!side || blend_edge_convexity(edge) != concave_edge_class) continue;
        from.wall = face_across(side);
        from.to_wall = distance(end->position(), corner->position());
      }
      return;
    }
    if (!(*next)->coedge(from.face)) return;
    rim = *next;
  }
}

// Whether the face leads up from the other one to its wall at a slant, as a chamfer does.
bool is_ramp(land const& ramp, FACE const* floor, QELposition const& corner) {
  constexpr double least = 0.2;  // the cosine of the angle between the normals
  QELunit_vector const normal = sg_get_face_normal(ramp.face, corner);
  return ramp.wall && dot(normal, sg_get_face_normal(floor, corner)) > least &&
         dot(normal, sg_get_face_normal(ramp.wall, corner)) > least;
}

std::optional<inner_corner> inner_corner_at(VERTEX const* vertex, ENTITY_LIST const& blended) {
  EDGE const* crease = nullptr;
  std::vector<EDGE*> rims;
  for (EDGE* edge : edges_around(vertex)) {
    if (blended.contains(edge)) {
      rims.push_back(edge);
    } else if (blend_edge_convexity(edge) == concave_edge_class && !crease) {
      crease = edge;
    } else if (blend_edge_convexity(edge) != smooth_edge_class) {
      return std::nullopt;
    }
  }
  if (!crease || rims.size() != 2 || !is_manifold(crease->coedge())) return std::nullopt;
  std::vector<FACE*> const faces = faces_of(crease);
  if (faces.size() != 2) return std::nullopt;
  if (!rims.front()->coedge(faces.front())) std::swap(rims.front(), rims.back());
  inner_corner corner{
      vertex->position(), edge_mid_pos(crease), {land{faces.front(), rims.front()}, land{faces.back(), rims.back()}}};
  for (land& each : corner.lands) {
    if (!each.rim->coedge(each.face) || corner.land_beyond(each.face).rim->coedge(each.face) || !is_plain(each.face))
      return std::nullopt;
    find_wall(each, vertex, blended);
    if (each.wall && !is_plain(each.wall)) return std::nullopt;
  }
  auto const& [first, second] = corner.lands;
  bool const is_first = first.to_wall < second.to_wall;
  if (!is_ramp(is_first ? first : second, (is_first ? second : first).face, corner.place)) return std::nullopt;
  return corner;
}

std::vector<inner_corner> inner_corners_of(ENTITY_LIST const& blended) {
  std::vector<inner_corner> corners;
  if (!std::ranges::all_of(blended, is_convex_blend)) return corners;
  ENTITY_LIST ends;
  for (ENTITY const* edge : blended) ends.add(vertices_of(edge));
  for (ENTITY const* end : ends) {
    if (auto const corner = inner_corner_at(static_cast<VERTEX const*>(end), blended)) corners.push_back(*corner);
  }
  return corners;
}

// Leaves what lies in front of the face, as far as that would go on.
void keep_in_front_of(FACE const* face, QELposition const& near, BODY* piece) {
  surface const& shape = face->geometry()->equation();
  QELposition const on_face = shape.find_foot(near).point;
  QELunit_vector const ahead = sg_get_face_normal(face, on_face);
  if (is_plane(&shape)) return check_outcome(api_intersect(make_space_before(on_face, ahead, piece), piece));
  cone const& round = as<cone>(shape);
  bool const is_outside = dot(ahead, perpendicular_part(on_face - round.base.centre, round.base.normal)) > 0.0;
  BODY* const core = make_core(round, piece);
  check_outcome(is_outside ? api_subtract(core, piece) : api_intersect(core, piece));
}

// What stands on the face beyond the corner, up to the walls at which the blends end.
BODY* piece_past(inner_corner const& corner, FACE const* face, BODY const* whole) {
  BODY* const piece = copy_without_marks(whole);
  keep_in_front_of(face, corner.place, piece);
  for (land const& each : corner.lands) {
    if (each.wall) keep_in_front_of(each.wall, corner.place, piece);
  }
  for (LUMP* lump : lumps_of(piece)) {
    bool const is_beside = std::ranges::any_of(edges_of(lump), [&](EDGE const* edge) {
      return closest_point_on_edge(edge, corner.on_crease).distance < QELresabs;
    });
    if (is_beside) continue;
    for (FACE* face : faces_of(lump)) delete_face(face);
  }
  if (!piece->lump()) bl_sys_error(BL_UNFIN_SHEET);
  return piece;
}

// Has the blends go on along the edge that the face has got there.
void carry_blend_on(QELposition const& corner, QELunit_vector const& onwards, BODY const* copy) {
  for (EDGE* edge : edges_of(copy)) {
    if (!find_ffblend_attrib(edge)) continue;
    edge_foot const foot = closest_point_on_edge(edge, corner);
    if (foot.distance > QELresabs) continue;
    blend_end end = dot(edge_param_dir(edge, foot.param), onwards) > 0.0 ? at_end : at_start;
    while (EDGE* const next = find_next_smooth_edge(edge, end == at_end)) {
      if (find_ffblend_attrib(next)) break;
      go_on_along(next, edge, end);
      end = next->start() == (end == at_end ? edge->end() : edge->start()) ? at_end : at_start;
      edge = next;
    }
    return;
  }
  bl_sys_error(BL_UNFIN_SHEET);
}

// Whether all walls there go on about square to the face.
bool has_upright_walls(FACE const* face) {
  constexpr double greatest_lean = 0.2;
  return std::ranges::all_of(coedges_of(face), [&](COEDGE const* coedge) {
    return std::fabs(dot(coedge_mid_norm(coedge), coedge_mid_norm(coedge->partner()))) < greatest_lean;
  });
}

// Has the body go on below a plane, however thin it is there. False if its walls lead elsewhere.
bool deepen(plane const& floor, double depth, BODY* copy) {
  check_outcome(api_intersect(make_space_before(floor.root_point, floor.normal, copy), copy));
  std::vector<FACE*> faces = faces_of(copy);
  std::erase_if(faces, [&](FACE const* face) {
    return !is_PLANE(face->geometry()) || !parallel(coedge_mid_norm(face->loop()->start()), -floor.normal) ||
           std::fabs(as<plane>(face->geometry()->equation()).signed_distance(floor.root_point)) > QELresabs;
  });
  if (!std::ranges::all_of(faces, has_upright_walls)) return false;
  for (FACE* face : faces) move_wall(face, -depth * floor.normal);
  return true;
}

// Between a floor and a wall, a face would lead on out of the body at a slant.
void deepen_below(inner_corner const& corner, land const& floor, BODY* copy) {
  // Beside older blends of the floor's other edges, it is only below those that the walls are upright.
  constexpr double shares[] = {0.01, 1.01}, deep = 4.0;
  double const reach = reach_of_blend(floor.rim);
  QELunit_vector const up = sg_get_face_normal(floor.face, corner.place);
  for (double const share : shares) {
    bool done = false;
    outcome const made = bulletin_block([&] {
      done = deepen(plane(corner.place - share * reach * up, up), deep * reach, copy);
      if (!done) bl_sys_error(BL_UNFIN_SHEET);
    });
    if (made.ok()) return;
  }
  bl_sys_error(BL_UNFIN_SHEET);
}

// What the blends leave of a copy on which the face goes on past its corners. Takes those places off the list that were
// there before the copy was blended.
BODY* blend_on_whole_face(FACE const* face, std::vector<inner_corner> const& corners, BODY* body,
                          ENTITY_LIST const& blended, fix_all const& blend, std::vector<QELposition>& unseen) {
  ENTITY_LIST originals{body}, copies;
  copy_entities(originals, copies);
  auto* const copy = static_cast<BODY*>(copies.first());
  ENTITY_LIST own, marked;
  for (ENTITY const* entity : blended) own.add(copies[originals.lookup(entity)]);
  keep_marks_of(own, copy);
  std::vector<FACE const*> floors;
  for (inner_corner const& corner : corners) {
    land const* const own = corner.land_on(face);
    land const& floor = corner.land_beyond(face);
    if (!own || own->to_wall >= floor.to_wall || !is_PLANE(floor.face->geometry()) ||
        std::ranges::count(floors, floor.face) > 0)
      continue;
    floors.push_back(floor.face);
    deepen_below(corner, floor, copy);
  }
  BODY* const whole = copy_without_marks(copy);
  for (inner_corner const& corner : corners) {
    if (corner.land_on(face)) check_outcome(api_subtract(piece_past(corner, face, whole), copy));
  }
  delete_body(whole);
  std::erase_if(unseen, [&](QELposition const& place) { return point_in_body(place, copy) != point_outside; });
  for (inner_corner const& corner : corners) {
    land const* const land = corner.land_on(face);
    if (!land) continue;
    bool const from_start = same_point(land->rim->start_pos(), corner.place);
    carry_blend_on(corner.place, from_start ? -edge_start_dir(land->rim) : edge_end_dir(land->rim), copy);
  }
  for (EDGE* edge : edges_of(copy)) {
    if (find_ffblend_attrib(edge)) marked.add(edge);
  }
  // The extended interface gives a whole chain one surface. Standard chamfers go farther, where they are alike.
  auto const* const variable = find<ATTRIB_VAR_BLEND>(marked.first());
  if (variable) {
    double const size = *size_by_offsets(*variable);
    double const size_in_space = size * get_owner_transf(marked.first()).scaling();
    bool const are_alike =
        std::ranges::all_of(marked, [&](ENTITY const* edge) { return is_as_wide_as_standard(edge, size); });
    for (ENTITY* entity : marked) lose_attribs<ATTRIB_BLEND>(entity);
    if (!are_alike) {
      check_outcome(api_tvk_chamfer_edges_callback(marked, size_in_space, size_in_space));
      return copy;
    }
    set_const_chamfers(marked, size_in_space, size_in_space);
  }
  blend(copy, marked);
  return copy;
}

// Takes away from the body what all the others lack. False if that is nothing.
bool take_what_all_lack(std::vector<BODY*> const& blended_wholes, BODY* body) {
  BODY* taken = nullptr;
  for (BODY* whole : blended_wholes) {
    BODY* const lost = copy_without_marks(body);
    check_outcome(api_subtract(whole, lost));
    if (taken) check_outcome(api_intersect(lost, taken));
    if (!taken) taken = lost;
  }
  if (!taken->lump()) return false;
  check_outcome(api_subtract(taken, body));
  return true;
}

// The same from the other side: leaves what any of them has left.
void leave_what_any_has(std::vector<BODY*> const& blended_wholes, BODY* body) {
  BODY* left = nullptr;
  for (BODY* whole : blended_wholes) {
    BODY* const part = copy_without_marks(body);
    check_outcome(api_intersect(whole, part));
    if (left) check_outcome(api_unite(part, left));
    if (!left) left = part;
  }
  check_outcome(api_intersect(left, body));
}

// Of a pocket, between two walls whose rims are blended.
struct pocket_corner {
  QELposition place;
  std::array<FACE const*, 2> walls;
  std::array<EDGE*, 2> rims;
  FACE const* floor;
  double height;
};

std::optional<pocket_corner> pocket_corner_at(VERTEX const* vertex, ENTITY_LIST const& blended) {
  std::vector<EDGE*> rims = edges_around(vertex);
  auto const is_rim = [&](EDGE* edge) { return blended.contains(edge); };
  auto const upright = std::ranges::find_if_not(rims, is_rim);
  if (rims.size() != 3 || upright == rims.end()) return std::nullopt;
  EDGE* const crease = *upright;
  rims.erase(upright);
  if (!std::ranges::all_of(rims, is_rim) || blend_edge_convexity(crease) != concave_edge_class ||
      !is_linear_edge(crease))
    return std::nullopt;
  VERTEX const* const foot = crease->other_vertex(vertex);
  std::vector<EDGE*> const at_foot = edges_around(foot);
  std::vector<FACE*> const walls = faces_of(crease);
  if (walls.size() != 2 || at_foot.size() != 3) return std::nullopt;
  FACE const* floor = nullptr;
  for (EDGE* edge : at_foot) {
    if (blend_edge_convexity(edge) != concave_edge_class) return std::nullopt;
    for (FACE* face : faces_of(edge)) {
      if (std::ranges::count(walls, face) == 0) floor = face;
    }
  }
  if (!rims.front()->coedge(walls.front())) std::swap(rims.front(), rims.back());
  bool const suit = floor && is_PLANE(floor->geometry()) && rims.front()->coedge(walls.front()) &&
                    rims.back()->coedge(walls.back()) &&
                    std::ranges::all_of(walls, [](FACE const* wall) { return is_PLANE(wall->geometry()); });
  if (!suit) return std::nullopt;
  return pocket_corner{vertex->position(),
                       {walls.front(), walls.back()},
                       {rims.front(), rims.back()},
                       floor,
                       distance(vertex->position(), foot->position())};
}

// Whether the ball touches the wall somewhere. Where that is too low all along, it would rest on the far edge.
bool has_room_above(FACE const* floor, FACE const* wall, EDGE const* rim) {
  constexpr double shares[] = {0.0, 0.5, 1.0};
  auto const& level = as<plane>(floor->geometry()->equation());
  auto const& upright = as<plane>(wall->geometry()->equation());
  QELunit_vector const up = sg_get_face_normal(floor, level.root_point);
  return std::ranges::any_of(shares, [&](double share) {
    auto const contacts = contacts_of_blend(rim, rim->curve_range().interpolate(share));
    return contacts && std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
             QELposition const& contact = (*contacts)[side];
             return std::fabs(upright.signed_distance(contact)) < QELresabs &&
                    dot(contact - level.root_point, up) > QELresabs;
           });
  });
}

// None if some of them meet otherwise, or not at all.
std::vector<pocket_corner> pocket_corners_of(ENTITY_LIST const& blended) {
  auto const suits = [](ENTITY* entity) { return is_convex_blend(entity) && !find<ATTRIB_VAR_BLEND>(entity); };
  if (!std::ranges::all_of(blended, suits)) return {};
  std::vector<pocket_corner> corners;
  ENTITY_LIST ends, met;
  for (ENTITY const* edge : blended) ends.add(vertices_of(edge));
  for (ENTITY const* end : ends) {
    auto const* const vertex = static_cast<VERTEX const*>(end);
    if (std::ranges::count_if(edges_around(vertex), [&](EDGE* edge) { return blended.contains(edge); }) < 2) continue;
    auto const corner = pocket_corner_at(vertex, blended);
    if (!corner) return {};
    for (EDGE* rim : corner->rims) met.add(rim);
    corners.push_back(*corner);
  }
  return met.iteration_count() == blended.iteration_count() ? corners : std::vector<pocket_corner>();
}

// What the blend of one of the two rims leaves if the pocket goes on past the corner along its wall.
BODY* blend_on_past_corner(pocket_corner const& corner, int which, BODY* body, fix_all const& blend) {
  EDGE* const rim = corner.rims[which];
  ENTITY_LIST originals{body}, copies;
  copy_entities(originals, copies);
  auto* const copy = static_cast<BODY*>(copies.first());
  keep_marks_of(ENTITY_LIST{copies[originals.lookup(rim)]}, copy);

  BODY* const beyond = copy_without_marks(copy);
  keep_in_front_of(corner.walls[which], corner.place, beyond);
  keep_in_front_of(corner.floor, corner.place, beyond);
  QELunit_vector const behind = -sg_get_face_normal(corner.walls[1 - which], corner.place);
  check_outcome(api_intersect(make_space_before(corner.place, behind, beyond), beyond));
  check_outcome(api_subtract(beyond, copy));
  carry_blend_on(corner.place, same_point(rim->start_pos(), corner.place) ? -edge_start_dir(rim) : edge_end_dir(rim),
                 copy);
  ENTITY_LIST marked;
  for (EDGE* edge : edges_of(copy)) {
    if (find_ffblend_attrib(edge)) marked.add(edge);
  }
  blend(copy, marked);
  return copy;
}

}  // namespace

bool meet_above_low_corners(ENTITY_LIST const& blended) {
  // Along a sloping rim, the spring comes farther down on the crease than the blend is wide.
  constexpr double steepest = 2.0;
  std::vector<pocket_corner> const corners = pocket_corners_of(blended);
  return std::ranges::any_of(corners,
                             [](pocket_corner const& corner) {
                               return std::ranges::any_of(corner.rims, [&](EDGE const* rim) {
                                 return steepest * reach_of_blend(rim) > corner.height;
                               });
                             }) &&
         std::ranges::all_of(corners, [](pocket_corner const& corner) {
           return has_room_above(corner.floor, corner.walls[0], corner.rims[0]) &&
                  has_room_above(corner.floor, corner.walls[1], corner.rims[1]);
         });
}

void blend_above_low_corners(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  known_meetings const remembered;
  std::vector<BODY*> left;
  for (pocket_corner const& corner : pocket_corners_of(blended)) {
    left.push_back(blend_on_past_corner(corner, 0, body, blend));
    check_outcome(api_unite(blend_on_past_corner(corner, 1, body, blend), left.back()));
  }
  for (ENTITY* entity : blended) lose_attribs<ATTRIB_BLEND>(entity);
  for (BODY* each : left) check_outcome(api_intersect(each, body));
}

bool meet_at_inner_corners(ENTITY_LIST const& blended) { return !inner_corners_of(blended).empty(); }

void blend_up_to_inner_corners(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  known_meetings const remembered;
  std::vector<inner_corner> const corners = inner_corners_of(blended);
  std::vector<FACE const*> faces;
  for (inner_corner const& corner : corners) {
    for (land const& each : corner.lands) {
      if (std::ranges::count(faces, each.face) == 0) faces.push_back(each.face);
    }
  }
  std::vector<QELposition> unseen;
  for (EDGE const* edge : edges_of(body)) unseen.push_back(edge_mid_pos(edge));
  std::vector<BODY*> wholes;
  for (FACE const* face : faces) wholes.push_back(blend_on_whole_face(face, corners, body, blended, blend, unseen));
  // The body goes on in front of all the faces, as it does round a pocket. No copy tells what the blends leave there.
  if (!unseen.empty()) bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, unseen.front());
  for (ENTITY* entity : blended) lose_attribs<ATTRIB_BLEND>(entity);
  bool is_any_taken = true;
  if (bulletin_block([&] { is_any_taken = take_what_all_lack(wholes, body); }).ok()) {
    if (!is_any_taken) bl_sys_error(BL_UNFIN_SHEET);
    return;
  }
  // What rounds take ends in cusps along the wall on which they rest, unlike what they leave.
  auto const leave_the_rest = [&] { leave_what_any_has(wholes, body); };
  if (bulletin_block(leave_the_rest).ok()) return;
  // Where they cross beside another edge, the two cannot be told apart at the usual resolution, and at the finest, the
  // crossing is not found twice in the same place.
  constexpr double fine_enough = 1e-8;
  {
    tolerance_scope const fine(QELresabs, std::min<double>(QELresabs, fine_enough));
    leave_the_rest();
  }
  if (!check_changes(body).ok()) bl_sys_error(BL_UNFIN_SHEET);
}

}  // namespace qel
