// Neighbouring faces that were each taken for a round resting on the other. One of them must have come first.
#pragma once

namespace qel {

class ENTITY_LIST;

// Takes the later face off the supports of the earlier. Where nothing tells the two apart, neither stays declared.
// Faces that lose their declaration leave the list.
void process_spr_spr_adj_faces(ENTITY_LIST& faces, double tol);

// Gives up the rounds on one support that are none. With its other side free, a slight angle at the support would swing
// such a face about it. So a round must rest on that side, and the edge at the support must not be one that was meant
// to be sharp: one that fits both faces although they meet at an angle.
void process_free_sided_faces(ENTITY_LIST& faces);

}  // namespace qel
