/*
 * Draws blend sections for debugging: the centre, the lines to the two contacts and the arc
 * between them. A single slice is drawn in a given colour, and a chain is walked through next with
 * the colours taken in turn.
 */
#include "blnd/blend_attrib_concurrent/slice_drawing.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_attrib_concurrent/blend_slice.hpp"
#include "kernel/base/debug_break.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/topology/entity_drawing.hpp"

namespace qel {

namespace {

constexpr int colors = 7;

void draw_section(RenderingObject* drawing, QELposition const& centre, QELposition const& left,
                  QELposition const& right) {
  drawing->draw_point(centre);
  // A contact on the centre gives no radius line, so only the point is drawn.
  if (same_point(left, centre) || same_point(right, centre)) return;
  drawing->draw_polyline(std::array{left, centre, right});
  QELunit_vector const normal = normalise(cross(left - centre, right - centre));
  // Contacts in line with the centre define no plane for the arc.
  if (normal.is_zero()) return;
  ellipse const arc(centre, normal, left - centre);
  draw_path(*drawing, {0.0, angle_between(left - centre, right - centre, normal)},
            [&](double t) { return arc.eval_position(t); });
}

}  // namespace

double show_blend_slice(blend_slice const* slice, int color, ENTITY const* entity) {
  // Negative, so it cannot be mistaken for the distance returned for a drawn slice.
  if (!slice || !slice->data_set) return -1.0;
  draw_now([&](RenderingObject* drawing) {
    // The owner's transform affects only the drawing; the returned distance is measured before it.
    QELtransf const placed = entity ? get_owner_transf(entity) : QELtransf();
    if (color >= 0) drawing->set_color(color_of_index(color));
    draw_section(drawing, slice->spine_pos * placed, slice->get_spring_pos(0) * placed,
                 slice->get_spring_pos(1) * placed);
  });
  return distance(slice->spine_pos, slice->get_spring_pos(0));
}

int show_blend_slices(blend_slice const* first, int color, ENTITY const* entity) {
  int const start = color >= 1 && color <= colors ? color : 1;
  int count = 0;
  for (blend_slice const* slice = first; slice; slice = slice->next, ++count) {
    // Colours run from 1 to 7 and wrap round: starting at 6, the slices get 6, 7, 1.
    show_blend_slice(slice, (start + count - 1) % colors + 1, entity);
  }
  return count;
}

}  // namespace qel
