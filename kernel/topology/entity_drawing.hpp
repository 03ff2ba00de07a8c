// Showing topology and geometry to a visual debugger.
#pragma once

#include <array>

#include "kernel/base/debug_break.hpp"
#include "kernel/base/interval.hpp"

namespace qel {

class ENTITY;
class surface;

// Draws a few chords of the path.
template <class PointAt>
void draw_path(RenderingObject& drawing, QELinterval const& range, PointAt point_at) {
  constexpr int chords = 24;
  std::array<QELposition, chords + 1> points;
  for (int i = 0; i <= chords; ++i) points[i] = point_at(range.interpolate(static_cast<double>(i) / chords));
  drawing.draw_polyline(points);
}

// Draws the edges and vertices. Does nothing when the entity or the drawing is null.
void show_entity(ENTITY const* entity, int color, RenderingObject* drawing);
// Draws parameter lines; only over the unit range of a parameter that has no bounds.
void show_surface(surface const* shape, int color, RenderingObject* drawing);

// Pauses at the break, if it is enabled, showing these entities.
void show_entities_at_break(debug_break const& where, std::initializer_list<ENTITY const*> entities);

}  // namespace qel
