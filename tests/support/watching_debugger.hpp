// Stands in for a debugger, and keeps what is drawn in it.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "kernel/base/box.hpp"
#include "kernel/base/debug_break.hpp"

namespace qel {

// Registers itself as the breakpoint callback for as long as it lives, and acts as its own
// rendering object, so whatever is drawn through it ends up in its members. Points and polylines
// are kept and also widen one common box, while colours, widths and labels are dropped. Its
// destructor sets the callback to null rather than to an earlier one, so two must not overlap.
class watching_debugger final : public breakpoint_callback, public RenderingObject {
 public:
  watching_debugger() { set_breakpoint_callback(this); }
  ~watching_debugger() override { set_breakpoint_callback(nullptr); }

  bool active() const override { return true; }
  bool enabled(debug_break const&) const override { return false; }
  RenderingObject* new_rendering_object() override { return this; }
  // Nothing to free: the object handed out was this one, which belongs to the test.
  void release(RenderingObject*) override {}
  void stop(debug_break const&) override {}

  void set_color(rgb_color const&) override {}
  void set_line_width(double) override {}
  void draw_point(QELposition const& point) override {
    points.push_back(point);
    drawn |= QELbox(point);
  }
  void draw_polyline(std::span<QELposition const> line) override {
    lines.emplace_back(line.begin(), line.end());
    for (QELposition const& point : line) drawn |= QELbox(point);
  }
  void draw_label(QELposition const&, std::string_view) override {}

  std::vector<QELposition> points;
  std::vector<std::vector<QELposition>> lines;
  QELbox drawn;  // round all of these
};

}  // namespace qel
