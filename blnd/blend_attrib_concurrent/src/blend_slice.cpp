/*
 * Holds one section of a blend: the centre, a contact on each side and their derivatives, as a
 * link in a chain. A contact is read from a surface evaluator on a face support and from a curve
 * evaluator on an edge support, and asking for the wrong one raises BL_INTERNAL_ERR. Derivatives
 * are kept twice, for below and above a discontinuity, and nderivs tells how many orders may be
 * read. The centre has to be in place before the section's normal is worked out.
 */
#include "blnd/blend_attrib_concurrent/blend_slice.hpp"

#include <numbers>
#include <utility>

#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

blend_slice::blend_slice(concurrent_march* march, double param) : attrib(march), v(param) {}

// The links of the chain are not taken over, so a copy has to be linked in by whoever asked for
// it.
blend_slice::blend_slice(blend_slice const& source)
    : attrib(source.attrib),
      v(source.v),
      spine_pos(source.spine_pos),
      support_type{source.support_type[0], source.support_type[1]},
      svec{source.svec[0], source.svec[1]},
      cvec{source.cvec[0], source.cvec[1]},
      derivs{source.derivs[0], source.derivs[1]},
      nderivs(source.nderivs),
      data_set(source.data_set),
      off_face{source.off_face[0], source.off_face[1]},
      rev_offset{source.rev_offset[0], source.rev_offset[1]},
      support_change{source.support_change[0], source.support_change[1]},
      discontinuity(source.discontinuity),
      pointy_end(source.pointy_end),
      face_slice(source.face_slice) {}

blend_slice::~blend_slice() = default;

std::unique_ptr<blend_slice> blend_slice::copy() const { return std::unique_ptr<blend_slice>(new blend_slice(*this)); }

// Raises BL_INTERNAL_ERR unless second derivatives have been evaluated, instead of handing out
// stale ones.
QELvector const& blend_slice::get_spine_Pvv(cb_side from) const {
  if (nderivs < 2) sys_error(BL_INTERNAL_ERR);
  return derivs[from].spine_Pvv;
}

QELvector const& blend_slice::get_spring_dir(int side, cb_side from) const {
  if (nderivs < 1) sys_error(BL_INTERNAL_ERR);
  return derivs[from].spring_dir[side];
}

QELvector const& blend_slice::get_spring_Pvv(int side, cb_side from) const {
  if (nderivs < 2) sys_error(BL_INTERNAL_ERR);
  return derivs[from].spring_Pvv[side];
}

// A curve evaluator has precedence. Without one the side must rest on a face, or face_evaluator
// raises the error.
QELposition const& blend_slice::get_spring_pos(int side) const {
  return cvec[side] ? cvec[side]->P() : face_evaluator(side).P();
}

double blend_slice::get_esupp_t(int side) const { return edge_evaluator(side).t(); }

QELpar_pos blend_slice::get_fsupp_uv(int side) const { return face_evaluator(side).uv(); }

// Taken along the spring, so first derivatives are needed as well as a face support.
double blend_slice::get_supp_kn(int side, cb_side from) const {
  return face_evaluator(side).kn(get_spring_dir(side, from));
}

SVEC const& blend_slice::face_evaluator(int side) const {
  if (support_type[side] != support_is_face || !svec[side]) sys_error(BL_INTERNAL_ERR);
  return *svec[side];
}

CVEC const& blend_slice::edge_evaluator(int side) const {
  if (support_type[side] != support_is_edge || !cvec[side]) sys_error(BL_INTERNAL_ERR);
  return *cvec[side];
}

// A face support has its parameters at hand. On an edge, the edge's parameter gives one of them,
// and the other comes from the angle round the edge to the centre, measured from a known point of
// the guide.
QELpar_pos blend_slice::collect_params(int side, surface const& guide, off_cur_spine_param along) const {
  if (support_type[side] == support_is_face) return get_fsupp_uv(side);
  if (along == off_cur_spine_none) sys_error(BL_INTERNAL_ERR);
  // From where the tube's angle is known, round to the centre.
  bool const along_u = along == off_cur_spine_u;
  double const base = is_spline(&guide) ? 0.5 : 0.0;
  double const t = get_esupp_t(side);
  QELpar_pos const known(along_u ? t : base, along_u ? base : t);
  QELposition const& on_edge = get_spring_pos(side);
  bool const against = supporting_edge(side)->direction == edge_runs_against;
  // The angle is measured about the edge's own direction, so the spring's is reversed where the
  // edge runs against the blend.
  QELunit_vector const axis = normalise(against ? -get_spring_dir(side) : get_spring_dir(side));
  double const angle = find_blend_angle(axis, spine_pos - on_edge, guide.eval_position(known) - on_edge);
  // Which way the angle counts depends on the handedness of the guide and on which parameter runs
  // along the edge; swapping the two parameters turns the sense round.
  bool const anticlockwise = guide.left_handed_uv() == along_u;
  // As a share of a full turn. A quarter turn on a spline whose period is 1 gives 0.5 + 0.25 =
  // 0.75, or 0.25 the other way round.
  double const turns = (anticlockwise ? angle : -angle) / (2.0 * std::numbers::pi);
  return along_u ? QELpar_pos(t, base + turns * guide.natural_period(v_direction))
                 : QELpar_pos(base + turns * guide.natural_period(u_direction), t);
}

double blend_slice::signed_radius(int side) const { return (rev_offset[side] ? -1.0 : 1.0) * attrib->radius(v, side); }

support_edge const* blend_slice::supporting_edge(int side) const {
  auto const* const edge = attrib ? dynamic_cast<support_edge const*>(attrib->support(side)) : nullptr;
  if (!edge) sys_error(BL_INTERNAL_ERR);
  return edge;
}

// From the contact to the centre. On a face it follows from the normal and the radius, but on an
// edge it is read from spine_pos, which must be set by then.
QELvector blend_slice::centre_offset(int side) const {
  if (support_type[side] == support_is_face) return signed_radius(side) * face_evaluator(side).N();
  return spine_pos - edge_evaluator(side).P();
}

// The order of the product and the sign for a convex blend together make the normal run the same
// way for both convexities.
QELvector blend_slice::section_normal() const {
  QELvector const normal = centre_offset(1) * centre_offset(0);
  return attrib->convexity == blend_is_convex ? -normal : normal;
}

// The centre comes first, since section_normal reads it for an edge support. Both sides of a
// discontinuity get the same direction.
void blend_slice::place_spine(QELposition const& centre) {
  spine_pos = centre;
  derivs[cb_below].spine_dir = derivs[cb_above].spine_dir = normalise(section_normal());
}

// Without a start, deletes what follows this slice; with one, deletes from there up to this slice,
// which stays. In a chain A, B, C, D, calling it on C with A removes A and B, and on B with null
// removes C and D. The link is moved on before each deletion, so no deleted slice is read.
void blend_slice::trunc_slice_list(blend_slice* start) {
  if (!start) {
    while (next) delete std::exchange(next, next->next);
    return;
  }
  while (start && start != this) delete std::exchange(start, start->next);
}

}  // namespace qel
