/*
 * Builds simple bodies, faces and edges from numbers and curves, and moves, joins and repeats
 * bodies. Input is checked before anything is built or changed, and bad input goes to sys_error,
 * which the code relies on not to return. The functions whose names begin with api_ run their work
 * inside api_frame and hand the result back through a reference, which is set in the last step.
 * The grid is made from copies that combine_bodies then joins to the first body, so the rules for
 * joining hold there too.
 */
#include "kernel/topology/primitives.hpp"

#include <algorithm>
#include <cmath>

#include "kernel/base/messages/topology.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/topology/body_builder.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

namespace {

// Parametrised by x and y themselves.
bs3_surf_def bezier_roof(QELinterval const& x, QELinterval const& y, std::array<double, 16> const& heights) {
  constexpr int order = 4;
  std::vector<QELposition> points;
  for (int i = 0; i < order; ++i) {
    for (int j = 0; j < order; ++j)
      points.emplace_back(x.interpolate(i / 3.0), y.interpolate(j / 3.0), heights[order * j + i]);
  }
  // Four equal knots at either end make the patch a single Bezier piece that reaches its corner
  // points.
  auto const knots = [](QELinterval const& range) {
    std::vector<double> values(order, range.start_pt());
    values.resize(2 * order, range.end_pt());
    return values;
  };
  return {order - 1, order - 1, order, order, points, {}, knots(x), knots(y), OPEN, OPEN};
}

}  // namespace

BODY* make_slab(double x0, double y0, double x1, double y1, std::array<double, 16> const& heights) {
  QELpar_box const base(QELinterval(x0, x1), QELinterval(y0, y1));
  // NaN fails the first comparison and infinity the second. Heights above zero keep the roof clear
  // of the base, since a Bezier patch stays within the hull of its control points.
  auto const is_size = [](double size) { return size > QELresabs && size < d3_large_value; };
  if (!is_size(std::fabs(x1 - x0)) || !is_size(std::fabs(y1 - y0)) || !std::ranges::all_of(heights, is_size)) {
    sys_error(TOPO_BAD_SIZE);
  }
  bs3_surf_def const roof = bezier_roof(base.u_range(), base.v_range(), heights);
  // The corners run anticlockwise seen from above. The sides, the bottom and the roof take their
  // directions from this order.
  std::array const corners{base.low(), QELpar_pos(base.high().u, base.low().v), base.high(),
                           QELpar_pos(base.low().u, base.high().v)};
  std::vector<EDGE*> uprights;
  for (QELpar_pos const& corner : corners) {
    VERTEX* foot = body_builder::vertex({corner.u, corner.v, 0.0});
    uprights.push_back(body_builder::line(foot, body_builder::vertex(roof.position(corner))));
  }

  QELvector const up(0, 0, 1);
  body_builder builder;
  body_builder::ring bottom, top;
  for (std::size_t i = 0; i < corners.size(); ++i) {
    EDGE *left = uprights[i], *right = uprights[(i + 1) % corners.size()];
    // Sides 0 and 2 run in u at a fixed v, and sides 1 and 3 run in v at a fixed u, taken from the
    // corner where the side begins.
    spline_direction const running = i % 2 == 0 ? spline_u : spline_v;
    intcurve const eave(std::make_unique<bs3_curve_def>(roof.param_line(running, corners[i][1 - running])));
    bottom.push_back({body_builder::line(left->start(), right->start())});
    // The parameter lines run towards higher values, but sides 2 and 3 go back towards lower ones,
    // so their edges are reversed.
    top.push_back({new EDGE(left->end(), right->end(), make_curve(eave), i < 2 ? FORWARD : REVERSED)});
    // The cross product points outwards: along the first side, (1, 0, 0) with up gives (0, -1, 0).
    // Each upright serves two side faces, once upwards and once downwards.
    builder.face(plane(left->start_pos(), cross(right->start_pos() - left->start_pos(), up)),
                 {{bottom.back(), {right}, {top.back().edge, REVERSED}, {left, REVERSED}}});
  }
  builder.face(plane(uprights.front()->start_pos(), -up), {body_builder::reversed(bottom)});
  builder.face(spline(std::make_unique<bs3_surf_def>(roof)), {top});
  return builder.finish();
}

void move_body(BODY* body, QELtransf const& motion) {
  check_body(body);
  if (body->transform()) change_body_trans(body, nullptr);
  // The scaling is checked before the geometry is touched, so a refused motion is not half
  // applied.
  check_edges_scaled(body, motion.scaling());
  transform_entity(body, motion);
}

void combine_bodies(BODY* body, BODY* other) {
  check_body(body);
  check_body(other);
  // A body joined to itself would be emptied and lost at the end.
  if (body == other) sys_error(TOPO_BAD_EULER_INPUT);
  // Lumps and wires are read through the transform of their body, so both bodies need the same one
  // before anything passes over.
  if (body->transform() || other->transform()) change_body_trans(other, body->transform());
  for (LUMP* lump : lumps_of(other)) add_lump(body, lump);
  for (WIRE* wire : wires_of(other)) {
    // Wires that do not hang directly from the other body are left where they hang.
    if (wire->body() != other) continue;
    wire->set_body(body);
    wire->set_next(body->wire());
    body->set_wire(wire);
  }
  // The other body must let go of what it has passed on before it is lost.
  other->set_lump(nullptr);
  other->set_wire(nullptr);
  other->lose();
}

void repeat_in_grid(BODY* body, int nx, int ny, double dx, double dy) {
  check_body(body);
  if (nx < 1 || ny < 1 || !std::isfinite(nx * dx) || !std::isfinite(ny * dy)) sys_error(TOPO_BAD_SIZE);
  std::vector<BODY*> copies;
  for (int j = 0; j < ny; ++j) {
    // The body itself fills the first cell, so a grid of 3 by 2 needs 2 + 3 = 5 copies.
    for (int i = j == 0 ? 1 : 0; i < nx; ++i) {
      copies.push_back(copy_body_from_body(body));
      transform_entity(copies.back(), translate_transf({i * dx, j * dy, 0.0}));
    }
  }
  // Joining waits until the copies are made, or later copies would include the cells already
  // joined.
  for (BODY* copy : copies) combine_bodies(body, copy);
}

outcome api_make_planar_disk(QELposition const& centre, QELunit_vector const& normal, double radius, FACE*& face,
                             bool unbounded, OrvoOptions* options) {
  return api_frame("api_make_planar_disk", options, [&] {
    // Written this way round, the test also refuses a radius of NaN. An unbounded face ignores the
    // radius.
    if (normal.is_zero() || !(unbounded || radius > QELresabs)) sys_error(TOPO_BAD_SIZE);
    EDGE* rim = nullptr;
    if (!unbounded) {
      VERTEX* vertex = body_builder::vertex(centre + radius * any_perpendicular(normal));
      // An arc that starts and ends at the same vertex is the full circle.
      rim = body_builder::arc(vertex, vertex, centre, normal);
    }
    face = body_builder::free_face(plane(centre, normal), {{{rim}}});
  });
}

BODY* make_sheet_body(FACE* face) {
  check_face(face);
  // A face that already has a shell would end up with two owners.
  if (face->shell()) sys_error(TOPO_BAD_EULER_INPUT);
  return new BODY(new LUMP(new SHELL(face)));
}

EDGE* make_edge_from_curve(curve const& geometry) {
  QELinterval const range = geometry.param_range();
  if (geometry.undefined() || !range.finite() || range.empty()) sys_error(TOPO_UNBOUNDED_CURVE);
  QELposition const first = geometry.eval_position(range.start_pt()), last = geometry.eval_position(range.end_pt());
  VERTEX* start = body_builder::vertex(first);
  // A closed curve gets one vertex for both ends, which is how other code tells a closed edge from
  // an open one.
  VERTEX* end = same_point(first, last) ? start : body_builder::vertex(last);
  return new EDGE(start, end, make_curve(geometry), FORWARD, edge_cvty_unknown, range);
}

outcome api_make_edge_from_curve(curve const* geometry, EDGE*& edge, OrvoOptions* options) {
  return api_frame("api_make_edge_from_curve", options, [&] {
    if (!geometry) sys_error(TOPO_UNBOUNDED_CURVE);
    edge = make_edge_from_curve(*geometry);
  });
}

outcome api_mk_ed_bs3_curve(bs3_curve_def const* geometry, EDGE*& edge, OrvoOptions* options) {
  return api_frame("api_mk_ed_bs3_curve", options, [&] {
    if (!geometry) sys_error(TOPO_UNBOUNDED_CURVE);
    // The edge gets a copy of the definition, so the caller's own is left alone.
    edge = make_edge_from_curve(intcurve(std::make_unique<bs3_curve_def>(*geometry)));
  });
}

}  // namespace qel
