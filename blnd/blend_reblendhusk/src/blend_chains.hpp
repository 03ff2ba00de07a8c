// The chains (sequences) into which round faces run, from one cross edge to the next.
#pragma once

#include <vector>

#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;

// The three lists belong together by index: removed entries leave gaps. A face's sequence is its place in `sequences`,
// some of which may be empty.
struct blend_chains {
  ENTITY_LIST atts;
  ENTITY_LIST faces;
  std::vector<int> sequence_of;
  std::vector<ENTITY_LIST> sequences;
};

// Joins faces of one radius across smooth circular edges that are springs of neither.
blend_chains find_blend_face_sequences(ENTITY_LIST const& atts, double tol);

// Opens the ends at which a chain stops and closes the others.
void set_end_conditions(blend_chains const& chains, double tol);

// Rejects whole every chain that would be rebuilt badly: one that runs on into a face which is no round, or ends where
// too many edges meet, or beside edges that are not healed. Gives the number of faces that lose their declaration.
int reject_risky_blend_chains(blend_chains& chains, double tol);

// All that recognition does with the rounds it has found: it forms the chains, rejects risky ones, gives each chain one
// radius, merges its faces if asked to, and puts chains before those that rest on them. Gives the number of faces that
// stay declared, merged ones included.
int process_list_of_blend_faces(BODY* body, ENTITY_LIST const& atts, std::vector<ENTITY_LIST>& sequences, double tol);

}  // namespace qel
