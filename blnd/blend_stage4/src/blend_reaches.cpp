#include "blnd/blend_stage4/src/blend_reaches.hpp"

#include <algorithm>
#include <array>
#include <utility>

#include "blnd/blend_stage4/src/blend_trial.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/box_tree.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Where faces are too narrow or bend away, a ball lies farther from the edge than between the two surfaces.
constexpr double allowance = 2.0;

std::optional<double> reach_at(asked_blend asked, double share) {
  if (asked.kind == asked_blend::shape::round) asked.sizes = {asked.largest_radius, asked.largest_radius};
  std::optional<asked_section> const at = section_of(asked, asked.edge_range.interpolate(share));
  std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
  if (!place) return std::nullopt;
  bool const round = asked.kind == asked_blend::shape::round;
  return std::max(place->reach_from(at->root), round ? distance(at->root, place->centre) : 0.0);
}

// A patch may take up what its blends leave to it.
double longest_setback(asked_blend const& asked) {
  curve const& path = asked.path->equation();
  return std::max(std::abs(path.length(asked.edge_range.start_pt(), asked.blend_range.start_pt())),
                  std::abs(path.length(asked.blend_range.end_pt(), asked.edge_range.end_pt())));
}

bool is_beside(asked_blend const& asked, QELposition const& point, double reach) {
  curve const& path = asked.path->equation();
  QELinterval const& range = asked.edge_range;
  std::array const places{range.clamp(path.foot_param(point, range.mid_pt())), range.start_pt(), range.end_pt()};
  return std::ranges::any_of(places, [&](double t) { return distance(path.eval_position(t), point) < reach; });
}

bool is_straight_past_an_end(asked_blend const& asked, QELposition const& point, double reach) {
  curve const& path = asked.path->equation();
  return std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
    double const t = end == at_start ? asked.edge_range.start_pt() : asked.edge_range.end_pt();
    QELunit_vector const onwards = end == at_start ? -path.eval_direction(t) : path.eval_direction(t);
    QELvector const offset = point - path.eval_position(t);
    return dot(offset, onwards) > 0.0 && cross(offset, onwards).len() < reach;
  });
}

// What the edges of a request and their ends lie on. Most blends take nothing else away.
class own_geometry {
 public:
  explicit own_geometry(std::vector<asked_blend> const& request) {
    parts_.reserve(3 * request.size());
    for (asked_blend const& asked : request) {
      parts_.emplace_back(asked.path, asked.edge_range.mid_pt());
      for (APOINT const* end : {asked.end_points.start, asked.end_points.end}) parts_.emplace_back(end, 0.0);
    }
    std::ranges::sort(parts_);
  }

  bool has(VERTEX const* vertex) const { return has({vertex->geometry().get(), 0.0}); }
  // Another edge may lie on the same curve.
  bool has(EDGE const* edge) const { return has({edge->geometry().get(), edge->curve_range().mid_pt()}); }

 private:
  using part = std::pair<ENTITY const*, double>;
  bool has(part const& each) const { return std::ranges::binary_search(parts_, each); }

  std::vector<part> parts_;
};

std::vector<QELposition> places_lost_beside(own_geometry const& own) {
  std::vector<QELposition> places;
  for (ENTITY const* entity : entities_lost_in_board()) {
    if (VERTEX const* const vertex = entity_cast<VERTEX>(entity); vertex && vertex->geometry() && !own.has(vertex))
      places.push_back(vertex->position());
    if (EDGE const* const edge = entity_cast<EDGE>(entity); edge && edge->geometry() && !own.has(edge))
      places.push_back(edge_mid_pos(edge));
  }
  return places;
}

class blend_reaches {
 public:
  explicit blend_reaches(std::vector<asked_blend> const& request);

  std::optional<QELposition> first_beyond(std::vector<QELposition> const& places) const;

 private:
  struct reach {
    asked_blend const* blend;
    double distance;
  };

  bool include_beside(QELposition const& point) const;
  bool include_past_an_end(QELposition const& point) const;

  std::vector<reach> reaches_;
  box_tree near_edges_;
  bool known_ = true;
};

blend_reaches::blend_reaches(std::vector<asked_blend> const& request) {
  std::vector<QELbox> boxes;
  for (asked_blend const& asked : request) {
    double farthest = 0.0;
    for (double const share : {0.0, 0.5, 1.0}) {
      std::optional<double> const reach = reach_at(asked, share);
      known_ = known_ && reach;
      farthest = std::max(farthest, reach.value_or(0.0));
    }
    if (!known_) return;
    reaches_.push_back({&asked, allowance * farthest + longest_setback(asked)});
    boxes.push_back(enlarge_box(asked.path->equation().bound(asked.edge_range), reaches_.back().distance));
  }
  near_edges_ = box_tree(boxes);
}

bool blend_reaches::include_beside(QELposition const& point) const {
  return std::ranges::any_of(near_edges_.overlapping(QELbox(point, point)),
                             [&](int i) { return is_beside(*reaches_[i].blend, point, reaches_[i].distance); });
}

bool blend_reaches::include_past_an_end(QELposition const& point) const {
  return std::ranges::any_of(
      reaches_, [&](reach const& each) { return is_straight_past_an_end(*each.blend, point, each.distance); });
}

std::optional<QELposition> blend_reaches::first_beyond(std::vector<QELposition> const& places) const {
  if (!known_) return std::nullopt;
  for (QELposition const& place : places) {
    // The last looks at every blend, and most edges are gone only since they were cut short.
    if (include_beside(place) || is_on_body(reaches_.front().blend->body, place) || include_past_an_end(place))
      continue;
    return place;
  }
  return std::nullopt;
}

}  // namespace

std::optional<QELposition> place_lost_beyond(std::vector<asked_blend> const& request) {
  std::vector<QELposition> const places = places_lost_beside(own_geometry(request));
  if (request.empty() || places.empty()) return std::nullopt;
  return blend_reaches(request).first_beyond(places);
}

}  // namespace qel
