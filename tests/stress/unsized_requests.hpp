// Requests to blend some edges that leave the size open, on everyday parts that may have been blended before.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "tests/stress/bodies.hpp"
#include "tests/stress/chains.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace stress {

// Everyday parts, and the random bodies that fit in with them.
std::vector<family> const& everyday_families();

struct drawn_part {
  owned_body body;
  std::string shape;
};

// With up to three operations behind it.
std::optional<drawn_part> draw_part(family const& kind, dice& roll);

struct unsized_request {
  edge_array edges;
  bool chamfer = false;
  double room = 0;
};

// Nothing where no size can be expected to be made.
std::optional<unsized_request> choose_edges(BODY const* body, dice& roll);

// As a statement. The size may be a mark to be replaced.
std::string sized(unsized_request const& wanted, std::string const& size);

std::string as_text(double value);

}  // namespace stress

}  // namespace qel
