/*
 * Registers breakpoints for as long as they live, holds the one installed callback, and draws
 * points, vectors and boxes in colours chosen by number. The show functions do nothing without a
 * drawing, and they set the colour before they draw.
 */
#include "kernel/base/debug_break.hpp"

#include <array>
#include <iterator>

#include "kernel/base/src/registry.hpp"

namespace qel {

namespace {

breakpoint_callback* installed_callback = nullptr;

}  // namespace

rgb_color color_of_index(int index) {
  static constexpr rgb_color palette[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1},
                                          {0, 1, 1}, {1, 1, 0}, {1, 0, 1}, {1, 1, 1}};
  // Any number gives a colour: 8 wraps round to entry 0, and -1, made unsigned, to entry 7.
  return palette[static_cast<unsigned>(index) % std::size(palette)];
}

debug_break::debug_break(char const* name, char const* group, char const* file, int line)
    : name(name), group(group), file(file), line(line) {
  registry<debug_break const>().push_back(this);
}

debug_break::~debug_break() { std::erase(registry<debug_break const>(), this); }

breakpoint_callback* get_breakpoint_callback() { return installed_callback; }

void set_breakpoint_callback(breakpoint_callback* callback) { installed_callback = callback; }

void show_position(QELposition const& point, int color, RenderingObject* drawing) {
  if (!drawing) return;
  drawing->set_color(color_of_index(color));
  drawing->draw_point(point);
}

void show_vector(QELposition const& from, QELvector const& vector, int color, RenderingObject* drawing) {
  if (!drawing) return;
  // This sets the colour for the line below as well.
  show_position(from, color, drawing);
  drawing->draw_polyline(std::array{from, from + vector});
}

void show_box(QELbox const& box, int color, RenderingObject* drawing) {
  if (!drawing || box.empty()) return;
  drawing->set_color(color_of_index(color));
  for (int corner = 0; corner < QELbox::corner_count; ++corner) {
    for (int axis_bit : {1, 2, 4}) {
      // Joins corners whose numbers differ in one bit, from the end where that bit is clear, so no
      // edge is drawn twice: corner 0 goes to 1, 2 and 4, corner 3 only to 7.
      if (!(corner & axis_bit)) drawing->draw_polyline(std::array{box.corner(corner), box.corner(corner | axis_bit)});
    }
  }
}

}  // namespace qel
