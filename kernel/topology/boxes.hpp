// Boxes of topological entities, in the body's own coordinates unless a transform is given.
//
// A box encloses its entity with its tolerance. Those of edges and faces are kept on the entity, and are tight on
// analytic geometry. Edges without curves and faces without surfaces are boxed by what they do have.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "kernel/base/box.hpp"
#include "kernel/base/opt_ref.hpp"

namespace qel {

class BODY;
class COEDGE;
class EDGE;
class ENTITY;
class FACE;
class LOOP;
class QELpar_box;
class QELtransf;
class SHELL;
class VERTEX;
class boxed_loops;

QELbox get_vertex_box(VERTEX const* vertex);
QELbox get_edge_box(EDGE const* edge, opt_ref<QELtransf const> transf = NULL_REF);
QELbox get_loop_box(LOOP const* loop);
QELbox get_face_box(FACE const* face, opt_ref<QELtransf const> transf = NULL_REF);
QELbox get_shell_box(SHELL const* shell);
QELbox get_body_box(BODY const* body, opt_ref<QELtransf const> transf = NULL_REF);

// The faces of a body whose boxes come within a margin of a region, in order.
std::vector<FACE*> faces_near(BODY const* body, QELbox const& region, double margin);
// The loops of a plane face that has many, with their boxes; null for any other face.
std::shared_ptr<boxed_loops const> many_loops_of(FACE const* face);
// The loops of a face whose boxes meet a region, in order.
std::vector<LOOP*> loops_near(FACE const* face, QELbox const& region);
// The coedges of a face, in order. Where it has many loops or a long one, stretches whose boxes fail the test are left
// out. A box that holds one that passes must pass too.
std::vector<COEDGE*> coedges_near(FACE const* face, std::function<bool(QELbox const&)> const& near);

// The box of a vertex, an edge, a face or anything that holds them.
QELbox get_entity_box(ENTITY const* entity, opt_ref<QELtransf const> transf = NULL_REF);

// That of a vertex, edge or face as a rotation would leave it: as tight as the others, and not kept.
QELbox get_turned_box(ENTITY const* entity, QELtransf const& rotation);

// The face's extent in its surface's parameters: at most a period in a periodic direction, but not always within the
// principal range. False for a face without a surface.
bool sg_get_face_par_box(FACE const* face, QELpar_box& box);

}  // namespace qel
