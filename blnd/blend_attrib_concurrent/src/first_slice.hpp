// Resting the ball of a march's first slice on its supports.
#pragma once

namespace qel {

class ATTRIB_BLEND;
class EDGE;
class FACE;
class QELposition;
class QELpar_pos;
struct march_record;

// These make the support of one side, the left one first, with what the evaluators work on, and put that side of the
// first slice there. The spine must have its direction already.
void rest_on_face(ATTRIB_BLEND* blend, march_record& march, int side, FACE* face, QELpar_pos const& contact);
void rest_on_edge(ATTRIB_BLEND* blend, march_record& march, int side, EDGE* edge, QELposition const& contact);

}  // namespace qel
