/*
 * Catches one drawing of a decision from the library's breakpoints and writes it as an SVG. Each
 * new drawing empties the lines and labels, the drawing calls fill them again, and the stop that
 * follows freezes them if a label showed the awaited title. After that the object is no longer
 * active, and draw can project what was kept onto the picture plane.
 */
#include "tests/runner/decision_drawing.hpp"

#include <algorithm>
#include <cmath>
#include <fstream>

#include "kernel/base/values.hpp"

namespace qel {

namespace scenarios {
namespace {

constexpr double width = 300, height = 220;
constexpr double spans_between_contacts = 4.0;  // As wide as so many, unless the scenario says how wide.

// The size repeats width and height, by which points are placed, and the class names are those
// that style_of answers, so they must change together.
constexpr char const* opening =
    R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 300 220" width="300" height="220">
<style>
path { fill: none; stroke-linecap: round; stroke-linejoin: round }
text { font: bold 14px sans-serif; fill: #223; text-anchor: middle; stroke: #fff; stroke-width: 4; paint-order: stroke }
.support { stroke: #223; stroke-width: 1 }
.spring { stroke: #a55a00; stroke-width: 3 }
.untried { stroke: #667; stroke-width: 1.2; stroke-dasharray: 4 4 }
.cross { stroke: #c22; stroke-width: 5 }
circle { fill: #fff; stroke: #223; stroke-width: 2 }
</style>
<rect width="300" height="220" fill="#fff"/>
)";

// What the library shows in that colour.
char const* style_of(rgb_color const& color) {
  constexpr std::pair<debug_color, char const*> styles[] = {
      {BLUE, "support"}, {YELLOW, "spring"}, {WHITE, "untried"}, {RED, "cross"}};
  // Colours match only if all three channels are equal; any other is drawn as a support.
  for (auto const& [index, style] : styles) {
    rgb_color const known = color_of_index(index);
    if (known.red == color.red && known.green == color.green && known.blue == color.blue) return style;
  }
  return "support";
}

struct spot {
  double x, y;
};

// In units of the picture, since the tests below run on projected points.
constexpr double visible = 0.3;

bool is_point(std::vector<spot> const& path) {
  return std::ranges::all_of(
      path, [&](spot const& at) { return std::hypot(at.x - path.front().x, at.y - path.front().y) <= visible; });
}

// The cross product over the length is the distance from the chord. With ends (0, 0) and (100, 0),
// a point at (50, 0.2) gives 20 against a limit of 30 and passes. A closed path has no chord and
// is not straight.
bool straight(std::vector<spot> const& path) {
  spot const& first = path.front();
  double const dx = path.back().x - first.x, dy = path.back().y - first.y;
  double const length = std::hypot(dx, dy);
  return length > visible && std::ranges::all_of(path, [&](spot const& at) {
           return std::abs((at.x - first.x) * dy - (at.y - first.y) * dx) <= visible * length;
         });
}

// All points must lie beyond the same side, as a line between points beyond different sides may
// still cross the picture.
bool outside(std::vector<spot> const& path) {
  auto const all = [&](auto const& beyond) { return std::ranges::all_of(path, beyond); };
  return all([](spot const& at) { return at.x < 0; }) || all([](spot const& at) { return at.x > width; }) ||
         all([](spot const& at) { return at.y < 0; }) || all([](spot const& at) { return at.y > height; });
}

}  // namespace

// The closing bracket keeps case 1 from being found in the label of case 12.
awaited_decision::awaited_decision(std::string const& number)
    : title_(number == "none" ? "this case not yet implemented" : "[case " + number + "]") {
  set_breakpoint_callback(this);
}

// Otherwise the library would be left with a pointer to a dead object.
awaited_decision::~awaited_decision() { set_breakpoint_callback(nullptr); }

bool awaited_decision::enabled(debug_break const& where) const {
  return std::string_view(where.name) == "Cross-Curve Decision";
}

// The object is its own renderer, which is why release does nothing. A title seen in an earlier
// drawing must not count for this one.
RenderingObject* awaited_decision::new_rendering_object() {
  recognised_ = false;
  lines_.clear();
  labels_.clear();
  return this;
}

void awaited_decision::draw_polyline(std::span<QELposition const> points) {
  lines_.push_back({color_, {points.begin(), points.end()}});
}

void awaited_decision::draw_label(QELposition const& point, std::string_view text) {
  // Gathered over all labels, so a later one without the title does not undo the find.
  recognised_ |= text.find(title_) != text.npos;
  std::erase_if(labels_, [&](label const& other) { return same_point(other.point, point); });
  labels_.push_back({point, std::string(text)});
}

bool awaited_decision::draw(view const& from, std::string const& path) const {
  picture_axes const axes(from.to_eye);
  QELposition const& first = labels_.front().point;
  QELposition const& second = labels_.back().point;
  // Without a span, labels 2 apart give a width of 8 and a scale of 37.5.
  double const scale = width / (from.span > 0 ? from.span : spans_between_contacts * (second - first).len());
  QELposition const centre = from.span > 0 ? from.centre : first + 0.5 * (second - first);
  auto const place = [&](QELposition const& point) {
    QELvector const offset = scale * (point - centre);
    // The y of an SVG grows downwards, hence the minus.
    return spot{width / 2 + dot(offset, axes.right), height / 2 - dot(offset, axes.up)};
  };

  std::ofstream file(path);
  file << opening;
  file.precision(4);
  for (line const& drawn : lines_) {
    std::vector<spot> spots;
    for (QELposition const& point : drawn.points) spots.push_back(place(point));
    // This also drops a line without points, so straight can rely on a first and a last one.
    if (outside(spots) || is_point(spots)) continue;
    if (straight(spots)) spots = {spots.front(), spots.back()};
    file << "<path class=\"" << style_of(drawn.color) << "\" d=\"";
    for (char move = 'M'; spot const& at : spots) {
      // Rounded to tenths, for which four digits suffice inside the picture.
      file << move << std::round(at.x * 10) / 10 << ' ' << std::round(at.y * 10) / 10;
      move = 'L';
    }
    file << "\"/>\n";
  }
  // Written after the lines, to lie on top of them.
  for (label const& written : labels_) {
    spot const at = place(written.point);
    // The highest label has its text above the dot and the others below, which keeps two close
    // texts apart.
    bool const above = std::ranges::all_of(labels_, [&](label const& other) { return place(other.point).y >= at.y; });
    file << "<circle cx=\"" << std::round(at.x) << "\" cy=\"" << std::round(at.y) << "\" r=\"4\"/>\n<text x=\""
         << std::round(at.x) << "\" y=\"" << std::round(at.y + (above ? -12 : 22)) << "\">" << written.text
         << "</text>\n";
  }
  file << "</svg>\n";
  // Flushing first brings out a failed write; a file that did not open fails here too.
  return file.flush().good();
}

}  // namespace scenarios

}  // namespace qel
