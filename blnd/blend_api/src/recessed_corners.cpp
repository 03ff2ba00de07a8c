#include "blnd/blend_api/src/recessed_corners.hpp"

#include <algorithm>
#include <array>
#include <limits>
#include <numbers>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/filled_holes.hpp"
#include "blnd/blend_api/src/square_ends.hpp"
#include "blnd/blend_api/src/walled_ends.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/healing/boundary_repair.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// The faces of a recess follow each other from one wall to another, which meet in its place:
//
//                      |      |
//            wall      |      |      wall
//          ------------o      o------------
//                   side      side
//
// The rims shrink to the ends of the edge in which they meet.
struct recess {
  std::vector<COEDGE*> sides;  // each leads out of a face: the first back to its wall, the others onwards
  std::vector<COEDGE*> rims;
  std::vector<COEDGE*> cut_corners;  // beside the last side, as where the wall beyond that ends in an older round
  std::vector<hole> depths;          // which it leads on to, where it is deeper than its walls
  double reach = 0.0;                // of the walls, from it to where they meet
};

// Where the walls beside a recess may meet.
enum class meeting_place {
  beyond_both,  // Each goes on to there, or ends there already.
  on_one        // The recess has been cut into one of them only, up to the other.
};

double way_to(COEDGE const* side, curve const& line) {
  QELposition const from = coedge_mid_pos(side);
  return distance(from, line.eval_position(line.foot_param(from)));
}

// Whether the face of the coedge gets there if it is extended so far beyond it, or ends there already.
bool goes_on_to(COEDGE const* side, curve const& line, double reach) {
  QELposition const from = coedge_mid_pos(side), there = line.eval_position(line.foot_param(from));
  return distance(from, there) < reach &&
         dot(there - from, cross(coedge_mid_dir(side), coedge_mid_norm(side))) > -QELresabs;
}

bool lies_on_face_of(COEDGE const* side, curve const& line) {
  return point_in_face(line.eval_position(line.foot_param(coedge_mid_pos(side))), side->face()) == point_inside_face;
}

// Walls go on outside of the material if the blend is convex, or else inside it. So they do past edges of its own kind.
// One of them may run smoothly into the recess. Answers how far they go on.
std::optional<double> reach_of_walls(std::array<COEDGE*, 2> const& sides, edge_convexity_class kind,
                                     meeting_place where, double reach) {
  std::array const kinds{blend_edge_convexity(sides[0]->edge()), blend_edge_convexity(sides[1]->edge())};
  int const own = kinds[0] == kind ? 0 : 1;
  edge_convexity_class const other_kind = kinds[1 - own];
  bool const beyond_both = other_kind == kind || other_kind == smooth_edge_class;
  if (kinds[own] != kind || beyond_both != (where == meeting_place::beyond_both)) return std::nullopt;

  COEDGE const *const wall = sides[own]->partner(), *const other = sides[1 - own]->partner();
  if (wall->face() == other->face()) return std::nullopt;
  surf_surf_list const lines =
      int_surf_surf(wall->face()->geometry()->equation(), other->face()->geometry()->equation(),
                    enlarge_box(get_edge_box(wall->edge()), reach));
  for (surf_surf_int const& line : records_of(lines)) {
    if (!line.cur || !goes_on_to(wall, *line.cur, reach)) continue;
    if (beyond_both ? goes_on_to(other, *line.cur, reach) : lies_on_face_of(other, *line.cur))
      return std::max(way_to(wall, *line.cur), way_to(other, *line.cur));
  }
  return std::nullopt;
}

bool are_of_one_wall(FACE const* first, FACE const* second) {
  return first->geometry() && second->geometry() &&
         same_surfaces(first->geometry()->equation(), first->sense() == REVERSED, second->geometry()->equation(),
                       second->sense() == REVERSED);
}

// Takes the next face in, if it leads from one side to the next. Its other loops must lead nowhere else.
bool add_face(recess& to, COEDGE* side, bool convex, ENTITY_LIST const& blended) {
  constexpr std::size_t side_count = 4, most_cut_corners = 2;
  std::size_t const most_sides = side_count + (recesses_may_lead_to_cut_corners() ? most_cut_corners : 0);
  std::vector<COEDGE*> const ring = ring_of(side);
  if (!side->face()->geometry() || ring.size() < side_count || ring.size() > most_sides || !to.cut_corners.empty())
    return false;
  auto const is_free = [&](COEDGE const* coedge) { return is_manifold(coedge) && is_free_of(blended, coedge); };
  if (!std::ranges::all_of(ring, is_free)) return false;
  std::vector<COEDGE*> far_side(ring.begin() + 2, ring.end() - 1);
  auto const longest =
      std::ranges::max_element(far_side, {}, [](COEDGE const* coedge) { return coedge->edge()->length(); });
  COEDGE* const opposite = *longest;
  far_side.erase(longest);
  auto const is_alike = [&](COEDGE const* corner) {
    return blend_edge_convexity(corner->edge()) == blend_edge_convexity(opposite->edge());
  };
  if (!std::ranges::all_of(far_side, is_alike)) return false;
  for (LOOP* loop : loops_of(side->face())) {
    if (loop == side->loop()) continue;
    std::optional<hole> depth = hole_behind(loop, convex, blended);
    if (!depth) return false;
    to.depths.push_back(std::move(*depth));
  }
  to.sides.push_back(opposite);
  to.cut_corners = far_side;
  to.rims.insert(to.rims.end(), {side->next(), side->previous()});
  return true;
}

// The one that begins across a side of its first face.
std::optional<recess> recess_from(COEDGE* first, edge_convexity_class kind, meeting_place where,
                                  ENTITY_LIST const& blended) {
  constexpr int most_faces = 4;  // as a square one has across a corner
  recess found{{first}, {}, {}, {}, {}};
  double length = 0.0;  // of both rims. No wall is that far from the corner, unless that is very acute.
  for (COEDGE* side = first; found.sides.size() <= most_faces; side = found.sides.back()->partner()) {
    if (!add_face(found, side, kind == convex_edge_class, blended)) return std::nullopt;
    // Where the wall goes on beyond it, this is a groove across that.
    if (are_of_one_wall(side->face(), face_across(first))) return std::nullopt;
    length += side->next()->edge()->length() + side->previous()->edge()->length();
    std::optional<double> const reach = reach_of_walls({first, found.sides.back()}, kind, where, length);
    if (!reach) continue;
    if (!found.cut_corners.empty() && where != meeting_place::on_one) return std::nullopt;
    found.reach = *reach;
    return found;
  }
  return std::nullopt;
}

// The face that ends a blended edge, where that is the only one.
FACE const* face_ending(EDGE const* blended, VERTEX const* end) {
  constexpr std::size_t faces_at_plain_end = 3;
  std::vector<FACE*> const faces = faces_around(end);
  if (faces.size() != faces_at_plain_end || edges_around(end).size() != faces_at_plain_end) return nullptr;
  auto const beside = [&](FACE const* face) {
    return face == blended->coedge()->face() || face == face_across(blended->coedge());
  };
  auto const found = std::ranges::find_if_not(faces, beside);
  return found == faces.end() ? nullptr : *found;
}

// Whether a recess of one face is just the face that ends the blend, which does not reach across it.
bool is_wide_end(EDGE const* blended, VERTEX const* vertex, recess const& found) {
  constexpr std::size_t sides_of_one_face = 2;
  constexpr int samples = 8;
  COEDGE const* const side = found.sides.front();
  EDGE const* const rim = (side->start() == vertex ? side->previous() : side->next())->edge();
  if (found.sides.size() > sides_of_one_face) return false;
  if (!rim->geometry()) return true;
  QELunit_vector const along = blended->start() == vertex ? edge_start_dir(blended) : edge_end_dir(blended);
  double width = 0.0;
  for (int i = 0; i <= samples; ++i) {
    QELposition const point = edge_param_pos(rim, rim->param_range().interpolate(1.0 * i / samples));
    width = std::max(width, cross(point - vertex->position(), along).len());
  }
  return width > reach_of_blend(blended) + QELresabs;
}

// Whether it is the space between the flanges of a sheet that is folded over, which lean towards each other and go on
// smoothly into the bend. In a copy without that, the blend of the one flange would also cut the other. The sides of a
// slot are parallel.
bool is_between_flanges(recess const& found) {
  constexpr std::size_t sides_before_bend = 3;
  if (found.sides.size() <= sides_before_bend) return false;
  double const facing = dot(coedge_mid_norm(found.sides.front()), coedge_mid_norm(found.sides.back()));
  return facing < -QELresnor && facing > QELresnor - 1.0 &&
         std::ranges::all_of(std::span(found.sides).subspan(1, found.sides.size() - 2),
                             [](COEDGE const* side) { return smooth(side); });
}

std::optional<recess> recess_at(EDGE const* blended, blend_end end, ENTITY_LIST const& all, recess_widths widths) {
  VERTEX const* const vertex = end == at_start ? blended->start() : blended->end();
  FACE const* const face = is_manifold(blended->coedge()) ? face_ending(blended, vertex) : nullptr;
  if (!face) return std::nullopt;
  // A face between four walls that lean over it comes to a ridge where the first two of them meet.
  std::optional<recess> lowest;
  for (meeting_place const where : {meeting_place::beyond_both, meeting_place::on_one}) {
    for (COEDGE* coedge : coedges_of(face)) {
      if (coedge->start() != vertex && coedge->end() != vertex) continue;
      auto found = recess_from(coedge, blend_edge_convexity(blended), where, all);
      if (!found || is_between_flanges(*found)) continue;
      if (widths != recess_widths::any && is_wide_end(blended, vertex, *found)) continue;
      if (!lowest || found->reach < lowest->reach - QELresabs) lowest = std::move(found);
    }
    if (lowest) break;
  }
  return lowest;
}

// Returns the edge in which they meet.
EDGE* extend_walls_past(recess const& gone) {
  ENTITY_LIST walls{face_across(gone.sides.front()), face_across(gone.sides.back())}, rims, corners;
  for (COEDGE const* rim : gone.rims) {
    walls.add(face_across(rim));
    rims.add(rim->edge());
  }
  for (hole const& depth : gone.depths) fill_hole(depth);
  replace_edge_with_tvertex(rims, corners);
  for (VERTEX* corner : corners.array<VERTEX>()) {
    for (EDGE* edge : edges_around(replace_tvertex_with_vertex(corner))) edge->set_param_range(NULL_REF);
  }
  // What is left of the far side keeps its corners if the first wall takes the place of the faces between.
  EDGE* const meeting = (gone.cut_corners.empty() ? gone.sides.front() : gone.sides.back())->edge();
  std::vector<EDGE*> meetings{meeting};
  if (gone.cut_corners.empty()) {
    for (COEDGE* side : std::span(gone.sides).subspan(1)) kefl(side);
  } else {
    kefl(gone.sides.front());
    for (COEDGE* side : std::span(gone.sides).subspan(1, gone.sides.size() - 2)) kefl(side->partner());
    for (COEDGE const* corner : gone.cut_corners) {
      walls.add(face_across(corner));
      meetings.push_back(corner->edge());
    }
  }
  for (EDGE* edge : meetings) {
    edge->set_convexity(edge_cvty_unknown);
    intersect_faces_of(edge);
  }
  settle_boundaries(walls);
  return meeting;
}

// A hollow corner between walls that bend by so little that the farther one, carried on under the blend, would cut more
// off it than the recess does.
bool is_nearly_flat(EDGE const* corner, edge_convexity_class blend_kind) {
  edge_convexity_class const kind = blend_edge_convexity(corner);
  COEDGE const* const side = corner->coedge();
  return kind != blend_kind && kind != smooth_edge_class && is_manifold(side) &&
         dot(coedge_mid_norm(side), coedge_mid_norm(side->partner())) > std::numbers::sqrt2 / 2.0;
}

// Whether the blend is the same on a longer edge. Radii that vary, and stops, are measured from the end.
bool may_go_on(ATTRIB_BLEND const* blend, blend_end end) {
  if (!is_ATTRIB_CONST_ROUND(blend) && !is_ATTRIB_CONST_CHAMFER(blend)) return false;
  return static_cast<ATTRIB_FFBLEND const*>(blend)->end_data(end).stop_angle == 0.0;
}

// With the vertices between them.
ENTITY_LIST edges_of_kind(ENTITY_LIST const& blended, edge_convexity_class kind) {
  auto const is_of_kind = [&](EDGE const* edge) {
    return blended.contains(edge) && blend_edge_convexity(edge) == kind;
  };
  ENTITY_LIST found;
  for (ENTITY* entity : blended) {
    if (std::ranges::any_of(edges_of(entity), is_of_kind)) found.add(entity);
  }
  return found;
}

// To be asked for before any recess is gone, since that may leave a whole side of the body that looks like another. A
// ball may have to rest on an edge of it.
std::vector<std::pair<EDGE const*, blend_end>> ends_at_recesses(ENTITY_LIST const& blended, recess_widths widths) {
  std::vector<std::pair<EDGE const*, blend_end>> found;
  for (ENTITY const* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    for (blend_end const end : {at_start, at_end}) {
      if (edge && recess_at(edge, end, blended, widths)) found.emplace_back(edge, end);
    }
  }
  return found;
}

// Whether the face beyond the boundary that is nearest to the point leans away by less than a right angle, so that a
// blend could rest on it. The thin wall of a channel merely ends there.
bool goes_on_over_a_bend(FACE const* face, QELposition const& point) {
  COEDGE const* nearest = nullptr;
  double least = std::numeric_limits<double>::infinity();
  for (COEDGE const* coedge : coedges_of(face)) {
    double const away = closest_point_on_edge(coedge->edge(), point).distance;
    if (away >= least) continue;
    least = away;
    nearest = coedge;
  }
  return nearest && nearest->partner() &&
         dot(coedge_mid_norm(nearest), coedge_mid_norm(nearest->partner())) > QELresfit;
}

// Whether a chamfer would rest all along on a part of a wall that only the copy has. An older chamfer, say, may end one
// as a recess does, and have taken the wall away from beside another, which does not go on there. A ball would have
// found another place.
bool rests_on_extension(EDGE const* edge, EDGE const* in_copy) {
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    return std::ranges::all_of(std::array{0.1, 0.3, 0.5, 0.7, 0.9}, [&](double share) {
      std::optional<left_and_right<QELposition>> const contacts =
          contacts_of_blend(edge, edge->curve_range().interpolate(share));
      auto const is_within = [&](EDGE const* each) {
        return point_in_face((*contacts)[side], side_coedge(each, side)->face()) != point_outside_face;
      };
      return contacts && is_within(in_copy) && !is_within(edge) &&
             goes_on_over_a_bend(side_coedge(edge, side)->face(), (*contacts)[side]);
    });
  });
}

bool meets_in_patch(EDGE const* edge, ENTITY_LIST const& blended) {
  constexpr int in_mitre = 2;
  return std::ranges::any_of(vertices_of(edge), [&](VERTEX const* end) {
    return std::ranges::count_if(edges_around(end), [&](EDGE* each) { return blended.contains(each); }) > in_mitre;
  });
}

// The place, just beyond the boundary, at which one who walks from the first point to the other leaves the face.
std::optional<QELposition> place_of_leaving(FACE const* face, QELposition const& from, QELposition const& to) {
  constexpr int samples = 16, halvings = 10;
  auto const is_outside = [&](double share) {
    return point_in_face(interpolate(share, from, to), face) == point_outside_face;
  };
  for (int i = 1; i < samples; ++i) {
    double inside = (i - 1.0) / samples, outside = 1.0 * i / samples;
    if (!is_outside(outside)) continue;
    for (int halving = 0; halving < halvings; ++halving) {
      double const middle = 0.5 * (inside + outside);
      (is_outside(middle) ? outside : inside) = middle;
    }
    return interpolate(outside, from, to);
  }
  return std::nullopt;
}

// Whether a ball that is past a flat wall all along would come to rest farther out in the copy, as where a step beside
// the wall is gone that had taken its upper part away, or where the end of a turned part has been widened.
bool rests_farther_out(EDGE const* edge, EDGE const* in_copy) {
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    FACE const *const wall = side_coedge(edge, side)->face(), *const wall_in_copy = side_coedge(in_copy, side)->face();
    return is_PLANE(wall->geometry()) && std::ranges::all_of(std::array{0.1, 0.5, 0.9}, [&](double share) {
             double const t = edge->curve_range().interpolate(share);
             std::optional<left_and_right<QELposition>> const contacts = contacts_of_blend(edge, t);
             if (!contacts || point_in_face((*contacts)[side], wall) != point_outside_face) return false;
             auto const left = place_of_leaving(wall, edge->geometry()->equation().eval_position(t), (*contacts)[side]);
             return left && point_in_face(*left, wall_in_copy) != point_outside_face;
           });
  });
}

// Whether the blend touches the face on that side near that end, and whether the face is interrupted before that.
enum class touch { none, across_the_face, beyond_a_gap };

touch touch_near(EDGE const* edge, blend_end end, blend_side side) {
  constexpr double inside = 0.02;
  constexpr int samples = 16;
  double const share = (end == at_start) == (edge->sense() == FORWARD) ? inside : 1.0 - inside;
  double const t = edge->curve_range().interpolate(share);
  FACE const* const land = side_coedge(edge, side)->face();
  std::optional<left_and_right<QELposition>> const contacts = contacts_of_blend(edge, t);
  if (!contacts || !is_PLANE(land->geometry()) || point_in_face((*contacts)[side], land) == point_outside_face)
    return touch::none;
  QELposition const root = edge->geometry()->equation().eval_position(t);
  for (int i = 1; i < samples; ++i) {
    if (point_in_face(interpolate(1.0 * i / samples, root, (*contacts)[side]), land) == point_outside_face)
      return touch::beyond_a_gap;
  }
  return touch::across_the_face;
}

// The tooth of a comb has a gap beside it all along, and is blended as if it were alone.
bool comes_beyond_a_gap(EDGE const* edge, blend_end end) {
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    return touch_near(edge, end, side) == touch::beyond_a_gap &&
           touch_near(edge, opposite(end), side) == touch::across_the_face;
  });
}

// Here it would touch only the next tooth.
bool touches_only_beyond_gaps(EDGE const* edge) {
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    return touch_near(edge, at_start, side) == touch::beyond_a_gap &&
           touch_near(edge, at_end, side) == touch::beyond_a_gap;
  });
}

// Of what leads on from the faces of a recess.
std::vector<QELposition> places_beyond(recess const& found) {
  std::vector<QELposition> places;
  for (hole const& depth : found.depths) {
    for (ENTITY const* face : depth.faces) {
      for (EDGE const* edge : edges_of(face)) {
        places.push_back(edge_start_pos(edge));
        places.push_back(edge_mid_pos(edge));
      }
    }
  }
  return places;
}

// Of what stands on the first of its faces, as an arm does on the end of a block.
std::vector<QELposition> places_in_front(recess const& found) {
  FACE const* const face = found.sides.front()->face();
  if (!is_PLANE(face->geometry())) return {};
  QELposition const root = coedge_mid_pos(found.sides.front());
  QELunit_vector const outwards = coedge_mid_norm(found.sides.front());
  std::vector<QELposition> places = places_beyond(found);
  std::erase_if(places, [&](QELposition const& place) { return dot(place - root, outwards) < QELresabs; });
  return places;
}

std::vector<QELposition> corners_of(recess const& found) {
  std::vector<QELposition> corners;
  for (COEDGE const* side : found.sides) {
    for (VERTEX const* end : {side->start(), side->end()}) corners.push_back(end->position());
  }
  return corners;
}

// Whether any lies outside of a body that is to be cut, or inside of one that is to be filled.
bool any_is_left_out(std::vector<QELposition> const& places, BODY const* whole, bool convex) {
  if (places.empty()) return false;
  solid_classifier const within(faces_of(whole));
  point_containment const left_out = convex ? point_outside : point_inside;
  return std::ranges::any_of(places, [&](QELposition const& place) { return within.classify(place) == left_out; });
}

// What the blends of these edges take away there, without what would go from beyond a gap.
BODY* taken_beside(std::vector<QELposition> const& edges, BODY* body, BODY* blended) {
  BODY* const taken = copy_without_marks(body);
  check_outcome(api_subtract(blended, taken));
  auto const has_edge = [](LUMP const* lump, QELposition const& middle) {
    return std::ranges::any_of(
        edges_of(lump), [&](EDGE const* edge) { return closest_point_on_edge(edge, middle).distance < QELresabs; });
  };
  for (LUMP const* lump : lumps_of(taken)) {
    if (std::ranges::any_of(edges, [&](QELposition const& middle) { return has_edge(lump, middle); })) continue;
    for (FACE* face : faces_of(lump)) kf(face, /*remove_empty_owners=*/true);
  }
  return taken;
}

void blend_copy_past_recesses(BODY* body, ENTITY_LIST const& blended, bool convex, recess_widths widths,
                              std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  ENTITY_LIST originals{body}, copies, asked;
  copy_entities(originals, copies);
  auto* const whole = static_cast<BODY*>(copies.first());
  for (ENTITY const* entity : blended) asked.add(copies[originals.lookup(entity)]);
  keep_marks_of(asked, whole);
  outcome extended;  // A recess stays where the walls beside it cannot meet. Holes may be all that is in the way.
  auto const ends = ends_at_recesses(asked, widths);
  std::vector<QELposition> beyond, in_front;
  for (auto const& [edge, end] : ends) {
    auto const found = recess_at(edge, end, asked, widths);
    if (found) std::ranges::copy(places_beyond(*found), std::back_inserter(beyond));
    if (found && convex) std::ranges::copy(places_in_front(*found), std::back_inserter(in_front));
    outcome const result = bulletin_block([&] {
      if (!found) return;
      std::vector<QELposition> const corners = corners_of(*found);
      if (is_nearly_flat(extend_walls_past(*found), blend_edge_convexity(edge)))
        end_square(*find_ffblend_attrib(edge), end);
      // A wall that bends by little may lead into a corner of the body, and not into a recess.
      if (any_is_left_out(corners, whole, convex)) bl_sys_error(BL_UNFIN_SHEET, edge);
    });
    if (!result.ok()) extended = result;
  }
  for (ENTITY const* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    auto const* const in_copy = edge ? static_cast<EDGE const*>(copies[originals.lookup(entity)]) : nullptr;
    bool const goes_on = std::ranges::any_of(ends, [&](auto const& each) { return each.first == in_copy; });
    if (!edge || in_copy->is_lost()) continue;
    bool const is_chamfer = is_ATTRIB_CONST_CHAMFER(find_ffblend_attrib(edge));
    if (is_chamfer && goes_on) continue;
    // Patches need the walls, but two balls also meet in a ridge.
    if (is_chamfer ? rests_on_extension(edge, in_copy)
                   : !meets_in_patch(edge, blended) && rests_farther_out(edge, in_copy))
      bl_sys_error(BL_UNFIN_SHEET, edge);
  }
  std::vector<QELposition> middles;
  bool is_on_a_tooth = false;
  bool stays_beside_edges = convex;  // As a wide chamfer does, whose plane would also cut the other arm of a channel.
  for (ENTITY const* entity : blended) {
    EDGE const* const edge = convex ? entity_cast<EDGE>(entity) : nullptr;
    if (!edge) continue;
    middles.push_back(edge_mid_pos(edge));
    is_on_a_tooth = is_on_a_tooth || touches_only_beyond_gaps(edge);
    stays_beside_edges = stays_beside_edges && find<ATTRIB_CONST_CHAMFER>(edge) &&
                         !comes_beyond_a_gap(edge, at_start) && !comes_beyond_a_gap(edge, at_end);
  }
  std::vector<filled_hole> const filled = fill_holes_near(asked, convex);
  if (filled.empty()) check_outcome(extended);
  // A boss may stand out of its recess, and a pocket lead on from it. They are kept as they are.
  BODY* left_out = nullptr;
  if (any_is_left_out(beyond, whole, convex)) {
    left_out = copy_without_marks(convex ? body : whole);
    check_outcome(api_subtract(copy_without_marks(convex ? whole : body), left_out));
  }
  {
    holes_left_filled const kept(filled, convex);
    blend(whole, asked);
  }
  reject_broken_walls(filled, whole, convex);
  for (ENTITY* entity : blended) lose_attribs<ATTRIB_BLEND>(entity);
  outcome const cut_beside = bulletin_block([&] {
    if (is_on_a_tooth || stays_beside_edges) check_outcome(api_subtract(taken_beside(middles, body, whole), body));
  });
  if (is_on_a_tooth) check_outcome(cut_beside);
  if (!is_on_a_tooth && !(stays_beside_edges && cut_beside.ok()))
    check_outcome(convex ? api_intersect(whole, body) : api_unite(whole, body));
  if (left_out) check_outcome(convex ? api_unite(left_out, body) : api_subtract(left_out, body));
  // The blend may have gone on into what stands there.
  if (any_is_left_out(in_front, body, convex)) bl_sys_error(BL_UNFIN_SHEET);
}

// Seen from beyond the end of the edge, which ends in the corner:
//
//        |        wall
//        |     +----------  top
//        |     |
//        |     |    arm
//        +-----+----------
//          rim
//
FACE* top_of_arm_at(EDGE const* blended, blend_end end) {
  VERTEX const* const vertex = end == at_start ? blended->start() : blended->end();
  FACE const* const face = is_manifold(blended->coedge()) ? face_ending(blended, vertex) : nullptr;
  if (!face) return nullptr;
  QELunit_vector const along = end == at_start ? edge_start_dir(blended) : edge_end_dir(blended);
  edge_convexity_class const kind = blend_edge_convexity(blended);
  for (COEDGE const* rim : coedges_of(face)) {
    if (rim->start() != vertex && rim->end() != vertex) continue;
    auto const next = [onwards = rim->start() == vertex](COEDGE const* coedge) {
      return onwards ? coedge->next() : coedge->previous();
    };
    COEDGE const *const side = next(rim), *const top = next(side);
    auto const is_hollow = [&](COEDGE const* coedge) {
      edge_convexity_class const own = blend_edge_convexity(coedge->edge());
      return is_manifold(coedge) && own != kind && own != smooth_edge_class;
    };
    double const width = cross(coedge_end_pos(rim) - coedge_start_pos(rim), along).len();
    if (width > reach_of_blend(blended) || !is_hollow(side) || !is_hollow(top)) continue;
    if (is_PLANE(face_across(top)->geometry())) return face_across(top);
  }
  return nullptr;
}

// Whether all that the blends can reach lies behind the plane of the face.
bool lie_below(FACE const* top, ENTITY_LIST const& blended) {
  QELposition const on_top = coedge_mid_pos(top->loop()->start());
  QELunit_vector const up = sg_get_face_normal(top, on_top);
  return std::ranges::all_of(blended, [&](ENTITY const* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    return edge && std::ranges::all_of(std::array{0.0, 0.5, 1.0}, [&](double share) {
             QELposition const point = edge_param_pos(edge, edge->param_range().interpolate(share));
             return dot(on_top - point, up) > reach_of_blend(edge) + QELresabs;
           });
  });
}

}  // namespace

bool recesses_are_met(ENTITY_LIST const& blended, recess_widths widths) {
  auto const ends = ends_at_recesses(blended, widths);
  for (auto const& [edge, end] : ends) {
    if (!may_go_on(find<ATTRIB_BLEND>(edge), end)) return false;
  }
  return !ends.empty() || holes_are_near(blended);
}

bool reach_beyond_slots(ENTITY_LIST const& blended) {
  constexpr int corners_without_slot = 4;
  return std::ranges::any_of(blended, [&](ENTITY* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    auto const may_have_a_slot = [](COEDGE const* side) {
      COEDGE const* corner = side;
      for (int i = 0; i < corners_without_slot; ++i) {
        corner = corner->next();
        if (!corner || corner == side) return false;
      }
      return true;
    };
    if (!edge || blend_edge_convexity(edge) != convex_edge_class ||
        std::ranges::none_of(coedges_of(edge), may_have_a_slot))
      return false;
    return std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
      return recess_at(edge, end, blended, recess_widths::less_than_the_blend) && comes_beyond_a_gap(edge, end);
    });
  });
}

void blend_past_recesses(BODY* body, ENTITY_LIST const& blended, recess_widths widths,
                         std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  ENTITY_LIST const convex = edges_of_kind(blended, convex_edge_class);
  scoped_entity<LOP_PROTECTED_LIST> const concave(new LOP_PROTECTED_LIST);
  concave->add_ent(edges_of_kind(blended, concave_edge_class));
  auto const blend_some = [&](ENTITY_LIST const& some, bool are_convex) {
    if (some.empty()) return;
    recesses_are_met(some, widths) ? blend_copy_past_recesses(body, some, are_convex, widths, blend)
                                   : blend(body, some);
  };
  blend_some(convex, true);
  blend_some(concave->list(), false);
}

std::vector<FACE*> tops_of_arms_at_ends(ENTITY_LIST const& blended) {
  ENTITY_LIST tops;
  for (ENTITY const* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    for (blend_end const end : {at_start, at_end}) {
      if (FACE* const top = edge ? top_of_arm_at(edge, end) : nullptr) tops.add(top);
    }
  }
  std::vector<FACE*> found = tops.array<FACE>();
  std::erase_if(found, [&](FACE const* top) { return !lie_below(top, blended); });
  return found;
}

void blend_below_arm_tops(BODY* body, ENTITY_LIST const& blended,
                          std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  fix_on_reshaped_copy(body, blended, blend, [&](BODY* copy) {
    for (FACE const* top : tops_of_arms_at_ends(blended)) {
      QELposition const on_top = coedge_mid_pos(top->loop()->start());
      check_outcome(api_intersect(make_space_before(on_top, -sg_get_face_normal(top, on_top), body), copy));
    }
  });
}

}  // namespace qel
