/*
 * Finds older fillets beside the edges to be blended, cuts them out of the body, and blends their
 * sharp feet together with those edges. as_fillet and corner_filled_by recognise the faces and
 * give the corners of the wedge that a face fills, while fillets_with_neighbours follows the chain
 * from face to face. The questions and the functions that blend run the same search, so the body
 * must still hold the fillets when either is called. New edges get a copy of one listed blend,
 * which is why the questions ask for one size.
 */
#include "blnd/blend_api/src/cusped_fillets.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/src/awaited_entity.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// The two faces beside a fillet would meet the plane in which it ends in the corner.
struct fillet_end {
  // The springs are the two ends of the arc. is_blended tells whether that arc is itself listed
  // for a blend.
  QELposition corner;
  std::array<QELposition, 2> springs;
  bool is_blended;
};

struct old_fillet {
  double radius;
  std::vector<fillet_end> ends;

  // The two ends give a triangle each, and their hull is a prism that holds the whole filling. At
  // a right angle and a radius of 2 the triangle has an area of 2. The filling takes 4 - pi of
  // that, about 0.86, and the rest lies in front of the fillet.
  std::vector<QELposition> corners_of_wedge() const {
    std::vector<QELposition> corners;
    for (fillet_end const& end : ends) corners.insert(corners.end(), {end.corner, end.springs[0], end.springs[1]});
    return corners;
  }
};

struct old_fillets {
  std::vector<old_fillet> fillets;
  std::vector<std::vector<QELposition>> wedges;  // The corners of each that they or the balls between them fill.

  void take_out_of(BODY* body) const {
    for (std::vector<QELposition> const& corners : wedges) {
      // The corners were measured in the body's own space, so the hull has to be placed like the
      // body before it can cut.
      BODY* const wedge = make_hull(corners);
      place_like(wedge, body);
      check_outcome(api_subtract(wedge, body));
    }
  }
};

std::optional<QELposition> common_point(std::array<plane, 3> const& planes) {
  // The first plane holds the root, so its term would be zero and the sum begins at 1. For x = 0
  // with its root at the origin, y = 2 and z = 3, the sum is (0, 2, 3) and the volume 1, which
  // gives the point (0, 2, 3). Normals that lie in one plane have no volume, and then there is no
  // single point.
  QELposition const root = planes[0].root_point;
  QELvector sum;
  for (std::size_t i = 1; i < planes.size(); ++i)
    sum -= planes[i].signed_distance(root) * cross(planes[(i + 1) % 3].normal, planes[(i + 2) % 3].normal);
  double const volume = triple_product(planes[0].normal, planes[1].normal, planes[2].normal);
  return std::fabs(volume) < QELresnor ? std::nullopt : std::optional(root + sum / volume);
}

// A hollow cylinder that is tangent to two planes, from one plane to another.
std::optional<old_fillet> as_fillet(FACE* face, ENTITY_LIST const& blended) {
  constexpr std::size_t springs_and_ends = 4;
  surface const& shape = face->geometry()->equation();
  std::vector<COEDGE*> const sides = coedges_of(face);
  if (!is_cylinder(&shape) || !as<cone>(shape).circular() || sides.size() != springs_and_ends) return std::nullopt;
  auto const is_spring = [](COEDGE const* side) {
    return is_linear_edge(side->edge()) && blend_edge_convexity(side->edge()) == smooth_edge_class &&
           face_across(side) && is_PLANE(face_across(side)->geometry());
  };
  ellipse const& base = as<cone>(shape).base;
  // The normal leads out of the material. If it also leads away from the axis, the cylinder is a
  // solid round and not a hollow one.
  QELposition const place = coedge_mid_pos(sides.front());
  if (dot(sg_get_face_normal(face, place), perpendicular_part(place - base.centre, base.normal)) > 0.0)
    return std::nullopt;
  old_fillet found{base.major_axis_length(), {}};
  for (COEDGE const* side : sides) {
    if (is_spring(side)) continue;
    // Springs and ends have to take turns, because the corner of an end is found from the flats on
    // either side of it.
    if (!is_elliptical_edge(side->edge()) || !is_spring(side->previous()) || !is_spring(side->next()))
      return std::nullopt;
    auto const& arc = as<ellipse>(side->edge()->geometry()->equation());
    auto const beside = [](COEDGE const* spring) { return as<plane>(face_across(spring)->geometry()->equation()); };
    // At a mitre the arc is an ellipse and its plane is oblique, so the corner lies where the
    // sharp foot would meet the mitre. Parallel flats have no such corner, and the face is
    // refused.
    std::optional<QELposition> const corner =
        common_point({plane(arc.centre, arc.normal), beside(side->previous()), beside(side->next())});
    if (!corner) return std::nullopt;
    found.ends.push_back(
        {*corner, {side->start()->position(), side->end()->position()}, blended.contains(side->edge())});
  }
  return found.ends.size() == 2 ? std::optional(found) : std::nullopt;
}

// The corner in which three fillets meet in a ball, up to their ends.
std::vector<QELposition> corner_filled_by(FACE const* face) {
  constexpr std::size_t fillets = 3;
  std::vector<VERTEX*> const tips = vertices_of(face);
  if (!is_SPHERE(face->geometry()) || tips.size() != fillets || coedges_of(face).size() != fillets) return {};
  auto const& ball = as<sphere>(face->geometry()->equation());
  // The ball touches a flat at each tip, so the flat is the plane through the tip and square to
  // the line from the centre.
  auto const floor_at = [&](VERTEX const* tip) {
    return plane(tip->position(), normalise(tip->position() - ball.centre));
  };
  std::array const floors{floor_at(tips[0]), floor_at(tips[1]), floor_at(tips[2])};
  std::optional<QELposition> const corner = common_point(floors);
  if (!corner) return {};
  std::vector<QELposition> corners{*corner};
  // For a ball of radius 2 about (2, 2, 2) in a corner at the origin, the tips are like (2, 2, 0),
  // and the points on the sharp edges like (0, 2, 0). The sense of along does not matter, as it
  // enters twice.
  for (std::size_t i = 0; i < fillets; ++i) {
    corners.push_back(tips[i]->position());
    QELunit_vector const along = normalise(cross(floors[i].normal, floors[(i + 1) % fillets].normal));
    corners.push_back(*corner + dot(ball.centre - *corner, along) * along);
  }
  return corners;
}

// Leads away from the given end, whichever way the edge itself runs.
QELunit_vector direction_from(VERTEX const* end, EDGE const* edge) {
  return edge->start() == end ? edge_start_dir(edge) : -edge_end_dir(edge);
}

// The listed arcs that meet a straight edge in a cusp.
std::vector<EDGE*> arcs_beside(EDGE const* edge, ENTITY_LIST const& blended) {
  std::vector<EDGE*> found;
  if (!is_linear_edge(edge)) return found;
  // Both directions lead away from the vertex, so they agree where the arc turns back along the
  // straight edge. An arc that goes on smoothly from it has the opposite direction, and is left
  // out.
  for (VERTEX const* end : vertices_of(edge)) {
    for (EDGE* arc : edges_around(end)) {
      if (blended.contains(arc) && is_elliptical_edge(arc) &&
          parallel(direction_from(end, arc), direction_from(end, edge)))
        found.push_back(arc);
    }
  }
  return found;
}

void add_round_faces_beside(EDGE const* edge, ENTITY_LIST& faces) {
  for (FACE* face : faces_of(edge)) {
    if (!is_PLANE(face->geometry())) faces.add(face);
  }
}

// With all others that meet them. None if there is something else in a chain of them.
old_fillets fillets_with_neighbours(ENTITY_LIST faces, ENTITY_LIST const& blended) {
  old_fillets found;
  for (ENTITY* entity : faces) {
    auto* const face = static_cast<FACE*>(entity);
    if (std::optional<old_fillet> const fillet = as_fillet(face, blended)) {
      found.fillets.push_back(*fillet);
      found.wedges.push_back(fillet->corners_of_wedge());
    } else {
      found.wedges.push_back(corner_filled_by(face));
      // Callers tell by the empty list of fillets that the chain was given up.
      if (found.wedges.back().empty()) return {};
    }
    // Faces across the curved sides join the list during the walk, so that mitres and balls lead
    // on to the next fillet. Flat faces end the chain.
    for (EDGE const* side : edges_of(face)) {
      if (!is_linear_edge(side)) add_round_faces_beside(side, faces);
    }
  }
  return found;
}

old_fillets cusped_fillets(ENTITY_LIST const& blended) {
  ENTITY_LIST faces;
  for (ENTITY* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    // Both the straight edge and the arc have to be listed. The curved faces beside the arc are
    // where the search for fillets begins.
    for (EDGE const* arc : arcs_beside(edge, blended)) add_round_faces_beside(arc, faces);
  }
  return fillets_with_neighbours(faces, blended);
}

// Whether the edge is the mitre of two equal fillets, and the path of its ball would bend more tightly than the ball.
// It is an ellipse like that of the mitre, as much larger as the ball and a fillet together are than the fillet.
bool outgrows_mitre(EDGE const* edge, ENTITY_LIST const& blended) {
  auto const* const round = find<ATTRIB_CONST_ROUND>(edge);
  std::vector<FACE*> const beside = faces_of(edge);
  if (!round || beside.size() != 2 || !is_elliptical_edge(edge) || blend_edge_convexity(edge) != convex_edge_class)
    return false;
  auto const first = as_fillet(beside[0], blended), second = as_fillet(beside[1], blended);
  if (!first || !second || std::fabs(first->radius - second->radius) > QELresabs) return false;
  double const sharpest = std::max(edge_start_curv(edge).len(), edge_end_curv(edge).len());
  // The sharpest curvature of the path is that of the mitre times r / (r + R), with r for the
  // fillet and R for the ball. With a fillet of 1 and a curvature of 1.414, a ball of 2 gives 2.83
  // against 3 and can follow. A ball of 5 gives 7.07 against 6 and cannot.
  return sharpest * first->radius * round->radius() > first->radius + round->radius();
}

old_fillets fillets_with_outgrown_mitres(ENTITY_LIST const& blended) {
  ENTITY_LIST faces;
  for (ENTITY* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (edge && outgrows_mitre(edge, blended)) add_round_faces_beside(edge, faces);
  }
  return fillets_with_neighbours(faces, blended);
}

// How much of the tangent upright the blend of an arc takes away.
double reach_along_upright(EDGE const* arc) {
  auto const contacts = contacts_of_blend(arc, arc->curve_range().mid_pt());
  if (!contacts) return 0.0;
  blend_side const flat = is_PLANE(side_coedge(arc, left_side)->face()->geometry()) ? left_side : right_side;
  double const radius = as<ellipse>(arc->geometry()->equation()).major_axis_length(),
               width = distance((*contacts)[flat], edge_mid_pos(arc));
  // The blend ends on a circle of radius + width about the centre of the arc, and the upright is a
  // tangent to the arc. With a radius of 3 and a width of 2 the circle cuts it at sqrt(2 * 8) = 4
  // from the cusp, as 25 - 9 = 16.
  return std::sqrt(width * (width + 2.0 * radius));
}

// Convex blends are made first there.
bool is_used_up(EDGE const* upright, ENTITY_LIST const& blended) {
  if (blend_edge_convexity(upright) != concave_edge_class) return false;
  // The arcs at both ends add up. Two that reach 4 each use up an upright of 8, since the
  // tolerance counts an exact fit as used up.
  double reach = 0.0;
  for (EDGE const* arc : arcs_beside(upright, blended)) reach += reach_along_upright(arc);
  return reach > upright->length() - QELresabs;
}

// Edges without a curve and smooth edges are left out. The answer can be empty, or hold several
// edges that pass through the place.
std::vector<EDGE*> sharp_edges_through(QELposition const& place, BODY const* body) {
  std::vector<EDGE*> found = edges_of(body);
  std::erase_if(found, [&](EDGE* edge) {
    return !edge->geometry() || closest_point_on_edge(edge, place).distance > QELresabs || bl_edge_mid_smooth(edge);
  });
  return found;
}

void blend_with_fillets(BODY* body, ENTITY_LIST const& blended, old_fillets const& old, fix_all const& blend) {
  std::vector<awaited_entity> asked;
  // The entities are put under watch before the fillets are cut out, because the cut can divide
  // them. Afterwards pieces() gives what has become of them.
  for (ENTITY* entity : blended) asked.emplace_back(entity);
  old.take_out_of(body);

  ENTITY_LIST all;
  for (awaited_entity const& each : asked) all.add(each.pieces());
  auto const marked =
      std::ranges::find_if(all, [](ENTITY const* entity) { return find_ffblend_attrib(entity) != nullptr; });
  if (marked == all.end()) bl_sys_error(BL_UNFIN_SHEET);
  // An edge that has no blend yet gets a copy of one from the list, which suits it only because
  // the listed blends are of one size.
  auto const add = [&](EDGE* edge) {
    if (!find_ffblend_attrib(edge)) find_ffblend_attrib(*marked)->copy()->move(edge);
    all.add(edge);
  };
  for (old_fillet const& fillet : old.fillets) {
    for (fillet_end const& end : fillet.ends) {
      // The arc of such an end went away with the fillet. The sharp edges from its two springs to
      // the corner take its place in the list, and are found by their halfway points.
      if (!end.is_blended) continue;
      for (QELposition const& spring : end.springs) {
        for (EDGE* edge : sharp_edges_through(interpolate(0.5, spring, end.corner), body)) add(edge);
      }
    }
  }
  for (old_fillet const& fillet : old.fillets) {
    for (EDGE* foot : sharp_edges_through(interpolate(0.5, fillet.ends[0].corner, fillet.ends[1].corner), body)) {
      // The radius was read from the surface, in the body's own space. A fillet of 2 in a body
      // scaled by 3 thus needs a round of 6.
      set_const_round(foot, fillet.radius * get_owner_transf(foot).scaling());
      all.add(foot);
    }
  }
  blend(body, all);
}

}  // namespace

bool meet_in_cusps_of_fillets(ENTITY_LIST const& blended) {
  return have_one_size(blended) && !cusped_fillets(blended).fillets.empty();
}

bool use_up_cusps_of_fillets(ENTITY_LIST const& blended) {
  return meet_in_cusps_of_fillets(blended) && std::ranges::any_of(blended, [&](ENTITY const* entity) {
           // A single listed edge that is used up is enough.
           EDGE const* const edge = entity_cast<EDGE>(entity);
           return edge && is_used_up(edge, blended);
         });
}

bool outgrow_mitres_of_fillets(ENTITY_LIST const& blended) {
  return have_one_size(blended) && !fillets_with_outgrown_mitres(blended).fillets.empty();
}

void blend_with_cusped_fillets(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  // The search is finished before blend_with_fillets begins to change the body, which it must be,
  // as it needs the faces of the fillets.
  blend_with_fillets(body, blended, cusped_fillets(blended), blend);
}

void blend_with_outgrown_fillets(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  blend_with_fillets(body, blended, fillets_with_outgrown_mitres(blended), blend);
}

}  // namespace qel
