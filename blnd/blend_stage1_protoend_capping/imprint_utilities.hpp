// Deleting what an imprint has cut off from a sheet.
#pragma once

namespace qel {

class COEDGE;
class EDGE;
class ENTITY_LIST;

// Adds the coedges of all the faces that hang together with this one across edges of just two coedges.
void cap_coedge_propagate(COEDGE* coedge, ENTITY_LIST& coedges);

// Beware: TRUE when some coedge of the edge is NOT in the list, so that the edge would survive their deletion.
bool cap_all_coedges_in_list(EDGE const* edge, ENTITY_LIST const& coedges);

// Before the coedges go: the vertex-face records at their ends turn to edges that stay, or are lost.
void cap_fix_up_vfints(ENTITY_LIST const& coedges);

// Deletes the faces reached from the coedges. False, deleting nothing, if a coedge in `keep` would go with them.
bool cap_delete_coedges(ENTITY_LIST const& coedges, bool fix_vfints, ENTITY_LIST const* keep = nullptr);

// Removes the coedge's edge if it is a mere point between two others, and moves both pointers off it.
void cap_coedge_point(COEDGE*& coedge, COEDGE*& other);

}  // namespace qel
