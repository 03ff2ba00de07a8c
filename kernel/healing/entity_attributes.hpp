// What healing keeps on single faces and edges while their geometry is built afresh.
//
// Neither attribute holds data of its own, and nothing removes them: they do no harm to whatever the body goes through
// afterwards.
#pragma once

#include "kernel/model/attrib.hpp"

namespace qel {

class BODY;
class EDGE;
class FACE;

class ATTRIB_RQ_ENT_GEOMBUILD_FACE : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_RQ_ENT_GEOMBUILD_FACE, ATTRIB_SYS, "geometry_building_face");

 public:
  explicit ATTRIB_RQ_ENT_GEOMBUILD_FACE(FACE* owner = nullptr);

  // Everything is read from the model when it is needed, so there is nothing out of date to drop.
  void reset_coedge_details() {}
  void reset_geombuild_tol() {}

  bool pattern_compatible() const override { return true; }
};
QEL_ENTITY_NAMES(ATTRIB_RQ_ENT_GEOMBUILD_FACE);

class ATTRIB_RQ_ENT_GEOMBUILD_EDGE : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_RQ_ENT_GEOMBUILD_EDGE, ATTRIB_SYS, "geometry_building_edge");

 public:
  explicit ATTRIB_RQ_ENT_GEOMBUILD_EDGE(EDGE* owner = nullptr);

  // Whether the curve is off one of the edge's faces. Where the vertices are does not count.
  bool not_healed() const;
  // Gives the edge the curve in which its two faces now meet; see `intersect_faces_of`.
  void do_intersect();

  bool pattern_compatible() const override { return true; }
};
QEL_ENTITY_NAMES(ATTRIB_RQ_ENT_GEOMBUILD_EDGE);

// Null for null, and for an entity that has none.
ATTRIB_RQ_ENT_GEOMBUILD_FACE* find_att_face_geombuild(FACE const* face);
ATTRIB_RQ_ENT_GEOMBUILD_EDGE* find_att_edge_geombuild(EDGE const* edge);

// One on every face and edge that lacks it.
void attach_geombuild_attribs(BODY* body);

}  // namespace qel
