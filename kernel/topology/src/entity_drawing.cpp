/*
 * Draws entities and bare surfaces for debugging: points for vertices, curves for edges, and a
 * grid of parameter lines for a surface. A face of an entity shows only by its edges and vertices.
 */
#include "kernel/topology/entity_drawing.hpp"

#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

void show_entity(ENTITY const* entity, int color, RenderingObject* drawing) {
  if (!entity || !drawing) return;
  drawing->set_color(color_of_index(color));
  for (VERTEX const* vertex : vertices_of(entity)) drawing->draw_point(vertex->position());
  // A vertex is done once its point is drawn; edges that meet there are left out.
  if (is_VERTEX(entity)) return;
  for (EDGE const* edge : edges_of(entity)) {
    if (edge->geometry()) draw_path(*drawing, edge->param_range(), [&](double t) { return edge_param_pos(edge, t); });
  }
}

void show_surface(surface const* shape, int color, RenderingObject* drawing) {
  if (!shape || !drawing) return;
  drawing->set_color(color_of_index(color));
  // A direction without finite bounds cannot be divided, so the stretch from 0 to 1 is shown.
  auto const shown = [&](int direction) {
    return shape->range(direction).finite() ? shape->range(direction) : QELinterval(0.0, 1.0);
  };
  // Five lines each way: a range from 0 to 8 has them at 0, 2, 4, 6 and 8.
  for (double const fraction : {0.0, 0.25, 0.5, 0.75, 1.0}) {
    QELpar_pos const at(shown(u_direction).interpolate(fraction), shown(v_direction).interpolate(fraction));
    draw_path(*drawing, shown(u_direction), [&](double u) { return shape->eval_position({u, at.v}); });
    draw_path(*drawing, shown(v_direction), [&](double v) { return shape->eval_position({at.u, v}); });
  }
}

void show_entities_at_break(debug_break const& where, std::initializer_list<ENTITY const*> entities) {
  show_at_break(where, [&](RenderingObject* drawing) {
    for (ENTITY const* entity : entities) show_entity(entity, RED, drawing);
  });
}

}  // namespace qel
