// The convex hull of a few points, by trying the plane of every three.
#include <algorithm>
#include <map>
#include <set>

#include "kernel/base/messages/topology.hpp"
#include "kernel/topology/body_builder.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

struct facet {
  plane support;
  std::vector<int> corners;
};

// The plane of three points, facing away from all the others; none if there are some on both sides.
std::optional<plane> supporting_plane(std::span<QELposition const> points, int a, int b, int c) {
  QELvector const normal = cross(points[b] - points[a], points[c] - points[a]);
  if (normal.len() <= QELresabs * (distance(points[a], points[b]) + distance(points[a], points[c])))
    return std::nullopt;
  plane const candidate(points[a], normal);
  QELinterval heights;
  for (QELposition const& point : points) heights |= candidate.signed_distance(point);
  bool const none_above = heights.end_pt()<QELresabs, none_below = heights.start_pt()> - QELresabs;
  if (none_above == none_below) return std::nullopt;
  return none_above ? candidate : plane(points[a], -normal);
}

// The corners of points in a plane, anticlockwise, by wrapping a string round them.
std::vector<int> corners_among(std::span<QELposition const> points, std::vector<int> const& members,
                               QELunit_vector const& normal) {
  int const first =
      std::ranges::max(members, {}, [&](int i) { return distance_sq(points[i], points[members.front()]); });
  std::vector<int> corners;
  for (int at = first; corners.empty() || at != first;) {
    if (corners.size() == members.size()) sys_error(TOPO_FLAT_HULL);
    corners.push_back(at);
    int next = at;
    for (int const candidate : members) {
      QELvector const side = points[next] - points[at], other = points[candidate] - points[at];
      double const left = triple_product(side, other, normal), slack = QELresabs * std::max(side.len(), other.len());
      if (left < -slack || (left <= slack && other.len_sq() > side.len_sq())) next = candidate;
    }
    at = next;
  }
  return corners;
}

std::vector<facet> facets_of(std::span<QELposition const> points) {
  std::vector<facet> facets;
  std::set<std::vector<int>> seen;
  int const count = static_cast<int>(points.size());
  for (int a = 0; a < count; ++a) {
    for (int b = a + 1; b < count; ++b) {
      for (int c = b + 1; c < count; ++c) {
        std::optional<plane> const support = supporting_plane(points, a, b, c);
        if (!support) continue;
        std::vector<int> members;
        for (int i = 0; i < count; ++i) {
          if (support->signed_distance(points[i]) > -QELresabs) members.push_back(i);
        }
        if (seen.insert(members).second) facets.push_back({*support, corners_among(points, members, support->normal)});
      }
    }
  }
  return facets;
}

// Whether each side of a facet is that of one other too. It is not where points lie so far out that nothing can be told
// of the planes through them.
bool close_up(std::vector<facet> const& facets) {
  std::map<std::pair<int, int>, int> uses;
  for (facet const& each : facets) {
    for (std::size_t i = 0; i < each.corners.size(); ++i)
      ++uses[std::minmax(each.corners[i], each.corners[(i + 1) % each.corners.size()])];
  }
  return std::ranges::all_of(uses, [](auto const& use) { return use.second == 2; });
}

}  // namespace

BODY* make_hull(std::span<QELposition const> given) {
  std::vector<QELposition> points;
  for (QELposition const& point : given) {
    if (std::ranges::find(points, point) == points.end()) points.push_back(point);
  }
  std::vector<facet> const facets = facets_of(points);
  if (facets.empty()) sys_error(TOPO_FLAT_HULL);
  if (!close_up(facets)) sys_error(TOPO_BAD_SIZE);

  std::vector<VERTEX*> vertices(points.size());
  auto const vertex = [&](int i) { return vertices[i] ? vertices[i] : vertices[i] = body_builder::vertex(points[i]); };
  std::map<std::pair<int, int>, EDGE*> edges;
  body_builder builder;
  for (facet const& each : facets) {
    body_builder::ring sides;
    for (std::size_t i = 0; i < each.corners.size(); ++i) {
      int const from = each.corners[i], to = each.corners[(i + 1) % each.corners.size()];
      VERTEX *start = vertex(from), *end = vertex(to);
      EDGE*& edge = edges[std::minmax(from, to)];
      if (!edge) edge = body_builder::line(start, end);
      sides.push_back({edge, edge->start() != start});
    }
    builder.face(each.support, {sides});
  }
  return builder.finish_solid();
}

}  // namespace qel
