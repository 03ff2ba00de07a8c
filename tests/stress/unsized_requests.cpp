/*
 * Draws a random part and picks edges on it for a blend whose size is still open. draw_part has a
 * family write a script, builds it, and up to three times adds a blend on edges that choose_edges
 * found, sized from the room measured there. A longer script replaces the old one only if it
 * builds and passes the validity check, so the body and its text stay in step.
 */
#include "tests/stress/unsized_requests.hpp"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string_view>
#include <utility>

#include "kernel/base/errors.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/stress/cases.hpp"
#include "tests/stress/parts.hpp"
#include "tests/stress/room.hpp"

namespace qel {

namespace stress {
namespace {

constexpr double least_room = 0.1;

std::optional<drawn_part> made_from(std::string const& shape) {
  drawn_part made{nullptr, shape};
  if (!trap_errors([&] { made.body = body_from(shape); }).ok()) return std::nullopt;
  if (!check_body_validity(made.body.get()).ok()) return std::nullopt;
  return made;
}

}  // namespace

std::vector<family> const& everyday_families() {
  static std::vector<family> const all = [] {
    std::vector<family> joined(everyday_parts().begin(), everyday_parts().end());
    for (family const& each : families()) {
      constexpr std::string_view fitting[] = {"extrusion", "shaft", "plate", "bracket"};
      if (std::ranges::count(fitting, each.name) > 0) joined.push_back(each);
    }
    return joined;
  }();
  return all;
}

std::optional<drawn_part> draw_part(family const& kind, dice& roll) {
  script shape;
  kind.write(shape, roll);
  std::optional<drawn_part> part = made_from(shape.text());
  // A failed part skips the roll. An attempt that finds no edges or does not build still uses up
  // its turn.
  for (int earlier = part ? roll.whole(0, 3) : 0; earlier > 0; --earlier) {
    std::optional<unsized_request> const wanted = choose_edges(part->body.get(), roll);
    if (!wanted) continue;
    double const size = std::max(std::round(10 * wanted->room * roll.between(0.1, 0.9)) / 10, least_room);
    if (std::optional<drawn_part> blended = made_from(part->shape + sized(*wanted, as_text(size))))
      part = std::move(blended);
  }
  return part;
}

// The braces fix the order of the dice: first the edges, then the kind. A room below least_room
// gives nothing.
std::optional<unsized_request> choose_edges(BODY const* body, dice& roll) {
  if (sharp_edges_of(body).empty()) return std::nullopt;
  unsized_request wanted{with_tangent_chains(pick_edges(body, roll).edges), roll.chance(0.35)};
  if (wanted.edges.empty() || crowd_a_sharp_edge(wanted.edges) || reach_an_apex(wanted.edges)) return std::nullopt;
  std::vector<edge_blend> blends;
  for (EDGE const* edge : wanted.edges) blends.push_back({edge, wanted.chamfer});
  wanted.room = fitting_factor(body, blends);
  if (wanted.room < least_room) return std::nullopt;
  return wanted;
}

std::string sized(unsized_request const& wanted, std::string const& size) {
  script out;
  out.statement(wanted.chamfer ? "chamfer" : "round").word(size.c_str());
  if (wanted.chamfer) out.word(size.c_str());
  for (EDGE const* edge : wanted.edges) out.point("at", edge_mid_pos(edge));
  return out.text();
}

// Fifteen digits keep tenths short: 0.3 is written as 0.3, where seventeen would give
// 0.29999999999999999. The longest result, with sign and exponent, fits in 32 characters.
std::string as_text(double value) {
  char text[32];
  std::snprintf(text, sizeof text, "%.15g", value);
  return text;
}

}  // namespace stress

}  // namespace qel
