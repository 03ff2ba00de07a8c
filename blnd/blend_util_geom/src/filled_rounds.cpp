/*
 * Detects a blend that ends at an existing round of the same radius, and finds where its ball
 * comes to rest there. round_filled_at first takes the face opposite the blended edge at the end
 * vertex, then checks that the face is a tube as tight as the ball. It then uses the tube's spine
 * as a height scale and searches the two border edges for the point highest above the vertex. No
 * result means that the blend has no such place to end.
 */
#include "blnd/blend_util_geom/filled_rounds.hpp"

#include <cmath>

#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/filled_round_passes.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// A ball that is smaller by ever so little still finds a place to rest before that.
bool is_as_tight(FACE const* face, double ball, bool convex) {
  constexpr double the_same = 0.01;  // of the resolution
  if (!face || !face->geometry()) return false;
  double const radius = blend_surface_radius(face->geometry()->equation());
  // The sign follows the face: a forward face needs radius 3 for a convex ball of 3, but -3 for a
  // concave one.
  return std::fabs(((face->sense() == FORWARD) == convex ? radius : -radius) - ball) < the_same * QELresabs;
}

// The border of the face between the two edges that meet the blended one, if both are smooth.
COEDGE* border_across(EDGE const* blended, VERTEX const* end) {
  if (!end || edges_around(end).size() != 3) return nullptr;
  for (EDGE* edge : edges_around(end)) {
    for (COEDGE* coedge : coedges_of(edge)) {
      // With three edges at the vertex, this leaves the coedge that starts there on the face which
      // the blended edge does not touch.
      if (coedge->start() != end || edge == blended || coedge->previous()->edge() == blended) continue;
      auto const is_inner = [](COEDGE const* side) { return side->partner() && smooth(side); };
      return is_inner(coedge) && is_inner(coedge->previous()) ? coedge : nullptr;
    }
  }
  return nullptr;
}

// The place on an edge that is farthest along a curve.
template <class Height>
double highest_param(QELinterval const& range, Height const& height) {
  constexpr int parts = 24;
  constexpr double golden = 0.6180339887498949;
  int best = 0;
  for (int i = 1; i <= parts; ++i) {
    if (height(range.interpolate(double(i) / parts)) > height(range.interpolate(double(best) / parts))) best = i;
  }
  // The bracket is one sample to either side of the best, clamped to the range: best 0 searches
  // parts 0 to 1, best 24 searches 23 to 24.
  double low = range.interpolate(std::max(best - 1.0, 0.0) / parts);
  double high = range.interpolate(std::min(best + 1.0, double(parts)) / parts);
  // Golden section search: each pass keeps about 0.618 of the bracket, so it ends once the bracket
  // is tiny against the range.
  while (high - low > QELresnor * range.length()) {
    double const a = high - golden * (high - low), b = low + golden * (high - low);
    (height(a) < height(b) ? low : high) = height(a) < height(b) ? a : b;
  }
  double const inside = 0.5 * (low + high);
  // The search only closes in on an end without reaching it, so an end that is at least as high is
  // returned exactly.
  for (double const t : {range.start_pt(), range.end_pt()}) {
    if (height(t) >= height(inside)) return t;
  }
  return inside;
}

}  // namespace

std::optional<filled_round> round_filled_at(EDGE const* blended, VERTEX const* end, double ball, bool convex) {
  COEDGE* const border = blends_end_where_they_fill_a_round() ? border_across(blended, end) : nullptr;
  if (!border || !is_as_tight(border->face(), ball, convex)) return std::nullopt;
  // Checked only after the radius has matched, so a pass is noted only for a spline round that
  // would otherwise be examined further.
  if (SUR_is_spline(border->face()->geometry()->equation()) && !filled_round_passes::forbidden()) {
    filled_round_passes::note_one();
    return std::nullopt;
  }
  std::unique_ptr<curve> spine;
  blend_surface_radius(border->face()->geometry()->equation(), spine);
  if (!spine) return std::nullopt;

  QELposition const tip = end->position();
  QELunit_vector const along = spine->eval_direction(spine->param(tip));
  COEDGE* const borders[] = {border, border->previous()};
  // Both directions point away from the vertex. The previous coedge ends there, so its end
  // direction is negated.
  double const descents[] = {dot(coedge_start_dir(border), along), -dot(coedge_end_dir(border->previous()), along)};
  // The border that runs more steeply along the spine decides which way is down. Descents of 0.2
  // and -0.9 give sense 0.9, so height grows with the spine parameter and the second border starts
  // downhill.
  double const sense = std::fabs(descents[0]) > std::fabs(descents[1]) ? -descents[0] : -descents[1];

  auto const height_of = [&](QELposition const& point) { return std::copysign(1.0, sense) * spine->param(point); };
  std::optional<filled_round> found;
  double highest = height_of(tip);
  for (COEDGE* const each : borders) {
    double const t = highest_param(each->edge()->param_range(),
                                   [&](double at) { return height_of(edge_param_pos(each->edge(), at)); });
    QELposition const contact = edge_param_pos(each->edge(), t);
    double const height = height_of(contact);
    // The second border replaces the first only if it reaches strictly higher, and a contact at
    // the vertex itself never counts.
    if (same_point(contact, tip) || height <= highest) continue;
    highest = height;
    // border_across has checked that both borders have a partner, so the neighbouring face can be
    // read here.
    found = filled_round{border, spine->eval_position(spine->param(contact)), contact, each->partner()->face()};
  }
  return found;
}

}  // namespace qel
