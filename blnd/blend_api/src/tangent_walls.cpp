#include "blnd/blend_api/src/tangent_walls.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/moved_boundaries.hpp"
#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/healing/boundary_repair.hpp"
#include "kernel/healing/healed_geometry.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

bool is_round(FACE const* face) {
  if (!face->geometry() || !is_CONE(face->geometry())) return false;
  auto const& shape = as<cone>(face->geometry()->equation());
  return shape.cylinder() && shape.circular();
}

// A cylinder that is moved, and may get another radius.
struct round_wall {
  FACE* face;
  cone before;
  QELposition centre;
  double radius;
  double side;   // 1 if the face looks away from the axis, and -1 if it looks at it
  int rim = -1;  // of the moved edges, one that goes round the axis

  QELunit_vector const& axis() const { return before.base.normal; }
  cone shape() const {
    cone moved = before;
    moved.base.centre = centre;
    moved.base.major_axis *= radius / before.base.major_axis.len();
    return moved;
  }

  bool carries(FACE const* other) const {
    if (!is_round(other)) return false;
    auto const& own = as<cone>(other->geometry()->equation()).base;
    QELvector const apart = own.centre - centre;
    return biparallel(own.normal, axis()) && cross(apart, axis()).len() < QELresabs &&
           std::abs(own.major_axis.len() - radius) < QELresabs;
  }

  // One round the axis. Others are intersected, unless they are off by less than the resolution.
  void fit_circle(EDGE* edge) const {
    if (!is_elliptical_edge(edge) || is_TEDGE(edge)) return;
    auto circle = as<ellipse>(edge->geometry()->equation());
    if (!circle.circular() || !biparallel(circle.normal, axis())) return;
    circle.centre = centre + dot(circle.centre - centre, axis()) * axis();
    circle.major_axis *= radius / circle.major_axis.len();
    rq_set_geometry(edge, make_curve(circle));
  }
};

double angle_across(EDGE const* edge) {
  return angle_between(coedge_mid_norm(edge->coedge()), coedge_mid_norm(edge->coedge()->partner()));
}

// Also if they are tangent.
bool is_almost_tangent(EDGE const* edge) {
  return is_manifold(edge->coedge()) && angle_across(edge) < res_near_tangent.value();
}

class tangent_walls {
 public:
  explicit tangent_walls(ENTITY_LIST const& blended) {
    for (ENTITY const* entity : blended) {
      if (!is_EDGE(entity)) continue;
      for (VERTEX const* vertex : vertices_of(entity)) {
        for (EDGE const* upright : edges_around(vertex)) {
          if (is_linear_edge(upright) && is_almost_tangent(upright) && angle_across(upright) > QELresnor &&
              (!blended.contains(upright) || angle_across(upright) < tangent_mark_angle) &&
              parts_blends(upright, vertex, blended))
            add_round(upright);
        }
      }
    }
    for (std::size_t i = 0; i < walls_.size(); ++i) are_suitable_ = are_suitable_ && follow_boundary(walls_[i].face);
    are_suitable_ = are_suitable_ && !walls_.empty() && fit();
  }

  bool are_suitable() const { return are_suitable_; }
  bool have_joints_in(ENTITY_LIST const& blended) const {
    return std::ranges::any_of(joints_, [&](joint const& each) { return blended.contains(each.edge); });
  }
  bool are_outgrown_by(ENTITY_LIST const& blended) const {
    return std::ranges::any_of(walls_, [&](round_wall const& wall) {
      return std::ranges::any_of(edges_of(wall.face), [&](EDGE const* edge) {
        return blended.contains(edge) && reach_of_blend(edge) > wall.before.base.major_axis.len() - QELresabs;
      });
    });
  }

  void make_tangent() {
    ENTITY_LIST edges, faces, made_tolerant;
    for (round_wall const& wall : walls_) leave_older_blends(wall.face, made_tolerant);
    for (round_wall const& wall : walls_) edges.add(edges_of(wall.face));
    ENTITY_LIST const vertices = vertices_of_walls();
    boundaries_.note(edges, made_tolerant, vertices);
    for (VERTEX const* vertex : vertices.array<VERTEX>()) faces.add(faces_around(vertex));
    for (round_wall const& wall : walls_) {
      rq_set_geometry(wall.face, make_surface(wall.shape()));
      for (EDGE* edge : edges_of(wall.face)) wall.fit_circle(edge);
    }
    for (joint const& each : joints_) {
      auto line = as<straight>(each.edge->geometry()->equation());
      QELposition const touched = place_of(each);
      line.root_point = touched + dot(line.root_point - touched, line.direction) * line.direction;
      rq_set_geometry(each.edge, make_curve(line));
      each.edge->set_convexity(edge_cvty_unknown);
      for (VERTEX* end : vertices_of(each.edge))
        rq_set_geometry(end, new APOINT(line.eval_position(line.foot_param(end->position()))));
    }
    for (EDGE* edge : edges.array<EDGE>()) {
      if (std::ranges::find(joints_, edge, &joint::edge) == joints_.end()) intersect_faces_of(edge);
    }
    // Where older blends stay in place, the vertices stand for the gap.
    check_vertex_error(vertices, QELresabs);
    settle_boundaries(faces);
    for (int i = 0; EDGE const* edge : edges.array<EDGE>()) {
      for (round_wall& wall : walls_) {
        if (edge->coedge(wall.face) && !is_linear_edge(edge)) wall.rim = i;
      }
      ++i;
    }
    boundaries_.note_moved(edges, vertices_of_walls());
  }

  // An edge that has become smooth needs no blend of its own, nor a patch at its ends.
  ENTITY_LIST without_joints(ENTITY_LIST const& blended) const {
    ENTITY_LIST left(blended);
    for (joint const& each : joints_) {
      if (!find<ATTRIB_BLEND>(each.edge)) continue;
      ENTITY_LIST needless(vertices_of(each.edge));
      needless.add(each.edge);
      for (ENTITY* entity : needless) {
        lose_attribs<ATTRIB_BLEND>(entity);
        left.remove(entity);
      }
    }
    return left;
  }

  void put_back(BODY const* body) const {
    ENTITY_LIST faces, edges, vertices;
    for (FACE* face : faces_of(body)) {
      round_wall const* const wall = wall_of(face);
      if (!wall) continue;
      rq_set_geometry(face, make_surface(wall->before));
      faces.add(face);
      edges.add(edges_of(face));
      vertices.add(vertices_of(face));
    }
    ENTITY_LIST restored;
    for (EDGE* edge : edges.array<EDGE>()) {
      edge = boundaries_.put_back(edge);
      sg_add_pcurves_to_entity(edge);
      restored.add(edge);
    }
    for (VERTEX* vertex : vertices.array<VERTEX>()) boundaries_.put_back(vertex);
    check_edge_error(restored, QELresabs);
    for (FACE const* face : faces.array<FACE>()) check_vertex_error(ENTITY_LIST(vertices_of(face)), QELresabs);
  }

 private:
  struct joint {
    EDGE* edge;
    int first, second;  // of the walls; the second is -1 for a plane
    plane flat;
  };

  // Whether the blends of two edges meet at the upright edge, each on one of its faces.
  static bool parts_blends(EDGE const* upright, VERTEX const* vertex, ENTITY_LIST const& blended) {
    return std::ranges::all_of(faces_of(upright), [&](FACE const* face) {
      return std::ranges::any_of(edges_around(vertex), [&](EDGE const* edge) {
        return edge != upright && blended.contains(edge) && edge->coedge(face);
      });
    });
  }

  // The older blends stay where they are, and tolerant edges stand for the gap.
  static void leave_older_blends(FACE* face, ENTITY_LIST& made_tolerant) {
    for (EDGE* edge : edges_of(face)) {
      if (!is_TEDGE(edge) && !is_linear_edge(edge) && is_almost_tangent(edge))
        made_tolerant.add(replace_edge_with_tedge(edge, QELresabs));
    }
  }

  // In the same order, whatever was made tolerant since.
  ENTITY_LIST vertices_of_walls() const {
    ENTITY_LIST vertices;
    for (round_wall const& wall : walls_) vertices.add(vertices_of(wall.face));
    return vertices;
  }

  // The arcs of one circle have become parts of one cylinder.
  round_wall const* wall_of(FACE const* face) const {
    round_wall const* found = nullptr;
    for (round_wall const& wall : walls_) {
      if (!wall.carries(face)) continue;
      if (!found) found = &wall;
      if (wall.rim >= 0 && std::ranges::any_of(edges_of(face), [&](EDGE const* edge) {
            return edge->geometry() && !is_linear_edge(edge) && boundaries_.passes(wall.rim, edge_mid_pos(edge));
          }))
        return &wall;
    }
    return found;
  }

  int add_wall(FACE* face) {
    auto const found = std::ranges::find(walls_, face, &round_wall::face);
    if (found != walls_.end()) return static_cast<int>(found - walls_.begin());
    auto const& shape = as<cone>(face->geometry()->equation());
    QELposition const point = coedge_mid_pos(face->loop()->start());
    double const side = dot(coedge_mid_norm(face->loop()->start()), point - shape.base.centre) > 0.0 ? 1.0 : -1.0;
    walls_.push_back({face, shape, shape.base.centre, shape.base.major_axis.len(), side});
    return static_cast<int>(walls_.size()) - 1;
  }
  void add_round(EDGE const* upright) {
    for (FACE* face : faces_of(upright)) {
      if (is_round(face)) add_wall(face);
    }
  }

  // Adds what is to be tangent to the face. False if that cannot be had, or is not known.
  bool follow_boundary(FACE* face) {
    int const own = add_wall(face);
    for (COEDGE const* side : coedges_of(face)) {
      EDGE* const edge = side->edge();
      if (!edge->geometry() || !is_manifold(side)) return false;
      if (is_TEDGE(edge)) continue;  // as where such a blend has come to the wall before
      if (!is_almost_tangent(edge)) continue;
      FACE* const beyond = side->partner()->face();
      if (!is_linear_edge(edge) || std::ranges::find(joints_, edge, &joint::edge) != joints_.end()) continue;
      if (is_PLANE(beyond->geometry())) {
        plane flat = as<plane>(beyond->geometry()->equation());
        if (dot(flat.normal, coedge_mid_norm(side->partner())) < 0.0) flat.negate();
        joints_.push_back({edge, own, -1, flat});
      } else if (is_round(beyond) &&
                 biparallel(as<cone>(beyond->geometry()->equation()).base.normal, walls_[own].axis())) {
        joints_.push_back({edge, own, add_wall(beyond), {}});
      } else {
        return false;
      }
    }
    return true;
  }

  // Across the axis.
  QELvector between(round_wall const& first, round_wall const& second) const {
    QELvector const apart = second.centre - first.centre;
    return apart - dot(apart, first.axis()) * first.axis();
  }

  // Moves the walls of the joint by as little as makes them tangent. Returns by how much they were not.
  double adjust(joint const& each) {
    round_wall& first = walls_[each.first];
    if (each.second < 0) {
      double const gap = each.flat.signed_distance(first.centre) + first.side * first.radius;
      first.centre -= 0.5 * gap * each.flat.normal;
      first.radius -= 0.5 * first.side * gap;
      return std::abs(gap);
    }
    round_wall& second = walls_[each.second];
    QELvector const apart = between(first, second);
    double const wanted = first.side * first.radius - second.side * second.radius;
    if (std::abs(wanted) < res_near_tangent.value() * first.radius) {  // the arcs of one circle
      first.centre += 0.5 * apart;
      second.centre -= 0.5 * apart;
      first.radius = second.radius = 0.5 * (first.radius + second.radius);
      return std::max(apart.len(), std::abs(wanted));
    }
    QELunit_vector const towards = normalise(apart);
    double const sense = wanted > 0.0 ? 1.0 : -1.0, gap = apart.len() - std::abs(wanted);
    first.centre += 0.25 * gap * towards;
    second.centre -= 0.25 * gap * towards;
    first.radius += 0.25 * gap * sense * first.side;
    second.radius -= 0.25 * gap * sense * second.side;
    return std::abs(gap);
  }

  bool fit() {
    constexpr int most_rounds = 10'000;
    constexpr double accuracy = 1e-5;  // of the resolution
    double gap = 0.0;
    for (int i = 0; i < most_rounds; ++i) {
      gap = 0.0;
      for (joint const& each : joints_) gap = std::max(gap, adjust(each));
      if (gap < accuracy * QELresabs) break;
    }
    return gap < accuracy * QELresabs && std::ranges::all_of(walls_, [](round_wall const& wall) {
             double const radius = wall.before.base.major_axis.len();
             double const most = 2.0 * res_near_tangent.value() * radius;
             return distance(wall.centre, wall.before.base.centre) < most && std::abs(wall.radius - radius) < most;
           });
  }

  // A point in which the walls touch.
  QELposition place_of(joint const& each) const {
    round_wall const& first = walls_[each.first];
    if (each.second < 0) return first.centre + first.side * first.radius * each.flat.normal;
    round_wall const& second = walls_[each.second];
    double const wanted = first.side * first.radius - second.side * second.radius;
    QELvector outwards = (wanted > 0.0 ? 1.0 : -1.0) * between(first, second);
    if (std::abs(wanted) < res_near_tangent.value() * first.radius) {
      outwards = first.side * (edge_mid_pos(each.edge) - first.centre);
      outwards -= dot(outwards, first.axis()) * first.axis();
    }
    return first.centre + first.side * first.radius * normalise(outwards);
  }

  std::vector<round_wall> walls_;
  std::vector<joint> joints_;
  moved_boundaries boundaries_;
  bool are_suitable_ = true;
};

}  // namespace

bool lie_on_almost_tangent_walls(ENTITY_LIST const& blended) { return tangent_walls(blended).are_suitable(); }

bool need_tangent_walls(ENTITY_LIST const& blended) {
  tangent_walls const walls(blended);
  return walls.are_suitable() && (walls.have_joints_in(blended) || walls.are_outgrown_by(blended));
}

void blend_on_tangent_walls(BODY* body, ENTITY_LIST const& blended,
                            std::function<void(ENTITY_LIST const&)> const& blend) {
  tangent_walls walls(blended);
  if (!walls.are_suitable()) bl_sys_error(BL_UNFIN_SHEET);
  walls.make_tangent();
  ENTITY_LIST const others = walls.without_joints(blended);
  blend(others);
  // Where a joint was to be blended, it is to stay smooth.
  if (others.iteration_count() == blended.iteration_count()) walls.put_back(body);
  reject_faulty_changes(body);
}

}  // namespace qel
