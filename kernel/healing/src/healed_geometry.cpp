/*
 * Swaps the geometry of faces, edges and vertices during healing and clears what depended on the
 * old shape. A new surface or curve drops the parameter curves of the coedges there, except those
 * marked as computed, so a mark must be set before the swap if its curve is to survive. A new
 * vertex point resets the ranges of the edges around it. The extending functions set their longer
 * shapes directly, without that clearing.
 */
#include "kernel/healing/healed_geometry.hpp"

#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

namespace {

constexpr double extension_share = 0.1;

}  // namespace

// Carries no data: that it hangs on an entity is the whole message.
class ATTRIB_RQ_COMPUTED final : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_RQ_COMPUTED, ATTRIB_SYS, "computed_geometry");

 public:
  explicit ATTRIB_RQ_COMPUTED(ENTITY* owner = nullptr) : ATTRIB_SYS(owner) {}
};
QEL_ENTITY_NAMES(ATTRIB_RQ_COMPUTED);
QEL_ENTITY_DEFINE(ATTRIB_RQ_COMPUTED);

namespace {

void drop_pcurve(COEDGE* coedge) {
  if (coedge->geometry() && !rq_got_computed(coedge)) coedge->set_geometry(nullptr);
}

// What is used of a shape, with some room on each side. Measured by the shape itself, it would grow with each healing.
QELinterval with_room(QELinterval const& whole, QELinterval const& used) {
  // With 0 to 10 used of a whole 0 to 10.5, the result is -1 to 11. A second pass with the same
  // use gives -1 to 11 again. The union keeps the shape from being trimmed.
  return whole | enlarge_interval(used, extension_share * used.length());
}

}  // namespace

SURFACE* rq_get_geometry(FACE const* face) { return face->geometry(); }
CURVE* rq_get_geometry(EDGE const* edge) { return edge->geometry(); }
PCURVE* rq_get_geometry(COEDGE const* coedge) { return coedge->geometry(); }

void rq_set_geometry(FACE* face, SURFACE* geometry) {
  face->set_geometry(geometry);
  for (COEDGE* coedge : coedges_of(face)) drop_pcurve(coedge);
}

void rq_set_geometry(EDGE* edge, CURVE* geometry) {
  edge->set_geometry(geometry);
  for (COEDGE* coedge : coedges_of(edge)) drop_pcurve(coedge);
}

// This sets no mark, so a later change of the face's surface or the edge's curve drops the
// parameter curve unless rq_set_computed is called too.
void rq_set_geometry(COEDGE* coedge, PCURVE* geometry) { coedge->set_geometry(geometry); }

void rq_set_geometry(VERTEX* vertex, APOINT* geometry) {
  vertex->set_geometry(geometry);
  // A range that was given to an edge would keep its old end.
  for (EDGE* edge : edges_around(vertex)) edge->set_param_range(NULL_REF);
}

relative_sense rq_get_sense(FACE const* face) { return face->sense(); }
relative_sense rq_get_sense(EDGE const* edge) { return edge->sense(); }
void rq_set_sense(FACE* face, relative_sense sense) { face->set_sense(sense); }
void rq_set_sense(EDGE* edge, relative_sense sense) { edge->set_sense(sense); }

void rq_set_computed(ENTITY* entity) {
  if (!rq_got_computed(entity)) new ATTRIB_RQ_COMPUTED(entity);
}

bool rq_got_computed(ENTITY const* entity) { return find<ATTRIB_RQ_COMPUTED>(entity) != nullptr; }

void forget_computed(ENTITY_LIST const& faces) {
  for (ENTITY const* face : faces) {
    for (COEDGE const* coedge : coedges_of(face)) {
      // The partner loses its mark even if its own face is not in the list.
      for (ENTITY const* marked : std::initializer_list<ENTITY const*>{coedge, coedge->partner(), coedge->edge(),
                                                                       coedge->start(), coedge->end()}) {
        lose_attribs<ATTRIB_RQ_COMPUTED>(marked);
      }
    }
  }
}

void extend_all_curves(FACE* face) {
  for (EDGE* edge : edges_of(face)) {
    if (!edge->geometry() || !CUR_is_intcurve(edge->geometry()->equation())) continue;
    curve const& path = edge->geometry()->equation();
    QELinterval const wanted = with_room(path.param_range(), edge->curve_range());
    // A closed curve has no free end to extend, and one that already has the room keeps its
    // present object.
    if (path.natural_form() != OPEN || path.param_range() == wanted) continue;
    std::unique_ptr<curve> const longer = path.make_copy();
    extend_curve(*longer, wanted);
    edge->set_geometry(make_curve(*longer));
  }
}

void extend_surface(FACE* face) {
  if (!face->geometry() || !SUR_is_spline(face->geometry()->equation())) return;
  std::unique_ptr<surface> const wider = face->geometry()->equation().copy_surf();
  QELpar_box used;
  sg_get_face_par_box(face, used);
  // This calls the overload for a bare surface. If u runs from 0 to 4 and the face uses 2 to 4,
  // the surface is asked to reach from 0 to 4.2.
  extend_surface(
      *wider, {with_room(wider->param_range_u(), used.u_range()), with_room(wider->param_range_v(), used.v_range())});
  face->set_geometry(make_surface(*wider));
}

}  // namespace qel
