// Replacing the open end of one blend face by the edges of its mitre.
//
// Left and right are as seen along this blend, running into the vertex. The new edges run with the face's loop: from
// its right corner along a capping edge to the cross curve, along that, and by another capping edge to the left corner.
#pragma once

#include "kernel/base/vector.hpp"

namespace qel {

class COEDGE;
class FACE;
class PCURVE;
class surf_surf_int;
class tolerant_surf_surf_int;

struct mitre_face_side {
  QELposition pos;                                     // Where the cross curve ends.
  QELposition cap_pos;                                 // The other sheet's corner: the far one of a capping face.
  tolerant_surf_surf_int const* tssi = nullptr;        // The capping edge; null for none.
  tolerant_surf_surf_int const* other_tssi = nullptr;  // The other sheet's.
  PCURVE* pcurve = nullptr;                            // Of the capping edge on the blend face, if known.
  COEDGE* edge_coedge = nullptr;                       // Of the blended edge.
  COEDGE* close_coedge = nullptr;                      // The other sheet's spring, which closes a capping face.
  bool make_face = false;
  bool same_cvxty = false;  // The edge between the two supports is of the blend's convexity.
};

struct mitre_face_end {
  COEDGE* old_cross_coedge;  // Its partner is on the blend face.
  FACE* other_blend_face;
  surf_surf_int const* cross_ssi;  // One record or two, from right to left.
  bool first_sheet;                // The blend surface is the first of the cross curve, and the other sheet untouched.
  bool convex;
  mitre_face_side left;
  mitre_face_side right;
  bool with_records = true;  // For stage two and capping.
};

// Answers the blend face's first coedge on the cross curve; null when its two parts share no terminator.
COEDGE* add_edges_to_blend_face(mitre_face_end const& end);

}  // namespace qel
