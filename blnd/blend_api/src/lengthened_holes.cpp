/*
 * Makes the plugs that fill holes reach out beyond the mouths of those holes. For a plug face on a
 * mouth surface, lengthen either moves the face outwards, unites a new solid with the plugs, or,
 * where a hole runs across a corner, fills the room between its walls. The helpers find the way
 * for a face, or answer that there is none. The ways are read from the plugs as they came; then
 * draw_out moves the faces, and the unions come last.
 */
#include "blnd/blend_api/src/lengthened_holes.hpp"

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/straight_walls.hpp"
#include "blnd/blend_stage1/mergeable_vertices.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/healing/boundary_repair.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

// Faces are matched by surface and not by identity, so a mouth split into several faces is found
// in each of them. Planes and curved surfaces are looked up apart, just as add sorts them.
bool mouth_surfaces::contain(FACE const* face) const {
  auto const has_it = [&](surface const& mouth) { return bl_same_surfs(face->geometry()->equation(), mouth); };
  return is_PLANE(face->geometry()) ? std::ranges::any_of(planes, has_it)
                                    : std::ranges::any_of(curved, [&](auto const& mouth) { return has_it(*mouth); });
}

namespace {

// A hole whose walls lean apart, such as a countersunk one, goes on straight from its mouth.
BODY* extension_of_sunk_hole(FACE const* mouth, QELvector const& way) {
  std::vector<EDGE*> const rims = edges_of(mouth);
  curve const& path = rims.front()->geometry()->equation();
  // A single round rim gives a cylinder as wide as the mouth. Its length is that of way, which is
  // no unit vector.
  if (rims.size() == 1 && is_ellipse(&path) && as<ellipse>(path).circular()) {
    auto const& circle = as<ellipse>(path);
    return make_cylinder(circle.centre, circle.centre + way, circle.major_axis.len());
  }
  if (!blends_go_round_corner_features()) bl_sys_error(BL_UNFIN_SHEET, rims.front());
  std::vector<QELposition> corners;
  for (COEDGE const* rim : ring_of(mouth->loop()->start())) {
    // A hull fills the dents of an outline, so it fits a convex mouth with straight rims and no
    // other. A negative product marks a corner that turns inwards. A square mouth passes and gives
    // eight points, its four corners and their copies moved by way.
    bool const turns_back = triple_product(coedge_end_dir(rim), coedge_start_dir(rim->next()), way) < 0.0;
    if (!is_linear_edge(rim->edge()) || turns_back) bl_sys_error(BL_UNFIN_SHEET, rim->edge());
    corners.push_back(rim->start()->position());
    corners.push_back(rim->start()->position() + way);
  }
  return make_hull(corners);
}

// A round groove goes on round its axis, as it does below a blend that covers it in part. None for anything else.
BODY* extension_of_groove(FACE const* mouth, mouth_surfaces const& mouths) {
  QELunit_vector const out = coedge_mid_norm(mouth->loop()->start());
  for (COEDGE const* rim : ring_of(mouth->loop()->start())) {
    FACE const* const wall = rim->partner()->face();
    surface const& shape = wall->geometry()->equation();
    // The axis of a groove lies parallel to the mouth. A bore that goes straight in has its axis
    // along out, and is passed over.
    if (!is_cylinder(&shape) || mouths.contain(wall) || !perpendicular(as<cone>(shape).base.normal, out)) continue;
    ellipse const& round = as<cone>(shape).base;
    QELinterval length;
    // The corners of the wall set the length, measured along the axis from the centre of its base:
    // corners at -3 and 5 give a cylinder 8 long.
    for (VERTEX const* corner : vertices_of(wall))
      length |= QELinterval(dot(corner->position() - round.centre, round.normal));
    return make_cylinder(round.centre + length.start_pt() * round.normal, round.centre + length.end_pt() * round.normal,
                         round.major_axis.len());
  }
  return nullptr;
}

// Any other goes on between its walls, out of the mouth. That may lie in several faces.
std::optional<QELunit_vector> way_out_of(FACE const* mouth, mouth_surfaces const& mouths) {
  std::vector<COEDGE*> rims = ring_of(mouth->loop()->start());
  QELunit_vector const out = coedge_mid_norm(rims.front());
  // Behind a rim shared with another mouth there is no wall to lead the hole, so it has no say in
  // the way.
  std::erase_if(rims, [&](COEDGE const* rim) { return mouths.contain(rim->partner()->face()); });
  if (std::optional<QELunit_vector> const way = way_behind(rims)) return dot(*way, out) < 0.0 ? -*way : *way;
  // Without a common line, a flat mouth can still go out along its normal if the walls meet it
  // squarely. No answer means that the walls lean.
  bool const is_square = is_PLANE(mouth->geometry()) && std::ranges::all_of(rims, [&](COEDGE const* rim) {
                           return perpendicular(coedge_mid_norm(rim->partner()), out, QELresnor);
                         });
  return is_square ? std::optional(out) : std::nullopt;
}

// Where no line runs along all walls, a hole goes on straight from its mouth, unless it leads through the wall askew.
// Then it goes on as its edges do.
QELunit_vector way_between_leaning_walls(FACE const* mouth) {
  QELunit_vector const out = coedge_mid_norm(mouth->loop()->start());
  if (!holes_stay_open_below_blends()) return out;
  QELvector along;
  bool leans_in = false, leans_out = false;
  for (COEDGE const* rim : ring_of(mouth->loop()->start())) {
    // This edge of the wall runs up to the rim, so its end direction points towards the mouth, and
    // the sum follows the side edges on the whole.
    COEDGE const* const beyond = rim->partner()->previous();
    if (!is_linear_edge(beyond->edge())) return out;
    // A flag once set stays set. In a square plug that widens towards its mouth, all four walls
    // give a negative value, so leans_in stays false and the way is out. A slanted plug has walls
    // of both signs.
    double const lean = dot(coedge_mid_norm(rim->partner()), out);
    (lean < 0.0 ? leans_out : leans_in) = std::fabs(lean) > QELresnor || (lean < 0.0 ? leans_out : leans_in);
    along += coedge_end_dir(beyond);
  }
  return leans_in && leans_out ? normalise(along) : out;
}

struct face_move {
  FACE* face;
  QELvector way;
};

// The way of what lies in two faces that move apart.
QELvector common_way(face_move const& one, face_move const& other) {
  QELunit_vector const first = coedge_mid_norm(one.face->loop()->start()),
                       second = coedge_mid_norm(other.face->loop()->start());
  // The way sought must have the share by_first along first and by_second along second, so that
  // the part stays in both moved planes. With along = 0.5 and both shares 1, square is 0.75 and
  // both factors are 0.667, which gives 0.667 * 1.5 = 1 along either normal. Near parallel normals
  // would make square vanish, hence the early return.
  double const along = dot(first, second), square = 1.0 - along * along;
  if (same_vector(one.way, other.way) || square < QELresnor) return one.way;
  double const by_first = dot(one.way, first), by_second = dot(other.way, second);
  return ((by_first - along * by_second) / square) * first + ((by_second - along * by_first) / square) * second;
}

// The edges that end there become longer.
void draw_out(std::vector<face_move> const& moves) {
  ENTITY_LIST faces, rims, corners;
  for (auto const& [face, way] : moves) {
    faces.add(face);
    rims.add(edges_of(face));
    corners.add(vertices_of(face));
  }
  // A part of one moved face goes with that face, and a part of two takes the way that suits both.
  // The search ends at the second face.
  auto const way_of = [&](ENTITY const* part, auto const& parts_of) {
    face_move const* first = nullptr;
    for (face_move const& each : moves) {
      if (std::ranges::count(parts_of(each.face), part) == 0) continue;
      if (first) return common_way(*first, each);
      first = &each;
    }
    return first->way;
  };
  // The ways are worked out before anything moves, while faces and edges still fit each other.
  std::vector<QELvector> rim_ways, corner_ways;
  for (ENTITY const* rim : rims) rim_ways.push_back(way_of(rim, [](FACE* face) { return edges_of(face); }));
  for (ENTITY const* corner : corners)
    corner_ways.push_back(way_of(corner, [](FACE* face) { return vertices_of(face); }));
  for (auto const& [face, way] : moves) {
    std::unique_ptr<surface> const shape = face->geometry()->trans_surface(translate_transf(way));
    face->set_geometry(make_surface(*shape));
  }
  for (std::size_t i = 0; i < rim_ways.size(); ++i) {
    auto* const rim = static_cast<EDGE*>(rims[static_cast<int>(i)]);
    rim->set_geometry(make_curve(*rim->geometry()->trans_curve(translate_transf(rim_ways[i]))));
    // The curves in the parameter space of the faces belong to the old place.
    for (COEDGE* side : coedges_of(rim)) side->set_geometry(nullptr);
  }
  for (std::size_t i = 0; i < corner_ways.size(); ++i) {
    auto* const corner = static_cast<VERTEX*>(corners[static_cast<int>(i)]);
    corner->set_geometry(new APOINT(corner->position() + corner_ways[i]));
  }
  // Edges that lead up to a moved corner from outside keep their curve, but their old range would
  // still end at the old place.
  for (VERTEX const* corner : corners.array<VERTEX>()) {
    for (EDGE* edge : edges_around(corner)) edge->set_param_range(NULL_REF);
  }
  if (!faces.empty()) settle_boundaries(faces);
}

// Each rim is tested from its start up to 31/32 of its range, as the next one begins at its end. A
// place on the boundary of the added material counts as touched.
bool is_clear_of(solid_classifier const& added, FACE const* mouth) {
  constexpr int samples = 32;
  return std::ranges::all_of(edges_of(mouth), [&](EDGE const* rim) {
    for (int i = 0; i < samples; ++i) {
      double const share = 1.0 * i / samples;
      if (added.classify(edge_param_pos(rim, rim->param_range().interpolate(share))) != point_outside) return false;
    }
    return true;
  });
}

ENTITY_LIST walls_along(BODY const* plugs, mouth_surfaces const& mouths, QELunit_vector const& way) {
  ENTITY_LIST walls;
  for (FACE* face : faces_of(plugs)) {
    if (!mouths.contain(face) && contains_way(face, way)) walls.add(face);
  }
  return walls;
}

// A hole may run across a corner, so that both its mouths meet there.
std::optional<QELunit_vector> way_across_corner(BODY const* plugs, mouth_surfaces const& mouths) {
  if (!holes_stay_open_below_blends()) return std::nullopt;
  for (FACE const* face : faces_of(plugs)) {
    if (!mouths.contain(face)) continue;
    for (COEDGE const* rim : coedges_of(face)) {
      FACE const* const other = rim->partner()->face();
      if (!mouths.contain(other)) continue;
      // Both ways point out of their own mouths, so they are contrary where one hole joins the
      // two.
      std::optional<QELunit_vector> const one_way = way_out_of(face, mouths), other_way = way_out_of(other, mouths);
      if (one_way && other_way && antiparallel(*one_way, *other_way) &&
          have_a_section(walls_along(plugs, mouths, *one_way), *one_way))
        return one_way;
    }
  }
  return std::nullopt;
}

}  // namespace

std::vector<QELposition> lengthen(BODY* plugs, mouth_surfaces const& mouths, double by, solid_classifier const& added) {
  constexpr int samples = 8;
  std::vector<QELposition> ends;
  std::vector<face_move> moves;
  std::vector<BODY*> extensions;
  // Mouths along this way share an edge and are not moved one by one; a common filling below
  // serves them.
  std::optional<QELunit_vector> const across_corner = way_across_corner(plugs, mouths);
  for (FACE* face : faces_of(plugs)) {
    if (!mouths.contain(face)) continue;
    if (BODY* const groove = is_PLANE(face->geometry()) ? extension_of_groove(face, mouths) : nullptr) {
      extensions.push_back(groove);
      place_like(groove, plugs);
      continue;
    }
    std::optional<QELunit_vector> const straight_on = way_out_of(face, mouths);
    // With leaning walls, a hole stays as it is where nothing added touches its rim.
    if (!straight_on && is_clear_of(added, face)) continue;
    if (!straight_on && !is_PLANE(face->geometry())) bl_sys_error(BL_UNFIN_SHEET, face);
    QELvector const way = by * (straight_on ? *straight_on : way_between_leaning_walls(face));
    for (EDGE const* rim : edges_of(face)) {
      for (int i = 0; i < samples; ++i)
        ends.push_back(edge_param_pos(rim, rim->param_range().interpolate((i + 0.5) / samples)) + way);
    }
    if (across_corner && biparallel(way, *across_corner)) continue;
    if (straight_on) {
      moves.push_back({face, way});
    } else {
      extensions.push_back(extension_of_sunk_hole(face, way));
      place_like(extensions.back(), plugs);
    }
  }
  if (across_corner) {
    QELposition const root = ends.front();
    // The range grows from here to take in all ends, measured from root: with by = 5 and ends at 0
    // and -12 it runs from -12 to 5.
    QELinterval length(-by, by);
    for (QELposition const& end : ends) length |= QELinterval(dot(end - root, *across_corner));
    ENTITY_LIST const walls = walls_along(plugs, mouths, *across_corner);
    for (BODY* extension : fill_between(walls, root, *across_corner, length, /*are_hollow=*/false)) {
      place_like(extension, plugs);
      extensions.push_back(extension);
    }
  }
  // The moves point to faces of the plugs, which a union may split or replace, so this has to come
  // first.
  draw_out(moves);
  for (BODY* extension : extensions) check_outcome(api_unite(extension, plugs));
  return ends;
}

}  // namespace qel
