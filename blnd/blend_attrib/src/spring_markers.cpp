/*
 * Markers for the spring edges and tangent cross edges of blends, holding what lies beside the
 * edge along with copies of an auxiliary surface and pcurves. A spring marker can be filled from
 * one segment of a face-face blend, which supplies the lateral entity, the geometry, the
 * continuity and the blended coedge. That coedge is what find_spring_attrib later matches when an
 * edge carries more than one spring. Setters that replace geometry call backup first.
 */
#include "blnd/blend_attrib/spring_markers.hpp"

#include "blnd/blend_attrib/attribute_debug.hpp"
#include "blnd/blend_attrib/biblend_info.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_SPRING);
QEL_ENTITY_DEFINE(ATTRIB_TAN_XEDGE);

namespace {

// The support face, unless the spring runs along one and the same edge at both ends.
ENTITY* lateral_entity(ffsegment const& segment, blend_side side) {
  // An edge is chosen only if both ends lie along an edge, name the same entity, and the first has
  // a coedge. A segment that lacks an end, or starts along one edge and finishes along another,
  // gets the support face.
  if (segment.start && segment.end) {
    intercept const& first = segment.start->side_intercept(side);
    intercept const& last = segment.end->side_intercept(side);
    if (first.si_rel == si_along_edge && last.si_rel == si_along_edge && first.si_ent == last.si_ent &&
        first.coedge()) {
      return first.coedge()->edge();
    }
  }
  return segment.face(side == left_side);
}

// The faces of a propagated bi-blend name the coedges of the active blend, which share a loop with the edge's own.
bool serves(ATTRIB_SPRING const& spring, EDGE const* edge, bool propagated) {
  COEDGE const* const coedge = spring.bl_coedge();
  if (!coedge) return false;
  if (coedge->edge() == edge) return true;
  COEDGE const* const own = edge->coedge();
  if (!propagated || !own) return false;
  // The edge has a loop on each side, so its partner's loop counts as well when there is a
  // partner.
  return coedge->loop() == own->loop() || (own->partner() && coedge->loop() == own->partner()->loop());
}

}  // namespace

// The surface and pcurves are copied, so the marker does not hold on to the objects the caller
// passed in.
ATTRIB_SPRING::ATTRIB_SPRING(bl_continuity continuity, EDGE* owner, ENTITY* lateral, surface const* aux_surface,
                             pcurve const* lateral_pcur, pcurve const* lateral_other_pcur, COEDGE* bl_coedge)
    : ATTRIB_BLINFO(owner),
      bl_coedge_(bl_coedge),
      lateral_(lateral),
      aux_surface_(copy_surf(aux_surface)),
      lateral_pcur_(copy_pcurve(lateral_pcur)),
      lateral_other_pcur_(copy_pcurve(lateral_other_pcur)),
      continuity_(continuity) {}

// What can fail is done among the arguments, before the marker is attached.
ATTRIB_SPRING::ATTRIB_SPRING(EDGE* owner, bool left, ffsegment const* segment)
    : ATTRIB_SPRING(slope_continuous, owner, lateral_entity(*segment, side_from_flag(left)),
                    segment->ffbl_geom->spring(side_from_flag(left)).aux_surf(),
                    segment->ffbl_geom->spring(side_from_flag(left)).other_pcur()) {
  // A segment without a blend attribute keeps the slope continuity passed to the constructor
  // above.
  if (ATTRIB_FFBLEND const* const blend = segment->ffbl_attrib) {
    continuity_ = blend->continuity(side_from_flag(left));
    bl_coedge_ = side_coedge(blend->blended_edge(), side_from_flag(left));
  }
}

ATTRIB_SPRING::ATTRIB_SPRING(ATTRIB_SPRING const& source) = default;
ATTRIB_SPRING::ATTRIB_SPRING(ATTRIB_SPRING&& source) = default;
ATTRIB_SPRING::~ATTRIB_SPRING() = default;

// The lateral entity may also be an edge, as lateral_entity can choose one, and the cast then
// gives null.
FACE* ATTRIB_SPRING::lateral_face() const { return entity_cast<FACE>(lateral_); }
void ATTRIB_SPRING::set_lateral_face(FACE* face) { set_field(lateral_, face); }

void ATTRIB_SPRING::set_aux_surface(surface const* aux_surface) {
  // The backup has to come before the assignment, or it would record the new surface in place of
  // the old one.
  backup();
  aux_surface_ = copy_surf(aux_surface);
}

void ATTRIB_SPRING::set_lateral_pcur(pcurve const* pcur) {
  backup();
  lateral_pcur_ = copy_pcurve(pcur);
}

void ATTRIB_SPRING::set_lateral_other_pcur(pcurve const* pcur) {
  backup();
  lateral_other_pcur_ = copy_pcurve(pcur);
}

// Both pieces still border the same blend, so the copy goes to the new piece while the original
// stays where it is.
void ATTRIB_SPRING::split_owner(ENTITY* piece) { (new ATTRIB_SPRING(*this))->move(piece); }

void ATTRIB_SPRING::merge_owner(ENTITY* other, bool delete_owner) {
  if (delete_owner) move(other);
}

void ATTRIB_SPRING::debug_ent(FILE* file) const {
  ATTRIB_BLINFO::debug_ent(file);
  debug_old_pointer("Lateral entity", lateral_, file);
  debug_geometry("Aux. surface", aux_surface(), file);
  debug_geometry("Lateral pcurve", lateral_pcur(), file);
  debug_geometry("Lateral other pcurve", lateral_other_pcur(), file);
}

ATTRIB_SPRING* find_spring_attrib(ENTITY const* entity, EDGE const* blended_edge) {
  auto* const first = find<ATTRIB_SPRING>(entity);
  // With no blended edge there is nothing to match, and the first spring is the answer.
  if (!first || !blended_edge) return first;
  // Settled once before the loop, because it depends on the blend of the edge and not on the
  // spring. It widens the match in serves from the very edge to its loops.
  bool const propagated = find<ATTRIB_PROP_BIBLEND_INFO>(find_ffblend_attrib(blended_edge)) != nullptr;
  for (ATTRIB_SPRING* spring = first; spring; spring = find_next<ATTRIB_SPRING>(spring)) {
    if (serves(*spring, blended_edge, propagated)) return spring;
  }
  // No spring serves the edge here. The version switch decides between null and the first spring,
  // so a result need not belong to blended_edge.
  return springs_are_found_by_the_edge_they_serve() ? nullptr : first;
}

// The lateral entity is a face here, so the case of a spring that runs along an edge does not
// arise.
ATTRIB_TAN_XEDGE::ATTRIB_TAN_XEDGE(EDGE* owner, COEDGE* coedge, FACE* lateral_face, surface const* aux_surface,
                                   pcurve const* lateral_pcur)
    : ATTRIB_BLINFO(owner),
      coedge_(coedge),
      lateral_face_(lateral_face),
      aux_surface_(copy_surf(aux_surface)),
      lateral_pcur_(copy_pcurve(lateral_pcur)) {}

ATTRIB_TAN_XEDGE::ATTRIB_TAN_XEDGE(ATTRIB_TAN_XEDGE const& source) = default;
ATTRIB_TAN_XEDGE::ATTRIB_TAN_XEDGE(ATTRIB_TAN_XEDGE&& source) = default;
ATTRIB_TAN_XEDGE::~ATTRIB_TAN_XEDGE() = default;

void ATTRIB_TAN_XEDGE::set_aux_surface(surface const* aux_surface) {
  backup();
  aux_surface_ = copy_surf(aux_surface);
}

void ATTRIB_TAN_XEDGE::set_lateral_pcur(pcurve const* pcur) {
  backup();
  lateral_pcur_ = copy_pcurve(pcur);
}

void ATTRIB_TAN_XEDGE::split_owner(ENTITY* piece) { (new ATTRIB_TAN_XEDGE(*this))->move(piece); }

void ATTRIB_TAN_XEDGE::debug_ent(FILE* file) const {
  ATTRIB_BLINFO::debug_ent(file);
  debug_old_pointer("Blend coedge", coedge_, file);
  debug_old_pointer("Lateral face", lateral_face_, file);
  debug_geometry("Aux. surface", aux_surface(), file);
  debug_geometry("Lateral pcurve", lateral_pcur(), file);
}

}  // namespace qel
