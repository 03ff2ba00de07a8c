#include "blnd/blend_stage2/src/swallowed_features.hpp"

#include <algorithm>

#include "kernel/base/messages/boolean.hpp"
#include "kernel/boolean/boolean_stages.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"

namespace qel {

namespace {

std::vector<QELposition> boundary_points(std::span<FACE* const> faces) {
  constexpr int spans = 8;
  std::vector<QELposition> points;
  for (FACE const* face : faces) {
    for (EDGE const* edge : edges_of(face)) {
      if (!edge->geometry()) continue;
      for (int i = 0; i <= spans; ++i)
        points.push_back(edge_param_pos(edge, edge->param_range().interpolate(i / double(spans))));
    }
  }
  return points;
}

// A body's attitude has no say in it, as it would in the size of a box.
double size_of(std::vector<QELposition> const& points) {
  auto const farthest_from = [&](QELposition const& from) {
    return *std::ranges::max_element(points, {}, [&](QELposition const& point) { return distance_sq(from, point); });
  };
  QELposition const end = farthest_from(points.front());
  return distance(end, farthest_from(end));
}

// Whether a point lies in the convex hull of others or near it. The search steps towards the corner that lies farthest
// that way, until the distance is known well enough.
bool near_hull(std::vector<QELposition> const& corners, QELposition const& point, double margin) {
  constexpr int most_steps = 100;
  QELposition nearest = corners.front();
  for (int i = 0; i < most_steps && distance(point, nearest) > margin; ++i) {
    QELvector const missing = point - nearest;
    auto const ahead = [&](QELposition const& corner) { return dot(corner - nearest, missing); };
    QELvector const leg = *std::ranges::max_element(corners, {}, ahead) - nearest;
    double const gain = dot(leg, missing);
    if (missing.len_sq() - gain > margin * missing.len()) return false;
    nearest += std::min(gain / leg.len_sq(), 1.0) * leg;
  }
  return true;
}

}  // namespace

// A part that hangs on by a neck reaches far beyond the sheet, and with the pieces of the cut faces is no small share
// of the body.
void reject_severed_part(BODY const* blank, swallowed_faces const& going) {
  constexpr double near_sheet = 0.4;   // of its size
  constexpr double small_part = 0.25;  // of the area that is left
  constexpr double rough_accuracy = 1e-2;
  std::vector<FACE*> const faces = going.swallowed.array<FACE>();
  std::vector<QELposition> const sheet = boundary_points(going.adopted);
  if (sheet.empty()) return;
  double const margin = near_sheet * size_of(sheet);
  if (std::ranges::all_of(boundary_points(faces),
                          [&](QELposition const& point) { return near_hull(sheet, point, margin); }))
    return;

  double excess = 0.0;
  for (FACE const* face : going.discarded.array<FACE>()) {
    if (get_owning_body(face) == blank) excess += face_area(face, rough_accuracy) / small_part;
  }
  for (FACE const* face : faces_of(faces.front()->shell())) {
    if (!going.discarded.contains(face) && (excess -= face_area(face, rough_accuracy)) < 0.0) return;
  }
  sys_error(BOOL_INCONSISTENT_RELATIONS);
}

}  // namespace qel
