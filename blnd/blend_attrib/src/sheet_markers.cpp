/*
 * Ties an entity to the edge, coedge, face, vertex or position that belongs with it, and looks
 * these markers up again. One entity can carry several markers of a class, so the lookups step
 * through them and use a coedge to pick one out. The lookups for adjacent edges and faces fall
 * back to the first marker, while the one for cross edges answers null when no coedge matches.
 * Several classes also follow their owner through a split or a merge.
 */
#include "blnd/blend_attrib/sheet_markers.hpp"

#include "blnd/blend_attrib/attribute_debug.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_ADJEDGE);
QEL_ENTITY_DEFINE(ATTRIB_ADJFACE);
QEL_ENTITY_DEFINE(ATTRIB_XEDGE);
QEL_ENTITY_DEFINE(ATTRIB_XVERT);
QEL_ENTITY_DEFINE(ATTRIB_XVERTED);
QEL_ENTITY_DEFINE(ATTRIB_ECOIN);
QEL_ENTITY_DEFINE(ATTRIB_XPOS);

namespace {

// Without a key the loop body never runs and the first marker is the answer. A key that no marker
// carries gives the first marker too, so a caller that needs an exact match must compare
// key_coedge() itself.
template <class Marker>
Marker* keyed_or_first(ENTITY const* entity, COEDGE const* key_coedge) {
  Marker* const first = find<Marker>(entity);
  for (Marker* marker = first; marker && key_coedge; marker = find_next<Marker>(marker)) {
    if (marker->key_coedge() == key_coedge) return marker;
  }
  return first;
}

}  // namespace

ATTRIB_ADJEDGE::ATTRIB_ADJEDGE(VERTEX* owner, EDGE* edge, double param, COEDGE* coedge, COEDGE* key_coedge)
    : ATTRIB_BLINFO(owner), key_coedge_(key_coedge), edge_(edge), param_(param), coedge_(coedge) {}

// The original stays on its owner and a copy is moved to the new piece, so a lookup on either half
// finds a marker.
void ATTRIB_ADJEDGE::split_owner(ENTITY* piece) { (new ATTRIB_ADJEDGE(*this))->move(piece); }

void ATTRIB_ADJEDGE::merge_owner(ENTITY* other, bool delete_owner) {
  // A surviving owner keeps its marker. One that is to be deleted passes it on, and the other
  // entity may then hold several.
  if (delete_owner) move(other);
}

void ATTRIB_ADJEDGE::debug_ent(FILE* file) const {
  ATTRIB_BLINFO::debug_ent(file);
  debug_old_pointer("Adjacent edge", edge_, file);
  debug_real("Edge param", param_, file);
  debug_old_pointer("Coedge", coedge_, file);
}

ATTRIB_ADJEDGE* find_adjedge_attrib(ENTITY const* entity, COEDGE const* key_coedge) {
  return keyed_or_first<ATTRIB_ADJEDGE>(entity, key_coedge);
}

// A missing uv is stored as (0, 0), so it cannot be told later from a real position at the origin.
ATTRIB_ADJFACE::ATTRIB_ADJFACE(ENTITY* owner, FACE* face, opt_ref<QELpar_pos const> uv, COEDGE* key_coedge)
    : ATTRIB_BLINFO(owner), key_coedge_(key_coedge), face_(face), uv_(uv.value_or(QELpar_pos(0.0, 0.0))) {}

void ATTRIB_ADJFACE::split_owner(ENTITY* piece) { (new ATTRIB_ADJFACE(*this))->move(piece); }

void ATTRIB_ADJFACE::merge_owner(ENTITY* other, bool delete_owner) {
  if (delete_owner) move(other);
}

void ATTRIB_ADJFACE::debug_ent(FILE* file) const {
  ATTRIB_BLINFO::debug_ent(file);
  debug_old_pointer("Adjacent face", face_, file);
  debug_titled("Face par_pos", uv_, file);
  debug_newline(file);
}

ATTRIB_ADJFACE* find_adjface_attrib(ENTITY const* entity, COEDGE const* key_coedge) {
  return keyed_or_first<ATTRIB_ADJFACE>(entity, key_coedge);
}

ATTRIB_XEDGE::ATTRIB_XEDGE(EDGE* owner, COEDGE* coedge) : ATTRIB_BLINFO(owner), coedge_(coedge) {}

void ATTRIB_XEDGE::split_owner(ENTITY* piece) { (new ATTRIB_XEDGE(*this))->move(piece); }

void ATTRIB_XEDGE::debug_ent(FILE* file) const {
  ATTRIB_BLINFO::debug_ent(file);
  debug_old_pointer("Blend coedge", coedge_, file);
  if (rem_xcur_) debug_string("rem_xcur", "TRUE", file);
}

ATTRIB_XEDGE* find_xedge_attrib(EDGE const* edge, COEDGE const* coedge) {
  // A null coedge accepts the first marker. A coedge that no marker names runs off the end of the
  // list and gives null, with no fallback as in keyed_or_first.
  auto* marker = find<ATTRIB_XEDGE>(edge);
  while (marker && coedge && marker->coedge() != coedge) marker = find_next<ATTRIB_XEDGE>(marker);
  return marker;
}

// Goes from the crossing edge through its first marker to the blended coedge, then to the
// face-face blend on that coedge's edge. A missing link, or a blend that does not accept a zero
// face, gives null.
COEDGE* used_up_edge_at(EDGE const* across) {
  ATTRIB_XEDGE const* const marker = find_xedge_attrib(across);
  COEDGE* const blended = marker ? marker->coedge() : nullptr;
  ATTRIB_FFBLEND const* const blend = blended ? find<ATTRIB_FFBLEND>(blended->edge()) : nullptr;
  return blend && blend->accept_zero_face_attr() ? blended : nullptr;
}

ATTRIB_XVERT::ATTRIB_XVERT(VERTEX* owner, VERTEX* vertex) : ATTRIB_BLINFO(owner), vertex_(vertex) {}

void ATTRIB_XVERT::debug_ent(FILE* file) const {
  ATTRIB_BLINFO::debug_ent(file);
  debug_old_pointer("Pointed vertex", vertex_, file);
}

ATTRIB_XVERTED::ATTRIB_XVERTED(VERTEX* owner, EDGE* edge, double param, opt_ref<QELpar_pos const> uv)
    : ATTRIB_BLINFO(owner), edge_(edge), param_(param), uv_(uv.value_or(QELpar_pos())) {}

void ATTRIB_XVERTED::debug_ent(FILE* file) const {
  ATTRIB_BLINFO::debug_ent(file);
  debug_old_pointer("Zero radius edge", edge_, file);
  debug_real("Edge param", param_, file);
  debug_titled("Face param", uv_, file);
  debug_newline(file);
}

ATTRIB_ECOIN::ATTRIB_ECOIN(EDGE* owner, EDGE* edge) : ATTRIB_BLINFO(owner), edge_(edge) {}

void ATTRIB_ECOIN::split_owner(ENTITY* piece) { (new ATTRIB_ECOIN(*this))->move(piece); }

void ATTRIB_ECOIN::debug_ent(FILE* file) const {
  ATTRIB_BLINFO::debug_ent(file);
  debug_old_pointer("Blank body edge", edge_, file);
}

ATTRIB_XPOS::ATTRIB_XPOS(EDGE* owner, QELposition const& centre, QELunit_vector const& normal, QELposition const& left,
                         QELposition const& right)
    : ATTRIB_BLINFO(owner), centre_(centre), normal_(normal), left_(left), right_(right) {}

void ATTRIB_XPOS::debug_ent(FILE* file) const {
  ATTRIB_BLINFO::debug_ent(file);
  debug_titled("Cross circle centre", centre_, file);
  debug_titled("\n           normal", normal_, file);
  debug_titled("\n         left pos", left_, file);
  debug_titled("\n        right pos", right_, file);
  debug_newline(file);
}

}  // namespace qel
