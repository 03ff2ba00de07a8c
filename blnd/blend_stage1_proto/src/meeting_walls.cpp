#include "blnd/blend_stage1_proto/src/meeting_walls.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/boolean/face_crossings.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// A plane wall that rises from the other support at an end of the edge, and ends this one there.
struct end_wall {
  QELposition corner;
  COEDGE* wing;      // where it ends this support
  EDGE const* foot;  // where it rises from the other one
  double crossing;   // of the spring with its plane
};

std::optional<end_wall> find_end_wall(support_face const& support, ATTRIB_FFBLEND const& att, blend_side side,
                                      blend_end end) {
  COEDGE const* const own = side_coedge(att.blended_edge(), side);
  if (!own || !own->partner() || own->face() != support.face()) return std::nullopt;
  bool const arrives = (end == at_start) == (side == left_side);
  COEDGE* const wing = arrives ? own->previous() : own->next();
  COEDGE const* const foot = arrives ? own->partner()->next() : own->partner()->previous();
  FACE const* const wall = wing->partner() ? wing->partner()->face() : nullptr;
  if (!wall || !is_PLANE(wall->geometry()) || !foot->partner() || foot->partner()->face() != wall) return std::nullopt;

  int const like_blend = att.convex() ? cvty_convex : cvty_concave, unlike = att.convex() ? cvty_concave : cvty_convex;
  int const at_wing = cap_edge_convexity(wing->edge()), at_foot = cap_edge_convexity(foot->edge());
  if (!(at_wing & like_blend) || !(at_foot & unlike) || ((at_wing | at_foot) & (cvty_tangent | cvty_knife)))
    return std::nullopt;

  auto const& spring = as<straight>(*support.point_curve->cur());
  auto const& shape = as<plane>(wall->geometry()->equation());
  QELposition const start = spring.eval_position(0.0);
  double const speed = dot(spring.eval_position(1.0) - start, shape.normal);
  if (std::abs(speed) < QELresnor) return std::nullopt;
  QELposition const corner = (arrives ? own->start() : own->end())->position();
  return end_wall{corner, wing, foot->edge(), dot(shape.root_point - start, shape.normal) / speed};
}

bool meets(support_face const& support, EDGE const* edge) {
  return std::ranges::any_of(support.contacts(), [&](blend_int const* contact) {
    return std::ranges::any_of(both_contact_sides, [&](contact_side side) {
      COEDGE const* const met = contact->capping_coed(side);
      return met && met->edge() == edge;
    });
  });
}

// Whether the straight way between two points of its plane leads out of the face, if only over a notch.
bool leaves_face(QELposition const& from, QELposition const& to, FACE const* face) {
  if (point_in_face(to, face) == point_outside_face) return true;
  surf_surf_int way(std::make_unique<straight>(from, normalise(to - from)));
  way.cur->limit(QELinterval(0.0, distance(from, to)));
  face_face_list const crossings = trim_line_to_face(face, way);
  for (face_face_int const& crossing : records_of(crossings)) {
    if (crossing.before == cont_out || crossing.after == cont_out) return true;
  }
  return false;
}

}  // namespace

bool end_spring_at_meeting_walls(support_face& support, support_face const& other, ATTRIB_FFBLEND const& att,
                                 blend_side side) {
  curve const* const spring = support.point_curve->cur();
  if (!rounds_pass_the_ends_of_slanting_faces() || !spring || !is_straight(spring) ||
      !is_PLANE(support.face()->geometry()))
    return false;
  std::optional<end_wall> const first = find_end_wall(support, att, side, at_start);
  std::optional<end_wall> const last = find_end_wall(support, att, side, at_end);
  if (!first || !last || first->crossing < last->crossing + QELresabs) return false;
  // If they do not meet on the face, the ball has come to rest on its far edge before that.
  double const length = distance(first->corner, last->corner);
  double const overlap = distance(spring->eval_position(first->crossing), spring->eval_position(last->crossing));
  QELposition const meeting =
      interpolate(length / (length + overlap), first->corner, spring->eval_position(first->crossing));
  if (point_in_face(meeting, support.face()) == point_outside_face) return false;
  auto const ends_before = [&](end_wall const& wall) {
    return leaves_face(meeting, spring->eval_position(wall.crossing), support.face());
  };
  if (!ends_before(*first) || !ends_before(*last)) return false;

  // The blend is capped there first. So this must be an end where nothing but the wall is met.
  blend_end const end = meets(other, last->foot) ? at_end : at_start;
  end_wall const& wall = end == at_end ? *last : *first;
  if (!meets(other, wall.foot)) return false;
  for (blend_int* contact : support.contacts()) {
    if (contact != support.first_int() && contact != support.last_int()) support.remove_int(contact);
  }
  blend_int* const point = support.request_int(wall.crossing);
  if (!point) return false;
  for (blend_int* contact : support.contacts()) {
    face_face_int& crossing = as_face_contact(contact)->ffi();
    crossing.before = crossing.after = cont_in;
  }
  // Any parameter off the wing, beyond the vertex, will do.
  bool const arrives = (end == at_start) == (side == left_side);
  double const beyond = arrives ? wall.wing->end_param() + 1.0 : wall.wing->start_param() - 1.0;
  point->set_shadow_capping_coed(wall.wing, edge_side_of_cross(end), beyond);
  return true;
}

}  // namespace qel
