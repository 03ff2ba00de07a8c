/*
 * Draws on a face the line that runs beside an edge, or beside its smooth chain, at a given
 * distance across a given direction. The path is taken into space, sampled as a spline, flattened
 * and offset, then swept along the direction into a sheet that passes through the body. That sheet
 * is intersected with the one face beside the edge, and the result is imprinted on the blank. The
 * sheet is deleted afterwards, whether or not it met the face, and the changed blank is then
 * checked.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

#include "blnd/blend_api/curve_helpers.hpp"
#include "blnd/blend_api/graph_queries.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/geomhusk.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"
#include "kernel/topology/sweep.hpp"
#include "tvx/tvx_husk_api/edge_tools.hpp"
#include "tvx/tvx_husk_api/src/holdline_path.hpp"
#include "tvx/tvx_husk_msc/extended_journal.hpp"

namespace qel {

namespace {

COEDGE const* coedge_beside(EDGE const* edge, blend_side side) {
  // Left is the side of the coedge that runs with the edge. If the first coedge is the reversed
  // one, left is its partner and right is that coedge itself.
  COEDGE const* coedge = edge->coedge();
  if (coedge && (coedge->sense() == REVERSED) == (side == left_side)) coedge = coedge->partner();
  return coedge && coedge->face() ? coedge : nullptr;
}

// Whether lines along the direction hit the coedge's face squarely enough to draw on it. At a glancing angle they do
// not.
bool crosses_face(QELvector const& along, COEDGE const* coedge, QELtransf const& placement) {
  constexpr double least_steepness = 0.1;
  return std::ranges::all_of(std::array{coedge_start_norm(coedge, placement), coedge_end_norm(coedge, placement)},
                             [&](QELvector const& normal) { return std::fabs(dot(normal, along)) >= least_steepness; });
}

std::unique_ptr<curve> path_through(EDGE* edge, bool smooth) {
  ENTITY_LIST chain;
  if (smooth) check_outcome(api_smooth_edge_seq(edge, chain));
  if (chain.empty()) chain.add(edge);
  holdline_path path;
  check_outcome(api_smooth_edges_to_curve(chain, path.along, path.first, path.last));
  if (!path.along) return nullptr;
  std::unique_ptr<curve> shape = path.in_space(edge);
  // The shape is a copy of its own, so the curve entity made for the chain can be given up here.
  path.along->remove();
  return shape;
}

void trace(char const* title, bs3_curve_def const* shape) {
  if (!blending_module_header.at_least(30)) return;
  bs3_curve_debug(shape, title, debug_file_ptr);
  orvo_fprintf(debug_file_ptr, "\n________________\n");
}

// An open path goes on beyond its ends, so that the edge drawn beside it reaches the edges that bound the face.
bs3_curve_ptr sampled(curve& path, double extension) {
  QELinterval range = path.param_range();
  // Dividing by the speed turns a length into a step of the parameter: 2 units at a speed of 4 are
  // a step of 0.5. The samples then spread over the range that extend_curve returns, not the one
  // asked for.
  if (!path.closed()) {
    range = extend_curve(path, {range.start_pt() - extension / path.eval_deriv_len(range.start_pt()),
                                range.end_pt() + extension / path.eval_deriv_len(range.end_pt())});
  }
  std::array<QELposition, 100> points;
  for (std::size_t i = 0; i < points.size(); ++i) {
    points[i] = path.eval_position(range.interpolate(static_cast<double>(i) / (points.size() - 1)));
  }
  if (!path.closed()) return bs3_curve_interp(points, {}, {});
  // Evaluation at the two ends of the range may differ by rounding. The same point and the same
  // direction at both let the periodic spline close smoothly.
  points.back() = points.front();
  QELunit_vector const along = path.eval_direction(range.start_pt());
  return bs3_curve_interp(points, along, along, true);
}

double extent_along(QELvector const& direction, QELbox const& box) {
  // Adds up the sides of the box, each weighed by the direction: (0.6, 0.8, 0) on a box of 10 by 5
  // by 3 gives 6 + 4 = 10. No two points of the box lie further apart along a unit direction.
  double extent = 0.0;
  for (int axis = 0; axis < 3; ++axis) extent += std::fabs(direction[axis]) * box.range(axis).length();
  return extent;
}

// What the path sweeps as it moves along the direction, from beyond the body to beyond it, once it has been laid flat
// across the direction and moved aside there. Null if it would turn back on itself.
BODY* curtain_beside(curve& path, double extension, double dist, blend_side side, QELunit_vector const& up,
                     double height) {
  // The height is at least the extent of the body along the direction. One height up from the
  // middle of the path is therefore level with its top or beyond, and the sweep of twice the
  // height reaches as far below.
  QELposition const above = path.eval_position(path.param_range().mid_pt()) + height * up;
  bs3_curve_ptr const shape = sampled(path, extension);
  trace("curve 1>>", shape.get());
  bs3_curve_ptr const flat = bs3_curve_project(shape.get(), up, above, up);
  trace("curve 2>>", flat.get());
  bs3_curve_ptr const aside =
      bs3_curve_offset_by_dist(flat.get(), dist, side == left_side ? bs3_curve_left : bs3_curve_right, up);
  trace("curve 3>>", aside.get());
  if (!aside) return nullptr;

  if (!sweep_chain_vec_func) sys_error(GEOMHUSK_NO_SWEEP);
  EDGE* swept = nullptr;
  check_outcome(api_mk_ed_bs3_curve(aside.get(), swept));
  BODY* const curtain = sweep_chain_vec_func(swept, -2.0 * height * up);
  delete_entity(swept);
  return curtain;
}

bool imprint_on_face(BODY* curtain, BODY* blank, FACE* face) {
  FACE* const knife = faces_of(curtain).front();
  selective_boolean_scope const drawing;
  check_outcome(api_boolean_start(curtain, blank));
  check_outcome(api_selectively_intersect({&knife, 1}, {&face, 1}));
  // Read before the imprint is completed, while the intersection graph belongs to this boolean. No
  // wire means that the sheet missed the face.
  bool const met = int_graph->wire();
  check_outcome(api_imprint_complete(curtain, blank));
  return met;
}

bool tvk_project(BODY* blank, EDGE* in_edge, bool smooth, double dist, bool left, QELvector const& dir) {
  // The side is one in space, where a mirrored body has the edge's other face.
  QELtransf const placement = get_owner_transf(blank);
  // If left is asked for on a mirrored body, the flags are equal and the right-hand coedge is
  // chosen. The offset of the curtain works on the path in space, so it takes the flag as it is.
  COEDGE const* const coedge = coedge_beside(in_edge, side_from_flag(left != placement.reflect()));
  if (!coedge || get_owning_body(in_edge) != blank || !std::isfinite(dist)) return false;
  if (!crosses_face(dir, coedge, placement)) return false;
  std::unique_ptr<curve> const path = path_through(in_edge, smooth);
  if (!path) return false;

  QELunit_vector const up = normalise(dir);
  // A quarter of the edge's length, scaled because the path is in space: a length of 8 under a
  // scale of 2 gives 4.
  double const extension = 0.25 * placement.scaling() * in_edge->length();
  BODY* const curtain = curtain_beside(*path, extension, dist, side_from_flag(left), up,
                                       extent_along(up, get_body_box(blank, placement)));
  if (!curtain) return false;
  bool const drawn = imprint_on_face(curtain, blank, coedge->face());
  delete_entity(curtain);
  reject_faulty_changes(blank);
  return drawn;
}

}  // namespace

outcome api_tvk_edge_project(BODY* blank, EDGE* in_edge, bool smooth, double dist, bool left, QELvector const& dir,
                             OrvoOptions* options) {
  return api_frame(
      "api_tvk_edge_project", options,
      [&] {
        check_body(blank);
        check_edge(in_edge);
      },
      [&] { J_api_tvk_edge_project(blank, in_edge, smooth, dist, left, dir, options); },
      [&] { return outcome(tvk_project(blank, in_edge, smooth, dist, left, dir) ? 0 : API_FAILED); });
}

}  // namespace qel
