// Whether a corner of three rounds can be closed by rolling the ball of two of them round the third, which is then
// called distinguished. A coedge starts at the vertex.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class COEDGE;
class ENTITY_LIST;
class VERTEX;

// It is clearly the largest, or of the other convexity, or one of three equal constant rounds.
bool rb_vbl_distinguished_edge(COEDGE* coedge, opt_ref<ENTITY_LIST const> atts = NULL_REF);

// On success `odd` tells whether this coedge's blend is distinguished.
bool rb_vtx_blnd_possible(VERTEX* vertex, COEDGE* coedge, ENTITY_LIST const& atts, opt_ref<bool> odd = NULL_REF);

}  // namespace qel
