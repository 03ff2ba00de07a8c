// Finding where a blend that rests on a vertex passes the coedges that leave it: `support_vertex::imprint`.
#include <cmath>
#include <numbers>

#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_imprint/change_points.hpp"
#include "blnd/blend_stage1_imprint/vertex_contact.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_stage1_support/support_vertex.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/blend_surfaces/blend_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Adds the contact where the blend passes one coedge: in before and out after when it leaves, and
// the reverse when it enters.
void mark(support_vertex& support, COEDGE* coedge, double t, bool leaves) {
  support.add_int(std::make_unique<blend_int_vertex>(&support, leaves ? bl_cont_in : bl_cont_out,
                                                     leaves ? bl_cont_out : bl_cont_in, t, coedge));
}

// Where the spine circle crosses the plane of departure.
void pass_on_ring(support_vertex& support, torus const& ring, COEDGE* coedge) {
  plane const departure = plane_of_departure(coedge, std::fabs(ring.minor_radius));
  QELunit_vector const& along = departure.normal;
  QELunit_vector const x = ring.origin_dir;
  // The ring's point at angle t is centre + major_radius * (cos t * x + sin t * y); `reverse_v`
  // turns the sense of t.
  QELvector const y = ring.reverse_v ? cross(x, ring.normal) : cross(ring.normal, x);
  double const a = dot(x, along), b = dot(y, along);
  double const reach = std::hypot(a, b);
  // The ring is parallel to the plane, so there is no separate crossing to find.
  if (reach < QELresnor) return;
  // The crossing condition a cos t + b sin t = reach * sine is the same as sin(t + atan2(a, b)) =
  // sine. With a = 0, b = 1 and sine = 0.5 the angles are pi/6 and 5 pi/6.
  double const sine = dot(departure.root_point - ring.centre, along) / ring.major_radius / reach;
  if (std::fabs(sine) > 1.0 + QELresnor) return;

  // A ring that just touches the plane may give a sine slightly beyond 1, for which asin has no
  // value.
  double const first = std::asin(std::clamp(sine, -1.0, 1.0));
  double const tol = support.point_curve->tolerance();
  for (double angle : {first, std::numbers::pi - first}) {
    // The loops below bring the angle between -pi and pi, and move one within `tol` of pi to the
    // lower end, so that the seam has one parameter: pi goes up to 3 pi and comes down to -pi.
    angle -= std::atan2(a, b);
    while (angle < std::numbers::pi + tol) angle += 2.0 * std::numbers::pi;
    while (angle > std::numbers::pi - tol) angle -= 2.0 * std::numbers::pi;
    // The vector is the direction of travel at the angle; going along the plane's normal counts as
    // leaving.
    mark(support, coedge, angle, dot(std::cos(angle) * y - std::sin(angle) * x, along) >= 0.0);
  }
  support.canonicalise_interferences();
}

void pass_on_spline(support_vertex& support, blend_spl_sur const& blend, COEDGE* coedge) {
  QELinterval const range = blend.spine_range();
  // The radius is measured at the middle section and used over the whole range.
  double const radius = distance(blend.eval_section(range.mid_pt(), 0).centre(), support.pos());
  VTX_CHANGE_POINT_FUNCTION function(blend, coedge, radius);
  for (ROOT const& root : function.find_roots(range.start_pt(), range.end_pt())) {
    // The sign before the root decides between leaving and entering, so a root without one is an
    // error. From negative to positive is leaving.
    if (root.before != root_negative && root.before != root_positive) sys_error(BL_INTERNAL_ERR);
    mark(support, coedge, root.param(), root.before == root_negative);
  }
  // There may be no roots at all, and then the list is empty.
  if (support.first_int()) support.canonicalise_interferences();
}

// Inside holds only where neither coedge says outside; a result of on cannot be combined.
bl_containment common(bl_containment a, bl_containment b) {
  if (a == bl_cont_on || b == bl_cont_on) sys_error(BL_CHG_PT_COMPLEX_VERT);
  return a == bl_cont_out || b == bl_cont_out ? bl_cont_out : bl_cont_in;
}

// Goes back to the list that the support had before, with what the present one tells.
void merge_lists(support_vertex& support, blend_int* old_list) {
  // Both lists need contacts at the same parameters before they can be combined one by one. An
  // empty new list says nothing, and the old one comes back unchanged.
  if (support.first_int()) {
    for (blend_int const* contact = old_list; contact; contact = contact->next()) support.request_int(contact->param());
  }
  std::vector<blend_int*> const fresh = support.contacts();
  support.set_first_int(old_list);
  // The missing contacts are all put in before the next loop alters any, so none is inserted
  // beside values already combined.
  for (blend_int const* contact : fresh) support.request_int(contact->param());
  for (blend_int* contact : fresh) {
    blend_int_vertex* const kept = as_vertex_contact(support.request_int(contact->param()));
    blend_int_vertex const* told = as_vertex_contact(contact);
    kept->just_before = common(kept->just_before, told->just_before);
    kept->just_after = common(kept->just_after, told->just_after);
    // A contact has room for one `met`, so two at the same place are refused.
    if (kept->met && told->met) sys_error(BL_CHG_PT_COMPLEX_VERT);
    if (told->met) kept->met = told->met;
  }
}

}  // namespace

void support_vertex::imprint() {
  QELinterval const range = point_curve->param_range();
  // The end contacts come first, so even a blend that passes no coedge has a list.
  request_int(range.start_pt());
  request_int(range.end_pt());
  auto const* att = entity_cast<ATT_BL_ENT>(blend);
  if (!att || !att->geometry()) return;
  surface const& shape = att->geometry()->sf();
  auto const* swept = spl_sur_of<blend_spl_sur>(shape);
  for (COEDGE* coedge : fan_round(vertex()->edge(), vertex()).coedges) {
    blend_int* const old_list = first_int();
    // Each coedge is worked out on an empty list of its own and then merged. A surface that is
    // neither a `blend_spl_sur` nor a torus adds nothing.
    set_first_int(nullptr);
    if (swept) {
      pass_on_spline(*this, *swept, coedge);
    } else if (is_torus(&shape)) {
      pass_on_ring(*this, as<torus>(shape), coedge);
    }
    merge_lists(*this, old_list);
  }
}

}  // namespace qel
