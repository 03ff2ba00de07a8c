// The older capper at an end that needs no cap face: the blend face is only trimmed by the faces that it runs into.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class COEDGE;
class EDGE;
class FACE;
class VERTEX;
class ffsegment;
class intercept;

// The lateral faces are those of the springs at the start and at the end of `open`. Leaves ATTRIB_EFINTs on the blank
// for the Boolean.
void process_univex_open_end(COEDGE* open, FACE* first_lateral, FACE* second_lateral, ffsegment* segment,
                             blend_end end);

// The edge of the blank on which a spring ends. For one that ends in a face, it is sought along the face's boundary
// from the vertex: backwards for the `first` spring of an end, else forwards.
void find_spring_edge(intercept const& end, bool first, VERTEX const* vertex, EDGE*& edge, double& param);

}  // namespace qel
