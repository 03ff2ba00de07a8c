/*
 * Builds a solid from a spline wall and two plane caps. The outline is doubled into a net of
 * control points, the wall's own parameter lines become the rims, and the faces share those edges.
 * Both rims start and end at one vertex above or at outline[0], so the wall's curves must begin
 * and end there.
 */
#include "tests/support/spline_prism.hpp"

#include <array>

#include "kernel/boolean/face_splitting.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/topology/body_builder.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

owned_body seamed_prism(int degree, std::vector<QELposition> const& outline, std::vector<double> const& weights,
                        std::vector<double> const& knots) {
  QELvector const up(0, 0, 10);
  std::vector<QELposition> net;
  std::vector<double> net_weights;
  for (std::size_t i = 0; i < outline.size(); ++i) {
    // The bottom and top points alternate, so v runs fastest: four outline points give a net of
    // eight, and each weight is entered twice to match.
    net.insert(net.end(), {outline[i], outline[i] + up});
    net_weights.insert(net_weights.end(), 2, weights[i]);
  }
  bs3_surface_ptr wall = bs3_surface_from_ctrlpts(degree, CLOSED, static_cast<int>(outline.size()), 1, OPEN, 2, net,
                                                  net_weights, knots, std::array{0.0, 0.0, 1.0, 1.0});
  auto const rim = [&](double v) {
    VERTEX* vertex = body_builder::vertex(outline[0] + v * up);
    return body_builder::edge(vertex, vertex, intcurve(std::make_unique<bs3_curve_def>(wall->param_line(spline_u, v))));
  };
  // The rims are taken from the wall, so they must be made before it is moved into its face.
  EDGE *bottom = rim(0), *top = rim(1), *seam = body_builder::line(bottom->start(), top->start());

  body_builder builder;
  builder.face(spline(std::move(wall)), {{{bottom}, {seam}, {top, REVERSED}, {seam, REVERSED}}});
  builder.face(plane(outline[0], -up), {{{bottom, REVERSED}}});
  builder.face(plane(outline[0] + up, up), {{{top}}});
  return owned_body(builder.finish());
}

}  // namespace qel
