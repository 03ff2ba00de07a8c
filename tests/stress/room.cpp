/*
 * Finds the largest factor by which blend sizes, given in proportion to each other, can be
 * multiplied before they run out of room. The survey first turns each blend into a width, from the
 * edge to its springs, and then sets widths against edge lengths, curvatures and distances to
 * other edges. Each comparison ends in allow, which can lower the shared factor but not raise it,
 * so the tightest one decides. The widths must be known before edges are compared, since an edge
 * without one counts as unblended.
 */
#include "tests/stress/room.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>

#include "kernel/base/maths.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace stress {
namespace {

constexpr int sample_count = 9;
constexpr double degree = QEL_PI / 180;
// Widths are worked out as if faces were flat and edges straight. These two keep that true enough.
constexpr double share_of_curvature_radius = 0.5;
constexpr double widening_by_curvature = 1.5;

double sample(QELinterval const& range, int index) { return range.interpolate(index / (sample_count - 1.0)); }

bool touch(EDGE const* a, EDGE const* b) {
  return a->start() == b->start() || a->start() == b->end() || a->end() == b->start() || a->end() == b->end();
}

QELunit_vector leaving(VERTEX const* vertex, EDGE const* edge) {
  return edge->start() == vertex ? edge_start_dir(edge) : -edge_end_dir(edge);
}

double curvature_at(VERTEX const* vertex, EDGE const* edge) {
  return (edge->start() == vertex ? edge_start_curv(edge) : edge_end_curv(edge)).len();
}

// Looks for a loop that passes from one edge to the other at the vertex. A negative triple product
// means that the face fills more than 180 degrees there: coming in along x and leaving along -y,
// with the normal along z, gives -1.
bool is_reflex(VERTEX const* vertex, EDGE const* a, EDGE const* b) {
  return std::ranges::any_of(coedges_leaving(vertex), [&](COEDGE const* out) {
    COEDGE const* in = out->previous();
    bool const joins = (out->edge() == a && in->edge() == b) || (out->edge() == b && in->edge() == a);
    return joins && triple_product(coedge_end_dir(in), coedge_start_dir(out), coedge_start_norm(out)) < 0;
  });
}

struct edge_shape {
  QELinterval bend;  // between the normals of its faces
  double curvature = 0;
  double curvature_across = 0;
};

// The edge needs a coedge on each side. The partner runs the other way, so its parameter is the
// negative. The ends count for the bend but not for the curvatures.
edge_shape shape_of(EDGE const* edge) {
  COEDGE const* coedge = edge->coedge();
  edge_shape shape;
  for (int i = 0; i < sample_count; ++i) {
    double const t = sample(coedge->param_range(), i);
    shape.bend |= angle_between(coedge_param_norm(coedge, t), coedge_param_norm(coedge->partner(), -t));
    if (i == 0 || i + 1 == sample_count) continue;
    shape.curvature = std::max(shape.curvature, coedge_param_curv(coedge, t).len());
    shape.curvature_across = std::max({shape.curvature_across, std::abs(coedge_param_cross(coedge, t)),
                                       std::abs(coedge_param_cross(coedge->partner(), -t))});
  }
  return shape;
}

// The nearest of nine samples gives the start, and six projections in turn onto b and a then close
// in on the shortest distance near it.
double distance_between(EDGE const* a, EDGE const* b) {
  constexpr int refinements = 6;
  edge_foot nearest{{}, 0, std::numeric_limits<double>::max()};
  for (int i = 0; i < sample_count; ++i) {
    edge_foot const foot = closest_point_on_edge(a, edge_param_pos(b, sample(b->param_range(), i)));
    if (foot.distance < nearest.distance) nearest = foot;
  }
  for (int i = 0; i < refinements; ++i) nearest = closest_point_on_edge(i % 2 ? a : b, nearest.position);
  return nearest.distance;
}

class room_survey {
 public:
  room_survey(std::vector<edge_blend> const& blends, std::vector<corner_blend> const& corners) {
    for (edge_blend const& blend : blends) widths_[blend.edge] = measure(blend);
    for (corner_blend const& corner : corners) setbacks_[corner.vertex] = corner.setback;
  }

  double factor() const { return factor_; }

  void keep_some_of(EDGE const* edge) {
    if (edge->start() != edge->end())
      allow(taken_at(edge->start(), edge) + taken_at(edge->end(), edge), edge->length());
  }

  void keep_apart(EDGE const* edge, EDGE const* other) {
    double const needed = width(edge) + width(other);
    if (!touch(edge, other)) {
      // Boxes that stay apart at the present factor cannot lower it, which saves the costlier
      // distance.
      if (enlarge_box(get_edge_box(edge), needed * factor_) && get_edge_box(other)) {
        allow(needed, distance_between(edge, other));
      }
    } else if (!is_linear_edge(edge) || !is_linear_edge(other)) {
      // Two straight edges that meet are settled by taken_at; curved ones may come near each other
      // again away from the vertex.
      allow(needed, closest_point_on_edge(edge, edge_mid_pos(other)).distance);
      allow(needed, closest_point_on_edge(other, edge_mid_pos(edge)).distance);
    }
  }

 private:
  // A need of 4 with 10 available holds the factor to 2.5. A need of zero changes nothing, so it
  // never becomes a divisor.
  void allow(double needed, double available) {
    if (needed * factor_ > available) factor_ = available / needed;
  }

  double width(EDGE const* edge) const { return widths_.contains(edge) ? widths_.at(edge) : 0; }

  // How far the springs lie from the edge. A chamfer has the springs of some ball, too.
  double measure(edge_blend const& blend) {
    edge_shape const shape = shape_of(blend.edge);
    if (shape.bend.start_pt() < 10 * degree || shape.bend.end_pt() > 155 * degree) return factor_ = 0;
    // The least bend gives a chamfer its largest ball, and the greatest bend the largest width. At
    // a constant 90 degrees the width equals the size; a chamfer of size 1 whose bend runs from 60
    // to 90 degrees gets 1.73 for both radius and width.
    double const radius = blend.chamfer ? blend.size / std::tan(shape.bend.start_pt() / 2) : blend.size;
    double const width = radius * std::tan(shape.bend.end_pt() / 2);
    allow(std::max(radius, width) * std::max(shape.curvature, shape.curvature_across), share_of_curvature_radius);
    allow(width, blend.edge->length());
    return shape.curvature_across > QELresnor ? widening_by_curvature * width : width;
  }

  // The length of the edge that goes before its springs, or the edge itself, cross those of its neighbours.
  double taken_at(VERTEX const* vertex, EDGE const* edge) {
    double taken = 0;
    for (EDGE const* next : edges_of(vertex)) {
      // This leaves out the edge itself, too, and keeps the sine below away from zero.
      if (tangent_at(vertex, edge, next)) continue;
      double const angle = angle_between(leaving(vertex, edge), leaving(vertex, next));
      // Where the two springs meet in a flat face. With width 1 here and 2 on the next edge it is
      // 2 at 90 degrees, 2.89 at 60 and 1.73 at 120. A negative result takes nothing, as taken
      // starts at 0.
      double along = (width(next) + width(edge) * std::cos(angle)) / std::sin(angle);
      // Round a reflex corner it is the extension of the next edge that the spring meets.
      if (is_reflex(vertex, edge, next)) along = std::abs(along);
      double const curvature = curvature_at(vertex, edge) + curvature_at(vertex, next);
      taken = std::max(taken, curvature > QELresnor ? widening_by_curvature * along : along);
      // Curves that cross at a fine angle part company altogether when one of them is offset.
      double const offset = angle > 90 * degree ? std::abs(width(edge) - width(next)) : width(edge) + width(next);
      allow(offset * curvature, share_of_curvature_radius * (1 - std::abs(std::cos(angle))));
    }
    return setbacks_.contains(vertex) ? std::max(taken, setbacks_.at(vertex)) : taken;
  }

  std::map<EDGE const*, double> widths_;
  std::map<VERTEX const*, double> setbacks_;
  // The largest float, not the largest double, leaves room to multiply a need by it without
  // overflow.
  double factor_ = std::numeric_limits<float>::max();
};

}  // namespace

QELinterval bend_along(EDGE const* edge) { return shape_of(edge).bend; }

bool tangent_at(VERTEX const* vertex, EDGE const* a, EDGE const* b) {
  return biparallel(leaving(vertex, a), leaving(vertex, b), degree);
}

double fitting_factor(BODY const* body, std::vector<edge_blend> const& blends,
                      std::vector<corner_blend> const& corners) {
  room_survey survey(blends, corners);
  // A factor of 0 cannot rise again, and without blends there is nothing to scale.
  if (blends.empty() || survey.factor() == 0) return 0;
  std::vector<EDGE*> const edges = edges_of(body);
  for (EDGE const* edge : edges) survey.keep_some_of(edge);
  for (edge_blend const& blend : blends) {
    for (EDGE const* other : edges) {
      if (other != blend.edge) survey.keep_apart(blend.edge, other);
    }
  }
  return survey.factor();
}

}  // namespace stress

}  // namespace qel
