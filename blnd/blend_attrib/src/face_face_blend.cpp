/*
 * Holds what blends between two faces have in common: the faces, the convexity, the request for
 * either end, and a stack of supports. Faces and convexity may be left unset and are then worked
 * out from the blended edge; the const getters just return the result, the others store it as
 * well. Cached geometry depends on the faces, so setting a face drops it. Setters use set_field()
 * or call backup() first, so that a change can be rolled back. Saving and restoring must pass
 * through the same fields in the same order.
 */
#include "blnd/blend_attrib/face_face_blend.hpp"

#include "blnd/blend_attrib/attribute_debug.hpp"
#include "blnd/blend_attrib/src/save_versions.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_FFBLEND);

namespace {

FACE* face_beside(EDGE const* edge, blend_side side) {
  COEDGE const* const coedge = side_coedge(edge, side);
  return coedge ? coedge->face() : nullptr;
}

std::unique_ptr<plane> restore_plane() {
  std::unique_ptr<surface> restored = restore_surface();
  // A null surface is accepted and means that the blend has no defining plane.
  if (restored && !is_plane(restored.get())) restore_failed("the defining plane of a blend is not a plane");
  return std::unique_ptr<plane>(as<plane>(restored.release()));
}

void debug_setback_diff(char const* title, ffblend_end const& end, FILE* file) {
  // A difference that is free is printed as such, while one that is set to zero is left out.
  if (!end.setback_diff_set) {
    debug_string(title, "free", file);
  } else if (end.setback_diff != 0.0) {
    debug_real(title, end.setback_diff, file);
  }
}

}  // namespace

COEDGE* side_coedge(EDGE const* edge, blend_side side) {
  COEDGE* const first = edge ? edge->coedge() : nullptr;
  if (!first) return nullptr;
  // The forward coedge counts as the left side. If the first one is reversed, left is therefore
  // its partner, which is null where the edge has a face on one side only.
  return (first->sense() == FORWARD) == (side == left_side) ? first : first->partner();
}

ATTRIB_FFBLEND::ATTRIB_FFBLEND(ENTITY* owner, ffblend_end const& start, ffblend_end const& end, FACE* left, FACE* right,
                               blend_how how, blend_status status)
    : ATTRIB_BLEND(owner, status), left_face_(left), right_face_(right), start_(start), end_(end), how_(how) {
  // Covers the base's own data. The constructors of rounds and chamfers transform their sizes
  // afterwards.
  if (owner) ATTRIB_FFBLEND::trans_blend({.inverse = true});
}

ATTRIB_FFBLEND::ATTRIB_FFBLEND(ATTRIB_FFBLEND const& source) = default;
ATTRIB_FFBLEND::ATTRIB_FFBLEND(ATTRIB_FFBLEND&& source) = default;
ATTRIB_FFBLEND::~ATTRIB_FFBLEND() = default;

// Takes over what was asked for, not what belongs to a particular owner: the faces, convexity,
// cached geometry and support stack stay behind.
void ATTRIB_FFBLEND::copy_request(ATTRIB_FFBLEND const& source) {
  start_ = source.start_;
  end_ = source.end_;
  how_ = source.how_;
  def_plane_ = source.def_plane_;
  reorder_ = source.reorder_;
}

ATTRIB_FFBLEND* ATTRIB_FFBLEND::copy() const {
  auto* const twin = new ATTRIB_FFBLEND();
  twin->copy_request(*this);
  return twin;
}

bool ATTRIB_FFBLEND::same_request(ATTRIB_BLEND const& other) const {
  // The const getters are used here, so an unset convexity is worked out from the edge for the
  // comparison but not stored.
  return cvxty() == static_cast<ATTRIB_FFBLEND const&>(other).cvxty();
}

// Null when the owner is not an edge, so this doubles as the test for a blend on an edge.
EDGE* ATTRIB_FFBLEND::blended_edge() const { return entity_cast<EDGE>(owner()); }

bl_ed_convexity ATTRIB_FFBLEND::cvxty() const {
  // A stored value wins over the one found at the middle of the edge. A blend on a face has no
  // edge to ask and stays undefined until set_cvxty() is called.
  if (cvxty_ != bl_ed_undefined) return cvxty_;
  EDGE const* const edge = blended_edge();
  return edge ? bl_edge_mid_convex(edge) : bl_ed_undefined;
}

bl_ed_convexity ATTRIB_FFBLEND::cvxty() {
  // Without as_const this would call itself for ever.
  set_cvxty(std::as_const(*this).cvxty());
  return cvxty_;
}

FACE* ATTRIB_FFBLEND::left_face() const { return left_face_ ? left_face_ : face_beside(blended_edge(), left_side); }
FACE* ATTRIB_FFBLEND::right_face() const { return right_face_ ? right_face_ : face_beside(blended_edge(), right_side); }

FACE* ATTRIB_FFBLEND::left_face() {
  // Stores the face directly, because set_left_face() would drop the cached geometry although the
  // support has not really changed.
  set_field(left_face_, std::as_const(*this).left_face());
  return left_face_;
}

FACE* ATTRIB_FFBLEND::right_face() {
  set_field(right_face_, std::as_const(*this).right_face());
  return right_face_;
}

void ATTRIB_FFBLEND::set_left_face(FACE* face) {
  set_field(left_face_, face);
  set_cached_geom(nullptr);
}

void ATTRIB_FFBLEND::set_right_face(FACE* face) {
  set_field(right_face_, face);
  set_cached_geom(nullptr);
}

// The base takes the faces as they come. The flag matters to derived blends whose sides differ,
// such as a chamfer with two ranges.
void ATTRIB_FFBLEND::set_support_faces(FACE* left, FACE* right, bool /*reversed*/) {
  set_left_face(left);
  set_right_face(right);
}

// Either entry can be null, as for a blend whose faces are unset and whose owner is not an edge.
std::vector<ENTITY*> ATTRIB_FFBLEND::supports() const { return {left_face(), right_face()}; }

void ATTRIB_FFBLEND::set_cached_geom(ffblend_geom* geom) { set_field(cached_geom_, geom); }

void ATTRIB_FFBLEND::set_support_stack(std::unique_ptr<support_entity_stack> node) {
  backup();
  // The new node has to take over the rest of the stack before it becomes the top, or the older
  // nodes would be destroyed. It must not be null.
  node->next_ = std::move(*support_stack_);
  *support_stack_ = std::move(node);
}

void ATTRIB_FFBLEND::push_supports(std::unique_ptr<support_entity> supports) {
  set_support_stack(std::make_unique<support_entity_stack>(std::move(supports)));
}

std::unique_ptr<support_entity_stack> ATTRIB_FFBLEND::pop_support_stack() {
  // An empty stack is no error, and nothing is backed up for it.
  if (!support_stack()) return nullptr;
  backup();
  // The top is taken out before its successor moves up, so the caller gets a single node that no
  // longer holds the rest.
  std::unique_ptr<support_entity_stack> top = std::move(*support_stack_);
  *support_stack_ = std::move(top->next_);
  return top;
}

void ATTRIB_FFBLEND::roll_notify(BULLETIN_TYPE change, ENTITY* other) {
  // The nodes have one owner, so the stack is moved to the other record and not shared with it. A
  // creation has no other record to receive it. The cast relies on `other` being a face-face
  // blend.
  if (change != CREATE_BULLETIN && other && other != this) {
    *static_cast<ATTRIB_FFBLEND*>(other)->support_stack_ = std::move(*support_stack_);
  }
}

void ATTRIB_FFBLEND::save_common() const {
  ATTRIB_BLEND::save_common();
  write_word_or_number(cvxty_, bl_cvxty_map);
  // Faces are written when no_out_of_body_ptrs() allows it, otherwise null. After a restore, a
  // blend on an edge can find them again from that edge.
  write_ptr(no_out_of_body_ptrs() ? left_face_ : nullptr);
  write_ptr(no_out_of_body_ptrs() ? right_face_ : nullptr);
  write_real(start_.setback);
  write_real(end_.setback);

  if (saves(version_with_setback_diffs)) {
    write_real(start_.setback_diff);
    write_real(end_.setback_diff);
    write_logical(start_.setback_diff_set, version_with_words, "free", "set");
    write_logical(end_.setback_diff_set, version_with_words, "free", "set");
  } else if (start_.setback_diff_set && end_.setback_diff_set &&
             (start_.setback_diff != 0.0 || end_.setback_diff != 0.0)) {
    // The older format has no room for the differences. The warning is kept for a real loss: both
    // are set and at least one is not zero.
    sys_warning(BL_OBLIQUECRVS_NOT_SAVED);
  }

  if (saves(version_with_stop_angles)) {
    write_real(start_.stop_angle);
    write_real(end_.stop_angle);
  } else if (start_.stop_angle != 0.0 || end_.stop_angle != 0.0) {
    // Angles of zero are dropped without a warning.
    sys_warning(BL_STOPS_NOT_SAVED);
  }

  if (saves(version_with_blend_how)) write_word_or_number(how_, bl_how_map);
  save_surface(def_plane_.get());
  // The conditions share the version test of the stop angles but come after the plane, so
  // restore_common() has to make the test twice as well.
  if (saves(version_with_stop_angles)) {
    write_int(start_.condition);
    write_int(end_.condition);
  }
}

void ATTRIB_FFBLEND::restore_common() {
  ATTRIB_BLEND::restore_common();
  cvxty_ = static_cast<bl_ed_convexity>(read_enum(bl_cvxty_map));
  left_face_ = read_ptr<FACE>();
  right_face_ = read_ptr<FACE>();
  start_.setback = read_real();
  end_.setback = read_real();
  // Fields that an older format lacks are not read at all and keep the values that they had
  // before.
  if (restores(version_with_setback_diffs)) {
    start_.setback_diff = read_real();
    end_.setback_diff = read_real();
    start_.setback_diff_set = read_logical("free", "set");
    end_.setback_diff_set = read_logical("free", "set");
  }
  if (restores(version_with_stop_angles)) {
    start_.stop_angle = read_real();
    end_.stop_angle = read_real();
  }
  if (restores(version_with_blend_how)) how_ = static_cast<blend_how>(read_enum(bl_how_map));
  def_plane_ = restore_plane();
  if (restores(version_with_stop_angles)) {
    start_.condition = static_cast<bl_end_condition>(read_enum(bl_end_condit_map));
    end_.condition = static_cast<bl_end_condition>(read_enum(bl_end_condit_map));
  }
}

void ATTRIB_FFBLEND::copy_common(ATTRIB_FFBLEND const& source, entity_map const& copies) {
  ATTRIB_BLEND::copy_common(source, copies);
  copy_request(source);
  cvxty_ = source.cvxty_;
  // A copied edge works its faces out afresh.
  if (is_FACE(source.owner()) && source.no_out_of_body_ptrs()) {
    // The map turns a pointer to an original face into one to its copy.
    left_face_ = copies(source.left_face_);
    right_face_ = copies(source.right_face_);
  }
  plane const section_plane = source.def_plane();
  // An undefined plane is kept as a null pointer, which is what trans_data() and full_size() test
  // for.
  def_plane_.reset(section_plane.undefined() ? nullptr : new plane(section_plane));
}

void ATTRIB_FFBLEND::debug_ent(FILE* file) const {
  ATTRIB_BLEND::debug_ent(file);
  // The fields are read here and not the getters, so the output shows what is stored and leaves
  // out what would be worked out from the edge.
  if (cvxty_ != bl_ed_undefined) debug_string("Convexity", bl_cvxty_map.string(cvxty_), file);
  if (left_face_) debug_old_pointer("Left face", left_face_, file);
  if (right_face_) debug_old_pointer("Right face", right_face_, file);
  if (start_.setback > 0.0) debug_real("Start setback", start_.setback, file);
  if (end_.setback > 0.0) debug_real("End setback", end_.setback, file);
  debug_setback_diff("Start sb diff", start_, file);
  debug_setback_diff("End sb diff", end_, file);
  if (start_.stop_angle != 0.0) debug_real("Start stop angle", start_.stop_angle, file);
  if (end_.stop_angle != 0.0) debug_real("End stop angle", end_.stop_angle, file);
  if (how_ != bl_how_default) debug_string("Blend_how", bl_how_map.string(how_), file);
  debug_geometry("Normal plane", def_plane_.get(), file);
  debug_end_conditions(start_.condition, end_.condition, file);
  debug_string("Cached geometry", cached_geom_ ? "present" : "absent", file);
}

void ATTRIB_FFBLEND::full_size(SizeAccumulator& total, bool count_self) const {
  ATTRIB_BLEND::full_size(total, count_self);
  // The geometry can be shared, so can_process() gets its use count and decides whether this blend
  // adds the size.
  if (cached_geom_ && total.can_process(cached_geom(), cached_geom_->use_count())) total += sizeof(ffblend_geom);
  for (segend const* section = segend_cache_->get(); section; section = section->next.get()) section->full_size(total);
  if (def_plane_) total += def_plane_->size();
  if (support_stack()) total += sizeof(support_entity_stack);
}

bool ATTRIB_FFBLEND::pattern_compatible() const {
  if (!ATTRIB_BLEND::pattern_compatible() || is_pattern_member(left_face_) || is_pattern_member(right_face_)) {
    return false;
  }
  // The narrow support, if there is one, is among these.
  support_entity const* support = support_stack() ? support_stack()->supports() : nullptr;
  while (support && !is_pattern_member(support->entity)) support = support->next();
  // The walk ends early at a support that belongs to a pattern, so reaching the end means that
  // none did.
  return !support;
}

// Its sections are told which edge and vertices they belong to.
ffsegment::ffsegment(ffsegment* previous, ATTRIB_FFBLEND* att, FACE* left, FACE* right, ffblend_geom_ptr geom,
                     std::unique_ptr<segend> start_section, std::unique_ptr<segend> end_section)
    : prev(previous),
      ffbl_attrib(att),
      left_face(left),
      right_face(right),
      ffbl_geom(std::move(geom)),
      start(std::move(start_section)),
      end(std::move(end_section)) {
  // A segment may have no attribute, or one whose owner is not an edge. Its sections are then left
  // as they came.
  EDGE* edge = att ? entity_cast<EDGE>(att->owner()) : nullptr;
  // The loop variable hides the member of the same name, so the sections are reached through
  // section().
  for (blend_end const end : {at_start, at_end}) {
    if (!edge || !section(end)) continue;
    section(end)->blend_edge = edge;
    section(end)->blend_vertex = end == at_start ? edge->start() : edge->end();
  }
}

}  // namespace qel
