/*
 * An attribute that ties a piece of a cap to a face and, on a coedge, holds the crossings at its
 * two ends. When a coedge is split, split_owner gives each piece an attribute of its own, and
 * fit_crossings_to replaces the crossings that are no longer at its ends by ones from
 * make_coi_ffi. Where an entity has no such attribute the lookups give null and the flag queries
 * false.
 */
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"

#include "kernel/base/debug.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// The boundary coedge along which the curve runs on one side of the crossing, if it does.
COEDGE* coincident_beside(face_face_int const* crossing, bool after) {
  if (!crossing || crossing->tang == tang_cross) return nullptr;
  if ((after ? crossing->after : crossing->before) != cont_on) return nullptr;
  return (after ? crossing->beside_after() : crossing->beside_before()).coedge;
}

char const* yes_or_no(bool value) { return value ? "Yes" : "No"; }

}  // namespace

QEL_ENTITY_DEFINE(ATT_CAP_INFO);

ATT_CAP_INFO::ATT_CAP_INFO(ENTITY* owner, FACE* face, bool univex, bool external, std::unique_ptr<pcurve> pcur,
                           int pcur_index, face_face_list start_ffi, face_face_list end_ffi, bool sense, bool make_pcur,
                           surf_int_type int_type)
    : ATTRIB_SYS(owner),
      face_(face),
      start_ffi_(std::move(start_ffi)),
      end_ffi_(std::move(end_ffi)),
      pcur_(std::move(pcur)),
      pcur_index_(pcur_index),
      int_type_(int_type),
      univex_(univex),
      external_(external),
      make_pcur_(make_pcur),
      sense_(sense) {}

void ATT_CAP_INFO::set_ffi(blend_end end, face_face_list crossing) {
  // The backup must precede the change, so that a roll back finds the old crossing.
  backup();
  (end == at_start ? start_ffi_ : end_ffi_) = std::move(crossing);
}

COEDGE* ATT_CAP_INFO::coi_coedge() const {
  // The inside of a coedge that runs with the curve lies after its start crossing and before its
  // end crossing; for a reversed one it is the other way round. Both ends must name the same
  // coedge, or there is none.
  COEDGE* const from_start = coincident_beside(start_ffi(), sense_);
  return from_start == coincident_beside(end_ffi(), !sense_) ? from_start : nullptr;
}

void ATT_CAP_INFO::split_owner(ENTITY* piece) {
  ATT_CAP_INFO* const twin = copy();
  twin->move(piece);
  COEDGE* const coedge = entity_cast<COEDGE>(owner());
  if (!coedge) return;
  // Read before the fitting, which replaces the very crossings that it is worked out from.
  COEDGE* const coincident = coi_coedge();
  fit_crossings_to(coedge, coincident);
  twin->fit_crossings_to(static_cast<COEDGE*>(piece), coincident);
}

// Say a coedge from 0 to 10 is cut at 4. The first piece keeps its crossing at 0, but the one at
// 10 is 6 away from its new end and gives way to one at 4; the twin keeps 10 and replaces 0.
// Without a coincident coedge both pieces get null at the cut, so they still agree there.
void ATT_CAP_INFO::fit_crossings_to(COEDGE* coedge, COEDGE* coincident) {
  for (blend_end const end : {at_start, at_end}) {
    face_face_int const* crossing = ffi(end);
    VERTEX const* vertex = end == at_start ? coedge->start() : coedge->end();
    if (crossing && distance(crossing->int_point, vertex->position()) > QELresabs)
      set_ffi(end, make_coi_ffi(coedge, coincident, crossing->tang, end == at_start));
  }
}

void ATT_CAP_INFO::copy_common(ATT_CAP_INFO const& source, entity_map const& copies) {
  ATTRIB_SYS::copy_common(source, copies);
  // The map is not applied to the face: a copy names the same face as its source.
  face_ = source.face_;
  start_ffi_ = source.start_ffi_;
  end_ffi_ = source.end_ffi_;
  pcur_ = source.pcur_;
  pcur_index_ = source.pcur_index_;
  int_type_ = source.int_type_;
  univex_ = source.univex_;
  external_ = source.external_;
  make_pcur_ = source.make_pcur_;
  sense_ = source.sense_;
}

void ATT_CAP_INFO::debug_ent(FILE* file) const {
  ATTRIB_SYS::debug_ent(file);
  debug_old_pointer("Face", face_, file);
  if (!is_COEDGE(owner())) return;
  debug_string("Univex", yes_or_no(univex_), file);
  debug_string("External", yes_or_no(external_), file);
  debug_string("Sense", sense_ ? "FORWARD" : "REVERSED", file);
}

ATT_CAP_INFO* find_cap_att(ENTITY const* entity) { return find<ATT_CAP_INFO>(entity); }

ATT_CAP_INFO* find_cap_att(ENTITY const* entity, BODY const* body) {
  // An entity may carry several of these attributes; those that name no face are passed over too.
  ATT_CAP_INFO* info = find_cap_att(entity);
  while (info && !(info->face() && get_owning_body(info->face()) == body)) info = find_next<ATT_CAP_INFO>(info);
  return info;
}

FACE* cap_face_of(ENTITY const* entity) {
  ATT_CAP_INFO const* info = find_cap_att(entity);
  return info ? info->face() : nullptr;
}

bool coed_univex(COEDGE const* coedge) {
  ATT_CAP_INFO const* info = find_cap_att(coedge);
  return info && info->univex();
}

bool coed_external(COEDGE const* coedge) {
  ATT_CAP_INFO const* info = find_cap_att(coedge);
  return info && info->external();
}

face_face_list make_coi_ffi(COEDGE const* coedge, COEDGE* coincident, tangency direction, bool at_start) {
  if (!coincident) return nullptr;
  EDGE const* edge = coedge->edge();
  // With an edge range of 2 to 5 a FORWARD coedge starts at 2 and a REVERSED one at 5. On a
  // reversed edge the sign is then changed to suit the curve, so 5 becomes -5.
  double const t = at_start != coedge->sense() ? edge->start_param() : edge->end_param();
  auto crossing =
      std::make_unique<face_face_int>(edge->sense() == REVERSED ? -t : t, nullptr, coincident, cont_on, direction);
  crossing->int_point = (at_start ? coedge->start() : coedge->end())->position();
  // On a periodic curve the parameter found may be a period off: with period 2 pi and an edge
  // range of 5 to 7, 0.2 becomes about 6.48. An edge without a curve leaves both parameters as
  // constructed.
  if (std::unique_ptr<curve> const path = coincident->edge()->oriented_curve()) {
    crossing->entering_param = crossing->leaving_param =
        reduce_to_range(coincident->edge()->param_range(), path->param_period(), path->param(crossing->int_point));
  }
  return crossing;
}

}  // namespace qel
