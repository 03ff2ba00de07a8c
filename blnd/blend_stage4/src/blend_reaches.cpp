#include "blnd/blend_stage4/src/blend_reaches.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"
#include "blnd/blend_stage4/src/changed_parts.hpp"
#include "blnd/blend_stage4/src/crossed_gaps.hpp"
#include "blnd/blend_stage4/src/lost_places.hpp"
#include "blnd/blend_stage4/src/places_left.hpp"
#include "blnd/blend_stage4/src/reach_past_ends.hpp"
#include "blnd/blend_stage4/src/unlisted_neighbours.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/box_tree.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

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

constexpr double rough_slack = 0.25;  // for what bulges out between the corners, and for caps
constexpr std::array along_an_edge{0.0, 0.25, 0.5, 0.75, 1.0};

// The boundaries of the faces that have come with the blends. Others may be new as parts of an old one, even with a
// copy of its surface.
std::vector<EDGE const*> edges_of_new_faces() {
  std::vector<FACE const*> made, old;
  for (ENTITY const* entity : entities_changed_in_board()) {
    FACE const* const face = entity_cast<FACE>(entity);
    if (!face || !face->loop() || !face->geometry()) continue;
    (is_new(face) && is_new(face->geometry()) ? made : old).push_back(face);
  }
  ENTITY_LIST edges;
  for (FACE const* face : made) {
    auto const is_whole = [&](FACE const* other) {
      return same_surfaces(face->geometry()->equation(), face->sense() == REVERSED, other->geometry()->equation(),
                           other->sense() == REVERSED);
    };
    if (std::ranges::any_of(old, is_whole)) continue;
    for (EDGE* edge : edges_of(face)) {
      if (edge->geometry()) edges.add(edge);
    }
  }
  std::vector<EDGE*> const found = edges.array<EDGE>();
  return {found.begin(), found.end()};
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
    QELposition const* farthest = &corners.front();
    double greatest = height(*farthest);
    for (QELposition const& corner : corners) {
      if (double const own = height(corner); own > greatest) {
        greatest = own;
        farthest = &corner;
      }
    }
    if (dot(point - *farthest, towards) > tolerance * towards.len()) return false;
    QELvector const way = *farthest - nearest;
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

  struct hull {
    std::vector<QELposition> corners;
    double farthest = 0.0;  // that any blend reaches
  };

  bool is_outside_body(QELposition const& point) const;
  bool include_beside(QELposition const& point) const;
  // Whether a blend reaches as far just there. It may do so nowhere else, as at the narrow end of an oblique hole's
  // mouth.
  bool include_where_farthest(QELposition const& point) const;
  // Whether one of the blends beside the point may take it; none where there are none. Says nothing of a point that is
  // still on the body.
  std::optional<bool> is_taken_beside(QELposition const& point, double tolerance) const;
  // Whether the edge ends before it comes beside the point, and another one goes on in line there and comes nearer.
  // That one tells.
  bool is_left_to_next(asked_blend const& asked, QELposition const& point) const;
  bool include_past_an_end(QELposition const& point) const;
  bool include_under_new_faces(QELposition const& point, double slack) const;
  hull hull_under_new_faces() const;

  std::vector<reach> reaches_;
  box_tree near_edges_;
  std::vector<EDGE const*> round_new_faces_ = edges_of_new_faces();
  mutable std::optional<solid_classifier> whole_body_;  // once it is asked for
  mutable std::optional<hull> under_new_faces_;         // the same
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
    double const usual = reach_allowance * farthest + longest_setback(asked);
    if (widens) farthest *= widening;
    reaches_.push_back({&asked, reach_allowance * farthest + longest_setback(asked), usual, plane_supports(asked),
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

bool blend_reaches::include_where_farthest(QELposition const& point) const {
  return std::ranges::any_of(reaches_, [&](reach const& each) {
    curve const& path = each.blend->path->equation();
    QELinterval const& range = each.blend->edge_range;
    double const t = range.clamp(path.foot_param(point, range.mid_pt()));
    std::optional<double> const here = reach_at(*each.blend, (t - range.start_pt()) / range.length());
    return here && distance(path.eval_position(t), point) < reach_allowance * *here;
  });
}

std::optional<bool> blend_reaches::is_taken_beside(QELposition const& point, double tolerance) const {
  std::optional<bool> taken, is_gone;
  // To see that a point is on the body, as most are, takes no look at the whole of it.
  auto const is_outside = [&] {
    if (!is_gone) is_gone = !is_on_body(reaches_.front().blend->body, point, tolerance) && is_outside_body(point);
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
  if (!under_new_faces_) under_new_faces_ = hull_under_new_faces();
  return is_within_hull(under_new_faces_->corners, point, slack * under_new_faces_->farthest);
}

blend_reaches::hull blend_reaches::hull_under_new_faces() const {
  std::vector<QELposition> on_faces;
  for (EDGE const* edge : round_new_faces_) {
    for (double const share : along_an_edge)
      on_faces.push_back(edge_param_pos(edge, edge->param_range().interpolate(share)));
  }
  hull found{on_faces};
  for (auto const& [blend, reach, usual, supports, fills] : reaches_) {
    found.farthest = std::max(found.farthest, reach);
    curve const& path = blend->path->equation();
    for (double const share : along_an_edge)
      found.corners.push_back(path.eval_position(blend->edge_range.interpolate(share)));
    for (QELposition const& made : on_faces) {
      QELposition const opposite = path.eval_position(path.foot_param(made, blend->edge_range.mid_pt()));
      if (distance(made, opposite) < reach) found.corners.push_back(opposite);
    }
  }
  return found;
}

std::optional<QELposition> blend_reaches::first_beyond(std::vector<lost_place> const& places,
                                                       std::vector<unlisted_neighbour> const& neighbours) const {
  constexpr double hardly = 0.01;
  if (!known_) return std::nullopt;
  for (auto const& [point, tolerant] : places) {
    // The last looks at every blend, and most edges are gone only since they were cut short.
    double const tolerance = tolerant ? QELresfit : least_change_;
    std::optional<bool> const taken = is_taken_beside(point, tolerance);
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
    if (!is_new(edge) || !is_new(edge->geometry())) continue;
    QELposition const point = edge_mid_pos(edge);
    if (!include_beside(point) && !include_past_an_end(point) && !include_where_farthest(point)) return point;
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
std::optional<QELposition> place_lost_behind_an_end(std::vector<asked_blend> const& request,
                                                    std::vector<unlisted_neighbour> const& neighbours) {
  double const tolerance = least_change(request);
  for (asked_blend const& asked : request) {
    for (QELposition const& point : asked.standing) {
      auto const may_take = [&](asked_blend const& other) {
        double const reach = reach_allowance * width_at(other, other.edge_range.mid_pt());
        return (may_reach(other, point, reach_allowance) ||
                (&other != &asked && is_past_an_end(other, point, reach))) &&
               !plane_supports(other).hide(point, QELresfit);
      };
      auto const is_passed = [&](unlisted_neighbour const& next) { return bends_away_through(next, point); };
      if (!is_on_body(asked.body, point, tolerance) && std::ranges::none_of(request, may_take) && is_convex(asked) &&
          std::ranges::none_of(neighbours, is_passed))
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
    if (std::optional<QELposition> const place = place_lost_behind_an_end(request, neighbours)) return place;
  }
  blend_reaches const reaches(request);
  if (std::optional<QELposition> const lost = reaches.first_beyond(places, neighbours)) return lost;
  return reaches.first_made_beyond();
}

}  // namespace qel
