// Saving, copying, comparing and printing an extended variable blend.
#include "kernel/base/debug.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "tvx/tvx_husk_attrib/extended_blend.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_VOR_VAR_BLEND);

namespace {

// Saving and restoring both compare their version with this number, so they must agree on it. From
// 202 on, a flag goes ahead of the laws and tells how many follow.
constexpr int version_with_two_radii = 202;

// The face pointer serves as a flag: null stands for a side that is not on its face. The three
// writes must keep the order in which restore_bounds reads.
void save_bounds(blend_side_bounds const& bounds, FACE const* face) {
  write_ptr(bounds.on_face ? face : nullptr);
  write_ptr(bounds.edge);
  write_logical(bounds.tangent, "sharp", "smooth");
}

blend_side_bounds restore_bounds() {
  blend_side_bounds bounds;
  bounds.on_face = read_ptr<FACE>() != nullptr;
  bounds.edge = read_ptr<EDGE>();
  bounds.tangent = read_logical("sharp", "smooth");
  return bounds;
}

// Two unset edges count as the same path, one set and one unset do not. Different edges match when
// their curves have equal equations, so neither sense nor parameter range plays a part.
bool same_path(EDGE const* a, EDGE const* b) {
  if (a == b) return true;
  return a && b && a->geometry() && b->geometry() && a->geometry()->equation() == b->geometry()->equation();
}

}  // namespace

// At save version 201 a blend with two laws writes its left law and no flag, and so comes back
// with one. At 202 it writes the flag and both laws.
void ATTRIB_VOR_VAR_BLEND::save_common() const {
  ATTRIB_VAR_BLEND::save_common();
  // An older record has room for one law.
  bool const saves_two = two_radii() && get_save_version_number() >= version_with_two_radii;
  if (get_save_version_number() >= version_with_two_radii) write_logical(saves_two, "one_radius", "two_radii");
  save_radius(laws_[blend_left].get());
  if (saves_two) save_radius(laws_[blend_right].get());
  save_cross_section(&section_);
  save_bounds(bounds_[blend_left], left_face());
  save_bounds(bounds_[blend_right], right_face());
  write_ptr(loft_edge_);
}

void ATTRIB_VOR_VAR_BLEND::restore_common() {
  ATTRIB_VAR_BLEND::restore_common();
  // The version test comes first so that read_logical is skipped for an older record, where it
  // would swallow the start of the law.
  bool const two = get_restore_version_number() >= version_with_two_radii && read_logical("one_radius", "two_radii");
  // The left law is read in a statement of its own because the order in which call arguments are
  // evaluated is unspecified, and the left one comes first in the record.
  shared_law left = restore_radius();
  take_laws(std::move(left), two ? restore_radius() : nullptr);
  // Without a restored section, section_ keeps the value it had.
  std::unique_ptr<var_cross_section> const section = restore_cross_section();
  if (section) section_ = *section;
  for (blend_side_bounds& bounds : bounds_) bounds = restore_bounds();
  loft_edge_ = read_ptr<EDGE>();
}

// Edges that are not set go into the list as null pointers.
std::vector<ENTITY*> ATTRIB_VOR_VAR_BLEND::named_entities() const {
  std::vector<ENTITY*> named = ATTRIB_VAR_BLEND::named_entities();
  named.insert(named.end(), {bounds_[blend_left].edge, bounds_[blend_right].edge, loft_edge_});
  return named;
}

void ATTRIB_VOR_VAR_BLEND::replace_named(ENTITY const* entity, ENTITY* successor) {
  ATTRIB_VAR_BLEND::replace_named(entity, successor);
  // The cast is unchecked. Its result is stored where one of this blend's edges matched, so the
  // successor of an edge must be an edge or null. An edge that serves in several roles is replaced
  // in each.
  auto* const edge = static_cast<EDGE*>(successor);
  for (blend_side_bounds& bounds : bounds_) {
    if (bounds.edge == entity) set_field(bounds.edge, edge);
  }
  if (loft_edge_ == entity) set_field(loft_edge_, edge);
}

void ATTRIB_VOR_VAR_BLEND::copy_own_request(ATTRIB_VOR_VAR_BLEND const& source) {
  take_laws(source.laws_[blend_left], source.laws_[blend_right]);
  section_ = source.section_;
  for (blend_surface_side const side : both_blend_sides) bounds_[side] = source.bounds_[side];
  loft_edge_ = source.loft_edge_;
}

// The twin names the very same edges as its source, whereas copy_common translates them through
// the map.
ATTRIB_VOR_VAR_BLEND* ATTRIB_VOR_VAR_BLEND::copy() const {
  auto* const twin = new ATTRIB_VOR_VAR_BLEND();
  twin->take_request(*this);
  twin->copy_own_request(*this);
  return twin;
}

void ATTRIB_VOR_VAR_BLEND::copy_common(ATTRIB_VOR_VAR_BLEND const& source, entity_map const& copies) {
  ATTRIB_VAR_BLEND::copy_common(source, copies);
  // This brings in the edges of the source, so it has to run before the two mappings below, or it
  // would overwrite their results.
  copy_own_request(source);
  for (blend_side_bounds& bounds : bounds_) bounds.edge = copies(bounds.edge);
  loft_edge_ = copies(source.loft_edge_);
}

bool ATTRIB_VOR_VAR_BLEND::same_request(ATTRIB_BLEND const& other) const {
  auto const& that = static_cast<ATTRIB_VOR_VAR_BLEND const&>(other);
  // The downcast reference is first read after the base class has accepted other, so that
  // comparison has to settle the type.
  if (!ATTRIB_VAR_BLEND::same_request(other) || two_radii() != that.two_radii()) return false;
  for (blend_surface_side const side : both_blend_sides) {
    if (laws_[side] && !(that.laws_[side] && laws_[side]->same(*that.laws_[side], QELresabs))) return false;
  }
  return section_ == that.section_ && same_path(loft_edge_, that.loft_edge_);
}

void ATTRIB_VOR_VAR_BLEND::full_size(SizeAccumulator& total, bool count_self) const {
  ATTRIB_VAR_BLEND::full_size(total, count_self);
  if (laws_[blend_left]) total += laws_[blend_left]->size();
  // two_radii() must imply a right law, since it is used here without a null test.
  if (two_radii()) total += laws_[blend_right]->size();
}

bool ATTRIB_VOR_VAR_BLEND::pattern_compatible() const {
  if (!ATTRIB_VAR_BLEND::pattern_compatible() || is_pattern_member(loft_edge_)) return false;
  return std::ranges::none_of(bounds_, [](blend_side_bounds const& bounds) { return is_pattern_member(bounds.edge); });
}

void ATTRIB_VOR_VAR_BLEND::debug_ent(FILE* file) const {
  ATTRIB_VAR_BLEND::debug_ent(file);
  if (laws_[blend_left]) {
    laws_[blend_left]->debug("Radius:", file);
  } else {
    debug_string("Radius Form", "unknown", file);
  }
  if (two_radii()) laws_[blend_right]->debug("Second  Radius:", file);
  section_.debug("Section:", file);
  debug_old_pointer("Loft edge", loft_edge_, file);
}

}  // namespace qel
