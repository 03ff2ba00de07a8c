#include "tests/runner/drawing.hpp"

#include <algorithm>
#include <fstream>
#include <iomanip>
#include <vector>

#include "kernel/base/box.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace scenarios {
namespace {

constexpr double picture_size = 600;
constexpr double margin = 20;
constexpr int chords_per_curve = 32;

// x to the right and y down the page.
QELposition on_page(QELposition const& point) {
  static QELunit_vector const to_eye(-0.62, -1.0, 0.7);
  static QELunit_vector const right(cross({0, 0, 1}, to_eye));
  return {dot(point.from_origin(), right), dot(point.from_origin(), cross(right, to_eye)), 0};
}

struct stroke {
  std::vector<QELposition> points;
  bool smooth;
};

stroke trace(EDGE const* edge) {
  stroke line{{}, edge->coedge() && edge->coedge()->partner() && !is_sharp(edge)};
  int const chords = is_linear_edge(edge) ? 1 : chords_per_curve;
  double const first = edge->start_param(), length = edge->end_param() - first;
  for (int i = 0; i <= chords; ++i) line.points.push_back(on_page(edge_param_pos(edge, first + length * i / chords)));
  return line;
}

}  // namespace

bool draw_wireframe(BODY const* body, std::string const& path) {
  std::vector<stroke> strokes;
  QELbox extent;
  for (EDGE const* edge : edges_of(body)) {
    if (!edge->geometry()) continue;
    strokes.push_back(trace(edge));
    for (QELposition const& point : strokes.back().points) extent |= point;
  }
  QELvector const size = extent.empty() ? QELvector() : extent.high() - extent.low();
  double const scale = picture_size / std::max({size.x(), size.y(), QELresabs});

  std::ofstream file(path);
  file << std::fixed << std::setprecision(1) << R"(<svg xmlns="http://www.w3.org/2000/svg" width=")"
       << scale * size.x() + 2 * margin << R"(" height=")" << scale * size.y() + 2 * margin << R"(" fill="none">)"
       << '\n'
       << R"(<rect width="100%" height="100%" fill="white"/>)" << '\n';
  for (stroke const& line : strokes) {
    file << R"(<polyline stroke=")" << (line.smooth ? "#1f6fd0" : "#222222") << R"(" points=")";
    for (QELposition const& point : line.points) {
      QELvector const offset = scale * (point - extent.low());
      file << margin + offset.x() << ',' << margin + offset.y() << ' ';
    }
    file << "\"/>\n";
  }
  file << "</svg>\n";
  file.close();
  return file.good();
}

}  // namespace scenarios

}  // namespace qel
