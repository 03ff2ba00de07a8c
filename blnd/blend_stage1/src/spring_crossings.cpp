/*
 * Finds where the spring of a blend leaving a vertex crosses the spring of the edge before it in
 * the loop, and keeps the answer in the blend geometry's cc_x record for that end.
 * find_end_crossings runs the search for a coedge and for its clockwise neighbour, then reads both
 * records back. The search describes the neighbour as a winged_blend, raises a wall along its
 * spring and intersects the blend's own spring with that wall. The state in the record is shared
 * between calls: once it differs from cc_x_not_set, a later call returns without searching again.
 */
#include "blnd/blend_stage1/spring_crossings.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1/leaving_blend.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_stage1_protoend_mitring/loop_intersection_curves.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/geometry/cross_surface.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// An edge that fails this test is treated as sharp, and its own curve then serves as both spine
// and spring.
bool has_width(leaving_blend const& blend, ENTITY_LIST const& atts) {
  return blended_in_list(blend.coedge()->edge(), atts) && blend.attribute() && !blend.is_zero();
}

// The neighbour before the coedge in its loop. Its spring runs with the loop.
struct winged_blend {
  ffblend_geom_ptr geom;
  std::unique_ptr<curve> spring{};
  std::unique_ptr<pcurve> on_face{};
  // Parameter of the neighbour's edge at the shared vertex, from which spine_param may start its
  // search.
  double spine_guess = 0.0;
  QELbox search_box{};  // Empty for the default one.
};

winged_blend sharp_wing(COEDGE const* winged) {
  EDGE const* const edge = winged->edge();
  winged_blend wing{make_no_ffblend_geometry(edge)};
  wing.spring = wing.geom->spine.cur()->make_copy();
  // The previous coedge ends at the vertex, so a forward one has it at the end of its edge and a
  // reversed one at the start.
  wing.spine_guess = winged->sense() == FORWARD ? edge->end_param() : edge->start_param();
  wing.search_box = get_edge_box(edge);
  return wing;
}

// `neighbour` leaves the vertex, so that the face in question is on its far side.
winged_blend blended_wing(leaving_blend const& neighbour, ffblend_geom_ptr geom, bool set_back) {
  EDGE const* const edge = neighbour.coedge()->edge();
  // A neighbour that starts at the vertex runs against the loop of the face in question, which
  // puts that face on its right; one that ends there has it on its left.
  blend_side const side = neighbour.from_start() ? right_side : left_side;
  point_cur const& spring = geom->spring(side);
  winged_blend wing{geom, spring.cur()->make_copy(), copy_pcurve(spring.other_pcur())};
  wing.spine_guess = side == left_side ? edge->end_param() : edge->start_param();
  if (set_back) {
    QELinterval const range = geom->spine.is_curve() ? geom->spine.cur()->param_range() : edge->param_range();
    // The left spring is bounded over the mirrored spine range, so [2, 5] becomes [-5, -2]. This
    // has to come before the negation below, which changes the sense of the spring's parameter. An
    // unbounded range limits nothing.
    wing.search_box = range.finite() ? wing.spring->bound(side == left_side ? -range : range) : QELbox::everywhere();
  }
  if (side == left_side) {
    wing.spring->negate();
    // Curve and pcurve are turned together, so that one parameter still means the same point on
    // both.
    if (wing.on_face) wing.on_face->negate();
  }
  return wing;
}

// Springs that run along the same curve, in either sense, have no single crossing to find. The
// reversal is done on a temporary copy and leaves the argument as it was.
bool same_track(curve const& a, curve const& b) {
  if (a == b) {
    QEL_TRACE(blend1_module_header, 30, "\n\tcurves the same - no intn.");
    return true;
  }
  if (a.make_copy()->negate() == b) {
    QEL_TRACE(blend1_module_header, 30, "\n\tcurves opposite - no intn.");
    return true;
  }
  return false;
}

// The wing's own box comes first, then the bound of its finite spring if the version switch
// allows, and the box of the face as the last resort. For a wing without a box the caller has
// already lengthened the spring, so the bound takes in the added stretch.
QELbox search_box(winged_blend const& wing, FACE const* face) {
  if (!wing.search_box.empty()) return wing.search_box;
  QELinterval const range = wing.spring->param_range();
  return wings_are_searched_along_the_spring() && range.finite() ? wing.spring->bound(range) : get_face_box(face);
}

// The springs may cross beyond the vertex, while the range of a marched one ends there.
std::unique_ptr<curve> carried_past(curve const& spring, QELposition const& vertex, double reach) {
  std::unique_ptr<curve> longer = spring.make_copy();
  QELinterval const range = longer->param_range();
  // An unbounded curve already reaches far enough, and a closed one has no end to extend.
  if (!range.finite() || longer->closed()) return longer;
  bool const at_start = distance(longer->eval_position(range.start_pt()), vertex) <
                        distance(longer->eval_position(range.end_pt()), vertex);
  double const end = at_start ? range.start_pt() : range.end_pt();
  // Turns a length into a parameter step by way of the speed at that end: a reach of 3 at speed 2
  // gives 1.5, so [0, 10] grows to [0, 11.5] at its end or [-1.5, 10] at its start. The lower
  // limit on the speed avoids dividing by zero.
  double const step = reach / std::max(longer->eval_deriv_len(end), QELresmch);
  extend_curve(*longer, range | (at_start ? end - step : end + step));
  return longer;
}

// Looks at the underlying curve, not the edge, so an open arc of a circle counts as well.
bool on_closed_curve(EDGE const* edge) { return edge->geometry() && edge->geometry()->equation().closed(); }

bool convex(EDGE const* edge) { return bl_edge_mid_convex(edge) == bl_ed_convex; }

// Two closed curves that touch may have springs that cross only on stretches that are no part of the edges. At a
// corner, the springs cross beside one of the two edges, and it may be either; or, round an opening, beyond both.
bool beside_the_edges(curve_surf_list const& hits, COEDGE const* coedge) {
  EDGE const* const winged = coedge->previous()->edge();
  if (!springs_cross_on_the_edges_themselves() || !on_closed_curve(winged) || !on_closed_curve(coedge->edge()))
    return false;
  if (springs_may_cross_beyond_both_edges_of_a_corner() && convex(winged) && convex(coedge->edge()) &&
      !biparallel(coedge_start_dir(coedge), coedge_end_dir(coedge->previous()))) {
    return false;
  }
  for (curve_surf_int const& hit : records_of(hits)) {
    // One hit on the edge is enough to keep the whole list. True is returned when no hit
    // qualifies, which includes an empty list, and the caller then records no crossing.
    if (position_on_rel(hit.int_point, winged)) return false;
    if (springs_may_cross_beside_either_edge() && position_on_rel(hit.int_point, coedge->edge())) return false;
  }
  return true;
}

bool coincident(curve_surf_int const& hit) { return hit.low_rel >= curve_coin || hit.high_rel >= curve_coin; }

// Springs that touch at a cusp cross on both sides of it, and the third edge tells which side is blended.
curve_surf_int const* crossing_at_cusp(curve_surf_int const& first, curve_surf_int const& second, COEDGE* coedge) {
  QELunit_vector const along = coedge_start_dir(coedge);
  double const aligned = 1.0 - QELresabs;
  COEDGE const* const third = clockwise_neighbour(coedge);
  // Without a third edge, or unless the two directions agree to within QELresabs in their cosine,
  // the cusp rule does not apply and choose_crossing falls back on distance.
  if (!third || dot(along, coedge_end_dir(coedge->previous())) <= aligned) return nullptr;
  double const agreement = dot(along, coedge_start_dir(third));
  double const advance = dot(along, first.int_point - coedge->start()->position());
  // If the third edge leaves along the coedge, the crossing ahead of the vertex is wanted,
  // otherwise the one behind. Only the first hit is measured, the other being taken to lie
  // opposite: with an advance of -0.2 and a third edge that agrees, the second is chosen.
  if (agreement > aligned) return advance > 0.0 ? &first : &second;
  if (agreement < -aligned) return advance < 0.0 ? &first : &second;
  return nullptr;
}

// The nearest to the vertex; of equally near ones, that which lies most along the coedge.
curve_surf_int const* choose_crossing(curve_surf_list const& hits, COEDGE* coedge) {
  if (records_of(hits).size() == 2 && !coincident(*hits) && !coincident(*hits->next) &&
      vertex_cuspate(coedge->start())) {
    if (curve_surf_int const* hit = crossing_at_cusp(*hits, *hits->next, coedge)) return hit;
  }

  QELunit_vector const along = coedge_start_dir(coedge);
  curve_surf_int const* best = nullptr;
  double best_distance = 0.0;
  double best_deviation = 0.0;
  for (curve_surf_int const& hit : records_of(hits)) {
    if (coincident(hit)) continue;
    QELvector const offset = hit.int_point - coedge->start()->position();
    double const reach = offset.len();
    // This is the sine of half the angle between offset and coedge: 0 straight along it, about
    // 0.71 at a right angle, 1 straight back. The absolute value keeps rounding from putting a
    // negative number under the root.
    double const deviation = std::sqrt(std::fabs(0.5 * (1.0 - dot(normalise(offset), along))));
    QEL_TRACE(blend1_module_header, 40, best ? "\n\t\tnew dist %g new ang %g" : "\n\t\tinit dist %g init ang %g", reach,
              deviation);
    // Distances within QELresabs count as equal. Of two hits at distance 2 with deviations 0.7 and
    // 0.1, the second wins whichever comes first.
    if (!best || reach < best_distance - QELresabs ||
        (reach < best_distance + QELresabs && deviation < best_deviation)) {
      best = &hit;
      best_distance = reach;
      best_deviation = deviation;
    }
  }
  // Null if there were no hits or all were coincident.
  return best;
}

// The parameters of an ellipse and of a rolling ball's spine owe nothing to the guess.
double spine_param(ffblend_geom const& geom, QELposition const& point, double guess) {
  curve const& spine = *geom.spine.cur();
  return CUR_is_ellipse(spine) || rb_surf(geom.blend_surf.get()) ? spine.foot_param(point)
                                                                 : spine.foot_param(point, guess);
}

std::optional<QELpar_pos> face_params(surface const& support, point_cur const& spring, curve_surf_int const& hit) {
  if (!support.parametric()) return std::nullopt;
  // A pcurve is made only where the spring brings none; `made` owns it until the function returns.
  std::unique_ptr<pcurve> const made = spring.other_pcur() ? nullptr : spring.cur()->pcur(2);
  pcurve const* const on_face = spring.other_pcur() ? spring.other_pcur() : made.get();
  if (!on_face) return std::nullopt;
  return support.param(hit.int_point, on_face->eval_position(hit.param));
}

// Reduces the crossing of two curves on a face to that of a curve with a surface. On an early
// return the record stays cc_x_empty, as the caller has set it.
void seek_crossing(leaving_blend const& blend, ffblend_geom& geom, winged_blend const& wing, double reach) {
  COEDGE* const coedge = blend.coedge();
  FACE const* const face = coedge->face();
  point_cur const& spring = blend.spring(geom, true);
  std::unique_ptr<curve> const path = carried_past(*spring.cur(), coedge->start()->position(), reach);
  std::unique_ptr<surface> const support = outward_surface(face);
  std::unique_ptr<surface> const wall =
      cross_surface(*wing.spring, *support, opt_ref<pcurve const>::from_pointer(wing.on_face.get()));
  if (!wall) return;

  QEL_TRACE(blend1_module_header, 40, "\nintersecting cc spring curves\n");
  // The box is enlarged by the tolerance so that a crossing right on its border is not lost.
  curve_surf_list const hits = ccs_int_cur_sur(*path, *wall, {}, enlarge_box(search_box(wing, face), QELresabs));
  curve_surf_int const* const hit = beside_the_edges(hits, coedge) ? nullptr : choose_crossing(hits, coedge);
  if (!hit) return;

  std::optional<QELpar_pos> const uv = face_params(*support, spring, *hit);
  cc_x_info& record = geom.cc_x(blend.end());
  // The point is stored with its parameter on the blend's own spine first and on the neighbour's
  // spine second; find_end_crossings relies on both.
  record.set_cc_x_info(hit->int_point, spine_param(geom, hit->int_point, blend.spring_param(hit->param, true)),
                       spine_param(*wing.geom, hit->int_point, wing.spine_guess),
                       opt_ref<QELpar_pos const>::from_pointer(uv ? &*uv : nullptr));
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\nSaving result from find_cc_spring_cur_int:", record);
}

ffblend_geom_ptr held_geometry(COEDGE* leaving) {
  leaving_blend const blend(leaving);
  return blend.concurrent() ? blend.geometry() : make_no_ffblend_geometry(leaving->edge());
}

}  // namespace

ffblend_geom_ptr make_no_ffblend_geometry(EDGE const* edge) {
  if (!edge->geometry()) bl_sys_error(BL_POINT_CUR, edge);
  point_cur const along(edge->geometry()->equation());
  // Spine and both springs are the same curve and there is no blend surface, so code that expects
  // a blend can handle a sharp edge unchanged.
  return make_handle<ffblend_geom>(along, along, along, nullptr);
}

bool rb_surf(surface const* sf) { return sf && spl_sur_of<rb_blend_spl_sur>(*sf); }

ffblend_geom_ptr find_cc_spring_cur_int(COEDGE* coedge, ENTITY_LIST const& atts, ffblend_geom* given,
                                        ffblend_geom* winged_geom) {
  leaving_blend const blend(coedge);
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\nfind_cc_spring_cur_int: this_coedge (",
                  blend.from_start() ? "fwd" : "rev", ") ", coedge);
  ffblend_geom_ptr geom = given;
  // `given` is used only when the neighbour's geometry is passed too; otherwise it is replaced
  // here.
  if (!winged_geom) geom = has_width(blend, atts) ? blend.geometry(atts) : make_no_ffblend_geometry(coedge->edge());
  if (!geom) return nullptr;

  cc_x_info& record = geom->cc_x(blend.end());
  bool const alone = coedge->previous() == coedge;
  if (alone || record.cc_x_state != cc_x_not_set) {
    QEL_TRACE(blend1_module_header, 30,
              alone ? "\nno different prev coedge\n" : "\nspring curve intersection already stored\n");
    if (alone) record.cc_x_state = cc_x_empty;
    return geom;
  }
  // Marked before the search, so that the exits below leave "searched, nothing found" behind. The
  // exception is a neighbour whose geometry cannot be had yet, which resets the state so that a
  // later call tries again.
  record.cc_x_state = cc_x_empty;
  if (blend.spring(*geom, true).is_point()) return nullptr;

  winged_blend wing;
  COEDGE* const across = anticlockwise_neighbour(coedge);
  if (across && has_width(leaving_blend(across), atts)) {
    leaving_blend const neighbour(across);
    ffblend_geom_ptr const neighbours = winged_geom ? ffblend_geom_ptr(winged_geom) : neighbour.geometry(atts);
    if (!neighbours) {
      record.cc_x_state = cc_x_not_set;  // It may be made yet.
      return nullptr;
    }
    wing = blended_wing(neighbour, neighbours, blend.end_data().setback > 0.0);
  } else {
    wing = sharp_wing(coedge->previous());
  }
  // Compared before either spring is lengthened, while both are still as they were made.
  if (same_track(*wing.spring, *blend.spring(*geom, true).cur())) return nullptr;

  // Sizes 2 and 3 let the springs run on by 5 past the vertex.
  double const reach = blend.size() + (across ? leaving_blend(across).size() : 0.0);
  // A wing with its own box, as for a sharp edge or a set-back end, keeps its spring as it is.
  if (wing.search_box.empty()) wing.spring = carried_past(*wing.spring, coedge->start()->position(), reach);
  seek_crossing(blend, *geom, wing, reach);
  return geom;
}

end_crossings find_end_crossings(COEDGE* coedge, ENTITY_LIST const& atts, ffblend_geom_ptr& geom) {
  leaving_blend const blend(coedge);
  leaving_blend const clockwise(clockwise_neighbour(coedge));
  ffblend_geom_ptr clockwise_geom;
  if (blend.concurrent()) {
    find_cc_spring_cur_int(coedge, atts, geom.get(), held_geometry(anticlockwise_neighbour(coedge)).get());
    clockwise_geom = held_geometry(clockwise.coedge());
    // Seen from the clockwise coedge, this blend is the neighbour, so its geometry is passed as
    // the winged one.
    find_cc_spring_cur_int(clockwise.coedge(), atts, clockwise_geom.get(), geom.get());
  } else {
    // The caller's geometry is replaced only if the search returns one; a null result leaves it
    // alone.
    if (ffblend_geom_ptr const holder = find_cc_spring_cur_int(coedge, atts)) geom = holder;
    clockwise_geom = find_cc_spring_cur_int(clockwise.coedge(), atts);
  }

  end_crossings found;
  if (cc_x_info const* own = blend.crossing(geom.get())) found.own = {own->cc_x_pos, own->x_param};
  // The far crossing lies in the clockwise neighbour's record, where this blend is the winged one.
  // Its parameter along this blend's spine is therefore cc_param there, but x_param in the blend's
  // own record.
  if (cc_x_info const* far = clockwise.crossing(clockwise_geom.get())) found.far = {far->cc_x_pos, far->cc_param};
  return found;
}

}  // namespace qel
