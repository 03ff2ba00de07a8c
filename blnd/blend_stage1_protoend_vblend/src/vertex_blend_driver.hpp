// One attempt of stage one at a blended vertex.
#pragma once

namespace qel {

class BODY;
class VERTEX;
class blend1_data;

// Records the faces on the vertex blend, or suspends it if it needs none, or puts it off until its edges are made.
void make_sheet_faces_for_vertex(VERTEX* vertex, BODY* sheet, blend1_data& data);

}  // namespace qel
