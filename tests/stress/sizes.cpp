#include "tests/stress/sizes.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <fstream>
#include <iterator>
#include <limits>
#include <map>
#include <optional>
#include <sstream>
#include <utility>
#include <vector>

#include "blnd/blend_api/edge_operations.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/runner/extended_blends.hpp"
#include "tests/stress/cases.hpp"
#include "tests/stress/causes.hpp"
#include "tests/stress/chains.hpp"
#include "tests/stress/parts.hpp"
#include "tests/stress/room.hpp"
#include "tests/stress/sections.hpp"
#include "tests/stress/size_curve.hpp"

namespace qel {

using namespace scenarios;

namespace stress {
namespace {

constexpr int size_count = 24;
constexpr double smallest_share = 0.15, largest_share = 5;  // Of the room.
constexpr double least_room = 0.1;
constexpr double accuracy = 1e-8;         // Of volumes.
constexpr double largest_step = 0.01;     // Of what the blend takes away or adds.
constexpr double largest_feature = 0.25;  // Of the body that a blend may take away with its strip.
constexpr double large_part = 0.25;       // Of the body. A blend that takes away more may be refused.

std::vector<family> const& kinds() {
  static std::vector<family> const all = [] {
    std::vector<family> joined(everyday_parts().begin(), everyday_parts().end());
    for (family const& each : families()) {
      constexpr std::string_view fitting[] = {"extrusion", "shaft", "plate", "bracket"};
      if (std::ranges::count(fitting, each.name) > 0) joined.push_back(each);
    }
    return joined;
  }();
  return all;
}

// ---- One request

struct unsized_request {
  edge_array edges;
  bool chamfer = false;
  double room = 0;
};

std::string sized(unsized_request const& wanted, std::string const& size) {
  script out;
  out.statement(wanted.chamfer ? "chamfer" : "round").word(size.c_str());
  if (wanted.chamfer) out.word(size.c_str());
  for (EDGE const* edge : wanted.edges) out.point("at", edge_mid_pos(edge));
  return out.text();
}

std::string as_text(double value) {
  char text[32];
  std::snprintf(text, sizeof text, "%.15g", value);
  return text;
}

// Nothing where no size can be expected to be made.
std::optional<unsized_request> choose_edges(BODY const* body, dice& roll) {
  if (sharp_edges_of(body).empty()) return std::nullopt;
  unsized_request wanted{with_tangent_chains(pick_edges(body, roll).edges), roll.chance(0.35)};
  if (wanted.edges.empty() || crowd_a_sharp_edge(wanted.edges) || reach_an_apex(wanted.edges)) return std::nullopt;
  std::vector<edge_blend> blends;
  for (EDGE const* edge : wanted.edges) blends.push_back({edge, wanted.chamfer});
  wanted.room = fitting_factor(body, blends);
  if (wanted.room < least_room) return std::nullopt;
  return wanted;
}

struct drawn_part {
  owned_body body;
  std::string shape;
};

std::optional<drawn_part> made_from(std::string const& shape) {
  drawn_part made{nullptr, shape};
  if (!trap_errors([&] { made.body = body_from(shape); }).ok()) return std::nullopt;
  if (!check_body_validity(made.body.get()).ok()) return std::nullopt;
  return made;
}

// With up to three operations behind it.
std::optional<drawn_part> draw(family const& kind, dice& roll) {
  script shape;
  kind.write(shape, roll);
  std::optional<drawn_part> part = made_from(shape.text());
  for (int earlier = part ? roll.whole(0, 3) : 0; earlier > 0; --earlier) {
    std::optional<unsized_request> const wanted = choose_edges(part->body.get(), roll);
    if (!wanted) continue;
    double const size = std::max(std::round(10 * wanted->room * roll.between(0.1, 0.9)) / 10, least_room);
    if (std::optional<drawn_part> blended = made_from(part->shape + sized(*wanted, as_text(size))))
      part = std::move(blended);
  }
  return part;
}

// ---- Its results

// What the blend of an edge takes away or adds, with nothing in its way: the area of its section times the length.
double nominal_change(unsized_request const& wanted, EDGE const* edge, double size) {
  double const bend = bend_along(edge).mid_pt();
  double const section = wanted.chamfer ? std::sin(bend) / 2 : std::tan(bend / 2) - bend / 2;
  return section * size * size * edge->length() * (bl_edge_mid_cvx(edge) ? -1 : 1);
}

// ---- What may be refused

// Whether a chamfer, whose foot may be anywhere at the given distance straight across from the edge, has it on the
// face.
bool ends_on(FACE const* face, EDGE const* edge, QELposition foot) {
  constexpr int most_steps = 50;
  QELposition const root = edge_mid_pos(edge);
  QELunit_vector const along = edge_mid_dir(edge);
  double const size = distance(root, foot);
  for (int step = 0; step < most_steps; ++step) {
    QELposition const nearest = find_cls_ptto_face(foot, face);
    QELvector const way = nearest - root;
    foot = root + size * normalise(way - dot(way, along) * along);
    if (distance(foot, nearest) < QELresfit) return true;
  }
  return false;
}

// Whether the face beside the edge is too narrow, and goes over smoothly into a curved one on which the chamfer would
// end.
bool ends_on_a_round(EDGE const* edge, double size) {
  std::optional<blend_section> const section = section_at({edge, true, {size, size}}, 0.5);
  if (!section) return false;
  return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* side) {
    QELposition const& foot = section->feet[side->sense() == FORWARD ? 0 : 1];
    return !ends_on(side->face(), edge, foot) && std::ranges::any_of(coedges_of(side->face()), [&](COEDGE const* far) {
      FACE const* const next = far->partner() ? far->partner()->face() : nullptr;
      return next && next != side->face() && !is_sharp(far->edge()) && !is_PLANE(next->geometry()) &&
             ends_on(next, edge, foot);
    });
  });
}

// How much of its way along the edge a ball of this radius touches the faces beside all of these coedges. It may go on
// past both ends, by so many times the edge's length.
double share_touched(std::vector<COEDGE const*> const& sides, double radius, int past_ends, int places) {
  EDGE const* const edge = sides.front()->edge();
  int touched = 0;
  for (int place = -past_ends * places; place <= (1 + past_ends) * places; ++place) {
    std::optional<blend_section> const section =
        section_at({edge, false, {radius, radius}}, static_cast<double>(place) / places);
    touched += section && std::ranges::all_of(sides, [&](COEDGE const* side) {
                 QELposition const& foot = section->feet[side->sense() == FORWARD ? 0 : 1];
                 return distance(foot, find_cls_ptto_face(foot, side->face())) < QELresabs;
               });
  }
  return touched / (places + 1.0);
}

bool is_on(FACE const* face, QELposition const& point) {
  return distance(point, find_cls_ptto_face(point, face)) < QELresabs;
}

// Where a ball touches the plane on one side of a straight edge, if it rests on the far edge of that on the other side,
// which is too narrow for it. Nothing where that carries it.
std::optional<QELposition> foot_of_a_ball_on_the_far_edge(blend_section const& section, COEDGE const* narrow) {
  int const side = narrow->sense() == FORWARD ? 0 : 1;
  QELposition const &root = section.on_edge, &foot = section.feet[1 - side];
  if (is_on(narrow->face(), section.feet[side])) return std::nullopt;
  QELunit_vector const across = normalise(section.feet[side] - root), along = normalise(foot - root);
  double width = 0, beyond = distance(section.feet[side], root);
  while (beyond - width > QELresabs) {
    double const middle = (width + beyond) / 2;
    (is_on(narrow->face(), root + middle * across) ? width : beyond) = middle;
  }
  double const lean = width * dot(along, across);
  double const reach = lean * lean - width * width + 2 * width * dot(section.centre - foot, across);
  if (reach < 0) return std::nullopt;
  return root + (lean + std::sqrt(reach)) * along;
}

// The same as `share_touched` for a ball that rests on the far edge of the face on the other side.
double share_touched_from_far_edge(COEDGE const* side, double radius, int places) {
  EDGE const* const edge = side->edge();
  int touched = 0;
  for (int place = 0; place <= places; ++place) {
    std::optional<blend_section> const section =
        section_at({edge, false, {radius, radius}}, static_cast<double>(place) / places);
    if (!section) continue;
    std::optional<QELposition> const foot = foot_of_a_ball_on_the_far_edge(*section, side->partner());
    touched += foot && is_on(side->face(), *foot);
  }
  return touched / (places + 1.0);
}

// How tightly a round bends, in its own radii, where its ball rests on that face in place of the one beside the coedge.
double tightest_bend(COEDGE const* side, FACE const* beyond, double radius) {
  constexpr int places = 200;
  int const which = side->sense() == FORWARD ? 0 : 1;
  sized_blend rolled_on{side->edge(), false, {radius, radius}};
  rolled_on.supports[which] = beyond;
  double tightest = 0;
  for (int place = 0; place < places; ++place) {
    double const share = static_cast<double>(place) / places;
    std::optional<blend_section> const section = section_at(rolled_on, share);
    if (section && is_on(beyond, section->feet[which]))
      tightest = std::max(tightest, bend_of_round(rolled_on, share).value_or(0));
  }
  return tightest;
}

bool is_between_planes(EDGE const* edge) {
  return std::ranges::all_of(coedges_of(edge), [](COEDGE const* side) { return is_PLANE(side->face()->geometry()); });
}

// Whether a line along the edge, through that point, meets the face's cylinder.
bool meets_cylinder(FACE const* face, EDGE const* edge, QELposition const& point) {
  ellipse const& base = as<cone>(face->geometry()->equation()).base;
  QELvector const square = cross(base.normal, edge_mid_dir(edge));
  return square.len() < QELresnor || std::abs(dot(point - base.centre, normalise(square))) < base.major_axis_length();
}

// Whether a circle about the axis of the arc, through that point, meets the face's plane.
bool meets_plane(FACE const* face, ellipse const& arc, QELposition const& point) {
  plane const& wall = as<plane>(face->geometry()->equation());
  QELposition const centre = arc.centre + dot(point - arc.centre, arc.normal) * arc.normal;
  return std::abs(dot(wall.root_point - centre, wall.normal)) <
         distance(point, centre) * cross(wall.normal, arc.normal).len();
}

// Whether what comes to the wall there ends at it, rather than go on along it.
bool ends_at(FACE const* wall, VERTEX const* end) {
  return std::ranges::all_of(edges_around(end),
                             [&](EDGE const* each) { return !each->coedge(wall) || is_sharp(each); });
}

// Null if the edge is no arc of a circle.
ellipse const* circle_of(EDGE const* edge) {
  if (!is_ELLIPSE(edge->geometry())) return nullptr;
  ellipse const& path = as<ellipse>(edge->geometry()->equation());
  return path.circular() ? &path : nullptr;
}

// By how many times its length an edge goes on past both ends, as far as it matters.
int lengths_past_ends(EDGE const* edge) {
  constexpr int far_past = 4;
  if (is_between_planes(edge)) return far_past;
  ellipse const* const circle = circle_of(edge);
  double const length = edge->length();
  return circle ? static_cast<int>(std::ceil(std::max(QEL_PI * circle->major_axis_length() / length - 0.5, 0.0))) : 0;
}

// The coedges of the faces that the coedge's face goes over into smoothly.
std::vector<COEDGE const*> smoothly_beyond(COEDGE const* own) {
  std::vector<COEDGE const*> beyond;
  for (COEDGE const* each : coedges_of(own->face())) {
    if (each != own && each->partner() && each->partner()->face() != own->face() && !is_sharp(each->edge()))
      beyond.push_back(each->partner());
  }
  return beyond;
}

// The share of an edge's length at which it comes nearest to another one.
double nearest_share(EDGE const* edge, EDGE const* other) {
  constexpr int places = 64;
  double nearest = 0, least = std::numeric_limits<double>::infinity();
  for (int place = 0; place <= places; ++place) {
    double const share = static_cast<double>(place) / places;
    double const away = closest_point_on_edge(other, point_on(edge, share)).distance;
    if (away < least) least = away, nearest = share;
  }
  return nearest;
}

// How tightly the face of the coedge bends round a ball that comes to it from a convex edge or a concave one. Less than
// 0 if it bends the other way.
double bend_round_a_ball(COEDGE const* at, bool convex) {
  surface_foot const foot = outward_surface(at->face())->find_foot(coedge_mid_pos(at), NULL_REF, {.curvatures = true});
  auto const [one, other] = foot.curvatures.curvature;
  return convex ? std::max(one, other) : std::max(-one, -other);
}

// The radius of the ball that touches the second face at that point and also the first one, were that flat. 0 if they
// do not run about parallel there, on either side of the body.
double largest_ball_between(FACE const* one, FACE const* other, QELposition const& at) {
  constexpr double nearly = -0.98;
  QELposition const foot = find_cls_ptto_face(at, one);
  QELunit_vector const normal = sg_get_face_normal(one, foot);
  double const facing = dot(normal, sg_get_face_normal(other, at));
  return facing < nearly ? std::abs(dot(at - foot, normal)) / (1 - facing) : 0;
}

// Edges that blends meet along, each set by its places in the list.
std::vector<std::vector<int>> networks_of(edge_array const& edges) {
  std::vector<std::vector<int>> networks;
  ENTITY_LIST listed, seen;
  for (EDGE* edge : edges) listed.add(edge);
  for (EDGE* first : edges) {
    if (seen.contains(first)) continue;
    ENTITY_LIST network{first};
    for (ENTITY const* edge : network) {
      for (VERTEX const* vertex : vertices_of(edge)) {
        for (EDGE* next : edges_around(vertex)) {
          if (listed.contains(next)) network.add(next);
        }
      }
    }
    seen.add(network);
    std::vector<int>& places = networks.emplace_back();
    for (ENTITY const* edge : network) places.push_back(listed.lookup(edge));
  }
  return networks;
}

// In which they may be made one after the other. Of many networks, only as they are listed, and the other way round.
std::vector<std::vector<std::vector<int>>> orders_of(std::vector<std::vector<int>> networks) {
  constexpr std::size_t few = 4;
  std::vector<std::vector<std::vector<int>>> orders;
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

class sized_request {
 public:
  sized_request(BODY const* body, unsized_request const& wanted)
      : body_(body), wanted_(wanted), volume_(body_mass_properties(body, accuracy).volume) {
    for (EDGE const* edge : wanted.edges) {
      double const change = nominal_change(wanted, edge, 1);
      nominal_ += std::abs(change);
      balance_ += change;
    }
  }

  // Each network of blends is made by itself. So the first may leave less and less of a face to the second, which then
  // rests on the edge between them, and from some size on nothing. None jumps alone, but one after the other do, or two
  // of them together.
  bool uses_up_a_face(sized_trial const& smaller, sized_trial const& larger) const {
    std::vector<std::vector<int>> const networks = networks_of(wanted_.edges);
    if (networks.size() < 2) return false;
    double const least = largest_step * smaller.amount;
    // Infinite where one is refused.
    auto const jump = [&](std::vector<std::vector<int>> const& in_turn) {
      std::optional<double> const before = change_of(in_turn, smaller.size), after = change_of(in_turn, larger.size);
      return before && after ? *after - *before : std::numeric_limits<double>::infinity();
    };
    auto const is_made_of = [&](std::vector<std::vector<int>> const& in_turn) {
      std::optional<double> const change = change_of(in_turn, smaller.size);
      return change && std::abs(*change - smaller.change) < least;
    };
    std::vector<std::vector<int>> steady;
    std::ranges::copy_if(networks, std::back_inserter(steady),
                         [&](auto const& each) { return std::abs(jump({each})) <= least; });
    if (steady.size() == networks.size() && std::ranges::any_of(orders_of(networks), [&](auto const& in_turn) {
          return is_made_of(in_turn) && std::abs(jump(in_turn)) > least;
        }))
      return true;
    return std::ranges::any_of(steady, [&](auto const& first) {
      return std::ranges::any_of(steady, [&](auto const& second) {
        if (first == second || !share_a_face(first, second)) return false;
        std::vector<int> both = first;
        both.insert(both.end(), second.begin(), second.end());
        double const step = jump({both});
        return std::isfinite(step) && std::abs(step) > least;
      });
    });
  }

  // While the ball touches both faces somewhere, the round goes as far as it does, and ends there. From where it
  // touches one nowhere, another ball takes its place, which rests on the edges of that face. If they taper, or lie
  // askew so that it never touched both at once, that is another place. Between planes it may touch them past the ends
  // of the edge, as on chamfers that widen there.
  bool leaves_a_face(sized_trial const& smaller, sized_trial const& larger) const {
    return !wanted_.chamfer && std::ranges::any_of(wanted_.edges, [&](EDGE const* edge) {
      return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* side) {
        return touches_last(side, smaller.size, larger.size, {.places = 200, .narrowing = 0.02}) &&
               touches_last(side, smaller.size, larger.size, {.places = 4000, .narrowing = 0.004});
      });
    });
  }

  struct closeness {
    int places;        // Along the edge.
    double narrowing;  // The last place of a triangle is its tip, which lies between others.
  };

  // Whether a ball between these sizes is the last one to touch the face beside the edge.
  static bool touches_last(COEDGE const* side, double smaller, double larger, closeness const& look) {
    constexpr double margin = 1e-3;
    EDGE const* const edge = side->edge();
    auto const sides = coedges_of(edge);
    double const nearly_all = 1 - look.narrowing;
    if (is_between_planes(edge)) {
      double const before = share_touched_from_far_edge(side, smaller * (1 - look.narrowing), look.places);
      if (before > 0 && before < nearly_all &&
          share_touched_from_far_edge(side, larger * (1 + margin), look.places) == 0)
        return true;
    }
    return std::ranges::any_of(std::array{0, lengths_past_ends(edge)}, [&](int past_ends) {
      // Where it only just touches a face, it does so all along a part of a circle.
      double const size = smaller * (1 - (past_ends > 0 && circle_of(edge) ? margin : look.narrowing));
      double const before = share_touched({side}, size, past_ends, look.places);
      return before > 0 && share_touched({side}, larger * (1 + margin), past_ends, look.places) == 0 &&
             (before < nearly_all || share_touched({sides.begin(), sides.end()}, size, past_ends, look.places) == 0);
    });
  }

  bool leaves_a_blend(sized_trial const& smaller, sized_trial const& larger) const {
    return wedges_beyond_a_blend(smaller) || bends_too_tightly_on_a_blend(smaller, larger);
  }

  // A ball rolls on over an older blend until it touches the face beyond, which faces the one that it rests on. As it
  // nears that, the volume changes ever more steeply. From there on no ball fits between them, and it rests on the edge
  // of the older blend.
  bool wedges_beyond_a_blend(sized_trial const& smaller) const {
    constexpr double nearly_there = 0.3;  // Of the way across the older blend, from its end.
    constexpr double there = 0.01;        // It may come there only when it is larger already, from an edge of its face.
    constexpr double slack = 0.01;        // For faces that curve.
    owned_body const body = blended(smaller.size);
    if (!body) return false;
    return !wanted_.chamfer && std::ranges::any_of(wanted_.edges, [&](EDGE const* edge) {
      return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* side) {
        return std::ranges::any_of(smoothly_beyond(side), [&](COEDGE const* older) {
          return std::ranges::any_of(smoothly_beyond(older), [&](COEDGE const* last) {
            // They may be so only beside a part of the edge, as where it passes a bore, or is the rim of one.
            std::array const places{edge->start_pos(), edge_mid_pos(edge), edge->end_pos(),
                                    point_on(edge, nearest_share(edge, last->edge()))};
            return side->partner() && std::ranges::any_of(places, [&](QELposition const& place) {
                     QELposition const end = closest_point_on_edge(last->edge(), place).position;
                     double const largest = largest_ball_between(side->partner()->face(), last->face(), end);
                     if (largest == 0 || smaller.size < largest * (1 - slack)) return false;
                     bool const is_larger = smaller.size > largest * (1 + slack);
                     QELposition const start = find_cls_ptto_face(end, side->face());
                     QELposition const near_end =
                         find_cls_ptto_face(interpolate(is_larger ? there : nearly_there, end, start), older->face());
                     return point_in_body(near_end, body.get()) != point_boundary;
                   });
          });
        });
      });
    });
  }

  // Where the ball that has rolled on over an older blend passes a bore, its path bends the more tightly the larger it
  // is. Once it bends as tightly as the ball, the round would cross itself, and the ball rests on the edge of the older
  // blend, too.
  bool bends_too_tightly_on_a_blend(sized_trial const& smaller, sized_trial const& larger) const {
    constexpr double margin = 1e-3;
    return !wanted_.chamfer && std::ranges::any_of(wanted_.edges, [&](EDGE const* edge) {
      return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* side) {
        return std::ranges::any_of(smoothly_beyond(side), [&](COEDGE const* older) {
          double const before = tightest_bend(side, older->face(), smaller.size * (1 - margin));
          return before > 0 && before < 1 && tightest_bend(side, older->face(), larger.size * (1 + margin)) >= 1;
        });
      });
    });
  }

  // A ball rolls on over an older round for as long as that is no tighter than the ball. From there on the round cuts
  // the blend off, as a sharp edge would.
  bool outgrows_a_round(sized_trial const& smaller, sized_trial const& larger) const {
    return !wanted_.chamfer && std::ranges::any_of(wanted_.edges, [&](EDGE const* edge) {
      return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* side) {
        return std::ranges::any_of(smoothly_beyond(side), [&](COEDGE const* older) {
          double const bend = bend_round_a_ball(older, bl_edge_mid_cvx(edge));
          if (smaller.size * bend >= 1 || (larger.size + QELresabs) * bend < 1) return false;
          double const nearest = nearest_share(edge, older->edge());
          std::optional<blend_section> const section = section_at({edge, false, {smaller.size, smaller.size}}, nearest);
          return section && !is_on(side->face(), section->feet[side->sense() == FORWARD ? 0 : 1]);
        });
      });
    });
  }

  // Of two blends that have no room beside each other, either may come first, and ends the other. But the first one
  // must not take anything of the edge of the second. So they change places where it comes to reach that.
  bool reaches_the_next_edge(sized_trial const& smaller, sized_trial const& larger) const {
    constexpr double margin = 1e-3;
    std::vector<std::vector<int>> const networks = networks_of(wanted_.edges);
    auto const comes_to = [&](EDGE const* edge, EDGE const* next) {
      return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* side) {
        if (!next->coedge(side->face())) return false;
        double const nearest = nearest_share(edge, next);
        auto const foot_at = [&](double size) -> std::optional<QELposition> {
          std::optional<blend_section> const section = section_at({edge, wanted_.chamfer, {size, size}}, nearest);
          if (!section) return std::nullopt;
          return section->feet[side->sense() == FORWARD ? 0 : 1];
        };
        // A round takes nothing that can be seen of an edge that it has only just passed.
        double const unseen = std::sqrt(2 * QELresabs * larger.size);
        std::optional<QELposition> const before = foot_at(smaller.size * (1 - margin) - unseen);
        std::optional<QELposition> const after = foot_at(larger.size * (1 + margin));
        return before && after && is_on(side->face(), *before) && !is_on(side->face(), *after) &&
               closest_point_on_edge(next, *after).distance < distance(*before, *after);
      });
    };
    return std::ranges::any_of(networks, [&](std::vector<int> const& first) {
      return std::ranges::any_of(networks, [&](std::vector<int> const& second) {
        return first != second &&
               std::ranges::any_of(first,
                                   [&](int edge) {
                                     return std::ranges::any_of(second, [&](int next) {
                                       return comes_to(wanted_.edges[edge], wanted_.edges[next]);
                                     });
                                   }) &&
               is_steady_without(first, smaller, larger) && is_steady_without(second, smaller, larger);
      });
    });
  }

  // Whether there is no jump without these blends.
  bool is_steady_without(std::vector<int> const& network, sized_trial const& smaller, sized_trial const& larger) const {
    unsized_request rest = wanted_;
    std::erase_if(rest.edges, [&](EDGE* edge) {
      return std::ranges::any_of(network, [&](int place) { return wanted_.edges[place] == edge; });
    });
    sized_request const others(body_, rest);
    sized_trial const before = others.made_at(smaller.size), after = others.made_at(larger.size);
    return before.made && after.made && std::abs(after.change - before.change) <= largest_step * smaller.amount;
  }

  // The rim of a hub may come last for as long as its ball finds a way round the fillets at the corners of an arm. From
  // there on it has to come first.
  bool is_held_up_at_a_corner(sized_trial const& smaller, sized_trial const& larger) const {
    auto const is_wanted = [&](EDGE const* edge) { return std::ranges::count(wanted_.edges, edge) > 0; };
    auto const is_in_the_way_of = [&](EDGE const* rim, EDGE const* foot) {
      return std::ranges::any_of(vertices_of(foot), [&](VERTEX* end) {
        auto const meeting = edges_around(end);
        return std::ranges::all_of(meeting, is_wanted) && std::ranges::any_of(meeting, [&](EDGE const* beside) {
                 std::optional<arm_corner> const corner = corner_at(rim, foot, beside);
                 return corner && room_round(*corner, smaller.size) > 0 && room_round(*corner, larger.size) <= 0;
               });
      });
    };
    return !wanted_.chamfer && std::ranges::any_of(wanted_.edges, [&](EDGE const* rim) {
      return rim->closed() &&
             std::ranges::any_of(wanted_.edges, [&](EDGE const* foot) { return is_in_the_way_of(rim, foot); });
    });
  }

  // A wall that is a cylinder ends a blend for as long as the far side of the blend meets it. From there on, the plane
  // that is tangent to the wall at the end of the edge takes its place. That of a blend along an arc may pass a plane
  // wall, and comes to the next one.
  bool misses_its_end(sized_trial const& smaller, sized_trial const& larger) const {
    return std::ranges::any_of(wanted_.edges, [&](EDGE const* edge) {
      auto const feet_at = [&](double size) { return section_at({edge, wanted_.chamfer, {size, size}}, 0.5); };
      std::optional<blend_section> const before = feet_at(smaller.size), after = feet_at(larger.size);
      ellipse const* const arc = circle_of(edge);
      if ((!is_STRAIGHT(edge->geometry()) && !arc) || !before || !after) return false;
      auto const meets = [&](FACE const* wall, QELposition const& foot) {
        return arc ? meets_plane(wall, *arc, foot) : meets_cylinder(wall, edge, foot);
      };
      return std::ranges::any_of(vertices_of(edge), [&](VERTEX* end) {
        return std::ranges::any_of(faces_around(end), [&](FACE const* wall) {
          bool const suits = arc ? is_PLANE(wall->geometry()) : is_cylinder(&wall->geometry()->equation());
          return suits && !edge->coedge(wall) && ends_at(wall, end) &&
                 std::ranges::any_of(std::array{0, 1}, [&](int side) {
                   return meets(wall, before->feet[side]) && !meets(wall, after->feet[side]);
                 });
        });
      });
    });
  }

  // The chamfer at a foot that the round comes to, carried on, ends it for as long as the ball touches that. From there
  // on, the ball passes it inside, and rests on its border.
  bool passes_a_foot(sized_trial const& smaller, sized_trial const& larger) const {
    constexpr int places = 64;
    constexpr double margin = 1e-3;
    return !wanted_.chamfer && std::ranges::any_of(wanted_.edges, [&](EDGE const* edge) {
      return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* side) {
        return std::ranges::any_of(coedges_of(side->face()), [&](COEDGE const* foot) {
          if (foot == side || !foot->partner() || !is_sharp(foot->edge()) || bl_edge_mid_cvx(foot->edge()))
            return false;
          QELposition const at = edge_mid_pos(foot->edge());
          double nearest = 0;
          for (int place = 1; place < places; ++place) {
            double const share = static_cast<double>(place) / places;
            if (distance(point_on(edge, share), at) < distance(point_on(edge, nearest), at)) nearest = share;
          }
          // How far the ball is from the face beyond the foot, if it comes past that.
          auto const gap_at = [&](double size) -> std::optional<double> {
            std::optional<blend_section> const section = section_at({edge, false, {size, size}}, nearest);
            if (!section) return std::nullopt;
            QELposition const& contact = section->feet[side->sense() == FORWARD ? 0 : 1];
            if (distance(section->on_edge, contact) < distance(section->on_edge, at)) return std::nullopt;
            QELposition touched;
            QELunit_vector normal;
            foot->partner()->face()->geometry()->equation().point_perp(section->centre, touched, normal);
            return distance(section->centre, touched) - size;
          };
          std::optional<double> const before = gap_at(smaller.size * (1 - margin));
          std::optional<double> const after = gap_at(larger.size * (1 + margin));
          return before && after && *before < 0 && *after > 0;
        });
      });
    });
  }

  // Where the standard interface finds no surface for a chamfer, the extended one makes it, and measures it otherwise.
  bool changes_its_measure(sized_trial const& smaller, sized_trial const& larger) const {
    if (!wanted_.chamfer || !api_tvk_chamfer_edges_callback) return false;
    auto const is_change_of = [&](sized_trial const& trial, std::optional<double> change) {
      return change && std::abs(*change - trial.change) < largest_step * trial.amount;
    };
    auto const callback = std::exchange(api_tvk_chamfer_edges_callback, nullptr);
    std::vector<std::vector<int>> const networks = networks_of(wanted_.edges);
    bool const is_standard =
        is_change_of(smaller, change_of(networks, smaller.size)) && !change_of(networks, larger.size);
    api_tvk_chamfer_edges_callback = callback;
    if (!is_standard) return false;
    owned_body const copy(copy_body_from_body(body_));
    statement const step = read_statements(sized(wanted_, as_text(larger.size)), 1).statements.front();
    ENTITY_LIST const edges = chosen_edges(copy.get(), step.edges);
    double const size = larger.size;
    return callback(edges, size, size).ok() &&
           is_change_of(larger, body_mass_properties(copy.get(), accuracy).volume - volume_);
  }

  // All larger ones do, too.
  bool takes_a_large_part(double change) const { return change < -large_part * volume_; }

  double room() const { return wanted_.room; }

  sized_trial made_at(double size) const {
    sized_trial trial;
    trial.size = size;
    trial.nominal = nominal_ * size * size;
    owned_body const copy(copy_body_from_body(body_));
    statement const step = read_statements(sized(wanted_, as_text(size)), 1).statements.front();
    ENTITY_LIST edges = chosen_edges(copy.get(), step.edges);
    outcome const result = call_blend_operation(step, edges, nullptr);
    trial.made = result.ok();
    if (!trial.made) {
      trial.error = find_err_ident(result.error_number());
      trial.may_be_refused = wanted_.chamfer && std::ranges::any_of(wanted_.edges, [&](auto* each) {
                               return ends_on_a_round(each, size);
                             });
      return trial;
    }
    bool const warned = std::ranges::any_of(
        get_warnings(), [](int code) { return find_err_ident(code) == std::string("BL_FEATURE_REMOVED"); });
    trial.change = body_mass_properties(copy.get(), accuracy).volume - volume_;
    trial.removes_a_feature = warned && std::abs(trial.change) - trial.nominal < largest_feature * volume_;
    trial.face_count = static_cast<int>(faces_of(copy.get()).size());
    // Blends of both convexities may make up for each other.
    bool const mixed = std::abs(balance_) < 0.99 * nominal_;
    trial.amount = std::max(std::abs(trial.change), mixed ? trial.nominal / 2 : 0);
    return trial;
  }

 private:
  bool share_a_face(std::vector<int> const& first, std::vector<int> const& second) const {
    ENTITY_LIST beside;
    for (int place : first) {
      for (COEDGE const* side : coedges_of(wanted_.edges[place])) beside.add(side->face());
    }
    return std::ranges::any_of(second, [&](int place) {
      return std::ranges::any_of(coedges_of(wanted_.edges[place]),
                                 [&](COEDGE const* side) { return beside.contains(side->face()); });
    });
  }

  // Nothing where it is refused.
  owned_body blended(double size) const {
    owned_body copy(copy_body_from_body(body_));
    statement const step = read_statements(sized(wanted_, as_text(size)), 1).statements.front();
    ENTITY_LIST edges = chosen_edges(copy.get(), step.edges);
    if (!call_blend_operation(step, edges, nullptr).ok()) return nullptr;
    return copy;
  }

  // Nothing where one is refused. All are marked first, as in one call, so that
  // none uses up the edge of another one unseen.
  std::optional<double> change_of(std::vector<std::vector<int>> const& in_turn, double size) const {
    owned_body const copy(copy_body_from_body(body_));
    std::string blend = sized(wanted_, as_text(size));
    blend.insert(blend.find_first_not_of(' '), "set_");
    std::vector<statement> const steps = read_statements(blend + "fix\n", 1).statements;
    ENTITY_LIST const edges = chosen_edges(copy.get(), steps.front().edges);
    ENTITY_LIST marked;
    for (std::vector<int> const& places : in_turn) {
      for (int place : places) marked.add(edges[place]);
    }
    if (!call_blend_operation(steps.front(), marked, nullptr).ok()) return std::nullopt;
    for (std::vector<int> const& places : in_turn) {
      ENTITY_LIST network;
      for (int place : places) network.add(edges[place]);
      if (!call_blend_operation(steps.back(), network, nullptr).ok()) return std::nullopt;
    }
    return body_mass_properties(copy.get(), accuracy).volume - volume_;
  }

  BODY const* body_;
  unsized_request const& wanted_;
  double const volume_;
  double nominal_ = 0, balance_ = 0;
};

// ---- What a process writes down

// Its case comes first, as a scenario with a mark in place of the size, and then each size before it is tried, so that
// a crash leaves its scenario behind. Each of these lines starts with its mark.
constexpr char size_mark = '@', trial_mark = '>', count_mark = '=', break_mark = '!';

std::string describe(sized_trial const& trial) {
  if (!trial.made) return as_text(trial.size) + " is refused with " + trial.error;
  return as_text(trial.size) + " changes the volume by " + as_text(trial.change) +
         (trial.removes_a_feature ? " and removes a feature" : "");
}

constexpr char large_loss[] = "gap where the blend takes away a large part of the body";
constexpr char used_up[] = "jump where a blend uses up the face of the next";
constexpr char reached[] = "jump where a blend comes to reach the edge of the next";
constexpr char held_up[] = "jump where a ball finds no way round a corner any more";
constexpr char left_face[] = "jump where a ball comes to touch a face nowhere";
constexpr char wedged[] = "jump where a ball no longer fits beyond an older blend";
constexpr char too_tight[] = "jump where an older round becomes too tight for the ball";
constexpr char missed[] = "jump where a blend comes to miss the wall at its end";
constexpr char passed[] = "jump where a ball comes to pass the chamfer at a foot";
constexpr char remeasured[] = "jump where the extended interface steps in";
constexpr char steep[] = "jump where the volume changes ever more steeply";
constexpr std::string_view due_causes[] = {steep,  used_up,   reached, held_up, left_face,
                                           wedged, too_tight, missed,  passed,  remeasured};

void write_breaks(size_curve const& curve, sized_request const& request, std::FILE* log) {
  auto const made = std::ranges::count_if(curve.trials(), &sized_trial::made);
  std::fprintf(log, "%c%td %td\n", count_mark, made, std::ssize(curve.trials()));
  for (curve_break const& each : curve.breaks()) {
    std::string const cause = request.takes_a_large_part(each.change_before)              ? large_loss
                              : each.kind == curve_break::gap                             ? "gap, " + each.smaller.error
                              : each.is_only_steep                                        ? steep
                              : request.uses_up_a_face(each.smaller, each.larger)         ? used_up
                              : request.reaches_the_next_edge(each.smaller, each.larger)  ? reached
                              : request.is_held_up_at_a_corner(each.smaller, each.larger) ? held_up
                              : request.leaves_a_face(each.smaller, each.larger)          ? left_face
                              : request.leaves_a_blend(each.smaller, each.larger)         ? wedged
                              : request.outgrows_a_round(each.smaller, each.larger)       ? too_tight
                              : request.misses_its_end(each.smaller, each.larger)         ? missed
                              : request.passes_a_foot(each.smaller, each.larger)          ? passed
                              : request.changes_its_measure(each.smaller, each.larger)    ? remeasured
                                                                                          : "jump";
    std::fprintf(log, "%c%s %s %.3g\t%s\t%s; %s\n", break_mark, as_text(each.smaller.size).c_str(),
                 as_text(each.larger.size).c_str(), each.smaller.size / request.room(), cause.c_str(),
                 describe(each.smaller).c_str(), describe(each.larger).c_str());
  }
}

void follow_one_request(size_settings const& asked, int index, std::FILE* log) {
  constexpr int most_tries = 100;
  family const& kind = kinds()[index % kinds().size()];
  dice roll(asked.seed, index);
  for (int tries = 0; tries < most_tries; ++tries) {
    set_alarm(asked.limits.timeout_seconds);
    started_library const library;
    std::optional<drawn_part> const part = draw(kind, roll);
    if (!part) continue;
    std::optional<unsized_request> const wanted = choose_edges(part->body.get(), roll);
    if (!wanted) continue;
    // So that chamfers between any faces are made.
    std::optional<extended_library> extended;
    if (wanted->chamfer && roll.chance(0.5)) extended.emplace();
    std::fprintf(log, "scenario %s-%llu-%d-at-%c\n%s%s%s", kind.name, static_cast<unsigned long long>(asked.seed),
                 index, size_mark, extended ? "  extended\n" : "", part->shape.c_str(),
                 sized(*wanted, std::string(1, size_mark)).c_str());
    sized_request const request(part->body.get(), *wanted);
    size_curve curve([&](double size) {
      std::fprintf(log, "%c%s\n", trial_mark, as_text(size).c_str());
      std::fflush(log);
      set_alarm(asked.limits.timeout_seconds);
      return request.made_at(size);
    });
    curve.trace(smallest_share * wanted->room, largest_share * wanted->room, size_count);
    set_alarm(asked.limits.timeout_seconds);
    write_breaks(curve, request, log);
    return;
  }
}

// ---- The account

std::string at_size(std::string const& pattern, std::string const& size) {
  std::string text;
  for (char const c : pattern) c == size_mark ? text += size : text += c;
  return text;
}

class account {
 public:
  void add(std::string const& family, std::string const& written, std::string const& bad_end) {
    std::string pattern, size, gap, due_gap, jump, due_jump;
    double nearest = largest_share;
    std::istringstream lines(written);
    for (std::string line; std::getline(lines, line);) {
      std::istringstream words(line.substr(1));
      if (line[0] == trial_mark) {
        size = line.substr(1);
      } else if (line[0] == count_mark) {
        int made = 0, tried = 0;
        words >> made >> tried;
        made_ += made;
        tried_ += tried;
        never_made_ += made == 0;
      } else if (line[0] == break_mark) {
        std::string smaller, larger, cause, figures;
        double times_room = 0;
        words >> smaller >> larger >> times_room >> std::ws;
        std::getline(words, cause, '\t');
        std::getline(words, figures);
        // The first of each kind will do.
        bool const is_due_jump = std::ranges::count(due_causes, cause) > 0, is_due_gap = cause == large_loss;
        std::string& first = is_due_jump ? due_jump : is_due_gap ? due_gap : cause == "jump" ? jump : gap;
        if (!is_due_jump && !is_due_gap) nearest = std::min(nearest, times_room);
        if (!first.empty()) continue;
        first = cause;
        figures += "; at " + as_text(times_room) + " times the room";
        blame(family, cause, "# " + figures + "\n" + at_size(pattern, smaller) + at_size(pattern, larger));
      } else {
        pattern += line + '\n';
      }
    }
    ++requests_;
    jumps_ += !jump.empty() || !due_jump.empty();
    due_jumps_ += jump.empty() && !due_jump.empty();
    gaps_ += !gap.empty() || !due_gap.empty();
    due_gaps_ += gap.empty() && !due_gap.empty();
    within_room_ += nearest <= 1;
    within_twice_ += nearest <= 2;
    if (bad_end.empty()) return;
    ++bad_ends_;
    blame(family, bad_end, at_size(pattern, size));
  }

  void print() const {
    for (auto const& [cause, counts] : causes_) {
      std::printf("%s:", cause.c_str());
      for (auto const& [family, count] : counts) std::printf(" %s %d", family.c_str(), count);
      std::printf("\n");
    }
    std::printf("%d requests at %d sizes, %.1f%% of them made; %d at no size\n", requests_, tried_,
                score{made_, tried_}.rate(), never_made_);
    std::printf("%d with a jump, %d with a gap, %d that came to a bad end\n", jumps_, gaps_, bad_ends_);
    if (due_jumps_ > 0)
      std::printf("%d of the jumps are due: the blend rests or ends on something else from there on\n", due_jumps_);
    if (due_gaps_ > 0)
      std::printf("%d of the gaps are due: the blend takes away a large part of the body\n", due_gaps_);
    std::printf("beside these, %d requests break within the room, and %d within twice the room\n", within_room_,
                within_twice_);
  }

  void write_failures(std::string const& file) const {
    std::ofstream out(file);
    for (auto const& [cause, scripts] : failures_) out << "# " << cause << "\n\n" << scripts;
  }

  bool passes() const { return jumps_ - due_jumps_ + gaps_ - due_gaps_ + bad_ends_ == 0; }

 private:
  void blame(std::string const& family, std::string const& cause, std::string const& scripts) {
    ++causes_[cause][family];
    failures_[cause] += scripts + '\n';
  }

  std::map<std::string, std::map<std::string, int>> causes_;
  std::map<std::string, std::string> failures_;
  int requests_ = 0, tried_ = 0, made_ = 0, never_made_ = 0, jumps_ = 0, due_jumps_ = 0, gaps_ = 0, due_gaps_ = 0;
  int bad_ends_ = 0, within_room_ = 0, within_twice_ = 0;
};

}  // namespace

bool run_sizes(size_settings const& asked) {
  std::vector<int> picked;
  for (int index = 0; index < asked.count; ++index) {
    if (asked.families.empty() || asked.families.find(kinds()[index % kinds().size()].name) != std::string::npos)
      picked.push_back(index);
  }
  struct ending {
    std::string written, bad_end;
  };
  std::vector<ending> endings(picked.size());
  work_isolated(
      static_cast<int>(picked.size()), asked.limits.jobs,
      [&](int which, std::FILE* log) { follow_one_request(asked, picked[which], log); },
      [&](int which, std::string const& written, std::string const& bad_end) {
        endings[which] = {written, bad_end};
      });
  account all;
  for (std::size_t i = 0; i < picked.size(); ++i)
    all.add(kinds()[picked[i] % kinds().size()].name, endings[i].written, endings[i].bad_end);
  all.print();
  if (!asked.failures_file.empty()) all.write_failures(asked.failures_file);
  return all.passes();
}

}  // namespace stress

}  // namespace qel
