#include "tests/stress/history_steps.hpp"

#include <algorithm>
#include <limits>

#include "blnd/blend_api/vertex_chamfer.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/degradation.hpp"
#include "tests/stress/bodies.hpp"
#include "tests/stress/chains.hpp"
#include "tests/stress/extended_requests.hpp"
#include "tests/stress/room.hpp"
#include "tests/stress/sections.hpp"

namespace qel {

namespace stress {
namespace {

constexpr double least_size = 0.02;
constexpr double largest_share = 0.95;

using statement_writer = decltype(history_step::write);

statement_writer written(blend_call const& blend) {
  return [=](QELtransf const& motion) {
    script out(1, motion);
    blend(out);
    return out.text();
  };
}

char const* name_of(case_kind kind, char const* extended_kind) {
  switch (kind) {
    case case_kind::round: return "round";
    case case_kind::chamfer: return "chamfer";
    case case_kind::mixed: return "mixture";
    case case_kind::variable_edge:
    case case_kind::variable_chain:
    case case_kind::variable_other: return "variable";
    default: return extended_kind;
  }
}

std::optional<history_step> step_from(std::optional<blend_request> const& wanted, char const* extended_kind) {
  if (!wanted) return std::nullopt;
  bool const wild = wanted->kind == case_kind::wild;
  return history_step{wild ? "any size" : name_of(wanted->kind, extended_kind), !wild, wanted->growth,
                      wanted->volume_tolerance, wanted->write};
}

std::optional<history_step> constant(BODY const* body, history_state const& state, double wild_share, dice& roll) {
  return step_from(choose_request(body, nullptr, least_size * state.scale, {wild_share}, roll), nullptr);
}

std::optional<history_step> variable(BODY const* body, history_state const& state, double wild_share, dice& roll) {
  return step_from(choose_request(body, nullptr, least_size * state.scale, {wild_share, true}, roll), nullptr);
}

std::optional<history_step> extended(BODY const* body, history_state const& state, double wild_share, dice& roll) {
  if (!state.extended) return std::nullopt;
  std::span<char const* const> const kinds = extended_kinds();
  char const* const kind = kinds[roll.whole(0, static_cast<int>(kinds.size()) - 1)];
  return step_from(choose_request(body, kind, least_size * state.scale, {wild_share}, roll), kind);
}

// A request for constant rounds, made by marching over several supports at once.
std::optional<history_step> concurrent(BODY const* body, history_state const& state, double, dice& roll) {
  std::optional<blend_request> const wanted =
      choose_request(body, nullptr, least_size * state.scale, {0, false, true}, roll);
  std::optional<history_step> step = step_from(wanted, nullptr);
  // The second of two operations names its edges by what the first makes.
  if (!step || !step->fits || step->kind == "chamfer" || wanted->choice == "twice") return std::nullopt;
  step->kind = "concurrent";
  step->volume_tolerance = 1e-6;
  step->write = [write = step->write](QELtransf const& motion) {
    std::string text = write(motion);
    if (std::size_t const fix = text.rfind("  fix\n"); fix != std::string::npos) text.erase(fix);
    if (text.starts_with("  round")) text.replace(0, 7, "  set_round");
    return text + "  fix_concurrent\n";
  };
  return step;
}

// Marks are taken off again.
std::optional<history_step> removal(BODY const* body, history_state const& state, double, dice& roll) {
  EDGE const* const edge = roll.one_of(sharp_edges_of(body));
  double const size = fitting_factor(body, {{edge}});
  if (size < least_size * state.scale) return std::nullopt;
  auto const write = [=, middle = edge_mid_pos(edge)](script& out) {
    out.statement("set_round", {0.5 * size}).point("at", middle).statement("unset");
  };
  return history_step{"removal", true, 0, 0, written(write)};
}

// ---- Corners cut off by a plane

// How far from the vertex there is nothing but the edges that end there, and how far those run straight.
double room_at(BODY const* body, VERTEX const* vertex) {
  double room = std::numeric_limits<double>::max();
  for (EDGE const* edge : edges_of(body)) {
    bool const leaves = edge->start() == vertex || edge->end() == vertex;
    room = std::min(room, leaves ? edge->length() : closest_point_on_edge(edge, vertex->position()).distance);
    if (!leaves) continue;
    for (COEDGE const* coedge : coedges_of(edge)) {
      double const t = coedge->start() == vertex ? coedge->start_param() : coedge->end_param();
      double const curvature = coedge_param_curv(coedge, t).len() + std::abs(coedge_param_cross(coedge, t));
      if (curvature * room > 0.5) room = 0.5 / curvature;
    }
  }
  return room;
}

// How far from the vertex a plane square to the mean of the faces' normals may lie to cross every edge there within
// this length of it. Not positive where no such plane cuts the corner off.
double depth_at(VERTEX const* vertex, double length) {
  constexpr int stations = 8;
  QELvector mean;
  for (COEDGE const* coedge : coedges_leaving(vertex)) mean += coedge_start_norm(coedge);
  mean = normalise(mean);
  double depth = length;
  for (EDGE const* edge : edges_of(vertex)) {
    double deepest = 0;
    for (int i = 1; i <= stations; ++i) {
      QELposition const point = find_point_on_edge(vertex, edge, i * length / stations, /*straight=*/false);
      deepest = std::max(deepest, (bl_edge_mid_cvx(edge) ? -1 : 1) * dot(point - vertex->position(), mean));
    }
    depth = std::min(depth, deepest);
  }
  return depth;
}

std::optional<history_step> corner(BODY const* body, history_state const& state, double wild_share, dice& roll) {
  VERTEX const* const vertex = roll.one_of(vertices_of(body));
  edge_array const around = edges_of(vertex);
  if (around.size() < 3 || sharp_edges_of(vertex).size() != around.size()) return std::nullopt;
  auto const convex = std::ranges::count_if(around, bl_edge_mid_cvx);
  bool const level = convex == 0 || convex == std::ssize(around), wild = !level || roll.chance(wild_share);
  double const size = largest_share * room_at(body, vertex) * roll.between(0.05, 1) * (wild ? roll.between(1, 3) : 1);
  if (size < least_size * state.scale) return std::nullopt;
  bool const by_edges = roll.chance(0.6);
  // A plane at a distance from the corner reaches further along its edges, and along some it never gets there.
  double const depth = by_edges || wild ? 0 : largest_share * depth_at(vertex, size), deep = 0.2 * size;
  double const offset = by_edges ? size : (convex == 0 ? 1 : -1) * (depth > 1e-3 * size ? std::min(deep, depth) : deep);
  auto const write = [=, at = vertex->position()](script& out) {
    out.statement(by_edges ? "chamfer_vertex" : "flat", {offset}).point("at", at);
  };
  char const* const kind = wild ? "any size" : by_edges ? "vertex chamfer" : "flat";
  return history_step{kind, !wild, wild ? 0 : convex == 0 ? 1 : -1, 1e-7, written(write)};
}

// ---- Between the two faces of an edge

bool share_one_edge(FACE const* a, FACE const* b) {
  return std::ranges::count_if(edges_of(a), [&](EDGE const* edge) {
           return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* c) { return c->loop()->face() == b; });
         }) == 1;
}

std::optional<history_step> between(BODY const* body, history_state const& state, double, dice& roll) {
  EDGE const* const edge = roll.one_of(sharp_edges_of(body));
  COEDGE const *const left = edge->coedge(), *const right = left->partner();
  if (!share_one_edge(left->loop()->face(), right->loop()->face())) return std::nullopt;
  if (with_tangent_chains({const_cast<EDGE*>(edge)}).size() > 1 || reach_an_apex({const_cast<EDGE*>(edge)}))
    return std::nullopt;
  double const radius = largest_share * fitting_factor(body, {{edge}}) * roll.between(0.05, 1);
  if (radius < least_size * state.scale) return std::nullopt;
  bool const convex = bl_edge_mid_cvx(edge);
  QELunit_vector const a = coedge_mid_norm(left), b = coedge_mid_norm(right);
  QELposition const centre = edge_mid_pos(edge) + (convex ? -radius : radius) / (1 + dot(a, b)) * (a + b);
  // Well within faces on which a ball of this radius fits, however narrow they are.
  double const inside = 0.01 * radius;
  auto const write = [=, one = point_beside(left, inside), other = point_beside(right, inside)](script& out) {
    out.statement("set_ee_round", {radius}).word(convex ? "convex" : "concave");
    out.point("face", one).point("face", other).point("near", centre).statement("fix");
  };
  return history_step{"between", true, convex ? -1 : 1, 1e-7, written(write)};
}

// ---- Rounds that were given inexactly

// Whether two rounds differ so little that re-blending, where they run into each other, rightly takes them for one of
// their mean radius. Each may be off it by a twentieth.
bool has_similar_rounds(std::set<double> const& found) {
  return std::ranges::adjacent_find(found, [](double less, double more) {
           return more - less > 1e-6 * more && more - less < 0.05 * (less + more);
         }) != found.end();
}

// Towards an end where its ball loses a support, a round slows down as no plain spline can.
bool has_plain_copy(BODY const* body, double radius) {
  owned_body const trial(restore_body_from_string(save_to_string(body)));
  return trap_errors([&] { scenarios::degrade_rounds(trial.get(), {radius, {}, {}, {}}); }).ok();
}

std::optional<history_step> reblending(BODY const* body, history_state const& state, double, dice& roll) {
  if (state.has_variable) return std::nullopt;  // A slight taper may rightly be taken for a constant round.
  std::vector<double> present;
  std::set<double> tubes;
  for (FACE const* face : faces_of(body)) {
    double const found = scenarios::tube_radius(face->geometry()->equation()).value_or(0.0);
    if (found > 0) tubes.insert(found);
    for (double const radius : state.radii) {
      if (found > 0 && std::abs(found - radius) < 5e-7) present.push_back(radius);
    }
  }
  if (present.empty() || has_similar_rounds(tubes)) return std::nullopt;
  double const radius = roll.one_of(present);
  if (!has_plain_copy(body, radius)) return std::nullopt;
  double const volume = body_mass_properties(body, 1e-8).volume;
  auto const write = [=](script& out) {
    out.statement("degrade", {radius, 0, 0, 0}).statement("reblend");
    out.statement("expect volume", {volume}).word("within 1e-6");
  };
  return history_step{"re-blending", true, 0, 1e-6, written(write)};
}

}  // namespace

std::optional<history_step> choose_step(BODY const* body, history_state const& state, double wild_share, dice& roll) {
  if (sharp_edges_of(body).empty()) return std::nullopt;
  using chooser = std::optional<history_step> (*)(BODY const*, history_state const&, double, dice&);
  chooser const choose =
      roll.one_of<chooser>({constant, constant, constant, constant, variable, variable, extended, extended, extended,
                            corner, corner, between, between, concurrent, removal, reblending});
  return choose(body, state, wild_share, roll);
}

}  // namespace stress

}  // namespace qel
