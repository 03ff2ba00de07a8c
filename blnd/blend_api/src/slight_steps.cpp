#include "blnd/blend_api/src/slight_steps.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/src/awaited_entity.hpp"
#include "blnd/blend_api/src/halved_blends.hpp"
#include "blnd/blend_api/src/square_ends.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

constexpr double slight = 0.01;  // The height of a step, to how far the blends reach.

struct slight_step {
  EDGE* edge;   // The short one.
  EDGE* inner;  // The neighbour at the end where the outline turns against the blends.
  EDGE* outer;  // The other, whose blend has to end at that of the inner one.
};

// The only other blended edge at the vertex, if it has the same convexity.
EDGE* find_neighbour(EDGE const* edge, VERTEX* vertex, ENTITY_LIST const& blended) {
  EDGE* found = nullptr;
  for (EDGE* other : edges_around(vertex)) {
    if (other == edge || !blended.contains(other) || !find_ffblend_attrib(other)) continue;
    if (found) return nullptr;
    found = other;
  }
  return found && blend_edge_convexity(found) == blend_edge_convexity(edge) ? found : nullptr;
}

QELunit_vector direction_from(VERTEX const* vertex, EDGE const* edge) {
  return edge->start() == vertex ? edge_start_dir(edge) : -edge_end_dir(edge);
}

// Whether one of two edges goes on from the vertex almost in line with the other.
bool are_almost_in_line(QELunit_vector const& first, QELunit_vector const& second) {
  constexpr double least_likeness = 0.99;
  return dot(first, second) < -least_likeness;
}

QELvector bend_at(VERTEX const* vertex, EDGE const* edge) {
  return edge->start() == vertex ? edge_start_curv(edge) : edge_end_curv(edge);
}
double curvature_at(VERTEX const* vertex, EDGE const* edge) { return bend_at(vertex, edge).len(); }

// Where the edge's curve comes to at that distance from its end, on the parabola that touches it there.
QELvector carried_on(EDGE const* edge, VERTEX const* vertex, QELunit_vector const& along, double way) {
  QELunit_vector const direction = direction_from(vertex, edge);
  double const forward = dot(direction, along) < 0.0 ? -way : way;
  return forward * direction + 0.5 * way * way * bend_at(vertex, edge);
}

// Whether the upright edge there has the convexity of the blends.
bool turns_with_blends(EDGE const* step, VERTEX const* vertex, ENTITY_LIST const& blended) {
  return std::ranges::any_of(edges_around(vertex), [&](EDGE* upright) {
    return !blended.contains(upright) && blend_edge_convexity(upright) == blend_edge_convexity(step);
  });
}

std::optional<slight_step> find_slight_step(EDGE* edge, ENTITY_LIST const& blended) {
  if (edge->start() == edge->end() || !edge->geometry() || !find_ffblend_attrib(edge)) return std::nullopt;
  QELvector const step = edge->end_pos() - edge->start_pos();
  double const height = step.len(), reach = reach_of_blend(edge);
  if (!std::isfinite(reach) || height > slight * reach) return std::nullopt;
  EDGE* const before = find_neighbour(edge, edge->start(), blended);
  EDGE* const after = find_neighbour(edge, edge->end(), blended);
  if (!before || !after || before == after) return std::nullopt;
  // From half the radius of a round wall on, there is no mitre. A step that is slight only for wider blends than that
  // would have them made again where narrower ones are refused.
  double const tightest = std::max(curvature_at(edge->start(), before), curvature_at(edge->end(), after));
  if (2.0 * tightest * height > slight) return std::nullopt;
  bool const is_first_outer = turns_with_blends(edge, edge->start(), blended);
  if (is_first_outer == turns_with_blends(edge, edge->end(), blended)) return std::nullopt;

  QELunit_vector const along = direction_from(edge->end(), after), across = normalise(step);
  if (!are_almost_in_line(along, direction_from(edge->start(), before))) return std::nullopt;
  bool const part = std::ranges::any_of(std::array{-reach, reach}, [&](double way) {
    QELvector const apart = carried_on(after, edge->end(), along, way) - carried_on(before, edge->start(), along, way);
    return std::abs(dot(apart, across)) > height;
  });
  if (!part) return std::nullopt;
  return is_first_outer ? slight_step{edge, after, before} : slight_step{edge, before, after};
}

std::vector<slight_step> find_slight_steps(ENTITY_LIST const& blended) {
  std::vector<slight_step> found;
  for (ENTITY* entity : blended) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    if (std::optional<slight_step> const step = edge ? find_slight_step(edge, blended) : std::nullopt)
      found.push_back(*step);
  }
  return found;
}

// Blends that come after the others, whose ends they then find. Meanwhile their marks are off the edges, or the others
// would meet them in mitres.
class later_blends {
 public:
  void add(EDGE* edge) {
    waiting_.push_back({awaited_entity(edge), find_ffblend_attrib(edge)->copy()});
    lose_attribs<ATTRIB_BLEND>(edge);
  }

  ENTITY_LIST go_on() {
    ENTITY_LIST all;
    for (auto const& [edge, mark] : waiting_) {
      if (edge.is_used_up()) bl_sys_error(BL_UNFIN_SHEET);
      for (ENTITY* piece : edge.pieces()) mark->copy()->move(piece);
      mark->lose();
      all.add(edge.pieces());
    }
    waiting_.clear();
    return all;
  }

 private:
  struct later_blend {
    awaited_entity edge;
    ATTRIB_FFBLEND* mark;
  };
  std::vector<later_blend> waiting_;
};

// The edge with those that lead on from it almost in line, up to a corner or the next step.
ENTITY_LIST find_run(EDGE* edge, ENTITY_LIST const& blended) {
  ENTITY_LIST run{edge};
  for (VERTEX* const start : vertices_of(edge)) {
    EDGE* last = edge;
    VERTEX* end = start;
    while (EDGE* const next = find_neighbour(last, end, blended)) {
      if (run.contains(next) || !are_almost_in_line(direction_from(end, last), direction_from(end, next))) break;
      run.add(next);
      last = next;
      end = next->other_vertex(end);
    }
  }
  return run;
}

// Puts off the blends beside the outer edges, with all that leads on from these. Where that comes to an inner
// edge, as round a slot whose ends have both been moved aside, it puts off half of the edge. Answers the others.
ENTITY_LIST put_off_outer_blends(std::vector<slight_step> const& steps, ENTITY_LIST const& blended,
                                 later_blends& later) {
  ENTITY_LIST outside;
  std::vector<slight_step> halved;
  for (slight_step const& step : steps) {
    ENTITY_LIST const run = find_run(step.outer, blended);
    if (std::ranges::any_of(steps, [&](slight_step const& other) { return run.contains(other.inner); })) {
      halved.push_back(step);
    } else {
      outside.add(run);
    }
  }
  auto const has_room = [&](slight_step const& step) {
    return !outside.contains(step.outer) && room_in_halves(step.outer) >= 1.0;
  };
  if (!std::ranges::all_of(halved, has_room)) return blended;

  ENTITY_LIST first;
  for (ENTITY* edge : blended) {
    bool const is_halved = std::ranges::any_of(halved, [&](slight_step const& step) { return step.outer == edge; });
    if (outside.contains(edge)) {
      later.add(static_cast<EDGE*>(edge));
    } else if (!is_halved) {
      first.add(edge);
    }
  }
  for (slight_step const& step : halved) {
    EDGE* const edge = step.outer;
    bool const starts_at_step = edge->start() == step.edge->start() || edge->start() == step.edge->end();
    VERTEX const* const far_end = starts_at_step ? edge->end() : edge->start();
    QELposition const middle = edge_mid_pos(edge);
    EDGE* const second = sg_split_edge_at_vertex(edge, new VERTEX(new APOINT(middle)));
    bool const is_second_far = second->start() == far_end || second->end() == far_end;
    EDGE* const far = is_second_far ? second : edge;
    later.add(is_second_far ? edge : second);
    end_square(*find_ffblend_attrib(far), far->start() == far_end ? at_end : at_start);
    first.add(far);
  }
  return first;
}

}  // namespace

bool have_slight_steps(ENTITY_LIST const& blended) { return !find_slight_steps(blended).empty(); }

void blend_past_slight_steps(ENTITY_LIST const& blended, std::function<void(ENTITY_LIST const&)> const& fix) {
  std::vector<slight_step> const steps = find_slight_steps(blended);
  ENTITY_LIST others;
  for (ENTITY* entity : blended) {
    if (std::ranges::none_of(steps, [&](slight_step const& step) { return step.edge == entity; })) others.add(entity);
  }
  for (slight_step const& step : steps) lose_attribs<ATTRIB_BLEND>(step.edge);
  bool const are_mixed = edges_mix_blends(others);
  later_blends later;
  fix(have_one_size(others) ? put_off_outer_blends(steps, others, later) : others);
  ENTITY_LIST left = later.go_on();
  if (left.empty()) return;
  // Where an edge of the other convexity has been rounded across their ends, they go on round that.
  if (are_mixed) {
    for (EDGE* edge : left.array<EDGE>()) propogate_round_attribute(edge, left);
  }
  fix(left);
}

}  // namespace qel
