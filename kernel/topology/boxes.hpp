// Boxes of topological entities, in the body's own coordinates unless a transform is given.
//
// A box encloses its entity with its tolerance. Those of edges and faces are kept on the entity, and are tight on
// analytic geometry. Edges without curves and faces without surfaces are boxed by what they do have.
#pragma once

#include "kernel/base/box.hpp"
#include "kernel/base/opt_ref.hpp"

class BODY;
class EDGE;
class ENTITY;
class FACE;
class LOOP;
class QELpar_box;
class QELtransf;
class SHELL;
class VERTEX;

QELbox get_vertex_box(const VERTEX* vertex);
QELbox get_edge_box(const EDGE* edge, opt_ref<const QELtransf> transf = NULL_REF);
QELbox get_loop_box(const LOOP* loop);
QELbox get_face_box(const FACE* face, opt_ref<const QELtransf> transf = NULL_REF);
QELbox get_shell_box(const SHELL* shell);
QELbox get_body_box(const BODY* body, opt_ref<const QELtransf> transf = NULL_REF);

// The box of a vertex, an edge, a face or anything that holds them.
QELbox get_entity_box(const ENTITY* entity, opt_ref<const QELtransf> transf = NULL_REF);

// The face's extent in its surface's parameters: at most a period in a periodic direction, but not always within the
// principal range. False for a face without a surface.
bool sg_get_face_par_box(const FACE* face, QELpar_box& box);
