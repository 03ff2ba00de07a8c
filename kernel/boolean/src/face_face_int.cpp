/*
 * Holds the record of one place where an intersection curve meets the boundary of a face, and the
 * attribute that keeps a face's intersection curves with one other face. A crossing starts with
 * the same coedge, parameter and edge record on its entering and leaving sides, and code that puts
 * it at a vertex changes one side later. The attribute hangs on one face and names the other, so
 * find_faceint must be asked from the owner's side.
 */
#include "kernel/boolean/face_face_int.hpp"

#include <utility>

#include "kernel/base/debug.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

// The value is the index, so the names must stay in the order of the enumeration.
char const* containment_name(containment value) {
  constexpr char const* names[] = {"in", "on", "out", "unknown"};
  return names[value];
}

face_face_int::face_face_int(double curve_param, edge_face_ptr record, COEDGE* coedge, containment contained,
                             tangency direction)
    : param(curve_param),
      before(contained),
      after(contained),
      tang(direction),
      entering(coedge),
      leaving(coedge),
      entering_efint(record),
      leaving_efint(record) {
  // Without a record the point and the edge parameters are left for the caller to fill in.
  if (!record) return;
  int_point = record->int_point;
  entering_param = leaving_param = record->param;
}

void face_face_int::full_size(SizeAccumulator& total, bool count_self) const {
  if (count_self) total += sizeof(*this);
}

void face_face_int::debug(FILE* file) const {
  debug_title("Point", file);
  int_point.debug(file);
  orvo_fprintf(file, " at %.10g, %s before and %s after, tangency %d\n", param, containment_name(before),
               containment_name(after), tang);
  debug_old_pointer("Entering", entering, file);
  debug_real("Entering parameter", entering_param, file);
  debug_old_pointer("Leaving", leaving, file);
  debug_real("Leaving parameter", leaving_param, file);
}

void print_ff_int_list(face_face_int const* list, FILE* file) {
  for (face_face_int const& crossing : records_of(list)) crossing.debug(file);
}

QEL_ENTITY_DEFINE(ATTRIB_FACEINT);

ATTRIB_FACEINT::ATTRIB_FACEINT(FACE* owner, FACE* other, surf_surf_list list)
    : ATTRIB_SYS(owner), other_(other), list_(std::move(list)) {}

// The list is copied record by record, so that changing one attribute's list leaves the other's
// alone.
ATTRIB_FACEINT::ATTRIB_FACEINT(ATTRIB_FACEINT const& source)
    : ATTRIB_SYS(source), other_(source.other_), list_(copy_records(source.list_.get())) {}

surf_surf_list& ATTRIB_FACEINT::edit_intersect() {
  // The backup must come before the list is handed out, as the caller changes it in place.
  backup();
  return list_;
}

void ATTRIB_FACEINT::debug_ent(FILE* file) const {
  ATTRIB_SYS::debug_ent(file);
  debug_old_pointer("Other face", other_, file);
  for (surf_surf_int const& line : records_of(list_)) line.debug(file);
}

ATTRIB_FACEINT* find_faceint(FACE const* owner, FACE const* other) {
  // A face may have one such attribute for each face it meets. The result is null if none names
  // the other.
  ATTRIB_FACEINT* attrib = find<ATTRIB_FACEINT>(owner);
  while (attrib && attrib->face() != other) attrib = find_next<ATTRIB_FACEINT>(attrib);
  return attrib;
}

}  // namespace qel
