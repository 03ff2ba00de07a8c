/*
 * Holds a blend request described by a single support face, the side it lies on, a convexity, a
 * normal plane and end conditions, with cached geometry beside them. A change of support or a
 * transform drops that cache. When the owner is split, merged or copied, the request follows it,
 * and for face owners the support chains are copied or merged as well. The geometry finders return
 * null here, and only the region is really computed.
 */
#include "blnd/blend_attrib/blend_on_face.hpp"

#include <algorithm>

#include "blnd/blend_attrib/attribute_debug.hpp"
#include "blnd/blend_attrib/support_chain.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_FBLEND);

ATTRIB_FBLEND::ATTRIB_FBLEND(ENTITY* owner, FACE* support_face, bool support_on_left, bl_ed_convexity convexity,
                             opt_ref<plane const> def_plane, blend_status status, bl_end_condition start_condition,
                             bl_end_condition end_condition)
    : ATTRIB_BLEND(owner, status),
      cvxty_(convexity),
      support_face_(support_face),
      support_on_left_(support_on_left),
      def_plane_(def_plane ? new plane(*def_plane) : nullptr),
      start_condition_(start_condition),
      end_condition_(end_condition) {}

ATTRIB_FBLEND::ATTRIB_FBLEND(ATTRIB_FBLEND const& source) = default;
ATTRIB_FBLEND::ATTRIB_FBLEND(ATTRIB_FBLEND&& source) = default;
ATTRIB_FBLEND::~ATTRIB_FBLEND() = default;

ATTRIB_FBLEND* ATTRIB_FBLEND::copy() const { return new ATTRIB_FBLEND(); }

// Compares the convexity alone. The cast is unchecked, so the caller must pass an ATTRIB_FBLEND.
bool ATTRIB_FBLEND::same_request(ATTRIB_BLEND const& other) const {
  return cvxty_ == static_cast<ATTRIB_FBLEND const&>(other).cvxty_;
}

bool ATTRIB_FBLEND::convex() const {
  // A convexity of neither kind is reported as an error, because the return below would otherwise
  // pass it off as concave.
  if (!is_convex_kind(cvxty_) && !is_concave_kind(cvxty_)) bl_sys_error(BL_UNKNOWN_CVXTY, owner());
  return is_convex_kind(cvxty_);
}

void ATTRIB_FBLEND::set_support_face(FACE* face, bool on_left) {
  backup();
  support_face_ = face;
  support_on_left_ = on_left;
  cached_geom_.reset();
}

// Returns a copy, and a default plane when none is stored, so the result alone does not tell
// whether there is one.
plane ATTRIB_FBLEND::def_plane() const { return def_plane_ ? *def_plane_ : plane(); }

void ATTRIB_FBLEND::set_def_plane(opt_ref<plane const> def_plane) {
  backup();
  def_plane_.reset(def_plane ? new plane(*def_plane) : nullptr);
}

void ATTRIB_FBLEND::set_cached_geom(ffblend_geom* geom) { set_field(cached_geom_, geom); }

ffblend_geom_ptr ATTRIB_FBLEND::find_ffblend_geometry(bool, bool, segend*, segend*, opt_ref<QELbox const>) {
  return nullptr;
}

ffblend_geom_ptr ATTRIB_FBLEND::find_ffblend_spine(bool, bool, segend*, segend*, opt_ref<QELbox const>) {
  return nullptr;
}

ffblend_geom_ptr ATTRIB_FBLEND::find_ffblend_surface(ffblend_geom*) { return nullptr; }

QELbox ATTRIB_FBLEND::find_ffblend_region(bool /*open_at_start*/, bool /*open_at_end*/, segend* start, segend* end) {
  FACE const* const face = entity_cast<FACE>(owner());
  // The larger of the two sizes sets the margin for the whole box: sizes 2 and 3 grow it by 3 *
  // region_margin. An owner that is not a face contributes no box of its own.
  double const size = std::max(blend_size(true), blend_size(false));
  QELbox region = face ? enlarge_box(get_face_box(face), region_margin * size) : QELbox();
  TRACE_STEP("\nfind_ffblend_region:\n\tint_box\n\t", region);
  // Either end section may be null; those given widen the region by their own boxes.
  for (segend const* section : {start, end}) {
    if (section) region |= box_from_segend(section);
  }
  TRACE_STEP("\nfind_ffblend_region: result\n\tint_box\n\t", region);
  return region;
}

std::vector<ENTITY*> ATTRIB_FBLEND::supports() const { return {support_face_}; }

void ATTRIB_FBLEND::set_support(int index, ENTITY* support) {
  // Null passes and clears the support, while an entity that is not a face is ignored. The cast
  // below relies on this test. An index other than the left or right one changes nothing.
  if (support && !is_FACE(support)) return;
  TRACE_STEP("\n\tsetting support ", index, " to ", support);
  if (index == left_support_index || index == right_support_index) {
    set_support_face(static_cast<FACE*>(support), index == left_support_index);
  }
}

void ATTRIB_FBLEND::replace_support(int /*index*/, ENTITY* support) {
  // There is one support, so the index given does not matter. Passing the index of the present
  // side keeps support_on_left_ as it was.
  set_support(support_on_left_ ? left_support_index : right_support_index, support);
}

void ATTRIB_FBLEND::normalise_supports() { normalise_support_chains(this); }

// Leaves out the support face: split_owner goes on to copy the support chains, and copy_common
// maps the face itself. It calls no backup.
void ATTRIB_FBLEND::copy_description(ATTRIB_FBLEND const& source) {
  cvxty_ = source.cvxty_;
  support_on_left_ = source.support_on_left_;
  def_plane_ = source.def_plane_;
  start_condition_ = source.start_condition_;
  end_condition_ = source.end_condition_;
}

void ATTRIB_FBLEND::split_owner(ENTITY* piece) {
  TRACE_STEP("\n\nsplit_owner (attrib_fblend): this ", this, " on ", owner(), " new_ent ", piece);
  if (!is_FACE(piece)) return;
  // copy gives a blank attribute, so the description has to be filled in separately. The twin is
  // moved onto the piece before the chains are copied to it.
  ATTRIB_FBLEND* const twin = copy();
  twin->copy_description(*this);
  twin->move(piece);
  TRACE_STEP("\n\tCOPY attrib fblend obtaining ", twin);
  copy_support_chains(this, twin);
}

void ATTRIB_FBLEND::merge_owner(ENTITY* other, bool delete_owner) {
  TRACE_STEP("\nmerge_owner: (delete_owner ", delete_owner, ") this ", this, " other_ent ", other);
  auto* const other_blend = find<ATTRIB_FBLEND>(other);
  TRACE_STEP("\n\tother_att ", other_blend);
  // An owner that stays keeps its request unchanged.
  if (!delete_owner) return;
  if (!other_blend) {
    // The request passes to the surviving entity without its normal plane, which def_plane then
    // reports as a default one.
    set_def_plane(NULL_REF);
    move(other);
  } else if (is_FACE(other)) {
    merge_support_chains(this, other_blend, "this_sup_coedge", "other_sup_coedgee");
  }
}

void ATTRIB_FBLEND::trans_owner(QELtransf const& transform) {
  backup();
  if (def_plane_) *def_plane_ *= transform;
  // A mirror image swaps left and right, so a support on the left is on the right afterwards.
  if (transform.reflect()) support_on_left_ = !support_on_left_;
  cached_geom_.reset();
}

void ATTRIB_FBLEND::copy_common(ATTRIB_FBLEND const& source, entity_map const& copies) {
  ATTRIB_BLEND::copy_common(source, copies);
  copy_description(source);
  // The map is asked only when the request sits on a face and points at nothing outside the body,
  // since an outside face need not have a counterpart among the copies.
  if (is_FACE(source.owner()) && source.no_out_of_body_ptrs()) support_face_ = copies(source.support_face_);
}

void ATTRIB_FBLEND::debug_ent(FILE* file) const {
  ATTRIB_BLEND::debug_ent(file);
  if (cvxty_ != bl_ed_undefined) debug_string("Convexity", bl_cvxty_map.string(cvxty_), file);
  if (support_face_) debug_old_pointer("Support face", support_face_, file);
  debug_string("Support side", support_on_left_ ? "left" : "right", file);
  debug_geometry("Normal plane", def_plane_.get(), file);
  debug_end_conditions(start_condition_, end_condition_, file);
  debug_string("Cached geometry", cached_geom_ ? "present" : "absent", file);
}

void ATTRIB_FBLEND::full_size(SizeAccumulator& total, bool count_self) const {
  ATTRIB_BLEND::full_size(total, count_self);
  if (def_plane_) total += def_plane_->size();
}

bool ATTRIB_FBLEND::pattern_compatible() const {
  // The support face counts as well as the sheet faces: one pattern member among them is enough to
  // refuse.
  return ATTRIB_BLEND::pattern_compatible() && !is_pattern_member(support_face_);
}

}  // namespace qel
