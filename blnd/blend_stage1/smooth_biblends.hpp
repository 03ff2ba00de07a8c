// Blends that run on smoothly into one another at a vertex.
//
// At a bi-blend vertex a blended edge meets the next one of its sequence, and some other edge is smooth. A coedge
// stands for the end of its edge at which it starts; its "exit" is the coedge of that next edge which starts there too.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class ATTRIB_BLEND;
class ATTRIB_VAR_BLEND;
class COEDGE;
class EDGE;
class ENTITY_LIST;
class VERTEX;

// Null unless the exit's blend, which `exit_att` gets, is in the list.
COEDGE* bi_blend_vertex_exit(COEDGE const* coedge, ENTITY_LIST const& atts, ATTRIB_BLEND*& exit_att);
// False also when the coedge's own blend is among those `done`.
bool bi_blend_vertex(COEDGE const* coedge, ENTITY_LIST const& done, int& n_smooth, EDGE*& first_smooth,
                     ATTRIB_BLEND*& exit_att, COEDGE*& exit);

// Carries the blend on over the edges that lie between the same two loops, listing their blends in `passed`, and marks
// the vertex where that stops as a bi-blend. `new_start` gets the coedge at which the blend now starts, or null when
// there was no walk. Answers whether the blend meets a bi-blend.
bool find_bi_blend(COEDGE* coedge, int& n_smooth, EDGE*& first_smooth, ENTITY_LIST& passed,
                   opt_ref<COEDGE*> new_start = NULL_REF);
void make_single_bi_blend(COEDGE* coedge);
// Releases the neighbours that were passed over, if the blend's sheet did not run on across the vertex after all.
void unsuspend_bl_atts(COEDGE* coedge, ENTITY_LIST const& atts);

// The smooth chain of variable-radius blends through this one, first to last.
void find_var_blend_seq(ATTRIB_VAR_BLEND* att, ENTITY_LIST& chain, bool& first_forward, bool& last_forward,
                        bool& all_variable);
void ENTITY_LIST__reverse(ENTITY_LIST& list);

}  // namespace qel
