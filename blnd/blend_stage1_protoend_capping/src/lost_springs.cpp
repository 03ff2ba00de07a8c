#include "blnd/blend_stage1_protoend_capping/lost_springs.hpp"

#include <algorithm>
#include <array>
#include <iterator>
#include <utility>

#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_edges.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The middle of what the caps have left of the blend's spring on a support.
std::optional<double> middle_of_spring(std::vector<FACE*> const& made, support_entity const* support) {
  for (FACE const* face : made) {
    for (COEDGE* coedge : coedges_of(face)) {
      ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
      if (!segment || !segment->spring() || segment->cap() || segment->support()->entity != support->entity) continue;
      return 0.5 * (segment->start()->param() + segment->end()->param());
    }
  }
  return std::nullopt;
}

// Whether a cross edge still comes to the corner on that support. The cap that closes the other end has met it there.
bool keeps_corner_on(std::vector<FACE*> const& made, support_entity const* support) {
  return std::ranges::any_of(made, [&](FACE const* face) {
    return std::ranges::any_of(coedges_of(face), [&](COEDGE const* coedge) {
      ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
      if (!segment || !segment->cross()) return false;
      return std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
        blend_int const* const contact = segment->contact(end);
        VERTEX const* const corner = end == at_start ? coedge->start() : coedge->end();
        return contact->support()->entity == support->entity && same_point(contact->point(), corner->position());
      });
    });
  });
}

// Whether the blend that was made before this one still has its spring on that side, and they meet in a cross edge. The
// cap at the end of this one has then gone on across the other.
bool goes_on_in_neighbour(std::vector<FACE*> const& made, support_entity const* support) {
  auto const keeps_side = [&](FACE const* neighbour) {
    return std::ranges::any_of(coedges_of(neighbour), [&](COEDGE const* coedge) {
      ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
      return segment && segment->spring() && !segment->cap() && segment->support()->reversed == support->reversed;
    });
  };
  return std::ranges::any_of(made, [&](FACE const* face) {
    return std::ranges::any_of(coedges_of(face), [&](COEDGE const* coedge) {
      ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
      FACE const* const beyond = coedge->partner() ? coedge->partner()->face() : nullptr;
      return segment && segment->cross() && !segment->cap() && beyond && beyond->geometry() &&
             std::ranges::find(made, beyond) == made.end() && keeps_side(beyond);
    });
  });
}

bool keeps_spring_at(std::vector<FACE*> const& made, support_entity const* support, double t) {
  QELposition const point = support->point_curve->eval_position(t);
  return std::ranges::any_of(made, [&](FACE const* face) {
    return std::ranges::any_of(coedges_of(face), [&](COEDGE const* coedge) {
      ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
      return segment && segment->spring() && !segment->cap() && segment->support()->entity == support->entity &&
             is_on_edge(point, coedge->edge(), true);
    });
  });
}

// On a sheet, a wall that lacks the side that would stop it may have cut off all that lies beyond it, say, a boss.
std::optional<lost_spring> find_lost_part(std::vector<FACE*> const& made, support_entity* support,
                                          support_entity const* other) {
  constexpr std::array places{0.02, 0.2, 0.5, 0.8, 0.98};
  FACE const* const face = entity_cast<FACE>(support->entity);
  if (!face || face->sides() == single_sided || !support->point_curve->cur()) return std::nullopt;
  for (blend_int const* contact = support->first_int(); contact && contact->next(); contact = contact->next()) {
    if (contact->global_before() == bl_cont_in || contact->global_after() != bl_cont_in) continue;
    blend_int const* end = contact->next();
    while (end->next() && end->global_after() == bl_cont_in) end = end->next();
    QELinterval const part(contact->param(), end->param());
    double const middle = part.mid_pt();
    if (!keeps_spring_at(made, other, middle)) continue;
    if (std::ranges::any_of(places, [&](double at) { return keeps_spring_at(made, support, part.interpolate(at)); }))
      continue;
    return lost_spring{support, support->point_curve->eval_position(middle), other->point_curve->eval_position(middle)};
  }
  return std::nullopt;
}

// These faces, and those that go on from them across a cross edge.
std::vector<FACE*> with_neighbours(std::vector<FACE*> faces) {
  for (FACE const* face : std::vector<FACE*>(faces)) {
    for (COEDGE const* coedge : coedges_of(face)) {
      ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
      FACE* const beyond = coedge->partner() ? coedge->partner()->face() : nullptr;
      if (segment && segment->cross() && !segment->cap() && beyond && beyond->geometry()) faces.push_back(beyond);
    }
  }
  return faces;
}

// Whether two planes that meet there leave no place for the spring: wherever it lies within one of them, it is beyond
// the other.
bool leave_no_place(curve const& spring, QELposition const& meeting, std::array<FACE const*, 2> planes, bool convex) {
  double const t = spring.foot_param(meeting);
  QELvector const beyond = spring.eval_position(t) - meeting;
  QELunit_vector const along = spring.eval_direction(t);
  std::array<double, 2> height, slope;
  for (int const i : {0, 1}) {
    QELunit_vector const outwards =
        convex ? -sg_get_face_normal(planes[i], meeting) : sg_get_face_normal(planes[i], meeting);
    height[i] = dot(beyond, outwards);
    slope[i] = dot(along, outwards);
  }
  // The lowest that the spring gets above the higher of the two planes.
  if (slope[0] * slope[1] > 0.0 || slope[0] == slope[1]) return std::min(height[0], height[1]) > QELresabs;
  return (slope[0] * height[1] - slope[1] * height[0]) / (slope[0] - slope[1]) > QELresabs;
}

FACE const* plane_cap_along(COEDGE const* coedge) {
  FACE const* const beyond = coedge->partner() ? coedge->partner()->face() : nullptr;
  FACE const* const cap = beyond ? cap_face_of(beyond) : nullptr;
  return cap && is_PLANE(cap->geometry()) ? cap : nullptr;
}

}  // namespace

std::optional<lost_spring> find_lost_spring(std::vector<FACE*> const& made, support_entity* supports) {
  support_entity* lost = supports;
  support_entity* kept = lost->next();
  if (middle_of_spring(made, lost)) std::swap(lost, kept);
  std::optional<double> const v = middle_of_spring(made, kept);
  if (v && lost->point_curve && lost->point_curve->cur() && !middle_of_spring(made, lost) &&
      !keeps_corner_on(made, lost) && !goes_on_in_neighbour(made, lost))
    return lost_spring{lost, lost->point_curve->eval_position(*v), kept->point_curve->eval_position(*v)};
  std::optional<lost_spring> const part = find_lost_part(made, lost, kept);
  return part ? part : find_lost_part(made, kept, lost);
}

bool is_cut_off_from_both_ends(lost_spring const& lost, std::vector<FACE*> const& made, bool convex) {
  curve const* const spring = lost.support->point_curve->cur();
  // The two may meet on the next blend of the chain.
  return std::ranges::any_of(with_neighbours(made), [&](FACE const* face) {
    return std::ranges::any_of(coedges_of(face), [&](COEDGE const* coedge) {
      FACE const* const first = plane_cap_along(coedge);
      FACE const* const second = plane_cap_along(coedge->next());
      if (!first || !second || first == second) return false;
      return leave_no_place(*spring, coedge->end()->position(), {first, second}, convex);
    });
  });
}

bool is_cut_off_by_a_notch(lost_spring const& lost, std::vector<FACE*> const& made, EDGE const* edge) {
  std::vector<FACE*> ends = faces_around(edge->start());
  std::ranges::copy(faces_around(edge->end()), std::back_inserter(ends));
  curve const* const spring = lost.support->point_curve->cur();
  return std::ranges::any_of(made, [&](FACE const* face) {
    return std::ranges::any_of(coedges_of(face), [&](COEDGE const* coedge) {
      FACE const* const cap = plane_cap_along(coedge);
      if (!cap || std::ranges::count(ends, cap) > 0) return false;
      QELposition const on_cap = coedge->end()->position();
      return std::ranges::all_of(vertices_of(edge), [&](VERTEX const* end) {
        QELvector const beyond = spring->eval_position(spring->foot_param(end->position())) - on_cap;
        return dot(beyond, sg_get_face_normal(cap, on_cap)) > QELresabs;
      });
    });
  });
}

bool rests_on_face(lost_spring const& lost) {
  FACE* const face = entity_cast<FACE>(lost.support->entity);
  return face && point_in_face(lost.contact, face) == point_inside_face;
}

}  // namespace qel
