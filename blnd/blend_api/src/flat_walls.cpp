#include "blnd/blend_api/src/flat_walls.hpp"

#include <algorithm>
#include <cmath>
#include <deque>
#include <functional>
#include <tuple>
#include <vector>

#include "blnd/blend_api/src/moved_boundaries.hpp"
#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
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
#include "kernel/topology/split_merge.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

constexpr double most_bend = 3.0 * tangent_mark_angle;  // of a whole wall

// Of a face on a plane.
QELunit_vector outward_normal(FACE const* face) {
  QELunit_vector const& normal = as<plane>(face->geometry()->equation()).normal;
  return face->sense() == REVERSED ? -normal : normal;
}

plane outward_plane(FACE const* face) {
  plane flat = as<plane>(face->geometry()->equation());
  if (face->sense() == REVERSED) flat.negate();
  return flat;
}

// Whether it is a part of such a wall.
bool bends_slightly(FACE const* face) {
  return is_PLANE(face->geometry()) &&
         std::ranges::any_of(coedges_of(face), [](COEDGE const* side) { return is_slight_bend(side->edge()); });
}

class flat_walls {
 public:
  // Beyond an older round at an end, the next wall may end the blend. Where one wall is laid flat, others that bend at
  // its corners must be, too, or these would lie in more than three planes.
  explicit flat_walls(ENTITY_LIST const& blended, wall_level level = wall_level::of_most_blends) : level_(level) {
    ENTITY_LIST nearby;
    for (ENTITY const* entity : blended) {
      if (!is_EDGE(entity)) continue;
      for (VERTEX const* vertex : vertices_of(entity)) {
        for (FACE* face : faces_around(vertex)) {
          nearby.add(face);
          if (is_PLANE(face->geometry())) continue;
          for (EDGE const* edge : edges_of(face)) nearby.add(faces_of(edge));
        }
      }
    }
    for (FACE* face : nearby.array<FACE>()) {
      if (bends_slightly(face)) add_wall(face, blended);
    }
    for (std::size_t i = 0; i < faces_.size(); ++i) {
      for (VERTEX const* vertex : vertices_of(faces_[i].face)) {
        for (EDGE const* edge : edges_around(vertex)) {
          if (is_slight_bend(edge)) add_wall(edge->coedge()->face(), blended);
        }
      }
    }
  }

  // Whether a blend that ends by itself may come to such an edge there.
  bool bend_at_open_ends_of(ENTITY_LIST const& blended) const {
    constexpr double allowance = 4.0;  // Past an older round, a blend reaches farther than it is wide.
    return std::ranges::any_of(blended, [&](ENTITY const* entity) {
      if (!is_EDGE(entity)) return false;
      auto const* const edge = static_cast<EDGE const*>(entity);
      double const reach = allowance * reach_of_blend(edge);
      return std::ranges::any_of(vertices_of(edge), [&](VERTEX const* vertex) {
        auto const goes_on = [&](EDGE const* next) { return next != edge && find<ATTRIB_BLEND>(next); };
        return std::ranges::none_of(edges_around(vertex), goes_on) &&
               std::ranges::any_of(bends_.array<EDGE>(), [&](EDGE const* bend) {
                 return closest_point_on_edge(bend, vertex->position()).distance < reach;
               });
      });
    });
  }

  // Many slight bends may make a round wall.
  bool are_flat() const { return are_flat_; }

  void flatten() {
    ENTITY_LIST edges, touched, made_tolerant;
    for (wall_face const& each : faces_) {
      plane flat = each.flat;
      if (each.sense == REVERSED) flat.negate();
      rq_set_geometry(each.face, make_surface(flat));
    }
    for (wall_face const& each : faces_) fit_older_blends(each.face, made_tolerant);
    for (wall_face const& each : faces_) edges.add(edges_of(each.face));
    boundaries_.note(edges, made_tolerant, vertices_of_walls());
    for (VERTEX const* vertex : vertices_of_walls().array<VERTEX>()) touched.add(faces_around(vertex));
    for (EDGE* edge : edges.array<EDGE>()) {
      if (!bends_.contains(edge)) intersect_faces_of(edge);
    }
    meet_at_vertices();
    for (EDGE* bend : bends_.array<EDGE>()) {
      auto const& flat = as<plane>(bend->coedge()->face()->geometry()->equation());
      auto const in_plane = [&](QELposition const& point) { return point - flat.signed_distance(point) * flat.normal; };
      if (is_elliptical_edge(bend)) {  // round a step
        auto arc = as<ellipse>(bend->geometry()->equation());
        arc.centre = in_plane(arc.centre);
        rq_set_geometry(bend, make_curve(arc));
      } else {
        QELposition const start = in_plane(bend->start()->position()), end = in_plane(bend->end()->position());
        straight line(start, end - start);
        if (bend->sense() == REVERSED) line.negate();
        rq_set_geometry(bend, make_curve(line));
      }
      bend->set_convexity(edge_cvty_unknown);
    }
    settle_boundaries(touched);
    boundaries_.note_moved(edges, vertices_of_walls());
    if (!short_edges().empty()) bl_sys_error(BL_UNFIN_SHEET);
  }

  void put_back(BODY const* body) const {
    join_near_vertices();
    ENTITY_LIST faces, edges, vertices, edges_of_steps;
    for (wall_face const& each : faces_) {
      if (each.face->is_lost() || get_owning_body(each.face) != body) continue;
      if (parallel(as<plane>(each.before->equation()).normal, each.flat.normal, QELresnor))
        edges_of_steps.add(edges_of(each.face));
      rq_set_geometry(each.face, each.before.get());
      each.face->set_sense(each.sense);
      faces.add(each.face);
      edges.add(edges_of(each.face));
      vertices.add(vertices_of(each.face));
    }
    ENTITY_LIST restored;
    for (EDGE* edge : edges.array<EDGE>()) {
      if (edges_of_steps.contains(edge) && !boundaries_.knows(edge) && ends_new_blend(edge)) intersect_faces_of(edge);
      edge = boundaries_.put_back(edge);
      sg_add_pcurves_to_entity(edge);
      restored.add(edge);
    }
    for (VERTEX* vertex : vertices.array<VERTEX>()) {
      if (!boundaries_.put_back(vertex)) meet_anew(vertex);
    }
    check_edge_error(restored, QELresabs);
    for (FACE const* face : faces.array<FACE>()) check_vertex_error(ENTITY_LIST(vertices_of(face)), QELresabs);
  }

 private:
  struct wall_face {
    wall_face(FACE* own, plane const& common) : face(own), before(own->geometry()), sense(own->sense()), flat(common) {}
    FACE* face;
    geometry_use<SURFACE> before;
    bool sense;
    plane flat;  // outwards
  };

  // Where a blend comes to the wall at an angle, it goes on exactly to that.
  static bool ends_new_blend(EDGE* edge) {
    return (is_linear_edge(edge) || is_elliptical_edge(edge)) && !bl_edge_mid_smooth(edge);
  }

  // Blends that were made while the wall was flat fit exactly again. Others stay where they are, and tolerant edges
  // stand for the gap.
  void fit_older_blends(FACE const* face, ENTITY_LIST& made_tolerant) const {
    for (EDGE* edge : edges_of(face)) {
      bool const fits = compute_edge_error(edge) <= QELresabs;
      if (is_TEDGE(edge) && fits) {
        replace_tedge_with_edge(edge);
      } else if (!is_TEDGE(edge) && !fits && !bends_.contains(edge) && is_manifold(edge->coedge()) &&
                 bl_edge_mid_smooth(edge)) {
        made_tolerant.add(replace_edge_with_tedge(edge, QELresabs));
      }
    }
    for (VERTEX* vertex : vertices_of(face)) {
      if (std::ranges::none_of(edges_around(vertex), is_a<TEDGE>)) replace_tvertex_with_vertex(vertex);
    }
  }

  // In the same order, whatever was made tolerant since.
  ENTITY_LIST vertices_of_walls() const {
    ENTITY_LIST vertices;
    for (wall_face const& each : faces_) vertices.add(vertices_of(each.face));
    return vertices;
  }

  // Where more than three planes met, as at the corner between two chamfers, they may no longer do so. The vertex then
  // stands for the gap.
  void meet_at_vertices() const {
    ENTITY_LIST apart;
    for (VERTEX* vertex : vertices_of_walls().array<VERTEX>()) {
      if (!move_to_meeting(vertex, bends_)) apart.add(replace_vertex_with_tvertex(vertex));
    }
    for (VERTEX* vertex : apart.array<VERTEX>()) move_to_meeting(vertex, bends_);
  }

  // No longer than the walls had to be moved, or hardly so.
  ENTITY_LIST short_edges() const {
    constexpr double slant = 4.0;
    ENTITY_LIST found;
    for (wall_face const& each : faces_) {
      if (!each.face->is_lost()) detect_short_edges(each.face, found, slant * boundaries_.greatest_move());
    }
    return found;
  }

  // Where a bend comes out as near to the corner of a blend as that, it ends there.
  void join_near_vertices() const {
    ENTITY_LIST joined;
    replace_edge_with_tvertex(short_edges(), joined);
  }

  // An edge of the body that ends at a blend may cross the border of that a little farther along, now that it is back.
  static void meet_anew(VERTEX* vertex) {
    vertex = replace_vertex_with_tvertex(vertex);
    double const gap = calculate_vertex_tolerance(vertex);
    geometry_use<APOINT> const before(vertex->geometry());
    move_to_meeting(vertex, {});
    if (calculate_vertex_tolerance(vertex) > gap) rq_set_geometry(vertex, before.get());
    if (std::ranges::none_of(edges_around(vertex), is_a<TEDGE>)) replace_tvertex_with_vertex(vertex);
  }

  static double blended_length(FACE const* face, ENTITY_LIST const& blended) {
    double length = 0.0;
    for (EDGE const* edge : edges_of(face)) {
      if (blended.contains(edge)) length += edge->length();
    }
    return length;
  }

  // Of what is tangent to the face, as older blends are that were made on its plane.
  double tangent_length(FACE const* face) const {
    double length = 0.0;
    for (EDGE* edge : edges_of(face)) {
      if (!is_TEDGE(edge) && !bends_.contains(edge) && is_manifold(edge->coedge()) && bl_edge_mid_smooth(edge))
        length += edge->length();
    }
    return length;
  }

  // How far a face lies out on the side of the blends, if the faces are parallel: these are off by a step.
  double height_towards_blends(FACE const* face, FACE const* first, ENTITY_LIST const& blended) const {
    plane const from = outward_plane(first), own = outward_plane(face);
    if (level_ == wall_level::of_most_blends || !parallel(from.normal, own.normal, QELresnor)) return 0.0;
    bool const is_filled = std::ranges::any_of(blended, [](ENTITY const* entity) {
      return is_EDGE(entity) && blend_edge_convexity(static_cast<EDGE const*>(entity)) == concave_edge_class;
    });
    return (is_filled ? -1.0 : 1.0) * from.signed_distance(own.root_point);
  }

  // All faces of it get the plane of the one to which most is tangent, so that older blends still fit. Where there are
  // none, it is the one beside which most is blended, so that little has to move there, or else the oldest.
  void add_wall(FACE* first, ENTITY_LIST const& blended) {
    if (std::ranges::find(faces_, first, &wall_face::face) != faces_.end()) return;
    ENTITY_LIST wall{first};
    for (ENTITY const* face : wall) {
      for (COEDGE const* side : coedges_of(face)) {
        if (!is_slight_bend(side->edge()) && !parts_nothing(side->edge())) continue;
        bends_.add(side->edge());
        wall.add(side->partner()->face());
      }
    }
    std::vector<FACE*> const faces = wall.array<FACE>();
    FACE const* const main = *std::ranges::min_element(faces, {}, [&](FACE const* face) {
      return std::tuple(-tangent_length(face), height_towards_blends(face, first, blended),
                        -blended_length(face, blended), face->serial_number());
    });
    plane const flat = outward_plane(main);
    for (FACE* face : faces) {
      are_flat_ = are_flat_ && parallel(outward_plane(face).normal, flat.normal, most_bend);
      faces_.emplace_back(face, flat);
    }
  }

  wall_level level_;
  bool are_flat_ = true;
  std::deque<wall_face> faces_;
  ENTITY_LIST bends_;
  moved_boundaries boundaries_;
};

}  // namespace

bool is_slight_bend(EDGE const* edge) {
  COEDGE const* const coedge = edge->coedge();
  return is_manifold(coedge) && edge->geometry() && !is_TEDGE(edge) && is_PLANE(coedge->face()->geometry()) &&
         is_PLANE(coedge->partner()->face()->geometry()) &&
         parallel(outward_normal(coedge->face()), outward_normal(coedge->partner()->face()), tangent_mark_angle) &&
         !find<ATTRIB_BLEND>(edge) && !parts_nothing(edge);
}

bool come_to_bends_of_flat_walls(ENTITY_LIST const& blended) {
  auto const is_corner_at_bend = [](VERTEX const* vertex) {
    std::vector<EDGE*> edges = edges_around(vertex);
    auto const bends = std::ranges::partition(edges, std::not_fn(is_slight_bend));
    if (edges.size() - bends.size() < 3) return false;
    // At the end of an older blend that was made so, the bends have been cut off.
    if (bends.empty()) return is_TVERTEX(vertex) && std::ranges::any_of(faces_around(vertex), bends_slightly);
    return std::ranges::any_of(bends, [](EDGE* edge) { return bl_edge_mid_smooth(edge); }) ||
           std::all_of(edges.begin(), bends.begin(), [](EDGE const* edge) { return find<ATTRIB_BLEND>(edge); });
  };
  return std::ranges::any_of(blended, [&](ENTITY const* entity) {
    return is_EDGE(entity) && std::ranges::any_of(vertices_of(entity), is_corner_at_bend);
  });
}

bool end_near_bends_of_flat_walls(ENTITY_LIST const& blended) {
  return flat_walls(blended).bend_at_open_ends_of(blended);
}

bool lie_on_walls_all_but_flat(ENTITY_LIST const& blended) {
  return std::ranges::any_of(blended, [](ENTITY const* entity) {
    return is_EDGE(entity) && std::ranges::any_of(vertices_of(entity), [](VERTEX const* vertex) {
             return std::ranges::any_of(faces_around(vertex), bends_slightly);
           });
  });
}

void blend_on_flat_walls(BODY* body, ENTITY_LIST const& blended, std::function<void()> const& blend, wall_level level) {
  flat_walls walls(blended, level);
  if (!walls.are_flat()) bl_sys_error(BL_UNFIN_SHEET);
  walls.flatten();
  blend();
  walls.put_back(body);
  reject_faulty_changes(body);
}

}  // namespace qel
