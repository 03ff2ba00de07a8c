// Neighbouring faces that were each taken for a round resting on the other. One of them must have come first.
#pragma once

namespace qel {

class ENTITY_LIST;

// Takes the later face off the supports of the earlier. Where nothing tells the two apart, neither stays declared.
// Faces that lose their declaration leave the list.
void process_spr_spr_adj_faces(ENTITY_LIST& faces, double tol);

// Gives up those of the tested faces that are no rounds, though one rests on them: they keep a single support, and meet
// it in an edge that was meant to be sharp. Made tangent there, they would swing away from the round on their far side.
void process_swinging_faces(ENTITY_LIST const& tested, ENTITY_LIST& faces);

}  // namespace qel
