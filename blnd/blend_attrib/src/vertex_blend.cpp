/*
 * Holds the request for a blend at a vertex, carries it through copying, merging and saving, and
 * finds the faces that the blend rests on. A copy starts without an owner and has to be moved to a
 * vertex. Saving and restoring keep one order of values, with the automatic property present from
 * a certain version on.
 */
#include "blnd/blend_attrib/vertex_blend.hpp"

#include <cmath>

#include "blnd/blend_attrib/attribute_debug.hpp"
#include "blnd/blend_attrib/src/save_versions.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_VBLEND);

ATTRIB_VBLEND::ATTRIB_VBLEND(VERTEX* owner, double bulge, bl_continuity continuity, bl_v_property property,
                             bl_v_auto_property auto_property)
    : ATTRIB_BLEND(owner), bulge_(bulge), continuity_(continuity), property_(property), auto_property_(auto_property) {}

ATTRIB_VBLEND* ATTRIB_VBLEND::copy() const {
  return new ATTRIB_VBLEND(nullptr, bulge_, continuity_, property_, auto_property_);
}

bool ATTRIB_VBLEND::same_request(ATTRIB_BLEND const& other) const {
  return std::fabs(bulge_ - static_cast<ATTRIB_VBLEND const&>(other).bulge_) < QELresnor;
}

// A separate flag records that the test was made, so that a negative result can be told from no
// result.
void ATTRIB_VBLEND::set_rolling_ball(bool result) {
  set_field(rolling_ball_tested_, true);
  set_field(rolling_ball_, result);
}

// Walks round the vertex from a coedge that leaves it: the partner arrives there on the
// neighbouring face, and the partner's next leaves again. The walk ends back at the first coedge
// or at an open boundary, where the remaining places stay null, so callers have to expect null
// faces. A bi-blend has no supports.
std::vector<ENTITY*> ATTRIB_VBLEND::supports() const {
  VERTEX* const vertex = entity_cast<VERTEX>(owner());
  if (!vertex || bi_blend() || !vertex->edge()) return {};

  COEDGE const* first = vertex->edge()->coedge();
  if (first && first->start() != vertex) first = first->partner();
  std::vector<ENTITY*> faces(num_edges_at_vertex(vertex));
  COEDGE const* coedge = first;
  for (ENTITY*& face : faces) {
    if (!coedge) break;
    face = coedge->face();
    coedge = coedge->partner() ? coedge->partner()->next() : nullptr;
    if (coedge == first) break;
  }
  return faces;
}

void ATTRIB_VBLEND::split_owner(ENTITY* piece) {
  (new ATTRIB_VBLEND(nullptr, bulge_, slope_continuous, bi_blend() ? bl_v_bi_blend : bl_v_unset))->move(piece);
}

// The blend moves over only if its own vertex goes and the other has no vertex blend yet. One that
// is already there takes precedence.
void ATTRIB_VBLEND::merge_owner(ENTITY* other, bool delete_owner) {
  if (delete_owner && !find_vblend_attrib(other)) move(other);
}

void ATTRIB_VBLEND::debug_ent(FILE* file) const {
  ATTRIB_BLEND::debug_ent(file);
  debug_real("Bulge", bulge_, file);
  debug_string("Continuity", continuity_map.string(continuity_), file);
  if (property_ != bl_v_unset) debug_string("Property", bl_v_prop_map.string(property_), file);
  if (auto_property_ != bl_v_auto_unset) debug_string("Autoblend_how", bl_v_auto_map.string(auto_property_), file);
}

void ATTRIB_VBLEND::save_common() const {
  ATTRIB_BLEND::save_common();
  write_real(bulge_);
  write_word_or_number(continuity_, continuity_map);
  if (saves(version_with_auto_property)) write_enum(auto_property_, bl_v_auto_map);
}

void ATTRIB_VBLEND::restore_common() {
  ATTRIB_BLEND::restore_common();
  bulge_ = read_real();
  continuity_ = static_cast<bl_continuity>(read_enum(continuity_map));
  // For earlier data the property keeps the value it was constructed with.
  if (restores(version_with_auto_property)) auto_property_ = static_cast<bl_v_auto_property>(read_enum(bl_v_auto_map));
}

void ATTRIB_VBLEND::copy_common(ATTRIB_VBLEND const& source, entity_map const& copies) {
  ATTRIB_BLEND::copy_common(source, copies);
  bulge_ = source.bulge_;
  continuity_ = source.continuity_;
  auto_property_ = source.auto_property_;
  concurrent_ = source.concurrent_;
}

}  // namespace qel
