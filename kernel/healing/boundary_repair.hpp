// Mending the edges and vertices round faces that were given new surfaces. What cannot be mended raises an error, so
// that whoever changed the surfaces can take them back.
#pragma once

namespace qel {

class EDGE;
class ENTITY_LIST;
class VERTEX;

// Gives the edge the branch of its faces' intersection that is nearest to its old curve: a line, circle or ellipse
// where there is one. A curve that already lies on both faces is kept, which is all that can be done for a tangent
// edge.
void intersect_faces_of(EDGE* edge);

// Moves the vertex to where the faces and the other edges round it meet. False if they do not.
bool move_to_meeting(VERTEX* vertex, ENTITY_LIST const& ignored_edges);

// Brings together what meets at each vertex of the faces, once their edges have their curves: moves the vertices that
// are not marked as computed, lengthens curves that end short of them, makes the parameter curves that are missing and
// measures tolerances again. No other vertex moves. Then it checks the faces.
void settle_boundaries(ENTITY_LIST const& faces);

}  // namespace qel
