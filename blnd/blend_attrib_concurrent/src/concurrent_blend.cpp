/*
 * Keeps the request for a blend on an edge or vertex together with the record of its march. The
 * shape lies in a blend_definition that several attributes can share and that is told of its
 * owners; take_definition(), lose() and roll_notify() keep it informed as attributes come and go.
 * Answers about supports and convexity are drawn from the march record, so they are empty or false
 * until begin_march() has made one and the march has filled it. save_common() and restore_common()
 * must handle the same fields in the same order.
 */
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"

#include <algorithm>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_CONC_BLEND);

ATTRIB_CONC_BLEND::ATTRIB_CONC_BLEND(ENTITY* owner, std::shared_ptr<blend_definition> definition)
    : ATTRIB_BLEND(owner) {
  take_definition(std::move(definition));
}

ATTRIB_CONC_BLEND::ATTRIB_CONC_BLEND(ATTRIB_CONC_BLEND const& source) = default;
ATTRIB_CONC_BLEND::ATTRIB_CONC_BLEND(ATTRIB_CONC_BLEND&& source) = default;
ATTRIB_CONC_BLEND::~ATTRIB_CONC_BLEND() = default;

// Registers this attribute with the new definition but does not withdraw it from the one held
// before. Null is accepted and leaves the attribute without a definition.
void ATTRIB_CONC_BLEND::take_definition(std::shared_ptr<blend_definition> definition) {
  definition_ = std::move(definition);
  if (definition_) definition_->add_owner(this);
}

// Takes over the settings alone; the definition, the march and the cached geometry stay as they
// are.
void ATTRIB_CONC_BLEND::take_settings(ATTRIB_CONC_BLEND const& source) {
  how_ = source.how_;
  start_ = source.start_;
  end_ = source.end_;
  bulge_ = source.bulge_;
  continuity_ = source.continuity_;
  property_ = source.property_;
  auto_property_ = source.auto_property_;
}

// The twin shares this definition and is registered as a further owner of it. It starts with no
// owning entity and no march.
ATTRIB_CONC_BLEND* ATTRIB_CONC_BLEND::copy() const {
  auto* const twin = new ATTRIB_CONC_BLEND(nullptr, definition_);
  twin->take_settings(*this);
  return twin;
}

// A request is passed to the new piece only while it is unmarched, since a march record belongs to
// the edge as it was.
void ATTRIB_CONC_BLEND::split_owner(ENTITY* piece) {
  if (is_EDGE(piece) && !march_) copy()->move(piece);
}

// The request survives its dying owner by moving to the other entity, unless a march has begun or
// a blend already sits there.
void ATTRIB_CONC_BLEND::merge_owner(ENTITY* other, bool delete_owner) {
  if (delete_owner && !march_ && !find<ATTRIB_BLEND>(other)) move(other);
}

// A roll-back finds the old definition as it was.
void ATTRIB_CONC_BLEND::trans_owner(QELtransf const& transform) {
  // The backup must come before the first change, or a roll-back would restore values already
  // transformed.
  backup();
  if (definition_) take_definition(definition_->moved(transform));
  // Setbacks are lengths and scale with the model, and a reflection also swaps the sign of the
  // difference. With scaling 3 and a reflection, a setback of 2 and a difference of 0.5 become 6
  // and -1.5.
  for (ffblend_end* end : {&start_, &end_}) {
    end->setback *= transform.scaling();
    end->setback_diff *= transform.scaling();
    // Subtracting from 0.0 keeps a zero difference at plain zero, where a unary minus would give
    // negative zero.
    if (transform.reflect()) end->setback_diff = 0.0 - end->setback_diff;
  }
  // The cached geometry was made for the untransformed position.
  cached_geom_.reset();
}

// The definition is told first, while this attribute is still whole.
void ATTRIB_CONC_BLEND::lose() {
  if (definition_) definition_->remove_owner(this);
  ATTRIB_BLEND::lose();
}

// Rolling over a creation takes the attribute out of the model, so it stops being an owner;
// rolling over a deletion brings it back and renews the registration that lose() ended.
void ATTRIB_CONC_BLEND::roll_notify(BULLETIN_TYPE change, ENTITY*) {
  if (!definition_) return;
  if (change == CREATE_BULLETIN) definition_->remove_owner(this);
  if (change == DELETE_BULLETIN) definition_->add_owner(this);
}

// Starts from an empty record on each call, dropping what an earlier march found. The record gets
// a bare pointer to the definition, which must therefore outlive it.
march_record& ATTRIB_CONC_BLEND::begin_march() {
  backup();
  march_ = std::make_shared<march_record>();
  march_->definition = definition_.get();
  return *march_;
}

int ATTRIB_CONC_BLEND::n_supports() const {
  int count = 0;
  for (support_entity const* support = march_ ? march_->supports.get() : nullptr; support; support = support->next()) {
    ++count;
  }
  return count;
}

// Gives null before the march and for an index past the end of the list; a negative index gives
// the first support.
support_entity* ATTRIB_CONC_BLEND::support(int index) const {
  support_entity* support = march_ ? march_->supports.get() : nullptr;
  for (; support && index > 0; --index) support = support->next();
  return support;
}

std::vector<ENTITY*> ATTRIB_CONC_BLEND::supports() const {
  std::vector<ENTITY*> entities;
  for (int i = 0; i < n_supports(); ++i) entities.push_back(support(i)->entity);
  return entities;
}

bool ATTRIB_CONC_BLEND::convex() const { return march_ && march_->convexity == blend_is_convex; }

bool ATTRIB_CONC_BLEND::is_chamfer() const {
  return definition_ && definition_->kind() == blend_definition::is_chamfer;
}

// Looks at the radius at parameter 0 alone and compares it exactly. A chamfer never counts as
// zero.
bool ATTRIB_CONC_BLEND::is_zero() const { return definition_ && !is_chamfer() && definition_->radius(0.0) == 0.0; }

double ATTRIB_CONC_BLEND::blend_size(bool /*at_start*/) const { return definition_ ? definition_->blend_size() : 0.0; }

// A chamfer meets its faces at an angle, so only position agrees there; both sides get the same
// answer.
bl_continuity ATTRIB_CONC_BLEND::continuity(blend_side) const {
  if (!definition_) return unset_continuity;
  return is_chamfer() ? position_continuous : slope_continuous;
}

void ATTRIB_CONC_BLEND::set_end_data(blend_end end, ffblend_end const& data) {
  backup();
  (end == at_start ? start_ : end_) = data;
}

void ATTRIB_CONC_BLEND::set_cached_geom(ffblend_geom* geom) { set_field(cached_geom_, geom); }

// Stands in for springs with point curves on the edge itself, at the parameter where the setback
// of each end falls. The start goes to the left spring and the end to the right one; a negative
// setback leaves its spring unset.
ffblend_geom_ptr ATTRIB_CONC_BLEND::make_zero_radius_ffblend_geom() const {
  ffblend_geom_ptr geom = make_handle<ffblend_geom>();
  auto const* const edge = entity_cast<EDGE>(owner());
  for (blend_end const end : {at_start, at_end}) {
    if (!edge || !edge->geometry() || end_data(end).setback < 0.0) continue;
    double const t = end_of_setback(edge, end, end_data(end).setback);
    geom->spring(end == at_start ? left_side : right_side) = point_cur(edge_param_pos(edge, t), t);
  }
  return geom;
}

// A vertex blend is judged by whether its march is done, an edge blend by whether it has sheet
// faces. Edges that are smooth, covered or of zero radius need no sheet and so are not reported as
// unmade.
bool ATTRIB_CONC_BLEND::unmade() const {
  if (is_VERTEX(owner())) return !march_ || march_->march_state != march_done;
  if (is_zero() || covered_ || edge_is_smooth(entity_cast<EDGE>(owner()))) return false;
  return n_sheet_faces() == 0;
}

// Edges without a concurrent blend, or with a zero one, do not hold the vertex back. An owner that
// is no vertex gives true.
bool ATTRIB_CONC_BLEND::all_edges_around_vertex_blended() const {
  if (!is_VERTEX(owner())) return true;
  return std::ranges::none_of(edges_around(static_cast<VERTEX*>(owner())), [](EDGE const* edge) {
    auto const* const blend = find<ATTRIB_CONC_BLEND>(edge);
    return blend && !blend->is_zero() && blend->n_sheet_faces() == 0;
  });
}

bool ATTRIB_CONC_BLEND::vertex_blend_at_end() const {
  EDGE const* const edge = entity_cast<EDGE>(owner());
  return edge && (find<ATTRIB_CONC_BLEND>(edge->start()) || find<ATTRIB_CONC_BLEND>(edge->end()));
}

QELinterval ATTRIB_CONC_BLEND::v_param_range() const {
  EDGE const* const edge = entity_cast<EDGE>(owner());
  return edge ? edge->param_range() : QELinterval();
}

bool ATTRIB_CONC_BLEND::same_request(ATTRIB_BLEND const& other) const { return supports() == other.supports(); }

void ATTRIB_CONC_BLEND::debug_ent(FILE* file) const {
  ATTRIB_BLEND::debug_ent(file);
  if (n_supports() == 0) debug_title("No supports", file);
}

namespace {

// Older files have the number of supports here, of which a reader can make nothing.
constexpr int request_follows = -1;

void save_end(ffblend_end const& end) {
  write_real(end.setback);
  write_real(end.setback_diff);
  write_logical(end.setback_diff_set, "free", "set");
}

ffblend_end restore_end() {
  ffblend_end end;
  end.setback = read_real();
  end.setback_diff = read_real();
  end.setback_diff_set = read_logical("free", "set");
  return end;
}

}  // namespace

void ATTRIB_CONC_BLEND::save_common() const {
  ATTRIB_BLEND::save_common();
  // Older save versions, and attributes without a definition, get the bare support count. A count
  // is never negative, so a reader can tell it from request_follows.
  if (!definition_ || get_save_version_number() < first_version_with_extensions) return write_int(n_supports());
  write_int(request_follows);
  definition_->save();
  write_enum(how_, bl_how_map);
  save_end(start_);
  save_end(end_);
  write_real(bulge_);
  write_enum(continuity_, continuity_map);
  write_enum(property_, bl_v_prop_map);
  write_enum(auto_property_, bl_v_auto_map);
}

// Anything but request_follows means that no request was written, and the attribute stays without
// a definition.
void ATTRIB_CONC_BLEND::restore_common() {
  ATTRIB_BLEND::restore_common();
  if (read_int() != request_follows) return;
  take_definition(blend_definition::restore());
  how_ = static_cast<blend_how>(read_enum(bl_how_map));
  start_ = restore_end();
  end_ = restore_end();
  bulge_ = read_real();
  continuity_ = static_cast<bl_continuity>(read_enum(continuity_map));
  property_ = static_cast<bl_v_property>(read_enum(bl_v_prop_map));
  auto_property_ = static_cast<bl_v_auto_property>(read_enum(bl_v_auto_map));
}

void ATTRIB_CONC_BLEND::copy_common(ATTRIB_CONC_BLEND const& source, entity_map const& copies) {
  ATTRIB_BLEND::copy_common(source, copies);
  // Unlike copy(), which shares the pointer, this goes through moved() with an identity
  // transformation.
  if (source.definition_) take_definition(source.definition_->moved(QELtransf()));
  take_settings(source);
}

// Trusts the convexity recorded on the edge and works it out at the middle only when it is
// unknown. A null edge counts as not smooth.
bool edge_is_smooth(EDGE const* edge) {
  if (!edge) return false;
  EDGE_cvty const recorded = edge->get_convexity();
  return is_tangent_cvty(recorded) || (recorded == edge_cvty_unknown && is_smooth_convexity(bl_edge_mid_convex(edge)));
}

}  // namespace qel
