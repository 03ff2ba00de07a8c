/*
 * Judges faces that a blend has pinched to a sliver, and finishes ruled faces whose cross edges
 * still lack curves. The first test looks for a lens, a face bounded by two edges with common
 * ends, and then lets a support that the blend lies wholly outside decide, by the smoothness of
 * the edge opposite the blended one. complete_face asks for a curve on every edge, and
 * add_straight_cross_curves supplies those missing from the face's first loop.
 */
#include "blnd/blend_stage1_proto/degenerate_faces.hpp"

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/procedural_surfaces.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

namespace {

// Also true of a loop of one, whose coedge is its own neighbour. is_lens turns that down by asking
// for an edge with two different ends.
bool in_loop_of_two(COEDGE const* coedge) { return coedge->previous() == coedge->next(); }

bool is_lens(FACE const* face) {
  COEDGE const* first = face->loop()->start();
  if (!in_loop_of_two(first) || !in_loop_of_two(first->partner()) || face->loop()->next()) return false;
  EDGE const* a = first->edge();
  EDGE const* b = first->next()->edge();
  return a && b && a->start() != a->end() && a->start() == b->end() && a->end() == b->start();
}

// Contacts that are not with a face are ignored. An empty list would pass too, so the caller
// checks for a first contact beforehand.
bool wholly_outside(support_entity const* support) {
  return std::ranges::all_of(support->contacts(), [](blend_int const* contact) {
    return !as_face_contact(contact) || (contact->before() == bl_cont_out && contact->after() == bl_cont_out);
  });
}

// From the plane's root to the nearest place where the edge crosses it; an open edge is taken as its chord.
double distance_to_crossing(EDGE const* edge, plane const& section) {
  double nearest = d3_large_value;
  // A closed edge has no chord, so it is intersected properly, and just for ellipses. As with an
  // edge that misses the plane, d3_large_value then stands for no crossing.
  if (edge->start() == edge->end()) {
    if (!is_ELLIPSE(edge->geometry())) return nearest;
    curve_surf_list const hits = int_cur_sur(edge->geometry()->equation(), section, {}, get_edge_box(edge));
    for (curve_surf_int const& hit : records_of(hits)) {
      nearest = std::min(nearest, distance(hit.int_point, section.root_point));
    }
    return nearest;
  }
  // Signed heights of the ends over the plane. With 1 and -3 the crossing lies at 1 / (1 + 3), a
  // quarter of the way along the chord. A chord parallel to the plane is given up, as the division
  // would have nothing to divide by.
  double const start = dot(edge->start_pos() - section.root_point, section.normal);
  double const end = dot(edge->end_pos() - section.root_point, section.normal);
  bool const meets = std::fabs(start) < QELresabs || std::fabs(end) < QELresabs || start * end < 0.0;
  if (!meets || std::fabs(end - start) <= QELresnor) return nearest;
  return distance(interpolate(start / (start - end), edge->start_pos(), edge->end_pos()), section.root_point);
}

// Whether the first edge met going across the face from the middle of the blended edge is smooth.
bool smooth_edge_opposite(FACE const* face, EDGE const* blended) {
  plane const section(blended->mid_pos(), edge_mid_dir(blended));
  EDGE* nearest = nullptr;
  double least = d3_large_value;
  for (EDGE* edge : edges_of(face)) {
    // The blended edge runs through the plane's root point and would win at distance zero if it
    // were not ruled out.
    double const away = edge == blended ? d3_large_value : distance_to_crossing(edge, section);
    if (away >= least) continue;
    least = away;
    nearest = edge;
  }
  return nearest && bl_edge_param_smooth(nearest, nearest->param_range().mid_pt());
}

bool on_ruled_surface(FACE const* face) {
  return face && is_SPLINE(face->geometry()) && spl_sur_of<ruled_spl_sur>(face->geometry()->equation());
}

}  // namespace

bool degenerate_face_unlikely_to_suceed_as_FFBLEND(FACE const* face, ATTRIB_FFBLEND const* att) {
  // A face too incomplete to judge counts as unlikely to succeed. This also guards the pointers
  // that is_lens follows without testing.
  if (!att || !face || !face->loop() || !face->loop()->start() || !face->loop()->start()->partner()) return true;
  if (!is_lens(face)) return false;

  support_entity const* left = att->support_stack() ? att->support_stack()->supports() : nullptr;
  support_entity const* right = left ? left->next() : nullptr;
  for (support_entity const* support : {left, right}) {
    // Passed over before the contacts are asked for, since a support without contacts is otherwise
    // an internal error.
    if (support && is_SPHERE(face->geometry()) && !support->point_curve->cur()) continue;
    if (!support || !support->first_int()) sys_error(BL_INTERNAL_ERR);
    if (!wholly_outside(support)) continue;
    auto const* narrow = entity_cast<FACE>(support->entity);
    // The first support found wholly outside settles the answer, and the other is then not
    // consulted.
    return !narrow || !att->blended_edge() || !smooth_edge_opposite(narrow, att->blended_edge());
  }
  return false;
}

EDGE* search_face_for_edge_containing_position(FACE const* face, QELposition const& position) {
  for (EDGE* edge : edges_of(face)) {
    if (!edge->geometry()) continue;
    QELposition foot;
    double const t = edge->geometry()->equation().point_perp(position, foot);
    // The position must lie on the curve and within the edge's own range. Where two edges share a
    // vertex at the position, the one that comes first in the face is returned.
    if (same_point(foot, position) && pt_on_edge(position, t, edge)) return edge;
  }
  return nullptr;
}

bool complete_face(FACE const* face, ATTRIB_FFBLEND const* att, support_face*, support_face*) {
  return on_ruled_surface(face) && is_ATTRIB_CONST_CHAMFER(att) && face->loop() && !face->loop()->next() &&
         std::ranges::all_of(edges_of(face), [](EDGE const* edge) { return edge->geometry() != nullptr; });
}

int add_straight_cross_curves(FACE* face) {
  if (!on_ruled_surface(face)) return 0;
  for (COEDGE* coedge : coedges_of(face->loop())) {
    EDGE* edge = coedge->edge();
    // Also skips the second visit to an edge that the loop uses twice, as the first visit has
    // given it a curve.
    if (edge->geometry()) continue;
    ATT_BL_SEG* segment = segment_kinds::segment_of(coedge);
    QELvector const chord = edge->end_pos() - edge->start_pos();
    // A reversed edge runs against its curve. One from (0,0,0) to (2,0,0) therefore gets a line
    // with direction (-2,0,0).
    edge->set_geometry(make_curve(straight(edge->start_pos(), edge->sense() == FORWARD ? chord : -chord)));
    edge->set_convexity(edge_cvty_tangent);
    sg_add_pcurve_to_coedge(coedge);
    QELposition const middle = edge->start_pos() + 0.5 * chord;
    // The middle of the chord serves as both reference point and centre.
    segment->set_cross_info(middle, middle, face->geometry()->equation().point_normal(middle));
  }
  return 0;
}

}  // namespace qel
