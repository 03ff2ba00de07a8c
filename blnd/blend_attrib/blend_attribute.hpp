// ATTRIB_BLEND: the root of every blend request.
//
// A setter puts a request on an edge or vertex; stage one asks it for its sheet faces and notes on it how that went.
// None of those notes is saved or copied with a body. A blend attribute on a face describes a blend that exists
// already.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "blnd/blend_util_init/blend_enums.hpp"
#include "kernel/model/attrib.hpp"

namespace qel {

class ATTRIB_NAMED;
class BLEND_EDIT;
class BODY;
class FACE;
class blend1_data;
class blend_info;

// Moving a blend between the coordinates of its owner's body and those of the model.
struct blend_transform {
  bool inverse = false;    // from the model into the body
  bool with_base = false;  // the fields of the base classes too
};

// What `make_sheet_faces` tells the stage-one driver.
enum sheet_faces_result {
  sheet_faces_failed = -1,  // the reason is the attribute's `error_mess`
  sheet_faces_stop = 0,     // end the walk over the attributes
  sheet_faces_handled = 1
};

class ATTRIB_BLEND : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_BLEND, ATTRIB_SYS, "blend");

 public:
  explicit ATTRIB_BLEND(ENTITY* owner = nullptr, blend_status status = bl_stat_unset);

  // The faces made for this blend, in order. They belong to the sheet or the body.
  std::vector<FACE*> const& sheet_faces() const { return sheet_faces_; }
  int n_sheet_faces() const { return static_cast<int>(sheet_faces_.size()); }
  // Null outside the list.
  FACE* sheet_face(int index) const;
  void set_sheet_face_list(std::vector<FACE*> faces);
  // Makes this the only sheet face of the blend; null leaves it without one.
  void set_sheet_face(FACE* face);
  void remove_blend_face(FACE* face);

  blend_status status() const { return status_; }
  void set_blend_status(blend_status status) { set_field(status_, status); }

  // The code of the failure met in making this blend, or 0.
  int error_mess() const { return error_mess_; }
  void set_error_mess(int code) { set_field(error_mess_, code); }

  // Set only while a local operation has the blend's geometry recomputed.
  BLEND_EDIT* lop() const { return lop_; }
  void set_lop(BLEND_EDIT* lop) { set_field(lop_, lop); }

  // Stage one passes over a suspended blend, and stage four makes it afterwards.
  bool suspended() const { return suspended_; }
  void suspend() { set_field(suspended_, true); }
  void lift_suspension() { set_field(suspended_, false); }

  // Above 0, the attempts made; below 0, minus the times that the blend was seen and not attempted.
  int attempt_count() const { return attempt_count_; }
  void note_attempt();
  void note_seen();

  // False for the attributes that a fix makes for itself. The setter answers the previous value.
  bool primary() const { return primary_; }
  bool set_primary(bool primary);

  // While false, the attribute may point into another body, and such pointers are neither saved nor copied.
  bool no_out_of_body_ptrs() const { return no_out_of_body_ptrs_; }
  void set_no_out_of_body_ptrs(bool value) { set_field(no_out_of_body_ptrs_, value); }

  // Whether the two ask for the same blend.
  bool operator==(ATTRIB_BLEND const& other) const { return identity() == other.identity() && same_request(other); }

  virtual bool is_circular() const { return true; }
  virtual bool zero_end_radius(bool /*at_start*/, double /*tolerance*/) const { return false; }
  virtual bool zero_end_rad_slope(bool /*at_start*/, double /*tolerance*/) const { return true; }
  virtual bl_continuity continuity(blend_side) const { return unset_continuity; }

  // The entities that the blend rests on. An entry may be null.
  virtual std::vector<ENTITY*> supports() const { return {}; }
  virtual void set_support(int /*index*/, ENTITY* /*support*/) {}
  // Puts a piece or successor of `supports()[index]` in its place, on the same side of the blend.
  virtual void replace_support(int index, ENTITY* support) { set_support(index, support); }
  // After a Boolean, keeps of each split support only the pieces that touch the blend's face.
  virtual void normalise_supports() {}

  // What the request names besides the owner; see named_entities.hpp. An entry may be null.
  virtual std::vector<ENTITY*> named_entities() const { return {}; }
  // The successor is null where nothing is left.
  virtual void replace_named(ENTITY const* /*entity*/, ENTITY* /*successor*/) {}
  std::vector<ATTRIB_NAMED*> name_records() const;
  void set_name_records(std::vector<ATTRIB_NAMED*> records);
  // Whether something that the request named has gone.
  bool incomplete() const { return incomplete_; }
  void set_incomplete() { set_field(incomplete_, true); }

  // A new attribute without an owner that asks for the same blend, and has none of the working state.
  virtual ATTRIB_BLEND* copy() const;

  virtual sheet_faces_result make_sheet_faces(blend1_data& data, BODY* sheet);
  // Records the blend's own intersections of sheet and blank, before stage two makes the general ones.
  virtual bool attach_ints(BODY* /*sheet*/, BODY* /*blank*/) { return true; }
  virtual std::unique_ptr<blend_info> recompute_blend_geom(std::span<FACE* const> changed_faces);
  // Whether the blend is complete although it has no sheet face.
  virtual bool accept_zero_face_attr() const { return false; }

  // On a face, this also loses the records that point back from the supports.
  void lose() override;
  void debug_ent(FILE* file) const override;
  void full_size(SizeAccumulator& total, bool count_self = true) const override;
  bool pattern_compatible() const override;
  // A request for which an entity is missing would come back as another one.
  bool savable() const override { return !incomplete_ && ATTRIB_SYS::savable(); }
  bool copyable() const override { return !incomplete_ && ATTRIB_SYS::copyable(); }

 protected:
  // Whether the other mark asks for the same blend. It is of the same class.
  virtual bool same_request(ATTRIB_BLEND const& /*other*/) const { return true; }

  void save_common() const override;
  void restore_common() override;

 private:
  std::vector<FACE*> sheet_faces_;
  blend_status status_;
  int error_mess_ = 0;
  BLEND_EDIT* lop_ = nullptr;
  int attempt_count_ = 0;
  bool suspended_ = false;
  bool incomplete_ = false;
  std::shared_ptr<std::vector<ATTRIB_NAMED*> const> name_records_;  // shared with backups, or null
  bool primary_ = true;
  bool no_out_of_body_ptrs_ = true;
};
QEL_ENTITY_NAMES(ATTRIB_BLEND);

inline bool is_pattern_member(ENTITY const* entity) { return entity && entity->pattern_index() > 0; }

}  // namespace qel
