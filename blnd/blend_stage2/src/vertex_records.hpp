// Records how the boundary of a blend face meets the blank at the start vertex of one of its coedges.
#pragma once

#include <optional>

namespace qel {

class BODY;
class COEDGE;
class EDGE;
class FACE;

// What is the same for all coedges of the face.
struct sheet_face_context {
  BODY* sheet;
  BODY* blank;
  FACE* face;
  EDGE* blended_edge;  // null for a vertex blend
  std::optional<bool> convex;
  bool slope;
  bool capping;
};

// Where two springs meet, and the face comes to a point at an end of the blended edge.
void record_pointy_vertex(sheet_face_context const& context, COEDGE* coedge);

// False when, while capping, a cross edge turns out to lie in a face: nothing more is then to be recorded for the face.
// Raises BL_UNFIN_SHEET and BL_NO_X_CURVE.
bool record_start_vertex(sheet_face_context const& context, COEDGE* coedge);

}  // namespace qel
