// The edges of a smooth chain that were left out of a request.
//
// A blend that ends where the chain goes on finds no face there to stop at. It may run out into the next edge, where
// that bends away from it, but must not use it up: the caller asked for no blend there.
#pragma once

#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"

namespace qel {

class EDGE;
class changed_faces;

struct unlisted_neighbour {
  BODY const* body;
  CURVE const* path;
  QELinterval range;
  bool tolerant;
  bool may_bend_away;  // It runs on smoothly between other faces.
};

// The neighbours into which the marked edge runs on, of the edges around its ends.
std::vector<unlisted_neighbour> unlisted_neighbours_of(EDGE* edge, start_and_end<std::vector<EDGE*>> const& around);

// Where it has gone from the body, if all of it has that none of the blends can reach from its own edge.
std::optional<QELposition> place_used_up(unlisted_neighbour const& neighbour, std::vector<asked_blend> const& request);

// The unmarked edges of its faces that lie across the ends of the marked one. A ball may still turn off into them, as
// it does where an older round leads it there.
std::vector<EDGE const*> unlisted_turnings_of(EDGE* edge, asked_blend const& asked);

// Where such an edge has gone and has the blend in its place, farther on than any blend can reach from its own edge.
std::optional<QELposition> place_turned_into(asked_blend const& turned, std::vector<asked_blend> const& request,
                                             changed_faces const& changed);

}  // namespace qel
