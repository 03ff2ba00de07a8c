#include "tests/stress/cases.hpp"

#include <deque>
#include <limits>
#include <optional>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/runner/extended_blends.hpp"
#include "tests/stress/bodies.hpp"
#include "tests/stress/chains.hpp"
#include "tests/stress/extended_requests.hpp"
#include "tests/stress/room.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace stress {
namespace {

// Of the size at which something is used up exactly.
constexpr double largest_share = 0.95;
// Of a first blend. Where the first leaves no room, there is no second.
constexpr double least_second_size = 0.02;

double fitting_size(BODY const* body, edge_array const& edges, bool chamfer = false) {
  std::vector<edge_blend> blends;
  for (EDGE const* edge : edges) blends.push_back({edge, chamfer});
  return largest_share * fitting_factor(body, blends);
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

// Such a corner gets a vertex blend, set or not.
bool surround_a_corner(edge_array const& edges) {
  return std::ranges::any_of(edges, [&](EDGE const* edge) {
    return std::ranges::any_of(vertices_of(edge), [&](VERTEX const* vertex) {
      edge_array const around = edges_of(vertex);
      return around.size() > 2 &&
             std::ranges::all_of(around, [&](EDGE* other) { return std::ranges::count(edges, other) > 0; });
    });
  });
}

// One call of the library. An edge is named by a point that is nearer to it than to any other.
struct operation {
  bool chamfer = false;
  double size = 0;
  double other_size = 0;
  std::vector<QELposition> points;
  std::optional<QELposition> from = {};  // The first size is here, and the radius varies.
};

bool varies(operation const& call) { return call.from.has_value(); }

struct vertex_operation {
  QELposition point;
  double bulge = 1;
  double setback = 0;
};

struct plan {
  std::vector<operation> operations;
  edge_array edges;
  char const* choice = "";
  bool has_corners = false;
  bool may_fit = true;
  // The operations only mark their edges, and one fix makes them all.
  bool mixed = false;
  std::vector<vertex_operation> vertex_operations = {};
  std::optional<operation> second = {};  // After that fix.
};

operation operation_on(edge_array const& edges, double size, bool chamfer = false) {
  operation call{chamfer, size, size, {}};
  for (EDGE const* edge : edges) call.points.push_back(edge_mid_pos(edge));
  return call;
}

operation fitting_operation(BODY const* body, edge_array const& edges, dice& roll) {
  bool const chamfer = roll.chance(0.25);
  operation call = operation_on(edges, fitting_size(body, edges, chamfer) * roll.between(0.05, 1), chamfer);
  if (chamfer && edges.size() == 1 && roll.chance(0.4)) call.other_size *= roll.between(0.5, 1);
  return call;
}

void resize(plan& blends, double factor) {
  for (operation& call : blends.operations) call.size *= factor, call.other_size *= factor;
  for (vertex_operation& call : blends.vertex_operations) call.setback *= factor;
}

// Gives each smooth chain a round or a chamfer of its own, and a vertex blend to each corner that they surround.
void mix_blends(plan& chosen, BODY const* body, dice& roll) {
  double const chamfer_share = roll.one_of<double>({0, 0, 0, 0.4, 1});
  std::vector<double> const sizes = {1, roll.chance(0.25) ? 1 : roll.between(0.3, 0.9)};
  bool const all_differ = roll.chance(0.25), set_back = roll.chance(0.5);
  std::vector<edge_blend> blends;
  ENTITY_LIST done;
  for (EDGE* edge : chosen.edges) {
    if (done.contains(edge)) continue;
    edge_array const chain = with_tangent_chains({edge});
    done.add(chain);
    double const size = all_differ ? roll.between(0.3, 1) : roll.one_of(sizes);
    chosen.operations.push_back(operation_on(chain, size, roll.chance(chamfer_share)));
    for (EDGE const* link : chain) blends.push_back({link, chosen.operations.back().chamfer, size});
  }
  std::vector<corner_blend> corners;
  for (VERTEX const* vertex : vertices_of(body)) {
    edge_array const around = edges_of(vertex);
    if (around.size() < 3 || !std::ranges::all_of(around, [&](EDGE* edge) { return done.contains(edge); })) continue;
    corners.push_back({vertex, set_back ? roll.between(0.5, 4) : 0});
    double const bulge = roll.chance(0.6) ? 1 : roll.between(0.5, 1.5);
    chosen.vertex_operations.push_back({vertex->position(), bulge, corners.back().setback});
  }
  chosen.mixed = true;
  resize(chosen, largest_share * fitting_factor(body, blends, corners) * roll.between(0.05, 1));
}

// ---- Rounds of variable radius

// One radius for each vertex, so that rounds that meet there agree.
class vertex_radii {
 public:
  explicit vertex_radii(dice& roll) : roll_(roll) {}
  double& at(VERTEX const* vertex) {
    auto const known = std::ranges::find(radii_, vertex, &std::pair<VERTEX const*, double>::first);
    if (known != radii_.end()) return known->second;
    return radii_.emplace_back(vertex, roll_.between(0.3, 1)).second;
  }

 private:
  dice& roll_;
  std::deque<std::pair<VERTEX const*, double>> radii_;
};

// The radius must change slowly enough for the balls to have an envelope.
constexpr double steepest = 0.4;

struct variable_run {
  edge_array edges;
  VERTEX* from;
  VERTEX* to;
};

// In one run, or each edge by itself, or with one edge of constant radius. A ring needs such an edge, to be level
// there.
std::vector<variable_run> runs_of(edge_array const& chain, VERTEX* start, vertex_radii& radii, dice& roll) {
  std::vector<variable_run> runs;
  VERTEX* end = start;
  for (EDGE const* edge : chain) end = other_end(edge, end);
  bool const ring = end == start;
  if (!ring && roll.chance(0.5)) return {{chain, start, end}};
  std::ptrdiff_t const level = ring || roll.chance(0.5) ? roll.whole(0, static_cast<int>(chain.size()) - 1) : -1;
  VERTEX* joint = start;
  for (std::ptrdiff_t i = 0; i < std::ssize(chain); ++i) {
    VERTEX* const next = other_end(chain[i], joint);
    if (i == level) radii.at(next) = radii.at(joint);
    runs.push_back({{chain[i]}, joint, next});
    joint = next;
  }
  return runs;
}

// Gives each smooth chain rounds of variable radius, and a vertex blend to some of the corners that they surround.
void vary_blends(plan& chosen, BODY const* body, dice& roll) {
  vertex_radii radii(roll);
  std::vector<variable_run> runs;
  ENTITY_LIST done;
  for (EDGE* edge : chosen.edges) {
    if (done.contains(edge)) continue;
    edge_array const chain = with_tangent_chains({edge});
    done.add(chain);
    auto const [ordered, start] = in_order(chain);
    if (ordered.empty()) return;
    for (variable_run const& run : runs_of(ordered, start, radii, roll)) runs.push_back(run);
  }

  std::vector<edge_blend> blends;
  double steepness = 0;
  for (variable_run const& run : runs) {
    double const ends[] = {radii.at(run.from), radii.at(run.to)};
    operation call = operation_on(run.edges, ends[0]);
    // Round one closed edge the radius cannot change, but it may still be given as one that could.
    if (ends[0] != ends[1] || run.from == run.to) {
      call.other_size = ends[1];
      call.from = run.from->position();
      steepness = std::max(steepness, std::abs(ends[1] - ends[0]) / length_of(run.edges));
    }
    for (EDGE const* edge : run.edges) blends.push_back({edge, false, std::max(ends[0], ends[1])});
    chosen.operations.push_back(call);
  }
  std::vector<corner_blend> corners;
  for (VERTEX const* vertex : vertices_of(body)) {
    edge_array const around = edges_of(vertex);
    if (around.size() < 3 || !std::ranges::all_of(around, [&](EDGE* edge) { return done.contains(edge); })) continue;
    corners.push_back({vertex, roll.chance(0.3) ? roll.between(0.5, 4) : 0});
    chosen.vertex_operations.push_back({vertex->position(), 1, corners.back().setback});
  }
  chosen.mixed = true;
  double const fitting = largest_share * fitting_factor(body, blends, corners) * roll.between(0.05, 1);
  resize(chosen, steepness * fitting > steepest ? steepest / steepness : fitting);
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
  // At most half, or a corner might swallow the middle by which an edge of the rim is named.
  double const size = std::min(fitting_size(body, first), fitting_size(body, both.edges)) * roll.between(0.15, 0.5);
  both.operations = {operation_on(first, size), operation_on(rim, size * roll.between(0.1, 0.3), roll.chance(0.25))};
  both.operations.back().points.insert(both.operations.back().points.end(), corners.begin(), corners.end());
  return both;
}

plan choose_edges(BODY const* body, dice& roll) {
  edge_pick const picked = pick_edges(body, roll);
  plan chosen{{}, with_tangent_chains(picked.edges), picked.choice};
  chosen.has_corners = meet_at_corners(chosen.edges);
  chosen.may_fit = !crowd_a_sharp_edge(chosen.edges) && !reach_an_apex(chosen.edges);
  return chosen;
}

plan choose_blends(BODY const* body, dice& roll) {
  if (roll.chance(0.12)) return corners_then_rim(body, roll.one_of(loops_of(body)), roll);
  plan one = choose_edges(body, roll);
  if (one.has_corners && roll.chance(0.35)) {
    mix_blends(one, body, roll);
  } else {
    one.operations = {fitting_operation(body, one.edges, roll)};
  }
  return one;
}

// At least one radius varies, or there are no operations.
plan choose_variable(BODY const* body, dice& roll) {
  plan chosen = choose_edges(body, roll);
  vary_blends(chosen, body, roll);
  if (std::ranges::none_of(chosen.operations, varies)) return {};
  return chosen;
}

plan choose_plan(BODY const* body, case_settings const& asked, dice& roll) {
  return asked.variable ? choose_variable(body, roll) : choose_blends(body, roll);
}

bool is_worth_trying(plan const& blends, double least_size) {
  return !blends.operations.empty() && blends.operations.back().size >= least_size;
}

double wild_size(BODY const* body, double fitting, dice& roll) {
  using limits = std::numeric_limits<double>;
  if (roll.chance(0.5)) return fitting * std::exp(roll.between(0.3, 3));
  if (roll.chance(0.6)) {
    // One of the body's own dimensions, so that the blend may use a face up exactly.
    EDGE const* edge = roll.one_of(sharp_edges_of(body));
    double const curvature = coedge_param_curv(edge->coedge(), edge->coedge()->start_param()).len();
    return (curvature > 0 ? 1 / curvature : edge->length()) / roll.whole(1, 2);
  }
  if (roll.chance(0.4)) return std::pow(10, roll.between(-6, -3));
  return roll.one_of<double>({0, -1, 1e-12, 1e-7, 1e-6, 1e6, 1e300, limits::quiet_NaN(), limits::infinity()});
}

case_kind choose_kind(BODY const* body, plan& blends, double wild_share, dice& roll) {
  operation& last = blends.operations.back();
  if (blends.may_fit && !roll.chance(wild_share)) {
    return blends.mixed ? case_kind::mixed : last.chamfer ? case_kind::chamfer : case_kind::round;
  }
  double const size = blends.may_fit || roll.chance(0.5) ? wild_size(body, last.size, roll) : last.size;
  if (blends.mixed && roll.chance(0.6)) {
    resize(blends, size / last.size);
  } else {
    last.other_size = size * (last.other_size / last.size);
    last.size = size;
  }
  blends.may_fit = false;
  return case_kind::wild;
}

// A wide chamfer is a chord that can pass through a curved support, and take more on that side than it gives. So can
// the patches at the corners of a round of radius 0.
bool may_undercut(plan const& blends) {
  auto const on_curved_face = [](EDGE const* edge) {
    return !is_PLANE(edge->coedge()->face()->geometry()) || !is_PLANE(edge->coedge()->partner()->face()->geometry());
  };
  auto const leaves_the_surfaces = [](operation const& call) { return call.chamfer || call.size == 0; };
  return std::ranges::any_of(blends.operations, leaves_the_surfaces) &&
         std::ranges::any_of(blends.edges, on_curved_face);
}

int growth_of(edge_array const& edges) {
  auto const convex = std::ranges::count_if(edges, bl_edge_mid_cvx);
  return convex == 0 ? 1 : convex == std::ssize(edges) ? -1 : 0;
}

std::string blend_statements(plan const& blends, QELtransf const& motion) {
  script out;
  auto const at = [&](QELposition const& original) {
    QELposition const point = original * motion;
    out.word("at", {point.x(), point.y(), point.z()});
  };
  // A mark of an absurd size is refused by itself.
  auto const end_mark = [&] {
    if (blends.mixed && !blends.may_fit) out.statement("expect sound");
  };
  if (blends.mixed && std::ranges::any_of(blends.operations, varies)) {
    out.statement("option blend_make_simple 0");
  }
  for (operation const& call : blends.operations) {
    if (call.from) {
      QELposition const from = *call.from * motion;
      out.statement("set_var_round", {call.size, call.other_size}).word("from", {from.x(), from.y(), from.z()});
    } else if (call.chamfer) {
      out.statement(blends.mixed ? "set_chamfer" : "chamfer", {call.size, call.other_size});
    } else {
      out.statement(blends.mixed ? "set_round" : "round", {call.size});
    }
    std::ranges::for_each(call.points, at);
    end_mark();
  }
  for (vertex_operation const& call : blends.vertex_operations) {
    out.statement("set_vblend", {call.bulge, call.setback});
    at(call.point);
    end_mark();
  }
  if (blends.mixed) out.statement("fix");
  if (blends.second) {
    out.statement("round", {blends.second->size});
    std::ranges::for_each(blends.second->points, at);
  }
  return out.text();
}

using blend_writer = decltype(blend_request::write);

void write_scenarios(stress_case& made, std::string const& name, std::string const& shape,
                     blend_writer const& blends_after, double scale, dice& roll) {
  placement const at = random_placement(scale, roll);
  std::string const ending = made.kind == case_kind::wild ? "  expect sound\n" : "";
  made.placed = "scenario " + name + "\n" + shape + at.statements + blends_after(at.motion) + ending;
  made.unmoved = "scenario " + name + "-unmoved\n" + shape + blends_after({}) + ending;
}

// Makes the planned blends and goes on to an edge that they made or shortened. Changes nothing if there is none.
void blend_again(plan& blends, owned_body& body, std::string const& shape, bool whole_chains, dice& roll) {
  owned_body blended;
  if (!trap_errors([&] { blended = body_from(shape + blend_statements(blends, {})); }).ok()) return;
  if (!check_body_validity(blended.get(), check_level::geometry).ok()) return;

  edge_array const before = sharp_edges_of(body.get());
  edge_array changed = sharp_edges_of(blended.get());
  std::erase_if(changed, [&](EDGE const* edge) {
    return std::ranges::any_of(before, [&](EDGE const* old) { return edge_mid_pos(old) == edge_mid_pos(edge); });
  });
  if (changed.empty()) return;
  EDGE* const picked = roll.one_of(changed);
  edge_array again = with_tangent_chains({picked});
  // One edge out of a smooth chain runs off its faces at its ends, where the body may leave it no way to stop.
  bool const may_fit = (again.size() == 1 || roll.chance(0.6)) && !reach_an_apex(again);
  if (!may_fit && !whole_chains) again = {picked};
  if (blends.mixed) {
    double const size = fitting_size(blended.get(), again) * roll.between(0.05, 1);
    if (size <= least_second_size * blends.operations.front().size) return;
    blends.second = operation_on(again, size);
  }
  body = std::move(blended);
  blends.edges = std::move(again);
  blends.may_fit = may_fit;
  blends.choice = "again";
  blends.has_corners = blends.has_corners || meet_at_corners(blends.edges);
  if (!blends.mixed) blends.operations.push_back(fitting_operation(body.get(), blends.edges, roll));
}

case_kind choose_variable_kind(plan& blends, double wild_share, dice& roll) {
  if (!blends.may_fit || roll.chance(wild_share)) {
    if (blends.may_fit) resize(blends, std::exp(roll.between(0.1, 2)));
    blends.may_fit = false;
    return case_kind::wild;
  }
  if (blends.second || !blends.vertex_operations.empty()) return case_kind::variable_other;
  return blends.operations.size() == 1 && blends.operations[0].points.size() == 1 ? case_kind::variable_edge
                                                                                  : case_kind::variable_chain;
}

// At the end of its edge, an oversize ball may turn round onto another edge of the same two faces. Only a concurrent
// blend then goes on along that edge's whole chain unasked.
void add_edges_in_reach(plan& blends) {
  std::vector<QELposition>& points = blends.operations.back().points;
  if (points.size() != blends.edges.size()) return;  // The corners of a loop and its rim take one operation each.
  ENTITY_LIST reached(blends.edges);
  for (EDGE const* edge : blends.edges) {
    COEDGE const* const coedge = edge->coedge();
    for (EDGE* other : sharp_edges_of(coedge->face())) {
      if (other->coedge(coedge->partner()->face())) reached.add(other);
    }
  }
  edge_array all = with_tangent_chains(reached.array<EDGE>());
  for (std::size_t i = points.size(); i < all.size(); ++i) points.push_back(edge_mid_pos(all[i]));
  blends.edges = std::move(all);
  blends.has_corners = meet_at_corners(blends.edges);
}

blend_request request_for(plan blends, BODY const* body, case_settings const& asked, dice& roll) {
  blend_request made;
  made.kind = asked.variable ? choose_variable_kind(blends, asked.wild_share, roll)
                             : choose_kind(body, blends, asked.wild_share, roll);
  if (asked.whole_chains && made.kind == case_kind::wild && !blends.mixed) add_edges_in_reach(blends);
  made.choice = blends.choice;
  made.has_corners = blends.has_corners;
  made.has_patches = surround_a_corner(blends.edges);
  // The points that a variable radius is laid out on are chosen a little differently in another attitude.
  if (asked.variable) made.volume_tolerance = 1e-5;
  bool const may_go_either_way = made.kind == case_kind::wild && may_undercut(blends);
  made.growth = may_go_either_way ? 0 : growth_of(blends.edges);
  made.write = [blends](QELtransf const& motion) { return blend_statements(blends, motion); };
  return made;
}

ENTITY_LIST operands_of(scenarios::statement const& step, BODY const* body) {
  using namespace scenarios;
  if (step.action == verb::set_vblend) return {vertex_at(body, position_at(step.numbers, 2))};
  if (step.action != verb::fix) return chosen_edges(body, step.edges);
  ENTITY_LIST marked;
  for (ENTITY* edge : edges_of(body)) {
    if (find<ATTRIB_BLEND>(edge)) marked.add(edge);
  }
  for (ENTITY* vertex : vertices_of(body)) {
    if (find<ATTRIB_BLEND>(vertex)) marked.add(vertex);
  }
  return marked;
}

}  // namespace

// What a case of this number is like.
struct turn {
  turn(int index, case_settings const& settings) {
    std::size_t const count = families().size(), round = index / count, place = index % count;
    body = &families()[place];
    if (!settings.extended || round % 3 != 2) return;
    bool const knows_its_blend = place + wide_families().size() >= count;
    if (knows_its_blend) {
      body = &held_family;
    } else {
      request = extended_kinds()[(round / 3 + place) % extended_kinds().size()];
    }
  }

  family const* body;
  char const* request = nullptr;
};

blend_writer written(blend_call const& blend, double scale = 1) {
  return [=](QELtransf const& motion) {
    script out(scale, motion);
    blend(out);
    return out.text();
  };
}

owned_body body_from(std::string const& statements) {
  using namespace scenarios;
  started_library const library;
  shape_stack shapes;
  for (statement const& step : read_statements(statements).statements) {
    ENTITY_LIST operands = blends(step.action) ? operands_of(step, shapes.back().get()) : ENTITY_LIST();
    if (blends(step.action)) check_outcome(call_blend_operation(step, operands, nullptr));
    if (makes_shape(step.action)) check_outcome(apply_shape(step, shapes));
    if (step.action == verb::imprint) check_outcome(imprint_shapes(step, shapes));
  }
  return std::move(shapes.back());
}

void round_corners(owned_body& body, std::string& shape, dice& roll) {
  plan corners = corners_then_rim(body.get(), roll.one_of(loops_of(body.get())), roll);
  if (corners.operations.empty()) return;
  corners.operations.pop_back();
  std::string const rounded = shape + blend_statements(corners, {});
  owned_body made;
  if (!trap_errors([&] { made = body_from(rounded); }).ok()) return;
  body = std::move(made);
  shape = rounded;
}

std::optional<blend_request> choose_request(BODY const* body, char const* extended_kind, double least_size,
                                            case_settings const& asked, dice& roll) {
  if (!extended_kind) {
    plan blends = choose_plan(body, asked, roll);
    if (!is_worth_trying(blends, least_size)) return std::nullopt;
    return request_for(std::move(blends), body, asked, roll);
  }
  std::optional<extended_request> const wanted = choose_extended(extended_kind, body, asked.wild_share, roll);
  if (!wanted || (wanted->may_fit && wanted->size < least_size)) return std::nullopt;
  blend_request made;
  made.kind = !wanted->may_fit            ? case_kind::wild
              : wanted->edges.size() == 1 ? case_kind::extended_edge
                                          : case_kind::extended_chain;
  made.choice = extended_kind;
  // Where a varying size follows the curve fitted to a chain, it depends a little on the attitude.
  if (wanted->varies) made.volume_tolerance = 1e-5;
  made.growth = wanted->may_fit ? growth_of(wanted->edges) : 0;
  made.write = written(wanted->write);
  return made;
}

bool is_among(std::string const& names, int index, case_settings const& settings) {
  turn const its(index, settings);
  return names.find(its.body->name) != std::string::npos ||
         (its.request && names.find(its.request) != std::string::npos);
}

stress_case make_case(std::uint64_t seed, int index, case_settings const& asked) {
  constexpr int max_tries = 100;
  constexpr double least_size = 0.02;
  turn const its(index, asked);
  std::string const name = std::string(its.body->name) + "-" + std::to_string(seed) + "-" + std::to_string(index);
  dice roll(seed, index);
  stress_case made;
  made.family = its.request ? its.request : its.body->name;

  for (int tries = 0; tries < max_tries; ++tries) {
    double const scale = roll.one_of<double>({0.04, 0.1, 0.5, 1, 1, 1, 2.5, 10, 25});
    script shape(scale);
    its.body->write(shape, roll);

    // A body that cannot be made is a finding too, which its scenario will show.
    owned_body body;
    if (!trap_errors([&] { body = body_from(shape.text()); }).ok() || !check_body_validity(body.get()).ok()) {
      made.unmoved = made.placed = "scenario " + name + "\n" + shape.text();
      return made;
    }

    if (shape.blend) {
      bool const held = its.body == &held_family;
      made.kind = held ? case_kind::holdline : case_kind::wide;
      if (!held) made.family += std::string("/") + shape.choice;
      made.volume_before = body_volume(body.get());
      made.growth = shape.growth;
      write_scenarios(made, name + "-" + shape.choice, shape.text(), written(shape.blend, scale), scale, roll);
      return made;
    }

    std::optional<blend_request> wanted;
    std::string shaped = shape.text();
    double volume_at_first = 0;
    bool from_the_first = false;
    if (its.request) {
      if (roll.chance(0.4)) round_corners(body, shaped, roll);
      wanted = choose_request(body.get(), its.request, least_size * scale, asked, roll);
    } else {
      plan blends = choose_plan(body.get(), asked, roll);
      if (!is_worth_trying(blends, least_size * scale)) continue;
      volume_at_first = body_volume(body.get());
      int const first_growth = growth_of(blends.edges);
      if ((asked.variable || !blends.has_corners) && roll.chance(asked.variable ? 0.15 : 0.3))
        blend_again(blends, body, shape.text(), asked.whole_chains, roll);
      if (!is_worth_trying(blends, least_size * scale)) continue;
      bool const twice = blends.second.has_value();
      wanted = request_for(std::move(blends), body.get(), asked, roll);
      // Beneath a second blend, wild ones are of another size than those that the body has.
      from_the_first = wanted->kind == case_kind::wild && twice;
      if (from_the_first && first_growth != wanted->growth) wanted->growth = 0;
    }
    if (!wanted) continue;
    made.kind = wanted->kind;
    made.volume_tolerance = wanted->volume_tolerance;
    made.has_corners = wanted->has_corners;
    made.has_patches = wanted->has_patches;
    made.volume_before = from_the_first ? volume_at_first : body_volume(body.get());
    made.growth = wanted->growth;
    write_scenarios(made, name + "-" + wanted->choice, shaped, wanted->write, scale, roll);
    return made;
  }
  throw std::runtime_error("no case could be made for " + name);
}

}  // namespace stress

}  // namespace qel
