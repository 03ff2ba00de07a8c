// Neighbouring faces that were each taken for a round resting on the other. One of them must have come first.
#pragma once

namespace qel {

class ENTITY_LIST;

// Takes the later face off the supports of the earlier. Where nothing tells the two apart, neither stays declared.
// Faces that lose their declaration leave the list.
void process_spr_spr_adj_faces(ENTITY_LIST& faces, double tol);

// Gives up the rounds that are none. An edge at a support must not be one that was meant to be sharp: one that fits
// both faces although they meet at an angle. With one side free, such an angle would swing the face about its support,
// and so a round must rest on that side.
void process_free_sided_faces(ENTITY_LIST& faces);

}  // namespace qel
