// The geometry of a body under repair, which is read from the model and written to it at once.
//
// A new surface or curve drops the parameter curves that belonged to the old one, except those marked as computed;
// `settle_boundaries` makes afresh those that are needed. A computed entity is final for the calculation in hand: it is
// not intersected again, nor moved. Everything here rolls back, and works without any attribute of healing.
#pragma once

#include "kernel/model/sense.hpp"

namespace qel {

class APOINT;
class COEDGE;
class CURVE;
class EDGE;
class ENTITY;
class ENTITY_LIST;
class FACE;
class PCURVE;
class SURFACE;
class VERTEX;

// Each may be null.
SURFACE* rq_get_geometry(FACE const* face);
CURVE* rq_get_geometry(EDGE const* edge);
PCURVE* rq_get_geometry(COEDGE const* coedge);

// These take a use of their own.
void rq_set_geometry(FACE* face, SURFACE* geometry);
void rq_set_geometry(EDGE* edge, CURVE* geometry);
void rq_set_geometry(COEDGE* coedge, PCURVE* geometry);
void rq_set_geometry(VERTEX* vertex, APOINT* geometry);

relative_sense rq_get_sense(FACE const* face);
relative_sense rq_get_sense(EDGE const* edge);
void rq_set_sense(FACE* face, relative_sense sense);
void rq_set_sense(EDGE* edge, relative_sense sense);

// For an edge, a coedge or a vertex.
void rq_set_computed(ENTITY* entity);
bool rq_got_computed(ENTITY const* entity);
// Ends a calculation for these faces: takes the marks off their boundaries.
void forget_computed(ENTITY_LIST const& faces);

// Lengthen the spline curves of a face's edges, and widen its spline surface, to a tenth more than is used on each open
// side.
void extend_all_curves(FACE* face);
void extend_surface(FACE* face);

}  // namespace qel
