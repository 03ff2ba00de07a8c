// Entity-entity blends: attributes on the body that rest on given faces, edges or vertices, not on the faces of an
// edge.
//
// They are not built yet. Stage one makes one as a request to roll on from an open cross curve, and drops it again when
// another face comes to meet that curve. Making its faces, or restoring one, raises BASE_NOT_IMPLEMENTED.
#pragma once

#include <memory>
#include <optional>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class COEDGE;
class bl_earmark;
class blend_edge;
class curve;
class support_entity;
class var_cross_section;
class var_radius;

// Ties an entity-entity blend to the smooth sequence of edges that it stands in for.
struct bl_parent_seq_info {
  explicit bl_parent_seq_info(blend_edge* edge, bool retry = false) : from_retry(retry), seq_edge(edge) {}
  bl_parent_seq_info(bool is_closed, bool all_roll_on, bool retry)
      : closed(is_closed), rolls_on(all_roll_on), from_retry(retry) {}

  // These two are known only to the retry of stage one, which has no blend edge.
  bool closed = false;
  bool rolls_on = false;
  bool from_retry;
  blend_edge* seq_edge = nullptr;
};

class ATT_BL_ENT : public ATTRIB_BLEND {
  QEL_ENTITY_CLASS(ATT_BL_ENT, ATTRIB_BLEND, "bl_ent");

 public:
  // The first support; the others follow it.
  support_entity* support_chain() const;
  // Where the blend must be trimmed or capped; null when nowhere.
  bl_earmark* earmark() const { return earmark_.get(); }
  void set_earmark(bl_earmark const& earmark);

  // The cross coedge of the sheet from which this blend continues a face-face blend.
  COEDGE* parent() const { return parent_; }
  void set_parent(COEDGE* coedge) { set_field(parent_, coedge); }
  bool dead() const { return dead_; }
  void set_dead() { set_field(dead_, true); }

  virtual ENTITY* blended_ent() const { return nullptr; }
  virtual bl_parent_seq_info* parent_seq() const { return nullptr; }
  virtual void optimise_face_imprint(support_entity*) {}
  virtual void trans_blend(bool inverse, bool with_base) = 0;

  sheet_faces_result make_sheet_faces(blend1_data& data, BODY* sheet) override;
  bool attach_ints(BODY* sheet, BODY* blank) override;

 protected:
  explicit ATT_BL_ENT(ENTITY* owner);

 private:
  std::shared_ptr<bl_earmark> earmark_;
  COEDGE* parent_ = nullptr;
  bool dead_ = false;
};
QEL_ENTITY_NAMES(ATT_BL_ENT);

// Between exactly two supports.
class ATT_BL_ENT_ENT : public ATT_BL_ENT {
  QEL_ENTITY_CLASS(ATT_BL_ENT_ENT, ATT_BL_ENT, "bl_ent_ent");

 public:
  explicit ATT_BL_ENT_ENT(ENTITY* owner = nullptr, bl_convexity convexity = bl_convexity_unknown,
                          opt_ref<QELposition const> help_pos = NULL_REF);

  bl_convexity convexity() const { return convexity_; }
  // A point near the wanted branch of the geometry.
  std::optional<QELposition> const& help_pos() const { return help_pos_; }

  // False when they are not accepted as supports.
  bool set_entities(ENTITY* first, ENTITY* second);
  void set_parent_seq(bl_parent_seq_info const& info);
  bl_parent_seq_info* parent_seq() const override { return parent_seq_.get(); }
  ENTITY* blended_ent() const override;

  // Catches up with a change of the body's transform.
  void trans_fixup();
  void trans_blend(bool inverse, bool with_base) override;

 private:
  bl_convexity convexity_;
  std::optional<QELposition> help_pos_;
  std::shared_ptr<bl_parent_seq_info> parent_seq_;
};
QEL_ENTITY_NAMES(ATT_BL_ENT_ENT);

// Of constant radius.
class ATT_BL_CR : public ATT_BL_ENT_ENT {
  QEL_ENTITY_CLASS(ATT_BL_CR, ATT_BL_ENT_ENT, "bl_cr");

 public:
  explicit ATT_BL_CR(ENTITY* owner = nullptr, bl_convexity convexity = bl_convexity_unknown,
                     opt_ref<QELposition const> help_pos = NULL_REF, double radius = 0.0)
      : ATT_BL_ENT_ENT(owner, convexity, help_pos), radius_(radius) {}

  double radius() const { return radius_; }

 private:
  double radius_;
};
QEL_ENTITY_NAMES(ATT_BL_CR);

// Of variable radius.
class ATT_BL_VR : public ATT_BL_ENT_ENT {
  QEL_ENTITY_CLASS(ATT_BL_VR, ATT_BL_ENT_ENT, "bl_vr");

 public:
  // The right radius and the section may be null.
  ATT_BL_VR(ENTITY* owner, bl_convexity convexity, opt_ref<QELposition const> help_pos, curve const& def_curve,
            var_radius* left_radius, var_radius* right_radius, var_cross_section* section);

  support_entity* left_support() const;
  support_entity* right_support() const;
  void update_support_orientation();

 private:
  ATT_BL_VR() = default;
};
QEL_ENTITY_NAMES(ATT_BL_VR);

}  // namespace qel
