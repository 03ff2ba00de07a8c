// Entity-entity blends: attributes on the body that rest on given faces, edges or vertices, not on the faces of an
// edge.
//
// One is asked for by a caller, or made by stage one where a face-face blend cannot go on. It has one attempt: its
// first `make_sheet_faces` uses it up, and from then on it is neither saved nor copied. Help point and radius are in
// the coordinates of the owning body, so they change only when the body's geometry is moved.
//
// Members that do the work of a stage are defined in that stage's module.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class COEDGE;
class ENTITY_LIST;
class QELtransf;
class VERTEX;
class bl_earmark;
class bl_segment;
class blend_edge;
class blend_geom;
class blend_int;
class cross_seg;
class support_entity;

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
  bool joins_next = false;  // Lies between the edge's own blend and that of the next edge, and stands in for neither.
};

class ATT_BL_ENT : public ATTRIB_BLEND {
  QEL_ENTITY_CLASS(ATT_BL_ENT, ATTRIB_BLEND, "bl_ent");

 public:
  // The first support; the others follow it. Null when there is none.
  support_entity* support_chain() const { return supports_.get(); }
  // Replaces the supports. False at the first entity that cannot be one; those before it stay.
  bool set_entities(std::span<ENTITY* const> entities);

  blend_geom* geometry() const { return geometry_.get(); }
  void set_geometry(std::unique_ptr<blend_geom> geometry);

  // The faces to be made, each as rings of boundary pieces. They exist only while the sheet faces are being built.
  std::vector<std::shared_ptr<bl_segment>> const& segments() const { return segments_; }
  void add_segments(std::shared_ptr<bl_segment> segment);
  void remove_segment(bl_segment const* segment);

  // Where the blend must be trimmed or capped; null when nowhere.
  bl_earmark* earmark() const { return earmark_.get(); }
  void set_earmark(bl_earmark const& earmark);
  // Whether one of the earmark's two ends is marked.
  bool has_marked_end() const;

  // The cross coedge of the sheet from which this blend continues a face-face blend.
  COEDGE* parent() const { return parent_; }
  void set_parent(COEDGE* coedge) { set_field(parent_, coedge); }
  // The blend is not to be made.
  bool dead() const { return dead_; }
  void set_dead() { set_field(dead_, true); }
  // The one attempt has begun.
  bool sheet_faces_made() const { return sheet_faces_made_; }
  void set_sheet_faces_made();
  // Leaves the springs and contacts that are to come to this attempt alone: undoing it brings the old supports back.
  void renew_supports();

  // The sheet that the faces go to, and stage one's list of what is marked for deletion.
  BODY* sheet_body() const { return sheet_body_; }
  ENTITY_LIST* delete_list() const { return delete_list_; }
  void store(BODY* sheet, ENTITY_LIST* delete_list);

  enum readiness { nothing_to_make = 1, cannot_be_made = 2, ready_to_make = 3 };
  readiness initialize(BODY* sheet, ENTITY_LIST* delete_list);
  // Finds the contacts of each support's spring with the boundary of the support.
  void imprint_supports();
  // Cuts the contacts down to the stretch from the marked one to where the blend next leaves its support. The sense is
  // 1 or -1 along the blend.
  bool trim_interferences(blend_int* marked, int sense);

  // The entity for whose sake the blend was made; null if it was asked for by itself.
  virtual ENTITY* blended_ent() const { return nullptr; }
  // Makes the geometry and stores it; raises when there is none.
  virtual void make_blend_geom();
  virtual bl_parent_seq_info* parent_seq() const { return nullptr; }
  // Supplies what the caller left out.
  virtual bool establish_parameters();
  // Null for an entity that no blend can rest on.
  virtual std::unique_ptr<support_entity> make_support_entity(ENTITY* entity);
  virtual bool make_segments();
  virtual void process_segment() {}
  virtual void process_caps();
  virtual void process_mitres() {}
  // Whether the two blends run on into each other.
  virtual bool mate(ATT_BL_ENT const* /*other*/, cross_seg* /*own*/, cross_seg* /*others*/) const { return false; }
  virtual void optimise_face_imprint(support_entity*) {}
  // Marks the contact at the earmark's marked end, and answers it with the sense in which the blend leaves it.
  virtual bool add_markers(blend_int*& contact, int& sense);
  // Scales the lengths by the transform of the owning body, or its inverse.
  virtual void trans_blend(blend_transform how) = 0;

  std::vector<ENTITY*> supports() const override;
  std::vector<ENTITY*> named_entities() const override { return supports(); }
  void replace_named(ENTITY const* entity, ENTITY* successor) override;
  sheet_faces_result make_sheet_faces(blend1_data& data, BODY* sheet) override;
  bool attach_ints(BODY* sheet, BODY* blank) override;
  bool accept_zero_face_attr() const override;

  void split_owner(ENTITY* piece) override;
  void debug_ent(FILE* file) const override;
  void full_size(SizeAccumulator& total, bool count_self = true) const override;
  bool savable() const override { return !sheet_faces_made_ && ATTRIB_BLEND::savable(); }
  bool pattern_compatible() const override;

 protected:
  explicit ATT_BL_ENT(ENTITY* owner);
  // For `copy`: takes over what is asked for, but not the supports nor anything made from them.
  void copy_request(ATT_BL_ENT const& source);

  void save_common() const override;
  void restore_common() override;
  void copy_common(ATT_BL_ENT const& source, entity_map const& copies);
  void fix_common() override;

 private:
  BODY* sheet_body_ = nullptr;
  ENTITY_LIST* delete_list_ = nullptr;
  // Between restoring or copying and the fix-up; the class of the supports depends on their entities.
  std::vector<ENTITY*> pending_supports_;
  // Shared with the backups, since contacts on the sheet point into them.
  std::shared_ptr<support_entity> supports_;
  std::shared_ptr<blend_geom> geometry_;
  std::vector<std::shared_ptr<bl_segment>> segments_;
  std::shared_ptr<bl_earmark> earmark_;
  COEDGE* parent_ = nullptr;
  bool sheet_faces_made_ = false;
  bool dead_ = false;
};
QEL_ENTITY_NAMES(ATT_BL_ENT);

// How far the geometry may be extended.
enum ent_ent_blend_extent { extent_unset = 0, extent_variable = 1, extent_spline = 2, extent_analytic = 3 };

// A blend between exactly two supports.
class ATT_BL_ENT_ENT : public ATT_BL_ENT {
  QEL_ENTITY_CLASS(ATT_BL_ENT_ENT, ATT_BL_ENT, "bl_ent_ent");

 public:
  // The help point is in the coordinates of the owner's body.
  explicit ATT_BL_ENT_ENT(ENTITY* owner = nullptr, bl_convexity convexity = bl_convexity_unknown,
                          opt_ref<QELposition const> help_pos = NULL_REF);

  bl_convexity convexity() const { return convexity_; }
  bool convex() const { return convexity_ == bl_convex; }
  void set_convexity(bl_convexity convexity) { set_field(convexity_, convexity); }
  // A point near the wanted branch of the geometry.
  std::optional<QELposition> const& help_pos() const { return help_pos_; }

  // False when one of them cannot be a support.
  bool set_entities(ENTITY* first, ENTITY* second);
  void set_parent_seq(bl_parent_seq_info const& info);
  ent_ent_blend_extent extent() const { return extent_; }
  void set_extent(ent_ent_blend_extent extent) { set_field(extent_, extent); }

  // The parameter of the geometry at the earmark or the help point; QELnull without geometry.
  double ref_param();
  void set_ref_param(double t) { set_field(ref_param_, t); }
  // 1 when the geometry runs on from the earmark, -1 when it runs towards it, and 0 without an earmark.
  int geom_sense();
  void set_geom_sense(int sense) { set_field(geom_sense_, sense); }
  // 1 when the geometry runs with the sequence that the blend came from, -1 against it, and 0 when that is not known.
  int seq_sense();

  // Lengthens a spline geometry so that it covers the supports.
  void extend_blend_geom(bool at_low_end, bool at_high_end, bool least = false);
  virtual void make_ent_ent_blend_geom();
  // Builds the sheet's faces from one proto face. False when it cannot be dealt with.
  bool process_proto_face(FACE* proto);

  ENTITY* blended_ent() const override;
  void make_blend_geom() override;
  bl_parent_seq_info* parent_seq() const override { return parent_seq_.get(); }
  bool establish_parameters() override;
  bool make_segments() override;
  void process_segment() override;
  void process_caps() override;
  void process_mitres() override;
  void optimise_face_imprint(support_entity* support) override;
  bool add_markers(blend_int*& contact, int& sense) override;

  void trans_blend(blend_transform how) override;
  // Transforms everything that was given, without a backup.
  virtual void trans_data(QELtransf const& transform);
  void trans_owner(QELtransf const& transform) override;
  void debug_ent(FILE* file) const override;
  bool pattern_compatible() const override;

 protected:
  void copy_request(ATT_BL_ENT_ENT const& source);

  void save_common() const override;
  void restore_common() override;
  void copy_common(ATT_BL_ENT_ENT const& source, entity_map const& copies);

 private:
  // For the choice that `optimise_face_imprint` makes once, and the vertices that it found.
  enum imprint_state { imprint_undecided = -1, imprint_plain = 0, imprint_optimised = 1 };
  static constexpr int sense_unset = -2;

  bl_convexity convexity_;
  std::optional<QELposition> help_pos_;
  imprint_state face_imprint_ = imprint_undecided;
  VERTEX* imprint_vertices_[2] = {};
  double ref_param_;
  int geom_sense_ = sense_unset;
  int seq_sense_ = sense_unset;
  std::shared_ptr<bl_parent_seq_info> parent_seq_;
  ent_ent_blend_extent extent_ = extent_unset;
};
QEL_ENTITY_NAMES(ATT_BL_ENT_ENT);

}  // namespace qel
