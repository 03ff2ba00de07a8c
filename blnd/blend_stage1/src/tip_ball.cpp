/*
 * Finds where a ball of the blend radius rests on both the apex of a conical face and the wall
 * beside it, and fits a separate blend in there. First part_edges_at_tips splits the edges, then
 * balls_on_tips makes the attributes for the joints, and once such a ball has its sheet face,
 * section_at_tip takes the end sections of the halves from it. The first two find the ball by the
 * same search, ball_beside; the last goes by the parent sequence data that the second stored.
 */
#include "blnd/blend_stage1/src/tip_ball.hpp"

#include <cmath>
#include <optional>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_stage1/mergeable_vertices.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/change_points.hpp"
#include "blnd/blend_stage1_proto/proto_sections.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

COEDGE* tip_of(FACE const* face) {
  if (!face || !is_CONE(face->geometry()) || as<cone>(face->geometry()->equation()).cylinder()) return nullptr;
  for (COEDGE* coedge : coedges_of(face)) {
    if (!coedge->edge()->geometry() && coedge_start_at_apex(coedge)) return coedge;
  }
  return nullptr;
}

// The centre of the ball that touches the tip and the wall where it is farthest from the sides of the cone.
std::optional<QELposition> centre_beside_tip(COEDGE* tip, FACE* wall, double radius, bool convex) {
  constexpr int most_steps = 50;
  QELposition const vertex = tip->start()->position();
  plane const departure = plane_of_departure(tip, radius);
  std::unique_ptr<surface> const shape = outward_surface(wall);
  double const height = convex ? -radius : radius;
  QELposition centre = vertex - radius * departure.normal;
  // Each step replaces the wall by its tangent plane at the foot of the last centre, shifted by
  // the radius, and takes the next centre on that plane at one radius from the tip. The search
  // ends when two successive centres agree.
  for (int step = 0; step < most_steps; ++step) {
    surface_foot const foot = shape->find_foot(centre);
    QELposition const at_height = foot.point + height * foot.normal;
    // Down in the plane that touches the wall's offset there, and on the ball about the tip.
    double const above = dot(vertex - at_height, foot.normal);
    QELvector const down = perpendicular_part(-departure.normal, foot.normal);
    // From a full radius on, the plane no longer cuts the ball about the tip in a circle, and with
    // down zero there is no direction to go in.
    if (std::fabs(above) >= radius || down.is_zero(QELresnor)) return std::nullopt;
    // With radius 5 and above 3, the centre lies 3 against the normal and 4 along down from the
    // tip: 9 + 16 = 25 keeps it at the radius.
    QELposition const next =
        vertex - above * foot.normal + std::sqrt(radius * radius - above * above) * normalise(down);
    if (same_point(next, centre, QELresmch)) {
      // A settled centre counts only if it is below the plane of departure by more than the
      // tolerance and its ball touches the wall strictly inside the face.
      bool const is_clear = dot(next - departure.root_point, departure.normal) < -QELresfit;
      return is_clear && point_in_face(foot.point, wall) == point_inside_face ? std::optional(next) : std::nullopt;
    }
    centre = next;
  }
  return std::nullopt;
}

struct ball_beside_edge {
  left_and_right<ENTITY*> on;
  QELposition centre;
  edge_foot beside;  // Nearest to the tip.
};

// Whether it lies just below the wall at the edge, and not beyond the axis of that.
bool is_below(COEDGE const* on_wall, edge_foot const& beside, QELposition const& centre, double radius, bool convex) {
  QELunit_vector const normal = sg_get_face_normal(on_wall->face(), beside.position);
  double const depth = dot(beside.position - centre, normal);
  // Holds for a depth strictly between zero and twice the radius: at radius 5, a depth of 4 passes
  // and one of 11 does not. For a concave edge the depth is counted the other way.
  return std::fabs((convex ? depth : -depth) - radius) < radius;
}

std::optional<ball_beside_edge> ball_beside(EDGE const* edge, ATTRIB_CONST_ROUND const& round, bool convex) {
  for (COEDGE const* coedge : coedges_of(edge)) {
    COEDGE* const tip = coedge->partner() ? tip_of(coedge->face()) : nullptr;
    FACE* const wall = tip ? coedge->partner()->face() : nullptr;
    std::optional<QELposition> const centre = tip ? centre_beside_tip(tip, wall, round.radius(), convex) : std::nullopt;
    if (!centre) continue;
    edge_foot const beside = closest_point_on_edge(edge, tip->start()->position());
    if (!is_below(coedge->partner(), beside, *centre, round.radius(), convex)) continue;
    left_and_right<ENTITY*> on{wall, wall};
    // The tip replaces the wall on the side where the conical face lies: left for a forward
    // coedge, right for a reversed one.
    on[coedge->sense() == FORWARD ? left_side : right_side] = tip->start();
    return ball_beside_edge{on, *centre, beside};
  }
  return std::nullopt;
}

}  // namespace

void part_edges_at_tips(ENTITY_LIST& blends) {
  for (ENTITY* blend : blends.array()) {
    auto const* const round = entity_cast<ATTRIB_CONST_ROUND>(blend);
    EDGE* const edge = round ? round->blended_edge() : nullptr;
    if (!edge || !edge->geometry()) continue;
    std::optional<ball_beside_edge> const ball =
        ball_beside(edge, *round, blend_edge_convexity(edge) == convex_edge_class);
    if (!ball) continue;
    QELposition const& joint = ball->beside.position;
    if (same_point(joint, edge->start_pos()) || same_point(joint, edge->end_pos())) continue;
    // Read before the split, since afterwards the edge of a ring no longer starts and ends at one
    // vertex.
    VERTEX* const own = edge->start() == edge->end() ? edge->start() : nullptr;
    EDGE* const half = sg_split_edge_at_vertex(edge, new VERTEX(new APOINT(joint)));
    blends.add(find_ffblend_attrib(half));
    // A ring has its vertex beside the tip then.
    if (own) bl_merge_vertex(own, blends, false);
  }
}

std::unique_ptr<segend> section_at_tip(COEDGE const* half, ENTITY_LIST const& blends) {
  for (ENTITY const* blend : blends) {
    auto const* const ball = entity_cast<ATT_BL_CR>(blend);
    bl_parent_seq_info const* const parent = ball ? ball->parent_seq() : nullptr;
    if (!parent || !parent->joins_next || !ball->sheet_face(0)) continue;
    blend_edge const* const first = parent->seq_edge;
    support_entity const *const left = ball->support_chain(), *const right = left->next();
    blend_side const side = is_VERTEX(left->entity) ? left_side : right_side;
    // Both edges must end at the start of the coedge, since a half also has a far end, where this
    // ball has no place.
    bool const is_here = (half->edge() == first->edge || half->edge() == first->next->edge) &&
                         ends_at(first->edge, half->start()) && ends_at(first->next->edge, half->start());
    if (!is_here) continue;
    bool const goes_on = half->sense() == FORWARD;
    std::unique_ptr<segend> section =
        make_one_segend(ball->sheet_face(0), !goes_on, left, right, half->edge(), /*use_partners=*/true);
    if (!section) return nullptr;
    intercept& at_tip = section->side_intercept(side);
    // On this side the ball rests on the vertex, but the blend of the half runs on the conical
    // face, so the intercept is made to lie in that face.
    at_tip.si_rel = si_in_face;
    at_tip.si_ent = side_coedge(half->edge(), side)->face();
    return section;
  }
  return nullptr;
}

std::vector<ATT_BL_ENT_ENT*> balls_on_tips(blend_seq const& seq) {
  std::vector<ATT_BL_ENT_ENT*> balls;
  for (blend_edge const* half : seq.edges()) {
    auto* const round = entity_cast<ATTRIB_CONST_ROUND>(find_ffblend_attrib(half->edge));
    if (!round || !half->next) continue;
    std::optional<ball_beside_edge> const found = ball_beside(half->edge, *round, round->convex());
    // A joint is the end of one half and the start of the next. Taking it only at the end gives
    // one ball for the two, recorded as joining this half to its successor.
    if (!found || !same_point(found->beside.position, half->vertex(at_end)->position())) continue;
    auto* const ball = new ATT_BL_CR(get_owning_body(round->owner()), round->convex() ? bl_convex : bl_concave,
                                     found->centre, round->radius());
    ball->trans_blend({.with_base = true});
    if (ball->set_entities(found->on.left, found->on.right)) {
      bl_parent_seq_info place(seq.find_edge(half->edge));
      place.joins_next = true;
      ball->set_parent_seq(place);
      balls.push_back(ball);
    } else {
      ball->lose();
    }
  }
  return balls;
}

}  // namespace qel
