/*
 * Turns scenario statements into bodies and finds faces, edges and vertices on them by position.
 * The shapes live on a stack: a new one goes on top, moves, rotations, grids and openings act on
 * the top, and a Boolean turns the top two into one. apply_shape runs one statement inside
 * api_frame and gives back an outcome, which shape_from checks before it goes on to the next. The
 * pickers measure the gap from a given point and take the least, so the point need only lie closer
 * to what is meant than to its rivals.
 */
#include "tests/support/shapes.hpp"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <limits>
#include <numbers>

#include "kernel/boolean/boolean_api.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

// Runs the statements on one stack and hands over the top shape; whatever is left beneath it is
// destroyed with the stack. If no shape was made, size() - 1 wraps round and at() throws
// std::out_of_range.
owned_body shape_from(std::string const& statements) {
  scenarios::shape_stack shapes;
  for (auto const& step : scenarios::read_statements(statements).statements) {
    check_outcome(scenarios::apply_shape(step, shapes));
  }
  return std::move(shapes.at(shapes.size() - 1));
}

// An edge with no geometry, no coedge or no partner to its coedge counts as not sharp, so
// sharp_edge_at and chosen_edges pass over the free boundary of a sheet.
bool is_sharp(EDGE const* edge) {
  constexpr double tangent_angle = 1e-5;
  COEDGE const* coedge = edge->coedge();
  if (!edge->geometry() || !coedge || !coedge->partner()) return false;
  return !parallel(coedge_mid_norm(coedge), coedge_mid_norm(coedge->partner()), tangent_angle);
}

EDGE* sharp_edge_at(BODY const* body, QELposition const& point) {
  EDGE* nearest = nullptr;
  double least = std::numeric_limits<double>::max();
  for (EDGE* edge : edges_of(body)) {
    // The least gap so far serves as the slack of the box test: an edge whose box is farther off
    // than that cannot be nearer, and is spared the closest-point search.
    if (!get_edge_box(edge).contains(point, least) || !is_sharp(edge)) continue;
    if (double const gap = closest_point_on_edge(edge, point).distance; gap < least) {
      least = gap;
      nearest = edge;
    }
  }
  return nearest;
}

VERTEX* vertex_at(BODY const* body, QELposition const& point) {
  std::vector<VERTEX*> const vertices = vertices_of(body);
  if (vertices.empty()) return nullptr;
  // Squared distances give the same order as distances, without the roots. min must not be given
  // an empty range, hence the test before it.
  return std::ranges::min(vertices, {}, [&](VERTEX const* vertex) { return distance_sq(vertex->position(), point); });
}

namespace scenarios {
namespace {

double radians(double degrees) { return degrees * std::numbers::pi / 180; }

// With its transform put into the geometry, so that the body is where it is seen.
BODY* load_body(std::string const& path) {
  std::ifstream file(path);
  BODY* const body = restore_body_from_string(std::string(std::istreambuf_iterator<char>(file), {}));
  check_outcome(api_change_body_trans(body, nullptr));
  return body;
}

// Reads the numbers by position without checking how many there are, relying on the reader for
// that. The body it returns has no owner until apply_shape wraps it.
BODY* make_shape(statement const& step) {
  std::vector<double> const& n = step.numbers;
  switch (step.action) {
    case verb::block: return make_block(position_at(n, 0), position_at(n, 3));
    case verb::cylinder: return make_cylinder(position_at(n, 0), position_at(n, 3), n[6]);
    case verb::cone: return make_cone(position_at(n, 0), position_at(n, 3), n[6], n[7]);
    case verb::sphere: return make_sphere(position_at(n, 0), n[3]);
    case verb::torus: return make_torus(position_at(n, 0), n[3], n[4]);
    case verb::prism: return make_prism(step.outline, n[0], n[1]);
    case verb::wall: return make_wall(step.outline, n[0], n[1]);
    case verb::revolve: return make_revolved(step.outline, radians(n[0]));
    case verb::hull: {
      std::vector<QELposition> points;
      for (std::size_t i = 0; i < n.size(); i += 3) points.push_back(position_at(n, i));
      return make_hull(points);
    }
    case verb::slab: {
      std::array<double, 16> heights;
      // Counted from the end: of 20 numbers, n[0] to n[3] are passed singly and n[4] to n[19] are
      // the heights.
      std::copy(n.end() - heights.size(), n.end(), heights.begin());
      return make_slab(n[0], n[1], n[2], n[3], heights);
    }
    case verb::load: return load_body(step.text);
    default: throw std::logic_error("not a statement that makes a shape");
  }
}

// The top of the stack is the tool and the shape beneath it is the blank, which keeps the result:
// after a block, a cylinder and subtract, the block has the hole. The outcome is checked before
// the tool is let go, so a Boolean that fails throws while the stack still owns both. At least two
// shapes must be there.
void combine(outcome (*operation)(BODY*, BODY*, OrvoOptions*), shape_stack& shapes) {
  check_outcome(operation(shapes.back().get(), shapes[shapes.size() - 2].get(), nullptr));
  static_cast<void>(shapes.back().release());  // The Boolean has used the tool up.
  shapes.pop_back();
}

// Takes away the face nearest to the point and makes the others double-sided, so that the body
// becomes a sheet. A body with a single face, such as a sphere, keeps it and is only made
// double-sided. The faces are listed again for the loop because the first list still holds the
// deleted one.
void open_at(BODY* body, QELposition const& point) {
  auto const gap = [&](FACE const* face) { return distance_to_face(face, point); };
  if (std::vector<FACE*> const faces = faces_of(body); faces.size() > 1) delete_face(std::ranges::min(faces, {}, gap));
  for (FACE* face : faces_of(body)) face->set_sides(double_sided);
}

}  // namespace

// An edge's box is not tight on every curve, so the edge itself decides.
bool lies_in(EDGE const* edge, QELbox const& box) {
  constexpr double slack = 1e-5;
  constexpr int samples = 64;
  if (!box.contains(edge->start_pos(), slack) || !box.contains(edge->end_pos(), slack)) return false;
  if (enlarge_box(box, slack) >> get_edge_box(edge)) return true;
  double const first = edge->start_param(), length = edge->end_param() - first;
  // Reached only when both ends are inside but the edge's box is not. The ends are done, so i runs
  // from 1 to 63, and a single point outside is enough to refuse.
  for (int i = 1; i < samples; ++i) {
    if (!box.contains(edge_param_pos(edge, first + length * i / samples), slack)) return false;
  }
  return true;
}

outcome apply_shape(statement const& step, shape_stack& shapes) {
  return api_frame("apply_shape", nullptr, [&] {
    std::vector<double> const& n = step.numbers;
    switch (step.action) {
      case verb::move: return transform_entity(shapes.back().get(), translate_transf({n[0], n[1], n[2]}));
      case verb::rotate: return transform_entity(shapes.back().get(), rotate_transf(radians(n[3]), {n[0], n[1], n[2]}));
      case verb::open: return open_at(shapes.back().get(), position_at(n, 0));
      case verb::grid:
        return repeat_in_grid(shapes.back().get(), static_cast<int>(n[0]), static_cast<int>(n[1]), n[2], n[3]);
      case verb::unite: return combine(api_unite, shapes);
      case verb::subtract: return combine(api_subtract, shapes);
      case verb::intersect: return combine(api_intersect, shapes);
      default: return shapes.push_back(owned_body(make_shape(step)));
    }
  });
}

double distance_to_face(FACE const* face, QELposition const& point) {
  return distance(find_cls_ptto_face(point, face), point);
}

// A vertex or a face needs three coordinates and returns before any edge is measured; a coedge
// needs six, three for its edge and three for its face. A body without vertices gives null, but
// faces and edges go straight to min, so the body must have some.
ENTITY* chosen_entity(BODY const* body, entity_choice const& choice) {
  QELposition const point = position_at(choice.coordinates, 0);
  auto const face_gap = [&](QELposition const& from) {
    return [from](FACE const* face) { return distance_to_face(face, from); };
  };
  auto const edge_gap = [&](EDGE const* edge) { return closest_point_on_edge(edge, point).distance; };
  if (choice.kind == entity_choice::vertex) return vertex_at(body, point);
  if (choice.kind == entity_choice::face) return std::ranges::min(faces_of(body), {}, face_gap(point));
  EDGE* const edge = std::ranges::min(edges_of(body), {}, edge_gap);
  if (choice.kind == entity_choice::edge) return edge;
  auto const beside = [&](COEDGE const* coedge) {
    return distance_to_face(coedge->face(), position_at(choice.coordinates, 3));
  };
  return std::ranges::min(coedges_of(edge), {}, beside);
}

ENTITY_LIST chosen_edges(BODY const* body, std::span<edge_choice const> choices) {
  ENTITY_LIST chosen;
  for (edge_choice const& choice : choices) {
    if (choice.kind == edge_choice::nearest) {
      chosen.add(sharp_edge_at(body, position_at(choice.coordinates, 0)));
      continue;
    }
    // Choosing all is treated as a box without limits, so one loop serves both kinds and smooth
    // edges are left out of either.
    QELbox const box = choice.kind == edge_choice::all
                           ? QELbox::everywhere()
                           : QELbox(position_at(choice.coordinates, 0), position_at(choice.coordinates, 3));
    for (EDGE* edge : edges_of(body)) {
      if (is_sharp(edge) && lies_in(edge, box)) chosen.add(edge);
    }
  }
  return chosen;
}

}  // namespace scenarios

}  // namespace qel
