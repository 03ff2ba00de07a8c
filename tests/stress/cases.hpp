// Random blending cases: a body, the edges to blend, and a size that is judged from the body's geometry alone.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "kernel/base/transf.hpp"
#include "tests/stress/dice.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace stress {

enum class case_kind {
  round,           // fits within its faces
  chamfer,         // the same
  mixed,           // the same, with blends of different sizes or kinds in one fix
  wild,            // of any size, and so only has to be sound
  variable_edge,   // a round of variable radius that fits, on one edge
  variable_chain,  // the same along smooth chains and loops
  variable_other,  // the same with vertex blends, or beneath another round
  wide,            // fits, but not within its faces; or lies between given entities
  extended_edge,   // a request of the extended interface that fits, on one edge
  extended_chain,  // the same along a smooth chain or a ring
  holdline         // a round held to a line
};

struct stress_case {
  std::string family;
  case_kind kind = case_kind::round;
  // Two scenarios: at a random place and attitude, and as the body was made.
  std::string placed;
  std::string unmoved;
  bool has_corners = false;  // some blends of one call meet at an angle
  bool has_patches = false;  // some of them end in a vertex blend
  double volume_before = 0;
  int growth = 0;                  // 1 when all the edges are concave, -1 when all are convex
  double volume_tolerance = 1e-7;  // between the two scenarios
};

// As shape_from, but some of the statements may be blends.
owned_body body_from(std::string const& statements);

// So that the body has a smooth chain, if one of its loops allows. The statements that made it are added to.
void round_corners(owned_body& body, std::string& shape, dice& roll);

struct case_settings {
  double wild_share = 0.15;
  bool variable = false;
  bool whole_chains = false;  // Never blends one edge out of a smooth chain.
  // A third of the cases are requests of the extended interface. The others are as without it.
  bool extended = false;
};

// Blends to make on a body.
struct blend_request {
  case_kind kind = case_kind::round;
  std::string choice;
  bool has_corners = false;
  bool has_patches = false;
  int growth = 0;
  double volume_tolerance = 1e-7;
  std::function<std::string(QELtransf const&)> write;  // The statements, for the body as moved.
};

// Of a kind of the extended interface, if one is named. Nothing where the edges that came up have no room for the least
// size.
std::optional<blend_request> choose_request(BODY const* body, char const* extended_kind, double least_size,
                                            case_settings const& asked, dice& roll);

// The families take turns, and so do the extended requests. The list is of names of either.
bool is_among(std::string const& names, int index, case_settings const& settings);

// Depends on nothing but its arguments.
stress_case make_case(std::uint64_t seed, int index, case_settings const& asked);

}  // namespace stress

}  // namespace qel
