#include "blnd/blend_api/src/chamfer_wedges.hpp"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

plane const& plane_of(FACE const* face) { return as<plane>(face->geometry()->equation()); }

// The plane in which the edge ends; none where more than that face meets it there.
FACE const* end_face(EDGE const* edge, VERTEX const* vertex) {
  std::vector<EDGE*> const edges = edges_around(vertex);
  if (edges.size() != 3) return nullptr;
  for (EDGE const* other : edges) {
    for (COEDGE const* side : coedges_of(other)) {
      if (!edge->coedge(side->face())) return is_PLANE(side->face()->geometry()) ? side->face() : nullptr;
    }
  }
  return nullptr;
}

// Whether something stands on the face, beside the edge.
bool is_occupied(COEDGE const* own, double range) {
  return std::ranges::any_of(coedges_of(own->face()), [&](COEDGE const* each) {
    EDGE const* const edge = each->edge();
    if (!edge->geometry() || blend_edge_convexity(edge) != concave_edge_class) return false;
    edge_foot const foot = closest_point_on_edge(own->edge(), coedge_mid_pos(each));
    bool const is_beside =
        !same_point(foot.position, own->start()->position()) && !same_point(foot.position, own->end()->position());
    return is_beside && foot.distance < range;
  });
}

// Whether the chamfer would end on the face, which goes on smoothly from the one beside the edge. Its foot may then be
// anywhere at that distance straight across from the edge.
bool ends_on(FACE const* next, EDGE const* edge, QELposition foot) {
  constexpr int most_steps = 50;
  QELposition const root = closest_point_on_edge(edge, foot).position;
  QELunit_vector const along = edge_mid_dir(edge);
  double const range = distance(root, foot);
  for (int step = 0; step < most_steps; ++step) {
    QELposition const nearest = find_cls_ptto_face(foot, next);
    QELvector const way = nearest - root;
    foot = root + range * normalise(way - dot(way, along) * along);
    if (distance(foot, nearest) < QELresfit) return true;
  }
  return false;
}

// Where the way from the end of the edge to the foot leaves the face.
QELposition end_of_face(FACE const* face, QELposition const& from, QELposition const& foot) {
  constexpr int halvings = 40;
  double within = 0.0, beyond = 1.0;
  for (int step = 0; step < halvings; ++step) {
    double const middle = 0.5 * (within + beyond);
    (point_in_face(interpolate(middle, from, foot), face) == point_outside_face ? beyond : within) = middle;
  }
  return interpolate(within, from, foot);
}

// Chamfers that are wider than the land before such a round, but narrower than that, end on it, and are measured there.
bool is_wider_than(FACE const* round, double land) {
  surface const& equation = round->geometry()->equation();
  return is_cylinder(&equation) && as<cone>(equation).base.major_axis_length() > land;
}

// Whether the face runs on into something, as the round of its far corner, or the fillet at the foot of a wall, and the
// plane of the chamfer passes all that. Where a wall just ends, the chamfer is too wide for it.
bool passes_rounds(COEDGE const* own, QELposition const& from, QELposition const& foot) {
  QELunit_vector const up = coedge_mid_norm(own);
  // A round that is mitred may lie there alone.
  QELposition const foot_in_the_middle = coedge_mid_pos(own) + (foot - from);
  QELposition const end = end_of_face(own->face(), from, foot);
  std::vector<FACE*> beyond;
  for (COEDGE const* each : coedges_of(own->face())) {
    FACE* const next = face_across(each);
    if (next && next != own->face() && blend_edge_convexity(each->edge()) == smooth_edge_class &&
        closest_point_on_edge(each->edge(), end).distance < QELresfit)
      beyond.push_back(next);
  }
  return !beyond.empty() && std::ranges::none_of(beyond, [&](FACE const* next) {
    auto const rises = [&](VERTEX const* corner) {
      return dot(corner->position() - own->start()->position(), up) > QELresabs;
    };
    return std::ranges::any_of(vertices_of(next), rises) || ends_on(next, own->edge(), foot) ||
           (wide_chamfers_pass_the_whole_round() && is_wider_than(next, distance(from, end)) &&
            ends_on(next, own->edge(), foot_in_the_middle));
  });
}

// The corners of the wedge: the edge and the two feet, at one end and then at the other. Beyond a gap there need not be
// a face at the feet.
std::optional<std::vector<QELposition>> wedge_of(EDGE const* edge) {
  auto const* const chamfer = entity_cast<ATTRIB_CONST_CHAMFER>(find_ffblend_attrib(edge));
  if (!chamfer || has_stop(*chamfer) || !is_linear_edge(edge) || !is_manifold(edge->coedge()) ||
      blend_edge_convexity(edge) != convex_edge_class)
    return std::nullopt;
  std::vector<QELposition> corners;
  for (VERTEX const* vertex : {edge->start(), edge->end()}) {
    FACE const* const end = end_face(edge, vertex);
    if (!end) return std::nullopt;
    corners.push_back(vertex->position());
    QELunit_vector const along = edge_start_dir(edge), normal = plane_of(end).normal;
    for (COEDGE const* side : coedges_of(edge)) {
      double const range = chamfer->left_face() == side->face() ? chamfer->left_range() : chamfer->right_range();
      if (!is_PLANE(side->face()->geometry()) || is_occupied(side, range)) return std::nullopt;
      QELvector const across = range * normalise(cross(coedge_mid_norm(side), coedge_mid_dir(side)));
      QELposition const foot = vertex->position() + across - (dot(across, normal) / dot(along, normal)) * along;
      bool const is_on_face = point_in_face(foot, side->face()) != point_outside_face;
      // Where the face goes on past its end, below a slot, there is nothing to end the chamfer.
      if (is_on_face && point_in_face(foot, end) == point_outside_face) return std::nullopt;
      if (!is_on_face && !passes_rounds(side, vertex->position(), foot)) return std::nullopt;
      corners.push_back(foot);
    }
  }
  return corners;
}

// The faces in the planes beside the edge that look the other way, as the underside of something does that hangs in the
// air there.
class undersides {
 public:
  undersides(EDGE const* edge, std::vector<QELposition> const& corners) {
    for (COEDGE const* side : coedges_of(edge)) above_.emplace_back(plane_of(side->face()), side->face()->sense());
    for (QELposition const& corner : corners) region_ |= corner;
  }

  auto count_in(BODY const* body) const {
    return std::ranges::count_if(faces_near(body, region_, QELresabs), [&](FACE const* face) {
      return std::ranges::any_of(above_, [&](auto const& side) {
        return same_surfaces(side.first, !side.second, face->geometry()->equation(), face->sense());
      });
    });
  }

 private:
  std::vector<std::pair<plane, bool>> above_;  // With the face's sense.
  QELbox region_;
};

// The holes in the faces beside the edge, and in the chamfer in place of them. One more is that of a hollow which has
// been opened from behind.
class mouths {
 public:
  mouths(EDGE const* edge, std::vector<QELposition> const& corners) {
    for (COEDGE const* side : coedges_of(edge)) planes_.push_back(plane_of(side->face()));
    planes_.emplace_back(corners[1], normalise(cross(corners[2] - corners[1], corners[4] - corners[1])));
    for (QELposition const& corner : corners) region_ |= corner;
  }

  std::size_t count_in(BODY const* body) const {
    std::size_t count = 0;
    for (FACE const* face : faces_near(body, region_, QELresabs)) {
      bool const is_beside = std::ranges::any_of(planes_, [&](plane const& beside) {
        surface const& own = face->geometry()->equation();
        return same_surfaces(beside, false, own, false) || same_surfaces(beside, false, own, true);
      });
      if (is_beside) count += loops_of(face).size() - 1;
    }
    return count;
  }

 private:
  std::vector<plane> planes_;
  QELbox region_;
};

}  // namespace

bool is_plain_wedge(ENTITY_LIST const& blended) {
  EDGE const* const edge = blended.iteration_count() == 1 ? entity_cast<EDGE>(blended.first()) : nullptr;
  return edge && wedge_of(edge);
}

void cut_wedge(BODY* body, ENTITY_LIST const& blended) {
  auto* const edge = static_cast<EDGE*>(blended.first());
  std::vector<QELposition> const corners = *wedge_of(edge);
  undersides const hanging(edge, corners);
  auto const before = hanging.count_in(body);
  std::optional<mouths> const closed = walls_stay_closed() ? std::optional(mouths(edge, corners)) : std::nullopt;
  std::size_t const open = closed ? closed->count_in(body) : 0, pieces = lumps_of(body).size();
  BODY* const wedge = make_hull(corners);
  place_like(wedge, body);
  lose_attribs<ATTRIB_BLEND>(edge);
  check_outcome(api_subtract(wedge, body));
  // The foot of a boss, with the fillet round it, would be left over the chamfer.
  if (hanging.count_in(body) > before) bl_sys_error(BL_CHAMFER_TOO_BIG);
  if (closed && closed->count_in(body) > open) bl_sys_error(BL_BLEND_FACES_INTSECT);
  // What it has cut off from the rest would fall off.
  if (closed && lumps_of(body).size() > pieces) bl_sys_error(BL_CHAMFER_TOO_BIG);
}

}  // namespace qel
