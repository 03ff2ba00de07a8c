// Closing one open coedge of the blend sheet by searching the blank for the best cap.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class COEDGE;
class ENTITY_LIST;
class FACE;
class cap_info;
class cap_open_faces;
class cap_scorer;

// `adjacent` is the coedge beyond the boundary that the blend crosses where the cap starts; when it lies in the sheet
// itself, the edge of `next` tells the convexity there. Given a `start_face`, the cap starts between it and `far_face`.
// On success `bounding` lists the coedges of the blend faces that run along the cap, and `deleted` says whether the
// faces beyond it have gone. The caller holds a use of `info`, or else it goes with the search.
bool cap_open_coedge(COEDGE* open, COEDGE* adjacent, COEDGE* next, cap_info* info, cap_scorer* scorer,
                     ENTITY_LIST& bounding, opt_ref<bool> deleted = NULL_REF, FACE* start_face = nullptr,
                     FACE* far_face = nullptr);

// Adds the coedges in the loop of `from` that run along blend faces, or their partners. The last added is the first met
// going backwards (`at_start`) or forwards from it.
void find_tool_coeds(COEDGE* from, cap_open_faces const* open_faces, bool at_start, bool partners, ENTITY_LIST& found);

// Makes the coedge's edge and vertices tolerant where their gaps call for it, updating the pointer and the list.
void check_replace_tolerant(COEDGE*& coedge, ENTITY_LIST& list);

// The wall above an older round that comes up just as far as the edge at which the cap sets out. It is no neighbour of
// that edge, but has its border in line with it. A null `target` may be any.
FACE* wall_above_older_round(COEDGE const* crossed, FACE const* target);

}  // namespace qel
