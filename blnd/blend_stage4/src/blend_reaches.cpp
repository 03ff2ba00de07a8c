#include "blnd/blend_stage4/src/blend_reaches.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <utility>

#include "blnd/blend_stage4/src/blend_trial.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/box_tree.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

// Where faces are too narrow or bend away, a ball lies farther from the edge than between the two surfaces.
constexpr double allowance = 2.0;
// Towards an end where the faces lean away from each other, until no ball rests on both.
constexpr double widening = 2.0;

std::optional<double> reach_at(asked_blend asked, double share) {
  if (asked.kind == asked_blend::shape::round) asked.sizes = {asked.largest_radius, asked.largest_radius};
  std::optional<asked_section> const at = section_of(asked, asked.edge_range.interpolate(share));
  std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
  if (!place) return std::nullopt;
  bool const round = asked.kind == asked_blend::shape::round;
  double const reach = std::max(place->reach_from(at->root), round ? distance(at->root, place->centre) : 0.0);
  std::optional<blend_place> const other_place =
      asked.perhaps_by_offsets ? chamfer_place_by_offsets(asked, *at) : std::nullopt;
  return other_place ? std::max(reach, other_place->reach_from(at->root)) : reach;
}

// A patch may take up what its blends leave to it, but not what a stop leaves.
double longest_setback(asked_blend const& asked) {
  curve const& path = asked.path->equation();
  auto const left_to_a_patch = [&](double stop_angle, double from, double to) {
    return stop_angle > 0.0 ? 0.0 : std::abs(path.length(from, to));
  };
  QELinterval const &edge = asked.edge_range, &blend = asked.blend_range;
  return std::max(left_to_a_patch(asked.stop_angles.start, edge.start_pt(), blend.start_pt()),
                  left_to_a_patch(asked.stop_angles.end, blend.end_pt(), edge.end_pt()));
}

bool is_beside(asked_blend const& asked, QELposition const& point, double reach) {
  curve const& path = asked.path->equation();
  QELinterval const& range = asked.edge_range;
  std::array const places{range.clamp(path.foot_param(point, range.mid_pt())), range.start_pt(), range.end_pt()};
  return std::ranges::any_of(places, [&](double t) { return distance(path.eval_position(t), point) < reach; });
}

// Where a blend has run on, the body goes on beside it. `path_at` gives the path at shares of its length.
template <class PathAt>
bool is_beside_body(BODY const* body, PathAt path_at, double length, double reach) {
  constexpr double most_steps = 30.0;
  double const steps = std::min(std::ceil(length / reach), most_steps);
  for (double step = 1.0; step < steps; ++step) {
    QELposition const point = path_at(step / steps);
    auto const is_near = [&](FACE const* face) { return distance(find_cls_ptto_face(point, face), point) < reach; };
    if (std::ranges::none_of(faces_near(body, {point, point}, reach), is_near)) return false;
  }
  return true;
}

bool is_new(ENTITY const* entity) { return entity->bulletin_type() == CREATE_BULLETIN; }

// Whether a fillet still lies in a corner there, between its own faces or others that close in on it from these.
bool is_in_a_corner(asked_blend const& asked, double t, double reach) {
  constexpr double least_likeness =
      0.7;  // to the side of a face that bends away from its own line by half a right angle
  std::optional<asked_section> const at = section_of(asked, t);
  if (!at) return false;
  std::vector<FACE*> const near = faces_near(asked.body, {at->root, at->root}, reach);
  return std::ranges::all_of(std::array{left_side, right_side}, [&](blend_side side) {
    QELunit_vector const normal = foot_on_support(asked, *at, side, at->root).normal;
    return std::ranges::any_of(near, [&](FACE const* face) {
      if (is_new(face) && is_new(face->geometry())) return false;
      QELposition const nearest = find_cls_ptto_face(at->root, face);
      QELvector const way = nearest - at->root;
      return way.len() < reach && dot(way, normal) > -QELresfit &&
             dot(sg_get_face_normal(face, nearest), normal) > least_likeness;
    });
  });
}

bool is_straight_past(asked_blend const& asked, blend_end end, QELposition const& point, double reach) {
  curve const& path = asked.path->equation();
  double const t = asked.end_param(end);
  QELposition const from = path.eval_position(t);
  QELunit_vector const onwards = end == at_start ? -path.eval_direction(t) : path.eval_direction(t);
  QELvector const offset = point - from;
  double const along = dot(offset, onwards);
  // A fillet always has its floor beside it, even where it has left its wall. So farther on it needs another one.
  constexpr double farthest_on_floor = 2.0;
  if (fillets_end_with_their_wall() && !is_convex(asked) && along > farthest_on_floor * reach &&
      !is_in_a_corner(asked, path.foot_param(point), reach))
    return false;
  return along > 0.0 && cross(offset, onwards).len() < reach &&
         is_beside_body(
             asked.body, [&](double share) { return from + share * along * onwards; }, along, reach);
}

// On the rest of the circle of which the edge is an arc, but nearer to this end than to the other.
bool is_round_past(asked_blend const& asked, blend_end end, QELposition const& point, double reach) {
  curve const& path = asked.path->equation();
  if (!is_ellipse(&path)) return false;
  double const from = asked.end_param(end), to = path.foot_param(point, asked.edge_range.mid_pt());
  if (end == at_start ? to >= from : to <= from) return false;
  return distance(path.eval_position(to), point) < reach &&
         is_beside_body(
             asked.body, [&](double share) { return path.eval_position(std::lerp(from, to, share)); },
             std::abs(path.length(from, to)), reach);
}

bool is_past_an_end(asked_blend const& asked, QELposition const& point, double reach) {
  return std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
    return is_straight_past(asked, end, point, reach) || is_round_past(asked, end, point, reach);
  });
}

// What the edges of a request and their ends lie on. Most blends take nothing else away.
class own_geometry {
 public:
  explicit own_geometry(std::vector<asked_blend> const& request) {
    parts_.reserve(3 * request.size());
    for (asked_blend const& asked : request) {
      parts_.emplace_back(asked.path, asked.edge_range);
      for (APOINT const* end : {asked.end_points.start, asked.end_points.end})
        parts_.emplace_back(end, QELinterval(0.0, 0.0));
    }
    std::ranges::sort(parts_, {}, &part::first);
  }

  bool has(VERTEX const* vertex) const { return has(vertex->geometry().get(), 0.0); }
  // Another edge may lie on the same curve. But one within the range is what an earlier blend has left of it.
  bool has(EDGE const* edge) const { return has(edge->geometry().get(), edge->curve_range().mid_pt()); }

 private:
  using part = std::pair<ENTITY const*, QELinterval>;
  bool has(ENTITY const* geometry, double t) const {
    return std::ranges::any_of(std::ranges::equal_range(parts_, geometry, {}, &part::first),
                               [&](part const& each) { return each.second.clamp(t) == t; });
  }

  std::vector<part> parts_;
};

struct lost_place {
  QELposition point;
  bool tolerant;
};

std::vector<lost_place> places_lost_beside(own_geometry const& own) {
  std::vector<lost_place> places;
  for (ENTITY const* entity : entities_lost_in_board()) {
    if (VERTEX const* const vertex = entity_cast<VERTEX>(entity); vertex && vertex->geometry() && !own.has(vertex))
      places.push_back({vertex->position(), is_TVERTEX(vertex)});
    if (EDGE const* const edge = entity_cast<EDGE>(entity); edge && edge->geometry() && !own.has(edge))
      places.push_back({edge_mid_pos(edge), is_TEDGE(edge)});
  }
  return places;
}

// A feature that stands in the strip that a blend replaces goes with it, however far it reaches. What it stands on does
// not, and so the edges of that are looked at from end to end.
std::vector<lost_place> places_lost_beside_features(own_geometry const& own) {
  auto const is_of_feature = [](EDGE const* edge) {
    return std::ranges::all_of(faces_of(edge), [](FACE const* face) { return face->geometry()->is_lost(); });
  };
  std::vector<lost_place> places;
  for (ENTITY const* entity : entities_lost_in_board()) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge || !edge->geometry() || own.has(edge) || is_of_feature(edge)) continue;
    for (double const share : {0.0, 0.5, 1.0})
      places.push_back({edge_param_pos(edge, edge->param_range().interpolate(share)), is_TEDGE(edge)});
  }
  return places;
}

// Whether a fillet between planes comes that far from its edge, as its ball touches them before.
bool ends_before(asked_blend const& asked, QELvector const& offset) {
  std::optional<asked_section> const at = section_of(asked, asked.edge_range.mid_pt());
  std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
  if (!place || is_convex(asked)) return false;
  return std::ranges::any_of(std::array{place->contacts.left, place->contacts.right}, [&](QELposition const& contact) {
    QELvector const across = contact - at->root;
    return dot(offset, across) > across % across + QELresfit * across.len();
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
  bool const may_be_met = offset.len() < allowance * width_at(asked, middle) &&
                          !plane_supports(asked).hide(near, QELresfit) && !ends_before(asked, offset);
  return may_be_met ? std::optional(offset) : std::nullopt;
}

// Whether a new face there goes on along the straight edge, as far from the line of that as the blend may come.
bool has_run_on_to(asked_blend const& asked, QELposition const& point) {
  curve const& path = asked.path->equation();
  double const t = asked.edge_range.mid_pt(), reach = width_at(asked, t);
  QELposition const root = path.eval_position(t);
  QELvector const along = path.eval_position(path.foot_param(point)) - root;
  return std::isfinite(reach) &&
         std::ranges::any_of(faces_near(asked.body, {point, point}, reach), [&](FACE const* face) {
           if (!is_new(face) || !is_new(face->geometry())) return false;
           QELposition const there = find_cls_ptto_face(point, face) - along;
           surface_foot const foot = face->geometry()->equation().find_foot(there, NULL_REF, {.params = false});
           return distance(there, root) < reach && distance(foot.point, there) < QELresfit;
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
  double const t = path.foot_param(point), reach = allowance * width_at(asked, asked.edge_range.mid_pt());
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

// Whether the blend has passed the whole of an arc that bends away from it where its edge ends, as a bore does, and has
// come to what lies beyond that. A relief ends on the line of the edge, or before it.
bool passes_an_arc(std::vector<asked_blend> const& request, asked_blend const& asked, EDGE const* edge) {
  curve const& path = asked.path->equation();
  if (!is_straight(&path)) return false;
  auto const offset = [&](QELposition const& point) { return point - path.eval_position(path.foot_param(point)); };
  QELposition root = edge_start_pos(edge), beyond = edge_end_pos(edge);
  if (offset(beyond).len() < offset(root).len()) std::swap(root, beyond);
  QELvector const deepest = offset(edge_mid_pos(edge));
  double const share = dot(offset(beyond), deepest) / deepest.len_sq(), margin = QELresfit / deepest.len();
  if (offset(root).len() > QELresfit || share < margin || share > 1.0 - margin) return false;

  QELinterval const& range = asked.edge_range;
  double const from = path.foot_param(root), to = path.foot_param(beyond);
  auto const takes = [&](asked_blend const& other) { return &other != &asked && may_reach(other, beyond, allowance); };
  return (from < range.mid_pt() ? to < range.start_pt() : to > range.end_pt()) && std::ranges::none_of(request, takes);
}

// Whether the arc is all that is left of a circle, and the most of it, and nothing stands beside that within reach, as
// at the end of a shaft. Whatever has cut into that, its rim is blended as if it had been whole.
bool is_rim_of_a_disc(asked_blend const& asked, ellipse const& circle, std::vector<EDGE const*> const& lost) {
  if (!is_convex(asked) || !circle.circular() || asked.edge_range.length() < 0.5 * circle.param_period()) return false;
  std::optional<asked_section> const at = section_of(asked, asked.edge_range.mid_pt());
  if (!at) return false;
  QELunit_vector const inwards = normalise(circle.centre - at->root);
  bool const left_is_end = dot(at->across.left, inwards) > dot(at->across.right, inwards);
  if (dot(left_is_end ? at->across.left : at->across.right, inwards) < QELresnor) return false;  // the mouth of a hole
  QELvector const up = left_is_end ? -at->across.right : -at->across.left;
  double const radius = circle.major_axis_length(), reach = width_at(asked, asked.edge_range.mid_pt());
  auto const height_of = [&](QELposition const& point) { return dot(point - circle.centre, up); };
  auto const out_of_wall = [&](QELposition const& point) {
    return cross(point - circle.centre, circle.normal).len() - radius;
  };
  auto const is_other_piece = [&](EDGE const* edge) {
    std::array const points{edge_start_pos(edge), edge_mid_pos(edge), edge_end_pos(edge)};
    return edge->geometry() != asked.path && std::ranges::all_of(points, [&](auto const& point) {
             return std::abs(height_of(point)) < QELresfit && std::abs(out_of_wall(point)) < QELresfit;
           });
  };
  auto const stands_beside = [&](QELposition const& point) {
    double const height = height_of(point), out = out_of_wall(point);
    return (height > QELresfit && out > -reach) || (out > QELresfit && height > -reach);
  };
  auto const comes_beside = [&](EDGE const* edge) {
    return edge->geometry() &&
           (stands_beside(edge_start_pos(edge)) || stands_beside(edge_mid_pos(edge)) || is_other_piece(edge));
  };
  return std::ranges::none_of(lost, comes_beside) && std::ranges::none_of(edges_of(asked.body), comes_beside);
}

// An edge that leads on from the end of an arc, inside its circle, ends the blend up to where it is nearest to the
// centre. A blend that has passed that place takes the rest of the edge, too, and the corner beyond.
std::optional<QELposition> deepest_place_passed(std::vector<asked_blend> const& request, asked_blend const& asked,
                                                EDGE const* next, std::vector<EDGE const*> const& lost) {
  curve const& path = asked.path->equation();
  auto const is_end = [&](VERTEX const* vertex) {
    APOINT const* const point = vertex->geometry().get();
    return point == asked.end_points.start || point == asked.end_points.end;
  };
  if (!is_ellipse(&path) || !(is_end(next->start()) || is_end(next->end()))) return std::nullopt;
  auto const& circle = as<ellipse>(path);
  std::array const ends{edge_start_pos(next), edge_end_pos(next)};
  QELposition const deepest = closest_point_on_edge(next, circle.centre).position;
  auto const rules_it_out = [&](QELposition const& end) {
    return std::abs(dot(end - circle.centre, circle.normal)) > QELresfit || same_point(deepest, end, QELresfit);
  };
  auto const takes = [&](asked_blend const& other) { return &other != &asked && may_reach(other, deepest, 1.0); };
  if (std::ranges::any_of(ends, rules_it_out) || std::ranges::any_of(request, takes)) return std::nullopt;
  if (is_on_body(asked.body, deepest, QELresfit) || is_rim_of_a_disc(asked, circle, lost)) return std::nullopt;
  return deepest;
}

// The next walls may lead further in up to their ends, and this one beyond them back out, from its beginning or from
// some place on it. A blend that has passed that place takes the rest of it along, too, and whatever it leads to.
bool passes_a_corner(std::vector<asked_blend> const& request, asked_blend const& asked, EDGE const* edge,
                     std::vector<EDGE const*> const& lost) {
  curve const& path = asked.path->equation();
  if (!is_ellipse(&path) || !is_convex(asked) || !is_linear_edge(edge) || !edge->start()->is_lost() ||
      !edge->end()->is_lost())
    return false;
  auto const& circle = as<ellipse>(path);
  auto const is_in_plane = [&](EDGE const* wall) {
    return std::ranges::all_of(vertices_of(wall), [&](VERTEX const* vertex) {
      return std::abs(dot(vertex->position() - circle.centre, circle.normal)) < QELresfit;
    });
  };
  if (!is_in_plane(edge)) return false;
  auto const is_deepest_at = [&](EDGE const* wall, VERTEX const* vertex) {
    return same_point(closest_point_on_edge(wall, circle.centre).position, vertex->position(), QELresfit);
  };
  auto const walls_lead_in_to = [&](VERTEX const* vertex) {
    EDGE const* last = edge;
    for (std::size_t passed = 0; passed <= lost.size(); ++passed) {
      auto const leads_here = [&](EDGE const* wall) {
        return wall != last && is_linear_edge(wall) && (wall->start() == vertex || wall->end() == vertex) &&
               is_in_plane(wall) && is_deepest_at(wall, vertex);
      };
      auto const wall = std::ranges::find_if(lost, leads_here);
      if (wall == lost.end()) return false;
      last = *wall;
      vertex = last->start() == vertex ? last->end() : last->start();
      for (blend_end const end : {at_start, at_end}) {
        if (same_point(path.eval_position(asked.end_param(end)), vertex->position())) return true;
      }
    }
    return false;
  };
  bool const from_start = walls_lead_in_to(edge->start());
  // The bottom of a keyway leads back to the other end of the arc.
  if (from_start == walls_lead_in_to(edge->end())) return false;
  VERTEX const* const beyond = from_start ? edge->end() : edge->start();
  // A part of a request asks for some of its blends again, and none of them is another one.
  auto const takes = [&](asked_blend const& other) {
    bool const is_same = other.path == asked.path && other.edge_range == asked.edge_range;
    return !is_same && may_reach(other, beyond->position(), 1.0);
  };
  return !is_deepest_at(edge, beyond) && std::ranges::none_of(request, takes);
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
    return &other != &asked && may_reach(other, place, allowance);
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

// Where a convex blend has run on below a gap, or a fillet over a rib, it may not take the next edge beyond that, too.
std::optional<QELposition> edge_lost_across_a_gap(std::vector<asked_blend> const& request, own_geometry const& own) {
  std::vector<EDGE const*> lost;
  for (ENTITY const* entity : entities_lost_in_board()) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (edge && edge->geometry() && !parts_nothing(edge)) lost.push_back(edge);
  }
  for (EDGE const* edge : lost) {
    if (own.has(edge)) continue;
    if (own.has(edge->start()) || own.has(edge->end())) {
      // Most of them have only been cut short.
      bool const is_lost_arc = !is_linear_edge(edge) && edge->start()->is_lost() && edge->end()->is_lost();
      auto const passes = [&](asked_blend const& asked) {
        return passes_an_arc(request, asked, edge) && !is_on_body(asked.body, edge_mid_pos(edge), QELresfit);
      };
      if (is_lost_arc && std::ranges::any_of(request, passes)) return edge_mid_pos(edge);
      VERTEX const* const beyond = own.has(edge->start()) ? edge->end() : edge->start();
      if (own.has(beyond) || !beyond->is_lost()) continue;
      for (asked_blend const& asked : request) {
        std::optional<QELposition> const deepest = deepest_place_passed(request, asked, edge, lost);
        if (deepest) return deepest;
      }
      // A blend that does not end there may still have come across a gap.
      auto const takes = [&](asked_blend const& asked) {
        return !ends_at(asked, edge) && is_across_a_gap(asked, edge, lost) && !begins_as_before(asked, edge) &&
               !is_for_another(request, asked, edge);
      };
      if (std::ranges::any_of(request, takes)) return edge_mid_pos(edge);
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

constexpr double rough_slack = 0.25;  // for what bulges out between the corners, and for caps
constexpr std::array along_an_edge{0.0, 0.25, 0.5, 0.75, 1.0};

// The boundaries of the faces that have come with the blends. Others may be new as parts of an old one, even with a
// copy of its surface.
std::vector<EDGE const*> edges_of_new_faces() {
  std::vector<FACE const*> made, old;
  for (ENTITY const* entity : entities_changed_in_board()) {
    FACE const* const face = entity_cast<FACE>(entity);
    if (!face || !face->loop() || !face->geometry()) continue;
    bool const is_new =
        face->bulletin_type() == CREATE_BULLETIN && face->geometry()->bulletin_type() == CREATE_BULLETIN;
    (is_new ? made : old).push_back(face);
  }
  std::vector<EDGE const*> edges;
  for (FACE const* face : made) {
    auto const is_whole = [&](FACE const* other) {
      return same_surfaces(face->geometry()->equation(), face->sense() == REVERSED, other->geometry()->equation(),
                           other->sense() == REVERSED);
    };
    if (std::ranges::any_of(old, is_whole)) continue;
    for (EDGE const* edge : edges_of(face)) {
      if (edge->geometry()) edges.push_back(edge);
    }
  }
  return edges;
}

// Whether no plane parts the point from the others.
bool is_within_hull(std::vector<QELposition> const& corners, QELposition const& point, double tolerance) {
  constexpr int most_steps = 100;
  if (corners.empty()) return false;
  QELposition nearest = corners.front();
  for (int step = 0; step < most_steps; ++step) {
    QELvector const towards = point - nearest;
    if (towards.len() < tolerance) return true;
    auto const height = [&](QELposition const& corner) { return dot(corner - nearest, towards); };
    QELposition const& farthest = *std::ranges::max_element(corners, {}, height);
    if (dot(point - farthest, towards) > tolerance * towards.len()) return false;
    QELvector const way = farthest - nearest;
    nearest += std::clamp(dot(towards, way) / std::max(way.len_sq(), QELresmch), 0.0, 1.0) * way;
  }
  return true;
}

bool bends_away_through(unlisted_neighbour const& neighbour, QELposition const& point) {
  if (!neighbour.may_bend_away) return false;
  curve const& path = neighbour.path->equation();
  double const t = neighbour.range.clamp(path.foot_param(point, neighbour.range.mid_pt()));
  return same_point(path.eval_position(t), point, QELresfit);
}

class blend_reaches {
 public:
  explicit blend_reaches(std::vector<asked_blend> const& request);

  std::optional<QELposition> first_beyond(std::vector<lost_place> const& places,
                                          std::vector<unlisted_neighbour> const& neighbours) const;
  std::optional<QELposition> first_made_beyond() const;

 private:
  struct reach {
    asked_blend const* blend;
    double distance;
    double usual_distance;  // without what an end may add at which no ball rests on both faces
    plane_supports supports;
    bool fills;  // and takes nothing away
  };

  bool is_outside_body(QELposition const& point) const;
  bool include_beside(QELposition const& point) const;
  // Whether one of the blends beside the point may take it; none where there are none.
  std::optional<bool> is_taken_beside(QELposition const& point) const;
  // Whether the edge ends before it comes beside the point, and another one goes on in line there and comes nearer.
  // That one tells.
  bool is_left_to_next(asked_blend const& asked, QELposition const& point) const;
  bool include_past_an_end(QELposition const& point) const;
  bool include_under_new_faces(QELposition const& point, double slack) const;

  std::vector<reach> reaches_;
  box_tree near_edges_;
  std::vector<EDGE const*> round_new_faces_ = edges_of_new_faces();
  mutable std::optional<solid_classifier> whole_body_;  // once it is asked for
  double least_change_;
  bool known_ = true;
};

blend_reaches::blend_reaches(std::vector<asked_blend> const& request) : least_change_(least_change(request)) {
  std::vector<QELbox> boxes;
  for (asked_blend const& asked : request) {
    double farthest = 0.0;
    bool widens = false;
    for (double const share : {0.01, 0.5, 0.99}) {  // The faces may be tangent at an end.
      std::optional<double> const reach = reach_at(asked, share);
      widens = widens || !reach;
      farthest = std::max(farthest, reach.value_or(0.0));
    }
    known_ = farthest > 0.0;
    if (!known_) return;
    double const usual = allowance * farthest + longest_setback(asked);
    if (widens) farthest *= widening;
    reaches_.push_back({&asked, allowance * farthest + longest_setback(asked), usual, plane_supports(asked),
                        !is_convex(asked) && section_of(asked, asked.edge_range.mid_pt())});
    boxes.push_back(enlarge_box(asked.path->equation().bound(asked.edge_range), reaches_.back().distance));
  }
  near_edges_ = box_tree(boxes);
}

bool blend_reaches::is_outside_body(QELposition const& point) const {
  if (!whole_body_) whole_body_.emplace(faces_of(reaches_.front().blend->body));
  return whole_body_->classify(point) == point_outside;
}

bool blend_reaches::include_beside(QELposition const& point) const {
  return std::ranges::any_of(near_edges_.overlapping(QELbox(point, point)),
                             [&](int i) { return is_beside(*reaches_[i].blend, point, reaches_[i].distance); });
}

std::optional<bool> blend_reaches::is_taken_beside(QELposition const& point) const {
  std::optional<bool> taken, is_gone;
  auto const is_outside = [&] {
    if (!is_gone) is_gone = is_outside_body(point);
    return *is_gone;
  };
  for (int i : near_edges_.overlapping(QELbox(point, point))) {
    auto const& [blend, distance, usual, supports, fills] = reaches_[i];
    if (!is_beside(*blend, point, distance) || is_left_to_next(*blend, point)) continue;
    taken = !supports.hide(point, QELresfit) &&
            (usual == distance || is_beside(*blend, point, usual) || include_under_new_faces(point, rough_slack)) &&
            !(fills && is_outside());
    if (*taken) break;
  }
  return taken;
}

bool blend_reaches::is_left_to_next(asked_blend const& asked, QELposition const& point) const {
  curve const& path = asked.path->equation();
  double const foot = path.foot_param(point, asked.edge_range.mid_pt()), t = asked.edge_range.clamp(foot);
  if (t == foot) return false;
  QELposition const end = path.eval_position(t);
  return std::ranges::any_of(near_edges_.overlapping(QELbox(end, end)), [&](int i) {
    asked_blend const& other = *reaches_[i].blend;
    if (other.path == asked.path) return false;
    curve const& next = other.path->equation();
    auto const nearest_to = [&](QELposition const& place) {
      return other.edge_range.clamp(next.foot_param(place, other.edge_range.mid_pt()));
    };
    double const at = nearest_to(end);
    return same_point(next.eval_position(at), end, QELresfit) &&
           biparallel(next.eval_direction(at), path.eval_direction(t), QELresnor) &&
           distance(next.eval_position(nearest_to(point)), point) < distance(end, point) - QELresfit;
  });
}

// Beside one blend, and behind its faces, may be past the end of another.
bool blend_reaches::include_past_an_end(QELposition const& point) const {
  return std::ranges::any_of(reaches_, [&](reach const& each) {
    return !is_beside(*each.blend, point, each.distance) && is_past_an_end(*each.blend, point, each.distance);
  });
}

// What a blend takes away past an end lies between its edge, carried on as far as its faces go, and those.
bool blend_reaches::include_under_new_faces(QELposition const& point, double slack) const {
  std::vector<QELposition> on_faces;
  for (EDGE const* edge : round_new_faces_) {
    for (double const share : along_an_edge)
      on_faces.push_back(edge_param_pos(edge, edge->param_range().interpolate(share)));
  }
  std::vector<QELposition> corners = on_faces;
  double farthest = 0.0;
  for (auto const& [blend, reach, usual, supports, fills] : reaches_) {
    farthest = std::max(farthest, reach);
    curve const& path = blend->path->equation();
    for (double const share : along_an_edge)
      corners.push_back(path.eval_position(blend->edge_range.interpolate(share)));
    for (QELposition const& made : on_faces) {
      QELposition const opposite = path.eval_position(path.foot_param(made, blend->edge_range.mid_pt()));
      if (distance(made, opposite) < reach) corners.push_back(opposite);
    }
  }
  return is_within_hull(corners, point, slack * farthest);
}

std::optional<QELposition> blend_reaches::first_beyond(std::vector<lost_place> const& places,
                                                       std::vector<unlisted_neighbour> const& neighbours) const {
  constexpr double hardly = 0.01;
  if (!known_) return std::nullopt;
  for (auto const& [point, tolerant] : places) {
    // The last looks at every blend, and most edges are gone only since they were cut short.
    double const tolerance = tolerant ? QELresfit : least_change_;
    std::optional<bool> const taken = is_taken_beside(point);
    if (taken.value_or(false) || is_on_body(reaches_.front().blend->body, point, tolerance)) continue;
    // A ball that has rolled on over an older fillet takes a part of that, which stands in front of its wall.
    if (taken && include_under_new_faces(point, hardly)) continue;
    // So does an edge that goes on smoothly, but bends away from the wall.
    if (taken && std::ranges::any_of(neighbours, [&](auto const& next) { return bends_away_through(next, point); }))
      continue;
    if (!(include_past_an_end(point) && include_under_new_faces(point, rough_slack))) return point;
  }
  return std::nullopt;
}

std::optional<QELposition> blend_reaches::first_made_beyond() const {
  if (!known_) return std::nullopt;
  for (EDGE const* edge : round_new_faces_) {
    // A wall that is cut in two goes on in a new face, within its old edges or the rest of them.
    if (edge->bulletin_type() != CREATE_BULLETIN || edge->geometry()->bulletin_type() != CREATE_BULLETIN) continue;
    QELposition const point = edge_mid_pos(edge);
    if (!include_beside(point) && !include_past_an_end(point)) return point;
  }
  return std::nullopt;
}

// A chamfer that is wider than what it stands on cuts through the body below that, and touches neither of its faces.
std::optional<QELposition> place_of_chamfer_without_rest(std::vector<asked_blend> const& request) {
  auto const rests_at = [](asked_blend const& asked, double share) {
    std::optional<asked_section> const at = section_of(asked, asked.edge_range.interpolate(share));
    std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
    return !place || is_on_body(asked.body, place->contacts.left, QELresfit) ||
           is_on_body(asked.body, place->contacts.right, QELresfit);
  };
  for (asked_blend const& asked : request) {
    if (asked.kind != asked_blend::shape::chamfer_from_edge) continue;
    if (std::ranges::none_of(std::array{0.1, 0.5, 0.9}, [&](double share) { return rests_at(asked, share); }))
      return asked.path->equation().eval_position(asked.edge_range.mid_pt());
  }
  return std::nullopt;
}

// The wall at which an edge ends may be lower than the ball, which would take all that is behind it, too. A fillet
// takes nothing away, and what it covers there is under it.
std::optional<QELposition> place_lost_behind_an_end(std::vector<asked_blend> const& request) {
  double const tolerance = least_change(request);
  for (asked_blend const& asked : request) {
    for (QELposition const& point : asked.standing) {
      auto const may_take = [&](asked_blend const& other) {
        double const reach = allowance * width_at(other, other.edge_range.mid_pt());
        return (may_reach(other, point, allowance) || (&other != &asked && is_past_an_end(other, point, reach))) &&
               !plane_supports(other).hide(point, QELresfit);
      };
      if (!is_on_body(asked.body, point, tolerance) && std::ranges::none_of(request, may_take) && is_convex(asked))
        return point;
    }
  }
  return std::nullopt;
}

}  // namespace

std::optional<QELposition> place_lost_beyond(std::vector<asked_blend> const& request,
                                             std::vector<unlisted_neighbour> const& neighbours) {
  own_geometry const own(request);
  bool const removes_features =
      std::ranges::any_of(get_warnings(), [](int warning) { return warning == BL_FEATURE_REMOVED; });
  std::vector<lost_place> const places = removes_features ? places_lost_beside_features(own) : places_lost_beside(own);
  if (request.empty()) return std::nullopt;
  if (removes_features) {
    if (std::optional<QELposition> const place = place_of_chamfer_without_rest(request)) return place;
  }
  if (std::optional<QELposition> const place = edge_lost_across_a_gap(request, own)) return place;
  if (!removes_features) {
    if (std::optional<QELposition> const place = place_lost_behind_an_end(request)) return place;
  }
  blend_reaches const reaches(request);
  if (std::optional<QELposition> const lost = reaches.first_beyond(places, neighbours)) return lost;
  return reaches.first_made_beyond();
}

}  // namespace qel
