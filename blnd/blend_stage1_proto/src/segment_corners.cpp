/*
 * Small decisions about corners and crossings for the code that builds blend segments. They tell
 * whether two coedges turn right, whether the crossing lists of both springs close off the ends of
 * a blend, whether an edge is smooth where a spring crosses it, and whether the curvatures there
 * rule out a cap. None of them keeps state; results come back as return values and through
 * reference parameters.
 */
#include "blnd/blend_stage1_proto/segment_corners.hpp"

#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_enums.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/base/fine_resolution.hpp"
#include "kernel/boolean/face_face_int.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

char const* name_of(bl_ed_convexity convexity) {
  // The value of the enum is the index, so the names must stay in its order and a new value needs
  // a name here.
  constexpr char const* names[] = {"undefined", "convex",      "concave",      "convex_smooth", "concave_smooth",
                                   "smooth",    "convex_cusp", "concave_cusp", "cusp",          "not evaluated"};
  return names[convexity];
}

double curvature_across(COEDGE const* coedge, double edge_param) {
  // Crossings hold edge parameters, which have to be turned to the sense of the coedge first.
  return coedge_param_cross(coedge, by_sense_of(coedge, edge_param));
}

}  // namespace

bool reflex(COEDGE const* a, COEDGE const* b, bool at_a_end) {
  QELunit_vector const arriving = coedge_end_dir(a), leaving = coedge_start_dir(b);
  QELunit_vector const normal = at_a_end ? coedge_end_norm(a) : coedge_start_norm(b);
  // Between tangent coedges the product is only rounding error.
  bool const turns_right = triple_product(arriving, leaving, normal) < -QELresnor;
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nreflex ", turns_right, "\n\ta_dir ", arriving, "\n\tb_dir ", leaving,
                  "\n\tnor ", normal);
  return turns_right;
}

void get_out_flags(face_face_int const* list, bool& first_out, bool& last_out) {
  first_out = list && list->before == cont_out;
  last_out = false;
  // Each pass overwrites the flag, so the last record decides; an empty list leaves both flags
  // false.
  for (face_face_int const& crossing : records_of(list)) last_out = crossing.after == cont_out;
}

bool check_enough_geometry(face_face_int const* left_list, curve const* left_curve, face_face_int const* right_list,
                           curve const* right_curve, bool& start_ok, bool& end_ok) {
  bool left_first, left_last, right_first, right_last;
  get_out_flags(left_list, left_first, left_last);
  get_out_flags(right_list, right_first, right_last);
  bool const periodic = (left_curve && left_curve->periodic()) || (right_curve && right_curve->periodic());
  // The left spring runs against the right one, so its last crossing belongs to the start of the
  // blend. If the right list starts outside, does not end outside, and the left list is empty, the
  // start is closed and the end is not. A periodic spring closes both.
  start_ok = periodic || left_last || right_first;
  end_ok = periodic || left_first || right_last;
  return start_ok && end_ok;
}

bool smooth_int(face_face_int const* crossing, bl_ed_convexity& convexity) {
  convexity = bl_ed_undefined;
  if (!crossing->entering) {
    QEL_TRACE(blend1_module_header, 40, "\n\tno result found");
    return false;
  }
  EDGE* edge = crossing->entering->edge();
  double const t = crossing->entering_param;
  // The comparison is exact: a parameter merely close to an end gets the test at the middle of the
  // edge.
  bool const smooth = t == edge->start_param() ? bl_edge_start_smooth(edge, convexity)
                      : t == edge->end_param() ? bl_edge_end_smooth(edge, convexity)
                                               : bl_edge_mid_smooth(edge, convexity);
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nsmooth_int: param ", t, "\n\tent_coed ", crossing->entering,
                  "\nsmooth_int: ent_smooth ", smooth, "\n\t(convexity is ", name_of(convexity), ")");
  return smooth;
}

bool capping_impossible(face_face_int const* crossing, bool convex) {
  COEDGE const* coedge = crossing->entering;
  if (!coedge || !coedge->partner()) return false;
  double const t = crossing->entering_param;
  double const excess = curvature_across(coedge, t) - curvature_across(coedge->partner(), t);
  // With 0.5 across the coedge and 0.2 across its partner the excess is 0.3, which rules out a
  // convex cap but not a concave one.
  bool const impossible = (convex ? excess : -excess) > curvature_tolerance();
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\ncapping_impossible at ", edge_param_pos(coedge->edge(), t), " returns ",
                  impossible ? "TRUE" : "FALSE", "\n");
  return impossible;
}

}  // namespace qel
