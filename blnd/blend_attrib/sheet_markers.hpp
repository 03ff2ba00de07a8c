// Small markers, each recording one fact about a vertex or an edge of the blend sheet.
#pragma once

#include "blnd/blend_attrib/info_attributes.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/param.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class COEDGE;
class EDGE;

// On a sheet vertex that lies on an edge of the body.
class ATTRIB_ADJEDGE : public ATTRIB_BLINFO {
  QEL_ENTITY_CLASS(ATTRIB_ADJEDGE, ATTRIB_BLINFO, "adjedge");

 public:
  explicit ATTRIB_ADJEDGE(VERTEX* owner = nullptr, EDGE* edge = nullptr, double param = 0.0, COEDGE* coedge = nullptr,
                          COEDGE* key_coedge = nullptr);

  EDGE* edge() const { return edge_; }
  double edge_param() const { return param_; }
  COEDGE* coedge() const { return coedge_; }
  // Tells apart the markers that several blends leave on one vertex.
  COEDGE* key_coedge() const { return key_coedge_; }
  void set_edge(EDGE* edge) { set_field(edge_, edge); }
  void set_edge_param(double param) { set_field(param_, param); }

  void split_owner(ENTITY* piece) override;
  void merge_owner(ENTITY* other, bool delete_owner) override;
  void debug_ent(FILE* file) const override;

 private:
  COEDGE* key_coedge_;
  EDGE* edge_;
  double param_;
  COEDGE* coedge_;
};
QEL_ENTITY_NAMES(ATTRIB_ADJEDGE);

// On a sheet vertex that lies inside a face of the body.
class ATTRIB_ADJFACE : public ATTRIB_BLINFO {
  QEL_ENTITY_CLASS(ATTRIB_ADJFACE, ATTRIB_BLINFO, "adjface");

 public:
  explicit ATTRIB_ADJFACE(ENTITY* owner = nullptr, FACE* face = nullptr, opt_ref<QELpar_pos const> uv = NULL_REF,
                          COEDGE* key_coedge = nullptr);

  FACE* face() const { return face_; }
  QELpar_pos const& face_param() const { return uv_; }
  COEDGE* key_coedge() const { return key_coedge_; }
  void set_face(FACE* face) { set_field(face_, face); }
  void set_face_param(QELpar_pos const& uv) { set_field(uv_, uv); }

  void split_owner(ENTITY* piece) override;
  void merge_owner(ENTITY* other, bool delete_owner) override;
  void debug_ent(FILE* file) const override;

 private:
  COEDGE* key_coedge_;
  FACE* face_;
  QELpar_pos uv_;
};
QEL_ENTITY_NAMES(ATTRIB_ADJFACE);

// The marker with that key coedge; failing that, the entity's first.
ATTRIB_ADJEDGE* find_adjedge_attrib(ENTITY const* entity, COEDGE const* key_coedge = nullptr);
ATTRIB_ADJFACE* find_adjface_attrib(ENTITY const* entity, COEDGE const* key_coedge = nullptr);

// On a cross edge of the sheet: the coedge of the blended edge that it belongs to.
class ATTRIB_XEDGE : public ATTRIB_BLINFO {
  QEL_ENTITY_CLASS(ATTRIB_XEDGE, ATTRIB_BLINFO, "xedge");

 public:
  explicit ATTRIB_XEDGE(EDGE* owner = nullptr, COEDGE* coedge = nullptr);

  COEDGE* coedge() const { return coedge_; }
  // The `rem_cross_cur` flag of the section that the edge was made from.
  bool rem_xcur() const { return rem_xcur_; }
  void set_coedge(COEDGE* coedge) { set_field(coedge_, coedge); }
  void set_rem_xcur(bool value) { set_field(rem_xcur_, value); }

  void split_owner(ENTITY* piece) override;
  void debug_ent(FILE* file) const override;

 private:
  COEDGE* coedge_;
  bool rem_xcur_ = false;
};
QEL_ENTITY_NAMES(ATTRIB_XEDGE);

// The marker for that coedge, or null; without a coedge, the edge's first.
ATTRIB_XEDGE* find_xedge_attrib(EDGE const* edge, COEDGE const* coedge = nullptr);
// The coedge of the blended edge that this edge of a patch runs across, if the patch has left nothing of that for a
// face of its own; else null.
COEDGE* used_up_edge_at(EDGE const* across);

// On a sheet vertex where two springs meet in a point: the vertex that it stands for.
class ATTRIB_XVERT : public ATTRIB_BLINFO {
  QEL_ENTITY_CLASS(ATTRIB_XVERT, ATTRIB_BLINFO, "xvert");

 public:
  explicit ATTRIB_XVERT(VERTEX* owner = nullptr, VERTEX* vertex = nullptr);

  VERTEX* vertex() const { return vertex_; }
  void set_vertex(VERTEX* vertex) { set_field(vertex_, vertex); }

  void debug_ent(FILE* file) const override;

 private:
  VERTEX* vertex_;
};
QEL_ENTITY_NAMES(ATTRIB_XVERT);

// On a sheet vertex at which a blend of zero radius ends.
class ATTRIB_XVERTED : public ATTRIB_BLINFO {
  QEL_ENTITY_CLASS(ATTRIB_XVERTED, ATTRIB_BLINFO, "xverted");

 public:
  explicit ATTRIB_XVERTED(VERTEX* owner = nullptr, EDGE* edge = nullptr, double param = 0.0,
                          opt_ref<QELpar_pos const> uv = NULL_REF);

  EDGE* edge() const { return edge_; }
  double edge_param() const { return param_; }
  QELpar_pos const& face_param() const { return uv_; }

  void debug_ent(FILE* file) const override;

 private:
  EDGE* edge_;
  double param_;
  QELpar_pos uv_;
};
QEL_ENTITY_NAMES(ATTRIB_XVERTED);

// On an edge that coincides with an edge of the blank.
class ATTRIB_ECOIN : public ATTRIB_BLINFO {
  QEL_ENTITY_CLASS(ATTRIB_ECOIN, ATTRIB_BLINFO, "ecoin");

 public:
  explicit ATTRIB_ECOIN(EDGE* owner = nullptr, EDGE* edge = nullptr);

  EDGE* edge() const { return edge_; }
  void set_edge(EDGE* edge) { set_field(edge_, edge); }

  void split_owner(ENTITY* piece) override;
  void debug_ent(FILE* file) const override;

 private:
  EDGE* edge_;
};
QEL_ENTITY_NAMES(ATTRIB_ECOIN);

// On a cross edge of the body, for re-blending: its circle and the two contacts.
class ATTRIB_XPOS : public ATTRIB_BLINFO {
  QEL_ENTITY_CLASS(ATTRIB_XPOS, ATTRIB_BLINFO, "xpos");

 public:
  explicit ATTRIB_XPOS(EDGE* owner = nullptr, QELposition const& centre = {}, QELunit_vector const& normal = {},
                       QELposition const& left = {}, QELposition const& right = {});

  QELposition const& centre() const { return centre_; }
  QELunit_vector const& normal() const { return normal_; }
  QELposition const& left() const { return left_; }
  QELposition const& right() const { return right_; }
  // A change below QELresabs is no change.
  void set_centre(QELposition const& centre) { set_field(centre_, centre); }
  void set_normal(QELunit_vector const& normal) { set_field(normal_, normal); }
  void set_left(QELposition const& left) { set_field(left_, left); }
  void set_right(QELposition const& right) { set_field(right_, right); }

  void debug_ent(FILE* file) const override;

 private:
  QELposition centre_;
  QELunit_vector normal_;
  QELposition left_;
  QELposition right_;
};
QEL_ENTITY_NAMES(ATTRIB_XPOS);

}  // namespace qel
