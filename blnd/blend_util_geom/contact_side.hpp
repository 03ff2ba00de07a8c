// The two sides of a contact: the loop of the support comes in on one, and goes out on the other.
//
//              +-----------------<-----------------+
//              |     what stays of the support     |
//     entering v                                   ^ leaving
//          end o <------------ spring ------------ o start
//      leaving v                                   ^ entering
//              +----------------->-----------------+
//                         blended edge
//
// So the blended edge lies on the entering side where a spring starts, and on the leaving side where it ends. A cap or
// a cross edge starts where a spring ends, and the other way round.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

enum class contact_side { entering_side = 0, leaving_side = 1 };
using enum contact_side;
inline constexpr contact_side both_contact_sides[] = {entering_side, leaving_side};

constexpr contact_side opposite(contact_side side) { return side == entering_side ? leaving_side : entering_side; }

// Whether a walk that sets out from the contact on that side follows the loop, and to which end of a coedge it comes.
constexpr bool follows_loop(contact_side side) { return side == leaving_side; }
constexpr blend_end end_ahead(contact_side side) { return follows_loop(side) ? at_end : at_start; }
constexpr blend_end end_behind(contact_side side) { return opposite(end_ahead(side)); }

// On which side of the contact at that end of a spring, or of a cap or cross edge, the blended edge lies.
constexpr contact_side edge_side_of_spring(blend_end end) { return end == at_start ? entering_side : leaving_side; }
constexpr contact_side edge_side_of_cross(blend_end end) { return opposite(edge_side_of_spring(end)); }

// One thing for each side.
template <class T>
struct entering_and_leaving {
  T entering{};
  T leaving{};

  constexpr T& operator[](contact_side side) { return side == entering_side ? entering : leaving; }
  constexpr T const& operator[](contact_side side) const { return side == entering_side ? entering : leaving; }
  bool operator==(entering_and_leaving const&) const = default;
};

}  // namespace qel
