/*
 * Marks faces with the blend they were made for and with the faces that come before and after
 * them. A registry shared by all markers leads from a blend back to those that name it, which is
 * how the faces of a blend are found. The neighbour lists form a chain linked in both directions,
 * and splitting a face or losing its marker updates the lists of its neighbours as well. Setters
 * back the marker up before they change it, so that roll-back can restore it.
 */
#include "blnd/blend_attrib/info_attributes.hpp"

#include <algorithm>
#include <set>
#include <utility>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_BLINFO);
QEL_ENTITY_DEFINE(ATTRIB_EXPBLEND);

namespace {

bool lists(std::vector<FACE*> const& faces, FACE const* face) { return std::ranges::find(faces, face) != faces.end(); }

std::vector<FACE*> just(FACE* face) { return face ? std::vector{face} : std::vector<FACE*>{}; }

// Never destroyed, so that static destructors may still lose markers.
std::set<std::pair<ATTRIB_BLEND const*, blend_naming const*>>& all_namings() {
  static auto* const lasting = new std::set<std::pair<ATTRIB_BLEND const*, blend_naming const*>>;
  return *lasting;
}

}  // namespace

blend_naming::blend_naming(ATTRIB_BLEND* blend) { name(blend); }

// Hands the registry entry over by reusing its node, so nothing is allocated and the move cannot
// throw for lack of memory. A source that names no blend has no entry, and nothing is taken.
blend_naming::blend_naming(blend_naming&& other) noexcept {
  auto entry = all_namings().extract({other.blend_, &other});
  if (!entry) return;
  // The key may be changed only while the node is out of the set.
  entry.value().second = this;
  all_namings().insert(std::move(entry));
  blend_ = std::exchange(other.blend_, nullptr);
}

void blend_naming::name(ATTRIB_BLEND* blend) {
  if (blend == blend_) return;
  // The new entry goes in before the old one comes out, so a failed allocation leaves the old
  // naming whole.
  if (blend) all_namings().emplace(blend, this);
  if (blend_) all_namings().erase({blend_, this});
  blend_ = blend;
}

std::vector<blend_naming const*> blend_naming::all_that_name(ATTRIB_BLEND const* blend) {
  std::vector<blend_naming const*> found;
  auto const& all = all_namings();
  // Entries are ordered by blend first, so those of one blend stand together and the walk stops at
  // the first that differs.
  for (auto entry = all.lower_bound({blend, nullptr}); entry != all.end() && entry->first == blend; ++entry)
    found.push_back(entry->second);
  return found;
}

ATTRIB_EXPBLEND::ATTRIB_EXPBLEND(FACE* owner, ATTRIB_BLEND* imp_blend, bl_ed_convexity convexity)
    : ATTRIB_BLINFO(owner), blend_naming(imp_blend), cvxty_(convexity) {}

ATTRIB_EXPBLEND::ATTRIB_EXPBLEND(FACE* owner, VERTEX* end_vert, FACE* end_face, bl_ed_convexity convexity)
    : ATTRIB_BLINFO(owner), cvxty_(convexity), mixed_cvxty_end_(true), end_vert_(end_vert), end_face_(end_face) {}

ATTRIB_EXPBLEND::ATTRIB_EXPBLEND(ATTRIB_EXPBLEND const& source) = default;
ATTRIB_EXPBLEND::ATTRIB_EXPBLEND(ATTRIB_EXPBLEND&& source) = default;
ATTRIB_EXPBLEND::~ATTRIB_EXPBLEND() = default;

// A marker either names a blend or stands for an end of mixed convexity, so naming one clears all
// that describes the end.
void ATTRIB_EXPBLEND::set_imp_blend(ATTRIB_BLEND* blend) {
  backup();
  name(blend);
  mixed_cvxty_end_ = false;
  end_vert_ = nullptr;
  end_face_ = nullptr;
}

void ATTRIB_EXPBLEND::set_end_vert(VERTEX* vertex) {
  backup();
  name(nullptr);
  mixed_cvxty_end_ = true;
  end_vert_ = vertex;
}

// Goes through set_end_vert with the vertex unchanged, which makes the backup, drops the named
// blend and sets the flag.
void ATTRIB_EXPBLEND::set_end_face(FACE* face) {
  set_end_vert(end_vert_);
  end_face_ = face;
}

void ATTRIB_EXPBLEND::set_ffbl_geom(ffblend_geom* geom) { set_field(geom_, geom); }

bool ATTRIB_EXPBLEND::is_prev_face(FACE const* face) const { return lists(prev_faces_, face); }
bool ATTRIB_EXPBLEND::is_next_face(FACE const* face) const { return lists(next_faces_, face); }
void ATTRIB_EXPBLEND::set_prev_faces(std::vector<FACE*> faces) { set_field(prev_faces_, std::move(faces)); }
void ATTRIB_EXPBLEND::set_next_faces(std::vector<FACE*> faces) { set_field(next_faces_, std::move(faces)); }
void ATTRIB_EXPBLEND::set_prev_face(FACE* face) { set_prev_faces(just(face)); }
void ATTRIB_EXPBLEND::set_next_face(FACE* face) { set_next_faces(just(face)); }

// A face already listed is left where it is, without a backup. A new one goes to the front.
void ATTRIB_EXPBLEND::add_face(face_list& faces, FACE* face) {
  if (lists(faces, face)) return;
  backup();
  faces.insert(faces.begin(), face);
}

void ATTRIB_EXPBLEND::remove_face(face_list& faces, FACE const* face) {
  if (!lists(faces, face)) return;
  backup();
  std::erase(faces, face);
}

std::vector<FACE*> ATTRIB_EXPBLEND::faces_made_for(ATTRIB_BLEND const* blend, BODY const* sheet) {
  std::vector<FACE*> faces;
  for (blend_naming const* naming : all_that_name(blend)) {
    // The cast takes every blend_naming to be part of an ATTRIB_EXPBLEND. Another class derived
    // from it would break this.
    auto const* const marker = static_cast<ATTRIB_EXPBLEND const*>(naming);
    // Losing a marker does not unname its blend, so lost ones still turn up in the registry.
    if (marker->is_lost()) continue;
    FACE* const face = entity_cast<FACE>(marker->owner());
    // Those kept for roll-back are on no list.
    if (face && find_expblend_attrib(face) == marker && get_owning_body(face) == sheet) faces.push_back(face);
  }
  if (faces.size() < 2) return faces;
  // The registry is ordered by address, which differs from run to run, so the order is taken from
  // the sheet instead.
  std::vector<FACE*> in_order = faces_of(sheet);
  std::erase_if(in_order, [&](FACE const* face) { return !lists(faces, face); });
  return in_order;
}

// The piece gets a copy of the marker, and each neighbour lists the piece beside the original
// face.
void ATTRIB_EXPBLEND::split_owner(ENTITY* piece) {
  auto* const twin = new ATTRIB_EXPBLEND(*this);
  twin->move(piece);
  FACE* const face = entity_cast<FACE>(piece);
  if (!face) return;
  // The twin's lists serve as snapshots: a closed blend is its own neighbour.
  for (FACE const* before : twin->prev_faces_) {
    if (ATTRIB_EXPBLEND* const marker = find_expblend_attrib(before)) marker->add_next_face(face);
  }
  for (FACE const* after : twin->next_faces_) {
    if (ATTRIB_EXPBLEND* const marker = find_expblend_attrib(after)) marker->add_prev_face(face);
  }
}

// A neighbour that led only to this face now leads to what lay beyond it.
void ATTRIB_EXPBLEND::bypass(face_list ATTRIB_EXPBLEND::*neighbours, face_list ATTRIB_EXPBLEND::*way_back) {
  FACE const* const face = entity_cast<FACE>(owner());
  // Walks a copy, because a face that is its own neighbour has its own lists changed in the loop.
  // For faces A, B, C in a row, losing B empties A's next list, which then takes over B's and
  // leads to C. The second call from lose() does the same for C's way back to A.
  for (FACE const* neighbour : face_list(this->*neighbours)) {
    ATTRIB_EXPBLEND* const marker = find_expblend_attrib(neighbour);
    if (!marker) continue;
    marker->remove_face(marker->*way_back, face);
    // The neighbour still leads somewhere else, so it needs no substitute.
    if (!(marker->*way_back).empty()) continue;
    // A closed blend lists itself, and handing that on would point the neighbour at the face being
    // lost.
    remove_face(this->*way_back, face);
    marker->set_field(marker->*way_back, this->*way_back);
  }
}

// The neighbours are relinked while the marker still has its owner, which bypass needs to know
// which face to take out.
void ATTRIB_EXPBLEND::lose() {
  if (is_lost()) return;
  bypass(&ATTRIB_EXPBLEND::prev_faces_, &ATTRIB_EXPBLEND::next_faces_);
  bypass(&ATTRIB_EXPBLEND::next_faces_, &ATTRIB_EXPBLEND::prev_faces_);
  ATTRIB_BLINFO::lose();
}

void ATTRIB_EXPBLEND::debug_ent(FILE* file) const {
  ATTRIB_BLINFO::debug_ent(file);
  if (named()) debug_old_pointer("Implicit blend", named(), file);
  if (mixed_cvxty_end_) debug_string("Mixed convexity end", "TRUE", file);
  if (end_vert_) debug_old_pointer("End vertex", end_vert_, file);
  if (end_face_) debug_old_pointer("End face", end_face_, file);
  debug_string("Convexity", bl_cvxty_map.string(cvxty_), file);
}

}  // namespace qel
