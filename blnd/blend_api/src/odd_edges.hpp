// All edges at some corners rounded alike, as those of a notched plate or a step.
//
// A patch joins the rounds at each corner. Two of them run into each other on an edge that is shorter than both, such
// as the upright one at the end of a low step. If the edge that differs in convexity from the others goes first at each
// corner, these run round its end in smooth chains, and need no patch. So do those at the other end of the short edge
// if the far edge of the step's wall goes first, too.
//
// Elsewhere an edge may be the odd one at one end, but not at the other, as the upright one between an arm and a taller
// hub. Then the edge that is odd there goes before it.
#pragma once

#include <vector>

#include "kernel/base/vector.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class EDGE;

// Whether a patch joins more than three equal rounds somewhere.
bool have_larger_patches(ENTITY_LIST const& blended);

// The edges in groups that need no patches if they are rounded one after the other. None if the rounds are not equal,
// or have no room for that.
std::vector<ENTITY_LIST> order_without_patches(ENTITY_LIST const& blended);

// The same where each corner is looked at by itself, and corners of one convexity keep their patches if they can.
std::vector<ENTITY_LIST> order_corner_by_corner(ENTITY_LIST const& blended);

// The same, but where any edge of a corner may come first, the order in which the corners lie in the body decides.
// Equal features may then come out differently.
std::vector<ENTITY_LIST> order_corners_as_they_lie(ENTITY_LIST const& blended);

// As the first, where the rounds of a foot and of the rims along it leave no land between them, and nothing of the
// edges across the ends of that. These come last, although the rims end in mitres with some of them. None if there is
// no such mitre.
std::vector<ENTITY_LIST> order_with_parted_mitres(ENTITY_LIST const& blended);

// The same, where a face ends at a smooth edge before the ball of a round comes to touch it, as the land between a
// notch and the bend of a sheet does. By itself that round rests on the next face, but at a corner it would be sought
// on the plane of the first one. So it goes before the others there. None if there is no such land.
std::vector<ENTITY_LIST> order_past_narrow_lands(ENTITY_LIST const& blended);

// The same, where the odd edges are followed by the shortest one of each corner of one convexity, as through the
// thickness of a sheet. The others go round the ends of all these, and need no patches. None if two such edges meet, or
// have no room for the rounds at both their ends, or if an earlier network has made a face beside the others.
std::vector<ENTITY_LIST> order_with_uprights_first(ENTITY_LIST const& blended);

// Corners at which all edges are of one convexity, and one is shorter than the radius, as across the end of a thin
// wall. That one comes last, and rounds the ridge in which the two others have met. None unless a face beside it is
// wider farther on: a ball that rested on its far edge would turn off there.
std::vector<ENTITY_LIST> order_with_outgrown_edges_last(ENTITY_LIST const& blended);

// Corners at which only two rounds meet, and are in different groups, as the first group leaves nothing of one of the
// two edges. To be made while the edges are there.
class mitres_in_turn {
 public:
  explicit mitres_in_turn(std::vector<ENTITY_LIST> const& groups);
  bool any() const;
  // Whether the end of an earlier round lies at one of them. The later round does not go on round that, but runs into
  // it, as in a mitre.
  bool has(EDGE const* end_of_round) const;

 private:
  struct corner {
    QELposition place;
    bool parted;
  };
  std::vector<corner> corners_;
};

}  // namespace qel
