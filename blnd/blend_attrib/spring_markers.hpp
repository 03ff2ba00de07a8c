// Markers on the edges of the sheet that lie on the body. Each keeps its own copies of the surface and parameter
// curves it is given; any of them may be absent.
#pragma once

#include "blnd/blend_attrib/info_attributes.hpp"
#include "kernel/model/entity_fields.hpp"

namespace qel {

class COEDGE;
class EDGE;
class ffsegment;
class pcurve;
class surface;

// On a spring edge, along which a blend face touches a support.
class ATTRIB_SPRING : public ATTRIB_BLINFO {
  QEL_ENTITY_CLASS(ATTRIB_SPRING, ATTRIB_BLINFO, "spring");

 public:
  explicit ATTRIB_SPRING(bl_continuity continuity = slope_continuous, EDGE* owner = nullptr, ENTITY* lateral = nullptr,
                         surface const* aux_surface = nullptr, pcurve const* lateral_pcur = nullptr,
                         pcurve const* lateral_other_pcur = nullptr, COEDGE* bl_coedge = nullptr);
  // For one side of a segment. Raises BL_POINT_CUR when that spring is a point.
  ATTRIB_SPRING(EDGE* owner, bool left, ffsegment const* segment);
  ~ATTRIB_SPRING() override;

  // The support: a face, or an edge when the spring runs along one. `lateral_face` is then null.
  ENTITY* lateral_ent() const { return lateral_; }
  FACE* lateral_face() const;
  // The coedge of the blended edge on this spring's side.
  COEDGE* bl_coedge() const { return bl_coedge_; }
  bl_continuity continuity() const { return continuity_; }
  surface const* aux_surface() const { return aux_surface_.get(); }
  pcurve const* lateral_pcur() const { return lateral_pcur_.get(); }
  pcurve const* lateral_other_pcur() const { return lateral_other_pcur_.get(); }

  void set_lateral_face(FACE* face);
  void set_bl_coedge(COEDGE* coedge) { set_field(bl_coedge_, coedge); }
  void set_aux_surface(surface const* aux_surface);
  void set_lateral_pcur(pcurve const* pcur);
  void set_lateral_other_pcur(pcurve const* pcur);

  void split_owner(ENTITY* piece) override;
  void merge_owner(ENTITY* other, bool delete_owner) override;
  void debug_ent(FILE* file) const override;

 private:
  ATTRIB_SPRING(ATTRIB_SPRING const& source);
  ATTRIB_SPRING(ATTRIB_SPRING&& source);

  COEDGE* bl_coedge_;
  ENTITY* lateral_;
  clone_ptr<surface> aux_surface_;
  clone_ptr<pcurve> lateral_pcur_;
  clone_ptr<pcurve> lateral_other_pcur_;
  bl_continuity continuity_;
};
QEL_ENTITY_NAMES(ATTRIB_SPRING);

// The entity's marker for the blend of that edge; without an edge, its first.
ATTRIB_SPRING* find_spring_attrib(ENTITY const* entity, EDGE const* blended_edge = nullptr);

// On a cross edge that lies along a face of the body.
class ATTRIB_TAN_XEDGE : public ATTRIB_BLINFO {
  QEL_ENTITY_CLASS(ATTRIB_TAN_XEDGE, ATTRIB_BLINFO, "tan_xedge");

 public:
  explicit ATTRIB_TAN_XEDGE(EDGE* owner = nullptr, COEDGE* coedge = nullptr, FACE* lateral_face = nullptr,
                            surface const* aux_surface = nullptr, pcurve const* lateral_pcur = nullptr);
  ~ATTRIB_TAN_XEDGE() override;

  COEDGE* coedge() const { return coedge_; }
  FACE* lateral_face() const { return lateral_face_; }
  surface const* aux_surface() const { return aux_surface_.get(); }
  pcurve const* lateral_pcur() const { return lateral_pcur_.get(); }

  void set_coedge(COEDGE* coedge) { set_field(coedge_, coedge); }
  void set_lateral_face(FACE* face) { set_field(lateral_face_, face); }
  void set_aux_surface(surface const* aux_surface);
  void set_lateral_pcur(pcurve const* pcur);

  void split_owner(ENTITY* piece) override;
  void debug_ent(FILE* file) const override;

 private:
  ATTRIB_TAN_XEDGE(ATTRIB_TAN_XEDGE const& source);
  ATTRIB_TAN_XEDGE(ATTRIB_TAN_XEDGE&& source);

  COEDGE* coedge_;
  FACE* lateral_face_;
  clone_ptr<surface> aux_surface_;
  clone_ptr<pcurve> lateral_pcur_;
};
QEL_ENTITY_NAMES(ATTRIB_TAN_XEDGE);

}  // namespace qel
