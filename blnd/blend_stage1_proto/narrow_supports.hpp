// Noticing that a support face is too narrow to carry its spring, and finding the entity-entity blend to take over.
#pragma once

#include <vector>

#include "kernel/base/interval.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class ATT_BL_ENT_ENT;
class ATT_BL_SEG;
class COEDGE;
class EDGE;
class FACE;
class VERTEX;
class blend_edge;
class blend_int;
class support_entity;

// Whether a ball that touches the flat face of the coedge from one point to the other does so past the mitre with the
// equal round of the next edge. That one goes on there. So it does in the corners of a land that older fillets have
// narrowed all round. Places of the ball's centre will do as well.
bool is_past_mitre(COEDGE const* own, QELposition const& from, QELposition const& to);

// Whether the other edge runs along the whole of the coedge, as on a rib between two pockets.
bool ends_face_all_along(EDGE const* far, COEDGE const* coedge);
// Whether the flat face of the coedge ends on the way from there to a point that a ball touches, as a tooth of a comb
// does before the next one. Holes in it are no end, unless they have an edge along the whole coedge.
bool face_ends_before(COEDGE const* coedge, QELposition const& touch);

// Whether a ball that touches a face from one point to the other, all past one end of the straight edge, is cut off at
// the farther one by the wall at which the edge ends. An older chamfer does so that has taken the corner, and the end
// of the edge with it.
bool is_cut_off_past_end(EDGE const* edge, QELposition const& from, QELposition const& to);

// Whether the walls at both ends of the edge go on smoothly to these contacts, as the sides of a flange do round a
// bend. They cut off a ball that touches the face between them, even if it does so only past one end of the edge.
bool is_between_bent_walls(EDGE const* edge, blend_int const* from, blend_int const* to);
// Whether it is the same wall at both contacts, at one end of the edge. The blend touches the face only past the whole
// inside of the bend, and nothing would stop it on the way to the other flange.
bool is_past_a_bend(EDGE const* edge, blend_int const* from, blend_int const* to);

// Whether beside the coedge its flat face ends only at edges that lead away from there: from the ends of the coedge, or
// from a corner opposite. They cut off a round while its ball touches the face anywhere.
bool face_ends_aslant_beside(COEDGE const* coedge);

// The edge at which a flat face ends across from its coedge, if it runs along that. Blends of the edges beyond may have
// cut its ends short. The face then goes on in a corner there, which carries no ball. Null if there is none.
COEDGE const* edge_opposite(COEDGE const* own);
// Whether a flat wall stands on the flat face there that leans away from it. Carried on under the face, it would run
// out towards the edges in front of it, so it cannot cut off their rounds.
bool is_foot_of_leaning_wall(EDGE const* edge, FACE const* floor);
// The same of the edge straight across from the middle of the coedge, which has to run along it.
bool face_ends_at_leaning_wall(COEDGE const* coedge);

// True when the proto face is to be abandoned; `replacement` is then the blend that takes over, or null.
bool narrow_support_blend(ATTRIB_FFBLEND* att, FACE* proto_face, bool skip, ATT_BL_ENT_ENT*& replacement);

// Whether the face touches only one support. `narrow` is then the other, and `range` a stretch of the touch.
bool bl_blend_with_narrow_support(FACE* proto_face, blend_edge* edge, support_entity*& narrow, QELinterval& range);

// The stretches and points of a proto face's boundary that lie on one support, in the order of its loops.
class bl_spring_imprint_chain {
 public:
  struct imprint {
    QELinterval range;
    ATT_BL_SEG const* segment;
  };
  std::vector<imprint> imprints;

  bool empty() const { return imprints.empty(); }
  void append(ATT_BL_SEG const* segment);
  // False when the other is empty.
  bool disjoint(bl_spring_imprint_chain const& other) const;
  // False when all lie past one and the same end of the edge. Past both, a hole or a notch interrupts the face.
  bool is_beside(EDGE const* edge) const;
  // The most ends, 0 to 2, at which one imprint leads along smooth edges to the ends of the blended edge.
  int is_spurious(blend_edge const* edge) const;
};

bl_spring_imprint_chain bl_find_spring_imprints(FACE const* proto_face, support_entity const* support);

// Whether the coedge, continued tangentially across smooth edges, ends at the vertex.
bool bl_edge_incident_on_vertex(VERTEX const* vertex, COEDGE* coedge);

// Whether the candidate keeps the good support and has a fit substitute for the narrow one.
bool bl_valid_rollon_attribute(blend_edge* edge, support_entity const* narrow, ATT_BL_ENT_ENT const* candidate);

}  // namespace qel
