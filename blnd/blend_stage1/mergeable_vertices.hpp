// Merging away the vertices that merely split a blended edge in two, so that one blend is made in place of two.
#pragma once

#include <memory>

#include "kernel/base/opt_ref.hpp"

namespace qel {

class ATTRIB_BLEND;
class ATTRIB_FFBLEND;
class EDGE;
class ENTITY_LIST;
class VERTEX;
class intcurve;
class surface;

// At both ends of every blended edge. The attributes of the edges that go leave the list.
void bl_merge(ENTITY_LIST& bl_list);

// Whether the vertex has gone or, with `check_only`, looks as if it could. Without a list the edges need no blends.
bool bl_merge_vertex(VERTEX* vertex, opt_ref<ENTITY_LIST> bl_list, bool check_only);

// Whether one blend can be made of both requests. `opposed` edges run towards each other, or apart.
bool join_up(ATTRIB_FFBLEND const* first, ATTRIB_FFBLEND const* second, bool opposed);

// Makes the edge run the other way along the same curve.
void rev_edge(EDGE* edge);
std::unique_ptr<intcurve> join_intcurves(intcurve const& first, intcurve const& second);

// Moves variable-radius sequences off the removed edge, and takes its attribute out of the list.
void update_blend_attributes(EDGE* kept, EDGE* removed, ATTRIB_BLEND* kept_att, ATTRIB_BLEND* removed_att,
                             opt_ref<ENTITY_LIST> bl_list);

// The same point set, whichever way the normals point.
bool bl_same_surfs(surface const& first, surface const& second);

}  // namespace qel
