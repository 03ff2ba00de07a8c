// What capping records on the entities that it makes and meets.
#pragma once

#include "kernel/boolean/face_face_int.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/entity_fields.hpp"

// Its fields are neither saved nor copied with a body.
class ATT_CAP_INFO : public ATTRIB_SYS {
  ENTITY_CLASS(ATT_CAP_INFO, ATTRIB_SYS, "cap_info");

 public:
  explicit ATT_CAP_INFO(ENTITY* owner = nullptr, FACE* face = nullptr, bool univex = false, bool external = false,
                        std::unique_ptr<pcurve> pcur = nullptr, int pcur_index = 0, face_face_list start_ffi = nullptr,
                        face_face_list end_ffi = nullptr, bool sense = false, bool make_pcur = false,
                        surf_int_type int_type = int_normal);

  // The face on which the owner lies, or from which it was cloned; may be null.
  FACE* face() const { return face_; }
  void set_face(FACE* face) { set_field(face_, face); }
  // Of the intersection that made the owner.
  surf_int_type int_type() const { return int_type_; }
  // The coedge of another face along which the owner runs, or null.
  COEDGE* coi_coedge() const;

 private:
  FACE* face_;
  surf_int_type int_type_;
};
ENTITY_NAMES(ATT_CAP_INFO);

// The first on the entity; null when there is none.
ATT_CAP_INFO* find_cap_att(ENTITY const* entity);
// The face that this record names; null when there is no record, or it names none.
FACE* cap_face_of(ENTITY const* entity);
