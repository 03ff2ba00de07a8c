/*
 * Draws a body as a shaded PNG by sampling points, seen in parallel projection. Each face is
 * strewn with surface points so densely that no sample is missed, and a depth per sample lets the
 * point nearest to the eye win. Edges then go over the faces as small squares of ink, tested
 * against those depths but not stored in them, so all faces must be painted before the first edge.
 * On writing, the samples of each pixel are averaged, which smooths the outlines.
 */
#include "tests/runner/drawing.hpp"

#include <png.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <vector>

#include "kernel/base/values.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/face_domain.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace scenarios {
namespace {

constexpr int picture_size = 480;
constexpr int samples_a_side = 2;  // of each pixel
constexpr int canvas_size = picture_size * samples_a_side;
constexpr double margin = 0.04;  // of the picture
// Points of a face this close together, in samples, leave no sample without one.
constexpr double spacing = 0.7;
// How far an edge may lie behind the faces beside it, in samples, and still be seen.
constexpr double edge_lift = 3.0;

using colour = std::array<double, 3>;
constexpr colour paper = {1.0, 1.0, 1.0};
constexpr colour metal = {0.66, 0.73, 0.80};
constexpr colour blend_colour = {0.98, 0.66, 0.28};
constexpr colour sharp_ink = {0.12, 0.14, 0.18};
constexpr colour smooth_ink = {0.42, 0.46, 0.52};

class canvas {
 public:
  // The span must be positive, and covers 883.2 of the 960 samples, as the margin is kept on both
  // sides. Depths start so low that the first dab on a sample wins, and paper stays where nothing
  // is dabbed.
  canvas(view const& from, QELposition const& centre, double span)
      : centre_(centre),
        axes_(from.to_eye),
        scale_(canvas_size * (1 - 2 * margin) / span),
        nearest_(canvas_size * canvas_size, -1e30F),
        shades_(canvas_size * canvas_size, paper) {}

  // Samples in a length.
  double scale() const { return scale_; }

  void dab(QELposition const& point, QELunit_vector const& normal, colour const& material) {
    placed const at = place(point);
    std::size_t const index = index_of(at.x, at.y);
    if (index == off_canvas || at.depth <= nearest_[index]) return;
    nearest_[index] = static_cast<float>(at.depth);
    // One lamp over the viewer's left shoulder, and a little light from everywhere.
    QELunit_vector const lamp = normalise(axes_.to_eye - 0.45 * axes_.right + 0.55 * axes_.up);
    // The normal comes from the surface's parameters and may point into the body, so its sign is
    // dropped. The light runs from 0.42 to 1.04, hence the limit on the next line.
    double const light = 0.42 + 0.62 * std::abs(dot(normal, lamp));
    for (int i = 0; i < 3; ++i) shades_[index][i] = std::min(1.0, material[i] * light);
  }

  // A radius of 1 covers 3 by 3 samples, and one of 0.5 covers 2 by 2.
  void ink(QELposition const& point, double radius, colour const& shade) {
    placed const at = place(point);
    for (double dy = -radius; dy <= radius; ++dy) {
      for (double dx = -radius; dx <= radius; ++dx) {
        std::size_t const index = index_of(at.x + dx, at.y + dy);
        if (index != off_canvas && at.depth > nearest_[index] - edge_lift) shades_[index] = shade;
      }
    }
  }

  bool write(std::string const& path) const {
    std::vector<std::uint8_t> pixels;
    for (int y = 0; y < picture_size; ++y) {
      for (int x = 0; x < picture_size; ++x) {
        for (int i = 0; i < 3; ++i) pixels.push_back(level(x, y, i));
      }
    }
    png_image header;
    // The simplified interface of libpng wants the structure cleared before its fields are set.
    std::memset(&header, 0, sizeof header);
    header.version = PNG_IMAGE_VERSION;
    header.width = header.height = picture_size;
    header.format = PNG_FORMAT_RGB;
    return png_image_write_to_file(&header, path.c_str(), 0, pixels.data(), 0, nullptr) != 0;
  }

 private:
  struct placed {
    double x, y, depth;  // In samples; the depth grows towards the eye.
  };
  // Greater than any index into the canvas, the last of which is 921599.
  static constexpr std::size_t off_canvas = ~std::size_t{0};

  // Rows run downwards, so up is subtracted. The depth is scaled like x and y, which lets it be
  // compared with a lift given in samples.
  placed place(QELposition const& point) const {
    QELvector const offset = scale_ * (point - centre_);
    return {canvas_size / 2.0 + dot(offset, axes_.right), canvas_size / 2.0 - dot(offset, axes_.up),
            dot(offset, axes_.to_eye)};
  }

  static std::size_t index_of(double x, double y) {
    // Written as a negation so that a NaN is off the canvas too. It must precede the casts, which
    // are undefined for negative or huge values.
    if (!(x >= 0 && y >= 0 && x < canvas_size && y < canvas_size)) return off_canvas;
    return static_cast<std::size_t>(y) * canvas_size + static_cast<std::size_t>(x);
  }

  // Few levels compress well, and still look smooth.
  std::uint8_t level(int x, int y, int channel) const {
    double sum = 0;
    for (int j = 0; j < samples_a_side; ++j) {
      for (int i = 0; i < samples_a_side; ++i) {
        sum += shades_[std::size_t(y * samples_a_side + j) * canvas_size + x * samples_a_side + i][channel];
      }
    }
    // Rounds to one of 52 levels, five apart: an average of 0.66 gives 33.66, then 34, then 170,
    // and white gives 255.
    return static_cast<std::uint8_t>(std::lround(sum / (samples_a_side * samples_a_side) * 51) * 5);
  }

  QELposition centre_;
  picture_axes axes_;
  double scale_;
  std::vector<float> nearest_;
  std::vector<colour> shades_;
};

// The step of a parameter that moves the point by the spacing, however the surface stretches.
double step_along(double speed, double scale, double length) {
  // At a speed of 10 and a scale of 8 the step is 0.7 / 80 = 0.00875. The floor under the speed
  // avoids a division by zero where a parameter line shrinks to a point, and the limits by length
  // keep the number of steps finite and at least a few.
  return std::clamp(spacing / std::max(speed * scale, 1e-12), length * 1e-5, length / 8);
}

// Goes over the face in rows of constant v, and in each row along the spans of u that lie inside
// the face. The next row is as far off as the fastest point of this one allows.
void paint(FACE const* face, colour const& material, canvas& picture) {
  surface const& shape = face->geometry()->equation();
  auto const domain = domain_of(face);
  QELinterval const range = domain->extent().v_range();
  // Rows cannot be laid over a range that is unbounded or empty, so such a face is left out.
  if (!range.bounded_below() || !range.bounded_above() || !(range.length() > 0)) return;

  double v = range.start_pt();
  while (v <= range.end_pt()) {
    double fastest = 0;
    for (QELinterval const& span : domain->inside_spans(0, v)) {
      double u = span.start_pt();
      while (true) {
        QELvector along[2];
        QELposition const point = shape.evaluate({u, v}, 1, along);
        QELvector const normal = cross(along[0], along[1]);
        // At a pole, or where the two derivatives are parallel, there is no normal to shade by,
        // and the point is skipped.
        if (normal.len() > 0) picture.dab(point, normalise(normal), material);
        fastest = std::max(fastest, along[1].len());
        // The test follows the dab, and the step is cut off at the end of the span, so the end
        // itself is painted too.
        if (u >= span.end_pt()) break;
        u = std::min(u + step_along(along[0].len(), picture.scale(), span.length()), span.end_pt());
      }
    }
    // Nothing there tells how fast the surface runs, so look often.
    v += fastest > 0 ? step_along(fastest, picture.scale(), range.length()) : range.length() / 2000;
  }
}

void outline(EDGE const* edge, canvas& picture) {
  // An edge without a second face beside it counts as sharp, and is not asked for an angle.
  bool const sharp = !edge->coedge() || !edge->coedge()->partner() || is_sharp(edge);
  double const first = edge->start_param(), length = edge->end_param() - first;
  double const chords = std::clamp(edge->length() * picture.scale() / spacing, 2.0, 5000.0);
  for (int i = 0; i <= chords; ++i) {
    picture.ink(edge_param_pos(edge, first + length * i / chords), sharp ? 1.0 : 0.5, sharp ? sharp_ink : smooth_ink);
  }
}

QELbox extent_of(BODY const* body) {
  QELbox extent;
  for (FACE const* face : faces_of(body)) extent |= get_face_box(face);
  return extent;
}

}  // namespace

// Each direction is made from the ones before it, so the members must stay declared in this order.
// Close to the z axis, y takes the place of z, as the cross product would vanish: an eye along +z
// gets right = +x and up = +y.
picture_axes::picture_axes(QELvector const& towards_eye)
    : to_eye(normalise(towards_eye)),
      right(normalise(cross(std::abs(to_eye.z()) > 0.999 ? QELvector(0, 1, 0) : QELvector(0, 0, 1), to_eye))),
      up(cross(to_eye, right)) {}

bool draw_shaded(BODY const* body, std::unordered_set<FACE const*> const& blend_faces, view const& from,
                 std::string const& path) {
  QELbox const extent = extent_of(body);
  // A body without faces has no extent, and gets the origin and a span of 1. The diagonal as span
  // makes a body fit from whatever side it is seen.
  QELposition const middle = extent.empty() ? QELposition() : extent.low() + 0.5 * (extent.high() - extent.low());
  double const diagonal = extent.empty() ? 1.0 : (extent.high() - extent.low()).len();
  canvas picture(from, from.span > 0 ? from.centre : middle, from.span > 0 ? from.span : diagonal);

  for (FACE const* face : faces_of(body)) {
    if (face->geometry()) paint(face, blend_faces.contains(face) ? blend_colour : metal, picture);
  }
  for (EDGE const* edge : edges_of(body)) {
    if (edge->geometry()) outline(edge, picture);
  }
  return picture.write(path);
}

}  // namespace scenarios

}  // namespace qel
