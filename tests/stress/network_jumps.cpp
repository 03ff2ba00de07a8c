#include "tests/stress/network_jumps.hpp"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>
#include <optional>
#include <vector>

#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/stress/sections.hpp"

namespace qel {

namespace stress {
namespace {

// In which they may be made one after the other. Of many networks, only as they are listed, and the other way round.
std::vector<std::vector<blend_network>> orders_of(std::vector<blend_network> networks) {
  constexpr std::size_t few = 4;
  std::vector<std::vector<blend_network>> orders;
  if (networks.size() > few) {
    orders.push_back(networks);
    std::ranges::reverse(networks);
    orders.push_back(networks);
    return orders;
  }
  std::ranges::sort(networks);
  do {
    orders.push_back(networks);
  } while (std::ranges::next_permutation(networks).found);
  return orders;
}

bool share_a_face(edge_array const& edges, blend_network const& first, blend_network const& second) {
  ENTITY_LIST beside;
  for (int place : first) {
    for (COEDGE const* side : coedges_of(edges[place])) beside.add(side->face());
  }
  return std::ranges::any_of(second, [&](int place) {
    return std::ranges::any_of(coedges_of(edges[place]),
                               [&](COEDGE const* side) { return beside.contains(side->face()); });
  });
}

// Whether the blend of an edge comes to reach the next edge between these sizes.
bool comes_to_reach(EDGE const* edge, EDGE const* next, bool chamfer, double smaller, double larger) {
  constexpr double margin = 1e-3;
  return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* side) {
    if (!next->coedge(side->face())) return false;
    double const nearest = nearest_share(edge, next);
    auto const foot_at = [&](double size) -> std::optional<QELposition> {
      std::optional<blend_section> const section = section_at({edge, chamfer, {size, size}}, nearest);
      if (!section) return std::nullopt;
      return section->feet[side_of(side)];
    };
    // A round takes nothing that can be seen of an edge that it has only just passed.
    double const unseen = std::sqrt(2 * QELresabs * larger);
    std::optional<QELposition> const before = foot_at(smaller * (1 - margin) - unseen);
    std::optional<QELposition> const after = foot_at(larger * (1 + margin));
    return before && after && is_on(side->face(), *before) && !is_on(side->face(), *after) &&
           closest_point_on_edge(next, *after).distance < distance(*before, *after);
  });
}

// Whether there is no jump without these blends.
bool is_steady_without(blend_network const& network, sized_request const& request, sized_trial const& smaller,
                       sized_trial const& larger) {
  edge_array const& edges = request.wanted().edges;
  unsized_request rest = request.wanted();
  std::erase_if(rest.edges, [&](EDGE* edge) {
    return std::ranges::any_of(network, [&](int place) { return edges[place] == edge; });
  });
  sized_request const others(request.body(), rest);
  sized_trial const before = others.made_at(smaller.size), after = others.made_at(larger.size);
  return before.made && after.made && std::abs(after.change - before.change) <= largest_step * smaller.amount;
}

// The foot of an arm, with an edge of that, above the rim of a hub. In plan, the arm's side passes the axis at a
// distance.
struct arm_corner {
  double hub_radius, to_side, wall_height;
};

std::optional<arm_corner> corner_at(EDGE const* rim, EDGE const* foot, EDGE const* beside) {
  ellipse const* const circle = rim->closed() ? circle_of(rim) : nullptr;
  if (!circle || !is_STRAIGHT(beside->geometry()) || bl_edge_mid_cvx(foot) || !bl_edge_mid_cvx(beside))
    return std::nullopt;
  QELunit_vector const axis = circle->normal;
  auto const is_across = [&](FACE const* face) {
    return is_PLANE(face->geometry()) && biparallel(as<plane>(face->geometry()->equation()).normal, axis);
  };
  for (COEDGE const* below : coedges_of(foot)) {
    FACE const *const arm = below->face(), *const wall = below->partner()->face();
    COEDGE const* const along = beside->coedge(arm);
    if (!is_across(arm) || !is_cylinder(&wall->geometry()->equation()) || !rim->coedge(wall) || !along) continue;
    FACE const *const side = along->partner()->face(), *const top = rim->coedge(wall)->partner()->face();
    if (!is_across(top) || !is_PLANE(side->geometry())) continue;
    QELunit_vector const outwards = sg_get_face_normal(side, edge_mid_pos(beside));
    if (std::abs(dot(outwards, axis)) > QELresnor) continue;
    return arm_corner{circle->major_axis_length(), dot(edge_mid_pos(beside) - circle->centre, outwards),
                      std::abs(dot(edge_mid_pos(beside) - circle->centre, axis))};
  }
  return std::nullopt;
}

// Where the fillet of the foot is higher than the wall, and the ball that rounds the rim after it rolls on over it. At
// the corner, the fillet turns about the round of the arm's edge, most tightly where its own ball leaves the wall for
// the rim. Here that ball's path is a curve, and the rim's ball beside it touches it. 1 where the path is straight, and
// 0 where it bends about the rim's ball, which would have to turn back from there on.
double room_round(arm_corner const& at, double radius) {
  double const cosine = (at.wall_height + radius) / (2 * radius);
  if (cosine >= 1) return 1;
  double const sine = std::sqrt(1 - cosine * cosine), far = at.hub_radius + radius;
  double const y = at.to_side - radius + 2 * radius * sine;
  if (std::abs(y) >= far) return 1;
  double const x = std::sqrt(far * far - y * y);
  double const dy = 2 * radius * cosine, dz = 2 * radius * sine, dx = -y * dy / x;
  QELvector const along(dx, dy, dz);
  QELvector const bend((-far * dz * dz / radius - dx * dx - dy * dy + y * dz) / x, -dz, dy);

  // From there to the rim's ball, which is as far inside the body as it is large, and touches the other one.
  double const in_plan = dx * dx + dy * dy, share = -radius * dz / in_plan;
  double const left = 3 * radius * radius - share * share * in_plan;
  if (left < 0) return 1;
  double const aside = std::sqrt(left / in_plan);
  QELvector const to_ball(share * dx - aside * dy, share * dy + aside * dx, radius);
  return 1 - dot(to_ball, bend) / along.len_sq();
}

}  // namespace

bool uses_up_a_face(sized_request const& request, sized_trial const& smaller, sized_trial const& larger) {
  std::vector<blend_network> const networks = networks_of(request.wanted().edges);
  if (networks.size() < 2) return false;
  double const least = largest_step * smaller.amount;
  // Infinite where one is refused.
  auto const jump = [&](std::vector<blend_network> const& in_turn) {
    std::optional<double> const before = request.change_in_turn(in_turn, smaller.size),
                                after = request.change_in_turn(in_turn, larger.size);
    return before && after ? *after - *before : std::numeric_limits<double>::infinity();
  };
  auto const is_made_of = [&](std::vector<blend_network> const& in_turn) {
    std::optional<double> const change = request.change_in_turn(in_turn, smaller.size);
    return change && std::abs(*change - smaller.change) < least;
  };
  std::vector<blend_network> steady;
  std::ranges::copy_if(networks, std::back_inserter(steady),
                       [&](auto const& each) { return std::abs(jump({each})) <= least; });
  if (steady.size() == networks.size() && std::ranges::any_of(orders_of(networks), [&](auto const& in_turn) {
        return is_made_of(in_turn) && std::abs(jump(in_turn)) > least;
      }))
    return true;
  return std::ranges::any_of(steady, [&](auto const& first) {
    return std::ranges::any_of(steady, [&](auto const& second) {
      if (first == second || !share_a_face(request.wanted().edges, first, second)) return false;
      blend_network both = first;
      both.insert(both.end(), second.begin(), second.end());
      double const step = jump({both});
      return std::isfinite(step) && std::abs(step) > least;
    });
  });
}

bool reaches_the_next_edge(sized_request const& request, sized_trial const& smaller, sized_trial const& larger) {
  edge_array const& edges = request.wanted().edges;
  std::vector<blend_network> const networks = networks_of(edges);
  auto const reaches = [&](blend_network const& first, blend_network const& second) {
    return std::ranges::any_of(first, [&](int edge) {
      return std::ranges::any_of(second, [&](int next) {
        return comes_to_reach(edges[edge], edges[next], request.wanted().chamfer, smaller.size, larger.size);
      });
    });
  };
  return std::ranges::any_of(networks, [&](blend_network const& first) {
    return std::ranges::any_of(networks, [&](blend_network const& second) {
      return first != second && reaches(first, second) && is_steady_without(first, request, smaller, larger) &&
             is_steady_without(second, request, smaller, larger);
    });
  });
}

bool is_held_up_at_a_corner(sized_request const& request, sized_trial const& smaller, sized_trial const& larger) {
  unsized_request const& wanted = request.wanted();
  auto const is_wanted = [&](EDGE const* edge) { return std::ranges::count(wanted.edges, edge) > 0; };
  auto const is_in_the_way_of = [&](EDGE const* rim, EDGE const* foot) {
    return std::ranges::any_of(vertices_of(foot), [&](VERTEX* end) {
      auto const meeting = edges_around(end);
      return std::ranges::all_of(meeting, is_wanted) && std::ranges::any_of(meeting, [&](EDGE const* beside) {
               std::optional<arm_corner> const corner = corner_at(rim, foot, beside);
               return corner && room_round(*corner, smaller.size) > 0 && room_round(*corner, larger.size) <= 0;
             });
    });
  };
  return !wanted.chamfer && std::ranges::any_of(wanted.edges, [&](EDGE const* rim) {
    return rim->closed() &&
           std::ranges::any_of(wanted.edges, [&](EDGE const* foot) { return is_in_the_way_of(rim, foot); });
  });
}

}  // namespace stress

}  // namespace qel
