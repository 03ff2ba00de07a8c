#include "blnd/blend_stage1/src/misplaced_balls.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <numbers>
#include <optional>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1/src/passed_obstacles.hpp"
#include "blnd/blend_stage1/src/resting_ball.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Whether the face beside the edge is a wedge between two walls. A ball wider than that would have to pass from the
// foot of one wall to that of the other.
bool lies_between_two_feet(ATTRIB_FFBLEND const& att, EDGE const* foot) {
  return std::ranges::any_of(coedges_of(att.blended_edge()), [&](COEDGE const* own) {
    EDGE const *const before = own->previous()->edge(), *const after = own->next()->edge();
    return before != after && foot->coedge(own->face()) && is_foot(att, before) && is_foot(att, after);
  });
}

// A round that goes on over an older fillet comes down to the floor at the foot of its own wall. That cuts it off, and
// is nothing to rest on.
bool ends_at_a_foot(ATTRIB_FFBLEND const& att, ENTITY const* support) {
  blend_edge const* const member = is_foot(att, support) ? current_blend_edge(att.blended_edge()) : nullptr;
  if (!member || member->seq->periodic() || !balls_may_outgrow_the_faces_beside_some_edges()) return false;
  auto const* const foot = static_cast<EDGE const*>(support);
  return touches_sequence(foot, *member->seq) &&
         (member->seq->first != member->seq->last || lies_between_two_feet(att, foot));
}

// The same for a fillet that goes on round an older round and comes to the end of the floor, at which its chain ends.
bool ends_at_a_rim(ATTRIB_FFBLEND const& att, ENTITY const* support) {
  EDGE const* const rim = entity_cast<EDGE>(support);
  blend_edge const* const member = rim ? current_blend_edge(att.blended_edge()) : nullptr;
  blend_seq const* const chain = member ? member->seq : nullptr;
  if (!chain || !chain->last || chain->first == chain->last || att.convex() ||
      blend_edge_convexity(rim) != convex_edge_class || !balls_may_outgrow_the_faces_beside_some_edges()) {
    return false;
  }
  return std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
    VERTEX const* const last = (end == at_end ? chain->last : chain->first)->vertex(end);
    return !chain->node(end) && (last == rim->start() || last == rim->end());
  });
}

// A ball wider than the shaft whose rim it is to follow touches that nowhere. Beside an arm it may rest on what is
// there, but only there.
bool leaves_a_shaft(ATTRIB_FFBLEND& att) {
  constexpr int samples = 8;
  EDGE const* const rim = att.blended_edge();
  if (!is_ATTRIB_CONST_ROUND(&att) || !rim || !is_ELLIPSE(rim->geometry())) return false;
  QELinterval const range = rim->param_range();
  if (range.length() <= std::numbers::pi + QELresnor) return false;
  double const radius = static_cast<ATTRIB_CONST_ROUND&>(att).radius();
  bool const outgrows = std::ranges::any_of(coedges_of(rim), [&](COEDGE* coedge) {
    if (!is_CONE(coedge->face()->geometry())) return false;
    std::unique_ptr<surface> const wall = outward_surface(coedge->face());
    QELunit_vector const along = edge_param_dir(rim, range.mid_pt());
    double const bend = wall->point_cross(rim->mid_pos(), normalise(cross(along, wall->point_normal(rim->mid_pos()))));
    return radius * (att.convex() ? bend : -bend) > 1.0 + QELresnor;
  });
  if (!outgrows) return false;
  for (int i = 0; i < samples; ++i) {
    left_and_right<ENTITY*> on;
    QELposition centre;
    att.find_ee_ents(range.interpolate((i + 0.5) / samples), on.left, on.right, centre);
    if (on.left == on.right) return true;
  }
  return false;
}

// The corner opposite the edge, if the face beside it is a triangle, and the ball could rest on both edges that meet
// there or on neither.
std::optional<QELposition> far_corner_of(EDGE const* edge, FACE* face) {
  COEDGE const* const own = edge && !edge->closed() ? edge->coedge(face) : nullptr;
  if (!own) return std::nullopt;
  COEDGE const *const after = own->next(), *const before = own->previous();
  if (after->next() != before || parallel(coedge_end_dir(after), coedge_start_dir(before), QELresfit))
    return std::nullopt;
  if (blend_edge_convexity(after->edge()) != blend_edge_convexity(before->edge())) return std::nullopt;
  return coedge_end_pos(after);
}

// Whether the ball is past the far corner of a triangle. Two edges lead away from there, and whichever it followed, it
// would leave the other one out. Where it is past two triangles it cuts off the corner between them.
bool is_past_a_far_corner(ATTRIB_FFBLEND* att) {
  EDGE const* const edge = att->blended_edge();
  left_and_right<std::optional<QELposition>> const corner{far_corner_of(edge, att->left_face()),
                                                          far_corner_of(edge, att->right_face())};
  for (blend_side const side : {left_side, right_side}) {
    if (!corner[side]) continue;
    QELinterval const range = edge->param_range();
    double const t = closest_point_on_edge(edge, *corner[side]).param;
    double const play = QELresfit * range.length();
    if (t < range.start_pt() + play || t > range.end_pt() - play) continue;
    QELposition centre;
    left_and_right<point_face_containment> on{point_inside_face, point_inside_face};
    if (!find_ff_spine(att, t, centre, on.left, on.right) || on[side] != point_outside_face) continue;
    if (!corner[opposite(side)] || on[opposite(side)] != point_outside_face) return true;
  }
  return false;
}

// Whether both are edges of the face at one end of the blended one, though the faces beside that have far edges. A ball
// that rests there lies past that end, and would cut off the body below it.
bool lies_past_an_end(ENTITY const* first, ENTITY const* second, EDGE const* blended) {
  if (!blended || blended->closed()) return false;
  bool const have_far_edges = std::ranges::all_of(faces_of(blended), [&](FACE const* face) {
    return std::ranges::any_of(edges_of(face), [&](EDGE const* edge) { return !comes_from_an_end(edge, blended); });
  });
  return have_far_edges && std::ranges::any_of(vertices_of(blended), [&](VERTEX* vertex) {
           return std::ranges::any_of(faces_around(vertex), [&](FACE const* end) {
             return !blended->coedge(end) && std::ranges::all_of(std::array{first, second}, [&](ENTITY const* entity) {
               EDGE const* const edge = entity_cast<EDGE>(entity);
               return edge && edge->coedge(end);
             });
           });
         });
}

// Whether the ball of a fillet rests on two edges, and farther from its own than it would beside both faces. On the far
// edges of faces that are too narrow for it, it lies closer. In the corner of a pocket, it may come to rest on the top
// edges.
bool lies_on_top_of_a_pocket(ATTRIB_FFBLEND const& att, ENTITY const* first, ENTITY const* second,
                             QELposition const& centre) {
  EDGE const* const edge = att.blended_edge();
  auto const* const round = entity_cast<ATTRIB_CONST_ROUND>(&att);
  auto const is_flat = [](FACE const* face) { return is_PLANE(face->geometry()); };
  if (!fillets_keep_below_the_tops_of_pockets() || !edge || !round || att.convex() || !is_EDGE(first) ||
      !is_EDGE(second) || !is_linear_edge(edge) || !std::ranges::all_of(faces_of(edge), is_flat)) {
    return false;
  }
  double const likeness = dot(coedge_mid_norm(edge->coedge()), coedge_mid_norm(edge->coedge()->partner()));
  double const farthest = round->radius() * std::sqrt(2.0 / (1.0 + likeness));
  return cross(centre - edge_mid_pos(edge), edge_mid_dir(edge)).len() > farthest + QELresfit;
}

}  // namespace

bool is_misplaced(ATTRIB_FFBLEND& att, ENTITY const* first, ENTITY const* second, QELposition const& centre,
                  bool in_any_section) {
  if (in_any_section && (ends_at_a_foot(att, first) || ends_at_a_foot(att, second) || ends_at_a_rim(att, first) ||
                         ends_at_a_rim(att, second) || leaves_a_shaft(att)))
    return true;
  return (tips_of_faces_carry_no_ball() && is_past_a_far_corner(&att)) ||
         lies_on_top_of_a_pocket(att, first, second, centre) ||
         (balls_rest_on_no_edge_at_their_end() && lies_past_an_end(first, second, att.blended_edge()));
}

}  // namespace qel
