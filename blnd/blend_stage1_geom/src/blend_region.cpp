/*
 * Works out the box in which a blend has to be computed, and cuts curves down to it. The box is
 * held in a frame turned along the edge, so that it hugs a slanting blend more closely than one in
 * model axes. Face boxes give the bulk of it, and the sections at the ends and in the middle of
 * the edge are added. Everything must be brought into the frame before it is joined to the box.
 */
#include "blnd/blend_stage1_geom/src/blend_region.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/attribute_debug.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_geom/cross_curves.hpp"
#include "blnd/blend_stage1_geom/point_cur_tests.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_geom/edge_frame.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr double section_reach = 2.0;  // How far a section may reach from the edge, in blend sizes.
// A blend that ends in a vertex blend is needed a little further.
constexpr double vertex_blend_widening = 1.2;

bool ends_in_vertex_blend(EDGE const* edge) {
  blend_graph const* const graph = current_blend_graph();
  blend_edge* const graph_edge = edge && graph ? graph->find_edge(edge) : nullptr;
  return vb_at_end(graph_edge, /*at_start=*/false) || vb_at_end(graph_edge, /*at_start=*/true);
}

// A missing face gives an empty box, which region_in_frame tells apart from a real one.
QELbox grown_face_box(FACE const* face, QELtransf const& upright, double margin) {
  if (!face) return {};
  return enlarge_box(upright.identity() ? get_face_box(face) : get_turned_box(face, upright), margin);
}

// A circle reaches radius * sqrt(1 - n * n) along an axis on which its normal has the component n.
// With a radius of 5 and its normal along z, that is 5, 5 and 0. The max keeps rounding from
// putting a negative number under the root.
QELbox circle_box(QELposition const& at, QELunit_vector const& along, double radius, QELtransf const& upright) {
  QELposition const centre = at * upright;
  QELvector const normal = along * upright;
  QELvector extent;
  for (int axis = 0; axis < 3; ++axis)
    extent[axis] = radius * std::sqrt(std::max(0.0, 1.0 - normal[axis] * normal[axis]));
  return {centre - extent, centre + extent};
}

// Where one of the edge's faces ends at less than 60 degrees from the line of the edge, its spring meets the blend
// there well past the edge.
bool meets_slanting_end(EDGE const* edge, blend_end which_end, QELunit_vector const& outwards) {
  constexpr double least_cosine = 0.5;
  VERTEX const* const end = which_end == at_start ? edge->start() : edge->end();
  return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* side) {
    // Each face is left at this end either by the next coedge or, if its coedge runs the other
    // way, by the previous one. The direction is taken so that it leads away from the vertex.
    bool const goes_on = side->end() == end;
    COEDGE const* const next = goes_on ? side->next() : side->previous();
    // A closed edge may follow itself, and an edge without a curve has no direction.
    if (!next || next->edge() == edge || !next->edge()->geometry()) return false;
    QELunit_vector const along = goes_on ? coedge_start_dir(next) : -coedge_end_dir(next);
    // At 45 degrees the cosine is 0.71 and counts, at 70 it is 0.34 and does not. An edge that
    // simply carries on in line is left out.
    return dot(outwards, along) > least_cosine && !parallel(outwards, along, res_near_tangent.value());
  });
}

// Where the section at one end of the edge may lie, and the run-out beyond it if that end is open.
QELbox edge_end_box(EDGE const* edge, blend_end which_end, bool open, double reach, double margin,
                    QELtransf const& upright) {
  QELposition const end = which_end == at_start ? edge->start_pos() : edge->end_pos();
  // Points away from the edge at either end, hence the minus at the start.
  QELunit_vector const outwards = which_end == at_start ? -edge_start_dir(edge) : edge_end_dir(edge);
  bool const runs_past = open || meets_slanting_end(edge, which_end, outwards);
  // Without a run-out, the furthest point is the end itself, and only the margin is put round it.
  QELposition const furthest = runs_past ? end + reach * outwards : end;
  return circle_box(end, outwards, reach, upright) | enlarge_box(QELbox(furthest * upright), margin);
}

// A blend at a vertex has no edge, but it has a section.
QELtransf upright_frame(ATTRIB_FFBLEND const& blend) {
  if (EDGE const* edge = blend.blended_edge()) return upright_along(edge);
  plane const section = blend.def_plane();
  // Without a section plane or a left face there is nothing to align with, and the default frame
  // is used.
  if (section.undefined() || !blend.left_face()) return {};
  QELunit_vector const across = sg_get_face_normal(blend.left_face(), section.root_point);
  // The frame needs two directions that differ, so a face normal along the section's own normal is
  // replaced by a perpendicular.
  return upright_along(section.normal, biparallel(section.normal, across) ? perp(section.normal) : across);
}

QELbox section_box(segend const& section, QELtransf const& upright) {
  QELbox box(section.left_intercept.sheet_pos() * upright, section.right_intercept.sheet_pos() * upright);
  if (section.blend_vertex) box |= section.blend_vertex->position() * upright;
  return box;
}

}  // namespace

QELbox region_in_frame(ATTRIB_FFBLEND& blend, QELtransf const& upright, bool open_at_start, bool open_at_end,
                       segend const* start, segend const* end) {
  EDGE const* const edge = blend.blended_edge();
  // Both ends have to be closed for the faces to bound the blend. One open end is enough to need
  // the wider region.
  bool const closed = !open_at_start && !open_at_end;
  double const size = std::max(blend.blend_size(true), blend.blend_size(false));
  bool const to_vertex_blend = closed && ends_in_vertex_blend(edge);
  double const margin = region_margin * size * (to_vertex_blend ? vertex_blend_widening : 1.0);
  // For a blend size of 5, sections are looked for up to 10 from the edge.
  double const reach = section_reach * size;

  // A closed blend touches both faces, so the overlap of their boxes will do. With an open end, a
  // vertex blend or a missing face, the boxes are joined instead.
  QELbox const left_box = grown_face_box(blend.left_face(), upright, margin);
  QELbox const right_box = grown_face_box(blend.right_face(), upright, margin);
  // At a reflex corner of one face, the spring meets its neighbour's well beyond the other face.
  QELbox region = closed && !to_vertex_blend && (left_box && right_box) ? left_box & right_box : left_box | right_box;
  TRACE_STEP("\nfind_ffblend_region:\n\tleft_face box\n\t", left_box, "\n\tright_face box\n\t", right_box,
             "\n\tint_box\n\t", region);

  // A known section takes the place of the estimate at its end. Where there is neither a section
  // nor an edge, nothing is added.
  for (blend_end const which_end : {at_start, at_end}) {
    if (segend const* const section = which_end == at_start ? start : end) {
      region |= section_box(*section, upright);
    } else if (edge) {
      region |=
          edge_end_box(edge, which_end, which_end == at_start ? open_at_start : open_at_end, reach, margin, upright);
    }
  }
  // On a curved edge, the middle may bow out of the boxes at the ends.
  if (edge) region |= circle_box(edge_mid_pos(edge), edge_mid_dir(edge), reach, upright);
  TRACE_STEP("\nfind_ffblend_region: result\n\tint_box\n\t", region);
  return region;
}

turned_box region_along_edge(ATTRIB_FFBLEND& blend, bool open_at_start, bool open_at_end, segend const* start,
                             segend const* end) {
  QELtransf const upright = upright_frame(blend);
  // The box only has meaning together with the frame that it was measured in, so the two are
  // returned as one.
  return {upright, region_in_frame(blend, upright, open_at_start, open_at_end, start, end)};
}

QELinterval stretch_in_region(curve const& cur, turned_box const& region, QELposition const& near_pos) {
  // A copy is turned into the frame, where the box is tight. Turning leaves the parameters alone,
  // so the interval also holds for the curve that was passed in.
  if (is_ellipse(&cur)) {
    ellipse turned = as<ellipse>(cur);
    turned *= region.upright();
    return box_ellipse(turned, region.extent(), near_pos * region.upright());
  }
  // Other curves are not turned but measured against the hull of the region, which may give a
  // longer stretch.
  if (!is_straight(&cur)) return cur.param_range(region.hull());
  straight turned = as<straight>(cur);
  turned *= region.upright();
  return turned.param_range(region.extent());
}

}  // namespace qel
