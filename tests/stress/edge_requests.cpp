/*
 * Draws a random body and random blends for its edges, and writes both as scenario text in up to
 * three variants that are held to the same demands. make_edge_requests tries again until draw
 * yields a valid body and choose_request a request that has edges; a request without edges stands
 * for failure. Sizes begin as proportions and become lengths in scale_to_fit, which therefore
 * comes last. One dice goes through all the steps, so a roll added or moved changes what a seed
 * and index stand for.
 */
#include "tests/stress/edge_requests.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <stdexcept>
#include <vector>

#include "kernel/base/errors.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/stress/bodies.hpp"
#include "tests/stress/cases.hpp"
#include "tests/stress/chains.hpp"
#include "tests/stress/demands.hpp"
#include "tests/stress/room.hpp"

namespace qel {

namespace stress {
namespace {

constexpr double largest_share = 0.95;  // Of the size at which something is used up.
constexpr double least_size = 0.02;     // At scale 1.

struct request {
  std::vector<edge_request> edges;
  bool at_once = false;   // One call makes them all, with the sizes of the first.
  bool extended = false;  // So that chamfers between any faces are made.
  bool apart = true;      // No blend reaches another, or the end of its faces.
  bool fits = true;       // Nor is anything else in its way.
};

// Some chains get one blend along them all, as they can only have, and some a different one for each edge.
void choose_sizes(request& wanted, edge_array const& edges, dice& roll) {
  bool const own_sizes = roll.chance(0.3);
  // Half of the requests have rounds only, a quarter mix both kinds, and a quarter have chamfers
  // only.
  double const chamfer_share = roll.one_of<double>({0, 0, 0.4, 1});
  ENTITY_LIST done;
  for (EDGE* edge : edges) {
    if (done.contains(edge)) continue;
    // The walk covers the whole chain even where only some of its edges were picked, so that joint
    // stays right. Links that were not picked get no blend.
    edge_array const whole = with_tangent_chains({edge});
    auto [chain, joint] = in_order(whole);
    // Where in_order gives nothing, the links are taken as they come, beginning at the start of
    // this edge.
    if (chain.empty()) chain = whole, joint = edge->start();
    bool chamfer = roll.chance(chamfer_share);
    double left = roll.between(0.3, 1), right = chamfer && roll.chance(0.4) ? roll.between(0.3, 1) : left;
    for (EDGE* link : chain) {
      if (own_sizes && roll.chance(0.5)) left = right = roll.between(0.3, 1);
      // The sizes are left and right as seen along the walk. For a link that runs against it the
      // sides change places: 0.4 and 0.7 are written as 0.7 and 0.4.
      bool const forwards = link->start() == joint;
      if (std::ranges::count(edges, link) > 0)
        wanted.edges.push_back({{link, chamfer, {forwards ? left : right, forwards ? right : left}}});
      joint = other_end(link, joint);
    }
    done.add(whole);
    // Own sizes can leave a step between smooth links, so a longer chain does not count as fitting
    // then, even if the rolls happened to keep one size.
    wanted.fits = wanted.fits && !(own_sizes && chain.size() > 1);
  }
}

void choose_stops(request& wanted, dice& roll) {
  for (edge_request& each : wanted.edges) {
    EDGE const* const edge = each.blend.edge;
    if (!roll.chance(0.5)) continue;
    // A true length, not a proportion, so scale_to_fit leaves it alone. At most 0.4 goes from each
    // end, so at least a fifth of the edge keeps its blend.
    each.stop = roll.between(0.05, 0.4) * edge->length();
    each.stop_angle = roll.chance(0.6) ? 90 : roll.whole(60, 120);
    // The rest of a smooth chain would have nothing to end at.
    wanted.fits = wanted.fits && with_tangent_chains({const_cast<EDGE*>(edge)}).size() == 1;
  }
}

// Answers whether there is room for blends of any use.
bool scale_to_fit(request& wanted, BODY const* body, double least, dice& roll) {
  std::vector<edge_blend> blends;
  for (edge_request const& each : wanted.edges)
    blends.push_back({each.blend.edge, each.blend.chamfer, std::max(each.blend.sizes[0], each.blend.sizes[1])});
  // For a fitting factor of 10 this gives between 0.475 and 9.5.
  double factor = largest_share * fitting_factor(body, blends) * roll.between(0.05, 1);
  if (roll.chance(0.25)) {
    // Makes the blends about 1.05 to 4.5 times as large. They may still fit if the share above was
    // small, but nothing is promised for them any more.
    factor *= std::exp(roll.between(0.05, 1.5));
    wanted.apart = wanted.fits = false;
  }
  for (edge_request& each : wanted.edges) {
    for (double& size : each.blend.sizes) size *= factor;
  }
  // The factor is the size that a proportion of 1 gets, so a proportion of 0.3 may come out at 0.3
  // of the least.
  return factor >= least;
}

// The order matters: chains are completed before the edges are judged, and the sizes are made
// equal for a single call before they are scaled. The result has no edges if nothing could be
// chosen or the factor came out too small.
request choose_request(BODY const* body, bool sheet, double least, dice& roll) {
  edge_array edges = pick_edges(body, roll).edges;
  if (roll.chance(0.85)) edges = with_tangent_chains(edges);
  request wanted;
  wanted.apart = !crowd_a_sharp_edge(edges) && !reach_an_apex(edges);
  // Where completing the chains would add edges, a smooth chain is blended in part only, and the
  // request does not count as fitting.
  wanted.fits = wanted.apart && edges.size() == with_tangent_chains(edges).size();
  choose_sizes(wanted, edges, roll);
  if (wanted.edges.empty()) return {};
  if (std::ranges::any_of(wanted.edges, [](edge_request const& each) { return each.blend.chamfer; })) {
    wanted.extended = roll.chance(0.6);
    wanted.fits = wanted.fits && wanted.extended;
  }
  // One call for all takes no edges of sheets, and that of the extended interface measures chamfers in another way.
  wanted.at_once = !sheet && !wanted.extended && roll.chance(0.2);
  if (wanted.at_once) {
    // A single call carries one size, so every edge takes the kind and first size of the first
    // one. The demands are worked out from these same values.
    sized_blend const first = wanted.edges[0].blend;
    for (edge_request& each : wanted.edges) {
      each.blend = {each.blend.edge, first.chamfer, {first.sizes[0], first.sizes[0]}};
    }
  } else if (roll.chance(0.25)) {
    choose_stops(wanted, roll);
  }
  return scale_to_fit(wanted, body, least, roll) ? wanted : request();
}

// ---- As statements

void mark(script& out, edge_request const& wanted) {
  sized_blend const& blend = wanted.blend;
  bool const stops = wanted.stop > 0;
  if (blend.chamfer) {
    out.statement(stops ? "set_stopped_chamfer" : "set_chamfer", {blend.sizes[0], blend.sizes[1]});
  } else {
    // One size is enough here: uneven sides are drawn for chamfers alone.
    out.statement(stops ? "set_stopped_round" : "set_round", {blend.sizes[0]});
  }
  if (stops) out.numbers({wanted.stop, 0, wanted.stop_angle});
  out.point("at", edge_mid_pos(blend.edge));
}

// The scale is 1 because sizes and points were measured on a body already built at its scale. Only
// the motion remains to be applied.
std::string request_statements(request const& wanted, std::vector<int> const& order, QELtransf const& motion) {
  script out(1, motion);
  if (wanted.at_once) {
    sized_blend const& first = wanted.edges[0].blend;
    out.statement(first.chamfer ? "chamfer" : "round", {first.sizes[0]});
    if (first.chamfer) out.numbers({first.sizes[1]});
    for (int const i : order) out.point("at", edge_mid_pos(wanted.edges[i].blend.edge));
  } else {
    for (int const i : order) mark(out, wanted.edges[i]);
    out.statement("fix");
  }
  return out.text();
}

// What each is for follows it as a comment, by which failures are sorted.
std::string demand_statements(demands const& wanted, QELtransf const& motion) {
  script out(1, motion);
  for (demand const& each : wanted.points) {
    out.statement("expect").point("on", each.point).word("within").numbers({each.within}).word("#").word(each.why);
  }
  QELinterval const& volume = wanted.volume;
  if (!volume.empty()) {
    out.statement("expect volume").numbers({volume.mid_pt()}).word("within");
    // The tolerance is relative: a volume from 90 to 110 is written as 100 within 0.1.
    out.numbers({volume.length() / 2 / volume.mid_pt()}).word("# the volume that blends can reach");
  }
  return out.text();
}

// A closed edge has no ends to stop at.
std::vector<edge_request> without_idle_stops(std::vector<edge_request> requests) {
  for (edge_request& each : requests) {
    if (each.blend.edge->start() == each.blend.edge->end()) each.stop = 0;
  }
  return requests;
}

std::vector<int> in_turn(std::size_t count) {
  std::vector<int> order(count);
  std::iota(order.begin(), order.end(), 0);
  return order;
}

std::vector<int> shuffled(std::size_t count, dice& roll) {
  std::vector<int> order = in_turn(count);
  // Two edges are only reversed, as a shuffle could put them back in their first order. The test
  // of the count also keeps the loop from running for a count of zero, where count - 1 wraps
  // round.
  std::ranges::reverse(order);
  for (std::size_t i = count - 1; count > 2 && i > 0; --i)
    std::swap(order[i], order[roll.whole(0, static_cast<int>(i))]);
  return order;
}

// ---- Bodies

// Takes a face away, which leaves a sheet.
bool open_up(owned_body& body, std::string& shape, dice& roll) {
  // The face to remove is named by a point beside one of its edges. The body is then built anew
  // from the longer text, and both arguments change only once the result is valid and still has
  // sharp edges, so a failure leaves them as they were.
  EDGE const* const edge = roll.one_of(edges_of(body.get()));
  COEDGE const* const beside = roll.one_of(coedges_of(edge));
  script statement;
  statement.statement("open").point("", point_beside(beside, 0.05 * edge->length()));
  owned_body opened;
  std::string const text = shape + statement.text();
  if (!trap_errors([&] { opened = body_from(text); }).ok()) return false;
  if (!check_body_validity(opened.get()).ok() || sharp_edges_of(opened.get()).empty()) return false;
  body = std::move(opened);
  shape = text;
  return true;
}

// The two must stay in step: the scenario rebuilds the body from the text, while edges and demands
// are taken from the body.
struct drawn_body {
  owned_body body;
  std::string shape;  // Its statements.
  bool sheet = false;
};

std::optional<drawn_body> draw(family const& kind, double scale, dice& roll) {
  script drawn(scale);
  kind.write(drawn, roll);
  drawn_body made{nullptr, drawn.text(), roll.chance(0.1)};
  if (!trap_errors([&] { made.body = body_from(made.shape); }).ok()) return std::nullopt;
  if (!check_body_validity(made.body.get()).ok()) return std::nullopt;
  if (roll.chance(0.4)) round_corners(made.body, made.shape, roll);
  if (made.sheet && !open_up(made.body, made.shape, roll)) return std::nullopt;
  return made;
}

void write_scenarios(edge_requests_case& made, std::string const& name, drawn_body const& drawn, request const& wanted,
                     double scale, dice& roll) {
  // Worked out once, on the body as made. The variants only move the points, so all of them are
  // held to the same result.
  demands const held = demands_on(drawn.body.get(), without_idle_stops(wanted.edges));
  auto const written = [&](char const* variant, std::vector<int> const& order, placement const& at) {
    return "scenario " + name + variant + "\n" + (wanted.extended ? "  extended\n" : "") + drawn.shape + at.statements +
           request_statements(wanted, order, at.motion) + demand_statements(held, at.motion);
  };
  std::size_t const count = wanted.edges.size();
  made.as_made = written("", in_turn(count), {});
  // Stays empty for a single edge, which has no other order.
  if (count > 1) made.reordered = written("-reordered", shuffled(count, roll), {});
  made.placed = written("-placed", in_turn(count), random_placement(scale, roll));
}

}  // namespace

edge_requests_case make_edge_requests(std::uint64_t seed, int index) {
  constexpr int most_tries = 100;
  family const& kind = families()[index % families().size()];
  std::string const name = std::string(kind.name) + "-" + std::to_string(seed) + "-" + std::to_string(index);
  dice roll(seed, index);
  // The dice are not reset between tries, so each try goes on to new numbers.
  for (int tries = 0; tries < most_tries; ++tries) {
    double const scale = roll.one_of<double>({0.04, 0.1, 0.5, 1, 1, 1, 2.5, 10, 25});
    std::optional<drawn_body> const drawn = draw(kind, scale, roll);
    if (!drawn) continue;
    request const wanted = choose_request(drawn->body.get(), drawn->sheet, least_size * scale, roll);
    if (wanted.edges.empty()) continue;
    // The order may matter only where a single call makes blends that reach each other.
    edge_requests_case made{kind.name, wanted.fits, wanted.apart || !wanted.at_once, drawn->sheet};
    write_scenarios(made, name, *drawn, wanted, scale, roll);
    return made;
  }
  throw std::runtime_error("no case could be made for " + name);
}

}  // namespace stress

}  // namespace qel
