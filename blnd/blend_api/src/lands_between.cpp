#include "blnd/blend_api/src/lands_between.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <tuple>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/src/crossing_pairs.hpp"
#include "blnd/blend_api/src/distant_networks.hpp"
#include "blnd/blend_api/src/joined_parts.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/touching_outlines.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// No farther from the point than anything in the box.
double least_distance(QELbox const& box, QELposition const& point) {
  auto const apart = [](QELinterval const& range, double value) { return range.clamp(value) - value; };
  return std::hypot(apart(box.x_range(), point.x()), apart(box.y_range(), point.y()), apart(box.z_range(), point.z()));
}

// Whether the land round a loop is as wide everywhere, as that round the bore of a tube.
bool has_even_land(LOOP const* own) {
  constexpr double shares[] = {0.1, 0.3, 0.5, 0.7, 0.9};
  std::vector<COEDGE const*> others;
  std::vector<QELbox> boxes;
  for (COEDGE const* other : coedges_of(own->face())) {
    if (other->loop() == own) continue;
    others.push_back(other);
    boxes.push_back(get_edge_box(other->edge()));
  }
  QELinterval widths;
  for (COEDGE const* coedge : coedges_of(own)) {
    for (double const share : shares) {
      QELposition const point = edge_param_pos(coedge->edge(), coedge->edge()->param_range().interpolate(share));
      double width = std::numeric_limits<double>::infinity();
      for (std::size_t i = 0; i < others.size(); ++i) {
        if (least_distance(boxes[i], point) < width)
          width = std::min(width, closest_point_on_edge(others[i]->edge(), point).distance);
      }
      widths |= QELinterval(width);
      if (widths.length() >= QELresfit) return false;
    }
  }
  return widths.length() < QELresfit;
}

double distance_between(EDGE const* first, EDGE const* second) {
  constexpr int steps = 8;
  double least = std::numeric_limits<double>::infinity();
  for (int step = 0; step <= steps; ++step) {
    QELposition const point =
        edge_param_pos(first, first->param_range().interpolate(static_cast<double>(step) / steps));
    least = std::min(least, closest_point_on_edge(second, point).distance);
  }
  return least;
}

// Blends that just touch leave each other room.
bool reach_each_other(EDGE const* first, EDGE const* second) {
  return distance_between(first, second) < reach_of_blend(first) + reach_of_blend(second) - QELresabs;
}

// Whether neither of two equal blends can be made beside the other. A chamfer can be on what another has left of its
// face, unless that ends just there, or they touch.
bool leave_no_room(EDGE const* first, EDGE const* second) {
  if (lie_on_touching_outlines(first, second)) return true;
  return find<ATTRIB_CONST_CHAMFER>(first)
             ? std::fabs(distance_between(first, second) - reach_of_blend(first)) < QELresabs
             : reach_each_other(first, second);
}

// Whether they are on both sides of a flat land of changing width, as a hole's rim and the outline of its plate are.
bool share_uneven_land(EDGE const* first, EDGE const* second) {
  return std::ranges::any_of(faces_of(first), [&](FACE* between) {
    COEDGE const *const own = first->coedge(between), *const other = second->coedge(between);
    if (!own || !other || !is_PLANE(between->geometry())) return false;
    return lie_on_touching_outlines(first, second) || (own->loop() != other->loop() && !has_even_land(own->loop()));
  });
}

COEDGE const* closest_rim(FACE* face, QELposition const& position) {
  COEDGE const* closest = nullptr;
  double least = std::numeric_limits<double>::infinity();
  for (COEDGE const* coedge : coedges_of(face)) {
    double const distance = closest_point_on_edge(coedge->edge(), position).distance;
    if (distance < least) std::tie(closest, least) = std::tuple(coedge, distance);
  }
  return closest;
}

// Where the round of an edge would by itself touch one of its faces. None where nothing tells. If the other face is too
// narrow for it, the ball rests on the far rim of that, unless it is smooth, and does not get as far on this one.
std::optional<QELposition> contact_on(FACE* face, EDGE const* edge, double param) {
  std::optional<left_and_right<QELposition>> const contacts =
      contacts_of_blend(edge, edge->sense() == REVERSED ? -param : param);
  if (!contacts) return std::nullopt;
  COEDGE const* const own = edge->coedge(face);
  bool const is_left = side_coedge(edge, left_side) == own;
  QELposition const contact = is_left ? contacts->left : contacts->right;
  QELposition const opposite = is_left ? contacts->right : contacts->left;
  FACE* const other = side_coedge(edge, is_left ? right_side : left_side)->face();
  if (point_in_face(opposite, other) != point_outside_face) return contact;
  COEDGE const* const far_rim = closest_rim(other, opposite);
  if (!far_rim || smooth(far_rim)) return contact;
  QELposition const root = edge_param_pos(edge, param);
  QELvector const to_rim = closest_point_on_edge(far_rim->edge(), opposite).position - root;
  QELunit_vector const along = normalise(contact - root);
  double const height = std::fabs(dot(to_rim, coedge_param_norm(own, own->sense() == REVERSED ? -param : param)));
  double const diameter = 2.0 * find<ATTRIB_CONST_ROUND>(edge)->radius();
  return root + (dot(to_rim, along) + std::sqrt(std::max(0.0, height * (diameter - height)))) * along;
}

// Whether a point near a face is on the rim there, or past it.
bool is_past_rim(QELposition const& point, COEDGE const* rim) {
  edge_foot const foot = closest_point_on_edge(rim->edge(), point);
  double const t = rim->sense() == REVERSED ? -foot.param : foot.param;
  QELvector const inwards = cross(coedge_param_norm(rim, t), coedge_param_dir(rim, t));
  return dot(point - foot.position, inwards) < QELresabs;
}

// Whether the second edge lies across a face from the first all along, and the round of the first would by itself leave
// nothing of that face, while that of the second would leave some.
bool uses_up_land_before(EDGE const* first, EDGE const* second) {
  constexpr double shares[] = {0.1, 0.5, 0.9};
  return std::ranges::any_of(faces_of(first), [&](FACE* between) {
    COEDGE const *const own = first->coedge(between), *const other = second->coedge(between);
    if (!own || !other) return false;
    return std::ranges::all_of(shares, [&](double share) {
      double const param = first->param_range().interpolate(share);
      std::optional<QELposition> const contact = contact_on(between, first, param);
      if (!contact) return false;
      edge_foot const foot = closest_point_on_edge(second, *contact);
      bool const is_beside =
          !same_point(foot.position, second->start_pos()) && !same_point(foot.position, second->end_pos());
      QELposition const root = edge_param_pos(first, param);
      bool const is_across = dot(foot.position - root, *contact - root) > 0.0;
      if (!is_across || (!second->closed() && !is_beside) || !is_past_rim(*contact, other)) return false;
      std::optional<QELposition> const opposite = contact_on(between, second, foot.param);
      return opposite && !is_past_rim(*opposite, own);
    });
  });
}

// Whether just one of two rounds would by itself use up the face between them.
bool use_up_land(EDGE const* first, EDGE const* second) {
  return find<ATTRIB_CONST_ROUND>(first) && find<ATTRIB_CONST_ROUND>(second) &&
         (uses_up_land_before(first, second) || uses_up_land_before(second, first));
}

// Whether the blends leave each other room, though not as much as others would need at their ends.
bool leave_each_other_room(ENTITY_LIST const& blended, ENTITY_LIST const& others) {
  auto const has_such_ends = [](ENTITY* entity) { return is_EDGE(entity) && ends_square(static_cast<EDGE*>(entity)); };
  return std::ranges::all_of(blended, has_such_ends) && std::ranges::all_of(others, has_such_ends) &&
         std::ranges::none_of(blended.array<EDGE>(), [&](EDGE const* edge) {
           return std::ranges::any_of(others.array<EDGE>(),
                                      [&](EDGE const* other) { return reach_each_other(edge, other); });
         });
}

}  // namespace

bool ends_square(EDGE const* edge) {
  if (edge->closed()) return true;
  auto const is_square_at = [&](VERTEX const* vertex, QELunit_vector const& along) {
    return std::ranges::all_of(faces_around(vertex), [&](FACE const* face) {
      return edge->coedge(face) ||
             (is_PLANE(face->geometry()) && biparallel(sg_get_face_normal(face, vertex->position()), along, QELresnor));
    });
  };
  return is_square_at(edge->start(), edge_start_dir(edge)) && is_square_at(edge->end(), edge_end_dir(edge));
}

std::vector<crossing_networks> networks_across_lands(ENTITY_LIST const& entities) {
  std::vector<crossing_networks> found, on_even_lands;
  if (!later_networks_stay_whole() || !have_one_size(entities)) return found;
  ENTITY_LIST first;
  find_network(entities.first(), first, entities);
  if (first.iteration_count() == entities.iteration_count()) return found;
  edge_convexity_class const kind = is_of_kind(entities, concave_edge_class) ? concave_edge_class : convex_edge_class;
  ENTITY_LIST edges;
  for (ENTITY* entity : entities) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    bool const suits = edge && (find<ATTRIB_CONST_ROUND>(edge) || find<ATTRIB_CONST_CHAMFER>(edge));
    if (suits && blend_edge_convexity(edge) == kind) edges.add(edge);
  }
  any_crossing_pair(edges, [&](EDGE* first, EDGE* second) {
    auto const is_known = [&](crossing_networks const& pair) {
      return (pair.first.contains(first) && pair.second.contains(second)) ||
             (pair.first.contains(second) && pair.second.contains(first));
    };
    if (std::ranges::any_of(found, is_known) || std::ranges::any_of(on_even_lands, is_known)) return false;
    ENTITY_LIST network;
    find_network(first, network, entities);
    if (network.contains(second) || !leave_no_room(first, second)) return false;
    bool const is_uneven = share_uneven_land(first, second);
    if (!is_uneven && !use_up_land(first, second)) return false;
    crossing_networks& pair = (is_uneven ? found : on_even_lands).emplace_back(network, ENTITY_LIST());
    find_network(second, pair.second, entities);
    return false;
  });
  if (on_even_lands.empty()) return found;
  // With other blends nearby, these would get another order, too.
  ENTITY_LIST others = edges;
  for (auto const& [one, other] : on_even_lands) others = without(without(others, one), other);
  ENTITY_LIST const rest = without(entities, others);
  if (others.empty() || lie_apart(rest, others) || leave_each_other_room(rest, others))
    found.insert(found.end(), on_even_lands.begin(), on_even_lands.end());
  return found;
}

ENTITY_LIST crossing_on_lands(ENTITY_LIST const& entities) {
  ENTITY_LIST crossing;
  for (auto const& [first, second] : networks_across_lands(entities)) {
    crossing.add(first);
    crossing.add(second);
  }
  if (crossing.empty()) return crossing;
  bool const reach_fillets = any_crossing_pair(entities, [&](EDGE* first, EDGE* second) {
    if (crossing.contains(first) == crossing.contains(second) || !reach_each_other(first, second)) return false;
    ENTITY_LIST other;
    find_network(crossing.contains(first) ? second : first, other, entities);
    return !is_of_kind(other, convex_edge_class);
  });
  return reach_fillets ? ENTITY_LIST() : crossing;
}

}  // namespace qel
