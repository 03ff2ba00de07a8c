// Which blended edges and vertices belong together, judged from the body and its attributes alone.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class COEDGE;
class EDGE;
class ENTITY;
class ENTITY_LIST;
class VERTEX;

// Lists the blended edges and vertices connected to `start`, or those of them that `filter` holds. With `same_cvx` the
// search passes between convex and concave edges only through a vertex blend that is set back. Always true.
bool find_blend_graph(ENTITY* start, ENTITY_LIST& list, bool same_cvx = false,
                      opt_ref<ENTITY_LIST const> filter = NULL_REF);

// Whether the edge is smooth at its middle.
bool smooth_edge(EDGE* edge);
// Whether it carries any blend attribute.
bool blended(ENTITY const* entity);
// Of a constant or variable round; -1 for any other blend.
double get_radius(ATTRIB_FFBLEND* att, bool at_end);
// Whether the blend that arrives along `first` goes on unchanged along `second`.
bool same_ed_blend(COEDGE* first, COEDGE* second);

// Each of these answers whether it found what it looks for, and adds that to the list.

// The vertex itself, if blended. Raises BL_ON_SH_BNDRY when it is then on the boundary of a sheet.
bool add_blended_v(VERTEX* vertex, ENTITY_LIST& list);
// Every blended edge at the vertex.
bool add_bl_eds_of_vertex(VERTEX* vertex, ENTITY_LIST& list);
// The one edge that continues `edge` smoothly.
bool add_bl_ed_of_smooth_v(VERTEX* vertex, EDGE* edge, bool same_blend, ENTITY_LIST& list);
// The blended edge that meets `edge` in a mitre.
bool add_bl_ed_of_mitre_v(VERTEX* vertex, EDGE* edge, ENTITY_LIST& list);
// The blended edge of the other convexity that continues `edge` through a cusp.
bool add_bl_ed_of_cuspate_v(VERTEX* vertex, EDGE* edge, ENTITY_LIST& list);

}  // namespace qel
