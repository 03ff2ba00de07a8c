/*
 * Takes very low steps out of a body while its edges are blended, and puts back those that are
 * left. strip_finder recognises a step as a narrow strip between two walls that are almost level,
 * and tells whether it matters to the blends. closed_steps shrinks such strips to single edges as
 * it is built, and keeps their geometry for opening them again. blend_past_low_steps leads through
 * it all: close, level the walls, blend, open, check. What counts as low depends on the size of
 * the blends.
 */
#include "blnd/blend_api/src/low_steps.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <limits>
#include <memory>
#include <utility>
#include <vector>

#include "blnd/blend_api/src/flat_walls.hpp"
#include "blnd/blend_api/src/tangent_walls.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_fix/resolutions.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/healing/boundary_repair.hpp"
#include "kernel/healing/healed_geometry.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_crossings.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/face_clashes.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/slivers.hpp"
#include "kernel/topology/split_merge.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// The height of a step, to the size of the blends.
constexpr double slight = 0.002, next_to_nothing = 0.0002;

// A cylinder is kept as a cone, so cones have to be asked whether they are one. A face without
// geometry is neither flat nor round.
bool is_flat_or_round(FACE const* face) {
  if (!face->geometry()) return false;
  return is_PLANE(face->geometry()) || (is_CONE(face->geometry()) && as<cone>(face->geometry()->equation()).cylinder());
}

// Faces that merely touch an end of an edge are taken in too, since a step that crosses the edge
// meets it there.
ENTITY_LIST walls_at_ends_of(ENTITY_LIST const& edges) {
  ENTITY_LIST walls;
  for (EDGE* edge : edges.array<EDGE>()) {
    for (VERTEX const* vertex : vertices_of(edge)) walls.add(faces_around(vertex));
  }
  return walls;
}

// On a closed edge both ends are this vertex, and the start counts.
double curvature_at(VERTEX const* vertex, EDGE const* edge) {
  return (edge->start() == vertex ? edge_start_curv(edge) : edge_end_curv(edge)).len();
}

// The other one of two, or null.
LOOP* other_loop(LOOP const* loop) {
  LOOP* const first = loop->face()->loop();
  if (!first->next() || first->next()->next()) return nullptr;
  return first == loop ? first->next() : first;
}

// The radii are not compared, as their difference is the step itself. The centres may lie anywhere
// along the axis, so just the part of their offset across it has to vanish.
bool are_coaxial(FACE const* first, FACE const* second) {
  if (!is_CONE(first->geometry()) || !is_CONE(second->geometry())) return false;
  auto const &own = as<cone>(first->geometry()->equation()), &other = as<cone>(second->geometry()->equation());
  return own.cylinder() && other.cylinder() && own.circular() && other.circular() &&
         biparallel(own.base.normal, other.base.normal, QELresnor) &&
         perpendicular_part(other.base.centre - own.base.centre, own.base.normal).len() < QELresabs;
}

// A narrow strip of a face, between two others that are almost one. It may be all of the face.
class strip_finder {
 public:
  // Steps up to share * size count as low: for blends of size 5 that is 0.01 with slight and 0.001
  // with next_to_nothing. The edges are held by reference, so their list has to outlive the
  // finder.
  strip_finder(ENTITY_LIST const& edges, double size, double share = slight)
      : edges_(edges), walls_(walls_at_ends_of(edges)), size_(size), most_(share * size) {}

  // Tolerant edges that stand for a step since an edge along that was blended.
  ENTITY_LIST find_joints() const {
    ENTITY_LIST joints;
    for (FACE* wall : walls_.array<FACE>()) {
      for (COEDGE const* side : coedges_of(wall)) {
        // Between two planes that face the same way a tolerant edge marks no bend, but a gap in
        // height within its tolerance.
        if (is_TEDGE(side->edge()) && is_manifold(side) && is_PLANE(wall->geometry()) &&
            is_PLANE(face_across(side)->geometry()) && side->edge()->get_tolerance() < most_ &&
            parallel(coedge_mid_norm(side), coedge_mid_norm(side->partner()), QELresnor))
          joints.add(side->edge());
      }
    }
    return joints;
  }

  // A side at one end of the first one in other faces than these, or null.
  COEDGE* find(ENTITY_LIST const& known) const {
    // A caller that adds the face of each answer to known gets another strip every time, and null
    // in the end.
    return find_if([&](COEDGE const* end) { return !known.contains(end->face()); });
  }

  // A step all round a shaft, a bore or a boss, beside a blend that is wider than the wall up to there: its side at
  // that wall, or null.
  COEDGE* find_ring() const {
    for (FACE* wall : walls_.array<FACE>()) {
      for (COEDGE const* side : coedges_of(wall)) {
        // The wall's own coedge borders the strip from outside; its partner lies in the strip, and
        // that is what the ring test needs.
        COEDGE* const ring = is_manifold(side) && side->edge()->closed() ? side->partner() : nullptr;
        if (ring && is_ring_between_levels(ring) && lies_beside_wide_blend(ring->edge())) return ring;
      }
    }
    return nullptr;
  }

  // Says whether a strip counts whose short end is itself to be blended.
  enum class listed_ends { count, are_left_out };
  bool are_near(listed_ends those) const {
    bool const all = those == listed_ends::count;
    // One long side stands for the strip, as the other runs within the height of the step beside
    // it. Joints have no short end, so they count either way.
    return find_if(
               [&](COEDGE const* end) { return (all || !has_listed_end(end)) && is_near(end->previous()->edge()); }) ||
           std::ranges::any_of(find_joints().array<EDGE>(), [&](EDGE const* joint) { return is_near(joint); });
  }

  // Whether a blend would rest on the step, or come to a bend of the next one's just there.
  bool mislead_blends() const {
    return find_ring() || find_if([&](COEDGE const* end) {
             return !has_listed_end(end) && (lies_beside_wide_blend(end->previous()->edge()) || parts_bend(end));
           });
  }

 private:
  template <class Test>
  COEDGE* find_if(Test suits) const {
    // The strip may be one of the walls or a neighbour of one, so the search goes one face further
    // than the ends of the edges.
    ENTITY_LIST near = walls_;
    for (FACE* wall : walls_.array<FACE>()) {
      for (COEDGE const* side : coedges_of(wall)) {
        if (is_manifold(side)) near.add(face_across(side));
      }
    }
    for (FACE* face : near.array<FACE>()) {
      for (COEDGE* side : coedges_of(face)) {
        if ((ends_strip(side) || is_strip_without_ends(side)) && suits(side)) return side;
      }
    }
    return nullptr;
  }

  // Then the step has a blend of its own.
  bool has_listed_end(COEDGE const* end) const {
    // Ends that lie within the height limit of each other tell a short edge from the long sides,
    // which may be listed without counting here.
    return std::ranges::any_of(edges_of(end->face()), [&](EDGE const* edge) {
      return edges_.contains(edge) && same_point(edge->start_pos(), edge->end_pos(), most_);
    });
  }
  // An older blend may have come past the step, too. It fits only one of the walls, until they are level again.
  bool is_near(EDGE const* side) const {
    constexpr double allowance = 2.0;
    // With size 5, a side counts as near unless it is plainly more than 10 away from all listed
    // edges. A listed edge that touches a tolerant one makes the answer yes at any distance.
    return std::ranges::any_of(edges_.array<EDGE>(), [&](EDGE const* edge) {
      return !plainly_further_apart(side, edge, allowance * size_) ||
             std::ranges::any_of(vertices_of(edge), [](VERTEX const* vertex) {
               return std::ranges::any_of(edges_around(vertex), is_a<TEDGE>);
             });
    });
  }
  // All three points have to lie within reach of the same blend, but further from its edge than a
  // step is high, or the side could belong to the step at that edge. With size 5 and a limit of
  // 0.01, a side 3 away counts, and one 6 away does not.
  bool lies_beside_wide_blend(EDGE const* side) const {
    return std::ranges::any_of(edges_.array<EDGE>(), [&](EDGE const* edge) {
      return std::ranges::all_of(std::array{side->start_pos(), edge_mid_pos(side), side->end_pos()},
                                 [&](QELposition const& point) {
                                   double const apart = closest_point_on_edge(edge, point).distance;
                                   return apart > most_ && apart < size_;
                                 });
    });
  }
  bool parts_bend(COEDGE const* end) const {
    // Two curves with a common tangent part by about half the difference of their curvatures times
    // the square of the way. Over a size of 2, a line and an arc of radius 10 part by 0.5 * 4 *
    // 0.1 = 0.2, far more than a step of 0.004. With fewer than two listed edges here, greatest
    // does not exceed least, and the answer is no.
    double least = std::numeric_limits<double>::infinity(), greatest = 0.0;
    for (VERTEX const* vertex : {end->start(), end->end()}) {
      for (EDGE const* edge : edges_around(vertex)) {
        if (edge == end->edge() || !edges_.contains(edge)) continue;
        double const bend = curvature_at(vertex, edge);
        least = std::min(least, bend);
        greatest = std::max(greatest, bend);
      }
    }
    return greatest > least && 0.5 * size_ * size_ * (greatest - least) > distance(end->start_pos(), end->end_pos());
  }

  bool is_between_levels(COEDGE const* side, COEDGE const* other) const {
    constexpr double steepest = 0.5;
    if (side == other || !is_manifold(side) || !is_manifold(other) || !side->edge()->geometry() ||
        !other->edge()->geometry())
      return false;
    // The names do not tell which wall is higher; either may be. The walls have to face the same
    // way, which rules out the rim of a thin plate, and the strip has to stand at more than 60
    // degrees to the first, as a dot product below 0.5 says.
    FACE *const low = face_across(side), *const high = face_across(other);
    return low != high && (walls_.contains(low) || walls_.contains(high)) && is_flat_or_round(low) &&
           is_flat_or_round(high) &&
           parallel(coedge_mid_norm(side->partner()), coedge_mid_norm(other->partner()), slight) &&
           std::abs(dot(coedge_mid_norm(side), coedge_mid_norm(side->partner()))) < steepest;
  }
  // One long side runs up to the short end and the other away from it, so their directions are
  // contrary; -0.99 lets them differ by about 8 degrees. A loop of two edges has the same
  // neighbour on both sides, and is left to is_strip_without_ends.
  bool ends_strip(COEDGE const* end) const {
    constexpr double least_likeness = 0.99;
    return end->start() != end->end() && same_point(end->start_pos(), end->end_pos(), most_) &&
           end->next() != end->previous() &&
           dot(coedge_end_dir(end->previous()), coedge_start_dir(end->next())) < -least_likeness &&
           is_between_levels(end->previous(), end->next());
  }
  // The face must have two loops of one closed edge each. Its width is measured at one place, the
  // middle of the side. It parts either two parallel planes or two coaxial cylinders, whose radii
  // may differ.
  bool is_ring_between_levels(COEDGE const* side) const {
    LOOP const* const other = other_loop(side->loop());
    COEDGE const* const across = other ? other->start() : nullptr;
    if (!across || across->next() != across || side->next() != side || !is_manifold(across)) return false;
    FACE *const low = face_across(side), *const high = face_across(across);
    if (low == high || closest_point_on_edge(across->edge(), coedge_mid_pos(side)).distance > most_) return false;
    if (is_PLANE(low->geometry()) && is_PLANE(high->geometry()))
      return parallel(coedge_mid_norm(side->partner()), coedge_mid_norm(across->partner()), QELresnor);
    return are_coaxial(low, high);
  }

  // One that was closed before, and opened again.
  bool is_strip_without_ends(COEDGE const* side) const {
    // A loop of a single edge passes the first test too, but is_between_levels turns down a side
    // paired with itself.
    return side->next() == side->previous() && is_between_levels(side, side->next()) &&
           closest_point_on_edge(side->next()->edge(), coedge_mid_pos(side)).distance < most_;
  }

  ENTITY_LIST const& edges_;
  ENTITY_LIST walls_;
  double size_, most_;
};

// Cuts the edge where the other one ends beside it.
void split_beside(EDGE* edge, QELposition const& corner) {
  sg_split_edge_at_vertex(edge, new VERTEX(new APOINT(closest_point_on_edge(edge, corner).position)));
}

// Cuts the strip off the rest of its face, where one of its sides ends.
FACE* part_strip(COEDGE* end) {
  // A side that is longer by more than twice the height is cut level with the end of the shorter
  // one. With a height of 0.01 and sides of 10 and 4, 10 is more than 4.02, so the long one gets a
  // vertex beside the end of the other.
  double const height = end->edge()->length();
  double const before = end->previous()->edge()->length(), after = end->next()->edge()->length();
  if (before > after + 2.0 * height) {
    split_beside(end->previous()->edge(), end->next()->end_pos());
  } else if (after > before + 2.0 * height) {
    split_beside(end->next()->edge(), end->previous()->start_pos());
  }
  // These are read again, since a split has changed what lies next to the end.
  COEDGE *const first = end->previous(), *const last = end->next();
  // With at most one more edge in the loop, the strip is already the whole face, and there is
  // nothing to cut off.
  if (last->next() == first || last->next()->next() == first) return end->face();
  FACE* const wall = end->face();
  // The new edge joins the far ends of both sides. The strip beyond it becomes a face of its own
  // on the same surface.
  QELposition const from = last->end_pos(), to = first->start_pos();
  FACE* const strip = aded(last, first, make_curve(straight(from, to - from)))->face();
  strip->set_geometry(wall->geometry());
  strip->set_sense(wall->sense());
  split_attrib(wall, strip);
  return strip;
}

class closed_steps {
 public:
  closed_steps(ENTITY_LIST const& edges, double size, edge_pieces pieces) {
    left_->add_ent(edges);
    // The strips are all cut out before the first is closed, and the list keeps find from
    // answering the same one twice.
    ENTITY_LIST strips;
    while (COEDGE* const end = strip_finder(left_->list(), size).find(strips)) strips.add(part_strip(end));
    for (FACE* strip : strips.array<FACE>()) close(strip);
    // These were closed before this object was made, so there is no strip to keep, and open_again
    // has no step for them.
    for (EDGE* joint : strip_finder(left_->list(), size).find_joints().array<EDGE>())
      joints_->add_ent(replace_tedge_with_edge(joint));
    while (COEDGE* const ring = strip_finder(left_->list(), size).find_ring()) close_ring(ring);
    // If joining adds no edge, a joined_if_any pass would only repeat the blend of the edges as
    // listed, so it fails at once.
    int const listed = left_->list().iteration_count();
    if (pieces != edge_pieces::as_listed) list_whole_edges();
    bool const has_joined_any = left_->list().iteration_count() > listed;
    if (pieces == edge_pieces::joined_if_any && !has_joined_any) bl_sys_error(BL_UNFIN_SHEET);
  }

  ENTITY_LIST edges_left() const { return entities_in(*left_); }

  // Where walls have not been brought together, the joint stands for the gap.
  void settle_joints() const { check_edge_error(entities_in(*joints_), QELresabs); }

  // An edge that is left where a round wall took its neighbour's surface would lie within one
  // surface, so the blend has to have used it up. A tolerant edge is tried against the stored
  // steps up to the first that fits.
  void open_again(BODY const* body) const {
    for (EDGE* edge : edges_of(body)) {
      if (std::ranges::any_of(ends_of_rounds_, [&](auto const& end) { return lies_on(edge, end.get()); }) &&
          parts_nothing(edge))
        bl_sys_error(BL_UNFIN_SHEET);
      if (!is_TEDGE(edge) || !is_manifold(edge->coedge())) continue;
      for (closed_step const& step : steps_) {
        if (open(edge, step)) break;
      }
    }
  }

 private:
  // The strip and its edges are gone by the time open needs their shape, so their geometry is held
  // here and not the entities.
  struct closed_step {
    closed_step(FACE const* strip, EDGE const* first, EDGE const* second)
        : shape(strip->geometry()), sense(strip->sense()), side(first->geometry()), other(second->geometry()) {}
    geometry_use<SURFACE> shape;
    bool sense;
    geometry_use<CURVE> side, other;
  };

  static ENTITY_LIST entities_in(LOP_PROTECTED_LIST const& collection) {
    ENTITY_LIST found;
    for (ENTITY* entity : collection.list()) found.add(entity);
    return found;
  }

  void close(FACE* strip) {
    std::vector<COEDGE*> sides = coedges_of(strip);
    // By falling length, the two long sides come first and the short ends after them.
    std::ranges::stable_sort(sides, std::greater(), [](COEDGE const* side) { return side->edge()->length(); });
    // What was asked to be blended has to go.
    auto const is_asked = [&](COEDGE const* side) { return left_->list().contains(side->edge()); };
    if (!is_asked(sides[0]) && !is_asked(sides[1])) steps_.emplace_back(strip, sides[0]->edge(), sides[1]->edge());
    // The edges vanish with the strip, so they leave the list and lose their marks while it still
    // stands.
    for (EDGE* edge : edges_of(strip)) {
      left_->remove_ent(edge);
      lose_attribs<ATTRIB_BLEND>(edge);
    }
    // The tolerant edge is just a passing state: the blend gets an ordinary edge, and
    // settle_joints sets its error afterwards.
    TEDGE* const joint = replace_face_with_tedge(strip);
    if (!joint) bl_sys_error(BL_UNFIN_SHEET);
    joints_->add_ent(replace_tedge_with_edge(joint));
  }

  // A round wall up to there gets the surface of the next one, and has to go.
  void close_ring(COEDGE* ring) {
    // The neighbours and the joint are read before kefl removes the ring's edge together with the
    // strip. The edge of the other loop stays, and then parts the two walls.
    FACE *const wall = face_across(ring), *const next = face_across(other_loop(ring->loop())->start());
    EDGE* const joint = other_loop(ring->loop())->start()->edge();
    kefl(ring);
    joint->set_convexity(edge_cvty_unknown);
    joints_->add_ent(joint);
    // Parallel planes keep their difference in height, which the joint has to bridge.
    if (is_PLANE(wall->geometry())) return;
    ends_of_rounds_.emplace_back(joint->geometry());
    rq_set_geometry(wall, next->geometry());
    wall->set_sense(next->sense());
    ENTITY_LIST touched{wall};
    // On its new surface the wall meets its neighbours elsewhere, so its edges are intersected
    // anew before the boundaries are settled.
    for (COEDGE const* side : coedges_of(wall)) {
      touched.add(face_across(side));
      intersect_faces_of(side->edge());
    }
    settle_boundaries(touched);
  }

  // With nothing but joints between them, the pieces of an edge are one.
  void list_whole_edges() {
    for (EDGE* joint : entities_in(*joints_).array<EDGE>()) {
      for (VERTEX const* vertex : vertices_of(joint)) {
        std::vector<EDGE*> around = edges_around(vertex);
        std::erase(around, joint);
        // Where a joint ends between two pieces and just one of them is listed, the other is to
        // follow. Where both or neither are, nothing changes.
        if (around.size() != 2 || left_->list().contains(around[0]) == left_->list().contains(around[1])) continue;
        if (left_->list().contains(around[1])) std::swap(around[0], around[1]);
        left_->add_ent(around[1]);
        // The mark is copied, as the listed piece keeps its own.
        if (ATTRIB_FFBLEND* const mark = find_ffblend_attrib(around[0])) mark->copy()->move(around[1]);
      }
    }
  }

  // Lays the side's own curve along the edge.
  static CURVE* along(CURVE const* side, QELposition const& at, QELunit_vector const& direction) {
    // The stored curve stays as it is; a copy is turned to run the way asked for.
    std::unique_ptr<curve> line = side->equation().make_copy();
    if (dot(line->point_direction(at), direction) < 0.0) line->negate();
    return make_curve(*line);
  }

  // Just the middle is tested, so an edge that a blend has shortened is still recognised.
  static bool lies_on(EDGE const* edge, CURVE const* line) {
    if (!edge->geometry()) return false;
    QELposition const middle = edge_mid_pos(edge);
    return same_point(line->equation().eval_position(line->equation().foot_param(middle)), middle);
  }
  // Whether the curve passes the point, and lies on the face there.
  static bool bounds(CURVE const* side, FACE const* face, QELposition const& point, double near) {
    // The point may be off by near, but its foot on the curve has to lie on the surface of the
    // face. That tells which side of the step belongs to which wall.
    curve const& line = side->equation();
    QELposition const foot = line.eval_position(line.foot_param(point));
    return same_point(foot, point, near) && same_point(face->geometry()->equation().find_foot(foot).point, foot);
  }

  static bool open(EDGE* edge, closed_step const& step) {
    COEDGE* const coedge = edge->coedge();
    FACE *const wall = coedge->face(), *const beyond = coedge->partner()->face();
    QELposition const middle = edge_mid_pos(edge);
    double const near = 2.0 * edge->get_tolerance();
    // The stored sides are in order of length, not of walls, so they are tried both ways round.
    // The body is not touched until both fit, and after a no the next step can be tried.
    CURVE *own = step.side.get(), *other = step.other.get();
    if (!bounds(own, wall, middle, near)) std::swap(own, other);
    if (!bounds(own, wall, middle, near) || !bounds(other, beyond, middle, near)) return false;
    // The new edge runs back beside the old one, and the two enclose a strip without short ends,
    // such as is_strip_without_ends looks for.
    COEDGE* const added = aded(coedge, coedge, along(own, middle, -coedge_mid_dir(coedge)));
    FACE* const strip = added->face();
    strip->set_geometry(step.shape.get());
    strip->set_sense(step.sense);
    split_attrib(wall, strip);
    // The direction is taken before the edge loses its present curve. A reversed edge runs against
    // its curve, so the new curve has to be laid the other way there.
    QELunit_vector const direction = edge_mid_dir(edge);
    edge->set_geometry(along(other, middle, edge->sense() == REVERSED ? -direction : direction));
    EDGE* const exact = replace_tedge_with_edge(edge);
    // The two curves end a little apart but share their vertices, so these need a tolerance to
    // cover both.
    for (VERTEX* vertex : vertices_of(exact)) replace_vertex_with_tvertex(vertex);
    check_edge_error({exact, added->edge()}, QELresabs);
    return true;
  }

  scoped_entity<LOP_PROTECTED_LIST> left_{new LOP_PROTECTED_LIST}, joints_{new LOP_PROTECTED_LIST};
  std::deque<geometry_use<CURVE>> ends_of_rounds_;  // Up to there, these have to be used up.
  std::deque<closed_step> steps_;
};

// More than three faces that met in a point may not do so any more once one of them is put back. Then even those that
// share the tolerant vertex may cross beside it.
void reject_crossings_at_gaps(BODY const* body) {
  ENTITY_LIST beside;
  for (VERTEX const* vertex : vertices_of(body)) {
    if (is_TVERTEX(vertex)) beside.add(faces_around(vertex));
  }
  // The test covers the faces around all tolerant vertices of the body together, so clashes
  // between faces of different vertices are found too.
  std::vector<face_clash> const clashes = find_face_clashes(beside.array<FACE>());
  if (!clashes.empty()) bl_sys_error(BL_BLEND_FACES_INTSECT, clashes.front().face, clashes.front().other);
}

}  // namespace

// Strips with a short end that is to be blended count here, unlike in low_steps_come_first.
bool come_to_low_steps(ENTITY_LIST const& edges, double size) {
  return strip_finder(edges, size).are_near(strip_finder::listed_ends::count);
}

// Being near is enough for the lowest steps alone, up to 0.001 for size 5. Those up to 0.01 have
// to be such as would mislead a blend.
bool low_steps_come_first(ENTITY_LIST const& edges, double size) {
  return strip_finder(edges, size, next_to_nothing).are_near(strip_finder::listed_ends::are_left_out) ||
         strip_finder(edges, size).mislead_blends();
}

void blend_past_low_steps(BODY* body, ENTITY_LIST const& edges, double size, edge_pieces pieces,
                          std::function<void(ENTITY_LIST const&)> const& blend) {
  bool is_blended = false;
  auto const blend_on = [&](wall_level level) {
    // Steps are closed afresh for each try, as both the closed edges and the stored geometry
    // belong to one state of the body.
    closed_steps const steps(edges, size, pieces);
    if (steps.edges_left().empty()) bl_sys_error(BL_UNFIN_SHEET);
    auto const blend_rest = [&](ENTITY_LIST const& left) {
      // How far the walls are still apart is known only once they have been levelled, so the
      // joints are settled just before the blend.
      steps.settle_joints();
      blend(left);
      is_blended = true;
    };
    auto const blend_level_walls = [&] {
      // The list is read here and not before, since levelling the walls may have changed the
      // edges.
      ENTITY_LIST const left = steps.edges_left();
      if (lie_on_almost_tangent_walls(left)) {
        blend_on_tangent_walls(body, left, blend_rest);
      } else {
        blend_rest(left);
      }
    };
    blend_on_flat_walls(body, steps.edges_left(), blend_level_walls, level);
    steps.open_again(body);
    reject_faulty_changes(body);
    reject_crossings_at_gaps(body);
  };
  // The second try starts from the listed edges again, so it relies on the failed one having been
  // rolled back.
  outcome const made = bulletin_block([&] { blend_on(wall_level::of_most_blends); });
  if (made.ok()) return;
  // A failure before the blend was finished is passed on. If opening the steps or the checks after
  // it failed, another level of the walls may help, and errors of that try go to the caller.
  if (!is_blended) check_outcome(made);
  blend_on(wall_level::farthest_in);
}

run_record low_step_passes::run_exactly(pass const& run) {
  exact_fixes const exact;
  // The count is compared before and after, so fixes held back in earlier runs do not matter.
  long const held_back_before = exact_fixes::held_back();
  run_record const made = run(edge_pieces::as_listed);
  has_held_nothing_back_ = exact_fixes::held_back() == held_back_before;
  return made;
}

// If the exact run held nothing back, blending the same edges again would bring nothing new, so
// this pass has to join some or fail. It relies on run_exactly having gone before.
run_record low_step_passes::run_on_whole_edges(pass const& run) const {
  return run(has_held_nothing_back_ ? edge_pieces::joined_if_any : edge_pieces::joined);
}

}  // namespace qel
