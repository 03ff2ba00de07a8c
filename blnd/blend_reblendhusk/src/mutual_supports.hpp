// Neighbouring faces that were each taken for a round resting on the other. One of them must have come first.
#pragma once

namespace qel {

class ENTITY_LIST;

// Takes the later face off the supports of the earlier. Where nothing tells the two apart, neither stays declared.
// Faces that lose their declaration leave the list.
void process_spr_spr_adj_faces(ENTITY_LIST& faces, double tol);

}  // namespace qel
