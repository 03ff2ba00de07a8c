// Trimming two capped blend faces to the curve in which they cross, and joining them along it.
#pragma once

namespace qel {

class ENTITY_LIST;
class FACE;

// `edge_starts_here` says whether the edge of this face's blend starts at the mitre. Faces that the join leaves over
// are put on `del_list`.
bool handle_mitre_intersection(FACE* other_face, FACE* this_face, bool edge_starts_here, ENTITY_LIST& del_list);

// Merges a chain of successive coedges into its first, which alone stays in the list.
void merge_tool_states(ENTITY_LIST& tools);

}  // namespace qel
