// Small notes that capping keeps while it works. Their fields are copied with a body, but not saved.
#pragma once

#include "blnd/blend_attrib/info_attributes.hpp"
#include "kernel/base/box.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/entity_fields.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class EDGE;

// On an ATTRIB_FACEINT: the box within which it was computed, or the edges of the blank from which it was deduced.
class ATTRIB_BOX : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_BOX, ATTRIB_SYS, "box");

 public:
  explicit ATTRIB_BOX(ENTITY* owner = nullptr, QELbox const& box = QELbox()) : ATTRIB_SYS(owner), box_(box) {}

  QELbox const& box() const { return box_; }
  void set_box(QELbox const& box);

  bool has_edges() const { return !edges_.empty(); }
  using ATTRIB_SYS::add;
  void add(EDGE* edge);
  // The edge's index, or -1.
  int _lookup(EDGE const* edge) const;

  void split_owner(ENTITY* piece) override;
  bool pattern_compatible() const override { return true; }
  void full_size(SizeAccumulator& total, bool count_self = true) const override;
  void debug_ent(FILE* file) const override;

 protected:
  void copy_common(ATTRIB_BOX const& source, entity_map const& copies);

 private:
  QELbox box_;
  ENTITY_LIST edges_;
};
QEL_ENTITY_NAMES(ATTRIB_BOX);

inline ATTRIB_BOX* find_box_att(ENTITY const* entity) { return find<ATTRIB_BOX>(entity); }
// Makes the attribute if there is none.
ATTRIB_BOX* set_box_att(ENTITY* entity, QELbox const& box);

// A flag for each end of a blend.
class ATT_CAP_RECORD : public ATTRIB_BLINFO {
  QEL_ENTITY_CLASS(ATT_CAP_RECORD, ATTRIB_BLINFO, "capping_record");

 public:
  explicit ATT_CAP_RECORD(ENTITY* owner = nullptr, bool start_flag = false, bool end_flag = false)
      : ATTRIB_BLINFO(owner), start_flag_(start_flag), end_flag_(end_flag) {}

  bool start_flag() const { return start_flag_; }
  bool end_flag() const { return end_flag_; }
  bool flag(blend_end end) const { return end == at_start ? start_flag_ : end_flag_; }
  void set_flag(blend_end end, bool value) { set_field(end == at_start ? start_flag_ : end_flag_, value); }

  void split_owner(ENTITY* piece) override;
  void debug_ent(FILE* file) const override;

 protected:
  void copy_common(ATT_CAP_RECORD const& source, entity_map const& copies);

 private:
  bool start_flag_;
  bool end_flag_;
};
QEL_ENTITY_NAMES(ATT_CAP_RECORD);

inline ATT_CAP_RECORD* find_cap_record(ENTITY const* entity) { return find<ATT_CAP_RECORD>(entity); }

// On a coedge: a surface that continues the coedge's face far enough to meet a spring that the face itself misses.
class ATT_CAP_EXTRAPOLATION : public ATT_CAP_RECORD {
  QEL_ENTITY_CLASS(ATT_CAP_EXTRAPOLATION, ATT_CAP_RECORD, "cap_extrapolation");

 public:
  // Copies the surface.
  explicit ATT_CAP_EXTRAPOLATION(ENTITY* owner = nullptr, surface const* surf = nullptr)
      : ATT_CAP_RECORD(owner), surf_(copy_surf(surf)) {}

  surface const* surf() const { return surf_.get(); }
  void split_owner(ENTITY*) override {}

 protected:
  void copy_common(ATT_CAP_EXTRAPOLATION const& source, entity_map const& copies);

 private:
  clone_ptr<surface> surf_;
};
QEL_ENTITY_NAMES(ATT_CAP_EXTRAPOLATION);

inline ATT_CAP_EXTRAPOLATION* find_cap_extrapolation(ENTITY const* entity) {
  return find<ATT_CAP_EXTRAPOLATION>(entity);
}

// On a face: its surface before capping extended it, and the box that it now covers. One with no surface and the
// unbounded box keeps the face from being extended at all.
class ATT_CAP_EXT : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATT_CAP_EXT, ATTRIB_SYS, "cap_ext");

 public:
  explicit ATT_CAP_EXT(ENTITY* owner = nullptr, std::unique_ptr<surface> surf = nullptr,
                       QELbox const& box = QELbox::everywhere())
      : ATTRIB_SYS(owner), surf_(std::move(surf)), box_(box) {}

  surface const* surf() const { return surf_.get(); }
  QELbox const& box() const { return box_; }
  void include(QELbox const& more);

  bool is_deepcopyable() const override { return false; }
  bool pattern_compatible() const override { return true; }
  void debug_ent(FILE* file) const override;

 protected:
  void copy_common(ATT_CAP_EXT const& source, entity_map const& copies);

 private:
  clone_ptr<surface> surf_;
  QELbox box_;
};
QEL_ENTITY_NAMES(ATT_CAP_EXT);

inline ATT_CAP_EXT* find_cap_ext(ENTITY const* entity) { return find<ATT_CAP_EXT>(entity); }
// The one that the entity has, unchanged, or else a new one with a copy of the surface.
ATT_CAP_EXT* get_cap_ext(ENTITY* entity, surface const& surf, QELbox const& box);

}  // namespace qel
