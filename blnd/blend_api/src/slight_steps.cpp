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
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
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

// Where the edge's curve comes to at that distance from its end, on the parabola that touches it there.
QELvector carried_on(EDGE const* edge, VERTEX const* vertex, QELunit_vector const& along, double way) {
  bool const at_start = edge->start() == vertex;
  QELunit_vector const direction = at_start ? edge_start_dir(edge) : edge_end_dir(edge);
  QELvector const bend = at_start ? edge_start_curv(edge) : edge_end_curv(edge);
  double const forward = dot(direction, along) < 0.0 ? -way : way;
  return forward * direction + 0.5 * way * way * bend;
}

// Whether the upright edge there has the convexity of the blends.
bool turns_with_blends(EDGE const* step, VERTEX const* vertex, ENTITY_LIST const& blended) {
  return std::ranges::any_of(edges_around(vertex), [&](EDGE* upright) {
    return !blended.contains(upright) && blend_edge_convexity(upright) == blend_edge_convexity(step);
  });
}

std::optional<slight_step> find_slight_step(EDGE* edge, ENTITY_LIST const& blended) {
  constexpr double slight = 0.01;          // of how far the blend reaches
  constexpr double least_likeness = 0.99;  // of the directions on both sides
  if (edge->start() == edge->end() || !edge->geometry() || !find_ffblend_attrib(edge)) return std::nullopt;
  QELvector const step = edge->end_pos() - edge->start_pos();
  double const height = step.len(), reach = reach_of_blend(edge);
  if (!std::isfinite(reach) || height > slight * reach) return std::nullopt;
  EDGE* const before = find_neighbour(edge, edge->start(), blended);
  EDGE* const after = find_neighbour(edge, edge->end(), blended);
  if (!before || !after || before == after) return std::nullopt;
  bool const is_first_outer = turns_with_blends(edge, edge->start(), blended);
  if (is_first_outer == turns_with_blends(edge, edge->end(), blended)) return std::nullopt;

  auto const leaving = [](EDGE const* side, VERTEX const* vertex) {
    return side->start() == vertex ? edge_start_dir(side) : -edge_end_dir(side);
  };
  QELunit_vector const along = leaving(after, edge->end()), across = normalise(step);
  if (dot(along, leaving(before, edge->start())) > -least_likeness) return std::nullopt;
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

// Whether an edge is one of these, or meets one.
bool is_reached_by(ENTITY_LIST const& sequence, EDGE const* edge) {
  return std::ranges::any_of(sequence.array<EDGE>(), [&](EDGE const* each) {
    return std::ranges::any_of(vertices_of(each),
                               [&](VERTEX const* end) { return end == edge->start() || end == edge->end(); });
  });
}

// Puts off the blends beside the outer edges, with all that leads smoothly on from these. Where that comes to an inner
// edge, as round a slot whose ends have both been moved aside, it puts off half of the edge. Answers the others.
ENTITY_LIST put_off_outer_blends(std::vector<slight_step> const& steps, ENTITY_LIST const& blended,
                                 later_blends& later) {
  ENTITY_LIST outside;
  std::vector<slight_step> halved;
  for (slight_step const& step : steps) {
    ENTITY_LIST sequence;
    find_smooth_edge_seq(step.outer, sequence);
    sequence.add(step.outer);
    if (std::ranges::any_of(steps, [&](slight_step const& other) { return is_reached_by(sequence, other.inner); })) {
      halved.push_back(step);
      continue;
    }
    for (ENTITY* edge : sequence) {
      if (blended.contains(edge)) outside.add(edge);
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
