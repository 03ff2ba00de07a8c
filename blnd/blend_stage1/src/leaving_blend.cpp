/*
 * Looks at the blend of an edge from one coedge that leaves a vertex, so that callers need not
 * know whether it is a face-face or a concurrent one, nor which way the edge runs. The constructor
 * finds the blend and settles which of its ends lies where the coedge starts. The methods pass
 * that end on to the attribute, and queries such as size and is_zero answer a neutral value where
 * there is no blend. The same end decides whether the coedge's own face or the one across the edge
 * counts as left in a section. What make_section builds lacks its spine data until place_on_spine
 * fills that in.
 */
#include "blnd/blend_stage1/leaving_blend.hpp"

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_stage1/open_ends.hpp"
#include "blnd/blend_stage1_geom/geometry_requests.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Where both supports are faces, the coedge is on the left if it lies in the left one. A single
// support stands for both sides. Where either is no face there is nothing to compare with, and the
// answer is left.
bool is_left_of(ATTRIB_CONC_BLEND const& blend, COEDGE const* coedge) {
  if (blend.n_supports() == 0) return coedge->sense() == FORWARD;  // It has not been marched.
  ENTITY const* const left = blend.support(left_support_index)->entity;
  ENTITY const* const right = blend.n_supports() > 1 ? blend.support(right_support_index)->entity : left;
  return !is_FACE(left) || !is_FACE(right) || left == coedge->face();
}

}  // namespace

// The coedge before this one ends where this one starts, so its partner starts there too. Null
// where that edge has no partner.
COEDGE* anticlockwise_neighbour(COEDGE const* coedge) { return coedge->previous()->partner(); }

// The partner ends where this coedge starts, and the one after it starts there. This undoes a step
// of anticlockwise_neighbour.
COEDGE* clockwise_neighbour(COEDGE const* coedge) { return coedge->partner() ? coedge->partner()->next() : nullptr; }

// A concurrent blend is looked for only when there is no face-face one. So at most one of the two
// pointers is set, and the methods may test them in either order.
leaving_blend::leaving_blend(COEDGE* coedge) : coedge_(coedge) {
  if (!coedge) sys_error(BL_ON_SH_BNDRY);
  face_face_ = find<ATTRIB_FFBLEND>(coedge->edge());
  concurrent_ = face_face_ ? nullptr : find<ATTRIB_CONC_BLEND>(coedge->edge());
  end_ = concurrent_                  ? is_left_of(*concurrent_, coedge) ? at_start : at_end
         : coedge->sense() == FORWARD ? at_start
                                      : at_end;
}

// Each step crosses to the coedge that leaves the far end of the piece before, as long as the rest
// of the divided edge carries a blend. The limit ends the walk after 999 steps, even if the pieces
// lead round in a ring.
COEDGE* leaving_blend::last_coedge() const {
  constexpr int most_parts = 1000;
  COEDGE* last = coedge_;
  for (int part = 1; part < most_parts; ++part) {
    EDGE const* const rest = rest_of_divided_edge(last->edge(), last->end());
    if (!rest || !find<ATTRIB_BLEND>(rest)) break;
    last = coedge_leaving(rest, last->end());
  }
  return last;
}

ATTRIB_BLEND* leaving_blend::attribute() const {
  if (concurrent_) return concurrent_;
  return face_face_;
}

bool leaving_blend::variable() const { return is_ATTRIB_VAR_BLEND(face_face_); }

// A blend that is not variable itself still counts where its geometry has a variable blend
// surface.
bool leaving_blend::goes_by_parameter(ffblend_geom const& geom) const {
  return variable() || (geom.blend_surf && SUR_is_var_blend(*geom.blend_surf));
}

bool leaving_blend::is_zero() const {
  return concurrent_ ? concurrent_->is_zero() : face_face_ && face_face_->is_zero();
}

double leaving_blend::size() const {
  if (concurrent_) return concurrent_->blend_size(end_ == at_start);
  return face_face_ ? face_face_->blend_size(end_ == at_start) : 0.0;
}

ffblend_end leaving_blend::end_data() const {
  if (concurrent_) return concurrent_->end_data(end_);
  return face_face_ ? face_face_->end_data(end_) : ffblend_end();
}

void leaving_blend::set_setback(double setback) const {
  if (concurrent_) concurrent_->set_setback_at(end_, setback);
  if (face_face_) face_face_->set_setback_at(end_, setback);
}

// Only a face-face blend is made anew here, with regard to which of its ends are open. For the
// others the list makes no difference.
ffblend_geom_ptr leaving_blend::geometry(ENTITY_LIST const& atts) const {
  if (!face_face_) return geometry();
  EDGE* const edge = coedge_->edge();
  bool const open_at_start = open_extrem(edge, at_start, atts);
  bool const open_at_end = open_extrem(edge, at_end, atts);
  return make_ffblend_geometry(face_face_, open_at_start, open_at_end, nullptr, nullptr);
}

ffblend_geom_ptr leaving_blend::geometry() const {
  if (concurrent_) return concurrent_->cached_geom();
  if (!face_face_) return nullptr;
  return face_face_->find_whole_geometry();
}

// The answer points into the geometry, so it must not outlive that.
cc_x_info const* leaving_blend::crossing(ffblend_geom const* geom) const {
  if (!geom) return nullptr;
  cc_x_info const& record = end_ == at_start ? geom->start_cc_x : geom->end_cc_x;
  return record.cc_x_state == cc_x_set ? &record : nullptr;
}

// Needs a blend on the edge and a spine curve in the geometry.
std::unique_ptr<curve> leaving_blend::plane_cross_curve(ffblend_geom* geom, QELposition const& centre,
                                                        QELunit_vector const& normal, QELposition const& own,
                                                        QELposition const& far) const {
  std::unique_ptr<curve> result;
  bool const goes_by_angle = sections_on_arcs_go_by_place() && CUR_is_ellipse(*geom->spine.cur());
  if (variable() && !goes_by_angle) {
    // Its sections go by the spine's parameter, and need not be square to the spine.
    result = static_cast<ATTRIB_VAR_BLEND*>(face_face_)->find_ffblend_cross_curve(geom->spine.cur()->param(centre));
  } else {
    plane const across(centre, normal);
    QELbox const box = QELbox(own, centre) | QELbox(far, centre);
    QELposition const& left = end_ == at_start ? own : far;
    QELposition const& right = end_ == at_start ? far : own;
    result = concurrent_ ? concurrent_->find_ffblend_cross_curve(geom, across, box, left, right, centre)
                         : face_face_->find_ffblend_cross_curve(geom, across, box, left, right, centre);
  }
  // At the blend's end, left and right were exchanged above. Negating the curve makes its
  // direction fit the coedge again, from its own side to the far one.
  if (result && end_ == at_end) result->negate();
  return result;
}

// Needs a partner, since the far contact lies on the face across the edge.
std::unique_ptr<segend> leaving_blend::make_section(QELposition const& own, QELposition const& far, curve const* cross,
                                                    opt_ref<QELpar_pos const> own_uv,
                                                    opt_ref<QELpar_pos const> far_uv) const {
  intercept const on_own(own, coedge_->face(), null_unitvec, own_uv, true);
  intercept const on_far(far, coedge_->partner()->face(), null_unitvec, far_uv, true);
  auto section =
      std::make_unique<segend>(0.0, QELposition(), QELposition(), null_unitvec, end_ == at_start ? on_own : on_far,
                               end_ == at_start ? on_far : on_own, cross, coedge_->edge(), coedge_->start());
  section->spine_set = false;  // Until it is placed there.
  return section;
}

// Both contacts are the same point on the edge, so there is no cross curve, and left and right
// need not be told apart.
std::unique_ptr<segend> leaving_blend::make_point_section(ffblend_geom const& geom) const {
  point_cur const& point = spring(geom, true);
  intercept on_edge;
  on_edge.si_rel = si_on_edge;
  on_edge.si_ent = coedge_;
  on_edge.edge_par = point.range().mid_pt();
  on_edge.pos = point.pos();
  EDGE* const edge = coedge_->edge();
  return std::make_unique<segend>(on_edge.edge_par, on_edge.pos, on_edge.pos, edge_param_dir(edge, on_edge.edge_par),
                                  on_edge, on_edge, nullptr, edge, coedge_->start());
}

void place_on_spine(segend& section, double t, QELposition const& point, QELunit_vector const& direction) {
  section.spine_par = t;
  section.spine_pos = section.ref_pos = point;
  section.spine_dir = direction;
  section.spine_set = true;
}

}  // namespace qel
