// What capping records on the entities that it makes and meets.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/boolean/face_face_int.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/entity_fields.hpp"

namespace qel {

// Its fields are copied with a body, but not saved.
class ATT_CAP_INFO : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATT_CAP_INFO, ATTRIB_SYS, "cap_info");

 public:
  explicit ATT_CAP_INFO(ENTITY* owner = nullptr, FACE* face = nullptr, bool univex = false, bool external = false,
                        std::unique_ptr<pcurve> pcur = nullptr, int pcur_index = 0, face_face_list start_ffi = nullptr,
                        face_face_list end_ffi = nullptr, bool sense = false, bool make_pcur = false,
                        surf_int_type int_type = int_normal);

  // The face on which the owner lies, or from which it was cloned; may be null.
  FACE* face() const { return face_; }
  bool univex() const { return univex_; }
  bool external() const { return external_; }
  // True when the owning coedge runs WITH the intersection curve that made it: this is no relative_sense.
  bool sense() const { return sense_; }
  // The type of the intersection that made the owner.
  surf_int_type int_type() const { return int_type_; }

  // Where the ends of the owning coedge lie on the boundary of `face`; null inside it. A backup has copies, so these
  // keep their addresses: back the attribute up before changing one.
  face_face_int* start_ffi() const { return start_ffi_.get(); }
  face_face_int* end_ffi() const { return end_ffi_.get(); }
  face_face_int* ffi(blend_end end) const { return end == at_start ? start_ffi() : end_ffi(); }

  // The owner's parameter curve on `face` is this one, else that of its edge's curve with this index, else computed.
  pcurve const* pcur() const { return pcur_.get(); }
  int pcur_index() const { return pcur_index_; }
  bool make_pcur() const { return make_pcur_; }

  void set_face(FACE* face) { set_field(face_, face); }
  void set_univex(bool univex) { set_field(univex_, univex); }
  void set_external(bool external) { set_field(external_, external); }
  void set_ffi(blend_end end, face_face_list crossing);

  // The coedge of another face along which the owner runs, or null.
  COEDGE* coi_coedge() const;
  // A copy that has no owner.
  ATT_CAP_INFO* copy() const { return new ATT_CAP_INFO(*this); }

  void split_owner(ENTITY* piece) override;
  bool is_deepcopyable() const override { return false; }
  bool pattern_compatible() const override { return true; }
  void debug_ent(FILE* file) const override;

 protected:
  void copy_common(ATT_CAP_INFO const& source, entity_map const& copies);

 private:
  void fit_crossings_to(COEDGE* coedge, COEDGE* coincident);

  FACE* face_;
  clone_ptr<face_face_int> start_ffi_;
  clone_ptr<face_face_int> end_ffi_;
  clone_ptr<pcurve> pcur_;
  int pcur_index_;
  surf_int_type int_type_;
  bool univex_;
  bool external_;
  bool make_pcur_;
  bool sense_;
};
QEL_ENTITY_NAMES(ATT_CAP_INFO);

// The first on the entity; null when there is none.
ATT_CAP_INFO* find_cap_att(ENTITY const* entity);
// The first that names a face of the body.
ATT_CAP_INFO* find_cap_att(ENTITY const* entity, BODY const* body);
// The face that this record names; null when there is no record, or it names none.
FACE* cap_face_of(ENTITY const* entity);

// False without a record.
bool coed_univex(COEDGE const* coedge);
bool coed_external(COEDGE const* coedge);

// A crossing at one end of a coedge that runs along `coincident`; null when that is.
face_face_list make_coi_ffi(COEDGE const* coedge, COEDGE* coincident, tangency direction, bool at_start);

// Null gives null.
inline face_face_list cap_copy_ff_int(face_face_int const* crossing) {
  return crossing ? std::make_unique<face_face_int>(*crossing) : nullptr;
}
inline std::unique_ptr<pcurve> cap_copy_pcurve(pcurve const* original) { return copy_pcurve(original); }

}  // namespace qel
