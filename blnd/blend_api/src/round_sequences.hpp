// Dividing a request of constant rounds into sequences that are fixed one after another.
//
// A division starts at one vertex and must take in every entity of the request. The edges of sequence n are marked with
// the named attribute "seq<n>", which stays on them. A division is given as the numbers of its sequences in the order
// of fixing, and is empty when the request is to be fixed whole.
#pragma once

#include <vector>

#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;
class EDGE;

// Where equal rounds leave a vertex along one tangent; the sharpest edge goes first.
std::vector<int> split_seq_at_branch(ENTITY_LIST const& blended);

// Where two rounds meet a smooth and a convex edge; the larger goes first. Does nothing to a request that is divided
// already. True when it divided.
bool split_seq_for_miter(ENTITY_LIST const& blended, std::vector<int>& sequences);

// Whether either of these might divide the request.
bool may_be_divided(ENTITY_LIST const& blended);

// Marks the edge and the rounds that lead on from its end (`backwards`: its start), and takes them out of `remaining`.
void make_sequence(EDGE* edge, bool backwards, ENTITY_LIST& remaining, int number);
// The same, as far as the edges are tangent.
void make_sequence_for_miter(EDGE* edge, bool backwards, ENTITY_LIST& remaining, int number);

ENTITY_LIST edges_of_sequence(BODY const* body, int number);

}  // namespace qel
