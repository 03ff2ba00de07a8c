/*
 * Holds what an entity blend rests on, as an ordered chain of support objects, together with the
 * geometry and marks added later. set_entities builds the chain, supports() reads the entities
 * back, and replace_named rebuilds it when one of them changes. Restoring and copying only collect
 * entity pointers in pending_supports_; fix_common then turns them into the chain. ATT_BL_ENT_ENT
 * narrows this to two supports and adds convexity, an optional help point and a link to the edge
 * in the blend graph.
 */
#include "blnd/blend_attrib_entent/entity_blend.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_attrib/named_entities.hpp"
#include "blnd/blend_stage1_geom/approx_geometry_output.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_stage1_support/support_vertex.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/base/enum_table.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATT_BL_ENT);
QEL_ENTITY_DEFINE(ATT_BL_ENT_ENT);

namespace {

// The most that a save file may name. No blend rests on more than two.
constexpr int max_supports = 100;

// The one attempt leaves the attribute pointing into a sheet that is no part of the body.
void refuse_after_attempt(ATT_BL_ENT const& blend) {
  if (blend.sheet_faces_made()) tvx_sys_error(TVX_ATTRIB_BAD_PROC);
}

}  // namespace

// ---- ATT_BL_ENT

ATT_BL_ENT::ATT_BL_ENT(ENTITY* owner) : ATTRIB_BLEND(owner) {}

// The twin points to the same sheet and delete list. Supports, geometry and earmark are not
// carried over here.
void ATT_BL_ENT::copy_request(ATT_BL_ENT const& source) {
  sheet_body_ = source.sheet_body_;
  delete_list_ = source.delete_list_;
}

// Replaces the whole chain, keeping the order given. An entity of a kind that cannot be a support
// ends the build with false, and the chain then holds those made before it: a face followed by a
// body leaves the face alone.
bool ATT_BL_ENT::set_entities(std::span<ENTITY* const> entities) {
  // The backup has to come before the first change, since it records the state that a rollback
  // returns to.
  backup();
  supports_.reset();
  support_entity* last = nullptr;
  for (ENTITY* entity : entities) {
    std::unique_ptr<support_entity> support = make_support_entity(entity);
    if (!support) return false;
    if (last) {
      // set_next takes over the new support and gives back the new tail, so the chain grows
      // without being walked again.
      last = last->set_next(std::move(support));
    } else {
      supports_ = std::move(support);
      last = supports_.get();
    }
  }
  return true;
}

// Puts a copy of the whole chain in place, so that later changes to the supports do not touch the
// objects held until now. An empty chain needs neither backup nor copy.
void ATT_BL_ENT::renew_supports() {
  if (!supports_) return;
  backup();
  supports_ = supports_->copy_all();
}

// Picks the support class by the kind of entity. Derived blends override this to treat faces
// differently, and set_entities turns a null result into false.
std::unique_ptr<support_entity> ATT_BL_ENT::make_support_entity(ENTITY* entity) {
  if (auto* face = entity_cast<FACE>(entity)) return std::make_unique<support_face>(this, face);
  if (auto* edge = entity_cast<EDGE>(entity)) return std::make_unique<support_edge>(this, edge);
  if (auto* coedge = entity_cast<COEDGE>(entity)) return std::make_unique<support_coedge>(this, coedge);
  if (auto* vertex = entity_cast<VERTEX>(entity)) return std::make_unique<support_vertex>(this, vertex);
  return nullptr;
}

std::vector<ENTITY*> ATT_BL_ENT::supports() const {
  std::vector<ENTITY*> entities;
  for (support_entity const* support = support_chain(); support; support = support->next())
    entities.push_back(support->entity);
  return entities;
}

// Once the attempt has begun, what becomes of the supports is its own doing.
void ATT_BL_ENT::replace_named(ENTITY const* entity, ENTITY* successor) {
  if (sheet_faces_made_) return;
  std::vector<ENTITY*> entities = supports();
  // Every occurrence is replaced, so an entity that serves on both sides changes on both. The cast
  // is needed because the list holds non-const pointers.
  std::ranges::replace(entities, const_cast<ENTITY*>(entity), successor);
  // No successor means the entity is gone. The blend then gives up all its supports, not just the
  // lost one, and stops following them.
  if (!successor) {
    stop_following_named_entities(this);
    entities.clear();
  }
  // The chain is built from new support objects, so what the old ones had gathered does not
  // survive.
  set_entities(entities);
}

void ATT_BL_ENT::set_geometry(std::unique_ptr<blend_geom> geometry) {
  backup();
  geometry_ = std::move(geometry);
  // The approximate surface is written only when the option asks for it. A null geometry clears
  // the old one and has no surface to write.
  if (geometry_ && output_tvk_vr_blend_geom.on()) write_approx_geometry(&geometry_->sf());
}

// The mark goes into a new object instead of over the old one, so anything still sharing the old
// mark keeps it unchanged.
void ATT_BL_ENT::set_earmark(bl_earmark const& earmark) { set_field(earmark_, std::make_shared<bl_earmark>(earmark)); }

// One marked end is enough. A blend without an earmark has none.
bool ATT_BL_ENT::has_marked_end() const {
  return earmark_ &&
         (earmark_->first.marker == blend_int_marker::marked || earmark_->second.marker == blend_int_marker::marked);
}

void ATT_BL_ENT::set_sheet_faces_made() { set_field(sheet_faces_made_, true); }

void ATT_BL_ENT::store(BODY* sheet, ENTITY_LIST* delete_list) {
  sheet_body_ = sheet;
  delete_list_ = delete_list;
}

void ATT_BL_ENT::make_blend_geom() { bl_sys_error(TVX_GEOM_NOT_IMPL, blended_ent()); }

// One support is enough at this level; ATT_BL_ENT_ENT has its own version.
bool ATT_BL_ENT::establish_parameters() { return support_chain() != nullptr; }

// A blend cannot be shared between the pieces of what it was set on.
void ATT_BL_ENT::split_owner(ENTITY*) { lose(); }

void ATT_BL_ENT::debug_ent(FILE* file) const {
  ATTRIB_BLEND::debug_ent(file);
  for (ENTITY const* entity : supports()) debug_old_pointer("Entity", entity, file);
  debug_string("Geometry", geometry_ ? geometry_->sf().type_name().c_str() : "not made", file);
  debug_int("Segments", static_cast<int>(segments_.size()), file);
  debug_string("Earmark", earmark_ ? "set" : "none", file);
  debug_string("Active", dead_ ? "No" : "Yes", file);
}

void ATT_BL_ENT::full_size(SizeAccumulator& total, bool count_self) const {
  ATTRIB_BLEND::full_size(total, count_self);
  for (support_entity const* support = support_chain(); support; support = support->next()) support->full_size(total);
  if (geometry_) geometry_->full_size(total);
  if (earmark_) total += sizeof(bl_earmark);
}

// The sheet, the parent and all supports must lie outside patterns, as must whatever the base
// class checks.
bool ATT_BL_ENT::pattern_compatible() const {
  return ATTRIB_BLEND::pattern_compatible() && !is_pattern_member(sheet_body_) && !is_pattern_member(parent_) &&
         std::ranges::none_of(supports(), is_pattern_member);
}

void ATT_BL_ENT::save_common() const {
  refuse_after_attempt(*this);
  ATTRIB_BLEND::save_common();
  std::vector<ENTITY*> const entities = supports();
  // The count goes first because restore_common needs it to know how many pointers follow.
  write_int(static_cast<int>(entities.size()));
  for (ENTITY const* entity : entities) write_ptr(entity);
}

void ATT_BL_ENT::restore_common() {
  ATTRIB_BLEND::restore_common();
  int const count = read_int();
  // The count is checked before it drives the loop, so a damaged file cannot ask for an endless
  // list. Both 0 and 100 are accepted.
  if (count < 0 || count > max_supports) restore_failed("a blend has an impossible number of supports");
  for (int i = 0; i < count; ++i) pending_supports_.push_back(read_ptr());
}

void ATT_BL_ENT::copy_common(ATT_BL_ENT const& source, entity_map const& copies) {
  refuse_after_attempt(source);
  ATTRIB_BLEND::copy_common(source, copies);
  // Each pointer is exchanged for its counterpart among the copies. The order is kept, because it
  // tells left from right.
  for (ENTITY* entity : source.supports()) pending_supports_.push_back(copies(entity));
  dead_ = source.dead_;
}

void ATT_BL_ENT::fix_common() {
  ATTRIB_BLEND::fix_common();
  // The supports can be built only now, because choosing their class means casting the entities to
  // their kind. The exchange empties the pending list, and the temporary vector lives until the
  // call returns, which keeps the span valid.
  set_entities(std::exchange(pending_supports_, {}));
  // Following starts after the chain is built.
  follow_named_entities(this);
}

// ---- ATT_BL_ENT_ENT

ATT_BL_ENT_ENT::ATT_BL_ENT_ENT(ENTITY* owner, bl_convexity convexity, opt_ref<QELposition const> help_pos)
    : ATT_BL_ENT(owner), convexity_(convexity), ref_param_(QELnull) {
  if (help_pos) help_pos_ = *help_pos;
}

void ATT_BL_ENT_ENT::copy_request(ATT_BL_ENT_ENT const& source) {
  ATT_BL_ENT::copy_request(source);
  convexity_ = source.convexity_;
  help_pos_ = source.help_pos_;
}

// The first entity becomes the left support and the second the right one, which is the order that
// continuity() relies on.
bool ATT_BL_ENT_ENT::set_entities(ENTITY* first, ENTITY* second) {
  return ATT_BL_ENT::set_entities(std::array{first, second});
}

void ATT_BL_ENT_ENT::set_parent_seq(bl_parent_seq_info const& info) {
  set_field(parent_seq_, std::make_shared<bl_parent_seq_info>(info));
}

// The edge is reached through the parent sequence, so the result is null until set_parent_seq has
// supplied a sequence edge.
ENTITY* ATT_BL_ENT_ENT::blended_ent() const {
  return parent_seq_ && parent_seq_->seq_edge ? parent_seq_->seq_edge->edge : nullptr;
}

void ATT_BL_ENT_ENT::make_ent_ent_blend_geom() { tvx_sys_error(TVX_INTERNAL_ERR); }

// The help point was never in model space.
void ATT_BL_ENT_ENT::trans_blend(blend_transform) {}

void ATT_BL_ENT_ENT::trans_data(QELtransf const& transform) {
  if (help_pos_) help_pos_ = *help_pos_ * transform;
}

void ATT_BL_ENT_ENT::trans_owner(QELtransf const& transform) {
  if (!sizes_follow_the_bodys_transform()) return;
  // The backup comes before trans_data, which is overridden to change radii and curves as well as
  // the help point.
  backup();
  trans_data(transform);
}

void ATT_BL_ENT_ENT::debug_ent(FILE* file) const {
  ATT_BL_ENT::debug_ent(file);
  debug_string("Convexity", convexity_map.string(convexity_), file);
  // A null file also takes this way out, so the help point is never printed to one.
  if (!help_pos_ || !file) return debug_string("Start Pos", "Unset", file);
  debug_title("Start Pos", file);
  help_pos_->debug(file);
  debug_newline(file);
}

bool ATT_BL_ENT_ENT::pattern_compatible() const {
  // The imprint vertices are tested along with the supports, and then the sequence edge if there
  // is one.
  if (!ATT_BL_ENT::pattern_compatible() || std::ranges::any_of(imprint_vertices_, is_pattern_member)) return false;
  return !parent_seq_ || !parent_seq_->seq_edge || parent_seq_->seq_edge->pattern_compatible();
}

void ATT_BL_ENT_ENT::save_common() const {
  ATT_BL_ENT::save_common();
  write_enum(convexity_, convexity_map);
  write_logical(help_pos_.has_value(), "unset", "set");
  // A position is written even when unset, so the record always has the same fields. The flag
  // before it tells restore_common whether to keep what it reads.
  write_position(help_pos_.value_or(QELposition()));
}

void ATT_BL_ENT_ENT::restore_common() {
  ATT_BL_ENT::restore_common();
  convexity_ = static_cast<bl_convexity>(read_enum(convexity_map));
  bool const set = read_logical("unset", "set");
  QELposition const position = read_position();
  if (set) help_pos_ = position;
}

void ATT_BL_ENT_ENT::copy_common(ATT_BL_ENT_ENT const& source, entity_map const& copies) {
  ATT_BL_ENT::copy_common(source, copies);
  convexity_ = source.convexity_;
  help_pos_ = source.help_pos_;
}

}  // namespace qel
