#include "tests/stress/cases.hpp"

#include <limits>

#include "kernel/base/errors.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/stress/bodies.hpp"
#include "tests/support/shapes.hpp"

namespace stress {
namespace {

using edge_array = std::vector<EDGE*>;

constexpr int sample_count = 9;
constexpr double degree = QEL_PI / 180;

double sample(QELinterval const& range, int index) { return range.interpolate(index / (sample_count - 1.0)); }

bool touch(EDGE const* a, EDGE const* b) {
  return a->start() == b->start() || a->start() == b->end() || a->end() == b->start() || a->end() == b->end();
}

QELunit_vector leaving(VERTEX const* vertex, EDGE const* edge) {
  return edge->start() == vertex ? edge_start_dir(edge) : -edge_end_dir(edge);
}

bool tangent_at(VERTEX const* vertex, EDGE const* a, EDGE const* b) {
  return biparallel(leaving(vertex, a), leaving(vertex, b), degree);
}

// Between the normals of its faces, over its length.
QELinterval bend_of(EDGE const* edge) {
  COEDGE const* coedge = edge->coedge();
  QELinterval bend;
  for (int i = 0; i < sample_count; ++i) {
    double const t = sample(coedge->param_range(), i);
    bend |= angle_between(coedge_param_norm(coedge, t), coedge_param_norm(coedge->partner(), -t));
  }
  return bend;
}

// The distance to the nearest thing that a blend of the edge must not reach, or the tightest curvature under it.
double clearance(EDGE const* edge, edge_array const& all_edges) {
  double room = edge->length();
  for (EDGE const* other : all_edges) {
    if (other == edge) continue;
    if (touch(edge, other)) {
      room = std::min(room, closest_point_on_edge(edge, edge_mid_pos(other)).distance * 2);
      room = std::min(room, closest_point_on_edge(other, edge_mid_pos(edge)).distance * 2);
      continue;
    }
    for (int i = 0; i < sample_count; ++i) {
      room =
          std::min(room, closest_point_on_edge(edge, edge_param_pos(other, sample(other->param_range(), i))).distance);
    }
  }
  double curvature = 0;
  for (COEDGE const* coedge : coedges_of(edge)) {
    for (int i = 1; i + 1 < sample_count; ++i) {
      double const t = sample(coedge->param_range(), i);
      curvature = std::max({curvature, coedge_param_curv(coedge, t).len(), std::abs(coedge_param_cross(coedge, t))});
    }
  }
  return curvature * room > 1 ? 1 / curvature : room;
}

// A blend ends where its springs meet the next edges. One that goes nearly straight on may meet them far off, or never.
double room_at_ends(EDGE const* edge, edge_array const& blended) {
  auto const curvature = [](EDGE const* e) { return coedge_param_curv(e->coedge(), e->coedge()->start_param()).len(); };
  double room = std::numeric_limits<double>::max();
  for (VERTEX const* vertex : vertices_of(edge)) {
    for (EDGE const* next : edges_of(vertex)) {
      double const turn = angle_between(-leaving(vertex, edge), leaving(vertex, next));
      if (std::ranges::count(blended, next) > 0 || turn < degree || turn > 90 * degree) continue;
      room = std::min(room, 2 * std::sin(turn) * std::min(edge->length(), next->length()));
      double const bend = curvature(edge) + curvature(next);
      if (bend > 0) room = std::min(room, 2 * (1 - std::cos(turn)) / bend);
    }
  }
  return room;
}

// The largest size that surely fits; 0 when an edge is nearly flat or nearly a knife.
double fitting_size(BODY const* body, edge_array const& edges) {
  constexpr double share_of_room = 0.25;
  edge_array const all_edges = edges_of(body);
  double size = std::numeric_limits<double>::max();
  for (EDGE const* edge : edges) {
    QELinterval const bend = bend_of(edge);
    if (bend.start_pt() < 10 * degree || bend.end_pt() > 155 * degree) return 0;
    double const room = std::min(clearance(edge, all_edges), room_at_ends(edge, edges));
    size = std::min(size, share_of_room * room / std::max(1.0, std::tan(bend.end_pt() / 2)));
  }
  return edges.empty() ? 0 : size;
}

edge_array sharp_edges_of(ENTITY const* entity) {
  edge_array edges = edges_of(entity);
  std::erase_if(edges, [](EDGE const* edge) { return !is_sharp(edge); });
  return edges;
}

bool meet_at_corners(edge_array const& edges) {
  for (EDGE const* edge : edges) {
    for (VERTEX const* vertex : vertices_of(edge)) {
      for (EDGE const* other : edges_of(vertex)) {
        if (std::ranges::count(edges, other) > 0 && !tangent_at(vertex, edge, other)) return true;
      }
    }
  }
  return false;
}

// A user who picks an edge gets the edges that are tangent to it as well.
edge_array with_tangent_chains(edge_array const& picked) {
  ENTITY_LIST edges(picked);
  for (ENTITY* entity : edges) {
    auto const* edge = static_cast<EDGE*>(entity);
    for (VERTEX const* vertex : vertices_of(edge)) {
      for (EDGE* other : sharp_edges_of(vertex)) {
        if (tangent_at(vertex, edge, other)) edges.add(other);
      }
    }
  }
  return edges.array<EDGE>();
}

// One call of the library. An edge is named by a point that is nearer to it than to any other.
struct operation {
  bool chamfer = false;
  double size = 0;
  double other_size = 0;
  std::vector<QELposition> points;
};

struct plan {
  std::vector<operation> operations;
  edge_array edges;
  char const* choice = "";
  bool has_corners = false;
  bool may_fit = true;
};

operation operation_on(edge_array const& edges, double size) {
  operation call{false, size, size, {}};
  for (EDGE const* edge : edges) call.points.push_back(edge_mid_pos(edge));
  return call;
}

// Rounds the edges that lead away from a loop, then the loop, which by then is one smooth chain.
plan corners_then_rim(BODY const* body, LOOP const* loop, dice& roll) {
  edge_array const rim = edges_of(loop);
  ENTITY_LIST laterals;
  std::vector<QELposition> corners;
  for (VERTEX const* vertex : vertices_of(loop)) {
    edge_array others = sharp_edges_of(vertex);
    std::erase_if(others, [&](EDGE const* edge) { return std::ranges::count(rim, edge) > 0; });
    if (others.empty()) continue;
    if (edges_around(vertex).size() != 3) return {};
    laterals.add(others);
    corners.push_back(vertex->position());
  }
  auto const like_first = [&](EDGE const* edge) { return bl_edge_mid_cvx(edge) == bl_edge_mid_cvx(rim.front()); };
  if (laterals.empty() || sharp_edges_of(loop) != rim || !std::ranges::all_of(rim, like_first)) return {};

  edge_array const first = with_tangent_chains(laterals.array<EDGE>());
  plan both{{}, first, "twice", meet_at_corners(first)};
  both.edges.insert(both.edges.end(), rim.begin(), rim.end());
  double const size = std::min(fitting_size(body, first), fitting_size(body, both.edges)) * roll.between(0.5, 1);
  both.operations = {operation_on(first, size), operation_on(rim, size * roll.between(0.1, 0.3))};
  both.operations.back().points.insert(both.operations.back().points.end(), corners.begin(), corners.end());
  return both;
}

plan choose_blends(BODY const* body, dice& roll) {
  double const luck = roll.between(0, 1);
  LOOP const* loop = roll.one_of(loops_of(body));
  if (luck < 0.15) return corners_then_rim(body, loop, roll);

  plan one = luck < 0.55   ? plan{{}, {roll.one_of(sharp_edges_of(body))}, "edge"}
             : luck < 0.82 ? plan{{}, sharp_edges_of(loop), "loop"}
                           : plan{{}, sharp_edges_of(body), "all"};
  one.edges = with_tangent_chains(one.edges);
  one.has_corners = meet_at_corners(one.edges);
  one.operations = {operation_on(one.edges, fitting_size(body, one.edges) * roll.between(0.2, 1))};
  return one;
}

double wild_size(BODY const* body, double fitting, dice& roll) {
  using limits = std::numeric_limits<double>;
  if (roll.chance(0.5)) return fitting * std::exp(roll.between(0.5, 3.5));
  if (roll.chance(0.6)) {
    // One of the body's own dimensions, so that the blend may use a face up exactly.
    EDGE const* edge = roll.one_of(sharp_edges_of(body));
    double const curvature = coedge_param_curv(edge->coedge(), edge->coedge()->start_param()).len();
    return (curvature > 0 ? 1 / curvature : edge->length()) / roll.whole(1, 2);
  }
  if (roll.chance(0.4)) return std::pow(10, roll.between(-6, -3));
  return roll.one_of<double>({0, -1, 1e-12, 1e-7, 1e-6, 1e6, 1e300, limits::quiet_NaN(), limits::infinity()});
}

case_kind choose_kind(BODY const* body, operation& last, double wild_share, dice& roll) {
  bool const wild = roll.chance(wild_share);
  last.chamfer = roll.chance(0.25);
  if (wild) last.other_size = last.size = wild_size(body, last.size, roll);
  if (last.chamfer && last.points.size() == 1 && roll.chance(0.4)) last.other_size *= roll.between(0.5, 1);
  return wild ? case_kind::wild : last.chamfer ? case_kind::chamfer : case_kind::round;
}

int growth_of(edge_array const& edges) {
  auto const convex = std::ranges::count_if(edges, bl_edge_mid_cvx);
  return convex == 0 ? 1 : convex == std::ssize(edges) ? -1 : 0;
}

std::string blend_statements(plan const& blends, QELtransf const& motion) {
  script out;
  for (operation const& call : blends.operations) {
    call.chamfer ? out.statement("chamfer", {call.size, call.other_size}) : out.statement("round", {call.size});
    for (QELposition const& original : call.points) {
      QELposition const point = original * motion;
      out.word("at", {point.x(), point.y(), point.z()});
    }
  }
  return out.text();
}

void write_scenarios(stress_case& made, std::string const& name, std::string const& shape, plan const& blends,
                     double scale, dice& roll) {
  QELunit_vector const axis = roll.direction();
  double const angle = roll.whole(-180, 180);
  QELvector const shift = scale * roll.between(0, 200) * roll.direction();
  script placement;
  placement.statement("rotate", {axis.x(), axis.y(), axis.z(), angle});
  placement.statement("move", {shift.x(), shift.y(), shift.z()});
  QELtransf const motion = rotate_transf(angle * degree, axis) * translate_transf(shift);

  std::string const ending = made.kind == case_kind::wild ? "  expect sound\n" : "";
  made.placed = "scenario " + name + "\n" + shape + placement.text() + blend_statements(blends, motion) + ending;
  made.unmoved = "scenario " + name + "-unmoved\n" + shape + blend_statements(blends, {}) + ending;
}

// As shape_from, but some of the statements may be blends.
owned_body body_from(std::string const& statements) {
  using namespace scenarios;
  started_library const library;
  shape_stack shapes;
  for (statement const& step : read_statements(statements).statements) {
    ENTITY_LIST edges = blends(step.action) ? chosen_edges(shapes.back().get(), step.edges) : ENTITY_LIST();
    check_outcome(blends(step.action) ? call_blend_operation(step, edges, nullptr) : apply_shape(step, shapes));
  }
  return std::move(shapes.back());
}

// Makes the planned blends and goes on to an edge that they made or shortened. Changes nothing if there is none.
void blend_again(plan& blends, owned_body& body, std::string const& shape, dice& roll) {
  blends.operations.back().chamfer = roll.chance(0.25);
  owned_body blended;
  if (!trap_errors([&] { blended = body_from(shape + blend_statements(blends, {})); }).ok()) return;
  if (!check_body_validity(blended.get(), check_level::geometry).ok()) return;

  edge_array const before = sharp_edges_of(body.get());
  edge_array changed = sharp_edges_of(blended.get());
  std::erase_if(changed, [&](EDGE const* edge) {
    return std::ranges::any_of(before, [&](EDGE const* old) { return edge_mid_pos(old) == edge_mid_pos(edge); });
  });
  if (changed.empty()) return;
  body = std::move(blended);
  EDGE* const picked = roll.one_of(changed);
  blends.edges = with_tangent_chains({picked});
  // One edge out of a smooth chain runs off its faces at its ends, where the body may leave it no way to stop.
  blends.may_fit = blends.edges.size() == 1 || roll.chance(0.6);
  if (!blends.may_fit) blends.edges = {picked};
  blends.choice = "again";
  blends.has_corners = blends.has_corners || meet_at_corners(blends.edges);
  blends.operations.push_back(
      operation_on(blends.edges, fitting_size(body.get(), blends.edges) * roll.between(0.5, 1)));
}

}  // namespace

char const* family_of(int index) { return families()[index % families().size()].name; }

stress_case make_case(std::uint64_t seed, int index, double wild_share) {
  constexpr int max_tries = 100;
  constexpr double least_size = 0.02;
  family const& kind = families()[index % families().size()];
  std::string const name = std::string(kind.name) + "-" + std::to_string(seed) + "-" + std::to_string(index);
  dice roll(seed, index);
  stress_case made;
  made.family = kind.name;

  for (int tries = 0; tries < max_tries; ++tries) {
    double const scale = roll.one_of<double>({0.04, 0.1, 0.5, 1, 1, 1, 2.5, 10, 25});
    script shape(scale);
    kind.write(shape, roll);

    // A body that cannot be made is a finding too, which its scenario will show.
    owned_body body;
    if (!trap_errors([&] { body = body_from(shape.text()); }).ok() || !check_body_validity(body.get()).ok()) {
      made.unmoved = made.placed = "scenario " + name + "\n" + shape.text();
      return made;
    }

    plan blends = choose_blends(body.get(), roll);
    if (blends.operations.empty() || blends.operations.back().size < least_size * scale) continue;
    if (!blends.has_corners && roll.chance(0.3)) blend_again(blends, body, shape.text(), roll);
    if (blends.operations.back().size < least_size * scale) continue;
    made.kind = choose_kind(body.get(), blends.operations.back(), blends.may_fit ? wild_share : 1, roll);
    made.has_corners = blends.has_corners;
    made.volume_before = body_volume(body.get());
    made.growth = growth_of(blends.edges);
    write_scenarios(made, name + "-" + blends.choice, shape.text(), blends, scale, roll);
    return made;
  }
  throw std::runtime_error("no case could be made for " + name);
}

}  // namespace stress
