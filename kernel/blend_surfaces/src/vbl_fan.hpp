// The form that an n-sided patch takes where a plate would fold.
//
// The plate is then flat, and each ribbon holds, for the ray of the domain that ends at s on its side, the coefficients
// of the square (`offset`) and the cube (`slope`) of the share of the way out.
#pragma once

#include "kernel/blend_surfaces/src/vbl_patch.hpp"

namespace qel {

// Null unless the sides look like a star from some direction that all their neighbours face.
std::unique_ptr<vbl_patch> span_by_fan(std::span<vbl_boundary const> sides);

// For the corner at which each side starts: how the derivative of each of the two terms jumps across its ray.
std::vector<vbl_ribbon::row> fan_creases(vbl_domain const& domain, std::span<vbl_ribbon const> spokes);

void add_fan(vbl_domain const& domain, std::span<vbl_ribbon const> spokes, std::span<vbl_ribbon::row const> creases,
             QELpar_pos const& uv, int order, domain_jet<QELvector>& sum);

}  // namespace qel
