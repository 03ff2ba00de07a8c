// What a coedge or vertex of a blend's sheet stands for, while the sheet is being built. It is never saved.
//
// A segment runs between two contacts, in the direction of its coedge. With both on one support it is a spring, or a
// side cap where it lies outside the support; with one on each it is a cross segment, an end cap until it is given a
// cross curve. On a vertex there is only the start contact.
//
// Ownership: of its stop surface only. The contacts belong to their supports and the options to the contacts, so the
// attribute must be gone, or no longer read, by the time the supports go.
#pragma once

#include <memory>

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_util_init/blend_enums.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/model/entity_fields.hpp"

namespace qel {

class ATTRIB_BLEND;
class COEDGE;
class FACE;
class VERTEX;
class bl_ent_list;
class blend_edge;
class blend_int;
class blend_seq;
class support_entity;
class surface;

enum bl_stop_kind { bl_no_stop = 0, bl_stop_at_angle = 1, bl_stop_at_surface = 2, bl_stop_at_face = 3 };

enum bl_edges_possible { bl_edges_untested = -1, bl_edges_impossible = 0, bl_edges_are_possible = 1 };

class ATT_BL_SEG : public ATTRIB_BLINFO {
  QEL_ENTITY_CLASS(ATT_BL_SEG, ATTRIB_BLINFO, "bl_seg");

 public:
  explicit ATT_BL_SEG(ENTITY* owner = nullptr, blend_int* start = nullptr, blend_int* end = nullptr,
                      bl_convexity convexity = {}, bool is_primary = true, ATTRIB_BLEND* att = nullptr)
      : ATTRIB_BLINFO(owner), primary(is_primary), convexity_(convexity), start_(start), end_(end), new_att_(att) {}
  // A copy on another owner, without the mate and not delayed.
  ATT_BL_SEG* duplicate(ENTITY* new_owner) const;

  // These are written directly, and so do not roll back by themselves.
  bool primary;
  bool lose_flag = false;  // The piece of face beside it is to be discarded.
  bool remote = false;
  bool near_tangent_mate = false;
  COEDGE* mate = nullptr;  // Of a neighbouring sheet face, to which the owner is to be stitched.

  // The owner; null when it is not of that kind.
  COEDGE* coedge() const;
  blend_int* start() const { return start_; }
  blend_int* end() const { return end_; }
  blend_int* contact(blend_end end) const { return end == at_end ? end_ : start_; }
  // The support on which the start contact lies.
  support_entity* support() const;
  bl_convexity convexity() const { return convexity_; }
  ATT_BL_SEG* set_start(blend_int* contact);
  ATT_BL_SEG* set_end(blend_int* contact);

  // Whether the segment runs along a support, or across the blend. On a vertex it does neither.
  bool spring() const;
  bool cross() const;
  bool outside() const;
  bool cap() const { return spring() ? outside() : !cross_curve_; }
  bool tolerant() const;

  // The blend that takes over from this one here.
  ATTRIB_BLEND* new_att() const { return new_att_; }
  ATT_BL_SEG* set_new_att(ATTRIB_BLEND* att);

  // The section of a cross segment: its reference point, its spine point and the normal of its plane.
  bool cross_curve() const { return cross_curve_; }
  QELposition const& cross_ref_pos() const { return section().reference; }
  QELposition const& cross_spine_pos() const { return section().spine; }
  QELunit_vector const& cross_dir() const { return section().direction; }
  void set_cross_curve(bool made) { set_field(cross_curve_, made); }
  ATT_BL_SEG* set_cross_info(QELposition const& reference, QELposition const& spine, QELunit_vector const& direction);

  // The transitions taken at the two ends, and a face of the body in which the segment lies. Set without backup.
  bl_ent_list* start_next_ent() const { return next_ent_.start; }
  bl_ent_list* end_next_ent() const { return next_ent_.end; }
  bl_ent_list* next_ent(blend_end end) const { return next_ent_[end]; }
  FACE* coi_face() const { return coi_face_; }
  void set_start_next_ent(bl_ent_list* option) { next_ent_.start = option; }
  void set_end_next_ent(bl_ent_list* option) { next_ent_.end = option; }
  void set_coi_face(FACE* face) { coi_face_ = face; }

  // An angle, in degrees, replaces any stop; a surface (copied) or a face is taken only when there is none yet.
  bl_stop_kind stop_kind() const { return stop_ ? stop_->kind : bl_no_stop; }
  double stop_angle() const { return stop_ ? stop_->angle : 0.0; }
  surface const* stop_surface() const { return stop_ ? stop_->shape.get() : nullptr; }
  FACE* stop_face() const { return stop_ ? stop_->face : nullptr; }
  void set_stop_angle(double angle);
  void set_stop_surface(surface const& sf);
  void set_stop_face(FACE* face);

  // The coedge of the blended sequence recorded at one end. Given the sequence, also its blend edge, and the neighbour
  // of that one ahead of the coedge (at the start) or behind it (at the end).
  COEDGE* seq_coed(blend_end end, blend_seq const* seq = nullptr, opt_ref<blend_edge*> edge = NULL_REF,
                   opt_ref<blend_edge*> neighbour = NULL_REF) const;
  COEDGE* start_seq_coed(blend_seq const* seq = nullptr, opt_ref<blend_edge*> edge = NULL_REF,
                         opt_ref<blend_edge*> neighbour = NULL_REF) const {
    return seq_coed(at_start, seq, edge, neighbour);
  }
  COEDGE* end_seq_coed(blend_seq const* seq = nullptr, opt_ref<blend_edge*> edge = NULL_REF,
                       opt_ref<blend_edge*> neighbour = NULL_REF) const {
    return seq_coed(at_end, seq, edge, neighbour);
  }
  void set_start_seq_coed(COEDGE* coedge) { set_field(seq_coed_.start, coedge); }
  void set_end_seq_coed(COEDGE* coedge) { set_field(seq_coed_.end, coedge); }

  // Whether the blend can roll along edges in place of this side cap.
  bl_edges_possible edges_possible() const { return edges_possible_; }
  bool delay_capping() const { return delay_capping_; }
  void set_edges_possible(bl_edges_possible answer) { set_field(edges_possible_, answer); }
  void set_delay_capping(bool delay) { set_field(delay_capping_, delay); }

  // A spring is divided at a contact made at the new vertex; anything else is copied.
  void split_owner(ENTITY* piece) override;
  void merge_owner(ENTITY* other, bool delete_owner) override;
  bool savable() const override { return false; }
  bool is_deepcopyable() const override { return false; }
  bool pattern_compatible() const override { return true; }
  void debug_ent(FILE* file) const override;

 protected:
  void copy_common(ATT_BL_SEG const& source, entity_map const& copies);

 private:
  // A sheet has many segments, and few of them have these.
  struct cross_section {
    QELposition reference, spine;
    QELunit_vector direction;
  };
  struct stop {
    bl_stop_kind kind;
    double angle = 0.0;
    std::shared_ptr<surface const> shape = nullptr;
    FACE* face = nullptr;
  };
  static cross_section const no_section;

  cross_section const& section() const { return section_ ? *section_ : no_section; }
  bool was_split_at_end(ENTITY const* piece) const;
  void end_at(blend_end end, blend_int* contact);

  bool cross_curve_ = false;
  bool delay_capping_ = false;
  bl_convexity convexity_;
  bl_edges_possible edges_possible_ = bl_edges_untested;
  blend_int* start_;
  blend_int* end_;
  ATTRIB_BLEND* new_att_;
  clone_ptr<cross_section const> section_;
  clone_ptr<stop const> stop_;
  start_and_end<bl_ent_list*> next_ent_;
  FACE* coi_face_ = nullptr;
  start_and_end<COEDGE*> seq_coed_;
};
QEL_ENTITY_NAMES(ATT_BL_SEG);

// The owner may be null.
ATT_BL_SEG* find_seg_attrib(COEDGE const* coedge);
ATT_BL_SEG* find_seg_attrib(VERTEX const* vertex);
// The first whose contact belongs to that blend, or lies on that support; the first of all for null.
ATT_BL_SEG* find_seg_attrib(VERTEX const* vertex, ATTRIB_BLEND const* att);
ATT_BL_SEG* find_seg_attrib(VERTEX const* vertex, support_entity const* support);
inline ATT_BL_SEG* find_next_seg_attrib(ATT_BL_SEG const* after) { return find_next<ATT_BL_SEG>(after); }

}  // namespace qel
