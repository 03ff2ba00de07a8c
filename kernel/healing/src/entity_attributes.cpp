/*
 * Marks the faces and edges of a body for healing and finds these marks again. Attaching may be
 * repeated, since an owner that has its attribute gets no second one. The edge attribute stores no
 * result but measures its owner at each call.
 */
#include "kernel/healing/entity_attributes.hpp"

#include "kernel/healing/boundary_repair.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_RQ_ENT_GEOMBUILD_FACE);
QEL_ENTITY_DEFINE(ATTRIB_RQ_ENT_GEOMBUILD_EDGE);

ATTRIB_RQ_ENT_GEOMBUILD_FACE::ATTRIB_RQ_ENT_GEOMBUILD_FACE(FACE* owner) : ATTRIB_SYS(owner) {}

ATTRIB_RQ_ENT_GEOMBUILD_EDGE::ATTRIB_RQ_ENT_GEOMBUILD_EDGE(EDGE* owner) : ATTRIB_SYS(owner) {}

bool ATTRIB_RQ_ENT_GEOMBUILD_EDGE::not_healed() const {
  auto const* edge = entity_cast<EDGE>(owner());
  // Without an edge as owner the answer is false. An error exactly at the larger of the two limits
  // still counts as healed.
  return edge && compute_edge_error(edge) > std::max(QELresabs, edge->get_tolerance());
}

void ATTRIB_RQ_ENT_GEOMBUILD_EDGE::do_intersect() { intersect_faces_of(entity_cast<EDGE>(owner())); }

ATTRIB_RQ_ENT_GEOMBUILD_FACE* find_att_face_geombuild(FACE const* face) {
  return find<ATTRIB_RQ_ENT_GEOMBUILD_FACE>(face);
}

ATTRIB_RQ_ENT_GEOMBUILD_EDGE* find_att_edge_geombuild(EDGE const* edge) {
  return find<ATTRIB_RQ_ENT_GEOMBUILD_EDGE>(edge);
}

void attach_geombuild_attribs(BODY* body) {
  for (FACE* face : faces_of(body)) {
    if (!find_att_face_geombuild(face)) new ATTRIB_RQ_ENT_GEOMBUILD_FACE(face);
  }
  for (EDGE* edge : edges_of(body)) {
    if (!find_att_edge_geombuild(edge)) new ATTRIB_RQ_ENT_GEOMBUILD_EDGE(edge);
  }
}

}  // namespace qel
