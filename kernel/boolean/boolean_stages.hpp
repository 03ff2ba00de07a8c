// The Boolean in four stages: find the intersection graph, imprint it on both bodies, select and sew, tidy up.
//
// The result is left in the blank and the tool is used up; faces that are only trimmed stay the same objects. The tool
// may be an open sheet whose normals are those of the result and whose free edges lie on the blank. Both bodies must
// have the same transform: everything is done in their own coordinates.
#pragma once

#include <functional>
#include <span>

#include "kernel/boolean/intersection_graph.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

enum BOOL_TYPE : int { UNION = 0, INTERSECTION = 1, SUBTRACTION = 2 };

// The first stage changes neither body. It returns the graph, which always has an ATTRIB_INTGRAPH, and leaves it in
// `int_graph` too.

// Intersects the two bodies in full.
BODY* bool_stage_one(BODY* tool, BODY* blank);

// For a sheet that was built to fit the blank. Its free edges are laid on the blank; a pair of faces with an
// ATTRIB_FACEINT on the sheet's face, or an edge and a face with an ATTRIB_EFINT, is taken to meet as recorded, and
// only other pairs are intersected.
BODY* bool_stage_one_protected(BODY* sheet, BODY* blank);

struct face_pair {
  FACE* tool;
  FACE* blank;
};

// Intersects just these pairs, which may repeat.
BODY* bool_stage_one_selective(BODY* tool, BODY* blank, std::span<face_pair const> pairs);

// Imprints the graph on both bodies and uses up its wires; the graph body stays for the caller to lose. Lists, for each
// edge of the graph, the blank's edge along it, new or not.
ENTITY_LIST bool_stage_two(BODY* graph);

// The blank's faces that go although the sheet neither rests on them nor cuts them, among all that go.
struct swallowed_faces {
  ENTITY_LIST const& swallowed;
  ENTITY_LIST const& discarded;  // the tool's, too
  std::span<FACE* const> adopted;
};
// Raises if faces go that should have stayed. It is asked while all are still in place.
using swallowed_test = std::function<void(swallowed_faces const&)>;

// Deletes the faces that the relations discard and sews the rest of the tool into the blank. Where two edges are sewn,
// the listed one survives. Confirmed relations decide; where there are none, a face that runs the same way as the tool
// along one of its free edges is replaced by it, and otherwise the type decides. Raises if the relations contradict
// each other, or a solid would be left open.
void bool_stage_three(BODY* tool, BODY* blank, ENTITY_LIST& new_edges, shell_lump const* shells, BOOL_TYPE type = UNION,
                      swallowed_test const& test = {});

// Drops lost edges from the list and strips the Boolean's attributes from the result.
void bool_stage_four(ENTITY_LIST& new_edges, BODY* blank);

}  // namespace qel
