// Edits of the topology of cap sheets, and questions about it.
#pragma once

#include <memory>

#include "kernel/base/opt_ref.hpp"

namespace qel {

class ATTRIB_FACEINT;
class BODY;
class COEDGE;
class EDGE;
class ENTITY_LIST;
class FACE;
class LOOP;
class QELinterval;
class QELposition;
class VERTEX;
class pcurve;

// The face that the coedge's ATT_CAP_INFO names, even if that is null; without one, its own face.
FACE* cap_get_face(COEDGE const* coedge);

// The next coedge round the edge when `forward` agrees with the coedge's sense, else the one before. Null if the ring
// is open; raises BL_CAP_COMPLEX if it closes without the coedge.
COEDGE* cap_partner(COEDGE const* coedge, bool forward);

// These follow every coedge of a partner ring, so they see all of a fan that branches.
void cap_all_edges(VERTEX const* vertex, ENTITY_LIST& edges);
bool cap_edge_reachable(VERTEX const* vertex, EDGE const* edge);
// Has the vertex record the edge, unless it is reachable already.
void cap_make_reachable(VERTEX* vertex, EDGE* edge);

// Sets `next` of the one and `previous` of the other.
void cap_link(COEDGE* before, COEDGE* after);
// A further coedge of the edge, tolerant if that is, and in no loop yet.
COEDGE* cap_new_coedge(EDGE* edge, bool reversed);

struct coedge_cut {
  bool copy_edge_face_ints = false;
  bool trim = false;                       // the curves of both pieces to their ranges
  opt_ref<double const> param = NULL_REF;  // of the point, on the COEDGE
};
// Splits the coedge's edge at the point. The coedge keeps its start; the one returned follows it, on the new edge.
COEDGE* cap_split_coedge(COEDGE* coedge, QELposition const& point, coedge_cut how = {});

// For a loop whose ring has been relinked as two: the ring of `moved` becomes a new face, first in the shell.
FACE* cap_split_face(COEDGE* kept, COEDGE* moved, bool copy_face_ints);

// For two loops whose rings have been relinked as one: the loop of `joined` goes, and its shell if that differs.
LOOP* cap_join_loops(COEDGE* kept, COEDGE* joined, bool remove_empty_face);

void cap_delete_body(BODY* body);

// Null gives null.
std::unique_ptr<pcurve> cap_trim_pcurve(std::unique_ptr<pcurve> whole, QELinterval const& range);

ATTRIB_FACEINT* copy_attrib_faceint(ATTRIB_FACEINT* original, FACE* onto);

// Each face of the body that is bounded by coedges lying on one of `faces` takes that face's surface and intersections.
// Those coedges get their parameter curves and lose their ATT_CAP_INFO.
void cap_complete_capping_faces(BODY* body, ENTITY_LIST const& faces);
void cap_complete_capping_face(COEDGE* coedge, FACE* original);
void cap_complete_coedge(COEDGE* coedge);

}  // namespace qel
