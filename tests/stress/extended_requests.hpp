// Requests of the extended interface along one edge or one smooth chain, and rounds that are held to a line.
#pragma once

#include <optional>
#include <span>

#include "tests/stress/bodies.hpp"
#include "tests/stress/chains.hpp"

namespace qel {

class BODY;

namespace stress {

struct extended_request {
  blend_call write;  // In the body's own lengths.
  edge_array edges;
  double size = 0;
  bool varies = false;
  bool may_fit = true;
};

// Tapered and rounded chamfers, eased rounds, radii at positions, fixed widths and ellipses.
std::span<char const* const> extended_kinds();

// Of one of these kinds, and of a size that fits but for a share of them. Nothing where the body has no room.
std::optional<extended_request> choose_extended(char const* kind, BODY const* body, double wild_share, dice& roll);

// Bodies with a line imprinted beside an edge, and the round that is held to it.
extern family const held_family;

}  // namespace stress

}  // namespace qel
