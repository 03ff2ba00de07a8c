// Parameter curves of coedges, and cutting geometry down to the topology that uses it.
#pragma once

namespace qel {

class COEDGE;
class EDGE;
class ENTITY;
class FACE;

// Gives the coedge a fresh parameter curve if its face is parametric or it is tolerant; otherwise does nothing.
void sg_add_pcurve_to_coedge(COEDGE* coedge);

// The same for every coedge of the entity that has none.
void sg_add_pcurves_to_entity(ENTITY* entity);
void sg_rm_pcurves_from_entity(ENTITY* entity);

// Limits a spline edge's curve to the edge, keeping its parameters; other users of the `CURVE` are not disturbed.
// Lines, ellipses and edges without a curve are left alone.
void trim_edge_geom(EDGE* edge);

// Limits a spline face's surface to the face's loops, keeping its parameters. Analytic faces are left alone.
void trim_face(FACE* face);

}  // namespace qel
