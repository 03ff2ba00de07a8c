// Visual debugging. An application may install a callback that draws what an algorithm shows it and pauses at named
// breaks. Without one, nothing is drawn.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "kernel/base/box.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

struct rgb_color {
  double red = 1.0;
  double green = 1.0;
  double blue = 1.0;
};

// The eight colours that can be given by number.
enum debug_color { BLACK, RED, GREEN, BLUE, CYAN, YELLOW, MAGENTA, WHITE };
rgb_color color_of_index(int index);

class RenderingObject {
 public:
  virtual ~RenderingObject() = default;
  virtual void set_color(rgb_color const& color) = 0;
  virtual void set_line_width(double width) = 0;
  virtual void draw_point(QELposition const& point) = 0;
  virtual void draw_polyline(std::span<QELposition const> points) = 0;
  virtual void draw_label(QELposition const& point, std::string_view text) = 0;
};

// A static object that names a place where an algorithm can pause.
class debug_break {
 public:
  debug_break(char const* name, char const* group, char const* file = __builtin_FILE(), int line = __builtin_LINE());
  debug_break(debug_break const&) = delete;
  debug_break& operator=(debug_break const&) = delete;
  ~debug_break();

  char const* const name;
  char const* const group;
  char const* const file;
  int const line;
};

class breakpoint_callback {
 public:
  virtual ~breakpoint_callback() = default;
  virtual bool active() const = 0;
  virtual bool enabled(debug_break const& where) const = 0;
  virtual RenderingObject* new_rendering_object() = 0;
  virtual void release(RenderingObject* drawing) = 0;
  virtual void stop(debug_break const& where) = 0;
  virtual void message(std::string_view text, int level) {}
};

// Null when none is installed. The caller keeps ownership.
breakpoint_callback* get_breakpoint_callback();
void set_breakpoint_callback(breakpoint_callback* callback);

struct held_drawing {
  explicit held_drawing(breakpoint_callback* callback) : owner(callback), drawing(callback->new_rendering_object()) {}
  held_drawing(held_drawing const&) = delete;
  held_drawing& operator=(held_drawing const&) = delete;
  ~held_drawing() { owner->release(drawing); }

  breakpoint_callback* owner;
  RenderingObject* drawing;
};

// If the break is enabled: calls `draw(RenderingObject*)`, pauses, and releases the drawing.
template <class Draw>
void show_at_break(debug_break const& where, Draw&& draw) {
  breakpoint_callback* callback = get_breakpoint_callback();
  if (!callback || !callback->active() || !callback->enabled(where)) return;
  held_drawing const held(callback);
  draw(held.drawing);
  callback->stop(where);
}

// Draws at once and without a pause, if there is anything to draw with.
template <class Draw>
void draw_now(Draw&& draw) {
  breakpoint_callback* callback = get_breakpoint_callback();
  if (!callback || !callback->active()) return;
  held_drawing const held(callback);
  draw(held.drawing);
}

// These do nothing when the drawing is null.
void show_position(QELposition const& point, int color, RenderingObject* drawing);
void show_vector(QELposition const& from, QELvector const& vector, int color, RenderingObject* drawing);
void show_box(QELbox const& box, int color, RenderingObject* drawing);

}  // namespace qel
