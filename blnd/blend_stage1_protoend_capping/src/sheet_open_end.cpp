/*
 * Draws one curve on the blend surface between the two side intercepts of the section and gives it
 * to the open edge. The curve is led by the free boundary at its ends only where the blend is
 * smooth, and the two corners are compared after the edge has been changed.
 */
#include "blnd/blend_stage1_protoend_capping/src/sheet_open_end.hpp"

#include "blnd/blend_attrib/ends_in_loops.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_geom/curves_on_surfaces.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// That of the free boundary, where it has one; else the null direction.
QELunit_vector boundary_direction(intercept const& corner) {
  COEDGE* const coedge = corner.coedge();
  // Within an edge the direction is plain; at a vertex it is used only if the coedge before runs
  // on in the same direction.
  bool const smooth = coedge && (corner.si_rel == si_on_edge ||
                                 (corner.si_rel == si_at_vertex && same_dir(coedge->previous(), coedge)));
  // The intercept holds a parameter of the edge, and a reversed coedge takes it negated: 2 becomes
  // -2.
  return smooth ? coedge_param_dir(coedge, coedge->sense() ? -corner.edge_par : corner.edge_par) : null_unitvec;
}

bool on_double_sided_edge(intercept const& corner) {
  return corner.coedge() && corner.coedge()->face()->sides() == double_sided;
}

sheet_content containment_at(intercept const& corner) {
  FACE const* const face = corner.coedge() ? corner.coedge()->face() : corner.face();
  return face ? face->cont() : void_on_both_sides;
}

}  // namespace

bool do_sheet_open_end(segend const* section, blend_end end, ATTRIB_FFBLEND const* att, COEDGE* a, COEDGE* b) {
  QEL_TRACE(blend1_module_header, 30, "\ndo_sheet_open_end called for %s of segend\n",
            end == at_start ? "start" : "end");
  if (a != b) return false;
  surface const& shape = a->face()->geometry()->equation();
  intercept const& first = section->side_intercept(first_side(end));
  intercept const& second = section->side_intercept(second_side(end));
  // One side with slope continuity or better is enough. Without an attribute the curve gets no end
  // directions.
  bool const smooth = att && std::max(att->continuity(left_side), att->continuity(right_side)) >= slope_continuous;

  curve_on_surface const made =
      make_curve_on_surface({first.sheet_pos(), second.sheet_pos(), smooth ? boundary_direction(first) : null_unitvec,
                             smooth ? boundary_direction(second) : null_unitvec},
                            shape, bl_param_nearest, bl_param_nearest);
  if (!made) return false;
  a->edge()->set_geometry(make_curve(*made.cur));
  // The curve was made from the first corner to the second. With the same sense on edge and
  // coedge, two reversals cancel, and the coedge runs along with the curve.
  a->edge()->set_sense(a->sense());
  if (made.pcur && shape.parametric()) a->set_geometry(new PCURVE(*made.pcur));
  return on_double_sided_edge(first) == on_double_sided_edge(second) && containment_at(first) == containment_at(second);
}

}  // namespace qel
