// Blends that meet in mitres, or whole networks of blends, each made as if the others were not there.
//
// Together they are refused where one of them reaches past its neighbour to the next, as the rounds of a face do that
// are wider than half of it.
#pragma once

#include <functional>

#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;

// Whether the blends are several smooth sequences that meet in pairs, and only edges of their own kind end where some
// of them do. Each then goes straight on past the end of the other, and cuts that off. Others may be joined by patches.
bool meet_in_plain_mitres(ENTITY_LIST const& blended, bool or_in_patches = false);

// Those that patches join to the blends of concave edges, as in the inner corners of a channel's end, if all others are
// convex. None if there are no others.
ENTITY_LIST joined_to_feet(ENTITY_LIST const& blended);

// Whether they go right round an outline with just one inner corner, as that of an L, where two of them meet. These may
// run into each other before they come to the short edge between them.
bool have_lone_corner(ENTITY_LIST const& blended);

// Whether two feet meet in an inner corner, and all others are convex and lead from one to the other, as round the side
// of a gusset; or the same with rims and concave blends.
bool go_round_from_foot_to_foot(ENTITY_LIST const& blended);

// Whether two of one kind run into each other on a face before they come to the edge that lies between them, or on that
// edge, as where a rim that is blended all round comes back to an older chamfer of an upright edge from both sides. One
// of the two then ends in the middle of its edge, and the other half is made apart.
bool can_be_parted_where_they_cross(ENTITY_LIST const& blended);

// Whether they are one smooth chain that goes right round an outline with a single corner, where it meets itself. If
// only two blends made in turn can meet there, the halves of both edges at the corner are made apart.
bool come_back_to_their_corner(ENTITY_LIST const& blended);

// Whether they meet where an upright edge of the other kind parts two arcs, as it does between two discs that overlap.
// Wide blends of these have no common curve there. Each then ends at the wall of the other.
bool meet_at_notches(ENTITY_LIST const& blended);

// Whether an edge goes on in line into another one, between which the angle of the faces changes, as along a wall's rim
// where a gusset reaches that, or two come to a corner from both sides of a foot that ends there. Such blends run
// beside or past each other, and have no common curve. Each ends by itself.
bool have_no_common_curve(ENTITY_LIST const& blended);

// Whether two outlines touch at a point where all edges are blended, as the rim of a nut's chamfer does if that is as
// wide as the nut. No patch fits between blends that set out in one direction.
bool have_outlines_that_touch(ENTITY_LIST const& blended);

// Whether the blends are several networks, each of one convexity.
bool are_plain_networks(ENTITY_LIST const& blended);

using blend_maker = std::function<void(BODY* body, ENTITY_LIST const& part)>;

// All on a solid. `blend` is given one sequence, or network, after the other, each on a copy of the body. A stretch is
// all the sequences that meet one after the other in inner corners.
void blend_stretches_apart(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend);
// All but one of the two, and then that one with its other neighbours.
void blend_round_from_lone_corner(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend);
void blend_up_to_crossings(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend);
void blend_up_to_own_corner(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend);
void blend_sequences_apart(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend);
// All that is joined, but not where outlines only touch.
void blend_touching_outlines_apart(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend);
// Those joined to feet are made in the body itself, and the others on one copy.
void blend_apart_from_feet(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend);
// Each foot with all the others, as if the second one were not there.
void blend_foot_by_foot(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend);
void blend_networks_apart(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend);

}  // namespace qel
