// Repairs to the sheets that the capping search builds piece by piece. A coedge dangles when it and its partner run out
// to a tip and back; one that is not marked external is internal.
#pragma once

#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

// Adds the edges round the coedge's start.
void reachable_edges(COEDGE const* coedge, ENTITY_LIST& edges);

// Removes the coedge's edge if it dangles at its end (or start), and gives the coedge that led to it; else null.
COEDGE* cap_prune_dangling_end(COEDGE* coedge, blend_end end);
// Goes on doing so while the partner lies on a face of `sheet`; gives the number of edges removed.
int cap_prune_dangling_cap_coedge(COEDGE* coedge, blend_end end, BODY const* sheet);

// Whether the coedge's edge joins two or more different faces by coedges that are all internal and not univex.
bool cap_on_smooth_edge_extension(COEDGE const* coedge);

// Replaces the ATTRIB_EFINTs of `to` by copies of those of `from` that hold no record.
void copy_null_vfints(VERTEX const* from, VERTEX* to);
// Gives the latest copy of a sheet the very surfaces of the original, and its intersection attributes.
void cap_copy_int_attribs(BODY* source);
// After the fan at a vertex has been parted in two: its records give up the edges of the first for those of the second.
void fix_up_vfints(COEDGE* leaving, COEDGE* staying);

// Untangles loops that cross at a vertex, and removes the pockets that this closes off. Always true.
bool cap_process_inside_out_features(BODY* sheet);
// Joins two dangling tips by an edge without a curve. False, changing nothing, when the sheet cannot be closed.
bool cap_close_open_face(BODY* sheet);

}  // namespace qel
