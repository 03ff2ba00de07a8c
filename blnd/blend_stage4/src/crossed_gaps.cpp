#include "blnd/blend_stage4/src/crossed_gaps.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"
#include "blnd/blend_stage4/src/changed_parts.hpp"
#include "blnd/blend_stage4/src/lost_places.hpp"
#include "blnd/blend_stage4/src/passed_corners.hpp"
#include "blnd/blend_stage4/src/places_left.hpp"
#include "blnd/blend_stage4/src/reach_past_ends.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

// Whether a fillet between planes comes that far from its edge, as its ball touches them before.
bool ends_before(asked_blend const& asked, QELvector const& offset) {
  std::optional<asked_section> const at = section_of(asked, asked.edge_range.mid_pt());
  std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
  if (!place || is_convex(asked)) return false;
  return std::ranges::any_of(std::array{place->contacts.left, place->contacts.right}, [&](QELposition const& contact) {
    QELvector const across = contact - at->root;
    return dot(offset, across) > across.len_sq() + QELresfit * across.len();
  });
}

// Where the edge runs beside the line of the blended one and wholly beyond one of its ends, the way to its nearer end.
std::optional<QELvector> offset_beyond_an_end(asked_blend const& asked, EDGE const* edge) {
  constexpr double nearly_parallel = 0.95;
  curve const& path = asked.path->equation();
  if (!is_straight(&path) || !is_linear_edge(edge)) return std::nullopt;
  QELposition near = edge_start_pos(edge), far = edge_end_pos(edge);
  double const middle = asked.edge_range.mid_pt();
  if (std::abs(path.foot_param(far) - middle) < std::abs(path.foot_param(near) - middle)) std::swap(near, far);
  double const t = path.foot_param(near);
  bool const is_beyond = t <= asked.edge_range.start_pt() ? path.foot_param(far) < t
                                                          : t >= asked.edge_range.end_pt() && path.foot_param(far) > t;
  if (!is_beyond || std::abs(dot(normalise(far - near), path.eval_direction(t))) < nearly_parallel) return std::nullopt;
  QELvector const offset = near - path.eval_position(t);
  // There are many such lines in a body, and most of them are far from the blend, or behind its faces.
  bool const may_be_met = offset.len() < reach_allowance * width_at(asked, middle) &&
                          !plane_supports(asked).hide(near, QELresfit) && !ends_before(asked, offset);
  return may_be_met ? std::optional(offset) : std::nullopt;
}

// Whether a new face there goes on along the straight edge, as far from the line of that as the blend may come, and has
// the surface of one beside the edge. That of another blend may run the same way, as on a rim that was chamfered
// before.
bool has_run_on_to(asked_blend const& asked, QELposition const& point) {
  curve const& path = asked.path->equation();
  double const t = asked.edge_range.mid_pt(), reach = width_at(asked, t);
  if (!std::isfinite(reach)) return false;
  QELposition const root = path.eval_position(t);
  QELvector const along = path.eval_position(path.foot_param(point)) - root;
  auto const is_new_surface = [](FACE const* face) { return is_new(face) && is_new(face->geometry()); };
  auto const is_beside_edge = [&](FACE const* face) {
    return std::ranges::any_of(faces_near(asked.body, {root, root}, reach), [&](FACE const* own) {
      return is_new_surface(own) && same_surfaces(own->geometry()->equation(), own->sense() == REVERSED,
                                                  face->geometry()->equation(), face->sense() == REVERSED);
    });
  };
  return std::ranges::any_of(faces_near(asked.body, {point, point}, reach), [&](FACE const* face) {
    if (!is_new_surface(face)) return false;
    QELposition const there = find_cls_ptto_face(point, face) - along;
    surface_foot const foot = face->geometry()->equation().find_foot(there, NULL_REF, {.params = false});
    return distance(there, root) < reach && distance(foot.point, there) < QELresfit && is_beside_edge(face);
  });
}

// Whether the point is straight in front of a new face. The blend has taken away what was there.
bool lies_before_new_face(asked_blend const& asked, QELposition const& point) {
  double const reach = width_at(asked, asked.edge_range.mid_pt());
  return std::isfinite(reach) &&
         std::ranges::any_of(faces_near(asked.body, {point, point}, reach), [&](FACE const* face) {
           if (!is_new(face) || !is_new(face->geometry())) return false;
           QELposition const foot = face->geometry()->equation().find_foot(point, NULL_REF, {.params = false}).point;
           return distance(foot, point) < reach && distance(find_cls_ptto_face(foot, face), foot) < QELresfit;
         });
}

// Whether the blend has come there, seen along a straight edge from beyond its end.
bool is_cut_at(asked_blend const& asked, QELposition const& point) {
  std::optional<asked_section> const at = section_of(asked, asked.edge_range.mid_pt());
  std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
  if (!place) return asked.kind != asked_blend::shape::round;
  curve const& path = asked.path->equation();
  QELvector const along = path.eval_position(path.foot_param(point)) - at->root;
  auto const& [left, right] = place->contacts;
  QELvector const chord = right - left;
  QELposition foot = left + std::clamp(dot(point - along - left, chord) / chord.len_sq(), 0.0, 1.0) * chord;
  if (asked.kind == asked_blend::shape::round) {
    QELvector const outwards = (left - place->centre) + (right - place->centre);
    auto const leans = [&](QELvector const& way) { return dot(normalise(way), outwards); };
    QELvector const towards = point - along - place->centre;
    if (leans(towards) > leans(left - place->centre)) foot = place->centre + towards;
    foot = place->centre + distance(left, place->centre) * normalise(foot - place->centre);
  }
  return is_on_body(asked.body, foot + along, QELresfit) && is_on_body(asked.body, place->middle + along, QELresfit);
}

// Whether a face beside the blended edge went on there. The edges that it has lost to this blend may tell.
std::optional<bool> was_on_face(asked_blend const& asked, QELposition const& point, QELunit_vector const& outwards,
                                std::vector<EDGE const*> const& lost) {
  std::optional<asked_section> const at = section_of(asked, asked.edge_range.mid_pt());
  auto const lies_in_face = [&](QELunit_vector const& across) { return cross(across, outwards).len() < QELresnor; };
  if (!at || !(lies_in_face(at->across.left) || lies_in_face(at->across.right))) return std::nullopt;
  QELunit_vector const inwards = lies_in_face(at->across.left) ? at->across.left : at->across.right;
  curve const& path = asked.path->equation();
  double const t = path.foot_param(point), reach = reach_allowance * width_at(asked, asked.edge_range.mid_pt());
  int before = 0, behind = 0;
  for (EDGE const* edge : lost) {
    QELposition const start = edge_start_pos(edge), end = edge_end_pos(edge);
    double const from = path.foot_param(start), to = path.foot_param(end);
    if ((from < t) == (to < t)) continue;
    QELvector const way = interpolate((t - from) / (to - from), start, end) - point;
    if (way.len() < reach && cross(way, inwards).len() < QELresfit) ++(dot(way, inwards) < 0.0 ? before : behind);
  }
  if (behind % 2 != 0) return false;
  return before % 2 != 0 ? std::optional(true) : std::nullopt;
}

// Whether the edge lies on the same line or circle as the blended one, or on a line beside that, with nothing between.
bool is_across_a_gap(asked_blend const& asked, EDGE const* edge, std::vector<EDGE const*> const& lost) {
  curve const& path = asked.path->equation();
  std::optional<QELvector> const beside = offset_beyond_an_end(asked, edge);
  QELvector const offset = beside.value_or(QELvector(0.0, 0.0, 0.0));
  auto const foot_of = [&](QELposition const& point) { return path.eval_position(path.foot_param(point)) + offset; };
  std::array const ends{edge_start_pos(edge), edge_end_pos(edge)};
  bool const is_parallel =
      std::ranges::all_of(std::array{edge_mid_pos(edge), ends[0], ends[1]},
                          [&](auto const& point) { return distance(foot_of(point), point) < QELresfit; });
  if (!is_parallel && !beside) return false;
  QELposition between;
  double least = std::numeric_limits<double>::max();
  for (blend_end const end : {at_start, at_end}) {
    QELposition const from = path.eval_position(asked.end_param(end)) + offset;
    for (QELposition const& to : ends) {
      if (distance(from, to) < least) least = distance(from, to), between = foot_of(interpolate(0.5, from, to));
    }
  }
  auto const passes = [&](EDGE const* other) { return closest_point_on_edge(other, between).distance < QELresfit; };
  if (least < QELresfit) return false;
  // What stands on the line there, as a rib does, ends the blend like a gap.
  bool const is_left = is_on_body(asked.body, between, QELresfit);
  if (is_left && offset.len() < QELresfit) return is_parallel;
  if (is_left || std::ranges::any_of(lost, passes)) return false;
  if (offset.len() < QELresfit) return is_parallel;
  std::optional<bool> const was_there = was_on_face(asked, between, normalise(offset), lost);
  return was_there ? !*was_there : is_parallel && !is_cut_at(asked, between) && !lies_before_new_face(asked, between);
}

QELposition near_beginning(asked_blend const& asked, EDGE const* edge) {
  constexpr double near_start = 0.1;
  QELposition const from = asked.path->equation().eval_position(asked.edge_range.mid_pt());
  bool const starts_nearer = distance(edge_start_pos(edge), from) < distance(edge_end_pos(edge), from);
  return edge_param_pos(edge, edge->param_range().interpolate(starts_nearer ? near_start : 1.0 - near_start));
}

// Whether the edge is still there where it begins, as seen from the blend. Another blend may have cut off its far end.
bool begins_as_before(asked_blend const& asked, EDGE const* edge) {
  return is_on_body(asked.body, near_beginning(asked, edge), QELresfit);
}

// Whether the other blend goes along the same straight line and is nearer to that place, as beyond a channel. Its face
// may then be on one surface with that of this blend.
bool is_nearer_in_line(asked_blend const& asked, asked_blend const& other, QELposition const& place) {
  curve const &path = asked.path->equation(), &next = other.path->equation();
  if (!is_straight(&path) || !is_straight(&next)) return false;
  auto const is_in_line = [&](double t) {
    QELposition const point = next.eval_position(t);
    return same_point(path.eval_position(path.foot_param(point)), point, QELresfit);
  };
  auto const nearest_on = [&](asked_blend const& blend) {
    curve const& line = blend.path->equation();
    return line.eval_position(blend.edge_range.clamp(line.foot_param(place)));
  };
  return is_in_line(other.edge_range.start_pt()) && is_in_line(other.edge_range.end_pt()) &&
         distance(nearest_on(other), place) < distance(nearest_on(asked), place);
}

// Whether only another blend has come to where the edge begins.
bool is_for_another(std::vector<asked_blend> const& request, asked_blend const& asked, EDGE const* edge) {
  QELposition const place = near_beginning(asked, edge);
  auto const may_take = [&](asked_blend const& other) {
    return &other != &asked && may_reach(other, place, reach_allowance);
  };
  auto const takes_in_line = [&](asked_blend const& other) {
    return may_take(other) && is_nearer_in_line(asked, other, place);
  };
  return std::ranges::any_of(request, may_take) && !is_cut_at(asked, place) &&
         (std::ranges::any_of(request, takes_in_line) || !has_run_on_to(asked, place));
}

// Whether the blend goes on into that of a round corner at that end beyond which the edge lies, and so runs on over
// nothing.
bool turns_before(std::vector<asked_blend> const& request, asked_blend const& asked, EDGE const* edge) {
  double const t = asked.path->equation().foot_param(edge_mid_pos(edge), asked.edge_range.mid_pt());
  auto const away = [&](blend_end end) { return std::abs(asked.end_param(end) - t); };
  APOINT const* const nearer = away(at_start) < away(at_end) ? asked.end_points.start : asked.end_points.end;
  return std::ranges::any_of(request, [&](asked_blend const& other) {
    return &other != &asked && !is_straight(&other.path->equation()) &&
           (other.end_points.start == nearer || other.end_points.end == nearer);
  });
}

bool ends_at(asked_blend const& asked, EDGE const* edge) {
  return std::ranges::any_of(vertices_of(edge), [&](VERTEX const* vertex) {
    APOINT const* const point = vertex->geometry().get();
    return point == asked.end_points.start || point == asked.end_points.end;
  });
}

bool is_lost(EDGE const* edge) { return edge->start()->is_lost() && edge->end()->is_lost(); }

// Of an edge that leads on from one of the request.
std::optional<QELposition> place_lost_on_next(std::vector<asked_blend> const& request, own_geometry const& own,
                                              EDGE const* edge, std::vector<EDGE const*> const& lost) {
  // Most of them have only been cut short.
  auto const passes = [&](asked_blend const& asked) {
    return passes_an_arc(request, asked, edge) && !is_on_body(asked.body, edge_mid_pos(edge), QELresfit);
  };
  if (!is_linear_edge(edge) && is_lost(edge) && std::ranges::any_of(request, passes)) return edge_mid_pos(edge);
  VERTEX const* const beyond = own.has(edge->start()) ? edge->end() : edge->start();
  if (own.has(beyond) || !beyond->is_lost()) return std::nullopt;
  for (asked_blend const& asked : request) {
    std::optional<QELposition> const deepest = deepest_place_passed(request, asked, edge, lost);
    if (deepest) return deepest;
  }
  // A blend that does not end there may still have come across a gap.
  auto const takes = [&](asked_blend const& asked) {
    return !ends_at(asked, edge) && is_across_a_gap(asked, edge, lost) && !begins_as_before(asked, edge) &&
           !is_for_another(request, asked, edge);
  };
  return std::ranges::any_of(request, takes) ? std::optional(edge_mid_pos(edge)) : std::nullopt;
}

}  // namespace

std::optional<QELposition> edge_lost_across_a_gap(std::vector<asked_blend> const& request, own_geometry const& own) {
  std::vector<EDGE const*> lost;
  for (ENTITY const* entity : entities_lost_in_board()) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (edge && edge->geometry() && !parts_nothing(edge)) lost.push_back(edge);
  }
  for (EDGE const* edge : lost) {
    if (own.has(edge)) continue;
    if (own.has(edge->start()) || own.has(edge->end())) {
      if (std::optional<QELposition> const place = place_lost_on_next(request, own, edge, lost)) return place;
      continue;
    }
    // A fillet that has run on past a lower rib meets others beyond that, too.
    auto const takes = [&](asked_blend const& asked) {
      bool const may_not_run_on = asked.kind != asked_blend::shape::other || is_convex(asked);
      return may_not_run_on && (is_across_a_gap(asked, edge, lost) || passes_a_corner(request, asked, edge, lost)) &&
             !begins_as_before(asked, edge) &&
             !(is_convex(asked) ? is_for_another(request, asked, edge) : turns_before(request, asked, edge));
    };
    if (std::ranges::any_of(request, takes)) return edge_mid_pos(edge);
  }
  return std::nullopt;
}

}  // namespace qel
