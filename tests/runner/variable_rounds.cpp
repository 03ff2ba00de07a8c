/*
 * Prepares rounds whose radius changes along an edge or chain, and measures what bodies come of
 * them. A statement's numbers become the arguments of one blending call, for which a chain first
 * needs a curve. That curve is made here, lent to the call and deleted once the marks are set. The
 * preview and the distance stand apart from this and change no marks themselves.
 */
#include "tests/runner/variable_rounds.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blending.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"

namespace qel {

namespace scenarios {
namespace {

// Along which the radius is given: one edge, or the curve of a chain with its two ends.
struct radius_path {
  CURVE* curve = nullptr;
  EDGE* first = nullptr;
  EDGE* last = nullptr;
  QELposition start;
  QELposition end;
};

// A single edge leaves curve, first and last null. For a chain they are filled in, and the caller
// has to delete the curve.
radius_path path_along(ENTITY_LIST const& edges, OrvoOptions* options) {
  radius_path path;
  if (edges.count() == 1) {
    auto const* const edge = static_cast<EDGE const*>(edges.first());
    path.start = edge->start_pos();
    path.end = edge->end_pos();
    return path;
  }
  check_outcome(api_smooth_edges_to_curve(edges, path.curve, path.first, path.last, options));
  QELinterval const range = path.curve->equation().param_range();
  path.start = path.curve->equation().eval_position(range.start_pt());
  path.end = path.curve->equation().eval_position(range.end_pt());
  return path;
}

}  // namespace

// The numbers are two radii, then setback, difference and angle if stopped, and last a position.
// So there must be at least five, or eight if stopped.
outcome set_variable_round(statement const& step, ENTITY_LIST const& edges, OrvoOptions* options) {
  std::vector<double> const& n = step.numbers;
  bool const stopped = step.action == verb::set_stopped_var_round;
  double const setback = stopped ? n[2] : 0.0;
  double const difference = stopped ? n[3] : 0.0;
  double const angle = stopped ? n[4] : 0.0;
  QELposition const from = position_at(n, n.size() - 3);

  radius_path const path = path_along(edges, options);
  double radii[] = {n[0], n[1]};
  // The call takes the radii in the order of the path. If 2 and 5 are given from its far end, they
  // go in as 5 and 2.
  if ((path.end - from).len() < (path.start - from).len()) std::swap(radii[0], radii[1]);
  outcome const result = api_set_var_blends(edges, radii[0], radii[1], setback, setback, path.curve, path.first,
                                            path.last, difference, difference, true, true, angle, angle, options);
  // The marks hold the curve from now on.
  if (path.curve) check_outcome(api_del_entity(path.curve));
  return result;
}

owned_body preview_of(BODY* body, ENTITY_LIST const& marked, OrvoOptions* options) {
  BODY* preview = nullptr;
  ENTITY_LIST failed;
  check_outcome(api_preview_blends(body, preview, marked, failed, options));
  // Owned before the raise below, so that an incomplete preview is not left behind.
  owned_body made(preview);
  if (failed.count() > 0) sys_error(API_FAILED);
  return made;
}

double distance_from_faces(BODY const* body, QELposition const& point) {
  double nearest = HUGE_VAL;
  for (FACE const* face : faces_of(body)) {
    nearest = std::min(nearest, (find_cls_ptto_face(point, face) - point).len());
  }
  return nearest;
}

}  // namespace scenarios

}  // namespace qel
