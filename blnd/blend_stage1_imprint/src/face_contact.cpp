/*
 * Decides what a blend does where its spring curve meets the boundary of its support face. One
 * face_face_int record supplies the coedges, parameters and containments; at_vertex and is_dummy
 * sort the record into cases first. capping_coed picks the coedge the blend stops on, and
 * make_intercept turns that into an end. intercepted chooses between rolling on and stopping, and
 * reads continuation_, which smooth has to fill beforehand. blend_int_thru_f uses the same record
 * but makes its choice without a smoothness test.
 */
#include "blnd/blend_stage1_imprint/face_contact.hpp"

#include <cmath>

#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"
#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// The kernel's value is the index into the array, so the entries must stay in the order in which
// the kernel numbers its containments, from zero.
bl_containment from_kernel(containment value) {
  constexpr bl_containment same[] = {bl_cont_in, bl_cont_on, bl_cont_out, bl_cont_unknown};
  return same[value];
}

// How the boundary of the blend face, which passes the left spring backwards, runs against that of the support.
tangency tangency_of_sheet(blend_int_face const& contact) {
  // A reversed support exchanges with and against: tang_with on such a support comes out as
  // tang_against. A plain crossing has no direction to exchange and is handed back as it is.
  tangency const own = contact.ffi().tang;
  if (own == tang_cross || !contact.support()->reversed) return own;
  return own == tang_with ? tang_against : tang_with;
}

// A spring along the boundary has the face on the side away from the blend, or on the blend's side.
bl_containment interior(blend_int_face const& contact, bl_containment plain) {
  // Only "on" needs resolving. An "on" with a crossing tangency gives no hint of the side and
  // stays "on", so callers still have to allow for it.
  if (plain != bl_cont_on || contact.ffi().tang == tang_cross) return plain;
  return tangency_of_sheet(contact) == tang_with ? bl_cont_in : bl_cont_out;
}

// What the entity's instruction asks for at the point; a cap when it has none.
blend_transition instructed(ENTITY const* entity, QELposition const& point) {
  ATT_BL_INST const* instruction = find_inst_attrib(entity, point);
  return instruction ? instruction->transition() : blend_cap;
}

// Steps over to the partner of the entering coedge, so the caller must know that there is one;
// blend_int_thru_f::intercepted tests for it first.
bl_par_info across_boundary(face_face_int const& record) {
  return bl_par_info::on_face(bl_get_face_pars(record.entering->partner(), record.entering_param, record.int_point));
}

}  // namespace

blend_int_face::blend_int_face(support_entity* support, face_face_int const& crossing, COEDGE* coedge)
    : blend_int(support), ffi_(crossing), coedge_(coedge) {}

std::unique_ptr<blend_int> blend_int_face::copy() const { return std::make_unique<blend_int_face>(*this); }

double blend_int_face::param() const { return ffi_.param; }

void blend_int_face::set_param(double t) { ffi_.param = t; }

QELposition const& blend_int_face::point() const { return ffi_.int_point; }

bl_containment blend_int_face::before() const { return from_kernel(ffi_.before); }

bl_containment blend_int_face::after() const { return from_kernel(ffi_.after); }

bl_containment blend_int_face::interior_before() const { return interior(*this, before()); }

bl_containment blend_int_face::interior_after() const { return interior(*this, after()); }

bool blend_int_face::boundary() const { return ffi_.entering != nullptr; }

bool blend_int_face::interior_boundary() const { return at_vertex(this); }

bool blend_int_face::at_seam() const {
  if (change() || !boundary() || before() == bl_cont_on) return false;
  surface const& sf = support()->lateral_face()->geometry()->equation();
  if (!sf.periodic_u() && !sf.periodic_v()) return false;
  QELpar_pos const uv = support()->param(point(), param()).uv;
  // Both ends of a periodic range are the same line on the surface. With a range from 0 to 6.28,
  // parameters 0 and 6.28 both count as on the seam, whichever one the support returns.
  auto const on_seam = [&](int direction) {
    QELinterval const range = sf.range(direction);
    return sf.periodic(direction) && (std::fabs(uv[direction] - range.start_pt()) < QELresnor ||
                                      std::fabs(uv[direction] - range.end_pt()) < QELresnor);
  };
  return on_seam(u_direction) || on_seam(v_direction);
}

bool blend_int_face::at_scar() const {
  // True where the two sides cap on the two coedges of one edge. The partner is tested for null
  // before the comparison, or a lone leaving coedge would match an entering side that has no
  // coedge.
  COEDGE const* leaving = capping_coed(leaving_side);
  return leaving && leaving->partner() && leaving->partner() == capping_coed(entering_side);
}

ENTITY* blend_int_face::tolerant() const {
  if (ENTITY* found = blend_int::tolerant()) return found;
  return contacts_on_tolerant_coedges_are_tolerant() && is_TCOEDGE(coedge_) ? coedge_->edge() : nullptr;
}

COEDGE* blend_int_face::capping_coed(contact_side side, opt_ref<double> t) const {
  // Away from a vertex both sides share one parameter. The leaving coedge is returned only when it
  // is the partner of the entering one, that is, when one edge is used from both sides; otherwise
  // it is the entering coedge, which is null if no boundary was met.
  if (!at_vertex(this)) {
    t.set(ffi_.entering_param);
    return side == leaving_side && ffi_.leaving && ffi_.entering == ffi_.leaving->partner() ? ffi_.leaving
                                                                                            : ffi_.entering;
  }

  auto const [own, own_param] = beside(side);
  bool const leaving = side == leaving_side;
  // On a reversed support the leaving side looks at the containment after the contact instead of
  // before it, and the entering side the other way round.
  bool const along_boundary = (leaving != support()->reversed ? ffi_.before : ffi_.after) == cont_on;
  if (!springs_against_the_boundary_end_on_it() && along_boundary && tangency_of_sheet(*this) == tang_against &&
      own->partner()) {
    // The spring runs along its own edge here, so the cap moves to the next edge round the same
    // vertex. A leaving coedge starts at the vertex, its partner ends there, and the partner's
    // next starts there again; on the entering side the walk is mirrored with previous and the end
    // parameter.
    COEDGE* beyond = leaving ? own->partner()->next() : own->partner()->previous();
    t.set(leaving ? edge_param_at_start(beyond) : edge_param_at_end(beyond));
    return beyond;
  }
  t.set(own_param);
  return own;
}

COEDGE* blend_int_face::sequence_coed(contact_side side, opt_ref<double> t) const {
  double edge_param = 0.0;
  COEDGE* coedge = capping_coed(side, edge_param);
  // With no coedge the caller's parameter is left as it was.
  if (coedge) t.set(by_sense_of(coedge, edge_param));
  return coedge;
}

void blend_int_face::make_intercept(intercept& result, blend_end end, intercept_choice choice) {
  double t = 0.0;
  // The ends are tried in order: a shadow coedge if the choice allows one, then the capping
  // coedge, and last a bare point on the support's surface.
  if (COEDGE* shadow = choice.capping && choice.use_shadow ? shadow_capping_coed(NULL_REF, t) : nullptr) {
    result = intercept(shadow, point(), by_sense_of(shadow, t), null_unitvec, false);
  } else if (COEDGE* coedge = capping_coed(edge_side_of_cross(end), t)) {
    result = intercept(coedge, point(), t, null_unitvec, choice.use_partner);
    // If the spring is inside the face on both sides, the end does not leave the face, and the
    // entity recorded is then the partner of the intercept's coedge.
    result.stays_in_face = in_or_on(interior_before()) && in_or_on(interior_after());
    if (result.stays_in_face && choice.use_partner && result.coedge()) result.si_ent = result.coedge()->partner();
  } else {
    // A contact with the spring outside on both sides is told to the intercept through its last
    // argument. The parameters go along only when the support gave a face's uv.
    bool const outside = contacts_may_lie_outside_their_face() && ffi_.before == cont_out && ffi_.after == cont_out;
    bl_par_info const where = support()->param(point(), param());
    result =
        intercept(point(), support()->lateral_face(), null_unitvec,
                  opt_ref<QELpar_pos const>::from_pointer(where.kind == bl_par_face ? &where.uv : nullptr), !outside);
  }
}

blend_transition blend_int_face::stay_on_support(blend_transition transition, opt_ref<ENTITY*> entity,
                                                 opt_ref<bl_par_info> where) {
  entity.set(support()->entity);
  if (where) *where = support()->param(point(), param());
  return transition;
}

blend_transition blend_int_face::intercepted(double size, opt_ref<ENTITY*> entity, opt_ref<bl_par_info> where) {
  if (is_dummy(this)) return stay_on_support(blend_rollon, entity, where);

  // The ball rolls on only if, with its size, it would not notice the edge. Without a size, any two faces that turn by
  // less than a right angle would pass for smooth.
  constexpr double exactly_smooth = -1.0;
  ENTITY* next_face = nullptr;
  if (smooth(leaving_side, exactly_smooth, size, NULL_REF, next_face)) {
    if (!next_face) sys_error(BL_TRANS_COMPLEX_FACE);
    // A smooth neighbour is taken unless its own instruction says cap; in that case the edge or
    // vertex that was met decides below.
    ATT_BL_INST const* instruction = find_inst_attrib(next_face, point());
    if (!instruction || instruction->transition() != blend_cap) {
      entity.set(next_face);
      if (where) *where = bl_par_info::on_face(continuation_->uv);
      return instruction ? instruction->transition() : blend_rollon;
    }
  }

  ENTITY* met = ffi_.inside_edge() ? static_cast<ENTITY*>(ffi_.entering->edge()) : ffi_.entering->end();
  // An edge or vertex without an instruction yields a cap, so the blend stays on its support by
  // default. Any other answer is accepted for an edge only; at a vertex it raises an error.
  blend_transition const transition = instructed(met, point());
  if (transition == blend_cap) return stay_on_support(blend_cap, entity, where);
  if (!ffi_.inside_edge()) sys_error(BL_TRANS_COMPLEX_FACE);
  entity.set(met);
  where.set(bl_par_info::on_edge(ffi_.entering_param));
  return transition;
}

void blend_int_face::full_size(SizeAccumulator& total, bool count_self) const {
  if (count_self) total += sizeof(*this);
  // The base and the record are already inside sizeof(*this), so they are asked with false to add
  // only what they hold beyond that.
  blend_int::full_size(total, false);
  ffi_.full_size(total, false);
}

std::unique_ptr<blend_int> blend_int_thru_f::copy() const { return std::make_unique<blend_int_thru_f>(*this); }

blend_transition blend_int_thru_f::intercepted(double, opt_ref<ENTITY*> entity, opt_ref<bl_par_info> where) {
  COEDGE const* entering = ffi().entering;
  if (!entering) return stay_on_support(blend_rollon, entity, where);
  // Different entering and leaving coedges stand for a corner. Unless its vertex caps, the blend
  // rolls on with a null entity, which callers have to expect.
  if (entering != ffi().leaving) {
    if (instructed(entering->end(), point()) == blend_cap) return stay_on_support(blend_cap, entity, where);
    entity.set(nullptr);
    return blend_rollon;
  }

  blend_transition const transition = instructed(entering->edge(), point());
  if (transition == blend_cap || !entering->partner()) return stay_on_support(blend_cap, entity, where);
  entity.set(entering->partner()->face());
  if (where) *where = across_boundary(ffi());
  return transition;
}

bool at_vertex(blend_int_face const* contact) {
  face_face_int const& record = contact->ffi();
  if (!record.at_vertex()) return false;
  // A seam crossed inside its edge also has two different coedges, so there the parameter decides.
  // On a forward entering coedge from 0 to 1, a crossing at 0.4 is no vertex, while one at exactly
  // 1 is.
  bool const across_seam = record.leaving && record.entering == record.leaving->partner();
  return !across_seam || record.entering_param == edge_param_at_end(record.entering);
}

// Covers a contact without a boundary, and one where the spring touches a single coedge and lies
// on it on at least one side. smooth answers for these with the support itself.
bool is_dummy(blend_int_face const* contact) {
  face_face_int const& record = contact->ffi();
  return !record.entering ||
         (record.entering == record.leaving && (record.before == cont_on || record.after == cont_on));
}

}  // namespace qel
