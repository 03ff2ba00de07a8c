#include "blnd/blend_api/src/tangent_walls.hpp"

#include <algorithm>
#include <cmath>
#include <deque>
#include <optional>
#include <variant>
#include <vector>

#include "blnd/blend_api/src/moved_boundaries.hpp"
#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/healing/boundary_repair.hpp"
#include "kernel/healing/healed_geometry.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

bool is_circle(EDGE const* edge) {
  return is_elliptical_edge(edge) && as<ellipse>(edge->geometry()->equation()).circular();
}

// What runs along the walls of an outline is straight if that was pushed out, and lies on circles if it was turned
// about an axis. In either case there is a plane square to it in which the walls are lines and arcs.
struct section {
  QELposition root;
  QELunit_vector along;
  std::optional<QELunit_vector> axis;  // through the root, if it was turned

  static std::optional<section> across(FACE const* face) {
    if (!face->geometry()) return std::nullopt;
    if (is_CONE(face->geometry())) {
      auto const& shape = as<cone>(face->geometry()->equation());
      if (!shape.cylinder() || !shape.circular()) return std::nullopt;
      return section{shape.base.centre, shape.base.normal, std::nullopt};
    }
    if (!is_TORUS(face->geometry())) return std::nullopt;
    auto const& shape = as<torus>(face->geometry()->equation());
    if (shape.degenerate()) return std::nullopt;
    return section{shape.centre, any_perpendicular(shape.normal), shape.normal};
  }

  QELunit_vector outwards() const { return normalise(cross(along, *axis)); }

  // Where the point comes to if it is moved along the walls into the plane.
  QELposition into_plane(QELposition const& point) const {
    if (!axis) return point;
    QELvector const from_root = point - root;
    return root + dot(from_root, *axis) * *axis + perpendicular_part(from_root, *axis).len() * outwards();
  }
  // The same of a direction at the point.
  QELunit_vector into_plane(QELunit_vector const& direction, QELposition const& point) const {
    if (!axis) return direction;
    QELunit_vector const radial = normalise(perpendicular_part(point - root, *axis));
    return normalise(dot(direction, *axis) * *axis + dot(direction, radial) * outwards());
  }

  bool is_along(EDGE const* edge) const {
    if (!axis) return is_linear_edge(edge);
    if (!is_circle(edge)) return false;
    auto const& circle = as<ellipse>(edge->geometry()->equation());
    return biparallel(circle.normal, *axis) && perpendicular_part(circle.centre - root, *axis).len() < QELresabs;
  }
  // An edge along the walls, through the point in the plane.
  void move_to(EDGE* edge, QELposition const& point) const {
    if (!axis) {
      auto line = as<straight>(edge->geometry()->equation());
      line.root_point = point + dot(line.root_point - point, line.direction) * line.direction;
      rq_set_geometry(edge, make_curve(line));
      return;
    }
    auto circle = as<ellipse>(edge->geometry()->equation());
    circle.centre = root + dot(point - root, *axis) * *axis;
    circle.major_axis *= distance(point, circle.centre) / circle.major_axis.len();
    rq_set_geometry(edge, make_curve(circle));
  }
};

// A cylinder or a torus that is moved, and may get another radius.
struct round_wall {
  FACE* face;
  section plane_across;
  std::variant<cone, torus> before;
  QELposition centre, centre_before;  // in the section
  double radius, radius_before;
  double side;   // 1 if the face looks away from the centre, and -1 if it looks at it
  int rim = -1;  // of the moved edges, one across the walls

  round_wall(FACE* own, section const& across) : face(own), plane_across(across) {
    QELposition const point = coedge_mid_pos(face->loop()->start());
    if (is_CONE(face->geometry())) {
      auto const& shape = as<cone>(face->geometry()->equation());
      before = shape;
      centre = shape.base.centre;
      radius = shape.base.major_axis.len();
    } else {
      auto const& shape = as<torus>(face->geometry()->equation());
      before = shape;
      centre = shape.centre + shape.major_radius * across.outwards();
      radius = std::abs(shape.minor_radius);
    }
    centre_before = centre;
    radius_before = radius;
    QELunit_vector const normal = across.into_plane(coedge_mid_norm(face->loop()->start()), point);
    side = dot(normal, across.into_plane(point) - centre) > 0.0 ? 1.0 : -1.0;
  }

  SURFACE* make_shape() const {
    if (auto const* const cylinder = std::get_if<cone>(&before)) {
      cone moved = *cylinder;
      moved.base.centre = centre;
      moved.base.major_axis *= radius / moved.base.major_axis.len();
      return make_surface(moved);
    }
    torus moved = std::get<torus>(before);
    moved.centre += dot(centre - moved.centre, moved.normal) * moved.normal;
    moved.major_radius = distance(centre, moved.centre);
    moved.minor_radius = std::copysign(radius, moved.minor_radius);
    return make_surface(moved);
  }
  SURFACE* make_shape_before() const {
    return std::visit([](auto const& shape) { return make_surface(shape); }, before);
  }

  bool carries(FACE const* other) const {
    std::optional<section> const across = section::across(other);
    if (!across || across->axis.has_value() != plane_across.axis.has_value()) return false;
    if (!plane_across.axis) {
      auto const& own = as<cone>(other->geometry()->equation()).base;
      return biparallel(own.normal, plane_across.along) &&
             cross(own.centre - centre, plane_across.along).len() < QELresabs &&
             std::abs(own.major_axis.len() - radius) < QELresabs;
    }
    auto const& own = as<torus>(other->geometry()->equation());
    return biparallel(own.normal, *plane_across.axis) &&
           same_point(own.centre + own.major_radius * plane_across.outwards(), centre) &&
           std::abs(std::abs(own.minor_radius) - radius) < QELresabs;
  }

  // One across the walls. Others are intersected, unless they are off by less than the resolution.
  void fit_circle(EDGE* edge) const {
    if (!is_circle(edge) || is_TEDGE(edge)) return;
    auto circle = as<ellipse>(edge->geometry()->equation());
    if (!plane_across.axis) {
      if (!biparallel(circle.normal, plane_across.along)) return;
      circle.centre = centre + dot(circle.centre - centre, plane_across.along) * plane_across.along;
    } else {
      QELunit_vector const& axis = *plane_across.axis;
      QELvector const radial = perpendicular_part(circle.centre - plane_across.root, axis);
      if (radial.len() < QELresabs || !perpendicular(circle.normal, axis) || !perpendicular(circle.normal, radial))
        return;
      QELvector const from_root = centre - plane_across.root;
      circle.centre = plane_across.root + dot(from_root, axis) * axis +
                      perpendicular_part(from_root, axis).len() * normalise(radial);
    }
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

// Whether nothing can be made of the blend at the joint of such walls.
bool stays_tangent(EDGE const* joint) {
  if (!is_manifold(joint->coedge())) return false;
  if (angle_across(joint) < tangent_mark_angle) return true;
  ATTRIB_FFBLEND const* const blend = find_ffblend_attrib(joint);
  return is_ATTRIB_CONST_CHAMFER(blend) && has_no_place_for_chamfer(joint, blend->lateral_size(joint->coedge()),
                                                                    blend->lateral_size(joint->coedge()->partner()));
}

class tangent_walls {
 public:
  explicit tangent_walls(ENTITY_LIST const& blended) {
    for (ENTITY const* entity : blended) {
      if (!is_EDGE(entity)) continue;
      for (VERTEX const* vertex : vertices_of(entity)) {
        for (EDGE const* upright : edges_around(vertex)) {
          if ((blended.contains(upright) ? stays_tangent(upright) : is_almost_tangent(upright)) &&
              (angle_across(upright) > QELresnor || compute_edge_error(upright) > QELresabs) &&
              parts_blends(upright, vertex, blended))
            add_round(upright);
        }
      }
    }
    for (std::size_t i = 0; i < walls_.size(); ++i)
      are_suitable_ = are_suitable_ && follow_boundary(walls_[i].face, blended);
    are_suitable_ = are_suitable_ && !walls_.empty() && fit();
  }

  bool are_suitable() const { return are_suitable_; }
  ENTITY_LIST joints_in(ENTITY_LIST const& blended) const {
    ENTITY_LIST found;
    for (joint const& each : joints_) {
      if (blended.contains(each.edge)) found.add(each.edge);
    }
    return found;
  }
  bool are_outgrown_by(ENTITY_LIST const& blended) const {
    return std::ranges::any_of(walls_, [&](round_wall const& wall) {
      return std::ranges::any_of(edges_of(wall.face), [&](EDGE const* edge) {
        return blended.contains(edge) && reach_of_blend(edge) > wall.radius_before - QELresabs;
      });
    });
  }

  void make_tangent() {
    ENTITY_LIST edges, faces, made_tolerant;
    for (round_wall const& wall : walls_) leave_older_blends(wall, made_tolerant);
    for (round_wall const& wall : walls_) edges.add(edges_of(wall.face));
    for (short_wall const& wall : short_walls_) edges.add(edges_of(wall.face));
    ENTITY_LIST const vertices = vertices_of_walls();
    boundaries_.note(edges, made_tolerant, vertices);
    for (VERTEX const* vertex : vertices.array<VERTEX>()) faces.add(faces_around(vertex));
    for (round_wall const& wall : walls_) {
      rq_set_geometry(wall.face, wall.make_shape());
      for (EDGE* edge : edges_of(wall.face)) wall.fit_circle(edge);
    }
    for (short_wall const& wall : short_walls_) {
      plane flat = wall.flat;
      if (wall.face->sense() == REVERSED) flat.negate();
      rq_set_geometry(wall.face, make_surface(flat));
      wall.bend->set_convexity(edge_cvty_unknown);
    }
    for (joint const& each : joints_) {
      walls_[each.first].plane_across.move_to(each.edge, place_of(each));
      each.edge->set_convexity(edge_cvty_unknown);
      curve const& line = each.edge->geometry()->equation();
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
        if (edge->coedge(wall.face) && !wall.plane_across.is_along(edge)) wall.rim = i;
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
      rq_set_geometry(face, wall->make_shape_before());
      faces.add(face);
      edges.add(edges_of(face));
      vertices.add(vertices_of(face));
    }
    for (short_wall const& wall : short_walls_) {
      if (wall.face->is_lost() || get_owning_body(wall.face) != body) continue;
      rq_set_geometry(wall.face, wall.before.get());
      faces.add(wall.face);
      edges.add(edges_of(wall.face));
      vertices.add(vertices_of(wall.face));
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

  // A flat wall between a round one and a slight bend, shorter than the blends are too wide for the round one. It is
  // laid in the plane of the wall beyond the bend, or nothing of its blend would be left at the far side.
  struct short_wall {
    short_wall(FACE* own, EDGE* far_edge, plane const& common)
        : face(own), bend(far_edge), before(own->geometry()), flat(common) {}
    FACE* face;
    EDGE* bend;
    geometry_use<SURFACE> before;
    plane flat;  // outwards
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
  static void leave_older_blends(round_wall const& wall, ENTITY_LIST& made_tolerant) {
    for (EDGE* edge : edges_of(wall.face)) {
      if (!is_TEDGE(edge) && !wall.plane_across.is_along(edge) && is_almost_tangent(edge))
        made_tolerant.add(replace_edge_with_tedge(edge, QELresabs));
    }
  }

  // In the same order, whatever was made tolerant since.
  ENTITY_LIST vertices_of_walls() const {
    ENTITY_LIST vertices;
    for (round_wall const& wall : walls_) vertices.add(vertices_of(wall.face));
    for (short_wall const& wall : short_walls_) vertices.add(vertices_of(wall.face));
    return vertices;
  }

  // The arcs of one circle have become parts of one cylinder.
  round_wall const* wall_of(FACE const* face) const {
    round_wall const* found = nullptr;
    for (round_wall const& wall : walls_) {
      if (!wall.carries(face)) continue;
      if (!found) found = &wall;
      if (wall.rim >= 0 && std::ranges::any_of(edges_of(face), [&](EDGE const* edge) {
            return edge->geometry() && !wall.plane_across.is_along(edge) &&
                   boundaries_.passes(wall.rim, edge_mid_pos(edge));
          }))
        return &wall;
    }
    return found;
  }

  int add_wall(FACE* face, section const& across) {
    auto const found = std::ranges::find(walls_, face, &round_wall::face);
    if (found != walls_.end()) return static_cast<int>(found - walls_.begin());
    walls_.emplace_back(face, across);
    return static_cast<int>(walls_.size()) - 1;
  }
  void add_round(EDGE const* upright) {
    for (FACE* face : faces_of(upright)) {
      std::optional<section> const across = section::across(face);
      if (across && across->is_along(upright)) add_wall(face, *across);
    }
  }

  // Whether the face is round in the same plane.
  static bool is_round_in(section const& own, FACE const* face) {
    std::optional<section> const across = section::across(face);
    if (!across || across->axis.has_value() != own.axis.has_value()) return false;
    if (!own.axis) return biparallel(across->along, own.along);
    return biparallel(*across->axis, *own.axis) &&
           perpendicular_part(across->root - own.root, *own.axis).len() < QELresabs;
  }
  // Whether it is a line there.
  static bool is_straight_in(section const& own, FACE const* face) {
    if (is_PLANE(face->geometry())) return true;
    if (!own.axis || !is_CONE(face->geometry())) return false;
    auto const& shape = as<cone>(face->geometry()->equation());
    return shape.circular() && biparallel(shape.base.normal, *own.axis) &&
           perpendicular_part(shape.base.centre - own.root, *own.axis).len() < QELresabs;
  }

  // The wall beyond the bend of such a short one, or else the wall itself.
  FACE const* lengthen(FACE* wall, EDGE const* beginning, round_wall const& round, ENTITY_LIST const& blended) {
    constexpr double allowance = 1.05;  // Where there is hardly anything left, no mitre fits in either.
    double turn = 0.0, excess = 0.0;
    for (EDGE const* edge : edges_of(round.face)) {
      if (blended.contains(edge)) turn = std::max(turn, edge->length() / round.radius_before);
    }
    for (EDGE const* edge : edges_of(wall)) {
      if (blended.contains(edge)) excess = std::max(excess, reach_of_blend(edge) - round.radius_before);
    }
    double const used_up = turn < QEL_PI ? allowance * excess * std::tan(0.5 * turn) : 0.0;
    for (EDGE* bend : edges_of(wall)) {
      if (bend == beginning || !is_linear_edge(bend) || blended.contains(bend) || !is_almost_tangent(bend)) continue;
      FACE const* const longer = face_across(bend->coedge(wall));
      double const length = closest_point_on_edge(bend, edge_mid_pos(beginning)).distance;
      if (!is_PLANE(longer->geometry()) || length > used_up) continue;
      plane flat = as<plane>(longer->geometry()->equation());
      if (longer->sense() == REVERSED) flat.negate();
      short_walls_.emplace_back(wall, bend, flat);
      return longer;
    }
    return wall;
  }

  // Adds what is to be tangent to the face. False if that cannot be had, or is not known.
  bool follow_boundary(FACE* face, ENTITY_LIST const& blended) {
    int const own = static_cast<int>(std::ranges::find(walls_, face, &round_wall::face) - walls_.begin());
    section const across = walls_[own].plane_across;
    for (COEDGE const* side : coedges_of(face)) {
      EDGE* const edge = side->edge();
      if (!edge->geometry() || !is_manifold(side)) return false;
      if (is_TEDGE(edge)) continue;  // as where such a blend has come to the wall before
      if (!is_almost_tangent(edge) && !(blended.contains(edge) && stays_tangent(edge))) continue;
      FACE* const beyond = side->partner()->face();
      if (!across.is_along(edge) || std::ranges::find(joints_, edge, &joint::edge) != joints_.end()) continue;
      if (is_straight_in(across, beyond)) {
        FACE const* const whole = across.axis ? beyond : lengthen(beyond, edge, walls_[own], blended);
        surface_foot const foot = whole->geometry()->equation().find_foot(edge_mid_pos(edge));
        QELunit_vector const normal = whole->sense() == REVERSED ? -foot.normal : foot.normal;
        joints_.push_back({edge, own, -1, plane(across.into_plane(foot.point), across.into_plane(normal, foot.point))});
      } else if (is_round_in(across, beyond)) {
        joints_.push_back({edge, own, add_wall(beyond, across), {}});
      } else {
        return false;
      }
    }
    return true;
  }

  // In the plane of the section.
  QELvector between(round_wall const& first, round_wall const& second) const {
    QELvector const apart = second.centre - first.centre;
    return perpendicular_part(apart, first.plane_across.along);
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
             double const most = 2.0 * res_near_tangent.value() * wall.radius_before;
             return distance(wall.centre, wall.centre_before) < most &&
                    std::abs(wall.radius - wall.radius_before) < most;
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
      QELposition const middle = first.plane_across.into_plane(edge_mid_pos(each.edge));
      outwards = first.side * perpendicular_part(middle - first.centre, first.plane_across.along);
    }
    return first.centre + first.side * first.radius * normalise(outwards);
  }

  std::vector<round_wall> walls_;
  std::vector<joint> joints_;
  std::deque<short_wall> short_walls_;
  moved_boundaries boundaries_;
  bool are_suitable_ = true;
};

}  // namespace

// The normals at the two sides of the chamfer must meet, and before the axis of either wall.
bool has_no_place_for_chamfer(EDGE const* joint, double size, double partner_size) {
  if (!joint->geometry() || !is_manifold(joint->coedge()) || angle_across(joint) > most_bend_of_joint) return false;
  COEDGE const* const coedge = joint->coedge();
  double const inwards = blend_edge_convexity(joint) == concave_edge_class ? -1.0 : 1.0;
  double const bend = inwards * coedge_mid_cross(coedge), partner_bend = inwards * coedge_mid_cross(coedge->partner());
  double const turn = angle_across(joint) + size * bend + partner_size * partner_bend;
  return turn <= 0.0 || (size + partner_size) * std::max(bend, partner_bend) >= turn;
}

bool lie_on_almost_tangent_walls(ENTITY_LIST const& blended) { return tangent_walls(blended).are_suitable(); }

bool need_tangent_walls(ENTITY_LIST const& blended) {
  tangent_walls const walls(blended);
  return walls.are_suitable() && (!walls.joints_in(blended).empty() || walls.are_outgrown_by(blended));
}

void blend_on_tangent_walls(BODY* body, ENTITY_LIST const& blended,
                            std::function<void(ENTITY_LIST const&)> const& blend) {
  tangent_walls walls(blended);
  if (!walls.are_suitable()) bl_sys_error(BL_UNFIN_SHEET);
  asked_blends::note_smoothed(walls.joints_in(blended));
  walls.make_tangent();
  ENTITY_LIST const others = walls.without_joints(blended);
  blend(others);
  // Where a joint was to be blended, it is to stay smooth.
  if (others.iteration_count() == blended.iteration_count()) walls.put_back(body);
  reject_faulty_changes(body);
}

}  // namespace qel
