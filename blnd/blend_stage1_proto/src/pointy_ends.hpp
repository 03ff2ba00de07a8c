// Ends at which the blend surface runs into a vertex of the blended edge, so that the springs meet there.
#pragma once

namespace qel {

class ATTRIB_BLEND;
class BODY;
class EDGE;
class ffblend_geom;
class support_face;

// Snaps the contacts at such a vertex to it, and removes those beyond. The edge may be null.
void clean_up_pointy_end_intercepts(EDGE const* edge, support_face* left, support_face* right,
                                    ffblend_geom const* geom);

// Where a round has all but shrunk to a point among tangent faces, a tolerant vertex replaces its cross edge.
void make_tolerant_pointy_ends(BODY* proto_body, ATTRIB_BLEND* att);

}  // namespace qel
