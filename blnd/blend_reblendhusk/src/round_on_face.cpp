/*
 * Keeps a round of constant radius that rests on a single support face, and builds its geometry
 * from that face. The stretch where the support borders on the blend face is offset along the
 * support's normal to give the spine, and the spine is made into a tube, which is the blend
 * surface. The declaring functions check the faces they get, replace earlier declarations and
 * attach the attribute with the state of its ends. The convexity decides on which side of the
 * support the spine lies.
 */
#include "blnd/blend_reblendhusk/round_on_face.hpp"

#include <optional>

#include "blnd/blend_attrib/support_chain.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_CO_RO_FBLEND);

namespace {

// The coedges of a support that border on the blend face, as one stretch of their common curve.
struct spring_stretch {
  COEDGE const* lowest;
  COEDGE const* highest;
  QELinterval range;

  // The coedge runs with the edge or against it, and so does the edge with its curve. Two equal
  // senses cancel out, so the coedge then runs with the curve.
  bool runs_with_curve() const { return lowest->sense() == lowest->edge()->sense(); }
  COEDGE const* first() const { return runs_with_curve() ? lowest : highest; }
  COEDGE const* last() const { return runs_with_curve() ? highest : lowest; }
};

// All the bordering edges must lie on one and the same curve, or there is no single parameter
// range to offset. Edges over 0 to 1 and 1 to 3 give the range 0 to 3, with the first as lowest
// and the second as highest. Null if the faces do not meet.
std::optional<spring_stretch> find_spring(FACE const* support, ENTITY const* blend_face) {
  std::optional<spring_stretch> found;
  for (COEDGE const* coedge : coedges_of(support)) {
    if (!coedge->partner() || coedge->partner()->face() != blend_face) continue;
    EDGE const* const edge = coedge->edge();
    if (!edge->geometry() || (found && edge->geometry() != found->lowest->edge()->geometry())) return std::nullopt;
    QELinterval const range = edge->curve_range();
    if (!found) found = {coedge, coedge, range};
    if (range.start_pt() < found->range.start_pt()) found->lowest = coedge;
    if (range.end_pt() > found->range.end_pt()) found->highest = coedge;
    found->range |= range;
  }
  return found;
}

bool closes(spring_stretch const& spring, double offset) {
  QELposition const start = coedge_start_pos(spring.first());
  QELposition const end = coedge_end_pos(spring.last());
  // The offset points are compared as well. Where the support has a kink at the joint its normals
  // differ there, and the spine would stay open although the spring closes.
  return start == end &&
         start + offset * coedge_start_norm(spring.first()) == end + offset * coedge_end_norm(spring.last());
}

}  // namespace

ATTRIB_CO_RO_FBLEND::ATTRIB_CO_RO_FBLEND(ENTITY* owner, FACE* support_face, bool support_on_left,
                                         bl_ed_convexity convexity, opt_ref<plane const> def_plane, double radius,
                                         blend_status status)
    : ATTRIB_FBLEND(owner, support_face, support_on_left, convexity, def_plane, status), radius_(radius) {}

ffblend_geom_ptr ATTRIB_CO_RO_FBLEND::find_ffblend_geometry(bool open_at_start, bool open_at_end, segend* start,
                                                            segend* end, opt_ref<QELbox const> region) {
  QEL_TRACE(blending_module_header, 30, "\n\nATTRIB_CO_RO_FBLEND::find_ffblend_geometry:%s",
            cached_geom() ? "\n\treturning already-stored geometry" : "\n\trecomputing blend geometry");
  // Geometry that is already there is given back whatever the arguments are.
  if (cached_geom()) return cached_geom();
  ffblend_geom_ptr const spine = find_ffblend_spine(open_at_start, open_at_end, start, end, region);
  ffblend_geom_ptr whole = spine ? find_ffblend_surface(spine.get()) : nullptr;
  QEL_TRACE(blending_module_header, 20, "\nspring curve and surface for const round fblend: %s", whole ? "" : "none");
  if (whole && blending_module_header.at_least(20)) whole->debug(debug_file_ptr);
  return whole;
}

ffblend_geom_ptr ATTRIB_CO_RO_FBLEND::find_ffblend_spine(bool open_at_start, bool open_at_end, segend*, segend*,
                                                         opt_ref<QELbox const>) {
  FACE const* const support = support_face();
  std::optional<spring_stretch> const spring = support ? find_spring(support, owner()) : std::nullopt;
  if (!spring) return nullptr;

  // The normal points out of the material. The centre of a convex round lies inside, so a radius
  // of 2 gives an offset of -2; for a concave one it is 2.
  double const offset = convex() ? -radius_ : radius_;
  // The base is to run along the blend. The coedges of a support on the left do so, those of one
  // on the right run against it. So for a left support the curve is turned if the coedges run
  // against it, and for a right support if they run with it.
  bool const against_curve = spring->runs_with_curve() != support_on_left();
  std::unique_ptr<curve> const base = spring->lowest->edge()->geometry()->trans_curve(NULL_REF, against_curve);
  // Turning a curve negates its parameters: 1 to 3 becomes -3 to -1.
  QELinterval const range = against_curve ? -spring->range : spring->range;
  // Only a round closed at both ends on a periodic curve keeps the whole curve; any other is cut
  // down to the stretch.
  bool const closed = !open_at_start && !open_at_end && base->periodic() && closes(*spring, offset);
  if (!closed) base->limit(range);

  std::unique_ptr<surface> const outward = outward_surface(support);
  std::unique_ptr<curve> const spine = make_offset_curve(*outward, *base, offset);
  if (!spine) {
    QEL_TRACE(blending_module_header, 30, "\n\tspine not found");
    return nullptr;
  }
  if (!closed) {
    QEL_TRACE(blending_module_header, 30, "\n\n\tlimit spine to start_p=%g end_p=%g\n", range.start_pt(),
              range.end_pt());
    // The offset curve is limited by the same range as the base, so equal parameters belong
    // together on spring and spine.
    spine->limit(range);
  } else if (auto* const fitted = as<intcurve>(spine.get()); fitted && !fitted->periodic()) {
    QEL_TRACE(blending_module_header, 30, "\n\n\t set spine periodic and unsubset\n");
    // An offset that had to be fitted does not know that it closes, so it is told, and its limits
    // are then lifted.
    fitted->set_periodic();
    fitted->unlimit();
  }
  QEL_TRACE(blending_module_header, 30, "\n\tspine found is\n");
  if (blending_module_header.at_least(30)) spine->debug("\t", debug_file_ptr);

  auto geom = make_handle<ffblend_geom>();
  geom->spine = point_cur(*spine);
  if (!support_on_left()) base->negate();
  geom->spring(support_on_left() ? right_side : left_side) = point_cur(*base);
  return geom;
}

ffblend_geom_ptr ATTRIB_CO_RO_FBLEND::find_ffblend_surface(ffblend_geom* geom) {
  off_cur_spine_param along = off_cur_spine_none;
  std::unique_ptr<surface> const tube = offset_curve_into_surface(geom->spine.cur(), radius_, along);
  if (!tube) return nullptr;
  // The normal of a tube points away from its spine. That suits a convex round; on a concave one
  // the material lies on the other side.
  if (!convex()) tube->negate();
  if (auto* const cylinder = as<cone>(tube.get()); cylinder && support_on_left())
    cylinder->base.major_axis = -cylinder->base.major_axis;
  return make_handle<ffblend_geom>(geom->left_spring, geom->right_spring, geom->spine, tube.get());
}

ATTRIB_CO_RO_FBLEND* ATTRIB_CO_RO_FBLEND::copy() const {
  // The copy starts without owner, support or convexity; copy_common() has the source to take the
  // shared data from.
  return new ATTRIB_CO_RO_FBLEND(nullptr, nullptr, true, bl_ed_undefined, NULL_REF, radius_);
}

void ATTRIB_CO_RO_FBLEND::trans_owner(QELtransf const& transform) {
  backup();
  // A mirroring transform may have a negative scale, but the radius must not change its sign.
  radius_ *= std::abs(transform.scaling());
  ATTRIB_FBLEND::trans_owner(transform);
}

void ATTRIB_CO_RO_FBLEND::debug_ent(FILE* file) const {
  ATTRIB_FBLEND::debug_ent(file);
  if (radius_ != 0.0) debug_real("Radius", radius_, file);
}

bool ATTRIB_CO_RO_FBLEND::same_request(ATTRIB_BLEND const& other) const {
  return ATTRIB_FBLEND::same_request(other) &&
         std::abs(radius_ - static_cast<ATTRIB_CO_RO_FBLEND const&>(other).radius_) < QELresabs;
}

void ATTRIB_CO_RO_FBLEND::copy_common(ATTRIB_CO_RO_FBLEND const& source, entity_map const& copies) {
  ATTRIB_FBLEND::copy_common(source, copies);
  radius_ = source.radius_;
}

bool set_exp_co_ro_fbl(FACE* face, FACE* support, bool support_on_left, double radius, bool convex,
                       plane const& mid_plane, bool open_at_start, bool open_at_end) {
  // If a face is missing, or a face would rest on itself, nothing is touched and the answer is
  // false.
  bool const complete = face && support && face != support;
  if (complete) {
    // The old declarations must go before the new one is made: it is itself an ATTRIB_FBLEND and
    // could be lost along with them.
    lose_attribs<ATTRIB_FFBLEND>(face);
    lose_attribs<ATTRIB_FBLEND>(face);
    auto* const round = new ATTRIB_CO_RO_FBLEND(face, support, support_on_left, convex ? bl_ed_convex : bl_ed_concave,
                                                mid_plane, radius);
    round->set_bl_end_con_at_start(open_at_start ? bl_end_open : bl_end_closed);
    round->set_bl_end_con_at_end(open_at_end ? bl_end_open : bl_end_closed);
    new ATTRIB_BLEND_SUPPORT(support, round, 0);
  }
  QEL_TRACE(blending_module_header, 20, "\n\tset_exp_co_ro_fbl returning %s\n", complete ? "T" : "F");
  return complete;
}

bool set_exp_co_ro_fbl_att(ENTITY_LIST const& start_coeds, ENTITY_LIST const& end_coeds,
                           ENTITY_LIST const& spring_coeds, bool support_on_left, double radius, double len_tol,
                           ENTITY_LIST& faces_found) {
  QEL_TRACE(blending_module_header, 30, "\n\tset_exp_co_ro_fbl_att called\n\t\tgiven_bl_radius=%g\n\t\tlen_tol=%g",
            radius, len_tol);
  FACE* const face = get_face_from_coeds(spring_coeds);
  for (FACE const* named : {get_face_from_coeds(start_coeds), get_face_from_coeds(end_coeds)}) {
    // An empty list at an end is allowed and means that the end is open. Without a face from the
    // springs the first pass already fails, so below this loop the spring list is known to have a
    // coedge.
    if (face && (!named || named == face)) continue;
    QEL_TRACE(blending_module_header, 30, "\n\t\tno face is common to two lists");
    return false;
  }
  std::vector<COEDGE*> const springs = spring_coeds.array<COEDGE>();
  COEDGE const* const spring = support_on_left ? springs.front() : springs.back();
  if (!spring->partner()) return false;

  QELunit_vector const along = coedge_mid_dir(spring);
  // The normal is to run along the blend, and a left spring runs against it, so its direction is
  // turned.
  plane const middle(coedge_mid_pos(spring), support_on_left ? -along : along);
  if (!set_exp_co_ro_fbl(face, spring->partner()->face(), support_on_left, radius, coedge_mid_cross(spring) > 0.0,
                         middle, !start_coeds.first(), !end_coeds.first()))
    return false;
  faces_found.add(face);
  return true;
}

FACE* get_face_from_coeds(ENTITY_LIST const& coedges) {
  COEDGE const* const coedge = entity_cast<COEDGE>(coedges.first());
  // Null for an empty list, which the caller above takes as an open end.
  return coedge ? coedge->face() : nullptr;
}

}  // namespace qel
