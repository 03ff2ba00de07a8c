// Line drawings of what was decided where a blend changes what it touches.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/base/debug_break.hpp"
#include "tests/runner/drawing.hpp"

namespace qel {

namespace scenarios {

// Stands in for a debugger, and keeps the first drawing of one case of the table in docs/internals/transitions.md.
class awaited_decision final : public breakpoint_callback, public RenderingObject {
 public:
  // "none" is the answer when no case fits.
  explicit awaited_decision(std::string const& number);
  ~awaited_decision() override;

  bool met() const { return met_; }
  // As an SVG. False when the file cannot be written.
  bool draw(view const& from, std::string const& path) const;

  bool active() const override { return !met_; }
  bool enabled(debug_break const& where) const override;
  RenderingObject* new_rendering_object() override;
  void release(RenderingObject*) override {}
  void stop(debug_break const&) override { met_ = recognised_; }

  void set_color(rgb_color const& color) override { color_ = color; }
  void set_line_width(double) override {}
  void draw_point(QELposition const&) override {}
  void draw_polyline(std::span<QELposition const> points) override;
  void draw_label(QELposition const& point, std::string_view text) override;

 private:
  struct line {
    rgb_color color;
    std::vector<QELposition> points;
  };
  struct label {
    QELposition point;
    std::string text;
  };

  std::string const title_;
  bool recognised_ = false;
  bool met_ = false;
  rgb_color color_;
  std::vector<line> lines_;
  std::vector<label> labels_;  // The last one at each point.
};

}  // namespace scenarios

}  // namespace qel
