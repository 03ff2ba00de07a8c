// Services round a mitre by capping: finding the two blends, and keeping the marks of cross edges that a cap replaces.
#pragma once

#include <memory>
#include <vector>

#include "kernel/base/values.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class COEDGE;
class EDGE;
class ENTITY;
class ENTITY_LIST;
class FACE;
class VERTEX;
class segend;

// Each is null unless two of `atts` have been made up to the vertex.
std::unique_ptr<segend> get_this_segend(VERTEX* vertex, ENTITY_LIST const& atts, ATTRIB_FFBLEND const* blend);
std::unique_ptr<segend> get_other_segend(VERTEX* vertex, ENTITY_LIST const& atts, ATTRIB_FFBLEND const* blend);
ATTRIB_FFBLEND* get_other_blend_att(VERTEX* vertex, ENTITY_LIST const& atts, ATTRIB_FFBLEND const* blend);

// How far the ends of the face's springs lie from the edges round the starts of the two coedges, which may be null.
double capping_useful_tol(COEDGE* first, COEDGE* second, FACE const* face);
// The least distance to the curves of the edges; 1e20 without any.
double vertex_on_edge(VERTEX const* vertex, ENTITY_LIST const& edges);
// The distance to the edge's curve, and the curve parameter of the foot. Raises BL_MITRE_AWRY without a curve.
double tolerance_to_edge(QELposition const& position, EDGE const* edge, bool unbounded, QELparameter* foot = nullptr);
// Adds the edges round the coedge's start.
void add_edges_to_list(COEDGE* coedge, ENTITY_LIST& edges);

// Copies the mark of each cross edge onto a free edge between the same two points. The caller deletes the carriers.
void generate_xedge_attr_list(ENTITY const* entity, ENTITY_LIST& carriers);
// Gives each unmarked edge the mark of the first carrier that it touches at an end.
void generate_post_xedge_merge(ENTITY_LIST const& carriers, ENTITY const* entity);

// Marks a cross edge as an end to be capped, and takes such marks off again.
void munge_endcap_atts(EDGE* edge);
void remove_capping_attributes(ENTITY const* entity);

// The edges between the coedge and the nearest spring on either side cease to be cross edges.
void detach_bad_xedge_attributes(COEDGE* coedge);
bool isSpring(COEDGE const* coedge);

// The other coedges of its loop, nearest first.
std::vector<COEDGE*> coedges_after(COEDGE const* coedge, bool forward);

}  // namespace qel
